// Blocks of 8x8 with a column in each 16-bit lane: the arithmetic of q1 to q6, with the functions of dct_generic.h.
//
// Nothing is transposed. The pass over the columns transforms all eight at once. It rotates pairs by multiplying with
// tangents, for which the upper halves of 16-bit products are enough, and leaves out the cosines. The pass over the
// rows multiplies pairs of values by pairs of weights and adds them up in 32 bits; its weights take in the cosine that
// the columns leave out of that row. Additions in columns saturate, so their order counts.
#pragma once

#include "simd/registers.h"

namespace kro::KRO_VARIANT::jpeg {

struct Block {
    __m128i row[8];
};

inline Block loadBlock(const int16_t *src, ptrdiff_t step = 16) {
    Block b;
    for (int i = 0; i < 8; i++) b.row[i] = load16Bytes(rowAt(src, step, i));
    return b;
}

// Samples without their level.
inline Block loadSamples(const uint8_t *src, ptrdiff_t step, int level) {
    Block b;
    for (int i = 0; i < 8; i++)
        b.row[i] = _mm_sub_epi16(widenLow8u(load8Bytes(rowAt(src, step, i))), _mm_set1_epi16(level));
    return b;
}

inline void storeBlock(const Block &b, int16_t *dst, ptrdiff_t step = 16) {
    for (int i = 0; i < 8; i++) store16Bytes(rowAt(dst, step, i), b.row[i]);
}

inline void storeSamples(const Block &b, uint8_t *dst, ptrdiff_t step, int level) {
    for (int i = 0; i < 8; i++) {
        const __m128i row = _mm_adds_epi16(b.row[i], _mm_set1_epi16(level));
        store8Bytes(rowAt(dst, step, i), _mm_packus_epi16(row, row));
    }
}

inline __m128i saturatedProducts(__m128i a, __m128i b) {
    const __m128i low = _mm_mullo_epi16(a, b), high = _mm_mulhi_epi16(a, b);
    return _mm_packs_epi32(_mm_unpacklo_epi16(low, high), _mm_unpackhi_epi16(low, high));
}

// Coefficients times their steps. Products beyond 16 bits saturate,
inline Block DequantizeBlock16s(const int16_t *src, const uint16_t *table) {
    Block b;
    for (int i = 0; i < 8; i++) b.row[i] = saturatedProducts(load16Bytes(src + 8 * i), load16Bytes(table + 8 * i));
    return b;
}

// or they keep their low bits.
inline Block DequantizeBlockWrap16s(const int16_t *src, const uint16_t *table) {
    Block b;
    for (int i = 0; i < 8; i++) b.row[i] = _mm_mullo_epi16(load16Bytes(src + 8 * i), load16Bytes(table + 8 * i));
    return b;
}

// Two rows at once: one register where the variant has 32 bytes, else two.
#if KRO_AVX2
using RowPair = __m256i;
inline RowPair joined(__m128i a, __m128i b) { return _mm256_inserti128_si256(_mm256_castsi128_si256(a), b, 1); }
inline RowPair loadPair(const void *p) { return _mm256_loadu_si256(static_cast<const __m256i *>(p)); }
inline RowPair loadTwice(const void *p) {
    return _mm256_castps_si256(_mm256_broadcast_ps(static_cast<const __m128 *>(p)));
}
// One number for both rows or one for each.
inline RowPair numbers(int v) { return _mm256_set1_epi32(v); }
inline RowPair numbers(int a, int b) { return _mm256_setr_epi32(a, a, a, a, b, b, b, b); }
inline __m128i first(RowPair v) { return _mm256_castsi256_si128(v); }
inline __m128i second(RowPair v) { return _mm256_extracti128_si256(v, 1); }
template <int n>
inline RowPair shuffle_epi32(RowPair a, RowPair b) {
    return _mm256_castps_si256(_mm256_shuffle_ps(_mm256_castsi256_ps(a), _mm256_castsi256_ps(b), n));
}
#define KRO_OF_PAIRS(operation) \
    inline RowPair operation(RowPair a, RowPair b) { return _mm256_##operation(a, b); }
#define KRO_OF_PAIR(operation)            \
    template <int n>                      \
    inline RowPair operation(RowPair a) { \
        return _mm256_##operation(a, n);  \
    }
#else
struct RowPair {
    __m128i a, b;
};
inline RowPair joined(__m128i a, __m128i b) { return {a, b}; }
inline RowPair loadPair(const void *p) { return {load16Bytes(p), load16Bytes(static_cast<const char *>(p) + 16)}; }
inline RowPair loadTwice(const void *p) { return {load16Bytes(p), load16Bytes(p)}; }
inline RowPair numbers(int v) { return {_mm_set1_epi32(v), _mm_set1_epi32(v)}; }
inline RowPair numbers(int a, int b) { return {_mm_set1_epi32(a), _mm_set1_epi32(b)}; }
inline __m128i first(RowPair v) { return v.a; }
inline __m128i second(RowPair v) { return v.b; }
template <int n>
inline RowPair shuffle_epi32(RowPair a, RowPair b) {
    const auto shuffle = [](__m128i x, __m128i y) {
        return _mm_castps_si128(_mm_shuffle_ps(_mm_castsi128_ps(x), _mm_castsi128_ps(y), n));
    };
    return {shuffle(a.a, b.a), shuffle(a.b, b.b)};
}
#define KRO_OF_PAIRS(operation) \
    inline RowPair operation(RowPair a, RowPair b) { return {_mm_##operation(a.a, b.a), _mm_##operation(a.b, b.b)}; }
#define KRO_OF_PAIR(operation)                                     \
    template <int n>                                               \
    inline RowPair operation(RowPair a) {                          \
        return {_mm_##operation(a.a, n), _mm_##operation(a.b, n)}; \
    }
#endif
KRO_OF_PAIRS(add_epi16)
KRO_OF_PAIRS(add_epi32)
KRO_OF_PAIRS(adds_epi16)
KRO_OF_PAIRS(madd_epi16)
KRO_OF_PAIRS(mulhi_epi16)
KRO_OF_PAIRS(mullo_epi16)
KRO_OF_PAIRS(packs_epi32)
KRO_OF_PAIRS(sub_epi32)
KRO_OF_PAIRS(subs_epi16)
KRO_OF_PAIRS(unpackhi_epi16)
KRO_OF_PAIRS(unpackhi_epi32)
KRO_OF_PAIRS(unpackhi_epi64)
KRO_OF_PAIRS(unpacklo_epi16)
KRO_OF_PAIRS(unpacklo_epi32)
KRO_OF_PAIRS(unpacklo_epi64)
KRO_OF_PAIR(shuffle_epi32)
KRO_OF_PAIR(shufflehi_epi16)
KRO_OF_PAIR(shufflelo_epi16)
KRO_OF_PAIR(srai_epi16)
KRO_OF_PAIR(srai_epi32)
KRO_OF_PAIR(srli_epi16)
KRO_OF_PAIR(srli_epi32)
KRO_OF_PAIR(slli_epi32)
#undef KRO_OF_PAIRS
#undef KRO_OF_PAIR

inline RowPair twice(__m128i v) { return joined(v, v); }

// Coefficients times 1 / step, which the table holds in units of 1 / 32768. Halves go to the even neighbour.
inline void QuantizeByReciprocal16s(Block &b, const uint16_t *table) {
    const auto rounded = [](RowPair p) {
        const RowPair odd = srli_epi32<31>(slli_epi32<16>(p));
        return srai_epi32<15>(add_epi32(add_epi32(p, numbers(16383)), odd));
    };
    for (int i = 0; i < 8; i += 2) {
        // The table is unsigned: where its highest bit is set, the signed product lacks c << 16.
        const RowPair c = joined(b.row[i], b.row[i + 1]), t = loadPair(table + 8 * i), low = mullo_epi16(c, t);
        const RowPair missing = mullo_epi16(c, srli_epi16<15>(t)), high = add_epi16(mulhi_epi16(c, t), missing);
        const RowPair q = packs_epi32(rounded(unpacklo_epi16(low, high)), rounded(unpackhi_epi16(low, high)));
        b.row[i] = first(q);
        b.row[i + 1] = second(q);
    }
}

inline __m128i add(__m128i a, __m128i b) { return _mm_adds_epi16(a, b); }
inline __m128i sub(__m128i a, __m128i b) { return _mm_subs_epi16(a, b); }

// v * k / 65536; k may have 16 bits.
template <int k>
inline __m128i times(__m128i v) {
    const __m128i product = _mm_mulhi_epi16(v, _mm_set1_epi16(static_cast<int16_t>(k)));
    return k < 32768 ? product : add(product, v);
}

// Tangents and cosine of so many times pi / 16, in units of 1 / 65536.
constexpr int kTan1 = 13036, kTan2 = 27146, kTan3 = 43790, kCos4 = 46341;

// The weights of a row's inputs, by pairs of inputs: pair i of the eight lanes goes into four sums with weights[i].
struct alignas(16) RowWeights {
    int16_t pair[4][8];
};

template <int pair>
inline RowPair weighted(RowPair x, const RowWeights &weights) {
    return madd_epi16(shuffle_epi32<pair * 0x55>(x), loadTwice(weights.pair[pair]));
}

// The same for two rows: two sums of x, then two of y.
template <int pair>
inline RowPair weighted(RowPair x, RowPair y, const RowWeights &weights) {
    return madd_epi16(shuffle_epi32<pair * 0x55>(x, y), loadTwice(weights.pair[pair]));
}

// Rows 0 and 4, 1 and 7, 2 and 6, 3 and 5 share weights: the cosine of k * pi / 16, times that of 4, 1, 2 or 3 * pi /
// 16 for the scale that the columns expect, in units of 1 / 32768.
constexpr int16_t kRowCosines[4][8] = {{0, 22725, 21407, 19266, 16384, 12873, 8867, 4520},
                                       {0, 31521, 29692, 26722, 22725, 17855, 12299, 6270},
                                       {0, 29692, 27969, 25172, 21407, 16819, 11585, 5906},
                                       {0, 26722, 25172, 22654, 19266, 15137, 10426, 5315}};
constexpr int kPartner[4] = {4, 7, 6, 5};

constexpr RowWeights forwardWeights(const int16_t (&c)[8]) {
    const auto n = [](int v) { return static_cast<int16_t>(-v); };
    return {{{c[4], c[4], c[1], c[3], c[2], c[6], c[3], n(c[7])},
             {c[4], c[4], c[5], c[7], n(c[6]), n(c[2]), n(c[1]), n(c[5])},
             {c[4], n(c[4]), c[5], n(c[1]), c[6], n(c[2]), c[7], n(c[5])},
             {n(c[4]), c[4], c[7], c[3], c[2], n(c[6]), c[3], n(c[1])}}};
}

constexpr RowWeights inverseWeights(const int16_t (&c)[8]) {
    const auto n = [](int v) { return static_cast<int16_t>(-v); };
    return {{{c[4], c[2], c[4], c[6], c[4], n(c[6]), c[4], n(c[2])},
             {c[1], c[3], c[3], n(c[7]), c[5], n(c[1]), c[7], n(c[5])},
             {c[4], c[6], n(c[4]), n(c[2]), n(c[4]), c[2], c[4], n(c[6])},
             {c[5], c[7], n(c[1]), n(c[5]), c[7], c[3], c[3], n(c[1])}}};
}

constexpr RowWeights kForwardWeights[4] = {forwardWeights(kRowCosines[0]), forwardWeights(kRowCosines[1]),
                                           forwardWeights(kRowCosines[2]), forwardWeights(kRowCosines[3])};
constexpr RowWeights kInverseWeights[4] = {inverseWeights(kRowCosines[0]), inverseWeights(kRowCosines[1]),
                                           inverseWeights(kRowCosines[2]), inverseWeights(kRowCosines[3])};

inline RowPair forwardRows(RowPair y, const RowWeights &weights) {
    const RowPair reversed = shufflelo_epi16<0x1B>(unpackhi_epi64(y, y));
    const RowPair s = unpacklo_epi64(adds_epi16(y, reversed), subs_epi16(y, reversed));  // four sums, four differences
    const RowPair outer = shuffle_epi32<0x88>(s), inner = shuffle_epi32<0xDD>(s);
    const auto sum = [&](int a, int b) {
        const RowPair p =
            add_epi32(madd_epi16(outer, loadTwice(weights.pair[a])), madd_epi16(inner, loadTwice(weights.pair[b])));
        return srai_epi32<20>(add_epi32(p, numbers(1 << 19)));
    };
    return packs_epi32(sum(0, 1), sum(2, 3));
}

inline void DCT8x8Fwd16s(Block &b) {
    __m128i *const x = b.row;
    const auto shift = [](__m128i v, int n) { return _mm_slli_epi16(v, n); };
    const __m128i one = _mm_set1_epi16(1);
    const __m128i s07 = add(x[0], x[7]), s16 = add(x[1], x[6]), s25 = add(x[2], x[5]), s34 = add(x[3], x[4]);
    const __m128i d07 = shift(sub(x[0], x[7]), 3), d34 = shift(sub(x[3], x[4]), 3);
    const __m128i d16 = shift(sub(x[1], x[6]), 4), d25 = shift(sub(x[2], x[5]), 4);
    const __m128i e2 = add(shift(s16, 3), shift(s25, 3)), e3 = sub(shift(s16, 3), shift(s25, 3));
    // The two forms differ for samples beyond 1023.
    constexpr bool shiftFirst = kVariant >= 5;
    const __m128i e0 = shiftFirst ? add(shift(s07, 3), shift(s34, 3)) : shift(add(s07, s34), 3);
    const __m128i e1 = shiftFirst ? sub(shift(s07, 3), shift(s34, 3)) : shift(sub(s07, s34), 3);
    const __m128i p = _mm_or_si128(times<kCos4 / 2>(add(d16, d25)), one), m = times<kCos4 / 2>(sub(d16, d25));
    const __m128i u = add(d34, m), v = sub(d34, m), w = add(d07, p), z = sub(d07, p);
    x[0] = add(e0, e2);
    x[1] = _mm_or_si128(add(times<kTan1>(u), w), one);
    x[2] = _mm_or_si128(add(times<kTan2>(e3), e1), one);
    x[3] = sub(z, times<kTan3>(v));
    x[4] = sub(e0, e2);
    x[5] = add(times<kTan3>(z), v);
    x[6] = _mm_or_si128(sub(times<kTan2>(e1), e3), one);
    x[7] = sub(times<kTan1>(w), u);
    for (int i = 0; i < 4; i++) {
        const int partner = kPartner[i];
        const RowPair rows = forwardRows(joined(x[i], x[partner]), kForwardWeights[i]);
        x[i] = first(rows);
        x[partner] = second(rows);
    }
}

// Inputs 0 2 1 3 4 6 5 7, so that pairs are all even or all odd.
inline RowPair evenAndOddPairs(RowPair x) { return shufflehi_epi16<0xD8>(shufflelo_epi16<0xD8>(x)); }

inline RowPair inverseRows(RowPair x, const RowWeights &weights, int rounder, int partnersRounder) {
    x = evenAndOddPairs(x);
    const RowPair rounders = numbers(rounder, partnersRounder);
    const RowPair even = add_epi32(add_epi32(weighted<0>(x, weights), weighted<2>(x, weights)), rounders);
    const RowPair odd = add_epi32(weighted<1>(x, weights), weighted<3>(x, weights));
    return packs_epi32(srai_epi32<11>(add_epi32(even, odd)), shuffle_epi32<0x1B>(srai_epi32<11>(sub_epi32(even, odd))));
}

// The odd rows of a column pass, rotated: sums and differences of rows 1 and 7, 3 and 5.
struct OddRows {
    __m128i s17, d17, s35, d35;
};

inline OddRows oddRows(const __m128i *r) {
    return {add(r[1], times<kTan1>(r[7])), sub(times<kTan1>(r[1]), r[7]), add(r[3], times<kTan3>(r[5])),
            sub(r[5], times<kTan3>(r[3]))};
}

inline void DCT8x8Inv16s(Block &b) {
    // The first one is the half of the columns' last shift; the others make up for what the upper halves cut off.
    constexpr int rounders[8] = {32 << 11, 2901, 2260, 1704, 1024, 455, 512, 373};
    __m128i *const r = b.row;
    for (int i = 0; i < 4; i++) {
        const int partner = kPartner[i];
        const RowPair rows = inverseRows(joined(r[i], r[partner]), kInverseWeights[i], rounders[i], rounders[partner]);
        r[i] = first(rows);
        r[partner] = second(rows);
    }
    const OddRows o = oddRows(r);
    const __m128i b0 = add(o.s17, o.s35), t1 = sub(o.s17, o.s35), b3 = add(o.d17, o.d35), t2 = sub(o.d17, o.d35);
    const __m128i b1 = times<kCos4>(add(t1, t2)), b2 = times<kCos4>(sub(t1, t2));
    const __m128i s26 = add(r[2], times<kTan2>(r[6])), d26 = sub(times<kTan2>(r[2]), r[6]);
    const __m128i s04 = add(r[0], r[4]), d04 = sub(r[0], r[4]);
    const __m128i even[4] = {add(s04, s26), add(d04, d26), sub(d04, d26), sub(s04, s26)}, odd[4] = {b0, b1, b2, b3};
    for (int i = 0; i < 4; i++) {
        r[i] = _mm_srai_epi16(add(even[i], odd[i]), 6);
        r[7 - i] = _mm_srai_epi16(sub(even[i], odd[i]), 6);
    }
}

// Whether a block has no coefficient but the first, as most of a white page. For other blocks the nearest ones tell.
inline bool isFlat(const int16_t *src) {
    const auto four = [=](int i) { return load<uint64_t>(src + i); };
    uint64_t others = four(0) >> 16 | four(8);
    if (others) return false;
    for (int i = 4; i < 64; i += 4) others |= four(i);
    return !others;
}

// Its samples, as the transform above has them: halves are rounded down in rows 3 and 4.
inline void storeFlat(int coefficient, uint8_t *dst, ptrdiff_t step, int level) {
    const auto eight = [=](int rounder) {
        return uint64_t{saturate<uint8_t>(((coefficient + rounder) >> 3) + level)} * 0x0101010101010101;
    };
    const uint64_t outer = eight(4), inner = eight(3);
    for (int i = 0; i < 8; i++) store(rowAt(dst, step, i), i == 3 || i == 4 ? inner : outer);
}

// The samples of a block that has only its first corner x corner coefficients; the others are not looked at.
template <int corner>
inline void inverseCorner(Block &b) {
    const __m128i inside = _mm_srli_si128(_mm_set1_epi16(-1), 16 - 2 * corner);
    for (int i = 0; i < 8; i++) b.row[i] = i < corner ? _mm_and_si128(b.row[i], inside) : _mm_setzero_si128();
    DCT8x8Inv16s(b);
}

inline void DCT2x2Inv16s(Block &b) { inverseCorner<2>(b); }
inline void DCT4x4Inv16s(Block &b) { inverseCorner<4>(b); }

// The weights of a row's means: those of inputs 0 to 7 for the first two outputs, which the last two mirror. They are
// the row's first weight times sqrt(2) and the mean of the input's cosine over the samples. Output i goes to lane[i].
constexpr RowWeights meanWeights(const int (&a)[8], const int (&b)[8], const int (&lane)[4] = {0, 1, 2, 3}) {
    RowWeights w = {};
    for (int i = 0; i < 8; i++) {
        const int sign = i % 2 ? -1 : 1;
        const int outputs[4] = {a[i], b[i], sign * b[i], sign * a[i]};
        for (int j = 0; j < 4; j++) w.pair[i / 2][2 * lane[j] + i % 2] = static_cast<int16_t>(outputs[j]);
    }
    return w;
}

constexpr RowWeights kHalfWeights[4] = {meanWeights({16384, 20995, 15137, 7373, 0, -4926, -6270, -4176},
                                                    {16384, 8697, -15137, -17799, 0, 11893, 6270, -1730}),
                                        meanWeights({22725, 29121, 20995, 10226, 0, -6833, -8697, -5793},
                                                    {22725, 12063, -20995, -24688, 0, 16496, 8697, -2399}),
                                        meanWeights({21407, 27432, 19777, 9633, 0, -6436, -8192, -5457},
                                                    {21407, 11363, -19777, -23256, 0, 15539, 8192, -2260}),
                                        meanWeights({19266, 24688, 17799, 8669, 0, -5793, -7373, -4911},
                                                    {19266, 10226, -17799, -20929, 0, 13985, 7373, -2034})};

// Four means of each row: by kHalfWeights those of x, which then comes twice, else two of x and two of y.
inline RowPair meanRows(RowPair x, RowPair y, const RowWeights &weights, RowPair rounders) {
    const RowPair left = add_epi32(weighted<0>(x, y, weights), weighted<1>(x, y, weights));
    const RowPair right = add_epi32(weighted<2>(x, y, weights), weighted<3>(x, y, weights));
    const RowPair sum = srai_epi32<12>(add_epi32(add_epi32(left, rounders), right));
    return packs_epi32(sum, sum);
}

// The rows of the means. Row 4 averages to nothing.
inline void halfRows(const Block &b, __m128i (&r)[8]) {
    constexpr int rounders[8] = {65536 + 1024, 5802, 4520, 3408, 0, 910, 1024, 746};  // as above
    for (int i = 0; i < 4; i++) {
        const int partner = kPartner[i];
        const RowPair x = joined(b.row[i], b.row[partner]);
        const RowPair rows = meanRows(x, x, kHalfWeights[i], numbers(rounders[i], rounders[partner]));
        r[i] = first(rows);
        r[partner] = second(rows);
    }
}

// Samples from the even and odd part of the column pass: first the sums, then the differences.
inline __m128i meanSamples(__m128i even, __m128i odd) {
    const __m128i sums = _mm_srai_epi16(add(even, odd), 6), differences = _mm_srai_epi16(sub(even, odd), 6);
    return _mm_xor_si128(_mm_packs_epi16(sums, differences), _mm_set1_epi8(-128));
}

// The block's samples at half its width and height, each the mean of the four that it covers.
inline void DCT8x8To4x4InvLS16s8u(const Block &b, uint8_t *dst, ptrdiff_t step) {
    __m128i r[8];
    halfRows(b, r);
    const OddRows o = oddRows(r);
    const __m128i s = add(o.s35, o.s17), d = sub(o.s17, o.s35);
    const __m128i sum = add(o.d17, o.d35), difference = sub(o.d17, o.d35);
    const __m128i r0 = add(r[0], r[0]);
    const __m128i e = add(sub(times<kTan2>(r[2]), r[6]), add(times<kTan2>(r[6]), r[2]));
    // Two output rows in a register, from here on.
    const auto rows = [](__m128i a, __m128i b) { return _mm_unpacklo_epi64(a, b); };
    const __m128i inner = times<kCos4>(rows(add(d, difference), sub(d, difference)));
    const __m128i means = meanSamples(rows(add(r0, e), sub(r0, e)), add(inner, rows(s, sum)));
    store4Bytes(dst, means);
    store4Bytes(rowAt(dst, step, 1), _mm_srli_si128(means, 4));
    store4Bytes(rowAt(dst, step, 2), _mm_srli_si128(means, 12));
    store4Bytes(rowAt(dst, step, 3), _mm_srli_si128(means, 8));
}

// At a quarter of the width a row has two means. These are the weights for two rows: first the means of x, then those
// of y. Inputs 2, 4 and 6 average to nothing.
constexpr RowWeights quarterWeights(const int (&x)[8], const int (&y)[8]) { return meanWeights(x, y, {0, 2, 3, 1}); }

constexpr RowWeights kQuarterRow0 = quarterWeights({16384, 14846, 0, -5213, 0, 3483, 0, -2953}, {});
constexpr RowWeights kQuarterOddRows =
    quarterWeights({22725, 20592, 0, -7231, 0, 4832, 0, -4096}, {19266, 17457, 0, -6130, 0, 4096, 0, -3472});

// Two samples from their sums at 128 times the size. Twice a sum saturates, which leaves the sample in its upper half.
inline uint16_t quarterSamples(__m128i sums) {
    const uint32_t doubled = _mm_cvtsi128_si32(add(sums, sums)) ^ 0x80008000;
    return (doubled >> 8 & 0xFF) | (doubled >> 16 & 0xFF00);
}

// The block's samples at a quarter of its width and height, each the mean of the 16 that it covers. Rows 2, 4 and 6
// average to nothing.
inline void DCT8x8To2x2InvLS16s8u(const Block &b, uint8_t *dst, ptrdiff_t step) {
    const RowPair row0 = twice(b.row[0]), rows17 = joined(b.row[1], b.row[7]), rows35 = joined(b.row[3], b.row[5]);
    alignas(32) static constexpr int32_t rounders[8] = {5802, 5802, 3408, 3408, 746, 746, 910, 910};  // as above
    const RowPair r1735 = meanRows(rows17, rows35, kQuarterOddRows, loadPair(rounders));
    __m128i r[8];
    r[0] = first(meanRows(row0, row0, kQuarterRow0, numbers(65536 + 1536)));
    r[1] = first(r1735);
    r[3] = _mm_srli_si128(r[1], 4);
    r[7] = second(r1735);
    r[5] = _mm_srli_si128(r[7], 4);
    const OddRows o = oddRows(r);
    const __m128i s = add(o.s17, o.s35), d = times<kCos4>(sub(o.s17, o.s35));
    const __m128i odd = add(add(s, add(o.d17, o.d35)), add(d, d));
    const __m128i r00 = add(r[0], r[0]), even = add(r00, r00);
    store(dst, quarterSamples(add(even, odd)));
    store(rowAt(dst, step, 1), quarterSamples(sub(even, odd)));
}

}  // namespace kro::KRO_VARIANT::jpeg

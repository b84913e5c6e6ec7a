// Blocks of 8x8 with a column in each 16-bit lane: the arithmetic of q1 to q6, with the functions of dct_generic.h.
// Column passes add and subtract with saturation, so their order counts.
#pragma once

#include "core/simd.h"
#include "jpeg/quantise.h"

namespace kro::KRO_VARIANT {

struct Block {
    // Lane j of row[i] is column j, so one operation on rows works on eight columns at once.
    __m128i row[8];
};

inline Block loadBlock(const int16_t *src) {
    Block b;
    for (int i = 0; i < 8; i++) b.row[i] = load16Bytes(src + 8 * i);
    return b;
}

inline Block loadSamples(const uint8_t *src, ptrdiff_t step) {
    Block b;
    for (int i = 0; i < 8; i++)
        b.row[i] = _mm_sub_epi16(widenLow8u(load8Bytes(rowAt(src, step, i))), _mm_set1_epi16(128));
    return b;
}

inline void storeBlock(const Block &b, int16_t *dst) {
    for (int i = 0; i < 8; i++) store16Bytes(dst + 8 * i, b.row[i]);
}

inline __m128i levelShifted(__m128i row) {
    // Saturation matters: 32700 + 128 would wrap to a negative value and end as 0 instead of 255.
    const __m128i shifted = _mm_adds_epi16(row, _mm_set1_epi16(128));
    // Both halves get the same eight bytes, of which the callers use the low ones.
    return _mm_packus_epi16(shifted, shifted);
}

inline void storeSamples(const Block &b, uint8_t *dst, ptrdiff_t step) {
    for (int i = 0; i < 8; i++) store8Bytes(rowAt(dst, step, i), levelShifted(b.row[i]));
}

// Products beyond 16 bits saturate or wrap.
inline __m128i dequantisedRow(const int16_t *src, const uint16_t *table, bool saturated) {
    const __m128i c = load16Bytes(src), t = load16Bytes(table), low = _mm_mullo_epi16(c, t);
    if (!saturated) return low;
    // Low and high halves interleaved are the full 32-bit products, which the pack limits: 300 *
    // 200 = 60000 becomes 32767, where the low half alone would be -5536.
    const __m128i high = _mm_mulhi_epi16(c, t);
    return _mm_packs_epi32(_mm_unpacklo_epi16(low, high), _mm_unpackhi_epi16(low, high));
}

inline Block dequantise(const int16_t *src, const uint16_t *table, bool saturated) {
    Block b;
    for (int i = 0; i < 8; i++) b.row[i] = dequantisedRow(src + 8 * i, table + 8 * i, saturated);
    return b;
}

// As quantised() for each coefficient.
inline void quantise(Block &b, const uint16_t *table) {
    const auto rounded = [](__m128i p) {
        // Rounds to nearest with ties to even, in units of 1/32768. Bit 15 tells whether the whole
        // part is odd, and only then is a full half added: 1.5 gives (49152 + 16383 + 1) >> 15 =
        // 2, and 2.5 gives (81920 + 16383) >> 15 = 2.
        const __m128i odd = _mm_and_si128(_mm_srli_epi32(p, 15), _mm_set1_epi32(1));
        return _mm_srai_epi32(_mm_add_epi32(_mm_add_epi32(p, _mm_set1_epi32(16383)), odd), 15);
    };
    for (int i = 0; i < 8; i++) {
        // The table is unsigned: where its highest bit is set, the signed product lacks c << 16.
        const __m128i c = b.row[i], t = load16Bytes(table + 8 * i), low = _mm_mullo_epi16(c, t);
        // For c = 3 and an entry of 40000 the signed product is 3 * -25536 = -76608. Adding c to
        // the high half adds 196608 and makes it 120000.
        const __m128i high = _mm_add_epi16(_mm_mulhi_epi16(c, t), _mm_and_si128(c, _mm_srai_epi16(t, 15)));
        // An entry can be worth almost 2, so a large coefficient may leave 16 bits here; the pack
        // limits it.
        b.row[i] = _mm_packs_epi32(rounded(_mm_unpacklo_epi16(low, high)), rounded(_mm_unpackhi_epi16(low, high)));
    }
}

inline __m128i add(__m128i a, __m128i b) { return _mm_adds_epi16(a, b); }
inline __m128i sub(__m128i a, __m128i b) { return _mm_subs_epi16(a, b); }

// v * k / 65536; k may have 16 bits.
template <int k>
inline __m128i times(__m128i v) {
    const __m128i product = _mm_mulhi_epi16(v, _mm_set1_epi16(static_cast<int16_t>(k)));
    // As a signed word, a k above 32767 stands for k - 65536, which leaves the product short by v.
    // For k = 46341 and v = 1000 it is -293, and adding v gives 707.
    return k < 32768 ? product : add(product, v);
}

constexpr int kTan1 = 13036, kTan2 = 27146, kTan3 = 43790, kCos4 = 46341;  // of pi / 16

// The weights of a row's inputs, by pairs of inputs: pair i of the eight lanes goes into four sums with weights[i].
struct alignas(16) RowWeights {
    int16_t pair[4][8];
};

template <int pair>
inline __m128i weighted(__m128i x, const RowWeights &weights) {
    // pair * 0x55 puts the same index in all four places of the shuffle: pair 2 gives 0xAA, which
    // copies words 4 and 5 of x to each pair of lanes.
    return _mm_madd_epi16(_mm_shuffle_epi32(x, pair * 0x55), load16Bytes(weights.pair[pair]));
}

// Rows 0 and 4, 1 and 7, 2 and 6, 3 and 5 share cosines, which carry the scale that the columns expect.
constexpr int16_t kRowCosines[4][8] = {{0, 22725, 21407, 19266, 16384, 12873, 8867, 4520},
                                       {0, 31521, 29692, 26722, 22725, 17855, 12299, 6270},
                                       {0, 29692, 27969, 25172, 21407, 16819, 11585, 5906},
                                       {0, 26722, 25172, 22654, 19266, 15137, 10426, 5315}};
// Picks the cosines for each row. The column passes rotate with tangents and leave out a cosine,
// which these tables bring in: for rows 1 and 7, 22725 / 16384 = 1.387 is sqrt(2) * cos(pi / 16).
constexpr int kRowGroup[8] = {0, 1, 2, 3, 0, 3, 2, 1};

// pair[0] and pair[1] make outputs 0 to 3, pair[2] and pair[3] outputs 4 to 7. Lanes 0, 1, 4 and 5
// weigh sums of mirrored inputs for the even outputs, the other lanes differences for the odd
// ones.
constexpr RowWeights forwardWeights(const int16_t (&c)[8]) {
    const auto n = [](int v) { return static_cast<int16_t>(-v); };
    return {{{c[4], c[4], c[1], c[3], c[2], c[6], c[3], n(c[7])},
             {c[4], c[4], c[5], c[7], n(c[6]), n(c[2]), n(c[1]), n(c[5])},
             {c[4], n(c[4]), c[5], n(c[1]), c[6], n(c[2]), c[7], n(c[5])},
             {n(c[4]), c[4], c[7], c[3], c[2], n(c[6]), c[3], n(c[1])}}};
}

// Here the pairs belong to inputs 0 2, 1 3, 4 6 and 5 7, the order that evenAndOddPairs() makes.
// There are weights for outputs 0 to 3 only; inverseRow() gets the rest by symmetry.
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

inline __m128i forwardRow(__m128i y, const RowWeights &weights) {
    const __m128i reversed = _mm_shufflelo_epi16(_mm_unpackhi_epi64(y, y), 0x1B);
    const __m128i s = _mm_unpacklo_epi64(add(y, reversed), sub(y, reversed));  // four sums, four differences
    // outer repeats the first two sums and the first two differences, inner the last two of each,
    // to match the lanes of forwardWeights().
    const __m128i outer = _mm_shuffle_epi32(s, 0x88), inner = _mm_shuffle_epi32(s, 0xDD);
    const auto sum = [&](int a, int b) {
        const __m128i p = _mm_add_epi32(_mm_madd_epi16(outer, load16Bytes(weights.pair[a])),
                                        _mm_madd_epi16(inner, load16Bytes(weights.pair[b])));
        // Adds half of what the shift removes. A block of constant v has 64 v in each lane after
        // the columns, and 4 * 128 v * 16384 >> 20 makes its first coefficient 8 v.
        return _mm_srai_epi32(_mm_add_epi32(p, _mm_set1_epi32(1 << 19)), 20);
    };
    return _mm_packs_epi32(sum(0, 1), sum(2, 3));
}

inline void forward(Block &b) {
    __m128i *const x = b.row;
    const auto shift = [](__m128i v, int n) { return _mm_slli_epi16(v, n); };
    const __m128i one = _mm_set1_epi16(1);
    const __m128i s07 = add(x[0], x[7]), s16 = add(x[1], x[6]), s25 = add(x[2], x[5]), s34 = add(x[3], x[4]);
    const __m128i d07 = shift(sub(x[0], x[7]), 3), d34 = shift(sub(x[3], x[4]), 3);
    // These get one bit more than d07 and d34, because times<kCos4 / 2> halves them along with the
    // factor of cos(pi / 4).
    const __m128i d16 = shift(sub(x[1], x[6]), 4), d25 = shift(sub(x[2], x[5]), 4);
    const __m128i e2 = add(shift(s16, 3), shift(s25, 3)), e3 = sub(shift(s16, 3), shift(s25, 3));
    // The two forms differ for samples beyond 1023.
    constexpr bool shiftFirst = kVariant >= 5;
    // The shift wraps and add() saturates. With samples of 1024 in these four rows, shifting first
    // gives 16384 + 16384, which stays at 32767; shifting last turns 4096 into -32768.
    const __m128i e0 = shiftFirst ? add(shift(s07, 3), shift(s34, 3)) : shift(add(s07, s34), 3);
    const __m128i e1 = shiftFirst ? sub(shift(s07, 3), shift(s34, 3)) : shift(sub(s07, s34), 3);
    // times() rounds down. Setting the lowest bit raises even results by one, which makes up for
    // that on average.
    const __m128i p = _mm_or_si128(times<kCos4 / 2>(add(d16, d25)), one), m = times<kCos4 / 2>(sub(d16, d25));
    const __m128i u = add(d34, m), v = sub(d34, m), w = add(d07, p), z = sub(d07, p);
    // From here on results replace the inputs in x, so all sums and differences of the inputs have
    // to be taken above.
    x[0] = add(e0, e2);
    x[1] = _mm_or_si128(add(times<kTan1>(u), w), one);
    x[2] = _mm_or_si128(add(times<kTan2>(e3), e1), one);
    x[3] = sub(z, times<kTan3>(v));
    x[4] = sub(e0, e2);
    x[5] = add(times<kTan3>(z), v);
    x[6] = _mm_or_si128(sub(times<kTan2>(e1), e3), one);
    x[7] = sub(times<kTan1>(w), u);
    for (int i = 0; i < 8; i++) x[i] = forwardRow(x[i], kForwardWeights[kRowGroup[i]]);
}

// Inputs 0 2 1 3 4 6 5 7, so that pairs are all even or all odd.
inline __m128i evenAndOddPairs(__m128i x) { return _mm_shufflehi_epi16(_mm_shufflelo_epi16(x, 0xD8), 0xD8); }

inline __m128i inverseRow(__m128i x, const RowWeights &weights, int rounder) {
    x = evenAndOddPairs(x);
    // The rounder goes into the even part only and so reaches both the sum and the difference.
    const __m128i even =
        _mm_add_epi32(_mm_add_epi32(weighted<0>(x, weights), weighted<2>(x, weights)), _mm_set1_epi32(rounder));
    const __m128i odd = _mm_add_epi32(weighted<1>(x, weights), weighted<3>(x, weights));
    // even - odd yields outputs 7 6 5 4 in that order, which 0x1B turns round.
    return _mm_packs_epi32(_mm_srai_epi32(_mm_add_epi32(even, odd), 11),
                           _mm_shuffle_epi32(_mm_srai_epi32(_mm_sub_epi32(even, odd), 11), 0x1B));
}

// The odd rows of a column pass, rotated: sums and differences of rows 1 and 7, 3 and 5.
struct OddRows {
    __m128i s17, d17, s35, d35;
};

// These are rotations by pi / 16 and 3 pi / 16 divided by their cosines, which the row weights
// already hold.
inline OddRows oddRows(const __m128i *r) {
    return {add(r[1], times<kTan1>(r[7])), sub(times<kTan1>(r[1]), r[7]), add(r[3], times<kTan3>(r[5])),
            sub(r[5], times<kTan3>(r[3]))};
}

inline void inverse(Block &b) {
    // Row 0 enters each output with weight 1, so its 65536 >> 11 = 32 is the half for the final
    // shift by 6. A lone first coefficient of 8 gives (131072 + 65536) >> 11 = 96, and 96 >> 6 =
    // 1.
    constexpr int rounders[8] = {65536, 2901, 2260, 1704, 1024, 455, 512, 373};
    __m128i *const r = b.row;
    for (int i = 0; i < 8; i++) r[i] = inverseRow(r[i], kInverseWeights[kRowGroup[i]], rounders[i]);
    const OddRows o = oddRows(r);
    const __m128i b0 = add(o.s17, o.s35), t1 = sub(o.s17, o.s35), b3 = add(o.d17, o.d35), t2 = sub(o.d17, o.d35);
    const __m128i b1 = times<kCos4>(add(t1, t2)), b2 = times<kCos4>(sub(t1, t2));
    const __m128i s26 = add(r[2], times<kTan2>(r[6])), d26 = sub(times<kTan2>(r[2]), r[6]);
    const __m128i s04 = add(r[0], r[4]), d04 = sub(r[0], r[4]);
    const __m128i even[4] = {add(s04, s26), add(d04, d26), sub(d04, d26), sub(s04, s26)}, odd[4] = {b0, b1, b2, b3};
    for (int i = 0; i < 4; i++) {
        // Outputs i and 7 - i share the even part and take the odd part with opposite signs.
        r[i] = _mm_srai_epi16(add(even[i], odd[i]), 6);
        r[7 - i] = _mm_srai_epi16(sub(even[i], odd[i]), 6);
    }
}

template <int corner>
inline void inverseCorner(Block &b) {
    // Leaves ones in the lowest lanes only: for corner = 2 the shift by 12 bytes keeps lanes 0 and
    // 1.
    const __m128i inside = _mm_srli_si128(_mm_set1_epi16(-1), 16 - 2 * corner);
    for (int i = 0; i < 8; i++) b.row[i] = i < corner ? _mm_and_si128(b.row[i], inside) : _mm_setzero_si128();
    inverse(b);
}

// The weights of a row's means: by input 0 to 7 for the first half of the outputs; the second half mirrors it.
constexpr RowWeights meanWeights(const int (&first)[8], const int (&second)[8]) {
    const auto n = [](int v) { return static_cast<int16_t>(v); };
    const int(&a)[8] = first, (&b)[8] = second;
    // first weighs the inputs for output 0, second for output 1. Outputs 3 and 2 use them again
    // with the odd inputs negated, and input 4 has no weight.
    return {{{n(a[0]), n(a[2]), n(b[0]), n(b[2]), n(b[0]), n(b[2]), n(a[0]), n(a[2])},
             {n(a[1]), n(a[3]), n(b[1]), n(b[3]), n(-b[1]), n(-b[3]), n(-a[1]), n(-a[3])},
             {0, n(a[6]), 0, n(b[6]), 0, n(b[6]), 0, n(a[6])},
             {n(a[5]), n(a[7]), n(b[5]), n(b[7]), n(-b[5]), n(-b[7]), n(-a[5]), n(-a[7])}}};
}

// Each weight is the mean of two cosines: 20995 for input 1 is the mean of 22725 and 19266, its
// weights for outputs 0 and 1. The quarter weights average four of them, which gives 14846 there.
constexpr RowWeights kHalfWeights[4] = {meanWeights({16384, 20995, 15137, 7373, 0, -4926, -6270, -4176},
                                                    {16384, 8697, -15137, -17799, 0, 11893, 6270, -1730}),
                                        meanWeights({22725, 29121, 20995, 10226, 0, -6833, -8697, -5793},
                                                    {22725, 12063, -20995, -24688, 0, 16496, 8697, -2399}),
                                        meanWeights({21407, 27432, 19777, 9633, 0, -6436, -8192, -5457},
                                                    {21407, 11363, -19777, -23256, 0, 15539, 8192, -2260}),
                                        meanWeights({19266, 24688, 17799, 8669, 0, -5793, -7373, -4911},
                                                    {19266, 10226, -17799, -20929, 0, 13985, 7373, -2034})};

// The two outputs stand in the outer lanes.
constexpr RowWeights kQuarterWeights[4] = {meanWeights({16384, 14846, 0, -5213, 0, 3483, 0, -2953}, {}),
                                           meanWeights({22725, 20592, 0, -7231, 0, 4832, 0, -4096}, {}),
                                           {},
                                           meanWeights({19266, 17457, 0, -6130, 0, 4096, 0, -3472}, {})};

// Gets the means of 2x2 samples for size 4, or of 4x4 otherwise, straight from the coefficients,
// without making the 64 samples first.
template <int size>
inline void storeMeans(const Block &b, uint8_t *dst, ptrdiff_t step) {
    constexpr bool half = size == 4;
    // Row 0 again carries the final half. Both of its rounders are 16 after the shift by 12:
    // doubled to 32 for the last shift by 6, or taken four times to 64 for the one by 7.
    constexpr int rounders[8] = {half ? 66560 : 67072, 5802, 4520, 3408, 0, 910, 1024, 746};
    __m128i r[8];
    for (int i = 0; i < 8; i++) {
        // A skipped row leaves r[i] unset, so the code below must not read r[4], nor r[2] and r[6]
        // for the smaller size.
        if (i == 4 || (!half && i % 4 == 2)) continue;  // averaged to nothing
        const RowWeights &weights = (half ? kHalfWeights : kQuarterWeights)[kRowGroup[i]];
        const __m128i x = evenAndOddPairs(b.row[i]);
        const __m128i even = _mm_add_epi32(weighted<0>(x, weights), weighted<2>(x, weights));
        const __m128i odd = _mm_add_epi32(weighted<1>(x, weights), weighted<3>(x, weights));
        const __m128i sum = _mm_add_epi32(_mm_add_epi32(even, odd), _mm_set1_epi32(rounders[i]));
        // One bit more than in inverseRow() leaves the rows at half scale, so that adding the
        // parts of two output rows gives their mean.
        r[i] = _mm_packs_epi32(_mm_srai_epi32(sum, 12), _mm_setzero_si128());
    }
    const OddRows o = oddRows(r);
    const __m128i s = add(o.s35, o.s17), d = sub(o.s17, o.s35), sum = add(o.d17, o.d35), difference = sub(o.d17, o.d35);
    const auto timesRootHalf = [](__m128i v) { return times<kCos4>(v); };
    const auto put = [&](int row, __m128i v, int shift) {
        const uint32_t means = _mm_cvtsi128_si32(levelShifted(_mm_srai_epi16(v, shift)));
        // For the smaller size the two means are in bytes 0 and 3, so the last byte is moved down
        // next to the first.
        if constexpr (half)
            store(rowAt(dst, step, row), means);
        else
            store<uint16_t>(rowAt(dst, step, row), (means & 0xFF) | means >> 24 << 8);
    };
    // Row 0 counts the same in both output rows of a mean, so at half scale it is taken twice.
    const __m128i r0 = add(r[0], r[0]);
    if constexpr (half) {
        // a is b0 + b1 of inverse() and c is b2 + b3, the odd parts of two neighbouring output
        // rows.
        const __m128i a = add(timesRootHalf(add(d, difference)), s), c = add(timesRootHalf(sub(d, difference)), sum);
        // Rows 2 and 6 add e to the first two output rows together and take it from the next two.
        const __m128i e = add(sub(times<kTan2>(r[2]), r[6]), add(times<kTan2>(r[6]), r[2]));
        const __m128i x = add(e, r0), y = sub(r0, e);
        put(0, add(a, x), 6);
        put(1, add(c, y), 6);
        put(2, sub(y, c), 6);
        put(3, sub(x, a), 6);
    } else {
        // Over four output rows b1 + b2 comes to 2 e and rows 2 and 6 cancel. The sum has twice
        // the scale of the other size, hence the shift by 7.
        const __m128i e = timesRootHalf(d), odd = add(add(s, sum), add(e, e)), even = add(r0, r0);
        put(0, add(even, odd), 7);
        put(1, sub(even, odd), 7);
    }
}

}  // namespace kro::KRO_VARIANT

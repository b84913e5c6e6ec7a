// The transform of interlaced blocks. The upper half of the coefficients belongs to the sums of each two rows, the
// lower half to their differences: four frequencies down, eight across.
#include "simd/registers.h"
#if KRO_SIMD
#include "jpeg/transform/dct_lanes.h"
#endif

namespace kro::KRO_VARIANT {

namespace {

#if KRO_SIMD

using namespace jpeg;

// The rows come out scaled as forwardRows() takes them.
inline void forward248(int16_t *p) {
    const Block samples = loadBlock(p);
    Block b;
    for (int field = 0; field < 8; field += 4) {
        __m128i s[4];
        for (int i = 0; i < 4; i++) {
            const __m128i even = samples.row[2 * i], odd = samples.row[2 * i + 1];
            s[i] = field ? sub(even, odd) : add(even, odd);
        }
        const auto times8 = [](__m128i v) { return _mm_slli_epi16(v, 3); };
        const __m128i outer = add(s[0], s[3]), inner = add(s[1], s[2]);
        const __m128i m = times8(sub(s[0], s[3])), n = times8(sub(s[1], s[2]));
        const RowPair even = joined(times8(add(outer, inner)), times8(sub(outer, inner)));
        const RowPair odd = joined(add(m, times<kTan2>(n)), sub(times<kTan2>(m), n));
        const RowPair e = forwardRows(even, kForwardWeights[0]), o = forwardRows(odd, kForwardWeights[2]);
        b.row[field] = first(e);
        b.row[field + 1] = first(o);
        b.row[field + 2] = second(e);
        b.row[field + 3] = second(o);
    }
    storeBlock(b, p);
}

// The inputs' weights in the four even sums, and in the odd ones: the outer two, and sum and difference of the inner
// two before they take their factor.
constexpr RowWeights kRowWeights = {{{16384, 21406, 16384, 8866, 16384, -8866, 16384, -21406},
                                     {22725, 19265, 27245, -6393, 18205, -32137, 4520, -12872},
                                     {16384, 8866, -16384, -21406, -16384, 21406, 16384, -8866},
                                     {12872, 4520, -32137, -18205, 6393, 27245, 19265, -22725}}};

inline RowPair inverseRows248(RowPair x) {
    const auto constants = [](int outer, int inner) { return twice(_mm_setr_epi32(outer, inner, inner, outer)); };
    x = evenAndOddPairs(x);
    const RowPair even =
        add_epi32(add_epi32(weighted<0>(x, kRowWeights), weighted<2>(x, kRowWeights)), constants(1024, 1024));
    const RowPair sums =
        add_epi32(add_epi32(weighted<1>(x, kRowWeights), weighted<3>(x, kRowWeights)), constants(1024, 512));
    // The outer ones are halved, the inner ones multiplied by the root of a half / 2 and rounded.
    const RowPair halves = srai_epi32<10>(sums), narrow = packs_epi32(halves, halves);
    const RowPair factors = constants(16384, 16384 << 16 | 11585);
    const RowPair odd = srai_epi32<15>(madd_epi16(unpacklo_epi16(narrow, twice(_mm_set1_epi16(1))), factors));
    const RowPair e = srai_epi32<11>(even);
    return packs_epi32(add_epi32(e, odd), shuffle_epi32<0x1B>(sub_epi32(e, odd)));
}

inline void inverse248(int16_t *p) {
    Block b = loadBlock(p);
    __m128i z[8];
    for (int field = 0; field < 8; field += 4) {
        __m128i *const r = b.row + field;
        for (int i = 0; i < 4; i += 2) {
            const RowPair rows = inverseRows248(joined(r[i], r[i + 1]));
            r[i] = first(rows);
            r[i + 1] = second(rows);
        }
        constexpr int kLarge = 85624, kSmall = 35464;  // the root of 2 times cosine and sine of pi / 8
        const __m128i t = add(times<kLarge>(r[1]), times<kSmall>(r[3]));
        const __m128i u = sub(times<kSmall>(r[1]), times<kLarge>(r[3]));
        const __m128i a = add(r[0], r[2]), c = sub(r[0], r[2]);
        const __m128i rows[4] = {add(a, t), add(c, u), sub(c, u), sub(a, t)};
        for (int i = 0; i < 4; i++) z[field + i] = _mm_srai_epi16(add(rows[i], _mm_set1_epi16(32)), 6);
    }
    for (int i = 0; i < 4; i++) {
        b.row[2 * i] = add(z[i], z[i + 4]);
        b.row[2 * i + 1] = sub(z[i], z[i + 4]);
    }
    storeBlock(b, p);
}

#else

// Sums of products wrap in 32 bits and what is stored in 16.
inline int16_t scaled(uint32_t v, int shift) { return static_cast<int32_t>(v + (1u << (shift - 1))) >> shift; }

struct Samples {
    uint32_t v[8][8];

    explicit Samples(const int16_t *p) {
        for (int i = 0; i < 64; i++) v[i / 8][i % 8] = anyAddress(p)[i].v;
    }
};

inline void forward248(int16_t *p) {
    const auto timesTan2 = [](uint32_t v) { return scaled(v * 27146, 16); };
    const Samples f(p);
    Samples rows(p);
    for (int field = 0; field < 8; field += 4)
        for (int c = 0; c < 8; c++) {
            uint32_t s[4];
            for (int i = 0; i < 4; i++)
                s[i] = field ? f.v[2 * i][c] - f.v[2 * i + 1][c] : f.v[2 * i][c] + f.v[2 * i + 1][c];
            const uint32_t outer = s[0] - s[3], inner = s[1] - s[2];
            const uint32_t down[4] = {s[0] + s[1] + s[2] + s[3], outer + timesTan2(inner), s[0] + s[3] - (s[1] + s[2]),
                                      timesTan2(outer) - inner};
            for (int i = 0; i < 4; i++) rows.v[field + i][c] = static_cast<int16_t>(down[i]);
        }
    constexpr uint32_t kWeights[2][8] = {{8192, 11363, 10703, 9633, 8192, 6436, 4433, 2260},
                                         {10703, 14846, 13985, 12586, 10703, 8410, 5793, 2953}};
    for (int r = 0; r < 8; r++) {
        const auto &k = kWeights[r % 2];
        uint32_t a[4], b[4];
        for (int i = 0; i < 4; i++) {
            a[i] = rows.v[r][i] + rows.v[r][7 - i];
            b[i] = rows.v[r][i] - rows.v[r][7 - i];
        }
        const uint32_t across[8] = {
            k[0] * (a[0] + a[1] + a[2] + a[3]),          k[1] * b[0] + k[3] * b[1] + k[5] * b[2] + k[7] * b[3],
            k[2] * (a[0] - a[3]) + k[6] * (a[1] - a[2]), k[3] * b[0] - k[7] * b[1] - k[1] * b[2] - k[5] * b[3],
            k[4] * (a[0] - a[1] - a[2] + a[3]),          k[5] * b[0] - k[1] * b[1] + k[7] * b[2] + k[3] * b[3],
            k[6] * (a[0] - a[3]) - k[2] * (a[1] - a[2]), k[7] * b[0] - k[5] * b[1] + k[3] * b[2] - k[1] * b[3]};
        for (int c = 0; c < 8; c++) store(p + 8 * r + c, scaled(across[c], 16));
    }
}

inline void inverse248(int16_t *p) {
    Samples rows(p);
    for (auto &x : rows.v) {
        const uint32_t s04 = 16384 * (x[0] + x[4]), d04 = 16384 * (x[0] - x[4]);
        const uint32_t s26 = 21406 * x[2] + 8866 * x[6], d26 = 8866 * x[2] - 21406 * x[6];
        const uint32_t s17 = 22725 * x[1] + 4520 * x[7], d17 = 4520 * x[1] - 22725 * x[7];
        const uint32_t s35 = 19265 * x[3] + 12872 * x[5], d53 = 19265 * x[5] - 12872 * x[3];
        const auto inner = [](uint32_t v) {
            const uint32_t product = (static_cast<int32_t>(v + 1024) >> 11) * 11585u;
            return static_cast<uint32_t>(static_cast<int32_t>(product) >> 3);
        };
        const uint32_t even[4] = {s04 + s26, d04 + d26, d04 - d26, s04 - s26};
        const uint32_t odd[4] = {s17 + s35, inner(s17 + d17 - s35 - d53), inner(s17 - d17 - s35 + d53), d17 + d53};
        for (int i = 0; i < 4; i++) {
            x[i] = scaled(even[i] + odd[i], 14);
            x[7 - i] = scaled(even[i] - odd[i], 14);
        }
    }
    for (int c = 0; c < 8; c++) {
        int16_t z[8];
        for (int field = 0; field < 8; field += 4) {
            const uint32_t r[4] = {rows.v[field][c], rows.v[field + 1][c], rows.v[field + 2][c], rows.v[field + 3][c]};
            const uint32_t t = 21406 * r[1] + 8866 * r[3], u = 8866 * r[1] - 21406 * r[3];
            const uint32_t a = 16384 * (r[0] + r[2]), b = 16384 * (r[0] - r[2]);
            const uint32_t down[4] = {a + t, b + u, b - u, a - t};
            for (int i = 0; i < 4; i++) z[field + i] = scaled(down[i], 17);
        }
        for (int i = 0; i < 4; i++) {
            store<int16_t>(p + 16 * i + c, z[i] + z[i + 4]);
            store<int16_t>(p + 16 * i + 8 + c, z[i] - z[i + 4]);
        }
    }
}

#endif

}  // namespace

KroStatus KRO_CALL kroiDCT2x4x8Frw_16s_C1I(int16_t *pSrcDst) {
    if (!pSrcDst) return kroStatusNullPointer;
    forward248(pSrcDst);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCT2x4x8Inv_16s_C1I(int16_t *pSrcDst) {
    if (!pSrcDst) return kroStatusNullPointer;
    inverse248(pSrcDst);
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

// The transform of interlaced blocks (IEC 61834-2, the 2-4-8 mode). The upper half of the coefficients belongs to the
// sums of each two rows, the lower half to their differences: four frequencies down, eight across. The forward
// transform goes down first, the inverse across.
#include "simd/registers.h"
#if KRO_SIMD
#include "jpeg/transform/dct_lanes.h"
#endif

namespace kro::KRO_VARIANT {

namespace {

// 2^14 times the root of 2 times the cosine of k * pi / 16, cut off.
constexpr int kCos1 = 22725, kCos2 = 21406, kCos3 = 19265, kCos4 = 16384, kCos5 = 12872, kCos6 = 8866, kCos7 = 4520;
constexpr int kCosPiOver4 = 11585;  // 2^14 times the cosine itself

#if KRO_SIMD

using namespace jpeg;

// The rows come out scaled as forwardRows() takes them.
inline void DCT2x4x8FrwKernel16s(int16_t *p) {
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

constexpr RowWeights makeWeights(const int (&weights)[4][8]) {
    RowWeights w{};
    for (int pair = 0; pair < 4; pair++)
        for (int i = 0; i < 8; i++) w.pair[pair][i] = static_cast<int16_t>(weights[pair][i]);
    return w;
}

// What the inputs 0 and 2, 1 and 3, 4 and 6, 5 and 7 add to the four even or odd sums. Those of the inner two odd ones
// are sum and difference of two rotations, which still lack the factor cos(pi / 4).
constexpr RowWeights kRowWeights =
    makeWeights({{kCos4, kCos2, kCos4, kCos6, kCos4, -kCos6, kCos4, -kCos2},
                 {kCos1, kCos3, kCos1 + kCos7, kCos5 - kCos3, kCos1 - kCos7, -kCos3 - kCos5, kCos7, -kCos5},
                 {kCos4, kCos6, -kCos4, -kCos2, -kCos4, kCos2, kCos4, -kCos6},
                 {kCos5, kCos7, -kCos3 - kCos5, kCos7 - kCos1, kCos3 - kCos5, kCos1 + kCos7, kCos3, -kCos1}});

// Four rows of a field, two in each pair. They come out 8 times as large, and every sum saturates by itself.
inline void inverseRows248(RowPair &x, RowPair &y) {
    const auto lanes = [](int outer, int inner) {
        return twice(_mm_setr_epi16(outer, inner, inner, outer, outer, inner, inner, outer));
    };
    const auto oddSums = [](RowPair v) {
        return add_epi32(add_epi32(weighted<1>(v, kRowWeights), weighted<3>(v, kRowWeights)),
                         twice(_mm_setr_epi32(1024, 512, 512, 1024)));
    };
    const auto evenSums = [](RowPair v) {
        return srai_epi32<11>(add_epi32(add_epi32(weighted<0>(v, kRowWeights), weighted<2>(v, kRowWeights)),
                                        twice(_mm_set1_epi32(1024))));
    };
    x = evenAndOddPairs(x);
    y = evenAndOddPairs(y);
    const RowPair oddX = oddSums(x), oddY = oddSums(y);

    // The inner sums keep a bit more until they have their factor; the product is rounded.
    const RowPair inner = packs_epi32(srai_epi32<10>(oddX), srai_epi32<10>(oddY)), factors = lanes(0, 2 * kCosPiOver4);
    const RowPair turned = add_epi16(mulhi_epi16(inner, factors), srli_epi16<15>(mullo_epi16(inner, factors)));
    const RowPair outer = packs_epi32(srai_epi32<11>(oddX), srai_epi32<11>(oddY));
    const RowPair odd = add_epi16(mullo_epi16(outer, lanes(1, 0)), turned);

    const RowPair even = packs_epi32(evenSums(x), evenSums(y));
    const RowPair left = adds_epi16(even, odd), mirrored = subs_epi16(even, odd);
    const RowPair right = shufflehi_epi16<0x1B>(shufflelo_epi16<0x1B>(mirrored));
    x = unpacklo_epi64(left, right);
    y = unpackhi_epi64(left, right);
}

inline void DCT2x4x8InvKernel16s(int16_t *p) {
    Block b = loadBlock(p);
    __m128i z[8];
    for (int field = 0; field < 8; field += 4) {
        __m128i *const r = b.row + field;
        RowPair x = joined(r[0], r[1]), y = joined(r[2], r[3]);
        inverseRows248(x, y);
        r[0] = first(x);
        r[1] = second(x);
        r[2] = first(y);
        r[3] = second(y);
        constexpr int kLarge = 4 * kCos2, kSmall = 4 * kCos6;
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

inline void DCT2x4x8FrwKernel16s(int16_t *p) {
    constexpr uint32_t kTan2 = 27146;  // 2^16 times the tangent of pi / 8
    const auto timesTan2 = [](uint32_t v) { return scaled(v * kTan2, 16); };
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
    // 2^14 times the cosine of k * pi / 16, and what the columns left out: for even rows one over the root of 2, for
    // odd ones the cosine of pi / 8. The first frequency has one over the root of 2 once more.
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

inline void DCT2x4x8InvKernel16s(int16_t *p) {
    Samples rows(p);
    for (auto &x : rows.v) {
        const uint32_t s04 = kCos4 * (x[0] + x[4]), d04 = kCos4 * (x[0] - x[4]);
        const uint32_t s26 = kCos2 * x[2] + kCos6 * x[6], d26 = kCos6 * x[2] - kCos2 * x[6];
        const uint32_t s17 = kCos1 * x[1] + kCos7 * x[7], d17 = kCos7 * x[1] - kCos1 * x[7];
        const uint32_t s35 = kCos3 * x[3] + kCos5 * x[5], d53 = kCos3 * x[5] - kCos5 * x[3];
        const auto inner = [](uint32_t v) {
            const uint32_t product = (static_cast<int32_t>(v + 1024) >> 11) * uint32_t{kCosPiOver4};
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
            const uint32_t t = kCos2 * r[1] + kCos6 * r[3], u = kCos6 * r[1] - kCos2 * r[3];
            const uint32_t a = kCos4 * (r[0] + r[2]), b = kCos4 * (r[0] - r[2]);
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
    DCT2x4x8FrwKernel16s(pSrcDst);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCT2x4x8Inv_16s_C1I(int16_t *pSrcDst) {
    if (!pSrcDst) return kroStatusNullPointer;
    DCT2x4x8InvKernel16s(pSrcDst);
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

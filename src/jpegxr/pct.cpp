// The photo core transform of JPEG XR (ITU-T T.832) on blocks of 4x4 samples. Several blocks are transformed together,
// each in a lane of its own.
#include "jpegxr/pct_arithmetic.h"

namespace kro::KRO_VARIANT {

using namespace jpegxr;

namespace {

// The steps of the transform. Each changes one value by what it computes from others, so the inverse takes the same
// steps back and restores every bit, also where sums wrap.

template <class V>
inline void Hadamard2x2Fwd(V &p, V &q, V &r, V &s, bool round) {  // its own inverse
    // The results are half of p + q + r + s, p + q - r - s, p - q + r - s and p - q - r + s. With
    // 10, 4, 2, 0 and no rounding, p and q first become 10 and 2, half their difference is 4, and
    // the results are 8, 6, 4, 2. A second pass forms the same 10 and 2, hence the same half, and
    // returns 10, 4, 2, 0.
    p += s;
    q -= r;
    // For integers, round adds 1 before the halving, so both directions have to pass the same flag
    // for the same four samples.
    const V newR = halfDifference(p, q, round) - s;
    const V newS = kVariant < 4 ? newR - r + s : newR + s - r;  // of floats the order shows
    q += newR;
    p -= newS;
    r = newR;
    s = newS;
}

template <class V>
inline void OddTransformFwd(V &p, V &q, V &r, V &s) {
    // The inverse has to repeat each rounding exactly: of the integer 3, half makes 1 and halfUp
    // makes 2, so neither can stand in for the other.
    q -= r;
    p += s;
    r += halfUp(q);
    // This step replaces s, yet undoes itself: halfUp(p) - (halfUp(p) - s) is s, provided p has
    // the same value in both directions.
    s = halfUp(p) - s;
    q -= threeEighths(p);
    p += threeEighths(q);
    s -= threeEighths(r);
    r += threeEighths(s);
    s += half(q);
    r -= halfUp(p);
    q -= s;
    p += r;
}

template <class V>
inline void OddTransformInv(V &p, V &q, V &r, V &s) {
    // Undoes OddTransformFwd from its last step to its first. Neighbouring steps that touch
    // separate pairs of values may trade places, as these two do.
    q += s;
    p -= r;
    s -= half(q);
    r += halfUp(p);
    p -= threeEighths(q);
    q += threeEighths(p);
    r -= threeEighths(s);
    s += threeEighths(r);
    r -= halfUp(q);
    s = halfUp(p) - s;
    q += r;
    p -= s;
}

template <class V>
inline void OddOddTransformFwd(V &p, V &q, V &r, V &s) {
    q = -q;
    r = -r;
    s += p;
    r -= q;
    // s and r stay unchanged until the last two steps, so these halves serve twice: before the
    // three multiplying steps and, with the opposite sign, after them.
    const V halfS = half(s), halfR = half(r);
    p -= halfS;
    q += halfR;
    // The two steps that change p round ties differently in integers: of 4, threeEighths makes 2
    // and threeEighthsDown makes 1.
    p += threeEighths(q);
    q -= threeQuarters(p);
    p += threeEighthsDown(q);
    q -= halfR;
    p += halfS;
    r += q;
    s -= p;
}

template <class V>
inline void OddOddTransformInv(V &p, V &q, V &r, V &s) {
    // The forward transform ended by adding q to r and taking p from s. Taking that back first
    // gives the sums it halved, and so the same halves.
    s += p;
    r -= q;
    const V halfS = half(s), halfR = half(r);
    p -= halfS;
    q += halfR;
    // threeEighthsDown comes first here because it came last in the forward direction; with the
    // two roundings exchanged, ties would come back wrong.
    p -= threeEighthsDown(q);
    q += threeQuarters(p);
    p -= threeEighths(q);
    q -= halfR;
    p += halfS;
    r += q;
    s -= p;
    q = -q;
    r = -r;
}

template <class V>
inline void mirrorImages(V *x) {
    // Combines each sample of the row-major block with its mirror images across both middle lines.
    // Sums end up in the top left quarter, differences between top and bottom in the top right,
    // between left and right in the bottom left, and of both kinds in the bottom right. The four
    // calls touch separate samples, so their order is free.
    Hadamard2x2Fwd(x[0], x[3], x[12], x[15], false);
    Hadamard2x2Fwd(x[1], x[2], x[13], x[14], false);
    Hadamard2x2Fwd(x[4], x[7], x[8], x[11], false);
    Hadamard2x2Fwd(x[5], x[6], x[9], x[10], false);
}

struct PctFwd4x4 {
    template <class V>
    static void transform(V *x) {
        // Has to come first, as it fills the quarters that the other calls take one by one. From a
        // flat block of tens it leaves 20 in the top left quarter and 0 elsewhere; the next call
        // makes that 40 in x[0] and 0 in the rest.
        mirrorImages(x);
        Hadamard2x2Fwd(x[0], x[1], x[4], x[5], true);
        OddTransformFwd(x[2], x[3], x[6], x[7]);
        // Rows and columns trade roles in this quarter, hence x[12] before x[9].
        OddTransformFwd(x[8], x[12], x[9], x[13]);
        OddOddTransformFwd(x[10], x[11], x[14], x[15]);
    }
};

struct PctInv4x4 {
    template <class V>
    static void transform(V *x) {
        // The quarters are restored before mirrorImages mixes them again. The Hadamard steps serve
        // both directions, with the flags of PctFwd4x4.
        OddTransformInv(x[2], x[3], x[6], x[7]);
        OddTransformInv(x[8], x[12], x[9], x[13]);
        OddOddTransformInv(x[10], x[11], x[14], x[15]);
        Hadamard2x2Fwd(x[0], x[1], x[4], x[5], true);
        mirrorImages(x);
    }
};

// loadRow and storeRow move a row of each block of a batch to and from four values.

#if KRO_SIMD

inline void loadRow(char *const *row, ptrdiff_t offset, Lanes16 *x) {
    // Takes 8 bytes, a row of four samples, from each of eight blocks. The lanes come out in the
    // order 0 2 1 3 4 6 5 7, which the transform can ignore because it never mixes lanes, but
    // storeRow has to undo exactly this order.
    const auto two = [=](int i) {
        return _mm_unpacklo_epi64(load8Bytes(row[i] + offset), load8Bytes(row[i + 1] + offset));
    };
    const __m128i a = two(0), b = two(2), c = two(4), d = two(6);
    const __m128i ab0 = _mm_unpacklo_epi16(a, b), ab1 = _mm_unpackhi_epi16(a, b);  // blocks 0 2, then 1 3
    const __m128i cd0 = _mm_unpacklo_epi16(c, d), cd1 = _mm_unpackhi_epi16(c, d);
    const __m128i ab01 = _mm_unpacklo_epi32(ab0, ab1), ab23 = _mm_unpackhi_epi32(ab0, ab1);
    const __m128i cd01 = _mm_unpacklo_epi32(cd0, cd1), cd23 = _mm_unpackhi_epi32(cd0, cd1);
    x[0] = lanes16(_mm_unpacklo_epi64(ab01, cd01));
    x[1] = lanes16(_mm_unpackhi_epi64(ab01, cd01));
    x[2] = lanes16(_mm_unpacklo_epi64(ab23, cd23));
    x[3] = lanes16(_mm_unpackhi_epi64(ab23, cd23));
}

inline void storeRow(char *const *row, ptrdiff_t offset, const Lanes16 *x) {
    const auto two = [=](int i, int j, __m128i v) {
        store8Bytes(row[i] + offset, v);
        store8Bytes(row[j] + offset, _mm_unpackhi_epi64(v, v));
    };
    const __m128i low01 = _mm_unpacklo_epi16(bits(x[0]), bits(x[1]));
    const __m128i low23 = _mm_unpacklo_epi16(bits(x[2]), bits(x[3]));
    const __m128i high01 = _mm_unpackhi_epi16(bits(x[0]), bits(x[1]));
    const __m128i high23 = _mm_unpackhi_epi16(bits(x[2]), bits(x[3]));
    two(0, 2, _mm_unpacklo_epi32(low01, low23));  // the lanes are blocks 0 2 1 3 4 6 5 7
    two(1, 3, _mm_unpackhi_epi32(low01, low23));
    two(4, 6, _mm_unpacklo_epi32(high01, high23));
    two(5, 7, _mm_unpackhi_epi32(high01, high23));
}

template <class V>
inline void loadRow(char *const *row, ptrdiff_t offset, V *x) {
    // Serves the 32-bit samples, with four blocks in a batch; for Lanes16 the overload that is no
    // template wins. The casts keep the bits, so integers pass through the float transpose
    // unchanged.
    __m128 r[4];
    for (int i = 0; i < 4; i++) r[i] = _mm_castsi128_ps(load16Bytes(row[i] + offset));
    _MM_TRANSPOSE4_PS(r[0], r[1], r[2], r[3]);
    for (int i = 0; i < 4; i++) x[i] = reinterpret_cast<V>(r[i]);
}

template <class V>
inline void storeRow(char *const *row, ptrdiff_t offset, const V *x) {
    __m128 r[4];
    for (int i = 0; i < 4; i++) r[i] = reinterpret_cast<__m128>(x[i]);
    _MM_TRANSPOSE4_PS(r[0], r[1], r[2], r[3]);
    for (int i = 0; i < 4; i++) store16Bytes(row[i] + offset, _mm_castps_si128(r[i]));
}

#else

// A float sample is a float in memory whatever type Sum is, so loading and storing convert where
// the two differ.
template <class V>
using SampleOf = std::conditional_t<std::is_floating_point_v<V>, float, V>;

template <class V>
inline void loadRow(char *const *row, ptrdiff_t offset, V *x) {
    for (int i = 0; i < 4; i++) x[i] = anyAddress(reinterpret_cast<SampleOf<V> *>(row[0] + offset))[i].v;
}

template <class V>
inline void storeRow(char *const *row, ptrdiff_t offset, const V *x) {
    for (int i = 0; i < 4; i++) anyAddress(reinterpret_cast<SampleOf<V> *>(row[0] + offset))[i].v = x[i];
}

#endif

// Chooses the computing type by the sample type. Signed samples get unsigned lanes, whose sums may
// wrap; a type without an entry here does not compile.
template <class T>
struct LanesOf;
template <>
struct LanesOf<int16_t> {
    using Type = Lanes16;
};
template <>
struct LanesOf<int32_t> {
    using Type = Lanes32;
};
template <>
struct LanesOf<float> {
    using Type = LanesFloat;
};

template <class Transform, class T>
void transformBatch(char *const *block, ptrdiff_t step) {
    // The whole batch is loaded before anything is stored, so a block listed several times is
    // still transformed once and just written again with equal values. PctCore relies on this.
    typename LanesOf<T>::Type x[16];
    for (int y = 0; y < 4; y++) loadRow(block, y * step, x + 4 * y);
    Transform::transform(x);
    for (int y = 0; y < 4; y++) storeRow(block, y * step, x + 4 * y);
}

template <class Transform, class T>
void PctCore(T *samples, ptrdiff_t step, ImageSize size) {
    // A batch may run on from one row of blocks to the next, since each block has its own pointer.
    constexpr int kBatch = KRO_SIMD ? 16 / sizeof(T) : 1;
    char *block[kBatch];
    int count = 0;
    for (ptrdiff_t y = 0; y < size.height; y += 4)
        for (ptrdiff_t x = 0; x < size.width; x += 4) {
            block[count++] = reinterpret_cast<char *>(rowAt(samples, step, y) + x);
            if (count < kBatch) continue;
            transformBatch<Transform, T>(block, step);
            count = 0;
        }
    if (count == 0) return;
    // transformBatch reads and writes kBatch blocks, so every pointer has to be valid. With 5
    // blocks left of a batch of 8, entries 5 to 7 repeat block 4.
    for (int i = count; i < kBatch; i++) block[i] = block[count - 1];  // fills up with the last block
    transformBatch<Transform, T>(block, step);
}

template <class Transform, class T>
KroStatus transform(T *pSrcDst, int32_t srcDstStep, ImageSize roiSize) {
    // The step is in bytes, and its comparison with the row length below is done in 64 bits, so
    // that a large width cannot overflow the product.
    if (!pSrcDst) return kroStatusNullPointer;
    if (roiSize.width < 1 || roiSize.height < 1) return kroStatusBadSize;
    // Negative steps count as large ones.
    if (static_cast<uint32_t>(srcDstStep) < uint64_t{sizeof(T)} * roiSize.width) return kroStatusBadStep;
    // Comes after the step check, so a width of 6 with too short a step reports the step. PctCore
    // needs whole blocks, or it would reach beyond the area.
    if (roiSize.width % 4 || roiSize.height % 4) return kroStatusBadSize;
    PctCore<Transform>(pSrcDst, srcDstStep, roiSize);
    return kroStatusOk;
}

}  // namespace

#define KRO_PCT(name, T, Transform)                                              \
    KroStatus KRO_CALL name(T *pSrcDst, int32_t srcDstStep, ImageSize roiSize) { \
        return transform<Transform>(pSrcDst, srcDstStep, roiSize);               \
    }
// The fixed sizes go through the same checks: 16 columns of 16-bit samples need a step of at least
// 32 bytes.
#define KRO_PCT_OF_SIZE(name, width, height, T, Transform)                 \
    KroStatus KRO_CALL name(T *pSrcDst, int32_t srcDstStep) {              \
        return transform<Transform>(pSrcDst, srcDstStep, {width, height}); \
    }

KRO_PCT(kroiPCTFwd_JPEGXR_16s_C1IR, int16_t, PctFwd4x4)
KRO_PCT_OF_SIZE(kroiPCTFwd16x16_JPEGXR_16s_C1IR, 16, 16, int16_t, PctFwd4x4)
KRO_PCT_OF_SIZE(kroiPCTFwd8x16_JPEGXR_16s_C1IR, 8, 16, int16_t, PctFwd4x4)
KRO_PCT_OF_SIZE(kroiPCTFwd8x8_JPEGXR_16s_C1IR, 8, 8, int16_t, PctFwd4x4)
KRO_PCT(kroiPCTFwd_JPEGXR_32s_C1IR, int32_t, PctFwd4x4)
KRO_PCT_OF_SIZE(kroiPCTFwd16x16_JPEGXR_32s_C1IR, 16, 16, int32_t, PctFwd4x4)
KRO_PCT_OF_SIZE(kroiPCTFwd8x16_JPEGXR_32s_C1IR, 8, 16, int32_t, PctFwd4x4)
KRO_PCT_OF_SIZE(kroiPCTFwd8x8_JPEGXR_32s_C1IR, 8, 8, int32_t, PctFwd4x4)
KRO_PCT(kroiPCTFwd_JPEGXR_32f_C1IR, float, PctFwd4x4)
KRO_PCT_OF_SIZE(kroiPCTFwd16x16_JPEGXR_32f_C1IR, 16, 16, float, PctFwd4x4)
KRO_PCT_OF_SIZE(kroiPCTFwd8x16_JPEGXR_32f_C1IR, 8, 16, float, PctFwd4x4)
KRO_PCT_OF_SIZE(kroiPCTFwd8x8_JPEGXR_32f_C1IR, 8, 8, float, PctFwd4x4)

KRO_PCT(kroiPCTInv_JPEGXR_16s_C1IR, int16_t, PctInv4x4)
KRO_PCT_OF_SIZE(kroiPCTInv16x16_JPEGXR_16s_C1IR, 16, 16, int16_t, PctInv4x4)
KRO_PCT_OF_SIZE(kroiPCTInv8x16_JPEGXR_16s_C1IR, 8, 16, int16_t, PctInv4x4)
KRO_PCT_OF_SIZE(kroiPCTInv8x8_JPEGXR_16s_C1IR, 8, 8, int16_t, PctInv4x4)
KRO_PCT(kroiPCTInv_JPEGXR_32s_C1IR, int32_t, PctInv4x4)
KRO_PCT_OF_SIZE(kroiPCTInv16x16_JPEGXR_32s_C1IR, 16, 16, int32_t, PctInv4x4)
KRO_PCT_OF_SIZE(kroiPCTInv8x16_JPEGXR_32s_C1IR, 8, 16, int32_t, PctInv4x4)
KRO_PCT_OF_SIZE(kroiPCTInv8x8_JPEGXR_32s_C1IR, 8, 8, int32_t, PctInv4x4)
KRO_PCT(kroiPCTInv_JPEGXR_32f_C1IR, float, PctInv4x4)
KRO_PCT_OF_SIZE(kroiPCTInv16x16_JPEGXR_32f_C1IR, 16, 16, float, PctInv4x4)
KRO_PCT_OF_SIZE(kroiPCTInv8x16_JPEGXR_32f_C1IR, 8, 16, float, PctInv4x4)
KRO_PCT_OF_SIZE(kroiPCTInv8x8_JPEGXR_32f_C1IR, 8, 8, float, PctInv4x4)

}  // namespace kro::KRO_VARIANT

// Decoded macroblocks to packed pixels, Y Cb Y Cr. All layouts come down to one row of 16 pixels.
#include "simd/registers.h"

namespace kro::KRO_VARIANT {

namespace {

// Eight samples of a block's row, centred on 0.
#if KRO_SIMD

using Row = __m128i;

inline Row loadRow(const int16_t *p) { return load16Bytes(p); }
inline Row mean(Row a, Row b) { return _mm_srai_epi16(_mm_adds_epi16(a, b), 1); }

// The right neighbours; the last sample of the row, or of each half, repeats.
template <bool halves>
inline Row neighbours(Row v) {
    const Row n = _mm_insert_epi16(_mm_srli_si128(v, 2), _mm_extract_epi16(v, 7), 7);
    return halves ? _mm_insert_epi16(n, _mm_extract_epi16(v, 3), 3) : n;
}

// a0 b0 a1 b1 ... of the first or second half.
template <int half>
inline Row interleaved(Row a, Row b) {
    return half ? _mm_unpackhi_epi16(a, b) : _mm_unpacklo_epi16(a, b);
}

inline void packRow(Row left, Row right, Row cb, Row cr, uint8_t *dst) {
    const __m128i chroma = _mm_packs_epi16(interleaved<0>(cb, cr), interleaved<1>(cb, cr));
    const __m128i luma = _mm_packs_epi16(left, right), middle = _mm_set1_epi8(-128);
    store16Bytes(dst, _mm_xor_si128(_mm_unpacklo_epi8(luma, chroma), middle));
    store16Bytes(dst + 16, _mm_xor_si128(_mm_unpackhi_epi8(luma, chroma), middle));
}

#else

struct Row {
    int16_t v[8];
};

inline Row loadRow(const int16_t *p) { return load<Row>(p); }

inline Row mean(Row a, Row b) {
    Row r;
    for (int i = 0; i < 8; i++) r.v[i] = (a.v[i] + b.v[i]) / 2;
    return r;
}

template <bool halves>
inline Row neighbours(Row v) {
    Row r;
    for (int i = 0; i < 8; i++) r.v[i] = v.v[i == 7 || (halves && i == 3) ? i : i + 1];
    return r;
}

template <int half>
inline Row interleaved(Row a, Row b) {
    Row r;
    for (int i = 0; i < 8; i++) r.v[i] = (i % 2 ? b : a).v[4 * half + i / 2];
    return r;
}

inline void packRow(Row left, Row right, Row cb, Row cr, uint8_t *dst) {
    const auto sample = [](int v) { return saturate<uint8_t>(v + 128); };
    for (int i = 0; i < 8; i++) {
        const Row &luma = i < 4 ? left : right;
        dst[4 * i] = sample(luma.v[i % 4 * 2]);
        dst[4 * i + 1] = sample(cb.v[i]);
        dst[4 * i + 2] = sample(luma.v[i % 4 * 2 + 1]);
        dst[4 * i + 3] = sample(cr.v[i]);
    }
}

#endif

// 4:1:1 has a quarter of the chroma samples across: between two of them goes their mean. Macroblocks at the picture's
// right edge are squares of 16x16, whose lower half takes the second half of each chroma row.
template <bool edge>
void unpack411(const int16_t *src, uint8_t *dst, ptrdiff_t step) {
    for (int y = 0; y < 8; y++, src += 8, dst += step) {
        const Row cr = loadRow(src + 4 * 64), cb = loadRow(src + 5 * 64);
        const Row nextCr = mean(cr, neighbours<edge>(cr)), nextCb = mean(cb, neighbours<edge>(cb));
        packRow(loadRow(src), loadRow(src + 64), interleaved<0>(cb, nextCb), interleaved<0>(cr, nextCr), dst);
        packRow(loadRow(src + 2 * 64), loadRow(src + 3 * 64), interleaved<1>(cb, nextCb), interleaved<1>(cr, nextCr),
                dst + (edge ? 8 * step : 32));
    }
}

// 4:2:0 has half of the chroma rows, and each field its own.
void unpack420(const int16_t *src, uint8_t *dst, ptrdiff_t step) {
    for (int y = 0; y < 16; y++, dst += step) {
        const int16_t *left = src + y / 8 * 128 + y % 8 * 8, *cr = src + 4 * 64 + 8 * (y / 4 * 2 + y % 2);
        packRow(loadRow(left), loadRow(left + 64), loadRow(cr + 64), loadRow(cr), dst);
    }
}

void unpack422(const int16_t *left, const int16_t *right, const int16_t *cb, const int16_t *cr, uint8_t *dst,
               ptrdiff_t step) {
    for (int i = 0; i < 64; i += 8, dst += step)
        packRow(loadRow(left + i), loadRow(right + i), loadRow(cb + i), loadRow(cr + i), dst);
}

}  // namespace

KroStatus KRO_CALL kroiYCrCb411ToYCbCr422_5MBDV_16s8u_P3C2R(const int16_t *const pSrc[5], uint8_t *const pDst[5],
                                                            int32_t dstStep) {
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    for (int m = 0; m < 5 && pSrc[m]; m++) {
        if (!pDst[m]) return kroStatusNullPointer;
        unpack411<false>(pSrc[m], pDst[m], dstStep);
    }
    return kroStatusOk;
}

KroStatus KRO_CALL kroiYCrCb411ToYCbCr422_EdgeDV_16s8u_P3C2R(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep) {
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    unpack411<true>(pSrc, pDst, dstStep);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiYCrCb420ToYCbCr422_5MBDV_16s8u_P3C2R(const int16_t *const pSrc[5], uint8_t *const pDst[5],
                                                            int32_t dstStep) {
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    for (int m = 0; m < 5; m++) {
        if (anyNull(pSrc[m], pDst[m])) return kroStatusNullPointer;
        unpack420(pSrc[m], pDst[m], dstStep);
    }
    return kroStatusOk;
}

KroStatus KRO_CALL kroiYCrCb422ToYCbCr422_5MBDV_16s8u_P3C2R(const int16_t *const pSrc[5], uint8_t *const pDst[5],
                                                            int32_t dstStep) {
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    for (int m = 0; m < 5; m++) {
        const int16_t *src = pSrc[m];  // Y and an empty block, twice, then Cr and Cb
        if (anyNull(src, pDst[m])) return kroStatusNullPointer;
        unpack422(src, src + 2 * 64, src + 5 * 64, src + 4 * 64, pDst[m], dstStep);
    }
    return kroStatusOk;
}

KroStatus KRO_CALL kroiYCrCb422ToYCbCr422_10HalvesMB16x8_DV100_16s8u_P3C2R(const int16_t *pSrc, uint8_t *const pDst[10],
                                                                           int32_t dstStep) {
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    for (int i = 0; i < 10; i++) {
        // Four blocks of Y, two of Cr, two of Cb; half of each belongs to this area.
        const int16_t *const macroblock = pSrc + i / 2 * 8 * 64, *const chroma = macroblock + (4 + i % 2) * 64;
        const int16_t *const luma = macroblock + i % 2 * 2 * 64;
        if (!pDst[i]) return kroStatusNullPointer;
        unpack422(luma, luma + 64, chroma + 2 * 64, chroma, pDst[i], dstStep);
    }
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

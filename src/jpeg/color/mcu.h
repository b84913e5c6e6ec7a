// Minimum coded units: the pixels of one, and where their samples lie in 8x8 blocks.
#pragma once

#include "color/images.h"

namespace kro::KRO_VARIANT::color {

// A unit is 8h x 8v pixels: h x v blocks of luma and one each of Cb and Cr, whose samples stand for h x v pixels. The
// index of a luma (or black) sample from the pixel's place:
template <int h>
constexpr ptrdiff_t lumaIndex(ptrdiff_t row, ptrdiff_t x) {
    return 64 * (h * (row / 8) + x / 8) + 8 * (row % 8) + x % 8;
}

inline KroStatus checkToMcu(const void *pSrc, int32_t srcStep, int16_t *const *pDst, int blocks) {
    if (!pSrc || !pDst) return kroStatusNullPointer;
    if (srcStep < 1) return kroStatusBadStep;
    return anyNullOf(pDst, blocks) ? kroStatusNullPointer : kroStatusOk;
}

inline KroStatus checkFromMcu(const int16_t *const *pSrc, int blocks, const void *pDst, int32_t dstStep) {
    if (!pDst || anyNullOf(pSrc, blocks)) return kroStatusNullPointer;
    return dstStep < 1 ? kroStatusBadStep : kroStatusOk;
}

// Several functions round only where these blocks are aligned, and round down elsewhere.
template <class... P>
inline bool aligned(P... blocks) {
    return (... && (reinterpret_cast<uintptr_t>(blocks) % 16 == 0));
}

}  // namespace kro::KRO_VARIANT::color

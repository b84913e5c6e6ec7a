// Minimum coded units: the pixels of one, and where their samples lie in 8x8 blocks.
#pragma once

#include "color/images.h"

namespace kro::KRO_VARIANT {

// The rounding form of kroiYCbCr411ToBGR565LS_MCU_16s16u_P3C3R, which itself rounds down. Checks nothing, and takes any
// addresses and steps. Where rows overlap, the last one stays.
void YCbCr411ToBGR565McuKernel(const int16_t *pY, const int16_t *pCb, const int16_t *pCr, uint16_t *pDst,
                               int32_t dstStep);

namespace color {

// Y, Cb and Cr of a unit and, with inks, black.
using McuPlanes = int16_t *const *;
using ConstMcuPlanes = const int16_t *const *;

// Bytes of a block and of one of its rows.
constexpr ptrdiff_t kBlockSize = 128, kBlockRow = 16;

// A unit is 8h x 8v pixels: h x v blocks of luma and one each of Cb and Cr, whose samples stand for h x v pixels. The
// index of a luma (or black) sample from the pixel's place:
template <int h>
constexpr ptrdiff_t lumaIndex(ptrdiff_t row, ptrdiff_t x) {
    return 64 * (h * (row / 8) + x / 8) + 8 * (row % 8) + x % 8;
}

inline KroStatus checkToMcu(const void *pSrc, int32_t srcStep, McuPlanes pDst, int blocks) {
    if (!pSrc || !pDst) return kroStatusNullPointer;
    if (srcStep < 1) return kroStatusBadStep;
    return anyNullOf(pDst, blocks) ? kroStatusNullPointer : kroStatusOk;
}

inline KroStatus checkFromMcu(ConstMcuPlanes pSrc, int blocks, const void *pDst, int32_t dstStep) {
    if (!pDst || anyNullOf(pSrc, blocks)) return kroStatusNullPointer;
    return dstStep < 1 ? kroStatusBadStep : kroStatusOk;
}

// Several functions round only where these blocks are aligned, and round down elsewhere.
template <class... P>
inline bool aligned(P... blocks) {
    return (... && (reinterpret_cast<uintptr_t>(blocks) % 16 == 0));
}

}  // namespace color

}  // namespace kro::KRO_VARIANT

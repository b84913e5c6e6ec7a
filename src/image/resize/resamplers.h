// The resamplers behind the exported functions. They serve more sample types and layouts than any export asks for. From
// q4 on, linear resizing of 16u cuts fractions off, where others round.
#pragma once

#include <cstddef>
#include <cstdint>

#include "kro/images.h"

namespace kro {

enum ResizeDataType : int32_t { kResize8u, kResize16u, kResize32f, kResize16s, kResize64f };  // 64f: antialiasing only

// One rectangle of a destination image. Steps in bytes, of either sign.
struct ResizeCall {
    const void *pSrc;  // pixel (0, 0); planar: an array of `channels` such pointers
    int32_t srcWidth, srcHeight, srcStep;
    void *pDst;  // the same
    int32_t dstStep;
    int32_t dstX, dstY, dstWidth, dstHeight;
    double invXFactor, invYFactor, invXShift, invYShift;  // source = destination * factor + shift
    double factorProduct;                                 // super-sampling only
    int32_t interpolation;                                // without flags, after the fall-backs for small images
    void *pBuffer;                                        // may be null and empty: what is missing is allocated
    size_t bufferSize;
    // (1, 1), (3, 3), (4, 4) or (4, 3), which keeps the fourth sample; planar: (any, 3 or 4)
    int32_t pixelStride, channels;
    ResizeDataType dataType;
    bool planar;
};

// What a kernel of the table works on; the slot fixes the types behind `void`.
struct ResizeBlock {
    const void *src;
    void *dst;
    int32_t srcStep, dstStep, width, height;  // steps in bytes
    const int32_t *rowIndex;                  // the source row at or above each position; only nearest goes back
    const int32_t *colOffsets;                // the same for columns, times the pixel stride
    const void *rowWeights, *colWeights;
    void *rowBuffers;                                    // taps * width * channels filtered values
    int32_t pixelStride, channels;                       // not read by kernels of one channel
    int32_t leftBorder, topBorder, srcWidth, srcHeight;  // slots 49 to 54 only
};

using ResizeTableKernel = void (*)(const ResizeBlock &);
constexpr int kResizeSlots = 65;

// One for each variant. The resamplers return 0, or -9 without memory; an unknown method or type writes nothing.
struct Resamplers {
    KroStatus (*ResizeSqrPixelMain)(const ResizeCall &);       // nearest, linear, cubic, Lanczos, super-sampling
    KroStatus (*ResizeSqrPixelAntialias)(const ResizeCall &);  // linear, cubic, Lanczos
    const ResizeTableKernel *ResizeRowKernelTable;             // kResizeSlots entries
};

const Resamplers &resamplers(int variant);  // 0 .. 6

// Move `count` words; the places may overlap. Null pointers are -8, a count below 1 is -6.
KroStatus CopyWords16(const void *src, void *dst, int32_t count);
KroStatus CopyWords32(const void *src, void *dst, int32_t count);

}  // namespace kro

// This variant's own, for its exported functions.
namespace kro::KRO_VARIANT {

KroStatus ResizeSqrPixelMain(const ResizeCall &call);
KroStatus ResizeSqrPixelAntialias(const ResizeCall &call);
extern const ResizeTableKernel ResizeRowKernelTable[kResizeSlots];

}  // namespace kro::KRO_VARIANT

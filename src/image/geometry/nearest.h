// Nearest neighbours: samples move as bytes, whatever their type.
#pragma once

#include <cstring>

#include "image/geometry/blocks.h"

namespace kro::KRO_VARIANT::warp {

// How a position becomes a pixel's number. Affine maps add the half before positions add up, from q1 on.
enum class ToPixel { kCutOff, kHalfUp, kHalfToEven };

template <ToPixel rounding, class F>
[[gnu::noinline]] void findNearest(const F *at, int n, int last, int *pixel) {
    for (int i = 0; i < n; i++) {
        const int whole = rounding == ToPixel::kCutOff   ? static_cast<int>(at[i])
                          : rounding == ToPixel::kHalfUp ? static_cast<int>(at[i] + F(0.5))
                                                         : roundNearest(at[i]);
        pixel[i] = std::clamp(whole, 0, last);
    }
}

template <int size, int written>
[[gnu::noinline]] void copyPixels(const Canvas &canvas, ptrdiff_t offset, const int *x, const int *y, int n) {
    const ptrdiff_t step = canvas.srcStep;
    for (int k = 0, images = canvas.images(); k < images; k++) {
        const uint8_t *src = canvas.src[k];
        uint8_t *dst = canvas.dst[k] + offset;
#pragma GCC unroll 8  // A pixel costs little more than the loop itself.
        for (ptrdiff_t i = 0; i < n; i++)
            std::memcpy(dst + i * size, src + y[i] * step + ptrdiff_t{size} * x[i], written);
    }
}

template <GeomLayoutCode code, ToPixel rounding, class F>
void sampleNearest(const Block<F> &block) {
    int x[kBlock], y[kBlock];
    findNearest<rounding>(block.x, block.n, block.canvas.lastX, x);
    findNearest<rounding>(block.y, block.n, block.canvas.lastY, y);
    copyPixels<pixelSizeOf(code), writtenSizeOf(code)>(block.canvas, block.offset, x, y, block.n);
}

}  // namespace kro::KRO_VARIANT::warp

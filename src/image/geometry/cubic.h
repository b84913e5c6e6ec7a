// Cubic interpolation from four by four taps, Lagrange's and that of Catmull and Rom. Their sums are made in double
// here: for all pixels of q0 and of 64f, and near the border in the other variants.
#pragma once

#include "image/geometry/blocks.h"
#include "image/geometry/pixels.h"

namespace kro::KRO_VARIANT::warp {

enum class Cubic { kLagrange, kCatmullRom };

// The columns or rows of the taps; the image's border repeats outside.
inline void WarpCubicTapIndices(int first, int last, int32_t *taps) {
    for (int i = 0; i < 4; i++) taps[i] = std::clamp(first + i, 0, last);
}

// Pixel i of the strip, with its first taps
template <Cubic kind>
[[gnu::noinline]] void drawCubicPixel(const Strip &strip, int i, int x, int y, double xPart, double yPart) {
    const Canvas &canvas = strip.canvas;
    const bool planar = isPlanar(canvas.code);
    uint8_t *planes[4];
    for (int c = 0; c < canvas.images(); c++) planes[c] = strip.dst(c, i);
    WarpPixel p = {groupOf(canvas.code),
                   planar,
                   planar ? static_cast<const void *>(canvas.src) : canvas.src[0],
                   static_cast<int32_t>(canvas.srcStep),
                   planar ? static_cast<void *>(planes) : planes[0],
                   pixelStrideOf(canvas.code),
                   canvas.channels,
                   {},
                   {},
                   xPart,
                   yPart};
    WarpCubicTapIndices(x, canvas.lastX, p.xTaps);
    WarpCubicTapIndices(y, canvas.lastY, p.yTaps);
    (kind == Cubic::kLagrange ? WarpPixelLagrange : WarpPixelCatmullRom)(p);
}

// The first of four taps, and how far the position lies from the second: a float, but for 64f
template <class S>
struct CubicTaps {
    int first[kBlock];
    S part[kBlock];
};

// Lagrange's taps stay in the image, those of Catmull and Rom lie around the position.
template <Cubic kind, class S, class F>
[[gnu::noinline]] void findCubicTaps(const F *at, int n, int last, CubicTaps<S> &taps) {
    for (int i = 0; i < n; i++) {
        const int whole = static_cast<int>(at[i] + 1e-7);
        taps.first[i] = kind == Cubic::kLagrange ? std::clamp(whole - 1, 0, last - 3) : whole - 1;
        taps.part[i] =
            static_cast<S>(kind == Cubic::kLagrange ? at[i] - 1 - taps.first[i] : at[i] - static_cast<F>(whole));
    }
}

template <Cubic kind, class Part, class F>
void sampleCubicWide(const Block<F> &block) {
    CubicTaps<Part> x, y;
    findCubicTaps<kind>(block.x, block.n, block.canvas.lastX, x);
    findCubicTaps<kind>(block.y, block.n, block.canvas.lastY, y);
    for (int i = 0; i < block.n; i++) drawCubicPixel<kind>(block, i, x.first[i], y.first[i], x.part[i], y.part[i]);
}

}  // namespace kro::KRO_VARIANT::warp

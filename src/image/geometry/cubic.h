// Cubic interpolation from four by four taps, Lagrange's and that of Catmull and Rom. Their sums are made in double
// here: for all pixels of q0 and of 64f, and near the border in the other variants.
#pragma once

#include "image/common/rounding.h"
#include "image/geometry/blocks.h"
#include "image/geometry/pixels.h"

namespace kro::KRO_VARIANT::warp {

enum class Cubic { kLagrange, kCatmullRom };

// Of four taps around t, which counts from the second
template <Cubic kind, class T>
inline void findCubicWeights(double t, double *w) {
    constexpr bool isDouble = sizeof(T) == sizeof(double);
    if constexpr (kind == Cubic::kLagrange) {
        w[0] = ((t * (-1.0 / 6) + 0.5) * t - 1.0 / 3) * t;
        w[1] = isDouble ? ((0.5 * t * t - t) - 0.5) * t + 1 : 0.5 * (t * t * t - t) + (1 - t * t);
        w[2] = (t * -0.5 + 0.5) * t * t + t;
        w[3] = (t * t * t - t) * (1.0 / 6);
    } else {
        const auto single = static_cast<float>(t);  // rounds the square from q1 on
        w[0] = isDouble ? ((-0.5 * t * t + t) - 0.5) * t
                        : (-0.5 * t * t - 0.5) * t + (kWide ? t * t : static_cast<double>(single * single));
        w[1] = (1.5 * t - 2.5) * t * t + 1;
        w[2] = (-1.5 * t * t + 2 * t + 0.5) * t;
        w[3] = (t * t - t) * t * 0.5;
    }
}

template <Cubic kind, class T>
inline void addCubicTapsWide(const WarpPixel &p) {
    double xWeights[4], yWeights[4];
    findCubicWeights<kind, T>(p.fx, xWeights);
    findCubicWeights<kind, T>(p.fy, yWeights);
    ptrdiff_t column[4];
    for (int i = 0; i < 4; i++) column[i] = static_cast<ptrdiff_t>(p.xTaps[i]) * p.pixelStride * sizeof(T);
    for (int c = 0; c < p.channels; c++) {
        const uint8_t *src = channelAt(p.src, p.planar, c, sizeof(T));
        double rows[4];
        for (int j = 0; j < 4; j++) {
            const uint8_t *row = src + static_cast<ptrdiff_t>(p.yTaps[j]) * p.srcStep;
            rows[j] = load<T>(row + column[0]) * xWeights[0];
            for (int i = 1; i < 4; i++) rows[j] += load<T>(row + column[i]) * xWeights[i];
            rows[j] *= yWeights[j];
        }
        const double sum = p.planar ? rows[0] + rows[1] + rows[2] + rows[3] : rows[0] + rows[3] + rows[1] + rows[2];
        // Floats that would be denormal count as 0.
        const bool tiny = kind == Cubic::kCatmullRom && sizeof(T) == sizeof(float) && std::fabs(sum) < 0x1p-126;
        store(channelAt(p.dst, p.planar, c, sizeof(T)), tiny ? T(0) : image::awayFromZero<T>(sum, 0.5));
    }
}

// The columns or rows of the taps; the image's border repeats outside.
inline void WarpCubicTapIndices(int first, int last, int32_t *taps) {
    for (int i = 0; i < 4; i++) taps[i] = std::clamp(first + i, 0, last);
}

// Calls draw(pixel) for pixel i of the strip, given its first taps.
template <class Draw>
inline void withPixel(const Strip &strip, int i, int x, int y, double xPart, double yPart, Draw draw) {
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
    draw(p);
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

template <Cubic kind, class T, class F>
void sampleCubicWide(const Block<F> &block) {
    CubicTaps<std::conditional_t<sizeof(T) == sizeof(double), double, float>> x, y;
    findCubicTaps<kind>(block.x, block.n, block.canvas.lastX, x);
    findCubicTaps<kind>(block.y, block.n, block.canvas.lastY, y);
    for (int i = 0; i < block.n; i++)
        withPixel(block, i, x.first[i], y.first[i], x.part[i], y.part[i], addCubicTapsWide<kind, T>);
}

}  // namespace kro::KRO_VARIANT::warp

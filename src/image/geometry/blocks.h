// Kernels draw blocks of pixels: a map finds where each comes from, a sampler reads the source there.
#pragma once

#include <algorithm>

#include "image/geometry/layouts.h"
#include "image/geometry/outline.h"

namespace kro::KRO_VARIANT::warp {

constexpr int kBlock = 128;  // pixels, a multiple of 8

// Which kernels positions come from, where samplers differ between them.
enum class Rule { kAffine, kPerspective, kBox };

// Positions are doubles where they add up, but for perspective from q1 on.
template <Rule rule>
using Position = std::conditional_t<rule == Rule::kAffine || kWide, double, float>;

// Two images: every channel, or plane, by itself. Samplers read pixels of the source at
// src[c] + y * srcStep + x * pixelSize.
struct Canvas {
    const uint8_t *src[4];  // first samples
    uint8_t *dst[4];
    ptrdiff_t srcStep;
    int lastX, lastY, pixelSize, channels;
    GeomLayoutCode code;

    Canvas(GeomLayoutCode code, const WarpSource &source, void *target)
        : srcStep(source.step),
          lastX(source.lastX),
          lastY(source.lastY),
          pixelSize(pixelSizeOf(code)),
          channels(channelsOf(code)),
          code(code) {
        for (int c = 0; c < channels; c++) {
            src[c] = channelAt(source.origin, isPlanar(code), c, sampleSizeOf(code));
            dst[c] = channelAt(target, isPlanar(code), c, sampleSizeOf(code));
        }
    }

    int images() const { return isPlanar(code) ? channels : 1; }  // that hold whole pixels
    const uint8_t *at(int c, int x, int y) const {
        return src[c] + y * srcStep + static_cast<ptrdiff_t>(x) * pixelSize;
    }
};

// Pixels side by side in the destination
struct Strip {
    const Canvas &canvas;
    ptrdiff_t offset;  // of the first pixel in the destination's images
    int n;
    bool endsRow;  // its last pixel is the row's last

    uint8_t *dst(int c, int i) const { return canvas.dst[c] + offset + static_cast<ptrdiff_t>(i) * canvas.pixelSize; }
};

template <class F>
struct Block : Strip {
    const F *x, *y;
};

template <class F>
using Sampler = void (*)(const Block<F> &);

// Along an axis positions stay within two pixels of the image, so that samplers can turn them into whole numbers; what
// isn't a number ends outside. The last bound is the largest float that an int holds.
template <class F>
struct NearImage {
    F first, last;

    explicit NearImage(int lastPixel) : first(-2), last(std::min(static_cast<F>(lastPixel) + 2, F(0x7FFFFF80))) {}

    bool has(F at) const { return at >= first && at <= last; }
    F hold(F at) const { return held(at, first, last); }
};

// The positions that are drawn, compared in the precision of sums
struct Bounds {
    Sum left, top, right, bottom;

    // No further than a pixel outside the image
    Bounds(const WarpBox &box, const WarpSource &src)
        : left(static_cast<Sum>(std::max(box.xMin, -1))),
          top(static_cast<Sum>(std::max(box.yMin, -1))),
          right(std::min(static_cast<Sum>(box.xMax), static_cast<Sum>(src.lastX) + 1)),
          bottom(std::min(static_cast<Sum>(box.yMax), static_cast<Sum>(src.lastY) + 1)) {}

    template <class F>
    bool hold(const Block<F> &block, int i) const {
        const Sum x = static_cast<Sum>(block.x[i]), y = static_cast<Sum>(block.y[i]);
        return (x >= left) & (x <= right) & (y >= top) & (y <= bottom);
    }
};

// Draws the pixels of a block whose positions lie in the bounds, as many at once as lie side by side.
template <class F>
void drawInside(const Block<F> &block, const Bounds &bounds, Sampler<F> sampler) {
    int outside = 0;
    for (int i = 0; i < block.n; i++) outside |= !bounds.hold(block, i);
    if (!outside) return sampler(block);
    for (int i = 0, first; i < block.n; i++) {
        for (first = i; i < block.n && bounds.hold(block, i); i++) continue;
        const ptrdiff_t offset = block.offset + static_cast<ptrdiff_t>(first) * block.canvas.pixelSize;
        if (i > first) sampler({{block.canvas, offset, i - first, false}, block.x + first, block.y + first});
    }
}

}  // namespace kro::KRO_VARIANT::warp

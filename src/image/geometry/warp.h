// What rotation and the perspective warp share: the checks of their arguments, and drawing the pixels whose way back
// into the source a map knows.
#pragma once

#include "core/fpu.h"
#include "image/geometry/outline.h"
#include "image/geometry/samplers.h"

namespace kro::KRO_VARIANT::warp {

// Floating-point exceptions neither end the caller's program nor leave a flag. Functions that compute must not be
// inlined beside it: the compiler could move their operations.
class [[maybe_unused]] MaskedExceptions {
#if KRO_SIMD
  public:
    MaskedExceptions() : mxcsr(SetMxcsrMasked(0x1F80, 0x1F80)) {}
    ~MaskedExceptions() { LoadMxcsr(mxcsr); }

  private:
    const uint32_t mxcsr;
#endif
};

// a * b - c * d
inline double crossProduct(double a, double b, double c, double d) {
    return kFused ? std::fma(a, b, -(c * d)) : a * b - c * d;
}

// a * x + b * y + c for a corner of the source. Where a variant fuses, the order matters: it differs between the upper
// corners and the lower.
inline double cornerSum(const double *c, double x, double y, bool upper) {
    return !kFused ? c[0] * x + c[1] * y + c[2]
           : upper ? multiplyAdd(c[1], y, multiplyAdd(c[0], x, c[2]))
                   : multiplyAdd(c[0], x, multiplyAdd(c[1], y, c[2]));
}

// The arguments that both have.
struct Request {
    const uint8_t *pSrc;
    ImageSize srcSize;
    int32_t srcStep;
    ImageRect srcRoi;
    uint8_t *pDst;
    int32_t dstStep;
    ImageRect dstRoi;
    int32_t interpolation;
    int channels;

    KroStatus check() const {
        if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
        const auto hasArea = [](ImageRect r) { return r.x >= 0 && r.y >= 0 && r.width >= 1 && r.height >= 1; };
        if (srcSize.width < 1 || srcSize.height < 1 || !hasArea(srcRoi) || !hasArea(dstRoi)) return kroStatusBadSize;
        return kroStatusOk;
    }

    int32_t method() const { return interpolation & INT32_MAX; }
    bool hasMethod() const {
        const int32_t m = method();
        return m == kroInterNearest || m == kroInterLinear || m == kroInterCubic || m == kroInterCubicCatmullRom;
    }

    // The source region, as far as it lies in the image.
    bool sourceIsEmpty() const { return srcRoi.x >= srcSize.width || srcRoi.y >= srcSize.height; }
    Region source() const {
        return {srcRoi.x, srcRoi.y, srcRoi.x + std::min(srcSize.width - srcRoi.x, srcRoi.width) - 1,
                srcRoi.y + std::min(srcSize.height - srcRoi.y, srcRoi.height) - 1};
    }

    // No image reaches further than INT_MAX - 1.
    Region destination() const {
        const auto last = [](int first, int length) { return first + std::min(length, INT32_MAX - first) - 1; };
        return {dstRoi.x, dstRoi.y, last(dstRoi.x, dstRoi.width), last(dstRoi.y, dstRoi.height)};
    }
};

enum class Turning { kNone, kClockwise, kCounterclockwise };

// kNone: not a convex quadrangle, or not finite.
[[gnu::noinline]] inline Turning turningOf(const Point (&corners)[4]) {
    int positive = 0;
    double sum = 0;
    for (int i = 0; i < 4; i++) {
        const Point &a = corners[(i + 3) % 4], &b = corners[i], &c = corners[(i + 1) % 4];
        const double product = crossProduct(b.x - a.x, c.y - b.y, b.y - a.y, c.x - b.x);
        if (product == 0) return Turning::kNone;
        positive += product > 0;
        sum += product;
    }
    if (!std::isfinite(sum) || positive % 4) return Turning::kNone;
    return positive ? Turning::kClockwise : Turning::kCounterclockwise;
}

// Draws the pixels inside the outline; `draw` is the sampler's for the layout.
template <class Sampler, class Map, class Draw>
void drawRows(const Request &request, const Outline &outline, Map map, Draw *draw) {
    const Source src{request.pSrc, request.srcStep, request.srcSize.width - 1, request.srcSize.height - 1};
    const ptrdiff_t size = request.channels;
    typename Sampler::Axis x, y;
    typename Map::Position atX[kBlock], atY[kBlock];
    // Where the same column finds its source two rows further down: hardware doesn't foresee slanted reads.
    const uintptr_t ahead = reinterpret_cast<uintptr_t>(src.origin) + map.twoRows(src.step, size);
    map.firstRow(outline.top);
    for (int row = outline.top; row <= outline.bottom; row++, map.nextRow()) {
        const Span span = outline.row(row);
        uint8_t *dst = rowAt(request.pDst, request.dstStep, row) + size * span.first;
        map.start(span.first, Sampler::kShift);
        for (int rest = span.last - span.first + 1, n; rest > 0; rest -= n, dst += n * size) {
            n = std::min(rest, kBlock);
            map.take(atX, atY, n);
            for (int i = 0; i < n; i += 8)
                __builtin_prefetch(reinterpret_cast<const void *>(ahead + static_cast<ptrdiff_t>(atY[i]) * src.step +
                                                                  static_cast<ptrdiff_t>(atX[i]) * size));
            x.locate(atX, n, src.lastX);
            y.locate(atY, n, src.lastY);
            draw(src, x, y, n, dst);
        }
    }
}

template <class Sampler, class Map>
void drawRows(const Request &request, const Outline &outline, const Map &map) {
    drawRows<Sampler>(request, outline, map,
                      request.channels == 1   ? Sampler::template draw<Layout<uint8_t, 1>>
                      : request.channels == 3 ? Sampler::template draw<Layout<uint8_t, 3>>
                                              : Sampler::template draw<Layout<uint8_t, 4>>);
}

// Blends the pixels just outside slanted edges with those inside.
[[gnu::noinline]] inline void smoothEdges(const Request &request, const Outline &outline) {
    outline.eachStep([&](Point outer, Point inner, double outerShare, double innerShare) {
        const auto at = [&](Point p) {
            return rowAt(request.pDst, request.dstStep, static_cast<ptrdiff_t>(p.y)) +
                   request.channels * static_cast<ptrdiff_t>(p.x);
        };
        uint8_t *to = at(outer);
        const uint8_t *from = at(inner);
        for (int c = 0; c < request.channels; c++)
            to[c] = static_cast<uint8_t>(to[c] * outerShare + from[c] * innerShare + 0.5);
    });
}

// Draws the picture whose corners these are, clockwise from the top left of the source.
template <class Map>
KroStatus drawPicture(const Request &request, int32_t method, const Point (&corners)[4], const Map &map) {
    const Turning turning = turningOf(corners);
    if (turning == Turning::kNone) return kroStatusBadTransform;
    const Outline outline(corners, turning == Turning::kClockwise, request.destination());
    if (outline.empty()) return kroStatusNoQuadIntersection;
    switch (method) {
        case kroInterNearest:
            drawRows<Nearest>(request, outline, map);
            break;
        case kroInterLinear:
#if KRO_SIMD
            // One channel is added up in floats, but for perspective.
            if (request.channels > 1 || Map::kLinearRounding != kHalf)
                drawRows<FixedPoint<2, Map::kLinearRounding>>(request, outline, map);
            else
                drawRows<Linear<false>>(request, outline, map, Linear<false>::draw<Layout<uint8_t, 1>>);
#else
            drawRows<Linear<Map::kLinearRounding != kHalf>>(request, outline, map);
#endif
            break;
        case kroInterCubic:
            drawRows<Lagrange>(request, outline, map);
            break;
        case kroInterCubicCatmullRom:
            drawRows<CatmullRom>(request, outline, map);
            break;
    }
    if (request.interpolation < 0) smoothEdges(request, outline);
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT::warp

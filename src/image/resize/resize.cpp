// The exported resizing functions: their checks, the rectangle of pixels that is wholly written, the size of the work
// buffer, and the pixels around the rectangle. The resamplers do the rest.
#include "image/common/rounding.h"
#include "image/resize/curves.h"
#include "image/resize/frame.h"

namespace kro::KRO_VARIANT {

using namespace resize;

namespace {

constexpr int32_t kMethodMask = 0x1FFFFFFF;

// The rectangle of pixels that are wholly written, as a call to a resampler, and what the passes over its edges need.
struct ResizeSqrPixelContext : ResizeCall {
    double dstLeft, dstRight, dstTop, dstBottom;  // where the source region lies in the destination
    bool smoothEdge, coverageEdge, antialias;
};

bool isInterpolation(int32_t interpolation) {
    const int32_t method = interpolation & kMethodMask;
    const uint32_t flags = interpolation & ~kMethodMask;
    return (method == kroInterNearest || method == kroInterLinear ||
            (method >= kroInterCubic && method <= kroInterSuper) || method == kroInterLanczos) &&
           (flags & (flags - 1)) == 0;
}

bool hasAntialiasing(int32_t method) { return method != kroInterNearest && method != kroInterSuper; }

bool hasArea(ImageRect r) { return r.x >= 0 && r.y >= 0 && r.width >= 1 && r.height >= 1; }

// Where source pixels from .. from + length - 1 of `size` lie in the destination, and the pixels that they cover there:
// by half without edge flags, wholly with them.
struct Range {
    double low, high;
    int32_t first, count;

    Range(int from, int length, int size, int dst, int dstLength, double factor, double shift, bool whole) {
        const double end = clamp<double>(int64_t{dst} + dstLength, 0, INT32_MAX);
        const double last = clamp<double>(int64_t{from} + length, 0, size);
        low = clamp<double>(from * factor + shift, dst, end);
        high = clamp<double>(last * factor + shift, dst, end);
        first = static_cast<int32_t>(whole ? std::ceil(low - 1e-10) : low + 0.4999999999);
        count = static_cast<int32_t>(whole ? std::floor(high + 1e-10) : high + 0.5000000001) - first;
    }
};

// Checks the arguments. Any status but kroStatusOk means that there is nothing to do.
[[gnu::noinline]] KroStatus ResizeSqrPixelSetup(ImageSize srcSize, ImageRect srcRoi, ImageRect dstRoi, double xFactor,
                                                double yFactor, double xShift, double yShift, int32_t interpolation,
                                                ResizeSqrPixelContext &context) {
    if (srcSize.width < 1 || srcSize.height < 1 || !hasArea(srcRoi) || !hasArea(dstRoi)) return kroStatusBadSize;
    if (xFactor <= 0 || yFactor <= 0) return kroStatusBadResizeFactor;
    if (!isInterpolation(interpolation)) return kroStatusBadInterpolation;
    int32_t method = interpolation & kMethodMask;
    context.smoothEdge = interpolation & kroInterSmoothEdge;
    context.coverageEdge = interpolation & kroInterCoverageEdge;
    context.antialias = interpolation & kroInterAntialias;
    // No image is wider; with antialiasing the limit is on the work for one pixel.
    const double limit = context.antialias && hasAntialiasing(method) ? 1 << 22 : INT32_MAX + 1.0;
    const auto isBad = [&](double factor, double shift) {
        return !std::isfinite(factor) || !std::isfinite(shift) || !std::isfinite(shift / factor) ||
               !(1 / factor <= limit) || (method == kroInterSuper && factor > 1);
    };
    if (isBad(xFactor, xShift) || isBad(yFactor, yShift)) return kroStatusBadResizeFactor;
    // Small images don't have all taps.
    const int side = least(srcSize.width, srcSize.height);
    if (method == kroInterLanczos && side < 6) method = kroInterCubic;
    if (method >= kroInterCubic && method <= kroInterCubicB05C03 && side < 4) method = kroInterLinear;
    if (srcRoi.x >= srcSize.width || srcRoi.y >= srcSize.height) return kroStatusNoRoiIntersection;

    const bool whole = context.smoothEdge || context.coverageEdge;
    const Range x(srcRoi.x, srcRoi.width, srcSize.width, dstRoi.x, dstRoi.width, xFactor, xShift, whole);
    const Range y(srcRoi.y, srcRoi.height, srcSize.height, dstRoi.y, dstRoi.height, yFactor, yShift, whole);
    context.srcWidth = srcSize.width;
    context.srcHeight = srcSize.height;
    context.dstX = x.first;
    context.dstY = y.first;
    context.dstWidth = x.count;
    context.dstHeight = y.count;
    context.invXFactor = 1 / xFactor;
    context.invYFactor = 1 / yFactor;
    context.invXShift = -(xShift / xFactor);
    context.invYShift = -(yShift / yFactor);
    context.factorProduct = xFactor * yFactor;
    context.interpolation = method;
    context.dstLeft = x.low;
    context.dstRight = x.high;
    context.dstTop = y.low;
    context.dstBottom = y.high;
    return x.count < 1 || y.count < 1 ? kroStatusNoOperation : kroStatusOk;
}

// The bytes that a caller brings, without those for alignment. Callers may keep the figure, so it doesn't follow what
// we need; WorkBuffer helps out where that is more. In double, since the terms reach 2^67.
double workSize(ImageRect srcRoi, ImageRect dstRoi, int channels, int32_t interpolation) {
    const auto up = [](double v, int multiple) { return std::ceil(v / multiple) * multiple; };
    const double width = dstRoi.width, height = dstRoi.height;
    const int32_t method = interpolation & kMethodMask;
    const int radius = curveRadius(method), taps = 2 * radius;
    const double positions = up(width, 16) + up(height, 16);
    if (method == kroInterNearest) return 4 * positions;
    if (method == kroInterSuper) return 8 * up(srcRoi.width, 16) * channels;
    if (interpolation & kroInterAntialias) {
        const auto widened = [&](double ratio) { return 2 * std::ceil(ratio >= 1 ? radius * ratio : radius) + 2; };
        return 4 * up(width * channels, 16) + 8 * up(width * srcRoi.height * channels, 16) +
               8 * up(widened(srcRoi.width / width) * width, 16) + 8 * up(widened(srcRoi.height / height) * height, 16);
    }
    // An array for each tap, all but the first moved up to a multiple of `alignment`.
    const auto arrays = [&](double length, int alignment) {
        return up(taps * length, alignment) + (taps - 1) * alignment;
    };
    const int alignment = method == kroInterLinear ? 64 : 32;
    const double fractions = up(width, alignment) + up(height, alignment);
    const double weights = method == kroInterLinear ? 0 : arrays(width, 32) + arrays(height, 32);
    const double filteredRows = arrays(width, method == kroInterLanczos ? 32 : 64) * channels;
    return 4 * (positions + fractions + weights + filteredRows);
}

// A sample that the source covers only in part, out of the one beside it that is covered wholly: blended with what was
// there before, or weighted alone.
struct ResizeSmoothEdge {
    static Sum blend(Sum old, Sum inner, Sum cover) { return multiplyAdd(inner - old, cover, old); }
};
struct ResizeCoverageEdge {
    static Sum blend(Sum, Sum inner, Sum cover) { return inner * cover; }
};

// Draws the pixels around the rectangle, as far as the source covers any of them.
template <class Edge>
void drawEdges(const ResizeSqrPixelContext &context) {
    const Image<uint8_t> dst = destination<uint8_t>(context);
    const ptrdiff_t channels = context.channels;
    const int width = context.dstWidth, height = context.dstHeight;
    const double left = context.dstX - context.dstLeft, right = context.dstRight - (context.dstX + width);
    const double top = context.dstY - context.dstTop, bottom = context.dstBottom - (context.dstY + height);
    const auto draw = [&](int x, int y, int count, double cover) {
        uint8_t *to = dst.row(y) + channels * x;
        const uint8_t *inner = dst.row(clamp(y, 0, height - 1)) + channels * clamp(x, 0, width - 1);
        for (ptrdiff_t k = 0; k < channels * count; k++)
            to[k] = HalfUp::toSample<uint8_t>(Edge::blend(to[k], inner[k], static_cast<Sum>(cover)));
    };
    for (int y = -1; y <= height; y++) {
        const double down = y < 0 ? top : y < height ? 1 : bottom;
        if (down <= 0) continue;
        if (left > 0) draw(-1, y, 1, left * down);
        if (y < 0 || y == height) draw(0, y, width, down);
        if (right > 0) draw(width, y, 1, right * down);
    }
}

template <int C>
KroStatus resizeSqrPixel(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep, ImageRect srcRoi, uint8_t *pDst,
                         int32_t dstStep, ImageRect dstRoi, double xFactor, double yFactor, double xShift,
                         double yShift, int32_t interpolation, uint8_t *pBuffer) {
    if (anyNull(pSrc, pDst, pBuffer)) return kroStatusNullPointer;
    ResizeSqrPixelContext context;
    KroStatus status =
        ResizeSqrPixelSetup(srcSize, srcRoi, dstRoi, xFactor, yFactor, xShift, yShift, interpolation, context);
    if (status != kroStatusOk) return status;
    if (srcSize.width > kMostSamples / C || srcSize.height > kMostSamples) return kroStatusBadSize;
    context.pSrc = pSrc;
    context.srcStep = srcStep;
    context.pDst = pDst;
    context.dstStep = dstStep;
    const double size = workSize(srcRoi, dstRoi, C, interpolation) + WorkBuffer::kAlignment;
    context.pBuffer = pBuffer;
    context.bufferSize = size <= INT32_MAX ? static_cast<size_t>(size) : 0;
    context.pixelStride = context.channels = C;
    context.dataType = kResize8u;
    context.planar = false;
    const bool antialias = context.antialias && hasAntialiasing(context.interpolation);
    status = (antialias ? ResizeSqrPixelAntialias : ResizeSqrPixelMain)(context);
    if (status != kroStatusOk) return status;
    if (context.smoothEdge) drawEdges<ResizeSmoothEdge>(context);
    if (context.coverageEdge) drawEdges<ResizeCoverageEdge>(context);
    return context.antialias && !antialias ? kroStatusAntialiasIgnored : kroStatusOk;
}

}  // namespace

KroStatus KRO_CALL kroiResizeGetBufSize(ImageRect srcRoi, ImageRect dstRoi, int32_t nChannel, int32_t interpolation,
                                        int32_t *pSize) {
    if (!pSize) return kroStatusNullPointer;
    if (!hasArea(srcRoi) || !hasArea(dstRoi)) return kroStatusBadSize;
    if (nChannel != 1 && nChannel != 3 && nChannel != 4) return kroStatusBadChannelCount;
    if (!isInterpolation(interpolation)) return kroStatusBadInterpolation;
    const double size = workSize(srcRoi, dstRoi, nChannel, interpolation) + WorkBuffer::kAlignment;
    *pSize = size <= INT32_MAX ? static_cast<int32_t>(size) : 0;
    if (!*pSize) return kroStatusBadSize;
    return (interpolation & kroInterAntialias) && !hasAntialiasing(interpolation & kMethodMask)
               ? kroStatusAntialiasIgnored
               : kroStatusOk;
}

KroStatus KRO_CALL kroiResizeSqrPixel_8u_C1R(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep, ImageRect srcRoi,
                                             uint8_t *pDst, int32_t dstStep, ImageRect dstRoi, double xFactor,
                                             double yFactor, double xShift, double yShift, int32_t interpolation,
                                             uint8_t *pBuffer) {
    return resizeSqrPixel<1>(pSrc, srcSize, srcStep, srcRoi, pDst, dstStep, dstRoi, xFactor, yFactor, xShift, yShift,
                             interpolation, pBuffer);
}

KroStatus KRO_CALL kroiResizeSqrPixel_8u_C3R(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep, ImageRect srcRoi,
                                             uint8_t *pDst, int32_t dstStep, ImageRect dstRoi, double xFactor,
                                             double yFactor, double xShift, double yShift, int32_t interpolation,
                                             uint8_t *pBuffer) {
    return resizeSqrPixel<3>(pSrc, srcSize, srcStep, srcRoi, pDst, dstStep, dstRoi, xFactor, yFactor, xShift, yShift,
                             interpolation, pBuffer);
}

KroStatus KRO_CALL kroiResizeSqrPixel_8u_C4R(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep, ImageRect srcRoi,
                                             uint8_t *pDst, int32_t dstStep, ImageRect dstRoi, double xFactor,
                                             double yFactor, double xShift, double yShift, int32_t interpolation,
                                             uint8_t *pBuffer) {
    return resizeSqrPixel<4>(pSrc, srcSize, srcStep, srcRoi, pDst, dstStep, dstRoi, xFactor, yFactor, xShift, yShift,
                             interpolation, pBuffer);
}

}  // namespace kro::KRO_VARIANT

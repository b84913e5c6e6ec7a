#include "image/resize/antialias.h"
#include "image/resize/interpolate.h"
#include "image/resize/linear.h"
#include "image/resize/nearest.h"
#include "image/resize/super_sample.h"

namespace kro::KRO_VARIANT {

using namespace resize;

namespace {

constexpr int32_t kMethodMask = 0x1FFFFFFF, kEdgeFlags = kroInterSmoothEdge | kroInterCoverageEdge;

struct Request {
    Axis x, y;
    double left, right, top, bottom;  // where the source lies in the destination
    int32_t method, flag;
};

bool isInterpolation(int32_t interpolation) {
    const int32_t method = interpolation & kMethodMask;
    const uint32_t flags = interpolation & ~kMethodMask;
    return (method == kroInterNearest || method == kroInterLinear ||
            (method >= kroInterCubic && method <= kroInterSuper) || method == kroInterLanczos) &&
           (flags & (flags - 1)) == 0;
}

bool hasAntialiasing(int32_t method) { return method != kroInterNearest && method != kroInterSuper; }

// Source pixels to each side of a position that its kernel reaches, without a reduction.
int kernelRadius(int32_t method) { return method == kroInterLinear ? 1 : method == kroInterLanczos ? 3 : 2; }

Kernel kernelOf(int32_t method) {
    return method == kroInterLinear            ? applyCurve<linearCurve>
           : method == kroInterCubic           ? applyCurve<lagrangeCurve>
           : method == kroInterCubicBSpline    ? applyCurve<bSplineCurve>
           : method == kroInterCubicCatmullRom ? applyCurve<catmullRomCurve>
           : method == kroInterCubicB05C03     ? applyCurve<b05c03Curve>
                                               : applyCurve<lanczosCurve>;
}

bool hasArea(ImageRect r) { return r.x >= 0 && r.y >= 0 && r.width >= 1 && r.height >= 1; }

// Maps source pixels from .. from + length - 1 to the destination and fills the axis, with no pixels where none is
// covered: by half without edge flags, wholly with them.
void mapRange(int from, int length, int size, int dst, int dstLength, double factor, double shift, bool whole,
              Axis &axis, double &low, double &high) {
    const double end = clamp<double>(int64_t{dst} + dstLength, 0, INT32_MAX);
    const double last = clamp<double>(int64_t{from} + length, 0, size);
    low = clamp<double>(from * factor + shift, dst, end);
    high = clamp<double>(last * factor + shift, dst, end);
    const auto first = static_cast<int>(whole ? std::ceil(low - 1e-10) : low + 0.4999999999);
    const auto next = static_cast<int>(whole ? std::floor(high + 1e-10) : high + 0.5000000001);
    axis = {first, next - first, size, 1 / factor, -(shift / factor)};
}

// Checks the arguments. Any status but kroStatusOk means that there is nothing to do.
[[gnu::noinline]] KroStatus prepare(ImageSize srcSize, ImageRect srcRoi, ImageRect dstRoi, double xFactor,
                                    double yFactor, double xShift, double yShift, int32_t interpolation,
                                    Request &request) {
    if (srcSize.width < 1 || srcSize.height < 1 || !hasArea(srcRoi) || !hasArea(dstRoi)) return kroStatusBadSize;
    if (xFactor <= 0 || yFactor <= 0) return kroStatusBadResizeFactor;
    if (!isInterpolation(interpolation)) return kroStatusBadInterpolation;
    int32_t method = interpolation & kMethodMask;
    const int32_t flag = interpolation & ~kMethodMask;
    // No image is wider; with antialiasing the limit is on the work for one pixel.
    const double limit = flag == kroInterAntialias && hasAntialiasing(method) ? 1 << 22 : INT32_MAX + 1.0;
    const auto isBad = [&](double factor, double shift) {
        return !std::isfinite(factor) || !std::isfinite(shift) || !std::isfinite(shift / factor) ||
               !(1 / factor <= limit) || (method == kroInterSuper && factor > 1);
    };
    if (isBad(xFactor, xShift) || isBad(yFactor, yShift)) return kroStatusBadResizeFactor;
    // Small images don't have all taps.
    const int side = srcSize.width < srcSize.height ? srcSize.width : srcSize.height;
    if (method == kroInterLanczos && side < 6) method = kroInterCubic;
    if (method >= kroInterCubic && method <= kroInterCubicB05C03 && side < 4) method = kroInterLinear;
    if (srcRoi.x >= srcSize.width || srcRoi.y >= srcSize.height) return kroStatusNoRoiIntersection;

    const bool whole = flag & kEdgeFlags;
    request.method = method;
    request.flag = flag;
    mapRange(srcRoi.x, srcRoi.width, srcSize.width, dstRoi.x, dstRoi.width, xFactor, xShift, whole, request.x,
             request.left, request.right);
    mapRange(srcRoi.y, srcRoi.height, srcSize.height, dstRoi.y, dstRoi.height, yFactor, yShift, whole, request.y,
             request.top, request.bottom);
    return request.x.count < 1 || request.y.count < 1 ? kroStatusNoOperation : kroStatusOk;
}

// The bytes that a caller brings, without those for alignment. Callers may keep the figure, so it doesn't follow what
// we need; WorkBuffer helps out where that is more. In double, since the terms reach 2^67.
double workSize(ImageRect srcRoi, ImageRect dstRoi, int channels, int32_t interpolation) {
    const auto up = [](double v, int multiple) { return std::ceil(v / multiple) * multiple; };
    const double width = dstRoi.width, height = dstRoi.height, n = channels;
    const int32_t method = interpolation & kMethodMask;
    const double indices = 4 * (up(width, 16) + up(height, 16));
    if (method == kroInterNearest) return indices;
    if (method == kroInterSuper) return 8 * up(srcRoi.width, 16) * n;
    if (interpolation & kroInterAntialias) {
        const int radius = kernelRadius(method);
        const auto taps = [&](double ratio) { return 2 * std::ceil(ratio >= 1 ? radius * ratio : radius) + 2; };
        return 4 * up(width * n, 16) + 8 * up(width * srcRoi.height * n, 16) +
               8 * up(taps(srcRoi.width / width) * width, 16) + 8 * up(taps(srcRoi.height / height) * height, 16);
    }
    if (method == kroInterLinear) return indices + 4 * (up(width, 64) + up(height, 64)) + up(8 * width + 253, 256) * n;
    const double weights = indices + 4 * (up(width, 32) + up(height, 32));
    if (method == kroInterLanczos) return weights + 4 * (up(6 * width + 160, 32) * (1 + n) + up(6 * height + 160, 32));
    return weights + 4 * up(4 * width + 96, 32) + up(16 * height + 381, 128) + 4 * up(4 * width + 192, 64) * n;
}

template <class L>
KroStatus resizePixels(Image<const uint8_t> src, Image<uint8_t> dst, const Request &request, double xFactor,
                       double yFactor, WorkBuffer &work) {
    const Axis &x = request.x, &y = request.y;
    const int32_t method = request.method;
    if (request.flag == kroInterAntialias && hasAntialiasing(method)) {
        const auto filter = [&](const Axis &axis) {
            return Antialiasing(axis, kernelOf(method), kernelRadius(method));
        };
        return resizeAntialiased<L>(src, dst, filter(x), filter(y), work);
    }
    // Linear interpolation copies pixels where every position is the centre of one, as at the factors 1, 1/3 and 1/5.
    // It takes the mean of four where all lie between them, as at 1/2 and 1/4.
    const Grid across(x), down(y);
    const double fraction = method == kroInterLinear && across.fraction == down.fraction ? across.fraction : -1;
    if (method == kroInterNearest || fraction == 0) {
        if (!takeGrid<L::channels>(src, dst, across, down, false)) resizeNearest<L>(src, dst, x, y);
        return kroStatusOk;
    }
    if (method == kroInterSuper || (fraction == 0.5 && x.scale == 2 && y.scale == 2)) {
        const auto boxes = [](const Axis &a) { return BoxAxis{a.begin * a.scale + a.shift, a.scale, a.size, a.count}; };
        return superSample<L, BoxBytes>(src, dst, boxes(x), boxes(y), xFactor * yFactor);
    }
    if (fraction == 0.5 && takeGrid<L::channels>(src, dst, across, down, true)) return kroStatusOk;
    if (method == kroInterLinear) return resizeLinear<L, LinearBytes>(src, dst, x, y, work);
    if (method == kroInterLanczos)
        return resizeInterpolated<L, Interpolation<6>>(src, dst, {x, nullptr}, {y, nullptr}, work);
    return resizeInterpolated<L, Interpolation<4>>(src, dst, {x, kernelOf(method)}, {y, kernelOf(method)}, work);
}

// Writes the pixels around the rectangle that the source covers only in part: its outermost pixels, blended with what
// was there or, for coverage, weighted alone.
void drawEdges(Image<uint8_t> dst, ptrdiff_t channels, const Request &request) {
    const int width = request.x.count, height = request.y.count;
    const double across[] = {request.x.begin - request.left, 1, request.right - (request.x.begin + width)};
    const double down[] = {request.y.begin - request.top, 1, request.bottom - (request.y.begin + height)};
    const int x[] = {-1, 0, width, width + 1}, y[] = {-1, 0, height, height + 1};
    for (int j = 0; j < 3; j++)
        for (int i = 0; i < 3; i++) {
            if ((i == 1 && j == 1) || across[i] <= 0 || down[j] <= 0) continue;
            const auto cover = static_cast<Sum>(across[i] * down[j]);
            for (int line = y[j]; line < y[j + 1]; line++) {
                uint8_t *to = dst.row(line);
                const uint8_t *near = dst.row(line + 1 - j) + (1 - i) * channels;
                for (ptrdiff_t k = channels * x[i]; k < channels * x[i + 1]; k++)
                    to[k] = HalfUp::toSample<uint8_t>(
                        request.flag == kroInterSmoothEdge
                            ? multiplyAdd(static_cast<Sum>(near[k] - to[k]), cover, static_cast<Sum>(to[k]))
                            : near[k] * cover);
            }
        }
}

template <int C>
KroStatus resizeSqrPixel(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep, ImageRect srcRoi, uint8_t *pDst,
                         int32_t dstStep, ImageRect dstRoi, double xFactor, double yFactor, double xShift,
                         double yShift, int32_t interpolation, uint8_t *pBuffer) {
    if (anyNull(pSrc, pDst, pBuffer)) return kroStatusNullPointer;
    Request request;
    KroStatus status = prepare(srcSize, srcRoi, dstRoi, xFactor, yFactor, xShift, yShift, interpolation, request);
    if (status != kroStatusOk) return status;
    const Image<uint8_t> dst{rowAt(pDst, dstStep, request.y.begin) + ptrdiff_t{C} * request.x.begin, dstStep};
    const double size = workSize(srcRoi, dstRoi, C, interpolation) + WorkBuffer::kAlignment;
    WorkBuffer work(pBuffer, size <= INT32_MAX ? static_cast<size_t>(size) : 0);
    status = resizePixels<Interleaved<C>>({pSrc, srcStep}, dst, request, xFactor, yFactor, work);
    if (status != kroStatusOk) return status;
    if (request.flag & kEdgeFlags) drawEdges(dst, C, request);
    return request.flag == kroInterAntialias && !hasAntialiasing(request.method) ? kroStatusAntialiasIgnored
                                                                                 : kroStatusOk;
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

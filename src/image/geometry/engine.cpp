// From a request to the call of a kernel. The picture must be a convex quadrangle that reaches the destination region.
#include "image/geometry/engine.h"

#include <algorithm>

namespace kro::KRO_VARIANT::warp {

// Turns down requests that can't be drawn, with a status that tells why, and draws the rest
// through a kernel. checkArguments runs checkImages and checkPlanes in an order that decides which
// status wins; checkSource needs sizes and offsets that have passed them. drawPicture takes
// corners that already lie in the destination, tests their shape and place, and lends the kernel
// an outline that yields the span of a row. Regions include their last pixel, so one that is a
// single pixel wide has xMin == xMax.
KroStatus checkImages(const WarpRequest &r) {
    if (anyNull(r.pSrc, r.pDst)) return kroStatusNullPointer;
    const auto hasArea = [](ImageRect a) { return a.x >= 0 && a.y >= 0 && a.width >= 1 && a.height >= 1; };
    if (r.srcSize.width < 1 || r.srcSize.height < 1 || !hasArea(r.srcRoi) || !hasArea(r.dstRoi))
        return kroStatusBadSize;
    return kroStatusOk;
}

KroStatus checkPlanes(const WarpRequest &r) {
    if (!isPlanar(r.layoutCode)) return kroStatusOk;
    const int planes = channelsOf(r.layoutCode);
    // Here pSrc and pDst point to arrays of pointers, which are read now, so checkImages must have
    // passed them.
    return anyNullOf(static_cast<const uint8_t *const *>(r.pSrc), planes) ||
                   anyNullOf(static_cast<uint8_t *const *>(r.pDst), planes)
               ? kroStatusNullPointer
               : kroStatusOk;
}

KroStatus checkArguments(const WarpRequest &r, const double *coeffs, int lastGroup, bool downwards) {
    if (!isKnown(r.layoutCode, lastGroup)) return kroStatusBadArgument;
    if (!coeffs) return kroStatusNullPointer;
    const KroStatus status = checkImages(r);
    if (status != kroStatusOk) return status;
    if (downwards && (r.srcStep < 1 || r.dstStep < 1)) return kroStatusBadStep;
    if (columnOf(methodOf(r)) < 0) return kroStatusBadInterpolation;
    return checkPlanes(r);
}

KroStatus checkSource(const WarpRequest &r) {
    // Has to come first: at x = 10 in an image 10 wide, sourceRegion would give xMax = 9 below
    // xMin, which the test for equality lets through.
    if (r.srcRoi.x >= r.srcSize.width || r.srcRoi.y >= r.srcSize.height) return kroStatusNoRoiIntersection;
    const WarpBox source = sourceRegion(r);
    return source.xMin == source.xMax || source.yMin == source.yMax ? kroStatusRoiTooSmall : kroStatusOk;
}

WarpBox sourceRegion(const WarpRequest &r) {
    // For x = 90 and width 20 in 100 columns: 90 + min(10, 20) - 1 = 99. Subtracting first keeps
    // the sum from overflowing.
    return {r.srcRoi.x, r.srcRoi.y, r.srcRoi.x + std::min(r.srcSize.width - r.srcRoi.x, r.srcRoi.width) - 1,
            r.srcRoi.y + std::min(r.srcSize.height - r.srcRoi.y, r.srcRoi.height) - 1};
}

WarpBox destinationRegion(const WarpRequest &r) {
    // No image reaches further than INT_MAX - 1.
    const auto last = [](int first, int length) { return first + std::min(length, INT32_MAX - first) - 1; };
    return {r.dstRoi.x, r.dstRoi.y, last(r.dstRoi.x, r.dstRoi.width), last(r.dstRoi.y, r.dstRoi.height)};
}

namespace {

enum class Turning { kNone, kClockwise, kCounterclockwise };

// kNone: not a convex quadrangle, or not finite.
Turning WarpQuadCheck(const Point (&corners)[4]) {
    int positive = 0;
    double sum = 0;
    for (int i = 0; i < 4; i++) {
        const Point &a = corners[(i + 3) % 4], &b = corners[i], &c = corners[(i + 1) % 4];
        const double product = crossProduct(b.x - a.x, c.y - b.y, b.y - a.y, c.x - b.x);
        if (product == 0) return Turning::kNone;
        positive += product > 0;
        sum += product;
    }
    // Four turns the same way leave positive at 4 or 0; a dent or crossed edges leave 1 to 3.
    // Corners that are NaN or infinite get past the test for zero but spoil the sum.
    if (!std::isfinite(sum) || positive % 4) return Turning::kNone;
    // y points downwards: (0, 0), (1, 0), (1, 1) gives 1 * 1 - 0 * 0 > 0, a clockwise turn.
    return positive ? Turning::kClockwise : Turning::kCounterclockwise;
}

bool isApart(const Point (&corners)[4], const WarpBox &box) {
    const auto all = [&](auto lies) { return std::all_of(corners, corners + 4, lies); };
    return all([&](const Point &p) { return p.x < box.xMin; }) || all([&](const Point &p) { return p.x > box.xMax; }) ||
           all([&](const Point &p) { return p.y < box.yMin; }) || all([&](const Point &p) { return p.y > box.yMax; });
}

}  // namespace

KroStatus drawPicture(const WarpRequest &r, const Point (&corners)[4], const double *coeffs, WarpKernel kernel) {
    const Turning turning = WarpQuadCheck(corners);
    if (turning == Turning::kNone) return kroStatusBadTransform;
    const WarpBox region = destinationRegion(r);
    if (isApart(corners, region)) return kroStatusNoQuadIntersection;
    // Comes after isApart, so that a picture far off to one side counts as missing the region, not
    // as a bad transform.
    if (!std::all_of(corners, corners + 4, isNear)) return kroStatusBadTransform;
    const bool clockwise = turning == Turning::kClockwise;
    const WarpSpanBuilder outline(corners, clockwise, region);
    if (outline.empty()) return kroStatusNoQuadIntersection;
    const auto spanOf = [](const void *spans, int32_t y) {
        return static_cast<const WarpSpanBuilder *>(spans)->ScanPolygonSpans(y);
    };
    // The limits are those of the whole image, not of the ROI, which enters only through the
    // corners. outline has to live until the kernel returns.
    kernel({{r.pSrc, r.srcStep, r.srcSize.width - 1, r.srcSize.height - 1},
            r.pDst,
            r.dstStep,
            outline.top,
            outline.bottom,
            spanOf,
            &outline,
            coeffs,
            {}});
    // The sign bit is kroInterSmoothEdge. The edge follows the kernel, which would otherwise draw
    // over it.
    if (r.interpolation < 0) WarpSmoothEdge(r.pDst, r.dstStep, r.layoutCode, &corners[0].x, region, clockwise);
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT::warp

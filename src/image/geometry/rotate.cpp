// Rotation, and affine maps in general. Quarter and half turns with whole shifts copy pixels.
#include <algorithm>

#include "image/geometry/engine.h"

namespace kro::KRO_VARIANT {

namespace warp {

namespace {

// Source (x, y) goes to (x * cosine + y * sine, y * cosine - x * sine), and is shifted then.
struct Rotation {
    double cosine, sine;
    bool exact = true;  // by 90, 180 or 270 degrees

    explicit Rotation(double degrees) {
        // Whole turns go first and the sign stays, so one addition is enough to make the rest
        // non-negative: -450 becomes -90, then 270, and still matches the exact case below.
        degrees -= 360 * std::trunc(degrees / 360);
        if (degrees < 0) degrees += 360;
        if (degrees == 90 || degrees == 270) {
            cosine = 0;
            sine = degrees == 90 ? 1 : -1;
        } else if (degrees == 180) {
            cosine = -1;
            sine = 0;
        } else {
            // Tiny negative angles end at 360, whose sine would not be 0.
            const double radians = degrees == 360 ? 0 : degrees / 180 * 3.141592653589793;
            cosine = std::cos(radians);
            sine = std::sin(radians);
            exact = false;
        }
    }
};

KroStatus turn(const WarpRequest &r, const Rotation &rotation, Point shift) {
    KroStatus status = checkImages(r);
    if (status == kroStatusOk) status = checkPlanes(r);
    if (status != kroStatusOk) return status;
    // Only a missed region ends the turn here. Other results of checkSource are let through,
    // whereas warpAffine returns on them too.
    if (checkSource(r) == kroStatusNoRoiIntersection) return kroStatusNoRoiIntersection;
    // In double all this is exact, and an infinite shift just misses the region.
    const WarpBox source = sourceRegion(r), region = destinationRegion(r);
    const double cosine = rotation.cosine, sine = rotation.sine;
    const auto map = [&](double x, double y) {
        return Point{cosine * x + sine * y + shift.x, cosine * y - sine * x + shift.y};
    };
    // An exact turn keeps edges parallel to the axes, so two opposite corners give the whole
    // rectangle once sorted. At 90 degrees with shift (0, 3), source columns 0 to 3 and rows 0 to
    // 1 give a = (0, 3) and b = (1, 0): columns 0 to 1, rows 0 to 3.
    const Point a = map(source.xMin, source.yMin), b = map(source.xMax, source.yMax);
    const double left = std::max<double>(std::min(a.x, b.x), region.xMin);
    const double top = std::max<double>(std::min(a.y, b.y), region.yMin);
    const double right = std::min<double>(std::max(a.x, b.x), region.xMax);
    const double bottom = std::min<double>(std::max(a.y, b.y), region.yMax);
    // Bounds are inclusive, so equal ones still mean one pixel. An infinite shift puts left above
    // right or top above bottom, and so stops before the casts to integers below.
    if (!(left <= right && top <= bottom)) return kroStatusNoRoiIntersection;

    const ptrdiff_t srcStep = r.srcStep, dstStep = r.dstStep, size = pixelSizeOf(r.layoutCode);
    const double x = left - shift.x, y = top - shift.y;
    // The inverse turn finds the source of the top left destination pixel. In the example above,
    // left = top = 0 gives x = 0 and y = -3, hence row 0 and column 3. Coordinates become integers
    // before they are multiplied by a step.
    const ptrdiff_t from =
        static_cast<ptrdiff_t>(sine * x + cosine * y) * srcStep + static_cast<ptrdiff_t>(cosine * x - sine * y) * size;
    const ptrdiff_t to = static_cast<ptrdiff_t>(top) * dstStep + static_cast<ptrdiff_t>(left) * size;
    const uint8_t *src[4];
    uint8_t *dst[4];
    const bool planar = isPlanar(r.layoutCode);
    for (int i = 0; i < (planar ? channelsOf(r.layoutCode) : 1); i++) {
        src[i] = channelAt(r.pSrc, planar, i, 0) + from;
        dst[i] = channelAt(r.pDst, planar, i, 0) + to;
    }
    const int width = static_cast<int>(right - left) + 1, height = static_cast<int>(bottom - top) + 1;
    const auto direction = static_cast<int>(sine);
    // In a quarter turn, one pixel to the right is a source row and one pixel down is a source
    // column: +srcStep and -1 at 90 degrees, both signs reversed at 270. A half turn passes 0 and
    // uses the first 24 entries.
    RotateExactKernelTable[rowOf(r.layoutCode) + (direction ? 24 : 0)](
        planar ? static_cast<const void *>(src) : src[0], planar ? static_cast<void *>(dst) : dst[0], height, width,
        direction < 0 ? -srcStep : srcStep, dstStep, -direction);
    return kroStatusOk;
}

// Whether a matrix's determinant is no more than rounding errors; a and b are its two products.
bool isSingular(double a, double b) { return (std::fabs(a) > 1e-200 ? std::fabs((a - b) / a) : std::fabs(b)) <= 1e-10; }

// Leads the first three corners back to where they came from.
void invert(const WarpBox &source, const Point (&corners)[4], double *coeffs) {
    const Point &a = corners[0], &b = corners[1], &c = corners[2];
    const double scale = 1 / crossProduct(b.x - a.x, c.y - b.y, c.x - b.x, b.y - a.y);
    // Dividing by the cross product makes the edge from a to b span exactly the source's width
    // with no change in y, and the edge from b to c its height with no change in x.
    const double across = (source.xMax - source.xMin) * scale, down = (source.yMax - source.yMin) * scale;
    coeffs[0] = (c.y - b.y) * across;
    coeffs[1] = -((c.x - b.x) * across);
    coeffs[3] = -((b.y - a.y) * down);
    coeffs[4] = (b.x - a.x) * down;
    // The offsets come last because they use the finished factors: they are chosen so that corner
    // a lands on (xMin, yMin).
    coeffs[2] = multiplyAdd(-coeffs[1], a.y, multiplyAdd(-coeffs[0], a.x, static_cast<double>(source.xMin)));
    coeffs[5] = multiplyAdd(-coeffs[4], a.y, multiplyAdd(-coeffs[3], a.x, static_cast<double>(source.yMin)));
}

void AffineSourceQuad(const double *coeffs, const WarpBox &source, Point (&corners)[4]) {
    const auto map = [&](int x, int y, bool upper) {
        return Point{cornerSum(coeffs, x, y, upper), cornerSum(coeffs + 3, x, y, upper)};
    };
    mapCorners(source, map, corners);
}

[[gnu::noinline]] KroStatus warpAffine(const WarpRequest &r, const double *coeffs) {
    KroStatus status = checkArguments(r, coeffs, kGeom64f, false);
    if (status != kroStatusOk) return status;
    // A rotation passes: its products are cosine squared and minus sine squared, which differ by
    // 1. At 90 degrees with a fractional shift the first is 0, and the second, -1, is judged
    // alone.
    if (isSingular(coeffs[0] * coeffs[4], coeffs[1] * coeffs[3])) return kroStatusBadTransform;
    status = checkSource(r);
    if (status != kroStatusOk) return status;
    const WarpBox source = sourceRegion(r);
    Point corners[4];
    AffineSourceQuad(coeffs, source, corners);
    double back[6];
    invert(source, corners, back);
    const int32_t method = methodOf(r) == kroInterCubic && isSmall(r.srcSize) ? kroInterLinear : methodOf(r);
    return drawPicture(r, corners, back, AffineKernelTable[4 * rowOf(r.layoutCode) + columnOf(method)]);
}

[[gnu::noinline]] KroStatus rotate(const WarpRequest &r, double angle, double xShift, double yShift) {
    if (!std::isfinite(angle)) return kroStatusBadAngle;
    if (!isKnown(r.layoutCode, kGeom64f)) return kroStatusBadArgument;
    const Rotation rotation(angle);
    // An infinite shift equals its floor and goes to turn, while NaN does not and goes on to
    // warpAffine. So does an angle of 0, which Rotation does not count as exact.
    if (rotation.exact && xShift == std::floor(xShift) && yShift == std::floor(yShift))
        return turn(r, rotation, {xShift, yShift});
    const double coeffs[] = {rotation.cosine, rotation.sine, xShift, -rotation.sine, rotation.cosine, yShift};
    return warpAffine(r, coeffs);
}

// The shift that leaves the centre where it is.
[[gnu::noinline]] Point RotateCenterShift(double x, double y, double angle) {
    // The zero shift is only a filler: rotate gets the same angle next and answers
    // kroStatusBadAngle.
    if (!std::isfinite(angle)) return {};
    const Rotation rotation(angle);
    // This is the centre minus its turned position. For (2, 1) at 90 degrees the shift is (1, 3),
    // and the map gives (1 + 1, -2 + 3) = (2, 1) again. A whole result lets rotate copy pixels.
    return {multiplyAdd(-y, rotation.sine, multiplyAdd(-x, rotation.cosine, x)),
            multiplyAdd(x, rotation.sine, multiplyAdd(-y, rotation.cosine, y))};
}

}  // namespace

KroStatus AffineWarpEngine(const WarpRequest &r, const double *coeffs) {
    const MaskedExceptions masked;
    return warpAffine(r, coeffs);
}

KroStatus RotateCore(const WarpRequest &r, double angle, double xShift, double yShift) {
    const MaskedExceptions masked;
    return rotate(r, angle, xShift, yShift);
}

static KroStatus rotateAboutCenter(const WarpRequest &r, double angle, double x, double y) {
    const MaskedExceptions masked;
    // The shift is computed after masked is set up, and rotate is called directly, so that one
    // guard spans both.
    const Point shift = RotateCenterShift(x, y, angle);
    return rotate(r, angle, shift.x, shift.y);
}

}  // namespace warp

#define KRO_ROTATE(name, function, layout)                                                                            \
    KroStatus KRO_CALL name(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep, ImageRect srcRoi, uint8_t *pDst, \
                            int32_t dstStep, ImageRect dstRoi, double angle, double x, double y,                      \
                            int32_t interpolation) {                                                                  \
        return warp::function({pSrc, srcSize, srcStep, srcRoi, pDst, dstStep, dstRoi, layout, interpolation}, angle,  \
                              x, y);                                                                                  \
    }

KRO_ROTATE(kroiRotate_8u_C1R, RotateCore, kGeomC1)
KRO_ROTATE(kroiRotate_8u_C3R, RotateCore, kGeomC3)
KRO_ROTATE(kroiRotate_8u_C4R, RotateCore, kGeomC4)
KRO_ROTATE(kroiRotateCenter_8u_C1R, rotateAboutCenter, kGeomC1)
KRO_ROTATE(kroiRotateCenter_8u_C3R, rotateAboutCenter, kGeomC3)
KRO_ROTATE(kroiRotateCenter_8u_C4R, rotateAboutCenter, kGeomC4)

}  // namespace kro::KRO_VARIANT

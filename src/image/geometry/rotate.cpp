#include "image/geometry/affine_map.h"
#include "image/geometry/turn.h"
#include "image/geometry/warp.h"

namespace kro::KRO_VARIANT {

using namespace warp;

namespace {

// Source (x, y) goes to (x * cosine + y * sine, y * cosine - x * sine), and is shifted then.
struct Rotation {
    double cosine, sine;
    bool exact = true;  // by 90, 180 or 270 degrees

    explicit Rotation(double degrees) {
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

KroStatus turn(const Request &request, const Rotation &rotation, Point shift) {
    const KroStatus status = request.check();
    if (status != kroStatusOk) return status;
    if (request.sourceIsEmpty()) return kroStatusNoRoiIntersection;
    // In double all this is exact, and an infinite shift just misses the region.
    const Region source = request.source(), region = request.destination();
    const double cosine = rotation.cosine, sine = rotation.sine;
    const auto map = [&](double x, double y) {
        return Point{cosine * x + sine * y + shift.x, cosine * y - sine * x + shift.y};
    };
    const Point a = map(source.left, source.top), b = map(source.right, source.bottom);
    const double left = std::max<double>(std::min(a.x, b.x), region.left);
    const double top = std::max<double>(std::min(a.y, b.y), region.top);
    const double right = std::min<double>(std::max(a.x, b.x), region.right);
    const double bottom = std::min<double>(std::max(a.y, b.y), region.bottom);
    if (!(left <= right && top <= bottom)) return kroStatusNoRoiIntersection;

    const ptrdiff_t srcStep = request.srcStep, dstStep = request.dstStep, size = request.channels;
    const double x = left - shift.x, y = top - shift.y;
    const uint8_t *src = request.pSrc + static_cast<ptrdiff_t>(sine * x + cosine * y) * srcStep +
                         static_cast<ptrdiff_t>(cosine * x - sine * y) * size;
    uint8_t *dst = request.pDst + static_cast<ptrdiff_t>(top) * dstStep + static_cast<ptrdiff_t>(left) * size;
    const int width = static_cast<int>(right - left) + 1, height = static_cast<int>(bottom - top) + 1;
    const auto direction = static_cast<ptrdiff_t>(sine);
    if (direction == 0)
        (size == 1 ? turnHalf<1> : size == 3 ? turnHalf<3> : turnHalf<4>)(src, srcStep, dst, dstStep, width, height);
    else
        (size == 1   ? turnQuarter<1>
         : size == 3 ? turnQuarter<3>
                     : turnQuarter<4>)(src, direction * srcStep, -direction * size, dst, dstStep, width, height);
    return kroStatusOk;
}

KroStatus rotate(const Request &request, const Rotation &rotation, Point shift) {
    if (rotation.exact && shift.x == std::floor(shift.x) && shift.y == std::floor(shift.y))
        return turn(request, rotation, shift);

    const KroStatus status = request.check();
    if (status != kroStatusOk) return status;
    if (!request.hasMethod()) return kroStatusBadInterpolation;
    if (request.sourceIsEmpty()) return kroStatusNoRoiIntersection;
    const Region source = request.source();
    if (source.left == source.right || source.top == source.bottom) return kroStatusRoiTooSmall;

    const double coeffs[] = {rotation.cosine, rotation.sine, shift.x, -rotation.sine, rotation.cosine, shift.y};
    const auto map = [&](int x, int y, bool upper) {
        return Point{cornerSum(coeffs, x, y, upper), cornerSum(coeffs + 3, x, y, upper)};
    };
    const Point corners[] = {map(source.left, source.top, true), map(source.right, source.top, true),
                             map(source.right, source.bottom, false), map(source.left, source.bottom, false)};
    int32_t method = request.method();
    if (method == kroInterCubic && (request.srcSize.width < 4 || request.srcSize.height < 4)) method = kroInterLinear;
    return drawPicture(request, method, corners, AffineMap(source, corners));
}

[[gnu::noinline]] KroStatus rotateAboutOrigin(const Request &request, double angle, double xShift, double yShift) {
    if (!std::isfinite(angle)) return kroStatusBadAngle;
    return rotate(request, Rotation(angle), {xShift, yShift});
}

// The centre stays where it is.
[[gnu::noinline]] KroStatus rotateAboutCenter(const Request &request, double angle, double x, double y) {
    if (!std::isfinite(angle)) return kroStatusBadAngle;
    const Rotation rotation(angle);
    return rotate(request, rotation,
                  {multiplyAdd(-y, rotation.sine, multiplyAdd(-x, rotation.cosine, x)),
                   multiplyAdd(x, rotation.sine, multiplyAdd(-y, rotation.cosine, y))});
}

}  // namespace

#define KRO_ROTATE(name, function, channels)                                                                          \
    KroStatus KRO_CALL name(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep, ImageRect srcRoi, uint8_t *pDst, \
                            int32_t dstStep, ImageRect dstRoi, double angle, double x, double y,                      \
                            int32_t interpolation) {                                                                  \
        const MaskedExceptions masked;                                                                                \
        return function({pSrc, srcSize, srcStep, srcRoi, pDst, dstStep, dstRoi, interpolation, channels}, angle, x,   \
                        y);                                                                                           \
    }

KRO_ROTATE(kroiRotate_8u_C1R, rotateAboutOrigin, 1)
KRO_ROTATE(kroiRotate_8u_C3R, rotateAboutOrigin, 3)
KRO_ROTATE(kroiRotate_8u_C4R, rotateAboutOrigin, 4)
KRO_ROTATE(kroiRotateCenter_8u_C1R, rotateAboutCenter, 1)
KRO_ROTATE(kroiRotateCenter_8u_C3R, rotateAboutCenter, 3)
KRO_ROTATE(kroiRotateCenter_8u_C4R, rotateAboutCenter, 4)

}  // namespace kro::KRO_VARIANT

// What the engines of rotation and of the perspective warp share: the checks of their arguments, and drawing a picture
// whose corners and whose way back into the source are known.
#pragma once

#include "core/fpu.h"
#include "image/geometry/layouts.h"
#include "image/geometry/outline.h"
#include "image/geometry/pixels.h"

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

// c[0] * x + c[1] * y + c[2] for a corner of the source. Where a variant fuses, the order matters: it differs between
// the upper corners and the lower.
inline double cornerSum(const double *c, double x, double y, bool upper) {
    return !kFused ? c[0] * x + c[1] * y + c[2]
           : upper ? multiplyAdd(c[1], y, multiplyAdd(c[0], x, c[2]))
                   : multiplyAdd(c[0], x, multiplyAdd(c[1], y, c[2]));
}

// map(x, y, upper) for the corners, clockwise from the top left
template <class Map>
inline void mapCorners(const WarpBox &box, Map map, Point (&corners)[4]) {
    corners[0] = map(box.xMin, box.yMin, true);
    corners[1] = map(box.xMax, box.yMin, true);
    corners[2] = map(box.xMax, box.yMax, false);
    corners[3] = map(box.xMin, box.yMax, false);
}

KroStatus checkImages(const WarpRequest &);
KroStatus checkPlanes(const WarpRequest &);
KroStatus checkArguments(const WarpRequest &, const double *coeffs, int lastGroup, bool downwards);  // positive steps
KroStatus checkSource(const WarpRequest &);                                                          // its region

// The interpolation without kroInterSmoothEdge
inline int32_t methodOf(const WarpRequest &r) { return r.interpolation & INT32_MAX; }

// The place of a method's kernel in the tables' rows, or -1 for what isn't a method of warps
inline int columnOf(int32_t method) {
    switch (method) {
        case kroInterNearest:
            return 0;
        case kroInterLinear:
            return 1;
        case kroInterCubic:
            return 2;
        case kroInterCubicCatmullRom:
            return 3;
        default:
            return -1;
    }
}

// Lagrange takes four by four pixels.
inline bool isSmall(ImageSize size) { return size.width < 4 || size.height < 4; }

WarpBox sourceRegion(const WarpRequest &);  // as far as it lies in the image
WarpBox destinationRegion(const WarpRequest &);

// How far away from the first pixel a corner may lie for its edges to be exact
constexpr double kFarthest = 1e13;
inline bool isNear(const Point &p) { return std::fabs(p.x) < kFarthest && std::fabs(p.y) < kFarthest; }

// Draws the picture whose corners these are, in the order of mapCorners. coeffs lead back to the source.
KroStatus drawPicture(const WarpRequest &, const Point (&corners)[4], const double *coeffs, WarpKernel kernel);

extern const WarpKernel AffineKernelTable[96], WarpPerspectiveKernelTable[128];
extern const RotateExactKernel RotateExactKernelTable[48];

KroStatus RotateCore(const WarpRequest &, double angle, double xShift, double yShift);
KroStatus AffineWarpEngine(const WarpRequest &, const double *coeffs);
KroStatus WarpPerspectiveCore(const WarpRequest &, const double *coeffs);

}  // namespace kro::KRO_VARIANT::warp

// The perspective warp.
#include <algorithm>

#include "image/geometry/engine.h"

namespace kro::KRO_VARIANT {

namespace warp {

namespace {

// The inverse of the matrix c, but for a factor that cancels.
struct Inverse {
    double at[9];

    // The entries are cofactors, transposed already, so that they stand in the same row order as c
    // and lead from the destination back to the source.
    explicit Inverse(const double *c)
        : at{crossProduct(c[4], c[8], c[7], c[5]), crossProduct(c[7], c[2], c[1], c[8]),
             crossProduct(c[1], c[5], c[4], c[2]), crossProduct(c[5], c[6], c[3], c[8]),
             crossProduct(c[8], c[0], c[2], c[6]), crossProduct(c[2], c[3], c[5], c[0]),
             crossProduct(c[3], c[7], c[4], c[6]), crossProduct(c[6], c[1], c[7], c[0]),
             crossProduct(c[0], c[4], c[1], c[3])} {}

    // Whether the determinant of the matrix is more than rounding errors.
    bool exists(const double *c) const {
        constexpr double kErrors = 5e-11;  // as a share of what is added up
        // The three terms expand the determinant along the first row, so c must be the matrix that
        // this was built from. For the rows 1 2 3, 2 4 6 and 0 0 1 they are 4, -4 and 0: their sum
        // of 0 isn't more than 5e-11 * 8, so there is no inverse. Zeros throughout or a NaN also
        // make the comparison false.
        const double a = c[0] * at[0], b = c[1] * at[3], d = c[2] * at[6];
        return std::fabs(a + b + d) > kErrors * (std::fabs(a) + std::fabs(b) + std::fabs(d));
    }
};

void PerspectiveSourceQuad(const double *coeffs, const WarpBox &source, Point (&corners)[4]) {
    const auto map = [&](int x, int y, bool upper) {
        const double u = cornerSum(coeffs, x, y, upper), v = cornerSum(coeffs + 3, x, y, upper);
        const double w = cornerSum(coeffs + 6, x, y, upper);
        // A product with the reciprocal can differ from the quotient in its last bits, so the two
        // forms can't be exchanged. A w of 0 gives an infinity or a NaN here, and the caller tests
        // the corners.
        return kVariant == 3 ? Point{u * (1 / w), v * (1 / w)} : Point{u / w, v / w};
    };
    mapCorners(source, map, corners);
}

[[gnu::noinline]] KroStatus warpPerspective(const WarpRequest &r, const double *coeffs) {
    // This comes before the inverse, which reads the coefficients at once. The first check that
    // fails decides the status, so their order is part of the result.
    KroStatus status = checkArguments(r, coeffs, kGeom16u, true);
    if (status != kroStatusOk) return status;
    const Inverse inverse(coeffs);
    if (!inverse.exists(coeffs) || std::fabs(coeffs[8]) <= 1e-200) return kroStatusBadTransform;
    status = checkSource(r);
    if (status != kroStatusOk) return status;
    // Where the horizon crosses the source they form no convex quadrangle.
    Point corners[4];
    PerspectiveSourceQuad(coeffs, sourceRegion(r), corners);
    if (!std::all_of(corners, corners + 4, isNear)) return kroStatusBadTransform;
    const int32_t method = isSmall(r.srcSize) ? std::min<int32_t>(methodOf(r), kroInterLinear) : methodOf(r);
    // A row of the table has four entries, one for each method column. Layout 1 of the group with
    // code 8 is row 1 + 6 * 1 = 7, which begins at entry 28.
    return drawPicture(r, corners, inverse.at, WarpPerspectiveKernelTable[4 * rowOf(r.layoutCode) + columnOf(method)]);
}

}  // namespace

KroStatus WarpPerspectiveCore(const WarpRequest &r, const double *coeffs) {
    const MaskedExceptions masked;
    return warpPerspective(r, coeffs);
}

}  // namespace warp

// The braces fill the request in the order of its fields, so the arguments must keep that order.
#define KRO_WARP_PERSPECTIVE(name, layout)                                                                            \
    KroStatus KRO_CALL name(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep, ImageRect srcRoi, uint8_t *pDst, \
                            int32_t dstStep, ImageRect dstRoi, const double *coeffs, int32_t interpolation) {         \
        return warp::WarpPerspectiveCore(                                                                             \
            {pSrc, srcSize, srcStep, srcRoi, pDst, dstStep, dstRoi, layout, interpolation}, coeffs);                  \
    }

KRO_WARP_PERSPECTIVE(kroiWarpPerspective_8u_C1R, kGeomC1)
KRO_WARP_PERSPECTIVE(kroiWarpPerspective_8u_C3R, kGeomC3)
KRO_WARP_PERSPECTIVE(kroiWarpPerspective_8u_C4R, kGeomC4)

}  // namespace kro::KRO_VARIANT

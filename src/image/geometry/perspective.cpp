#include "image/geometry/warp.h"

namespace kro::KRO_VARIANT {

using namespace warp;

namespace {

// The way back: the source position of each destination pixel.
class PerspectiveMap {
  public:
    using Position = Sum;
    static constexpr int kLinearRounding = 33;  // rounds down

    // The inverse of the matrix c, but for a factor that cancels.
    PerspectiveMap(const double *c, ImageSize size)
        : m{crossProduct(c[4], c[8], c[7], c[5]), crossProduct(c[7], c[2], c[1], c[8]),
            crossProduct(c[1], c[5], c[4], c[2]), crossProduct(c[5], c[6], c[3], c[8]),
            crossProduct(c[8], c[0], c[2], c[6]), crossProduct(c[2], c[3], c[5], c[0]),
            crossProduct(c[3], c[7], c[4], c[6]), crossProduct(c[6], c[1], c[7], c[0]),
            crossProduct(c[0], c[4], c[1], c[3])},
          lastX(lastPosition(size.width)),
          lastY(lastPosition(size.height)) {}

    // Whether the determinant of the matrix is more than rounding errors.
    bool exists(const double *c) const {
        const double a = c[0] * m[0], b = c[1] * m[3], d = c[2] * m[6];
        return std::fabs(a + b + d) > 5e-11 * (std::fabs(a) + std::fabs(b) + std::fabs(d));
    }

    ptrdiff_t twoRows(ptrdiff_t step, ptrdiff_t) const { return 2 * step; }

    // Double positions show how they came about: halfway between two pixels the last bits decide which is the nearest.
    // They add up from pixel to pixel and from row to row; floats are worked out afresh, which is faster.
    void firstRow(int row) {
        y = row;
        rowX = m[1] * y + m[2];
        rowY = m[4] * y + m[5];
        rowW = m[7] * y + m[8];
    }
    void nextRow() {
        if (!kWide) return firstRow(y + 1);
        rowX += m[1];
        rowY += m[4];
        rowW += m[7];
    }
    void start(int column, double) {
        x = column;
        sumX = m[0] * x + rowX;
        sumY = m[3] * x + rowY;
        sumW = m[6] * x + rowW;
    }
    [[gnu::noinline]] void take(Position *atX, Position *atY, int n) {
        for (int i = 0; i < n; i++) {
            if (!kWide) {
                const double column = x + i;
                sumX = m[0] * column + rowX;
                sumY = m[3] * column + rowY;
                sumW = m[6] * column + rowW;
            }
            const double scale = 1 / sumW;
            atX[i] = held(static_cast<Position>(sumX * scale), Position(0), lastX);
            atY[i] = held(static_cast<Position>(sumY * scale), Position(0), lastY);
            if (kWide) {
                sumX += m[0];
                sumY += m[3];
                sumW += m[6];
            }
        }
        x += n;
    }

  private:
    // Floats may round it up: in images that are too wide for them a little less is taken.
    static Position lastPosition(int length) { return static_cast<Position>(length - 1 - (kWide ? 0 : length >> 24)); }

    const double m[9];
    const Position lastX, lastY;
    double rowX, rowY, rowW, sumX, sumY, sumW;
    int x, y;
};

[[gnu::noinline]] KroStatus warpPerspective(const Request &request, const double *coeffs) {
    if (!coeffs) return kroStatusNullPointer;
    const KroStatus status = request.check();
    if (status != kroStatusOk) return status;
    if (request.srcStep < 1 || request.dstStep < 1) return kroStatusBadStep;
    if (!request.hasMethod()) return kroStatusBadInterpolation;
    const PerspectiveMap map(coeffs, request.srcSize);
    if (!map.exists(coeffs) || std::fabs(coeffs[8]) <= 1e-200) return kroStatusBadTransform;
    if (request.sourceIsEmpty()) return kroStatusNoRoiIntersection;
    const Region source = request.source();
    if (source.left == source.right || source.top == source.bottom) return kroStatusRoiTooSmall;

    const auto forward = [&](int x, int y, bool upper) {
        const double u = cornerSum(coeffs, x, y, upper), v = cornerSum(coeffs + 3, x, y, upper),
                     w = cornerSum(coeffs + 6, x, y, upper);
        return kVariant == 3 ? Point{u * (1 / w), v * (1 / w)} : Point{u / w, v / w};
    };
    // Where the horizon crosses the source they form no convex quadrangle.
    const Point corners[] = {forward(source.left, source.top, true), forward(source.right, source.top, true),
                             forward(source.right, source.bottom, false), forward(source.left, source.bottom, false)};
    // Further away the edges are no longer exact.
    for (const Point &p : corners)
        if (!(std::fabs(p.x) < 1e13 && std::fabs(p.y) < 1e13)) return kroStatusBadTransform;
    const bool small = request.srcSize.width < 4 || request.srcSize.height < 4;
    return drawPicture(request, small ? std::min<int32_t>(request.method(), kroInterLinear) : request.method(), corners,
                       map);
}

}  // namespace

#define KRO_WARP_PERSPECTIVE(name, channels)                                                                          \
    KroStatus KRO_CALL name(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep, ImageRect srcRoi, uint8_t *pDst, \
                            int32_t dstStep, ImageRect dstRoi, const double *coeffs, int32_t interpolation) {         \
        const MaskedExceptions masked;                                                                                \
        return warpPerspective({pSrc, srcSize, srcStep, srcRoi, pDst, dstStep, dstRoi, interpolation, channels},      \
                               coeffs);                                                                               \
    }

KRO_WARP_PERSPECTIVE(kroiWarpPerspective_8u_C1R, 1)
KRO_WARP_PERSPECTIVE(kroiWarpPerspective_8u_C3R, 3)
KRO_WARP_PERSPECTIVE(kroiWarpPerspective_8u_C4R, 4)

}  // namespace kro::KRO_VARIANT

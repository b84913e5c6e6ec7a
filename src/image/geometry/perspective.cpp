#include "image/geometry/warp.h"

namespace kro::KRO_VARIANT {

using namespace warp;

namespace {

// Brings a position back into the image, also one that isn't a number.
template <class F>
F held(F v, F last) {
    v = v < last ? v : last;
    return v > 0 ? v : 0;
}

// The way back: the source position of each destination pixel.
class PerspectiveMap {
  public:
    using Position = Sum;
    static constexpr int kLinearRounding = 33;  // rounds down

    // The inverse of the matrix c, but for a factor that cancels.
    PerspectiveMap(const double *c, ImageSize size)
        : m{c[4] * c[8] - c[7] * c[5], c[7] * c[2] - c[1] * c[8], c[1] * c[5] - c[4] * c[2],
            c[5] * c[6] - c[3] * c[8], c[8] * c[0] - c[2] * c[6], c[2] * c[3] - c[5] * c[0],
            c[3] * c[7] - c[4] * c[6], c[6] * c[1] - c[7] * c[0], c[0] * c[4] - c[1] * c[3]},
          lastX(lastPosition(size.width)),
          lastY(lastPosition(size.height)) {}

    // Whether the determinant of the matrix is more than rounding errors.
    bool exists(const double *c) const {
        const double a = c[0] * m[0], b = c[1] * m[3], d = c[2] * m[6];
        return std::fabs(a + b + d) > 5e-11 * (std::fabs(a) + std::fabs(b) + std::fabs(d));
    }

    ptrdiff_t twoRows(ptrdiff_t step, ptrdiff_t) const { return 2 * step; }

    void firstRow(int row) {
        y = row;
        rowX = m[1] * y + m[2];
        rowY = m[4] * y + m[5];
        rowW = m[7] * y + m[8];
    }
    void nextRow() { firstRow(y + 1); }
    void start(int column, double) { x = column; }
    [[gnu::noinline]] void take(Position *atX, Position *atY, int n) {
        for (int i = 0; i < n; i++) {
            const double column = x + i, scale = 1 / (m[6] * column + rowW);
            atX[i] = held(static_cast<Position>((m[0] * column + rowX) * scale), lastX);
            atY[i] = held(static_cast<Position>((m[3] * column + rowY) * scale), lastY);
        }
        x += n;
    }

  private:
    // Floats may round it up: in images that are too wide for them a little less is taken.
    static Position lastPosition(int length) { return static_cast<Position>(length - 1 - (kWide ? 0 : length >> 24)); }

    const double m[9];
    const Position lastX, lastY;
    double rowX, rowY, rowW;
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

    const auto forward = [&](int x, int y) {
        const double w = coeffs[6] * x + coeffs[7] * y + coeffs[8];
        return Point{(coeffs[0] * x + coeffs[1] * y + coeffs[2]) / w, (coeffs[3] * x + coeffs[4] * y + coeffs[5]) / w};
    };
    // Where the horizon crosses the source they form no convex quadrangle.
    const Point corners[] = {forward(source.left, source.top), forward(source.right, source.top),
                             forward(source.right, source.bottom), forward(source.left, source.bottom)};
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

#pragma once

#include "image/geometry/warp.h"

namespace kro::KRO_VARIANT::warp {

// Writes x, x + step, x + step + step and so on, as rounded additions make them, and returns the next one. Between two
// powers of two all steps but the first are rounded alike, so that a whole group needn't be added up in turn.
[[gnu::noinline]] inline double addUp(double x, double step, double *out, int n) {
    constexpr int group = 32;
    const auto scale = [](double v) { return load<uint64_t>(&v) >> 52; };
    for (; n > 0; n -= group, out += group) {
        const double second = x + step, rounded = second + step - second;
        if (n >= group && scale(x) == scale(second + group * rounded)) {
            for (int i = 0; i < group; i++) out[i] = second + (i - 1) * rounded;
            out[0] = x;
            x = second + (group - 1) * rounded;
        } else {
            for (int i = 0; i < std::min(n, group); i++, x += step) out[i] = x;
        }
    }
    return x;
}

// The way back: the source position of each destination pixel. Positions add up from pixel to pixel and from row to
// row: where one lies halfway between two pixels, the last bits decide which is the nearest.
class AffineMap {
  public:
    using Position = double;
    static constexpr int kLinearRounding = kHalf;

    // The region's first three corners go where they came from.
    AffineMap(const Region &source, const Point (&corners)[4]) {
        const Point &a = corners[0], &b = corners[1], &c = corners[2];
        const double scale = 1 / crossProduct(b.x - a.x, c.y - b.y, c.x - b.x, b.y - a.y);
        const double across = (source.right - source.left) * scale, down = (source.bottom - source.top) * scale;
        xx = (c.y - b.y) * across;
        xy = -((c.x - b.x) * across);
        yx = -((b.y - a.y) * down);
        yy = (b.x - a.x) * down;
        x0 = multiplyAdd(-xy, a.y, multiplyAdd(-xx, a.x, static_cast<double>(source.left)));
        y0 = multiplyAdd(-yy, a.y, multiplyAdd(-yx, a.x, static_cast<double>(source.top)));
    }

    ptrdiff_t twoRows(ptrdiff_t step, ptrdiff_t pixel) const {
        return static_cast<ptrdiff_t>(2 * yy) * step + static_cast<ptrdiff_t>(2 * xy) * pixel;
    }

    void firstRow(int row) {
        rowX = xy * row + x0;
        rowY = yy * row + y0;
    }
    void nextRow() {
        rowX += xy;
        rowY += yy;
    }
    void start(int column, double shift) {
        x = xx * column + rowX + shift;
        y = yx * column + rowY + shift;
    }
    void take(double *atX, double *atY, int n) {
        x = addUp(x, xx, atX, n);
        y = addUp(y, yx, atY, n);
    }

  private:
    double xx, xy, x0, yx, yy, y0;  // source x = xx * x + xy * y + x0
    double rowX, rowY, x, y;
};

}  // namespace kro::KRO_VARIANT::warp

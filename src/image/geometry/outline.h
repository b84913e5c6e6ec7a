// The outline of a warped picture: which pixels of each destination row lie inside, and the steps along slanted edges.
// Pixel (i, j) is the point (i, j).
#pragma once

#include <cmath>

#include "core/arithmetic.h"
#include "image/geometry/warps.h"

namespace kro::KRO_VARIANT::warp {

struct Point {
    double x, y;
};

// Between the two bounds, also for what isn't a number.
template <class F>
inline F held(F v, F low, F high) {
    v = v > low ? v : low;
    return v < high ? v : high;
}

// Cuts the picture to the destination region, which leaves a convex polygon, and tells its columns row by row.
class WarpSpanBuilder {
  public:
    int top, bottom;  // the rows that it reaches

    WarpSpanBuilder(const Point (&corners)[4], bool clockwise, const WarpBox &region);

    bool empty() const { return bottom < top; }

    // The span of a row from top to bottom. It always lies in the region.
    WarpSpan ScanPolygonSpans(int y) const;

    // Calls blend(outer, inner, outerShare, innerShare) for each pixel just outside a slanted edge and its neighbour
    // inside.
    template <class Blend>
    void eachStep(Blend blend) const {
        if (count < 3) return;
        for (int i = 0; i < count; i++) {
            const Point &a = point[i], &b = point[(i + 1) % count];
            if (a.x == b.x || a.y == b.y) continue;
            if (std::fabs(b.x - a.x) >= std::fabs(b.y - a.y))
                stepAlong<&Point::x, &Point::y>(a, b, (b.x > a.x) == clockwise, region.yMin, region.yMax, blend);
            else
                stepAlong<&Point::y, &Point::x>(a, b, (b.y < a.y) == clockwise, region.xMin, region.xMax, blend);
        }
    }

  private:
    // A part of the left or right boundary, down to the height `end`.
    struct Side {
        Point from;
        double slope, end;
    };
    static constexpr double kNoSide = 1e300;
    static constexpr int kMaxCorners = 20;  // four cuts make at most 19 of any four points

    void measure();
    void ClipPolygonToRect();
    template <double Point::*along, double Point::*across>
    void cut(int border, int inwards);
    void findSides();

    template <double Point::*along, double Point::*across, class Blend>
    void stepAlong(const Point &a, const Point &b, bool outerFirst, int first, int last, Blend blend) const {
        const double slope = (b.*across - a.*across) / (b.*along - a.*along);
        const auto end = static_cast<int>(std::floor(a.*along > b.*along ? a.*along : b.*along));
        for (auto t = static_cast<int>(std::ceil(a.*along < b.*along ? a.*along : b.*along)); t <= end; t++) {
            const double crossing = multiplyAdd(t - a.*along, slope, a.*across), lower = std::floor(crossing);
            if (crossing == lower || lower < first || lower + 1 > last) continue;
            Point outer, inner;
            outer.*along = inner.*along = t;
            outer.*across = lower + !outerFirst;
            inner.*across = lower + outerFirst;
            // An edge through the centres of pixels may have left them on either side.
            if (outer.y >= top && outer.y <= bottom) {
                const WarpSpan inside = ScanPolygonSpans(static_cast<int>(outer.y));
                if (inside.xFirst <= outer.x && outer.x <= inside.xLast) continue;
            }
            blend(outer, inner, std::fabs(crossing - outer.*across), std::fabs(crossing - inner.*across));
        }
    }

    Point point[kMaxCorners];
    int count = 4;
    Point low, high;  // the box around it
    const bool clockwise;
    const WarpBox region;
    Side sides[2][kMaxCorners];  // left and right, from the top down
};

}  // namespace kro::KRO_VARIANT::warp

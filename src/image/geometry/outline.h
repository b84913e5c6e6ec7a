// The outline of a warped picture: which pixels of each destination row lie inside, and the steps along slanted edges.
// Pixel (i, j) is the point (i, j).
#pragma once

#include <algorithm>
#include <cmath>

#include "core/arithmetic.h"

namespace kro::KRO_VARIANT::warp {

struct Point {
    double x, y;
};
struct Region {
    int left, top, right, bottom;  // all included
};
struct Span {
    int first, last;  // both included; nothing where first > last
};

// Between the two bounds, also for what isn't a number.
template <class F>
F held(F v, F low, F high) {
    v = v > low ? v : low;
    return v < high ? v : high;
}

// The corners of the picture, cut to the destination region: a convex polygon.
class Outline {
  public:
    int top, bottom;  // the rows that it reaches

    [[gnu::noinline]] Outline(const Point (&corners)[4], bool clockwise, const Region &region)
        : clockwise(clockwise), region(region) {
        std::copy(corners, corners + 4, point);
        measure();
        // Only where it sticks out: a cut renumbers the corners, and smooth edges follow their order.
        const Point least = low, most = high;
        if (least.y < region.top) cut<&Point::y, &Point::x>(region.top, 1);
        if (most.y > region.bottom) cut<&Point::y, &Point::x>(region.bottom, -1);
        if (least.x < region.left) cut<&Point::x, &Point::y>(region.left, 1);
        if (most.x > region.right) cut<&Point::x, &Point::y>(region.right, -1);
        top = 1;
        bottom = 0;
        if (count == 0) return;
        measure();
        if (std::floor(high.x) < std::ceil(low.x)) return;
        top = static_cast<int>(std::ceil(low.y));
        bottom = static_cast<int>(std::floor(high.y));
        findSides();
    }

    bool empty() const { return bottom < top; }

    // For top <= y <= bottom.
    [[gnu::noinline]] Span row(int y) const {
        double x[] = {low.x, high.x};
        for (int i = 0; i < 2; i++) {
            const Side *s = sides[i];
            while (s->end < y) s++;
            if (s->end < kNoSide) x[i] = multiplyAdd(y - s->from.y, s->slope, s->from.x);
        }
        const double near = low.y < high.y ? 1e-13 : 0;  // a pixel this close to a side is inside
        double first = std::ceil(x[0]), last = std::floor(x[1]);
        if (x[0] + 1 - first < near) first--;
        if (1 - x[1] + last < near) last++;
        const double left = region.left, right = region.right;
        return {static_cast<int>(held(first, left, right + 1)), static_cast<int>(held(last, left - 1, right))};
    }

    // Calls blend(outer, inner, outerShare, innerShare) for each pixel just outside a slanted edge and its neighbour
    // inside.
    template <class Blend>
    void eachStep(Blend blend) const {
        if (count < 3) return;
        for (int i = 0; i < count; i++) {
            const Point &a = point[i], &b = point[(i + 1) % count];
            if (a.x == b.x || a.y == b.y) continue;
            if (std::fabs(b.x - a.x) >= std::fabs(b.y - a.y))
                stepAlong<&Point::x, &Point::y>(a, b, (b.x > a.x) == clockwise, region.top, region.bottom, blend);
            else
                stepAlong<&Point::y, &Point::x>(a, b, (b.y < a.y) == clockwise, region.left, region.right, blend);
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

    void measure() {
        low = high = point[0];
        for (int i = 1; i < count; i++) {
            low = {std::min(low.x, point[i].x), std::min(low.y, point[i].y)};
            high = {std::max(high.x, point[i].x), std::max(high.y, point[i].y)};
        }
    }

    // Keeps what lies on the border or further inside.
    template <double Point::*along, double Point::*across>
    void cut(int border, int inwards) {
        Point out[kMaxCorners];
        int n = 0;
        for (int i = 0; i < count; i++) {
            const Point &a = point[i], &b = point[(i + 1) % count];
            const double before = inwards * (a.*along - border), after = inwards * (b.*along - border);
            if ((before < 0 && after > 0) || (before > 0 && after < 0)) {
                out[n].*along = border;
                out[n++].*across = (border - a.*along) * (b.*across - a.*across) / (b.*along - a.*along) + a.*across;
            }
            if (after >= 0) out[n++] = b;
        }
        std::copy(out, out + n, point);
        count = n;
    }

    void findSides() {
        int first = 0, last = 0;
        while (point[first].y > low.y) first++;
        while (point[last].y < high.y) last++;
        for (bool forward : {false, true}) {
            Side *s = sides[forward == clockwise];
            for (int i = first, step = forward ? 1 : count - 1; i != last; i = (i + step) % count) {
                const Point &a = point[i], &b = point[(i + step) % count];
                // The slope of an almost level side must stay a number when it is multiplied by 0.
                if (b.y > a.y) *s++ = {a, held((b.x - a.x) / (b.y - a.y), -1e300, 1e300), b.y};
            }
            *s = {{0, 0}, 0, kNoSide};
        }
    }

    template <double Point::*along, double Point::*across, class Blend>
    void stepAlong(const Point &a, const Point &b, bool outerFirst, int first, int last, Blend blend) const {
        const double slope = (b.*across - a.*across) / (b.*along - a.*along);
        const auto end = static_cast<int>(std::floor(std::max(a.*along, b.*along)));
        for (auto t = static_cast<int>(std::ceil(std::min(a.*along, b.*along))); t <= end; t++) {
            const double crossing = multiplyAdd(t - a.*along, slope, a.*across), lower = std::floor(crossing);
            if (crossing == lower || lower < first || lower + 1 > last) continue;
            Point outer, inner;
            outer.*along = inner.*along = t;
            outer.*across = lower + !outerFirst;
            inner.*across = lower + outerFirst;
            // An edge through the centres of pixels may have left them on either side.
            if (outer.y >= top && outer.y <= bottom) {
                const Span inside = row(static_cast<int>(outer.y));
                if (inside.first <= outer.x && outer.x <= inside.last) continue;
            }
            blend(outer, inner, std::fabs(crossing - outer.*across), std::fabs(crossing - inner.*across));
        }
    }

    Point point[kMaxCorners];
    int count = 4;
    Point low, high;  // the box around it
    const bool clockwise;
    const Region region;
    Side sides[2][kMaxCorners];  // left and right, from the top down
};

}  // namespace kro::KRO_VARIANT::warp

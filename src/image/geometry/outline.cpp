// The polygon is cut at the region's borders, then its sides are sorted into a left and a right boundary, along which
// each row finds its first and last column.
#include "image/geometry/outline.h"

#include <algorithm>

namespace kro::KRO_VARIANT::warp {

WarpSpanBuilder::WarpSpanBuilder(const Point (&corners)[4], bool clockwise, const WarpBox &region)
    : top(1), bottom(0), clockwise(clockwise), region(region) {
    std::copy(corners, corners + 4, point);
    measure();
    ClipPolygonToRect();
    if (count == 0) return;
    measure();
    if (std::floor(high.x) < std::ceil(low.x)) return;
    top = static_cast<int>(std::ceil(low.y));
    bottom = static_cast<int>(std::floor(high.y));
    findSides();
}

WarpSpan WarpSpanBuilder::ScanPolygonSpans(int y) const {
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
    const double left = region.xMin, right = region.xMax;
    return {static_cast<int32_t>(held(first, left, right + 1)), static_cast<int32_t>(held(last, left - 1, right))};
}

void WarpSpanBuilder::measure() {
    low = high = point[0];
    for (int i = 1; i < count; i++) {
        low = {std::min(low.x, point[i].x), std::min(low.y, point[i].y)};
        high = {std::max(high.x, point[i].x), std::max(high.y, point[i].y)};
    }
}

// Cuts only where it sticks out: a cut renumbers the corners, and smooth edges follow their order.
void WarpSpanBuilder::ClipPolygonToRect() {
    if (low.y < region.yMin) cut<&Point::y, &Point::x>(region.yMin, 1);
    if (high.y > region.yMax) cut<&Point::y, &Point::x>(region.yMax, -1);
    if (low.x < region.xMin) cut<&Point::x, &Point::y>(region.xMin, 1);
    if (high.x > region.xMax) cut<&Point::x, &Point::y>(region.xMax, -1);
}

// Keeps what lies on the border or further inside.
template <double Point::*along, double Point::*across>
void WarpSpanBuilder::cut(int border, int inwards) {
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

void WarpSpanBuilder::findSides() {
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

}  // namespace kro::KRO_VARIANT::warp

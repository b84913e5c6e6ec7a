// The frame around the inside of a picture: pixels with taps outside the image, which repeat its edge there.
#pragma once

#include "image/resize/rules.h"

namespace kro::KRO_VARIANT::resize {

// The positions along an axis, and the weights of the pixels around each of them.
template <class Weight>
struct Positions {
    const int size, count;      // source pixels; positions
    const int weightsEach;      // of one position
    int32_t *pixels = nullptr;  // at or before each position: -1 before the first one, size - 1 from the last one on
    Weight *weights = nullptr;
    int before = 0, after = 0;  // positions with a tap outside the image, at either end

    Positions(const Axis &axis, int weightsEach) : size(axis.size), count(axis.count), weightsEach(weightsEach) {}

    const Weight *weightsOf(ptrdiff_t i) const { return weights + i * weightsEach; }
    bool isInside(int i) const { return i >= before && i < count - after; }
    int tap(int i, int distance) const { return clamp(pixels[i] + distance, 0, size - 1); }
};

// Calls draw(row, begin, end) for each run of such pixels in a row.
template <class Weight, class Draw>
void forEachBorderRun(const Positions<Weight> &x, const Positions<Weight> &y, Draw draw) {
    for (int j = 0; j < y.count; j++) {
        if (y.isInside(j)) {
            draw(j, 0, x.before);
            draw(j, x.count - x.after, x.count);
        } else {
            draw(j, 0, x.count);
        }
    }
}

// Rows above the first pixels' centres and below the last ones' are blended along the source's edge alone, and so are
// the columns at the sides.
template <class T, class Weight>
void ResizeLinearBorder(Image<const T> src, Image<T> dst, const Positions<Weight> &x, const Positions<Weight> &y,
                        int stride, int channels) {
    forEachBorderRun(x, y, [&](int j, int begin, int end) {
        const bool alongRow = !y.isInside(j);
        for (int i = begin; i < end; i++) {
            const T *const first = src.row(y.tap(j, 0)) + ptrdiff_t{stride} * x.tap(i, 0);
            const T *const second = src.row(y.tap(j, !alongRow)) + ptrdiff_t{stride} * x.tap(i, alongRow);
            const Weight weight = alongRow ? x.weightsOf(i)[x.weightsEach - 1] : *y.weightsOf(j);  // of the second
            for (int c = 0; c < channels; c++) {
                const T a = load<T>(first + c), b = load<T>(second + c);
                T *const out = dst.row(j) + ptrdiff_t{stride} * i + c;
                if constexpr (std::is_integral_v<Weight>)
                    store(out, static_cast<T>(LinearQ14::between(a, b, weight)));
                else
                    store(out, HalfUp::toSample<T>(LinearFloat::between<float>(a, b, weight)));
            }
        }
    });
}

// The source rows are added up first, for as many columns at a time as there is room for.
template <class T, int taps>
void borderOfTaps(Image<const T> src, Image<T> dst, const Positions<float> &x, const Positions<float> &y, int stride,
                  int channels) {
    constexpr int kRoom = 256, first = 1 - taps / 2, last = taps / 2;
    forEachBorderRun(x, y, [&](int j, int begin, int end) {
        for (int i = begin; i < end;) {
            const int left = x.tap(i, first);
            int next = i + 1;
            while (next < end && x.tap(next, last) < left + kRoom) next++;
            const int count = (x.tap(next - 1, last) - left) * stride + channels;
            Sum columns[(kRoom + 1) * 4];
            for (int s = 0; s < count + 4; s++) columns[s] = 0;
            for (int k = 0; k < taps; k++) {
                const T *const row = src.row(y.tap(j, first + k)) + ptrdiff_t{stride} * left;
                const Sum weight = y.weightsOf(j)[k];
                for (int s = 0; s < count; s++) columns[s] += load<T>(row + s) * weight;
            }
            for (; i < next; i++) {
                Sum sums[4] = {};
                for (int k = 0; k < taps; k++) {
                    const Sum *const column = columns + (x.tap(i, first + k) - left) * stride;
                    const Sum weight = x.weightsOf(i)[k];
                    for (int c = 0; c < 4; c++) sums[c] += column[c] * weight;  // faster than those that count
                }
                T *const out = dst.row(j) + ptrdiff_t{stride} * i;
                for (int c = 0; c < channels; c++) store(out + c, HalfUp::toSample<T>(sums[c]));
            }
        }
    });
}
template <class T>
constexpr auto ResizeCubicBorder = borderOfTaps<T, 4>;
template <class T>
constexpr auto ResizeLanczosBorder = borderOfTaps<T, 6>;

}  // namespace kro::KRO_VARIANT::resize

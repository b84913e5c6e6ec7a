// The antialiased methods: curves that widen with the reduction, so that every source pixel counts. The number of taps
// is known at run time only, so eight source rows are filtered side by side.
#pragma once

#include "image/resize/curves.h"
#include "image/resize/separable.h"

namespace kro::KRO_VARIANT::resize {

struct Antialiasing {
    static constexpr Order edgeOrder = kVariant == 1 ? Order::plain : Order::stepwise;
    static constexpr Order order = kFused ? Order::fused : kWide ? Order::stepwise : Order::plain;
    using Rounding = std::conditional_t<(kVariant < 2), HalfUp, HalfToEven>;
    using EdgeRounding = Rounding;
    // Along rows.
    static constexpr Order edgeColumn = Order::exact, innerColumn = kVariant < 2 ? Order::exact : order;

    const Axis axis;
    const Curve curve;
    const double stretch, reach;
    const int span;  // taps, where the image is large enough
    const int taps;
    double *sums = nullptr;  // room for the taps: zeros between calls

    Antialiasing(const Axis &axis, Curve curve, int radius)
        : axis(axis),
          curve(curve),
          stretch(axis.scale > 1 ? axis.scale : 1),
          reach(radius * stretch),
          span(2 * static_cast<int>(std::ceil(reach)) + 1),
          taps(least(span, axis.size)) {}

    // Pixel p of the source lies at p here, not at p + 1/2.
    int from(int i) const { return static_cast<int>(std::ceil(axis.centre(i) - reach)); }
    int first(int i) const { return clamp(from(i), 0, axis.size - taps); }

    // The weights lie `stride` apart.
    [[gnu::noinline]] Tap tap(int i, float *weight, ptrdiff_t stride) const {
        const double centre = axis.centre(i), shrink = 1 / stretch;
        const int to = static_cast<int>(std::floor(centre + reach)), start = first(i);
        double total = 0;
        for (int p = from(i); p <= to; p += 8) {
            double values[8];
            const Double8 pixels = repeat(static_cast<double>(p)) + widen(eightOf([](int k) { return k; }));
            store(values, (repeat(centre) - pixels) * repeat(shrink));
            curve(values, 8);
            for (int k = 0; k < 8 && p + k <= to; k++) {
                const double w = values[k] * shrink;
                total += w;
                sums[clamp(p + k, 0, axis.size - 1) - start] += static_cast<float>(w);
            }
        }
        for (int k = 0; k < taps; k++) {
            weight[k * stride] = static_cast<float>(sums[k] / total);
            sums[k] = 0;
        }
        return {start, clamp(to - start + 1, 1, taps), centre - reach < 0 || from(i) > axis.size - span};
    }
};

// The columns of eight rows.
struct Columns {
    const float *strip;    // the rows, interleaved
    const int32_t *first;  // the sample of the strip where a column's taps begin
    const float *weight;
    ptrdiff_t taps;

    // The samples of n columns from i on, within a group, out of their first taps.
    template <Order order, int C, int n>
    [[gnu::always_inline]] auto sum(ptrdiff_t i, ptrdiff_t count) const {
        const float *in[n], *w = weightsOf(weight, taps, i);
        for (int j = 0; j < n; j++) in[j] = strip + ptrdiff_t{8} * first[i + j];
        return weigh<order, n * C>([&](ptrdiff_t k, int s) { return load<Float8>(in[s / C] + 8 * (C * k + s % C)); },
                                   [&](ptrdiff_t k, int s) { return w[8 * k + s / C]; }, count);
    }

    // All groups that hold an inner column.
    template <Order order, int C>
    [[gnu::noinline]] void filterGroups(InnerColumns inner, float *const *out) const {
        // As many sums side by side as there are registers for.
        constexpr int n = C > 1 || order == Order::exact ? 1 : 8 / Float8::parts;
        const Columns columns = *this;
        for (ptrdiff_t i = inner.begin & ~7; i < inner.end; i += 8) {
            Float8 v[8 * C];
            for (int j = 0; j < 8; j += n) {
                const auto sums = columns.sum<order, C, n>(i + j, inner.taps);
                for (int s = 0; s < n * C; s++) v[j * C + s] = narrow(sums.v[s]);
            }
            for (int part = 0; part < C; part++) {
                transpose(v + 8 * part);
                for (int r = 0; r < 8; r++) store(out[r] + i * C + 8 * part, v[8 * part + r]);
            }
        }
    }

    // Single columns, after the groups that wrote over them.
    template <Order order, int C>
    [[gnu::noinline]] void filterEach(ptrdiff_t begin, ptrdiff_t end, float *const *out) const {
        for (ptrdiff_t i = begin; i < end; i++) {
            const auto sums = sum<order, C, 1>(i, taps);
            for (int c = 0; c < C; c++) {
                float values[8];
                store(values, narrow(sums.v[c]));
                for (int r = 0; r < 8; r++) out[r][i * C + c] = values[r];
            }
        }
    }
};

template <class L, class Filter, class T>
KroStatus resizeAntialiased(Image<const T> src, Image<T> dst, Filter across, Filter down, WorkBuffer &work) {
    using Ring = RowRing<float, 8>;
    constexpr int C = L::channels;
    const int taps = across.taps, most = taps > down.taps ? taps : down.taps, start = across.first(0);
    const ptrdiff_t n = across.axis.count, padded = roundedUp(n, 8), length = padded * C + 8;
    const ptrdiff_t width = ptrdiff_t{C} * (across.first(n - 1) + taps - start);
    int32_t *first;
    float *weight, *lineWeight, *strip, *lines;
    double *sums;
    const float **rows;
    if (!work.arrays(first, padded, weight, uint64_t(padded) * taps, lineWeight, down.taps, sums, most, strip,
                     uint64_t(width) * 8, lines, uint64_t(length) * Ring::slots(down.taps), rows, down.taps))
        return kroStatusNoMemory;
    std::memset(sums, 0, most * sizeof *sums);
    across.sums = down.sums = sums;
    InnerColumns inner;
    for (ptrdiff_t i = 0; i < n; i++) {
        const Tap tap = across.tap(i, weightsOf(weight, taps, i), 8);
        first[i] = (tap.first - start) * C;
        inner.note(i, tap);
    }
    for (ptrdiff_t i = n; i < padded; i++) {  // the rest of the last group
        first[i] = 0;
        for (ptrdiff_t k = 0; k < taps; k++) weightsOf(weight, taps, i)[8 * k] = 0;
    }

    const Columns columns{strip, first, weight, taps};
    const Ring ring(lines, length, down.taps);
    const auto filterRows = [&](int line) {
        const T *from[8];
        float *to[8];
        for (int r = 0; r < 8; r++) {
            from[r] = src.row(least(line + r, down.axis.size - 1)) + ptrdiff_t{C} * start;
            to[r] = ring.row(line + r);
        }
        interleaveRows(from, width, strip);
        columns.filterGroups<Filter::innerColumn, C>(inner, to);
        columns.filterEach<Filter::edgeColumn, C>(0, inner.begin, to);
        columns.filterEach<Filter::edgeColumn, C>(inner.end, n, to);
    };
    combineAll(down, ring, filterRows, lineWeight, rows, 0, n * C, n * C, dst);
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT::resize

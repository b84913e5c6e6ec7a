// Antialiased resizing of bytes. The number of taps is known at run time only, so vectors hold eight source rows, which
// are filtered side by side.
#pragma once

#include "image/resize/antialias_taps.h"

namespace kro::KRO_VARIANT::resize {

// The columns of eight rows.
struct AntialiasColumns {
    const float *strip;    // the source pixels that have weight, eight rows interleaved
    int pixels;            // of the strip
    const int32_t *first;  // the pixel of the strip where a column's taps begin; border columns have some outside
    const int32_t *start;  // the sample of the strip from which on as many taps exist
    const float *weight;
    int weightRoom;

    // The samples of n columns from i on, within a group, out of their first taps.
    template <Order order, int C, int n>
    [[gnu::always_inline]] auto sum(ptrdiff_t i, ptrdiff_t count) const {
        const float *in[n], *w = weightsOf(weight, weightRoom, i);
        for (int j = 0; j < n; j++) in[j] = strip + ptrdiff_t{8} * start[i + j];
        return weigh<order, n * C>([&](ptrdiff_t k, int s) { return load<Float8>(in[s / C] + 8 * (C * k + s % C)); },
                                   [&](ptrdiff_t k, int s) { return w[8 * k + s / C]; }, count);
    }

    // All groups that hold an inner column.
    template <Order order, int C>
    [[gnu::noinline]] void HorzAntialiasRowKernel(InnerColumns inner, float *const *out) const {
        // As many sums side by side as there are registers for.
        constexpr int n = C > 1 || order == Order::exact ? 1 : 8 / Float8::parts;
        const AntialiasColumns columns = *this;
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

    // Border columns, after the groups that wrote over them.
    template <int C>
    [[gnu::noinline]] void filterBorder(ptrdiff_t begin, ptrdiff_t end, float *const *out) const {
        for (ptrdiff_t i = begin; i < end; i++) {
            const float *w = weightsOf(weight, weightRoom, i);
            const auto sums = weigh<Order::exact, C>(
                [&](int k, int c) {
                    return load<Float8>(strip + ptrdiff_t{8} * (C * clamp(first[i] + k, 0, pixels - 1) + c));
                },
                [&](ptrdiff_t k, int) { return w[8 * k]; }, weightRoom);
            for (int c = 0; c < C; c++) {
                float values[8];
                store(values, narrow(sums.v[c]));
                for (int r = 0; r < 8; r++) out[r][i * C + c] = values[r];
            }
        }
    }
};

using AntialiasRing = RowRing<float, 8>;

// Destination rows of `count` samples out of filtered source rows. `weight` and `rows` have room for the taps of one.
template <class FilterRows>
void makeRows(const AntialiasAxis &y, AntialiasRing ring, int keptRows, FilterRows filterRows, float *weight,
              const float **rows, ptrdiff_t count, Image<uint8_t> dst) {
    const auto inner = combineRows<kInnerTaps, AntialiasRounding, uint8_t>;
    const auto border = combineRows<kBorderTaps, AntialiasRounding, uint8_t>;
    // Eight samples are read at a time, past the end of a row.
    for (int k = 0; k < ring.slots(keptRows); k++) store(ring.row(k) + count, Float8{});
    for (int i = 0; i < y.count; i++) {
        const auto window = BuildAntialiasTaps(y, i, weight, 1);
        const int first = clamp(window.first, 0, y.size - keptRows);
        ring.moveTo(first, filterRows);
        if (y.isInner(window))
            ring.list(first, rows);
        else
            for (int k = 0; k < window.count; k++) rows[k] = ring.row(clamp(window.first + k, 0, y.size - 1));
        (y.isInner(window) ? inner : border)(rows, weight, window.count, 0, count, dst.row(i));
    }
}

template <int C>
KroStatus ResizeAntialiasKernel8u(Image<const uint8_t> src, Image<uint8_t> dst, const AntialiasAxis &x,
                                  const AntialiasAxis &y, WorkBuffer &work) {
    constexpr Order innerColumns = kVariant < 2 ? Order::exact : kInnerTaps;
    const int keptRows = least(y.taps, y.size);
    const int64_t n = x.count, padded = roundedUp(n, 8), length = padded * C + 8;
    int32_t *first, *start;
    float *weight, *lineWeight, *strip, *lines;
    const float **rows;
    const int left = x.firstPixel(0), pixels = x.firstPixel(x.count - 1) + least(x.taps, x.size) - left;
    if (!work.arrays(start, padded, weight, uint64_t(padded) * x.weightRoom, lineWeight, y.weightRoom, strip,
                     uint64_t(pixels) * C * 8, lines, uint64_t(length) * AntialiasRing::slots(keptRows), rows,
                     y.weightRoom, first, n))
        return kroStatusNoMemory;
    InnerColumns inner;
    for (ptrdiff_t i = 0; i < n; i++) {
        const auto window = BuildAntialiasTaps(x, i, weightsOf(weight, x.weightRoom, i), 8);
        first[i] = window.first - left;
        start[i] = C * clamp(first[i], 0, pixels - least(x.taps, x.size));
        inner.note(i, {window.first, window.count, !x.isInner(window)});
    }
    for (ptrdiff_t i = n; i < padded; i++) {  // the rest of the last group
        start[i] = 0;
        for (ptrdiff_t k = 0; k < x.weightRoom; k++) weightsOf(weight, x.weightRoom, i)[8 * k] = 0;
    }

    const AntialiasColumns columns{strip, pixels, first, start, weight, x.weightRoom};
    const AntialiasRing ring(lines, length, keptRows);
    const auto filterRows = [&](int line) {
        const uint8_t *from[8];
        float *to[8];
        for (int r = 0; r < 8; r++) {
            from[r] = src.row(least(line + r, y.size - 1)) + ptrdiff_t{C} * left;
            to[r] = ring.row(line + r);
        }
        interleaveRows(from, ptrdiff_t{C} * pixels, strip);
        columns.HorzAntialiasRowKernel<innerColumns, C>(inner, to);
        columns.filterBorder<C>(0, inner.begin, to);
        columns.filterBorder<C>(inner.end, n, to);
    };
    makeRows(y, ring, keptRows, filterRows, lineWeight, rows, n * C, dst);
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT::resize

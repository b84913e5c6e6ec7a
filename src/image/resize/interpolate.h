// Cubic and Lanczos interpolation of bytes, whatever the factor: rows are filtered with vectors, and taps outside the
// image are added to its edge, so that every position has all its taps inside.
#pragma once

#include "image/resize/picker.h"
#include "image/resize/rules.h"
#include "image/resize/weights.h"

namespace kro::KRO_VARIANT::resize {

// A method, Cubic or Lanczos, along an axis.
template <class Rule>
struct Interpolation : Rule {
    static constexpr Order edgeOrder = Rule::order;
    using EdgeRounding = HalfUp;

    const Axis axis;
    const WeightBuilder *buildWeights;

    Interpolation(const Axis &axis, WeightBuilder *buildWeights) : axis(axis), buildWeights(buildWeights) {}

    // The weights lie `stride` apart.
    [[gnu::noinline]] Tap tap(int i, float *weight, ptrdiff_t stride) const {
        constexpr int K = Rule::taps;
        const double position = axis.centre(i, 0.5), pixel = std::floor(position);
        const float fraction = static_cast<float>(position - pixel);
        float w[K];
        buildWeights(&fraction, 1, w);
        const int from = static_cast<int>(clamp(pixel, -1.0, axis.size - 1.0)) - K / 2 + 1;
        const int first = clamp(from, 0, axis.size - K);
        for (int k = 0; k < K; k++) weight[k * stride] = first == from ? w[k] : 0;
        if (first != from)
            for (int k = 0; k < K; k++) weight[(clamp(from + k, 0, axis.size - 1) - first) * stride] += w[k];
        return {first, K, first != from};
    }
};

// A row of one channel, eight columns at a time; their weights lie together, tap by tap. Of six taps, the last four are
// picked once more.
template <class Rule, class T>
void interpolateSamples(const T *row, const Picker<T, Interleaved<1>, 4> &pick, const float *weight, ptrdiff_t count,
                        float *out) {
    constexpr int K = Rule::taps;
    constexpr ptrdiff_t chunk = Picker<T, Interleaved<1>, 4>::kChunk;
    alignas(32) T low[4 * chunk], high[4 * chunk];
    for (ptrdiff_t i = 0; i < count; i += chunk) {
        const ptrdiff_t n = least(chunk, count - i);
        pick(row, i, i + n, low);
        if (K > 4) pick(row + K - 4, i, i + n, high);
        for (ptrdiff_t j = 0; j < n; j += 8, weight += 8 * K) {
            const auto sample = [&](int k) {
                return k < 4 ? loadOfFours(low + 4 * j, k) : loadOfFours(high + 4 * j, k - (K - 4));
            };
            const auto weights = [&](int k) { return load<Float8>(weight + 8 * k); };
            store(out + i + j, Rule::template HorzRowKernel<T, 1>(sample, weights));
        }
    }
}

// A row of `size` samples in three or four channels, two pixels at a time; the weights lie pixel by pixel.
template <class Rule, int C, class T>
void interpolatePixels(const T *row, ptrdiff_t size, const int32_t *first, const float *weight, ptrdiff_t count,
                       float *out) {
    constexpr int K = Rule::taps;
    // Four samples are loaded, also of three: the last taps of the row come from a copy.
    T copy[K * C + 1] = {};
    if (C < 4) std::memcpy(copy, row + size - K * C, K * C * sizeof(T));
    const auto taps = [&](ptrdiff_t i) { return C < 4 && first[i] == size - K * C ? copy : row + first[i]; };
    for (ptrdiff_t i = 0; i < count; i += 2, weight += 2 * K, out += 2 * C) {
        const T *p = taps(i), *q = taps(i + 1);
        const auto sample = [&](int k) { return loadSamples(p + k * C, q + k * C); };
        const auto weights = [&](int k) {
            const int from = k < 4 ? 0 : K - 4;
            return repeatHalves(weight + from, weight + K + from, k - from);
        };
        storeHalves(out, out + C, Rule::template HorzRowKernel<T, C>(sample, weights));
    }
}

// Destination rows out of filtered source rows, which filterLine(y) makes. Columns with taps outside the image are
// rounded like those of rows at the edge.
template <int C, class Rule, class FilterLine, class T>
void combineLines(const Interpolation<Rule> &down, RowRing<float> ring, FilterLine filterLine, InnerColumns inner,
                  ptrdiff_t count, Image<T> dst) {
    using Filter = Interpolation<Rule>;
    constexpr int K = Rule::taps;
    const auto inside = combineRows<Filter::order, typename Filter::Rounding, T>;
    const auto edge = combineRows<Filter::edgeOrder, typename Filter::EdgeRounding, T>;
    const ptrdiff_t low = inner.begin * C, high = inner.end * C;
    float weight[K];
    const float *rows[K];
    // Eight samples are read at a time, past the end of a row.
    for (int k = 0; k < ring.slots(K); k++) store(ring.row(k) + count, Float8{});
    for (int i = 0; i < down.axis.count; i++) {
        const Tap tap = down.tap(i, weight, 1);
        ring.moveTo(tap.first, filterLine);
        ring.list(tap.first, rows);
        // From the first sample on even so: there the rows are aligned.
        (tap.edge ? edge : inside)(rows, weight, tap.count, 0, count, dst.row(i));
        if (tap.edge || inside == edge) continue;
        if (low > 0) edge(rows, weight, tap.count, 0, low, dst.row(i));
        if (high < count) edge(rows, weight, tap.count, high, count, dst.row(i));
    }
}

template <class L, class Rule, class T>
KroStatus resizeInterpolated(Image<const T> src, Image<T> dst, const Axis &x, const Axis &y,
                             WeightBuilder *buildWeights, WorkBuffer &work) {
    const Interpolation<Rule> across(x, buildWeights), down(y, buildWeights);
    using Pick = Picker<T, L, 4>;
    constexpr int C = L::channels, K = Rule::taps, group = C == 1 ? 8 : 2;
    // The last group is filled up with the last column.
    const int64_t n = across.axis.count, padded = roundedUp(n, group), length = roundedUp(padded * C, 8) + 8;
    const ptrdiff_t size = ptrdiff_t{C} * across.axis.size;
    uint8_t *table;
    float *weight, *lines;
    if (!work.arrays(table, C == 1 ? Pick::tableSize(padded) : uint64_t(padded) * sizeof(int32_t), weight,
                     uint64_t{K} * padded, lines, uint64_t{K} * length))
        return kroStatusNoMemory;
    // The sample where each column's taps begin. For one channel it is needed only until the picker is made.
    auto *first = C == 1 ? reinterpret_cast<int32_t *>(lines) : reinterpret_cast<int32_t *>(table);
    InnerColumns inner;
    for (ptrdiff_t i = 0; i < padded; i++) {
        const ptrdiff_t column = least<ptrdiff_t>(i, n - 1);
        const Tap tap = C == 1 ? across.tap(column, weightsOf(weight, K, i), 8) : across.tap(column, weight + i * K, 1);
        first[i] = tap.first * C;
        inner.note(column, tap);
    }

    const RowRing<float> ring(lines, length, K);
    const auto combine = [&](auto filterRow) {
        const auto filterLine = [&](int line) { filterRow(src.row(line), ring.row(line)); };
        combineLines<C>(down, ring, filterLine, inner, n * C, dst);
    };
    if constexpr (C == 1) {
        const Pick pick(first, padded, size - (K - 4), down.axis.count, table);
        combine([&](const T *row, float *out) { interpolateSamples<Rule>(row, pick, weight, padded, out); });
    } else {
        combine([&](const T *row, float *out) { interpolatePixels<Rule, C>(row, size, first, weight, padded, out); });
    }
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT::resize

// Cubic and Lanczos interpolation: four or six taps, whatever the factor.
#pragma once

#include "image/resize/kernels.h"
#include "image/resize/picker.h"
#include "image/resize/separable.h"

namespace kro::KRO_VARIANT::resize {

// Interpolation between K pixels around a position.
template <int K>
struct Interpolation {
    static constexpr int taps = K;
    // Rows and columns with taps outside the image are rounded in another way than the others.
    static constexpr Order order = kWide ? Order::exact : K == 4 ? Order::cubic : Order::plain, edgeOrder = order;
    using EdgeRounding = std::conditional_t<K == 4, HalfUp, HalfUpSingle>;
    using Rounding = std::conditional_t<K == 4 && !kWide, HalfToEven, EdgeRounding>;

    const Axis axis;
    const Kernel kernel;  // of the cubic ones

    // The weights lie `stride` apart.
    [[gnu::noinline]] Tap tap(int i, float *weight, ptrdiff_t stride) const {
        const double position = axis.centre(i, 0.5), pixel = std::floor(position);
        float w[K];
        weights(static_cast<float>(position - pixel), w);
        const int from = static_cast<int>(clamp(pixel, -1.0, axis.size - 1.0)) - K / 2 + 1;
        const int first = clamp(from, 0, axis.size - K);
        for (int k = 0; k < K; k++) weight[k * stride] = first == from ? w[k] : 0;
        if (first != from)
            for (int k = 0; k < K; k++) weight[(clamp(from + k, 0, axis.size - 1) - first) * stride] += w[k];
        return {first, K, first != from};
    }

    // The sum along rows of C channels.
    template <int C, class Sample, class Weight>
    [[gnu::always_inline]] static Float8 along(Sample sample, Weight weight) {
        const auto product = [&](int k) { return toSum(sample(k)) * toSum(weight(k)); };
        if constexpr (kWide) {
            Sum8 sum = product(0);
            for (int k = 1; k < K; k++) sum = sum + product(k);
            return narrow(sum);
        } else if constexpr (K == 6) {
            return ((product(0) + product(1)) + (product(2) + product(3))) + (product(4) + product(5));
        } else if constexpr (C == 1) {
            return (product(0) + product(1)) + (product(2) + product(3));
        } else {
            return multiplyAdd(sample(1), weight(1), product(2)) + multiplyAdd(sample(3), weight(3), product(0));
        }
    }

  private:
    void weights(float t, float *w) const {
        if constexpr (K == 4) {
            double values[8];
            store(values, widen(repeat(-1.0f - t) + eightOf([](int k) { return k; })));
            kernel(values, K);
            for (int k = 0; k < K; k++) w[k] = static_cast<float>(values[k]);
        } else {
            static constexpr LanczosTable table;
            for (int k = 0; k < K; k++) {
                const float distance = std::fabs((-t - 2.0f) + k), x = (distance < 3 ? distance : 3.0f) * 100.0f;
                const int i = static_cast<int>(x);
                w[k] = (table.value[i + 1] - table.value[i]) * (x - i) + table.value[i];
            }
            const float sum = ((((w[0] + w[1]) + w[3]) + w[2]) + w[4]) + w[5];
            for (int k = 0; k < K; k++) w[k] /= sum;
        }
    }
};

// A row of one channel, eight columns at a time; their weights lie together, tap by tap. Of six taps, the last four are
// picked once more.
template <class Filter, class T>
void interpolateSamples(const T *row, const Picker<T, Interleaved<1>, 4> &pick, const float *weight, ptrdiff_t count,
                        float *out) {
    constexpr int K = Filter::taps;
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
            store(out + i + j, Filter::template along<1>(sample, [&](int k) { return load<Float8>(weight + 8 * k); }));
        }
    }
}

// A row of `size` samples in three or four channels, two pixels at a time; the weights lie pixel by pixel.
template <class Filter, int C, class T>
void interpolatePixels(const T *row, ptrdiff_t size, const int32_t *first, const float *weight, ptrdiff_t count,
                       float *out) {
    constexpr int K = Filter::taps;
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
        storeHalves(out, out + C, Filter::template along<C>(sample, weights));
    }
}

template <class L, class Filter, class T>
KroStatus resizeInterpolated(Image<const T> src, Image<T> dst, const Filter &across, const Filter &down,
                             WorkBuffer &work) {
    using Pick = Picker<T, L, 4>;
    constexpr int C = L::channels, K = Filter::taps, group = C == 1 ? 8 : 2;
    // The last group is filled up with the last column.
    const ptrdiff_t n = across.axis.count, padded = roundedUp(n, group), length = roundedUp(padded * C, 8) + 8;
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
        const ptrdiff_t column = least(i, n - 1);
        const Tap tap = C == 1 ? across.tap(column, weightsOf(weight, K, i), 8) : across.tap(column, weight + i * K, 1);
        first[i] = tap.first * C;
        inner.note(column, tap);
    }

    const RowRing<float> ring(lines, length, K);
    const auto combine = [&](auto filterRow) {
        float lineWeight[K];
        const float *rows[K];
        const auto filter = [&](int line) { filterRow(src.row(line), ring.row(line)); };
        combineAll(down, ring, filter, lineWeight, rows, inner.begin * C, inner.end * C, n * C, dst);
    };
    if constexpr (C == 1) {
        const Pick pick(first, padded, size - (K - 4), table);
        combine([&](const T *row, float *out) { interpolateSamples<Filter>(row, pick, weight, padded, out); });
    } else {
        combine([&](const T *row, float *out) { interpolatePixels<Filter, C>(row, size, first, weight, padded, out); });
    }
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT::resize

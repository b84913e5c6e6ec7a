// Filters that work along source rows first, then across the results, in floats: cubic and Lanczos interpolation, and
// every antialiased method.
#pragma once

#include "image/common/float8.h"
#include "image/resize/kernels.h"
#include "image/resize/picker.h"

namespace kro::KRO_VARIANT {

struct Tap {
    int first;  // source pixel; all taps from here on exist
    bool edge;  // some lay outside the image and were added to its edge
};

// The orders in which taps are added up. Results depend on them to the last bit.
enum class Order {
    exact,     // in double, rounded to float once
    stepwise,  // each step in double, then rounded to float
    plain,     // in float
    fused,     // pairs with a fused multiply-add; an odd number of taps
    cubic,     // (0 + 1) + (2 + 3), each pair with one where the variant fuses
    newton,    // the cubic through four samples by their differences; the one weight is the position from the second on
};

inline Sum8 newtonCubic(Sum8 s0, Sum8 s1, Sum8 s2, Sum8 s3, Sum8 position) {
    const Sum8 one = repeat(Sum{1}), third = repeat(kWide ? Sum(1 / 3.) : Sum(0x1.555554p-2));
    const Sum8 u = position + one, h = position * repeat(Sum(0.5)) * u, k = (position - one) * third * h;
    const Sum8 d1 = s1 - s0, d2 = (s2 - s1) - d1, d3 = (s3 - d2) + ((s1 - s2) - s2);
    return (s0 + u * d1) + (h * d2 + k * d3);
}

// Weighs n vectors side by side. sample(k, i) is vector i of tap k.
template <Order order, int n, class Sample>
[[gnu::always_inline]] inline auto weigh(Sample sample, const float *weight, int taps) {
    struct {
        std::conditional_t<order == Order::exact, Double8, std::conditional_t<order == Order::newton, Sum8, Float8>>
            v[n];
    } sum;
    if constexpr (order == Order::newton) {
        for (int i = 0; i < n; i++)
            sum.v[i] = newtonCubic(toSum(sample(0, i)), toSum(sample(1, i)), toSum(sample(2, i)), toSum(sample(3, i)),
                                   toSum(repeat(weight[0])));
    } else if constexpr (order == Order::cubic) {
        const Float8 w[4] = {repeat(weight[0]), repeat(weight[1]), repeat(weight[2]), repeat(weight[3])};
        for (int i = 0; i < n; i++)
            sum.v[i] = multiplyAdd(sample(0, i), w[0], sample(1, i) * w[1]) +
                       multiplyAdd(sample(2, i), w[2], sample(3, i) * w[3]);
    } else if constexpr (order == Order::fused) {
        const Float8 w[3] = {repeat(weight[0]), repeat(weight[1]), repeat(weight[2])};
        for (int i = 0; i < n; i++)
            sum.v[i] = multiplyAdd(sample(2, i), w[2], multiplyAdd(sample(0, i), w[0], sample(1, i) * w[1]));
        for (int k = 3; k < taps; k += 2) {
            const Float8 a = repeat(weight[k]), b = repeat(weight[k + 1]);
            for (int i = 0; i < n; i++) sum.v[i] = sum.v[i] + multiplyAdd(sample(k, i), a, sample(k + 1, i) * b);
        }
    } else {
        for (auto &v : sum.v) v = {};
        for (int k = 0; k < taps; k++) {
            const Float8 w = repeat(weight[k]);
            for (int i = 0; i < n; i++)
                if constexpr (order == Order::exact)
                    sum.v[i] = sum.v[i] + widen(sample(k, i)) * widen(w);
                else if constexpr (order == Order::stepwise)
                    sum.v[i] = narrow(widen(sum.v[i]) + widen(sample(k, i)) * widen(w));
                else
                    sum.v[i] = sum.v[i] + sample(k, i) * w;
        }
    }
    return sum;
}

// How sums become bytes. The excess over 1/2 is for sums that fall just short of a half.
struct HalfToEven {
    static void store(uint8_t *p, Float8 v) { storeNearest(p, v); }
};
struct HalfUp {  // in double
    template <class V>
    static void store(uint8_t *p, V v) {
        storeTruncated(p, widen(v) + repeat(0.5000001));
    }
};
struct HalfUpSingle {  // in the type of the sum
    static void store(uint8_t *p, Float8 v) { storeTruncated(p, v + repeat(0.50000012f)); }
    static void store(uint8_t *p, Double8 v) { HalfUp::store(p, v); }
};

// Bytes from .. to of a destination row. The filtered rows have room for seven samples more.
template <Order order, class Rounding>
void combineRows(const float *const *rows, const float *weight, int taps, ptrdiff_t from, ptrdiff_t to, uint8_t *dst) {
    constexpr int n = 4;
    ptrdiff_t i = from;
    const auto sample = [&](int k, int part) { return load<Float8>(rows[k] + i + 8 * part); };
    for (; i + 8 * n <= to; i += 8 * n) {
        const auto sum = weigh<order, n>(sample, weight, taps);
        for (int part = 0; part < n; part++) Rounding::store(dst + i + 8 * part, sum.v[part]);
    }
    for (; i < to; i += 8) {
        uint8_t bytes[8];
        Rounding::store(bytes, weigh<order, 1>(sample, weight, taps).v[0]);
        for (ptrdiff_t k = 0; k < 8 && i + k < to; k++) dst[i + k] = bytes[k];
    }
}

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

    Tap tap(int i, float *weight) const {
        const double position = axis.centre(i, 0.5), pixel = std::floor(position);
        float w[K];
        weights(static_cast<float>(position - pixel), w);
        const int from = static_cast<int>(clamp(pixel, -1.0, axis.size - 1.0)) - K / 2 + 1;
        const int first = clamp(from, 0, axis.size - K);
        for (int k = 0; k < K; k++) weight[k] = 0;
        for (int k = 0; k < K; k++) weight[clamp(from + k, 0, axis.size - 1) - first] += w[k];
        return {first, first != from};
    }

  private:
    void weights(float t, float *w) const {
        if constexpr (K == 4) {
            for (int k = 0; k < K; k++) w[k] = static_cast<float>(kernel(std::fabs((-1.0f - t) + k)));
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

// The order in which interpolation adds up along rows of C channels, for single samples and vectors.
template <int K, int C, class Sample, class Weight>
[[gnu::always_inline]] inline auto interpolate(Sample sample, Weight weight) {
    const auto product = [&](int k) {
        if constexpr (kWide)
            return widen(sample(k)) * widen(weight(k));
        else
            return sample(k) * weight(k);
    };
    if constexpr (kWide) {
        auto sum = product(0);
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

// The second half of a resize: destination rows out of filtered source rows. Samples before `low` and from `high` on
// have taps outside the image.
template <int group, class Filter, class FilterRows>
void combineAll(const Filter &down, RowRing<float, group> ring, FilterRows filterRows, float *weight,
                const float **rows, ptrdiff_t low, ptrdiff_t high, ptrdiff_t end, Image<uint8_t> dst) {
    // Eight samples are read at a time, past the end of a row.
    for (int k = 0; k < ring.slots(down.taps); k++) store(ring.row(k) + end, Float8{});
    for (int i = 0; i < down.axis.count; i++) {
        const Tap tap = down.tap(i, weight);
        ring.moveTo(tap.first, filterRows);
        for (int k = 0; k < down.taps; k++) rows[k] = ring.row(tap.first + k);
        const auto edge = [&](ptrdiff_t from, ptrdiff_t to) {
            combineRows<Filter::edgeOrder, typename Filter::EdgeRounding>(rows, weight, down.taps, from, to,
                                                                          dst.row(i));
        };
        if (tap.edge) {
            edge(0, end);
        } else {
            edge(0, low);
            combineRows<Filter::order, typename Filter::Rounding>(rows, weight, down.taps, low, high, dst.row(i));
            edge(high, end);
        }
    }
}

template <int K, int C>
KroStatus resizeInterpolated(Image<const uint8_t> src, Image<uint8_t> dst, const Axis &x, const Axis &y, Kernel kernel,
                             WorkBuffer &work) {
    const Interpolation<K> across{x, kernel}, down{y, kernel};
    const ptrdiff_t n = x.count, size = ptrdiff_t{C} * x.size, padded = (n + 7) & ~7;
    const ptrdiff_t length = ((n * C + 7) & ~7) + 8;
    const size_t room = C == 1 ? Picker<1>::tableSize(n) : 4 * n;
    int32_t *table;
    float *weight, *lines;
    if (!work.arrays(table, room / 4, weight, K * padded, lines, K * length)) return kroStatusNoMemory;
    // The byte where each column's taps begin. For one channel it is needed only until the picker is made.
    int32_t *first = C == 1 ? reinterpret_cast<int32_t *>(lines) : table;
    // The weights of one channel lie tap by tap, to be used for eight columns at a time, others column by column.
    const ptrdiff_t column = C == 1 ? 1 : K, next = C == 1 ? padded : 1;
    for (ptrdiff_t i = 0; i < K * padded; i++) weight[i] = 0;
    ptrdiff_t low = 0, high = 0;  // the columns without taps outside the image
    for (ptrdiff_t i = 0; i < n; i++) {
        float w[K];
        const Tap tap = across.tap(i, w);
        first[i] = tap.first * C;
        for (int k = 0; k < K; k++) weight[i * column + k * next] = w[k];
        if (!tap.edge) {
            if (!high) low = i;
            high = i + 1;
        }
    }
    const Picker<1> pick(
        C == 1 ? n : 0, [&](int i) { return first[i]; }, size - (K - 1), table, room);

    const RowRing<float> ring(lines, length, K);
    const auto filterRow = [&](int line) {
        const uint8_t *row = src.row(line);
        float *out = ring.row(line);
        if constexpr (C == 1) {
            constexpr ptrdiff_t part = 256;
            uint8_t bytes[K][part + 8] = {};
            for (ptrdiff_t i = 0; i < n; i += part) {
                const ptrdiff_t end = i + part < n ? i + part : n;
                for (int k = 0; k < K; k++) pick(row + k, i, end, bytes[k]);
                for (ptrdiff_t j = i; j < end; j += 8)
                    store(out + j, interpolate<K, C>([&](int k) { return loadBytes(bytes[k] + (j - i)); },
                                                     [&](int k) { return load<Float8>(weight + k * next + j); }));
            }
        } else {
            ptrdiff_t i = 0;
#if KRO_SIMD
            // Four samples at a time, also of three: the last pixels of a row go alone.
            ptrdiff_t end = n;
            while (C == 3 && end > 0 && first[end - 1] + K * C == size) end--;
            for (; i < end; i++)
                _mm_storeu_ps(out + i * C,
                              interpolate<K, C>([&](int k) { return loadFourBytes(row + first[i] + k * C); },
                                                [&](int k) { return _mm_set1_ps(weight[i * K + k]); }));
#endif
            for (; i < n; i++)
                for (int c = 0; c < C; c++)
                    out[i * C + c] =
                        interpolate<K, C>([&](int k) { return static_cast<float>(row[first[i] + k * C + c]); },
                                          [&](int k) { return weight[i * K + k]; });
        }
    };
    float lineWeight[K];
    const float *rows[K];
    combineAll(down, ring, filterRow, lineWeight, rows, low * C, high * C, n * C, dst);
    return kroStatusOk;
}

// A kernel that widens with the reduction, so that every source pixel counts.
struct Antialiasing {
    static constexpr Order edgeOrder = kVariant == 1 ? Order::plain : Order::stepwise;
    static constexpr Order order = kFused ? Order::fused : kWide ? Order::stepwise : Order::plain;
    using Rounding = std::conditional_t<(kVariant < 2), HalfUp, HalfToEven>;
    using EdgeRounding = Rounding;
    // Along rows.
    static constexpr Order edgeColumn = Order::exact, innerColumn = kVariant < 2 ? Order::exact : order;

    const Axis axis;
    const Kernel kernel;
    const double stretch, reach;
    const int span;  // taps, where the image is large enough
    const int taps;
    double *sums = nullptr;  // room for the taps

    Antialiasing(const Axis &axis, Kernel kernel, int radius)
        : axis(axis),
          kernel(kernel),
          stretch(axis.scale > 1 ? axis.scale : 1),
          reach(radius * stretch),
          span(2 * static_cast<int>(std::ceil(reach)) + 1),
          taps(span < axis.size ? span : axis.size) {}

    // Pixel p of the source lies at p here, not at p + 1/2.
    int from(int i) const { return static_cast<int>(std::ceil(axis.centre(i) - reach)); }
    int first(int i) const { return clamp(from(i), 0, axis.size - taps); }

    Tap tap(int i, float *weight) const {
        const double centre = axis.centre(i);
        const int to = static_cast<int>(std::floor(centre + reach)), start = first(i);
        for (int k = 0; k < taps; k++) sums[k] = 0;
        double total = 0;
        for (int p = from(i); p <= to; p++) {
            const double w = kernel(std::fabs(centre - p) * (1 / stretch)) * (1 / stretch);
            total += w;
            sums[clamp(p, 0, axis.size - 1) - start] += static_cast<float>(w);
        }
        for (int k = 0; k < taps; k++) weight[k] = static_cast<float>(sums[k] / total);
        return {start, centre - reach < 0 || from(i) > axis.size - span};
    }
};

template <int C>
KroStatus resizeAntialiased(Image<const uint8_t> src, Image<uint8_t> dst, const Axis &x, const Axis &y, Kernel kernel,
                            int radius, WorkBuffer &work) {
    constexpr int group = 8;  // source rows that are filtered side by side
    Antialiasing across(x, kernel, radius), down(y, kernel, radius);
    const int taps = across.taps;
    const ptrdiff_t n = x.count, length = (n + 8) * C, start = across.first(0);
    const ptrdiff_t width = (across.first(n - 1) + taps - start) * C;
    int32_t *first;
    float *weight, *lineWeight, *strip, *lines;
    double *sums;
    const float **rows;
    if (!work.arrays(first, n, weight, uint64_t(n) * taps, lineWeight, down.taps, sums,
                     taps > down.taps ? taps : down.taps, strip, uint64_t(width) * group, lines,
                     uint64_t(length) * RowRing<float, group>::slots(down.taps), rows, down.taps))
        return kroStatusNoMemory;
    across.sums = down.sums = sums;
    ptrdiff_t low = 0, high = 0;  // the columns without taps outside the image
    for (ptrdiff_t i = 0; i < n; i++) {
        const Tap tap = across.tap(i, weight + i * taps);
        first[i] = tap.first;
        if (!tap.edge) {
            if (!high) low = i;
            high = i + 1;
        }
    }

    const RowRing<float, group> ring(lines, length, down.taps);
    const auto filterRows = [&](int line) {
        const uint8_t *from[group];
        float *to[group];
        for (int k = 0; k < group; k++) {
            from[k] = src.row(line + k < y.size ? line + k : y.size - 1) + start * C;
            to[k] = ring.row(line + k);
        }
        // Sample i of all rows goes to strip[8 * i].
        ptrdiff_t i = 0;
        for (; i + 8 <= width; i += 8) {
            Float8 v[8];
            for (int k = 0; k < 8; k++) v[k] = loadBytes(from[k] + i);
            transpose(v);
            for (int k = 0; k < 8; k++) store(strip + 8 * (i + k), v[k]);
        }
        for (; i < width; i++)
            for (int k = 0; k < 8; k++) strip[8 * i + k] = from[k][i];

        // Groups of eight columns write past their end: from left to right.
        const auto filterColumns = [=](auto order, ptrdiff_t begin, ptrdiff_t end) {
            for (ptrdiff_t j = begin; j < end; j += 8) {
                Float8 v[8 * C];
                int k = 0;
                for (; k < 8 && j + k < end; k++) {
                    const float *in = strip + 8 * C * (first[j + k] - start);
                    const auto sum =
                        weigh<order.value, C>([&](int t, int c) { return load<Float8>(in + 8 * (C * t + c)); },
                                              weight + (j + k) * taps, taps);
                    for (int c = 0; c < C; c++) v[C * k + c] = narrow(sum.v[c]);
                }
                for (k *= C; k < 8 * C; k++) v[k] = {};
                for (int part = 0; part < C; part++) {
                    transpose(v + 8 * part);
                    for (k = 0; k < 8; k++) store(to[k] + j * C + 8 * part, v[8 * part + k]);
                }
            }
        };
        using Edge = std::integral_constant<Order, Antialiasing::edgeColumn>;
        filterColumns(Edge(), 0, low);
        filterColumns(std::integral_constant<Order, Antialiasing::innerColumn>(), low, high);
        filterColumns(Edge(), high, n);
    };
    combineAll(down, ring, filterRows, lineWeight, rows, 0, n * C, n * C, dst);
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

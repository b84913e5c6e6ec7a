// Filters that work along source rows first, then across the results, in floats: what cubic and Lanczos
// interpolation and the antialiased methods share.
#pragma once

#include "image/common/rounding.h"
#include "image/resize/frame.h"

namespace kro::KRO_VARIANT::resize {

struct Tap {
    int first;       // source pixel; all taps from here on exist
    int count : 31;  // those after so many have no weight
    bool edge : 1;   // some lay outside the image and were added to its edge
};

// The columns without taps outside the image: they lie together.
struct InnerColumns {
    ptrdiff_t begin = 0, end = 0;
    int taps = 0;  // the most that one of them needs

    void note(ptrdiff_t i, Tap tap) {
        if (tap.edge) return;
        if (!end) begin = i;
        end = i + 1;
        if (tap.count > taps) taps = tap.count;
    }
};

// The first weight of column i, where weights lie in groups of eight columns, tap by tap.
template <class Weight>
inline Weight *weightsOf(Weight *weight, ptrdiff_t taps, size_t i) {
    return weight + i / 8 * 8 * taps + i % 8;
}

// The orders in which taps are added up. Results depend on them to the last bit.
enum class Order {
    exact,     // in double, rounded to float once
    stepwise,  // each step in double, then rounded to float
    plain,     // in float
    fused,     // (0 + 1 + 2) + (3 + 4) + (5 + 6) .., with fused multiply-adds within the brackets
    cubic,     // (0 + 1) + (2 + 3), each pair with one where the variant fuses
    newton,    // the cubic through four samples by their differences; the one weight is the position from the second on
};

// The factors of the first, second and third differences for a position between the second sample and the third.
template <class S>
struct NewtonFactors {
    S first, second, third;
};
template <class S>
[[gnu::always_inline]] inline NewtonFactors<S> newtonFactors(S position) {
    const S one = repeat<S>(Sum{1}), third = repeat<S>(kWide ? Sum(1 / 3.) : Sum(0x1.555554p-2));
    const S first = position + one, second = position * repeat<S>(Sum(0.5)) * first;
    return {first, second, (position - one) * third * second};
}

template <class Sample, class S>
[[gnu::always_inline]] inline S newtonCubic(Sample sample, NewtonFactors<S> factors) {
    const S s0 = toSum<S>(sample(0)), s1 = toSum<S>(sample(1)), s2 = toSum<S>(sample(2)), s3 = toSum<S>(sample(3));
    const S d1 = s1 - s0, d2 = (s2 - s1) - d1, d3 = (s3 - d2) + ((s1 - s2) - s2);
    return (s0 + factors.first * d1) + (factors.second * d2 + factors.third * d3);
}

template <class Sample, class Value>
[[gnu::always_inline]] inline auto newtonCubic(Sample sample, Value fraction) {
    return newtonCubic(sample, newtonFactors(toSum<SumOf<Value>>(fraction)));
}

// Weighs n values side by side: vectors, floats or doubles. sample(k, i) is value i of tap k, weight(k, i) its weight.
template <Order order, int n, class Sample, class Weight>
[[gnu::always_inline]] inline auto weigh(Sample sample, Weight weight, ptrdiff_t taps) {
    using Value = decltype(sample(0, 0));
    using Exact = decltype(widen(Value()));
    struct {
        std::conditional_t<order == Order::exact, Exact,
                           std::conditional_t<order == Order::newton, SumOf<Value>, Value>>
            v[n];
    } sum;
    const auto product = [&](ptrdiff_t k, int i) { return sample(k, i) * repeat<Value>(weight(k, i)); };
    const auto exact = [&](ptrdiff_t k, int i) { return widen(sample(k, i)) * repeat<Exact>(widen(weight(k, i))); };
    const auto add = [&](ptrdiff_t k, int i, Value v) {
        return multiplyAdd(sample(k, i), repeat<Value>(weight(k, i)), v);
    };
    const auto pair = [&](ptrdiff_t k, int i) { return add(k, i, product(k + 1, i)); };
    if constexpr (order == Order::newton) {
        for (int i = 0; i < n; i++)
            sum.v[i] = newtonCubic([&](int k) { return sample(k, i); }, repeat<Value>(weight(0, i)));
    } else if constexpr (order == Order::cubic) {
        for (int i = 0; i < n; i++) sum.v[i] = pair(0, i) + pair(2, i);
    } else if constexpr (order == Order::fused) {
        for (int i = 0; i < n; i++) sum.v[i] = pair(0, i);
        if (taps > 2)
            for (int i = 0; i < n; i++) sum.v[i] = add(2, i, sum.v[i]);
        ptrdiff_t k = 3;
        for (; k + 1 < taps; k += 2)
            for (int i = 0; i < n; i++) sum.v[i] = sum.v[i] + pair(k, i);
        if (k < taps)
            for (int i = 0; i < n; i++) sum.v[i] = sum.v[i] + product(k, i);
    } else if constexpr (order == Order::plain) {
        for (int i = 0; i < n; i++) sum.v[i] = product(0, i);
        for (ptrdiff_t k = 1; k < taps; k++)
            for (int i = 0; i < n; i++) sum.v[i] = sum.v[i] + product(k, i);
    } else {
        for (auto &v : sum.v) v = {};
        for (ptrdiff_t k = 0; k < taps; k++)
            for (int i = 0; i < n; i++)
                if constexpr (order == Order::exact)
                    sum.v[i] = sum.v[i] + exact(k, i);
                else
                    sum.v[i] = toSum<Value>(widen(sum.v[i]) + exact(k, i));
    }
    return sum;
}

// Samples from .. to - 1 of a destination row. The filtered rows have room for seven samples more.
template <Order order, class Rounding, class T>
[[gnu::noinline]] void combineRows(const float *const *__restrict rows, const float *__restrict weights, int taps,
                                   ptrdiff_t from, ptrdiff_t to, T *__restrict dst) {
    constexpr int n = KRO_SIMD ? 4 : 1;
    ptrdiff_t i = from;
    const auto sample = [&](ptrdiff_t k, int part) { return load<Float8>(rows[k] + i + 8 * part); };
    const auto weight = [&](ptrdiff_t k, int) { return weights[k]; };
    decltype(Rounding::round(Sum8())) rounded[n];
    for (; i + 8 * n <= to; i += 8 * n) {
        const auto sum = weigh<order, n>(sample, weight, taps);
        for (int part = 0; part < n; part++) rounded[part] = Rounding::round(sum.v[part]);
        storeSamples<n>(dst + i, rounded);
    }
    for (; i < to; i += 8)
        storeFirst(dst + i, Rounding::round(weigh<order, 1>(sample, weight, taps).v[0]), least<ptrdiff_t>(8, to - i));
}

}  // namespace kro::KRO_VARIANT::resize

// The arithmetic of the methods, a pair of functions each: HorzRowKernel makes a value of a filtered row from the
// pixels around a column, VertRowKernel a sample of the result from the same place of the filtered rows. sample(k) and
// weight(k) read what belongs to tap k. Orders and roundings differ between variants, and so do results to the last
// bit.
#pragma once

#include "image/resize/separable.h"

namespace kro::KRO_VARIANT::resize {

// Whole numbers: weights of 14 bits, of both pixels along a row and of the second row across.
struct LinearQ14 {
    static constexpr int taps = 2, columnWeights = 2, rowWeights = 1;
    static constexpr int weightBits = 14, one = 1 << weightBits;

    template <class T>
    using Weight = int16_t;
    template <class T>  // bytes keep six bits of the fraction between the passes
    using Value = std::conditional_t<sizeof(T) == 1, int16_t, T>;
    template <class T>
    static constexpr int fractionBits = sizeof(T) == 1 ? 6 : 0;

    template <class T, int C, class Sample, class W>
    static Value<T> HorzRowKernel(Sample sample, W weight) {
        return shifted<Value<T>, weightBits - fractionBits<T>>(sample(0) * weight(0) + sample(1) * weight(1));
    }
    template <class T, class L, class Sample, class W>
    static T VertRowKernel(Sample sample, W weight) {
        return shifted<T, weightBits + fractionBits<T>>(sample(0) * (one - weight(0)) + sample(1) * weight(0));
    }

    static int32_t between(int32_t a, int32_t b, int32_t weight) {
        return shifted<int32_t, weightBits>(a * (one - weight) + b * weight);
    }

  private:
    template <class T, int bits>
    static T shifted(int32_t sum) {
        return static_cast<T>((sum + (1 << (bits - 1))) >> bits);
    }
};

// What the others have in common: filtered rows and weights are floats, for samples of 64 bits doubles.
struct FloatRows {
    template <class T>
    using Value = std::conditional_t<sizeof(T) == 8, double, float>;
    template <class T>
    using Weight = Value<T>;
};

template <class L>
constexpr bool kKeepsSample = L::channels < L::pixelStride;

struct LinearFloat : FloatRows {
    static constexpr int taps = 2, columnWeights = 1, rowWeights = 1;

    // a + (b - a) * fraction
    template <class V, bool fuses = true>
    static SumOf<V> between(V a, V b, V fraction) {
        const SumOf<V> from = a, way = b - from;
        return fuses ? multiplyAdd<SumOf<V>>(way, fraction, from) : way * fraction + from;
    }
    // a * (1 - fraction) + b * fraction
    template <class V, bool fuses = true>
    static SumOf<V> blend(V a, V b, V fraction) {
        const SumOf<V> second = b * static_cast<SumOf<V>>(fraction), rest = 1 - static_cast<SumOf<V>>(fraction);
        return fuses ? multiplyAdd<SumOf<V>>(a, rest, second) : a * rest + second;
    }

    template <class T, int C, class Sample, class W>
    static Value<T> HorzRowKernel(Sample sample, W weight) {
        return static_cast<Value<T>>(between(sample(0), sample(1), weight(0)));
    }
    template <class T, class L, class Sample, class W>
    static T VertRowKernel(Sample sample, W weight) {
        using Rounding = std::conditional_t<std::is_same_v<T, uint16_t> && kVariant >= 4, CutOff, HalfUpSingle>;
        const Value<T> a = sample(0), b = sample(1), fraction = weight(0);
        if constexpr (std::is_same_v<T, float> && kVariant >= 5 && !kKeepsSample<L>)
            return blend(a, b, fraction);
        else
            return Rounding::template toSample<T>(between(a, b, fraction));
    }
};

// Floats alone.
struct LinearBlend : FloatRows {
    static constexpr int taps = 2, columnWeights = 1, rowWeights = 1;

    template <class T, int C, class Sample, class W>
    static T HorzRowKernel(Sample sample, W weight) {
        return static_cast<T>(LinearFloat::between<T, (C != 1)>(sample(0), sample(1), weight(0)));
    }
    template <class T, class L, class Sample, class W>
    static T VertRowKernel(Sample sample, W weight) {
        return static_cast<T>(LinearFloat::blend<T, kKeepsSample<L>>(sample(0), sample(1), weight(0)));
    }
};

// The cubic through four samples, straight from the fraction.
struct CubicNewton : FloatRows {
    static constexpr int taps = 4, columnWeights = 1, rowWeights = 1;

    template <class T, int C, class Sample, class W>
    static float HorzRowKernel(Sample sample, W weight) {
        return static_cast<float>(newtonCubic(sample, weight(0)));
    }
    template <class T, class L, class Sample, class W>
    static T VertRowKernel(Sample sample, W weight) {
        NewtonFactors<Sum> factors = newtonFactors<Sum>(weight(0));
        if constexpr (kWide && (!std::is_same_v<T, float> || kKeepsSample<L>))
            factors = {single(factors.first), single(factors.second), single(factors.third)};
        return HalfUpSingle::toSample<T>(newtonCubic(sample, factors));
    }

  private:
    // Out of line, since g++ 12 drops such roundings where it vectorises them.
    [[gnu::noinline]] static float single(double v) { return static_cast<float>(v); }
};

// Weighted sums of K taps. HorzRowKernel takes eight columns at once, too.
template <int K, Order innerOrder, class InnerRounding>
struct WeightedTaps : FloatRows {
    static constexpr int taps = K, columnWeights = K, rowWeights = K;
    static constexpr Order order = kWide ? Order::exact : innerOrder;
    using Rounding = std::conditional_t<kWide, HalfUp, InnerRounding>;

    template <class T, int C, class Sample, class W>
    [[gnu::always_inline]] static auto HorzRowKernel(Sample sample, W weight) {
        using V = decltype(sample(0));
        const auto product = [&](int k) { return toSum<SumOf<V>>(sample(k)) * toSum<SumOf<V>>(weight(k)); };
        if constexpr (kWide) {
            auto sum = product(0);
            for (int k = 1; k < K; k++) sum = sum + product(k);
            return toSum<V>(sum);
        } else if constexpr (K == 6 && C == 1) {
            return ((product(0) + product(2)) + product(4)) + ((product(1) + product(3)) + product(5));
        } else if constexpr (K == 6) {
            return ((product(0) + product(1)) + (product(2) + product(3))) + (product(4) + product(5));
        } else if constexpr (C == 1) {
            return (product(0) + product(1)) + (product(2) + product(3));
        } else {
            return multiplyAdd(sample(1), weight(1), product(2)) + multiplyAdd(sample(3), weight(3), product(0));
        }
    }
    template <class T, class L, class Sample, class W>
    static T VertRowKernel(Sample sample, W weight) {
        const auto sum = weigh<order, 1>([&](ptrdiff_t k, int) { return sample(k); },
                                         [&](ptrdiff_t k, int) { return weight(k); }, K);
        return Rounding::template toSample<T>(sum.v[0]);
    }
};
using Cubic = WeightedTaps<4, Order::cubic, HalfToEven>;
using Lanczos = WeightedTaps<6, Order::plain, HalfUpSingle>;

}  // namespace kro::KRO_VARIANT::resize

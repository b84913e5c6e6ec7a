// Arithmetic of all filters: how samples enter a sum, and how a sum becomes a sample.
#pragma once

#include "core/arithmetic.h"
#include "image/common/images.h"

namespace kro::KRO_VARIANT::filters {

using image::AC4;
using image::C1;
using image::C3;
using image::C4;
using image::Image;

// A float in a sum: every step is rounded to a float, on the x87 unit too, so that all variants agree.
struct Single {
    float value;
    explicit operator float() const { return value; }
};
inline Single operator+(Single a, Single b) { return {roundToType(a.value + b.value)}; }
inline Single operator-(Single a, Single b) { return {roundToType(a.value - b.value)}; }
inline Single operator*(float factor, Single a) { return {roundToType(factor * a.value)}; }

// Whole numbers of 32 bits add up modulo 2^32; sums of smaller ones fit an int.
template <class T>
using Term = std::conditional_t<std::is_floating_point_v<T>, Single, std::conditional_t<sizeof(T) == 4, uint32_t, int>>;

template <class T>
inline Term<T> sampleAt(const T *p) {
    if constexpr (std::is_floating_point_v<T>)
        return {load<T>(p)};
    else
        return static_cast<Term<T>>(load<T>(p));
}

// The nearest whole number to sum / divisor; of two, the even one.
template <int divisor, class Total>
inline Total divided(Total sum) {
    if constexpr (std::is_same_v<Total, Single>) {
        return 1.0f / divisor * sum;
    } else if constexpr (divisor % 2) {
        const int half = std::is_signed_v<Total> && sum < 0 ? -(divisor / 2) : divisor / 2;
        return static_cast<Total>(sum + half) / divisor;
    } else {
        constexpr int bits = __builtin_ctz(divisor);  // a shift rounds down, below 0 too
        return static_cast<Total>(sum + divisor / 2 - 1 + (sum >> bits & 1)) >> bits;
    }
}

// The nearest sample that T holds; floats as they are.
template <class T, class Total>
inline T toSample(Total sum) {
    if constexpr (std::is_same_v<Total, Single>)
        return sum.value;
    else
        return saturate<T>(sum);
}

// Whether sample i of a row is written.
template <class Layout>
constexpr bool isWritten(ptrdiff_t i) {
    return Layout::channels == Layout::pixelStride || i % Layout::pixelStride < Layout::channels;
}

}  // namespace kro::KRO_VARIANT::filters

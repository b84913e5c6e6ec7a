// Floating-point arithmetic where variants differ by contract: q0 adds up in double, q1 to q5 in float with every step
// rounded, q6 with fused multiply-adds.
#pragma once

#include <cmath>

#include "core/variant.h"

namespace kro::KRO_VARIANT {

constexpr bool kWide = kVariant == 0, kFused = kVariant == 6;

using Sum = std::conditional_t<kWide, double, float>;

// a * b + c
template <class F>
inline F multiplyAdd(F a, F b, F c) {
    if constexpr (kFused)
        return std::fma(a, b, c);
    else
        return a * b + c;
}

// The nearest whole number, ties to even, for |v| below a quarter of the whole numbers that the type holds.
inline int32_t roundNearest(float v) {
    constexpr float k = 0x1.8p23f;
    return static_cast<int32_t>(v + k - k);
}
inline int32_t roundNearest(double v) {
    constexpr double k = 0x1.8p52;
    return static_cast<int32_t>(v + k - k);
}

}  // namespace kro::KRO_VARIANT

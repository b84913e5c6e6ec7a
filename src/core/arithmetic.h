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

// v as its type holds it: the x87 unit keeps more bits until a value is stored.
template <class F>
inline F roundToType(F v) {
#ifndef __SSE2_MATH__
    asm("" : "+m"(v));
#endif
    return v;
}

// The nearest whole number, ties to even, for |v| below a quarter of the whole numbers that the type holds.
template <class F>
inline int32_t roundNearest(F v) {
#ifdef __SSE2_MATH__
    // Vectorises well. The last bit of the sum must stand for 1, which holds at one precision only: on the x87 unit,
    // the host decides on that.
    constexpr F k = std::is_same_v<F, float> ? 0x1.8p23 : 0x1.8p52;
    return static_cast<int32_t>(v + k - k);
#else
    return static_cast<int32_t>(std::lrint(v));
#endif
}

}  // namespace kro::KRO_VARIANT

// Floating-point arithmetic where variants differ by contract: q0 adds up in double, q1 to q5 in float with every step
// rounded, q6 with fused multiply-adds.
#pragma once

#include <cmath>

#include "core/variant.h"

namespace kro::KRO_VARIANT {

constexpr bool kWide = kVariant == 0, kFused = KRO_AVX2;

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

// The nearest whole number, ties to even unless the caller has set another way to round.
inline int32_t roundNearest(float v) { return __builtin_irintf(v); }
inline int32_t roundNearest(double v) { return __builtin_irint(v); }

}  // namespace kro::KRO_VARIANT

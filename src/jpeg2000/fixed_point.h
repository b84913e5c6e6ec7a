// Fixed-point numbers, as the wavelets and the component transforms use them for their factors.
#pragma once

#include "core/variant.h"

namespace kro::KRO_VARIANT::jpeg2000 {

// A factor in units of 1 / 2^bits.
template <int bits>
constexpr int32_t fixedPoint(double factor) {
    const double units = factor * (1 << bits);
    return static_cast<int32_t>(units < 0 ? units - 0.5 : units + 0.5);
}

// A sum of products with factors in 1/16384, back to a whole number: the nearest, halves up.
constexpr int32_t round14(int32_t sum) { return (sum + (1 << 13)) >> 14; }

}  // namespace kro::KRO_VARIANT::jpeg2000

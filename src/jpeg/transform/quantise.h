// Single coefficients: quantisation by 1 / step, in units of 1 / 32768, and dequantisation by the step. Both saturate.
#pragma once

#include "core/variant.h"

namespace kro::KRO_VARIANT::jpeg {

// v / 2^shift, halves to the even neighbour.
template <class T>
inline int16_t shiftRounded(T v, int shift) {
    const T almostHalf = (T{1} << (shift - 1)) - 1;
    return saturate<int16_t>((v + almostHalf + (v >> shift & 1)) >> shift);
}

inline int16_t quantised(int16_t c, uint16_t reciprocal) { return shiftRounded<int32_t>(c * reciprocal, 15); }

inline int16_t dequantised(int16_t c, int16_t step) { return saturate<int16_t>(c * step); }

}  // namespace kro::KRO_VARIANT::jpeg

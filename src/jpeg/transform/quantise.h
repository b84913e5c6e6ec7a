// Single coefficients: quantisation by 32768 / step, dequantisation by the step.
#pragma once

#include "core/variant.h"

namespace kro::KRO_VARIANT::jpeg {

// c * reciprocal / 32768, halves to the even neighbour.
inline int16_t quantised(int16_t c, uint16_t reciprocal) {
    const int32_t p = c * reciprocal;
    return saturate<int16_t>((p + 16383 + (p >> 15 & 1)) >> 15);
}

inline int16_t dequantised(int16_t c, int16_t step) { return saturate<int16_t>(c * step); }

}  // namespace kro::KRO_VARIANT::jpeg

// The two choices of morphology.
#pragma once

#include "core/variant.h"

namespace kro::KRO_VARIANT::filters {

struct Largest {
    static uint8_t of(uint8_t a, uint8_t b) { return a > b ? a : b; }
};
struct Smallest {
    static uint8_t of(uint8_t a, uint8_t b) { return a < b ? a : b; }
};

}  // namespace kro::KRO_VARIANT::filters

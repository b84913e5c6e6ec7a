// How the deflate encoder writes bits.
#pragma once

#include "core/variant.h"

namespace kro::KRO_VARIANT::deflate {

// Collects bits, the first one lowest, and stores whole registers: up to 8 bytes behind the last one change too.
struct BitWriter {
    size_t bits;
    unsigned count;
    uint8_t *p;

    // Without a flush, 64-bit registers hold 56 bits more and others one code with its extra bits.
    void put(uint32_t value, int n) {
        if (sizeof bits < 8) flush();
        bits |= static_cast<size_t>(value) << count;
        count += n;
    }
    // Leaves less than a byte.
    void flush() {
        store(p, bits);
        p += count / 8;
        bits >>= count / 8 * 8;
        count %= 8;
    }
};

}  // namespace kro::KRO_VARIANT::deflate

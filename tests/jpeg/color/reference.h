// What the tests of the JPEG colour conversions share: arguments that fit every signature, and the rules as plain
// formulas over the sums of 1 << n pixels.
#pragma once

#include <algorithm>

#include "color/pixels.h"
#include "testing.h"

using namespace kro::common::color;  // pixel formats

struct Planes {
    uint8_t *p[4];

    operator uint8_t *() const { return p[0]; }
    operator uint16_t *() const { return reinterpret_cast<uint16_t *>(p[0]); }
    operator uint8_t * const *() const { return p; }
    operator const uint8_t * const *() const { return p; }
};

// Row steps, of one or of several planes.
struct Steps {
    int32_t s[4];

    operator int32_t() const { return s[0]; }
    operator const int32_t *() const { return s; }
};

using Formula = int (*)(int r, int g, int b);

struct ForwardRule {
    Formula y, cb, cr;
};

template <int shift, int r, int g, int b, int bias>
int linear(int red, int green, int blue) {
    return (r * red + g * green + b * blue + bias) >> shift;
}

// Weights of 16 and 14 bits; bias: of chroma.
template <int n, int bias>
constexpr ForwardRule rule16(Formula y = linear<16, 19595, 38470, 7471, 32768>) {
    return {y, linear<16 + n, -11059, -21709, 32768, bias>, linear<16 + n, 32768, -27439, -5329, bias>};
}
template <int n, int bias>
constexpr ForwardRule rule14(Formula y = linear<14, 4899, 9617, 1868, 8192>) {
    return {y, linear<14 + n, -2764, -5428, 8192, bias>, linear<14 + n, 8192, -6860, -1332, bias>};
}

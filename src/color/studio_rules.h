// The fixed-point rules between RGB and YCbCr of the studio range (ITU-R BT.601: black is 16, white 235). For the rest,
// ycbcr_rules.h tells what a rule has.
#pragma once

#include "color/ycbcr_rules.h"

namespace kro::KRO_VARIANT::color {

// The weights of Y add up to less than one here.
inline constexpr Weights kStudioWeights{16, 0, 0, 9699, 19071, 24117, 4653};

template <int n>
struct Studio : Linear<kStudioWeights, n, 0, 8192 << n> {
    static int y(const Pixel<int> &p) { return (16843 * p.r + 33030 * p.g + 6423 * p.b + 0x108000) >> 16; }
#if KRO_WORDS
    // The same in weights of 16 bits.
    static Words y(const Pixel<Words> &p) { return weigh(p.r, p.g + p.g, p.b, 16843, 16515, 6423, -32768, 16) + 17; }
#endif
};

// Each product is cut to 16 bits.
template <int n>
struct StudioTruncated {
    template <class T>
    static T y(const Pixel<T> &p) {
        const T g = (p.g << 7) + multiply<9>(p.g, -32506);  // 33030 / 512
        return (multiply<9>(p.r, 16844) + g + multiply<9>(p.b, 6424) + 2112) >> 7;
    }
    template <class T>
    static T cb(const Pixel<T> &s) {
        return chroma(s.b, s.r, 9699, s.g, 19071);
    }
    template <class T>
    static T cr(const Pixel<T> &s) {
        return chroma(s.r, s.g, 24117, s.b, 4653);
    }

  private:
    template <class T>
    static T chroma(T own, T a, int weightA, T b, int weightB) {
        const T sum = multiply<11>(own, 28770) - multiply<11>(a, weightA) - multiply<11>(b, weightB);
        return (sum + (1025 << (n + 2))) >> (n + 5);
    }
};

// In units of 1/16, rounded down or to nearest in the end.
template <int rounding>
struct StudioQ4 {
    static constexpr int kLevel = 0;

    template <class T>
    static Pixel<T> offsets(T cb, T cr) {
        cb = cb - 128, cr = cr - 128;
        return {multiply<9>(cr, 13074), 0 - multiply<9>(cb, 3211) - multiply<9>(cr, 6660), multiply<9>(cb, 16523), 0};
    }
    template <class T>
    static Pixel<T> pixel(T y, const Pixel<T> &t) {
        const T luma = multiply<9>(y - 16, 9535) + rounding;
        return {(luma + t.r) >> 4, (luma + t.g) >> 4, (luma + t.b) >> 4, t.k};
    }
};

using Fix4 = StudioQ4<0>;
using Fix4Rounded = StudioQ4<8>;

// In units of 1/65536. The biases are those of red, green and blue.
template <int weightY, int crR, int cbG, int crG, int cbB, int biasR, int biasG, int biasB>
struct StudioQ16 {
    static Pixel<int> offsets(int cb, int cr) {
        return {crR * cr + biasR, biasG - cbG * cb - crG * cr, cbB * cb + biasB, 0};
    }
    static Pixel<int> pixel(int y, const Pixel<int> &t) {
        y *= weightY;
        return {(y + t.r) >> 16, (y + t.g) >> 16, (y + t.b) >> 16, t.k};
    }
};

using Fix16 = StudioQ16<76284, 104595, 25690, 53281, 132186, -14608761, 8887730, -18140365>;
using Fix16Centred = StudioQ16<76284, 104595, 25690, 53281, 132186, -14608704, 8887744, -18140352>;
using Fix16Rounded = StudioQ16<76282, 104593, 25689, 53279, 132184, -14575648, 8920160, -18107296>;

}  // namespace kro::KRO_VARIANT::color

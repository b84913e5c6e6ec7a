// What the fixed-point rules between RGB and YCbCr have in common. The rules for a colour space compute the same
// conversion and differ by a unit or so. Which one holds where is part of each function's contract: so they stand
// beside the functions. T is int, for one sample, or Words.
//
// Rules to YCbCr have y(pixel), and cb(sum) and cr(sum) of the sum of 1 << n pixels. Rules from YCbCr have offsets(cb,
// cr), the chroma's share in each channel, and pixel(y, offsets), whose samples still lack kLevel. Chroma is taken as
// it is stored: centred on 128 in planes, on 0 in blocks.
#pragma once

#include "color/pixels.h"
#include "simd/words.h"

namespace kro::KRO_VARIANT::color {

// n of the rules, for chroma samples that stand for h x v pixels: 1, 2 or 4.
constexpr int sharingBits(int h, int v) { return h * v / 2; }

// In units of 2^-bits. The weights of Y add up to one and those of Cb and Cr to zero. So it is enough to weigh two
// differences of channels, with the weights given here, none of which needs more than 16 bits.
struct Weights {
    int bits, yR, yB, cbR, cbG, crG, crB;
};

inline constexpr Weights kWeights16{16, 19595, 7471, 11059, 21709, 27439, 5329};
inline constexpr Weights kWeights14{14, 4899, 1868, 2764, 5428, 6860, 1332};

// The roundings are added to the weighed sums; yLevel and cLevel are the values of black and of grey.
template <const Weights &w, int n, int yRounding, int cRounding, int yLevel = 0, int cLevel = 128>
struct Linear {
    static constexpr int kShift = w.bits + n, kBias = cLevel * (1 << kShift) + cRounding;

    template <class T>
    static T y(const Pixel<T> &p) {
        return p.g + weigh(p.r - p.g, p.b - p.g, w.yR, w.yB, yLevel * (1 << w.bits) + yRounding, w.bits);
    }
    template <class T>
    static T cb(const Pixel<T> &s) {
        return weigh(s.b - s.r, s.b - s.g, w.cbR, w.cbG, kBias, kShift);
    }
    template <class T>
    static T cr(const Pixel<T> &s) {
        return weigh(s.r - s.g, s.r - s.b, w.crG, w.crB, kBias, kShift);
    }
};

// Sums of 16 bits at the level of bytes.
struct AddToLuma {
    static constexpr int kLevel = 0;

    template <class T>
    static Pixel<T> pixel(T y, const Pixel<T> &t) {
        return {wrapped(y + t.r), wrapped(y + t.g), wrapped(y + t.b), t.k};
    }
};

}  // namespace kro::KRO_VARIANT::color

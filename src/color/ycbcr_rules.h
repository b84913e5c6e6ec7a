// The fixed-point rules between RGB and JPEG's YCbCr. All compute the same conversion and differ by one unit at most;
// which one holds where is part of each function's contract. T is int, for one sample, or Words.
//
// Rules to YCbCr have y(pixel), and cb(sum) and cr(sum) of the sum of 1 << n pixels. Rules from YCbCr have offsets(cb,
// cr), the chroma's share in each channel, and pixel(y, offsets), whose samples still lack kLevel. Chroma is taken as
// it is stored: centred on 128 in planes, on 0 in blocks.
#pragma once

#include "color/pixels.h"
#include "core/arithmetic.h"
#include "simd/words.h"

namespace kro::KRO_VARIANT::color {

// In units of 2^-bits. The weights of Y add up to one and those of Cb and Cr to zero. So it is enough to weigh two
// differences of channels, with the weights given here, none of which needs more than 16 bits.
struct Weights {
    int bits, yR, yB, cbR, cbG, crG, crB;
};

inline constexpr Weights kWeights16{16, 19595, 7471, 11059, 21709, 27439, 5329};
inline constexpr Weights kWeights15{15, 9798, 3736, 5529, 10855, 13720, 2664};
inline constexpr Weights kWeights14{14, 4899, 1868, 2764, 5428, 6860, 1332};
inline constexpr Weights kWeightsTail{14, 4899, 1868, 2765, 5427, 6860, 1332};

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

using Table = Linear<kWeights16, 0, 32768, 32767>;
using Quarter = Linear<kWeights16, 0, 32768, 16384>;
using Pair = Linear<kWeights16, 1, 32768, 65536>;
using PairEighth = Linear<kWeights16, 1, 32768, 16384>;
using Box = Linear<kWeights16, 2, 32768, 32768>;
using Q14 = Linear<kWeights14, 0, 8192, 8192>;
template <int n>
using Tail = Linear<kWeightsTail, n, 8192, n ? 8192 << n : 4096>;

template <int n>
using McuFloor = Linear<kWeights16, n, 0, 0, -128, 0>;
template <int n, int half = 8192>
using McuRound = Linear<kWeights14, n, 8192, half << n, -128, 0>;

// The weights of Y add up to 32769 here.
struct Q15 : Linear<kWeights15, 0, 0, 16384> {
    template <class T>
    static T y(const Pixel<T> &p) {
        return weigh(p.r, p.g, p.b, 9798, 19235, 3736, 16266, 15);
    }
    template <class T>
    static T cr(const Pixel<T> &s) {
        return weigh(s.r - s.g, s.r - s.b, 13720, 2664, kBias + 16, 15);
    }
};

// Each product is cut to 16 bits.
template <int n>
struct Truncated {
    template <class T>
    static T y(const Pixel<T> &p) {
        return (multiply<9>(p.r, 9798) + multiply<9>(p.g, 19234) + multiply<9>(p.b, 3736) + 32) >> 6;
    }
    template <class T>
    static T cb(const Pixel<T> &s) {
        return chroma(s.b, s.r, 2765, s.g, 5427);
    }
    template <class T>
    static T cr(const Pixel<T> &s) {
        return chroma(s.r, s.g, 6860, s.b, 1332);
    }

  private:
    template <class T>
    static T chroma(T own, T a, int weightA, T b, int weightB) {
        return ((own << (4 - n)) - multiply<9 + n>(a, weightA) - multiply<9 + n>(b, weightB) + 4112) >> 5;
    }
};

// Chroma from the difference to the rounded luma.
struct Difference : Table {
    template <class T>
    static T cb(const Pixel<T> &p) {
        return weigh(p.b - y(p), p.b, 18491, 0, 4210688, 15);
    }
    template <class T>
    static T cr(const Pixel<T> &p) {
        return weigh(p.r - y(p), p.r, 23373, 0, 4210688, 15);
    }
};

struct FloatLuma {
    static int y(const Pixel<int> &p) {
        const float rg = 0.299f * p.r + 0.587f * p.g;
        return roundNearest(rg + 0.114f * p.b);
    }
#if KRO_WORDS
    static Words y(const Pixel<Words> &p) {
        const auto half = [&](auto widen) {
            const auto weighed = [&](Words w, float weight) {
                return KRO_V(mul_ps)(KRO_V(cvtepi32_ps)(widen(w.v)), KRO_V(set1_ps)(weight));
            };
            const auto rg = KRO_V(add_ps)(weighed(p.r, 0.299f), weighed(p.g, 0.587f));
            return KRO_V(cvtps_epi32)(KRO_V(add_ps)(rg, weighed(p.b, 0.114f)));
        };
        return saturatedWords({half([](Vector v) { return KRO_V(unpacklo_epi16)(v, zeroVector()); }),
                               half([](Vector v) { return KRO_V(unpackhi_epi16)(v, zeroVector()); })});
    }
#endif
};

// Pixels that are YCbCr already, for blocks: only the chroma of neighbours is averaged.
template <int n>
struct Separate {
    template <class T>
    static T y(const Pixel<T> &p) {
        return p.r - 128;
    }
    template <class T>
    static T cb(const Pixel<T> &s) {
        return (s.g >> n) - 128;
    }
    template <class T>
    static T cr(const Pixel<T> &s) {
        return (s.b >> n) - 128;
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

struct ByTables : AddToLuma {
    static Pixel<int> offsets(int cb, int cr) {
        cb -= 128, cr -= 128;
        return {(91881 * cr + 32768) >> 16, (-46802 * cr - 22554 * cb + 32768) >> 16, (116130 * cb + 32768) >> 16, 0};
    }
};

struct DirectQ16 : AddToLuma {
    static Pixel<int> offsets(int cb, int cr) {
        cb -= 128, cr -= 128;
        return {(91880 * cr + 32760) >> 16, (-46801 * cr - 22553 * cb + 32816) >> 16, (116128 * cb + 32766) >> 16, 0};
    }
};

// Red and blue are (22970 cr + 8145) >> 14 and (29032 cb + 8302) >> 14 for every sample, in 16 bits.
struct DirectQ14 : AddToLuma {
    template <class T>
    static Pixel<T> offsets(T cb, T cr) {
        cb = cb - 128, cr = cr - 128;
        return {cr + ((multiply<8>(cr, 26344) + 127) >> 8), weigh(cb, cr, -5638, -11700, 8302, 14),
                cb + cb + ((multiply<8>(cb, -29888) + 253) >> 9), 0};
    }
};

// Blue is (29032 cb + 7535) >> 14, and green's share is shifted before it is subtracted.
struct PlanarQ14 : AddToLuma {
    template <class T>
    static Pixel<T> offsets(T cb, T cr) {
        cb = cb - 128, cr = cr - 128;
        return {cr + ((multiply<8>(cr, 26344) + 127) >> 8), 0 - weigh(cb, cr, 5638, 11700, 8082, 14),
                cb + cb + ((multiply<8>(cb, -29888) + 235) >> 9), 0};
    }
};

struct LaneQ4 : AddToLuma {
    template <class T>
    static Pixel<T> offsets(T cb, T cr) {
        return {(multiply<9>(cr, 11485) - 2863) >> 4, (2175 - multiply<9>(cb, 2819) - multiply<9>(cr, 5850)) >> 4,
                (multiply<9>(cb, 14516) - 3621) >> 4, 0};
    }
};

struct LaneQ5 : AddToLuma {
    template <class T>
    static Pixel<T> offsets(T cb, T cr) {
        return {(multiply<9>(cr, 22970) >> 5) - 179, ((multiply<9>(cr, -11700) + multiply<9>(cb, -5638)) >> 5) + 135,
                (multiply<9>(cb, 29032) >> 5) - 226, 0};
    }
};

// Rules for blocks, whose samples are centred on 0 and may be any 16-bit value.

// 1.402 cr, -0.34414 cb - 0.71414 cr and 1.772 cb in units of 1/65536, rounded down.
struct McuInverseFloor {
    static constexpr int kLevel = 128;

    template <class T>
    static Pixel<T> offsets(T cb, T cr) {
        return {wrapped(cr + multiply<16>(cr, 26345)), wrapped(weigh(cb, cr, -22554, 18734, 0, 16) - cr),
                wrapped(cb + cb + multiply<16>(cb, -14942)), 0};
    }
    template <class T>
    static Pixel<T> pixel(T y, const Pixel<T> &t) {
        return {addSaturated(y, t.r), addSaturated(y, t.g), addSaturated(y, t.b), t.k};
    }
};

// The same in units of 1/16384, rounded to nearest. Far outside the range of pictures it matters how offsets are
// brought to 16 bits, and on ties whether green's share is added or subtracted.
enum class End { kAdd, kSubtract, kWrap };

template <End end>
struct McuInverseRound : AddToLuma {
    template <class T>
    static Pixel<T> offsets(T cb, T cr) {
        const T r = multiplyRounded(cr, 13172), b = cb + multiplyRounded(cb, -7472) + 128;
        if constexpr (end == End::kWrap)
            return {wrapped(cr + r + 128), 0 - weighWrapped(cb, cr, 5638, 11700, -2088960, 14), wrapped(cb + b), 0};
        else
            return {addSaturated(addSaturated(cr, 128), r),
                    end == End::kAdd ? weigh(cb, cr, -5638, -11700, 2105344, 14)
                                     : 0 - weigh(cb, cr, 5638, 11700, -2088960, 14),
                    addSaturated(cb, b), 0};
    }
};

// Pixels that stay YCbCr.
struct McuJoined {
    static constexpr int kLevel = 128;

    template <class T>
    static Pixel<T> offsets(T cb, T cr) {
        return {0, cb, cr, 0};
    }
    template <class T>
    static Pixel<T> pixel(T y, const Pixel<T> &t) {
        return {y, t.g, t.b, t.k};
    }
};

}  // namespace kro::KRO_VARIANT::color

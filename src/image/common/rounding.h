// The ways from a sum to a sample, as parameters of the kernels. toSample() serves every type: whole numbers saturate,
// floats are stored as they are. round() makes whole numbers of eight sums. Three families have conversions of their
// own: filters, whose whole sums only saturate; division, which rounds as the caller's mode says; and linear resizing
// of bytes, in whole numbers.
#pragma once

#include "simd/floats.h"

namespace kro::KRO_VARIANT::image {

template <class T, class F>
constexpr F limited(F v) {
    constexpr F low = std::numeric_limits<T>::min(), high = std::numeric_limits<T>::max();
    return v > low ? v < high ? v : high : low;
}

struct CutOff {
    template <class T, class F>
    static T toSample(F v) {
        if constexpr (std::is_floating_point_v<T>)
            return static_cast<T>(v);
        else
            return static_cast<T>(static_cast<int32_t>(limited<T>(v)));
    }
};

struct HalfToEven {
    template <class T, class F>
    static T toSample(F v) {
        if constexpr (std::is_floating_point_v<T>)
            return static_cast<T>(v);
        else
            return static_cast<T>(roundNearest(limited<T>(v)));
    }
    static Int8 round(Float8 v) { return nearest(v); }
};

// Halves away from 0. The excess is for sums that fall just short of a half; below 0 it counts before the half.
template <class T, class F>
inline T awayFromZero(F v, F half, F excess = 0) {
    if constexpr (std::is_floating_point_v<T>)
        return static_cast<T>(v);
    else
        return CutOff::toSample<T>(std::is_signed_v<T> && v <= 0 ? v - excess - half : v + (half + excess));
}

struct HalfUp {  // in double
    template <class T>
    static T toSample(double v) {
        return awayFromZero<T>(v, 0.5, 1e-7);
    }
    template <class V>
    static Int8 round(V v) {
        return truncated(widen(v) + repeat(0.5000001));
    }
};

struct HalfUpSingle {  // in the type of the sum
    template <class T>
    static T toSample(float v) {
        return awayFromZero<T>(v, 0.50000012f);
    }
    template <class T>
    static T toSample(double v) {
        return HalfUp::toSample<T>(v);
    }
    static Int8 round(Float8 v) { return truncated(v + repeat(0.50000012f)); }
    static Int8 round(Double8 v) { return HalfUp::round(v); }
};

}  // namespace kro::KRO_VARIANT::image

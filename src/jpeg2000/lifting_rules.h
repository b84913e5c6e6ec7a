// The arithmetic of the wavelets' lifting steps. A step changes the sample x, which stands between l and r.
#pragma once

#include "core/arithmetic.h"
#include "jpeg2000/lifting.h"

namespace kro::KRO_VARIANT::jpeg2000 {

template <class T>
T unchanged(T v) {
    return v;
}

// 5/3. Sums of 16-bit samples are exact, those of 32-bit samples wrap.

// floor((l + r) / 2)
inline int16_t mean(int16_t l, int16_t r) { return (l & r) + ((l ^ r) >> 1); }
inline int32_t mean(int32_t l, int32_t r) { return static_cast<int32_t>(uint32_t(l) + uint32_t(r)) >> 1; }

// floor((l + r + 2) / 4)
inline int16_t quarter(int16_t l, int16_t r) {
    const int16_t half = mean(l, r);
    return (half >> 1) + (half & 1);
}
inline int32_t quarter(int32_t l, int32_t r) { return static_cast<int32_t>(uint32_t(l) + uint32_t(r) + 2) >> 2; }

template <class T>
struct Forward53 {
    static constexpr int kSteps = 2;
    static T step1(T x, T l, T r) { return uint32_t(x) - uint32_t(mean(l, r)); }
    static T step2(T x, T l, T r) { return uint32_t(x) + uint32_t(quarter(l, r)); }
    static constexpr auto finish = unchanged<T>;
};

template <class T>
struct Inverse53 {
    static constexpr int kSteps = 2;
    static T step1(T x, T l, T r) { return uint32_t(x) - uint32_t(quarter(l, r)); }
    static T step2(T x, T l, T r) { return uint32_t(x) + uint32_t(mean(l, r)); }
};

// 9/7 on float samples. The column steps of q6 fuse multiplication and addition, the row and column passes never do.

constexpr float kAlpha = -1.5861343f, kBeta = -0.052980117f, kGamma = 0.8829111f, kDelta = 0.44350687f;
constexpr float kK = 1.2301741f, kInvK = 0.8128931f, kDeltaByK = 0.36052364f;

template <bool kFuse>
struct Float97 {
    // c * (l + r) + k * x
    static float lift(Sum c, float l, float r, Sum k, float x) { return madd(k, x, c * (Sum(l) + r)); }
    static float lift(Sum c, float l, float r, float x) { return madd(c, Sum(l) + r, x); }

  private:
    static float madd(Sum a, Sum b, Sum c) {
        if constexpr (kFuse)
            return multiplyAdd(a, b, c);
        else
            return a * b + c;
    }
};

template <bool kFuse>
struct ForwardFloat97 : Float97<kFuse> {
    static constexpr int kSteps = 5;
    using Float97<kFuse>::lift;
    static float step1(float x, float l, float r) { return lift(kAlpha, l, r, x); }
    static float step2(float x, float l, float r) { return lift(kBeta, l, r, x); }
    static float step3(float x, float l, float r) { return lift(kGamma, l, r, x); }
    static float step4(float x, float l, float r) { return lift(kDelta, l, r, x) * kInvK; }
    static float finish(float x) { return x * kK; }
};

template <bool kFuse>
struct InverseFloat97 : Float97<kFuse> {
    static constexpr int kSteps = 4;
    using Float97<kFuse>::lift;
    static float step1(float x, float l, float r) { return lift(-kDeltaByK, l, r, kK, x); }
    static float step2(float x, float l, float r) { return lift(-kGamma, l, r, kInvK, x); }
    static float step3(float x, float l, float r) { return lift(-kBeta, l, r, x); }
    static float step4(float x, float l, float r) { return lift(-kAlpha, l, r, x); }
};

// 9/7 on integers, with constants in 1/65536. 16-bit results saturate, 32-bit sums and results wrap.

inline int32_t sum(int16_t l, int16_t r) { return l + r; }
inline int32_t sum(int32_t l, int32_t r) { return uint32_t(l) + uint32_t(r); }

template <class T>
inline T fit(uint32_t v) {
    if constexpr (sizeof(T) == 2)
        return saturate<T>(static_cast<int32_t>(v));
    else
        return v;
}

// The low 32 bits of (k * x + c * s + 32768) >> 16, without 64-bit products: the factors and x and s are taken apart
// into whole multiples of 65536 and the rest.
template <int32_t k, int32_t c>
inline uint32_t weigh(int32_t x, int32_t s) {
    constexpr int32_t wholeK = (k + 32768) >> 16, restK = k - wholeK * 65536;
    constexpr int32_t wholeC = (c + 32768) >> 16, restC = c - wholeC * 65536;
    const int32_t low = restK * (x & 0xFFFF) + restC * (s & 0xFFFF) + 32768;
    return uint32_t(wholeK) * x + uint32_t(wholeC) * s + uint32_t(restK) * (x >> 16) + uint32_t(restC) * (s >> 16) +
           (low >> 16);
}
template <int32_t c>
inline uint32_t weigh(int32_t s) {
    return weigh<0, c>(0, s);
}

template <class T>
struct ForwardFixed97 {
    static constexpr int kSteps = 5;
    static T step1(T x, T l, T r) { return fit<T>(x + weigh<-103949>(sum(l, r))); }
    static T step2(T x, T l, T r) { return fit<T>(x + weigh<-3472>(sum(l, r))); }
    static T step3(T x, T l, T r) { return fit<T>(x + weigh<57862>(sum(l, r))); }
    static T step4(T x, T l, T r) { return fit<T>(weigh<53274, 23627>(x, sum(l, r))); }
    static T finish(T x) { return fit<T>(weigh<80621>(x)); }
};

// At the end of a row the last step rounds twice.
template <class T>
struct ForwardFixed97Tail : ForwardFixed97<T> {
    static T step4(T x, T l, T r) { return fit<T>(weigh<53274>(fit<T>(x + weigh<29066>(sum(l, r))))); }
};

template <class T>
struct InverseFixed97 {
    static constexpr int kSteps = 4;
    static T step1(T x, T l, T r) { return fit<T>(weigh<80621, -23627>(x, sum(l, r))); }
    static T step2(T x, T l, T r) { return fit<T>(weigh<53274, -57862>(x, sum(l, r))); }
    static T step3(T x, T l, T r) { return fit<T>(x - weigh<-3472>(sum(l, r))); }
    static T step4(T x, T l, T r) { return fit<T>(x - weigh<-103949>(sum(l, r))); }
};

// 9/7 on lanes of 16 bits: q1 to q6 compute most 16-bit samples so. Every sum saturates and every product is rounded by
// itself, differently in q1.

#if KRO_SIMD

inline Lanes operator+(Lanes a, Lanes b) { return {_mm_adds_epi16(a.v, b.v)}; }
inline Lanes operator-(Lanes a, Lanes b) { return {_mm_subs_epi16(a.v, b.v)}; }

// v * c / 2^q, for q from 14 to 16.
template <int q, int c>
inline Lanes times(Lanes v) {
    if constexpr (q == 14) v = v + v;
#ifdef __SSSE3__
    return {_mm_mulhrs_epi16(v.v, _mm_set1_epi16(q == 16 ? c >> 1 : c))};
#else
    if constexpr (q < 16) v = v + v;
    const __m128i factor = _mm_set1_epi16(c);
    return {_mm_add_epi16(_mm_mulhi_epi16(v.v, factor), _mm_srli_epi16(_mm_mullo_epi16(v.v, factor), 15))};
#endif
}

// v * delta / K, which q2 to q6 round up from three quarters on, but for one step.
inline Lanes timesDeltaByK(Lanes v) {
#ifdef __SSSE3__
    return {_mm_srai_epi16(times<15, 23627>(v).v, 1)};
#else
    return times<16, 23627>(v);
#endif
}

struct ForwardLanes97 {
    static constexpr int kSteps = 5;
    static Lanes step1(Lanes x, Lanes l, Lanes r) { return x + times<14, -25987>(l + r); }
    static Lanes step2(Lanes x, Lanes l, Lanes r) { return x + times<16, -3472>(l + r); }
    static Lanes step3(Lanes x, Lanes l, Lanes r) { return x + times<15, 28931>(l + r); }
    static Lanes step4(Lanes x, Lanes l, Lanes r) { return times<15, 26637>(x) + timesDeltaByK(l + r); }
    static Lanes finish(Lanes x) { return times<14, 20155>(x); }
};

struct InverseLanes97 {
    static constexpr int kSteps = 4;
    static Lanes step1(Lanes x, Lanes l, Lanes r) { return times<14, 20155>(x) - timesDeltaByK(l + r); }
    static Lanes step2(Lanes x, Lanes l, Lanes r) { return times<15, 26637>(x) - times<15, 28931>(l + r); }
    static Lanes step3(Lanes x, Lanes l, Lanes r) { return x + times<16, 3472>(l + r); }
    static Lanes step4(Lanes x, Lanes l, Lanes r) { return x + times<14, 25987>(l + r); }
};

// The row passes differ from the column steps in their first step.
struct ForwardRowLanes97 : ForwardLanes97 {
#ifndef __SSSE3__
    static int16_t step1(int16_t x, int16_t l, int16_t r) {
        const int64_t product = std::clamp<int64_t>(int64_t{-103949} * (l + r), INT32_MIN, INT32_MAX - 32768);
        return saturate<int32_t>(product + 32768 + int64_t{65536} * x) >> 16;
    }
#endif
};

struct InverseRowLanes97 : InverseLanes97 {
    static Lanes step1(Lanes x, Lanes l, Lanes r) { return times<14, 20155>(x) - times<16, 23627>(l + r); }
};

#endif

// 9/7 on whole tiles: 16-bit samples with constants in 1/16384, where everything wraps, and 32-bit samples in floating
// point, truncated at the end.

template <int32_t c>
inline int32_t times14(int32_t v) {
    return (c * v + 8192) >> 14;
}

struct ForwardTileShort97 {
    using T = int16_t;
    static constexpr int kSteps = 5;
    static T step1(T x, T l, T r) { return x + times14<-25987>(l + r); }
    static T step2(T x, T l, T r) { return x + times14<-868>(l + r); }
    static T step3(T x, T l, T r) { return x + times14<14466>(l + r); }
    static T step4(T x, T l, T r) { return times14<13318>(static_cast<T>(x + times14<7266>(l + r))); }
    static T finish(T x) { return times14<20155>(x); }
};

struct InverseTileShort97 {
    using T = int16_t;
    static constexpr int kSteps = 4;
    static T step1(T x, T l, T r) { return times14<20155>(x) - times14<7266>(times14<13318>(l) + times14<13318>(r)); }
    static T step2(T x, T l, T r) { return times14<13318>(x) - times14<14466>(l + r); }
    static T step3(T x, T l, T r) { return x - times14<-868>(l + r); }
    static T step4(T x, T l, T r) { return x - times14<-25987>(l + r); }
};

inline int32_t truncate(float v) {
    return v >= 2147483648.f ? INT32_MAX : v < -2147483648.f ? INT32_MIN : static_cast<int32_t>(v);
}

struct ForwardTileLong97 {
    static constexpr int kSteps = 5;
    static float step1(int32_t x, int32_t l, int32_t r) { return multiplyAdd<float>(kAlpha, sum(l, r), x); }
    static float step2(int32_t x, float l, float r) { return multiplyAdd<float>(kBeta, l + r, x); }
    static float step3(float x, float l, float r) { return multiplyAdd(kGamma, l + r, x); }
    static int32_t step4(float x, float l, float r) { return truncate(kInvK * multiplyAdd(kDelta, l + r, x)); }
    static int32_t finish(float x) { return truncate(kK * x); }
};

struct InverseTileLong97 {
    static constexpr int kSteps = 5;
    static float step1(int32_t x, int32_t l, int32_t r) { return multiplyAdd(-kDelta, kInvK * l + kInvK * r, kK * x); }
    static float step2(int32_t x, float l, float r) { return multiplyAdd(-kGamma, l + r, kInvK * x); }
    static float step3(float x, float l, float r) { return multiplyAdd(-kBeta, l + r, x); }
    static int32_t step4(float x, float l, float r) { return truncate(multiplyAdd(-kAlpha, l + r, x)); }
    static int32_t finish(float x) { return truncate(x); }
};

}  // namespace kro::KRO_VARIANT::jpeg2000

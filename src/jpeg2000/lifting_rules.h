// The arithmetic of the wavelets' lifting steps. A step changes the sample x, which stands between l and r. lifting.h
// says which steps a rule has.
#pragma once

#include "core/arithmetic.h"
#include "jpeg2000/fixed_point.h"
#include "jpeg2000/lifting.h"

namespace kro::KRO_VARIANT::jpeg2000 {

// For rules that have nothing to finish.
template <class T>
struct Unfinished {
    static constexpr bool kFinishes = false;
    static T finish(T x) { return x; }
};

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
struct Forward53 : Unfinished<T> {
    static constexpr int kSteps = 2;
    static T step1(T x, T l, T r) { return uint32_t(x) - uint32_t(mean(l, r)); }
    static T lastStep(T x, T l, T r) { return uint32_t(x) + uint32_t(quarter(l, r)); }
};

template <class T>
struct Inverse53 : Unfinished<T> {
    static constexpr int kSteps = 2;
    static T step1(T x, T l, T r) { return uint32_t(x) - uint32_t(quarter(l, r)); }
    static T lastStep(T x, T l, T r) { return uint32_t(x) + uint32_t(mean(l, r)); }
};

// The factors of the 9/7 (T.800, table F.4). The inverse first scales the low samples by K and the high ones by 1 / K,
// which its rules put into the steps delta and gamma.
struct Factors97 {
    static constexpr double kAlpha = -1.586134342059924, kBeta = -0.052980118572961, kGamma = 0.882911075530934;
    static constexpr double kDelta = 0.443506852043971, kK = 1.230174104914001;
};

struct D97LiftingConstants {
    using F = Factors97;
    static constexpr float kAlpha = F::kAlpha, kBeta = F::kBeta, kGamma = F::kGamma, kDelta = F::kDelta;
    static constexpr float kK = F::kK, kInvK = 1 / F::kK, kDeltaByK = F::kDelta / F::kK;
};

template <int bits>
struct FixedPoint97 {
    using F = Factors97;
    static constexpr int32_t kAlpha = fixedPoint<bits>(F::kAlpha), kBeta = fixedPoint<bits>(F::kBeta);
    static constexpr int32_t kGamma = fixedPoint<bits>(F::kGamma), kDelta = fixedPoint<bits>(F::kDelta);
    static constexpr int32_t kK = fixedPoint<bits>(F::kK), kInvK = fixedPoint<bits>(1 / F::kK);
    static constexpr int32_t kDeltaByK = fixedPoint<bits>(F::kDelta / F::kK);
};
using D97FixedLiftingConstants = FixedPoint97<16>;

// For 16-bit lanes, each in the smallest unit that leaves its factor within 16 bits.
struct D97Fixed16LiftingConstants {
    static constexpr int32_t kAlpha14 = FixedPoint97<14>::kAlpha, kK14 = FixedPoint97<14>::kK;
    static constexpr int32_t kGamma15 = FixedPoint97<15>::kGamma, kInvK15 = FixedPoint97<15>::kInvK;
    static constexpr int32_t kBeta16 = FixedPoint97<16>::kBeta, kDeltaByK16 = FixedPoint97<16>::kDeltaByK;
};

// 9/7 on float samples. The column steps of q6 fuse multiplication and addition, the row and column passes only do near
// the ends of a line (line_ends.h).

template <bool kFuse>
struct Float97 {
    // x + factor * (l + r)
    static float lift(Sum x, Sum factor, Sum l, Sum r) { return add(x, factor, l + r); }
    // scale * x + factor * (l + r)
    static float scaleAndLift(Sum scale, Sum x, Sum factor, Sum l, Sum r) { return add(factor * (l + r), scale, x); }

  private:
    // sum + a * b
    static Sum add(Sum sum, Sum a, Sum b) {
        if constexpr (kFuse)
            return multiplyAdd(a, b, sum);
        else
            return sum + a * b;
    }
};

template <bool kFuse>
struct ForwardFloat97 : Float97<kFuse> {
    static constexpr int kSteps = 4;
    static constexpr bool kFinishes = true;
    using F = Float97<kFuse>;
    using C = D97LiftingConstants;
    static float step1(float x, float l, float r) { return F::lift(x, C::kAlpha, l, r); }
    static float step2(float x, float l, float r) { return F::lift(x, C::kBeta, l, r); }
    static float step3(float x, float l, float r) { return F::lift(x, C::kGamma, l, r); }
    static float step4(float x, float l, float r) { return F::lift(x, C::kDelta, l, r); }
    static float scale(float x) { return x * C::kInvK; }
    static float lastStep(float x, float l, float r) { return scale(step4(x, l, r)); }
    static float finish(float x) { return x * C::kK; }
};

template <bool kFuse>
struct InverseFloat97 : Unfinished<float> {
    static constexpr int kSteps = 4;
    using F = Float97<kFuse>;
    using C = D97LiftingConstants;
    static float step1(float x, float l, float r) { return F::scaleAndLift(C::kK, x, -C::kDeltaByK, l, r); }
    static float step2(float x, float l, float r) { return F::scaleAndLift(C::kInvK, x, -C::kGamma, l, r); }
    static float step3(float x, float l, float r) { return F::lift(x, -C::kBeta, l, r); }
    static float lastStep(float x, float l, float r) { return F::lift(x, -C::kAlpha, l, r); }
};

// 9/7 on integers. 16-bit results saturate, 32-bit sums and results wrap.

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
inline uint32_t sumOfProducts(int32_t x, int32_t s) {
    constexpr int32_t wholeK = (k + 32768) >> 16, restK = k - wholeK * 65536;
    constexpr int32_t wholeC = (c + 32768) >> 16, restC = c - wholeC * 65536;
    const int32_t low = restK * (x & 0xFFFF) + restC * (s & 0xFFFF) + 32768;
    return uint32_t(wholeK) * x + uint32_t(wholeC) * s + uint32_t(restK) * (x >> 16) + uint32_t(restC) * (s >> 16) +
           (low >> 16);
}
template <int32_t c>
inline uint32_t product(int32_t s) {
    return sumOfProducts<0, c>(0, s);
}

template <class T>
struct ForwardFixed97 {
    static constexpr int kSteps = 4;
    static constexpr bool kFinishes = true;
    using C = D97FixedLiftingConstants;
    static T step1(T x, T l, T r) { return fit<T>(x + product<C::kAlpha>(sum(l, r))); }
    static T step2(T x, T l, T r) { return fit<T>(x + product<C::kBeta>(sum(l, r))); }
    static T step3(T x, T l, T r) { return fit<T>(x + product<C::kGamma>(sum(l, r))); }
    static T lastStep(T x, T l, T r) { return fit<T>(sumOfProducts<C::kInvK, C::kDeltaByK>(x, sum(l, r))); }
    static T finish(T x) { return fit<T>(product<C::kK>(x)); }
};

// At the end of a row the last step rounds twice.
template <class T>
struct ForwardFixed97Tail : ForwardFixed97<T> {
    using C = D97FixedLiftingConstants;
    static T lastStep(T x, T l, T r) { return fit<T>(product<C::kInvK>(fit<T>(x + product<C::kDelta>(sum(l, r))))); }
};

template <class T>
struct InverseFixed97 : Unfinished<T> {
    static constexpr int kSteps = 4;
    using C = D97FixedLiftingConstants;
    static T step1(T x, T l, T r) { return fit<T>(sumOfProducts<C::kK, -C::kDeltaByK>(x, sum(l, r))); }
    static T step2(T x, T l, T r) { return fit<T>(sumOfProducts<C::kInvK, -C::kGamma>(x, sum(l, r))); }
    static T step3(T x, T l, T r) { return fit<T>(x - product<C::kBeta>(sum(l, r))); }
    static T lastStep(T x, T l, T r) { return fit<T>(x - product<C::kAlpha>(sum(l, r))); }
};

// The same with sums that don't wrap, for a few samples near the ends of a row.
struct InverseFixed97Ends : Unfinished<int32_t> {
    static constexpr int kSteps = 4;
    using C = D97FixedLiftingConstants;
    static int32_t step1(int32_t x, int32_t l, int32_t r) { return lift(C::kK, x, -C::kDeltaByK, l, r); }
    static int32_t step2(int32_t x, int32_t l, int32_t r) { return lift(C::kInvK, x, -C::kGamma, l, r); }
    static int32_t step3(int32_t x, int32_t l, int32_t r) { return uint32_t(x) - uint32_t(lift(0, 0, C::kBeta, l, r)); }
    static constexpr auto lastStep = InverseFixed97<int32_t>::lastStep;

  private:
    static int32_t lift(int64_t scale, int32_t x, int64_t factor, int64_t l, int64_t r) {
        return static_cast<int32_t>((scale * x + factor * (l + r) + 32768) >> 16);
    }
};

// 9/7 on lanes of 16 bits: q1 to q6 compute most 16-bit samples so. Every sum saturates and every product is rounded by
// itself, differently in q1.

#if KRO_SIMD

inline Lanes operator+(Lanes a, Lanes b) { return {_mm_adds_epi16(a.v, b.v)}; }
inline Lanes operator-(Lanes a, Lanes b) { return {_mm_subs_epi16(a.v, b.v)}; }

// v * factor, which is in units of 1 / 2^bits, for 14 to 16 bits.
template <int bits, int factor>
inline Lanes times(Lanes v) {
    if constexpr (bits == 14) v = v + v;
#if KRO_WORDS
    return {_mm_mulhrs_epi16(v.v, _mm_set1_epi16(bits == 16 ? factor >> 1 : factor))};
#else
    if constexpr (bits < 16) v = v + v;
    const __m128i factors = _mm_set1_epi16(factor);
    return {_mm_add_epi16(_mm_mulhi_epi16(v.v, factors), _mm_srli_epi16(_mm_mullo_epi16(v.v, factors), 15))};
#endif
}

// v * delta / K, which q2 to q6 round up from three quarters on, but for one step.
inline Lanes timesDeltaByK(Lanes v) {
    constexpr int factor = D97Fixed16LiftingConstants::kDeltaByK16;
#if KRO_WORDS
    return {_mm_srai_epi16(times<15, factor>(v).v, 1)};
#else
    return times<16, factor>(v);
#endif
}

struct ForwardLanes97 {
    static constexpr int kSteps = 4;
    static constexpr bool kFinishes = true;
    using C = D97Fixed16LiftingConstants;
    static Lanes step1(Lanes x, Lanes l, Lanes r) { return x + times<14, C::kAlpha14>(l + r); }
    static Lanes step2(Lanes x, Lanes l, Lanes r) { return x + times<16, C::kBeta16>(l + r); }
    static Lanes step3(Lanes x, Lanes l, Lanes r) { return x + times<15, C::kGamma15>(l + r); }
    static Lanes lastStep(Lanes x, Lanes l, Lanes r) { return times<15, C::kInvK15>(x) + timesDeltaByK(l + r); }
    static Lanes finish(Lanes x) { return times<14, C::kK14>(x); }
};

struct InverseLanes97 : Unfinished<Lanes> {
    static constexpr int kSteps = 4;
    using C = D97Fixed16LiftingConstants;
    static Lanes step1(Lanes x, Lanes l, Lanes r) { return times<14, C::kK14>(x) - timesDeltaByK(l + r); }
    static Lanes step2(Lanes x, Lanes l, Lanes r) { return times<15, C::kInvK15>(x) - times<15, C::kGamma15>(l + r); }
    static Lanes step3(Lanes x, Lanes l, Lanes r) { return x + times<16, -C::kBeta16>(l + r); }
    static Lanes lastStep(Lanes x, Lanes l, Lanes r) { return x + times<14, -C::kAlpha14>(l + r); }
};

// The row passes differ from the column steps in their first step.
struct ForwardRowLanes97 : ForwardLanes97 {
#if !KRO_WORDS
    static int16_t step1(int16_t x, int16_t l, int16_t r) {
        const int64_t product = int64_t{D97FixedLiftingConstants::kAlpha} * (l + r);
        const int64_t rounded = std::clamp<int64_t>(product, INT32_MIN, INT32_MAX - 32768) + 32768;
        return saturate<int32_t>(rounded + int64_t{65536} * x) >> 16;
    }
#endif
};

struct InverseRowLanes97 : InverseLanes97 {
    static Lanes step1(Lanes x, Lanes l, Lanes r) { return times<14, C::kK14>(x) - times<16, C::kDeltaByK16>(l + r); }
};

#endif

// 9/7 on whole tiles: 16-bit samples with factors in 1/16384, where everything wraps, and 32-bit samples in floating
// point, truncated at the end.

struct ForwardTileShort97 {
    static constexpr int kSteps = 4;
    static constexpr bool kFinishes = true;
    using T = int16_t;
    using C = FixedPoint97<14>;
    static T step1(T x, T l, T r) { return x + round14(C::kAlpha * (l + r)); }
    static T step2(T x, T l, T r) { return x + round14(C::kBeta * (l + r)); }
    static T step3(T x, T l, T r) { return x + round14(C::kGamma * (l + r)); }
    static T lastStep(T x, T l, T r) { return round14(C::kInvK * static_cast<T>(x + round14(C::kDelta * (l + r)))); }
    static T finish(T x) { return round14(C::kK * x); }
};

struct InverseTileShort97 : Unfinished<int16_t> {
    static constexpr int kSteps = 4;
    using T = int16_t;
    using C = FixedPoint97<14>;
    static T step1(T x, T l, T r) {
        return round14(C::kK * x) - round14(C::kDelta * (round14(C::kInvK * l) + round14(C::kInvK * r)));
    }
    static T step2(T x, T l, T r) { return round14(C::kInvK * x) - round14(C::kGamma * (l + r)); }
    static T step3(T x, T l, T r) { return x - round14(C::kBeta * (l + r)); }
    static T lastStep(T x, T l, T r) { return x - round14(C::kAlpha * (l + r)); }
};

inline int32_t truncate(float v) {
    return v >= 2147483648.f ? INT32_MAX : v < -2147483648.f ? INT32_MIN : static_cast<int32_t>(v);
}

struct ForwardTileLong97 {
    static constexpr int kSteps = 4;
    static constexpr bool kFinishes = true;
    using C = D97LiftingConstants;
    static float step1(int32_t x, int32_t l, int32_t r) { return multiplyAdd<float>(C::kAlpha, sum(l, r), x); }
    static float step2(int32_t x, float l, float r) { return multiplyAdd<float>(C::kBeta, l + r, x); }
    static float step3(float x, float l, float r) { return multiplyAdd(C::kGamma, l + r, x); }
    static int32_t lastStep(float x, float l, float r) { return truncate(C::kInvK * multiplyAdd(C::kDelta, l + r, x)); }
    static int32_t finish(float x) { return truncate(C::kK * x); }
};

struct InverseTileLong97 {
    static constexpr int kSteps = 4;
    static constexpr bool kFinishes = true;
    using C = D97LiftingConstants;
    static float step1(int32_t x, int32_t l, int32_t r) {
        return multiplyAdd(-C::kDelta, multiplyAdd<float>(C::kInvK, r, C::kInvK * l), C::kK * x);
    }
    static float step2(int32_t x, float l, float r) { return multiplyAdd(-C::kGamma, l + r, C::kInvK * x); }
    static float step3(float x, float l, float r) { return multiplyAdd(-C::kBeta, l + r, x); }
    static int32_t lastStep(float x, float l, float r) { return truncate(multiplyAdd(-C::kAlpha, l + r, x)); }
    static int32_t finish(float x) { return truncate(x); }
};

}  // namespace kro::KRO_VARIANT::jpeg2000

// What the steps of the photo core transform compute with: a sample of one block, or a vector with that sample of
// several blocks. Integers are unsigned, since their sums wrap; halves and multiples are those of signed numbers, and
// exact for 16-bit samples too, where a sum or a product on the way needs more bits.
#pragma once

#include "core/arithmetic.h"
#include "simd/registers.h"

namespace kro::KRO_VARIANT::jpegxr {

#if KRO_SIMD

typedef uint16_t Lanes16 __attribute__((vector_size(16)));
typedef uint32_t Lanes32 __attribute__((vector_size(16)));
using LanesFloat = __m128;

inline Lanes16 lanes16(__m128i v) { return reinterpret_cast<Lanes16>(v); }
inline __m128i bits(Lanes16 v) { return reinterpret_cast<__m128i>(v); }

inline Lanes16 half(Lanes16 x) { return lanes16(_mm_srai_epi16(bits(x), 1)); }
inline Lanes16 halfUp(Lanes16 x) { return x - half(x); }
inline Lanes16 threeQuarters(Lanes16 x) { return x - lanes16(_mm_srai_epi16(bits(x), 2)); }

// (p - q + round) / 2; the unsigned average holds the 17 bits of the difference.
inline Lanes16 halfDifference(Lanes16 p, Lanes16 q, bool round) {
    if (round) return -halfDifference(q, p, false);
    const uint16_t sign = 0x8000;
    return lanes16(_mm_avg_epu16(bits(p ^ sign), bits(~(q ^ sign)))) ^ sign;
}

// 3x/8 to the nearest for the factor 3, -3x/8 for -3; ties go up.
template <int factor>
inline Lanes16 eighths(Lanes16 x) {
#if KRO_WORDS
    return lanes16(_mm_mulhrs_epi16(bits(x), _mm_set1_epi16(factor * 4096)));
#else
    const Lanes16 product = x * static_cast<uint16_t>(factor);
    return lanes16(_mm_mulhi_epi16(bits(x), _mm_set1_epi16(factor * 8192))) + (product >> 2 & 1);
#endif
}
inline Lanes16 threeEighths(Lanes16 x) { return eighths<3>(x); }
inline Lanes16 threeEighthsDown(Lanes16 x) { return -eighths<-3>(x); }

template <int n>
inline Lanes32 shiftRight(Lanes32 x) {
    return reinterpret_cast<Lanes32>(_mm_srai_epi32(reinterpret_cast<__m128i>(x), n));
}
inline Lanes32 half(Lanes32 x) { return shiftRight<1>(x); }
inline Lanes32 halfUp(Lanes32 x) { return shiftRight<1>(x + 1); }
inline Lanes32 halfDifference(Lanes32 p, Lanes32 q, bool round) { return shiftRight<1>(p - q + round); }
inline Lanes32 threeEighths(Lanes32 x) { return shiftRight<3>(x + x + x + 4); }
inline Lanes32 threeEighthsDown(Lanes32 x) { return shiftRight<3>(x + x + x + 3); }
inline Lanes32 threeQuarters(Lanes32 x) { return shiftRight<2>(x + x + x + 3); }

#else

using Lanes16 = uint16_t;
using Lanes32 = uint32_t;
using LanesFloat = Sum;

inline uint32_t signExtend(uint16_t x) { return static_cast<int16_t>(x); }
inline uint32_t signExtend(uint32_t x) { return x; }
template <int n>
inline int32_t shiftRight(uint32_t x) {
    return static_cast<int32_t>(x) >> n;
}
template <class V>
inline V half(V x) {
    return shiftRight<1>(signExtend(x));
}
template <class V>
inline V halfUp(V x) {
    return shiftRight<1>(signExtend(x) + 1);
}
template <class V>
inline V halfDifference(V p, V q, bool round) {
    return shiftRight<1>(signExtend(p) - signExtend(q) + round);
}
template <class V>
inline V threeEighths(V x) {
    return shiftRight<3>(3 * signExtend(x) + 4);
}
template <class V>
inline V threeEighthsDown(V x) {
    return shiftRight<3>(3 * signExtend(x) + 3);
}
template <class V>
inline V threeQuarters(V x) {
    return shiftRight<2>(3 * signExtend(x) + 3);
}

#endif

// A product that is yet to be added, in one operation where this variant fuses them.
struct Product {
    LanesFloat x;
    float factor;
};
inline void operator+=(LanesFloat &sum, Product p) {
#if KRO_AVX2
    sum = _mm_fmadd_ps(p.x, _mm_set1_ps(p.factor), sum);
#else
    sum += p.x * p.factor;
#endif
}
inline void operator-=(LanesFloat &sum, Product p) { sum += Product{p.x, -p.factor}; }

inline LanesFloat half(LanesFloat x) { return x * .5f; }
inline LanesFloat halfUp(LanesFloat x) { return x * .5f; }
inline LanesFloat halfDifference(LanesFloat p, LanesFloat q, bool) { return (p - q) * .5f; }
inline Product threeEighths(LanesFloat x) { return {x, .375f}; }
inline Product threeEighthsDown(LanesFloat x) { return {x, .375f}; }
inline Product threeQuarters(LanesFloat x) { return {x, .75f}; }

}  // namespace kro::KRO_VARIANT::jpegxr

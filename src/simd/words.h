// Arithmetic on 16-bit values that reads the same for one sample (int) and for a register of samples (Words), so that a
// formula is written once. KRO_WORDS tells whether this variant has Words: from q2 on, since they need byte shuffles;
// 16 bytes wide, in q6 32. Everything stays within 16-byte lanes, which makes both widths one source.
#pragma once

#include "simd/registers.h"

namespace kro::KRO_VARIANT {

// A product without its low bits. The value must have 16 bits after a shift to the left by 16 - shift.
template <int shift>
inline int multiply(int a, int weight) {
    return a * weight >> shift;
}

// A product without its low 15 bits, rounded.
inline int multiplyRounded(int a, int weight) { return (a * weight + 16384) >> 15; }

inline int addSaturated(int a, int b) { return saturate<int16_t>(a + b); }

// The low 16 bits, signed.
inline int wrapped(int v) { return static_cast<int16_t>(v); }

// A weighted sum that fits 16 bits, with weights and bias below 32768.
inline int weigh(int a, int b, int c, int weightA, int weightB, int weightC, int bias, int shift) {
    return (a * weightA + b * weightB + c * weightC + bias) >> shift;
}

// A weighted sum in 32 bits, brought into the range of 16 or cut to its low 16 bits.
inline int weigh(int a, int b, int weightA, int weightB, int bias, int shift) {
    return saturate<int16_t>((a * weightA + b * weightB + bias) >> shift);
}
inline int weighWrapped(int a, int b, int weightA, int weightB, int bias, int shift) {
    return wrapped((a * weightA + b * weightB + bias) >> shift);
}

#if KRO_WORDS

#if KRO_AVX2
using Vector = __m256i;
#define KRO_V(operation) _mm256_##operation
inline Vector loadVector(const void *p) { return _mm256_loadu_si256(static_cast<const Vector *>(p)); }
inline void storeVector(void *p, Vector v) { _mm256_storeu_si256(static_cast<Vector *>(p), v); }
inline Vector zeroVector() { return _mm256_setzero_si256(); }
inline Vector everyLane(__m128i v) { return _mm256_broadcastsi128_si256(v); }
inline __m128i lane(Vector v, int i) { return i ? _mm256_extracti128_si256(v, 1) : _mm256_castsi256_si128(v); }
// Lane i is make(i).
template <class Make>
inline Vector ofLanes(Make make) {
    return _mm256_inserti128_si256(_mm256_castsi128_si256(make(0)), make(1), 1);
}
// In each lane two 32-bit parts of a, then two of b, as _MM_SHUFFLE names them.
template <int parts>
inline Vector chooseParts(Vector a, Vector b) {
    return _mm256_castps_si256(_mm256_shuffle_ps(_mm256_castsi256_ps(a), _mm256_castsi256_ps(b), parts));
}
#else
using Vector = __m128i;
#define KRO_V(operation) _mm_##operation
inline Vector loadVector(const void *p) { return load16Bytes(p); }
inline void storeVector(void *p, Vector v) { store16Bytes(p, v); }
inline Vector zeroVector() { return _mm_setzero_si128(); }
inline Vector everyLane(__m128i v) { return v; }
inline __m128i lane(Vector v, int) { return v; }
template <class Make>
inline Vector ofLanes(Make make) {
    return make(0);
}
template <int parts>
inline Vector chooseParts(Vector a, Vector b) {
    return _mm_castps_si128(_mm_shuffle_ps(_mm_castsi128_ps(a), _mm_castsi128_ps(b), parts));
}
#endif

constexpr int kLanes = sizeof(Vector) / 16;

// 16 bytes from p and, for the second lane, 16 from `step` bytes on.
inline Vector loadLanes(const void *p, ptrdiff_t step) {
    return ofLanes([&](int i) { return load16Bytes(static_cast<const char *>(p) + step * i); });
}
inline void storeLanes(void *p, ptrdiff_t step, Vector v) {
    for (int i = 0; i < kLanes; i++) store16Bytes(static_cast<char *>(p) + step * i, lane(v, i));
}

// The same for steps that are known beforehand: neighbours need one access.
template <ptrdiff_t step>
inline Vector loadLanes(const void *p) {
    return step == 16 ? loadVector(p) : loadLanes(p, step);
}
template <ptrdiff_t step>
inline void storeLanes(void *p, Vector v) {
    step == 16 ? storeVector(p, v) : storeLanes(p, step, v);
}

struct Bytes {
    Vector v;

    Bytes() = default;
    Bytes(Vector v) : v(v) {}
    operator Vector() const { return v; }
};

inline Bytes complement(Bytes b) { return ~b.v; }

struct Words {
    Vector v;

    Words() = default;
    Words(Vector v) : v(v) {}
    Words(int value) : v(KRO_V(set1_epi16)(static_cast<int16_t>(value))) {}
};

inline Words operator+(Words a, Words b) { return KRO_V(add_epi16)(a.v, b.v); }
inline Words operator-(Words a, Words b) { return KRO_V(sub_epi16)(a.v, b.v); }
inline Words operator&(Words a, Words b) { return a.v & b.v; }
inline Words operator|(Words a, Words b) { return a.v | b.v; }
inline Words operator<<(Words a, int bits) { return KRO_V(slli_epi16)(a.v, bits); }
inline Words operator>>(Words a, int bits) { return KRO_V(srai_epi16)(a.v, bits); }

template <int shift>
inline Words multiply(Words a, int weight) {
    return KRO_V(mulhi_epi16)((a << (16 - shift)).v, Words(weight).v);
}
inline Words multiplyRounded(Words a, int weight) { return KRO_V(mulhrs_epi16)(a.v, Words(weight).v); }
inline Words addSaturated(Words a, Words b) { return KRO_V(adds_epi16)(a.v, b.v); }
inline Words wrapped(Words v) { return v; }

// 32-bit sums, of the first and the last four words of each lane.
struct Sums {
    Vector low, high;
};

inline Sums weighPairs(Words a, Words b, int weightA, int weightB) {
    const Vector w = KRO_V(set1_epi32)(static_cast<int>(static_cast<uint32_t>(weightB) << 16 | (weightA & 0xFFFF)));
    return {KRO_V(madd_epi16)(KRO_V(unpacklo_epi16)(a.v, b.v), w),
            KRO_V(madd_epi16)(KRO_V(unpackhi_epi16)(a.v, b.v), w)};
}
inline Sums operator+(const Sums &s, const Sums &t) {
    return {KRO_V(add_epi32)(s.low, t.low), KRO_V(add_epi32)(s.high, t.high)};
}
inline Sums operator+(const Sums &s, int bias) {
    const Vector v = KRO_V(set1_epi32)(bias);
    return s + Sums{v, v};
}
inline Sums operator<<(const Sums &s, int bits) {
    return {KRO_V(slli_epi32)(s.low, bits), KRO_V(slli_epi32)(s.high, bits)};
}
inline Sums operator>>(const Sums &s, int bits) {
    return {KRO_V(srai_epi32)(s.low, bits), KRO_V(srai_epi32)(s.high, bits)};
}
inline Words saturatedWords(const Sums &s) { return KRO_V(packs_epi32)(s.low, s.high); }

inline Words weigh(Words a, Words b, int weightA, int weightB, int bias, int shift) {
    return saturatedWords((weighPairs(a, b, weightA, weightB) + bias) >> shift);
}
inline Words weighWrapped(Words a, Words b, int weightA, int weightB, int bias, int shift) {
    return saturatedWords(((weighPairs(a, b, weightA, weightB) + bias) >> shift) << 16 >> 16);
}
inline Words weigh(Words a, Words b, Words c, int weightA, int weightB, int weightC, int bias, int shift) {
    return saturatedWords((weighPairs(a, b, weightA, weightB) + weighPairs(c, 1, weightC, bias)) >> shift);
}

// The first and the last eight bytes of each lane, and back: the nearest bytes to the values plus `level`, 0 or 128.
inline Words lowWords(Vector bytes) { return KRO_V(unpacklo_epi8)(bytes, zeroVector()); }
inline Words highWords(Vector bytes) { return KRO_V(unpackhi_epi8)(bytes, zeroVector()); }
template <int level = 0>
inline Vector toBytes(Words low, Words high) {
    return level ? KRO_V(packs_epi16)(low.v, high.v) ^ KRO_V(set1_epi8)(-128) : KRO_V(packus_epi16)(low.v, high.v);
}

// The same for the words of one register, then those of another.
inline Vector toBytesInTurn(Words first, Words second) {
#if KRO_AVX2
    return _mm256_permute4x64_epi64(toBytes(first, second), 0xD8);
#else
    return toBytes(first, second);
#endif
}

// And for the 32-bit values of four.
inline Vector toBytesInTurn(Vector a, Vector b, Vector c, Vector d) {
    const Vector bytes = toBytes(saturatedWords({a, b}), saturatedWords({c, d}));
#if KRO_AVX2
    return _mm256_permutevar8x32_epi32(bytes, _mm256_setr_epi32(0, 4, 1, 5, 2, 6, 3, 7));
#else
    return bytes;
#endif
}

// Eight bytes to a lane as words, and two such registers back, the second's bytes from the upper halves.
inline void storeHalves(void *low, void *high, Vector v) {
#if KRO_AVX2
    v = _mm256_permute4x64_epi64(v, 0xD8);
    store16Bytes(low, lane(v, 0)), store16Bytes(high, lane(v, 1));
#else
    store8Bytes(low, v), store8Bytes(high, _mm_srli_si128(v, 8));
#endif
}
inline Words loadWords(const void *p) {
#if KRO_AVX2
    return _mm256_cvtepu8_epi16(load16Bytes(p));
#else
    return widenLow8u(load8Bytes(p));
#endif
}

// The sums of neighbouring bytes.
inline Words sumPairs(Vector bytes) { return KRO_V(maddubs_epi16)(bytes, KRO_V(set1_epi8)(1)); }

#endif

}  // namespace kro::KRO_VARIANT

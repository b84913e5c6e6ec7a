// Eight floats or doubles at a time, written once for all variants: whole registers from AVX on, halves from SSE2 on,
// plain arrays in q0. load<Float8>() and store() take any address.
#pragma once

#include "core/arithmetic.h"
#include "core/simd.h"

namespace kro::KRO_VARIANT {

#if KRO_VARIANT_INDEX >= 5
using FloatPart = __m256;
using DoublePart = __m256d;
#elif KRO_SIMD
using FloatPart = __m128;
using DoublePart = __m128d;
#else
using FloatPart = float;
using DoublePart = double;
#endif

// The elements run on through v in order, the lowest in v[0]. The code below indexes v by hand in
// each branch, so a change of part type needs a change there too.
struct Float8 {
    using Eight = void;  // has the operators below
    // 32 bytes over the size of a part: 1 with __m256, 2 with __m128, 8 in plain arrays.
    static constexpr int parts = 8 * sizeof(float) / sizeof(FloatPart);
    FloatPart v[parts];
};

struct Double8 {
    using Eight = void;
    // 64 bytes make 2, 4 or 8 parts. With registers that is twice as many as in Float8, so one
    // float part feeds two double parts.
    static constexpr int parts = 8 * sizeof(double) / sizeof(DoublePart);
    DoublePart v[parts];
};

// The second template parameter keeps these operators to types that declare Eight; for others the
// overload drops out. The left operand is a copy and doubles as the result.
template <class V, class = typename V::Eight>
inline V operator+(V a, V b) {
    for (int i = 0; i < V::parts; i++) a.v[i] = a.v[i] + b.v[i];
    return a;
}
template <class V, class = typename V::Eight>
inline V operator-(V a, V b) {
    for (int i = 0; i < V::parts; i++) a.v[i] = a.v[i] - b.v[i];
    return a;
}
template <class V, class = typename V::Eight>
inline V operator*(V a, V b) {
    for (int i = 0; i < V::parts; i++) a.v[i] = a.v[i] * b.v[i];
    return a;
}

inline Float8 repeat(float x) {
    Float8 r;
    // Scalar minus a zero vector spreads the scalar over all lanes. Subtracting zero keeps the
    // sign of -0.0, which adding zero would lose.
    for (FloatPart &part : r.v) part = x - FloatPart{};
    return r;
}
inline Double8 repeat(double x) {
    Double8 r;
    for (DoublePart &part : r.v) part = x - DoublePart{};
    return r;
}

#ifdef __FMA__
// One rounding instead of two, so results can differ in the last bit from a * b + c. The overloads
// exist only under __FMA__, and callers need the same condition.
inline __m128 multiplyAdd(__m128 a, __m128 b, __m128 c) { return _mm_fmadd_ps(a, b, c); }
inline Float8 multiplyAdd(Float8 a, Float8 b, Float8 c) { return {_mm256_fmadd_ps(a.v[0], b.v[0], c.v[0])}; }
inline Double8 multiplyAdd(Double8 a, Double8 b, Double8 c) {
    return {_mm256_fmadd_pd(a.v[0], b.v[0], c.v[0]), _mm256_fmadd_pd(a.v[1], b.v[1], c.v[1])};
}
#endif

inline Double8 widen(Float8 a) {
#if KRO_VARIANT_INDEX >= 5
    return {_mm256_cvtps_pd(_mm256_castps256_ps128(a.v[0])), _mm256_cvtps_pd(_mm256_extractf128_ps(a.v[0], 1))};
#elif KRO_SIMD
    // The conversion reads just the lower two floats of a register, so movehl first brings the
    // upper two down. The parts then hold elements 0-1, 2-3, 4-5 and 6-7.
    return {_mm_cvtps_pd(a.v[0]), _mm_cvtps_pd(_mm_movehl_ps(a.v[0], a.v[0])), _mm_cvtps_pd(a.v[1]),
            _mm_cvtps_pd(_mm_movehl_ps(a.v[1], a.v[1]))};
#else
    Double8 r;
    for (int i = 0; i < 8; i++) r.v[i] = a.v[i];
    return r;
#endif
}

inline Float8 narrow(Double8 a) {
#if KRO_VARIANT_INDEX >= 5
    // The cast leaves the upper half undefined until the insert fills it with elements 4 to 7.
    return {_mm256_insertf128_ps(_mm256_castps128_ps256(_mm256_cvtpd_ps(a.v[0])), _mm256_cvtpd_ps(a.v[1]), 1)};
#elif KRO_SIMD
    return {_mm_movelh_ps(_mm_cvtpd_ps(a.v[0]), _mm_cvtpd_ps(a.v[1])),
            _mm_movelh_ps(_mm_cvtpd_ps(a.v[2]), _mm_cvtpd_ps(a.v[3]))};
#else
    Float8 r;
    for (int i = 0; i < 8; i++) r.v[i] = static_cast<float>(a.v[i]);
    return r;
#endif
}

// For code that handles all alike.
inline Double8 widen(Double8 a) { return a; }
inline Float8 narrow(Float8 a) { return a; }
inline double widen(float a) { return a; }
inline float narrow(double a) { return static_cast<float>(a); }

// Eight values of the type that sums have.
using Sum8 = std::conditional_t<kWide, Double8, Float8>;

template <class V>
inline Sum8 toSum(V a) {
    // Without kWide, V has to be Float8 already, as nothing here narrows a Double8.
    if constexpr (kWide)
        return widen(a);
    else
        return a;
}

#if KRO_SIMD

// The low eight bytes.
inline Float8 toFloats(__m128i bytes) {
#if KRO_VARIANT_INDEX == 6
    return {_mm256_cvtepi32_ps(_mm256_cvtepu8_epi32(bytes))};
#else
    const __m128i words = widenLow8u(bytes), low = widenLow16u(words), high = widenHigh16u(words);
#if KRO_VARIANT_INDEX == 5
    // AVX widens integers in 128 bits only, so the two halves are made apart and joined before the
    // conversion.
    return {_mm256_cvtepi32_ps(_mm256_insertf128_si256(_mm256_castsi128_si256(low), high, 1))};
#else
    return {_mm_cvtepi32_ps(low), _mm_cvtepi32_ps(high)};
#endif
#endif
}
inline Float8 loadBytes(const uint8_t *p) { return toFloats(load8Bytes(p)); }
inline __m128 loadFourBytes(const uint8_t *p) {
#ifdef __SSE4_1__
    return _mm_cvtepi32_ps(_mm_cvtepu8_epi32(load4Bytes(p)));
#else
    return _mm_cvtepi32_ps(widenLow16u(widenLow8u(load4Bytes(p))));
#endif
}

inline void storeBytes(uint8_t *p, __m128i low, __m128i high) {
    // Saturates twice, first to signed 16 bits, then to unsigned 8: 70000 becomes 32767, then 255,
    // and -5 becomes 0.
    const __m128i words = _mm_packs_epi32(low, high);
    store8Bytes(p, _mm_packus_epi16(words, words));
}

// Eight bytes, saturated: the nearest, halves as the rounding mode says, or without the fraction.
inline void storeNearest(uint8_t *p, Float8 a) {
#if KRO_VARIANT_INDEX >= 5
    // Saturation holds for values that fit 32 bits. Larger ones and NaN convert to the lowest
    // integer, which packs to 0.
    const __m256i i = _mm256_cvtps_epi32(a.v[0]);
    storeBytes(p, _mm256_castsi256_si128(i), _mm256_extractf128_si256(i, 1));
#else
    storeBytes(p, _mm_cvtps_epi32(a.v[0]), _mm_cvtps_epi32(a.v[1]));
#endif
}
inline void storeTruncated(uint8_t *p, Float8 a) {
#if KRO_VARIANT_INDEX >= 5
    // Cuts towards zero whatever the rounding mode: 254.9 gives 254.
    const __m256i i = _mm256_cvttps_epi32(a.v[0]);
    storeBytes(p, _mm256_castsi256_si128(i), _mm256_extractf128_si256(i, 1));
#else
    storeBytes(p, _mm_cvttps_epi32(a.v[0]), _mm_cvttps_epi32(a.v[1]));
#endif
}
inline void storeTruncated(uint8_t *p, Double8 a) {
#if KRO_VARIANT_INDEX >= 5
    storeBytes(p, _mm256_cvttpd_epi32(a.v[0]), _mm256_cvttpd_epi32(a.v[1]));
#else
    // Each conversion leaves two integers in the low half of its register; the unpacking joins
    // them to the fours that storeBytes takes.
    storeBytes(p, _mm_unpacklo_epi64(_mm_cvttpd_epi32(a.v[0]), _mm_cvttpd_epi32(a.v[1])),
               _mm_unpacklo_epi64(_mm_cvttpd_epi32(a.v[2]), _mm_cvttpd_epi32(a.v[3])));
#endif
}

#else

inline Float8 loadBytes(const uint8_t *p) {
    Float8 r;
    for (int i = 0; i < 8; i++) r.v[i] = p[i];
    return r;
}
inline void storeNearest(uint8_t *p, Float8 a) {
    for (int i = 0; i < 8; i++) p[i] = saturate<uint8_t>(roundNearest(a.v[i]));
}
template <class V>
inline void storeTruncated(uint8_t *p, V a) {
    // The fraction goes before the clamping: -0.9 gives 0, 300.2 gives 255. The value must fit
    // int32_t, or the cast is undefined.
    for (int i = 0; i < 8; i++) p[i] = saturate<uint8_t>(static_cast<int32_t>(a.v[i]));
}

#endif

// Rows become columns, for eight vectors.
[[gnu::always_inline]] inline void transpose(Float8 *r) {
#if KRO_VARIANT_INDEX >= 5
    __m256 t[8], u[8];
    for (int i = 0; i < 8; i += 2) {
        // Works within 128-bit lanes: t[0] holds elements 0 and 1 of rows 0 and 1 in turn, and 4
        // and 5 in its upper lane.
        t[i] = _mm256_unpacklo_ps(r[i].v[0], r[i + 1].v[0]);
        t[i + 1] = _mm256_unpackhi_ps(r[i].v[0], r[i + 1].v[0]);
    }
    for (int i = 0; i < 8; i += 4) {
        // 0x44 joins the low pairs, 0xEE the high ones. Now u[0] has column 0 of rows 0 to 3 below
        // and column 4 above; u[4] has the same of rows 4 to 7.
        u[i] = _mm256_shuffle_ps(t[i], t[i + 2], 0x44);
        u[i + 1] = _mm256_shuffle_ps(t[i], t[i + 2], 0xEE);
        u[i + 2] = _mm256_shuffle_ps(t[i + 1], t[i + 3], 0x44);
        u[i + 3] = _mm256_shuffle_ps(t[i + 1], t[i + 3], 0xEE);
    }
    for (int i = 0; i < 4; i++) {
        // Low lanes make column i, high lanes column i + 4. r is written only here, after all rows
        // have been read.
        r[i].v[0] = _mm256_permute2f128_ps(u[i], u[i + 4], 0x20);
        r[i + 4].v[0] = _mm256_permute2f128_ps(u[i], u[i + 4], 0x31);
    }
#elif KRO_SIMD
    // Transposes each 4x4 quarter in place; the loop after it swaps the upper right quarter with
    // the lower left.
    for (int half = 0; half < 2; half++) {
        _MM_TRANSPOSE4_PS(r[0].v[half], r[1].v[half], r[2].v[half], r[3].v[half]);
        _MM_TRANSPOSE4_PS(r[4].v[half], r[5].v[half], r[6].v[half], r[7].v[half]);
    }
    for (int i = 0; i < 4; i++) {
        const __m128 t = r[i].v[1];
        r[i].v[1] = r[i + 4].v[0];
        r[i + 4].v[0] = t;
    }
#else
    // Stays below the diagonal, so that each pair is swapped once; a full pass would swap it back.
    for (int i = 1; i < 8; i++)
        for (int j = 0; j < i; j++) {
            const float t = r[i].v[j];
            r[i].v[j] = r[j].v[i];
            r[j].v[i] = t;
        }
#endif
}

}  // namespace kro::KRO_VARIANT

// Eight floats or doubles at a time, written once for all variants: whole registers from AVX on, halves from SSE2 on,
// plain arrays in q0. load<Float8>() and store() take any address.
#pragma once

#include <cstring>

#include "core/arithmetic.h"
#include "simd/words.h"

namespace kro::KRO_VARIANT {

#if KRO_AVX
using FloatPart = __m256;
using DoublePart = __m256d;
using IntPart = __m256i;
#elif KRO_SIMD
using FloatPart = __m128;
using DoublePart = __m128d;
using IntPart = __m128i;
#else
using FloatPart = float;
using DoublePart = double;
using IntPart = int32_t;
#endif

struct Float8 {
    using Eight = void;  // has the operators below
    // 32 bytes over the size of a part: 1 register with AVX, 2 with SSE2, 8 plain floats
    // otherwise. Value 0 is the lowest of v[0].
    static constexpr int parts = 8 * sizeof(float) / sizeof(FloatPart);
    FloatPart v[parts];
};

struct Double8 {
    using Eight = void;
    // Twice as many registers as Float8 has, 2 or 4, but 8 in the plain form as well.
    static constexpr int parts = 8 * sizeof(double) / sizeof(DoublePart);
    DoublePart v[parts];
};

// Rounded results on their way to samples.
struct Int8 {
    // As many parts as Float8, since both kinds of value take 32 bits.
    IntPart v[Float8::parts];
};

// The unnamed parameter keeps these operators to types that declare Eight, so they don't compete
// for other operands. `a` is a copy and can take the result.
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
    // The compiler spreads a single value over a vector operand. Subtracting 0 keeps the sign of
    // -0, which adding 0 would lose.
    for (FloatPart &part : r.v) part = x - FloatPart{};
    return r;
}
inline Double8 repeat(double x) {
    Double8 r;
    for (DoublePart &part : r.v) part = x - DoublePart{};
    return r;
}

#if KRO_AVX2
// Rounds once, after the addition, so results can differ in the last bit from a * b + c. Only
// variants with AVX2 have it, so callers need the same condition.
inline Float8 multiplyAdd(Float8 a, Float8 b, Float8 c) { return {_mm256_fmadd_ps(a.v[0], b.v[0], c.v[0])}; }
inline Double8 multiplyAdd(Double8 a, Double8 b, Double8 c) {
    return {_mm256_fmadd_pd(a.v[0], b.v[0], c.v[0]), _mm256_fmadd_pd(a.v[1], b.v[1], c.v[1])};
}
#endif

inline Double8 widen(Float8 a) {
#if KRO_AVX
    return {_mm256_cvtps_pd(_mm256_castps256_ps128(a.v[0])), _mm256_cvtps_pd(_mm256_extractf128_ps(a.v[0], 1))};
#elif KRO_SIMD
    // The conversion reads the lower two floats of a register, so movehl first brings the upper
    // two down. The order of the eight values is kept.
    return {_mm_cvtps_pd(a.v[0]), _mm_cvtps_pd(_mm_movehl_ps(a.v[0], a.v[0])), _mm_cvtps_pd(a.v[1]),
            _mm_cvtps_pd(_mm_movehl_ps(a.v[1], a.v[1]))};
#else
    Double8 r;
    for (int i = 0; i < 8; i++) r.v[i] = a.v[i];
    return r;
#endif
}

inline Float8 narrow(Double8 a) {
#if KRO_AVX
    return {_mm256_insertf128_ps(_mm256_castps128_ps256(_mm256_cvtpd_ps(a.v[0])), _mm256_cvtpd_ps(a.v[1]), 1)};
#elif KRO_SIMD
    // Each conversion leaves two floats in the lower half of its register; movelh joins two such
    // halves in order.
    return {_mm_movelh_ps(_mm_cvtpd_ps(a.v[0]), _mm_cvtpd_ps(a.v[1])),
            _mm_movelh_ps(_mm_cvtpd_ps(a.v[2]), _mm_cvtpd_ps(a.v[3]))};
#else
    Float8 r;
    for (int i = 0; i < 8; i++) r.v[i] = roundToType(static_cast<float>(a.v[i]));
    return r;
#endif
}

// For code that handles all alike, single values too.
inline Double8 widen(Double8 a) { return a; }
inline Float8 narrow(Float8 a) { return a; }
inline double widen(float a) { return a; }
inline double widen(double a) { return a; }
inline float narrow(double a) { return roundToType(static_cast<float>(a)); }
inline float narrow(float a) { return a; }

// V must be named. For eight values the type of x picks the overload, so it has to match: a float
// for Float8, a double for Double8.
template <class V, class X>
inline V repeat(X x) {
    if constexpr (std::is_arithmetic_v<V>)
        return x;
    else
        return repeat(x);
}

// Eight values of the type that sums have, and that type for one value or eight.
using Sum8 = std::conditional_t<kWide, Double8, Float8>;
// With kWide, float becomes double and Float8 becomes Double8; without it V stays as it is, even
// if it is double.
template <class V>
using SumOf = std::conditional_t<kWide, decltype(widen(V())), V>;

// Widens if that yields To and narrows otherwise. Where V is To already, either way ends in an
// overload that returns its argument. For a single value To must be given, as the default is
// eight.
template <class To = Sum8, class V>
inline To toSum(V a) {
    if constexpr (std::is_same_v<To, decltype(widen(a))>)
        return widen(a);
    else
        return narrow(a);
}

// The nearest whole numbers, halves as the rounding mode says, or the numbers without their fractions.
#if KRO_AVX
inline Int8 nearest(Float8 a) { return {_mm256_cvtps_epi32(a.v[0])}; }
// Cuts towards 0: 2.7 gives 2 and -2.7 gives -2. Values must fit 32 bits: the instruction turns
// others, and NaNs, into -2^31, whatever their sign.
inline Int8 truncated(Float8 a) { return {_mm256_cvttps_epi32(a.v[0])}; }
inline Int8 truncated(Double8 a) {
    return {_mm256_setr_m128i(_mm256_cvttpd_epi32(a.v[0]), _mm256_cvttpd_epi32(a.v[1]))};
}
#elif KRO_SIMD
inline Int8 nearest(Float8 a) { return {_mm_cvtps_epi32(a.v[0]), _mm_cvtps_epi32(a.v[1])}; }
inline Int8 truncated(Float8 a) { return {_mm_cvttps_epi32(a.v[0]), _mm_cvttps_epi32(a.v[1])}; }
inline Int8 truncated(Double8 a) {
    // Each conversion yields two numbers in the lower half of a register, so four of them make two
    // full registers.
    return {_mm_unpacklo_epi64(_mm_cvttpd_epi32(a.v[0]), _mm_cvttpd_epi32(a.v[1])),
            _mm_unpacklo_epi64(_mm_cvttpd_epi32(a.v[2]), _mm_cvttpd_epi32(a.v[3]))};
}
#else
inline Int8 nearest(Float8 a) {
    Int8 r;
    for (int i = 0; i < 8; i++) r.v[i] = roundNearest(a.v[i]);
    return r;
}
// One template serves Float8 and Double8, because both have eight single parts here.
template <class V>
inline Int8 truncated(V a) {
    Int8 r;
    for (int i = 0; i < 8; i++) r.v[i] = static_cast<int32_t>(a.v[i]);
    return r;
}
#endif

// Samples of any type; bytes have faster forms below.

template <class Read>
inline Float8 eightOf(Read read) {
    float values[8];
    for (int i = 0; i < 8; i++) values[i] = read(i);
    return load<Float8>(values);
}

template <class T>
inline Float8 loadSamples(const T *p) {
    return eightOf([&](int i) { return load<T>(p + i); });
}

// Four from each of two places.
template <class T>
inline Float8 loadSamples(const T *low, const T *high) {
    // Values 0 to 3 come from `low` and 4 to 7 from `high`, each counted from its own start.
    return eightOf([&](int i) { return load<T>((i < 4 ? low : high) + i % 4); });
}

// Sample k of each of eight groups of four.
template <class T>
inline Float8 loadOfFours(const T *p, int k) {
    return eightOf([&](int i) { return load<T>(p + 4 * i + k); });
}

// 8 * n samples, saturated.
template <int n, class T>
inline void storeSamples(T *p, const Int8 *a) {
    // The n groups lie one after another in memory, so values[8] is the first of a[1].
    const auto *values = reinterpret_cast<const Any<int32_t> *>(a);
    for (int i = 0; i < 8 * n; i++) store(p + i, saturate<T>(values[i].v));
}

#if KRO_AVX2

// The low eight bytes.
inline Float8 toFloats(__m128i bytes) { return {_mm256_cvtepi32_ps(_mm256_cvtepu8_epi32(bytes))}; }

inline Float8 loadSamples(const uint8_t *p) { return toFloats(load8Bytes(p)); }
inline Float8 loadSamples(const uint8_t *low, const uint8_t *high) {
    // Joins the two groups of four bytes, those of `low` first, into the eight that toFloats
    // reads.
    return toFloats(_mm_unpacklo_epi32(load4Bytes(low), load4Bytes(high)));
}

inline Float8 loadOfFours(const uint8_t *p, int k) {
    // Negative numbers: their upper three bytes make the shuffle write zeros.
    const __m256i order = everyLane(_mm_setr_epi32(k - 256, k - 252, k - 248, k - 244));
    // Reads 32 bytes; k is 0 to 3. For k = 1 the low bytes of `order` are 1, 5, 9 and 13 in both
    // lanes, which picks bytes 1 to 13 and 17 to 29 in steps of four.
    return {_mm256_cvtepi32_ps(_mm256_shuffle_epi8(loadVector(p), order))};
}

#elif KRO_SIMD

inline Float8 toFloats(__m128i low, __m128i high) {
#if KRO_AVX
    return {_mm256_cvtepi32_ps(_mm256_setr_m128i(low, high))};
#else
    return {_mm_cvtepi32_ps(low), _mm_cvtepi32_ps(high)};
#endif
}

inline Float8 loadSamples(const uint8_t *p) {
    const __m128i words = widenLow8u(load8Bytes(p));
    return toFloats(widenLow16u(words), widenHigh16u(words));
}
inline Float8 loadSamples(const uint8_t *low, const uint8_t *high) {
    return toFloats(widenLow8uTwice(load4Bytes(low)), widenLow8uTwice(load4Bytes(high)));
}

inline Float8 loadOfFours(const uint8_t *p, int k) {
    // Shifting by 8 * k brings byte k of each group to the bottom, and the mask removes those
    // above it.
    const auto half = [&](int i) { return _mm_srli_epi32(load16Bytes(p + 16 * i), 8 * k) & _mm_set1_epi32(255); };
    return toFloats(half(0), half(1));
}

#endif

#if KRO_SIMD

// Saturates to signed 16 bits. Packing the two 128-bit halves, not whole AVX registers, keeps the
// eight values in order.
inline __m128i toWords(Int8 a) {
#if KRO_AVX
    return _mm_packs_epi32(_mm256_castsi256_si128(a.v[0]), _mm256_extractf128_si256(a.v[0], 1));
#else
    return _mm_packs_epi32(a.v[0], a.v[1]);
#endif
}

// Saturates in two steps with the same outcome as one: 70000 becomes 32767, then 255, and -5 stays
// -5, then becomes 0.
template <int n>
inline void storeSamples(uint8_t *p, const Int8 *a) {
    static_assert(n == 1 || n == 4);
    if constexpr (n == 1) {
        store8Bytes(p, _mm_packus_epi16(toWords(*a), toWords(*a)));
    } else {
#if KRO_AVX2
        storeVector(p, toBytesInTurn(a[0].v[0], a[1].v[0], a[2].v[0], a[3].v[0]));
#else
        // Two groups fill one store of 16 bytes, at p and at p + 16.
        for (int i = 0; i < n; i += 2) store16Bytes(p + 8 * i, _mm_packus_epi16(toWords(a[i]), toWords(a[i + 1])));
#endif
    }
}

#endif

// The first `count` of eight samples.
template <class T>
inline void storeFirst(T *p, Int8 a, ptrdiff_t count) {
    // `count` is 0 to 8. A full group must leave here, as 8 & 7 is 0; smaller ones go through an
    // array, so that nothing behind p + count is written.
    if (count == 8) return storeSamples<1>(p, &a);
    T samples[8];
    storeSamples<1>(samples, &a);
    for (ptrdiff_t i = 0; i < (count & 7); i++) store(p + i, samples[i]);
}

// Value k of four at each of two places, four times each.
inline Float8 repeatHalves(const float *low, const float *high, int k) {
#if KRO_AVX
    // k is 0 to 3 and picks within each 128-bit lane. The load takes the address of the upper lane
    // first.
    return {_mm256_permutevar_ps(_mm256_loadu2_m128(high, low), _mm256_set1_epi32(k))};
#elif KRO_SIMD
    return {_mm_set1_ps(low[k]), _mm_set1_ps(high[k])};
#else
    return eightOf([&](int i) { return (i < 4 ? low : high)[k]; });
#endif
}

// The lower half first.
inline void storeHalves(float *low, float *high, Float8 a) {
#if KRO_AVX
    _mm256_storeu2_m128(high, low, a.v[0]);
#else
    std::memcpy(low, a.v, 4 * sizeof(float));
    // Half the parts are four floats in either form: one register of two, or four single values of
    // eight.
    std::memcpy(high, a.v + a.parts / 2, 4 * sizeof(float));
#endif
}

// Rows become columns, for eight vectors.
[[gnu::always_inline]] inline void transpose(Float8 *r) {
#if KRO_AVX
    __m256 t[8], u[8];
    for (int i = 0; i < 8; i += 2) {
        // Pairs of rows are interleaved within lanes: t[0] starts r0[0], r1[0], r0[1], r1[1], and
        // its upper lane has columns 4 and 5.
        t[i] = _mm256_unpacklo_ps(r[i].v[0], r[i + 1].v[0]);
        t[i + 1] = _mm256_unpackhi_ps(r[i].v[0], r[i + 1].v[0]);
    }
    for (int i = 0; i < 8; i += 4) {
        // Now u[0] has column 0 of rows 0 to 3 in its lower lane and column 4 in its upper one;
        // u[4] has the same of rows 4 to 7.
        u[i] = _mm256_shuffle_ps(t[i], t[i + 2], 0x44);
        u[i + 1] = _mm256_shuffle_ps(t[i], t[i + 2], 0xEE);
        u[i + 2] = _mm256_shuffle_ps(t[i + 1], t[i + 3], 0x44);
        u[i + 3] = _mm256_shuffle_ps(t[i + 1], t[i + 3], 0xEE);
    }
    for (int i = 0; i < 4; i++) {
        // The lower lanes of both make column i, the upper ones column i + 4. The rows can be
        // overwritten, since u holds everything.
        r[i].v[0] = _mm256_permute2f128_ps(u[i], u[i + 4], 0x20);
        r[i + 4].v[0] = _mm256_permute2f128_ps(u[i], u[i + 4], 0x31);
    }
#elif KRO_SIMD
    for (int half = 0; half < 2; half++) {
        // Transposes each of the four 4 by 4 blocks in place; the loop below then swaps the two
        // blocks off the diagonal.
        _MM_TRANSPOSE4_PS(r[0].v[half], r[1].v[half], r[2].v[half], r[3].v[half]);
        _MM_TRANSPOSE4_PS(r[4].v[half], r[5].v[half], r[6].v[half], r[7].v[half]);
    }
    for (int i = 0; i < 4; i++) {
        const __m128 t = r[i].v[1];
        r[i].v[1] = r[i + 4].v[0];
        r[i + 4].v[0] = t;
    }
#else
    // Visits only the places below the diagonal, so that each pair is swapped once.
    for (int i = 1; i < 8; i++)
        for (int j = 0; j < i; j++) {
            const float t = r[i].v[j];
            r[i].v[j] = r[j].v[i];
            r[j].v[i] = t;
        }
#endif
}

// Sample i of eight rows goes to out[8 * i].
template <class T>
void interleaveRows(const T *const *rows, ptrdiff_t count, float *out) {
    ptrdiff_t i = 0;
    if constexpr (KRO_SIMD && sizeof(T) == 1)  // four samples move as one float
        for (; count >= 32 && i < count; i += 32) {
            // The last round steps back to end exactly at `count`, writing some results twice:
            // with 40 samples it starts at 8, not 32. `out` must therefore not overlap the rows.
            // Afterwards i is `count`, and the loop at the end has nothing left.
            if (i > count - 32) i = count - 32;
            Float8 fours[8];
            for (int r = 0; r < 8; r++) fours[r] = load<Float8>(rows[r] + i);
            // Near the end it falls back to the current position, so the address stays within the
            // row.
            for (int r = 0; r < 8; r++) __builtin_prefetch(rows[r] + (i + 256 < count ? i + 256 : i));
            transpose(fours);
#pragma GCC unroll 32
            // After the transposition fours[j] holds samples 4 * j to 4 * j + 3 of each row, row
            // after row. Sample 13 of all eight rows is thus number 1 of each group in fours[3].
            for (int k = 0; k < 32; k++)
                store(out + 8 * (i + k), loadOfFours(reinterpret_cast<const T *>(fours + k / 4), k % 4));
        }
    // Does all the work for wider samples, for fewer than 32 and in the plain form. `out` takes 8
    // * count floats.
    for (; i < count; i++) store(out + 8 * i, eightOf([&](int r) { return load<T>(rows[r] + i); }));
}

}  // namespace kro::KRO_VARIANT

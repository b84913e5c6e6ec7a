// Vectors for the loops that the compiler doesn't vectorise well. KRO_SIMD tells whether this variant has them: one
// kernel, written for SSE2 with the helpers below, serves q1 .. q6, since the compiler emits the newer encodings by
// itself. Every kernel stands beside a plain form, which q0 runs.
#pragma once

#include "core/variant.h"

#if KRO_SIMD

#include <immintrin.h>

namespace kro::KRO_VARIANT {

inline __m128i load16Bytes(const void *p) { return _mm_loadu_si128(static_cast<const __m128i *>(p)); }
inline __m128i load8Bytes(const void *p) { return _mm_loadl_epi64(static_cast<const __m128i *>(p)); }
inline __m128i load4Bytes(const void *p) { return _mm_cvtsi32_si128(load<int32_t>(p)); }

inline void store16Bytes(void *p, __m128i v) { _mm_storeu_si128(static_cast<__m128i *>(p), v); }
inline void store8Bytes(void *p, __m128i v) { _mm_storel_epi64(static_cast<__m128i *>(p), v); }
inline void store4Bytes(void *p, __m128i v) { store<int32_t>(p, _mm_cvtsi128_si32(v)); }

// Unsigned bytes and words to the next size.
inline __m128i widenLow8u(__m128i v) { return _mm_unpacklo_epi8(v, _mm_setzero_si128()); }
inline __m128i widenLow16u(__m128i v) { return _mm_unpacklo_epi16(v, _mm_setzero_si128()); }
inline __m128i widenHigh16u(__m128i v) { return _mm_unpackhi_epi16(v, _mm_setzero_si128()); }

// The first four bytes to 32 bits each.
inline __m128i widenLow8uTwice(__m128i v) {
#if KRO_SSE41
    return _mm_cvtepu8_epi32(v);
#else
    return widenLow16u(widenLow8u(v));
#endif
}

}  // namespace kro::KRO_VARIANT

#endif

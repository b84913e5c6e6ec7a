// An integer n of b bits stands for (n + 1/2) / (2^(b-1) - 1/2), so that the ends of its range are -1 and 1.
#include "core/arithmetic.h"
#include "core/fpu.h"
#include "signal/channels.h"

namespace kro::KRO_VARIANT {

using namespace signal;

namespace {

// The lowest byte first.
struct Int24 {
    uint8_t bytes[3];
};

constexpr auto fromInt16 = [](int16_t n) -> float {
    return n * static_cast<Sum>(0x1.0001p-15) + static_cast<Sum>(0x1.0001p-16);
};

constexpr auto fromInt24 = [](Int24 n) -> float {
    const int32_t whole = n.bytes[0] | n.bytes[1] << 8 | static_cast<int8_t>(n.bytes[2]) * 65536;
    return whole * 0x1.000001000000Fp-23 + 0x1.000001000000Fp-24;
};

inline float clampToUnit(float v) {
    if (kWide && v != v) return 0;
    v = v < 1 ? v : 1;
    return v > -1 ? v : -1;
}

constexpr auto toInt16 = [](float v) -> int16_t { return roundNearest(roundToType(clampToUnit(v) * 32767.5f - 0.5f)); };

constexpr auto toInt24 = [](float v) -> Int24 {
    const int32_t n = roundNearest(roundToType(clampToUnit(v) * 8388607.5 - 0.5));
    return {{static_cast<uint8_t>(n), static_cast<uint8_t>(n >> 8), static_cast<uint8_t>(n >> 16)}};
};

#if KRO_SIMD
// Touches 16 bytes of the 24-bit samples, like its reverse.
inline void convertFour(const Int24 *src, float *dst) {
    const __m128i v = load16Bytes(src);
#if KRO_WORDS
    const __m128i order = _mm_setr_epi8(-1, 0, 1, 2, -1, 3, 4, 5, -1, 6, 7, 8, -1, 9, 10, 11);
    const __m128i high = _mm_shuffle_epi8(v, order);
#else
    const __m128i v01 = _mm_unpacklo_epi32(v, _mm_srli_si128(v, 3));
    const __m128i v23 = _mm_unpacklo_epi32(_mm_srli_si128(v, 6), _mm_srli_si128(v, 9));
    const __m128i high = _mm_slli_epi32(_mm_unpacklo_epi64(v01, v23), 8);
#endif
    // What is sought, (2n + 1) / (2^24 - 1), is (2n + 1) / 2^24 and a little more than a 2^24th of that. The odd number
    // fits the 24 bits of a float, and a 2^24th of a float is a half to a whole unit of its last bit. So the nearest
    // float is the next one away from 0, whose bits are one more as a number.
    const __m128 odd = _mm_cvtepi32_ps(_mm_or_si128(_mm_srai_epi32(high, 7), _mm_set1_epi32(1)));
    store16Bytes(dst, _mm_add_epi32(_mm_castps_si128(odd), _mm_set1_epi32(1 - (24 << 23))));
}

inline void convertFour(const float *src, Int24 *dst) {
    const __m128 v = _mm_max_ps(_mm_min_ps(_mm_loadu_ps(src), _mm_set1_ps(1)), _mm_set1_ps(-1));
#if KRO_AVX
    const __m256d product = _mm256_mul_pd(_mm256_cvtps_pd(v), _mm256_set1_pd(8388607.5));
    const __m128i whole = _mm256_cvtpd_epi32(_mm256_sub_pd(product, _mm256_set1_pd(0.5)));
#else
    const auto scale = [](__m128 v) {
        const __m128d product = _mm_mul_pd(_mm_cvtps_pd(v), _mm_set1_pd(8388607.5));
        return _mm_cvtpd_epi32(_mm_sub_pd(product, _mm_set1_pd(0.5)));
    };
    const __m128i whole = _mm_unpacklo_epi64(scale(v), scale(_mm_movehl_ps(v, v)));
#endif
#if KRO_WORDS
    const __m128i order = _mm_setr_epi8(0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, -1, -1, -1, -1);
    store16Bytes(dst, _mm_shuffle_epi8(whole, order));
#else
    const __m128i even = _mm_and_si128(whole, _mm_set1_epi64x(0xFFFFFF));
    const __m128i odd = _mm_and_si128(whole, _mm_set1_epi64x(0xFFFFFF00000000));
    const __m128i pairs = _mm_or_si128(even, _mm_srli_epi64(odd, 8));
    store8Bytes(dst, pairs);
    store8Bytes(dst + 2, _mm_srli_si128(pairs, 8));
#endif
}

template <class S, class D>
inline void convertEight(const S *src, D *dst) {
    convertFour(src, dst);
    convertFour(src + 4, dst + 4);
}

// Packing clamps the negative end.
inline __m128i eightInt16(const float *src) {
#if KRO_AVX
    const __m256 v = _mm256_min_ps(_mm256_loadu_ps(src), _mm256_set1_ps(1));
    const __m256 scaled = _mm256_sub_ps(_mm256_mul_ps(v, _mm256_set1_ps(32767.5f)), _mm256_set1_ps(0.5f));
    const __m256i whole = _mm256_cvtps_epi32(scaled);
    return _mm_packs_epi32(_mm256_castsi256_si128(whole), _mm256_extractf128_si256(whole, 1));
#else
    const auto whole = [](const float *src) {
        const __m128 v = _mm_min_ps(_mm_loadu_ps(src), _mm_set1_ps(1));
        return _mm_cvtps_epi32(_mm_sub_ps(_mm_mul_ps(v, _mm_set1_ps(32767.5f)), _mm_set1_ps(0.5f)));
    };
    return _mm_packs_epi32(whole(src), whole(src + 4));
#endif
}

inline void convertEight(const float *src, int16_t *dst) { store16Bytes(dst, eightInt16(src)); }

inline void joinStereo(const float *left, const float *right, ptrdiff_t length, int16_t *dst) {
    ptrdiff_t i = 0;
    for (; i + 8 <= length; i += 8) {
        const __m128i l = eightInt16(left + i), r = eightInt16(right + i);
        store16Bytes(dst + 2 * i, _mm_unpacklo_epi16(l, r));
        store16Bytes(dst + 2 * i + 8, _mm_unpackhi_epi16(l, r));
    }
    for (; i < length; i++) {
        store(dst + 2 * i, toInt16(load<float>(left + i)));
        store(dst + 2 * i + 1, toInt16(load<float>(right + i)));
    }
}

// Stops early enough for the bytes that are touched behind 24-bit samples.
template <class S, class D, class F>
inline void convertAll(const S *src, D *dst, ptrdiff_t count, F convert) {
    ptrdiff_t i = 0;
    for (; i + 10 <= count; i += 8) convertEight(src + i, dst + i);
    for (; i < count; i++) store(dst + i, convert(load<S>(src + i)));
}

constexpr ptrdiff_t kBlock = 512;

// Calls f(start, length, block) for parts of the channels that fit into the block when interleaved: there, samples are
// converted without regard to channels.
template <class F>
inline void forBlocks(ptrdiff_t channels, ptrdiff_t length, F f) {
    float block[kBlock];
    const ptrdiff_t most = kBlock / channels;
    for (ptrdiff_t start = 0; start < length; start += most)
        f(start, length - start < most ? length - start : most, block);
}
#endif

// The bits of the control words that choose how to round; 0 is to nearest.
constexpr uint32_t kMxcsrRounding = 0x6000, kX87Rounding = 0xC00;

// Rounds to nearest while it lives, whatever the caller has set. Functions that compute must not be inlined beside it:
// the compiler could move their operations.
class RoundingToNearest {
  public:
#ifdef __SSE2_MATH__
    RoundingToNearest() : previous(SetMxcsrMasked(0, kMxcsrRounding)) {}
    ~RoundingToNearest() { LoadMxcsr(previous); }
#else
    RoundingToNearest() : previous(SetX87ControlWordMasked(0, kX87Rounding)) {}
    ~RoundingToNearest() { LoadX87ControlWord(previous); }
#endif

  private:
    const uint32_t previous;
};

template <class T>
KroStatus check(const void *interleaved, T *const *arrays, int32_t channels, int32_t length) {
    if (!interleaved) return kroStatusNullPointer;
    if (channels < 1 || length < 1) return kroStatusBadSize;
    return anyNullOf(arrays, channels) ? kroStatusNullPointer : kroStatusOk;
}

template <class T, class F>
void SplitScaledKernel(const T *pSrc, float *const *ppDst, ptrdiff_t channels, ptrdiff_t length, F convert) {
#if KRO_SIMD
    // Splits round as the caller has set, but the vectors for 24 bits always to nearest. A few samples are faster
    // without a block.
    if constexpr (std::is_same_v<T, Int24>)
        if (length >= 8 && channels <= kBlock && (GetMxcsr() & kMxcsrRounding) == 0)
            return forBlocks(channels, length, [=](ptrdiff_t start, ptrdiff_t length, float *block) {
                convertAll(pSrc + start * channels, block, length * channels, convert);
                deinterleave(block, channels, length, ppDst, Copy(), start);
            });
#endif
    deinterleave(pSrc, channels, length, ppDst, convert);
}

template <class T, class F>
KroStatus split(const T *pSrc, float *const *ppDst, int32_t channels, int32_t length, F convert) {
    const KroStatus status = check(pSrc, ppDst, channels, length);
    if (status == kroStatusOk) SplitScaledKernel(pSrc, ppDst, channels, length, convert);
    return status;
}

template <class T, class F>
__attribute__((noinline)) void JoinScaledKernel(const float *const *ppSrc, ptrdiff_t channels, ptrdiff_t length,
                                                T *pDst, F convert) {
#if KRO_SIMD
    if constexpr (std::is_same_v<T, int16_t>)
        if (channels == 2) return joinStereo(ppSrc[0], ppSrc[1], length, pDst);
    if (channels == 1) return convertAll(ppSrc[0], pDst, length, convert);
    if (channels <= kBlock)
        return forBlocks(channels, length, [=](ptrdiff_t start, ptrdiff_t length, float *block) {
            interleave(ppSrc, channels, length, block, Copy(), start);
            convertAll(block, pDst + start * channels, length * channels, convert);
        });
#endif
    interleave(ppSrc, channels, length, pDst, convert);
}

template <class T, class F>
KroStatus join(const float *const *ppSrc, int32_t channels, int32_t length, T *pDst, F convert) {
    const KroStatus status = check(pDst, ppSrc, channels, length);
    if (status != kroStatusOk) return status;
    const RoundingToNearest rounding;
    JoinScaledKernel(ppSrc, channels, length, pDst, convert);
    return kroStatusOk;
}

}  // namespace

KroStatus KRO_CALL krosSplitScaled_16s32f_D2L(const int16_t *pSrc, float *const *ppDst, int32_t channels,
                                              int32_t length) {
    return split(pSrc, ppDst, channels, length, fromInt16);
}

KroStatus KRO_CALL krosSplitScaled_24s32f_D2L(const uint8_t *pSrc, float *const *ppDst, int32_t channels,
                                              int32_t length) {
    return split(reinterpret_cast<const Int24 *>(pSrc), ppDst, channels, length, fromInt24);
}

KroStatus KRO_CALL krosJoinScaled_32f16s_D2L(const float *const *ppSrc, int32_t channels, int32_t length,
                                             int16_t *pDst) {
    return join(ppSrc, channels, length, pDst, toInt16);
}

KroStatus KRO_CALL krosJoinScaled_32f24s_D2L(const float *const *ppSrc, int32_t channels, int32_t length,
                                             uint8_t *pDst) {
    return join(ppSrc, channels, length, reinterpret_cast<Int24 *>(pDst), toInt24);
}

}  // namespace kro::KRO_VARIANT

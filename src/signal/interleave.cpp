#include "core/simd.h"
#include "signal/channels.h"

namespace kro::KRO_VARIANT {

namespace {

template <class T>
KroStatus check(const void *interleaved, T *const *arrays, int32_t channels, int32_t length) {
    if (anyNull(arrays, interleaved)) return kroStatusNullPointer;
    if (channels < 1) return kroStatusBadChannelCount;
    if (length < 1) return kroStatusBadSize;
    uintptr_t addresses = reinterpret_cast<uintptr_t>(interleaved);
    for (ptrdiff_t k = 0; k < channels; k++) {
        if (!arrays[k]) return kroStatusNullPointer;
        addresses |= reinterpret_cast<uintptr_t>(arrays[k]);
    }
    return addresses % 16 ? kroStatusMisaligned : kroStatusOk;
}

constexpr auto same = [](auto v) { return v; };

#if KRO_SIMD
// Some of many channels, four samples at a time. Inlined, the loop would run short of registers.
template <ptrdiff_t size>
__attribute__((noinline)) void interleaveTiles(const int32_t *const *ppSrc, ptrdiff_t channels, ptrdiff_t length,
                                               int32_t *dst) {
    const int32_t *src[size];
    for (ptrdiff_t k = 0; k < size; k++) src[k] = ppSrc[k];
    ptrdiff_t i = 0;
    if constexpr (size > 1) {
        for (; i + 4 <= length; i += 4, dst += 4 * channels) {
            const __m128i a = load16Bytes(src[0] + i), b = load16Bytes(src[1] + i);
            const __m128i ab0 = _mm_unpacklo_epi32(a, b), ab2 = _mm_unpackhi_epi32(a, b);
            if constexpr (size == 2) {
                store8Bytes(dst, ab0);
                store8Bytes(dst + channels, _mm_srli_si128(ab0, 8));
                store8Bytes(dst + 2 * channels, ab2);
                store8Bytes(dst + 3 * channels, _mm_srli_si128(ab2, 8));
            } else {
                const __m128i c = load16Bytes(src[2] + i), d = load16Bytes(src[3] + i);
                const __m128i cd0 = _mm_unpacklo_epi32(c, d), cd2 = _mm_unpackhi_epi32(c, d);
                store16Bytes(dst, _mm_unpacklo_epi64(ab0, cd0));
                store16Bytes(dst + channels, _mm_unpackhi_epi64(ab0, cd0));
                store16Bytes(dst + 2 * channels, _mm_unpacklo_epi64(ab2, cd2));
                store16Bytes(dst + 3 * channels, _mm_unpackhi_epi64(ab2, cd2));
            }
        }
    }
    for (; i < length; i++, dst += channels)
        for (ptrdiff_t k = 0; k < size; k++) store(dst + k, load<int32_t>(src[k] + i));
}
#endif

}  // namespace

KroStatus KRO_CALL krosInterleave_16s(const int16_t *const *ppSrc, int32_t channels, int32_t length, int16_t *pDst) {
    const KroStatus status = check(pDst, ppSrc, channels, length);
    if (status >= 0) interleave(ppSrc, channels, length, pDst, same);
    return status;
}

// As integers, since the x87 unit changes signalling NaNs.
KroStatus KRO_CALL krosInterleave_32f(const float *const *ppSrc, int32_t channels, int32_t length, float *pDst) {
    const KroStatus status = check(pDst, ppSrc, channels, length);
    if (status < 0) return status;
    const auto *src = reinterpret_cast<const int32_t *const *>(ppSrc);
    auto *dst = reinterpret_cast<int32_t *>(pDst);
#if KRO_SIMD
    if (channels > 2) {
        forChannelGroups(channels, [=](ptrdiff_t first, auto size, ptrdiff_t channels) {
            interleaveTiles<size>(src + first, channels, length, dst + first);
        });
        return status;
    }
#endif
    interleave(src, channels, length, dst, same);
    return status;
}

KroStatus KRO_CALL krosDeinterleave_16s(const int16_t *pSrc, int32_t channels, int32_t length, int16_t *const *ppDst) {
    const KroStatus status = check(pSrc, ppDst, channels, length);
    if (status >= 0) deinterleave(pSrc, channels, length, ppDst, same);
    return status;
}

}  // namespace kro::KRO_VARIANT

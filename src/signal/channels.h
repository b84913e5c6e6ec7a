// Between one interleaved array and an array a channel, with a conversion on the way. The arrays must not overlap.
//
// Neighbouring channels are moved in groups of four, then of two and one: for each position a group is one run of
// samples in the interleaved array. Samples of 16 and 32 bits that stay as they are go by tiles of four positions.
#pragma once

#include "simd/registers.h"

namespace kro::KRO_VARIANT {

// Statuses for callers that have tested their arguments; no export returns them.
constexpr KroStatus kroStatusKernelBadSize = -9939, kroStatusKernelNullPointer = -9941;

// Interleave any number of channels. Entries of ppSrc are not tested. The one for floats returns kroStatusMisaligned as
// krosInterleave_32f does, but for fewer than 240 channels only.
KroStatus InterleaveKernel16sCn(const int16_t *const *ppSrc, int32_t channels, int32_t length, int16_t *pDst);
KroStatus InterleaveKernel32fCn(const float *const *ppSrc, int32_t channels, int32_t length, float *pDst);

namespace signal {

// Calls f(first, size, channels) for neighbouring channels that are moved in one pass. The size is a constant, and so
// is the number of all channels where there are few: that vectorises the loops.
template <class F>
inline void forChannelGroups(ptrdiff_t channels, F f) {
    constexpr std::integral_constant<ptrdiff_t, 1> one;
    constexpr std::integral_constant<ptrdiff_t, 2> two;
    constexpr std::integral_constant<ptrdiff_t, 4> four;
    if (channels == 1) return f(0, one, one);
    if (channels == 2) return f(0, two, two);
    if (channels == 4) return f(0, four, four);
    ptrdiff_t k = 0;
    for (; k + 4 <= channels; k += 4) f(k, four, channels);
    if (channels & 2) f(k, two, channels);
    if (channels & 1) f(channels - 1, one, channels);
}

// Samples as they are.
struct Copy {
    template <class T>
    T operator()(T v) const {
        return v;
    }
};

#if KRO_SIMD
template <class S, class F>
constexpr bool kByTiles = (sizeof(S) == 2 || sizeof(S) == 4) && std::is_same_v<F, Copy>;

// 4, 8 or 16 bytes of a tile's row.
template <ptrdiff_t bytes>
constexpr auto loadPart = bytes == 16  ? load16Bytes
                          : bytes == 8 ? load8Bytes
                                       : load4Bytes;
template <ptrdiff_t bytes>
constexpr auto storePart = bytes == 16  ? store16Bytes
                           : bytes == 8 ? store8Bytes
                                        : store4Bytes;

// Rows of four samples become columns.
template <ptrdiff_t bytes>
inline void transpose(__m128i (&row)[4]) {
    const __m128i a = row[0], b = row[1], c = row[2], d = row[3];
    if constexpr (bytes == 4) {
        const __m128i ab0 = _mm_unpacklo_epi32(a, b), cd0 = _mm_unpacklo_epi32(c, d);
        const __m128i ab2 = _mm_unpackhi_epi32(a, b), cd2 = _mm_unpackhi_epi32(c, d);
        row[0] = _mm_unpacklo_epi64(ab0, cd0);
        row[1] = _mm_unpackhi_epi64(ab0, cd0);
        row[2] = _mm_unpacklo_epi64(ab2, cd2);
        row[3] = _mm_unpackhi_epi64(ab2, cd2);
    } else {
        const __m128i ab = _mm_unpacklo_epi16(a, b), cd = _mm_unpacklo_epi16(c, d);
        row[0] = _mm_unpacklo_epi32(ab, cd);
        row[1] = _mm_srli_si128(row[0], 8);
        row[2] = _mm_unpackhi_epi32(ab, cd);
        row[3] = _mm_srli_si128(row[2], 8);
    }
}

// Groups of more than two channels in all. Inlined, the loops would run short of registers.
template <ptrdiff_t size, class T>
__attribute__((noinline)) void interleaveTiles(const T *const *ppSrc, ptrdiff_t channels, ptrdiff_t length, T *dst,
                                               ptrdiff_t start) {
    const T *src[size];
    for (ptrdiff_t k = 0; k < size; k++) src[k] = ppSrc[k] + start;
    ptrdiff_t i = 0;
    if constexpr (size > 1) {
        for (; i + 4 <= length; i += 4, dst += 4 * channels) {
            __m128i tile[4] = {};
            for (ptrdiff_t k = 0; k < size; k++) tile[k] = loadPart<4 * sizeof(T)>(src[k] + i);
            transpose<sizeof(T)>(tile);
            for (ptrdiff_t k = 0; k < 4; k++) storePart<size * sizeof(T)>(dst + k * channels, tile[k]);
        }
    }
    for (; i < length; i++, dst += channels)
        for (ptrdiff_t k = 0; k < size; k++) store(dst + k, load<T>(src[k] + i));
}

template <ptrdiff_t size, class T>
__attribute__((noinline)) void deinterleaveTiles(const T *src, ptrdiff_t channels, ptrdiff_t length, T *const *ppDst,
                                                 ptrdiff_t start) {
    T *dst[size];
    for (ptrdiff_t k = 0; k < size; k++) dst[k] = ppDst[k] + start;
    ptrdiff_t i = 0;
    if constexpr (size > 1) {
        for (; i + 4 <= length; i += 4, src += 4 * channels) {
            __m128i tile[4];
            for (ptrdiff_t k = 0; k < 4; k++) tile[k] = loadPart<size * sizeof(T)>(src + k * channels);
            transpose<sizeof(T)>(tile);
            for (ptrdiff_t k = 0; k < size; k++) storePart<4 * sizeof(T)>(dst[k] + i, tile[k]);
        }
    }
    for (; i < length; i++, src += channels)
        for (ptrdiff_t k = 0; k < size; k++) store(dst[k] + i, load<T>(src + k));
}

#endif

// From sample `start` of each channel on.
template <class S, class D, class F>
inline void interleave(const S *const *ppSrc, ptrdiff_t channels, ptrdiff_t length, D *pDst, F convert,
                       ptrdiff_t start = 0) {
    forChannelGroups(channels, [=](ptrdiff_t first, auto size, auto channels) {
#if KRO_SIMD
        if constexpr (kByTiles<S, F>)
            if (channels > 2) return interleaveTiles<size>(ppSrc + first, channels, length, pDst + first, start);
#endif
        const Any<S> *src[size];
        for (ptrdiff_t k = 0; k < size; k++) src[k] = anyAddress(ppSrc[first + k] + start);
        auto *dst = anyAddress(pDst + first);
#pragma GCC ivdep
        for (ptrdiff_t i = 0; i < length; i++)
            for (ptrdiff_t k = 0; k < size; k++) dst[i * channels + k].v = convert(src[k][i].v);
    });
}

template <class S, class D, class F>
inline void deinterleave(const S *pSrc, ptrdiff_t channels, ptrdiff_t length, D *const *ppDst, F convert,
                         ptrdiff_t start = 0) {
    forChannelGroups(channels, [=](ptrdiff_t first, auto size, auto channels) {
#if KRO_SIMD
        if constexpr (kByTiles<S, F>)
            if (channels > 2) return deinterleaveTiles<size>(pSrc + first, channels, length, ppDst + first, start);
#endif
        Any<D> *dst[size];
        for (ptrdiff_t k = 0; k < size; k++) dst[k] = anyAddress(ppDst[first + k] + start);
        const auto *src = anyAddress(pSrc + first);
#pragma GCC ivdep
        for (ptrdiff_t i = 0; i < length; i++)
            for (ptrdiff_t k = 0; k < size; k++) dst[k][i].v = convert(src[i * channels + k].v);
    });
}

}  // namespace signal

}  // namespace kro::KRO_VARIANT

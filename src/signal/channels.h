// Between one interleaved array and an array a channel, with a conversion on the way. The arrays must not overlap.
#pragma once

#include "core/variant.h"

namespace kro::KRO_VARIANT {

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

template <class S, class D, class F>
inline void interleave(const S *const *ppSrc, ptrdiff_t channels, ptrdiff_t length, D *pDst, F convert) {
    forChannelGroups(channels, [=](ptrdiff_t first, auto size, auto channels) {
        const Any<S> *src[size];
        for (ptrdiff_t k = 0; k < size; k++) src[k] = anyAddress(ppSrc[first + k]);
        auto *dst = anyAddress(pDst + first);
#pragma GCC ivdep
        for (ptrdiff_t i = 0; i < length; i++)
            for (ptrdiff_t k = 0; k < size; k++) dst[i * channels + k].v = convert(src[k][i].v);
    });
}

template <class S, class D, class F>
inline void deinterleave(const S *pSrc, ptrdiff_t channels, ptrdiff_t length, D *const *ppDst, F convert) {
    forChannelGroups(channels, [=](ptrdiff_t first, auto size, auto channels) {
        Any<D> *dst[size];
        for (ptrdiff_t k = 0; k < size; k++) dst[k] = anyAddress(ppDst[first + k]);
        const auto *src = anyAddress(pSrc + first);
#pragma GCC ivdep
        for (ptrdiff_t i = 0; i < length; i++)
            for (ptrdiff_t k = 0; k < size; k++) dst[k][i].v = convert(src[i * channels + k].v);
    });
}

}  // namespace kro::KRO_VARIANT

// Copying and setting pixels, which are moved as bytes whatever their samples are.
#pragma once

#include <cstring>
#include <numeric>

#include "core/variant.h"
#include "simd/registers.h"

namespace kro::KRO_VARIANT::pixelops {

// The pixels whose mask byte isn't 0. Without `advance`, all come from the first one of the source.
template <size_t size, bool advance>
void copyMasked(const void *pSrc, void *pDst, int32_t len, const uint8_t *pMask) {
    const auto *src = static_cast<const uint8_t *>(pSrc);
    auto *dst = static_cast<uint8_t *>(pDst);
    for (ptrdiff_t i = 0; i < len; i++, dst += size, src += advance ? size : 0)
        if (pMask[i]) std::memcpy(dst, src, size);
}

// Repeats the pattern's first pixel over `len` bytes.
template <size_t size>
void setPixels(const void *pPattern, void *pDst, int32_t len, [[maybe_unused]] int32_t nonTemporal) {
    constexpr ptrdiff_t block = 16, period = std::lcm(size, block);
    auto *const dst = static_cast<uint8_t *>(pDst);
    uint8_t pattern[period + block];
    for (size_t i = 0; i < sizeof pattern; i++) pattern[i] = static_cast<const uint8_t *>(pPattern)[i % size];
    ptrdiff_t done = 0;
#if KRO_SIMD
    const ptrdiff_t head = -reinterpret_cast<uintptr_t>(dst) % block;
    if (nonTemporal && len >= head + block) {
        std::memcpy(dst, pattern, head);
        for (done = head; done + block <= len; done += block)
            _mm_stream_si128(reinterpret_cast<__m128i *>(dst + done), load16Bytes(pattern + done % period));
        _mm_sfence();
    }
#endif
    for (; done < len; done++) dst[done] = pattern[done % period];
}

// The first `moved` samples of each pixel. `len` counts the samples of the narrower side.
template <int srcStride, int dstStride, int moved, class T>
void copySamples(const T *pSrc, T *pDst, int32_t len) {
    const ptrdiff_t pixels = len / (srcStride < dstStride ? srcStride : dstStride);
    for (ptrdiff_t i = 0; i < pixels; i++)
        for (int c = 0; c < moved; c++) store(pDst + i * dstStride + c, load<T>(pSrc + i * srcStride + c));
}

// Source and destination may be the same.
template <class T>
inline void CopyRowKernel(const T *src, T *dst, ptrdiff_t count) {
    std::memmove(dst, src, count * sizeof *src);
}

template <class T>
inline KroStatus CopyRect(const T *pSrc, int32_t srcStep, T *pDst, int32_t dstStep, int32_t width, int32_t height) {
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    if (width < 1 || height < 1) return kroStatusBadSize;
    for (ptrdiff_t y = 0; y < height; y++) CopyRowKernel(rowAt(pSrc, srcStep, y), rowAt(pDst, dstStep, y), width);
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT::pixelops

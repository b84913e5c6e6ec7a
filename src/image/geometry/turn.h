// Quarter and half turns: every destination pixel is a copy of one in the source. P is the size of a pixel in bytes.
#pragma once

#include <algorithm>
#include <cstring>

#include "simd/registers.h"

namespace kro::KRO_VARIANT::warp {

// Destination pixel (x, y) comes from src + x * right + y * down. Copying `more` bytes than a pixel has can be faster;
// the next pixel overwrites them.
template <int P, int more = 0>
void turnPixels(const uint8_t *src, ptrdiff_t right, ptrdiff_t down, uint8_t *dst, ptrdiff_t step, int width,
                int height) {
    constexpr int strip = 16;  // source rows that stay in the cache
    for (int first = 0; first < width; first += strip) {
        const int last = std::min(strip, width - first) - 1;
        for (int y = 0; y < height; y++) {
            const uint8_t *from = src + first * right + y * down;
            uint8_t *to = dst + y * step + ptrdiff_t{P} * first;
            for (int x = 0; x < last; x++) std::memcpy(to + x * P, from + x * right, P + more);
            std::memcpy(to + last * P, from + last * right, P);
        }
    }
}

#if KRO_SIMD

// Eight rows of eight bytes become columns.
inline void transposeBytes(const uint8_t *src, ptrdiff_t srcStep, uint8_t *dst, ptrdiff_t dstStep) {
    __m128i a[8], b[4];
    for (int i = 0; i < 8; i++) a[i] = load8Bytes(src + i * srcStep);
    for (int i = 0; i < 4; i++) b[i] = _mm_unpacklo_epi8(a[2 * i], a[2 * i + 1]);
    const __m128i left[] = {_mm_unpacklo_epi16(b[0], b[1]), _mm_unpackhi_epi16(b[0], b[1])};
    const __m128i right[] = {_mm_unpacklo_epi16(b[2], b[3]), _mm_unpackhi_epi16(b[2], b[3])};
    for (int i = 0; i < 8; i += 2) {
        const __m128i two =
            i % 4 ? _mm_unpackhi_epi32(left[i / 4], right[i / 4]) : _mm_unpacklo_epi32(left[i / 4], right[i / 4]);
        store8Bytes(dst + i * dstStep, two);
        store8Bytes(dst + (i + 1) * dstStep, _mm_unpackhi_epi64(two, two));
    }
}

// Four rows of four pixels of 32 bits become columns.
inline void transposePixels(const uint8_t *src, ptrdiff_t srcStep, uint8_t *dst, ptrdiff_t dstStep) {
    __m128 rows[4];
    for (int i = 0; i < 4; i++) rows[i] = _mm_castsi128_ps(load16Bytes(src + i * srcStep));
    _MM_TRANSPOSE4_PS(rows[0], rows[1], rows[2], rows[3]);
    for (int i = 0; i < 4; i++) store16Bytes(dst + i * dstStep, _mm_castps_si128(rows[i]));
}

#endif

// A quarter turn: down is a pixel to the right or to the left.
template <int P>
void turnQuarter(const uint8_t *src, ptrdiff_t right, ptrdiff_t down, uint8_t *dst, ptrdiff_t step, int width,
                 int height) {
    if constexpr (P == 3) {
        // Nothing may be read behind the rightmost pixels of the source: they go to the first row or to the last.
        const int edge = down < 0 ? 0 : height - 1, rest = down < 0 ? 1 : 0;
        turnPixels<3>(src + edge * down, right, down, dst + edge * step, step, width, 1);
        turnPixels<3, 1>(src + rest * down, right, down, dst + rest * step, step, width, height - 1);
    } else {
        int wide = 0, high = 0;  // what blocks cover
#if KRO_SIMD
        constexpr int block = P == 1 ? 8 : 4, strip = 64;
        wide = width / block * block;
        high = height / block * block;
        for (int first = 0; first < wide; first += strip)
            for (int y = 0; y < high; y += block)
                for (int x = first; x < std::min(first + strip, wide); x += block) {
                    // Blocks are read from left to right.
                    const int start = down < 0 ? y + block - 1 : y;
                    (P == 1 ? transposeBytes : transposePixels)(src + x * right + start * down, right,
                                                                dst + start * step + ptrdiff_t{P} * x,
                                                                down < 0 ? -step : step);
                }
#endif
        turnPixels<P>(src + wide * right, right, down, dst + ptrdiff_t{P} * wide, step, width - wide, high);
        turnPixels<P>(src + high * down, right, down, dst + high * step, step, width, height - high);
    }
}

// A half turn: rows are read backwards.
template <int P>
void turnHalf(const uint8_t *src, ptrdiff_t srcStep, uint8_t *dst, ptrdiff_t dstStep, int width, int height) {
    for (int y = 0; y < height; y++, src -= srcStep, dst += dstStep)
        for (ptrdiff_t x = 0; x < width; x++) std::memcpy(dst + x * P, src - x * P, P);
}

}  // namespace kro::KRO_VARIANT::warp

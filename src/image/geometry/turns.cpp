// Quarter and half turns: every destination pixel is a copy of one in the source, byte by byte.
#include <algorithm>
#include <cstring>

#include "image/geometry/engine.h"
#include "simd/registers.h"

namespace kro::KRO_VARIANT::warp {

namespace {

// Destination pixel (x, y) comes from src + x * right + y * down. Writing more bytes than a pixel has can be faster;
// the next pixel overwrites them.
template <int size, int written>
void TransposeCopy(const uint8_t *src, ptrdiff_t right, ptrdiff_t down, uint8_t *dst, ptrdiff_t step, int width,
                   int height) {
    constexpr int strip = 16;  // source rows that stay in the cache
    for (int first = 0; first < width; first += strip) {
        const int last = std::min(strip, width - first) - 1;
        for (int y = 0; y < height; y++) {
            const uint8_t *from = src + first * right + y * down;
            uint8_t *to = dst + y * step + ptrdiff_t{size} * first;
            for (int x = 0; x < last; x++) std::memcpy(to + x * size, from + x * right, written);
            std::memcpy(to + last * size, from + last * right, std::min(size, written));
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
template <int size, int written>
void turnQuarter(const uint8_t *src, ptrdiff_t right, ptrdiff_t down, uint8_t *dst, ptrdiff_t step, int width,
                 int height) {
    if constexpr (size == 3) {
        // Nothing may be read behind the rightmost pixels of the source: they go to the first row or to the last.
        const int edge = down < 0 ? 0 : height - 1, rest = down < 0 ? 1 : 0;
        TransposeCopy<3, 3>(src + edge * down, right, down, dst + edge * step, step, width, 1);
        TransposeCopy<3, 4>(src + rest * down, right, down, dst + rest * step, step, width, height - 1);
        return;
    }
    int wide = 0, high = 0;  // what blocks cover
#if KRO_SIMD
    if constexpr (size == written && (size == 1 || size == 4)) {
        constexpr int block = size == 1 ? 8 : 4, strip = 64;
        wide = width / block * block;
        high = height / block * block;
        for (int first = 0; first < wide; first += strip)
            for (int y = 0; y < high; y += block)
                for (int x = first; x < std::min(first + strip, wide); x += block) {
                    // Blocks are read from left to right.
                    const int start = down < 0 ? y + block - 1 : y;
                    (size == 1 ? transposeBytes : transposePixels)(src + x * right + start * down, right,
                                                                   dst + start * step + ptrdiff_t{size} * x,
                                                                   down < 0 ? -step : step);
                }
    }
#endif
    TransposeCopy<size, written>(src + wide * right, right, down, dst + ptrdiff_t{size} * wide, step, width - wide,
                                 high);
    TransposeCopy<size, written>(src + high * down, right, down, dst + high * step, step, width, height - high);
}

// A half turn: rows are read backwards.
template <int size, int written>
void turnHalf(const uint8_t *src, ptrdiff_t srcStep, uint8_t *dst, ptrdiff_t dstStep, int width, int height) {
    for (int y = 0; y < height; y++, src -= srcStep, dst += dstStep)
        for (ptrdiff_t x = 0; x < width; x++) std::memcpy(dst + x * size, src - x * size, written);
}

template <GeomLayoutCode code>
constexpr int kImages = isPlanar(code) ? channelsOf(code) : 1;

template <GeomLayoutCode code>
void Rotate180Kernel(const void *src, void *dst, int32_t rows, int32_t cols, ptrdiff_t srcStep, ptrdiff_t dstStep,
                     int32_t) {
    for (int i = 0; i < kImages<code>; i++)
        turnHalf<pixelSizeOf(code), writtenSizeOf(code)>(channelAt(src, isPlanar(code), i, 0), srcStep,
                                                         channelAt(dst, isPlanar(code), i, 0), dstStep, cols, rows);
}

template <GeomLayoutCode code>
void Rotate90Kernel(const void *src, void *dst, int32_t rows, int32_t cols, ptrdiff_t srcStep, ptrdiff_t dstStep,
                    int32_t dir) {
    if (rows < 1 || cols < 1) return;
    for (int i = 0; i < kImages<code>; i++)
        turnQuarter<pixelSizeOf(code), writtenSizeOf(code)>(channelAt(src, isPlanar(code), i, 0), srcStep,
                                                            dir * ptrdiff_t{pixelSizeOf(code)},
                                                            channelAt(dst, isPlanar(code), i, 0), dstStep, cols, rows);
}

}  // namespace

#define KRO_HALF(code) Rotate180Kernel<code>
#define KRO_QUARTER(code) Rotate90Kernel<code>

const RotateExactKernel RotateExactKernelTable[48] = {KRO_GROUPS(KRO_HALF), KRO_LAYOUTS(KRO_HALF, kGeom64f),
                                                      KRO_GROUPS(KRO_QUARTER), KRO_LAYOUTS(KRO_QUARTER, kGeom64f)};

}  // namespace kro::KRO_VARIANT::warp

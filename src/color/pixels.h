// Pixel formats, and how single pixels are read and written.
#pragma once

#include "core/variant.h"

namespace kro::KRO_VARIANT::color {

// The channels of one pixel (int) or of a register full of pixels. The fourth is black or alpha.
template <class T>
struct Pixel {
    T r, g, b, k;
};

template <class T>
inline Pixel<T> operator+(const Pixel<T> &p, const Pixel<T> &q) {
    return {p.r + q.r, p.g + q.g, p.b + q.b, p.k};
}

// bytesEach: 1 stands for a plane a channel.
// blue: blue comes first, which in 16-bit pixels means the low bits.
// green: the bits of green in 16-bit pixels.
// inks: cyan, magenta, yellow, black; the first three are the complements of red, green and blue.
template <int bytesEach, bool blue = false, int green = 0, bool inks = false>
struct PixelFormat {
    static constexpr int kBytes = bytesEach, kGreenBits = green;
    static constexpr bool kPlanes = bytesEach == 1, kBlueFirst = blue, kInks = inks;
};

using Rgb = PixelFormat<3>;
using Bgr = PixelFormat<3, true>;
using Rgba = PixelFormat<4>;
using Bgra = PixelFormat<4, true>;
using RgbPlanes = PixelFormat<1>;
using Rgb555 = PixelFormat<2, false, 5>;
using Bgr555 = PixelFormat<2, true, 5>;
using Rgb565 = PixelFormat<2, false, 6>;
using Bgr565 = PixelFormat<2, true, 6>;
using Cmyk = PixelFormat<4, false, 0, true>;
using CmykPlanes = PixelFormat<1, false, 0, true>;

inline int complement(int sample) { return 255 - sample; }

// Channels in the order of memory, or of bits from the lowest, to red, green, blue; and the other way round.
template <class F, class T>
inline Pixel<T> reorder(const Pixel<T> &c) {
    if constexpr (F::kInks)
        return {complement(c.r), complement(c.g), complement(c.b), c.k};
    else
        return F::kBlueFirst ? Pixel<T>{c.b, c.g, c.r, c.k} : c;
}

// The fields of a 16-bit pixel as 8-bit samples, whose low bits stay 0. T has 16 bits or more.
template <class F, class T>
inline Pixel<T> UnpackBGR(T w) {
    constexpr int n = F::kGreenBits;
    return reorder<F>(Pixel<T>{(w << 3) & 248, (w >> (n - 3)) & (n == 6 ? 252 : 248), (w >> (n + 2)) & 248, 0});
}

// The top bits of each sample; a spare bit 15 stays 0.
template <class F, class T>
inline T PackBGR(const Pixel<T> &c) {
    constexpr int n = F::kGreenBits;
    const Pixel<T> p = reorder<F>(c);
    return (p.r >> 3) | ((p.g & (n == 6 ? 252 : 248)) << (n - 3)) | ((p.b & 248) << (n + 2));
}

// Pixel x of the rows that start `offset` bytes into each plane; interleaved formats have one plane.
template <class F>
inline Pixel<int> readPixel(const uint8_t *const *planes, ptrdiff_t offset, ptrdiff_t x) {
    const uint8_t *p = planes[0] + offset + x * F::kBytes;
    if constexpr (F::kBytes == 2)
        return UnpackBGR<F, int>(load<uint16_t>(p));
    else if constexpr (F::kPlanes)
        return reorder<F>(
            Pixel<int>{*p, planes[1][offset + x], planes[2][offset + x], F::kInks ? planes[3][offset + x] : 0});
    else
        return reorder<F>(Pixel<int>{p[0], p[1], p[2], F::kBytes == 4 ? p[3] : 0});
}

// The samples lie in 0..255.
template <class F>
inline void writePixel(uint8_t *const *planes, ptrdiff_t offset, ptrdiff_t x, const Pixel<int> &c) {
    uint8_t *p = planes[0] + offset + x * F::kBytes;
    if constexpr (F::kBytes == 2) return store<uint16_t>(p, PackBGR<F>(c));
    const Pixel<int> v = reorder<F>(c);
    if constexpr (F::kPlanes) {
        *p = v.r, planes[1][offset + x] = v.g, planes[2][offset + x] = v.b;
        if constexpr (F::kInks) planes[3][offset + x] = v.k;
    } else {
        p[0] = v.r, p[1] = v.g, p[2] = v.b;
        if constexpr (F::kBytes == 4) p[3] = v.k;
    }
}

}  // namespace kro::KRO_VARIANT::color

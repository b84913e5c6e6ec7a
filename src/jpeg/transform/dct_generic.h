// Blocks of 8x8 in 32-bit fixed point: the arithmetic of q0. dct_lanes.h offers the same functions for q1 to q6;
// results differ by one unit at most.
//
// The transform (ITU-T T.81, A.3.3) is a pass over the rows and one over the columns. A pass adds and subtracts
// mirrored values, which leaves two halves: the even frequencies come from sums, the odd ones from differences. Within
// a half, pairs are rotated with three multiplications in place of four: x * c + y * s and y * c - x * s share (x + y)
// * c and need the factors s - c and s + c besides.
//
// With c(k) for the cosine of k * pi / 16, whose sine is c(8 - k), the factors are, in units of 1 / 32768:
//      6393  c(7)        25746  c(1) - c(7)    38531  c(1) + c(7)     32138  c(1)
//     27246  c(3)         9041  c(3) - c(5)    45451  c(3) + c(5)     18205  c(5)
//     17734  c(6) * r    25080  (c(2) - c(6)) * r    60547  (c(2) + c(6)) * r    42813  c(2) * r    46341  r = sqrt(2)
// and in units of 1 / 4096:
//       799  c(7)         3218  c(1) - c(7)     4816  c(1) + c(7)      5793  r
//      3406  c(3)         1130  c(3) - c(5)     5681  c(3) + c(5)
#pragma once

#include <cstring>

#include "core/variant.h"
#include "jpeg/transform/quantise.h"

namespace kro::KRO_VARIANT::jpeg {

struct Block {
    int16_t v[64];
};

inline Block loadBlock(const int16_t *src, ptrdiff_t step = 16) {
    Block b;
    for (int i = 0; i < 8; i++) std::memcpy(b.v + 8 * i, rowAt(src, step, i), 16);
    return b;
}

// Samples without their level.
inline Block loadSamples(const uint8_t *src, ptrdiff_t step, int level) {
    Block b;
    for (int i = 0; i < 64; i++) b.v[i] = rowAt(src, step, i / 8)[i % 8] - level;
    return b;
}

inline void storeBlock(const Block &b, int16_t *dst, ptrdiff_t step = 16) {
    for (int i = 0; i < 8; i++) std::memcpy(rowAt(dst, step, i), b.v + 8 * i, 16);
}

// The first size x size values of the block, in rows of that length.
template <int size = 8>
inline void storeSamples(const Block &b, uint8_t *dst, ptrdiff_t step, int level) {
    for (int i = 0; i < size * size; i++) rowAt(dst, step, i / size)[i % size] = saturate<uint8_t>(b.v[i] + level);
}

inline Block DequantizeBlock16s(const int16_t *src, const uint16_t *table) {
    Block b;
    for (int i = 0; i < 64; i++) b.v[i] = dequantised(anyAddress(src)[i].v, anyAddress(table)[i].v);
    return b;
}

inline void QuantizeByReciprocal16s(Block &b, const uint16_t *table) {
    for (int i = 0; i < 64; i++) b.v[i] = quantised(b.v[i], anyAddress(table)[i].v);
}

// Eight values, `stride` apart, to their frequencies; in rows scaled by 8, which the columns take back. Differences of
// 9-bit samples need more than 32 bits.
template <int stride>
inline void forwardPass(int16_t *v) {
    constexpr bool columns = stride == 8;
    int64_t x[8];
    for (int i = 0; i < 8; i++) x[i] = v[i * stride];
    const int64_t s07 = x[0] + x[7], s16 = x[1] + x[6], s25 = x[2] + x[5], s34 = x[3] + x[4];
    const int64_t d07 = x[0] - x[7], d16 = x[1] - x[6], d25 = x[2] - x[5], d34 = x[3] - x[4];
    const int64_t e0 = s07 + s34, e1 = s07 - s34, e2 = s16 + s25, e3 = s16 - s25, z = (e1 + e3) * 17734;
    const int64_t a = (d34 * 46341 + 2048) >> 12, b = (d07 * 46341 + 2048) >> 12;
    const int64_t m1 = 8 * (d16 - d25), m2 = 8 * (d16 + d25), o1 = m1 + a, o2 = a - m1, o3 = m2 + b, o4 = b - m2;
    const int64_t z1 = (o3 + o1) * 799, z2 = (o4 + o2) * 3406;
    const auto rounded = [](int64_t s) { return columns ? (s + (1 << 20)) >> 21 : (s + 2048) >> 12; };
    const auto outer = [](int64_t s) { return columns ? (s + 32) >> 6 : 8 * s; };
    v[0 * stride] = outer(e0 + e2);
    v[1 * stride] = rounded(z1 + o3 * 3218);
    v[2 * stride] = rounded(e1 * 25080 + z);
    v[3 * stride] = rounded(z2 - o2 * 5681);
    v[4 * stride] = outer(e0 - e2);
    v[5 * stride] = rounded(z2 - o4 * 1130);
    v[6 * stride] = rounded(z - e3 * 60547);
    v[7 * stride] = rounded(z1 - o1 * 4816);
}

inline void DCT8x8Fwd16s(Block &b) {
    for (int i = 0; i < 8; i++) forwardPass<1>(b.v + 8 * i);
    for (int i = 0; i < 8; i++) forwardPass<8>(b.v + i);
}

// Sums of the inverse passes wrap in 32 bits and their results in 16; valid blocks stay far inside. The columns leave
// three fractional bits, which the rows take back.
constexpr int kColumnShift = 12, kRowShift = 21;

template <int shift>
inline int16_t rounded(uint32_t v) {
    return static_cast<int32_t>(v + (1u << (shift - 1))) >> shift;
}

// v * sqrt(2), for sums in units of 1 / 32768
inline uint32_t timesRoot2(uint32_t v) { return (static_cast<int32_t>(v + 2048) >> 12) * 5793u; }

// Eight outputs from their even and odd parts.
template <int shift>
inline void butterflies(const uint32_t (&even)[4], const uint32_t (&odd)[4], int16_t *out, int stride) {
    for (int i = 0; i < 4; i++) {
        out[i * stride] = rounded<shift>(even[i] + odd[i]);
        out[(7 - i) * stride] = rounded<shift>(even[i] - odd[i]);
    }
}

// One pass from the first `corner` frequencies of a row or column, in place.
template <int corner, int shift>
inline void inversePass(int16_t *v, int stride) {
    uint32_t x[8];
    for (int i = 0; i < corner; i++) x[i] = v[i * stride];
    const uint32_t d = x[0] * 32768;
    if constexpr (corner == 2) {
        butterflies<shift>({d, d, d, d},
                           {timesRoot2(32138 * x[1]), 38531 * x[1], 25745 * x[1], timesRoot2(6393 * x[1])}, v, stride);
    } else if constexpr (corner == 4) {
        const uint32_t a = 32138 * x[1] - 27246 * x[3], b = 6393 * x[1] + 18205 * x[3];
        butterflies<shift>(
            {d + 42813 * x[2], d + 17734 * x[2], d - 17734 * x[2], d - 42813 * x[2]},
            {timesRoot2(32138 * x[1] + 27246 * x[3]), a + b, a - b, timesRoot2(6393 * x[1] - 18205 * x[3])}, v, stride);
    } else {
        const uint32_t t1 = (x[3] + x[5]) * 27246, z3 = t1 - 9041 * x[5], z4 = t1 - 45451 * x[3];
        const uint32_t t2 = (x[1] + x[7]) * 6393, z1 = t2 + 25746 * x[1], z2 = t2 - 38531 * x[7];
        const uint32_t t3 = (x[2] + x[6]) * 17734, r1 = t3 + 25080 * x[2], r2 = t3 - 60547 * x[6];
        const uint32_t s = d + x[4] * 32768, m = d - x[4] * 32768;
        butterflies<shift>({s + r1, m + r2, m - r2, s - r1},
                           {timesRoot2(z1 + z3), (z1 - z3) + (z2 - z4), (z1 - z3) - (z2 - z4), timesRoot2(z2 + z4)}, v,
                           stride);
    }
}

// The samples of a block that has only its first corner x corner coefficients; the others are not looked at.
template <int corner>
inline void inverseCorner(Block &b) {
    for (int i = 0; i < corner; i++) inversePass<corner, kColumnShift>(b.v + i, 8);
    for (int i = 0; i < 8; i++) inversePass<corner, kRowShift>(b.v + 8 * i, 1);
}

inline void DCT2x2Inv16s(Block &b) { inverseCorner<2>(b); }
inline void DCT4x4Inv16s(Block &b) { inverseCorner<4>(b); }
inline void DCT8x8Inv16s(Block &b) { inverseCorner<8>(b); }

// The means over each half or quarter of a row or column. A frequency's weight is sqrt(2) times the mean of its cosine
// over the samples.
template <int size, int shift>
inline void meanPass(const int16_t *v, int stride, int16_t *out, int outStride) {
    uint32_t x[8];
    for (int i = 0; i < 8; i++) x[i] = v[i * stride];
    if constexpr (size == 2) {
        // These weights have one bit more.
        const uint32_t d = x[0] * 65536, odd = 59384 * x[1] - 20853 * x[3] + 13932 * x[5] - 11812 * x[7];
        out[0] = rounded<shift + 1>(d + odd);
        out[outStride] = rounded<shift + 1>(d - odd);
    } else {
        const uint32_t d = x[0] * 32768, e = 30274 * x[2] - 12540 * x[6];
        const uint32_t a = 41991 * x[1] + 14745 * x[3] - 9852 * x[5] - 8352 * x[7];
        const uint32_t b = 17393 * x[1] - 35598 * x[3] + 23786 * x[5] - 3460 * x[7];
        out[0 * outStride] = rounded<shift>(d + e + a);
        out[1 * outStride] = rounded<shift>(d - e + b);
        out[2 * outStride] = rounded<shift>(d - e - b);
        out[3 * outStride] = rounded<shift>(d + e - a);
    }
}

// The block's samples at a half (size 4) or a quarter (size 2) of its width and height, each the mean of those it
// covers.
template <int size>
inline void storeMeans(const Block &b, uint8_t *dst, ptrdiff_t step) {
    int16_t columns[8 * size];
    Block means;
    for (int i = 0; i < 8; i++) meanPass<size, kColumnShift>(b.v + i, 8, columns + i, 8);
    for (int i = 0; i < size; i++) meanPass<size, kRowShift>(columns + 8 * i, 1, means.v + size * i, 1);
    storeSamples<size>(means, dst, step, 128);
}

inline void DCT8x8To2x2InvLS16s8u(const Block &b, uint8_t *dst, ptrdiff_t step) { storeMeans<2>(b, dst, step); }
inline void DCT8x8To4x4InvLS16s8u(const Block &b, uint8_t *dst, ptrdiff_t step) { storeMeans<4>(b, dst, step); }

}  // namespace kro::KRO_VARIANT::jpeg

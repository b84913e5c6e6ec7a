// Linear interpolation in 16-bit integers: along rows to six fraction bits, then between two rows.
#pragma once

#include <cstring>

#include "image/resize/picker.h"

namespace kro::KRO_VARIANT {

// The weight of the second of two samples is out of this.
constexpr int kWhole = 16384;

// a + (b - a) * weight with some fraction bits, halves up, for samples that lie `stride` bytes apart. Written so that
// nothing exceeds 16 bits, which the compiler turns into one instruction for the product and its rounding.
template <int bits, int stride = 1>
inline void blend(const uint8_t *__restrict a, const uint8_t *__restrict b, const int16_t *__restrict weight,
                  int16_t *__restrict out, ptrdiff_t count) {
    for (ptrdiff_t i = 0; i < count; i++) {
        const int from = a[i * stride], to = b[i * stride];
        const auto distance = static_cast<int16_t>((to - from) * (2 << bits));
        out[i] = static_cast<int16_t>((from << bits) + (((distance * weight[i] >> 14) + 1) >> 1));
    }
}

// Bytes from two rows with six fraction bits.
inline void blendRows(const int16_t *__restrict upper, const int16_t *__restrict lower, int weight,
                      uint8_t *__restrict dst, ptrdiff_t count) {
    if (weight == kWhole) upper = lower, weight = 0;  // twice as much doesn't fit 16 bits
    const auto twice = static_cast<int16_t>(2 * weight);
    for (ptrdiff_t i = 0; i < count; i++) {
        const auto distance = static_cast<int16_t>(2 * (lower[i] - upper[i]));
        dst[i] = static_cast<uint8_t>(static_cast<int16_t>(upper[i] + (distance * twice >> 16) + 32) >> 6);
    }
}

struct LinearTap {
    int first, weight;  // the pixels first and first + 1, and the weight of the second
    int outside;        // -1 and 1: beyond the first and the last centre
};

inline LinearTap linearTap(const Axis &axis, int i) {
    const double position = axis.centre(i, 0.5);
    if (position < 0) return {0, 0, -1};
    if (position >= axis.size - 1) return axis.size > 1 ? LinearTap{axis.size - 2, kWhole, 1} : LinearTap{0, 0, 1};
    const int first = static_cast<int>(position);
    return {first, static_cast<int>((position - first) * kWhole + 1e-7), 0};
}

template <int C>
KroStatus resizeLinear(Image<const uint8_t> src, Image<uint8_t> dst, const Axis &x, const Axis &y, WorkBuffer &work) {
    // The two samples of one channel are fetched together, the two pixels of others one after the other.
    constexpr int fetched = C == 1 ? 2 : C;
    const ptrdiff_t count = ptrdiff_t{C} * x.count;
    const size_t room = Picker<fetched>::tableSize(x.count);
    int16_t *weight, *rows;
    uint8_t *table;
    if (!work.arrays(weight, count, rows, 2 * count, table, room)) return kroStatusNoMemory;
    auto *first = reinterpret_cast<int32_t *>(rows);  // until there are rows
    for (int i = 0; i < x.count; i++) {
        const LinearTap tap = linearTap(x, i);
        first[i] = tap.first * C;
        for (int c = 0; c < C; c++) weight[i * C + c] = tap.weight;
    }
    const ptrdiff_t size = ptrdiff_t{C} * (x.size > 1 ? x.size : 2);
    const Picker<fetched> pick(
        x.count, [&](int i) { return first[i]; }, size - (2 * C - fetched), table, room);

    const auto blendColumns = [&](auto bits, int line, int16_t *out) {
        constexpr int pixels = 256;
        const uint8_t *row = src.row(line);
        uint8_t twice[2 * C], taps[2 * C * pixels];
        if (x.size == 1) {
            std::memcpy(twice, row, C);
            std::memcpy(twice + C, row, C);
            row = twice;
        }
        for (ptrdiff_t i = 0; i < x.count; i += pixels) {
            const ptrdiff_t end = i + pixels < x.count ? i + pixels : x.count;
            pick(row, i, end, taps);
            if constexpr (C == 1) {
                blend<bits, 2>(taps, taps + 1, weight + i, out + i, end - i);
            } else {
                pick(row + C, i, end, taps + C * pixels);
                blend<bits>(taps, taps + C * pixels, weight + i * C, out + i * C, (end - i) * C);
            }
        }
    };
    RowRing<int16_t> ring(rows, count, 2);
    int previous = 0;
    for (int i = 0; i < y.count; i++) {
        const LinearTap tap = linearTap(y, i);
        uint8_t *to = dst.row(i);
        if (!tap.outside) {
            ring.moveTo(tap.first,
                        [&](int line) { blendColumns(std::integral_constant<int, 6>(), line, ring.row(line)); });
            blendRows(ring.row(tap.first), ring.row(tap.first + 1), tap.weight, to, count);
        } else if (previous == tap.outside) {
            std::memcpy(to, dst.row(i - 1), count);
        } else {  // rounded once; such rows come before and after all that need the ring
            blendColumns(std::integral_constant<int, 0>(), tap.outside < 0 ? 0 : y.size - 1, rows);
            for (ptrdiff_t k = 0; k < count; k++) to[k] = static_cast<uint8_t>(rows[k]);
        }
        previous = tap.outside;
    }
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

// Nearest and linear resizing of bytes by whole ratios, for speed alone: the general methods give the same results. All
// positions then lie equally far apart and in the same place of their pixels: at its centre, where nearest and linear
// take the pixel itself, or between pixels, where linear takes the mean of four.
#pragma once

#include <cmath>

#include "image/resize/square_blocks.h"
#include "simd/words.h"

namespace kro::KRO_VARIANT::resize {

inline bool isWhole(double v) { return v == std::floor(v); }

// The pixels that the positions along an axis lie at or after, where they are equally far apart.
struct Grid {
    const int size, count;  // as in the axis
    int first = 0, distance = 0;
    double fraction = -1;  // of the way to the next pixel: 0 or 1/2; -1 without a grid
    bool inside = false;   // no tap lies outside the image

    explicit Grid(const Axis &axis) : size(axis.size), count(axis.count) {
        if (!isWhole(axis.scale) || !isWhole(2 * axis.shift) || axis.scale > axis.size) return;
        const double position = axis.centre(0, 0.5);
        fraction = position - std::floor(position);
        inside = position >= 0 && axis.centre(axis.count - 1, 0.5) <= axis.size - 1;
        if (inside) first = static_cast<int>(position), distance = static_cast<int>(axis.scale);
    }
};

#if KRO_SIMD

// Pixels of four bytes, twice each; row(i) is the source of row i. Memory sets the pace here, and it is fastest where
// every row is written the same way. False where the axis isn't doubled from the edge of a pixel on.
template <class T, class Rows>
bool doublePixels(Image<const T> src, Image<T> dst, const Axis &x, int height, Rows row) {
    const double left = x.begin * x.scale + x.shift;
    const int count = x.count / 2;
    if (x.scale != 0.5 || x.count % 2 || count < 8 || !isWhole(left) || left < 0 || left + count > x.size) return false;
    for (int i = 0; i < height; i++) {
        const char *from = reinterpret_cast<const char *>(src.row(row(i))) + 4 * static_cast<ptrdiff_t>(left);
        char *to = reinterpret_cast<char *>(dst.row(i));
        forEachRun<32>(ptrdiff_t{4} * count, [=](ptrdiff_t run) {
            for (ptrdiff_t k = run; k < run + 32; k += 16) {
                const __m128i pixels = load16Bytes(from + k);
                store16Bytes(to + 2 * k, _mm_unpacklo_epi32(pixels, pixels));
                store16Bytes(to + 2 * k + 16, _mm_unpackhi_epi32(pixels, pixels));
            }
        });
    }
    return true;
}

#endif

#if KRO_WORDS

// Byte `phase` of every two or four.
template <int distance>
inline Vector thinBytes(const uint8_t *p, int phase) {
    const auto part = [&](int i) { return KRO_V(srli_epi32)(loadVector(p + i * sizeof(Vector)), 8 * phase); };
    if constexpr (distance == 2) return toBytesInTurn(Words(part(0)) & 255, Words(part(1)) & 255);
    const Vector low = KRO_V(set1_epi32)(255);
    return toBytesInTurn(part(0) & low, part(1) & low, part(2) & low, part(3) & low);
}

// The first or the second of every two pixels of four bytes.
inline Vector halvePixels(const uint8_t *p, int phase) {
    const Vector a = loadLanes(p, 32), b = loadLanes(p + 16, 32);
    return phase ? chooseParts<0xDD>(a, b) : chooseParts<0x88>(a, b);
}

// The first of every few pixels of four bytes, which lie `distance` bytes apart.
inline Vector thinPixels(const uint8_t *p, ptrdiff_t distance) {
    return ofLanes([&](int lane) {
        const auto pixel = [&](int i) { return load<int32_t>(p + (4 * lane + i) * distance); };
        return _mm_setr_epi32(pixel(0), pixel(1), pixel(2), pixel(3));
    });
}

// The means of such pixels with their neighbours on the right and below, halves up.
inline Vector thinMeans(const uint8_t *p, ptrdiff_t distance, ptrdiff_t step) {
    const auto sums = [&](const uint8_t *from) {
        const Vector pairs = ofLanes([&](int lane) {
            const uint8_t *first = from + 4 * lane * distance;
            return _mm_unpacklo_epi64(load8Bytes(first), load8Bytes(first + distance));
        });
        return sumPairs(arranged<4>(pairs, kNeighbours<4>.bytes));
    };
    const auto means = [&](const uint8_t *from) { return multiplyRounded(sums(from) + sums(from + step), 32768 / 4); };
    return toBytes(means(p), means(p + 2 * distance));
}

// Takes the pixels of a grid, or with `means` those of the squares of four that begin there. False where there is no
// grid, or the general methods do as well.
template <int C>
bool takeGrid(Image<const uint8_t> src, Image<uint8_t> dst, const Grid &across, const Grid &down, bool means) {
    const ptrdiff_t count = ptrdiff_t{C} * across.count, distance = across.distance, step = src.step;
    if (C == 3 || !across.inside || !down.inside || distance < 2 || count < ptrdiff_t{sizeof(Vector)}) return false;
    const auto walk = [&](ptrdiff_t left, auto make) {
        for (int i = 0; i < down.count; i++) {
            const uint8_t *from = rowAt(src.origin + C * left, step, down.first + ptrdiff_t{i} * down.distance);
            uint8_t *to = dst.row(i);
            forEachRun<sizeof(Vector)>(count, [&](ptrdiff_t k) { storeVector(to + k, make(from + k * distance)); });
        }
        return true;
    };
    if (means) return C == 4 && walk(across.first, [=](const uint8_t *p) { return thinMeans(p, 4 * distance, step); });
    // Where all pixels are loaded, the last group must end within the row.
    const ptrdiff_t left = least<ptrdiff_t>(across.first, across.size - distance * across.count);
    const auto phase = static_cast<int>(across.first - left);
    if (left >= 0 && distance == 2)
        return walk(left, [=](const uint8_t *p) { return C == 1 ? thinBytes<2>(p, phase) : halvePixels(p, phase); });
    if (C == 4) return walk(across.first, [=](const uint8_t *p) { return thinPixels(p, 4 * distance); });
    return left >= 0 && distance == 4 && walk(left, [=](const uint8_t *p) { return thinBytes<4>(p, phase); });
}

#else

template <int C>
bool takeGrid(Image<const uint8_t>, Image<uint8_t>, const Grid &, const Grid &, bool) {
    return false;
}

#endif

}  // namespace kro::KRO_VARIANT::resize

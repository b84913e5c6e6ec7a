// Bytes resized by whole ratios, for speed alone: the general methods give the same results.
#pragma once

#include <cmath>

#include "image/resize/frame.h"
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
    if (x.scale != 0.5 || x.count % 2 || count < 4 || !isWhole(left) || left < 0 || left + count > x.size) return false;
    for (int i = 0; i < height; i++) {
        const char *from = reinterpret_cast<const char *>(src.row(row(i))) + 4 * static_cast<ptrdiff_t>(left);
        char *to = reinterpret_cast<char *>(dst.row(i));
        forEachRun<16>(ptrdiff_t{4} * count, [=](ptrdiff_t k) {
            const __m128i pixels = load16Bytes(from + k);
            store16Bytes(to + 2 * k, _mm_unpacklo_epi32(pixels, pixels));
            store16Bytes(to + 2 * k + 16, _mm_unpackhi_epi32(pixels, pixels));
        });
    }
    return true;
}

#endif

#if KRO_WORDS

// Puts samples that are added up beside each other: of sixteen bytes, or of eight words.
template <int C>
struct Neighbours {
    static constexpr int size = C == 3 ? 6 : 8;  // samples that make one vector of sums, together with as many others
    alignas(16) uint8_t bytes[16] = {}, words[16] = {};
    alignas(16) uint8_t closed[16] = {0, 1, 2, 3, 4, 5, 8, 9, 10, 11, 12, 13};  // two sixes without the gap

    constexpr Neighbours() {
        constexpr uint8_t order[4][8] = {
            {0, 1, 2, 3, 4, 5, 6, 7}, {0, 2, 1, 5, 4, 6, 3, 7}, {0, 3, 1, 4, 2, 5}, {0, 4, 1, 5, 2, 6, 3, 7}};
        for (int i = 0; i < 16; i++) {
            bytes[i] = i < 2 * size ? order[C - 1][i % size] + i / size * size : 0x80;
            words[i] = i < 2 * size ? 2 * order[C - 1][i / 2] + i % 2 : 0x80;
        }
    }
};

template <int C>
constexpr Neighbours<C> kNeighbours;

template <int C>
inline Vector arranged(Vector v, const uint8_t *places) {
    return C == 1 ? v : KRO_V(shuffle_epi8)(v, everyLane(load16Bytes(places)));
}

// Sums of 2^log columns and `rows` rows, in words. Each lane's source lies `laneStep` bytes past the one before.
template <int C, int log, int rows, int laneStep>
inline Words sumBlocks(const uint8_t *p, ptrdiff_t step) {
    constexpr const auto &order = kNeighbours<C>;
    if constexpr (log == 1) {
        Words sum = 0;
        for (int r = 0; r < rows; r++, p += step)
            sum = sum + sumPairs(arranged<C>(loadLanes<laneStep>(p), order.bytes));
        return sum;
    } else {
        const auto half = [&](const uint8_t *from) {
            const Words sums = sumBlocks<C, log - 1, rows, laneStep>(from, step);
            return KRO_V(madd_epi16)(arranged<C>(sums.v, order.words), Words(1).v);
        };
        const Vector sum = KRO_V(packs_epi32)(half(p), half(p + (order.size << (log - 1))));
        return C == 3 ? arranged<C>(sum, order.closed) : sum;
    }
}

// Blocks of 2^log pixels square, for nearly all of `width` pixels of each row; returns how many.
template <int C, int log>
int averageBlocks(Image<const uint8_t> src, Image<uint8_t> dst, int width, int height) {
    constexpr int size = Neighbours<C>::size, run = 2 * size * kLanes, shift = 2 * log;
    if (C == 3) width -= 2;  // sixteen bytes are loaded and stored for twelve
    const ptrdiff_t count = ptrdiff_t{C} * width;
    if (count < run) return 0;
    for (int y = 0; y < height; y++) {
        const uint8_t *from = src.row(ptrdiff_t{y} << log);
        const uint8_t *next = src.row(ptrdiff_t{least(y + 1, height - 1)} << log);
        uint8_t *to = dst.row(y);
        const auto mean = [&](ptrdiff_t i) {
            return multiplyRounded(sumBlocks<C, log, 1 << log, size << log>(from + (i << log), src.step),
                                   32768 >> shift);
        };
        forEachRun<run>(count, [&](ptrdiff_t i) {
            for (int r = 0; r < 1 << log; r++) __builtin_prefetch(next + r * src.step + (i << log));
            const Vector bytes = toBytesInTurn(mean(i), mean(i + run / 2));
            storeLanes<2 * size>(to + i, C == 3 ? arranged<C>(bytes, kNeighbours<C>.closed) : bytes);
        });
    }
    return width;
}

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

// Such pixels, `distance` bytes apart.
inline Vector thinPixels(const uint8_t *p, ptrdiff_t distance) {
    return ofLanes([&](int lane) {
        const auto pixel = [&](int i) { return load<int32_t>(p + (4 * lane + i) * distance); };
        return _mm_setr_epi32(pixel(0), pixel(1), pixel(2), pixel(3));
    });
}

// The same for the means of each with its neighbours on the right and below.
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

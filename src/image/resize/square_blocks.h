// Means of square blocks of bytes, 2, 4 or 8 pixels wide: pairs of neighbours are added up with one instruction, then
// pairs of such sums, until a block has one sum a channel.
#pragma once

#include "image/resize/frame.h"
#include "simd/words.h"

namespace kro::KRO_VARIANT::resize {

#if KRO_WORDS

// Shuffles that put the samples of two neighbouring pixels beside each other, channel by channel, for instructions that
// add up pairs: among sixteen bytes, or among eight words.
template <int C>
struct Neighbours {
    static constexpr int size = C == 3 ? 6 : 8;  // samples that make half a vector: whole pairs of pixels
    alignas(16) uint8_t bytes[16] = {}, words[16] = {};
    alignas(16) uint8_t closed[16] = {0, 1, 2, 3, 4, 5, 8, 9, 10, 11, 12, 13};  // two sixes without the gap

    constexpr Neighbours() {
        // Which sample comes next, by the number of channels: R R' G G' B B' out of R G B R' G' B'. Two channels mean
        // 4:2:2, where U and V have their neighbours in the next pair.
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

// Means of square blocks, in words.
template <int C, int log, int laneStep>
inline Words blockMeans(const uint8_t *p, ptrdiff_t step) {
    return multiplyRounded(sumBlocks<C, log, 1 << log, laneStep>(p, step), 32768 >> (2 * log));
}

// For rows of few samples, one lane's worth at a time.
template <int C, int log>
void averageNarrowBlocks(Image<const uint8_t> src, Image<uint8_t> dst, ptrdiff_t count, int height) {
    for (int y = 0; y < height; y++)
        forEachRun<Neighbours<C>::size>(count, [&](ptrdiff_t i) {
            const Words means = blockMeans<C, log, 0>(src.row(ptrdiff_t{y} << log) + (i << log), src.step);
            store8Bytes(dst.row(y) + i, lane(toBytes(means, means), 0));
        });
}

// Blocks of 2^log pixels square, for nearly all of `width` pixels of each row; returns how many.
template <int C, int log>
int averageBlocks(Image<const uint8_t> src, Image<uint8_t> dst, int width, int height) {
    constexpr int size = Neighbours<C>::size, run = 2 * size * kLanes;
    if (C == 3) width -= 2;  // sixteen bytes are loaded and stored for twelve
    const ptrdiff_t count = ptrdiff_t{C} * width;
    if (count < size) return 0;
    if (count < run) {
        averageNarrowBlocks<C, log>(src, dst, count, height);
        return width;
    }
    for (int y = 0; y < height; y++) {
        const uint8_t *from = src.row(ptrdiff_t{y} << log);
        const uint8_t *next = src.row(ptrdiff_t{least(y + 1, height - 1)} << log);
        uint8_t *to = dst.row(y);
        const auto means = [&](ptrdiff_t i) { return blockMeans<C, log, size << log>(from + (i << log), src.step); };
        forEachRun<run>(count, [&](ptrdiff_t i) {
            for (int r = 0; r < 1 << log; r++) __builtin_prefetch(next + r * src.step + (i << log));
            const Vector bytes = toBytesInTurn(means(i), means(i + run / 2));
            storeLanes<2 * size>(to + i, C == 3 ? arranged<C>(bytes, kNeighbours<C>.closed) : bytes);
        });
    }
    return width;
}

#endif

}  // namespace kro::KRO_VARIANT::resize

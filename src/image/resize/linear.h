// Linear interpolation of bytes: every source row that is needed is filtered once, and each destination row is a blend
// of two of them. The taps of a row are fetched in pairs (picker.h), so that vectors can blend them.
#pragma once

#include <cstring>

#include "image/resize/picker.h"

namespace kro::KRO_VARIANT::resize {

// The arithmetic: weights of 14 bits, filtered rows with six fraction bits, and nothing wider than 16 bits on the way.
// Processors multiply words by fractions of 2^15, a * weight / 32768, so a weight w / 16384 is kept as 2 * w. The
// largest, 32768, fits a word only as a negative number: therefore all of them are negative.
//
// Every rounding takes halves up. Only therefore may low bits be cut off before the last one: they never decide it. The
// same holds where linear resizing goes other ways: in LinearQ14 (rules.h), thinMeans (whole_ratios.h) and
// super-sampling.
struct LinearBytes {
    using Weight = int16_t;  // of the second of two samples
    using Value = int16_t;   // in filtered rows

    static constexpr int kWhole = -32768;  // the weight 1

    static Weight weight(double fraction) {
        return static_cast<Weight>(-2 * static_cast<int>(fraction * 16384 + 1e-7));
    }

    // a + (b - a) * weight with some fraction bits, halves up.
    template <int bits>
    static int16_t blend(int a, int b, Weight weight) {
        return static_cast<int16_t>((a << bits) + multiplyRounded(wrapped((a - b) * (1 << bits)), weight));
    }

    // From pairs of samples. All arrays have room for a multiple of 16.
    [[gnu::noinline]] static void blendPairs(const uint8_t *__restrict pairs, const Weight *__restrict weight,
                                             Value *__restrict out, ptrdiff_t count) {
#if KRO_WORDS
        for (ptrdiff_t i = 0; i < count; i += 8 * kLanes) {
            const auto weighed = [&](int a, int b) {
                return Words(KRO_V(maddubs_epi16)(loadVector(pairs + 2 * i), Words(b * 256 + a).v));
            };
            storeVector(out + i, (weighed(64, 0) + KRO_V(mulhrs_epi16)(weighed(64, -64).v, loadVector(weight + i))).v);
        }
#else
        for (ptrdiff_t i = 0; i < count; i++) out[i] = blend<6>(pairs[2 * i], pairs[2 * i + 1], weight[i]);
#endif
    }

    // The same for destination rows above the first source row's centre or below the last one's. They need no second
    // row, and are rounded only once.
    [[gnu::noinline]] static void blendOuterRow(const uint8_t *pairs, const Weight *weight, uint8_t *__restrict dst,
                                                ptrdiff_t count) {
        for (ptrdiff_t i = 0; i < count; i++)
            dst[i] = static_cast<uint8_t>(blend<0>(pairs[2 * i], pairs[2 * i + 1], weight[i]));
    }

    [[gnu::noinline]] static void blendRows(const Value *upper, const Value *lower, Weight weight,
                                            uint8_t *__restrict dst, ptrdiff_t count) {
        // From the nearer row, the weight fits 16 bits with one more fraction bit.
        const bool swapped = weight < kWhole / 2;
        const Value *near = swapped ? lower : upper, *far = swapped ? upper : lower;
        const auto factor = static_cast<int16_t>(2 * (swapped ? kWhole - weight : weight));
#if KRO_WORDS
        constexpr ptrdiff_t n = sizeof(Vector);
        if (count >= n) {
            const auto words = [&](ptrdiff_t i) {
                const Words from = loadVector(near + i);
                return multiplyRounded(from + multiply<16>(from - loadVector(far + i), factor), 512);
            };
            return forEachRun<n>(count,
                                 [&](ptrdiff_t i) { storeVector(dst + i, toBytesInTurn(words(i), words(i + n / 2))); });
        }
#endif
        for (ptrdiff_t i = 0; i < count; i++) {
            const auto distance = static_cast<int16_t>(near[i] - far[i]);
            dst[i] = static_cast<uint8_t>(static_cast<int16_t>(near[i] + (distance * factor >> 16) + 32) >> 6);
        }
    }
};

struct LinearTap {
    int first;        // of two neighbours
    double fraction;  // of the way to the second
    int outside = 0;  // -1 and 1: beyond the first and the last centre
};

// column(i) gives the taps of element i, in samples of a source row of `size`, and row(i) those of row i; both are
// called in turn. `Rule` is the arithmetic.
template <class L, class Rule, class T, class Columns, class Rows>
KroStatus blendLinear(Image<const T> src, Image<T> dst, int64_t width, Columns column, ptrdiff_t size, int height,
                      Rows row, WorkBuffer &work) {
    using Pick = Picker<T, L, 2>;
    using Value = typename Rule::Value;
    constexpr int C = L::channels;
    const int64_t count = C * width, length = roundedUp(count, 16);
    typename Rule::Weight *weight;
    Value *lines;
    uint8_t *table;
    if (!work.arrays(weight, length, lines, uint64_t{2} * length, table, Pick::tableSize(width)))
        return kroStatusNoMemory;
    auto *first = reinterpret_cast<int32_t *>(lines);  // until there are rows
    for (ptrdiff_t i = 0; i < width; i++) {
        const LinearTap tap = column(i);
        first[i] = tap.first;
        for (int c = 0; c < C; c++) weight[i * C + c] = Rule::weight(tap.fraction);
    }
    for (ptrdiff_t i = count; i < length; i++) weight[i] = 0;
    const Pick pick(first, width, size > C ? size : 2 * C, height, table);

    alignas(32) T pairs[2 * C * Pick::kChunk] = {};
    const auto blendColumns = [&](int line, auto blend, auto *out) {
        const T *from = src.row(line);
        T twice[2 * C];
        if (size == C) {  // a single pixel is its own neighbour
            for (int k = 0; k < 2 * C; k++) twice[k] = load<T>(from + k % C);
            from = twice;
        }
        for (ptrdiff_t i = 0; i < width; i += Pick::kChunk) {
            const ptrdiff_t n = least<ptrdiff_t>(Pick::kChunk, width - i);
            pick(from, i, i + n, pairs);
            blend(pairs, weight + i * C, out + i * C, n * C);
        }
    };
    RowRing<Value> ring(lines, length, 2);
    for (int i = 0, previous = 0; i < height; i++) {
        const LinearTap tap = row(i);
        if (!tap.outside) {
            ring.moveTo(tap.first, [&](int line) { blendColumns(line, Rule::blendPairs, ring.row(line)); });
            Rule::blendRows(ring.row(tap.first), ring.row(tap.first + 1), Rule::weight(tap.fraction), dst.row(i),
                            count);
        } else if (tap.outside == previous) {
            std::memcpy(dst.row(i), dst.row(i - 1), count * sizeof(T));
        } else {
            blendColumns(tap.first + (tap.fraction > 0), Rule::blendOuterRow, dst.row(i));
        }
        previous = tap.outside;
    }
    return kroStatusOk;
}

inline LinearTap linearTap(const Axis &axis, int i) {
    const double position = axis.centre(i, 0.5);
    if (position < 0) return {0, 0, -1};
    if (position >= axis.size - 1) return axis.size > 1 ? LinearTap{axis.size - 2, 1, 1} : LinearTap{0, 0, 1};
    const int first = static_cast<int>(position);
    return {first, position - first};
}

template <class L, class Rule, class T>
KroStatus resizeLinear(Image<const T> src, Image<T> dst, const Axis &x, const Axis &y, WorkBuffer &work) {
    const auto column = [=](int i) {
        const LinearTap tap = linearTap(x, i);
        return LinearTap{tap.first * L::channels, tap.fraction};
    };
    const auto row = [=](int i) { return linearTap(y, i); };
    return blendLinear<L, Rule>(src, dst, x.count, column, ptrdiff_t{L::channels} * x.size, y.count, row, work);
}

}  // namespace kro::KRO_VARIANT::resize

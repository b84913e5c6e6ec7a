// Super-sampling: a destination pixel is the mean of the source area that it covers.
#pragma once

#include <cstring>

#include "core/words.h"
#include "image/common/float8.h"
#include "image/resize/frame.h"

namespace kro::KRO_VARIANT::resize {

// One direction: boxes of `length` source elements, the first of them at `origin`.
struct BoxAxis {
    double origin, length;
    int size, count;  // source elements, boxes
};

// Element `first` counts with the weight `lead`, the next `whole` ones fully, the one after them with `trail`.
struct Cover {
    int first, whole;
    double lead, trail;
};

// Walks from box to box. Elements outside the image count for its edge.
class BoxWalk {
  public:
    explicit BoxWalk(const BoxAxis &axis)
        : length(axis.length), last(axis.size - 1), next(std::floor(axis.origin + kSnap)), taken(axis.origin - next) {}

    Cover step() {
        double first = next, lead = 1 - taken;
        const double rest = length - lead;
        double whole = std::floor(rest + kSnap);
        taken = rest - whole;
        next = first + whole + 1;
        double trail = taken > kSnap ? taken : 0;
        if (lead <= kSnap) lead = 0;
        const double before = clamp(-first, 0.0, whole);
        first += before, whole -= before, lead += before;
        const double after = clamp(first + whole + 1 - last, 0.0, whole);
        whole -= after, trail += after;
        if (first < 0 || first >= last) {
            lead += whole + trail;
            whole = trail = 0;
            first = first < 0 ? 0 : last;
        }
        return {static_cast<int>(first), static_cast<int>(whole), lead, trail};
    }

  private:
    static constexpr double kSnap = 1e-7;  // shorter parts of an element are dropped

    const double length, last;
    double next, taken;  // the element where the next box begins, and how much of it the boxes before took
};

// The arithmetic of bytes: sums in the variant's type, products with weights in double.
struct BoxBytes {
    using Sum = Sum8;

    static Sum part(Float8 element, double weight) {
        const Double8 product = widen(element) * repeat(weight);
#if KRO_SIMD
        return narrow(product);
#else
        return product;
#endif
    }

    static Int8 mean(Float8 sum, double scale) { return truncated(multiplyAdd(widen(sum), repeat(scale), repeat(0.5))); }
};

// One box over n vectors side by side; read(k, i) is vector i of element k.
template <class Rule, int n, class Read>
[[gnu::always_inline]] inline void sumBox(const Cover &cover, Read read, Float8 *out, ptrdiff_t stride) {
    using Sum = typename Rule::Sum;
    Sum sum[n];
    if (cover.lead == 1)
        for (int i = 0; i < n; i++) sum[i] = toSum<Sum>(read(0, i));
    else
        for (int i = 0; i < n; i++) sum[i] = Rule::part(read(0, i), cover.lead);
    for (ptrdiff_t k = 1; k <= cover.whole; k++)
        for (int i = 0; i < n; i++) sum[i] = sum[i] + toSum<Sum>(read(k, i));
    if (cover.trail > 0)
        for (int i = 0; i < n; i++) sum[i] = sum[i] + Rule::part(read(cover.whole + 1, i), cover.trail);
    for (int i = 0; i < n; i++) out[i * stride] = narrow(sum[i]);
}

// The box of one destination sample: every `stride`th source sample from `first` on.
struct SampleBox {
    int first, stride;
    Cover cover;

    int end() const { return first + (cover.whole + (cover.trail > 0)) * stride + 1; }
};

// The boxes of each pixel's samples in turn; of two pixels in 4:2:2, which has two samples a pixel.
class SampleBoxes {
  public:
    SampleBoxes(const BoxAxis &x, int samples)
        : samples(samples), pixels(x), pairs({x.origin / 2, x.length, x.size / 2, x.count / 2}) {}

    int atOnce() const { return samples == 2 ? 4 : samples; }

    void next(SampleBox *out) {
        const Cover pixel = pixels.step();
        if (samples == 2) {
            const Cover second = pixels.step(), pair = pairs.step();
            out[0] = {2 * pixel.first, 2, pixel};
            out[1] = {4 * pair.first + 1, 4, pair};
            out[2] = {2 * second.first, 2, second};
            out[3] = {4 * pair.first + 3, 4, pair};
        } else {
            for (int c = 0; c < samples; c++) out[c] = {samples * pixel.first + c, samples, pixel};
        }
    }

  private:
    const int samples;
    BoxWalk pixels, pairs;
};

// Adds up the source rows of eight destination rows: sample i of each goes to sums[8 * i], for `count` samples and up to
// seven more.
template <class Rule, class T>
void sumLines(Image<const T> src, const Cover *line, int count, float *sums) {
    constexpr int n = 8 / Rule::Sum::parts > 4 ? 4 : 8 / Rule::Sum::parts;
    const auto sumPart = [&](auto vectors, ptrdiff_t at, auto read) {
        Float8 v[vectors][8];
        for (int r = 0; r < 8; r++) {
            const T *top = src.row(line[r].first) + at;
            const auto element = [&](ptrdiff_t k, int i) { return read(rowAt(top, src.step, k) + 8 * i); };
            sumBox<Rule, vectors>(line[r], element, &v[0][r], 8);
        }
        for (int i = 0; i < vectors; i++) {
            transpose(v[i]);
            for (int k = 0; k < 8; k++) store(sums + 8 * (at + 8 * i + k), v[i][k]);
        }
    };
    if (count >= 8 * n)
        for (int i = 0; i < count; i += 8 * n)
            sumPart(std::integral_constant<int, n>(), least(i, count - 8 * n), [](const T *p) { return loadSamples(p); });
    else
        for (int i = 0; i < count; i += 8)
            sumPart(std::integral_constant<int, 1>(), i, [&](const T *p) {
                return i + 8 <= count ? loadSamples(p) : eightOf([&](int k) { return load<T>(p + least(k, count - i - 1)); });
            });
}

// Any boxes. Eight destination rows are made side by side, in strips whose sums stay in the cache.
template <class Rule, class T>
KroStatus averageBoxes(Image<const T> src, Image<T> dst, const BoxAxis &x, const BoxAxis &y, int samples, double scale) {
    constexpr int kBoxes = 256, kRoom = 1024;
    if (x.count < 1 || y.count < 1) return kroStatusOk;
    const int count = samples * x.count;
    SampleBoxes boxes(x, samples);
    SampleBox box[kBoxes + 4];
    boxes.next(box);
    for (int done = 0; done < count;) {
        // The boxes of this strip, then the first ones of the next.
        int n = 0, from = samples * x.size, end = 0;
        do {
            int low = from, high = end;
            for (int i = n; i < n + boxes.atOnce(); i++) {
                if (box[i].first < low) low = box[i].first;
                if (box[i].end() > high) high = box[i].end();
            }
            if (n && high - low > kRoom) break;
            n += boxes.atOnce();
            from = low, end = high;
            boxes.next(box + n);
        } while (n + boxes.atOnce() <= kBoxes && done + n < count);
        const int span = end - from;
        alignas(32) float small[8 * kRoom];
        const Buffer<float> large(span > kRoom ? uint64_t{8} * span : 0);
        float *sums = span > kRoom ? large : small;
        if (!sums) return kroStatusNoMemory;

        BoxWalk walk(y);
        for (int top = 0; top < y.count; top += 8) {
            const int rows = least(8, y.count - top);
            Cover line[8];
            for (int r = 0; r < 8; r++) line[r] = r < rows ? walk.step() : Cover{line[0].first, 0, 1, 0};
            sumLines<Rule, T>({src.origin + from, src.step}, line, span, sums);
            for (int i = 0; i < n; i += 8) {
                Float8 v[8];
                for (int k = 0; k < 8; k++) {
                    const SampleBox &b = box[least(i + k, n - 1)];
                    const float *first = sums + ptrdiff_t{8} * (b.first - from);
                    const auto element = [&](ptrdiff_t e, int) { return load<Float8>(first + 8 * e * b.stride); };
                    sumBox<Rule, 1>(b.cover, element, v + k, 1);
                }
                transpose(v);
                for (int r = 0; r < rows; r++)
                    storeFirst(dst.row(top + r) + done + i, Rule::mean(v[r], scale), least(8, n - i));
            }
        }
        done += n;
        for (int i = 0; i < boxes.atOnce(); i++) box[i] = box[n + i];
    }
    return kroStatusOk;
}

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

// Sums of 2^log columns and `rows` rows, in words. The source of each lane begins `laneStep` bytes after the last.
template <int C, int log, int rows, int laneStep>
inline Words sumBlocks(const uint8_t *p, ptrdiff_t step) {
    constexpr const auto &order = kNeighbours<C>;
    const auto arranged = [](Vector v, const uint8_t *places) {
        return C == 1 ? v : KRO_V(shuffle_epi8)(v, everyLane(load16Bytes(places)));
    };
    if constexpr (log == 1) {
        Words sum = 0;
        for (int r = 0; r < rows; r++, p += step) sum = sum + sumPairs(arranged(loadLanes<laneStep>(p), order.bytes));
        return sum;
    } else {
        const auto half = [&](const uint8_t *from) {
            const Words sums = sumBlocks<C, log - 1, rows, laneStep>(from, step);
            return KRO_V(madd_epi16)(arranged(sums.v, order.words), Words(1).v);
        };
        const Vector sum = KRO_V(packs_epi32)(half(p), half(p + (order.size << (log - 1))));
        return C == 3 ? arranged(sum, order.closed) : sum;
    }
}

// Blocks of 2^log pixels square, for nearly all of `width` pixels of each row; returns how many.
template <int C, int log>
int averageBlocks(Image<const uint8_t> src, Image<uint8_t> dst, int width, int height) {
    constexpr int size = Neighbours<C>::size, run = 2 * size * kLanes, shift = 2 * log;
    if (C == 3) width -= 2;  // sixteen bytes are loaded and stored for twelve
    const ptrdiff_t last = ptrdiff_t{C} * width - run;
    if (last < 0) return 0;
    for (int y = 0; y < height; y++) {
        const uint8_t *from = src.row(ptrdiff_t{y} << log);
        uint8_t *to = dst.row(y);
        const auto mean = [&](ptrdiff_t i) {
            return multiplyRounded(sumBlocks<C, log, 1 << log, size << log>(from + (i << log), src.step), 32768 >> shift);
        };
        for (ptrdiff_t i = 0;; i = least(i + run, last)) {
            Vector bytes = toBytesInTurn(mean(i), mean(i + run / 2));
            if (C == 3) bytes = KRO_V(shuffle_epi8)(bytes, everyLane(load16Bytes(kNeighbours<C>.closed)));
            storeLanes<2 * size>(to + i, bytes);
            if (i == last) break;
        }
    }
    return width;
}

#endif

// `scale` is the inverse of a box's area.
template <class L, class Rule, class T>
KroStatus superSample(Image<const T> src, Image<T> dst, BoxAxis x, BoxAxis y, double scale) {
    constexpr int C = L::samples;
#if KRO_WORDS
    if constexpr (std::is_same_v<Rule, BoxBytes>) {
    const double side = x.length;
    const auto whole = [](const BoxAxis &axis) {
        return axis.origin >= 0 && axis.origin < axis.size && axis.origin == std::floor(axis.origin);
    };
    if ((side == 2 || side == 4 || side == 8) && y.length == side && scale * side * side == 1 && whole(x) && whole(y)) {
        const int left = static_cast<int>(x.origin), top = static_cast<int>(y.origin), length = static_cast<int>(side);
        const int fit = (x.size - left) / length, width = fit < x.count ? fit : x.count;
        const int lines = (y.size - top) / length, height = lines < y.count ? lines : y.count;
        const Image<const uint8_t> from{src.row(top) + ptrdiff_t{C} * left, src.step};
        const auto average = side == 2 ? averageBlocks<C, 1> : side == 4 ? averageBlocks<C, 2> : averageBlocks<C, 3>;
        const int done = height ? average(from, dst, width, height) : 0;
        if (done) {
            // What is left on the right, then below.
            const BoxAxis right{x.origin + done * side, side, x.size, x.count - done},
                beside{y.origin, side, y.size, height};
            const KroStatus status = averageBoxes<Rule>(src, {dst.origin + done * C, dst.step}, right, beside, C, scale);
            if (status != kroStatusOk) return status;
            dst.origin = dst.row(height);
            y.origin += height * side;
            y.count -= height;
        }
    }
}
#endif
    return averageBoxes<Rule>(src, dst, x, y, C, scale);
}

}  // namespace kro::KRO_VARIANT::resize

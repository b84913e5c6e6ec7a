// Super-sampling: a destination pixel is the mean of the source area that it covers. Works on 1, 3 and 4 channels, and
// on 2 bytes a pixel for packed 4:2:2.
#pragma once

#include <cstring>

#include "image/common/float8.h"
#include "image/resize/frame.h"

namespace kro::KRO_VARIANT {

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

// One box over elements that `read` gives by number.
template <class Read>
[[gnu::always_inline]] inline Sum8 sumBox(const Cover &cover, Read read) {
    const auto part = [](Float8 element, double weight) {
        if (weight == 1) return toSum(element);
        const Double8 product = widen(element) * repeat(weight);
        if constexpr (kWide)
            return product;
        else
            return narrow(product);
    };
    Sum8 sum = part(read(0), cover.lead);
    for (int i = 1; i <= cover.whole; i++) sum = sum + toSum(read(i));
    if (cover.trail > 0) sum = sum + part(read(cover.whole + 1), cover.trail);
    return sum;
}

// The box of one destination sample: every `stride`th source sample from `first` on.
struct SampleBox {
    int first, stride;
    Cover cover;

    int end() const { return first + (cover.whole + (cover.trail > 0)) * stride + 1; }
};

// The boxes of each pixel's samples in turn; of two pixels in 4:2:2.
class SampleBoxes {
  public:
    SampleBoxes(const BoxAxis &x, int channels)
        : channels(channels), pixels(x), pairs({x.origin / 2, x.length, x.size / 2, x.count / 2}) {}

    int atOnce() const { return channels == 2 ? 4 : channels; }

    void next(SampleBox *out) {
        const Cover pixel = pixels.step();
        if (channels == 2) {
            const Cover second = pixels.step(), pair = pairs.step();
            out[0] = {2 * pixel.first, 2, pixel};
            out[1] = {4 * pair.first + 1, 4, pair};
            out[2] = {2 * second.first, 2, second};
            out[3] = {4 * pair.first + 3, 4, pair};
        } else {
            for (int c = 0; c < channels; c++) out[c] = {channels * pixel.first + c, channels, pixel};
        }
    }

  private:
    const int channels;
    BoxWalk pixels, pairs;
};

// Adds up the source rows of up to eight destination rows: sample from + i of each goes to sums[8 * i]. The source rows
// have `size` samples.
inline void sumLines(Image<const uint8_t> src, const Cover *line, int rows, int size, int from, int span, float *sums) {
    for (int i = 0;; i += 8) {
        if (i > span - 8) i = span - 8;
        Float8 v[8];
        for (int r = 0; r < rows; r++)
            v[r] = narrow(sumBox(line[r], [&](int k) {
                const uint8_t *p = src.row(line[r].first + k) + from + i;
                if (size >= 8) return loadBytes(p);
                uint8_t few[8] = {};
                for (int s = 0; s < size; s++) few[s] = p[s];
                return loadBytes(few);
            }));
        for (int r = rows; r < 8; r++) v[r] = {};
        transpose(v);
        for (int k = 0; k < 8; k++) store(sums + 8 * (i + k), v[k]);
        if (i == span - 8) return;
    }
}

// Any boxes. Eight destination rows are made side by side, in strips whose sums stay in the cache.
inline KroStatus averageBoxes(Image<const uint8_t> src, Image<uint8_t> dst, const BoxAxis &x, const BoxAxis &y,
                              int channels, double scale) {
    constexpr int kBoxes = 256, kRoom = 1024;
    if (x.count < 1 || y.count < 1) return kroStatusOk;
    const int size = channels * x.size, count = channels * x.count;
    SampleBoxes boxes(x, channels);
    SampleBox box[kBoxes + 4];
    boxes.next(box);
    for (int done = 0; done < count;) {
        // The boxes of this strip, then the first ones of the next.
        int n = 0, from = size, end = 0;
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
        // Loads of eight stay in the row.
        if (from > size - 8) from = size > 8 ? size - 8 : 0;
        const int span = end - from > 8 ? end - from : 8;
        float small[8 * kRoom];
        const Buffer<float> large(span > kRoom ? size_t{8} * span : 0);
        float *sums = span > kRoom ? large : small;
        if (!sums) return kroStatusNoMemory;

        BoxWalk walk(y);
        for (int top = 0; top < y.count; top += 8) {
            const int rows = y.count - top < 8 ? y.count - top : 8;
            Cover line[8];
            for (int r = 0; r < rows; r++) line[r] = walk.step();
            sumLines(src, line, rows, size, from, span, sums);
            for (int i = 0; i < n; i += 8) {
                const int samples = n - i < 8 ? n - i : 8;
                Float8 v[8];
                for (int k = 0; k < samples; k++) {
                    const SampleBox &b = box[i + k];
                    const float *first = sums + 8 * (b.first - from);
                    v[k] = narrow(sumBox(b.cover, [&](int e) { return load<Float8>(first + 8 * e * b.stride); }));
                }
                for (int k = samples; k < 8; k++) v[k] = {};
                transpose(v);
                for (int r = 0; r < rows; r++) {
                    uint8_t bytes[8];
                    storeTruncated(bytes, multiplyAdd(widen(v[r]), repeat(scale), repeat(0.5)));
                    std::memcpy(dst.row(top + r) + done + i, bytes, samples);
                }
            }
        }
        done += n;
        for (int i = 0; i < boxes.atOnce(); i++) box[i] = box[n + i];
    }
    return kroStatusOk;
}

#ifdef __SSSE3__

// Puts samples that are added up beside each other: of sixteen bytes, or of eight words.
template <int C>
struct Neighbours {
    static constexpr int size = C == 3 ? 6 : 8;  // samples that make one vector of sums, together with as many others
    alignas(16) uint8_t bytes[16] = {}, words[16] = {};

    constexpr Neighbours() {
        constexpr uint8_t order[4][8] = {
            {0, 1, 2, 3, 4, 5, 6, 7}, {0, 2, 1, 5, 4, 6, 3, 7}, {0, 3, 1, 4, 2, 5}, {0, 4, 1, 5, 2, 6, 3, 7}};
        for (int i = 0; i < 16; i++) {
            bytes[i] = i < 2 * size ? order[C - 1][i % size] + i / size * size : 0x80;
            words[i] = i < 2 * size ? 2 * order[C - 1][i / 2] + i % 2 : 0x80;
        }
    }
};

// Sums of 2^log columns and `rows` rows, in words.
template <int C, int log, int rows>
inline __m128i sumBlocks(const uint8_t *p, ptrdiff_t step) {
    static constexpr Neighbours<C> order;
    if constexpr (log == 1) {
        __m128i sum = _mm_setzero_si128();
        for (int r = 0; r < rows; r++, p += step)
            sum = _mm_add_epi16(
                sum, _mm_maddubs_epi16(_mm_shuffle_epi8(load16Bytes(p), load16Bytes(order.bytes)), _mm_set1_epi8(1)));
        return sum;
    } else {
        const auto half = [&](const uint8_t *from) {
            const __m128i sums = _mm_shuffle_epi8(sumBlocks<C, log - 1, rows>(from, step), load16Bytes(order.words));
            return _mm_madd_epi16(sums, _mm_set1_epi16(1));
        };
        const __m128i sum = _mm_packs_epi32(half(p), half(p + (order.size << (log - 1))));
        return C == 3 ? _mm_or_si128(_mm_move_epi64(sum), _mm_slli_si128(_mm_srli_si128(sum, 8), 6)) : sum;
    }
}

// Blocks of 2^log pixels square, for as many bytes of each row as there are whole vectors; returns their number.
template <int C, int log>
int averageBlocks(Image<const uint8_t> src, Image<uint8_t> dst, int count, int height) {
    constexpr int size = Neighbours<C>::size, shift = 2 * log;
    if (C == 3) count -= 2;  // sixteen bytes are loaded for twelve
    count -= count % (2 * size);
    const __m128i half = _mm_set1_epi16(1 << (shift - 1));
    for (int y = 0; y < height; y++)
        for (ptrdiff_t i = 0; i < count; i += 2 * size) {
            const auto mean = [&](ptrdiff_t at) {
                const uint8_t *p = src.row(ptrdiff_t{y} << log) + (at << log);
                return _mm_srli_epi16(_mm_add_epi16(sumBlocks<C, log, 1 << log>(p, src.step), half), shift);
            };
            const __m128i bytes = _mm_packus_epi16(mean(i), mean(i + size));
            uint8_t *to = dst.row(y) + i;
            if (C == 3) {
                store8Bytes(to, bytes);
                store8Bytes(to + size, _mm_srli_si128(bytes, 8));
            } else {
                store16Bytes(to, bytes);
            }
        }
    return count > 0 ? count : 0;
}

#endif

// `scale` is the inverse of a box's area.
template <int C>
KroStatus superSample(Image<const uint8_t> src, Image<uint8_t> dst, BoxAxis x, BoxAxis y, double scale) {
#ifdef __SSSE3__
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
        const int done = height ? average(from, dst, C * width, height) / C : 0;
        if (done) {
            // What is left on the right, then below.
            const BoxAxis right{x.origin + done * side, side, x.size, x.count - done},
                beside{y.origin, side, y.size, height};
            const KroStatus status = averageBoxes(src, {dst.origin + done * C, dst.step}, right, beside, C, scale);
            if (status != kroStatusOk) return status;
            dst.origin = dst.row(height);
            y.origin += height * side;
            y.count -= height;
        }
    }
#endif
    return averageBoxes(src, dst, x, y, C, scale);
}

}  // namespace kro::KRO_VARIANT

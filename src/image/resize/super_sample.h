// Super-sampling: a destination pixel is the mean of the source area that it covers.
#pragma once

#include <cstring>

#include "image/resize/whole_ratios.h"
#include "simd/floats.h"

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

// The arithmetic of bytes: sums in the variant's type, products with weights as if in double.
struct BoxBytes {
    using Sum = Sum8;

#ifdef __FMA__
    // A weight in two floats keeps 48 bits, which a fused multiply-add puts together again.
    struct Weight {
        float high, low;
    };
    static Weight weight(double w) {
        const auto high = static_cast<float>(w);
        return {high, static_cast<float>(w - high)};
    }
    static Sum part(Float8 element, Weight w) { return multiplyAdd(element, repeat(w.high), element * repeat(w.low)); }
#else
    using Weight = double;
    static Weight weight(double w) { return w; }
    static Sum part(Float8 element, Weight w) { return toSum(widen(element) * repeat(w)); }
#endif

    static Int8 mean(Float8 sum, double scale) {
        return truncated(multiplyAdd(widen(sum), repeat(scale), repeat(0.5)));
    }
};

// A cover whose elements lie `stride` apart from `first` on, ready to be added up.
template <class Rule>
struct Box {
    int first, stride, whole;
    bool weighsLead, hasTrail;
    typename Rule::Weight lead, trail;

    static Box of(const Cover &cover, int stride = 1, int offset = 0) {
        return {cover.first * stride + offset,
                stride,
                cover.whole,
                cover.lead != 1,
                cover.trail > 0,
                Rule::weight(cover.lead),
                Rule::weight(cover.trail)};
    }

    int end() const { return first + (whole + hasTrail) * stride + 1; }

    // For n vectors side by side; read(p) loads one. The first element's are at p, the next one's `step` bytes on.
    template <int n, class T, class Read>
    [[gnu::always_inline]] void sum(const T *p, ptrdiff_t step, Read read, Float8 *out) const {
        using Sum = typename Rule::Sum;
        Sum sum[n];
        for (int i = 0; i < n; i++)
            sum[i] = weighsLead ? Rule::part(read(p + 8 * i), lead) : toSum<Sum>(read(p + 8 * i));
        for (int k = whole; k > 0; k--) {
            p = rowAt(p, step, 1);
            for (int i = 0; i < n; i++) sum[i] = sum[i] + toSum<Sum>(read(p + 8 * i));
        }
        if (hasTrail)
            for (int i = 0; i < n; i++) sum[i] = sum[i] + Rule::part(read(rowAt(p, step, 1) + 8 * i), trail);
        for (int i = 0; i < n; i++) out[8 * i] = narrow(sum[i]);
    }
};

// The boxes of each pixel's samples in turn; of two pixels in 4:2:2, which has two samples a pixel.
class SampleBoxes {
  public:
    SampleBoxes(const BoxAxis &x, int samples)
        : samples(samples), pixels(x), pairs({x.origin / 2, x.length, x.size / 2, x.count / 2}) {}

    int atOnce() const { return samples == 2 ? 4 : samples; }

    template <class Rule>
    void next(Box<Rule> *out) {
        const Cover pixel = pixels.step();
        if (samples == 2) {
            const Cover pair = pairs.step();
            out[0] = Box<Rule>::of(pixel, 2);
            out[1] = Box<Rule>::of(pair, 4, 1);
            out[2] = Box<Rule>::of(pixels.step(), 2);
            out[3] = Box<Rule>::of(pair, 4, 3);
        } else {
            for (int c = 0; c < samples; c++) out[c] = Box<Rule>::of(pixel, samples, c);
        }
    }

  private:
    const int samples;
    BoxWalk pixels, pairs;
};

// Adds up the source rows of eight destination rows: sample i of each goes to sums[8 * i], for `count` samples; where
// they are few, for up to seven more.
template <class Rule, class T>
void sumLines(Image<const T> src, const Box<Rule> *line, int count, float *sums) {
    constexpr int n = KRO_SIMD ? 4 : 1;
    const auto sumPart = [&](auto vectors, ptrdiff_t at, auto read) {
        Float8 v[8 * vectors];
        for (int r = 0; r < 8; r++) line[r].template sum<vectors>(src.row(line[r].first) + at, src.step, read, v + r);
        for (int i = 0; i < vectors; i++) {
            transpose(v + 8 * i);
            for (int k = 0; k < 8; k++) store(sums + 8 * (at + 8 * i + k), v[8 * i + k]);
        }
    };
    if (count >= 8 * n)
        for (int i = 0; i < count; i += 8 * n)
            sumPart(std::integral_constant<int, n>(), least(i, count - 8 * n),
                    [](const T *p) { return loadSamples(p); });
    else
        for (int i = 0; i < count; i += 8)
            sumPart(std::integral_constant<int, 1>(), i, [&](const T *p) {
                return i + 8 <= count ? loadSamples(p)
                                      : eightOf([&](int k) { return load<T>(p + least(k, count - i - 1)); });
            });
}

// Any boxes. Eight destination rows are made side by side, in strips whose sums stay in the cache.
template <class Rule, class T>
KroStatus averageBoxes(Image<const T> src, Image<T> dst, const BoxAxis &x, const BoxAxis &y, int samples,
                       double scale) {
    constexpr int kBoxes = 256, kRoom = 1024;
    if (x.count < 1 || y.count < 1) return kroStatusOk;
    const int count = samples * x.count;
    SampleBoxes boxes(x, samples);
    Box<Rule> box[kBoxes + 4];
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
            Box<Rule> line[8];
            for (int r = 0; r < 8; r++) line[r] = Box<Rule>::of(r < rows ? walk.step() : Cover{line[0].first, 0, 1, 0});
            sumLines<Rule, T>({src.origin + from, src.step}, line, span, sums);
            for (int i = 0; i < n; i += 8) {
                Float8 v[8];
                for (int k = 0; k < 8; k++) {
                    const Box<Rule> &b = box[least(i + k, n - 1)];
                    b.template sum<1>(sums + ptrdiff_t{8} * (b.first - from), b.stride * sizeof(Float8), load<Float8>,
                                      v + k);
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

// `scale` is the inverse of a box's area.
template <class L, class Rule, class T>
KroStatus superSample(Image<const T> src, Image<T> dst, BoxAxis x, BoxAxis y, double scale) {
    constexpr int C = L::samples;
#if KRO_WORDS
    if constexpr (std::is_same_v<T, uint8_t>) {
        const double side = x.length;
        const auto whole = [](const BoxAxis &axis) {
            return axis.origin >= 0 && axis.origin < axis.size && isWhole(axis.origin);
        };
        if ((side == 2 || side == 4 || side == 8) && y.length == side && scale * side * side == 1 && whole(x) &&
            whole(y)) {
            const int left = static_cast<int>(x.origin), top = static_cast<int>(y.origin),
                      length = static_cast<int>(side);
            const int width = least((x.size - left) / length, x.count),
                      height = least((y.size - top) / length, y.count);
            const Image<const uint8_t> from{src.row(top) + ptrdiff_t{C} * left, src.step};
            const auto average = side == 2   ? averageBlocks<C, 1>
                                 : side == 4 ? averageBlocks<C, 2>
                                             : averageBlocks<C, 3>;
            const int done = height ? average(from, dst, width, height) : 0;
            if (done) {
                // What is left on the right, then below.
                const BoxAxis right{x.origin + done * side, side, x.size, x.count - done},
                    beside{y.origin, side, y.size, height};
                const KroStatus status =
                    averageBoxes<Rule>(src, {dst.origin + done * C, dst.step}, right, beside, C, scale);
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

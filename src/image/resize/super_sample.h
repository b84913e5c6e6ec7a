// Super-sampling of bytes. Eight destination rows are made side by side: first the source rows of each are added up,
// sample by sample, then the sums that the boxes of their columns cover. This goes strip by strip along the rows, so
// that the sums stay in the cache.
#pragma once

#include "image/resize/plain_kernels.h"
#include "image/resize/square_blocks.h"
#include "simd/floats.h"

namespace kro::KRO_VARIANT::resize {

// A float holds the sum of so many bytes.
constexpr int kMostExact = 0xFFFFFF / 255;

// Eight samples times a weight, as if in double.
struct BoxWeight {
#if KRO_AVX2
    // Two floats keep 48 bits of it, which a fused multiply-add puts together again.
    float high, low;

    BoxWeight() = default;
    explicit BoxWeight(double w) : high(static_cast<float>(w)), low(static_cast<float>(w - high)) {}
    Sum8 times(Float8 v) const { return multiplyAdd(v, repeat(high), v * repeat(low)); }
#else
    double weight;

    BoxWeight() = default;
    explicit BoxWeight(double w) : weight(w) {}
    Sum8 times(Float8 v) const { return toSum(widen(v) * repeat(weight)); }
#endif
};

// What a box covers of a row's samples, which lie `stride` apart, or of the rows.
struct Box {
    int first, stride, whole;
    bool weighsLead, hasTrail;
    BoxWeight lead, trail;

    Box() = default;
    explicit Box(const Cover &cover, int stride = 1, int offset = 0)
        : stride(stride),
          whole(static_cast<int>(cover.whole)),
          weighsLead(cover.lead != 1),
          hasTrail(cover.trail > 0),
          lead(cover.lead),
          trail(cover.trail) {
        auto element = static_cast<int>(cover.first);
        if (cover.lead == 0) {  // begin with a whole one
            element++;
            whole--;
            weighsLead = false;
        }
        first = element * stride + offset;
    }

    int end() const { return first + (whole + hasTrail) * stride + 1; }

    // Adds up n vectors side by side, as Partial sums that are rounded to V each time. read(p) loads one of the element
    // at p, step() is the distance to the next element in bytes. The results lie eight vectors apart. Without the
    // pragmas g++ keeps the sums in memory.
    template <class V, class Partial, int n, class T, class Step, class Read>
    [[gnu::always_inline]] void sum(const T *p, Step step, Read read, V *out) const {
        V sum[n];
#pragma GCC unroll 4
        for (int i = 0; i < n; i++)
            sum[i] = toSum<V>(weighsLead ? lead.times(read(p + 8 * i)) : toSum(read(p + 8 * i)));
        for (int k = whole; k > 0; k--) {
            p = rowAt(p, step(), 1);
#pragma GCC unroll 4
            for (int i = 0; i < n; i++) sum[i] = toSum<V>(toSum<Partial>(sum[i]) + toSum<Partial>(read(p + 8 * i)));
        }
        if (hasTrail) {
            p = rowAt(p, step(), 1);
#pragma GCC unroll 4
            for (int i = 0; i < n; i++) sum[i] = toSum<V>(toSum(sum[i]) + trail.times(read(p + 8 * i)));
        }
        for (int i = 0; i < n; i++) out[8 * i] = sum[i];
    }
};

// The boxes of each pixel's samples in turn; of two pixels in 4:2:2, which has two samples a pixel.
class SampleBoxes {
  public:
    SampleBoxes(const BoxAxis &x, int samples)
        : samples(samples), pixels(x), pairs({x.origin / 2, x.length, x.size / 2, x.count / 2}) {}

    int atOnce() const { return samples == 2 ? 4 : samples; }
    // From a sample to its neighbour of the same kind.
    int distance(int sample) const { return samples == 2 ? Packed422::distance(sample) : samples; }

    void next(Box *out) {
        const Cover pixel = pixels.step();
        if (samples == 2) {
            const Cover pair = pairs.step();
            out[0] = Box(pixel, 2);
            out[1] = Box(pair, 4, 1);
            out[2] = Box(pixels.step(), 2);
            out[3] = Box(pair, 4, 3);
        } else {
            for (int c = 0; c < samples; c++) out[c] = Box(pixel, samples, c);
        }
    }

  private:
    const int samples;
    BoxWalk pixels, pairs;
};

// Samples of a destination row whose boxes lie close together.
struct Strip {
    static constexpr int kBoxes = 256, kSums = 1024;

    int count = 0;
    int begin, end;       // the source samples that they cover, from the image on where they lie outside
    Box box[kBoxes + 4];  // those of the samples, then those of the next pixel

    // Moves on to the next samples, of which `left` are left: as many as there is room for, and one pixel at least. The
    // image has `width` samples a row.
    void advance(SampleBoxes &boxes, int left, int width) {
        const int step = boxes.atOnce();
        for (int i = 0; i < step; i++) box[i] = box[count + i];
        count = 0;
        begin = width - step;
        end = step;
        while (count < left && count + step <= kBoxes) {
            int low = begin, high = end;
            for (int i = count; i < count + step; i++) {
                if (box[i].first < low) low = box[i].first;
                if (box[i].end() > high) high = box[i].end();
            }
            if (count > 0 && high - low > kSums) break;
            begin = low;
            end = high;
            count += step;
            boxes.next(box + count);
        }
    }
};

// Adds up the source rows of eight destination rows: sample i of each goes to sums[8 * i], for `count` samples; where
// they are few, for up to seven more.
inline void SuperSampleColumnSum8u(Image<const uint8_t> src, int height, const Box *rows, int count, float *sums) {
    constexpr int n = KRO_SIMD ? 4 : 1;
    const uint8_t *lines[8];
    bool inside[8];
    for (int r = 0; r < 8; r++) {
        lines[r] = src.row(clamp(rows[r].first, 0, height - 1));
        inside[r] = rows[r].first >= 0 && rows[r].end() <= height;
    }
    const auto sumPart = [&](auto vectors, ptrdiff_t at, auto load) {
        Float8 v[8 * vectors];
        for (int r = 0; r < 8; r++) {
            int line = rows[r].first;
            // Copies of the image's edge lie in the same place.
            const auto step = [&, step = src.step] { return inside[r] || (++line > 0 && line < height) ? step : 0; };
            rows[r].sum<Float8, Sum8, vectors>(lines[r] + at, step, load, v + r);
        }
        for (int i = 0; i < vectors; i++) {
            transpose(v + 8 * i);
            for (int k = 0; k < 8; k++) store(sums + 8 * (at + 8 * i + k), v[8 * i + k]);
        }
    };
    if (count >= 8 * n)
        for (int i = 0; i < count; i += 8 * n)
            sumPart(std::integral_constant<int, n>(), least(i, count - 8 * n),
                    [](const uint8_t *p) { return loadSamples(p); });
    else
        for (int i = 0; i < count; i += 8)
            sumPart(std::integral_constant<int, 1>(), i, [&](const uint8_t *p) {
                return i + 8 <= count ? loadSamples(p) : eightOf([&](int k) { return p[least(k, count - i - 1)]; });
            });
}

// Source samples added up over the rows of eight destination rows, whose sums lie side by side.
struct ColumnSums {
    float *sums;
    int first;  // sample

    float *of(int sample) const { return sums + ptrdiff_t{8} * (sample - first); }

    template <class V>
    [[gnu::always_inline]] V boxSum(const Box &box) const {
        const ptrdiff_t step = box.stride * sizeof(Float8);
        V sum;
        box.sum<V, V, 1>(of(box.first), [=] { return step; }, load<Float8>, &sum);
        return sum;
    }
};

// Write the means of a strip's boxes to up to eight destination rows.
inline void storeMeans(const Strip &strip, ColumnSums sums, double scale, Image<uint8_t> dst, int rows) {
    const int count = strip.count;
    for (int i = 0; i < count; i += 8) {
        const int n = least(8, count - i);
        Float8 v[8];
        for (int k = 0; k < 8; k++) v[k] = narrow(sums.boxSum<Sum8>(strip.box[least(i + k, count - 1)]));
        transpose(v);
        for (int r = 0; r < rows; r++) {
            const Double8 means = multiplyAdd(widen(v[r]), repeat(scale), repeat(0.5));
            storeFirst(dst.row(r) + i, truncated(means), n);
        }
    }
}

// The same where floats can't hold the sums of boxes.
inline void storeExactMeans(const Strip &strip, ColumnSums sums, double scale, Image<uint8_t> dst, int rows) {
    for (int i = 0; i < strip.count; i++) {
        double means[8];
        store(means, multiplyAdd(sums.boxSum<Double8>(strip.box[i]), repeat(scale), repeat(0.5)));
        for (int r = 0; r < rows; r++) dst.row(r)[i] = static_cast<uint8_t>(means[r]);
    }
}

// Any boxes that don't reach far beyond the image.
inline KroStatus averageBoxes(Image<const uint8_t> src, Image<uint8_t> dst, const BoxAxis &x, const BoxAxis &y,
                              int samples, double scale) {
    if (x.count < 1 || y.count < 1) return kroStatusOk;
    const auto storeBoxes =
        x.length * y.length > kMostExact && x.isWhole() && y.isWhole() ? storeExactMeans : storeMeans;
    const int count = samples * x.count, width = samples * x.size;
    SampleBoxes boxes(x, samples);
    // A strip of a single pixel is as long as its box, or as boxes reach beyond the image, and a little more.
    const double beyond = -least(x.origin, x.size - x.origin - x.length * x.count);
    const double longest = boxes.atOnce() * ((beyond > x.length ? beyond : x.length) + 4);
    constexpr int more = 7;  // sums that are made besides
    alignas(32) float small[8 * (Strip::kSums + more)];
    const Buffer<float> large(longest > Strip::kSums ? static_cast<uint64_t>(8 * (longest + more)) : 0);
    float *const room = longest > Strip::kSums ? large : small;
    if (!room) return kroStatusNoMemory;

    Strip strip;
    boxes.next(strip.box);
    for (int done = 0; done < count; done += strip.count) {
        strip.advance(boxes, count - done, width);
        const int begin = strip.begin > 0 ? strip.begin : 0, end = least(strip.end, width);  // those that exist
        const ColumnSums sums{room, strip.begin};

        BoxWalk walk(y);
        for (int top = 0; top < y.count; top += 8) {
            const int lines = least(8, y.count - top);
            Box rows[8];
            for (int r = 0; r < 8; r++)
                rows[r] = Box(r < lines ? walk.step() : Cover{static_cast<double>(rows[0].first), 0, 1, 0});
            SuperSampleColumnSum8u({src.origin + begin, src.step}, y.size, rows, end - begin, sums.of(begin));
            // Samples outside the image are copies.
            const auto copy = [&](int to, int from) { store(sums.of(to), load<Float8>(sums.of(from))); };
            for (int i = begin - 1; i >= strip.begin; i--) copy(i, i + boxes.distance(i));
            for (int i = end; i < strip.end; i++) copy(i, i - boxes.distance(i));
            storeBoxes(strip, sums, scale, {dst.row(top) + done, dst.step}, lines);
        }
    }
    return kroStatusOk;
}

// One kind of samples at a time, for sums that the kernels above can't hold and boxes far larger than the image.
template <class L>
KroStatus averagePlainly(Image<const uint8_t> src, Image<uint8_t> dst, const BoxAxis &x, const BoxAxis &y,
                         double scale) {
    if constexpr (std::is_same_v<L, Packed422>) {
        const BoxAxis pairs{x.origin / 2, x.length, x.size / 2, x.count / 2};
        KroStatus status = ResizeSuperSample(src, dst, x, y, 2, 1, scale);
        for (int chroma = 1; chroma < 4 && status == kroStatusOk; chroma += 2)
            status = ResizeSuperSample<uint8_t>({src.origin + chroma, src.step}, {dst.origin + chroma, dst.step}, pairs,
                                                y, 4, 1, scale);
        return status;
    } else {
        return ResizeSuperSample(src, dst, x, y, L::channels, L::channels, scale);
    }
}

#if KRO_WORDS

// Blocks of 2, 4 or 8 pixels square, for `height` destination rows. Returns how many pixels of each are done.
template <int C>
int averageSquares(Image<const uint8_t> src, Image<uint8_t> dst, const BoxAxis &x, const BoxAxis &y, double scale,
                   int height) {
    const auto side = static_cast<int>(x.length);
    if ((side != 2 && side != 4 && side != 8) || scale * side * side != 1 || height < 1) return 0;
    if (x.origin < 0 || x.origin >= x.size) return 0;
    const int left = static_cast<int>(x.origin), width = least((x.size - left) / side, x.count);
    const auto average = side == 2 ? averageBlocks<C, 1> : side == 4 ? averageBlocks<C, 2> : averageBlocks<C, 3>;
    return average({src.row(static_cast<ptrdiff_t>(y.origin)) + ptrdiff_t{C} * left, src.step}, dst, width, height);
}

#endif

// `scale` is the inverse of a box's area.
template <class L>
KroStatus ResizeSuperSample8u(Image<const uint8_t> src, Image<uint8_t> dst, BoxAxis x, BoxAxis y, double scale) {
    constexpr int C = L::samples;
    const bool whole = x.isWhole() && y.isWhole();
    if (whole) {
        x = x.rounded();
        y = y.rounded();
    }
    // Copies of an edge cost little while they are few.
    const auto reachesFar = [](const BoxAxis &axis) {
        constexpr int most = 1000;
        return axis.origin < -most || axis.origin + axis.length * axis.count > axis.size + most;
    };
    if ((whole && y.length > kMostExact) || reachesFar(x) || reachesFar(y))
        return averagePlainly<L>(src, dst, x, y, scale);
#if KRO_WORDS
    if (whole && x.length == y.length && y.origin >= 0 && y.origin < y.size) {
        const int height = least(static_cast<int>((y.size - y.origin) / y.length), y.count);
        const int done = averageSquares<C>(src, dst, x, y, scale, height);
        if (done) {
            // What is left on the right, then below.
            const BoxAxis right{x.origin + done * x.length, x.length, x.size, x.count - done};
            const BoxAxis beside{y.origin, y.length, y.size, height};
            const KroStatus status = averageBoxes(src, {dst.origin + done * C, dst.step}, right, beside, C, scale);
            if (status != kroStatusOk) return status;
            dst.origin = dst.row(height);
            y.origin += height * y.length;
            y.count -= height;
        }
    }
#endif
    return averageBoxes(src, dst, x, y, C, scale);
}

}  // namespace kro::KRO_VARIANT::resize

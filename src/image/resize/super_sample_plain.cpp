// Super-sampling for every sample type and layout: the source rows of a box are added up column by column, then the
// columns of each box. Boxes of whole pixels have exact sums of integers, and of floats sums in an order of their own.
#include "core/primitives.h"
#include "image/resize/box_walk.h"
#include "image/resize/plain_kernels.h"
#include "image/resize/summing_orders.h"

namespace kro::KRO_VARIANT::resize {

namespace {

// The mean, halves away from zero.
template <class T>
T toMean(double sum, double scale, int channels) {
    const double mean = sum * scale;
    if constexpr (std::is_floating_point_v<T>) {
        return static_cast<T>(mean);
    } else {
        const bool fused = !std::is_signed_v<T> || channels != 3;
        const double half = std::is_signed_v<T> && mean <= 0 ? -0.5 : 0.5;
        return saturate<T>(fused ? multiplyAdd(sum, scale, half) : mean + half);
    }
}

// The pixels of a source row that the boxes touch.
struct Span {
    int begin, end;
};

// Adds the pixels of a source row to the sums of their columns.
template <class T, class S>
void SuperSampleColumnSum(const T *row, double weight, Span span, int pixelStride, int channels, S *sums) {
    for (ptrdiff_t x = span.begin; x < span.end; x++)
        for (int c = 0; c < channels; c++, sums++) {
            const double part = load<T>(row + x * pixelStride + c) * weight;
            *sums = kWide ? static_cast<S>(*sums + part) : *sums + static_cast<S>(part);
        }
}

// Calls add(element, weight) for each element of a box in turn. So many copies of an edge are added one by one; more of
// them at once, since a box may be far larger than the image.
constexpr int kSingleCopies = 1024;

template <class Add>
void forEachElement(const Cover &cover, int size, Add add) {
    const auto addAt = [&](double i, double weight) { add(static_cast<int>(clamp<double>(i, 0, size - 1)), weight); };
    const auto addCopies = [&](int element, double count) {
        if (count > kSingleCopies) return add(element, count);
        for (int i = 0; i < count; i++) add(element, 1);
    };
    const double from = cover.first + 1, to = from + cover.whole;
    const auto inside = [&](double i) { return static_cast<int>(clamp<double>(i, 0, size)); };
    if (cover.lead > 0) addAt(cover.first, cover.lead);
    addCopies(0, clamp(-from, 0., cover.whole));
    for (int i = inside(from); i < inside(to); i++) add(i, 1);
    addCopies(size - 1, clamp(to - size, 0., cover.whole));
    if (cover.trail > 0) addAt(to, cover.trail);
}

// S is the type of the columns' sums and the results, V that in which boxSum(terms, count) adds up a box.
template <class S, class V, class T, class BoxSum>
KroStatus averageOneByOne(Image<const T> src, Image<T> dst, const BoxAxis &x, const BoxAxis &y, int pixelStride,
                          int channels, double scale, BoxSum boxSum) {
    const int mostTerms = static_cast<int>(clamp<double>(x.length, 0, x.size + 2. * kSingleCopies)) + 3;
    const Buffer<Cover> boxes(x.count);
    const Buffer<V> terms(mostTerms);
    if (!boxes || !terms) return kroStatusNoMemory;
    BoxWalk columns(x), rows(y);
    for (int i = 0; i < x.count; i++) boxes[i] = columns.step();
    const Cover &last = boxes[x.count - 1];
    const auto column = [&](double i) { return static_cast<int>(clamp<double>(i, 0, x.size - 1)); };
    const Span span{column(boxes[0].first), column(last.first + last.whole + 1) + 1};
    const uint64_t sumCount = uint64_t(span.end - span.begin) * channels;
    const Buffer<S> sums(sumCount);
    if (!sums) return kroStatusNoMemory;

    for (int j = 0; j < y.count; j++) {
        ZeroBytes(sums, sumCount * sizeof(S));
        forEachElement(rows.step(), y.size, [&](int line, double weight) {
            SuperSampleColumnSum(src.row(line), weight, span, pixelStride, channels, static_cast<S *>(sums));
        });
        T *to = dst.row(j);
        for (int i = 0; i < x.count; i++, to += pixelStride)
            for (int c = 0; c < channels; c++) {
                int count = 0;
                forEachElement(boxes[i], x.size, [&](int pixel, double weight) {
                    const double sum = sums[ptrdiff_t{channels} * (pixel - span.begin) + c];
                    terms[count++] = static_cast<V>(sum * weight);
                });
                const auto sum = static_cast<S>(boxSum(static_cast<const V *>(terms), count));
                store(to + c, toMean<T>(sum, scale, channels));
            }
    }
    return kroStatusOk;
}

template <class V>
V addAll(const V *terms, int count) {
    return addInTurn(V(), 0, count, [=](int k) { return terms[k]; });
}

// Adds up the columns of a block of floats.
Sum addColumns(const Sum *terms, int count, int channels) {
    const auto term = [=](int k) { return terms[k]; };
    if (kVariant == 0 || channels == 1) return addAll(terms, count);
    if (kVariant == 3 && channels == 4) {
        const int whole = count & ~7;
        const LaneSums<Sum, 8> lane(whole, term);
        return addBackwards(addInHalves<Sum>(0, 8, lane), whole, count, term);
    }
    return kVariant < 4    ? addInLanes<Sum, 2, 2>(count, term)
           : kVariant == 4 ? addInLanes<Sum, 4, 8>(count, term)
                           : addInLanes<Sum, 8, 16>(count, term);
}

// Blocks of 2, 4, 8 or 16 floats each way. From q1 on vectors add up the square ones, in orders that need no row of
// sums in memory.
struct Block {
    int width, height;

    bool isSquare() const { return kVariant > 0 && width == height; }

    template <class Read>
    Sum addRows(Read row) const {
        if (isSquare())
            return height <= 4 || kFused ? addInHalves<Sum>(0, height, row) : addInTurn(row(0), 1, height, row);
        Sum sum = 0;
        for (int k = 0; k < height; k += 4) sum += addInTurn(row(k), k + 1, least(k + 4, height), row);
        return sum;
    }

    Sum addColumns(const float *sums) const {
        const auto column = [=](int k) -> Sum { return sums[k]; };
        const auto inHalves = [=] { return addInHalves<Sum>(0, width, column); };
        if (isSquare()) {
            if (width == 2 || (width == 4 && kVariant > 1)) return inHalves();
            return addInLanes<Sum, 4, 4>(4, [=](int lane) {
                return addInHalves<Sum>(0, width / 4, [=](int k) { return column(4 * k + lane); });
            });
        }
        if (width < 8 || (kVariant != 3 && !KRO_AVX2)) return addInTurn(column(0), 1, width, column);
        if (width == 8 || KRO_AVX2) return inHalves();
        const auto pair = [=](int k) { return column(2 * k) + column(2 * k + 1); };
        return (addInHalves<Sum>(0, 4, pair) + (pair(4) + pair(5) + pair(6))) + pair(7);
    }
};

void SuperPow2Kernel32fC1(Image<const float> src, Image<float> dst, int width, int height, Block block, double scale) {
    if (block.isSquare()) scale = 1. / (block.width * block.height);
    for (int j = 0; j < height; j++)
        for (int i = 0; i < width; i++) {
            float sums[16] = {};
            for (int k = 0; k < block.width; k++)
                sums[k] = static_cast<float>(block.addRows([&](int line) -> Sum {
                    return load<float>(src.row(ptrdiff_t{block.height} * j + line) + ptrdiff_t{block.width} * i + k);
                }));
            store(dst.row(j) + i, static_cast<float>(block.addColumns(sums) * scale));
        }
}

// Boxes of whole pixels.
template <class T>
KroStatus ResizeSuperSampleInt(Image<const T> src, Image<T> dst, const BoxAxis &x, const BoxAxis &y, int pixelStride,
                               int channels, double scale) {
    if constexpr (std::is_integral_v<T>) {
        return averageOneByOne<double, double>(src, dst, x, y, pixelStride, channels, scale, addAll<double>);
    } else {
        const auto hasKernel = [](const BoxAxis &axis) {
            return (axis.length == 2 || axis.length == 4 || axis.length == 8 || axis.length == 16) &&
                   axis.origin >= 0 && axis.origin + axis.length * axis.count <= axis.size;
        };
        if (channels == 1 && pixelStride == 1 && hasKernel(x) && hasKernel(y)) {
            src.origin = src.row(static_cast<ptrdiff_t>(y.origin)) + static_cast<ptrdiff_t>(x.origin);
            SuperPow2Kernel32fC1(src, dst, x.count, y.count, {static_cast<int>(x.length), static_cast<int>(y.length)},
                                 scale);
            return kroStatusOk;
        }
        return averageOneByOne<float, Sum>(
            src, dst, x, y, pixelStride, channels, scale,
            [&](const Sum *terms, int count) { return addColumns(terms, count, channels); });
    }
}

}  // namespace

template <class T>
KroStatus ResizeSuperSample(Image<const T> src, Image<T> dst, const BoxAxis &x, const BoxAxis &y, int pixelStride,
                            int channels, double scale) {
    if (x.count < 1 || y.count < 1) return kroStatusOk;
    if (x.isWhole() && y.isWhole())
        return ResizeSuperSampleInt(src, dst, x.rounded(), y.rounded(), pixelStride, channels, scale);
    return averageOneByOne<float, Sum>(src, dst, x, y, pixelStride, channels, scale, addAll<Sum>);
}

#define KRO_INSTANCE(T) \
    template KroStatus ResizeSuperSample(Image<const T>, Image<T>, const BoxAxis &, const BoxAxis &, int, int, double);
KRO_INSTANCE(uint8_t)
KRO_INSTANCE(uint16_t)
KRO_INSTANCE(int16_t)
KRO_INSTANCE(float)

}  // namespace kro::KRO_VARIANT::resize

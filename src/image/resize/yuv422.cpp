// Packed 4:2:2 images: the pixel pairs Y0 U Y1 V. Luma is resized by pixels, chroma by pairs.
#include "image/resize/linear.h"
#include "image/resize/nearest.h"
#include "image/resize/separable.h"
#include "image/resize/super_sample.h"

namespace kro::KRO_VARIANT {

using namespace resize;

namespace {

// The positions along one axis of the source region. Taps may lie anywhere in the image.
class Steps {
  public:
    Steps(int begin, int length, int size, double factor, bool centres)
        : begin(begin), last(size - 1 - begin), step(1 / factor), next(0.5 * step) {
        if (centres) return;
        // Corners meet corners.
        next = 0;
        step = length * factor > 1 ? (length - 1) / (length * factor - 1) : 0;
    }

    // The first of the next position's K taps, and the way to it from the first of the middle ones.
    template <int K>
    LinearTap tap() {
        const double position = next;
        const int element = static_cast<int>(least<double>(position + 1e-7, last));
        next += step;
        if (K == 1) return {begin + element, 0};
        const int middle = K == 2 ? least(element, last - 1) : clamp(element, 1 - begin, last - 2);
        return {begin + middle - (K / 2 - 1), element == last ? K / 2 : position - middle};
    }

  private:
    const int begin, last;
    double step, next;
};

// The samples of a row in turn.
class SampleSteps {
  public:
    SampleSteps(const Steps &pixels, const Steps &pairs) : pixels(pixels), pairs(pairs) {}

    template <int K>
    LinearTap tap(ptrdiff_t i) {
        if (i % 4 == 1) pair = pairs.tap<K>();
        if (i % 2) return {4 * pair.first + static_cast<int>(i % 4), pair.fraction};
        const LinearTap pixel = pixels.tap<K>();
        return {2 * pixel.first, pixel.fraction};
    }

  private:
    Steps pixels, pairs;
    LinearTap pair = {};
};

struct Request {
    Steps rows;
    SampleSteps columns;
    ptrdiff_t count;  // samples of a destination row
    int height;
    ptrdiff_t size;  // samples of a source row
};

KroStatus nearestPairs(Image<const uint8_t> src, Image<uint8_t> dst, Request request) {
    const auto column = [&](ptrdiff_t i) { return request.columns.tap<1>(i).first; };
    const auto row = [rows = request.rows](int) mutable { return rows.tap<1>().first; };
    copyNearest<Packed422>(src, dst, request.count, column, request.size, request.height, row);
    return kroStatusOk;
}

KroStatus linearPairs(Image<const uint8_t> src, Image<uint8_t> dst, Request request) {
    const auto column = [&](ptrdiff_t i) { return request.columns.tap<2>(i); };
    const auto row = [&](int) { return request.rows.tap<2>(); };
    WorkBuffer work(nullptr, 0);
    return blendLinear<Packed422, LinearBytes>(src, dst, request.count, column, request.size, request.height, row,
                                               work);
}

KroStatus cubicPairs(Image<const uint8_t> src, Image<uint8_t> dst, Request request) {
    using Pick = Picker<uint8_t, Packed422, 4>;
    const ptrdiff_t count = request.count, length = roundedUp(count, 8);
    int32_t *first;
    uint8_t *table;
    float *fraction, *lines;
    WorkBuffer work(nullptr, 0);
    if (!work.arrays(first, count, table, Pick::tableSize(count), fraction, length, lines, uint64_t{4} * length))
        return kroStatusNoMemory;
    for (ptrdiff_t i = 0; i < count; i++) {
        const LinearTap tap = request.columns.tap<4>(i);
        first[i] = tap.first;
        fraction[i] = static_cast<float>(tap.fraction);
    }
    for (ptrdiff_t i = count; i < length; i++) fraction[i] = 0;
    const Pick pick(first, count, request.size, table);

    RowRing<float> ring(lines, length, 4);
    alignas(32) uint8_t taps[4 * Pick::kChunk] = {};
    const auto filterRow = [&](int line) {
        for (ptrdiff_t i = 0; i < count; i += Pick::kChunk) {
            const ptrdiff_t n = least(Pick::kChunk, count - i);
            pick(src.row(line), i, i + n, taps);
            const float *at = fraction + i;
            float *out = ring.row(line) + i;
            for (ptrdiff_t j = 0; j < n; j += 8) {
                const auto sample = [&](int k) { return loadOfFours(taps + 4 * j, k); };
                store(out + j, narrow(newtonCubic(sample, load<Float8>(at + j))));
            }
        }
    };
    for (int i = 0; i < request.height; i++) {
        const LinearTap tap = request.rows.tap<4>();
        const auto position = static_cast<float>(tap.fraction);
        const float *rows[4];
        ring.moveTo(tap.first, filterRow);
        ring.list(tap.first, rows);
        combineRows<Order::newton, HalfUpSingle>(rows, &position, 4, 0, count, dst.row(i));
    }
    return kroStatusOk;
}

}  // namespace

KroStatus KRO_CALL kroiResizeYUV422_8u_C2R(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep, ImageRect srcRoi,
                                           uint8_t *pDst, int32_t dstStep, ImageSize dstSize, double xFactor,
                                           double yFactor, int32_t interpolation) {
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    if (srcSize.width < 1 || srcSize.height < 1 || srcRoi.width < 1 || srcRoi.height < 1 || dstSize.width < 2 ||
        dstSize.height < 1 || ((srcSize.width | srcRoi.width | srcRoi.x) & 1))
        return kroStatusBadSize;
    const int left = srcRoi.x > 0 ? srcRoi.x : 0, top = srcRoi.y > 0 ? srcRoi.y : 0;
    const int64_t right = clamp<int64_t>(int64_t{srcRoi.x} + srcRoi.width, 0, srcSize.width);
    const int64_t bottom = clamp<int64_t>(int64_t{srcRoi.y} + srcRoi.height, 0, srcSize.height);
    if (left >= right || top >= bottom) return kroStatusNoRoiIntersection;
    if (!(xFactor > 0 && yFactor > 0 && std::isfinite(xFactor) && std::isfinite(yFactor)))
        return kroStatusBadResizeFactor;
    if (interpolation != kroInterNearest && interpolation != kroInterLinear && interpolation != kroInterCubic &&
        interpolation != kroInterSuper)
        return kroStatusBadInterpolation;

    const int width = static_cast<int>(right - left), height = static_cast<int>(bottom - top);
    const double scaledWidth = width * xFactor + 1e-7, scaledHeight = height * yFactor + 1e-7;
    if (scaledWidth < 1.5 || scaledHeight < 0.5) return kroStatusScaledRoiTooSmall;
    const int pairs = static_cast<int>(clamp<double>(scaledWidth, 2, dstSize.width)) / 2;
    const int rows = static_cast<int>(clamp<double>(scaledHeight, 1, dstSize.height));
    const Image<uint8_t> dst{pDst, dstStep};

    if (interpolation == kroInterSuper) {
        if (xFactor > 1 || yFactor > 1) return kroStatusBadResizeFactor;
        // A result that is raised to two pixels or one row covers the region all the same.
        const double boxWidth = scaledWidth < 2 ? width / 2.0 : 1 / xFactor,
                     boxHeight = scaledHeight < 1 ? height : 1 / yFactor;
        const double scale = scaledWidth < 2 || scaledHeight < 1 ? 1 / (boxWidth * boxHeight) : xFactor * yFactor;
        const Image<const uint8_t> region{rowAt(pSrc, srcStep, top) + ptrdiff_t{2} * left, srcStep};
        // Each direction drops a small fraction by itself.
        const auto boxes = [](double length, int size, int count) {
            const BoxAxis axis{0, length, size, count};
            return axis.isWhole() ? axis.rounded() : axis;
        };
        return ResizeSuperSample8u<Packed422>(region, dst, boxes(boxWidth, width, 2 * pairs),
                                              boxes(boxHeight, height, rows), scale);
    }
    // Small images don't have all taps.
    const int taps = interpolation == kroInterNearest || srcSize.width < 4 || srcSize.height < 2  ? 1
                     : interpolation == kroInterLinear || srcSize.width < 8 || srcSize.height < 4 ? 2
                                                                                                  : 4;
    const Request request{{top, height, srcSize.height, yFactor, taps == 1},
                          {{left, width, srcSize.width, xFactor, taps == 1},
                           {left / 2, width / 2, srcSize.width / 2, xFactor, taps == 1}},
                          ptrdiff_t{4} * pairs,
                          rows,
                          ptrdiff_t{2} * srcSize.width};
    return (taps == 1 ? nearestPairs : taps == 2 ? linearPairs : cubicPairs)({pSrc, srcStep}, dst, request);
}

}  // namespace kro::KRO_VARIANT

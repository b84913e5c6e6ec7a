// Packed 4:2:2 images: the pixel pairs Y0 U Y1 V. Luma is resized by pixels, chroma by pairs.
#include "image/resize/linear.h"
#include "image/resize/nearest.h"
#include "image/resize/separable.h"
#include "image/resize/super_sample.h"

namespace kro::KRO_VARIANT {

using namespace resize;

namespace {

// The positions along one axis of the source region, one after the other. Taps may lie anywhere in the image.
class Steps {
  public:
    // With `edges`, those of the region meet those of the result; else the centres of the outermost elements do.
    Steps(int begin, int length, int size, double factor, bool edges) : begin(begin), last(size - 1 - begin) {
        if (edges) {
            step = 1 / factor;
            position = 0.5 * step;
        } else {
            step = length * factor > 1 ? (length - 1) / (length * factor - 1) : 0;
            position = 0;
        }
    }

    // The element at the next position.
    LinearTap nearest() {
        const int element = current();
        position += step;
        return {begin + element, 0};
    }

    // The first of the two elements around it, and the way to it from there.
    LinearTap linear() {
        const int element = current(), first = least(element, last - 1);
        const double fraction = element == last ? 1 : position - first;
        position += step;
        return {begin + first, fraction};
    }

    // The first of four elements, and the way to the position from the second. At the image's edge it leads further.
    LinearTap cubic() {
        const int element = current(), second = clamp(element, 1 - begin, last - 2);
        const double fraction = element == last ? 2 : position - second;
        position += step;
        return {begin + second - 1, fraction};
    }

  private:
    int current() const { return static_cast<int>(least<double>(position + 1e-7, last)); }

    const int begin, last;
    double step, position;  // from the region's first element on
};

// The samples of a row in turn. `tap` is a method of Steps.
class SampleSteps {
  public:
    SampleSteps(const Steps &pixels, const Steps &pairs) : pixels(pixels), pairs(pairs) {}

    template <LinearTap (Steps::*tap)()>
    LinearTap next(ptrdiff_t i) {
        if (i % 4 == 1) pair = (pairs.*tap)();
        if (i % 2) return {4 * pair.first + static_cast<int>(i % 4), pair.fraction};
        const LinearTap pixel = (pixels.*tap)();
        return {2 * pixel.first, pixel.fraction};
    }

  private:
    Steps pixels, pairs;
    LinearTap pair = {};
};

// What an interpolation needs to know besides the images.
struct Grid422 {
    Steps rows;
    SampleSteps columns;
    int64_t count;  // samples of a destination row
    int height;
    ptrdiff_t size;  // samples of a source row
};

KroStatus copyPairs(Image<const uint8_t> src, Image<uint8_t> dst, Grid422 grid) {
    const auto column = [&](ptrdiff_t i) { return grid.columns.next<&Steps::nearest>(i).first; };
    const auto row = [rows = grid.rows](int) mutable { return rows.nearest().first; };
    copyNearest<Packed422>(src, dst, grid.count, column, grid.size, grid.height, row);
    return kroStatusOk;
}

KroStatus blendPairs(Image<const uint8_t> src, Image<uint8_t> dst, Grid422 grid) {
    const auto column = [&](ptrdiff_t i) { return grid.columns.next<&Steps::linear>(i); };
    const auto row = [&](int) { return grid.rows.linear(); };
    WorkBuffer work(nullptr, 0);
    return blendLinear<Packed422, LinearBytes>(src, dst, grid.count, column, grid.size, grid.height, row, work);
}

using PickFours = Picker<uint8_t, Packed422, 4>;

// Filters a source row: `count` samples, each out of four.
void HorzCubicRowKernelYUV422(const uint8_t *src, const PickFours &pick, const float *fraction, ptrdiff_t count,
                              float *out) {
    alignas(32) uint8_t taps[4 * PickFours::kChunk] = {};
    for (ptrdiff_t i = 0; i < count; i += PickFours::kChunk) {
        const ptrdiff_t n = least(PickFours::kChunk, count - i);
        pick(src, i, i + n, taps);
        for (ptrdiff_t j = 0; j < n; j += 8) {
            const auto sample = [&](int k) { return loadOfFours(taps + 4 * j, k); };
            store(out + i + j, narrow(newtonCubic(sample, load<Float8>(fraction + i + j))));
        }
    }
}

KroStatus interpolatePairs(Image<const uint8_t> src, Image<uint8_t> dst, Grid422 grid) {
    const int64_t count = grid.count, length = roundedUp(count, 8);
    int32_t *first;
    uint8_t *table;
    float *fraction, *lines;
    WorkBuffer work(nullptr, 0);
    if (!work.arrays(first, count, table, PickFours::tableSize(count), fraction, length, lines, uint64_t{4} * length))
        return kroStatusNoMemory;
    for (ptrdiff_t i = 0; i < count; i++) {
        const LinearTap tap = grid.columns.next<&Steps::cubic>(i);
        first[i] = tap.first;
        fraction[i] = static_cast<float>(tap.fraction);
    }
    for (ptrdiff_t i = count; i < length; i++) fraction[i] = 0;
    const PickFours pick(first, count, grid.size, grid.height, table);

    RowRing<float> ring(lines, length, 4);
    for (int i = 0; i < grid.height; i++) {
        const LinearTap tap = grid.rows.cubic();
        const auto position = static_cast<float>(tap.fraction);
        const float *rows[4];
        ring.moveTo(tap.first,
                    [&](int line) { HorzCubicRowKernelYUV422(src.row(line), pick, fraction, count, ring.row(line)); });
        ring.list(tap.first, rows);
        combineRows<Order::newton, HalfUpSingle>(rows, &position, 4, 0, count, dst.row(i));
    }
    return kroStatusOk;
}

// The region of the source, cut to the image, and the size of the result.
struct Region422 {
    int left, top, width, height;
    int pairs, rows;
    double xFactor, yFactor;
};

KroStatus ResizeYUV422Interp8uC2(Image<const uint8_t> src, ImageSize size, Image<uint8_t> dst, const Region422 &region,
                                 int32_t interpolation) {
    // Small images don't have all taps.
    if (interpolation == kroInterCubic && (size.width < 8 || size.height < 4)) interpolation = kroInterLinear;
    if (size.width < 4 || size.height < 2) interpolation = kroInterNearest;
    const auto steps = [&](int begin, int length, int imageLength, double factor) {
        return Steps(begin, length, imageLength, factor, interpolation == kroInterNearest);
    };
    const Grid422 grid{steps(region.top, region.height, size.height, region.yFactor),
                       {steps(region.left, region.width, size.width, region.xFactor),
                        steps(region.left / 2, region.width / 2, size.width / 2, region.xFactor)},
                       int64_t{4} * region.pairs,
                       region.rows,
                       ptrdiff_t{2} * size.width};
    if (interpolation == kroInterNearest) return copyPairs(src, dst, grid);
    return (interpolation == kroInterLinear ? blendPairs : interpolatePairs)(src, dst, grid);
}

KroStatus ResizeYUV422SuperSample8uC2(Image<const uint8_t> src, Image<uint8_t> dst, const Region422 &region) {
    // A result that was raised to two pixels or to one row covers the region all the same.
    const bool isRaisedX = region.width * region.xFactor + 1e-7 < 2,
               isRaisedY = region.height * region.yFactor + 1e-7 < 1;
    const double boxWidth = isRaisedX ? region.width / 2.0 : 1 / region.xFactor,
                 boxHeight = isRaisedY ? region.height : 1 / region.yFactor;
    const double scale = isRaisedX || isRaisedY ? 1 / (boxWidth * boxHeight) : region.xFactor * region.yFactor;
    // Each direction drops a small fraction by itself.
    const auto boxes = [](double length, int size, int count) {
        const BoxAxis axis{0, length, size, count};
        return axis.isWhole() ? axis.rounded() : axis;
    };
    src.origin = src.row(region.top) + ptrdiff_t{2} * region.left;
    return ResizeSuperSample8u<Packed422>(src, dst, boxes(boxWidth, region.width, 2 * region.pairs),
                                          boxes(boxHeight, region.height, region.rows), scale);
}

}  // namespace

KroStatus KRO_CALL kroiResizeYUV422_8u_C2R(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep, ImageRect srcRoi,
                                           uint8_t *pDst, int32_t dstStep, ImageSize dstSize, double xFactor,
                                           double yFactor, int32_t interpolation) {
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    if (srcSize.width < 1 || srcSize.height < 1 || srcRoi.width < 1 || srcRoi.height < 1 || dstSize.width < 2 ||
        dstSize.height < 1 || ((srcSize.width | srcRoi.width | srcRoi.x) & 1))
        return kroStatusBadSize;
    if (srcSize.width > kMostSamples / 2 || srcSize.height > kMostSamples) return kroStatusBadSize;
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
    if (interpolation == kroInterSuper && (xFactor > 1 || yFactor > 1)) return kroStatusBadResizeFactor;
    const Region422 region{left,
                           top,
                           width,
                           height,
                           static_cast<int>(clamp<double>(scaledWidth, 2, dstSize.width)) / 2,
                           static_cast<int>(clamp<double>(scaledHeight, 1, dstSize.height)),
                           xFactor,
                           yFactor};
    const Image<const uint8_t> src{pSrc, srcStep};
    const Image<uint8_t> dst{pDst, dstStep};
    if (interpolation == kroInterSuper) return ResizeYUV422SuperSample8uC2(src, dst, region);
    return ResizeYUV422Interp8uC2(src, srcSize, dst, region, interpolation);
}

}  // namespace kro::KRO_VARIANT

// Packed 4:2:2 images: the pixel pairs Y0 U Y1 V. Luma is resized by pixels, chroma by pairs.
#include "image/resize/linear.h"
#include "image/resize/separable.h"
#include "image/resize/super_sample.h"

namespace kro::KRO_VARIANT {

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

    struct Tap {
        int first;       // element of the image
        float position;  // of two taps: the weight of the second, out of kWhole; of four: the distance from the second
    };

    template <int K>
    Tap tap() {
        const double position = next;
        const int element = static_cast<int>(position + 1e-7 < last ? position + 1e-7 : last);
        next += step;
        if (K == 1) return {begin + element, 0};
        if (K == 2) {
            if (element == last) return {begin + last - 1, kWhole};
            return {begin + element, static_cast<float>(static_cast<int>((position - element) * kWhole + 1e-7))};
        }
        const int second = clamp(element, 1 - begin, last - 2);
        return {begin + second - 1, element == last ? 2 : static_cast<float>(position - second)};
    }

  private:
    const int begin, last;
    double step, next;
};

struct Request {
    Steps rows, pixels, pairs;
    int width, height;  // of the result, in pairs and rows
    ptrdiff_t size;     // bytes of a source row
};

// Nearest (K = 1), linear (2) and cubic (4).
template <int K>
KroStatus resizePairs(Image<const uint8_t> src, Image<uint8_t> dst, Request request) {
    // Filtered rows: bytes as they are, six fraction bits, or floats. Positions along rows come in the same type.
    using Value = std::conditional_t<K == 1, uint8_t, std::conditional_t<K == 2, int16_t, float>>;
    const ptrdiff_t half = ptrdiff_t{2} * request.width;  // the luma samples of a row, and those of chroma
    const ptrdiff_t length = (2 * half + 7) & ~7;
    const size_t room = Picker<1>::tableSize(half);
    int32_t *luma, *chroma;
    uint8_t *lumaTable, *chromaTable;
    Value *position, *lines;
    WorkBuffer work(nullptr, 0);
    if (!work.arrays(luma, half, chroma, half, lumaTable, room, chromaTable, room, position, length, lines, K * length))
        return kroStatusNoMemory;
    for (ptrdiff_t i = 2 * half; i < length; i++) position[i] = 0;
    for (int i = 0; i < half; i++) {
        const Steps::Tap tap = request.pixels.tap<K>();
        luma[i] = 2 * tap.first;
        position[2 * i] = static_cast<Value>(tap.position);
    }
    for (int i = 0; i < half; i += 2) {
        const Steps::Tap tap = request.pairs.tap<K>();
        chroma[i] = 4 * tap.first + 1;
        chroma[i + 1] = 4 * tap.first + 3;
        position[2 * i + 1] = position[2 * i + 3] = static_cast<Value>(tap.position);
    }
    const Picker<1> pickLuma(
        half, [&](int i) { return luma[i]; }, request.size - 2 * (K - 1), lumaTable, room);
    const Picker<1> pickChroma(
        half, [&](int i) { return chroma[i]; }, request.size - 4 * (K - 1), chromaTable, room);

    RowRing<Value> ring(lines, length, K);
    const auto filterRow = [&](int line) {
        constexpr ptrdiff_t part = 256;
        uint8_t taps[K][2 * part] = {};
        for (ptrdiff_t i = 0; i < half; i += part) {
            const ptrdiff_t end = i + part < half ? i + part : half;
            for (int k = 0; k < K; k++) {
                uint8_t y[part], c[part];
                pickLuma(src.row(line) + 2 * k, i, end, y);
                pickChroma(src.row(line) + 4 * k, i, end, c);
                for (ptrdiff_t j = 0; j < end - i; j++) taps[k][2 * j] = y[j], taps[k][2 * j + 1] = c[j];
            }
            const Value *at = position + 2 * i;
            Value *out = ring.row(line) + 2 * i;
            const ptrdiff_t count = 2 * (end - i);
            if constexpr (K == 1)
                std::memcpy(out, taps, count);
            else if constexpr (K == 2)
                blend<6>(taps[0], taps[1], at, out, count);
            else
                for (ptrdiff_t j = 0; j < count; j += 8) {
                    const auto tap = [&](int k) { return toSum(loadBytes(taps[k] + j)); };
                    store(out + j, narrow(newtonCubic(tap(0), tap(1), tap(2), tap(3), toSum(load<Float8>(at + j)))));
                }
        }
    };
    for (int i = 0; i < request.height; i++) {
        const Steps::Tap tap = request.rows.tap<K>();
        ring.moveTo(tap.first, filterRow);
        const Value *rows[K];
        for (int k = 0; k < K; k++) rows[k] = ring.row(tap.first + k);
        if constexpr (K == 1)
            std::memcpy(dst.row(i), rows[0], 2 * half);
        else if constexpr (K == 2)
            blendRows(rows[0], rows[1], static_cast<int>(tap.position), dst.row(i), 2 * half);
        else
            combineRows<Order::newton, HalfUpSingle>(rows, &tap.position, K, 0, 2 * half, dst.row(i));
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
        return superSample<2>(region, dst, {0, boxWidth, width, 2 * pairs}, {0, boxHeight, height, rows}, scale);
    }
    // Small images don't have all taps.
    const int taps = interpolation == kroInterNearest || srcSize.width < 4 || srcSize.height < 2  ? 1
                     : interpolation == kroInterLinear || srcSize.width < 8 || srcSize.height < 4 ? 2
                                                                                                  : 4;
    const Request request{{top, height, srcSize.height, yFactor, taps == 1},
                          {left, width, srcSize.width, xFactor, taps == 1},
                          {left / 2, width / 2, srcSize.width / 2, xFactor, taps == 1},
                          pairs,
                          rows,
                          ptrdiff_t{2} * srcSize.width};
    const auto resize = taps == 1 ? resizePairs<1> : taps == 2 ? resizePairs<2> : resizePairs<4>;
    return resize({pSrc, srcStep}, dst, request);
}

}  // namespace kro::KRO_VARIANT

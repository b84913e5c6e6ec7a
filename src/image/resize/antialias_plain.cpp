// Antialiased resizing for every sample type and layout: each source row is filtered along its length, then the
// filtered rows are added up for each destination row. Most variants have one order of sums for columns and rows whose
// taps all lie inside the image, and another one at its border.
#include "core/primitives.h"
#include "image/resize/antialias_taps.h"
#include "image/resize/plain_kernels.h"
#include "image/resize/summing_orders.h"

namespace kro::KRO_VARIANT::resize {

namespace {

using Window = AntialiasAxis::Window;

// The taps of one channel of a column. Those outside the image are its edge.
template <class T, class F>
struct ColumnTaps {
    const T *row;
    int pixelStride, size;
    Window window;
    const F *weight;

    // 0 for a slot without a tap: its weight alone would let infinities through.
    F sample(int k) const {
        return k < window.count ? load<T>(row + ptrdiff_t{clamp(window.first + k, 0, size - 1)} * pixelStride) : F();
    }
};

// All in double at the border.
template <class T, class F>
double borderColumnSum(const ColumnTaps<T, F> &taps, int weightRoom, int channels) {
    const auto term = [&](int k) { return double{taps.sample(k)} * taps.weight[k]; };
    const int whole = weightRoom & ~7;
    if constexpr (std::is_same_v<F, double>) {
        if (kVariant == 3 && channels == 1) return addBackwards(addInTurn(0., 0, whole, term), whole, weightRoom, term);
        if (kVariant == 3 && channels == 3) return addInLanes<double, 2, 2>(weightRoom, term);
    } else if (kVariant == (channels == 1 ? 3 : 4)) {
        return addInLanes<double, 2, 2>(weightRoom, term);
    } else if (channels == 1 && whole > 0 && (kVariant == 1 || kVariant == 2 || kVariant == 4)) {
        // Four registers of two lanes.
        const LaneSums<double, 8> lane(whole, term);
        const auto half = [&](int odd) { return addInHalves<double>(0, 4, [&](int k) { return lane(2 * k + odd); }); };
        return addInTurn(half(0) + half(1), whole, weightRoom, term);
    }
    return addInTurn(0., 0, weightRoom, term);
}

template <class T, class F>
F ResizeAntialiasHorzInterior(const ColumnTaps<T, F> &taps, int weightRoom, int channels) {
    const auto product = [&](int k) { return taps.sample(k) * taps.weight[k]; };
    const auto add = [&](int k, F sum) { return multiplyAdd(taps.sample(k), taps.weight[k], sum); };
    if (channels > 1)
        return weigh<kInnerTaps, 1>([&](ptrdiff_t k, int) { return taps.sample(k); },
                                    [&](ptrdiff_t k, int) { return taps.weight[k]; }, weightRoom)
            .v[0];
    if constexpr (std::is_same_v<F, double>)
        return addTapsInPairs(weightRoom, product, add);
    else
        return addTapsInFours(weightRoom, std::is_same_v<T, float>, product, add);
}

// Adds a filtered row to the sums of a destination row.
template <class F>
void addBorderRow(const F *row, F weight, F *sums, ptrdiff_t count) {
    for (ptrdiff_t i = 0; i < count; i++)
        if constexpr (kVariant == 1 || std::is_same_v<F, double>)
            sums[i] = multiplyAdd(row[i], weight, sums[i]);
        else
            sums[i] = static_cast<F>(sums[i] + double{row[i]} * weight);
}

// Makes the sums of a destination row whose taps all lie inside the image.
template <class F>
void ResizeAntialiasVertInterior(const F *const *rows, const F *weights, int taps, F *sums, ptrdiff_t count) {
    for (ptrdiff_t i = 0; i < count; i++)
        sums[i] = weigh<kInnerTaps, 1>([=](ptrdiff_t k, int) { return rows[k][i]; },
                                       [=](ptrdiff_t k, int) { return weights[k]; }, taps)
                      .v[0];
}

// Writes the sums of a destination row and clears them.
template <class T, class F>
void ResizeAntialiasStoreRow(F *sums, T *dst, ptrdiff_t width, int pixelStride, int channels) {
    for (ptrdiff_t i = 0; i < width; i++, dst += pixelStride)
        for (int c = 0; c < channels; c++, sums++) {
            store(dst + c, AntialiasRounding::toSample<T>(*sums));
            *sums = 0;
        }
}

}  // namespace

template <class T>
KroStatus ResizeAntialiasKernel(const ResizeCall &call) {
    using F = std::conditional_t<std::is_same_v<T, double>, double, float>;
    const int channels = call.channels, stride = call.pixelStride;
    const Curve curve = antialiasCurve<T>(call.interpolation);
    const int radius = curveRadius(call.interpolation);
    const AntialiasAxis x(xAxis(call), curve, radius), y(yAxis(call), curve, radius);
    const int64_t length = int64_t{channels} * x.count;
    const int keptRows = least(y.weightRoom, y.size);
    Window *columns;
    F *columnWeights, *rowWeights, *lines, *sums;
    const F **rows;
    WorkBuffer work(call.pBuffer, call.bufferSize);
    if (!work.arrays(columns, x.count, columnWeights, uint64_t(x.count) * x.weightRoom, rowWeights, y.weightRoom, lines,
                     uint64_t(length) * keptRows, sums, length, rows, y.weightRoom))
        return kroStatusNoMemory;
    for (ptrdiff_t i = 0; i < x.count; i++)
        columns[i] = BuildAntialiasTaps(x, static_cast<int>(i), columnWeights + i * x.weightRoom, 1);

    const Image<const T> src = source<T>(call);
    const Image<T> dst = destination<T>(call);
    RowRing<F> ring(lines, length, keptRows);
    const auto filterRow = [&](int line) {
        F *out = ring.row(line);
        for (ptrdiff_t i = 0; i < x.count; i++)
            for (int c = 0; c < channels; c++) {
                const ColumnTaps<T, F> taps{src.row(line) + c, stride, x.size, columns[i],
                                            columnWeights + i * x.weightRoom};
                *out++ = x.isInner(taps.window) && kVariant > 1
                             ? ResizeAntialiasHorzInterior(taps, x.weightRoom, channels)
                             : static_cast<F>(borderColumnSum(taps, x.weightRoom, channels));
            }
    };
    ZeroBytes(sums, length * sizeof *sums);
    for (int j = 0; j < y.count; j++) {
        const Window window = BuildAntialiasTaps(y, j, rowWeights, 1);
        ring.moveTo(clamp(window.first, 0, y.size - keptRows), filterRow);
        for (int k = 0; k < window.count; k++) rows[k] = ring.row(clamp(window.first + k, 0, y.size - 1));
        if (y.isInner(window) && kVariant > 1)
            ResizeAntialiasVertInterior(rows, rowWeights, window.count, sums, length);
        else
            for (int k = 0; k < window.count; k++) addBorderRow(rows[k], rowWeights[k], sums, length);
        ResizeAntialiasStoreRow(sums, dst.row(j), x.count, stride, channels);
    }
    return kroStatusOk;
}

template KroStatus ResizeAntialiasKernel<uint8_t>(const ResizeCall &);
template KroStatus ResizeAntialiasKernel<uint16_t>(const ResizeCall &);
template KroStatus ResizeAntialiasKernel<int16_t>(const ResizeCall &);
template KroStatus ResizeAntialiasKernel<float>(const ResizeCall &);
template KroStatus ResizeAntialiasKernel<double>(const ResizeCall &);

}  // namespace kro::KRO_VARIANT::resize

// The fixed filters of whole images, for every layout and every sample type but 16u.
//
// Whole numbers go through the walk of filter_rows.h, which reads each source row once. Floats do so only under the 5x5
// Gauss and Laplace masks. Their other sums are made of columns first, and anew for every pixel: a running sum would
// keep the rounding errors of all that has left it.
#include "image/filters/filter_drivers.h"

#include "image/filters/filter_rows.h"
#include "image/filters/masks.h"
#include "image/filters/weights.h"
#include "simd/registers.h"

namespace kro::KRO_VARIANT::filters {

namespace {

struct Region {
    const void *pSrc;
    int32_t srcStep;
    void *pDst;
    int32_t dstStep, width, height;

    template <class S>
    Image<const S> source() const {
        return {static_cast<const S *>(pSrc), srcStep};
    }
    template <class D>
    Image<D> destination() const {
        return {static_cast<D *>(pDst), dstStep};
    }
};

// Adds a source row to the sums that wait for it, and completes a destination row. Inlined, it takes twice the time, as
// the compiler forgets that the rows don't overlap.
template <class M, int pixelStride, class S, class D>
__attribute__((noinline)) void columnKernel(const S *__restrict src, SumOf<M, S> *waiting, D *__restrict dst,
                                            ptrdiff_t length) {
    using Total = SumOf<M, S>;
#pragma GCC ivdep  // the rows of sums lie `length` apart
    for (ptrdiff_t x = 0; x < length; x++) {
        Total *const sums = waiting + x;
        const auto add = [&](Total sum, int row) {
            return static_cast<Total>(sum + rowKernel<M, pixelStride>(row, src + x));
        };
        store(dst + x, result<M, D>(add(sums[0], 0)));
        sums[0] = add(sums[length], 1);
        if constexpr (M::radius == 2) {
            sums[length] = add(sums[2 * length], 2);
            sums[2 * length] = add(sums[3 * length], 1);
        }
        sums[(2 * M::radius - 1) * length] = static_cast<Total>(rowKernel<M, pixelStride>(0, src + x));
    }
}

template <class M, class S, class D = S, class Layout>
KroStatus filterAs(const Region &region, Layout layout) {
    return filterRows<M::radius, SumOf<M, S>>(region.source<S>(), region.destination<D>(), region.width, region.height,
                                              layout, columnKernel<M, Layout::pixelStride, S, D>);
}

// `columns` adds up the samples above each other that a destination row sees; `finish` makes a result of the source
// sample in its place and the columns around it.
template <int radius, class Layout, class Columns, class Finish>
KroStatus filterColumnsFirst(const Region &region, Layout, Columns columns, Finish finish) {
    constexpr ptrdiff_t pixel = Layout::pixelStride, edge = radius * pixel;
    const int64_t samples = static_cast<int64_t>(region.width) * pixel;
    const Buffer<Single> sums(samples + 2 * edge);
    if (!sums) return kroStatusNoMemory;
    const ptrdiff_t length = samples;
    const auto src = region.source<float>();
    const auto dst = region.destination<float>();
    for (ptrdiff_t y = 0; y < region.height; y++) {
        for (ptrdiff_t x = 0; x < length + 2 * edge; x++)
            sums[x] = columns([&](int k) { return sampleAt(src.row(y - radius + k) + x - edge); }, Place());
        for (ptrdiff_t x = 0; x < length; x++) {
            if (!isWritten<Layout>(x)) continue;
            const auto tap = [&](int k) { return sums[x + k * pixel]; };
            store(dst.row(y) + x, finish(sampleAt(src.row(y) + x), tap, Place<Layout>{x, length}).value);
        }
    }
    return kroStatusOk;
}

// Completes the stores of a call that has succeeded.
void FilterStoreFence() {
#if KRO_SIMD
    _mm_sfence();
#endif
}

// The filter for a sample type and a layout; `filterFloats` serves the floats of any layout.
template <class M, class Floats>
KroStatus filter(const Region &region, FilterDataType type, FilterChannelCode channels, Floats filterFloats) {
    const auto run = [&](auto layout) -> KroStatus {
        if (type == kFilter8u) return filterAs<M, uint8_t>(region, layout);
        if (type == kFilter16s) return filterAs<M, int16_t>(region, layout);
        if (type == kFilter32f) return filterFloats(layout);
        if constexpr (M::isLaplace && std::is_same_v<decltype(layout), C1>) {
            if (type == kFilter8u16s) return filterAs<M, uint8_t, int16_t>(region, layout);
            if (type == kFilter8s16s) return filterAs<M, int8_t, int16_t>(region, layout);
        }
        return kroStatusBadArgument;
    };
    const KroStatus status = channels == kFilterC1    ? run(C1())
                             : channels == kFilterC3  ? run(C3())
                             : channels == kFilterC4  ? run(C4())
                             : channels == kFilterAC4 ? run(AC4())
                                                      : kroStatusBadArgument;
    if (status == kroStatusOk) FilterStoreFence();
    return status;
}

}  // namespace

KroStatus Gauss3x3Driver(const void *pSrc, int32_t srcStep, void *pDst, int32_t dstStep, int32_t width, int32_t height,
                         FilterDataType type, FilterChannelCode channels) {
    const Region region = {pSrc, srcStep, pDst, dstStep, width, height};
    return filter<Gauss3x3>(region, type, channels, [&](auto layout) {
        const auto finish = [](Single, auto tap, auto place) { return 1.0f / 16 * sum121(tap, place); };
        return filterColumnsFirst<1>(region, layout, sum121, finish);
    });
}

KroStatus HipassLaplace3x3Driver(const void *pSrc, int32_t srcStep, void *pDst, int32_t dstStep, int32_t width,
                                 int32_t height, FilterDataType type, FilterChannelCode channels) {
    const Region region = {pSrc, srcStep, pDst, dstStep, width, height};
    return filter<Laplace3x3>(region, type, channels, [&](auto layout) {
        const auto finish = [](Single centre, auto tap, auto place) { return lessSum3(9 * centre, tap, place); };
        return filterColumnsFirst<1>(region, layout, sum3, finish);
    });
}

KroStatus Lowpass3x3Driver(const void *pSrc, int32_t srcStep, void *pDst, int32_t dstStep, int32_t width,
                           int32_t height, FilterDataType type, FilterChannelCode channels) {
    if (channels == kFilterC4) return kroStatusBadArgument;
    const Region region = {pSrc, srcStep, pDst, dstStep, width, height};
    return filter<Lowpass3x3>(region, type, channels, [&](auto layout) {
        const auto finish = [](Single, auto tap, auto place) { return 1.0f / 9 * sum3(tap, place); };
        return filterColumnsFirst<1>(region, layout, sum3, finish);
    });
}

KroStatus Hipass5x5Driver(const void *pSrc, int32_t srcStep, void *pDst, int32_t dstStep, int32_t width, int32_t height,
                          FilterDataType type, FilterChannelCode channels) {
    const Region region = {pSrc, srcStep, pDst, dstStep, width, height};
    return filter<Hipass5x5>(region, type, channels, [&](auto layout) {
        const auto finish = [](Single centre, auto tap, auto place) { return 25 * centre - sum5(tap, place); };
        return filterColumnsFirst<2>(region, layout, sum5, finish);
    });
}

KroStatus Lowpass5x5Driver(const void *pSrc, int32_t srcStep, void *pDst, int32_t dstStep, int32_t width,
                           int32_t height, FilterDataType type, FilterChannelCode channels) {
    if (channels == kFilterC4) return kroStatusBadArgument;
    const Region region = {pSrc, srcStep, pDst, dstStep, width, height};
    return filter<Lowpass5x5>(region, type, channels, [&](auto layout) {
        const auto finish = [](Single, auto tap, auto place) { return 1.0f / 25 * sum5(tap, place); };
        return filterColumnsFirst<2>(region, layout, sum5, finish);
    });
}

KroStatus GaussLaplace5x5Driver(const void *pSrc, int32_t srcStep, void *pDst, int32_t dstStep, int32_t width,
                                int32_t height, FilterKindCode kind, FilterDataType type, FilterChannelCode channels) {
    const Region region = {pSrc, srcStep, pDst, dstStep, width, height};
    if (kind == kFilterLaplace || type == kFilter8u16s)
        return filter<Laplace5x5>(region, type, channels,
                                  [&](auto layout) { return filterAs<Laplace5x5, float>(region, layout); });
    return filter<Gauss5x5>(region, type, channels,
                            [&](auto layout) { return filterAs<Gauss5x5, float>(region, layout); });
}

}  // namespace kro::KRO_VARIANT::filters

// The table of filter kernels, and those that only the table reaches: the stages of filters that work on rows and
// columns in turn, sharpening, 16-bit images without memory, and rows of morphology. Each is a plain loop over a
// template, which the table names for its types and weights.
#include "image/filters/filter_drivers.h"
#include "image/filters/masks.h"
#include "image/filters/morphology.h"
#include "image/filters/weights.h"

namespace kro::KRO_VARIANT {

using namespace filters;

namespace {

// Whole sums wrap around in the type `Wrapped` and are then limited to the result's.
template <const auto &weights, class Wrapped, class Layout = C1, class S, class D>
void rowStage(const S *__restrict pSrc, D *__restrict pDst, int32_t len) {
    // pSrc is already at the leftmost neighbour, so taps count from 0 to the right and never go
    // negative. With C3, tap(2) of sample 0 is sample 6, the same channel two pixels on.
    for (ptrdiff_t i = 0; i < len; i++) {
        if (!isWritten<Layout>(i)) continue;
        const auto tap = [=](int k) { return sampleAt(pSrc + i + k * Layout::pixelStride); };
        // The cast has to come before the limiting, because it decides what a large sum turns
        // into: 40000 wraps to -25536 in int16_t and is stored as 0 in a byte, where int32_t would
        // give 255.
        store(pDst + i, toSample<D>(static_cast<Wrapped>(weights(tap, Place<Layout>{i, len}))));
    }
}

// S and D follow from the type of the table's member, so a call names just the weights and the
// type of the sum. The four entries must keep the order of the fields in Layouts, which isn't that
// of FilterChannelCode.
template <const auto &weights, class Wrapped, class S, class D>
constexpr void setRowStages(FilterKernels::Layouts<void (*)(const S *, D *, int32_t)> &kernels) {
    kernels = {rowStage<weights, Wrapped, C1>, rowStage<weights, Wrapped, C3>, rowStage<weights, Wrapped, C4>,
               rowStage<weights, Wrapped, AC4>};
}

// Samples count as `offset` more than they are: with half their range, no sum of signed ones is negative.
template <const auto &weights, int offset = 0, class S, class D>
void columnStage3(const S *__restrict pTop, D *__restrict pDst, int32_t len, int32_t srcStep) {
    ptrdiff_t i = 0;
    for (; i < len; i++) {
        // tap(k) is the sample k rows below pTop. With an offset of 32768, samples of 16s run from
        // 0 to 65535, so sum3 gives 0 for three of -32768 and 196605 for three of 32767.
        const auto tap = [=](int k) {
            const auto sample = sampleAt(rowAt(pTop, srcStep, k) + i);
            if constexpr (offset)
                return sample + offset;
            else
                return sample;
        };
        // Nothing is limited here, unlike in rowStage: D has to be wide enough for the sum, offset
        // included.
        store(pDst + i, static_cast<D>(weights(tap, Place())));
    }
    // The loop goes on from where the first one ended: a len of 5 writes zeros to 5, 6 and 7, so
    // pDst needs room for eight floats. With a len below 1, i is still 0 and nothing is written.
    if constexpr (std::is_floating_point_v<D>)  // rows of floats are filled up to a multiple of four
        for (; i % 4; i++) store(pDst + i, 0.0f);
}

template <const auto &weights, class T>
void columnStage5(const T *__restrict p0, const T *__restrict p1, const T *__restrict p2, const T *__restrict p3,
                  const T *__restrict p4, T *__restrict pDst, int32_t len) {
    // Only addresses are copied here. A row is read when the weights ask for its tap, which is why
    // a row without a weight may be null.
    const T *const rows[] = {p0, p1, p2, p3, p4};
    for (ptrdiff_t i = 0; i < len; i++) {
        const auto tap = [&](int k) { return sampleAt(rows[k] + i); };
        // A sum beyond 16 bits isn't limited but loses its upper bits in the cast.
        store(pDst + i, static_cast<T>(weights(tap, Place())));
    }
}

// Each is half the range of its type, so the smallest sample, -128 or -32768, becomes 0.
constexpr int kOffset8s = 128, kOffset16s = 32768;

// The centre and an eighth of its Laplacian.
template <class Layout, class T, class S>
void sharpen(const T *__restrict pCentre, const S *__restrict pSums, T *__restrict pDst, int32_t len) {
    for (ptrdiff_t i = 0; i < len; i++) {
        if (!isWritten<Layout>(i)) continue;
        const auto tap = [=](int k) { return sampleAt(pSums + i + k * Layout::pixelStride); };
        // 17 times the centre less all nine samples is 8 times the centre plus the Laplacian. A
        // centre of 20 among tens gives 340 - 100 = 240, and an eighth of that is 30; a flat area
        // of 10 gives 170 - 90 = 80 and stays 10.
        const auto sum = lessSum3(17 * sampleAt(pCentre + i), tap, Place<Layout>{i, len});
        // Sums of 16s come from ColumnSum3Kernel16s, each 3 * 32768 too large. Three of them were
        // subtracted, so 9 * 32768 is added back. The cast to a signed type must precede the
        // division, or a negative total would be divided as a huge positive one.
        if constexpr (std::is_same_v<T, int16_t>)
            store(pDst + i, toSample<T>(divided<8>(static_cast<int32_t>(sum + 9 * kOffset16s))));
        else
            store(pDst + i, toSample<T>(divided<8>(sum)));
    }
}

template <class M, class Layout>
void filter16u(const uint16_t *pSrc, int32_t srcStep, uint16_t *pDst, int32_t dstStep, int32_t width, int32_t height) {
    filterDirectly<M, Layout, uint16_t>({pSrc, srcStep}, {pDst, dstStep}, width, height);
}

// Made for all four layouts under every mask; table() takes out those that a filter hasn't got.
template <class M>
constexpr FilterKernels::Layouts<FilterKernels::Image16u> kFilters16u = {filter16u<M, C1>, filter16u<M, C3>,
                                                                         filter16u<M, C4>, filter16u<M, AC4>};

// Picks from 3x3 samples where the mask isn't 0.
template <class Pick, int pixel, class... Mask>
void pickFromNine(const uint8_t *__restrict pSrc, int32_t srcStep, uint8_t *__restrict pDst, int32_t len,
                  Mask... mask) {
    for (ptrdiff_t i = 0; i < len; i++) {
        // Without a mask the fold over the empty pack is true, so no sample is skipped. A mask
        // covers 16 samples, four pixels of C4, and then starts again.
        if (!(... && mask[i % 16])) continue;
        // Starting from one of the nine serves both picks, with no neutral value to choose for
        // each. The loop meets this sample again.
        uint8_t picked = pSrc[i];
        for (int row = 0; row < 3; row++)
            for (int column = 0; column < 3; column++)
                picked = Pick::of(picked, rowAt(pSrc, srcStep, row)[i + column * pixel]);
        pDst[i] = picked;
    }
}

// Differences of unsigned sums stop at 0.
constexpr auto fallToZero3 = [](auto tap, auto) { return tap(0) > tap(2) ? tap(0) - tap(2) : 0; };

constexpr FilterKernels table() {
    // Clears every pointer, so an entry that isn't set below is null.
    FilterKernels k = {};

    k.Gauss3x3Driver = Gauss3x3Driver;
    k.HipassLaplace3x3Driver = HipassLaplace3x3Driver;
    k.Hipass5x5Driver = Hipass5x5Driver;
    k.Lowpass3x3Driver = Lowpass3x3Driver;
    k.Lowpass5x5Driver = Lowpass5x5Driver;
    k.GaussLaplace5x5Driver = GaussLaplace5x5Driver;
    k.Gauss3x3Kernel16u = kFilters16u<Gauss3x3>;
    k.Gauss5x5Kernel16u = kFilters16u<Gauss5x5>;
    k.Lowpass3x3Kernel16u = kFilters16u<Lowpass3x3>;
    k.Lowpass5x5Kernel16u = kFilters16u<Lowpass5x5>;
    // Has to follow the assignments above, which fill in C4 as well.
    k.Lowpass3x3Kernel16u.C4 = k.Lowpass5x5Kernel16u.C4 = nullptr;

    // The member's type selects the sample types: columnStage3<sum3> is a different function here,
    // for 8s, for 16s and for floats.
    k.ColumnSum3Kernel8u = columnStage3<sum3>;
    k.ColumnSum121Kernel8u = columnStage3<sum121>;
    k.ColumnScharrSmooth3Kernel8u16s = columnStage3<scharrSmooth3>;
    k.ColumnDiff3Kernel8u16s = columnStage3<rise3>;
    k.ColumnSecondDiff3Kernel8u16s = columnStage3<secondDiff3>;
    // From q2 on, smoothed signed bytes are offset. The stages that follow have weights that add up to 0.
    constexpr int offset8s = kVariant < 2 ? 0 : kOffset8s;
    // Not offset in any variant, unlike the two after it.
    k.ColumnSum3Kernel8s = columnStage3<sum3>;
    k.ColumnSum121Kernel8s16s = columnStage3<sum121, offset8s>;
    k.ColumnScharrSmooth3Kernel8s16s = columnStage3<scharrSmooth3, offset8s>;
    k.ColumnDiff3Kernel8s16s = columnStage3<rise3>;
    k.ColumnSecondDiff3Kernel8s16s = columnStage3<secondDiff3>;
    // sharpen() takes exactly this offset out again, so the two must change together.
    k.ColumnSum3Kernel16s = columnStage3<sum3, kOffset16s>;
    k.ColumnSum121Kernel16s = columnStage3<sum121, kOffset16s>;
    // Needs no offset but a wide result: 32767 less -32768 is 65535, too much for int16_t.
    k.ColumnDiff3Kernel16s32s = columnStage3<rise3>;
    k.ColumnSum3Kernel32f = columnStage3<sum3>;
    k.ColumnSum121Kernel32f = columnStage3<sum121>;
    k.ColumnScharrSmooth3Kernel32f = columnStage3<scharrSmooth3>;
    k.ColumnDiff3Kernel32f = columnStage3<rise3>;
    k.ColumnSecondDiff3Kernel32f = columnStage3<secondDiff3>;
    k.ColumnBinomial5Kernel16s = columnStage5<binomial5>;
    k.ColumnFirstDiff5Kernel16s = columnStage5<rise5>;
    k.ColumnSecondDiff5Kernel16s = columnStage5<secondDiff5>;
    k.ColumnBinomial5Kernel32f = columnStage5<binomial5>;
    k.ColumnFirstDiff5Kernel32f = columnStage5<rise5>;
    k.ColumnSecondDiff5Kernel32f = columnStage5<secondDiff5>;

    // 900 and 500 give 400, stored as 255; 500 and 900 give 0.
    setRowStages<fallToZero3, int16_t>(k.RowDiff3Kernel16u8u);
    setRowStages<sum3, int16_t>(k.RowSum3Kernel16s8u);
    setRowStages<sum121, int16_t>(k.RowSum121Kernel16s8u);
    // Columns that are all offset alike may go in: 98309 less 98306 is 3, as without the offset.
    setRowStages<fall3, int32_t>(k.RowDiff3Kernel32s16s);
    setRowStages<sum3, int32_t>(k.RowSum3Kernel32s16s);
    setRowStages<sum121, int32_t>(k.RowSum121Kernel32s16s);
    setRowStages<fall3, Single>(k.RowDiff3Kernel32f);
    setRowStages<sum3, Single>(k.RowSum3Kernel32f);
    setRowStages<sum121, Single>(k.RowSum121Kernel32f);
    // The two differences are formed in int32_t, so 30000 less -30000 is limited to 32767. The
    // sums below wrap in int16_t first. Names don't tell the direction: RowFirstDiff3 takes rise3,
    // but RowFirstDiff5 takes fall5.
    k.RowFirstDiff3Kernel16sC1 = rowStage<rise3, int32_t>;
    k.RowDiff3Kernel16sC1 = rowStage<fall3, int32_t>;
    k.RowScharrSmooth3Kernel16sC1 = rowStage<scharrSmooth3, int16_t>;
    k.RowSum121Kernel16sC1 = rowStage<sum121, int16_t>;
    k.RowSecondDiff3Kernel16sC1 = rowStage<secondDiff3, int16_t>;
    k.RowFirstDiff5Kernel8u16sC1 = rowStage<fall5, int16_t>;
    k.RowBinomial5Kernel8u16sC1 = rowStage<binomial5, int16_t>;
    k.RowSecondDiff5Kernel8u16sC1 = rowStage<secondDiff5, int16_t>;
    k.RowFirstDiff5Kernel8s16sC1 = rowStage<fall5, int16_t>;
    k.RowBinomial5Kernel8s16sC1 = rowStage<binomial5, int16_t>;
    k.RowSecondDiff5Kernel8s16sC1 = rowStage<secondDiff5, int16_t>;
    k.RowFirstDiff3Kernel32fC1 = rowStage<rise3, Single>;
    k.RowScharrSmooth3Kernel32fC1 = rowStage<scharrSmooth3, Single>;
    k.RowSecondDiff3Kernel32fC1 = rowStage<secondDiff3, Single>;
    k.RowFirstDiff5Kernel32fC1 = rowStage<fall5, Single>;
    k.RowBinomial5Kernel32fC1 = rowStage<binomial5, Single>;
    k.RowSecondDiff5Kernel32fC1 = rowStage<secondDiff5, Single>;

    // The same four names serve three sample types, again by the type of the member.
    k.Sharpen3x3SecondPassKernel8u = {sharpen<C1>, sharpen<C3>, sharpen<C4>, sharpen<AC4>};
    k.Sharpen3x3SecondPassKernel16s = {sharpen<C1>, sharpen<C3>, sharpen<C4>, sharpen<AC4>};
    k.Sharpen3x3SecondPassKernel32f = {sharpen<C1>, sharpen<C3>, sharpen<C4>, sharpen<AC4>};

    k.Dilate3x3RowKernel8uC1 = pickFromNine<Largest, 1>;
    k.Dilate3x3RowKernel8uC3 = pickFromNine<Largest, 3>;
    // The member's type adds the mask parameter here; the number is the distance between
    // neighbouring pixels in samples.
    k.Dilate3x3RowKernel8uC4Masked = pickFromNine<Largest, 4>;
    k.Erode3x3RowKernel8uC1 = pickFromNine<Smallest, 1>;
    k.Erode3x3RowKernel8uC3 = pickFromNine<Smallest, 3>;
    k.Erode3x3RowKernel8uC4Masked = pickFromNine<Smallest, 4>;
    return k;
}

}  // namespace

// A const at namespace scope would be visible in this file alone without extern, and the lookup by
// variant lies in another.
extern const FilterKernels filterKernelTable = table();

}  // namespace kro::KRO_VARIANT

// The kernels of filters and morphology by name, for every sample type and layout. Exports reach the drivers with 8-bit
// samples only; nothing else calls the others.
#pragma once

#include <cstdint>

#include "kro/types.h"

namespace kro {

// Samples and results: two types where they differ.
enum FilterDataType : int32_t { kFilter8u, kFilter16s, kFilter32f, kFilter8u16s, kFilter8s16s };

// In AC4 the fourth sample of a pixel keeps its value.
enum FilterChannelCode : int32_t { kFilterC1 = 1, kFilterC4, kFilterC3, kFilterAC4 };

enum FilterKindCode : int32_t { kFilterLaplace, kFilterGauss };

// Lengths count samples, steps bytes. Addresses and steps need no alignment; a length below 1 writes nothing.
struct FilterKernels {
    template <class F>
    struct Layouts {
        F C1, C3, C4, AC4;
    };

    // A whole image: kroStatusNoMemory or, for a form that a filter hasn't got, kroStatusBadArgument before anything is
    // written. Nothing else is tested.
    template <class... Kind>
    using Driver = KroStatus (*)(const void *pSrc, int32_t srcStep, void *pDst, int32_t dstStep, int32_t width,
                                 int32_t height, Kind..., FilterDataType, FilterChannelCode);
    // Without memory of its own, and slower than a driver. The images must not overlap.
    using Image16u = void (*)(const uint16_t *pSrc, int32_t srcStep, uint16_t *pDst, int32_t dstStep, int32_t width,
                              int32_t height);

    // Filters of two stages sum up columns first, then neighbours in the row of these sums.

    // pSrc points to the leftmost neighbour that the first result needs.
    template <class S, class D>
    using Row = void (*)(const S *pSrc, D *pDst, int32_t len);
    // Three rows from pTop down, or five anywhere, sample by sample. Rows without a weight aren't read and may be null:
    // the third for FirstDiff5, the second and the fourth for SecondDiff5. Three rows of floats make a result that is
    // filled up with zeros to a multiple of four samples.
    //
    // Some sums of signed samples are too large by what makes every sample positive: those of 16s by 98304 (Sum3) and
    // 131072 (Sum121), from q2 on those of 8s to 16s by 512 (Sum121) and 2048 (ScharrSmooth3). Differences in the row
    // cancel that, and Sharpen3x3SecondPassKernel16s expects it.
    template <class S, class D>
    using Column3 = void (*)(const S *pTop, D *pDst, int32_t len, int32_t srcStep);
    template <class T>
    using Column5 = void (*)(const T *, const T *, const T *, const T *, const T *, T *pDst, int32_t len);
    // A row and the sums of the three rows around it, which begin a pixel further left.
    template <class T, class S>
    using SecondPass = void (*)(const T *pCentre, const S *pSums, T *pDst, int32_t len);
    // 3x3 pixels, pSrc being the upper left. A mask of 16 bytes repeats; where it is 0, samples keep their value.
    template <class... Mask>
    using Morph = void (*)(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t len, Mask...);

    Driver<> Gauss3x3Driver, HipassLaplace3x3Driver, Hipass5x5Driver, Lowpass3x3Driver, Lowpass5x5Driver;
    Driver<FilterKindCode> GaussLaplace5x5Driver;
    Layouts<Image16u> Gauss3x3Kernel16u, Gauss5x5Kernel16u, Lowpass3x3Kernel16u,
        Lowpass5x5Kernel16u;  // Lowpass: C4 null

    Column3<uint8_t, uint16_t> ColumnSum3Kernel8u, ColumnSum121Kernel8u;
    Column3<uint8_t, int16_t> ColumnScharrSmooth3Kernel8u16s, ColumnDiff3Kernel8u16s, ColumnSecondDiff3Kernel8u16s;
    Column3<int8_t, int16_t> ColumnSum3Kernel8s, ColumnSum121Kernel8s16s, ColumnScharrSmooth3Kernel8s16s,
        ColumnDiff3Kernel8s16s, ColumnSecondDiff3Kernel8s16s;
    Column3<int16_t, uint32_t> ColumnSum3Kernel16s, ColumnSum121Kernel16s;
    Column3<int16_t, int32_t> ColumnDiff3Kernel16s32s;
    Column3<float, float> ColumnSum3Kernel32f, ColumnSum121Kernel32f, ColumnScharrSmooth3Kernel32f,
        ColumnDiff3Kernel32f, ColumnSecondDiff3Kernel32f;
    Column5<int16_t> ColumnBinomial5Kernel16s, ColumnFirstDiff5Kernel16s, ColumnSecondDiff5Kernel16s;
    Column5<float> ColumnBinomial5Kernel32f, ColumnFirstDiff5Kernel32f, ColumnSecondDiff5Kernel32f;

    Layouts<Row<uint16_t, uint8_t>> RowDiff3Kernel16u8u;
    Layouts<Row<int16_t, uint8_t>> RowSum3Kernel16s8u, RowSum121Kernel16s8u;
    Layouts<Row<int32_t, int16_t>> RowDiff3Kernel32s16s, RowSum3Kernel32s16s, RowSum121Kernel32s16s;
    Layouts<Row<float, float>> RowDiff3Kernel32f, RowSum3Kernel32f, RowSum121Kernel32f;
    Row<int16_t, int16_t> RowFirstDiff3Kernel16sC1, RowDiff3Kernel16sC1, RowScharrSmooth3Kernel16sC1,
        RowSum121Kernel16sC1, RowSecondDiff3Kernel16sC1;
    Row<uint8_t, int16_t> RowFirstDiff5Kernel8u16sC1, RowBinomial5Kernel8u16sC1, RowSecondDiff5Kernel8u16sC1;
    Row<int8_t, int16_t> RowFirstDiff5Kernel8s16sC1, RowBinomial5Kernel8s16sC1, RowSecondDiff5Kernel8s16sC1;
    Row<float, float> RowFirstDiff3Kernel32fC1, RowScharrSmooth3Kernel32fC1, RowSecondDiff3Kernel32fC1,
        RowFirstDiff5Kernel32fC1, RowBinomial5Kernel32fC1, RowSecondDiff5Kernel32fC1;

    Layouts<SecondPass<uint8_t, uint16_t>> Sharpen3x3SecondPassKernel8u;
    Layouts<SecondPass<int16_t, uint32_t>> Sharpen3x3SecondPassKernel16s;
    Layouts<SecondPass<float, float>> Sharpen3x3SecondPassKernel32f;

    Morph<> Dilate3x3RowKernel8uC1, Dilate3x3RowKernel8uC3, Erode3x3RowKernel8uC1, Erode3x3RowKernel8uC3;
    Morph<const uint8_t *> Dilate3x3RowKernel8uC4Masked, Erode3x3RowKernel8uC4Masked;
};

const FilterKernels &filterKernels(int variant);  // 0 .. 6

}  // namespace kro

// Between 16-bit pixels and YCbCr of the studio range or 24-bit pixels. Odd sizes are converted whole.
#include "color/from_planes.h"
#include "color/studio_rules.h"
#include "color/to_planes.h"

namespace kro::KRO_VARIANT {

using namespace color;

namespace {

// The body is whole groups of columns, 32 or, with two rows at a time, 16, and after them a quarter of a group.
template <int v>
struct VectorRules {
    using Body = StudioTruncated<sharingBits(2, v)>;
    using Rest = Studio<sharingBits(2, v)>;
    static constexpr ptrdiff_t kGroup = 32 / v;
    // The body takes the whole groups and, of the columns left, a quarter group if that bit of the
    // width is set, so the rest may still be wider than a quarter. With v = 1 a width of 58 gives
    // 32 + 8 = 40 columns to Body and 18 to Rest; with v = 2 a width of 30 gives 16 + 4 = 20 and
    // 10.
    static ptrdiff_t bodyWidth(ptrdiff_t width) { return (width & -kGroup) + (width & kGroup / 4); }
};

// Variant 0 has one rule for the whole width, as the group of Rules is 1 by default; later
// variants split each row by VectorRules.
template <int v>
using ToRules = Until<1, Rules<Studio<sharingBits(2, v)>>, VectorRules<v>>;

// One chroma sample for 2 x v pixels. A last column or row without a partner has no chroma.
template <class F, int v>
KroStatus toPlanes(const uint16_t *pSrc, int32_t srcStep, uint8_t *const *pDst, const int32_t *dstStep, ImageSize size,
                   int cbPlane) {
    if (!pSrc || anyNullOf(pDst, 3) || !dstStep) return kroStatusNullPointer;
    if (size.width < 2 || size.height < v) return kroStatusBadSize;
    const auto *src = reinterpret_cast<const uint8_t *>(pSrc);
    // The planes are put in the order Y, Cb, Cr. With cbPlane 2, Cb goes to pDst[2] and Cr to
    // pDst[1]; the steps must be permuted in the same way as the pointers.
    uint8_t *const dst[] = {pDst[0], pDst[cbPlane], pDst[3 - cbPlane]};
    const int32_t steps[] = {dstStep[0], dstStep[cbPlane], dstStep[3 - cbPlane]};
    ToPlanes<F, 2, v>{&src, srcStep, dst, steps}.template run<ToRules<v>>(size);
    const ToPlanes<F, 1, 1, Chroma::kNone> luma{&src, srcStep, dst, steps};
    const ptrdiff_t width = size.width, height = size.height;
    if (width % 2)
        for (ptrdiff_t y = 0; y < height; y++) luma.template convert<Studio<0>>(y, width - 1, width);
    // With v = 1 the remainder is 0 and no row is left over. With v = 2 and both sizes odd, the
    // corner pixel is written twice, by the same rule.
    if (height % v) luma.template convert<Studio<0>>(height - 1, 0, width);
    return kroStatusOk;
}

template <class F>
KroStatus toPairs(const uint16_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep, ImageSize size) {
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    if (size.width < 2 || size.height < 1) return kroStatusBadSize;
    const auto *src = reinterpret_cast<const uint8_t *>(pSrc);
    ToPlanes<F, 2, 1, Chroma::kPairs>{&src, srcStep, &pDst, &dstStep}.template run<ToRules<1>>(size);
    // The last pixel of an odd row stores Y and a Cb from its own colour alone, and no Cr. At
    // width 5 these are bytes 8 and 9, the last of the row.
    if (size.width % 2) {
        const ptrdiff_t x = size.width - 1;
        for (ptrdiff_t y = 0; y < size.height; y++) {
            const Pixel<int> c = readPixel<F>(&src, y * srcStep, x);
            uint8_t *dst = rowAt(pDst, dstStep, y) + 2 * x;
            dst[0] = Studio<0>::y(c), dst[1] = Studio<0>::cb(c);
        }
    }
    return kroStatusOk;
}

template <class F>
KroStatus fromPlanes(const uint8_t *const *pSrc, const int32_t *srcStep, uint16_t *pDst, int32_t dstStep,
                     ImageSize size) {
    if (anyNull(pSrc, srcStep, pDst)) return kroStatusNullPointer;
    if (size.width < 1 || size.height < 1) return kroStatusBadSize;
    // The planes are looked at after the size, so a bad size is reported ahead of a null plane.
    if (anyNullOf(pSrc, 3)) return kroStatusNullPointer;
    using R = Rules<Fix4, Fix4, 2>;
    const ptrdiff_t last = size.height - 1;
    auto *dst = reinterpret_cast<uint8_t *>(pDst);
    const FromPlanes<F, 2, 2> image{pSrc, srcStep, &dst, dstStep, 0};
    // The group of 2 in R makes the body even. The last block, which starts a register's width
    // before the end of the body, then starts at an even column too, and x / 2 finds the chroma
    // that goes with its pixels. Rows are taken in twos, so an odd last one is still to be done.
    convertRows<R>(image, size.height, size.width);
    // The last row of an odd height is converted as an image one row high, with v = 1 so that
    // nothing below it is touched. At height 5 the row pairs use chroma rows 0 and 1, and row 4
    // uses chroma row 2.
    if (size.height % 2) {
        const uint8_t *const src[] = {image.row(0, last), image.row(1, last / 2), image.row(2, last / 2)};
        // image refers to this same variable, so it may be moved only once the paired rows are
        // done.
        dst = rowAt(dst, dstStep, last);
        convertRows<R>(FromPlanes<F, 2, 1>{src, srcStep, &dst, dstStep, 0}, 1, size.width);
    }
    return kroStatusOk;
}

template <class F>
KroStatus fromPairs(const uint8_t *pSrc, int32_t srcStep, uint16_t *pDst, int32_t dstStep, ImageSize size) {
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    if (size.width < 1 || size.height < 1) return kroStatusBadSize;
    using Pairs = Until<1, Rules<Fix16>, Until<6, Rules<Fix4, Fix16, 8>, Rules<Fix4Rounded, Fix16Rounded, 8>>>;
    using Single = Until<1, Fix16, Until<6, Fix16Centred, Fix16Rounded>>;
    auto *dst = reinterpret_cast<uint8_t *>(pDst);
    const FromPlanes<F, 2, 1, Chroma::kPairs> image{&pSrc, &srcStep, &dst, dstStep, 0};
    const ptrdiff_t width = size.width;
    // Only whole pairs are converted here. In variants 1 to 5 a width of 13 has columns 0 to 7
    // under Fix4, 8 to 11 under Fix16 and, in the loop below, column 12 under Fix16Centred.
    convertRows<Pairs>(image, size.height, width & -2);
    if (width % 2 == 0) return kroStatusOk;
    for (ptrdiff_t y = 0; y < size.height; y++) {
        // A row of one pixel has no pair before it, so convert uses its Cb as Cr too, and the rule
        // is that of the leftover pairs.
        if (width == 1)
            image.template convert<typename Pairs::Rest>(y, 0, 1);
        else
            image.template convert<Single>(y, width & -2, width);
    }
    return kroStatusOk;
}

// An image for convertRows that passes pixels from one format to the other through Pixel. No
// colour rule is applied, so the rule argument has no name and void will do. Both steps are in
// bytes.
template <class From, class To>
struct Repacked {
    static constexpr ptrdiff_t kRows = 1;
    static constexpr bool kMayRepeat = false;  // a few pixels cost less one by one

    const uint8_t *src;
    ptrdiff_t srcStep;
    uint8_t *dst;
    ptrdiff_t dstStep;

    template <class>
    void convert(ptrdiff_t y, ptrdiff_t x, ptrdiff_t end) const {
        // Bits that a 16-bit pixel lacks come out as 0: a 565 pixel of 0xFFFF becomes 248, 252,
        // 248, which packs to 0xFFFF again.
        for (; x < end; x++) writePixel<To>(&dst, dstStep * y, x, readPixel<From>(&src, srcStep * y, x));
    }
#if KRO_WORDS
    template <class, class Runs>
    void convertBlock(ptrdiff_t y, ptrdiff_t x, Runs runs) const {
        // The same runs serve loading and storing, so pixels keep their columns; where runs
        // overlap, some are written twice with equal values.
        storeRow<To>(&dst, dstStep * y, x, loadRow<From>(&src, srcStep * y, x, runs), runs);
    }
#endif
};

template <class From, class To>
KroStatus repack(const uint8_t *src, ptrdiff_t srcStep, uint8_t *dst, ptrdiff_t dstStep, ImageSize size) {
    if (anyNull(src, dst)) return kroStatusNullPointer;
    if (size.width < 1 || size.height < 1) return kroStatusBadSize;
    convertRows<Rules<void>>(Repacked<From, To>{src, srcStep, dst, dstStep}, size.height, size.width);
    return kroStatusOk;
}

}  // namespace

// v is the number of rows to a chroma sample, 2 in the 420 functions and 1 in the 422 ones.
// cbPlane is the index of the caller's Cb plane, 1 or 2.
#define KRO_TO_PLANES(name, F, v, cbPlane)                                                                       \
    KroStatus KRO_CALL name(const uint16_t *pSrc, int32_t srcStep, uint8_t *const *pDst, const int32_t *dstStep, \
                            ImageSize roiSize) {                                                                 \
        return toPlanes<F, v>(pSrc, srcStep, pDst, dstStep, roiSize, cbPlane);                                   \
    }
KRO_TO_PLANES(kroiBGR555ToYCbCr420_16u8u_C3P3R, Bgr555, 2, 1)
KRO_TO_PLANES(kroiBGR555ToYCrCb420_16u8u_C3P3R, Bgr555, 2, 2)
KRO_TO_PLANES(kroiBGR555ToYCbCr422_16u8u_C3P3R, Bgr555, 1, 1)
KRO_TO_PLANES(kroiBGR565ToYCbCr420_16u8u_C3P3R, Bgr565, 2, 1)
KRO_TO_PLANES(kroiBGR565ToYCrCb420_16u8u_C3P3R, Bgr565, 2, 2)
KRO_TO_PLANES(kroiBGR565ToYCbCr422_16u8u_C3P3R, Bgr565, 1, 1)

#define KRO_FROM_PLANES(name, F)                                                                                 \
    KroStatus KRO_CALL name(const uint8_t *const *pSrc, const int32_t *srcStep, uint16_t *pDst, int32_t dstStep, \
                            ImageSize roiSize) {                                                                 \
        return fromPlanes<F>(pSrc, srcStep, pDst, dstStep, roiSize);                                             \
    }
KRO_FROM_PLANES(kroiYCbCr420ToBGR555_8u16u_P3C3R, Bgr555)
KRO_FROM_PLANES(kroiYCbCr420ToBGR565_8u16u_P3C3R, Bgr565)

#define KRO_FROM_ONE_IMAGE(name, From, To, convert)                                                            \
    KroStatus KRO_CALL name(const From *pSrc, int32_t srcStep, To *pDst, int32_t dstStep, ImageSize roiSize) { \
        return convert(pSrc, srcStep, pDst, dstStep, roiSize);                                                 \
    }
KRO_FROM_ONE_IMAGE(kroiBGR555ToYCbCr422_16u8u_C3C2R, uint16_t, uint8_t, toPairs<Bgr555>)
KRO_FROM_ONE_IMAGE(kroiBGR565ToYCbCr422_16u8u_C3C2R, uint16_t, uint8_t, toPairs<Bgr565>)
KRO_FROM_ONE_IMAGE(kroiYCbCr422ToBGR555_8u16u_C2C3R, uint8_t, uint16_t, fromPairs<Bgr555>)
KRO_FROM_ONE_IMAGE(kroiYCbCr422ToBGR565_8u16u_C2C3R, uint8_t, uint16_t, fromPairs<Bgr565>)

// The steps of 16-bit rows count whole pixels here.
KroStatus KRO_CALL kroiBGR565ToBGR_16u8u_C3R(const uint16_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                             ImageSize roiSize) {
    // Clearing the lowest bit makes the step even, towards the lower number: 7 becomes 6, and -7
    // becomes -8. The 24-bit step is passed on unchanged.
    return repack<Bgr565, Bgr>(reinterpret_cast<const uint8_t *>(pSrc), srcStep & -2, pDst, dstStep, roiSize);
}

KroStatus KRO_CALL kroiBGRToBGR565_8u16u_C3R(const uint8_t *pSrc, int32_t srcStep, uint16_t *pDst, int32_t dstStep,
                                             ImageSize roiSize) {
    return repack<Bgr, Bgr565>(pSrc, srcStep, reinterpret_cast<uint8_t *>(pDst), dstStep & -2, roiSize);
}

}  // namespace kro::KRO_VARIANT

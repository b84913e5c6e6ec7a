// 3x3 dilation and erosion in place: a row of results needs the largest or smallest of three pixels in three rows.
#include "image/filters/morphology.h"

#include "image/filters/filter_rows.h"

namespace kro::KRO_VARIANT {

using namespace filters;

namespace {

template <class Pick>
void pickRow(const uint8_t *__restrict src, uint8_t *waiting, uint8_t *__restrict dst, ptrdiff_t length) {
#pragma GCC ivdep  // the waiting rows lie `length` apart
    for (ptrdiff_t x = 0; x < length; x++) {
        const uint8_t row = Pick::of(Pick::of(src[x - 1], src[x]), src[x + 1]);
        dst[x] = Pick::of(waiting[x], row);
        waiting[x] = Pick::of(waiting[length + x], row);
        waiting[length + x] = row;
    }
}

template <class Pick>
KroStatus morph3x3(uint8_t *pSrcDst, int32_t srcDstStep, ImageSize roiSize) {
    if (!pSrcDst) return kroStatusNullPointer;
    if (srcDstStep < 1) return kroStatusBadStep;
    if (roiSize.width < 1 || roiSize.height < 1) return kroStatusBadSize;
    if (static_cast<int64_t>(roiSize.width) + 2 > srcDstStep) return kroStatusStepTooSmall;
    const image::Image<const uint8_t> src = {pSrcDst, srcDstStep};
    const image::Image<uint8_t> dst = {pSrcDst, srcDstStep};
    return filterRows<1, uint8_t>(src, dst, roiSize.width, roiSize.height, image::C1(), pickRow<Pick>);
}

}  // namespace

KroStatus KRO_CALL kroiDilate3x3_8u_C1IR(uint8_t *pSrcDst, int32_t srcDstStep, ImageSize roiSize) {
    return morph3x3<Largest>(pSrcDst, srcDstStep, roiSize);
}

KroStatus KRO_CALL kroiErode3x3_8u_C1IR(uint8_t *pSrcDst, int32_t srcDstStep, ImageSize roiSize) {
    return morph3x3<Smallest>(pSrcDst, srcDstStep, roiSize);
}

}  // namespace kro::KRO_VARIANT

// The exported filters of 8-bit images: checks, then a driver.
#include "image/filters/filter_drivers.h"
#include "image/filters/masks.h"
#include "kro/images.h"

namespace kro::KRO_VARIANT {

using namespace filters;

namespace {

// Binds the kind, so that the driver shared by both 5x5 masks fits the plain Driver<> signature
// that filter() takes.
KroStatus gauss5x5(const void *pSrc, int32_t srcStep, void *pDst, int32_t dstStep, int32_t width, int32_t height,
                   FilterDataType type, FilterChannelCode channels) {
    return GaussLaplace5x5Driver(pSrc, srcStep, pDst, dstStep, width, height, kFilterGauss, type, channels);
}

// As gauss5x5, for the other kind. Only 5x5 needs it: under 3x3 the Laplace exports use the same
// driver as Hipass.
KroStatus laplace5x5(const void *pSrc, int32_t srcStep, void *pDst, int32_t dstStep, int32_t width, int32_t height,
                     FilterDataType type, FilterChannelCode channels) {
    return GaussLaplace5x5Driver(pSrc, srcStep, pDst, dstStep, width, height, kFilterLaplace, type, channels);
}

// Gauss of one channel where no memory can be had.
void GaussSinglePassBody8uC1(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep, int32_t width,
                             int32_t height, int32_t kernelSize) {
    // A size other than 3 selects the 5x5 mask, so the caller has to rule out the rest beforehand.
    const auto filter = kernelSize == 3 ? filterDirectly<Gauss3x3, C1, uint8_t> : filterDirectly<Gauss5x5, C1, uint8_t>;
    filter({pSrc, srcStep}, {pDst, dstStep}, width, height);
}

// The order of the checks decides which status a call with several bad arguments gets: pointers,
// then size, steps and mask. Both steps must be positive here, though Image itself could walk
// backwards. Past the checks the driver's own status is returned as it is, and
// kroiFilterGauss_8u_C1R relies on that to notice kroStatusNoMemory.
KroStatus filter(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep, ImageSize roiSize,
                 FilterMaskCode mask, FilterKernels::Driver<> filter3x3, FilterKernels::Driver<> filter5x5,
                 FilterChannelCode channels) {
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    if (roiSize.width < 1 || roiSize.height < 1) return kroStatusBadSize;
    if (srcStep < 1 || dstStep < 1) return kroStatusBadStep;
    if (mask != kroMask3x3 && mask != kroMask5x5) return kroStatusBadMaskSize;
    const auto driver = mask == kroMask3x3 ? filter3x3 : filter5x5;
    return driver(pSrc, srcStep, pDst, dstStep, roiSize.width, roiSize.height, kFilter8u, channels);
}

}  // namespace

KroStatus KRO_CALL kroiFilterGauss_8u_C1R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                          ImageSize roiSize, FilterMaskCode mask) {
    const KroStatus status = filter(pSrc, srcStep, pDst, dstStep, roiSize, mask, Gauss3x3Driver, gauss5x5, kFilterC1);
    // From q4 on this filter succeeds without memory. The single pass can't work in place.
    if (kVariant < 4 || status != kroStatusNoMemory || pSrc == pDst) return status;
    // Starting over is possible because the drivers report missing memory before they write a
    // sample. The arguments have passed every check by then, so a mask that isn't 3x3 can only be
    // 5x5.
    GaussSinglePassBody8uC1(pSrc, srcStep, pDst, dstStep, roiSize.width, roiSize.height, mask == kroMask3x3 ? 3 : 5);
    return kroStatusOk;
}

// Exports without a second attempt: when the driver finds no memory, the caller gets
// kroStatusNoMemory in every variant.
#define KRO_FILTER(name, filter3x3, filter5x5, channels)                                                             \
    KroStatus KRO_CALL name(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep, ImageSize roiSize, \
                            FilterMaskCode mask) {                                                                   \
        return filter(pSrc, srcStep, pDst, dstStep, roiSize, mask, filter3x3, filter5x5, channels);                  \
    }

// Hipass and Laplace differ in their 5x5 driver only. Lowpass ends at three channels, as its
// drivers refuse kFilterC4.
KRO_FILTER(kroiFilterGauss_8u_C3R, Gauss3x3Driver, gauss5x5, kFilterC3)
KRO_FILTER(kroiFilterGauss_8u_C4R, Gauss3x3Driver, gauss5x5, kFilterC4)
KRO_FILTER(kroiFilterHipass_8u_C1R, HipassLaplace3x3Driver, Hipass5x5Driver, kFilterC1)
KRO_FILTER(kroiFilterHipass_8u_C3R, HipassLaplace3x3Driver, Hipass5x5Driver, kFilterC3)
KRO_FILTER(kroiFilterHipass_8u_C4R, HipassLaplace3x3Driver, Hipass5x5Driver, kFilterC4)
KRO_FILTER(kroiFilterLaplace_8u_C1R, HipassLaplace3x3Driver, laplace5x5, kFilterC1)
KRO_FILTER(kroiFilterLaplace_8u_C3R, HipassLaplace3x3Driver, laplace5x5, kFilterC3)
KRO_FILTER(kroiFilterLaplace_8u_C4R, HipassLaplace3x3Driver, laplace5x5, kFilterC4)
KRO_FILTER(kroiFilterLowpass_8u_C1R, Lowpass3x3Driver, Lowpass5x5Driver, kFilterC1)
KRO_FILTER(kroiFilterLowpass_8u_C3R, Lowpass3x3Driver, Lowpass5x5Driver, kFilterC3)

}  // namespace kro::KRO_VARIANT

/*
 * Moves 8-bit samples down by 128 into signed 16-bit values and back up with saturation, both
 * exported functions handing their arithmetic to one template that checks the arguments and walks
 * the rows.
 */
#include "core/variant.h"

namespace kro::KRO_VARIANT {

namespace {

// Writes convert(sample) for every sample of a region.
template <class S, class D, class F>
KroStatus convertRegion(const S *pSrc, int32_t srcStep, D *pDst, int32_t dstStep, ImageSize roiSize, F convert) {
    if (!pSrc) return kroStatusNullPointer;
    if (srcStep < 1) return kroStatusBadStep;
    if (!pDst) return kroStatusNullPointer;
    if (dstStep < 1) return kroStatusBadStep;
    if (roiSize.width < 1 || roiSize.height < 1) return kroStatusBadSize;
    // The checks above run source first, then destination, then size, so the first bad argument
    // decides the status and nothing has been written by then.
    for (ptrdiff_t y = 0; y < roiSize.height; y++) {
        const auto *src = anyAddress(rowAt(pSrc, srcStep, y));
        auto *dst = anyAddress(rowAt(pDst, dstStep, y));
        for (ptrdiff_t x = 0; x < roiSize.width; x++) dst[x].v = convert(src[x].v);
    }
    return kroStatusOk;
}

}  // namespace

KroStatus KRO_CALL kroiSub128_JPEG_8u16s_C1R(const uint8_t *pSrc, int32_t srcStep, int16_t *pDst, int32_t dstStep,
                                             ImageSize roiSize) {
    return convertRegion(pSrc, srcStep, pDst, dstStep, roiSize, [](uint8_t v) { return v - 128; });
}

KroStatus KRO_CALL kroiAdd128_JPEG_16s8u_C1R(const int16_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                             ImageSize roiSize) {
    // The sum is formed as an int, so it cannot wrap before saturating: 200 + 128 = 328 becomes
    // 255, and -130 + 128 = -2 becomes 0.
    return convertRegion(pSrc, srcStep, pDst, dstStep, roiSize, [](int16_t v) { return saturate<uint8_t>(v + 128); });
}

}  // namespace kro::KRO_VARIANT

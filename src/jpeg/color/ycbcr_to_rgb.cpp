// Whole images from YCbCr planes to RGB and its relatives.
#include "color/from_planes.h"
#include "color/ycbcr_rules.h"

namespace kro::KRO_VARIANT {

using namespace color;

namespace {

template <class F, class R>
KroStatus fromFullPlanes(const uint8_t *const *pSrc, int32_t srcStep, uint8_t *const *pDst, int32_t dstStep,
                         ImageSize size) {
    const int32_t steps[4] = {srcStep, srcStep, srcStep, srcStep};
    const bool null = anyNullOf(pSrc, F::kInks ? 4 : 3) || anyNullOf(pDst, !F::kPlanes ? 1 : F::kInks ? 4 : 3);
    const KroStatus status = checkImage(null, srcStep, dstStep, size);
    return status ? status : FromPlanes<F, 1, 1>{pSrc, steps, pDst, dstStep, 0}.template run<R>(size);
}

template <class F, int h, int v>
KroStatus fromPlanesEitherWay(const uint8_t *const *pSrc, const int32_t *srcStep, uint8_t *pDst, int32_t dstStep,
                              ImageSize size, uint8_t alpha = 0) {
    const KroStatus status = checkEitherWay(!pDst || anyNullOf(pSrc, 3) || !srcStep, dstStep, srcStep, size);
    using R = Since<2, Rules<DirectQ16>, Rules<LaneQ4>>;
    return status ? status : FromPlanes<F, h, v>{pSrc, srcStep, &pDst, dstStep, alpha}.template run<R>(size);
}

using BgrRules = Since<1, Rules<ByTables>, Rules<DirectQ14, ByTables, 4>>;
using RgbRules = Since<5, BgrRules, Rules<DirectQ14>>;
using OtherRules = Since<1, Rules<ByTables>, Rules<PlanarQ14, ByTables, 4>>;
using PairedRules = Since<2, Rules<ByTables>, Rules<LaneQ5, ByTables, 8>>;

}  // namespace

#define KRO_FULL_TO_INTERLEAVED(name, Sample, F, R)                                                     \
    KroStatus KRO_CALL name(const uint8_t *const *pSrc, int32_t srcStep, Sample *pDst, int32_t dstStep, \
                            ImageSize roiSize) {                                                        \
        auto *dst = reinterpret_cast<uint8_t *>(pDst);                                                  \
        return fromFullPlanes<F, R>(pSrc, srcStep, &dst, dstStep, roiSize);                             \
    }
KRO_FULL_TO_INTERLEAVED(kroiYCbCrToRGB_JPEG_8u_P3C3R, uint8_t, Rgb, RgbRules)
KRO_FULL_TO_INTERLEAVED(kroiYCbCrToBGR_JPEG_8u_P3C3R, uint8_t, Bgr, BgrRules)
KRO_FULL_TO_INTERLEAVED(kroiYCbCrToRGB555_JPEG_8u16u_P3C3R, uint16_t, Rgb555, OtherRules)
KRO_FULL_TO_INTERLEAVED(kroiYCbCrToBGR555_JPEG_8u16u_P3C3R, uint16_t, Bgr555, OtherRules)
KRO_FULL_TO_INTERLEAVED(kroiYCbCrToRGB565_JPEG_8u16u_P3C3R, uint16_t, Rgb565, OtherRules)
KRO_FULL_TO_INTERLEAVED(kroiYCbCrToBGR565_JPEG_8u16u_P3C3R, uint16_t, Bgr565, OtherRules)
KRO_FULL_TO_INTERLEAVED(kroiYCCKToCMYK_JPEG_8u_P4C4R, uint8_t, Cmyk, OtherRules)

#define KRO_FULL_TO_PLANES(name, F)                                                                             \
    KroStatus KRO_CALL name(const uint8_t *const *pSrc, int32_t srcStep, uint8_t *const *pDst, int32_t dstStep, \
                            ImageSize roiSize) {                                                                \
        return fromFullPlanes<F, OtherRules>(pSrc, srcStep, pDst, dstStep, roiSize);                            \
    }
KRO_FULL_TO_PLANES(kroiYCbCrToRGB_JPEG_8u_P3R, RgbPlanes)
KRO_FULL_TO_PLANES(kroiYCCKToCMYK_JPEG_8u_P4R, CmykPlanes)

#define KRO_FULL_TO_FOUR_CHANNELS(name, F)                                                               \
    KroStatus KRO_CALL name(const uint8_t *const *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep, \
                            ImageSize roiSize, uint8_t alpha) {                                          \
        const int32_t steps[3] = {srcStep, srcStep, srcStep};                                            \
        return fromPlanesEitherWay<F, 1, 1>(pSrc, steps, pDst, dstStep, roiSize, alpha);                 \
    }
KRO_FULL_TO_FOUR_CHANNELS(kroiYCbCrToRGB_JPEG_8u_P3C4R, Rgba)
KRO_FULL_TO_FOUR_CHANNELS(kroiYCbCrToBGR_JPEG_8u_P3C4R, Bgra)

#define KRO_HALVED_TO_PIXELS(name, F, v)                                                                        \
    KroStatus KRO_CALL name(const uint8_t *const *pSrc, const int32_t *srcStep, uint8_t *pDst, int32_t dstStep, \
                            ImageSize roiSize) {                                                                \
        return fromPlanesEitherWay<F, 2, v>(pSrc, srcStep, pDst, dstStep, roiSize);                             \
    }
KRO_HALVED_TO_PIXELS(kroiYCbCr411ToRGB_JPEG_8u_P3C3R, Rgb, 2)
KRO_HALVED_TO_PIXELS(kroiYCbCr411ToBGR_JPEG_8u_P3C3R, Bgr, 2)
KRO_HALVED_TO_PIXELS(kroiYCbCr422ToRGB_JPEG_8u_P3C3R, Rgb, 1)
KRO_HALVED_TO_PIXELS(kroiYCbCr422ToBGR_JPEG_8u_P3C3R, Bgr, 1)

#define KRO_HALVED_TO_FOUR_CHANNELS(name, F, v)                                                                 \
    KroStatus KRO_CALL name(const uint8_t *const *pSrc, const int32_t *srcStep, uint8_t *pDst, int32_t dstStep, \
                            ImageSize roiSize, uint8_t alpha) {                                                 \
        return fromPlanesEitherWay<F, 2, v>(pSrc, srcStep, pDst, dstStep, roiSize, alpha);                      \
    }
KRO_HALVED_TO_FOUR_CHANNELS(kroiYCbCr411ToRGB_JPEG_8u_P3C4R, Rgba, 2)
KRO_HALVED_TO_FOUR_CHANNELS(kroiYCbCr411ToBGR_JPEG_8u_P3C4R, Bgra, 2)
KRO_HALVED_TO_FOUR_CHANNELS(kroiYCbCr422ToRGB_JPEG_8u_P3C4R, Rgba, 1)
KRO_HALVED_TO_FOUR_CHANNELS(kroiYCbCr422ToBGR_JPEG_8u_P3C4R, Bgra, 1)

KroStatus KRO_CALL kroiYCbCr422ToRGB_JPEG_8u_C2C3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                                   ImageSize roiSize) {
    if (!pSrc || !pDst) return kroStatusNullPointer;
    if (roiSize.width < 2 || roiSize.height < 2) return kroStatusBadSize;
    if (!srcStep || !dstStep) return kroStatusBadStep;
    return FromPlanes<Rgb, 2, 0>{&pSrc, &srcStep, &pDst, dstStep, 0}.run<PairedRules>(roiSize);
}

}  // namespace kro::KRO_VARIANT

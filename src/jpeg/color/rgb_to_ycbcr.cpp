// Whole images from RGB and its relatives to YCbCr planes.
#include "color/to_planes.h"
#include "color/ycbcr_rules.h"

namespace kro::KRO_VARIANT {

using namespace color;

namespace {

template <class F, class R>
KroStatus toFullPlanes(const uint8_t *const *pSrc, int32_t srcStep, uint8_t *const *pDst, int32_t dstStep,
                       ImageSize size) {
    const int32_t steps[4] = {dstStep, dstStep, dstStep, dstStep};
    const bool null = anyNullOf(pSrc, !F::kPlanes ? 1 : F::kInks ? 4 : 3) || anyNullOf(pDst, F::kInks ? 4 : 3);
    const KroStatus status = checkImage(null, srcStep, dstStep, size);
    return status ? status : ToPlanes<F, 1, 1>{pSrc, srcStep, pDst, steps}.template run<R>(size);
}

template <class F, int h, int v, class R>
KroStatus toPlanesEitherWay(const uint8_t *pSrc, int32_t srcStep, uint8_t *const *pDst, const int32_t *dstStep,
                            ImageSize size) {
    const KroStatus status = checkEitherWay(!pSrc || anyNullOf(pDst, 3) || !dstStep, srcStep, dstStep, size);
    return status ? status : ToPlanes<F, h, v>{&pSrc, srcStep, pDst, dstStep}.template run<R>(size);
}

template <class F, class R>
KroStatus toLuma(const uint8_t *const *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep, ImageSize size) {
    const KroStatus status = checkImage(anyNullOf(pSrc, F::kPlanes ? 3 : 1) || !pDst, srcStep, dstStep, size);
    return status ? status : ToPlanes<F, 1, 1, false>{pSrc, srcStep, &pDst, &dstStep}.template run<R>(size);
}

template <class Old, int n>
using HalvedRules = Since<2, Rules<Old>, Rules<Truncated<n>, Tail<n>, 8>>;
using PlanarRules = Since<1, Rules<Table>, Rules<Difference, Table, 4>>;
using PackedRules = Since<1, Rules<Table>, Rules<Q14>>;
using RgbRules = Since<1, Rules<Table>, Rules<Q15, Q14, 8>>;

}  // namespace

#define KRO_INTERLEAVED_TO_FULL(name, Sample, F, R)                                                     \
    KroStatus KRO_CALL name(const Sample *pSrc, int32_t srcStep, uint8_t *const *pDst, int32_t dstStep, \
                            ImageSize roiSize) {                                                        \
        const auto *src = reinterpret_cast<const uint8_t *>(pSrc);                                      \
        return toFullPlanes<F, R>(&src, srcStep, pDst, dstStep, roiSize);                               \
    }
KRO_INTERLEAVED_TO_FULL(kroiRGBToYCbCr_JPEG_8u_C3P3R, uint8_t, Rgb, RgbRules)
KRO_INTERLEAVED_TO_FULL(kroiBGRToYCbCr_JPEG_8u_C3P3R, uint8_t, Bgr, RgbRules)
KRO_INTERLEAVED_TO_FULL(kroiRGB555ToYCbCr_JPEG_16u8u_C3P3R, uint16_t, Rgb555, PackedRules)
KRO_INTERLEAVED_TO_FULL(kroiBGR555ToYCbCr_JPEG_16u8u_C3P3R, uint16_t, Bgr555, PackedRules)
KRO_INTERLEAVED_TO_FULL(kroiRGB565ToYCbCr_JPEG_16u8u_C3P3R, uint16_t, Rgb565, PackedRules)
KRO_INTERLEAVED_TO_FULL(kroiBGR565ToYCbCr_JPEG_16u8u_C3P3R, uint16_t, Bgr565, PackedRules)
KRO_INTERLEAVED_TO_FULL(kroiCMYKToYCCK_JPEG_8u_C4P4R, uint8_t, Cmyk, PackedRules)

#define KRO_PLANES_TO_FULL(name, F)                                                                             \
    KroStatus KRO_CALL name(const uint8_t *const *pSrc, int32_t srcStep, uint8_t *const *pDst, int32_t dstStep, \
                            ImageSize roiSize) {                                                                \
        return toFullPlanes<F, PlanarRules>(pSrc, srcStep, pDst, dstStep, roiSize);                             \
    }
KRO_PLANES_TO_FULL(kroiRGBToYCbCr_JPEG_8u_P3R, RgbPlanes)
KRO_PLANES_TO_FULL(kroiCMYKToYCCK_JPEG_8u_P4R, CmykPlanes)

#define KRO_FOUR_CHANNELS_TO_FULL(name, F)                                                               \
    KroStatus KRO_CALL name(const uint8_t *pSrc, int32_t srcStep, uint8_t *const *pDst, int32_t dstStep, \
                            ImageSize roiSize) {                                                         \
        const int32_t steps[3] = {dstStep, dstStep, dstStep};                                            \
        return toPlanesEitherWay<F, 1, 1, HalvedRules<Quarter, 0>>(pSrc, srcStep, pDst, steps, roiSize); \
    }
KRO_FOUR_CHANNELS_TO_FULL(kroiRGBToYCbCr_JPEG_8u_C4P3R, Rgba)
KRO_FOUR_CHANNELS_TO_FULL(kroiBGRToYCbCr_JPEG_8u_C4P3R, Bgra)

#define KRO_TO_HALVED(name, F, v, Old)                                                                          \
    KroStatus KRO_CALL name(const uint8_t *pSrc, int32_t srcStep, uint8_t *const *pDst, const int32_t *dstStep, \
                            ImageSize roiSize) {                                                                \
        return toPlanesEitherWay<F, 2, v, HalvedRules<Old, v>>(pSrc, srcStep, pDst, dstStep, roiSize);          \
    }
KRO_TO_HALVED(kroiRGBToYCbCr411_JPEG_8u_C3P3R, Rgb, 2, Box)
KRO_TO_HALVED(kroiBGRToYCbCr411_JPEG_8u_C3P3R, Bgr, 2, Box)
KRO_TO_HALVED(kroiRGBToYCbCr411_JPEG_8u_C4P3R, Rgba, 2, Box)
KRO_TO_HALVED(kroiBGRToYCbCr411_JPEG_8u_C4P3R, Bgra, 2, Box)
KRO_TO_HALVED(kroiRGBToYCbCr422_JPEG_8u_C3P3R, Rgb, 1, PairEighth)
KRO_TO_HALVED(kroiBGRToYCbCr422_JPEG_8u_C3P3R, Bgr, 1, Pair)
KRO_TO_HALVED(kroiRGBToYCbCr422_JPEG_8u_C4P3R, Rgba, 1, Pair)
KRO_TO_HALVED(kroiBGRToYCbCr422_JPEG_8u_C4P3R, Bgra, 1, Pair)

KroStatus KRO_CALL kroiRGBToY_JPEG_8u_C3C1R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                            ImageSize roiSize) {
    return toLuma<Rgb, Since<1, Rules<Table>, Rules<Q15>>>(&pSrc, srcStep, pDst, dstStep, roiSize);
}

KroStatus KRO_CALL kroiBGRToY_JPEG_8u_C3C1R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                            ImageSize roiSize) {
    return toLuma<Bgr, Since<1, Rules<Table>, Rules<Q15>>>(&pSrc, srcStep, pDst, dstStep, roiSize);
}

KroStatus KRO_CALL kroiRGBToY_JPEG_8u_P3C1R(const uint8_t *const *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                            ImageSize roiSize) {
    return toLuma<RgbPlanes, Since<1, Rules<Table>, Rules<FloatLuma, Table, 4>>>(pSrc, srcStep, pDst, dstStep, roiSize);
}

}  // namespace kro::KRO_VARIANT

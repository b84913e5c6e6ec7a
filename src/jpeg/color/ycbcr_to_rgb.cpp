// Whole images from YCbCr planes to RGB and its relatives.
#include "color/from_planes.h"
#include "color/ycbcr_rules.h"

namespace kro::KRO_VARIANT {

using namespace color;

namespace {

// 1.402 cr, -0.34414 cb - 0.71414 cr and 1.772 cb in units of 1/65536, rounded to nearest.
struct YCbCrToRgbByTables : AddToLuma {
    static Pixel<int> offsets(int cb, int cr) {
        // Chroma comes with its level of 128, which has to go before the weights apply.
        cb -= 128, cr -= 128;
        // The shift rounds down for negative sums too, so adding 32768 rounds to nearest on both
        // sides of 0: for a cb sample of 0 blue is (116130 * -128 + 32768) >> 16 = -227, against
        // -226.8.
        return {(91881 * cr + 32768) >> 16, (-46802 * cr - 22554 * cb + 32768) >> 16, (116130 * cb + 32768) >> 16, 0};
    }
};

// The same, but for a unit of the weights and the rounding.
struct YCbCrToRgbDirectQ16 : AddToLuma {
    static Pixel<int> offsets(int cb, int cr) {
        cb -= 128, cr -= 128;
        // The changed weights and roundings move each sum by less than 1/200 of a unit, so results
        // differ from those of YCbCrToRgbByTables by one at most, and only where a fraction is
        // close to one half.
        return {(91880 * cr + 32760) >> 16, (-46801 * cr - 22553 * cb + 32816) >> 16, (116128 * cb + 32766) >> 16, 0};
    }
};

// In units of 1/16384, where red is (22970 cr + 8145) >> 14 and blue (29032 cb + 8135) >> 14. In 16 bits that takes the
// weight apart into whole units and a rest: 22970 / 2^14 = 1 + 26344 / 2^16 and 29032 / 2^14 = 2 - 29888 / 2^17.
struct YCbCrToRgbDirectQ14 : AddToLuma {
    template <class T>
    static Pixel<T> offsets(T cb, T cr) {
        cb = cb - 128, cr = cr - 128;
        return {red(cr), weigh(cb, cr, -5638, -11700, 8302, 14), blue(cb, 8135), 0};
    }

  protected:
    template <class T>
    static T red(T cr) {
        // The fraction is in units of 1/256 and its size is at most 13172, for cr = -128, so 16
        // bits suffice. For cr = 100 it is (10290 + 127) >> 8 = 40, which makes 140.
        return cr + ((multiply<8>(cr, 26344) + 8145 / 64) >> 8);
    }
    template <class T>
    static T blue(T cb, int rounding) {
        // The fraction is in units of 1/512, to which the division by 32 brings the rounding: 8135
        // becomes 254. For cb = -128 it is (14944 + 254) >> 9 = 29, and -256 + 29 = -227.
        return cb + cb + ((multiply<8>(cb, -29888) + rounding / 32) >> 9);
    }
};

// Green's share is shifted before it is subtracted, and blue is rounded otherwise.
struct YCbCrToRgbPlanarQ14 : YCbCrToRgbDirectQ14 {
    template <class T>
    static Pixel<T> offsets(T cb, T cr) {
        cb = cb - 128, cr = cr - 128;
        // As 8302 + 8082 = 16384, green agrees with the direct rule except where its sum with the
        // rounding is a multiple of 16384; there it is one lower. Blue's rounding becomes 7535 /
        // 32 = 235 in place of 254, so it rounds up a little less often.
        return {red(cr), 0 - weigh(cb, cr, 5638, 11700, 8082, 14), blue(cb, 7535), 0};
    }
};

// Products in units of 1/16. The constants are what the level of 128 contributes to them, and the half for rounding.
struct YCbCrToRgbLaneQ4 : AddToLuma {
    template <class T>
    static Pixel<T> offsets(T cb, T cr) {
        // The samples keep their level and lose it after the product: 128 * 11485 >> 9 = 2871.
        // Chroma of 128 leaves 2871 - 2863 = 8 for red, 2175 - 704 - 1462 = 9 for green and 3629 -
        // 3621 = 8 for blue, all 0 after the shift. Constants and weights have to change together.
        return {(multiply<9>(cr, 11485) - (2871 - 8)) >> 4,
                (2167 + 8 - multiply<9>(cb, 2819) - multiply<9>(cr, 5850)) >> 4,
                (multiply<9>(cb, 14516) - (3629 - 8)) >> 4, 0};
    }
};

// Products in units of 1/32. What 128 contributes is cut to whole units, so that results may be off by almost two.
struct PairedQ5 : AddToLuma {
    template <class T>
    static Pixel<T> offsets(T cb, T cr) {
        // No half is added, so each shift rounds down. For chroma of 128 red is (5742 >> 5) - 179
        // = 0 and blue (7258 >> 5) - 226 = 0, while green is (-4335 >> 5) + 135 = -1.
        return {(multiply<9>(cr, 22970) >> 5) - 179, ((multiply<9>(cr, -11700) + multiply<9>(cb, -5638)) >> 5) + 135,
                (multiply<9>(cb, 29032) >> 5) - 226, 0};
    }
};

template <class F, class R>
KroStatus fromFullPlanes(const uint8_t *const *pSrc, int32_t srcStep, uint8_t *const *pDst, int32_t dstStep,
                         ImageSize size) {
    // The planes share one step, repeated for as many as four of them.
    const int32_t steps[4] = {srcStep, srcStep, srcStep, srcStep};
    // Inks add a fourth plane to the source, and to the destination as well if that is planar.
    // Interleaved pixels are a list of one.
    const bool null = anyNullOf(pSrc, F::kInks ? 4 : 3) || anyNullOf(pDst, !F::kPlanes ? 1 : F::kInks ? 4 : 3);
    const KroStatus status = checkImage(null, srcStep, dstStep, size);
    return status ? status : FromPlanes<F, 1, 1>{pSrc, steps, pDst, dstStep, 0}.template run<R>(size);
}

// The formats with three channels leave alpha at its default.
template <class F, int h, int v>
KroStatus fromPlanesEitherWay(const uint8_t *const *pSrc, const int32_t *srcStep, uint8_t *pDst, int32_t dstStep,
                              ImageSize size, uint8_t alpha = 0) {
    // The pixels are the destination here, so dstStep goes in first and srcStep is the list of
    // plane steps. A null list is caught by the first argument, before any step is read from it.
    const KroStatus status = checkEitherWay(!pDst || anyNullOf(pSrc, 3) || !srcStep, dstStep, srcStep, size);
    using R = Until<2, Rules<YCbCrToRgbDirectQ16>, Rules<YCbCrToRgbLaneQ4>>;
    return status ? status : FromPlanes<F, h, v>{pSrc, srcStep, &pDst, dstStep, alpha}.template run<R>(size);
}

using BgrRules = Until<1, Rules<YCbCrToRgbByTables>, Rules<YCbCrToRgbDirectQ14, YCbCrToRgbByTables, 4>>;
using RgbRules = Until<5, BgrRules, Rules<YCbCrToRgbDirectQ14>>;
using OtherRules = Until<1, Rules<YCbCrToRgbByTables>, Rules<YCbCrToRgbPlanarQ14, YCbCrToRgbByTables, 4>>;
using PairedRules = Until<2, Rules<YCbCrToRgbByTables>, Rules<PairedQ5, YCbCrToRgbByTables, 8>>;

}  // namespace

// The pointer is cast to bytes before it is handed on, so dstStep counts bytes for 16-bit pixels
// too.
#define KRO_FULL_TO_INTERLEAVED(name, Sample, F, R)                                                     \
    KroStatus KRO_CALL name(const uint8_t *const *pSrc, int32_t srcStep, Sample *pDst, int32_t dstStep, \
                            ImageSize roiSize) {                                                        \
        auto *dst = reinterpret_cast<uint8_t *>(pDst);                                                  \
        return fromFullPlanes<F, R>(pSrc, srcStep, &dst, dstStep, roiSize);                             \
    }
// Below variant 5 RGB and BGR share their rules. From there on RGB uses YCbCrToRgbDirectQ14 for
// all columns, while BGR still leaves those that fill no group of four to YCbCrToRgbByTables.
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
    // Unlike checkEitherWay(), this asks for a height of at least 2 as well. Steps may be negative
    // but not 0.
    if (!pSrc || !pDst) return kroStatusNullPointer;
    if (roiSize.width < 2 || roiSize.height < 2) return kroStatusBadSize;
    if (!srcStep || !dstStep) return kroStatusBadStep;
    // Luma and chroma lie in one plane, so the source and its step are lists of one, made from the
    // addresses of the parameters.
    return FromPlanes<Rgb, 2, 1, Chroma::kPairs>{&pSrc, &srcStep, &pDst, dstStep, 0}.run<PairedRules>(roiSize);
}

}  // namespace kro::KRO_VARIANT

// Whole images from YCbCr planes to RGB and its relatives.
#include "color/pixel_vectors.h"
#include "color/ycbcr_rules.h"
#include "jpeg/color_images.h"

namespace kro::KRO_VARIANT {

namespace {

// One chroma sample for h x v pixels; v = 0 stands for a single source plane of Y Cb Y Cr.
template <class F, int h, int v>
struct FromPlanes {
    static constexpr bool kPaired = v == 0;
    // Rows that share one row of chroma are converted together; in a paired source each row
    // carries its own.
    static constexpr int kRows = kPaired ? 1 : v;
    // Converting a pixel twice does no harm while its source is intact. In place, a second
    // conversion would read finished samples.
    static constexpr bool kMayRepeat = !F::kPlanes;  // planes may be converted in place

    const uint8_t *const *src;
    const int32_t *srcStep;
    uint8_t *const *dst;
    // As wide as a pointer, so that dstStep * y isn't computed in 32 bits where pointers have 64.
    ptrdiff_t dstStep;
    // The fourth channel of formats without inks; with inks the fourth source plane supplies it.
    uint8_t alpha;

    const uint8_t *row(int plane, ptrdiff_t y) const { return rowAt(src[plane], srcStep[plane], y); }

    // Goes pixel by pixel from x up to, but not including, end, through the kRows rows from y on.
    // y must be a multiple of kRows, because those rows take their chroma from row y / v; x may be
    // odd.
    template <class Rule>
    void convert(ptrdiff_t y, ptrdiff_t x, ptrdiff_t end) const {
        for (; x < end; x++) {
            int cb, cr;
            if constexpr (kPaired) {
                // A single last pixel has its own Cb and takes Cr from the pair before.
                const uint8_t *p = row(0, y) + x / 2 * 4;
                // With a width of 5, x = 4 gives p = row + 8: Cb is byte 9, the last of the row,
                // and p[3] would be byte 11, past its end. So Cr comes from p[-1], byte 7. This
                // needs a pair before it, hence a width of at least 2.
                cb = p[1], cr = x % 2 || x + 1 < end ? p[3] : p[-1];
            } else {
                // With h = v = 2, the pixels 4 and 5 of rows 2 and 3 all take sample 2 of chroma
                // row 1.
                cb = row(1, y / v)[x / h], cr = row(2, y / v)[x / h];
            }
            // What chroma adds is the same for all kRows pixels of this column, so it is worked
            // out once before the loop.
            const Pixel<int> t = Rule::offsets(cb, cr);
            for (int j = 0; j < kRows; j++) {
                const int luma = row(0, y + j)[kPaired ? 2 * x : x];
                const Pixel<int> c = Rule::pixel(luma, t);
                const auto byte = [](int sample) { return saturate<uint8_t>(sample); };
                // K comes from row y rather than y + j: formats with inks are instantiated with 1
                // x 1 alone, where j stays 0.
                writePixel<F>(dst, dstStep * (y + j), x,
                              {byte(c.r), byte(c.g), byte(c.b), F::kInks ? row(3, y)[x] : alpha});
            }
        }
    }

#if KRO_WORDS
    // The same for a whole vector of pixels from x on. The loads take full vectors, so all of
    // these pixels must lie within the row; convert handles what is left. Luma and chroma are
    // combined as 16-bit words in a low and a high half.
    template <class Rule>
    void convertBlock(ptrdiff_t y, ptrdiff_t x) const {
        Pixel<Words> low, high;
        Vector luma{};
        if constexpr (h == 1) {
            const Vector cb = loadVector(row(1, y) + x), cr = loadVector(row(2, y) + x);
            low = Rule::offsets(lowWords(cb), lowWords(cr)), high = Rule::offsets(highWords(cb), highWords(cr));
        } else {
            Words cb, cr;
            if constexpr (kPaired) {
                // Seen as 16-bit words, Y Cb Y Cr has luma in each low byte and Cb or Cr by turns
                // in the high one. The high bytes packed together are Cb Cr pairs; read as words
                // again, they have Cb below and Cr above, one word for two pixels.
                const Words a = loadLanes(row(0, y) + 2 * x, 32), b = loadLanes(row(0, y) + 2 * x + 16, 32);
                luma = toBytes(a & 255, b & 255);
                const Words pairs = toBytes(a >> 8 & 255, b >> 8 & 255);
                cb = pairs & 255, cr = pairs >> 8 & 255;
            } else {
                cb = loadWords(row(1, y / v) + x / 2), cr = loadWords(row(2, y / v) + x / 2);
            }
            const Pixel<Words> t = Rule::offsets(cb, cr);
            // Repeats each chroma word for the two pixels that share it.
            low = repeatLow(t), high = repeatHigh(t);
        }
        const Vector k = F::kInks ? loadVector(row(3, y) + x) : KRO_V(set1_epi8)(static_cast<char>(alpha));
        for (int j = 0; j < kRows; j++) {
            // A paired source already got its luma from the load that brought the chroma.
            if constexpr (!kPaired) luma = loadVector(row(0, y + j) + x);
            storeRow<F>(dst, dstStep * (y + j), x, addChroma<Rule>(lowWords(luma), low, highWords(luma), high, k));
        }
    }
#endif

    // Goes down the image in groups of kRows rows. Columns and rows that don't fill a chroma
    // sample are left unwritten, and the status tells so: with 2 x 2, an image of 5 x 3 gets 4 x 2
    // pixels and kroStatusOddSize.
    template <class R>
    KroStatus run(ImageSize size) const {
        // Pairs keep an odd width, since convert can do a single last pixel.
        const ptrdiff_t width = kPaired ? size.width : size.width / h * h;
        for (ptrdiff_t y = 0; y + kRows <= size.height; y += kRows) convertRow<R>(*this, y, width);
        return !kPaired && (size.width % h || size.height % kRows) ? kroStatusOddSize : kroStatusOk;
    }
};

// For sources without subsampling whose planes share one step.
template <class F, class R>
KroStatus fromFullPlanes(const uint8_t *const *pSrc, int32_t srcStep, uint8_t *const *pDst, int32_t dstStep,
                         ImageSize size) {
    // The fourth entry is read for formats with inks alone.
    const int32_t steps[4] = {srcStep, srcStep, srcStep, srcStep};
    // Interleaved output has one pointer; planes have three, or four with inks, and the source has
    // a fourth plane only with inks.
    const bool null = anyNullOf(pSrc, F::kInks ? 4 : 3) || anyNullOf(pDst, !F::kPlanes ? 1 : F::kInks ? 4 : 3);
    const KroStatus status = checkImage(null, srcStep, dstStep, size);
    return status ? status : FromPlanes<F, 1, 1>{pSrc, steps, pDst, dstStep, 0}.template run<R>(size);
}

// For three source planes, each with a step of its own, and a single interleaved destination.
template <class F, int h, int v>
KroStatus fromPlanesEitherWay(const uint8_t *const *pSrc, const int32_t *srcStep, uint8_t *pDst, int32_t dstStep,
                              ImageSize size, uint8_t alpha = 0) {
    // srcStep is an array here, so !srcStep tests its pointer and not for a step of 0.
    const KroStatus status = checkEitherWay(!pDst || anyNullOf(pSrc, 3) || !srcStep, dstStep, srcStep, size);
    using R = Since<2, Rules<DirectQ16>, Rules<LaneQ4>>;
    // &pDst makes the parameter an array of one plane, which lives until run returns.
    return status ? status : FromPlanes<F, h, v>{pSrc, srcStep, &pDst, dstStep, alpha}.template run<R>(size);
}

using BgrRules = Since<1, Rules<ByTables>, Rules<DirectQ14, ByTables, 4>>;
using RgbRules = Since<5, BgrRules, Rules<DirectQ14>>;
using OtherRules = Since<1, Rules<ByTables>, Rules<PlanarQ14, ByTables, 4>>;
using PairedRules = Since<2, Rules<ByTables>, Rules<LaneQ5, ByTables, 8>>;

}  // namespace

// The cast lets 16-bit pixels go through the same byte pointers as the others; dstStep counts
// bytes for them too.
#define KRO_FULL_TO_INTERLEAVED(name, Sample, F, R)                                                     \
    KroStatus KRO_CALL name(const uint8_t *const *pSrc, int32_t srcStep, Sample *pDst, int32_t dstStep, \
                            ImageSize roiSize) {                                                        \
        auto *dst = reinterpret_cast<uint8_t *>(pDst);                                                  \
        return fromFullPlanes<F, R>(pSrc, srcStep, &dst, dstStep, roiSize);                             \
    }
// RGB and BGR with three bytes have rules of their own; the 16-bit formats and CMYK share
// OtherRules.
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
    // A row of one pixel would have no Cr at all, neither its own nor one from a pair before.
    if (roiSize.width < 2 || roiSize.height < 2) return kroStatusBadSize;
    if (!srcStep || !dstStep) return kroStatusBadStep;
    // With a single source plane, the addresses of the parameters serve as the arrays of pointers
    // and steps.
    return FromPlanes<Rgb, 2, 0>{&pSrc, &srcStep, &pDst, dstStep, 0}.run<PairedRules>(roiSize);
}

}  // namespace kro::KRO_VARIANT

// Whole images from RGB and its relatives to YCbCr planes.
#include "color/to_planes.h"
#include "color/ycbcr_rules.h"
#include "core/arithmetic.h"

namespace kro::KRO_VARIANT {

using namespace color;

namespace {

// What is added to chroma before its fraction is cut, in eighths of a unit. A half rounds to nearest. Less makes chroma
// a little too low on average, but is part of some functions' results.
constexpr int kEighth = 1, kQuarter = 2, kHalf = 4;

// Weights of 16 bits. Luma is rounded to nearest.
template <int n, int eighths>
using Q16 = Linear<kWeights16, n, 32768, (eighths << (16 + n)) / 8>;
using NearestQ16 = Linear<kWeights16, 0, 32768, 32767>;  // ties go down

using NearestQ14 = Linear<kWeights14, 0, 8192, 8192>;

// The weights of Y add up to 32769 here.
constexpr Weights kWeights15{15, 9798, 3736, 5529, 10855, 13720, 2664};
// Only y and cr are replaced. cb comes from Linear, with 16384 as the half in units of 1/32768.
struct Q15 : Linear<kWeights15, 0, 0, 16384> {
    template <class T>
    static T y(const Pixel<T> &p) {
        // Gray stays as it is in spite of the extra unit: for 200 the sum is 200 * 32769 + 16266 =
        // 6570066, and >> 15 gives 200.
        return weigh(p.r, p.g, p.b, 9798, 19235, 3736, 16266, 15);
    }
    template <class T>
    static T cr(const Pixel<T> &s) {
        // As 13720 + 2664 = 16384, this equals 16384 r - 13720 g - 2664 b, where red counts one
        // half. For gray both differences are 0, so no weight can tint it.
        return weigh(s.r - s.g, s.r - s.b, 13720, 2664, kBias + 16, 15);
    }
};

// Each product is cut to 16 bits. Luma is summed in units of 1/64, chroma in 1/32, where 4112 is 128 and a half.
template <int n>
struct Truncated {
    template <class T>
    static T y(const Pixel<T> &p) {
        // Weights in 1/32768 cut by 9 bits leave units of 1/64. The three cuts lose less than 3/64
        // together, which the half of 32 covers for gray: white gives 4879 + 9579 + 1860 + 32 =
        // 16350, and >> 6 is 255.
        return (multiply<9>(p.r, 9798) + multiply<9>(p.g, 19234) + multiply<9>(p.b, 3736) + 32) >> 6;
    }
    template <class T>
    static T cb(const Pixel<T> &s) {
        // s holds sums over the 1 << n pixels that share the sample. The two weights add up to
        // 8192, half of 16384, and so balance the half with which blue itself counts.
        return chroma(s.b, s.r, 2765, s.g, 5427);
    }
    template <class T>
    static T cr(const Pixel<T> &s) {
        return chroma(s.r, s.g, 6860, s.b, 1332);
    }

  private:
    // own << (4 - n) is half of the mean in units of 1/32. Four pixels sum up to 1020 at most, and
    // 1020 << 2 = 4080 is the same as 255 << 4 for one pixel, so 16 bits suffice for each n up to
    // 2.
    template <class T>
    static T chroma(T own, T a, int weightA, T b, int weightB) {
        // The products are rounded down before they are subtracted, so the result leans upwards by
        // less than 2/32. Pure blue gives (4080 + 4112) >> 5 = 256, which still has to be
        // saturated to a byte.
        return ((own << (4 - n)) - multiply<9 + n>(a, weightA) - multiply<9 + n>(b, weightB) + 4112) >> 5;
    }
};

// For the columns that Truncated leaves: its weights of chroma, which are not quite those of NearestQ14.
constexpr Weights kWeightsBehindTruncated{14, 4899, 1868, 2765, 5427, 6860, 1332};
// Chroma gets half of the divisor 16384 << n where pixels share it, but only a quarter, 4096, for
// n = 0.
template <int n>
using BehindTruncated = Linear<kWeightsBehindTruncated, n, 8192, n ? 8192 << n : 4096>;

// Chroma from the difference to the rounded luma: (b - y) / 1.772 and (r - y) / 1.402 in units of 1/32768, where
// 4210688 is 128 and a half.
struct Difference : NearestQ16 {
    // Takes a pixel and not sums, and works out luma for itself, so it suits only one chroma
    // sample per pixel.
    template <class T>
    static T cb(const Pixel<T> &p) {
        // The second input has weight 0 and drops out. 18491 / 32768 = 0.5643 is 1 / 1.772.
        return weigh(p.b - y(p), p.b, 18491, 0, 4210688, 15);
    }
    template <class T>
    static T cr(const Pixel<T> &p) {
        // For r = 100 and g = b = 50 luma is 65, and (35 * 23373 + 4210688) >> 15 = 153, as with
        // exact weights.
        return weigh(p.r - y(p), p.r, 23373, 0, 4210688, 15);
    }
};

// Every step is rounded to a float.
struct FloatLuma {
    // There is no cb or cr here, so this serves only where chroma is left out, as in toLuma().
    static int y(const Pixel<int> &p) {
        // Float sums depend on their order. Red and green are added first here and in the vector
        // form, so that both round alike.
        const float rg = 0.299f * p.r + 0.587f * p.g;
        return roundNearest(rg + 0.114f * p.b);
    }
#if KRO_WORDS
    static Words y(const Pixel<Words> &p) {
        // A register of words makes two of floats, so each half is widened, weighed and rounded by
        // itself.
        const auto half = [&](auto widen) {
            const auto weighed = [&](Words w, float weight) {
                return KRO_V(mul_ps)(KRO_V(cvtepi32_ps)(widen(w.v)), KRO_V(set1_ps)(weight));
            };
            const auto rg = KRO_V(add_ps)(weighed(p.r, 0.299f), weighed(p.g, 0.587f));
            // This rounds to nearest with ties to even, unless the thread's rounding mode has been
            // changed.
            return KRO_V(cvtps_epi32)(KRO_V(add_ps)(rg, weighed(p.b, 0.114f)));
        };
        // Unpacking with zero widens correctly only because samples are not negative. It works
        // within lanes, so the halves have to be joined lane by lane too, or the pixels would
        // change places.
        return saturatedWords({half([](Vector v) { return KRO_V(unpacklo_epi16)(v, zeroVector()); }),
                               half([](Vector v) { return KRO_V(unpackhi_epi16)(v, zeroVector()); })});
    }
#endif
};

template <class F, class R>
KroStatus toFullPlanes(const uint8_t *const *pSrc, int32_t srcStep, uint8_t *const *pDst, int32_t dstStep,
                       ImageSize size) {
    const int32_t steps[4] = {dstStep, dstStep, dstStep, dstStep};
    // Interleaved pixels count as a list of one pointer; planes need three, or four with inks.
    const bool null = anyNullOf(pSrc, !F::kPlanes ? 1 : F::kInks ? 4 : 3) || anyNullOf(pDst, F::kInks ? 4 : 3);
    const KroStatus status = checkImage(null, srcStep, dstStep, size);
    return status ? status : ToPlanes<F, 1, 1>{pSrc, srcStep, pDst, steps}.template run<R>(size);
}

// Steps may be negative here but not 0, and the width must be at least 2.
template <class F, int h, int v, class R>
KroStatus toPlanesEitherWay(const uint8_t *pSrc, int32_t srcStep, uint8_t *const *pDst, const int32_t *dstStep,
                            ImageSize size) {
    // A null dstStep has to count as a null pointer, since checkEitherWay() would go on to read
    // three steps from it.
    const KroStatus status = checkEitherWay(!pSrc || anyNullOf(pDst, 3) || !dstStep, srcStep, dstStep, size);
    return status ? status : ToPlanes<F, h, v>{&pSrc, srcStep, pDst, dstStep}.template run<R>(size);
}

template <class F, class R>
KroStatus toLuma(const uint8_t *const *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep, ImageSize size) {
    const KroStatus status = checkImage(anyNullOf(pSrc, F::kPlanes ? 3 : 1) || !pDst, srcStep, dstStep, size);
    // The one plane and its step are passed by address, as lists of one.
    return status ? status : ToPlanes<F, 1, 1, Chroma::kNone>{pSrc, srcStep, &pDst, &dstStep}.template run<R>(size);
}

using RgbRules = Until<1, Rules<NearestQ16>, Rules<Q15, NearestQ14, 8>>;
using PlanarRules = Until<1, Rules<NearestQ16>, Rules<Difference, NearestQ16, 4>>;
using PackedRules = Until<1, Rules<NearestQ16>, Rules<NearestQ14>>;
using LumaRules = Until<1, Rules<NearestQ16>, Rules<Q15>>;
using PlanarLumaRules = Until<1, Rules<NearestQ16>, Rules<FloatLuma, NearestQ16, 4>>;

// One chroma sample for 1 << n pixels.
template <int n, int eighths>
using SharedRules = Until<2, Rules<Q16<n, eighths>>, Rules<Truncated<n>, BehindTruncated<n>, 8>>;

}  // namespace

// The local src turns the single pointer into a list of one. As it points to bytes, the step
// counts bytes for 16-bit pixels too.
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

#define KRO_FOUR_CHANNELS_TO_FULL(name, F)                                                                \
    KroStatus KRO_CALL name(const uint8_t *pSrc, int32_t srcStep, uint8_t *const *pDst, int32_t dstStep,  \
                            ImageSize roiSize) {                                                          \
        const int32_t steps[3] = {dstStep, dstStep, dstStep};                                             \
        return toPlanesEitherWay<F, 1, 1, SharedRules<0, kQuarter>>(pSrc, srcStep, pDst, steps, roiSize); \
    }
KRO_FOUR_CHANNELS_TO_FULL(kroiRGBToYCbCr_JPEG_8u_C4P3R, Rgba)
KRO_FOUR_CHANNELS_TO_FULL(kroiBGRToYCbCr_JPEG_8u_C4P3R, Bgra)

#define KRO_TO_HALVED(name, F, v, eighths)                                                                       \
    KroStatus KRO_CALL name(const uint8_t *pSrc, int32_t srcStep, uint8_t *const *pDst, const int32_t *dstStep,  \
                            ImageSize roiSize) {                                                                 \
        return toPlanesEitherWay<F, 2, v, SharedRules<sharingBits(2, v), eighths>>(pSrc, srcStep, pDst, dstStep, \
                                                                                   roiSize);                     \
    }
KRO_TO_HALVED(kroiRGBToYCbCr411_JPEG_8u_C3P3R, Rgb, 2, kEighth)
KRO_TO_HALVED(kroiBGRToYCbCr411_JPEG_8u_C3P3R, Bgr, 2, kEighth)
KRO_TO_HALVED(kroiRGBToYCbCr411_JPEG_8u_C4P3R, Rgba, 2, kEighth)
KRO_TO_HALVED(kroiBGRToYCbCr411_JPEG_8u_C4P3R, Bgra, 2, kEighth)
KRO_TO_HALVED(kroiRGBToYCbCr422_JPEG_8u_C3P3R, Rgb, 1, kEighth)
KRO_TO_HALVED(kroiBGRToYCbCr422_JPEG_8u_C3P3R, Bgr, 1, kHalf)
KRO_TO_HALVED(kroiRGBToYCbCr422_JPEG_8u_C4P3R, Rgba, 1, kHalf)
KRO_TO_HALVED(kroiBGRToYCbCr422_JPEG_8u_C4P3R, Bgra, 1, kHalf)

KroStatus KRO_CALL kroiRGBToY_JPEG_8u_C3C1R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                            ImageSize roiSize) {
    return toLuma<Rgb, LumaRules>(&pSrc, srcStep, pDst, dstStep, roiSize);
}

KroStatus KRO_CALL kroiBGRToY_JPEG_8u_C3C1R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                            ImageSize roiSize) {
    return toLuma<Bgr, LumaRules>(&pSrc, srcStep, pDst, dstStep, roiSize);
}

KroStatus KRO_CALL kroiRGBToY_JPEG_8u_P3C1R(const uint8_t *const *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                            ImageSize roiSize) {
    // pSrc is already a list here, and all three of its planes must be given, as each has a share
    // in luma.
    return toLuma<RgbPlanes, PlanarLumaRules>(pSrc, srcStep, pDst, dstStep, roiSize);
}

}  // namespace kro::KRO_VARIANT

// The component transforms of JPEG 2000 (ITU-T T.800, annex G), between R, G, B and luminance with two differences.
#include "core/arithmetic.h"
#include "jpeg2000/fixed_point.h"

namespace kro::KRO_VARIANT {

using namespace jpeg2000;

namespace {

// A rule hands back all three results by value, so the loops below can overwrite the inputs in
// place once it returns.
template <class T>
struct Pixel {
    T v[3];
};

// The rules: three components to three others.

struct RctForward {
    template <class T>
    Pixel<T> operator()(T r, T g, T b) const {
        // Unsigned sums wrap where signed ones would be undefined. The cast back to signed makes
        // the shift round towards minus infinity, so a sum of -5 gives -2. The pixel (10, 20, 35)
        // gives 85 >> 2 = 21, then 15 and -10.
        const uint32_t x = r, y = g, z = b;
        return {static_cast<T>(static_cast<int32_t>(x + 2 * y + z) >> 2), static_cast<T>(z - y), static_cast<T>(x - y)};
    }
};

// Restores the input of RctForward exactly, as long as the sums fit 32 bits and the differences
// fit T.
struct RctInverse {
    template <class T>
    Pixel<T> operator()(T y0, T y1, T y2) const {
        // Green comes first, since the other two are stored as differences from it. The forward
        // sum r + 2g + b and u + v = r + b - 2g are 4g apart, so the shift drops the same fraction
        // from both and it cancels: 21, 15, -10 gives 21 - (5 >> 2) = 20, then 10 and 35.
        const uint32_t u = y1, v = y2, g = y0 - static_cast<uint32_t>(static_cast<int32_t>(u + v) >> 2);
        return {static_cast<T>(v + g), static_cast<T>(g), static_cast<T>(u + g)};
    }
};

// round14(a * x + b * y + c * z) without leaving 32 bits: the samples' upper and lower parts apart.
inline int32_t weigh(int32_t a, int32_t x, int32_t b, int32_t y, int32_t c, int32_t z) {
    // Modulo 2^32, so an upper sum that is too large wraps without undefined behaviour.
    const auto sum = [=](int32_t x, int32_t y, int32_t z) {
        return static_cast<int32_t>(static_cast<uint32_t>(a) * x + static_cast<uint32_t>(b) * y +
                                    static_cast<uint32_t>(c) * z);
    };
    // With the floor of x >> 14, x is 16384 * (x >> 14) + (x & kLow) for negative x too, and the
    // lower part is never negative.
    constexpr int32_t kLow = 16383;
    // The factors are in 1/16384, so the upper parts give whole numbers and the lower sum alone
    // needs rounding. It fits 32 bits while the factors' magnitudes add up to 8.0 at most. Half of
    // 100000: 6 * 8192 = 49152 from above, 1696 * 8192 / 16384 = 848 from below, together 50000.
    return static_cast<int32_t>(static_cast<uint32_t>(sum(x >> 14, y >> 14, z >> 14)) +
                                round14(sum(x & kLow, y & kLow, z & kLow)));
}

// The factors of T.800, which the integer forms take in 1/16384.
constexpr int32_t fixed(double factor) { return fixedPoint<14>(factor); }

// The sample type picks the overload and with it the overflow rule: 16 bits saturate the
// differences, 32 bits wrap, float does neither.
struct IctForward {
    Pixel<int16_t> operator()(int16_t r, int16_t g, int16_t b) const {
        // The weights add up to 1, so the sum stays around 2^29 at most and the luminance, a
        // weighted mean, needs no saturation.
        const int32_t sum = fixed(0.299) * r + fixed(0.587) * g + fixed(0.114) * b;
        const auto y = static_cast<int16_t>(round14(sum));
        // The forms round differently, so they can't be swapped without changing results: for (1,
        // 0, 1) the first Cb is 0.33, hence 0, while the second rounds 0.587 to 1, then 0.564 to
        // 1. Both saturate because a difference can reach 32767.5 and round up past the limit.
        if constexpr (kVariant == 0)
            return {y, saturate<int16_t>(round14(-fixed(0.16875) * r - fixed(0.33126) * g + fixed(0.5) * b)),
                    saturate<int16_t>(round14(fixed(0.5) * r - fixed(0.41869) * g - fixed(0.08131) * b))};
        else  // from the differences to the luminance, by 1 / 1.772 and 1 / 1.402
            return {y, saturate<int16_t>(round14(fixed(1 / 1.772) * round14(fixed(1) * b - sum))),
                    saturate<int16_t>(round14(fixed(1 / 1.402) * round14(fixed(1) * r - sum)))};
    }
    Pixel<int32_t> operator()(int32_t r, int32_t g, int32_t b) const {
        return {weigh(fixed(0.299), r, fixed(0.587), g, fixed(0.114), b),
                weigh(-fixed(0.16875), r, -fixed(0.33126), g, fixed(0.5), b),
                weigh(fixed(0.5), r, -fixed(0.41869), g, -fixed(0.08131), b)};
    }
    Pixel<float> operator()(float r, float g, float b) const {
        // The terms are added from left to right as Sum and narrowed once at the end; another
        // order could change the last bits.
        const Sum x = r, y = g, z = b;
        return {static_cast<float>(0.299f * x + 0.587f * y + 0.114f * z),
                static_cast<float>(-0.16875f * x + -0.33126f * y + 0.5f * z),
                static_cast<float>(0.5f * x + -0.41869f * y + -0.08131f * z)};
    }
};

// Undoes IctForward up to rounding; unlike the RCT pair, it doesn't promise the same integers
// back.
struct IctInverse {
    Pixel<int16_t> operator()(int16_t y, int16_t cb, int16_t cr) const {
        // The two forms can part only where the weighted sum lies halfway between integers, as the
        // negation then turns the tie the other way.
        const int32_t g = kVariant == 0 ? y + round14(-fixed(0.34413) * cb - fixed(0.71414) * cr)
                                        : y - round14(fixed(0.34413) * cb + fixed(0.71414) * cr);
        // The products fit 32 bits, but the results can leave 16: y = 30000 with cr = 10000 gives
        // 44020, which becomes 32767.
        return {saturate<int16_t>(y + round14(fixed(1.402) * cr)), saturate<int16_t>(g),
                saturate<int16_t>(y + round14(fixed(1.772) * cb))};
    }
    Pixel<int32_t> operator()(int32_t y, int32_t cb, int32_t cr) const {
        // Wraps like weigh, with no saturation for 32-bit samples.
        const auto add = [=](int32_t v) { return static_cast<int32_t>(static_cast<uint32_t>(y) + v); };
        return {add(weigh(fixed(1.402), cr, 0, 0, 0, 0)), add(weigh(-fixed(0.34413), cb, -fixed(0.71414), cr, 0, 0)),
                add(weigh(fixed(1.772), cb, 0, 0, 0, 0))};
    }
    Pixel<float> operator()(float y, float cb, float cr) const {
        const Sum x = y, u = cb, v = cr;
        return {static_cast<float>(1.402f * v + x), static_cast<float>(-0.34413f * u + -0.71414f * v + x),
                static_cast<float>(1.772f * u + x)};
    }
};

// Three planes in place, or between them and a plane of interleaved pixels: the layouts apart, since the compiler
// vectorises only what it can tell apart.

template <class Rule, class T>
KroStatus inPlace(T *const pSrcDst[3], int32_t step, ImageSize roi, Rule rule) {
    // The array is tested before its elements are read. Null pointers are reported ahead of a bad
    // step, and that ahead of a bad size.
    if (!pSrcDst || anyNull(pSrcDst[0], pSrcDst[1], pSrcDst[2])) return kroStatusNullPointer;
    if (step < 1) return kroStatusBadStep;
    if (roi.width < 1 || roi.height < 1) return kroStatusBadSize;
    for (ptrdiff_t y = 0; y < roi.height; y++) {
        // __restrict promises the compiler that the rows don't overlap, so callers must pass three
        // separate planes.
        auto *__restrict a = anyAddress(rowAt(pSrcDst[0], step, y));
        auto *__restrict b = anyAddress(rowAt(pSrcDst[1], step, y));
        auto *__restrict c = anyAddress(rowAt(pSrcDst[2], step, y));
        for (ptrdiff_t x = 0; x < roi.width; x++) {
            // All three samples are read before any is replaced.
            const Pixel<T> out = rule(a[x].v, b[x].v, c[x].v);
            a[x].v = out.v[0];
            b[x].v = out.v[1];
            c[x].v = out.v[2];
        }
    }
    return kroStatusOk;
}

template <class Rule, class T>
KroStatus toPlanes(const T *pSrc, int32_t srcStep, T *const pDst[3], int32_t dstStep, ImageSize roi, Rule rule) {
    // pDst itself has to pass before the second test may read its entries.
    if (anyNull(pSrc, pDst) || anyNull(pDst[0], pDst[1], pDst[2])) return kroStatusNullPointer;
    if (srcStep < 1 || dstStep < 1) return kroStatusBadStep;
    if (roi.width < 1 || roi.height < 1) return kroStatusBadSize;
    for (ptrdiff_t y = 0; y < roi.height; y++) {
        const auto *__restrict src = anyAddress(rowAt(pSrc, srcStep, y));
        auto *__restrict a = anyAddress(rowAt(pDst[0], dstStep, y));
        auto *__restrict b = anyAddress(rowAt(pDst[1], dstStep, y));
        auto *__restrict c = anyAddress(rowAt(pDst[2], dstStep, y));
        for (ptrdiff_t x = 0; x < roi.width; x++) {
            // The width counts pixels, not samples: pixel 5 is read from elements 15 to 17.
            const Pixel<T> out = rule(src[3 * x].v, src[3 * x + 1].v, src[3 * x + 2].v);
            a[x].v = out.v[0];
            b[x].v = out.v[1];
            c[x].v = out.v[2];
        }
    }
    return kroStatusOk;
}

template <class Rule, class T>
KroStatus toPixels(const T *const pSrc[3], int32_t srcStep, T *pDst, int32_t dstStep, ImageSize roi, Rule rule) {
    // Here the source is the array of planes, so it is the one tested before its entries.
    if (anyNull(pSrc, pDst) || anyNull(pSrc[0], pSrc[1], pSrc[2])) return kroStatusNullPointer;
    if (srcStep < 1 || dstStep < 1) return kroStatusBadStep;
    if (roi.width < 1 || roi.height < 1) return kroStatusBadSize;
    for (ptrdiff_t y = 0; y < roi.height; y++) {
        const auto *__restrict a = anyAddress(rowAt(pSrc[0], srcStep, y));
        const auto *__restrict b = anyAddress(rowAt(pSrc[1], srcStep, y));
        const auto *__restrict c = anyAddress(rowAt(pSrc[2], srcStep, y));
        // The pixels need memory of their own, apart from the three source planes.
        auto *__restrict dst = anyAddress(rowAt(pDst, dstStep, y));
        for (ptrdiff_t x = 0; x < roi.width; x++) {
            const Pixel<T> out = rule(a[x].v, b[x].v, c[x].v);
            for (int k = 0; k < 3; k++) dst[3 * x + k].v = out.v[k];
        }
    }
    return kroStatusOk;
}

}  // namespace

// The pointer type fixes T, which selects the saturating 16-bit overload.
KroStatus KRO_CALL kroiICTFwd_JPEG2K_16s_P3IR(int16_t *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize) {
    return inPlace(pSrcDst, srcDstStep, roiSize, IctForward());
}

KroStatus KRO_CALL kroiICTFwd_JPEG2K_32s_P3IR(int32_t *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize) {
    return inPlace(pSrcDst, srcDstStep, roiSize, IctForward());
}

KroStatus KRO_CALL kroiICTFwd_JPEG2K_32f_P3IR(float *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize) {
    return inPlace(pSrcDst, srcDstStep, roiSize, IctForward());
}

KroStatus KRO_CALL kroiICTFwd_JPEG2K_32f_C3P3R(const float *pSrc, int32_t srcStep, float *const pDst[3],
                                               int32_t dstStep, ImageSize roiSize) {
    return toPlanes(pSrc, srcStep, pDst, dstStep, roiSize, IctForward());
}

KroStatus KRO_CALL kroiICTInv_JPEG2K_16s_P3IR(int16_t *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize) {
    return inPlace(pSrcDst, srcDstStep, roiSize, IctInverse());
}

KroStatus KRO_CALL kroiICTInv_JPEG2K_32s_P3IR(int32_t *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize) {
    return inPlace(pSrcDst, srcDstStep, roiSize, IctInverse());
}

KroStatus KRO_CALL kroiICTInv_JPEG2K_32f_P3IR(float *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize) {
    return inPlace(pSrcDst, srcDstStep, roiSize, IctInverse());
}

KroStatus KRO_CALL kroiICTInv_JPEG2K_32f_P3C3R(const float *const pSrc[3], int32_t srcStep, float *pDst,
                                               int32_t dstStep, ImageSize roiSize) {
    return toPixels(pSrc, srcStep, pDst, dstStep, roiSize, IctInverse());
}

// The differences of 16-bit samples can need 17 bits and are cut to 16 without saturation; samples
// from 0 to 32767 stay within range.
KroStatus KRO_CALL kroiRCTFwd_JPEG2K_16s_P3IR(int16_t *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize) {
    return inPlace(pSrcDst, srcDstStep, roiSize, RctForward());
}

KroStatus KRO_CALL kroiRCTFwd_JPEG2K_32s_P3IR(int32_t *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize) {
    return inPlace(pSrcDst, srcDstStep, roiSize, RctForward());
}

KroStatus KRO_CALL kroiRCTFwd_JPEG2K_16s_C3P3R(const int16_t *pSrc, int32_t srcStep, int16_t *const pDst[3],
                                               int32_t dstStep, ImageSize roiSize) {
    return toPlanes(pSrc, srcStep, pDst, dstStep, roiSize, RctForward());
}

KroStatus KRO_CALL kroiRCTFwd_JPEG2K_32s_C3P3R(const int32_t *pSrc, int32_t srcStep, int32_t *const pDst[3],
                                               int32_t dstStep, ImageSize roiSize) {
    return toPlanes(pSrc, srcStep, pDst, dstStep, roiSize, RctForward());
}

KroStatus KRO_CALL kroiRCTInv_JPEG2K_16s_P3IR(int16_t *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize) {
    return inPlace(pSrcDst, srcDstStep, roiSize, RctInverse());
}

KroStatus KRO_CALL kroiRCTInv_JPEG2K_32s_P3IR(int32_t *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize) {
    return inPlace(pSrcDst, srcDstStep, roiSize, RctInverse());
}

// Pixels come out as R, G, B, in the order that the forward transform takes.
KroStatus KRO_CALL kroiRCTInv_JPEG2K_16s_P3C3R(const int16_t *const pSrc[3], int32_t srcStep, int16_t *pDst,
                                               int32_t dstStep, ImageSize roiSize) {
    return toPixels(pSrc, srcStep, pDst, dstStep, roiSize, RctInverse());
}

KroStatus KRO_CALL kroiRCTInv_JPEG2K_32s_P3C3R(const int32_t *const pSrc[3], int32_t srcStep, int32_t *pDst,
                                               int32_t dstStep, ImageSize roiSize) {
    return toPixels(pSrc, srcStep, pDst, dstStep, roiSize, RctInverse());
}

}  // namespace kro::KRO_VARIANT

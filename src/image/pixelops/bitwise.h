// AND, OR and XOR of the samples of an image with a constant or with those of another image.
#pragma once

#include "image/common/images.h"

namespace kro::KRO_VARIANT::pixelops {

using namespace image;

// An operation is a type with a static template, so the loops below take it as a template argument
// and use it with the sample type at hand.
struct And {
    template <class T>
    static T of(T a, T b) {
        // Samples narrower than int are promoted first; converting the result back loses no bits.
        return a & b;
    }
};
struct Or {
    template <class T>
    static T of(T a, T b) {
        return a | b;
    }
};
struct Xor {
    template <class T>
    static T of(T a, T b) {
        return a ^ b;
    }
};

// Combines the samples that layout L writes with a value for each channel.
template <class Op, class L, class T>
inline void combineWithValues(const T *values, const T *pSrc, int32_t srcStep, T *pDst, int32_t dstStep, int32_t width,
                              int32_t height) {
    // The values are read once, before the first write, so a destination that overlaps them can't
    // change them partway.
    T value[L::channels];
    for (int c = 0; c < L::channels; c++) value[c] = load<T>(values + c);
    for (ptrdiff_t y = 0; y < height; y++) {
        const auto *src = anyAddress(rowAt(pSrc, srcStep, y));
        auto *dst = anyAddress(rowAt(pDst, dstStep, y));
        for (ptrdiff_t x = 0; x < width; x++)
            for (int c = 0; c < L::channels; c++) {
                // Where the stride exceeds the channels, the rest of the pixel keeps its value:
                // with stride 4 and 3 channels, pixel 2 writes samples 8 to 10 and leaves 11.
                const ptrdiff_t i = x * L::pixelStride + c;
                dst[i].v = Op::of(src[i].v, value[c]);
            }
    }
}

template <class Op, class T>
inline void combineWithValue(uint32_t value, const T *pSrc, int32_t srcStep, T *pDst, int32_t dstStep, int32_t width,
                             int32_t height) {
    // Only the low bits that fit T count: for 8-bit samples 0x1FF acts as 0xFF.
    const T low = static_cast<T>(value);
    combineWithValues<Op, C1>(&low, pSrc, srcStep, pDst, dstStep, width, height);
}

// A pixel of L is a unit of `length`.
template <class Op, class L, class T>
inline void combineImages(const T *pSrc1, int32_t src1Step, const T *pSrc2, int32_t src2Step, T *pDst, int32_t dstStep,
                          int32_t length, int32_t height) {
    // A length or height below 1 leaves the destination as it is.
    for (ptrdiff_t y = 0; y < height; y++) {
        const auto *src1 = anyAddress(rowAt(pSrc1, src1Step, y)), *src2 = anyAddress(rowAt(pSrc2, src2Step, y));
        auto *dst = anyAddress(rowAt(pDst, dstStep, y));
        for (ptrdiff_t x = 0; x < length; x++)
            for (int c = 0; c < L::channels; c++) {
                const ptrdiff_t i = x * L::pixelStride + c;
                dst[i].v = Op::of(src1[i].v, src2[i].v);
            }
    }
}

inline KroStatus AndConst32sC1R(const int32_t *pSrc, int32_t srcStep, int32_t value, int32_t *pDst, int32_t dstStep,
                                int32_t width, int32_t height) {
    // The first failing check decides the status: pointers, then steps, then size.
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    if (srcStep < 1 || dstStep < 1) return kroStatusBadStep;
    if (width < 1 || height < 1) return kroStatusBadSize;
    // The value passes through uint32_t with its bits unchanged, so -1 still keeps every bit of
    // the source.
    combineWithValue<And>(value, pSrc, srcStep, pDst, dstStep, width, height);
    return kroStatusOk;
}

inline KroStatus AndConst32sC1IR(int32_t value, int32_t *pSrcDst, int32_t step, int32_t width, int32_t height) {
    // Working in place is fine because each sample is read before its own place is written, and no
    // other is needed for it.
    return AndConst32sC1R(pSrcDst, step, value, pSrcDst, step, width, height);
}

}  // namespace kro::KRO_VARIANT::pixelops

// Bitwise operations, division, and copying and setting under a mask: one table of kernels for each variant. No export
// reaches them. They take any address, and steps in bytes of either sign; a destination may be one of its sources. They
// test no arguments but those of the last four.
#pragma once

#include "kro/types.h"

namespace kro {

struct Complex16s {
    int16_t re, im;
};
struct Complex64f {
    double re, im;
};

struct PixelKernels {
    // The low bits of the value for one channel, else a value for each channel that is written.
    template <class V, class T>
    using Const = void (*)(V value, const T *pSrc, int32_t srcStep, T *pDst, int32_t dstStep, int32_t width,
                           int32_t height);
    template <class T>
    struct ConstForms {
        Const<uint32_t, T> C1;
        Const<const T *, T> C3, C4, AC4;
    };
    template <class T>
    using Image = void (*)(const T *pSrc1, int32_t src1Step, const T *pSrc2, int32_t src2Step, T *pDst, int32_t dstStep,
                           int32_t length, int32_t height);  // length: samples; AC4: pixels
    // Quotients are multiplied by 2^-scaleFactor. The result isn't 0 where a divisor was.
    template <class T, class... Scale>
    using Div = int32_t (*)(const T *pDivisors, const T *pDividends, T *pDst, int32_t len, Scale... scaleFactor);
    template <class T>
    using DivConst = void (*)(const T *pSrc, T value, T *pDst, int32_t len, int32_t scaleFactor);
    using Masked = void (*)(const void *pSrcOrValue, void *pDst, int32_t len, const uint8_t *pMask);  // len: pixels
    using Set = void (*)(const void *pPattern, void *pDst, int32_t len, int32_t nonTemporal);         // len: bytes
    template <class T>
    using Copy = void (*)(const T *pSrc, T *pDst, int32_t len);  // len: samples
    template <class T>
    using CopyRect = KroStatus (*)(const T *pSrc, int32_t srcStep, T *pDst, int32_t dstStep, int32_t width,
                                   int32_t height);

    ConstForms<uint8_t> AndConstKernel8u, OrConstKernel8u, XorConstKernel8u;
    ConstForms<uint16_t> AndConstKernel16u, OrConstKernel16u, XorConstKernel16u;
    ConstForms<int32_t> AndConstKernel32s, OrConstKernel32s, XorConstKernel32s;
    Image<uint8_t> AndImageKernel8u, OrImageKernel8u, XorImageKernel8u;
    Image<uint8_t> AndImageKernel8uAC4, OrImageKernel8uAC4, XorImageKernel8uAC4;
    Image<uint16_t> AndImageKernel16u, OrImageKernel16u, XorImageKernel16u;
    Image<uint16_t> AndImageKernel16uAC4, OrImageKernel16uAC4, XorImageKernel16uAC4;
    Image<int32_t> AndImageKernel32s, OrImageKernel32s, XorImageKernel32s;
    Image<int32_t> AndImageKernel32sAC4, OrImageKernel32sAC4, XorImageKernel32sAC4;

    Div<double> DivKernel64f;
    Div<Complex64f> DivKernel64fc;
    Div<uint8_t, int32_t> DivScaledKernel8u;
    Div<int16_t, int32_t> DivScaledKernel16s;
    Div<int32_t, int32_t> DivScaledKernel32s;
    Div<Complex16s, int32_t> DivScaledKernel16sc;
    DivConst<uint8_t> DivConstScaledKernel8u;
    DivConst<int16_t> DivConstScaledKernel16s;
    DivConst<Complex16s> DivConstScaledKernel16sc;

    Masked MaskedCopyKernel8uC1, MaskedCopyKernel8uC3, MaskedCopyKernel16uC1, MaskedCopyKernel16uC3;
    Masked MaskedCopyKernel32sC1, MaskedCopyKernel32sC3;
    Masked MaskedSetKernel8uC1, MaskedSetKernel8uC3, MaskedSetKernel16uC1, MaskedSetKernel16uC3;
    Masked MaskedSetKernel32sC1, MaskedSetKernel32sC3;
    Set SetKernel8uC1, SetKernel8uC3, SetKernel8uC4, SetKernel16uC1, SetKernel16uC3, SetKernel16uC4;
    Set SetKernel32sC3, SetKernel32sC4;
    Copy<uint8_t> CopyKernel8uAC4, CopyChannelKernel8uC1C4, CopyChannelKernel8uC4C1;
    Copy<uint16_t> CopyKernel16uAC4;

    // With checked arguments, for the other families.
    KroStatus (*AndConst32sC1R)(const int32_t *pSrc, int32_t srcStep, int32_t value, int32_t *pDst, int32_t dstStep,
                                int32_t width, int32_t height);
    KroStatus (*AndConst32sC1IR)(int32_t value, int32_t *pSrcDst, int32_t step, int32_t width, int32_t height);
    CopyRect<int16_t> CopyRect16s;
    CopyRect<int32_t> CopyRect32s;
};

const PixelKernels &pixelKernels(int variant);  // 0 .. 6

}  // namespace kro

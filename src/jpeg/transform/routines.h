// What the transforms are built of, as functions that also stand alone. Pointers may have any address; steps are in
// bytes and may be negative where nothing tests them. Functions with a status return -8 for a null pointer and -6 for
// a length below 1, and then write nothing.
#pragma once

#include "kro/types.h"

namespace kro::KRO_VARIANT {

constexpr KroStatus kroStatusInternalGuard = -9999;  // no exported function leads to it

// Blocks of 8x8 in the rows of an image to their coefficients and back. Samples keep their level: 0..255 stays so, and
// what the 8-bit inverse gives is limited to that.
void DCTFwd8x8StridedKernel16s(const int16_t *pSrc, int32_t srcStep, int16_t *pDst);
void DCTInv8x8StridedKernel16s(const int16_t *pSrc, int16_t *pDst, int32_t dstStep);
void DCTFwd8x8StridedKernel8u16s(const uint8_t *pSrc, int32_t srcStep, int16_t *pDst);
void DCTInv8x8StridedKernel16s8u(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep);

// Samples plus a value: as they are, keeping 16 bits, or limited to 0..255 and then to the bounds, of which the upper
// one wins.
void AddC8x8Kernel8u16s(const uint8_t *pSrc, int32_t srcStep, int16_t *pDst, int32_t value);
void AddCClamp8x8Kernel16s8u(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep, int32_t value, int32_t lo,
                             int32_t hi);

// The inverse transform with that behind it; -14 for a step below 1.
KroStatus DCT8x8InvLS16s8u(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep, int16_t shift, uint8_t low,
                           uint8_t high);

// Products, saturated to 16 bits. MulScaled16u16s divides them by 2^scaleFactor, halves to the even neighbour.
KroStatus DequantMul16s(const int16_t *pSrc, const int16_t *pTable, int16_t *pDst, int32_t length);
KroStatus MulSatInPlace16s(const int16_t *pTable, int16_t *pSrcDst, int32_t length);
KroStatus MulScaled16u16s(const uint16_t *pSrc1, const int16_t *pSrc2, int16_t *pDst, int32_t length,
                          int32_t scaleFactor);
KroStatus ZeroWords16(void *pDst, int32_t length);

// Numbers of another type: the nearest, halves to the even neighbour, limited to what the type holds. NaN gives 0.
KroStatus Convert16uTo32f(const uint16_t *pSrc, float *pDst, int32_t length);
KroStatus Convert16sTo32f(const int16_t *pSrc, float *pDst, int32_t length);
KroStatus Convert32fTo16s(const float *pSrc, int16_t *pDst, int32_t length);
KroStatus Convert32fTo16u(const float *pSrc, uint16_t *pDst, int32_t length);
void ScaleRound32f16s(const float *pSrc, int16_t *pDst, int32_t length, float scale);
void ScaleRound32f16u(const float *pSrc, uint16_t *pDst, int32_t length, float scale);

KroStatus AddConstInPlace32f(float value, float *pSrcDst, int32_t length);
KroStatus SubConstInPlace32f(float value, float *pSrcDst, int32_t length);
KroStatus MulInPlace32f(const float *pSrc, float *pSrcDst, int32_t length);

// Replaces the samples of a region that are below (mode 0) or above (mode 4) a threshold; -14 for steps below 1.
KroStatus ThresholdReplace16u(const uint16_t *pSrc, int32_t srcStep, uint16_t *pDst, int32_t dstStep, int32_t width,
                              int32_t height, uint16_t threshold, uint16_t value, int32_t mode);
KroStatus ThresholdClamp16u(const uint16_t *pSrc, int32_t srcStep, uint16_t *pDst, int32_t dstStep, int32_t width,
                            int32_t height, uint16_t bound, int32_t mode);

// Quantisation tables: the samples of a region as 16 bits, -14 for steps below 1; 64 steps from zigzag order to that of
// a block; and value / step. A step of 0 gives 65535 and makes the status 6.
KroStatus WidenRoi8u16u(const uint8_t *pSrc, int32_t srcStep, uint16_t *pDst, int32_t dstStep, int32_t width,
                        int32_t height);
KroStatus ZigzagToNatural16u(const uint16_t *pSrc, uint16_t *pDst);
KroStatus ScaledReciprocal16u(const uint16_t *pSrc, uint16_t value, uint16_t *pDst, int32_t length);
KroStatus ScaledReciprocalInPlace16u(uint16_t value, uint16_t *pSrcDst, int32_t length);

}  // namespace kro::KRO_VARIANT

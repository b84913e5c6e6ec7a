/* JPEG: transforms, entropy coding, colour conversion; TIFF rows. */
#ifndef KRO_JPEG_H
#define KRO_JPEG_H

#include "kro/types.h"

/* Library services. The library needs no set-up: the first call chooses the code for the processor.
   krojInit makes that choice early, 0 or, for a processor that the library doesn't know by name, 20.
   There are no threads: the set function does nothing, the other stores 1, and both return 1. */
KRO_API KroStatus KRO_CALL krojInit(void);
KRO_API KroStatus KRO_CALL krojSetNumThreads(int32_t numThreads);
KRO_API KroStatus KRO_CALL krojGetNumThreads(int32_t *pNumThreads);
KRO_API const LibVersionRecord *KRO_CALL krojGetLibVersion(void);

/* Transforms and quantisation

   A block is 64 values of 8 rows without gaps: samples, or coefficients with the lowest frequency first. Blocks, tables
   and rows may lie at any address; blocks at multiples of 16 are fastest. */

/* Quantisation tables. A raw table holds the 64 steps as a JPEG file does, in zigzag order. The first function scales
   one by a quality from 1 (coarse) over 50 (as it is) to 100 and more (all steps 1); it returns -5 for a quality
   below 1. The others make the tables that the transforms of 8-bit samples take: forward tables for encoding, inverse
   tables for decoding. A step of 0 has no reciprocal and makes the forward table's status 6. */
KRO_API KroStatus KRO_CALL kroiQuantFwdRawTableInit_JPEG_8u(uint8_t *pQuantRawTable, int32_t quality);
KRO_API KroStatus KRO_CALL kroiQuantFwdTableInit_JPEG_8u16u(const uint8_t *pQuantRawTable, uint16_t *pQuantFwdTable);
KRO_API KroStatus KRO_CALL kroiQuantInvTableInit_JPEG_8u16u(const uint8_t *pQuantRawTable, uint16_t *pQuantInvTable);

/* Encoding: samples to quantised coefficients. The LS form reads 8 rows of 8 samples, srcStep bytes apart, and shifts
   them by 128; the others take samples of -255 to 255 that need no shift. */
KRO_API KroStatus KRO_CALL kroiDCTQuantFwd8x8LS_JPEG_8u16s_C1R(const uint8_t *pSrc, int32_t srcStep, int16_t *pDst,
                                                               const uint16_t *pQuantFwdTable);
KRO_API KroStatus KRO_CALL kroiDCTQuantFwd8x8_JPEG_16s_C1(const int16_t *pSrc, int16_t *pDst,
                                                          const uint16_t *pQuantFwdTable);
KRO_API KroStatus KRO_CALL kroiDCTQuantFwd8x8_JPEG_16s_C1I(int16_t *pSrcDst, const uint16_t *pQuantFwdTable);

/* Decoding: quantised coefficients to samples. The LS form adds 128, limits the samples to 0..255 and writes 8 rows of
   8, dstStep bytes apart. */
KRO_API KroStatus KRO_CALL kroiDCTQuantInv8x8LS_JPEG_16s8u_C1R(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep,
                                                               const uint16_t *pQuantInvTable);
KRO_API KroStatus KRO_CALL kroiDCTQuantInv8x8_JPEG_16s_C1(const int16_t *pSrc, int16_t *pDst,
                                                          const uint16_t *pQuantInvTable);
KRO_API KroStatus KRO_CALL kroiDCTQuantInv8x8_JPEG_16s_C1I(int16_t *pSrcDst, const uint16_t *pQuantInvTable);

/* The same for blocks that have only their first coefficient, their first 2x2 or their first 4x4: faster, and whatever
   else the block holds is ignored. The 1x1 form rounds down. */
KRO_API KroStatus KRO_CALL kroiDCTQuantInv8x8LS_1x1_JPEG_16s8u_C1R(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep,
                                                                   const uint16_t *pQuantInvTable);
KRO_API KroStatus KRO_CALL kroiDCTQuantInv8x8LS_2x2_JPEG_16s8u_C1R(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep,
                                                                   const uint16_t *pQuantInvTable);
KRO_API KroStatus KRO_CALL kroiDCTQuantInv8x8LS_4x4_JPEG_16s8u_C1R(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep,
                                                                   const uint16_t *pQuantInvTable);

/* Smaller pictures: a block becomes 4x4 or 2x2 samples, each the mean of those it stands for. */
KRO_API KroStatus KRO_CALL kroiDCTQuantInv8x8To4x4LS_JPEG_16s8u_C1R(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep,
                                                                    const uint16_t *pQuantInvTable);
KRO_API KroStatus KRO_CALL kroiDCTQuantInv8x8To2x2LS_JPEG_16s8u_C1R(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep,
                                                                    const uint16_t *pQuantInvTable);

/* Quantisation alone, and back. */
KRO_API KroStatus KRO_CALL kroiQuantFwd8x8_JPEG_16s_C1I(int16_t *pSrcDst, const uint16_t *pQuantFwdTable);
KRO_API KroStatus KRO_CALL kroiQuantInv8x8_JPEG_16s_C1I(int16_t *pSrcDst, const uint16_t *pQuantInvTable);

/* 12-bit samples, 0 to 4095. The tables are the caller's, 64 numbers in the order of the block: 1 / step for encoding,
   the steps for decoding. Decoded samples are rounded down, except by the variant for processors without SSE2. */
KRO_API KroStatus KRO_CALL kroiDCTQuantFwd8x8LS_JPEG_16u16s_C1R(const uint16_t *pSrc, int32_t srcStep, int16_t *pDst,
                                                                const float *pQuantFwdTable);
KRO_API KroStatus KRO_CALL kroiDCTQuantInv8x8LS_JPEG_16s16u_C1R(const int16_t *pSrc, uint16_t *pDst, int32_t dstStep,
                                                                const float *pQuantInvTable);

/* Moves samples from 0..255 to -128..127 and back, where sums outside 0..255 are clamped.
   Steps are the bytes from one row to the next, at least 1. */
KRO_API KroStatus KRO_CALL kroiSub128_JPEG_8u16s_C1R(const uint8_t *pSrc, int32_t srcStep, int16_t *pDst,
                                                     int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiAdd128_JPEG_16s8u_C1R(const int16_t *pSrc, int32_t srcStep, uint8_t *pDst,
                                                     int32_t dstStep, ImageSize roiSize);

/* Entropy coding, prediction, TIFF rows */

/* Colour conversion and chroma sampling */

#endif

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

/* Colour conversion and chroma sampling

   JPEG's YCbCr: Y, Cb and Cr use the whole range 0..255, grey has Cb = Cr = 128. Planes come in the order Y, Cb, Cr (or
   R, G, B; C, M, Y, K), pixels with their first channel first. "411" is the library's name for one chroma sample for
   each 2x2 pixels, elsewhere 4:2:0; "422" has one for two pixels of a row.

   Steps are the bytes from one row to the next, also for 16-bit pixels; a single step serves all planes. They must be
   positive where nothing else is said. roiSize is in pixels. 16-bit pixels and samples may lie at odd addresses. Planes
   may be converted to planes in place.

   Every sample is within one unit of the exact conversion. Which of the two neighbours it is depends on the processor
   and, in some functions, on the column, so compare pictures with that tolerance. */

/* RGB, BGR and 16-bit pixels to three planes of the same size. In 16-bit pixels the channel named first has the low
   bits; they are widened by zero bits, so that white becomes 248 or 252. */
KRO_API KroStatus KRO_CALL kroiRGBToYCbCr_JPEG_8u_C3P3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *const pDst[3],
                                                        int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiBGRToYCbCr_JPEG_8u_C3P3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *const pDst[3],
                                                        int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiRGBToYCbCr_JPEG_8u_P3R(const uint8_t *const pSrc[3], int32_t srcStep,
                                                      uint8_t *const pDst[3], int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiRGB555ToYCbCr_JPEG_16u8u_C3P3R(const uint16_t *pSrc, int32_t srcStep,
                                                              uint8_t *const pDst[3], int32_t dstStep,
                                                              ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiBGR555ToYCbCr_JPEG_16u8u_C3P3R(const uint16_t *pSrc, int32_t srcStep,
                                                              uint8_t *const pDst[3], int32_t dstStep,
                                                              ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiRGB565ToYCbCr_JPEG_16u8u_C3P3R(const uint16_t *pSrc, int32_t srcStep,
                                                              uint8_t *const pDst[3], int32_t dstStep,
                                                              ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiBGR565ToYCbCr_JPEG_16u8u_C3P3R(const uint16_t *pSrc, int32_t srcStep,
                                                              uint8_t *const pDst[3], int32_t dstStep,
                                                              ImageSize roiSize);

/* Pixels of four bytes, whose last one is ignored. Steps may be negative, for images stored upside down; images one
   pixel wide are refused with kroStatusBadSize. */
KRO_API KroStatus KRO_CALL kroiRGBToYCbCr_JPEG_8u_C4P3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *const pDst[3],
                                                        int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiBGRToYCbCr_JPEG_8u_C4P3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *const pDst[3],
                                                        int32_t dstStep, ImageSize roiSize);

/* Pixels of three or four bytes to planes with less chroma, that of the mean colour: Cb and Cr are half as wide and, in
   411, half as high. An odd last column and, in 411, an odd last row is left out, and the result is kroStatusOddSize:
   pad such images by repeating their last pixels. Steps may be negative; one pixel's width is refused. */
KRO_API KroStatus KRO_CALL kroiRGBToYCbCr411_JPEG_8u_C3P3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *const pDst[3],
                                                           const int32_t dstStep[3], ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiBGRToYCbCr411_JPEG_8u_C3P3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *const pDst[3],
                                                           const int32_t dstStep[3], ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiRGBToYCbCr411_JPEG_8u_C4P3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *const pDst[3],
                                                           const int32_t dstStep[3], ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiBGRToYCbCr411_JPEG_8u_C4P3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *const pDst[3],
                                                           const int32_t dstStep[3], ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiRGBToYCbCr422_JPEG_8u_C3P3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *const pDst[3],
                                                           const int32_t dstStep[3], ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiBGRToYCbCr422_JPEG_8u_C3P3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *const pDst[3],
                                                           const int32_t dstStep[3], ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiRGBToYCbCr422_JPEG_8u_C4P3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *const pDst[3],
                                                           const int32_t dstStep[3], ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiBGRToYCbCr422_JPEG_8u_C4P3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *const pDst[3],
                                                           const int32_t dstStep[3], ImageSize roiSize);

/* Only Y. */
KRO_API KroStatus KRO_CALL kroiRGBToY_JPEG_8u_C3C1R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst,
                                                    int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiBGRToY_JPEG_8u_C3C1R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst,
                                                    int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiRGBToY_JPEG_8u_P3C1R(const uint8_t *const pSrc[3], int32_t srcStep, uint8_t *pDst,
                                                    int32_t dstStep, ImageSize roiSize);

/* CMYK to YCCK and back: 255 - C, 255 - M and 255 - Y are converted as R, G and B, K is copied. */
KRO_API KroStatus KRO_CALL kroiCMYKToYCCK_JPEG_8u_C4P4R(const uint8_t *pSrc, int32_t srcStep, uint8_t *const pDst[4],
                                                        int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiCMYKToYCCK_JPEG_8u_P4R(const uint8_t *const pSrc[4], int32_t srcStep,
                                                      uint8_t *const pDst[4], int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiYCCKToCMYK_JPEG_8u_P4C4R(const uint8_t *const pSrc[4], int32_t srcStep, uint8_t *pDst,
                                                        int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiYCCKToCMYK_JPEG_8u_P4R(const uint8_t *const pSrc[4], int32_t srcStep,
                                                      uint8_t *const pDst[4], int32_t dstStep, ImageSize roiSize);

/* Three planes of the same size to RGB, BGR and 16-bit pixels, which keep the top bits of each channel. */
KRO_API KroStatus KRO_CALL kroiYCbCrToRGB_JPEG_8u_P3C3R(const uint8_t *const pSrc[3], int32_t srcStep, uint8_t *pDst,
                                                        int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiYCbCrToBGR_JPEG_8u_P3C3R(const uint8_t *const pSrc[3], int32_t srcStep, uint8_t *pDst,
                                                        int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiYCbCrToRGB_JPEG_8u_P3R(const uint8_t *const pSrc[3], int32_t srcStep,
                                                      uint8_t *const pDst[3], int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiYCbCrToRGB555_JPEG_8u16u_P3C3R(const uint8_t *const pSrc[3], int32_t srcStep,
                                                              uint16_t *pDst, int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiYCbCrToBGR555_JPEG_8u16u_P3C3R(const uint8_t *const pSrc[3], int32_t srcStep,
                                                              uint16_t *pDst, int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiYCbCrToRGB565_JPEG_8u16u_P3C3R(const uint8_t *const pSrc[3], int32_t srcStep,
                                                              uint16_t *pDst, int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiYCbCrToBGR565_JPEG_8u16u_P3C3R(const uint8_t *const pSrc[3], int32_t srcStep,
                                                              uint16_t *pDst, int32_t dstStep, ImageSize roiSize);

/* To pixels of four bytes, the last one being alpha. Steps may be negative; images one pixel wide are refused with
   kroStatusBadSize. */
KRO_API KroStatus KRO_CALL kroiYCbCrToRGB_JPEG_8u_P3C4R(const uint8_t *const pSrc[3], int32_t srcStep, uint8_t *pDst,
                                                        int32_t dstStep, ImageSize roiSize, uint8_t alpha);
KRO_API KroStatus KRO_CALL kroiYCbCrToBGR_JPEG_8u_P3C4R(const uint8_t *const pSrc[3], int32_t srcStep, uint8_t *pDst,
                                                        int32_t dstStep, ImageSize roiSize, uint8_t alpha);

/* From planes with less chroma, whose samples are repeated; SampleUp, below, makes smoother ones first. An odd last
   column and, in 411, an odd last row is left out, and the result is kroStatusOddSize. Steps may be negative; one
   pixel's width is refused. */
KRO_API KroStatus KRO_CALL kroiYCbCr411ToRGB_JPEG_8u_P3C3R(const uint8_t *const pSrc[3], const int32_t srcStep[3],
                                                           uint8_t *pDst, int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiYCbCr411ToBGR_JPEG_8u_P3C3R(const uint8_t *const pSrc[3], const int32_t srcStep[3],
                                                           uint8_t *pDst, int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiYCbCr422ToRGB_JPEG_8u_P3C3R(const uint8_t *const pSrc[3], const int32_t srcStep[3],
                                                           uint8_t *pDst, int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiYCbCr422ToBGR_JPEG_8u_P3C3R(const uint8_t *const pSrc[3], const int32_t srcStep[3],
                                                           uint8_t *pDst, int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiYCbCr411ToRGB_JPEG_8u_P3C4R(const uint8_t *const pSrc[3], const int32_t srcStep[3],
                                                           uint8_t *pDst, int32_t dstStep, ImageSize roiSize,
                                                           uint8_t alpha);
KRO_API KroStatus KRO_CALL kroiYCbCr411ToBGR_JPEG_8u_P3C4R(const uint8_t *const pSrc[3], const int32_t srcStep[3],
                                                           uint8_t *pDst, int32_t dstStep, ImageSize roiSize,
                                                           uint8_t alpha);
KRO_API KroStatus KRO_CALL kroiYCbCr422ToRGB_JPEG_8u_P3C4R(const uint8_t *const pSrc[3], const int32_t srcStep[3],
                                                           uint8_t *pDst, int32_t dstStep, ImageSize roiSize,
                                                           uint8_t alpha);
KRO_API KroStatus KRO_CALL kroiYCbCr422ToBGR_JPEG_8u_P3C4R(const uint8_t *const pSrc[3], const int32_t srcStep[3],
                                                           uint8_t *pDst, int32_t dstStep, ImageSize roiSize,
                                                           uint8_t alpha);

/* From rows of Y Cb Y Cr. At least 2x2 pixels; steps may be negative. The last pixel of an odd width has its own Cb and
   takes Cr from the pair before. */
KRO_API KroStatus KRO_CALL kroiYCbCr422ToRGB_JPEG_8u_C2C3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst,
                                                           int32_t dstStep, ImageSize roiSize);

/* Halves the width (H2V1), or width and height (H2V2), of a plane. dstSize alone decides how much is done: the source
   must have twice as many samples each way, so pad odd sizes. */
KRO_API KroStatus KRO_CALL kroiSampleDownH2V1_JPEG_8u_C1R(const uint8_t *pSrc, int32_t srcStep, ImageSize srcSize,
                                                          uint8_t *pDst, int32_t dstStep, ImageSize dstSize);
KRO_API KroStatus KRO_CALL kroiSampleDownH2V2_JPEG_8u_C1R(const uint8_t *pSrc, int32_t srcStep, ImageSize srcSize,
                                                          uint8_t *pDst, int32_t dstStep, ImageSize dstSize);

/* Doubles the width, or width and height, of a plane by interpolation. dstSize alone decides how much is done. The
   source must have one more sample to the left and to the right of each row and, for H2V2, one more row above and
   below: neighbours in a larger image, or copies of the outermost samples. */
KRO_API KroStatus KRO_CALL kroiSampleUpH2V1_JPEG_8u_C1R(const uint8_t *pSrc, int32_t srcStep, ImageSize srcSize,
                                                        uint8_t *pDst, int32_t dstStep, ImageSize dstSize);
KRO_API KroStatus KRO_CALL kroiSampleUpH2V2_JPEG_8u_C1R(const uint8_t *pSrc, int32_t srcStep, ImageSize srcSize,
                                                        uint8_t *pDst, int32_t dstStep, ImageSize dstSize);

/* The same for single rows of srcLen samples, without samples around them. Down: writes srcLen / 2 samples, and leaves
   out an odd last one; H2V1 then returns kroStatusOddLength. Up: writes 2 * srcLen samples; of the two rows, pSrc1 is
   the one nearer to the result. */
KRO_API KroStatus KRO_CALL kroiSampleDownRowH2V1_Box_JPEG_8u_C1(const uint8_t *pSrc, int32_t srcLen, uint8_t *pDst);
KRO_API KroStatus KRO_CALL kroiSampleUpRowH2V1_Triangle_JPEG_8u_C1(const uint8_t *pSrc, int32_t srcLen, uint8_t *pDst);
KRO_API KroStatus KRO_CALL kroiSampleDownRowH2V2_Box_JPEG_8u_C1(const uint8_t *pSrc1, const uint8_t *pSrc2,
                                                                int32_t srcLen, uint8_t *pDst);
KRO_API KroStatus KRO_CALL kroiSampleUpRowH2V2_Triangle_JPEG_8u_C1(const uint8_t *pSrc1, const uint8_t *pSrc2,
                                                                   int32_t srcLen, uint8_t *pDst);

/* Minimum coded units: one call converts the pixels of one unit, of 8x8 (444), 16x8 (422) or 16x16 (411) pixels, to
   blocks of 8x8 samples for the forward DCT, or decoded blocks to pixels. Y (and K) have 1, 2 or 4 blocks back to back,
   from left to right and top to bottom, Cb and Cr one each. Samples are centred on 0: -128..127, in chroma also 128. On
   the way back they may be anything; results are clamped. A whole unit is always read or written: pad images to whole
   units.

   Align the blocks to 16 bytes. Where they aren't, several of these functions round down instead of to nearest, which
   costs up to 5 dB at high qualities. */
KRO_API KroStatus KRO_CALL kroiRGBToYCbCr444LS_MCU_8u16s_C3P3R(const uint8_t *pSrc, int32_t srcStep,
                                                               int16_t *const pDst[3]);
KRO_API KroStatus KRO_CALL kroiRGBToYCbCr422LS_MCU_8u16s_C3P3R(const uint8_t *pSrc, int32_t srcStep,
                                                               int16_t *const pDst[3]);
KRO_API KroStatus KRO_CALL kroiRGBToYCbCr411LS_MCU_8u16s_C3P3R(const uint8_t *pSrc, int32_t srcStep,
                                                               int16_t *const pDst[3]);
KRO_API KroStatus KRO_CALL kroiBGRToYCbCr444LS_MCU_8u16s_C3P3R(const uint8_t *pSrc, int32_t srcStep,
                                                               int16_t *const pDst[3]);
KRO_API KroStatus KRO_CALL kroiBGRToYCbCr422LS_MCU_8u16s_C3P3R(const uint8_t *pSrc, int32_t srcStep,
                                                               int16_t *const pDst[3]);
KRO_API KroStatus KRO_CALL kroiBGRToYCbCr411LS_MCU_8u16s_C3P3R(const uint8_t *pSrc, int32_t srcStep,
                                                               int16_t *const pDst[3]);
KRO_API KroStatus KRO_CALL kroiBGR555ToYCbCr444LS_MCU_16u16s_C3P3R(const uint16_t *pSrc, int32_t srcStep,
                                                                   int16_t *const pDst[3]);
KRO_API KroStatus KRO_CALL kroiBGR555ToYCbCr422LS_MCU_16u16s_C3P3R(const uint16_t *pSrc, int32_t srcStep,
                                                                   int16_t *const pDst[3]);
KRO_API KroStatus KRO_CALL kroiBGR555ToYCbCr411LS_MCU_16u16s_C3P3R(const uint16_t *pSrc, int32_t srcStep,
                                                                   int16_t *const pDst[3]);
KRO_API KroStatus KRO_CALL kroiBGR565ToYCbCr444LS_MCU_16u16s_C3P3R(const uint16_t *pSrc, int32_t srcStep,
                                                                   int16_t *const pDst[3]);
KRO_API KroStatus KRO_CALL kroiBGR565ToYCbCr422LS_MCU_16u16s_C3P3R(const uint16_t *pSrc, int32_t srcStep,
                                                                   int16_t *const pDst[3]);
KRO_API KroStatus KRO_CALL kroiBGR565ToYCbCr411LS_MCU_16u16s_C3P3R(const uint16_t *pSrc, int32_t srcStep,
                                                                   int16_t *const pDst[3]);
KRO_API KroStatus KRO_CALL kroiCMYKToYCCK444LS_MCU_8u16s_C4P4R(const uint8_t *pSrc, int32_t srcStep,
                                                               int16_t *const pDst[4]);
KRO_API KroStatus KRO_CALL kroiCMYKToYCCK422LS_MCU_8u16s_C4P4R(const uint8_t *pSrc, int32_t srcStep,
                                                               int16_t *const pDst[4]);
KRO_API KroStatus KRO_CALL kroiCMYKToYCCK411LS_MCU_8u16s_C4P4R(const uint8_t *pSrc, int32_t srcStep,
                                                               int16_t *const pDst[4]);

KRO_API KroStatus KRO_CALL kroiYCbCr444ToRGBLS_MCU_16s8u_P3C3R(const int16_t *const pSrc[3], uint8_t *pDst,
                                                               int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiYCbCr422ToRGBLS_MCU_16s8u_P3C3R(const int16_t *const pSrc[3], uint8_t *pDst,
                                                               int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiYCbCr411ToRGBLS_MCU_16s8u_P3C3R(const int16_t *const pSrc[3], uint8_t *pDst,
                                                               int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiYCbCr444ToBGRLS_MCU_16s8u_P3C3R(const int16_t *const pSrc[3], uint8_t *pDst,
                                                               int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiYCbCr422ToBGRLS_MCU_16s8u_P3C3R(const int16_t *const pSrc[3], uint8_t *pDst,
                                                               int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiYCbCr411ToBGRLS_MCU_16s8u_P3C3R(const int16_t *const pSrc[3], uint8_t *pDst,
                                                               int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiYCbCr444ToBGR555LS_MCU_16s16u_P3C3R(const int16_t *const pSrc[3], uint16_t *pDst,
                                                                   int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiYCbCr422ToBGR555LS_MCU_16s16u_P3C3R(const int16_t *const pSrc[3], uint16_t *pDst,
                                                                   int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiYCbCr411ToBGR555LS_MCU_16s16u_P3C3R(const int16_t *const pSrc[3], uint16_t *pDst,
                                                                   int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiYCbCr444ToBGR565LS_MCU_16s16u_P3C3R(const int16_t *const pSrc[3], uint16_t *pDst,
                                                                   int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiYCbCr422ToBGR565LS_MCU_16s16u_P3C3R(const int16_t *const pSrc[3], uint16_t *pDst,
                                                                   int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiYCbCr411ToBGR565LS_MCU_16s16u_P3C3R(const int16_t *const pSrc[3], uint16_t *pDst,
                                                                   int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiYCCK444ToCMYKLS_MCU_16s8u_P4C4R(const int16_t *const pSrc[4], uint8_t *pDst,
                                                               int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiYCCK422ToCMYKLS_MCU_16s8u_P4C4R(const int16_t *const pSrc[4], uint8_t *pDst,
                                                               int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiYCCK411ToCMYKLS_MCU_16s8u_P4C4R(const int16_t *const pSrc[4], uint8_t *pDst,
                                                               int32_t dstStep);

/* Units whose pixels are YCbCr already, three bytes each: down averages chroma, rounding down, up repeats it. */
KRO_API KroStatus KRO_CALL kroiSampleDown444LS_MCU_8u16s_C3P3R(const uint8_t *pSrc, int32_t srcStep,
                                                               int16_t *const pDst[3]);
KRO_API KroStatus KRO_CALL kroiSampleDown422LS_MCU_8u16s_C3P3R(const uint8_t *pSrc, int32_t srcStep,
                                                               int16_t *const pDst[3]);
KRO_API KroStatus KRO_CALL kroiSampleDown411LS_MCU_8u16s_C3P3R(const uint8_t *pSrc, int32_t srcStep,
                                                               int16_t *const pDst[3]);
KRO_API KroStatus KRO_CALL kroiSampleUp444LS_MCU_16s8u_P3C3R(const int16_t *const pSrc[3], uint8_t *pDst,
                                                             int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiSampleUp422LS_MCU_16s8u_P3C3R(const int16_t *const pSrc[3], uint8_t *pDst,
                                                             int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiSampleUp411LS_MCU_16s8u_P3C3R(const int16_t *const pSrc[3], uint8_t *pDst,
                                                             int32_t dstStep);

/* Units of 16x8 pixels in rows of Y Cb Y Cr. */
KRO_API KroStatus KRO_CALL kroiSplit422LS_MCU_8u16s_C2P3R(const uint8_t *pSrc, int32_t srcStep, int16_t *const pDst[3]);
KRO_API KroStatus KRO_CALL kroiJoin422LS_MCU_16s8u_P3C2R(const int16_t *const pSrc[3], uint8_t *pDst, int32_t dstStep);

#endif

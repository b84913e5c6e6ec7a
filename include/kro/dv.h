/* DV and DV100: decoding of segments, transforms, pixel layouts. */
#ifndef KRO_DV_H
#define KRO_DV_H

#include "kro/types.h"

/* A video segment is 400 bytes: five macroblocks of 80, in which DV has six blocks of 8x8 coefficients and DV100 eight.
   Decoding goes through the functions in the order below; dequantising the blocks of DV is the caller's own work, as is
   the 8x8 inverse transform (kroiDCTQuantInv8x8_JPEG_16s_C1I with a table of ones).

   All functions but the first return 0, or -8 for a null pointer. Macroblocks before a null in a list are written. */

/* The segment's codes, for processors without SSE2, where the segment decoders take them from the caller. On others the
   tables are built in, and callers may pass null for both. Each list starts with the number of bits that its codes are
   looked up by (9 for the decoders) and two words without meaning; then follow, for every length from 1 up to that
   number, a count and that many triples of code, run and amplitude. The sign is the last bit of a code: 000 has run 0
   and amplitude 1, 001 amplitude -1. The end of a block, 0110, has run 63 and amplitude 0. The second list holds the
   codes of 10 to 13 bits, which start with 1111, without these four bits. -9: no memory, or codes longer than 16 bits.
   */
typedef struct DVHuffmanTable DVHuffmanTable;
KRO_API KroStatus KRO_CALL kroiInitAllocHuffmanTable_DV_32u(const int32_t *pCodes, const int32_t *pCodesAfter1111,
                                                            DVHuffmanTable **ppTable);
KRO_API KroStatus KRO_CALL kroiFreeHuffmanTable_DV_32u(DVHuffmanTable *pTable);

/* Decodes a segment.
     pScanTables  128 numbers: where each coefficient goes, in 8-8 and in 2-4-8 blocks
     pCoefs       30 blocks (DV100: 40) of 64, which the caller has cleared:
                  128 times the first coefficient, 64 times the others
     pBlockInfo   a word a block: bit 0 set if the block ended as it should,
                  bits 4 and 5 its class, bit 6 set for 2-4-8 blocks,
                  bits 8 to 15 the place of its last coefficient in the scan,
                  bits 16 to 19 its quantiser

   DV100 has no 2-4-8 blocks. There bit 6 of a macroblock's first block is set where the macroblock's two areas are its
   even and its odd rows; in the other blocks it says nothing.

   Damaged segments give wrong coefficients and blocks without bit 0, never an error. */
KRO_API KroStatus KRO_CALL kroiHuffmanDecodeSegment_DV_8u16s(const uint8_t *pSegment, const uint32_t *pScanTables,
                                                             const DVHuffmanTable *pTable, int16_t *pCoefs,
                                                             uint32_t *pBlockInfo);
KRO_API KroStatus KRO_CALL kroiHuffmanDecodeSegment_DV100_8u16s(const uint8_t *pSegment, const uint32_t *pScanTables,
                                                                const DVHuffmanTable *pTable, int16_t *pCoefs,
                                                                uint32_t *pBlockInfo);

/* Dequantises a decoded block of DV100: the first coefficient is only divided by 32, each other one is divided by 64,
   multiplied by the step and its weight, and divided by 32. All divisions round down. */
KRO_API KroStatus KRO_CALL kroiQuantWeightBlockInv_DV100_16s_C1I(int16_t *pSrcDst, const int16_t *pWeights,
                                                                 int32_t quantStep);

/* The number of zeros in a block. */
KRO_API KroStatus KRO_CALL kroiCountZeros8x8_16s_C1(const int16_t *pSrc, uint32_t *pCount);

/* The 2-4-8 transform of interlaced blocks, whose samples are -256 to 255, and its inverse, for the coefficients of
   8-bit samples. */
KRO_API KroStatus KRO_CALL kroiDCT2x4x8Frw_16s_C1I(int16_t *pSrcDst);
KRO_API KroStatus KRO_CALL kroiDCT2x4x8Inv_16s_C1I(int16_t *pSrcDst);

/* Macroblocks of samples around 0 to packed pixels, Y Cb Y Cr, each macroblock to its own place in the picture. The
   step is the bytes from one row to the next and may be negative. Blocks stand in the order of the segment decoders:
   four of Y, then Cr and Cb, for DV100 two of each.

     411        32x8 pixels each; a null source ends the list.
                Macroblocks at the right edge are 16x16 and go through Edge.
     420        16x16 pixels each, for interlaced pictures
     422        16x8 pixels each; of the four blocks of Y it reads the first and the third
     10Halves   ten areas of 16x8, two a macroblock. The second lies below the first; in the last 8 of 1080 rows, to its
                right. Where they are the even and the odd rows, it begins one row below the first, and the step is
                twice the picture's. A segment with both kinds takes two calls, each with spare memory for 8 rows of its
                step in place of the areas of the other kind. */
KRO_API KroStatus KRO_CALL kroiYCrCb411ToYCbCr422_5MBDV_16s8u_P3C2R(const int16_t *const pSrc[5],
                                                                    uint8_t *const pDst[5], int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiYCrCb411ToYCbCr422_EdgeDV_16s8u_P3C2R(const int16_t *pSrc, uint8_t *pDst,
                                                                     int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiYCrCb420ToYCbCr422_5MBDV_16s8u_P3C2R(const int16_t *const pSrc[5],
                                                                    uint8_t *const pDst[5], int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiYCrCb422ToYCbCr422_5MBDV_16s8u_P3C2R(const int16_t *const pSrc[5],
                                                                    uint8_t *const pDst[5], int32_t dstStep);
KRO_API KroStatus KRO_CALL kroiYCrCb422ToYCbCr422_10HalvesMB16x8_DV100_16s8u_P3C2R(const int16_t *pSrc,
                                                                                   uint8_t *const pDst[10],
                                                                                   int32_t dstStep);

#endif

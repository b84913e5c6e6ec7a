/* JPEG 2000: wavelets, code-blocks, component transforms. */
#ifndef KRO_JPEG2000_H
#define KRO_JPEG2000_H

#include "kro/types.h"

/* Wavelets

   One level of the reversible 5/3 (B53) or the irreversible 9/7 (D97) wavelet. The forward functions split samples into
   a low and a high band, the inverse ones join them. Low samples belong to the even positions of the picture's grid,
   high samples to the odd ones. Steps are bytes from row to row, at least 1; samples may lie at any address.

   What a sample type can take:
   - 5/3: every value comes back, except that lines of a single sample at an odd position are doubled and lose what
     leaves the type. Coefficients that other programs shall read must fit the type. 16 bits hold those of samples of
     14 bits for one level, of 13 bits for up to five, and of 12 bits for any number; after the RCT one bit less.
   - 9/7, 16 bits: samples of up to 11 bits, or 12 through the functions for whole tiles; deeper ones go through 32
     bits.
   - 9/7, 32 bits: up to 27 bits. Each level adds errors of up to 1/10,000 of the largest samples through Row and
     ColLift, whose factors are in 1/65536, and 1/200,000 through the functions for whole tiles. These drop the fraction
     of every coefficient, level by level: scale samples by 16 or more before the first and back after the last.
   - 9/7 coefficients depend on the processor in their last bits.

   kroStatusNullPointer: a pointer is null. kroStatusBadStep: a step is below 1. kroStatusBadSize: a width or a height
   is below 1. Then nothing is written. */

/* Whether a line starts at an even position, with a low sample, or at an odd one. Any other value counts as 1. */
typedef int32_t WaveletPhase;
enum { kroWTLowFirst = 0, kroWTHighFirst = 1 };

/* Splits a region along its rows (Row) or down its columns (Col). bandSize is the size of each band: the region is
   twice as wide or twice as high. Destinations must not overlap each other or the source.

   The functions also read samples next to the region, which must be there and hold what the wavelet shall continue
   with, usually the samples inside, mirrored at the first and the last one. For a line of n samples that starts at
   x[0]:

             kroWTLowFirst         kroWTHighFirst
     5/3     x[-2] to x[n]         x[-1] to x[n + 1]
     9/7     x[-4] to x[n + 2]     x[-3] to x[n + 3]

   For a line of odd length, take one mirrored sample more and drop the last coefficient. A line of one sample needs no
   call: it stays as it is at an even position and is doubled at an odd one. The 9/7 on integers has no Col form: use
   ColLift. */
KRO_API KroStatus KRO_CALL kroiWTFwdRow_B53_JPEG2K_16s_C1R(const int16_t *pSrc, int32_t srcStep, int16_t *pDstLow,
                                                           int32_t dstLowStep, int16_t *pDstHigh, int32_t dstHighStep,
                                                           ImageSize bandSize, WaveletPhase phase);
KRO_API KroStatus KRO_CALL kroiWTFwdRow_B53_JPEG2K_32s_C1R(const int32_t *pSrc, int32_t srcStep, int32_t *pDstLow,
                                                           int32_t dstLowStep, int32_t *pDstHigh, int32_t dstHighStep,
                                                           ImageSize bandSize, WaveletPhase phase);
KRO_API KroStatus KRO_CALL kroiWTFwdRow_D97_JPEG2K_16s_C1R(const int16_t *pSrc, int32_t srcStep, int16_t *pDstLow,
                                                           int32_t dstLowStep, int16_t *pDstHigh, int32_t dstHighStep,
                                                           ImageSize bandSize, WaveletPhase phase);
KRO_API KroStatus KRO_CALL kroiWTFwdRow_D97_JPEG2K_32s_C1R(const int32_t *pSrc, int32_t srcStep, int32_t *pDstLow,
                                                           int32_t dstLowStep, int32_t *pDstHigh, int32_t dstHighStep,
                                                           ImageSize bandSize, WaveletPhase phase);
KRO_API KroStatus KRO_CALL kroiWTFwdRow_D97_JPEG2K_32f_C1R(const float *pSrc, int32_t srcStep, float *pDstLow,
                                                           int32_t dstLowStep, float *pDstHigh, int32_t dstHighStep,
                                                           ImageSize bandSize, WaveletPhase phase);
KRO_API KroStatus KRO_CALL kroiWTFwdCol_B53_JPEG2K_16s_C1R(const int16_t *pSrc, int32_t srcStep, int16_t *pDstLow,
                                                           int32_t dstLowStep, int16_t *pDstHigh, int32_t dstHighStep,
                                                           ImageSize bandSize, WaveletPhase phase);
KRO_API KroStatus KRO_CALL kroiWTFwdCol_B53_JPEG2K_32s_C1R(const int32_t *pSrc, int32_t srcStep, int32_t *pDstLow,
                                                           int32_t dstLowStep, int32_t *pDstHigh, int32_t dstHighStep,
                                                           ImageSize bandSize, WaveletPhase phase);
KRO_API KroStatus KRO_CALL kroiWTFwdCol_D97_JPEG2K_32f_C1R(const float *pSrc, int32_t srcStep, float *pDstLow,
                                                           int32_t dstLowStep, float *pDstHigh, int32_t dstHighStep,
                                                           ImageSize bandSize, WaveletPhase phase);

/* Joins two bands of bandSize to a region twice as wide (Row) or twice as high (Col). The samples read next to bands of
   n samples a line, low[0] to low[n - 1] and high[0] to high[n - 1], are

             kroWTLowFirst                                  kroWTHighFirst
     5/3     low[n], high[-1], high[n]                      low[-1], high[-1], high[n]
     9/7     low[-1], low[n], low[n + 1],                   low[-2], low[-1], low[n],
             high[-2], high[-1], high[n], high[n + 1]       high[-2], high[-1], high[n], high[n + 1]

   These continue the joined line, in which the bands take turns, usually by its mirrored samples. The destination must
   not overlap the bands, but the 5/3 Col form also works in place: bands whose rows take turns in the destination. */
KRO_API KroStatus KRO_CALL kroiWTInvRow_B53_JPEG2K_16s_C1R(const int16_t *pSrcLow, int32_t srcLowStep,
                                                           const int16_t *pSrcHigh, int32_t srcHighStep,
                                                           ImageSize bandSize, int16_t *pDst, int32_t dstStep,
                                                           WaveletPhase phase);
KRO_API KroStatus KRO_CALL kroiWTInvRow_B53_JPEG2K_32s_C1R(const int32_t *pSrcLow, int32_t srcLowStep,
                                                           const int32_t *pSrcHigh, int32_t srcHighStep,
                                                           ImageSize bandSize, int32_t *pDst, int32_t dstStep,
                                                           WaveletPhase phase);
KRO_API KroStatus KRO_CALL kroiWTInvRow_D97_JPEG2K_16s_C1R(const int16_t *pSrcLow, int32_t srcLowStep,
                                                           const int16_t *pSrcHigh, int32_t srcHighStep,
                                                           ImageSize bandSize, int16_t *pDst, int32_t dstStep,
                                                           WaveletPhase phase);
KRO_API KroStatus KRO_CALL kroiWTInvRow_D97_JPEG2K_32s_C1R(const int32_t *pSrcLow, int32_t srcLowStep,
                                                           const int32_t *pSrcHigh, int32_t srcHighStep,
                                                           ImageSize bandSize, int32_t *pDst, int32_t dstStep,
                                                           WaveletPhase phase);
KRO_API KroStatus KRO_CALL kroiWTInvRow_D97_JPEG2K_32f_C1R(const float *pSrcLow, int32_t srcLowStep,
                                                           const float *pSrcHigh, int32_t srcHighStep,
                                                           ImageSize bandSize, float *pDst, int32_t dstStep,
                                                           WaveletPhase phase);
KRO_API KroStatus KRO_CALL kroiWTInvCol_B53_JPEG2K_16s_C1R(const int16_t *pSrcLow, int32_t srcLowStep,
                                                           const int16_t *pSrcHigh, int32_t srcHighStep,
                                                           ImageSize bandSize, int16_t *pDst, int32_t dstStep,
                                                           WaveletPhase phase);
KRO_API KroStatus KRO_CALL kroiWTInvCol_B53_JPEG2K_32s_C1R(const int32_t *pSrcLow, int32_t srcLowStep,
                                                           const int32_t *pSrcHigh, int32_t srcHighStep,
                                                           ImageSize bandSize, int32_t *pDst, int32_t dstStep,
                                                           WaveletPhase phase);
KRO_API KroStatus KRO_CALL kroiWTInvCol_D97_JPEG2K_32f_C1R(const float *pSrcLow, int32_t srcLowStep,
                                                           const float *pSrcHigh, int32_t srcHighStep,
                                                           ImageSize bandSize, float *pDst, int32_t dstStep,
                                                           WaveletPhase phase);

/* Down the columns one pair of rows at a time, for callers that don't keep a whole region. All rows have `width`
   samples and lie apart. Beyond the first and the last row, give the mirrored ones; begin a call early and drop what it
   writes.

   Forward 5/3: takes the source rows 2n, 2n + 1 and 2n + 2 and the high row 2n - 1 of the call before; writes the low
   row 2n and the high row 2n + 1.

   Inverse 5/3: takes the low row 2n, the high rows 2n - 1 and 2n + 1 and the even row 2n - 2 of the call before; writes
   the rows 2n - 1 (pDstOdd) and 2n (pDstEven). */
KRO_API KroStatus KRO_CALL kroiWTFwdColLift_B53_JPEG2K_16s_C1(const int16_t *pSrcRow0, const int16_t *pSrcRow1,
                                                              const int16_t *pSrcRow2, int16_t *pLowRow,
                                                              const int16_t *pPrevHighRow, int16_t *pHighRow,
                                                              int32_t width);
KRO_API KroStatus KRO_CALL kroiWTFwdColLift_B53_JPEG2K_32s_C1(const int32_t *pSrcRow0, const int32_t *pSrcRow1,
                                                              const int32_t *pSrcRow2, int32_t *pLowRow,
                                                              const int32_t *pPrevHighRow, int32_t *pHighRow,
                                                              int32_t width);
KRO_API KroStatus KRO_CALL kroiWTInvColLift_B53_JPEG2K_16s_C1(const int16_t *pSrcLow, const int16_t *pSrcHigh0,
                                                              const int16_t *pSrcHigh1, const int16_t *pEvenPrev,
                                                              int16_t *pDstOdd, int16_t *pDstEven, int32_t width);
KRO_API KroStatus KRO_CALL kroiWTInvColLift_B53_JPEG2K_32s_C1(const int32_t *pSrcLow, const int32_t *pSrcHigh0,
                                                              const int32_t *pSrcHigh1, const int32_t *pEvenPrev,
                                                              int32_t *pDstOdd, int32_t *pDstEven, int32_t width);

/* The 9/7 needs rows for what is under way.

   Forward: takes the source rows 2n, 2n + 1 and 2n + 2. Finishes the low row 2n - 2 in pLowRow and the high row 2n - 3
   in pHighRow, moves pMidHighRow on and starts pNextLowRow and pNextHighRow. For the next call pNextLowRow becomes
   pLowRow, pMidHighRow becomes pHighRow, and pNextHighRow becomes pMidHighRow.

   Inverse: takes the low row 2n and the high rows 2n - 1 and 2n + 1. Finishes the rows 2n - 3 in pOddPending, for which
   it reads row 2n - 4 in pEvenPrev, and 2n - 2 in pEvenPending; starts pOddNext and pEvenNext. For the next call
   pEvenPending becomes pEvenPrev, pOddNext becomes pOddPending, and pEvenNext becomes pEvenPending.

   Begin two calls early, with mirrored source rows and any numbers in the rows under way, and drop what these calls
   finish. At the bottom go on with mirrored rows until the last row is finished. To work in place, copy the rows to
   mirror first; then pNextLowRow may be pSrcRow0 and pNextHighRow pSrcRow1, or pOddNext pSrcHigh0 and pEvenNext
   pSrcLow. */
KRO_API KroStatus KRO_CALL kroiWTFwdColLift_D97_JPEG2K_16s_C1(const int16_t *pSrcRow0, const int16_t *pSrcRow1,
                                                              const int16_t *pSrcRow2, int16_t *pLowRow,
                                                              int16_t *pNextLowRow, int16_t *pHighRow,
                                                              int16_t *pMidHighRow, int16_t *pNextHighRow,
                                                              int32_t width);
KRO_API KroStatus KRO_CALL kroiWTFwdColLift_D97_JPEG2K_32s_C1(const int32_t *pSrcRow0, const int32_t *pSrcRow1,
                                                              const int32_t *pSrcRow2, int32_t *pLowRow,
                                                              int32_t *pNextLowRow, int32_t *pHighRow,
                                                              int32_t *pMidHighRow, int32_t *pNextHighRow,
                                                              int32_t width);
KRO_API KroStatus KRO_CALL kroiWTFwdColLift_D97_JPEG2K_32f_C1(const float *pSrcRow0, const float *pSrcRow1,
                                                              const float *pSrcRow2, float *pLowRow, float *pNextLowRow,
                                                              float *pHighRow, float *pMidHighRow, float *pNextHighRow,
                                                              int32_t width);
KRO_API KroStatus KRO_CALL kroiWTInvColLift_D97_JPEG2K_16s_C1(const int16_t *pSrcLow, const int16_t *pSrcHigh0,
                                                              const int16_t *pSrcHigh1, const int16_t *pEvenPrev,
                                                              int16_t *pOddPending, int16_t *pEvenPending,
                                                              int16_t *pOddNext, int16_t *pEvenNext, int32_t width);
KRO_API KroStatus KRO_CALL kroiWTInvColLift_D97_JPEG2K_32s_C1(const int32_t *pSrcLow, const int32_t *pSrcHigh0,
                                                              const int32_t *pSrcHigh1, const int32_t *pEvenPrev,
                                                              int32_t *pOddPending, int32_t *pEvenPending,
                                                              int32_t *pOddNext, int32_t *pEvenNext, int32_t width);
KRO_API KroStatus KRO_CALL kroiWTInvColLift_D97_JPEG2K_32f_C1(const float *pSrcLow, const float *pSrcHigh0,
                                                              const float *pSrcHigh1, const float *pEvenPrev,
                                                              float *pOddPending, float *pEvenPending, float *pOddNext,
                                                              float *pEvenNext, int32_t width);

/* Whole tiles. pTileRect is the tile's place and size on the grid of the level at hand; only whether x and y are odd
   matters of the place. The functions mirror the borders themselves, and handle tiles of any size from one sample up.

   They need a work buffer of as many bytes as these functions report, the C1IR ones for transforms in place, the C1R
   ones for those with bands apart. That may be 0 for the smallest tiles, but the buffer's pointer must not be null. A
   size beyond 2^31 - 1 gives -6. */
KRO_API KroStatus KRO_CALL kroiWTGetBufSize_B53_JPEG2K_16s_C1IR(const ImageRect *pTileRect, int32_t *pSize);
KRO_API KroStatus KRO_CALL kroiWTGetBufSize_B53_JPEG2K_32s_C1IR(const ImageRect *pTileRect, int32_t *pSize);
KRO_API KroStatus KRO_CALL kroiWTGetBufSize_D97_JPEG2K_16s_C1IR(const ImageRect *pTileRect, int32_t *pSize);
KRO_API KroStatus KRO_CALL kroiWTGetBufSize_D97_JPEG2K_32s_C1IR(const ImageRect *pTileRect, int32_t *pSize);
KRO_API KroStatus KRO_CALL kroiWTGetBufSize_B53_JPEG2K_16s_C1R(const ImageRect *pTileRect, int32_t *pSize);
KRO_API KroStatus KRO_CALL kroiWTGetBufSize_B53_JPEG2K_32s_C1R(const ImageRect *pTileRect, int32_t *pSize);
KRO_API KroStatus KRO_CALL kroiWTGetBufSize_D97_JPEG2K_16s_C1R(const ImageRect *pTileRect, int32_t *pSize);
KRO_API KroStatus KRO_CALL kroiWTGetBufSize_D97_JPEG2K_32s_C1R(const ImageRect *pTileRect, int32_t *pSize);

/* In place. The bands are quadrants of the tile: the low rows above the high ones and, in each row, the low samples
   before the high ones, whatever the place. Of n samples from an even position on, (n + 1) / 2 are low; from an odd
   one, n / 2. An empty tile is left alone. */
KRO_API KroStatus KRO_CALL kroiWTFwd_B53_JPEG2K_16s_C1IR(int16_t *pSrcDst, int32_t srcDstStep,
                                                         const ImageRect *pTileRect, uint8_t *pBuffer);
KRO_API KroStatus KRO_CALL kroiWTFwd_B53_JPEG2K_32s_C1IR(int32_t *pSrcDst, int32_t srcDstStep,
                                                         const ImageRect *pTileRect, uint8_t *pBuffer);
KRO_API KroStatus KRO_CALL kroiWTFwd_D97_JPEG2K_16s_C1IR(int16_t *pSrcDst, int32_t srcDstStep,
                                                         const ImageRect *pTileRect, uint8_t *pBuffer);
KRO_API KroStatus KRO_CALL kroiWTFwd_D97_JPEG2K_32s_C1IR(int32_t *pSrcDst, int32_t srcDstStep,
                                                         const ImageRect *pTileRect, uint8_t *pBuffer);
KRO_API KroStatus KRO_CALL kroiWTInv_B53_JPEG2K_16s_C1IR(int16_t *pSrcDst, int32_t srcDstStep,
                                                         const ImageRect *pTileRect, uint8_t *pBuffer);
KRO_API KroStatus KRO_CALL kroiWTInv_B53_JPEG2K_32s_C1IR(int32_t *pSrcDst, int32_t srcDstStep,
                                                         const ImageRect *pTileRect, uint8_t *pBuffer);
KRO_API KroStatus KRO_CALL kroiWTInv_D97_JPEG2K_16s_C1IR(int16_t *pSrcDst, int32_t srcDstStep,
                                                         const ImageRect *pTileRect, uint8_t *pBuffer);
KRO_API KroStatus KRO_CALL kroiWTInv_D97_JPEG2K_32s_C1IR(int32_t *pSrcDst, int32_t srcDstStep,
                                                         const ImageRect *pTileRect, uint8_t *pBuffer);

/* Between a tile and its four bands, each with a plane and a step of its own: low in both directions, vertically high,
   horizontally high, high in both. The planes of empty bands aren't touched, but their pointers must not be null. */
KRO_API KroStatus KRO_CALL kroiWTFwd_B53_JPEG2K_16s_C1R(const int16_t *pSrc, int32_t srcStep,
                                                        const ImageRect *pTileRect, int16_t *const pDstBands[4],
                                                        const int32_t dstBandSteps[4], uint8_t *pBuffer);
KRO_API KroStatus KRO_CALL kroiWTFwd_B53_JPEG2K_32s_C1R(const int32_t *pSrc, int32_t srcStep,
                                                        const ImageRect *pTileRect, int32_t *const pDstBands[4],
                                                        const int32_t dstBandSteps[4], uint8_t *pBuffer);
KRO_API KroStatus KRO_CALL kroiWTFwd_D97_JPEG2K_16s_C1R(const int16_t *pSrc, int32_t srcStep,
                                                        const ImageRect *pTileRect, int16_t *const pDstBands[4],
                                                        const int32_t dstBandSteps[4], uint8_t *pBuffer);
KRO_API KroStatus KRO_CALL kroiWTFwd_D97_JPEG2K_32s_C1R(const int32_t *pSrc, int32_t srcStep,
                                                        const ImageRect *pTileRect, int32_t *const pDstBands[4],
                                                        const int32_t dstBandSteps[4], uint8_t *pBuffer);
KRO_API KroStatus KRO_CALL kroiWTInv_B53_JPEG2K_16s_C1R(const int16_t *const pSrcBands[4],
                                                        const int32_t srcBandSteps[4], int16_t *pDst, int32_t dstStep,
                                                        const ImageRect *pTileRect, uint8_t *pBuffer);
KRO_API KroStatus KRO_CALL kroiWTInv_B53_JPEG2K_32s_C1R(const int32_t *const pSrcBands[4],
                                                        const int32_t srcBandSteps[4], int32_t *pDst, int32_t dstStep,
                                                        const ImageRect *pTileRect, uint8_t *pBuffer);
KRO_API KroStatus KRO_CALL kroiWTInv_D97_JPEG2K_16s_C1R(const int16_t *const pSrcBands[4],
                                                        const int32_t srcBandSteps[4], int16_t *pDst, int32_t dstStep,
                                                        const ImageRect *pTileRect, uint8_t *pBuffer);
KRO_API KroStatus KRO_CALL kroiWTInv_D97_JPEG2K_32s_C1R(const int32_t *const pSrcBands[4],
                                                        const int32_t srcBandSteps[4], int32_t *pDst, int32_t dstStep,
                                                        const ImageRect *pTileRect, uint8_t *pBuffer);

/* Code-blocks */

/* A code-block is a rectangle of wavelet coefficients, coded bit-plane by bit-plane (ITU-T T.800, Annexes C and D).

   Samples are 32 bits, sign and magnitude: bit 31 is set for negative ones. The highest plane takes one pass
   (clean-up), each plane below it three (significance propagation, refinement, clean-up). The passes' bytes form
   segments: one for all passes, or as the style says.

   Sub-bands are given as 2 for HL (high-pass along the rows), 3 for HH and anything else for LL and LH. */

/* How a code-block is coded. The first five are the code-block style of the file format, which has other numbers for
   them: those in brackets, and 16 for kroCbTermPredictable. */
enum {
    kroCbVerticallyCausal = 0x1,    /* (8) four rows don't depend on those below them */
    kroCbBypass = 0x2,              /* (1) from the fifth plane on, two passes of three are plain bits, in segments of
                                       their own */
    kroCbTermEachPass = 0x4,        /* (4) each pass is a segment */
    kroCbResetContexts = 0x8,       /* (2) each pass starts with fresh statistics */
    kroCbSegmentationSymbol = 0x10, /* (32) each plane ends with a symbol that tells damage */

    /* For the encoder */
    kroCbExactLastPlane = 0x20, /* the distortion of the lowest plane counts as if the decoder then knew the samples
                                   exactly, as it does without quantisation */

    /* For the decoder */
    kroCbErrorReconstruct = 0x10000, /* after damage, samples other than 0 get the middle of their range in place of
                                        the planes from *pErrorBitPlane down (one-shot decoding) */
    kroCbKeepDestination = 0x20000,  /* don't clear the destination first */
    kroCbNoFinalMask = 0x40000,      /* keep what marks the middle of a sample's range (one-shot decoding) */
    kroCbKeepFlags = 0x80000,        /* go on with what the state knows of the samples from the last block */
    kroCbCheckTermination = 0x100000 /* the segments end predictably: report those that don't */
};

/* How the encoder ends a segment of arithmetic code. */
enum {
    kroCbTermNormal = 0,
    kroCbTermShortest = 1,
    kroCbTermPredictable = 2 /* lets a decoder notice damage */
};

/* Encoding. A state serves any number of code-blocks, one after the other. */
typedef struct EncodeCBState EncodeCBState;

/* codeBlockSize: the largest block. *ppState is null if memory is short. */
KRO_API KroStatus KRO_CALL kroiEncodeInitAlloc_JPEG2K(EncodeCBState **ppState, ImageSize codeBlockSize);
KRO_API KroStatus KRO_CALL kroiEncodeFree_JPEG2K(EncodeCBState *pState);

/* Codes a block. Here magnitudes are aligned to the top: the highest plane that the sub-band can have is bit 30, the
   lowest one coded is bit 31 - magBits, and bits below it are ignored except for the distortion.
     srcStep       bytes from one row to the next, at least 1
     magBits       planes of the sub-band, 0 to 31; more have no place in a sample and count as 31
     termMode      one of the above
     reserved      not used
     options       the first six of the above
     pNumSigBits   the block's own planes from its highest bit 1 down to bit 0; 31 less this many are empty
     pNumPasses    the passes coded: 0, or 1 and 3 for each further plane
     pNumSegments  the segments that they form; 1 for an empty block unless each pass is one
   kroStatusBadSize: also for a block that needs a larger state. */
KRO_API KroStatus KRO_CALL kroiEncodeLoadCodeBlock_JPEG2K_32s_C1R(const int32_t *pSrc, int32_t srcStep,
                                                                  ImageSize codeBlockSize, EncodeCBState *pState,
                                                                  int32_t subband, int32_t magBits, int32_t termMode,
                                                                  int32_t reserved, int32_t options,
                                                                  int32_t *pNumSigBits, int32_t *pNumPasses,
                                                                  int32_t *pNumSegments);

/* Copies the next bytes of the code: *pDstLen is the room at pDst, then the bytes written. Call it again with more room
   while *pMore is 1; the last call may find nothing left to write. */
KRO_API KroStatus KRO_CALL kroiEncodeStoreBits_JPEG2K_1u(uint8_t *pDst, int32_t *pDstLen, EncodeCBState *pState,
                                                         int32_t *pMore);

/* What the passes up to passIndex bring and cost, for choosing where to cut the code: the squared error that they take
   away, in units of the squared weight of the lowest plane coded, and the bytes that a decoder needs for them.
   kroStatusBadPassIndex: there is no such pass. */
KRO_API KroStatus KRO_CALL kroiEncodeGetDist_JPEG2K(const EncodeCBState *pState, int32_t passIndex, double *pDist);
KRO_API KroStatus KRO_CALL kroiEncodeGetRate_JPEG2K(const EncodeCBState *pState, int32_t passIndex, int32_t *pRate);

/* The bytes of a segment; together they are the whole code. kroStatusBadPassIndex: there is no such segment. */
KRO_API KroStatus KRO_CALL kroiEncodeGetTermPassLen_JPEG2K(const EncodeCBState *pState, int32_t segIndex,
                                                           uint32_t *pSegLen);

/* Decoding. Here the lowest plane is bit 0. Where a block is cut short, samples hold half of the last plane's weight in
   addition, the middle of what they may be; one-shot decoding removes it unless told otherwise. It stays where a last
   significance pass left samples to the refinement, and where each pass is a segment (kroCbTermEachPass) and the last
   one was a clean-up. An encoder may leave out some bytes of arithmetic code at the end of a segment, so missing ones
   are no error in themselves; segmentation symbols, predictable endings and plain bits notice most of them.

   A state lies at a multiple of 4. */
typedef struct DecodeCBProgrState DecodeCBProgrState;

/* The bytes of a state for blocks up to this size, the same number from both. */
KRO_API KroStatus KRO_CALL kroiDecodeCBProgrGetStateSize_JPEG2K(ImageSize blockSize, int32_t *pSize);
KRO_API KroStatus KRO_CALL kroiDecodeGetBufSize_JPEG2K(ImageSize blockSize, int32_t *pSize);

/* Decodes a block in one call.
     pSrc            the segments, one after the other; not null, even if all are empty
     dstStep         bytes from one row to the next, at least 1
     nBitPlanes      the block's planes, without the empty ones at the top; at most 31. For the encoder above that is
                     *pNumSigBits - 31 + magBits
     nPasses         the passes to decode; more than the block can have count as all
     pSegLengths     the bytes of each segment
     styleFlags      as the block was encoded, and options of the decoder
     pErrorBitPlane  null, or receives the plane that the decoder had reached at the end of the segment that showed
                     damage; after a plane's clean-up that can be the next one, or -1
     pState          a work buffer, which needs no preparation. A state from InitAlloc will do too, but Attach then no
                     longer tests whether a block fits it
   kroStatusSegmentEnd: a segment shows damage, its own or that of one before. It was decoded to its end, those behind
   it weren't. Damage shows only in segmentation symbols, predictable endings and the filling of plain bits, which must
   be 0, 1, 0, 1 and so on.
   kroStatusBadArgument: more than 31 planes. */
KRO_API KroStatus KRO_CALL kroiDecodeCodeBlock_JPEG2K_1u32s_C1R(const uint8_t *pSrc, int32_t *pDst, int32_t dstStep,
                                                                ImageSize blockSize, int32_t subband,
                                                                int32_t nBitPlanes, int32_t nPasses,
                                                                const int32_t *pSegLengths, int32_t nSegments,
                                                                int32_t styleFlags, int32_t *pErrorBitPlane,
                                                                DecodeCBProgrState *pState);

/* Decodes a block segment by segment. Init prepares memory of yours, InitAlloc allocates it, and only that is for Free.
   Attach starts a block and sets the pass counter to 0, SetPassCounter says how many passes are to be decoded in all,
   and each Step takes a segment; the destination is up to date after each. Once the counter has run out the block is
   done, unless each pass is a segment.

   Where each pass is a segment, a block can be left before a clean-up and continued later: attach its samples again
   with kroCbKeepDestination and kroCbKeepFlags, to the same state, with nBitPlanes less by the planes that are done.
   The statistics start afresh, so it must have been coded with kroCbResetContexts, and without kroCbBypass if it has
   more than four planes.

   Statuses as above, kroStatusBadSize for a block that needs a larger state than InitAlloc made (Init can't know), and
   kroStatusNotAttached for a Step before the first Attach. */
KRO_API KroStatus KRO_CALL kroiDecodeCBProgrInit_JPEG2K(DecodeCBProgrState *pState);
KRO_API KroStatus KRO_CALL kroiDecodeCBProgrInitAlloc_JPEG2K(DecodeCBProgrState **ppState, ImageSize blockSize);
KRO_API KroStatus KRO_CALL kroiDecodeCBProgrFree_JPEG2K(DecodeCBProgrState *pState);
KRO_API KroStatus KRO_CALL kroiDecodeCBProgrAttach_JPEG2K_32s_C1R(int32_t *pDst, int32_t dstStep, ImageSize blockSize,
                                                                  DecodeCBProgrState *pState, int32_t subband,
                                                                  int32_t nBitPlanes, int32_t styleFlags);
KRO_API KroStatus KRO_CALL kroiDecodeCBProgrStep_JPEG2K(const uint8_t *pSrc, int32_t srcLen,
                                                        DecodeCBProgrState *pState);

/* The passes still to decode, and the plane that the decoder has reached. */
KRO_API KroStatus KRO_CALL kroiDecodeCBProgrGetPassCounter_JPEG2K(const DecodeCBProgrState *pState, int32_t *pCounter);
KRO_API KroStatus KRO_CALL kroiDecodeCBProgrSetPassCounter_JPEG2K(int32_t counter, DecodeCBProgrState *pState);
KRO_API KroStatus KRO_CALL kroiDecodeCBProgrGetCurBitPlaneNum_JPEG2K(const DecodeCBProgrState *pState,
                                                                     int32_t *pBitPlane);

/* Component transforms */

/* Between R, G, B and luminance with two colour differences, pixel by pixel. P3 are three planes with one row step, C3
   a plane of interleaved pixels; they mustn't overlap. Steps are the bytes from one row to the next, at least 1.
   Statuses as for the wavelets. */

/* The irreversible transform (ICT), which goes with the 9/7 wavelet: Y, Cb and Cr. Integers are rounded and come back
   with errors of up to 3, large ones of up to 1/10,000 more; results that 16 bits can't hold are clamped, and samples
   of 32 bits may be up to 2^29. */
KRO_API KroStatus KRO_CALL kroiICTFwd_JPEG2K_16s_P3IR(int16_t *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiICTFwd_JPEG2K_32s_P3IR(int32_t *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiICTFwd_JPEG2K_32f_P3IR(float *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiICTFwd_JPEG2K_32f_C3P3R(const float *pSrc, int32_t srcStep, float *const pDst[3],
                                                       int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiICTInv_JPEG2K_16s_P3IR(int16_t *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiICTInv_JPEG2K_32s_P3IR(int32_t *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiICTInv_JPEG2K_32f_P3IR(float *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiICTInv_JPEG2K_32f_P3C3R(const float *const pSrc[3], int32_t srcStep, float *pDst,
                                                       int32_t dstStep, ImageSize roiSize);

/* The reversible transform (RCT), which goes with the 5/3 wavelet. The differences need one bit more than the samples:
   beyond that they wrap, and the samples don't come back. 16 bits hold any within 0..32767 or -16384..16383, 32 bits
   those within -2^29..2^29 - 1. */
KRO_API KroStatus KRO_CALL kroiRCTFwd_JPEG2K_16s_P3IR(int16_t *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiRCTFwd_JPEG2K_32s_P3IR(int32_t *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiRCTFwd_JPEG2K_16s_C3P3R(const int16_t *pSrc, int32_t srcStep, int16_t *const pDst[3],
                                                       int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiRCTFwd_JPEG2K_32s_C3P3R(const int32_t *pSrc, int32_t srcStep, int32_t *const pDst[3],
                                                       int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiRCTInv_JPEG2K_16s_P3IR(int16_t *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiRCTInv_JPEG2K_32s_P3IR(int32_t *const pSrcDst[3], int32_t srcDstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiRCTInv_JPEG2K_16s_P3C3R(const int16_t *const pSrc[3], int32_t srcStep, int16_t *pDst,
                                                       int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiRCTInv_JPEG2K_32s_P3C3R(const int32_t *const pSrc[3], int32_t srcStep, int32_t *pDst,
                                                       int32_t dstStep, ImageSize roiSize);

#endif

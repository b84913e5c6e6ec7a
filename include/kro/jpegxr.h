/* JPEG XR: photo core transform and coefficient coding. */
#ifndef KRO_JPEGXR_H
#define KRO_JPEGXR_H

#include "kro/types.h"

/* Photo core transform

   Transforms each 4x4 block of a region in place, forward or inverse. The inverse restores integer samples to the bit,
   whatever they are; float samples only as far as rounding allows. A flat block of v becomes 4v in its top-left corner
   and 0 elsewhere. Integers wrap where they leave their type.

   This is one stage of the two that JPEG XR has: for the other, gather the top-left coefficients of a macroblock's
   blocks and transform them as a region of their own (4x4 of them in a 16x16 macroblock). The 2x2 or 2x4 of smaller
   chrominance and the overlap filter need code of the caller's.

   The results of the other stage are the low-pass coefficients. Their coders have an order of their own for the 16 of a
   macroblock: values 0 to 15 belong to the places 0, 2, 1, 7, 8, 15, 12, 11, 4, 3, 5, 6, 13, 14, 9 and 10 of the 4x4,
   counted row by row. The coders of high-pass blocks and of flexbits take a 4x4 as the transform leaves it.

   srcDstStep: the bytes from one row to the next, not less than a row; negative where rows go up in memory.
   roiSize: in samples, multiples of 4. The other forms take a region 16 wide and 16 high, 8 wide and 16 high, or 8x8.

   kroStatusBadStep for a step from 0 to less than a row, kroStatusBadSize for a size that is no multiple of 4. */
KRO_API KroStatus KRO_CALL kroiPCTFwd_JPEGXR_16s_C1IR(int16_t *pSrcDst, int32_t srcDstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiPCTFwd16x16_JPEGXR_16s_C1IR(int16_t *pSrcDst, int32_t srcDstStep);
KRO_API KroStatus KRO_CALL kroiPCTFwd8x16_JPEGXR_16s_C1IR(int16_t *pSrcDst, int32_t srcDstStep);
KRO_API KroStatus KRO_CALL kroiPCTFwd8x8_JPEGXR_16s_C1IR(int16_t *pSrcDst, int32_t srcDstStep);
KRO_API KroStatus KRO_CALL kroiPCTFwd_JPEGXR_32s_C1IR(int32_t *pSrcDst, int32_t srcDstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiPCTFwd16x16_JPEGXR_32s_C1IR(int32_t *pSrcDst, int32_t srcDstStep);
KRO_API KroStatus KRO_CALL kroiPCTFwd8x16_JPEGXR_32s_C1IR(int32_t *pSrcDst, int32_t srcDstStep);
KRO_API KroStatus KRO_CALL kroiPCTFwd8x8_JPEGXR_32s_C1IR(int32_t *pSrcDst, int32_t srcDstStep);
KRO_API KroStatus KRO_CALL kroiPCTFwd_JPEGXR_32f_C1IR(float *pSrcDst, int32_t srcDstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiPCTFwd16x16_JPEGXR_32f_C1IR(float *pSrcDst, int32_t srcDstStep);
KRO_API KroStatus KRO_CALL kroiPCTFwd8x16_JPEGXR_32f_C1IR(float *pSrcDst, int32_t srcDstStep);
KRO_API KroStatus KRO_CALL kroiPCTFwd8x8_JPEGXR_32f_C1IR(float *pSrcDst, int32_t srcDstStep);
KRO_API KroStatus KRO_CALL kroiPCTInv_JPEGXR_16s_C1IR(int16_t *pSrcDst, int32_t srcDstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiPCTInv16x16_JPEGXR_16s_C1IR(int16_t *pSrcDst, int32_t srcDstStep);
KRO_API KroStatus KRO_CALL kroiPCTInv8x16_JPEGXR_16s_C1IR(int16_t *pSrcDst, int32_t srcDstStep);
KRO_API KroStatus KRO_CALL kroiPCTInv8x8_JPEGXR_16s_C1IR(int16_t *pSrcDst, int32_t srcDstStep);
KRO_API KroStatus KRO_CALL kroiPCTInv_JPEGXR_32s_C1IR(int32_t *pSrcDst, int32_t srcDstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiPCTInv16x16_JPEGXR_32s_C1IR(int32_t *pSrcDst, int32_t srcDstStep);
KRO_API KroStatus KRO_CALL kroiPCTInv8x16_JPEGXR_32s_C1IR(int32_t *pSrcDst, int32_t srcDstStep);
KRO_API KroStatus KRO_CALL kroiPCTInv8x8_JPEGXR_32s_C1IR(int32_t *pSrcDst, int32_t srcDstStep);
KRO_API KroStatus KRO_CALL kroiPCTInv_JPEGXR_32f_C1IR(float *pSrcDst, int32_t srcDstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiPCTInv16x16_JPEGXR_32f_C1IR(float *pSrcDst, int32_t srcDstStep);
KRO_API KroStatus KRO_CALL kroiPCTInv8x16_JPEGXR_32f_C1IR(float *pSrcDst, int32_t srcDstStep);
KRO_API KroStatus KRO_CALL kroiPCTInv8x8_JPEGXR_32f_C1IR(float *pSrcDst, int32_t srcDstStep);

/* Coefficient coding

   The functions below share a record that adapts codes and scan orders to the picture. An encoder and a decoder stay
   in step as long as both make the same calls on it. Allocate the bytes that kroiVLCGetStateSize_JPEGXR stores, at a
   multiple of 4, call kroiVLCInit_JPEGXR, and kroiVLCScanReset_JPEGXR for each of the scan orders 0, 1 and 2. The
   record may be copied, for instance to code something on trial.

   kroiVLCAdapt_JPEGXR chooses new codes from what was coded since its last call: selector 0 for low-pass, 1 for
   high-pass coefficients. JPEG XR does so after every macroblock whose column in its tile is a multiple of 16, and
   after the tile's last column.

   kroiVLCScanReset_JPEGXR makes a scan order forget how often coefficients were coded, but keeps the order itself.
   JPEG XR resets all three before every macroblock whose column in its tile is a multiple of 16.

   kroiVLCScanSet_JPEGXR selects the order for 4x4 blocks: 0 for macroblocks whose high-pass coefficients are predicted
   from above, and 1 for others. Do so for every macroblock, since kroiVLCScan4x4DC_JPEGXR_32s selects order 2, that of
   low-pass blocks.

   kroStatusOutOfRange for another selector. */
typedef struct VLCState VLCState;

KRO_API KroStatus KRO_CALL kroiVLCGetStateSize_JPEGXR(int32_t *pSize);
KRO_API KroStatus KRO_CALL kroiVLCInit_JPEGXR(VLCState *pState);
KRO_API KroStatus KRO_CALL kroiVLCAdapt_JPEGXR(VLCState *pState, int32_t selector);
KRO_API KroStatus KRO_CALL kroiVLCScanSet_JPEGXR(VLCState *pState, int32_t selector);
KRO_API KroStatus KRO_CALL kroiVLCScanReset_JPEGXR(VLCState *pState, int32_t selector);

/* The arguments that the coders share:

   ppBitStream, pBitBuf, pNumBits: the position in the stream and the bits between it and the next code: *pNumBits of
   them, at the top of *pBitBuf, with zeros below. Start with an empty buffer and pass on all three from call to call.
   The stream consists of 16-bit units, high byte first, at any address.

   The functions don't know its length. Decoders read ahead: a call reads at most 110 bytes from *ppBitStream on, one
   for flexbits 32, whatever the data is. Have that many readable bytes behind the end of the data. Encoders write at
   most 96 bytes a call, for flexbits 32; 1 to 16 bits stay in the buffer, which you write when the stream ends.

   set: the codes to use, 0 for luminance and 1 for chrominance.
   modelBits: how many low bits of each coefficient are left to the flexbits, 0 to 15.
   pState: the record above.

   kroStatusOutOfRange for more than 32 bits in the buffer and for values outside the ranges given here; nothing has
   been written then. Damaged data is no error: it decodes to wrong coefficients. */

/* Decodes the coefficients of a 4x4 high-pass block, all but the top-left one, which only damaged data changes. Each is
   multiplied by `scale`; products wrap. Coefficients without a code become 0. dstStep: the bytes from one row to the
   next. *pNumCoeffs receives how many were coded; 16 and 17 come from damaged data only. */
KRO_API KroStatus KRO_CALL kroiVLCDecode4x4_JPEGXR_1u16s_C1R(const uint16_t **ppBitStream, uint32_t *pBitBuf,
                                                             uint32_t *pNumBits, int16_t scale, int16_t *pDst,
                                                             int32_t dstStep, int32_t set, int32_t *pNumCoeffs,
                                                             VLCState *pState);
KRO_API KroStatus KRO_CALL kroiVLCDecode4x4_JPEGXR_1u32s_C1R(const uint16_t **ppBitStream, uint32_t *pBitBuf,
                                                             uint32_t *pNumBits, int32_t scale, int32_t *pDst,
                                                             int32_t dstStep, int32_t set, int32_t *pNumCoeffs,
                                                             VLCState *pState);

/* Decodes the low-pass coefficients of a macroblock: for 4:2:0 and 4:2:2 the 6 or 14 of both chrominance components, in
   the order they were coded; for 4:4:4 those of one component into 16 values, of which the first and those without a
   code keep what they hold: clear them before.
   *pNumCoeffs receives how many were coded. Damaged data that leads beyond the last coefficient leaves it alone: set it
   to -1 before the call. */
KRO_API KroStatus KRO_CALL kroiVLCDecodeDC420_JPEGXR_1u32s(const uint16_t **ppBitStream, uint32_t *pBitBuf,
                                                           uint32_t *pNumBits, int32_t *pDst, int32_t *pNumCoeffs,
                                                           VLCState *pState);
KRO_API KroStatus KRO_CALL kroiVLCDecodeDC422_JPEGXR_1u32s(const uint16_t **ppBitStream, uint32_t *pBitBuf,
                                                           uint32_t *pNumBits, int32_t *pDst, int32_t *pNumCoeffs,
                                                           VLCState *pState);
KRO_API KroStatus KRO_CALL kroiVLCDecodeDC444_JPEGXR_1u32s(const uint16_t **ppBitStream, uint32_t *pBitBuf,
                                                           uint32_t *pNumBits, int32_t *pDst, int32_t set,
                                                           int32_t *pNumCoeffs, VLCState *pState);

/* Encodes the coefficients of a 4x4 high-pass block, all but the top-left one, without their low `modelBits` bits.
   *pNumNonzero receives how many were coded; a block with 0 leaves nothing in the stream.
   The Flex forms keep the low bits for kroiFLCEncode4x4_JPEGXR, in 16 words at pFlexBits, without the last
   `trimFlexBits` (0 to 15) of them.
   kroStatusOutOfRange also for coefficients beyond 2^30 + 1 when modelBits is 0: they have no code. */
KRO_API KroStatus KRO_CALL kroiVLCEncode4x4_JPEGXR_16s1u_C1R(const int16_t *pSrc, int32_t srcStep, int32_t set,
                                                             uint32_t modelBits, uint8_t **ppBitStream,
                                                             uint32_t *pBitBuf, uint32_t *pNumBits,
                                                             int32_t *pNumNonzero, VLCState *pState);
KRO_API KroStatus KRO_CALL kroiVLCEncode4x4_JPEGXR_32s1u_C1R(const int32_t *pSrc, int32_t srcStep, int32_t set,
                                                             uint32_t modelBits, uint8_t **ppBitStream,
                                                             uint32_t *pBitBuf, uint32_t *pNumBits,
                                                             int32_t *pNumNonzero, VLCState *pState);
KRO_API KroStatus KRO_CALL kroiVLCEncode4x4Flex_JPEGXR_16s1u_C1R(const int16_t *pSrc, int32_t srcStep, int32_t set,
                                                                 uint32_t modelBits, uint32_t trimFlexBits,
                                                                 uint32_t *pFlexBits, uint8_t **ppBitStream,
                                                                 uint32_t *pBitBuf, uint32_t *pNumBits,
                                                                 int32_t *pNumNonzero, VLCState *pState);
KRO_API KroStatus KRO_CALL kroiVLCEncode4x4Flex_JPEGXR_32s1u_C1R(const int32_t *pSrc, int32_t srcStep, int32_t set,
                                                                 uint32_t modelBits, uint32_t trimFlexBits,
                                                                 uint32_t *pFlexBits, uint8_t **ppBitStream,
                                                                 uint32_t *pBitBuf, uint32_t *pNumBits,
                                                                 int32_t *pNumNonzero, VLCState *pState);

/* A coefficient that isn't 0, and the number of zeros before it. */
typedef struct {
    int32_t run, level;
} RunLevelPair;

/* Makes pairs of the 16 low-pass coefficients of one component, all but the first, for kroiVLCEncodeDC444_JPEGXR_32s1u.
   pRunLevel: room for 15 pairs; *pNumPairs receives their number.
   pFlexBits: 16 words for the low `modelBits` bits, written unless there are none. kroiFLCEncode4x4_JPEGXR takes words
   in the order of high-pass blocks: to write low-pass flexbits with it, move words 1 to 15 to the places
   5, 1, 6, 10, 12, 8, 14, 2, 4, 3, 7, 9, 13, 11 and 15. */
KRO_API KroStatus KRO_CALL kroiVLCScan4x4DC_JPEGXR_32s(const int32_t *pSrc, uint32_t modelBits, uint32_t *pFlexBits,
                                                       RunLevelPair *pRunLevel, int32_t *pNumPairs, VLCState *pState);

/* Encodes the low-pass coefficients of a macroblock, given as pairs: for 4:2:0 and 4:2:2 the 6 or 14 of both
   chrominance components in one row, for 4:4:4 the 15 of one component. Without pairs nothing is written.
   kroStatusOutOfRange for pairs that don't fit, for levels of 0 and for those beyond 2^30 + 1. */
KRO_API KroStatus KRO_CALL kroiVLCEncodeDC420_JPEGXR_32s1u(const RunLevelPair *pPairs, int32_t numPairs,
                                                           uint8_t **ppBitStream, uint32_t *pBitBuf, uint32_t *pNumBits,
                                                           VLCState *pState);
KRO_API KroStatus KRO_CALL kroiVLCEncodeDC422_JPEGXR_32s1u(const RunLevelPair *pPairs, int32_t numPairs,
                                                           uint8_t **ppBitStream, uint32_t *pBitBuf, uint32_t *pNumBits,
                                                           VLCState *pState);
KRO_API KroStatus KRO_CALL kroiVLCEncodeDC444_JPEGXR_32s1u(const RunLevelPair *pPairs, int32_t numPairs, int32_t set,
                                                           uint8_t **ppBitStream, uint32_t *pBitBuf, uint32_t *pNumBits,
                                                           VLCState *pState);

/* Flexbits: the low bits of the 15 coefficients of a 4x4 block, `modelBits` each, followed by a sign where the
   coefficient has no other code.

   The decoders multiply the bits by `flexScale` and, with `refine` not 0, add them to the coefficients that a decoder
   above has left in the block, away from 0. With 0 they set coefficients, for blocks that consist of flexbits alone;
   those whose bits are 0 keep their value.

   The encoders take the words at pFlexBits that another encoder made if `refine` is not 0; modelBits is then the
   number of bits that trimming left. With 0 they take the coefficients at pSrc, shifted right by `trimFlexBits`, which
   must fit into `modelBits` bits. Both pointers must be valid in either case. */
KRO_API KroStatus KRO_CALL kroiFLCDecode4x4_JPEGXR_1u16s_C1IR(const uint16_t **ppBitStream, uint32_t *pBitBuf,
                                                              uint32_t *pNumBits, int16_t *pSrcDst, int32_t srcDstStep,
                                                              uint32_t modelBits, int16_t flexScale, int32_t refine);
KRO_API KroStatus KRO_CALL kroiFLCDecode4x4_JPEGXR_1u32s_C1IR(const uint16_t **ppBitStream, uint32_t *pBitBuf,
                                                              uint32_t *pNumBits, int32_t *pSrcDst, int32_t srcDstStep,
                                                              uint32_t modelBits, int32_t flexScale, int32_t refine);
KRO_API KroStatus KRO_CALL kroiFLCEncode4x4_JPEGXR_16s1u_C1R(const int16_t *pSrc, int32_t srcStep,
                                                             const uint32_t *pFlexBits, uint8_t **ppBitStream,
                                                             uint32_t *pBitBuf, uint32_t *pNumBits, uint32_t modelBits,
                                                             uint32_t trimFlexBits, int32_t refine);
KRO_API KroStatus KRO_CALL kroiFLCEncode4x4_JPEGXR_32s1u_C1R(const int32_t *pSrc, int32_t srcStep,
                                                             const uint32_t *pFlexBits, uint8_t **ppBitStream,
                                                             uint32_t *pBitBuf, uint32_t *pNumBits, uint32_t modelBits,
                                                             uint32_t trimFlexBits, int32_t refine);

#endif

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
   and rows may lie at any address; blocks at multiples of 16 are fastest. Source and destination of the _16s_C1 forms
   may be the same block. */

/* Quantisation tables. A raw table holds the 64 steps as a JPEG file does, in zigzag order. The first function scales
   one by a quality from 1 (coarse) over 50 (as it is) to 100 and more (all steps 1); it returns -5 for a quality
   below 1. The others make the tables that the transforms of 8-bit samples take: forward tables for encoding, inverse
   tables for decoding. A step of 0 has no reciprocal and makes the forward table's status 6. An inverse table is just
   the 64 steps row by row: fill in those of a file with 16-bit tables yourself. */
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
   8, dstStep bytes apart. Damaged files can have products of coefficient and step beyond 16 bits: the samples then
   depend on the processor and, in the other forms, on the addresses. */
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

/* Quantisation alone, and back. Quotients within 0.1 of the middle between two numbers may become either; those of
   coefficients beyond 2048, which 8-bit samples don't give, can be off by 2. Products beyond 16 bits become the nearest
   value at odd addresses and on processors without SSE2; elsewhere they keep their low 16 bits. */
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

/* The Huffman coders work on the coded bytes of a scan; headers and markers are the caller's. They share these
   arguments:
   - pSrc, srcLength, pSrcPos: the coded bytes, how many there are, and the position of the next one to read,
     which moves on. Decoders read ahead: up to 32 bits wait in the state, so that between blocks only state and
     position together say where the data goes on.
   - pDst, dstLength, pDstPos: the room for coded bytes, its size, and the position of the next one to write,
     which moves on. Room behind that position may be overwritten.
   - pMarker: 0 at the start of a scan. A decoder that meets a marker stores its second byte here, leaves the
     position behind it and goes on with the bits that it holds.
   - pState: what a scan carries from call to call.
   - flush: anything but 0 ends a scan or restart interval, in a call of its own behind the last block: it codes no
     block, even if it is given one. It writes what is pending, fills the last byte with ones and makes the state new,
     whatever the result. The arguments for a block may then be null, but for the pAcSpec of progressive encoders, which
     may have a run of blocks to write.
   - pCoeffs: the 64 quantised coefficients of a block, row by row.
   - pLastDc: the DC value of the component's previous block, which the call replaces; 0 at the start of a scan.
   - Ss, Se, Al: in progressive scans, the first and the last coefficient of the band in zigzag order (1 to 63)
     and the number of low bits that are left to later scans (0 to 13). Other values give -5.

   Lengths must be at least 1, even where the state holds all bits that are left: most functions return -6 for 0.
   Positions must not be negative, which no function tests.

   At a restart marker the caller sets pLastDc to 0 and, when decoding, pMarker too, and makes the state new with
   its Init function. If an interval is complete and no marker was reported, the marker stands at the position, behind
   any further bytes of 0xFF.

   Encoders return -62 where the destination is too short and -64 where a table has no code for a symbol.

   Decoders return -62 where the data ends, -63 where no code matches, and either of them where a marker comes too
   early: pMarker then holds it, and more data doesn't help. The block holds what was decoded. Data whose last byte is
   0xFF can give -62 even if the block was complete: the next byte decides what the 0xFF means.

   After an encoder's -62, -63 or -64 and a decoder's -62, a scan can only go on from copies that were taken before the
   call: of state, position and pLastDc, for a decoder also of pMarker and, in progressive scans, of the block. So one
   decodes data as it arrives. */

/* Tables and states. Each kind of record has the same functions:
   - GetBufSize tells how many bytes Init needs, in memory that is aligned for int32_t.
   - InitAlloc allocates the record itself, -8 if there is no memory. Only such a record goes to Free.

   Tables are made from the lists of a DHT segment: 16 numbers of codes, by length, and the symbols in the order of
   their codes. -64 for lists that give no valid codes; InitAlloc hands out the record then too, to be released.
   Encoders also refuse a code of ones only. Decoders take it, but read no codes of 16 bits if it has 16 itself, and may
   miss that there are too many codes of more than 8 bits. Any number of coders may use a table at the same time. */
typedef struct DecodeHuffmanSpec DecodeHuffmanSpec;
typedef struct EncodeHuffmanSpec EncodeHuffmanSpec;
typedef struct DecodeHuffmanState DecodeHuffmanState;
typedef struct EncodeHuffmanState EncodeHuffmanState;

KRO_API KroStatus KRO_CALL kroiDecodeHuffmanSpecGetBufSize_JPEG_8u(int32_t *pSize);
KRO_API KroStatus KRO_CALL kroiDecodeHuffmanSpecInit_JPEG_8u(const uint8_t *pBits, const uint8_t *pVals,
                                                             DecodeHuffmanSpec *pSpec);
KRO_API KroStatus KRO_CALL kroiDecodeHuffmanSpecInitAlloc_JPEG_8u(const uint8_t *pBits, const uint8_t *pVals,
                                                                  DecodeHuffmanSpec **ppSpec);
KRO_API KroStatus KRO_CALL kroiDecodeHuffmanSpecFree_JPEG_8u(DecodeHuffmanSpec *pSpec);

KRO_API KroStatus KRO_CALL kroiEncodeHuffmanSpecGetBufSize_JPEG_8u(int32_t *pSize);
KRO_API KroStatus KRO_CALL kroiEncodeHuffmanSpecInit_JPEG_8u(const uint8_t *pBits, const uint8_t *pVals,
                                                             EncodeHuffmanSpec *pSpec);
KRO_API KroStatus KRO_CALL kroiEncodeHuffmanSpecInitAlloc_JPEG_8u(const uint8_t *pBits, const uint8_t *pVals,
                                                                  EncodeHuffmanSpec **ppSpec);
KRO_API KroStatus KRO_CALL kroiEncodeHuffmanSpecFree_JPEG_8u(EncodeHuffmanSpec *pSpec);

KRO_API KroStatus KRO_CALL kroiDecodeHuffmanStateGetBufSize_JPEG_8u(int32_t *pSize);
KRO_API KroStatus KRO_CALL kroiDecodeHuffmanStateInit_JPEG_8u(DecodeHuffmanState *pState);
KRO_API KroStatus KRO_CALL kroiDecodeHuffmanStateInitAlloc_JPEG_8u(DecodeHuffmanState **ppState);
KRO_API KroStatus KRO_CALL kroiDecodeHuffmanStateFree_JPEG_8u(DecodeHuffmanState *pState);

KRO_API KroStatus KRO_CALL kroiEncodeHuffmanStateGetBufSize_JPEG_8u(int32_t *pSize);
KRO_API KroStatus KRO_CALL kroiEncodeHuffmanStateInit_JPEG_8u(EncodeHuffmanState *pState);
KRO_API KroStatus KRO_CALL kroiEncodeHuffmanStateInitAlloc_JPEG_8u(EncodeHuffmanState **ppState);
KRO_API KroStatus KRO_CALL kroiEncodeHuffmanStateFree_JPEG_8u(EncodeHuffmanState *pState);

/* The best table for symbol counts: 256 counts to 16 numbers of codes and up to 256 symbols, as a DHT segment lists
   them. No symbol gets a code of ones only. -64 if the counts are so uneven that codes of more than 32 bits arise on
   the way. */
KRO_API KroStatus KRO_CALL kroiEncodeHuffmanRawTableInit_JPEG_8u(const uint32_t *pCounts, uint8_t *pBits,
                                                                 uint8_t *pHuffval);

/* A block of a baseline scan. The decoder clears the block first. It returns -2 where a damaged run leads more than 8
   places beyond the block. */
KRO_API KroStatus KRO_CALL kroiEncodeHuffman8x8_JPEG_16s1u_C1(const int16_t *pCoeffs, uint8_t *pDst, int32_t dstLength,
                                                              int32_t *pDstPos, int16_t *pLastDc,
                                                              const EncodeHuffmanSpec *pDcSpec,
                                                              const EncodeHuffmanSpec *pAcSpec,
                                                              EncodeHuffmanState *pState, int32_t flush);
KRO_API KroStatus KRO_CALL kroiDecodeHuffman8x8_JPEG_1u16s_C1(const uint8_t *pSrc, int32_t srcLength, int32_t *pSrcPos,
                                                              int16_t *pCoeffs, int16_t *pLastDc, int32_t *pMarker,
                                                              const DecodeHuffmanSpec *pDcSpec,
                                                              const DecodeHuffmanSpec *pAcSpec,
                                                              DecodeHuffmanState *pState);

/* The same without a state and without lengths. Positions count bits here, and a negative one gives -5.

   The encoder goes on at any bit and writes only bytes that hold bits of the stream. There must be room for the block:
   512 bytes are always enough. The caller ends the scan. On errors position and pLastDc stay.

   The decoder keeps the bits that it holds and their number, at most 32, in the caller's two words, both 0 at the start
   of a scan; its position is a multiple of 8. The data must end with a marker, which is all that stops the decoder. The
   block ends with 0 where the marker comes instead of a code or within one of more than 9 bits. Other missing bits read
   as 0, but a value that lacks all of its bits gives -62. After an error the position stays at the block's start: look
   for the next marker from there, unless one was reported before, and begin behind it with both words 0. */
KRO_API KroStatus KRO_CALL kroiEncodeHuffman8x8_Direct_JPEG_16s1u_C1(const int16_t *pCoeffs, uint8_t *pDst,
                                                                     int32_t *pDstBitPos, int16_t *pLastDc,
                                                                     const EncodeHuffmanSpec *pDcSpec,
                                                                     const EncodeHuffmanSpec *pAcSpec);
KRO_API KroStatus KRO_CALL kroiDecodeHuffman8x8_Direct_JPEG_1u16s_C1(
    const uint8_t *pSrc, int32_t *pSrcBitPos, int16_t *pCoeffs, int16_t *pLastDc, int32_t *pMarker, uint32_t *pHeldBits,
    int32_t *pHeldBitCount, const DecodeHuffmanSpec *pDcSpec, const DecodeHuffmanSpec *pAcSpec);

/* A block of a progressive scan: the first bits of the DC coefficient or of a band, or the next bit of each. Encoders
   return -63 for values of more than 11 bits. Decoders change only what the scan carries: a block starts with zeros,
   and all scans go to the same one. */
KRO_API KroStatus KRO_CALL kroiEncodeHuffman8x8_DCFirst_JPEG_16s1u_C1(const int16_t *pCoeffs, uint8_t *pDst,
                                                                      int32_t dstLength, int32_t *pDstPos,
                                                                      int16_t *pLastDc, int32_t Al,
                                                                      const EncodeHuffmanSpec *pDcSpec,
                                                                      EncodeHuffmanState *pState, int32_t flush);
KRO_API KroStatus KRO_CALL kroiEncodeHuffman8x8_DCRefine_JPEG_16s1u_C1(const int16_t *pCoeffs, uint8_t *pDst,
                                                                       int32_t dstLength, int32_t *pDstPos, int32_t Al,
                                                                       EncodeHuffmanState *pState, int32_t flush);
KRO_API KroStatus KRO_CALL kroiEncodeHuffman8x8_ACFirst_JPEG_16s1u_C1(const int16_t *pCoeffs, uint8_t *pDst,
                                                                      int32_t dstLength, int32_t *pDstPos, int32_t Ss,
                                                                      int32_t Se, int32_t Al,
                                                                      const EncodeHuffmanSpec *pAcSpec,
                                                                      EncodeHuffmanState *pState, int32_t flush);
KRO_API KroStatus KRO_CALL kroiEncodeHuffman8x8_ACRefine_JPEG_16s1u_C1(const int16_t *pCoeffs, uint8_t *pDst,
                                                                       int32_t dstLength, int32_t *pDstPos, int32_t Ss,
                                                                       int32_t Se, int32_t Al,
                                                                       const EncodeHuffmanSpec *pAcSpec,
                                                                       EncodeHuffmanState *pState, int32_t flush);
KRO_API KroStatus KRO_CALL kroiDecodeHuffman8x8_DCFirst_JPEG_1u16s_C1(const uint8_t *pSrc, int32_t srcLength,
                                                                      int32_t *pSrcPos, int16_t *pCoeffs,
                                                                      int16_t *pLastDc, int32_t *pMarker, int32_t Al,
                                                                      const DecodeHuffmanSpec *pDcSpec,
                                                                      DecodeHuffmanState *pState);
KRO_API KroStatus KRO_CALL kroiDecodeHuffman8x8_DCRefine_JPEG_1u16s_C1(const uint8_t *pSrc, int32_t srcLength,
                                                                       int32_t *pSrcPos, int16_t *pCoeffs,
                                                                       int32_t *pMarker, int32_t Al,
                                                                       DecodeHuffmanState *pState);
KRO_API KroStatus KRO_CALL kroiDecodeHuffman8x8_ACFirst_JPEG_1u16s_C1(const uint8_t *pSrc, int32_t srcLength,
                                                                      int32_t *pSrcPos, int16_t *pCoeffs,
                                                                      int32_t *pMarker, int32_t Ss, int32_t Se,
                                                                      int32_t Al, const DecodeHuffmanSpec *pAcSpec,
                                                                      DecodeHuffmanState *pState);
KRO_API KroStatus KRO_CALL kroiDecodeHuffman8x8_ACRefine_JPEG_1u16s_C1(const uint8_t *pSrc, int32_t srcLength,
                                                                       int32_t *pSrcPos, int16_t *pCoeffs,
                                                                       int32_t *pMarker, int32_t Ss, int32_t Se,
                                                                       int32_t Al, const DecodeHuffmanSpec *pAcSpec,
                                                                       DecodeHuffmanState *pState);

/* Count the symbols that the encoder of the same name would write, for a table of their own: 256 counts each, which the
   caller clears once. The AC functions need a state and a call with flush, as the encoders do, and leave the state
   ready for them. -63 for values that are too large for a table: DC differences of more than 15 bits (baseline) or 11
   (progressive), other coefficients of more than 14 or 10. One counts a lossless difference. */
KRO_API KroStatus KRO_CALL kroiGetHuffmanStatistics8x8_JPEG_16s_C1(const int16_t *pCoeffs, uint32_t *pDcCounts,
                                                                   uint32_t *pAcCounts, int16_t *pLastDc);
KRO_API KroStatus KRO_CALL kroiGetHuffmanStatistics8x8_DCFirst_JPEG_16s_C1(const int16_t *pCoeffs, uint32_t *pDcCounts,
                                                                           int16_t *pLastDc, int32_t Al);
KRO_API KroStatus KRO_CALL kroiGetHuffmanStatistics8x8_ACFirst_JPEG_16s_C1(const int16_t *pCoeffs, uint32_t *pAcCounts,
                                                                           int32_t Ss, int32_t Se, int32_t Al,
                                                                           EncodeHuffmanState *pState, int32_t flush);
KRO_API KroStatus KRO_CALL kroiGetHuffmanStatistics8x8_ACRefine_JPEG_16s_C1(const int16_t *pCoeffs, uint32_t *pAcCounts,
                                                                            int32_t Ss, int32_t Se, int32_t Al,
                                                                            EncodeHuffmanState *pState, int32_t flush);
KRO_API KroStatus KRO_CALL kroiGetHuffmanStatisticsOne_JPEG_16s_C1(const int16_t *pDiff, uint32_t *pCounts);

/* Lossless JPEG: a row of samples to the differences from their prediction and back, modulo 65536. The first row of a
   scan or restart interval takes the sample precision P (2 .. 16) and the point transform Pt (at least 0), which only
   its first prediction needs: samples come already shifted by Pt. Other rows take the row above and the predictor, 1 to
   7. Rows must not overlap.

   Predictors 5, 6 and 7 take samples as signed. That matters for 16-bit samples above 32767 only, which other decoders
   then restore differently. */
KRO_API KroStatus KRO_CALL kroiDiffPredFirstRow_JPEG_16s_C1(const int16_t *pSrc, int16_t *pDst, int32_t rowLength,
                                                            int32_t P, int32_t Pt);
KRO_API KroStatus KRO_CALL kroiDiffPredRow_JPEG_16s_C1(const int16_t *pSrc, const int16_t *pAbove, int16_t *pDst,
                                                       int32_t rowLength, int32_t predictor);
KRO_API KroStatus KRO_CALL kroiReconstructPredFirstRow_JPEG_16s_C1(const int16_t *pSrc, int16_t *pDst,
                                                                   int32_t rowLength, int32_t P, int32_t Pt);
KRO_API KroStatus KRO_CALL kroiReconstructPredRow_JPEG_16s_C1(const int16_t *pSrc, const int16_t *pAbove, int16_t *pDst,
                                                              int32_t rowLength, int32_t predictor);

/* The coded differences of a lossless scan: one, or the rows of up to 4 components (more count as 4), sample by sample
   in turn. Each component has its table. If the destination is too short for a row, position and state stay as they
   were, and the call can be repeated with more room. */
KRO_API KroStatus KRO_CALL kroiEncodeHuffmanOne_JPEG_16s1u_C1(const int16_t *pSrc, uint8_t *pDst, int32_t dstLength,
                                                              int32_t *pDstPos, const EncodeHuffmanSpec *pSpec,
                                                              EncodeHuffmanState *pState, int32_t flush);
KRO_API KroStatus KRO_CALL kroiEncodeHuffmanRow_JPEG_16s1u_P4C1(const int16_t *const *ppSrc, int32_t rowLength,
                                                                int32_t componentCount, uint8_t *pDst,
                                                                int32_t dstLength, int32_t *pDstPos,
                                                                const EncodeHuffmanSpec *const *ppSpecs,
                                                                EncodeHuffmanState *pState, int32_t flush);
KRO_API KroStatus KRO_CALL kroiDecodeHuffmanOne_JPEG_1u16s_C1(const uint8_t *pSrc, int32_t srcLength, int32_t *pSrcPos,
                                                              int16_t *pDst, int32_t *pMarker,
                                                              const DecodeHuffmanSpec *pSpec,
                                                              DecodeHuffmanState *pState);
KRO_API KroStatus KRO_CALL kroiDecodeHuffmanRow_JPEG_1u16s_C1P4(
    const uint8_t *pSrc, int32_t srcLength, int32_t *pSrcPos, int16_t *const *ppDst, int32_t rowLength,
    int32_t componentCount, int32_t *pMarker, const DecodeHuffmanSpec *const *ppSpecs, DecodeHuffmanState *pState);

/* A row of a TIFF image to PackBits and back. Positions are in bytes and move on. A packed row takes up to
   srcLength * 6 / 5 + 1 bytes; which packets it consists of depends on the processor. The packer returns -124 where
   dstLength is too short, with the position behind the last whole packet. The unpacker fills a row of exactly dstLength
   bytes, and returns -124 where the data ends before that or a packet would go beyond. */
KRO_API KroStatus KRO_CALL kroiPackBitsRow_TIFF_8u_C1(const uint8_t *pSrc, int32_t srcLength, uint8_t *pDst,
                                                      int32_t *pDstPos, int32_t dstLength);
KRO_API KroStatus KRO_CALL kroiUnpackBitsRow_TIFF_8u_C1(const uint8_t *pSrc, int32_t *pSrcPos, int32_t srcLength,
                                                        uint8_t *pDst, int32_t dstLength);

/* 16-bit samples to two planes, of their high and of their low bytes, and back. -14 for a row length below 1. */
KRO_API KroStatus KRO_CALL kroiSplitRow_TIFF_16u8u_C1(const uint16_t *pSrc, uint8_t *const *ppDst, int32_t rowLength);
KRO_API KroStatus KRO_CALL kroiJoinRow_TIFF_8u16u_C1(const uint8_t *const *ppSrc, uint16_t *pDst, int32_t rowLength);

/* Colour conversion and chroma sampling

   JPEG's YCbCr: Y, Cb and Cr use the whole range 0..255, grey has Cb = Cr = 128. Planes come in the order Y, Cb, Cr (or
   R, G, B; C, M, Y, K), pixels with their first channel first. "411" is the library's name for one chroma sample for
   each 2x2 pixels, elsewhere 4:2:0; "422" has one for two pixels of a row.

   Steps are the bytes from one row to the next, also for 16-bit pixels; a single step serves all planes. They must be
   positive where nothing else is said. roiSize is in pixels. 16-bit pixels and samples may lie at odd addresses.

   Four functions convert planes in place, too: kroiRGBToYCbCr_JPEG_8u_P3R, kroiYCbCrToRGB_JPEG_8u_P3R,
   kroiCMYKToYCCK_JPEG_8u_P4R and kroiYCCKToCMYK_JPEG_8u_P4R. In all others, the samplers included, source and
   destination must not overlap.

   Where nothing else is said, every sample is within one unit of the exact conversion. Which of the two neighbours it
   is depends on the processor and, in some functions, on the column, so compare pictures with that tolerance. */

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
   takes Cr from the pair before. On processors with SSSE3, samples may be almost two units off: grey of 128 becomes
   128, 127, 128. */
KRO_API KroStatus KRO_CALL kroiYCbCr422ToRGB_JPEG_8u_C2C3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst,
                                                           int32_t dstStep, ImageSize roiSize);

/* Halves the width (H2V1), or width and height (H2V2), of a plane. dstSize alone decides how much is done: the source
   must have twice as many samples each way, so pad odd sizes. Means are rounded up. */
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

/* The same for single rows of srcLen samples, without samples around them. Down: writes srcLen / 2 samples, with halves
   rounded down and up by turns, and leaves out an odd last one; H2V1 then returns kroStatusOddLength. Up: writes
   2 * srcLen samples; of the two rows, pSrc1 is the one nearer to the result. */
KRO_API KroStatus KRO_CALL kroiSampleDownRowH2V1_Box_JPEG_8u_C1(const uint8_t *pSrc, int32_t srcLen, uint8_t *pDst);
KRO_API KroStatus KRO_CALL kroiSampleUpRowH2V1_Triangle_JPEG_8u_C1(const uint8_t *pSrc, int32_t srcLen, uint8_t *pDst);
KRO_API KroStatus KRO_CALL kroiSampleDownRowH2V2_Box_JPEG_8u_C1(const uint8_t *pSrc1, const uint8_t *pSrc2,
                                                                int32_t srcLen, uint8_t *pDst);
KRO_API KroStatus KRO_CALL kroiSampleUpRowH2V2_Triangle_JPEG_8u_C1(const uint8_t *pSrc1, const uint8_t *pSrc2,
                                                                   int32_t srcLen, uint8_t *pDst);

/* Minimum coded units: one call converts the pixels of one unit, of 8x8 (444), 16x8 (422) or 16x16 (411) pixels, to
   blocks of 8x8 samples for the forward DCT, or decoded blocks to pixels. Y (and K) have 1, 2 or 4 blocks back to back,
   from left to right and top to bottom, Cb and Cr one each. Samples are centred on 0: -128..127, in chroma also 128. On
   the way back results are clamped, for samples from -11774 to 11774; beyond that, colours are of no use. A whole unit
   is always read or written: pad images to whole units.

   Align the blocks to 16 bytes. Where they aren't, several of these functions round down instead of to nearest, which
   can cost 8 dB and more at high qualities. */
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

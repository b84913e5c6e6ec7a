/* Lossless compression: deflate, Huffman, Burrows-Wheeler, move-to-front, run lengths. */
#ifndef KRO_COMPRESSION_H
#define KRO_COMPRESSION_H

#include "kro/types.h"

/* Library services, as in jpeg.h */
KRO_API KroStatus KRO_CALL krodcInit(void);
KRO_API KroStatus KRO_CALL krodcSetNumThreads(int32_t numThreads);
KRO_API KroStatus KRO_CALL krodcGetNumThreads(int32_t *pNumThreads);
KRO_API const LibVersionRecord *KRO_CALL krodcGetLibVersion(void);

/* States that the InitAlloc functions make and the Free functions release; null is allowed there. */
typedef struct LZ77State LZ77State;
typedef struct HuffState HuffState;
typedef struct GITState GITState;
typedef struct MTFState MTFState;

KRO_API void KRO_CALL krosLZ77Free_8u(LZ77State *pState);
KRO_API void KRO_CALL krosHuffFree_8u(HuffState *pState);
KRO_API void KRO_CALL krosGITFree_8u(GITState *pState);
KRO_API void KRO_CALL krosMTFFree_8u(MTFState *pState);

/* Deflate */

typedef struct {
    uint16_t lengthOrLiteral, distance;
} LZ77Pair;
typedef int32_t KroHuffMode;
enum { kroHuffModeFixed = 0, kroHuffModeDynamic = 1, kroHuffModeStored = 2 };
enum { kroFlushNone = 0, kroFlushSync = 1, kroFlushFull = 2, kroFlushFinish = 3 };
enum { kroChecksumNone = 0, kroChecksumAdler32 = 1, kroChecksumCrc32 = 2 };
enum { kroLZ77Ready = 0, kroLZ77Searching = 1, kroLZ77Coding = 2, kroLZ77Closing = 3 };

KRO_API KroStatus KRO_CALL krosEncodeLZ77GetSize_8u(int32_t *pSize);
KRO_API KroStatus KRO_CALL krosEncodeLZ77Init_8u(int32_t level, int32_t checksumKind, LZ77State *pLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77InitAlloc_8u(int32_t level, int32_t checksumKind, LZ77State **ppLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77Reset_8u(LZ77State *pLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77SetStatus_8u(int32_t status, LZ77State *pLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77GetStatus_8u(int32_t *pStatus, const LZ77State *pLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77GetPairs_8u(LZ77Pair **ppPairs, int32_t *pPairsPos, int32_t *pPairsLen,
                                                     const LZ77State *pLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77SetPairs_8u(LZ77Pair *pPairs, int32_t pairsPos, int32_t pairsLen,
                                                     LZ77State *pLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77SetDictionary_8u(const uint8_t *pDict, int32_t dictLen, LZ77State *pLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77_8u(const uint8_t **ppSrc, int32_t *pSrcLen, LZ77Pair **ppPairs,
                                             int32_t *pPairCount, int32_t flush, LZ77State *pLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77SelectHuffMode_8u(const LZ77Pair *pSrc, int32_t srcLen, KroHuffMode *pHuffMode,
                                                           LZ77State *pLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77FixedHuff_8u(const LZ77Pair **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                                      int32_t *pDstLen, int32_t flush, LZ77State *pLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77DynamicHuff_8u(const LZ77Pair **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                                        int32_t *pDstLen, int32_t flush, LZ77State *pLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77StoredBlock_8u(const uint8_t **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                                        int32_t *pDstLen, int32_t flush, LZ77State *pLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77Flush_8u(uint8_t **ppDst, int32_t *pDstLen, LZ77State *pLZ77State);

KRO_API KroStatus KRO_CALL krosDecodeLZ77GetSize_8u(int32_t *pSize);
KRO_API KroStatus KRO_CALL krosDecodeLZ77Init_8u(int32_t checksumKind, LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77InitAlloc_8u(int32_t checksumKind, LZ77State **ppState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77Reset_8u(LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77CopyState_8u(const LZ77State *pSrcState, LZ77State *pDstState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77GetPairs_8u(LZ77Pair **ppPairs, int32_t *pPairsPos, int32_t *pPairsLen,
                                                     const LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77SetPairs_8u(LZ77Pair *pPairs, int32_t pairsPos, int32_t pairsLen,
                                                     LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77GetStatus_8u(int32_t *pStatus, const LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77SetStatus_8u(int32_t status, LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77SetDictionary_8u(const uint8_t *pDictionary, int32_t dictLen,
                                                          LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77GetBlockType_8u(const uint8_t **ppSrc, int32_t *pSrcLen,
                                                         KroHuffMode *pBlockType, LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77FixedHuffFull_8u(const uint8_t **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                                          int32_t *pDstLen, int32_t flush, LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77DynamicHuffFull_8u(const uint8_t **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                                            int32_t *pDstLen, int32_t flush, LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77StoredBlock_8u(const uint8_t **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                                        int32_t *pDstLen, LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77FixedHuff_8u(const uint8_t **ppSrc, int32_t *pSrcLen, LZ77Pair **ppDst,
                                                      int32_t *pDstLen, int32_t flush, LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77DynamicHuff_8u(const uint8_t **ppSrc, int32_t *pSrcLen, LZ77Pair **ppDst,
                                                        int32_t *pDstLen, int32_t flush, LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77StoredHuff_8u(const uint8_t **ppSrc, int32_t *pSrcLen, LZ77Pair **ppDst,
                                                       int32_t *pDstLen, LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77_8u(const LZ77Pair **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                             int32_t *pDstLen, int32_t flush, LZ77State *pState);

/* Generic coders */

#endif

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

/* Generic coders */

#endif

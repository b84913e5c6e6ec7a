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

/* Transforms and quantisation */

/* Moves samples from 0..255 to -128..127 and back, where sums outside 0..255 are clamped.
   Steps are the bytes from one row to the next, at least 1. */
KRO_API KroStatus KRO_CALL kroiSub128_JPEG_8u16s_C1R(const uint8_t *pSrc, int32_t srcStep, int16_t *pDst,
                                                     int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiAdd128_JPEG_16s8u_C1R(const int16_t *pSrc, int32_t srcStep, uint8_t *pDst,
                                                     int32_t dstStep, ImageSize roiSize);

/* Entropy coding, prediction, TIFF rows */

/* Colour conversion and chroma sampling */

#endif

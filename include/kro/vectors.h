/* Arrays of samples: interleaving, scaled split and join. */
#ifndef KRO_VECTORS_H
#define KRO_VECTORS_H

#include "kro/types.h"

/* From one interleaved array, where sample i of channel k is number i * channels + k, to an array for each channel, and
   back. `length` counts the samples of one channel. Pointers to the channels come in an array; a null among them is -8,
   and nothing is written. Source and destination must not overlap. */

/* Copies samples bit for bit. 2 when the interleaved array or a channel doesn't start at a multiple of 16: everything
   was copied all the same. A channel count below 1 is -53. */
KRO_API KroStatus KRO_CALL krosDeinterleave_16s(const int16_t *pSrc, int32_t channels, int32_t length,
                                                int16_t *const *ppDst);
KRO_API KroStatus KRO_CALL krosInterleave_16s(const int16_t *const *ppSrc, int32_t channels, int32_t length,
                                              int16_t *pDst);
KRO_API KroStatus KRO_CALL krosInterleave_32f(const float *const *ppSrc, int32_t channels, int32_t length, float *pDst);

/* Interleaved integers to floats from -1, the smallest integer, to 1, the largest; 0 becomes half a step. Integers have
   16 bits, or 24 in three bytes with the lowest first. Any alignment will do. A channel count below 1 is -6. */
KRO_API KroStatus KRO_CALL krosSplitScaled_16s32f_D2L(const int16_t *pSrc, float *const *ppDst, int32_t channels,
                                                      int32_t length);
KRO_API KroStatus KRO_CALL krosSplitScaled_24s32f_D2L(const uint8_t *pSrc, float *const *ppDst, int32_t channels,
                                                      int32_t length);

/* The way back, to the nearest integer: what was split comes back unchanged. Floats beyond -1 and 1 become the ends of
   the range. NaN becomes the largest integer, or 0 on processors without SSE2. */
KRO_API KroStatus KRO_CALL krosJoinScaled_32f16s_D2L(const float *const *ppSrc, int32_t channels, int32_t length,
                                                     int16_t *pDst);
KRO_API KroStatus KRO_CALL krosJoinScaled_32f24s_D2L(const float *const *ppSrc, int32_t channels, int32_t length,
                                                     uint8_t *pDst);

#endif

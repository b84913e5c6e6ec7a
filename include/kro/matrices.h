/* Linear equations. */
#ifndef KRO_MATRICES_H
#define KRO_MATRICES_H

#include "kro/types.h"

/* Strides are in bytes and positive multiples of 8, else -182. Stride 1 leads from one row to the next, stride 2 from
   one element of a row or vector to the next: 8 for neighbours. With the strides of pSrc exchanged, the transposed
   matrix is factored. */

/* Factors a matrix of `order` rows and columns into L and U, with partial pivoting. Rows are not moved: pIndex receives
   `order` row numbers, and row pIndex[k] of pDst holds row k of both factors, L (whose diagonal of ones isn't stored)
   left of the diagonal and U from it on. pDst may be pSrc with the same strides.
   -195 when the matrix is singular; pDst and pIndex are then of no use. For orders 3 to 6 that means that no pivot of
   2^-1021 or more is left, but for all other orders none above 2^-52: scale matrices of small elements before. Rounding
   often leaves a tiny pivot in place of 0: then a singular matrix passes, as {1, 2, 3; 4, 5, 6; 7, 8, 9} does. */
KRO_API KroStatus KRO_CALL kromLUDecomp_m_64f(const double *pSrc, int32_t srcStride1, int32_t srcStride2,
                                              int32_t *pIndex, double *pDst, int32_t dstStride1, int32_t dstStride2,
                                              int32_t order);

/* Solves A x = b with the factors and row numbers that kromLUDecomp_m_64f made of A, for one b. pDst receives x and may
   be pB with the same stride. The row numbers are not checked. */
KRO_API KroStatus KRO_CALL kromLUBackSubst_mv_64f(const double *pLU, int32_t luStride1, int32_t luStride2,
                                                  const int32_t *pIndex, const double *pB, int32_t bStride2,
                                                  double *pDst, int32_t dstStride2, int32_t order);

#endif

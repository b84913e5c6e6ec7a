/* Images: filters, morphology, resizing, rotation, perspective, 16-bit pixels. */
#ifndef KRO_IMAGES_H
#define KRO_IMAGES_H

#include "kro/types.h"

/* How resizing, rotation and perspective compute a pixel between others; each function says which it offers. */
enum {
    kroInterNearest = 1,
    kroInterLinear = 2,
    kroInterCubic = 4, /* through four pixels (Lagrange) */
    kroInterCubicBSpline = 5,
    kroInterCubicCatmullRom = 6,
    kroInterCubicB05C03 = 7, /* B = 1/2, C = 3/10 */
    kroInterSuper = 8,       /* the mean of all that a pixel covers, for reductions */
    kroInterLanczos = 16,    /* three lobes */

    /* At most one of these may be added. */
    kroInterAntialias = 0x20000000,
    kroInterCoverageEdge = 0x40000000,
    kroInterSmoothEdge = -0x7FFFFFFF - 1
};

/* Filters and morphology */

/* Smoothing (Gauss, Lowpass) and edges (Hipass, Laplace) with a mask of 3x3 (33) or 5x5 pixels (55); any other mask is
   -33. Channels are filtered each by itself. Every pixel that a mask covers is read, so the rows and pixels around the
   region, one for 3x3 and two for 5x5, must exist. Source and destination may be the same image (pointer and step) but
   must not overlap otherwise. Steps are the bytes from one row to the next, at least 1. -9 when a few rows of memory
   can't be had. */
KRO_API KroStatus KRO_CALL kroiFilterGauss_8u_C1R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                                  ImageSize roiSize, int32_t mask);
KRO_API KroStatus KRO_CALL kroiFilterGauss_8u_C3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                                  ImageSize roiSize, int32_t mask);
KRO_API KroStatus KRO_CALL kroiFilterGauss_8u_C4R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                                  ImageSize roiSize, int32_t mask);
KRO_API KroStatus KRO_CALL kroiFilterHipass_8u_C1R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                                   ImageSize roiSize, int32_t mask);
KRO_API KroStatus KRO_CALL kroiFilterHipass_8u_C3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                                   ImageSize roiSize, int32_t mask);
KRO_API KroStatus KRO_CALL kroiFilterHipass_8u_C4R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                                   ImageSize roiSize, int32_t mask);
KRO_API KroStatus KRO_CALL kroiFilterLaplace_8u_C1R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst,
                                                    int32_t dstStep, ImageSize roiSize, int32_t mask);
KRO_API KroStatus KRO_CALL kroiFilterLaplace_8u_C3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst,
                                                    int32_t dstStep, ImageSize roiSize, int32_t mask);
KRO_API KroStatus KRO_CALL kroiFilterLaplace_8u_C4R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst,
                                                    int32_t dstStep, ImageSize roiSize, int32_t mask);
KRO_API KroStatus KRO_CALL kroiFilterLowpass_8u_C1R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst,
                                                    int32_t dstStep, ImageSize roiSize, int32_t mask);
KRO_API KroStatus KRO_CALL kroiFilterLowpass_8u_C3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst,
                                                    int32_t dstStep, ImageSize roiSize, int32_t mask);

/* Every pixel becomes the largest (Dilate) or smallest (Erode) of the 3x3 around it. The pixels around the region are
   read and must exist; the step must hold the row and one pixel on either side, else -37. */
KRO_API KroStatus KRO_CALL kroiDilate3x3_8u_C1IR(uint8_t *pSrcDst, int32_t srcDstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiErode3x3_8u_C1IR(uint8_t *pSrcDst, int32_t srcDstStep, ImageSize roiSize);

/* Resizing */

/* Rotation and perspective */

/* 16-bit pixels */

#endif

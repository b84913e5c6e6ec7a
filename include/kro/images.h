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

/* Resizing */

/* Rotation and perspective */

/* 16-bit pixels */

#endif

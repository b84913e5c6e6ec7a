/* Images: filters, morphology, resizing, rotation, perspective, 16-bit pixels. */
#ifndef KRO_IMAGES_H
#define KRO_IMAGES_H

#include "kro/types.h"

/* Filters and morphology */

/* Resizing */

/* Rotation and perspective */

/* 16-bit pixels */

#endif

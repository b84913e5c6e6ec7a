/*
 * Defines warps(), which hands out the rotation and warp tables by variant.
 */
#include "image/geometry/warps.h"

#include "core/dispatch.h"

KRO_TABLES(Warps, kWarps, warps)

// Hands out each variant's tables of kernels, most of which no export reaches.
#include "core/dispatch.h"
#include "image/filters/filter_kernels.h"
#include "image/geometry/warps.h"
#include "image/pixelops/pixel_kernels.h"
#include "image/resize/resamplers.h"

KRO_TABLES(FilterKernels, filterKernelTable, filterKernels)
KRO_TABLES(Resamplers, resamplerTable, resamplers)
KRO_TABLES(Warps, warpTable, warps)
KRO_TABLES(PixelKernels, pixelKernelTable, pixelKernels)

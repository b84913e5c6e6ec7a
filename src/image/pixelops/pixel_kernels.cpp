/*
 * Defines the lookup that returns the kernel table of a variant.
 */
#include "image/pixelops/pixel_kernels.h"

#include "core/dispatch.h"

KRO_TABLES(PixelKernels, pixelKernelTable, pixelKernels)

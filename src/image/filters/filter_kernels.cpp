/*
 * Lets filterKernels() find the filterKernelTable of a variant by number.
 */
#include "image/filters/filter_kernels.h"

#include "core/dispatch.h"

KRO_TABLES(FilterKernels, filterKernelTable, filterKernels)

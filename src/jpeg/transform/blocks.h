// The transforms of blocks of 8x8, in the arithmetic of this variant.
#pragma once

#include "simd/registers.h"
#if KRO_SIMD
#include "jpeg/transform/dct_lanes.h"
#else
#include "jpeg/transform/dct_generic.h"
#endif

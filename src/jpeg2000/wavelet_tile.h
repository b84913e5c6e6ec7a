// The work buffers of the whole-tile wavelets.
#pragma once

#include "core/variant.h"

namespace kro::KRO_VARIANT::jpeg2000 {

// Bytes from row to row of a tile's copy.
inline int64_t tileCopyStep(int64_t width, int64_t sampleSize) { return (width * sampleSize + 31) & ~int64_t{31}; }

}  // namespace kro::KRO_VARIANT::jpeg2000

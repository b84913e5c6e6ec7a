// The weights of Lagrange interpolation, which all variants share.
#pragma once

#include <cstdint>

namespace kro::warp {

// The weights, times 16384, of the first two of four pixels for a point d / 512 pixels from the first. The other two
// have those of 1536 - d in reverse.
struct LagrangeWeights {
    int16_t at[1537][2];
};
extern const LagrangeWeights CubicLagrangeWeightTable;

}  // namespace kro::warp

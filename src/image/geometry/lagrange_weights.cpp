#include "image/geometry/lagrange_weights.h"

namespace kro::warp {

namespace {

// The nearest whole number to v / 49152. No weight falls on a half.
constexpr int16_t scaled(int64_t v) { return static_cast<int16_t>((v + (v < 0 ? -24576 : 24576)) / 49152); }

constexpr LagrangeWeights makeWeights() {
    LagrangeWeights weights{};
    for (int64_t d = 0; d <= 1536; d++) {
        weights.at[d][0] = scaled(-(d - 512) * (d - 1024) * (d - 1536));
        weights.at[d][1] = scaled(3 * d * (d - 1024) * (d - 1536));
    }
    return weights;
}

}  // namespace

constexpr LagrangeWeights CubicLagrangeWeightTable = makeWeights();

}  // namespace kro::warp

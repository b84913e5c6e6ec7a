// The weights of cubic and Lanczos interpolation without antialiasing: those of the four or six pixels around each
// position, out of the way from the pixel before it to the position, its fraction. They depend on nothing else.
#pragma once

#include "core/variant.h"
#include "kro/images.h"

namespace kro::KRO_VARIANT::resize {

// Each makes the weights of `count` positions.
using WeightBuilder = void(const float *fractions, int32_t count, float *weights);
WeightBuilder CubicWeightsLagrange, CubicWeightsBSpline, CubicWeightsCatmullRom, CubicWeightsB05C03,
    BuildLanczosWeights;

// The builder for a method that has one.
inline WeightBuilder *weightBuilderOf(int32_t method) {
    return method == kroInterCubic             ? CubicWeightsLagrange
           : method == kroInterCubicBSpline    ? CubicWeightsBSpline
           : method == kroInterCubicCatmullRom ? CubicWeightsCatmullRom
           : method == kroInterCubicB05C03     ? CubicWeightsB05C03
                                               : BuildLanczosWeights;
}

}  // namespace kro::KRO_VARIANT::resize

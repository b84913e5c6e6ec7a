// Cubic interpolation of one pixel, from taps anywhere.
#pragma once

#include "image/geometry/warps.h"

namespace kro::KRO_VARIANT::warp {

void WarpPixelLagrange(const WarpPixel &);
void WarpPixelCatmullRom(const WarpPixel &);
void WarpPixelLagrangeTable(const WarpPixel &);
void WarpPixelLagrangePoly(const WarpPixel &);

}  // namespace kro::KRO_VARIANT::warp

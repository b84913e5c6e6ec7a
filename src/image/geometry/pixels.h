// Single pixels: cubic interpolation from taps anywhere, and blending along the edge of a picture.
#pragma once

#include "image/geometry/warps.h"

namespace kro::KRO_VARIANT::warp {

void WarpPixelLagrange(const WarpPixel &);
void WarpPixelCatmullRom(const WarpPixel &);
void WarpPixelLagrangeTable(const WarpPixel &);
void WarpPixelLagrangePoly(const WarpPixel &);

void WarpSmoothEdge(void *dst, int32_t dstStep, GeomLayoutCode, const double *quad, WarpBox region, bool orientation);

}  // namespace kro::KRO_VARIANT::warp

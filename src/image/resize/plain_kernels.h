// Kernels for every sample type and layout, in plain loops: what no exported function reaches needn't be fast.
#pragma once

#include "image/resize/box_walk.h"

namespace kro::KRO_VARIANT::resize {

// `scale` is the inverse of a box's area.
template <class T>
KroStatus ResizeSuperSample(Image<const T> src, Image<T> dst, const BoxAxis &x, const BoxAxis &y, int pixelStride,
                            int channels, double scale);

template <class T>
KroStatus ResizeAntialiasKernel(const ResizeCall &call);

}  // namespace kro::KRO_VARIANT::resize

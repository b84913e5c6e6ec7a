// What filters, resizing, geometry and pixel operations share: the view of an image and the layouts of its pixels.
#pragma once

#include "core/variant.h"

namespace kro::KRO_VARIANT::image {

// Rows of samples at any address. The step from one to the next is in bytes and may be negative.
template <class T>
struct Image {
    T *origin;
    ptrdiff_t step;

    T *row(ptrdiff_t y) const { return rowAt(origin, step, y); }
};

// How the samples of a pixel lie, and how many of them are written. Planes are images of one channel each.
template <int stride, int written>
struct Layout {
    static constexpr int pixelStride = stride, channels = written;
};
using C1 = Layout<1, 1>;
using C3 = Layout<3, 3>;
using C4 = Layout<4, 4>;
using AC4 = Layout<4, 3>;  // the fourth sample keeps its value

}  // namespace kro::KRO_VARIANT::image

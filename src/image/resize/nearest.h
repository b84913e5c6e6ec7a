// Nearest neighbours.
#pragma once

#include "image/resize/picker.h"

namespace kro::KRO_VARIANT {

// The source pixel for destination pixel begin + i; a centre on a boundary takes the lower one.
inline int nearestPixel(const Axis &axis, int i) {
    return static_cast<int>(clamp(axis.centre(i) - 1e-10, 0.0, axis.size - 1.0));
}

// C bytes a pixel.
template <int C>
KroStatus resizeNearest(Image<const uint8_t> src, Image<uint8_t> dst, const Axis &x, const Axis &y, WorkBuffer &work) {
    uint8_t *table;
    const size_t least = 4 * size_t(x.count), room = work.size() > least + 16 ? work.size() - 16 : least;
    if (!work.arrays(table, room)) return kroStatusNoMemory;
    const auto position = [&](int i) { return ptrdiff_t{C} * nearestPixel(x, i); };
    const Picker<C> pick(x.count, position, ptrdiff_t{C} * x.size, table, room);
    int previous = -1;
    for (int i = 0; i < y.count; i++) {
        const int line = nearestPixel(y, i);
        if (line == previous)
            std::memcpy(dst.row(i), dst.row(i - 1), ptrdiff_t{C} * x.count);
        else
            pick(src.row(line), 0, x.count, dst.row(i));
        previous = line;
    }
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

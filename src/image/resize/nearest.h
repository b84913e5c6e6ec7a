// Nearest neighbours.
#pragma once

#include "image/resize/picker.h"
#include "image/resize/whole_ratios.h"

namespace kro::KRO_VARIANT::resize {

// Element i of a row comes from sample column(i) of `size`; the columns are asked for in turn. So are the rows, from a
// copy of `rows` for each strip: strips keep the tables on the stack.
template <class L, class T, class Columns, class Rows>
void copyNearest(Image<const T> src, Image<T> dst, ptrdiff_t width, Columns column, ptrdiff_t size, int height,
                 const Rows &rows) {
    using Pick = Picker<T, L, 1>;
    constexpr ptrdiff_t strip = 4096;
    for (ptrdiff_t left = 0; left < width; left += strip, dst.origin += strip * L::channels) {
        const ptrdiff_t count = least(strip, width - left);
        int32_t first[strip];
        alignas(32) uint8_t table[Pick::tableSize(strip)];
        for (ptrdiff_t i = 0; i < count; i++) first[i] = column(left + i);
        const Pick pick(first, count, size, height, table);
        Rows row = rows;
        for (int i = 0, previous = -1; i < height; i++) {
            const int line = row(i);
            if (line == previous)
                std::memcpy(dst.row(i), dst.row(i - 1), count * L::channels * sizeof(T));
            else
                pick(src.row(line), 0, count, dst.row(i));
            previous = line;
        }
    }
}

// The source pixel of destination pixel i. A centre on a boundary takes the lower one.
inline int32_t nearestPixel(const Axis &axis, int i) {
    return static_cast<int32_t>(clamp(axis.centre(i) - 1e-10, 0.0, axis.size - 1.0));
}

template <class L, class T>
void resizeNearest(Image<const T> src, Image<T> dst, const Axis &x, const Axis &y) {
    const auto column = [=](int i) { return L::channels * nearestPixel(x, i); };
    const auto row = [=](int i) { return nearestPixel(y, i); };
#if KRO_SIMD
    if (L::channels * sizeof(T) == 4 && doublePixels(src, dst, x, y.count, row)) return;
#endif
    copyNearest<L>(src, dst, x.count, column, ptrdiff_t{L::channels} * x.size, y.count, row);
}

}  // namespace kro::KRO_VARIANT::resize

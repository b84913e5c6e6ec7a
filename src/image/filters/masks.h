// The masks of the fixed filters. A mask is applied row by row: a row kernel makes what one source row adds to a
// destination row, which is complete when all rows under the mask have added theirs.
#pragma once

#include <cstdlib>

#include "image/filters/sums.h"

namespace kro::KRO_VARIANT::filters {

// Every mask is symmetric, so a quarter says it all: weight[j][i] lies j rows and i pixels from the mask's corner.
// The weights add up to the divisor where they smooth, else to 0.
template <int r, int d>
struct Mask {
    static constexpr int radius = r, divisor = d;
    static constexpr bool smooths = d > 1, isLaplace = false;
};

struct Gauss3x3 : Mask<1, 16> {
    static constexpr int weight[2][2] = {{1, 2}, {2, 4}};
};
struct Lowpass3x3 : Mask<1, 9> {
    static constexpr int weight[2][2] = {{1, 1}, {1, 1}};
};
struct Laplace3x3 : Mask<1, 1> {  // the 3x3 high-pass too
    static constexpr int weight[2][2] = {{-1, -1}, {-1, 8}};
    static constexpr bool isLaplace = true;
};
struct Gauss5x5 : Mask<2, 571> {
    static constexpr int weight[3][3] = {{2, 7, 12}, {7, 31, 52}, {12, 52, 127}};
};
struct Lowpass5x5 : Mask<2, 25> {
    static constexpr int weight[3][3] = {{1, 1, 1}, {1, 1, 1}, {1, 1, 1}};
};
struct Hipass5x5 : Mask<2, 1> {
    static constexpr int weight[3][3] = {{-1, -1, -1}, {-1, -1, -1}, {-1, -1, 24}};
};
struct Laplace5x5 : Mask<2, 1> {
    static constexpr int weight[3][3] = {{-1, -3, -4}, {-3, 0, 6}, {-4, 6, 20}};
    static constexpr bool isLaplace = true;
};

// A sum under a mask, before anything is added. Its width decides the speed: bytes get the narrowest that holds all.
template <class M, class T>
constexpr auto emptySum() {
    if constexpr (std::is_floating_point_v<T>)
        return Single{};
    else if constexpr (sizeof(T) > 1)
        return int32_t();
    else if constexpr (!M::smooths)
        return int16_t();
    else if constexpr (M::divisor * UINT8_MAX <= UINT16_MAX)
        return uint16_t();
    else
        return uint32_t();
}
template <class M, class T>
using SumOf = decltype(emptySum<M, T>());

// The Laplace sums of floats, each layout with its own order of additions.
template <int pixelStride>
inline Single laplaceSum(int row, Single outer, Single inner, Single middle) {
    const Single negated = -1 * outer, inner3 = 3 * inner, middle3 = 3 * middle;
    if (row == 1) return 3 * negated + 2 * middle3;
    if constexpr (pixelStride == 1) {
        if (row == 0) return (negated - inner3) - 4 * middle;
        return (2 * inner3 + 4 * negated) + (4 * middle3 + 8 * middle);
    } else if constexpr (pixelStride == 3) {
        const Single middle4 = middle3 + middle;
        if (row == 0) return (negated - inner3) - middle4;
        return (2 * inner3 + (3 * negated + negated)) + (4 * middle3 + 2 * middle4);
    } else {
        if (row == 0) return ((negated - inner3) - middle) - middle3;
        return ((3 * negated + negated) + 2 * inner3) + 20 * middle;
    }
}

// What the source samples around p add to a sum that sees them through this row of the mask's quarter.
template <class M, int pixelStride, class T>
inline Term<T> rowKernel(int row, const T *p) {
    constexpr ptrdiff_t pixel = pixelStride, edge = M::radius * pixel;
    const auto &weight = M::weight[row];
    const auto outer = sampleAt(p - edge) + sampleAt(p + edge), middle = sampleAt(p);
    if constexpr (M::radius == 1) {
        return weight[0] * outer + weight[1] * middle;
    } else {
        const auto inner = sampleAt(p - pixel) + sampleAt(p + pixel);
        if constexpr (std::is_same_v<M, Laplace5x5> && std::is_floating_point_v<T>)
            return laplaceSum<pixelStride>(row, outer, inner, middle);
        else
            return weight[0] * outer + weight[1] * inner + weight[2] * middle;
    }
}

// A whole sum as a sample. Means never leave the samples' range.
template <class M, class T, class Total>
inline T result(Total sum) {
    if constexpr (M::smooths)
        return static_cast<T>(divided<M::divisor>(sum));
    else
        return toSample<T>(sum);
}

// Filters an image without memory for sums: each result reads all samples under the mask. Source and destination must
// not overlap.
template <class M, class Layout, class T>
void filterDirectly(Image<const T> src, Image<T> dst, int32_t width, int32_t height) {
    constexpr int r = M::radius;
    for (ptrdiff_t y = 0; y < height; y++)
        for (ptrdiff_t x = 0; x < static_cast<ptrdiff_t>(width) * Layout::pixelStride; x++) {
            if (!isWritten<Layout>(x)) continue;
            auto sum = emptySum<M, T>();
            for (int row = -r; row <= r; row++)
                sum += rowKernel<M, Layout::pixelStride>(r - std::abs(row), src.row(y + row) + x);
            store(dst.row(y) + x, result<M, T>(sum));
        }
}

}  // namespace kro::KRO_VARIANT::filters

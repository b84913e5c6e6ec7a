// The walk of filters over an image. It reads every source row once, from the top, and keeps sums for the destination
// rows that see it, so source and destination may be the same image.
#pragma once

#include <cstring>

#include "core/memory.h"
#include "image/common/images.h"

namespace kro::KRO_VARIANT::filters {

// Gives every source row that the region sees to `enter`, with the sums that wait for it: while source row y enters,
// row k of the 2 * radius rows of sums belongs to destination row y - radius + k. The first of them is complete then
// and goes to the destination, and the others move up.
template <int radius, class Total, class Layout, class S, class D, class Enter>
KroStatus filterRows(image::Image<const S> src, image::Image<D> dst, int32_t width, int32_t height, Layout,
                     Enter enter) {
    constexpr bool keepsFourth = Layout::channels < Layout::pixelStride;
    const int64_t samples = static_cast<int64_t>(width) * Layout::pixelStride;
    const Buffer<Total> sums(samples * (2 * radius + 1));
    if (!sums) return kroStatusNoMemory;
    const ptrdiff_t length = samples;
    std::memset(sums, 0, length * (2 * radius + 1) * sizeof(Total));
    // For rows above the region, and for those of which a part is written.
    auto *const spare = reinterpret_cast<D *>(sums + 2 * radius * length);
    for (int64_t y = -radius; y < int64_t{height} + radius; y++) {
        const bool inRegion = y >= radius;
        D *const results = inRegion ? dst.row(y - radius) : spare;
        enter(src.row(y), sums, keepsFourth ? spare : results, length);
        if (keepsFourth && inRegion)
            for (ptrdiff_t x = 0; x < length; x += 4) std::memcpy(results + x, spare + x, 3 * sizeof(D));
    }
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT::filters

// The walk of all filters over an image. A row of the source adds to every row of the destination that sees it, so
// source and destination may be the same image.
#pragma once

#include <cstring>

#include "core/memory.h"
#include "core/variant.h"

namespace kro::KRO_VARIANT::filters {

// Gives every source row that the region sees to `enter` once, from the top, with its destination and the 2 * radius
// rows of sums that wait for more. A source row completes the destination row `radius` above it.
template <int radius, class Sum, class Enter>
KroStatus filterRows(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep, ImageSize roiSize,
                     int channels, Enter enter) {
    const int64_t samples = static_cast<int64_t>(roiSize.width) * channels;
    const Buffer<Sum> waiting(samples * (2 * radius + 1));
    if (!waiting) return kroStatusNoMemory;
    const ptrdiff_t length = samples;
    std::memset(waiting, 0, length * (2 * radius + 1) * sizeof(Sum));
    // The first rows complete nothing that is wanted.
    auto *const unwanted = reinterpret_cast<uint8_t *>(waiting + 2 * radius * length);
    for (ptrdiff_t y = -radius; y < static_cast<ptrdiff_t>(roiSize.height) + radius; y++)
        enter(rowAt(pSrc, srcStep, y), waiting, y < radius ? unwanted : rowAt(pDst, dstStep, y - radius), length);
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT::filters

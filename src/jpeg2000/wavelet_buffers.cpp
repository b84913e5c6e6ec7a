// The sizes of the whole-tile wavelets' work buffers.
#include <algorithm>

#include "jpeg2000/wavelet_tile.h"

namespace kro::KRO_VARIANT {

using namespace jpeg2000;

namespace {

// A line of the tile with `margin` samples more; the smallest tiles need none. The forms with bands also copy the tile.
KroStatus bufferSize(const ImageRect *pTileRect, int32_t *pSize, int sampleSize, int margin, int smallest, bool bands) {
    if (anyNull(pTileRect, pSize)) return kroStatusNullPointer;
    const int64_t width = pTileRect->width, height = pTileRect->height, longest = std::max(width, height);
    int64_t size = longest < smallest ? 0 : (longest + margin) * sampleSize;
    if (width < 0 || height < 0 || size > INT32_MAX) return kroStatusBadSize;
    if (bands) size += tileCopyStep(width, sampleSize) * height;
    if (size > INT32_MAX) return kroStatusBadSize;
    *pSize = static_cast<int32_t>(size);
    return kroStatusOk;
}

}  // namespace

#define KRO_BUFFER_SIZE(name, ...)                                        \
    KroStatus KRO_CALL name(const ImageRect *pTileRect, int32_t *pSize) { \
        return bufferSize(pTileRect, pSize, __VA_ARGS__);                 \
    }

KRO_BUFFER_SIZE(kroiWTGetBufSize_B53_JPEG2K_16s_C1IR, 2, 4, 3, false)
KRO_BUFFER_SIZE(kroiWTGetBufSize_B53_JPEG2K_32s_C1IR, 4, 4, 3, false)
KRO_BUFFER_SIZE(kroiWTGetBufSize_D97_JPEG2K_16s_C1IR, 2, 8, 2, false)
KRO_BUFFER_SIZE(kroiWTGetBufSize_D97_JPEG2K_32s_C1IR, 4, 8, 2, false)
KRO_BUFFER_SIZE(kroiWTGetBufSize_B53_JPEG2K_16s_C1R, 2, 4, 3, true)
KRO_BUFFER_SIZE(kroiWTGetBufSize_B53_JPEG2K_32s_C1R, 4, 4, 3, true)
KRO_BUFFER_SIZE(kroiWTGetBufSize_D97_JPEG2K_16s_C1R, 2, 8, 2, true)
KRO_BUFFER_SIZE(kroiWTGetBufSize_D97_JPEG2K_32s_C1R, 4, 8, 2, true)

}  // namespace kro::KRO_VARIANT

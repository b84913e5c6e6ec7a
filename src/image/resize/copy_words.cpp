/*
 * Copies runs of 2- or 4-byte elements through one shared routine, which checks its arguments
 * first.
 */
#include <cstring>

#include "image/resize/resamplers.h"

namespace kro {

static KroStatus copyWords(const void *src, void *dst, int32_t count, size_t size) {
    if (!src || !dst) return kroStatusNullPointer;
    if (count < 1) return kroStatusBadSize;
    // The ranges may overlap. A negative count, converted to size_t here, would become a huge
    // length, so the check above must come first.
    std::memmove(dst, src, count * size);
    return kroStatusOk;
}

KroStatus CopyWords16(const void *src, void *dst, int32_t count) { return copyWords(src, dst, count, 2); }
KroStatus CopyWords32(const void *src, void *dst, int32_t count) { return copyWords(src, dst, count, 4); }

}  // namespace kro

#include "signal/channels.h"

namespace kro::KRO_VARIANT {

using namespace signal;

namespace {

template <class T>
KroStatus check(const void *interleaved, T *const *arrays, int32_t channels, int32_t length) {
    if (anyNull(arrays, interleaved)) return kroStatusNullPointer;
    if (channels < 1) return kroStatusBadChannelCount;
    if (length < 1) return kroStatusBadSize;
    uintptr_t addresses = reinterpret_cast<uintptr_t>(interleaved);
    for (ptrdiff_t k = 0; k < channels; k++) {
        if (!arrays[k]) return kroStatusNullPointer;
        addresses |= reinterpret_cast<uintptr_t>(arrays[k]);
    }
    return addresses % 16 ? kroStatusMisaligned : kroStatusOk;
}

}  // namespace

KroStatus KRO_CALL krosInterleave_16s(const int16_t *const *ppSrc, int32_t channels, int32_t length, int16_t *pDst) {
    const KroStatus status = check(pDst, ppSrc, channels, length);
    if (status >= 0) interleave(ppSrc, channels, length, pDst, same);
    return status;
}

KroStatus KRO_CALL krosInterleave_32f(const float *const *ppSrc, int32_t channels, int32_t length, float *pDst) {
    const KroStatus status = check(pDst, ppSrc, channels, length);
    if (status >= 0) interleaveFloats(ppSrc, channels, length, pDst);
    return status;
}

KroStatus KRO_CALL krosDeinterleave_16s(const int16_t *pSrc, int32_t channels, int32_t length, int16_t *const *ppDst) {
    const KroStatus status = check(pSrc, ppDst, channels, length);
    if (status >= 0) deinterleave(pSrc, channels, length, ppDst, same);
    return status;
}

}  // namespace kro::KRO_VARIANT

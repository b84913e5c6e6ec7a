// Moves samples between one interleaved array and an array a channel.
#include "signal/channels.h"

namespace kro::KRO_VARIANT {

using namespace signal;

namespace {

// ORs the addresses together, so that one test of the low four bits covers them all: 0x1000 and
// 0x2008 give 0x3008, whose remainder by 16 is 8. `arrays` itself must not be null; a null among
// its entries wins over misalignment.
template <class T>
KroStatus checkAddresses(const void *interleaved, T *const *arrays, ptrdiff_t channels) {
    uintptr_t addresses = reinterpret_cast<uintptr_t>(interleaved);
    for (ptrdiff_t k = 0; k < channels; k++) {
        if (!arrays[k]) return kroStatusNullPointer;
        addresses |= reinterpret_cast<uintptr_t>(arrays[k]);
    }
    return addresses % 16 ? kroStatusMisaligned : kroStatusOk;
}

// The counts are tested before checkAddresses reads the array of pointers, so it is read only if
// it should have an entry. The first failing test decides: 0 channels with length 0 give
// kroStatusBadChannelCount.
template <class T>
KroStatus check(const void *interleaved, T *const *arrays, int32_t channels, int32_t length) {
    if (anyNull(arrays, interleaved)) return kroStatusNullPointer;
    if (channels < 1) return kroStatusBadChannelCount;
    return length < 1 ? kroStatusBadSize : checkAddresses(interleaved, arrays, channels);
}

// Looks at the two outer pointers and the counts alone, so the pointers within the array must be
// valid already. Both counts share one status.
KroStatus checkKernel(const void *interleaved, const void *arrays, int32_t channels, int32_t length) {
    if (anyNull(arrays, interleaved)) return kroStatusKernelNullPointer;
    return channels < 1 || length < 1 ? kroStatusKernelBadSize : kroStatusOk;
}

// As integers, since the x87 unit changes signalling NaNs. Inlined into the checks, the loops would lack a register.
__attribute__((noinline)) void interleaveFloats(const float *const *ppSrc, ptrdiff_t channels, ptrdiff_t length,
                                                float *pDst) {
    interleave(reinterpret_cast<const int32_t *const *>(ppSrc), channels, length, reinterpret_cast<int32_t *>(pDst),
               Copy());
}

}  // namespace

KroStatus InterleaveKernel16sCn(const int16_t *const *ppSrc, int32_t channels, int32_t length, int16_t *pDst) {
    const KroStatus status = checkKernel(pDst, ppSrc, channels, length);
    if (status == kroStatusOk) interleave(ppSrc, channels, length, pDst, Copy());
    return status;
}

KroStatus InterleaveKernel32fCn(const float *const *ppSrc, int32_t channels, int32_t length, float *pDst) {
    KroStatus status = checkKernel(pDst, ppSrc, channels, length);
    if (status != kroStatusOk) return status;
    if (channels < 240) status = checkAddresses(pDst, ppSrc, channels);
    interleaveFloats(ppSrc, channels, length, pDst);
    return status;
}

KroStatus KRO_CALL krosInterleave_16s(const int16_t *const *ppSrc, int32_t channels, int32_t length, int16_t *pDst) {
    const KroStatus status = check(pDst, ppSrc, channels, length);
    // A status that isn't negative lets the copying go ahead and is still returned. The kernel's
    // own is dropped, as check has covered all that it tests.
    if (status >= 0) InterleaveKernel16sCn(ppSrc, channels, length, pDst);
    return status;
}

KroStatus KRO_CALL krosInterleave_32f(const float *const *ppSrc, int32_t channels, int32_t length, float *pDst) {
    const KroStatus status = check(pDst, ppSrc, channels, length);
    if (status >= 0) InterleaveKernel32fCn(ppSrc, channels, length, pDst);
    return status;
}

// The interleaved side is the source here, so the pointers that check tests one by one are the
// destinations.
KroStatus KRO_CALL krosDeinterleave_16s(const int16_t *pSrc, int32_t channels, int32_t length, int16_t *const *ppDst) {
    const KroStatus status = check(pSrc, ppDst, channels, length);
    if (status >= 0) deinterleave(pSrc, channels, length, ppDst, Copy());
    return status;
}

}  // namespace kro::KRO_VARIANT

// An integer n of b bits stands for (n + 1/2) / (2^(b-1) - 1/2), so that the ends of its range are -1 and 1.
#include "core/arithmetic.h"
#include "core/fpu.h"
#include "signal/channels.h"

namespace kro::KRO_VARIANT {

namespace {

// The lowest byte first.
struct Int24 {
    uint8_t bytes[3];
};

constexpr auto fromInt16 = [](int16_t n) -> float {
    return n * static_cast<Sum>(0x1.0001p-15) + static_cast<Sum>(0x1.0001p-16);
};

constexpr auto fromInt24 = [](Int24 n) -> float {
    const int32_t whole = n.bytes[0] | n.bytes[1] << 8 | static_cast<int8_t>(n.bytes[2]) * 65536;
    return whole * 0x1.000001000000Fp-23 + 0x1.000001000000Fp-24;
};

inline float clampToUnit(float v) {
    if (kWide && v != v) return 0;
    v = v < 1 ? v : 1;
    return v > -1 ? v : -1;
}

constexpr auto toInt16 = [](float v) -> int16_t {
    float scaled = clampToUnit(v) * 32767.5f - 0.5f;
#ifndef __SSE2_MATH__
    asm("" : "+m"(scaled));  // the x87 unit keeps more bits than a float has until it is stored
#endif
    return roundNearest(static_cast<Sum>(scaled));
};

constexpr auto toInt24 = [](float v) -> Int24 {
    const int32_t n = roundNearest(clampToUnit(v) * 8388607.5 - 0.5);
    return {{static_cast<uint8_t>(n), static_cast<uint8_t>(n >> 8), static_cast<uint8_t>(n >> 16)}};
};

// Rounds to nearest while it lives, whatever the caller has set. Functions that compute must not be inlined beside it:
// the compiler could move their operations.
class RoundingToNearest {
  public:
#ifdef __SSE2_MATH__
    RoundingToNearest() : previous(SetMxcsrMasked(0, 0x6000)) {}
    ~RoundingToNearest() { LoadMxcsr(previous); }
#else
    RoundingToNearest() : previous(SetX87ControlWordMasked(0, 0xC00)) {}
    ~RoundingToNearest() { LoadX87ControlWord(previous); }
#endif

  private:
    const uint32_t previous;
};

template <class T>
KroStatus check(const void *interleaved, T *const *arrays, int32_t channels, int32_t length) {
    if (!interleaved) return kroStatusNullPointer;
    if (channels < 1 || length < 1) return kroStatusBadSize;
    if (!arrays) return kroStatusNullPointer;
    for (ptrdiff_t k = 0; k < channels; k++)
        if (!arrays[k]) return kroStatusNullPointer;
    return kroStatusOk;
}

template <class T, class F>
KroStatus split(const T *pSrc, float *const *ppDst, int32_t channels, int32_t length, F convert) {
    const KroStatus status = check(pSrc, ppDst, channels, length);
    if (status == kroStatusOk) deinterleave(pSrc, channels, length, ppDst, convert);
    return status;
}

template <class T, class F>
__attribute__((noinline)) void joinRounded(const float *const *ppSrc, ptrdiff_t channels, ptrdiff_t length, T *pDst,
                                           F convert) {
    interleave(ppSrc, channels, length, pDst, convert);
}

template <class T, class F>
KroStatus join(const float *const *ppSrc, int32_t channels, int32_t length, T *pDst, F convert) {
    const KroStatus status = check(pDst, ppSrc, channels, length);
    if (status != kroStatusOk) return status;
    const RoundingToNearest rounding;
    joinRounded(ppSrc, channels, length, pDst, convert);
    return kroStatusOk;
}

}  // namespace

KroStatus KRO_CALL krosSplitScaled_16s32f_D2L(const int16_t *pSrc, float *const *ppDst, int32_t channels,
                                              int32_t length) {
    return split(pSrc, ppDst, channels, length, fromInt16);
}

KroStatus KRO_CALL krosSplitScaled_24s32f_D2L(const uint8_t *pSrc, float *const *ppDst, int32_t channels,
                                              int32_t length) {
    return split(reinterpret_cast<const Int24 *>(pSrc), ppDst, channels, length, fromInt24);
}

KroStatus KRO_CALL krosJoinScaled_32f16s_D2L(const float *const *ppSrc, int32_t channels, int32_t length,
                                             int16_t *pDst) {
    return join(ppSrc, channels, length, pDst, toInt16);
}

KroStatus KRO_CALL krosJoinScaled_32f24s_D2L(const float *const *ppSrc, int32_t channels, int32_t length,
                                             uint8_t *pDst) {
    return join(ppSrc, channels, length, reinterpret_cast<Int24 *>(pDst), toInt24);
}

}  // namespace kro::KRO_VARIANT

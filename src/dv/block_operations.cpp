// What a decoder does to single blocks of coefficients.
#include "core/variant.h"

namespace kro::KRO_VARIANT {

KroStatus KRO_CALL kroiQuantWeightBlockInv_DV100_16s_C1I(int16_t *pSrcDst, const int16_t *pWeights, int32_t quantStep) {
    if (anyNull(pSrcDst, pWeights)) return kroStatusNullPointer;
    auto *v = anyAddress(pSrcDst);
    const auto *weights = anyAddress(pWeights);
    const int16_t dc = v[0].v >> 5;
    for (int i = 0; i < 64; i++) {
        const int32_t amplitude = v[i].v >> 6;
        // What doesn't fit into 16 bits is cut at the end, or cut in between and limited at the end.
        if constexpr (kVariant == 0)
            v[i].v = static_cast<int32_t>(static_cast<uint32_t>(amplitude) * quantStep * weights[i].v) >> 5;
        else
            v[i].v = saturate<int16_t>(
                static_cast<int16_t>(amplitude * static_cast<int16_t>(quantStep)) * weights[i].v >> 5);
    }
    v[0].v = dc;
    return kroStatusOk;
}

KroStatus KRO_CALL kroiCountZeros8x8_16s_C1(const int16_t *pSrc, uint32_t *pCount) {
    if (anyNull(pSrc, pCount)) return kroStatusNullPointer;
    uint16_t zeros = 0;
    for (int i = 0; i < 64; i++) zeros += anyAddress(pSrc)[i].v == 0;
    store<uint32_t>(pCount, zeros);
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

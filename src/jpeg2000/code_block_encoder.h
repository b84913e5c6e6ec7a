// The record behind the encoder's state.
#pragma once

#include <cstring>

#include "core/variant.h"
#include "kro/jpeg2000.h"

struct EncodeCBState {
    struct Pass {
        int64_t gain;  // what the pass takes off the squared error, times 2^exponent
        int32_t exponent;
        int32_t rate;   // the bytes that a decoder needs for this pass and those before
        int32_t bytes;  // those written while it was coded
        int32_t segment;
    };

    char tag[4];
    int32_t gridRoom;  // bytes
    int32_t passCount, segmentCount;
    int32_t length, stored;  // bytes of the codeword
    Pass passes[3 * 31 - 2];
};

namespace kro::KRO_VARIANT::jpeg2000 {

constexpr char kEncoderTag[4] = {'D', 'S', 'M', 'L'};

inline KroStatus checkEncoder(const EncodeCBState *pState) {
    if (!pState) return kroStatusNullPointer;
    return std::memcmp(pState->tag, kEncoderTag, sizeof kEncoderTag) ? kroStatusContextMismatch : kroStatusOk;
}

// For the queries that take an index below `count` and write a result.
inline KroStatus checkQuery(const EncodeCBState *pState, const void *result, int32_t index,
                            int32_t EncodeCBState::*count) {
    if (const KroStatus status = checkEncoder(pState)) return status;
    if (!result) return kroStatusNullPointer;
    return index < 0 || index >= pState->*count ? kroStatusBadPassIndex : kroStatusOk;
}

}  // namespace kro::KRO_VARIANT::jpeg2000

// The only operation on the list of a move-to-front coder: callers move the values by themselves.
#include "core/memory.h"
#include "core/variant.h"

struct MTFState {
    uint8_t symbols[256];  // by rank
};

namespace kro::KRO_VARIANT {

namespace {

KroStatus MTFInit(MTFState *state) {
    if (!state) return kroStatusNullPointer;
    for (int rank = 0; rank < 256; rank++) state->symbols[rank] = static_cast<uint8_t>(rank);
    return kroStatusOk;
}

}  // namespace

KroStatus KRO_CALL krosMTFInitAlloc_8u(MTFState **ppState) {
    if (!ppState) return kroStatusNullPointer;
    *ppState = AllocWords<MTFState>(1);
    return *ppState ? MTFInit(*ppState) : kroStatusNoMemory;
}

}  // namespace kro::KRO_VARIANT

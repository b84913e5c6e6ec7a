#include "core/memory.h"
#include "core/variant.h"

struct MTFState {
    uint8_t symbols[256];  // by rank
};

namespace kro::KRO_VARIANT {

KroStatus KRO_CALL krosMTFInitAlloc_8u(MTFState **ppState) {
    if (!ppState) return kroStatusNullPointer;
    *ppState = AllocWords<MTFState>(1);
    if (!*ppState) return kroStatusNoMemory;
    for (int rank = 0; rank < 256; rank++) (*ppState)->symbols[rank] = static_cast<uint8_t>(rank);
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

// What the records of the deflate encoder and decoder have in common.
#pragma once

#include "core/variant.h"

// The pairs and the status that callers exchange through a record.
struct LZ77State {
    LZ77Pair *pairs;
    int32_t pairsPos, pairsLen;
    int32_t status;
};

namespace kro::KRO_VARIANT {

constexpr int kEncoderPairs = 65280, kDecoderPairs = 8192;  // room in the records themselves

}  // namespace kro::KRO_VARIANT

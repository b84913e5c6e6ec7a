// The Huffman codes that the deflate encoder writes.
#pragma once

#include "core/variant.h"

namespace kro::deflate {

// The bits of a code as they are written, first one lowest, and behind them their number: bits * 32 + number.
using WrittenCode = uint32_t;

// Literals, the block's end and match lengths from 3 on; distance symbols. Those of lengths include the extra bits.
struct BlockCodes {
    WrittenCode litLens[256 + 1 + 256], distances[30];
};

extern const BlockCodes fixedCodes;

// A dynamic block for certain pairs, and how much they take in each type of block, without headers.
struct DynamicBlock {
    BlockCodes codes;
    uint8_t header[288];  // without the first bit
    int32_t headerBits;
    uint64_t storedBits, fixedBits, dynamicBits;
};

// Whether deflate has codes for these pairs. The functions below count on it.
bool arePairsValid(const LZ77Pair *pairs, size_t count);

void buildDynamicBlock(const LZ77Pair *pairs, size_t count, DynamicBlock &block);

// By distance - 1 up to 256, then by 256 + (distance - 1) / 128.
struct DistanceSymbols {
    uint8_t symbols[512];
};
extern const DistanceSymbols distanceSymbols;

}  // namespace kro::deflate

namespace kro::KRO_VARIANT::deflate {

using namespace kro::deflate;

inline int distanceSymbol(unsigned distance) {
    return distanceSymbols.symbols[distance <= 256 ? distance - 1 : 256 + (distance - 1) / 128];
}

}  // namespace kro::KRO_VARIANT::deflate

// The Huffman codes that the deflate encoder writes.
#pragma once

#include "compression/deflate/alphabets.h"

namespace kro::deflate {

// A code as it is written: its first bit lowest, then extra bits where they are known.
struct HuffCode {
    uint32_t length : 5, code : 27;
};

// The codes of a block, by what they stand for.
struct BlockCodes {
    HuffCode literals[256 + 1];  // and the block's end
    HuffCode lengths[256];       // of matches, from 3 on, with their extra bits
    HuffCode distances[30];      // by symbol
};

extern const BlockCodes fixedCodes;

// A dynamic block for certain pairs, and how much they take in each type of block, without headers.
struct DynamicBlock {
    BlockCodes codes;
    uint8_t header[296];  // what follows the block's type
    int32_t headerBits;
    uint64_t storedBits, fixedBits, dynamicBits;
};

// Whether all of these are pairs of deflate.
bool arePairsValid(const LZ77Pair *pairs, size_t count);

// Whether all of them have codes here. Otherwise they aren't the pairs that the codes were made for.
bool haveCodes(const LZ77Pair *pairs, size_t count, const BlockCodes &codes);

// For valid pairs
void BuildDynamicBlockCodes(const LZ77Pair *pairs, size_t count, DynamicBlock &block);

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

inline bool hasCode(LZ77Pair v, const BlockCodes &codes) {
    if (!v.distance) return v.lengthOrLiteral < kEndOfBlock && codes.literals[v.lengthOrLiteral].length;
    return v.lengthOrLiteral >= kMinMatch && v.lengthOrLiteral <= kMaxMatch && v.distance <= kWindowSize &&
           codes.lengths[v.lengthOrLiteral - kMinMatch].length && codes.distances[distanceSymbol(v.distance)].length;
}

}  // namespace kro::KRO_VARIANT::deflate

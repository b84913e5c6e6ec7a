// The record of the deflate encoder.
#pragma once

#include "compression/deflate/alphabets.h"
#include "compression/deflate/encode_codes.h"
#include "compression/deflate/state.h"

namespace kro::KRO_VARIANT::deflate {

constexpr KroHuffMode kNoBlock = -1;

struct Encoder : LZ77State {
    int32_t level, checksumKind;
    uint32_t checksum, inputBytes;  // of all that was searched
    int32_t pendingInput;           // source bytes that the last search left

    // The search. Positions count the source's bytes modulo 2^32.
    uint32_t position, windowStart;  // of the next byte, and of the first one in the window
    uint32_t heads[32768];           // the last position of each hash
    uint32_t links[32768];  // by position, the one before it with the same hash, and the one before that; 16 bits each
    uint8_t window[65536];

    // The block coders
    int32_t blockOpened;              // the caller announced a block, which begins with the next call of its coder
    KroHuffMode codedBlock;           // the type of the Huffman block whose end is still to come
    int32_t pairsLeft;                // of that block
    int32_t storedBlock, storedLeft;  // whether a stored block isn't written yet, and the source that it still needs
    int32_t finalBlock;               // the last block that began is the stream's last
    int32_t trailerDue;
    BlockCodes codes;  // of the last dynamic block

    // The best type for pairs that aren't coded yet, and what their dynamic block would be
    KroHuffMode selectedMode;
    const LZ77Pair *selectedPairs;
    int32_t selectedCount;
    DynamicBlock selectedBlock;

    // Output that had no room yet: whole bytes, then less than one
    uint8_t queue[512];
    int32_t queueStart, queueEnd;
    uint32_t bits;
    int32_t bitCount;

    LZ77Pair ownPairs[kEncoderPairs];
};

// Forgets the source so far: nothing matches it any more.
inline void clearHistory(Encoder &s) {
    s.position = s.windowStart = 0;
    for (uint32_t &head : s.heads) head = -static_cast<uint32_t>(kWindowSize);
}

}  // namespace kro::KRO_VARIANT::deflate

// The record of the deflate encoder.
#pragma once

#include "compression/deflate/alphabets.h"
#include "compression/deflate/encode_codes.h"
#include "compression/deflate/state.h"

namespace kro::KRO_VARIANT::deflate {

// What is in progress. A block is, until its coder has returned its end: it may lack nothing but room for its last
// bytes.
enum Stage : int32_t {
    kBetweenBlocks,
    kInBlock,
    kInFinalBlock,
    kStreamEnded,
    kInTrailer  // a part of it waits for room
};

constexpr KroHuffMode kNoMode = -1;

struct Encoder : LZ77State {
    int32_t level, checksumKind;
    uint32_t checksum, inputBytes;  // of all that was searched
    int32_t pendingInput;           // source bytes that the last search left

    // The search. The tables hold positions modulo 2^32.
    uint64_t inputPosition, windowStart;  // of the next byte, and of the first one in the window
    uint32_t hashHeads[32768];            // the last position of each hash
    uint32_t chainLinks[32768];           // by position: the two before it with the same hash, the nearer one higher
    uint8_t window[65536];

    Stage stage;
    int32_t isAnnounced;    // whether the caller said that a block begins, which cuts off the pairs of the one before
    KroHuffMode blockType;  // of the last block that began
    int32_t sourceLeft;     // pairs or bytes that it lacks
    BlockCodes codes;       // of the last dynamic block
    // The last block's end code and what stands before it in the same byte; 0 if a whole byte ended there.
    int32_t bitsAtBlockEnd;

    // The best type for pairs that aren't coded yet, or kNoMode, and what their dynamic block would be
    KroHuffMode huffMode;
    const LZ77Pair *selectedPairs;
    int32_t selectedCount;
    DynamicBlock selectedBlock;

    // Output that had no room yet: whole bytes, then less than one
    uint8_t queue[512];
    int32_t queueStart, queueEnd;
    uint32_t bits;
    uint32_t bitCount;

    LZ77Pair ownPairs[kEncoderPairs];
};

inline void clearHashHeads(Encoder &s) {
    s.inputPosition = 0;
    for (uint32_t &head : s.hashHeads) head = -static_cast<uint32_t>(kWindowSize);
}

// Forgets the source so far: the next position is too far from all others. The table holds 32 bits of each, and what
// was never seen counts as 2^32 - 32768. A source that gets there must have begun a whole window before, since a link
// from there may lead as far back.
inline void clearHistory(Encoder &s) {
    s.inputPosition += kWindowSize;
    if (s.inputPosition > UINT32_MAX - 2 * kWindowSize) clearHashHeads(s);
    s.windowStart = s.inputPosition;
}

}  // namespace kro::KRO_VARIANT::deflate

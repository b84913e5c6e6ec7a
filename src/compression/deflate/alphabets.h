// The alphabets of deflate blocks (RFC 1951, sections 3.2.5 to 3.2.7).
#pragma once

#include "core/variant.h"
#include "kro/compression.h"

namespace kro::KRO_VARIANT::deflate {

constexpr size_t kWindowSize = 32768;  // the farthest distance
constexpr int kMinMatch = 3, kMaxMatch = 258;
constexpr int32_t kMaxStoredLength = 65535;  // of a block

// Literals are the symbols 0 .. 255, lengths begin after the end of the block.
constexpr int kEndOfBlock = 256, kFirstLength = 257;
constexpr int kLengthSymbols = 29, kLitLenSymbols = kFirstLength + kLengthSymbols, kDistanceSymbols = 30;
constexpr int kCodeLengthSymbols = 19;
constexpr int kMaxCodeBits = 15;

constexpr uint16_t kLengthBases[kLengthSymbols] = {3,  4,  5,  6,  7,  8,  9,  10, 11,  13,  15,  17,  19,  23, 27,
                                                   31, 35, 43, 51, 59, 67, 83, 99, 115, 131, 163, 195, 227, 258};
constexpr uint8_t kLengthExtraBits[kLengthSymbols] = {0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2,
                                                      2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5, 0};
constexpr uint16_t kDistanceBases[kDistanceSymbols] = {1,    2,    3,    4,    5,    7,    9,    13,    17,    25,
                                                       33,   49,   65,   97,   129,  193,  257,  385,   513,   769,
                                                       1025, 1537, 2049, 3073, 4097, 6145, 8193, 12289, 16385, 24577};
constexpr uint8_t kDistanceExtraBits[kDistanceSymbols] = {0, 0, 0, 0, 1, 1, 2, 2,  3,  3,  4,  4,  5,  5,  6,
                                                          6, 7, 7, 8, 8, 9, 9, 10, 10, 11, 11, 12, 12, 13, 13};

// What a block's header says it is, in two bits.
enum BlockType { kStoredBlock = 0, kFixedBlock = 1, kDynamicBlock = 2 };

// The order in which a dynamic block's header gives the lengths of the code-length code.
constexpr uint8_t kCodeLengthOrder[kCodeLengthSymbols] = {16, 17, 18, 0, 8,  7, 9,  6, 10, 5,
                                                          11, 4,  12, 3, 13, 2, 14, 1, 15};

// Its symbols up to 15 are lengths. 16 repeats the last one 3 to 6 times, 17 and 18 give 3 to 10 and 11 to 138 zeros.
constexpr int codeLengthExtraBits(int symbol) { return symbol < 16 ? 0 : symbol == 16 ? 2 : symbol == 17 ? 3 : 7; }

// The lengths of the fixed code.
constexpr int fixedLitLenBits(int symbol) { return symbol < 144 ? 8 : symbol < 256 ? 9 : symbol < 280 ? 7 : 8; }
constexpr int kFixedDistanceBits = 5;

}  // namespace kro::KRO_VARIANT::deflate

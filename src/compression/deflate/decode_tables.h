// Tables that decode the Huffman codes of deflate blocks with one load a code, or two for long codes.
#pragma once

#include "core/variant.h"

namespace kro::deflate {

// One entry, found by the next bits of the stream:
//   bits 0 .. 5    how many bits the code takes together with its extra bits; none in special entries
//   bits 8 .. 11   how many the code takes alone; in a link, how many more bits find the entry
//   bits 12 .. 15  what it is
//   bits 16 .. 31  the literal, the base of a length or distance, or the place of the entries of longer codes
using DecodeTableEntry = uint32_t;

constexpr DecodeTableEntry kLiteral = 0x8000, kSpecial = 0x4000, kLink = 0x6000, kBlockEnd = 0x5000,
                           kInvalidCode = 0x4000;
constexpr DecodeTableEntry kCodeBit = 0x101, kSpecialCodeBit = 0x100;  // what a bit of its code adds to an entry

// All tables of a block: an entry for every pattern of a code's first bits, then those of the longer codes. At least
// two such codes share their first bits, and have room for the longest code. The code-length code, which is only needed
// before, takes the place of the distances.
constexpr int kLitLenFirstBits = 11, kDistanceFirstBits = 9, kCodeLengthFirstBits = 7;
constexpr int kDistanceTable = 1 << kLitLenFirstBits;
constexpr int kLongLitLens = kDistanceTable + (1 << kDistanceFirstBits);
constexpr int kLongDistances = kLongLitLens + 288 / 2 * (1 << (15 - kLitLenFirstBits));
constexpr int kDecodeTableSize = kLongDistances + 32 / 2 * (1 << (15 - kDistanceFirstBits));

// These enter the codes whose lengths, 0 to 15 for each symbol, a block's header gives; false: they form no code.
bool BuildCodeLengthDecodeTable(const uint8_t *lengths, DecodeTableEntry *tables);
bool BuildLitLenDecodeTable(const uint8_t *lengths, int count, DecodeTableEntry *tables);
bool BuildDistDecodeTable(const uint8_t *lengths, int count, DecodeTableEntry *tables);

// The tables of the fixed code.
struct FixedTables {
    DecodeTableEntry tables[kLongLitLens];
};
extern const FixedTables fixedTables;

}  // namespace kro::deflate

namespace kro::KRO_VARIANT::deflate {

using namespace kro::deflate;

constexpr int takenBits(DecodeTableEntry e) { return e & 63; }
constexpr int codeBits(DecodeTableEntry e) { return e >> 8 & 15; }
constexpr int valueOf(DecodeTableEntry e) { return e >> 16; }

// The entry for the next bits; it may need more than there are. The first form follows a link.
inline DecodeTableEntry longCode(const DecodeTableEntry *tables, DecodeTableEntry link, size_t bits, int firstBits) {
    return tables[valueOf(link) + (bits >> firstBits & ((1 << codeBits(link)) - 1))];
}
template <int place, int firstBits>
inline DecodeTableEntry decode(const DecodeTableEntry *tables, size_t bits) {
    const DecodeTableEntry e = tables[place + (bits & ((1 << firstBits) - 1))];
    return (e & kLink) == kLink ? longCode(tables, e, bits, firstBits) : e;
}

}  // namespace kro::KRO_VARIANT::deflate

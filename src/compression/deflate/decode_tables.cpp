// Makes the tables of a canonical code from its lengths. The first table has an entry for every pattern of its bits; it
// grows by doubling, a length at a time. Longer codes that begin alike share a second table behind a link.
#include "compression/deflate/decode_tables.h"

#include "compression/deflate/alphabets.h"

namespace kro::deflate {

using namespace common;
using namespace common::deflate;

namespace {

struct Alphabet {
    int place, firstBits, longCodes;  // of its entries
    // A code that leaves patterns unused is accepted with no symbol, or with a single one of up to loneLength bits.
    bool mayBeEmpty;
    int loneLength;
    DecodeTableEntry symbols[288];  // without the length of their codes
};

constexpr Alphabet makeCodeLengths() {
    Alphabet a{kDistanceTable, kCodeLengthFirstBits, 0, false, 0, {}};
    for (int i = 0; i < kCodeLengthSymbols; i++) a.symbols[i] = i << 16;
    return a;
}

// A lone code has up to 10 bits. A match with a longer one that still lacks its end could hold a flush point and the byte
// behind it: skipping to the point would lose that byte.
constexpr Alphabet makeLitLens() {
    Alphabet a{0, kLitLenFirstBits, kLongLitLens, false, 10, {}};
    for (int i = 0; i < 288; i++)
        a.symbols[i] = i < kEndOfBlock      ? kLiteral | i << 16
                       : i == kEndOfBlock   ? kBlockEnd
                       : i < kLitLenSymbols ? kLengthBases[i - kFirstLength] << 16 | kLengthExtraBits[i - kFirstLength]
                                            : kInvalidCode;
    return a;
}

constexpr Alphabet makeDistances() {
    Alphabet a{kDistanceTable, kDistanceFirstBits, kLongDistances, true, 1, {}};
    for (int i = 0; i < 32; i++)
        a.symbols[i] = i < kDistanceSymbols ? kDistanceBases[i] << 16 | kDistanceExtraBits[i] : kInvalidCode;
    return a;
}

constexpr Alphabet codeLengths = makeCodeLengths(), litLens = makeLitLens(), distances = makeDistances();

// Codes are looked up with their first bit lowest. This one follows `code` in the canonical order.
constexpr unsigned nextCode(unsigned code, int length) {
    unsigned bit = 1u << (length - 1);
    while (code & bit) bit >>= 1;
    return bit ? (code & (bit - 1)) | bit : 0;
}

// Enters a code into its table; false: the lengths form none.
constexpr bool BuildDecodeTable(const uint8_t *lengths, int count, const Alphabet &alphabet, DecodeTableEntry *tables) {
    int symbolsOf[kMaxCodeBits + 1] = {}, start[kMaxCodeBits + 2] = {};
    for (int i = 0; i < count; i++) symbolsOf[lengths[i]]++;
    int room = 1, longest = 0;
    for (int n = 1; n <= kMaxCodeBits; n++) {
        room = 2 * room - symbolsOf[n];
        if (room < 0) return false;
        if (symbolsOf[n]) longest = n;
        start[n + 1] = start[n] + symbolsOf[n];
    }
    const int used = start[kMaxCodeBits + 1];
    if (room && !(used == 0 ? alphabet.mayBeEmpty : used == 1 && longest <= alphabet.loneLength)) return false;

    uint16_t sorted[288] = {};
    for (int i = 0; i < count; i++)
        if (lengths[i]) sorted[start[lengths[i]]++] = static_cast<uint16_t>(i);

    const uint16_t *symbol = sorted;
    const auto entry = [&](int length) {
        const DecodeTableEntry e = alphabet.symbols[*symbol++];
        return e + length * (e & kSpecial ? kSpecialCodeBit : kCodeBit);
    };

    // Each step doubles the table, which repeats the shorter codes, and enters the codes of the next length.
    const int firstBits = alphabet.firstBits;
    DecodeTableEntry *const table = tables + alphabet.place;
    unsigned code = 0;
    table[0] = kInvalidCode;
    for (int n = 1; n <= firstBits; n++) {
        const int half = 1 << (n - 1);
        for (int i = 0; i < half; i++) table[half + i] = table[i];
        for (int k = symbolsOf[n]; k > 0; k--, code = nextCode(code, n)) table[code] = entry(n);
    }

    const int moreBits = longest - firstBits;
    int end = alphabet.longCodes;
    for (int n = firstBits + 1; n <= longest; n++)
        for (int k = symbolsOf[n]; k > 0; k--, code = nextCode(code, n)) {
            DecodeTableEntry &link = table[code & ((1u << firstBits) - 1)];
            if ((link & kLink) != kLink) {
                link = kLink | end << 16 | moreBits << 8;
                for (int i = 0; i < 1 << moreBits; i++) tables[end++] = kInvalidCode;
            }
            const DecodeTableEntry e = entry(n);
            for (unsigned i = code >> firstBits; i < 1u << moreBits; i += 1u << (n - firstBits))
                tables[(link >> 16) + i] = e;
        }
    return true;
}

constexpr FixedTables makeFixedTables() {
    uint8_t litLen[288] = {}, distance[32] = {};
    for (int i = 0; i < 288; i++) litLen[i] = fixedLitLenBits(i);
    for (uint8_t &bits : distance) bits = kFixedDistanceBits;
    FixedTables fixed{};
    BuildDecodeTable(litLen, 288, litLens, fixed.tables);
    BuildDecodeTable(distance, 32, distances, fixed.tables);
    return fixed;
}

}  // namespace

constexpr FixedTables fixedTables = makeFixedTables();

bool BuildCodeLengthDecodeTable(const uint8_t *lengths, DecodeTableEntry *tables) {
    return BuildDecodeTable(lengths, kCodeLengthSymbols, codeLengths, tables);
}

bool BuildLitLenDecodeTable(const uint8_t *lengths, int count, DecodeTableEntry *tables) {
    return BuildDecodeTable(lengths, count, litLens, tables);
}

bool BuildDistDecodeTable(const uint8_t *lengths, int count, DecodeTableEntry *tables) {
    return BuildDecodeTable(lengths, count, distances, tables);
}

}  // namespace kro::deflate

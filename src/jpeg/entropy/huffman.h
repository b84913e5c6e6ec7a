// The tables and states of the JPEG Huffman coders, as they lie in the caller's memory.
#pragma once

#include "core/primitives.h"

struct DecodeHuffmanSpec {
    uint16_t huffval[256];    // the symbols in code order
    uint32_t lookahead[256];  // by the next 8 bits: length << 16 | symbol of the code that they start with, or 0
    uint16_t mincode[18];     // by length: the first code,
    uint16_t maxcode[18];     // the last one (kNoCode: there is none),
    uint16_t valptr[18];      // and the place of the first one's symbol
};

struct EncodeHuffmanSpec {
    struct Code {
        uint16_t bits, length;
    } codes[256];  // by symbol; without a code the length is 0
};

struct DecodeHuffmanState {
    uint32_t bitBuffer;  // the low bitCount bits are read but not used yet
    uint32_t bitBufferHigh;
    int32_t bitCount;  // 0 .. 32
    int32_t eobRun;    // blocks to come whose band has ended
    int32_t reserved[2];
};

struct EncodeHuffmanState {
    uint32_t bitBuffer;  // the pending bits, from bit 23 down
    uint32_t bitBufferHigh;
    int32_t bitCount;  // 0 .. 7
    int32_t eobRun;    // blocks whose band has ended, not written yet
    int32_t correctionBitCount;
    uint8_t correctionBits[1024];  // one a byte, to be written behind the run
    uint8_t reserved[4];
};

static_assert(sizeof(DecodeHuffmanSpec) == 1644 && sizeof(EncodeHuffmanSpec) == 1024);
static_assert(sizeof(DecodeHuffmanState) == 24 && sizeof(EncodeHuffmanState) == 1048);

namespace kro::KRO_VARIANT::jpeg {

inline bool isLikely(bool condition) { return __builtin_expect(condition, true); }

// Calls a function that isn't inlined, for a rare case, with a copy of the object. An object whose own address is never
// taken can live in registers.
template <class T, class Call>
[[gnu::always_inline]] inline auto onCopy(T &object, Call call) {
    T copy = object;
    const auto result = call(copy);
    object = copy;
    return result;
}

// Coded data goes through registers by the word.
using Word = size_t;
constexpr unsigned kWordBits = 8 * sizeof(Word);

// Finds the bytes 0xFF of a word: each leaves its highest bit set. Other bits mean nothing.
constexpr Word kLowestBits = ~Word{0} / 0xFF, kHighestBits = kLowestBits << 7;  // of each byte
inline Word findFF(Word w) { return ~(w + kLowestBits) & w; }
inline bool hasMark(Word found) { return (found & kHighestBits) != 0; }

inline void HuffEncStateReset(EncodeHuffmanState &state) { ZeroBytes(&state, sizeof state); }

constexpr uint16_t kNoCode = 0xFFFF;

// Symbols of AC tables have the number of zeros before a coefficient in the high half and its size in the low half.
// Those with size 0:
constexpr int kEndOfBlock = 0, kSixteenZeros = 0xF0;

// How a scan writes a value behind its symbol: with as many bits as its magnitude has, the low ones of the value, or of
// the value minus 1 if it is negative (ITU-T T.81, F.1.2.1).
struct ValueBits {
    unsigned size;
    size_t bits;
};

constexpr int kMaxPending = 7, kMaxCodeLength = 16, kMaxSmallSize = 9;  // in bits

// Those of -256 .. 255, the small values.
struct SmallValues {
    uint8_t size[512], bits[512];

    constexpr SmallValues() : size(), bits() {
        for (int v = -256; v < 256; v++) {
            int n = 0;
            while ((v < 0 ? -v : v) >> n) n++;
            size[v + 256] = n;
            bits[v + 256] = (v < 0 ? v - 1 : v) & ((1 << n) - 1);
        }
    }
};
constexpr SmallValues kSmallValues;

inline bool isSmall(int v) { return v + 256u < 512; }

inline ValueBits valueBits(int v) {
    const unsigned i = v + 256;
    if (isLikely(i < 512)) return {kSmallValues.size[i], kSmallValues.bits[i]};
    const unsigned size = 32 - __builtin_clz(v < 0 ? -v : v);
    return {size, (v + (v >> 31)) & ((1u << size) - 1)};
}

// The arguments of a progressive scan: a band of coefficients and the bits that it leaves to later scans.
inline bool isPointTransform(int32_t al) { return al >= 0 && al <= 13; }
inline bool isBand(int32_t ss, int32_t se, int32_t al) {
    return ss >= 1 && ss <= se && se <= 63 && isPointTransform(al);
}

}  // namespace kro::KRO_VARIANT::jpeg

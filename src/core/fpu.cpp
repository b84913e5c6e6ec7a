// Between the words of the x87 unit and flags that don't depend on the unit.
#include "core/fpu.h"

#include <cstring>

namespace kro {

namespace {

// The exceptions by their bit in the x87 words.
constexpr uint32_t kExceptions[] = {kFpInvalid, kFpDenormal, kFpZeroDivide, kFpOverflow, kFpUnderflow, kFpInexact};

// Bit i of the word becomes kExceptions[i], for masks and status alike: 0x21 gives 0x11, invalid
// and inexact.
uint32_t exceptionFlags(uint32_t word) {
    uint32_t flags = 0;
    for (int bit = 0; bit < 6; bit++)
        if (word >> bit & 1) flags |= kExceptions[bit];
    return flags;
}

// Rounding and infinity control only shift, to bits 8-9 and 18; precision needs the table. 0x37F
// gives 0x8001F: six exceptions masked, to nearest, 64-bit precision as 0.
uint32_t controlFlags(uint32_t word) {
    constexpr uint32_t precision[] = {kFpPrecision24, 0, kFpPrecision53, 0};
    return exceptionFlags(word) | (word >> 2 & kFpRoundToZero) | precision[word >> 8 & 3] | (word & 0x1000) << 6;
}

// The way back from controlFlags(). Both precision bits together select 24 bits, like
// kFpPrecision24 alone.
uint32_t controlWord(uint32_t flags) {
    constexpr uint32_t precision[] = {0x300, 0x200, 0, 0};
    uint32_t word =
        (flags & kFpRoundToZero) << 2 | precision[(flags & kFpPrecisionField) >> 16] | (flags & kFpAffineInfinity) >> 6;
    for (int bit = 0; bit < 6; bit++)
        if (flags & kExceptions[bit]) word |= 1u << bit;
    return word;
}

// Without its sign. Looked at as bits, a signalling NaN stays what it is.
uint64_t magnitudeBits(double v) {
    uint64_t bits;
    std::memcpy(&bits, &v, sizeof bits);
    return bits & INT64_MAX;
}

constexpr uint64_t kInfinityBits = 0x7FF0000000000000;

}  // namespace

uint32_t SetX87ControlFlags(uint32_t value, uint32_t mask) {
    const uint32_t merged = (controlFlags(GetX87ControlWord()) & ~mask) | (value & mask);
    LoadX87ControlWord(controlWord(merged));
    return merged;
}

uint32_t GetX87StatusFlags() { return exceptionFlags(GetX87StatusWord()); }

uint32_t ClearX87StatusFlags() { return exceptionFlags(GetAndClearX87StatusWord()); }

bool DazSupported() {
    // fxsave needs 512 bytes at a multiple of 16. A mask left at zero stands for the default one,
    // which lacks bit 6 too.
    alignas(16) char area[512] = {};
    asm volatile("fxsave %0" : "=m"(area));
    uint32_t mxcsrMask;
    std::memcpy(&mxcsrMask, area + 28, sizeof mxcsrMask);
    return mxcsrMask >> 6 & 1;
}

// With the sign gone, NaNs lie above infinity and finite numbers below; infinity itself fails both
// tests.
bool IsNaN64f(double v) { return magnitudeBits(v) > kInfinityBits; }
bool IsFinite64f(double v) { return magnitudeBits(v) < kInfinityBits; }

int32_t TruncDoubleToInt(double v) {
    constexpr uint32_t towardZero = 0xC00;
    // fistp rounds as the control word says, so truncation is set for this one store and then
    // undone: -2.7 gives -2.
    const uint32_t previous = SetX87ControlWordMasked(towardZero, towardZero);
    int32_t result;
    asm volatile("fistpl %0" : "=m"(result) : "t"(v) : "st");
    LoadX87ControlWord(previous);
    return result;
}

}  // namespace kro

// The floating-point units: what a double is, and the control and status words of the x87 unit and MXCSR. These belong
// to the calling thread; setters return the word as it was, so that the caller can put it back. The MXCSR functions
// need SSE.
#pragma once

#include <cstdint>

namespace kro {

inline uint32_t GetX87ControlWord() {
    uint16_t word;
    asm volatile("fnstcw %0" : "=m"(word));
    return word;
}

inline void LoadX87ControlWord(uint32_t word) {
    const uint16_t low = static_cast<uint16_t>(word);
    asm volatile("fldcw %0" : : "m"(low));
}

inline uint32_t SetX87ControlWordMasked(uint32_t value, uint32_t mask) {
    const uint32_t previous = GetX87ControlWord();
    LoadX87ControlWord((previous & ~mask) | (value & mask));
    return previous;
}

// Loads only where the masked bits differ from the value, whose other bits are loaded too.
inline uint32_t UpdateX87ControlBits(uint32_t value, uint32_t mask) {
    const uint32_t previous = GetX87ControlWord();
    if ((previous & mask) != value) LoadX87ControlWord((previous & ~mask) | value);
    return previous;
}

inline uint32_t GetX87StatusWord() {
    uint16_t word;
    asm volatile("fnstsw %0" : "=m"(word));
    return word;
}

inline uint32_t GetAndClearX87StatusWord() {
    const uint32_t previous = GetX87StatusWord();
    asm volatile("fnclex");
    return previous;
}

inline uint32_t GetMxcsr() {
    uint32_t word;
    asm volatile("stmxcsr %0" : "=m"(word));
    return word;
}

inline void LoadMxcsr(uint32_t word) { asm volatile("ldmxcsr %0" : : "m"(word)); }

inline uint32_t SetMxcsrMasked(uint32_t value, uint32_t mask) {
    const uint32_t previous = GetMxcsr();
    LoadMxcsr((previous & ~mask) | (value & mask));
    return previous;
}

// One of 0 (to nearest), 0x2000 (down), 0x4000 (up) and 0x6000 (toward zero); loads only a change.
inline uint32_t UpdateMxcsrRounding(uint32_t rounding) {
    const uint32_t previous = GetMxcsr();
    if ((previous & 0x6000) != rounding) LoadMxcsr((previous & ~0x6000u) | rounding);
    return previous;
}

// All exceptions masked, rounding to nearest, denormal numbers kept.
inline uint32_t ResetMxcsr() { return SetMxcsrMasked(0x1F80, ~0u); }

// The same settings in a layout that doesn't depend on the unit. Exceptions stand for their masks in the control state
// and for their flags in the status.
enum FpControlFlags : uint32_t {
    kFpInexact = 0x1,
    kFpUnderflow = 0x2,
    kFpOverflow = 0x4,
    kFpZeroDivide = 0x8,
    kFpInvalid = 0x10,
    kFpRoundDown = 0x100,
    kFpRoundUp = 0x200,
    kFpRoundToZero = 0x300,
    kFpPrecision53 = 0x10000,
    kFpPrecision24 = 0x20000,
    kFpPrecisionField = 0x30000,
    kFpAffineInfinity = 0x40000,
    kFpDenormal = 0x80000,
};

// Changes the settings that the mask selects and returns all of them.
uint32_t SetX87ControlFlags(uint32_t value, uint32_t mask);

// The x87 exceptions since they were last cleared.
uint32_t GetX87StatusFlags();
uint32_t ClearX87StatusFlags();

// Whether MXCSR can treat denormal numbers as zero.
bool DazSupported();

bool IsNaN64f(double v);
bool IsFinite64f(double v);

// Without the fraction, whatever the rounding mode; -2^31 for what 32 bits don't hold.
int32_t TruncDoubleToInt(double v);

}  // namespace kro

// Zeroing, copying and filling runs of memory. Long runs that the largest cache can't hold are written past it, where
// the processor says how large that is; all bytes are the same either way. Lengths count elements, which may lie at any
// address. Source and destination of a copy must not overlap.
#pragma once

#include "core/variant.h"

namespace kro::KRO_VARIANT {

// These return the destination.
void *ZeroBytes(void *dst, size_t n);
void *CopyBytes(const void *src, void *dst, size_t n);
void *FillBytes(uint8_t v, void *dst, size_t n);
void *FillWords16(uint16_t v, void *dst, size_t n);
void *FillWords32(uint32_t v, void *dst, size_t n);
void *FillWords64(uint64_t v, void *dst, size_t n);
void *FillWords128(uint64_t low, uint64_t high, void *dst, size_t n);

// The same with their arguments tested: -8 for a null pointer, -6 for a length below 1.
KroStatus ZeroBytesChecked(void *dst, int32_t n);
KroStatus CopyBytesChecked(const void *src, void *dst, int32_t n);
KroStatus FillBytesChecked(uint8_t v, void *dst, int32_t n);
KroStatus FillWords16Checked(uint16_t v, void *dst, int32_t n);
KroStatus FillWords32Checked(uint32_t v, void *dst, int32_t n);
KroStatus FillWords64Checked(uint64_t v, void *dst, int32_t n);

}  // namespace kro::KRO_VARIANT

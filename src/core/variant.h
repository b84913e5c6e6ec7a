// What every source of a family starts from: the namespace it is compiled in and access to the caller's memory.
//
// A variant source is compiled once for each of q0 .. q6, a common source once in kro::common; KRO_VARIANT names the
// namespace. Helpers in headers belong into that namespace too: outside it the linker could give the AVX2 copy of an
// inline function to every variant.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <type_traits>

#include "kro/types.h"

namespace kro::KRO_VARIANT {

// 0 .. 6; a common source counts as 0.
constexpr int kVariant = KRO_VARIANT_INDEX;

// What the variant's instructions offer
#define KRO_SIMD (KRO_VARIANT_INDEX >= 1)   // registers of 16 bytes: SSE2
#define KRO_WORDS (KRO_VARIANT_INDEX >= 2)  // shuffled bytes: SSSE3
#define KRO_SSE41 (KRO_VARIANT_INDEX >= 4)  // small samples widened at once
#define KRO_AVX (KRO_VARIANT_INDEX >= 5)    // 32 bytes of floats
#define KRO_AVX2 (KRO_VARIANT_INDEX >= 6)   // 32 bytes of integers, and fused multiplication and addition

// A sample at any address: callers may pass odd ones, and a loop over plain pointers crashes there once vectorised.
template <class T>
struct __attribute__((packed, may_alias)) Any {
    T v;
};

template <class T>
inline Any<T> *anyAddress(T *p) {
    return reinterpret_cast<Any<T> *>(p);
}

template <class T>
inline const Any<T> *anyAddress(const T *p) {
    return reinterpret_cast<const Any<T> *>(p);
}

template <class T>
inline T load(const void *p) {
    return static_cast<const Any<T> *>(p)->v;
}

template <class T>
inline void store(void *p, T v) {
    static_cast<Any<T> *>(p)->v = v;
}

// Between a word of the machine's and one that begins with its highest byte.
inline size_t bigEndian(size_t w) { return sizeof w == 8 ? __builtin_bswap64(w) : __builtin_bswap32(w); }

// The start of a row; steps are in bytes and may be negative where a function's contract allows it.
template <class T>
inline T *rowAt(T *p, ptrdiff_t step, ptrdiff_t row) {
    using Byte = std::conditional_t<std::is_const_v<T>, const char, char>;
    return reinterpret_cast<T *>(reinterpret_cast<Byte *>(p) + step * row);
}

// The nearest value that T holds.
template <class T, class V>
inline T saturate(V v) {
    constexpr V low = std::numeric_limits<T>::min(), high = std::numeric_limits<T>::max();
    return static_cast<T>(v < low ? low : v > high ? high : v);
}

template <class... P>
inline bool anyNull(P... p) {
    return (... || (p == nullptr));
}

template <class T>
inline bool anyNullOf(T *const *pointers, ptrdiff_t count) {
    if (!pointers) return true;
    for (ptrdiff_t i = 0; i < count; i++)
        if (!pointers[i]) return true;
    return false;
}

}  // namespace kro::KRO_VARIANT

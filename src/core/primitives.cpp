// Ordinary runs go through the C library or a plain loop. A run that the largest cache can't hold would only push other
// data out of it: such runs are written with streaming stores, which pass the cache by. The length from which on this is
// done depends on the variant, and changes nothing but the time. The size of the cache is asked for only where a run is
// long enough to matter.
#include "core/primitives.h"

#include <cstring>

#include "core/cpu.h"
#include "simd/registers.h"

namespace kro::KRO_VARIANT {

namespace {

// Of 128 bits, as the caller gives them.
struct Pair {
    uint64_t low, high;
};

constexpr size_t KiB = 1024, MiB = 1024 * KiB;

#if KRO_SIMD

// Whether a fill of n bytes with elements of `width` bytes streams.
bool isFillStreamed(const void *dst, size_t n, size_t width) {
    if (reinterpret_cast<uintptr_t>(dst) % width) return false;
    // From AVX on; the 64-bit fill from AVX2 on, the 128-bit one nowhere.
    if (kVariant >= (width == 8 ? 6 : 5) && width < 16) {
        int32_t cache;
        return n > 2 * MiB && QueryLargestCacheSize(&cache) == kroStatusOk && n > static_cast<size_t>(cache);
    }
    if (n <= (width == 1 ? 512 * KiB : MiB)) return false;
    const int32_t cache = DescriptorCacheSize();
    return cache > 0 && n > static_cast<size_t>(cache);
}

bool isCopyStreamed(size_t n) {
    if (kVariant >= 5 || n <= 128 * KiB || ((kVariant == 2 || kVariant == 4) && n < MiB)) return false;
    const int32_t cache = DescriptorCacheSize();
    return cache > 0 && n >= static_cast<size_t>(cache / 2);
}

size_t bytesToBoundary(const void *p) { return -reinterpret_cast<uintptr_t>(p) % 16; }

// The pattern has 16 bytes and begins anew at every multiple of 16.
void streamFill(__m128i pattern, char *dst, size_t n) {
    const size_t head = bytesToBoundary(dst);
    std::memcpy(dst, reinterpret_cast<const char *>(&pattern) + 16 - head, head);
    for (dst += head, n -= head; n >= 16; dst += 16, n -= 16)
        _mm_stream_si128(reinterpret_cast<__m128i *>(dst), pattern);
    std::memcpy(dst, &pattern, n);
    _mm_sfence();
}

void streamCopy(const char *src, char *dst, size_t n) {
    const size_t head = bytesToBoundary(dst);
    std::memcpy(dst, src, head);
    for (src += head, dst += head, n -= head; n >= 16; src += 16, dst += 16, n -= 16)
        _mm_stream_si128(reinterpret_cast<__m128i *>(dst), load16Bytes(src));
    std::memcpy(dst, src, n);
    _mm_sfence();
}

#endif

// String moves, which need no vectors at the processor's full width.
[[maybe_unused]] void CopyBytesLarge(const void *src, void *dst, size_t n) {
    size_t words = n / 4;
    asm volatile("rep movsl" : "+S"(src), "+D"(dst), "+c"(words) : : "memory");
    std::memcpy(dst, src, n % 4);
}

template <class T>
void *fill(T v, void *dst, size_t n) {
#if KRO_SIMD
    if (isFillStreamed(dst, n * sizeof v, sizeof v)) {
        T pattern[16 / sizeof v];
        for (T &element : pattern) element = v;
        streamFill(load16Bytes(pattern), static_cast<char *>(dst), n * sizeof v);
        return dst;
    }
#endif
    if constexpr (sizeof v == 1) {
        std::memset(dst, v, n);
    } else {
        auto *const out = static_cast<Any<T> *>(dst);
        for (size_t i = 0; i < n; i++) out[i].v = v;
    }
    return dst;
}

// Tests the arguments of a checked form, then runs the plain one.
template <class Run>
KroStatus checked(bool isNull, int32_t n, Run run) {
    if (isNull) return kroStatusNullPointer;
    if (n < 1) return kroStatusBadSize;
    run();
    return kroStatusOk;
}

}  // namespace

void *ZeroBytes(void *dst, size_t n) { return FillBytes(0, dst, n); }

void *CopyBytes(const void *src, void *dst, size_t n) {
#if KRO_SIMD
    if (isCopyStreamed(n)) {
        streamCopy(static_cast<const char *>(src), static_cast<char *>(dst), n);
        return dst;
    }
#endif
    if (kVariant >= 5 && n >= 32 * KiB)
        CopyBytesLarge(src, dst, n);
    else
        std::memcpy(dst, src, n);
    return dst;
}

void *FillBytes(uint8_t v, void *dst, size_t n) { return fill(v, dst, n); }
void *FillWords16(uint16_t v, void *dst, size_t n) { return fill(v, dst, n); }
void *FillWords32(uint32_t v, void *dst, size_t n) { return fill(v, dst, n); }
void *FillWords64(uint64_t v, void *dst, size_t n) { return fill(v, dst, n); }
void *FillWords128(uint64_t low, uint64_t high, void *dst, size_t n) { return fill(Pair{low, high}, dst, n); }

KroStatus ZeroBytesChecked(void *dst, int32_t n) {
    return checked(!dst, n, [=] { ZeroBytes(dst, n); });
}
KroStatus CopyBytesChecked(const void *src, void *dst, int32_t n) {
    return checked(anyNull(src, dst), n, [=] { CopyBytes(src, dst, n); });
}
KroStatus FillBytesChecked(uint8_t v, void *dst, int32_t n) {
    return checked(!dst, n, [=] { FillBytes(v, dst, n); });
}
KroStatus FillWords16Checked(uint16_t v, void *dst, int32_t n) {
    return checked(!dst, n, [=] { FillWords16(v, dst, n); });
}
KroStatus FillWords32Checked(uint32_t v, void *dst, int32_t n) {
    return checked(!dst, n, [=] { FillWords32(v, dst, n); });
}
KroStatus FillWords64Checked(uint64_t v, void *dst, int32_t n) {
    return checked(!dst, n, [=] { FillWords64(v, dst, n); });
}

}  // namespace kro::KRO_VARIANT

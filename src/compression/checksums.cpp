#include "compression/checksums.h"

#include "core/dispatch.h"
#include "core/simd.h"

namespace kro::KRO_VARIANT {

#if KRO_SIMD

namespace {

uint32_t addUp(__m128i v) {
    v = _mm_add_epi32(v, _mm_shuffle_epi32(v, 0x4E));
    return _mm_cvtsi128_si32(_mm_add_epi32(v, _mm_shuffle_epi32(v, 0xB1)));
}

}  // namespace

#endif

uint32_t updateAdler32(uint32_t adler, const uint8_t *p, size_t n) {
    constexpr uint32_t kModulus = 65521;
    constexpr size_t kMost = 2048;  // bytes until the sums may overflow: with vectors those of each column
    uint32_t a = adler & 0xFFFF, b = adler >> 16;
    while (n) {
        size_t part = n < kMost ? n : kMost;
        n -= part;
#if KRO_SIMD
        // Sums up all bytes, the sums before each step, and the columns, whose bytes count 16 times to once in their
        // step.
        const __m128i zero = _mm_setzero_si128();
        __m128i sum = zero, earlierSums = zero, low = zero, high = zero;
        const size_t vectorised = part / 16 * 16;
        for (const uint8_t *const end = p + vectorised; p != end; p += 16) {
            const __m128i v = load16Bytes(p);
            earlierSums = _mm_add_epi32(earlierSums, sum);
            sum = _mm_add_epi32(sum, _mm_sad_epu8(v, zero));
            low = _mm_add_epi16(low, widenLow8u(v));
            high = _mm_add_epi16(high, widenHigh8u(v));
        }
        const __m128i columns = _mm_add_epi32(_mm_madd_epi16(low, _mm_setr_epi16(16, 15, 14, 13, 12, 11, 10, 9)),
                                              _mm_madd_epi16(high, _mm_setr_epi16(8, 7, 6, 5, 4, 3, 2, 1)));
        b += static_cast<uint32_t>(vectorised) * a + addUp(_mm_add_epi32(_mm_slli_epi32(earlierSums, 4), columns));
        a += addUp(sum);
        part -= vectorised;
#endif
        for (; part; part--) b += a += *p++;
        a %= kModulus;
        b %= kModulus;
    }
    return b << 16 | a;
}

#if KRO_VARIANT_INDEX >= 4

namespace {

#define KRO_CLMUL __attribute__((target("pclmul")))

// Moves x ahead by as many bits as the constants stand for, and adds what is there.
KRO_CLMUL inline __m128i fold(__m128i x, __m128i constants, __m128i there) {
    const __m128i low = _mm_clmulepi64_si128(x, constants, 0x00), high = _mm_clmulepi64_si128(x, constants, 0x11);
    return _mm_xor_si128(_mm_xor_si128(low, high), there);
}

// x^n modulo the generator for the low and the high half of a fold by 512 and 128 bits
KRO_CLMUL uint32_t crc32ByFolding(uint32_t crc, const uint8_t *p, size_t n) {
    const __m128i by512 = _mm_set_epi64x(0x1C6E41596, 0x154442BD4), by128 = _mm_set_epi64x(0x0CCAA009E, 0x1751997D0);
    __m128i x0 = _mm_xor_si128(load16Bytes(p), _mm_cvtsi32_si128(static_cast<int>(~crc))), x1 = load16Bytes(p + 16),
            x2 = load16Bytes(p + 32), x3 = load16Bytes(p + 48);
    for (p += 64, n -= 64; n >= 64; p += 64, n -= 64) {
        x0 = fold(x0, by512, load16Bytes(p));
        x1 = fold(x1, by512, load16Bytes(p + 16));
        x2 = fold(x2, by512, load16Bytes(p + 32));
        x3 = fold(x3, by512, load16Bytes(p + 48));
    }
    x0 = fold(fold(fold(x0, by128, x1), by128, x2), by128, x3);
    for (; n >= 16; p += 16, n -= 16) x0 = fold(x0, by128, load16Bytes(p));
    // What is left has the same checksum as all before it.
    uint8_t folded[16];
    store16Bytes(folded, x0);
    return crc32ByTables(crc32ByTables(0xFFFFFFFF, folded, 16), p, n);
}

}  // namespace

#endif

uint32_t updateCrc32(uint32_t crc, const uint8_t *p, size_t n) {
#if KRO_VARIANT_INDEX >= 4
    if (n >= 64 && hasEnabledCpuFeatures(kroCpuCLMUL)) return crc32ByFolding(crc, p, n);
#endif
    return crc32ByTables(crc, p, n);
}

}  // namespace kro::KRO_VARIANT

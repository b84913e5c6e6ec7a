// Adler-32 (RFC 1950) and CRC-32 (RFC 1952). Adler-32 adds whole vectors; CRC-32 folds 64 bytes into the next 64 by
// carry-less products, where the processor has them, and else looks up 8 bytes at a time.
#include "compression/deflate/checksums.h"

#include "core/dispatch.h"
#include "simd/registers.h"

namespace kro::KRO_VARIANT {

using namespace deflate;

namespace {

#if KRO_SIMD

// Vectors of 16 bytes, or 32 with AVX2, which halve the time here
constexpr int kStep = KRO_AVX2 ? 32 : 16;
typedef uint16_t Words __attribute__((vector_size(kStep)));
typedef uint64_t Longs __attribute__((vector_size(kStep)));

// The sums of each 8 bytes
inline Longs addBytes(Words v) {
#if KRO_AVX2
    return (Longs)_mm256_sad_epu8((__m256i)v, _mm256_setzero_si256());
#else
    return (Longs)_mm_sad_epu8((__m128i)v, _mm_setzero_si128());
#endif
}

#endif

uint32_t addToAdler32(uint32_t adler, const uint8_t *p, size_t n) {
    constexpr uint32_t kModulus = 65521;
    constexpr size_t kMost = 4096;  // bytes until a sum may overflow
    uint32_t a = adler & 0xFFFF, b = adler >> 16;
    while (n) {
        size_t part = n < kMost ? n : kMost;
        n -= part;
#if KRO_SIMD
        // b counts each byte as often as there are bytes from there on: whole steps first, then its place in the step.
        Longs sum = {}, earlierSums = {};
        Words even = {}, odd = {};
        const size_t steps = part / kStep;
        for (size_t i = 0; i < steps; i++, p += kStep) {
            const Words v = load<Words>(p);
            earlierSums += sum;
            sum += addBytes(v);
            even += v & 255;
            odd += v >> 8;
        }
        b += static_cast<uint32_t>(steps * kStep) * a;
        for (int i = 0; i < kStep / 8; i++) {
            a += static_cast<uint32_t>(sum[i]);
            b += static_cast<uint32_t>(earlierSums[i]) * kStep;
        }
        for (int i = 0; i < kStep / 2; i++) b += even[i] * (kStep - 2 * i) + odd[i] * (kStep - 2 * i - 1);
        part %= kStep;
#endif
        for (; part; part--) b += a += *p++;
        a %= kModulus;
        b %= kModulus;
    }
    return b << 16 | a;
}

#if KRO_SSE41

// Moves x ahead by as many bits as the constants stand for, and adds what is there.
__attribute__((target("pclmul"))) inline __m128i fold(__m128i x, __m128i constants, __m128i there) {
    const __m128i low = _mm_clmulepi64_si128(x, constants, 0x00), high = _mm_clmulepi64_si128(x, constants, 0x11);
    return _mm_xor_si128(_mm_xor_si128(low, high), there);
}

// For at least 64 bytes. The constants are the powers 480 and 544, 96 and 160 of x modulo the generator, for both
// halves of a fold: with their 32 bits in reverse order, as in the checksum, and shifted left by one.
__attribute__((target("pclmul"))) uint32_t Crc32Fold(uint32_t crc, const uint8_t *p, size_t n) {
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
    return Crc32SliceBy8(Crc32SliceBy8(0xFFFFFFFF, folded, 16), p, n);
}

#endif

}  // namespace

KroStatus deflate::Adler32Update(const uint8_t *pSrc, int32_t len, uint32_t *pValue) {
    if (!pValue) return kroStatusNullPointer;
    if (!pSrc)
        *pValue = 1;
    else if (len > 0)
        *pValue = addToAdler32(*pValue, pSrc, len);
    return kroStatusOk;
}

KroStatus deflate::Crc32Update(const uint8_t *pSrc, int32_t len, uint32_t *pValue) {
    if (anyNull(pSrc, pValue)) return kroStatusNullPointer;
    if (len < 1) return kroStatusBadSize;
#if KRO_SSE41
    if (len >= 64 && HasEnabledCpuFeatures(kroCpuCLMUL)) {
        *pValue = Crc32Fold(*pValue, pSrc, len);
        return kroStatusOk;
    }
#endif
    *pValue = Crc32SliceBy8(*pValue, pSrc, len);
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

// The order in which a scan visits the coefficients of a block.
#pragma once

#include "simd/registers.h"

namespace kro::KRO_VARIANT::jpeg {

// The place in a block of each coefficient of a scan. Runs of damaged streams lead up to 16 places further.
constexpr uint8_t ZigzagToNaturalIndex[80] = {
    0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,  12, 19, 26, 33, 40, 48, 41, 34, 27, 20, 13,
    6,  7,  14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51, 58, 59, 52, 45, 38, 31,
    39, 46, 53, 60, 61, 54, 47, 55, 62, 63, 63, 63, 63, 63, 63, 63, 63, 63, 63, 63, 63, 63, 63, 63, 63, 63,
};

#if KRO_WORDS

// For each 16 coefficients of a scan, where they lie among each 16 of a block.
struct alignas(16) ZigzagShuffle {
    uint8_t place[4][4][16];

    constexpr ZigzagShuffle() : place() {
        for (int k = 0; k < 64; k++)
            for (int part = 0; part < 4; part++)
                place[k / 16][part][k % 16] =
                    ZigzagToNaturalIndex[k] / 16 == part ? ZigzagToNaturalIndex[k] % 16 : 0x80;
    }
};
constexpr ZigzagShuffle kZigzagShuffle;

#endif

// The AC coefficients with a magnitude of at least 2^shift: bit k stands for place k of a scan.
inline uint64_t findSignificant(const int16_t *pCoeffs, int shift) {
    uint64_t mask = 0;
#if KRO_WORDS
    __m128i small[4];
    for (int part = 0; part < 4; part++) {
        __m128i isSmall[2];
        for (int i = 0; i < 2; i++) {
            __m128i v = load16Bytes(pCoeffs + 16 * part + 8 * i);
            if (shift != 0) v = _mm_srl_epi16(_mm_abs_epi16(v), _mm_cvtsi32_si128(shift));
            isSmall[i] = _mm_cmpeq_epi16(v, _mm_setzero_si128());
        }
        small[part] = _mm_packs_epi16(isSmall[0], isSmall[1]);
    }
    small[0] = _mm_or_si128(small[0], _mm_cvtsi32_si128(0xFF));  // the DC coefficient doesn't count
    const __m128i allSmall = _mm_and_si128(_mm_and_si128(small[0], small[1]), _mm_and_si128(small[2], small[3]));
    if (_mm_movemask_epi8(allSmall) == 0xFFFF) return 0;
    for (int k = 0; k < 4; k++) {
        __m128i ordered = _mm_setzero_si128();
        for (int part = 0; part < 4; part++) {
            if (k - part == 3 || part - k == 3) continue;  // nothing of the first part comes last, or the reverse
            ordered = _mm_or_si128(ordered, _mm_shuffle_epi8(small[part], load16Bytes(kZigzagShuffle.place[k][part])));
        }
        mask |= static_cast<uint64_t>(_mm_movemask_epi8(ordered)) << (16 * k);
    }
    return ~mask;
#else
    for (int k = 63; k > 0; k--) {
        const int v = anyAddress(pCoeffs)[ZigzagToNaturalIndex[k]].v;
        mask = mask << 1 | ((v < 0 ? -v : v) >> shift != 0);
    }
    return mask << 1;
#endif
}

// The places first .. last of a scan.
inline uint64_t bandMask(int first, int last) { return ~uint64_t{0} >> (63 - last) & ~uint64_t{0} << first; }

// Goes through the places of such a mask, in order. With 32 bits it takes one half after the other.
class Places {
  public:
    explicit Places(uint64_t mask) : rest(mask), later(sizeof rest < 8 ? mask >> 32 : 0) { skipEmpty(); }

    explicit operator bool() const { return rest != 0; }
    int operator*() const { return base + (sizeof rest < 8 ? __builtin_ctz(rest) : __builtin_ctzll(rest)); }
    void operator++() {
        rest &= rest - 1;
        skipEmpty();
    }

  private:
    void skipEmpty() {
        if (sizeof rest == 8 || rest != 0) return;
        rest = later;
        later = 0;
        base = 32;
    }

    size_t rest, later;
    int base = 0;
};

}  // namespace kro::KRO_VARIANT::jpeg

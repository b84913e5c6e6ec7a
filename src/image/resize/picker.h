// Makes rows of pixels that come from anywhere in a source row.
#pragma once

#include <cstring>

#include "core/simd.h"
#include "image/resize/frame.h"

namespace kro::KRO_VARIANT {

// C bytes a pixel.
template <int C>
class Picker {
  public:
    // Bytes of a table that is always large enough. The least that works is 4 bytes a pixel.
    static constexpr size_t tableSize(ptrdiff_t count) {
        const size_t windows = (C * count + 15) / 16 * 32, positions = 4 * count;
        return windows > positions ? windows : positions;
    }

    // Pixel i comes from byte position(i) of the source row, which may be read up to `end`.
    template <class Position>
    Picker(int count, Position position, ptrdiff_t end, void *table, [[maybe_unused]] size_t room)
        : count(ptrdiff_t{C} * count), table(static_cast<int32_t *>(table)) {
#ifdef __SSSE3__
        // Sixteen bytes in one, two or four loads, as few as the distances between them allow.
        for (int n = 1; n <= 4 && n * C <= 12 && blocks() * (16 + 4 * n) <= ptrdiff_t(room) && end >= 16; n *= 2)
            if (findWindows(n, position, end - 16)) {
                loads = n;
                return;
            }
#endif
        for (int i = 0; i < count; i++) {
            this->table[i] = static_cast<int32_t>(position(i));
            if (this->table[i] + C < end) wide = i + 1;
        }
    }

    // Pixels begin .. end - 1 of the result, from a multiple of 16 on.
    void operator()(const uint8_t *row, ptrdiff_t begin, ptrdiff_t end, uint8_t *out) const {
#ifdef __SSSE3__
        if (loads == 1) return fetch<1>(row, C * begin, C * end, out);
        if (loads == 2) return fetch<2>(row, C * begin, C * end, out);
        if (loads == 4) return fetch<4>(row, C * begin, C * end, out);
#endif
        const int32_t *position = table;
        ptrdiff_t i = begin;
        if constexpr (C == 3)  // four bytes at once, as long as there are so many
            for (; i < end - 1 && i < wide; i++, out += C) std::memcpy(out, row + position[i], C + 1);
#pragma GCC unroll 4
        for (; i < end; i++, out += C) std::memcpy(out, row + position[i], C);
    }

  private:
    ptrdiff_t blocks() const { return (count + 15) / 16; }

#ifdef __SSSE3__
    template <class Position>
    bool findWindows(int n, Position &position, ptrdiff_t last) {
        const int size = 16 / n;
        uint8_t *order = reinterpret_cast<uint8_t *>(table + n * blocks());
        ptrdiff_t pixel = position(0);
        for (ptrdiff_t window = 0, i = 0; window < n * blocks(); window++) {
            ptrdiff_t at[16], low = last, high = 0;
            for (int k = 0; k < size; k++) {
                at[k] = pixel + i % C;
                if (at[k] < low) low = at[k];
                if (at[k] > high) high = at[k];
                if (i + 1 < count && ++i % C == 0) pixel = position(i / C);
            }
            if (high - low > 15) return false;
            table[window] = static_cast<int32_t>(low);
            for (int k = 0; k < size; k++) *order++ = static_cast<uint8_t>(at[k] - low);
        }
        return true;
    }

    // A call of its own: it does hundreds of pixels, and its loops are long.
    template <int n>
    [[gnu::noinline]] void fetch(const uint8_t *row, ptrdiff_t begin, ptrdiff_t end, uint8_t *out) const {
        const int32_t *window = table + begin / 16 * n;
        const uint8_t *order = reinterpret_cast<const uint8_t *>(table + n * blocks()) + begin;
        const auto block = [&] {
            const auto part = [&](int i) {
                return _mm_castsi128_pd(_mm_shuffle_epi8(load16Bytes(row + window[i]), load16Bytes(order)));
            };
            if constexpr (n == 1) return _mm_castpd_si128(part(0));
            if constexpr (n == 2) return _mm_castpd_si128(_mm_move_sd(part(1), part(0)));
            const __m128 low = _mm_castpd_ps(_mm_move_sd(part(n / 2), part(0)));
            const __m128 high = _mm_castpd_ps(_mm_move_sd(part(n - 1), part(n / 4)));
            const __m128 even = _mm_castsi128_ps(_mm_set1_epi64x(0xFFFFFFFF));
            return _mm_castps_si128(_mm_or_ps(_mm_and_ps(even, low), _mm_andnot_ps(even, high)));
        };
        ptrdiff_t i = begin;
        for (; i + 16 <= end; i += 16, window += n, order += 16, out += 16) store16Bytes(out, block());
        if (i < end) {
            uint8_t rest[16];
            store16Bytes(rest, block());
            std::memcpy(out, rest, end - i);
        }
    }
#endif

    const ptrdiff_t count;
    int loads = 0;         // for sixteen bytes; 0: pixel by pixel
    int wide = 0;          // the pixels that another byte follows
    int32_t *const table;  // where the windows begin, then each byte's place in its window; or each pixel's position
};

}  // namespace kro::KRO_VARIANT

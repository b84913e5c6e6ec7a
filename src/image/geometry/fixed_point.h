// Linear interpolation (2 by 2 taps) and Lagrange (4 by 4) for bytes, with weights in 1/16384. Sums of a row keep 16
// bits: 8 of the sample, 6 behind the point, and room for overshoots.
#pragma once

#include <cstring>

#include "image/geometry/blocks.h"
#include "image/geometry/lagrange_weights.h"
#include "simd/registers.h"

namespace kro::KRO_VARIANT::warp {

// What is added to a sum in 1 / 2^20 before it is cut off: a half, or just enough for sums that fall short of a whole
// number.
constexpr int kHalf = 1 << 19, kAlmostNothing = 33;

#if KRO_SIMD

// The first C of four sums, saturated to bytes.
template <int C>
inline void storePixel(uint8_t *dst, __m128i sums) {
    // Both packs saturate: -5 ends as 0 and 300 as 255, so overshoots need no clamp of their own.
    const __m128i words = _mm_packs_epi32(sums, sums);
    const int32_t bytes = _mm_cvtsi128_si32(_mm_packus_epi16(words, words));
    // C = 3 copies two bytes here and takes the third from bytes >> 16 below; C = 1 copies none
    // and takes the lowest. What lies behind the first C bytes of dst stays as it was.
    std::memcpy(dst, &bytes, C & ~1);  // Three at once would take a detour over the stack.
    if (C & 1) dst[C - 1] = static_cast<uint8_t>(bytes >> 8 * (C - 1));
}

// Axis finds the first tap and the weights for up to kBlock positions along x and along y; addTaps
// then sums along each row and down the rows. drawChannel fills the lanes with four pixels of one
// channel, drawPixels with the channels of one pixel. Weights stand in pairs because
// _mm_madd_epi16 multiplies two neighbours each and adds the products.
template <int taps>
struct FixedPoint {
    struct Axis {
        int first[kBlock];
        uint32_t weights[taps / 2][kBlock];  // two taps' in 16 bits each

        // last must be at least 1 for two taps and 3 for four, or the clamps get an upper bound
        // below their lower one.
        template <class F>
        [[gnu::noinline]] void locate(const F *at, int n, int last) {
            if constexpr (taps == 2) {
                for (int i = 0; i < n; i++) {
                    // Stops one before the last pixel so that a second tap exists: 9.0 with last =
                    // 9 gives first = 8 and second = 16384, all the weight on pixel 9.
                    first[i] = std::clamp(static_cast<int>(at[i]), 0, last - 1);
                    const int second = std::clamp(roundNearest((at[i] - first[i]) * 16384), 0, 16384);
                    // second = 4096 gives 0x10003000: 4096 in the upper half, 12288 in the lower.
                    // Neither half exceeds 16384, so both fit the signed 16 bits of the
                    // multiplication.
                    weights[0][i] = 16384 + 65535 * static_cast<uint32_t>(second);  // second << 16 | 16384 - second
                }
            } else {
                int distance[kBlock];
                for (int i = 0; i < n; i++) {
                    const auto x = static_cast<float>(at[i]);
                    first[i] = std::clamp(static_cast<int>(x) - 1, 0, last - 3);
                    // In 1/512 from the first tap; away from the borders this is 512 to 1024. At
                    // 10.25 the first tap is 9 and the distance 640; at 0.5 the first tap is held
                    // at 0 and the distance is 256.
                    distance[i] = std::clamp(roundNearest((x - first[i]) * 512), 0, 1536);
                }
                for (int i = 0; i < n; i++) {
                    // An entry of the table starts with the weights of the first two taps. Those
                    // of the last two are the same seen from the other end: distance 640 looks up
                    // 896, which yields taps 3 and 2, and swapping the halves below puts them in
                    // order.
                    const uint32_t reversed =
                        load<uint32_t>(kro::warp::CubicLagrangeWeightTable.at[1536 - distance[i]]);
                    weights[0][i] = load<uint32_t>(kro::warp::CubicLagrangeWeightTable.at[distance[i]]);
                    weights[1][i] = reversed << 16 | reversed >> 16;
                }
            }
        }
    };

    // Pixels of `size` bytes, of which `written` are written
    template <int size, int written, int rounding, class F>
    static void sample(const Block<F> &block) {
        Axis x, y;
        x.locate(block.x, block.n, block.canvas.lastX);
        y.locate(block.y, block.n, block.canvas.lastY);
        // Images with one byte a pixel are drawn one after the other with the same x and y.
        // Interleaved channels all lie in src[0].
        if constexpr (size == 1)
            for (int k = 0; k < block.canvas.images(); k++)
                drawChannel(block.canvas, k, x, y, block.n, block.dst(k, 0), rounding);
        else
            drawPixels<size, written>(block.canvas, x, y, block.n, block.dst(0, 0), rounding);
    }

  private:
    // Lanes are pixels.
    [[gnu::noinline]] static void drawChannel(const Canvas &canvas, int k, const Axis &x, const Axis &y, int n,
                                              uint8_t *dst, int rounding) {
        uint32_t rows[taps][kBlock];
        // The last group of four may run up to three lanes past n. Those land here and not in dst,
        // for which kBlock has to be a multiple of four.
        uint8_t result[kBlock];
        const uint8_t *const src = canvas.src[k];
#pragma GCC unroll 8  // as in copyPixels
        for (int i = 0; i < n; i++)
            for (int j = 0; j < taps; j++) {
                using Taps = std::conditional_t<taps == 2, uint16_t, uint32_t>;
                // Loads the taps' own two or four bytes and no more, so nothing to the right of
                // the last column is read.
                rows[j][i] = load<Taps>(src + (y.first[i] + j) * canvas.srcStep + x.first[i]);
            }
        for (int i = 0; i < n; i += 4) {
            __m128i xWeights[taps / 2], yWeights[taps / 2];
            for (int k = 0; k < taps / 2; k++) {
                xWeights[k] = load16Bytes(x.weights[k] + i);
                yWeights[k] = load16Bytes(y.weights[k] + i);
            }
            const __m128i sums = addTaps(xWeights, yWeights, rounding, [&](int j, int k) {
                // A lane of 0x44332211 holds four taps of a row. k = 1 shifts it to 0x4433 and
                // spreads that to 0x00440033, one tap in each 16 bits.
                const __m128i bytes = _mm_srli_epi32(load16Bytes(rows[j] + i), 16 * k);
                return _mm_or_si128(_mm_and_si128(bytes, _mm_set1_epi32(0xFF)),
                                    _mm_and_si128(_mm_slli_epi32(bytes, 8), _mm_set1_epi32(0xFF0000)));
            });
            storePixel<4>(result + i, sums);
        }
        std::memcpy(dst, result, n);
    }

    // Lanes are channels.
    template <int size, int written>
    [[gnu::noinline]] static void drawPixels(const Canvas &canvas, const Axis &x, const Axis &y, int n, uint8_t *dst,
                                             int rounding) {
        int i = 0;
#if KRO_AVX2
        // An odd pixel at the end goes through the loop below, as do all pixels with four taps.
        if constexpr (taps == 2)
            for (; i + 2 <= n; i += 2) drawTwo<size, written>(canvas, x, y, i, dst + i * size, rounding);
#endif
        for (; i < n; i++) {
            const uint8_t *p = pixelAt<size>(canvas, x, y, i);
            __m128i xWeights[taps / 2], yWeights[taps / 2];
            for (int k = 0; k < taps / 2; k++) {
                // The channels of a pixel share its weights, so one pair fills all lanes.
                xWeights[k] = _mm_set1_epi32(static_cast<int>(x.weights[k][i]));
                yWeights[k] = _mm_set1_epi32(static_cast<int>(y.weights[k][i]));
            }
            storePixel<written>(dst + i * size, addTaps(xWeights, yWeights, rounding, [&](int j, int k) {
                                    return twoPixels<size>(p + j * canvas.srcStep + 2 * size * k, 2 * k + 2 == taps);
                                }));
        }
    }

    template <int size>
    static const uint8_t *pixelAt(const Canvas &canvas, const Axis &x, const Axis &y, int i) {
        return canvas.src[0] + y.first[i] * canvas.srcStep + ptrdiff_t{size} * x.first[i];
    }

#if KRO_AVX2
    // Linear for two pixels at a time, with the same sums.
    template <int size, int written>
    static void drawTwo(const Canvas &canvas, const Axis &x, const Axis &y, int i, uint8_t *dst, int rounding) {
        const auto window = [&](int k) {  // 2 by 2 pixels, the two of a row side by side
            const uint8_t *p = pixelAt<size>(canvas, x, y, k), *q = p + canvas.srcStep;
            if constexpr (size == 4) return _mm_unpacklo_epi64(load8Bytes(p), load8Bytes(q));
            // Three channels: loads of bytes 0 to 3 and 2 to 5 cover the six bytes of two pixels
            // without touching a seventh.
            const __m128i upper = _mm_insert_epi32(load4Bytes(p), load<int32_t>(p + 2), 1);
            return _mm_insert_epi32(_mm_insert_epi32(upper, load<int32_t>(q), 2), load<int32_t>(q + 2), 3);
        };
        // Puts the left and the right byte of a channel side by side. With three channels, byte 3
        // of the row is taken from index 5, as the second load began at byte 2; the fourth lane is
        // filler.
        const __m128i order = size == 4 ? _mm_setr_epi8(0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15)
                                        : _mm_setr_epi8(0, 5, 1, 6, 2, 7, 3, 3, 8, 13, 9, 14, 10, 15, 11, 11);
        const __m256i pixels =
            _mm256_shuffle_epi8(_mm256_set_m128i(window(i + 1), window(i)), _mm256_broadcastsi128_si256(order));
        const auto weights = [i](const Axis &axis) {
            // Weights of pixel i go to the lower 128 bits and those of i + 1 to the upper, where
            // their windows lie in pixels.
            const __m256i spread = _mm256_setr_epi32(0, 0, 0, 0, 1, 1, 1, 1);
            return _mm256_permutevar8x32_epi32(_mm256_castsi128_si256(load8Bytes(axis.weights[0] + i)), spread);
        };
        const __m256i xWeights = weights(x), zero = _mm256_setzero_si256();
        // The unpacks work within 128 bits: the low half there is the upper row, the high half the
        // lower. At most 255 * 16384 >> 8 = 16320 remains, which fits signed 16 bits.
        const __m256i upper = _mm256_srli_epi32(_mm256_madd_epi16(_mm256_unpacklo_epi8(pixels, zero), xWeights), 8);
        const __m256i lower = _mm256_slli_epi32(
            _mm256_srli_epi32(_mm256_madd_epi16(_mm256_unpackhi_epi8(pixels, zero), xWeights), 8), 16);
        const __m256i sums = _mm256_srai_epi32(
            _mm256_add_epi32(_mm256_madd_epi16(_mm256_or_si256(upper, lower), weights(y)), _mm256_set1_epi32(rounding)),
            20);
        storePixel<written>(dst, _mm256_castsi256_si128(sums));
        storePixel<written>(dst + size, _mm256_extracti128_si256(sums, 1));
    }
#endif

    // The bytes of two pixels in turn, as 16 bits. Nothing behind the last pixel is read.
    template <int size>
    static __m128i twoPixels(const uint8_t *p, bool last) {
        if constexpr (size == 4) {
            const __m128i both = load8Bytes(p);
            return widenLow8u(_mm_unpacklo_epi8(both, _mm_srli_si128(both, 4)));
        }
        // A load from p + 3 also takes in p[6]. That is the next tap within a row of four, but for
        // the last pair it lies outside, so this pair loads from p + 2 and shifts the surplus byte
        // out.
        const __m128i second = last ? _mm_srli_epi32(load4Bytes(p + 2), 8) : load4Bytes(p + 3);
        return widenLow8u(_mm_unpacklo_epi8(load4Bytes(p), second));
    }

    // Four sums; pair(j, k) is taps 2k and 2k + 1 of row j.
    template <class Pair>
    static __m128i addTaps(const __m128i *xWeights, const __m128i *yWeights, int rounding, Pair pair) {
        const auto addRow = [&](int j) {
            __m128i sum = _mm_madd_epi16(pair(j, 0), xWeights[0]);
            if constexpr (taps == 4) sum = _mm_add_epi32(sum, _mm_madd_epi16(pair(j, 1), xWeights[1]));
            // Four taps of 200 sum to 200 * 16384 = 3276800, whose bits from 8 on are 12800 = 200
            // * 64. Bit 23 becomes the sign, so negative sums of Lagrange survive.
            return _mm_slli_epi32(sum, 8);  // 16 bits go on: those from 8 to 23
        };
        __m128i sum = _mm_set1_epi32(rounding);
        for (int j = 0; j < taps; j += 2) {
            // Row j moves down to the lower 16 bits and row j + 1 stays in the upper ones, the
            // order of the weights in a pair.
            const __m128i rows =
                _mm_or_si128(_mm_srli_epi32(addRow(j), 16), _mm_and_si128(addRow(j + 1), _mm_set1_epi32(-0x10000)));
            sum = _mm_add_epi32(sum, _mm_madd_epi16(rows, yWeights[j / 2]));
        }
        // 12800 * 16384 >> 20 is 200 again. The shift must keep the sign: a negative sum would
        // otherwise become large and be stored as 255 instead of 0.
        return _mm_srai_epi32(sum, 20);
    }
};

#endif

}  // namespace kro::KRO_VARIANT::warp

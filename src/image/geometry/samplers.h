// The interpolations. Each works on a block of pixels: its Axis finds, along x and along y alike, the source pixels
// that take part and their weights; draw() then adds up the taps.
//
// Positions count in source pixels, from 0 to the last. Affine maps give them in double, in every variant. What is long
// stays out of line, since it serves several maps and layouts.
#pragma once

#include <algorithm>
#include <cstring>

#include "core/arithmetic.h"
#include "image/geometry/lagrange_weights.h"
#include "simd/registers.h"

namespace kro::KRO_VARIANT::warp {

// FixedPoint handles single channels in fours, up to the next multiple of 4 behind n, so its
// arrays need room for that. Callers must keep n at or below this size.
constexpr int kBlock = 128;     // pixels, a multiple of 4
// FixedPoint's sums end up scaled by 2 to the 20th and are shifted right by 20, so this is one
// half.
constexpr int kHalf = 1 << 19;  // what FixedPoint adds to round to the nearest

// Interleaved pixels.
template <class T, int C>
struct Layout {
    using Sample = T;
    static constexpr int channels = C, size = C * sizeof(T);
};

// A whole image.
struct Source {
    const uint8_t *origin;
    ptrdiff_t step;
    // Both are inclusive: the last valid column and row, not the width and height.
    int lastX, lastY;

    template <class L>
    const uint8_t *at(int x, int y) const {
        // Nothing is checked here; coordinates must already lie inside the image, which the axes
        // or the callers see to by clamping or testing.
        return rowAt(origin, step, y) + ptrdiff_t{L::size} * x;
    }
};

struct Nearest {
    static constexpr double kShift = kWide ? 0 : 0.5;  // what affine positions are moved by before they add up

    struct Axis {
        int first[kBlock];

        template <class F>
        [[gnu::noinline]] void locate(const F *at, int n, int last) {
            // In variants that are not kWide, positions in double arrive with kShift already
            // added, so a plain cast rounds them: 2.6 comes as 3.1 and gives 3. With kWide the
            // half is added here instead. Positions in float are passed without it and rounded by
            // roundNearest.
            for (int i = 0; i < n; i++) {
                // Floats of wide images need the range of a double.
                const int nearest = sizeof(F) == sizeof(float) ? roundNearest(static_cast<double>(at[i]))
                                                               : static_cast<int>(kWide ? at[i] + 0.5 : at[i]);
                first[i] = std::clamp(nearest, 0, last);
            }
        }
    };

    template <class L>
    static void draw(const Source &src, const Axis &x, const Axis &y, int n, uint8_t *dst) {
        for (int i = 0; i < n; i++) std::memcpy(dst + i * L::size, src.at<L>(x.first[i], y.first[i]), L::size);
    }
};

// In q0 the order of the sum depends on the map and on the channels.
template <bool perspective>
struct Linear {
    static constexpr double kShift = 0;

    struct Axis {
        int first[kBlock];
        Sum part[kBlock];

        template <class F>
        [[gnu::noinline]] void locate(const F *at, int n, int last) {
            for (int i = 0; i < n; i++) {
                const Sum x = static_cast<Sum>(at[i]);
                // With kWide a position a hair below a whole number, such as 2.99999999, counts as
                // that number. The part is still taken from the unmoved x, so it may be very
                // slightly negative.
                const int whole = static_cast<int>(kWide ? x + Sum(1e-7) : x);
                // Stopping at last - 1 keeps the second tap inside the image. It needs last >= 1,
                // since std::clamp is undefined when its bounds are reversed.
                first[i] = std::clamp(whole, 0, last - 1);
                // The last pixel is reached through the part: with last = 9, position 9 gives
                // first 8 and part 1. With kWide anything further out also gets exactly 1.
                part[i] = kWide && whole >= last ? 1 : x - first[i];
            }
        }
    };

    template <class L>
    static void draw(const Source &src, const Axis &x, const Axis &y, int n, uint8_t *dst) {
        using T = typename L::Sample;
        // One channel is done at a time for the whole block; dst moves by one sample, and the
        // stores below skip from pixel to pixel by L::size.
        for (int c = 0; c < L::channels; c++, dst += sizeof(T)) {
            T taps[2][2 * kBlock];
            for (int i = 0; i < n; i++) {
                const uint8_t *upper = src.at<L>(x.first[i], y.first[i]) + c * sizeof(T);
                // The next row exists because locate keeps y.first at last - 1 or less.
                const uint8_t *lower = upper + src.step;
                for (int k = 0; k < 2; k++) {
                    taps[0][2 * i + k] = load<T>(upper + k * L::size);
                    taps[1][2 * i + k] = load<T>(lower + k * L::size);
                }
            }
            const auto between = [](Sum a, Sum b, Sum part) { return multiplyAdd(b - a, part, a); };
            for (int i = 0; i < n; i++) {
                if constexpr (kWide && perspective) {
                    // The same surface as below, written as first + x * across + y * down, where
                    // down already includes the x part. Taps 10, 20 over 30, 60 with both parts
                    // 0.5 give across 10 and down 30, so 10 + 5 + 15 = 30.
                    const Sum first = taps[0][2 * i], across = taps[0][2 * i + 1] - first;
                    const Sum down = (taps[1][2 * i + 1] - taps[0][2 * i + 1] - (taps[1][2 * i] - first)) * x.part[i] +
                                     (taps[1][2 * i] - first);
                    // Both orders add the same terms, but floating-point rounding depends on the
                    // order, so regrouping them can change a result that lies close to a half.
                    const Sum sum = L::channels == 1 ? x.part[i] * across + (down * y.part[i] + 0.5) + first
                                                     : 0.5 + first + down * y.part[i] + x.part[i] * across;
                    store(dst + i * L::size, static_cast<T>(static_cast<int>(sum)));
                    continue;
                }
                const Sum upper = between(taps[0][2 * i], taps[0][2 * i + 1], x.part[i]);
                const Sum lower = between(taps[1][2 * i], taps[1][2 * i + 1], x.part[i]);
                // The half for rounding goes in before the last product with kWide and after it
                // otherwise. The cast then truncates. No saturation is needed while the parts stay
                // within 0 and 1, as the sum then lies between the taps.
                const Sum sum = kWide ? multiplyAdd(lower - upper, y.part[i], Sum(0.5) + upper)
                                      : between(upper, lower, y.part[i]) + Sum(0.5);
                store(dst + i * L::size, static_cast<T>(static_cast<int>(sum)));
            }
        }
    }
};

// Four by four taps from column x and row y on, in double; the image's border repeats outside. findWeights(part,
// weights) gives those along an axis.
template <class L>
[[gnu::noinline]] void drawCubic(const Source &src, int x, int y, float xPart, float yPart,
                                 void findWeights(double, double *), uint8_t *dst) {
    double xWeights[4], yWeights[4];
    findWeights(xPart, xWeights);
    findWeights(yPart, yWeights);
    using T = typename L::Sample;
    ptrdiff_t column[4];
    // Offsets are clamped once and serve all rows and channels. With x = -1 the columns are 0, 0,
    // 1, 2, which repeats the border.
    for (int i = 0; i < 4; i++) column[i] = ptrdiff_t{L::size} * std::clamp(x + i, 0, src.lastX);
    for (int c = 0; c < L::channels; c++) {
        double rows[4];
        for (int j = 0; j < 4; j++) {
            const uint8_t *row = src.at<L>(0, std::clamp(y + j, 0, src.lastY)) + c * sizeof(T);
            rows[j] = load<T>(row + column[0]) * xWeights[0];
            for (int i = 1; i < 4; i++) rows[j] += load<T>(row + column[i]) * xWeights[i];
        }
        // The outer rows are added before the inner ones; another order may round differently.
        const double sum =
            rows[0] * yWeights[0] + rows[3] * yWeights[3] + rows[1] * yWeights[1] + rows[2] * yWeights[2];
        // Negative weights can overshoot the range. With weights -1/16, 9/16, 9/16, -1/16, bytes
        // 0, 255, 255, 0 sum to 286.875, which has to be cut to 255.
        store(dst + c * sizeof(T), saturate<T>(static_cast<int>(sum + 0.5)));
    }
}

#if KRO_SIMD

// The first C of four sums, saturated to bytes.
template <int C>
inline void storePixel(uint8_t *dst, __m128i sums) {
    // Both packs saturate, so 300 becomes 255 and -20 becomes 0. Copying only C bytes leaves the
    // neighbour of a three-byte pixel untouched.
    const __m128i words = _mm_packs_epi32(sums, sums);
    const int32_t bytes = _mm_cvtsi128_si32(_mm_packus_epi16(words, words));
    std::memcpy(dst, &bytes, C);
}

// Linear (2 by 2 taps) or Lagrange (4 by 4) for bytes, with weights in 1/16384.
template <int taps, int rounding>
struct FixedPoint {
    static constexpr double kShift = 0;

    struct Axis {
        int first[kBlock];
        uint32_t weights[taps / 2][kBlock];  // two taps' in 16 bits each

        template <class F>
        [[gnu::noinline]] void locate(const F *at, int n, int last) {
            if constexpr (taps == 2) {
                for (int i = 0; i < n; i++) {
                    first[i] = std::clamp(static_cast<int>(at[i]), 0, last - 1);
                    // This is (16384 - w) + 65536 * w: the first tap's weight in the low half, the
                    // second's in the high half. A part of 0.25 gives w = 4096 and the halves
                    // 12288 and 4096. As w is at most 16384, both fit signed 16 bits.
                    weights[0][i] = 16384 + 65535 * static_cast<uint32_t>(roundNearest((at[i] - first[i]) * 16384));
                }
            } else {
                int distance[kBlock];
                for (int i = 0; i < n; i++) {
                    const float x = static_cast<float>(at[i]);
                    // All four taps stay inside, which needs last >= 3. Near an edge the position
                    // therefore leaves the middle interval, and the distance shows it.
                    first[i] = std::clamp(static_cast<int>(x) - 1, 0, last - 3);
                    // The distance from the first tap in 1/512 pixel, up to 3 * 512. Position 5.25
                    // with first 4 gives 640; position 0.5 with first 0 gives 256.
                    distance[i] = std::clamp(roundNearest((x - first[i]) * 512), 0, 1536);
                }
                for (int i = 0; i < n; i++) {
                    // The weights are symmetric, so the last two taps use the entry for the
                    // distance from the far end: 1536 - 640 = 896. That entry lists the fourth tap
                    // before the third, and swapping its halves restores the order.
                    const uint32_t reversed = load<uint32_t>(kLagrangeWeights.at[1536 - distance[i]]);
                    weights[0][i] = load<uint32_t>(kLagrangeWeights.at[distance[i]]);
                    weights[1][i] = reversed << 16 | reversed >> 16;
                }
            }
        }
    };

    template <class L>
    static void draw(const Source &src, const Axis &x, const Axis &y, int n, uint8_t *dst) {
        static_assert(sizeof(typename L::Sample) == 1);
        __m128i xWeights[taps / 2], yWeights[taps / 2];
        if constexpr (L::channels == 1) {  // lanes are pixels
            uint32_t rows[taps][kBlock];
            uint8_t result[kBlock];
            for (int i = 0; i < n; i++)
                for (int j = 0; j < taps; j++) {
                    using Taps = std::conditional_t<taps == 2, uint16_t, uint32_t>;
                    // Exactly as many bytes as there are taps are read, so the load ends with the
                    // last tap even at the end of a row.
                    rows[j][i] = load<Taps>(src.at<L>(x.first[i], y.first[i] + j));
                }
            // The last group may hold lanes behind n whose contents mean nothing. They land in
            // result, and only n bytes are copied to dst: for n = 5, eight are computed and five
            // kept.
            for (int i = 0; i < n; i += 4) {
                for (int k = 0; k < taps / 2; k++) {
                    xWeights[k] = load16Bytes(x.weights[k] + i);
                    yWeights[k] = load16Bytes(y.weights[k] + i);
                }
                const __m128i sums = addTaps(xWeights, yWeights, [&](int j, int k) {
                    // The shift brings taps 2k and 2k + 1 to the bottom, then they are spread to
                    // 16 bits each, as madd needs them: bytes 100 and 200, 0xC864, become
                    // 0x00C80064.
                    const __m128i bytes = _mm_srli_epi32(load16Bytes(rows[j] + i), 16 * k);
                    return _mm_or_si128(_mm_and_si128(bytes, _mm_set1_epi32(0xFF)),
                                        _mm_and_si128(_mm_slli_epi32(bytes, 8), _mm_set1_epi32(0xFF0000)));
                });
                storePixel<4>(result + i, sums);
            }
            std::memcpy(dst, result, n);
        } else {  // lanes are channels
            // Kept outside the conditional part, so that the loop below picks up the odd pixel
            // that drawTwo leaves, or the whole block.
            int i = 0;
#if KRO_VARIANT_INDEX == 6
            if constexpr (taps == 2)
                for (; i + 2 <= n; i += 2) drawTwo<L>(src, x, y, i, dst + i * L::size);
#endif
            for (; i < n; i++) {
                const uint8_t *p = src.at<L>(x.first[i], y.first[i]);
                for (int k = 0; k < taps / 2; k++) {
                    xWeights[k] = _mm_set1_epi32(static_cast<int>(x.weights[k][i]));
                    yWeights[k] = _mm_set1_epi32(static_cast<int>(y.weights[k][i]));
                }
                storePixel<L::size>(dst + i * L::size, addTaps(xWeights, yWeights, [&](int j, int k) {
                                        return twoPixels<L::size>(p + j * src.step + 2 * L::size * k,
                                                                  2 * k + 2 == taps);
                                    }));
            }
        }
    }

  private:
#if KRO_VARIANT_INDEX == 6
    // Linear for two pixels at a time, with the same sums.
    template <class L>
    static void drawTwo(const Source &src, const Axis &x, const Axis &y, int i, uint8_t *dst) {
        const auto window = [&](int k) {  // 2 by 2 pixels, the two of a row side by side
            const uint8_t *p = src.at<L>(x.first[k], y.first[k]), *q = p + src.step;
            if constexpr (L::size == 4) return _mm_unpacklo_epi64(load8Bytes(p), load8Bytes(q));
            // Loads at p and p + 2 cover exactly the six bytes of two pixels. Bytes 2 and 3 appear
            // twice, which the shuffle order below allows for.
            const __m128i upper = _mm_insert_epi32(load4Bytes(p), load<int32_t>(p + 2), 1);
            return _mm_insert_epi32(_mm_insert_epi32(upper, load<int32_t>(q), 2), load<int32_t>(q + 2), 3);
        };
        // Puts each channel of the left pixel next to that of the right one. With three channels
        // the fourth pair is a filler that is computed but not stored.
        const __m128i order = L::size == 4 ? _mm_setr_epi8(0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15)
                                           : _mm_setr_epi8(0, 5, 1, 6, 2, 7, 3, 3, 8, 13, 9, 14, 10, 15, 11, 11);
        const __m256i pixels =
            _mm256_shuffle_epi8(_mm256_set_m128i(window(i + 1), window(i)), _mm256_broadcastsi128_si256(order));
        const auto weights = [i](const Axis &axis) {
            const __m256i spread = _mm256_setr_epi32(0, 0, 0, 0, 1, 1, 1, 1);
            return _mm256_permutevar8x32_epi32(_mm256_castsi128_si256(load8Bytes(axis.weights[0] + i)), spread);
        };
        const __m256i xWeights = weights(x), zero = _mm256_setzero_si256();
        // Two byte taps sum to at most 255 * 16384, below 2 to the 22nd, so after the shift by 8
        // the upper row fits the low half and leaves the high half free for the lower row.
        const __m256i upper = _mm256_srli_epi32(_mm256_madd_epi16(_mm256_unpacklo_epi8(pixels, zero), xWeights), 8);
        const __m256i lower = _mm256_slli_epi32(
            _mm256_srli_epi32(_mm256_madd_epi16(_mm256_unpackhi_epi8(pixels, zero), xWeights), 8), 16);
        const __m256i sums = _mm256_srai_epi32(
            _mm256_add_epi32(_mm256_madd_epi16(_mm256_or_si256(upper, lower), weights(y)), _mm256_set1_epi32(rounding)),
            20);
        storePixel<L::size>(dst, _mm256_castsi256_si128(sums));
        storePixel<L::size>(dst + L::size, _mm256_extracti128_si256(sums, 1));
    }
#endif

    // The bytes of two pixels in turn, as 16 bits. Nothing behind the last pixel is read.
    template <int size>
    static __m128i twoPixels(const uint8_t *p, bool last) {
        if constexpr (size == 4) {
            const __m128i both = load8Bytes(p);
            return widenLow8u(_mm_unpacklo_epi8(both, _mm_srli_si128(both, 4)));
        }
        // The last pair loads one byte early and shifts it out, ending at its sixth byte. Other
        // pairs may read a seventh, which belongs to the next tap.
        const __m128i second = last ? _mm_srli_epi32(load4Bytes(p + 2), 8) : load4Bytes(p + 3);
        return widenLow8u(_mm_unpacklo_epi8(load4Bytes(p), second));
    }

    // Four sums; pair(j, k) is taps 2k and 2k + 1 of row j.
    template <class Pair>
    static __m128i addTaps(const __m128i *xWeights, const __m128i *yWeights, Pair pair) {
        const auto addRow = [&](int j) {
            __m128i sum = _mm_madd_epi16(pair(j, 0), xWeights[0]);
            if constexpr (taps == 4) sum = _mm_add_epi32(sum, _mm_madd_epi16(pair(j, 1), xWeights[1]));
            return _mm_slli_epi32(sum, 8);  // 16 bits go on: those from 8 to 23
        };
        __m128i sum = _mm_set1_epi32(rounding);
        for (int j = 0; j < taps; j += 2) {
            // Two row sums share a lane, the even row low and the odd row high, ready for the
            // second madd. Taps 100 and 200 weighted 12288 and 4096 give 2048000, kept as 8000,
            // which is 125 * 64.
            const __m128i rows =
                _mm_or_si128(_mm_srli_epi32(addRow(j), 16), _mm_and_si128(addRow(j + 1), _mm_set1_epi32(-0x10000)));
            sum = _mm_add_epi32(sum, _mm_madd_epi16(rows, yWeights[j / 2]));
        }
        // 64 from the rows times 16384 from the weights makes 2 to the 20th. The arithmetic shift
        // keeps negative sums negative, so that storePixel turns them into 0.
        return _mm_srai_epi32(sum, 20);
    }
};

using Lagrange = FixedPoint<4, kHalf>;

#else

struct Lagrange {
    static constexpr double kShift = 0;

    struct Axis {
        int first[kBlock];
        float part[kBlock];  // from the second tap

        template <class F>
        void locate(const F *at, int n, int last) {
            for (int i = 0; i < n; i++) {
                // The clamp keeps four taps inside, so part runs from -1 to 2 instead of 0 to 1 at
                // the edges. With last = 9, position 8.5 gives first 6 and part 1.5; position 0.25
                // gives first 0 and part -0.75.
                first[i] = std::clamp(static_cast<int>(at[i] + 1e-7) - 1, 0, last - 3);
                part[i] = static_cast<float>(at[i] - 1 - first[i]);
            }
        }
    };

    template <class L>
    static void draw(const Source &src, const Axis &x, const Axis &y, int n, uint8_t *dst) {
        for (int i = 0; i < n; i++)
            drawCubic<L>(src, x.first[i], y.first[i], x.part[i], y.part[i], findWeights, dst + i * L::size);
    }

  private:
    static void findWeights(double t, double *weights) {
        // Cubic Lagrange weights for taps at -1, 0, 1 and 2; they add up to 1 outside the middle
        // interval too. For t = 1.5 they are 0.0625, -0.3125, 0.9375 and 0.3125.
        weights[0] = ((t * (-1.0 / 6) + 0.5) * t - 1.0 / 3) * t;
        weights[1] = 0.5 * (t * t * t - t) + (1 - t * t);
        weights[2] = (t * -0.5 + 0.5) * t * t + t;
        weights[3] = (t * t * t - t) * (1.0 / 6);
    }
};

#endif

struct CatmullRom {
    static constexpr double kShift = 0;
    static constexpr bool kSingle = kVariant >= 2;  // but for pixels at the border

    struct Axis {
        int first[kBlock];
        float part[kBlock];
        // Filled and read only when kSingle is set; otherwise one element stands in, and drawCubic
        // works out the weights for each pixel.
        float weights[4][kSingle ? kBlock : 1];

        template <class F>
        [[gnu::noinline]] void locate(const F *at, int n, int) {
            using Near = std::conditional_t<kSingle, F, double>;
            for (int i = 0; i < n; i++) {
                const Near x = at[i] + Near(1e-7);
                const int whole = static_cast<int>(x);
                // Unlike in the other axes this is not clamped: it may be -1 or run past the end,
                // and draw has to sort such pixels out.
                first[i] = whole - 1;
                // Positions in double are narrowed before the subtraction here, but after it in
                // the other branch. The two round differently, and only this one includes the
                // 1e-7.
                if constexpr (kSingle && sizeof(F) == sizeof(double))
                    part[i] = static_cast<float>(x) - static_cast<float>(whole);
                else
                    part[i] = static_cast<float>(at[i] - whole);
            }
            if constexpr (kSingle)
                for (int i = 0; i < n; i++) {
                    // The shared factors are h = t / 2, a = t * (t - 1) / 2 and q = 3 * t * t. For
                    // t = 0.5 the weights come to -0.0625, 0.5625, 0.5625 and -0.0625, which add
                    // up to 1.
                    const float t = part[i], h = 0.5f * t, a = (t - 1) * h, q = t * t * 3;
                    weights[0][i] = -((t - 1) * a);
                    weights[1][i] = 1 + (q - t * 5) * h;
                    weights[2][i] = h * (4 * t - q + 1);
                    weights[3][i] = t * a;
                }
        }
    };

    template <class L>
    static void draw(const Source &src, const Axis &x, const Axis &y, int n, uint8_t *dst) {
        for (int i = 0; i < n; i++, dst += L::size) {
#if KRO_VARIANT_INDEX >= 2
            // drawInner reads its 16 taps without clamping, so all must lie inside. Position 0.5
            // has first -1 and goes to drawCubic, which repeats the border.
            if (x.first[i] >= 0 && y.first[i] >= 0 && x.first[i] + 3 <= src.lastX && y.first[i] + 3 <= src.lastY) {
                drawInner<L>(src, x, y, i, dst);
                continue;
            }
#endif
            drawCubic<L>(src, x.first[i], y.first[i], x.part[i], y.part[i], findWeights, dst);
        }
    }

  private:
    static void findWeights(double t, double *weights) {
        const float single = static_cast<float>(t);
        // The same polynomial as in locate, but in double. Without kWide the square is rounded to
        // float first, which affects the last digits.
        weights[0] = (-0.5 * t * t - 0.5) * t + (kWide ? t * t : single * single);
        weights[1] = (1.5 * t - 2.5) * t * t + 1;
        weights[2] = (-1.5 * t * t + 2 * t + 0.5) * t;
        weights[3] = (t * t - t) * t * 0.5;
    }

#if KRO_VARIANT_INDEX >= 2
    static __m128 toFloats(__m128i bytes) { return _mm_cvtepi32_ps(widenLow8uTwice(bytes)); }

    template <class L>
    static void drawInner(const Source &src, const Axis &x, const Axis &y, int i, uint8_t *dst) {
        static_assert(sizeof(typename L::Sample) == 1);
        const uint8_t *p = src.at<L>(x.first[i], y.first[i]);
        __m128 sum;
        if constexpr (L::channels == 1) {  // lanes are taps
            const auto weights = [i](const Axis &axis) {
                return _mm_setr_ps(axis.weights[0][i], axis.weights[1][i], axis.weights[2][i], axis.weights[3][i]);
            };
            const __m128 xWeights = weights(x);
            const auto row = [&](int j) { return toFloats(load4Bytes(p + j * src.step)) * xWeights; };
            const auto addPairs = [](__m128 a, __m128 b) {
                // Even lanes plus odd lanes add neighbours. Applied twice, this leaves the sums of
                // rows 0 to 3 in lanes 0 to 3, where they meet the y weights.
                return _mm_shuffle_ps(a, b, 0x88) + _mm_shuffle_ps(a, b, 0xDD);
            };
            sum = addPairs(addPairs(row(0), row(1)), addPairs(row(2), row(3))) * weights(y);
            // Folds the upper two lanes onto the lower two, then lane 1 onto lane 0, the only one
            // stored for a single channel.
            sum += _mm_movehl_ps(sum, sum);
            sum += _mm_shuffle_ps(sum, sum, 0x55);
        } else {  // lanes are channels
            const auto weight = [i](const Axis &axis, int k) { return _mm_set1_ps(axis.weights[k][i]); };
            const auto row = [&](int j) {
                const uint8_t *q = p + j * src.step;
                // With three channels the fourth tap is bytes 9 to 11. Loading from byte 8 and
                // dropping it avoids reading byte 12.
                const __m128i last = L::size == 4 ? load4Bytes(q + 12) : _mm_srli_epi32(load4Bytes(q + 8), 8);
                return (weight(x, 0) * toFloats(load4Bytes(q)) + weight(x, 1) * toFloats(load4Bytes(q + L::size))) +
                       (weight(x, 2) * toFloats(load4Bytes(q + 2 * L::size)) + weight(x, 3) * toFloats(last));
            };
            sum = (weight(y, 0) * row(0) + weight(y, 1) * row(1)) + (weight(y, 2) * row(2) + weight(y, 3) * row(3));
        }
        // The conversion follows the current rounding mode, by default to the nearest and ties to
        // even, so 2.5 gives 2 here but 3 in drawCubic.
        storePixel<L::size>(dst, _mm_cvtps_epi32(sum));
    }
#endif
};

}  // namespace kro::KRO_VARIANT::warp

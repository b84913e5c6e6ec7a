// Catmull-Rom from q2 on: pixels whose taps all lie in the image are made in floats, those near its border in double.
#pragma once

#include <cstring>

#include "image/geometry/cubic_floats.h"
#include "image/geometry/fixed_point.h"

#if KRO_WORDS

namespace kro::KRO_VARIANT::warp {

// Sampling takes two passes: findCatmullRomTaps fills one table per axis with each pixel's first
// tap, its distance from the second and its four weights, then drawCatmullRom goes through the
// pixels and reads both tables. These have kBlock entries, so a block must not be longer. Inner
// pixels use the weights and read their taps unclamped; border pixels take only first and part,
// and withPixel clamps their taps.
struct CatmullRomTaps : CubicWeights {
    float part[kBlock];
};

template <Rule rule, class F>
[[gnu::noinline]] void findCatmullRomTaps(const F *at, int n, CatmullRomTaps &taps) {
    for (int i = 0; i < n; i++) {
        // Lifts a position that rounding left just below a whole number: 4.99999999 counts as 5,
        // so its taps start at 4, not 3.
        const F x = at[i] + F(1e-7);
        const int whole = static_cast<int>(x);
        taps.first[i] = whole - 1;
        // Affine parts are measured from the lifted position, the others from the original, so
        // that those may come out slightly below 0.
        if constexpr (rule == Rule::kAffine)
            taps.part[i] = static_cast<float>(x) - static_cast<float>(whole);
        else
            taps.part[i] = at[i] - static_cast<float>(whole);
    }
    for (int i = 0; i < n; i++) {
        // With t = 0.5, h is 0.25, a is -0.125 and q is 0.75, which gives the weights -0.0625,
        // 0.5625, 0.5625 and -0.0625; they add up to 1.
        const float t = taps.part[i], h = 0.5f * t, a = (t - 1) * h, q = t * t * 3;
        taps.at[0][i] = -((t - 1) * a);
        taps.at[1][i] = multiplyAdd(multiplyAdd(t, -5.0f, q), h, 1.0f);
        taps.at[2][i] = h * (kFused ? multiplyAdd(-multiplyAdd(3.0f, t, -4.0f), t, 1.0f) : 4 * t - q + 1);
        taps.at[3][i] = t * a;
    }
}

inline __m128 bytesToFloats(__m128i bytes) { return _mm_cvtepi32_ps(widenLow8uTwice(bytes)); }

// The taps of a row in the lanes
inline __m128i addCubicRows(const uint8_t *p, ptrdiff_t step, __m128 xWeights, __m128 yWeights) {
    const auto row = [&](int j) { return bytesToFloats(load4Bytes(p + j * step)) * xWeights; };
    // Adds neighbours: a0 + a1, a2 + a3, b0 + b1, b2 + b3. Applied twice, it leaves the sum of row
    // j in lane j.
    const auto addPairs = [](__m128 a, __m128 b) { return _mm_shuffle_ps(a, b, 0x88) + _mm_shuffle_ps(a, b, 0xDD); };
    const __m128 rows = addPairs(addPairs(row(0), row(1)), addPairs(row(2), row(3)));
    const __m128 lower = rows * yWeights;  // of rows 2 and 3
    // Lane 0 becomes rows 0 and 2, lane 1 rows 1 and 3; the upper lanes no longer matter.
    const __m128 sums = multiplyAdd(rows, yWeights, _mm_movehl_ps(lower, lower));
    return _mm_cvtps_epi32(sums + _mm_shuffle_ps(sums, sums, 0x55));
}

template <int size, int written>
inline void drawCubicBytes(const Canvas &canvas, int images, ptrdiff_t offset, const CatmullRomTaps &x,
                           const CatmullRomTaps &y, int i) {
    const ptrdiff_t step = canvas.srcStep, from = y.first[i] * step + ptrdiff_t{size} * x.first[i];
    if constexpr (size == 1) {
        const auto weights = [i](const CatmullRomTaps &taps) {
            return _mm_setr_ps(taps.at[0][i], taps.at[1][i], taps.at[2][i], taps.at[3][i]);
        };
        const __m128 xWeights = weights(x), yWeights = weights(y);
        for (int k = 0; k < images; k++)
            storePixel<1>(canvas.dst[k] + offset, addCubicRows(canvas.src[k] + from, step, xWeights, yWeights));
    } else {
        __m128 taps[4][4], xWeights[4], yWeights[4];
        for (int k = 0; k < 4; k++) {
            xWeights[k] = _mm_set1_ps(x.at[k][i]);
            yWeights[k] = _mm_set1_ps(y.at[k][i]);
        }
        const uint8_t *p = canvas.src[0] + from;
        for (int j = 0; j < 4; j++, p += step) {
            // With three bytes to a pixel, the fourth lane holds the next pixel's first byte.
            for (int k = 0; k < 3; k++) taps[j][k] = bytesToFloats(load4Bytes(p + k * size));
            // Nothing behind the last pixel is read.
            taps[j][3] = bytesToFloats(size == 4 ? load4Bytes(p + 12) : _mm_srli_epi32(load4Bytes(p + 8), 8));
        }
        storePixel<written>(canvas.dst[0] + offset,
                            _mm_cvtps_epi32(addCubicTaps<true, kFused>(taps, xWeights, yWeights)));
    }
}

// Out of line, so that the loop below is left with its registers
[[gnu::noinline]] inline void drawBorderPixel(const Strip &strip, int i, int x, int y, float xPart, float yPart) {
    withPixel(strip, i, x, y, xPart, yPart, WarpPixelCatmullRom);
}

// Pixels may go in pairs, from the start of a span: both are made in double if one must.
template <class T, int size, int written, bool pairs>
void drawCatmullRom(const Strip &strip, const CatmullRomTaps &x, const CatmullRomTaps &y) {
    const Canvas canvas =
        strip.canvas;  // copies: for all that the compiler knows, stores of bytes change the originals
    const ptrdiff_t offset = strip.offset;
    const int n = strip.n, images = canvas.images();
    // With lastX = 9 the width is 7: first taps 0 to 6 are inner, and 6 reads up to column 9.
    // Without the max, a tiny image would give a huge unsigned width and let every tap pass.
    const unsigned width = std::max(canvas.lastX - 2, 0), height = std::max(canvas.lastY - 2, 0);  // of first taps
    const auto isInner = [&](int i) {
        // A first tap of -1 turns into a huge unsigned number, so one comparison checks both ends.
        return static_cast<unsigned>(x.first[i]) < width && static_cast<unsigned>(y.first[i]) < height;
    };
    const bool abreast = pixelStrideOf(canvas.code) > 1;
    for (int i = 0; i < n; i++) {
        // i ^ 1 is the other pixel of the pair: 0 with 1, 2 with 3. A last pixel without a partner
        // is judged alone.
        if (!isInner(i) || (pairs && (i ^ 1) < n && !isInner(i ^ 1)))
            drawBorderPixel(strip, i, x.first[i], y.first[i], x.part[i], y.part[i]);
        else if constexpr (sizeof(T) == 1)
            drawCubicBytes<size, written>(canvas, images, offset + ptrdiff_t{size} * i, x, y, i);
        else
            (abreast ? drawCubicFloats<T, true, kFused> : drawCubicFloats<T, false, kFused>)(strip, x, y, i);
    }
}

template <class T, Rule rule, int size, int written, class F>
void sampleCatmullRomFloats(const Block<F> &block) {
    CatmullRomTaps x, y;
    findCatmullRomTaps<rule>(block.x, block.n, x);
    findCatmullRomTaps<rule>(block.y, block.n, y);
    drawCatmullRom<T, size, written, rule == Rule::kAffine && sizeof(T) == sizeof(float) && kVariant >= 5>(block, x, y);
}

}  // namespace kro::KRO_VARIANT::warp

#endif

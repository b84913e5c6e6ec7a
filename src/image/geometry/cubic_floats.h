// Cubic interpolation in floats, from q1 on: weights, and the sum of four by four taps. How taps are grouped, and which
// products q6 fuses, belongs to the result. There are two ways: in layouts with one sample a pixel the taps of a row
// lie side by side, in the others the channels.
#pragma once

#include "image/common/rounding.h"
#include "image/geometry/cubic.h"
#include "simd/registers.h"

#if KRO_SIMD

namespace kro::KRO_VARIANT::warp {

inline __m128 multiplyAdd(__m128 a, __m128 b, __m128 c) {
#if KRO_AVX2
    return _mm_fmadd_ps(a, b, c);
#else
    return a * b + c;
#endif
}
using kro::KRO_VARIANT::multiplyAdd;

// V is a float, or a register with one channel in each lane.
template <bool abreast, bool fused, class V>
[[gnu::always_inline]] inline V addCubicTaps(const V (&taps)[4][4], const V (&x)[4], const V (&y)[4]) {
    const auto add = [](V a, V b, V c) { return fused ? multiplyAdd(a, b, c) : a * b + c; };
    V row[4];
    for (int j = 0; j < 4; j++) {
        const V *t = taps[j];
        if (!fused || !abreast)
            row[j] = (t[0] * x[0] + t[1] * x[1]) + (t[2] * x[2] + t[3] * x[3]);
        else if (j % 2 == 0)
            row[j] = add(t[0], x[0], t[1] * x[1]) + add(t[2], x[2], t[3] * x[3]);
        else
            row[j] = add(t[0], x[0], add(t[1], x[1], add(t[2], x[2], t[3] * x[3])));
    }
    constexpr int second = abreast ? 1 : 2, third = 3 - second;  // rows 0 and 1, 2 and 3, or 0 and 2, 1 and 3
    return add(row[0], y[0], row[second] * y[second]) + add(row[third], y[third], row[3] * y[3]);
}

struct CubicWeights {
    int first[kBlock];
    float at[4][kBlock];
};

template <class T, bool abreast, bool fused>
inline void drawCubicFloats(const Strip &strip, const CubicWeights &x, const CubicWeights &y, int i) {
    const Canvas &canvas = strip.canvas;
    float xWeights[4], yWeights[4], taps[4][4];
    for (int k = 0; k < 4; k++) {
        xWeights[k] = x.at[k][i];
        yWeights[k] = y.at[k][i];
    }
    for (int c = 0; c < canvas.channels; c++) {
        const uint8_t *first = canvas.at(c, x.first[i], y.first[i]);
        for (int j = 0; j < 4; j++)
            for (int k = 0; k < 4; k++)
                taps[j][k] = load<T>(first + j * canvas.srcStep + static_cast<ptrdiff_t>(k) * canvas.pixelSize);
        store(strip.dst(c, i), image::HalfToEven::toSample<T>(addCubicTaps<abreast, fused>(taps, xWeights, yWeights)));
    }
}

// Lagrange's weights as powers of t: the constant ones first, a column for each tap
constexpr float LagrangeCoefficientBlock[4][4] = {
    {0, 1, 0, 0}, {-1 / 3.0f, -0.5f, 1, -1 / 6.0f}, {0.5f, -1, 0.5f, 0}, {-1 / 6.0f, 0.5f, -0.5f, 1 / 6.0f}};

inline void findPolynomialWeights(float t, float *w) {
    const float square = t * t, cube = t * square;
    for (int k = 0; k < 4; k++)
        w[k] = (cube * LagrangeCoefficientBlock[3][k] + square * LagrangeCoefficientBlock[2][k]) +
               (t * LagrangeCoefficientBlock[1][k] + LagrangeCoefficientBlock[0][k]);
}

// The same in factors, for 16u from q2 on
inline void findFactoredWeights(float t, float *w) {
    const float half = 0.5f * t, sixth = 1 / 6.0f * t, square = multiplyAdd(t, t, -1.0f);  // less 1
    w[0] = kFused ? multiplyAdd(multiplyAdd(-1 / 6.0f, t, 0.5f), t, -1 / 3.0f) * t
                  : (0.5f - sixth) * (t * t) - 1 / 3.0f * t;
    w[1] = multiplyAdd(t, 0.5f, -1.0f) * square;
    w[2] = multiplyAdd(half, multiplyAdd(-t, t, t), t);
    w[3] = square * sixth;
}

template <class T>
inline constexpr bool kFactored = sizeof(T) == 2 && kVariant >= 2;

template <class T, class F>
[[gnu::noinline]] void findLagrangeWeights(const F *at, int n, int last, CubicWeights &taps) {
    for (int i = 0; i < n; i++) {
        const auto x = static_cast<float>(at[i]);
        taps.first[i] = std::clamp(static_cast<int>(x) - 1, 0, last - 3);
        const float t = x - taps.first[i] - 1;
        float w[4];
        (kFactored<T> ? findFactoredWeights : findPolynomialWeights)(t, w);
        for (int k = 0; k < 4; k++) taps.at[k][i] = w[k];
    }
}

template <class T>
[[gnu::noinline]] void drawLagrangeFloats(const Strip &strip, const CubicWeights &x, const CubicWeights &y) {
    const bool abreast = kFactored<T> && pixelStrideOf(strip.canvas.code) > 1;
    constexpr bool fused = kFused && kFactored<T>;
    for (int i = 0; i < strip.n; i++)
        (abreast ? drawCubicFloats<T, true, fused> : drawCubicFloats<T, false, fused>)(strip, x, y, i);
}

template <class T, class F>
void sampleLagrangeFloats(const Block<F> &block) {
    CubicWeights x, y;
    findLagrangeWeights<T>(block.x, block.n, block.canvas.lastX, x);
    findLagrangeWeights<T>(block.y, block.n, block.canvas.lastY, y);
    drawLagrangeFloats<T>(block, x, y);
}

}  // namespace kro::KRO_VARIANT::warp

#endif

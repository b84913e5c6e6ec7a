// Linear interpolation between two by two taps, a b above c d. The order in which they are added up belongs to the
// result: it depends on the variant, the type, the layout and the map.
#pragma once

#include "image/common/rounding.h"
#include "image/geometry/blocks.h"

namespace kro::KRO_VARIANT::warp {

template <class S>
struct LinearTaps {
    int first[kBlock];
    S part[kBlock];  // the weight of the second
};

// Positions are rounded to P first. `nudged`: those just below a whole number count as that number, and from the last
// pixel on it has all the weight.
template <class P, bool nudged, class S, class F>
[[gnu::noinline]] void findLinearTaps(const F *at, int n, int last, LinearTaps<S> &taps) {
    for (int i = 0; i < n; i++) {
        const P x = static_cast<P>(at[i]);
        const int whole = static_cast<int>(nudged ? x + P(1e-7) : x);
        taps.first[i] = std::clamp(whole, 0, last - 1);
        taps.part[i] = nudged && whole >= last ? 1 : static_cast<S>(x - taps.first[i]);
    }
}

// As image::CutOff, for sums that stay far inside the range of an int, which saturates faster
struct CutOffInt {
    template <class T, class S>
    static T toSample(S sum) {
        using Limits = std::numeric_limits<T>;
        if constexpr (std::is_floating_point_v<T>)
            return static_cast<T>(sum);
        else
            return static_cast<T>(std::min<int>(std::max<int>(static_cast<int>(sum), Limits::min()), Limits::max()));
    }
};

// Draws the pixels from `begin` to `end` with add(a, b, c, d, x, y), where x and y are the weights of b and of c. The
// size of a pixel is given where the compiler can make use of it.
template <class T, class ToSample, int size = 0, class S, class Add>
void addLinearTaps(const Strip &strip, const LinearTaps<S> &x, const LinearTaps<S> &y, int begin, int end, Add add) {
    const ptrdiff_t step = strip.canvas.srcStep, pixelSize = size ? size : strip.canvas.pixelSize;
    for (int c = 0; c < strip.canvas.channels; c++) {
        const uint8_t *const src = strip.canvas.src[c];
        T taps[2][2 * kBlock];
#pragma GCC unroll 4  // as in copyPixels
        for (int i = begin; i < end; i++) {
            const uint8_t *upper = src + y.first[i] * step + x.first[i] * pixelSize, *lower = upper + step;
            for (int k = 0; k < 2; k++) {
                taps[0][2 * i + k] = load<T>(upper + k * pixelSize);
                taps[1][2 * i + k] = load<T>(lower + k * pixelSize);
            }
        }
        uint8_t *const dst = strip.dst(c, 0);
        for (int i = begin; i < end; i++) {
            const S sum = add(S(taps[0][2 * i]), S(taps[0][2 * i + 1]), S(taps[1][2 * i]), S(taps[1][2 * i + 1]),
                              x.part[i], y.part[i]);
            store(dst + i * pixelSize, ToSample::template toSample<T>(sum));
        }
    }
}

// Across, then down. `half` may enter the sum early.
template <bool fused, bool half = false, class S>
inline S betweenTaps(S a, S b, S c, S d, S x, S y) {
    const auto add = [](S difference, S part, S p) {
        return fused ? multiplyAdd(difference, part, p) : difference * part + p;
    };
    const S upper = add(b - a, x, a), lower = add(d - c, x, c);
    return add(lower - upper, y, half ? S(0.5) + upper : upper);
}

template <class S>
inline S weighTaps(S a, S b, S c, S d, S x, S y) {
    return (a * (1 - x) + b * x) * (1 - y) + (c * (1 - x) + d * x) * y;
}

// In double, where bytes are rounded by a half that is part of the sum
template <class T, Rule rule, class F>
void sampleLinearWide(const Block<F> &block) {
    constexpr bool nudged = kVariant < 2;
    constexpr bool half = sizeof(T) == 1;
    LinearTaps<double> x, y;
    findLinearTaps<F, nudged>(block.x, block.n, block.canvas.lastX, x);
    findLinearTaps<F, nudged>(block.y, block.n, block.canvas.lastY, y);
    const auto draw = [&](auto add) { addLinearTaps<T, CutOffInt>(block, x, y, 0, block.n, add); };
    const bool interleaved = pixelStrideOf(block.canvas.code) > 1;
    if constexpr (rule == Rule::kAffine) {
        if (kFused && interleaved)
            draw([](auto... taps) { return betweenTaps<true, half>(taps...); });
        else
            draw([](auto... taps) { return betweenTaps<false, half>(taps...); });
    } else {
        const auto downwards = [](double a, double b, double c, double d, double x) {
            return ((d - b) - (c - a)) * x + (c - a);
        };
        if (interleaved)
            draw([=](double a, double b, double c, double d, double x, double y) {
                return ((half * 0.5 + a) + downwards(a, b, c, d, x) * y) + x * (b - a);
            });
        else
            draw([=](double a, double b, double c, double d, double x, double y) {
                return (x * (b - a) + (downwards(a, b, c, d, x) * y + half * 0.5)) + a;
            });
    }
}

#if KRO_SIMD

// 8-bit affine maps of one channel
inline void sampleLinearSingle(const Block<double> &block) {
    LinearTaps<float> x, y;
    findLinearTaps<float, false>(block.x, block.n, block.canvas.lastX, x);
    findLinearTaps<float, false>(block.y, block.n, block.canvas.lastY, y);
    addLinearTaps<uint8_t, CutOffInt, 1>(block, x, y, 0, block.n,
                                         [](auto... taps) { return betweenTaps<kFused>(taps...) + 0.5f; });
}

// 16u and 32f. One channel is weighed: `across` pixels across first, the others down first.
template <class T>
[[gnu::noinline]] void drawLinearFloats(const Strip &strip, const LinearTaps<float> &x, const LinearTaps<float> &y,
                                        int across) {
    const auto draw = [&](int begin, int end, auto add) {
        addLinearTaps<T, image::HalfToEven>(strip, x, y, begin, end, add);
    };
    if (layoutOf(strip.canvas.code) != kGeomC1)
        return draw(0, strip.n, [](auto... taps) { return betweenTaps<false>(taps...); });
    draw(0, across, [](auto... taps) { return weighTaps(taps...); });
    draw(across, strip.n,
         [](float a, float b, float c, float d, float x, float y) { return weighTaps(a, c, b, d, y, x); });
}

template <class T, Rule rule, class F>
void sampleLinearFloats(const Block<F> &block) {
    LinearTaps<float> x, y;
    findLinearTaps<F, false>(block.x, block.n, block.canvas.lastX, x);
    findLinearTaps<F, false>(block.y, block.n, block.canvas.lastY, y);
    // Down first: affine maps of 16u, and the last pixel of a row without a box
    drawLinearFloats<T>(block, x, y,
                        rule == Rule::kAffine && sizeof(T) == 2       ? 0
                        : rule == Rule::kPerspective && block.endsRow ? block.n - 1
                                                                      : block.n);
}

#endif

}  // namespace kro::KRO_VARIANT::warp

// The taps of antialiased methods: their kernels widen with the reduction, so that every source pixel counts.
#pragma once

#include "image/resize/curves.h"
#include "image/resize/separable.h"

namespace kro::KRO_VARIANT::resize {

// How taps are added up that all lie inside the image, and others; how sums become samples.
constexpr Order kInnerTaps = kFused ? Order::fused : kWide ? Order::stepwise : Order::plain;
constexpr Order kBorderTaps = kVariant == 1 ? Order::plain : Order::stepwise;
using AntialiasRounding = std::conditional_t<(kVariant < 2), HalfUp, HalfToEven>;

// The cubic curves in other steps, for fused multiply-adds.
inline double fused(double a, double b, double c) { return multiplyAdd(a, b, c); }
inline double fusedLagrangeCurve(double a) {
    return a < 1   ? fused(a, fused(0.5, fused(a, a, -1), -a), 1)
           : a < 2 ? fused(fused(fused(-1 / 6., a, 1), a, -11 / 6.), a, 1)
                   : 0;
}
inline double fusedBSplineCurve(double a) {
    return a < 1   ? fused(a * a, fused(0.5, a, -1), 2 / 3.)
           : a < 2 ? fused(a, fused(a, fused(-1 / 6., a, 1), -1), 4 / 3. - a)
                   : 0;
}
inline double fusedCatmullRomCurve(double a) {
    return a < 1 ? fused(a * a, fused(1.5, a, -2.5), 1) : a < 2 ? fused(fused(fused(-0.5, a, 2.5), a, -4), a, 2) : 0;
}
inline double fusedB05C03Curve(double a) {
    return a < 1   ? fused(a * a, fused(0.95, a, -1.7), 5 / 6.)
           : a < 2 ? fused(fused(fused(-23 / 60., a, 2), a, -3.4), a, 28 / 15.)
                   : 0;
}

// sinc(x) * sinc(x / 3)
inline double exactLanczosCurve(double a) {
    constexpr double pi = 3.141592653589793;
    const auto sinc = [](double x) { return x == 0 ? 1 : std::sin(x) / x; };
    return a < 3 ? sinc(a * pi) * sinc(a / 3 * pi) : 0;
}

// The curve of a method; null for one that has none. Bytes don't need the exact sines.
template <class T>
Curve antialiasCurve(int32_t method) {
    switch (method) {
        case kroInterLinear:
            return weighByCurve<linearCurve>;
        case kroInterCubic:
            return weighByCurve<(kFused ? fusedLagrangeCurve : lagrangeCurve)>;
        case kroInterCubicBSpline:
            return weighByCurve<(kFused ? fusedBSplineCurve : bSplineCurve)>;
        case kroInterCubicCatmullRom:
            return weighByCurve<(kFused ? fusedCatmullRomCurve : catmullRomCurve)>;
        case kroInterCubicB05C03:
            return weighByCurve<(kFused ? fusedB05C03Curve : b05c03Curve)>;
        case kroInterLanczos:
            return weighByCurve<(sizeof(T) == 1 ? lanczosCurve : exactLanczosCurve)>;
        default:
            return nullptr;
    }
}

// One direction of an antialiased resize. Source pixel p lies at p here, not at p + 1/2.
class AntialiasAxis {
  public:
    const int size, count;  // as in the axis
    const int taps;         // the most source pixels that a position depends on, where the image has as many
    const int weightRoom;   // the most weights of a position: those far outside the image share one

    AntialiasAxis(const Axis &axis, Curve curve, int radius)
        : AntialiasAxis(axis, curve, axis.scale > 1 ? axis.scale : 1, radius) {}

    // The taps of a position: `count` source pixels from `first` on. Those outside the image stand for its edge.
    struct Window {
        int first, count;
    };
    // Whether there are none outside, and as many pixels as `taps` exist.
    bool isInner(Window w) const { return w.first >= 0 && w.first <= size - taps; }

    // The first of as many existing pixels as there are taps, among them those of position i that exist.
    int firstPixel(int i) const { return clamp(lowest(centre(i)), 0, size - least(taps, size)); }

    // Taps farther outside than this are added to the last one.
    static constexpr int kFarthest = 1024;

  private:
    AntialiasAxis(const Axis &axis, Curve curve, double stretch, int radius)
        : size(axis.size),
          count(axis.count),
          taps(2 * static_cast<int>(std::ceil(radius * stretch)) + 1),
          weightRoom(static_cast<int>(least<int64_t>(taps, int64_t{size} + 2 * kFarthest))),
          axis(axis),
          curve(curve),
          stretch(stretch),
          reach(radius * stretch) {}

    double centre(int i) const { return multiplyAdd(axis.begin + i + 0.5, axis.scale, axis.shift); }
    // A bound between pixels is rounded away from 0.
    int lowest(double centre) const {
        const double low = centre - reach;
        return static_cast<int>(low > 0 ? std::ceil(low) : std::floor(low));
    }

    template <class F>
    friend Window BuildAntialiasTaps(const AntialiasAxis &, int, F *, ptrdiff_t);

    const Axis axis;
    const Curve curve;
    const double stretch, reach;
};

// Writes the weights of position i, `stride` apart.
template <class F>
[[gnu::noinline]] AntialiasAxis::Window BuildAntialiasTaps(const AntialiasAxis &a, int i, F *weight, ptrdiff_t stride) {
    const double centre = a.centre(i), shrink = 1 / a.stretch;
    const int from = a.lowest(centre), to = least(static_cast<int>(std::floor(centre + a.reach)), from + a.taps - 1);
    const auto near = [&](int p) { return clamp(p, -a.kFarthest, a.size - 1 + a.kFarthest); };
    const int first = near(from), last = near(to);
    double total = 0, tap = 0;  // the sums of all weights, and of those that go to one tap
    for (int p = from; p <= to; p += 8) {
        double values[8];
        const Double8 pixels = repeat(static_cast<double>(p)) + widen(eightOf([](int k) { return k; }));
        store(values, (repeat(centre) - pixels) * repeat(shrink));
        a.curve(values, 8);
        for (int k = 0; k < 8 && p + k <= to; k++) {
            const double w = values[k] * shrink;
            total += w;
            if (p + k <= first)
                *weight = static_cast<F>(tap += w);
            else if (p + k <= last)
                weight[(p + k - first) * stride] = static_cast<F>(tap = w);
            else
                weight[(last - first) * stride] = static_cast<F>(tap += w);
        }
    }
    for (int k = 0; k <= last - first; k++) weight[k * stride] = static_cast<F>(weight[k * stride] / total);
    for (int k = last - first + 1; k < a.weightRoom; k++) weight[k * stride] = 0;
    return {first, last - first + 1};
}

}  // namespace kro::KRO_VARIANT::resize

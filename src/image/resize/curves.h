// The curves that weigh source pixels by their distance.
#pragma once

#include "core/arithmetic.h"
#include "kro/images.h"

namespace kro::KRO_VARIANT::resize {

inline double linearCurve(double a) { return a < 1 ? 1 - a : 0; }

// Two cubic polynomials: up to a distance of 1 and from there to 2.
inline double lagrangeCurve(double a) {
    return a < 1 ? ((0.5 * a * a - a) - 0.5) * a + 1 : a < 2 ? ((-1 / 6. * a * a + a) - 11 / 6.) * a + 1 : 0;
}
inline double bSplineCurve(double a) {
    return a < 1 ? (0.5 * a * a - a) * a + 2 / 3. : a < 2 ? (-1 / 6. * a * a + a) * a + ((4 / 3. - a) - a) : 0;
}
inline double catmullRomCurve(double a) {
    return a < 1 ? (1.5 * a - 2.5) * a * a + 1 : a < 2 ? ((-0.5 * a + 2.5) * a - 4) * a + 2 : 0;
}
inline double b05c03Curve(double a) {
    return a < 1 ? (0.95 * a - 1.7) * a * a + 5 / 6. : a < 2 ? ((-23 / 60. * a + 2) * a - 3.4) * a + 28 / 15. : 0;
}

// sinc(x) * sinc(x / 3) from one sine, since sin 3a = 3 sin a - 4 sin^3 a. The sine is a series around pi / 2.
inline double lanczosCurve(double x) {
    const double a = std::max(x, 1e-4) * 1.0471975511965976;  // never 0: some programs trap 0 / 0
    const double t = (a - 1.5707963267948966) * (a - 1.5707963267948966);
    double sine = 1;
#pragma GCC unroll 10
    for (int k = 20; k > 0; k -= 2) sine = 1 - sine * (t * (1.0 / (k * (k - 1))));
    return x < 1e-4 ? 1 : x < 3 ? sine * sine / (a * a) * (1 - 4 / 3. * sine * sine) : 0;
}

// Turns distances, of either sign, into weights, a multiple of four of them.
using Curve = void (*)(double *values, ptrdiff_t count);

template <double (*curve)(double)>
void weighByCurve(double *values, ptrdiff_t count) {
    for (ptrdiff_t i = 0; i < (count & ~3); i++) values[i] = curve(std::fabs(values[i]));
}

// Source pixels to each side of a position that its kernel reaches, without a reduction.
inline int curveRadius(int32_t method) { return method == kroInterLinear ? 1 : method == kroInterLanczos ? 3 : 2; }

}  // namespace kro::KRO_VARIANT::resize

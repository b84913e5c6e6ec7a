// What each method computes, by its definition and in double: the reference for bytes and for all other samples.
#pragma once

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "kro/kro.h"

// The low 29 bits name the method. kroInterAntialias lies above them, so a value that differs from
// its masked self carries the flag.
constexpr int kMethodMask = 0x1FFFFFFF;

inline double cubic(int method, double a) {
    if (method == kroInterCubic)  // through four points
        return a < 1 ? (1 - a * a) * (2 - a) / 2 : a < 2 ? (1 - a) * (2 - a) * (3 - a) / 6 : 0;
    // With b = 1 and c = 0 the weights at distances 0 and 1 are 2/3 and 1/6, so even a pixel that
    // is hit exactly is blended with its neighbours; with b = 0 they are 1 and 0.
    const double b = method == kroInterCubicBSpline ? 1 : method == kroInterCubicB05C03 ? 0.5 : 0;
    const double c = method == kroInterCubicBSpline ? 0 : method == kroInterCubicB05C03 ? 0.3 : 0.5;
    if (a < 1) return ((12 - 9 * b - 6 * c) * a * a * a + (-18 + 12 * b + 6 * c) * a * a + 6 - 2 * b) / 6;
    if (a < 2)
        return ((-b - 6 * c) * a * a * a + (6 * b + 30 * c) * a * a + (-12 * b - 48 * c) * a + 8 * b + 24 * c) / 6;
    return 0;
}

inline double lanczos(double a) {
    const double x = std::acos(-1.0) * a;
    return a < 1e-9 ? 1 : a >= 3 ? 0 : 3 * std::sin(x) * std::sin(x / 3) / (x * x);
}

inline double tabulatedLanczos(double a) {
    // For 0.255 the result lies halfway between the values at 0.25 and 0.26.
    const double i = std::floor(a * 100);
    return lanczos(i / 100) + (lanczos((i + 1) / 100) - lanczos(i / 100)) * (a * 100 - i);
}

// Source pixels and their weights for one destination row or column.
inline std::vector<std::pair<int, double>> taps(int interpolation, int size, int i, double factor, double shift) {
    std::vector<std::pair<int, double>> result;
    double sum = 0;
    const auto add = [&](double pixel, double weight) {
        // Positions outside are moved to the border pixel, which may thus appear several times.
        result.emplace_back(static_cast<int>(std::clamp(pixel, 0.0, size - 1.0)), weight);
        sum += weight;
    };
    const int method = interpolation & kMethodMask;
    const double centre = (i + 0.5 - shift) / factor;
    if (method == kroInterNearest) {
        // The 1e-10 sends a tie to the lower pixel: at factor 0.5, i = 0 falls on 1.0 and takes
        // pixel 0.
        add(std::floor((i + 0.5) * (1 / factor) - shift / factor - 1e-10), 1);
    } else if (method == kroInterSuper) {
        const double low = (i - shift) / factor, high = (i + 1 - shift) / factor;
        // At factor 0.4, i = 1 covers 2.5 to 5: pixel 2 counts 0.5, pixels 3 and 4 count 1, which
        // become 0.2, 0.4 and 0.4.
        for (double p = std::floor(low); p < high; p++) add(p, std::min(p + 1, high) - std::max(p, low));
    } else {
        const auto kernel = [&](double a) {
            return method == kroInterLinear    ? std::max(1 - a, 0.0)
                   : method != kroInterLanczos ? cubic(method, a)
                   : interpolation == method   ? tabulatedLanczos(a)
                                               : lanczos(a);
        };
        const int radius = method == kroInterLinear ? 1 : method == kroInterLanczos ? 3 : 2;
        if (interpolation & kroInterAntialias) {  // counts pixel p at p
            // Enlarging does not narrow the kernel. Halving with linear weights doubles its reach:
            // i = 0 takes pixels 0, 1 and 2 with 0.25, 0.5 and 0.25.
            const double stretch = std::max(1 / factor, 1.0);
            for (double p = std::ceil(centre - radius * stretch); p <= centre + radius * stretch; p++)
                add(p, kernel(std::abs(centre - p) / stretch));
        } else {
            const double position = centre - 0.5;
            for (double p = std::floor(position) - radius + 1; p <= std::floor(position) + radius; p++)
                add(p, kernel(std::abs(position - p)));
        }
    }
    for (auto &tap : result) tap.second /= sum;
    return result;
}

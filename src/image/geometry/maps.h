// The ways back: the source position of each destination pixel.
#pragma once

#include "image/geometry/blocks.h"

namespace kro::KRO_VARIANT::warp {

// Writes x, x + step, x + step + step and so on, as rounded additions make them, and returns the next one. Between two
// powers of two the numbers that a double holds are evenly spaced. There all steps but the first are rounded alike, to
// a multiple of that space, and a whole group needn't be added up in turn.
[[gnu::noinline]] inline double addUp(double x, double step, double *out, int n) {
    constexpr int group = 32;
    const auto signAndExponent = [](double v) { return load<uint64_t>(&v) >> 52; };
    for (; n > 0; n -= group, out += group) {
        const double second = x + step, rounded = second + step - second;
        const auto after = [=](double steps) { return multiplyAdd(steps, rounded, second); };  // exact, fused or not
        if (n >= group && signAndExponent(x) == signAndExponent(after(group))) {
            for (int i = 0; i < group; i++) out[i] = after(i - 1);
            out[0] = x;
            x = after(group - 1);
        } else {
            for (int i = 0; i < std::min(n, group); i++, x += step) out[i] = x;
        }
    }
    return x;
}

// Positions add up from pixel to pixel and from row to row: where one lies halfway between two pixels, the last bits
// decide which is the nearest.
class AffineMap {
  public:
    using Position = double;
    static constexpr bool kSteady = true;  // a position between two others lies between theirs

    // The shift moves a row's first position. q6 fuses it for some samplers.
    AffineMap(const WarpRows &rows, double shift, bool fused)
        : c(rows.coeffs), nearX(rows.src.lastX), nearY(rows.src.lastY), shift(shift), fused(fused) {}

    // How far the source position moves in two rows
    void moveTwoRows(double &across, double &down) const {
        across = 2 * c[1];
        down = 2 * c[4];
    }

    void firstRow(int row) {
        rowX = product(c[1], row, c[2]);
        rowY = product(c[4], row, c[5]);
    }
    void nextRow() {
        rowX += c[1];
        rowY += c[4];
    }
    void start(int column) {
        x = product(c[0], column, rowX) + shift;
        y = product(c[3], column, rowY) + shift;
    }
    void take(double *atX, double *atY, int n) {
        x = takeAxis(x, c[0], nearX, atX, n);
        y = takeAxis(y, c[3], nearY, atY, n);
    }

  private:
    double product(double a, double b, double base) const { return fused ? multiplyAdd(a, b, base) : a * b + base; }

    static double takeAxis(double first, double step, const NearImage<double> &near, double *at, int n) {
        const double next = addUp(first, step, at, n);
        // All others lie between these two.
        if (!near.has(first) || !near.has(next))
            for (int i = 0; i < n; i++) at[i] = near.hold(at[i]);
        return next;
    }

    const double *const c;  // source x = c[0] * x + c[1] * y + c[2]
    const NearImage<double> nearX, nearY;
    const double shift;
    const bool fused;
    double rowX, rowY, x, y;
};

// Perspective. Double positions show how they came about: they add up, as above. Floats are worked out afresh, which is
// faster.
class WarpPerspectiveRowCoords {
  public:
    using Position = Sum;
    static constexpr bool kSteady = false;  // it may pass the horizon

    explicit WarpPerspectiveRowCoords(const WarpRows &rows)
        : c(rows.coeffs), nearX(rows.src.lastX), nearY(rows.src.lastY) {}

    void moveTwoRows(double &across, double &down) const {
        across = 0;
        down = 2;
    }

    void firstRow(int y) {
        row = y;
        for (int i = 0; i < 3; i++) rowSums[i] = c[3 * i + 1] * y + c[3 * i + 2];
    }
    void nextRow() {
        if (!kWide) return firstRow(row + 1);
        for (int i = 0; i < 3; i++) rowSums[i] += c[3 * i + 1];
    }
    void start(int x) {
        column = x;
        for (int i = 0; i < 3; i++) sums[i] = c[3 * i] * x + rowSums[i];
    }
    [[gnu::noinline]] void take(Position *atX, Position *atY, int n) {
        const double stepX = c[0], stepY = c[3], stepW = c[6];
        if constexpr (kWide) {
            for (int i = 0; i < n; i++) {
                const double scale = 1 / sums[2];
                atX[i] = nearX.hold(sums[0] * scale);
                atY[i] = nearY.hold(sums[1] * scale);
                sums[0] += stepX;
                sums[1] += stepY;
                sums[2] += stepW;
            }
        } else {
            for (int i = 0; i < n; i++) {
                const double x = column + i, scale = 1 / (stepW * x + rowSums[2]);
                atX[i] = nearX.hold(static_cast<Position>((stepX * x + rowSums[0]) * scale));
                atY[i] = nearY.hold(static_cast<Position>((stepY * x + rowSums[1]) * scale));
            }
            column += n;
        }
    }

  private:
    const double *const c;
    const NearImage<Position> nearX, nearY;
    double rowSums[3], sums[3];  // of x, y and the denominator
    int row, column;
};

}  // namespace kro::KRO_VARIANT::warp

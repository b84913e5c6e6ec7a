// The ends of 9/7 lines in floating point, and lines of a single pair.
//
// Near the ends of a line the lifting steps alone don't give the samples to the last bit: some sums are added up in
// another order, since the neighbour beyond the end is never computed on its own; q0 goes on with values that it hasn't
// rounded yet; q6 fuses multiplications and additions, but for the inverse of more than one pair.
//
// A forward transform begins with `start`, which brings the first samples as far as the steps for those behind need,
// and ends with `finish`. An inverse transform lifts the whole line; in q1 to q5 `correct` then computes a few samples
// anew.
#pragma once

#include "core/arithmetic.h"
#include "jpeg2000/lifting_rules.h"

namespace kro::KRO_VARIANT::jpeg2000 {

// The variants that round every operation to float: q1 to q5.
constexpr bool kPlain = !kWide && !kFused;

// The lines of a plane, which are its columns or its rows.
template <bool kColumns, class T>
struct Lines {
    Plane<T> plane;

    T *at(ptrdiff_t line, ptrdiff_t p) const { return kColumns ? plane.row(p) + line : plane.row(line) + p; }
};

// One of them, as numbers. What is read again after `set` has been rounded to float, which matters in q0.
template <bool kColumns, class T>
struct Line {
    Lines<kColumns, T> lines;
    ptrdiff_t line;

    Sum operator[](ptrdiff_t p) const { return load<float>(lines.at(line, p)); }
    void set(ptrdiff_t p, Sum v) const { store(lines.at(line, p), static_cast<float>(v)); }
};

// x + factor * (l + r)
inline Sum lift(Sum x, Sum factor, Sum l, Sum r) { return multiplyAdd(factor, l + r, x); }

// All functions here treat n lines side by side, which the compiler vectorises if they are columns.
template <bool kColumns>
struct Ends97 {
    using C = D97LiftingConstants;
    using Source = Lines<kColumns, const float>;
    using Destination = Lines<kColumns, float>;
    using In = Line<kColumns, const float>;
    using Out = Line<kColumns, float>;

    static void start(Source src, Destination lows, Destination highs, bool odd, ptrdiff_t n) {
        odd ? startHighFirst(src, lows, highs, n) : startLowFirst(src, lows, highs, n);
    }
    static void finish(Source src, Destination lows, Destination highs, ptrdiff_t pairs, bool odd, ptrdiff_t n) {
        odd ? finishHighFirst(src, lows, highs, pairs, n) : finishLowFirst(src, lows, highs, pairs, n);
    }
    static void correct(Source lows, Source highs, Destination dst, ptrdiff_t pairs, bool odd, ptrdiff_t n) {
        if constexpr (kPlain)
            odd ? correctHighFirst(lows, highs, dst, pairs, n) : correctLowFirst(lows, highs, dst, pairs, n);
    }

  private:
    // Where a sum has more than two terms, its last bit depends on their order: whether the neighbour beyond the line's
    // start or end is lifted on its own, and whether a product is added to the other terms or they to it.
    static constexpr bool kLiftsHighBefore = kColumns && !kFused, kLiftsHighBehind = kWide && !kColumns,
                          kAddsProductLast = kFused || kLiftsHighBehind;

    // Leaves the first low sample finished.
    static void startLowFirst(Source src, Destination lows, Destination highs, ptrdiff_t n) {
#pragma GCC ivdep
        for (ptrdiff_t i = 0; i < n; i++) {
            const In x{src, i};
            const Out low{lows, i}, high{highs, i};
            const Sum highBefore = lift(x[-1], C::kAlpha, x[-2], x[0]);
            const Sum high0 = lift(x[1], C::kAlpha, x[0], x[2]);
            high.set(0, high0);
            const Sum low0 = lift(x[0], C::kBeta, highBefore, high0);
            low.set(0, low0);
            const Sum high1 = lift(x[3], C::kAlpha, x[2], x[4]);
            high.set(1, high1);
            const Sum low1 = lift(x[2], C::kBeta, high[0], high1);
            low.set(1, low1);
            const Sum lifted0 = lift(high[0], C::kGamma, low[0], low1);
            high.set(0, lifted0);

            const Sum lowBefore = lift(x[-2], C::kBeta, lift(x[-3], C::kAlpha, x[-4], x[-2]), highBefore);
            const Sum sum = kLiftsHighBefore ? lift(highBefore, C::kGamma, lowBefore, low0) + lifted0
                                             : lift(highBefore + lifted0, C::kGamma, lowBefore, low0);
            low.set(0, multiplyAdd<Sum>(C::kDelta, sum, low[0]) * C::kInvK);
        }
    }

    static void startHighFirst(Source src, Destination lows, Destination highs, ptrdiff_t n) {
#pragma GCC ivdep
        for (ptrdiff_t i = 0; i < n; i++) {
            const In x{src, i};
            const Out low{lows, i}, high{highs, i};
            const Sum exact = lift(x[0], C::kAlpha, x[-1], x[1]);
            high.set(0, exact);
            const Sum high0 = kColumns ? high[0] : exact;
            const Sum high1 = lift(x[2], C::kAlpha, x[1], x[3]);
            high.set(1, high1);
            const Sum low0 = lift(x[1], C::kBeta, high0, high1);
            low.set(0, low0);
            const Sum lowBefore = lift(x[-1], C::kBeta, lift(x[-2], C::kAlpha, x[-3], x[-1]), high0);
            high.set(0, lift(high[0], C::kGamma, lowBefore, low0));
        }
    }

    // On entry the last low sample has taken two steps, the last high one a single step and that before it three.
    static void finishLowFirst(Source src, Destination lows, Destination highs, ptrdiff_t pairs, ptrdiff_t n) {
        const ptrdiff_t last = pairs - 1, end = 2 * pairs;
#pragma GCC ivdep
        for (ptrdiff_t i = 0; i < n; i++) {
            const In x{src, i};
            const Out low{lows, i}, high{highs, i};
            // The last high sample and the one behind it, then the last low one and that behind it.
            const Sum sumOfHighs = kLiftsHighBehind ? lift(x[end + 1], C::kAlpha, x[end], x[end + 2]) + high[last]
                                                    : x[end + 1] + high[last] + (x[end] + x[end + 2]) * C::kAlpha;
            const Sum sumOfLows = multiplyAdd<Sum>(C::kBeta, sumOfHighs, low[last] + x[end]);
            const Sum lifted = sumOfLows * C::kGamma + high[last];
            high.set(last, lifted);
            low.set(last, lift(low[last], C::kDelta, high[last - 1], lifted));
            high.set(last - 1, high[last - 1] * C::kK);
            low.set(last, low[last] * C::kInvK);
            high.set(last, high[last] * C::kK);
        }
    }

    // Here the last low sample hasn't taken a step, and that before it two.
    static void finishHighFirst(Source src, Destination lows, Destination highs, ptrdiff_t pairs, ptrdiff_t n) {
        const ptrdiff_t last = pairs - 1, end = 2 * pairs;
#pragma GCC ivdep
        for (ptrdiff_t i = 0; i < n; i++) {
            const In x{src, i};
            const Out low{lows, i}, high{highs, i};
            const Sum highBehind = lift(x[end], C::kAlpha, x[end - 1], x[end + 1]);
            const Sum lastLow = lift(x[end - 1], C::kBeta, high[last], highBehind);
            low.set(last, lastLow);
            const Sum lastHigh = lift(high[last], C::kGamma, low[last - 1], lastLow);
            high.set(last, lastHigh);
            low.set(last - 1, lift(low[last - 1], C::kDelta, high[last - 1], lastHigh) * C::kInvK);
            high.set(last - 1, high[last - 1] * C::kK);

            const Sum nextHigh = lift(x[end + 2], C::kAlpha, x[end + 1], x[end + 3]);
            const Sum sumOfLows = kAddsProductLast ? lift(low[last] + x[end + 1], C::kBeta, highBehind, nextHigh)
                                                   : (highBehind + nextHigh) * C::kBeta + low[last] + x[end + 1];
            const Sum sumOfHighs = multiplyAdd<Sum>(C::kGamma, sumOfLows, high[last] + highBehind);
            low.set(last, multiplyAdd<Sum>(C::kDelta, sumOfHighs, low[last]));
            low.set(last, low[last] * C::kInvK);
            high.set(last, high[last] * C::kK);
        }
    }

    // The inverse lifts low and high samples by turns, first by delta and gamma, then by beta and alpha.
    static float undoDelta(Sum low, Sum l, Sum r) { return InverseFloat97<false>::step1(low, l, r); }
    static float undoGamma(Sum high, Sum l, Sum r) { return InverseFloat97<false>::step2(high, l, r); }

    static void correctLowFirst(Source lows, Source highs, Destination dst, ptrdiff_t pairs, ptrdiff_t n) {
        const ptrdiff_t last = pairs - 1;
#pragma GCC ivdep
        for (ptrdiff_t i = 0; i < n; i++) {
            const In low{lows, i}, high{highs, i};
            const Out y{dst, i};
            const auto lifted = [=](ptrdiff_t j) { return undoDelta(low[j], high[j - 1], high[j]); };
            const float lowBehind = lifted(pairs), lastHigh = undoGamma(high[last], lifted(last), lowBehind);
            const float sumOfLows = kVariant == 1 && !kColumns ? lowBehind + lifted(pairs + 1)
                                                               : lowBehind + low[pairs + 1] * C::kK -
                                                                     (high[pairs] + high[pairs + 1]) * C::kDeltaByK;
            const float sumOfHighs = high[pairs] * C::kInvK + lastHigh - sumOfLows * C::kGamma;
            const float neighbours = y[2 * last] + lowBehind - sumOfHighs * C::kBeta;
            y.set(2 * last + 1, lastHigh - neighbours * C::kAlpha);
        }
    }

    static void correctHighFirst(Source lows, Source highs, Destination dst, ptrdiff_t pairs, ptrdiff_t n) {
        const ptrdiff_t last = pairs - 1;
#pragma GCC ivdep
        for (ptrdiff_t i = 0; i < n; i++) {
            const In low{lows, i}, high{highs, i};
            const Out y{dst, i};
            const auto liftedLow = [=](ptrdiff_t j) { return undoDelta(low[j], high[j], high[j + 1]); };
            const auto liftedHigh = [=](ptrdiff_t j) { return undoGamma(high[j], liftedLow(j - 1), liftedLow(j)); };
            if (!kColumns) {
                const float first = liftedHigh(0);
                const float neighbours = liftedLow(-1) + y[1] - (liftedHigh(-1) + first) * C::kBeta;
                y.set(0, first - neighbours * C::kAlpha);
            }
            const float lastLow = liftedLow(last), lastHigh = liftedHigh(last);
            const float sumOfLows = low[pairs] * C::kK + lastLow - (high[pairs] + high[pairs + 1]) * C::kDeltaByK;
            const float sumOfHighs = high[pairs] * C::kInvK + lastHigh - sumOfLows * C::kGamma;
            y.set(2 * last + 1, lastLow - sumOfHighs * C::kBeta);
            y.set(2 * last, lastHigh - (y[2 * last - 1] + y[2 * last + 1]) * C::kAlpha);
        }
    }
};

// On whole tiles of 32-bit samples only the start of the inverse transform differs so in q1 to q5: the low sample
// before the line's first one isn't lifted on its own. This gives the first two samples from the first low one on,
// which lies before the line if that begins with a high sample. in(p) is where the samples at position p of n lines
// begin.
template <class In>
void startInverseTile(In in, bool odd, ptrdiff_t n, int32_t *firstLow, int32_t *firstHigh) {
    using C = D97LiftingConstants;
    using R = InverseTileLong97;
    const ptrdiff_t p = -odd;
#pragma GCC ivdep
    for (ptrdiff_t i = 0; i < n; i++) {
        const auto y = [=](ptrdiff_t distance) { return load<int32_t>(in(p + distance) + i); };
        const float low0 = R::step1(y(0), y(-1), y(1)), low1 = R::step1(y(2), y(1), y(3)),
                    low2 = R::step1(y(4), y(3), y(5));
        const float sumOfLows = C::kK * y(-2) + low0 - C::kDelta * (C::kInvK * y(-3) + C::kInvK * y(-1));
        const float highBefore = C::kInvK * y(-1) - C::kGamma * sumOfLows;
        const float high0 = R::step2(y(1), low0, low1), high1 = R::step2(y(3), low1, low2);
        const float finished0 = R::step3(low0, highBefore, high0), finished1 = R::step3(low1, high0, high1);
        firstLow[i] = R::finish(finished0);
        firstHigh[i] = R::lastStep(high0, finished0, finished1);
    }
}

// A single pair isn't lifted: each sample is a sum around its place. The taps stand in the order of adding up.
struct Tap97 {
    int distance;
    float factor;
};

constexpr Tap97 kLowTaps[] = {{4, .026748758f}, {3, -.01686412f}, {2, -.078223266f}, {1, .26686412f}, {0, .602949f}};
constexpr Tap97 kHighTaps[] = {{3, .091271766f}, {2, -.057543527f}, {1, -.59127176f}, {0, 1.115087f}};
constexpr Tap97 kInverseLowTaps[] = {{2, -.057543527f}, {0, 1.115087f}, {3, .01686412f}, {1, -.26686412f}};
constexpr Tap97 kInverseHighTaps[] = {
    {3, -.091271766f}, {1, .59127176f}, {4, .026748758f}, {2, -.078223266f}, {0, .602949f}};

// x(p) is the sample at position p.
template <class X, int count>
inline Sum filter(X x, ptrdiff_t p, const Tap97 (&taps)[count]) {
    const auto around = [=](int distance) { return distance ? x(p - distance) + x(p + distance) : x(p); };
    Sum sum = around(taps[1].distance) * taps[1].factor;
    sum = multiplyAdd<Sum>(around(taps[0].distance), taps[0].factor, sum);
    for (int i = 2; i < count; i++) sum = multiplyAdd<Sum>(around(taps[i].distance), taps[i].factor, sum);
    return sum;
}

}  // namespace kro::KRO_VARIANT::jpeg2000

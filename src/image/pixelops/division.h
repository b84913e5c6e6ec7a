// Division of samples, real and complex. Integers are divided in double, a constant's reciprocal multiplies in float.
// Doubles trade the last two bits for speed: four divisors share one division, as 1 / a = b * (1 / (a * b)).
#pragma once

#include "core/arithmetic.h"
#include "image/pixelops/pixel_kernels.h"

namespace kro::KRO_VARIANT::pixelops {

// Saturated, then rounded as the rounding mode says. What isn't a number becomes the largest value.
template <class T, class F>
inline T toInteger(F v) {
    constexpr F low = std::numeric_limits<T>::min(), high = std::numeric_limits<T>::max();
    v = v < high ? v : high;
    v = v > low ? v : low;
    return static_cast<T>(roundNearest(v));
}

inline double scaleOf(int32_t scaleFactor) { return std::ldexp(1.0, -scaleFactor); }

template <class T>
int32_t divideScaled(const T *pDivisors, const T *pDividends, T *pDst, int32_t len, int32_t scaleFactor) {
    const double scale = scaleOf(scaleFactor);
    int32_t hasZero = 0;
    for (ptrdiff_t i = 0; i < len; i++) {
        const double divisor = load<T>(pDivisors + i), dividend = load<T>(pDividends + i);
        if (divisor == 0) hasZero = 1;
        // A zero divisor gives the largest value, the smallest, or 0.
        const double limit = dividend == 0 ? 0 : dividend * HUGE_VAL;
        store(pDst + i, toInteger<T>(divisor == 0 ? limit : roundToType(dividend * scale / divisor)));
    }
    return hasZero;
}

template <class T>
void divideByConstant(const T *pSrc, T value, T *pDst, int32_t len, int32_t scaleFactor) {
    const float factor = roundToType(static_cast<float>(scaleOf(scaleFactor)) / static_cast<float>(value));
    for (ptrdiff_t i = 0; i < len; i++) store(pDst + i, toInteger<T>(roundToType(load<T>(pSrc + i) * factor)));
}

// 2^-scaleFactor / |divisor|^2, which turns the products below into quotients.
inline double reciprocalOfSquare(Complex16s divisor, double scale) {
    const int64_t square = int64_t{divisor.re} * divisor.re + int64_t{divisor.im} * divisor.im;
    return roundToType(scale / static_cast<double>(square));
}

// dividend * conjugate(divisor) * factor.
inline Complex16s quotient(Complex16s dividend, Complex16s divisor, double factor) {
    const int64_t re = int64_t{dividend.re} * divisor.re + int64_t{dividend.im} * divisor.im;
    const int64_t im = int64_t{dividend.im} * divisor.re - int64_t{dividend.re} * divisor.im;
    const auto scaled = [&](int64_t v) { return toInteger<int16_t>(roundToType(static_cast<double>(v) * factor)); };
    return {scaled(re), scaled(im)};
}

inline int32_t divideComplexScaled(const Complex16s *pDivisors, const Complex16s *pDividends, Complex16s *pDst,
                                   int32_t len, int32_t scaleFactor) {
    const double scale = scaleOf(scaleFactor);
    int32_t hasZero = 0;
    for (ptrdiff_t i = 0; i < len; i++) {
        const auto divisor = load<Complex16s>(pDivisors + i), dividend = load<Complex16s>(pDividends + i);
        const bool isZero = !divisor.re && !divisor.im;
        if (isZero) hasZero = 1;
        store(pDst + i, isZero ? Complex16s{} : quotient(dividend, divisor, reciprocalOfSquare(divisor, scale)));
    }
    return hasZero;
}

inline void divideComplexByConstant(const Complex16s *pSrc, Complex16s value, Complex16s *pDst, int32_t len,
                                    int32_t scaleFactor) {
    const double factor = reciprocalOfSquare(value, scaleOf(scaleFactor));
    for (ptrdiff_t i = 0; i < len; i++) store(pDst + i, quotient(load<Complex16s>(pSrc + i), value, factor));
}

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

// Neither zero, nor too small for all its bits, nor infinite or no number.
inline bool isNormal(double v) {
    const double magnitude = std::fabs(v);
    return magnitude >= std::numeric_limits<double>::min() && magnitude <= std::numeric_limits<double>::max();
}

// A zero divisor gives an infinity with the dividend's sign, and sets a bit of the flag.
inline double divideOne(double dividend, double divisor, int32_t bit, int32_t &hasZero) {
    if (divisor != 0) return dividend / divisor;
    hasZero |= bit;
    return dividend > 0 ? HUGE_VAL : dividend < 0 ? -HUGE_VAL : kNaN;
}

// To the nearest multiple of four units in the last place.
inline double roundToFour(double v) {
    if (!std::isfinite(v)) return v;  // the bits of what isn't a number could carry over into 0
    uint64_t bits;
    std::memcpy(&bits, &v, sizeof bits);
    bits = (bits + 2) & ~uint64_t{3};
    std::memcpy(&v, &bits, sizeof v);
    return v;
}

// Eight quotients. Elements 0, 2, 4 and 6 share a division, and so do 1, 3, 5 and 7.
inline void divideBlock(const double *divisors, const double *dividends, double *dst, int32_t &hasZero) {
    double d[8], x[8], q[8], pairs[2][2], reciprocals[2];
    std::memcpy(d, divisors, sizeof d);
    std::memcpy(x, dividends, sizeof x);
    bool isShared = true;
    for (int lane = 0; lane < 2; lane++) {
        for (int pair = 0; pair < 2; pair++)
            pairs[lane][pair] = roundToType(d[lane + 2 * pair] * d[lane + 2 * pair + 4]);
        const double product = roundToType(pairs[lane][0] * pairs[lane][1]);
        isShared &= isNormal(product);
        reciprocals[lane] = roundToType(1 / product);
    }
    for (int i = 0; i < 8; i++) {
        if (isShared) {
            const int lane = i % 2, pair = i / 2 % 2;
            const double ofPair = roundToType(pairs[lane][1 - pair] * reciprocals[lane]);
            q[i] = roundToFour(roundToType(x[i] * roundToType(d[i ^ 4] * ofPair)));
        }
        // On its own also where the way over the reciprocal, or the rounding, left the range.
        if (!isShared || !std::isfinite(q[i])) q[i] = divideOne(x[i], d[i], 1 + i % 2, hasZero);
    }
    std::memcpy(dst, q, sizeof q);
}

inline int32_t DivKernel64f(const double *pDivisors, const double *pDividends, double *pDst, int32_t len) {
    int32_t hasZero = 0;
    ptrdiff_t i = 0;
    const auto single = [&] {
        int32_t isZero = 0;
        store(pDst + i, divideOne(load<double>(pDividends + i), load<double>(pDivisors + i), 1, isZero));
        if (isZero) hasZero = 1;
        i++;
    };
    if (len > 0 && reinterpret_cast<uintptr_t>(pDst) & 8) single();
    for (; len - i >= 8; i += 8) divideBlock(pDivisors + i, pDividends + i, pDst + i, hasZero);
    while (i < len) single();
    return hasZero;
}

inline double squareOf(Complex64f v) { return roundToType(roundToType(v.re * v.re) + roundToType(v.im * v.im)); }

// dividend * conjugate(divisor) * factor, where factor is the reciprocal of the divisor's square.
inline Complex64f quotient(Complex64f dividend, Complex64f divisor, double factor) {
    const double re = roundToType(dividend.re * divisor.re) + roundToType(dividend.im * divisor.im);
    double im = roundToType(dividend.im * divisor.re) - roundToType(dividend.re * divisor.im);
    asm("" : "+m"(im));  // g++ 12 would vectorise both parts together, and fuse them
    return {roundToType(roundToType(re) * factor), roundToType(im * factor)};
}

// Two elements share a division where the product of their squares allows it.
inline int32_t DivKernel64fc(const Complex64f *pDivisors, const Complex64f *pDividends, Complex64f *pDst, int32_t len) {
    int32_t hasZero = 0;
    for (ptrdiff_t i = 0; i < len; i += 2) {
        const int count = len - i < 2 ? 1 : 2;
        Complex64f divisors[2], dividends[2];
        double squares[2] = {}, factors[2];
        for (int k = 0; k < count; k++) {
            divisors[k] = load<Complex64f>(pDivisors + i + k);
            dividends[k] = load<Complex64f>(pDividends + i + k);
            squares[k] = squareOf(divisors[k]);
        }
        const double product = roundToType(squares[0] * squares[1]);
        for (int k = 0; k < count; k++) {
            factors[k] = count == 2 && isNormal(product) ? roundToType(squares[1 - k] * roundToType(1 / product))
                         : squares[k] != 0               ? roundToType(1 / squares[k])
                                                         : kNaN;
            if (squares[k] == 0) hasZero = count == 2 ? hasZero | (1 + k) : 1;
            store(pDst + i + k, quotient(dividends[k], divisors[k], factors[k]));
        }
    }
    return hasZero;
}

}  // namespace kro::KRO_VARIANT::pixelops

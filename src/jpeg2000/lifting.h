// Lifting, the one mechanism behind all wavelet functions.
//
// The samples of a line belong to two halves in turn. Half a takes the first lifting step, half b the second, and a[j]
// lies between b[j] and b[j + 1]. A forward transform lifts the high samples first, an inverse one the low samples:
// apart from that the directions differ only in their rules (lifting_rules.h). A rule has 2 or 4 steps and sometimes a
// fifth, which finishes the a samples. Its steps may change the type of a sample, but not its size.
#pragma once

#include <algorithm>
#include <cstring>

#include "core/variant.h"
#include "simd/registers.h"

namespace kro::KRO_VARIANT::jpeg2000 {

// An image or a band, with rows `step` bytes apart.
template <class T>
struct Plane {
    T *start;
    ptrdiff_t step;

    T *row(ptrdiff_t y) const { return rowAt(start, step, y); }
};

// d[i] = step(x[i], ...). Rows lie apart or are the very same. The first argument only tells the types; the step itself
// must be a constant, or the loop would call it for every sample.
template <auto step, class T, class D, class... X, class... S>
inline void applyTo(D (*)(X...), T *d, ptrdiff_t n, const S *...x) {
#pragma GCC ivdep
    for (ptrdiff_t i = 0; i < n; i++) store<D>(d + i, step(load<X>(x + i)...));
}

#if KRO_SIMD

// Eight 16-bit samples.
struct Lanes {
    __m128i v;
};

template <auto step, class... X, class... S>
inline void applyTo(Lanes (*)(X...), int16_t *d, ptrdiff_t n, const S *...x) {
    ptrdiff_t i = 0;
    for (; i + 8 <= n; i += 8) store16Bytes(d + i, step(Lanes{load16Bytes(x + i)}...).v);
    if (i == n) return;
    const size_t rest = (n - i) * sizeof(int16_t);
    const auto loadRest = [=](const int16_t *p) {
        int16_t few[8] = {};
        std::memcpy(few, p + i, rest);
        return Lanes{load16Bytes(few)};
    };
    const __m128i last = step(loadRest(x)...).v;
    std::memcpy(d + i, &last, rest);
}

#endif

template <auto step, class T, class... S>
inline void apply(T *d, ptrdiff_t n, const S *...x) {
    applyTo<step>(step, d, n, x...);
}

// So many pairs of a row, or so many columns, are lifted together: all that is under way stays in the first-level
// cache.
constexpr ptrdiff_t kStrip = 512;

// How many samples of either half a rule needs beyond a line's ends.
template <class R>
constexpr ptrdiff_t kReach = R::kSteps == 2 ? 1 : 2;

// Rows

// Where the rule of a row's inner samples holds: a[from .. to) in steps 3 and 4.
struct Inside {
    ptrdiff_t from, to;
};

constexpr Inside kEverywhere = {PTRDIFF_MIN / 2, PTRDIFF_MAX / 2};

template <auto a, auto b>
constexpr bool kSame = false;
template <auto a>
constexpr bool kSame<a, a> = true;

// d[from .. to) = step(x, l, r), with other steps before and after the inner samples.
template <auto head, auto inner, auto tail, class T, class... S>
inline void applyAlong(T *d, ptrdiff_t from, ptrdiff_t to, Inside inside, const S *...x) {
    if constexpr (kSame<head, inner> && kSame<inner, tail>) {
        apply<inner>(d + from, to - from, x + from...);
    } else {
        const ptrdiff_t i = std::min(std::max(inside.from, from), to), k = std::min(std::max(inside.to, i), to);
        apply<head>(d + from, i - from, x + from...);
        apply<inner>(d + i, k - i, x + i...);
        apply<tail>(d + k, to - k, x + k...);
    }
}

// Lifts n pairs of a row from xa and xb to a and `last`, with b for what is between.
template <class Head, class Inner, class Tail, class T>
inline void liftRow(const T *xa, const T *xb, T *a, T *b, T *last, ptrdiff_t n, Inside inside) {
    if constexpr (Inner::kSteps == 2) {
        apply<Inner::step1>(a - 1, n + 1, xa - 1, xb - 1, xb);
        apply<Inner::step2>(last, n, xb, a - 1, a);
    } else {
        const Inside early = {inside.from + 1, inside.to + 1};
        applyAlong<Head::step1, Inner::step1, Tail::step1>(a, -2, n + 1, early, xa, xb, xb + 1);
        applyAlong<Head::step2, Inner::step2, Tail::step2>(b, -1, n + 1, early, xb, a - 1, a);
        applyAlong<Head::step3, Inner::step3, Tail::step3>(a, -1, n, inside, a, b, b + 1);
        applyAlong<Head::step4, Inner::step4, Tail::step4>(last, 0, n, inside, b, a - 1, a);
    }
}

// Splits a row into its low and high samples; `odd` when it starts with a high one. The samples beyond its ends, as
// many as the rule reaches, are there.
template <class Head, class Inner = Head, class Tail = Head, class T>
void forwardRow(const T *src, T *low, ptrdiff_t lows, T *high, ptrdiff_t highs, bool odd, Inside inside = kEverywhere) {
    constexpr ptrdiff_t reach = kReach<Inner>;
    alignas(64) T lines[2][kStrip + 32], *const a = lines[0] + 16, *const b = lines[1] + 16;
    for (ptrdiff_t j = 0; j < lows; j += kStrip) {
        const ptrdiff_t n = std::min(kStrip, lows - j);
        const T *x = src + 2 * j + odd;
        for (ptrdiff_t i = -reach; i < n + reach - 1; i++) {
            b[i] = load<T>(x + 2 * i);
            a[i] = load<T>(x + 2 * i + 1);
        }
        b[n + reach - 1] = load<T>(x + 2 * (n + reach - 1));
        const Inside here = {inside.from - j, inside.to - j};
        liftRow<Head, Inner, Tail>(a, b, a, b, low + j, n, here);
        const Inside finished = {here.from - 1 + odd, here.to - 1 + odd};
        applyAlong<Head::finish, Inner::finish, Tail::finish>(high + j, 0, j + n < lows ? n : highs - j, finished,
                                                              a - odd);
    }
}

// Joins low and high samples to a row of n; `odd` when it starts with a high one.
template <class Head, class Inner = Head, class Tail = Head, class T>
void inverseRow(const T *low, const T *high, T *dst, ptrdiff_t n, bool odd, Inside inside = kEverywhere) {
    alignas(64) T lines[2][kStrip + 32], *const a = lines[0] + 16, *const b = lines[1] + 16;
    const T *first = odd ? b : a - 1, *second = odd ? a : b;
    const ptrdiff_t highs = (n + odd) / 2;
    for (ptrdiff_t j = 0; j < highs; j += kStrip) {
        const ptrdiff_t count = std::min(kStrip, highs - j), pairs = std::min(count, n / 2 - j);
        liftRow<Head, Inner, Tail>(low + j + !odd, high + j, a, b, b, count, {inside.from - j, inside.to - j});
        if constexpr (Inner::kSteps == 5) apply<Inner::finish>(a - 1, count + 1, a - 1);
        T *d = dst + 2 * j;
        for (ptrdiff_t i = 0; i < pairs; i++) {
            store(d + 2 * i, first[i]);
            store(d + 2 * i + 1, second[i]);
        }
        if (n % 2 && j + count == highs) store(d + 2 * pairs, first[pairs]);
    }
}

// Columns

// One step down the columns takes three source rows of the halves b, a and b, starts a row of each half and moves those
// under way on by a step. `done` has all its steps and is finished when b no longer needs it.
template <class R, class T, class Done>
inline void liftRows(const T *x0, const T *x1, const T *x2, T *nextA, T *nextB, T *a, T *b, Done *done, ptrdiff_t n) {
    apply<R::step1>(nextA, n, x1, x0, x2);
    apply<R::step2>(nextB, n, x0, a, nextA);
    apply<R::step3>(a, n, a, b, nextB);
    apply<R::step4>(b, n, b, done, a);
    if constexpr (R::kSteps == 5) apply<R::finish>(done, n, done);
}

// The same for rules of two steps, where b needs no second call.
template <class R, class T>
inline void liftRows(const T *x0, const T *x1, const T *x2, T *nextA, const T *a, T *b, ptrdiff_t n) {
    apply<R::step1>(nextA, n, x1, x0, x2);
    apply<R::step2>(b, n, x0, a, nextA);
}

// Lifts up to kStrip columns. in(p) is row p before, the rows beyond the ends included, out(p) row p after; they
// may be the same. `aFirst` when row 0 belongs to half a.
template <class R, class T, class In, class Out>
void liftColumns(In in, Out out, ptrdiff_t rows, bool aFirst, ptrdiff_t n) {
    alignas(64) T spare[8][kStrip];
    const auto at = [&](ptrdiff_t p) -> T * { return p < 0 || p >= rows ? spare[p & 7] : out(p); };
    if constexpr (R::kSteps == 2) {
        std::memset(at(-3 + aFirst), 0, n * sizeof(T));
        for (ptrdiff_t p = -1 + aFirst; p <= rows; p += 2)
            liftRows<R, T>(in(p - 1), in(p), in(p + 1), at(p), at(p - 2), at(p - 1), n);
    } else {
        for (ptrdiff_t p = -7; p < -4; p++) std::memset(at(p + aFirst), 0, n * sizeof(T));
        for (ptrdiff_t p = -3 + aFirst; p < rows + 3; p += 2)
            liftRows<R, T>(in(p - 1), in(p), in(p + 1), at(p), at(p - 1), at(p - 2), at(p - 3), at(p - 4), n);
        if constexpr (R::kSteps == 5)
            if ((rows + aFirst) % 2 == 0) apply<R::finish>(out(rows - 1), n, out(rows - 1));
    }
}

}  // namespace kro::KRO_VARIANT::jpeg2000

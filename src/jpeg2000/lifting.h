// Lifting, the one mechanism behind all wavelet functions (ITU-T T.800, annex F).
//
// The samples of a line belong to two halves in turn:
//
//     b[0]  a[0]  b[1]  a[1]  b[2]  ...
//
// A lifting step changes each sample of one half by what its two neighbours of the other half add up to. The first step
// changes half a, the second half b, and so on. A forward transform lifts the high samples first, so they are its half
// a; an inverse transform takes the same steps back in reverse order and lifts the low samples first. Of a rule
// (lifting_rules.h) the functions below know this:
//
//                       step1     step2     step3     lastStep   finish
//                       half a    half b    half a    half b     half a
//     5/3  forward      predict                       update
//          inverse      update                        predict
//     9/7  forward      alpha     beta      gamma     delta      scale by K
//          inverse      delta     gamma     beta      alpha
//
// The other scalings of the 9/7 are part of its steps. Steps may change the type of a sample, but not its size.
#pragma once

#include <algorithm>
#include <cstdlib>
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
    Plane from(ptrdiff_t y) const { return {row(y), step}; }
};

// The loops below run one step over n samples: d[i] = step(x[i], ...). The step is a constant, or the loop would call
// it for every sample. What it takes and returns tells the type of the samples, which only have an address here.
template <class Step>
struct StepLoop;

template <class D, class... X>
struct StepLoop<D (*)(X...)> {
    template <D (*step)(X...), class... S>
    static D at(ptrdiff_t i, const S *...x) {
        return step(load<X>(x + i)...);
    }

    // For rows that lie apart or are the very same.
    template <D (*step)(X...), class T, class... S>
    static void run(T *d, ptrdiff_t n, const S *...x) {
#pragma GCC ivdep
        for (ptrdiff_t i = 0; i < n; i++) store(d + i, at<step>(i, x...));
    }

    // For any rows: a sample may read what those before it wrote.
    template <D (*step)(X...), class T, class... S>
    static void runInOrder(T *d, ptrdiff_t n, const S *...x) {
        for (ptrdiff_t i = 0; i < n; i++) store(d + i, at<step>(i, x...));
    }
};

#if KRO_SIMD

// Eight 16-bit samples.
struct Lanes {
    __m128i v;
};

template <class... X>
struct StepLoop<Lanes (*)(X...)> {
    template <Lanes (*step)(X...), class... S>
    static void run(int16_t *d, ptrdiff_t n, const S *...x) {
        ptrdiff_t i = 0;
        for (; i + 8 <= n; i += 8) store16Bytes(d + i, step(Lanes{load16Bytes(x + i)}...).v);
        if (i == n) return;
        const size_t rest = static_cast<uint32_t>(n - i) * sizeof(int16_t);
        const auto loadRest = [=](const int16_t *p) {
            int16_t few[8] = {};
            std::memcpy(few, p + i, rest);
            return Lanes{load16Bytes(few)};
        };
        const __m128i last = step(loadRest(x)...).v;
        std::memcpy(d + i, &last, rest);
    }
};

#endif

// One sample of such a loop.
template <auto step, class... S>
inline auto takeStep(ptrdiff_t i, const S *...x) {
    return StepLoop<decltype(step)>::template at<step>(i, x...);
}

template <auto step, class T, class... S>
inline void apply(T *d, ptrdiff_t n, const S *...x) {
    StepLoop<decltype(step)>::template run<step>(d, n, x...);
}

// Whether d shares memory with other rows, but not where one is the very same.
template <class T, class... S>
inline bool overlaps(const T *d, ptrdiff_t n, const S *...x) {
    const auto overlapsRow = [=](const void *row) {
        const uintptr_t distance = reinterpret_cast<uintptr_t>(row) - reinterpret_cast<uintptr_t>(d);
        return distance != 0 && std::abs(static_cast<ptrdiff_t>(distance)) < n * ptrdiff_t{sizeof(T)};
    };
    return (... || overlapsRow(x));
}

// The same for whole rows, which may overlap if they are a caller's.
template <auto step, bool kMayOverlap, class T, class... S>
inline void applyToRows(T *d, ptrdiff_t n, const S *...x) {
    if constexpr (kMayOverlap)
        if (overlaps(d, n, x...)) return StepLoop<decltype(step)>::template runInOrder<step>(d, n, x...);
    apply<step>(d, n, x...);
}

// So many pairs of a row, or so many columns, are lifted together: all that is under way stays in the first-level
// cache.
constexpr ptrdiff_t kStrip = 512;

// How many samples of either half a rule needs beyond a line's ends.
template <class R>
constexpr ptrdiff_t kReach = R::kSteps / 2;

// Rows

// Near the ends of a row some samples follow rules of their own. Of the samples that a step lifts, by their index in
// their half, those in [head, from) follow the head's rule, those from `to` on the tail's and all others the inner one.
struct Span {
    ptrdiff_t head, from, to;

    Span operator-(ptrdiff_t offset) const { return {head - offset, from - offset, to - offset}; }
};

constexpr ptrdiff_t kBefore = PTRDIFF_MIN / 2, kBehind = PTRDIFF_MAX / 2;
constexpr Span kInner = {kBefore, kBefore, kBehind};

// A row's `spans` are a function from one of these to its Span. That of kFinish goes by the index in the high band.
enum Step { kStep1, kStep2, kStep3, kLastStep, kFinish };

// For a rule that holds from end to end.
struct Everywhere {
    Span operator()(Step) const { return kInner; }
};

template <auto a, auto b>
constexpr bool kSame = false;
template <auto a>
constexpr bool kSame<a, a> = true;

// For the few samples at the ends of a row, where loops with vectors take longer.
template <auto step, class T, class... S>
inline void applyToFew(T *d, ptrdiff_t n, const S *...x) {
    for (ptrdiff_t i = 0; i < n; i++) {
        store(d + i, takeStep<step>(i, x...));
        asm("" ::: "memory");  // keeps the compiler from making them
    }
}

// d[from .. to) = step(x, ...), by the step of each part of the row.
template <auto head, auto inner, auto tail, class T, class... S>
inline void applyAlong(T *d, ptrdiff_t from, ptrdiff_t to, Span span, const S *...x) {
    if constexpr (kSame<head, inner> && kSame<inner, tail>) {
        apply<inner>(d + from, to - from, x + from...);
    } else {
        const ptrdiff_t i = std::min(std::max(span.head, from), to), j = std::min(std::max(span.from, i), to),
                        k = std::min(std::max(span.to, j), to);
        apply<inner>(d + from, i - from, x + from...);
        applyToFew<head>(d + i, j - i, x + i...);
        apply<inner>(d + j, k - j, x + j...);
        applyToFew<tail>(d + k, to - k, x + k...);
    }
}

// The first step for n pairs of a row and what the steps behind it need beyond them, from xa and xb to a.
template <class Head, class Inner, class Tail, class T, class Spans>
inline void takeFirstStep(const T *xa, const T *xb, T *a, ptrdiff_t n, Spans spans) {
    constexpr ptrdiff_t reach = kReach<Inner>;
    applyAlong<Head::step1, Inner::step1, Tail::step1>(a, -reach, n + reach - 1, spans(kStep1), xa, xb, xb + 1);
}

// The steps between the first and the last, if there are any. Returns where half b then is.
template <class Head, class Inner, class Tail, class T, class Spans>
inline const T *takeMiddleSteps(const T *xb, T *a, T *b, ptrdiff_t n, Spans spans) {
    if constexpr (Inner::kSteps == 2) {
        return xb;
    } else {
        applyAlong<Head::step2, Inner::step2, Tail::step2>(b, -1, n + 1, spans(kStep2), xb, a - 1, a);
        applyAlong<Head::step3, Inner::step3, Tail::step3>(a, -1, n, spans(kStep3), a, b, b + 1);
        return b;
    }
}

template <class Head, class Inner, class Tail, class T, class Spans>
inline void takeLastStep(const T *b, const T *a, T *last, ptrdiff_t n, Spans spans) {
    applyAlong<Head::lastStep, Inner::lastStep, Tail::lastStep>(last, 0, n, spans(kLastStep), b, a - 1, a);
}

// Reads a row's samples of both halves, those beyond the ends too, and takes the first step, at once if it is the same
// everywhere.
template <class Head, class Inner, class Tail, class T, class Spans>
inline void loadRow(const T *x, T *a, T *b, ptrdiff_t n, Spans spans) {
    constexpr ptrdiff_t reach = kReach<Inner>;
    constexpr bool kAtOnce = kSame<Head::step1, Inner::step1> && kSame<Inner::step1, Tail::step1>;
    for (ptrdiff_t i = -reach; i < n + reach - 1; i++) {
        const T l = load<T>(x + 2 * i), v = load<T>(x + 2 * i + 1);
        b[i] = l;
        if constexpr (kAtOnce)
            store(a + i, Inner::step1(v, l, load<T>(x + 2 * i + 2)));
        else
            a[i] = v;
    }
    b[n + reach - 1] = load<T>(x + 2 * (n + reach - 1));
    if constexpr (!kAtOnce) takeFirstStep<Head, Inner, Tail>(a, b, a, n, spans);
}

// Splits a row into its low and high samples; `odd` when it starts with a high one. The samples beyond its ends, as
// many as the rule reaches, are there. After the first step started(a, b) may replace what the head's rule then keeps.
template <class Head, class Inner, class Tail, class T, class Spans, class F>
void WTFwdRow(const T *src, T *low, ptrdiff_t lows, T *high, ptrdiff_t highs, bool odd, Spans spans, F started) {
    alignas(64) T lines[2][kStrip + 32], *const a = lines[0] + 16, *const b = lines[1] + 16;
    for (ptrdiff_t j = 0; j < lows; j += kStrip) {
        const ptrdiff_t n = std::min(kStrip, lows - j);
        const auto here = [=](Step step) { return spans(step) - j; };
        loadRow<Head, Inner, Tail>(src + 2 * j + odd, a, b, n, here);
        if (j == 0) started(a, b);
        takeMiddleSteps<Head, Inner, Tail>(b, a, b, n, here);
        takeLastStep<Head, Inner, Tail>(b, a, low + j, n, here);
        applyAlong<Head::finish, Inner::finish, Tail::finish>(high + j, 0, j + n < lows ? n : highs - j, here(kFinish),
                                                              a - odd);
    }
}

template <class R, class T>
void WTFwdRow(const T *src, T *low, ptrdiff_t lows, T *high, ptrdiff_t highs, bool odd) {
    WTFwdRow<R, R, R>(src, low, lows, high, highs, odd, Everywhere(), [](T *, T *) {});
}

// Takes the last step and writes the first `count` samples of the row; `odd` when those of half b come first.
template <class R, bool odd, class T>
inline void finishRow(const T *b, const T *a, T *d, ptrdiff_t count) {
    const ptrdiff_t pairs = count / 2;
#pragma GCC ivdep
    for (ptrdiff_t i = 0; i < pairs; i++) {
        store(d + 2 * i + odd, takeStep<R::finish>(i, a - !odd));
        store(d + 2 * i + !odd, takeStep<R::lastStep>(i, b, a - 1, a));
    }
    if (count % 2 && odd) store(d + 2 * pairs, takeStep<R::lastStep>(pairs, b, a - 1, a));
    if (count % 2 && !odd) store(d + 2 * pairs, takeStep<R::finish>(pairs, a - 1));
}

// Joins low and high samples to a row of n; `odd` when it starts with a high one.
template <class Head, class Inner, class Tail, class T, class Spans>
void InvRow(const T *low, const T *high, T *dst, ptrdiff_t n, bool odd, Spans spans) {
    alignas(64) T lines[2][kStrip + 32], *const a = lines[0] + 16, *const b = lines[1] + 16;
    const ptrdiff_t highs = (n + odd) / 2;
    for (ptrdiff_t j = 0; j < highs; j += kStrip) {
        const ptrdiff_t pairs = std::min(kStrip, highs - j), count = j + pairs < highs ? 2 * pairs : n - 2 * j;
        const auto here = [=](Step step) { return spans(step) - j; };
        takeFirstStep<Head, Inner, Tail>(low + j + !odd, high + j, a, pairs, here);
        const T *const lifted = takeMiddleSteps<Head, Inner, Tail>(high + j, a, b, pairs, here);
        T *const d = dst + 2 * j;
        if constexpr (kSame<Head::lastStep, Inner::lastStep> && kSame<Inner::lastStep, Tail::lastStep>) {
            odd ? finishRow<Inner, true>(lifted, a, d, count) : finishRow<Inner, false>(lifted, a, d, count);
        } else {
            takeLastStep<Head, Inner, Tail>(lifted, a, b, pairs, here);
            const T *const first = odd ? b : a - 1, *const second = odd ? a : b;
            for (ptrdiff_t i = 0; i < count / 2; i++) {
                store(d + 2 * i, first[i]);
                store(d + 2 * i + 1, second[i]);
            }
        }
    }
}

template <class R, class T>
void InvRow(const T *low, const T *high, T *dst, ptrdiff_t n, bool odd) {
    InvRow<R, R, R>(low, high, dst, n, odd, Everywhere());
}

// The same for rows that lie `pitch` samples apart, together no more than fit a strip: one by one, short rows mostly
// wait for what their last step has written.
template <class R, class T>
void InvRows(const T *low, const T *high, ptrdiff_t pitch, Plane<T> dst, ptrdiff_t rows, ptrdiff_t n, bool odd) {
    if (rows == 1) return InvRow<R>(low, high, dst.start, n, odd);
    alignas(64) T lines[2][kStrip + 32], *const a = lines[0] + 16, *const b = lines[1] + 16;
    const ptrdiff_t pairs = (rows - 1) * pitch + (n + odd) / 2;
    takeFirstStep<R, R, R>(low + !odd, high, a, pairs, Everywhere());
    const T *const lifted = takeMiddleSteps<R, R, R>(high, a, b, pairs, Everywhere());
    for (ptrdiff_t y = 0, i = 0; y < rows; y++, i += pitch)
        odd ? finishRow<R, true>(lifted + i, a + i, dst.row(y), n)
            : finishRow<R, false>(lifted + i, a + i, dst.row(y), n);
}

// Columns

// One step down the columns takes three source rows of the halves b, a and b, starts a row of each half and moves those
// under way on by a step. `done` has all its steps and is finished when b no longer needs it.
template <class R, bool kMayOverlap = false, class T, class Done>
[[gnu::always_inline]] inline void liftOneStep(const T *x0, const T *x1, const T *x2, T *nextA, T *nextB, T *a, T *b,
                                               Done *done, ptrdiff_t n) {
    applyToRows<R::step1, kMayOverlap>(nextA, n, x1, x0, x2);
    applyToRows<R::step2, kMayOverlap>(nextB, n, x0, a, nextA);
    applyToRows<R::step3, kMayOverlap>(a, n, a, b, nextB);
    if constexpr (kMayOverlap && R::kFinishes && std::is_floating_point_v<T>) {
        // This step scales, too. Where it reads what it writes, that waits for the end of the row.
        if (overlaps(b, n, done, a)) {
            applyToRows<R::step4, true>(b, n, b, done, a);
            apply<R::scale>(b, n, b);
        } else {
            apply<R::lastStep>(b, n, b, done, a);
        }
    } else {
        applyToRows<R::lastStep, kMayOverlap>(b, n, b, done, a);
    }
    if constexpr (R::kFinishes) apply<R::finish>(done, n, done);
}

// The same for rules of two steps, where b needs no second call.
template <class R, class T>
inline void liftOneStep(const T *x0, const T *x1, const T *x2, T *nextA, const T *a, T *b, ptrdiff_t n) {
    apply<R::step1>(nextA, n, x1, x0, x2);
    apply<R::lastStep>(b, n, x0, a, nextA);
}

// Lifts up to kStrip columns. in(p) is row p before, the rows beyond the ends included, out(p) row p after; they
// may be the same. `aFirst` when row 0 belongs to half a.
template <class R, class T, class In, class Out>
void liftColumns(In in, Out out, ptrdiff_t rows, bool aFirst, ptrdiff_t n) {
    // Rows beyond the ends are lifted as far as those inside depend on them. At most eight are under way at a time, so
    // that they can take turns. The ones that no step has started yet are read, but don't matter: they are 0.
    alignas(64) T spare[8][kStrip];
    const auto at = [&](ptrdiff_t p) -> T * { return p < 0 || p >= rows ? spare[p & 7] : out(p); };
    if constexpr (R::kSteps == 2) {
        std::memset(at(-3 + aFirst), 0, n * sizeof(T));
        for (ptrdiff_t p = -1 + aFirst; p <= rows; p += 2)
            liftOneStep<R>(in(p - 1), in(p), in(p + 1), at(p), at(p - 2), at(p - 1), n);
    } else {
        for (ptrdiff_t p = -7; p < -4; p++) std::memset(at(p + aFirst), 0, n * sizeof(T));
        for (ptrdiff_t p = -3 + aFirst; p < rows + 3; p += 2)
            liftOneStep<R>(in(p - 1), in(p), in(p + 1), at(p), at(p - 1), at(p - 2), at(p - 3), at(p - 4), n);
        if constexpr (R::kFinishes)
            if ((rows + aFirst) % 2 == 0) apply<R::finish>(out(rows - 1), n, out(rows - 1));
    }
}

}  // namespace kro::KRO_VARIANT::jpeg2000

// Wavelets along the rows or down the columns of a region, and down the columns one step at a time.
#include "jpeg2000/line_ends.h"
#include "kro/jpeg2000.h"

namespace kro::KRO_VARIANT {

using namespace jpeg2000;

namespace {

// A pass splits a region into a low and a high band or joins the two; `odd` when the region starts with a high sample.
// Position p of a line, a row or a column, belongs to the band high if p + odd is odd, there to place p / 2.

// Passes down the columns take strips of neighbouring ones.
template <class F>
void forEachStrip(ptrdiff_t width, F f) {
    // The last strip takes what is left, so f must go by its second argument and not by kStrip. A
    // width of 0 makes no call.
    for (ptrdiff_t x = 0; x < width; x += kStrip) f(x, std::min(kStrip, width - x));
}

// Gives a function from a row number to the address of that row's sample in column x, so that the
// lifting code needn't know whether its rows come from one plane or from two.
template <class T>
auto rowsOf(Plane<T> plane, ptrdiff_t x) {
    return [=](ptrdiff_t p) { return plane.row(p) + x; };
}
// Shows two bands as the one region they stand for, without moving a sample. With odd set,
// positions 0, 1, 2, 3 are high row 0, low row 0, high row 1, low row 1; with odd clear the low
// row of each pair comes first.
template <class T>
auto rowsOf(Plane<T> low, Plane<T> high, bool odd, ptrdiff_t x) {
    // The shift rounds down where a division would round towards zero: position -1 must be row -1
    // of its band, not row 0. filterInteger does ask for positions before the region.
    return [=](ptrdiff_t p) { return ((p + odd) & 1 ? high : low).row(p >> 1) + x; };
}

// Both directions share one type, so that the same argument can serve forwardPass and inversePass.
template <class Forward, class Inverse>
struct Columns {
    template <class T>
    static void forward(Plane<const T> src, Plane<T> low, Plane<T> high, ImageSize size, bool odd) {
        // The size is that of one band, so the region has twice as many rows. Multiplying by
        // ptrdiff_t{2} does the doubling in the wider type.
        forEachStrip(size.width, [=](ptrdiff_t x, ptrdiff_t n) {
            liftColumns<Forward, T>(rowsOf(src, x), rowsOf(low, high, odd, x), ptrdiff_t{2} * size.height, odd, n);
        });
    }

    template <class T>
    static void inverse(Plane<const T> low, Plane<const T> high, Plane<T> dst, ImageSize size, bool odd) {
        // The parity is inverted because the inverse begins with the other samples: the forward
        // first step makes high samples out of those at high positions, while the inverse first
        // restores those at low positions. With odd clear these are 0, 2, 4 and so on.
        forEachStrip(size.width, [=](ptrdiff_t x, ptrdiff_t n) {
            liftColumns<Inverse, T>(rowsOf(low, high, odd, x), rowsOf(dst, x), ptrdiff_t{2} * size.height, !odd, n);
        });
    }
};

// Rows don't depend on each other, so Row gets them one at a time, as pointers and the width of
// one band, and needs no steps.
template <class Row>
struct Rows {
    template <class T>
    static void forward(Plane<const T> src, Plane<T> low, Plane<T> high, ImageSize size, bool odd) {
        for (ptrdiff_t y = 0; y < size.height; y++) Row::forward(src.row(y), low.row(y), high.row(y), size.width, odd);
    }

    template <class T>
    static void inverse(Plane<const T> low, Plane<const T> high, Plane<T> dst, ImageSize size, bool odd) {
        for (ptrdiff_t y = 0; y < size.height; y++) Row::inverse(low.row(y), high.row(y), dst.row(y), size.width, odd);
    }
};

// A row by rules that hold from end to end.
template <class Forward, class Inverse>
struct PlainRow {
    template <class T>
    static void forward(const T *src, T *low, T *high, ptrdiff_t width, bool odd) {
        // Both halves get width samples, each length being passed on its own; the inverse is told
        // the length of the whole row instead, 2 * width.
        WTFwdRow<Forward>(src, low, width, high, width, odd);
    }
    template <class T>
    static void inverse(const T *low, const T *high, T *dst, ptrdiff_t width, bool odd) {
        InvRow<Inverse>(low, high, dst, 2 * width, odd);
    }
};

// All but two samples of either half take a step inside the row, by the inner rule. The first of them is at place
// `first` of its half, 0 or 1; steps 1 and 2 go ahead.
auto innerSamples(ptrdiff_t width, bool first) {
    // The last two numbers of a span bound the inner part, the end not included. For width 8 and
    // first 1, steps 1 and 2 use the inner rule at places 2 to 7, the next two at 1 to 6 and the
    // last at 0 to 5: six each. At width 2 the inner part is empty. At width 1 it would end before
    // it begins, so callers must treat a single pair apart.
    return [=](Step step) {
        const ptrdiff_t places[] = {first + 1, first + 1, first, first, 0};  // by Step
        return Span{kBefore, places[step], places[step] + width - 2};
    };
}

// The 9/7 on floats, where line_ends.h sees to the ends.

template <bool kColumns>
void filterPairs(Plane<const float> src, Plane<float> low, Plane<float> high, bool odd, ptrdiff_t n) {
    // Here n counts the lines, and each has just one low and one high sample, too few for lifting
    // with an inner part. Both are filtered straight from the source.
    const Lines<kColumns, const float> in{src};
    const Lines<kColumns, float> lows{low}, highs{high};
    for (ptrdiff_t i = 0; i < n; i++) {
        // The source is read anew for either output, after earlier ones have been stored, so the
        // bands mustn't lie where the filters still read.
        const auto x = [=](ptrdiff_t p) -> Sum { return load<float>(in.at(i, p)); };
        // The low sample of the pair is at position 0 with odd clear and at 1 with odd set, which
        // is odd itself; the high one has the other position. In its own band either is at place
        // 0.
        store<float>(lows.at(i, 0), filter(x, odd, kLowTaps));
        store<float>(highs.at(i, 0), filter(x, !odd, kHighTaps));
    }
}

// The counterpart of filterPairs: it reads the two bands as one interleaved line and writes both
// samples of the pair to dst.
template <bool kColumns>
void joinPairs(Plane<const float> low, Plane<const float> high, Plane<float> dst, bool odd, ptrdiff_t n) {
    const Lines<kColumns, const float> lows{low}, highs{high};
    const Lines<kColumns, float> out{dst};
    for (ptrdiff_t i = 0; i < n; i++) {
        const auto x = [=](ptrdiff_t p) -> Sum { return load<float>(((p + odd) & 1 ? highs : lows).at(i, p >> 1)); };
        store<float>(out.at(i, odd), filter(x, odd, kInverseLowTaps));
        store<float>(out.at(i, !odd), filter(x, !odd, kInverseHighTaps));
    }
}

// Leaves the samples as the first step has them.
struct Untouched {
    // The ends of a row go through the pass with this rule while its middle is lifted, so they
    // reach the bands unscaled and are left to Ends97::finish.
    static constexpr auto step1 = ForwardFloat97<false>::step1;
    static float step2(float x, float, float) { return x; }
    static constexpr auto step3 = step2, lastStep = step2;
    static float finish(float x) { return x; }
};

// The ends of a few rows are treated together, since each takes the processor a while to complete.
struct FloatRows97 {
    static constexpr ptrdiff_t kTogether = 8;

    static void forward(Plane<const float> src, Plane<float> low, Plane<float> high, ImageSize size, bool odd) {
        // A single pair must leave here: innerSamples and the loads in started need two samples in
        // either half.
        if (size.width == 1) return filterPairs<false>(src, low, high, odd, size.height);
        const auto spans = innerSamples(size.width, !odd);
        for (ptrdiff_t y = 0; y < size.height; y += kTogether) {
            // The last group may be smaller: 20 rows are taken as 8, 8 and 4.
            const ptrdiff_t n = std::min(kTogether, size.height - y);
            const Plane<const float> in = src.from(y);
            const Plane<float> lows = low.from(y), highs = high.from(y);
            // This must come before the rows are lifted, since started reads back from the bands
            // what it has left there; finish follows once all n rows are through.
            Ends97<false>::start({in}, {lows}, {highs}, odd, n);
            for (ptrdiff_t i = 0; i < n; i++) {
                float *const l = lows.row(i), *const h = highs.row(i);
                // Hands the pass the first samples of both halves. Here a[k] is the high sample
                // after low sample k: with odd clear h[0] goes to a[0], but with odd set it
                // precedes l[0] and goes to a[-1].
                const auto started = [=](float *a, float *b) {
                    b[0] = load<float>(l);
                    if (!odd) b[1] = load<float>(l + 1);
                    a[-odd] = load<float>(h);
                    a[1 - odd] = load<float>(h + 1);
                };
                WTFwdRow<Untouched, ForwardFloat97<false>, Untouched>(in.row(i), l, size.width, h, size.width, odd,
                                                                      spans, started);
            }
            Ends97<false>::finish({in}, {lows}, {highs}, size.width, odd, n);
        }
    }

    static void inverse(Plane<const float> low, Plane<const float> high, Plane<float> dst, ImageSize size, bool odd) {
        if (size.width == 1) return joinPairs<false>(low, high, dst, odd, size.height);
        for (ptrdiff_t y = 0; y < size.height; y++) {
            // Unlike the forward pass, this runs one rule from end to end and has the ends of the
            // finished row corrected afterwards. The count of 1 is the number of rows.
            InvRow<InverseFloat97<false>>(low.row(y), high.row(y), dst.row(y), ptrdiff_t{2} * size.width, odd);
            Ends97<false>::correct({low.from(y)}, {high.from(y)}, {dst.from(y)}, size.width, odd, 1);
        }
    }
};

struct FloatColumns97 {
    static void forward(Plane<const float> src, Plane<float> low, Plane<float> high, ImageSize size, bool odd) {
        if (size.height == 1) return filterPairs<true>(src, low, high, odd, size.width);
        // The ends are treated over the full width, outside the strips: start before the first
        // strip, finish after the last.
        Ends97<true>::start({src}, {low}, {high}, odd, size.width);
        // Each step is given three of the five band rows that the step before it had, so within a
        // strip the steps must go downwards.
        forEachStrip(size.width, [=](ptrdiff_t x, ptrdiff_t n) {
            const auto in = rowsOf(src, x);
            const auto out = rowsOf(low, high, odd, x);
            // Here p runs over the high positions from high row 2 on, so that out(p - 4) is high
            // row 0 the first time. For a height of 4 with odd clear p is 5 and 7, and the last
            // step is given source row 8, just behind the region; with odd set p is 4 and 6 and
            // the rows stay inside. At height 2 there are no steps, and the ends are all there is.
            for (ptrdiff_t p = 5 - odd; p < ptrdiff_t{2} * size.height; p += 2)
                liftOneStep<ForwardFloat97<false>>(in(p - 1), in(p), in(p + 1), out(p), out(p - 1), out(p - 2),
                                                   out(p - 3), out(p - 4), n);
        });
        Ends97<true>::finish({src}, {low}, {high}, size.height, odd, size.width);
    }

    static void inverse(Plane<const float> low, Plane<const float> high, Plane<float> dst, ImageSize size, bool odd) {
        if (size.height == 1) return joinPairs<true>(low, high, dst, odd, size.width);
        // Columns takes a rule for each direction, but its inverse uses just the second.
        Columns<ForwardFloat97<false>, InverseFloat97<false>>::inverse(low, high, dst, size, odd);
        Ends97<true>::correct({low}, {high}, {dst}, size.height, odd, size.width);
    }
};

// The 9/7 on integers. A single pair is filtered, with taps in 1/65536 for each distance: 16-bit sums are rounded once,
// 32-bit ones at every tap.
template <class In, ptrdiff_t count>
auto filterInteger(In in, ptrdiff_t p, const int32_t (&taps)[count]) {
    using T = std::remove_const_t<std::remove_pointer_t<decltype(in(0))>>;
    // The half, 32768, is added once for the 16-bit result. Take the forward low taps with 1 at
    // the centre and at both nearest neighbours, and 0 elsewhere: exact becomes 39515 + 2 * 17489
    // + 32768 = 107261, which gives 1. The 32-bit way rounds 0.60 to 1 and 0.53 to 1, and gives 2.
    int64_t exact = int64_t{taps[0]} * load<T>(in(p)) + 32768;
    // Unsigned, so that a sum beyond 32 bits wraps instead of being undefined.
    uint32_t rounded = exact >> 16;
    // One tap serves both samples at its distance, so count taps read from p - count + 1 to p +
    // count - 1. The caller must have all of these readable, even beyond the ends of the line.
    for (ptrdiff_t i = 1; i < count; i++) {
        const int64_t product = int64_t{taps[i]} * sum(load<T>(in(p - i)), load<T>(in(p + i)));
        exact += product;
        rounded += (product + 32768) >> 16;
    }
    return sizeof(T) == 2 ? saturate<T>(exact >> 16) : static_cast<T>(rounded);
}

// As the floats' taps; a few are cut off instead of rounded.
constexpr int32_t kFixedLowTaps[] = {39515, 17489, -5126, -1105, 1753}, kFixedHighTaps[] = {73078, -38749, -3771, 5982};
// A flat region shows how these fit together. With 1 throughout the low band and 0 in the high
// one, a low position counts the even distances, 73078 - 2 * 3771 = 65536, and a high position the
// odd ones, 2 * (38750 - 5981) = 65538: both round to 1.
constexpr int32_t kFixedInverseLowTaps[] = {73078, -17489, -3771, 1105},
                  kFixedInverseHighTaps[] = {39515, 38750, -5126, -5981, 1753};

// On 32 bits the inverse wraps the sums of two neighbours but for these: around the samples at places -1 and 0 of their
// half and, in step 2 of a row that begins with a low sample, around the last ones as well.
auto exactSums(ptrdiff_t width, bool odd) {
    // For width 8 with odd clear, step 1 uses the inner rule throughout, while step 2 has the rule
    // for the ends at places -1 and 0 and again from 7 on. Step 3 then has it at place -1 alone.
    return [=](Step step) {
        const Span spans[] = {odd ? Span{-1, 1, kBehind} : kInner,
                              {-1, 1, odd ? kBehind : width - 1},
                              {-1, odd, kBehind},
                              kInner,
                              kInner};  // by Step
        return spans[step];
    };
}

// The inverse can be given its own spans, by innerSamples or exactSums; the forward direction uses
// innerSamples for both sample types.
template <class InnerForward, class InnerInverse, class InverseEnds, auto inverseSpans>
struct IntegerRow97 {
    template <class T>
    static void forward(const T *src, T *low, T *high, ptrdiff_t width, bool odd) {
        if (width == 1) {
            // A step of one sample makes every row of this plane a single sample, so that rowsOf
            // leads along the line. With odd clear the two filters read src[-4] to src[4], with
            // odd set src[-3] to src[5], though the pair itself is src[0] and src[1].
            const auto in = rowsOf(Plane<const T>{src, sizeof *src}, 0);
            store(low, filterInteger(in, odd, kFixedLowTaps));
            store(high, filterInteger(in, !odd, kFixedHighTaps));
        } else {
            // No samples are prepared beforehand as they are for floats, so the last argument has
            // nothing to load.
            WTFwdRow<ForwardFixed97<T>, InnerForward, ForwardFixed97Tail<T>>(
                src, low, width, high, width, odd, innerSamples(width, !odd), [](T *, T *) {});
        }
    }

    template <class T>
    static void inverse(const T *low, const T *high, T *dst, ptrdiff_t width, bool odd) {
        if (width == 1) {
            // The bands are read beyond the pair, too: with odd clear from low[-1] to low[2] and
            // from high[-2] to high[2].
            const auto in = rowsOf(Plane<const T>{low, sizeof *low}, Plane<const T>{high, sizeof *high}, odd, 0);
            store(dst + odd, filterInteger(in, odd, kFixedInverseLowTaps));
            store(dst + !odd, filterInteger(in, !odd, kFixedInverseHighTaps));
        } else {
            // The spans get odd where the forward direction passes !odd, since the inverse begins
            // with the other half, as in Columns.
            InvRow<InverseEnds, InnerInverse, InverseEnds>(low, high, dst, 2 * width, odd, inverseSpans(width, odd));
        }
    }
};

template <class A, class B, class C>
KroStatus checkPass(Plane<A> a, Plane<B> b, Plane<C> c, ImageSize size) {
    // The order decides which status a call with several bad arguments gets: null, then step, then
    // size. Steps below 1 are refused, which rules out planes stored bottom up.
    if (anyNull(a.start, b.start, c.start)) return kroStatusNullPointer;
    if (a.step < 1 || b.step < 1 || c.step < 1) return kroStatusBadStep;
    return size.width < 1 || size.height < 1 ? kroStatusBadSize : kroStatusOk;
}

template <class P, class T>
KroStatus forwardPass(Plane<const T> src, Plane<T> low, Plane<T> high, ImageSize bandSize, WaveletPhase phase) {
    const KroStatus status = checkPass(src, low, high, bandSize);
    // Any phase but kroWTLowFirst counts as high first; no value is refused. With a bad status the
    // bands stay untouched.
    if (status == kroStatusOk) P::forward(src, low, high, bandSize, phase != kroWTLowFirst);
    return status;
}

// Reads the phase as forwardPass does, so a region is joined with the same phase and band size it
// was split with.
template <class P, class T>
KroStatus inversePass(Plane<const T> low, Plane<const T> high, Plane<T> dst, ImageSize bandSize, WaveletPhase phase) {
    const KroStatus status = checkPass(low, high, dst, bandSize);
    if (status == kroStatusOk) P::inverse(low, high, dst, bandSize, phase != kroWTLowFirst);
    return status;
}

template <class... P>
KroStatus checkRows(int32_t width, P... rows) {
    // Null goes before a bad width, as in checkPass. The one-step functions take bare rows, so
    // there are no steps to check and no phase: the caller settles it by the rows it hands over.
    return anyNull(rows...) ? kroStatusNullPointer : width < 1 ? kroStatusBadSize : kroStatusOk;
}

#if KRO_SIMD
using ForwardRowShort97 = ForwardRowLanes97;
using InverseRowShort97 = InverseRowLanes97;
using ForwardShort97 = ForwardLanes97;
using InverseShort97 = InverseLanes97;
#else
using ForwardRowShort97 = ForwardFixed97<int16_t>;
using InverseRowShort97 = InverseFixed97<int16_t>;
using ForwardShort97 = ForwardFixed97<int16_t>;
using InverseShort97 = InverseFixed97<int16_t>;
#endif
using ForwardLong97 = ForwardFixed97<int32_t>;
using InverseLong97 = InverseFixed97<int32_t>;
using ShortRow97 = IntegerRow97<ForwardRowShort97, InverseRowShort97, InverseFixed97<int16_t>, innerSamples>;
using LongRow97 = IntegerRow97<ForwardLong97, InverseLong97, InverseFixed97Ends, exactSums>;

}  // namespace

// T is named outright because it can't be deduced from a pointer and a step in braces. The pass
// comes last, as __VA_ARGS__, since its type may hold a comma, at which the preprocessor splits
// it: the two parts of Rows<PlainRow<Forward53<int16_t>, Inverse53<int16_t>>> are joined again
// here.
#define KRO_FORWARD_PASS(name, T, ...)                                                                                \
    KroStatus KRO_CALL name(const T *pSrc, int32_t srcStep, T *pDstLow, int32_t dstLowStep, T *pDstHigh,              \
                            int32_t dstHighStep, ImageSize bandSize, WaveletPhase phase) {                            \
        return forwardPass<__VA_ARGS__, T>({pSrc, srcStep}, {pDstLow, dstLowStep}, {pDstHigh, dstHighStep}, bandSize, \
                                           phase);                                                                    \
    }
// The size stands between the sources and the destination here, while in the forward functions it
// follows all three planes.
#define KRO_INVERSE_PASS(name, T, ...)                                                                                \
    KroStatus KRO_CALL name(const T *pSrcLow, int32_t srcLowStep, const T *pSrcHigh, int32_t srcHighStep,             \
                            ImageSize bandSize, T *pDst, int32_t dstStep, WaveletPhase phase) {                       \
        return inversePass<__VA_ARGS__, T>({pSrcLow, srcLowStep}, {pSrcHigh, srcHighStep}, {pDst, dstStep}, bandSize, \
                                           phase);                                                                    \
    }

// Among the whole passes down the columns, the 9/7 is there for floats alone; on integers it has
// the one-step functions further down, with one call for each step.
KRO_FORWARD_PASS(kroiWTFwdRow_B53_JPEG2K_16s_C1R, int16_t, Rows<PlainRow<Forward53<int16_t>, Inverse53<int16_t>>>)
KRO_FORWARD_PASS(kroiWTFwdRow_B53_JPEG2K_32s_C1R, int32_t, Rows<PlainRow<Forward53<int32_t>, Inverse53<int32_t>>>)
KRO_FORWARD_PASS(kroiWTFwdRow_D97_JPEG2K_16s_C1R, int16_t, Rows<ShortRow97>)
KRO_FORWARD_PASS(kroiWTFwdRow_D97_JPEG2K_32s_C1R, int32_t, Rows<LongRow97>)
KRO_FORWARD_PASS(kroiWTFwdRow_D97_JPEG2K_32f_C1R, float, FloatRows97)
KRO_FORWARD_PASS(kroiWTFwdCol_B53_JPEG2K_16s_C1R, int16_t, Columns<Forward53<int16_t>, Inverse53<int16_t>>)
KRO_FORWARD_PASS(kroiWTFwdCol_B53_JPEG2K_32s_C1R, int32_t, Columns<Forward53<int32_t>, Inverse53<int32_t>>)
KRO_FORWARD_PASS(kroiWTFwdCol_D97_JPEG2K_32f_C1R, float, FloatColumns97)
KRO_INVERSE_PASS(kroiWTInvRow_B53_JPEG2K_16s_C1R, int16_t, Rows<PlainRow<Forward53<int16_t>, Inverse53<int16_t>>>)
KRO_INVERSE_PASS(kroiWTInvRow_B53_JPEG2K_32s_C1R, int32_t, Rows<PlainRow<Forward53<int32_t>, Inverse53<int32_t>>>)
KRO_INVERSE_PASS(kroiWTInvRow_D97_JPEG2K_16s_C1R, int16_t, Rows<ShortRow97>)
KRO_INVERSE_PASS(kroiWTInvRow_D97_JPEG2K_32s_C1R, int32_t, Rows<LongRow97>)
KRO_INVERSE_PASS(kroiWTInvRow_D97_JPEG2K_32f_C1R, float, FloatRows97)
KRO_INVERSE_PASS(kroiWTInvCol_B53_JPEG2K_16s_C1R, int16_t, Columns<Forward53<int16_t>, Inverse53<int16_t>>)
KRO_INVERSE_PASS(kroiWTInvCol_B53_JPEG2K_32s_C1R, int32_t, Columns<Forward53<int32_t>, Inverse53<int32_t>>)
KRO_INVERSE_PASS(kroiWTInvCol_D97_JPEG2K_32f_C1R, float, FloatColumns97)

#define KRO_FORWARD_STEP_53(name, T)                                                                              \
    KroStatus KRO_CALL name(const T *pSrcRow0, const T *pSrcRow1, const T *pSrcRow2, T *pLowRow,                  \
                            const T *pPrevHighRow, T *pHighRow, int32_t width) {                                  \
        const KroStatus status = checkRows(width, pSrcRow0, pSrcRow1, pSrcRow2, pLowRow, pPrevHighRow, pHighRow); \
        if (status == kroStatusOk)                                                                                \
            liftOneStep<Forward53<T>>(pSrcRow0, pSrcRow1, pSrcRow2, pHighRow, pPrevHighRow, pLowRow, width);      \
        return status;                                                                                            \
    }
#define KRO_INVERSE_STEP_53(name, T)                                                                                  \
    KroStatus KRO_CALL name(const T *pSrcLow, const T *pSrcHigh0, const T *pSrcHigh1, const T *pEvenPrev, T *pDstOdd, \
                            T *pDstEven, int32_t width) {                                                             \
        const KroStatus status = checkRows(width, pSrcLow, pSrcHigh0, pSrcHigh1, pEvenPrev, pDstOdd, pDstEven);       \
        if (status == kroStatusOk)                                                                                    \
            liftOneStep<Inverse53<T>>(pSrcHigh0, pSrcLow, pSrcHigh1, pDstEven, pEvenPrev, pDstOdd, width);            \
        return status;                                                                                                \
    }

#define KRO_FORWARD_STEP_97(name, T, Rule, kMayOverlap)                                                                \
    KroStatus KRO_CALL name(const T *pSrcRow0, const T *pSrcRow1, const T *pSrcRow2, T *pLowRow, T *pNextLowRow,       \
                            T *pHighRow, T *pMidHighRow, T *pNextHighRow, int32_t width) {                             \
        const KroStatus status =                                                                                       \
            checkRows(width, pSrcRow0, pSrcRow1, pSrcRow2, pLowRow, pNextLowRow, pHighRow, pMidHighRow, pNextHighRow); \
        if (status == kroStatusOk)                                                                                     \
            liftOneStep<Rule, kMayOverlap>(pSrcRow0, pSrcRow1, pSrcRow2, pNextHighRow, pNextLowRow, pMidHighRow,       \
                                           pLowRow, pHighRow, width);                                                  \
        return status;                                                                                                 \
    }
#define KRO_INVERSE_STEP_97(name, T, Rule, kMayOverlap)                                                                \
    KroStatus KRO_CALL name(const T *pSrcLow, const T *pSrcHigh0, const T *pSrcHigh1, const T *pEvenPrev,              \
                            T *pOddPending, T *pEvenPending, T *pOddNext, T *pEvenNext, int32_t width) {               \
        const KroStatus status = checkRows(width, pSrcLow, pSrcHigh0, pSrcHigh1, pEvenPrev, pOddPending, pEvenPending, \
                                           pOddNext, pEvenNext);                                                       \
        if (status == kroStatusOk)                                                                                     \
            liftOneStep<Rule, kMayOverlap>(pSrcHigh0, pSrcLow, pSrcHigh1, pEvenNext, pOddNext, pEvenPending,           \
                                           pOddPending, pEvenPrev, width);                                             \
        return status;                                                                                                 \
    }

KRO_FORWARD_STEP_53(kroiWTFwdColLift_B53_JPEG2K_16s_C1, int16_t)
KRO_FORWARD_STEP_53(kroiWTFwdColLift_B53_JPEG2K_32s_C1, int32_t)
KRO_INVERSE_STEP_53(kroiWTInvColLift_B53_JPEG2K_16s_C1, int16_t)
KRO_INVERSE_STEP_53(kroiWTInvColLift_B53_JPEG2K_32s_C1, int32_t)
KRO_FORWARD_STEP_97(kroiWTFwdColLift_D97_JPEG2K_16s_C1, int16_t, ForwardShort97, false)
KRO_FORWARD_STEP_97(kroiWTFwdColLift_D97_JPEG2K_32s_C1, int32_t, ForwardLong97, true)
KRO_FORWARD_STEP_97(kroiWTFwdColLift_D97_JPEG2K_32f_C1, float, ForwardFloat97<true>, true)
KRO_INVERSE_STEP_97(kroiWTInvColLift_D97_JPEG2K_16s_C1, int16_t, InverseShort97, false)
KRO_INVERSE_STEP_97(kroiWTInvColLift_D97_JPEG2K_32s_C1, int32_t, InverseLong97, true)
KRO_INVERSE_STEP_97(kroiWTInvColLift_D97_JPEG2K_32f_C1, float, InverseFloat97<true>, true)

}  // namespace kro::KRO_VARIANT

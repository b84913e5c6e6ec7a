// Wavelets along the rows or down the columns of a region, and down the columns one step at a time.
#include "jpeg2000/lifting_rules.h"

namespace kro::KRO_VARIANT {

using namespace jpeg2000;

namespace {

// A pass splits a region into a low and a high band or joins the two; `odd` when the region starts with a high sample.

template <class Forward, class Inverse>
struct Columns {
    template <class T>
    static void forward(Plane<const T> src, Plane<T> low, Plane<T> high, ImageSize size, bool odd) {
        for (ptrdiff_t x = 0; x < size.width; x += kStrip)
            liftColumns<Forward, T>([=](ptrdiff_t p) { return src.row(p) + x; },
                                    [=](ptrdiff_t p) { return ((p + odd) & 1 ? high : low).row(p >> 1) + x; },
                                    ptrdiff_t{2} * size.height, odd, std::min(kStrip, size.width - x));
    }

    template <class T>
    static void inverse(Plane<const T> low, Plane<const T> high, Plane<T> dst, ImageSize size, bool odd) {
        for (ptrdiff_t x = 0; x < size.width; x += kStrip)
            liftColumns<Inverse, T>([=](ptrdiff_t p) { return ((p + odd) & 1 ? high : low).row(p >> 1) + x; },
                                    [=](ptrdiff_t p) { return dst.row(p) + x; }, ptrdiff_t{2} * size.height, !odd,
                                    std::min(kStrip, size.width - x));
    }
};

template <class R>
struct Rows {
    template <class T>
    static void forward(Plane<const T> src, Plane<T> low, Plane<T> high, ImageSize size, bool odd) {
        for (ptrdiff_t y = 0; y < size.height; y++) R::forward(src.row(y), low.row(y), high.row(y), size.width, odd);
    }

    template <class T>
    static void inverse(Plane<const T> low, Plane<const T> high, Plane<T> dst, ImageSize size, bool odd) {
        for (ptrdiff_t y = 0; y < size.height; y++) R::inverse(low.row(y), high.row(y), dst.row(y), size.width, odd);
    }
};

// A row by rules that hold from end to end.
template <class Forward, class Inverse>
struct PlainRow {
    template <class T>
    static void forward(const T *src, T *low, T *high, ptrdiff_t width, bool odd) {
        forwardRow<Forward>(src, low, width, high, width, odd);
    }
    template <class T>
    static void inverse(const T *low, const T *high, T *dst, ptrdiff_t width, bool odd) {
        inverseRow<Inverse>(low, high, dst, 2 * width, odd);
    }
};

// The sum around x, with taps in 1/65536 for each distance. 16-bit sums are rounded once, 32-bit ones at every tap.
template <class T, ptrdiff_t count>
T filter(const T *x, const int32_t (&taps)[count]) {
    int64_t exact = int64_t{taps[0]} * load<T>(x) + 32768;
    uint32_t rounded = exact >> 16;
    for (ptrdiff_t i = 1; i < count; i++) {
        const int64_t product = int64_t{taps[i]} * sum(load<T>(x - i), load<T>(x + i));
        exact += product;
        rounded += (product + 32768) >> 16;
    }
    return sizeof(T) == 2 ? saturate<T>(exact >> 16) : static_cast<T>(rounded);
}

constexpr int32_t kLowTaps[] = {39515, 17489, -5126, -1105, 1753}, kHighTaps[] = {73078, -38749, -3771, 5982};
constexpr int32_t kEvenTaps[] = {73078, -17489, -3771, 1105}, kOddTaps[] = {39515, 38750, -5126, -5981, 1753};

// A row of the 9/7 on integers. A single pair is filtered; longer rows follow the inner rules except near their ends.
template <class InnerForward, class InnerInverse>
struct IntegerRow97 {
    template <class T>
    static void forward(const T *src, T *low, T *high, ptrdiff_t width, bool odd) {
        if (width == 1) {
            store(low, filter(src + odd, kLowTaps));
            store(high, filter(src + !odd, kHighTaps));
        } else {
            forwardRow<ForwardFixed97<T>, InnerForward, ForwardFixed97Tail<T>>(src, low, width, high, width, odd,
                                                                               {!odd, width - 2 + !odd});
        }
    }

    template <class T>
    static void inverse(const T *low, const T *high, T *dst, ptrdiff_t width, bool odd) {
        if (width == 1) {
            T joined[10], *const x = joined + 4;
            for (ptrdiff_t p = -3 - odd; p <= 5 - odd; p++) x[p] = load<T>(((p + odd) & 1 ? high : low) + (p >> 1));
            store(dst + odd, filter(x + odd, kEvenTaps));
            store(dst + !odd, filter(x + !odd, kOddTaps));
        } else {
            inverseRow<InverseFixed97<T>, InnerInverse, InverseFixed97<T>>(low, high, dst, 2 * width, odd,
                                                                           {odd, width - 2 + odd});
        }
    }
};

template <class A, class B, class C>
KroStatus checkPass(Plane<A> a, Plane<B> b, Plane<C> c, ImageSize size) {
    if (anyNull(a.start, b.start, c.start)) return kroStatusNullPointer;
    if (a.step < 1 || b.step < 1 || c.step < 1) return kroStatusBadStep;
    return size.width < 1 || size.height < 1 ? kroStatusBadSize : kroStatusOk;
}

template <class P, class T>
KroStatus forwardPass(Plane<const T> src, Plane<T> low, Plane<T> high, ImageSize bandSize, WaveletPhase phase) {
    const KroStatus status = checkPass(src, low, high, bandSize);
    if (status == kroStatusOk) P::forward(src, low, high, bandSize, phase != kroWTLowFirst);
    return status;
}

template <class P, class T>
KroStatus inversePass(Plane<const T> low, Plane<const T> high, Plane<T> dst, ImageSize bandSize, WaveletPhase phase) {
    const KroStatus status = checkPass(low, high, dst, bandSize);
    if (status == kroStatusOk) P::inverse(low, high, dst, bandSize, phase != kroWTLowFirst);
    return status;
}

template <class... P>
KroStatus checkRows(int32_t width, P... rows) {
    return anyNull(rows...) ? kroStatusNullPointer : width < 1 ? kroStatusBadSize : kroStatusOk;
}

#if KRO_SIMD
using ShortRow97 = IntegerRow97<ForwardRowLanes97, InverseRowLanes97>;
using ForwardShort97 = ForwardLanes97;
using InverseShort97 = InverseLanes97;
#else
using ShortRow97 = IntegerRow97<ForwardFixed97<int16_t>, InverseFixed97<int16_t>>;
using ForwardShort97 = ForwardFixed97<int16_t>;
using InverseShort97 = InverseFixed97<int16_t>;
#endif
using ForwardLong97 = ForwardFixed97<int32_t>;
using InverseLong97 = InverseFixed97<int32_t>;

}  // namespace

#define KRO_PASS(name, T, ...)                                                                                        \
    KroStatus KRO_CALL kroiWTFwd##name##_C1R(const T *pSrc, int32_t srcStep, T *pDstLow, int32_t dstLowStep,          \
                                             T *pDstHigh, int32_t dstHighStep, ImageSize bandSize,                    \
                                             WaveletPhase phase) {                                                    \
        return forwardPass<__VA_ARGS__, T>({pSrc, srcStep}, {pDstLow, dstLowStep}, {pDstHigh, dstHighStep}, bandSize, \
                                           phase);                                                                    \
    }                                                                                                                 \
    KroStatus KRO_CALL kroiWTInv##name##_C1R(const T *pSrcLow, int32_t srcLowStep, const T *pSrcHigh,                 \
                                             int32_t srcHighStep, ImageSize bandSize, T *pDst, int32_t dstStep,       \
                                             WaveletPhase phase) {                                                    \
        return inversePass<__VA_ARGS__, T>({pSrcLow, srcLowStep}, {pSrcHigh, srcHighStep}, {pDst, dstStep}, bandSize, \
                                           phase);                                                                    \
    }

KRO_PASS(Row_B53_JPEG2K_16s, int16_t, Rows<PlainRow<Forward53<int16_t>, Inverse53<int16_t>>>)
KRO_PASS(Row_B53_JPEG2K_32s, int32_t, Rows<PlainRow<Forward53<int32_t>, Inverse53<int32_t>>>)
KRO_PASS(Row_D97_JPEG2K_16s, int16_t, Rows<ShortRow97>)
KRO_PASS(Row_D97_JPEG2K_32s, int32_t, Rows<IntegerRow97<ForwardLong97, InverseLong97>>)
KRO_PASS(Row_D97_JPEG2K_32f, float, Rows<PlainRow<ForwardFloat97<false>, InverseFloat97<false>>>)
KRO_PASS(Col_B53_JPEG2K_16s, int16_t, Columns<Forward53<int16_t>, Inverse53<int16_t>>)
KRO_PASS(Col_B53_JPEG2K_32s, int32_t, Columns<Forward53<int32_t>, Inverse53<int32_t>>)
KRO_PASS(Col_D97_JPEG2K_32f, float, Columns<ForwardFloat97<false>, InverseFloat97<false>>)

#define KRO_COLUMN_STEP_53(name, T)                                                                                  \
    KroStatus KRO_CALL kroiWTFwdColLift_##name##_C1(const T *pSrcRow0, const T *pSrcRow1, const T *pSrcRow2,         \
                                                    T *pLowRow, const T *pPrevHighRow, T *pHighRow, int32_t width) { \
        const KroStatus status = checkRows(width, pSrcRow0, pSrcRow1, pSrcRow2, pLowRow, pPrevHighRow, pHighRow);    \
        if (status == kroStatusOk)                                                                                   \
            liftRows<Forward53<T>>(pSrcRow0, pSrcRow1, pSrcRow2, pHighRow, pPrevHighRow, pLowRow, width);            \
        return status;                                                                                               \
    }                                                                                                                \
    KroStatus KRO_CALL kroiWTInvColLift_##name##_C1(const T *pSrcLow, const T *pSrcHigh0, const T *pSrcHigh1,        \
                                                    const T *pEvenPrev, T *pDstOdd, T *pDstEven, int32_t width) {    \
        const KroStatus status = checkRows(width, pSrcLow, pSrcHigh0, pSrcHigh1, pEvenPrev, pDstOdd, pDstEven);      \
        if (status == kroStatusOk)                                                                                   \
            liftRows<Inverse53<T>>(pSrcHigh0, pSrcLow, pSrcHigh1, pDstEven, pEvenPrev, pDstOdd, width);              \
        return status;                                                                                               \
    }

#define KRO_COLUMN_STEP_97(name, T, Forward, Inverse)                                                                  \
    KroStatus KRO_CALL kroiWTFwdColLift_##name##_C1(const T *pSrcRow0, const T *pSrcRow1, const T *pSrcRow2,           \
                                                    T *pLowRow, T *pNextLowRow, T *pHighRow, T *pMidHighRow,           \
                                                    T *pNextHighRow, int32_t width) {                                  \
        const KroStatus status =                                                                                       \
            checkRows(width, pSrcRow0, pSrcRow1, pSrcRow2, pLowRow, pNextLowRow, pHighRow, pMidHighRow, pNextHighRow); \
        if (status == kroStatusOk)                                                                                     \
            liftRows<Forward>(pSrcRow0, pSrcRow1, pSrcRow2, pNextHighRow, pNextLowRow, pMidHighRow, pLowRow, pHighRow, \
                              width);                                                                                  \
        return status;                                                                                                 \
    }                                                                                                                  \
    KroStatus KRO_CALL kroiWTInvColLift_##name##_C1(const T *pSrcLow, const T *pSrcHigh0, const T *pSrcHigh1,          \
                                                    const T *pEvenPrev, T *pOddPending, T *pEvenPending, T *pOddNext,  \
                                                    T *pEvenNext, int32_t width) {                                     \
        const KroStatus status = checkRows(width, pSrcLow, pSrcHigh0, pSrcHigh1, pEvenPrev, pOddPending, pEvenPending, \
                                           pOddNext, pEvenNext);                                                       \
        if (status == kroStatusOk)                                                                                     \
            liftRows<Inverse>(pSrcHigh0, pSrcLow, pSrcHigh1, pEvenNext, pOddNext, pEvenPending, pOddPending,           \
                              pEvenPrev, width);                                                                       \
        return status;                                                                                                 \
    }

KRO_COLUMN_STEP_53(B53_JPEG2K_16s, int16_t)
KRO_COLUMN_STEP_53(B53_JPEG2K_32s, int32_t)
KRO_COLUMN_STEP_97(D97_JPEG2K_16s, int16_t, ForwardShort97, InverseShort97)
KRO_COLUMN_STEP_97(D97_JPEG2K_32s, int32_t, ForwardLong97, InverseLong97)
KRO_COLUMN_STEP_97(D97_JPEG2K_32f, float, ForwardFloat97<true>, InverseFloat97<true>)

}  // namespace kro::KRO_VARIANT

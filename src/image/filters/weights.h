// The weights of filters that are taken apart into a column and a row, each as a function of the samples under them,
// the taps: tap(0) is the left or upper one. Rows, columns and all sample types share them. A tap without weight isn't
// read.
#pragma once

#include "image/filters/sums.h"

namespace kro::KRO_VARIANT::filters {

// Where a sum of floats stands in its row, which decides the order of its additions and so its last bit. The orders are
// those of a row that is made in steps: of eight samples while so many are left, then of four, then one by one. Columns
// add up like single samples.
template <class Layout = C1>
struct Place {
    static constexpr int pixelStride = Layout::pixelStride;
    static constexpr bool keepsFourth = Layout::channels < Layout::pixelStride;

    ptrdiff_t index = 0, length = 0;

    bool inEight() const { return index < length / 8 * 8; }
    bool inFour() const { return !inEight() && index < length / 4 * 4; }
    bool inFirstHalf() const { return inEight() && index % 8 < 4; }
};

// The orders by samples in a pixel and by place. Terms add up from left to right, those in brackets first.
//
//                   first half      second half     four            single
//     sum3      1   a b c           a b c           a b c           a b c
//               3   a b c           a b c           a b c           a b c
//               4   a (b c)         a b c           a c b           a b c
//     sum121    1   a 2b c          a 2b c          a 2b c          a c 2b
//               3   a 2b c          a 2b c          a 2b c          a c 2b
//               4   (a b) (b c)     (a b) (b c)     (a b) (b c)     (a b) (b c)
//     sum5      1   (a e) (b c) d   (a e) (b c) d   (a e) (b c) d   a b c d e
//               3   a c b d e       a b c d e       a c b e d       a c b e d, behind a four a b c e d
//               4   a b c d e       a b c d e       a b c d e       a b c d e
//     lessSum3  1   s -a -b -c      s -a -b -c      s -a -b -c      s -a -b -c
//               3   s -(a b) -c     s -a -b -c      s -(a b c)      s -a -b -c
//               4   s -(a (b c))    s -(a b c)      s -(a b c)      s -(a b c)
//             AC4   s -a -(b c)     s -(a b) -c     s -(a b c)      s -(a b) -c
constexpr auto sum3 = [](auto tap, auto place) {
    const auto a = tap(0), b = tap(1), c = tap(2);
    if (place.pixelStride == 4 && place.inFirstHalf()) return a + (b + c);
    if (place.pixelStride == 4 && place.inFour()) return (a + c) + b;
    return (a + b) + c;
};

constexpr auto sum121 = [](auto tap, auto place) {
    const auto a = tap(0), b = tap(1), c = tap(2);
    if (place.pixelStride == 4) return (a + b) + (b + c);
    if (place.inEight() || place.inFour()) return (a + 2 * b) + c;
    return (a + c) + 2 * b;
};

constexpr auto sum5 = [](auto tap, auto place) {
    const auto a = tap(0), b = tap(1), c = tap(2), d = tap(3), e = tap(4);
    if (place.pixelStride == 1 && (place.inEight() || place.inFour())) return ((a + e) + (b + c)) + d;
    if (place.pixelStride == 3) {
        if (place.inFirstHalf()) return (((a + c) + b) + d) + e;
        if (!place.inEight()) {
            const bool afterFour = place.length % 8 > 4 && !place.inFour();
            return ((afterFour ? (a + b) + c : (a + c) + b) + e) + d;
        }
    }
    return (((a + b) + c) + d) + e;
};

// start - sum3
constexpr auto lessSum3 = [](auto start, auto tap, auto place) {
    const auto a = tap(0), b = tap(1), c = tap(2);
    if (place.pixelStride > 1 && place.inFour()) return start - ((a + b) + c);
    if (place.pixelStride == 3 && place.inFirstHalf()) return (start - (a + b)) - c;
    if (place.pixelStride == 4 && place.keepsFourth)
        return place.inFirstHalf() ? (start - a) - (b + c) : (start - (a + b)) - c;
    if (place.pixelStride == 4) return place.inFirstHalf() ? start - (a + (b + c)) : start - ((a + b) + c);
    return ((start - a) - b) - c;
};

// The other weights have one order. A rise is the last taps less the first, a fall the reverse.
constexpr auto scharrSmooth3 = [](auto tap, auto) { return 3 * (tap(0) + tap(2)) + 10 * tap(1); };
constexpr auto rise3 = [](auto tap, auto) { return tap(2) - tap(0); };
constexpr auto fall3 = [](auto tap, auto) { return tap(0) - tap(2); };
constexpr auto secondDiff3 = [](auto tap, auto) { return (tap(0) + tap(2)) - 2 * tap(1); };

constexpr auto binomial5 = [](auto tap, auto) { return (6 * tap(2) + 4 * (tap(1) + tap(3))) + (tap(0) + tap(4)); };
constexpr auto rise5 = [](auto tap, auto) { return 2 * (tap(3) - tap(1)) + (tap(4) - tap(0)); };
constexpr auto fall5 = [](auto tap, auto) { return 2 * (tap(1) - tap(3)) + (tap(0) - tap(4)); };
constexpr auto secondDiff5 = [](auto tap, auto) { return (tap(0) + tap(4)) - 2 * tap(2); };

}  // namespace kro::KRO_VARIANT::filters

// Orders in which the terms of a sum are added. Each variant keeps its own, and floats show it in their last bits.
// term(k) is term k of the sum.
#pragma once

#include "core/arithmetic.h"

namespace kro::KRO_VARIANT::resize {

// Terms from .. to - 1, added to `sum` one after the other.
template <class V, class Term>
V addInTurn(V sum, int from, int to, Term term) {
    for (int k = from; k < to; k++) sum = sum + term(k);
    return sum;
}

// The same from the last one down.
template <class V, class Term>
V addBackwards(V sum, int from, int to, Term term) {
    for (int k = to; k-- > from;) sum = sum + term(k);
    return sum;
}

// Two halves, each of them added up like this: for a power of two.
template <class V, class Term>
V addInHalves(int from, int count, Term term) {
    if (count == 1) return term(from);
    return addInHalves<V>(from, count / 2, term) + addInHalves<V>(from + count / 2, count / 2, term);
}

// The terms before `end`, dealt out to so many sums.
template <class V, int lanes>
struct LaneSums {
    V sum[lanes] = {};

    template <class Term>
    LaneSums(int end, Term term) {
        for (int k = 0; k < end; k++) sum[k % lanes] = sum[k % lanes] + term(k);
    }
    V operator()(int lane) const { return sum[lane]; }
};

// Whole blocks of terms are dealt out to lanes, whose upper half is added to the lower one until one is left; the other
// terms follow in turn.
template <class V, int lanes, int block, class Term>
V addInLanes(int count, Term term) {
    const int whole = count / block * block;
    LaneSums<V, lanes> lane(whole, term);
    for (int half = lanes / 2; half > 0; half /= 2)
        for (int i = 0; i < half; i++) lane.sum[i] = lane.sum[i] + lane.sum[i + half];
    return addInTurn(lane.sum[0], whole, count, term);
}

// The taps of a column inside the image, with one channel: consecutive samples, loaded in registers that are then added
// up across. There is an odd number of them, 3 or more. p(k) is the product of tap k; f(k, v) adds it to v, in one step
// where the variant fuses.

// Registers of four floats. Single-precision samples have a form of their own for seventeen taps.
template <class Product, class Add>
float addTapsInFours(int taps, bool singles, Product p, Add f) {
    if (taps == 3) return (p(0) + p(1)) + p(2);
    if (taps == 5) return f(4, (p(0) + p(1)) + (p(2) + p(3)));
    if (taps == 9) return f(8, f(0, p(4)) + f(1, p(5))) + (f(2, p(6)) + f(3, p(7)));
    if (taps == 11) return (f(8, f(0, p(4))) + f(9, f(1, p(5)))) + (f(10, f(2, p(6))) + f(3, p(7)));
    if (taps < 17 || (taps == 17 && singles)) {
        const auto pair = [&](int k) { return k + 4 < taps ? f(k, p(k + 4)) : p(k); };
        const auto lane = [&](int k) {
            if (k + 8 >= taps) return pair(k);
            if (k + 16 >= taps) return pair(k) + pair(k + 8);
            return pair(k) + (kFused ? f(k + 8, f(k + 12, p(k + 16))) : pair(k + 8) + p(k + 16));
        };
        return (lane(0) + lane(2)) + (lane(1) + lane(3));
    }
    float first[4];
    for (int k = 0; k < 4; k++) first[k] = f(k, p(k + 8));
    for (int k = 17; k < taps; k++) first[(k - 17) % 2] += p(k);
    const auto lane = [&](int k) { return first[k] + f(k + 4, p(k + 12)); };
    return ((lane(0) + lane(2)) + (lane(1) + lane(3))) + p(16);
}

// Registers of two doubles.
template <class Product, class Add>
double addTapsInPairs(int taps, Product p, Add f) {
    if (taps == 3) return f(2, p(0) + p(1));
    if (taps == 5) return f(4, f(0, p(2)) + f(1, p(3)));
    if (taps == 7) return f(6, f(4, f(0, p(2))) + f(5, f(1, p(3))));
    if (taps == 9) {
        const double even = kFused ? f(0, f(2, p(8))) : p(8) + (p(0) + p(2));
        return (f(4, p(6)) + even) + (f(5, p(7)) + f(1, p(3)));
    }
    double even = f(0, p(4)), odd = f(1, p(5));
    for (int k = 9; k < taps; k += 2) {
        even += p(k);
        odd += p(k + 1);
    }
    return ((f(2, p(6)) + even) + (f(3, p(7)) + odd)) + p(8);
}

}  // namespace kro::KRO_VARIANT::resize

/*
 * Checks the JPEG 2000 wavelet functions, 5/3 and 9/7, in each variant against a slow model that
 * works out one sample at a time. A checker fills lines with random samples, hands them to a pass,
 * a column step or a tile function, runs Wavelet over its own copy and compares the two. Wavelet
 * overwrites its line with the results, so the source has to be stored away before it runs.
 * Rounding depends on where a sample is, so the caller names the place that the model has to
 * follow. Other tests compare with fixed numbers, bit by bit for floats, or look at buffer sizes
 * and statuses.
 */
#include <algorithm>
#include <array>
#include <cmath>

#include "testing.h"

namespace {

// A plain model of the lifting steps, one sample at a time, in numbers that hold every intermediate value.

int64_t floorShift(int64_t v, int bits) { return v >> bits; }
// Halves go up whatever the sign, as the shift rounds down: with one bit, 3 gives (3 + 1) >> 1 = 2
// and -3 gives (-3 + 1) >> 1 = -1. So x - rounded(-v) and x + rounded(v) differ at a half, and the
// formulas below can't be rewritten from one form to the other.
int64_t rounded(int64_t v, int bits) { return floorShift(v + (int64_t{1} << (bits - 1)), bits); }
int64_t clamp16(int64_t v) { return std::clamp<int64_t>(v, -32768, 32767); }
int64_t clamp32(int64_t v) { return std::clamp<int64_t>(v, INT32_MIN, INT32_MAX); }

// The order counts, since lift() picks the formulas of sse2() and ssse3() by `place >= kRow`.
enum Place { kEnd, kTail, kRow, kColumn, kTile };  // where a sample is: each has a rounding of its own

// Samples are doubles so that one kind of line serves floats and integers. A 32-bit integer, and
// the sum of two, is exact in a double.
struct Wavelet {
    bool is97, forward;
    int bits, variant;  // of a sample, 0 for float

    // The fifth step forward only scales the high samples. The inverse needs no such step, because
    // its first two steps scale the sample while they lift it.
    int steps() const { return is97 ? (forward ? 5 : 4) : 2; }

    int64_t wrap(int64_t v) const { return bits == 16 ? int16_t(v) : int32_t(v); }
    // Only 16-bit samples saturate: 40000 becomes 32767 here, but -25536 in wrap().
    int64_t fit(int64_t v) const { return bits == 16 ? clamp16(v) : wrap(v); }

    // Picks the arithmetic for one sample x with neighbours l and r, which belong to the other
    // band. The 5/3 steps are the same in all places and variants. For 9/7, floats and 32-bit
    // tiles use real numbers; 16-bit samples inside a row or in a column depend on the variant, 1
    // or above; what is left, the ends of rows included, goes to fixed().
    double lift(int step, double x, double l, double r, Place place) const {
        if (!is97) return lift53(step == (forward ? 1 : 2), x, l, r);
        if (bits == 0) return lift97(step, x, l + r);
        if (place == kTile) return bits == 16 ? tile16(step, x, l, r) : lift97(step, x, l + r);
        if (bits == 16 && variant > 0 && place >= kRow)
            return variant == 1 ? sse2(step, x, l, r, place) : ssse3(step, x, l, r, place);
        return fixed(step, x, bits == 16 ? l + r : wrap(l + r), place);
    }

    // Forward takes half the neighbours from a high sample and then adds a quarter to a low one;
    // the inverse does the opposite with the same shifted sum, so nothing is lost to rounding. For
    // x = 10, l = 3 and r = 4 a high sample becomes 10 - (7 >> 1) = 7, and 7 + 3 is 10 again.
    int64_t lift53(bool high, int64_t x, int64_t l, int64_t r) const {
        int64_t sum = high ? l + r : l + r + 2;
        // A 16-bit sum keeps its carry: 32767 + 32767 = 65534 shifts to 32767, where a wrapped sum
        // of -2 would shift to -1. A 32-bit sum loses the carry before the shift.
        if (bits == 32) sum = wrap(sum);
        return wrap(high == forward ? x - floorShift(sum, high ? 1 : 2) : x + floorShift(sum, high ? 1 : 2));
    }

    static constexpr double kAlpha = -1.586134342, kBeta = -0.052980118, kGamma = 0.882911075, kDelta = 0.443506852,
                            kK = 1.230174105;
    // Undoing the steps in turn would first divide the high samples by kK and multiply the low
    // ones by it. Here this is folded into the first two inverse steps: the first reads high
    // samples that are still scaled, hence kDelta / kK, and the second divides its own sample
    // only.
    double lift97(int step, double x, double s) const {
        const double forwards[] = {x + kAlpha * s, x + kBeta * s, x + kGamma * s, (x + kDelta * s) / kK, x * kK};
        const double backwards[] = {x * kK - kDelta / kK * s, x / kK - kGamma * s, x - kBeta * s, x - kAlpha * s};
        return (forward ? forwards : backwards)[step - 1];
    }

    // The factors are those of lift97() times 2^16, such as 53274 for 1 / kK, with the product in
    // 64 bits and one rounding at the end. Results of 16 bits saturate and those of 32 bits wrap.
    int64_t fixed(int step, int64_t x, int64_t s, Place place) const {
        // After the inner samples of a row, the low one is lifted, rounded and fitted before it is
        // scaled, so it is rounded twice. Elsewhere one rounding covers both, as in the fourth
        // entry below.
        if (forward && step == 4 && place == kTail) return fit(rounded(53274 * fit(x + rounded(29066 * s, 16)), 16));
        const int64_t forwards[] = {x + rounded(-103949 * s, 16), x + rounded(-3472 * s, 16),
                                    x + rounded(57862 * s, 16), rounded(53274 * x + 23627 * s, 16),
                                    rounded(80621 * x, 16)};
        // The last two steps subtract a product with a negative factor, which settles the halves:
        // for s = 2048 the third adds 108 for 108.5, where sse2() and ssse3() add 109.
        const int64_t backwards[] = {rounded(80621 * x - 23627 * s, 16), rounded(53274 * x - 57862 * s, 16),
                                     x - rounded(-3472 * s, 16), x - rounded(-103949 * s, 16)};
        return fit((forward ? forwards : backwards)[step - 1]);
    }

    // Follows 16-bit multiplications that keep the upper half. A factor beyond 16 bits is divided
    // by 2 or 4 and the sample multiplied by as much, so the sample saturates early: 4 * s is cut
    // off once s passes 8191.
    int64_t sse2(int step, int64_t x, int64_t l, int64_t r, Place place) const {
        const auto r16 = [](int64_t c, int64_t v) { return rounded(c * clamp16(v), 16); };
        const int64_t s = l + r;
        // Inside a row this step works in 32 bits and so escapes that early limit: s = 10000 takes
        // 15861 from x here, but only 12993 in a column, where 4 * s stops at 32767. The sum
        // saturates after each addition, so the additions can't be merged or reordered.
        if (forward && step == 1 && place == kRow)
            return clamp32(clamp32(clamp32(-103949 * s) + 32768) + 65536 * x) >> 16;
        const int64_t forwards[] = {x + r16(-25987, 4 * s), x + r16(-3472, s), x + r16(28931, 2 * s),
                                    r16(23627, s) + r16(26637, 2 * x), r16(20155, 4 * x)};
        const int64_t backwards[] = {r16(20155, 4 * x) - r16(23627, s), r16(26637, 2 * x) - r16(28931, 2 * clamp16(s)),
                                     x + r16(3472, s), x + r16(25987, 4 * clamp16(s))};
        return clamp16((forward ? forwards : backwards)[step - 1]);
    }

    // The factors have 15 bits after the point here, so a doubled sum saturates only once s passes
    // 16383, not at half of that as the fourfold one in sse2(). The same samples can thus give
    // other results in variant 1 than in those above it.
    int64_t ssse3(int step, int64_t x, int64_t l, int64_t r, Place place) const {
        const auto r15 = [](int64_t c, int64_t v) { return rounded(c * clamp16(v), 15); };
        // Only a quarter is added before this shift by 16 bits, so fractions below 0.75 are
        // dropped: s = 2 gives (47254 + 16384) >> 16 = 0, although 0.72 is nearer to 1.
        const int64_t s = l + r, deltaByK = floorShift(23627 * clamp16(s) + 16384, 16);
        const int64_t forwards[] = {x + r15(-25987, 2 * s), x + r15(-1736, s), x + r15(28931, s),
                                    deltaByK + r15(26637, x), r15(20155, 2 * x)};
        // The first step differs between rows and columns: for s = 2 a row subtracts r15(11813, 2)
        // = 1 and a column subtracts deltaByK = 0.
        const int64_t backwards[] = {r15(20155, 2 * x) - (place == kRow ? r15(11813, s) : deltaByK),
                                     r15(26637, x) - r15(28931, s), x + r15(1736, s), x + r15(25987, 2 * clamp16(s))};
        return clamp16((forward ? forwards : backwards)[step - 1]);
    }

    // Tiles have factors with 14 bits after the point and never saturate: the products are taken
    // in full and the result wraps. The fourth step forward wraps once more between lifting and
    // scaling.
    int64_t tile16(int step, int64_t x, int64_t l, int64_t r) const {
        const auto r14 = [](int64_t c, int64_t v) { return rounded(c * v, 14); };
        const int64_t forwards[] = {x + r14(-25987, l + r), x + r14(-868, l + r), x + r14(14466, l + r),
                                    r14(13318, wrap(x + r14(7266, l + r))), r14(20155, x)};
        // The first step scales and rounds each neighbour on its own before they are added. With l
        // = r = 2 both stay 2, and r14(7266, 4) = 2 is subtracted, where a single product, 4 *
        // 0.3605 = 1.44, would give 1.
        const int64_t backwards[] = {r14(20155, x) - r14(7266, r14(13318, l) + r14(13318, r)),
                                     r14(13318, x) - r14(14466, l + r), x - r14(-868, l + r), x - r14(-25987, l + r)};
        return wrap((forward ? forwards : backwards)[step - 1]);
    }

    // Lifts samples 0 .. n - 1 of a line that has kBorder samples more on either side; `odd` if it starts with a high
    // one.
    static constexpr int kBorder = 8;
    // Works in place, which is sound since a step changes one band and reads only the other. The
    // borders must be filled before the call, and what is left in them afterwards has no meaning.
    void run(std::vector<double> &line, bool odd, Place place) const {
        const int n = line.size() - 2 * kBorder, pairs = n / 2, lifting = is97 ? 4 : 2;
        // The first of the pairs - 2 inner samples of its band that the row passes compute alike, for each step.
        constexpr int kInner[2][2][5] = {{{2, 1, 1, 0}, {2, 2, 1, 1}}, {{2, 2, 1, 1, 0}, {2, 1, 1, 0, 0}}};
        double *const x = line.data() + kBorder;
        for (int step = 1; step <= steps(); step++) {
            // Each lifting step needs one neighbour more on both sides than the one after it. For
            // 9/7 the first therefore covers -3 to n + 2 and reads up to one sample beyond, the
            // fourth only 0 to n - 1. Scaling, the fifth, reaches no further.
            const int reach = std::max(lifting - step, 0);
            for (int p = -reach; p < n + reach; p++) {
                // Odd steps change the high band forward and the low band in the inverse; even
                // steps change the other one. `p + odd` is odd for high samples, for negative p as
                // well.
                const bool high = (p + odd) & 1, takesStep = (high == forward) == (step % 2 == 1);
                if (!takesStep) continue;
                // Counts within the band from the first inner sample. Forward with 5 pairs, low
                // first, the first step has kInner 2: the high samples 5, 7 and 9 count as kRow,
                // those up to 3 as kEnd and 11 as kTail. Columns and tiles keep their place
                // throughout.
                const int inner = (p >> 1) - kInner[forward][odd][step - 1];
                const bool inside = inner >= 0 && inner < pairs - 2;
                x[p] = lift(step, x[p], x[p - 1], x[p + 1], place != kRow || inside ? place : inner < 0 ? kEnd : kTail);
            }
        }
    }
};

constexpr int kBorder = Wavelet::kBorder;

// Samples `from` to `to` of `count` lines, which are rows or columns.
template <class T>
class Lines {
  public:
    // Two spare samples part a line from the next one, and the storage ends with the last sample
    // of the last line. With 9 rows of samples -4 to 6, `across` is 13 and the size is 10 + 8 * 13
    // + 1 = 115.
    Lines(bool columns, int count, int from, int to, size_t offset)
        : along(columns ? count + 2 : 1),
          across(columns ? 1 : to - from + 2),
          from(from),
          samples((to - from - 1) * along + (count - 1) * across + 1, offset) {}

    size_t at(int line, int p) const { return line * across + (p - from) * along; }
    T operator()(int line, int p) const { return samples[at(line, p)]; }
    void set(int line, int p, double v) { samples.set(at(line, p), static_cast<T>(v)); }
    // Points to sample 0 of the first line, as the functions expect, so the samples before it are
    // at negative indices.
    T *start() { return samples.data() - from * along; }
    // In bytes from one row to the next. Either of the two distances may be the one between rows,
    // depending on `columns`, and it is the larger.
    int32_t step() const { return std::max(along, across) * sizeof(T); }

  private:
    ptrdiff_t along, across, from;
    Guarded<T> samples;
};

template <class T>
struct Format {
    static constexpr int kBits = std::is_floating_point_v<T> ? 0 : 8 * sizeof(T);

    // Random lines of n samples and their borders. 9/7 sums of 32 bits may only wrap from 28 bits on.
    static std::vector<double> randomLine(int n, bool is97) {
        // The range is the same on both sides of 0, so the lowest number of an integer type, such
        // as -32768, isn't asked for.
        const T limit = kBits == 0 ? 1000 : kBits == 32 && is97 ? 1 << 27 : std::numeric_limits<T>::max();
        std::vector<double> line(n + 2 * kBorder);
        for (double &v : line) v = randomBetween<T>(-limit, limit);
        return line;
    }

    // A failed ASSERT only leaves this function, so callers that loop over samples have to look at
    // HasFatalFailure() themselves to stop.
    static void expectEqual(T actual, double expected) {
        if (kBits == 0)
            ASSERT_NEAR(actual, expected, 0.01);
        else
            ASSERT_EQ(actual, expected);
    }
};

template <class T>
using Forward = KroStatus(KRO_CALL *)(const T *, int32_t, T *, int32_t, T *, int32_t, ImageSize, WaveletPhase);
template <class T>
using Inverse = KroStatus(KRO_CALL *)(const T *, int32_t, const T *, int32_t, ImageSize, T *, int32_t, WaveletPhase);

// The type of the pass selects one of the two overloads, which hide the different order of the
// arguments. `size` counts pairs along the line, not samples.
template <class T>
KroStatus call(Forward<T> pass, Lines<T> &joined, Lines<T> &low, Lines<T> &high, ImageSize size, bool odd) {
    // Any phase but 0 has to mean that the high sample comes first, and -7 puts that to the test.
    return pass(joined.start(), joined.step(), low.start(), low.step(), high.start(), high.step(), size, odd ? -7 : 0);
}
template <class T>
KroStatus call(Inverse<T> pass, Lines<T> &joined, Lines<T> &low, Lines<T> &high, ImageSize size, bool odd) {
    return pass(low.start(), low.step(), high.start(), high.step(), size, joined.start(), joined.step(), odd ? -7 : 0);
}

// Runs a pass on rows or columns of many lengths, with nothing around them but the samples that it may read.
template <class T, class F>
void checkPass(F pass, bool is97, bool columns) {
    constexpr bool forward = std::is_same_v<F, Forward<T>>;
    forEachVariant([=](int variant) {
        const Wavelet model = {is97, forward, Format<T>::kBits, variant};
        for (const int pairs : {1, 2, 3, 4, 5, 8, 9, 16, 17, 31, 40, 512, 513, 1030})
            for (const bool odd : {false, true}) {
                if (pairs == 1 && is97 && Format<T>::kBits) continue;  // filtered in a way of its own: see SinglePairs
                SCOPED_TRACE(std::to_string(2 * pairs) + (odd ? " samples, high first" : " samples, low first"));
                // Exactly the samples that the first step reads. For 9/7 forward with n = 8, low
                // first, it lifts the high samples -3 to 9 and so needs -4 to 10: `from` is -4 and
                // `to`, which is exclusive, 11. With the high sample first both move up by one.
                const int n = 2 * pairs, from = (odd == forward) - (is97 ? 4 : 2),
                          to = n + (odd == forward) + (is97 ? 3 : 1);
                // The index in its band of the first sample at p or later. With low first, p = -3
                // is a high sample: the next low one is at -2, so the low band gives (-3 + 1) >> 1
                // = -1 and the high band -3 >> 1 = -2. The same serves for exclusive ends.
                const auto first = [odd](int p, bool high) { return (p + (((p + odd) & 1) != high)) >> 1; };
                const int bandsFrom = forward ? 0 : from, bandsTo = forward ? n : to;
                const int count = pairs == 4 ? 520 : 9;  // more than are lifted together
                // Only the source of the pass gets borders. The destination has room for the n
                // results and the gaps between lines.
                Lines<T> joined(columns, count, forward ? from : 0, forward ? to : n, pairs % 4);
                Lines<T> low(columns, count, first(bandsFrom, false), first(bandsTo, false), 1);
                Lines<T> high(columns, count, first(bandsFrom, true), first(bandsTo, true), 2);
                const auto inBand = [&, odd](int p) -> Lines<T> & { return (p + odd) & 1 ? high : low; };

                std::vector<std::vector<double>> lines(count);
                // Each line is copied to the source first, because the model then replaces it with
                // the expected results.
                for (int i = 0; i < count; i++) {
                    lines[i] = Format<T>::randomLine(n, is97);
                    for (int p = from; p < to; p++)
                        forward ? joined.set(i, p, lines[i][p + kBorder])
                                : inBand(p).set(i, p >> 1, lines[i][p + kBorder]);
                    model.run(lines[i], odd, columns ? kColumn : kRow);
                }
                const ImageSize size = columns ? ImageSize{count, pairs} : ImageSize{pairs, count};
                ASSERT_EQ(call<T>(pass, joined, low, high, size, odd), kroStatusOk);
                for (int i = 0; i < count; i++)
                    for (int p = 0; p < n; p++) {
                        // Results stay at their positions in the model's line, both bands
                        // interleaved, so a band sample is looked up by position and found at half
                        // of it.
                        Format<T>::expectEqual(forward ? inBand(p)(i, p >> 1) : joined(i, p), lines[i][p + kBorder]);
                        if (testing::Test::HasFatalFailure()) return;
                    }
            }
    });
}

// Runs column steps over a few rows in place: each call starts rows where its source rows were.
template <class T, class F>
void checkColumnSteps(bool is97, bool forward, F step) {
    forEachVariant([=](int variant) {
        const Wavelet model = {is97, forward, Format<T>::kBits, variant};
        constexpr int kWidth = 37, kRows = 14;
        for (const bool odd : {false, true}) {
            // The source holds 14 rows with a border of 8 above and below, one after another
            // without gaps.
            Guarded<T> source(kWidth * (kRows + 2 * kBorder), 1), result(source.size(), 3);
            std::vector<double> columns[kWidth];
            for (int x = 0; x < kWidth; x++) {
                columns[x] = Format<T>::randomLine(kRows, is97);
                for (int y = 0; y < kRows + 2 * kBorder; y++) source.set(y * kWidth + x, columns[x][y]);
                model.run(columns[x], odd, kColumn);
            }
            // In place, a call writes no row beyond p and the next one starts reading at p + 1, so
            // no source row is lost. The 5/3 steps write to rows of their own.
            Guarded<T> &out = is97 ? source : result;
            // Starts at -3 or -2, whichever is in the band that the first step lifts. It goes on
            // past the last row, to p = 17 or 16, because a row is only finished by a later call
            // that reaches back to it.
            for (int p = (odd == forward) - 3; p < kRows + 4; p += 2) {
                // As p grows by 2, the rows to(0) and to(-1) of one call are to(-2) and to(-3) of
                // the next, which is how half-lifted rows are carried on.
                const auto in = [&](int i) { return source.data() + (p + i + kBorder) * kWidth; };
                const auto to = [&](int i) { return out.data() + (p + i + kBorder) * kWidth; };
                ASSERT_EQ(step(in(-1), in(0), in(1), to(0), to(-1), to(-2), to(-3), to(-4), kWidth), kroStatusOk);
            }
            for (int x = 0; x < kWidth; x++)
                for (int y = kBorder; y < kBorder + kRows; y++) {
                    Format<T>::expectEqual(out[y * kWidth + x], columns[x][y]);
                    if (testing::Test::HasFatalFailure()) return;
                }
        }
    });
}

template <class T, class F, class I>
void checkColumnSteps53(F forward, I inverse) {
    // Forward takes its three source rows from top to bottom. The inverse below gets the middle
    // one first, since there it is the low row, with a high one on either side.
    checkColumnSteps<T>(false, true, [=](T *x0, T *x1, T *x2, T *nextA, T *nextB, T *a, T *, T *, int width) {
        return forward(x0, x1, x2, nextB, a, nextA, width);
    });
    checkColumnSteps<T>(false, false, [=](T *x0, T *x1, T *x2, T *nextA, T *nextB, T *a, T *, T *, int width) {
        return inverse(x1, x0, x2, a, nextB, nextA, width);
    });
}

template <class T, class F, class I>
void checkColumnSteps97(F forward, I inverse) {
    // All eight rows are in use here: a 9/7 call carries several rows at different stages, so `b`
    // and `done` matter too.
    checkColumnSteps<T>(true, true, [=](T *x0, T *x1, T *x2, T *nextA, T *nextB, T *a, T *b, T *done, int width) {
        return forward(x0, x1, x2, b, nextB, done, a, nextA, width);
    });
    checkColumnSteps<T>(true, false, [=](T *x0, T *x1, T *x2, T *nextA, T *nextB, T *a, T *b, T *done, int width) {
        return inverse(x1, x0, x2, done, b, a, nextB, nextA, width);
    });
}

// A line of a whole tile, with the low samples before the high ones on its band side.
void runTileLine(const Wavelet &model, std::vector<double> &line, bool odd) {
    // Of an odd number of samples the extra one goes to the band that comes first: 5 samples give
    // 3 low ones, or 2 if a high one leads.
    const int n = line.size(), lows = (n + !odd) / 2;
    if (n == 1) {
        // A lone sample has no neighbours to lift with. At an even position it stays as it is; at
        // an odd one it is doubled forward and halved towards zero back, so -7 gives -3. This also
        // keeps the mirroring below from dividing by 0.
        if (odd) line[0] = model.forward ? model.wrap(2 * line[0]) : std::trunc(line[0] / 2);
        return;
    }
    // From position to index on the band side: for 5 samples with a high one first, positions 0 to
    // 4 go to 2, 0, 3, 1 and 4.
    const auto place = [=](int p) { return (p + odd) % 2 ? lows + p / 2 : p / 2; };
    std::vector<double> joined(n + 2 * kBorder);
    for (int p = -kBorder; p < n + kBorder; p++) {
        // Mirrors about the first and the last sample without repeating them, as often as a short
        // line needs. For n = 3 the period is 4, so position 3 takes sample 1 and position 5 takes
        // sample 1 again. The period is even, so a mirrored sample stays in its band.
        int inside = std::abs(p) % (2 * n - 2);
        inside = std::min(inside, 2 * n - 2 - inside);
        joined[p + kBorder] = line[model.forward ? inside : place(inside)];
    }
    model.run(joined, odd, kTile);
    // Changes nothing for integer steps. The 32-bit 9/7 steps leave fractions, which are cut off
    // towards zero here, once after the rows and once after the columns.
    for (int p = 0; p < n; p++) line[model.forward ? place(p) : p] = std::trunc(joined[p + kBorder]);
}

using BufferSize = KroStatus(KRO_CALL *)(const ImageRect *, int32_t *);
template <class T>
using InPlace = KroStatus(KRO_CALL *)(T *, int32_t, const ImageRect *, uint8_t *);

template <class T>
struct TileFunctions {
    bool is97;
    BufferSize bufferSize[2];  // in place, with planes
    // Indexed by `forward`, which is why the inverse comes first.
    InPlace<T> inPlace[2];     // inverse, forward
    KroStatus(KRO_CALL *split)(const T *, int32_t, const ImageRect *, T *const[4], const int32_t[4], uint8_t *);
    KroStatus(KRO_CALL *join)(const T *const[4], const int32_t[4], T *, int32_t, const ImageRect *, uint8_t *);
};

template <class T>
void checkTile(const TileFunctions<T> &functions, ImageRect tile, int variant) {
    // The 3 bytes added to each row leave most rows unaligned for samples, so the test itself
    // reads and writes them with memcpy.
    const int width = tile.width, height = tile.height, step = width * sizeof(T) + 3;
    SCOPED_TRACE(std::to_string(width) + " x " + std::to_string(height) + " at " + std::to_string(tile.x) + ", " +
                 std::to_string(tile.y));
    // The lowest bit also gives the right answer for negative positions: -1 & 1 is 1.
    const bool oddX = tile.x & 1, oddY = tile.y & 1, is32s97 = functions.is97 && sizeof(T) == 4;
    const int lowsX = (width + !oddX) / 2, lowsY = (height + !oddY) / 2;
    int32_t sizes[2];
    for (int i = 0; i < 2; i++) ASSERT_EQ(functions.bufferSize[i](&tile, &sizes[i]), kroStatusOk);
    Guarded<uint8_t> line(sizes[0], 1), copy(sizes[1], 3);

    for (const bool forward : {false, true}) {
        // Long 9/7 samples are kept to 18 bits and a sign. They are compared with a tolerance, and
        // the model has no overflow for them.
        const T limit = is32s97 ? 1 << 18 : std::numeric_limits<T>::max();
        std::vector<std::vector<double>> rows(height, std::vector<double>(width));
        Guarded<uint8_t> image(step * height, 1), original(image.size(), 1);
        const auto sample = [=](Guarded<uint8_t> &from, int x, int y) {
            return from.data() + y * step + x * sizeof(T);
        };
        for (int y = 0; y < height; y++)
            for (int x = 0; x < width; x++) {
                const T v = randomBetween<T>(-limit, limit);
                rows[y][x] = v;
                std::memcpy(sample(image, x, y), &v, sizeof v);
            }
        // The call in place destroys its source, which is needed again for the planes.
        std::memcpy(original.data(), image.data(), image.size());

        const Wavelet model = {functions.is97, forward, 8 * int(sizeof(T)), variant};
        const auto runRows = [&] {
            for (auto &row : rows) runTileLine(model, row, oddX);
        };
        // The inverse does rows and then columns, forward the columns first. As each pass rounds,
        // the other order would give different samples.
        if (!forward) runRows();
        for (int x = 0; x < width; x++) {
            std::vector<double> column(height);
            for (int y = 0; y < height; y++) column[y] = rows[y][x];
            runTileLine(model, column, oddY);
            for (int y = 0; y < height; y++) rows[y][x] = column[y];
        }
        if (forward) runRows();

        ASSERT_EQ(functions.inPlace[forward](reinterpret_cast<T *>(image.data()), step, &tile, line.data()),
                  kroStatusOk);
        for (int y = 0; y < height; y++)
            for (int x = 0; x < width; x++) {
                T v;
                std::memcpy(&v, sample(image, x, y), sizeof v);
                // Long 9/7 samples may be up to 4 off the model, others must match it exactly.
                ASSERT_NEAR(v, rows[y][x], is32s97 ? 4 : 0) << x << ", " << y;
            }

        // With planes, here the quadrants of another image, the same samples come out.
        Guarded<uint8_t> other(image.size(), 1);
        // Forward splits the original into quadrants of the other image; the inverse joins the
        // quadrants of the original.
        Guarded<uint8_t> &split = forward ? other : original, &joined = forward ? original : other;
        T *planes[4];
        // Bit 1 of the index selects the high half in x and bit 0 the one in y, so plane 1 is low
        // in x and high in y.
        for (int i = 0; i < 4; i++)
            planes[i] = reinterpret_cast<T *>(sample(split, i > 1 ? lowsX : 0, i % 2 ? lowsY : 0));
        const int32_t steps[4] = {step, step, step, step};
        T *const start = reinterpret_cast<T *>(joined.data());
        ASSERT_EQ(forward ? functions.split(start, step, &tile, planes, steps, copy.data())
                          : functions.join(planes, steps, start, step, &tile, copy.data()),
                  kroStatusOk);
        // Must agree in every byte, for long 9/7 samples too, and the 3 spare bytes of each row
        // are compared as well.
        ASSERT_EQ(std::memcmp(other.data(), image.data(), image.size()), 0);
    }
}

template <class T>
void checkTiles(const TileFunctions<T> &functions) {
    forEachVariant([&](int variant) {
        // The smallest tiles at all four parities of their corner, with y = -1 for odd rows. They
        // include single rows, columns and samples, and lines shorter than the border that gets
        // mirrored.
        for (int height = 1; height <= 6; height++)
            for (int width = 1; width <= 6; width++)
                for (int place = 0; place < 4; place++)
                    checkTile<T>(functions, {place & 1, -(place >> 1), width, height}, variant);
        // Long enough in one direction at a time for the loops over many samples or rows.
        checkTile<T>(functions, {3, 2, 2100, 7}, variant);
        checkTile<T>(functions, {1, 0, 2, 100}, variant);
        checkTile<T>(functions, {0, 5, 6, 1031}, variant);
    });
}

}  // namespace

TEST(Wavelets, RowsFollowTheModel) {
    checkPass<int16_t>(kroiWTFwdRow_B53_JPEG2K_16s_C1R, false, false);
    checkPass<int16_t>(kroiWTInvRow_B53_JPEG2K_16s_C1R, false, false);
    checkPass<int32_t>(kroiWTFwdRow_B53_JPEG2K_32s_C1R, false, false);
    checkPass<int32_t>(kroiWTInvRow_B53_JPEG2K_32s_C1R, false, false);
    checkPass<int16_t>(kroiWTFwdRow_D97_JPEG2K_16s_C1R, true, false);
    checkPass<int16_t>(kroiWTInvRow_D97_JPEG2K_16s_C1R, true, false);
    checkPass<int32_t>(kroiWTFwdRow_D97_JPEG2K_32s_C1R, true, false);
    checkPass<int32_t>(kroiWTInvRow_D97_JPEG2K_32s_C1R, true, false);
    checkPass<float>(kroiWTFwdRow_D97_JPEG2K_32f_C1R, true, false);
    checkPass<float>(kroiWTInvRow_D97_JPEG2K_32f_C1R, true, false);
}

// The 9/7 passes over whole columns are run for floats only. Integer columns are covered by the
// column steps and the tiles.
TEST(Wavelets, ColumnsFollowTheModel) {
    checkPass<int16_t>(kroiWTFwdCol_B53_JPEG2K_16s_C1R, false, true);
    checkPass<int16_t>(kroiWTInvCol_B53_JPEG2K_16s_C1R, false, true);
    checkPass<int32_t>(kroiWTFwdCol_B53_JPEG2K_32s_C1R, false, true);
    checkPass<int32_t>(kroiWTInvCol_B53_JPEG2K_32s_C1R, false, true);
    checkPass<float>(kroiWTFwdCol_D97_JPEG2K_32f_C1R, true, true);
    checkPass<float>(kroiWTInvCol_D97_JPEG2K_32f_C1R, true, true);
}

// The bands may be the rows of the destination in turn.
TEST(Wavelets, InverseColumnsInPlace) {
    forEachVariant([](int) {
        for (const WaveletPhase phase : {kroWTLowFirst, kroWTHighFirst}) {
            // kRow is the size of a row in bytes here and hides the Place of that name.
            constexpr int kWidth = 600, kHeight = 5, kRow = kWidth * sizeof(int16_t);
            Guarded<int16_t> bands(kWidth * (2 * kHeight + 4)), joined(kWidth * 2 * kHeight);
            bands.fillRandom(-4096, 4095);
            int16_t *const start = bands.data() + 2 * kWidth, *const low = start + phase * kWidth,
                           *const high = start + !phase * kWidth;
            const auto join = [&](int16_t *dst) {
                return kroiWTInvCol_B53_JPEG2K_16s_C1R(low, 2 * kRow, high, 2 * kRow, {kWidth, kHeight}, dst, kRow,
                                                       phase);
            };
            // The separate destination has to come first, since the second call writes over the
            // bands that both of them read.
            ASSERT_EQ(join(joined.data()), kroStatusOk);
            ASSERT_EQ(join(start), kroStatusOk);
            EXPECT_EQ(std::memcmp(start, joined.data(), 2 * kHeight * kRow), 0);
        }
    });
}

TEST(Wavelets, ColumnStepsFollowTheModel) {
    checkColumnSteps53<int16_t>(kroiWTFwdColLift_B53_JPEG2K_16s_C1, kroiWTInvColLift_B53_JPEG2K_16s_C1);
    checkColumnSteps53<int32_t>(kroiWTFwdColLift_B53_JPEG2K_32s_C1, kroiWTInvColLift_B53_JPEG2K_32s_C1);
    checkColumnSteps97<int16_t>(kroiWTFwdColLift_D97_JPEG2K_16s_C1, kroiWTInvColLift_D97_JPEG2K_16s_C1);
    checkColumnSteps97<int32_t>(kroiWTFwdColLift_D97_JPEG2K_32s_C1, kroiWTInvColLift_D97_JPEG2K_32s_C1);
    checkColumnSteps97<float>(kroiWTFwdColLift_D97_JPEG2K_32f_C1, kroiWTInvColLift_D97_JPEG2K_32f_C1);
}

TEST(Wavelets, TilesFollowTheModel) {
// Fills TileFunctions after is97, so the order has to match its members: the inverse first for the
// functions in place, but forward first for those with planes.
#define TILE_FUNCTIONS(name)                                         \
    {kroiWTGetBufSize_##name##_C1IR, kroiWTGetBufSize_##name##_C1R}, \
        {kroiWTInv_##name##_C1IR, kroiWTFwd_##name##_C1IR}, kroiWTFwd_##name##_C1R, kroiWTInv_##name##_C1R
    checkTiles<int16_t>({false, TILE_FUNCTIONS(B53_JPEG2K_16s)});
    checkTiles<int32_t>({false, TILE_FUNCTIONS(B53_JPEG2K_32s)});
    checkTiles<int16_t>({true, TILE_FUNCTIONS(D97_JPEG2K_16s)});
    checkTiles<int32_t>({true, TILE_FUNCTIONS(D97_JPEG2K_32s)});
}

TEST(Wavelets, TilesComeBack) {
    forEachVariant([](int) {
        for (int height = 1; height <= 6; height++)
            for (int width = 2; width <= 9; width++)
                for (int place = 0; place < 4; place++) {
                    // A single row stays at y = 0, and widths start at 2, because a lone sample at
                    // an odd position is doubled and may wrap: 20000 becomes -25536 and comes back
                    // as -12768.
                    const ImageRect tile = {place & 1, height > 1 ? place >> 1 : 0, width, height};
                    int16_t image[81], before[81];
                    uint8_t buffer[64];
                    // All 81 samples are random and compared, though a tile covers 54 at most, so
                    // a write beside it shows up too.
                    for (int i = 0; i < 81; i++) image[i] = before[i] = randomBetween<int16_t>(-32768, 32767);
                    kroiWTFwd_B53_JPEG2K_16s_C1IR(image, 18, &tile, buffer);
                    kroiWTInv_B53_JPEG2K_16s_C1IR(image, 18, &tile, buffer);
                    ASSERT_EQ(std::memcmp(image, before, sizeof image), 0) << width << " x " << height;
                }
    });
}

// Near the ends of a line floats are fixed to the last bit, not alike in all variants.
struct ExactFloat {
    bool forward;
    bool columnsToo;
    WaveletPhase phase;
    int pairs;
    std::vector<float> line;  // positions -4 and on, or the value of all
    int position;
    float generic, plain, fused;  // in q0, q1 to q5, q6
};

float transformAt(const ExactFloat &c, bool columns) {
    const bool odd = c.phase != kroWTLowFirst;
    // With steps of 4 bytes a column one sample wide lies in memory just like a row, so the same
    // arrays serve for both.
    const ImageSize size = columns ? ImageSize{1, c.pairs} : ImageSize{c.pairs, 1};
    float line[24], low[12] = {}, high[12] = {};
    for (int i = 0; i < 24; i++) line[i] = c.line.size() > 1 ? c.line[i % c.line.size()] : c.line[0];
    const auto inBand = [&](int p) -> float & {
        float *const band = (p + odd) & 1 ? high : low;
        return band[(p >> 1) + 2];
    };
    if (c.forward) {
        (columns ? kroiWTFwdCol_D97_JPEG2K_32f_C1R : kroiWTFwdRow_D97_JPEG2K_32f_C1R)(line + 4, 4, low + 2, 4, high + 2,
                                                                                      4, size, c.phase);
        return inBand(c.position);
    }
    // Deals out positions -4 to 15 to the bands, before the call writes its results over the start
    // of `line`.
    for (int i = 0; i < 20; i++) inBand(i - 4) = line[i];
    (columns ? kroiWTInvCol_D97_JPEG2K_32f_C1R : kroiWTInvRow_D97_JPEG2K_32f_C1R)(low + 2, 4, high + 2, 4, size, line,
                                                                                  4, c.phase);
    return line[c.position];
}

TEST(Wavelets, FloatsToTheLastBit) {
    const std::vector<float> ones = {1}, hundreds = {100}, digits = {6, 5, 0, 0, 8, 1, 8, 3, 6, 6, 6, 1};
    const std::vector<float> lows = {1000, 0}, smallLows = {100, 0};
    const float any = std::nanf("");
    // Forward, a line of ones should leave nothing in the high band, so the tiny values there are
    // pure rounding and tell the orders of addition apart. NaN marks results that aren't compared.
    const ExactFloat cases[] = {
        {true, true, kroWTLowFirst, 1, ones, 0, 1, 1, 1},
        {true, true, kroWTLowFirst, 1, ones, 1, -0x1p-27f, 0, 0},
        {false, true, kroWTLowFirst, 1, lows, 0, 1000, 1000, 1000},
        {false, true, kroWTLowFirst, 1, lows, 1, 1000, 1000 - 0x1p-14f, 1000 - 0x1p-14f},
        {false, true, kroWTLowFirst, 1, smallLows, 1, 100, 100, 100 - 0x1p-17f},
        {true, true, kroWTLowFirst, 4, ones, 1, 4.45057289e-08f, 0, 1.21575603e-08f},
        {true, true, kroWTLowFirst, 4, ones, 3, 1.21575603e-08f, 0, 0},
        {true, true, kroWTLowFirst, 4, ones, 7, 4.45057289e-08f, 0, 0},
        {true, true, kroWTHighFirst, 4, ones, 0, 7.68538939e-08f, 0, 1.21575603e-08f},
        {true, true, kroWTHighFirst, 4, ones, 6, 4.45057289e-08f, 0, 1.21575603e-08f},
        {true, false, kroWTLowFirst, 4, hundreds, 0, 0x1.900002p6f, 100, 100},
        {true, false, kroWTLowFirst, 2, digits, 0, any, 4.65074253f, any},
        {true, true, kroWTLowFirst, 2, digits, 3, any, -4.05754519f, any},
        {true, true, kroWTHighFirst, 2, digits, 3, any, 4.78803301f, any},
        {false, true, kroWTLowFirst, 2, digits, 3, any, 8.28803253f, any},
        {false, false, kroWTHighFirst, 2, digits, 0, any, 4.37988853f, any},
        {false, true, kroWTHighFirst, 2, digits, 3, any, -0.557543576f, any},
    };
    forEachVariant([&](int variant) {
        for (const ExactFloat &c : cases)
            for (int columns = 0; columns <= c.columnsToo; columns++) {
                const float expected = variant == 0 ? c.generic : variant == 6 ? c.fused : c.plain;
                if (!std::isnan(expected))
                    EXPECT_EQ(transformAt(c, columns), expected) << &c - cases << (columns ? " in columns" : "");
            }
        float x[2] = {3, 9}, low = 0, high = 0, row[3] = {};
        kroiWTFwdColLift_D97_JPEG2K_32f_C1(x, x + 1, x, &low, row, &high, row + 1, row + 2, 1);
        // The first lifting step for a single sample: 9 - 1.586134342 * (3 + 3) is about -0.5168,
        // and only the last bits depend on the variant.
        EXPECT_EQ(row[2], variant == 0 || variant == 6 ? -0x1.089ac8p-1f : -0x1.089acp-1f);
    });
}

// Sums over the bits of all results for the same samples, since the cases above only see the ends of a line.
TEST(Wavelets, FloatsKeepEveryBit) {
    constexpr bool hasX87 = sizeof(void *) == 4;  // in q0, which then holds more digits on the way
    // By direction and axis: of q0, q1 to q5, q6.
    const uint32_t sums[2][2][3] = {{{2761958603, 3825935451, 4186701816}, {2203548704, 3149786993, 1870413689}},
                                    {{350184319, 381435414, 1078328895}, {225837649, 4206341671, 2022476257}}};
    forEachVariant([&](int variant) {
        if (hasX87 && variant == 0) return;
        for (int forward = 0; forward < 2; forward++)
            for (int columns = 0; columns < 2; columns++) {
                // Seeded anew each time, so all combinations and variants start from the same
                // samples. The sequence of this generator is fixed by the standard, so the sums
                // can be constants.
                std::mt19937 random(97);
                float src[40 * 40], a[40 * 40] = {}, b[40 * 40] = {};
                for (float &v : src) v = static_cast<int32_t>(random()) * 0x1p-20f;
                const ImageSize size = columns ? ImageSize{9, 14} : ImageSize{14, 9};
                // Leaves 4 rows and 4 samples before the first band or source for the borders. The
                // second band starts 16 rows further down.
                float *const first = src + 4 * 40 + 4, *const second = first + 16 * 40;
                if (forward)
                    (columns ? kroiWTFwdCol_D97_JPEG2K_32f_C1R : kroiWTFwdRow_D97_JPEG2K_32f_C1R)(
                        first, 160, a, 160, b, 160, size, kroWTLowFirst);
                else
                    (columns ? kroiWTInvCol_D97_JPEG2K_32f_C1R : kroiWTInvRow_D97_JPEG2K_32f_C1R)(
                        first, 160, second, 160, size, a, 160, kroWTLowFirst);
                // Each value is multiplied on by the later ones, so order counts as well as bits.
                // Both arrays are summed as a whole, with zeros where nothing should have been
                // written.
                uint32_t sum = 0;
                for (const float *band : {a, b})
                    for (int i = 0; i < 40 * 40; i++) {
                        uint32_t bits;
                        std::memcpy(&bits, band + i, sizeof bits);
                        sum = sum * 16777619 + bits;
                    }
                EXPECT_EQ(sum, sums[forward][columns][variant == 0 ? 0 : variant < 6 ? 1 : 2]) << forward << columns;
            }
    });
}

// Each sample is computed after those before it have been written.
TEST(Wavelets, ColumnStepsOnOverlappingRows) {
    const auto check = [](auto step, auto zero) {
        using T = decltype(zero);
        // The middle source row is r and the lifted one r + 1, with zeros for neighbours, so r[i +
        // 1] = r[i]. The 1 travels to the end only if each sample is stored before the next is
        // read; reading several at once would carry on zeros.
        T r[10] = {1}, rows[6][9] = {};
        EXPECT_EQ(step(rows[0], r, rows[1], rows[2], rows[3], rows[4], rows[5], r + 1, 9), kroStatusOk);
        for (const T v : r) EXPECT_EQ(v, 1);
    };
    forEachVariant([=](int) {
        check(kroiWTFwdColLift_D97_JPEG2K_32s_C1, 0);
        check(kroiWTFwdColLift_D97_JPEG2K_32f_C1, 0.f);

        // The low row is scaled after all of it has been lifted.
        for (const bool isMiddle : {false, true}) {
            // Without isMiddle, r[1] becomes 0.4435 * 1 and is then read as a neighbour for r[2],
            // giving 0.4435 * 0.4435 / 1.2302 = 0.1599. Scaling each sample straight away would
            // make it 0.13.
            float r[3] = {1}, rows[6][2] = {};
            kroiWTFwdColLift_D97_JPEG2K_32f_C1(rows[0], rows[1], rows[2], r + 1, rows[3], isMiddle ? rows[4] : r,
                                               isMiddle ? r : rows[4], rows[5], 2);
            EXPECT_NEAR(r[2], isMiddle ? 0.152416 : 0.159895, 1e-6);
        }
    });
}

// Some sums near the ends of a row don't wrap, others do.
TEST(Wavelets, InverseRowsBeyond32Bits) {
    const struct {
        WaveletPhase phase;
        std::vector<int32_t> expected;
    } cases[] = {
        {kroWTLowFirst,
         {1528837378, -403165062, 1274652258, -1351521668, 1248008130, -1393782875, 1248008130, -1393782875, 1248008130,
          -1351521668, 1274652258, -764075990}},
        {kroWTHighFirst,
         {-42254134, 1502193250, -990610740, 1248008130, -1393782875, 1248008130, -1393782875, 1248008130, -1393782875,
          1248008130, -1393782875, 1248008130}},
    };
    forEachVariant([&](int) {
        // The first step turns each low sample into 80621 * 2^30 / 2^16 = 1320894464. That still
        // fits, but the sum of two, 2641788928, doesn't and wraps to -1653178368.
        const std::vector<int32_t> low(10, 1 << 30), high(10);
        for (const auto &c : cases) {
            std::vector<int32_t> joined(12);
            kroiWTInvRow_D97_JPEG2K_32s_C1R(&low[2], 1, &high[2], 1, {6, 1}, joined.data(), 1, c.phase);
            EXPECT_EQ(joined, c.expected);
        }
    });
}

// Rows of a single pair are filtered, not lifted. Each result is the low and the high sample and the two joined ones,
// for a row that starts with a low sample and one that starts with a high one.
TEST(Wavelets, SinglePairs) {
    const auto check = [](auto forward, auto inverse, auto flat, const std::vector<int> &flatResults) {
        using T = decltype(flat);
        const auto run = [=](T around, T first, T second) {
            // Only one sample of x and one of each band are set apart; the others hold `around`,
            // or 0 in the high band. The inverse gets `first` and `second` directly, not the
            // output of the forward call.
            T x[10], low[5], high[5] = {}, split[2], joined[2];
            std::fill_n(x, 10, around), std::fill_n(low, 5, around);
            x[4] = low[2] = first, high[2] = second;
            std::vector<int> results;
            for (const WaveletPhase phase : {kroWTLowFirst, kroWTHighFirst}) {
                forward(x + 4, 1, split, 1, split + 1, 1, {1, 1}, phase);
                inverse(low + 2, 1, high + 2, 1, {1, 1}, joined, 1, phase);
                for (const T v : {split[0], split[1], joined[0], joined[1]}) results.push_back(std::lround(v));
            }
            return results;
        };
        // A single 1000 among zeros brings out the filter weights, times 1000. In the next check x
        // holds only zeros, so the forward results are 0 and just the inverse sees the high
        // sample.
        EXPECT_EQ(run(0, 1000, 0), (std::vector<int>{603, -591, 1115, 591, 267, 1115, 591, 1115}));
        EXPECT_EQ(run(0, 0, 1000), (std::vector<int>{0, 0, -267, 603, 0, 0, 603, -267}));
        // A constant line should come through unchanged with nothing in the high band; what
        // deviates by 1 is integer rounding.
        EXPECT_EQ(run(flat, flat, 0), flatResults);
    };
    forEachVariant([=](int) {
        check(kroiWTFwdRow_D97_JPEG2K_16s_C1R, kroiWTInvRow_D97_JPEG2K_16s_C1R, int16_t{16384},
              {16384, 1, 16384, 16385, 16384, 1, 16385, 16384});
        check(kroiWTFwdRow_D97_JPEG2K_32s_C1R, kroiWTInvRow_D97_JPEG2K_32s_C1R, int32_t{999},
              {998, 0, 999, 999, 998, 0, 999, 999});
        check(kroiWTFwdRow_D97_JPEG2K_32f_C1R, kroiWTInvRow_D97_JPEG2K_32f_C1R, 1000.f,
              {1000, 0, 1000, 1000, 1000, 0, 1000, 1000});
    });
}

// 32-bit samples go through floating point, which the model only follows to a few units.
TEST(Wavelets, TilesOfLongSamples) {
    // Band sides list the low samples first. The pair with INT32_MAX has to stay at that limit and
    // not wrap, and the lone -7 at an odd position is halved towards zero.
    const struct {
        bool forward;
        int x;
        std::vector<int32_t> row, expected;
    } cases[] = {
        {true, 0, {10, 20, 30, 40, 50}, {13, 30, 46, 2, -2}},
        {true, 1, {10, 20, 30, 40, 50}, {18, 41, -8, 0, 8}},
        {true, 0, {1000, -1000, 1000}, {0, 0, -1999}},
        {true, 0, {100, 200, 50, 25}, {161, 75, 130, -36}},
        {false, 0, {1000, -1000, 1000, -1000, 1000, -1000}, {1797, -602, -1263, 576, 1115, 552}},
        {false, 0, {INT32_MAX, 0}, {INT32_MAX, INT32_MAX}},
        {false, 1, {-7}, {-3}},
    };
    forEachVariant([&](int variant) {
        for (const auto &c : cases) {
            const int width = c.row.size();
            const ImageRect tile = {c.x, 0, width, 1};
            std::vector<int32_t> row = c.row, buffer(width + 8);
            (c.forward ? kroiWTFwd_D97_JPEG2K_32s_C1IR : kroiWTInv_D97_JPEG2K_32s_C1IR)(
                row.data(), 4 * width, &tile, reinterpret_cast<uint8_t *>(buffer.data()));
            EXPECT_EQ(row, c.expected);
        }
        // q1 to q5 add up the start of a line in another order, q6 rounds less.
        const bool plain = variant > 0 && variant < 6;
        // The low sample 23 and the high one 20 join to values within a few millionths of 13 and
        // 33. As fractions are cut off, the last bits decide between 32 and 33, and likewise
        // between 99 and 100 below. The low position is row[x].
        for (const int x : {0, 1}) {
            const ImageRect tile = {x, 0, 2, 1};
            int32_t buffer[10], row[] = {23, 20}, other[] = {100, 0};
            kroiWTInv_D97_JPEG2K_32s_C1IR(row, 8, &tile, reinterpret_cast<uint8_t *>(buffer));
            EXPECT_EQ(row[x], 12);
            EXPECT_EQ(row[!x], plain ? 33 : 32);
            kroiWTInv_D97_JPEG2K_32s_C1IR(other, 8, &tile, reinterpret_cast<uint8_t *>(buffer));
            if (variant > 0) EXPECT_EQ(other[!x], variant == 6 ? 99 : 100);  // on 32 bits q0 may give either
        }
    });
}

TEST(Wavelets, BufferSizes) {
    // A width of 0 is accepted, but negative sizes aren't, even if their product is positive.
    // Neither is a tile whose buffer passes the range of int32_t: 32768 * 32768 samples of 4 bytes
    // are 2^32.
    const struct {
        BufferSize getSize;
        int32_t width, height, size;  // -6 for the status
    } cases[] = {
        {kroiWTGetBufSize_B53_JPEG2K_16s_C1IR, 2, 2, 0},
        {kroiWTGetBufSize_B53_JPEG2K_16s_C1R, 2, 2, 64},
        {kroiWTGetBufSize_B53_JPEG2K_16s_C1IR, 3, 1, 14},
        {kroiWTGetBufSize_B53_JPEG2K_16s_C1R, 3, 1, 46},
        {kroiWTGetBufSize_D97_JPEG2K_16s_C1IR, 1, 1, 0},
        {kroiWTGetBufSize_D97_JPEG2K_16s_C1R, 2, 1, 52},
        {kroiWTGetBufSize_D97_JPEG2K_32s_C1IR, 10, 5, 72},
        {kroiWTGetBufSize_D97_JPEG2K_32s_C1R, 10, 5, 392},
        {kroiWTGetBufSize_B53_JPEG2K_32s_C1IR, 0, 5, 36},
        {kroiWTGetBufSize_B53_JPEG2K_32s_C1R, 32768, 32768, -6},
        {kroiWTGetBufSize_D97_JPEG2K_32s_C1IR, INT32_MAX, 1, -6},
        {kroiWTGetBufSize_D97_JPEG2K_32s_C1R, INT32_MAX, INT32_MAX, -6},
        {kroiWTGetBufSize_D97_JPEG2K_32s_C1R, INT32_MIN, INT32_MIN, -6},
        {kroiWTGetBufSize_D97_JPEG2K_32s_C1R, 5, -1, -6},
    };
    for (const auto &c : cases) {
        const ImageRect tile = {0, 0, c.width, c.height};
        int32_t size = -1;
        EXPECT_EQ(c.getSize(&tile, &size), c.size < 0 ? kroStatusBadSize : kroStatusOk);
        // On failure -1 is expected, the value from before the call, so the size must be left
        // alone.
        EXPECT_EQ(size, std::max(c.size, -1)) << c.width << " x " << c.height;
        // This includes the bad sizes, so the pointer has to be checked before them.
        EXPECT_EQ(c.getSize(&tile, nullptr), kroStatusNullPointer);
    }
}

TEST(Wavelets, ChecksInOrder) {
    int32_t samples[16] = {}, step = 16;
    int32_t *const bands[] = {samples, samples, samples, samples}, *const missing[] = {samples, samples, nullptr,
                                                                                       samples};
    const int32_t steps[] = {16, 16, 16, 16}, noSteps[] = {16, 16, 16, 0};
    const ImageRect tile = {0, 0, 2, 2}, empty = {1, 1, 0, 2};
    uint8_t buffer[128];
    const auto row = [&](int32_t *high, std::array<int32_t, 3> rowSteps, ImageSize size) {
        return kroiWTFwdRow_B53_JPEG2K_32s_C1R(samples, rowSteps[0], samples, rowSteps[1], high, rowSteps[2], size, 0);
    };
    const auto columnStep = [&](int32_t *next, int32_t width) {
        return kroiWTInvColLift_D97_JPEG2K_32s_C1(samples, samples, samples, samples, samples, samples, samples, next,
                                                  width);
    };
    const auto inPlace = [&](int32_t tileStep, const ImageRect *rect) {
        return kroiWTFwd_D97_JPEG2K_32s_C1IR(samples, tileStep, rect, buffer);
    };
    const auto split = [&](int32_t srcStep, int32_t *const *planes, const int32_t *planeSteps, const ImageRect *rect) {
        return kroiWTFwd_B53_JPEG2K_32s_C1R(samples, srcStep, rect, planes, planeSteps, buffer);
    };
    forEachVariant([&](int) {
        // Each call breaks several rules at once, and the status shows which check comes first:
        // for a row pass it is pointers, then steps, then the size.
        EXPECT_EQ(row(nullptr, {}, {0, 0}), kroStatusNullPointer);
        for (const auto &wrong : {std::array{0, 4, 4}, {4, 0, 4}, {4, 4, 0}, {4, 4, -4}})
            EXPECT_EQ(row(samples, wrong, {0, 0}), kroStatusBadStep);
        EXPECT_EQ(row(samples, {4, 4, 4}, {1, 0}), kroStatusBadSize);
        EXPECT_EQ(columnStep(nullptr, 0), kroStatusNullPointer);
        EXPECT_EQ(columnStep(samples, 0), kroStatusBadSize);
        EXPECT_EQ(inPlace(0, nullptr), kroStatusBadStep);
        EXPECT_EQ(inPlace(step, nullptr), kroStatusNullPointer);
        // An empty tile is fine in place, but a bad size for the functions with planes, as
        // expected further down.
        EXPECT_EQ(inPlace(step, &empty), kroStatusOk);
        EXPECT_EQ(split(0, missing, noSteps, &empty), kroStatusBadStep);
        EXPECT_EQ(split(step, missing, noSteps, &empty), kroStatusNullPointer);
        // The tile is empty here as well, so each of the four plane steps has to be checked before
        // the size.
        for (int i = 0; i < 4; i++) {
            int32_t wrong[] = {16, 16, 16, 16};
            wrong[i] = 0;
            EXPECT_EQ(split(step, bands, wrong, &empty), kroStatusBadStep);
        }
        EXPECT_EQ(split(step, bands, steps, &empty), kroStatusBadSize);
        EXPECT_EQ(split(step, bands, steps, &tile), kroStatusOk);
    });
}

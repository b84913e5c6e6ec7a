/*
 * Tests the LU decomposition and the solution of linear systems built on it, in each variant of
 * the library. decompose() yields the status, the row order and the factors, which solve() takes
 * along with a right side. The tests multiply the factors back, try other strides and work in
 * place, and compare with known factors. Rounding is part of what they pin down, so a new order of
 * additions can break them.
 */
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <numeric>

#include "testing.h"

namespace {

using Values = std::vector<double>;

struct Factors {
    KroStatus status;
    std::vector<int32_t> index;
    Values lu;
};

Factors decompose(const Values &a) {
    const int n = std::lround(std::sqrt(a.size()));
    // The -1 shows which places a singular matrix left unwritten. The status is passed on
    // unchecked, as some tests expect an error.
    Factors f{0, std::vector<int32_t>(n, -1), Values(a.size(), -1)};
    f.status = kromLUDecomp_m_64f(a.data(), 8 * n, 8, f.index.data(), f.lu.data(), 8 * n, 8, n);
    return f;
}

// gaps: free places behind each element of the solution.
Values solve(const Factors &f, const Values &b, int gaps = 0) {
    const int n = f.index.size(), step = 1 + gaps;
    Values x(n * step);
    EXPECT_EQ(kromLUBackSubst_mv_64f(f.lu.data(), 8 * n, 8, f.index.data(), b.data(), 8, x.data(), 8 * step, n),
              kroStatusOk);
    // Closes the gaps from the front: i * step is never below i, so no element is overwritten
    // before it is read. With one gap, x[2] comes from x[4].
    for (int i = 0; i < n; i++) x[i] = x[i * step];
    x.resize(n);
    return x;
}

Values randomValues(int count) {
    Values v(count);
    for (double &e : v) e = randomBetween(-1.0, 1.0);
    return v;
}

Values identity(int n) {
    Values a(n * n);
    for (int i = 0; i < n; i++) a[i * n + i] = 1;
    return a;
}

const int kOrders[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 12, 17, 33, 70};

}  // namespace

TEST(LU, FactorsAndSolves) {
    forEachVariant([](int) {
        for (const int n : kOrders) {
            SCOPED_TRACE(n);
            const Values a = randomValues(n * n), b = randomValues(n);
            const Factors f = decompose(a);
            ASSERT_EQ(f.status, kroStatusOk);
            const auto lu = [&](int i, int j) { return f.lu[f.index[i] * n + j]; };
            for (int i = 0; i < n; i++)
                for (int j = 0; j < n; j++) {
                    // Row i of L times column j of U must give the row of a that index[i] names.
                    // The ones on the diagonal of L are not stored, so for i <= j, lu(i, j) itself
                    // opens the sum.
                    double sum = i <= j ? lu(i, j) : 0;
                    for (int k = 0; k < i && k <= j; k++) sum += lu(i, k) * lu(k, j);
                    ASSERT_NEAR(sum, a[f.index[i] * n + j], 1e-13) << i << ", " << j;
                    // The pivot is the largest in its column, so no multiplier exceeds 1 except by
                    // rounding.
                    if (j < i) ASSERT_LE(std::fabs(lu(i, j)), 1 + DBL_EPSILON);
                }
            const Values x = solve(f, b);
            for (int i = 0; i < n; i++) {
                double sum = 0, size = 0;
                // The allowed error grows with x, which gets large when a random matrix is nearly
                // singular.
                for (int j = 0; j < n; j++) sum += a[i * n + j] * x[j], size += std::fabs(x[j]);
                ASSERT_NEAR(sum, b[i], 1e-13 * (1 + size)) << i;
            }
            // Right side and solution may share their memory, and the result is the same to the
            // last bit.
            Values inPlace = b;
            kromLUBackSubst_mv_64f(f.lu.data(), 8 * n, 8, f.index.data(), inPlace.data(), 8, inPlace.data(), 8, n);
            ASSERT_EQ(inPlace, x);
        }
    });
}

// Rows with gaps, elements with gaps, transposed; at odd addresses; with the factors in place of the matrix.
TEST(LU, EveryLayout) {
    forEachVariant([](int) {
        for (const int n : {1, 2, 3, 4, 5, 6, 7, 20}) {
            const Values a = randomValues(n * n), b = randomValues(n);
            const Factors expected = decompose(a);
            const Values x = solve(expected, b);
            const struct {
                int rowStride, stride;
            } layouts[] = {{8 * n + 24, 8}, {16 * n, 16}, {8, 8 * n}};
            for (const auto &layout : layouts) {
                SCOPED_TRACE(testing::Message() << n << ", strides " << layout.rowStride << " " << layout.stride);
                // Strides are in bytes, hence the 8. For n = 3, element (1, 2) lies at (48 + 16) /
                // 8 = 8 in the first layout and at (8 + 48) / 8 = 7 in the transposed one.
                const auto at = [&](int i, int j) { return (i * layout.rowStride + j * layout.stride) / 8; };
                Guarded<double> m(at(n - 1, n - 1) + 1, 3), column((n - 1) * layout.stride / 8 + 1, 5);
                Guarded<int32_t> index(n);
                for (int i = 0; i < n; i++) {
                    for (int j = 0; j < n; j++) m.set(at(i, j), a[i * n + j]);
                    column.set(i * layout.stride / 8, b[i]);
                }
                ASSERT_EQ(kromLUDecomp_m_64f(m.data(), layout.rowStride, layout.stride, index.data(), m.data(),
                                             layout.rowStride, layout.stride, n),
                          kroStatusOk);
                for (int i = 0; i < n; i++) {
                    ASSERT_EQ(index[i], expected.index[i]);
                    for (int j = 0; j < n; j++) ASSERT_EQ(m[at(i, j)], expected.lu[i * n + j]);
                }
                ASSERT_EQ(kromLUBackSubst_mv_64f(m.data(), layout.rowStride, layout.stride, index.data(), column.data(),
                                                 layout.stride, column.data(), layout.stride, n),
                          kroStatusOk);
                // The additions have an order of their own for elements with gaps.
                for (int i = 0; i < n; i++)
                    ASSERT_NEAR(column[i * layout.stride / 8], x[i], 1e-11 * (1 + std::fabs(x[i])));
            }
        }
    });
}

// Which row becomes the pivot, how multipliers are rounded, and what is left behind when a matrix is singular.
TEST(LU, KnownFactors) {
    const double u = -1;  // not written
    const struct {
        Values a;
        KroStatus status;
        std::vector<int32_t> index;
        Values lu, fused;  // fused: where q6 differs
    } cases[] = {
        {{2.220446049250313e-16}, kroStatusSingularMatrix, {0}, {2.220446049250313e-16}, {}},
        {{2.2204460492503136e-16}, kroStatusOk, {0}, {2.2204460492503136e-16}, {}},
        {{2, 1, 4, 3}, kroStatusOk, {1, 0}, {0.5, -0.5, 4, 3}, {}},
        {{1, 2, -1, 5}, kroStatusOk, {0, 1}, {1, 2, -1, 7}, {}},
        {{1, 2, 2, 4}, kroStatusSingularMatrix, {1, 0}, {0.5, 0, 2, 4}, {}},
        {{2, 1, 1, 4, 3, 3, 8, 7, 9},
         kroStatusOk,
         {2, 0, 1},
         {0.25, -0.75, -1.25, 0.5, 0.6666666666666666, -0.6666666666666667, 8, 7, 9},
         {}},
        {{-2, 9, -6, 1, -9, -9, -9, 8, -9},
         kroStatusOk,
         {2, 1, 0},
         {0.2222222222222222, -0.8904109589041096, -12.904109589041095, -0.1111111111111111, -8.11111111111111, -10, -9,
          8, -9},
         {}},
        {{3, -3, 4, -9, 7, -2, 5, 6, 8},
         kroStatusOk,
         {1, 2, 0},
         {-0.3333333333333333, -0.06741573033707868, 3.7977528089887644, -9, 7, -2, -0.5555555555555556,
          9.88888888888889, 6.888888888888889},
         {-0.3333333333333333, -0.06741573033707865, 3.797752808988764, -9, 7, -2, -0.5555555555555556,
          9.88888888888889, 6.888888888888889}},
        {{1, 2, 3, 4, 2, 5, 3, 1, 4, 1, 2, 2, 8, 4, 4, 8},
         kroStatusOk,
         {3, 1, 0, 2},
         {0.125, 0.375, 1.75, 3.375, 0.25, 4, 2, -1, 0.5, -0.25, 0.2857142857142857, -3.2142857142857144, 8, 4, 4, 8},
         {}},
        {{1, 0, 0, 0, 1e-310, 0, 0, 2e-310, 1}, kroStatusSingularMatrix, {0, 2, 1}, {1, 0, 0, u, u, u, u, u, u}, {}},
        {{0x1p-1021, 0, 0, 0, 1, 0, 0, 0, 1}, kroStatusOk, {0, 1, 2}, {0x1p-1021, 0, 0, 0, 1, 0, 0, 0, 1}, {}},
        {{1, 0, 0, 0, 1, 0, 0, 0, 0x1p-1022}, kroStatusSingularMatrix, {0, 1, 2}, {1, 0, 0, 0, 1, 0, u, u, u}, {}},
    };
    forEachVariant([&](int variant) {
        for (const auto &c : cases) {
            const Factors f = decompose(c.a);
            EXPECT_EQ(f.status, c.status);
            EXPECT_EQ(f.index, c.index);
            // A fused multiply-add rounds once instead of twice, which changes the last digits of
            // one case in variant 6.
            EXPECT_EQ(f.lu, variant == 6 && !c.fused.empty() ? c.fused : c.lu);
        }
        const auto statusOf = [](int n, double last) {
            Values a = identity(n);
            a.back() = last;
            return decompose(a).status;
        };
        // The limit depends on the order: for 7, a pivot of 2^-52 is singular and the next double
        // above it is not, while 3 to 6 accept even 2^-1021.
        EXPECT_EQ(statusOf(7, 0x1p-52), kroStatusSingularMatrix);
        EXPECT_EQ(statusOf(7, 0x1.0000000000001p-52), kroStatusOk);
        for (const int n : {3, 4, 5, 6}) EXPECT_EQ(statusOf(n, 0x1p-1021), kroStatusOk) << n;
    });
}

// Beside 2^53 a sum loses every 1 that is added alone, so that results tell the order of the additions.
TEST(LU, AddsInTheOrderOfTheVariant) {
    constexpr double m = 0x1p53;
    // The identity, but for the first and the last row of a long system and for one row of a short one.
    constexpr int n = 23;
    // Taken exactly, the m's cancel out and the ones add up to 16. From left to right, five ones
    // and m round to m + 4, and -m leaves 4. Later ones vanish beside an m, until the last one
    // makes 5.
    const Values row = {1, 1, 1, 1, 1, m, -m, m, 1, 1, 1, 1, 1, 1, m, -m, 1, 1, 1, 1, -m, 1}, shortRow = {m, 1, -m, 1};
    Factors system{0, std::vector<int32_t>(n), identity(n)}, small{0, {0, 1, 2, 3, 4, 5, 6}, identity(7)};
    std::iota(system.index.begin(), system.index.end(), 0);
    // The first row lies above the diagonal and enters the back substitution, the last one below
    // it and enters the forward one. Both keep a 1 on the diagonal.
    std::copy(row.begin(), row.end(), system.lu.begin());
    std::copy(row.begin(), row.end(), system.lu.end() - n);
    std::copy(shortRow.begin(), shortRow.end(), small.lu.begin() + 4 * 7);
    Values b(n, 1);
    b.back() = 0;

    // By variant, then without and with gaps: the first and last unknown of system, and unknown 4
    // of small. Variant 0 adds from left to right: 1 - 5 = -4, 0 - 5 = -5, and m + 1 - m + 1 = 1
    // gives -1.
    const double expected[7][2][3] = {{{-4, -5, -1}, {-4, -5, -1}},     {{-12, -13, -1}, {-12, -13, -1}},
                                      {{-12, -13, -1}, {-12, -13, -1}}, {{-10, -12, -2}, {-6, -8, -2}},
                                      {{-12, -13, -1}, {-12, -13, -1}}, {{-8, -9, -1}, {-12, -15, -2}},
                                      {{-8, -9, -1}, {-10, -15, -2}}};
    forEachVariant([&](int variant) {
        for (const int gaps : {0, 1}) {
            const double *const e = expected[variant][gaps];
            const Values x = solve(system, b, gaps);
            EXPECT_EQ(x.front(), e[0]);
            EXPECT_EQ(x.back(), e[1]);
            EXPECT_EQ(solve(small, {1, 1, 1, 1, 0, 0, 0}, gaps)[4], e[2]);
        }
        // Orders 3 to 6 have an order of their own, too.
        const Factors four{0, {0, 1, 2, 3}, {1, m, 1, m, 0, 1, 0, 0, 0, 0, 1, 0, 1, m, -m, 1}};
        // The products are subtracted from right to left. The last unknown is 0 + m - m - 1 = -1.
        // For the first, 1 + m rounds to m, and m - 1 - m = -1, where exact sums would give 0.
        EXPECT_EQ(solve(four, {1, 1, 1, 0}), (Values{-1, 1, 1, -1}));
    });
}

TEST(LU, DividesWithoutOverflow) {
    forEachVariant([](int) {
        Values a = identity(4);
        // x[2] is 1e-150, so x[0] is -(1e200 * 1e-150) / 1e-200 = -1e250. Dividing the row by its
        // pivot first would give 1e400, beyond the range of a double.
        a[0] = 1e-200, a[2] = 1e200;
        EXPECT_DOUBLE_EQ(solve(decompose(a), {0, 0, 1e-150, 0})[0], -1e250);
    });
}

TEST(LU, ChecksItsArguments) {
    forEachVariant([](int) {
        const double a = 2, b = 6;
        double lu = 0, x = 0;
        int32_t index = 0;
        // A null pointer is reported before the bad size, and the size before the bad strides,
        // though all are wrong at once.
        EXPECT_EQ(kromLUDecomp_m_64f(&a, 0, 0, nullptr, &lu, 0, 0, 0), kroStatusNullPointer);
        EXPECT_EQ(kromLUDecomp_m_64f(&a, 0, 0, &index, &lu, 0, 0, 0), kroStatusBadSize);
        EXPECT_EQ(kromLUBackSubst_mv_64f(&lu, 0, 0, &index, nullptr, 0, &x, 0, 0), kroStatusNullPointer);
        EXPECT_EQ(kromLUBackSubst_mv_64f(&lu, 0, 0, &index, &b, 0, &x, 0, 0), kroStatusBadSize);
        // Zero, less than a double, no multiple of 8, and negative, each for one stride at a time.
        for (const int bad : {0, 4, 12, -8})
            for (int i = 0; i < 4; i++) {
                int s[] = {8, 8, 8, 8};
                s[i] = bad;
                EXPECT_EQ(kromLUDecomp_m_64f(&a, s[0], s[1], &index, &lu, s[2], s[3], 1), kroStatusBadStride);
                EXPECT_EQ(kromLUBackSubst_mv_64f(&a, s[0], s[1], &index, &b, s[2], &x, s[3], 1), kroStatusBadStride);
            }
        EXPECT_EQ(lu, 0);
        EXPECT_EQ(x, 0);
    });
}

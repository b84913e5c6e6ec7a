/*
 * Solves random systems of orders 1 to 60 with the library and with LAPACK's dgesv_, then compares
 * the row order exactly and the solution within a tolerance.
 */
#include <numeric>

#include "testing.h"

extern "C" void dgesv_(const int *n, const int *columns, double *a, const int *aStep, int *exchanges, double *b,
                       const int *bStep, int *info);

TEST(LUPeer, SamePivotsAndSolutionAsLapack) {
    forEachVariant([](int) {
        for (int n = 1; n <= 60; n++) {
            SCOPED_TRACE(n);
            std::vector<double> a(n * n), b(n), lu(n * n), x(n);
            for (double &v : a) v = randomBetween(-1.0, 1.0);
            for (double &v : b) v = randomBetween(-1.0, 1.0);
            std::vector<int32_t> index(n), exchanges(n), expected(n);
            // LAPACK stores columns.
            ASSERT_EQ(kromLUDecomp_m_64f(a.data(), 8, 8 * n, index.data(), lu.data(), 8, 8 * n, n), kroStatusOk);
            ASSERT_EQ(kromLUBackSubst_mv_64f(lu.data(), 8, 8 * n, index.data(), b.data(), 8, x.data(), 8, n),
                      kroStatusOk);
            const int one = 1;
            int info;
            // Comes after the library's calls, since it overwrites a with the factors and b with
            // the solution.
            dgesv_(&n, &one, a.data(), &n, exchanges.data(), b.data(), &n, &info);
            std::iota(expected.begin(), expected.end(), 0);
            // exchanges counts rows from 1 and is replayed in order: {3, 3, 3} turns 0, 1, 2 into
            // 2, 1, 0 and then into 2, 0, 1.
            for (int i = 0; i < n; i++) std::swap(expected[i], expected[exchanges[i] - 1]);
            ASSERT_EQ(index, expected);
            for (int i = 0; i < n; i++) ASSERT_NEAR(x[i], b[i], 1e-9 * (1 + std::abs(b[i])));
        }
    });
}

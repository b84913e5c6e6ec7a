// Factors a matrix and solves one system, beside LAPACK.
#include <benchmark/benchmark.h>
#include <kro/kro.h>

#include <random>
#include <vector>

// Fortran linkage: every argument is a pointer, even the sizes. The factors replace a and the
// solution replaces b.
extern "C" void dgesv_(const int *n, const int *columns, double *a, const int *aStep, int *exchanges, double *b,
                       const int *bStep, int *info);

namespace {

struct System {
    int n;
    std::vector<double> a, lu, b, x;
    std::vector<int> index;

    // The fixed seed gives both libraries the same numbers for a given n. Copying a into lu only
    // sets its size here, as the random values come later.
    explicit System(int n) : n(n), a(n * n), lu(a), b(n), x(n), index(n) {
        std::mt19937 random(1);
        std::uniform_real_distribution<double> element(-1, 1);
        for (double &v : a) v = element(random);
        for (double &v : b) v = element(random);
    }
};

template <class F>
void add(const char *library, int n, F solve) {
    benchmark::RegisterBenchmark(("LU" + std::to_string(n) + library).c_str(), [=](benchmark::State &state) {
        System s(n);
        for (auto _ : state) solve(s);
        state.SetItemsProcessed(state.iterations());
    });
}

const auto kBenchmarks = [] {
    for (const int n : {2, 3, 4, 6, 8, 16, 64, 256}) {
        add("/kro", n, [](System &s) {
            // Steps are in bytes, 8 for each double. The results go to lu and x, so a and b serve
            // every iteration without a copy.
            kromLUDecomp_m_64f(s.a.data(), 8 * s.n, 8, s.index.data(), s.lu.data(), 8 * s.n, 8, s.n);
            kromLUBackSubst_mv_64f(s.lu.data(), 8 * s.n, 8, s.index.data(), s.b.data(), 8, s.x.data(), 8, s.n);
        });
        add("/LAPACK", n, [](System &s) {
            const int one = 1;
            int info;
            // dgesv_ destroys its inputs, so they are copied anew each time and the copying is
            // timed. The sizes already match, so nothing is allocated.
            s.lu = s.a, s.x = s.b;
            dgesv_(&s.n, &one, s.lu.data(), &s.n, s.index.data(), s.x.data(), &s.n, &info);
        });
    }
    return 0;
}();

}  // namespace

// Systems of linear equations: Gaussian elimination with partial pivoting makes L and U of a matrix, and substitution,
// forward through L and backward through U, solves it for a right-hand side.
//
// Rows stay where they are: pIndex tells which one is the k-th of the factors. Orders 3 to 6 have routines of their
// own, which work in a local copy. They accept smaller pivots, compute the last multiplier as a quotient, and leave
// other things behind when a matrix turns out singular.
#include <cmath>

#include "core/arithmetic.h"

namespace kro::KRO_VARIANT {

namespace {

// Strides are in bytes; that of neighbours is a constant.
using Neighbours = std::integral_constant<ptrdiff_t, sizeof(double)>;

template <class T, class Stride>
struct Elements {
    T *p;
    Stride stride;

    auto &operator[](ptrdiff_t i) const { return *anyAddress(rowAt(p, stride, i)); }
};

template <class T, class Stride>
struct Matrix {
    T *p;
    ptrdiff_t rowStride;
    Stride stride;

    Elements<T, Stride> operator[](ptrdiff_t i) const { return {rowAt(p, rowStride, i), stride}; }
};

template <class... S>
bool anyBadStride(S... strides) {
    return (... || (strides < 1 || strides % 8));
}

// The first place in the order, from k on, whose row has the largest magnitude in column k. NaN is never larger.
template <class M>
ptrdiff_t findPivot(const M &m, const int32_t *pIndex, ptrdiff_t k, ptrdiff_t n) {
    ptrdiff_t pivot = k;
    for (ptrdiff_t i = k + 1; i < n; i++)
        if (std::fabs(m[pIndex[i]][k].v) > std::fabs(m[pIndex[pivot]][k].v)) pivot = i;
    return pivot;
}

template <class T>
inline void exchange(T &a, T &b) {
    const T t = a;
    a = b, b = t;
}

template <int n>
KroStatus LUDecompBody64f(Matrix<const double, ptrdiff_t> src, int32_t *pIndex, Matrix<double, ptrdiff_t> dst) {
    double copy[n][n];
    const Matrix<double, Neighbours> a{copy[0], sizeof copy[0], {}};
    for (int i = 0; i < n; i++)
        for (int j = 0; j < n; j++) copy[i][j] = src[i][j].v;
    int32_t index[n];
    for (int i = 0; i < n; i++) pIndex[i] = index[i] = i;
    for (int k = 0; k < n; k++) {
        const ptrdiff_t pivot = findPivot(a, index, k, n);
        exchange(index[k], index[pivot]);
        pIndex[pivot] = index[pivot];
        pIndex[k] = index[k];
        const double *pivotRow = copy[index[k]];
        if (std::fabs(pivotRow[k]) < 0x1p-1021) return kroStatusSingularMatrix;
        for (int j = 0; j < n; j++) dst[index[k]][j].v = pivotRow[j];
        const double reciprocal = 1 / pivotRow[k];
        for (int i = k + 1; i < n; i++) {
            double *row = copy[index[i]];
            row[k] = k == n - 2 ? row[k] / pivotRow[k] : row[k] * reciprocal;
            for (int j = k + 1; j < n; j++) row[j] = multiplyAdd(-row[k], pivotRow[j], row[j]);
        }
    }
    return kroStatusOk;
}

template <class Stride>
KroStatus LUDecompGeneral64f(Matrix<const double, ptrdiff_t> src, int32_t *pIndex, Matrix<double, Stride> dst,
                             ptrdiff_t n) {
    const auto isSingular = [](double pivot) { return std::fabs(pivot) <= 0x1p-52; };
    for (ptrdiff_t i = 0; i < n; i++) {
        pIndex[i] = static_cast<int32_t>(i);
        for (ptrdiff_t j = 0; j < n; j++) dst[i][j].v = src[i][j].v;
    }
    for (ptrdiff_t k = 0; k < n - 1; k++) {
        const ptrdiff_t pivot = findPivot(dst, pIndex, k, n);
        if (isSingular(dst[pIndex[pivot]][k].v)) return kroStatusSingularMatrix;
        exchange(pIndex[k], pIndex[pivot]);
        const auto pivotRow = dst[pIndex[k]];
        const double reciprocal = 1 / pivotRow[k].v;
        for (ptrdiff_t i = k + 1; i < n; i++) {
            const auto row = dst[pIndex[i]];
            const double factor = row[k].v * reciprocal;
            row[k].v = factor;
#pragma GCC ivdep
            for (ptrdiff_t j = k + 1; j < n; j++) row[j].v = multiplyAdd(-factor, pivotRow[j].v, row[j].v);
        }
    }
    return isSingular(dst[pIndex[n - 1]][n - 1].v) ? kroStatusSingularMatrix : kroStatusOk;
}

// Substitution adds up products of a row and the vector. The order of the additions decides about the last bits of a
// solution, and every variant keeps to its own: most make partial sums, as many as some registers hold, of whole blocks
// of products, and then add the rest one by one. `product` is a function of the column.

template <class Product>
double addInOrder(double sum, Product product, ptrdiff_t from, ptrdiff_t to) {
    for (; from < to; from++) sum += product(from);
    return sum;
}

// Adds the columns by turns to two sums. A last one without a partner comes in the end.
template <class Product>
double addInPairs(double first, double second, Product product, ptrdiff_t from, ptrdiff_t to) {
    for (; from + 2 <= to; from += 2) {
        first += product(from);
        second += product(from + 1);
    }
    return addInOrder(first + second, product, from, to);
}

// The sums of all whole blocks of 4 * width products, lane by lane. `from` moves on to the rest.
template <int width, class Product>
void addBlocks(double (&lanes)[width], Product product, ptrdiff_t &from, ptrdiff_t to) {
    double part[4][width] = {};
    for (; to - from >= 4 * width; from += 4 * width)
        for (int i = 0; i < 4; i++)
            for (int j = 0; j < width; j++) part[i][j] += product(from + i * width + j);
    for (int j = 0; j < width; j++) lanes[j] = (part[0][j] + part[1][j]) + (part[2][j] + part[3][j]);
}

// Of each block of eight, the first product, the other even columns and the odd ones have a sum each. The rest follows
// from the last column down.
template <class Product>
double addInGroups(Product product, ptrdiff_t from, ptrdiff_t to) {
    double first = 0, odd = 0, even = 0;
    for (; to - from >= 8; from += 8) {
        first += product(from);
        for (int i = 1; i < 8; i += 2) odd += product(from + i);
        for (int i = 2; i < 8; i += 2) even += product(from + i);
    }
    double sum = first + odd + even;
    while (to > from) sum += product(--to);
    return sum;
}

enum class Pass { kForward, kBackward };

template <Pass pass, class Stride>
double dot(Elements<const double, Stride> row, Elements<double, Stride> x, ptrdiff_t from, ptrdiff_t to) {
    constexpr bool areNeighbours = std::is_same_v<Stride, Neighbours>;
    const auto product = [=](ptrdiff_t i) { return row[i].v * x[i].v; };
    if constexpr (kVariant == 0) {
        return addInOrder(0, product, from, to);
    } else if constexpr (kVariant == 3) {
        return areNeighbours ? addInGroups(product, from, to) : addInPairs(0, 0, product, from, to);
    } else if constexpr (areNeighbours && kVariant >= 5) {
        double lanes[4];
        addBlocks(lanes, product, from, to);
        return addInOrder((lanes[0] + lanes[2]) + (lanes[1] + lanes[3]), product, from, to);
    } else {
        double lanes[2];
        addBlocks(lanes, product, from, to);
        if (kVariant < 5) return addInOrder(lanes[0] + lanes[1], product, from, to);
        if (KRO_AVX2 && pass == Pass::kBackward) return addInPairs(lanes[0], lanes[1], product, from, to);
        return addInPairs(lanes[0] + lanes[1], 0, product, from, to);
    }
}

template <class Stride>
void LUBackSubstGeneral64f(Matrix<const double, Stride> lu, const int32_t *pIndex, Elements<const double, ptrdiff_t> b,
                           Elements<double, Stride> x, ptrdiff_t n) {
    const bool inPlace = b.p == x.p && b.stride == x.stride;
    if (inPlace) {
        // Into the order of the pivots. Where an entry has been moved, the order leads on to it; a broken one ends too.
        for (ptrdiff_t i = 0; i < n; i++) {
            ptrdiff_t j = pIndex[i];
            for (ptrdiff_t steps = 0; j < i && steps < n; steps++) j = pIndex[j];
            exchange(x[i], x[j]);
        }
    }
    for (ptrdiff_t i = 0; i < n; i++) {
        const double start = inPlace ? x[i].v : b[pIndex[i]].v;
        x[i].v = start - dot<Pass::kForward>(lu[pIndex[i]], x, 0, i);
    }
    for (ptrdiff_t i = n - 1; i >= 0; i--) {
        const auto row = lu[pIndex[i]];
        x[i].v = (x[i].v - dot<Pass::kBackward>(row, x, i + 1, n)) / row[i].v;
    }
}

// The order of the subtractions is part of the result.
template <int n>
void LUBackSubstBody64f(Matrix<const double, ptrdiff_t> lu, const int32_t *pIndex, Elements<const double, ptrdiff_t> b,
                        Elements<double, ptrdiff_t> x) {
    double y[n];
    const auto subtract = [&](int i, int j) { y[i] = multiplyAdd(-lu[pIndex[i]][j].v, y[j], y[i]); };
    for (int i = 0; i < n; i++) {
        y[i] = b[pIndex[i]].v;
        for (int j = 1; j < i; j++) subtract(i, j);
        if (i > 0) subtract(i, 0);
    }
    for (int i = n - 1; i >= 0; i--) {
        const bool lastFirst = n > 3 && i < n - 1;
        if (lastFirst) subtract(i, n - 1);
        for (int j = i + 1; j < n - lastFirst; j++) subtract(i, j);
        y[i] /= lu[pIndex[i]][i].v;
    }
    for (int i = 0; i < n; i++) x[i].v = y[i];
}

}  // namespace

KroStatus KRO_CALL kromLUDecomp_m_64f(const double *pSrc, int32_t srcStride1, int32_t srcStride2, int32_t *pIndex,
                                      double *pDst, int32_t dstStride1, int32_t dstStride2, int32_t order) {
    if (anyNull(pSrc, pDst, pIndex)) return kroStatusNullPointer;
    if (order < 1) return kroStatusBadSize;
    if (anyBadStride(srcStride1, srcStride2, dstStride1, dstStride2)) return kroStatusBadStride;
    const Matrix<const double, ptrdiff_t> src{pSrc, srcStride1, srcStride2};
    const Matrix<double, ptrdiff_t> dst{pDst, dstStride1, dstStride2};
    switch (order) {
        case 3:
            return LUDecompBody64f<3>(src, pIndex, dst);
        case 4:
            return LUDecompBody64f<4>(src, pIndex, dst);
        case 5:
            return LUDecompBody64f<5>(src, pIndex, dst);
        case 6:
            return LUDecompBody64f<6>(src, pIndex, dst);
    }
    if (dstStride2 != Neighbours::value) return LUDecompGeneral64f(src, pIndex, dst, order);
    return LUDecompGeneral64f(src, pIndex, Matrix<double, Neighbours>{pDst, dstStride1, {}}, order);
}

KroStatus KRO_CALL kromLUBackSubst_mv_64f(const double *pLU, int32_t luStride1, int32_t luStride2,
                                          const int32_t *pIndex, const double *pB, int32_t bStride2, double *pDst,
                                          int32_t dstStride2, int32_t order) {
    if (anyNull(pLU, pB, pDst, pIndex)) return kroStatusNullPointer;
    if (order < 1) return kroStatusBadSize;
    if (anyBadStride(luStride1, luStride2, bStride2, dstStride2)) return kroStatusBadStride;
    const Matrix<const double, ptrdiff_t> lu{pLU, luStride1, luStride2};
    const Elements<const double, ptrdiff_t> b{pB, bStride2};
    const Elements<double, ptrdiff_t> x{pDst, dstStride2};
    switch (order) {
        case 3:
            LUBackSubstBody64f<3>(lu, pIndex, b, x);
            break;
        case 4:
            LUBackSubstBody64f<4>(lu, pIndex, b, x);
            break;
        case 5:
            LUBackSubstBody64f<5>(lu, pIndex, b, x);
            break;
        case 6:
            LUBackSubstBody64f<6>(lu, pIndex, b, x);
            break;
        default:
            if (luStride2 == Neighbours::value && bStride2 == Neighbours::value && dstStride2 == Neighbours::value)
                LUBackSubstGeneral64f(Matrix<const double, Neighbours>{pLU, luStride1, {}}, pIndex, b, {pDst, {}},
                                      order);
            else
                LUBackSubstGeneral64f(lu, pIndex, b, x, order);
    }
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

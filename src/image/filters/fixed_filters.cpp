#include "image/filters/filter_rows.h"

namespace kro::KRO_VARIANT {

using namespace filters;

namespace {

// Every mask is symmetric, so a quarter says it all: weight[j][i] lies j rows and i pixels from the window's corner.
template <int r, int d>
struct Window {
    static constexpr int radius = r, divisor = d;
};

struct Gauss3x3 : Window<1, 16> {
    static constexpr int weight[2][2] = {{1, 2}, {2, 4}};
};
struct Lowpass3x3 : Window<1, 9> {
    static constexpr int weight[2][2] = {{1, 1}, {1, 1}};
};
struct Laplace3x3 : Window<1, 1> {  // the 3x3 high-pass too
    static constexpr int weight[2][2] = {{-1, -1}, {-1, 8}};
};
struct Gauss5x5 : Window<2, 571> {
    static constexpr int weight[3][3] = {{2, 7, 12}, {7, 31, 52}, {12, 52, 127}};
};
struct Lowpass5x5 : Window<2, 25> {
    static constexpr int weight[3][3] = {{1, 1, 1}, {1, 1, 1}, {1, 1, 1}};
};
struct Hipass5x5 : Window<2, 1> {
    static constexpr int weight[3][3] = {{-1, -1, -1}, {-1, -1, -1}, {-1, -1, 24}};
};
struct Laplace5x5 : Window<2, 1> {
    static constexpr int weight[3][3] = {{-1, -3, -4}, {-3, 0, 6}, {-4, 6, 20}};
};

// The narrowest type that holds the sums: its width decides the speed.
template <class Mask>
using SumOf = std::conditional_t<(Mask::divisor > 257), uint32_t,
                                 std::conditional_t<(Mask::weight[0][0] < 0), int16_t, uint16_t>>;

// What a source row adds, at p, to a destination row that sees it through row j of the mask.
template <class Mask, int j, int channels>
inline int share(const uint8_t *p) {
    constexpr int r = Mask::radius;
    int sum = Mask::weight[j][r] * p[0] + Mask::weight[j][0] * (p[-r * channels] + p[r * channels]);
    if constexpr (r == 2) sum += Mask::weight[j][1] * (p[-channels] + p[channels]);
    return sum;
}

// The nearest whole number to sum / divisor; of two, the even one.
template <int divisor, class Sum>
inline uint8_t toSample(Sum sum) {
    if constexpr (divisor == 1)
        return saturate<uint8_t>(sum);
    else if constexpr (divisor % 2)
        return static_cast<Sum>(sum + divisor / 2) / divisor;
    else
        return static_cast<Sum>(sum + divisor / 2 - 1 + sum / divisor % 2) / divisor;
}

template <class Mask, int channels>
void addRow(const uint8_t *__restrict src, SumOf<Mask> *waiting, uint8_t *__restrict dst, ptrdiff_t length) {
    using Sum = SumOf<Mask>;
    constexpr int last = 2 * Mask::radius - 1;
#pragma GCC ivdep  // the waiting rows lie `length` apart
    for (ptrdiff_t x = 0; x < length; x++) {
        Sum *const sums = waiting + x;
        dst[x] = toSample<Mask::divisor>(static_cast<Sum>(sums[0] + share<Mask, 0, channels>(src + x)));
        sums[0] = static_cast<Sum>(sums[length] + share<Mask, 1, channels>(src + x));
        if constexpr (last == 3) {
            sums[length] = static_cast<Sum>(sums[2 * length] + share<Mask, 2, channels>(src + x));
            sums[2 * length] = static_cast<Sum>(sums[3 * length] + share<Mask, 1, channels>(src + x));
        }
        sums[last * length] = static_cast<Sum>(share<Mask, 0, channels>(src + x));
    }
}

template <class Small, class Large, int channels>
KroStatus filter(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep, ImageSize roiSize,
                 int32_t mask) {
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    if (roiSize.width < 1 || roiSize.height < 1) return kroStatusBadSize;
    if (srcStep < 1 || dstStep < 1) return kroStatusBadStep;
    if (mask == 33)
        return filterRows<1, SumOf<Small>>(pSrc, srcStep, pDst, dstStep, roiSize, channels, addRow<Small, channels>);
    if (mask == 55)
        return filterRows<2, SumOf<Large>>(pSrc, srcStep, pDst, dstStep, roiSize, channels, addRow<Large, channels>);
    return kroStatusBadMaskSize;
}

}  // namespace

#define KRO_FILTER(name, Small, Large, channels)                                                                     \
    KroStatus KRO_CALL name(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep, ImageSize roiSize, \
                            int32_t mask) {                                                                          \
        return filter<Small, Large, channels>(pSrc, srcStep, pDst, dstStep, roiSize, mask);                          \
    }

KRO_FILTER(kroiFilterGauss_8u_C1R, Gauss3x3, Gauss5x5, 1)
KRO_FILTER(kroiFilterGauss_8u_C3R, Gauss3x3, Gauss5x5, 3)
KRO_FILTER(kroiFilterGauss_8u_C4R, Gauss3x3, Gauss5x5, 4)
KRO_FILTER(kroiFilterHipass_8u_C1R, Laplace3x3, Hipass5x5, 1)
KRO_FILTER(kroiFilterHipass_8u_C3R, Laplace3x3, Hipass5x5, 3)
KRO_FILTER(kroiFilterHipass_8u_C4R, Laplace3x3, Hipass5x5, 4)
KRO_FILTER(kroiFilterLaplace_8u_C1R, Laplace3x3, Laplace5x5, 1)
KRO_FILTER(kroiFilterLaplace_8u_C3R, Laplace3x3, Laplace5x5, 3)
KRO_FILTER(kroiFilterLaplace_8u_C4R, Laplace3x3, Laplace5x5, 4)
KRO_FILTER(kroiFilterLowpass_8u_C1R, Lowpass3x3, Lowpass5x5, 1)
KRO_FILTER(kroiFilterLowpass_8u_C3R, Lowpass3x3, Lowpass5x5, 3)

}  // namespace kro::KRO_VARIANT

// Halving and doubling the resolution of chroma planes.
#include "simd/words.h"

namespace kro::KRO_VARIANT {

namespace {

// What is added to the sums of even and odd destination samples before they are divided.
struct Rounding {
    int even, odd;
};
// Upsampling H2V1 has one row as near and far, so a sum ending in a half goes down at even samples
// and up at odd ones: samples 10 and 12 give 168 sixteenths, (168 + 4) >> 4 = 10 but (168 + 8) >>
// 4 = 11. With H2V2 it is the other way round, as 8 completes such a sum and 7 doesn't.
constexpr Rounding kUpH2V1{4, 8}, kUpH2V2{8, 7};

// The order decides which status a caller gets when several arguments are bad: the source's
// pointer, step and size come before those of the destination. The two sizes aren't compared. The
// loops of the callers follow dstSize alone, so the source has to hold what that asks for.
KroStatus checkPlanes(const void *pSrc, int32_t srcStep, ImageSize srcSize, const void *pDst, int32_t dstStep,
                      ImageSize dstSize) {
    if (!pSrc) return kroStatusNullPointer;
    if (srcStep < 1) return kroStatusBadStep;
    if (srcSize.width < 1 || srcSize.height < 1) return kroStatusBadSize;
    if (!pDst) return kroStatusNullPointer;
    if (dstStep < 1) return kroStatusBadStep;
    return dstSize.width < 1 || dstSize.height < 1 ? kroStatusBadSize : kroStatusOk;
}

// The means of two samples of one row, or of two of each row.
template <int rows>
void SampleDownRowKernel(const uint8_t *upper, const uint8_t *lower, uint8_t *dst, ptrdiff_t dstWidth,
                         Rounding rounding) {
    // Counts destination samples. The plain loop goes on where the vectors stop.
    ptrdiff_t x = 0;
#if KRO_WORDS
    constexpr ptrdiff_t n = sizeof(Vector);
    // The upper half of each 32 bits is the odd word. As x grows by an even n, odd words stay odd
    // destination samples.
    const Words bias = KRO_V(set1_epi32)(rounding.odd << 16 | rounding.even);
    for (; x + n <= dstWidth; x += n) {
        const auto means = [&](ptrdiff_t i) {
            // With one row `lower` is null and must not be read, which the choice on `rows`
            // ensures. Shifting by `rows` divides by the 2 or 4 samples in the sum.
            const Words sum = sumPairs(loadVector(upper + i)) + bias;
            return (rows == 2 ? sum + sumPairs(loadVector(lower + i)) : sum) >> rows;
        };
        storeHalves(dst + x, dst + x + n / 2, toBytes(means(2 * x), means(2 * x + n)));
    }
#endif
    for (; x < dstWidth; x++) {
        const int sum = upper[2 * x] + upper[2 * x + 1] + (rows == 2 ? lower[2 * x] + lower[2 * x + 1] : 0);
        // With {0, 1}, a pair of 10 and 11 becomes 21 >> 1 = 10 at an even x and 22 >> 1 = 11 at
        // an odd one, so that halves don't all go the same way.
        dst[x] = (sum + (x % 2 ? rounding.odd : rounding.even)) >> rows;
    }
}

// Interpolation with weights of 3 and 1, down and across, in sixteenths. A plane that isn't doubled in height has the
// same row as near and far one.
struct SampleUpRowKernel {
    // The near row has the weight of 3. Both may be the same row, and then a column is four times
    // its sample.
    const uint8_t *nearRow, *farRow;
    uint8_t *dst;
    Rounding rounding;

    // At most 1020, so the weighted sum of two columns with rounding stays within 4088. That fits
    // a word, and after the shift by 4 it is 255 at most: nothing needs clamping.
    int column(ptrdiff_t i) const { return 3 * nearRow[i] + farRow[i]; }
    // The even destination sample of i, which leans to the neighbour before it. With kUpH2V1 and
    // samples 10, 20 in both rows, left(1, 0) is (3 * 80 + 40 + 4) >> 4 = 17.
    uint8_t left(ptrdiff_t i, ptrdiff_t neighbour) const {
        return (3 * column(i) + column(neighbour) + rounding.even) >> 4;
    }
    uint8_t right(ptrdiff_t i, ptrdiff_t neighbour) const {
        return (3 * column(i) + column(neighbour) + rounding.odd) >> 4;
    }

    // Reads one sample on either side, too.
    void interior(ptrdiff_t i, ptrdiff_t end) const {
#if KRO_WORDS
        constexpr ptrdiff_t n = sizeof(Vector);
        // The sums are twice as wide as the samples, so one vector of samples needs two of words.
        struct Columns {
            Words low, high;
        };
        const auto columns = [&](ptrdiff_t at) -> Columns {
            // The interleaved bytes have the near sample first, and the low byte of 0x103 is its
            // weight of 3; the far one gets 1.
            const Vector a = loadVector(nearRow + at), b = loadVector(farRow + at), weights = KRO_V(set1_epi16)(0x103);
            return {KRO_V(maddubs_epi16)(KRO_V(unpacklo_epi8)(a, b), weights),
                    KRO_V(maddubs_epi16)(KRO_V(unpackhi_epi8)(a, b), weights)};
        };
        for (; i + n <= end; i += n) {
            const Columns before = columns(i - 1), here = columns(i), after = columns(i + 1);
            const auto put = [&](ptrdiff_t at, Words l, Words c, Words r) {
                const Words three = c + c + c;
                // Even samples go to the low byte of each word and odd ones to the high byte,
                // which puts them in turn in memory. Neither exceeds 255, so they don't mix.
                storeLanes(dst + at, 32, ((three + l + rounding.even) >> 4 | (three + r + rounding.odd) >> 4 << 8).v);
            };
            // Unpacking works within 16-byte lanes: `low` has the first eight samples of each
            // lane, `high` the other eight. A lane's 16 samples become 32 bytes, hence lanes 32
            // apart and the high part 16 further on.
            put(2 * i, before.low, here.low, after.low);
            put(2 * i + 16, before.high, here.high, after.high);
        }
#endif
        for (; i < end; i++) dst[2 * i] = left(i, i - 1), dst[2 * i + 1] = right(i, i + 1);
    }

    // The region may lie inside a larger plane, so its outer samples blend with what is beyond it:
    // the samples at -1 and at dstWidth / 2 must be readable.
    void rowOfImage(ptrdiff_t dstWidth) const {
        interior(0, dstWidth / 2);
        // An odd width ends with an even sample. For a width of 5, dst[4] comes from samples 2 and
        // 1.
        if (dstWidth % 2) dst[dstWidth - 1] = left(dstWidth / 2, dstWidth / 2 - 1);
    }

    // Repeats the first and the last sample.
    void wholeRow(ptrdiff_t length) const {
        const ptrdiff_t last = length - 1;
        // An end sample is its own neighbour, so nothing outside the row is read.
        dst[0] = left(0, 0), dst[2 * last + 1] = right(last, last);
        // A single sample has both its results by now, and the lines below would need a second
        // one.
        if (last == 0) return;
        dst[1] = right(0, 1), dst[2 * last] = left(last, last - 1);
        interior(1, last);
    }
};

}  // namespace

KroStatus KRO_CALL kroiSampleDownH2V1_JPEG_8u_C1R(const uint8_t *pSrc, int32_t srcStep, ImageSize srcSize,
                                                  uint8_t *pDst, int32_t dstStep, ImageSize dstSize) {
    if (const KroStatus status = checkPlanes(pSrc, srcStep, srcSize, pDst, dstStep, dstSize)) return status;
    for (ptrdiff_t y = 0; y < dstSize.height; y++)
        SampleDownRowKernel<1>(rowAt(pSrc, srcStep, y), nullptr, rowAt(pDst, dstStep, y), dstSize.width, {1, 1});
    return kroStatusOk;
}

// Row y takes the source rows 2y and 2y + 1. Adding 3 before the division by 4 rounds any fraction
// up: a sum of 41 gives 11.
KroStatus KRO_CALL kroiSampleDownH2V2_JPEG_8u_C1R(const uint8_t *pSrc, int32_t srcStep, ImageSize srcSize,
                                                  uint8_t *pDst, int32_t dstStep, ImageSize dstSize) {
    if (const KroStatus status = checkPlanes(pSrc, srcStep, srcSize, pDst, dstStep, dstSize)) return status;
    for (ptrdiff_t y = 0; y < dstSize.height; y++)
        SampleDownRowKernel<2>(rowAt(pSrc, srcStep, 2 * y), rowAt(pSrc, srcStep, 2 * y + 1), rowAt(pDst, dstStep, y),
                               dstSize.width, {3, 3});
    return kroStatusOk;
}

// The last sample of an odd length belongs to no pair. It is left out, and the status says so
// although the row has been written.
KroStatus KRO_CALL kroiSampleDownRowH2V1_Box_JPEG_8u_C1(const uint8_t *pSrc, int32_t srcLen, uint8_t *pDst) {
    if (!pSrc || !pDst) return kroStatusNullPointer;
    if (srcLen < 2) return kroStatusBadSize;
    SampleDownRowKernel<1>(pSrc, nullptr, pDst, srcLen / 2, {0, 1});
    return srcLen % 2 ? kroStatusOddLength : kroStatusOk;
}

KroStatus KRO_CALL kroiSampleDownRowH2V2_Box_JPEG_8u_C1(const uint8_t *pSrc1, const uint8_t *pSrc2, int32_t srcLen,
                                                        uint8_t *pDst) {
    if (!pSrc1 || !pSrc2 || !pDst) return kroStatusNullPointer;
    if (srcLen < 1) return kroStatusBadSize;
    // A sum of 42 gives 10 at even samples and 11 at odd ones.
    SampleDownRowKernel<2>(pSrc1, pSrc2, pDst, srcLen / 2, {1, 2});
    return kroStatusOk;
}

KroStatus KRO_CALL kroiSampleUpH2V1_JPEG_8u_C1R(const uint8_t *pSrc, int32_t srcStep, ImageSize srcSize, uint8_t *pDst,
                                                int32_t dstStep, ImageSize dstSize) {
    if (const KroStatus status = checkPlanes(pSrc, srcStep, srcSize, pDst, dstStep, dstSize)) return status;
    for (ptrdiff_t y = 0; y < dstSize.height; y++) {
        const uint8_t *src = rowAt(pSrc, srcStep, y);
        SampleUpRowKernel{src, src, rowAt(pDst, dstStep, y), kUpH2V1}.rowOfImage(dstSize.width);
    }
    return kroStatusOk;
}

KroStatus KRO_CALL kroiSampleUpH2V2_JPEG_8u_C1R(const uint8_t *pSrc, int32_t srcStep, ImageSize srcSize, uint8_t *pDst,
                                                int32_t dstStep, ImageSize dstSize) {
    if (const KroStatus status = checkPlanes(pSrc, srcStep, srcSize, pDst, dstStep, dstSize)) return status;
    for (ptrdiff_t y = 0; y < dstSize.height; y++) {
        // Even rows lean to the source row above, odd ones to that below: y = 3 has row 1 as near
        // and row 2 as far. Row 0 uses the row before pSrc, which must be readable.
        const uint8_t *nearRow = rowAt(pSrc, srcStep, y / 2), *farRow = rowAt(nearRow, srcStep, y % 2 ? 1 : -1);
        SampleUpRowKernel{nearRow, farRow, rowAt(pDst, dstStep, y), kUpH2V2}.rowOfImage(dstSize.width);
    }
    return kroStatusOk;
}

// Writes 2 * srcLen samples and, unlike the function for planes, reads only the row itself.
KroStatus KRO_CALL kroiSampleUpRowH2V1_Triangle_JPEG_8u_C1(const uint8_t *pSrc, int32_t srcLen, uint8_t *pDst) {
    if (!pSrc || !pDst) return kroStatusNullPointer;
    if (srcLen < 1) return kroStatusBadSize;
    SampleUpRowKernel{pSrc, pSrc, pDst, kUpH2V1}.wholeRow(srcLen);
    return kroStatusOk;
}

// One call makes one destination row: pSrc1 is the near source row and pSrc2 the far one, above or
// below, as the caller chooses.
KroStatus KRO_CALL kroiSampleUpRowH2V2_Triangle_JPEG_8u_C1(const uint8_t *pSrc1, const uint8_t *pSrc2, int32_t srcLen,
                                                           uint8_t *pDst) {
    if (!pSrc1 || !pSrc2 || !pDst) return kroStatusNullPointer;
    if (srcLen < 1) return kroStatusBadSize;
    SampleUpRowKernel{pSrc1, pSrc2, pDst, kUpH2V2}.wholeRow(srcLen);
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

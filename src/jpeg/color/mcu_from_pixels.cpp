// Pixels to the 8x8 blocks of one minimum coded unit.
#include "color/pixel_vectors.h"
#include "color/ycbcr_rules.h"
#include "jpeg/color/mcu.h"

namespace kro::KRO_VARIANT {

using namespace color;

namespace {

// Adds nothing before fractions are cut, neither to luma nor to chroma, so both round down.
template <int n>
using McuFloor = Linear<kWeights16, n, 0, 0, -128, 0>;

// half: what is added to chroma before its fraction is cut.
template <int n, int half = 8192>
using McuRound = Linear<kWeights14, n, 8192, half << n, -128, 0>;

// Pixels that are YCbCr already: only the chroma of neighbours is averaged.
template <int n>
struct McuSeparate {
    // The pixels are read as Rgb, so r is Y, g is Cb and b is Cr. Taking off 128 centres the
    // samples around zero, from -128 to 127.
    template <class T>
    static T y(const Pixel<T> &p) {
        return p.r - 128;
    }
    // `s` is the sum of the pixels that share the sample, and the shift makes it their mean,
    // rounded down: with n = 2, a sum of 403 gives 100 and then -28.
    template <class T>
    static T cb(const Pixel<T> &s) {
        return (s.g >> n) - 128;
    }
    template <class T>
    static T cr(const Pixel<T> &s) {
        return (s.b >> n) - 128;
    }
};

#if KRO_WORDS

// Each 16-byte lane holds two runs of eight pixels: a row of a unit that is 16 wide, or two rows of one that is 8 wide.
// The second run belongs to the next block or, behind the first runs of all lanes, further down in the same one. Two
// rows whose chroma is averaged come one after the other.
template <class F, class Rule, int h, int v>
void ToYCbCrMcuKernel(const uint8_t *src, ptrdiff_t step, McuPlanes dst) {
    // Rows done in one pass. A unit 8 wide fits two rows into each lane; one 16 wide fills a lane
    // with one row, and v such vectors are needed for its chroma.
    constexpr int rows = h == 1 ? 2 * kLanes : v * kLanes;
    // In bytes. With h = 1 the second runs are the rows after those of the first runs; else they
    // go to the block on the right. Neighbouring lanes are v rows apart, because the rows between
    // them come with another j.
    constexpr ptrdiff_t toSecondRun = h == 1 ? kLanes * kBlockRow : kBlockSize, toSecondLane = v * kBlockRow;
    const auto put = [](int16_t *block, ptrdiff_t index, Words firstRun, Words secondRun) {
        char *p = reinterpret_cast<char *>(block) + 2 * index;
        storeLanes<toSecondLane>(p, firstRun.v);
        storeLanes<toSecondLane>(p + toSecondRun, secondRun.v);
    };
    for (int row = 0; row < 8 * v; row += rows) {
        // Starts again with each pass, since a pass completes its rows of chroma.
        Pixel<Words> sum{0, 0, 0, 0};
        for (int j = 0; j < v; j++) {
            // For h = 2, row 8 has the index 64 * 2 = 128: the lower half of the unit starts at
            // the third block, and its second runs go to the fourth.
            const ptrdiff_t index = lumaIndex<h>(row + j, 0);
            // With h = 2, v = 2 and two lanes, the first pass loads rows 0 and 2, then 1 and 3, so
            // that equal lanes of both vectors share their chroma.
            const Pixel<Bytes> c = loadPixels<F, (h == 2)>(src + step * (row + j), v * step, kLanes * step);
            const Pixel<Words> low = lowWords(c), high = highWords(c);
            put(dst[0], index, Rule::y(low), Rule::y(high));
            // Black isn't converted or averaged. It has luma's full resolution and thus luma's
            // index.
            if constexpr (F::kInks) put(dst[3], index, lowWords(c.k) - 128, highWords(c.k) - 128);
            if constexpr (h == 1) {
                // Without neighbours to average, chroma lies at the same index as luma.
                put(dst[1], index, Rule::cb(low), Rule::cb(high));
                put(dst[2], index, Rule::cr(low), Rule::cr(high));
            } else {
                // Adds neighbours across, and over j those below. Four samples make 1020 at most,
                // which fits a word; the division is left to the rule, so that only one rounding
                // takes place.
                sum = sum + sumPairs(c);
            }
        }
        if constexpr (h == 2) {
            // row / v is the row of chroma: with v = 2, luma row 4 leads to chroma row 2, index
            // 16. One vector fills a row per lane.
            storeVector(anyAddress(dst[1]) + 8 * (row / v), Rule::cb(sum).v);
            storeVector(anyAddress(dst[2]) + 8 * (row / v), Rule::cr(sum).v);
        }
    }
}

#else

template <class F, class Rule, int h, int v>
void ToYCbCrMcuKernel(const uint8_t *src, ptrdiff_t step, McuPlanes dst) {
    const auto put = [&](int plane, ptrdiff_t index, int value) { anyAddress(dst[plane])[index].v = value; };
    // Goes by chroma samples: i is the place in the blocks of Cb and Cr, and k runs through the h
    // x v pixels that share it.
    for (int i = 0; i < 64; i++) {
        Pixel<int> sum{};
        for (int k = 0; k < h * v; k++) {
            // For h = v = 2, i = 9 and k = 3 this is row 2 + 1 and x 2 + 1, the lower right pixel
            // of its four.
            const ptrdiff_t row = i / 8 * v + k / h, x = i % 8 * h + k % h;
            const Pixel<int> c = readPixel<F>(&src, step * row, x);
            sum = sum + c;
            put(0, lumaIndex<h>(row, x), Rule::y(c));
            if constexpr (F::kInks) put(3, lumaIndex<h>(row, x), c.k - 128);
        }
        put(1, i, Rule::cb(sum));
        put(2, i, Rule::cr(sum));
    }
}

#endif

// The blocks that must be aligned for q1 and later variants to round to nearest; the others round down.
template <int... blocks>
struct IfAligned {
    // Without any blocks this is true for all addresses, so the default always takes the first
    // rule in toMcu.
    static bool holds(McuPlanes planes) { return aligned(planes[blocks]...); }
};

// half: what is added to chroma to round it.
template <class F, int h, int v, class Rounds = IfAligned<>, int half = 8192>
KroStatus toMcu(const void *pSrc, int32_t srcStep, McuPlanes pDst) {
    if (const KroStatus status = checkToMcu(pSrc, srcStep, pDst, F::kInks ? 4 : 3)) return status;
    // The bits by which a sum of h x v pixels exceeds a single one; the rules take them off again.
    constexpr int n = sharingBits(h, v);
    using Round = std::conditional_t<kVariant == 0, McuFloor<n>, McuRound<n, half>>;
    // Rows are counted in bytes from here on, also for pixels of 16 bits.
    const auto *src = static_cast<const uint8_t *>(pSrc);
    // The address of the blocks selects the rounding only; both ways fill the same places. In
    // variant 0 the two rules are the same.
    if (Rounds::holds(pDst))
        ToYCbCrMcuKernel<F, Round, h, v>(src, srcStep, pDst);
    else
        ToYCbCrMcuKernel<F, McuFloor<n>, h, v>(src, srcStep, pDst);
    return kroStatusOk;
}

}  // namespace

// The arguments after the sample type are those of toMcu: pixel format, h, v and, where the
// defaults don't fit, the alignment condition and the rounding of chroma.
#define KRO_TO_MCU(name, Sample, ...)                                              \
    KroStatus KRO_CALL name(const Sample *pSrc, int32_t srcStep, McuPlanes pDst) { \
        return toMcu<__VA_ARGS__>(pSrc, srcStep, pDst);                            \
    }
KRO_TO_MCU(kroiRGBToYCbCr444LS_MCU_8u16s_C3P3R, uint8_t, Rgb, 1, 1)
KRO_TO_MCU(kroiRGBToYCbCr422LS_MCU_8u16s_C3P3R, uint8_t, Rgb, 2, 1)
KRO_TO_MCU(kroiRGBToYCbCr411LS_MCU_8u16s_C3P3R, uint8_t, Rgb, 2, 2, IfAligned<0>)
KRO_TO_MCU(kroiBGRToYCbCr444LS_MCU_8u16s_C3P3R, uint8_t, Bgr, 1, 1)
KRO_TO_MCU(kroiBGRToYCbCr422LS_MCU_8u16s_C3P3R, uint8_t, Bgr, 2, 1)
KRO_TO_MCU(kroiBGRToYCbCr411LS_MCU_8u16s_C3P3R, uint8_t, Bgr, 2, 2, IfAligned<0>)
KRO_TO_MCU(kroiBGR555ToYCbCr444LS_MCU_16u16s_C3P3R, uint16_t, Bgr555, 1, 1)
KRO_TO_MCU(kroiBGR555ToYCbCr422LS_MCU_16u16s_C3P3R, uint16_t, Bgr555, 2, 1)
KRO_TO_MCU(kroiBGR555ToYCbCr411LS_MCU_16u16s_C3P3R, uint16_t, Bgr555, 2, 2)
KRO_TO_MCU(kroiBGR565ToYCbCr444LS_MCU_16u16s_C3P3R, uint16_t, Bgr565, 1, 1)
KRO_TO_MCU(kroiBGR565ToYCbCr422LS_MCU_16u16s_C3P3R, uint16_t, Bgr565, 2, 1)
KRO_TO_MCU(kroiBGR565ToYCbCr411LS_MCU_16u16s_C3P3R, uint16_t, Bgr565, 2, 2)
KRO_TO_MCU(kroiCMYKToYCCK444LS_MCU_8u16s_C4P4R, uint8_t, Cmyk, 1, 1, IfAligned<0, 1, 2, 3>, 8133)
KRO_TO_MCU(kroiCMYKToYCCK422LS_MCU_8u16s_C4P4R, uint8_t, Cmyk, 2, 1, IfAligned<0, 3>)
KRO_TO_MCU(kroiCMYKToYCCK411LS_MCU_8u16s_C4P4R, uint8_t, Cmyk, 2, 2, IfAligned<0, 3>)

#define KRO_SAMPLES_TO_MCU(name, h, v)                                                                 \
    KroStatus KRO_CALL name(const uint8_t *pSrc, int32_t srcStep, McuPlanes pDst) {                    \
        const KroStatus status = checkToMcu(pSrc, srcStep, pDst, 3);                                   \
        if (!status) ToYCbCrMcuKernel<Rgb, McuSeparate<sharingBits(h, v)>, h, v>(pSrc, srcStep, pDst); \
        return status;                                                                                 \
    }
KRO_SAMPLES_TO_MCU(kroiSampleDown444LS_MCU_8u16s_C3P3R, 1, 1)
KRO_SAMPLES_TO_MCU(kroiSampleDown422LS_MCU_8u16s_C3P3R, 2, 1)
KRO_SAMPLES_TO_MCU(kroiSampleDown411LS_MCU_8u16s_C3P3R, 2, 2)

// Rows of Y Cb Y Cr, 16 pixels wide.
KroStatus KRO_CALL kroiSplit422LS_MCU_8u16s_C2P3R(const uint8_t *pSrc, int32_t srcStep, McuPlanes pDst) {
    if (const KroStatus status = checkToMcu(pSrc, srcStep, pDst, 3)) return status;
    auto *y = anyAddress(pDst[0]), *cb = anyAddress(pDst[1]), *cr = anyAddress(pDst[2]);
#if KRO_WORDS
    for (ptrdiff_t row = 0; row < 8; row += kLanes) {
        const uint8_t *p = rowAt(pSrc, srcStep, row);
        // A row is 32 bytes: `left` has its first eight pixels and `right` the others, with one
        // row in each lane.
        const Words left = loadLanes(p, srcStep), right = loadLanes(p + 16, srcStep);
        // Y is the low byte of each word, Cb or Cr the high one.
        storeVector(y + 8 * row, ((left & 255) - 128).v);
        storeVector(y + 8 * row + 64, ((right & 255) - 128).v);
        // Packs the chroma of a whole row into one lane, Cb and Cr in turn, so that the low and
        // high bytes can be split once more. The mask clears what a shift of signed words may
        // bring in.
        const Words chroma = toBytes(left >> 8 & 255, right >> 8 & 255);
        storeVector(cb + 8 * row, ((chroma & 255) - 128).v);
        storeVector(cr + 8 * row, ((chroma >> 8 & 255) - 128).v);
    }
#else
    for (ptrdiff_t row = 0; row < 8; row++) {
        const uint8_t *p = rowAt(pSrc, srcStep, row);
        for (ptrdiff_t x = 0; x < 16; x++) y[lumaIndex<2>(row, x)].v = p[2 * x] - 128;
        for (ptrdiff_t x = 0; x < 8; x++) {
            // Two pixels share one Cb and one Cr, which are copied without averaging: x = 3 serves
            // pixels 6 and 7 with bytes 13 and 15.
            cb[8 * row + x].v = p[4 * x + 1] - 128;
            cr[8 * row + x].v = p[4 * x + 3] - 128;
        }
    }
#endif
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

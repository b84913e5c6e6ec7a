// The 8x8 blocks of one minimum coded unit to pixels.
#include "color/pixel_vectors.h"
#include "color/ycbcr_rules.h"
#include "jpeg/color/mcu.h"

namespace kro::KRO_VARIANT {

using namespace color;

namespace {

// 1.402 cr, -0.34414 cb - 0.71414 cr and 1.772 cb in units of 1/65536, rounded down. Samples may be any 16-bit values.
// Whole units are taken out of the weights, so that the rest fits 16 bits: 91881 = 65536 + 26345 and so on.
struct YCbCrPixelToBGR {
    // offsets() leaves the level out, so the kernel still adds 128 to each colour when it makes
    // bytes.
    static constexpr int kLevel = 128;

    template <class T>
    static Pixel<T> offsets(T cb, T cr) {
        // Red for cr = 100 is 100 + (100 * 26345 >> 16) = 140, against 140.2. Green's weight of cr
        // is 18734 / 65536 - 1 = -0.71414, and blue's of cb is 2 - 14942 / 65536 = 1.772. What
        // leaves 16 bits here wraps around; only the sum with luma saturates.
        return {wrapped(cr + multiply<16>(cr, 26345)), wrapped(weigh(cb, cr, -22554, 18734, 0, 16) - cr),
                wrapped(cb + cb + multiply<16>(cb, -14942)), 0};
    }
    template <class T>
    static Pixel<T> pixel(T y, const Pixel<T> &t) {
        return {addSaturated(y, t.r), addSaturated(y, t.g), addSaturated(y, t.b), t.k};
    }
};

// The same in units of 1/16384, rounded to nearest. Beyond the range of pictures it matters how the chroma's share is
// brought to 16 bits, and on ties whether green's is added or subtracted.
enum class Share { kSaturatedGreenAdded, kSaturated, kWrapped };

template <Share share>
struct McuInverseRound : AddToLuma {
    // The level of 128 is already part of the offsets, so it takes part in whatever wraps or
    // saturates here. In blue only the last addition of cb can overflow: for cb = 32767, b is
    // 32767 - 7472 + 128 = 25423.
    template <class T>
    static Pixel<T> offsets(T cb, T cr) {
        // 22970 / 2^14 = 1 + 13172 / 2^15 and 29032 / 2^14 = 2 - 7472 / 2^15
        const T r = multiplyRounded(cr, 13172), b = cb + multiplyRounded(cb, -7472) + 128;
        // Where green's share is subtracted, the level goes in with a minus: for cb = cr = 100 the
        // sum 1733800 + 8192 - 2097152 is -22 after the shift, and 0 - -22 = 22 is 128 less 106.
        constexpr int level = 128 << 14, half = 1 << 13;
        // On ties the two forms of green part by one. For cb = 4096 and cr = 0 the share is
        // 1409.5: subtracted it counts as 1410 and gives -1282, added it counts as 1409 and gives
        // -1281.
        if constexpr (share == Share::kWrapped)
            return {wrapped(cr + r + 128), 0 - weighWrapped(cb, cr, 5638, 11700, half - level, 14), wrapped(cb + b), 0};
        else
            return {addSaturated(addSaturated(cr, 128), r),
                    share == Share::kSaturated ? 0 - weigh(cb, cr, 5638, 11700, half - level, 14)
                                               : weigh(cb, cr, -5638, -11700, half + level, 14),
                    addSaturated(cb, b), 0};
    }
};

// Pixels that stay YCbCr.
struct McuJoined {
    // Luma and chroma are both still signed around 0, so all three values get the 128 in the
    // kernel.
    static constexpr int kLevel = 128;

    template <class T>
    static Pixel<T> offsets(T cb, T cr) {
        // Chroma travels in the places of green and blue; pixel() does not read red's place but
        // puts Y there.
        return {0, cb, cr, 0};
    }
    template <class T>
    static Pixel<T> pixel(T y, const Pixel<T> &t) {
        return {y, t.g, t.b, t.k};
    }
};

#if KRO_WORDS

// Each 16-byte lane holds two runs of eight pixels: a row of a unit that is 16 wide, whose second half comes from the
// next block, or two rows of one that is 8 wide. Rows are written from top to bottom: where they overlap, the lower one
// stays.
template <class F, class Rule, int h, int v>
void McuYCbCrToKernel(ConstMcuPlanes src, uint8_t *dst, ptrdiff_t step) {
    constexpr int rowsOfLane = 2 / h;
    // These distances are in bytes, as at() returns a byte pointer. An index counts samples of two
    // bytes, hence the factor of 2 there.
    constexpr ptrdiff_t toSecondRun = h == 1 ? kBlockRow : kBlockSize, toSecondLane = rowsOfLane * kBlockRow;
    const auto at = [&](int plane, ptrdiff_t index) { return reinterpret_cast<const char *>(src[plane]) + 2 * index; };
    for (int row = 0; row < 8 * v; row += rowsOfLane * kLanes) {
        const ptrdiff_t index = lumaIndex<h>(row, 0);
        const auto firstRun = [&](int plane) { return Words(loadLanes<toSecondLane>(at(plane, index))); };
        const auto secondRun = [&](int plane) {
            return Words(loadLanes<toSecondLane>(at(plane, index) + toSecondRun));
        };
        Pixel<Words> first, second;
        // Chroma is read at luma's index, which holds only while h == 1 goes with v == 1, as in
        // the instantiations below.
        if constexpr (h == 1) {
            first = Rule::offsets(firstRun(1), firstRun(2));
            second = Rule::offsets(secondRun(1), secondRun(2));
        } else {
            // With v == 2 two rows of luma share one of chroma: rows 2 and 3 both use chroma row
            // 1, so the distance is 0.
            constexpr ptrdiff_t toSecondChroma = v == 1 ? kBlockRow : 0;
            const auto chroma = [&](int plane) { return Words(loadLanes<toSecondChroma>(at(plane, 8 * (row / v)))); };
            const Pixel<Words> shared = Rule::offsets(chroma(1), chroma(2));
            // Eight chroma samples serve sixteen pixels, so the offsets are worked out once and
            // then doubled: the low four for the first run, the high four for the second.
            first = repeatLow(shared), second = repeatHigh(shared);
        }
        Vector black = zeroVector();
        // Black has a sample for each pixel and takes no part in the rule; only its level is
        // added. Formats without inks have no fourth plane to read.
        if constexpr (F::kInks) black = toBytes<128>(firstRun(3), secondRun(3));
        storePixels<F, h == 2>(dst + step * row, addChroma<Rule>(firstRun(0), first, secondRun(0), second, black),
                               rowsOfLane * step, step);
    }
}

#else

// One pixel at a time, with the same rules as the vectors but T = int.
template <class F, class Rule, int h, int v>
void McuYCbCrToKernel(ConstMcuPlanes src, uint8_t *dst, ptrdiff_t step) {
    const auto sample = [&](int plane, ptrdiff_t index) -> int { return anyAddress(src[plane])[index].v; };
    for (ptrdiff_t row = 0; row < 8 * v; row++)
        for (ptrdiff_t x = 0; x < 8 * h; x++) {
            // Each chroma sample covers h by v pixels: in a 16x16 unit, row 5 and x = 11 take
            // sample 8 * 2 + 5 = 21.
            const ptrdiff_t index = lumaIndex<h>(row, x), chroma = 8 * (row / v) + x / h;
            const Pixel<int> c = Rule::pixel(sample(0, index), Rule::offsets(sample(1, chroma), sample(2, chroma)));
            const auto byte = [](int value) { return saturate<uint8_t>(value + Rule::kLevel); };
            writePixel<F>(&dst, step * row, x,
                          {byte(c.r), byte(c.g), byte(c.b), F::kInks ? saturate<uint8_t>(sample(3, index) + 128) : 0});
        }
}

#endif

// Rule is what q1 and later variants use for aligned blocks, Otherwise for the rest.
template <class F, int h, int v, class Rule, class Otherwise = Rule>
KroStatus fromMcu(ConstMcuPlanes pSrc, void *pDst, int32_t dstStep) {
    if (const KroStatus status = checkFromMcu(pSrc, F::kInks ? 4 : 3, pDst, dstStep)) return status;
    auto *dst = static_cast<uint8_t *>(pDst);
    // One plane off alignment sends the whole unit to Otherwise. pSrc[3] is looked at only for
    // formats with inks, as the others need supply just three planes.
    if (std::is_same_v<Rule, Otherwise> || (aligned(pSrc[0], pSrc[1], pSrc[2]) && (!F::kInks || aligned(pSrc[3]))))
        McuYCbCrToKernel<F, Rule, h, v>(pSrc, dst, dstStep);
    else
        McuYCbCrToKernel<F, Otherwise, h, v>(pSrc, dst, dstStep);
    return kroStatusOk;
}

using Floor = YCbCrPixelToBGR;
template <Share share>
using Round = std::conditional_t<kVariant == 0, Floor, McuInverseRound<share>>;

}  // namespace

// Checks nothing, so the pointers must be valid. It rounds with McuInverseRound in each variant,
// whereas kroiYCbCr411ToBGR565LS_MCU_16s16u_P3C3R below uses Floor.
void YCbCr411ToBGR565McuKernel(const int16_t *pY, const int16_t *pCb, const int16_t *pCr, uint16_t *pDst,
                               int32_t dstStep) {
    const int16_t *const planes[] = {pY, pCb, pCr};
    McuYCbCrToKernel<Bgr565, McuInverseRound<Share::kWrapped>, 2, 2>(planes, reinterpret_cast<uint8_t *>(pDst),
                                                                     dstStep);
}

// The argument list is open because the last rule may be left out: then Otherwise equals Rule and
// alignment makes no difference to the result.
#define KRO_FROM_MCU(name, Sample, ...)                                           \
    KroStatus KRO_CALL name(ConstMcuPlanes pSrc, Sample *pDst, int32_t dstStep) { \
        return fromMcu<__VA_ARGS__>(pSrc, pDst, dstStep);                         \
    }
KRO_FROM_MCU(kroiYCbCr444ToRGBLS_MCU_16s8u_P3C3R, uint8_t, Rgb, 1, 1, Round<Share::kSaturatedGreenAdded>, Floor)
KRO_FROM_MCU(kroiYCbCr422ToRGBLS_MCU_16s8u_P3C3R, uint8_t, Rgb, 2, 1, Round<Share::kWrapped>, Floor)
KRO_FROM_MCU(kroiYCbCr411ToRGBLS_MCU_16s8u_P3C3R, uint8_t, Rgb, 2, 2, Round<Share::kWrapped>, Floor)
KRO_FROM_MCU(kroiYCbCr444ToBGRLS_MCU_16s8u_P3C3R, uint8_t, Bgr, 1, 1, Round<Share::kSaturatedGreenAdded>, Floor)
KRO_FROM_MCU(kroiYCbCr422ToBGRLS_MCU_16s8u_P3C3R, uint8_t, Bgr, 2, 1, Round<Share::kWrapped>, Floor)
KRO_FROM_MCU(kroiYCbCr411ToBGRLS_MCU_16s8u_P3C3R, uint8_t, Bgr, 2, 2, Round<Share::kWrapped>, Floor)
KRO_FROM_MCU(kroiYCbCr444ToBGR555LS_MCU_16s16u_P3C3R, uint16_t, Bgr555, 1, 1, Round<Share::kSaturated>)
KRO_FROM_MCU(kroiYCbCr422ToBGR555LS_MCU_16s16u_P3C3R, uint16_t, Bgr555, 2, 1, Round<Share::kWrapped>)
KRO_FROM_MCU(kroiYCbCr411ToBGR555LS_MCU_16s16u_P3C3R, uint16_t, Bgr555, 2, 2, Round<Share::kWrapped>)
KRO_FROM_MCU(kroiYCbCr444ToBGR565LS_MCU_16s16u_P3C3R, uint16_t, Bgr565, 1, 1, Round<Share::kSaturated>)
KRO_FROM_MCU(kroiYCbCr422ToBGR565LS_MCU_16s16u_P3C3R, uint16_t, Bgr565, 2, 1, Round<Share::kWrapped>)
KRO_FROM_MCU(kroiYCbCr411ToBGR565LS_MCU_16s16u_P3C3R, uint16_t, Bgr565, 2, 2, Floor)
KRO_FROM_MCU(kroiYCCK444ToCMYKLS_MCU_16s8u_P4C4R, uint8_t, Cmyk, 1, 1, Round<Share::kSaturated>, Floor)
KRO_FROM_MCU(kroiYCCK422ToCMYKLS_MCU_16s8u_P4C4R, uint8_t, Cmyk, 2, 1, Round<Share::kWrapped>, Floor)
KRO_FROM_MCU(kroiYCCK411ToCMYKLS_MCU_16s8u_P4C4R, uint8_t, Cmyk, 2, 2, Round<Share::kWrapped>, Floor)
KRO_FROM_MCU(kroiSampleUp444LS_MCU_16s8u_P3C3R, uint8_t, Rgb, 1, 1, McuJoined)
KRO_FROM_MCU(kroiSampleUp422LS_MCU_16s8u_P3C3R, uint8_t, Rgb, 2, 1, McuJoined)
KRO_FROM_MCU(kroiSampleUp411LS_MCU_16s8u_P3C3R, uint8_t, Rgb, 2, 2, McuJoined)

// Rows of Y Cb Y Cr, 16 pixels wide.
KroStatus KRO_CALL kroiJoin422LS_MCU_16s8u_P3C2R(ConstMcuPlanes pSrc, uint8_t *pDst, int32_t dstStep) {
    if (const KroStatus status = checkFromMcu(pSrc, 3, pDst, dstStep)) return status;
#if KRO_WORDS
    const auto *y = anyAddress(pSrc[0]), *cb = anyAddress(pSrc[1]), *cr = anyAddress(pSrc[2]);
    for (ptrdiff_t row = 0; row < 8; row += kLanes) {
        // The right half of a row is 64 samples on, in the next block. In each lane, planes holds
        // eight Cb and then eight Cr; interleaving its two halves gives pairs of Cb and Cr, and
        // interleaving these with luma gives Y0 Cb0 Y1 Cr0.
        const Vector luma = toBytes<128>(loadVector(y + 8 * row), loadVector(y + 8 * row + 64)),
                     planes = toBytes<128>(loadVector(cb + 8 * row), loadVector(cr + 8 * row)),
                     chroma = KRO_V(unpacklo_epi8)(planes, KRO_V(unpackhi_epi64)(planes, planes)),
                     left = KRO_V(unpacklo_epi8)(luma, chroma), right = KRO_V(unpackhi_epi8)(luma, chroma);
        // Each lane is a row of its own: left has its pixels 0 to 7, right 8 to 15.
        for (int i = 0; i < kLanes; i++) {
            uint8_t *p = rowAt(pDst, dstStep, row + i);
            store16Bytes(p, lane(left, i)), store16Bytes(p + 16, lane(right, i));
        }
    }
#else
    const auto byte = [&](int block, ptrdiff_t i) { return saturate<uint8_t>(anyAddress(pSrc[block])[i].v + 128); };
    for (ptrdiff_t row = 0; row < 8; row++) {
        uint8_t *p = rowAt(pDst, dstStep, row);
        for (ptrdiff_t x = 0; x < 16; x++) {
            p[2 * x] = byte(0, lumaIndex<2>(row, x));
            // Even pixels carry Cb from block 1 and odd ones Cr from block 2: x = 6 and x = 7 both
            // take sample 3 of their row.
            p[2 * x + 1] = byte(1 + x % 2, 8 * row + x / 2);
        }
    }
#endif
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

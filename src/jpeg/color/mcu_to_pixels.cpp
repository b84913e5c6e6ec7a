// The 8x8 blocks of one minimum coded unit to pixels.
#include "color/pixel_vectors.h"
#include "color/ycbcr_rules.h"
#include "jpeg/color/mcu.h"

namespace kro::KRO_VARIANT {

using namespace color;

namespace {

// Rows are written from top to bottom: where they overlap, the lower one stays.
template <class F, class Rule, int h, int v>
void convert(const int16_t *const *src, uint8_t *dst, ptrdiff_t step) {
#if KRO_WORDS
    // A lane holds a row of 16 pixels, or two of 8.
    constexpr int rowsOfLane = 2 / h;
    constexpr ptrdiff_t blockRow = 16, secondRun = h == 1 ? blockRow : 128, secondLane = rowsOfLane * blockRow;
    const auto at = [&](int block, ptrdiff_t index) { return reinterpret_cast<const char *>(src[block]) + 2 * index; };
    for (int row = 0; row < 8 * v; row += rowsOfLane * kLanes) {
        const ptrdiff_t index = lumaIndex<h>(row, 0);
        const auto first = [&](int block) { return Words(loadLanes<secondLane>(at(block, index))); };
        const auto second = [&](int block) { return Words(loadLanes<secondLane>(at(block, index) + secondRun)); };
        Pixel<Words> low, high;
        if constexpr (h == 1) {
            low = Rule::offsets(first(1), first(2)), high = Rule::offsets(second(1), second(2));
        } else {
            constexpr ptrdiff_t chromaLane = v == 1 ? blockRow : 0;
            const auto chroma = [&](int block) { return Words(loadLanes<chromaLane>(at(block, 8 * (row / v)))); };
            const Pixel<Words> t = Rule::offsets(chroma(1), chroma(2));
            low = repeatLow(t), high = repeatHigh(t);
        }
        Vector k = zeroVector();
        if constexpr (F::kInks) k = toBytes<128>(first(3), second(3));
        storePixels<F, h == 2>(dst + step * row, addChroma<Rule>(first(0), low, second(0), high, k), rowsOfLane * step,
                               step);
    }
#else
    const auto sample = [&](int block, ptrdiff_t index) -> int { return anyAddress(src[block])[index].v; };
    for (ptrdiff_t row = 0; row < 8 * v; row++)
        for (ptrdiff_t x = 0; x < 8 * h; x++) {
            const ptrdiff_t index = lumaIndex<h>(row, x), chroma = 8 * (row / v) + x / h;
            const Pixel<int> c = Rule::pixel(sample(0, index), Rule::offsets(sample(1, chroma), sample(2, chroma)));
            const auto byte = [](int value) { return saturate<uint8_t>(value + Rule::kLevel); };
            writePixel<F>(&dst, step * row, x,
                          {byte(c.r), byte(c.g), byte(c.b), F::kInks ? saturate<uint8_t>(sample(3, index) + 128) : 0});
        }
#endif
}

// Rule is what q1 and later variants use for aligned blocks, Otherwise for the rest.
template <class F, int h, int v, class Rule, class Otherwise = Rule>
KroStatus fromMcu(const int16_t *const *pSrc, void *pDst, int32_t dstStep) {
    if (const KroStatus status = checkFromMcu(pSrc, F::kInks ? 4 : 3, pDst, dstStep)) return status;
    const bool first =
        std::is_same_v<Rule, Otherwise> || (aligned(pSrc[0], pSrc[1], pSrc[2]) && (!F::kInks || aligned(pSrc[3])));
    auto *dst = static_cast<uint8_t *>(pDst);
    if (first)
        convert<F, Rule, h, v>(pSrc, dst, dstStep);
    else
        convert<F, Otherwise, h, v>(pSrc, dst, dstStep);
    return kroStatusOk;
}

template <End end>
using Round = std::conditional_t<kVariant == 0, McuInverseFloor, McuInverseRound<end>>;
using Floor = McuInverseFloor;

}  // namespace

#define KRO_FROM_MCU(name, Sample, ...)                                                  \
    KroStatus KRO_CALL name(const int16_t *const *pSrc, Sample *pDst, int32_t dstStep) { \
        return fromMcu<__VA_ARGS__>(pSrc, pDst, dstStep);                                \
    }
KRO_FROM_MCU(kroiYCbCr444ToRGBLS_MCU_16s8u_P3C3R, uint8_t, Rgb, 1, 1, Round<End::kAdd>, Floor)
KRO_FROM_MCU(kroiYCbCr422ToRGBLS_MCU_16s8u_P3C3R, uint8_t, Rgb, 2, 1, Round<End::kWrap>, Floor)
KRO_FROM_MCU(kroiYCbCr411ToRGBLS_MCU_16s8u_P3C3R, uint8_t, Rgb, 2, 2, Round<End::kWrap>, Floor)
KRO_FROM_MCU(kroiYCbCr444ToBGRLS_MCU_16s8u_P3C3R, uint8_t, Bgr, 1, 1, Round<End::kAdd>, Floor)
KRO_FROM_MCU(kroiYCbCr422ToBGRLS_MCU_16s8u_P3C3R, uint8_t, Bgr, 2, 1, Round<End::kWrap>, Floor)
KRO_FROM_MCU(kroiYCbCr411ToBGRLS_MCU_16s8u_P3C3R, uint8_t, Bgr, 2, 2, Round<End::kWrap>, Floor)
KRO_FROM_MCU(kroiYCbCr444ToBGR555LS_MCU_16s16u_P3C3R, uint16_t, Bgr555, 1, 1, Round<End::kSubtract>)
KRO_FROM_MCU(kroiYCbCr422ToBGR555LS_MCU_16s16u_P3C3R, uint16_t, Bgr555, 2, 1, Round<End::kWrap>)
KRO_FROM_MCU(kroiYCbCr411ToBGR555LS_MCU_16s16u_P3C3R, uint16_t, Bgr555, 2, 2, Round<End::kWrap>)
KRO_FROM_MCU(kroiYCbCr444ToBGR565LS_MCU_16s16u_P3C3R, uint16_t, Bgr565, 1, 1, Round<End::kSubtract>)
KRO_FROM_MCU(kroiYCbCr422ToBGR565LS_MCU_16s16u_P3C3R, uint16_t, Bgr565, 2, 1, Round<End::kWrap>)
KRO_FROM_MCU(kroiYCbCr411ToBGR565LS_MCU_16s16u_P3C3R, uint16_t, Bgr565, 2, 2, Floor)
KRO_FROM_MCU(kroiYCCK444ToCMYKLS_MCU_16s8u_P4C4R, uint8_t, Cmyk, 1, 1, Round<End::kSubtract>, Floor)
KRO_FROM_MCU(kroiYCCK422ToCMYKLS_MCU_16s8u_P4C4R, uint8_t, Cmyk, 2, 1, Round<End::kWrap>, Floor)
KRO_FROM_MCU(kroiYCCK411ToCMYKLS_MCU_16s8u_P4C4R, uint8_t, Cmyk, 2, 2, Round<End::kWrap>, Floor)
KRO_FROM_MCU(kroiSampleUp444LS_MCU_16s8u_P3C3R, uint8_t, Rgb, 1, 1, McuJoined)
KRO_FROM_MCU(kroiSampleUp422LS_MCU_16s8u_P3C3R, uint8_t, Rgb, 2, 1, McuJoined)
KRO_FROM_MCU(kroiSampleUp411LS_MCU_16s8u_P3C3R, uint8_t, Rgb, 2, 2, McuJoined)

// Rows of Y Cb Y Cr, 16 pixels wide.
KroStatus KRO_CALL kroiJoin422LS_MCU_16s8u_P3C2R(const int16_t *const *pSrc, uint8_t *pDst, int32_t dstStep) {
    if (const KroStatus status = checkFromMcu(pSrc, 3, pDst, dstStep)) return status;
#if KRO_WORDS
    const auto *y = anyAddress(pSrc[0]), *cb = anyAddress(pSrc[1]), *cr = anyAddress(pSrc[2]);
    for (ptrdiff_t row = 0; row < 8; row += kLanes) {
        const Vector luma = toBytes<128>(loadVector(y + 8 * row), loadVector(y + 8 * row + 64)),
                     planes = toBytes<128>(loadVector(cb + 8 * row), loadVector(cr + 8 * row)),
                     chroma = KRO_V(unpacklo_epi8)(planes, KRO_V(unpackhi_epi64)(planes, planes)),
                     left = KRO_V(unpacklo_epi8)(luma, chroma), right = KRO_V(unpackhi_epi8)(luma, chroma);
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
            p[2 * x + 1] = byte(1 + x % 2, 8 * row + x / 2);
        }
    }
#endif
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

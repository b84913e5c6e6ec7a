// From pixels to YCbCr planes.
#pragma once

#include "color/images.h"
#include "color/pixel_vectors.h"

namespace kro::KRO_VARIANT::color {

// One chroma sample for h x v pixels. With Chroma::kPairs there is one destination plane.
template <class F, int h, int v, Chroma chroma = Chroma::kPlanes>
struct ToPlanes {
    static constexpr bool kPaired = chroma == Chroma::kPairs;
    static constexpr ptrdiff_t kRows = v;
    static constexpr bool kMayRepeat = !F::kPlanes;  // planes may be converted in place

    const uint8_t *const *src;
    // One step serves all source planes, while each destination plane has its own in dstStep.
    ptrdiff_t srcStep;
    uint8_t *const *dst;
    const int32_t *dstStep;

    uint8_t *row(int plane, ptrdiff_t y) const { return rowAt(dst[plane], dstStep[plane], y); }

    // Converts the v rows from y on. The channel sums go to the rule undivided, so its n must
    // match h x v: the final shift then takes the mean as well.
    template <class Rule>
    void convert(ptrdiff_t y, ptrdiff_t x, ptrdiff_t end) const {
        for (; x < end; x += h) {
            Pixel<int> sum{};
            for (int j = 0; j < v; j++)
                for (int i = 0; i < h; i++) {
                    const Pixel<int> c = readPixel<F>(src, srcStep * (y + j), x + i);
                    sum = sum + c;
                    row(0, y + j)[kPaired ? 2 * (x + i) : x + i] = saturate<uint8_t>(Rule::y(c));
                    // Black is copied as it is and takes no part in the rule.
                    if constexpr (F::kInks) row(3, y + j)[x + i] = c.k;
                }
            if constexpr (kPaired) {
                // The order is Y Cb Y Cr, two bytes to a pixel, which needs h to be 2: for x = 4,
                // Y goes to bytes 8 and 10, Cb to 9 and Cr to 11.
                row(0, y)[2 * x + 1] = saturate<uint8_t>(Rule::cb(sum));
                row(0, y)[2 * x + 3] = saturate<uint8_t>(Rule::cr(sum));
            } else if constexpr (chroma == Chroma::kPlanes) {
                // With h and v of 2, the pixels from x = 10, y = 6 on share sample 5 of row 3.
                row(1, y / v)[x / h] = saturate<uint8_t>(Rule::cb(sum));
                row(2, y / v)[x / h] = saturate<uint8_t>(Rule::cr(sum));
            }
        }
    }

#if KRO_WORDS
    template <class Rule, class Runs>
    void convertBlock(ptrdiff_t y, ptrdiff_t x, Runs runs) const {
        Pixel<Words> sum{0, 0, 0, 0};
        // Outlives the loop because pairs can only be stored once the chroma is known. It then
        // holds the last row alone, so pairs need v to be 1.
        Vector luma;
        for (int j = 0; j < v; j++) {
            const Pixel<Bytes> c = loadRow<F>(src, srcStep * (y + j), x, runs);
            const Pixel<Words> low = lowWords(c), high = highWords(c);
            luma = toBytes(Rule::y(low), Rule::y(high));
            if constexpr (!kPaired) storeSamples(row(0, y + j) + x, luma, runs);
            if constexpr (F::kInks) storeSamples(row(3, y + j) + x, c.k, runs);
            // Chroma of full width comes from this row's own pixels, without the sum.
            if constexpr (chroma == Chroma::kPlanes && h == 1) {
                storeSamples(row(1, y) + x, toBytes(Rule::cb(low), Rule::cb(high)), runs);
                storeSamples(row(2, y) + x, toBytes(Rule::cr(low), Rule::cr(high)), runs);
            }
            if constexpr (h == 2) sum = sum + sumPairs(c);
        }
        if constexpr (kPaired) {
            // Cb fills the low half of each lane and Cr the high one. Copying the high half down
            // lets the unpacking alternate them, and then luma with both.
            const Vector cb = toBytes(Rule::cb(sum), Rule::cr(sum)), cr = KRO_V(shuffle_epi32)(cb, 0xEE);
            const Vector pairs = KRO_V(unpacklo_epi8)(cb, cr);
            storeLanes(row(0, y) + 2 * x, 2 * runs.toSecondLane, KRO_V(unpacklo_epi8)(luma, pairs));
            storeLanes(row(0, y) + 2 * (x + runs.toSecondRun), 2 * runs.toSecondLane,
                       KRO_V(unpackhi_epi8)(luma, pairs));
        } else if constexpr (h == 2) {
            storeHalved(row(1, y / v) + x / 2, row(2, y / v) + x / 2, toBytes(Rule::cb(sum), Rule::cr(sum)), runs);
        }
    }
#endif

    template <class R>
    KroStatus run(ImageSize size) const {
        // Leaves out columns that don't fill a group: of 7 with h = 2, 6 are converted.
        convertRows<R>(*this, size.height, size.width / h * h);
        // An odd size is reported only after the conversion, not refused.
        return size.width % h || size.height % v ? kroStatusOddSize : kroStatusOk;
    }
};

}  // namespace kro::KRO_VARIANT::color

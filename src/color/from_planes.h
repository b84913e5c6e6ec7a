// From YCbCr planes to pixels.
#pragma once

#include "color/images.h"
#include "color/pixel_vectors.h"

namespace kro::KRO_VARIANT::color {

// One chroma sample for h x v pixels. With Chroma::kPairs there is one source plane.
template <class F, int h, int v, Chroma chroma = Chroma::kPlanes>
struct FromPlanes {
    static constexpr bool kPaired = chroma == Chroma::kPairs;
    static constexpr ptrdiff_t kRows = v;
    static constexpr bool kMayRepeat = !F::kPlanes;  // planes may be converted in place

    const uint8_t *const *src;
    const int32_t *srcStep;
    uint8_t *const *dst;
    // All destination planes share this step, while each source plane has its own.
    ptrdiff_t dstStep;
    uint8_t alpha;

    const uint8_t *row(int plane, ptrdiff_t y) const { return rowAt(src[plane], srcStep[plane], y); }

    // A last pixel without a partner has its own Cb and takes Cr from the pair before, if there is one.
    static int crOfSingle(const uint8_t *pair, ptrdiff_t x) { return x > 0 ? pair[-1] : pair[1]; }

    template <class Rule>
    void convert(ptrdiff_t y, ptrdiff_t x, ptrdiff_t end) const {
        for (; x < end; x++) {
            int cb, cr;
            if constexpr (kPaired) {
                const uint8_t *pair = row(0, y) + x / 2 * 4;
                // This depends on end, so a range may stop inside a pair only at the end of the
                // row. At width 5 the last pixel has Y in byte 8 and Cb in byte 9, and takes Cr
                // from byte 7; bytes 10 and 11 are not read.
                const bool isSingle = x % 2 == 0 && x + 1 == end;
                cb = pair[1], cr = isSingle ? crOfSingle(pair, x) : pair[3];
            } else {
                cb = row(1, y / v)[x / h], cr = row(2, y / v)[x / h];
            }
            // The share of chroma is worked out once and serves all v rows.
            const Pixel<int> t = Rule::offsets(cb, cr);
            for (int j = 0; j < v; j++) {
                const int luma = row(0, y + j)[kPaired ? 2 * x : x];
                const Pixel<int> c = Rule::pixel(luma, t);
                const auto byte = [](int sample) { return saturate<uint8_t>(sample); };
                writePixel<F>(dst, dstStep * (y + j), x,
                              {byte(c.r), byte(c.g), byte(c.b), F::kInks ? row(3, y)[x] : alpha});
            }
        }
    }

#if KRO_WORDS
    template <class Rule, class Runs>
    void convertBlock(ptrdiff_t y, ptrdiff_t x, Runs runs) const {
        Pixel<Words> low, high;
        Vector luma{};
        if constexpr (h == 1) {
            const Vector cb = loadSamples(row(1, y) + x, runs), cr = loadSamples(row(2, y) + x, runs);
            low = Rule::offsets(lowWords(cb), lowWords(cr)), high = Rule::offsets(highWords(cb), highWords(cr));
        } else {
            Words cb, cr;
            if constexpr (kPaired) {
                // Each 16-bit word holds luma in its low byte and chroma in its high byte. A pixel
                // takes two bytes here, hence the doubled distances; a has the first run of each
                // lane and b the second.
                const Words a = loadLanes(row(0, y) + 2 * x, 2 * runs.toSecondLane),
                            b = loadLanes(row(0, y) + 2 * (x + runs.toSecondRun), 2 * runs.toSecondLane);
                luma = toBytes(a & 255, b & 255);
                const Words pairs = toBytes(a >> 8 & 255, b >> 8 & 255);
                cb = pairs & 255, cr = pairs >> 8 & 255;
            } else {
                // x must be even, or the chroma samples would fall on the wrong two pixels.
                cb = loadHalved(row(1, y / v) + x / 2, runs), cr = loadHalved(row(2, y / v) + x / 2, runs);
            }
            const Pixel<Words> t = Rule::offsets(cb, cr);
            // Chroma word i of a lane serves pixels 2i and 2i + 1: words 0 to 3 are doubled into
            // low, for pixels 0 to 7, and words 4 to 7 into high.
            low = repeatLow(t), high = repeatHigh(t);
        }
        const Vector k = F::kInks ? loadSamples(row(3, y) + x, runs) : KRO_V(set1_epi8)(static_cast<char>(alpha));
        for (int j = 0; j < v; j++) {
            if constexpr (!kPaired) luma = loadSamples(row(0, y + j) + x, runs);
            storeRow<F>(dst, dstStep * (y + j), x, addChroma<Rule>(lowWords(luma), low, highWords(luma), high, k),
                        runs);
        }
    }
#endif

    template <class R>
    KroStatus run(ImageSize size) const {
        // Columns and rows that don't fill a chroma sample are left unwritten and reported as
        // kroStatusOddSize: with h = v = 2 an image of 5 x 3 has 4 x 2 pixels converted. Pairs
        // keep the full width, since convert can finish a single last pixel. Arguments are not
        // checked here.
        const ptrdiff_t width = kPaired ? size.width : size.width / h * h;
        convertRows<R>(*this, size.height, width);
        return !kPaired && (size.width % h || size.height % v) ? kroStatusOddSize : kroStatusOk;
    }
};

}  // namespace kro::KRO_VARIANT::color

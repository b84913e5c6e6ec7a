/*
 * Compares the JPEG colour conversions with plain reference formulas, byte for byte. testForward
 * and testInverse fill random images of many widths, call the library function, compute the
 * expected buffers pixel by pixel and compare whole buffers, padding included. Which formula holds
 * depends on the variant number from forEachVariant and on the column; Plan and InversePlan carry
 * that choice, and each test lists the plans for its functions. The remaining tests pin known
 * values, conversion in place and the order in which arguments are checked.
 */
#include <cmath>

#include "reference.h"

namespace {

constexpr int kWidest = 70;

// One variant may use one formula for whole groups of columns and another for the end of the row.
// With width 70 and group 8, body holds for columns 0 to 63 and rest for 64 to 69.
struct Plan {
    ForwardRule body, rest;
    int group;  // body holds for the leading columns that make whole groups

    // Implicit, so that a bare rule can stand in a list of plans. With group 1 every column is in
    // a whole group and rest is never used.
    Plan(ForwardRule rule) : Plan(rule, rule, 1) {}
    Plan(ForwardRule body, ForwardRule rest, int group) : body(body), rest(rest), group(group) {}
};

// q0, q1, and q2 to q6
struct Plans {
    Plan q0, q1, q2;

    const Plan &operator[](int variant) const { return variant == 0 ? q0 : variant == 1 ? q1 : q2; }
};

// 8421375 is (128 << 16) + 32767, one short of a full half. With a chroma weight of one half, a
// channel of 255 gives 32768 * 255 + 8421375 = 2^24 - 1, which shifts down to 255 and not to 256.
const ForwardRule kTable = rule16<0, 8421375>(), kQ14 = rule14<0, 2105344>();

const ForwardRule kQ15{linear<15, 9798, 19235, 3736, 16266>, linear<15, -5529, -10855, 16384, 4210688>,
                       linear<15, 16384, -13720, -2664, 4210704>};

// Chroma comes from the distance to the already rounded luma and so inherits its rounding. Where
// luma equals the channel, 4210688 >> 15 gives 128. kTable.y is copied here, so kTable must be
// defined first.
const ForwardRule kDifference{kTable.y,
                              [](int r, int g, int b) { return ((b - kTable.y(r, g, b)) * 18491 + 4210688) >> 15; },
                              [](int r, int g, int b) { return ((r - kTable.y(r, g, b)) * 23373 + 4210688) >> 15; }};

// Each product is cut before the sum, so results can differ from those of kTail. The sum of 2^n
// pixels goes into one chroma sample, while luma is per pixel and ignores n. Chroma terms keep 5
// fraction bits, and 4112 is 128 * 32 + 16, the offset and a half. One pixel of pure blue gives
// (4080 + 4112) >> 5 = 256, which testForward clamps to 255.
template <int n>
const ForwardRule kTruncated{
    [](int r, int g, int b) { return (4899 * r / 256 + 9617 * g / 256 + 1868 * b / 256 + 32) >> 6; },
    [](int r, int g, int b) { return ((16 * b >> n) - (2765 * r >> (9 + n)) - (5427 * g >> (9 + n)) + 4112) >> 5; },
    [](int r, int g, int b) { return ((16 * r >> n) - (6860 * g >> (9 + n)) - (1332 * b >> (9 + n)) + 4112) >> 5; }};

// The shift grows with n to divide the sum of 2^n pixels, so the bias must grow along. 2101248 for
// n = 0 is (128 << 14) + 4096, just a quarter above the offset; 4210688 for n = 1 and 8421376 for
// n = 2 add a full half.
template <int n, int bias>
const ForwardRule kTail{linear<14, 4899, 9617, 1868, 8192>, linear<14 + n, -2765, -5427, 8192, bias>,
                        linear<14 + n, 8192, -6860, -1332, bias>};

// One chroma sample for h x v pixels; v = 0: only luma.
template <class F, int h, int v, class Function>
void testForward(Function function, const Plans &plans, bool upsideDown = false) {
    constexpr int rows = v ? v : 1, planes = F::kInks ? 4 : v ? 3 : 1;
    forEachVariant([&](int variant) {
        const Plan &plan = plans[variant];
        // Some of the functions tested upside down refuse a width of 1 with kroStatusBadSize, see
        // ChecksArguments.
        for (int width = upsideDown ? 2 : 1; width <= kWidest; width++) {
            const int height = 1 + width % 5, srcStep = width * F::kBytes + width % 3;
            Guarded<uint8_t> r(srcStep * height, width % 4), g(r.size()), b(r.size()), k(r.size());
            const Planes src{{r.data(), g.data(), b.data(), k.data()}};
            for (auto *plane : {&r, &g, &b, &k}) plane->fillRandom(0, 255);
            // Every fourth width uses extreme values: nearly pure blue for separate planes, which
            // drives Cb to its upper limit, and nearly black for packed pixels, which lie in r
            // alone.
            if (width % 4 == 0) r.fillRandom(0, 1), g.fillRandom(0, 1), b.fillRandom(254, 255);

            const Steps dstStep{{width + 1, v == 1 && h == 1 ? width + 1 : width, width + 1, width + 1}};
            Guarded<uint8_t> y(dstStep.s[0] * height, 1), cb(y.size(), 2), cr(y.size(), 3), black(y.size());
            const Planes dst{{y.data(), cb.data(), cr.data(), black.data()}};
            for (int i = 0; i < 4; i++) std::memset(dst.p[i], 0x5A, y.size());

            // An odd size is reported, yet its whole blocks are converted and compared below. Of a
            // 7 x 3 image in 2 x 2 blocks, 6 x 2 pixels are converted; the last column and row
            // must keep the fill 0x5A.
            const bool odd = width % h || height % rows;
            // A bottom-up image is passed as its last row and a negative step. Only the first
            // pointer is set, so upsideDown fits packed formats alone.
            const int last = srcStep * (height - 1);
            const Planes bottom{{src.p[0] + last, nullptr, nullptr, nullptr}};
            ASSERT_EQ(function(upsideDown ? bottom : src, Steps{{upsideDown ? -srcStep : srcStep}}, dst, dstStep,
                               {width, height}),
                      odd ? kroStatusOddSize : kroStatusOk);

            const int body = width / plan.group * plan.group;
            std::vector<uint8_t> expected[4];
            for (auto &plane : expected) plane.assign(y.size(), 0x5A);
            for (int cy = 0; cy < height / rows; cy++)
                for (int cx = 0; cx < width / h; cx++) {
                    // The first column decides for the whole block, so group must be a multiple of
                    // h.
                    const ForwardRule &rule = cx * h < body ? plan.body : plan.rest;
                    const auto byte = [](int value) { return static_cast<uint8_t>(std::clamp(value, 0, 255)); };
                    // Chroma rules take the sum of a block and divide within their shift, which
                    // avoids a second rounding. Two white pixels sum to 510, and kTruncated<1>
                    // gives (4080 - 1377 - 2702 + 4112) >> 5 = 128.
                    Pixel<int> sum{};
                    for (int i = 0; i < h * rows; i++) {
                        const int row = cy * rows + i / h, x = cx * h + i % h;
                        const Pixel<int> c = readPixel<F>(src, (upsideDown ? height - 1 - row : row) * srcStep, x);
                        expected[0][row * dstStep.s[0] + x] = byte(rule.y(c.r, c.g, c.b));
                        expected[3][row * dstStep.s[0] + x] = c.k;
                        sum = sum + c;
                    }
                    // The chroma rules may be absent here, as in RgbToLuma, and must not be
                    // called.
                    if (v == 0) continue;
                    expected[1][cy * dstStep.s[1] + cx] = byte(rule.cb(sum.r, sum.g, sum.b));
                    expected[2][cy * dstStep.s[2] + cx] = byte(rule.cr(sum.r, sum.g, sum.b));
                }
            for (int i = 0; i < planes; i++)
                ASSERT_TRUE(std::equal(expected[i].begin(), expected[i].end(), dst.p[i]))
                    << "plane " << i << ", width " << width;
        }
    });
}

TEST(JpegColor, RgbToFullPlanes) {
    // In a row of 13 pixels, kQ15 holds for columns 0 to 7 and kQ14 for 8 to 12; with planar,
    // kDifference holds for 0 to 11 and kTable for the last.
    const Plan rgb(kQ15, kQ14, 8), planar(kDifference, kTable, 4);
    testForward<Rgb, 1, 1>(kroiRGBToYCbCr_JPEG_8u_C3P3R, {kTable, rgb, rgb});
    testForward<Bgr, 1, 1>(kroiBGRToYCbCr_JPEG_8u_C3P3R, {kTable, rgb, rgb});
    testForward<RgbPlanes, 1, 1>(kroiRGBToYCbCr_JPEG_8u_P3R, {kTable, planar, planar});
    testForward<Rgb555, 1, 1>(kroiRGB555ToYCbCr_JPEG_16u8u_C3P3R, {kTable, kQ14, kQ14});
    testForward<Bgr555, 1, 1>(kroiBGR555ToYCbCr_JPEG_16u8u_C3P3R, {kTable, kQ14, kQ14});
    testForward<Rgb565, 1, 1>(kroiRGB565ToYCbCr_JPEG_16u8u_C3P3R, {kTable, kQ14, kQ14});
    testForward<Bgr565, 1, 1>(kroiBGR565ToYCbCr_JPEG_16u8u_C3P3R, {kTable, kQ14, kQ14});
    testForward<Cmyk, 1, 1>(kroiCMYKToYCCK_JPEG_8u_C4P4R, {kTable, kQ14, kQ14});
    testForward<CmykPlanes, 1, 1>(kroiCMYKToYCCK_JPEG_8u_P4R, {kTable, planar, planar});

    // 8404992 is (128 << 16) + 16384: a quarter above the offset, where kTable has almost a half.
    const ForwardRule quarter = rule16<0, 8404992>();
    const Plans fourChannels{quarter, quarter, {kTruncated<0>, kTail<0, 2101248>, 8}};
    testForward<Rgba, 1, 1>(kroiRGBToYCbCr_JPEG_8u_C4P3R, fourChannels, true);
    testForward<Bgra, 1, 1>(kroiBGRToYCbCr_JPEG_8u_C4P3R, fourChannels, true);
}

TEST(JpegColor, RgbToHalvedChroma) {
    // The biases follow the longer shifts: 65536 is half of 2^17 and 16384 an eighth of it, while
    // 32768 is an eighth of 2^18.
    const ForwardRule pair = rule16<1, (128 << 17) + 65536>(), pairEighth = rule16<1, (128 << 17) + 16384>(),
                      box = rule16<2, (128 << 18) + 32768>();
    const Plan truncatedPair{kTruncated<1>, kTail<1, 4210688>, 8}, truncatedBox{kTruncated<2>, kTail<2, 8421376>, 8};
    const Plans pairs{pair, pair, truncatedPair}, boxes{box, box, truncatedBox};
    testForward<Rgb, 2, 1>(kroiRGBToYCbCr422_JPEG_8u_C3P3R, {pairEighth, pairEighth, truncatedPair}, true);
    testForward<Bgr, 2, 1>(kroiBGRToYCbCr422_JPEG_8u_C3P3R, pairs, true);
    testForward<Rgba, 2, 1>(kroiRGBToYCbCr422_JPEG_8u_C4P3R, pairs, true);
    testForward<Bgra, 2, 1>(kroiBGRToYCbCr422_JPEG_8u_C4P3R, pairs, true);
    testForward<Rgb, 2, 2>(kroiRGBToYCbCr411_JPEG_8u_C3P3R, boxes, true);
    testForward<Bgr, 2, 2>(kroiBGRToYCbCr411_JPEG_8u_C3P3R, boxes, true);
    testForward<Rgba, 2, 2>(kroiRGBToYCbCr411_JPEG_8u_C4P3R, boxes, true);
    testForward<Bgra, 2, 2>(kroiBGRToYCbCr411_JPEG_8u_C4P3R, boxes, true);
}

TEST(JpegColor, RgbToLuma) {
    // Gives luma only, which is enough for v = 0. Red and green are added first; another order
    // could round differently in float.
    const ForwardRule single{[](int r, int g, int b) {
        // Every step is rounded, also where the compiler would keep more bits.
        volatile float red = 0.299f * r, green = 0.587f * g, blue = 0.114f * b, sum = red + green;
        sum = sum + blue;
        // By default nearbyint takes ties to the even neighbour, unlike adding a half and
        // truncating.
        return static_cast<int>(std::nearbyint(sum));
    }};
    const Plan planar(single, kTable, 4);
    testForward<Rgb, 1, 0>(kroiRGBToY_JPEG_8u_C3C1R, {kTable, kQ15, kQ15});
    testForward<Bgr, 1, 0>(kroiBGRToY_JPEG_8u_C3C1R, {kTable, kQ15, kQ15});
    testForward<RgbPlanes, 1, 0>(kroiRGBToY_JPEG_8u_P3C1R, {kTable, planar, planar});
}

using Offsets = Pixel<int> (*)(int cb, int cr);

// Returns offsets to be added to luma, not finished channels. cr = 179 gives red (91881 * 51 +
// 32768) >> 16 = 72. Negative sums must be rounded down by the shift: cr = 0 gives -11728000 >> 16
// = -179.
Pixel<int> byTables(int cb, int cr) {
    return {(91881 * (cr - 128) + 32768) >> 16, (-22554 * (cb - 128) - 46802 * (cr - 128) + 32768) >> 16,
            (116130 * (cb - 128) + 32768) >> 16, 0};
}
// The 128 in chroma and the rounding are folded into one constant: 91880 * 128 - 32768 is
// 11727872, and the 8 more that are subtracted here set the rounding just below a half.
Pixel<int> directQ16(int cb, int cr) {
    return {(91880 * cr - 11727880) >> 16, (-22553 * cb - 46801 * cr + 8910128) >> 16, (116128 * cb - 14831618) >> 16,
            0};
}
// With fewer bits some near ties fall the other way: cr = 179 gives (4111630 - 2932015) >> 14 =
// 71, where byTables gives 72.
Pixel<int> directQ14(int cb, int cr) {
    return {(22970 * cr - 2932015) >> 14, (-5638 * cb - 11700 * cr + 2227567) >> 14, (29032 * cb - 3707961) >> 14, 0};
}
// Green is negated after the shift, so it is rounded up where directQ14 rounds down.
Pixel<int> planarQ14(int cb, int cr) {
    return {(22970 * cr - 2932015) >> 14, -((5638 * cb + 11700 * cr - 2211182) >> 14), (29032 * cb - 3708561) >> 14, 0};
}
// Products lose 9 bits first, the sums 4 more. The constants hold offset and half together: cr =
// 128 gives 2871 - 2863 = 8, half of 16, and so red 0; cr = 179 gives 1152 >> 4 = 72.
Pixel<int> laneQ4(int cb, int cr) {
    return {((11485 * cr >> 9) - 2863) >> 4, (2175 - (2819 * cb >> 9) - (5850 * cr >> 9)) >> 4,
            ((14516 * cb >> 9) - 3621) >> 4, 0};
}
// Red and blue are cut to whole numbers with no half added: cr = 179 gives 250 - 179 = 71.
Pixel<int> laneQ5(int cb, int cr) {
    return {(22970 * cr >> 14) - 179, (((-11700 * cr >> 9) + (-5638 * cb >> 9)) >> 5) + 135, (29032 * cb >> 14) - 226,
            0};
}

// Splits a row as Plan does, but between functions that turn chroma into offsets.
struct InversePlan {
    Offsets body, rest;
    int group;

    InversePlan(Offsets body) : InversePlan(body, body, 1) {}
    InversePlan(Offsets body, Offsets rest, int group) : body(body), rest(rest), group(group) {}
};

// By variant; the last one holds for the later ones, too.
using InversePlans = std::vector<InversePlan>;

// One chroma sample for h x v pixels; v = 0: rows of Y Cb Y Cr.
template <class F, int h, int v, class Function>
void testInverse(Function function, const InversePlans &plans, bool upsideDown = false) {
    constexpr int rows = v ? v : 1;
    constexpr uint8_t alpha = 77;
    forEachVariant([&](int variant) {
        const InversePlan &plan = plans[std::min<size_t>(variant, plans.size() - 1)];
        // The extra round does not test a width of 71 but the large image with all chroma pairs;
        // blue-first formats go without it.
        for (int width = upsideDown ? 2 : 1; width <= (F::kBlueFirst ? kWidest : kWidest + 1); width++) {
            // The widest image has every pair of chroma samples.
            const bool all = width > kWidest;
            // Interleaved images get at least two rows, as a single one is refused with
            // kroStatusBadSize.
            const ImageSize size = all ? ImageSize{256 * h, 256 * rows} : ImageSize{width, (v ? 1 : 2) + width % 5};
            const Steps srcStep{{size.width * (v ? 1 : 2), h == 1 ? size.width : size.width / 2 + 1,
                                 h == 1 ? size.width : size.width / 2 + 1, size.width}};
            Guarded<uint8_t> y(srcStep.s[0] * size.height, 1), cb(srcStep.s[1] * size.height, 2), cr(cb.size(), 3),
                black(y.size());
            for (auto *plane : {&y, &cb, &cr, &black}) plane->fillRandom(0, 255);
            // Sets Cb to the column and Cr to the row of a 256 x 256 grid, while luma stays
            // random. Interleaved rows hold Cb at byte 1 and Cr at byte 3 of every four.
            for (int i = 0; all && i < 65536; i++) {
                const int at = i / 256 * srcStep.s[v ? 1 : 0];
                (v ? cb : y).set(at + (v ? i % 256 : 4 * (i % 256) + 1), i % 256);
                (v ? cr : y).set(at + (v ? i % 256 : 4 * (i % 256) + 3), i / 256);
            }
            const Planes src{{y.data(), cb.data(), cr.data(), black.data()}};

            const int dstStep = size.width * F::kBytes + width % 3, last = dstStep * (size.height - 1);
            Guarded<uint8_t> r(dstStep * size.height, width % 4), g(r.size()), b(r.size()), k(r.size());
            const Planes dst{{r.data(), g.data(), b.data(), k.data()}};
            for (int i = 0; i < 4; i++) std::memset(dst.p[i], 0x5A, r.size());
            const Planes start = upsideDown ? Planes{{r.data() + last}} : dst;
            const Steps step{{upsideDown ? -dstStep : dstStep}};

            KroStatus status;
            // Some functions take the fourth channel's value as a last argument. The call that
            // does not fit must not be compiled, hence the constexpr.
            if constexpr (std::is_invocable_v<Function, Planes, Steps, Planes, Steps, ImageSize, uint8_t>)
                status = function(src, srcStep, start, step, size, alpha);
            else
                status = function(src, srcStep, start, step, size);
            const bool odd = v && (size.width % h || size.height % rows);
            ASSERT_EQ(status, odd ? kroStatusOddSize : kroStatusOk);

            std::vector<uint8_t> expected[4];
            for (auto &plane : expected) plane.assign(r.size(), 0x5A);
            const Planes out{{expected[0].data(), expected[1].data(), expected[2].data(), expected[3].data()}};
            for (int row = 0; row < size.height / rows * rows; row++)
                for (int x = 0; x < (v ? size.width / h * h : size.width); x++) {
                    const uint8_t *luma = src.p[0] + row * srcStep.s[0] + (v ? x : 2 * x);
                    int u, w;
                    if constexpr (v == 0) {
                        // Cb follows the even luma of a pair and Cr the odd one. In a row of odd
                        // width the last column has no partner and takes Cr from the pair before:
                        // with width 3, column 2 reads byte 3 instead of byte 7. This needs a
                        // width of at least 2.
                        u = luma[x % 2 ? -1 : 1], w = luma[x % 2 ? 1 : x + 1 < size.width ? 3 : -1];
                    } else {
                        const int at = row / rows * srcStep.s[1] + x / h;
                        u = src.p[1][at], w = src.p[2][at];
                    }
                    const Pixel<int> t = (x < size.width / plan.group * plan.group ? plan.body : plan.rest)(u, w);
                    const auto byte = [&](int offset) { return std::clamp(*luma + offset, 0, 255); };
                    // The fourth value bypasses the formulas: black comes from its own plane,
                    // alpha is the constant passed in.
                    writePixel<F>(out, (upsideDown ? size.height - 1 - row : row) * dstStep, x,
                                  {byte(t.r), byte(t.g), byte(t.b), F::kInks ? black[row * srcStep.s[3] + x] : alpha});
                }
            for (int i = 0; i < (F::kInks ? 4 : F::kPlanes ? 3 : 1); i++)
                ASSERT_TRUE(std::equal(expected[i].begin(), expected[i].end(), dst.p[i]))
                    << "plane " << i << ", width " << width;
        }
    });
}

TEST(JpegColor, FullPlanesToRgb) {
    const InversePlan direct(directQ14, byTables, 4), planar(planarQ14, byTables, 4);
    const InversePlans planes{byTables, planar};
    // Variants 1 to 4 end a row with byTables; from 5 on directQ14 holds to the last column.
    testInverse<Rgb, 1, 1>(kroiYCbCrToRGB_JPEG_8u_P3C3R, {byTables, direct, direct, direct, direct, directQ14});
    testInverse<Bgr, 1, 1>(kroiYCbCrToBGR_JPEG_8u_P3C3R, {byTables, direct});
    testInverse<RgbPlanes, 1, 1>(kroiYCbCrToRGB_JPEG_8u_P3R, planes);
    testInverse<Rgb555, 1, 1>(kroiYCbCrToRGB555_JPEG_8u16u_P3C3R, planes);
    testInverse<Bgr555, 1, 1>(kroiYCbCrToBGR555_JPEG_8u16u_P3C3R, planes);
    testInverse<Rgb565, 1, 1>(kroiYCbCrToRGB565_JPEG_8u16u_P3C3R, planes);
    testInverse<Bgr565, 1, 1>(kroiYCbCrToBGR565_JPEG_8u16u_P3C3R, planes);
    testInverse<Cmyk, 1, 1>(kroiYCCKToCMYK_JPEG_8u_P4C4R, planes);
    testInverse<CmykPlanes, 1, 1>(kroiYCCKToCMYK_JPEG_8u_P4R, planes);
    testInverse<Rgba, 1, 1>(kroiYCbCrToRGB_JPEG_8u_P3C4R, {directQ16, directQ16, laneQ4}, true);
    testInverse<Bgra, 1, 1>(kroiYCbCrToBGR_JPEG_8u_P3C4R, {directQ16, directQ16, laneQ4}, true);
}

TEST(JpegColor, HalvedChromaToRgb) {
    const InversePlans plans{directQ16, directQ16, laneQ4};
    testInverse<Rgb, 2, 1>(kroiYCbCr422ToRGB_JPEG_8u_P3C3R, plans, true);
    testInverse<Bgr, 2, 1>(kroiYCbCr422ToBGR_JPEG_8u_P3C3R, plans, true);
    testInverse<Rgba, 2, 1>(kroiYCbCr422ToRGB_JPEG_8u_P3C4R, plans, true);
    testInverse<Bgra, 2, 1>(kroiYCbCr422ToBGR_JPEG_8u_P3C4R, plans, true);
    testInverse<Rgb, 2, 2>(kroiYCbCr411ToRGB_JPEG_8u_P3C3R, plans, true);
    testInverse<Bgr, 2, 2>(kroiYCbCr411ToBGR_JPEG_8u_P3C3R, plans, true);
    testInverse<Rgba, 2, 2>(kroiYCbCr411ToRGB_JPEG_8u_P3C4R, plans, true);
    testInverse<Bgra, 2, 2>(kroiYCbCr411ToBGR_JPEG_8u_P3C4R, plans, true);
    testInverse<Rgb, 2, 0>(kroiYCbCr422ToRGB_JPEG_8u_C2C3R, {byTables, byTables, {laneQ5, byTables, 8}}, true);
}

// Values that pin the formats and the rounding of every rule, as text would state them.
TEST(JpegColor, KnownValues) {
    forEachVariant([](int variant) {
        // Green, red, blue and white. Four pixels do not fill a group of 8, so this pins the rule
        // for the end of a row.
        const uint8_t rgb[] = {0, 255, 0, 255, 0, 0, 0, 0, 255, 255, 255, 255};
        uint8_t y[4], cb[4], cr[4];
        uint8_t *const planes[] = {y, cb, cr};
        ASSERT_EQ(kroiRGBToYCbCr_JPEG_8u_C3P3R(rgb, 12, planes, 4, {4, 1}), kroStatusOk);
        EXPECT_EQ(std::vector<int>(y, y + 4), (std::vector<int>{150, 76, 29, 255}));
        EXPECT_EQ(std::vector<int>(cb, cb + 4), (std::vector<int>{44, 85, 255, 128}));
        EXPECT_EQ(std::vector<int>(cr, cr + 4), (std::vector<int>{21, 255, 107, 128}));

        // Inks are inverted: 0, 255, 255 is red and gives the same samples as the red pixel above,
        // while 40 passes through.
        const uint8_t ink[] = {0, 255, 255, 40};
        uint8_t black;
        uint8_t *const ycck[] = {y, cb, cr, &black};
        ASSERT_EQ(kroiCMYKToYCCK_JPEG_8u_C4P4R(ink, 4, ycck, 1, {1, 1}), kroStatusOk);
        EXPECT_EQ((std::vector<int>{y[0], cb[0], cr[0], black}), (std::vector<int>{76, 85, 255, 40}));
        // ycck points to these arrays, and black still holds 40. Red becomes 100 + 72 = 172, as
        // ink 255 - 172 = 83.
        y[0] = 100, cb[0] = 128, cr[0] = 179;
        uint8_t cmyk[4];
        ASSERT_EQ(kroiYCCKToCMYK_JPEG_8u_P4C4R(ycck, 1, cmyk, 4, {1, 1}), kroStatusOk);
        EXPECT_EQ(std::vector<int>(cmyk, cmyk + 4), (std::vector<int>{83, 191, 155, 40}));

        // The lowest five bits are blue in BGR555 but red in RGB565. They expand to 248, not 255:
        // 0.114 * 248 rounds to 28 and 0.299 * 248 to 74.
        const uint16_t blue = 0x1F;
        ASSERT_EQ(kroiBGR555ToYCbCr_JPEG_16u8u_C3P3R(&blue, 2, planes, 1, {1, 1}), kroStatusOk);
        EXPECT_EQ(y[0], 28);
        ASSERT_EQ(kroiRGB565ToYCbCr_JPEG_16u8u_C3P3R(&blue, 2, planes, 1, {1, 1}), kroStatusOk);
        EXPECT_EQ(y[0], 74);

        // Red comes to 76 + 178 = 254, which sets all five bits of its field. The fifth pixel lies
        // beyond a group of 4 and so shows the rule for the rest.
        const uint8_t red[][5] = {{76, 76, 76, 76, 76}, {85, 85, 85, 85, 85}, {255, 255, 255, 255, 255}};
        const uint8_t *const src[] = {red[0], red[1], red[2]};
        uint16_t words[5];
        ASSERT_EQ(kroiYCbCrToBGR565_JPEG_8u16u_P3C3R(src, 5, words, 10, {5, 1}), kroStatusOk);
        EXPECT_EQ(words[4], 0xF800);
        ASSERT_EQ(kroiYCbCrToRGB555_JPEG_8u16u_P3C3R(src, 5, words, 10, {5, 1}), kroStatusOk);
        EXPECT_EQ(words[4], 0x001F);

        // Cr = 179 puts red 71.502 above luma, so near a half that the formulas disagree: 72 by
        // tables, 71 by directQ14. Byte 0 belongs to the group of four, byte 12 to the pixel after
        // it.
        const uint8_t ties[][5] = {{100, 100, 100, 100, 100}, {128, 128, 128, 128, 128}, {179, 179, 179, 179, 179}};
        const uint8_t *const tied[] = {ties[0], ties[1], ties[2]};
        uint8_t pixels[15];
        ASSERT_EQ(kroiYCbCrToRGB_JPEG_8u_P3C3R(tied, 5, pixels, 15, {5, 1}), kroStatusOk);
        EXPECT_EQ(pixels[0], variant == 0 ? 172 : 171);
        EXPECT_EQ(pixels[12], variant < 5 ? 172 : 171);
    });
}

// Planes may be converted where they are.
TEST(JpegColor, InPlace) {
    forEachVariant([](int) {
        const auto check = [](auto function) {
            // Each width leaves one column after groups of 4, so the end of a row is converted in
            // place, too.
            for (const int width : {13, 29, 77}) {
                Guarded<uint8_t> planes(4 * width), copy(planes.size()), result(planes.size());
                planes.fillRandom(0, 255);
                std::memcpy(copy.data(), planes.data(), planes.size());
                const auto of = [&](Guarded<uint8_t> &p) {
                    return Planes{{p.data(), p.data() + width, p.data() + 2 * width, p.data() + 3 * width}};
                };
                ASSERT_EQ(function(of(copy), width, of(result), width, {width, 1}), kroStatusOk);
                ASSERT_EQ(function(of(planes), width, of(planes), width, {width, 1}), kroStatusOk);
                // The functions without ink leave the fourth plane of result unwritten, so three
                // are compared.
                EXPECT_EQ(std::memcmp(planes.data(), result.data(), 3 * width), 0) << width;
            }
        };
        check(kroiRGBToYCbCr_JPEG_8u_P3R);
        check(kroiYCbCrToRGB_JPEG_8u_P3R);
        check(kroiCMYKToYCCK_JPEG_8u_P4R);
        check(kroiYCCKToCMYK_JPEG_8u_P4R);
    });
}

TEST(JpegColor, ChecksArguments) {
    forEachVariant([](int) {
        uint8_t p[64] = {};
        uint8_t *const planes[] = {p, p, p, p}, *const missing[] = {p, p, nullptr, p};
        const int32_t steps[] = {8, 8, 8}, noStep[] = {8, 0, 8};
        // Several arguments are bad at once to show the order of the checks: here pointers come
        // first, then steps, then the size.
        EXPECT_EQ(kroiRGBToYCbCr_JPEG_8u_C3P3R(p, 0, missing, 8, {0, 1}), kroStatusNullPointer);
        EXPECT_EQ(kroiRGBToYCbCr_JPEG_8u_C3P3R(p, -24, planes, 8, {0, 1}), kroStatusBadStep);
        EXPECT_EQ(kroiRGBToYCbCr_JPEG_8u_C3P3R(p, 24, planes, 8, {1, 0}), kroStatusBadSize);
        EXPECT_EQ(kroiRGBToYCbCr_JPEG_8u_P3R(missing, 8, planes, 8, {1, 1}), kroStatusNullPointer);
        EXPECT_EQ(kroiRGBToY_JPEG_8u_P3C1R(missing, 8, p, 8, {1, 1}), kroStatusNullPointer);
        EXPECT_EQ(kroiRGBToY_JPEG_8u_C3C1R(p, 24, p, 0, {0, 1}), kroStatusBadStep);
        EXPECT_EQ(kroiCMYKToYCCK_JPEG_8u_P4R(planes, 8, missing, 8, {1, 1}), kroStatusNullPointer);
        // For this function the size is checked before the steps, so the zero step is reported
        // only once the width is 2.
        EXPECT_EQ(kroiRGBToYCbCr_JPEG_8u_C4P3R(p, 0, planes, 8, {1, 1}), kroStatusBadSize);
        EXPECT_EQ(kroiRGBToYCbCr_JPEG_8u_C4P3R(p, 0, planes, 8, {2, 1}), kroStatusBadStep);
        EXPECT_EQ(kroiRGBToYCbCr411_JPEG_8u_C3P3R(p, 24, planes, nullptr, {2, 2}), kroStatusNullPointer);
        EXPECT_EQ(kroiRGBToYCbCr411_JPEG_8u_C3P3R(p, 24, planes, noStep, {1, 2}), kroStatusBadSize);
        EXPECT_EQ(kroiRGBToYCbCr411_JPEG_8u_C3P3R(p, 24, planes, noStep, {2, 2}), kroStatusBadStep);

        EXPECT_EQ(kroiYCbCrToRGB_JPEG_8u_P3C3R(missing, 0, p, 24, {1, 1}), kroStatusNullPointer);
        EXPECT_EQ(kroiYCbCrToRGB_JPEG_8u_P3C3R(planes, 8, p, -24, {0, 1}), kroStatusBadStep);
        EXPECT_EQ(kroiYCbCrToRGB_JPEG_8u_P3C4R(planes, 0, p, 24, {1, 1}, 0), kroStatusBadSize);
        EXPECT_EQ(kroiYCbCrToRGB_JPEG_8u_P3C4R(planes, 0, p, 24, {2, 1}, 0), kroStatusBadStep);
        EXPECT_EQ(kroiYCbCr422ToRGB_JPEG_8u_P3C3R(planes, steps, nullptr, 24, {2, 1}), kroStatusNullPointer);
        EXPECT_EQ(kroiYCbCr422ToRGB_JPEG_8u_P3C3R(planes, noStep, p, 24, {2, 1}), kroStatusBadStep);
        EXPECT_EQ(kroiYCbCr422ToRGB_JPEG_8u_C2C3R(p, 0, p, 24, {2, 1}), kroStatusBadSize);
        // Sets first the source step to zero, then the destination step.
        for (const int step : {0, 24})
            EXPECT_EQ(kroiYCbCr422ToRGB_JPEG_8u_C2C3R(p, step, p, 24 - step, {2, 2}), kroStatusBadStep);
    });
}

}  // namespace

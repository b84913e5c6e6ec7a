/*
 * Checks the forward JPEG colour conversions byte for byte against scalar rules that repeat the
 * arithmetic of each code path, including its way of rounding. A Plans value picks the Plan for a
 * variant, the Plan tells which rule holds for which columns, and testForward applies it to random
 * pictures of many widths. Pixels are summed for each chroma sample before the rule sees them, so
 * a rule's shift also has to divide by their number. Bytes outside the result must keep their fill
 * value.
 */
#include "jpeg_color.h"

namespace {

constexpr int kWidest = 70;

// With group 8 and width 21, columns 0 to 15 follow body and 16 to 20 follow rest. With group 1 no
// column is left over and body holds throughout.
struct Plan {
    ForwardRule body, rest;
    int group;  // body holds for the leading columns that make whole groups

    Plan(ForwardRule rule) : Plan(rule, rule, 1) {}
    Plan(ForwardRule body, ForwardRule rest, int group) : body(body), rest(rest), group(group) {}
};

// q0, q1, and q2 to q6
struct Plans {
    Plan q0, q1, q2;

    const Plan &operator[](int variant) const { return variant == 0 ? q0 : variant == 1 ? q1 : q2; }
};

// The second arguments are the chroma offset of 128 plus rounding: 8421375 is (128 << 16) + 32767,
// just under a half, and 2105344 is (128 << 14) + 8192, exactly a half.
const ForwardRule kTable = rule16<0, 8421375>(), kQ14 = rule14<0, 2105344>();

const ForwardRule kQ15{linear<15, 9798, 19235, 3736, 16266>, linear<15, -5529, -10855, 16384, 4210688>,
                       linear<15, 16384, -13720, -2664, 4210704>};

// Chroma comes from the difference to the finished luma, so luma's rounding carries over into it.
// Grey has no difference and gives 4210688 >> 15 = 128; a difference b - y of 226 gives 256, which
// testForward clamps to 255.
const ForwardRule kDifference{kTable.y,
                              [](int r, int g, int b) { return ((b - kTable.y(r, g, b)) * 18491 + 4210688) >> 15; },
                              [](int r, int g, int b) { return ((r - kTable.y(r, g, b)) * 23373 + 4210688) >> 15; }};

// Each product loses low bits before the sum, so results can differ from kTail's, which sums
// first. White gives luma (4879 + 9579 + 1860 + 32) >> 6 = 255. The chroma rules take sums of 1 <<
// n pixels, hence the n in their shifts, and 4112 is 128 * 32 plus a half of 32.
template <int n>
const ForwardRule kTruncated{
    [](int r, int g, int b) { return (4899 * r / 256 + 9617 * g / 256 + 1868 * b / 256 + 32) >> 6; },
    [](int r, int g, int b) { return ((16 * b >> n) - (2765 * r >> (9 + n)) - (5427 * g >> (9 + n)) + 4112) >> 5; },
    [](int r, int g, int b) { return ((16 * r >> n) - (6860 * g >> (9 + n)) - (1332 * b >> (9 + n)) + 4112) >> 5; }};

// The weights of kTruncated at full precision, for the columns behind the last whole group. The
// bias has to match the shift of 14 + n: 4210688 is 128 and a half for n = 1.
template <int n, int bias>
const ForwardRule kTail{linear<14, 4899, 9617, 1868, 8192>, linear<14 + n, -2765, -5427, 8192, bias>,
                        linear<14 + n, 8192, -6860, -1332, bias>};

// One chroma sample for h x v pixels; v = 0: only luma.
template <class F, int h, int v, class Function>
void testForward(Function function, const Plans &plans, bool upsideDown = false) {
    constexpr int rows = v ? v : 1, planes = F::kInks ? 4 : v ? 3 : 1;
    forEachVariant([&](int variant) {
        const Plan &plan = plans[variant];
        for (int width = upsideDown ? 2 : 1; width <= kWidest; width++) {
            // Rows get 0 to 2 bytes of padding, so steps are often no multiple of the pixel size.
            const int height = 1 + width % 5, srcStep = width * F::kBytes + width % 3;
            Guarded<uint8_t> r(srcStep * height, width % 4), g(r.size()), b(r.size()), k(r.size());
            const Planes src{{r.data(), g.data(), b.data(), k.data()}};
            for (auto *plane : {&r, &g, &b, &k}) plane->fillRandom(0, 255);
            // For separate planes this is nearly pure blue, which drives Cb to its upper limit.
            if (width % 4 == 0) r.fillRandom(0, 1), g.fillRandom(0, 1), b.fillRandom(254, 255);

            // With halved chroma, Cb has another step than Cr, so a function that mixed them up
            // would fail.
            const Steps dstStep{{width + 1, v == 1 && h == 1 ? width + 1 : width, width + 1, width + 1}};
            Guarded<uint8_t> y(dstStep.s[0] * height, 1), cb(y.size(), 2), cr(y.size(), 3), black(y.size());
            const Planes dst{{y.data(), cb.data(), cr.data(), black.data()}};
            for (int i = 0; i < 4; i++) std::memset(dst.p[i], 0x5A, y.size());

            // An odd size is reported, yet the even part is still converted. With h = 2 and width
            // 7, columns 0 to 5 are written and column 6 keeps 0x5A, even in luma.
            const bool odd = width % h || height % rows;
            const int last = srcStep * (height - 1);
            // Bottom-up pictures start at their last row and have a negative step. Only the first
            // plane is set, which is enough for interleaved pixels.
            const Planes bottom{{src.p[0] + last, nullptr, nullptr, nullptr}};
            ASSERT_EQ(function(upsideDown ? bottom : src, Steps{{upsideDown ? -srcStep : srcStep}}, dst, dstStep,
                               {width, height}),
                      odd ? kroStatusOddSize : kroStatusOk);

            const int body = width / plan.group * plan.group;
            std::vector<uint8_t> expected[4];
            for (auto &plane : expected) plane.assign(y.size(), 0x5A);
            for (int cy = 0; cy < height / rows; cy++)
                for (int cx = 0; cx < width / h; cx++) {
                    // Groups count pixels, not chroma samples, so cx is scaled back to a pixel
                    // column first.
                    const ForwardRule &rule = cx * h < body ? plan.body : plan.rest;
                    const auto byte = [](int value) { return static_cast<uint8_t>(std::clamp(value, 0, 255)); };
                    Pixel<int> sum{};
                    for (int i = 0; i < h * rows; i++) {
                        const int row = cy * rows + i / h, x = cx * h + i % h;
                        const Pixel<int> c = readPixel<F>(src, (upsideDown ? height - 1 - row : row) * srcStep, x);
                        expected[0][row * dstStep.s[0] + x] = byte(rule.y(c.r, c.g, c.b));
                        expected[3][row * dstStep.s[0] + x] = c.k;
                        sum = sum + c;
                    }
                    if (v == 0) continue;
                    expected[1][cy * dstStep.s[1] + cx] = byte(rule.cb(sum.r, sum.g, sum.b));
                    expected[2][cy * dstStep.s[2] + cx] = byte(rule.cr(sum.r, sum.g, sum.b));
                }
            // Whole planes are compared, so a byte written into the padding fails too.
            for (int i = 0; i < planes; i++)
                ASSERT_TRUE(std::equal(expected[i].begin(), expected[i].end(), dst.p[i])) << "plane " << i << width;
        }
    });
}

TEST(JpegColor, RgbToFullPlanes) {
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

    // 8404992 is (128 << 16) + 16384, which adds a quarter before the shift where kTable adds
    // almost a half.
    const ForwardRule quarter = rule16<0, 8404992>();
    const Plans fourChannels{quarter, quarter, {kTruncated<0>, kTail<0, 2101248>, 8}};
    testForward<Rgba, 1, 1>(kroiRGBToYCbCr_JPEG_8u_C4P3R, fourChannels, true);
    testForward<Bgra, 1, 1>(kroiBGRToYCbCr_JPEG_8u_C4P3R, fourChannels, true);
}

TEST(JpegColor, RgbToHalvedChroma) {
    // The rounding terms are a half and an eighth of 1 << 17 for pairs, and an eighth of 1 << 18
    // for boxes. The comparison is exact, so they can't be exchanged.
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
    // Red and green are added first, since another order of float additions may round differently,
    // and nearbyint takes ties to even by default. Cb and Cr have no rule here: testForward skips
    // them when v is 0.
    const ForwardRule single{[](int r, int g, int b) {
        const float rg = 0.299f * r + 0.587f * g;
        return static_cast<int>(std::nearbyint(rg + 0.114f * b));
    }};
    const Plan planar(single, kTable, 4);
    testForward<Rgb, 1, 0>(kroiRGBToY_JPEG_8u_C3C1R, {kTable, kQ15, kQ15});
    testForward<Bgr, 1, 0>(kroiBGRToY_JPEG_8u_C3C1R, {kTable, kQ15, kQ15});
    testForward<RgbPlanes, 1, 0>(kroiRGBToY_JPEG_8u_P3C1R, {kTable, planar, planar});
}

}  // namespace

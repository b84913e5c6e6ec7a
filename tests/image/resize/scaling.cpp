// Antialiasing and super-sampling: values that depend on how each variant adds up and rounds.
#include <algorithm>
#include <cmath>
#include <limits>

#include "image/resize/resamplers.h"
#include "testing.h"

namespace {

// Each call that reaches __wrap_malloc() takes one off. A test sets the number right before the
// call it examines and puts INT32_MAX back right after it, before the checks can need memory
// themselves.
int blocksLeft = INT32_MAX;  // that malloc() gives out

}  // namespace

// The linker sends all calls of malloc() here.
extern "C" void *__real_malloc(size_t size);
// The comparison uses the count from before the decrement: with 1, the first call gets a block and
// the second a null pointer. Later calls fail too, until the count is set anew.
extern "C" void *__wrap_malloc(size_t size) { return blocksLeft-- > 0 ? __real_malloc(size) : nullptr; }

namespace {

using Values = std::vector<double>;

// One direction of a resize: destination pixels, and source = destination * scale + shift.
struct Axis {
    int count;
    // `scale` is the number of source pixels per destination pixel, so 2 halves a picture. Filters
    // are centred on shift + scale * (x + 1/2), where source pixel i sits at i: with {1, 1, 0},
    // linear interpolation gives the mean of pixels 0 and 1.
    double scale, shift;
};
constexpr Axis kSame = {1, 1, 0};

// `stride` counts the samples from one pixel to the next and `channels` those to be resized, so
// {4, 3} has a fourth sample in each pixel that isn't counted as a channel. With planes, the
// stride is 1 and `channels` is their number.
struct Layout {
    int stride, channels;
    bool planar;
};
constexpr Layout kOne = {1, 1, false};
constexpr Layout kLayouts[] = {kOne, {3, 3, false}, {4, 4, false}, {4, 3, false}, {1, 3, true}, {1, 4, true}};

// The first row out of a picture of `width` pixels a row, with the same value in all channels.
template <class T>
Values resize(int variant, int method, const Values &pixels, int width, const Axis &x, const Axis &y = kSame,
              const Layout &layout = kOne) {
    const int stride = layout.planar ? 1 : layout.stride;
    std::vector<T> src, dst(x.count * y.count * stride);
    // Each sample of a pixel gets the same value, so the tests can state one list of numbers for
    // all layouts.
    for (double v : pixels) src.insert(src.end(), stride, static_cast<T>(v));
    // All planes share one memory. As their sources are equal, each plane writes the same results
    // over those of the one before.
    const void *const from[] = {src.data(), src.data(), src.data(), src.data()};
    void *const to[] = {dst.data(), dst.data(), dst.data(), dst.data()};
    kro::ResizeCall call = {};
    call.pSrc = layout.planar ? static_cast<const void *>(from) : src.data();
    call.srcWidth = width;
    // `pixels` must hold whole rows, because the height follows from its size.
    call.srcHeight = static_cast<int>(pixels.size()) / width;
    call.srcStep = width * stride * sizeof(T);
    call.pDst = layout.planar ? const_cast<void **>(to) : static_cast<void *>(dst.data());
    call.dstStep = x.count * stride * sizeof(T);
    call.dstWidth = x.count;
    call.dstHeight = y.count;
    call.invXFactor = x.scale;
    call.invYFactor = y.scale;
    call.invXShift = x.shift;
    call.invYShift = y.shift;
    // Destination pixels per source pixel, which is the share of one source pixel in a box: with
    // scales of 2 and 2 it is 1/4.
    call.factorProduct = (1 / x.scale) * (1 / y.scale);
    call.interpolation = method;
    call.pixelStride = layout.stride;
    call.channels = layout.channels;
    call.dataType = std::is_same_v<T, uint8_t>    ? kro::kResize8u
                    : std::is_same_v<T, uint16_t> ? kro::kResize16u
                    : std::is_same_v<T, int16_t>  ? kro::kResize16s
                    : std::is_same_v<T, float>    ? kro::kResize32f
                                                  : kro::kResize64f;
    call.planar = layout.planar;
    const kro::Resamplers &r = kro::resamplers(variant);
    // Super-sampling has an entry of its own; the other methods used here go through the
    // antialiasing one. Both are taken from the table of the given variant.
    EXPECT_EQ((method == kroInterSuper ? r.ResizeSqrPixelMain : r.ResizeSqrPixelAntialias)(call), kroStatusOk);
    Values result;
    // Only the first sample of each pixel in the first row is returned. Further rows and channels
    // are computed but not compared.
    for (int i = 0; i < x.count; i++) result.push_back(dst[i * stride]);
    return result;
}

Values repeated(const Values &row, int rows) {
    Values picture;
    for (int i = 0; i < rows; i++) picture.insert(picture.end(), row.begin(), row.end());
    return picture;
}

}  // namespace

TEST(Scaling, EveryLayout) {
    constexpr int super = kroInterSuper;
    forEachVariant([](int q) {
        for (const Layout &layout : kLayouts) {
            SCOPED_TRACE(testing::Message() << layout.channels << " of " << layout.stride);
            const auto row16s = [&](int method, const Values &row, const Axis &x) {
                return resize<int16_t>(q, method, row, static_cast<int>(row.size()), x, kSame, layout);
            };
            const auto row16u = [&](int method, const Values &row, int rows, const Axis &x, const Axis &y) {
                return resize<uint16_t>(q, method, repeated(row, rows), static_cast<int>(row.size()), x, y, layout);
            };
            // Each result is the mean of a pixel and its right neighbour, the last one being
            // repeated: 2.5, 3.5, -2.5, -0.5, 0.5, 0, 7, 7. Variants 0 and 1 round halves away
            // from zero, the others to the even number.
            EXPECT_EQ(row16s(kroInterLinear, {2, 3, 4, -9, 8, -7, 7, 7}, {8, 1, 0}),
                      q < 2 ? (Values{3, 4, -3, -1, 1, 0, 7, 7}) : (Values{2, 4, -2, 0, 0, 0, 7, 7}));
            // The weights are -1/16, 9/16, 9/16, -1/16. The first result is 8/16 of 65535, or
            // 32767.5, and rounds up. The second would be 18/16 of 65535 and the last is negative,
            // so both must be clamped instead of wrapping.
            EXPECT_EQ(row16u(kroInterCubicCatmullRom, {0, 65535, 65535, 0}, 1, {4, 1, 0}, kSame),
                      (Values{32768, 65535, 32768, 0}));
            // At scale 2 the weights are 1/4, 1/2, 1/4 from pixel 0 on: 25 + 100.5 + 25 = 150.5.
            // The second result needs pixel 4, for which the edge is repeated.
            const Values halved = {150.5, 100}, row = {100, 201, 100, 100};
            EXPECT_EQ(resize<float>(q, kroInterLinear, row, 4, {2, 2, 0}, kSame, layout), halved);
            EXPECT_EQ(resize<double>(q, kroInterLinear, row, 4, {2, 2, 0}, kSame, layout), halved);
            // The centre is pixel 1 with the weight 1/2; its neighbours have 9/32 and the pixels
            // three away -1/32: 32 + 45 - 9 = 68. Pixel -2 counts as a copy of pixel 0.
            EXPECT_EQ(
                resize<double>(q, kroInterCubicCatmullRom, {32, 64, 128, 0, 256, 0, 0, 0}, 8, {1, 2, 0}, kSame, layout),
                Values{68});

            // The first box reaches from 0.5 to 2.5 and takes half of 0, all of 100 and half of
            // 200: 200 / 2 = 100.
            EXPECT_EQ(row16u(super, {0, 100, 200, 300, 400, 500, 600}, 2, {3, 2, 0.5}, {1, 2, 0}),
                      (Values{100, 300, 500}));
            // The half pixel left of the image counts as another 100: (50 + 100 + 100) / 2 = 125.
            // Leaving it out would give 100.
            EXPECT_EQ(row16u(super, {100, 200, 300}, 2, {1, 2, -0.5}, {1, 2, 0}), Values{125});
            // The first box holds 1 + 2 + 6 / 2 = 6, and 6 / 2.5 = 2.4 becomes 2. Its negative
            // counterpart must become -2, not -3 as with rounding down.
            EXPECT_EQ(row16s(super, {1, 2, 6, 3, 4, -1, -2, -6, -3, -4}, {4, 2.5, 0}), (Values{2, 4, -2, -4}));
            const Values steps = {0, 20, 40, 60, 80, 100, 120, 140};
            EXPECT_EQ(resize<float>(q, super, steps, 8, {5, 2, -1}, kSame, layout), (Values{0, 30, 70, 110, 140}));
            // Square blocks, the first or last of which reaches over the edge; a long one
            EXPECT_EQ(resize<float>(q, super, repeated(steps, 2), 8, {4, 2, -1}, {1, 2, 0}, layout),
                      (Values{0, 30, 70, 110}));
            EXPECT_EQ(resize<float>(q, super, repeated(steps, 2), 8, {4, 2, 1}, {1, 2, 0}, layout),
                      (Values{30, 70, 110, 140}));
            EXPECT_EQ(resize<float>(q, super, repeated(steps, 2), 8, {2, 2, 2}, {1, 2, 0}, layout), (Values{50, 90}));
            EXPECT_EQ(resize<float>(q, super, repeated({0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}, 2), 16,
                                    {1, 16, 0}, {1, 2, 0}, layout),
                      Values{7.5});
            // Half a unit, but for the last bit of the scale: one rounding step sees it.
            const bool fused = q == 6 && (layout.planar || layout.channels != 3);
            // Fifteen rows of -3 make -45 in 90 pixels, which is -0.5. Rounded to exactly that,
            // the product goes on to -1; where its last bit still counts, it lies just above and
            // goes to 0.
            EXPECT_EQ(resize<int16_t>(q, super, repeated({-3, 0, 0, 0, 0, 0}, 15), 6, {1, 6, 0}, {1, 15, 0}, layout),
                      Values{fused ? 0. : -1.});
            // Sums that single precision or 32 bits can't hold.
            EXPECT_EQ(row16u(super, Values(300, 65533), 300, {1, 300, 0}, {1, 300, 0}), Values{65533});
            // The box ends within a pixel in both directions, and its weights must still add up to
            // one for the largest value to come out unchanged.
            EXPECT_EQ(row16u(super, {65535, 65535}, 3000, {1, 1.5, 0}, {1, 2999.5, 0}), Values{65535});
        }
    });
}

TEST(Scaling, OrdersOfSums) {
    forEachVariant([](int q) {
        // Blocks of floats whose first sample or row is 1, the others 2^-24: half of what its last bit is worth.
        const double tiny = std::ldexp(1, -24);
        // The exact mean for side 8 is 0.125 + 3.5 * 2^-26. Variant 0 returns this, rounded to the
        // even neighbour 4 * 2^-26 = 2^-24. A float sum that meets the ones first stays as it is
        // with each tiny sample, as 1 + 2^-24 rounds back to 1.
        const auto topRow = [&](int side) {
            Values block(side * side, tiny);
            std::fill_n(block.begin(), side, 1);
            return resize<float>(q, kroInterSuper, block, side, {1, 1. * side, 0}, {1, 1. * side, 0})[0];
        };
        EXPECT_EQ(topRow(8), 0.125 + (q == 0 ? tiny : q == 6 ? std::ldexp(3, -26) : 0));
        EXPECT_EQ(topRow(16), 0.0625 + (q == 0 ? tiny : q == 6 ? std::ldexp(7, -27) : 0));
        Values wide(16);
        wide[0] = 1;
        std::fill_n(wide.begin() + 1, 7, tiny);
        // The second row is zero, so the exact mean is 0.0625 + 3.5 * 2^-27. The results show how
        // many of the seven tiny samples of the first row survive next to the 1.
        EXPECT_EQ(resize<float>(q, kroInterSuper, wide, 8, {1, 8, 0}, {1, 2, 0})[0],
                  0.0625 + (q == 0             ? std::ldexp(1, -25)
                            : q == 3 || q == 6 ? std::ldexp(3, -27)
                                               : 0));

        // A border column with the weights 0, 1/4, 1/2, 1/4, 0 from pixel -1 on: taps in turn lose the 1.
        const double huge = std::ldexp(1, 60);
        // The products are 2^58, 1 and -2^58. From left to right, the 1 vanishes in 2^58 and the
        // sum is 0; it is 1 only if the two large products cancel out first. Which variant does so
        // depends on the number of channels.
        const Values column = {huge, 2, -huge, 0, 0, 0, 0, 0};
        EXPECT_EQ(resize<float>(q, kroInterLinear, column, 8, {1, 2, 0})[0], q == 3 ? 1 : 0) << "one channel";
        EXPECT_EQ(resize<float>(q, kroInterLinear, column, 8, {1, 2, 0}, kSame, {4, 4, false})[0], q == 4 ? 1 : 0);
    });
}

// Pixels without a part in a result don't reach it, not even with the weight 0.
TEST(Scaling, InfinitiesStayWhereTheyAre) {
    forEachVariant([&](int q) {
        Values picture(20 * 20, 1);
        // Infinity times 0 is NaN, and NaN fails EXPECT_NEAR() as infinity does. So a kernel that
        // reads this pixel with an empty weight is found as well.
        picture[0] = std::numeric_limits<double>::infinity();
        for (const Layout &layout : kLayouts) {
            const auto check = [&](int method, const Axis &axis) {
                for (double v : resize<float>(q, method, picture, 20, axis, axis, layout))
                    EXPECT_NEAR(v, 1, 1e-6) << "method " << method << ", scale " << axis.scale;
            };
            for (int method : {kroInterLinear, kroInterLanczos, kroInterSuper})
                for (double scale : {1.0, 1.5, 2.0}) check(method, {3, scale, 8.25});
            // The first box starts a billionth of a pixel before pixel 1. Such a sliver must be
            // dropped, since even a billionth of infinity is infinite.
            check(kroInterSuper, {3, 1.5, 1 - 1e-9});
            // The centre is 1.25, so pixels 1 and 2 have the weights 3/4 and 1/4, and pixel 3 must
            // stay out.
            const Values last = {1, 1, 1, picture[0]};  // one behind the last tap
            EXPECT_EQ(resize<float>(q, kroInterLinear, last, 4, {1, 1, 0.75}, kSame, layout), Values{1});
        }
    });
}

// All weights belong to taps outside the image, or nearly all of millions.
TEST(Scaling, TapsFarOutsideTheImage) {
    forEachVariant([](int q) {
        // In a picture of one value, any weights that add up to 1 return that value. A wrong
        // result therefore means that weights got lost at the edge or that a pixel was read from
        // outside. The last axis has its centre at 0 and a kernel stretched a million times.
        for (const Axis &x : {Axis{1, 1, -2000}, {1, 1, 2000}, {1, 1e6, -5e5}})
            EXPECT_EQ(resize<uint8_t>(q, kroInterCubicB05C03, Values(100, 200), 100, x), Values{200}) << x.scale;
    });
}

TEST(Scaling, BoxesFarLargerThanTheImage) {
    forEachVariant([](int q) {
        // The box reaches from -5e8 to 5e8, so the repeated edges make up nearly all of it: half
        // belongs to the first pixel and half to the last one. In both directions that is the mean
        // of the four corners, 25. The area of 1e18 exceeds the 53 bits of a double.
        const Axis far = {1, 1e9, -5e8};
        EXPECT_EQ(resize<uint16_t>(q, kroInterSuper, {10, 20, 30, 40}, 2, far, far), Values{25});
        EXPECT_EQ(resize<uint8_t>(q, kroInterSuper, {10, 20, 30, 40}, 2, far, far), Values{25});
        EXPECT_NEAR(resize<float>(q, kroInterSuper, {10, 20, 30, 40}, 2, far, far, {3, 3, false})[0], 25, 1e-4);
    });
}

namespace {

// A row or a column of bytes through the exported function, with nothing but its own axis resized.
std::vector<uint8_t> resizeBytes(const std::vector<uint8_t> &line, bool isColumn, int count, double factor,
                                 double shift, int interpolation) {
    // The other axis has one pixel, the factor 1 and no shift, so it leaves the values as they
    // are.
    const int size = static_cast<int>(line.size());
    const ImageSize srcSize = isColumn ? ImageSize{1, size} : ImageSize{size, 1};
    const ImageRect from = {0, 0, srcSize.width, srcSize.height},
                    to = isColumn ? ImageRect{0, 0, 1, count} : ImageRect{0, 0, count, 1};
    int32_t bytes;
    EXPECT_GE(kroiResizeGetBufSize(from, to, 1, interpolation, &bytes), 0);
    std::vector<uint8_t> buffer(bytes), dst(count);
    // Unlike in Axis, the factor is destination per source here, and source = (destination -
    // shift) / factor.
    EXPECT_GE(kroiResizeSqrPixel_8u_C1R(line.data(), srcSize, srcSize.width, from, dst.data(), to.width, to,
                                        isColumn ? 1 : factor, isColumn ? factor : 1, isColumn ? 0 : shift,
                                        isColumn ? shift : 0, interpolation, buffer.data()),
              0);
    return dst;
}

}  // namespace

TEST(Scaling, BytesNextToAHalf) {
    // `result` also sets the number of destination pixels. `q0` is what variant 0 returns,
    // `result` what the others do.
    const struct {
        std::vector<uint8_t> line;
        bool isColumn;
        double factor, shift;
        int interpolation;
        std::vector<uint8_t> result, q0;
    } cases[] = {
        // An inverse factor just above a whole number is taken for it.
        {{142, 11, 181, 195, 69, 96, 5, 102}, false, 1 / 2.00000005, 0, 8, {76, 188, 82, 53}, {76, 188, 82, 53}},
        // q0 rounds to single precision after every row.
        {{164, 19, 4, 118, 231, 210, 123, 121, 40, 62}, true, 0.3, 0, 8, {68, 180, 79}, {68, 180, 79}},
        // Each copy of the image's edge is added by itself.
        {{30, 50, 60, 250}, true, 0.6, 0.25, 8, {33, 56, 240}, {33, 56, 241}},
        {{235, 126, 84, 74, 232}, false, 0.4, 0.3, 2 | kroInterAntialias, {173, 129}, {173, 129}},
    };
    forEachVariant([&](int q) {
        for (const auto &c : cases)
            EXPECT_EQ(
                resizeBytes(c.line, c.isColumn, static_cast<int>(c.result.size()), c.factor, c.shift, c.interpolation),
                q == 0 ? c.q0 : c.result)
                << "case " << &c - cases;
    });
}

// More than a float's 24 bits hold.
TEST(Scaling, LargeBlocksOfBytes) {
    // 2^18 samples of 201 add up to 52690944, above 2^24, from where a float skips odd numbers.
    constexpr int length = 1 << 18;
    const std::vector<uint8_t> line(length, 201), pair = {201, 40, 201, 80};
    std::vector<uint8_t> pairs, square(1024 * 1024, 200);
    for (int i = 0; i < length; i++) pairs.insert(pairs.end(), pair.begin(), pair.end());
    for (size_t i = 1; i < square.size(); i += 2) square[i] = 201;
    forEachVariant([&](int) {
        for (bool isColumn : {false, true})
            EXPECT_EQ(resizeBytes(line, isColumn, 1, 1. / length, 0, kroInterSuper)[0], 201);
        std::vector<uint8_t> buffer(1 << 20);
        const ImageRect whole = {0, 0, 1024, 1024};
        // With 201 the sum is exactly 200.5 * 2^20 and rounds up; with 200 it is one less, and the
        // mean must round down. An error of a single unit in a sum of 210 million would show.
        for (const uint8_t second : {200, 201}) {  // The mean is 200.5 or just below.
            uint8_t mean = 0;
            square[1] = second;
            EXPECT_EQ(kroiResizeSqrPixel_8u_C1R(square.data(), {1024, 1024}, 1024, whole, &mean, 1, {0, 0, 1, 1},
                                                1 / 1024., 1 / 1024., 0, 0, kroInterSuper, buffer.data()),
                      kroStatusOk);
            EXPECT_EQ(mean, second);
        }
        // Two pixels of two bytes make a row, and each byte has its own constant column, so mixing
        // luma with chroma would change the result.
        uint8_t result[4];
        EXPECT_EQ(kroiResizeYUV422_8u_C2R(pairs.data(), {2, length}, 4, {0, 0, 2, length}, result, 4, {2, 1}, 1,
                                          1. / length, kroInterSuper),
                  kroStatusOk);
        EXPECT_EQ(std::vector<uint8_t>(result, result + 4), pair);
    });
}

// Each pixel covers thousands of others: that takes memory.
TEST(Scaling, BoxesAreCompleteOrUntouchedWithoutMemory) {
    constexpr int width = 8000, height = 3;
    const std::vector<uint8_t> src(width * height * 2, 201);
    forEachVariant([&](int) {
        const auto resizeWith = [&](int blocks, bool isPacked) {
            uint8_t buffer[64 * 1024];
            std::vector<uint8_t> dst(4 * 2 * height, 77);
            const double factor = 1 / 1999.5;
            // Set after `dst` has its memory, so that the blocks are left for the resize.
            blocksLeft = blocks;
            const KroStatus status =
                isPacked
                    ? kroiResizeYUV422_8u_C2R(src.data(), {width, height}, 2 * width, {0, 0, width, height}, dst.data(),
                                              8, {4, height}, factor, 1, kroInterSuper)
                    : kroiResizeSqrPixel_8u_C1R(src.data(), {width, height}, width, {0, 0, width, height}, dst.data(),
                                                8, {0, 0, 4, height}, factor, 1, 0, 0, kroInterSuper, buffer);
            blocksLeft = INT32_MAX;
            const auto written = std::count(dst.begin(), dst.end(), 201);
            // The source is 201 throughout and the destination starts with 77, so the count tells
            // how much was written: 12 bytes, or 24 with two bytes per pixel, or none after a
            // failure. The bytes between the rows don't count.
            EXPECT_EQ(written, status == kroStatusOk ? 4 * height * (1 + isPacked) : 0);
            return status;
        };
        for (bool isPacked : {false, true}) {
            EXPECT_EQ(resizeWith(0, isPacked), kroStatusNoMemory);
            // One block has to be enough, as a second request would fail.
            EXPECT_EQ(resizeWith(1, isPacked), kroStatusOk);
        }
        uint8_t row[16];
        blocksLeft = 0;
        const KroStatus status = kroiResizeYUV422_8u_C2R(src.data(), {width, height}, 2 * width, {0, 0, width, height},
                                                         row, 16, {8, 1}, 1, 1, kroInterLinear);
        blocksLeft = INT32_MAX;
        EXPECT_EQ(status, kroStatusNoMemory);
    });
}

TEST(Scaling, EdgesRoundAsEachVariantPromises) {
    // The factor is 1, so only the shift leaves a pixel covered in part, and that pixel mixes the
    // picture with `old`. First case: 0.78 * 75 = 58.5. Second: 0.005 * 100 = 0.5 of the old value
    // remains. Third: the picture ends at 20.265, and 0.265 * 100 = 26.5. Each is a half that the
    // variants round differently.
    const struct {
        double shift;
        int flag, old, picture, pixel;  // the one of the destination that is covered in part
        int q0, others, q6;
    } cases[] = {
        {20.22, kroInterSmoothEdge, 0, 75, 20, 59, 58, 58},
        {20.005, kroInterSmoothEdge, 100, 0, 20, 1, 1, 0},
        {0.265, kroInterCoverageEdge, 0, 100, 20, 27, 26, 26},
    };
    forEachVariant([&](int q) {
        for (const auto &c : cases) {
            const std::vector<uint8_t> src(20, c.picture);
            std::vector<uint8_t> dst(50, c.old), buffer(1000);
            EXPECT_EQ(kroiResizeSqrPixel_8u_C1R(src.data(), {20, 1}, 20, {0, 0, 20, 1}, dst.data(), 50, {0, 0, 50, 1},
                                                1, 1, c.shift, 0, kroInterNearest | c.flag, buffer.data()),
                      kroStatusOk);
            EXPECT_EQ(dst[c.pixel], q == 0 ? c.q0 : q == 6 ? c.q6 : c.others) << "case " << &c - cases;
        }
    });
}

/*
 * Compares the kroiResizeSqrPixel and kroiResizeYUV422 functions with slow models in double
 * precision, and with results written down in tables. The random tests fill a Call, fetch the work
 * buffer through resize() and hand the picture to check(), which rebuilds each destination pixel
 * from the weights that taps() returns; the 4:2:2 tests do the same with taps422(). Destinations
 * are filled with 77 beforehand where a test must tell written pixels from untouched ones. Other
 * tests pin down exact rounding, the order in which arguments are checked, buffer sizes, extreme
 * requests and images stored from the last row up. The tests run their checks inside
 * forEachVariant(), and several expectations depend on the variant number that it passes.
 */
#include <algorithm>
#include <cfenv>
#include <cmath>
#include <limits>

#include "definition.h"
#include "testing.h"

namespace {

// One resize request. The tables below fill it by position, so the order of the members must not
// change without them.
struct Call {
    int channels;
    ImageSize size;  // of the source
    ImageRect from, to;
    double xFactor, yFactor, xShift, yShift;
    int interpolation;
};

// Source and destination without padding, and both stored from the last row up or neither. The work buffer has exactly
// the size that is asked for.
KroStatus resize(const Call &call, const std::vector<uint8_t> &src, uint8_t *dst, bool bottomUp = false) {
    // Any channel count other than 1 and 3 ends up at the C4R function, so callers have to keep to
    // 1, 3 and 4.
    const auto function = call.channels == 1   ? kroiResizeSqrPixel_8u_C1R
                          : call.channels == 3 ? kroiResizeSqrPixel_8u_C3R
                                               : kroiResizeSqrPixel_8u_C4R;
    int32_t size = 0;
    // Statuses above zero pass as well: method 1 with kroInterAntialias yields
    // kroStatusAntialiasIgnored and still reports a usable size.
    EXPECT_GE(kroiResizeGetBufSize(call.from, call.to, call.channels, call.interpolation, &size), 0);
    Guarded<uint8_t> buffer(size, size % 5);
    const uint8_t *from = src.data();
    // The destination pointer stands for the corner of the whole image, not of the region, so a
    // row also counts the columns left of it. With to.x = 5, to.width = 60 and 3 channels the step
    // is 195 bytes.
    int srcStep = call.size.width * call.channels, dstStep = (call.to.x + call.to.width) * call.channels;
    if (bottomUp) {
        // The pointer must move to the last stored row while the step is still positive; only then
        // is the step negated, so that adding it walks back towards the start of the memory.
        from += srcStep * (call.size.height - 1), srcStep = -srcStep;
        dst += dstStep * (call.to.y + call.to.height - 1), dstStep = -dstStep;
    }
    return function(from, call.size, srcStep, call.from, dst, dstStep, call.to, call.xFactor, call.yFactor, call.xShift,
                    call.yShift, call.interpolation, buffer.data());
}

// Black and white often, for the sums that overshoot.
std::vector<uint8_t> noise(size_t size) {
    std::vector<uint8_t> bytes(size);
    // A draw of 0 out of 0 to 3 picks pure black or white, the other three a random level.
    for (uint8_t &v : bytes) v = randomBetween(0, 3) ? randomBetween(0, 255) : 255 * randomBetween(0, 1);
    return bytes;
}

// Checks a whole destination image. `old` is what it held before.
void check(const Call &call, const std::vector<uint8_t> &src, const Guarded<uint8_t> &dst, uint8_t old) {
    const int channels = call.channels, width = call.to.x + call.to.width, height = call.to.y + call.to.height;
    int interpolation = call.interpolation;
    const int flag = interpolation & ~kMethodMask, side = std::min(call.size.width, call.size.height);
    // Images too small for the taps of a method get a simpler one. Adding the difference swaps the
    // method and keeps the flag bits. This has to come before the cubic test: a side of 5 turns
    // Lanczos into cubic, while a side of 3 must drop on from cubic to linear.
    if ((interpolation & kMethodMask) == kroInterLanczos && side < 6) interpolation += kroInterCubic - kroInterLanczos;
    if ((interpolation & kMethodMask) >= kroInterCubic && (interpolation & kMethodMask) < kroInterSuper && side < 4)
        interpolation = flag | kroInterLinear;
    const bool edges = flag == kroInterSmoothEdge || flag == kroInterCoverageEdge;
    // Antialiasing changes the weights, so taps() has to see that flag. The edge flags only
    // concern the border and are kept in `flag` and `edges`.
    if (flag != kroInterAntialias) interpolation &= kMethodMask;

    // How much of each row and column the source covers; 1 for what is written in full.
    const auto covers = [&](int from, int length, int size, int to, int count, double factor, double shift) {
        // The region is mapped into the destination and cut to the destination region. `high` also
        // stops at the end of the source, since a region may reach beyond its image.
        const double low = std::clamp<double>(from * factor + shift, to, to + count);
        const double high = std::clamp<double>(std::min(from + length, size) * factor + shift, to, to + count);
        // Entries before `to` stay 0, which marks those pixels as untouched.
        std::vector<double> cover(to + count);
        // With an edge flag the result is the length of pixel i that is covered, otherwise 1 or 0
        // by its centre. If the source ends at 2.5, pixel 2 gets 0.5 with a flag and 1 without, as
        // its centre is just inside. Pixels far outside come out negative: pixel 4 gets 2.5 - 4 =
        // -1.5. The slack of 1e-10 keeps rounding errors from deciding.
        for (int i = to; i < to + count; i++)
            if (edges)
                cover[i] =
                    i >= low - 1e-10 && i + 1 <= high + 1e-10 ? 1 : std::min(i + 1.0, high) - std::max<double>(i, low);
            else
                cover[i] = i + 0.5 >= low - 1e-10 && i + 0.5 <= high + 1e-10;
        return cover;
    };
    const auto across =
        covers(call.from.x, call.from.width, call.size.width, call.to.x, call.to.width, call.xFactor, call.xShift);
    const auto down =
        covers(call.from.y, call.from.height, call.size.height, call.to.y, call.to.height, call.yFactor, call.yShift);
    // A partly covered pixel takes its colour from a fully covered neighbour. Without a full
    // column and a full row there is none, and the image is expected to stay as it was.
    const bool any = std::count(across.begin(), across.end(), 1) && std::count(down.begin(), down.end(), 1);

    // Weights of 14 bits and rows of 6 in linear interpolation, single precision elsewhere.
    const double tolerance = 0.5 + (interpolation == kroInterLinear ? 0.04 : 0.002);
    std::vector<std::vector<std::pair<int, double>>> columns(width);
    // The weights of a column are the same for each row, so they are made once. Columns that
    // aren't fully covered never look theirs up.
    for (int x = 0; x < width; x++)
        if (across[x] == 1) columns[x] = taps(interpolation, call.size.width, x, call.xFactor, call.xShift);
    for (int y = 0; y < height; y++) {
        // The source rows blended for this destination row, before any filtering along x. It stays
        // zero, and unused, where the row isn't fully covered.
        std::vector<double> row(call.size.width * channels);
        if (down[y] == 1)
            for (const auto &[line, weight] : taps(interpolation, call.size.height, y, call.yFactor, call.yShift))
                for (size_t i = 0; i < row.size(); i++) row[i] += weight * src[line * row.size() + i];
        for (int x = 0; x < width; x++)
            for (int c = 0; c < channels; c++) {
                // Both factors are held at 0 before they are multiplied, because two negative
                // ones, say -1.5 and -0.5, would otherwise pass for a coverage of 0.75.
                const double is = dst[(y * width + x) * channels + c],
                             cover = std::max(across[x], 0.0) * std::max(down[y], 0.0);
                double value = 0;
                if (across[x] == 1 && down[y] == 1) {
                    for (const auto &[pixel, weight] : columns[x]) value += weight * row[pixel * channels + c];
                } else if (!any || cover <= 0) {
                    value = old;
                } else {
                    // A partly covered pixel at the left or top end has its full neighbour after
                    // it, one at the right or bottom end before it. At a corner both coordinates
                    // move.
                    const int nextX = across[x] == 1 ? x : x + 1 < width && across[x + 1] == 1 ? x + 1 : x - 1;
                    const int nextY = down[y] == 1 ? y : y + 1 < height && down[y + 1] == 1 ? y + 1 : y - 1;
                    // Read from the destination itself, not from the model, so the rounding of the
                    // neighbour isn't counted as an error of this pixel. The neighbour is checked
                    // in its own turn.
                    const double next = dst[(nextY * width + nextX) * channels + c];
                    // With 77 underneath, a neighbour of 200 and a coverage of 0.25, a smooth edge
                    // gives 77 + 123 * 0.25 = 107.75, while a coverage edge ignores the old value
                    // and gives 50.
                    value = flag == kroInterSmoothEdge ? old + (next - old) * cover : next * cover;
                }
                // Negative weights can carry the sum below 0 or above 255, where the result has to
                // saturate rather than wrap.
                if (std::abs(is - std::clamp(value, 0.0, 255.0)) > tolerance)
                    FAIL() << is << " for " << value << " at " << x << ", " << y << ", channel " << c;
            }
    }
}

}  // namespace

// Draws requests at random, but steps through methods and channel counts in a fixed pattern, so
// that each pair of them is certain to occur.
TEST(Resize, FollowsTheDefinitions) {
    const int methods[] = {1, 2, 4, 5, 6, 7, 8, 16};
    // No flag at all stands here twice to make it the most frequent choice.
    const int flags[] = {0, 0, kroInterAntialias, kroInterCoverageEdge, kroInterSmoothEdge};
    forEachVariant([&](int) {
        for (int i = 0; i < 400; i++) {
            Call call = {};
            // i % 3 picks the channels and i / 3 % 8 the method, so 24 requests in a row run
            // through all pairs. i / 24 % 2 below then switches between whole images and regions.
            call.channels = std::array{1, 3, 4}[i % 3];
            call.interpolation = methods[i / 3 % 8] | flags[randomBetween(0, 4)];
            // One image in five may be large; the small ones are there to reach the sizes at which
            // check() expects a simpler method.
            const int most = i % 5 ? 20 : 150;
            call.size = {randomBetween(1, most), randomBetween(1, most)};
            const auto factor = [&] {
                // kroInterSuper refuses factors above 1, so it may only draw from the first two
                // ratios, which never exceed 1.
                const bool reduce = call.interpolation & kroInterSuper || randomBetween(0, 1);
                const double ratios[] = {1. / randomBetween(1, 9), randomBetween(0.05, 1.0), randomBetween(1.0, 5.0),
                                         2};
                return ratios[randomBetween(0, reduce ? 1 : 3)];
            };
            call.xFactor = factor();
            // Equal factors in half of the draws, as the two directions may share code then.
            call.yFactor = randomBetween(0, 1) ? call.xFactor : factor();
            if (i / 24 % 2) {
                // Multiples of a half put pixel centres right on the borders of the region; the
                // other direction gets arbitrary fractions.
                call.xShift = randomBetween(-8, 8) * 0.5;
                call.yShift = randomBetween(-4.0, 4.0);
                // The region starts inside the image but may end beyond it, which `covers` in
                // check() cuts off in the same way.
                call.from = {randomBetween(0, call.size.width - 1), randomBetween(0, call.size.height - 1),
                             randomBetween(1, most), randomBetween(1, most)};
                call.to = {randomBetween(0, 5), randomBetween(0, 5), randomBetween(1, 60), randomBetween(1, 60)};
            } else {
                call.from = {0, 0, call.size.width, call.size.height};
                // Rounding up leaves room for a last pixel that is only partly covered: 5 columns
                // by 0.5 make 2.5, hence 3. It also makes sure of at least one pixel.
                call.to = {0, 0, static_cast<int>(std::ceil(call.size.width * call.xFactor)),
                           static_cast<int>(std::ceil(call.size.height * call.yFactor))};
            }
            const std::vector<uint8_t> src = noise(call.size.width * call.size.height * call.channels);
            Guarded<uint8_t> dst((call.to.x + call.to.width) * (call.to.y + call.to.height) * call.channels, i % 7);
            // The value must be the one given to check() as `old`, or untouched pixels would be
            // reported.
            std::memset(dst.data(), 77, dst.size());
            SCOPED_TRACE(testing::Message()
                         << "request " << i << ": method " << (call.interpolation & kMethodMask) << ", flag "
                         << std::hex << (call.interpolation & ~kMethodMask) << std::dec << ", channels "
                         << call.channels << ", " << call.size.width << " x " << call.size.height << ", factors "
                         << call.xFactor << ", " << call.yFactor);
            // Warnings are let through, since antialiasing may have been drawn for a method that
            // ignores it, and a small region may leave nothing to do.
            ASSERT_GE(resize(call, src, dst.data()), 0);
            ASSERT_NO_FATAL_FAILURE(check(call, src, dst, 77));
        }
    });
}

// Long rows are made in pieces, and whole ratios have code of their own.
TEST(Resize, LongRowsAndWholeRatios) {
    // Each entry lists the methods worth trying at its size. A yFactor of 0 means that the test
    // derives it from `factor`.
    const struct {
        int width, height;
        double factor;
        std::vector<int> methods;
        int cut = 0;         // columns that are left out on either side
        double yFactor = 0;  // where it is another
    } cases[] = {
        {2100, 5, 2, {1, 2}, 1},
        {700, 7, 0.9, {2, 6, 8, 16, 6 | kroInterAntialias}},
        {70, 3, 1, {2}},
        {37, 9, 1 / 2., {2, 8}},
        {150, 5, 1 / 2., {1, 2, 8}},
        {151, 6, 1 / 2., {1, 2, 8}},
        {120, 7, 1 / 3., {1, 2}},
        {160, 9, 1 / 4., {1, 2, 8}},
        {163, 8, 1 / 4., {1, 2, 8}},
        {301, 17, 1 / 8., {1, 2, 8}},
        {2200, 8, 1 / 1100.01, {8}},
        {160, 9, 1 / 4., {2}, 0, 1 / 2.},
    };
    // Given in source pixels and multiplied by the factor later, so that {-1, 0} moves by one
    // whole source column at any scale. The last two come close to a whole number without meeting
    // it.
    const struct {
        double right, down;  // in pixels of the source
    } shifts[] = {{0, 0}, {-0.5, -0.5}, {-1, 0}, {1, 0}, {0, -1}, {0, 1}, {-0.995, 0}, {-2 + 1e-10, 0}};
    forEachVariant([&](int) {
        for (const auto &c : cases)
            for (int channels : {1, 3, 4}) {
                const std::vector<uint8_t> src = noise(c.width * c.height * channels);
                // Held at 1/8 or more: at 1 / 1100.01 the 8 rows would shrink to less than a
                // hundredth of one.
                const double yFactor = c.yFactor ? c.yFactor : std::max(c.factor, 1 / 8.);
                // The 0.1 makes up for products that end just below a whole number: 2200 / 1100.01
                // is 1.99998 and has to give 2 columns. With a cut of 1, the 4200 columns of the
                // first case become 4198, starting at column 1.
                const ImageRect to = {c.cut, 0, static_cast<int>(c.width * c.factor + 0.1) - 2 * c.cut,
                                      std::max(static_cast<int>(c.height * yFactor), 1)};
                for (int method : c.methods)
                    for (const auto &[right, down] : shifts) {
                        const Call call = {channels,
                                           {c.width, c.height},
                                           {0, 0, c.width, c.height},
                                           to,
                                           c.factor,
                                           yFactor,
                                           right * c.factor,
                                           down * yFactor,
                                           method};
                        SCOPED_TRACE(testing::Message()
                                     << "case " << &c - cases << ", channels " << channels << ", method " << method
                                     << ", shift " << right << ", " << down);
                        // to.y is 0 in this test, so only the columns left of the region have to
                        // be added to its size.
                        Guarded<uint8_t> dst((to.x + to.width) * to.height * channels, channels);
                        std::memset(dst.data(), 77, dst.size());
                        ASSERT_GE(resize(call, src, dst.data()), 0);
                        ASSERT_NO_FATAL_FAILURE(check(call, src, dst, 77));
                    }
            }
    });
}

// Repeats the integer arithmetic of linear interpolation step by step and demands equal bytes,
// where check() would allow a small error.
TEST(Resize, LinearIsExact) {
    // The first of two pixels, the second, and its weight.
    const auto tap = [](int i, double factor, int size) {
        // Pixel centres are matched, and positions beyond the outer centres held there. At factor
        // 2, column 0 falls on -0.25 and is moved to 0, while column 1 falls on 1.5 * 0.5 - 0.5 =
        // 0.25.
        const double position = std::clamp((i + 0.5) * (1 / factor) - 0.5, 0.0, size - 1.0);
        const int first = static_cast<int>(position);
        // The weight is cut to 14 bits, not rounded; 1e-7 lifts products that fell just short of a
        // whole number. A fraction of 0.25 gives 4096. On the last pixel both indices are the
        // same.
        return std::array{first, std::min(first + 1, size - 1), static_cast<int>((position - first) * 16384 + 1e-7)};
    };
    // The weights add up to 16384, or 14 bits. A shift of 14 returns a byte, and one of 8 keeps 6
    // bits of fraction for a second pass, which then shifts by 14 + 6 = 20. Blending 100 and 200
    // with w = 4096 gives 2048000: 125 after a shift of 14, or 8000 = 125 * 64 after one of 8.
    const auto blend = [](int a, int b, int w, int shift) {
        return (a * (16384 - w) + b * w + (1 << (shift - 1))) >> shift;
    };
    forEachVariant([&](int) {
        for (int channels : {1, 3, 4})
            for (double factor : {2.0, 1.37, 0.71, 0.5, 0.25, 0.107}) {
                const int width = 200, height = 24, step = width * channels;
                const ImageRect to = {0, 0, static_cast<int>(width * factor), static_cast<int>(height * factor)};
                const std::vector<uint8_t> src = noise(step * height);
                std::vector<uint8_t> dst(to.width * to.height * channels), expected;
                for (int y = 0; y < to.height; y++)
                    for (int i = 0; i < to.width * channels; i++) {
                        const auto column = tap(i / channels, factor, width), row = tap(y, factor, height);
                        const auto along = [&](int line, int shift) {
                            // Points at the wanted channel of the first pixel, so that whole
                            // pixels can be stepped over with `channels`.
                            const uint8_t *p = &src[line * step + i % channels];
                            return blend(p[column[0] * channels], p[column[1] * channels], column[2], shift);
                        };
                        // True above the centre of the first source row and on the last one, where
                        // only one row counts. Rounding to 6 bits and then again to a byte can
                        // differ from rounding once, so the two ways must be kept apart.
                        const bool outside = y + 0.5 < 0.5 * factor || row[0] == row[1];  // rounded only once
                        expected.push_back(outside ? along(row[0], 14)
                                                   : blend(along(row[0], 8), along(row[1], 8), row[2], 20));
                    }
                const Call call = {channels, {width, height}, {0, 0, width, height}, to, factor, factor, 0, 0, 2};
                ASSERT_EQ(resize(call, src, dst.data()), kroStatusOk);
                // Comparing inside EXPECT_TRUE keeps a failure from printing both images, which
                // can have 76800 bytes each.
                EXPECT_TRUE(dst == expected) << channels << " channels by " << factor;
            }
    });
}

// A call that allocates leaves the caller's buffer alone.
TEST(Resize, InterpolationFitsItsBuffer) {
    const std::vector<uint8_t> src = noise(7 * 7 * 4);
    forEachVariant([&](int) {
        for (auto [channels, function] :
             {std::pair{1, kroiResizeSqrPixel_8u_C1R}, {3, kroiResizeSqrPixel_8u_C3R}, {4, kroiResizeSqrPixel_8u_C4R}})
            for (int method : {kroInterLinear, kroInterCubic, kroInterLanczos})
                for (int width : {1, 2, 9, 31, 64, 65, 1025, 4096}) {
                    const ImageRect from = {0, 0, 7, 7}, to = {0, 0, width, 1};
                    int32_t size;
                    ASSERT_EQ(kroiResizeGetBufSize(from, to, channels, method, &size), kroStatusOk);
                    Guarded<uint8_t> buffer(size, 1), dst(width * channels);
                    // The mark by which use of the buffer is recognised: if each byte still is 77
                    // after the call, the function has worked in memory of its own.
                    std::memset(buffer.data(), 77, size);
                    // A factor of width / 6.9 stretches the 7 source columns slightly beyond the
                    // row, so it is filled to its end. There is a single row, which is why a
                    // destination step of 0 will do.
                    function(src.data(), {7, 7}, 7 * channels, from, dst.data(), 0, to, width / 6.9, 0.9, 0, 0, method,
                             buffer.data());
                    // One changed byte is enough. This doesn't measure how much of the buffer is
                    // used.
                    EXPECT_LT(std::count(buffer.data(), buffer.data() + size, 77), size)
                        << channels << " channels, method " << method << ", width " << width;
                }
    });
}

// Variant 0 has rounding of its own in this test, and variants 0 and 1 share theirs in one
// antialiased row. The inputs are picked so that sums land on or next to a half, where the ways of
// rounding part.
TEST(Resize, RoundsAsEachVariantPromises) {
    forEachVariant([](int variant) {
        // Sums of exactly 4.5: to even inside, up where taps lie outside the image.
        std::vector<uint8_t> src(64), expected = {5, 4, 4, 4, 4, 4, 5, 5};
        // Rows 3 and 4 hold 4, the others 0. Shifted by half a pixel, row 4 of the result lies
        // midway between them, where the weights are -1/16, 9/16, 9/16 and -1/16: 8 * 9/16 = 4.5.
        // Columns 0, 6 and 7 are the ones whose four taps from x - 1 to x + 2 leave the image,
        // hence their 5.
        std::fill_n(&src[3 * 8], 16, 4);
        // Variant 0 rounds these sums up everywhere, inside the image too.
        if (variant == 0) expected.assign(8, 5);
        for (int method : {kroInterCubic, kroInterCubicCatmullRom}) {
            Guarded<uint8_t> dst(64);
            ASSERT_EQ(resize({1, {8, 8}, {0, 0, 8, 8}, {0, 0, 8, 8}, 1, 1, 0, 0.5, method}, src, dst.data()),
                      kroStatusOk);
            // Bytes 32 to 39 are row 4, the one that lies midway.
            EXPECT_EQ(std::vector<uint8_t>(dst.data() + 32, dst.data() + 40), expected);
        }
        // Sums of exactly a half, or just short of one, on 8 x 8 pixels: `value` from column `begin` on, in the first
        // rows.
        const struct {
            // The columns from `begin` up to but not including `end` are filled.
            int begin, end, rows, value, method;
            double xFactor, yFactor, xShift;
            // The pixel that is looked at, then what variant 0 gives there and what the other
            // variants give.
            int x, y, wide, others;
        } halves[] = {
            {3, 8, 8, 255, kroInterLanczos, 0.5, 1, 0, 1, 3, 128, 127},
            {3, 8, 8, 255, kroInterCubicCatmullRom, 1.5, 1.5, 0, 4, 2, 128, 128},
            {7, 8, 8, 255, kroInterLanczos, 1.5, 1.5, 0, 10, 2, 128, 127},
            {6, 7, 1, 166, kroInterLanczos, 1, 1, -0.36647, 3, 0, 2, 2},
            {2, 3, 8, 128, kroInterLanczos, 1, 1, -0.1956, 2, 0, 119, 119},
        };
        for (const auto &h : halves) {
            std::vector<uint8_t> picture(64);
            for (int i = 0; i < 8 * h.rows; i++) picture[i] = i % 8 >= h.begin && i % 8 < h.end ? h.value : 0;
            const int width = static_cast<int>(8 * h.xFactor), height = static_cast<int>(8 * h.yFactor);
            Guarded<uint8_t> dst(width * height);
            ASSERT_EQ(
                resize({1, {8, 8}, {0, 0, 8, 8}, {0, 0, width, height}, h.xFactor, h.yFactor, h.xShift, 0, h.method},
                       picture, dst.data()),
                kroStatusOk);
            EXPECT_EQ(dst[h.y * width + h.x], variant == 0 ? h.wide : h.others) << "case " << &h - halves;
        }
        // The middle row of antialiased results.
        const uint8_t row[8] = {10, 11, 13, 200, 0, 255, 255, 7};
        // Each row is the same, so filtering down the columns should change nothing and the
        // expected values show the filter along x.
        for (int i = 0; i < 64; i++) src[i] = row[i % 8];
        const struct {
            double factor;
            int method;
            std::vector<uint8_t> row;
        } cases[] = {
            {1,
             kroInterLinear,
             {uint8_t(variant < 2 ? 11 : 10), 12, uint8_t(variant < 2 ? 107 : 106), 100, 128, 255, 131, 7}},
            {0.5, kroInterLinear, {11, 103, 191, 69}},
            {0.5, kroInterCubic, {12, 95, 199, 77}},
            {0.5, kroInterCubicBSpline, {27, 95, 164, 87}},
            {0.5, kroInterCubicB05C03, {19, 94, 182, 83}},
            {0.5, kroInterLanczos, {15, 87, 204, 83}},
        };
        for (const auto &c : cases) {
            const int size = static_cast<int>(8 * c.factor), method = c.method | kroInterAntialias;
            Guarded<uint8_t> dst(size * size);
            ASSERT_EQ(resize({1, {8, 8}, {0, 0, 8, 8}, {0, 0, size, size}, c.factor, c.factor, 0, 0, method}, src,
                             dst.data()),
                      kroStatusOk);
            // Row 4 of 8, or row 2 of 4. size / 2 has to be taken first to land on the start of a
            // row.
            const uint8_t *middle = dst.data() + size / 2 * size;
            EXPECT_EQ(std::vector<uint8_t>(middle, middle + size), c.row) << c.method << " by " << c.factor;
        }
    });
}

// Two properties that need no model: a copy at factor 1 is exact, and a white picture stays white,
// which shows that the weights add up to one even where taps are cut off at the border.
TEST(Resize, KeepsPictures) {
    forEachVariant([](int) {
        const ImageRect all = {0, 0, 40, 30};
        std::vector<uint8_t> src(40 * 30 * 3);
        for (uint8_t &v : src) v = randomBetween(0, 255);
        // Factor 1 copies. Antialiasing lies half a pixel off.
        for (int method : {1, 2, 4, 6, 8, 16, 2 | kroInterAntialias, 6 | kroInterAntialias, 16 | kroInterAntialias}) {
            const double shift = method & kroInterAntialias ? 0.5 : 0;
            Guarded<uint8_t> dst(src.size());
            ASSERT_EQ(resize({3, {40, 30}, all, all, 1, 1, shift, shift, method}, src, dst.data()), kroStatusOk);
            EXPECT_EQ(std::memcmp(dst.data(), src.data(), src.size()), 0) << "method " << method;
        }
        // White stays white, also where a pixel covers much more than the picture.
        std::fill(src.begin(), src.end(), 255);
        for (int method :
             {1, 2, 4, 5, 6, 7, 8, 16, 2 | kroInterAntialias, 5 | kroInterAntialias, 16 | kroInterAntialias})
            for (double factor : {1e-9, 1e-4, 0.3, 0.77, 3.3}) {
                // These combinations are refused: kroInterSuper can't enlarge, and antialiasing at
                // 1e-9 is answered with kroStatusBadResizeFactor.
                if ((factor > 1 && method == kroInterSuper) || (factor < 1e-4 && method & kroInterAntialias)) continue;
                // Tiny factors would round to no pixels at all, and an empty region is an error.
                const int width = std::max<int>(std::lround(40 * factor), 1);
                const int height = std::max<int>(std::lround(30 * factor), 1);
                // At 1e-4 the picture is only 0.004 pixels wide. Unshifted it would miss the
                // centre of pixel 0 and nothing would be written; from 0.5 to 0.504 it touches the
                // centre.
                const double shift = factor < 0.1 ? 0.5 : 0;
                Guarded<uint8_t> dst(width * height * 3);
                const Call call = {3, {40, 30}, all, {0, 0, width, height}, factor, factor, shift, shift, method};
                // Exception flags stay set until they are cleared, so one left from earlier work
                // would be blamed on this call.
                std::feclearexcept(FE_INVALID);
                ASSERT_EQ(resize(call, src, dst.data()), kroStatusOk);
                EXPECT_FALSE(std::fetestexcept(FE_INVALID)) << method << " by " << factor << ": some programs trap it";
                EXPECT_EQ(std::count(dst.data(), dst.data() + dst.size(), 255), dst.size())
                    << method << " by " << factor;
            }
    });
}

// Besides the single statuses this fixes which one wins if several arguments are wrong, and the
// exact buffer sizes.
TEST(Resize, ChecksArguments) {
    const double inf = std::numeric_limits<double>::infinity(), nan = std::nan("");
    const ImageSize size = {100, 100};
    const ImageRect all = {0, 0, 100, 100};
    // Entries with two faults show the order of the checks. An empty size beats factor 0 and
    // method 3, and a factor of -1 beats method 3, but method 3 beats a factor that is not a
    // number. So signs are tested before the method, and finite values after it. Of the two
    // entries with large positions or small regions, {3, 0, 5, 5} at 1e9 starts at column 3e9, and
    // one pixel at 0.9 covers no destination pixel in full.
    const struct {
        KroStatus status;
        Call call;
    } cases[] = {
        {kroStatusOk, {1, size, all, all, 1, 1, 0, 0, 1}},
        {kroStatusBadSize, {1, {100, 0}, all, all, 0, 0, 0, 0, 3}},
        {kroStatusBadSize, {1, size, {-1, 0, 5, 5}, all, 1, 1, 0, 0, 1}},
        {kroStatusBadSize, {1, size, all, {0, -1, 5, 5}, 1, 1, 0, 0, 1}},
        {kroStatusBadSize, {1, size, all, {0, 0, 5, 0}, 1, 1, 0, 0, 1}},
        {kroStatusBadResizeFactor, {1, size, all, all, 1, -1, 0, 0, 3}},
        {kroStatusBadInterpolation, {1, size, all, all, nan, 1, 0, 0, 3}},
        {kroStatusBadInterpolation, {1, size, all, all, 1, 1, 0, 0, kroInterAntialias}},
        {kroStatusBadInterpolation, {1, size, all, all, 1, 1, 0, 0, 2 | kroInterAntialias | kroInterSmoothEdge}},
        {kroStatusBadResizeFactor, {1, size, all, all, nan, 1, 0, 0, 1}},
        {kroStatusBadResizeFactor, {1, size, all, all, 1, inf, 0, 0, 1}},
        {kroStatusBadResizeFactor, {1, size, all, all, 1, 1, -inf, 0, 1}},
        {kroStatusBadResizeFactor, {1, size, all, all, 1e-310, 1, 0, 0, 1}},
        {kroStatusBadResizeFactor, {1, size, all, all, 1e-17, 1e-17, 0.5, 0.5, 8}},
        {kroStatusBadResizeFactor, {1, size, all, all, 1e-9, 1e-9, 0.5, 0.5, 2 | kroInterAntialias}},
        {kroStatusBadResizeFactor, {1, size, all, all, 1.0000001, 0.5, 0, 0, 8}},
        {kroStatusNoRoiIntersection, {1, size, {100, 0, 5, 5}, all, 1, 1, 0, 0, 1}},
        {kroStatusNoOperation, {1, size, all, all, 1, 1, 200, 0, 1}},
        {kroStatusNoOperation, {1, size, {3, 0, 5, 5}, all, 1e9, 1, 0, 0, 1}},
        {kroStatusNoOperation, {1, size, {0, 0, 1, 1}, all, 0.9, 0.9, 0, 0, 1 | kroInterSmoothEdge}},
        {kroStatusAntialiasIgnored, {1, size, all, all, 1, 1, 0, 0, 1 | kroInterAntialias}},
        {kroStatusAntialiasIgnored, {1, size, all, all, 1, 1, 0, 0, 8 | kroInterAntialias}},
        {kroStatusNoMemory, {1, {1 << 30, 1}, {0, 0, 1 << 30, 1}, {0, 0, 1, 1}, 0x1p-30, 1, 0, 0, 8}},
    };
    forEachVariant([&](int variant) {
        // The source holds only 100 x 100 bytes. The request for a row of 1 << 30 pixels therefore
        // has to be turned down before its pixels are read.
        std::vector<uint8_t> src(100 * 100), dst(src.size()), buffer(1 << 20);
        for (const auto &c : cases) {
            const Call &a = c.call;
            EXPECT_EQ(kroiResizeSqrPixel_8u_C1R(src.data(), a.size, 100, a.from, dst.data(), 100, a.to, a.xFactor,
                                                a.yFactor, a.xShift, a.yShift, a.interpolation, buffer.data()),
                      c.status)
                << "case " << &c - cases;
        }
        // The sizes are empty too, so this also shows that pointers are checked before sizes. Only
        // the work buffer is null.
        EXPECT_EQ(kroiResizeSqrPixel_8u_C1R(src.data(), {0, 0}, 0, all, dst.data(), 0, all, 1, 1, 0, 0, 1, nullptr),
                  kroStatusNullPointer);

        const struct {
            int size;  // of q0 to q4
            ImageRect from, to;
            int channels, interpolation;
        } sizes[] = {
            {720, all, {0, 0, 100, 50}, 1, 1},   {1168, all, {0, 0, 1, 1}, 1, 2 | kroInterSmoothEdge},
            {12496, all, {0, 0, 100, 50}, 3, 7}, {18768, all, {0, 0, 100, 50}, 4, 16},
            {784, {0, 0, 17, 9}, all, 3, 8},     {53456, {0, 0, 200, 50}, all, 1, 4 | kroInterAntialias},
        };
        int32_t bytes;
        for (const auto &s : sizes) {
            EXPECT_EQ(kroiResizeGetBufSize(s.from, s.to, s.channels, s.interpolation, &bytes), kroStatusOk);
            // From variant 5 on, each reported size is 16 bytes larger. Callers depend on these
            // numbers, so a change in the layout of the buffer shows up here.
            EXPECT_EQ(bytes, s.size + (variant < 5 ? 0 : 16));
        }
        // The buffer for this can't be expressed in 32 bits. It has to be reported as an error
        // instead of a wrapped, small size.
        const ImageRect huge = {0, 0, INT32_MAX, INT32_MAX};
        EXPECT_EQ(kroiResizeGetBufSize(huge, huge, 4, 2 | kroInterAntialias, &bytes), kroStatusBadSize);
        // `bytes` still held the last size from the loop, so the failing call must have set it to
        // 0.
        EXPECT_EQ(bytes, 0);
        // A warning, not a failure: the size is delivered all the same.
        EXPECT_EQ(kroiResizeGetBufSize(all, all, 1, 1 | kroInterAntialias, &bytes), kroStatusAntialiasIgnored);
        EXPECT_EQ(bytes, 912 + (variant < 5 ? 0 : 16));
        // Method 3 is wrong as well, which shows that the channel count is checked first.
        EXPECT_EQ(kroiResizeGetBufSize(all, all, 2, 3, &bytes), kroStatusBadChannelCount);
        EXPECT_EQ(kroiResizeGetBufSize(all, {0, 0, 0, 1}, 1, 2, &bytes), kroStatusBadSize);
        EXPECT_EQ(kroiResizeGetBufSize(all, all, 1, 3, &bytes), kroStatusBadInterpolation);
    });
}

// Requests at the ends of what can be asked for; guards and sanitizers look on.
TEST(Resize, StaysInside) {
    const int limit = INT32_MAX;
    // The nearest case at 1.312 ends at 8 * 1.312 = 10.496. The centre of column 10 is 10.5, so
    // that column isn't written and stays 0. With a region of {5, 0, limit, limit}, x + width
    // exceeds 32 bits, and only source columns 5 to 7 are really there.
    const struct {
        Call call;
        std::vector<uint8_t> expected;  // of the first row, from the first pixel of the region on
    } cases[] = {
        // A position that rounds to the end of the row.
        {{1, {3, 1}, {0, 0, 3, 1}, {0, 0, 1, 1}, 1e-9, 1, 0.49999999695, 0, kroInterNearest}, {40}},
        // Less than half a column at the end.
        {{1, {8, 1}, {0, 0, 8, 1}, {0, 0, 11, 1}, 1.312, 1, 0, 0, kroInterNearest},
         {0, 20, 20, 40, 60, 80, 80, 100, 120, 140, 0}},
        // Regions as wide as can be said.
        {{1, {8, 1}, {5, 0, limit, limit}, {0, 0, 8, 1}, 1, 1, 0, 0, kroInterNearest}, {0, 0, 0, 0, 0, 100, 120, 140}},
        // Boxes that begin on a negative whole position, or a rounding error below a whole one.
        {{1, {8, 1}, {0, 0, 8, 1}, {0, 0, 5, 1}, 0.5, 1, 0.5, 0, kroInterSuper}, {0, 30, 70, 110, 140}},
        {{1, {8, 1}, {0, 0, 8, 1}, {0, 0, 3, 1}, 0.5, 1, -1.49999999, 0, kroInterSuper}, {70, 110, 140}},
        {{1, {8, 1}, {3, 0, 5, 1}, {0, 0, 3, 1}, 0.7, 1, -3 * 0.7, 0, kroInterSuper}, {66, 92, 122}},
        // Edges a rounding error wide: columns beyond the region stay untouched.
        {{1, {100, 1}, {0, 0, 100, 1}, {0, 0, 100, 1}, 1, 1, -1.000071054273576e-10, 0, 1 | kroInterSmoothEdge},
         {0, 20}},
        {{1, {100, 1}, {0, 0, 100, 1}, {0, 0, 100, 1}, 1, 1, -1.000071054273576e-10, 0, 1 | kroInterCoverageEdge},
         {0, 20}},
    };
    forEachVariant([&](int) {
        for (const auto &c : cases) {
            std::vector<uint8_t> src(c.call.size.width * c.call.size.height);
            // Source pixel i holds 20 * i, so the expected rows can be worked out by hand. For
            // kroInterSuper by 0.5 with a shift of 0.5, pixel 1 covers source columns 1 and 2: (20
            // + 40) / 2 = 30. Values wrap from pixel 13 on.
            for (size_t i = 0; i < src.size(); i++) src[i] = static_cast<uint8_t>(20 * i);
            Guarded<uint8_t> dst(c.call.to.width * c.call.to.height);
            ASSERT_EQ(resize(c.call, src, dst.data()), kroStatusOk);
            EXPECT_EQ(std::vector<uint8_t>(dst.data(), dst.data() + c.expected.size()), c.expected)
                << "case " << &c - cases;
        }
        // A region that is much smaller than its image: antialiasing filters only the rows that it needs.
        const std::vector<uint8_t> src(200 * 1000, 255);
        Guarded<uint8_t> dst(200 * 10);
        // The shift of -500 brings source rows 500 to 509 to rows 0 to 9 of the destination.
        const Call call = {1, {200, 1000}, {0, 500, 200, 10}, {0, 0, 200, 10}, 1, 1, 0, -500, 2 | kroInterAntialias};
        ASSERT_EQ(resize(call, src, dst.data()), kroStatusOk);
        EXPECT_EQ(std::count(dst.data(), dst.data() + dst.size(), 255), dst.size());

        // "All that is right of 5" in the destination: no buffer size can be reported for that.
        for (const int method : {kroInterNearest, kroInterCubic}) {
            uint8_t row[8] = {};
            // One byte only, as there is no size to go by: the call has to do without it.
            Guarded<uint8_t> buffer(1);
            // Called directly because resize() would add 5 to INT32_MAX for its step and insist on
            // a buffer size. At factor 1 the source ends at column 8, so just columns 5 to 7 of
            // `row` may be written.
            EXPECT_EQ(kroiResizeSqrPixel_8u_C1R(src.data(), {8, 8}, 8, {0, 0, 8, 1}, row, 8, {5, 0, limit, 1}, 1, 1, 0,
                                                0, method, buffer.data()),
                      kroStatusOk);
            EXPECT_EQ(std::vector<uint8_t>(row, row + 8), (std::vector<uint8_t>{0, 0, 0, 0, 0, 255, 255, 255}));
        }

        // Anything that comes to mind.
        const auto extreme = [] { return std::ldexp(randomBetween(-1.0, 1.0), randomBetween(-40, 40)); };
        // When the draw is 0, the value lies within 9 of INT32_MAX, so that the sum of a corner
        // and a length can pass 32 bits.
        const auto side = [] { return randomBetween(0, 3) ? randomBetween(0, 9) : INT32_MAX - randomBetween(0, 9); };
        // Statuses and pixels are not looked at, as any outcome is allowed here; the point is that
        // nothing outside the buffers is touched.
        for (int i = 0; i < 3000; i++) {
            const int methods[] = {1, 2, 4, 8, 16}, flags[] = {0, kroInterSmoothEdge, kroInterCoverageEdge};
            const Call any = {1,
                              {9, 9},
                              {side(), side(), side(), side()},
                              {randomBetween(0, 5), randomBetween(0, 5), randomBetween(1, 9), randomBetween(1, 9)},
                              extreme(),
                              extreme(),
                              extreme(),
                              extreme(),
                              methods[randomBetween(0, 4)] | flags[randomBetween(0, 2)]};
            uint8_t buffer[100000];
            // Exactly as large as the image, so a write past the region's last column in the last
            // row already leaves it.
            Guarded<uint8_t> out((any.to.x + any.to.width) * (any.to.y + any.to.height));
            kroiResizeSqrPixel_8u_C1R(src.data(), any.size, 9, any.from, out.data(), any.to.x + any.to.width, any.to,
                                      any.xFactor, any.yFactor, any.xShift, any.yShift, any.interpolation, buffer);
        }
    });
}

// On 32 bits the lengths of these rows wrap, to sizes that would come out small.
TEST(Resize, RowsTooLongForAnyMemory) {
    const struct {
        int method, width;
    } rows[] = {
        {kroInterLinear, 859100000}, {kroInterCubic, 1010600000}, {kroInterLinear | kroInterAntialias, 1227150000}};
    forEachVariant([&](int) {
        const std::vector<uint8_t> src(32 * 16 * 2);
        // Far too small for such rows on purpose: the calls have to give up before they write
        // anything.
        uint8_t dst[8], buffer[64];
        for (const auto &r : rows)
            EXPECT_EQ(kroiResizeSqrPixel_8u_C3R(src.data(), {8, 8}, 24, {0, 0, 8, 8}, dst, 0, {0, 0, r.width, 1}, 1e9,
                                                1, 0, 0, r.method, buffer),
                      kroStatusNoMemory)
                << "method " << r.method;
        for (int method : {kroInterLinear, kroInterCubic})
            EXPECT_EQ(kroiResizeYUV422_8u_C2R(src.data(), {32, 16}, 64, {0, 0, 32, 16}, dst, 0, {INT32_MAX - 3, 4},
                                              1 << 26, 1, method),
                      kroStatusNoMemory)
                << "4:2:2, method " << method;
        // Source images whose columns, or the pixels around them, can't be counted in 32 bits.
        const ImageRect one = {0, 0, 1, 1};
        // The row itself still fits, as 715827882 * 3 is 2147483646, one less than INT32_MAX. It
        // leaves no room to count further pixels beside it.
        EXPECT_EQ(kroiResizeSqrPixel_8u_C3R(src.data(), {INT32_MAX / 3, 1}, 0, one, dst, 0, one, 1, 1, 0, 0,
                                            kroInterNearest, buffer),
                  kroStatusBadSize);
        for (const ImageSize size : {ImageSize{INT32_MAX - 1, 1}, ImageSize{1, INT32_MAX - 1}})
            EXPECT_EQ(kroiResizeSqrPixel_8u_C1R(src.data(), size, 0, one, dst, 0, one, 1, 1, 0, 0,
                                                kroInterLinear | kroInterAntialias, buffer),
                      kroStatusBadSize);
    });
}

// Resizes a picture twice, once stored from the top and once turned over with negative steps, and
// expects the same result after turning it back.
TEST(Resize, BottomUpImages) {
    // Works on a copy and swaps rows from both ends. With an odd number of rows the middle one
    // stays where it is.
    const auto turned = [](std::vector<uint8_t> image, int rows) {
        const size_t step = image.size() / rows;
        for (int y = 0; y < rows / 2; y++)
            std::swap_ranges(&image[y * step], &image[(y + 1) * step], &image[(rows - 1 - y) * step]);
        return image;
    };
    const ImageSize size = {80, 20};
    const ImageRect all = {0, 0, 80, 20};
    forEachVariant([&](int) {
        for (const int channels : {1, 3, 4})
            for (const double factor : {0.5, 2.0})
                for (const int method : {1, 2, 4, 8, 16, 2 | kroInterAntialias}) {
                    if (factor > 1 && method == kroInterSuper) continue;
                    const int width = static_cast<int>(80 * factor), height = static_cast<int>(20 * factor);
                    const ImageRect to = {0, 0, width, height};
                    const Call call = {channels, size, all, to, factor, factor, 0, 0, method};
                    const std::vector<uint8_t> src = noise(80 * 20 * channels);
                    std::vector<uint8_t> dst(width * height * channels), bottomUp(dst.size());
                    ASSERT_EQ(resize(call, src, dst.data()), kroStatusOk);
                    ASSERT_EQ(resize(call, turned(src, 20), bottomUp.data(), true), kroStatusOk);
                    ASSERT_EQ(turned(bottomUp, height), dst) << channels << " channels, method " << method;
                }
    });
}

namespace {

// Source pixels (or pairs) and their weights in 4:2:2 images, where positions count from the region's corner.
std::vector<std::pair<int, double>> taps422(int method, int begin, int length, int size, int i, double factor,
                                            double box) {
    // Collects positions relative to the region and adds `begin` at the very end.
    std::vector<std::pair<int, double>> result;
    // The last pixel of the image, not of the region: except for boxes, taps may use pixels beyond
    // the region as long as the image has them.
    const int last = size - 1 - begin;
    // Here the first and last pixels of both images are matched, unlike the centres used
    // elsewhere. 8 pixels by 1.25 give 10, so the step is 7 / 9 and pixel 9 falls on 7. A scaled
    // length of 1 or less would divide by zero or turn the step negative, hence 0.
    const double step = length * factor > 1 ? (length - 1) / (length * factor - 1) : 0;
    if (method == kroInterNearest) {
        // Nearest keeps to pixel centres. 1e-7 lifts quotients that fell just short of a whole
        // number before they are cut.
        result.emplace_back(std::min<int>((i + 0.5) / factor + 1e-7, last), 1);
    } else if (method == kroInterLinear) {
        // Stops one before the last pixel so that p + 1 exists. On the last pixel t becomes 1 and
        // gives it the whole weight.
        const int p = std::min<int>(i * step + 1e-7, last - 1);
        // p may have been lifted by the 1e-7, which would leave t slightly negative.
        const double t = std::clamp(i * step - p, 0.0, 1.0);
        result = {{p, 1 - t}, {p + 1, t}};
    } else if (method == kroInterCubic) {
        // Keeps the taps from p - 1 to p + 2 inside the image. That takes at least 4 pixels; for
        // less, the lower bound would exceed the upper one, which std::clamp doesn't allow. The
        // caller turns to linear before that happens.
        const int p = std::clamp<int>(i * step + 1e-7, 1 - begin, last - 2);
        // As p is held back at the borders, t leaves the range 0 to 1. At the left border p = 1
        // and t = -1 give pixel 0 the weight 1 and the others 0; at the right border t can reach
        // 2.
        const double t = std::min(i * step - p, 2.0);
        result = {{p - 1, -t * (t - 1) * (t - 2) / 6},
                  {p, (t + 1) * (t - 1) * (t - 2) / 2},
                  {p + 1, -(t + 1) * t * (t - 2) / 2},
                  {p + 2, (t + 1) * t * (t - 1) / 6}};
    } else {
        // Each source pixel counts by the length it shares with the box. With a box of 2.5, result
        // 1 spans 2.5 to 5 and gets pixels 2, 3 and 4 with 0.2, 0.4 and 0.4. Rounding may let the
        // box reach past the region, where the last pixel is repeated.
        for (int p = static_cast<int>(i * box); p < (i + 1) * box; p++)
            result.emplace_back(std::min(p, length - 1),
                                (std::min(p + 1.0, (i + 1) * box) - std::max<double>(p, i * box)) / box);
    }
    for (auto &tap : result) tap.first += begin;
    return result;
}

}  // namespace

// Random 4:2:2 requests. The test works out for itself how the region is cut, how large the result
// is and which method is really used, and then checks each byte of the destination.
TEST(ResizeYuv422, FollowsTheDefinitions) {
    forEachVariant([](int) {
        for (int i = 0; i < 300; i++) {
            // Not const, because small images replace it by a simpler method further down, after
            // the call.
            int method = std::array{1, 2, 4, 8}[i % 4];
            const int most = i % 5 ? 12 : 100;
            const bool wide = i % 21 == 0;  // rows that are made in several pieces
            // Changes every 12 requests, so that both directions meet each method with and without
            // a region of its own.
            const bool bottomUp = i / 12 % 2;
            // Widths are even because two neighbouring pixels share their colour values.
            const ImageSize size = {2 * randomBetween(1, most) + wide * 4200, randomBetween(1, wide ? 9 : most)};
            ImageRect from = {0, 0, size.width, size.height};
            // Regions may begin up to 4 columns or 2 rows before the image and end beyond it. They
            // are at least 6 wide and 3 high, so some of the image is left in any case.
            if (i % 3)
                from = {2 * randomBetween(-2, size.width / 2 - 1), randomBetween(-2, size.height - 1),
                        2 * randomBetween(3, most + 3), randomBetween(3, most + 3)};
            const auto factor = [&] {
                const double ratios[] = {1. / randomBetween(1, 9), randomBetween(0.1, 1.0), randomBetween(1.0, 4.0)};
                return ratios[randomBetween(0, method == kroInterSuper ? 1 : 2)];
            };
            const double xFactor = factor(), yFactor = randomBetween(0, 1) ? xFactor : factor();
            // The room is drawn independently of the scaled size, so it cuts some results off and
            // is too large for others. An odd width is allowed; its last column isn't used.
            const ImageSize room = {randomBetween(2, 200) + wide * 2200, randomBetween(1, wide ? 9 : 100)};
            const std::vector<uint8_t> src = noise(size.width * 2 * size.height);
            Guarded<uint8_t> dst(room.width / 2 * 4 * room.height, i % 5);
            std::memset(dst.data(), 77, dst.size());
            const int srcStep = size.width * 2, step = room.width / 2 * 4, sign = bottomUp ? -1 : 1;
            // Rows are addressed from the top of the picture whichever way they are stored, so the
            // comparison below needs no cases for bottom-up images.
            const auto srcRow = [&](int y) { return src.data() + (bottomUp ? size.height - 1 - y : y) * srcStep; };
            const auto dstRow = [&](int y) { return dst.data() + (bottomUp ? room.height - 1 - y : y) * step; };
            const KroStatus status = kroiResizeYUV422_8u_C2R(srcRow(0), size, sign * srcStep, from, dstRow(0),
                                                             sign * step, room, xFactor, yFactor, method);

            const int right = std::min(from.x + from.width, size.width),
                      bottom = std::min(from.y + from.height, size.height);
            const int left = std::max(from.x, 0), top = std::max(from.y, 0), width = right - left,
                      height = bottom - top;
            // After scaling, less than 1.5 columns or half a row is too little. 2 columns by 0.74
            // make 1.48 and are refused.
            if (width * xFactor + 1e-7 < 1.5 || height * yFactor + 1e-7 < 0.5) {
                ASSERT_EQ(status, kroStatusScaledRoiTooSmall);
                continue;
            }
            ASSERT_EQ(status, kroStatusOk);
            // A result that was accepted gets at least 2 columns and is then cut down to whole
            // pairs: 1.6 becomes 2, and 7.9 becomes 6.
            const int columns = std::min<int>(std::max(width * xFactor + 1e-7, 2.0), room.width) / 2 * 2;
            const int rows = std::min<int>(std::max(height * yFactor + 1e-7, 1.0), room.height);
            // A width of 8 is just the 4 pairs that cubic needs for colour. The order matters,
            // since cubic may have to fall through linear to nearest: an image 2 pixels wide ends
            // up there.
            if (method == kroInterCubic && (size.width < 8 || size.height < 4)) method = kroInterLinear;
            if (method != kroInterSuper && (size.width < 4 || size.height < 2)) method = kroInterNearest;
            // If the width was raised to 2 columns, the boxes have to share the region between
            // them. 16 columns by 0.1 give 1.6, so two boxes of 8 are used instead of two of 10,
            // which would run past the end.
            const double boxWidth = width * xFactor + 1e-7 < 2 ? width / 2. : 1 / xFactor;
            // In the same way, a single row made from less than one averages the full height.
            const double boxHeight = height * yFactor + 1e-7 < 1 ? height : 1 / yFactor;
            SCOPED_TRACE(testing::Message() << "request " << i << ": method " << method << ", " << width << " x "
                                            << height << ", factors " << xFactor << ", " << yFactor);
            std::vector<std::vector<std::pair<int, double>>> pixels(columns), pairs(columns / 2);
            for (int x = 0; x < columns; x++)
                pixels[x] = taps422(method, left, width, size.width, x, xFactor, boxWidth);
            // Colour is filtered over pairs, with half of each length but the same factor. A box
            // of so many pixels spans as many pairs for a result pair, so boxWidth serves both.
            for (int x = 0; x < columns / 2; x++)
                pairs[x] = taps422(method, left / 2, width / 2, size.width / 2, x, xFactor, boxWidth);
            for (int y = 0; y < room.height; y++) {
                // Blends whole source rows byte by byte, which suits brightness and colour alike,
                // as the weights along y are the same for both.
                std::vector<double> row(size.width * 2);
                if (y < rows)
                    for (const auto &[line, weight] : taps422(method, top, height, size.height, y, yFactor, boxHeight))
                        for (size_t k = 0; k < row.size(); k++) row[k] += weight * srcRow(line)[k];
                // Even bytes are brightness, one for each pixel; odd ones are colour, one of each
                // kind per pair. Byte 7 belongs to pair 1 and is read at offset 3 of the source
                // pairs.
                for (int k = 0; k < step; k++) {
                    // Bytes right of or below the result have to keep their 77, even when there is
                    // room for them.
                    const bool written = k < 2 * columns && y < rows;
                    double value = written ? 0 : 77;
                    if (written && k % 2)
                        for (const auto &[pair, weight] : pairs[k / 4]) value += weight * row[4 * pair + k % 4];
                    else if (written)
                        for (const auto &[pixel, weight] : pixels[k / 2]) value += weight * row[2 * pixel];
                    // Linear gets more room for error than the other methods, as in check().
                    const double is = dstRow(y)[k], tolerance = method == kroInterLinear ? 0.54 : 0.501;
                    if (std::abs(is - std::clamp(value, 0.0, 255.0)) > tolerance)
                        FAIL() << is << " for " << value << " at byte " << k << ", row " << y;
                }
            }
        }
    });
}

TEST(ResizeYuv422, KnownRowsAndArguments) {
    // Used for the even rows; the odd ones hold the complement, so that a wrong row or a wrong
    // weight along y stands out.
    const uint8_t even[16] = {0, 10, 0, 20, 0, 200, 255, 100, 255, 30, 0, 250, 255, 90, 255, 160};
    const double inf = std::numeric_limits<double>::infinity();
    const struct {
        int method;
        std::vector<uint8_t> row;
    } known[] = {
        {1, {255, 245, 255, 235, 255, 55, 255, 155, 0, 225, 0, 5, 255, 225, 0, 5, 0, 165, 0, 95}},
        {2, {153, 151, 153, 149, 153, 123, 136, 137, 102, 130, 102, 118, 136, 144, 130, 108, 102, 135, 102, 121}},
        {4, {255, 255, 255, 249, 255, 35, 179, 202, 0, 132, 0, 62, 197, 255, 163, 0, 0, 170, 0, 91}},
    };
    // Here too some entries have two faults. An odd width or a region outside the image beats a
    // factor of 0, and a factor of 0 beats method 3. The last entry has a region whose right end
    // exceeds 32 bits and is cut to the image without complaint.
    const struct {
        KroStatus status;
        ImageSize size;
        ImageRect from;
        ImageSize room;
        double xFactor, yFactor;
        int method;
    } cases[] = {
        {kroStatusBadSize, {7, 4}, {0, 0, 8, 4}, {8, 4}, 0, 1, 1},
        {kroStatusBadSize, {8, 4}, {3, 0, 8, 4}, {8, 4}, 1, 1, 1},
        {kroStatusBadSize, {0, 4}, {0, 0, 8, 4}, {8, 4}, 1, 1, 1},
        {kroStatusBadSize, {1 << 30, 1}, {0, 0, 8, 1}, {8, 1}, 1, 1, 1},  // too long a row
        {kroStatusBadResizeFactor, {8, 4}, {0, 0, 8, 4}, {8, 4}, 0, 1, 1},
        {kroStatusBadSize, {8, 4}, {0, 0, 7, 4}, {8, 4}, 1, 1, 1},
        {kroStatusBadSize, {8, 4}, {0, 0, 8, 4}, {1, 4}, 1, 1, 1},
        {kroStatusBadSize, {8, 4}, {0, 0, 8, 4}, {8, 0}, 1, 1, 1},
        {kroStatusNoRoiIntersection, {8, 4}, {8, 0, 8, 4}, {8, 4}, 0, 1, 1},
        {kroStatusNoRoiIntersection, {8, 4}, {0, 4, 8, 4}, {8, 4}, 0, 1, 1},
        {kroStatusNoRoiIntersection, {8, 4}, {-8, 0, 8, 4}, {8, 4}, 0, 1, 1},
        {kroStatusBadResizeFactor, {8, 4}, {0, 0, 8, 4}, {8, 4}, 1, 0, 3},
        {kroStatusBadResizeFactor, {8, 4}, {0, 0, 8, 4}, {8, 4}, inf, 1, 1},
        {kroStatusBadResizeFactor, {8, 4}, {0, 0, 8, 4}, {8, 4}, std::nan(""), 1, 1},
        {kroStatusBadInterpolation, {8, 4}, {0, 0, 8, 4}, {8, 4}, 1, 1, 8 | kroInterAntialias},
        {kroStatusScaledRoiTooSmall, {8, 4}, {0, 0, 2, 4}, {8, 4}, 0.74, 1, 1},
        {kroStatusBadResizeFactor, {8, 4}, {0, 0, 8, 4}, {8, 4}, 1.0000001, 1, 8},
        {kroStatusBadResizeFactor, {8, 4}, {0, 0, 8, 4}, {8, 4}, 1, 1.0000001, 8},
        {kroStatusOk, {8, 4}, {2, 0, INT32_MAX - 1, INT32_MAX}, {8, 4}, 1e9, 1e9, 2},
    };
    forEachVariant([&](int) {
        std::vector<uint8_t> src(64);
        for (int i = 0; i < 64; i++) src[i] = i / 16 % 2 ? 255 - even[i % 16] : even[i % 16];
        for (const auto &k : known) {
            // 8 x 4 pixels by 1.25 and 1.5 make 10 x 6, with 2 bytes to a pixel.
            uint8_t dst[6 * 20];
            ASSERT_EQ(
                kroiResizeYUV422_8u_C2R(src.data(), {8, 4}, 16, {0, 0, 8, 4}, dst, 20, {10, 6}, 1.25, 1.5, k.method),
                kroStatusOk);
            // Row 1 of the result. For nearest it comes from source row (1 + 0.5) / 1.5 = 1, an
            // odd one, which is why it begins with 255 - 0 and 255 - 10.
            EXPECT_EQ(std::vector<uint8_t>(dst + 20, dst + 40), k.row);
        }
        uint8_t dst[64];
        for (const auto &c : cases)
            EXPECT_EQ(kroiResizeYUV422_8u_C2R(src.data(), c.size, 16, c.from, dst, 16, c.room, c.xFactor, c.yFactor,
                                              c.method),
                      c.status)
                << "case " << &c - cases;
        // Everything else is wrong as well, so the check of the pointers has to come first.
        EXPECT_EQ(kroiResizeYUV422_8u_C2R(nullptr, {0, 0}, 0, {0, 0, 0, 0}, dst, 0, {0, 0}, 0, 0, 0),
                  kroStatusNullPointer);
    });
}

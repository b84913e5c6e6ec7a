/*
 * Checks the halving and doubling of JPEG chroma planes against formulas evaluated sample by
 * sample, in each variant and for every width from 1 up to a limit. Sources are random, and start
 * addresses and steps vary with the width. The plane functions read real neighbours around the
 * area they are given, while the row functions repeat their end samples, so the two kinds have
 * separate expectations. The rounding constants are part of what is tested, as they differ between
 * the functions and partly alternate from column to column.
 */
#include <algorithm>

#include "testing.h"

namespace {

// Going through all widths up to here brings up every remainder that blocks of 8, 16 or 32 samples
// can leave.
constexpr int kLongest = 80;

TEST(JpegChromaSampling, Down) {
    forEachVariant([](int) {
        for (int width = 1; width <= kLongest; width++) {
            // The odd step gives successive rows different alignments. The buffer ends with the
            // last sample of the last row, without the padding byte.
            const int height = 3, step = 2 * width + 1;
            Guarded<uint8_t> src(step * 2 * height - 1, width % 4);
            src.fillRandom(0, 255);
            const ImageSize whole{2 * width, 2 * height}, half{width, height};
            const auto sum = [&](int y, int x) { return src[y * step + 2 * x] + src[y * step + 2 * x + 1]; };

            Guarded<uint8_t> h2v1(width * height), h2v2(width * height, 1), row1(width, 2), row2(width, 3);
            ASSERT_EQ(kroiSampleDownH2V1_JPEG_8u_C1R(src.data(), step, whole, h2v1.data(), width, half), kroStatusOk);
            ASSERT_EQ(kroiSampleDownH2V2_JPEG_8u_C1R(src.data(), step, whole, h2v2.data(), width, half), kroStatusOk);
            // An odd last sample is left out.
            ASSERT_EQ(kroiSampleDownRowH2V1_Box_JPEG_8u_C1(src.data(), 2 * width + 1, row1.data()), kroStatusOddLength);
            ASSERT_EQ(kroiSampleDownRowH2V2_Box_JPEG_8u_C1(src.data(), src.data() + step, 2 * width + 1, row2.data()),
                      kroStatusOk);
            for (int x = 0; x < width; x++) {
                for (int y = 0; y < height; y++) {
                    // The plane forms round every fraction up: 1 and 2 give (3 + 1) >> 1 = 2, and
                    // four samples with the sum 5 give (5 + 3) >> 2 = 2.
                    ASSERT_EQ(h2v1[y * width + x], (sum(y, x) + 1) >> 1);
                    ASSERT_EQ(h2v2[y * width + x], (sum(2 * y, x) + sum(2 * y + 1, x) + 3) >> 2);
                }
                // The row forms alternate, so that the errors even out: 1 and 2 give 1 in even
                // columns and 2 in odd ones.
                ASSERT_EQ(row1[x], (sum(0, x) + x % 2) >> 1);
                ASSERT_EQ(row2[x], (sum(0, x) + sum(1, x) + 1 + x % 2) >> 2);
            }
        }
    });
}

TEST(JpegChromaSampling, Up) {
    forEachVariant([](int) {
        for (int width = 1; width <= 2 * kLongest; width++) {
            const int height = 5, n = (width + 1) / 2, step = n + 2;
            // One sample more on each side, but none after an odd width.
            Guarded<uint8_t> src(step * 5 - width % 2, width % 4);
            src.fillRandom(0, 255);
            // Skips the row above and the sample to the left, which the formulas below reach with
            // -step and -1.
            uint8_t *const start = src.data() + step + 1;
            Guarded<uint8_t> h2v1(width * 3), h2v2(width * height, 1);
            ASSERT_EQ(kroiSampleUpH2V1_JPEG_8u_C1R(start, step, {n, 3}, h2v1.data(), width, {width, 3}), kroStatusOk);
            ASSERT_EQ(kroiSampleUpH2V2_JPEG_8u_C1R(start, step, {n, 3}, h2v2.data(), width, {width, height}),
                      kroStatusOk);
            for (int y = 0; y < height; y++)
                for (int x = 0; x < width; x++) {
                    // `near` is the source row that the pixel lies in. `far` is the row above for
                    // the upper pixel of a pair and the row below for the lower one.
                    const uint8_t *s = start + y * step + x / 2, *near = start + y / 2 * step + x / 2,
                                  *far = near + (y % 2 ? step : -step);
                    const int side = x % 2 ? 1 : -1;
                    // With 10 and 12 the sum is 42, so the left pixel becomes 43 >> 2 = 10 and the
                    // right one 44 >> 2 = 11.
                    if (y < 3) ASSERT_EQ(h2v1[y * width + x], (3 * s[0] + s[side] + 1 + x % 2) >> 2);
                    // The weights are 9, 3, 3 and 1 sixteenths. A sum of 168, or 10.5, gives 176
                    // >> 4 = 11 on the left and 175 >> 4 = 10 on the right.
                    ASSERT_EQ(h2v2[y * width + x],
                              (3 * (3 * near[0] + far[0]) + 3 * near[side] + far[side] + 8 - x % 2) >> 4);
                }
        }
    });
}

// The row forms repeat the first and the last sample.
TEST(JpegChromaSampling, UpRows) {
    forEachVariant([](int) {
        for (int n = 1; n <= kLongest; n++) {
            Guarded<uint8_t> near(n, n % 4), far(n, 1), h2v1(2 * n), h2v2(2 * n, 3);
            near.fillRandom(0, 255), far.fillRandom(0, 255);
            ASSERT_EQ(kroiSampleUpRowH2V1_Triangle_JPEG_8u_C1(near.data(), n, h2v1.data()), kroStatusOk);
            ASSERT_EQ(kroiSampleUpRowH2V2_Triangle_JPEG_8u_C1(near.data(), far.data(), n, h2v2.data()), kroStatusOk);
            for (int x = 0; x < 2 * n; x++) {
                // At both ends the neighbour is the sample itself, so the outermost results of
                // h2v1 equal near[0] and near[n - 1].
                const int i = x / 2, side = std::clamp(x % 2 ? i + 1 : i - 1, 0, n - 1);
                ASSERT_EQ(h2v1[x], (3 * near[i] + near[side] + 1 + x % 2) >> 2);
                ASSERT_EQ(h2v2[x], (3 * (3 * near[i] + far[i]) + 3 * near[side] + far[side] + 8 - x % 2) >> 4);
            }
        }
    });
}

TEST(JpegChromaSampling, ChecksArguments) {
    forEachVariant([](int) {
        uint8_t p[16] = {}, d[16] = {};
        const ImageSize one{1, 1}, none{1, 0};
        for (const auto function : {kroiSampleDownH2V1_JPEG_8u_C1R, kroiSampleDownH2V2_JPEG_8u_C1R,
                                    kroiSampleUpH2V1_JPEG_8u_C1R, kroiSampleUpH2V2_JPEG_8u_C1R}) {
            // Each call repairs one argument of the one before, which fixes the order of the
            // checks: address, step and size of the source, then the same for the destination.
            EXPECT_EQ(function(nullptr, 0, none, nullptr, 0, none), kroStatusNullPointer);
            EXPECT_EQ(function(p, 0, none, nullptr, 0, none), kroStatusBadStep);
            EXPECT_EQ(function(p, 4, none, nullptr, 0, none), kroStatusBadSize);
            EXPECT_EQ(function(p, 4, one, nullptr, 0, none), kroStatusNullPointer);
            EXPECT_EQ(function(p, 4, one, d, 0, none), kroStatusBadStep);
            EXPECT_EQ(function(p, 4, one, d, 4, none), kroStatusBadSize);
            // With a step of 4, p + 5 has a row above it and a sample to its left inside the
            // array, as the upsampling functions need.
            EXPECT_EQ(function(p + 5, 4, one, d, 4, one), kroStatusOk);
        }
        EXPECT_EQ(kroiSampleDownRowH2V1_Box_JPEG_8u_C1(p, 1, nullptr), kroStatusNullPointer);
        // One sample makes no pair and is refused here, whereas the H2V2 row form below accepts a
        // length of 1.
        EXPECT_EQ(kroiSampleDownRowH2V1_Box_JPEG_8u_C1(p, 1, d), kroStatusBadSize);
        EXPECT_EQ(kroiSampleDownRowH2V1_Box_JPEG_8u_C1(p, 2, d), kroStatusOk);
        EXPECT_EQ(kroiSampleDownRowH2V2_Box_JPEG_8u_C1(p, p, 0, d), kroStatusBadSize);
        EXPECT_EQ(kroiSampleDownRowH2V2_Box_JPEG_8u_C1(p, p, 1, d), kroStatusOk);
        EXPECT_EQ(kroiSampleUpRowH2V1_Triangle_JPEG_8u_C1(p, 0, d), kroStatusBadSize);
        EXPECT_EQ(kroiSampleUpRowH2V2_Triangle_JPEG_8u_C1(p, nullptr, 1, d), kroStatusNullPointer);
    });
}

}  // namespace

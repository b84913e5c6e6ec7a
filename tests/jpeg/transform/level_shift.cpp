/*
 * Checks that subtracting 128 from bytes and adding it back to the 16-bit result gives the source
 * again, at widths from 1 to 70 and with rows at uneven addresses. A second test pins how the way
 * back clamps and in what order it tests its arguments.
 */
#include <algorithm>

#include "testing.h"

TEST(LevelShift, EverySizeAndAddress) {
    forEachVariant([](int) {
        for (int width = 1; width <= 70; width++) {
            // The odd dstStep puts the second row at an odd distance from the first, so the
            // samples are read back with memcpy below. At width 7 the steps are 10 and 19 bytes.
            const int offset = width % 4, srcStep = width + width / 2 % 4, dstStep = 2 * width + 5, height = 3;
            Guarded<uint8_t> src(srcStep * (height - 1) + width, offset), back(src.size(), offset + 1);
            src.fillRandom(0, 255);
            Guarded<uint8_t> shifted(dstStep * (height - 1) + 2 * width, offset);
            auto *samples = reinterpret_cast<int16_t *>(shifted.data());
            ASSERT_EQ(kroiSub128_JPEG_8u16s_C1R(src.data(), srcStep, samples, dstStep, {width, height}), kroStatusOk);
            ASSERT_EQ(kroiAdd128_JPEG_16s8u_C1R(samples, dstStep, back.data(), srcStep, {width, height}), kroStatusOk);
            for (int y = 0; y < height; y++)
                for (int x = 0; x < width; x++) {
                    int16_t v;
                    std::memcpy(&v, &shifted.data()[y * dstStep + 2 * x], 2);
                    ASSERT_EQ(v, src[y * srcStep + x] - 128);
                    ASSERT_EQ(back[y * srcStep + x], src[y * srcStep + x]);
                }
        }
    });
}

TEST(LevelShift, ClampsAndChecks) {
    forEachVariant([](int) {
        const int16_t src[] = {-32768, -129, -128, 127, 128, 32767};
        uint8_t dst[6];
        ASSERT_EQ(kroiAdd128_JPEG_16s8u_C1R(src, 12, dst, 6, {6, 1}), kroStatusOk);
        EXPECT_EQ(std::vector<int>(dst, dst + 6), (std::vector<int>{0, 0, 0, 255, 255, 255}));

        // Several arguments are bad at once and the first one tested wins: source pointer, source
        // step, destination pointer, destination step, then size.
        EXPECT_EQ(kroiAdd128_JPEG_16s8u_C1R(nullptr, 0, nullptr, 0, {0, 0}), kroStatusNullPointer);
        EXPECT_EQ(kroiAdd128_JPEG_16s8u_C1R(src, 0, nullptr, 0, {0, 0}), kroStatusBadStep);
        EXPECT_EQ(kroiAdd128_JPEG_16s8u_C1R(src, 12, nullptr, 0, {0, 0}), kroStatusNullPointer);
        EXPECT_EQ(kroiAdd128_JPEG_16s8u_C1R(src, 12, dst, 0, {0, 0}), kroStatusBadStep);
        EXPECT_EQ(kroiAdd128_JPEG_16s8u_C1R(src, 12, dst, 6, {0, 1}), kroStatusBadSize);
    });
}

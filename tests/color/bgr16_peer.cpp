// libyuv fills the low bits of its samples, which ours leave 0: that and the rounding make the difference.
#include <libyuv.h>

#include "testing.h"

namespace {

// 256 * 256 pixels hold every 16-bit value exactly once.
constexpr int kSide = 256;

// The chroma planes are twice as high as 4:2:0 needs. Their lower halves stay 0 in both images, so
// whole planes can be compared.
struct Image {
    std::vector<uint8_t> planes[3];
    uint8_t *rows[3];
    int steps[3] = {kSide, kSide / 2, kSide / 2};

    Image() {
        for (int i = 0; i < 3; i++) planes[i].resize(steps[i] * kSide), rows[i] = planes[i].data();
    }
};

}  // namespace

TEST(Bgr16Peer, SameColorsAsLibyuv) {
    forEachVariant([](int) {
        std::vector<uint16_t> all(kSide * kSide), ours(all.size()), theirs(all.size());
        for (size_t i = 0; i < all.size(); i++) all[i] = i;
        Image a, b;
        ASSERT_EQ(kroiBGR565ToYCbCr420_16u8u_C3P3R(all.data(), 2 * kSide, a.rows, a.steps, {kSide, kSide}), 0);
        libyuv::RGB565ToI420(reinterpret_cast<uint8_t *>(all.data()), 2 * kSide, b.rows[0], kSide, b.rows[1], kSide / 2,
                             b.rows[2], kSide / 2, kSide, kSide);
        for (int plane = 0; plane < 3; plane++)
            for (size_t i = 0; i < a.planes[plane].size(); i++)
                ASSERT_NEAR(a.planes[plane][i], b.planes[plane][i], 5) << plane << ", " << i;

        // Both decoders start from libyuv's planes, so differences from the first direction don't
        // add to those of the second.
        ASSERT_EQ(kroiYCbCr420ToBGR565_8u16u_P3C3R(b.rows, b.steps, ours.data(), 2 * kSide, {kSide, kSide}), 0);
        libyuv::I420ToRGB565(b.rows[0], kSide, b.rows[1], kSide / 2, b.rows[2], kSide / 2,
                             reinterpret_cast<uint8_t *>(theirs.data()), 2 * kSide, kSide, kSide);
        for (size_t i = 0; i < ours.size(); i++) {
            // Channels are compared one by one, since a difference of 1 in red is 2048 in the
            // whole pixel.
            ASSERT_NEAR(ours[i] >> 11, theirs[i] >> 11, 1) << i;
            ASSERT_NEAR(ours[i] >> 5 & 63, theirs[i] >> 5 & 63, 1) << i;
            ASSERT_NEAR(ours[i] & 31, theirs[i] & 31, 1) << i;
        }
    });
}

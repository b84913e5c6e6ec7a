/*
 * Applies the forward wavelet in place to random pictures, level by level, and compares each low
 * band with what OpenJPEG decodes from one encoded file when it leaves out that many levels. The
 * tile rectangle carries the band's position to the next level, because the parity of x and y
 * decides which samples are low.
 */
#include <cmath>

#include "openjpeg.h"
#include "testing.h"

// A picture that OpenJPEG encoded and decodes without its last levels is the low band of as many of ours.
TEST(WaveletsPeer, LowBandsAreOpenJpegs) {
    for (const bool irreversible : {false, true})
        for (int place = 0; place < 4; place++) {
            openjpeg::Picture picture = {5 * (place & 1), 3 * (place >> 1), 117 + place, 90 - place, {{}}};
            for (int i = 0; i < picture.width * picture.height; i++)
                picture.planes[0].push_back(randomBetween(-800, 800));
            constexpr int kLevels = 5;
            openjpeg::File file = openjpeg::encode(picture, 12, kLevels, irreversible);

            const int scale = irreversible ? 64 : 1;  // keeps fractions
            std::vector<int32_t> image(picture.planes[0]), buffer(picture.width + 8);
            for (int32_t &v : image) v *= scale;
            ImageRect tile = {picture.x, picture.y, picture.width, picture.height};
            for (int level = 1; level <= kLevels; level++) {
                ASSERT_EQ((irreversible ? kroiWTFwd_D97_JPEG2K_32s_C1IR : kroiWTFwd_B53_JPEG2K_32s_C1IR)(
                              image.data(), 4 * picture.width, &tile, reinterpret_cast<uint8_t *>(buffer.data())),
                          kroStatusOk);
                // The low band holds the even coordinates, so both ends are halved rounding up.
                // The far ends must be computed before x and y change: x 5 and width 118 give
                // right 62, x 3 and width 59.
                const int right = (tile.x + tile.width + 1) / 2, bottom = (tile.y + tile.height + 1) / 2;
                tile.x = (tile.x + 1) / 2, tile.y = (tile.y + 1) / 2;
                tile.width = right - tile.x, tile.height = bottom - tile.y;

                const openjpeg::Picture expected = openjpeg::decode(file, level);
                ASSERT_GE(expected.width, tile.width);
                ASSERT_GE(expected.height, tile.height);
                // The band lies packed in the top left corner but keeps the whole picture's row
                // length.
                for (int y = 0; y < tile.height; y++)
                    for (int x = 0; x < tile.width; x++)
                        ASSERT_NEAR(double(image[y * picture.width + x]) / scale,
                                    expected.planes[0][y * expected.width + x], irreversible ? 1.5 : 0)
                            << "level " << level << ", " << x << ", " << y;
            }
        }
}

// Pictures that libjxr encoded: our functions read every coefficient, write the same data again, and restore the
// samples.
#include "jpegxr_codestream.h"
#include "testing.h"

namespace {

using namespace jpegxr;

// Textures of some strength and direction; large ones make many macroblocks adapt.
Picture makePicture(COLORFORMAT format, int width, int quantiser, int trimmedFlexbits) {
    // Four rows of macroblocks: 64 / 16.
    Picture p{width, 64, format, quantiser, trimmedFlexbits, {}};
    const int across = randomBetween(0, 4), down = randomBetween(0, 4), noise = randomBetween(0, 20);
    for (int y = 0; y < p.height; y++)
        for (int x = 0; x < width; x++) {
            // The mask wraps v at 128, which puts hard edges into the smooth slope. Every channel
            // stays a byte: red reaches at most 128 + 63 + 5 = 196, green goes down to 65, blue up
            // to 255.
            const int v = (x * across + y * down + (x * y >> 4) % 20) & 127;
            const int rgb[] = {128 + v / 2 + randomBetween(0, noise) / 4, 128 - v / 2, 128 + (v * x >> 7) % 128};
            p.samples.insert(p.samples.end(), rgb, rgb + (format == Y_ONLY ? 1 : 3));
        }
    return p;
}

// Width 64 stands four times in the list to get four random pictures of 16 macroblocks, while 336
// gives 84 macroblocks in one picture.
TEST(JpegXrPeer, CoefficientsThereAndBack) {
    for (COLORFORMAT format : {Y_ONLY, YUV_420, YUV_422, YUV_444})
        for (int quantiser : {1, 30})
            for (int trimmedFlexbits : {0, 2})
                for (int width : {64, 64, 64, 64, 336}) {
                    SCOPED_TRACE(testing::Message() << "format " << format << ", quantiser " << quantiser);
                    const Picture picture = makePicture(format, width, quantiser, trimmedFlexbits);
                    const Reader reader(encode(picture), picture);
                    // Both sizes are rounded up to even before they are compared (+ binds tighter
                    // than &), so 7 and 8 bytes count as equal.
                    auto again = reader.encodedAgain();
                    // Ours ends with a 16-bit unit, the file may end with a byte.
                    ASSERT_EQ(again.size() + 1 & ~1, reader.original().size() + 1 & ~1);
                    // Drops the padding byte, if there is one, so that the rest has to match byte
                    // for byte.
                    again.resize(reader.original().size());
                    ASSERT_EQ(again, reader.original());
                }
}

TEST(JpegXrPeer, LosslessSamples) {
    forEachVariant([](int) {
        const Picture picture = makePicture(Y_ONLY, 128, 1, 0);
        const Reader reader(encode(picture), picture);
        for (size_t i = 0; i < reader.macroblocks.size(); i++) {
            // A copy, as the prediction below adds into the coefficients.
            Macroblock m = reader.macroblocks[i];
            int32_t means[16], samples[16][16];
            for (int k = 0; k < 16; k++) means[kLowPassPlaces[k]] = m.lowPass[0][k];
            // First stage: the 16 low-pass coefficients become the first coefficients of the 16
            // blocks. The step is in bytes, four int32_t a row.
            ASSERT_EQ(kroiPCTInv_JPEGXR_32s_C1IR(means, 16, {4, 4}), kroStatusOk);
            for (int y = 0; y < 4; y++)
                for (int x = 0; x < 4; x++) {
                    int32_t *block = m.highPass[0][blockNumber(x, y)];
                    // Blocks hold differences from their neighbour. Going left to right and top to
                    // bottom, the neighbour already has its full sum when it is added; the first
                    // column or row has no neighbour within the macroblock and stays as read.
                    if (m.highPassFrom == kLeft && x > 0)
                        for (int k : {1, 2, 7}) block[k] += m.highPass[0][blockNumber(x - 1, y)][k];
                    if (m.highPassFrom == kTop && y > 0)
                        for (int k : {4, 8, 13}) block[k] += m.highPass[0][blockNumber(x, y - 1)][k];
                    block[0] = means[4 * y + x];
                    // Coefficient 6 of the block at x = 1, y = 2 goes to samples[9][6].
                    for (int k = 0; k < 16; k++) samples[4 * y + k / 4][4 * x + k % 4] = block[k];
                }
            ASSERT_EQ(kroiPCTInv16x16_JPEGXR_32s_C1IR(samples[0], sizeof samples[0]), kroStatusOk);
            // With 8 columns, macroblock 9 starts at left = 16, top = 16.
            const size_t left = i % reader.columns * 16, top = i / reader.columns * 16;
            for (int y = 0; y < 16; y++)
                for (int x = 0; x < 16; x++)
                    ASSERT_EQ(samples[y][x] + 128, picture.samples[(top + y) * picture.width + left + x]);
        }
    });
}

}  // namespace

/*
 * Checks the conversions between interleaved pixels and the 8x8 blocks of 16-bit samples that make
 * up a JPEG MCU, in both directions and for one, two or four pixels per chroma sample.
 * testForward() and testInverse() run a function in each variant with several alignments and
 * steps, then compute each sample again with an integer rule. The results are not the same
 * everywhere: variant 0 has one rule, and the others may switch rules with the alignment of the
 * blocks. So each call names the rules it expects, and exact equality is required.
 */
#include "jpeg/color/mcu.h"

#include "reference.h"

ALL_VARIANTS_OF(YCbCr411ToBGR565McuKernel)

namespace {

// Converts to either pointer type: the functions that fill blocks take writable ones, those that
// read them take const ones.
struct Blocks {
    int16_t *p[4];

    operator int16_t * const *() const { return p; }
    operator const int16_t * const *() const { return p; }
};

// The blocks of one unit, each plane `misaligned[i]` bytes past a multiple of 64.
struct Unit {
    // Luma and black have a sample for each pixel, h * v blocks in all; chroma has one block each.
    Guarded<int16_t> y, cb, cr, k;

    Unit(int luma, const int *misaligned)
        : y(luma, misaligned[0]), cb(64, misaligned[1]), cr(64, misaligned[2]), k(luma, misaligned[3]) {}
    // The pointers lead into this unit and are valid only as long as it lives.
    Blocks blocks() { return {{y.data(), cb.data(), cr.data(), k.data()}}; }
};

// Aligned blocks, each one alone beside its place, and odd addresses.
constexpr int kMisaligned[][4] = {{0, 0, 0, 0}, {8, 0, 0, 0}, {0, 8, 0, 0}, {0, 0, 8, 0}, {0, 0, 0, 8}, {1, 3, 5, 7}};

// Whether the planes that a function looks at, given as bits, are aligned.
bool areAligned(const int *misaligned, int planes) {
    // Bit 0 stands for luma, 1 for Cb, 2 for Cr and 3 for black: 7 means the first three, 9 luma
    // and black, and 0 makes the answer true for any address. Offsets of 8 bytes and the odd ones
    // count as misaligned.
    for (int i = 0; i < 4; i++)
        if (planes >> i & 1 && misaligned[i] % 16) return false;
    return true;
}

// Blocks follow one another, h of them side by side. With h = 2, row 9 and x 10 lie in block 2 * 1
// + 1 = 3, at 192 + 8 + 2 = 202.
int lumaIndex(int h, int row, int x) { return 64 * (h * (row / 8) + x / 8) + 8 * (row % 8) + x % 8; }

// Steps below a row make rows overlap.
std::vector<int> stepsFor(int rowBytes) { return {1, rowBytes - 3, rowBytes, rowBytes + 5}; }

// planes: those that must be aligned for `rounded`.
template <class F, int h, int v, class Function>
void testForward(Function function, ForwardRule floor, ForwardRule rounded, int planes = 0) {
    forEachVariant([&](int variant) {
        for (const int *misaligned : kMisaligned)
            for (const int step : stepsFor(8 * h * F::kBytes)) {
                Guarded<uint8_t> pixels(step * (8 * v - 1) + 8 * h * F::kBytes, step % 3);
                pixels.fillRandom(0, 255);
                // Replaces the random bytes by zeros and ones, so that the smallest values are
                // covered too.
                if (step % 2) pixels.fillRandom(0, 1);
                const uint8_t *const src = pixels.data();
                Unit unit(64 * h * v, misaligned);
                Blocks blocks = unit.blocks();
                // A function for three planes that touches the fourth would fail here.
                if (!F::kInks) blocks.p[3] = nullptr;  // callers have no fourth one
                ASSERT_EQ(function(Planes{{pixels.data()}}, step, blocks), kroStatusOk);

                // Variant 0 keeps to `floor` at any address. The others use `rounded`, but only
                // while the planes named in `planes` are aligned.
                const ForwardRule &rule = variant && areAligned(misaligned, planes) ? rounded : floor;
                for (int i = 0; i < 64; i++) {
                    Pixel<int> sum{};
                    for (int j = 0; j < h * v; j++) {
                        // The pixels under chroma sample i: with h = v = 2 and i = 9 these are
                        // rows 2 and 3, columns 2 and 3.
                        const int row = i / 8 * v + j / h, x = i % 8 * h + j % h;
                        const Pixel<int> c = readPixel<F>(&src, row * step, x);
                        ASSERT_EQ(unit.y[lumaIndex(h, row, x)], rule.y(c.r, c.g, c.b) - 128);
                        if (F::kInks) ASSERT_EQ(unit.k[lumaIndex(h, row, x)], c.k - 128);
                        sum = sum + c;
                    }
                    // Chroma comes from the sum of the pixels, not from their rounded mean. The
                    // rule divides by their number together with its own scale, so it rounds once.
                    ASSERT_EQ(unit.cb[i], rule.cb(sum.r, sum.g, sum.b));
                    ASSERT_EQ(unit.cr[i], rule.cr(sum.r, sum.g, sum.b));
                }
            }
    });
}

// n is the binary logarithm of the pixels per chroma sample. The luma weights add up to 65536, so
// white keeps 255.
template <int n>
const ForwardRule kFloor = rule16<n, 0>(linear<16, 19595, 38470, 7471, 0>);
// 8192 is half of 2^14, and the shift by n scales it to a sum of 2^n pixels.
template <int n>
const ForwardRule kRounded = rule14<n, 8192 << n>();

template <class F, class Full, class Halved, class Quartered>
void testForwardShapes(Full full, Halved halved, Quartered quartered, int planes) {
    testForward<F, 1, 1>(full, kFloor<0>, kRounded<0>);
    testForward<F, 2, 1>(halved, kFloor<1>, kRounded<1>);
    // Just the form with four pixels per chroma sample depends on alignment; the other two leave
    // `planes` at 0.
    testForward<F, 2, 2>(quartered, kFloor<2>, kRounded<2>, planes);
}

TEST(JpegMcu, PixelsToBlocks) {
    testForwardShapes<Rgb>(kroiRGBToYCbCr444LS_MCU_8u16s_C3P3R, kroiRGBToYCbCr422LS_MCU_8u16s_C3P3R,
                           kroiRGBToYCbCr411LS_MCU_8u16s_C3P3R, 1);
    testForwardShapes<Bgr>(kroiBGRToYCbCr444LS_MCU_8u16s_C3P3R, kroiBGRToYCbCr422LS_MCU_8u16s_C3P3R,
                           kroiBGRToYCbCr411LS_MCU_8u16s_C3P3R, 1);
    testForwardShapes<Bgr555>(kroiBGR555ToYCbCr444LS_MCU_16u16s_C3P3R, kroiBGR555ToYCbCr422LS_MCU_16u16s_C3P3R,
                              kroiBGR555ToYCbCr411LS_MCU_16u16s_C3P3R, 0);
    testForwardShapes<Bgr565>(kroiBGR565ToYCbCr444LS_MCU_16u16s_C3P3R, kroiBGR565ToYCbCr422LS_MCU_16u16s_C3P3R,
                              kroiBGR565ToYCbCr411LS_MCU_16u16s_C3P3R, 0);
    // 8133 instead of 8192 puts the limit for rounding up a little above one half: a fraction of
    // 8192 / 16384 goes down here and up with kRounded<0>. This rule needs all four planes
    // aligned, the two below only luma and black.
    testForward<Cmyk, 1, 1>(kroiCMYKToYCCK444LS_MCU_8u16s_C4P4R, kFloor<0>, rule14<0, 8133>(), 15);
    testForward<Cmyk, 2, 1>(kroiCMYKToYCCK422LS_MCU_8u16s_C4P4R, kFloor<1>, kRounded<1>, 9);
    testForward<Cmyk, 2, 2>(kroiCMYKToYCCK411LS_MCU_8u16s_C4P4R, kFloor<2>, kRounded<2>, 9);
}

TEST(JpegMcu, SamplesToBlocks) {
    const Formula first = [](int y, int, int) { return y; };
    // Nothing is converted: the second and third samples become chroma. The offset is 128 for each
    // pixel in the sum and goes in before the shift, so means round down: 5 and 6 give (11 - 256)
    // >> 1 = -123, which is 5 - 128.
    const ForwardRule full{first, linear<0, 0, 1, 0, -128>, linear<0, 0, 0, 1, -128>},
        halved{first, linear<1, 0, 1, 0, -256>, linear<1, 0, 0, 1, -256>},
        quartered{first, linear<2, 0, 1, 0, -512>, linear<2, 0, 0, 1, -512>};
    testForward<Rgb, 1, 1>(kroiSampleDown444LS_MCU_8u16s_C3P3R, full, full);
    testForward<Rgb, 2, 1>(kroiSampleDown422LS_MCU_8u16s_C3P3R, halved, halved);
    testForward<Rgb, 2, 2>(kroiSampleDown411LS_MCU_8u16s_C3P3R, quartered, quartered);
}

using InverseRule = Pixel<int> (*)(int y, int cb, int cr);

Pixel<int> inverseFloor(int y, int cb, int cr) {
    // The products can exceed 31 bits: 91881 * 32767 is about 3.0e9. Unsigned arithmetic makes
    // them wrap without undefined behaviour, and the signed shift then rounds down: cr = -1 gives
    // -2, not -1.
    const auto term = [](uint32_t sum) { return static_cast<int32_t>(sum) >> 16; };
    return {y + 128 + term(91881u * cr), y + 128 + term(-22554u * cb - 46802u * cr), y + 128 + term(116130u * cb), 0};
}

// Like an addition of 16-bit lanes without saturation: 32768 becomes -32768.
int wrap(int v) { return static_cast<int16_t>(v); }
int clamp16(int v) { return std::clamp(v, -32768, 32767); }

// 2105344 is 128.5 * 2^14, which is the offset of 128 and the half for rounding in one constant.
// The chroma term saturates, but its sum with luma wraps.
Pixel<int> inverseAdd(int y, int cb, int cr) {
    const auto channel = [=](int a, int b) { return wrap(y + clamp16((a * cb + b * cr + 2105344) >> 14)); };
    return {channel(0, 22970), channel(-5638, -11700), channel(29032, 0), 0};
}
template <int (*to16Bits)(int)>
Pixel<int> inverseSubtract(int y, int cb, int cr) {
    // Red and blue have the factors and the constant of inverseAdd() halved and shift by one bit
    // less, which gives the same numbers. Green is subtracted, so an exact half goes down instead
    // of up. to16Bits matters for chroma far out of range: a red term of 42187 saturates to 32767
    // or wraps to -23349.
    return {wrap(y + to16Bits((11485 * cr + 1052672) >> 13)),
            wrap(y - to16Bits((5638 * cb + 11700 * cr - 2088960) >> 14)),
            wrap(y + to16Bits((14516 * cb + 1052672) >> 13)), 0};
}
Pixel<int> unchanged(int y, int cb, int cr) { return {y + 128, cb + 128, cr + 128, 0}; }

template <class F, int h, int v, class Function>
void testInverse(Function function, InverseRule generic, InverseRule aligned, InverseRule misalignedRule) {
    forEachVariant([&](int variant) {
        for (const int *misaligned : kMisaligned)
            for (const int step : stepsFor(8 * h * F::kBytes))
                for (const int range : {200, 700, 32767}) {
                    Unit unit(64 * h * v, misaligned);
                    // The ranges go from slightly more than a byte can show up to all 16-bit
                    // values, where wrapping and saturating rules part ways.
                    for (auto *plane : {&unit.y, &unit.cb, &unit.cr, &unit.k}) plane->fillRandom(-range - 1, range);
                    Guarded<uint8_t> pixels(step * (8 * v - 1) + 8 * h * F::kBytes, step % 3);
                    ASSERT_EQ(function(unit.blocks(), Planes{{pixels.data()}}, step), kroStatusOk);

                    // Variant 0 follows `generic` at any address. For the others, the fourth
                    // plane's alignment counts only if the format has one.
                    const InverseRule rule = variant == 0                                ? generic
                                             : areAligned(misaligned, F::kInks ? 15 : 7) ? aligned
                                                                                         : misalignedRule;
                    // Both buffers are compared as a whole, so bytes between the rows must stay
                    // untouched.
                    std::vector<uint8_t> expected(pixels.size());
                    uint8_t *const out = expected.data();
                    // Rows go from top to bottom. With steps shorter than a row, later rows
                    // overwrite earlier ones, and the function has to keep the same order.
                    for (int row = 0; row < 8 * v; row++)
                        for (int x = 0; x < 8 * h; x++) {
                            // One chroma sample serves h * v pixels without interpolation: with h
                            // = v = 2, rows 2 and 3 with columns 2 and 3 all take sample 9.
                            const int i = lumaIndex(h, row, x), j = 8 * (row / v) + x / h;
                            const auto byte = [](int value) { return std::clamp(value, 0, 255); };
                            const Pixel<int> c = rule(unit.y[i], unit.cb[j], unit.cr[j]);
                            // Values are limited to a byte only here, after any wrapping in the
                            // rule. A sum that wrapped to a negative number becomes 0 and not 255.
                            writePixel<F>(&out, row * step, x,
                                          {byte(c.r), byte(c.g), byte(c.b), byte(unit.k[i] + 128)});
                        }
                    ASSERT_TRUE(std::equal(expected.begin(), expected.end(), pixels.data())) << step << " " << range;
                }
    });
}

// Gives the internal kernel the signature that testInverse() expects, and calls the one of the
// variant that is active at the moment.
KroStatus roundToBgr565(const int16_t *const *src, uint16_t *dst, int32_t step) {
    YCbCr411ToBGR565McuKernelOf[kro::jpegDomain.index](src[0], src[1], src[2], dst, step);
    return kroStatusOk;
}

TEST(JpegMcu, BlocksToPixels) {
    constexpr InverseRule saturated = inverseSubtract<clamp16>, wrapped = inverseSubtract<wrap>;
    testInverse<Rgb, 1, 1>(kroiYCbCr444ToRGBLS_MCU_16s8u_P3C3R, inverseFloor, inverseAdd, inverseFloor);
    testInverse<Rgb, 2, 1>(kroiYCbCr422ToRGBLS_MCU_16s8u_P3C3R, inverseFloor, wrapped, inverseFloor);
    testInverse<Rgb, 2, 2>(kroiYCbCr411ToRGBLS_MCU_16s8u_P3C3R, inverseFloor, wrapped, inverseFloor);
    testInverse<Bgr, 1, 1>(kroiYCbCr444ToBGRLS_MCU_16s8u_P3C3R, inverseFloor, inverseAdd, inverseFloor);
    testInverse<Bgr, 2, 1>(kroiYCbCr422ToBGRLS_MCU_16s8u_P3C3R, inverseFloor, wrapped, inverseFloor);
    testInverse<Bgr, 2, 2>(kroiYCbCr411ToBGRLS_MCU_16s8u_P3C3R, inverseFloor, wrapped, inverseFloor);
    // The 16-bit formats have the same rule for both kinds of addresses, unlike the byte formats
    // above.
    testInverse<Bgr555, 1, 1>(kroiYCbCr444ToBGR555LS_MCU_16s16u_P3C3R, inverseFloor, saturated, saturated);
    testInverse<Bgr555, 2, 1>(kroiYCbCr422ToBGR555LS_MCU_16s16u_P3C3R, inverseFloor, wrapped, wrapped);
    testInverse<Bgr555, 2, 2>(kroiYCbCr411ToBGR555LS_MCU_16s16u_P3C3R, inverseFloor, wrapped, wrapped);
    testInverse<Bgr565, 1, 1>(kroiYCbCr444ToBGR565LS_MCU_16s16u_P3C3R, inverseFloor, saturated, saturated);
    testInverse<Bgr565, 2, 1>(kroiYCbCr422ToBGR565LS_MCU_16s16u_P3C3R, inverseFloor, wrapped, wrapped);
    // The exported function rounds down in every variant, while the kernel below rounds to nearest
    // in every variant, including 0.
    testInverse<Bgr565, 2, 2>(kroiYCbCr411ToBGR565LS_MCU_16s16u_P3C3R, inverseFloor, inverseFloor, inverseFloor);
    testInverse<Bgr565, 2, 2>(roundToBgr565, wrapped, wrapped, wrapped);
    testInverse<Cmyk, 1, 1>(kroiYCCK444ToCMYKLS_MCU_16s8u_P4C4R, inverseFloor, saturated, inverseFloor);
    testInverse<Cmyk, 2, 1>(kroiYCCK422ToCMYKLS_MCU_16s8u_P4C4R, inverseFloor, wrapped, inverseFloor);
    testInverse<Cmyk, 2, 2>(kroiYCCK411ToCMYKLS_MCU_16s8u_P4C4R, inverseFloor, wrapped, inverseFloor);
    // These only add 128 and clamp.
    testInverse<Rgb, 1, 1>(kroiSampleUp444LS_MCU_16s8u_P3C3R, unchanged, unchanged, unchanged);
    testInverse<Rgb, 2, 1>(kroiSampleUp422LS_MCU_16s8u_P3C3R, unchanged, unchanged, unchanged);
    testInverse<Rgb, 2, 2>(kroiSampleUp411LS_MCU_16s8u_P3C3R, unchanged, unchanged, unchanged);
}

TEST(JpegMcu, RoundingKernelTakesAnyStep) {
    forEachVariant([](int) {
        // One luma step and two chroma values tell the rules apart; the rest is zero and gives the
        // grey 128, packed as 0x8410.
        const int16_t y[256] = {0, 1}, zero[64] = {}, cr[64] = {-1, 30000};
        const int16_t *const blocks[] = {y, zero, cr};
        uint16_t pixels[256], lastRow[16];
        // The step is in bytes, so -32 goes up by one row of 16 pixels: the picture's first row
        // lands in the last row of the array.
        roundToBgr565(blocks, pixels + 240, -32);
        // cr = -1 brings red to 127 and thus 15 in five bits. With one more luma the next pixel
        // has 128 and 16.
        EXPECT_EQ(pixels[240], 0x7C10);
        EXPECT_EQ(pixels[241], 0x8410);
        // cr = 30000 makes the red term wrap to a negative number, so red ends at 0.
        EXPECT_EQ(pixels[242], 0x0010);
        EXPECT_EQ(pixels[0], 0x8410);
        // With a step of 0 all rows land on the same pixels. The grey of the last row must remain,
        // not the 0x7C10 of the first.
        roundToBgr565(blocks, lastRow, 0);
        EXPECT_EQ(lastRow[0], 0x8410);
        kroiYCbCr411ToBGR565LS_MCU_16s16u_P3C3R(blocks, pixels, 32);
        // The exported function rounds -1.4 down to -2, so red is 1 + 128 - 2 = 127, where the
        // kernel gave 128 for the same pixel.
        EXPECT_EQ(pixels[1], 0x7C10);
    });
}

TEST(JpegMcu, SplitAndJoin) {
    forEachVariant([](int) {
        for (const int *misaligned : kMisaligned)
            for (const int step : stepsFor(32)) {
                Guarded<uint8_t> pixels(step * 7 + 32, step % 3), back(pixels.size());
                pixels.fillRandom(0, 255);
                Unit unit(128, misaligned);
                ASSERT_EQ(kroiSplit422LS_MCU_8u16s_C2P3R(pixels.data(), step, unit.blocks()), kroStatusOk);
                for (int row = 0; row < 8; row++)
                    for (int x = 0; x < 16; x++) {
                        // Each pixel has its luma in the first byte; the second byte is Cb in even
                        // columns and Cr in odd ones.
                        const auto &chroma = x % 2 ? unit.cr : unit.cb;
                        ASSERT_EQ(unit.y[lumaIndex(2, row, x)], pixels[row * step + 2 * x] - 128);
                        ASSERT_EQ(chroma[8 * row + x / 2], pixels[row * step + 2 * x + 1] - 128);
                    }
                ASSERT_EQ(kroiJoin422LS_MCU_16s8u_P3C2R(unit.blocks(), back.data(), step), kroStatusOk);
                // Joining undoes the split exactly. Only the 32 bytes of each row are compared, as
                // those between rows aren't written.
                for (int at = 0; at < 8 * step; at += step)
                    ASSERT_EQ(std::memcmp(pixels.data() + at, back.data() + at, 32), 0);

                for (auto *plane : {&unit.y, &unit.cb, &unit.cr}) plane->fillRandom(-300, 300);
                // The last samples of their planes get the extremes. Adding 128 to 32767 in 16
                // bits would wrap, and the pixel would be 0 instead of 255.
                unit.y.set(127, 32767), unit.cr.set(63, -32768);
                ASSERT_EQ(kroiJoin422LS_MCU_16s8u_P3C2R(unit.blocks(), back.data(), step), kroStatusOk);
                // Just the last row is checked, because with short steps it overwrites parts of
                // the others. Its right half comes from the second luma block, which is why the
                // index starts at 64 + 56 = 120.
                for (int x = 0; x < 8; x++) {
                    ASSERT_EQ(back[7 * step + 2 * x + 16], std::clamp(unit.y[120 + x] + 128, 0, 255));
                    ASSERT_EQ(back[7 * step + 4 * x + 1], std::clamp(unit.cb[56 + x] + 128, 0, 255));
                    ASSERT_EQ(back[7 * step + 4 * x + 3], std::clamp(unit.cr[56 + x] + 128, 0, 255));
                }
            }
    });
}

// Black must stay black where decoded samples overshoot.
TEST(JpegMcu, ClampsBlack) {
    forEachVariant([](int) {
        for (const int *misaligned : kMisaligned) {
            Unit unit(64, misaligned);
            // 128 is added before clamping, so -128 is the lowest value that isn't cut off and 127
            // the highest.
            const int black[] = {-32768, -129, -128, 127, 128, 200, 32767}, expected[] = {0, 0, 0, 255, 255, 255, 255};
            for (int i = 0; i < 7; i++) unit.k.set(i, black[i]);
            uint8_t pixels[256];
            ASSERT_EQ(kroiYCCK444ToCMYKLS_MCU_16s8u_P4C4R(unit.blocks(), pixels, 32), kroStatusOk);
            for (int i = 0; i < 7; i++) EXPECT_EQ(pixels[4 * i + 3], expected[i]);
        }
    });
}

TEST(JpegMcu, ChecksArguments) {
    forEachVariant([](int) {
        uint8_t pixels[256] = {};
        int16_t block[64] = {};
        // `missing` lacks black, which only the four-plane functions need; `missingCr` lacks a
        // plane that all of them need.
        int16_t *const blocks[] = {block, block, block, block}, *const missing[] = {block, block, block, nullptr},
                       *const missingCr[] = {block, block, nullptr, block};
        // To blocks, the step is looked at before their addresses.
        EXPECT_EQ(kroiBGRToYCbCr444LS_MCU_8u16s_C3P3R(nullptr, 0, blocks), kroStatusNullPointer);
        // The array of pointers itself is checked before the step, the pointers in it after it.
        EXPECT_EQ(kroiBGRToYCbCr444LS_MCU_8u16s_C3P3R(pixels, 0, nullptr), kroStatusNullPointer);
        EXPECT_EQ(kroiBGRToYCbCr444LS_MCU_8u16s_C3P3R(pixels, 0, missingCr), kroStatusBadStep);
        EXPECT_EQ(kroiBGRToYCbCr444LS_MCU_8u16s_C3P3R(pixels, 24, missingCr), kroStatusNullPointer);
        EXPECT_EQ(kroiCMYKToYCCK444LS_MCU_8u16s_C4P4R(pixels, 32, missing), kroStatusNullPointer);
        // A negative step is refused, other than by the rounding kernel above.
        EXPECT_EQ(kroiSplit422LS_MCU_8u16s_C2P3R(pixels, -32, blocks), kroStatusBadStep);

        // From blocks to pixels, all addresses come before the step, so a step of 0 goes
        // unreported while a pointer is null.
        EXPECT_EQ(kroiYCbCr444ToBGRLS_MCU_16s8u_P3C3R(missingCr, pixels, 0), kroStatusNullPointer);
        EXPECT_EQ(kroiYCbCr444ToBGRLS_MCU_16s8u_P3C3R(blocks, nullptr, 0), kroStatusNullPointer);
        // Three planes are enough here, so the null pointer in the fourth place is ignored and the
        // step is the first complaint.
        EXPECT_EQ(kroiYCbCr444ToBGRLS_MCU_16s8u_P3C3R(missing, pixels, 0), kroStatusBadStep);
        EXPECT_EQ(kroiYCCK444ToCMYKLS_MCU_16s8u_P4C4R(missing, pixels, 0), kroStatusNullPointer);
        EXPECT_EQ(kroiJoin422LS_MCU_16s8u_P3C2R(nullptr, pixels, 32), kroStatusNullPointer);
    });
}

}  // namespace

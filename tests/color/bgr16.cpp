/*
 * Compares the conversions between 16-bit pixels, 5-5-5 or 5-6-5, and YCbCr in planes or pairs,
 * and those to and from 24 bits, with scalar models. On the way forth a pixel goes through expand
 * and then luma or chroma; on the way back pixel computes three channels that pack clamps and
 * joins. Planes and Pixels hold the images with steps that may be negative, and forEachSize
 * supplies small sizes. Some expected values depend on variant and column, as leading blocks use
 * other arithmetic than the rest, so a new block size or rounding has to enter the models too.
 */
#include <algorithm>

#include "testing.h"

namespace {

struct Color {
    int r, g, b;
};

// Leaves the low bits of each channel 0, so 0xFFFF becomes 248, 252, 248 in 5-6-5. Red of 5-6-5
// has no mask, so p must lie within 16 bits; in 5-5-5 the mask drops the top bit.
Color expand(bool is565, int p) {
    return is565 ? Color{p >> 11 << 3, (p >> 5 & 63) << 2, (p & 31) << 3}
                 : Color{(p >> 10 & 31) << 3, (p >> 5 & 31) << 3, (p & 31) << 3};
}

// Clamps before it cuts, or an overflow would spill into the next channel. In 5-6-5, 300, -5, 255
// become 255, 0, 255 and then 31 << 11 | 31, which is 0xF81F.
uint16_t pack(bool is565, int r, int g, int b) {
    const auto byte = [](int v) { return std::clamp(v, 0, 255); };
    return is565 ? byte(r) >> 3 << 11 | byte(g) >> 2 << 5 | byte(b) >> 3
                 : byte(r) >> 3 << 10 | byte(g) >> 3 << 5 | byte(b) >> 3;
}

// Leading columns of the variants with vectors are computed in 16 bits, where every product loses its fraction.
int luma(bool isShort, Color c) {
    // 0x108000 is the offset 16 plus one half in 16 fraction bits. The color 248, 252, 248 gives
    // 15174872, which is 231 after the shift.
    if (!isShort) return (6423 * c.b + 33030 * c.g + 16843 * c.r + 0x108000) >> 16;
    // 2112 is 16 plus one half in 7 fraction bits. The same color gives 8158 + 16256 + 3111 + 2112
    // = 29637, again 231, with three fractions lost on the way.
    return (8422 * c.r / 256 + 16515 * c.g / 256 + 3212 * c.b / 256 + 2112) >> 7;
}

struct Chroma {
    int cb, cr;
};

// Adds up the group, which has to hold 1, 2 or 4 colors, and lets the final shift take the mean.
// The factors cancel, 28770 - 9699 - 19071 = 0 for Cb, so grey stays at 128.
Chroma chroma(bool isShort, const std::vector<Color> &group) {
    int r = 0, g = 0, b = 0;
    for (const Color &c : group) r += c.r, g += c.g, b += c.b;
    const int bits = group.size() == 4 ? 2 : group.size() == 2 ? 1 : 0;
    if (isShort) {
        // The division by 2048 takes 11 of the 16 fraction bits and the shift the other 5. For one
        // pixel the bias is 4100 / 32 = 128.125, the same 128 and an eighth as in the long form.
        const int bias = 1025 << (bits + 2), shift = bits + 5;
        return {(28770 * b / 2048 - 9699 * r / 2048 - 19071 * g / 2048 + bias) >> shift,
                (28770 * r / 2048 - 24117 * g / 2048 - 4653 * b / 2048 + bias) >> shift};
    }
    const int shift = 16 + bits, bias = (128 << shift) + (1 << (shift - 3));
    return {(28770 * b - 19071 * g - 9699 * r + bias) >> shift, (28770 * r - 24117 * g - 4653 * b + bias) >> shift};
}

// The forms of the way back.
enum Form { kFix4, kFix4Rounded, kFix16, kFix16Centred, kFix16Rounded };

uint16_t pixel(bool is565, Form form, int y, int cb, int cr) {
    const int u = cb - 128, v = cr - 128;
    if (form == kFix4 || form == kFix4Rounded) {
        // Four fraction bits remain. For y = 235, l is 4078 and gives 254 without chroma, while
        // the 8 of the rounded form, half a unit, makes it 4086 and 255.
        const int l = (9535 * 128 * (y - 16) >> 16) + (form == kFix4 ? 0 : 8);
        return pack(is565, (l + (128 * v * 13074 >> 16)) >> 4,
                    (l - (128 * u * 3211 >> 16) - (128 * v * 6660 >> 16)) >> 4, (l + (128 * u * 16523 >> 16)) >> 4);
    }
    // 1187744 is 16 * 76282 less 32768, so red and blue have the half built in, while green adds
    // it in the open.
    if (form == kFix16Rounded)
        return pack(is565, (76282 * y + 104593 * v - 1187744) >> 16,
                    (76282 * y - 1220512 - 25689 * u - 53279 * v + 32768) >> 16,
                    (76282 * y + 132184 * u - 1187744) >> 16);
    if (form == kFix16Centred)
        return pack(is565, (104595 * v + 76284 * y - 1220544) >> 16,
                    (-53281 * v + 76284 * y - 1220544 - 25690 * u) >> 16, (132186 * u + 76284 * y - 1220544) >> 16);
    // The constants hold the offsets of y, cb and cr. They lie 57, 14 and 13 below what
    // kFix16Centred amounts to, so a sum just above a multiple of 65536 comes out one lower.
    return pack(is565, (76284 * y + 104595 * cr - 14608761) >> 16,
                (76284 * y - 25690 * cb - 53281 * cr + 8887730) >> 16, (76284 * y + 132186 * cb - 18140365) >> 16);
}

// Three planes with rows of their own lengths; every second image stands on its head.
struct Planes {
    int steps[3];
    Guarded<uint8_t> first, second, third;
    uint8_t *rows[3];

    // The steps exceed the widths by 3, 1 and 2, so mixing them up leads to other bytes. Each
    // buffer ends with the last pixel of its last row, without padding.
    Planes(int width, int height, int chromaWidth, int chromaHeight, bool upsideDown)
        : steps{width + 3, chromaWidth + 1, chromaWidth + 2},
          first(steps[0] * (height - 1) + width, 1),
          second(chromaHeight ? steps[1] * (chromaHeight - 1) + chromaWidth : 0, 2),
          third(chromaHeight ? steps[2] * (chromaHeight - 1) + chromaWidth : 0, 3),
          rows{first.data(), second.data(), third.data()} {
        if (!upsideDown) return;
        for (int i = 0; i < 3; i++) {
            // For width 10 and height 3 the step is 13, so rows[0] moves to byte 26 before the
            // step turns to -13.
            rows[i] += steps[i] * ((i ? chromaHeight : height) - 1);
            steps[i] = -steps[i];
        }
    }
    uint8_t *at(int plane, int y, int x) { return rows[plane] + y * steps[plane] + x; }
    void fillRandom() {
        for (auto *plane : {&first, &second, &third}) plane->fillRandom(0, 255);
    }
};

// An image with two bytes for each pixel, at an odd address: 16-bit pixels, or the pairs Y Cb Y Cr.
struct Pixels {
    int step, first = 0;
    Guarded<uint8_t> bytes;

    Pixels(int width, int height, int padding, bool upsideDown)
        : step(2 * width + padding), bytes(step * (height - 1) + 2 * width, 1) {
        if (!upsideDown) return;
        first = step * (height - 1);
        step = -step;
    }
    uint8_t *pairs() { return bytes.data() + first; }
    uint16_t *data() { return reinterpret_cast<uint16_t *>(pairs()); }
    uint8_t byte(int y, int i) const { return bytes[first + y * step + i]; }
    int at(int y, int x) const { return byte(y, 2 * x) | byte(y, 2 * x + 1) << 8; }
};

template <class F>
void forEachSize(ImageSize smallest, F test) {
    for (int width = smallest.width; width <= 100; width++)
        for (int height = smallest.height; height <= 3; height++) {
            SCOPED_TRACE(testing::Message() << width << " x " << height);
            test(width, height);
            // An ASSERT in the test only leaves the lambda, so the loops have to look for a
            // failure themselves or they would go on with the next size.
            if (testing::Test::HasFatalFailure()) return;
        }
}

}  // namespace

TEST(Bgr16, ToPlanes) {
    const struct {
        decltype(&kroiBGR565ToYCbCr420_16u8u_C3P3R) convert;
        bool is565;
        // rows is the number of luma rows that share a chroma row, and cb the plane that holds Cb;
        // Cr is in plane 3 - cb.
        int rows, cb;
    } cases[] = {{kroiBGR555ToYCbCr420_16u8u_C3P3R, false, 2, 1}, {kroiBGR555ToYCrCb420_16u8u_C3P3R, false, 2, 2},
                 {kroiBGR565ToYCbCr420_16u8u_C3P3R, true, 2, 1},  {kroiBGR565ToYCrCb420_16u8u_C3P3R, true, 2, 2},
                 {kroiBGR555ToYCbCr422_16u8u_C3P3R, false, 1, 1}, {kroiBGR565ToYCbCr422_16u8u_C3P3R, true, 1, 1}};
    forEachVariant([&](int variant) {
        for (const auto &c : cases)
            forEachSize({2, c.rows}, [&](int width, int height) {
                // The two images are turned independently: widths 2, 3, 4 and 9 give all four
                // combinations.
                Pixels src(width, height, 6, width / 2 % 2);
                src.bytes.fillRandom(0, 255);
                Planes dst(width, height, width / 2, height / c.rows, width % 3 == 0);
                ASSERT_EQ(c.convert(src.data(), src.step, dst.rows, dst.steps, {width, height}), kroStatusOk);
                // Counts the leading columns in 16 bits: blocks of 16 and perhaps 4 more with two
                // rows, blocks of 32 and perhaps 8 more with one. Width 30 gives 16 + 4 = 20, as
                // 30 % 8 is 6; width 44 gives 32 + 8 = 40, as 44 % 16 is 12.
                const int inShort = !variant      ? 0
                                    : c.rows == 2 ? width / 16 * 16 + (width % 8 >= 4 ? 4 : 0)
                                                  : width / 32 * 32 + (width % 16 >= 8 ? 8 : 0);
                const auto color = [&](int y, int x) { return expand(c.is565, src.at(y, x)); };
                for (int y = 0; y < height; y++)
                    for (int x = 0; x < width; x++) {
                        const bool isShort = x < inShort && y < height / c.rows * c.rows;
                        ASSERT_EQ(*dst.at(0, y, x), luma(isShort, color(y, x))) << x << ", " << y;
                        // Chroma is checked at the last pixel of its group. An odd last column or
                        // row belongs to no group, in line with the rounded-down sizes of the
                        // chroma planes.
                        if (x % 2 == 0 || y % c.rows != c.rows - 1) continue;
                        std::vector<Color> group = {color(y, x - 1), color(y, x)};
                        if (c.rows == 2) group.insert(group.end(), {color(y - 1, x - 1), color(y - 1, x)});
                        const Chroma expected = chroma(isShort, group);
                        ASSERT_EQ(*dst.at(c.cb, y / c.rows, x / 2), expected.cb) << x << ", " << y;
                        ASSERT_EQ(*dst.at(3 - c.cb, y / c.rows, x / 2), expected.cr) << x << ", " << y;
                    }
            });
    });
}

TEST(Bgr16, ToPairs) {
    forEachVariant([](int variant) {
        for (const bool is565 : {false, true})
            forEachSize({2, 1}, [&](int width, int height) {
                Pixels src(width, height, 6, width / 2 % 2), dst(width, height, 1, width % 3 == 0);
                src.bytes.fillRandom(0, 255);
                const int inShort = variant ? width / 32 * 32 + (width % 16 >= 8 ? 8 : 0) : 0;
                const auto convert = is565 ? kroiBGR565ToYCbCr422_16u8u_C3C2R : kroiBGR555ToYCbCr422_16u8u_C3C2R;
                ASSERT_EQ(convert(src.data(), src.step, dst.pairs(), dst.step, {width, height}), kroStatusOk);
                for (int y = 0; y < height; y++)
                    for (int x = 0; x < width; x++) {
                        const bool isShort = x < inShort;
                        const Color c = expand(is565, src.at(y, x));
                        std::vector<Color> group = {c};
                        // x ^ 1 is the other column of the pair, 5 for 4 and 4 for 5. An odd last
                        // column has none and makes its chroma alone.
                        if ((x ^ 1) < width) group.push_back(expand(is565, src.at(y, x ^ 1)));
                        const Chroma expected = chroma(isShort, group);
                        ASSERT_EQ(dst.byte(y, 2 * x), luma(isShort, c)) << x;
                        ASSERT_EQ(dst.byte(y, 2 * x + 1), x % 2 ? expected.cr : expected.cb) << x;
                    }
            });
    });
}

TEST(Bgr16, FromPlanes) {
    forEachVariant([](int) {
        for (const bool is565 : {false, true})
            forEachSize({1, 1}, [&](int width, int height) {
                Planes src(width, height, (width + 1) / 2, (height + 1) / 2, width % 3 == 0);
                src.fillRandom();
                Pixels dst(width, height, 6, width / 2 % 2);
                const auto convert = is565 ? kroiYCbCr420ToBGR565_8u16u_P3C3R : kroiYCbCr420ToBGR555_8u16u_P3C3R;
                ASSERT_EQ(convert(src.rows, src.steps, dst.data(), dst.step, {width, height}), kroStatusOk);
                for (int y = 0; y < height; y++)
                    for (int x = 0; x < width; x++)
                        ASSERT_EQ(dst.at(y, x), pixel(is565, kFix4, *src.at(0, y, x), *src.at(1, y / 2, x / 2),
                                                      *src.at(2, y / 2, x / 2)))
                            << x << ", " << y;
            });
    });
}

TEST(Bgr16, FromPairs) {
    forEachVariant([](int variant) {
        for (const bool is565 : {false, true})
            forEachSize({1, 1}, [&](int width, int height) {
                Pixels src(width, height, 1, width % 3 == 0), dst(width, height, 6, width / 2 % 2);
                src.bytes.fillRandom(0, 255);
                const auto convert = is565 ? kroiYCbCr422ToBGR565_8u16u_C2C3R : kroiYCbCr422ToBGR555_8u16u_C2C3R;
                ASSERT_EQ(convert(src.pairs(), src.step, dst.data(), dst.step, {width, height}), kroStatusOk);
                for (int y = 0; y < height; y++)
                    for (int x = 0; x < width; x++) {
                        const bool isSingle = x % 2 == 0 && x + 1 == width;
                        // Outside variant 0, whole blocks of 8 columns have 4 fraction bits and
                        // the rest 16. Width 11 gives kFix4 for 0 to 7, kFix16 for 8 and 9 and
                        // kFix16Centred for the lone 10, unless variant 6 rounds in both parts.
                        const Form form = variant == 0            ? kFix16
                                          : x < width / 8 * 8     ? variant == 6 ? kFix4Rounded : kFix4
                                          : variant == 6          ? kFix16Rounded
                                          : isSingle && width > 1 ? kFix16Centred
                                                                  : kFix16;
                        // A lone last pixel has no Cr behind it and takes that of the pair before:
                        // at x = 10 the pair begins at byte 20, Cb is at 21 and Cr at 19. With
                        // width 1 there is no pair before, and Cb serves as both.
                        const int pair = x / 2 * 4, cr = src.byte(y, !isSingle ? pair + 3 : x ? pair - 1 : pair + 1);
                        ASSERT_EQ(dst.at(y, x), pixel(is565, form, src.byte(y, 2 * x), src.byte(y, pair + 1), cr)) << x;
                    }
            });
    });
}

TEST(Bgr16, ToAndFrom24Bits) {
    forEachVariant([](int) {
        forEachSize({1, 1}, [](int width, int height) {
            const int step = 3 * width + 1;
            Pixels src(width, height, 6, width / 2 % 2), back(width, height, 6, width % 3 == 0);
            src.bytes.fillRandom(0, 255);
            Guarded<uint8_t> bgr(step * (height - 1) + 3 * width, 1);
            // An odd step counts as the next lower one.
            ASSERT_EQ(kroiBGR565ToBGR_16u8u_C3R(src.data(), src.step + 1, bgr.data(), step, {width, height}),
                      kroStatusOk);
            for (int y = 0; y < height; y++)
                for (int x = 0; x < width; x++) {
                    const Color c = expand(true, src.at(y, x));
                    const size_t i = y * step + 3 * x;
                    ASSERT_TRUE(bgr[i] == c.b && bgr[i + 1] == c.g && bgr[i + 2] == c.r) << x << ", " << y;
                    // 3 lies below the lowest bit that a channel keeps, 4 for green and 8 for the
                    // others, so cutting restores the source while rounding would raise green.
                    for (const int k : {0, 1, 2}) bgr.set(i + k, bgr[i + k] | 3);  // is cut off again
                }
            ASSERT_EQ(kroiBGRToBGR565_8u16u_C3R(bgr.data(), step, back.data(), back.step + 1, {width, height}),
                      kroStatusOk);
            for (int y = 0; y < height; y++)
                for (int x = 0; x < width; x++) ASSERT_EQ(back.at(y, x), src.at(y, x));
        });
    });
}

TEST(Bgr16, ChecksItsArguments) {
    forEachVariant([](int) {
        uint16_t pixels[4] = {1, 1, 1, 1};
        uint8_t y[8] = {9}, cb[4], cr[4];
        uint8_t *const planes[] = {y, cb, cr}, *const noCr[] = {y, cb, nullptr}, *const noY[] = {nullptr, cb, cr};
        const int steps[] = {2, 1, 1};
        // none has a valid width but no rows, so a null pointer beside it shows which fault is
        // reported first. column is too narrow for a pair of pixels, row too low for a pair of
        // rows.
        const ImageSize none = {2, 0}, column = {1, 2}, row = {2, 1};
        for (const auto convert :
             {kroiBGR565ToYCbCr420_16u8u_C3P3R, kroiBGR565ToYCrCb420_16u8u_C3P3R, kroiBGR565ToYCbCr422_16u8u_C3P3R}) {
            EXPECT_EQ(convert(nullptr, 4, planes, steps, none), kroStatusNullPointer);
            EXPECT_EQ(convert(pixels, 4, nullptr, steps, none), kroStatusNullPointer);
            EXPECT_EQ(convert(pixels, 4, noCr, steps, none), kroStatusNullPointer);
            EXPECT_EQ(convert(pixels, 4, planes, nullptr, none), kroStatusNullPointer);
            EXPECT_EQ(convert(pixels, 4, planes, steps, column), kroStatusBadSize);
        }
        EXPECT_EQ(kroiBGR565ToYCbCr420_16u8u_C3P3R(pixels, 4, planes, steps, row), kroStatusBadSize);
        EXPECT_EQ(kroiBGR565ToYCbCr422_16u8u_C3C2R(pixels, 4, nullptr, 4, none), kroStatusNullPointer);
        EXPECT_EQ(kroiBGR565ToYCbCr422_16u8u_C3C2R(pixels, 4, y, 4, column), kroStatusBadSize);
        EXPECT_EQ(kroiBGR565ToBGR_16u8u_C3R(pixels, 4, nullptr, 4, none), kroStatusNullPointer);
        EXPECT_EQ(kroiBGR565ToBGR_16u8u_C3R(pixels, 4, y, 4, none), kroStatusBadSize);
        EXPECT_EQ(y[0], 9);

        EXPECT_EQ(kroiYCbCr420ToBGR565_8u16u_P3C3R(nullptr, steps, pixels, 4, none), kroStatusNullPointer);
        EXPECT_EQ(kroiYCbCr420ToBGR565_8u16u_P3C3R(planes, nullptr, pixels, 4, none), kroStatusNullPointer);
        EXPECT_EQ(kroiYCbCr420ToBGR565_8u16u_P3C3R(planes, steps, nullptr, 4, none), kroStatusNullPointer);
        // The entries of planes are looked at after the size, unlike the pointer to them: noY
        // counts as a bad size without rows and as a null pointer at 1 x 1.
        EXPECT_EQ(kroiYCbCr420ToBGR565_8u16u_P3C3R(noY, steps, pixels, 4, none), kroStatusBadSize);
        EXPECT_EQ(kroiYCbCr420ToBGR565_8u16u_P3C3R(noY, steps, pixels, 4, {1, 1}), kroStatusNullPointer);
        EXPECT_EQ(kroiYCbCr422ToBGR565_8u16u_C2C3R(y, 4, nullptr, 4, none), kroStatusNullPointer);
        EXPECT_EQ(kroiYCbCr422ToBGR565_8u16u_C2C3R(y, 4, pixels, 4, none), kroStatusBadSize);
        EXPECT_EQ(kroiYCbCr422ToBGR565_8u16u_C2C3R(y, 4, pixels, 4, {0, 1}), kroStatusBadSize);
        EXPECT_EQ(pixels[0], 1);
    });
}

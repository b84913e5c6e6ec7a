/*
 * Checks the JPEG transforms and their quantisation tables against a plain reference in double
 * precision. Tables builds the divisors and reciprocals for a quality, drawBlock makes the
 * samples, and transformed and restored give the exact results to compare with. Most tests run for
 * every variant, with variant 0 as the generic one; where variants round or overflow differently,
 * the expectation is chosen by the variant number. The last bits are pinned separately, by sums
 * over many results.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <numeric>

#include "testing.h"

namespace {

using Values = std::array<double, 64>;

// The transform of the standard, written down as it stands there.
const std::array<Values, 64> &basis() {
    // Built once, on the first call. The first index is the coefficient and the second the sample,
    // both row by row, not in zigzag order.
    static const auto functions = [] {
        std::array<Values, 64> b;
        for (int k = 0; k < 64; k++)
            for (int i = 0; i < 64; i++) {
                const auto line = [](int f, int x) {
                    // For frequency 0 this is about 0.3536 at each place, so the first basis
                    // function is 0.125 throughout. A block of equal samples v therefore has 8 * v
                    // as its first coefficient, which the figures in the tests below rely on.
                    return (f ? 1 : std::sqrt(0.5)) / 2 * std::cos((2 * x + 1) * f * std::acos(-1.0) / 16);
                };
                b[k][i] = line(k / 8, i / 8) * line(k % 8, i % 8);
            }
        return b;
    }();
    return functions;
}

// Takes samples already centred on zero: callers subtract 128, or 2048 for 12 bits.
Values transformed(const Values &samples) {
    Values c;
    for (int k = 0; k < 64; k++) c[k] = std::inner_product(samples.begin(), samples.end(), basis()[k].begin(), 0.0);
    return c;
}

// The basis is orthonormal, so the same table serves for the way back. The result is neither
// shifted back to the middle nor clamped.
Values restored(const Values &coefficients) {
    Values s = {};
    for (int k = 0; k < 64; k++)
        for (int i = 0; i < 64; i++) s[i] += coefficients[k] * basis()[k][i];
    return s;
}

// The tables for one quality. Raw steps are in zigzag order and get scaled in place, so that call
// has to come before the two that derive from them. The forward table then holds 32768 / step and
// the inverse one the step itself, both in natural order. Quality 50 keeps the steps 10 to 73, and
// quality 100 turns them all into 1.
struct Tables {
    uint8_t raw[64];
    uint16_t forward[64], inverse[64];
    explicit Tables(int quality) {
        for (int i = 0; i < 64; i++) raw[i] = 10 + i;
        kroiQuantFwdRawTableInit_JPEG_8u(raw, quality);
        kroiQuantFwdTableInit_JPEG_8u16u(raw, forward);
        kroiQuantInvTableInit_JPEG_8u16u(raw, inverse);
    }
};

// Smooth samples with some noise, as pictures have them.
template <class T>
void drawBlock(Guarded<T> &block, ptrdiff_t step, double middle, double limit) {
    const double tilt = randomBetween(-1.0, 1.0), slope = randomBetween(-1.0, 1.0), noise = randomBetween(0.0, 1.0);
    for (int i = 0; i < 64; i++) {
        // Each slope adds up to 0.875 of the middle at the edges, so the sum can leave the range
        // on both sides. The clamp then yields flat areas at 0 or at the limit.
        const double wave = tilt * (i % 8 - 3.5) / 4 + slope * (i / 8 - 3.5) / 4 + noise * randomBetween(-1.0, 1.0);
        // The step counts elements, not bytes. The gaps between rows stay untouched.
        block.set(i / 8 * step + i % 8, static_cast<T>(std::clamp(middle * (1 + wave), 0.0, limit)));
    }
}

using InverseFunction = decltype(kroiDCTQuantInv8x8LS_JPEG_16s8u_C1R);

// Decodes a block that is zero except for the given pairs of natural index and value. All steps
// are 1, so the values reach the transform unscaled. The size is that of the output and also its
// step, which makes the samples contiguous.
std::vector<int> decoded(InverseFunction *inverse, int size, const std::vector<std::pair<int, int16_t>> &coefficients) {
    int16_t block[64] = {};
    uint16_t ones[64];
    std::fill_n(ones, 64, 1);
    for (const auto &[i, c] : coefficients) block[i] = c;
    Guarded<uint8_t> dst(size * size, 1);
    // EXPECT, because ASSERT can only be used in functions that return void.
    EXPECT_EQ(inverse(block, dst.data(), size, ones), kroStatusOk);
    std::vector<int> samples;
    for (int i = 0; i < size * size; i++) samples.push_back(dst[i]);
    return samples;
}

}  // namespace

TEST(JpegTables, FollowQuality) {
    const uint8_t base[4] = {1, 16, 99, 255};
    // The steps follow libjpeg's rule: a scale of 5000 / quality below 50 and 200 - 2 * quality
    // from there on, then (base * scale + 50) / 100, held between 1 and 255. For quality 75 the
    // scale is 50, and 99 becomes (4950 + 50) / 100 = 50. Qualities above 100 have to act like
    // 100: with 4210853 the rule would give a scale of -8421506, and 255 times that no longer fits
    // into 32 bits.
    const struct {
        int quality;
        std::array<int, 4> steps;
    } cases[] = {{1, {50, 255, 255, 255}}, {10, {5, 80, 255, 255}}, {50, {1, 16, 99, 255}},  {75, {1, 8, 50, 128}},
                 {99, {1, 1, 2, 5}},       {100, {1, 1, 1, 1}},     {4210853, {1, 1, 1, 1}}, {INT32_MAX, {1, 1, 1, 1}}};
    for (const auto &c : cases) {
        uint8_t table[64] = {};
        std::copy(base, base + 4, table);
        ASSERT_EQ(kroiQuantFwdRawTableInit_JPEG_8u(table, c.quality), kroStatusOk);
        for (int i = 0; i < 4; i++) EXPECT_EQ(table[i], c.steps[i]) << "quality " << c.quality;
    }
    uint8_t table[64];
    EXPECT_EQ(kroiQuantFwdRawTableInit_JPEG_8u(table, 0), kroStatusBadArgument);
    // Both arguments are wrong here, which shows that the pointer is checked before the quality.
    EXPECT_EQ(kroiQuantFwdRawTableInit_JPEG_8u(nullptr, 0), kroStatusNullPointer);
}

TEST(JpegTables, LeaveTheZigzag) {
    Guarded<uint8_t> raw(64, 1);
    Guarded<uint16_t> forward(64, 1), inverse(64, 1);
    // Each raw step is its own zigzag index, so the value found at a natural place tells where it
    // came from.
    for (int i = 0; i < 64; i++) raw.set(i, i);
    EXPECT_EQ(kroiQuantInvTableInit_JPEG_8u16u(raw.data(), inverse.data()), kroStatusOk);
    // The step 0 is reported, yet the whole table is still filled, with 65535 in place of the
    // missing reciprocal. The checks below depend on that.
    EXPECT_EQ(kroiQuantFwdTableInit_JPEG_8u16u(raw.data(), forward.data()), kroStatusDivideByZero);
    const int places[][2] = {{0, 0}, {1, 1}, {8, 2}, {16, 3}, {7, 28}, {56, 35}, {63, 63}};
    for (const auto &[natural, zigzag] : places) EXPECT_EQ(inverse[natural], zigzag);
    EXPECT_EQ(forward[0], 65535);
    for (int i = 1; i < 64; i++) EXPECT_EQ(forward[i], std::lround(32768.0 / inverse[i]));
}

TEST(JpegDct, EncodesWithinOneUnit) {
    const Tables fine(100), coarse(50);
    forEachVariant([&](int) {
        for (int n = 0; n < 300; n++) {
            const Tables &tables = n % 2 ? fine : coarse;
            const int step = 8 + n % 5, offset = n % 3;
            Guarded<uint8_t> src(7 * step + 8, offset);
            drawBlock(src, step, 128, 255);
            // The two outputs get different offsets, so the results must not depend on where the
            // block lies.
            Guarded<int16_t> dst(64, offset), shifted(64, n % 4);
            ASSERT_EQ(kroiDCTQuantFwd8x8LS_JPEG_8u16s_C1R(src.data(), step, dst.data(), tables.forward), kroStatusOk);
            Values samples;
            for (int i = 0; i < 64; i++) {
                samples[i] = src[i / 8 * step + i % 8] - 128;
                shifted.set(i, samples[i]);
            }
            const Values exact = transformed(samples);
            ASSERT_EQ(kroiDCTQuantFwd8x8_JPEG_16s_C1I(shifted.data(), tables.forward), kroStatusOk);
            for (int i = 0; i < 64; i++) {
                // Half a unit for rounding the quotient, plus an error of about one in the
                // transform itself, which the division shrinks. A step of 10 allows 0.601, a step
                // of 1 allows 1.51.
                ASSERT_NEAR(dst[i], exact[i] / tables.inverse[i], 0.5 + 1.01 / tables.inverse[i])
                    << "coefficient " << i;
                // Encoding bytes must equal subtracting 128 first and encoding the samples, to the
                // bit.
                ASSERT_EQ(shifted[i], dst[i]);
            }
        }
    });
}

TEST(JpegDct, EncodesDifferencesOfNineBits) {
    forEachVariant([&](int) {
        const Tables tables(100);
        int16_t block[64];
        // Samples of 200 and -200 exceed what bytes less 128 can give. With the sign change
        // halfway down, coefficient 8, the lowest vertical frequency, is 200 * 2.8284 * 2.5629, or
        // about 1450.
        for (int i = 0; i < 64; i++) block[i] = i < 32 ? 200 : -200;
        ASSERT_EQ(kroiDCTQuantFwd8x8_JPEG_16s_C1I(block, tables.forward), kroStatusOk);
        EXPECT_NEAR(block[8], 1450, 1);
    });
}

TEST(JpegDct, DecodesWithinOneUnit) {
    forEachVariant([&](int) {
        for (int n = 0; n < 300; n++) {
            const Tables tables(n % 2 ? 100 : 60);
            Guarded<uint8_t> picture(64);
            drawBlock(picture, 8, 128, 255);
            Guarded<int16_t> block(64, n % 3);
            ASSERT_EQ(kroiDCTQuantFwd8x8LS_JPEG_8u16s_C1R(picture.data(), 8, block.data(), tables.forward),
                      kroStatusOk);
            Values coefficients;
            // The reference starts from the quantised coefficients, so the loss in encoding
            // doesn't count as an error of decoding.
            for (int i = 0; i < 64; i++) coefficients[i] = block[i] * tables.inverse[i];
            const Values exact = restored(coefficients);

            const int step = 8 + n % 5;
            Guarded<uint8_t> dst(7 * step + 8, n % 4), half(16, 1), quarter(4, 1);
            Guarded<int16_t> samples(64, n % 2);
            ASSERT_EQ(kroiDCTQuantInv8x8LS_JPEG_16s8u_C1R(block.data(), dst.data(), step, tables.inverse), kroStatusOk);
            ASSERT_EQ(kroiDCTQuantInv8x8_JPEG_16s_C1(block.data(), samples.data(), tables.inverse), kroStatusOk);
            for (int i = 0; i < 64; i++) {
                ASSERT_NEAR(samples[i], exact[i], 1.01);
                ASSERT_EQ(dst[i / 8 * step + i % 8], std::clamp(samples[i] + 128, 0, 255));
            }
            ASSERT_EQ(kroiDCTQuantInv8x8To4x4LS_JPEG_16s8u_C1R(block.data(), half.data(), 4, tables.inverse),
                      kroStatusOk);
            ASSERT_EQ(kroiDCTQuantInv8x8To2x2LS_JPEG_16s8u_C1R(block.data(), quarter.data(), 2, tables.inverse),
                      kroStatusOk);
            // A reduced sample stands for the mean of the square it covers in the full block. At
            // size 2, sample 3 covers rows and columns 4 to 7, whose first index is 36. The mean
            // is taken before clamping, as the exact samples may lie outside the range.
            for (const int size : {4, 2})
                for (int i = 0; i < size * size; i++) {
                    const int covered = 8 / size;
                    double mean = 0;
                    for (int j = 0; j < covered * covered; j++)
                        mean += exact[(i / size * covered + j / covered) * 8 + i % size * covered + j % covered];
                    mean = std::clamp(mean / (covered * covered) + 128, 0.0, 255.0);
                    ASSERT_NEAR(size == 4 ? half[i] : quarter[i], mean, 1.01);
                }
        }
    });
}

// The corner functions still write 8x8 samples but read only the first coefficients of the first
// rows. The block they get has values everywhere, while the full transform gets a copy with the
// rest set to zero, so a function that reads too far shows up.
TEST(JpegDct, CornersMatchTheWholeBlock) {
    forEachVariant([&](int variant) {
        const Tables tables(100);
        for (const int corner : {1, 2, 4}) {
            InverseFunction *inverse = corner == 1   ? kroiDCTQuantInv8x8LS_1x1_JPEG_16s8u_C1R
                                       : corner == 2 ? kroiDCTQuantInv8x8LS_2x2_JPEG_16s8u_C1R
                                                     : kroiDCTQuantInv8x8LS_4x4_JPEG_16s8u_C1R;
            for (int n = 0; n < 100; n++) {
                int16_t block[64], whole[64];
                uint8_t reduced[64], expected[64];
                for (int i = 0; i < 64; i++) {
                    block[i] = randomBetween(-200, 200);
                    whole[i] = i / 8 < corner && i % 8 < corner ? block[i] : 0;
                }
                ASSERT_EQ(inverse(block, reduced, 8, tables.inverse), kroStatusOk);
                ASSERT_EQ(kroiDCTQuantInv8x8LS_JPEG_16s8u_C1R(whole, expected, 8, tables.inverse), kroStatusOk);
                // The 1x1 functions and the generic variant may differ by one, and the others must
                // match exactly.
                for (int i = 0; i < 64; i++) ASSERT_NEAR(reduced[i], expected[i], corner == 1 || variant == 0 ? 1 : 0);
            }
        }
    });
}

// Where variants part by contract: ties, and products that don't fit.
TEST(JpegDct, CornerCasesByVariant) {
    forEachVariant([](int variant) {
        const bool generic = variant == 0;
        // A first coefficient of 4 adds 4 / 8 = 0.5 to each sample, so 128.5 lies right between
        // two results. The full transform goes up to 129, except in rows 3 and 4 of the variants
        // other than the generic one; the 1x1 functions give 128 everywhere.
        const auto full = decoded(kroiDCTQuantInv8x8LS_JPEG_16s8u_C1R, 8, {{0, 4}});
        for (int row = 0; row < 8; row++) EXPECT_EQ(full[8 * row], !generic && (row == 3 || row == 4) ? 128 : 129);
        EXPECT_EQ(decoded(kroiDCTQuantInv8x8LS_1x1_JPEG_16s8u_C1R, 8, {{0, 4}})[0], 128);
        EXPECT_EQ(decoded(kroiDCTQuantInv8x8To2x2LS_JPEG_16s8u_C1R, 2, {{0, 4}}),
                  generic ? (std::vector<int>{129, 129, 129, 129}) : (std::vector<int>{129, 129, 128, 128}));
        // No tie here, so all variants agree. Coefficient 1 is the lowest horizontal frequency,
        // and its mean over the left half is 100 * 0.3536 * 0.3204 = 11.33. That gives 139 on the
        // left and 117 on the right.
        EXPECT_EQ(decoded(kroiDCTQuantInv8x8To2x2LS_JPEG_16s8u_C1R, 2, {{1, 100}}),
                  (std::vector<int>{139, 117, 139, 117}));
        // 4096 / 8 = 512 is far above the range. The generic variant ends at 0 instead of 255.
        EXPECT_EQ(decoded(kroiDCTQuantInv8x8LS_JPEG_16s8u_C1R, 8, {{0, 4096}})[0], generic ? 0 : 255);

        int16_t block[64] = {200}, result[64];
        uint16_t table[64] = {200};
        ASSERT_EQ(kroiDCTQuantInv8x8_JPEG_16s_C1(block, result, table), kroStatusOk);
        EXPECT_EQ(result[0], generic ? 0 : -512);  // 40000 saturates and then wraps in q0's columns, or wraps at once
        uint8_t dst[64];
        ASSERT_EQ(kroiDCTQuantInv8x8LS_JPEG_16s8u_C1R(block, dst, 8, table), kroStatusOk);
        // The same product of 40000 has three outcomes when decoded to bytes, and variant 6
        // differs here from the other optimised ones.
        EXPECT_EQ(dst[0], generic ? 128 : variant == 6 ? 255 : 0);
        std::fill_n(table, 64, 129);
        // The product is -264192, which is beyond 16 bits too. The last sample is looked at, since
        // one coefficient has to fill the whole block.
        block[0] = -2048;
        ASSERT_EQ(kroiDCTQuantInv8x8LS_1x1_JPEG_16s8u_C1R(block, dst, 8, table), kroStatusOk);
        EXPECT_EQ(dst[63], generic ? 0 : 255);
    });
}

// Blocks with a single coefficient, which may take a shorter way.
TEST(JpegDct, SingleCoefficientsGiveTheirTransform) {
    uint16_t ones[64];
    std::fill_n(ones, 64, 1);
    forEachVariant([&](int) {
        // The low six bits of the value choose the place, for negative values too. So each of the
        // 64 places sees about 131 values, and place 0 sees all 8400.
        for (int c = -4200; c < 4200; c++)
            for (const int k : {0, (c & 63)}) {
                int16_t block[64] = {}, samples[64];
                uint8_t dst[64];
                block[k] = c;
                ASSERT_EQ(kroiDCTQuantInv8x8_JPEG_16s_C1(block, samples, ones), kroStatusOk);
                ASSERT_EQ(kroiDCTQuantInv8x8LS_JPEG_16s8u_C1R(block, dst, 8, ones), kroStatusOk);
                for (int i = 0; i < 64; i++) ASSERT_EQ(dst[i], std::clamp(samples[i] + 128, 0, 255)) << k << ": " << c;
            }
    });
}

TEST(JpegQuantiser, HoldsForEveryCoefficient) {
    forEachVariant([](int variant) {
        for (const int step : {1, 2, 3, 16, 99, 255}) {
            const uint16_t reciprocal = std::lround(32768.0 / step);
            Guarded<uint16_t> table(64);
            for (int i = 0; i < 64; i++) table.set(i, reciprocal);
            for (const int offset : {0, 1}) {
                // The generic variant, and each variant at offset 1, must give the product with
                // the reciprocal rounded to nearest, ties to even. Elsewhere the result may be off
                // by one from the true quotient.
                const bool exact = variant == 0 || offset;
                Guarded<int16_t> block(64, offset);
                // Blocks of 64 consecutive values, which together cover each 16-bit number once.
                for (int c = -32768; c < 32768; c += 64) {
                    for (int i = 0; i < 64; i++) block.set(i, c + i);
                    ASSERT_EQ(kroiQuantFwd8x8_JPEG_16s_C1I(block.data(), table.data()), kroStatusOk);
                    for (int i = 0; i < 64; i++) {
                        // The expected quotient uses the rounded reciprocal, not the step, as that
                        // is what the function is given. For step 3 it is 10923, and 32767 gives
                        // 10922.67 and so 10923, although 32767 / 3 rounds to 10922.
                        const double quotient = (c + i) * static_cast<double>(reciprocal) / 32768;
                        if (exact)
                            ASSERT_EQ(block[i], std::nearbyint(quotient)) << c + i << " / " << step;
                        else
                            ASSERT_NEAR(block[i], std::nearbyint((c + i) / static_cast<double>(step)), 1)
                                << c + i << " / " << step;
                    }
                }
            }
        }
        int16_t block[64] = {24, 8, -8, -24, 40, 4096, 16384};
        uint16_t table[64];
        // 2048 / 32768 is 1 / 16, so the first five values are ties: 1.5, 0.5, -0.5, -1.5 and 2.5.
        // The generic variant rounds them to even, the others upwards.
        std::fill_n(table, 64, 2048);
        ASSERT_EQ(kroiQuantFwd8x8_JPEG_16s_C1I(block, table), kroStatusOk);
        EXPECT_EQ(std::vector<int>(block, block + 7), variant ? (std::vector<int>{2, 1, 0, -1, 3, 256, 1024})
                                                              : (std::vector<int>{2, 0, 0, -2, 2, 256, 1024}));

        // Products beyond 16 bits, at even and odd addresses.
        std::fill_n(table, 64, 200);
        for (const int offset : {0, 1}) {
            const bool wraps = variant > 0 && offset == 0;
            Guarded<int16_t> back(64, offset);
            for (int i = 0; i < 64; i++) back.set(i, i % 3 == 0 ? 200 : i % 3 == 1 ? -200 : 100);
            ASSERT_EQ(kroiQuantInv8x8_JPEG_16s_C1I(back.data(), table), kroStatusOk);
            // The products are 40000, -40000 and 20000. Wrapping turns the first two into -25536
            // and 25536, saturating into 32767 and -32768, where the added i % 3 supplies the
            // extra one on the negative side.
            for (int i = 0; i < 64; i++)
                ASSERT_EQ(back[i], i % 3 == 2 ? 20000 : (i % 3 ? -1 : 1) * (wraps ? -25536 : 32767 + i % 3));
        }
    });
}

TEST(JpegDct12, GoesBothWays) {
    forEachVariant([](int variant) {
        for (int n = 0; n < 100; n++) {
            // Here the step counts bytes, so it stays even and is halved wherever samples are
            // indexed.
            const int step = 16 + 2 * (n % 3), offset = n % 2;
            Guarded<uint16_t> src(7 * step / 2 + 8, offset), dst(src.size(), offset);
            drawBlock(src, step / 2, 2048, 4095);
            Guarded<float> forward(64, offset), inverse(64, offset);
            for (int i = 0; i < 64; i++) {
                inverse.set(i, 1 + i % 5);
                forward.set(i, 1.0f / (1 + i % 5));
            }
            Guarded<int16_t> block(64, offset);
            ASSERT_EQ(kroiDCTQuantFwd8x8LS_JPEG_16u16s_C1R(src.data(), step, block.data(), forward.data()),
                      kroStatusOk);
            Values samples, coefficients;
            for (int i = 0; i < 64; i++) samples[i] = src[i / 8 * step / 2 + i % 8] - 2048;
            const Values exact = transformed(samples);
            for (int i = 0; i < 64; i++) {
                // Floats leave hardly any error besides the rounding, hence 0.51 without a share
                // for the transform.
                ASSERT_NEAR(block[i], exact[i] / inverse[i], 0.51);
                coefficients[i] = block[i] * inverse[i];
            }
            ASSERT_EQ(kroiDCTQuantInv8x8LS_JPEG_16s16u_C1R(block.data(), dst.data(), step, inverse.data()),
                      kroStatusOk);
            const Values back = restored(coefficients);
            for (int i = 0; i < 64; i++) {
                const double level = std::clamp(back[i] + 2048, 0.0, 4095.0);
                // The generic variant rounds to nearest. The others cut off the fraction, so their
                // results lie up to one below the level, and the expected centre moves down by a
                // half.
                ASSERT_NEAR(dst[i / 8 * step / 2 + i % 8], variant ? level - 0.5 : level, 0.51);
            }
        }

        // Beyond every integer
        const int16_t block[64] = {1};
        uint16_t dst[64];
        // Only the first coefficient is set, so the scale alone decides every sample. The product
        // fits no integer type, and still it must end at the nearest limit, or at 0 if it is not a
        // number.
        for (const auto &[scale, sample] : {std::pair{1e30f, 4095}, {-1e30f, 0}, {NAN, 0}}) {
            const float table[64] = {scale};
            ASSERT_EQ(kroiDCTQuantInv8x8LS_JPEG_16s16u_C1R(block, dst, 16, table), kroStatusOk);
            EXPECT_EQ(dst[0], sample);
            EXPECT_EQ(dst[63], sample);
        }
    });
}

// Every variant has its own arithmetic, to the last bit: sums over the results for the same blocks.
TEST(JpegDct, KeepsEveryBit) {
    const Tables tables(75);
    float steps[64], reciprocals[64];
    for (int i = 0; i < 64; i++) reciprocals[i] = 1 / (steps[i] = 1 + i % 7);
    const auto inverse = [&](InverseFunction *function) {
        // The function pointer is captured by value, because the returned lambda outlives the
        // parameter. The output has 8 bytes per row, so at most half of the result is written and
        // the rest stays zero.
        return [=, &tables](const int16_t *block, int16_t *result) {
            return function(block, reinterpret_cast<uint8_t *>(result), 8, tables.inverse);
        };
    };
    constexpr bool hasX87 = sizeof(void *) == 4;  // in q0, which then holds more digits on the way
    struct Case {
        const char *name;
        std::function<KroStatus(const int16_t *block, int16_t *result)> run;
        uint32_t sums[4];  // of q0, q1 to q4, q5, q6; 0 where the last bits are open
    };
    const Case cases[] = {
        {"samples encoded",
         [&](const int16_t *block, int16_t *result) {
             return kroiDCTQuantFwd8x8_JPEG_16s_C1(block, result, tables.forward);
         },
         {1243295371, 781705955, 1021203949, 1021203949}},
        {"bytes encoded",
         [&](const int16_t *block, int16_t *result) {
             return kroiDCTQuantFwd8x8LS_JPEG_8u16s_C1R(reinterpret_cast<const uint8_t *>(block), 9, result,
                                                        tables.forward);
         },
         {1779699847, 693750484, 693750484, 693750484}},
        {"samples decoded",
         [&](const int16_t *block, int16_t *result) {
             return kroiDCTQuantInv8x8_JPEG_16s_C1(block, result, tables.inverse);
         },
         {1386587584, 1313797380, 1313797380, 1313797380}},
        {"bytes decoded",
         inverse(kroiDCTQuantInv8x8LS_JPEG_16s8u_C1R),
         {3750521958, 1917358017, 1917358017, 467919149}},
        {"2x2 coefficients",
         inverse(kroiDCTQuantInv8x8LS_2x2_JPEG_16s8u_C1R),
         {2495452715, 3975812646, 3975812646, 3975812646}},
        {"4x4 coefficients",
         inverse(kroiDCTQuantInv8x8LS_4x4_JPEG_16s8u_C1R),
         {528843747, 3197916628, 3197916628, 3197916628}},
        {"2x2 samples",
         inverse(kroiDCTQuantInv8x8To2x2LS_JPEG_16s8u_C1R),
         {854699375, 791677057, 791677057, 791677057}},
        {"4x4 samples",
         inverse(kroiDCTQuantInv8x8To4x4LS_JPEG_16s8u_C1R),
         {3350074013, 4029935963, 4029935963, 4029935963}},
        {"12 bits encoded",
         [&](const int16_t *block, int16_t *result) {
             uint16_t samples[64];
             // Keeps the low 12 bits, which makes any value a valid sample.
             for (int i = 0; i < 64; i++) samples[i] = block[i] & 4095;
             return kroiDCTQuantFwd8x8LS_JPEG_16u16s_C1R(samples, 16, result, reciprocals);
         },
         {hasX87 ? 0 : 3928483768, 3928483768, 3051327955, 1678361909}},
        {"12 bits decoded",
         [&](const int16_t *block, int16_t *result) {
             return kroiDCTQuantInv8x8LS_JPEG_16s16u_C1R(block, reinterpret_cast<uint16_t *>(result), 16, steps);
         },
         {hasX87 ? 0 : 3526840934, 1875297353, 3139615853, 2283072523}},
    };
    forEachVariant([&](int variant) {
        for (const Case &c : cases) {
            // Every case and variant starts from the same seed and so sees the same blocks. The
            // generator's output is fixed by the C++ standard, unlike that of the distributions,
            // so it is used directly.
            std::mt19937 random(8);
            uint32_t sum = 0;
            for (int n = 0; n < 3000; n++) {
                // Values of all sizes, since it counts too what saturates and what wraps.
                int16_t block[64], result[64] = {};
                // The shift grows from 0 to 15 over 16 blocks, from the full range down to just 0
                // and -1.
                for (int16_t &v : block) v = static_cast<int16_t>(random()) >> n % 16;
                ASSERT_EQ(c.run(block, result), kroStatusOk);
                // Multiplying before each addition makes the order of the results count as well.
                // The sum wraps at 32 bits by design.
                for (const int16_t v : result) sum = sum * 16777619 + static_cast<uint16_t>(v);
            }
            // Variant 0 takes the first sum, 1 to 4 the second, 5 the third and 6 the fourth.
            const uint32_t expected = c.sums[variant == 0 ? 0 : variant < 5 ? 1 : variant - 3];
            if (expected) EXPECT_EQ(sum, expected) << c.name;
        }
    });
}

TEST(JpegDct, ChecksArgumentsInOrder) {
    forEachVariant([](int) {
        int16_t block[64] = {};
        uint8_t samples[64] = {};
        uint16_t table[64] = {};
        // Each call has several wrong arguments, and the status tells which is found first: the
        // pointers to the blocks, then the step, then the table.
        EXPECT_EQ(kroiDCTQuantFwd8x8LS_JPEG_8u16s_C1R(samples, 0, nullptr, nullptr), kroStatusNullPointer);
        EXPECT_EQ(kroiDCTQuantFwd8x8LS_JPEG_8u16s_C1R(samples, 0, block, nullptr), kroStatusBadStep);
        EXPECT_EQ(kroiDCTQuantFwd8x8LS_JPEG_8u16s_C1R(samples, 8, block, nullptr), kroStatusNullPointer);
        EXPECT_EQ(kroiDCTQuantInv8x8LS_JPEG_16s8u_C1R(block, samples, 0, nullptr), kroStatusBadStep);
        EXPECT_EQ(kroiDCTQuantInv8x8_JPEG_16s_C1(block, nullptr, table), kroStatusNullPointer);
        EXPECT_EQ(kroiQuantInv8x8_JPEG_16s_C1I(block, nullptr), kroStatusNullPointer);
    });
}

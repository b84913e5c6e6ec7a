/*
 * Calls the JPEG routines directly, each through a table indexed by variant, and compares them
 * with exported functions, with plain scalar arithmetic or with fixed results. Random input goes
 * into Guarded buffers at varying offsets, and the outputs have to match exactly, without a
 * tolerance. Some calls pass arguments that are wrong in more than one way, which fixes the order
 * of the checks. Buffers are made anew inside each variant's run, so no result carries over to the
 * next.
 */
#include "jpeg/transform/routines.h"

#include <array>
#include <cmath>

#include "made_processor.h"
#include "testing.h"

using namespace kro;

ALL_VARIANTS_OF(DCTFwd8x8StridedKernel16s)
ALL_VARIANTS_OF(DCTInv8x8StridedKernel16s)
ALL_VARIANTS_OF(DCTFwd8x8StridedKernel8u16s)
ALL_VARIANTS_OF(DCTInv8x8StridedKernel16s8u)
ALL_VARIANTS_OF(AddC8x8Kernel8u16s)
ALL_VARIANTS_OF(AddCClamp8x8Kernel16s8u)
ALL_VARIANTS_OF(DCT8x8InvLS16s8u)
ALL_VARIANTS_OF(DequantMul16s)
ALL_VARIANTS_OF(MulSatInPlace16s)
ALL_VARIANTS_OF(MulScaled16u16s)
ALL_VARIANTS_OF(ZeroWords16)
ALL_VARIANTS_OF(Convert16uTo32f)
ALL_VARIANTS_OF(Convert16sTo32f)
ALL_VARIANTS_OF(Convert32fTo16s)
ALL_VARIANTS_OF(Convert32fTo16u)
ALL_VARIANTS_OF(ScaleRound32f16s)
ALL_VARIANTS_OF(ScaleRound32f16u)
ALL_VARIANTS_OF(AddConstInPlace32f)
ALL_VARIANTS_OF(SubConstInPlace32f)
ALL_VARIANTS_OF(MulInPlace32f)
ALL_VARIANTS_OF(ThresholdReplace16u)
ALL_VARIANTS_OF(ThresholdClamp16u)
ALL_VARIANTS_OF(WidenRoi8u16u)
ALL_VARIANTS_OF(ZigzagToNatural16u)
ALL_VARIANTS_OF(ScaledReciprocal16u)
ALL_VARIANTS_OF(ScaledReciprocalInPlace16u)

namespace {

// The cast cuts off any fraction, so Products rounds with nearbyint before it calls this. The
// lower bound wins if low exceeds high and v lies under low.
int clamped(double v, int low, int high) { return static_cast<int>(v < low ? low : v > high ? high : v); }

}  // namespace

// The transforms of whole blocks, which the exports' tests hold to every bit, with rows anywhere in an image.
TEST(JpegRoutines, BlocksInImages) {
    forEachVariant([](int variant) {
        uint16_t ones[64], reciprocals[64];
        std::fill_n(ones, 64, 1);
        // 32768 is what ScaledReciprocal16u gives for a divisor of 1, so quantizing with this
        // table leaves the coefficients as the transform made them, and the export can serve as
        // reference for the bare kernels.
        std::fill_n(reciprocals, 64, 32768);
        for (const int step : {8, 19, -11}) {
            // A negative step walks from the bottom row up, so the pointer starts at the last row
            // in memory: with -11, first is 77 and the eighth row begins at 77 - 7 * 11 = 0.
            const int first = step < 0 ? -7 * step : 0, width = std::abs(step);
            Guarded<uint8_t> bytes(7 * width + 8, 1), decodedBytes(7 * width + 8, 3);
            Guarded<int16_t> samples(7 * width + 8, 1), decoded(7 * width + 8, 2);
            int16_t block[64], coefficients[64], expected[64];
            bytes.fillRandom(0, 255);
            for (int i = 0; i < 64; i++) {
                block[i] = bytes[first + i / 8 * step + i % 8];
                samples.set(first + i / 8 * step + i % 8, block[i]);
            }
            kroiDCTQuantFwd8x8_JPEG_16s_C1(block, expected, reciprocals);
            DCTFwd8x8StridedKernel8u16sOf[variant](bytes.data() + first, step, coefficients);
            EXPECT_EQ(std::memcmp(coefficients, expected, 128), 0);
            DCTFwd8x8StridedKernel16sOf[variant](samples.data() + first, 2 * step, coefficients);
            EXPECT_EQ(std::memcmp(coefficients, expected, 128), 0);

            // The first coefficient is 8 times the mean, as the flat block below shows with 128
            // and 1024. Taking 300 away lowers the samples by about 37, so dark ones fall below 0
            // and the 8-bit kernel has to clamp them.
            coefficients[0] -= 300;
            kroiDCTQuantInv8x8_JPEG_16s_C1(coefficients, expected, ones);
            DCTInv8x8StridedKernel16sOf[variant](coefficients, decoded.data() + first, 2 * step);
            DCTInv8x8StridedKernel16s8uOf[variant](coefficients, decodedBytes.data() + first, step);
            for (int i = 0; i < 64; i++) {
                const int place = first + i / 8 * step + i % 8;
                ASSERT_EQ(decoded[place], expected[i]);
                ASSERT_EQ(decodedBytes[place], clamped(expected[i], 0, 255));
            }

            // Only the low 16 bits of the constant count, and the sum wraps instead of saturating:
            // a sample of 100 gives 32800, stored as -32736.
            AddC8x8Kernel8u16sOf[variant](bytes.data() + first, step, coefficients, 0x10000 + 32700);
            for (int i = 0; i < 64; i++) ASSERT_EQ(coefficients[i], static_cast<int16_t>(block[i] + 32700));
        }
        uint8_t flat[64], out[64];
        int16_t block[64];
        std::fill_n(flat, 64, 128);
        DCTFwd8x8StridedKernel8u16sOf[variant](flat, 8, block);
        for (int i = 0; i < 64; i++) EXPECT_EQ(block[i], i ? 0 : 1024);

        // 128 is added first, then the lower bound is applied and the upper one last. So -120
        // becomes 8 and is raised to 16, 32767 wraps to -32641 and ends at 0, and with bounds of
        // 300 and 50 the sum goes up to 300 and down to 50.
        for (const auto &[sample, low, high, result] : {std::array{-129, 0, 255, 0},
                                                        {127, 0, 255, 255},
                                                        {32767, 0, 255, 0},  // the sum wraps
                                                        {-120, 16, 235, 16},
                                                        {120, 16, 235, 235},
                                                        {0, 300, 50, 50}}) {
            std::fill_n(block, 64, sample);
            AddCClamp8x8Kernel16s8uOf[variant](block, out, 8, 128, low, high);
            EXPECT_EQ(out[0], result);
            EXPECT_EQ(out[63], result);
        }
        std::fill_n(block, 64, 0);
        // A lone first coefficient of 800 decodes to 100 everywhere. Adding 50 gives 150, cut to
        // the upper bound of 140, while adding 20 gives 120, which stays.
        block[0] = 800;
        EXPECT_EQ(DCT8x8InvLS16s8uOf[variant](block, out, 8, 50, 0, 140), kroStatusOk);
        EXPECT_EQ(out[63], 140);
        EXPECT_EQ(DCT8x8InvLS16s8uOf[variant](block, out, 8, 20, 0, 140), kroStatusOk);
        EXPECT_EQ(out[63], 120);
        EXPECT_EQ(DCT8x8InvLS16s8uOf[variant](block, nullptr, 0, 20, 0, 140), kroStatusNullPointer);
        EXPECT_EQ(DCT8x8InvLS16s8uOf[variant](block, out, 0, 20, 0, 140), kroStatusBadStep);
    });
}

TEST(JpegRoutines, Products) {
    forEachVariant([](int variant) {
        for (int length = 1; length < 70; length += 1 + length / 10) {
            Guarded<uint16_t> table(length, length % 3);
            Guarded<int16_t> values(length, length % 4), products(length, length % 5);
            for (int scale = -20; scale <= 40; scale++) {
                table.fillRandom(0, 65535);
                values.fillRandom(-32768, 32767);
                // A random factor is hardly ever 0, so one is planted for the negative scales: a
                // zero shifted up must stay 0 and not saturate.
                if (scale < 0) table.set(0, 0);
                ASSERT_EQ(MulScaled16u16sOf[variant](table.data(), values.data(), products.data(), length, scale), 0);
                // A double holds the product exactly and ldexp only moves its exponent, so the one
                // rounding is that of nearbyint, to even in the default mode. Clamping comes after
                // it.
                for (int i = 0; i < length; i++)
                    ASSERT_EQ(products[i],
                              clamped(std::nearbyint(std::ldexp(1.0 * table[i] * values[i], -scale)), -32768, 32767))
                        << table[i] << " * " << values[i] << " / 2^" << scale;
            }
            // The same memory now holds signed factors: set stores a negative one modulo 65536 and
            // the casts bring it back. Products reach 90000 either way, so both limits of 16 bits
            // can be hit.
            auto *const factors = reinterpret_cast<int16_t *>(table.data());
            for (int i = 0; i < length; i++) table.set(i, randomBetween(-300, 300));
            values.fillRandom(-300, 300);
            ASSERT_EQ(DequantMul16sOf[variant](values.data(), factors, products.data(), length), 0);
            for (int i = 0; i < length; i++)
                ASSERT_EQ(products[i], clamped(values[i] * static_cast<int16_t>(table[i]), -32768, 32767));
            // The second argument is input and output here, and must end up equal to what
            // DequantMul16s wrote. So products has to stay untouched until the comparison.
            ASSERT_EQ(MulSatInPlace16sOf[variant](factors, values.data(), length), 0);
            ASSERT_EQ(std::memcmp(values.data(), products.data(), 2 * length), 0);
            ASSERT_EQ(ZeroWords16Of[variant](values.data(), length), 0);
            for (int i = 0; i < length; i++) ASSERT_EQ(values[i], 0);
        }
        // A positive scale divides by a power of two, a negative one multiplies. 16384 / 2^15 is
        // 0.5 and goes to the even 0, 49152 / 2^15 is 1.5 and goes to 2, and 9 * -3 * 2^15 is
        // -884736, which saturates. The factor 65535 has to count as unsigned, or the first two
        // products would be 0.
        for (const auto &[t, c, scale, product] : {std::array{65535, 32767, 31, 1},
                                                   {65535, -32768, 31, -1},
                                                   {9, -3, -15, -32768},
                                                   {1, 1, -14, 16384},
                                                   {1, -1, -15, -32768},
                                                   {16384, 1, 15, 0},
                                                   {49152, 1, 15, 2},
                                                   {1, -3, 1, -2}}) {
            const auto table = static_cast<uint16_t>(t);
            auto value = static_cast<int16_t>(c);
            EXPECT_EQ(MulScaled16u16sOf[variant](&table, &value, &value, 1, scale), kroStatusOk);
            EXPECT_EQ(value, product) << t << " * " << c << " / 2^" << scale;
        }
        int16_t value = 5;
        // A null pointer is reported before the zero length, and these refused calls must leave
        // value alone.
        EXPECT_EQ(DequantMul16sOf[variant](&value, nullptr, &value, 0), kroStatusNullPointer);
        EXPECT_EQ(MulSatInPlace16sOf[variant](&value, &value, 0), kroStatusBadSize);
        EXPECT_EQ(ZeroWords16Of[variant](&value, 0), kroStatusBadSize);
        EXPECT_EQ(value, 5);
    });
}

TEST(JpegRoutines, Numbers) {
    struct Case {
        float value, scale;
        int as16s, as16u;
    };
    // Halves go to the even neighbour, results are clamped to the range of the target and NaN
    // becomes 0. So 32767.5 is 32768 as unsigned but stops at 32767 as signed, and -2.5 gives -2
    // or 0.
    const Case cases[] = {{2.5f, 1, 2, 2},
                          {3.5f, 1, 4, 4},
                          {-0.5f, 1, 0, 0},
                          {-2.5f, 1, -2, 0},
                          {32767.5f, 1, 32767, 32768},
                          {70000, 1, 32767, 65535},
                          {-40000, 1, -32768, 0},
                          {INFINITY, 1, 32767, 65535},
                          {-INFINITY, 1, -32768, 0},
                          {NAN, 1, 0, 0},
                          {3, 0.5f, 2, 2},
                          {5, 0.5f, 2, 2},
                          // Rounded to float, the product would be 2.5.
                          {0x1.000002p0f, 0x1.400002p1f, 3, 3}};
    forEachVariant([&](int variant) {
        for (const Case &c : cases) {
            SCOPED_TRACE(c.value);
            Guarded<float> src(3, 1);
            Guarded<int16_t> words(3, 1);
            Guarded<uint16_t> unsignedWords(3, 1);
            for (int i = 0; i < 3; i++) src.set(i, c.value);
            ScaleRound32f16sOf[variant](src.data(), words.data(), 3, c.scale);
            ScaleRound32f16uOf[variant](src.data(), unsignedWords.data(), 3, c.scale);
            for (int i = 0; i < 3; i++) {
                EXPECT_EQ(words[i], c.as16s);
                EXPECT_EQ(unsignedWords[i], c.as16u);
            }
            if (c.scale != 1) continue;
            EXPECT_EQ(Convert32fTo16sOf[variant](src.data(), words.data(), 3), kroStatusOk);
            EXPECT_EQ(Convert32fTo16uOf[variant](src.data(), unsignedWords.data(), 3), kroStatusOk);
            EXPECT_EQ(words[2], c.as16s);
            EXPECT_EQ(unsignedWords[2], c.as16u);
        }
        int16_t words[2] = {-32768, 7};
        const uint16_t unsignedWords[2] = {65535, 7};
        float numbers[2];
        EXPECT_EQ(Convert16sTo32fOf[variant](words, numbers, 2), kroStatusOk);
        EXPECT_EQ(numbers[0], -32768);
        EXPECT_EQ(Convert16uTo32fOf[variant](unsignedWords, numbers, 2), kroStatusOk);
        EXPECT_EQ(numbers[0], 65535);
        // These calls build on each other: 65535 and 7 lose 2048 to become 63487 and -2041, then
        // 0.5 makes the first 63487.5, which a float holds exactly, and the next call squares it
        // in place.
        EXPECT_EQ(SubConstInPlace32fOf[variant](2048, numbers, 2), kroStatusOk);
        EXPECT_EQ(numbers[1], -2041);
        EXPECT_EQ(AddConstInPlace32fOf[variant](0.5f, numbers, 2), kroStatusOk);
        EXPECT_EQ(numbers[0], 63487.5f);
        EXPECT_EQ(MulInPlace32fOf[variant](numbers, numbers, 1), kroStatusOk);
        EXPECT_EQ(numbers[0], 63487.5f * 63487.5f);
        // By IEEE rules -0 + 0 gives +0, so the sign survives only if adding 0 leaves the array
        // untouched. A zero length is refused even with that constant.
        numbers[0] = -0.0f;
        EXPECT_EQ(AddConstInPlace32fOf[variant](0, numbers, 1), kroStatusOk);
        EXPECT_TRUE(std::signbit(numbers[0]));
        EXPECT_EQ(AddConstInPlace32fOf[variant](0, numbers, 0), kroStatusBadSize);
        EXPECT_EQ(Convert32fTo16sOf[variant](nullptr, words, 0), kroStatusNullPointer);
    });
}

TEST(JpegRoutines, Thresholds) {
    forEachVariant([](int variant) {
        for (const int width : {1, 2, 5, 17}) {
            const int step = 2 * width + 3;  // every other row lies at an odd address
            Guarded<uint8_t> src(2 * step + 2 * width, width % 3), dst(2 * step + 2 * width, width % 2);
            src.fillRandom(0, 255);
            src.set(0, 30000 % 256), src.set(1, 30000 / 256);  // the threshold itself stays
            // Builds a 16-bit sample from its two bytes, low one first, since odd rows don't lie
            // at an address fit for a uint16_t.
            const auto sample = [&](const Guarded<uint8_t> &image, int x, int y) {
                return image[y * step + 2 * x] | image[y * step + 2 * x + 1] << 8;
            };
            // Mode 0 writes 7 for what is below the threshold, mode 4 for what is above it.
            for (const int mode : {0, 4}) {
                ASSERT_EQ(ThresholdReplace16uOf[variant](reinterpret_cast<uint16_t *>(src.data()), step,
                                                         reinterpret_cast<uint16_t *>(dst.data()), step, width, 3,
                                                         30000, 7, mode),
                          kroStatusOk);
                for (int y = 0; y < 3; y++)
                    for (int x = 0; x < width; x++) {
                        const int v = sample(src, x, y);
                        ASSERT_EQ(sample(dst, x, y), (mode ? v > 30000 : v < 30000) ? 7 : v);
                    }
            }
        }
        uint16_t samples[3] = {4095, 4096, 65535};
        EXPECT_EQ(ThresholdClamp16uOf[variant](samples, 6, samples, 6, 3, 1, 4095, 4), kroStatusOk);
        EXPECT_EQ(samples[2], 4095);
        // The mode is tested first, then the pointers, the size and last the steps. Each call
        // mends what the one before it was refused for, and the loop makes one step 0 at a time,
        // so that both are seen to be tested.
        EXPECT_EQ(ThresholdClamp16uOf[variant](nullptr, 0, samples, 0, 0, 1, 0, 1), common::kroStatusInternalGuard);
        EXPECT_EQ(ThresholdClamp16uOf[variant](nullptr, 0, samples, 0, 0, 1, 0, 4), kroStatusNullPointer);
        EXPECT_EQ(ThresholdClamp16uOf[variant](samples, 0, samples, 0, 0, 1, 0, 4), kroStatusBadSize);
        for (const int step : {0, 2})
            EXPECT_EQ(ThresholdClamp16uOf[variant](samples, step, samples, 2 - step, 1, 1, 0, 4), kroStatusBadStep);
    });
}

// Small regions, and some that a cache of 1 MiB can't hold.
TEST(JpegRoutines, WidenedRegions) {
    const MadeProcessor made(0, {identified(3), {2, {0x7C01, 0, 0, 0}}});
    forEachVariant([](int variant) {
        // The last two regions read about 700,000 bytes and write twice as many, more than the
        // 1,048,576 of the cache. The odd step of 2003 puts every other row at an odd distance
        // from the first.
        const struct {
            int width, height, srcStep, dstStep;
        } regions[] = {{8, 8, 8, 16}, {8, 8, 8, 20}, {8, 8, 11, 16},          {7, 3, 9, 17},
                       {1, 9, 1, 2},  {5, 1, 5, 10}, {1000, 700, 1000, 2000}, {1001, 700, 1004, 2003}};
        for (const auto &[width, height, srcStep, dstStep] : regions)
            for (const int offset : {0, 1, 6}) {
                Guarded<uint8_t> src(srcStep * (height - 1) + width, offset),
                    dst(dstStep * (height - 1) + 2 * width, offset);
                src.fillRandom(0, 255);
                ASSERT_EQ(WidenRoi8u16uOf[variant](src.data(), srcStep, reinterpret_cast<uint16_t *>(dst.data()),
                                                   dstStep, width, height),
                          kroStatusOk);
                for (int y = 0; y < height; y++) {
                    for (int x = 0; x < width; x++)
                        if (dst[y * dstStep + 2 * x] != src[y * srcStep + x] || dst[y * dstStep + 2 * x + 1] != 0)
                            FAIL() << "row " << y << ", column " << x;
                    // dst was never filled, so the bytes between rows are still 0 unless the
                    // routine wrote past a row. The last row is left out because the buffer ends
                    // with its last sample.
                    if (y < height - 1)
                        for (int i = 2 * width; i < dstStep; i++) ASSERT_EQ(dst[y * dstStep + i], 0);
                }
            }
        uint8_t byte = 1;
        uint16_t word = 2;
        EXPECT_EQ(WidenRoi8u16uOf[variant](&byte, 0, nullptr, 0, 0, 1), kroStatusNullPointer);
        EXPECT_EQ(WidenRoi8u16uOf[variant](&byte, 0, &word, 0, 0, 1), kroStatusBadSize);
        EXPECT_EQ(WidenRoi8u16uOf[variant](&byte, 0, &word, 2, 1, 1), kroStatusBadStep);
    });
}

TEST(JpegRoutines, Reciprocals) {
    forEachVariant([](int variant) {
        struct Case {
            uint16_t value, divisor;
            int quotient;
            KroStatus status;
        };
        // Quotients are rounded to nearest, halves to even: 32768 / 3 is 10922.67 and gives 10923,
        // 255 / 30 is 8.5 and gives 8. 32768 / 65535 lies just above a half, where variant 0 gives
        // 0 and the others 1. Division by 0 gives 65535, or 0 for 0 / 0, and the status tells of
        // it.
        for (const Case &c :
             {Case{32768, 1, 32768, 0}, Case{32768, 3, 10923, 0}, Case{32768, 255, 129, 0},
              Case{32768, 65535, variant ? 1 : 0, 0}, Case{255, 30, 8, 0}, Case{32768, 0, 65535, kroStatusDivideByZero},
              Case{0, 0, 0, kroStatusDivideByZero}, Case{0, 9, 0, 0}}) {
            uint16_t table[9];
            std::fill_n(table, 9, 2);
            // The divisor under test sits among twos, so a 0 there must not spoil the entries
            // after it. The ninth entry lies past a group of eight and expects half of value;
            // 127.5 from 255 rounds to 128, hence the added 1.
            table[4] = c.divisor;
            uint16_t quotients[9];
            EXPECT_EQ(ScaledReciprocal16uOf[variant](table, c.value, quotients, 9), c.status);
            EXPECT_EQ(quotients[4], c.quotient) << c.value << " / " << c.divisor;
            EXPECT_EQ(quotients[8], c.value / 2 + (c.value == 255));
            EXPECT_EQ(ScaledReciprocalInPlace16uOf[variant](c.value, table, 9), c.status);
            EXPECT_EQ(std::memcmp(table, quotients, sizeof table), 0);
        }
        uint16_t word = 3, natural[64], zigzag[64];
        EXPECT_EQ(ScaledReciprocalInPlace16uOf[variant](0, nullptr, 0), kroStatusNullPointer);
        EXPECT_EQ(ScaledReciprocalInPlace16uOf[variant](0, &word, 0), kroStatusBadSize);
        // With zigzag[i] = i the output shows where each natural position lies in the zigzag, so
        // its second row begins with 2.
        for (int i = 0; i < 64; i++) zigzag[i] = i;
        EXPECT_EQ(ZigzagToNatural16uOf[variant](zigzag, natural), kroStatusOk);
        EXPECT_EQ(std::vector<int>(natural, natural + 9), (std::vector<int>{0, 1, 5, 6, 14, 15, 27, 28, 2}));
        EXPECT_EQ(ZigzagToNatural16uOf[variant](zigzag, nullptr), kroStatusNullPointer);
    });
}

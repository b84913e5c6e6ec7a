/*
 * Checks the DV decoder from the bit stream to pixels: Huffman decoding of segments, the 2-4-8
 * transform, weighting, and the layouts of macroblocks. CallersTables supplies the scans and
 * codes, SegmentWriter makes a segment of chosen bits, and Decoded runs the decoder on it and
 * keeps the blocks with their info words. Results are compared with values worked out by hand,
 * with a transform in floating point, or with those of variant 0. Where variant 0 rounds or
 * overflows differently, the tests pin both results. Guarded buffers surround most of the data.
 */
#include <algorithm>
#include <cmath>
#include <map>

#include "dv/code_table.h"
#include "testing.h"

namespace {

// The built-in codes as a caller lists them, which is what q0 needs.
struct CallersTables {
    uint32_t scans[128];
    DVHuffmanTable *table = nullptr;

    CallersTables() {
        std::copy_n(kro::common::dv::DVScanTables, 128, scans);
        // The first list stops at 480, where nine-bit indices begin with 1111. The second holds
        // what follows that prefix and stops at 448, where three more ones would begin: seven ones
        // are the escape, which isn't listed.
        const std::vector<int32_t> codes = list(0, 0, 480), after1111 = list(512, 4, 448);
        EXPECT_EQ(kroiInitAllocHuffmanTable_DV_32u(codes.data(), after1111.data(), &table), kroStatusOk);
    }
    // The object owns the table, so it must outlive each decoding that uses it.
    ~CallersTables() { EXPECT_EQ(kroiFreeHuffmanTable_DV_32u(table), kroStatusOk); }

  private:
    // Turns a lookup table back into a list: a header of three numbers, then for each length from
    // 1 to 9 a count and that many triples of code, run and amplitude. An entry holds the length
    // in its low byte, the run above it and 64 times the amplitude in its upper half. The table's
    // lengths include the prefix, the list's don't.
    static std::vector<int32_t> list(int first, int prefix, int count) {
        const uint32_t *entries = kro::common::dv::kDVCodeTable.entry + first;
        std::vector<int32_t> result = {9, 0, 0};
        for (int length = 1; length <= 9; length++) {
            std::vector<int32_t> codes;
            // A code of a given length fills 1 << (9 - length) neighbouring entries, so these
            // steps meet each code once. With length 3 the step is 64, and index 128 gives code 2.
            for (int i = 0; i < count; i += 1 << (9 - length))
                if (static_cast<int>(entries[i] & 255) == length + prefix)
                    codes.insert(codes.end(), {i >> (9 - length), static_cast<int32_t>(entries[i] >> 8 & 255),
                                               static_cast<int16_t>(entries[i] >> 16) / 64});
            result.push_back(codes.size() / 3);
            result.insert(result.end(), codes.begin(), codes.end());
        }
        return result;
    }
};

// Holds one segment decoded: five macroblocks of 6 blocks, or of 8 for DV100, with 64 coefficients
// and one info word per block. The constructor expects success, even from damaged data.
struct Decoded {
    Guarded<int16_t> blocks;
    Guarded<uint32_t> info;

    Decoded(bool dv100, const uint8_t *segment, const uint32_t *scans, const DVHuffmanTable *table)
        : blocks(64 * (dv100 ? 40 : 30), 1), info(dv100 ? 40 : 30, 1) {
        const auto decode = dv100 ? kroiHuffmanDecodeSegment_DV100_8u16s : kroiHuffmanDecodeSegment_DV_8u16s;
        EXPECT_EQ(decode(segment, scans, table, blocks.data(), info.data()), kroStatusOk);
    }
};

// Writes bits into a segment's blocks.
struct SegmentWriter {
    Guarded<uint8_t> bytes{400};

    // Takes the position in bits from the start of the segment, highest bit of a byte first. It
    // only sets ones, so the zeros in bits rely on that place being still clear.
    void put(int at, const std::string &bits) {
        for (const char bit : bits) {
            if (bit == '1') bytes.set(at / 8, bytes[at / 8] | 0x80 >> at % 8);
            at++;
        }
    }
};

}  // namespace

TEST(DvSegment, ReadsHeadersCodesAndBorrowedBits) {
    const CallersTables tables;
    const std::string end = "0110", escape = "1111111";
    forEachVariant([&](int) {
        SegmentWriter segment;
        // Within the 80 bytes of a macroblock these are the starts of its blocks: four of 14
        // bytes, then two of 10. An end code after the 12 header bits leaves a block empty. The
        // first two blocks of macroblock 0 are skipped, as they are written below and bits can't
        // be cleared.
        for (int m = 0; m < 5; m++)
            for (const int offset : {4, 18, 32, 46, 60, 70})
                if (m || offset > 18) segment.put((80 * m + offset) * 8 + 12, end);
        // The low four bits, 5, come back at bit 16 of the info words of this macroblock.
        segment.bytes.set(3, 0xF5);
        // A 2-4-8 block of class 2: DC 1, amplitude 1.
        segment.put(4 * 8,
                    "000000001"
                    "1"
                    "10"
                    "000" +
                        end);
        // More codes than a block holds: 8 of 16 bits, of which the last starts in the block and ends in the one
        // before.
        std::string codes;
        for (int i = 0; i < 8; i++)
            codes += escape + (i == 7 ? "11111111"
                                        "1"
                                      : "00000010"
                                        "0");
        codes += end;
        // The block has 112 bits, of which 12 are its header, so 100 bits of the codes fit here.
        segment.put(18 * 8,
                    "100000000"
                    "0"
                    "00" +
                        codes.substr(0, 100));
        // The other 32 bits go into the room that block 0 leaves: its header, one code of 3 bits
        // and the end take 12 + 3 + 4 = 19.
        segment.put(4 * 8 + 19, codes.substr(100));

        const Decoded d(false, segment.bytes.data(), tables.scans, tables.table);
        // DC is scaled by 128 and amplitudes by 64. In a 2-4-8 block the first amplitude lands at
        // 32, the start of the half that holds differences.
        EXPECT_EQ(d.blocks[0], 128);
        EXPECT_EQ(d.blocks[32], 64);
        EXPECT_EQ(d.info[0], 5u << 16 | 1u << 8 | 1u << 6 | 2u << 4 | 1);
        // The DC bits 100000000 are -256 in nine bits, and -256 * 128 just fits into 16 bits.
        EXPECT_EQ(d.blocks[64], -32768);
        EXPECT_EQ(d.blocks[64 + 1], 128);
        // The eighth amplitude is -255, so -255 * 64 = -16320. It proves that the borrowed bits
        // were joined on correctly.
        EXPECT_EQ(d.blocks[64 + kro::common::dv::DVScanTables[8]], -16320);
        EXPECT_EQ(d.info[1], 5u << 16 | 8u << 8 | 1);
        EXPECT_EQ(d.info[29], 1u);
    });
}

TEST(DvSegment, VariantsAgreeOnDamagedData) {
    const CallersTables tables;
    std::vector<std::vector<int16_t>> expected;
    forEachVariant([&](int variant) {
        // Every variant gets the same sequence of segments, so that segment n can be compared.
        // Variant 0 has to run first, since it fills expected.
        randomSource().seed(1);
        for (int n = 0; n < 400; n++) {
            Guarded<uint8_t> segment(400);
            // Odd segments combine two random bytes with AND, which leaves about a quarter of the
            // bits set and so gives other codes than even noise does.
            for (int i = 0; i < 400; i++) segment.set(i, randomBetween(0, 255) & (n % 2 ? randomBetween(0, 255) : 255));
            // Of every four segments the last two are decoded as DV100, so both forms meet both
            // kinds of noise.
            const Decoded d(n % 4 > 1, segment.data(), tables.scans, tables.table);
            std::vector<int16_t> result;
            for (size_t i = 0; i < d.blocks.size(); i++) result.push_back(d.blocks[i]);
            // Only the lower half of the info words is compared.
            for (size_t i = 0; i < d.info.size(); i++) result.push_back(d.info[i] & 0xFFFF);
            if (variant == 0)
                expected.push_back(result);
            else
                ASSERT_EQ(result, expected[n]) << "segment " << n;
        }
    });
}

TEST(DvSegment, IncompleteTablesDoNoHarm) {
    forEachVariant([](int) {
        for (int n = 0; n < 200; n++) {
            // Widths whose tables are smaller than the decoders read, and codes that nobody meant.
            std::vector<int32_t> codes = {n % 2 ? 9 : 0x108, 0, 0};
            for (int length = 1; length <= 9; length++) {
                const int count = randomBetween(0, 3);
                codes.push_back(count);
                for (int i = 0; i < 3 * count; i++) codes.push_back(randomBetween(INT32_MIN, INT32_MAX));
            }
            DVHuffmanTable *table;
            ASSERT_EQ(kroiInitAllocHuffmanTable_DV_32u(codes.data(), codes.data(), &table), kroStatusOk);
            uint32_t scans[128];
            // Scan entries take any 32-bit value, so a decoder that used one unchecked as an index
            // would leave the block.
            for (uint32_t &s : scans) s = randomBetween<uint32_t>(0, UINT32_MAX);
            Guarded<uint8_t> segment(400);
            segment.fillRandom(0, 255);
            Decoded(n % 3 == 0, segment.data(), scans, table);
            kroiFreeHuffmanTable_DV_32u(table);
        }
        // A width of 17 is refused in either list. The second order matters too, because the first
        // list is accepted before the failure.
        const int32_t wide[20] = {17}, narrow[] = {9, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
        // Starts as a pointer that isn't null, so that the check below shows it was cleared.
        auto *table = reinterpret_cast<DVHuffmanTable *>(8);
        EXPECT_EQ(kroiInitAllocHuffmanTable_DV_32u(wide, narrow, &table), kroStatusNoMemory);
        EXPECT_EQ(kroiInitAllocHuffmanTable_DV_32u(narrow, wide, &table), kroStatusNoMemory);
        EXPECT_EQ(table, nullptr);
        EXPECT_EQ(kroiFreeHuffmanTable_DV_32u(nullptr), kroStatusNullPointer);
    });
}

TEST(Dv2x4x8, MatchesTheTransform) {
    const double pi = std::acos(-1.0);
    forEachVariant([&](int variant) {
        for (int n = 0; n < 200; n++) {
            Guarded<int16_t> block(64, n % 3);
            block.fillRandom(-128, 127);
            double samples[64], exact[64] = {};
            for (int i = 0; i < 64; i++) samples[i] = block[i];
            // Positions below 32 take the sum of two neighbouring lines and the others their
            // difference, each as 4 rows of 8 frequencies. A flat block of 100 gives 64 * 100 / 8
            // = 800 at position 0 and zeros elsewhere.
            for (int k = 0; k < 64; k++)
                for (int i = 0; i < 4; i++)
                    for (int x = 0; x < 8; x++) {
                        const int u = k % 8, h = k / 8 % 4;
                        const double even = samples[16 * i + x], odd = samples[16 * i + 8 + x];
                        exact[k] += (k < 32 ? even + odd : even - odd) * std::cos((2 * i + 1) * h * pi / 8) *
                                    std::cos((2 * x + 1) * u * pi / 16) * (u ? 1 : std::sqrt(0.5)) *
                                    (h ? 1 : std::sqrt(0.5)) / 4;
                    }
            ASSERT_EQ(kroiDCT2x4x8Frw_16s_C1I(block.data()), kroStatusOk);
            for (int i = 0; i < 64; i++) ASSERT_NEAR(block[i], exact[i], variant ? 1 : 1.5);
            ASSERT_EQ(kroiDCT2x4x8Inv_16s_C1I(block.data()), kroStatusOk);
            for (int i = 0; i < 64; i++) ASSERT_NEAR(block[i], samples[i], 2);
        }

        // Overshoot of a coarse quantiser: white stays white.
        int16_t sharp[64] = {-20};
        sharp[40] = 173, sharp[41] = -212, sharp[42] = -637;
        ASSERT_EQ(kroiDCT2x4x8Inv_16s_C1I(sharp), kroStatusOk);
        EXPECT_EQ(std::vector<int>(sharp, sharp + 8), (std::vector<int>{-158, -71, 55, 153, 172, 110, 11, -62}));
        int last = INT32_MIN;
        // Rising DC must never give a falling sample, as a sum that wrapped would. Variant 0 is
        // held to this for half the range only.
        for (int dc = variant ? -32768 : -16384; dc < (variant ? 32768 : 16384); dc += 64) {
            int16_t flat[64] = {static_cast<int16_t>(dc)};
            ASSERT_EQ(kroiDCT2x4x8Inv_16s_C1I(flat), kroStatusOk);
            ASSERT_GE(flat[63], last);
            last = flat[63];
        }
    });
}

// Where q0 and the others round differently, and sums that fill 16 bits.
TEST(Dv2x4x8, PinsEveryBit) {
    const struct {
        std::map<int, int> coefficients;
        int row;
        std::vector<int> expected, q0;  // q0's where they differ
    } inverse[] = {
        {{{0, 12}}, 5, std::vector<int>(8, 2), {}},
        {{{32, 800}}, 1, std::vector<int>(8, -100), {}},
        {{{1, 100}}, 4, {17, 15, 10, 3, -3, -10, -15, -17}, {17, 15, 10, 4, -3, -10, -15, -17}},
        {{{9, 100}}, 2, {9, 8, 5, 2, -2, -5, -8, -9}, {}},
        {{{5, 1000}, {24, 1000}}, 0, {166, -106, 102, 215, -79, 33, 241, -31}, {}},
        {{{9, 100}}, 7, {-23, -19, -13, -4, 5, 13, 19, 23}, {-23, -19, -13, -5, 5, 13, 19, 23}},
        {{{1, 832}, {3, 706}, {5, 472}, {7, 166}}, 0, {300, 0, 0, 0, 0, 0, 0, -300}, {}},
    };
    const std::vector<int> forward[] = {{13, 17, 16, 15, 13, 10, 7, 3},
                                        {16, 23, 21, 19, 16, 13, 9, 5},
                                        {13, 17, 16, 15, 13, 10, 7, 3},
                                        {7, 9, 9, 8, 7, 5, 4, 2}};
    // Widens one line of eight to int, so that a failure prints as a list.
    const auto row = [](const int16_t *block, int row) {
        return std::vector<int>(block + 8 * row, block + 8 * row + 8);
    };
    forEachVariant([&](int variant) {
        for (const auto &c : inverse) {
            int16_t block[64] = {};
            for (const auto &[place, value] : c.coefficients) block[place] = value;
            kroiDCT2x4x8Inv_16s_C1I(block);
            EXPECT_EQ(row(block, c.row), variant || c.q0.empty() ? c.expected : c.q0) << &c - inverse;
        }
        int16_t corner[64] = {100}, inner[64] = {};
        kroiDCT2x4x8Frw_16s_C1I(corner);
        for (int i = 0; i < 8; i++) EXPECT_EQ(row(corner, i), forward[i % 4]) << i;
        inner[9] = -37;
        kroiDCT2x4x8Frw_16s_C1I(inner);
        const int left[] = {-5, -6, -5, variant ? -3 : -2, 5, 6, 5, 2};
        for (int i = 0; i < 8; i++) EXPECT_EQ(inner[8 * i], left[i]) << i;
    });
}

TEST(DvBlocks, WeighAndCount) {
    forEachVariant([](int variant) {
        Guarded<int16_t> block(64, 1), weights(64, 1);
        const int16_t values[] = {-33, 192, -192, 63, -1, 255 * 64}, factors[] = {0, 40, 40, 32, 33, 100};
        for (int i = 0; i < 6; i++) {
            block.set(i, values[i]);
            weights.set(i, factors[i]);
        }
        uint32_t zeros;
        ASSERT_EQ(kroiCountZeros8x8_16s_C1(block.data(), &zeros), kroStatusOk);
        // Six of the 64 values were set, and none of them to zero.
        EXPECT_EQ(zeros, 58u);
        block.set(63, 192);
        weights.set(63, 40);
        ASSERT_EQ(kroiQuantWeightBlockInv_DV100_16s_C1I(block.data(), weights.data(), 5), kroStatusOk);
        // Except at position 0, the value is shifted right by 6, multiplied by the weight and the
        // factor 5, and divided by 32, rounding down: 192 gives 3 * 40 * 5 / 32 = 18, and -192
        // gives -19. Position 0 isn't weighted, as its weight of 0 doesn't clear it.
        const int expected[] = {-2, 18, -19, 0, -6, 3984};
        for (int i = 0; i < 6; i++) EXPECT_EQ(block[i], expected[i]);
        EXPECT_EQ(block[63], 18);
        block.set(5, 255 * 64);
        ASSERT_EQ(kroiQuantWeightBlockInv_DV100_16s_C1I(block.data(), weights.data(), 200), kroStatusOk);
        // The product is 159375, beyond 16 bits. Variant 0 keeps the low bits, 28303, while the
        // others give -32768.
        EXPECT_EQ(block[5], variant ? -32768 : static_cast<int16_t>(255 * 200 * 100 / 32));
    });
}

TEST(DvMacroblocks, RowsPairsAndEnds) {
    forEachVariant([](int variant) {
        Guarded<int16_t> samples(8 * 64 * 5, 1);
        samples.fillRandom(-150, 150);
        // Samples are centred on 0 and reach past the range of a byte on both sides, so both ends
        // of the clamp are used.
        const auto byte = [](int v) { return std::clamp(v + 128, 0, 255); };
        const auto at = [&](int block, int row, int column) { return samples[block * 64 + row * 8 + column]; };
        // Variant 0 rounds halves towards zero and the others round down: a sum of -3 gives -1 or
        // -2.
        const auto between = [&](int a, int b) { return variant ? (a + b) >> 1 : (a + b) / 2; };

        // The null in the fourth place ends the work with kroStatusOk. The pointer behind it is
        // valid, so areas 3 and 4 being untouched shows that nothing is skipped over.
        const int16_t *src[5] = {samples.data(), samples.data() + 384, samples.data() + 768, nullptr, samples.data()};
        Guarded<uint8_t> picture(5 * 8 * 64, 1);
        uint8_t *dst[5];
        for (int m = 0; m < 5; m++) dst[m] = picture.data() + m * 512 + 7 * 64;  // bottom up
        ASSERT_EQ(kroiYCrCb411ToYCbCr422_5MBDV_16s8u_P3C2R(src, dst, -64), kroStatusOk);
        for (int y = 0; y < 8; y++)
            for (int x = 0; x < 32; x++) {
                // One chroma sample serves four pixels: the first two take it as it is, the others
                // its mean with the next, and the last column is its own neighbour. Even pixels
                // carry block 5 and odd ones block 4.
                const int k = x / 4, chroma = x % 2 ? 4 : 5, c = at(6 + chroma, y, k),
                          next = at(6 + chroma, y, std::min(k + 1, 7));
                const uint8_t *p = picture.data() + 512 + (7 - y) * 64 + 2 * x;
                ASSERT_EQ(p[0], byte(at(6 + x / 8, y, x % 8)));
                ASSERT_EQ(p[1], byte(x % 4 < 2 ? c : between(c, next))) << x << ", " << y;
            }
        for (int i = 3 * 512; i < 5 * 512; i++) ASSERT_EQ(picture[i], 0);

        ASSERT_EQ(kroiYCrCb411ToYCbCr422_EdgeDV_16s8u_P3C2R(samples.data(), picture.data(), 32), kroStatusOk);
        for (int y = 0; y < 16; y++) {
            // Byte 29 is the chroma of pixel 14. The upper eight lines use columns 0 to 3 of the
            // chroma block and the lower ones 4 to 7, so column 3 or 7 is the last.
            ASSERT_EQ(picture[32 * y + 29], byte(at(5, y % 8, y / 8 * 4 + 3)));  // the last sample repeats
            ASSERT_EQ(picture[32 * y + 2], byte(at(y / 8 * 2, y % 8, 1)));
        }

        // The other layouts, by the block of each pixel's Y and the block and row of its chroma
        const auto check = [&](const char *layout, int area, int height, auto lumaBlock, auto chromaBlock,
                               auto chromaRow) {
            for (int y = 0; y < height; y++)
                for (int x = 0; x < 16; x++) {
                    const uint8_t *p = picture.data() + area * 512 + 32 * y + 2 * x;
                    ASSERT_EQ(p[0], byte(at(lumaBlock(x, y), y % 8, x % 8))) << layout << x << ", " << y;
                    ASSERT_EQ(p[1], byte(at(chromaBlock(x % 2), chromaRow(y), x / 2))) << layout << x << ", " << y;
                }
        };
        const auto sameRow = [](int y) { return y; };
        for (int m = 0; m < 5; m++) {
            src[m] = samples.data() + m * 6 * 64;
            dst[m] = picture.data() + m * 512;
        }
        ASSERT_EQ(kroiYCrCb420ToYCbCr422_5MBDV_16s8u_P3C2R(src, dst, 32), kroStatusOk);
        for (int m = 0; m < 5; m++)
            check(
                "420: ", m, 16, [=](int x, int y) { return 6 * m + y / 8 * 2 + x / 8; },
                [=](int isCr) { return 6 * m + 5 - isCr; }, [](int y) { return y / 4 * 2 + y % 2; });
        ASSERT_EQ(kroiYCrCb422ToYCbCr422_5MBDV_16s8u_P3C2R(src, dst, 32), kroStatusOk);
        for (int m = 0; m < 5; m++)
            check(
                "422: ", m, 8, [=](int x, int) { return 6 * m + x / 8 * 2; },
                [=](int isCr) { return 6 * m + 5 - isCr; }, sameRow);
        uint8_t *halves[10];
        // Two halves of 256 bytes share an area: the first five fill the upper parts, which are
        // compared below, and the other five the lower.
        for (int i = 0; i < 10; i++) halves[i] = picture.data() + i % 5 * 512 + i / 5 * 256;
        ASSERT_EQ(kroiYCrCb422ToYCbCr422_10HalvesMB16x8_DV100_16s8u_P3C2R(samples.data(), halves, 32), kroStatusOk);
        for (int i = 0; i < 5; i++)
            check(
                "DV100: ", i, 8, [=](int x, int) { return i / 2 * 8 + i % 2 * 2 + x / 8; },
                [=](int isCr) { return i / 2 * 8 + 6 - 2 * isCr + i % 2; }, sameRow);

        // A null entry ends all but the 4:1:1 form with an error, after what stands before it.
        uint8_t *areas[10] = {picture.data()};
        dst[1] = nullptr;
        // Here the destination is null. For 4:1:1 that is an error, unlike the null source above.
        EXPECT_EQ(kroiYCrCb411ToYCbCr422_5MBDV_16s8u_P3C2R(src, dst, 64), kroStatusNullPointer);
        EXPECT_EQ(kroiYCrCb420ToYCbCr422_5MBDV_16s8u_P3C2R(src, dst, 32), kroStatusNullPointer);
        EXPECT_EQ(kroiYCrCb422ToYCbCr422_5MBDV_16s8u_P3C2R(src, dst, 32), kroStatusNullPointer);
        EXPECT_EQ(kroiYCrCb422ToYCbCr422_10HalvesMB16x8_DV100_16s8u_P3C2R(samples.data(), areas, 32),
                  kroStatusNullPointer);
        // Chroma from block 6 is the DV100 layout, so the last call wrote its first half before it
        // met the null.
        EXPECT_EQ(picture[32 + 1], byte(at(6, 1, 0)));
    });
}

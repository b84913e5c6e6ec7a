/*
 * Checks the row functions for TIFF data: packing and unpacking PackBits, and splitting 16-bit
 * samples into planes of high and low bytes. Packed rows are first compared with packets written
 * out by hand, then random rows are packed and unpacked again and must come back unchanged. Both
 * PackBits functions take a position that they advance, so calls can follow one another through a
 * buffer. Variant 0, the generic one, may choose other packets than the rest, and the expectations
 * differ accordingly.
 */
#include "testing.h"

using Bytes = std::vector<uint8_t>;

TEST(TiffRows, PackBitsPackets) {
    forEachVariant([](int variant) {
        struct Case {
            Bytes row, generic, others;
        };
        Bytes steps(200), packets;
        for (int i = 0; i < 200; i++) steps[i] = i;
        // A packet holds at most 128 literals and its header is their count less one. The 200
        // steps thus become 127, the bytes 0 to 127, then 71 and the bytes 128 to 199. The 71 goes
        // in first, since the header in front would shift its place.
        packets = steps;
        packets.insert(packets.begin() + 128, 71);
        packets.insert(packets.begin(), 127);
        const Case cases[] = {
            {{1}, {0, 1}, {}},
            {{1, 1}, {0xFF, 1}, {}},
            {{1, 2, 3, 3, 4, 5}, {5, 1, 2, 3, 3, 4, 5}, {}},
            {{1, 2, 3, 3, 4, 4, 5}, {1, 1, 2, 0xFF, 3, 0xFF, 4, 0, 5}, {6, 1, 2, 3, 3, 4, 4, 5}},
            {{1, 2, 3, 3, 4, 4}, {1, 1, 2, 0xFF, 3, 0xFF, 4}, {3, 1, 2, 3, 3, 0xFF, 4}},
            {{1, 2, 3, 3, 3}, {1, 1, 2, 0xFE, 3}, {}},
            {{1, 2, 2, 3, 3, 4, 5, 5, 6, 6},  // grows by a fifth, which is the most
             {0, 1, 0xFF, 2, 0xFF, 3, 0, 4, 0xFF, 5, 0xFF, 6},
             {7, 1, 2, 2, 3, 3, 4, 5, 5, 0xFF, 6}},
            {Bytes(300, 7), {0x81, 7, 0x81, 7, 0xD5, 7}, {}},
            {steps, packets, {}},
        };
        for (const Case &c : cases) {
            const Bytes &expected = variant && !c.others.empty() ? c.others : c.generic;
            const int32_t size = expected.size();
            // The position starts at 3, so size + 3 is an exact fit. With one byte less the call
            // has to fail and leave the position inside the buffer.
            for (const int32_t room : {size + 3, size + 2}) {
                Guarded<uint8_t> dst(room);
                int32_t position = 3;
                const KroStatus status =
                    kroiPackBitsRow_TIFF_8u_C1(c.row.data(), c.row.size(), dst.data(), &position, room);
                EXPECT_EQ(status, room == size + 3 ? kroStatusOk : kroStatusRunOverflow);
                if (status) EXPECT_LT(position, room);
                if (!status) EXPECT_EQ(Bytes(dst.data() + 3, dst.data() + position), expected);
            }
        }
    });
}

TEST(TiffRows, PackBitsBothWays) {
    forEachVariant([](int variant) {
        uint8_t byte = 0;
        int32_t start = 0;
        EXPECT_EQ(kroiPackBitsRow_TIFF_8u_C1(&byte, 0, &byte, &start, 1), kroStatusBadSize);
        for (int round = 0; round < 300; round++) {
            // Mostly runs, and some rows of long literals with a pair here and there
            const int32_t length = randomBetween(1, 700), repeated = round % 3 ? randomBetween(50, 86) : 2;  // in 100
            // The least room that must do for any row. For 700 bytes that is 706 in the other
            // variants, one header per 128 literals, and 841 in the generic one, whose short
            // packets cost more.
            const int32_t room = length + (variant ? (length + 127) / 128 : length / 5 + 1);
            Guarded<uint8_t> row(length), packed(room), back(length);
            for (int32_t i = 0; i < length; i++)
                row.set(i, i && randomBetween(0, 99) < repeated ? row[i - 1] : randomBetween(0, round % 2 ? 1 : 255));
            int32_t size = 0, position = 0;
            ASSERT_EQ(kroiPackBitsRow_TIFF_8u_C1(row.data(), length, packed.data(), &size, packed.size()), kroStatusOk);
            ASSERT_EQ(kroiUnpackBitsRow_TIFF_8u_C1(packed.data(), &position, size, back.data(), length), kroStatusOk);
            ASSERT_EQ(position, size);
            ASSERT_EQ(std::memcmp(row.data(), back.data(), length), 0);

            // Damaged packets stay within the row.
            Guarded<uint8_t> damaged(randomBetween(1, 50)), shortRow(randomBetween(1, 200));
            damaged.fillRandom(0, 255);
            position = 0;
            // The status is dropped, since random bytes may fill the row or break off.
            kroiUnpackBitsRow_TIFF_8u_C1(damaged.data(), &position, damaged.size(), shortRow.data(), shortRow.size());
        }
        struct Case {
            Bytes src;
            int length;
            KroStatus status;
            int position;
        };
        // In turn: 0x80 is skipped as a packet without data; six literals are announced but four
        // are left; a run of four meets a row of two; a run lacks its value; a full row ends the
        // call before the next packet; the source ends with the row half full. A packet that fails
        // leaves the position just behind its header.
        for (const Case &c : {Case{{0x80, 0, 9}, 1, kroStatusOk, 3}, Case{{5, 1, 2, 3, 4}, 6, kroStatusRunOverflow, 1},
                              Case{{0xFD, 1}, 2, kroStatusRunOverflow, 1}, Case{{0xFD}, 9, kroStatusRunOverflow, 1},
                              Case{{0, 1, 0, 2}, 1, kroStatusOk, 2}, Case{{0, 1}, 2, kroStatusRunOverflow, 2}}) {
            uint8_t row[9];
            int32_t position = 0;
            EXPECT_EQ(kroiUnpackBitsRow_TIFF_8u_C1(c.src.data(), &position, c.src.size(), row, c.length), c.status);
            EXPECT_EQ(position, c.position);
        }
    });
}

TEST(TiffRows, BytePlanes) {
    forEachVariant([](int) {
        for (int length = 1; length < 70; length++) {
            Guarded<uint16_t> row(length, length % 2), back(length, (length + 1) % 2);
            Guarded<uint8_t> high(length, length % 5), low(length, length % 3);
            row.fillRandom(0, 65535);
            uint8_t *planes[] = {high.data(), low.data()};
            ASSERT_EQ(kroiSplitRow_TIFF_16u8u_C1(row.data(), planes, length), kroStatusOk);
            ASSERT_EQ(kroiJoinRow_TIFF_8u16u_C1(planes, back.data(), length), kroStatusOk);
            for (int i = 0; i < length; i++) {
                // The first plane takes the high bytes, whatever the byte order of the machine.
                ASSERT_EQ(high[i] << 8 | low[i], row[i]);
                ASSERT_EQ(back[i], row[i]);
            }
            ASSERT_EQ(kroiSplitRow_TIFF_16u8u_C1(row.data(), planes, 0), kroStatusBadStep);
            ASSERT_EQ(kroiJoinRow_TIFF_8u16u_C1(planes, row.data(), 0), kroStatusBadStep);
        }
    });
}

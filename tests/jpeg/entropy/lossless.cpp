/*
 * Checks both halves of lossless JPEG: turning rows of samples into differences and back, and
 * Huffman coding of those differences. Prediction is compared with a plain scalar formula, then
 * undone to get the samples again. For the coding, calls for one difference at a time produce the
 * reference stream, which the call for whole rows has to match byte for byte before it is decoded
 * again. Coder state is passed from call to call and has to start as zeros for each stream. The
 * last test decodes a handmade stream with sizes that the other tests do not reach.
 */
#include <array>

#include "jpeg_file.h"
#include "testing.h"

namespace {

// The prediction for column i, as ITU-T T.81, table H.1, with signed samples.
int predict(int predictor, int left, int above, int aboveLeft) {
    // All seven are computed in int, so sums of 16-bit samples cannot overflow, and predictor 1 to
    // 7 picks one. The shifts round down, not towards zero: with left = 0, above = -3 and
    // aboveLeft = 0, predictor 5 gives -2.
    const int predictions[] = {left,
                               above,
                               aboveLeft,
                               left + above - aboveLeft,
                               left + ((above - aboveLeft) >> 1),
                               above + ((left - aboveLeft) >> 1),
                               (left + above) >> 1};
    return predictions[predictor - 1];
}

// Zeroed storage that converts to the pointer the encoder calls take. Use one object for a whole
// stream, since bits that do not fill a byte have to carry over to the next call.
struct EncodeState {
    int32_t words[262] = {};
    operator EncodeHuffmanState *() { return reinterpret_cast<EncodeHuffmanState *>(words); }
};

}  // namespace

TEST(JpegLossless, Prediction) {
    forEachVariant([](int) {
        for (int length = 1; length < 70; length++) {
            Guarded<int16_t> above(length, length % 3), row(length, length % 5), differences(length, length % 2),
                back(length);
            above.fillRandom(-32768, 32767);
            row.fillRandom(-32768, 32767);
            for (int predictor = 1; predictor <= 7; predictor++) {
                ASSERT_EQ(kroiDiffPredRow_JPEG_16s_C1(row.data(), above.data(), differences.data(), length, predictor),
                          0);
                ASSERT_EQ(kroiReconstructPredRow_JPEG_16s_C1(differences.data(), above.data(), back.data(), length,
                                                             predictor),
                          0);
                for (int i = 0; i < length; i++) {
                    // Column 0 has no left neighbour and takes the sample above, whatever the
                    // predictor. The differences are modulo 65536: sample 32767 with prediction
                    // -32768 gives 65535, stored as -1, and adding -1 to -32768 wraps back to
                    // 32767.
                    const int prediction = i ? predict(predictor, row[i - 1], above[i], above[i - 1]) : above[0];
                    ASSERT_EQ(differences[i], static_cast<int16_t>(row[i] - prediction))
                        << predictor << ", column " << i;
                    ASSERT_EQ(back[i], row[i]);
                }
            }
            // The prediction of the first sample is 2^(P - Pt - 1).
            for (const auto [P, Pt, first] :
                 {std::array{8, 0, 128}, {12, 2, 512}, {16, 0, 32768}, {8, 8, 0}, {2, 18, 32768}}) {
                // For P = 12 and Pt = 2 the first prediction is 2^9 = 512. The last two cases have
                // negative exponents; their values are those of a shift count modulo 32, cut to 16
                // bits: -1 becomes 31 and leaves 0, -17 becomes 15 and gives 32768.
                ASSERT_EQ(kroiDiffPredFirstRow_JPEG_16s_C1(row.data(), differences.data(), length, P, Pt), 0);
                ASSERT_EQ(kroiReconstructPredFirstRow_JPEG_16s_C1(differences.data(), back.data(), length, P, Pt), 0);
                for (int i = 0; i < length; i++) {
                    // After the first sample this row is predicted from the left alone, as there
                    // is no row above.
                    ASSERT_EQ(differences[i], static_cast<int16_t>(row[i] - (i ? row[i - 1] : first)));
                    ASSERT_EQ(back[i], row[i]);
                }
            }
        }
        int16_t row[4] = {};
        // Each call has one argument just outside its range: predictor 0 and 8, precision 17, a
        // negative point transform, and an empty row.
        EXPECT_EQ(kroiDiffPredRow_JPEG_16s_C1(row, row, row + 2, 2, 0), kroStatusBadArgument);
        EXPECT_EQ(kroiDiffPredRow_JPEG_16s_C1(row, row, row + 2, 2, 8), kroStatusBadArgument);
        EXPECT_EQ(kroiDiffPredFirstRow_JPEG_16s_C1(row, row + 2, 2, 17, 0), kroStatusBadArgument);
        EXPECT_EQ(kroiDiffPredFirstRow_JPEG_16s_C1(row, row + 2, 2, 16, -1), kroStatusBadArgument);
        EXPECT_EQ(kroiDiffPredFirstRow_JPEG_16s_C1(row, row + 2, 0, 16, 0), kroStatusBadSize);
    });
}

// Rows of 1 to 4 components, and the same differences one by one.
TEST(JpegLossless, CodedDifferences) {
    forEachVariant([](int) {
        for (int components = 1; components <= 5; components++)
            for (int round = 0; round < 10; round++) {
                // With five components the fifth has null pointers for source and tables, and the
                // row calls are expected to handle the first four and succeed.
                const int length = randomBetween(1, 100), used = std::min(components, 4);
                Guarded<int16_t> rows[4] = {Guarded<int16_t>(length, 0), Guarded<int16_t>(length, 1),
                                            Guarded<int16_t>(length, 2), Guarded<int16_t>(length, 3)};
                HuffmanTable tables[4] = {};
                const int16_t *src[5] = {};
                const EncodeHuffmanSpec *encoders[5] = {};
                const DecodeHuffmanSpec *decoders[5] = {};
                for (int c = 0; c < used; c++) {
                    // The range varies from -1 to 0 up to all 16-bit values, so that tables with
                    // few and with many sizes occur.
                    const int limit = 1 << randomBetween(0, 15);
                    rows[c].fillRandom(-limit, limit - 1);
                    if (round < 2) rows[c].set(0, -32768);  // the only difference without a value
                    // Each component gets a table from its own statistics, so every size that
                    // occurs in its row has a code.
                    uint32_t counts[256] = {};
                    for (int i = 0; i < length; i++)
                        kroiGetHuffmanStatisticsOne_JPEG_16s_C1(rows[c].data() + i, counts);
                    kroiEncodeHuffmanRawTableInit_JPEG_8u(counts, tables[c].bits, tables[c].vals);
                    tables[c].build();
                    src[c] = rows[c].data();
                    encoders[c] = tables[c].encoder();
                    decoders[c] = tables[c].decoder();
                }
                // A code has at most 16 bits and its value at most 15, so a difference fits 4
                // bytes, or 8 if each is 0xFF and gets a stuffed zero. The 9 are spare.
                std::vector<uint8_t> one(length * 4 * 8 + 9);
                EncodeState state;
                int32_t size = 0;
                // Column by column, and all components within a column: the order of an
                // interleaved scan, which the row call has to reproduce.
                for (int i = 0; i < length; i++)
                    for (int c = 0; c < used; c++)
                        ASSERT_EQ(kroiEncodeHuffmanOne_JPEG_16s1u_C1(src[c] + i, one.data(), one.size(), &size,
                                                                     encoders[c], state, 0),
                                  kroStatusOk);
                // The final argument 1 flushes the bits still held in the state; no source or
                // table is needed for that.
                ASSERT_EQ(kroiEncodeHuffmanOne_JPEG_16s1u_C1(nullptr, one.data(), one.size(), &size, nullptr, state, 1),
                          0);

                // Without room for the row nothing happens; then there is just enough.
                Guarded<uint8_t> dst(size);
                int32_t position = 0;
                const auto encode = [&](int32_t room, int32_t flush) {
                    return kroiEncodeHuffmanRow_JPEG_16s1u_P4C1(src, length, components, dst.data(), room, &position,
                                                                encoders, state, flush);
                };
                // A refused row must leave position and state as they were, or the retry below
                // would not give the same bytes. Tiny streams are left out, as the room would be
                // zero or negative.
                if (size > 3) {
                    ASSERT_EQ(encode(size - 3, 0), kroStatusBitstreamEnd);
                    ASSERT_EQ(position, 0);
                }
                ASSERT_EQ(encode(size, 0), kroStatusOk);
                // The rows are passed again, but a flushing call codes none of them: position ends
                // at size.
                ASSERT_EQ(encode(size, 1), kroStatusOk);
                ASSERT_EQ(position, size);
                ASSERT_EQ(std::memcmp(dst.data(), one.data(), size), 0);

                Guarded<int16_t> back[4] = {Guarded<int16_t>(length, 3), Guarded<int16_t>(length, 2),
                                            Guarded<int16_t>(length, 1), Guarded<int16_t>(length, 0)};
                int16_t *decoded[4] = {back[0].data(), back[1].data(), back[2].data(), back[3].data()};
                int32_t words[6] = {}, marker = 0;
                auto *decodeState = reinterpret_cast<DecodeHuffmanState *>(words);
                position = 0;
                // Odd rounds decode whole rows, even rounds single differences, both from the same
                // bytes and with a state that starts as zeros.
                if (round % 2)
                    ASSERT_EQ(kroiDecodeHuffmanRow_JPEG_1u16s_C1P4(dst.data(), size, &position, decoded, length,
                                                                   components, &marker, decoders, decodeState),
                              kroStatusOk);
                else
                    for (int i = 0; i < length; i++)
                        for (int c = 0; c < used; c++)
                            ASSERT_EQ(kroiDecodeHuffmanOne_JPEG_1u16s_C1(dst.data(), size, &position, decoded[c] + i,
                                                                         &marker, decoders[c], decodeState),
                                      kroStatusOk);
                for (int c = 0; c < used; c++) ASSERT_EQ(std::memcmp(decoded[c], src[c], 2 * length), 0);
            }
    });
}

// Sizes above 16 stand for -32768 too.
TEST(JpegLossless, LargeSizes) {
    forEachVariant([](int) {
        // One code each of 1, 2 and 3 bits: 0 is size 16, 10 is size 17 and 110 is size 1.
        HuffmanTable table{{1, 1, 1}, {16, 17, 1}, {}, {}};
        table.build();
        const uint8_t src[] = {0b0'10'110'1'0, 0xFF};  // 16, 17, 1 with its value, 16
        const int16_t expected[] = {-32768, -32768, 1, -32768};
        int32_t words[6] = {}, marker = 0, position = 0;
        for (const int16_t e : expected) {
            int16_t difference;
            // The source size is 1, so the 0xFF lies outside the stream. The four differences use
            // up exactly the 8 bits before it, and only size 1 is followed by a value bit.
            ASSERT_EQ(kroiDecodeHuffmanOne_JPEG_1u16s_C1(src, 1, &position, &difference, &marker, table.decoder(),
                                                         reinterpret_cast<DecodeHuffmanState *>(words)),
                      kroStatusOk);
            EXPECT_EQ(difference, e);
        }
    });
}

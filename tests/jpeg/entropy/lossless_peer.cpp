// Lossless files of ours are read by libavcodec, and its files by us.
extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/opt.h>
}

#include <algorithm>

#include "jpeg_file.h"
#include "testing.h"

namespace {

using Bytes = std::vector<uint8_t>;
using Plane = std::vector<int16_t>;

// Both have to stay below 256, because the frame header below writes their high bytes as 0.
constexpr int kWidth = 75, kHeight = 31;

struct Frame {
    AVFrame *frame = av_frame_alloc();
    ~Frame() { av_frame_free(&frame); }
    AVFrame *operator->() { return frame; }
};

// Owns context and packet, so it must not be copied. Data that a test assigns to the packet
// directly stays with the test, as no reference-counted buffer goes with it.
struct Codec {
    AVCodecContext *context;
    AVPacket *packet = av_packet_alloc();
    explicit Codec(const AVCodec *codec) : context(avcodec_alloc_context3(codec)) {}
    ~Codec() {
        avcodec_free_context(&context);
        av_packet_free(&packet);
    }
};

void putSegment(Bytes &file, int marker, const Bytes &content) {
    // The length field counts its own two bytes but not the marker: 6 bytes of content are written
    // as 0, 8, high byte first.
    const int size = content.size() + 2;
    file.insert(file.end(), {0xFF, uint8_t(marker), uint8_t(size >> 8), uint8_t(size)});
    file.insert(file.end(), content.begin(), content.end());
}

// Works in two passes, since the Huffman table is made from the statistics of all differences and
// has to stand in the file before the coded data.
Bytes writeFile(const Plane &plane, int precision, int predictor) {
    Plane differences(plane.size());
    uint32_t counts[256] = {};
    for (int y = 0; y < kHeight; y++) {
        const int16_t *row = &plane[y * kWidth];
        int16_t *dst = &differences[y * kWidth];
        if (y)
            kroiDiffPredRow_JPEG_16s_C1(row, row - kWidth, dst, kWidth, predictor);
        else
            kroiDiffPredFirstRow_JPEG_16s_C1(row, dst, kWidth, precision, 0);
    }
    for (const int16_t d : differences) kroiGetHuffmanStatisticsOne_JPEG_16s_C1(&d, counts);
    HuffmanTable table{};
    kroiEncodeHuffmanRawTableInit_JPEG_8u(counts, table.bits, table.vals);
    table.build();

    // The 0 in front of the table stands for class 0, table 0, which the scan header then refers
    // to.
    Bytes file = {0xFF, 0xD8}, dht = {0};
    table.write(dht);
    // 0xC3 is the lossless Huffman frame, here with one component sampled 1x1. In the scan header
    // of such a frame the predictor takes the place of the spectral start.
    putSegment(file, 0xC3, {uint8_t(precision), 0, kHeight, 0, kWidth, 1, 1, 0x11, 0});
    putSegment(file, 0xC4, dht);
    putSegment(file, 0xDA, {1, 1, 0, uint8_t(predictor), 0, 0});
    int32_t position = file.size(), words[262] = {};
    auto *state = reinterpret_cast<EncodeHuffmanState *>(words);
    // Room for the worst case of 8 bytes per difference; the file is cut to the used size after
    // coding.
    file.resize(position + 8 * plane.size());
    const EncodeHuffmanSpec *spec = table.encoder();
    // The extra turn at y == kHeight only flushes. Its row pointer is just past the differences
    // and must not be read.
    for (int y = 0; y <= kHeight; y++) {
        const int16_t *row = differences.data() + y * kWidth;
        EXPECT_EQ(kroiEncodeHuffmanRow_JPEG_16s1u_P4C1(&row, kWidth, 1, file.data(), file.size(), &position, &spec,
                                                       state, y == kHeight),
                  kroStatusOk);
    }
    file.resize(position);
    file.insert(file.end(), {0xFF, 0xD9});
    return file;
}

}  // namespace

TEST(JpegLosslessPeer, ReadsOurFiles) {
    forEachVariant([](int) {
        for (const int precision : {8, 16})
            for (int predictor = 1; predictor <= 7; predictor++) {
                // Predictors 5 to 7 take samples as signed, unlike libavcodec, which also expects value bits behind
                // size 16.
                const int limit = precision == 16 && predictor > 4 ? 32767 : (1 << precision) - 1;
                Plane plane(kWidth * kHeight);
                // Values rise slowly from 1 and stay within limit: for limit 255, i = 1000 and
                // noise 20 it is 1 + 37020 * 255 / 90000 = 105. Starting at 1 matters for 16 bits,
                // where a first sample of 0 against the prediction 32768 would have size 16.
                // Samples above 32767 wrap to negative in the plane.
                for (size_t i = 0; i < plane.size(); i++)
                    plane[i] = 1 + (i * 37 + randomBetween(0, 40)) * limit / 90000 % limit;
                Bytes file = writeFile(plane, precision, predictor);
                const int size = file.size();
                // libavcodec may read past the end of its input and wants zeroed padding there.
                // The packet size leaves the padding out.
                file.resize(size + AV_INPUT_BUFFER_PADDING_SIZE);

                Codec decoder(avcodec_find_decoder(AV_CODEC_ID_MJPEG));
                ASSERT_EQ(avcodec_open2(decoder.context, nullptr, nullptr), 0);
                decoder.packet->data = file.data();
                decoder.packet->size = size;
                Frame frame;
                ASSERT_EQ(avcodec_send_packet(decoder.context, decoder.packet), 0);
                ASSERT_EQ(avcodec_receive_frame(decoder.context, frame.frame), 0);
                for (int y = 0; y < kHeight; y++)
                    for (int x = 0; x < kWidth; x++) {
                        // Samples take one byte or two, low byte first, so x * precision / 8 is x
                        // or 2x. Rows are linesize apart, which can be more than their width. The
                        // cast to unsigned undoes the wrap in the plane.
                        const uint8_t *p = frame->data[0] + y * frame->linesize[0] + x * precision / 8;
                        ASSERT_EQ(precision == 8 ? p[0] : p[0] | p[1] << 8,
                                  static_cast<uint16_t>(plane[y * kWidth + x]))
                            << precision << " bits, predictor " << predictor << ", row " << y << ", column " << x;
                    }
            }
    });
}

TEST(JpegLosslessPeer, FilesReadByUs) {
    Codec encoder(avcodec_find_encoder(AV_CODEC_ID_LJPEG));
    encoder.context->width = kWidth;
    encoder.context->height = kHeight;
    encoder.context->pix_fmt = AV_PIX_FMT_BGR24;
    encoder.context->time_base = {1, 25};
    Frame frame;
    // av_frame_get_buffer works out the allocation from size and format, so these come first.
    frame->width = kWidth;
    frame->height = kHeight;
    frame->format = AV_PIX_FMT_BGR24;
    ASSERT_EQ(av_frame_get_buffer(frame.frame, 0), 0);
    for (int i = 0; i < kHeight * frame->linesize[0]; i++) frame->data[0][i] = i / 9 + randomBetween(0, 20);
    ASSERT_EQ(avcodec_open2(encoder.context, nullptr, nullptr), 0);
    ASSERT_EQ(avcodec_send_frame(encoder.context, frame.frame), 0);
    ASSERT_EQ(avcodec_receive_packet(encoder.context, encoder.packet), 0);

    const uint8_t *src = encoder.packet->data;
    const int32_t size = encoder.packet->size;
    // Indexed by table class and then by number, as in the byte that precedes each table in the
    // file.
    HuffmanTable tables[2][4];
    const DecodeHuffmanSpec *specs[3] = {};
    int predictor = 0;
    // Skips the two bytes of the start marker. The loop then goes from segment to segment, and
    // after the scan header start is the first byte of coded data.
    int32_t start = 2;
    for (uint8_t marker = 0; marker != 0xDA;) {
        marker = src[start + 1];
        // The length counts from its own first byte, two behind the marker, so the content begins
        // at 4 and the segment ends at 2 plus the length. One segment can hold several tables.
        const uint8_t *p = src + start + 4, *end = src + start + 2 + (src[start + 2] << 8 | src[start + 3]);
        start = end - src;
        while (marker == 0xC4 && p < end) p = tables[*p >> 4][*p & 3].read(p + 1);
        if (marker != 0xDA) continue;
        // After the component count come pairs of component number and table selectors, whose high
        // half picks the class 0 table. Three pairs fill bytes 1 to 6, which puts the predictor at
        // 7.
        for (int c = 0; c < 3; c++) specs[c] = tables[0][p[2 + 2 * c] >> 4].decoder();
        predictor = p[7];
    }
    forEachVariant([&](int) {
        // Each variant decodes the stream from its beginning, so position and state are set up
        // anew here.
        int32_t position = start, marker = 0, words[6] = {};
        Plane differences(3 * kWidth), above(3 * kWidth), rows(3 * kWidth);
        int16_t *dst[] = {&differences[0], &differences[kWidth], &differences[2 * kWidth]};
        for (int y = 0; y < kHeight; y++) {
            ASSERT_EQ(kroiDecodeHuffmanRow_JPEG_1u16s_C1P4(src, size, &position, dst, kWidth, 3, &marker, specs,
                                                           reinterpret_cast<DecodeHuffmanState *>(words)),
                      kroStatusOk);
            for (int c = 0; c < 3; c++) {
                int16_t *row = &rows[c * kWidth];
                if (y)
                    kroiReconstructPredRow_JPEG_16s_C1(dst[c], &above[c * kWidth], row, kWidth, predictor);
                else
                    kroiReconstructPredFirstRow_JPEG_16s_C1(dst[c], row, kWidth, 9, 0);
                // The encoder makes 9-bit samples of the colours, and takes differences modulo 512.
                for (int x = 0; x < kWidth; x++) {
                    const uint8_t *p = frame->data[0] + y * frame->linesize[0] + 3 * x;
                    // Pixels are stored blue, green, red. For 200, 100, 50 the samples are 450 >>
                    // 2 = 112, 100 + 256 = 356 and -50 + 256 = 206.
                    const int expected[] = {(p[0] + 2 * p[1] + p[2]) >> 2, p[0] - p[1] + 256, p[2] - p[1] + 256};
                    // Our rows are reconstructed modulo 65536, so a sample can be off by a
                    // multiple of 512; the mask removes that, turning -12 into 500.
                    ASSERT_EQ(row[x] & 511, expected[c]);
                }
            }
            // Only after all three components are done may the row become the one above. The copy
            // keeps the unmasked values, as the next prediction needs them.
            above = rows;
        }
    });
}

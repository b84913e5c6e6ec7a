// Whole frames of DV beside libavcodec's decoder on one thread. Ours ends in packed pixels, and a plain loop between
// our functions dequantises.
#include <benchmark/benchmark.h>
#include <kro/kro.h>

#include <algorithm>
#include <cmath>
#include <vector>

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace {

// Times the decoding of one 720 x 576 DV frame. encodedFrame has libavcodec encode a synthetic
// picture, and both benchmarks decode such a packet. kro goes through it segment by segment:
// Huffman decoding into 30 blocks, scaling, an inverse transform for each block, then packing into
// 4:2:2. These steps hand on their results in blocks and info, so their order is fixed.
constexpr int kWidth = 720, kHeight = 576;

AVCodecContext *open(bool encoder) {
    const AVCodec *codec =
        encoder ? avcodec_find_encoder(AV_CODEC_ID_DVVIDEO) : avcodec_find_decoder(AV_CODEC_ID_DVVIDEO);
    AVCodecContext *c = avcodec_alloc_context3(codec);
    // The fields have to be set before avcodec_open2, which configures the codec from them.
    c->width = kWidth;
    c->height = kHeight;
    c->pix_fmt = AV_PIX_FMT_YUV420P;
    c->time_base = {1, 25};
    c->flags |= AV_CODEC_FLAG_INTERLACED_DCT;
    c->thread_count = 1;
    avcodec_open2(c, codec, nullptr);
    return c;
}

AVPacket *encodedFrame() {
    AVCodecContext *encoder = open(true);
    AVFrame *frame = av_frame_alloc();
    frame->width = kWidth;
    frame->height = kHeight;
    frame->format = AV_PIX_FMT_YUV420P;
    av_frame_get_buffer(frame, 0);
    // Chroma planes are half as wide and high, 360 x 288. Values stay between 28 and 228, so they
    // fit a byte. Rows are linesize apart, which may exceed the width.
    for (int plane = 0; plane < 3; plane++)
        for (int y = 0; y < kHeight / (plane ? 2 : 1); y++)
            for (int x = 0; x < kWidth / (plane ? 2 : 1); x++)
                frame->data[plane][y * frame->linesize[plane] + x] =
                    128 + 60 * std::sin(x / 11.0) + 40 * std::cos(x * y / 900.0);
    AVPacket *packet = av_packet_alloc();
    avcodec_send_frame(encoder, frame);
    avcodec_receive_packet(encoder, packet);
    return packet;
}

void kro(benchmark::State &state) {
    const AVPacket *packet = encodedFrame();
    std::vector<uint8_t> picture(kWidth * kHeight * 2);
    // Sixteen tables of 64 equal steps. With the shift by 14 below, 768 scales by 3/64: a
    // coefficient of 640 becomes 30.
    std::vector<int32_t> steps(16 * 64, 3 << 8);
    // The 8x8 transform multiplies by a table of its own; ones leave the coefficients as already
    // scaled.
    uint16_t ones[64];
    std::fill_n(ones, 64, 1);
    for (auto _ : state)
        for (int i = 0; i < 12 * 27; i++) {
            // Each of 12 sequences has 150 blocks of 80 bytes: 6 that are skipped, then 9 groups
            // of 16, whose first is skipped and whose other 15 form three segments. For i = 31
            // that is block 150 + 6 + 16 + 1 + 5 = 178.
            const uint8_t *segment = packet->data + (i / 27 * 150 + 6 + i % 27 / 3 * 16 + 1 + i % 3 * 5) * 80;
            int16_t blocks[30 * 64] = {};
            uint32_t info[30];
            kroiHuffmanDecodeSegment_DV_8u16s(segment, nullptr, nullptr, blocks, info);
            for (int b = 0; b < 30; b++) {
                int16_t *block = blocks + 64 * b;
                const int32_t *step = &steps[(info[b] >> 16) * 64];
                for (int k = 0; k < 64; k++) block[k] = block[k] * step[k] >> 14;
                if (info[b] & 64)
                    kroiDCT2x4x8Inv_16s_C1I(block);
                else
                    kroiDCTQuantInv8x8_JPEG_16s_C1I(block, ones);
            }
            const int16_t *src[5];
            uint8_t *dst[5];
            for (int m = 0; m < 5; m++) {
                src[m] = blocks + m * 6 * 64;
                // Macroblocks fill the picture in segment order, 45 to a row. For i = 20 and m =
                // 3, number 103 goes to row 2, column 13.
                dst[m] = &picture[((i * 5 + m) / 45 * 16 * kWidth + (i * 5 + m) % 45 * 16) * 2];
            }
            kroiYCrCb420ToYCbCr422_5MBDV_16s8u_P3C2R(src, dst, 2 * kWidth);
        }
}
BENCHMARK(kro)->Name("Frame420/kro");

void libavcodec(benchmark::State &state) {
    const AVPacket *packet = encodedFrame();
    AVCodecContext *decoder = open(false);
    AVFrame *frame = av_frame_alloc();
    for (auto _ : state) {
        avcodec_send_packet(decoder, packet);
        // Drops the frame's previous contents first, so one AVFrame serves every iteration.
        avcodec_receive_frame(decoder, frame);
    }
}
BENCHMARK(libavcodec)->Name("Frame420/libavcodec");

}  // namespace

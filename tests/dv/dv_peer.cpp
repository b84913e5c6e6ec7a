// Whole frames from an independent encoder, decoded by our functions and by its own decoder. Where a macroblock belongs
// in the picture is the container's business: here each looks for its place in the other decoder's picture.
extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/opt.h>
}

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <memory>
#include <optional>
#include <set>

#include "dv/code_table.h"
#include "testing.h"

namespace {

using Frame = std::unique_ptr<AVFrame, void (*)(AVFrame *)>;

Frame newFrame() {
    // av_frame_free() takes the address of a pointer, so the deleter passes that of its own
    // parameter. It also releases the buffers that the frame refers to.
    return {av_frame_alloc(), [](AVFrame *f) { av_frame_free(&f); }};
}

struct Coder {
    AVCodecContext *context;

    Coder(const AVCodec *codec, int width, int height, AVPixelFormat format, AVRational rate)
        : context(avcodec_alloc_context3(codec)) {
        context->width = width;
        context->height = height;
        context->pix_fmt = format;
        context->time_base = av_inv_q(rate);
        context->framerate = rate;
        context->flags |= AV_CODEC_FLAG_INTERLACED_DCT;
        // encode() sends one frame or packet and expects the result at once. Threads working on
        // several frames would hold the first result back until more input came.
        context->thread_count = 1;
        EXPECT_EQ(avcodec_open2(context, codec, nullptr), 0);
    }
    ~Coder() { avcodec_free_context(&context); }
};

struct Picture {
    std::vector<uint8_t> file;
    Frame decoded = newFrame();
};

// Waves with noise, and combs as two fields at different times make them; without noise, blocks of one value each.
Picture encode(int width, int height, AVPixelFormat format, AVRational rate, int chromaWidth, int chromaHeight,
               int noise) {
    Coder encoder(avcodec_find_encoder(AV_CODEC_ID_DVVIDEO), width, height, format, rate);
    Coder decoder(avcodec_find_decoder(AV_CODEC_ID_DVVIDEO), width, height, format, rate);
    const Frame source = newFrame();
    source->width = width;
    source->height = height;
    source->format = format;
    av_frame_get_buffer(source.get(), 0);
    for (int plane = 0; plane < 3; plane++) {
        // The two chroma arguments are divisors of the luma size: 4 and 1 turn 720 x 480 into
        // planes of 180 x 480.
        const int w = width / (plane ? chromaWidth : 1), h = height / (plane ? chromaHeight : 1);
        // One column and one row more than there are whole blocks, for planes that end inside a
        // block: 180 samples hold 22 whole ones, and x = 179 reads column 22.
        std::vector<uint8_t> blocks((w / 8 + 1) * (h / 8 + 1));
        for (uint8_t &b : blocks) b = randomBetween(16, 235);
        for (int y = 0; y < h; y++)
            for (int x = 0; x < w; x++) {
                const int block = blocks[y / 8 * (w / 8 + 1) + x / 8];
                // Only blocks above 180 get the comb, 50 more on odd rows, so one picture has both
                // macroblocks whose fields differ strongly and macroblocks whose fields don't.
                const double wave = 40 * std::sin(x / 9.0 + plane) + 40 * std::cos(y / 7.0),
                             comb = block > 180 && y % 2 ? 50 : 0;
                source->data[plane][y * source->linesize[plane] + x] =
                    noise ? std::clamp<int>(100 + block / 8 + wave + comb + randomBetween(-noise, noise), 16, 235)
                          : block;
            }
    }
    Picture picture;
    AVPacket *packet = av_packet_alloc();
    EXPECT_EQ(avcodec_send_frame(encoder.context, source.get()), 0);
    EXPECT_EQ(avcodec_receive_packet(encoder.context, packet), 0);
    // The bytes are copied because the packet that owns them is freed before the picture is
    // returned.
    picture.file.assign(packet->data, packet->data + packet->size);
    EXPECT_EQ(avcodec_send_packet(decoder.context, packet), 0);
    EXPECT_EQ(avcodec_receive_frame(decoder.context, picture.decoded.get()), 0);
    av_packet_free(&packet);
    return picture;
}

// Dequantises a block of DV: steps by quantiser, class and place in the scan, weights by frequency.
void dequantise(int16_t *block, uint32_t info) {
    constexpr int kShifts[16][4] = {{3, 3, 4, 4}, {3, 3, 4, 4}, {2, 3, 3, 4}, {2, 3, 3, 4}, {2, 2, 3, 3}, {2, 2, 3, 3},
                                    {1, 2, 2, 3}, {1, 2, 2, 3}, {1, 1, 2, 2}, {1, 1, 2, 2}, {0, 1, 1, 2}, {0, 1, 1, 2},
                                    {0, 0, 1, 1}, {0, 0, 1, 1}, {0, 0, 0, 1}, {0, 0, 0, 0}};
    constexpr int kOffsets[4] = {6, 3, 0, 1};
    const auto cosine = [](int k) { return std::cos(k * std::acos(-1.0) / 16); };
    const double weights[8] = {1,
                               cosine(4) / (4 * cosine(7) * cosine(2)),
                               cosine(4) / (2 * cosine(6)),
                               1 / (2 * cosine(5)),
                               7 / 8.0,
                               cosine(4) / cosine(3),
                               cosine(4) / cosine(2),
                               cosine(4) / cosine(1)};
    // The class moves the quantiser along the rows of kShifts, and row 15 is the end. Quantiser 10
    // in class 1 gives row 13, with shifts 0, 0, 1, 1; quantiser 15 stays at row 15 in each class.
    const int classNumber = info >> 4 & 3, row = std::min<int>((info >> 16) + kOffsets[classNumber], 15);
    const bool interlaced = info & 64;
    // Bit 6 of the info serves as the offset too: the table for interlaced blocks starts 64
    // entries after the other one.
    const uint8_t *const scan = kro::common::dv::DVScanTables + (info & 64);
    for (int i = 63; i >= 0; i--) {
        // An interlaced block holds two sets of four rows of coefficients, and both take the
        // weights of the even frequencies: rows 1 and 5 have v = 2.
        const int u = i % 8, v = interlaced ? i / 8 % 4 * 2 : i / 8;
        // The table leads from a place in the scan to a position in the block, so the place of
        // position i has to be searched for. The areas begin at places 0, 6, 21 and 43.
        const int place = std::find(scan, scan + 64, i) - scan, area = place < 6    ? 0
                                                                       : place < 21 ? 1
                                                                       : place < 43 ? 2
                                                                                    : 3;
        const double step = (1 << (kShifts[row][area] + (classNumber == 3))) * 2 / (weights[u] * weights[v]);
        // Coefficients arrive scaled by 64, and the whole-number division comes before the step.
        // The first one has neither step nor weight; it is only halved in scale, from 64 to 32.
        // Class 3 doubles the step of the others: shift 2 gives 8 * 2 = 16 before the weights.
        block[i] = i ? std::lround(block[i] / 64 * step) : block[i] / 32;
    }
}

void inverse(int16_t *block, bool interlaced) {
    // The 8x8 function dequantises as well. Since dequantise() has done that already, a table of
    // ones leaves the coefficients as they are.
    uint16_t ones[64];
    std::fill_n(ones, 64, 1);
    if (interlaced)
        kroiDCT2x4x8Inv_16s_C1I(block);
    else
        kroiDCTQuantInv8x8_JPEG_16s_C1I(block, ones);
}

template <class F>
void forEachSegment(const std::vector<uint8_t> &file, F f) {
    // Sequences of 150 blocks of 80 bytes: 6 of headers, then 9 times one of sound and three segments.
    for (size_t sequence = 0; sequence < file.size(); sequence += 150 * 80)
        for (int i = 0; i < 27; i++) f(&file[sequence + (6 + i / 3 * 16 + 1 + i % 3 * 5) * 80]);
}

// Where a packed pixel's chroma sample lies in the picture's planes; x below 0 for one between the coded ones.
struct Place {
    int x, y;
};
using ChromaAt = Place(int left, int top, int x, int y);

// Chroma rows alternate between the fields as luma rows do, so a luma row takes its chroma from
// its own field: rows 0 and 2 share chroma row 0, rows 1 and 3 share row 1, and row 4 goes on with
// row 2.
Place chroma420(int left, int top, int x, int y) { return {(left + x) / 2, top / 2 + y / 4 * 2 + y % 2}; }
Place chroma422(int left, int top, int x, int y) { return {(left + x) / 2, top + y}; }
// A coded sample serves four pixels but the packed format has one for two. Pixels 0 and 1 of each
// four are compared with it, and pixels 2 and 3 get -1, which matches() skips.
Place chroma411(int left, int top, int x, int y) { return {x % 4 < 2 ? (left + x) / 4 : -1, top + y}; }

// The picture that the other decoder made, and the places whose macroblocks have turned up.
class Puzzle {
  public:
    explicit Puzzle(const AVFrame &picture) : picture(picture) {}

    // Looks for packed pixels in columns of their width from `left` on.
    std::optional<Place> place(const uint8_t *pixels, int width, int height, ChromaAt chromaAt, int left = 0) {
        for (int top = 0; top + height <= picture.height; top += height)
            for (int x = left; x + width <= picture.width; x += width)
                if (!taken.count({x, top}) && matches(pixels, width, height, chromaAt, x, top)) {
                    // A place is given once only, so a macroblock decoded twice, or in place of
                    // another, finds its position taken and the test fails. A search without
                    // success changes nothing and can be repeated with another shape.
                    taken.insert({x, top});
                    return Place{x, top};
                }
        return {};
    }
    size_t count() const { return taken.size(); }

  private:
    bool matches(const uint8_t *pixels, int width, int height, ChromaAt chromaAt, int left, int top) {
        const auto isNear = [&](int sample, int plane, int x, int y) {
            // The two decoders may round their transforms differently, so a difference of 1 counts
            // as equal.
            return std::abs(sample - picture.data[plane][y * picture.linesize[plane] + x]) <= 1;
        };
        for (int y = 0; y < height; y++)
            for (int x = 0; x < width; x++, pixels += 2) {
                if (!isNear(pixels[0], 0, left + x, top + y)) return false;
                const Place c = chromaAt(left, top, x, y);
                // Packed pixels run Y Cb Y Cr: the second byte belongs to plane 1 for even x and
                // to plane 2 for odd x.
                if (c.x >= 0 && !isNear(pixels[1], 1 + x % 2, c.x, c.y)) return false;
            }
        return true;
    }

    const AVFrame &picture;
    std::set<std::pair<int, int>> taken;
};

// Decodes a frame's segments and hands over their blocks of samples. q0 needs the caller's tables: see dv.cpp.
template <class F>
void forEachDecodedSegment(const Picture &picture, F f) {
    forEachVariant([&](int variant) {
        if (variant == 0) return;
        // Each variant starts with an empty puzzle, or it would find the places taken by the
        // variant before it. The puzzle keeps a reference to the picture, which therefore has to
        // outlive it.
        Puzzle puzzle(*picture.decoded);
        forEachSegment(picture.file, [&](const uint8_t *segment) {
            // A failed ASSERT leaves only the lambda it is in. Without this check the remaining
            // segments would go on and each report its own failure.
            if (testing::Test::HasFailure()) return;
            int16_t blocks[30 * 64] = {};
            uint32_t info[30];
            ASSERT_EQ(kroiHuffmanDecodeSegment_DV_8u16s(segment, nullptr, nullptr, blocks, info), kroStatusOk);
            const int16_t *macroblocks[5];
            for (int i = 0; i < 30; i++) {
                ASSERT_EQ(info[i] & 1, 1u);
                dequantise(blocks + 64 * i, info[i]);
                inverse(blocks + 64 * i, info[i] & 64);
                // Six blocks make a macroblock: blocks 12 to 17 all set entry 2, to block 12. The
                // pointers lead into `blocks` and are good only during the call of f.
                macroblocks[i / 6] = blocks + i / 6 * 6 * 64;
            }
            f(puzzle, macroblocks);
        });
        // Without segments nothing above would fail. A sequence has 27 * 5 = 135 macroblocks, so
        // more than 1000 takes at least eight sequences.
        EXPECT_GT(puzzle.count(), 1000u);
    });
}

// Of Y and of chroma
using WeightsDV100 = int16_t[2][64];

struct SegmentDV100 {
    int16_t blocks[40 * 64] = {};
    uint32_t info[40];

    int step(int block) const {
        // The class doubles the step once for each number: quantiser 9 in class 2 gives 16 << 2 =
        // 64.
        constexpr int steps[16] = {1, 1, 2, 3, 4, 5, 6, 7, 8, 16, 18, 20, 22, 24, 28, 52};
        return steps[info[block] >> 16 & 15] << (info[block] >> 4 & 3);
    }
    // Where row y of a macroblock's half lies in it: the halves of interlaced ones are fields.
    int row(int macroblock, int half, int y) const { return info[8 * macroblock] & 64 ? 2 * y + half : 8 * half + y; }
    // Works in place, so it can be called once for a segment, and not before its coefficients are
    // read. The halves are stored one below the other even where they are fields; row() tells
    // where their rows belong.
    void toPixels(const WeightsDV100 &weights, uint8_t (*pixels)[16 * 32]) {
        uint8_t *dst[10];
        for (int i = 0; i < 10; i++) dst[i] = pixels[i / 2] + i % 2 * 8 * 32;
        for (int i = 0; i < 40; i++) {
            int16_t *const block = blocks + 64 * i;
            ASSERT_EQ(kroiQuantWeightBlockInv_DV100_16s_C1I(block, weights[i % 8 > 3], step(i)), kroStatusOk);
            // Never the interlaced transform: fields are already apart, as halves of the
            // macroblock, and each block is a plain 8x8 one.
            inverse(block, false);
        }
        ASSERT_EQ(kroiYCrCb422ToYCbCr422_10HalvesMB16x8_DV100_16s8u_P3C2R(blocks, dst, 32), kroStatusOk);
    }
};

// Calls f(segment, number of its first macroblock).
template <class F>
void forEachSegmentDV100(const Picture &picture, F f) {
    // Macroblocks are numbered in file order, unused ones included, so a number stands for the
    // same position in all pictures of one format.
    int first = 0;
    forEachSegment(picture.file, [&](const uint8_t *data) {
        SegmentDV100 s;
        ASSERT_EQ(kroiHuffmanDecodeSegment_DV100_8u16s(data, nullptr, nullptr, s.blocks, s.info), kroStatusOk);
        f(s, first);
        first += 5;
    });
}

// The transform of 8x8 samples of a plane in floating point; rowAt(y) says where their rows are.
template <class F>
void forward(const AVFrame &picture, int plane, int left, F rowAt, double *coefs) {
    // Scaled so that the transform is orthonormal: 64 samples of value c give a first coefficient
    // of 8 * c and zeros elsewhere.
    static const auto basis = [] {
        std::array<std::array<double, 8>, 8> b;
        for (int u = 0; u < 8; u++)
            for (int x = 0; x < 8; x++)
                b[u][x] = std::cos((2 * x + 1) * u * std::acos(-1.0) / 16) / (u ? 2 : std::sqrt(8));
        return b;
    }();
    std::fill_n(coefs, 64, 0);
    for (int y = 0; y < 8; y++) {
        const uint8_t *const row = picture.data[plane] + rowAt(y) * picture.linesize[plane] + left;
        for (int u = 0; u < 8; u++) {
            double sum = 0;
            for (int x = 0; x < 8; x++) sum += basis[u][x] * row[x];
            for (int v = 0; v < 8; v++) coefs[8 * v + u] += basis[v][y] * sum;
        }
    }
}

}  // namespace

TEST(DvPeer, DecodesItsFrames420) {
    const Picture picture = encode(720, 576, AV_PIX_FMT_YUV420P, {25, 1}, 2, 2, 4);
    forEachDecodedSegment(picture, [](Puzzle &puzzle, const int16_t *const *macroblocks) {
        uint8_t pixels[5][16 * 32], *dst[5];
        for (int m = 0; m < 5; m++) dst[m] = pixels[m];
        ASSERT_EQ(kroiYCrCb420ToYCbCr422_5MBDV_16s8u_P3C2R(macroblocks, dst, 32), kroStatusOk);
        for (const auto &p : pixels) ASSERT_TRUE(puzzle.place(p, 16, 16, chroma420));
    });
}

TEST(DvPeer, DecodesItsFrames411) {
    const Picture picture = encode(720, 480, AV_PIX_FMT_YUV411P, {30000, 1001}, 4, 1, 4);
    forEachDecodedSegment(picture, [](Puzzle &puzzle, const int16_t *const *macroblocks) {
        uint8_t pixels[5][8 * 64], *dst[5];
        for (int m = 0; m < 5; m++) dst[m] = pixels[m];
        ASSERT_EQ(kroiYCrCb411ToYCbCr422_5MBDV_16s8u_P3C2R(macroblocks, dst, 64), kroStatusOk);
        for (int m = 0; m < 5; m++) {
            // Macroblocks at the right edge are 16 x 16 instead of 32 x 8. Nothing in the segment
            // is asked which they are: what fits nowhere as 32 x 8 is converted again as an edge.
            // Both shapes fill the same 512 bytes.
            if (puzzle.place(pixels[m], 32, 8, chroma411)) continue;
            ASSERT_EQ(kroiYCrCb411ToYCbCr422_EdgeDV_16s8u_P3C2R(macroblocks[m], pixels[m], 32), kroStatusOk);
            // From 704 on there is room for one column of 16 pixels. The search for 32 x 8 never
            // gets there, since its last column ends at 704.
            ASSERT_TRUE(puzzle.place(pixels[m], 16, 16, chroma411, 704));
        }
    });
}

TEST(DvPeer, DecodesItsFrames422) {
    const Picture picture = encode(720, 576, AV_PIX_FMT_YUV422P, {25, 1}, 2, 1, 4);
    forEachDecodedSegment(picture, [](Puzzle &puzzle, const int16_t *const *macroblocks) {
        uint8_t pixels[5][8 * 32], *dst[5];
        for (int m = 0; m < 5; m++) dst[m] = pixels[m];
        ASSERT_EQ(kroiYCrCb422ToYCbCr422_5MBDV_16s8u_P3C2R(macroblocks, dst, 32), kroStatusOk);
        for (const auto &p : pixels) ASSERT_TRUE(puzzle.place(p, 16, 8, chroma422));
    });
}

// The coefficients' weights are the caller's. Blocks of one value show where each macroblock belongs, pictures whose
// places are known give the weights, and with them another one is decoded.
TEST(DvPeer, DecodesItsFramesDV100) {
    const struct {
        int width, height;
        AVRational rate;
    } formats[] = {{960, 720, {50, 1}}, {1440, 1080, {25, 1}}};
    for (const auto &format : formats) {
        SCOPED_TRACE(format.height);
        const auto newPicture = [&](int noise) {
            return encode(format.width, format.height, AV_PIX_FMT_YUV422P, format.rate, 2, 1, noise);
        };
        // Zeros do for the flat picture, whose blocks have only a first coefficient. Entry 0 stays
        // 0 to the end, so the test relies on that coefficient taking no weight.
        WeightsDV100 weights = {};

        const Picture flat = newPicture(0);
        Puzzle puzzle(*flat.decoded);
        std::map<int, Place> places;
        forEachSegmentDV100(flat, [&](SegmentDV100 &s, int first) {
            uint8_t pixels[5][16 * 32];
            s.toPixels(weights, pixels);
            for (int m = 0; m < 5; m++)  // some segments are unused
                if (const auto place = puzzle.place(pixels[m], 16, 16, chroma422)) places[first + m] = *place;
        });
        // 960 x 720 has 60 * 45 = 2700 places and 1440 x 1080 has 90 * 67 = 6030. The last eight
        // rows of 1080 don't hold a whole macroblock, and what lies there gets no place and is
        // skipped below.
        ASSERT_EQ(places.size(), format.width / 16 * (format.height / 16));

        // Sums for a least squares fit of each weight, kept apart for luma and chroma. Amplitudes
        // 2 and 4 with true coefficients 33 and 63 give (66 + 252) / (4 + 16) = 15.9, so a weight
        // of 16.
        double products[2][64] = {}, squares[2][64] = {};
        for (const int noise : {4, 15, 40}) {  // much noise for large steps, little for the highest frequencies
            const Picture known = newPicture(noise);
            forEachSegmentDV100(known, [&](const SegmentDV100 &s, int first) {
                for (int i = 0; i < 40; i++) {
                    const auto place = places.find(first + i / 8);
                    if (place == places.end()) continue;
                    // A macroblock has four blocks of luma, two of plane 2 and two of plane 1, in
                    // this order. Luma blocks go left, right, then the lower half; block 13 is the
                    // second half of plane 2 in macroblock 1.
                    const int plane = i % 8 < 4 ? 0 : i % 8 < 6 ? 2 : 1, half = plane ? i % 2 : i % 4 / 2;
                    const int x = plane ? place->second.x / 2 : place->second.x + i % 2 * 8;
                    double coefs[64];
                    forward(
                        *known.decoded, plane, x, [&](int y) { return place->second.y + s.row(i / 8, half, y); },
                        coefs);
                    for (int k = 1; k < 64; k++) {
                        // What the coefficient would be with a weight of 1: a stored 192 with step
                        // 16 gives 3 * 16 / 32 = 1.5, and a true value of 30 then speaks for a
                        // weight of 20.
                        const double amplitude = s.blocks[64 * i + k] / 64 * s.step(i) / 32.0;
                        products[plane > 0][k] += coefs[k] * amplitude;
                        squares[plane > 0][k] += amplitude * amplitude;
                    }
                }
            });
        }
        for (int c = 0; c < 2; c++)
            for (int k = 1; k < 64; k++)
                if (squares[c][k] > 0) weights[c][k] = std::lround(products[c][k] / squares[c][k]);

        const Picture other = newPicture(2);  // less noise, so every coefficient has its weight
        forEachVariant([&](int variant) {
            if (variant == 0) return;
            int largest = 0;
            forEachSegmentDV100(other, [&](SegmentDV100 &s, int first) {
                uint8_t pixels[5][16 * 32];
                s.toPixels(weights, pixels);
                for (int i = 0; i < 5 * 16 * 32; i++) {
                    // Taking i = 805 apart: macroblock 1, lower half, row 1 of it, byte 5 of the
                    // row, which is the chroma of pixel 2 and so plane 1.
                    const int m = i / 512, x = i % 32 / 2, plane = i % 2 ? 1 + x % 2 : 0;
                    const auto place = places.find(first + m);
                    if (place == places.end()) continue;
                    const int left = place->second.x + x, y = place->second.y + s.row(m, i / 256 % 2, i / 32 % 8);
                    const uint8_t *const row = other.decoded->data[plane] + y * other.decoded->linesize[plane];
                    largest = std::max(largest, std::abs(pixels[m][i % 512] - row[plane ? left / 2 : left]));
                }
            });
            // Wider than the 1 that matches() allows, as the weights are estimates rounded to
            // whole numbers.
            EXPECT_LE(largest, 4);
        });
    }
}

// libjpeg-turbo's colour conversion as judge.
#include <cmath>

#include "libjpeg_color.h"
#include "reference.h"

namespace {

using Counts = std::vector<int>;

// Every colour, in 256 squares of one third channel each, through both converters. No sample may differ by more than
// one.
template <class Convert, class Reference>
Counts countDifferences(Convert convert, Reference reference) {
    // Runs through 256 * 256 * 256 = 16777216 colours. The sum of the differences is also the
    // number of differing samples, as long as none is above one. Totals are kept per plane, so
    // that tests can expect exact numbers.
    Counts counts(3);
    Rows first(256, 256), second(256, 256), third(256, 256);
    const Planes in{{first.samples.data(), second.samples.data(), third.samples.data()}};
    // These two planes are filled once and only the third changes between passes, so a converter
    // must not write to its input.
    for (int i = 0; i < 65536; i++) first.samples[i] = i % 256, second.samples[i] = i / 256;
    std::vector<uint8_t> ours[3], theirs[3];
    for (int i = 0; i < 3; i++) ours[i].resize(65536), theirs[i].resize(65536);
    for (int v = 0; v < 256; v++) {
        std::fill(third.samples.begin(), third.samples.end(), v);
        convert(in, Planes{{ours[0].data(), ours[1].data(), ours[2].data()}});
        reference(in, Planes{{theirs[0].data(), theirs[1].data(), theirs[2].data()}});
        for (int i = 0; i < 3; i++)
            for (int j = 0; j < 65536; j++) {
                const int difference = std::abs(ours[i][j] - theirs[i][j]);
                counts[i] += difference;
                // Does not end the test, so the totals are still compared afterwards.
                if (difference > 1) ADD_FAILURE() << "plane " << i;
            }
    }
    return counts;
}

constexpr ImageSize kSquare{256, 256};

// The planes have no padding, so the square is treated as a single row of 65536 pixels. The
// address of the pointer serves as a list of one plane, hence F must be a packed format.
template <class F>
void interleave(const Planes &planes, uint8_t *pixels) {
    for (int i = 0; i < 65536; i++) writePixel<F>(&pixels, 0, i, {planes.p[0][i], planes.p[1][i], planes.p[2][i], 0});
}
template <class F>
void separate(const uint8_t *pixels, const Planes &planes) {
    for (int i = 0; i < 65536; i++) {
        const Pixel<int> c = readPixel<F>(&pixels, 0, i);
        planes.p[0][i] = c.r, planes.p[1][i] = c.g, planes.p[2][i] = c.b;
    }
}

TEST(JpegColorPeer, EveryRgbColour) {
    LibjpegEncoder encoder(JCS_RGB, 3, 256, 256, 1, 1);
    // Wide enough for four bytes per pixel; with three, the rows are packed closer, at a step of
    // 768.
    Rows pixels(256 * 4, 256), theirPixels(256 * 3, 256);
    const auto reference = [&](const Planes &in, const Planes &out) {
        interleave<Rgb>(in, theirPixels.samples.data());
        encoder.convert(theirPixels.rows.data());
        for (int i = 0; i < 3; i++) std::memcpy(out.p[i], encoder.full[i].samples.data(), 65536);
    };
    forEachVariant([&](int variant) {
        if (variant % 6) return;  // q0 and q6 stand for all the rules
        // Ours gets BGR while libjpeg gets RGB, and the planes must still agree.
        const auto threeChannels = [&](const Planes &in, const Planes &out) {
            interleave<Bgr>(in, pixels.samples.data());
            kroiBGRToYCbCr_JPEG_8u_C3P3R(pixels.samples.data(), 768, out, 256, kSquare);
        };
        const auto fourChannels = [&](const Planes &in, const Planes &out) {
            interleave<Rgba>(in, pixels.samples.data());
            kroiRGBToYCbCr_JPEG_8u_C4P3R(pixels.samples.data(), 1024, out, 256, kSquare);
        };
        const auto planes = [](const Planes &in, const Planes &out) {
            kroiRGBToYCbCr_JPEG_8u_P3R(in, 256, out, 256, kSquare);
        };
        // Variant 0 has to match libjpeg exactly. For q6 the totals are exact, so a changed
        // rounding constant shows up even where no sample is off by more than one.
        EXPECT_EQ(countDifferences(threeChannels, reference), variant ? Counts({21674, 32767, 51071}) : Counts(3));
        // 4177920 is about a quarter of all colours: the rule for variant 0 adds a quarter before
        // the shift where libjpeg adds almost a half, so that share of the chroma samples comes
        // out one lower.
        EXPECT_EQ(countDifferences(fourChannels, reference),
                  variant > 1 ? Counts({259598, 803199, 798591}) : Counts({0, 4177920, 4177920}));
        // Luma never differs, since the planar rule keeps the exact luma and only derives chroma
        // in its own way.
        EXPECT_EQ(countDifferences(planes, reference), variant ? Counts({0, 2367209, 2990507}) : Counts(3));
    });
}

TEST(JpegColorPeer, EveryYCbCrColour) {
    LibjpegDecoder decoder(JCS_RGB, 3, 256, 256, 1, 1);
    Rows pixels(256 * 4, 256);
    const auto reference = [&](const Planes &in, const Planes &out) {
        for (int i = 0; i < 3; i++) std::memcpy(decoder.planes[i].samples.data(), in.p[i], 65536);
        decoder.convert();
        separate<Rgb>(decoder.pixels.samples.data(), out);
    };
    forEachVariant([&](int variant) {
        if (variant % 6) return;  // q0 and q6 stand for all the rules
        const auto threeChannels = [&](const Planes &in, const Planes &out) {
            kroiYCbCrToBGR_JPEG_8u_P3C3R(in, 256, pixels.samples.data(), 768, kSquare);
            separate<Bgr>(pixels.samples.data(), out);
        };
        const auto fourChannels = [&](const Planes &in, const Planes &out) {
            kroiYCbCrToRGB_JPEG_8u_P3C4R(in, 256, pixels.samples.data(), 1024, kSquare, 0);
            separate<Rgba>(pixels.samples.data(), out);
        };
        const auto planes = [](const Planes &in, const Planes &out) {
            kroiYCbCrToRGB_JPEG_8u_P3R(in, 256, out, 256, kSquare);
        };
        // Red depends on Y and Cr alone, so each differing pair counts once for all 256 values of
        // Cb; likewise blue for Cr. Green depends on all three and has no such factor.
        EXPECT_EQ(countDifferences(threeChannels, reference),
                  variant ? Counts({184 * 256, 92697, 34 * 256}) : Counts(3));
        EXPECT_EQ(countDifferences(fourChannels, reference),
                  variant > 1 ? Counts({552 * 256, 1059597, 68 * 256}) : Counts({0, 17226, 68 * 256}));
        EXPECT_EQ(countDifferences(planes, reference), variant ? Counts({184 * 256, 89961, 1327 * 256}) : Counts(3));
    });
}

// A picture with gradients, edges and noise in every colour.
Rows makePicture(int width, int height) {
    Rows pixels(width * 3, height);
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++)
            for (int c = 0; c < 3; c++) {
                // The frequencies differ by channel, so the waves drift apart and give changing
                // hues instead of grey.
                const double wave = std::sin(x * 0.05 * (c + 1)) + std::cos(y * 0.07 * (3 - c));
                const int edge = (x / 40 + y / 30) % 2 ? 40 * (c - 1) : 0;
                // The wave can add 100 to 128 and the edge 40 more, which is beyond 255 even
                // without noise.
                pixels.rows[y][3 * x + c] =
                    std::clamp(128 + static_cast<int>(50 * wave) + edge + randomBetween(-4, 4), 0, 255);
            }
    return pixels;
}

// Both pictures need the same number of samples, and at least one.
double meanSquare(const Rows &a, const Rows &b) {
    double sum = 0;
    for (size_t i = 0; i < a.samples.size(); i++) sum += std::pow(a.samples[i] - b.samples[i], 2);
    return sum / a.samples.size();
}

// Both are multiples of 16, so the halved planes of 160 x 96 still consist of whole 8 x 8 blocks.
constexpr int kWidth = 320, kHeight = 192;  // whole units

// A file from libjpeg's encoder: with its own colour conversion, or from planes.
std::vector<uint8_t> encode(const Rows *pixels, Rows *planes, int h, int v) {
    // The caller gives either pixels or planes and passes null for the other; planes must already
    // have the size that h and v ask for.
    LibjpegFile file(JCS_RGB, 3, kWidth, kHeight, h, v);
    jpeg_set_quality(&file.cinfo, 92, TRUE);
    // Must be set before jpeg_start_compress. With raw data libjpeg leaves out its colour
    // conversion and downsampling.
    file.cinfo.raw_data_in = planes != nullptr;
    jpeg_start_compress(&file.cinfo, TRUE);
    // 8 * v rows are one row of coding units, as jpeg_write_raw_data needs per call. Chroma moves
    // on by 8 rows each time.
    for (int y = 0; y < kHeight; y += 8 * v) {
        if (planes) {
            JSAMPARRAY rows[] = {&planes[0].rows[y], &planes[1].rows[y / v], &planes[2].rows[y / v]};
            jpeg_write_raw_data(&file.cinfo, rows, 8 * v);
        } else {
            jpeg_write_scanlines(&file.cinfo, const_cast<JSAMPARRAY>(&pixels->rows[y]), 8 * v);
        }
    }
    // Writes out the last coded data, so it has to come before the bytes are copied.
    jpeg_finish_compress(&file.cinfo);
    return {file.bytes, file.bytes + file.size};
}

// The pixels, or the planes as they were coded.
void decode(const std::vector<uint8_t> &file, Rows *pixels, Rows *planes, int v, bool interpolate = false) {
    jpeg_decompress_struct dinfo;
    jpeg_error_mgr errors;
    // Must be in place before jpeg_create_decompress, which can already report errors.
    dinfo.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&dinfo);
    jpeg_mem_src(&dinfo, file.data(), file.size());
    jpeg_read_header(&dinfo, TRUE);
    // jpeg_read_header sets the defaults, so these options come after it, but before
    // jpeg_start_decompress reads them.
    dinfo.do_fancy_upsampling = interpolate;
    dinfo.raw_data_out = planes != nullptr;
    jpeg_start_decompress(&dinfo);
    // libjpeg advances output_scanline itself: by 8 * v for raw data, by 1 for pixels. For raw
    // data v must match the file.
    for (JDIMENSION y; (y = dinfo.output_scanline) < kHeight;) {
        if (planes) {
            JSAMPARRAY rows[] = {&planes[0].rows[y], &planes[1].rows[y / v], &planes[2].rows[y / v]};
            jpeg_read_raw_data(&dinfo, rows, 8 * v);
        } else {
            jpeg_read_scanlines(&dinfo, &pixels->rows[y], 1);
        }
    }
    jpeg_finish_decompress(&dinfo);
    jpeg_destroy_decompress(&dinfo);
}

TEST(JpegColorPeer, Pictures) {
    const Rows picture = makePicture(kWidth, kHeight);
    const ImageSize size{kWidth, kHeight};
    for (const auto &[h, v] : {std::pair(1, 1), std::pair(2, 1), std::pair(2, 2)}) {
        SCOPED_TRACE(h * v);
        Rows planes[] = {{kWidth, kHeight}, {kWidth / h, kHeight / v}, {kWidth / h, kHeight / v}};
        // Points into planes, so our converters and libjpeg's raw data calls share the same
        // memory.
        const Planes pointers{{planes[0].samples.data(), planes[1].samples.data(), planes[2].samples.data()}};
        const Steps steps{{kWidth, kWidth / h, kWidth / h}};
        Rows theirs(kWidth * 3, kHeight), ours(kWidth * 3, kHeight);
        // The yardstick, libjpeg's conversion both ways, does not depend on the variant and is
        // made once per sampling.
        decode(encode(&picture, nullptr, h, v), &theirs, nullptr, v);

        forEachVariant([&](int) {
            // Encoding loses hardly more than with libjpeg's conversion.
            const uint8_t *src = picture.samples.data();
            if (h == 1)
                kroiRGBToYCbCr_JPEG_8u_C3P3R(src, kWidth * 3, pointers, kWidth, size);
            else
                (v == 1 ? kroiRGBToYCbCr422_JPEG_8u_C3P3R : kroiRGBToYCbCr411_JPEG_8u_C3P3R)(src, kWidth * 3, pointers,
                                                                                             steps, size);
            const std::vector<uint8_t> file = encode(nullptr, planes, h, v);
            decode(file, &ours, nullptr, v);
            // In decibels: 0.3 allows a mean square error about 7% larger than libjpeg's. A ratio
            // of 1.05 gives 0.21 and passes, 1.1 gives 0.41 and fails.
            const double loss = 10 * std::log10(meanSquare(ours, picture) / meanSquare(theirs, picture));
            EXPECT_LT(loss, 0.3);

            // Decoding gives libjpeg's pixels, within a unit.
            Rows expected(kWidth * 3, kHeight);
            const auto expectSame = [&] {
                int largest = 0;
                for (size_t i = 0; i < ours.samples.size(); i++)
                    largest = std::max(largest, std::abs(ours.samples[i] - expected.samples[i]));
                EXPECT_LE(largest, 1);
            };
            decode(file, &expected, nullptr, v);
            // Replaces the planes that were encoded above by the decoded ones, which the
            // conversion below reads through pointers.
            decode(file, nullptr, planes, v);
            uint8_t *dst = ours.samples.data();
            if (h == 1)
                kroiYCbCrToRGB_JPEG_8u_P3C3R(pointers, kWidth, dst, kWidth * 3, size);
            else
                (v == 1 ? kroiYCbCr422ToRGB_JPEG_8u_P3C3R : kroiYCbCr411ToRGB_JPEG_8u_P3C3R)(pointers, steps, dst,
                                                                                             kWidth * 3, size);
            expectSame();
            // Leaves this variant only; chroma at full size has nothing to interpolate.
            if (h == 1) return;

            // With interpolated chroma, too.
            decode(file, &expected, nullptr, v, true);
            Rows cb(kWidth, kHeight), cr(kWidth, kHeight);
            for (int y = 0; y < kHeight; y++)
                for (int plane = 1; plane < 3; plane++) {
                    uint8_t *out = (plane == 1 ? cb : cr).rows[y];
                    // An even row mixes with the chroma row above, an odd one with the row below,
                    // clamped at the borders. For v = 2, y = 5 takes rows 2 and 3, y = 0 takes row
                    // 0 twice and y = 191 row 95 twice.
                    const int row = y / v, other = std::clamp(y % 2 ? row + 1 : row - 1, 0, kHeight / v - 1);
                    if (v == 1)
                        kroiSampleUpRowH2V1_Triangle_JPEG_8u_C1(planes[plane].rows[y], kWidth / 2, out);
                    else
                        kroiSampleUpRowH2V2_Triangle_JPEG_8u_C1(planes[plane].rows[row], planes[plane].rows[other],
                                                                kWidth / 2, out);
                }
            // Luma is still the decoded plane; with chroma now at full size, the 1 x 1 converter
            // finishes the job.
            const Planes full{{planes[0].samples.data(), cb.samples.data(), cr.samples.data()}};
            kroiYCbCrToRGB_JPEG_8u_P3C3R(full, kWidth, dst, kWidth * 3, size);
            expectSame();
        });
    }
}

}  // namespace

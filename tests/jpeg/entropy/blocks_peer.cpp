// Files written by libjpeg-turbo are read by our coders, and the other way round: the coefficients have to agree.
#include <algorithm>
#include <cstdio>

#include "jpeg_file.h"
#include "testing.h"

#include <jpeglib.h>

namespace {

using Bytes = std::vector<uint8_t>;

// Everyone who calls this shares one static error manager, filled in again on each call. The
// replaced handler prints the message and aborts, because libjpeg does not allow error_exit to
// return; the code below therefore checks no results of library calls.
jpeg_error_mgr *strictErrors() {
    static jpeg_error_mgr errors;
    jpeg_std_error(&errors);
    errors.error_exit = [](j_common_ptr cinfo) {
        cinfo->err->output_message(cinfo);
        std::abort();
    };
    return &errors;
}

// The constructor reads the coefficients of the whole file into virtual arrays, without
// dequantisation or inverse DCT. The memory source keeps a pointer to the bytes and no copy, so
// the file has to outlive the reading.
struct Reader : jpeg_decompress_struct {
    explicit Reader(const Bytes &file) {
        err = strictErrors();
        jpeg_create_decompress(this);
        jpeg_mem_src(this, file.data(), file.size());
        jpeg_read_header(this, TRUE);
        coefficients = jpeg_read_coefficients(this);
    }
    ~Reader() { jpeg_destroy_decompress(this); }

    // Asks for one row of blocks for reading only, hence FALSE, and takes block x of it. The row
    // may move with the next access to the same array, so use the pointer at once.
    const int16_t *block(int component, int x, int y) {
        return mem->access_virt_barray(reinterpret_cast<j_common_ptr>(this), coefficients[component], y, 1,
                                       FALSE)[0][x];
    }

    jvirt_barray_ptr *coefficients;
};

// A picture with smooth and with noisy parts.
Bytes compress(int width, int height, int h, int v, int quality, bool progressive, int restartInterval) {
    jpeg_compress_struct out;
    out.err = strictErrors();
    jpeg_create_compress(&out);
    unsigned char *buffer = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&out, &buffer, &size);
    out.image_width = width;
    out.image_height = height;
    out.input_components = 3;
    // jpeg_set_defaults derives its settings from the input colour space, so this comes before it
    // and all changes to the defaults come after.
    out.in_color_space = JCS_YCbCr;
    jpeg_set_defaults(&out);
    out.optimize_coding = TRUE;
    out.write_JFIF_header = FALSE;
    jpeg_set_quality(&out, quality, TRUE);
    out.comp_info[0].h_samp_factor = h;
    out.comp_info[0].v_samp_factor = v;
    out.restart_interval = restartInterval;
    if (progressive) jpeg_simple_progression(&out);
    jpeg_start_compress(&out, TRUE);
    Bytes row(width * 3);
    for (int y = 0; y < height; y++) {
        // Where i % 97 is below 40 there is noise. For y = 10, i = 50 gives exactly 70, and i =
        // 100 something from 60 to 180.
        for (int i = 0; i < width * 3; i++)
            row[i] = std::clamp(2 * y + i + (i % 97 < 40 ? randomBetween(-60, 60) : 0), 0, 255);
        JSAMPROW p = row.data();
        jpeg_write_scanlines(&out, &p, 1);
    }
    jpeg_finish_compress(&out);
    Bytes file(buffer, buffer + size);
    jpeg_destroy_compress(&out);
    // The memory destination allocates with malloc and leaves the buffer to the caller.
    std::free(buffer);
    return file;
}

// Sizes are in blocks, and stride may exceed width. A block is 64 coefficients of two bytes, thus
// 128. A failed ASSERT leaves only this function, not the test.
void expectSame(Reader &peer, JpegFile &ours) {
    ASSERT_EQ(peer.num_components, static_cast<int>(ours.components.size()));
    for (int i = 0; i < peer.num_components; i++) {
        const JpegComponent &c = ours.components[i];
        for (int y = 0; y < c.height; y++)
            for (int x = 0; x < c.width; x++)
                ASSERT_EQ(std::memcmp(peer.block(i, x, y), &c.coeffs[64 * (y * c.stride + x)], 128), 0)
                    << "component " << i << ", block " << x << ", " << y;
    }
}

}  // namespace

TEST(JpegEntropyPeer, ReadsAndWritesTheSame) {
    const std::vector<JpegScan> together = {{{0, 1, 2}, 0, 63, 0, 0}};
    for (const int quality : {30, 90})
        for (const bool progressive : {false, true}) {
            // Baseline files get 2x1 luma sampling, progressive ones 2x2. Both make MCUs 16 wide,
            // 7 to a row of 107 pixels, so an interval of 7 restarts at each MCU row of an
            // interleaved scan.
            const int v = 1 + progressive, restartInterval = quality == 90 ? 7 : 0;
            const Bytes file = compress(107, 61, 2, v, quality, progressive, restartInterval);
            Reader peer(file);
            forEachVariant([&](int) {
                JpegFile ours;
                ASSERT_EQ(ours.read(file), kroStatusOk);
                expectSame(peer, ours);
                for (const auto *scans : {&together, &kBaselineScans, &kProgressiveScans}) {
                    // The frame marker has to suit the scans: 0xC2 is progressive, 0xC0 baseline.
                    // Comparing addresses works because the list holds pointers to the scripts
                    // themselves.
                    ours.frame = scans == &kProgressiveScans ? 0xC2 : 0xC0;
                    Bytes written;
                    ASSERT_EQ(ours.write(*scans, written), kroStatusOk);
                    Reader reader(written);
                    expectSame(reader, ours);
                    // Our tables are as good as those of its optimising encoder.
                    if (!progressive && scans == &together) EXPECT_LE(written.size(), file.size());
                }
            });
        }
}

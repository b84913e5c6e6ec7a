// Files of an independent encoder, taken apart by it and put together again by our transforms.
#include <cstdio>
// after cstdio
#include <jpeglib.h>

#include "testing.h"

namespace {

// Compresses a grey picture with libjpeg and returns the bytes of the file.
std::vector<uint8_t> encodedPicture(int width, int height, int quality) {
    jpeg_compress_struct info;
    jpeg_error_mgr errors;
    // The error handler has to be in place before the object is created, since creating it can
    // already report errors.
    info.err = jpeg_std_error(&errors);
    jpeg_create_compress(&info);
    uint8_t *file = nullptr;
    unsigned long size = 0;
    // Starting from a null pointer and size 0, libjpeg allocates the buffer itself, and the caller
    // has to free it.
    jpeg_mem_dest(&info, &file, &size);
    info.image_width = width;
    info.image_height = height;
    info.input_components = 1;
    info.in_color_space = JCS_GRAYSCALE;
    // The defaults depend on the colour space, so they come after it, and the quality comes after
    // them, as they would reset it.
    jpeg_set_defaults(&info);
    jpeg_set_quality(&info, quality, TRUE);
    jpeg_start_compress(&info, TRUE);
    std::vector<uint8_t> row(width);
    for (int y = 0; y < height; y++) {
        // Ramps that steepen with x and y, a jump every 32 columns and some noise. The mask wraps
        // sums above 255, which adds hard edges.
        for (int x = 0; x < width; x++) row[x] = (x * y / 16 + (x & 32 ? 80 : 0) + randomBetween(0, 20)) & 255;
        uint8_t *rows = row.data();
        jpeg_write_scanlines(&info, &rows, 1);
    }
    // Only now are the pointer and the size final, so the copy must wait for this call.
    jpeg_finish_compress(&info);
    jpeg_destroy_compress(&info);
    std::vector<uint8_t> result(file, file + size);
    free(file);
    return result;
}

}  // namespace

// libjpeg decodes each file to samples first. The same file is then read as quantised
// coefficients, which our inverse functions turn into a picture to compare with the first. Both
// sides are multiples of 8, so whole blocks cover the picture.
TEST(JpegDctPeer, DecodesItsFilesAtEverySize) {
    constexpr int width = 256, height = 128;
    for (const int quality : {30, 75, 98}) {
        const std::vector<uint8_t> file = encodedPicture(width, height, quality);
        for (const int size : {8, 4, 2}) {
            jpeg_error_mgr errors;
            jpeg_decompress_struct info;
            info.err = jpeg_std_error(&errors);
            jpeg_create_decompress(&info);
            jpeg_mem_src(&info, file.data(), file.size());
            jpeg_read_header(&info, TRUE);
            // libjpeg scales by size / 8, which leaves size x size samples of each block.
            info.scale_num = size;
            info.scale_denom = 8;
            info.dct_method = JDCT_ISLOW;
            jpeg_start_decompress(&info);
            const int step = width * size / 8, rows = height * size / 8;
            std::vector<uint8_t> expected(step * rows), picture(step * rows);
            while (static_cast<int>(info.output_scanline) < rows) {
                uint8_t *row = &expected[info.output_scanline * step];
                jpeg_read_scanlines(&info, &row, 1);
            }
            // Abort ends the first pass but keeps the object, so the source and the header can be
            // set up again for the second one.
            jpeg_abort_decompress(&info);

            jpeg_mem_src(&info, file.data(), file.size());
            jpeg_read_header(&info, TRUE);
            // The arrays belong to the decompressor, so it may be destroyed only after all
            // variants have run.
            jvirt_barray_ptr *coefficients = jpeg_read_coefficients(&info);
            forEachVariant([&](int) {
                for (int y = 0; y < height / 8; y++) {
                    auto blocks = info.mem->access_virt_barray(reinterpret_cast<j_common_ptr>(&info), coefficients[0],
                                                               y, 1, FALSE);
                    for (int x = 0; x < width / 8; x++) {
                        const auto inverse = size == 8   ? kroiDCTQuantInv8x8LS_JPEG_16s8u_C1R
                                             : size == 4 ? kroiDCTQuantInv8x8To4x4LS_JPEG_16s8u_C1R
                                                         : kroiDCTQuantInv8x8To2x2LS_JPEG_16s8u_C1R;
                        // The coefficients and steps are passed on as libjpeg holds them, both in
                        // natural order, so no table has to be built. Each block lands at its own
                        // square of size x size samples.
                        ASSERT_EQ(inverse(blocks[0][x], &picture[y * size * step + x * size], step,
                                          info.quant_tbl_ptrs[0]->quantval),
                                  kroStatusOk);
                    }
                }
                for (size_t i = 0; i < picture.size(); i++)
                    ASSERT_NEAR(picture[i], expected[i], 1) << "size " << size << ", sample " << i;
            });
            jpeg_destroy_decompress(&info);
        }
    }
}

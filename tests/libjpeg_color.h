// The colour stages of libjpeg-turbo on their own, as judge and as competitor.
#pragma once

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <vector>

extern "C" {
#include <jpeglib.h>
// after it
#include <jpegint.h>
}

// Rows of samples as the library takes them.
struct Rows {
    // One block of memory for all rows; the pointers below lead into it, so it must not be
    // resized.
    std::vector<uint8_t> samples;
    std::vector<uint8_t *> rows;

    Rows(int width, int height) : samples(static_cast<size_t>(width) * height) {
        for (int y = 0; y < height; y++) rows.push_back(samples.data() + static_cast<size_t>(width) * y);
    }
    // Moving a vector keeps its memory in place, so the row pointers stay valid. Declaring this
    // also removes the copy constructor, whose pointers would lead into the other object.
    Rows(Rows &&) = default;
};

// h x v: the pixels of a chroma sample.
class LibjpegEncoder {
  public:
    // Compression is started only to have the library set up its converter and downsampler; no
    // scanlines are written. The downsampler works in whole blocks of 8 samples, so the width
    // should be a multiple of 8 * h.
    LibjpegEncoder(J_COLOR_SPACE space, int bytes, int width, int height, int h, int v)
        : full{{width, height}, {width, height}, {width, height}, {width, height}},
          reduced{{width, height}, {width / h, height / v}, {width / h, height / v}, {1, 1}},
          height(height),
          v(v) {
        cinfo.err = jpeg_std_error(&errors);
        jpeg_create_compress(&cinfo);
        jpeg_mem_dest(&cinfo, &file, &size);
        cinfo.image_width = width, cinfo.image_height = height;
        cinfo.input_components = bytes, cinfo.in_color_space = space;
        // The defaults depend on the input colour space set above. They leave CMYK unconverted,
        // hence the explicit YCCK. Both calls reset the sampling factors, which therefore come
        // last.
        jpeg_set_defaults(&cinfo);
        if (space == JCS_CMYK) jpeg_set_colorspace(&cinfo, JCS_YCCK);
        cinfo.comp_info[0].h_samp_factor = h, cinfo.comp_info[0].v_samp_factor = v;
        jpeg_start_compress(&cinfo, TRUE);
    }
    ~LibjpegEncoder() { jpeg_destroy_compress(&cinfo), free(file); }

    void convert(uint8_t *const *pixels) {
        JSAMPARRAY planes[4] = {full[0].rows.data(), full[1].rows.data(), full[2].rows.data(), full[3].rows.data()};
        JSAMPARRAY out[4] = {reduced[0].rows.data(), reduced[1].rows.data(), reduced[2].rows.data(), nullptr};
        // Without reduction the planes in full are already the result, and reduced is left alone.
        const bool halved = cinfo.max_h_samp_factor > 1;
        for (int y = 0; y < height; y += v) {
            // The converter takes input rows from the pointer but output rows by index. The
            // downsampler counts its output in groups of v luma rows: with v = 2, y = 6 is group
            // 3, which is chroma row 3.
            cinfo.cconvert->color_convert(&cinfo, const_cast<uint8_t **>(pixels) + y, planes, y, v);
            if (halved) cinfo.downsample->downsample(&cinfo, planes, y, out, y / v);
        }
    }

    Rows full[4], reduced[4];

  private:
    // Keeps the addresses of errors, file and size, so the object has to stay where it is.
    jpeg_compress_struct cinfo;
    jpeg_error_mgr errors;
    uint8_t *file = nullptr;
    unsigned long size = 0;
    int height, v;
};

// Chroma is repeated, not interpolated.
class LibjpegDecoder {
  public:
    LibjpegDecoder(J_COLOR_SPACE space, int bytes, int width, int height, int h, int v)
        : planes{{width, height}, {width / h, height / v}, {width / h, height / v}, {width, height}},
          pixels(width * bytes, height),
          height(height),
          v(v) {
        // The decoder starts from a file, which says how chroma is sampled.
        jpeg_error_mgr errors;
        // Encodes a picture of zeros with the wanted sampling; its content doesn't matter, as
        // convert() reads the planes instead.
        jpeg_compress_struct encoder;
        encoder.err = jpeg_std_error(&errors);
        jpeg_create_compress(&encoder);
        jpeg_mem_dest(&encoder, &file, &size);
        const bool inks = space == JCS_CMYK;
        encoder.image_width = width, encoder.image_height = height;
        encoder.input_components = inks ? 4 : 3, encoder.in_color_space = inks ? JCS_CMYK : JCS_RGB;
        jpeg_set_defaults(&encoder);
        if (inks) jpeg_set_colorspace(&encoder, JCS_YCCK);
        encoder.comp_info[0].h_samp_factor = h, encoder.comp_info[0].v_samp_factor = v;
        jpeg_start_compress(&encoder, TRUE);
        // Four bytes a pixel suffice for RGB and CMYK, and the same row is written every time.
        std::vector<uint8_t> grey(width * 4);
        uint8_t *row = grey.data();
        for (int y = 0; y < height; y++) jpeg_write_scanlines(&encoder, &row, 1);
        jpeg_finish_compress(&encoder);
        jpeg_destroy_compress(&encoder);

        // The member, not the local of the same name: dinfo uses it after the constructor ends.
        dinfo.err = jpeg_std_error(&this->errors);
        jpeg_create_decompress(&dinfo);
        jpeg_mem_src(&dinfo, file, size);
        jpeg_read_header(&dinfo, TRUE);
        // Has to stand between reading the header, which sets defaults, and the start, which picks
        // the functions by these settings.
        dinfo.out_color_space = space;
        dinfo.do_fancy_upsampling = FALSE;
        jpeg_start_decompress(&dinfo);
    }
    ~LibjpegDecoder() { jpeg_destroy_decompress(&dinfo), free(file); }

    void convert() {
        JSAMPARRAY in[4] = {planes[0].rows.data(), planes[1].rows.data(), planes[2].rows.data(), planes[3].rows.data()};
        // With chroma at full width, colour conversion alone does the work, for all rows at once.
        if (dinfo.max_h_samp_factor == 1) {
            dinfo.cconvert->color_convert(&dinfo, in, 0, pixels.rows.data(), height);
            return;
        }
        // The library advances group and row itself, and its upsampling step also converts the
        // colours. Height 16 with v = 2 makes 8 groups.
        for (JDIMENSION group = 0, row = 0; group < static_cast<JDIMENSION>(height / v);)
            dinfo.upsample->upsample(&dinfo, in, &group, height / v, pixels.rows.data(), &row, height);
    }

    Rows planes[4], pixels;

  private:
    jpeg_decompress_struct dinfo;
    jpeg_error_mgr errors;
    uint8_t *file = nullptr;
    unsigned long size = 0;
    int height, v;
};

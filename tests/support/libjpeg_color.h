// The colour stages of libjpeg-turbo on their own, as judge and as competitor. h x v: the pixels of a chroma sample.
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

// Rows of samples as the library takes them: it fills whole registers.
struct Rows {
    std::vector<uint8_t> samples;
    std::vector<uint8_t *> rows;

    Rows(int width, int height) {
        // Rounds the row up to a multiple of 32 bytes: a width of 100 takes 128.
        const size_t step = (width + 31) / 32 * 32;
        samples.resize(step * height);
        for (int y = 0; y < height; y++) rows.push_back(samples.data() + step * y);
    }
    // Moving keeps the heap memory of samples, so the row pointers stay valid. Copying would leave
    // them pointing into the other object; declaring the move rules it out.
    Rows(Rows &&) = default;
};

// A compressor into memory.
struct LibjpegFile {
    jpeg_compress_struct cinfo;
    jpeg_error_mgr errors;
    uint8_t *bytes = nullptr;
    unsigned long size = 0;

    LibjpegFile(J_COLOR_SPACE space, int bytesPerPixel, int width, int height, int h, int v) {
        // With the standard error handler, an error in the library prints a message and ends the
        // program.
        cinfo.err = jpeg_std_error(&errors);
        jpeg_create_compress(&cinfo);
        jpeg_mem_dest(&cinfo, &bytes, &size);
        cinfo.image_width = width, cinfo.image_height = height;
        cinfo.input_components = bytesPerPixel, cinfo.in_color_space = space;
        // The defaults depend on in_color_space, so it is set before, and the sampling factors,
        // which the defaults would overwrite, after.
        jpeg_set_defaults(&cinfo);
        cinfo.comp_info[0].h_samp_factor = h, cinfo.comp_info[0].v_samp_factor = v;
    }
    // The memory destination allocates the buffer with malloc and leaves it to the caller to free.
    ~LibjpegFile() { jpeg_destroy_compress(&cinfo), free(bytes); }
    LibjpegFile(const LibjpegFile &) = delete;
};

class LibjpegEncoder {
  public:
    LibjpegEncoder(J_COLOR_SPACE space, int bytesPerPixel, int width, int height, int h, int v)
        : full{{width, height}, {width, height}, {width, height}},
          reduced{{width, height}, {width / h, height / v}, {width / h, height / v}},
          file(space, bytesPerPixel, width, height, h, v),
          height(height),
          v(v) {
        // Starting chooses the conversion and downsampling routines for these settings. No
        // scanlines are written; convert() calls the routines directly.
        jpeg_start_compress(&file.cinfo, TRUE);
    }

    void convert(uint8_t *const *pixels) {
        JSAMPARRAY planes[] = {full[0].rows.data(), full[1].rows.data(), full[2].rows.data()},
                   out[] = {reduced[0].rows.data(), reduced[1].rows.data(), reduced[2].rows.data()};
        for (int y = 0; y < height; y += v) {
            file.cinfo.cconvert->color_convert(&file.cinfo, const_cast<uint8_t **>(pixels) + y, planes, y, v);
            // The output index counts groups of v rows: with v = 2, rows 4 and 5 become chroma row
            // 2. Without horizontal subsampling the result is in full, and reduced stays
            // untouched.
            if (file.cinfo.max_h_samp_factor > 1) file.cinfo.downsample->downsample(&file.cinfo, planes, y, out, y / v);
        }
    }

    Rows full[3], reduced[3];

  private:
    LibjpegFile file;
    int height, v;
};

// Chroma is repeated, not interpolated.
class LibjpegDecoder {
  public:
    LibjpegDecoder(J_COLOR_SPACE space, int bytesPerPixel, int width, int height, int h, int v)
        : planes{{width, height}, {width / h, height / v}, {width / h, height / v}},
          pixels(width * bytesPerPixel, height),
          file(JCS_RGB, 3, width, height, h, v),
          height(height),
          v(v) {
        // The decoder learns from a file how chroma is sampled.
        Rows black(width * 3, height);
        jpeg_start_compress(&file.cinfo, TRUE);
        jpeg_write_scanlines(&file.cinfo, black.rows.data(), height);
        jpeg_finish_compress(&file.cinfo);

        dinfo.err = jpeg_std_error(&errors);
        jpeg_create_decompress(&dinfo);
        // The decompressor reads from file.bytes without copying, so file has to outlive it; the
        // destructor body runs before file is destroyed.
        jpeg_mem_src(&dinfo, file.bytes, file.size);
        jpeg_read_header(&dinfo, TRUE);
        // Reading the header sets defaults and starting picks the routines, so these choices
        // belong between the two.
        dinfo.out_color_space = space;
        dinfo.do_fancy_upsampling = FALSE;
        jpeg_start_decompress(&dinfo);
    }
    ~LibjpegDecoder() { jpeg_destroy_decompress(&dinfo); }

    void convert() {
        JSAMPARRAY in[] = {planes[0].rows.data(), planes[1].rows.data(), planes[2].rows.data()};
        if (dinfo.max_h_samp_factor == 1) {
            dinfo.cconvert->color_convert(&dinfo, in, 0, pixels.rows.data(), height);
            return;
        }
        // The upsampler also converts the colours, and it advances group and row itself. A call
        // may deliver only part of the rows, hence the loop until the height / v groups are used
        // up.
        for (JDIMENSION group = 0, row = 0; group < static_cast<JDIMENSION>(height / v);)
            dinfo.upsample->upsample(&dinfo, in, &group, height / v, pixels.rows.data(), &row, height);
    }

    Rows planes[3], pixels;

  private:
    LibjpegFile file;
    jpeg_decompress_struct dinfo;
    jpeg_error_mgr errors;
    int height, v;
};

// Pictures of one component through OpenJPEG, in memory.
#pragma once

#include <openjpeg-2.5/openjpeg.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <vector>

struct OpenJpegPicture {
    int x, y, width, height;  // x and y: the place on the grid, which tells low samples from high ones
    std::vector<int32_t> samples;
};

namespace openjpeg {

// An in-memory stream for both directions. OpenJPEG keeps a pointer to this object as its user
// data, so a File must stay where it is until the stream from open() is destroyed.
struct File {
    std::vector<uint8_t> bytes;
    size_t position = 0;

    opj_stream_t *open(bool input) {
        // Every open starts at the first byte, so what encode() wrote can be read by decode() from
        // the same File.
        position = 0;
        opj_stream_t *stream = opj_stream_default_create(input);
        opj_stream_set_user_data(stream, this, nullptr);
        opj_stream_set_user_data_length(stream, bytes.size());
        opj_stream_set_read_function(stream, [](void *p, OPJ_SIZE_T n, void *file) -> OPJ_SIZE_T {
            auto &f = *static_cast<File *>(file);
            // A read near the end is cut short: with 10 bytes and position 8, a request for 4
            // gives 2. The next one gives 0, which is turned into -1, OpenJPEG's sign for the end
            // of the stream.
            n = std::min(n, f.bytes.size() - f.position);
            std::memcpy(p, f.bytes.data() + f.position, n);
            f.position += n;
            return n ? n : OPJ_SIZE_T(-1);
        });
        opj_stream_set_write_function(stream, [](void *p, OPJ_SIZE_T n, void *file) -> OPJ_SIZE_T {
            auto &f = *static_cast<File *>(file);
            // Writing after a seek back overwrites in place and must not shorten the file: 4 bytes
            // at position 10 of 100 leave the size at 100.
            f.bytes.resize(std::max(f.bytes.size(), f.position + n));
            std::memcpy(f.bytes.data() + f.position, p, n);
            f.position += n;
            return n;
        });
        opj_stream_set_seek_function(stream, [](OPJ_OFF_T to, void *file) -> OPJ_BOOL {
            static_cast<File *>(file)->position = to;
            return OPJ_TRUE;
        });
        opj_stream_set_skip_function(stream, [](OPJ_OFF_T n, void *file) -> OPJ_OFF_T {
            static_cast<File *>(file)->position += n;
            return n;
        });
        return stream;
    }
};

// Signed samples, all of the codeword kept.
inline File encode(const OpenJpegPicture &picture, int bits, int levels, bool irreversible) {
    opj_cparameters_t parameters;
    opj_set_default_encoder_parameters(&parameters);
    // OpenJPEG counts resolutions, not levels, and the lowest one counts too: 0 levels is 1
    // resolution.
    parameters.numresolution = levels + 1;
    parameters.irreversible = irreversible;
    parameters.tcp_numlayers = 1;
    parameters.cp_disto_alloc = 1;

    opj_image_cmptparm_t component = {};
    component.dx = component.dy = 1;
    component.x0 = picture.x, component.y0 = picture.y;
    component.w = picture.width, component.h = picture.height;
    component.prec = bits;
    component.sgnd = 1;
    opj_image_t *image = opj_image_create(1, &component, OPJ_CLRSPC_GRAY);
    // The area is given by its corners, the far one exclusive: x = 3 and width = 5 run from 3 to
    // 8.
    image->x0 = picture.x, image->y0 = picture.y;
    image->x1 = picture.x + picture.width, image->y1 = picture.y + picture.height;
    std::copy(picture.samples.begin(), picture.samples.end(), image->comps[0].data);

    File file;
    opj_codec_t *codec = opj_create_compress(OPJ_CODEC_J2K);
    opj_stream_t *stream = file.open(false);
    // The steps depend on each other and stop at the first that fails. The caller learns of a
    // failure from the empty bytes.
    if (!opj_setup_encoder(codec, &parameters, image) || !opj_start_compress(codec, image, stream) ||
        !opj_encode(codec, stream) || !opj_end_compress(codec, stream))
        file.bytes.clear();
    opj_stream_destroy(stream);
    opj_destroy_codec(codec);
    opj_image_destroy(image);
    return file;
}

// The picture without its last `reduce` levels; empty if that fails. Beside one with a place on the grid there may be
// an unused column or row.
inline OpenJpegPicture decode(File &file, int reduce) {
    opj_dparameters_t parameters;
    opj_set_default_decoder_parameters(&parameters);
    parameters.cp_reduce = reduce;
    opj_codec_t *codec = opj_create_decompress(OPJ_CODEC_J2K);
    opj_stream_t *stream = file.open(true);
    opj_image_t *image = nullptr;
    OpenJpegPicture picture = {};
    if (opj_setup_decoder(codec, &parameters) && opj_read_header(stream, codec, &image) &&
        opj_decode(codec, stream, image)) {
        const opj_image_comp_t &component = image->comps[0];
        // The place on the grid is not carried back: x and y are 0 whatever encode() was given.
        picture = {0,
                   0,
                   int(component.w),
                   int(component.h),
                   {component.data, component.data + size_t{component.w} * component.h}};
    }
    // The samples have been copied by now, as this frees component.data. The image is still null
    // if the header could not be read, which OpenJPEG accepts here.
    opj_image_destroy(image);
    opj_stream_destroy(stream);
    opj_destroy_codec(codec);
    return picture;
}

}  // namespace openjpeg

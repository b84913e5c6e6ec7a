// Pictures through OpenJPEG, in memory.
#pragma once

#include <openjpeg-2.5/openjpeg.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <vector>

namespace openjpeg {

struct Picture {
    int x, y, width, height;  // x and y: the place on the grid, which tells low samples from high ones
    std::vector<std::vector<int32_t>> planes;
};

struct File {
    std::vector<uint8_t> bytes;
    size_t position = 0;

    opj_stream_t *open(bool input) {
        position = 0;
        opj_stream_t *stream = opj_stream_default_create(input);
        opj_stream_set_user_data(stream, this, nullptr);
        opj_stream_set_user_data_length(stream, bytes.size());
        opj_stream_set_read_function(stream, [](void *p, OPJ_SIZE_T n, void *file) -> OPJ_SIZE_T {
            auto &f = *static_cast<File *>(file);
            n = std::min(n, f.bytes.size() - f.position);
            std::memcpy(p, f.bytes.data() + f.position, n);
            f.position += n;
            return n ? n : OPJ_SIZE_T(-1);
        });
        opj_stream_set_write_function(stream, [](void *p, OPJ_SIZE_T n, void *file) -> OPJ_SIZE_T {
            auto &f = *static_cast<File *>(file);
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

// Signed samples, all of the codeword kept; three planes go through the component transform. style: of the code-blocks,
// as in the file format. Without bytes where OpenJPEG fails, as it does with some small pictures.
inline File encode(const Picture &picture, int bits, int levels, bool irreversible, int style = 0) {
    opj_cparameters_t parameters;
    opj_set_default_encoder_parameters(&parameters);
    parameters.numresolution = levels + 1;
    parameters.irreversible = irreversible;
    parameters.tcp_numlayers = 1;
    parameters.cp_disto_alloc = 1;
    parameters.tcp_mct = picture.planes.size() == 3;
    parameters.mode = style;

    opj_image_cmptparm_t component = {};
    component.dx = component.dy = 1;
    component.x0 = picture.x, component.y0 = picture.y;
    component.w = picture.width, component.h = picture.height;
    component.prec = bits;
    component.sgnd = 1;
    std::vector<opj_image_cmptparm_t> components(picture.planes.size(), component);
    opj_image_t *image = opj_image_create(OPJ_UINT32(components.size()), components.data(),
                                          components.size() == 3 ? OPJ_CLRSPC_SRGB : OPJ_CLRSPC_GRAY);
    image->x0 = picture.x, image->y0 = picture.y;
    image->x1 = picture.x + picture.width, image->y1 = picture.y + picture.height;
    for (size_t k = 0; k < components.size(); k++)
        std::copy(picture.planes[k].begin(), picture.planes[k].end(), image->comps[k].data);

    File file;
    opj_codec_t *codec = opj_create_compress(OPJ_CODEC_J2K);
    opj_stream_t *stream = file.open(false);
    if (!opj_setup_encoder(codec, &parameters, image) || !opj_start_compress(codec, image, stream) ||
        !opj_encode(codec, stream) || !opj_end_compress(codec, stream))
        file.bytes.clear();
    opj_stream_destroy(stream);
    opj_destroy_codec(codec);
    opj_image_destroy(image);
    return file;
}

// The picture without its last `reduce` levels; without planes if OpenJPEG finds anything wrong. Beside one with a
// place on the grid there may be an unused column or row.
inline Picture decode(File &file, int reduce = 0) {
    opj_dparameters_t parameters;
    opj_set_default_decoder_parameters(&parameters);
    parameters.cp_reduce = reduce;
    opj_codec_t *codec = opj_create_decompress(OPJ_CODEC_J2K);
    bool warned = false;
    opj_set_warning_handler(codec, [](const char *, void *flag) { *static_cast<bool *>(flag) = true; }, &warned);
    opj_stream_t *stream = file.open(true);
    opj_image_t *image = nullptr;
    Picture picture = {};
    if (opj_setup_decoder(codec, &parameters) && opj_decoder_set_strict_mode(codec, OPJ_TRUE) &&
        opj_read_header(stream, codec, &image) && opj_decode(codec, stream, image) && !warned) {
        picture.width = image->comps[0].w, picture.height = image->comps[0].h;
        for (OPJ_UINT32 k = 0; k < image->numcomps; k++) {
            const int32_t *const data = image->comps[k].data;
            picture.planes.emplace_back(data, data + size_t(picture.width) * picture.height);
        }
    }
    opj_image_destroy(image);
    opj_stream_destroy(stream);
    opj_destroy_codec(codec);
    return picture;
}

}  // namespace openjpeg

// Whole files of a photo-like 4:2:0 image, from coefficients to bytes and back, beside libjpeg-turbo. Decoding includes
// memory for the coefficients: "blank" shows what that costs, with an image that has none.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <functional>
#include <memory>
#include <random>

#include "../tests/support/jpeg_file.h"

#include <jpeglib.h>

namespace {

constexpr int kWidth = 2048, kHeight = 1536;
using Bytes = std::vector<uint8_t>;

// Noise of all sizes, the coarse ones strongest, and less of it in the colours.
Bytes makePhoto() {
    // A fixed seed gives the same picture on every run, so file sizes and times can be compared.
    std::mt19937 random(1);
    std::vector<float> sum(kWidth * kHeight * 3);
    for (int size = 1; size <= 256; size *= 2) {
        // Two points more than the whole cells, because each sample also reads the grid point to
        // its right and the one below.
        const int wide = kWidth / size + 2;
        std::vector<float> grid(wide * (kHeight / size + 2) * 3);
        for (size_t i = 0; i < grid.size(); i++)
            grid[i] = std::normal_distribution<float>(0, std::pow(size, 0.6f) * (i % 3 ? 0.5f : 4))(random);
        // Blends the four grid points around a sample, per channel. With size 4 and x = 6, the
        // cell is 1 and fx is 0.5, so columns 1 and 2 count equally. With size 1 both fractions
        // are 0 and the grid is taken as it is.
        for (int i = 0; i < kWidth * kHeight * 3; i++) {
            const int x = i / 3 % kWidth, y = i / 3 / kWidth;
            const float fx = float(x % size) / size, fy = float(y % size) / size;
            const float *g = &grid[(y / size * wide + x / size) * 3 + i % 3], *h = g + 3 * wide;
            sum[i] += (g[0] * (1 - fx) + g[3] * fx) * (1 - fy) + (h[0] * (1 - fx) + h[3] * fx) * fy;
        }
    }
    Bytes photo(sum.size());
    // Clamped while still a float, since converting a value outside 0 to 255 to a byte is
    // undefined.
    for (size_t i = 0; i < sum.size(); i++) photo[i] = std::min(255.f, std::max(0.f, 128 + sum[i]));
    return photo;
}

// Holds pointers to its own error manager and to the file's bytes, so it must not be copied or
// moved, and the file must outlive it. The error manager has to be set before
// jpeg_create_decompress, which can already report errors. The standard one ends the process on a
// fatal error.
struct Reader : jpeg_decompress_struct {
    jpeg_error_mgr errors;
    explicit Reader(const Bytes &file) {
        err = jpeg_std_error(&errors);
        jpeg_create_decompress(this);
        jpeg_mem_src(this, file.data(), file.size());
        jpeg_read_header(this, TRUE);
    }
    ~Reader() { jpeg_destroy_decompress(this); }
};

// libjpeg writes into the given bytes as long as they suffice; otherwise it allocates a larger
// buffer and changes the buffer member, and the output is no longer in file. Callers therefore
// pass a vector as large as the raw photo.
struct Writer : jpeg_compress_struct {
    jpeg_error_mgr errors;
    unsigned char *buffer;
    unsigned long size;
    explicit Writer(Bytes &file) : buffer(file.data()), size(file.size()) {
        err = jpeg_std_error(&errors);
        jpeg_create_compress(this);
        jpeg_mem_dest(this, &buffer, &size);
    }
    ~Writer() { jpeg_destroy_compress(this); }
};

Bytes compress(const Bytes &photo, int quality, bool progressive) {
    Bytes file(photo.size());
    Writer out(file);
    out.image_width = kWidth;
    out.image_height = kHeight;
    out.input_components = 3;
    out.in_color_space = JCS_YCbCr;
    // Needs in_color_space first, as the defaults follow from it: for YCbCr they halve the colours
    // both ways, which is 4:2:0. Quality and progression then change these defaults.
    jpeg_set_defaults(&out);
    jpeg_set_quality(&out, quality, TRUE);
    if (progressive) jpeg_simple_progression(&out);
    jpeg_start_compress(&out, TRUE);
    for (int y = 0; y < kHeight; y++) {
        JSAMPROW row = const_cast<uint8_t *>(&photo[y * kWidth * 3]);
        jpeg_write_scanlines(&out, &row, 1);
    }
    jpeg_finish_compress(&out);
    // The size member holds the stream's length only after jpeg_finish_compress.
    file.resize(out.size);
    return file;
}

// The scans that libjpeg-turbo writes.
const std::vector<JpegScan> kOneScan = {{{0, 1, 2}, 0, 63, 0, 0}};
// Components, first and last coefficient, then the previous and the current low bit. A scan that
// refines must follow the one it refines: a brightness coefficient of 13 is sent as 13 >> 2 = 3,
// then its bit 1 (0), then its bit 0 (1).
const std::vector<JpegScan> kProgression = {
    {{0, 1, 2}, 0, 0, 0, 1}, {{0}, 1, 5, 0, 2},       {{2}, 1, 63, 0, 1}, {{1}, 1, 63, 0, 1}, {{0}, 6, 63, 0, 2},
    {{0}, 1, 63, 2, 1},      {{0, 1, 2}, 0, 0, 1, 0}, {{2}, 1, 63, 1, 0}, {{1}, 1, 63, 1, 0}, {{0}, 1, 63, 1, 0}};

void add(const std::string &name, std::function<void()> run) {
    benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State &state) {
        for (auto _ : state) run();
    })->Unit(benchmark::kMillisecond);
}

// The four benchmarks run after this returns, so they share ownership of what they use. The
// coefficients belong to peer's memory pool and are valid only while peer lives. Both images are
// read here so that encoding works without a decoding benchmark before it.
void addImage(const Bytes &photo, int quality, bool progressive, const char *name) {
    const auto file = std::make_shared<Bytes>(compress(photo, quality, progressive));
    const auto image = std::make_shared<JpegFile>();
    image->read(*file);
    const auto peer = std::make_shared<Reader>(*file);
    jvirt_barray_ptr *coefficients = jpeg_read_coefficients(peer.get());
    const auto room = std::make_shared<Bytes>(photo.size());

    const std::string kind = (progressive ? "/progressive/" : "/baseline/") + std::string(name);
    add("Decode" + kind + "/kro", [=] { image->read(*file); });
    add("Decode" + kind + "/libjpeg-turbo", [=] {
        Reader in(*file);
        jpeg_read_coefficients(&in);
    });
    add("Encode" + kind + "/kro", [=] {
        int32_t position = 0;
        // position runs on from scan to scan, so they land one after another in room. Progressive
        // scans are counted before they are encoded; libjpeg-turbo likewise makes an extra pass
        // for its Huffman tables in that mode.
        for (const JpegScan &scan : progressive ? kProgression : kOneScan) {
            if (progressive) image->countScan(scan);
            image->encodeScan(scan, room->data(), room->size(), &position);
        }
    });
    add("Encode" + kind + "/libjpeg-turbo", [=] {
        Writer out(*room);
        jpeg_copy_critical_parameters(peer.get(), &out);
        // Must follow jpeg_copy_critical_parameters, which sets the defaults again.
        if (progressive) jpeg_simple_progression(&out);
        jpeg_write_coefficients(&out, coefficients);
        // The entropy coding happens here; jpeg_write_coefficients only prepares it.
        jpeg_finish_compress(&out);
    });
}

}  // namespace

int main(int argc, char **argv) {
    // All images are made and compressed before the arguments are parsed, so even a filtered run
    // pays for this setup.
    const Bytes photo = makePhoto();
    for (const bool progressive : {false, true}) {
        addImage(Bytes(photo.size(), 128), 75, progressive, "blank");
        addImage(photo, 75, progressive, "q75");
        addImage(photo, 95, progressive, "q95");
    }
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}

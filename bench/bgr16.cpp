// 16-bit pixels beside libyuv, which goes by way of 32-bit pixels where it has no direct conversion. Images that stay
// in the cache, one of them small, on one thread.
#include <benchmark/benchmark.h>
#include <kro/kro.h>
#include <libyuv.h>

#include <string>
#include <vector>

namespace {

// Times conversions between 16-bit 565 pixels and planar 4:2:0, packed 4:2:2 pairs and 24-bit BGR,
// each once with kro and once with libyuv, at both sizes. The initialiser of kBenchmarks registers
// them all through add during static initialisation. Each run builds its own Images outside the
// timed loop, and the callback finds source, destination and libyuv's intermediate buffer there,
// so both libraries start from equal contents. Steps are given in bytes throughout.
constexpr ImageSize kSizes[] = {{640, 64}, {16, 16}};

struct Images {
    ImageSize size;
    // Members are initialised in order of declaration and these read size, so size has to stay
    // first. Halving the chroma steps needs an even width.
    int width = size.width, height = size.height, steps[3] = {width, width / 2, width / 2};
    std::vector<uint16_t> pixels = std::vector<uint16_t>(width * height, 0x1234);
    // Four bytes a pixel is the widest layout used, so bytes also has room for the layouts of 2
    // and 3 bytes. argb copies bytes and must come after it.
    std::vector<uint8_t> planes[3], bytes = std::vector<uint8_t>(width * height * 4, 99), argb = bytes;
    uint8_t *plane[3];

    explicit Images(ImageSize size) : size(size) {
        // Each chroma plane is as large as luma, though 4:2:0 fills a quarter of it: 10240 of
        // 40960 bytes at 640 x 64. The pointers lead into this object's vectors, so a copied
        // Images would still point at the original.
        for (int i = 0; i < 3; i++) planes[i].assign(width * height, 100), plane[i] = planes[i].data();
    }
    uint8_t *packed() { return reinterpret_cast<uint8_t *>(pixels.data()); }
};

template <class F>
void add(const std::string &name, F convert) {
    for (const ImageSize size : kSizes) {
        const std::string title = std::to_string(size.width) + "x" + std::to_string(size.height) + "/" + name;
        // Captured by value, because the callback runs after add has returned.
        benchmark::RegisterBenchmark(title.c_str(), [=](benchmark::State &state) {
            Images i(size);
            for (auto _ : state) convert(i);
            // Items are pixels, 40960 or 256 an iteration, which makes rates of the two sizes
            // comparable.
            state.SetItemsProcessed(state.iterations() * size.width * size.height);
        });
    }
}

const auto kBenchmarks = [] {
    add("565To420/kro",
        [](Images &i) { kroiBGR565ToYCbCr420_16u8u_C3P3R(i.pixels.data(), 2 * i.width, i.plane, i.steps, i.size); });
    add("565To420/libyuv", [](Images &i) {
        libyuv::RGB565ToI420(i.packed(), 2 * i.width, i.plane[0], i.width, i.plane[1], i.width / 2, i.plane[2],
                             i.width / 2, i.width, i.height);
    });
    add("565To422Pairs/kro", [](Images &i) {
        kroiBGR565ToYCbCr422_16u8u_C3C2R(i.pixels.data(), 2 * i.width, i.bytes.data(), 2 * i.width, i.size);
    });
    add("565To422Pairs/libyuv", [](Images &i) {
        libyuv::RGB565ToARGB(i.packed(), 2 * i.width, i.argb.data(), 4 * i.width, i.width, i.height);
        libyuv::ARGBToYUY2(i.argb.data(), 4 * i.width, i.bytes.data(), 2 * i.width, i.width, i.height);
    });
    add("420To565/kro",
        [](Images &i) { kroiYCbCr420ToBGR565_8u16u_P3C3R(i.plane, i.steps, i.pixels.data(), 2 * i.width, i.size); });
    add("420To565/libyuv", [](Images &i) {
        libyuv::I420ToRGB565(i.plane[0], i.width, i.plane[1], i.width / 2, i.plane[2], i.width / 2, i.packed(),
                             2 * i.width, i.width, i.height);
    });
    add("422PairsTo565/kro", [](Images &i) {
        kroiYCbCr422ToBGR565_8u16u_C2C3R(i.bytes.data(), 2 * i.width, i.pixels.data(), 2 * i.width, i.size);
    });
    add("422PairsTo565/libyuv", [](Images &i) {
        libyuv::YUY2ToARGB(i.bytes.data(), 2 * i.width, i.argb.data(), 4 * i.width, i.width, i.height);
        libyuv::ARGBToRGB565(i.argb.data(), 4 * i.width, i.packed(), 2 * i.width, i.width, i.height);
    });
    add("565ToBGR/kro", [](Images &i) {
        kroiBGR565ToBGR_16u8u_C3R(i.pixels.data(), 2 * i.width, i.bytes.data(), 3 * i.width, i.size);
    });
    add("565ToBGR/libyuv", [](Images &i) {
        libyuv::RGB565ToARGB(i.packed(), 2 * i.width, i.argb.data(), 4 * i.width, i.width, i.height);
        // RGB24 lies in memory as B, G, R, so this matches the BGR output of kro.
        libyuv::ARGBToRGB24(i.argb.data(), 4 * i.width, i.bytes.data(), 3 * i.width, i.width, i.height);
    });
    add("BGRTo565/kro", [](Images &i) {
        kroiBGRToBGR565_8u16u_C3R(i.bytes.data(), 3 * i.width, i.pixels.data(), 2 * i.width, i.size);
    });
    add("BGRTo565/libyuv", [](Images &i) {
        libyuv::RGB24ToARGB(i.bytes.data(), 3 * i.width, i.argb.data(), 4 * i.width, i.width, i.height);
        libyuv::ARGBToRGB565(i.argb.data(), 4 * i.width, i.packed(), 2 * i.width, i.width, i.height);
    });
    return 0;
}();

}  // namespace

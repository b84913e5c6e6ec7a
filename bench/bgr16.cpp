// 16-bit pixels beside libyuv, which goes by way of 32-bit pixels where it has no direct conversion. Images that stay
// in the cache, on one thread.
#include <benchmark/benchmark.h>
#include <kro/kro.h>
#include <libyuv.h>

#include <string>
#include <vector>

namespace {

constexpr int kWidth = 640, kHeight = 64;
constexpr ImageSize kSize = {kWidth, kHeight};

struct Images {
    std::vector<uint16_t> pixels = std::vector<uint16_t>(kWidth * kHeight, 0x1234);
    std::vector<uint8_t> planes[3], bytes = std::vector<uint8_t>(kWidth * kHeight * 4, 99), argb = bytes;
    uint8_t *plane[3];
    int steps[3] = {kWidth, kWidth / 2, kWidth / 2};

    Images() {
        for (int i = 0; i < 3; i++) planes[i].assign(kWidth * kHeight, 100), plane[i] = planes[i].data();
    }
    uint8_t *packed() { return reinterpret_cast<uint8_t *>(pixels.data()); }
};

template <class F>
void add(const char *name, F convert) {
    benchmark::RegisterBenchmark(name, [=](benchmark::State &state) {
        Images i;
        for (auto _ : state) convert(i);
        state.SetItemsProcessed(state.iterations() * kWidth * kHeight);
    });
}

const auto kBenchmarks = [] {
    add("565To420/kro",
        [](Images &i) { kroiBGR565ToYCbCr420_16u8u_C3P3R(i.pixels.data(), 2 * kWidth, i.plane, i.steps, kSize); });
    add("565To420/libyuv", [](Images &i) {
        libyuv::RGB565ToI420(i.packed(), 2 * kWidth, i.plane[0], kWidth, i.plane[1], kWidth / 2, i.plane[2], kWidth / 2,
                             kWidth, kHeight);
    });
    add("565To422Pairs/kro", [](Images &i) {
        kroiBGR565ToYCbCr422_16u8u_C3C2R(i.pixels.data(), 2 * kWidth, i.bytes.data(), 2 * kWidth, kSize);
    });
    add("565To422Pairs/libyuv", [](Images &i) {
        libyuv::RGB565ToARGB(i.packed(), 2 * kWidth, i.argb.data(), 4 * kWidth, kWidth, kHeight);
        libyuv::ARGBToYUY2(i.argb.data(), 4 * kWidth, i.bytes.data(), 2 * kWidth, kWidth, kHeight);
    });
    add("420To565/kro",
        [](Images &i) { kroiYCbCr420ToBGR565_8u16u_P3C3R(i.plane, i.steps, i.pixels.data(), 2 * kWidth, kSize); });
    add("420To565/libyuv", [](Images &i) {
        libyuv::I420ToRGB565(i.plane[0], kWidth, i.plane[1], kWidth / 2, i.plane[2], kWidth / 2, i.packed(), 2 * kWidth,
                             kWidth, kHeight);
    });
    add("422PairsTo565/kro", [](Images &i) {
        kroiYCbCr422ToBGR565_8u16u_C2C3R(i.bytes.data(), 2 * kWidth, i.pixels.data(), 2 * kWidth, kSize);
    });
    add("422PairsTo565/libyuv", [](Images &i) {
        libyuv::YUY2ToARGB(i.bytes.data(), 2 * kWidth, i.argb.data(), 4 * kWidth, kWidth, kHeight);
        libyuv::ARGBToRGB565(i.argb.data(), 4 * kWidth, i.packed(), 2 * kWidth, kWidth, kHeight);
    });
    add("565ToBGR/kro",
        [](Images &i) { kroiBGR565ToBGR_16u8u_C3R(i.pixels.data(), 2 * kWidth, i.bytes.data(), 3 * kWidth, kSize); });
    add("565ToBGR/libyuv", [](Images &i) {
        libyuv::RGB565ToARGB(i.packed(), 2 * kWidth, i.argb.data(), 4 * kWidth, kWidth, kHeight);
        libyuv::ARGBToRGB24(i.argb.data(), 4 * kWidth, i.bytes.data(), 3 * kWidth, kWidth, kHeight);
    });
    add("BGRTo565/kro",
        [](Images &i) { kroiBGRToBGR565_8u16u_C3R(i.bytes.data(), 3 * kWidth, i.pixels.data(), 2 * kWidth, kSize); });
    add("BGRTo565/libyuv", [](Images &i) {
        libyuv::RGB24ToARGB(i.bytes.data(), 3 * kWidth, i.argb.data(), 4 * kWidth, kWidth, kHeight);
        libyuv::ARGBToRGB565(i.argb.data(), 4 * kWidth, i.packed(), 2 * kWidth, kWidth, kHeight);
    });
    return 0;
}();

}  // namespace

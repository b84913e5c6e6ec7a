// Halving and doubling chroma planes. Bytes a second: those of the larger plane.
#include <benchmark/benchmark.h>
#include <kro/kro.h>
#include <libyuv/scale.h>

#include <vector>

namespace {

// Times the halving of a 1920 x 64 plane and the doubling of a 960 x 32 one. add allocates buffers
// that are large enough for either direction and passes the callback a source pointer inside a
// margin. kWhole and kHalf change places as source and destination size.
constexpr int kWidth = 1920, kHeight = 64;

template <class F>
void add(const char *name, F function) {
    benchmark::RegisterBenchmark(name, [=](benchmark::State &state) {
        // A row and a few samples more on each side, which doubling looks at.
        const int step = kWidth + 64;
        std::vector<uint8_t> src(step * (kHeight + 2)), dst(kWidth * kHeight);
        // Keeps the low byte of the shifted square: i = 100 gives 312, stored as 56.
        for (size_t i = 0; i < src.size(); i++) src[i] = i * i >> 5;
        for (auto _ : state) {
            // Skips the margin's first row and 32 samples, so reads just above and to the left
            // stay in the vector.
            function(src.data() + step + 32, step, dst.data());
            benchmark::ClobberMemory();
        }
        state.SetItemsProcessed(state.iterations() * kWidth * kHeight);
    });
}

constexpr ImageSize kWhole{kWidth, kHeight}, kHalf{kWidth / 2, kHeight / 2};

const int registered = [] {
    add("Halve/kro", [](const uint8_t *src, int step, uint8_t *dst) {
        kroiSampleDownH2V2_JPEG_8u_C1R(src, step, kWhole, dst, kHalf.width, kHalf);
    });
    add("Halve/libyuv", [](const uint8_t *src, int step, uint8_t *dst) {
        libyuv::ScalePlane(src, step, kWidth, kHeight, dst, kHalf.width, kHalf.width, kHalf.height, libyuv::kFilterBox);
    });
    add("Double/kro", [](const uint8_t *src, int step, uint8_t *dst) {
        kroiSampleUpH2V2_JPEG_8u_C1R(src, step, kHalf, dst, kWidth, kWhole);
    });
    add("Double/libyuv", [](const uint8_t *src, int step, uint8_t *dst) {
        libyuv::ScalePlane(src, step, kHalf.width, kHalf.height, dst, kWidth, kWidth, kHeight, libyuv::kFilterBilinear);
    });
    return 0;
}();

}  // namespace

// Five wavelet levels over a 2048 x 2048 tile. OpenJPEG's part is what they add to the time of a blank picture.
#include <benchmark/benchmark.h>
#include <kro/kro.h>

#include <chrono>

#include "../tests/support/openjpeg.h"

namespace {

constexpr int kSize = 2048, kLevels = 5;

template <class F>
double seconds(F f) {
    const auto start = std::chrono::steady_clock::now();
    f();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

template <class T>
using Transform = KroStatus(KRO_CALL *)(T *, int32_t, const ImageRect *, uint8_t *);

template <class T>
void tile(benchmark::State &state, Transform<T> transform) {
    static T image[kSize * kSize];
    static uint8_t buffer[(kSize + 8) * sizeof(T)];
    for (auto _ : state)
        for (int size = kSize, i = 0; i < kLevels; size /= 2, i++) {
            const ImageRect rect = {0, 0, size, size};
            transform(image, kSize * sizeof(T), &rect, buffer);
        }
}

void openJpeg(benchmark::State &state, bool forward, bool irreversible) {
    const openjpeg::Picture blank = {0, 0, kSize, kSize, {std::vector<int32_t>(kSize * kSize)}};
    openjpeg::File files[2];
    for (int i = 0; i < 2; i++) files[i] = openjpeg::encode(blank, 8, i * kLevels, irreversible);
    for (auto _ : state) {
        double time[2];
        for (int i = 0; i < 2; i++)
            time[i] = seconds([&] {
                if (forward)
                    openjpeg::encode(blank, 8, i * kLevels, irreversible);
                else
                    openjpeg::decode(files[i], 0);
            });
        state.SetIterationTime(std::max(time[1] - time[0], 1e-9));
    }
}

const auto kBenchmarks = [] {
    const auto add = [](const char *name, auto run) {
        return benchmark::RegisterBenchmark(name, run)->Unit(benchmark::kMillisecond);
    };
    add("Forward53/kro", [](auto &state) { tile<int32_t>(state, kroiWTFwd_B53_JPEG2K_32s_C1IR); });
    add("Forward53/kro-16s", [](auto &state) { tile<int16_t>(state, kroiWTFwd_B53_JPEG2K_16s_C1IR); });
    add("Forward53/openjpeg", [](auto &state) { openJpeg(state, true, false); })->UseManualTime();
    add("Inverse53/kro", [](auto &state) { tile<int32_t>(state, kroiWTInv_B53_JPEG2K_32s_C1IR); });
    add("Inverse53/kro-16s", [](auto &state) { tile<int16_t>(state, kroiWTInv_B53_JPEG2K_16s_C1IR); });
    add("Inverse53/openjpeg", [](auto &state) { openJpeg(state, false, false); })->UseManualTime();
    add("Forward97/kro", [](auto &state) { tile<int32_t>(state, kroiWTFwd_D97_JPEG2K_32s_C1IR); });
    add("Forward97/kro-16s", [](auto &state) { tile<int16_t>(state, kroiWTFwd_D97_JPEG2K_16s_C1IR); });
    add("Forward97/openjpeg", [](auto &state) { openJpeg(state, true, true); })->UseManualTime();
    add("Inverse97/kro", [](auto &state) { tile<int32_t>(state, kroiWTInv_D97_JPEG2K_32s_C1IR); });
    add("Inverse97/kro-16s", [](auto &state) { tile<int16_t>(state, kroiWTInv_D97_JPEG2K_16s_C1IR); });
    add("Inverse97/openjpeg", [](auto &state) { openJpeg(state, false, true); })->UseManualTime();
    return 0;
}();

}  // namespace

// Five wavelet levels over a tile of 2048 x 2048, and one over a small tile. OpenJPEG's functions for a tile are timed
// inside its codec.
#include <benchmark/benchmark.h>
#include <kro/kro.h>

#include <chrono>

#include "../tests/support/openjpeg.h"

// Times the 5/3 and 9/7 wavelet transforms, forward and inverse. tile calls kro's functions
// directly, while openJpeg runs a whole encoding or decoding and reports only the part spent in
// the wavelet functions. The wrappers made by TIMED add that part to seconds, which openJpeg
// clears before each run and hands over as manual time afterwards. The variable has no lock, so
// the wrapped calls must come from one thread.
static double seconds;

// The linker sends the codec's calls here.
#define TIMED(name)                                                                                 \
    extern "C" int __real_##name(void *codec, void *tile, uint32_t levels);                         \
    extern "C" int __wrap_##name(void *codec, void *tile, uint32_t levels) {                        \
        const auto start = std::chrono::steady_clock::now();                                        \
        const int r = __real_##name(codec, tile, levels);                                           \
        seconds += std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(); \
        return r;                                                                                   \
    }
// The names follow the linker's --wrap option, which has to be given for each of the four
// functions. Time is added up, so several calls in one run all count.
TIMED(opj_dwt_encode)
TIMED(opj_dwt_encode_real)
TIMED(opj_dwt_decode)
TIMED(opj_dwt_decode_real)

namespace {

struct Tile {
    int size, levels;
};
// kLarge also sets the size of the static arrays in tile, so no other Tile may be larger.
constexpr Tile kLarge = {2048, 5}, kSmall = {32, 1};

template <class T>
using Transform = KroStatus(KRO_CALL *)(T *, int32_t, const ImageRect *, uint8_t *);

template <class T>
void tile(benchmark::State &state, Transform<T> transform, Tile tile = kLarge) {
    // Static because 16 MiB of 32-bit samples would overflow a usual stack. It starts as zeros,
    // and benchmarks with the same T share it.
    static T image[kLarge.size * kLarge.size];
    static uint8_t buffer[(kLarge.size + 8) * sizeof(T)];
    // Each level covers the top left quarter of the one before: 2048, 1024, 512, 256 and 128 for
    // kLarge. The step remains that of the whole tile. Inverse transforms go through the sizes in
    // this same order.
    for (auto _ : state)
        for (int size = tile.size, i = 0; i < tile.levels; size /= 2, i++) {
            const ImageRect rect = {0, 0, size, size};
            transform(image, tile.size * sizeof(T), &rect, buffer);
        }
}

void openJpeg(benchmark::State &state, bool forward, bool irreversible, Tile tile = kLarge) {
    const openjpeg::Picture blank = {0, 0, tile.size, tile.size, {std::vector<int32_t>(tile.size * tile.size)}};
    // The forward case does not use this file, but it is encoded before the loop in both cases, so
    // its cost stays out of the iterations.
    openjpeg::File file = openjpeg::encode(blank, 8, tile.levels, irreversible);
    for (auto _ : state) {
        // Drops what the previous iteration, or the encoding above, has added.
        seconds = 0;
        if (forward)
            openjpeg::encode(blank, 8, tile.levels, irreversible);
        else
            openjpeg::decode(file, 0);
        // Takes effect only with UseManualTime, which each openjpeg registration therefore adds;
        // without it the whole codec would be measured.
        state.SetIterationTime(seconds);
    }
}

const auto kBenchmarks = [] {
    const auto add = [](const char *name, auto run) {
        // Returns the registered benchmark, so that a caller can chain UseManualTime.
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
    add("Inverse97_32x32/kro", [](auto &state) { tile<int32_t>(state, kroiWTInv_D97_JPEG2K_32s_C1IR, kSmall); });
    add("Inverse97_32x32/openjpeg", [](auto &state) { openJpeg(state, false, true, kSmall); })->UseManualTime();
    return 0;
}();

}  // namespace

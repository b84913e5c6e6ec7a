// One 8x8 block each way, beside libjpeg-turbo's own kernels.
#include <benchmark/benchmark.h>
#include <kro/kro.h>

#include <random>

extern "C" {
void jsimd_convsamp_avx2(uint8_t **rows, unsigned column, int16_t *workspace);
void jsimd_fdct_islow_avx2(int16_t *data);
void jsimd_quantize_avx2(int16_t *coefficients, int16_t *divisors, int16_t *workspace);
void jsimd_idct_islow_avx2(void *table, int16_t *coefficients, uint8_t **rows, unsigned column);
void jsimd_idct_4x4_sse2(void *table, int16_t *coefficients, uint8_t **rows, unsigned column);
void jsimd_idct_2x2_sse2(void *table, int16_t *coefficients, uint8_t **rows, unsigned column);
}

namespace {

constexpr int kSize = 1024;

// Shared by all the benchmarks here, and static because it holds about 3 MB. The inverse ones
// overwrite samples, which the forward ones read, so the forward ones are registered first and
// still see the noisy gradient.
struct Picture {
    alignas(32) uint8_t samples[kSize * kSize];
    alignas(32) int16_t blocks[kSize * kSize], encoded[64];
    alignas(32) uint16_t forward[64], inverse[64];
    alignas(32) int16_t divisors[256], flat[64] = {30};

    Picture() {
        std::mt19937 random(1);
        for (int i = 0; i < kSize * kSize; i++) samples[i] = (i % kSize + i / kSize) / 8 + random() % 16;
        uint8_t raw[64];
        for (int i = 0; i < 64; i++) raw[i] = 8 + i / 2;
        kroiQuantFwdTableInit_JPEG_8u16u(raw, forward);
        kroiQuantInvTableInit_JPEG_8u16u(raw, inverse);
        // Four equal runs of 64 values, each going 1, 17, 33 up to 1009. The quantised result
        // lands in encoded, which nothing reads, so only the time matters.
        for (int i = 0; i < 256; i++) divisors[i] = 1 + i % 64 * 16;
        // Gives the inverse benchmarks real coefficients even when a filter leaves out
        // Forward/kro. Both tables must be set up before this.
        eachBlock([&](uint8_t *p, int16_t *block) { kroiDCTQuantFwd8x8LS_JPEG_8u16s_C1R(p, kSize, block, forward); });
    }

    template <class F>
    void eachBlock(F f) {
        // Coefficients lie block after block while samples lie row by row. The block at x = 0, y =
        // 8 is number 128, so its coefficients start at 128 * 64 = 8192.
        int16_t *block = blocks;
        for (int y = 0; y < kSize; y += 8)
            for (int x = 0; x < kSize; x += 8, block += 64) f(&samples[y * kSize + x], block);
    }
} picture;

// The row pointers that libjpeg's interface takes. p already points at the block's own column,
// which is why the callers pass column 0.
struct Rows {
    uint8_t *row[8];
    explicit Rows(uint8_t *p) {
        for (int i = 0; i < 8; i++) row[i] = p + i * kSize;
    }
};

template <class F>
void run(benchmark::State &state, F f) {
    for (auto _ : state) picture.eachBlock(f);
    // An item is one full-size sample, also for Half and Quarter, so their rates compare directly
    // with Inverse.
    state.SetItemsProcessed(state.iterations() * kSize * kSize);
}

const auto kBenchmarks = [] {
    const auto add = [](const char *name, auto f) {
        benchmark::RegisterBenchmark(name, [=](benchmark::State &state) { run(state, f); });
    };
    add("Forward/kro",
        [](uint8_t *p, int16_t *b) { kroiDCTQuantFwd8x8LS_JPEG_8u16s_C1R(p, kSize, b, picture.forward); });
    // The three kernels together do what the single kro call does: samples to signed values, the
    // transform in place, then quantising. The workspace is aligned for AVX2 loads.
    add("Forward/libjpeg-turbo", [](uint8_t *p, int16_t *) {
        alignas(32) int16_t workspace[64];
        jsimd_convsamp_avx2(Rows(p).row, 0, workspace);
        jsimd_fdct_islow_avx2(workspace);
        jsimd_quantize_avx2(picture.encoded, picture.divisors, workspace);
    });
    add("Inverse/kro",
        [](uint8_t *p, int16_t *b) { kroiDCTQuantInv8x8LS_JPEG_16s8u_C1R(b, p, kSize, picture.inverse); });
    add("Inverse/libjpeg-turbo",
        [](uint8_t *p, int16_t *b) { jsimd_idct_islow_avx2(picture.inverse, b, Rows(p).row, 0); });
    // As on a white page
    add("InverseFlat/kro",
        [](uint8_t *p, int16_t *) { kroiDCTQuantInv8x8LS_JPEG_16s8u_C1R(picture.flat, p, kSize, picture.inverse); });
    add("InverseFlat/libjpeg-turbo",
        [](uint8_t *p, int16_t *) { jsimd_idct_islow_avx2(picture.inverse, picture.flat, Rows(p).row, 0); });
    // The small result goes to the top left of each 8x8 area, since p still moves on by 8.
    add("Half/kro",
        [](uint8_t *p, int16_t *b) { kroiDCTQuantInv8x8To4x4LS_JPEG_16s8u_C1R(b, p, kSize, picture.inverse); });
    add("Half/libjpeg-turbo", [](uint8_t *p, int16_t *b) { jsimd_idct_4x4_sse2(picture.inverse, b, Rows(p).row, 0); });
    add("Quarter/kro",
        [](uint8_t *p, int16_t *b) { kroiDCTQuantInv8x8To2x2LS_JPEG_16s8u_C1R(b, p, kSize, picture.inverse); });
    add("Quarter/libjpeg-turbo",
        [](uint8_t *p, int16_t *b) { jsimd_idct_2x2_sse2(picture.inverse, b, Rows(p).row, 0); });
    return 0;
}();

}  // namespace

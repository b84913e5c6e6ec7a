// Colour conversion, whole images and minimum coded units, 1920 x 32 pixels at a time.
#include <benchmark/benchmark.h>
#include <kro/kro.h>

#include "../tests/support/libjpeg_color.h"

namespace {

constexpr int kWidth = 1920, kHeight = 32;

void countPixels(benchmark::State &state) { state.SetItemsProcessed(state.iterations() * kWidth * kHeight); }

void fill(Rows &rows) {
    uint32_t v = 1;
    for (uint8_t &sample : rows.samples) sample = (v = v * 1664525 + 1013904223) >> 24;
}

template <class F>
void forward(const std::string &name, J_COLOR_SPACE space, int bytes, int h, int v, F convert) {
    benchmark::RegisterBenchmark(("ToYCbCr" + name + "/kro").c_str(), [=](benchmark::State &state) {
        Rows pixels(kWidth * bytes, kHeight), y(kWidth, kHeight), cb(kWidth / h, kHeight / v),
            cr(kWidth / h, kHeight / v);
        fill(pixels);
        uint8_t *const planes[] = {y.samples.data(), cb.samples.data(), cr.samples.data()};
        for (auto _ : state) {
            convert(pixels.samples.data(), planes);
            benchmark::ClobberMemory();
        }
        countPixels(state);
    });
    benchmark::RegisterBenchmark(("ToYCbCr" + name + "/libjpeg-turbo").c_str(), [=](benchmark::State &state) {
        Rows pixels(kWidth * bytes, kHeight);
        fill(pixels);
        LibjpegEncoder encoder(space, bytes, kWidth, kHeight, h, v);
        for (auto _ : state) {
            encoder.convert(pixels.rows.data());
            benchmark::ClobberMemory();
        }
        countPixels(state);
    });
}

template <class F>
void inverse(const std::string &name, J_COLOR_SPACE space, int bytes, int h, int v, F convert) {
    benchmark::RegisterBenchmark(("FromYCbCr" + name + "/kro").c_str(), [=](benchmark::State &state) {
        Rows pixels(kWidth * bytes, kHeight), y(kWidth, kHeight), cb(kWidth / h, kHeight / v),
            cr(kWidth / h, kHeight / v);
        fill(y), fill(cb), fill(cr);
        const uint8_t *const planes[] = {y.samples.data(), cb.samples.data(), cr.samples.data()};
        for (auto _ : state) {
            convert(planes, pixels.samples.data());
            benchmark::ClobberMemory();
        }
        countPixels(state);
    });
    benchmark::RegisterBenchmark(("FromYCbCr" + name + "/libjpeg-turbo").c_str(), [=](benchmark::State &state) {
        LibjpegDecoder decoder(space, bytes, kWidth, kHeight, h, v);
        for (Rows &plane : decoder.planes) fill(plane);
        for (auto _ : state) {
            decoder.convert();
            benchmark::ClobberMemory();
        }
        countPixels(state);
    });
}

constexpr ImageSize kSize{kWidth, kHeight};

// Blocks are reused, as a codec does.
template <int h, int v, class F>
auto toMcu(F function, int bytes) {
    return [=](const uint8_t *pixels, uint8_t *const *) {
        alignas(32) static int16_t blocks[6][64];
        int16_t *const planes[] = {blocks[0], blocks[4], blocks[5]};
        for (int y = 0; y < kHeight; y += 8 * v)
            for (int x = 0; x < kWidth; x += 8 * h) function(pixels + (y * kWidth + x) * bytes, kWidth * bytes, planes);
    };
}
template <int h, int v, class F>
auto fromMcu(F function, int bytes) {
    return [=](const uint8_t *const *, uint8_t *pixels) {
        alignas(32) static int16_t blocks[6][64];
        const int16_t *const planes[] = {blocks[0], blocks[4], blocks[5]};
        for (int y = 0; y < kHeight; y += 8 * v)
            for (int x = 0; x < kWidth; x += 8 * h) function(planes, pixels + (y * kWidth + x) * bytes, kWidth * bytes);
    };
}

template <class F>
auto toFull(F function, int bytes) {
    return [=](const uint8_t *p, uint8_t *const *d) { function(p, kWidth * bytes, d, kWidth, kSize); };
}
template <class F>
auto toHalved(F function, int bytes) {
    return [=](const uint8_t *p, uint8_t *const *d) {
        const int32_t steps[] = {kWidth, kWidth / 2, kWidth / 2};
        function(p, kWidth * bytes, d, steps, kSize);
    };
}
template <class F>
auto fromFull(F function) {
    return [=](const uint8_t *const *s, uint8_t *p) { function(s, kWidth, p, kWidth * 3, kSize); };
}
template <class F>
auto fromHalved(F function) {
    const auto call = [=](const uint8_t *const *s, uint8_t *p) {
        const int32_t steps[] = {kWidth, kWidth / 2, kWidth / 2};
        function(s, steps, p, kWidth * 3, kSize);
    };
    return call;
}

const int registered = [] {
    forward("444/BGR", JCS_EXT_BGR, 3, 1, 1, toFull(kroiBGRToYCbCr_JPEG_8u_C3P3R, 3));
    forward("444/RGBA", JCS_EXT_RGBX, 4, 1, 1, toFull(kroiRGBToYCbCr_JPEG_8u_C4P3R, 4));
    forward("422/BGR", JCS_EXT_BGR, 3, 2, 1, toHalved(kroiBGRToYCbCr422_JPEG_8u_C3P3R, 3));
    forward("411/BGR", JCS_EXT_BGR, 3, 2, 2, toHalved(kroiBGRToYCbCr411_JPEG_8u_C3P3R, 3));
    forward("411/RGBA", JCS_EXT_RGBX, 4, 2, 2, toHalved(kroiRGBToYCbCr411_JPEG_8u_C4P3R, 4));
    forward("444/BGR/blocks", JCS_EXT_BGR, 3, 1, 1, toMcu<1, 1>(kroiBGRToYCbCr444LS_MCU_8u16s_C3P3R, 3));
    forward("422/BGR/blocks", JCS_EXT_BGR, 3, 2, 1, toMcu<2, 1>(kroiBGRToYCbCr422LS_MCU_8u16s_C3P3R, 3));
    forward("411/BGR/blocks", JCS_EXT_BGR, 3, 2, 2, toMcu<2, 2>(kroiBGRToYCbCr411LS_MCU_8u16s_C3P3R, 3));

    inverse("444/BGR", JCS_EXT_BGR, 3, 1, 1, fromFull(kroiYCbCrToBGR_JPEG_8u_P3C3R));
    inverse("444/RGBA", JCS_EXT_RGBX, 4, 1, 1, [](const uint8_t *const *s, uint8_t *p) {
        kroiYCbCrToRGB_JPEG_8u_P3C4R(s, kWidth, p, kWidth * 4, kSize, 255);
    });
    inverse("422/BGR", JCS_EXT_BGR, 3, 2, 1, fromHalved(kroiYCbCr422ToBGR_JPEG_8u_P3C3R));
    inverse("411/BGR", JCS_EXT_BGR, 3, 2, 2, fromHalved(kroiYCbCr411ToBGR_JPEG_8u_P3C3R));
    inverse("411/RGBA", JCS_EXT_RGBX, 4, 2, 2, [](const uint8_t *const *s, uint8_t *p) {
        const int32_t steps[] = {kWidth, kWidth / 2, kWidth / 2};
        kroiYCbCr411ToRGB_JPEG_8u_P3C4R(s, steps, p, kWidth * 4, kSize, 255);
    });
    inverse("444/BGR/blocks", JCS_EXT_BGR, 3, 1, 1, fromMcu<1, 1>(kroiYCbCr444ToBGRLS_MCU_16s8u_P3C3R, 3));
    inverse("422/BGR/blocks", JCS_EXT_BGR, 3, 2, 1, fromMcu<2, 1>(kroiYCbCr422ToBGRLS_MCU_16s8u_P3C3R, 3));
    inverse("411/BGR/blocks", JCS_EXT_BGR, 3, 2, 2, fromMcu<2, 2>(kroiYCbCr411ToBGRLS_MCU_16s8u_P3C3R, 3));
    return 0;
}();

}  // namespace

// Colour conversion, whole images and minimum coded units: 1920 x 32 pixels at a time, and small images.
#include <benchmark/benchmark.h>
#include <kro/kro.h>
#include <libyuv.h>

#include "../tests/support/libjpeg_color.h"

namespace {

// Times the conversion between packed colour pixels and YCbCr, with full or halved chroma, to and
// from planes or blocks of 64 coefficients. forward and inverse each register a kro benchmark and
// one of libjpeg-turbo for the same layout. Adapters such as toFull, toHalved and toMcu turn kro
// functions of different signatures into callables that take source, destination and size, which
// is all the timed loops know of them.
constexpr ImageSize kLarge{1920, 32};

void countPixels(benchmark::State &state, ImageSize size) {
    state.SetItemsProcessed(state.iterations() * size.width * size.height);
}

// Only widths below 1920 appear in the name: ToYCbCr444/BGR/16x16/kro, but ToYCbCr444/BGR/kro for
// the large image.
std::string title(const std::string &job, ImageSize size, const char *library) {
    const bool isSmall = size.width < kLarge.width;
    return job + (isSmall ? "/" + std::to_string(size.width) + "x" + std::to_string(size.height) : "") + "/" + library;
}

void fill(Rows &rows) {
    uint32_t v = 1;
    // A linear congruential generator that wraps at 32 bits. The top byte is taken because low
    // bits of such generators repeat after short periods. Every call starts from the same seed, so
    // both libraries get the same samples.
    for (uint8_t &sample : rows.samples) sample = (v = v * 1664525 + 1013904223) >> 24;
}

template <class F>
void forward(const std::string &name, J_COLOR_SPACE space, int bytes, int h, int v, F convert,
             ImageSize size = kLarge) {
    const int width = size.width, height = size.height;
    benchmark::RegisterBenchmark(title("ToYCbCr" + name, size, "kro").c_str(), [=](benchmark::State &state) {
        // h and v divide the chroma size: 2 and 2 make 960 x 16 planes for 1920 x 32 pixels. Width
        // and height must be divisible by them.
        Rows pixels(width * bytes, height), y(width, height), cb(width / h, height / v), cr(width / h, height / v);
        fill(pixels);
        uint8_t *const planes[] = {y.samples.data(), cb.samples.data(), cr.samples.data()};
        for (auto _ : state) {
            convert(pixels.samples.data(), planes, size);
            // Makes the compiler treat the output as used, so that it cannot drop the writes.
            benchmark::ClobberMemory();
        }
        countPixels(state, size);
    });
    benchmark::RegisterBenchmark(title("ToYCbCr" + name, size, "libjpeg-turbo").c_str(), [=](benchmark::State &state) {
        Rows pixels(width * bytes, height);
        fill(pixels);
        // Set up once, outside the loop, so that only the conversion is timed.
        LibjpegEncoder encoder(space, bytes, width, height, h, v);
        for (auto _ : state) {
            // libjpeg takes an array of row pointers instead of a start and a step.
            encoder.convert(pixels.rows.data());
            benchmark::ClobberMemory();
        }
        countPixels(state, size);
    });
}

// By a library that takes planes as we do.
template <class F>
void inverseBy(const char *library, const std::string &name, int bytes, int h, int v, F convert, ImageSize size) {
    const int width = size.width, height = size.height;
    benchmark::RegisterBenchmark(title("FromYCbCr" + name, size, library).c_str(), [=](benchmark::State &state) {
        Rows pixels(width * bytes, height), y(width, height), cb(width / h, height / v), cr(width / h, height / v);
        // With the same seed for each plane, the chroma samples repeat the first samples of luma.
        fill(y), fill(cb), fill(cr);
        const uint8_t *const planes[] = {y.samples.data(), cb.samples.data(), cr.samples.data()};
        for (auto _ : state) {
            convert(planes, pixels.samples.data(), size);
            benchmark::ClobberMemory();
        }
        countPixels(state, size);
    });
}

template <class F>
void inverse(const std::string &name, J_COLOR_SPACE space, int bytes, int h, int v, F convert,
             ImageSize size = kLarge) {
    inverseBy("kro", name, bytes, h, v, convert, size);
    const int width = size.width, height = size.height;
    benchmark::RegisterBenchmark(title("FromYCbCr" + name, size, "libjpeg-turbo").c_str(),
                                 [=](benchmark::State &state) {
                                     LibjpegDecoder decoder(space, bytes, width, height, h, v);
                                     // The decoder has planes of its own, so they are filled in
                                     // place, before timing and by the same generator as for kro.
                                     for (Rows &plane : decoder.planes) fill(plane);
                                     for (auto _ : state) {
                                         decoder.convert();
                                         benchmark::ClobberMemory();
                                     }
                                     countPixels(state, size);
                                 });
}

// Blocks are reused, as a codec does.
template <int h, int v, class F>
auto toMcu(F function, int bytes) {
    return [=](const uint8_t *pixels, uint8_t *const *, ImageSize size) {
        alignas(32) static int16_t blocks[6][64];
        // Up to four luma blocks come first, then one for each chroma component. With h and v of
        // 1, blocks 1 to 3 stay unused.
        int16_t *const planes[] = {blocks[0], blocks[4], blocks[5]};
        // A unit covers 8h x 8v pixels, so <2, 2> makes 120 x 2 = 240 calls for 1920 x 32. Sizes
        // must be multiples of the unit, because a partial one at the edge would be converted as a
        // whole one.
        for (int y = 0; y < size.height; y += 8 * v)
            for (int x = 0; x < size.width; x += 8 * h)
                function(pixels + (y * size.width + x) * bytes, size.width * bytes, planes);
    };
}
template <int h, int v, class F>
auto fromMcu(F function, int bytes) {
    return [=](const uint8_t *const *, uint8_t *pixels, ImageSize size) {
        // Static and thus zero at the start; the function reads them through pointers to const, so
        // each unit converts the same blocks.
        alignas(32) static int16_t blocks[6][64];
        const int16_t *const planes[] = {blocks[0], blocks[4], blocks[5]};
        for (int y = 0; y < size.height; y += 8 * v)
            for (int x = 0; x < size.width; x += 8 * h)
                function(planes, pixels + (y * size.width + x) * bytes, size.width * bytes);
    };
}

template <class F>
auto toFull(F function, int bytes) {
    return [=](const uint8_t *p, uint8_t *const *d, ImageSize size) {
        // All planes have the full width, so one step does for the three.
        function(p, size.width * bytes, d, size.width, size);
    };
}
template <class F>
auto toHalved(F function, int bytes) {
    return [=](const uint8_t *p, uint8_t *const *d, ImageSize size) {
        // Steps depend on the width alone, so this serves both 422, whose chroma keeps every row,
        // and 411, whose chroma has half of them.
        const int32_t steps[] = {size.width, size.width / 2, size.width / 2};
        function(p, size.width * bytes, d, steps, size);
    };
}
// more: alpha, for four channels.
template <class F, class... More>
auto fromFull(F function, int bytes, More... more) {
    return [=](const uint8_t *const *s, uint8_t *p, ImageSize size) {
        // The extra arguments are captured by copy and go last; for three channels there are none.
        function(s, size.width, p, size.width * bytes, size, more...);
    };
}
template <class F, class... More>
auto fromHalved(F function, int bytes, More... more) {
    return [=](const uint8_t *const *s, uint8_t *p, ImageSize size) {
        const int32_t steps[] = {size.width, size.width / 2, size.width / 2};
        function(s, steps, p, size.width * bytes, size, more...);
    };
}

// The layouts named 411 are registered with h and v of 2, so chroma is halved in both directions,
// as in libjpeg's 2x2 sampling.
const int registered = [] {
    forward("444/BGR", JCS_EXT_BGR, 3, 1, 1, toFull(kroiBGRToYCbCr_JPEG_8u_C3P3R, 3));
    forward("444/RGBA", JCS_EXT_RGBX, 4, 1, 1, toFull(kroiRGBToYCbCr_JPEG_8u_C4P3R, 4));
    forward("422/BGR", JCS_EXT_BGR, 3, 2, 1, toHalved(kroiBGRToYCbCr422_JPEG_8u_C3P3R, 3));
    forward("411/BGR", JCS_EXT_BGR, 3, 2, 2, toHalved(kroiBGRToYCbCr411_JPEG_8u_C3P3R, 3));
    forward("411/RGBA", JCS_EXT_RGBX, 4, 2, 2, toHalved(kroiRGBToYCbCr411_JPEG_8u_C4P3R, 4));
    forward("444/BGR/blocks", JCS_EXT_BGR, 3, 1, 1, toMcu<1, 1>(kroiBGRToYCbCr444LS_MCU_8u16s_C3P3R, 3));
    forward("422/BGR/blocks", JCS_EXT_BGR, 3, 2, 1, toMcu<2, 1>(kroiBGRToYCbCr422LS_MCU_8u16s_C3P3R, 3));
    forward("411/BGR/blocks", JCS_EXT_BGR, 3, 2, 2, toMcu<2, 2>(kroiBGRToYCbCr411LS_MCU_8u16s_C3P3R, 3));

    inverse("444/BGR", JCS_EXT_BGR, 3, 1, 1, fromFull(kroiYCbCrToBGR_JPEG_8u_P3C3R, 3));
    inverse("444/RGBA", JCS_EXT_RGBX, 4, 1, 1, fromFull(kroiYCbCrToRGB_JPEG_8u_P3C4R, 4, 255));
    inverse("422/BGR", JCS_EXT_BGR, 3, 2, 1, fromHalved(kroiYCbCr422ToBGR_JPEG_8u_P3C3R, 3));
    inverse("411/BGR", JCS_EXT_BGR, 3, 2, 2, fromHalved(kroiYCbCr411ToBGR_JPEG_8u_P3C3R, 3));
    inverse("411/RGBA", JCS_EXT_RGBX, 4, 2, 2, fromHalved(kroiYCbCr411ToRGB_JPEG_8u_P3C4R, 4, 255));
    inverse("444/BGR/blocks", JCS_EXT_BGR, 3, 1, 1, fromMcu<1, 1>(kroiYCbCr444ToBGRLS_MCU_16s8u_P3C3R, 3));
    inverse("422/BGR/blocks", JCS_EXT_BGR, 3, 2, 1, fromMcu<2, 1>(kroiYCbCr422ToBGRLS_MCU_16s8u_P3C3R, 3));
    inverse("411/BGR/blocks", JCS_EXT_BGR, 3, 2, 2, fromMcu<2, 2>(kroiYCbCr411ToBGRLS_MCU_16s8u_P3C3R, 3));

    // The titles of these include the size, which keeps them apart from the large images
    // registered above under the same job names. Every size is a multiple of 2 in both directions,
    // as the halved chroma planes need.
    for (const ImageSize size : {ImageSize{16, 16}, {24, 16}, {8, 64}}) {
        forward("444/BGR", JCS_EXT_BGR, 3, 1, 1, toFull(kroiBGRToYCbCr_JPEG_8u_C3P3R, 3), size);
        inverse("444/BGR", JCS_EXT_BGR, 3, 1, 1, fromFull(kroiYCbCrToBGR_JPEG_8u_P3C3R, 3), size);
        inverse("411/RGBA", JCS_EXT_RGBX, 4, 2, 2, fromHalved(kroiYCbCr411ToRGB_JPEG_8u_P3C4R, 4, 255), size);
        const auto byLibyuv = [](const uint8_t *const *s, uint8_t *p, ImageSize size) {
            const int width = size.width;
            // J420 is the full-range variant that JPEG uses. libyuv names channels from the high
            // byte of a little-endian word down, so its ABGR lies in memory as R, G, B, A, the
            // order of the RGBA cases here.
            libyuv::J420ToABGR(s[0], width, s[1], width / 2, s[2], width / 2, p, 4 * width, width, size.height);
        };
        inverseBy("libyuv", "411/RGBA", 4, 2, 2, byLibyuv, size);
    }
    return 0;
}();

}  // namespace

// Code-blocks of 64 x 64 samples. OpenJPEG codes a whole picture of them, without a wavelet and on one thread.
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

#include "../tests/support/openjpeg.h"
#include "kro/kro.h"

namespace {

// Times the coding and decoding of 1024 x 1024 random coefficients at three mean magnitudes. kro
// works on 256 separate blocks: encodeBlocks returns the code of each with its plane and pass
// counts, and DecodeKro needs all three to restore the samples. OpenJPEG gets the same
// coefficients as one picture, through encodePicture. Samples and, for decoding, the code are made
// before the timed loop.
constexpr int kSize = 1024, kBlock = 64, kPrecision = 12;

// Laplace-distributed like wavelet coefficients, with this mean magnitude.
std::vector<int32_t> coefficients(double mean) {
    std::mt19937 random(1);
    std::exponential_distribution<double> magnitude(1 / mean);
    std::vector<int32_t> v(kSize * kSize);
    for (int32_t &sample : v) {
        // Magnitudes are cut off at 2047 and rounded towards zero. With a mean of 0.2, about 99.3%
        // of samples become zero, since only a share of e^-5 reaches 1.
        sample = std::min(static_cast<int32_t>(magnitude(random)), (1 << (kPrecision - 1)) - 1);
        if (random() & 1) sample = -sample;
    }
    return v;
}

struct Block {
    std::vector<uint8_t> code;
    int32_t planes, passes;
};

std::vector<Block> encodeBlocks(const std::vector<int32_t> &samples) {
    std::vector<Block> blocks;
    EncodeCBState *state;
    // One state serves all the blocks in turn and is freed before returning.
    kroiEncodeInitAlloc_JPEG2K(&state, {kBlock, kBlock});
    std::vector<int32_t> block(kBlock * kBlock);
    for (int y = 0; y < kSize; y += kBlock)
        for (int x = 0; x < kSize; x += kBlock) {
            for (int i = 0; i < kBlock * kBlock; i++) {
                const int32_t v = samples[(y + i / kBlock) * kSize + x + i % kBlock];
                // Sign and magnitude: the sign goes to bit 31 and the magnitude up by 19 bits. -5
                // becomes 0x80280000.
                block[i] = std::abs(v) << (31 - kPrecision) | (v < 0) << 31;
            }
            // length goes in as the room for the code, 16384 bytes, and comes back as the size
            // used, to which the vector is then cut.
            int32_t planes, passes, segments, length = 4 * kBlock * kBlock, more;
            kroiEncodeLoadCodeBlock_JPEG2K_32s_C1R(block.data(), 4 * kBlock, {kBlock, kBlock}, state, 0, kPrecision, 0,
                                                   0, 0, &planes, &passes, &segments);
            // Takes off the 19 low positions that the shift above added, so a count of 30 becomes
            // 11, as many bits as 2047 has.
            Block b{std::vector<uint8_t>(length), planes - 31 + kPrecision, passes};
            // Stores what the load call left in state, so it must follow that call before the next
            // block is loaded.
            kroiEncodeStoreBits_JPEG2K_1u(b.code.data(), &length, state, &more);
            b.code.resize(length);
            blocks.push_back(b);
        }
    kroiEncodeFree_JPEG2K(state);
    return blocks;
}

openjpeg::File encodePicture(const std::vector<int32_t> &samples) {
    // Asks for no wavelet levels and not for the irreversible path.
    return openjpeg::encode({0, 0, kSize, kSize, {samples}}, kPrecision, 0, false);
}

void report(benchmark::State &state) { state.SetItemsProcessed(state.iterations() * kSize * kSize); }

void EncodeKro(benchmark::State &state) {
    // Benchmark arguments are integers, so means come in tenths: 2 stands for 0.2.
    const auto samples = coefficients(static_cast<double>(state.range(0)) / 10);
    for (auto _ : state) benchmark::DoNotOptimize(encodeBlocks(samples));
    report(state);
}

void EncodeOpenjpeg(benchmark::State &state) {
    const auto samples = coefficients(static_cast<double>(state.range(0)) / 10);
    for (auto _ : state) benchmark::DoNotOptimize(encodePicture(samples));
    report(state);
}

void DecodeKro(benchmark::State &state) {
    const auto blocks = encodeBlocks(coefficients(static_cast<double>(state.range(0)) / 10));
    int32_t size;
    kroiDecodeGetBufSize_JPEG2K({kBlock, kBlock}, &size);
    // Whole int32_t elements keep the decoder's memory aligned, and the extra one covers a size
    // that is not a multiple of 4: 10 bytes get 3 elements.
    std::vector<int32_t> samples(kSize * kSize), buffer(size / 4 + 1);
    for (auto _ : state) {
        for (size_t i = 0; i < blocks.size(); i++) {
            const Block &b = blocks[i];
            const auto length = static_cast<int32_t>(b.code.size());
            // Blocks were stored row by row, 16 to a row. Block 35 is in row 2, column 3, so it
            // starts at sample 2 * 64 * 1024 + 3 * 64 = 131264.
            int32_t *dst = &samples[i / (kSize / kBlock) * kBlock * kSize + i % (kSize / kBlock) * kBlock];
            kroiDecodeCodeBlock_JPEG2K_1u32s_C1R(b.code.data(), dst, 4 * kSize, {kBlock, kBlock}, 0, b.planes, b.passes,
                                                 &length, 1, 0, nullptr,
                                                 reinterpret_cast<DecodeCBProgrState *>(buffer.data()));
        }
        benchmark::DoNotOptimize(samples.data());
    }
    report(state);
}

void DecodeOpenjpeg(benchmark::State &state) {
    openjpeg::File file = encodePicture(coefficients(static_cast<double>(state.range(0)) / 10));
    for (auto _ : state) benchmark::DoNotOptimize(openjpeg::decode(file));
    report(state);
}

}  // namespace

// Mean magnitudes in tenths.
BENCHMARK(EncodeKro)->Name("Encode/kro")->Arg(2)->Arg(30)->Arg(300)->Unit(benchmark::kMillisecond);
BENCHMARK(EncodeOpenjpeg)->Name("Encode/OpenJPEG")->Arg(2)->Arg(30)->Arg(300)->Unit(benchmark::kMillisecond);
BENCHMARK(DecodeKro)->Name("Decode/kro")->Arg(2)->Arg(30)->Arg(300)->Unit(benchmark::kMillisecond);
BENCHMARK(DecodeOpenjpeg)->Name("Decode/OpenJPEG")->Arg(2)->Arg(30)->Arg(300)->Unit(benchmark::kMillisecond);

// The transform, and the high-pass coefficients of a picture, beside libjxr. Its functions for a macroblock are timed
// inside its codec; they also handle the pattern of coded blocks.
#include <benchmark/benchmark.h>
#include <dlfcn.h>

#include <chrono>

#include "../tests/support/jpegxr_codestream.h"

using namespace jpegxr;

// Time spent in the wrapped libjxr functions since the last reset. Encoding a picture during setup
// adds to it as well, so each timed iteration sets it to 0 first.
static double seconds;

// Defines a function with libjxr's own name, so that the dynamic linker sends the codec's calls
// here, and finds the real one with RTLD_NEXT. This works only if libjxr is a shared library whose
// internal calls can be replaced. The lookup happens once, before the clock starts, and the
// codec's pointers pass through untouched.
#define TIMED(name)                                                                                 \
    extern "C" int name(void *codec, void *context, int x, int y) {                                 \
        static const auto real = reinterpret_cast<decltype(&name)>(dlsym(RTLD_NEXT, #name));        \
        const auto start = std::chrono::steady_clock::now();                                        \
        const int r = real(codec, context, x, y);                                                   \
        seconds += std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(); \
        return r;                                                                                   \
    }
TIMED(EncodeMacroblockHighpass)
TIMED(DecodeMacroblockHighpass)

extern "C" void strDCT4x4Stage1(int *block);
extern "C" void strIDCT4x4Stage1(int *block);

// One iteration transforms the 16 blocks of a macroblock, to match the single 16x16 call of the
// kro benchmarks. The work is in place, so each iteration starts from the last one's result.
static void libjxrTransform(benchmark::State &state, void (*transform)(int *)) {
    int macroblock[256] = {100, -3};
    for (auto _ : state)
        for (int i = 0; i < 256; i += 16) transform(macroblock + i);
}
BENCHMARK_CAPTURE(libjxrTransform, Forward, strDCT4x4Stage1)->Name("Forward32s/libjxr");
BENCHMARK_CAPTURE(libjxrTransform, Inverse, strIDCT4x4Stage1)->Name("Inverse32s/libjxr");

template <class T>
static void transform(benchmark::State &state, KroStatus(KRO_CALL *transform)(T *, int32_t)) {
    // The step is in bytes: 64 for 32-bit types and 32 for 16-bit ones.
    T macroblock[256] = {100, -3};
    for (auto _ : state) transform(macroblock, 16 * sizeof(T));
}
// T follows from the function passed. The case name is left empty because Name replaces the whole
// name.
BENCHMARK_CAPTURE(transform, , kroiPCTFwd16x16_JPEGXR_32s_C1IR)->Name("Forward32s/kro");
BENCHMARK_CAPTURE(transform, , kroiPCTInv16x16_JPEGXR_32s_C1IR)->Name("Inverse32s/kro");
BENCHMARK_CAPTURE(transform, , kroiPCTFwd16x16_JPEGXR_16s_C1IR)->Name("Forward16s/kro");
BENCHMARK_CAPTURE(transform, , kroiPCTInv16x16_JPEGXR_16s_C1IR)->Name("Inverse16s/kro");
BENCHMARK_CAPTURE(transform, , kroiPCTFwd16x16_JPEGXR_32f_C1IR)->Name("Forward32f/kro");
BENCHMARK_CAPTURE(transform, , kroiPCTInv16x16_JPEGXR_32f_C1IR)->Name("Inverse32f/kro");

// Textures, edges and a little noise.
static Picture makePicture(int format, int quantiser) {
    Picture p{512, 512, static_cast<COLORFORMAT>(format), quantiser, 0, {}};
    uint32_t random = 1;
    for (int y = 0; y < p.height; y++)
        for (int x = 0; x < p.width; x++)
            for (int c = 0; c < (format == Y_ONLY ? 1 : 3); c++) {
                // Only the top three bits are used, giving noise of 0 to 7, because the low bits
                // of such a generator repeat quickly.
                random = random * 1664525 + 1013904223;
                // Stays within 8 bits: the largest sum is 90 + 79 + 32 + 29, plus 7 of noise,
                // which is 237. At x = 64, y = 0 it is 90 + 0 + 32 + 1 = 123 before noise.
                const int v = 90 + (x * y >> 9) % (40 + 20 * c) + ((x ^ y) & 64) / 2 + x * x / 3000 % 30;
                p.samples.push_back(v + (random >> 29));
            }
    return p;
}

static std::vector<uint32_t> newState() {
    // Words rather than bytes, for the alignment of the state placed in them.
    std::vector<uint32_t> state(1780 / 4);
    kroiVLCInit_JPEGXR(Reader::use(state));
    return state;
}

// Calls f(block number, component, macroblock, state) for the blocks of a picture, with the state as it was for them.
template <class F>
static void forEachBlock(const Reader &reader, std::vector<uint32_t> &memory, F f) {
    // The coding tables adapt as blocks pass, so macroblocks must come in stream order and each
    // pass needs a fresh state. In a row of 32 macroblocks the scan orders are reset before
    // columns 0 and 16, and the tables adapt after columns 0, 16 and 31.
    VLCState *state = Reader::use(memory);
    int x = 0;
    for (const Macroblock &m : reader.macroblocks) {
        if (x % 16 == 0)
            for (int scan = 0; scan < 2; scan++) kroiVLCScanReset_JPEGXR(state, scan);
        kroiVLCScanSet_JPEGXR(state, m.highPassFrom == kTop ? 0 : 1);
        // A component may have fewer than 16 blocks, or none; the first empty start ends it.
        for (int c = 0; c < 3; c++)
            for (int b = 0; b < 16 && m.start[c][b].next; b++) f(m, c, b, state);
        if (x % 16 == 0 || x == reader.columns - 1) kroiVLCAdapt_JPEGXR(state, 1);
        x = (x + 1) % reader.columns;
    }
}

static void kroDecode(benchmark::State &state) {
    const Picture picture = makePicture(state.range(0), state.range(1));
    const Reader reader(encode(picture), picture);
    for (auto _ : state) {
        auto memory = newState();
        forEachBlock(reader, memory, [](const Macroblock &m, int c, int b, VLCState *s) {
            // A copy, since decoding moves the position and the next iteration starts from the
            // same place.
            auto in = m.start[c][b];
            int32_t block[16] = {}, n;
            // Brightness uses set 0 and both colours share set 1.
            const int set = c > 0, bits = m.flexbits[set];
            // A block that is not coded stays zero but can still have flexbits. The
            // variable-length part comes first in the stream; with bits = 2 it is given the factor
            // 4, which leaves the low two bits to the fixed-length part.
            if (m.coded[c] >> b & 1)
                kroiVLCDecode4x4_JPEGXR_1u32s_C1R(&in.next, &in.buffer, &in.count, 1 << bits, block, 16, set, &n, s);
            if (bits) kroiFLCDecode4x4_JPEGXR_1u32s_C1IR(&in.next, &in.buffer, &in.count, block, 16, bits, 1, 1);
            benchmark::DoNotOptimize(block);
        });
    }
}

static void kroEncode(benchmark::State &state) {
    const Picture picture = makePicture(state.range(0), state.range(1));
    const Reader reader(encode(picture), picture);
    // Reused from its start by each iteration; only the time of writing matters.
    std::vector<uint8_t> stream(4 * picture.samples.size());
    for (auto _ : state) {
        auto memory = newState();
        Position<uint8_t> out{stream.data()};
        forEachBlock(reader, memory, [&](const Macroblock &m, int c, int b, VLCState *s) {
            uint32_t flexbits[16];
            int32_t n;
            const int set = c > 0, bits = m.flexbits[set];
            const int32_t *block = m.highPass[c][b];
            // With flexbits, even a block that is not coded must be written, as its low bits can
            // differ from zero. The first call splits them off into flexbits and the second writes
            // them right behind. Without flexbits, a block that is not coded writes nothing.
            if (bits) {
                kroiVLCEncode4x4Flex_JPEGXR_32s1u_C1R(block, 16, set, bits, 0, flexbits, &out.next, &out.buffer,
                                                      &out.count, &n, s);
                kroiFLCEncode4x4_JPEGXR_32s1u_C1R(block, 16, flexbits, &out.next, &out.buffer, &out.count, bits, 0, 1);
            } else if (m.coded[c] >> b & 1) {
                kroiVLCEncode4x4_JPEGXR_32s1u_C1R(block, 16, set, 0, &out.next, &out.buffer, &out.count, &n, s);
            }
        });
    }
}

static void decode(std::vector<uint8_t> &file, const Picture &picture) {
    CWMImageInfo info{};
    CWMIStrCodecParam parameters{};
    CreateWS_Memory(&parameters.pWStream, file.data(), file.size());
    ImageStrDecGetInfo(&info, &parameters);
    // Set after ImageStrDecGetInfo, which fills in info from the stream's header.
    info.cROIWidth = picture.width;
    info.cROIHeight = picture.height;
    const size_t step = 4 * picture.width;
    std::vector<uint8_t> samples(step * picture.height);
    CTXSTRCODEC codec;
    ImageStrDecInit(&info, &parameters, &codec);
    CWMImageBufferInfo rows{};
    rows.pv = samples.data();
    rows.cLine = picture.height;
    rows.cbStride = step;
    // Counted from 0: 512 rows of samples end in macroblock row 31.
    rows.uiLastMBRow = picture.height / 16 - 1;
    size_t lines;
    ImageStrDecDecode(codec, &rows, &lines);
    ImageStrDecTerm(codec);
    CloseWS_Memory(&parameters.pWStream);
}

static void libjxrDecode(benchmark::State &state) {
    const Picture picture = makePicture(state.range(0), state.range(1));
    std::vector<uint8_t> file = encode(picture);
    for (auto _ : state) {
        seconds = 0;
        decode(file, picture);
        // The whole decoder runs, but only the time collected by the wrappers is reported. This
        // needs UseManualTime at the registration.
        state.SetIterationTime(seconds);
    }
}

static void libjxrEncode(benchmark::State &state) {
    const Picture picture = makePicture(state.range(0), state.range(1));
    for (auto _ : state) {
        seconds = 0;
        encode(picture);
        state.SetIterationTime(seconds);
    }
}

// The format, and the index of the quantiser: 1 is lossless.
static void pictures(benchmark::internal::Benchmark *b) {
    // Six pairs in all; makePicture gets them as range(0) and range(1), in this order.
    for (int format : {Y_ONLY, YUV_420, YUV_444})
        for (int quantiser : {1, 30}) b->Args({format, quantiser});
    b->Unit(benchmark::kMicrosecond);
}
BENCHMARK(kroDecode)->Name("Decode/kro")->Apply(pictures);
BENCHMARK(libjxrDecode)->Name("Decode/libjxr")->Apply(pictures)->UseManualTime();
BENCHMARK(kroEncode)->Name("Encode/kro")->Apply(pictures);
BENCHMARK(libjxrEncode)->Name("Encode/libjxr")->Apply(pictures)->UseManualTime();

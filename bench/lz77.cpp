// Deflate streams beside zlib and libdeflate. Each of our levels stands beside the zlib level that compresses as well;
// the counter is the stream's size in per cent.
#include <benchmark/benchmark.h>
#include <dlfcn.h>
#include <kro/kro.h>
#include <libdeflate.h>
#include <zlib.h>

#include <algorithm>
#include <fstream>
#include <iterator>
#include <random>
#include <vector>

namespace {

using Bytes = std::vector<uint8_t>;

// 4 MiB. The text can end a few bytes beyond it, since whole words are added.
constexpr size_t kSize = 4 << 20;

// Words of a vocabulary, the first ones most often
Bytes makeText() {
    std::mt19937 random(1);
    std::vector<std::string> words(5000);
    // One to nine letters and a space. The inner remainder shrinks the range at random, which
    // favours the letters at the front.
    for (auto &word : words)
        for (int n = 1 + random() % 9; n >= 0; n--)
            word += n ? "etaoinshrdlucmfwypvbgkjqxz"[random() % (1 + random() % 26)] : ' ';
    Bytes text;
    while (text.size() < kSize) {
        // The index is the exponential of an even spread, so low ones dominate: word 1 alone has a
        // chance of ln 2 / 8.5, about 8 per cent. The largest index, e to the 8.5, is about 4914
        // and stays below 5000.
        const std::string &word = words[std::exp(std::uniform_real_distribution<>(0, 8.5)(random))];
        text.insert(text.end(), word.begin(), word.end());
    }
    return text;
}

Bytes makePicture() {
    std::mt19937 random(1);
    Bytes picture(kSize);
    // Three interleaved channels with 1024 pixels, or 3072 bytes, to a row; slow gradients both
    // ways and two bits of noise.
    for (size_t i = 0; i < kSize; i++) picture[i] = i % 3 * 50 + i / 3 % 1024 / 8 + i / 3072 / 16 + random() % 4;
    return picture;
}

// This library's own file
Bytes readProgram() {
    Dl_info info;
    // Finds the file that holds this function, which is the program itself if the library is
    // linked statically. The sample therefore changes with each build.
    dladdr(reinterpret_cast<void *>(krodcInit), &info);
    std::ifstream file(info.dli_fname, std::ios::binary);
    return Bytes(std::istreambuf_iterator<char>(file), {});
}

// Ample even for data that does not shrink: 100 bytes get 100 + 12 + 1000 = 1112. One call can
// then write the whole stream.
size_t roomFor(const Bytes &data) { return data.size() + data.size() / 8 + 1000; }

// Returns the stream's size.
size_t encodeWith(LZ77State *s, const Bytes &data, Bytes &stream) {
    LZ77Pair *pairs;
    int32_t position, slots, left = data.size(), room = stream.size();
    krosEncodeLZ77GetPairs_8u(&pairs, &position, &slots, s);
    const uint8_t *src = data.data();
    uint8_t *dst = stream.data();
    KroStatus status;
    // Each round makes one block. The match finder fills the state's pair buffer from its start
    // and moves src; the pairs up to end then go to one of three coders. raw and bytes keep the
    // input that the block covers, because a stored block copies it instead of using pairs. Any
    // status but kroStatusOk ends the loop, so the caller needs a new or reset state for the next
    // stream.
    do {
        const uint8_t *raw = src;
        LZ77Pair *end = pairs;
        int32_t free = slots;
        krosEncodeLZ77_8u(&src, &left, &end, &free, kroFlushFinish, s);
        const LZ77Pair *block = pairs;
        int32_t count = end - pairs, bytes = src - raw;
        KroHuffMode mode;
        krosEncodeLZ77SetStatus_8u(kroLZ77Coding, s);
        krosEncodeLZ77SelectHuffMode_8u(block, count, &mode, s);
        status = mode == kroHuffModeStored ? krosEncodeLZ77StoredBlock_8u(&raw, &bytes, &dst, &room, kroFlushFinish, s)
                 : mode == kroHuffModeFixed
                     ? krosEncodeLZ77FixedHuff_8u(&block, &count, &dst, &room, kroFlushFinish, s)
                     : krosEncodeLZ77DynamicHuff_8u(&block, &count, &dst, &room, kroFlushFinish, s);
    } while (status == kroStatusOk);
    return dst - stream.data();
}

Bytes encode(const Bytes &data, int level) {
    Bytes stream(roomFor(data));
    LZ77State *s;
    krosEncodeLZ77InitAlloc_8u(level, kroChecksumNone, &s);
    stream.resize(encodeWith(s, data, stream));
    krosLZ77Free_8u(s);
    return stream;
}

// Negative window bits mean raw deflate without zlib's header and checksum, which keeps the sizes
// comparable with streams made with kroChecksumNone.
void zlibInit(z_stream &z, int level) { deflateInit2(&z, level, Z_DEFLATED, -15, 8, Z_DEFAULT_STRATEGY); }

size_t zlibEncodeWith(z_stream &z, const Bytes &data, Bytes &stream) {
    z.next_in = const_cast<uint8_t *>(data.data());
    z.avail_in = data.size();
    z.next_out = stream.data();
    z.avail_out = stream.size();
    deflate(&z, Z_FINISH);
    // Counts from the last init or reset, so a reused z_stream must be reset before each call.
    return z.total_out;
}

Bytes zlibEncode(const Bytes &data, int level) {
    Bytes stream(roomFor(data));
    z_stream z{};
    zlibInit(z, level);
    stream.resize(zlibEncodeWith(z, data, stream));
    deflateEnd(&z);
    return stream;
}

void decode(const Bytes &stream, Bytes &out) {
    LZ77State *s;
    krosDecodeLZ77InitAlloc_8u(0, &s);
    const uint8_t *src = stream.data();
    uint8_t *dst = out.data();
    int32_t left = stream.size(), room = out.size();
    KroStatus status;
    // One block per round: its type is read first and picks the decoder, which writes bytes
    // straight to dst.
    do {
        KroHuffMode type = kroHuffModeFixed;
        krosDecodeLZ77GetBlockType_8u(&src, &left, &type, s);
        status = type == kroHuffModeStored  ? krosDecodeLZ77StoredBlock_8u(&src, &left, &dst, &room, s)
                 : type == kroHuffModeFixed ? krosDecodeLZ77FixedHuffFull_8u(&src, &left, &dst, &room, 0, s)
                                            : krosDecodeLZ77DynamicHuffFull_8u(&src, &left, &dst, &room, 0, s);
    } while (status == kroStatusOk);
    krosLZ77Free_8u(s);
}

// Decodes in two steps: Huffman codes to pairs, then pairs to bytes. Blocks are not asked for
// their type. Each decoder is tried in turn, which relies on a refusal leaving src, left, end and
// free as they were.
void decodeByPairs(const Bytes &stream, Bytes &out) {
    LZ77State *s;
    krosDecodeLZ77InitAlloc_8u(0, &s);
    LZ77Pair *pairs;
    int32_t position, slots;
    krosDecodeLZ77GetPairs_8u(&pairs, &position, &slots, s);
    const uint8_t *src = stream.data();
    uint8_t *dst = out.data();
    int32_t left = stream.size(), room = out.size();
    KroStatus status;
    do {
        LZ77Pair *end = pairs;
        int32_t free = slots;
        status = krosDecodeLZ77DynamicHuff_8u(&src, &left, &end, &free, 0, s);
        if (status == kroStatusError) status = krosDecodeLZ77StoredHuff_8u(&src, &left, &end, &free, s);
        if (status == kroStatusError) status = krosDecodeLZ77FixedHuff_8u(&src, &left, &end, &free, 0, s);
        const LZ77Pair *found = pairs;
        int32_t count = end - pairs;
        krosDecodeLZ77_8u(&found, &count, &dst, &room, 0, s);
    } while (status == kroStatusOk || status == kroStatusDestinationFull);
    krosLZ77Free_8u(s);
}

void zlibDecode(const Bytes &stream, Bytes &out) {
    z_stream z{};
    inflateInit2(&z, -15);
    z.next_in = const_cast<uint8_t *>(stream.data());
    z.avail_in = stream.size();
    z.next_out = out.data();
    z.avail_out = out.size();
    inflate(&z, Z_FINISH);
    inflateEnd(&z);
}

void libdeflateDecode(const Bytes &stream, Bytes &out) {
    libdeflate_decompressor *d = libdeflate_alloc_decompressor();
    // Without a place for the actual size, libdeflate demands that the output fill out exactly, so
    // out must have the original length.
    libdeflate_deflate_decompress(d, stream.data(), stream.size(), out.data(), out.size(), nullptr);
    libdeflate_free_decompressor(d);
}

template <class F>
void add(const std::string &name, size_t bytes, F f) {
    // Mutable, so that f can own the buffers it writes to. Bytes are counted uncompressed, for
    // decoding too.
    benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State &state) mutable {
        for (auto _ : state) f(state);
        state.SetBytesProcessed(state.iterations() * bytes);
    });
}

// A few bytes, again and again with the same state
void addSmall(const std::string &kind, const Bytes &data, int level, int peerLevel) {
    // The stream buffer is made once with the registration, so the small cases time neither its
    // allocation nor that of the state.
    const auto encoder = [&](const std::string &name, auto encode) {
        add("Encode" + std::to_string(level) + "_small_" + kind + "/" + name, data.size(),
            [=, stream = Bytes(roomFor(data))](benchmark::State &) mutable { encode(data, stream); });
    };
    LZ77State *s;
    krosEncodeLZ77InitAlloc_8u(level, kroChecksumNone, &s);
    encoder("kro", [=](const Bytes &data, Bytes &stream) {
        // The last call left the state at the end of a stream; without the reset no new one could
        // begin.
        krosEncodeLZ77Reset_8u(s);
        encodeWith(s, data, stream);
    });
    // On the heap because zlib's state points back to its z_stream, which must therefore keep its
    // address. The benchmarks hold the pointer after this function returns.
    auto *const z = new z_stream{};
    zlibInit(*z, peerLevel);
    encoder("zlib" + std::to_string(peerLevel), [=](const Bytes &data, Bytes &stream) {
        deflateReset(z);
        zlibEncodeWith(*z, data, stream);
    });
    auto *const c = libdeflate_alloc_compressor(peerLevel);
    encoder("libdeflate" + std::to_string(peerLevel), [=](const Bytes &data, Bytes &stream) {
        libdeflate_deflate_compress(c, data.data(), data.size(), stream.data(), stream.size());
    });
}

const auto kBenchmarks = [] {
    const std::pair<const char *, Bytes> samples[] = {
        {"text", makeText()}, {"program", readProgram()}, {"picture", makePicture()}};
    for (const auto &[kind, data] : samples) {
        const std::string suffix = std::string("_") + kind + "/";
        const auto encoder = [&, kind = kind](const std::string &name, auto encode, int level) {
            // Takes its own copy of the data, since samples is gone when the benchmarks run.
            add(name, data.size(), [=, data = data](benchmark::State &state) {
                state.counters["%"] = 100.0 * encode(data, level).size() / data.size();
            });
        };
        // The zlib level for each of our levels 0, 1 and 2.
        const int peers[] = {1, 4, 7};
        for (int level = 0; level < 3; level++) {
            const std::string name = "Encode" + std::to_string(level) + suffix;
            encoder(name + "kro", encode, level);
            encoder(name + "zlib" + std::to_string(peers[level]), zlibEncode, peers[level]);
        }
        const auto decoder = [&](const std::string &name, auto decode) {
            add(name, data.size(),
                [=, stream = zlibEncode(data, 6), out = Bytes(data.size())](benchmark::State &) mutable {
                    decode(stream, out);
                });
        };
        decoder("Decode" + suffix + "kro", decode);
        decoder("Decode" + suffix + "kro_pairs", decodeByPairs);
        decoder("Decode" + suffix + "zlib", zlibDecode);
        decoder("Decode" + suffix + "libdeflate", libdeflateDecode);
    }
    Bytes text = makeText(), noise(1000);
    // Only the first 100 bytes, where setting up a stream weighs most. The 1000 random bytes are
    // the opposite case, with nothing to compress.
    text.resize(100);
    std::generate(noise.begin(), noise.end(), std::mt19937(1));
    addSmall("text", text, 1, 4);
    addSmall("noise", noise, 0, 1);
    return 0;
}();

}  // namespace

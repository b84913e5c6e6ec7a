// Entropy coders and transforms on text-like data, beside zlib's Huffman coder and bzip2's whole compressor, of which
// the sort takes the most time.
#include <benchmark/benchmark.h>
#include <bzlib.h>
#include <divsufsort.h>
#include <kro/kro.h>
#include <zlib.h>

#include <cstdlib>
#include <random>
#include <string>
#include <vector>

namespace {

using Bytes = std::vector<uint8_t>;

// Words of a made-up language, some much more frequent than others.
Bytes makeText(size_t length) {
    // A fixed seed gives the same text in every run, so results can be compared.
    std::mt19937 random(1);
    std::vector<std::string> words(4000);
    // A word has one to five syllables of consonant and vowel, with one consonant in eight
    // doubled. Taking the smaller of two draws favours the front of each string: the first vowel
    // comes up with a chance of 1 - (4/5)^2 = 36%.
    for (std::string &word : words)
        for (size_t i = 0, n = 1 + random() % 5; i < n; i++)
            word += std::string(random() % 8 ? 1 : 2, "tnsrhldcmfpgwybvk"[std::min(random() % 17, random() % 17)]) +
                    "eaoiu"[std::min(random() % 5, random() % 5)];
    Bytes text;
    while (text.size() < length) {
        const double u = random() / 4294967296.0;
        // u is below 1, which keeps the index in range. Its cube favours the first words: u = 0.5
        // gives index 500 of 4000, so half of the text's words come from the first 500.
        const std::string &word = words[static_cast<size_t>(u * u * u * words.size())];
        text.insert(text.end(), word.begin(), word.end());
        text.push_back(random() % 12 ? ' ' : '\n');
    }
    // The last word may run past the wanted length and is cut here.
    text.resize(length);
    return text;
}

// The first bytes of a text, again and again
Bytes repeat(const Bytes &text, size_t period) {
    Bytes repeated(32768);
    // period must be above zero and no larger than the text. With 1000, the result is 32 whole
    // copies and 768 bytes of another.
    for (size_t i = 0; i < repeated.size(); i++) repeated[i] = text[i % period];
    return repeated;
}

// text feeds the entropy and run-length coders, the others, of 32768 bytes each, the block
// sorters. text has to be declared first, since block and repeated are built from it.
const Bytes text = makeText(1 << 20), block(text.begin(), text.begin() + 32768), repeated = repeat(text, 1000),
            zeros(32768);

void setBytes(benchmark::State &state, size_t length) { state.SetBytesProcessed(state.iterations() * length); }

// Holds what a Huffman round trip over text needs: byte counts, coder state, code and code
// lengths. One encoding in the constructor gives the decoder a stream and lengths to work with.
struct Huffman {
    int32_t freqs[256] = {}, lengths[256];
    std::vector<uint8_t> memory;
    HuffState *state;
    Bytes stream;

    Huffman() : memory(2596), stream(text.size() + 4) {
        for (uint8_t v : text) freqs[v]++;
        // The state lives inside memory, which must therefore not be resized while state is in
        // use.
        state = reinterpret_cast<HuffState *>(memory.data());
        // Has to come before the lengths are read, as it is what sets up the state they are read
        // from.
        encode();
        krosHuffGetLenCodeTable_8u(lengths, state);
    }
    void encode() {
        int32_t length, rest;
        krosEncodeHuffInit_8u(freqs, state);
        krosEncodeHuff_8u(text.data(), text.size(), stream.data(), &length, state);
        // Finishes the stream right behind the length bytes the previous call reported, so the
        // three calls must keep this order and share one state.
        krosEncodeHuffFinal_8u(&stream[length], &rest, state);
    }
};

void encodeHuffman(benchmark::State &state) {
    Huffman h;
    for (auto _ : state) h.encode();
    setBytes(state, text.size());
}

void decodeHuffman(benchmark::State &state) {
    Huffman h;
    Bytes decoded(text.size());
    for (auto _ : state) {
        // Passed by address to the decoder, so it is set again to the full room in each iteration.
        int32_t length = decoded.size();
        // The state that encoded is now set up for decoding from the code lengths alone. Being in
        // the loop, this setup is timed, as the encoder's is.
        krosDecodeHuffInit_8u(h.lengths, h.state);
        krosDecodeHuff_8u(h.stream.data(), h.stream.size(), decoded.data(), &length, h.state);
    }
    // Checked after the loop, so the comparison is not timed; a wrong result ends the program.
    if (decoded != text) std::abort();
    setBytes(state, text.size());
}

uLong compressZlib(Bytes &dst) {
    z_stream z{};
    // Z_HUFFMAN_ONLY switches off the search for matches, which leaves the Huffman coder. Negative
    // window bits give raw deflate data, without header or checksum.
    deflateInit2(&z, 6, Z_DEFLATED, -15, 9, Z_HUFFMAN_ONLY);
    z.next_in = const_cast<uint8_t *>(text.data());
    z.avail_in = text.size();
    z.next_out = dst.data();
    z.avail_out = dst.size();
    deflate(&z, Z_FINISH);
    deflateEnd(&z);
    // deflateEnd frees the internal state but leaves this field as it was.
    return z.total_out;
}

void encodeZlib(benchmark::State &state) {
    Bytes dst(2 * text.size());
    for (auto _ : state) compressZlib(dst);
    setBytes(state, text.size());
}

void decodeZlib(benchmark::State &state) {
    Bytes stream(2 * text.size()), decoded(text.size());
    // The vector starts with twice the text's size as room and is then cut to the code's length,
    // which becomes avail_in below.
    stream.resize(compressZlib(stream));
    for (auto _ : state) {
        z_stream z{};
        // Must be negative as in compressZlib, or inflate would look for a zlib header.
        inflateInit2(&z, -15);
        z.next_in = stream.data();
        z.avail_in = stream.size();
        z.next_out = decoded.data();
        z.avail_out = decoded.size();
        inflate(&z, Z_FINISH);
        inflateEnd(&z);
    }
    setBytes(state, text.size());
}

struct Transformed {
    // bytes gets its size from block and is then overwritten by transform, so a source may have at
    // most 32768 bytes.
    Bytes bytes{block}, work = Bytes(4 * 32768 + 2080);
    int32_t index;
    explicit Transformed(const Bytes &source) { transform(source); }
    void transform(const Bytes &source) {
        krosBWTFwd_SmallBlock_8u(source.data(), bytes.data(), source.size(), &index, work.data());
    }
};

void sortBlock(benchmark::State &state, const Bytes &source) {
    // The constructor already transforms once, so buffers have been touched before timing starts.
    Transformed t(source);
    for (auto _ : state) t.transform(source);
    setBytes(state, source.size());
}

void sortDivsufsort(benchmark::State &state, const Bytes &source) {
    Bytes dst(source.size());
    std::vector<int32_t> work(source.size() + 1);
    // Given no work array, divbwt would allocate one itself; this one is made outside the loop.
    for (auto _ : state) divbwt(source.data(), dst.data(), work.data(), source.size());
    setBytes(state, source.size());
}

void compressBzip2(benchmark::State &state, const Bytes &source) {
    Bytes dst(2 * source.size());
    for (auto _ : state) {
        // Room on entry and compressed size on return, hence set anew for each call.
        unsigned length = dst.size();
        // Block size 1 stands for 100000 bytes, so a source of 32768 fits into one block.
        BZ2_bzBuffToBuffCompress(reinterpret_cast<char *>(dst.data()), &length,
                                 reinterpret_cast<char *>(const_cast<uint8_t *>(source.data())), source.size(), 1, 0,
                                 0);
    }
    setBytes(state, source.size());
}

void restoreBlock(benchmark::State &state) {
    Transformed t(block);
    Bytes restored(block.size());
    for (auto _ : state)
        krosBWTInv_SmallBlock_8u(t.bytes.data(), restored.data(), block.size(), t.index, t.work.data());
    if (restored != block) std::abort();
    setBytes(state, block.size());
}

// The input is the output of the Burrows-Wheeler transform, which brings equal bytes together. The
// object owns both states and frees them, so a copy would free them twice.
struct IntervalStream {
    GITState *encoder, *decoder;
    Bytes source = Transformed(block).bytes, stream = Bytes(65536);
    int32_t length;

    IntervalStream() {
        krosEncodeGITInitAlloc_8u(source.size(), stream.size(), &encoder);
        krosDecodeGITInitAlloc_8u(source.size(), source.size(), &decoder);
        encode();
    }
    ~IntervalStream() {
        krosGITFree_8u(encoder);
        krosGITFree_8u(decoder);
    }
    // Sets length to the size of the code, which decodeIntervals passes to the decoder.
    void encode() { krosEncodeGIT_8u(source.data(), source.size(), stream.data(), &length, 1, encoder); }
};

void encodeIntervals(benchmark::State &state) {
    IntervalStream s;
    for (auto _ : state) s.encode();
    setBytes(state, s.source.size());
}

void decodeIntervals(benchmark::State &state) {
    IntervalStream s;
    Bytes decoded(s.source.size());
    for (auto _ : state) {
        int32_t length;
        krosDecodeGIT_8u(s.stream.data(), s.length, decoded.data(), &length, 1, s.decoder);
    }
    if (decoded != s.source) std::abort();
    setBytes(state, s.source.size());
}

// The coder is passed as a function pointer, so encoder and decoders must share one signature.
void runs(benchmark::State &state, decltype(krosEncodeRLE_8u) coder, const Bytes &source) {
    // The decoders read plain text as if it were run-length code, so output can be much longer
    // than input: 16 MiB of room for 1 MiB.
    Bytes dst(1 << 24);
    for (auto _ : state) {
        // The coder receives the addresses of these variables, so each iteration starts again from
        // fresh copies.
        const uint8_t *src = source.data();
        int32_t srcLen = source.size(), dstLen = dst.size();
        coder(&src, &srcLen, dst.data(), &dstLen);
    }
    setBytes(state, source.size());
}

BENCHMARK(encodeHuffman)->Name("HuffmanEncode/kro");
BENCHMARK(encodeZlib)->Name("HuffmanEncode/zlib");
BENCHMARK(decodeHuffman)->Name("HuffmanDecode/kro");
BENCHMARK(decodeZlib)->Name("HuffmanDecode/zlib");
// The second argument is merely a label and the third is the data: here the input is block, not
// text.
BENCHMARK_CAPTURE(sortBlock, text, block)->Name("BurrowsWheeler/text/kro");
BENCHMARK_CAPTURE(sortDivsufsort, text, block)->Name("BurrowsWheeler/text/libdivsufsort");
BENCHMARK_CAPTURE(compressBzip2, text, block)->Name("BurrowsWheeler/text/bzip2");
BENCHMARK_CAPTURE(sortBlock, repeated, repeated)->Name("BurrowsWheeler/repeated/kro");
BENCHMARK_CAPTURE(sortDivsufsort, repeated, repeated)->Name("BurrowsWheeler/repeated/libdivsufsort");
BENCHMARK_CAPTURE(sortBlock, zeros, zeros)->Name("BurrowsWheeler/zeros/kro");
BENCHMARK_CAPTURE(sortDivsufsort, zeros, zeros)->Name("BurrowsWheeler/zeros/libdivsufsort");
BENCHMARK(restoreBlock)->Name("BurrowsWheelerInverse/kro");
BENCHMARK(encodeIntervals)->Name("IntervalsEncode/kro");
BENCHMARK(decodeIntervals)->Name("IntervalsDecode/kro");
BENCHMARK_CAPTURE(runs, encode, krosEncodeRLE_8u, text)->Name("RunsEncode/kro");
BENCHMARK_CAPTURE(runs, decode, krosDecodeRLE_8u, text)->Name("RunsDecode/kro");
BENCHMARK_CAPTURE(runs, decodeBzip2, krosDecodeRLE_BZ2_8u, text)->Name("RunsDecodeBzip2/kro");

}  // namespace

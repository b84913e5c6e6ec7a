// zlib and libdeflate judge the deflate coders.
#include <libdeflate.h>
#include <zlib.h>

#include "streams.h"

namespace {

// Decodes a raw stream of up to `size` bytes, or a gzip file, which `unused` bytes must follow.
Bytes zlibInflate(Bytes stream, size_t size, int windowBits, size_t unused) {
    // One byte more than expected, so that a stream that decodes to too much gives a longer result
    // than the caller compares with, and zlib has a buffer even when size is 0.
    Bytes out(size + 1);
    z_stream z{};
    // zlib reads -15 as a raw stream with a 32 KB window, and 31 as the same window in a gzip
    // file, where it also checks the checksum and length in the trailer.
    inflateInit2(&z, windowBits);
    z.next_in = stream.data();
    z.avail_in = stream.size();
    z.next_out = out.data();
    z.avail_out = out.size();
    EXPECT_EQ(inflate(&z, Z_FINISH), Z_STREAM_END) << (z.msg ? z.msg : "");
    EXPECT_EQ(z.avail_in, unused);
    out.resize(z.total_out);
    inflateEnd(&z);
    return out;
}

Bytes gunzip(const Bytes &stream, size_t size) {
    // The encoder writes its trailer but no gzip header, so one goes in front here. It announces
    // no optional fields, so the deflate stream starts right behind these ten bytes.
    Bytes file = {0x1F, 0x8B, 8, 0, 0, 0, 0, 0, 0, 255};
    file.insert(file.end(), stream.begin(), stream.end());
    return zlibInflate(file, size, 31, 0);
}

// A raw stream, with flushes on the way.
Bytes zlibDeflate(const Bytes &data, const Bytes &dictionary = {}) {
    // The loop below doesn't look at avail_out, so this must hold incompressible data and the
    // markers of the flushes from the start. Otherwise Z_STREAM_END wouldn't come at the end.
    Bytes stream(2 * data.size() + 10000);
    z_stream z{};
    deflateInit2(&z, randomBetween(0, 9), Z_DEFLATED, -15, randomBetween(1, 9), randomBetween<int>(0, Z_FIXED));
    if (!dictionary.empty()) deflateSetDictionary(&z, dictionary.data(), dictionary.size());
    z.next_in = const_cast<uint8_t *>(data.data());
    z.next_out = stream.data();
    z.avail_out = stream.size();
    for (size_t left = data.size(); left;) {
        // deflate moves next_in itself. Taking the whole piece off `left` is right because deflate
        // uses up its input as long as it has room for output.
        z.avail_in = randomBetween<size_t>(1, left);
        left -= z.avail_in;
        deflate(&z, randomBetween<int>(Z_NO_FLUSH, Z_FULL_FLUSH));
    }
    EXPECT_EQ(deflate(&z, Z_FINISH), Z_STREAM_END);
    stream.resize(z.total_out);
    deflateEnd(&z);
    return stream;
}

Bytes libdeflateDeflate(const Bytes &data) {
    const auto compressor = libdeflate_alloc_compressor(randomBetween(0, 12));
    Bytes stream(libdeflate_deflate_compress_bound(compressor, data.size()));
    // The argument is evaluated first: the compressor writes into the buffer at its full bound,
    // and then resize cuts it to the returned size.
    stream.resize(libdeflate_deflate_compress(compressor, data.data(), data.size(), stream.data(), stream.size()));
    libdeflate_free_compressor(compressor);
    return stream;
}

// Mostly small pieces, down to single bytes.
Sizes anySizes(int i) {
    const int most = i % 10 ? 200 : 70000;
    return {randomBetween(1, most), randomBetween(1, most), randomBetween(1, most)};
}

// Length 0 is possible. Long data fall on the same i as the wide range of anySizes, so they seldom
// go through tiny pieces.
size_t anyLength(int i) { return randomBetween(0, i % 10 ? 2000 : 100000); }

}  // namespace

TEST(LZ77Peers, EncodedInAnyOrder) {
    forEachVariant([](int) {
        for (int i = 0; i < 100; i++) {
            const int level = i % 3;
            const Bytes data = makeData(anyLength(i));
            const State s = newEncoder(level, kroChecksumCrc32);
            const Bytes stream = encode(data, anySizes(i), s.get(), true);
            ASSERT_TRUE(gunzip(stream, data.size()) == data) << i;
        }
    });
}

// Whatever callers do in which order, the stream holds what the coders took, and ends once. Here they announce blocks
// and select their types at any time, change pairs in their place, go on with another coder, without source or with
// another flush, and try to write the trailer too early.
TEST(LZ77Peers, NoOrderOfCallsLosesData) {
    forEachVariant([](int) {
        for (int i = 0; i < 300; i++) {
            const State s = newEncoder(1);
            const Bytes data = makeData(300);
            Pairs pairs(300);
            const uint8_t *bytes = data.data();
            const LZ77Pair *pair = pairs.data();
            int32_t bytesLeft = 0, pairsLeft = 0, none = 0;
            Bytes stream, taken;
            // Makes a single call, even if the room is 0 or too small. What doesn't fit has to
            // come out of a later call, perhaps of another coder.
            const auto withRoom = [&](auto call) {
                Room<uint8_t> dst(randomBetween(0, i % 2 ? 3 : 300));
                const KroStatus status = call(&dst.p, &dst.left);
                dst.appendTo(stream);
                return status;
            };
            // Gives kroStatusError as long as the final block isn't complete; the loop below then
            // goes on. After another result the trailer is under way and nothing more may be
            // encoded.
            const auto writeTrailer = [&] {
                krosEncodeLZ77SetStatus_8u(kroLZ77Coding, s.get());
                krosEncodeLZ77SetStatus_8u(kroLZ77Closing, s.get());
                return withRoom([&](auto... dst) { return krosEncodeLZ77Flush_8u(dst..., s.get()); });
            };

            KroStatus status = kroStatusOk, trailer = kroStatusError;
            for (int step = 0; status != kroStatusStreamEnd && trailer == kroStatusError; step++) {
                ASSERT_LT(step, 5000) << i;
                const int action = randomBetween(0, 9);
                // After 50 random steps each flush asks for the end, so the loop gets there; the
                // limit of 5000 catches an encoder that doesn't.
                const int32_t flush = step < 50 ? randomBetween<int32_t>(0, 3) : kroFlushFinish;
                if (action == 0) {
                    const int first = randomBetween(0, 255), last = randomBetween(first, 255);
                    // A match may reach back neither past the first byte taken nor past the window
                    // of 32768. As `taken` only grows, these distances still hold when the pairs
                    // are coded later.
                    const int farthest = std::min<int>(taken.size(), 32768);
                    for (LZ77Pair &v : pairs)
                        v = farthest && randomBetween(0, 3) == 0
                                ? LZ77Pair{randomBetween<uint16_t>(3, 258), randomBetween<uint16_t>(1, farthest)}
                                : LZ77Pair{randomBetween<uint16_t>(first, last), 0};
                    // Starting over drops pairs that were still waiting. Nothing is lost by that,
                    // since just the pairs that a coder has moved past count as taken.
                    pair = pairs.data();
                    pairsLeft = randomBetween(0, 300);
                } else if (action == 1) {
                    krosEncodeLZ77SetStatus_8u(kroLZ77Coding, s.get());
                } else if (action == 2) {
                    KroHuffMode type;
                    EXPECT_EQ(krosEncodeLZ77SelectHuffMode_8u(pair, pairsLeft, &type, s.get()), kroStatusOk);
                } else if (action == 3) {
                    trailer = writeTrailer();
                } else if (action < 6) {
                    // New bytes are offered once the old ones are used up. `start` is set after
                    // that, so that [start, bytes) is exactly what this call took.
                    if (bytesLeft == 0) bytes = data.data(), bytesLeft = randomBetween(0, 300);
                    const uint8_t *const start = bytes;
                    status = withRoom([&](auto... dst) {
                        return krosEncodeLZ77StoredBlock_8u(&bytes, &bytesLeft, dst..., flush, s.get());
                    });
                    taken.insert(taken.end(), start, bytes);
                } else {
                    const auto coder = action < 8 ? krosEncodeLZ77FixedHuff_8u : krosEncodeLZ77DynamicHuff_8u;
                    const LZ77Pair *v = pair;
                    // One call in four gets a count of 0 while pairs may be waiting, so the coder
                    // has just its flush and its leftover output to deal with.
                    int32_t *const count = randomBetween(0, 3) ? &pairsLeft : &none;
                    status = withRoom([&](auto... dst) { return coder(&pair, count, dst..., flush, s.get()); });
                    // Expands the pairs that the coder moved past. Copying byte by byte lets a
                    // match overlap itself: after "ab", length 5 at distance 2 adds "ababa".
                    for (; v != pair; v++)
                        for (int n = v->distance ? v->lengthOrLiteral : 1; n; n--)
                            taken.push_back(v->distance ? taken.end()[-v->distance] : v->lengthOrLiteral);
                }
            }
            while (trailer != kroStatusOk) trailer = writeTrailer();
            // Just the 8 bytes of the trailer may follow the end that zlib finds, so a second
            // final block or stray bytes would show.
            ASSERT_TRUE(zlibInflate(stream, taken.size(), -15, 8) == taken) << i;
        }
    });
}

TEST(LZ77Peers, DecodesTheirStreams) {
    forEachVariant([](int) {
        const State s = newDecoder();
        for (int i = 0; i < 100; i++) {
            const Bytes data = makeData(anyLength(i));
            const Bytes dictionary = makeData(i % 7 ? 0 : randomBetween(1, 40000));
            // libdeflate knows no dictionaries, so zlib writes the streams that need one. A
            // dictionary can exceed the window, and then its end is what counts.
            Bytes stream = i % 2 && dictionary.empty() ? libdeflateDeflate(data) : zlibDeflate(data, dictionary);
            const size_t length = stream.size();
            stream.resize(length + randomBetween(0, 20), 0x55);  // a trailer

            krosDecodeLZ77Reset_8u(s.get());
            if (!dictionary.empty()) krosDecodeLZ77SetDictionary_8u(dictionary.data(), dictionary.size(), s.get());
            Sizes sizes = anySizes(i);
            // Without room for pairs, decode() asks for the block type and expands blocks straight
            // into bytes; even i go through pairs.
            if (i % 2) sizes.pairs = 0;
            const Decoded d = decode(stream, sizes, s.get());
            ASSERT_EQ(d.status, kroStatusStreamEnd) << i;
            ASSERT_EQ(d.used, length) << i;
            ASSERT_TRUE(d.bytes == data) << i;
        }
    });
}

TEST(LZ77Peers, RefusesWhatZlibRefuses) {
    int ends = 0, errors = 0;
    forEachVariant([&](int) {
        const State s = newDecoder();
        for (int i = 0; i < 500; i++) {
            Bytes stream = zlibDeflate(makeData(randomBetween(0, 1000)));
            // The second flip, if there is one, hits the first 61 bytes, where a block header is
            // likely; the others hit any byte.
            for (int k = randomBetween(1, 3); k; k--)
                stream[randomBetween<size_t>(0, k % 2 ? stream.size() - 1 : std::min<size_t>(stream.size() - 1, 60))] ^=
                    1 << randomBetween(0, 7);
            stream.resize(stream.size() + 50);  // zlib refuses a header without codes up to 316 bits late

            Bytes expected(100000);
            z_stream z{};
            inflateInit2(&z, -15);
            z.next_in = stream.data();
            z.avail_in = stream.size();
            z.next_out = expected.data();
            z.avail_out = expected.size();
            // One call decodes as far as it can, so `expected` also holds the bytes before an
            // error, and those are compared too.
            const int result = inflate(&z, Z_SYNC_FLUSH);
            expected.resize(z.total_out);
            const std::string message = z.msg ? z.msg : "";
            inflateEnd(&z);

            krosDecodeLZ77Reset_8u(s.get());
            Sizes sizes = anySizes(i);
            if (i % 2) sizes.pairs = 0;
            const Decoded d = decode(stream, sizes, s.get());
            ASSERT_FALSE(HasFailure()) << i;
            // These it refuses ahead of time; here they fail when they are used.
            if (message == "too many length or distance symbols" || message == "invalid code -- missing end-of-block")
                continue;
            // With the next check this tells three outcomes apart: the end, an error, and a stream
            // that stops in the middle, which is neither.
            ASSERT_EQ(d.status == kroStatusStreamEnd, result == Z_STREAM_END) << i << message;
            ASSERT_EQ(d.status < 0, result == Z_DATA_ERROR) << i << message;
            if (result == Z_STREAM_END) ASSERT_EQ(stream.size() - d.used, z.avail_in) << i;
            ASSERT_TRUE(d.bytes == expected) << i << message;
            (result == Z_STREAM_END ? ends : errors)++;
        }
    });
    // Guards against a test that passes because nearly all streams end up in one group. `errors`
    // also counts streams that stop in the middle.
    EXPECT_GT(ends, 100);
    EXPECT_GT(errors, 100);
}

/*
 * Checks coders for Huffman codes, Burrows-Wheeler, move-to-front, run lengths and an interval
 * transform against known output, plain reimplementations and round trips. Helpers at the top make
 * blocks of different character and tables of 256 entries; forManyBlocks feeds such blocks to a
 * test. Small wrappers hold a coder's state, and a coder that keeps bits or adapted values between
 * calls needs a state set up for its stream. Buffers mostly have exactly the size that a call may
 * use, and counts passed by pointer often carry the room in and the amount used out. Random damage
 * and cut input then show that refusals come with the right status and leave the counts as
 * documented by the checks.
 */
#include <algorithm>
#include <map>
#include <memory>
#include <string>

#include "testing.h"

namespace {

using Bytes = std::vector<uint8_t>;

Bytes bytesOf(const std::string &text) { return {text.begin(), text.end()}; }

// Takes two digits per byte, so the text needs an even number of them; a character that is no hex
// digit at the start of a pair makes std::stoi throw.
Bytes bytesFromHex(const std::string &hex) {
    Bytes bytes;
    for (size_t i = 0; i < hex.size(); i += 2) bytes.push_back(std::stoi(hex.substr(i, 2), nullptr, 16));
    return bytes;
}

template <class T>
Bytes contents(Guarded<T> &buffer, size_t count) {
    return {buffer.data(), buffer.data() + count};
}

void fill(Guarded<uint8_t> &buffer, const Bytes &bytes) { std::copy(bytes.begin(), bytes.end(), buffer.data()); }

// kBlockKinds comes last so that it equals the number of kinds; forManyBlocks counts up to it.
enum BlockKind { kNoise, kFewValues, kSkewed, kRuns, kZeros, kPeriodic, kFibonacci, kBlockKinds };

Bytes makeBlock(int kind, int length) {
    Bytes block(length);
    // These grow into a Fibonacci word: the longer string is appended to the shorter and the two
    // change places, which gives "ab", "bab", "abbab" and so on. Such a word is full of long
    // repeated parts without being periodic, which is hard on a sort of rotations.
    std::string word = "b", next = "a";
    while (kind == kFibonacci && static_cast<int>(word.size()) < length) std::swap(word, next += word);
    // With kFewValues the bytes are 0, 1 or 2. For the other kinds `most` varies from block to
    // block, so some blocks have a small alphabet and others a large one.
    const int period = randomBetween(1, 20), most = kind == kFewValues ? 2 : randomBetween(1, 255);
    for (int i = 0; i < length; i++) {
        // This is the value for kFewValues and the start for the rest. kSkewed draws again below
        // it, which favours small values; kRuns repeats the previous byte five times out of six;
        // kPeriodic keeps its first `period` bytes and copies them from then on.
        block[i] = randomBetween(0, most);
        if (kind == kNoise) block[i] = randomBetween(0, 255);
        if (kind == kSkewed) block[i] = randomBetween<int>(0, block[i]);
        if (kind == kRuns && i && randomBetween(0, 5)) block[i] = block[i - 1];
        if (kind == kZeros) block[i] = 0;
        if (kind == kPeriodic && i >= period) block[i] = block[i - period];
        if (kind == kFibonacci) block[i] = word[i];
    }
    return block;
}

// Lengths that matter: short ones, then some long ones.
template <class F>
void forManyBlocks(int longest, F test) {
    for (int kind = 0; kind < kBlockKinds; kind++)
        for (int i = 1; i <= 43; i++) {
            // Each kind gets all lengths from 1 to 40, two random ones and at last the longest, so
            // `longest` must be at least 41.
            const int length = i <= 40 ? i : i == 43 ? longest : randomBetween(41, longest);
            SCOPED_TRACE("kind " + std::to_string(kind) + ", length " + std::to_string(length));
            test(makeBlock(kind, length));
            // An ASSERT inside `test` returns from the lambda alone; without this line the
            // remaining blocks would run after a fatal failure.
            if (testing::Test::HasFatalFailure()) return;
        }
}

using Table = std::vector<int32_t>;

// Values that aren't listed get 0, which means that they don't occur or have no code. Keys must
// lie in 0 to 255, as they index the table directly.
Table makeTable(const std::map<int, int32_t> &entries) {
    Table table(256);
    for (const auto &[value, entry] : entries) table[value] = entry;
    return table;
}

// The memory of a Huffman record and the status of its setup. The size is the one that
// krosHuffGetSize_8u reports in the Sizes test. Encoder and decoder share this base because the
// functions for single values and for lengths work on either record.
struct HuffmanState {
    Guarded<uint8_t> memory{2596, 1};
    KroStatus status;

    operator HuffState *() { return reinterpret_cast<HuffState *>(memory.data()); }
    Table lengths() {
        Table table(256);
        krosHuffGetLenCodeTable_8u(table.data(), *this);
        return table;
    }
    // Gives the code as text by encoding the value at bit 0 and reading as many bits as its length
    // says, the highest bit of each byte first. Four bytes suffice, since codes have at most 32
    // bits. A value without a code gives "".
    std::string code(uint8_t value) {
        uint8_t bytes[4];
        if (krosEncodeHuffOne_8u(value, bytes, 0, *this)) return "";
        std::string bits;
        for (int i = 0; i < lengths()[value]; i++) bits += bytes[i / 8] >> (7 - i % 8) & 1 ? '1' : '0';
        return bits;
    }
};

// The record is filled with random bytes first, so that a setup that leaves a field unset is
// likely to show. The status is kept instead of checked, because some tests expect the setup to
// fail.
struct HuffmanEncoder : HuffmanState {
    explicit HuffmanEncoder(const Table &freqs) {
        memory.fillRandom(0, 255);
        status = krosEncodeHuffInit_8u(freqs.data(), *this);
    }
};
struct HuffmanDecoder : HuffmanState {
    explicit HuffmanDecoder(const Table &lengths) {
        memory.fillRandom(0, 255);
        status = krosDecodeHuffInit_8u(lengths.data(), *this);
    }
};

TEST(Huffman, Codes) {
    // Gives the first `count` values the same frequency and joins their codes, so that one string
    // shows both the lengths and the order in which codes are handed out.
    const auto codes = [](int count, int32_t freq) {
        Table freqs(256);
        std::fill_n(freqs.begin(), count, freq);
        HuffmanEncoder encoder(freqs);
        EXPECT_EQ(encoder.status, kroStatusOk);
        std::string all;
        for (int i = 0; i < count; i++) all += encoder.code(i) + " ";
        return all;
    };
    EXPECT_EQ(codes(1, INT32_MAX), "0 ");
    EXPECT_EQ(codes(2, 1), "1 0 ");
    EXPECT_EQ(codes(3, 1), "1 01 00 ");
    // Codes count up from zeros at the greatest length, and within a length from the highest value
    // to the lowest. Here value 2 gets 000 and value 1 gets 001; those two use up the prefix 00,
    // so values 4, 3 and 0 go on with 01, 10 and 11.
    EXPECT_EQ(codes(5, 7), "11 001 000 10 01 ");
    EXPECT_EQ(codes(10, 7), "0011 0010 0001 0000 111 110 101 100 011 010 ");
    EXPECT_EQ(codes(256, 1).substr(0, 18), "11111111 11111110 ");

    // Frequencies that make the longest codes
    Table fibonacci(256);
    // With Fibonacci numbers as frequencies each merge in the Huffman tree takes in just one more
    // value, so 33 values reach 32 bits, the most that is allowed. Value 1 is the higher of the
    // two longest and so gets all zeros. A 34th value would need 33 bits.
    fibonacci[0] = fibonacci[1] = 1;
    for (int i = 2; i < 33; i++) fibonacci[i] = fibonacci[i - 1] + fibonacci[i - 2];
    HuffmanEncoder longest(fibonacci);
    EXPECT_EQ(longest.status, kroStatusOk);
    EXPECT_EQ(longest.code(1), std::string(32, '0'));
    fibonacci[33] = fibonacci[32] + fibonacci[31];
    EXPECT_EQ(HuffmanEncoder(fibonacci).status, kroStatusCodeTooLong);

    // No value at all, a negative frequency, and a sum of INT32_MAX + 1. INT32_MAX by itself was
    // accepted above, so it is the sum that is limited.
    for (const auto &freqs : {Table(256), makeTable({{1, -1}}), makeTable({{1, INT32_MAX}, {2, 1}})})
        EXPECT_EQ(HuffmanEncoder(freqs).status, kroStatusBadFrequencies);
}

TEST(Huffman, RefusesLengthsWithoutPrefixCode) {
    // Lengths may leave bit patterns unused, but codes counted up from the longest must not run
    // into each other. Lengths 2, 3, 3 give 000, 001 and 01. Lengths 1 and 3 give 000 and then 0,
    // which is its prefix. Three codes of 1 bit are more than exist.
    const struct {
        std::map<int, int32_t> lengths;
        KroStatus status;
    } cases[] = {
        {{}, kroStatusBadCodeLengths},
        {{{0, 33}}, kroStatusBadCodeLengths},
        {{{0, 1}, {1, -1}}, kroStatusBadCodeLengths},
        {{{0, 1}, {1, 3}}, kroStatusBadCodeLengths},  // 0 and 000
        {{{0, 1}, {1, 1}, {2, 1}}, kroStatusBadCodeLengths},
        {{{0, 17}}, kroStatusOk},
        {{{0, 2}, {1, 3}, {2, 3}}, kroStatusOk},
    };
    for (const auto &c : cases) EXPECT_EQ(HuffmanDecoder(makeTable(c.lengths)).status, c.status);
}

// Streams come out again however source and codes are cut, if each piece gets just the room that it fills.
TEST(Huffman, StreamsThereAndBack) {
    for (int run = 0; run < 400; run++) {
        SCOPED_TRACE(run);
        // Each value is about `steepness` times as frequent as the one before it.
        const int used = randomBetween(1, run % 2 ? 256 : 33);
        // Up to 33 values can't need more than 32 bits whatever their frequencies, so they may
        // differ steeply. With more values the slope has to be gentle, or the setup would fail
        // with kroStatusCodeTooLong.
        const double steepness = randomBetween(1.0, used > 33 ? 1.06 : 1.6);
        Table freqs(256);
        double freq = 1;
        // 7 and 256 have no common factor, so i * 7 % 256 hits a different value for each i and
        // scatters the used ones: 255, 248, 241 and so on. The cap of 4e6 keeps the sum of 256
        // frequencies below INT32_MAX.
        for (int i = 0; i < used; i++, freq *= steepness) freqs[255 - i * 7 % 256] = std::min(freq, 4e6);
        HuffmanEncoder encoder(freqs);
        ASSERT_EQ(encoder.status, kroStatusOk);
        const Table lengths = encoder.lengths();

        Bytes source(randomBetween(1, 3000)), stream;
        std::vector<int> codeEnds;
        for (uint8_t &v : source) {
            // Values are drawn evenly, not by frequency, so that long codes turn up often.
            // codeEnds[i] is the bit position behind the code of source[i], from which all the
            // exact sizes below are derived.
            v = 255 - randomBetween(0, used - 1) * 7 % 256;
            codeEnds.push_back((codeEnds.empty() ? 0 : codeEnds.back()) + lengths[v]);
        }
        for (size_t i = 0, n; i < source.size(); i += n) {
            n = std::min<size_t>(randomBetween(1, 900), source.size() - i);
            // The encoder hands out whole words of 32 bits and keeps the rest in its state. If the
            // codes so far end at bit 70, then 70 / 32 * 4 = 8 bytes are due in all, less those
            // already in the stream; 6 bits wait for the next call.
            const size_t room = codeEnds[i + n - 1] / 32 * 4 - stream.size();
            Guarded<uint8_t> dst(room);
            int32_t written;
            ASSERT_EQ(krosEncodeHuff_8u(&source[i], n, dst.data(), &written, encoder), kroStatusOk);
            ASSERT_EQ(written, room);
            stream.insert(stream.end(), dst.data(), dst.data() + room);
        }
        uint8_t last[4];
        int32_t lastLength, encodedSize;
        // Writes the bits that are still waiting, at most 31, padded to a whole byte. This has to
        // come after the last piece. With 70 bits the stream grows from 8 to 9 bytes, which is (70
        // + 7) / 8.
        krosEncodeHuffFinal_8u(last, &lastLength, encoder);
        stream.insert(stream.end(), last, last + lastLength);
        ASSERT_EQ(stream.size(), (codeEnds.back() + 7) / 8);
        krosHuffGetDstBuffSize_8u(lengths.data(), source.size(), &encodedSize, nullptr);
        ASSERT_LE(stream.size(), encodedSize);

        // Too little room is filled, and nothing behind it.
        int32_t room = randomBetween<int32_t>(1, std::min<size_t>(source.size(), 20));
        Guarded<uint8_t> start(room);
        // This decoder stops in the middle of the stream and is then dropped; the full run below
        // needs one that starts at the first bit.
        HuffmanDecoder cut(lengths);
        ASSERT_EQ(krosDecodeHuff_8u(stream.data(), stream.size(), start.data(), &room, cut), kroStatusOk);
        ASSERT_EQ(room, start.size());
        ASSERT_TRUE(std::equal(start.data(), start.data() + room, source.begin()));

        HuffmanDecoder decoder(lengths);
        Bytes decoded;
        for (size_t i = 0, n; i < stream.size(); i += n) {
            n = std::min<size_t>(randomBetween(1, run % 3 ? 40 : 3000), stream.size() - i);
            Guarded<uint8_t> piece(n);
            std::copy_n(&stream[i], n, piece.data());
            // Counts the codes that end within the first i + n bytes. Less what is decoded
            // already, that is what this piece completes, including a code begun in an earlier
            // piece. In the last piece the exact room also keeps padding bits from being taken for
            // further codes.
            const auto end = std::upper_bound(codeEnds.begin(), codeEnds.end(), (i + n) * 8);
            int32_t room = end - codeEnds.begin() - decoded.size();
            if (!room) room = 1;  // the least; the piece has no whole code
            Guarded<uint8_t> dst(room);
            ASSERT_EQ(krosDecodeHuff_8u(piece.data(), n, dst.data(), &room, decoder), kroStatusOk);
            decoded.insert(decoded.end(), dst.data(), dst.data() + room);
        }
        ASSERT_EQ(decoded, source);

        for (size_t i = 0; i < std::min<size_t>(source.size(), 50); i++) {
            // A code from bit 13 to bit 21 has start 13, offset 5 and size (21 + 7) / 8 - 13 / 8 =
            // 2, so the buffers hold just the bytes that the code touches.
            const int start = i ? codeEnds[i - 1] : 0, offset = start % 8, size = (codeEnds[i] + 7) / 8 - start / 8;
            Guarded<uint8_t> code(size), single(size);
            std::copy_n(&stream[start / 8], size, code.data());
            uint8_t value;
            ASSERT_EQ(krosDecodeHuffOne_8u(code.data(), offset, &value, decoder), kroStatusOk);
            ASSERT_EQ(value, source[i]);
            // The decoder's record encodes here, which shows that a record made from lengths
            // serves both directions.
            ASSERT_EQ(krosEncodeHuffOne_8u(value, single.data(), offset, decoder), kroStatusOk);
            for (int bit = 0; bit < 8 * size; bit++) {
                // Bits of the code must match the stream, and the other bits of the same bytes
                // must be 0; in the stream those belong to neighbouring codes.
                const bool inCode = bit >= offset && bit < codeEnds[i] - start + offset;
                ASSERT_EQ(single[bit / 8] >> (7 - bit % 8) & 1, inCode && code[bit / 8] >> (7 - bit % 8) & 1);
            }
        }
    }
}

TEST(Huffman, RefusesWhatHasNoCode) {
    HuffmanEncoder encoder(makeTable({{'a', 2}, {'b', 1}}));
    const Bytes good = bytesOf("ababababababababababababababababab"),
                bad = bytesOf("ababababababababababababababababac");
    uint8_t dst[8];
    int32_t length = 99;
    // The value without a code comes last, after codes that would fill a word. Even so the call
    // fails and leaves `length` alone, and the same encoder can go on with good input below.
    EXPECT_EQ(krosEncodeHuff_8u(bad.data(), bad.size(), dst, &length, encoder), kroStatusBadCodeLengths);
    EXPECT_EQ(length, 99);
    EXPECT_EQ(krosEncodeHuffOne_8u('c', dst, 0, encoder), kroStatusBadCodeLengths);
    for (const int offset : {-1, 8}) EXPECT_EQ(krosEncodeHuffOne_8u('a', dst, offset, encoder), kroStatusBadSize);
    ASSERT_EQ(krosEncodeHuff_8u(good.data(), good.size(), dst, &length, encoder), kroStatusOk);
    // 'a' has the code 1 and 'b' the code 0, so pairs of them give 1010, hex a. One word of 32
    // bits is complete; the codes after it stay in the encoder.
    EXPECT_EQ(Bytes(dst, dst + length), bytesFromHex("aaaaaaaa"));

    // A record that nobody initialised
    HuffmanState empty;
    EXPECT_EQ(krosDecodeHuffOne_8u(good.data(), 0, dst, empty), kroStatusBadSize);

    // Any 1 bit, and any code but 17 zeros
    for (int bits : {1, 17}) {
        HuffmanDecoder decoder(makeTable({{'a', bits}}));
        Bytes stream(40), decoded(400, 'x');
        // A single value has the code of `bits` zeros. This sets the last bit of byte 33, so the
        // 33 bytes before it decode and the whole stream doesn't.
        stream[33] = 1;
        length = decoded.size();
        EXPECT_EQ(krosDecodeHuff_8u(stream.data(), stream.size(), decoded.data(), &length, decoder), kroStatusError);
        EXPECT_EQ(length, 400);
        EXPECT_EQ(krosDecodeHuffOne_8u(&stream[33], 7, dst, decoder), kroStatusError);
        ASSERT_EQ(krosDecodeHuff_8u(stream.data(), 33, decoded.data(), &length, decoder), kroStatusOk);
        // 33 bytes are 264 bits, which make 264 codes of 1 bit or 15 codes of 17 bits, with 9 bits
        // left over. The failed call before left `length` at 400, so there is room for them.
        EXPECT_EQ(length, 33 * 8 / bits);
        EXPECT_EQ(decoded[length - 1], 'a');
    }
}

// Any bits decode to bytes that give the same bits again, or to an error if the code doesn't use all of them.
TEST(Huffman, RandomBits) {
    int refused = 0;
    for (int run = 0; run < 400; run++) {
        SCOPED_TRACE(run);
        Table freqs(256);
        for (int i = randomBetween(2, 256); i > 0; i--) freqs[randomBetween(0, 255)] = 1 << randomBetween(0, run % 24);
        Table lengths = HuffmanEncoder(freqs).lengths();
        // Odd runs may drop the shortest codes. As codes count up from the longest, those that
        // remain keep their bits and still form a prefix code, but the patterns of the dropped
        // ones now mean nothing and must be refused.
        const int shortest = run % 2 ? randomBetween(1, 10) : 1;
        std::replace_if(lengths.begin(), lengths.end(), [=](int n) { return n < shortest; }, 0);
        HuffmanDecoder decoder(lengths), encoder(lengths);
        if (decoder.status) continue;  // nothing is left

        // A code has at least one bit, so eight values per byte is the most that can come out.
        Guarded<uint8_t> src(randomBetween(1, 300)), dst(8 * src.size());
        src.fillRandom(0, 255);
        int32_t length = dst.size(), encodedLength;
        const KroStatus status = krosDecodeHuff_8u(src.data(), src.size(), dst.data(), &length, decoder);
        refused += status == kroStatusError;
        if (status || length == 0) continue;
        Bytes encoded(src.size());
        ASSERT_EQ(krosEncodeHuff_8u(dst.data(), length, encoded.data(), &encodedLength, encoder), kroStatusOk);
        // The decoder may leave an unfinished code of up to 31 bits, and the encoder may keep up
        // to 31 bits for its next word. Together that is at most 62 bits, so fewer than 8 bytes
        // can be missing.
        ASSERT_GT(encodedLength + 8, src.size());
        ASSERT_TRUE(std::equal(encoded.begin(), encoded.begin() + encodedLength, src.data()));
    }
    // Refusals come almost entirely from the 200 odd runs. Too few would mean that unused patterns
    // are hardly tested, too many that hardly any incomplete code gets through.
    EXPECT_GT(refused, 50);
    EXPECT_LT(refused, 200);
}

TEST(Huffman, Sizes) {
    int32_t encoded = 0, decoded = 0, size = 0;
    EXPECT_EQ(krosHuffGetSize_8u(&size), kroStatusOk);
    EXPECT_EQ(size, 2596);
    const Table lengths = makeTable({{1, 3}, {2, 8}, {3, 5}}), longest = makeTable({{0, 1}, {1, 32}});
    EXPECT_EQ(krosHuffGetDstBuffSize_8u(lengths.data(), 100, &encoded, &decoded), kroStatusOk);
    // This is the size of 101 codes at the longest length, 8 bits, one code more than asked for.
    // The result further down fits too: 2^26 + 1 codes of 4 bytes are 2^28 + 4.
    EXPECT_EQ(encoded, 101);
    EXPECT_EQ(decoded, 2133);
    // 2^29 codes of 4 bytes need 2^31 bytes, which int32_t can't hold. For 2^26 codes just the
    // decoded size is too large, so the same call succeeds when it isn't asked for.
    EXPECT_EQ(krosHuffGetDstBuffSize_8u(longest.data(), 1 << 29, &encoded, nullptr), kroStatusBadSize);
    EXPECT_EQ(krosHuffGetDstBuffSize_8u(longest.data(), 1 << 26, &encoded, &decoded), kroStatusBadSize);
    EXPECT_EQ(krosHuffGetDstBuffSize_8u(longest.data(), 1 << 26, &encoded, nullptr), kroStatusOk);
    EXPECT_EQ(encoded, (1 << 28) + 4);
    EXPECT_EQ(krosHuffGetDstBuffSize_8u(makeTable({{1, 33}}).data(), 1, &encoded, nullptr), kroStatusBadCodeLengths);
}

TEST(Huffman, PackedLengths) {
    const struct {
        Table table;
        const char *packed;
    } cases[] = {
        {Table(256), "00F6D00F6D00F6D00F6D00F6D00F6D00F6D00E30"},
        {Table(256, 8), "888F6D88F6D88F6D88F6D88F6D88F6D88F6D88E2"},
        {makeTable({{65, 1}, {66, 2}, {67, 2}}), "00F6D00F3D122000F6D00F6D00F6D00F6D00F6D00E20"},
        {makeTable({{253, 5}, {254, 5}, {255, 5}}), "00F6D00F6D00F6D00F6D00F6D00F6D00F6D00E0D5550"},
    };
    for (const auto &c : cases) {
        Bytes packed(256);
        int32_t size = 256;
        ASSERT_EQ(krosHuffLenCodeTablePack_8u(c.table.data(), packed.data(), &size), kroStatusOk);
        packed.resize(size);
        EXPECT_EQ(packed, bytesFromHex(c.packed));
    }

    for (int run = 0; run < 500; run++) {
        Table table(256);
        const int most = randomBetween(0, 32), change = randomBetween(0, 60);
        // An entry repeats the one before it unless a 0 is drawn, so a `change` of 0 gives a new
        // draw each time and 60 gives long runs. The packed sizes vary accordingly.
        for (int i = 0; i < 256; i++) table[i] = i && randomBetween(0, change) ? table[i - 1] : randomBetween(0, most);
        Bytes packed(256);
        int32_t size = 256;
        ASSERT_EQ(krosHuffLenCodeTablePack_8u(table.data(), packed.data(), &size), kroStatusOk);

        // In exact buffers, then a byte short
        Guarded<uint8_t> exact(size), shorter(size - 1);
        Guarded<int32_t> unpacked(256, 1);
        int32_t room = size, used = size;
        ASSERT_EQ(krosHuffLenCodeTablePack_8u(table.data(), exact.data(), &room), kroStatusOk);
        ASSERT_EQ(krosHuffLenCodeTableUnpack_8u(exact.data(), &used, unpacked.data()), kroStatusOk);
        ASSERT_EQ(used, size);
        for (int i = 0; i < 256; i++) ASSERT_EQ(unpacked[i], table[i]);
        // The same count serves as room for packing and as source size for unpacking. With one
        // byte less both must refuse, and neither may change the count.
        room = used = size - 1;
        ASSERT_EQ(krosHuffLenCodeTablePack_8u(table.data(), shorter.data(), &room), kroStatusBadSize);
        ASSERT_EQ(room, size - 1);
        ASSERT_EQ(krosHuffLenCodeTableUnpack_8u(shorter.data(), &used, unpacked.data()), kroStatusBadSize);
        ASSERT_EQ(used, size - 1);
    }
    uint8_t dst;
    int32_t room = 1;
    EXPECT_EQ(krosHuffLenCodeTablePack_8u(makeTable({{255, 33}}).data(), &dst, &room), kroStatusBadCodeLengths);
    // Unlike the refusal for lack of room, the one for a length above 32 sets the count to 0.
    EXPECT_EQ(room, 0);
}

TEST(BurrowsWheeler, MatchesSortedRotations) {
    forManyBlocks(32768, [](const Bytes &block) {
        const int n = block.size();
        int32_t size, index = -1;
        ASSERT_EQ(krosBWTGetSize_SmallBlock_8u(n, &size), kroStatusOk);
        ASSERT_EQ(size, 4 * n + 2080);
        // The work buffer has exactly the reported size, 4 * n + 2080, and both directions use it
        // in turn.
        Guarded<uint8_t> work(size, n % 2), buffer(n), back(n);
        fill(buffer, block);
        // The forward transform runs in place, the inverse from one buffer to another; both need
        // the same n and the index found here.
        ASSERT_EQ(krosBWTFwd_SmallBlock_8u(buffer.data(), buffer.data(), n, &index, work.data()), kroStatusOk);
        ASSERT_EQ(krosBWTInv_SmallBlock_8u(buffer.data(), back.data(), n, index, work.data()), kroStatusOk);
        ASSERT_EQ(contents(back, n), block);
        // The check below stores n rotations of n bytes and sorts them, which would take too long
        // for large blocks. Those have to rely on the round trip.
        if (n > 1000) return;

        std::vector<Bytes> rotations;
        for (int i = 0; i < n; i++) {
            rotations.push_back(block);
            std::rotate(rotations[i].begin(), rotations[i].begin() + i, rotations[i].end());
        }
        std::sort(rotations.begin(), rotations.end());
        for (int i = 0; i < n; i++) ASSERT_EQ(buffer[i], rotations[i].back());
        // Periodic blocks have equal rotations, so the row is compared by content: whichever of
        // the equal rows the index names, it is right. The last column is the same for them as
        // well.
        ASSERT_EQ(rotations[index], block);
    });
}

TEST(BurrowsWheeler, ChecksArguments) {
    uint8_t src[2] = {}, dst[2], work[2088];
    int32_t v;
    // Valid lengths are 1 to 32768. The buffers hold just 2 bytes, so 32769 has to be refused
    // before any of them is touched.
    for (int length : {-1, 0, 32769}) {
        EXPECT_EQ(krosBWTGetSize_SmallBlock_8u(length, &v), kroStatusBadSize);
        EXPECT_EQ(krosBWTFwd_SmallBlock_8u(src, dst, length, &v, work), kroStatusBadSize);
        EXPECT_EQ(krosBWTInv_SmallBlock_8u(src, dst, length, 0, work), kroStatusBadSize);
    }
    for (int index : {-1, 2}) EXPECT_EQ(krosBWTInv_SmallBlock_8u(src, dst, 2, index, work), kroStatusBadSize);
    // Length 0 is wrong as well, so this also fixes the order of the checks: pointers come before
    // sizes.
    EXPECT_EQ(krosBWTFwd_SmallBlock_8u(src, dst, 0, &v, nullptr), kroStatusNullPointer);
}

TEST(MoveToFront, StartsInOrder) {
    MTFState *state = nullptr;
    ASSERT_EQ(krosMTFInitAlloc_8u(&state), kroStatusOk);
    // Reads the state as bytes and so depends on its layout: it begins with the list of values,
    // which starts out with each value at its own position.
    for (int i = 0; i < 256; i++) EXPECT_EQ(reinterpret_cast<uint8_t *>(state)[i], i);
    krosMTFFree_8u(state);
    EXPECT_EQ(krosMTFInitAlloc_8u(nullptr), kroStatusNullPointer);
}

using RunCoder = decltype(krosEncodeRLE_8u);

struct RunResult {
    KroStatus status;
    int used;
    Bytes output;
    bool operator==(const RunResult &r) const { return status == r.status && used == r.used && output == r.output; }
};

// Runs one call on buffers of exact size. It also checks that the moved pointer and the remaining
// count agree, so `used` can be taken from the pointer alone.
RunResult codeRuns(RunCoder coder, const Bytes &source, int32_t room) {
    Guarded<uint8_t> src(source.size()), dst(room);
    fill(src, source);
    const uint8_t *p = src.data();
    int32_t left = source.size(), length = room;
    const KroStatus status = coder(&p, &left, dst.data(), &length);
    EXPECT_EQ(left + (p - src.data()), source.size());
    return {status, static_cast<int>(p - src.data()), contents(dst, length)};
}

TEST(RunLength, Codes) {
    const auto letters = [](int count) { return std::string(count, 'a'); };
    const KroStatus ok = kroStatusOk, full = kroStatusDestinationFull;
    // The encoder follows two equal bytes with a count of further ones, up to 255. Of 300 letters
    // the first 257 become 61 61 FF; the other 43 become 61 61 29, as 2 + 0x29 = 43. A pair at the
    // very end may go without its count if there is no room for it.
    const struct {
        RunCoder *coder;
        std::string source;
        int room;
        RunResult result;
    } cases[] = {
        {krosEncodeRLE_8u, "abbbc", 9, {ok, 5, bytesFromHex("6162620163")}},
        {krosEncodeRLE_8u, letters(257), 9, {ok, 257, bytesFromHex("6161FF")}},
        {krosEncodeRLE_8u, letters(258), 9, {ok, 258, bytesFromHex("6161FF61")}},
        {krosEncodeRLE_8u, letters(300), 9, {ok, 300, bytesFromHex("6161FF616129")}},
        {krosEncodeRLE_8u, "abb", 3, {ok, 3, bytesOf("abb")}},
        {krosEncodeRLE_8u, "abb", 4, {ok, 3, {'a', 'b', 'b', 0}}},
        {krosEncodeRLE_8u, "bbb", 2, {full, 2, bytesOf("bb")}},
        {krosDecodeRLE_8u, "aa\3", 5, {ok, 3, bytesOf("aaaaa")}},
        {krosDecodeRLE_8u, "aa", 5, {ok, 2, bytesOf("aa")}},
        {krosDecodeRLE_8u, "xaa\5", 3, {full, 1, bytesOf("x")}},
        {krosDecodeRLE_8u, "aa\5", 6, {full, 0, {}}},
        {krosDecodeRLE_BZ2_8u, "aaaa\2a", 9, {ok, 6, bytesOf("aaaaaaa")}},
        {krosDecodeRLE_BZ2_8u, "aaaaa", 200, {ok, 5, bytesOf(letters(101))}},
        {krosDecodeRLE_BZ2_8u, "aaaa", 5, {ok, 4, bytesOf("aaaa")}},
        {krosDecodeRLE_BZ2_8u, "aaaa", 3, {full, 0, {}}},  // the count is still to come
        {krosDecodeRLE_BZ2_8u, "aaaa\5", 9, {full, 5, bytesOf("aaaaaaaaa")}},
        {krosDecodeRLE_BZ2_8u, "baaaa\5", 9, {full, 1, bytesOf("b")}},
        {krosDecodeRLE_BZ2_8u, "", 1, {ok, 0, {}}},
        {krosEncodeRLE_8u, "", 1, {kroStatusBadSize, 0, {0}}},
        {krosDecodeRLE_8u, "a", 0, {kroStatusBadSize, 0, {}}},
    };
    // The decoders write a run whole or not at all, so with 3 bytes of room "xaa\5" gives just x.
    // In the bzip2 form the count follows four equal bytes: the fifth letter of "aaaaa" is a count
    // of 97, which gives 101 bytes.
    for (const auto &c : cases) {
        SCOPED_TRACE(c.source);
        EXPECT_TRUE(codeRuns(c.coder, bytesOf(c.source), c.room) == c.result);
    }
}

// Decodes a chunk into pieces of at least `least` bytes.
Bytes decodeRuns(RunCoder decoder, Bytes source, int least) {
    // `least` has to cover the longest run, 2 + 255 bytes or 4 + 255 for bzip2. With less, a run
    // might not fit in any piece and the loop wouldn't end.
    Bytes output;
    for (KroStatus status = kroStatusDestinationFull; status == kroStatusDestinationFull;) {
        const RunResult r = codeRuns(decoder, source, randomBetween(least, 2 * least));
        status = r.status;
        output.insert(output.end(), r.output.begin(), r.output.end());
        source.erase(source.begin(), source.begin() + r.used);
        // The bzip2 decoder can report a full destination after using its whole source and takes
        // an empty source without complaint, so it gets one more call. For the other decoder an
        // empty source is the end.
        if (source.empty() && decoder != krosDecodeRLE_BZ2_8u) break;
    }
    return output;
}

TEST(RunLength, BlocksThereAndBack) {
    forManyBlocks(5000, [](const Bytes &block) {
        Bytes rest = block, decoded;
        while (!rest.empty()) {
            // A call ends its last run within the chunk, so each chunk can be decoded without the
            // ones before it. Even a room of 1 takes one byte, so the loop ends.
            const RunResult chunk = codeRuns(krosEncodeRLE_8u, rest, randomBetween(1, 1000));
            ASSERT_EQ(chunk.status,
                      chunk.used < static_cast<int>(rest.size()) ? kroStatusDestinationFull : kroStatusOk);
            const Bytes piece = decodeRuns(krosDecodeRLE_8u, chunk.output, 257);
            decoded.insert(decoded.end(), piece.begin(), piece.end());
            rest.erase(rest.begin(), rest.begin() + chunk.used);
        }
        ASSERT_EQ(decoded, block);

        // The block as if bzip2 had written it
        Bytes expected;
        int equal = 0;
        for (size_t i = 0; i < block.size(); i++) {
            // `equal` is 0 at the start and after a count, which begins a new run and keeps back()
            // from being called on an empty vector.
            equal = equal && block[i] == expected.back() ? equal + 1 : 1;
            expected.push_back(block[i]);
            if (equal < 4) continue;
            equal = 0;
            // The byte after four equal ones is a count, not data: 7 7 7 7 2 7 gives six sevens
            // and then a new run that starts with 7. If the block ends before the count, nothing
            // is added.
            if (++i < block.size()) expected.insert(expected.end(), block[i], expected.back());
        }
        ASSERT_EQ(decodeRuns(krosDecodeRLE_BZ2_8u, block, 259), expected);
    });
}

struct GitFree {
    void operator()(GITState *state) { krosGITFree_8u(state); }
};
using GitState = std::unique_ptr<GITState, GitFree>;

GitState makeGitEncoder(int maxSrcLen, int maxDstLen) {
    // The status is dropped here; the pointer starts as null, so a call that sets nothing leaves
    // an empty GitState.
    GITState *state = nullptr;
    krosEncodeGITInitAlloc_8u(maxSrcLen, maxDstLen, &state);
    return GitState(state);
}

GitState makeGitDecoder(int maxLen, int maxDstLen) {
    GITState *state = nullptr;
    krosDecodeGITInitAlloc_8u(maxLen, maxDstLen, &state);
    return GitState(state);
}

Bytes encodeGit(const Bytes &block, int strategy, GITState *state, int room) {
    // The coder isn't told `room`, so the caller must choose it large enough for the stream. An
    // empty vector may have a null data(), hence the address of `none` below.
    Bytes stream(room);
    int32_t length = 0;
    const uint8_t none = 0;
    EXPECT_EQ(
        krosEncodeGIT_8u(block.empty() ? &none : block.data(), block.size(), stream.data(), &length, strategy, state),
        kroStatusOk);
    stream.resize(length);
    return stream;
}

// The transform as it is defined: by the number of bytes that have occurred at each position.
Bytes encodeGitPlainly(const Bytes &block, int strategy) {
    // The bits of one byte value's intervals, with the statistics that choose the next parameter
    // k. `sum` and `n` describe recent values, and `h` counts values since they were last halved.
    // A section starts with k = 10.
    struct Section {
        uint32_t sum = 0, n = 0, h = 0, k = 10;
        std::string bits;

        void put(uint32_t v, int count) {
            while (count--) bits += v >> count & 1 ? '1' : '0';
        }
        void putValue(uint32_t v) {
            // A small quotient v >> k is written as that many ones, a zero and the low k bits.
            // Then k becomes the smallest number from 1 up for which n << k reaches `sum`. A first
            // value of 0 thus takes 1 + 10 bits and sets k to 1, so another 0 takes 2.
            if (v >> k < 8) {
                if (h >= 8) sum /= 2, n /= 2, h = 0;
                bits += std::string(v >> k, '1') + '0';
                put(v, k);
                h++, sum += v, n++;
                for (k = 1; n << k < sum;) k++;
                return;
            }
            // Eight ones announce a larger value, which leaves the statistics alone. At k = 1, 20
            // loses 8 << 1 and becomes 4; with t = 2 the quotient is 1, so "0", "1", "0" and the
            // two low bits 00 follow, 13 bits in all. Still larger values add a one and double t.
            uint32_t t = 2 * k;
            bits += std::string(8, '1');
            for (v -= 8 << k; v >> t >= 8; t *= 2) v -= 8 << t, bits += '1';
            bits += '0' + std::string(v >> t, '1') + '0';
            put(v, t);
        }
    };
    std::vector<Section> sections(256);
    // `passed` belongs to a position and counts what was recorded there. `counts` and `marks`
    // belong to the value that stands at the position, so they have to move when values change
    // places.
    uint32_t marks[256] = {}, passed[256] = {}, counts[256] = {};
    uint8_t values[256];
    for (int p = 0; p < 256; p++) values[p] = 255 - p;
    const auto behind = [&](int p) {
        uint32_t sum = 0;
        while (++p < 256) sum += passed[p];
        return sum;
    };
    // Writes how many bytes were recorded at higher positions since this value last came. Position
    // 255 has nothing above it and writes no intervals; its total goes into the last section at
    // the end.
    const auto record = [&](int p) {
        counts[p]++;
        passed[p]++;
        if (p == 255) return;
        sections[255 - values[p]].putValue(behind(p) - marks[p]);
        marks[p] = behind(p);
    };
    if (strategy == 0) strategy = 1;
    // Except with strategy 3, each value is recorded once before the block, from the highest
    // position down. Decoding with the wrong strategy therefore starts from other counts.
    if (strategy != 3)
        for (int p = 255; p >= 0; p--) record(p);
    for (uint8_t value : block) {
        const int p = std::find(values, values + 256, value) - values;
        record(p);
        // q is where the value goes; it stays at p unless its neighbour has a smaller count. The
        // limits on p keep position 255 out of the exchange, so value 0 stays there.
        int q = p;
        if (strategy == 1 && p >= 1 && p <= 254 && counts[p - 1] < counts[p]) {
            q = p - 1;
            // The neighbour moves up to p, where passed[p] no longer counts as above it. Its mark
            // drops by the same amount, so its running interval stays what it was. Strategy 2 adds
            // passed[q] for the opposite move. Wrapping below 0 does no harm, since just
            // differences are used.
            marks[p] = marks[q] - passed[p];
        } else if (strategy == 2 && p <= 253 && counts[p + 1] < counts[p]) {
            q = p + 1;
            marks[p] = marks[q] + passed[q];
        }
        if (q == p) continue;
        marks[q] = behind(q);
        std::swap(values[p], values[q]);
        std::swap(counts[p], counts[q]);
    }
    sections[255].putValue(passed[255]);

    Bytes stream;
    for (Section &s : sections) {
        // A section is filled up with ones, at least one of them, so even an empty section has a
        // byte, FF. Its length follows the form of four bytes, highest first, in front of the
        // data.
        do s.bits += '1';
        while (s.bits.size() % 8);
        const uint32_t length = s.bits.size() / 8;
        for (int shift = 24; shift >= 0; shift -= 8) stream.push_back(length >> shift);
        for (uint32_t i = 0; i < length; i++) stream.push_back(std::stoi(s.bits.substr(8 * i, 8), nullptr, 2));
    }
    return stream;
}

TEST(IntervalTransform, MatchesDefinition) {
    const GitState encoder = makeGitEncoder(2000, 20000), decoder = makeGitDecoder(2000, 2000);
    int strategy = -1;
    forManyBlocks(2000, [&](const Bytes &block) {
        // Runs through -1 to 4, so values that name no strategy are covered as well. A kind has 43
        // lengths and the cycle 6 steps, so a length meets another strategy with the next kind.
        strategy = strategy < 4 ? strategy + 1 : -1;
        SCOPED_TRACE("strategy " + std::to_string(strategy));
        const Bytes stream = encodeGitPlainly(block, strategy);
        forEachVariant([&](int) {
            ASSERT_EQ(encodeGit(block, strategy, encoder.get(), 20000), stream);
            Guarded<uint8_t> src(stream.size()), dst(2000);
            fill(src, stream);
            int32_t length = -1;
            ASSERT_EQ(krosDecodeGIT_8u(src.data(), src.size(), dst.data(), &length, strategy, decoder.get()),
                      kroStatusOk);
            ASSERT_EQ(contents(dst, length), block);

            // In place, the stream may be longer than the block or shorter.
            Guarded<uint8_t> both(std::max<size_t>(stream.size(), 2000));
            fill(both, stream);
            ASSERT_EQ(krosDecodeGIT_8u(both.data(), stream.size(), both.data(), &length, strategy, decoder.get()),
                      kroStatusOk);
            ASSERT_EQ(contents(both, length), block);
        });
    });
    // Of the 256 sections 255 are empty and take 4 + 1 bytes. The last holds the value 0 in 11
    // bits, which fill 2 bytes: 255 * 5 + 6 = 1281.
    EXPECT_EQ(encodeGit({}, 3, encoder.get(), 20000).size(), 1281);
    const Bytes empty = encodeGit({}, 1, encoder.get(), 20000);
    EXPECT_EQ(empty, encodeGitPlainly({}, 1));
    uint8_t byte;
    int32_t length = -1;
    EXPECT_EQ(krosDecodeGIT_8u(empty.data(), empty.size(), &byte, &length, 1, decoder.get()), kroStatusOk);
    EXPECT_EQ(length, 0);
}

TEST(IntervalTransform, LongIntervals) {
    const int size = 540000;
    const GitState encoder = makeGitEncoder(size, size), decoder = makeGitDecoder(size, size);
    const auto makeIntervals = [](int length) {
        // 20 times 'a', then a long stretch of 'A', then one more 'a'. 'A' is the smaller value
        // and stands at a higher position, so the last 'a' has an interval of the whole stretch.
        Bytes block(20 + length + 1, 'a');
        std::fill_n(&block[20], length, 'A');
        return block;
    };
    const Bytes block = makeIntervals(526515), stream = encodeGit(block, 3, encoder.get(), size);
    Bytes decoded(size);
    int32_t length = 0;
    ASSERT_EQ(krosDecodeGIT_8u(stream.data(), stream.size(), decoded.data(), &length, 3, decoder.get()), kroStatusOk);
    decoded.resize(length);
    EXPECT_EQ(decoded, block);
    // 20 values of 0, the first in 11 bits, the others in 2, then one of 49 bits
    const Bytes code = bytesFromHex("0000000D0000000000007FFB800000003F");
    // Sections go from value 255 down, so 'a', which is 97, has number 158. None of the values
    // before it occur, and their empty sections take 5 bytes each.
    const size_t start = 158 * 5;
    EXPECT_TRUE(std::equal(code.begin(), code.end(), &stream[start]));

    // The block still fits the encoder's 540000 bytes, so it is the length of the interval that is
    // refused.
    const Bytes tooLong = makeIntervals(526700);
    EXPECT_EQ(krosEncodeGIT_8u(tooLong.data(), tooLong.size(), decoded.data(), &length, 3, encoder.get()),
              kroStatusBadSize);
}

TEST(IntervalTransform, DamagedStreams) {
    const GitState encoder = makeGitEncoder(4096, 20000), decoder = makeGitDecoder(4096, 3000);
    const auto decode = [&](const Bytes &stream, int strategy) {
        Guarded<uint8_t> src(stream.size()), dst(3000);
        fill(src, stream);
        int32_t length = -1;
        const KroStatus status = krosDecodeGIT_8u(src.data(), src.size(), dst.data(), &length, strategy, decoder.get());
        // A refusal must leave `length` as it was, and a damaged stream that gets through must
        // still stay within the buffer.
        EXPECT_TRUE(status ? length == -1 : length >= 0 && length <= 3000);
        return status;
    };
    const Bytes block = makeBlock(kNoise, 3000), stream = encodeGit(block, 1, encoder.get(), 20000);
    EXPECT_LT(decode(stream, 3), 0);
    EXPECT_LT(decode(encodeGit(block, 3, encoder.get(), 20000), 1), 0);
    // Each cut up to 1100 bytes is tried, then every 17th, to save time. None may pass for a
    // shorter valid stream.
    for (size_t length = 0; length < stream.size(); length += length < 1100 ? 1 : 17)
        ASSERT_EQ(decode(Bytes(stream.begin(), stream.begin() + length), 1), kroStatusError);

    int refused = 0;
    for (int run = 0; run < 2000; run++) {
        Bytes damaged = stream;
        for (int i = randomBetween(1, 3); i > 0; i--)
            damaged[randomBetween<int>(0, stream.size() - 1)] = randomBetween(0, 255);
        refused += decode(damaged, 1) < 0;
    }
    // Some damage changes nothing or gives another valid stream, so not all 2000 runs can be
    // expected to fail.
    EXPECT_GT(refused, 1600);

    // Growing values whose sum no power of two times their number reaches within 32 bits
    Bytes growing = bytesFromHex(
        "00000030feffffbffffdfffffdffffff7fffff800000fc000003f8000003fa000001fdc000003fbc000003be000001fde000001f");
    // The first section is followed by 254 empty ones and a last one with the value 0, so the
    // stream is complete and the growing values are its one fault.
    for (int i = 1; i < 255; i++) growing.insert(growing.end(), {0, 0, 0, 1, 0xFF});
    growing.insert(growing.end(), {0, 0, 0, 2, 0, 0x1F});
    EXPECT_EQ(decode(growing, 3), kroStatusError);
}

TEST(IntervalTransform, Sizes) {
    const struct {
        int maxSrcLen, maxDstLen;
        KroStatus status;
        int size;
    } cases[] = {
        {100, 1, kroStatusDestinationFull, 1090680},
        {4095, 1000000, kroStatusDestinationFull, 1090680},
        {4096, 1, kroStatusOk, 1082488},
        {10000, 20000, kroStatusOk, 2613912},
        {8388608, 1, kroStatusBadSize, -1},
        {8388000, INT32_MAX, kroStatusBadSize, -1},
        {0, 1, kroStatusBadSize, -1},
        {1, 0, kroStatusBadSize, -1},
    };
    // A refused size leaves -1 in place, while kroStatusDestinationFull still comes with a usable
    // size, as the encoder below shows.
    for (const auto &c : cases) {
        int32_t size = -1;
        EXPECT_EQ(krosEncodeGITGetSize_8u(c.maxSrcLen, c.maxDstLen, &size), c.status);
        EXPECT_EQ(size, c.size);
    }
    int32_t size = -1;
    EXPECT_EQ(krosDecodeGITGetSize_8u(8388608, &size), kroStatusBadSize);
    for (const int maxLen : {1, 7}) {
        EXPECT_EQ(krosDecodeGITGetSize_8u(maxLen, &size), kroStatusOk);
        EXPECT_EQ(size, 28824);
    }

    // States in the caller's memory, and what doesn't fit
    Guarded<uint8_t> memory(1090680, 1);
    auto *const state = reinterpret_cast<GITState *>(memory.data());
    // Despite this status the state works: it takes a block of 4096 bytes next, though it was set
    // up for 1.
    ASSERT_EQ(krosEncodeGITInit_8u(1, 1, state), kroStatusDestinationFull);
    Bytes block = makeBlock(kSkewed, 4096), stream = encodeGit(block, 2, state, 8192), decoded(4096);
    // The decoder is set up in the memory of the encoder, whose state is gone from here on; the
    // loop below sets up an encoder again.
    ASSERT_EQ(krosDecodeGITInit_8u(4096, state), kroStatusOk);
    ASSERT_EQ(krosDecodeGIT_8u(stream.data(), stream.size(), decoded.data(), &size, 2, state), kroStatusOk);
    EXPECT_EQ(decoded, block);
    // The stream holds 4096 bytes, one more than this decoder accepts.
    ASSERT_EQ(krosDecodeGITInit_8u(4095, state), kroStatusOk);
    EXPECT_EQ(krosDecodeGIT_8u(stream.data(), stream.size(), decoded.data(), &size, 2, state), kroStatusBadSize);
    const int needed = stream.size();
    // 1280 is one byte less than even an empty block takes, and needed - 1 fails near the end of
    // the stream. With the exact size the call must succeed.
    for (int room : {1280, needed - 1, needed}) {
        ASSERT_EQ(krosEncodeGITInit_8u(4096, room, state), kroStatusOk);
        EXPECT_EQ(krosEncodeGIT_8u(block.data(), 4096, stream.data(), &size, 2, state),
                  room == needed ? kroStatusOk : kroStatusBadSize);
    }
    EXPECT_EQ(krosEncodeGIT_8u(block.data(), 4097, stream.data(), &size, 2, state), kroStatusBadSize);
    // The last section has four bytes, which are missing.
    const Bytes zeros(20000);
    // Zeros are counted in the last section alone. With the one recorded beforehand there are
    // 20001, written as 8 ones, two zeros and 20 bits; these 30 bits are filled up to 4 bytes. The
    // temporary state lives until the end of the statement, long enough for the call.
    const int all = encodeGit(zeros, 2, makeGitEncoder(20000, 20000).get(), 20000).size();
    stream.resize(all);
    EXPECT_EQ(krosEncodeGIT_8u(zeros.data(), 20000, stream.data(), &size, 2, makeGitEncoder(20000, all - 4).get()),
              kroStatusBadSize);
}

}  // namespace

// bzip2 files: ours are unpacked by libbz2, and those of libbz2 with our functions. Their Huffman codes are ours with
// all bits turned over.
#include <bzlib.h>

#include <algorithm>
#include <numeric>

#include "testing.h"

namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint64_t kBlockMark = 0x314159265359, kEndMark = 0x177245385090;
constexpr int kGroup = 50, kRunA = 0, kRunB = 1;  // symbols that share a code table; the digits of a run of zeros

// Bits, the highest of a byte first.
struct Bits {
    Bytes bytes;
    // Bit position shared by put and take: the number of bits written so far, or the place of the
    // next read. One object therefore serves either writing or reading.
    size_t count = 0;

    void put(uint64_t v, int n) {
        while (n--) {
            if (count % 8 == 0) bytes.push_back(0);
            bytes.back() |= (v >> n & 1) << (7 - count++ % 8);
        }
    }
    uint64_t take(int n) {
        uint64_t v = 0;
        for (; n--; count++) v = 2 * v + (bytes.at(count / 8) >> (7 - count % 8) & 1);
        return v;
    }
};

// CRC-32 taken from the highest bit down. It covers the block as it was before its runs are
// shortened.
uint32_t checksum(const Bytes &block) {
    uint32_t crc = ~0u;
    for (uint8_t v : block) {
        crc ^= v << 24;
        for (int i = 0; i < 8; i++) crc = crc << 1 ^ (crc >> 31 ? 0x04C11DB7 : 0);
    }
    return ~crc;
}

Bytes compress(const Bytes &block) {
    Bytes runs;
    for (size_t i = 0, n; i < block.size(); i += n) {
        // A run is cut at 259 bytes, since four copies are followed by a count of at most 255.
        // Seven equal bytes become four copies and a 3; three stay as they are, without a count.
        for (n = 1; n < 259 && i + n < block.size() && block[i + n] == block[i]; n++) {
        }
        runs.insert(runs.end(), std::min<size_t>(n, 4), block[i]);
        if (n >= 4) runs.push_back(n - 4);
    }
    const int size = runs.size();
    int32_t workSize, index;
    krosBWTGetSize_SmallBlock_8u(size, &workSize);
    Bytes work(workSize), sorted(size);
    EXPECT_EQ(krosBWTFwd_SmallBlock_8u(runs.data(), sorted.data(), size, &index, work.data()), kroStatusOk);

    // Move to front, with runs of zeros as numbers
    Bytes used(sorted), symbols;
    std::sort(used.begin(), used.end());
    used.erase(std::unique(used.begin(), used.end()), used.end());
    Bytes list = used;
    int zeros = 0;
    const auto endZeros = [&] {
        // Digits worth 1 (kRunA) and 2 (kRunB) in base 2, lowest first. For 5 zeros: kRunA leaves
        // 2, then kRunB leaves 0, and 1 * 1 + 2 * 2 = 5. The loop also resets the count.
        for (; zeros; zeros = (zeros - 1) / 2) symbols.push_back(zeros % 2 ? kRunA : kRunB);
    };
    for (uint8_t v : sorted) {
        const auto place = std::find(list.begin(), list.end(), v);
        if (place == list.begin()) {
            zeros++;
            continue;
        }
        endZeros();
        // Places move up by one because symbols 0 and 1 are the run digits; place 1 becomes symbol
        // 2.
        symbols.push_back(place - list.begin() + 1);
        std::rotate(list.begin(), place, place + 1);
    }
    endZeros();
    // Two run digits, a symbol for each place but the first, and the end symbol, which is the
    // highest.
    const int alphabet = used.size() + 2;
    symbols.push_back(alphabet - 1);

    int32_t freqs[256] = {}, lengths[256], length, restLength;
    // Counts start at 1 so that symbols that don't occur also get a code: the file stores a length
    // for each symbol of the alphabet.
    std::fill_n(freqs, alphabet, 1);
    for (uint8_t s : symbols) freqs[s]++;
    HuffState *state = nullptr;
    EXPECT_EQ(krosEncodeHuffInitAlloc_8u(freqs, &state), kroStatusOk);
    krosHuffGetLenCodeTable_8u(lengths, state);
    Bytes codes(4 * symbols.size() + 4);
    krosEncodeHuff_8u(symbols.data(), symbols.size(), codes.data(), &length, state);
    krosEncodeHuffFinal_8u(&codes[length], &restLength, state);
    krosHuffFree_8u(state);

    Bits file;
    for (uint8_t v : {'B', 'Z', 'h', '1'}) file.put(v, 8);
    file.put(kBlockMark, 48);
    file.put(checksum(block), 32);
    // The format has a "randomised" bit and a 24-bit index here. As the index is small, the top
    // bit comes out as 0.
    file.put(index, 25);
    const auto isUsed = [&](int v) { return std::binary_search(used.begin(), used.end(), v); };
    const auto isRangeUsed = [&](int i) {
        return std::any_of(&used[0], &used[0] + used.size(), [=](int v) { return v / 16 == i; });
    };
    for (int i = 0; i < 16; i++) file.put(isRangeUsed(i), 1);
    for (int v = 0; v < 256; v++)
        if (isRangeUsed(v / 16)) file.put(isUsed(v), 1);
    // Rounded up, so 51 symbols make two groups.
    const int groups = (symbols.size() + kGroup - 1) / kGroup;
    // The format asks for at least two tables, so the same one is written twice. Each selector is
    // a single 0 bit, which picks the first.
    file.put(2, 3);
    file.put(groups, 15);
    for (int i = 0; i < groups; i++) file.put(0, 1);
    for (int table = 0; table < 2; table++) {
        file.put(lengths[0], 5);
        for (int i = 0, last = lengths[0]; i < alphabet; i++) {
            // Lengths are stored as steps from the one before: bits 10 add one, 11 take one away,
            // and 0 ends the symbol. From 4 to 6 is 10 10 0.
            for (; last != lengths[i]; last += last < lengths[i] ? 1 : -1) file.put(last < lengths[i] ? 2 : 3, 2);
            file.put(0, 1);
        }
    }
    int codeBits = 0;
    for (uint8_t s : symbols) codeBits += lengths[s];
    // Only codeBits bits are copied, which leaves out the padding in the last byte of the codes.
    for (int i = 0; i < codeBits; i++) file.put(~codes[i / 8] >> (7 - i % 8) & 1, 1);
    file.put(kEndMark, 48);
    // With a single block, the checksum of the whole file equals that of the block.
    file.put(checksum(block), 32);
    return file.bytes;
}

Bytes decompress(const Bytes &packed) {
    Bits file{packed};
    file.take(32);
    EXPECT_EQ(file.take(48), kBlockMark);
    const uint32_t crc = file.take(32);
    const int index = file.take(25), ranges = file.take(16);
    Bytes list;
    for (int i = 0; i < 16; i++)
        if (ranges >> (15 - i) & 1)
            for (int v = 16 * i; v < 16 * i + 16; v++)
                if (file.take(1)) list.push_back(v);
    const int alphabet = list.size() + 2, tables = file.take(3);
    std::vector<int> selectors(file.take(15)), recent(tables);
    std::iota(recent.begin(), recent.end(), 0);
    for (int &selector : selectors) {
        int place = 0;
        while (file.take(1)) place++;
        // The number of 1 bits is a place in the list of recently used tables. With {0, 1, 2} and
        // place 2, the list becomes {2, 0, 1} and table 2 is selected.
        std::rotate(recent.begin(), recent.begin() + place, recent.begin() + place + 1);
        selector = recent[0];
    }
    // Symbols past the alphabet keep length 0, meaning no code.
    std::vector<std::vector<int32_t>> lengths(tables, std::vector<int32_t>(256));
    std::vector<Bytes> states(tables, Bytes(2596));
    const auto state = [&](int table) { return reinterpret_cast<HuffState *>(states[table].data()); };
    for (int table = 0; table < tables; table++) {
        int length = file.take(5);
        for (int i = 0; i < alphabet; i++) {
            while (file.take(1)) length += file.take(1) ? -1 : 1;
            lengths[table][i] = length;
        }
        EXPECT_EQ(krosDecodeHuffInit_8u(lengths[table].data(), state(table)), kroStatusOk);
    }
    // Must wait until the header and the tables are read, since take would return turned bits from
    // here on.
    for (uint8_t &v : file.bytes) v = ~v;
    Bytes sorted;
    int zeros = 0, digit = 1;
    for (int i = 0;; i++) {
        const int table = selectors.at(i / kGroup);
        uint8_t symbol;
        EXPECT_EQ(krosDecodeHuffOne_8u(&file.bytes[file.count / 8], file.count % 8, &symbol, state(table)),
                  kroStatusOk);
        // The decoder gets the bit position by value, so the length of the symbol's code moves it
        // on.
        file.count += lengths[table][symbol];
        if (symbol <= kRunB) {
            // Reverses endZeros: kRunA adds digit and kRunB twice that, so kRunA, kRunB gives 1 +
            // 4 = 5.
            zeros += digit << symbol;
            digit *= 2;
            continue;
        }
        // Comes before the check for the end symbol, so that a run at the very end of the block is
        // kept.
        sorted.insert(sorted.end(), zeros, list[0]);
        zeros = 0;
        digit = 1;
        if (symbol == alphabet - 1) break;
        std::rotate(list.begin(), list.begin() + symbol - 1, list.begin() + symbol);
        sorted.push_back(list[0]);
    }
    // Five bytes of runs give at most 259 bytes, under 52 for each, so 64 times the size is
    // enough.
    int32_t size, left = sorted.size(), length = 64 * left + 1;
    krosBWTGetSize_SmallBlock_8u(left, &size);
    Bytes work(size), runs(left), block(length);
    EXPECT_EQ(krosBWTInv_SmallBlock_8u(sorted.data(), runs.data(), left, index, work.data()), kroStatusOk);
    const uint8_t *p = runs.data();
    EXPECT_EQ(krosDecodeRLE_BZ2_8u(&p, &left, block.data(), &length), kroStatusOk);
    block.resize(length);
    EXPECT_EQ(checksum(block), crc);
    return block;
}

TEST(GenericCodersPeer, Bzip2) {
    for (int run = 0; run < 60; run++) {
        SCOPED_TRACE(run);
        // Up to 254 values, so that all of bzip2's symbols are bytes
        Bytes block(randomBetween(1, run % 3 ? 26000 : 300));
        const int most = randomBetween(0, 253), repeats = run % 4 * randomBetween(0, 30);
        // The larger repeats is, the longer the runs; at 0 no byte is copied on purpose. The first
        // byte has none before it to copy.
        for (size_t i = 0; i < block.size(); i++)
            block[i] = i && randomBetween(0, repeats) ? block[i - 1] : randomBetween(0, randomBetween(0, most));

        // The spare byte lets output that is one too long show up in the comparison.
        Bytes packed = compress(block), unpacked(block.size() + 1);
        unsigned length = unpacked.size();
        ASSERT_EQ(BZ2_bzBuffToBuffDecompress(reinterpret_cast<char *>(unpacked.data()), &length,
                                             reinterpret_cast<char *>(packed.data()), packed.size(), 0, 0),
                  BZ_OK);
        unpacked.resize(length);
        ASSERT_EQ(unpacked, block);

        packed.resize(2 * block.size() + 1000);
        length = packed.size();
        // Level 1 has blocks of 100,000 bytes, so the data stays in one block, the only one
        // decompress reads.
        ASSERT_EQ(BZ2_bzBuffToBuffCompress(reinterpret_cast<char *>(packed.data()), &length,
                                           reinterpret_cast<char *>(block.data()), block.size(), 1, 0, 0),
                  BZ_OK);
        packed.resize(length);
        ASSERT_EQ(decompress(packed), block);
    }
}

}  // namespace

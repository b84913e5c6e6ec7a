/*
 * Checks the Huffman coding of JPEG blocks against a slow model that writes codes as text of zeros
 * and ones. Bits turns blocks into the expected bytes, the encoders have to produce the same
 * bytes, and the decoders have to turn them back into the same blocks. The two small tables serve
 * cases that can be traced by hand, the full one serves random blocks. Position, last DC value and
 * state go from call to call, so blocks are passed in order, and a buffering encoder needs a
 * closing call without a block to write the bits it still holds. Apart from the two tests of table
 * building, each test repeats its work under forEachVariant.
 */
#include <array>
#include <string>

#include "jpeg_file.h"
#include "testing.h"

namespace {

using Bytes = std::vector<uint8_t>;
using Block = std::array<int16_t, 64>;

// Place in the scan to index in the block, which is stored row by row: place 2 is index 8, the
// start of the second row. Cases below name places, so they go through this table before they
// touch a block.
constexpr int kZigzag[64] = {0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,  12, 19, 26, 33, 40, 48,
                             41, 34, 27, 20, 13, 6,  7,  14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23,
                             30, 37, 44, 51, 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

// bits[i] is the number of codes with i + 1 bits, and vals has the symbols in the order of their
// codes. Short lists are fine, since the table starts zeroed and the lengths that are left out
// have no codes. build() comes last because it needs both lists.
HuffmanTable makeTable(const Bytes &bits, const Bytes &vals) {
    HuffmanTable table{};
    std::copy(bits.begin(), bits.end(), table.bits);
    std::copy(vals.begin(), vals.end(), table.vals);
    table.build();
    return table;
}

// The start of the standard's tables for luminance. DC: 0 is 00, 1 is 010, 2 is 011. AC: 0x01 is 00, 0x02 is 01, 0x03
// is 100, the end of the block 1010, 0x04 is 1011, 0x11 is 1100; sixteen zeros are 11010, nine zeros and a one 11011.
const HuffmanTable &smallDc() {
    // One code of 2 bits and five of 3 bits: sizes 3, 4 and 5 get 100, 101 and 110. A difference
    // of 6 or more bits has no code here, and neither has 111.
    static const HuffmanTable table = makeTable({0, 1, 5}, {0, 1, 2, 3, 4, 5});
    return table;
}
const HuffmanTable &smallAc() {
    // The last code is 11011, so bits that start with 111 match nothing. The cases with damaged or
    // missing codes build on that.
    static const HuffmanTable table = makeTable({0, 2, 1, 3, 2}, {1, 2, 3, 0, 4, 0x11, 0xF0, 0x91});
    return table;
}

// All symbols, with codes of 1 to 16 bits.
const HuffmanTable &fullTable() {
    static const HuffmanTable table = [] {
        uint32_t counts[256];
        // The 1 + keeps each count above zero, even where the shift has moved everything out (i %
        // 30 above 24), so all 256 symbols get a code. The halving counts make the lengths differ
        // widely.
        for (int i = 0; i < 256; i++) counts[i] = 1 + (1 << 24 >> i % 30);
        HuffmanTable t{};
        kroiEncodeHuffmanRawTableInit_JPEG_8u(counts, t.bits, t.vals);
        t.build();
        return t;
    }();
    return table;
}

// Codes by the book, as text.
struct Bits : std::string {
    // Highest bit first. Bits of value above length are dropped, which putValue relies on for
    // negative numbers, and length 0 appends nothing.
    void put(unsigned value, int length) {
        while (length--) push_back('0' + (value >> length & 1));
    }
    // Counts through the codes in order: one up within a length, doubled when the length grows. In
    // smallAc 00 and 01 are followed by 2, which doubles to 100 for the symbol 3; then 101 doubles
    // to 1010 for the symbol 0.
    void put(const HuffmanTable &table, int symbol) {
        unsigned code = 0;
        for (int length = 1, k = 0; length <= 16; length++, code <<= 1)
            for (int i = 0; i < table.bits[length - 1]; i++, code++)
                if (table.vals[k++] == symbol) return put(code, length);
        // Reached when the table lacks the symbol. The test fails, and nothing is appended.
        ADD_FAILURE() << "no code for " << symbol;
    }
    // Number of bits of the absolute value, which is the size that goes into the symbol: 0 for 0,
    // 3 for 5 and -5, 11 for -1024.
    static int size(int v) {
        int n = 0;
        while (std::abs(v) >> n) n++;
        return n;
    }
    // Negative values are written as the low bits of v - 1, so that they start with 0 and positive
    // ones with 1: 5 is 101, and -5 becomes -6, whose low three bits are 010.
    void putValue(int v) { put(v < 0 ? v - 1 : v, size(v)); }

    // lastDc is the DC value of the block before. The caller has to move it on, since this method
    // doesn't change it.
    void putBlock(const Block &block, int lastDc, const HuffmanTable &dc, const HuffmanTable &ac) {
        put(dc, size(block[0] - lastDc));
        putValue(block[0] - lastDc);
        // Counts the zeros in front of place k. After a value it is set to -1 because the loop
        // adds one before the next place is looked at.
        int zeros = 0;
        for (int k = 1; k < 64; k++, zeros++) {
            const int v = block[kZigzag[k]];
            if (!v) continue;
            // Written only once a value turns up behind the zeros, so zeros at the end of a block
            // cost no symbols of sixteen. A value at place 49 behind 48 zeros takes three of them
            // and then a symbol with run 0.
            for (; zeros > 15; zeros -= 16) put(ac, 0xF0);
            put(ac, zeros << 4 | size(v));
            putValue(v);
            zeros = -1;
        }
        // A value at place 63 leaves zeros at 0, and then the block has no end symbol: the decoder
        // knows that it is complete.
        if (zeros) put(ac, 0);
    }

    // Fills the last byte with padding and puts a zero byte behind each 0xFF, also behind one that
    // comes about by the padding or is the last. With '0' as padding the size tells how many bytes
    // are needed for the bits so far.
    Bytes bytes(char padding = '1') const {
        Bytes all;
        for (size_t i = 0; i < length(); i += 8) {
            // Seven padding characters are enough for the shortest rest of one bit; the second
            // substr cuts off what is too much.
            all.push_back(std::stoi((substr(i, 8) + std::string(7, padding)).substr(0, 8), nullptr, 2));
            if (all.back() == 0xFF) all.push_back(0);
        }
        return all;
    }
};

// Blocks as photos have them, and some that are dense or have large values.
Block randomBlock() {
    Block block{};
    // Usually at most 12 picks, else up to 63. Picks may hit the same place twice or draw a zero,
    // so count is an upper limit. A size of 14 allows values up to 16383.
    const int count = randomBetween(0, 3) ? randomBetween(0, 12) : randomBetween(0, 63), size = randomBetween(1, 14);
    for (int i = 0; i < count; i++) {
        const int limit = randomBetween(0, 9) ? 3 : (1 << size) - 1;
        block[kZigzag[randomBetween(1, count < 13 ? 40 : 63)]] = randomBetween(-limit, limit);
    }
    // Two DC values differ by at most 2047, so a difference has at most 11 bits.
    block[0] = randomBetween(-1024, 1023);
    return block;
}

// 262 words are the 1048 bytes that TablesFromLists expects as the size of this state. All zeros
// is a fresh state here: most tests pass it without calling the init function.
struct EncodeState {
    int32_t words[262] = {};
    operator EncodeHuffmanState *() { return reinterpret_cast<EncodeHuffmanState *>(words); }
};
// 24 bytes, as TablesFromLists expects. The tests below set or read single words: word 0 has the
// held bits, word 2 their number, and word 3 the run of blocks whose bands have ended.
struct DecodeState {
    int32_t words[6] = {};
    operator DecodeHuffmanState *() { return reinterpret_cast<DecodeHuffmanState *>(words); }
};

}  // namespace

TEST(JpegEntropy, TablesFromLists) {
    struct Case {
        Bytes bits, vals;
        KroStatus decode, encode;
    };
    const Bytes all(256, 7);
    // Three codes of one bit can't exist, and neither can 257 codes of which 255 have 8 bits and
    // two have 9, since there are only 256 symbols. Two codes of one bit use up all codes,
    // including the one of ones only: the decoder takes such a table, the encoder doesn't. An
    // empty list is fine for both.
    const Case cases[] = {
        {{}, {}, kroStatusOk, kroStatusOk},
        {{1, 1}, {7, 3}, kroStatusOk, kroStatusOk},
        {{2}, {5, 9}, kroStatusOk, kroStatusBadHuffmanTable},  // a code of ones only
        {{3}, {5, 9, 1}, kroStatusBadHuffmanTable, kroStatusBadHuffmanTable},
        {{0, 0, 0, 0, 0, 0, 0, 255, 1}, all, kroStatusOk, kroStatusOk},
        {{0, 0, 0, 0, 0, 0, 0, 255, 2}, all, kroStatusBadHuffmanTable, kroStatusBadHuffmanTable},
        {{2, 0, 0, 0, 0, 0, 0, 0, 1}, {5, 9, 1}, kroStatusOk, kroStatusBadHuffmanTable},
    };
    for (const Case &c : cases) {
        Bytes bits = c.bits;
        bits.resize(16);
        DecodeHuffmanSpec *decoder = nullptr;
        EncodeHuffmanSpec *encoder = nullptr;
        EXPECT_EQ(kroiDecodeHuffmanSpecInitAlloc_JPEG_8u(bits.data(), all.data(), &decoder), c.decode);
        EXPECT_EQ(kroiEncodeHuffmanSpecInitAlloc_JPEG_8u(bits.data(), all.data(), &encoder), c.encode);
        // Freeing a null decoder gives kroStatusNullPointer, as the check after the loop shows. So
        // kroStatusOk here means that even refused lists leave an allocated table, which the
        // caller has to free.
        EXPECT_EQ(kroiDecodeHuffmanSpecFree_JPEG_8u(decoder), kroStatusOk);
        EXPECT_EQ(kroiEncodeHuffmanSpecFree_JPEG_8u(encoder), kroStatusOk);
    }
    EXPECT_EQ(kroiDecodeHuffmanSpecFree_JPEG_8u(nullptr), kroStatusNullPointer);

    int32_t sizes[4];
    kroiDecodeHuffmanSpecGetBufSize_JPEG_8u(&sizes[0]);
    kroiEncodeHuffmanSpecGetBufSize_JPEG_8u(&sizes[1]);
    kroiDecodeHuffmanStateGetBufSize_JPEG_8u(&sizes[2]);
    kroiEncodeHuffmanStateGetBufSize_JPEG_8u(&sizes[3]);
    // The last two sizes are those of DecodeState and EncodeState. If a state grows, the arrays in
    // those structs have to grow with it, and so do the places that say 1048.
    EXPECT_EQ(std::vector<int>(sizes, sizes + 4), (std::vector<int>{1644, 1024, 24, 1048}));
}

TEST(JpegEntropy, TablesFromCounts) {
    struct Case {
        std::vector<uint32_t> counts;
        Bytes bits, vals;
    };
    // The counts 1, 2, 4 up to 65536 give a tree so lopsided that its longest code would have 17
    // bits, one more than a JPEG table can list. The symbols come out by falling count, so 16 is
    // first and 0 last.
    std::vector<uint32_t> powers, equal(256, 1);
    Bytes reversed, rising;
    for (int i = 0; i < 17; i++) powers.push_back(1 << i), reversed.push_back(16 - i);
    for (int i = 0; i < 255; i++) rising.push_back(i);
    // The frequent symbol 255 comes first with one bit. The other 255 have equal counts, so they
    // follow by number, all with 9 bits.
    rising.insert(rising.begin(), 255);
    equal[255] = 1000;
    // One code, that of ones only, is left free, so two symbols get 1 and 2 bits instead of 1
    // each. Equal counts put the lower symbol first. For powers, the codes of 1 to 14 bits leave
    // room for four of 16 bits, and three are used. The last two cases have sums that don't fit a
    // signed and an unsigned 32-bit number.
    const Case cases[] = {
        {{}, {}, {}},
        {{0, 0, 9}, {1}, {2}},
        {{0, 0, 0, 1, 0, 0, 0, 1}, {1, 1}, {3, 7}},
        {{0, 0, 0, 1, 0, 0, 0, 2}, {1, 1}, {7, 3}},
        {{10, 10, 10, 10}, {0, 3, 1}, {0, 1, 2, 3}},
        {powers, {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0, 3}, reversed},
        {equal, {1, 0, 0, 0, 0, 0, 0, 0, 255}, rising},
        {{600000000, 600000000, 600000000}, {0, 3}, {0, 1, 2}},
        {{0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF}, {0, 3, 1}, {0, 1, 2, 3}},
    };
    for (const Case &c : cases) {
        std::vector<uint32_t> counts = c.counts;
        counts.resize(256);
        // 0xEE marks what the function hasn't written. All 16 lengths have to be overwritten, with
        // zeros where there are no codes, but the byte behind the last symbol has to stay as it
        // was.
        Bytes bits(16, 0xEE), vals(256, 0xEE), expected = c.bits;
        expected.resize(16);
        ASSERT_EQ(kroiEncodeHuffmanRawTableInit_JPEG_8u(counts.data(), bits.data(), vals.data()), kroStatusOk);
        EXPECT_EQ(bits, expected);
        EXPECT_TRUE(std::equal(c.vals.begin(), c.vals.end(), vals.begin()));
        // With 256 symbols there is no byte behind the last one to look at, hence the first
        // condition.
        EXPECT_TRUE(c.vals.size() == 256 || vals[c.vals.size()] == 0xEE);
    }
    // With Fibonacci numbers as counts, each merge takes the tree built so far and the next
    // symbol, so each further symbol makes the longest code one bit longer. 33 symbols are one too
    // many.
    uint32_t fibonacci[256] = {1, 2};
    for (int i = 2; i < 33; i++) fibonacci[i] = fibonacci[i - 1] + fibonacci[i - 2];
    // One buffer for both lists: 16 lengths, then 256 symbols.
    Bytes lists(272, 99);
    EXPECT_EQ(kroiEncodeHuffmanRawTableInit_JPEG_8u(fibonacci, &lists[0], &lists[16]), kroStatusBadHuffmanTable);
    fibonacci[32] = 0;  // now the longest code has the 32 bits that are allowed before it is shortened
    EXPECT_EQ(kroiEncodeHuffmanRawTableInit_JPEG_8u(fibonacci, &lists[0], &lists[16]), kroStatusOk);
    // Symbol 0 is the rarest of the 32 that are left, so it comes last in the list.
    EXPECT_EQ(lists[16 + 31], 0);
}

// Every way of writing gives the bytes of the book, and every way of reading gives the blocks back.
TEST(JpegEntropy, BaselineBlocks) {
    HuffmanTable table = fullTable();
    forEachVariant([&](int) {
        for (int round = 0; round < 30; round++) {
            std::vector<Block> blocks(randomBetween(1, 40));
            Bits bits;
            int16_t lastDc = 0;
            for (Block &block : blocks) {
                block = randomBlock();
                // All blocks go into one string without padding between them, so most blocks start
                // in the middle of a byte, and the encoders have to carry the rest from call to
                // call.
                bits.putBlock(block, lastDc, table, table);
                lastDc = block[0];
            }
            const Bytes expected = bits.bytes();
            const int32_t length = expected.size();

            // A destination of exactly the size, and one with plenty of room.
            for (const int32_t room : {length, length + 5000}) {
                Guarded<uint8_t> dst(room);
                Guarded<int16_t> coeffs(64, round % 2);
                EncodeState state;
                int32_t position = 0;
                lastDc = 0;
                for (const Block &block : blocks) {
                    std::memcpy(coeffs.data(), block.data(), 128);
                    ASSERT_EQ(kroiEncodeHuffman8x8_JPEG_16s1u_C1(coeffs.data(), dst.data(), room, &position, &lastDc,
                                                                 table.encoder(), table.encoder(), state, 0),
                              kroStatusOk);
                }
                // Without a block and with 1 at the end, the call writes the held bits, padded
                // with ones. Only now does position cover all bytes. Coefficients, DC value and
                // tables aren't needed for this.
                ASSERT_EQ(kroiEncodeHuffman8x8_JPEG_16s1u_C1(nullptr, dst.data(), room, &position, nullptr, nullptr,
                                                             nullptr, state, 1),
                          kroStatusOk);
                ASSERT_EQ(Bytes(dst.data(), dst.data() + position), expected);
            }

            // Bit by bit: no byte is touched before it holds bits.
            Bytes direct;
            // This encoder has no state: the bit position and the last, partly filled byte in dst
            // are all that links one block to the next.
            int32_t bitPosition = 0;
            lastDc = 0;
            Bits prefix;
            for (const Block &block : blocks) {
                prefix.putBlock(block, lastDc, table, table);
                // Exactly the bytes that hold bits after this block, with a fresh buffer for each
                // one. What earlier calls wrote has to be copied in, as the encoder adds to the
                // last byte.
                Guarded<uint8_t> dst(prefix.bytes('0').size());
                std::copy(direct.begin(), direct.end(), dst.data());
                ASSERT_EQ(kroiEncodeHuffman8x8_Direct_JPEG_16s1u_C1(block.data(), dst.data(), &bitPosition, &lastDc,
                                                                    table.encoder(), table.encoder()),
                          kroStatusOk);
                direct.assign(dst.data(), dst.data() + (bitPosition + 7) / 8);
            }
            // The direct encoder leaves the padding to its caller. With 3 bits used in the last
            // byte, 0xFF >> 3 sets the other five. If that makes 0xFF, the next line adds the zero
            // byte; a byte that was full already has its own.
            if (bitPosition % 8) direct.back() |= 0xFF >> bitPosition % 8;
            if (bitPosition % 8 && direct.back() == 0xFF) direct.push_back(0);
            ASSERT_EQ(direct, expected);

            // With and without a marker behind the data, which the reader without a length needs.
            for (const bool withMarker : {false, true}) {
                Guarded<uint8_t> src(length + 2 * withMarker, round % 16);
                std::copy(expected.begin(), expected.end(), src.data());
                if (withMarker) src.set(length, 0xFF), src.set(length + 1, 0xD3);
                DecodeState state;
                // The plain decoder keeps its unread bits in state. The direct one keeps them in
                // held and heldCount, which belong to the caller and must go unchanged from block
                // to block.
                int32_t position = 0, marker = 0, directPosition = 0, directMarker = 0, heldCount = 0;
                uint32_t held = 0;
                int16_t dc = 0, directDc = 0;
                for (const Block &block : blocks) {
                    Guarded<int16_t> coeffs(64, round % 2);
                    // Random values from before show whether the decoder really sets all 64
                    // places, zeros included.
                    coeffs.fillRandom(-9, 9);
                    ASSERT_EQ(kroiDecodeHuffman8x8_JPEG_1u16s_C1(src.data(), src.size(), &position, coeffs.data(), &dc,
                                                                 &marker, table.decoder(), table.decoder(), state),
                              kroStatusOk);
                    ASSERT_EQ(std::memcmp(coeffs.data(), block.data(), 128), 0);
                    if (!withMarker) continue;
                    coeffs.fillRandom(-9, 9);
                    ASSERT_EQ(kroiDecodeHuffman8x8_Direct_JPEG_1u16s_C1(src.data(), &directPosition, coeffs.data(),
                                                                        &directDc, &directMarker, &held, &heldCount,
                                                                        table.decoder(), table.decoder()),
                              kroStatusOk);
                    ASSERT_EQ(std::memcmp(coeffs.data(), block.data(), 128), 0);
                }
                // A decoder may or may not have come upon the marker while it fetched bits for the
                // last block. If it has, the position lies behind the marker's two bytes. The
                // direct decoder counts its position in bits, hence the 8 in the next check.
                ASSERT_EQ(position, length + 2 * (marker != 0));
                if (withMarker) ASSERT_EQ(directPosition, 8 * (length + 2 * (directMarker != 0)));
            }
        }
    });
}

TEST(JpegEntropy, BaselineCases) {
    HuffmanTable dc = smallDc(), ac = smallAc();
    forEachVariant([&](int) {
        // Runs one block through both encoders. The buffering one has to write what came before a
        // missing code, and it takes over the new DC value even then. The direct one has to leave
        // its position and DC value alone if it fails.
        const auto encode = [&](Block block, int16_t lastDc, Bytes expected, KroStatus expectedStatus = kroStatusOk) {
            uint8_t dst[600] = {};
            int32_t position = 0;
            int16_t before = lastDc;
            EncodeState state;
            EXPECT_EQ(kroiEncodeHuffman8x8_JPEG_16s1u_C1(block.data(), dst, 600, &position, &lastDc, dc.encoder(),
                                                         ac.encoder(), state, 0),
                      expectedStatus);
            EXPECT_EQ(lastDc, block[0]);
            kroiEncodeHuffman8x8_JPEG_16s1u_C1(nullptr, dst, 600, &position, nullptr, nullptr, nullptr, state, 1);
            EXPECT_EQ(Bytes(dst, dst + position), expected);

            uint8_t direct[600] = {};
            // Starts in the middle of a byte. The first three bits belong to earlier data and have
            // to stay zero.
            int32_t bitPosition = 3;
            EXPECT_EQ(kroiEncodeHuffman8x8_Direct_JPEG_16s1u_C1(block.data(), direct, &bitPosition, &before,
                                                                dc.encoder(), ac.encoder()),
                      expectedStatus);
            // The comparison with 0 holds because each failing case starts with a last DC value of
            // 0.
            if (expectedStatus) EXPECT_EQ(std::pair(bitPosition, int{before}), std::pair(3, 0));
            EXPECT_EQ(direct[0] >> 5, 0);
        };
        // 00 for no difference, 1010 for the end and two ones as padding give 0010 1011. In the
        // next case, 011 00 is the difference -3, 00 1 the value 1 and 1010 the end; with four
        // ones that is 0x61 0xAF.
        encode({}, 0, {0x2B});
        encode({-3, 1}, 0, {0x61, 0xAF});
        // Values without a code: what came before is written.
        encode({1, 31, 0, 0, 0, 0, 0, 0, 1}, 0, {0x5F}, kroStatusBadHuffmanTable);
        // -32768 has 16 bits, which don't fit the four bits for the size in a symbol. Behind 14
        // zeros, 14 << 4 plus 16 would be 0xF0, which has a code of its own, and behind 15 zeros
        // the sum would be 0x100. All three have to be refused, with just the 00 of the DC
        // difference written.
        for (const int k : {1, 15, 16}) {
            Block block{};
            block[kZigzag[k]] = -32768;
            encode(block, 0, {0x3F}, kroStatusBadHuffmanTable);
        }

        // Nothing is written behind a symbol without a code: neither a value nor the correction bits of other places.
        HuffmanTable few = makeTable({1, 1}, {0, 1});
        // Filled with ones so that the init function has to clear all words. After the failed call
        // they have to be zeros still: no bits are held and no correction bits wait.
        std::vector<int32_t> words(1048 / 4, -1);
        auto *state = reinterpret_cast<EncodeHuffmanState *>(words.data());
        const int16_t difference = 4000;
        // The 2 at place 1 is known from earlier scans and owes a correction bit. The 1 at index
        // 9, place 4, is new and comes behind two zeros, so it needs the symbol 0x21, which few
        // lacks. The size 12 of the difference 4000 is missing too.
        const Block refined = {0, 2, 0, 0, 0, 0, 0, 0, 0, 1};
        for (const bool refines : {false, true}) {
            uint8_t room[16];
            int32_t size = 0;
            ASSERT_EQ(kroiEncodeHuffmanStateInit_JPEG_8u(state), kroStatusOk);
            EXPECT_EQ(refines
                          ? kroiEncodeHuffman8x8_ACRefine_JPEG_16s1u_C1(refined.data(), room, 16, &size, 1, 63, 0,
                                                                        few.encoder(), state, 0)
                          : kroiEncodeHuffmanOne_JPEG_16s1u_C1(&difference, room, 16, &size, few.encoder(), state, 0),
                      kroStatusBadHuffmanTable);
            EXPECT_EQ(size, 0);
            EXPECT_EQ(words, std::vector<int32_t>(1048 / 4));
        }

        // dst + 8 is passed with this position, so a write in front of the destination would still
        // land in the array, where the check finds it.
        int32_t position = -8;
        uint8_t dst[16] = {};
        int16_t lastDc = 0;
        const Block block{};
        EXPECT_EQ(kroiEncodeHuffman8x8_Direct_JPEG_16s1u_C1(block.data(), dst + 8, &position, &lastDc, dc.encoder(),
                                                            ac.encoder()),
                  kroStatusBadArgument);
        EXPECT_EQ(Bytes(dst, dst + 16), Bytes(16));

        struct Case {
            const char *bits;
            KroStatus status;
            std::vector<std::pair<int, int>> coeffs;  // places in the scan and their values
        };
        // The last DC value is 32767 in all cases, so a block without a difference starts with it.
        // A run of nine zeros from place 59 leads to 68, and its value is expected at 63; one from
        // place 63 leads to 72 and is an error.
        const Case cases[] = {
            {"00 1010", 0, {{0, 32767}}},                 // no difference
            {"010 1 1010", 0, {{0, -32768}}},             // 32767 and 1 wrap
            {"00 1100 1 1010", 0, {{0, 32767}, {2, 1}}},  // a zero and a one
            {"00 11010 11010 11010 1011 0000 1010", 0, {{0, 32767}, {49, -15}}},
            {"00 11010 11010 11010 11010", 0, {{0, 32767}}},  // 64 zeros end the block
            {"00 11010 11010 11010 11011 1 100 011 1010", 0, {{0, 32767}, {58, 1}, {59, -4}}},
            {"00 11010 11010 11010 11011 1 11011 1", 0, {{0, 32767}, {58, 1}, {63, 1}}},  // lands behind 63
            {"00 11010 11010 11010 11011 1 00 1 00 1 00 1 00 1 11011 1", kroStatusError, {}},
            {"00 11111 11111 11111 11111", kroStatusBadHuffmanCode, {}},
        };
        for (const Case &c : cases) {
            SCOPED_TRACE(c.bits);
            Bits bits;
            for (const char *p = c.bits; *p; p++)
                if (*p != ' ') bits.push_back(*p);
            Bytes src = bits.bytes();
            // The direct decoder gets no length, so it needs a marker to stop at.
            src.insert(src.end(), {0xFF, 0xD9});
            Block expected{};
            for (const auto &[k, value] : c.coeffs) expected[kZigzag[k]] = value;
            for (const bool direct : {false, true}) {
                int32_t position = 0, marker = 0, count = 0;
                uint32_t held = 0;
                int16_t lastDc = 32767;
                DecodeState state;
                Guarded<int16_t> coeffs(64);
                const KroStatus status =
                    direct
                        ? kroiDecodeHuffman8x8_Direct_JPEG_1u16s_C1(src.data(), &position, coeffs.data(), &lastDc,
                                                                    &marker, &held, &count, dc.decoder(), ac.decoder())
                        : kroiDecodeHuffman8x8_JPEG_1u16s_C1(src.data(), src.size(), &position, coeffs.data(), &lastDc,
                                                             &marker, dc.decoder(), ac.decoder(), state);
                EXPECT_EQ(status, c.status);
                // What a failed call leaves in the block isn't fixed, so it isn't compared.
                if (!status) EXPECT_EQ(std::memcmp(coeffs.data(), expected.data(), 128), 0);
            }
        }
    });
}

// The byte behind the data decides what a last 0xFF means: it isn't looked at.
TEST(JpegEntropy, DataThatEndsWithFF) {
    HuffmanTable table = fullTable();
    forEachVariant([&](int) {
        // Counts the blocks that fit, not the tries: most random blocks don't end with 0xFF and
        // are drawn again.
        for (int found = 0; found < 50;) {
            const Block block = randomBlock();
            Bits bits;
            bits.putBlock(block, 0, table, table);
            const Bytes src = bits.bytes();
            if (src.size() < 26 || src.end()[-2] != 0xFF) continue;
            found++;
            int32_t position = 0, marker = 0;
            int16_t coeffs[64], dc = 0;
            DecodeState state;
            // The length leaves out the zero byte behind the last 0xFF. The block may be complete
            // without that byte, yet the decoder has to report the end of the data, since it can't
            // tell a data byte from the start of a marker.
            ASSERT_EQ(kroiDecodeHuffman8x8_JPEG_1u16s_C1(src.data(), src.size() - 1, &position, coeffs, &dc, &marker,
                                                         table.decoder(), table.decoder(), state),
                      kroStatusBitstreamEnd);
        }
    });
}

// Bits that are missing at the end of the data or before a marker.
TEST(JpegEntropy, EndsAndMarkers) {
    HuffmanTable dc = smallDc(), ac = smallAc();
    forEachVariant([&](int) {
        struct Case {
            Bytes src;
            int bits;          // that can be read
            KroStatus status;  // of the next one
            int marker, position;
        };
        // A 0xFF in front of another is skipped, and with its zero byte it counts as eight bits.
        // With 0xFF as the very last byte not even the bits of the 0x80 before it are given out,
        // but position still moves to the end. A marker that was found is reported, and position
        // is then behind it.
        const Case cases[] = {
            {{0x12, 0x34, 0x56, 0x78, 0x9A, 0xBC, 0xDE, 0xF0, 0x12}, 72, kroStatusBitstreamEnd, 0, 9},
            {{0xFF, 0x00, 0x80}, 16, kroStatusBitstreamEnd, 0, 3},
            {{0xFF, 0xFF, 0x00, 0x80}, 16, kroStatusBitstreamEnd, 0, 4},
            {{0x80, 0xFF, 0xFF, 0xFF, 0xD0, 0x11}, 8, kroStatusBadHuffmanCode, 0xD0, 5},
            {{0x80, 0xFF}, 0, kroStatusBitstreamEnd, 0, 2},
            {{0x80, 0xFF, 0xFF}, 0, kroStatusBitstreamEnd, 0, 3},
            {{0xFF, 0xD9}, 0, kroStatusBitstreamEnd, 0xD9, 2},
        };
        for (const Case &c : cases) {
            Guarded<uint8_t> src(c.src.size());
            std::copy(c.src.begin(), c.src.end(), src.data());
            DecodeState state;
            int32_t position = 0, marker = 0;
            int bits = 0;
            KroStatus status = 0;
            // Refining a DC value takes exactly one bit, so the number of successful calls is the
            // number of readable bits. The call that fails is counted too, hence the - 1 below.
            // The limit of 100 ends the loop if no error comes.
            for (; !status && bits < 100; bits++) {
                int16_t coefficient = 0;
                status = kroiDecodeHuffman8x8_DCRefine_JPEG_1u16s_C1(src.data(), src.size(), &position, &coefficient,
                                                                     &marker, 0, state);
            }
            EXPECT_EQ(bits - 1, c.bits);
            EXPECT_EQ(status, c.status);
            EXPECT_EQ(marker, c.marker);
            EXPECT_EQ(position, c.position);
        }

        // Without a length: a marker where a code should start ends the block, and missing bits are zeros.
        const uint8_t src[] = {0xFF, 0xFF, 0xFF, 0xD0};
        int32_t position = 13 - 8, marker = 0, count = 5;
        uint32_t held = 5;  // 00 101(0)
        int16_t lastDc = 7;
        Block block;
        const auto decode = [&] {
            return kroiDecodeHuffman8x8_Direct_JPEG_1u16s_C1(src, &position, block.data(), &lastDc, &marker, &held,
                                                             &count, dc.decoder(), ac.decoder());
        };
        // The first call uses up the held bits: no difference, then the end of the block completed
        // by a zero that isn't there. The second finds no bits and a known marker, so the block is
        // all zeros, even its DC value, and not 7.
        for (int i = 0; i < 2; i++) {
            EXPECT_EQ(decode(), kroStatusOk);
            EXPECT_EQ(count, 0);
            EXPECT_EQ(marker, 0xD0);
            EXPECT_EQ(position, 32);
            EXPECT_EQ(block[0], i ? 0 : 7);
        }
        held = 3, count = 3;  // the code of size 2 without its value
        EXPECT_EQ(decode(), kroStatusBitstreamEnd);
        EXPECT_EQ(position, 32);
        // Bit count and position come from the caller, so negative ones have to be refused before
        // they are used.
        count = -1;
        EXPECT_EQ(decode(), kroStatusBadArgument);
        count = 0, position = -8;
        EXPECT_EQ(decode(), kroStatusBadArgument);

        // A marker inside a long code ends the block too, and its bits are gone.
        const uint8_t cut[] = {0b100'111'11, 0b11111'011, 0xFF, 0xD0};
        // held keeps its old value: with a count of 0, none of its bits may matter.
        position = marker = count = lastDc = 0;
        for (int i = 0; i < 2; i++) {
            EXPECT_EQ(kroiDecodeHuffman8x8_Direct_JPEG_1u16s_C1(cut, &position, block.data(), &lastDc, &marker, &held,
                                                                &count, dc.decoder(), ac.decoder()),
                      kroStatusOk);
            EXPECT_EQ(count, 0);
            EXPECT_EQ(lastDc, 7);
            EXPECT_EQ(block[0], i ? 0 : 7);
        }

        // Bits that match no code are passed, so that a caller who goes on comes to the marker.
        const Bytes noCode = {0xFF, 0x00, 0xFF, 0x00, 0x80, 0x14, 0x28, 0xA2, 0x8A, 0x28, 0xA0, 0xFF, 0xD9};
        DecodeState state;
        position = marker = 0;
        // The + 0 makes all elements of the list the same type, int.
        for (const KroStatus status : {kroStatusBadHuffmanCode + 0, 0, 0, 0})
            EXPECT_EQ(kroiDecodeHuffman8x8_JPEG_1u16s_C1(noCode.data(), noCode.size(), &position, block.data(), &lastDc,
                                                         &marker, dc.decoder(), ac.decoder(), state),
                      status);
        EXPECT_EQ(marker, 0xD9);

        // The run stands even if its last bits are missing.
        HuffmanTable run = makeTable({1}, {0xE0});
        state = {};
        position = 0;
        EXPECT_EQ(kroiDecodeHuffman8x8_ACFirst_JPEG_1u16s_C1(Bytes(1).data(), 1, &position, block.data(), &(marker = 0),
                                                             1, 63, 0, run.decoder(), state),
                  kroStatusBitstreamEnd);
        EXPECT_EQ(state.words[3], 1 << 14);
    });
}

// From the same state all variants decode the same, whatever the data, and report the same.
TEST(JpegEntropy, VariantsAgreeOnAnyData) {
    struct Case {
        Bytes src;
        Block block;  // of earlier scans
        int32_t held;
    };
    HuffmanTable table = fullTable();
    std::vector<Case> cases(2000);
    for (Case &c : cases) {
        // Refinement depends on the values that are already there, so the block is part of the
        // input and each variant gets the same copy.
        c.block = randomBlock();
        Bits bits;
        for (int n = 0; n < 3; n++) bits.putBlock(randomBlock(), 0, table, table);
        c.src = bits.bytes();
        // Stray 0xFF bytes make markers or fill bytes out of data, and the random cut below ends
        // the data in the middle of a block. Half of the cases then get a marker with further
        // bytes behind it.
        for (int n = randomBetween(0, 2); n > 0; n--) c.src[randomBetween<size_t>(0, c.src.size() - 1)] = 0xFF;
        c.src.resize(randomBetween<size_t>(1, c.src.size()));
        if (randomBetween(0, 1)) c.src.insert(c.src.end(), {0xFF, 0xD9, 1, 2, 3, 4, 5, 6, 7, 8});
        if (c.src.back() == 0xFF) c.src.back() = 0;  // at the end it may hide that a block is complete
        c.held = randomBetween(0, 32);
    }
    std::vector<Bytes> expected;
    forEachVariant([&](int variant) {
        for (size_t i = 0; i < cases.size(); i++)
            for (int kind = 0; kind < 3; kind++) {
                const Case &c = cases[i];
                Guarded<uint8_t> src(c.src.size());
                std::copy(c.src.begin(), c.src.end(), src.data());
                Block block = c.block;
                DecodeState state;
                // Up to 32 bits are held from the start, so each decoder first reads from a state
                // that an earlier call could have left, before it comes to src.
                state.words[0] = 0x5A5A5A5A;
                state.words[2] = c.held;
                int32_t position = 0, marker = 0;
                int16_t lastDc = 5;
                const auto *spec = table.decoder();
                const KroStatus status =
                    kind == 0 ? kroiDecodeHuffman8x8_JPEG_1u16s_C1(src.data(), src.size(), &position, block.data(),
                                                                   &lastDc, &marker, spec, spec, state)
                              : (kind == 1 ? kroiDecodeHuffman8x8_ACFirst_JPEG_1u16s_C1
                                           : kroiDecodeHuffman8x8_ACRefine_JPEG_1u16s_C1)(
                                    src.data(), src.size(), &position, block.data(), &marker, 1, 63, 1, spec, state);
                // The whole block and four numbers, of which just the lowest byte is kept. The
                // last DC value stays 5 for the two AC decoders, which don't take one.
                Bytes result(sizeof block + 4);
                std::memcpy(result.data(), block.data(), sizeof block);
                result[128] = status;
                result[129] = lastDc;
                result[130] = state.words[3];
                result[131] = status ? marker : 0;  // behind a whole block it may be found later
                // The first variant sets the results for the others, so it has to run first. The
                // order of the loops gives three results per case, at 3 * i + kind.
                if (variant == 0)
                    expected.push_back(result);
                else
                    ASSERT_EQ(result, expected[3 * i + kind]) << "case " << i << ", decoder " << kind;
            }
    });
}

namespace {

// A picture of random coefficients.
void fill(JpegFile &file, int width, int height, int h, int v, bool progressive, int restartInterval) {
    file.frame = progressive ? 0xC2 : 0xC0;
    file.width = width;
    file.height = height;
    file.restartInterval = restartInterval;
    file.components.clear();
    for (int i = 0; i < 3; i++) {
        // The first component has the sampling factors h and v and table 0; the other two have 1 x
        // 1 and share table 1.
        JpegComponent c{i + 1, i ? 1 : h, i ? 1 : v, 0};
        c.dcTable = c.acTable = i > 0;
        file.components.push_back(std::move(c));
    }
    // Needs the size, the restart interval and the components set above. Rows, strides and room
    // for the coefficients are used only after it.
    file.layOut();
    for (JpegComponent &c : file.components)
        for (int y = 0; y < c.height; y++)
            for (int x = 0; x < c.width; x++) {
                Block block = randomBlock();
                // Keeps values within 1023 either way, ten bits, the most for which the statistics
                // of first AC scans have a symbol. ProgressiveCases shows that limit.
                for (int16_t &value : block) value %= 1024;
                // About a third of the blocks aren't filled, so that runs of ended bands can span
                // several blocks.
                if (randomBetween(0, 2)) std::memcpy(&c.coeffs[64 * (y * c.stride + x)], block.data(), 128);
            }
}

}  // namespace

TEST(JpegEntropy, WholeFiles) {
    forEachVariant([&](int) {
        for (const bool progressive : {false, true})
            for (const int restartInterval : {0, 5}) {
                JpegFile file, back;
                fill(file, 150, 70, 2, 1 + progressive, progressive, restartInterval);
                Bytes bytes;
                ASSERT_EQ(file.write(progressive ? kProgressiveScans : kBaselineScans, bytes), kroStatusOk);
                ASSERT_EQ(back.read(bytes), kroStatusOk);
                for (int i = 0; i < 3; i++) {
                    const JpegComponent &a = file.components[i], &b = back.components[i];
                    // Row by row and only up to width, since the two files may have different
                    // strides, and what lies between width and stride isn't filled by the test.
                    for (int y = 0; y < a.height; y++)
                        ASSERT_EQ(
                            std::memcmp(&a.coeffs[64 * y * a.stride], &b.coeffs[64 * y * b.stride], 128 * a.width), 0);
                }
            }
    });
}

// Each encoder fills what room there is with the right bytes and tells that it was too little.
TEST(JpegEntropy, FullDestinations) {
    forEachVariant([&](int) {
        for (const bool progressive : {false, true}) {
            JpegFile file;
            fill(file, 60, 40, 2, 2, progressive, 0);
            for (const JpegScan &scan : progressive ? kProgressiveScans : kBaselineScans) {
                Bytes bytes(200000);
                int32_t length = 0;
                ASSERT_EQ(file.countScan(scan), kroStatusOk);
                // The run with plenty of room gives the bytes that all the shorter ones are
                // compared with.
                ASSERT_EQ(file.encodeScan(scan, bytes.data(), bytes.size(), &length), kroStatusOk);
                // Grows by random steps of up to a twentieth of the length, so that the room ends
                // at many different points without trying each size. It stays below length, so
                // each of these calls has to fail.
                for (int32_t room = 1; room < length; room += randomBetween(1, 1 + length / 20)) {
                    Guarded<uint8_t> dst(room);
                    int32_t position = 0;
                    ASSERT_EQ(file.encodeScan(scan, dst.data(), room, &position), kroStatusBitstreamEnd);
                    ASSERT_LE(position, room);
                    // Compares up to position, not room: the encoder may stop before the last
                    // byte, but what it counts as written has to be right.
                    ASSERT_EQ(std::memcmp(dst.data(), bytes.data(), position), 0);
                }
            }
        }
    });
}

TEST(JpegEntropy, RunsOfEndedBands) {
    // Every EOB symbol has 4 or 5 bits, 0xE0 (14) is 11110.
    const Bytes vals = {0, 0x10, 0x20, 0x30, 0x40, 0x50, 0x60, 0x70, 0x80, 0x90, 0xA0, 0xB0, 0xC0, 0xD0, 0xE0, 1};
    // The 14 codes of 4 bits go from 0000 to 1101. The next one, 1110, doubles to 11100, which is
    // 0xE0, and 11101 is the symbol 1.
    HuffmanTable ac = makeTable({0, 0, 0, 14, 2}, vals);
    const Block zeros{}, twos = [] {
        Block b;
        b.fill(2);
        return b;
    }();
    forEachVariant([&](int) {
        struct Case {
            int blocks;
            const char *bits;
        };
        // A run of n blocks is written as the exponent of the largest power of two in n, times 16,
        // and the rest in as many bits as the exponent. 3 is 0001 and 1; 256 is 1000 and eight
        // zeros; 32767 is 16384 plus 16383, fourteen ones. Block 32768 starts a new run.
        for (const auto encoder :
             {kroiEncodeHuffman8x8_ACFirst_JPEG_16s1u_C1, kroiEncodeHuffman8x8_ACRefine_JPEG_16s1u_C1})
            for (const Case &c : {Case{1, "0000"}, Case{2, "0001 0"}, Case{3, "0001 1"}, Case{256, "1000 00000000"},
                                  Case{32767, "11100 11111111111111"}, Case{32768, "11100 11111111111111 0000"}}) {
                uint8_t dst[64];
                int32_t position = 0;
                EncodeState state;
                const auto encode = [&](const Block *block, int32_t length) {
                    return encoder(block ? block->data() : nullptr, dst, length, &position, 1, 63, 0, ac.encoder(),
                                   state, !block);
                };
                for (int i = 1; i <= c.blocks; i++) {
                    // The longest run is written at once. If there is no room, it goes on.
                    const bool isFull = i == 32767 && c.blocks > i;
                    // Position at the end of the destination means no room. The call fails, but
                    // the run must not be lost: with the position back at 0, the bits checked at
                    // the end still contain it.
                    if (isFull) position = 64;
                    ASSERT_EQ(encode(&zeros, 64), isFull ? kroStatusBitstreamEnd : kroStatusOk);
                    if (isFull) position = 0;
                    // The longest run has 19 bits, two whole bytes and three bits that stay in the
                    // state. The second byte is 0xFF and gets its zero byte, which makes three.
                    ASSERT_EQ(position, i == 32767 && !isFull ? 3 : 0);
                }
                ASSERT_EQ(encode(nullptr, 64), kroStatusOk);
                Bits bits;
                for (const char *p = c.bits; *p; p++)
                    if (*p != ' ') bits.push_back(*p);
                EXPECT_EQ(Bytes(dst, dst + position), bits.bytes());
            }

        // Correction bits pile up where there is no room to write them.
        Guarded<int32_t> words(1048 / 4);
        auto *state = reinterpret_cast<EncodeHuffmanState *>(words.data());
        uint8_t dst[4000];
        const auto refine = [&](const Block *block, int32_t *position) {
            return kroiEncodeHuffman8x8_ACRefine_JPEG_16s1u_C1(block ? block->data() : nullptr, dst, sizeof dst,
                                                               position, 1, 63, 0, ac.encoder(), state, !block);
        };
        int32_t position = sizeof dst;
        // Each block adds 63 correction bits, one for each 2 in the band. The bits of 14 blocks,
        // 882, can wait in the state. The fifteenth would make them 945, so they have to be
        // written, and there is no room.
        for (int i = 1; i <= 20; i++) EXPECT_EQ(refine(&twos, &position), i < 15 ? kroStatusOk : kroStatusBitstreamEnd);
        EXPECT_EQ(refine(nullptr, &position), kroStatusBitstreamEnd);
        position = 0;
        for (int i = 1; i <= 15; i++) EXPECT_EQ(refine(&twos, &position), kroStatusOk);
        // A run of 15 blocks takes the 4 bits of the symbol 0x30, three bits for 15 - 8 and 15
        // times 63 correction bits: 952 bits or 119 bytes.
        EXPECT_EQ(position, (4 + 3 + 15 * 63) / 8);
        EXPECT_EQ(refine(nullptr, &position), kroStatusOk);
    });
}

TEST(JpegEntropy, ProgressiveCases) {
    forEachVariant([&](int) {
        // A run from the last place of the block on.
        HuffmanTable ac = makeTable({1, 1}, {0x01, 0xF1});
        Bits bits;
        // The pairs are the code 0 for a value of one bit and the value 1, for places 1 to 62.
        // Then 10 is a run of 15 zeros from place 63, whose value would belong at place 78,
        // outside the block.
        for (int i = 0; i < 62; i++) bits += "01";
        bits += "101";
        const Bytes src = bits.bytes();
        Guarded<int16_t> coeffs(64);
        DecodeState state;
        int32_t position = 0, marker = 0;
        EXPECT_EQ(kroiDecodeHuffman8x8_ACFirst_JPEG_1u16s_C1(src.data(), src.size(), &position, coeffs.data(), &marker,
                                                             1, 63, 0, ac.decoder(), state),
                  kroStatusOk);
        EXPECT_EQ(coeffs[0], 0);
        EXPECT_EQ(coeffs[1], 1);

        // Refinement: 0, 5, 0, 0, -2, 3 from place 1 on; the third zero becomes -1, then all others get their bits.
        ac = makeTable({0, 2}, {0x00, 0x21});
        Block block{};
        const int before[] = {0, 5, 0, 0, -2, 3}, after[] = {0, 5, 0, -1, -3, 3};
        for (int i = 0; i < 6; i++) block[kZigzag[1 + i]] = before[i];
        // 01 is the symbol 0x21, and the 0 behind it makes the new value negative. On the way past
        // two zeros the 5 takes a 1, which it has already. 00 ends the band, and the last two bits
        // go to -2, which becomes -3, and to 3, which stays.
        const uint8_t refinement[] = {0b01'0'1'00'1'1};
        DecodeState fresh;
        position = 0;
        EXPECT_EQ(kroiDecodeHuffman8x8_ACRefine_JPEG_1u16s_C1(refinement, 1, &position, block.data(), &marker, 1, 63, 0,
                                                              ac.decoder(), fresh),
                  kroStatusOk);
        for (int i = 0; i < 6; i++) EXPECT_EQ(block[kZigzag[1 + i]], after[i]);

        // The largest values that have symbols.
        struct Case {
            int value, al;
            KroStatus encode, countFirst, countFirstDc, countBaseline;
        };
        const KroStatus tooLarge = kroStatusBadHuffmanCode;
        // The limits are in bits after the shift by al: 11 for the encoder, 10 for AC statistics,
        // 11 for DC statistics and 14 for baseline ones, which ignore al. The full table has all
        // symbols, so no missing code is the cause. -4095 shifted by one is 2047 as an AC value
        // but -2048 as a DC value, 12 bits. 16384 shifted by 13 is just 2.
        for (const Case &c :
             {Case{1023, 0, 0, 0, 0, 0}, Case{1024, 0, 0, tooLarge, 0, 0}, Case{-2047, 0, 0, tooLarge, 0, 0},
              Case{-4095, 1, 0, tooLarge, tooLarge, 0}, Case{2048, 0, tooLarge, tooLarge, tooLarge, 0},
              Case{16383, 0, tooLarge, tooLarge, tooLarge, 0}, Case{16384, 13, 0, 0, 0, tooLarge}}) {
            HuffmanTable full = fullTable();
            Block block{static_cast<int16_t>(c.value), static_cast<int16_t>(c.value)};
            EncodeState state;
            uint8_t dst[64];
            uint32_t counts[2][256] = {};
            int32_t position = 0;
            int16_t lastDc = 0;
            EXPECT_EQ(kroiEncodeHuffman8x8_ACFirst_JPEG_16s1u_C1(block.data(), dst, 64, &position, 1, 1, c.al,
                                                                 full.encoder(), state, 0),
                      c.encode);
            EXPECT_EQ(kroiGetHuffmanStatistics8x8_ACFirst_JPEG_16s_C1(block.data(), counts[1], 1, 1, c.al, state, 0),
                      c.countFirst);
            EXPECT_EQ(kroiGetHuffmanStatistics8x8_DCFirst_JPEG_16s_C1(block.data(), counts[0], &lastDc, c.al),
                      c.countFirstDc);
            // The DC statistics above may have moved it on. Starting again from 0 keeps the
            // difference equal to the value of the case.
            lastDc = 0;
            EXPECT_EQ(kroiGetHuffmanStatistics8x8_JPEG_16s_C1(block.data(), counts[0], counts[1], &lastDc),
                      c.countBaseline);
        }

        // Bands and point transforms that only the header of a damaged file has
        for (const auto &[ss, se, al] : {std::array{0, 63, 0}, {5, 4, 0}, {1, 64, 0}, {1, 63, 14}, {1, 63, -1}}) {
            for (const auto decode :
                 {kroiDecodeHuffman8x8_ACFirst_JPEG_1u16s_C1, kroiDecodeHuffman8x8_ACRefine_JPEG_1u16s_C1})
                EXPECT_EQ(decode(src.data(), 1, &position, block.data(), &marker, ss, se, al, ac.decoder(), state),
                          kroStatusBadArgument);
            // The DC decoders take no band, so just the last two cases apply to them.
            if (al == 0) continue;
            int16_t lastDc = 0;
            EXPECT_EQ(kroiDecodeHuffman8x8_DCFirst_JPEG_1u16s_C1(src.data(), 1, &position, block.data(), &lastDc,
                                                                 &marker, al, ac.decoder(), state),
                      kroStatusBadArgument);
            EXPECT_EQ(
                kroiDecodeHuffman8x8_DCRefine_JPEG_1u16s_C1(src.data(), 1, &position, block.data(), &marker, al, state),
                kroStatusBadArgument);
        }
    });
}

// Decoders may return what they like, but they must return, and touch nothing else.
TEST(JpegEntropy, DamagedScans) {
    forEachVariant([&](int) {
        for (const bool progressive : {false, true}) {
            JpegFile file, back;
            fill(file, 60, 40, 2, 2, progressive, 4);
            // Gives back the same layout and its own random values, on which the refining scans
            // then work.
            fill(back, 60, 40, 2, 2, progressive, 4);
            for (const JpegScan &scan : progressive ? kProgressiveScans : kBaselineScans) {
                Bytes bytes(200000);
                int32_t length = 0;
                ASSERT_EQ(file.countScan(scan), kroStatusOk);
                ASSERT_EQ(file.encodeScan(scan, bytes.data(), bytes.size(), &length), kroStatusOk);
                for (int i = 0; i < 2; i++)
                    for (int table = 0; table < 4; table++) back.tables[i][table] = file.tables[i][table];
                for (int round = 0; round < 10; round++) {
                    // A random part from the start of the scan, in which up to five bytes are then
                    // replaced. One in four of these becomes 0xFF, since markers are where
                    // decoders have to take most care.
                    Guarded<uint8_t> src(randomBetween(1, length));
                    std::memcpy(src.data(), bytes.data(), src.size());
                    for (int n = randomBetween(0, 5); n > 0; n--)
                        src.set(randomBetween<size_t>(0, src.size() - 1),
                                randomBetween(0, 3) ? randomBetween(0, 255) : 0xFF);
                    int32_t position = 0;
                    // The status is ignored on purpose, as damaged data may still decode. back
                    // isn't reset between rounds either, so later rounds start from whatever
                    // values the earlier ones left.
                    back.decodeScan(scan, src.data(), src.size(), &position);
                    ASSERT_LE(position, static_cast<int32_t>(src.size()));
                }
            }
        }
    });
}

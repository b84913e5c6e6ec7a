/*
 * Tests the JPEG XR coefficient coders with known bit strings, random round trips, extreme levels,
 * damaged data and wrong arguments. Output and Input hold the stream position that passes from
 * call to call: a pointer, a 32-bit buffer and a count of the bits in it. State holds the adaptive
 * record, which coding changes, so an encoder and a decoder need one each and must make the same
 * scan and adaptation calls in the same order, or the codes no longer match. Tests that expect an
 * error also check that the stream, and often the record, stayed as it was.
 */
#include <algorithm>
#include <memory>
#include <string>

#include "jpegxr/vlc_state.h"
#include "testing.h"

namespace {

// A record ready for use.
class State {
  public:
    // The record is 445 words of 4 bytes, the 1780 bytes that Checks expects as state size. Using
    // words aligns it for VLCState. A copied State takes over the words as they are and isn't
    // initialised again.
    State() : record(1780 / 4) {
        EXPECT_EQ(kroiVLCInit_JPEGXR(*this), kroStatusOk);
        for (int scan = 0; scan < 3; scan++) EXPECT_EQ(kroiVLCScanReset_JPEGXR(*this, scan), kroStatusOk);
    }
    operator VLCState *() { return reinterpret_cast<VLCState *>(record.data()); }

    std::vector<uint32_t> record;
};

// The pending bits are the top count bits of buffer; full bytes go to next.
struct Output {
    explicit Output(size_t size) : bytes(size, 1), next(bytes.data()) {}

    // Everything written so far, as a decoder takes it; the decoders may read 110 bytes more.
    std::vector<uint8_t> data() const {
        std::vector<uint8_t> r;
        for (size_t i = 0; i < written(); i++) r.push_back(bytes[i]);
        // The buffer is appended with its highest byte first and whole, whatever count is. Bits
        // behind the pending ones are harmless, because a decoder stops before them.
        for (int i = 24; i >= 0; i -= 8) r.push_back(buffer >> i);
        r.resize(r.size() + 110);
        return r;
    }
    std::string bits() const {
        std::string r;
        const auto all = data();
        // Just count bits of the buffer are taken, so the string has the exact length of what was
        // encoded.
        for (size_t i = 0; i < 8 * written() + count; i++) r += '0' + (all[i / 8] >> (7 - i % 8) & 1);
        return r;
    }
    size_t written() const { return next - const_cast<Guarded<uint8_t> &>(bytes).data(); }

    // Must be declared before next, which is initialised with its address.
    Guarded<uint8_t> bytes;
    uint8_t *next;
    uint32_t buffer = 0, count = 0;
};

// Here count is the number of bits in buffer that are still unread, so a fresh stream starts with
// none and the decoder fetches 16-bit words through next.
struct Input {
    explicit Input(const std::vector<uint8_t> &data) : next(reinterpret_cast<const uint16_t *>(data.data())) {}

    const uint16_t *next;
    uint32_t buffer = 0, count = 0;
};

// Packs from the highest bit of each byte down. The extra 110 bytes are zeros and give the
// decoders the room they may read ahead. Spaces only take up some room in the size.
std::vector<uint8_t> fromBits(const std::string &bits) {
    std::vector<uint8_t> r(bits.size() / 8 + 110);
    size_t n = 0;
    for (char bit : bits)
        if (bit != ' ') r[n / 8] |= (bit - '0') << (7 - n % 8), n++;
    return r;
}

std::string withoutSpaces(std::string s) {
    s.erase(std::remove(s.begin(), s.end(), ' '), s.end());
    return s;
}

using Pairs = std::vector<RunLevelPair>;

// Format 445 stands for 4:4:4 with 1 instead of 0 for the argument that chooses the code set.
KroStatus encodeDC(int format, const RunLevelPair *pairs, int count, Output &out, VLCState *state) {
    return format == 420   ? kroiVLCEncodeDC420_JPEGXR_32s1u(pairs, count, &out.next, &out.buffer, &out.count, state)
           : format == 422 ? kroiVLCEncodeDC422_JPEGXR_32s1u(pairs, count, &out.next, &out.buffer, &out.count, state)
                           : kroiVLCEncodeDC444_JPEGXR_32s1u(pairs, count, format != 444, &out.next, &out.buffer,
                                                             &out.count, state);
}

KroStatus decodeDC(int format, Input &in, int32_t *dst, int32_t *count, VLCState *state) {
    return format == 420 ? kroiVLCDecodeDC420_JPEGXR_1u32s(&in.next, &in.buffer, &in.count, dst, count, state)
           : format == 422
               ? kroiVLCDecodeDC422_JPEGXR_1u32s(&in.next, &in.buffer, &in.count, dst, count, state)
               : kroiVLCDecodeDC444_JPEGXR_1u32s(&in.next, &in.buffer, &in.count, dst, format != 444, count, state);
}

// The largest magnitude that an escape code reaches. Its length fields 15 + 3 + 7 plus 4 give 29
// suffix bits, and with all of these set the level is 2 + 2^29 + (2^29 - 1) = 2^30 + 1.
constexpr int32_t kLargest = (1 << 30) + 1;

TEST(JpegXrCoefficients, KnownCodes) {
    // In the escaped levels, four bits give the suffix length less 4, and the level is 2 plus that
    // power of two plus the suffix. So 0000 0000 is 2 + 16 + 0 = 18, and 0001 10000 is 2 + 32 + 16
    // = 50, with the sign coded earlier.
    const struct {
        int format;
        Pairs pairs;
        std::string bits;
    } cases[] = {
        {444, {{0, 3}, {2, -1}}, "101 0 10 01 01 1"},
        {445, {{0, -1}, {0, 1}, {0, 2}}, "010 1 10 0 0000 0 01"},
        {444, {{0, 18}}, "000001 0 00001 0000 0000"},
        {444, {{0, -50}}, "000001 1 00001 0001 10000"},
        {444, {{0, 1 << 19}}, "000001 0 00001 1110 " + std::string(17, '1') + "0"},
        {444, {{0, kLargest}}, "000001 0 00001 1111 11 111 " + std::string(29, '1')},
        {444, {{0, 1}, {13, 1}}, "100 0 0001110 0 0"},
        {444, {{12, 1}, {0, 3}, {0, -1}}, "0011 0 0001101 111 0 10 0 1"},
        {444, {{9, 1}, {1, 1}, {1, 1}}, "011 0 0001010 1 11 0 1 0 0"},
        {420, {{5, 1}}, "0010 0 00010"},
        {420, {{0, 1}, {0, 1}, {0, 1}, {0, 1}, {0, 1}, {0, 1}}, "010 0 10 0 10 0 10 0 10 0 0 0"},
        {422, {{13, -2}}, "000000 1 01 0001110"},
        {422, {{4, 1}, {6, 17}}, "011 0 0011 00001 0000 0 0000011"},
    };
    for (const auto &[format, pairs, bits] : cases) {
        SCOPED_TRACE(bits);
        State encoder, decoder, scanner;
        Output out(100);
        ASSERT_EQ(encodeDC(format, pairs.data(), pairs.size(), out, encoder), kroStatusOk);
        EXPECT_EQ(out.bits(), withoutSpaces(bits));

        // The decoder gets the expected string, not the encoder's output, so that an error which
        // both share can't go unnoticed.
        const auto data = fromBits(bits);
        Input in(data);
        Guarded<int32_t> values(format == 420 ? 6 : format == 422 ? 14 : 16, 1);
        int32_t count = -1;
        ASSERT_EQ(decodeDC(format, in, values.data(), &count, decoder), kroStatusOk);
        EXPECT_EQ(count, static_cast<int>(pairs.size()));
        // Back to pairs: the scan for 4:4:4 starts behind the DC coefficient.
        const int scan[] = {1, 4, 5, 2, 8, 6, 9, 3, 12, 10, 7, 13, 11, 14, 15};
        // For {0, 3}, {2, -1} the 3 is at index 1, the zeros at 4 and 5 make the run of 2, and -1
        // is at index 2, the fourth in the scan.
        int run = 0;
        size_t found = 0;
        for (int i = 0; i < (format > 443 ? 15 : static_cast<int>(values.size())); i++) {
            const int32_t v = values[format > 443 ? scan[i] : i];
            if (v == 0) {
                run++;
                continue;
            }
            ASSERT_LT(found, pairs.size());
            EXPECT_EQ(run, pairs[found].run);
            EXPECT_EQ(v, pairs[found++].level);
            run = 0;
        }
    }
}

// Gives testBlocks the same names for the 16-bit and 32-bit functions. There is no general
// definition, so another type doesn't compile.
template <class T>
struct Coders;
template <>
struct Coders<int16_t> {
    static constexpr auto encode = kroiVLCEncode4x4_JPEGXR_16s1u_C1R;
    static constexpr auto encodeFlex = kroiVLCEncode4x4Flex_JPEGXR_16s1u_C1R;
    static constexpr auto decode = kroiVLCDecode4x4_JPEGXR_1u16s_C1R;
    static constexpr auto encodeFlexbits = kroiFLCEncode4x4_JPEGXR_16s1u_C1R;
    static constexpr auto decodeFlexbits = kroiFLCDecode4x4_JPEGXR_1u16s_C1IR;
};
template <>
struct Coders<int32_t> {
    static constexpr auto encode = kroiVLCEncode4x4_JPEGXR_32s1u_C1R;
    static constexpr auto encodeFlex = kroiVLCEncode4x4Flex_JPEGXR_32s1u_C1R;
    static constexpr auto decode = kroiVLCDecode4x4_JPEGXR_1u32s_C1R;
    static constexpr auto encodeFlexbits = kroiFLCEncode4x4_JPEGXR_32s1u_C1R;
    static constexpr auto decodeFlexbits = kroiFLCDecode4x4_JPEGXR_1u32s_C1IR;
};

// Random blocks of every kind through one stream, with records that adapt on both sides.
template <class T>
void testBlocks() {
    using C = Coders<T>;
    // Rows are five apart though a block is four wide, and the last row has no fifth value. The
    // fifth column shows writes beside the block, and the guard shows access behind its end. kStep
    // is in bytes.
    constexpr int kBlocks = 3000, kPitch = 5, kSize = 3 * kPitch + 4, kStep = kPitch * sizeof(T);
    struct Block {
        uint32_t modelBits, trim, kept;
        bool withFlexbits, alone;
        int set, scan, adapted;
        int32_t coded;
        std::vector<T> expected;
    };
    std::vector<Block> blocks;
    State encoder, decoder;
    Output out(kBlocks * 96);
    // Both sides run this before a block, with the same choices: 0 leaves the tables alone, 1
    // adapts them, and 2 also resets the scan order just set.
    const auto prepare = [](const Block &b, VLCState *state) {
        EXPECT_EQ(kroiVLCScanSet_JPEGXR(state, b.scan), kroStatusOk);
        if (b.adapted) kroiVLCAdapt_JPEGXR(state, 1);
        if (b.adapted == 2) kroiVLCScanReset_JPEGXR(state, b.scan);
    };
    for (int i = 0; i < kBlocks; i++) {
        Block b;
        b.modelBits = i % 3 ? randomBetween(0, 15) : 0;
        b.trim = i % 4 ? 0 : randomBetween(0, 15);
        // With 7 model bits and a trim of 3, 4 flexbits remain for each coefficient. A trim of 7
        // or more leaves none, and the subtraction must not wrap below zero.
        b.kept = b.modelBits > b.trim ? b.modelBits - b.trim : 0;
        b.withFlexbits = i % 5;
        b.alone = i % 7 == 0;
        b.set = randomBetween(0, 1);
        b.scan = randomBetween(0, 2);
        b.adapted = randomBetween(0, 2);
        Guarded<T> block(kSize, i % 4);
        const int zeros = randomBetween(0, 100);
        // A random power of two as the limit gives small and large levels alike. In 32 bits it
        // ends at 2^30, below kLargest, so that no block is refused. In 16 bits the lower bound
        // goes one further, to reach -32768.
        const int64_t largest = std::min<int64_t>(int64_t{1} << randomBetween(0, 30), std::numeric_limits<T>::max());
        for (int k = 0; k < kSize; k++) {
            int64_t v = randomBetween(-largest - (sizeof(T) == 2), largest);
            // Flexbits alone carry just the low modelBits bits, so larger values wouldn't survive
            // the round trip. With no model bits everything becomes 0.
            if (b.alone) v %= 1 << b.modelBits;
            if (randomBetween(0, 99) >= zeros) block.set(k, static_cast<T>(v));
        }
        if (b.alone) {
            const uint32_t unused[16] = {};
            // The last argument 0 makes the function take bits from the block itself, and the
            // words are ignored.
            ASSERT_EQ(
                C::encodeFlexbits(block.data(), kStep, unused, &out.next, &out.buffer, &out.count, b.modelBits, 0, 0),
                kroStatusOk);
        } else {
            prepare(b, encoder);
            Guarded<uint32_t> flexbits(16, i % 4);
            ASSERT_EQ(b.withFlexbits ? C::encodeFlex(block.data(), kStep, b.set, b.modelBits, b.trim, flexbits.data(),
                                                     &out.next, &out.buffer, &out.count, &b.coded, encoder)
                                     : C::encode(block.data(), kStep, b.set, b.modelBits, &out.next, &out.buffer,
                                                 &out.count, &b.coded, encoder),
                      kroStatusOk);
            // The words were trimmed when encodeFlex wrote them, so they are coded with kept bits
            // and a trim of 0. Trimming again here would lose bits twice.
            if (b.withFlexbits)
                ASSERT_EQ(C::encodeFlexbits(block.data(), kStep, flexbits.data(), &out.next, &out.buffer, &out.count,
                                            b.kept, 0, 1),
                          kroStatusOk);
        }
        // What is left without the bits that were dropped.
        const int dropped = b.alone ? 0 : b.withFlexbits && b.kept ? b.trim : b.modelBits;
        // Bits are dropped from the magnitude, so values move towards zero. With 7 model bits and
        // a trim of 3, -109 becomes -104; without flexbits it becomes 0. If the trim leaves no
        // flexbits, all the model bits are lost, not the trim.
        for (int k = 0; k < kSize; k++) {
            const int64_t v = block[k], magnitude = std::abs(v) >> dropped << dropped;
            b.expected.push_back(static_cast<T>(v < 0 ? -magnitude : magnitude));
        }
        blocks.push_back(b);
    }

    const auto data = out.data();
    Input in(data);
    for (int i = 0; i < kBlocks; i++) {
        SCOPED_TRACE(i);
        const Block &b = blocks[i];
        Guarded<T> block(kSize, i % 3);
        if (!b.alone) {
            // This has to run even for a block without coded coefficients, because the encoder's
            // record went through it too.
            prepare(b, decoder);
            // For a block with no coded coefficients the stream holds no codes, and a call to the
            // decoder would eat those of the next block.
            if (b.coded) {
                // Old values in the block show whether the decoder clears the places that have no
                // coefficient.
                block.fillRandom(-9, 9);
                int32_t count = 0;
                // Levels are multiplied by 1 << modelBits. In 16 bits, 15 model bits turn this
                // factor into -32768. The one value with a level other than 0 is then -32768, and
                // its level -1 times the factor is -32768 again in 16 bits.
                ASSERT_EQ(C::decode(&in.next, &in.buffer, &in.count, static_cast<T>(1 << b.modelBits), block.data(),
                                    kStep, b.set, &count, decoder),
                          kroStatusOk);
                ASSERT_EQ(count, b.coded);
            }
        }
        // The flexbits follow the levels in the stream and refine the coefficients just decoded,
        // so this must come second. Their unit is 1 << trim, the lowest bit that was kept.
        if (b.alone || b.withFlexbits)
            ASSERT_EQ(
                C::decodeFlexbits(&in.next, &in.buffer, &in.count, block.data(), kStep, b.alone ? b.modelBits : b.kept,
                                  b.alone ? 1 : static_cast<T>(1 << b.trim), !b.alone),
                kroStatusOk);
        // The first coefficient of row 0 is the DC coefficient, which these functions don't code,
        // so it is skipped.
        for (int y = 0; y < 4; y++)
            for (int x = !y; x < 4; x++) ASSERT_EQ(block[y * kPitch + x], b.expected[y * kPitch + x]);
    }
}

TEST(JpegXrCoefficients, Blocks16s) { testBlocks<int16_t>(); }
TEST(JpegXrCoefficients, Blocks32s) { testBlocks<int32_t>(); }

// With 2 model bits, -13 has level -3 and remainder 1, and 4 has level 1 and remainder 0. Bit 0 of
// a word tells whether a sign goes with the remainder, which is needed only where the level is 0.
// So -13 gives 1 << 1 = 2, while -3 gives remainder 3, sign 1 and the flag, 1111 or 15. The 9 in
// front is the DC coefficient and gives no pair.
TEST(JpegXrCoefficients, FlexbitsWords) {
    State state;
    Guarded<uint32_t> words(16);
    RunLevelPair pairs[15];
    int32_t values[16] = {9, -3, -13, 4}, count;
    ASSERT_EQ(kroiVLCScan4x4DC_JPEGXR_32s(values, 2, words.data(), pairs, &count, state), kroStatusOk);
    ASSERT_EQ(count, 2);
    EXPECT_EQ(pairs[0].run, 3);
    EXPECT_EQ(pairs[0].level, -3);
    EXPECT_EQ(pairs[1].run, 3);
    EXPECT_EQ(pairs[1].level, 1);
    EXPECT_EQ(words[1], 15u);
    EXPECT_EQ(words[2], 2u);
    EXPECT_EQ(words[3], 0u);
}

// The unit is 4. The first bits, 11, belong to index 2: 2 + 3 * 4 = 14. Then 01 and sign 1 make
// index 1, which was 0, into -4. The bits 10 move index 7 from -5 to -5 - 2 * 4 = -13. Only a
// coefficient that was 0 has a sign in the stream.
TEST(JpegXrCoefficients, DecodersRefineAwayFromZero) {
    const auto data = fromBits("11 011 10");
    Input in(data);
    int32_t block[16] = {7, 0, 2, 0, 0, 0, 0, -5};
    ASSERT_EQ(kroiFLCDecode4x4_JPEGXR_1u32s_C1IR(&in.next, &in.buffer, &in.count, block, 16, 2, 4, 1), kroStatusOk);
    EXPECT_EQ(std::vector<int>(block, block + 8), (std::vector<int>{7, -4, 14, 0, 0, 0, 0, -13}));
    // Fifteen coefficients of 2 bits and one sign are 31 bits. Three words, 48 bits, were fetched,
    // so 17 are left.
    EXPECT_EQ(in.count, 32u - 31 + 16);
    // Where there are no such bits, the others stay.
    ASSERT_EQ(kroiFLCDecode4x4_JPEGXR_1u32s_C1IR(&in.next, &in.buffer, &in.count, block, 16, 0, 4, 0), kroStatusOk);
    EXPECT_EQ(block[2], 14);
}

// Coefficients and words that don't fit keep their low bits, and coefficients a sign, though decoders expect none after
// zeros.
TEST(JpegXrCoefficients, FlexbitsThatDontFit) {
    // Index 2 is coded first, so its bits lead. -8 has three low bits of 0 and still gets its
    // sign, 0001. INT32_MIN gives fifteen ones, as a magnitude of INT32_MAX would. The other 14
    // coefficients are zeros without signs.
    const struct {
        int32_t value;
        uint32_t modelBits;
        std::string bits;
    } cases[] = {{-8, 3, "0001"}, {-9, 3, "0011"}, {5, 0, "0"}, {INT32_MIN, 15, std::string(16, '1')}};
    for (const auto &[value, modelBits, bits] : cases) {
        Output out(32);
        const uint32_t unused[16] = {};
        const int32_t block[16] = {0, 0, value};
        kroiFLCEncode4x4_JPEGXR_32s1u_C1R(block, 16, unused, &out.next, &out.buffer, &out.count, modelBits, 0, 0);
        EXPECT_EQ(out.bits(), bits + std::string(14 * modelBits, '0'));
    }
    for (const bool sign : {false, true}) {
        Output out(32);
        // Five pending zero bits come first, so the codes don't start at a byte boundary.
        out.count = 5;
        const int32_t unused[16] = {};
        // Bit 0 is the flag for a sign: with it each word gives 3 bits, without it 2, and the
        // higher bits must not spill into the neighbours.
        const std::vector<uint32_t> words(16, ~0u - !sign);
        kroiFLCEncode4x4_JPEGXR_32s1u_C1R(unused, 16, words.data(), &out.next, &out.buffer, &out.count, 2, 0, 1);
        EXPECT_EQ(out.bits(), "00000" + std::string(15 * (2 + sign), '1'));
    }
}

TEST(JpegXrCoefficients, Adaptation) {
    using namespace kro::common::jpegxr;
    const struct {
        AdaptiveVLCTable before, after;
    } cases[] = {{{1, -8, 8}, {1, -8, 8}},   {{1, -9, 99}, {0, 0, 0}},   {{1, 0, 9}, {2, 0, 0}},
                 {{0, -99, 8}, {0, -64, 8}}, {{3, -8, 99}, {3, -8, 64}}, {{2, -64, 9}, {1, 0, 0}}};
    // A low discriminant under -8 moves to the table below and a high one over 8 to the table
    // above, and both then restart at 0. If both are past their limits, the low one wins, as in
    // the last case. At the first or last table there is nowhere to go, so the value is limited to
    // -64 or 64.
    for (const auto &[before, after] : cases)
        for (int group : {kLowPass, kHighPass}) {
            State state;
            AdaptiveVLCTable &table = static_cast<VLCState *>(state)->tables[group][1];
            table = before;
            // The two groups are 0 and 1, so this adapts the other group, which must leave the
            // table alone.
            kroiVLCAdapt_JPEGXR(state, !group);
            EXPECT_EQ(std::memcmp(&table, &before, sizeof table), 0);
            kroiVLCAdapt_JPEGXR(state, group);
            EXPECT_EQ(std::memcmp(&table, &after, sizeof table), 0)
                << before.codeTable << ' ' << before.discriminantLow;
        }
}

// Without a reset the first coefficient outgrows the DC coefficient's count, which must not cost that its place.
TEST(JpegXrCoefficients, StayInStepWithoutResets) {
    // Neither side adapts or resets in the loops below. If the two scan orders drifted apart, the
    // single 1 would be decoded at another place.
    State encoder, decoder;
    Output out(33000 * 2);
    int16_t block[16] = {};
    block[2] = 1;  // first in scan order 1
    int32_t count;
    kroiVLCScanSet_JPEGXR(encoder, 1);
    kroiVLCScanSet_JPEGXR(decoder, 1);
    for (int i = 0; i < 33000; i++)
        kroiVLCEncode4x4_JPEGXR_16s1u_C1R(block, 8, 0, 0, &out.next, &out.buffer, &out.count, &count, encoder);
    const auto data = out.data();
    Input in(data);
    for (int i = 0; i < 33000; i++) {
        int16_t decoded[16] = {};
        kroiVLCDecode4x4_JPEGXR_1u16s_C1R(&in.next, &in.buffer, &in.count, 1, decoded, 8, 0, &count, decoder);
        ASSERT_EQ(std::memcmp(decoded, block, sizeof block), 0) << i;
    }
}

// Two records get the same blocks. Halfway, one is replaced by its copy and the original is
// overwritten, so the copy can only go on correctly if the record holds no pointers into itself.
TEST(JpegXrCoefficients, CopiedState) {
    State original, control;
    Output a(5000), b(5000);
    const auto encode = [](State &state, Output &out) {
        for (int i = 0; i < 100; i++) {
            int16_t block[16] = {};
            // The index stays within 1 to 15 and never touches the DC coefficient. The first block
            // is empty, as i is 0.
            block[i * i % 15 + 1] = i;
            int32_t count;
            kroiVLCEncode4x4_JPEGXR_16s1u_C1R(block, 8, 0, 0, &out.next, &out.buffer, &out.count, &count, state);
        }
    };
    encode(original, a);
    encode(control, b);
    State copy(original);
    std::fill(original.record.begin(), original.record.end(), 0xAAAAAAAA);
    encode(copy, a);
    encode(control, b);
    EXPECT_EQ(a.bits(), b.bits());
}

TEST(JpegXrCoefficients, LargestLevels) {
    // The limit applies to the level after the model bits are taken off. INT32_MIN has magnitude
    // 2^31, too much as it is, but one model bit halves it to 2^30, which is within kLargest.
    const struct {
        int32_t value;
        uint32_t modelBits;
        KroStatus status;
    } cases[] = {{kLargest, 0, kroStatusOk},
                 {-kLargest, 0, kroStatusOk},
                 {kLargest + 1, 0, kroStatusOutOfRange},
                 {-kLargest - 1, 0, kroStatusOutOfRange},
                 {INT32_MIN, 0, kroStatusOutOfRange},
                 {INT32_MIN, 1, kroStatusOk},
                 {INT32_MIN, 15, kroStatusOk}};
    for (const auto &[value, modelBits, status] : cases) {
        SCOPED_TRACE(value);
        State state, decoder;
        const auto before = state.record;
        Output out(96);
        int32_t block[16] = {}, decoded[16] = {}, count = -1;
        block[1] = value;
        ASSERT_EQ(kroiVLCEncode4x4_JPEGXR_32s1u_C1R(block, 16, 0, modelBits, &out.next, &out.buffer, &out.count, &count,
                                                    state),
                  status);
        // A refused block must leave no trace in record, stream or count, so a caller can go on
        // from there.
        if (status != kroStatusOk) {
            EXPECT_EQ(state.record, before);
            EXPECT_EQ(out.bits(), "");
            EXPECT_EQ(count, -1);
            continue;
        }
        const auto data = out.data();
        Input in(data);
        ASSERT_EQ(kroiVLCDecode4x4_JPEGXR_1u32s_C1R(&in.next, &in.buffer, &in.count, 1 << modelBits, decoded, 16, 0,
                                                    &count, decoder),
                  kroStatusOk);
        EXPECT_EQ(decoded[1], value);
    }
}

TEST(JpegXrCoefficients, UnfitPairs) {
    // The formats have 6, 14 and 15 places, and each pair takes its run plus one. In 4:2:0, {0, 1}
    // fills place 0 and a run of 5 then leads to place 6, one too far, though the same run fits at
    // the start. INT32_MAX as a run would overflow a sum of places that isn't checked first.
    const struct {
        int format, count;
        Pairs pairs;
    } cases[] = {
        {420, -1, {{0, 1}}},        {444, -1, {{0, 1}}},        {444, 1, {{-1, 1}}},
        {444, 1, {{0, 0}}},         {444, 1, {{15, 1}}},        {422, 1, {{14, 1}}},
        {420, 1, {{6, 1}}},         {420, 2, {{0, 1}, {5, 1}}}, {444, 1, {{0, kLargest + 1}}},
        {444, 1, {{0, INT32_MIN}}}, {444, 1, {{INT32_MAX, 1}}}, {444, 16, Pairs(16, {0, 1})},
        {420, 7, Pairs(6, {0, 1})},
    };
    for (const auto &[format, count, pairs] : cases) {
        State state;
        const auto before = state.record;
        Output out(1);
        // The list is only as long as the pairs given, so a count of 7 with 6 pairs must be
        // refused before the seventh is read.
        Guarded<RunLevelPair> list(pairs.size());
        for (size_t i = 0; i < pairs.size(); i++) list.set(i, pairs[i]);
        EXPECT_EQ(encodeDC(format, list.data(), count, out, state), kroStatusOutOfRange);
        EXPECT_EQ(state.record, before);
        EXPECT_EQ(out.bits(), "");
    }
    // An empty list is valid and writes nothing.
    State state;
    Output out(1);
    const RunLevelPair unused{};
    for (int format : {420, 422, 444}) EXPECT_EQ(encodeDC(format, &unused, 0, out, state), kroStatusOk);
    EXPECT_EQ(out.bits(), "");
}

// Runs past the end of the block.
TEST(JpegXrCoefficients, OverlongRuns) {
    // In 4:2:0 a run of 5 ends in 00010, the last that fits six places; 00011 goes past them. That
    // is no error status: the values stay 0 and count is -1, but all 10 bits are consumed, 32 - 10
    // = 22 being left.
    State state;
    int32_t dst[16] = {}, count = -1;
    const auto lowPass = fromBits("0010 0 00011");
    Input in(lowPass);
    ASSERT_EQ(decodeDC(420, in, dst, &count, state), kroStatusOk);
    EXPECT_EQ(count, -1);
    EXPECT_EQ(in.count, 16u - 10 + 16);
    for (int32_t v : dst) EXPECT_EQ(v, 0);

    // Here the first coefficient is stored and the second falls outside the block. count is then
    // 16 though a single value isn't 0, so a caller can tell it from a regular count of at most
    // 15.
    const auto highPass = fromBits("00001 0 01 00001 000101");
    in = Input(highPass);
    ASSERT_EQ(kroiVLCDecode4x4_JPEGXR_1u32s_C1R(&in.next, &in.buffer, &in.count, 5, dst, 16, 0, &count, state),
              kroStatusOk);
    EXPECT_EQ(count, 16);
    EXPECT_EQ(in.count, 32u - 19 + 16);
    EXPECT_EQ(std::count(dst, dst + 16, 0), 15);
}

// A decoder reads at most 110 bytes, one for flexbits 32, whatever they hold.
TEST(JpegXrCoefficients, DamagedData) {
    // One record serves all the calls, so damaged data also meets tables and scan orders that
    // earlier damage has changed.
    State state;
    for (int i = 0; i < 20000; i++) {
        const int function = randomBetween(0, 6), set = randomBetween(0, 1), zeros = randomBetween(0, 3);
        // The buffer has exactly the size a decoder may read, so that a memory checker notices any
        // byte more. For flexbits, 15 coefficients of 15 bits and a sign are 240 bits, or 30
        // bytes, which leaves one word for reading ahead.
        const size_t size = function < 5 ? 110 : 32;
        const std::unique_ptr<uint8_t[]> data(new uint8_t[size]);
        // In about a quarter of the rounds two random bytes are combined, which makes ones rarer
        // and so favours codes that start with many zeros.
        for (size_t k = 0; k < size; k++) data[k] = randomBetween(0, 255) & (zeros == 3 ? randomBetween(0, 255) : 255);
        Input in({});
        in.next = reinterpret_cast<const uint16_t *>(data.get());
        in.count = randomBetween(0, 32);  // zeros that the caller has read
        Guarded<int32_t> dst(function == 0 ? 6 : function == 1 ? 14 : 16);
        Guarded<int16_t> dst16(16);
        int32_t count;
        const int formats[] = {420, 422, 444, 445};
        KroStatus status;
        if (function < 3)
            status = decodeDC(formats[function + (function == 2 && set)], in, dst.data(), &count, state);
        else if (function == 3)
            status = kroiVLCDecode4x4_JPEGXR_1u32s_C1R(&in.next, &in.buffer, &in.count, 99999, dst.data(), 16, set,
                                                       &count, state);
        else if (function == 4)
            status = kroiVLCDecode4x4_JPEGXR_1u16s_C1R(&in.next, &in.buffer, &in.count, 999, dst16.data(), 8, set,
                                                       &count, state);
        else
            status = kroiFLCDecode4x4_JPEGXR_1u16s_C1IR(&in.next, &in.buffer, &in.count, dst16.data(), 8,
                                                        randomBetween(0, 15), 999, function == 5);
        // Damage is never reported as a status, whatever the bits are.
        ASSERT_EQ(status, kroStatusOk);
        if (i % 10 == 0) kroiVLCAdapt_JPEGXR(state, i / 10 % 2);
        if (i % 100 == 0) kroiVLCScanSet_JPEGXR(state, i / 100 % 3);
    }
}

// The longest codes that the tables offer, in blocks that are as full as they can be.
TEST(JpegXrCoefficients, LongestBlocks) {
    using namespace kro::common::jpegxr;
    // The tables are set by hand, because adaptation would need many blocks to get there.
    State state;
    AdaptiveVLCTable *tables = static_cast<VLCState *>(state)->tables[kHighPass];
    tables[0].codeTable = kFirstIndexCodes + 4;
    tables[1].codeTable = kIndexCodes;
    tables[kLevelTables].codeTable = kLevelCodes + 1;

    // A sign, the escape code and the longest suffix: 1 + 6 + 9 + 29 = 45 bits for kLargest.
    const std::string level = "0 000001 1111 11 111 " + std::string(29, '1');
    std::string bits = "00000000" + level + "0001111";  // a run of 14, and places start anew behind the last one
    for (int k = 0; k < 14; k++) bits += "00001" + level;
    bits += "111" + level + "1" + level;
    auto data = fromBits(bits);
    // Cut to the most that may be read, without the usual spare bytes, so that the buffer ends
    // where the decoder has to stop.
    data.resize(110);
    data.shrink_to_fit();
    Input in(data);
    int32_t block[16], count;
    ASSERT_EQ(kroiVLCDecode4x4_JPEGXR_1u32s_C1R(&in.next, &in.buffer, &in.count, 1, block, 16, 0, &count, state),
              kroStatusOk);
    // One coefficient in front, 14 in the loop and two at the end are 17, one more than the block
    // has places.
    EXPECT_EQ(count, 17);
    // The codes take 60 + 14 * 50 + 94 = 854 bits. After 108 bytes just 10 bits would be left in
    // the buffer, so one more word is fetched, which makes 110.
    EXPECT_EQ(reinterpret_cast<const uint8_t *>(in.next) - data.data(), 110);
    for (int32_t v : block) EXPECT_EQ(v, kLargest);

    // An encoder writes at most 96 bytes, one for flexbits 32.
    tables[2].codeTable = kIndexCodes;
    tables[kLevelTables + 1].codeTable = kLevelCodes + 1;
    Output out(96), flexbits(32);
    // A full buffer at the start is the worst case, as these 32 bits have to be written too. For
    // the flexbits, 32 + 15 * 16 = 272 bits make 32 bytes and leave 16 bits pending.
    out.count = flexbits.count = 32;
    ASSERT_EQ(kroiVLCEncode4x4_JPEGXR_32s1u_C1R(block, 16, 0, 0, &out.next, &out.buffer, &out.count, &count, state),
              kroStatusOk);
    EXPECT_EQ(out.written(), 96u);
    const uint32_t unused[16] = {};
    ASSERT_EQ(kroiFLCEncode4x4_JPEGXR_32s1u_C1R(block, 16, unused, &flexbits.next, &flexbits.buffer, &flexbits.count,
                                                15, 0, 0),
              kroStatusOk);
    EXPECT_EQ(flexbits.written(), 32u);
}

TEST(JpegXrCoefficients, Checks) {
    State state;
    int32_t size;
    EXPECT_EQ(kroiVLCGetStateSize_JPEGXR(nullptr), kroStatusNullPointer);
    EXPECT_EQ(kroiVLCGetStateSize_JPEGXR(&size), kroStatusOk);
    EXPECT_EQ(size, 1780);
    EXPECT_EQ(kroiVLCInit_JPEGXR(nullptr), kroStatusNullPointer);
    // The null record comes with a wrong number as well, so the pointer must be checked first.
    // Adaptation takes groups 0 and 1, the scan functions 0 to 2.
    for (auto f : {kroiVLCAdapt_JPEGXR, kroiVLCScanSet_JPEGXR, kroiVLCScanReset_JPEGXR}) {
        EXPECT_EQ(f(nullptr, 9), kroStatusNullPointer);
        EXPECT_EQ(f(state, -1), kroStatusOutOfRange);
        EXPECT_EQ(f(state, f == kroiVLCAdapt_JPEGXR ? 2 : 3), kroStatusOutOfRange);
    }

    // One argument after another is wrong.
    int32_t block[16] = {}, count;
    // The buffer holds 32 bits, so 33 is the first count that can't be true.
    uint32_t flexbits[16] = {}, buffer = 0, bits = 0, tooMany = 33;
    RunLevelPair pair{0, 1}, pairs[15];
    uint8_t bytes[200] = {}, *next = bytes, *none = nullptr;
    const uint16_t *source = reinterpret_cast<uint16_t *>(bytes), *noSource = nullptr;
    const auto expect = [](KroStatus status, std::initializer_list<KroStatus> results) {
        for (KroStatus r : results) EXPECT_EQ(r, status) << "call " << &r - results.begin();
    };
    const auto encode = kroiVLCEncode4x4Flex_JPEGXR_32s1u_C1R;
    const auto decode = kroiVLCDecode4x4_JPEGXR_1u32s_C1R;
    const auto encodeDC = kroiVLCEncodeDC444_JPEGXR_32s1u;
    const auto decodeDC = kroiVLCDecodeDC444_JPEGXR_1u32s;
    const auto encodeFlexbits = kroiFLCEncode4x4_JPEGXR_32s1u_C1R;
    const auto decodeFlexbits = kroiFLCDecode4x4_JPEGXR_1u32s_C1IR;
    const auto scan = kroiVLCScan4x4DC_JPEGXR_32s;
    // Most of these calls also have a number out of range, such as 2 for the code set, 16 model
    // bits or 33 bits in the buffer. Null pointers must win over all of them.
    expect(kroStatusNullPointer, {encode(nullptr, 16, 2, 0, 0, flexbits, &next, &buffer, &bits, &count, state),
                                  encode(block, 16, 2, 0, 0, nullptr, &next, &buffer, &bits, &count, state),
                                  encode(block, 16, 2, 0, 0, flexbits, nullptr, &buffer, &bits, &count, state),
                                  encode(block, 16, 2, 0, 0, flexbits, &none, &buffer, &bits, &count, state),
                                  encode(block, 16, 2, 0, 0, flexbits, &next, nullptr, &bits, &count, state),
                                  encode(block, 16, 2, 0, 0, flexbits, &next, &buffer, nullptr, &count, state),
                                  encode(block, 16, 2, 0, 0, flexbits, &next, &buffer, &tooMany, nullptr, state),
                                  encode(block, 16, 2, 0, 0, flexbits, &next, &buffer, &tooMany, &count, nullptr),
                                  decode(&noSource, &buffer, &bits, 1, block, 16, 2, &count, state),
                                  decode(&source, &buffer, &tooMany, 1, nullptr, 16, 2, &count, state),
                                  decode(&source, &buffer, &tooMany, 1, block, 16, 2, nullptr, state),
                                  decode(&source, &buffer, &tooMany, 1, block, 16, 2, &count, nullptr),
                                  encodeDC(nullptr, 1, 2, &next, &buffer, &bits, state),
                                  encodeDC(&pair, 1, 2, &none, &buffer, &bits, state),
                                  encodeDC(&pair, 1, 2, &next, &buffer, &bits, nullptr),
                                  decodeDC(&source, &buffer, &bits, nullptr, 2, &count, state),
                                  decodeDC(&source, &buffer, &bits, block, 2, nullptr, state),
                                  decodeDC(&source, &buffer, &bits, block, 2, &count, nullptr),
                                  encodeFlexbits(nullptr, 16, flexbits, &next, &buffer, &bits, 16, 0, 1),
                                  encodeFlexbits(block, 16, nullptr, &next, &buffer, &bits, 16, 0, 0),
                                  decodeFlexbits(&source, &buffer, &bits, nullptr, 16, 16, 1, 0),
                                  scan(nullptr, 16, flexbits, pairs, &count, state),
                                  scan(block, 0, nullptr, pairs, &count, state),
                                  scan(block, 16, flexbits, nullptr, &count, state),
                                  scan(block, 16, flexbits, pairs, nullptr, state),
                                  scan(block, 16, flexbits, pairs, &count, nullptr)});
    // The first values past the ranges: 2 and -1 for the code set, and 16 for model bits and trim.
    expect(kroStatusOutOfRange,
           {encode(block, 16, 2, 0, 0, flexbits, &next, &buffer, &bits, &count, state),
            encode(block, 16, 0, 16, 0, flexbits, &next, &buffer, &bits, &count, state),
            encode(block, 16, 0, 0, 16, flexbits, &next, &buffer, &bits, &count, state),
            encode(block, 16, 0, 0, 0, flexbits, &next, &buffer, &tooMany, &count, state),
            decode(&source, &buffer, &bits, 1, block, 16, -1, &count, state),
            decode(&source, &buffer, &tooMany, 1, block, 16, 0, &count, state),
            encodeDC(&pair, 1, 2, &next, &buffer, &bits, state), encodeDC(&pair, 1, 0, &next, &buffer, &tooMany, state),
            decodeDC(&source, &buffer, &bits, block, 2, &count, state),
            decodeDC(&source, &buffer, &tooMany, block, 0, &count, state),
            encodeFlexbits(block, 16, flexbits, &next, &buffer, &bits, 16, 0, 1),
            encodeFlexbits(block, 16, flexbits, &next, &buffer, &bits, 0, 16, 1),
            encodeFlexbits(block, 16, flexbits, &next, &buffer, &tooMany, 0, 0, 1),
            decodeFlexbits(&source, &buffer, &bits, block, 16, 16, 1, 0),
            decodeFlexbits(&source, &buffer, &tooMany, block, 16, 0, 1, 0),
            scan(block, 16, flexbits, pairs, &count, state)});
    // The refused calls shared these pointers, and none may have moved them.
    EXPECT_EQ(next, bytes);
    EXPECT_EQ(source, reinterpret_cast<uint16_t *>(bytes));
    // The most bits that there may be.
    expect(kroStatusOk, {encodeFlexbits(block, 16, flexbits, &next, &buffer, &bits, 15, 15, 1),
                         scan(block, 15, flexbits, pairs, &count, state)});
}

}  // namespace

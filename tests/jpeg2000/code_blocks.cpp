/*
 * Encodes code blocks as JPEG 2000 does and decodes them again, to check samples, bytes, rates,
 * distortions and statuses. Samples carry their sign in bit 31 and their magnitude below it. An
 * Encoder loads them, and its store gathers the code and the lengths of its segments in a Coded;
 * decode, or the progressive calls on a DecodeCBProgrState, turns that back into samples.
 * Progressive decoding needs a fixed order: attach a destination, set the pass counter, then step
 * once for each segment. What an Encoder reports belongs to its last load.
 */
#include <climits>
#include <cmath>

#include "testing.h"

namespace {

// Options from 0 to 31 give each combination of the five lowest style bits.
constexpr int kTerminations = 3, kStyles = 32;

// The code of one block with what a decoder has to be told about it. As store fills it, the
// lengths in segments follow the order of the code and add up to bytes.size().
struct Coded {
    std::vector<uint8_t> bytes;
    std::vector<int32_t> segments;
    int32_t planes, passes;  // planes above the lowest one coded
};

// Owns the encoder state from construction to destruction, so it must not be copied. A load has to
// come before store, rate or distortion, which read what that load left in the state.
class Encoder {
  public:
    explicit Encoder(ImageSize largest) { EXPECT_EQ(kroiEncodeInitAlloc_JPEG2K(&state, largest), kroStatusOk); }
    ~Encoder() { EXPECT_EQ(kroiEncodeFree_JPEG2K(state), kroStatusOk); }

    KroStatus load(const int32_t *samples, int32_t step, ImageSize size, int32_t subband, int32_t magBits,
                   int32_t termination, int32_t options) {
        return kroiEncodeLoadCodeBlock_JPEG2K_32s_C1R(samples, step, size, state, subband, magBits, termination, 0,
                                                      options, &significant, &passes, &segments);
    }
    // Takes the code in pieces of at most `room` bytes.
    Coded store(int32_t magBits, int32_t room = INT_MAX) {
        // significant counts the bits from bit 0 up to the highest one set in the block, and the
        // lowest 31 - magBits of them aren't coded. For 42 << 25 and 6 bits that makes 31 - 31 + 6
        // = 6 planes. A block that lies wholly below the coded planes would come out negative,
        // hence the floor of 0.
        Coded c{{}, {}, std::max(significant - 31 + magBits, 0), passes};
        // length goes in as the room in piece and comes back as the number of bytes written, and
        // more turns 0 with the last piece. The cap of 100000 keeps the default room from becoming
        // an allocation of 2 GiB.
        for (int32_t more = 1; more;) {
            std::vector<uint8_t> piece(std::min(room, 100000));
            int32_t length = static_cast<int32_t>(piece.size());
            EXPECT_EQ(kroiEncodeStoreBits_JPEG2K_1u(piece.data(), &length, state, &more), kroStatusOk);
            c.bytes.insert(c.bytes.end(), piece.begin(), piece.begin() + length);
        }
        for (int32_t i = 0; i < segments; i++) {
            uint32_t length = 0;
            EXPECT_EQ(kroiEncodeGetTermPassLen_JPEG2K(state, i, &length), kroStatusOk);
            c.segments.push_back(static_cast<int32_t>(length));
        }
        return c;
    }
    Coded encode(const std::vector<int32_t> &samples, ImageSize size, int32_t magBits, int32_t termination,
                 int32_t options) {
        EXPECT_EQ(load(samples.data(), 4 * size.width, size, 0, magBits, termination, options), kroStatusOk);
        return store(magBits);
    }
    // Passes count from 0 here, so the last one is passes - 1.
    int32_t rate(int32_t pass) const {
        int32_t rate = -1;
        EXPECT_EQ(kroiEncodeGetRate_JPEG2K(state, pass, &rate), kroStatusOk);
        return rate;
    }
    double distortion(int32_t pass) const {
        double distortion = -1;
        EXPECT_EQ(kroiEncodeGetDist_JPEG2K(state, pass, &distortion), kroStatusOk);
        return distortion;
    }

    EncodeCBState *state = nullptr;
    // Set by load, and without a value before the first one.
    int32_t significant, passes, segments;
};

// The work buffer lies at a multiple of 4 that isn't one of 8.
struct WorkBuffer {
    explicit WorkBuffer(ImageSize size) : bytes(sizeFor(size), 4) {}
    // Static because it runs for the initializer of bytes, before the object is complete.
    static int32_t sizeFor(ImageSize size) {
        int32_t n = 0;
        EXPECT_EQ(kroiDecodeGetBufSize_JPEG2K(size, &n), kroStatusOk);
        return n;
    }
    operator DecodeCBProgrState *() { return reinterpret_cast<DecodeCBProgrState *>(bytes.data()); }
    Guarded<uint8_t> bytes;
};

// Decodes into a block of its own. The code is copied, so that reads past its end are found.
std::vector<int32_t> decode(const Coded &c, ImageSize size, int32_t style, KroStatus expected = kroStatusOk) {
    Guarded<uint8_t> code(c.bytes.size());
    for (size_t i = 0; i < c.bytes.size(); i++) code.set(i, c.bytes[i]);
    std::vector<int32_t> samples(static_cast<size_t>(size.width) * size.height), segments = c.segments;
    segments.push_back(0);  // never read, but data() mustn't be null
    WorkBuffer work(size);
    // The status is checked with EXPECT, so the samples come back even from a damaged block.
    EXPECT_EQ(kroiDecodeCodeBlock_JPEG2K_1u32s_C1R(code.data(), samples.data(), 4 * size.width, size, 0, c.planes,
                                                   c.passes, segments.data(), static_cast<int32_t>(c.segments.size()),
                                                   style, nullptr, work),
              expected);
    return samples;
}

// Magnitudes of up to `bits` bits, aligned to the highest of `magBits` planes.
std::vector<int32_t> randomBlock(ImageSize size, int32_t bits, int32_t magBits) {
    std::vector<int32_t> samples(static_cast<size_t>(size.width) * size.height);
    // One density holds for the whole block, so between a tenth and all of its samples get a
    // value. Each picks its number of bits before its magnitude, which makes small values as
    // common as large ones.
    const int32_t density = randomBetween(1, 10);
    for (int32_t &v : samples) {
        const uint32_t magnitude =
            randomBetween(1, 10) <= density ? randomBetween<uint32_t>(0, (1u << randomBetween(1, bits)) - 1) : 0;
        // The magnitude ends just below the sign: with magBits 6, 42 becomes 42 << 25. The sign is
        // drawn even for a magnitude of 0, so blocks also hold bare sign bits, which
        // expectedSample turns into a plain 0.
        v = static_cast<int32_t>(magnitude << (31 - magBits) | randomBetween(0u, 1u) << 31);
    }
    return samples;
}

// What a decoder makes of a sample.
int32_t expectedSample(int32_t source, int32_t magBits) {
    // Undoes the alignment of randomBlock: with magBits 6, INT_MIN | 5 << 25 becomes INT_MIN | 5.
    const uint32_t magnitude = (source & 0x7FFFFFFF) >> (31 - magBits);
    return static_cast<int32_t>(magnitude | (magnitude ? source & 0x80000000 : 0));
}

}  // namespace

TEST(CodeBlocks, RoundTripInEveryStyle) {
    Encoder encoder({64, 64});
    for (int i = 0; i < 6 * kStyles * kTerminations; i++) {
        // The 96 pairs of options and termination come round six times. As 7 and 5 share no factor
        // with 96, the larger sizes and deeper blocks fall on different pairs from round to round.
        const int32_t options = i % kStyles, termination = i / kStyles % kTerminations, subband = randomBetween(0, 3);
        const ImageSize size = {randomBetween(1, i % 7 ? 12 : 64), randomBetween(1, i % 7 ? 12 : 64)};
        const int32_t bits = randomBetween(1, i % 5 ? 12 : 31), magBits = randomBetween(bits, 31);
        SCOPED_TRACE(testing::Message() << size.width << " x " << size.height << ", options " << options
                                        << ", termination " << termination << ", " << magBits << " bits");
        const std::vector<int32_t> block = randomBlock(size, bits, magBits);
        // The step needn't be a multiple of 4, so rows may lie at any address and are copied in
        // and out with memcpy.
        const int32_t step = 4 * size.width + randomBetween(0, 5), offset = randomBetween(0, 5);
        Guarded<uint8_t> src(step * (size.height - 1) + 4 * size.width, offset), dst(src.size(), offset + 1);
        for (int y = 0; y < size.height; y++)
            std::memcpy(src.data() + y * step, &block[y * size.width], 4 * size.width);
        ASSERT_EQ(
            encoder.load(reinterpret_cast<int32_t *>(src.data()), step, size, subband, magBits, termination, options),
            kroStatusOk);
        const Coded c = encoder.store(magBits, randomBetween(1, 100));
        size_t total = 0;
        // The segments have to cover the code exactly, and none may end with 0xFF. An empty one
        // has no last byte to look at.
        for (const int32_t length : c.segments) {
            total += length;
            if (length) ASSERT_NE(c.bytes[total - 1], 0xFF);
        }
        ASSERT_EQ(total, c.bytes.size());
        // In a JPEG 2000 codestream 0xFF followed by a byte above 0x8F is a marker, so coded data
        // must not contain such a pair.
        for (size_t k = 1; k < c.bytes.size(); k++) ASSERT_FALSE(c.bytes[k - 1] == 0xFF && c.bytes[k] > 0x8F);

        Guarded<uint8_t> code(c.bytes.size());
        for (size_t k = 0; k < c.bytes.size(); k++) code.set(k, c.bytes[k]);
        std::vector<int32_t> segments = c.segments;
        segments.push_back(0);
        WorkBuffer work(size);
        // The predictable termination leaves an ending that the decoder can verify, so the check
        // is asked for with that one alone.
        const int32_t style = options | (termination == kroCbTermPredictable ? kroCbCheckTermination : 0);
        ASSERT_EQ(kroiDecodeCodeBlock_JPEG2K_1u32s_C1R(code.data(), reinterpret_cast<int32_t *>(dst.data()), step, size,
                                                       subband, c.planes, c.passes, segments.data(),
                                                       static_cast<int32_t>(c.segments.size()), style, nullptr, work),
                  kroStatusOk);
        for (int y = 0; y < size.height; y++)
            for (int x = 0; x < size.width; x++) {
                int32_t v;
                std::memcpy(&v, dst.data() + y * step + 4 * x, 4);
                ASSERT_EQ(v, expectedSample(block[y * size.width + x], magBits)) << x << ", " << y;
            }
    }
}

// The promise of the rates: so many bytes are enough for a pass and those before.
TEST(CodeBlocks, CutsAfterAnyPass) {
    Encoder encoder({64, 64});
    for (int i = 0; i < 100; i++) {
        const ImageSize size = {randomBetween(1, 40), randomBetween(1, 40)};
        // With these options each pass has a segment of its own, so taking fewer passes also means
        // taking fewer segments. Otherwise the block is one segment, and only its length is cut.
        const int32_t termination = i % kTerminations, options = i % 2 ? kroCbBypass | kroCbTermEachPass : 0;
        const Coded whole = encoder.encode(randomBlock(size, 10, 10), size, 10, termination, options);
        int32_t previous = 0;
        for (int32_t passes = 1; passes <= whole.passes; passes++) {
            Coded c = whole;
            c.passes = passes;
            if (options) c.segments.resize(passes);
            // The reference comes from the first passes with the later bytes still present;
            // cutting the code to the rate afterwards must not change a sample.
            const std::vector<int32_t> expected = decode(c, size, options);
            // The highest plane has only a clean-up pass, the ones below it have three. With 4
            // planes, the first pass is in plane 3, the next three in plane 2 and those up to the
            // seventh in plane 1.
            const int32_t lastPlane = c.planes - 1 - (passes + 1) / 3;
            if (!options)  // what isn't known stays 0
                for (const int32_t v : expected) ASSERT_EQ(v & ((1 << lastPlane) - 1), 0);
            const int32_t rate = encoder.rate(passes - 1);
            ASSERT_GE(rate, previous);
            ASSERT_LE(rate, static_cast<int32_t>(whole.bytes.size()));
            previous = rate;
            if (rate) ASSERT_NE(c.bytes[rate - 1], 0xFF);
            c.bytes.resize(rate);
            int32_t rest = rate;
            // Shortens the lengths from the front to what the rate leaves: 10 bytes over lengths
            // of 6 and 8 become 6 and 4.
            for (int32_t &length : c.segments) rest -= length = std::min(length, rest);
            ASSERT_EQ(decode(c, size, options), expected) << passes << " of " << whole.passes << " passes";
        }
    }
}

TEST(CodeBlocks, ReportsDistortion) {
    forEachVariant([](int) {
        Encoder encoder({1, 4});
        const std::vector<int32_t> five = {5};
        encoder.encode(five, {1, 1}, 31, 0, 0);
        EXPECT_EQ(encoder.significant, 3);
        ASSERT_EQ(encoder.passes, 7);
        // The squared error that is gone after each pass, out of 5 * 5 = 25. Pass 0 finds the bit
        // worth 4 and takes the middle of 4 to 8, which is 6 and leaves 1. Pass 2 narrows that to
        // 4 to 6, whose middle 5 leaves 0. Pass 5 settles the last bit, but the middle of 5 to 6
        // is 5.5, which brings back 0.25.
        const double expected[] = {24, 24, 25, 25, 25, 24.75, 24.75};
        for (int pass = 0; pass < 7; pass++) EXPECT_EQ(encoder.distortion(pass), expected[pass]) << pass;
        // With this option a magnitude known down to the last plane counts as exact, not as the
        // middle of a range, so the 0.25 is gone.
        encoder.encode(five, {1, 1}, 31, 0, kroCbExactLastPlane);
        EXPECT_EQ(encoder.distortion(6), 25);
    });

    // Exactly known samples leave no error, so all passes together take away all that there was.
    Encoder encoder({64, 64});
    const std::vector<int32_t> block = randomBlock({64, 64}, 6, 6);
    encoder.encode(block, {64, 64}, 6, 0, kroCbExactLastPlane);
    double energy = 0;
    // Shifting by 31 - 6 = 25 gives magnitudes in units of the lowest coded plane. The sum is a
    // whole number that a double holds exactly, so it can be compared without a tolerance.
    for (const int32_t v : block) energy += std::pow((v & 0x7FFFFFFF) >> 25, 2);
    EXPECT_EQ(encoder.distortion(encoder.passes - 1), energy);
}

TEST(CodeBlocks, EncodesKnownBytes) {
    Encoder encoder({8, 8});
    const std::vector<int32_t> sixtyThree(8, 63);
    // Plain bits that end with 0xFF get another byte.
    const Coded raw = encoder.encode(sixtyThree, {8, 1}, 31, kroCbTermNormal, kroCbBypass);
    EXPECT_EQ(raw.bytes, (std::vector<uint8_t>{0x02, 0x91, 0xFF, 0x2A, 0xFF, 0x2A}));

    // Planes that a sample doesn't have are neither coded nor missed.
    const Coded all = encoder.encode(sixtyThree, {8, 1}, 31, 0, 0);
    // Only the bytes are compared, because store works out planes from magBits and that number
    // grows with it.
    for (const int32_t magBits : {32, 37, 1000})
        EXPECT_EQ(encoder.encode(sixtyThree, {8, 1}, magBits, 0, 0).bytes, all.bytes) << magBits;
    // A magBits of 9 codes bits 30 to 22, and 63 lies wholly below them. Like counts of 0 and less
    // it yields no pass, but no error either.
    for (const int32_t magBits : {0, -1, INT_MIN, 9}) {
        EXPECT_EQ(encoder.load(sixtyThree.data(), 32, {8, 1}, 0, magBits, 0, 0), kroStatusOk);
        EXPECT_EQ(encoder.passes, 0) << magBits;
    }

    // A segment of plain bits that ends with a whole byte needs no more.
    EXPECT_EQ(encoder.encode({42 << 25}, {1, 1}, 6, kroCbTermNormal, kroCbBypass | kroCbTermEachPass).bytes,
              (std::vector<uint8_t>{0x03, 0x7F, 0xFF, 0x7F, 0x3F, 0xAA, 0x2A}));

    // INT_MIN is a sign without a magnitude, so there is nothing to code. Without an end after
    // each pass the block still counts as one segment, though an empty one.
    const std::vector<int32_t> signsOnly(8, INT_MIN);
    for (const int32_t options : {0, +kroCbTermEachPass}) {
        encoder.load(signsOnly.data(), 32, {8, 1}, 0, 31, 0, options);
        EXPECT_EQ(encoder.significant, 0);
        EXPECT_EQ(encoder.passes, 0);
        EXPECT_EQ(encoder.segments, options ? 0 : 1);
        EXPECT_TRUE(encoder.store(31).bytes.empty());
    }
}

// The code comes to lie exactly where two intervals meet, as happens once in 900,000 bytes.
TEST(CodeBlocks, DecodesAtTheEdge) {
    const ImageSize size = {21, 4};
    // Two planes make 1 + 3 = 4 passes, all in one segment of 11 bytes. The decoded samples start
    // at bit 0, so they are encoded again with magBits 31 and have to give the same bytes.
    const Coded edge{{0x1A, 0xF9, 0x9F, 0x88, 0xDF, 0xF7, 0x17, 0xC2, 0xCC, 0x33, 0x0F}, {11}, 2, 4};
    EXPECT_EQ(Encoder(size).encode(decode(edge, size, 0), size, 31, 0, 0).bytes, edge.bytes);
}

// Every ending of a segment, the estimated rates, and what a decoder makes of a cut block.
TEST(CodeBlocks, EndsAndCuts) {
    const struct {
        int32_t termination;
        std::vector<uint8_t> bytes;  // a segment for each pass
    } cases[] = {
        {kroCbTermNormal, {0x0F, 0x4C, 0xCF, 0xBF, 0x22, 0x7F, 0x27, 0xD1, 0x1F, 0xFF, 0x7F, 0x9D, 0xBE, 0x01}},
        {kroCbTermShortest, {0x0F, 0x4C, 0xCA, 0xAC, 0x22, 0x6E, 0x27, 0xD0, 0x1C, 0x9D, 0xBE, 0x00}},
        {kroCbTermPredictable,
         {0x0F, 0x4C, 0xAC, 0xCA, 0xAC, 0x22, 0x6E, 0x27, 0xD0, 0x1C, 0x0A, 0x9D, 0xBE, 0xB3, 0x00}},
    };
    const ImageSize size = {4, 4};
    const std::vector<uint32_t> magnitudes = {0, 3, 7, 1, 12, 0, 0, 2, 0, 0, 5, 9, 1, 0, 0, 0};
    const std::vector<size_t> negative = {2, 7, 12};
    std::vector<int32_t> block;
    for (const uint32_t v : magnitudes) block.push_back(static_cast<int32_t>(v << 27));
    for (const size_t i : negative) block[i] |= INT_MIN;
    Encoder encoder(size);
    for (const auto &c : cases) {
        EXPECT_EQ(encoder.encode(block, size, 4, c.termination, kroCbTermEachPass).bytes, c.bytes);
        encoder.encode(block, size, 4, c.termination, 0);
        // Without an end after each pass the 3 * 4 - 2 = 10 passes share one segment, and the
        // estimates are the same for all three terminations.
        for (const auto &[pass, rate] : std::vector<std::pair<int, int>>{{0, 5}, {2, 6}, {4, 8}, {6, 9}, {9, 10}})
            EXPECT_EQ(encoder.rate(pass), rate) << "pass " << pass << ", termination " << c.termination;
    }

    // Without the last two planes. The middle of what a sample may be stays in when asked for, and where the clean-up
    // that came last is a segment of its own.
    const auto cut = [&](int32_t options, int32_t style) {
        Coded c = encoder.encode(block, size, 4, 0, options);
        c.passes = 4;
        return decode(c, size, options | style);
    };
    // Four passes settle the bits worth 8 and 4. Of 7, 12, 5 and 9 that leaves 4, 12, 4 and 8,
    // while 3, 2 and the ones fall to 0 and lose their sign. The open rest spans 4, so its middle
    // adds 2 to each sample that isn't 0.
    const std::vector<int32_t> masked = {0, 0, INT_MIN | 4, 0, 12, 0, 0, 0, 0, 0, 4, 8, 0, 0, 0, 0};
    const std::vector<int32_t> middle = {0, 0, INT_MIN | 6, 0, 14, 0, 0, 0, 0, 0, 6, 10, 0, 0, 0, 0};
    EXPECT_EQ(cut(0, 0), masked);
    EXPECT_EQ(cut(0, kroCbNoFinalMask), middle);
    EXPECT_EQ(cut(kroCbTermEachPass, 0), middle);
}

TEST(CodeBlocks, EncoderChecks) {
    EncodeCBState *state = nullptr;
    EXPECT_EQ(kroiEncodeInitAlloc_JPEG2K(nullptr, {0, 0}), kroStatusNullPointer);
    EXPECT_EQ(kroiEncodeInitAlloc_JPEG2K(&state, {0, 5}), kroStatusBadSize);
    // 65536 * 65536 wraps to 0 in 32 bits, so a size worked out that narrowly would look small
    // instead of failing.
    for (const ImageSize huge : {ImageSize{65536, 65536}, {INT_MAX, INT_MAX}})
        EXPECT_EQ(kroiEncodeInitAlloc_JPEG2K(&state, huge), kroStatusNoMemory);
    EXPECT_EQ(kroiEncodeFree_JPEG2K(nullptr), kroStatusNullPointer);

    Encoder encoder({64, 64});
    // Only the highest magnitude bit is set, so with magBits 1 there is one plane with a single
    // clean-up pass. That is why index 1 is out of range below.
    const std::vector<int32_t> samples(128 * 128, 1 << 30);
    double distortion;
    int32_t rate, length = 0, more;
    uint32_t segment;
    uint8_t byte;
    EXPECT_EQ(kroiEncodeGetDist_JPEG2K(encoder.state, 0, &distortion), kroStatusBadPassIndex);
    EXPECT_EQ(kroiEncodeStoreBits_JPEG2K_1u(&byte, &length, encoder.state, &more), kroStatusBadSize);

    EXPECT_EQ(encoder.load(samples.data(), 512, {128, 128}, 0, 1, 0, 0), kroStatusBadSize);
    // The size is tested before the pointer.
    EXPECT_EQ(encoder.load(nullptr, 512, {0, 1}, 0, 1, 0, 0), kroStatusBadSize);
    EXPECT_EQ(encoder.load(nullptr, 512, {1, 1}, 0, 1, 0, 0), kroStatusNullPointer);
    EXPECT_EQ(encoder.load(samples.data(), 0, {1, 1}, 0, 1, 0, 0), kroStatusBadStep);
    // The limit is on the number of samples, not on each side: 128 * 32 equals 64 * 64. A step of
    // 4 bytes makes the rows overlap, which loading allows.
    for (const ImageSize shape : {ImageSize{128, 32}, {64, 64}})
        EXPECT_EQ(encoder.load(samples.data(), 4, shape, 0, 1, 0, 0), kroStatusOk);
    EXPECT_EQ(encoder.passes, 1);
    EXPECT_EQ(kroiEncodeGetRate_JPEG2K(encoder.state, 1, &rate), kroStatusBadPassIndex);
    EXPECT_EQ(kroiEncodeGetRate_JPEG2K(encoder.state, -1, &rate), kroStatusBadPassIndex);
    EXPECT_EQ(kroiEncodeGetRate_JPEG2K(encoder.state, 0, nullptr), kroStatusNullPointer);
    EXPECT_EQ(kroiEncodeGetTermPassLen_JPEG2K(encoder.state, 1, &segment), kroStatusBadPassIndex);

    DecodeCBProgrState *foreign;
    ASSERT_EQ(kroiDecodeCBProgrInitAlloc_JPEG2K(&foreign, {64, 64}), kroStatusOk);
    // The kind of state is tested before the output pointer, which is null here.
    EXPECT_EQ(kroiEncodeGetRate_JPEG2K(reinterpret_cast<EncodeCBState *>(foreign), 0, nullptr),
              kroStatusContextMismatch);
    kroiDecodeCBProgrFree_JPEG2K(foreign);
}

TEST(CodeBlocks, DecoderChecks) {
    int32_t n = 0;
    const struct {
        ImageSize size;
        int32_t bytes;
    } sizes[] = {{{1, 1}, 484}, {{64, 64}, 10180}, {{3, 5}, 548}};
    for (const auto &s : sizes) {
        EXPECT_EQ(kroiDecodeCBProgrGetStateSize_JPEG2K(s.size, &n), kroStatusOk);
        EXPECT_EQ(n, s.bytes);
    }
    EXPECT_EQ(kroiDecodeGetBufSize_JPEG2K({0, 1}, nullptr), kroStatusBadSize);
    EXPECT_EQ(kroiDecodeGetBufSize_JPEG2K({1, 1}, nullptr), kroStatusNullPointer);
    DecodeCBProgrState *state = nullptr;
    // 65536 * 32768 is 2^31, one more than an int32_t holds. The decoder calls such a size bad,
    // where the encoder reports kroStatusNoMemory for INT_MAX on both sides.
    for (const ImageSize huge : {ImageSize{65536, 32768}, {INT_MAX, INT_MAX}}) {
        EXPECT_EQ(kroiDecodeGetBufSize_JPEG2K(huge, &n), kroStatusBadSize);
        EXPECT_EQ(kroiDecodeCBProgrInitAlloc_JPEG2K(&state, huge), kroStatusBadSize);
    }

    ASSERT_EQ(kroiDecodeCBProgrInitAlloc_JPEG2K(&state, {16, 16}), kroStatusOk);
    // Filled with 7 so that the comparison below shows whether a refused call wrote anything.
    std::vector<int32_t> dst(64 * 64, 7);
    const uint8_t code[] = {0x0A};
    const auto attach = [&](ImageSize size, int32_t planes) {
        return kroiDecodeCBProgrAttach_JPEG2K_32s_C1R(dst.data(), 256, size, state, 0, planes, 0);
    };
    EXPECT_EQ(kroiDecodeCBProgrStep_JPEG2K(nullptr, 1, state), kroStatusNullPointer);
    EXPECT_EQ(kroiDecodeCBProgrStep_JPEG2K(code, 1, state), kroStatusNotAttached);
    // A state in the caller's memory, made ready by Init, acts like an allocated one here: neither
    // can step before an attach.
    WorkBuffer own({16, 16});
    EXPECT_EQ(kroiDecodeCBProgrInit_JPEG2K(own), kroStatusOk);
    EXPECT_EQ(kroiDecodeCBProgrStep_JPEG2K(code, 1, own), kroStatusNotAttached);
    EXPECT_EQ(attach({64, 64}, 5), kroStatusBadSize);
    for (const int32_t planes : {32, 37}) {
        EXPECT_EQ(attach({16, 16}, planes), kroStatusBadArgument);
        EXPECT_EQ(
            kroiDecodeCodeBlock_JPEG2K_1u32s_C1R(code, dst.data(), 256, {16, 16}, 0, planes, 1, &n, 1, 0, nullptr, own),
            kroStatusBadArgument);
    }
    EXPECT_EQ(dst, std::vector<int32_t>(64 * 64, 7));
    // 31 planes are the most that attach takes. With 0 or fewer, attaching and stepping succeed
    // but decode nothing, so the counter stays at 1.
    for (const int32_t planes : {31, 0, INT_MIN}) {
        EXPECT_EQ(attach({1, 1}, planes), kroStatusOk);
        EXPECT_EQ(kroiDecodeCBProgrSetPassCounter_JPEG2K(1, state), kroStatusOk);
        EXPECT_EQ(kroiDecodeCBProgrStep_JPEG2K(code, 1, state), kroStatusOk);
        EXPECT_EQ(kroiDecodeCBProgrGetPassCounter_JPEG2K(state, &n), kroStatusOk);
        EXPECT_EQ(n, planes == 31 ? 0 : 1);
    }
    // The first four bytes identify the state. With them cleared, Free refuses and must release
    // nothing, for the state is used again; putting them back lets the last call free it.
    std::memset(static_cast<void *>(state), 0, 4);
    EXPECT_EQ(kroiDecodeCBProgrFree_JPEG2K(state), kroStatusContextMismatch);
    EXPECT_EQ(kroiDecodeCBProgrStep_JPEG2K(code, 1, state), kroStatusContextMismatch);
    std::memcpy(static_cast<void *>(state), "PAMC", 4);
    EXPECT_EQ(kroiDecodeCBProgrFree_JPEG2K(state), kroStatusOk);
}

// The plane and the number of passes left after each segment.
TEST(CodeBlocks, DecodesSegmentBySegment) {
    // With kroCbBypass, 6 planes have 16 passes. The first segment takes 1 + 3 * 3 = 10 of them
    // and leaves 6; then segments of two plain passes and of one clean-up alternate. The plane
    // goes down after a clean-up, at the very end only with kroCbTermEachPass, which finishes at
    // -1.
    const struct {
        int32_t options, bits;
        std::vector<std::pair<int32_t, int32_t>> steps;
    } cases[] = {
        {0, 3, {{0, 0}}},
        {kroCbBypass, 6, {{1, 6}, {1, 4}, {0, 3}, {0, 1}, {0, 0}}},
        {kroCbTermEachPass, 2, {{0, 3}, {0, 2}, {0, 1}, {-1, 0}}},
    };
    Encoder encoder({16, 16});
    DecodeCBProgrState *state;
    ASSERT_EQ(kroiDecodeCBProgrInitAlloc_JPEG2K(&state, {16, 16}), kroStatusOk);
    for (const auto &t : cases) {
        const ImageSize size = {16, 16};
        const std::vector<int32_t> block(256, (1 << t.bits) - 1);
        const Coded c = encoder.encode(block, size, 31, 0, t.options);
        std::vector<int32_t> dst(256, 7);
        ASSERT_EQ(kroiDecodeCBProgrAttach_JPEG2K_32s_C1R(dst.data(), 64, size, state, 0, c.planes, t.options),
                  kroStatusOk);
        const uint8_t *code = c.bytes.data();
        // Until the counter is set a step succeeds without decoding, but the 7s are already
        // cleared to 0. code isn't moved on, so the loop hands over the first segment again.
        EXPECT_EQ(kroiDecodeCBProgrStep_JPEG2K(code, c.segments[0], state), kroStatusOk);
        EXPECT_EQ(dst, std::vector<int32_t>(256, 0)) << "passes decoded before their number is set";
        kroiDecodeCBProgrSetPassCounter_JPEG2K(c.passes, state);
        ASSERT_EQ(c.segments.size(), t.steps.size());
        for (size_t i = 0; i < t.steps.size(); i++) {
            EXPECT_EQ(kroiDecodeCBProgrStep_JPEG2K(code, c.segments[i], state), kroStatusOk);
            code += c.segments[i];
            std::pair<int32_t, int32_t> now;
            kroiDecodeCBProgrGetCurBitPlaneNum_JPEG2K(state, &now.first);
            kroiDecodeCBProgrGetPassCounter_JPEG2K(state, &now.second);
            EXPECT_EQ(now, t.steps[i]) << "options " << t.options << ", segment " << i;
        }
        EXPECT_EQ(dst, block);
    }
    kroiDecodeCBProgrFree_JPEG2K(state);
}

// Where each pass stands for itself, a block can be left before a clean-up and continued later.
TEST(CodeBlocks, ContinuesABlock) {
    const ImageSize size = {13, 22};
    const int32_t style = kroCbTermEachPass | kroCbResetContexts;
    Encoder encoder(size);
    std::vector<int32_t> block = randomBlock(size, 7, 31);
    block[0] = 127;  // all seven planes
    const Coded c = encoder.encode(block, size, 31, 0, style);
    ASSERT_EQ(c.passes, 19);
    DecodeCBProgrState *state;
    ASSERT_EQ(kroiDecodeCBProgrInitAlloc_JPEG2K(&state, size), kroStatusOk);
    std::vector<int32_t> dst(block.size());
    const uint8_t *code = c.bytes.data();
    for (int32_t pass = 0; pass < c.passes; pass++) {
        // Passes 0, 3, 6 and so on are the clean-ups. An attached block begins with one, so pass 3
        // is presented as the first of a block with 7 - 1 = 6 planes. From then on both flags are
        // needed to go on from the earlier passes, and the counter is set to the passes that
        // remain.
        if (pass % 3 == 0) {
            const int32_t resume = pass ? kroCbKeepDestination | kroCbKeepFlags : 0;
            kroiDecodeCBProgrAttach_JPEG2K_32s_C1R(dst.data(), 4 * size.width, size, state, 0, c.planes - pass / 3,
                                                   style | resume);
            kroiDecodeCBProgrSetPassCounter_JPEG2K(c.passes - pass, state);
        }
        ASSERT_EQ(kroiDecodeCBProgrStep_JPEG2K(code, c.segments[pass], state), kroStatusOk);
        code += c.segments[pass];
    }
    kroiDecodeCBProgrFree_JPEG2K(state);
    for (size_t i = 0; i < dst.size(); i++) ASSERT_EQ(dst[i], expectedSample(block[i], 31));
}

TEST(CodeBlocks, ReportsDamage) {
    // A segmentation symbol other than 1010, though the segment ends as it should.
    const Coded symbol{{0x0A}, {1}, 1, 1};
    decode(symbol, {1, 1}, kroCbSegmentationSymbol | kroCbCheckTermination, kroStatusSegmentEnd);

    // A negative length is an empty segment; the bytes after it are still the next one's.
    const Coded negative{{0x00}, {-4, 0, 0, 1}, 2, 4};
    // The first three passes have empty segments. The last, the clean-up of plane 0, reads the
    // byte and finds the 1.
    EXPECT_EQ(decode(negative, {1, 1}, kroCbTermEachPass), std::vector<int32_t>{1});
}

// Any bytes give a status and samples, whatever the style, without a step outside the buffers.
TEST(CodeBlocks, SurvivesRandomBytes) {
    int damaged = 0;
    for (int i = 0; i < 2000; i++) {
        const ImageSize size = {randomBetween(1, 20), randomBetween(1, 20)};
        const int32_t style = randomBetween(0, 31) | randomBetween(0, 1) * kroCbCheckTermination |
                              randomBetween(0, 1) * kroCbKeepDestination;
        // The passes may exceed the 3 * 31 - 2 = 91 that the deepest block can have, and the
        // number of segments needn't fit them.
        Coded c{{}, {}, randomBetween(0, 31), randomBetween(0, 100)};
        for (int k = randomBetween(0, 12); k > 0; k--) {
            c.segments.push_back(randomBetween(0, 30));
            for (int n = c.segments.back(); n > 0; n--)
                c.bytes.push_back(static_cast<uint8_t>(randomBetween(0, 3) ? randomBetween(0, 255) : 255));
        }
        Guarded<uint8_t> code(c.bytes.size());
        for (size_t k = 0; k < c.bytes.size(); k++) code.set(k, c.bytes[k]);
        c.segments.push_back(0);
        const int32_t count = static_cast<int32_t>(c.segments.size()) - 1;
        WorkBuffer work(size);
        Guarded<int32_t> dst(size.width * size.height), repaired(dst.size());
        const auto run = [&](Guarded<int32_t> &to, int32_t more, int32_t &plane) {
            return kroiDecodeCodeBlock_JPEG2K_1u32s_C1R(code.data(), to.data(), 4 * size.width, size, i % 4, c.planes,
                                                        c.passes, c.segments.data(), count, style | more, &plane, work);
        };
        // 99 isn't a plane, so it shows whether the decoder wrote one, which it may do only for a
        // damaged block.
        int32_t plane = 99, again = 99;
        const KroStatus status = run(dst, kroCbNoFinalMask, plane);
        ASSERT_EQ(run(repaired, kroCbErrorReconstruct | kroCbNoFinalMask, again), status);
        ASSERT_EQ(plane, again);
        ASSERT_EQ(status, plane == 99 ? kroStatusOk : kroStatusSegmentEnd);
        damaged += status != kroStatusOk;
        for (size_t k = 0; k < dst.size(); k++) {
            uint32_t v = dst[k];
            if (status && plane >= 0) {  // what the planes above the damage say, and the middle of the rest
                // Bits below the damaged plane go, and a sample with any magnitude left gets that
                // plane's bit as the middle of what is open: with plane 2, 27 becomes 24 and then
                // 28. v << 1 leaves out the sign, so a bare sign becomes 0.
                v &= ~0u << plane;
                v = v << 1 ? v | 1u << plane : 0;
            }
            ASSERT_EQ(static_cast<uint32_t>(repaired[k]), v);
        }
    }
    // Makes sure that the branch for damage was really taken, in more than 100 of the 2000 blocks.
    EXPECT_GT(damaged, 100);
}

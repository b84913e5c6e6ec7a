/*
 * Checks the JPEG XR block transforms, forward and inverse, for 16-bit, 32-bit and float samples.
 * Tables of function pointers let the same templates test all three types. Regions are compared
 * with a block-by-block run of variant 0 and have to return to the original after the inverse; the
 * fixed macroblock sizes are then compared with the region functions. The remaining tests hold
 * known coefficients, the order of the argument checks, and float results that tell groups of
 * variants apart.
 */
#include <cmath>

#include "testing.h"

namespace {

// One direction for one sample type: the function for regions of any permitted size, and those for
// fixed sizes, each beside the size it must match.
template <class T>
struct Transform {
    const char *name;
    KroStatus(KRO_CALL *region)(T *, int32_t, ImageSize);
    struct {
        ImageSize size;
        KroStatus(KRO_CALL *run)(T *, int32_t);
    } macroblocks[3];
};

// Pastes direction and type into the function names; TRANSFORM(Fwd, 16s) is named "Fwd16s" in
// traces.
#define TRANSFORM(direction, type)                                        \
    {                                                                     \
        #direction #type, kroiPCT##direction##_JPEGXR_##type##_C1IR, {    \
            {{16, 16}, kroiPCT##direction##16x16_JPEGXR_##type##_C1IR},   \
                {{8, 16}, kroiPCT##direction##8x16_JPEGXR_##type##_C1IR}, \
                {{8, 8}, kroiPCT##direction##8x8_JPEGXR_##type##_C1IR},   \
        }                                                                 \
    }
// Forward comes first in these tables: testRegions runs them in order to get back to its input,
// and KnownBlocks uses its inverse field as the index.
const Transform<int16_t> k16s[] = {TRANSFORM(Fwd, 16s), TRANSFORM(Inv, 16s)};
const Transform<int32_t> k32s[] = {TRANSFORM(Fwd, 32s), TRANSFORM(Inv, 32s)};
const Transform<float> k32f[] = {TRANSFORM(Fwd, 32f), TRANSFORM(Inv, 32f)};

// The blocks of a region one by one, through the plain form of q0.
template <class T>
void transformPlainly(const Transform<T> &transform, T *samples, int32_t step, ImageSize size) {
    // Selects variant 0 for the expected values only; the variant under test is put back at the
    // end. The step is in bytes and may be negative, so sizeof(T) is cast to a signed type before
    // dividing, as an unsigned division would turn -14 into a huge offset.
    const int32_t variant = kro::jpegDomain.index.exchange(0);
    for (int y = 0; y < size.height; y += 4)
        for (int x = 0; x < size.width; x += 4)
            ASSERT_EQ(transform.region(samples + y * step / static_cast<int32_t>(sizeof(T)) + x, step, {4, 4}), 0);
    kro::jpegDomain.index = variant;
}

// Integers agree to the bit in all variants; floats differ by rounding.
template <class T>
void expectSame(T expected, T actual) {
    if constexpr (std::is_floating_point_v<T>)
        ASSERT_NEAR(expected, actual, 1e-3);
    else
        ASSERT_EQ(expected, actual);
}

// Expected and tested samples go through both directions side by side, so an error shows in the
// direction that made it. Integers are drawn from the whole range of the type, which also covers
// sums that don't fit into it.
template <class T>
void testRegions(const Transform<T> (&transforms)[2], T low, T high) {
    forEachVariant([&](int) {
        for (int height = 4; height <= 16; height += 4)
            for (int width = 4; width <= 52; width += 4) {
                // Three spare samples separate the rows, and the offset runs through 1, 2, 3, 0 as
                // the width grows. The last row has no spare ones: width 4 and height 8 take 7 * 7
                // + 4 = 53 samples.
                const int pitch = width + 3, offset = width / 4 % 4;
                const int32_t step = pitch * sizeof(T);
                Guarded<T> samples(pitch * (height - 1) + width, offset);
                samples.fillRandom(low, high);
                std::vector<T> original(samples.size()), expected;
                std::memcpy(original.data(), samples.data(), original.size() * sizeof(T));
                expected = original;
                // Forward and back; every third time from the bottom row up.
                const bool upward = width % 3 == 0;
                // Upward, the first row handed over is the last in memory and the negative step
                // leads to the ones before it. This happens for widths 12, 24, 36 and 48.
                const size_t start = upward ? pitch * (height - 1) : 0;
                for (const auto &transform : transforms) {
                    SCOPED_TRACE(transform.name);
                    transformPlainly(transform, expected.data() + start, upward ? -step : step, {width, height});
                    ASSERT_EQ(transform.region(
                                  reinterpret_cast<T *>(reinterpret_cast<char *>(samples.data()) + start * sizeof(T)),
                                  upward ? -step : step, {width, height}),
                              kroStatusOk);
                    // Goes over the spare samples too, so a write between the rows is noticed.
                    for (size_t i = 0; i < samples.size(); i++) expectSame(expected[i], samples[i]);
                }
                // Here the inverse has undone the forward transform.
                for (size_t i = 0; i < samples.size(); i++) expectSame(original[i], samples[i]);
            }
    });
}

TEST(PCT, Regions16s) { testRegions<int16_t>(k16s, INT16_MIN, INT16_MAX); }
TEST(PCT, Regions32s) { testRegions<int32_t>(k32s, INT32_MIN, INT32_MAX); }
TEST(PCT, Regions32f) { testRegions<float>(k32f, -1000, 1000); }

template <class T>
void testMacroblocks(const Transform<T> (&transforms)[2]) {
    for (const auto &transform : transforms)
        for (const auto &macroblock : transform.macroblocks) {
            // Rows of 17 samples, one more than the widest macroblock, show whether anything
            // beside it is changed.
            std::vector<T> samples(17 * 16);
            for (T &v : samples) v = randomBetween<T>(-999, 999);
            auto expected = samples;
            const int32_t step = 17 * sizeof(T), shortest = macroblock.size.width * sizeof(T);
            ASSERT_EQ(transform.region(expected.data(), step, macroblock.size), kroStatusOk);
            ASSERT_EQ(macroblock.run(samples.data(), step), kroStatusOk);
            // Exact even for floats: both calls run in the same variant, so they have to round
            // alike.
            EXPECT_EQ(samples, expected);
            EXPECT_EQ(macroblock.run(nullptr, step), kroStatusNullPointer);
            // The step must cover a row: for 16 samples of 16 bits, 31 bytes are refused and 32
            // accepted.
            EXPECT_EQ(macroblock.run(samples.data(), shortest - 1), kroStatusBadStep);
            EXPECT_EQ(macroblock.run(samples.data(), shortest), kroStatusOk);
        }
}

TEST(PCT, Macroblocks) {
    testMacroblocks(k16s);
    testMacroblocks(k32s);
    testMacroblocks(k32f);
}

// Each call breaks several rules or just the last, which fixes the order of the checks: null
// pointer, empty size, step shorter than a row, size that is no multiple of 4. A width of 6 needs
// 12 bytes, so step 11 reports the step and step 12 the size.
TEST(PCT, Checks) {
    int16_t samples[64] = {};
    EXPECT_EQ(kroiPCTFwd_JPEGXR_16s_C1IR(nullptr, 0, {0, 0}), kroStatusNullPointer);
    EXPECT_EQ(kroiPCTFwd_JPEGXR_16s_C1IR(samples, 0, {0, 4}), kroStatusBadSize);
    EXPECT_EQ(kroiPCTFwd_JPEGXR_16s_C1IR(samples, 11, {6, 4}), kroStatusBadStep);
    EXPECT_EQ(kroiPCTFwd_JPEGXR_16s_C1IR(samples, 12, {6, 4}), kroStatusBadSize);
    EXPECT_EQ(kroiPCTFwd_JPEGXR_16s_C1IR(samples, 16, {4, 6}), kroStatusBadSize);
}

// Blocks and their coefficients. Large ones fit into 16 bits, but sums on the way don't.
TEST(PCT, KnownBlocks) {
    // The first coefficient is about a quarter of the sum of the samples: 0 to 15 add up to 120
    // and give 30. Backwards, a lone 32767 spreads as 8191 or 8192 over the block.
    struct {
        int inverse;
        std::vector<int> in, out;
    } cases[] = {
        {0,
         {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15},
         {30, 0, -17, 0, 0, 0, 0, -2, -4, 0, 0, 0, 0, -1, 0, 0}},
        {0, {1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, {0, 1, 0, 0, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
        {0,
         {0, 0, 0, 0, 0, 64, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0},
         {16, -16, 8, -10, -16, 16, 20, -22, 8, 20, 27, -12, -10, -22, -12, 5}},
        {0,
         {1986, -1986, 1986, -1986, -1986, -1986, 1986, 1986, -1986, -1986, 1986, 1986, 1986, -1986, 1986, -1986},
         {0, 0, 0, 0, 0, 0, 0, 0, -1924, 1924, 0, 0, 5462, 5461, 0, 0}},
        {1,
         {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15},
         {26, -12, 7, -15, -8, 0, -1, 0, 6, -2, 3, 0, -2, -1, -2, 1}},
        {1,
         {32767, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0},
         {8192, 8192, 8192, 8191, 8192, 8192, 8192, 8192, 8192, 8192, 8192, 8192, 8191, 8192, 8192, 8191}},
        {1,
         {3972, 3972, 3972, -3972, 3972, 3972, -3972, -3972, 3972, 3972, 3972, 3972, 3972, 3972, 3972, 3972},
         {9969, -187, 5648, -3949, 1303, 1947, -23, 4159, -1303, -1389, -535, -4159, 5360, -2792, -2669, 4507}},
    };
    forEachVariant([&](int) {
        for (const auto &[inverse, in, out] : cases) {
            // The same numbers run as 16 and 32 bits and must give the same results, so the narrow
            // form may not lose the carries of its sums. Steps are 4 * 2 and 4 * 4 bytes.
            std::vector<int16_t> words(in.begin(), in.end());
            std::vector<int32_t> doublewords(in.begin(), in.end());
            ASSERT_EQ(k16s[inverse].region(words.data(), 8, {4, 4}), kroStatusOk);
            ASSERT_EQ(k32s[inverse].region(doublewords.data(), 16, {4, 4}), kroStatusOk);
            EXPECT_EQ(std::vector<int>(words.begin(), words.end()), out);
            EXPECT_EQ(doublewords, out);
        }
    });
}

// Where floats round, the variants differ by the order of operations and by fused ones.
TEST(PCT, FloatRounding) {
    forEachVariant([](int variant) {
        float exact[16], rounded[16] = {};
        // These coefficients are binary fractions that a float holds exactly, so every variant
        // must return the same ones. The integer transform rounds them: -16.75 is -17 there.
        for (int i = 0; i < 16; i++) exact[i] = i;
        ASSERT_EQ(kroiPCTFwd_JPEGXR_32f_C1IR(exact, 16, {4, 4}), kroStatusOk);
        EXPECT_EQ(std::vector<float>(exact, exact + 16),
                  (std::vector<float>{30, 0, -16.75f, 0, 0, 0, 0, -2, -4.1875f, 0, 0, 0, 0, -.5f, 0, 0}));
        if (variant == 0) return;
        rounded[8] = 3;
        // This is 2^25, where neighbouring floats are 4 apart, so adding 3 has to round and the
        // order of operations becomes visible.
        rounded[9] = 33554432;
        ASSERT_EQ(kroiPCTFwd_JPEGXR_32f_C1IR(rounded, 16, {4, 4}), kroStatusOk);
        // This value separates variants 1 to 3 from the later ones, the next two separate 1 to 5
        // from the rest. A change in the order of operations of a variant needs new numbers here.
        EXPECT_EQ(rounded[5], variant < 4 ? 8388608 : 8388607.5f);
        EXPECT_EQ(rounded[8], variant < 6 ? 4063232.5f : 4063233.5f);
        EXPECT_EQ(rounded[9], variant < 6 ? 10354687 : 10354688);
    });
}

}  // namespace

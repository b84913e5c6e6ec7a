/*
 * Checks the functions that interleave separate channels into one array and split them again, as
 * plain copies and with scaling between integers and floats. Each test runs its body through
 * forEachVariant, and where the variants round or treat NaN differently the expected values depend
 * on the variant's number. The copies are compared over many channel counts, lengths and
 * alignments by checkCopies, the scaled ones against the formula worked out in double. Some tests
 * change the rounding mode of the processor, and they must put it back before the next one runs.
 */
#include <cmath>
#include <deque>

#include "core/fpu.h"
#include "signal/channels.h"
#include "testing.h"

ALL_VARIANTS_OF(InterleaveKernel16sCn)
ALL_VARIANTS_OF(InterleaveKernel32fCn)

namespace {

// An array a channel, each at an offset of its own.
template <class T>
struct Channels {
    // A deque does not move its elements when it grows at the end, so the pointers taken from
    // earlier arrays stay good.
    std::deque<Guarded<T>> arrays;
    std::vector<T *> pointers;

    Channels(int count, int length, int offset) {
        // Channel 0 is at offset 0 and channel k at k times the offset: an offset of 4 gives 0, 4,
        // 8, 12, so the channels differ in alignment among themselves.
        for (int k = 0; k < count; k++) pointers.push_back(arrays.emplace_back(length, offset * k).data());
    }
    const T *const *source() const { return pointers.data(); }
    T *const *destination() const { return pointers.data(); }
};

// Interleaves random samples, compares them one by one, then takes them apart into a second set of
// planes and compares again.
template <class T, class Interleave, class Deinterleave>
void checkCopies(Interleave interleave, Deinterleave deinterleave) {
    for (const int count : {1, 2, 3, 4, 5, 6, 7, 8, 11, 240})
        for (const int length : {1, 2, 3, 4, 7, 8, 9, 15, 16, 17, 33, 70})
            for (const int offset : {0, 16, 1, 4}) {
                SCOPED_TRACE(testing::Message() << count << " channels of " << length << ", offset " << offset);
                Channels<T> planes(count, length, offset), back(count, length, offset);
                for (auto &a : planes.arrays)
                    a.fillRandom(std::numeric_limits<T>::min(), std::numeric_limits<T>::max());
                Guarded<T> all(count * length, offset);
                // Misalignment is a notice, not an error: the samples are still moved and compared
                // below. Offsets 0 and 16 give kroStatusOk. Offsets 1 and 4 give the notice even
                // for one channel, whose plane is at offset 0, because the interleaved array has
                // the offset too.
                const KroStatus expected = offset % 16 ? kroStatusMisaligned : kroStatusOk;
                ASSERT_EQ(interleave(planes.source(), count, length, all.data()), expected);
                // Sample i belongs to channel i % count at time i / count: with 3 channels, sample
                // 7 is number 2 of channel 1.
                for (int i = 0; i < count * length; i++) ASSERT_EQ(all[i], planes.arrays[i % count][i / count]) << i;
                // The lambda passed for floats returns kroStatusNoOperation, which is not the
                // expected status, so that run ends without the way back.
                if (deinterleave(all.data(), count, length, back.destination()) == expected)
                    for (int i = 0; i < count * length; i++) ASSERT_EQ(all[i], back.arrays[i % count][i / count]) << i;
            }
}

uint32_t bitsOf(float v) {
    uint32_t bits;
    std::memcpy(&bits, &v, sizeof bits);
    return bits;
}

float fromBits(uint32_t bits) {
    float v;
    std::memcpy(&v, &bits, sizeof v);
    return v;
}

int32_t int24(const Guarded<uint8_t> &bytes, size_t i) {
    // The low byte comes first. Only the top byte is taken as signed, which gives the whole its
    // sign: 00 00 80 is -128 * 65536 = -8388608, and FF FF FF is -1. It is multiplied because
    // shifting a negative number left was undefined before C++20.
    return bytes[3 * i] | bytes[3 * i + 1] << 8 | static_cast<int8_t>(bytes[3 * i + 2]) * 65536;
}

void setInt24(Guarded<uint8_t> &bytes, size_t i, int32_t v) {
    // The inverse of int24: each byte keeps the low eight bits of the shifted value, so -1 becomes
    // FF FF FF.
    for (int k = 0; k < 3; k++) bytes.set(3 * i + k, v >> (8 * k));
}

}  // namespace

TEST(Interleave, EveryShapeAndAddress) {
    forEachVariant([](int) {
        checkCopies<int16_t>(krosInterleave_16s, krosDeinterleave_16s);
        // Random bits, so that signalling NaNs are among them.
        checkCopies<int32_t>(
            [](const int32_t *const *src, int channels, int length, int32_t *dst) {
                // checkCopies sees integers of the same size as the floats, so it compares bits.
                // Compared as floats, a NaN would not even equal itself.
                return krosInterleave_32f(reinterpret_cast<const float *const *>(src), channels, length,
                                          reinterpret_cast<float *>(dst));
            },
            [](auto...) { return kroStatusNoOperation; });
    });
}

TEST(Interleave, ChecksItsArguments) {
    forEachVariant([](int) {
        alignas(16) int16_t all[16] = {}, a[8] = {1, 1}, b[8] = {2};
        const int16_t *const planes[] = {a, b}, *const broken[] = {a + 1, nullptr};
        // The cases fix the order of the checks: a null array comes before the channel count, the
        // count before the length, and a null plane before alignment. With one channel the null
        // second plane of `broken` does not matter, and a + 1 only makes it misaligned.
        const struct {
            const int16_t *const *src;
            int channels, length;
            int16_t *dst;
            KroStatus status;
        } cases[] = {{nullptr, 0, 0, all, kroStatusNullPointer},    {planes, 0, 0, nullptr, kroStatusNullPointer},
                     {planes, 0, 0, all, kroStatusBadChannelCount}, {planes, 2, 0, all, kroStatusBadSize},
                     {broken, 2, 8, all + 1, kroStatusNullPointer}, {broken, 1, 4, all, kroStatusMisaligned},
                     {planes, 2, 7, all + 1, kroStatusMisaligned},  {planes, 2, 8, all, kroStatusOk}};
        for (const auto &c : cases) {
            std::memset(all, 0, sizeof all);
            EXPECT_EQ(krosInterleave_16s(c.src, c.channels, c.length, c.dst), c.status);
            // A negative status must leave the destination as it was, here all zeros, while
            // kroStatusMisaligned still copies. Both elements are looked at because some cases
            // start writing at all + 1.
            EXPECT_EQ(all[0] || all[1], c.status >= 0);
        }
        int16_t *const none[] = {a, nullptr};
        EXPECT_EQ(krosDeinterleave_16s(all, 2, 8, none), kroStatusNullPointer);
        EXPECT_EQ(krosDeinterleave_16s(all, 0, 8, none), kroStatusBadChannelCount);
        EXPECT_EQ(a[0], 1);
    });
}

// What the kernels move is what the exports move. Their own are the checks and the statuses.
TEST(Interleave, Kernels) {
    forEachVariant([](int variant) {
        alignas(16) int16_t shorts[8] = {1, 2, 3, 4, 5};
        alignas(16) float floats[8] = {1, 2, 3, 4, 5}, all[240];
        const int16_t *const shortPlanes[] = {shorts, shorts + 1};
        // All 240 planes share one array, except that plane 1 starts an element later and so is
        // misaligned.
        std::vector<const float *> planes(240, floats);
        planes[1] = floats + 1;
        const auto interleaveFloats = InterleaveKernel32fCnOf[variant];
        // A null pointer is reported ahead of a count or length of zero, as in the exports.
        EXPECT_EQ(interleaveFloats(nullptr, 0, 1, all), -9941);
        EXPECT_EQ(interleaveFloats(planes.data(), 1, 0, nullptr), -9941);
        EXPECT_EQ(interleaveFloats(planes.data(), 0, 1, all), -9939);
        EXPECT_EQ(interleaveFloats(planes.data(), 1, 4, all), kroStatusOk);
        EXPECT_EQ(interleaveFloats(planes.data(), 239, 1, all), kroStatusMisaligned);
        // The same misaligned plane that gave kroStatusMisaligned with 239 channels gives
        // kroStatusOk with 240, whereas the export reports it at 240 as well.
        EXPECT_EQ(interleaveFloats(planes.data(), 240, 1, all), kroStatusOk);
        EXPECT_EQ(all[1], 2);
        EXPECT_EQ(InterleaveKernel16sCnOf[variant](shortPlanes, 2, 0, shorts), -9939);
        // Neither the second plane nor the destination is on a 16-byte boundary, and yet this
        // kernel answers kroStatusOk. The sample of the second plane, shorts[1] = 2, lands in
        // shorts[7].
        EXPECT_EQ(InterleaveKernel16sCnOf[variant](shortPlanes, 2, 1, shorts + 6), kroStatusOk);
        EXPECT_EQ(shorts[7], 2);
    });
}

TEST(ScaledChannels, Every16BitSampleSurvives) {
    forEachVariant([](int variant) {
        constexpr int kCount = 65536;
        Guarded<int16_t> src(kCount, 2), back(kCount, 2);
        Guarded<float> scaled(kCount, 4);
        for (int i = 0; i < kCount; i++) src.set(i, i - 32768);
        float *const dst = scaled.data();
        ASSERT_EQ(krosSplitScaled_16s32f_D2L(src.data(), &dst, 1, kCount), kroStatusOk);
        for (int i = 0; i < kCount; i++) {
            // The scale is 2^-15 * (1 + 2^-16) and the offset half of that. Product and sum are
            // exact in double, so `once` is rounded only on its way to float. `twice` is rounded
            // after the multiplication and again after the addition, which is what every variant
            // but 0 does.
            const double scale = fromBits(0x38000080), offset = fromBits(0x37800080), product = src[i] * scale;
            const float once = product + offset, twice = static_cast<float>(product) + offset;
            ASSERT_EQ(scaled[i], variant ? twice : once) << src[i];
        }
        ASSERT_EQ(krosJoinScaled_32f16s_D2L(&dst, 1, kCount, back.data()), kroStatusOk);
        // Rounding must not cost a sample its value: the way back has to give the very same bytes.
        ASSERT_EQ(std::memcmp(src.data(), back.data(), 2 * kCount), 0);
    });
}

TEST(ScaledChannels, EveryShapeAndAddress) {
    forEachVariant([](int) {
        for (const int count : {1, 2, 3, 4, 6, 600})
            for (const int length : {1, 7, 8, 9, 15, 16, 17, 100})
                for (const int offset : {0, 1, 4}) {
                    SCOPED_TRACE(testing::Message() << count << " channels of " << length << ", offset " << offset);
                    const int n = count * length;
                    // Keeps the run short: 6 channels are tried up to length 100, but 600 channels
                    // only with length 1.
                    if (n > 600) continue;
                    Channels<float> planes(count, length, offset);
                    Guarded<uint8_t> packed(3 * n, offset), back(3 * n, offset);
                    packed.fillRandom(0, 255);
                    // Unlike the plain copies, these functions answer kroStatusOk at the odd
                    // offsets too.
                    ASSERT_EQ(krosSplitScaled_24s32f_D2L(packed.data(), planes.destination(), count, length),
                              kroStatusOk);
                    // The half makes the range symmetric: -8388608 becomes exactly -1 and 8388607
                    // exactly 1, while 0 becomes 0.5 / 8388607.5 and not zero.
                    for (int i = 0; i < n; i++)
                        ASSERT_EQ(planes.arrays[i % count][i / count],
                                  static_cast<float>((int24(packed, i) + 0.5) / 8388607.5));
                    ASSERT_EQ(krosJoinScaled_32f24s_D2L(planes.source(), count, length, back.data()), kroStatusOk);
                    ASSERT_EQ(std::memcmp(packed.data(), back.data(), 3 * n), 0);

                    Guarded<int16_t> shorts(n, offset);
                    // The range goes past 1 on both sides, so that clamping is tried as well.
                    for (auto &a : planes.arrays) a.fillRandom(-1.1f, 1.1f);
                    ASSERT_EQ(krosJoinScaled_32f16s_D2L(planes.source(), count, length, shorts.data()), kroStatusOk);
                    ASSERT_EQ(krosJoinScaled_32f24s_D2L(planes.source(), count, length, back.data()), kroStatusOk);
                    for (int i = 0; i < n; i++) {
                        const double v = std::min(1.0f, std::max(-1.0f, planes.arrays[i % count][i / count]));
                        // For 16 bits the scaled value is rounded to float before it is rounded to
                        // an integer, and volatile forces that step. The 24-bit value below stays
                        // in double.
                        const volatile float s = v * 32767.5 - 0.5;
                        ASSERT_EQ(shorts[i], std::nearbyint(s)) << v;
                        ASSERT_EQ(int24(back, i), std::nearbyint(v * 8388607.5 - 0.5)) << v;
                    }
                }
    });
}

TEST(ScaledChannels, JoinsRoundToNearest) {
    const auto check = [](int variant) {
        // Halves go to the even neighbour: -0.0 scales to exactly -0.5 and gives 0, while -1.8e-12
        // is just enough to reach the next float below -0.5 and gives -1. With 0xB8000080 the
        // 16-bit value is -1.5 + 2^-32, which as a float is -1.5 and so gives -2. NaN gives 0 in
        // variant 0 and the largest value in the others.
        const struct {
            float v;
            int int16, int24;
        } cases[] = {{1.5f, 32767, 8388607},
                     {INFINITY, 32767, 8388607},
                     {-INFINITY, -32768, -8388608},
                     {NAN, variant ? 32767 : 0, variant ? 8388607 : 0},
                     {-0.0f, 0, 0},
                     {0.5f, 16383, 4194303},
                     {-0.5f, -16384, -4194304},
                     {-1.8e-12f, -1, -1},
                     {fromBits(0xB8000080), -2, -257},
                     {fromBits(0x38000080), 0, 256},
                     {-0x1p-80f, 0, 0},
                     {0.3f, 9830, 2516582},
                     {-0.3f, -9831, -2516583}};
        for (const auto &c : cases) {
            const std::vector<float> many(20, c.v);
            const float *const src = many.data();
            int16_t shorts[20];
            Guarded<uint8_t> packed(60);
            krosJoinScaled_32f16s_D2L(&src, 1, 20, shorts);
            krosJoinScaled_32f24s_D2L(&src, 1, 20, packed.data());
            // The first and the last of 20 are looked at, since 20 is not a multiple of 8 or 16
            // and a function may treat the rest separately.
            for (const int i : {0, 19}) {
                EXPECT_EQ(shorts[i], c.int16) << c.v;
                EXPECT_EQ(int24(packed, i), c.int24) << c.v;
            }
        }
    };
    forEachVariant([&](int variant) {
        check(variant);
        // The same when the caller rounds up, and he still does so afterwards.
        const uint32_t mxcsr = kro::SetMxcsrMasked(0x4000, 0x6000), x87 = kro::SetX87ControlWordMasked(0x800, 0xC00);
        check(variant);
        // Read before the old words are loaded, or it would show the test's own restoring and not
        // what the joins left behind.
        const uint32_t mxcsrAfter = kro::GetMxcsr(), x87After = kro::GetX87ControlWord();
        kro::LoadMxcsr(mxcsr), kro::LoadX87ControlWord(x87);
        EXPECT_EQ(mxcsrAfter & 0x6000, 0x4000u);
        EXPECT_EQ(x87After & 0xC00, 0x800u);
        // The same at every precision of the x87 unit: 24, 53 and 64 bits.
        for (const uint32_t precision : {0x000, 0x200, 0x300}) {
            const uint32_t word = kro::SetX87ControlWordMasked(precision, 0x300);
            check(variant);
            kro::LoadX87ControlWord(word);
        }
    });
}

TEST(ScaledChannels, SplitsToTheBit) {
    forEachVariant([](int variant) {
        const int16_t shorts[] = {-32768, 32767, 0, -1, 257, -32704};
        // Rounding once or twice differs in the last bit for 257 and -32704. Adding 1 to the bits
        // of a positive float moves it away from zero, and subtracting 1 from those of a negative
        // one moves it towards zero.
        const uint32_t wide = variant == 0;  // rounds once
        const uint32_t expected[] = {0xBF800000, 0x3F800000,        0x37800080,
                                     0xB7800080, 0x3C00C080 + wide, 0xBF7F8000 - wide};
        float v[6], *const dst = v;
        krosSplitScaled_16s32f_D2L(shorts, &dst, 1, 6);
        for (int i = 0; i < 6; i++) EXPECT_EQ(bitsOf(v[i]), expected[i]) << shorts[i];

        Guarded<uint8_t> packed(12, 1);
        const int32_t whole[] = {-8388608, 8388607, 0, -1};
        const uint32_t expected24[] = {0xBF800000, 0x3F800000, 0x33800001, 0xB3800001};
        for (int i = 0; i < 4; i++) setInt24(packed, i, whole[i]);
        krosSplitScaled_24s32f_D2L(packed.data(), &dst, 1, 4);
        for (int i = 0; i < 4; i++) EXPECT_EQ(bitsOf(v[i]), expected24[i]) << whole[i];

        // Every sample is rounded as the caller has set, here down.
        Guarded<uint8_t> zeros(60);
        float many[20], *const all = many;
        const uint32_t mxcsr = kro::SetMxcsrMasked(0x2000, 0x6000), x87 = kro::SetX87ControlWordMasked(0x400, 0xC00);
        krosSplitScaled_24s32f_D2L(zeros.data(), &all, 1, 20);
        kro::LoadMxcsr(mxcsr), kro::LoadX87ControlWord(x87);
        // 0.5 / 8388607.5 is slightly above the middle between 0x33800000 and 0x33800001. To
        // nearest it gives the upper one, as expected24 has it for 0, and downwards the lower one,
        // which all 20 must show.
        for (const float zero : many) EXPECT_EQ(bitsOf(zero), 0x33800000u);
    });
}

TEST(ScaledChannels, ChecksItsArguments) {
    forEachVariant([](int) {
        int16_t all[2] = {5, 5};
        float a = 0;
        float *const planes[] = {&a, nullptr};
        // Here a null interleaved array comes first, then a count or length of zero, both
        // kroStatusBadSize, and only then null planes.
        const struct {
            int16_t *all;
            float *const *planes;
            int channels, length;
            KroStatus status;
        } cases[] = {{nullptr, planes, 0, 0, kroStatusNullPointer},
                     {all, nullptr, 0, 1, kroStatusBadSize},
                     {all, nullptr, 1, 0, kroStatusBadSize},
                     {all, nullptr, 1, 1, kroStatusNullPointer},
                     {all, planes, 2, 1, kroStatusNullPointer}};
        for (const auto &c : cases) {
            EXPECT_EQ(krosSplitScaled_16s32f_D2L(c.all, c.planes, c.channels, c.length), c.status);
            EXPECT_EQ(krosJoinScaled_32f16s_D2L(c.planes, c.channels, c.length, c.all), c.status);
        }
        // The last case has a good first plane and a null second one, so all planes must be
        // checked before the first sample is written.
        EXPECT_EQ(a, 0);
        EXPECT_EQ(all[0], 5);
    });
}

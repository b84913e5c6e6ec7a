/*
 * Checks the allocator and, for every variant, the functions that fill, copy and zero memory. Each
 * fill is compared byte by byte with the pattern its value makes in memory, for runs of several
 * lengths and offsets held in guarded buffers. The plain functions return their destination, while
 * the checked ones return a status and refuse null pointers and empty sizes.
 */
#include "core/memory.h"

#include <array>

#include "core/primitives.h"
#include "made_processor.h"
#include "testing.h"

using namespace kro;

// Each line provides a table named after the function with Of added, which the tests index by
// variant.
ALL_VARIANTS_OF(ZeroBytes)
ALL_VARIANTS_OF(CopyBytes)
ALL_VARIANTS_OF(FillBytes)
ALL_VARIANTS_OF(FillWords16)
ALL_VARIANTS_OF(FillWords32)
ALL_VARIANTS_OF(FillWords64)
ALL_VARIANTS_OF(FillWords128)
ALL_VARIANTS_OF(ZeroBytesChecked)
ALL_VARIANTS_OF(CopyBytesChecked)
ALL_VARIANTS_OF(FillBytesChecked)
ALL_VARIANTS_OF(FillWords16Checked)
ALL_VARIANTS_OF(FillWords32Checked)
ALL_VARIANTS_OF(FillWords64Checked)

TEST(Memory, BlocksAreAlignedAndBounded) {
    // Sizes just below, at and above the alignment of 64. The memset uses every byte that was
    // asked for.
    for (const size_t size : {1, 63, 64, 65, 100000}) {
        auto *block = static_cast<uint8_t *>(AllocBuffer(size));
        ASSERT_NE(block, nullptr);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 64, 0u);
        std::memset(block, 1, size);
        FreeBuffer(block);
    }
    EXPECT_EQ(AllocBuffer(0), nullptr);
    EXPECT_EQ(AllocBuffer(size_t{1} << 31), nullptr);
    EXPECT_EQ(common::AllocWords<int32_t>(size_t{1} << 30), nullptr);
    krosMTFFree_8u(nullptr);
    krosLZ77Free_8u(static_cast<LZ77State *>(AllocBuffer(10)));
}

// Short runs, and runs that a cache of 1 MiB can't hold, at addresses that suit their elements and others.
TEST(Memory, RunsAreFilledAndCopied) {
    const MadeProcessor made(0, {identified(3), {2, {0x7C01, 0, 0, 0}}});
    constexpr uint64_t low = 0x1122334455667788, high = 0x99AABBCCDDEEFF00;
    forEachVariant([&](int variant) {
        // Multiples of 16, so that dividing by an element's size leaves no rest. The longest is
        // three times the cache.
        for (const size_t bytes : {0, 16, 80, 3 << 20})
            for (const size_t offset : {0, 1, 8, 30}) {
                SCOPED_TRACE(std::to_string(bytes) + " bytes at " + std::to_string(offset));
                Guarded<uint8_t> run(bytes, offset), copy(bytes, 3);
                // Compares with the bytes of the value as they lie in memory and stops at the
                // first wrong one, or 3 MiB could give millions of failures. Successive calls use
                // different patterns, so a fill that does nothing can't pass on a run that isn't
                // empty.
                const auto check = [&](void *result, auto value) {
                    EXPECT_EQ(result, run.data());
                    uint8_t pattern[sizeof value];
                    std::memcpy(pattern, &value, sizeof value);
                    for (size_t i = 0; i < bytes; i++)
                        if (run[i] != pattern[i % sizeof value]) return (void)(ADD_FAILURE() << "byte " << i);
                };
                check(FillBytesOf[variant](7, run.data(), bytes), uint8_t{7});
                check(FillWords16Of[variant](0x1234, run.data(), bytes / 2), uint16_t{0x1234});
                check(FillWords32Of[variant](0x12345678, run.data(), bytes / 4), uint32_t{0x12345678});
                check(FillWords64Of[variant](low, run.data(), bytes / 8), low);
                const std::array<uint64_t, 2> pair{low, high};
                check(FillWords128Of[variant](low, high, run.data(), bytes / 16), pair);
                const size_t copied = bytes ? bytes - 1 : 0;  // no whole number of words
                EXPECT_EQ(CopyBytesOf[variant](run.data(), copy.data(), copied), copy.data());
                EXPECT_EQ(std::memcmp(run.data(), copy.data(), copied), 0);
                check(ZeroBytesOf[variant](run.data(), bytes), uint8_t{0});
            }
        uint64_t word = 0;
        // Null is looked for before the size, as both are wrong here.
        EXPECT_EQ(FillWords64CheckedOf[variant](low, nullptr, 0), kroStatusNullPointer);
        EXPECT_EQ(FillWords64CheckedOf[variant](low, &word, 0), kroStatusBadSize);
        EXPECT_EQ(CopyBytesCheckedOf[variant](nullptr, &word, 8), kroStatusNullPointer);
        EXPECT_EQ(CopyBytesCheckedOf[variant](&word, nullptr, 8), kroStatusNullPointer);
        EXPECT_EQ(word, 0u);
        EXPECT_EQ(CopyBytesCheckedOf[variant](&low, &word, 8), kroStatusOk);
        EXPECT_EQ(word, low);
        // Counts are in elements: two 32-bit words make 0x0005000100050001, and one 16-bit word
        // then replaces the lowest 0001 by 0002.
        EXPECT_EQ(FillWords32CheckedOf[variant](0x50001, &word, 2), kroStatusOk);
        EXPECT_EQ(FillWords16CheckedOf[variant](2, &word, 1), kroStatusOk);
        EXPECT_EQ(word, 0x0005000100050002u);
        EXPECT_EQ(FillBytesCheckedOf[variant](3, &word, 8), kroStatusOk);
        // Seven of eight bytes are cleared, so the highest keeps its 3.
        EXPECT_EQ(ZeroBytesCheckedOf[variant](&word, 7), kroStatusOk);
        EXPECT_EQ(word, uint64_t{3} << 56);
    });
}

/*
 * Checks what the library tells about the processor: features, caches, cores, the time stamp
 * counter and the floating-point control state. The processor tests install invented leaves
 * through MadeProcessor and then call the public functions, which ask whatever processor()
 * currently is. The floating-point tests work on the real registers of the thread, so they save
 * the control words first and load them again at the end.
 */
#include "core/cpu.h"

#include "core/dispatch.h"
#include "core/fpu.h"
#include "made_processor.h"
#include "testing.h"

using namespace kro;

TEST(Processor, KeepsItsFeatures) {
    // The last number of leaf 7 is its sub-leaf. Its registers differ from those of leaf 1, so the
    // answers show which leaf was read.
    const MadeProcessor made(0, {{0, {7, 0, 0, 0}}, {1, {0, 1, 4, bits({23})}}, {7, {3, 4, 5, 6}, 1}});
    uint64_t mask = 0;
    EXPECT_EQ(QueryCpuFeatures(nullptr, nullptr), kroStatusNullPointer);
    uint32_t registers[4] = {7, 0, 1, 0};
    EXPECT_EQ(QueryCpuFeatures(&mask, registers), kroStatusOk);
    EXPECT_EQ(mask, kroCpuMMX);
    EXPECT_EQ(registers[1], 1u);

    // The mask is also an input. Without this word the registers are filled from leaf 1, whatever
    // they ask for; with it, registers 0 and 2 choose leaf and sub-leaf, here 7 and 1. Both must
    // be set again, as the first call overwrote them.
    std::memcpy(&mask, "getinfoa", sizeof mask);
    registers[0] = 7, registers[2] = 1;
    EXPECT_EQ(QueryCpuFeatures(&mask, registers), kroStatusOk);
    EXPECT_EQ(mask, kroCpuMMX);
    EXPECT_EQ(registers[3], 6u);

    // This is the made processor, which is still in place, and it is put back before made goes out
    // of scope.
    const CpuidSource real = processor();
    replaceProcessor({[] { return false; }, nullptr, nullptr});
    // A processor without CPUID is reported before the null pointers are. Its other functions are
    // null, so nothing may call them.
    EXPECT_EQ(QueryCpuFeatures(nullptr, nullptr), kroStatusNoCpuInfo);
    Domain domain;
    EXPECT_EQ(domain.DispatcherInit(), kroStatusCpuNotRecognised);
    EXPECT_EQ(domain.index, 0);
    replaceProcessor(real);
}

TEST(Processor, NamesItsLargestCache) {
    constexpr int MiB = 1 << 20;
    // The size in bytes is sets * 512, so 16384 sets make 8 MiB. Fields hold their value less one,
    // as CPUID has it.
    const auto cache = [](uint32_t index, uint32_t type, uint32_t sets) {  // 8 ways of 64-byte lines
        return CpuidLeaf{4, {type, 7u << 22 | 63, sets - 1, 0}, index};
    };
    // The column described is the answer of DescriptorCacheSize, which can be -1 where the full
    // query still finds a size, as with 384 KiB. In the last case the instruction cache of 16 MiB
    // loses to the 8 MiB of the cache for both, so instructions don't count.
    const struct {
        std::vector<CpuidLeaf> leaves;
        KroStatus status;
        int32_t size, described;
    } cases[] = {
        {{{0, {4, 0, 0, 0}}}, kroStatusNoCpuInfo, 0, -1},
        {{identified(1)}, kroStatusNoCpuInfo, 0, -1},
        {{identified(3), {2, {0x7D004901, 0, 0, 0}}}, kroStatusOk, 4 * MiB, 4 * MiB},
        {{identified(3), {2, {0x7D01, 0x800000EC, 0, 0}}}, kroStatusOk, 2 * MiB, 2 * MiB},  // EBX isn't valid
        {{identified(3), {2, {0x3D01, 0, 0, 0}}}, kroStatusOk, 384 << 10, -1},
        {{identified(3), {2, {1, 0, 0, 0x7B000000}}}, kroStatusOk, MiB / 2, MiB / 2},
        {{identified(3), {2, {0x2C01, 0, 0, 0}}}, kroStatusCacheSizeUnknown, 0, -1},
        {{identified(3), {2, {0x7D02, 0, 0, 0}}}, kroStatusCacheSizeUnknown, 0, -1},
        // Data, instructions, both; what follows the end of the list doesn't count.
        {{identified(4), cache(0, 1, 64), cache(1, 2, 32768), cache(2, 3, 16384), cache(4, 3, 32768)},
         kroStatusOk,
         8 * MiB,
         -1},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(&c - cases);
        const MadeProcessor made(0, c.leaves);
        int32_t size = 7;
        EXPECT_EQ(QueryLargestCacheSize(nullptr), kroStatusNullPointer);
        // Asks twice, so that an earlier answer can't change a later one.
        for (int time = 0; time < 2; time++) {
            EXPECT_EQ(QueryLargestCacheSize(&size), c.status);
            EXPECT_EQ(size, c.size);
            EXPECT_EQ(DescriptorCacheSize(), c.described);
        }
    }
}

TEST(Processor, DescribesItself) {
    const MadeProcessor made(0, {identified(4),
                                 {1, {0x00B906EA, 0x00020800, bits({0, 27}), bits({4, 23, 28})}},
                                 {2, {1, 2, 3, 4}},
                                 {4, {3u << 26, 0, 0, 0}},
                                 {0x80000000, {0x80000001, 0, 0, 0}},
                                 {0x80000001, {0, 0, 0, bits({29})}}});
    ProcessorInfo info;
    // Must survive the call: it is the 7 among the expected words.
    info.reserved = 7;
    GetProcessorInfo(&info);
    // Has as many words as ProcessorInfo, since memcmp reads sizeof info from both. The signature
    // 0x00B906EA gives extended family 11 and extended model 9, and the 3 at bit 26 of leaf 4
    // means 4 cores.
    const uint32_t expected[23] = {6, 10, 14, 0, bits({4, 23, 28}), 1, 4, 1, 7, 0, 0, 1, 1, 1, 0, 4, 0, 0, 11,
                                   9, 0,  0,  1};
    EXPECT_EQ(std::memcmp(&info, expected, sizeof info), 0);
    EXPECT_TRUE(HasTsc());
    // OSXSAVE is set in leaf 1, but the states are 0.
    EXPECT_FALSE(AvxStateEnabled());
    const uint64_t time = ReadTimeStampCounter();
    EXPECT_LT(time, ReadTimeStampCounter());

    // Leaves beyond the highest don't count, nor does a single thread.
    const MadeProcessor older(0, {identified(3),
                                  {1, {0, 1 << 16, 0, bits({28})}},
                                  {4, {3u << 26, 0, 0, 0}},
                                  {0x80000001, {0, 0, 0, bits({29})}}});
    EXPECT_EQ(CoresPerPackage(), 1u);
    EXPECT_FALSE(HasLongMode());
    // The flag, bit 28, is set, but EBX counts one logical processor.
    EXPECT_FALSE(HasHyperThreading());
}

// Detection, the single questions and the description read the same bit of leaf 1.
TEST(Processor, AgreesAboutItsFeatures) {
    const struct {
        CpuFeatureMask feature;
        bool (*has)();
        uint32_t ProcessorInfo::*flag;
    } features[] = {
        {kroCpuMMX, HasMmx, &ProcessorInfo::mmx},       {kroCpuSSE, HasSse, &ProcessorInfo::sse},
        {kroCpuSSE2, HasSse2, &ProcessorInfo::sse2},    {kroCpuSSE3, HasSse3, &ProcessorInfo::sse3},
        {kroCpuSSSE3, HasSsse3, &ProcessorInfo::ssse3}, {kroCpuSSE41, HasSse41, &ProcessorInfo::sse41},
        {kroCpuSSE42, HasSse42, &ProcessorInfo::sse42}, {kroCpuMOVBE, HasMovbe, &ProcessorInfo::movbe},
    };
    for (int i = 0; i < 64; i++) {
        // Sets one bit at a time, first through ECX and then through EDX: step 55 is bit 23 of
        // EDX, which is MMX. Every other step has to give false in all three places.
        const uint32_t ecx = i < 32 ? bits({i}) : 0, edx = i < 32 ? 0 : bits({i - 32});
        const MadeProcessor made(0, {{1, {0, 0, ecx, edx}}});
        ProcessorInfo info;
        GetProcessorInfo(&info);
        for (const auto &f : features) {
            const bool expected = DetectCpuFeatures(processor()) & f.feature;
            EXPECT_EQ(f.has(), expected) << "bit " << i;
            EXPECT_EQ(info.*f.flag, expected) << "bit " << i;
        }
    }
}

TEST(Fpu, ControlFlagsChangeWhatTheMaskSelects) {
    const uint32_t before = GetX87ControlWord();
    LoadX87ControlWord(0x37F);  // 64 bits, to nearest, all exceptions masked
    EXPECT_EQ(SetX87ControlFlags(0, 0), 0x8001Fu);
    EXPECT_EQ(SetX87ControlFlags(kFpRoundToZero | kFpPrecision53, kFpRoundToZero | kFpPrecisionField), 0x9031Fu);
    EXPECT_EQ(GetX87ControlWord() & 0xF3F, 0xE3Fu);

    ClearX87StatusFlags();
    volatile long double zero = 0, one = 1, quotient = one / zero;
    (void)quotient;
    EXPECT_EQ(GetX87StatusFlags(), kFpZeroDivide);
    // The flag has to be gone before the settings below unmask zero division, or a later x87
    // instruction would trap on it.
    EXPECT_EQ(ClearX87StatusFlags(), kFpZeroDivide);
    EXPECT_EQ(GetX87StatusFlags(), 0u);
    // With the mask ~0u the flags replace the whole setting. Having no precision flag means 64
    // bits, hence the 0x300 in most words: kFpInvalid alone is 0x301.
    const struct {
        uint32_t flags, word;
    } settings[] = {{kFpInvalid, 0x301},   {kFpDenormal, 0x302},       {kFpZeroDivide, 0x304},  {kFpOverflow, 0x308},
                    {kFpUnderflow, 0x310}, {kFpInexact, 0x320},        {kFpPrecision53, 0x200}, {kFpPrecision24, 0},
                    {kFpRoundDown, 0x700}, {kFpAffineInfinity, 0x1300}};
    for (const auto &s : settings) {
        SetX87ControlFlags(s.flags, ~0u);
        EXPECT_EQ(GetX87ControlWord() & 0x1F3F, s.word);
        EXPECT_EQ(SetX87ControlFlags(0, 0), s.flags);
    }
    LoadX87ControlWord(before);

    const uint32_t mxcsr = SetMxcsrMasked(0x6000, 0x6000);
    EXPECT_EQ(GetMxcsr(), mxcsr | 0x6000);
    EXPECT_EQ(ResetMxcsr(), mxcsr | 0x6000);
    EXPECT_EQ(GetMxcsr(), 0x1F80u);
    LoadMxcsr(mxcsr);
    EXPECT_TRUE(DazSupported());
}

TEST(Fpu, WritesOnlyChanges) {
    const uint32_t x87 = UpdateX87ControlBits(0xC00, 0xC00), mxcsr = UpdateMxcsrRounding(0x6000);
    EXPECT_EQ(UpdateX87ControlBits(0xC00, 0xC00), x87 | 0xC00);
    // Returns the word as it was before the change, which is also why the first results can
    // restore the state.
    EXPECT_EQ(UpdateMxcsrRounding(mxcsr & 0x6000), mxcsr | 0x6000);
    EXPECT_EQ(GetMxcsr(), mxcsr);
    // The mask clears 0xC00, but the value is put in whole: 0x1000 lies outside the mask and is
    // set nevertheless.
    UpdateX87ControlBits(0x1400, 0xC00);
    EXPECT_EQ(GetX87ControlWord() & 0x1C00, 0x1400u);
    LoadX87ControlWord(x87);
}

TEST(Fpu, LooksAtDoubles) {
    // Copies the bits, as infinities and NaNs with a given payload can't be written as plain
    // numbers.
    const auto make = [](uint64_t bits) {
        double v;
        std::memcpy(&v, &bits, sizeof v);
        return v;
    };
    // 2147483647.9 still truncates to INT32_MAX. From 2147483648.0 on, and for infinities and
    // NaNs, the result is INT32_MIN.
    const struct {
        double v;
        bool isNaN, isFinite;
        int32_t truncated;
    } cases[] = {
        {2.9, false, true, 2},
        {-2.9, false, true, -2},
        {2147483647.9, false, true, INT32_MAX},
        {2147483648.0, false, true, INT32_MIN},
        {make(0xFFF0000000000000), false, false, INT32_MIN},
        {make(0xFFF8000000000000), true, false, INT32_MIN},
        {make(0x7FF0000000000001), true, false, INT32_MIN},
    };
    const uint32_t before = GetX87ControlWord();
    for (const auto &c : cases) {
        EXPECT_EQ(IsNaN64f(c.v), c.isNaN) << c.v;
        EXPECT_EQ(IsFinite64f(c.v), c.isFinite) << c.v;
        EXPECT_EQ(TruncDoubleToInt(c.v), c.truncated) << c.v;
    }
    // Truncation must not leave another rounding mode behind.
    EXPECT_EQ(GetX87ControlWord(), before);
}

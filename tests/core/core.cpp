/*
 * Checks feature detection, the choice of a variant, cache and processor queries, the x87 and SSE
 * control words, the library services and block allocation. Tests of an invented processor fill
 * the shared record made and then pass kMadeProcessor, whose functions look into that record when
 * they are called, so the record has to be filled before the question is put. Other tests ask the
 * real processor or work on the library's own domains. The floating-point test changes the state
 * of its thread and puts back the control words it saved.
 */
#include "core/fpu.h"
#include "core/memory.h"
#include "testing.h"

using namespace kro;

namespace {

// A processor made of its CPUID leaves; sub-leaf 0 of each.
struct {
    // Handed out as the register states that the system saves: bit 0 for x87, 1 for SSE, 2 for the
    // upper halves of the AVX registers. So 7 permits AVX and 3 doesn't.
    uint32_t states;
    std::vector<std::pair<uint32_t, CpuidResult>> leaves;
} made;

// The first entry with the wanted number wins, and a leaf that isn't listed reads as four zeros.
// The sub-leaf is ignored, so a test that needs several of one leaf brings a source of its own.
CpuidResult queryMade(uint32_t leaf, uint32_t) {
    for (const auto &[number, result] : made.leaves)
        if (number == leaf) return result;
    return {};
}

const CpuidSource kMadeProcessor = {true, queryMade, [] { return made.states; }};

// One bit per number, so bits({3, 5, 8}) is 0x128. Numbers must lie from 0 to 31, as a longer
// shift is undefined.
constexpr uint32_t bits(std::initializer_list<int> list) {
    uint32_t word = 0;
    for (const int n : list) word |= 1u << n;
    return word;
}

constexpr uint32_t kSse2 = bits({23, 25, 26});                  // leaf 1 edx
constexpr uint32_t kSsse3 = bits({0, 9}), kMovbe = bits({22});  // leaf 1 ecx
constexpr uint32_t kSse41 = kSsse3 | bits({19}), kSse42 = kSse41 | bits({20});
// The sets build on each other: kAvx contains kSse42, kSse41 and kSsse3. Bit 27 is OSXSAVE,
// without which the saved states can't be asked for.
constexpr uint32_t kAvx = kSse42 | bits({27, 28}), kFma = bits({12});
constexpr uint32_t kAvx2 = bits({3, 5, 8});  // leaf 7 ebx, with BMI1 and BMI2

// CPUID spells the vendor in EBX, EDX, ECX, while a result lists EBX, ECX, EDX; hence the indices
// 0, 2, 1 wherever these words are used.
constexpr uint32_t kVendor[] = {0x566F724B, 0x6F646E65, 0x72745372};  // "KroV", "endo", "rStr"

}  // namespace

TEST(Dispatch, ChoosesByFeatures) {
    // The enabled mask follows the variant, not just the processor: MOVBE adds nothing beside
    // SSE2, but turns variant 2 with 0x1F into variant 3 with 0x3F. AVX2 lacking FMA or BMI2 falls
    // back to variant 5.
    const struct {
        const char *processor;
        uint32_t edx, ecx, leaf7, states;
        int variant;
        CpuFeatureMask enabled;
    } cases[] = {
        {"SSE", bits({23, 25}), 0, 0, 0, 0, 0x3},
        {"SSE2", kSse2, 0, 0, 0, 1, 0x7},
        {"SSE2 and MOVBE", kSse2, kMovbe, 0, 0, 1, 0x7},
        {"SSSE3", kSse2, kSsse3, 0, 0, 2, 0x1F},
        {"SSSE3 and MOVBE", kSse2, kSsse3 | kMovbe, 0, 0, 3, 0x3F},
        {"SSE4.1", kSse2, kSse41, 0, 0, 4, 0x5F},
        {"SSE4.2 and MOVBE", kSse2, kSse42 | kMovbe, 0, 0, 4, 0xDF},
        {"AVX", kSse2, kAvx, 0, 7, 5, 0x3DF},
        {"AVX that the system doesn't save", kSse2, kAvx, 0, 3, 4, 0xDF},
        {"AVX2", kSse2, kAvx | kFma, kAvx2, 7, 6, 0x83DF},
        {"AVX2 without FMA", kSse2, kAvx, kAvx2, 7, 5, 0x3DF},
        {"AVX2 without BMI2", kSse2, kAvx | kFma, bits({3, 5}), 7, 5, 0x3DF},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.processor);
        made = {c.states, {{0, {7, 0, 0, 0}}, {1, {0, 0, c.ecx, c.edx}}, {7, {0, c.leaf7, 0, 0}}}};
        const VariantChoice choice = chooseVariant(DetectCpuFeatures(kMadeProcessor));
        EXPECT_EQ(choice.variant, c.variant);
        EXPECT_EQ(choice.enabled, c.enabled);
    }
}

TEST(Dispatch, ReadsLeavesOnlyWhereTheyExist) {
    // The signature 0xB10 reads as family 11, model 1. Leaf 0 ends at 6, so the full register in
    // leaf 7 mustn't count.
    made = {7, {{0, {6, 0, 0, 0}}, {1, {0xB10, 0, kAvx | kFma, kSse2}}, {7, {0, ~0u, 0, 0}}}};
    made.leaves.push_back({0x80000000, {0x80000000, 0, 0, 0}});
    made.leaves.push_back({0x80000001, {0, 0, ~0u, 0}});
    made.leaves.push_back({0x20000001, {0, 0, 0, 2}});
    const CpuFeatureMask beyond = kroCpuAVX2Group | kroCpuADX | kroCpuRDSEED | kroCpuSHA | kroCpuPREFETCHW;
    EXPECT_EQ(DetectCpuFeatures(kMadeProcessor) & beyond, 0u);
    EXPECT_EQ(DetectCpuFeatures(kMadeProcessor) & (kroCpuFamily11Ext | kroCpuFamily11Model1),
              kroCpuFamily11Ext | kroCpuFamily11Model1);

    // Entries 0 and 3 are leaves 0 and 0x80000000. Raising both limits by one brings the same bits
    // into range.
    made.leaves[0].second.eax = 7;
    made.leaves[3].second.eax = 0x80000001;
    EXPECT_EQ(DetectCpuFeatures(kMadeProcessor) & beyond, beyond);
}

TEST(Dispatch, RecognisesItsVendor) {
    made = {0, {{0, {7, kVendor[0], kVendor[2], kVendor[1]}}}};
    EXPECT_TRUE(IsExpectedCpuVendor(kMadeProcessor));
    made.leaves[0].second.ecx ^= 1;
    EXPECT_FALSE(IsExpectedCpuVendor(kMadeProcessor));
}

TEST(Processor, NamesItsLargestCache) {
    // Starts as something other than 0, to show that a query that fails still stores 0.
    int32_t size = 7;
    EXPECT_EQ(QueryLargestCacheSize(processor(), nullptr), kroStatusNullPointer);
    EXPECT_EQ(QueryLargestCacheSize(processor(), &size), kroStatusNoCpuInfo);
    EXPECT_EQ(size, 0);

    // By descriptors: 4 MiB and 2 MiB; a word whose highest bit is set counts for nothing.
    made = {0, {{0, {3, kVendor[0], kVendor[2], kVendor[1]}}, {2, {0x7D004901, 0x800000EC, 0, 0}}}};
    EXPECT_EQ(QueryLargestCacheSize(kMadeProcessor, &size), kroStatusOk);
    EXPECT_EQ(size, 4 << 20);
    made.leaves[1].second = {0x2C01, 0, 0, 0};
    EXPECT_EQ(QueryLargestCacheSize(kMadeProcessor, &size), kroStatusCacheSizeUnknown);

    // By a list: 32 KiB of data, 64 KiB of instructions, 8 MiB of both, each with 8 ways of 64-byte lines.
    static const CpuidSource listing = {
        true,
        [](uint32_t leaf, uint32_t subleaf) -> CpuidResult {
            // The size is ways * line * sets: 8 * 64 * 16384 is 8 MiB. Type 0 ends the list, and
            // the 16 MiB entry behind it would show if the reader went on.
            constexpr uint32_t types[] = {1, 2, 3, 0, 3}, sets[] = {64, 128, 16384, 0, 32768};
            if (leaf == 0) return {4, kVendor[0], kVendor[2], kVendor[1]};
            return {types[subleaf], 7u << 22 | 63, sets[subleaf] - 1, 0};
        },
        nullptr};
    EXPECT_EQ(QueryLargestCacheSize(listing, &size), kroStatusOk);
    EXPECT_EQ(size, 8 << 20);
}

TEST(Processor, DescribesItself) {
    // In 0x000906EA the digits from the right are stepping 10, model 14, family 6 and, at bit 16,
    // extended model 9. EBX counts 16 logical processors, which together with bit 28 makes
    // hyper-threading.
    made = {0, {{0, {3, 0, 0, 0}}, {1, {0x000906EA, 0x00100800, 0, kSse2 | bits({28})}}, {2, {1, 2, 3, 4}}}};
    const ProcessorInfo info = GetProcessorInfo(kMadeProcessor);
    EXPECT_EQ(info.family, 6u);
    EXPECT_EQ(info.model, 14u);
    EXPECT_EQ(info.extendedModel, 9u);
    EXPECT_EQ(info.stepping, 10u);
    EXPECT_EQ(info.cacheDescriptors[1], 4u);
    // With 3 as the highest leaf, leaf 4 can't be asked about cores, and one is assumed.
    EXPECT_EQ(info.coresPerPackage, 1u);
    EXPECT_TRUE(info.hyperThreading);
    EXPECT_FALSE(info.longMode);
}

TEST(Fpu, ControlFlagsChangeWhatTheMaskSelects) {
    const uint32_t before = GetX87ControlWord();
    LoadX87ControlWord(0x37F);  // 64 bits, to nearest, all exceptions masked
    EXPECT_EQ(SetX87ControlFlags(0, 0), 0x8001Fu);
    // Returns the flags after the change: 0x8001F gains 0x300 for rounding and 0x10000 for
    // precision. In the control word these become 0xC00 and 0x200.
    EXPECT_EQ(SetX87ControlFlags(kFpRoundToZero | kFpPrecision53, kFpRoundToZero | kFpPrecisionField), 0x9031Fu);
    EXPECT_EQ(GetX87ControlWord() & 0xF3F, 0xE3Fu);

    ClearX87StatusFlags();
    // Volatile, so that the division happens at run time. Its exception is masked and leaves only
    // a status flag.
    volatile long double zero = 0, one = 1, quotient = one / zero;
    (void)quotient;
    EXPECT_EQ(GetX87StatusFlags(), kFpZeroDivide);
    EXPECT_EQ(ClearX87StatusFlags(), kFpZeroDivide);
    EXPECT_EQ(GetX87StatusFlags(), 0u);
    LoadX87ControlWord(before);

    const uint32_t mxcsr = SetMxcsrMasked(0x6000, 0x6000);
    EXPECT_EQ(GetMxcsr(), mxcsr | 0x6000);
    EXPECT_EQ(ResetMxcsr(), mxcsr | 0x6000);
    EXPECT_EQ(GetMxcsr(), 0x1F80u);
    LoadMxcsr(mxcsr);
    EXPECT_TRUE(DazSupported());
}

TEST(Dispatch, FirstCallChoosesForItsDomainOnly) {
    jpegDomain.index = compressionDomain.index = -1;
    // The variant is chosen before the arguments are looked at, so even a call that fails on null
    // settles the index.
    EXPECT_EQ(kroiSub128_JPEG_8u16s_C1R(nullptr, 0, nullptr, 0, {0, 0}), kroStatusNullPointer);
    EXPECT_EQ(jpegDomain.index, chooseVariant(DetectCpuFeatures(processor())).variant);
    EXPECT_EQ(compressionDomain.index, -1);

    const int32_t chosen = jpegDomain.index;
    EXPECT_EQ(krojInit(), kroStatusCpuNotRecognised);
    EXPECT_EQ(krodcInit(), kroStatusCpuNotRecognised);
    EXPECT_EQ(jpegDomain.index, chosen);
    EXPECT_EQ(compressionDomain.index, chosen);
}

TEST(Services, VersionNamesTheVariant) {
    krojInit();
    const bool sse42 = HasEnabledCpuFeatures(kroCpuSSE42);
    const std::string names[] = {
        "Q0 (q0)",  "SSE2 (q1)", "SSSE3 (q2)", "Lumo (q3)", sse42 ? "SSE4.1/4.2 (q4)+" : "SSE4.1/4.2 (q4)",
        "AVX (q5)", "AVX2 (q6)"};
    forEachVariant([&](int variant) {
        const LibVersionRecord *jpeg = krojGetLibVersion(), *compression = krodcGetLibVersion();
        EXPECT_EQ(jpeg->name, "kroJP " + names[variant]);
        EXPECT_EQ(compression->name, "kroDC " + names[variant]);
        EXPECT_EQ(std::string(jpeg->targetCode), "q" + std::to_string(variant));
        EXPECT_EQ(jpeg->major, 9);
        EXPECT_EQ(jpeg->build, -1);
        EXPECT_STREQ(jpeg->version, "9.0 Classic (r48491) (-)");
        EXPECT_STREQ(jpeg->buildDate, "Oct 14 2015");
        // The same record is returned each time, so its address can be compared.
        EXPECT_EQ(krojGetLibVersion(), jpeg);
    });
}

TEST(Services, ThereIsOneThread) {
    int32_t threads = 7;
    EXPECT_EQ(krojSetNumThreads(-3), kroStatusNoOperation);
    EXPECT_EQ(krojGetNumThreads(&threads), kroStatusNoOperation);
    EXPECT_EQ(threads, 1);
    EXPECT_EQ(krodcGetNumThreads(nullptr), kroStatusNullPointer);
}

TEST(Memory, BlocksAreAlignedAndBounded) {
    for (const size_t size : {1, 63, 64, 65, 100000}) {
        auto *block = static_cast<uint8_t *>(AllocBuffer(size));
        ASSERT_NE(block, nullptr);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 64, 0u);
        std::memset(block, 1, size);
        FreeBuffer(block);
    }
    EXPECT_EQ(AllocBuffer(0), nullptr);
    EXPECT_EQ(AllocBuffer(size_t{1} << 31), nullptr);
    // 2^30 elements of 4 bytes are 2^32 bytes, which would wrap to 0 in a 32-bit size.
    EXPECT_EQ(common::AllocArray<int32_t>(size_t{1} << 30), nullptr);
    krosMTFFree_8u(nullptr);
    krosLZ77Free_8u(static_cast<LZ77State *>(AllocBuffer(10)));
}

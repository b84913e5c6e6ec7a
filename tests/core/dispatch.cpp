/*
 * Checks how CPUID leaves become a feature mask, a variant and the index of a domain, and what the
 * services report about that variant. Each MadeProcessor stands in for the processor that
 * processor() returns, so the library functions under test see its leaves without being passed a
 * source. Domain objects made inside a test keep their index to themselves, but the enabled
 * features are shared by the whole library and change with each DispatcherInit. The later tests
 * use the library's own jpegDomain and compressionDomain.
 */
#include "core/dispatch.h"

#include "made_processor.h"
#include "testing.h"

using namespace kro;

namespace {

constexpr uint32_t kSse2 = bits({23, 25, 26});                  // leaf 1 edx
constexpr uint32_t kSsse3 = bits({0, 9}), kMovbe = bits({22});  // leaf 1 ecx
constexpr uint32_t kSse41 = kSsse3 | bits({19}), kSse42 = kSse41 | bits({20});
constexpr uint32_t kAvx = kSse42 | bits({27, 28}), kFma = bits({12});
constexpr uint32_t kAvx2 = bits({3, 5, 8});  // leaf 7 ebx, with BMI1 and BMI2

// Read during static initialisation, because the first dispatch of any test replaces the enabled
// features. It records that the library starts with MMX and SSE but not SSE2.
const bool kBeginsWithSse = HasEnabledCpuFeatures(kroCpuMMX | kroCpuSSE) && !HasEnabledCpuFeatures(kroCpuSSE2);

}  // namespace

TEST(Dispatch, ChoosesByFeatures) {
    EXPECT_TRUE(kBeginsWithSse);
    // SSE3 alone doesn't lift a processor above variant 1; SSSE3 does. CLMUL leaves the variant at
    // 4 but joins its mask. Without OSXSAVE the states don't count, even when they are 7.
    const struct {
        const char *processor;
        uint32_t edx, ecx, leaf7, states;
        int variant;
        CpuFeatureMask enabled;
    } cases[] = {
        {"SSE", bits({23, 25}), 0, 0, 0, 0, 0x3},
        {"SSE2", kSse2, 0, 0, 0, 1, 0x7},
        {"SSE2 and MOVBE", kSse2, kMovbe, 0, 0, 1, 0x7},
        {"SSE3", kSse2, bits({0}), 0, 0, 1, 0x7},
        {"SSSE3", kSse2, kSsse3, 0, 0, 2, 0x1F},
        {"SSSE3 and MOVBE", kSse2, kSsse3 | kMovbe, 0, 0, 3, 0x3F},
        {"SSE4.1", kSse2, kSse41, 0, 0, 4, 0x5F},
        {"SSE4.2 and MOVBE", kSse2, kSse42 | kMovbe, 0, 0, 4, 0xDF},
        {"SSE4.2 and CLMUL", kSse2, kSse42 | bits({1}), 0, 0, 4, 0xDF | kroCpuCLMUL},
        {"AVX", kSse2, kAvx, 0, 7, 5, 0x3DF},
        {"AVX that the system doesn't save", kSse2, kAvx, 0, 3, 4, 0xDF},
        {"AVX without OSXSAVE", kSse2, kSse42 | bits({28}), 0, 7, 4, 0xDF},
        {"AVX2", kSse2, kAvx | kFma, kAvx2, 7, 6, 0x83DF},
        {"AVX2 without BMI1", kSse2, kAvx | kFma, bits({5, 8}), 7, 5, 0x3DF},
        {"AVX2 without FMA", kSse2, kAvx, kAvx2, 7, 5, 0x3DF},
        {"AVX2 without BMI2", kSse2, kAvx | kFma, bits({3, 5}), 7, 5, 0x3DF},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.processor);
        // Leaf 0 carries 7 as the highest leaf but no vendor name, which is why DispatcherInit
        // reports an unknown processor below.
        const MadeProcessor made(c.states, {{0, {7, 0, 0, 0}}, {1, {0, 0, c.ecx, c.edx}}, {7, {0, c.leaf7, 0, 0}}});
        const VariantChoice choice = chooseVariant(DetectCpuFeatures(processor()));
        EXPECT_EQ(choice.variant, c.variant);
        EXPECT_EQ(choice.enabled, c.enabled);

        Domain domain;
        // An unknown vendor is a status, not an obstacle: the index and the enabled features are
        // set all the same.
        EXPECT_EQ(domain.DispatcherInit(), kroStatusCpuNotRecognised);
        EXPECT_EQ(domain.index, c.variant);
        EXPECT_TRUE(HasEnabledCpuFeatures(c.enabled));
        // The question is whether all the given bits are enabled, so a single one outside the
        // mask, here bit 32, makes it false.
        EXPECT_FALSE(HasEnabledCpuFeatures(c.enabled | uint64_t{1} << 32));
    }
}

TEST(Dispatch, ReadsLeavesOnlyWhereTheyExist) {
    const CpuFeatureMask beyond = kroCpuAVX2Group | kroCpuADX | kroCpuRDSEED | kroCpuSHA | kroCpuPREFETCHW;
    const CpuFeatureMask family11 = kroCpuFamily11Ext | kroCpuFamily11Model1;
    // Both rounds offer the same feature bits and differ only in the limits given by leaves 0 and
    // 0x80000000. The family 11 bits are expected either way, as they don't hang on those limits.
    for (const bool exist : {false, true}) {
        const MadeProcessor made(7, {{0, {exist ? 7u : 6u, 0, 0, 0}},
                                     {1, {0xB10, 0, kAvx | kFma, kSse2}},
                                     {7, {0, ~0u, 0, 0}},
                                     {0x20000001, {0, 0, 0, 2}},
                                     {0x80000000, {exist ? 0x80000001 : 0x80000000, 0, 0, 0}},
                                     {0x80000001, {0, 0, ~0u, 0}}});
        EXPECT_EQ(DetectCpuFeatures(processor()) & beyond, exist ? beyond : 0);
        EXPECT_EQ(DetectCpuFeatures(processor()) & family11, family11);
        EXPECT_TRUE(AvxStateEnabled());
    }
}

TEST(Dispatch, RecognisesItsVendor) {
    Domain domain;
    const MadeProcessor made(0, {identified(1)});
    EXPECT_EQ(domain.DispatcherInit(), kroStatusOk);
    // Differs from the right name by one bit in ECX, 0x72745373 for 0x72745372. It takes over from
    // the first processor, which is still in scope.
    const MadeProcessor other(0, {{0, {1, 0x566F724B, 0x72745373, 0x6F646E65}}});
    EXPECT_EQ(domain.DispatcherInit(), kroStatusCpuNotRecognised);
}

TEST(Dispatch, FirstCallChoosesForItsDomainOnly) {
    // -1 stands for a domain that hasn't chosen yet, so the next call has to choose.
    jpegDomain.index = compressionDomain.index = -1;
    EXPECT_EQ(kroiSub128_JPEG_8u16s_C1R(nullptr, 0, nullptr, 0, {0, 0}), kroStatusNullPointer);
    EXPECT_EQ(jpegDomain.index, chooseVariant(DetectCpuFeatures(processor())).variant);
    EXPECT_EQ(compressionDomain.index, -1);

    const int32_t chosen = jpegDomain.index;
    // Initialising again reaches the same choice, and the second domain gets it from the same
    // processor.
    EXPECT_EQ(krojInit(), kroStatusCpuNotRecognised);
    EXPECT_EQ(krodcInit(), kroStatusCpuNotRecognised);
    EXPECT_EQ(jpegDomain.index, chosen);
    EXPECT_EQ(compressionDomain.index, chosen);
}

TEST(Services, VersionNamesTheVariant) {
    krojInit();
    // Taken after krojInit has set the enabled features. The plus in the name of variant 4 depends
    // on them, not on the variant number alone.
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
        EXPECT_EQ(krojGetLibVersion(), jpeg);
    });
}

TEST(Services, ThereIsOneThread) {
    int32_t threads = 7;
    // Any count is accepted, even a negative one, and changes nothing. Asking stores 1 and still
    // returns kroStatusNoOperation.
    EXPECT_EQ(krojSetNumThreads(-3), kroStatusNoOperation);
    EXPECT_EQ(krodcSetNumThreads(4), kroStatusNoOperation);
    EXPECT_EQ(krojGetNumThreads(&threads), kroStatusNoOperation);
    EXPECT_EQ(threads, 1);
    EXPECT_EQ(krodcGetNumThreads(nullptr), kroStatusNullPointer);
}

// What the processor says about itself through CPUID. Answers that cost time are kept: each CPUID may stop a virtual
// machine. Threads that ask at once find the same, so that none waits for another.
#include "core/cpu.h"

#include <cpuid.h>

#include <algorithm>
#include <atomic>
#include <cstring>

namespace kro {

namespace {

constexpr char kCpuVendor[] = "KroVendorStr";

// The highest basic leaf comes back as 0 where the instruction is missing.
bool hasCpuid() { return __get_cpuid_max(0, nullptr) != 0; }

CpuidResult queryCpuid(uint32_t leaf, uint32_t subleaf) {
    CpuidResult r;
    __cpuid_count(leaf, subleaf, r.eax, r.ebx, r.ecx, r.edx);
    return r;
}

// XGETBV with ECX 0 reads XCR0. It faults unless the system has set OSXSAVE, so callers must test
// that bit first.
uint32_t readEnabledStates() {
    uint32_t low, high;
    asm("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
    return low;
}

bool bit(uint32_t word, int n) { return word >> n & 1; }

bool isAvxStateEnabled(const CpuidSource &cpu, const CpuidResult &leaf1) {
    constexpr uint32_t sseAndAvxState = 6;
    // The order matters: bit 27 is OSXSAVE, without which enabledStates must not run. Bit 28 is
    // AVX itself. Of the states, bits 1 and 2 must both be set: a value of 3 has only the SSE one,
    // gives 3 & 6 = 2 and fails.
    return bit(leaf1.ecx, 27) && bit(leaf1.ecx, 28) && (cpu.enabledStates() & sseAndAvxState) == sseAndAvxState;
}

// The member pointer lets one table pick bits from different registers of the same leaf.
struct FeatureBit {
    uint32_t CpuidResult::*word;
    int bit;
    CpuFeatureMask feature;
};

// kroCpuAVX here is only the processor's word. Whether the system saves the registers is a
// separate feature, added in DetectCpuFeatures.
constexpr FeatureBit kLeaf1Features[] = {
    {&CpuidResult::edx, 23, kroCpuMMX},   {&CpuidResult::edx, 25, kroCpuSSE},   {&CpuidResult::edx, 26, kroCpuSSE2},
    {&CpuidResult::ecx, 0, kroCpuSSE3},   {&CpuidResult::ecx, 9, kroCpuSSSE3},  {&CpuidResult::ecx, 22, kroCpuMOVBE},
    {&CpuidResult::ecx, 19, kroCpuSSE41}, {&CpuidResult::ecx, 20, kroCpuSSE42}, {&CpuidResult::ecx, 28, kroCpuAVX},
    {&CpuidResult::ecx, 25, kroCpuAES},   {&CpuidResult::ecx, 1, kroCpuCLMUL},  {&CpuidResult::ecx, 30, kroCpuRDRAND},
    {&CpuidResult::ecx, 29, kroCpuF16C},
};

constexpr FeatureBit kLeaf7Features[] = {
    {&CpuidResult::ebx, 19, kroCpuADX},
    {&CpuidResult::ebx, 18, kroCpuRDSEED},
    {&CpuidResult::ebx, 29, kroCpuSHA},
};

template <size_t n>
CpuFeatureMask select(const FeatureBit (&table)[n], const CpuidResult &r) {
    CpuFeatureMask mask = 0;
    for (const FeatureBit &f : table)
        if (bit(r.*f.word, f.bit)) mask |= f.feature;
    return mask;
}

constexpr uint32_t KiB = 1024, MiB = 1024 * KiB;

constexpr CpuidSource kRealProcessor = {hasCpuid, queryCpuid, readEnabledStates};
std::atomic<const CpuidSource *> currentProcessor{&kRealProcessor};

std::atomic<bool> isDetected{false};
// Until a choice is made, only what the lowest variant may use is enabled.
std::atomic<CpuFeatureMask> detectedFeatures{0}, EnabledFeatureMask{kroCpuMMX | kroCpuSSE};

// The size is stored before the status, which is read first.
constexpr int32_t kNotAsked = 1;
struct CacheSize {
    std::atomic<int32_t> status{kNotAsked}, size{0};

    // Release pairs with the acquire load of the readers: whoever sees a status other than
    // kNotAsked also sees the size that belongs to it.
    void keep(int32_t newStatus, int32_t newSize) {
        size.store(newSize, std::memory_order_relaxed);
        status.store(newStatus, std::memory_order_release);
    }
};
CacheSize largestCache, describedCache;

CpuidResult leaf(uint32_t number) { return processor().query(number, 0); }

// Leaf 0x80000000 tells the highest extended leaf. Beyond it the result is all zeros, so that
// every flag reads as absent.
CpuidResult extendedLeaf(uint32_t number) { return leaf(0x80000000).eax >= number ? leaf(number) : CpuidResult{}; }

int32_t largestListedCache() {
    constexpr uint32_t none = 0, instructions = 2;  // types
    int32_t largest = 0;
    // The list ends at the first entry of type none; the bound stops the loop if a source never
    // reports one.
    for (uint32_t i = 0; i < 32; i++) {
        const CpuidResult r = processor().query(4, i);
        const uint32_t type = r.eax & 0x1F;
        if (type == none) break;
        if (type == instructions) continue;
        // Each field holds its value less one. Fields of 7, 0 and 63 with 63 in ECX mean 8 ways, 1
        // partition, lines of 64 bytes and 64 sets: 8 * 1 * 64 * 64 = 32768 bytes.
        const uint32_t ways = (r.ebx >> 22) + 1, partitions = (r.ebx >> 12 & 0x3FF) + 1, line = (r.ebx & 0xFFF) + 1;
        largest = std::max(largest, static_cast<int32_t>(ways * partitions * line * (r.ecx + 1)));
    }
    return largest;
}

}  // namespace

// The order is part of the result, since the search stops at the first entry that the processor
// names. A new entry must go in by size, before the closing 0.
const CacheDescriptor LargestCacheDescriptorTable[] = {
    {0xEC, 24 * MiB},  {0xEB, 18 * MiB},  {0x4D, 16 * MiB},  {0xEA, 12 * MiB},
    {0x4C, 12 * MiB},  {0xE4, 8 * MiB},   {0xDE, 8 * MiB},   {0x4B, 8 * MiB},
    {0x47, 8 * MiB},   {0x4E, 6 * MiB},   {0x4A, 6 * MiB},   {0xE3, 4 * MiB},
    {0xDD, 4 * MiB},   {0xD8, 4 * MiB},   {0x49, 4 * MiB},   {0x29, 4 * MiB},
    {0x46, 4 * MiB},   {0x48, 3 * MiB},   {0xE2, 2 * MiB},   {0xDC, 2 * MiB},
    {0xD7, 2 * MiB},   {0xD2, 2 * MiB},   {0x25, 2 * MiB},   {0x7D, 2 * MiB},
    {0x85, 2 * MiB},   {0x45, 2 * MiB},   {0xD6, 1 * MiB},   {0xD1, 1 * MiB},
    {0x23, 1 * MiB},   {0x87, 1 * MiB},   {0x7C, 1 * MiB},   {0x78, 1 * MiB},
    {0x84, 1 * MiB},   {0x44, 1 * MiB},   {0xD0, 512 * KiB}, {0x22, 512 * KiB},
    {0x7B, 512 * KiB}, {0x80, 512 * KiB}, {0x86, 512 * KiB}, {0x3E, 512 * KiB},
    {0x7F, 512 * KiB}, {0x83, 512 * KiB}, {0x43, 512 * KiB}, {0x3D, 384 * KiB},
    {0x21, 256 * KiB}, {0x7A, 256 * KiB}, {0x82, 256 * KiB}, {0x3C, 256 * KiB},
    {0x3F, 256 * KiB}, {0x42, 256 * KiB}, {0x3A, 192 * KiB}, {0x79, 128 * KiB},
    {0x39, 128 * KiB}, {0x3B, 128 * KiB}, {0x41, 128 * KiB}, {0, 0},
};

const CpuidSource &processor() { return *currentProcessor.load(std::memory_order_acquire); }

// Keeps a copy, so the caller's source need not live on. The copy is overwritten in place, so no
// other thread may ask meanwhile. The enabled features and the variants already chosen stay as
// they are.
void replaceProcessor(const CpuidSource &cpu) {
    static CpuidSource source;
    source = cpu;
    currentProcessor = &source;
    isDetected = false;
    largestCache.keep(kNotAsked, 0);
    describedCache.keep(kNotAsked, 0);
}

void CpuidQuery(uint32_t r[4], uint32_t leaf, uint32_t subleaf) {
    const CpuidResult result = processor().query(leaf, subleaf);
    // Relies on CpuidResult having its registers in the order EAX, EBX, ECX, EDX.
    std::memcpy(r, &result, sizeof result);
}

bool CpuidPresent() { return processor().isPresent(); }
int32_t MaxCpuidLeaf() { return static_cast<int32_t>(leaf(0).eax); }
bool HasTsc() { return bit(leaf(1).edx, 4); }
bool HasMmx() { return bit(leaf(1).edx, 23); }
bool HasSse() { return bit(leaf(1).edx, 25); }
bool HasSse2() { return bit(leaf(1).edx, 26); }
// The flag alone isn't enough: bits 16 to 23 of EBX must also count more than one logical
// processor.
bool HasHyperThreading() { return bit(leaf(1).edx, 28) && (leaf(1).ebx >> 16 & 0xFF) > 1; }
bool HasSse3() { return bit(leaf(1).ecx, 0); }
bool HasSsse3() { return bit(leaf(1).ecx, 9); }
bool HasSse41() { return bit(leaf(1).ecx, 19); }
bool HasSse42() { return bit(leaf(1).ecx, 20); }
bool HasMovbe() { return bit(leaf(1).ecx, 22); }
bool AvxStateEnabled() { return isAvxStateEnabled(processor(), leaf(1)); }
// The top six bits of EAX hold the number less one, so 3 means 4 cores. Without leaf 4 the answer
// is 1.
uint32_t CoresPerPackage() { return MaxCpuidLeaf() >= 4 ? (leaf(4).eax >> 26) + 1 : 1; }
bool HasLongMode() { return bit(extendedLeaf(0x80000001).edx, 29); }
uint64_t ReadTimeStampCounter() { return __builtin_ia32_rdtsc(); }

bool IsExpectedCpuVendor() {
    const CpuidResult r = leaf(0);
    // The vendor's twelve characters are spread over the registers in this order, not in that of
    // CpuidResult.
    const uint32_t vendor[] = {r.ebx, r.edx, r.ecx};
    return std::memcmp(vendor, kCpuVendor, sizeof vendor) == 0;
}

// Asks only the given source and touches no kept answer, so it can be run on any processor
// description.
CpuFeatureMask DetectCpuFeatures(const CpuidSource &cpu) {
    const CpuidResult leaf1 = cpu.query(1, 0);
    CpuFeatureMask mask = select(kLeaf1Features, leaf1);

    if (isAvxStateEnabled(cpu, leaf1)) mask |= kroCpuAvxOsEnabled;

    // A processor may answer a leaf above its highest with the data of another one, so the limit
    // is asked first.
    if (cpu.query(0, 0).eax >= 7) {
        const CpuidResult leaf7 = cpu.query(7, 0);
        mask |= select(kLeaf7Features, leaf7);
        const bool fma = bit(leaf1.ecx, 12);
        // One feature stands for four: AVX2 is bit 5, BMI1 bit 3 and BMI2 bit 8. If one of them or
        // FMA is missing, none is reported.
        if (fma && bit(leaf7.ebx, 5) && bit(leaf7.ebx, 3) && bit(leaf7.ebx, 8)) mask |= kroCpuAVX2Group;
    }
    if (cpu.query(0x80000000, 0).eax >= 0x80000001 && bit(cpu.query(0x80000001, 0).ecx, 8)) mask |= kroCpuPREFETCHW;

    // Bits 8 to 11 are the family and 4 to 7 the model. 0xB11 passes both tests, 0xB21 only this
    // one. The special leaf is asked only within this family.
    if ((leaf1.eax & 0xF00) == 0xB00 && bit(cpu.query(0x20000001, 0).edx, 1)) mask |= kroCpuFamily11Ext;
    if ((leaf1.eax & 0xFF0) == 0xB10) mask |= kroCpuFamily11Model1;
    return mask;
}

KroStatus QueryCpuFeatures(uint64_t *pMask, uint32_t r[4]) {
    if (!CpuidPresent()) return kroStatusNoCpuInfo;
    // Detection comes before the check of pMask, so a call with null still fills the kept mask.
    if (!isDetected.load(std::memory_order_acquire)) {
        detectedFeatures.store(DetectCpuFeatures(processor()), std::memory_order_relaxed);
        isDetected.store(true, std::memory_order_release);
    }
    if (!pMask) return kroStatusNullPointer;
    // Must be read before the mask is overwritten. Only the eight characters are compared, without
    // the terminator.
    const bool choosesLeaf = std::memcmp(pMask, "getinfoa", sizeof *pMask) == 0;
    *pMask = detectedFeatures.load(std::memory_order_relaxed);
    // r[0] and r[2] are passed by value, so the query may then overwrite them with its registers.
    if (r) CpuidQuery(r, choosesLeaf ? r[0] : 1, choosesLeaf ? r[2] : 0);
    return kroStatusOk;
}

KroStatus SetEnabledCpuFeatures(uint64_t mask) {
    EnabledFeatureMask.store(mask, std::memory_order_relaxed);
    return kroStatusOk;
}

// All the given features must be enabled, not just one; for 0 the answer is true.
bool HasEnabledCpuFeatures(uint64_t features) {
    return (EnabledFeatureMask.load(std::memory_order_relaxed) & features) == features;
}

void GetProcessorInfo(ProcessorInfo *pInfo) {
    const CpuidResult leaf1 = leaf(1), leaf2 = leaf(2);
    // Takes width bits from bit low on. For EAX 0x306A9 the family is 6, the model 0xA, the
    // stepping 9 and the extended model 3. The extended parts are stored apart and not added in.
    const auto field = [&](int low, int width) { return leaf1.eax >> low & ((1u << width) - 1); };
    ProcessorInfo &info = *pInfo;
    info.family = field(8, 4);
    info.stepping = field(0, 4);
    info.model = field(4, 4);
    info.type = field(12, 2);
    info.features = leaf1.edx;
    info.cacheDescriptorsA = leaf2.eax;
    info.cacheDescriptorsD = leaf2.edx;
    info.mmx = HasMmx();
    info.sse = HasSse();
    info.sse2 = HasSse2();
    info.hyperThreading = HasHyperThreading();
    info.sse3 = HasSse3();
    info.longMode = HasLongMode();
    info.ssse3 = HasSsse3();
    info.coresPerPackage = CoresPerPackage();
    info.sse41 = HasSse41();
    info.sse42 = HasSse42();
    info.extendedFamily = field(20, 8);
    info.extendedModel = field(16, 4);
    info.movbe = HasMovbe();
    // The processor's bit alone; AvxStateEnabled tells whether the system supports it too.
    info.avx = bit(leaf1.ecx, 28);
    info.osxsave = bit(leaf1.ecx, 27);
}

int32_t CacheSizeFromDescriptors(const CacheDescriptor *table) {
    const CpuidResult r = leaf(2);
    if ((r.eax & 0xFF) != 1) return -1;  // how often leaf 2 must be asked
    uint8_t named[16] = {};
    int count = 0;
    // The lowest byte of EAX is the count checked above, so it is cleared lest it pass for a
    // descriptor. A register with bit 31 set holds none and is skipped. Four registers of four
    // bytes fill named at most; its zeros match nothing, as the table ends at 0.
    for (const uint32_t word : {r.eax & ~0xFFu, r.ebx, r.ecx, r.edx})
        for (int shift = 0; shift < 32 && !bit(word, 31); shift += 8) named[count++] = word >> shift & 0xFF;
    // Goes by the table, not by the processor's order: if 0x7A and 0x43 are named, 0x43 comes
    // first here and gives 512 KiB.
    for (; table->descriptor; table++)
        if (std::memchr(named, static_cast<uint8_t>(table->descriptor), count))
            return static_cast<int32_t>(table->size);
    return -1;
}

KroStatus QueryLargestCacheSize(int32_t *pSize) {
    if (!pSize) return kroStatusNullPointer;
    if (largestCache.status.load(std::memory_order_acquire) == kNotAsked) {
        // CPUID must be known to exist before the other two ask it. A failure is kept like a
        // result, so it isn't looked into again.
        if (!CpuidPresent() || MaxCpuidLeaf() < 2 || !IsExpectedCpuVendor()) {
            largestCache.keep(kroStatusNoCpuInfo, 0);
        } else {
            const int32_t size =
                MaxCpuidLeaf() >= 4 ? largestListedCache() : CacheSizeFromDescriptors(LargestCacheDescriptorTable);
            // Both 0 from the list and -1 from the descriptors mean unknown, and are stored as 0.
            largestCache.keep(size > 0 ? kroStatusOk : kroStatusCacheSizeUnknown, std::max(size, 0));
        }
    }
    *pSize = largestCache.size.load(std::memory_order_relaxed);
    return largestCache.status.load(std::memory_order_relaxed);
}

int32_t DescriptorCacheSize() {
    if (describedCache.status.load(std::memory_order_acquire) == kNotAsked) {
        const int32_t size =
            CpuidPresent() && IsExpectedCpuVendor() ? CacheSizeFromDescriptors(LargestCacheDescriptorTable) : -1;
        // The status only marks the question as asked; the answer is in the size alone. A cache of
        // 256 KiB is kept as -1, just like an unknown one.
        describedCache.keep(kroStatusOk, size >= static_cast<int32_t>(512 * KiB) ? size : -1);
    }
    return describedCache.size.load(std::memory_order_relaxed);
}

}  // namespace kro

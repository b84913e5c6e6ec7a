#include "core/cpu.h"

#include <cpuid.h>

#include <algorithm>
#include <cstring>

namespace kro {

namespace {

constexpr char kCpuVendor[] = "KroVendorStr";

CpuidResult queryCpuid(uint32_t leaf, uint32_t subleaf) {
    CpuidResult r;
    __cpuid_count(leaf, subleaf, r.eax, r.ebx, r.ecx, r.edx);
    return r;
}

uint32_t readEnabledStates() {
    uint32_t low, high;
    asm("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
    return low;
}

bool bit(uint32_t word, int n) { return word >> n & 1; }

struct FeatureBit {
    uint32_t CpuidResult::*word;
    int bit;
    CpuFeatureMask feature;
};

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

constexpr int32_t KiB = 1024, MiB = 1024 * KiB;

// The caches that leaf 2 names by a byte each, largest first.
constexpr struct {
    int32_t size;
    uint8_t descriptors[10];
} kCaches[] = {
    {24 * MiB, {0xEC}},
    {18 * MiB, {0xEB}},
    {16 * MiB, {0x4D}},
    {12 * MiB, {0xEA, 0x4C}},
    {8 * MiB, {0xE4, 0xDE, 0x4B, 0x47}},
    {6 * MiB, {0x4E, 0x4A}},
    {4 * MiB, {0xE3, 0xDD, 0xD8, 0x49, 0x29, 0x46}},
    {3 * MiB, {0x48}},
    {2 * MiB, {0xE2, 0xDC, 0xD7, 0xD2, 0x25, 0x7D, 0x85, 0x45}},
    {1 * MiB, {0xD6, 0xD1, 0x23, 0x87, 0x7C, 0x78, 0x84, 0x44}},
    {512 * KiB, {0xD0, 0x22, 0x7B, 0x80, 0x86, 0x3E, 0x7F, 0x83, 0x43}},
    {384 * KiB, {0x3D}},
    {256 * KiB, {0x21, 0x7A, 0x82, 0x3C, 0x3F, 0x42}},
    {192 * KiB, {0x3A}},
    {128 * KiB, {0x79, 0x39, 0x3B, 0x41}},
};

int32_t CacheSizeFromDescriptors(const CpuidSource &cpu) {
    const CpuidResult r = cpu.query(2, 0);
    if ((r.eax & 0xFF) != 1) return 0;
    uint8_t named[16] = {};
    int count = 0;
    for (const uint32_t word : {r.eax & ~0xFFu, r.ebx, r.ecx, r.edx})
        for (int shift = 0; shift < 32 && !bit(word, 31); shift += 8) named[count++] = word >> shift & 0xFF;
    for (const auto &cache : kCaches)
        for (const uint8_t descriptor : cache.descriptors)
            if (descriptor && std::memchr(named, descriptor, count)) return cache.size;
    return 0;
}

int32_t largestListedCache(const CpuidSource &cpu) {
    int32_t largest = 0;
    for (uint32_t i = 0; i < 32; i++) {
        const CpuidResult r = cpu.query(4, i);
        const uint32_t type = r.eax & 0x1F;
        if (type == 0) break;
        if (type == 2) continue;  // instructions
        const uint32_t size = ((r.ebx >> 22) + 1) * ((r.ebx >> 12 & 0x3FF) + 1) * ((r.ebx & 0xFFF) + 1) * (r.ecx + 1);
        largest = std::max(largest, static_cast<int32_t>(size));
    }
    return largest;
}

}  // namespace

CpuidSource processor() { return {__get_cpuid_max(0, nullptr) != 0, queryCpuid, readEnabledStates}; }

bool IsExpectedCpuVendor(const CpuidSource &cpu) {
    const CpuidResult r = cpu.query(0, 0);
    const uint32_t vendor[] = {r.ebx, r.edx, r.ecx};
    return std::memcmp(vendor, kCpuVendor, sizeof vendor) == 0;
}

CpuFeatureMask DetectCpuFeatures(const CpuidSource &cpu) {
    const CpuidResult leaf1 = cpu.query(1, 0);
    CpuFeatureMask mask = select(kLeaf1Features, leaf1);

    constexpr uint32_t sseAndAvxState = 6;
    if (bit(leaf1.ecx, 27) && bit(leaf1.ecx, 28) && (cpu.enabledStates() & sseAndAvxState) == sseAndAvxState)
        mask |= kroCpuAvxOsEnabled;

    if (cpu.query(0, 0).eax >= 7) {
        const CpuidResult leaf7 = cpu.query(7, 0);
        mask |= select(kLeaf7Features, leaf7);
        const bool fma = bit(leaf1.ecx, 12);
        if (fma && bit(leaf7.ebx, 5) && bit(leaf7.ebx, 3) && bit(leaf7.ebx, 8)) mask |= kroCpuAVX2Group;
    }
    if (cpu.query(0x80000000, 0).eax >= 0x80000001 && bit(cpu.query(0x80000001, 0).ecx, 8)) mask |= kroCpuPREFETCHW;

    if ((leaf1.eax & 0xF00) == 0xB00 && bit(cpu.query(0x20000001, 0).edx, 1)) mask |= kroCpuFamily11Ext;
    if ((leaf1.eax & 0xFF0) == 0xB10) mask |= kroCpuFamily11Model1;
    return mask;
}

ProcessorInfo GetProcessorInfo(const CpuidSource &cpu) {
    const CpuidResult leaf1 = cpu.query(1, 0), leaf2 = cpu.query(2, 0);
    const auto field = [&](int low, int width) { return leaf1.eax >> low & ((1u << width) - 1); };
    ProcessorInfo info = {};
    info.stepping = field(0, 4);
    info.model = field(4, 4);
    info.family = field(8, 4);
    info.type = field(12, 2);
    info.extendedModel = field(16, 4);
    info.extendedFamily = field(20, 8);
    info.features = leaf1.edx;
    info.cacheDescriptors[0] = leaf2.eax;
    info.cacheDescriptors[1] = leaf2.edx;
    info.coresPerPackage = cpu.query(0, 0).eax >= 4 ? (cpu.query(4, 0).eax >> 26) + 1 : 1;
    info.hyperThreading = bit(leaf1.edx, 28) && (leaf1.ebx >> 16 & 0xFF) > 1;
    info.longMode = cpu.query(0x80000000, 0).eax >= 0x80000001 && bit(cpu.query(0x80000001, 0).edx, 29);
    return info;
}

KroStatus QueryLargestCacheSize(const CpuidSource &cpu, int32_t *pSize) {
    if (!pSize) return kroStatusNullPointer;
    *pSize = 0;
    if (!cpu.present) return kroStatusNoCpuInfo;
    const uint32_t highest = cpu.query(0, 0).eax;
    if (highest < 2 || !IsExpectedCpuVendor(cpu)) return kroStatusNoCpuInfo;
    *pSize = highest >= 4 ? largestListedCache(cpu) : CacheSizeFromDescriptors(cpu);
    return *pSize ? kroStatusOk : kroStatusCacheSizeUnknown;
}

}  // namespace kro

#include "core/cpu.h"

#include <cpuid.h>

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

}  // namespace

CpuidSource processor() { return {__get_cpuid_max(0, nullptr) != 0, queryCpuid, readEnabledStates}; }

bool isExpectedCpuVendor(const CpuidSource &cpu) {
    const CpuidResult r = cpu.query(0, 0);
    const uint32_t vendor[] = {r.ebx, r.edx, r.ecx};
    return std::memcmp(vendor, kCpuVendor, sizeof vendor) == 0;
}

CpuFeatureMask detectCpuFeatures(const CpuidSource &cpu) {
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

}  // namespace kro

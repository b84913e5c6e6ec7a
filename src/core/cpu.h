// What the processor offers, and the state of its floating-point units.
#pragma once

#include <cstdint>

#include "kro/types.h"

namespace kro {

enum CpuFeature : uint32_t {
    kroCpuMMX = 0x1,
    kroCpuSSE = 0x2,
    kroCpuSSE2 = 0x4,
    kroCpuSSE3 = 0x8,
    kroCpuSSSE3 = 0x10,
    kroCpuMOVBE = 0x20,
    kroCpuSSE41 = 0x40,
    kroCpuSSE42 = 0x80,
    kroCpuAVX = 0x100,
    kroCpuAvxOsEnabled = 0x200,
    kroCpuAES = 0x400,
    kroCpuCLMUL = 0x800,
    kroCpuFamily11Ext = 0x1000,
    kroCpuRDRAND = 0x2000,
    kroCpuF16C = 0x4000,
    kroCpuAVX2Group = 0x8000,  // AVX2 with FMA, BMI1 and BMI2
    kroCpuADX = 0x10000,
    kroCpuRDSEED = 0x20000,
    kroCpuPREFETCHW = 0x40000,
    kroCpuSHA = 0x80000,
    kroCpuFamily11Model1 = 0x80000000,
};

// A set of CpuFeature bits.
using CpuFeatureMask = uint32_t;

struct CpuidResult {
    uint32_t eax, ebx, ecx, edx;
};

// Where the detection reads the processor from; tests put made-up ones in its place.
struct CpuidSource {
    bool present;  // whether there is a CPUID instruction
    CpuidResult (*query)(uint32_t leaf, uint32_t subleaf);
    uint32_t (*enabledStates)();  // the low half of XCR0, asked only where OSXSAVE is reported
};

CpuidSource processor();

bool IsExpectedCpuVendor(const CpuidSource &cpu);
CpuFeatureMask DetectCpuFeatures(const CpuidSource &cpu);

// What the processor says about itself.
struct ProcessorInfo {
    uint32_t family, extendedFamily, model, extendedModel, stepping, type;
    uint32_t features;             // leaf 1, EDX
    uint32_t cacheDescriptors[2];  // leaf 2, EAX and EDX
    uint32_t coresPerPackage;
    bool hyperThreading, longMode;
};
ProcessorInfo GetProcessorInfo(const CpuidSource &cpu);

// The size in bytes of the largest data or unified cache. 36 and 0 for a processor that doesn't identify itself as
// expected, 37 and 0 for one that names no cache.
KroStatus QueryLargestCacheSize(const CpuidSource &cpu, int32_t *pSize);

}  // namespace kro

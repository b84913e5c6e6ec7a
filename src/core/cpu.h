// What the processor offers.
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
using CpuFeatureMask = uint64_t;

struct CpuidResult {
    uint32_t eax, ebx, ecx, edx;
};

// Where all below reads the processor from.
struct CpuidSource {
    bool (*isPresent)();  // whether there is a CPUID instruction
    CpuidResult (*query)(uint32_t leaf, uint32_t subleaf);
    uint32_t (*enabledStates)();  // the low half of XCR0, asked only where OSXSAVE is reported
};

const CpuidSource &processor();

// For tests: another processor from now on. Forgets kept answers.
void replaceProcessor(const CpuidSource &cpu);

CpuFeatureMask DetectCpuFeatures(const CpuidSource &cpu);

// Stores the features, which are detected once, and in r the registers of leaf 1. Where the mask held the characters
// "getinfoa" before, r[0] and r[2] name another leaf and its sub-leaf. r may be null.
KroStatus QueryCpuFeatures(uint64_t *pMask, uint32_t r[4]);

// What the chosen variant may use, for instructions beyond those it is compiled with.
KroStatus SetEnabledCpuFeatures(uint64_t mask);
bool HasEnabledCpuFeatures(uint64_t features);

// Stores EAX, EBX, ECX, EDX.
void CpuidQuery(uint32_t r[4], uint32_t leaf, uint32_t subleaf);

// The functions below, but for the first one, ask a processor that has CPUID.
bool CpuidPresent();
int32_t MaxCpuidLeaf();
bool HasTsc();
bool HasMmx();
bool HasSse();
bool HasSse2();
bool HasHyperThreading();  // in use
bool HasSse3();
bool HasSsse3();
bool HasSse41();
bool HasSse42();
bool HasMovbe();
bool AvxStateEnabled();
uint32_t CoresPerPackage();
bool HasLongMode();
uint64_t ReadTimeStampCounter();
bool IsExpectedCpuVendor();

// What the processor says about itself. Flags are 0 or 1.
struct ProcessorInfo {
    uint32_t family, stepping, model, type;
    uint32_t features;                              // leaf 1, EDX
    uint32_t cacheDescriptorsA, cacheDescriptorsD;  // leaf 2, EAX and EDX
    uint32_t mmx;
    uint32_t reserved;  // keeps its value
    uint32_t sse, sse2, hyperThreading, sse3, longMode, ssse3, coresPerPackage, sse41, sse42;
    uint32_t extendedFamily, extendedModel;
    uint32_t movbe, avx, osxsave;
};
void GetProcessorInfo(ProcessorInfo *pInfo);

// The caches that leaf 2 names by a byte each, largest first, up to a descriptor of 0.
struct CacheDescriptor {
    uint32_t descriptor, size;
};
extern const CacheDescriptor LargestCacheDescriptorTable[];

// The size in bytes of the table's first cache that the processor names, or -1.
int32_t CacheSizeFromDescriptors(const CacheDescriptor *table);

// The size in bytes of the largest data or unified cache. 36 and 0 for a processor that doesn't identify itself as
// expected, 37 and 0 for one that names no cache. Found once.
KroStatus QueryLargestCacheSize(int32_t *pSize);

// The same by descriptors alone, from 512 KiB on, or -1.
int32_t DescriptorCacheSize();

}  // namespace kro

// What the coders of JPEG XR coefficients learn from block to block.
#pragma once

#include <utility>

#include "jpegxr/vlc_codes.h"

struct VLCState {
    // Chooses the code for a kind of symbol. The discriminants sum up how much shorter the symbols so far are in this
    // code table than in the one before, and in the one after than in this.
    struct AdaptiveVLCTable {
        int32_t codeTable, discriminantLow, discriminantHigh;
    };
    struct ScanOrderEntry {
        uint32_t total;  // how often the coefficient was coded
        uint8_t linearIndex, column, row;
    };

    uint32_t currentScan;  // a number, so that the record can be copied
    AdaptiveVLCTable tables[2][8];
    using ScanOrderTable = ScanOrderEntry[16];
    ScanOrderTable scans[3];
};

namespace kro::KRO_VARIANT::jpegxr {

using AdaptiveVLCTable = VLCState::AdaptiveVLCTable;
using ScanOrderEntry = VLCState::ScanOrderEntry;

// What callers are told to allocate.
constexpr int32_t kStateSize = 1780;
static_assert(sizeof(VLCState) <= kStateSize);

// The tables for low-pass and for high-pass coefficients: the first index, the other indexes in two contexts, the same
// for chrominance, then levels in two contexts.
enum { kLowPass, kHighPass };
constexpr int kLevelTables = 6;

constexpr int kLowPassScan = 2;

// Where the coefficients stand in their block, by linear index, and the fixed order of the flexbits.
constexpr uint8_t kColumns[16] = {0, 1, 0, 1, 3, 2, 3, 2, 0, 1, 0, 1, 3, 2, 3, 2};
constexpr uint8_t kRows[16] = {0, 0, 1, 1, 0, 0, 1, 1, 3, 3, 2, 2, 3, 3, 2, 2};
constexpr uint8_t kFlexScanOrder[16] = {0, 5, 1, 6, 10, 12, 8, 14, 2, 4, 3, 7, 9, 13, 11, 15};

// Signs are as good as random: branches on them would be slow.
inline uint32_t negateIf(bool negative, uint32_t v) { return (v ^ (0u - negative)) + negative; }
inline uint32_t magnitude(int32_t v) { return negateIf(v < 0, v); }

inline void AccumulateDiscriminants(AdaptiveVLCTable &table, int symbol) {
    const CodeTable &codes = kCodeTables.table[table.codeTable];
    table.discriminantLow += codes.deltaLow[symbol];
    table.discriminantHigh += codes.deltaHigh[symbol];
}

// Counts the coefficient at place k of a scan order. It moves forward once it is coded more often than the one before,
// except to the place of the DC coefficient.
inline void PromoteScanEntry(ScanOrderEntry *scan, int k) {
    scan[k].total++;
    if (k > 1 && scan[k].total > scan[k - 1].total) std::swap(scan[k], scan[k - 1]);
}

}  // namespace kro::KRO_VARIANT::jpegxr

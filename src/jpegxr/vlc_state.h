// What the coders of JPEG XR coefficients learn from block to block.
#pragma once

#include <utility>

#include "jpegxr/vlc_codes.h"

struct VLCState {
    // A book that changes with the symbols: `low` sums up how much longer they are in the book before this one than
    // here, negated; `high` how much shorter they are in the one after.
    struct Table {
        int32_t book, low, high;
    };
    // A place in a scan order: which coefficient, and how often it was coded.
    struct Place {
        uint32_t total;
        uint8_t index, column, row;
    };

    uint32_t scan;  // the current order, as a number, so that the record can be copied
    Table tables[2][8];
    Place scans[3][16];
};

namespace kro::KRO_VARIANT {

// What callers are told to allocate.
constexpr int32_t kStateSize = 1780;
static_assert(sizeof(VLCState) <= kStateSize);

// The tables of a group: first index, index and index in context 1, for luminance and for chrominance; then level and
// level in context 1.
enum Group { kLowPass, kHighPass };
constexpr int kLevelTables = 6;

constexpr int kLowPassScan = 2;

// Where a coefficient stands in its block, by its index, and the fixed order of the flexbits.
constexpr uint8_t kColumns[16] = {0, 1, 0, 1, 3, 2, 3, 2, 0, 1, 0, 1, 3, 2, 3, 2};
constexpr uint8_t kRows[16] = {0, 0, 1, 1, 0, 0, 1, 1, 3, 3, 2, 2, 3, 3, 2, 2};
constexpr uint8_t kFlexbitsOrder[16] = {0, 5, 1, 6, 10, 12, 8, 14, 2, 4, 3, 7, 9, 13, 11, 15};

// Signs are as good as random: branches on them would be slow.
inline uint32_t negateIf(bool negative, uint32_t v) { return (v ^ (0u - negative)) + negative; }
inline uint32_t magnitude(int32_t v) { return negateIf(v < 0, v); }

inline void countSymbol(VLCState::Table &table, int symbol) {
    const CodeBook &book = kCodeBooks.book[table.book];
    table.low += book.deltaLow[symbol];
    table.high += book.deltaHigh[symbol];
}

// Counts a coefficient at place k. One that is coded more often than the one before it moves forward; the DC
// coefficient keeps its place.
inline void countCoefficient(VLCState::Place *scan, int k) {
    scan[k].total++;
    if (k > 1 && scan[k].total > scan[k - 1].total) std::swap(scan[k], scan[k - 1]);
}

}  // namespace kro::KRO_VARIANT

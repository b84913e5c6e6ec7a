// The codes of DV and its scan orders.
#pragma once

#include "core/variant.h"
#include "kro/dv.h"

namespace kro::KRO_VARIANT::dv {

// An entry of a table that is looked up by the next bits: the code's length, how many coefficients it skips and 64
// times the one it brings. Entries that no code fills have a length that no block holds.
constexpr uint32_t codeEntry(int length, int run, int value) {
    return static_cast<uint32_t>(length | (run & 255) << 8) | static_cast<uint32_t>(value) << 16;
}
constexpr uint32_t kUnusedEntry = 0xFF;

// 512 entries by the first 9 bits, then 512 by the last 9 of 13 for the longer codes, which start with four ones.
constexpr int kTableEntries = 1024;

struct DVCodeTable {
    uint32_t entry[kTableEntries];
};

// Run and amplitude in the order of the codes; a sign follows amplitudes above 0. Run 63 is the end of the block.
constexpr uint8_t kRunAmplitude[][2] = {
    {0, 1},  {0, 2},  {63, 0}, {1, 1},  {0, 3}, {0, 4}, {2, 1},  {1, 2},  {0, 5},  {0, 6},  {3, 1},  {4, 1},  {0, 7},
    {0, 8},  {5, 1},  {6, 1},  {2, 2},  {1, 3}, {1, 4}, {0, 9},  {0, 10}, {0, 11}, {7, 1},  {8, 1},  {9, 1},  {10, 1},
    {3, 2},  {4, 2},  {2, 3},  {1, 5},  {1, 6}, {1, 7}, {0, 12}, {0, 13}, {0, 14}, {0, 15}, {0, 16}, {0, 17}, {11, 1},
    {12, 1}, {13, 1}, {14, 1}, {5, 2},  {6, 2}, {3, 3}, {4, 3},  {2, 4},  {2, 5},  {1, 8},  {0, 18}, {0, 19}, {0, 20},
    {0, 21}, {0, 22}, {5, 3},  {3, 4},  {3, 5}, {2, 6}, {1, 9},  {1, 10}, {1, 11}, {0, 0},  {1, 0},  {6, 3},  {4, 4},
    {3, 6},  {1, 12}, {1, 13}, {1, 14}, {2, 0}, {3, 0}, {4, 0},  {5, 0},  {7, 2},  {8, 2},  {9, 2},  {10, 2}, {7, 3},
    {8, 3},  {4, 5},  {3, 7},  {2, 7},  {2, 8}, {2, 9}, {2, 10}, {2, 11}, {1, 15}, {1, 16}, {1, 17}};
constexpr uint8_t kCodesOfLength[] = {1, 1, 4, 4, 4, 8, 16, 16, 7, 8, 20};  // 2 to 12 bits, without the sign

constexpr DVCodeTable makeDVCodeTable() {
    DVCodeTable table = {};
    for (uint32_t &e : table.entry) e = kUnusedEntry;
    const auto add = [&](int code, int length, int run, int value) {
        const bool isShort = length <= 9;
        const int free = (isShort ? 9 : 13) - length;
        const int first = isShort ? code << free : 512 + (code << free & 511);
        for (int i = 0; i < 1 << free; i++) table.entry[first + i] = codeEntry(length, run, value);
    };
    int code = 0, next = 0;
    for (int length = 2; length <= 12; length++, code <<= 1)
        for (int i = 0; i < kCodesOfLength[length - 2]; i++, code++, next++) {
            const int run = kRunAmplitude[next][0], value = 64 * kRunAmplitude[next][1];
            if (value) {
                add(2 * code, length + 1, run, value);
                add(2 * code + 1, length + 1, run, -value);
            } else {
                add(code, length, run, 0);
            }
        }
    for (int run = 0; run < 64; run++, code++) add(code, 13, run, 0);
    return table;
}

inline constexpr DVCodeTable kDVCodeTable = makeDVCodeTable();

// The zigzag of 8-8 blocks, then the order of 2-4-8 blocks, in which sums and differences take turns.
inline constexpr uint8_t DVScanTables[128] = {
    0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,  12, 19, 26, 33, 40, 48, 41, 34, 27, 20,
    13, 6,  7,  14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51, 58, 59, 52, 45,
    38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63, 0,  32, 1,  33, 8,  40, 2,  34, 9,  41, 16, 48, 24, 56,
    17, 49, 10, 42, 3,  35, 4,  36, 11, 43, 18, 50, 25, 57, 26, 58, 19, 51, 12, 44, 5,  37, 6,  38, 13, 45,
    20, 52, 27, 59, 28, 60, 21, 53, 14, 46, 7,  39, 15, 47, 22, 54, 29, 61, 30, 62, 23, 55, 31, 63};

}  // namespace kro::KRO_VARIANT::dv

// The variable-length codes of JPEG XR coefficients, as ITU-T T.832 defines them.
#pragma once

#include "core/variant.h"

namespace kro::KRO_VARIANT::jpegxr {

struct Code {
    uint8_t value, length;
};

struct CodeTable {
    Code code[17];
    int8_t deltaLow[17], deltaHigh[17];  // what a symbol adds to the discriminants of AdaptiveVLCTable
    uint16_t decode[256];                // by the next 8 bits: symbol * 16 + length
};

// The code tables by number. An adaptive table moves to and fro between those of its alphabet.
enum {
    kIndexCodes = 0,            // 1 for a level above 1, plus 2 if a coefficient follows at once, 4 if after a run
    kLevelCodes = 4,            // levels from 2, then the escape
    kFirstIndexCodes = 6,       // 1 for no run before the first coefficient, plus 2 * an index
    kLastButOneIndexCode = 11,  // an index with one place left behind the coefficient
    kLastIndexCode = 12,        // and with none
    kRunCodes = 13,             // runs from 1, by the longest that fits: 1, 2, 3, 4, 5 or 6, 7 to 10, 11 or more
    kCodeTableCount = 20
};
constexpr struct {
    int first, last;
} kIndexAlphabet{kIndexCodes, kIndexCodes + 3}, kLevelAlphabet{kLevelCodes, kLevelCodes + 1},
    kFirstIndexAlphabet{kFirstIndexCodes, kFirstIndexCodes + 4};

constexpr int kLevelEscape = 16;

constexpr const char *kWords[kCodeTableCount][17] = {
    {"1", "00000", "001", "00001", "01", "0001"},
    {"01", "0000", "10", "0001", "11", "001"},
    {"0000", "0001", "01", "10", "11", "001"},
    {"00000", "00001", "01", "1", "0001", "001"},

    {"01", "10", "110", "111", "00100", "00101", "00110", "00111", "000100", "000101", "000110", "000111", "0000000",
     "0000001", "0000010", "0000011", "00001"},
    {"1", "01", "0010", "0011", "000100", "000101", "000110", "000111", "0000100", "0000101", "0000110", "0000111",
     "00000000", "00000001", "00000010", "00000011", "000001"},

    {"00001", "000001", "0000000", "0000001", "00100", "010", "00101", "1", "00110", "0001", "00111", "011"},
    {"0010", "00010", "000000", "000001", "0011", "010", "00011", "11", "011", "100", "00001", "101"},
    {"11", "001", "0000000", "0000001", "00001", "010", "0000010", "011", "100", "101", "0000011", "0001"},
    {"001", "11", "0000000", "00001", "00010", "010", "0000001", "011", "00011", "100", "000001", "101"},
    {"010", "1", "0000001", "0001", "0000010", "011", "00000000", "0010", "0000011", "0011", "00000001", "00001"},

    {"0", "110", "10", "111"},
    {"0", "1"},

    {""},
    {"1", "0"},
    {"1", "01", "00"},
    {"1", "01", "001", "000"},
    {"1", "01", "001", "0000", "00010", "00011"},
    {"1", "01", "0010", "0011", "00000", "00001", "000100", "000101", "000110", "000111"},
    {"1", "01", "0010", "0011", "00000", "00001", "0001000", "0001001", "0001010", "0001011", "0001100", "0001101",
     "0001110", "0001111"},
};

struct CodeTables {
    CodeTable table[kCodeTableCount];
};

constexpr CodeTables makeCodeTables() {
    CodeTables r{};
    for (int t = 0; t < kCodeTableCount; t++)
        for (int symbol = 0; symbol < 17 && kWords[t][symbol]; symbol++) {
            int value = 0, length = 0;
            for (const char *w = kWords[t][symbol]; *w; w++, length++) value = 2 * value + (*w - '0');
            r.table[t].code[symbol] = {static_cast<uint8_t>(value), static_cast<uint8_t>(length)};
            const int rest = 8 - length;
            for (int i = 0; i < 1 << rest; i++)
                r.table[t].decode[(value << rest) + i] = static_cast<uint16_t>(symbol * 16 + length);
        }
    for (const auto &alphabet : {kIndexAlphabet, kLevelAlphabet, kFirstIndexAlphabet})
        for (int t = alphabet.first; t <= alphabet.last; t++)
            for (int symbol = 0; symbol < 17; symbol++) {
                // How much shorter a symbol is in table i + 1 than in table i.
                const auto gain = [&](int i) {
                    return static_cast<int8_t>(r.table[i].code[symbol].length - r.table[i + 1].code[symbol].length);
                };
                r.table[t].deltaLow[symbol] = gain(t > alphabet.first ? t - 1 : t);
                r.table[t].deltaHigh[symbol] = gain(t < alphabet.last ? t : t - 1);
            }
    return r;
}

inline constexpr CodeTables kCodeTables = makeCodeTables();

// Which of the run codes applies, by the place in the block where a run starts, 1 to 14. The other entries serve
// damaged data, in which a first coefficient near the end says that a run follows.
constexpr uint8_t kRunCodeAt[18] = {6, 6, 6, 6, 6, 5, 5, 5, 5, 4, 4, 3, 2, 1, 0, 3, 0, 0};

// Levels above have no code.
constexpr uint32_t kMaxLevel = (1u << 30) + 1;

}  // namespace kro::KRO_VARIANT::jpegxr

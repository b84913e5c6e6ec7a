// The variable-length codes of JPEG XR coefficients, as ITU-T T.832 defines them.
#pragma once

#include "core/variant.h"

namespace kro::KRO_VARIANT {

struct Code {
    uint8_t value, length;
};

struct CodeBook {
    Code code[17];
    int8_t deltaLow[17], deltaHigh[17];  // what coding a symbol adds to `low` and `high` of VLCState::Table
    uint16_t decode[256];                // by the next 8 bits: symbol * 16 + length
};

// Books of one alphabet follow each other: an adaptive table moves from one to the next.
enum Book {
    kIndexBooks = 0,       // 1: the level is above 1; plus 2 if the next coefficient follows at once, 4 after a run
    kLevelBooks = 4,       // levels 2 to 17, the escape
    kFirstIndexBooks = 6,  // 1: no run before the first coefficient; plus 2 * an index
    kBookBeforeLast = 11,  // the index of a coefficient with one place left after it
    kBookLast = 12,        // and with none
    kRunBooks = 13,        // runs from 1, by the longest that fits: 1, 2, 3, 4, 5 or 6, 7 to 10, 11 and more
    kBookCount = 20
};
constexpr int kAlphabets[][2] = {{kIndexBooks, 4}, {kLevelBooks, 2}, {kFirstIndexBooks, 5}};

constexpr int kLevelEscape = 16;

constexpr const char *kWords[kBookCount][17] = {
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

struct CodeBooks {
    CodeBook book[kBookCount];
};

constexpr CodeBooks makeCodeBooks() {
    CodeBooks r{};
    for (int b = 0; b < kBookCount; b++)
        for (int symbol = 0; symbol < 17 && kWords[b][symbol]; symbol++) {
            int value = 0, length = 0;
            for (const char *w = kWords[b][symbol]; *w; w++, length++) value = 2 * value + (*w - '0');
            r.book[b].code[symbol] = {static_cast<uint8_t>(value), static_cast<uint8_t>(length)};
            const int unused = 8 - length;
            for (int i = 0; i < 1 << unused; i++)
                r.book[b].decode[(value << unused) + i] = static_cast<uint16_t>(symbol * 16 + length);
        }
    // By how much the code after a book is shorter than its own: for `low` that before it and itself, for `high` itself
    // and that after it. At either end both take the one pair there is.
    for (const auto &[first, count] : kAlphabets)
        for (int b = first; b < first + count; b++)
            for (int symbol = 0; symbol < 17; symbol++) {
                const auto difference = [&](int i) {
                    return static_cast<int8_t>(r.book[i].code[symbol].length - r.book[i + 1].code[symbol].length);
                };
                r.book[b].deltaLow[symbol] = difference(b > first ? b - 1 : b);
                r.book[b].deltaHigh[symbol] = difference(b < first + count - 1 ? b : b - 1);
            }
    return r;
}

inline constexpr CodeBooks kCodeBooks = makeCodeBooks();

// The book for a run from here on, by the place in the block (1 to 15). In damaged streams places go up to 17.
constexpr uint8_t kRunBookAt[18] = {19, 19, 19, 19, 19, 18, 18, 18, 18, 17, 17, 16, 15, 14, 13, 16, 13, 13};

// Levels above have no code.
constexpr uint32_t kMaxLevel = (1u << 30) + 1;

}  // namespace kro::KRO_VARIANT

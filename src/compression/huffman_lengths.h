// The lengths of Huffman codes from the frequencies of the symbols.
#pragma once

#include "core/variant.h"

namespace kro::compression {

struct SymbolFreq {
    int32_t symbol;
    uint32_t freq;
};

// Orders by frequency. What it does with equal ones decides which of them get the shorter codes, so it is part of what
// our encoders write.
void sortByFrequency(SymbolFreq *f, int count);

// Stores the lengths of the codes for at least two symbols, which are sorted, by symbol. Returns the greatest length
// and uses up `f`.
int buildCodeLengths(SymbolFreq *f, int count, uint32_t *lengths);

}  // namespace kro::compression

// Huffman's algorithm within the array of frequencies: each merged node takes the place of one of its halves.
#include "compression/huffman_lengths.h"

#include <utility>

namespace kro::compression {

void sortByFrequency(SymbolFreq *f, int count) {
    int low = 0, high = count - 1;
    while (high - low >= 9) {
        const int middle = low + (high - low + 1) / 2;
        if (f[low].freq > f[middle].freq) std::swap(f[low], f[middle]);
        if (f[low].freq > f[high].freq) std::swap(f[low], f[high]);
        if (f[middle].freq > f[high].freq) std::swap(f[middle], f[high]);
        const uint32_t pivot = f[middle].freq;
        int i = low + 1, j = high;
        for (;;) {
            while (i < j && f[i].freq <= pivot) i++;
            while (i < j && f[j].freq > pivot) j--;
            if (i == j) break;
            std::swap(f[i], f[j]);
        }
        int end = i;
        while (end - 1 > low && f[end - 1].freq == pivot) end--;
        sortByFrequency(f + low, end - low);
        low = i;
    }
    for (; high > low; high--) {
        int greatest = low;
        for (int i = low + 1; i <= high; i++)
            if (f[i].freq > f[greatest].freq) greatest = i;
        std::swap(f[greatest], f[high]);
    }
}

int buildCodeLengths(SymbolFreq *f, int count, uint32_t *lengths) {
    // Merges the two lightest nodes, again and again. The merged node goes by the second one's symbol, and the first
    // one keeps that as its link.
    for (int k = 0; k < count - 1; k++) {
        const SymbolFreq merged = {f[k + 1].symbol, f[k].freq + f[k + 1].freq};
        int i = k + 2;
        for (; i < count && f[i].freq <= merged.freq; i++) f[i - 1] = f[i];
        f[i - 1] = merged;
        f[k].freq = merged.symbol;
    }
    // Splits them again from the root: both halves are one bit longer than the whole, the lightest ones last.
    uint32_t length = 0;
    lengths[f[count - 1].symbol] = 0;
    for (int k = count - 2; k >= 0; k--) {
        length = lengths[f[k].freq] + 1;
        lengths[f[k].freq] = lengths[f[k].symbol] = length;
    }
    return static_cast<int>(length);
}

}  // namespace kro::compression

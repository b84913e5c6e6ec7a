// Huffman's algorithm within the array of frequencies.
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
    // Merges the two lightest nodes, again and again. Merged nodes arise in ascending order, so that the lightest one
    // is always the next symbol or the next merged node. Node k takes the place of frequency k, which is used by then.
    // Where a node or a symbol is merged, its frequency or length gives way to its parent's number.
    int symbol = 0, node = 0;
    const auto takeLightest = [&](int parent) {
        if (node == parent || (symbol < count && f[symbol].freq <= f[node].freq)) {
            lengths[f[symbol].symbol] = parent;
            return f[symbol++].freq;
        }
        return std::exchange(f[node++].freq, parent);
    };
    for (int k = 0; k < count - 1; k++) {
        const uint32_t freq = takeLightest(k);
        f[k].freq = freq + takeLightest(k);
    }
    // From the root on, every code is a bit longer than its parent's.
    f[count - 2].freq = 0;
    for (int k = count - 3; k >= 0; k--) f[k].freq = f[f[k].freq].freq + 1;
    for (int i = 0; i < count; i++) {
        uint32_t &length = lengths[f[i].symbol];
        length = f[length].freq + 1;
    }
    return static_cast<int>(lengths[f[0].symbol]);
}

}  // namespace kro::compression

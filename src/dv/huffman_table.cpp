// The caller's codes as a table that the next bits look up: one part by 9 of them, one for codes that start with 1111.
#include <algorithm>

#include "core/memory.h"
#include "dv/code_table.h"
#include "kro/dv.h"

namespace kro::KRO_VARIANT {

using namespace dv;

namespace {

// Wider tables can't be meant: the decoders look up 9 bits.
constexpr int kMaxWidth = 16;

// A list of codes: the table's width in bits, two words without meaning, then for every length from 1 to the width a
// count and that many codes with run and amplitude.
void addCodes(const int32_t *list, int width, int prefixLength, uint32_t *table) {
    const int32_t *next = list + 3;
    for (int length = 1; length <= width; length++)
        for (int32_t n = *next++; n > 0; n--, next += 3) {
            const int free = width - length;
            const uint32_t first = (static_cast<uint32_t>(next[0]) << free) & ((1u << width) - 1);
            const int value = static_cast<int>(static_cast<uint32_t>(next[2]) * 64);
            std::fill_n(table + first, 1u << free, codeEntry(prefixLength + length, next[1], value));
        }
}

}  // namespace

KroStatus KRO_CALL kroiInitAllocHuffmanTable_DV_32u(const int32_t *pCodes, const int32_t *pCodesAfter1111,
                                                    DVHuffmanTable **ppTable) {
    if (anyNull(pCodes, pCodesAfter1111, ppTable)) return kroStatusNullPointer;
    *ppTable = nullptr;
    const int width = pCodes[0] & 255, widthAfter1111 = pCodesAfter1111[0] & 255;
    if (width > kMaxWidth || widthAfter1111 > kMaxWidth) return kroStatusNoMemory;
    const int entries = std::max(kTableEntries, (1 << width) + (1 << widthAfter1111));
    auto *table = AllocWords<uint32_t>(entries);
    if (!table) return kroStatusNoMemory;
    std::fill_n(table, entries, kUnusedEntry);
    addCodes(pCodes, width, 0, table);
    addCodes(pCodesAfter1111, widthAfter1111, 4, table + (1 << width));
    *ppTable = reinterpret_cast<DVHuffmanTable *>(table);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiFreeHuffmanTable_DV_32u(DVHuffmanTable *pTable) {
    if (!pTable) return kroStatusNullPointer;
    FreeBuffer(pTable);
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

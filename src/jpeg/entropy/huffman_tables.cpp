// Huffman tables from their descriptions and the descriptions from symbol counts; the records' life in memory.
#include "core/memory.h"
#include "jpeg/entropy/huffman.h"

namespace kro::KRO_VARIANT {

using namespace jpeg;

namespace {

// Serves callers who provide the memory themselves. The assertions in the header pin these sizes,
// 24 bytes for a DecodeHuffmanState for example.
template <class Record>
KroStatus getBufSize(int32_t *pSize) {
    if (!pSize) return kroStatusNullPointer;
    *pSize = sizeof(Record);
    return kroStatusOk;
}

// A state of zeros is where coding starts: no bits pending and no run of ended blocks.
void reset(DecodeHuffmanState &state) { state = {}; }
void reset(EncodeHuffmanState &state) { HuffEncStateReset(state); }

template <class State>
KroStatus init(State *pState) {
    if (!pState) return kroStatusNullPointer;
    reset(*pState);
    return kroStatusOk;
}

template <class State>
KroStatus initAlloc(State **ppState) {
    if (!ppState) return kroStatusNullPointer;
    State *state = AllocWords<State>(1);
    // A failed allocation is reported as a null pointer and leaves *ppState as it was.
    if (!state) return kroStatusNullPointer;
    *ppState = state;
    return init(state);
}

// Serves all four records, since none has a destructor to run. Unlike free(), it reports null as
// an error.
KroStatus release(void *pRecord) {
    if (!pRecord) return kroStatusNullPointer;
    FreeBuffer(pRecord);
    return kroStatusOk;
}

// Codes of a length are consecutive numbers, and the next length goes on behind them with one more bit. Calls
// use(length, k, code, count) for each length; its first code is that of the k-th symbol. False means that it doesn't
// fit.
template <class Use>
KroStatus forEachLength(const uint8_t *bits, Use use) {
    // The next free code of the current length. With counts 0, 1, 5, 1, length 2 gets 00; (0 + 1)
    // << 1 = 2 starts length 3 with 010 .. 110, and (2 + 5) << 1 = 14 starts length 4 with 1110.
    uint32_t code = 0;
    int k = 0;
    for (int length = 1; length <= 16; length++, code <<= 1) {
        const int count = bits[length - 1];
        // The total is tested before the call, so `use` can index 256 symbols by k without a test
        // of its own.
        if (k + count > 256 || !use(length, k, code, count)) return kroStatusBadHuffmanTable;
        k += count;
        code += count;
    }
    return kroStatusOk;
}

// Fills two ways to a symbol: lookahead for codes of up to 8 bits, and the arrays by length, where
// code c of length n has its symbol at huffval[valptr[n] + c - mincode[n]]. With counts 0, 1, 5,
// code 100 is at 1 + 4 - 2 = 3.
KroStatus build(const uint8_t *bits, const uint8_t *vals, DecodeHuffmanSpec &spec) {
    ZeroBytes(&spec, sizeof spec);
    // No code is 17 bits long, so this place gets the same mark as a length without codes.
    spec.maxcode[17] = kNoCode;
    return forEachLength(bits, [&](int length, int k, uint32_t code, int count) {
        spec.maxcode[length] = count ? code + count - 1 : kNoCode;
        if (count == 0) return true;
        spec.mincode[length] = code;
        spec.valptr[length] = k;
        for (const int end = k + count; k < end; k++, code++) {
            spec.huffval[k] = vals[k];
            if (length > 8) continue;
            // A code of n bits starts 2^(8 - n) of the 256 bytes: 010 fills the 32 entries 64 ..
            // 95. The length in the high half keeps an entry from being 0 even for symbol 0, so 0
            // can stand for longer codes.
            const uint32_t entries = 1 << (8 - length), first = code * entries;
            // A code too big for its length would be written behind the table: a third code of
            // length 1 is 2 and starts at 2 * 128 = 256.
            if (first + entries > 256) return false;
            for (uint32_t i = 0; i < entries; i++) spec.lookahead[first + i] = length << 16 | vals[k];
        }
        return true;
    });
}

KroStatus build(const uint8_t *bits, const uint8_t *vals, EncodeHuffmanSpec &spec) {
    // Symbols that aren't listed keep length 0 from here. One that is listed twice keeps its later
    // code.
    ZeroBytes(&spec, sizeof spec);
    return forEachLength(bits, [&](int length, int k, uint32_t code, int count) {
        for (const int end = k + count; k < end; k++, code++)
            spec.codes[vals[k]] = {static_cast<uint16_t>(code), static_cast<uint16_t>(length)};
        // By now `code` is one past the last code of this length. Three codes of length 2 leave 3,
        // which passes; four leave 4, and 4 >> 2 is 1.
        return code >> length == 0;  // no code may consist of ones only
    });
}

template <class Spec>
KroStatus initSpec(const uint8_t *pBits, const uint8_t *pVals, Spec *pSpec) {
    if (anyNull(pBits, pVals, pSpec)) return kroStatusNullPointer;
    return build(pBits, pVals, *pSpec);
}

template <class Spec>
KroStatus initAllocSpec(const uint8_t *pBits, const uint8_t *pVals, Spec **ppSpec) {
    if (anyNull(pBits, pVals, ppSpec)) return kroStatusNullPointer;
    Spec *spec = AllocWords<Spec>(1);
    if (!spec) return kroStatusNullPointer;
    *ppSpec = spec;
    // The caller already has the record here, so it must be freed even if the table turns out bad.
    return build(pBits, pVals, *spec);
}

// The reserved symbol stands behind the 256 real ones. Sizes up to 32 are accepted at first and
// brought down to 16 afterwards.
constexpr int kReservedSymbol = 256, kSymbols = 257, kMaxSize = 32;

// The code lengths of an optimal code (ITU-T T.81, figure K.1). The reserved symbol takes the code of ones only.
void findCodeSizes(const uint32_t *counts, int (&sizes)[kSymbols]) {
    // The sum of 256 counts of 32 bits needs more than 32 bits. A frequency of 0 means that the
    // symbol doesn't occur or its subtree has joined another.
    uint64_t frequency[kSymbols];
    int next[kSymbols];  // links the symbols that share a subtree
    for (int i = 0; i < kSymbols; i++) {
        // With its count of 1 the reserved symbol is in every tree, so even a symbol that occurs
        // alone has a partner and gets a code of one bit.
        frequency[i] = i == kReservedSymbol ? 1 : counts[i];
        next[i] = -1;
        sizes[i] = 0;
    }
    // The rarest one; among equals the last.
    const auto findLeast = [&](int except) {
        int least = -1;
        for (int i = 0; i < kSymbols; i++)
            if (i != except && frequency[i] && (least < 0 || frequency[i] <= frequency[least])) least = i;
        return least;
    };
    // Adds a bit to the codes of a subtree and returns its last symbol.
    const auto lengthen = [&](int i) {
        for (sizes[i]++; next[i] >= 0; sizes[i]++) i = next[i];
        return i;
    };
    for (;;) {
        const int first = findLeast(-1), second = findLeast(first);
        if (second < 0) return;
        frequency[first] += frequency[second];
        frequency[second] = 0;
        // The first subtree must be lengthened before the second is linked to its end, or the
        // second would get two bits. With counts 2 and 1 for symbols 0 and 1, 256 and 1 join
        // first, then 0 joins them: sizes 1, 2 and, for 256, 2.
        next[lengthen(first)] = second;
        lengthen(second);
    }
}

}  // namespace

KroStatus KRO_CALL kroiDecodeHuffmanSpecGetBufSize_JPEG_8u(int32_t *pSize) {
    return getBufSize<DecodeHuffmanSpec>(pSize);
}
KroStatus KRO_CALL kroiEncodeHuffmanSpecGetBufSize_JPEG_8u(int32_t *pSize) {
    return getBufSize<EncodeHuffmanSpec>(pSize);
}
KroStatus KRO_CALL kroiDecodeHuffmanStateGetBufSize_JPEG_8u(int32_t *pSize) {
    return getBufSize<DecodeHuffmanState>(pSize);
}
KroStatus KRO_CALL kroiEncodeHuffmanStateGetBufSize_JPEG_8u(int32_t *pSize) {
    return getBufSize<EncodeHuffmanState>(pSize);
}

KroStatus KRO_CALL kroiDecodeHuffmanSpecInit_JPEG_8u(const uint8_t *pBits, const uint8_t *pVals,
                                                     DecodeHuffmanSpec *pSpec) {
    return initSpec(pBits, pVals, pSpec);
}
KroStatus KRO_CALL kroiEncodeHuffmanSpecInit_JPEG_8u(const uint8_t *pBits, const uint8_t *pVals,
                                                     EncodeHuffmanSpec *pSpec) {
    return initSpec(pBits, pVals, pSpec);
}
KroStatus KRO_CALL kroiDecodeHuffmanStateInit_JPEG_8u(DecodeHuffmanState *pState) { return init(pState); }
KroStatus KRO_CALL kroiEncodeHuffmanStateInit_JPEG_8u(EncodeHuffmanState *pState) { return init(pState); }

KroStatus KRO_CALL kroiDecodeHuffmanSpecInitAlloc_JPEG_8u(const uint8_t *pBits, const uint8_t *pVals,
                                                          DecodeHuffmanSpec **ppSpec) {
    return initAllocSpec(pBits, pVals, ppSpec);
}
KroStatus KRO_CALL kroiEncodeHuffmanSpecInitAlloc_JPEG_8u(const uint8_t *pBits, const uint8_t *pVals,
                                                          EncodeHuffmanSpec **ppSpec) {
    return initAllocSpec(pBits, pVals, ppSpec);
}
KroStatus KRO_CALL kroiDecodeHuffmanStateInitAlloc_JPEG_8u(DecodeHuffmanState **ppState) { return initAlloc(ppState); }
KroStatus KRO_CALL kroiEncodeHuffmanStateInitAlloc_JPEG_8u(EncodeHuffmanState **ppState) { return initAlloc(ppState); }

KroStatus KRO_CALL kroiDecodeHuffmanSpecFree_JPEG_8u(DecodeHuffmanSpec *pSpec) { return release(pSpec); }
KroStatus KRO_CALL kroiEncodeHuffmanSpecFree_JPEG_8u(EncodeHuffmanSpec *pSpec) { return release(pSpec); }
KroStatus KRO_CALL kroiDecodeHuffmanStateFree_JPEG_8u(DecodeHuffmanState *pState) { return release(pState); }
KroStatus KRO_CALL kroiEncodeHuffmanStateFree_JPEG_8u(EncodeHuffmanState *pState) { return release(pState); }

// Turns 256 counts by symbol into the two lists that the Spec functions take. The code of ones
// only stays free, as the encoder's table demands. If no symbol occurs, pBits is all 0 and
// pHuffval isn't written.
KroStatus KRO_CALL kroiEncodeHuffmanRawTableInit_JPEG_8u(const uint32_t *pCounts, uint8_t *pBits, uint8_t *pHuffval) {
    if (anyNull(pCounts, pBits, pHuffval)) return kroStatusNullPointer;
    int sizes[kSymbols], lengths[kMaxSize + 1] = {};
    findCodeSizes(pCounts, sizes);
    for (const int size : sizes) {
        // Keeps the index within `lengths`; the outputs are still untouched at this point.
        if (size > kMaxSize) return kroStatusBadHuffmanTable;
        if (size) lengths[size]++;
    }
    // Two codes that are too long make room for each other: one moves up a level, the other beside a shorter code
    // (figure K.3).
    for (int i = kMaxSize; i > 16; i--)
        while (lengths[i] > 0) {
            // With 2 codes of length 17 and one of 15 at hand, the pair and the shorter code
            // become three codes of length 16: 2/2^17 + 1/2^15 = 3/2^16, so the code space stays
            // exactly full. The search ends at a shorter code, because 257 symbols can't fill the
            // space with codes of 16 bits or more.
            int j = i - 2;
            while (lengths[j] == 0) j--;
            lengths[i] -= 2;
            lengths[i - 1]++;
            lengths[j + 1] += 2;
            lengths[j]--;
        }
    int longest = 16;
    while (longest > 0 && lengths[longest] == 0) longest--;
    // The last code of the longest length is the one of ones only, so taking one off there leaves
    // it unused. Without any symbol there is no length to take it from.
    if (longest) lengths[longest]--;  // the reserved symbol
    for (int i = 1; i <= 16; i++) pBits[i - 1] = lengths[i];
    // Goes by the sizes from before the shortening, hence up to 32. Only the order matters:
    // frequent symbols come first and so get the shorter codes.
    for (int size = 1; size <= kMaxSize; size++)
        for (int symbol = 0; symbol < kReservedSymbol; symbol++)
            if (sizes[symbol] == size) *pHuffval++ = symbol;
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

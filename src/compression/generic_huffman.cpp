// Huffman codes of up to 32 bits for single bytes. The code lengths are all that a decoder needs to know.
#include <algorithm>

#include "compression/huffman_lengths.h"
#include "core/memory.h"
#include "core/variant.h"

// Packed, since callers may put it anywhere.
struct __attribute__((packed)) HuffState {
    // Decoding: by the next 9 bits a symbol * 256 + the length of its code, 0 for longer codes.
    uint16_t lookup[512];
    // The longest codes have the lowest values, so every value fits a byte. kNoCode: the symbol has none.
    uint8_t lengths[256], codes[256];
    // Decoding of longer codes: the symbols by code; by length the first code, and where its symbol stands less the
    // code.
    uint8_t symbols[256];
    uint16_t firstCodes[33];
    int16_t symbolOffsets[33];
    uint8_t leastLength;    // of those above 9 bits; undefined, and never read, if there are none
    uint8_t maxCodeLength;  // 0 in a record that nobody initialised
    uint32_t lastWindow;    // greater 32 bits start with no code

    // What the last call left: bits to write, in the low end, or bits to decode, in the high end.
    uint64_t bits;
    int32_t bitCount;
};

namespace kro::KRO_VARIANT {

using namespace compression;

namespace {

constexpr int32_t kStateSize = 2596;  // what callers are told to allocate
static_assert(sizeof(HuffState) <= kStateSize);

constexpr int kMaxBits = 32, kLookupBits = 9;
constexpr uint8_t kNoCode = 255;

struct CodeLengths {
    uint32_t of[256];

    explicit CodeLengths(const int32_t *pLenTable) {
        for (int i = 0; i < 256; i++) of[i] = load<uint32_t>(pLenTable + i);
    }
    bool areInRange() const {
        return std::all_of(of, of + 256, [](uint32_t length) { return length <= kMaxBits; });
    }
};

// Makes the codes, longest first and within a length from the highest symbol down. Leaves the record as it is if the
// lengths describe no prefix code.
KroStatus buildCode(const uint32_t *lengths, HuffState &s) {
    int counts[kMaxBits + 1] = {}, longest = 0;
    for (int i = 0; i < 256; i++) {
        if (lengths[i] > kMaxBits) return kroStatusBadCodeLengths;
        counts[lengths[i]]++;
        longest = std::max<int>(longest, lengths[i]);
    }
    if (!longest) return kroStatusBadCodeLengths;

    // Each code takes its share of all 32-bit words. It must start at a multiple of that share, or two codes would
    // meet.
    uint64_t end = 0;
    for (int n = longest; n > 0; n--) {
        if (!counts[n]) continue;
        const uint64_t share = uint64_t{1} << (32 - n);
        if (end % share != 0) return kroStatusBadCodeLengths;
        end += counts[n] * share;
    }
    if (end > uint64_t{1} << 32) return kroStatusBadCodeLengths;
    s.lastWindow = static_cast<uint32_t>(end - 1);
    s.maxCodeLength = static_cast<uint8_t>(longest);

    int nextCodes[kMaxBits + 1];
    for (int n = longest, code = 0, symbol = 0; n > 0; n--) {
        s.firstCodes[n] = static_cast<uint16_t>(nextCodes[n] = code);
        s.symbolOffsets[n] = static_cast<int16_t>(symbol - code);
        if (n > kLookupBits && counts[n]) s.leastLength = static_cast<uint8_t>(n);
        symbol += counts[n];
        code = (code + counts[n]) / 2;
    }
    for (int i = 0; i < 512; i++) s.lookup[i] = 0;
    for (int symbol = 255; symbol >= 0; symbol--) {
        const int length = lengths[symbol];
        s.lengths[symbol] = length ? static_cast<uint8_t>(length) : kNoCode;
        s.codes[symbol] = 0;
        if (!length) continue;
        const int code = nextCodes[length]++;
        s.codes[symbol] = static_cast<uint8_t>(code);
        s.symbols[s.symbolOffsets[length] + code] = static_cast<uint8_t>(symbol);
        if (length > kLookupBits) continue;
        const int share = 1 << (kLookupBits - length);
        for (int i = 0; i < share; i++) s.lookup[code * share + i] = static_cast<uint16_t>(symbol * 256 + length);
    }
    s.bits = 0;
    s.bitCount = 0;
    return kroStatusOk;
}

// The code that the next 32 bits start with, as in `lookup`; 0 if there's none.
inline unsigned findCode(const HuffState &s, uint32_t window) {
    if (const unsigned found = s.lookup[window >> (32 - kLookupBits)]) return found;
    if (window > s.lastWindow) return 0;
    int length = s.leastLength;
    while (window >> (32 - length) < s.firstCodes[length]) length++;
    return s.symbols[s.symbolOffsets[length] + static_cast<int>(window >> (32 - length))] * 256u + length;
}

}  // namespace

KroStatus KRO_CALL krosHuffGetSize_8u(int32_t *pSize) {
    if (!pSize) return kroStatusNullPointer;
    *pSize = kStateSize;
    return kroStatusOk;
}

KroStatus KRO_CALL krosEncodeHuffInit_8u(const int32_t *pFreqTable, HuffState *pState) {
    if (anyNull(pFreqTable, pState)) return kroStatusNullPointer;
    SymbolFreq used[256];
    int count = 0;
    uint64_t total = 0;
    for (int i = 0; i < 256; i++)
        if (const uint32_t freq = load<uint32_t>(pFreqTable + i)) {
            used[count++] = {i, freq};
            total += freq;
        }
    if (!count || total > INT32_MAX) return kroStatusBadFrequencies;
    uint32_t lengths[256] = {};
    if (count == 1) {
        lengths[used[0].symbol] = 1;
    } else {
        sortByFrequency(used, count);
        if (buildCodeLengths(used, count, lengths) > kMaxBits) return kroStatusCodeTooLong;
    }
    return buildCode(lengths, *pState);
}

KroStatus KRO_CALL krosEncodeHuffInitAlloc_8u(const int32_t *pFreqTable, HuffState **ppState) {
    if (!ppState) return kroStatusNullPointer;
    *ppState = static_cast<HuffState *>(AllocBuffer(kStateSize));
    return KRO_VARIANT::krosEncodeHuffInit_8u(pFreqTable, *ppState);
}

KroStatus KRO_CALL krosDecodeHuffInit_8u(const int32_t *pLenTable, HuffState *pState) {
    if (anyNull(pLenTable, pState)) return kroStatusNullPointer;
    return buildCode(CodeLengths(pLenTable).of, *pState);
}

KroStatus KRO_CALL krosDecodeHuffInitAlloc_8u(const int32_t *pLenTable, HuffState **ppState) {
    if (anyNull(pLenTable, ppState)) return kroStatusNullPointer;
    *ppState = static_cast<HuffState *>(AllocBuffer(kStateSize));
    return KRO_VARIANT::krosDecodeHuffInit_8u(pLenTable, *ppState);
}

KroStatus KRO_CALL krosHuffGetLenCodeTable_8u(int32_t *pLenTable, const HuffState *pState) {
    if (anyNull(pLenTable, pState)) return kroStatusNullPointer;
    for (int i = 0; i < 256; i++) store(pLenTable + i, pState->lengths[i] == kNoCode ? 0 : int32_t{pState->lengths[i]});
    return kroStatusOk;
}

KroStatus KRO_CALL krosEncodeHuff_8u(const uint8_t *pSrc, int32_t srcLen, uint8_t *pDst, int32_t *pDstLen,
                                     HuffState *pState) {
    if (anyNull(pSrc, pDst, pDstLen, pState)) return kroStatusNullPointer;
    if (srcLen < 1) return kroStatusBadSize;
    const HuffState &s = *pState;
    uint32_t bits = static_cast<uint32_t>(s.bits);
    int count = s.bitCount;
    uint8_t *dst = pDst;
    for (ptrdiff_t i = 0; i < srcLen; i++) {
        const int length = s.lengths[pSrc[i]];
        const uint32_t code = s.codes[pSrc[i]];
        count += length;
        if (count < 32) {
            bits = bits << length | code;
            continue;
        }
        if (length == kNoCode) return kroStatusBadCodeLengths;
        count -= 32;  // the bits of this code that the next group gets
        const uint32_t before = length - count < 32 ? bits << (length - count) : 0;
        store(dst, __builtin_bswap32(before | code >> count));
        dst += 4;
        bits = code;
    }
    pState->bits = bits;
    pState->bitCount = count;
    *pDstLen = static_cast<int32_t>(dst - pDst);
    return kroStatusOk;
}

KroStatus KRO_CALL krosEncodeHuffFinal_8u(uint8_t *pDst, int32_t *pDstLen, const HuffState *pState) {
    if (anyNull(pDst, pDstLen, pState)) return kroStatusNullPointer;
    const int count = pState->bitCount;
    const uint64_t group = pState->bits << (32 - count);
    *pDstLen = (count + 7) / 8;
    for (int i = 0; i < *pDstLen; i++) pDst[i] = static_cast<uint8_t>(group >> (24 - 8 * i));
    return kroStatusOk;
}

KroStatus KRO_CALL krosEncodeHuffOne_8u(uint8_t value, uint8_t *pDst, int32_t dstBitOffset, const HuffState *pState) {
    if (anyNull(pDst, pState)) return kroStatusNullPointer;
    if (dstBitOffset < 0 || dstBitOffset > 7) return kroStatusBadSize;
    const int length = pState->lengths[value];
    if (length == kNoCode) return kroStatusBadCodeLengths;
    const uint64_t bits = uint64_t{pState->codes[value]} << (64 - length) >> dstBitOffset;
    pDst[0] = static_cast<uint8_t>((dstBitOffset ? pDst[0] : 0) | bits >> 56);
    for (int i = 1; i < (dstBitOffset + length + 7) / 8; i++) pDst[i] = static_cast<uint8_t>(bits >> (56 - 8 * i));
    return kroStatusOk;
}

KroStatus KRO_CALL krosHuffGetDstBuffSize_8u(const int32_t *pLenTable, int32_t srcLen, int32_t *pEncDstSize,
                                             int32_t *pDecDstSize) {
    if (!pLenTable) return kroStatusNullPointer;
    if (srcLen < 1) return kroStatusBadSize;
    const CodeLengths lengths(pLenTable);
    if (!lengths.areInRange()) return kroStatusBadCodeLengths;
    uint64_t shortest = kMaxBits, longest = 1;
    for (const uint64_t length : lengths.of) {
        if (!length) continue;
        shortest = std::min(shortest, length);
        longest = std::max(longest, length);
    }
    const uint64_t encoded = (srcLen * longest + longest + 7) / 8, decoded = uint64_t{64} * srcLen / shortest;
    if ((pEncDstSize && encoded > INT32_MAX) || (pDecDstSize && decoded > INT32_MAX)) return kroStatusBadSize;
    if (pEncDstSize) *pEncDstSize = static_cast<int32_t>(encoded);
    if (pDecDstSize) *pDecDstSize = static_cast<int32_t>(decoded);
    return kroStatusOk;
}

KroStatus KRO_CALL krosDecodeHuff_8u(const uint8_t *pSrc, int32_t srcLen, uint8_t *pDst, int32_t *pDstLen,
                                     HuffState *pState) {
    if (anyNull(pSrc, pDst, pDstLen, pState)) return kroStatusNullPointer;
    if (srcLen < 1 || *pDstLen < 1) return kroStatusBadSize;
    const HuffState &s = *pState;
    const uint8_t *src = pSrc, *const srcEnd = pSrc + srcLen;
    uint8_t *dst = pDst, *const dstEnd = pDst + *pDstLen;
    uint64_t bits = s.bits;
    int count = s.bitCount;

    // With 56 bits loaded, six short codes need no further look at the source.
    while (srcEnd - src >= 8 && dstEnd - dst >= 8) {
        bits |= __builtin_bswap64(load<uint64_t>(src)) >> count;
        src += (63 - count) / 8;
        count |= 56;
        unsigned found = 1;
        for (int i = 0; i < 6 && (found = s.lookup[bits >> (64 - kLookupBits)]) != 0; i++) {
            *dst++ = static_cast<uint8_t>(found >> 8);
            bits <<= found & 255;
            count -= found & 255;
        }
        if (found || count < kMaxBits) continue;
        found = findCode(s, static_cast<uint32_t>(bits >> 32));
        if (!found) return kroStatusError;
        *dst++ = static_cast<uint8_t>(found >> 8);
        bits <<= found & 255;
        count -= found & 255;
    }
    bits &= ~(~uint64_t{0} >> count);  // whole bytes count as loaded, a part of the next one was too

    const auto fill = [&] {
        for (; count < 56 && src < srcEnd; count += 8) bits |= uint64_t{*src++} << (56 - count);
    };
    for (; dst < dstEnd; dst++) {
        fill();
        const unsigned found = findCode(s, static_cast<uint32_t>(bits >> 32));
        if (!found) return kroStatusError;
        const int length = found & 255;
        if (length > count) break;
        *dst = static_cast<uint8_t>(found >> 8);
        bits <<= length;
        count -= length;
    }
    // The room may have ended within a code. What is left of its source belongs to the next call.
    fill();
    pState->bits = bits;
    pState->bitCount = count;
    *pDstLen = static_cast<int32_t>(dst - pDst);
    return kroStatusOk;
}

KroStatus KRO_CALL krosDecodeHuffOne_8u(const uint8_t *pSrc, int32_t srcBitOffset, uint8_t *pDst,
                                        const HuffState *pState) {
    if (anyNull(pSrc, pDst, pState)) return kroStatusNullPointer;
    if (srcBitOffset < 0 || srcBitOffset > 7 || pState->maxCodeLength < 1) return kroStatusBadSize;
    // A byte at a time: the source may end with the code.
    uint64_t bits = uint64_t{*pSrc} << (56 + srcBitOffset);
    for (int count = 8 - srcBitOffset;; count += 8) {
        const unsigned found = findCode(*pState, static_cast<uint32_t>(bits >> 32));
        if (!found) return kroStatusError;
        if (static_cast<int>(found & 255) <= count) {
            *pDst = static_cast<uint8_t>(found >> 8);
            return kroStatusOk;
        }
        bits |= uint64_t{*++pSrc} << (56 - count);
    }
}

// A packed table of code lengths is a row of half-bytes: 0 to 12 is a number above the current base, 13 to 15 make the
// base 0, 13 or 26. The numbers are the lengths, but after three equal ones in a row comes how often they repeat
// further. The table counts as if a 0 stood before it.

KroStatus KRO_CALL krosHuffLenCodeTablePack_8u(const int32_t *pLenTable, uint8_t *pDst, int32_t *pDstLen) {
    if (anyNull(pLenTable, pDst, pDstLen)) return kroStatusNullPointer;
    if (*pDstLen < 1) return kroStatusBadSize;
    const CodeLengths lengths(pLenTable);
    if (!lengths.areInRange()) {
        *pDstLen = 0;
        return kroStatusBadCodeLengths;
    }
    const int room = *pDstLen;
    int halves = 0, base = 0;
    const auto put = [&](int half) {
        const int i = halves++ / 2;
        if (i < room) pDst[i] = static_cast<uint8_t>(halves % 2 ? half << 4 : pDst[i] | half);
    };
    const auto putNumber = [&](int v) {
        const int range = v / 13;
        if (range != base) put(13 + range);
        base = range;
        put(v % 13);
    };
    constexpr int kLongestRun = 34;
    int last = 0, run = 0;
    const auto endRun = [&] {
        if (run) putNumber(last);
        if (run > 1) {
            putNumber(last);
            putNumber(run - 2);
        }
        run = 0;
    };
    for (const int length : lengths.of) {
        if (length != last || run == kLongestRun) endRun();
        if (length == last)
            run++;
        else
            putNumber(last = length);
    }
    endRun();
    const int size = (halves + 1) / 2;
    *pDstLen = std::min(size, room);
    return size > room ? kroStatusBadSize : kroStatusOk;
}

KroStatus KRO_CALL krosHuffLenCodeTableUnpack_8u(const uint8_t *pSrc, int32_t *pSrcLen, int32_t *pLenTable) {
    if (anyNull(pSrc, pSrcLen, pLenTable)) return kroStatusNullPointer;
    if (*pSrcLen < 1) return kroStatusBadSize;
    int64_t halves = 0;  // a damaged table may select bases without end
    int base = 0;
    const auto take = [&] {
        const int64_t i = halves / 2;
        const int byte = i < *pSrcLen ? pSrc[i] : 0;
        return halves++ % 2 ? byte & 15 : byte >> 4;
    };
    const auto takeNumber = [&] {
        int v = take();
        for (; v >= 13; v = take()) base = (v - 13) * 13;
        return base + v;
    };
    for (int i = 0, last = 0, repeats = 0; i < 256 || repeats == 2;) {
        const int v = takeNumber();
        if (repeats == 2) {
            for (int k = 0; k < v && i < 256; k++) store(pLenTable + i++, last);
            repeats = 0;
        } else {
            store(pLenTable + i++, v);
            repeats = v == last ? repeats + 1 : 0;
            last = v;
        }
    }
    const int64_t size = (halves + 1) / 2;
    if (size > *pSrcLen) return kroStatusBadSize;
    *pSrcLen = static_cast<int32_t>(size);
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

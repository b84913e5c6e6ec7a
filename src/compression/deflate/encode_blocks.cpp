// The coders of single blocks, the choice between them, and the stream's trailer.
#include <algorithm>
#include <cstring>

#include "compression/deflate/encoder.h"

namespace kro::common {

using namespace deflate;

namespace {

// The destination of a call. What has no room there waits in the record and comes first in the next call.
class BlockWriter {
  public:
    BlockWriter(Encoder &s, uint8_t *dst, int32_t room) : s(s), p(dst), end(dst + room) {}

    void put(uint32_t value, int n) {
        s.bits |= value << s.bitCount;
        for (s.bitCount += n; s.bitCount >= 8; s.bitCount -= 8, s.bits >>= 8)
            s.queue[s.queueEnd++] = static_cast<uint8_t>(s.bits);
    }
    void fillByte() { put(0, -s.bitCount & 7); }
    void putWord(uint32_t v) {
        put(v % 65536, 16);
        put(v / 65536, 16);
    }
    void putHeader(const DynamicBlock &block) {
        for (int i = 0; i < block.headerBits; i += 8) put(block.header[i / 8], std::min(block.headerBits - i, 8));
    }

    // Whether everything found room.
    bool drain() {
        const int32_t n = std::min<ptrdiff_t>(s.queueEnd - s.queueStart, end - p);
        putBytes(s.queue + s.queueStart, n);
        s.queueStart += n;
        if (s.queueStart < s.queueEnd) return false;
        s.queueStart = s.queueEnd = 0;
        return true;
    }

    void putBytes(const uint8_t *src, size_t n) {
        std::memcpy(p, src, n);
        p += n;
    }

    // Takes pairs as long as there is room for a byte. The last one's bits may have to wait.
    const LZ77Pair *putPairs(const LZ77Pair *pair, const LZ77Pair *pairsEnd, const BlockCodes &codes) {
        FastBits fast{s.bits, s.bitCount, p};
        for (; pair != pairsEnd && end - fast.p >= 16; pair++) {
            putPair(load<LZ77Pair>(pair), codes, fast);
            fast.flush();
        }
        s.bits = static_cast<uint32_t>(fast.bits);
        s.bitCount = fast.count;
        p = fast.p;
        for (; pair != pairsEnd && p != end; pair++) {
            putPair(load<LZ77Pair>(pair), codes, *this);
            drain();
        }
        return pair;
    }

    ptrdiff_t room() const { return end - p; }

    void finish(uint8_t **ppDst, int32_t *pDstLen) const {
        *ppDst = p;
        *pDstLen = static_cast<int32_t>(end - p);
    }

  private:
    // Writes whole registers, where there is room for them.
    struct FastBits {
        size_t bits;
        int count;
        uint8_t *p;

        void put(uint32_t value, int n) {
            if (sizeof bits < 8) flush();  // 64 bits hold a pair
            bits |= static_cast<size_t>(value) << count;
            count += n;
        }
        void flush() {
            store(p, bits);
            p += count / 8;
            bits >>= count / 8 * 8;
            count %= 8;
        }
    };

    template <class Writer>
    static void putPair(LZ77Pair v, const BlockCodes &codes, Writer &writer) {
        const auto putCode = [&](WrittenCode c) { writer.put(c / 32, c % 32); };
        if (!v.distance) {
            putCode(codes.litLens[v.lengthOrLiteral]);
            return;
        }
        putCode(codes.litLens[kFirstLength + v.lengthOrLiteral - kMinMatch]);
        const int symbol = distanceSymbol(v.distance);
        putCode(codes.distances[symbol]);
        writer.put(v.distance - kDistanceBases[symbol], kDistanceExtraBits[symbol]);
    }

    Encoder &s;
    uint8_t *p, *const end;
};

bool isLast(const Encoder &s, int32_t flush) { return flush == kroFlushFinish && s.pendingInput == 0; }

// Ends the Huffman block that an earlier call left open, if any.
void endHuffmanBlock(Encoder &s, BlockWriter &out) {
    if (s.codedBlock == kNoBlock) return;
    const WrittenCode end = (s.codedBlock == kroHuffModeFixed ? fixedCodes : s.codes).litLens[kEndOfBlock];
    out.put(end / 32, end % 32);
    s.codedBlock = kNoBlock;
}

// Begins a block of any type: what was selected is used or void then.
void beginBlock(Encoder &s, BlockWriter &out, bool final) {
    endHuffmanBlock(s, out);
    out.put(final, 1);
    s.finalBlock = final;
    s.selectedMode = kNoBlock;
}

void putStoredLength(BlockWriter &out, int32_t length) {
    out.put(0, 2);
    out.fillByte();
    out.put(length, 16);
    out.put(length ^ 0xFFFF, 16);
}

KroStatus encodeHuffmanBlock(KroHuffMode type, const LZ77Pair **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                             int32_t *pDstLen, int32_t flush, LZ77State *pLZ77State) {
    if (anyNull(ppSrc, ppDst, pSrcLen, pDstLen) || anyNull(*ppDst, pLZ77State)) return kroStatusNullPointer;
    if (*pDstLen < 0 || *pSrcLen < 0) return kroStatusBadSize;
    if (!*ppSrc && *pSrcLen > 0) return kroStatusNullPointer;
    if (*pDstLen == 0) return kroStatusDestinationFull;

    Encoder &s = *static_cast<Encoder *>(pLZ77State);
    const LZ77Pair *const pairs = *ppSrc;
    const int32_t count = *pSrcLen;
    // A block begins where the caller announced one, or where the rest of another type's block comes to this coder.
    const bool isOpen = s.codedBlock != kNoBlock, begins = s.blockOpened || (isOpen && s.codedBlock != type && count);
    const bool isSelected = type == kroHuffModeDynamic && s.selectedMode != kNoBlock && s.selectedPairs == pairs &&
                            count <= s.selectedCount;
    if (s.storedLeft || (count && !isOpen && !begins)) return kroStatusError;
    if (begins ? !arePairsValid(pairs, count) : count > s.pairsLeft) return kroStatusBadSize;

    BlockWriter out(s, *ppDst, *pDstLen);
    const auto finish = [&](KroStatus status) {
        out.finish(ppDst, pDstLen);
        return status;
    };
    if (!out.drain()) return finish(kroStatusDestinationFull);
    if (begins) {
        beginBlock(s, out, isLast(s, flush));
        if (type == kroHuffModeFixed) {
            out.put(1, 2);
        } else {
            if (!isSelected) buildDynamicBlock(pairs, count, s.selectedBlock);
            out.putHeader(s.selectedBlock);
            s.codes = s.selectedBlock.codes;
        }
        s.blockOpened = s.storedBlock = 0;
        s.codedBlock = type;
        out.drain();
    }
    *ppSrc = out.putPairs(pairs, pairs + count, type == kroHuffModeFixed ? fixedCodes : s.codes);
    s.pairsLeft = *pSrcLen = static_cast<int32_t>(pairs + count - *ppSrc);
    if (s.pairsLeft) return finish(kroStatusDestinationFull);

    const bool aligns = flush == kroFlushSync || flush == kroFlushFull;
    if (s.codedBlock != kNoBlock) {
        endHuffmanBlock(s, out);
        if (aligns && !s.finalBlock) {
            out.put(0, 1);
            putStoredLength(out, 0);
        }
    }
    if (isLast(s, flush) && !s.finalBlock) {
        // The last block didn't know that it would be the last: an empty fixed one follows.
        s.finalBlock = 1;
        out.put(3, 10);
    }
    if (s.finalBlock) out.fillByte();
    // Between blocks, what is left can wait for the next one.
    if (!out.drain() && (aligns || s.finalBlock)) return finish(kroStatusDestinationFull);
    return finish(s.finalBlock ? kroStatusStreamEnd : kroStatusOk);
}

}  // namespace

KroStatus KRO_CALL krosEncodeLZ77SelectHuffMode_8u(const LZ77Pair *pSrc, int32_t srcLen, KroHuffMode *pHuffMode,
                                                   LZ77State *pLZ77State) {
    if (anyNull(pSrc, pHuffMode, pLZ77State)) return kroStatusNullPointer;
    if (srcLen < 0) return kroStatusBadSize;
    Encoder &s = *static_cast<Encoder *>(pLZ77State);
    if (s.selectedMode == kNoBlock) {
        if (!arePairsValid(pSrc, srcLen)) return kroStatusBadSize;
        DynamicBlock &block = s.selectedBlock;
        buildDynamicBlock(pSrc, srcLen, block);
        const uint64_t stored = block.storedBits + 32, fixed = block.fixedBits + 3;
        // Of the header only the whole bytes count.
        const uint64_t dynamic = block.dynamicBits + 3 + (s.bitCount + 1 + block.headerBits) / 8 * 8;
        s.selectedMode = stored < std::min(fixed, dynamic) ? kroHuffModeStored
                         : fixed < dynamic                 ? kroHuffModeFixed
                                                           : kroHuffModeDynamic;
        s.selectedPairs = pSrc;
        s.selectedCount = srcLen;
    }
    *pHuffMode = s.selectedMode;
    return kroStatusOk;
}

KroStatus KRO_CALL krosEncodeLZ77FixedHuff_8u(const LZ77Pair **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                              int32_t *pDstLen, int32_t flush, LZ77State *pLZ77State) {
    return encodeHuffmanBlock(kroHuffModeFixed, ppSrc, pSrcLen, ppDst, pDstLen, flush, pLZ77State);
}

KroStatus KRO_CALL krosEncodeLZ77DynamicHuff_8u(const LZ77Pair **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                                int32_t *pDstLen, int32_t flush, LZ77State *pLZ77State) {
    return encodeHuffmanBlock(kroHuffModeDynamic, ppSrc, pSrcLen, ppDst, pDstLen, flush, pLZ77State);
}

KroStatus KRO_CALL krosEncodeLZ77StoredBlock_8u(const uint8_t **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                                int32_t *pDstLen, int32_t flush, LZ77State *pLZ77State) {
    if (anyNull(ppSrc, ppDst, pSrcLen, pDstLen) || anyNull(*ppSrc, *ppDst) || !pLZ77State) return kroStatusNullPointer;
    Encoder &s = *static_cast<Encoder *>(pLZ77State);
    if (*pDstLen < 0 || *pSrcLen < 0 || *pSrcLen < s.storedLeft) return kroStatusBadSize;

    BlockWriter out(s, *ppDst, *pDstLen);
    KroStatus status = kroStatusDestinationFull;
    while (out.room() && out.drain()) {
        const int32_t n = static_cast<int32_t>(std::min<ptrdiff_t>(s.storedLeft, out.room()));
        out.putBytes(*ppSrc, n);
        *ppSrc += n;
        *pSrcLen -= n;
        s.storedLeft -= n;
        if (s.storedLeft) break;
        if (s.storedBlock && *pSrcLen == 0 && (s.finalBlock || !isLast(s, flush))) {
            s.storedBlock = 0;
            status = s.finalBlock ? kroStatusStreamEnd : kroStatusOk;
            break;
        }
        s.storedBlock = 1;
        s.storedLeft = std::min(*pSrcLen, 65535);
        beginBlock(s, out, isLast(s, flush) && s.storedLeft == *pSrcLen);
        putStoredLength(out, s.storedLeft);
    }
    out.finish(ppDst, pDstLen);
    return status;
}

KroStatus KRO_CALL krosEncodeLZ77Flush_8u(uint8_t **ppDst, int32_t *pDstLen, LZ77State *pLZ77State) {
    if (anyNull(ppDst, pDstLen, pLZ77State) || !*ppDst) return kroStatusNullPointer;
    if (*pDstLen < 0) return kroStatusBadSize;
    Encoder &s = *static_cast<Encoder *>(pLZ77State);
    const bool isComplete = s.finalBlock && s.codedBlock == kNoBlock && s.storedLeft == 0;
    if (s.status != kroLZ77Closing || s.checksumKind < kroChecksumNone || s.checksumKind > kroChecksumCrc32 ||
        !isComplete)
        return kroStatusError;

    BlockWriter out(s, *ppDst, *pDstLen);
    const bool isWritten = s.trailerDue && s.queueStart == s.queueEnd;
    if (!s.trailerDue) {
        if (s.checksumKind == kroChecksumAdler32) {
            out.putWord(__builtin_bswap32(s.checksum));
        } else {
            out.putWord(s.checksum);
            out.putWord(s.inputBytes);
        }
    }
    out.drain();
    s.trailerDue = !isWritten && out.room() == 0;
    out.finish(ppDst, pDstLen);
    return s.trailerDue ? kroStatusDestinationFull : kroStatusOk;
}

}  // namespace kro::common

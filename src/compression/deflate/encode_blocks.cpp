// The coders of single blocks, the choice between them, and the stream's trailer.
#include <algorithm>
#include <cstring>

#include "compression/deflate/bit_writer.h"
#include "compression/deflate/encoder.h"

namespace kro::common {

using namespace deflate;

namespace {

// The destination of a call. What has no room there waits in the record and comes first in the next call.
class BlockWriter {
  public:
    BlockWriter(Encoder &s, uint8_t *dst, int32_t room) : s(s), p(dst), end(dst + room) {}

    void put(uint32_t value, int n) {
        BitWriter queue{s.bits, s.bitCount, s.queue + s.queueEnd};
        queue.put(value, n);
        queue.flush();
        s.bits = static_cast<uint32_t>(queue.bits);
        s.bitCount = queue.count;
        s.queueEnd = static_cast<int32_t>(queue.p - s.queue);
    }
    void put(HuffCode c) { put(c.code, c.length); }
    void putWord(uint32_t v) {
        put(v % 65536, 16);
        put(v / 65536, 16);
    }
    void putBlockHeader(BlockType type, bool isFinal) { put(isFinal | type << 1, 3); }
    void putCodes(const DynamicBlock &block) {
        for (int i = 0; i < block.headerBits; i += 8) put(block.header[i / 8], std::min(block.headerBits - i, 8));
    }
    void putStoredLength(int32_t length) {
        fillByte();
        put(length, 16);
        put(length ^ 0xFFFF, 16);
    }
    void fillByte() {
        put(0, -s.bitCount & 7);
        s.bitsAtBlockEnd = 0;
    }

    // Whether everything found room.
    bool drain() {
        const int32_t n = std::min<ptrdiff_t>(s.queueEnd - s.queueStart, end - p);
        std::memcpy(p, s.queue + s.queueStart, n);
        p += n;
        s.queueStart += n;
        if (s.queueStart < s.queueEnd) return false;
        s.queueStart = s.queueEnd = 0;
        return true;
    }

    void putBytes(const uint8_t *src, size_t n) {
        CopyBytes(src, p, n);
        p += n;
    }

    // Takes pairs as long as there is room for a byte. The last one's bits may have to wait.
    const LZ77Pair *WritePairCodesKernel(const LZ77Pair *pair, const LZ77Pair *pairsEnd, const BlockCodes &codes) {
        constexpr ptrdiff_t kPairRoom = 16;  // 8 bytes, and what the writer changes behind them
        BitWriter direct{s.bits, s.bitCount, p};
        for (; pair != pairsEnd && end - direct.p >= kPairRoom; pair++) {
            putPair(load<LZ77Pair>(pair), codes, direct);
            direct.flush();
        }
        s.bits = static_cast<uint32_t>(direct.bits);
        s.bitCount = direct.count;
        p = direct.p;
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
    template <class Writer>
    static void putPair(LZ77Pair v, const BlockCodes &codes, Writer &writer) {
        const auto putCode = [&](HuffCode c) { writer.put(c.code, c.length); };
        if (!v.distance) {
            putCode(codes.literals[v.lengthOrLiteral]);
            return;
        }
        putCode(codes.lengths[v.lengthOrLiteral - kMinMatch]);
        const int symbol = distanceSymbol(v.distance);
        putCode(codes.distances[symbol]);
        writer.put(v.distance - kDistanceBases[symbol], kDistanceExtraBits[symbol]);
    }

    Encoder &s;
    uint8_t *p, *const end;
};

bool isLast(const Encoder &s, int32_t flush) { return flush == kroFlushFinish && s.pendingInput == 0; }

const BlockCodes &codesOf(const Encoder &s) { return s.blockType == kroHuffModeFixed ? fixedCodes : s.codes; }

void endHuffmanBlock(Encoder &s, BlockWriter &out) {
    const HuffCode end = codesOf(s).literals[kEndOfBlock];
    s.bitsAtBlockEnd = s.bitCount + end.length;
    out.put(end);
    s.pairsLeft = 0;
}

// Begins a block of any type behind the last one, whose rest may have come to another coder. What was selected is used
// or void then.
void beginBlock(Encoder &s, BlockWriter &out, KroHuffMode type, bool isFinal) {
    if (s.pairsLeft) endHuffmanBlock(s, out);
    out.putBlockHeader(type == kroHuffModeFixed     ? kFixedBlock
                       : type == kroHuffModeDynamic ? kDynamicBlock
                                                    : kStoredBlock,
                       isFinal);
    s.blockType = type;
    s.finalBlock = isFinal;
    s.huffMode = kNoMode;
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
    const bool begins = s.blockStage == kBlockOpened || (count && s.pairsLeft && s.blockType != type);
    if (s.storedLeft > 0 || (begins ? s.finalBlock && isInBlock(s) : count && !s.pairsLeft)) return kroStatusError;
    if (begins ? !arePairsValid(pairs, count) : count > s.pairsLeft) return kroStatusBadSize;

    BlockWriter out(s, *ppDst, *pDstLen);
    const auto finish = [&](KroStatus status) {
        out.finish(ppDst, pDstLen);
        return status;
    };
    if (!out.drain()) return finish(kroStatusDestinationFull);
    s.storedLeft = kNoStoredBlock;
    if (begins) {
        const bool isSelected = s.huffMode != kNoMode && s.selectedPairs == pairs && count <= s.selectedCount;
        beginBlock(s, out, type, isLast(s, flush));
        if (type == kroHuffModeDynamic) {
            if (!isSelected) BuildDynamicBlockCodes(pairs, count, s.selectedBlock);
            out.putCodes(s.selectedBlock);
            s.codes = s.selectedBlock.codes;
        }
        s.blockStage = kInBlock;
        out.drain();
    }
    const bool lacksEnd = begins || s.pairsLeft;
    *ppSrc = out.WritePairCodesKernel(pairs, pairs + count, codesOf(s));
    s.pairsLeft = *pSrcLen = static_cast<int32_t>(pairs + count - *ppSrc);
    if (s.pairsLeft) return finish(kroStatusDestinationFull);

    const bool aligns = flush == kroFlushSync || flush == kroFlushFull;
    if (lacksEnd) {
        endHuffmanBlock(s, out);
        if (aligns && !s.finalBlock) {
            out.putBlockHeader(kStoredBlock, false);
            out.putStoredLength(0);
        }
    }
    if (isLast(s, flush) && !s.finalBlock) {
        // The last block didn't know that it would be the last: an empty one follows.
        s.finalBlock = 1;
        out.putBlockHeader(kFixedBlock, true);
        out.put(fixedCodes.literals[kEndOfBlock]);
    }
    if (s.finalBlock) out.fillByte();
    // Between blocks, what is left can wait for the next one.
    if (!out.drain() && (aligns || s.finalBlock)) return finish(kroStatusDestinationFull);
    s.blockStage = s.finalBlock ? kStreamEnded : kBetweenBlocks;
    return finish(s.finalBlock ? kroStatusStreamEnd : kroStatusOk);
}

}  // namespace

KroStatus KRO_CALL krosEncodeLZ77SelectHuffMode_8u(const LZ77Pair *pSrc, int32_t srcLen, KroHuffMode *pHuffMode,
                                                   LZ77State *pLZ77State) {
    if (anyNull(pSrc, pHuffMode, pLZ77State)) return kroStatusNullPointer;
    if (srcLen < 0) return kroStatusBadSize;
    Encoder &s = *static_cast<Encoder *>(pLZ77State);
    if (isInBlock(s)) {
        *pHuffMode = s.blockType;
        return kroStatusOk;
    }
    if (s.huffMode == kNoMode) {
        if (!arePairsValid(pSrc, srcLen)) return kroStatusBadSize;
        DynamicBlock &block = s.selectedBlock;
        BuildDynamicBlockCodes(pSrc, srcLen, block);
        // Of the header only the whole bytes count, together with the last block's end.
        const int headerBits = (s.bitsAtBlockEnd + 3 + block.headerBits) / 8 * 8;
        const uint64_t stored = block.storedBits + 32, fixed = block.fixedBits + 3;
        const uint64_t dynamic = block.dynamicBits + 3 + headerBits;
        s.huffMode = stored < std::min(fixed, dynamic) ? kroHuffModeStored
                     : fixed < dynamic                 ? kroHuffModeFixed
                                                       : kroHuffModeDynamic;
        s.selectedPairs = pSrc;
        s.selectedCount = srcLen;
    }
    *pHuffMode = s.huffMode;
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
    const bool begins = s.storedLeft == kNoStoredBlock || *pSrcLen > s.storedLeft;
    if (begins && s.finalBlock && isInBlock(s)) return kroStatusError;

    BlockWriter out(s, *ppDst, *pDstLen);
    KroStatus status = kroStatusDestinationFull;
    while (out.room() && out.drain()) {
        if (s.storedLeft > 0) {
            const int32_t n = static_cast<int32_t>(std::min<ptrdiff_t>(s.storedLeft, out.room()));
            out.putBytes(*ppSrc, n);
            *ppSrc += n;
            *pSrcLen -= n;
            s.storedLeft -= n;
            if (s.storedLeft) break;
        }
        if (s.storedLeft == 0 && *pSrcLen == 0 && (s.finalBlock || !isLast(s, flush))) {
            s.storedLeft = kNoStoredBlock;
            if (s.finalBlock) s.blockStage = kStreamEnded;
            status = s.finalBlock ? kroStatusStreamEnd : kroStatusOk;
            break;
        }
        s.storedLeft = std::min(*pSrcLen, kMaxStoredLength);
        beginBlock(s, out, kroHuffModeStored, isLast(s, flush) && s.storedLeft == *pSrcLen);
        out.putStoredLength(s.storedLeft);
        if (s.blockStage != kBlockOpened) s.blockStage = kBetweenBlocks;
    }
    out.finish(ppDst, pDstLen);
    return status;
}

KroStatus KRO_CALL krosEncodeLZ77Flush_8u(uint8_t **ppDst, int32_t *pDstLen, LZ77State *pLZ77State) {
    if (anyNull(ppDst, pDstLen, pLZ77State) || !*ppDst) return kroStatusNullPointer;
    if (*pDstLen < 0) return kroStatusBadSize;
    Encoder &s = *static_cast<Encoder *>(pLZ77State);
    // Of the final block only output that waits for room may be missing.
    const bool isCoded = s.finalBlock && s.pairsLeft == 0 && s.storedLeft <= 0;
    if (s.statusWord != kroLZ77Closing || s.checksumKind < kroChecksumNone || s.checksumKind > kroChecksumCrc32 ||
        !isCoded)
        return kroStatusError;

    BlockWriter out(s, *ppDst, *pDstLen);
    const bool isWritten = s.blockStage == kInTrailer && s.queueStart == s.queueEnd;
    if (s.blockStage != kInTrailer) {
        if (s.checksumKind == kroChecksumAdler32) {
            out.putWord(__builtin_bswap32(s.checksum));
        } else {
            out.putWord(s.checksum);
            out.putWord(s.inputBytes);
        }
    }
    out.drain();
    const bool waits = !isWritten && out.room() == 0;
    s.blockStage = waits ? kInTrailer : kStreamEnded;
    out.finish(ppDst, pDstLen);
    return waits ? kroStatusDestinationFull : kroStatusOk;
}

}  // namespace kro::common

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

    // Takes pairs as long as there is room for a byte and they have codes. The last one's bits may have to wait.
    const LZ77Pair *WritePairCodesKernel(const LZ77Pair *pair, const LZ77Pair *pairsEnd, const BlockCodes &codes) {
        constexpr ptrdiff_t kPairRoom = 16;  // 8 bytes, and what the writer changes behind them
        BitWriter direct{s.bits, s.bitCount, p};
        for (; pair != pairsEnd && end - direct.p >= kPairRoom; pair++) {
            if (!putPair(load<LZ77Pair>(pair), codes, direct)) break;
            direct.flush();
        }
        s.bits = static_cast<uint32_t>(direct.bits);
        s.bitCount = direct.count;
        p = direct.p;
        for (; pair != pairsEnd && p != end; pair++) {
            if (!putPair(load<LZ77Pair>(pair), codes, *this)) break;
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
    // Returns false for a pair without a code.
    template <class Writer>
    static bool putPair(LZ77Pair v, const BlockCodes &codes, Writer &writer) {
        if (!hasCode(v, codes)) return false;
        const auto putCode = [&](HuffCode c) { writer.put(c.code, c.length); };
        if (!v.distance) {
            putCode(codes.literals[v.lengthOrLiteral]);
            return true;
        }
        putCode(codes.lengths[v.lengthOrLiteral - kMinMatch]);
        const int symbol = distanceSymbol(v.distance);
        putCode(codes.distances[symbol]);
        writer.put(v.distance - kDistanceBases[symbol], kDistanceExtraBits[symbol]);
        return true;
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
    s.sourceLeft = 0;
}

// Begins a block of any type, for so many pairs or bytes, and ends a Huffman block that it cuts off. What was selected
// is used or void then.
void beginBlock(Encoder &s, BlockWriter &out, KroHuffMode type, int32_t length, bool isFinal) {
    if (s.sourceLeft) endHuffmanBlock(s, out);
    out.putBlockHeader(type == kroHuffModeFixed     ? kFixedBlock
                       : type == kroHuffModeDynamic ? kDynamicBlock
                                                    : kStoredBlock,
                       isFinal);
    s.stage = isFinal ? kInFinalBlock : kInBlock;
    s.blockType = type;
    s.sourceLeft = length;
    s.huffMode = kNoMode;
}

// Ends a call that has written everything, but for what can wait for the next block.
KroStatus leaveBlock(Encoder &s) {
    if (s.stage < kInFinalBlock) {
        s.stage = kBetweenBlocks;
        return kroStatusOk;
    }
    if (s.stage == kInFinalBlock) s.stage = kStreamEnded;
    s.isAnnounced = false;
    return kroStatusStreamEnd;
}

// What a coder's call does.
enum class Call {
    kWrong,
    kBegins,  // a block
    kGoesOn   // with what is in progress, which ends if no source is given
};

bool isInStoredBlock(const Encoder &s) {
    return (s.stage == kInBlock || s.stage == kInFinalBlock) && s.blockType == kroHuffModeStored;
}

Call meaningOf(const Encoder &s, KroHuffMode type, int32_t length) {
    const bool isFinal = s.stage == kInFinalBlock;  // then no other block can begin
    if (type == kroHuffModeStored) {
        // Stored blocks needn't be announced. Source beyond the one in progress makes others.
        if (isInStoredBlock(s)) return isFinal && length > s.sourceLeft ? Call::kWrong : Call::kGoesOn;
        if (isFinal) return length || s.sourceLeft ? Call::kWrong : Call::kGoesOn;
        return length == 0 && s.stage >= kStreamEnded && !s.isAnnounced ? Call::kGoesOn : Call::kBegins;
    }
    if (isInStoredBlock(s) && s.sourceLeft) return Call::kWrong;
    if (s.isAnnounced && !isFinal) return Call::kBegins;
    if (length == 0) return Call::kGoesOn;
    if (s.sourceLeft == 0) return Call::kWrong;
    if (s.blockType == type) return Call::kGoesOn;
    return isFinal ? Call::kWrong : Call::kBegins;  // the rest of another type's block gets one of its own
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
    const Call call = meaningOf(s, type, count);
    if (call == Call::kWrong) return kroStatusError;
    const bool begins = call == Call::kBegins;
    // The pairs may have changed since the selection.
    const bool isSelected = begins && type == kroHuffModeDynamic && s.huffMode != kNoMode && s.selectedPairs == pairs &&
                            count <= s.selectedCount && haveCodes(pairs, count, s.selectedBlock.codes);
    if (begins ? !isSelected && !arePairsValid(pairs, count) : count > s.sourceLeft) return kroStatusBadSize;

    BlockWriter out(s, *ppDst, *pDstLen);
    const auto finish = [&](KroStatus status) {
        out.finish(ppDst, pDstLen);
        return status;
    };
    if (!out.drain()) return finish(kroStatusDestinationFull);
    const bool lacksEnd = begins || s.sourceLeft;
    if (begins) {
        beginBlock(s, out, type, count, isLast(s, flush));
        s.isAnnounced = false;
        if (type == kroHuffModeDynamic) {
            if (!isSelected) BuildDynamicBlockCodes(pairs, count, s.selectedBlock);
            out.putCodes(s.selectedBlock);
            s.codes = s.selectedBlock.codes;
        }
        out.drain();
    }
    *ppSrc = out.WritePairCodesKernel(pairs, pairs + count, codesOf(s));
    s.sourceLeft = *pSrcLen = static_cast<int32_t>(pairs + count - *ppSrc);
    // A pair without a code wasn't there when the block began.
    if (s.sourceLeft) return finish(out.room() ? kroStatusBadSize : kroStatusDestinationFull);

    const bool aligns = flush == kroFlushSync || flush == kroFlushFull;
    if (lacksEnd) {
        endHuffmanBlock(s, out);
        if (aligns && s.stage != kInFinalBlock) {  // the mark that decoders seek, which ends at a whole byte
            out.putBlockHeader(kStoredBlock, false);
            out.putStoredLength(0);
        }
    }
    if (isLast(s, flush) && s.stage < kInFinalBlock) {
        // The last block didn't know that it would be the last: an empty one follows.
        beginBlock(s, out, kroHuffModeFixed, 0, true);
        endHuffmanBlock(s, out);
    }
    const bool isEnd = s.stage >= kInFinalBlock;
    if (isEnd) out.fillByte();
    // Between blocks, what is left can wait for the next one.
    if (!out.drain() && (aligns || isEnd)) return finish(kroStatusDestinationFull);
    return finish(leaveBlock(s));
}

}  // namespace

KroStatus KRO_CALL krosEncodeLZ77SelectHuffMode_8u(const LZ77Pair *pSrc, int32_t srcLen, KroHuffMode *pHuffMode,
                                                   LZ77State *pLZ77State) {
    if (anyNull(pSrc, pHuffMode, pLZ77State)) return kroStatusNullPointer;
    if (srcLen < 0) return kroStatusBadSize;
    Encoder &s = *static_cast<Encoder *>(pLZ77State);
    // A block keeps its type until it ends or another one cuts it off.
    if (s.stage == kInFinalBlock || isInStoredBlock(s) || (s.stage == kInBlock && !s.isAnnounced)) {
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
    if (*pDstLen < 0 || *pSrcLen < 0) return kroStatusBadSize;
    const Call call = meaningOf(s, kroHuffModeStored, *pSrcLen);
    if (call == Call::kWrong) return kroStatusError;
    if (call == Call::kGoesOn && *pSrcLen < s.sourceLeft) return kroStatusBadSize;

    BlockWriter out(s, *ppDst, *pDstLen);
    KroStatus status = kroStatusDestinationFull;
    for (bool begins = call == Call::kBegins; out.room() && out.drain(); begins = true) {
        if (begins) {
            const int32_t length = std::min(*pSrcLen, kMaxStoredLength);
            beginBlock(s, out, kroHuffModeStored, length, isLast(s, flush) && length == *pSrcLen);
            out.putStoredLength(length);
            if (!out.drain()) break;
        }
        const int32_t n = static_cast<int32_t>(std::min<ptrdiff_t>(s.sourceLeft, out.room()));
        out.putBytes(*ppSrc, n);
        *ppSrc += n;
        *pSrcLen -= n;
        s.sourceLeft -= n;
        if (s.sourceLeft) break;
        if (*pSrcLen == 0 && (s.stage >= kInFinalBlock || !isLast(s, flush))) {
            status = leaveBlock(s);
            break;
        }
    }
    out.finish(ppDst, pDstLen);
    return status;
}

KroStatus KRO_CALL krosEncodeLZ77Flush_8u(uint8_t **ppDst, int32_t *pDstLen, LZ77State *pLZ77State) {
    if (anyNull(ppDst, pDstLen, pLZ77State) || !*ppDst) return kroStatusNullPointer;
    if (*pDstLen < 0) return kroStatusBadSize;
    Encoder &s = *static_cast<Encoder *>(pLZ77State);
    // Of the final block only output that waits for room may be missing.
    const bool isCoded = s.stage >= kInFinalBlock && s.sourceLeft == 0;
    if (s.statusWord != kroLZ77Closing || s.checksumKind < kroChecksumNone || s.checksumKind > kroChecksumCrc32 ||
        !isCoded)
        return kroStatusError;

    BlockWriter out(s, *ppDst, *pDstLen);
    const bool isWritten = s.stage == kInTrailer && s.queueStart == s.queueEnd;
    if (s.stage != kInTrailer) {
        if (s.checksumKind == kroChecksumAdler32) {
            out.putWord(__builtin_bswap32(s.checksum));
        } else {
            out.putWord(s.checksum);
            out.putWord(s.inputBytes);
        }
    }
    out.drain();
    const bool waits = !isWritten && out.room() == 0;
    s.stage = waits ? kInTrailer : kStreamEnded;
    s.isAnnounced = false;
    out.finish(ppDst, pDstLen);
    return waits ? kroStatusDestinationFull : kroStatusOk;
}

}  // namespace kro::common

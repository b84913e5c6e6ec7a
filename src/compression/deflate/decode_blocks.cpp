// The decoders of single blocks. Some write bytes, some pairs; both read the source in the same way.
#include "compression/deflate/decoder.h"

namespace kro::KRO_VARIANT {

using namespace deflate;

namespace {

// The source of a call, by bits.
class BitReader {
  public:
    BitReader(Decoder &s, const uint8_t *src, int32_t length)
        : p(src), end(src + length), bits(s.bits), count(s.bitCount), s(s), start(src) {}

    // Whether the next n bits are held, if need be after taking more bytes. n is at most 56.
    bool need(int n) {
        for (; count < n; count += 8) {
            if (p == end) return false;
            bits |= static_cast<uint64_t>(*p++) << count;
        }
        return true;
    }

    int take(int n) {
        const int v = static_cast<int>(bits & ((uint64_t{1} << n) - 1));
        skip(n);
        return v;
    }
    void skip(int n) {
        bits >>= n;
        count -= n;
    }
    void skipToByte() { skip(count % 8); }

    // Returns the whole bytes that this call took and didn't use. Those of earlier calls were in other buffers.
    void giveBack() {
        for (; count >= 8 && p > start; count -= 8) p--;
        bits &= (uint64_t{1} << count) - 1;
    }

    // Ends the call. What it holds starts the next one.
    void finish(const uint8_t **ppSrc, int32_t *pSrcLen) {
        s.bits = bits;
        s.bitCount = count;
        *ppSrc = p;
        *pSrcLen = static_cast<int32_t>(end - p);
    }

    const uint8_t *p, *const end;
    uint64_t bits;
    int count;

  private:
    Decoder &s;
    const uint8_t *const start;
};

// Whether what a call took and didn't use starts the next one: the item that its source ended in, or the header of
// another decoder's block. Otherwise it goes back to the source.
bool keepsBits(KroStatus status, const Decoder &s) {
    return status == kroStatusNeedMoreInput || (status == kroStatusError && s.decodeMode == kAtBlockHeader);
}

// The destination of a call that writes pairs.
class PairOutput {
  public:
    using Item = LZ77Pair;

    // Callers may name more room than there are addresses.
    PairOutput(Decoder &, LZ77Pair *dst, int32_t room) : p(dst), end(dst + (room < kMost ? room : kMost)) {}

    static LZ77Pair *putLiteral(LZ77Pair *o, int byte) {
        store(o, LZ77Pair{static_cast<uint16_t>(byte), 0});
        return o + 1;
    }
    static KroStatus putMatch(LZ77Pair *&o, size_t length, size_t distance) {
        store(o++, LZ77Pair{static_cast<uint16_t>(length), static_cast<uint16_t>(distance)});
        return kroStatusOk;
    }
    static KroStatus finishMatch() { return kroStatusOk; }
    void putBytes(const uint8_t *src, size_t n) {
        while (n--) p = putLiteral(p, *src++);
    }
    bool full() const { return p == end; }
    void finish(LZ77Pair **ppDst, int32_t *pDstLen) {
        *pDstLen -= static_cast<int32_t>(p - *ppDst);
        *ppDst = p;
    }

    LZ77Pair *p, *const end;

  private:
    static constexpr ptrdiff_t kMost = PTRDIFF_MAX / sizeof(LZ77Pair);
};

template <class Output>
constexpr bool kWritesPairs = std::is_same_v<Output, PairOutput>;

// Bits in a register, filled without a branch. Those beyond their count are right too: the next refill adds them again.
// The last two that were used stay below the next ones: masked, these are then an entry's offset in bytes, with which a
// processor loads it sooner than with an index.
struct BitRegister {
    static constexpr int kWordBits = 8 * sizeof(size_t), kUsedBits = 2;
    static_assert(sizeof(DecodeTableEntry) == 1 << kUsedBits);

    size_t bits;
    unsigned count;
    const uint8_t *p;

    // Holds at least 56 bits then, 24 on 32 bits.
    void refill() {
        bits |= load<size_t>(p) << count;
        p += (kWordBits - 1 - count) / 8;
        count |= kWordBits - 8;
    }
    void skip(int n) {
        bits >>= n;
        count -= n;
    }
    size_t nextBits() const { return bits >> kUsedBits; }
    DecodeTableEntry entry(const DecodeTableEntry *table, int firstBits) const {
        const size_t offset = bits & ((size_t{1} << firstBits) - 1) << kUsedBits;
        return load<DecodeTableEntry>(reinterpret_cast<const uint8_t *>(table) + offset);
    }
};

// An entry's value with its extra bits, which follow its code.
template <class Bits>
uint32_t extendedValue(DecodeTableEntry e, Bits bits) {
    return valueOf(e) + static_cast<uint32_t>((bits & ((Bits{1} << takenBits(e)) - 1)) >> codeBits(e));
}

// Decodes symbols as long as source and destination have room for any, and leaves the block's end to the caller. The
// 32-bit library has few registers, so it stays out of line.
template <class Output>
[[gnu::noinline]] KroStatus DynamicBlockDecodeKernel(BitReader &in, Output &out, const DecodeTableEntry *tables) {
    constexpr bool holdsSymbol = BitRegister::kWordBits == 64;
    constexpr ptrdiff_t kStepSource = 4 * sizeof(size_t);  // no step reads more
    if (in.end - in.p < kStepSource) return kroStatusOk;
    in.giveBack();
    BitRegister b{static_cast<size_t>(in.bits) << BitRegister::kUsedBits,
                  static_cast<unsigned>(in.count + BitRegister::kUsedBits), in.p};
    if (b.count >= BitRegister::kWordBits) return kroStatusOk;

    typename Output::Item *o = out.p;
    const uint8_t *const lastSource = in.end - kStepSource;
    KroStatus status = kroStatusOk;

    b.refill();
    DecodeTableEntry e = b.entry(tables, kLitLenFirstBits);
    while (!status && b.p <= lastSource && o < out.end) {
        // Processors often guess wrong whether a symbol is a literal. So that they lose less time, the entries that may
        // follow are loaded before.
        const size_t code = b.nextBits();
        b.skip(takenBits(e));
        DecodeTableEntry next = b.entry(tables, kLitLenFirstBits);
        DecodeTableEntry distance = b.entry(tables + kDistanceTable, kDistanceFirstBits);
        if (e & kLiteral) {
            o = Output::putLiteral(o, valueOf(e));
            e = next;
            b.refill();
            continue;
        }
        if (e & kSpecial) {
            if ((e & kLink) != kLink) break;
            e = longCode(tables, e, code, kLitLenFirstBits);
            continue;
        }

        b.refill();
        if (distance & kSpecial) {
            if ((distance & kLink) == kLink) distance = longCode(tables, distance, b.nextBits(), kDistanceFirstBits);
            if (distance & kSpecial) {
                status = kroStatusBadSize;
                break;
            }
        }
        if (!holdsSymbol) {
            // Then only the extra bits are left.
            b.skip(codeBits(distance));
            b.refill();
            distance -= codeBits(distance) * kCodeBit;
        }
        const size_t distanceCode = b.nextBits();
        b.skip(takenBits(distance));
        next = b.entry(tables, kLitLenFirstBits);
        if (!holdsSymbol) b.refill();
        status = out.putMatch(o, extendedValue(e, code), extendedValue(distance, distanceCode));
        e = next;
    }

    in.p = b.p;
    in.count = b.count - BitRegister::kUsedBits;
    in.bits = b.nextBits() & ((size_t{1} << in.count) - 1);
    out.p = o;
    return status;
}

KroStatus endBlock(BitReader &in, Decoder &s) {
    s.decodeMode = kAtBlockHeader;
    if (!s.finalBlock) return kroStatusOk;
    s.streamEnded = 1;
    in.skipToByte();
    return kroStatusStreamEnd;
}

// Decodes symbols up to the block's end.
template <class Output>
KroStatus decodeSymbols(BitReader &in, Output &out, const DecodeTableEntry *tables, Decoder &s) {
    for (;;) {
        if (const KroStatus status = DynamicBlockDecodeKernel(in, out, tables)) return status;
        if (kWritesPairs<Output> && out.full()) return kroStatusDestinationFull;
        // A symbol is used whole or not at all; it takes up to 48 bits.
        in.need(48);
        const DecodeTableEntry e = decode<0, kLitLenFirstBits>(tables, in.bits);
        if (codeBits(e) > in.count) return out.full() ? kroStatusDestinationFull : kroStatusNeedMoreInput;
        if ((e & kBlockEnd) == kBlockEnd) {
            in.skip(codeBits(e));
            return endBlock(in, s);
        }
        if (e & kSpecial) return kroStatusBadSize;
        if (out.full()) return kroStatusDestinationFull;
        if (e & kLiteral) {
            in.skip(codeBits(e));
            out.p = Output::putLiteral(out.p, valueOf(e));
            continue;
        }
        if (takenBits(e) > in.count) return kroStatusNeedMoreInput;
        const uint64_t rest = in.bits >> takenBits(e);
        const DecodeTableEntry d = decode<kDistanceTable, kDistanceFirstBits>(tables, rest);
        if (takenBits(e) + codeBits(d) > in.count) return kroStatusNeedMoreInput;
        if (d & kSpecial) return kroStatusBadSize;
        if (takenBits(e) + takenBits(d) > in.count) return kroStatusNeedMoreInput;
        const size_t length = extendedValue(e, in.bits), distance = extendedValue(d, rest);
        in.skip(takenBits(e) + takenBits(d));
        if (const KroStatus status = out.putMatch(out.p, length, distance)) return status;
    }
}

// Reads a dynamic block's header from where the last call stopped, and makes the tables.
KroStatus readCodes(BitReader &in, Decoder &s) {
    if (s.decodeMode == kAtCounts) {
        if (!in.need(14)) return kroStatusNeedMoreInput;
        s.litLenCount = in.take(5) + 257;
        s.distanceCount = in.take(5) + 1;
        s.codeLengthCount = in.take(4) + 4;
        s.lengthsRead = 0;
        s.decodeMode = kInCodeLengthCode;
    }
    if (s.decodeMode == kInCodeLengthCode) {
        for (; s.lengthsRead < s.codeLengthCount; s.lengthsRead++) {
            if (!in.need(3)) return kroStatusNeedMoreInput;
            s.codeLengths[kCodeLengthOrder[s.lengthsRead]] = static_cast<uint8_t>(in.take(3));
        }
        for (int i = s.codeLengthCount; i < kCodeLengthSymbols; i++) s.codeLengths[kCodeLengthOrder[i]] = 0;
        if (!BuildCodeLengthDecodeTable(s.codeLengths, s.tables)) return kroStatusBadSize;
        s.lengthsRead = 0;
        s.decodeMode = kInCodeLengths;
    }
    const int total = s.litLenCount + s.distanceCount;
    while (s.lengthsRead < total) {
        in.need(14);  // the longest code with its extra bits
        const DecodeTableEntry e = decode<kDistanceTable, kCodeLengthFirstBits>(s.tables, in.bits);
        const int symbol = valueOf(e), extra = codeLengthExtraBits(symbol);
        if (codeBits(e) + extra > in.count) return kroStatusNeedMoreInput;
        in.skip(codeBits(e));
        const int times = symbol < 16 ? 1 : in.take(extra) + (symbol == 18 ? 11 : 3);
        if (times > total - s.lengthsRead || (symbol == 16 && s.lengthsRead == 0)) return kroStatusBadSize;
        const int length = symbol < 16 ? symbol : symbol == 16 ? s.codeLengths[s.lengthsRead - 1] : 0;
        for (int i = 0; i < times; i++) s.codeLengths[s.lengthsRead++] = static_cast<uint8_t>(length);
    }
    if (!BuildLitLenDecodeTable(s.codeLengths, s.litLenCount, s.tables) ||
        !BuildDistDecodeTable(s.codeLengths + s.litLenCount, s.distanceCount, s.tables))
        return kroStatusBadSize;
    s.decodeMode = kAtSymbol;
    return kroStatusOk;
}

constexpr KroHuffMode kAnyBlock = -1;

// Takes the next block's header. That of another type than the expected one stays where it is.
KroStatus readBlockHeader(BitReader &in, Decoder &s, KroHuffMode expected) {
    if (!in.need(3)) return kroStatusNeedMoreInput;
    const int code = in.bits >> 1 & 3;
    const KroHuffMode type = code == kStoredBlock  ? kroHuffModeStored
                             : code == kFixedBlock ? kroHuffModeFixed
                                                   : kroHuffModeDynamic;
    if (code > kDynamicBlock || (expected != kAnyBlock && expected != type)) return kroStatusError;
    s.finalBlock = in.take(1);
    in.skip(2);
    s.streamEnded = 0;
    s.blockType = type;
    s.decodeMode = code == kStoredBlock ? kAtStoredLength : code == kFixedBlock ? kAtSymbol : kAtCounts;
    return kroStatusOk;
}

// Decodes what is left of a stored block, from its length or from within its bytes.
template <class Output>
KroStatus decodeStored(BitReader &in, Output &out, Decoder &s) {
    constexpr DecodeMode inBytes = kWritesPairs<Output> ? kInStoredPairs : kInStoredBytes;
    if (s.decodeMode != inBytes) {
        in.skipToByte();
        if (!in.need(32)) return kroStatusNeedMoreInput;
        const uint32_t lengths = static_cast<uint32_t>(in.bits);
        if ((lengths ^ lengths >> 16) % 65536 != 65535) return kroStatusBadSize;
        in.skip(32);
        s.storedLeft = lengths % 65536;
        s.decodeMode = inBytes;
    }
    while (s.storedLeft) {
        const bool noSource = in.count == 0 && in.p == in.end;
        if (noSource && (kWritesPairs<Output> || !out.full())) return kroStatusNeedMoreInput;
        if (out.full()) return kroStatusDestinationFull;
        ptrdiff_t n = 1;
        if (in.count) {
            out.p = Output::putLiteral(out.p, in.take(8));
        } else {
            n = s.storedLeft;
            if (n > in.end - in.p) n = in.end - in.p;
            if (n > out.end - out.p) n = out.end - out.p;
            out.putBytes(in.p, n);
            in.p += n;
        }
        s.storedLeft -= static_cast<int32_t>(n);
    }
    return endBlock(in, s);
}

// Skips to the lengths of the next empty stored block, behind which an encoder that flushed began a new block. They
// stay in the record.
KroStatus findFlushMarker(BitReader &in) {
    in.skipToByte();
    while (in.need(32)) {
        if (static_cast<uint32_t>(in.bits) == 0xFFFF0000) return kroStatusOk;
        in.skip(8);
    }
    return kroStatusNeedMoreInput;
}

template <class Item>
KroStatus checkBuffers(const uint8_t **ppSrc, const int32_t *pSrcLen, Item **ppDst, const int32_t *pDstLen,
                       const LZ77State *pState, bool emptyMayBeNull) {
    if (anyNull(ppSrc, pSrcLen, ppDst, pDstLen, pState)) return kroStatusNullPointer;
    if (!*ppSrc && (*pSrcLen > 0 || !emptyMayBeNull)) return kroStatusNullPointer;
    if (!*ppDst && (*pDstLen > 0 || !emptyMayBeNull)) return kroStatusNullPointer;
    return *pSrcLen < 0 || *pDstLen < 0 ? kroStatusBadSize : kroStatusOk;
}

template <class Output, class F>
KroStatus decodeBuffers(const uint8_t **ppSrc, int32_t *pSrcLen, typename Output::Item **ppDst, int32_t *pDstLen,
                        Decoder &s, F decode) {
    BitReader in(s, *ppSrc, *pSrcLen);
    Output out(s, *ppDst, *pDstLen);
    KroStatus status = out.finishMatch();
    if (!status) status = decode(in, out);
    if (!keepsBits(status, s)) in.giveBack();
    in.finish(ppSrc, pSrcLen);
    out.finish(ppDst, pDstLen);
    return status;
}

template <class Output>
KroStatus decodeHuffmanBlock(KroHuffMode type, const uint8_t **ppSrc, int32_t *pSrcLen, typename Output::Item **ppDst,
                             int32_t *pDstLen, int32_t flush, LZ77State *pState) {
    if (const KroStatus status = checkBuffers(ppSrc, pSrcLen, ppDst, pDstLen, pState, kWritesPairs<Output>))
        return status;
    Decoder &s = *static_cast<Decoder *>(pState);
    if (kWritesPairs<Output> && (flush == kroFlushSync || flush == kroFlushFull)) {
        BitReader in(s, *ppSrc, *pSrcLen);
        const KroStatus status = findFlushMarker(in);
        in.finish(ppSrc, pSrcLen);
        return status;
    }
    if (*pDstLen == 0) return kroStatusDestinationFull;
    if (s.decodeMode != kAtBlockHeader && s.blockType != type) return kroStatusError;
    return decodeBuffers<Output>(ppSrc, pSrcLen, ppDst, pDstLen, s, [&](BitReader &in, Output &out) {
        KroStatus status = kroStatusOk;
        if (s.decodeMode == kAtBlockHeader) status = readBlockHeader(in, s, type);
        if (!status && s.decodeMode != kAtSymbol) status = readCodes(in, s);
        return status ? status : decodeSymbols(in, out, type == kroHuffModeFixed ? fixedTables.tables : s.tables, s);
    });
}

}  // namespace

KroStatus KRO_CALL krosDecodeLZ77GetBlockType_8u(const uint8_t **ppSrc, int32_t *pSrcLen, KroHuffMode *pBlockType,
                                                 LZ77State *pState) {
    if (anyNull(ppSrc, pSrcLen, pBlockType, pState) || !*ppSrc) return kroStatusNullPointer;
    if (*pSrcLen < 0) return kroStatusBadSize;
    Decoder &s = *static_cast<Decoder *>(pState);
    if (s.decodeMode == kAtBlockHeader) {
        BitReader in(s, *ppSrc, *pSrcLen);
        const KroStatus status = readBlockHeader(in, s, kAnyBlock);
        if (!keepsBits(status, s)) in.giveBack();
        in.finish(ppSrc, pSrcLen);
        if (status) return status;
    }
    *pBlockType = s.blockType;
    return kroStatusOk;
}

KroStatus KRO_CALL krosDecodeLZ77FixedHuffFull_8u(const uint8_t **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                                  int32_t *pDstLen, int32_t flush, LZ77State *pState) {
    return decodeHuffmanBlock<ByteOutput>(kroHuffModeFixed, ppSrc, pSrcLen, ppDst, pDstLen, flush, pState);
}

KroStatus KRO_CALL krosDecodeLZ77DynamicHuffFull_8u(const uint8_t **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                                    int32_t *pDstLen, int32_t flush, LZ77State *pState) {
    return decodeHuffmanBlock<ByteOutput>(kroHuffModeDynamic, ppSrc, pSrcLen, ppDst, pDstLen, flush, pState);
}

KroStatus KRO_CALL krosDecodeLZ77FixedHuff_8u(const uint8_t **ppSrc, int32_t *pSrcLen, LZ77Pair **ppDst,
                                              int32_t *pDstLen, int32_t flush, LZ77State *pState) {
    return decodeHuffmanBlock<PairOutput>(kroHuffModeFixed, ppSrc, pSrcLen, ppDst, pDstLen, flush, pState);
}

KroStatus KRO_CALL krosDecodeLZ77DynamicHuff_8u(const uint8_t **ppSrc, int32_t *pSrcLen, LZ77Pair **ppDst,
                                                int32_t *pDstLen, int32_t flush, LZ77State *pState) {
    return decodeHuffmanBlock<PairOutput>(kroHuffModeDynamic, ppSrc, pSrcLen, ppDst, pDstLen, flush, pState);
}

KroStatus KRO_CALL krosDecodeLZ77StoredBlock_8u(const uint8_t **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                                int32_t *pDstLen, LZ77State *pState) {
    if (const KroStatus status = checkBuffers(ppSrc, pSrcLen, ppDst, pDstLen, pState, false)) return status;
    Decoder &s = *static_cast<Decoder *>(pState);
    if (*pDstLen == 0) return kroStatusDestinationFull;
    if (s.decodeMode != kAtStoredLength && s.decodeMode != kInStoredBytes) return kroStatusError;
    return decodeBuffers<ByteOutput>(ppSrc, pSrcLen, ppDst, pDstLen, s,
                                     [&](BitReader &in, ByteOutput &out) { return decodeStored(in, out, s); });
}

KroStatus KRO_CALL krosDecodeLZ77StoredHuff_8u(const uint8_t **ppSrc, int32_t *pSrcLen, LZ77Pair **ppDst,
                                               int32_t *pDstLen, LZ77State *pState) {
    if (const KroStatus status = checkBuffers(ppSrc, pSrcLen, ppDst, pDstLen, pState, false)) return status;
    Decoder &s = *static_cast<Decoder *>(pState);
    if (s.decodeMode != kAtBlockHeader && s.decodeMode != kAtStoredLengthOfPairs && s.decodeMode != kInStoredPairs)
        return kroStatusError;
    return decodeBuffers<PairOutput>(ppSrc, pSrcLen, ppDst, pDstLen, s, [&](BitReader &in, PairOutput &out) {
        if (s.decodeMode == kAtBlockHeader) {
            if (const KroStatus status = readBlockHeader(in, s, kroHuffModeStored)) return status;
            s.decodeMode = kAtStoredLengthOfPairs;
        }
        return decodeStored(in, out, s);
    });
}

}  // namespace kro::KRO_VARIANT

// Encodes the blocks of baseline and progressive scans, and counts the symbols that this takes.
//
// Both go the same way through a block. A sink takes each symbol with its table and the value behind it: the BitWriter
// writes them, the SymbolCounter counts the symbols.
#include "jpeg/entropy/bit_writer.h"
#include "jpeg/zigzag.h"

namespace kro::KRO_VARIANT {

using namespace jpeg;

namespace {

// Offers the calls of BitWriter that the block functions use, so that counting and writing take
// the same decisions. Its table is an array of counts indexed by symbol; AC symbols go up to 15 <<
// 4 | 14 = 254.
struct SymbolCounter {
    using Table = uint32_t;

    // Adds to what is there, so the caller clears the counts before the first block.
    KroStatus putSymbol(Table *pCounts, unsigned symbol, ValueBits = {}) {
        pCounts[symbol]++;
        return kroStatusOk;
    }
    KroStatus addSymbol(Table *pCounts, unsigned symbol, ValueBits = {}) { return putSymbol(pCounts, symbol); }
    void drain() {}
    void EmitCorrectionBits(const uint8_t *, int32_t) {}
    // There is always room, so the functions below go on to clear the run and the correction bits
    // just as after a successful write.
    bool writeBytes() { return true; }
};

// The sizes that have symbols.
template <class Sink>
constexpr bool kCounts = std::is_same_v<Sink, SymbolCounter>;
// Two 16-bit values differ by at most 65535, which has 16 bits. So the limit of the writer
// excludes no DC difference, and a size without a code is left to the table to refuse.
template <class Sink>
constexpr unsigned kLargestDc = kCounts<Sink> ? 15 : 16;
// The size shares a byte with the run and has four bits there. Size 16, which -32768 has, would
// spill into the run.
template <class Sink>
constexpr unsigned kLargestAc = kCounts<Sink> ? 14 : 15;
// Both sinks report a larger value in a first AC scan as kroStatusBadHuffmanCode.
template <class Sink>
constexpr unsigned kLargestProgressiveAc = kCounts<Sink> ? 10 : 11;

// The largest size is 14: 1 << 14 from the symbol and up to (1 << 14) - 1 from the extra bits.
constexpr int32_t kLongestEobRun = 32767;

// Beyond this many, another block's correction bits might not fit.
constexpr int32_t kMaxCorrectionBits = 937;

// Leaves at most 15 in `zeros`, which is what fits into the next symbol: 35 zeros give two symbols
// and leave 3.
template <class Sink>
KroStatus putZeros(Sink &sink, typename Sink::Table *pTable, unsigned &zeros) {
    KroStatus status = kroStatusOk;
    for (; zeros > 15 && !status; zeros -= 16) status = sink.putSymbol(pTable, kSixteenZeros);
    return status;
}

// An AC coefficient that is large or behind many zeros.
template <class Sink>
[[gnu::noinline, gnu::cold]] KroStatus putRareAc(Sink &sink, typename Sink::Table *pTable, unsigned zeros, int v) {
    // With words of 64 bits, putBlock may come here with a symbol not yet drained. putSymbol needs
    // the room that this takes up.
    sink.drain();
    const KroStatus status = putZeros(sink, pTable, zeros);
    if (status) return status;
    const ValueBits value = valueBits(v);
    if (value.size > kLargestAc<Sink>) return kCounts<Sink> ? kroStatusBadHuffmanCode : kroStatusBadHuffmanTable;
    return sink.putSymbol(pTable, zeros << 4 | value.size, value);
}

// Writes the DC difference, then jumps from one nonzero coefficient to the next. The predictor is
// set before the sizes are checked, so a failed call has changed it too.
template <class Sink>
[[gnu::always_inline]] inline KroStatus putBlock(Sink &sink, typename Sink::Table *pDcTable,
                                                 typename Sink::Table *pAcTable, const int16_t *pCoeffs,
                                                 int16_t *pLastDc) {
    const auto *coeffs = anyAddress(pCoeffs);
    const ValueBits difference = valueBits(coeffs[0].v - *pLastDc);
    *pLastDc = coeffs[0].v;
    if (difference.size > kLargestDc<Sink>) return kroStatusBadHuffmanCode;
    // addSymbol is only for small values and may leave its bits undrained; putSymbol drains after
    // a large one.
    KroStatus status = difference.size <= 8 ? sink.addSymbol(pDcTable, difference.size, difference)
                                            : sink.putSymbol(pDcTable, difference.size, difference);
    if (status) return status;
    Places places(findSignificant(pCoeffs, 0));
    // The place behind the last coefficient written. The distance from it to the next nonzero
    // place is the run of zeros: after place 3, a coefficient at 6 has 6 - 4 = 2 before it.
    unsigned next = 1;
    const auto putNext = [&]() __attribute__((always_inline)) {
        const unsigned k = *places, zeros = k - next;
        const int v = coeffs[ZigzagToNaturalIndex[k]].v;
        ++places;
        next = k + 1;
        if (isLikely(zeros < 16 && isSmall(v))) {
            const ValueBits value = valueBits(v);
            return sink.addSymbol(pAcTable, zeros << 4 | value.size, value);
        }
        return onCopy(sink, [=](Sink &out) { return putRareAc(out, pAcTable, zeros, v); });
    };
    while (places) {
        status = putNext();
        if (status) return status;
        // At most two symbols may be added between drains. The DC symbol and the first AC symbol
        // make one pair, then the second of this loop and the first of its next round, or the end
        // of the block. With smaller words addSymbol drains by itself.
        if (sizeof(Word) == 8) sink.drain();
        if (places) status = putNext();
        if (status) return status;
    }
    // If place 63 was written the block is full, and the decoder stops without an end symbol. A
    // block without AC coefficients has next = 1 and gets one.
    return next == 64 ? kroStatusOk : sink.addSymbol(pAcTable, kEndOfBlock);
}

template <class Sink>
KroStatus putDcFirst(Sink &sink, typename Sink::Table *pTable, const int16_t *pCoeffs, int16_t *pLastDc, int al) {
    // The shift rounds down, so -3 with al = 1 becomes -2. The predictor holds shifted values as
    // well, so `al` must stay the same throughout a scan.
    const int value = anyAddress(pCoeffs)->v >> al;
    const ValueBits difference = valueBits(value - *pLastDc);
    *pLastDc = value;
    return difference.size > 11 ? kroStatusBadHuffmanCode : sink.putSymbol(pTable, difference.size, difference);
}

// The run of blocks whose band has ended, if there is one.
template <class Sink>
KroStatus EmitEobRun(Sink &sink, typename Sink::Table *pTable, EncodeHuffmanState &state) {
    // No run is waiting, as after the first symbol of a block; callers need not check this
    // themselves.
    if (state.eobRun == 0) return kroStatusOk;
    if (state.eobRun > kLongestEobRun) {  // behind a call that found no room
        // A run that could not be written stays counted, and the next block lengthens it to 32768.
        // A full run of 32767 goes first, with 14 ones as extra bits, and 1 is left for the code
        // below.
        const KroStatus status = sink.putSymbol(pTable, 14 << 4, {14, (1 << 14) - 1});
        if (status) return status;
        state.eobRun -= kLongestEobRun;
    }
    // The highest bit is implied by the symbol. A run of 13 has 4 bits, so its size is 3, the
    // symbol is 0x30 and the extra bits are 13 - 8 = 5.
    const unsigned size = valueBits(state.eobRun).size - 1;
    if (size > 14) return kroStatusBadHuffmanCode;
    const KroStatus status = sink.putSymbol(pTable, size << 4, {size, state.eobRun & ((1u << size) - 1)});
    if (status) return status;
    // The run is cleared only when its bytes have reached the destination; otherwise the state
    // still counts it.
    if (!sink.writeBytes()) return kroStatusBitstreamEnd;
    state.eobRun = 0;
    return kroStatusOk;
}

// The same with the correction bits of those blocks.
template <class Sink>
KroStatus putRefinedRun(Sink &sink, typename Sink::Table *pTable, EncodeHuffmanState &state) {
    // The run symbol goes first, since the decoder must know that the band has ended before it
    // reads correction bits. If no run is counted but bits are left, only the bits are written.
    const KroStatus status = EmitEobRun(sink, pTable, state);
    if (status || state.correctionBitCount == 0) return status;
    sink.EmitCorrectionBits(state.correctionBits, state.correctionBitCount);
    if (!sink.writeBytes()) return kroStatusBitstreamEnd;
    state.correctionBitCount = 0;
    return kroStatusOk;
}

// Blocks that end in zeros are not closed at once but counted in state.eobRun, and the run is
// written when another coefficient comes. So the state must be carried from block to block, and a
// flush is needed after the last.
template <class Sink>
KroStatus putAcFirst(Sink &sink, typename Sink::Table *pTable, const int16_t *pCoeffs, int ss, int se, int al,
                     EncodeHuffmanState &state) {
    // Makes the first run of zeros count from `ss`.
    int last = ss - 1;
    for (Places places(findSignificant(pCoeffs, al) & bandMask(ss, se)); places; ++places) {
        const int k = *places, v = anyAddress(pCoeffs)[ZigzagToNaturalIndex[k]].v;
        // Here the magnitude is shifted, unlike for DC: -3 with al = 1 becomes -1, not -2.
        const ValueBits value = valueBits(v < 0 ? -(-v >> al) : v >> al);
        unsigned zeros = k - last - 1;
        last = k;
        // The run belongs to earlier blocks and must precede the first symbol of this one. For
        // later coefficients it is 0 already.
        KroStatus status = EmitEobRun(sink, pTable, state);
        if (!status) status = putZeros(sink, pTable, zeros);
        if (status) return status;
        if (value.size > kLargestProgressiveAc<Sink>) return kroStatusBadHuffmanCode;
        status = sink.putSymbol(pTable, zeros << 4 | value.size, value);
        if (status) return status;
    }
    // A coefficient at the last place ends the band by itself. Otherwise the block joins the run,
    // which is written at once when it can grow no more.
    if (last == se) return kroStatusOk;
    return ++state.eobRun == kLongestEobRun ? EmitEobRun(sink, pTable, state) : kroStatusOk;
}

// Known coefficients give one correction bit each, new ones a symbol with a sign. The bits have to
// follow the next symbol, because the decoder reads them only once it knows how far to go, so they
// are gathered until then.
template <class Sink>
KroStatus putAcRefine(Sink &sink, typename Sink::Table *pTable, const int16_t *pCoeffs, int ss, int se, int al,
                      EncodeHuffmanState &state) {
    // Bits left by a call that found no room. One block adds at most 63, so 937 + 63 = 1000 is the
    // most that the buffer must hold.
    if (state.correctionBitCount > kMaxCorrectionBits) return kroStatusBitstreamEnd;
    const uint64_t significant = findSignificant(pCoeffs, al) & bandMask(ss, se);
    // The coefficients that become nonzero with this bit, whose shifted magnitude is 1. The other
    // significant ones were sent by earlier scans.
    const uint64_t fresh = significant & ~findSignificant(pCoeffs, al + 1);
    // The correction bits of this block wait behind those of the run until the next symbol is written.
    uint8_t *bits = state.correctionBits + state.correctionBitCount;
    int bitCount = 0;
    // Keeps the order of the stream: the waiting run with its bits, this symbol, then the bits of
    // this block. Afterwards the buffer is empty, so gathering starts again at its beginning.
    const auto putSymbol = [&](int symbol, ValueBits value) -> KroStatus {
        KroStatus status = putRefinedRun(sink, pTable, state);
        if (!status) status = sink.putSymbol(pTable, symbol, value);
        if (status) return status;
        sink.EmitCorrectionBits(bits, bitCount);
        bits = state.correctionBits;
        bitCount = 0;
        return kroStatusOk;
    };
    int zeros = 0, last = ss - 1;
    for (Places places(significant); places; ++places) {
        const int k = *places, value = anyAddress(pCoeffs)[ZigzagToNaturalIndex[k]].v,
                  magnitude = (value < 0 ? -value : value) >> al;
        // Only places that are still zero count. With place 1 known, 2 and 3 zero and 4 new,
        // `zeros` is 2 at place 4 and the symbol is 0x21.
        zeros += k - last - 1;
        last = k;
        // Behind the last new coefficient zeros belong to the end of the block.
        for (; zeros > 15 && fresh >> k != 0; zeros -= 16) {
            const KroStatus status = putSymbol(kSixteenZeros, {});
            if (status) return status;
        }
        if (magnitude > 1) {
            // A known coefficient has no symbol; the lowest bit of its shifted magnitude is what
            // this scan adds, 1 for 5 and 0 for 4.
            bits[bitCount++] = magnitude & 1;
        } else {
            // Size 1 with one bit for the sign, 1 for a positive value.
            const KroStatus status = putSymbol(zeros << 4 | 1, {1, size_t{value > 0}});
            if (status) return status;
            zeros = 0;
        }
    }
    // Correction bits gathered since the last symbol need a run to follow, even if the band ends
    // with a coefficient.
    if (last == se && zeros == 0 && bitCount == 0) return kroStatusOk;
    state.eobRun++;
    // The bits of this block already lie behind those of the run, so raising the count is enough
    // to add them.
    state.correctionBitCount += bitCount;
    // Written early where the next block could overflow either the run or the buffer.
    const bool isLong = state.eobRun == kLongestEobRun || state.correctionBitCount > kMaxCorrectionBits;
    return isLong ? putRefinedRun(sink, pTable, state) : kroStatusOk;
}

template <class Put>
KroStatus encodeBand(Put putBand, const int16_t *pCoeffs, uint8_t *pDst, int32_t dstLength, int32_t *pDstPos,
                     int32_t ss, int32_t se, int32_t al, const EncodeHuffmanSpec *pAcSpec, EncodeHuffmanState *pState,
                     int32_t flush) {
    return withWriter(pDst, dstLength, pDstPos, pState, [&](BitWriter out) -> KroStatus {
        if (!pAcSpec) return kroStatusNullPointer;
        // Coefficients and band are not looked at when flushing, so they need not be valid then.
        if (flush) {
            // The waiting run must be written before closeScan fills the last byte. closeScan
            // follows even if the run failed, to store the position and reset the state, and its
            // own failure is the one reported first.
            const KroStatus run = putRefinedRun(out, pAcSpec, *pState), end = out.closeScan(pDst, pDstPos, *pState);
            return end ? end : run;
        }
        if (!pCoeffs) return kroStatusNullPointer;
        if (!isBand(ss, se, al)) return kroStatusBadArgument;
        // putBand runs before `close` does, as its argument. `close` then stores the position and
        // keeps the bits of an unfinished byte for the next call.
        return out.close(putBand(out, pAcSpec, pCoeffs, ss, se, al, *pState), pDst, pDstPos, *pState);
    });
}

// Takes the same steps as encodeBand without a destination. The correction bits are gathered here
// too, since their number decides where a run is broken, and so which symbols are counted.
template <class Put>
KroStatus countBand(Put putBand, const int16_t *pCoeffs, uint32_t *pAcCounts, int32_t ss, int32_t se, int32_t al,
                    EncodeHuffmanState *pState, int32_t flush) {
    if (anyNull(pAcCounts, pState)) return kroStatusNullPointer;
    SymbolCounter counter;
    // Without this last call the run still waiting in the state would be missing from the counts.
    if (flush) {
        const KroStatus status = putRefinedRun(counter, pAcCounts, *pState);
        HuffEncStateReset(*pState);
        return status;
    }
    if (!pCoeffs) return kroStatusNullPointer;
    if (!isBand(ss, se, al)) return kroStatusBadArgument;
    return putBand(counter, pAcCounts, pCoeffs, ss, se, al, *pState);
}

}  // namespace

KroStatus KRO_CALL kroiEncodeHuffman8x8_JPEG_16s1u_C1(const int16_t *pCoeffs, uint8_t *pDst, int32_t dstLength,
                                                      int32_t *pDstPos, int16_t *pLastDc,
                                                      const EncodeHuffmanSpec *pDcSpec,
                                                      const EncodeHuffmanSpec *pAcSpec, EncodeHuffmanState *pState,
                                                      int32_t flush) {
    // With `flush` set the scan is ended and no block is encoded, so coefficients, predictor and
    // tables may be null. Otherwise *pState carries the unfinished byte from one block to the
    // next.
    return encodeInto(pDst, dstLength, pDstPos, pState, flush, [&](BitWriter out) -> KroStatus {
        if (anyNull(pCoeffs, pLastDc, pDcSpec, pAcSpec)) return kroStatusNullPointer;
        return out.close(putBlock(out, pDcSpec, pAcSpec, pCoeffs, pLastDc), pDst, pDstPos, *pState);
    });
}

KroStatus KRO_CALL kroiEncodeHuffman8x8_Direct_JPEG_16s1u_C1(const int16_t *pCoeffs, uint8_t *pDst, int32_t *pDstBitPos,
                                                             int16_t *pLastDc, const EncodeHuffmanSpec *pDcSpec,
                                                             const EncodeHuffmanSpec *pAcSpec) {
    if (anyNull(pCoeffs, pDst, pDstBitPos, pLastDc, pDcSpec, pAcSpec)) return kroStatusNullPointer;
    if (*pDstBitPos < 0) return kroStatusBadArgument;
    // The position counts bits: 13 means byte 1 with 5 bits used, which are taken from the top of
    // that byte as pending ones.
    uint8_t *dst = pDst + *pDstBitPos / 8;
    const unsigned count = *pDstBitPos % 8;
    // The block is put together here, so a failure leaves the destination, the position and the
    // predictor as they were. `block` is as large as a Scratch, so the writer works in it
    // directly.
    BitWriter::Scratch block, scratch;
    BitWriter out(scratch, block.bytes, sizeof block, 0, count ? *dst >> (8 - count) : 0, count);
    int16_t lastDc = *pLastDc;
    const KroStatus status = putBlock(out, pDcSpec, pAcSpec, pCoeffs, &lastDc);
    if (status) return status;
    out.writeBytes();
    const ptrdiff_t length = out.position() - block.bytes;
    std::memcpy(dst, block.bytes, length);
    // The remaining bits go to the top of the next byte, with zeros below: 101 becomes 0xA0. The
    // following call picks them up from there.
    if (out.pendingCount()) dst[length] = out.pending() << (8 - out.pendingCount());
    *pDstBitPos = static_cast<uint32_t>(dst + length - pDst) * 8 + out.pendingCount();
    *pLastDc = lastDc;
    return kroStatusOk;
}

KroStatus KRO_CALL kroiEncodeHuffman8x8_DCFirst_JPEG_16s1u_C1(const int16_t *pCoeffs, uint8_t *pDst, int32_t dstLength,
                                                              int32_t *pDstPos, int16_t *pLastDc, int32_t Al,
                                                              const EncodeHuffmanSpec *pDcSpec,
                                                              EncodeHuffmanState *pState, int32_t flush) {
    return encodeInto(pDst, dstLength, pDstPos, pState, flush, [&](BitWriter out) -> KroStatus {
        if (anyNull(pCoeffs, pLastDc)) return kroStatusNullPointer;
        if (!isPointTransform(Al)) return kroStatusBadArgument;
        if (!pDcSpec) return kroStatusNullPointer;
        // The predictor belongs to one component and must be carried along by the caller; it is
        // not part of the state.
        return out.close(putDcFirst(out, pDcSpec, pCoeffs, pLastDc, Al), pDst, pDstPos, *pState);
    });
}

KroStatus KRO_CALL kroiEncodeHuffman8x8_DCRefine_JPEG_16s1u_C1(const int16_t *pCoeffs, uint8_t *pDst, int32_t dstLength,
                                                               int32_t *pDstPos, int32_t Al, EncodeHuffmanState *pState,
                                                               int32_t flush) {
    return encodeInto(pDst, dstLength, pDstPos, pState, flush, [&](BitWriter out) -> KroStatus {
        if (!pCoeffs) return kroStatusNullPointer;
        if (!isPointTransform(Al)) return kroStatusBadArgument;
        // The shift comes before the mask, so this is bit Al of the two's complement value. It is
        // written as it is, so no table is needed.
        out.HuffWriteBits(anyAddress(pCoeffs)->v >> Al & 1, 1);
        return out.close(kroStatusOk, pDst, pDstPos, *pState);
    });
}

KroStatus KRO_CALL kroiEncodeHuffman8x8_ACFirst_JPEG_16s1u_C1(const int16_t *pCoeffs, uint8_t *pDst, int32_t dstLength,
                                                              int32_t *pDstPos, int32_t Ss, int32_t Se, int32_t Al,
                                                              const EncodeHuffmanSpec *pAcSpec,
                                                              EncodeHuffmanState *pState, int32_t flush) {
    // The last run of the scan stays in the state until a call with `flush` set.
    return encodeBand(putAcFirst<BitWriter>, pCoeffs, pDst, dstLength, pDstPos, Ss, Se, Al, pAcSpec, pState, flush);
}

KroStatus KRO_CALL kroiEncodeHuffman8x8_ACRefine_JPEG_16s1u_C1(const int16_t *pCoeffs, uint8_t *pDst, int32_t dstLength,
                                                               int32_t *pDstPos, int32_t Ss, int32_t Se, int32_t Al,
                                                               const EncodeHuffmanSpec *pAcSpec,
                                                               EncodeHuffmanState *pState, int32_t flush) {
    // The state also holds the correction bits of the blocks in the run, so it must not be changed
    // between the calls of a scan.
    return encodeBand(putAcRefine<BitWriter>, pCoeffs, pDst, dstLength, pDstPos, Ss, Se, Al, pAcSpec, pState, flush);
}

KroStatus KRO_CALL kroiGetHuffmanStatistics8x8_JPEG_16s_C1(const int16_t *pCoeffs, uint32_t *pDcCounts,
                                                           uint32_t *pAcCounts, int16_t *pLastDc) {
    if (anyNull(pCoeffs, pDcCounts, pAcCounts, pLastDc)) return kroStatusNullPointer;
    SymbolCounter counter;
    // The predictor moves as in encoding, so it must start from the same value for the counts to
    // match.
    return putBlock(counter, pDcCounts, pAcCounts, pCoeffs, pLastDc);
}

KroStatus KRO_CALL kroiGetHuffmanStatistics8x8_DCFirst_JPEG_16s_C1(const int16_t *pCoeffs, uint32_t *pDcCounts,
                                                                   int16_t *pLastDc, int32_t Al) {
    if (anyNull(pCoeffs, pDcCounts, pLastDc)) return kroStatusNullPointer;
    if (!isPointTransform(Al)) return kroStatusBadArgument;
    SymbolCounter counter;
    // No state and no flush here: a DC symbol is counted at once and never waits for a later
    // block.
    return putDcFirst(counter, pDcCounts, pCoeffs, pLastDc, Al);
}

KroStatus KRO_CALL kroiGetHuffmanStatistics8x8_ACFirst_JPEG_16s_C1(const int16_t *pCoeffs, uint32_t *pAcCounts,
                                                                   int32_t Ss, int32_t Se, int32_t Al,
                                                                   EncodeHuffmanState *pState, int32_t flush) {
    return countBand(putAcFirst<SymbolCounter>, pCoeffs, pAcCounts, Ss, Se, Al, pState, flush);
}

KroStatus KRO_CALL kroiGetHuffmanStatistics8x8_ACRefine_JPEG_16s_C1(const int16_t *pCoeffs, uint32_t *pAcCounts,
                                                                    int32_t Ss, int32_t Se, int32_t Al,
                                                                    EncodeHuffmanState *pState, int32_t flush) {
    // The state should be separate from that of an encoder at work, since runs and correction bits
    // are counted and cleared in it.
    return countBand(putAcRefine<SymbolCounter>, pCoeffs, pAcCounts, Ss, Se, Al, pState, flush);
}

}  // namespace kro::KRO_VARIANT

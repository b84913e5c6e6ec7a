// Writes the bits of a scan, the most significant first. A zero byte follows every 0xFF.
#pragma once

#include <cstring>

#include "jpeg/entropy/huffman.h"

namespace kro::KRO_VARIANT::jpeg {

// Bytes are written as they come, without a branch; the zeros are put in at the end.
class BitWriter {
  public:
    using Table = const EncodeHuffmanSpec;

    // Room for what may be put between two calls of writeBytes: 4000 bits, with zeros behind each byte.
    struct Scratch {
        uint8_t bytes[1024];
    };

    // Goes on behind `count` pending bits. The scratch memory serves where the destination has less room.
    BitWriter(Scratch &scratch, uint8_t *pDst, int32_t dstLength, int32_t dstPos, Word pending, unsigned count)
        : bits(pending), count(count), scratch(scratch.bytes), dst(pDst + dstPos), end(pDst + dstLength) {
        start();
    }
    BitWriter(Scratch &scratch, uint8_t *pDst, int32_t dstLength, int32_t dstPos, const EncodeHuffmanState &state)
        : BitWriter(scratch, pDst, dstLength, dstPos, (state.bitBuffer & 0xFFFFFF) >> (24 - state.bitCount),
                    state.bitCount) {}

    // Up to 25 bits; in `value` those above them are 0.
    void HuffWriteBits(Word value, unsigned length) {
        add(value, length);
        drain();
    }

    // The code of a symbol and the value behind it. Without a code nothing is written.
    KroStatus putSymbol(Table *pSpec, unsigned symbol, ValueBits value = {}) {
        const bool fitsWord = sizeof(Word) > 4 || value.size <= 8;
        const KroStatus status = addSymbol(pSpec, symbol, fitsWord ? value : ValueBits{});
        if (status) return status;
        if (!fitsWord) add(value.bits, value.size);
        drain();
        return kroStatusOk;
    }

    // The same for a small value. With words of 64 bits, two of them may follow each other before they are drained.
    static_assert(kMaxPending + kMaxCodeLength + kMaxSmallSize <= 32 &&
                  kMaxPending + 2 * (kMaxCodeLength + kMaxSmallSize) <= 64);
    KroStatus addSymbol(Table *pSpec, unsigned symbol, ValueBits value = {}) {
        const auto &code = pSpec->codes[symbol];
        if (!isLikely(code.length != 0)) return kroStatusBadHuffmanTable;
        add(static_cast<Word>(code.bits) << value.size | value.bits, code.length + value.size);
        if (sizeof(Word) < 8) drain();
        return kroStatusOk;
    }

    // Single bits, one a byte.
    void EmitCorrectionBits(const uint8_t *pBits, int32_t bitCount) {
        for (int32_t i = 0; i < bitCount; i++) HuffWriteBits(pBits[i], 1);
    }

    // Stores all pending bits, as the top of a word, and counts the whole bytes among them as written.
    void drain() {
        const Word word = bits << ((kWordBits - count) % kWordBits);
        store(next, bigEndian(word));
        marks |= findFF(word);
        next += count / 8;
        count %= 8;
    }

    // Brings the whole bytes to the destination; false if it is too short.
    bool writeBytes() {
        drain();
        if (!isLikely(!hasMark(marks))) next = insertZeros(first, next);
        bool complete = true;
        if (isLikely(first == dst)) {
            dst = next;
        } else {
            const ptrdiff_t length = next - first, space = end - dst;
            complete = length == 0 || length <= space;
            const ptrdiff_t fitting = complete ? length : space > 0 ? space : 0;
            std::memcpy(dst, first, fitting);
            dst += fitting;
        }
        start();
        return complete;
    }

    uint8_t *position() const { return dst; }

    // The bits that make no byte yet.
    unsigned pendingCount() const { return count; }
    uint32_t pending() const { return bits & ((1 << count) - 1); }

    // Ends a call that went so far with `status`. Where the destination is too short, the state keeps its bits.
    KroStatus close(KroStatus status, const uint8_t *pDst, int32_t *pDstPos, EncodeHuffmanState &state) {
        const bool complete = writeBytes();
        *pDstPos = dst - pDst;
        if (!complete || status == kroStatusBitstreamEnd) return kroStatusBitstreamEnd;
        state.bitBuffer = pending() << (24 - count);
        state.bitBufferHigh = 0;
        state.bitCount = count;
        return status;
    }

    // Ends a scan: the last byte is filled with ones.
    KroStatus closeScan(const uint8_t *pDst, int32_t *pDstPos, EncodeHuffmanState &state) {
        HuffWriteBits(0x7F, 7);
        const KroStatus status = close(kroStatusOk, pDst, pDstPos, state);
        HuffEncStateReset(state);
        return status;
    }

  private:
    void start() {
        first = next = end - dst >= static_cast<ptrdiff_t>(sizeof(Scratch)) ? dst : scratch;
        marks = 0;
    }

    void add(Word value, unsigned length) {
        bits = bits << length | value;
        count += length;
    }

    // Puts a zero behind each 0xFF and returns the new end.
    [[gnu::noinline]] static uint8_t *insertZeros(const uint8_t *first, uint8_t *last) {
        uint8_t *to = last;
        for (const uint8_t *p = first; p < last; p++) to += *p == 0xFF;
        uint8_t *const end = to;
        while (to != last) {
            *--to = *--last;
            if (*to == 0xFF) {
                *to = 0;
                *--to = 0xFF;
            }
        }
        return end;
    }

    Word bits;  // the low `count` ones are pending
    unsigned count;
    Word marks;  // of 0xFF since `first`
    uint8_t *first, *next;
    uint8_t *scratch;
    uint8_t *dst, *end;
};

// Checks the destination of an encoder, then calls use(writer).
template <class Use>
[[gnu::always_inline]] inline KroStatus withWriter(uint8_t *pDst, int32_t dstLength, int32_t *pDstPos,
                                                   EncodeHuffmanState *pState, Use use) {
    if (!pDst) return kroStatusNullPointer;
    if (dstLength < 1) return kroStatusBadSize;
    if (anyNull(pDstPos, pState)) return kroStatusNullPointer;
    BitWriter::Scratch scratch;
    return use(BitWriter(scratch, pDst, dstLength, *pDstPos, *pState));
}

// The same for those that end a scan without their other arguments: calls encode(writer) only to go on.
template <class Encode>
[[gnu::always_inline]] inline KroStatus encodeInto(uint8_t *pDst, int32_t dstLength, int32_t *pDstPos,
                                                   EncodeHuffmanState *pState, int32_t flush, Encode encode) {
    return withWriter(pDst, dstLength, pDstPos, pState, [&](BitWriter out) __attribute__((always_inline)) {
        return flush ? out.closeScan(pDst, pDstPos, *pState) : encode(out);
    });
}

}  // namespace kro::KRO_VARIANT::jpeg

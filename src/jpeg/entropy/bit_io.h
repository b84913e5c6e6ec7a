// The bits of a scan, the most significant first. A zero byte follows every 0xFF of the data; 0xFF and another byte is
// a marker, with more 0xFF before it to fill up.
//
// Both classes live in registers as long as their address isn't taken: the rare cases, out of line, work on a copy.
#pragma once

#include <cstring>

#include "jpeg/entropy/huffman.h"

namespace kro::KRO_VARIANT::jpeg {

using Word = size_t;
constexpr unsigned kWordBits = 8 * sizeof(Word);

// Bits at 0x8080... are set if a byte is 0xFF, others mean nothing.
inline Word findFF(Word w) { return ~(w + ~Word{0} / 0xFF) & w; }

inline bool hasMark(Word found) { return found & ~Word{0} / 0xFF << 7; }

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
    void put(Word value, unsigned length) {
        add(value, length);
        drain();
    }

    // The code of a symbol and the value behind it.
    KroStatus put(Table *pSpec, unsigned symbol, ValueBits value = {}) {
        if (sizeof(Word) > 4 || value.size <= 8) {
            const KroStatus status = addSmall(pSpec, symbol, value);
            drain();
            return status;
        }
        const KroStatus status = addSmall(pSpec, symbol, {});
        put(value.bits, value.size);
        return status;
    }

    // The same for a value of up to 8 bits. Two of them may follow each other before they are drained.
    KroStatus addSmall(Table *pSpec, unsigned symbol, ValueBits value = {}) {
        const uint32_t entry = pSpec->codes[symbol];
        if (!isLikely(entry != 0)) return kroStatusBadHuffmanTable;
        add(static_cast<Word>(entry & 0xFFFF) << value.size | value.bits, (entry >> 16) + value.size);
        if (sizeof(Word) < 8) drain();
        return kroStatusOk;
    }

    // Single bits, one a byte.
    void putBits(const uint8_t *pBits, int32_t count) {
        for (int32_t i = 0; i < count; i++) put(pBits[i], 1);
    }

    void drain() {
        const Word word = bits << (-count % kWordBits);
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
        put(0x7F, 7);
        const KroStatus status = close(kroStatusOk, pDst, pDstPos, state);
        std::memset(&state, 0, sizeof state);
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
    __attribute__((noinline)) static uint8_t *insertZeros(const uint8_t *first, uint8_t *last) {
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

// The common part of the encoders: checks the destination, then calls encode(writer) or ends the scan.
template <class Encode>
[[gnu::always_inline]] inline KroStatus encodeInto(uint8_t *pDst, int32_t dstLength, int32_t *pDstPos,
                                                   EncodeHuffmanState *pState, int32_t flush, Encode encode) {
    if (!pDst) return kroStatusNullPointer;
    if (dstLength < 1) return kroStatusBadSize;
    if (anyNull(pDstPos, pState)) return kroStatusNullPointer;
    BitWriter::Scratch scratch;
    BitWriter out(scratch, pDst, dstLength, *pDstPos, *pState);
    return flush ? out.closeScan(pDst, pDstPos, *pState) : encode(out);
}

// Reads the bits up to a marker, which is left to the caller: it goes to *pMarker, and the position moves behind it.
// With `bounded` the data may end anywhere, and a read that lacks bits fails. Without, the data has no known length but
// ends with a marker, and zeros take the place of the bits that the last read lacks.
template <bool bounded>
class BitReader {
  public:
    // Without a length: the marker came where a code would start.
    static constexpr KroStatus kMarkerStop = 1;

    // Goes on with up to 32 bits that are held already.
    BitReader(const uint8_t *pSrc, int32_t srcLength, int32_t srcPos, int32_t *pMarker, uint32_t bits, int32_t count)
        : window((static_cast<uint64_t>(bits) << 32 << (32 - count)) >> (64 - kWordBits)),
          held(count),
          next(pSrc + srcPos),
          end(pSrc + srcLength),
          pMarker(pMarker) {}

    BitReader(const uint8_t *pSrc, int32_t srcLength, int32_t srcPos, int32_t *pMarker, const DecodeHuffmanState &state)
        : BitReader(pSrc, srcLength, srcPos, pMarker, state.bitBuffer, state.bitCount) {}

    // Reads a symbol and the value behind it, of as many bits as sizeOf(symbol) says: 0 .. 15.
    template <class SizeOf>
    KroStatus readCoded(const DecodeHuffmanSpec *pSpec, SizeOf sizeOf, int &symbol, int &value) {
        if (isLikely(held >= kPlenty || refill())) {
            const uint32_t entry = pSpec->lookahead[window >> (kWordBits - 8)];
            if (isLikely(entry != 0)) {
                drop(entry >> 16);
                symbol = static_cast<uint16_t>(entry);
                const int size = sizeOf(symbol);
                value = extend(size);
                drop(size);
                return kroStatusOk;
            }
        }
        BitReader copy = *this;
        int s = 0, v = 0;
        KroStatus status = copy.findSymbol(pSpec, s);
        if (!status) status = copy.findValue(sizeOf(s), v);
        *this = copy;
        symbol = s;
        value = v;
        return status;
    }

    // Up to 16 bits.
    KroStatus readBits(int count, int &value) {
        if (held < count && !refill()) {
            BitReader copy = *this;
            const KroStatus status = copy.fill(count);
            *this = copy;
            if (status) return status;
        }
        value = top(count);
        drop(count);
        return kroStatusOk;
    }

    // The position of the next byte, where not more than 32 bits are held: bytes beyond that go back. They come from
    // the last whole word, so that none is 0xFF.
    const uint8_t *position() {
        const int bytes = (held > 25 ? held - 25 : 0) / 8;
        held -= 8 * bytes;
        return next -= bytes;
    }
    int32_t heldCount() const { return held; }
    uint32_t heldBits() const { return (static_cast<uint64_t>(window) << (64 - kWordBits)) >> 1 >> (63 - held); }

    // Ends a call.
    void close(const uint8_t *pSrc, int32_t *pSrcPos, DecodeHuffmanState &state) {
        *pSrcPos = position() - pSrc;
        state.bitBuffer = heldBits();
        state.bitBufferHigh = 0;
        state.bitCount = heldCount();
    }

  private:
    // Enough for a code that the lookahead knows and its value.
    static constexpr int kPlenty = 8 + 15;

    bool isMarkerPending() const { return bounded ? *pMarker != 0 : *pMarker > 0; }

    bool isAtEnd() const { return bounded && next >= end; }

    int top(int count) const { return window >> 1 >> (kWordBits - 1 - count); }

    // The next bits as a value, which is negative if the first one is 0 (ITU-T T.81, figure F.12).
    int extend(int size) const {
        const int negative = ~(static_cast<ptrdiff_t>(window) >> (kWordBits - 1));
        return top(size) - (negative & ((1 << size) - 1));
    }

    void drop(int count) {
        window <<= count;
        held -= count;
    }

    // Tells whether a whole word of data without 0xFF follows.
    bool hasPlainWord() const {
        if constexpr (bounded) {
            return end - next >= static_cast<ptrdiff_t>(sizeof(Word)) && !hasMark(findFF(load<Word>(next)));
        } else {
            // Only a marker ends the data, so that another byte follows any but 0xFF.
            for (size_t i = 0; i < sizeof(Word); i++)
                if (next[i] == 0xFF) return false;
            return true;
        }
    }

    // Takes data if nothing else is in sight; true if it is plenty.
    bool refill() {
        if (isMarkerPending()) return false;
        if (isLikely(hasPlainWord())) {
            // The window may hold the first bits of `next` already: they are set again.
            window |= bigEndian(load<Word>(next)) >> held;
            next += (kWordBits - 1 - held) / 8;
            held |= kWordBits - 8;
            return true;
        }
        BitReader copy = *this;
        copy.takeBytes();
        *this = copy;
        return held >= kPlenty;
    }

    void append(uint8_t byte) {
        window |= static_cast<Word>(byte) << (kWordBits - 8 - held);
        held += 8;
    }

    // Takes data up to 25 .. 32 bits, as far as there is nothing else.
    __attribute__((noinline)) void takeBytes() {
        while (held <= 24 && !isAtEnd()) {
            const uint8_t byte = *next;
            if (byte == 0xFF) {
                if ((bounded && end - next < 2) || next[1] != 0) return;
                next++;
            }
            next++;
            append(byte);
        }
    }

    // Takes whatever follows up to 25 .. 32 bits. Fails if that leaves fewer than `count`, and where the data ends with
    // 0xFF; without a length never.
    __attribute__((noinline)) KroStatus fill(int count) {
        if (isMarkerPending()) return bounded && held < count ? kroStatusBadHuffmanCode : kroStatusOk;
        for (;;) {
            takeBytes();
            if (held > 24 || isAtEnd()) break;
            do {
                next++;
                if (isAtEnd()) return kroStatusBitstreamEnd;
            } while (*next == 0xFF);
            const uint8_t code = *next++;
            if (code) {
                *pMarker = code;
                break;
            }
            append(0xFF);
        }
        return bounded && held < count ? kroStatusBitstreamEnd : kroStatusOk;
    }

    // As `drop`, where bits may be missing.
    KroStatus take(int count) {
        if (held < count) {
            const KroStatus status = fill(count);
            if (status) return status;
            held = held < count ? count : held;
        }
        drop(count);
        return kroStatusOk;
    }

    __attribute__((noinline)) KroStatus findSymbol(const DecodeHuffmanSpec *pSpec, int &symbol) {
        if (held < 8) {
            const KroStatus status = fill(0);
            if (status) return status;
            if (!bounded && held == 0) return kMarkerStop;
        }
        const uint32_t entry = pSpec->lookahead[window >> (kWordBits - 8)];
        if (entry) {
            symbol = static_cast<uint16_t>(entry);
            return take(entry >> 16);
        }
        for (int length = 9; length <= 16; length++) {
            if (held < length) {
                const KroStatus status = fill(length);
                if (status) return status;
                if (held < length && length > 9) return kMarkerStop;
            }
            const int code = top(length);
            if (code > pSpec->maxcode[length] || pSpec->maxcode[length] == kNoCode) continue;
            symbol = pSpec->huffval[(pSpec->valptr[length] - pSpec->mincode[length] + code) & 0xFF];
            return take(length);
        }
        return kroStatusBadHuffmanCode;
    }

    __attribute__((noinline)) KroStatus findValue(int size, int &value) {
        if (held < size) {
            const KroStatus status = fill(size);
            if (status) return status;
            if (!bounded && held == 0) return kroStatusBitstreamEnd;
        }
        value = extend(size);
        return take(size);
    }

    Word window;  // the held bits from the top down
    int32_t held;
    const uint8_t *next, *end;
    int32_t *pMarker;
};

}  // namespace kro::KRO_VARIANT::jpeg

// Reads the bits of a scan, the most significant first. A zero byte follows every 0xFF of the data; 0xFF and another
// byte is a marker, with more 0xFF before it to fill up. It ends the data: its second byte goes to *pMarker, and the
// position moves behind it.
//
// ScanReader and DirectReader know every case and decide what callers see: when a marker is reported, and how a block
// ends that lacks bits. They hold up to 32 bits, as many as the callers' states have room for, and read ahead as soon
// as a symbol may be longer than what is held. FastReader serves whole blocks in q1 to q6. It takes a word of plain
// data at a time and gives up on anything else; the block then starts again with one of the others.
//
// All of them live in registers, and so go to the rare cases, which are out of line, as a copy.
#pragma once

#include "jpeg/entropy/huffman.h"

namespace kro::KRO_VARIANT::jpeg {

// The bits in hand, from the top of a window down. Below them may stand the first bits of the byte that comes next.
template <class Window>
struct HeldBits {
    static constexpr int kSize = 8 * sizeof(Window);

    Window window;
    int32_t count;

    // From the low bits of a state's word.
    HeldBits(uint32_t bits, int32_t count)
        : window((static_cast<uint64_t>(bits) << 32 << (32 - count)) >> (64 - kSize)), count(count) {}

    uint32_t lowBits() const { return (static_cast<uint64_t>(window) << (64 - kSize)) >> 1 >> (63 - count); }

    // Up to 16 bits.
    int top(int n) const { return window >> 1 >> (kSize - 1 - n); }

    // The next bits as a value, which is negative if the first one is 0 (ITU-T T.81, figure F.12).
    int topValue(int size) const {
        const int isNegative = static_cast<int>(window >> (kSize - 1)) - 1;  // all bits or none
        return top(size) - (isNegative & ((1 << size) - 1));
    }

    void drop(int n) {
        window <<= n;
        count -= n;
    }

    void append(uint8_t byte) {
        window |= static_cast<Window>(byte) << (kSize - 8 - count);
        count += 8;
    }
};

// Finds the symbol of a code among those of its length; false if there is none.
inline bool findCode(const DecodeHuffmanSpec *pSpec, int length, int code, int &symbol) {
    if (code > pSpec->maxcode[length] || pSpec->maxcode[length] == kNoCode) return false;
    symbol = pSpec->huffval[(pSpec->valptr[length] - pSpec->mincode[length] + code) & 0xFF];
    return true;
}

// What the two readers for every case share.
class BitReader {
  protected:
    BitReader(const uint8_t *next, const uint8_t *end, int32_t *pMarker, uint32_t bits, int32_t count)
        : held(bits, count), next(next), end(end), pMarker(pMarker) {}

    // Takes data until 25 to 32 bits are held, or up to a marker or the end. Fails only if the data ends with 0xFF,
    // since the next byte decides what that means.
    KroStatus takeData() {
        if (isLikely(next + 4 <= end && next[0] != 0xFF && next[1] != 0xFF && next[2] != 0xFF && next[3] != 0xFF)) {
            const int bytes = (32 - held.count) / 8;
            held.window |= __builtin_bswap32(load<uint32_t>(next)) >> held.count;
            held.count += 8 * bytes;
            next += bytes;
            return kroStatusOk;
        }
        return onCopy(*this, [](BitReader &in) { return in.takeBytes(); });
    }

    HeldBits<uint32_t> held;
    const uint8_t *next, *end;
    int32_t *pMarker;

  private:
    [[gnu::noinline]] KroStatus takeBytes() {
        while (held.count < 25 && next < end) {
            const uint8_t byte = *next++;
            if (byte == 0xFF) {
                uint8_t code = 0xFF;
                while (code == 0xFF) {
                    if (next >= end) return kroStatusBitstreamEnd;
                    code = *next++;
                }
                if (code != 0) {
                    *pMarker = code;
                    break;
                }
            }
            held.append(byte);
        }
        return kroStatusOk;
    }
};

// For data of a known length, which may end anywhere.
class ScanReader : BitReader {
  public:
    ScanReader(const uint8_t *pSrc, int32_t srcLength, int32_t srcPos, int32_t *pMarker,
               const DecodeHuffmanState &state)
        : BitReader(pSrc + srcPos, pSrc + srcLength, pMarker, state.bitBuffer, state.bitCount) {}

    // Reads a symbol and the value behind it, of as many bits as sizeOf(symbol) says: 0 .. 15.
    template <class SizeOf>
    KroStatus readCoded(const DecodeHuffmanSpec *pSpec, SizeOf sizeOf, int &symbol, int &value) {
        KroStatus status = HuffDecodeSymbol(pSpec, symbol);
        if (status) return status;
        const int size = sizeOf(symbol);
        status = needBits(size);
        if (status) return status;
        value = held.topValue(size);
        held.drop(size);
        return kroStatusOk;
    }

    // Up to 16 bits.
    KroStatus readBits(int count, int &value) {
        const KroStatus status = needBits(count);
        if (status) return status;
        value = held.top(count);
        held.drop(count);
        return kroStatusOk;
    }

    // Ends a call.
    void close(const uint8_t *pSrc, int32_t *pSrcPos, DecodeHuffmanState &state) const {
        *pSrcPos = next - pSrc;
        state.bitBuffer = held.lowBits();
        state.bitBufferHigh = 0;
        state.bitCount = held.count;
    }

  private:
    KroStatus needBits(int count) { return isLikely(held.count >= count) ? kroStatusOk : HuffFillBits(count); }

    // Reads ahead, and fails if fewer than `needed` bits are held then.
    KroStatus HuffFillBits(int needed) {
        if (*pMarker) return held.count < needed ? kroStatusBadHuffmanCode : kroStatusOk;
        const KroStatus status = takeData();
        if (status) return status;
        return held.count < needed ? kroStatusBitstreamEnd : kroStatusOk;
    }

    KroStatus HuffDecodeSymbol(const DecodeHuffmanSpec *pSpec, int &symbol) {
        if (held.count < 8) {
            const KroStatus status = HuffFillBits(0);
            if (status) return status;
        }
        if (isLikely(held.count >= 8)) {
            const uint32_t entry = pSpec->lookahead[held.top(8)];
            if (isLikely(entry != 0)) {
                held.drop(entry >> 16);
                symbol = static_cast<uint16_t>(entry);
                return kroStatusOk;
            }
        }
        const int found = onCopy(*this, [=](ScanReader &in) { return in.findSymbol(pSpec); });
        if (found < 0) return found;
        symbol = found;
        return kroStatusOk;
    }

    // Bit by bit: a code that the lookahead doesn't know, or the last ones of the data. Bits that match no code are
    // passed, 17 of them, so that a caller who goes on comes to the marker behind them. Returns a symbol or an error.
    [[gnu::noinline]] int findSymbol(const DecodeHuffmanSpec *pSpec) {
        int length = held.count < 8 ? 1 : 9, code = 0, symbol;
        KroStatus status = readBits(length, code);
        for (; !status && length <= 16; length++) {
            if (findCode(pSpec, length, code, symbol)) return symbol;
            int bit = 0;
            status = readBits(1, bit);
            code = 2 * code + bit;
        }
        return status ? status : kroStatusBadHuffmanCode;
    }
};

// For data without a length, which ends with a marker. A marker where a code would start or go on ends the block;
// otherwise zeros take the place of the last missing bits.
class DirectReader : BitReader {
  public:
    // The marker came instead of a code.
    static constexpr KroStatus kMarkerStop = 1;

    DirectReader(const uint8_t *next, int32_t *pMarker, uint32_t bits, int32_t count)
        : BitReader(next, reinterpret_cast<const uint8_t *>(UINTPTR_MAX), pMarker, bits, count) {}

    template <class SizeOf>
    KroStatus readCoded(const DecodeHuffmanSpec *pSpec, SizeOf sizeOf, int &symbol, int &value) {
        const KroStatus status = readSymbol(pSpec, symbol);
        if (status) return status;
        const int size = sizeOf(symbol);
        if (!hasBits(size)) return kroStatusBitstreamEnd;
        value = held.topValue(size);
        drop(size);
        return kroStatusOk;
    }

    const uint8_t *position() const { return next; }
    uint32_t heldBits() const { return held.lowBits(); }
    int32_t heldCount() const { return held.count; }

  private:
    // Reads ahead if fewer than `needed` bits are held, and tells whether there is any.
    bool hasBits(int needed) {
        if (isLikely(held.count >= needed)) return true;
        if (*pMarker <= 0) takeData();
        return held.count > 0;
    }

    void drop(int n) {
        held.drop(n);
        if (!isLikely(held.count >= 0)) held.count = 0;
    }

    KroStatus readSymbol(const DecodeHuffmanSpec *pSpec, int &symbol) {
        if (!hasBits(8)) return kMarkerStop;
        const uint32_t entry = pSpec->lookahead[held.top(8)];
        if (entry) {
            symbol = static_cast<uint16_t>(entry);
            drop(entry >> 16);
            return kroStatusOk;
        }
        if (!hasBits(9)) return kMarkerStop;
        int code = held.top(9);
        drop(9);
        for (int length = 9; !findCode(pSpec, length, code, symbol); length++) {
            if (length == 16) return kroStatusBadHuffmanCode;
            if (!hasBits(1)) return kMarkerStop;
            code = 2 * code + held.top(1);
            drop(1);
        }
        return kroStatusOk;
    }
};

// For whole blocks of plain data. Without a length the data ends with a marker.
//
// Bytes come and go whole, so that `held.count` keeps its low three bits. How many bytes fit, and the new count, follow
// from these and the window's size.
template <bool hasLength>
class FastReader {
  public:
    // There is something that this reader leaves to the others.
    static constexpr KroStatus kGivesUp = 1;

    FastReader(const uint8_t *next, const uint8_t *end, uint32_t bits, int32_t count)
        : held(bits, count), next(next), end(end) {}

    template <class SizeOf>
    KroStatus readCoded(const DecodeHuffmanSpec *pSpec, SizeOf sizeOf, int &symbol, int &value) {
        if (!isLikely(held.count >= 8 || refill())) return kGivesUp;
        const uint32_t entry = pSpec->lookahead[held.top(8)];
        // More data costs no time while the entry is being loaded. To take it only on need would: no processor can
        // predict that branch.
        if (!isLikely(refill())) return kGivesUp;
        if (isLikely(entry != 0)) {
            held.drop(entry >> 16);
            symbol = static_cast<uint16_t>(entry);
        } else {
            const int found = onCopy(*this, [=](FastReader &in) { return in.findLongCode(pSpec); });
            if (found < 0) return kGivesUp;
            symbol = found;
        }
        const int size = sizeOf(symbol);
        value = held.topValue(size);
        held.drop(size);
        return kroStatusOk;
    }

    // Up to 16 bits.
    KroStatus readBits(int count, int &value) {
        if (!isLikely(held.count >= count || refill())) return kGivesUp;
        value = held.top(count);
        held.drop(count);
        return kroStatusOk;
    }

    // The position of the next byte, where not more than 32 bits are held: bytes beyond that go back. They come from
    // whole words, so that none is 0xFF.
    const uint8_t *position() {
        if (held.count <= 32) return next;
        const int bytes = (held.count - 25u) / 8;
        held.count -= 8 * bytes;
        return next -= bytes;
    }
    uint32_t heldBits() const { return held.lowBits(); }
    int32_t heldCount() const { return held.count; }

  private:
    // Enough for a code that the lookahead knows and its value.
    static constexpr int kPlenty = 8 + 15;

    // Tells whether a whole word of data without 0xFF follows.
    bool hasPlainWord() const {
        if constexpr (hasLength) {
            return next <= end - sizeof(Word) && !hasMark(findFF(load<Word>(next)));
        } else {
            // Only a marker ends the data, so that another byte follows any but 0xFF.
            for (size_t i = 0; i < sizeof(Word); i++)
                if (next[i] == 0xFF) return false;
            return true;
        }
    }

    // Takes plain data; false if it isn't plenty.
    [[gnu::always_inline]] bool refill() {
        const bool isFull = sizeof(Word) == 4 && held.count == 32;  // wider windows never are
        if (isLikely(!isFull && hasPlainWord())) {
            held.window |= bigEndian(load<Word>(next)) >> held.count;
            next += (kWordBits - 1 - held.count) / 8;
            held.count |= kWordBits - 8;
            return true;
        }
        return held.count >= kPlenty || onCopy(*this, [](FastReader &in) { return in.takeBytes(); });
    }

    [[gnu::noinline]] bool takeBytes() {
        while (held.count <= 24) {
            if (hasLength && next >= end) return false;
            const uint8_t byte = *next;
            if (byte == 0xFF) {
                if ((hasLength && end - next < 2) || next[1] != 0) return false;
                next++;
            }
            next++;
            held.append(byte);
        }
        return true;
    }

    // Drops a code of 9 to 16 bits and leaves enough for its value. Returns its symbol, or -1.
    [[gnu::noinline]] int findLongCode(const DecodeHuffmanSpec *pSpec) {
        int symbol;
        for (int length = 9; length <= 16; length++)
            if (findCode(pSpec, length, held.top(length), symbol)) {
                held.drop(length);
                return held.count >= kPlenty - 8 || refill() ? symbol : -1;
            }
        return -1;
    }

    HeldBits<Word> held;
    const uint8_t *next, *end;
};

// The last bytes aren't worth a FastReader, and the marker behind them is reported with the last block.
constexpr int32_t kFewBytes = 24;

// Calls decode(reader) for the data of a scan; if it is to be fast, first with a FastReader. If that gives up, the
// block starts again: `decode` must be able to run twice.
template <bool isFast, class Decode>
[[gnu::always_inline]] inline KroStatus decodeFrom(const uint8_t *pSrc, int32_t srcLength, int32_t *pSrcPos,
                                                   int32_t *pMarker, DecodeHuffmanState *pState, Decode decode) {
    if constexpr (isFast) {
        FastReader<true> in(pSrc + *pSrcPos, pSrc + srcLength, pState->bitBuffer, pState->bitCount);
        if (isLikely(*pMarker == 0 && srcLength - *pSrcPos >= kFewBytes) && decode(in) == kroStatusOk) {
            *pSrcPos = in.position() - pSrc;
            pState->bitBuffer = in.heldBits();
            pState->bitBufferHigh = 0;
            pState->bitCount = in.heldCount();
            return kroStatusOk;
        }
    }
    ScanReader in(pSrc, srcLength, *pSrcPos, pMarker, *pState);
    const KroStatus status = decode(in);
    in.close(pSrc, pSrcPos, *pState);
    return status;
}

}  // namespace kro::KRO_VARIANT::jpeg

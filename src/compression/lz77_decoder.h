// What the parts of the deflate decoder share: its record, and the bytes that its calls write.
#pragma once

#include <cstring>

#include "compression/deflate_alphabets.h"
#include "compression/lz77_decode_tables.h"
#include "compression/lz77_state.h"

namespace kro::KRO_VARIANT {

// Where a decoder stands between calls.
enum DecoderStep : int32_t {
    kAtBlockHeader,
    // Dynamic blocks; fixed blocks too are at a symbol
    kAtCounts,
    kInCodeLengthCode,
    kInCodeLengths,
    kAtSymbol,
    // Stored blocks that become bytes, or pairs
    kAtStoredLength,
    kInStoredBytes,
    kAtStoredLengthOfPairs,
    kInStoredPairs
};

struct Decoder : LZ77State {
    // Taken from the source and not yet used: less than a byte, or the start of an item that the source ended in.
    uint64_t bits;
    int32_t bitCount;

    DecoderStep step;
    KroHuffMode blockType;
    int32_t finalBlock, streamEnded;
    int32_t storedLeft;
    int32_t codeLengthCount, litLenCount, distanceCount, lengthsRead;

    int32_t copyLength, copyDistance;  // the rest of a match that the destination had no room for
    size_t windowPos, history;         // where the window continues, and how many bytes before that are valid

    uint8_t codeLengths[288 + 32];
    DecodeEntry tables[kDecodeTableSize];
    uint8_t window[kWindowSize];
    LZ77Pair ownPairs[kDecoderPairs];
};

// The destination of a call that writes bytes. It writes nothing beyond them, and keeps the last ones in the window,
// where matches of later calls find them.
class ByteOutput {
  public:
    using Item = uint8_t;
    static constexpr int kFastRoom = 32;  // for the literals of one step of the fast loop

    ByteOutput(Decoder &s, uint8_t *dst, int32_t room) : p(dst), end(dst + room), s(s), start(dst) {}

    static uint8_t *putLiteral(uint8_t *o, int byte) {
        *o = static_cast<uint8_t>(byte);
        return o + 1;
    }

    // Writes the match at o if all of it comes from this call's bytes and the room allows to copy fast.
    bool putMatch(uint8_t *&o, size_t length, size_t distance) const {
        if (distance > static_cast<size_t>(o - start) || length + 16 > static_cast<size_t>(end - o)) return false;
        const uint8_t *const from = o - distance;
        uint8_t *const matchEnd = o + length;
        if (distance >= 16 && length > 16) {
            for (; o < matchEnd - 16; o += 16) store(o, load<Block>(o - distance));
            store(matchEnd - 16, load<Block>(matchEnd - 16 - distance));
        } else {
            // Copies more than the match and puts back what stood behind it.
            const Block behind = load<Block>(matchEnd);
            if (distance >= 16) {
                store(o, load<Block>(from));
            } else if (distance >= 8) {
                for (; o < matchEnd; o += 8) store(o, load<uint64_t>(o - distance));
            } else {
                const uint64_t pattern =
                    (load<uint64_t>(from) & ((uint64_t{1} << 8 * distance) - 1)) * kRepeat[distance];
                for (; o < matchEnd; o += kPeriods[distance]) store(o, pattern);
            }
            store(matchEnd, behind);
        }
        o = matchEnd;
        return true;
    }

    // Writes any match. What doesn't fit is left for the next call.
    KroStatus match(size_t length, size_t distance) {
        const size_t written = p - start, room = end - p, n = length < room ? length : room;
        if (length && distance > written + s.history) return kroStatusError;
        s.copyLength = static_cast<int32_t>(length - n);
        s.copyDistance = static_cast<int32_t>(distance);
        const size_t back = distance > written ? distance - written : 0;  // into the window
        const size_t old = n < back ? n : back;
        if (old) copyFromWindow(back, old);
        if (n > old) repeatBytes(distance, n - old);
        return s.copyLength ? kroStatusDestinationFull : kroStatusOk;
    }

    // Writes what an earlier call left of a match.
    KroStatus finishMatch() { return s.copyLength ? match(s.copyLength, s.copyDistance) : kroStatusOk; }

    void putBytes(const uint8_t *src, size_t n) {
        std::memcpy(p, src, n);
        p += n;
    }

    bool full() const { return p == end; }

    // Ends the call.
    void finish(uint8_t **ppDst, int32_t *pDstLen) {
        const size_t written = p - start, n = written < kWindowSize ? written : kWindowSize;
        const size_t toEnd = kWindowSize - s.windowPos, first = n < toEnd ? n : toEnd;
        std::memcpy(s.window + s.windowPos, p - n, first);
        std::memcpy(s.window, p - n + first, n - first);
        s.windowPos = (s.windowPos + n) % kWindowSize;
        s.history = s.history + n < kWindowSize ? s.history + n : kWindowSize;
        *ppDst = p;
        *pDstLen = static_cast<int32_t>(end - p);
    }

    uint8_t *p, *const end;

  private:
    struct Block {
        uint64_t low, high;
    };

    // How to repeat up to 7 bytes in 8, and how many of these make whole periods.
    static constexpr uint64_t kRepeat[8] = {0,           0x0101010101010101, 0x0001000100010001, 0x0001000001000001,
                                            0x100000001, 0x10000000001,      0x1000000000001,    0x100000000000001};
    static constexpr uint8_t kPeriods[8] = {0, 8, 8, 6, 8, 5, 6, 7};

    // n <= back
    void copyFromWindow(size_t back, size_t n) {
        const size_t from = (s.windowPos - back) % kWindowSize;
        const size_t first = n < kWindowSize - from ? n : kWindowSize - from;
        putBytes(s.window + from, first);
        putBytes(s.window, n - first);
    }

    void repeatBytes(size_t distance, size_t n) {
        for (; distance < n; n -= distance, distance *= 2) putBytes(p - distance, distance);
        putBytes(p - distance, n);
    }

    Decoder &s;
    uint8_t *const start;
};

}  // namespace kro::KRO_VARIANT

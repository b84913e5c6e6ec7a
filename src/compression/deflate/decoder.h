// What the parts of the deflate decoder share: its record, and the bytes that its calls write.
#pragma once

#include "compression/deflate/alphabets.h"
#include "compression/deflate/decode_tables.h"
#include "compression/deflate/state.h"
#include "simd/registers.h"

namespace kro::KRO_VARIANT::deflate {

// Where a decoder stands between calls.
enum DecodeMode : int32_t {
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

constexpr size_t kDecoderWindow = 48000;  // the more above 32768, the less often it moves

// What a copy of a state takes over: all but the record's own pairs.
struct DecoderProgress : LZ77State {
    // Taken from the source and not yet used: less than a byte, or the start of an item that the source ended in.
    uint64_t bits;
    int32_t bitCount;

    DecodeMode decodeMode;
    KroHuffMode blockType;
    int32_t finalBlock, streamEnded;
    int32_t storedLeft;
    int32_t codeLengthCount, litLenCount, distanceCount, lengthsRead;

    int32_t copyLength, copyDistance;  // the rest of a match that the destination had no room for
    size_t windowFill;                 // bytes in the window, the last one being the last that was decoded

    uint8_t codeLengths[288 + 32];
    DecodeTableEntry tables[kDecodeTableSize];
    uint8_t window[kDecoderWindow];
};

struct Decoder : DecoderProgress {
    LZ77Pair ownPairs[kDecoderPairs];
};

// The destination of a call that writes bytes. It writes nothing beyond them, and keeps the last ones in the window for
// the matches of later calls.
class ByteOutput {
  public:
    using Item = uint8_t;

    ByteOutput(Decoder &s, uint8_t *dst, int32_t room)
        : p(dst),
          end(dst + room),
          s(s),
          start(dst),
          history(s.windowFill < kWindowSize ? s.windowFill : kWindowSize),
          toWindow(s.window + s.windowFill - dst) {}

    // Loops keep the place to write in a variable of their own, here o.
    static uint8_t *putLiteral(uint8_t *o, int byte) {
        *o = static_cast<uint8_t>(byte);
        return o + 1;
    }

    // What doesn't fit is left for the next call. Nothing is written if the distance reaches too far back.
    KroStatus putMatch(uint8_t *&o, size_t length, size_t distance) {
        if (__builtin_expect(copyFast(o, length, distance), true)) return kroStatusOk;
        p = o;
        const KroStatus status = copyAny(length, distance);
        o = p;
        return status;
    }

    // Writes what an earlier call left of a match.
    KroStatus finishMatch() { return s.copyLength ? copyAny(s.copyLength, s.copyDistance) : kroStatusOk; }

    void putBytes(const uint8_t *src, size_t n) {
        CopyBytes(src, p, n);
        p += n;
    }

    bool full() const { return p == end; }

    // Ends the call.
    void finish(uint8_t **ppDst, int32_t *pDstLen) {
        s.windowFill = addToWindow(s.window, kDecoderWindow, s.windowFill, start, p - start);
        *ppDst = p;
        *pDstLen = static_cast<int32_t>(end - p);
    }

    uint8_t *p, *const end;

  private:
    // What is copied at once
#if KRO_SIMD
    typedef uint64_t Chunk __attribute__((vector_size(16)));
#else
    struct Chunk {
        uint64_t low, high;
    };
#endif

    // Copies a match if there is room behind it and its source is in one piece.
    bool copyFast(uint8_t *&o, size_t length, size_t distance) const {
        if (length + sizeof(Chunk) > static_cast<size_t>(end - o)) return false;
        const size_t written = o - start, back = distance - written;
        if (distance > written + history || back - 1 < length - 1) return false;
        // No processor can predict whether a match begins in the window, so nothing branches on that.
        const uint8_t *from = o - distance + (toWindow & -static_cast<ptrdiff_t>(distance > written));
        uint8_t *const last = o + length;
        // Copies more than the match, and puts back what stood behind it.
        const Chunk behind = load<Chunk>(last);
        if (__builtin_expect(distance >= sizeof(Chunk), true)) {
            store(o, load<Chunk>(from));
            for (size_t i = sizeof(Chunk); i < length; i += sizeof(Chunk)) store(o + i, load<Chunk>(from + i));
        } else {
            repeat(o, last, from, distance);
        }
        store(last, behind);
        o = last;
        return true;
    }

    // The rarer ways to copy stay out of line, for the sake of the loop's registers.

    // Copies from less than a chunk away, up to `last` and less than a chunk beyond.
    [[gnu::noinline]] static void repeat(uint8_t *o, uint8_t *last, const uint8_t *from, size_t distance) {
        if (distance >= 8) {
            for (; o < last; o += 8, from += 8) store(o, load<uint64_t>(from));
        } else {
            const uint64_t period = load<uint64_t>(from) & ((uint64_t{1} << 8 * distance) - 1);
            for (; o < last; o += kPeriods[distance]) store(o, period * kRepeat[distance]);
        }
    }

    // Copies any match to p, or as much of it as fits.
    [[gnu::noinline]] KroStatus copyAny(size_t length, size_t distance) {
        const size_t written = p - start, room = end - p;
        size_t n = length < room ? length : room;
        if (length && distance > written + history) return kroStatusError;
        s.copyLength = static_cast<int32_t>(length - n);
        s.copyDistance = static_cast<int32_t>(distance);
        if (distance > written) n -= WindowCopyOut(n, distance - written);
        CopyMatchFromOutput(n, distance);
        return s.copyLength ? kroStatusDestinationFull : kroStatusOk;
    }

    // Copies up to n bytes that begin `back` bytes before the window's end, and returns their number.
    size_t WindowCopyOut(size_t n, size_t back) {
        if (n > back) n = back;
        putBytes(s.window + s.windowFill - back, n);
        return n;
    }

    // Copies n bytes of this call's own, which may overlap: what is copied twice as often is there for the next step.
    void CopyMatchFromOutput(size_t n, size_t distance) {
        for (; distance < n; n -= distance, distance *= 2) putBytes(p - distance, distance);
        if (n) putBytes(p - distance, n);
    }

    // How to repeat up to 7 bytes in 8, and how many of these make whole periods.
    static constexpr uint64_t kRepeat[8] = {0,           0x0101010101010101, 0x0001000100010001, 0x0001000001000001,
                                            0x100000001, 0x10000000001,      0x1000000000001,    0x100000000000001};
    static constexpr uint8_t kPeriods[8] = {0, 8, 8, 6, 8, 5, 6, 7};

    Decoder &s;
    uint8_t *const start;
    const size_t history;      // how far matches may reach back before this call's bytes
    const ptrdiff_t toWindow;  // leads from there to the same bytes in the window
};

}  // namespace kro::KRO_VARIANT::deflate

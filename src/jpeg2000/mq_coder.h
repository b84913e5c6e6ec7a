// The adaptive binary coder of JPEG 2000 (MQ) and the plain bits of its bypass mode, in both directions. All four have
// code(bit, context): an encoder writes the bit, a decoder ignores it, and both return the bit that was coded.
#pragma once

#include "core/variant.h"
#include "kro/jpeg2000.h"

namespace kro::KRO_VARIANT::jpeg2000 {

// What a context knows: the likely bit, and how much of the interval the other one takes. The names qe, a, c and ct
// here and below are those of T.800, annex C.
struct MqState {
    uint16_t qe;
    uint8_t next[2];  // after the likely bit, after the other
};

// Twice the standard's 47 states, since bit 0 of a state's number is the likely bit.
struct MqStates {
    MqState e[94] = {};

    constexpr MqStates() {
        struct {
            uint16_t qe;
            uint8_t afterLikely, afterOther, swap;
        } constexpr kStandard[47] = {
            {0x5601, 1, 1, 1},   {0x3401, 2, 6, 0},   {0x1801, 3, 9, 0},   {0x0AC1, 4, 12, 0},  {0x0521, 5, 29, 0},
            {0x0221, 38, 33, 0}, {0x5601, 7, 6, 1},   {0x5401, 8, 14, 0},  {0x4801, 9, 14, 0},  {0x3801, 10, 14, 0},
            {0x3001, 11, 17, 0}, {0x2401, 12, 18, 0}, {0x1C01, 13, 20, 0}, {0x1601, 29, 21, 0}, {0x5601, 15, 14, 1},
            {0x5401, 16, 14, 0}, {0x5101, 17, 15, 0}, {0x4801, 18, 16, 0}, {0x3801, 19, 17, 0}, {0x3401, 20, 18, 0},
            {0x3001, 21, 19, 0}, {0x2801, 22, 19, 0}, {0x2401, 23, 20, 0}, {0x2201, 24, 21, 0}, {0x1C01, 25, 22, 0},
            {0x1801, 26, 23, 0}, {0x1601, 27, 24, 0}, {0x1401, 28, 25, 0}, {0x1201, 29, 26, 0}, {0x1101, 30, 27, 0},
            {0x0AC1, 31, 28, 0}, {0x09C1, 32, 29, 0}, {0x08A1, 33, 30, 0}, {0x0521, 34, 31, 0}, {0x0441, 35, 32, 0},
            {0x02A1, 36, 33, 0}, {0x0221, 37, 34, 0}, {0x0141, 38, 35, 0}, {0x0111, 39, 36, 0}, {0x0085, 40, 37, 0},
            {0x0049, 41, 38, 0}, {0x0025, 42, 39, 0}, {0x0015, 43, 40, 0}, {0x0009, 44, 41, 0}, {0x0005, 45, 42, 0},
            {0x0001, 45, 43, 0}, {0x5601, 46, 46, 0}};
        for (int i = 0; i < 94; i++) {
            const auto &s = kStandard[i / 2];
            const int likely = i & 1;
            e[i] = {s.qe,
                    {static_cast<uint8_t>(2 * s.afterLikely + likely),
                     static_cast<uint8_t>(2 * s.afterOther + (likely ^ s.swap))}};
        }
    }
};
inline constexpr MqStates MQStateTable;

// The contexts of a code-block, by number: one for evenly spread bits, one for runs of zeros, then those for
// significance, signs and refinement.
enum { kUniformContext, kRunContext, kSignificanceContext, kSignContext = 11, kRefinementContext = 16, kContexts = 19 };

struct MqContexts {
    MqState state[kContexts];

    void MqResetContexts() {
        for (MqState &s : state) s = MQStateTable.e[0];
        state[kUniformContext] = MQStateTable.e[2 * 46];
        state[kRunContext] = MQStateTable.e[2 * 3];
        state[kSignificanceContext] = MQStateTable.e[2 * 4];
    }
};

// Both encoders write behind the last byte of the segment before, whatever that is.
struct MqEncoder {
    static constexpr bool kRaw = false;
    MqContexts contexts;
    uint32_t a, c;
    int32_t ct;              // shifts until the next byte
    uint8_t *before, *last;  // the newest byte may still receive a carry

    void start(uint8_t *previous) {
        a = 0x8000;
        c = 0;
        ct = 12;
        before = last = previous;
    }

    // The last byte that won't change any more, and how many more a decoder needs if the codeword is cut here.
    uint8_t *finished() const { return last - (last > before); }
    int32_t EstimateFlushBytes() const {
        if (isEmpty()) return 0;
        const bool started = last > before;
        // An estimate: three bytes take 23 of the bits in c, or 22 where the last byte is 0xFF or may become it by a
        // carry, since the byte behind it then has only seven.
        const int32_t pending = 27 - ct, roomInThree = started && *last >= 0xFE ? 22 : 23;
        return started + (pending > roomInThree ? 4 : 3);
    }

    [[gnu::always_inline]] inline uint32_t code(uint32_t bit, int context) {
        const MqState s = contexts.state[context];
        const uint32_t rest = a - s.qe, other = (s.next[0] ^ bit) & 1;
        const uint32_t isLong = rest >> 15;  // at least 0x8000, so that there is no need to shift
        if (isLong > other) {                // and the bit is the likely one
            c += s.qe;
            a = rest;
            return bit;
        }
        // Without branches: nothing here can be foreseen.
        const bool upper = (rest < s.qe) == other;
        c += upper ? s.qe : 0;
        a = upper ? rest : s.qe;
        contexts.state[context] = MQStateTable.e[s.next[other]];
        int shifts = __builtin_clz(a) - 16;
        a <<= shifts;
        while (shifts >= ct) {
            shifts -= ct;
            ByteOut();
        }
        c <<= shifts;
        ct -= shifts;
        return bit;
    }

    // Ends the segment, never with a byte 0xFF, and starts the next one.
    void MqTerminate(int32_t termination) {
        if (isEmpty()) return;
        if (termination == kroCbTermShortest) {
            FlushShortest();
        } else if (termination == kroCbTermPredictable) {
            for (int32_t k = 12 - ct; k > 0; k -= ct) ByteOut();
            if (*last != 0xFF) ByteOut();
            last--;
        } else {
            const uint32_t top = c | 0xFFFF;
            c = top < c + a ? top : top - 0x8000;
            ByteOut();
            ByteOut();
            if (*last == 0xFF) last--;
        }
        start(last);
    }

  private:
    // The first bit always shifts, and later there are never more than 8 shifts until the next byte.
    bool isEmpty() const { return ct == 12; }

    void ByteOut() {
        c <<= ct;
        if (*last != 0xFF && c & 0x8000000) {
            ++*last;
            if (*last == 0xFF) c &= 0x7FFFFFF;
        }
        ct = *last == 0xFF ? 7 : 8;  // a carry must find room after 0xFF
        *++last = static_cast<uint8_t>(c >> (27 - ct));
        c &= (1u << (27 - ct)) - 1;
    }

    // Writes the lower end of the interval until a decoder, which reads 0xFF past the end, stays below the upper one.
    void FlushShortest() {
        uint32_t low = c << ct, high = (c + a) << ct;
        uint32_t byte, limit;  // the next byte of both ends, where the upper one counts on from the lower
        uint8_t *next = last;
        const auto take = [&](int bits) {
            limit = ((limit - byte) << bits) + (high >> (27 - bits) & ((1u << bits) - 1));
            byte = low >> (27 - bits) & ((1u << bits) - 1);
            low <<= bits;
            high <<= bits;
        };
        if (*last == 0xFF && low & 0x8000000) {
            next++;
            byte = low >> 20 & 0xFF;
            limit = high >> 20;
            low <<= 7;
            high <<= 7;
        } else {
            byte = *last + (low >> 27 & 1);
            limit = *last + (high >> 27 & 1);
        }
        bool open = next > last || limit <= 0xFF;
        while (open) {
            if (byte == 0xFF) {
                take(7);
                if (limit > 0x7F) break;
                *next++ = 0xFF;
            }
            *next++ = static_cast<uint8_t>(byte);
            take(8);
            open = limit <= 0xFF;
        }
        last = next - 1;
    }
};

// Past the end of the segment it reads bytes 0xFF.
struct MqDecoder {
    static constexpr bool kRaw = false;
    MqContexts contexts;
    uint32_t a, c;   // the interval, and how far below its top the code lies, with 16 bits more
    uint32_t floor;  // while a stays at or above it, the likely bit comes without any other change
    int32_t ct;      // shifts until the next byte
    const uint8_t *p, *end;
    uint8_t last;
    bool ended;  // at a marker or the end

    void MqInitDecoder(const uint8_t *src, int32_t length) {
        p = src;
        end = src + (length > 0 ? length : 0);
        ended = false;
        last = p < end ? *p++ : 0xFF;
        a = 0x8000;
        c = (0xFFu - last) << 16;
        readByte();
        c <<= 7;
        ct -= 7;
        setFloor();
    }

    [[gnu::always_inline]] inline uint32_t code(uint32_t, int context) {  // MqDecode
        const MqState s = contexts.state[context];
        const uint32_t bit = s.next[0] & 1;
        a -= s.qe;
        if (__builtin_expect(a >= floor, 1)) return bit;
        // Without branches: nothing here can be foreseen.
        const uint32_t lower = a > c >> 16, other = (a < s.qe) ^ lower ^ 1;
        c -= (a << 16) & (lower - 1);
        a = lower ? a : s.qe;
        contexts.state[context] = MQStateTable.e[s.next[other]];
        renormalise();
        return bit ^ other;
    }

    // Whether the segment doesn't end as the predictable termination leaves it: all of it has been read, and the code
    // lies in the lowest part of the interval that the unread bits of the last byte can tell apart.
    bool MqCheckTermination() {
        if (last != 0xFF) return true;  // as the end reads, too
        if (ct == 0) {
            if (!ended && p < end && *p <= 0x8F) return true;
            ct = 8;
        } else {
            if (!ended) return true;
            if (ct == 1) return false;
        }
        const uint32_t lowestPart = 0x8000u >> (ct - 1);
        return a - lowestPart > c >> 16;
    }

  private:
    void setFloor() { floor = c >> 16 >= 0x8000 ? (c >> 16) + 1 : 0x8000; }

    [[gnu::always_inline]] inline void renormalise() {
        int32_t shifts = __builtin_clz(a) - 16;
        a <<= shifts;
        while (shifts > ct) {
            c <<= ct;
            shifts -= ct;
            readByte();
        }
        c <<= shifts;
        ct -= shifts;
        setFloor();
    }

    void readByte() {
        const uint32_t next = p < end ? *p : 0xFF;
        ct = 8;
        if (last != 0xFF) {
            c += 0xFF00 - (next << 8);
        } else if (next <= 0x8F) {
            c += 0xFE00 - (next << 9);
            ct = 7;
        } else {
            ended = true;
            return;
        }
        last = static_cast<uint8_t>(next);
        if (p < end) p++;
    }
};

// Plain bits, where a byte after 0xFF has only seven.
struct RawWriter {
    static constexpr bool kRaw = true;
    uint8_t *last;  // the newest whole byte
    int32_t byte, free;
    bool stuffed;

    void start(uint8_t *before) {
        last = before;
        byte = 0;
        free = 8;
        stuffed = false;
    }
    uint8_t *finished() const { return last; }
    int32_t EstimateFlushBytes() const { return free < 8 - stuffed; }

    uint32_t code(uint32_t bit, int) {
        byte |= bit << --free;
        if (free == 0) writeByte();
        return bit;
    }

    // Fills the last byte with 0, 1, 0, 1 ...; a segment mustn't end with 0xFF.
    void RawTerminate() {
        if (!EstimateFlushBytes() && !stuffed) return;
        byte |= 0x55 >> (8 - free);
        writeByte();
        start(last);
    }

  private:
    void writeByte() {
        *++last = static_cast<uint8_t>(byte);
        stuffed = byte == 0xFF;
        byte = 0;
        free = 8 - stuffed;
    }
};

struct RawReader {
    static constexpr bool kRaw = true;
    const uint8_t *p, *end;
    uint32_t byte;
    int32_t unread;

    void RawInitReader(const uint8_t *src, int32_t length) {
        p = src;
        end = src + (length > 0 ? length : 0);
        byte = 0;
        unread = 0;
    }

    uint32_t code(uint32_t, int) {  // RawReadBit
        if (unread == 0) {
            unread = byte == 0xFF ? 7 : 8;
            byte = p < end ? *p++ : 0xFF;
        }
        return byte >> --unread & 1;
    }

    // Whether the last byte isn't filled with 0, 1, 0, 1 ...
    bool RawCheckTermination() const { return (byte & ((1u << unread) - 1)) != 0x55u >> (8 - unread); }
};

}  // namespace kro::KRO_VARIANT::jpeg2000

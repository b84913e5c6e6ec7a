// JPEG XR's bit stream: 16-bit units with the high byte first. Callers keep a position and up to 32 bits between calls,
// left-aligned in a buffer.
#pragma once

#include "core/variant.h"

namespace kro::KRO_VARIANT::jpegxr {

template <class Unit>
struct Stream {
    Unit **position;
    uint32_t *buffer, *count;

    bool isNull() const { return anyNull(position, buffer, count) || !*position; }
};
using Source = Stream<const uint16_t>;
using Destination = Stream<uint8_t>;

// Has 16 to 32 bits ready after each refill.
class VLCBitReader {
  public:
    explicit VLCBitReader(Source s)
        : next(reinterpret_cast<const uint8_t *>(*s.position)), buffer(*s.buffer), count(*s.count) {
        VLCRefill();
    }
    void close(Source s) {
        VLCRefill();
        *s.position = reinterpret_cast<const uint16_t *>(next);
        *s.buffer = buffer;
        *s.count = count;
    }

    // Up to 16 bits between two refills.
    uint32_t VLCPeekBits(int n) const { return buffer >> 16 >> (16 - n); }
    void skip(int n) {
        buffer <<= n;
        count -= n;
    }
    uint32_t take(int n) {
        const uint32_t v = VLCPeekBits(n);
        skip(n);
        return v;
    }
    void VLCRefill() {
        if (count >= 16) return;
        buffer |= static_cast<uint32_t>(next[0] << 8 | next[1]) << (16 - count);
        count += 16;
        next += 2;
    }

    uint32_t VLCGetBits(int n) {
        const uint32_t v = take(n);
        VLCRefill();
        return v;
    }

  private:
    const uint8_t *next;
    uint32_t buffer, count;
};

// Holds up to 32 bits between operations, right-aligned; callers get back what is left after whole units, 1 to 16 bits.
class VLCBitWriter {
  public:
    explicit VLCBitWriter(Destination s)
        : next(*s.position), pending(*s.count ? *s.buffer >> (32 - *s.count) : 0), count(*s.count) {}
    void close(Destination s) {
        if (count > 16) {
            count -= 16;
            store(next, __builtin_bswap16(static_cast<uint16_t>(pending >> count)));
            next += 2;
        }
        *s.position = next;
        *s.buffer = count ? static_cast<uint32_t>(pending) << (32 - count) : 0;
        *s.count = count;
    }

    // Up to 32 bits.
    void VLCPutBits(uint32_t value, int n) {
        pending = pending << n | value;
        count += n;
        if (count <= 32) return;
        count -= 32;
        store(next, __builtin_bswap32(static_cast<uint32_t>(pending >> count)));
        next += 4;
    }

  private:
    uint8_t *next;
    uint64_t pending;
    uint32_t count;
};

}  // namespace kro::KRO_VARIANT::jpegxr

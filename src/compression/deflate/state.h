// What the records of the deflate encoder and decoder have in common.
#pragma once

#include <cstring>

#include "compression/deflate/alphabets.h"
#include "core/primitives.h"

// The pairs and the status that callers exchange through a record.
struct LZ77State {
    LZ77Pair *pairs;
    int32_t pairsPos, pairsLen;
    int32_t pairsRoom;  // the greatest length that was set for this array
    int32_t statusWord;
};

namespace kro::KRO_VARIANT::deflate {

constexpr int kEncoderPairs = 65280, kDecoderPairs = 8192;  // room in the records themselves

// Adds n bytes to a window that holds `used` ones, and returns how many it holds then. The last 32768 are among them;
// older ones only go where there is no room.
inline size_t addToWindow(uint8_t *window, size_t room, size_t used, const uint8_t *src, size_t n) {
    if (n > kWindowSize) {
        src += n - kWindowSize;
        n = kWindowSize;
    }
    if (used + n > room) {
        const size_t kept = kWindowSize - n;
        std::memmove(window, window + used - kept, kept);
        used = kept;
    }
    CopyBytes(src, window + used, n);
    return used + n;
}

}  // namespace kro::KRO_VARIANT::deflate

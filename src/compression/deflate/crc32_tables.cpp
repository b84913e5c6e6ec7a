// CRC-32 by eight tables: 8 bytes take one step, in which no load waits for another.
#include "compression/deflate/checksums.h"

namespace kro::deflate {

using namespace common;
using namespace common::deflate;

namespace {

struct CrcTables {
    uint32_t after[8][256];  // what a byte becomes when it and k zero bytes have passed
};

constexpr CrcTables makeCrcTables() {
    CrcTables t{};
    for (uint32_t i = 0; i < 256; i++) {
        uint32_t c = i;
        for (int bit = 0; bit < 8; bit++) c = c >> 1 ^ (c & 1 ? 0xEDB88320 : 0);
        t.after[0][i] = c;
    }
    for (int k = 1; k < 8; k++)
        for (int i = 0; i < 256; i++) t.after[k][i] = t.after[k - 1][i] >> 8 ^ t.after[0][t.after[k - 1][i] & 255];
    return t;
}

constexpr CrcTables tables = makeCrcTables();

}  // namespace

uint32_t Crc32SliceBy8(uint32_t crc, const uint8_t *p, size_t n) {
    const auto &t = tables.after;
    crc = ~crc;
    for (; n >= 8; p += 8, n -= 8) {
        const uint32_t a = crc ^ load<uint32_t>(p), b = load<uint32_t>(p + 4);
        crc = t[7][a & 255] ^ t[6][a >> 8 & 255] ^ t[5][a >> 16 & 255] ^ t[4][a >> 24] ^ t[3][b & 255] ^
              t[2][b >> 8 & 255] ^ t[1][b >> 16 & 255] ^ t[0][b >> 24];
    }
    for (; n; n--) crc = crc >> 8 ^ t[0][(crc ^ *p++) & 255];
    return ~crc;
}

}  // namespace kro::deflate

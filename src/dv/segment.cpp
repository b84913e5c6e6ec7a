// Video segments: five macroblocks of 80 bytes, whose blocks lend each other the bits that they don't need.
#include <cstring>

#include "dv/code_table.h"

namespace kro::KRO_VARIANT {

using namespace dv;

namespace {

constexpr int kMacroblocks = 5, kMacroblockBytes = 80, kSegmentBytes = kMacroblocks * kMacroblockBytes;

struct FormatDV {
    static constexpr int blocks = 6;
    static constexpr uint8_t bytes[] = {14, 14, 14, 14, 10, 10};
    static constexpr bool hasModes = true;
};
struct FormatDV100 {
    static constexpr int blocks = 8;
    static constexpr uint8_t bytes[] = {10, 10, 10, 10, 10, 10, 8, 8};
    static constexpr bool hasModes = false;
};

// A word of the stream: 57 bits, room for three codes, or 25 and one.
using Word = size_t;
constexpr int kWordBits = 8 * sizeof(Word), kCodesPerWord = kWordBits == 64 ? 3 : 1;

inline Word loadBits(const uint8_t *bytes, uint32_t at) { return bigEndian(load<Word>(bytes + (at >> 3))) << (at & 7); }

struct Tables {
    const uint32_t *codes;
    const uint8_t *scans;
};

enum BlockState : uint8_t { kOpen, kOverrun, kEnded };

struct DVBlockState {
    int16_t *coefficients;
    const uint8_t *scan;
    uint32_t last;            // the scan position of the last coefficient
    uint32_t at, end;         // what it leaves unread of its bits
    uint32_t cut, cutLength;  // the start of a code whose rest is elsewhere
    BlockState state;

    // Reads codes from bit `from` on, until the block or the bits end, and returns the first unread bit.
    uint32_t DecodeDVBlockCodes(const uint32_t *codes, const uint8_t *bytes, uint32_t from, uint32_t to) {
        uint32_t position = last;  // in registers while it matters
        for (;;) {
            Word w = loadBits(bytes, from);
            for (int i = 0; i < kCodesPerWord; i++) {
                const uint32_t top = w >> (kWordBits - 9);
                uint32_t e;
                if (__builtin_expect(top < 480, 1)) {
                    e = codes[top];
                } else if (top < 508) {
                    e = codes[512 + (w >> (kWordBits - 13) & 511)];
                } else {  // seven ones, eight bits of amplitude, the sign
                    const int value = static_cast<int>(w >> (kWordBits - 15) & 255) * 64;
                    e = codeEntry(16, 0, w >> (kWordBits - 16) & 1 ? -value : value);
                }
                const uint32_t length = e & 255;
                if (from + length > to) {
                    cutLength = (to - from) & 15;
                    cut = cutLength ? w >> (kWordBits - cutLength) : 0;
                    last = position;
                    return to;
                }
                from += length;
                w <<= length & (kWordBits - 1);
                const uint32_t next = position + (e >> 8 & 255) + 1;
                if (next > 63) {
                    state = top >> 5 == 6 ? kEnded : kOverrun;  // 0110, or a run too far
                    last = position;
                    return from;
                }
                position = next;
                store(coefficients + scan[position], static_cast<int16_t>(e >> 16));
            }
        }
    }
};

// Bits that blocks left over, for those that need more.
class SpareBits {
  public:
    void append(const uint8_t *src, uint32_t from, uint32_t to) {
        constexpr uint32_t kChunk = kWordBits - 8;
        while (from < to) {
            const uint32_t n = to - from < kChunk ? to - from : kChunk, kept = end & 7;
            uint8_t *const dst = bytes + (end >> 3);
            const Word w = loadBits(src, from) & (~Word{0} << (kWordBits - n));
            store<Word>(dst, bigEndian(w >> kept) | (*dst & (0xFF00u >> kept & 0xFF)));
            from += n;
            end += n;
        }
    }
    void append(const SpareBits &other) { append(other.bytes, other.at, other.end); }

    // Lets the unfinished ones of n blocks read on.
    void HuffmanDecodeSpareBitsDVKernel8u16s(DVBlockState *blocks, int n, const uint32_t *codes) {
        for (int i = 0; i < n && at < end; i++) {
            if (blocks[i].state != kOpen) continue;
            PushBackBitsDV(blocks[i].cut, blocks[i].cutLength);
            at = blocks[i].DecodeDVBlockCodes(codes, bytes, at, end);
        }
    }

  private:
    static constexpr uint32_t kRoom = 16;  // for the start of a code

    void PushBackBitsDV(uint32_t value, uint32_t n) {
        if (n > at) n = at;
        if (!n) return;
        at -= n;
        const uint32_t shift = 32 - n - (at & 7), mask = ((1u << n) - 1) << shift;
        uint8_t *const dst = bytes + (at >> 3);
        const uint32_t w = __builtin_bswap32(load<uint32_t>(dst));
        store<uint32_t>(dst, __builtin_bswap32((w & ~mask) | (value << shift & mask)));
    }

    uint8_t bytes[kRoom / 8 + kSegmentBytes + sizeof(Word)] = {};
    uint32_t at = kRoom, end = kRoom;
};

template <class Format>
void decodeSegment(const uint8_t *segment, const Tables &tables, int16_t *coefficients, uint32_t *info) {
    constexpr int n = Format::blocks;
    uint8_t bytes[kSegmentBytes + sizeof(Word)] = {};  // whole words can be read at its end
    std::memcpy(bytes, segment, kSegmentBytes);
    DVBlockState blocks[kMacroblocks * n];
    bool isOpen[kMacroblocks] = {}, anyOpen = false;
    for (int m = 0, i = 0; m < kMacroblocks; m++) {
        uint32_t offset = m * kMacroblockBytes + 4;
        const uint32_t quantiser = bytes[offset - 1] & 15;
        for (int b = 0; b < n; b++, i++) {
            // 9 bits of DC, the mode, two bits of class
            const uint8_t *const area = bytes + offset;
            DVBlockState &block = blocks[i];
            block = {coefficients + 64 * i, tables.scans + (Format::hasModes ? area[1] & 64 : 0), 0, 0, 0, 0, 0, kOpen};
            store<int16_t>(block.coefficients, (area[0] << 8 | area[1]) & 0xFF80);
            store<uint32_t>(info + i, (area[1] & 0x70) | quantiser << 16);
            block.end = 8 * (offset + Format::bytes[b]);
            block.at = block.DecodeDVBlockCodes(tables.codes, bytes, 8 * offset + 12, block.end);
            isOpen[m] |= block.state == kOpen;
            offset += Format::bytes[b];
        }
        anyOpen |= isOpen[m];
    }
    if (anyOpen) {  // first within the macroblock, then across the segment
        SpareBits all;
        for (int m = 0; m < kMacroblocks; m++) {
            DVBlockState *const own = blocks + n * m;
            SpareBits here;
            SpareBits &spare = isOpen[m] ? here : all;
            for (int i = 0; i < n; i++) spare.append(bytes, own[i].at, own[i].end);
            if (!isOpen[m]) continue;
            here.HuffmanDecodeSpareBitsDVKernel8u16s(own, n, tables.codes);
            all.append(here);
        }
        all.HuffmanDecodeSpareBitsDVKernel8u16s(blocks, kMacroblocks * n, tables.codes);
    }
    for (int i = 0; i < kMacroblocks * n; i++)
        store(info + i, load<uint32_t>(info + i) | blocks[i].last << 8 | (blocks[i].state == kEnded));
}

// q0 decodes with the caller's tables, the others with their own.
template <class Format>
KroStatus decode(const uint8_t *pSegment, const uint32_t *pScanTables, const DVHuffmanTable *pTable, int16_t *pCoefs,
                 uint32_t *pBlockInfo) {
    if (anyNull(pSegment, pCoefs, pBlockInfo)) return kroStatusNullPointer;
    if constexpr (kVariant == 0) {
        if (anyNull(pScanTables, pTable)) return kroStatusNullPointer;
        uint8_t scans[128];
        for (int i = 0; i < (Format::hasModes ? 128 : 64); i++) scans[i] = load<uint32_t>(pScanTables + i) & 63;
        decodeSegment<Format>(pSegment, {reinterpret_cast<const uint32_t *>(pTable), scans}, pCoefs, pBlockInfo);
    } else {
        decodeSegment<Format>(pSegment, {kDVCodeTable.entry, DVScanTables}, pCoefs, pBlockInfo);
    }
    return kroStatusOk;
}

}  // namespace

KroStatus KRO_CALL kroiHuffmanDecodeSegment_DV_8u16s(const uint8_t *pSegment, const uint32_t *pScanTables,
                                                     const DVHuffmanTable *pTable, int16_t *pCoefs,
                                                     uint32_t *pBlockInfo) {
    return decode<FormatDV>(pSegment, pScanTables, pTable, pCoefs, pBlockInfo);
}

KroStatus KRO_CALL kroiHuffmanDecodeSegment_DV100_8u16s(const uint8_t *pSegment, const uint32_t *pScanTables,
                                                        const DVHuffmanTable *pTable, int16_t *pCoefs,
                                                        uint32_t *pBlockInfo) {
    return decode<FormatDV100>(pSegment, pScanTables, pTable, pCoefs, pBlockInfo);
}

}  // namespace kro::KRO_VARIANT

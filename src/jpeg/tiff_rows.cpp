// Rows of TIFF images: PackBits, and 16-bit samples as two planes of bytes.
#include <cstring>

#include "core/variant.h"

namespace kro::KRO_VARIANT {

namespace {

// A packet starts with a signed byte n: n + 1 bytes as they are follow, or one byte that stands for 1 - n. -128 does
// nothing.
constexpr ptrdiff_t kLongestPacket = 128;

// Pairs of equal bytes within a literal would gain nothing as packets of their own. q0 splits them off all the same,
// and takes back a pair when another literal follows; the others leave them in at once.
constexpr bool kSplitsPairs = kVariant == 0;

ptrdiff_t countEqual(const uint8_t *src, ptrdiff_t length) {
    constexpr ptrdiff_t kWord = sizeof(size_t);
    if (length > kLongestPacket) length = kLongestPacket;
    ptrdiff_t n = 1;
    if (length < 2 || src[1] != src[0]) return n;
    const size_t word = ~size_t{0} / 0xFF * src[0];
    while (n <= length - kWord && load<size_t>(src + n) == word) n += kWord;
    while (n < length && src[n] == src[0]) n++;
    return n;
}

// The bytes from src on that go into a literal of up to `longest`.
ptrdiff_t countLiteral(const uint8_t *src, ptrdiff_t length, ptrdiff_t longest) {
    ptrdiff_t n = 1;
    while (n < length && n < longest) {
        const bool isLast = n == length - 1;
        if (isLast || src[n] != src[n + 1]) {
            n++;
        } else if (kSplitsPairs) {
            break;
        } else if (n == longest - 1) {
            return n + 1;
        } else {
            if (n == longest - 2 || n == length - 2 || src[n + 2] == src[n]) break;
            n += 2;
        }
    }
    return n;
}

}  // namespace

KroStatus KRO_CALL kroiPackBitsRow_TIFF_8u_C1(const uint8_t *pSrc, int32_t srcLength, uint8_t *pDst, int32_t *pDstPos,
                                              int32_t dstLength) {
    if (anyNull(pSrc, pDstPos, pDst)) return kroStatusNullPointer;
    if (srcLength < 1 || dstLength < 1) return kroStatusBadSize;
    uint8_t *dst = pDst + *pDstPos, *const end = pDst + dstLength;
    uint8_t *literal = nullptr;  // the last packet, or the one before a pair that it may take back
    bool behindPair = false;
    for (const uint8_t *src = pSrc, *const last = pSrc + srcLength; src < last;) {
        const ptrdiff_t equal = countEqual(src, last - src);
        if (equal > 1) {
            if (end - dst < 2) return kroStatusRunOverflow;
            dst[0] = 1 - equal;
            dst[1] = *src;
            dst += 2;
            src += equal;
            behindPair = kSplitsPairs && equal == 2 && literal && !behindPair && *literal < kLongestPacket - 3;
            if (!behindPair) literal = nullptr;
        } else {
            const ptrdiff_t merged = behindPair ? *literal + 3 : 0;
            const ptrdiff_t count = countLiteral(src, last - src, kLongestPacket - merged);
            if (end - dst < count + !merged) return kroStatusRunOverflow;
            if (merged)
                dst[-2] = dst[-1];
            else
                literal = dst++;
            std::memcpy(dst, src, count);
            *literal = merged + count - 1;
            dst += count;
            src += count;
            behindPair = false;
        }
        *pDstPos = dst - pDst;
    }
    return kroStatusOk;
}

KroStatus KRO_CALL kroiUnpackBitsRow_TIFF_8u_C1(const uint8_t *pSrc, int32_t *pSrcPos, int32_t srcLength, uint8_t *pDst,
                                                int32_t dstLength) {
    if (anyNull(pSrc, pSrcPos, pDst)) return kroStatusNullPointer;
    if (srcLength < 1 || dstLength < 1) return kroStatusBadSize;
    ptrdiff_t done = 0;
    while (done < dstLength) {
        if (*pSrcPos >= srcLength) return kroStatusRunOverflow;
        const int header = static_cast<int8_t>(pSrc[(*pSrcPos)++]);
        if (header == -128) continue;
        const int length = header < 0 ? 1 - header : header + 1, coded = header < 0 ? 1 : length;
        if (srcLength - *pSrcPos < coded || dstLength - done < length) return kroStatusRunOverflow;
        if (header < 0)
            std::memset(pDst + done, pSrc[*pSrcPos], length);
        else
            std::memcpy(pDst + done, pSrc + *pSrcPos, length);
        *pSrcPos += coded;
        done += length;
    }
    return kroStatusOk;
}

KroStatus KRO_CALL kroiSplitRow_TIFF_16u8u_C1(const uint16_t *pSrc, uint8_t *const *ppDst, int32_t rowLength) {
    if (anyNull(pSrc, ppDst)) return kroStatusNullPointer;
    if (rowLength < 1) return kroStatusBadStep;
    uint8_t *high = ppDst[0], *low = ppDst[1];
    if (anyNull(high, low)) return kroStatusNullPointer;
    const auto *src = anyAddress(pSrc);
#pragma GCC ivdep
    for (ptrdiff_t i = 0; i < rowLength; i++) {
        high[i] = src[i].v >> 8;
        low[i] = src[i].v;
    }
    return kroStatusOk;
}

KroStatus KRO_CALL kroiJoinRow_TIFF_8u16u_C1(const uint8_t *const *ppSrc, uint16_t *pDst, int32_t rowLength) {
    if (anyNull(ppSrc, pDst)) return kroStatusNullPointer;
    const uint8_t *high = ppSrc[0], *low = ppSrc[1];
    if (anyNull(high, low)) return kroStatusNullPointer;
    if (rowLength < 1) return kroStatusBadStep;
    auto *dst = anyAddress(pDst);
#pragma GCC ivdep
    for (ptrdiff_t i = 0; i < rowLength; i++) dst[i].v = high[i] << 8 | low[i];
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

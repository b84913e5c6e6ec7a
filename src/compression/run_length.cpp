// The library's own run-length code (a byte, the same byte again, the number of further ones) and that of bzip2's first
// stage (four equal bytes, the number of further ones).
#include <algorithm>
#include <cstring>

#include "core/primitives.h"

namespace kro::KRO_VARIANT {

namespace {

// Copies bytes up to the first one that equals its successor, at most `count`, and returns their number. Reads one byte
// more than it may copy, and may write all `count`.
ptrdiff_t copyUntilRepeat(const uint8_t *src, uint8_t *dst, ptrdiff_t count) {
    constexpr uint64_t kOnes = 0x0101010101010101, kHighBits = 0x8080808080808080;
    ptrdiff_t i = 0;
    for (; i <= count - 8; i += 8) {
        const uint64_t bytes = load<uint64_t>(src + i), difference = bytes ^ load<uint64_t>(src + i + 1);
        store(dst + i, bytes);
        // The lowest bit stands in the first byte that is 0.
        if (const uint64_t repeats = (difference - kOnes) & ~difference & kHighBits)
            return i + __builtin_ctzll(repeats) / 8;
    }
    for (; i < count && src[i] != src[i + 1]; i++) dst[i] = src[i];
    return i;
}

// How many bytes equal the first one, itself included; looks at `count`.
ptrdiff_t countEqual(const uint8_t *src, ptrdiff_t count) {
    ptrdiff_t n = 1;
    while (n < count && src[n] == src[0]) n++;
    return n;
}

// A source and a destination that are used up from the front.
struct Streams {
    const uint8_t *src;
    uint8_t *dst;
    ptrdiff_t srcLeft, room;

    void advance(ptrdiff_t read, ptrdiff_t written) {
        src += read;
        srcLeft -= read;
        dst += written;
        room -= written;
    }
    // Copies at most `count` bytes, up to one that equals its successor.
    void copyLiterals(ptrdiff_t count) {
        const ptrdiff_t n = copyUntilRepeat(src, dst, std::min(count, room));
        advance(n, n);
    }
    void copyRest() {
        const ptrdiff_t n = std::min(srcLeft, room);
        CopyBytes(src, dst, n);
        advance(n, n);
    }
};

void RleEncodeKernel8u(Streams &s) {
    while (s.srcLeft > 1 && s.room > 2) {
        s.copyLiterals(std::min(s.srcLeft - 1, s.room - 2));
        if (s.srcLeft == 1 || s.room == 2) break;
        const ptrdiff_t run = countEqual(s.src, std::min<ptrdiff_t>(s.srcLeft, 257));
        s.dst[0] = s.dst[1] = *s.src;
        s.dst[2] = static_cast<uint8_t>(run - 2);
        s.advance(run, 3);
    }
    s.copyRest();
}

void RleDecodeKernel8u(Streams &s) {
    while (s.srcLeft > 2 && s.room) {
        s.copyLiterals(s.srcLeft - 2);
        if (s.srcLeft == 2 || !s.room) break;
        const int run = s.src[2] + 2;
        if (run > s.room) return;
        FillBytes(*s.src, s.dst, run);
        s.advance(3, run);
    }
    if (s.srcLeft <= 2) s.copyRest();
}

// Runs a coder on the caller's arguments.
template <class F>
KroStatus convert(const uint8_t **ppSrc, int32_t *pSrcLen, uint8_t *pDst, int32_t *pDstLen, int32_t leastSrcLen,
                  F coder) {
    if (anyNull(ppSrc, pDst, pSrcLen, pDstLen) || !*ppSrc) return kroStatusNullPointer;
    if (*pSrcLen < leastSrcLen || *pDstLen < 1) return kroStatusBadSize;
    Streams s = {*ppSrc, pDst, *pSrcLen, *pDstLen};
    coder(s);
    *ppSrc = s.src;
    *pSrcLen = static_cast<int32_t>(s.srcLeft);
    *pDstLen = static_cast<int32_t>(s.dst - pDst);
    return s.srcLeft ? kroStatusDestinationFull : kroStatusOk;
}

}  // namespace

KroStatus KRO_CALL krosEncodeRLE_8u(const uint8_t **ppSrc, int32_t *pSrcLen, uint8_t *pDst, int32_t *pDstLen) {
    return convert(ppSrc, pSrcLen, pDst, pDstLen, 1, RleEncodeKernel8u);
}

KroStatus KRO_CALL krosDecodeRLE_8u(const uint8_t **ppSrc, int32_t *pSrcLen, uint8_t *pDst, int32_t *pDstLen) {
    return convert(ppSrc, pSrcLen, pDst, pDstLen, 1, RleDecodeKernel8u);
}

KroStatus KRO_CALL krosDecodeRLE_BZ2_8u(const uint8_t **ppSrc, int32_t *pSrcLen, uint8_t *pDst, int32_t *pDstLen) {
    bool full = false;
    const KroStatus status = convert(ppSrc, pSrcLen, pDst, pDstLen, 0, [&](Streams &s) {
        while (s.srcLeft && s.room) {
            s.copyLiterals(s.srcLeft - 1);
            if (!s.room) break;
            ptrdiff_t used = countEqual(s.src, std::min<ptrdiff_t>(s.srcLeft, 4)), run = used;
            if (used == 4 && s.srcLeft > 4) run += s.src[used++];
            if (run > s.room) {
                if (used >= 4) break;
                run = used = s.room;  // fewer than four may be cut anywhere
            }
            std::memset(s.dst, *s.src, run);  // mostly a few bytes, for which a call less counts
            s.advance(used, run);
        }
        full = !s.room;
    });
    return full ? kroStatusDestinationFull : status;
}

}  // namespace kro::KRO_VARIANT

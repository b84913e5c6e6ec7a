// The search for matches. A table has the last position of each hash of three bytes; from there a chain of links leads
// to earlier ones. Positions count modulo 2^32, and the search measures the gap between two places, their distance less
// one: then a place 2^32 bytes back isn't taken for the current one but lies too far away.
//
// A link holds the last two positions before its own with the same hash, in 16 bits each. That is enough, since a place
// in the window is less than 32768 bytes back and its links reach at most 32768 bytes further. The second one is copied
// from the first one's link, which is overwritten once that place has left the window; but then the search ends there.
//
// Each level must go on finding the same pairs. That includes its hash, the tail that no match reaches, and the first
// byte, which a full flush leaves out.
#include <algorithm>
#include <cstring>

#include "compression/deflate/checksums.h"
#include "compression/deflate/encoder.h"

namespace kro::KRO_VARIANT {

using namespace deflate;

namespace {

inline int matchLength(const uint8_t *a, const uint8_t *b, int max) {
    constexpr int word = sizeof(size_t);
    int n = 0;
    for (; n + word <= max; n += word)
        if (const size_t difference = load<size_t>(a + n) ^ load<size_t>(b + n))
            return n + __builtin_ctzl(difference) / 8;
    while (n < max && a[n] == b[n]) n++;
    return n;
}

struct Match {
    int length;
    uint32_t distance;
};

// Finds literals and matches in the source of one call. Level 0 looks at the last place with the same hash, level 1 at
// up to 16. Level 2 looks at up to 512, and leaves a match for a longer one that begins a byte later.
template <int level>
class LZ77Search {
  public:
    LZ77Search(Encoder &s, const uint8_t *src, size_t length, bool fullFlush)
        : s(s), src(src), window(s.window + (s.inputPosition - s.windowStart)), length(length), fullFlush(fullFlush) {}

    // Returns how many bytes became pairs. Inlined, the levels would share registers.
    [[gnu::noinline]] size_t run(LZ77Pair *&pairs, LZ77Pair *end) {
        LZ77Pair *o = pairs;
        size_t i = 0;
        const auto putLiteral = [&] { store(o++, LZ77Pair{src[i++], 0}); };
        const auto putMatch = [&](Match m) {
            store(o++, LZ77Pair{static_cast<uint16_t>(m.length), static_cast<uint16_t>(m.distance)});
            for (const size_t next = i + m.length; ++i < next;) enter(i);
        };
        Match match{0, 0};  // at i, for level 2 if it was found there ahead of time
        while (i + kTail < length && o < end) {
            const uint32_t gap = enter(i);
            if (level < 2 || !match.length) match = find(i, gap, 2);
            if (level < 2) {
                match.length > 2 ? putMatch(match) : putLiteral();
                continue;
            }
            const bool good = match.length > 3 || (match.length == 3 && match.distance <= 4096);
            const Match next = find(i + 1, position(i) - s.hashHeads[hashAt(i + 1)], good ? match.length : 2);
            if (good && next.length <= match.length) {
                putMatch(match);
                match.length = 0;
            } else {
                putLiteral();
                match = next;
            }
        }
        while (i < length && o < end) putLiteral();
        pairs = o;
        return i;
    }

    // Enters a position into the tables and returns the gap to the last one with the same hash.
    uint32_t enter(size_t i) {
        const uint32_t here = position(i);
        uint32_t &head = s.hashHeads[hashAt(i)];
        const uint32_t gap = here - 1 - head;
        head = here;
        if (level > 0) {
            const uint32_t last = here - 1 - (gap < kWindowSize ? gap : kWindowSize - 1);
            s.chainLinks[here % kWindowSize] = last << 16 | s.chainLinks[last % kWindowSize] >> 16;
        }
        return gap;
    }

  private:
    static constexpr size_t kTail = level == 2 ? 3 : 2;  // bytes at the end that no match reaches
    static constexpr int kCandidates = level == 0 ? 1 : level == 1 ? 16 : 512;

    uint32_t position(size_t i) const { return static_cast<uint32_t>(s.inputPosition + i); }

    uint32_t hashAt(size_t i) const {
        const uint8_t *const p = src + i;
        if (level == 0) return (p[0] << 10 ^ p[1] << 5 ^ p[2]) % 32768;
        return (load<uint16_t>(p) | p[2] << 16) * 0x9E3779B1u >> 17;
    }

    // The nearest of the longest matches among the candidates that are longer than `least`.
    Match find(size_t i, uint32_t gap, int least) const {
        Match best{least, 0};
        const size_t left = length - i - kTail;
        const int max = left < kMaxMatch ? static_cast<int>(left) : kMaxMatch;
        const uint32_t here = position(i);
        uint32_t tooFar = kWindowSize - 1;  // the first gap that is too wide
        if (__builtin_expect(fullFlush, false)) {
            // It never refers to the first byte.
            const uint32_t before = here - static_cast<uint32_t>(s.windowStart);
            tooFar = std::min(tooFar, before - (before > 0));
        }
        if (gap >= tooFar || max < kMinMatch || max <= least) return best;

        // A longer match agrees in the four bytes that end where it gets longer; the first one in three bytes.
        const uint8_t *const p = src + i;
        int offset = least == 2 ? 0 : least - 3;
        uint32_t mask = least == 2 ? 0xFFFFFF : 0xFFFFFFFF, wanted = load<uint32_t>(p + offset) & mask;
        const auto tryCandidate = [&] {
            const uint8_t *const candidate = (gap >= i ? window : src) + i - 1 - gap;
            if ((load<uint32_t>(candidate + offset) & mask) != wanted) return;
            const int n = matchLength(p, candidate, max);
            if (n <= best.length) return;
            best = {n, gap + 1};
            if (n == max) return;
            offset = n - 3;
            mask = 0xFFFFFFFF;
            wanted = load<uint32_t>(p + offset);
        };
        // Loading a link takes longer than looking at a candidate. So each leads to the next two, and nothing but its
        // place stands between it and the next link.
        uint32_t place = here - 1 - gap;
        for (int k = 0; k < kCandidates; k += 2) {
            const uint32_t link = level == 0 ? 0 : s.chainLinks[place % kWindowSize];
            tryCandidate();
            if (level == 0 || best.length == max) break;
            gap = static_cast<uint16_t>(here - 1 - (link >> 16));
            if (gap >= tooFar) break;
            tryCandidate();
            place = link;
            gap = static_cast<uint16_t>(here - 1 - place);
            if (best.length == max || gap >= tooFar) break;
        }
        return best;
    }

    Encoder &s;
    const uint8_t *const src, *const window;  // the window's end, where the source continues it
    const size_t length;
    const bool fullFlush;
};

constexpr size_t kWindowRoom = sizeof(Encoder::window) - kMaxMatch;  // the start of a call's source follows

// Keeps the last bytes of what was searched.
void remember(Encoder &s, const uint8_t *src, size_t n) {
    const size_t used = addToWindow(s.window, kWindowRoom, s.inputPosition - s.windowStart, src, n);
    s.inputPosition += n;
    s.windowStart = s.inputPosition - used;
}

}  // namespace

KroStatus KRO_CALL krosEncodeLZ77SetDictionary_8u(const uint8_t *pDict, int32_t dictLen, LZ77State *pLZ77State) {
    if (anyNull(pDict, pLZ77State)) return kroStatusNullPointer;
    if (dictLen < 0) return kroStatusBadSize;
    if (dictLen < kMinMatch) return kroStatusOk;
    Encoder &s = *static_cast<Encoder *>(pLZ77State);
    if (s.statusWord != kroLZ77Ready) return kroStatusError;
    const size_t n = dictLen < static_cast<int32_t>(kWindowSize) ? dictLen : kWindowSize;
    const uint8_t *const dict = pDict + dictLen - n;
    clearHistory(s);
    const auto enterAll = [&](auto search) {
        for (size_t i = 0; i + 2 < n; i++) search.enter(i);
    };
    if (s.level == 0)
        enterAll(LZ77Search<0>(s, dict, n, false));
    else
        enterAll(LZ77Search<1>(s, dict, n, false));
    remember(s, dict, n);
    return kroStatusOk;
}

KroStatus KRO_CALL krosEncodeLZ77_8u(const uint8_t **ppSrc, int32_t *pSrcLen, LZ77Pair **ppPairs, int32_t *pPairCount,
                                     int32_t flush, LZ77State *pLZ77State) {
    if (anyNull(ppSrc, ppPairs, pSrcLen, pPairCount) || anyNull(*ppPairs, pLZ77State)) return kroStatusNullPointer;
    if (*pPairCount < 0 || *pSrcLen < 0) return kroStatusBadSize;
    if (!*ppSrc && *pSrcLen > 0) return kroStatusNullPointer;
    Encoder &s = *static_cast<Encoder *>(pLZ77State);
    s.pendingInput = *pSrcLen;
    if (*pPairCount == 0) return kroStatusDestinationFull;
    const bool fullFlush = flush == kroFlushFull;
    if (*pSrcLen == 0) {
        if (fullFlush) clearHistory(s);
        return kroStatusOk;
    }
    s.huffMode = kNoMode;  // it was for other pairs

    const uint8_t *const src = *ppSrc;
    const size_t length = *pSrcLen;
    // Matches may run from the window into the source.
    std::memcpy(s.window + (s.inputPosition - s.windowStart), src, length < kMaxMatch ? length : kMaxMatch);
    // Callers may name more room than there are addresses.
    LZ77Pair *pairs = *ppPairs;
    LZ77Pair *const end = pairs + std::min<size_t>(*pPairCount, ~reinterpret_cast<uintptr_t>(pairs) / sizeof *pairs);
    const size_t n = s.level == 0   ? LZ77Search<0>(s, src, length, fullFlush).run(pairs, end)
                     : s.level == 1 ? LZ77Search<1>(s, src, length, fullFlush).run(pairs, end)
                                    : LZ77Search<2>(s, src, length, fullFlush).run(pairs, end);
    if (fullFlush) {
        s.inputPosition += n;
        clearHistory(s);
    } else {
        remember(s, src, n);
    }

    const int32_t consumed = static_cast<int32_t>(n);
    if (s.checksumKind == kroChecksumAdler32) Adler32Update(src, consumed, &s.checksum);
    if (s.checksumKind == kroChecksumCrc32) Crc32Update(src, consumed, &s.checksum);
    s.inputBytes += consumed;
    s.pendingInput -= consumed;
    *ppSrc += n;
    *pSrcLen = s.pendingInput;
    *pPairCount -= static_cast<int32_t>(pairs - *ppPairs);
    *ppPairs = pairs;
    return s.pendingInput ? kroStatusDestinationFull : kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

// The Burrows-Wheeler transform of small blocks. All tables live in the caller's work area, in 16-bit values.
#include <algorithm>

#include "core/primitives.h"

namespace kro::KRO_VARIANT {

namespace {

constexpr int kMaxBlock = 32768;

// Sorts the suffixes of a text in linear time, by induced sorting (Nong, Zhang and Chan, 2009).
//
// A suffix is rising if it's smaller than the one that starts a byte later, otherwise falling. In `order`, the suffixes
// that start with one symbol lie together, falling ones first. A valley is a rising suffix with a falling one before
// it: once the valleys are in order, two passes put all others in their places.
template <class Symbol>
class SuffixSorter {
  public:
    // `ends` has room for each symbol below `alphabet`, and for length / 2. `keptEnds`, which may be null, has room for
    // each symbol and saves counting them again. The symbol before the text is read, but doesn't matter.
    SuffixSorter(const Symbol *text, int length, int alphabet, int16_t *order, uint16_t *ends, uint16_t *keptEnds)
        : text(text), length(length), alphabet(alphabet), order(order), ends(ends), keptEnds(keptEnds) {
        if (keptEnds) countEnds(keptEnds);
    }

    void sort() {
        ZeroBytes(order, length * sizeof *order);
        findEnds();
        int valleys = 0;
        forEachValley([&](int p) {
            order[--ends[text[p]]] = static_cast<int16_t>(p);
            valleys++;
        });
        if (valleys > 1) sortValleys(valleys);
        induce<false>();
    }

  private:
    // Puts the valleys, which lie with their symbols in any order, in the right one.
    void sortValleys(int valleys) {
        // Any order is enough to sort the stretches from one valley to the next.
        induce<true>();
        gatherValleys();

        // The stretches' ranks make a shorter text, whose suffixes sort like the valleys.
        const int ranks = rankStretches(valleys);
        int16_t *const ranked = order + length - valleys;
        if (ranks < valleys)
            SuffixSorter<int16_t>(ranked, valleys, ranks, order, ends, nullptr).sort();
        else
            for (int i = 0; i < valleys; i++) order[ranked[i]] = static_cast<int16_t>(i);

        int16_t *position = order + length;
        forEachValley([&](int p) { *--position = static_cast<int16_t>(p); });
        for (int i = 0; i < valleys; i++) order[i] = position[order[i]];
        ZeroBytes(order + valleys, (length - valleys) * sizeof *order);
        findEnds();
        for (int i = valleys - 1; i >= 0; i--) {
            const int16_t p = order[i];
            order[i] = 0;
            order[--ends[text[p]]] = p;
        }
    }

    // From the last to the first. Collects some before it calls f, since no processor can predict where they are.
    template <class F>
    void forEachValley(F f) const {
        constexpr int kStep = 128;
        int16_t found[kStep];
        int rising = 0;  // or -1
        for (int p = length - 2; p >= 0;) {
            int count = 0;
            for (const int end = std::max(p - kStep, -1); p > end; p--) {
                const int risesHere = (text[p] - text[p + 1] + rising) >> 31;
                found[count] = static_cast<int16_t>(p + 1);
                count += risesHere - rising > 0;
                rising = risesHere;
            }
            for (int i = 0; i < count; i++) f(found[i]);
        }
    }

    // Where the suffixes of each symbol end.
    void findEnds() {
        if (keptEnds)
            CopyBytes(keptEnds, ends, alphabet * sizeof *ends);
        else
            countEnds(ends);
    }

    void countEnds(uint16_t *found) const {
        ZeroBytes(found, alphabet * sizeof *found);
        for (int p = 0; p < length; p++) found[text[p]]++;
        for (int c = 1; c < alphabet; c++) found[c] += found[c - 1];
    }

    // Places the falling suffixes, from the smallest, then the rising ones, from the greatest: each from the one that
    // starts a symbol later. A suffix that has none of the same kind before it is entered as ~p, which the pass skips;
    // the first pass turns what it skipped for the second. With valleysOnly, the valleys are left as ~p and all others
    // as -1 or more.
    template <bool valleysOnly>
    void induce() {
        const auto before = [&](int p) { return text[p - 1]; };
        const auto placeFalling = [&](int p) {
            const int symbol = text[p];
            order[ends[symbol]++] = static_cast<int16_t>(p ^ -(before(p) < symbol));
        };
        const auto placeRising = [&](int p) {
            const int symbol = text[p];
            order[--ends[symbol]] = static_cast<int16_t>(p ^ -(before(p) > symbol));
        };
        findEnds();
        for (int c = alphabet - 1; c > 0; c--) ends[c] = ends[c - 1];
        ends[0] = 0;
        placeFalling(length - 1);
        for (int i = 0; i < length; i++) {
            const int p = order[i];
            order[i] = static_cast<int16_t>(valleysOnly && p > 0 ? 0 : ~p);
            if (p > 0) placeFalling(p - 1);
        }
        findEnds();
        for (int i = length - 1; i >= 0; i--) {
            const int p = order[i];
            if (!valleysOnly) order[i] = static_cast<int16_t>(p < 0 ? ~p : p);
            if (p > 0) placeRising(p - 1);
        }
    }

    // Moves the valleys to the front.
    void gatherValleys() {
        int count = 0;
        for (int i = 0; i < length; i++) {
            const int p = ~order[i];
            order[count] = static_cast<int16_t>(p);
            count += p > 0;
        }
    }

    // Most take no more than 8 bytes. What is read behind them still lies in the work area.
    static bool equalStretches(const Symbol *a, const Symbol *b, int n) {
        constexpr int kStep = 8 / sizeof(Symbol);
        for (; n > kStep; n -= kStep, a += kStep, b += kStep)
            if (load<uint64_t>(a) != load<uint64_t>(b)) return false;
        return (load<uint64_t>(a) ^ load<uint64_t>(b)) << (kStep - n) * 8 * sizeof(Symbol) == 0;
    }

    // Gives equal stretches equal ranks and puts them at the end of `order`, as they follow each other in the text.
    // Returns the number of ranks.
    int rankStretches(int valleys) {
        // First the lengths, next valley included. Valleys are never neighbours, so half their positions will do.
        int16_t *const lengths = order + valleys, *const lengthsEnd = lengths + (length + 1) / 2;
        FillWords16(0xFFFF, lengths, lengthsEnd - lengths);
        int next = -1;
        forEachValley([&](int p) {
            lengths[p / 2] = static_cast<int16_t>(next < 0 ? 0 : next - p + 1);  // 0: ends with the text, equals none
            next = p;
        });
        int ranks = 0;
        for (int i = 0, last = 0, lastLength = -1; i < valleys; i++) {
            const int p = order[i], n = lengths[p / 2];
            ranks += n != lastLength || !equalStretches(text + p, text + last, n);
            lengths[p / 2] = static_cast<int16_t>(ranks - 1);
            last = p;
            lastLength = n;
        }
        int16_t *ranked = order + length;
        for (const int16_t *rank = lengthsEnd; rank-- > lengths;) {
            ranked[-1] = *rank;
            ranked -= *rank >= 0;
        }
        return ranks;
    }

    const Symbol *const text;
    const int length, alphabet;
    int16_t *const order;
    uint16_t *const ends, *const keptEnds;
};

// Where the smallest of all rotations starts in a block that stands there twice, and a word's length on. The best one so
// far is compared with the next: the greater one drops out, and with it those that start in what both have in common.
int findLeastRotation(const uint8_t *twice, int length) {
    const auto wordAt = [=](int p) { return bigEndian(load<size_t>(twice + p)); };
    int best = 0;
    for (int next = 1; next < length; next++) {
        if (wordAt(next) > wordAt(best)) continue;
        int equal = 0;
        while (equal < length && wordAt(best + equal) == wordAt(next + equal)) equal += sizeof(size_t);
        if (equal >= length) break;
        if (wordAt(best + equal) < wordAt(next + equal)) {
            next += equal;
        } else {
            best = std::max(next, best + equal + 1);
            next = best;
        }
    }
    return best;
}

uint16_t *alignTables(uint8_t *pWork) {
    return reinterpret_cast<uint16_t *>(pWork + reinterpret_cast<uintptr_t>(pWork) % 2);
}

}  // namespace

KroStatus KRO_CALL krosBWTGetSize_SmallBlock_8u(int32_t blockLen, int32_t *pSize) {
    if (!pSize) return kroStatusNullPointer;
    if (blockLen < 1 || blockLen > kMaxBlock) return kroStatusBadSize;
    *pSize = 4 * blockLen + 2080;
    return kroStatusOk;
}

KroStatus KRO_CALL krosBWTFwd_SmallBlock_8u(const uint8_t *pSrc, uint8_t *pDst, int32_t len, int32_t *pIndex,
                                            uint8_t *pWork) {
    if (anyNull(pSrc, pDst, pIndex, pWork)) return kroStatusNullPointer;
    if (len < 1 || len > kMaxBlock) return kroStatusBadSize;
    uint16_t *const ends = alignTables(pWork);
    int16_t *const order = reinterpret_cast<int16_t *>(ends + std::max(256, len / 2));
    uint8_t *const text = reinterpret_cast<uint8_t *>(order + len) + 1;
    // From its least rotation on, the block's suffixes sort like its rotations.
    uint8_t *const twice = reinterpret_cast<uint8_t *>(order);
    CopyBytes(pSrc, twice, len);
    CopyBytes(pSrc, twice + len, len);
    for (size_t i = 0; i < sizeof(size_t); i++) twice[2 * len + i] = twice[len + i];
    const int start = findLeastRotation(twice, len), unrotated = start ? len - start : 0;
    CopyBytes(twice + start, text, len);
    text[-1] = text[len - 1];
    uint16_t keptEnds[256];
    SuffixSorter<uint8_t>(text, len, 256, order, ends, keptEnds).sort();
    for (int row = 0; row < len; row++) {
        const int p = order[row];
        pDst[row] = text[p - 1];
        if (p == unrotated) *pIndex = row;
    }
    return kroStatusOk;
}

KroStatus KRO_CALL krosBWTInv_SmallBlock_8u(const uint8_t *pSrc, uint8_t *pDst, int32_t len, int32_t index,
                                            uint8_t *pWork) {
    if (anyNull(pSrc, pDst, pWork)) return kroStatusNullPointer;
    if (len < 1 || len > kMaxBlock || index < 0 || index >= len) return kroStatusBadSize;
    uint16_t *const rows = alignTables(pWork), *const next = rows + 256, *const afterNext = next + len;
    ZeroBytes(rows, 256 * sizeof *rows);
    for (int i = 0; i < len; i++) rows[pSrc[i]]++;
    for (int c = 0, sum = 0; c < 256; c++) {
        const int count = rows[c];
        rows[c] = static_cast<uint16_t>(sum);
        sum += count;
    }
    for (int i = 0; i < len; i++) next[rows[pSrc[i]]++] = static_cast<uint16_t>(i);
    // Every step waits for the one before it, so steps of two take half the time.
    for (int i = 0; i < len; i++) afterNext[i] = next[next[i]];
    int row = index, i = 0;
    for (; i < len - 1; i += 2) {
        pDst[i] = pSrc[next[row]];
        row = afterNext[row];
        pDst[i + 1] = pSrc[row];
    }
    if (i < len) pDst[i] = pSrc[next[row]];
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

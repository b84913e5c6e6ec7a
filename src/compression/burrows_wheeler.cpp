// The Burrows-Wheeler transform of small blocks. All tables live in the caller's work area, in 16-bit values.
#include <algorithm>
#include <cstring>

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
    // `ends` has room for each symbol below `alphabet`, and for length / 2.
    SuffixSorter(const Symbol *text, int length, int alphabet, int16_t *order, uint16_t *ends)
        : text(text), length(length), alphabet(alphabet), order(order), ends(ends) {}

    void sort() {
        // Valleys in any order are enough to sort the stretches from one to the next.
        ZeroBytes(order, length * sizeof *order);
        findEnds();
        forEachValley([&](int p) { order[--ends[text[p]]] = static_cast<int16_t>(p); });
        induce();
        const int valleys = gatherValleys();

        // The stretches' ranks make a shorter text, whose suffixes sort like the valleys.
        const int ranks = rankStretches(valleys);
        int16_t *const ranked = order + length - valleys;
        if (ranks < valleys)
            SuffixSorter<int16_t>(ranked, valleys, ranks, order, ends).sort();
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
        induce();
    }

  private:
    // From the last to the first. Collects some before it calls f, since no processor can predict where they are.
    template <class F>
    void forEachValley(F f) const {
        constexpr int kStep = 128;
        int16_t found[kStep];
        bool rising = false;
        for (int p = length - 2; p >= 0;) {
            int count = 0;
            for (const int end = std::max(p - kStep, -1); p > end; p--) {
                const bool risesHere = text[p] < text[p + 1] + rising;
                found[count] = static_cast<int16_t>(p + 1);
                count += rising & !risesHere;
                rising = risesHere;
            }
            for (int i = 0; i < count; i++) f(found[i]);
        }
    }

    // Where the suffixes of each symbol end.
    void findEnds() {
        ZeroBytes(ends, alphabet * sizeof *ends);
        for (int p = 0; p < length; p++) ends[text[p]]++;
        for (int c = 1; c < alphabet; c++) ends[c] += ends[c - 1];
    }

    // Places the falling suffixes, from the smallest, then the rising ones, from the greatest: each from the one that
    // starts a symbol later. An order of 0 has nothing before it, so it also marks an empty place. Afterwards `ends` is
    // where the rising suffixes start.
    void induce() {
        findEnds();
        for (int c = alphabet - 1; c > 0; c--) ends[c] = ends[c - 1];
        ends[0] = 0;
        order[ends[text[length - 1]]++] = static_cast<int16_t>(length - 1);
        for (int i = 0; i < length; i++) {
            const int p = order[i];
            if ((p > 0) & (text[p - 1] >= text[p])) order[ends[text[p - 1]]++] = static_cast<int16_t>(p - 1);
        }
        findEnds();
        for (int i = length - 1; i >= 0; i--) {
            const int p = order[i];
            if ((p > 0) & (text[p - 1] < text[p] + (i >= ends[text[p]])))
                order[--ends[text[p - 1]]] = static_cast<int16_t>(p - 1);
        }
    }

    // Moves the valleys to the front and returns their number.
    int gatherValleys() {
        int count = 0;
        for (int i = 0; i < length; i++) {
            const int p = order[i];
            order[count] = static_cast<int16_t>(p);
            count += (p > 0) & (text[p - 1] > text[p]) & (i >= ends[text[p]]);
        }
        return count;
    }

    // Gives equal stretches equal ranks and puts them at the end of `order`, as they follow each other in the text.
    // Returns the number of ranks.
    int rankStretches(int valleys) {
        // First the lengths, next valley included. Valleys are never neighbours, so half their positions will do.
        int16_t *const lengths = order + valleys;
        FillWords16(0xFFFF, lengths, length - valleys);
        int next = -1;
        forEachValley([&](int p) {
            lengths[p / 2] = static_cast<int16_t>(next < 0 ? 0 : next - p + 1);  // 0: ends with the text, equals none
            next = p;
        });
        int ranks = 0;
        for (int i = 0, last = 0, lastLength = -1; i < valleys; i++) {
            const int p = order[i], n = lengths[p / 2];
            if (n != lastLength || std::memcmp(text + p, text + last, n * sizeof *text) != 0) ranks++;
            lengths[p / 2] = static_cast<int16_t>(ranks - 1);
            last = p;
            lastLength = n;
        }
        int16_t *ranked = order + length;
        for (int i = length - 1; i >= valleys; i--)
            if (order[i] >= 0) *--ranked = order[i];
        return ranks;
    }

    const Symbol *const text;
    const int length, alphabet;
    int16_t *const order;
    uint16_t *const ends;
};

// Where the smallest of all rotations starts: two candidates are compared, and the greater one moves past the bytes
// that decided it.
int findLeastRotation(const uint8_t *block, int length) {
    const auto at = [=](int p) { return block[p < length ? p : p - length]; };
    int a = 0, b = 1, equal = 0;
    while (a < length && b < length && equal < length) {
        const int difference = at(a + equal) - at(b + equal);
        if (difference == 0) {
            equal++;
            continue;
        }
        (difference > 0 ? a : b) += equal + 1;
        if (a == b) b++;
        equal = 0;
    }
    return std::min(a, b);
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
    uint8_t *const text = reinterpret_cast<uint8_t *>(order + len);
    // From its least rotation on, the block's suffixes sort like its rotations.
    const int start = findLeastRotation(pSrc, len), unrotated = start ? len - start : 0;
    CopyBytes(pSrc + start, text, len - start);
    CopyBytes(pSrc, text + len - start, start);
    SuffixSorter<uint8_t>(text, len, 256, order, ends).sort();
    for (int row = 0; row < len; row++) {
        const int p = order[row];
        pDst[row] = text[p ? p - 1 : len - 1];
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

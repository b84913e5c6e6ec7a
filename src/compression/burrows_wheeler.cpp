// The Burrows-Wheeler transform of small blocks. The large tables live in the caller's work area, in 16-bit values.
#include <algorithm>

#include "core/primitives.h"

namespace kro::KRO_VARIANT {

namespace {

constexpr int kMaxBlock = 32768;

using Marks = unsigned long;
constexpr int kMarkBits = 8 * sizeof(Marks);

// Sorts the suffixes of a text in linear time, by induced sorting (Nong, Zhang and Chan, 2009).
//
// A suffix is rising if it's smaller than the one that starts a byte later, otherwise falling. In `order`, the suffixes
// that start with one symbol lie together, falling ones first. A valley is a rising suffix with a falling one before
// it: once the valleys are in order, two passes put all others in their places.
//
// A stretch of text reaches from one valley to the next. The stretches' ranks make a shorter text, whose suffixes sort
// like the valleys.
template <class Symbol>
class SuffixSorter {
  public:
    // `ends` has room for each symbol below `alphabet`, and for length / 2. `keptEnds`, which may be null, has room for
    // each symbol and saves counting them again. `marks` has a bit for each symbol, in whole words, and as much again
    // for the shorter texts. The symbol before the text is read, but doesn't matter.
    SuffixSorter(const Symbol *text, int length, int alphabet, int16_t *order, uint16_t *ends, uint16_t *keptEnds,
                 Marks *marks)
        : text(text), length(length), alphabet(alphabet), order(order), ends(ends), keptEnds(keptEnds), marks(marks) {
        if (keptEnds) countEnds(keptEnds);
    }

    void sort() {
        markValleys();
        if (!rankFewStretches()) rankManyStretches();
        sortValleys();
        const bool steady = isSteady();
        placeValleys();
        if (steady)
            induce<false, true>();
        else
            induce<false, false>();
    }

  private:
    static constexpr int kWordSymbols = 8 / sizeof(Symbol);

    // Starts with the end of the text, in the first word's lowest bit.
    void markValleys() {
        Marks *words = marks;
        int rising = 0;  // or -1
        for (int last = length - 1; last >= 0; last -= kMarkBits) {
            Marks word = 0, bit = 1;
            for (int p = last, end = std::max(last - kMarkBits, 0); p > end; p--, bit += bit) {
                const int risesBefore = (text[p - 1] - text[p] + rising) >> 31;
                word |= bit & rising & ~risesBefore;
                rising = risesBefore;
            }
            *words++ = word;
        }
    }

    // Calls f with each valley, from the last to the first, and the length of its stretch, next valley included: 1 for
    // the last, which ends with the text and equals no other. Stops when f returns false.
    template <class F>
    bool forEachValley(F f) const {
        const Marks *words = marks;
        int next = 0;
        for (int last = length - 1; last >= 0; last -= kMarkBits) {
            for (Marks word = *words++; word; word &= word - 1) {
                const int p = last - __builtin_ctzl(word);
                if (!f(p, next ? next - p + 1 : 1)) return false;
                next = p;
            }
        }
        return true;
    }

    // Gives equal stretches equal ranks, if there are few different ones: regular texts are sorted faster that way.
    // Leaves the ranks at the end of `order`, as the stretches follow each other in the text.
    bool rankFewStretches() {
        constexpr int kFew = 256, kSlotBits = 10, kSlots = 1 << kSlotBits;
        struct {
            int16_t start;  // 0 in a free slot: no valley starts the text
            int16_t length, rank;
        } slots[kSlots];
        ZeroBytes(slots, sizeof slots);
        int16_t *ranked = order + length, *const used = order;
        ranks = 0;
        const bool areFew = forEachValley([&](int p, int n) {
            int i = hash(text + p, n) >> (64 - kSlotBits);
            while (slots[i].start && !(slots[i].length == n && equalStretches(text + slots[i].start, text + p, n)))
                i = (i + 1) % kSlots;
            *--ranked = static_cast<int16_t>(i);
            if (slots[i].start) return true;
            slots[i] = {static_cast<int16_t>(p), static_cast<int16_t>(n), 0};
            used[ranks++] = static_cast<int16_t>(i);
            return ranks <= kFew;
        });
        if (!areFew) return false;
        valleys = static_cast<int>(order + length - ranked);
        // Different stretches sort like the suffixes that start with them.
        std::sort(used, used + ranks, [&](int a, int b) {
            const Symbol *const end = text + length;
            return std::lexicographical_compare(text + slots[a].start, end, text + slots[b].start, end);
        });
        for (int i = 0; i < ranks; i++) slots[used[i]].rank = static_cast<int16_t>(i);
        for (int i = 0; i < valleys; i++) ranked[i] = slots[ranked[i]].rank;
        return true;
    }

    static uint64_t hash(const Symbol *a, int n) {
        constexpr uint64_t kMultiplier = 0x9E3779B97F4A7C15;  // 2^64 divided by the golden ratio
        uint64_t h = n;
        for (; n > kWordSymbols; n -= kWordSymbols, a += kWordSymbols) h = (h ^ load<uint64_t>(a)) * kMultiplier;
        return (h ^ lastWord(a, n)) * kMultiplier;
    }

    // Most take no more than 8 bytes.
    static bool equalStretches(const Symbol *a, const Symbol *b, int n) {
        for (; n > kWordSymbols; n -= kWordSymbols, a += kWordSymbols, b += kWordSymbols)
            if (load<uint64_t>(a) != load<uint64_t>(b)) return false;
        return lastWord(a, n) == lastWord(b, n);
    }

    // What is read behind the n symbols still lies in the work area.
    static uint64_t lastWord(const Symbol *a, int n) {
        return load<uint64_t>(a) << (kWordSymbols - n) * 8 * sizeof(Symbol);
    }

    // The same for any number of different stretches: sorts them all.
    void rankManyStretches() {
        // To sort the stretches, it's enough if the valleys are in order by their first symbols.
        ZeroBytes(order, length * sizeof *order);
        findEnds();
        valleys = 0;
        forEachValley([&](int p, int) {
            order[--ends[text[p]]] = static_cast<int16_t>(p);
            valleys++;
            return true;
        });
        induce<true, false>();
        rankSortedStretches();
    }

    void rankSortedStretches() {
        // Valleys are never neighbours, so half their positions will do.
        int16_t *const lengths = order, *const lengthsEnd = lengths + (length + 1) / 2;
        FillWords16(0xFFFF, lengths, lengthsEnd - lengths);
        forEachValley([&](int p, int n) {
            lengths[p / 2] = static_cast<int16_t>(n);
            return true;
        });
        const int16_t *const sorted = order + length - valleys;
        ranks = 0;
        for (int i = 0, last = 0, lastLength = 0; i < valleys; i++) {
            const int p = sorted[i], n = lengths[p / 2];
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
    }

    // Puts them at the front of `order`.
    void sortValleys() {
        int16_t *const ranked = order + length - valleys;
        if (ranks < valleys)
            SuffixSorter<int16_t>(ranked, valleys, ranks, order, ends, nullptr, marks + length / kMarkBits + 1).sort();
        else
            for (int i = 0; i < valleys; i++) order[ranked[i]] = static_cast<int16_t>(i);

        int16_t *position = order + length;
        forEachValley([&](int p, int) {
            *--position = static_cast<int16_t>(p);
            return true;
        });
        for (int i = 0; i < valleys; i++) order[i] = position[order[i]];
    }

    // Whether sorted valleys mostly follow the same symbols as their neighbours: others may come once in 64 symbols of
    // the text. An eighth of the valleys tells.
    bool isSteady() const {
        const auto symbolsBefore = [&](int i) { return load<uint64_t>(text + std::max(order[i] - kWordSymbols, 0)); };
        int changes = 0;
        for (int i = 8; i < valleys; i += 8) changes += symbolsBefore(i) != symbolsBefore(i - 1);
        return changes <= length / 64 / 8;
    }

    // Moves them to where the rising suffixes with their first symbols end.
    void placeValleys() {
        ZeroBytes(order + valleys, (length - valleys) * sizeof *order);
        findEnds();
        for (int i = valleys - 1; i >= 0; i--) {
            const int16_t p = order[i];
            order[i] = 0;
            order[--ends[text[p]]] = p;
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
    // the first pass turns what it skipped for the second. With valleysOnly, the second moves the valleys to the end.
    //
    // In a steady order, most suffixes go where the one before went: branches are predicted then, and save waiting for
    // what was just stored. In others it's faster without them.
    template <bool valleysOnly, bool steady>
    void induce() {
        int current = 0;
        uint16_t currentEnd = 0;
        const auto endOf = [&](int symbol) -> uint16_t & {
            if (!steady) return ends[symbol];
            if (symbol != current) {
                ends[current] = currentEnd;
                currentEnd = ends[current = symbol];
            }
            return currentEnd;
        };
        const auto entry = [](int p, bool isLast) {
            return static_cast<int16_t>(!steady ? p ^ -isLast : isLast ? ~p : p);
        };
        const auto placeFalling = [&](int p) {
            const int symbol = text[p];
            order[endOf(symbol)++] = entry(p, text[p - 1] < symbol);
        };
        const auto placeRising = [&](int p) {
            const int symbol = text[p];
            order[--endOf(symbol)] = entry(p, text[p - 1] > symbol);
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
        currentEnd = ends[current];
        int16_t *valley = order + length - 1;
        for (int i = length - 1; i >= 0; i--) {
            const int p = order[i];
            if (valleysOnly) {
                *valley = static_cast<int16_t>(~p);
                valley -= p < -1;
            } else {
                order[i] = static_cast<int16_t>(p < 0 ? ~p : p);
            }
            if (p > 0) placeRising(p - 1);
        }
    }

    const Symbol *const text;
    const int length, alphabet;
    int16_t *const order;
    uint16_t *const ends, *const keptEnds;
    Marks *const marks;
    int valleys, ranks;
};

// Where the smallest of all rotations starts in a block that stands there twice, and a word's length on. The best one
// so far is compared with the next: the greater one drops out, and with it those that start in what both have in
// common.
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
    Marks marks[2 * kMaxBlock / kMarkBits + 16];  // each shorter text has half the length and begins a new word
    SuffixSorter<uint8_t>(text, len, 256, order, ends, keptEnds, marks).sort();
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

// What a dynamic block is made of, and how much the pairs take in each type of block.
#include "compression/deflate/encode_codes.h"

#include <algorithm>

#include "compression/deflate/alphabets.h"
#include "compression/deflate/bit_writer.h"
#include "compression/huffman_lengths.h"

namespace kro::deflate {

using namespace common;
using namespace common::deflate;
using namespace compression;

namespace {

// Indexed by match length; the symbols count from 0, so users add kFirstLength to get one of the
// literal and length alphabet. Entries below kMinMatch stay 0.
struct LengthSymbols {
    uint8_t symbols[kMaxMatch + 1];
};

constexpr LengthSymbols makeLengthSymbols() {
    LengthSymbols t{};
    // One step of the symbol per length is enough, since the bases rise strictly. Length 257 still
    // gets symbol 27, while 258 has a base of its own and gets 28.
    for (int n = kMinMatch, symbol = 0; n <= kMaxMatch; n++) {
        if (symbol + 1 < kLengthSymbols && n == kLengthBases[symbol + 1]) symbol++;
        t.symbols[n] = static_cast<uint8_t>(symbol);
    }
    return t;
}

constexpr LengthSymbols lengthSymbols = makeLengthSymbols();

// The first half has an entry for each distance up to 256, the second one for every 128 distances.
// That is fine enough because the bases above 256 are multiples of 128 plus 1: entry 258 stands
// for 257 to 384, which all have symbol 16.
constexpr DistanceSymbols makeDistanceSymbols() {
    DistanceSymbols t{};
    for (int i = 0; i < 512; i++) {
        const int distance = i < 256 ? i + 1 : (i - 256) * 128 + 1;
        int symbol = kDistanceSymbols - 1;
        while (kDistanceBases[symbol] > distance) symbol--;
        t.symbols[i] = static_cast<uint8_t>(symbol);
    }
    return t;
}

// Makes the canonical codes of these lengths, 0 for symbols without one. `next` has the first code of each length.
constexpr void assignCodes(const uint32_t *lengths, int count, int *next, HuffCode *codes) {
    for (int i = 0; i < count; i++) {
        const int length = lengths[i];
        // Taking a code moves `next` on, so the array serves for one assignment. The code is
        // reversed because deflate sends Huffman codes from their highest bit but packs bits from
        // the lowest: 110 becomes 011.
        unsigned code = length ? next[length]++ : 0, reversed = 0;
        for (int bit = 0; bit < length; bit++, code >>= 1) reversed = 2 * reversed + code % 2;
        codes[i].length = length;
        codes[i].code = reversed;
    }
}

// Joins each match length's code with its extra bits, so that a writer puts both at once. With the
// fixed codes, length 12 has symbol 8, whose reversed code is 72 in 7 bits, and extra 1: together
// 72 | 1 << 7 = 200 in 8 bits.
constexpr BlockCodes makeBlockCodes(const uint32_t *litLenLengths, int *nextLitLen, const uint32_t *distanceLengths,
                                    int *nextDistance) {
    BlockCodes codes{};
    assignCodes(distanceLengths, kDistanceSymbols, nextDistance, codes.distances);
    HuffCode litLens[kLitLenSymbols] = {};
    assignCodes(litLenLengths, kLitLenSymbols, nextLitLen, litLens);
    for (int i = 0; i <= kEndOfBlock; i++) codes.literals[i] = litLens[i];
    for (int n = kMinMatch; n <= kMaxMatch; n++) {
        const int symbol = lengthSymbols.symbols[n];
        const HuffCode c = litLens[kFirstLength + symbol];
        // The length must stay 0 here; the extra bits alone would make it look like a code.
        if (!c.length) continue;
        const unsigned extra = n - kLengthBases[symbol];
        codes.lengths[n - kMinMatch].length = c.length + kLengthExtraBits[symbol];
        codes.lengths[n - kMinMatch].code = c.code | extra << c.length;
    }
    return codes;
}

constexpr BlockCodes makeFixedCodes() {
    uint32_t litLens[kLitLenSymbols] = {}, distances[kDistanceSymbols] = {};
    for (int i = 0; i < kLitLenSymbols; i++) litLens[i] = fixedLitLenBits(i);
    for (uint32_t &length : distances) length = kFixedDistanceBits;
    // First codes by length: 24 codes of 7 bits from 0 lead to 24 * 2 = 0x30 for 8 bits, and 152
    // of those to (0x30 + 152) * 2 = 0x190 for 9.
    int nextLitLen[] = {0, 0, 0, 0, 0, 0, 0, 0, 0x30, 0x190}, nextDistance[] = {0, 0, 0, 0, 0, 0};
    return makeBlockCodes(litLens, nextLitLen, distances, nextDistance);
}

// Gives the used symbols, at least two of them, codes of up to maxBits: stores their lengths, which are 0 before, and
// in `next` the first code of each length. Returns the number of symbols up to the last used one.
int BuildHuffmanCodeLengths(SymbolFreq *f, int count, int maxBits, uint32_t *lengths, int *next) {
    // The used symbols move to the front.
    int last = 0;
    for (int high = count - 1; last < high;) {
        if (f[high].freq == 0)
            high--;
        else if (f[last].freq > 0)
            last++;
        else
            std::swap(f[last], f[high--]);
    }
    // With no used symbol or a single one, an unused one joins it, so that both get a code of one
    // bit. This happens to the distances of a block without matches.
    if (last == 0) {
        f[0].freq = 1;
        last = 1;
    }
    const int used = last + 1;
    sortByFrequency(f, used);
    // The order by frequency is needed again below, whatever buildCodeLengths leaves in its input.
    SymbolFreq sorted[kLitLenSymbols];
    std::copy(f, f + used, sorted);
    const int longest = buildCodeLengths(f, used, lengths);
    // Counts codes by length. Before the limit is applied, a code can be nearly as long as there
    // are symbols, hence the size.
    int codesOf[kLitLenSymbols + 1] = {}, end = 0;
    for (int i = 0; i < used; i++) {
        codesOf[lengths[sorted[i].symbol]]++;
        end = std::max(end, sorted[i].symbol + 1);
    }
    // Two codes that are too long: one takes the place above them, the other shares that of a shorter code.
    if (longest > maxBits) {
        int shortest = maxBits;
        for (int n = longest; n > maxBits; n--)
            for (; codesOf[n]; codesOf[n] -= 2) {
                // The number of codes and the sum of their shares stay the same: with a limit of
                // 7, two codes of 8 bits and one of 6 become three of 7. A shorter code is there
                // to be found as long as no more than 2^maxBits symbols are used.
                int i = maxBits - 1;
                while (!codesOf[i]) i--;
                codesOf[i]--;
                codesOf[i + 1] += 2;
                codesOf[n - 1]++;
                shortest = std::min(shortest, i);
            }
        // Hands out the new lengths, the longest to the rarest symbols. Below `shortest` no count
        // has changed, so the more frequent symbols keep theirs.
        const SymbolFreq *rarest = sorted;
        for (int n = maxBits; n >= shortest; n--)
            for (int i = 0; i < codesOf[n]; i++) lengths[rarest++->symbol] = n;
    }
    next[1] = 0;
    // One code of 1 bit makes the first of 2 bits (0 + 1) * 2 = 10 in binary.
    for (int n = 1; n < maxBits; n++) next[n + 1] = (next[n] + codesOf[n]) * 2;
    return end;
}

// Describes code lengths by the symbols of the code-length code: 16 repeats the last one 3 to 6 times, 17 and 18 give 3
// to 10 and 11 to 138 zeros.
class LengthRuns {
  public:
    LengthRuns() {
        for (int i = 0; i < kCodeLengthSymbols; i++) freqs[i] = {i, 0};
    }

    void add(const uint32_t *lengths, int count) {
        // Starting from 0 in every call keeps 16 from coming first, and runs from reaching from
        // the literals into the distances.
        uint32_t last = 0;
        for (int i = 0, n; i < count; i += n) {
            const uint32_t length = lengths[i];
            // A new length other than 0 goes out alone before it can be repeated: seven 8s become
            // an 8 and a 16 with extra 3.
            const int most = length == 0 ? 138 : length == last ? 6 : 1;
            for (n = 1; n < most && i + n < count && lengths[i + n] == length;) n++;
            if (n < 3)
                for (int k = 0; k < n; k++) add(length, 0);
            else if (length)
                add(16, n - 3);
            else if (n <= 10)
                add(17, n - 3);
            else
                add(18, n - 11);
            last = length;
        }
    }

    // Writes the code-length code, and in it all lengths.
    void write(BitWriter &out) {
        uint32_t lengths[kCodeLengthSymbols] = {};
        int next[kMaxCodeBits + 1];
        // At most 7 bits, since each of these lengths is sent in 3.
        BuildHuffmanCodeLengths(freqs, kCodeLengthSymbols, 7, lengths, next);
        // This can't fall below 4: the order starts with 16, 17, 18 and 0, and the end of block
        // has a code, so some length above 0 is sent as itself.
        int sent = kCodeLengthSymbols;
        while (lengths[kCodeLengthOrder[sent - 1]] == 0) sent--;
        out.put(sent - 4, 4);
        for (int i = 0; i < sent; i++) {
            out.put(lengths[kCodeLengthOrder[i]], 3);
            out.flush();
        }
        HuffCode codes[kCodeLengthSymbols];
        assignCodes(lengths, kCodeLengthSymbols, next, codes);
        for (int i = 0; i < count; i++) {
            const int symbol = runs[i].symbol;
            out.put(codes[symbol].code, codes[symbol].length);
            out.put(runs[i].extra, codeLengthExtraBits(symbol));
            out.flush();
        }
    }

  private:
    void add(int symbol, int extra) {
        freqs[symbol].freq++;
        runs[count++] = {static_cast<uint8_t>(symbol), static_cast<uint8_t>(extra)};
    }

    SymbolFreq freqs[kCodeLengthSymbols];
    // Each run covers at least one length, so there is room for both alphabets.
    struct {
        uint8_t symbol, extra;
    } runs[kLitLenSymbols + kDistanceSymbols];
    int count = 0;
};

}  // namespace

constexpr BlockCodes fixedCodes = makeFixedCodes();

constexpr DistanceSymbols distanceSymbols = makeDistanceSymbols();

// Lengths are checked less 3 and literals as they are, both against 255. A match length of 2 wraps
// around to 65535 and fails as well.
bool arePairsValid(const LZ77Pair *pairs, size_t count) {
    unsigned wrong = 0;
    for (size_t i = 0; i < count; i++) {
        const LZ77Pair v = load<LZ77Pair>(pairs + i);
        // No branch, since no processor can predict which pairs are matches
        const uint16_t least = kMinMatch * std::min<uint16_t>(v.distance, 1), value = v.lengthOrLiteral - least;
        wrong |= (value > 255) | (v.distance > kWindowSize);
    }
    return !wrong;
}

bool haveCodes(const LZ77Pair *pairs, size_t count, const BlockCodes &codes) {
    for (size_t i = 0; i < count; i++)
        if (!hasCode(load<LZ77Pair>(pairs + i), codes)) return false;
    return true;
}

// The pairs must have passed arePairsValid, since their values index the tables and counts.
void BuildDynamicBlockCodes(const LZ77Pair *pairs, size_t count, DynamicBlock &block) {
    uint32_t litLenCounts[kLitLenSymbols] = {}, distanceCounts[kDistanceSymbols] = {};
    block.storedBits = 0;
    for (size_t i = 0; i < count; i++) {
        const LZ77Pair v = load<LZ77Pair>(pairs + i);
        if (v.distance) {
            block.storedBits += 8 * v.lengthOrLiteral;
            litLenCounts[kFirstLength + lengthSymbols.symbols[v.lengthOrLiteral]]++;
            distanceCounts[distanceSymbol(v.distance)]++;
        } else {
            block.storedBits += 8;
            litLenCounts[v.lengthOrLiteral]++;
        }
    }

    SymbolFreq litLenFreqs[kLitLenSymbols], distanceFreqs[kDistanceSymbols];
    // The end of block needs a code though no pair counts it. Its own count stays 0, so the sums
    // of bits below leave it out.
    for (int i = 0; i < kLitLenSymbols; i++) litLenFreqs[i] = {i, i == kEndOfBlock ? 1 : litLenCounts[i]};
    for (int i = 0; i < kDistanceSymbols; i++) distanceFreqs[i] = {i, distanceCounts[i]};
    uint32_t litLens[kLitLenSymbols] = {}, distances[kDistanceSymbols] = {};  // the lengths of their codes
    int nextLitLen[kMaxCodeBits + 1], nextDistance[kMaxCodeBits + 1];
    const int litLenEnd = BuildHuffmanCodeLengths(litLenFreqs, kLitLenSymbols, kMaxCodeBits, litLens, nextLitLen);
    const int distanceEnd =
        BuildHuffmanCodeLengths(distanceFreqs, kDistanceSymbols, kMaxCodeBits, distances, nextDistance);

    block.fixedBits = block.dynamicBits = 0;
    for (int i = 0; i < kLitLenSymbols; i++) {
        const int extra = i < kFirstLength ? 0 : kLengthExtraBits[i - kFirstLength];
        block.fixedBits += uint64_t{litLenCounts[i]} * (fixedLitLenBits(i) + extra);
        block.dynamicBits += uint64_t{litLenCounts[i]} * (litLens[i] + extra);
    }
    for (int i = 0; i < kDistanceSymbols; i++) {
        block.fixedBits += uint64_t{distanceCounts[i]} * (kFixedDistanceBits + kDistanceExtraBits[i]);
        block.dynamicBits += uint64_t{distanceCounts[i]} * (distances[i] + kDistanceExtraBits[i]);
    }

    BitWriter header{0, 0, block.header};
    // These can't be negative: the end of block has a code, so litLenEnd is at least 257, and
    // distanceEnd is at least 2.
    header.put(litLenEnd - 257, 5);
    header.put(distanceEnd - 1, 5);
    LengthRuns runs;
    runs.add(litLens, litLenEnd);
    runs.add(distances, distanceEnd);
    runs.write(header);
    // Whole bytes and the bits still in the writer: ten bytes and 3 bits make 83. The block's own
    // 3 bits aren't among them; beginBlock puts those.
    block.headerBits = static_cast<int32_t>(header.p - block.header) * 8 + header.count;

    block.codes = makeBlockCodes(litLens, nextLitLen, distances, nextDistance);
}

}  // namespace kro::deflate

#include "compression/deflate/encode_codes.h"

#include <algorithm>

#include "compression/deflate/alphabets.h"
#include "compression/huffman_lengths.h"

namespace kro::deflate {

using namespace common;
using namespace common::deflate;
using namespace compression;

namespace {

struct LengthSymbols {
    uint8_t symbols[kMaxMatch + 1];
};

constexpr LengthSymbols makeLengthSymbols() {
    LengthSymbols t{};
    for (int n = kMinMatch, symbol = 0; n <= kMaxMatch; n++) {
        if (symbol + 1 < kLengthSymbols && n == kLengthBases[symbol + 1]) symbol++;
        t.symbols[n] = static_cast<uint8_t>(symbol);
    }
    return t;
}

constexpr LengthSymbols lengthSymbols = makeLengthSymbols();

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

constexpr WrittenCode writtenCode(unsigned bits, int number) { return bits * 32 + number; }
constexpr int bitsOf(WrittenCode c) { return c % 32; }

// Turns lengths into codes. `next` has the first code of each length.
constexpr void assignCodes(WrittenCode *codes, int count, int *next) {
    for (int i = 0; i < count; i++)
        if (const int length = codes[i]) {
            unsigned code = next[length]++, reversed = 0;
            for (int bit = 0; bit < length; bit++, code >>= 1) reversed = 2 * reversed + code % 2;
            codes[i] = writtenCode(reversed, length);
        }
}

// Replaces the codes of the length symbols by those of the lengths.
constexpr void spreadLengths(WrittenCode *litLens) {
    WrittenCode symbols[kLengthSymbols] = {};
    for (int i = 0; i < kLengthSymbols; i++) symbols[i] = litLens[kFirstLength + i];
    for (int n = kMinMatch; n <= kMaxMatch; n++) {
        const int symbol = lengthSymbols.symbols[n], bits = bitsOf(symbols[symbol]);
        const unsigned extra = n - kLengthBases[symbol];
        litLens[kFirstLength + n - kMinMatch] =
            writtenCode(symbols[symbol] / 32 | extra << bits, bits + kLengthExtraBits[symbol]);
    }
}

constexpr BlockCodes makeFixedCodes() {
    BlockCodes codes{};
    for (int i = 0; i < kLitLenSymbols; i++) codes.litLens[i] = fixedLitLenBits(i);
    for (WrittenCode &c : codes.distances) c = kFixedDistanceBits;
    int litLenStart[] = {0, 0, 0, 0, 0, 0, 0, 0, 0x30, 0x190}, distanceStart[] = {0, 0, 0, 0, 0, 0};
    assignCodes(codes.litLens, kLitLenSymbols, litLenStart);
    assignCodes(codes.distances, kDistanceSymbols, distanceStart);
    spreadLengths(codes.litLens);
    return codes;
}

// Gives the used symbols codes of up to maxBits: their lengths in `codes`, and in `next` the first code of each length.
// At least two symbols get one. Returns the number of symbols up to the last of them.
int buildLengths(SymbolFreq *f, int count, int maxBits, WrittenCode *codes, int *next) {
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
    if (last == 0) {
        f[0].freq = 1;
        last = 1;
    }
    const int used = last + 1;
    sortByFrequency(f, used);
    SymbolFreq sorted[kLitLenSymbols];
    std::copy(f, f + used, sorted);
    const int longest = buildCodeLengths(f, used, codes);
    int codesOf[kLitLenSymbols + 1] = {}, end = 0;
    for (int i = 0; i < used; i++) {
        codesOf[codes[sorted[i].symbol]]++;
        end = std::max(end, sorted[i].symbol + 1);
    }
    // Two codes that are too long: one takes the place above them, the other shares that of a shorter code.
    if (longest > maxBits) {
        int shortest = maxBits;
        for (int n = longest; n > maxBits; n--)
            for (; codesOf[n]; codesOf[n] -= 2) {
                int i = maxBits - 1;
                while (!codesOf[i]) i--;
                codesOf[i]--;
                codesOf[i + 1] += 2;
                codesOf[n - 1]++;
                shortest = std::min(shortest, i);
            }
        const SymbolFreq *rarest = sorted;
        for (int n = maxBits; n >= shortest; n--)
            for (int i = 0; i < codesOf[n]; i++) codes[rarest++->symbol] = n;
    }
    next[1] = 0;
    for (int n = 1; n < maxBits; n++) next[n + 1] = (next[n] + codesOf[n]) * 2;
    return end;
}

// Writes the header of a dynamic block.
class HeaderWriter {
  public:
    explicit HeaderWriter(uint8_t *header) : start(header), p(header) {}

    void put(unsigned value, int n) {
        bits |= value << count;
        for (count += n; count >= 8; count -= 8, bits >>= 8) *p++ = static_cast<uint8_t>(bits);
    }

    // Returns the number of bits.
    int finish() {
        *p = static_cast<uint8_t>(bits);
        return static_cast<int>(p - start) * 8 + count;
    }

  private:
    uint8_t *const start, *p;
    unsigned bits = 0;
    int count = 0;
};

// Describes code lengths by the symbols of the code-length code: 16 repeats the last one 3 to 6 times, 17 and 18 give 3
// to 10 and 11 to 138 zeros.
class LengthRuns {
  public:
    LengthRuns() {
        for (int i = 0; i < kCodeLengthSymbols; i++) freqs[i] = {i, 0};
    }

    void add(const WrittenCode *lengths, int count) {
        WrittenCode last = 0;
        for (int i = 0, n; i < count; i += n) {
            const WrittenCode length = lengths[i];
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

    void write(HeaderWriter &header) {
        WrittenCode codes[kCodeLengthSymbols] = {};
        int next[kMaxCodeBits + 1];
        buildLengths(freqs, kCodeLengthSymbols, 7, codes, next);
        int sent = kCodeLengthSymbols;
        while (codes[kCodeLengthOrder[sent - 1]] == 0) sent--;
        header.put(sent - 4, 4);
        for (int i = 0; i < sent; i++) header.put(codes[kCodeLengthOrder[i]], 3);
        assignCodes(codes, kCodeLengthSymbols, next);
        for (int i = 0; i < count; i++) {
            header.put(codes[runs[i].symbol] / 32, bitsOf(codes[runs[i].symbol]));
            header.put(runs[i].extra, runs[i].symbol < 16    ? 0
                                      : runs[i].symbol == 16 ? 2
                                      : runs[i].symbol == 17 ? 3
                                                             : 7);
        }
    }

  private:
    void add(int symbol, int extra) {
        freqs[symbol].freq++;
        runs[count++] = {static_cast<uint8_t>(symbol), static_cast<uint8_t>(extra)};
    }

    SymbolFreq freqs[kCodeLengthSymbols];
    struct {
        uint8_t symbol, extra;
    } runs[kLitLenSymbols + kDistanceSymbols];
    int count = 0;
};

}  // namespace

constexpr BlockCodes fixedCodes = makeFixedCodes();

constexpr DistanceSymbols distanceSymbols = makeDistanceSymbols();

bool arePairsValid(const LZ77Pair *pairs, size_t count) {
    for (size_t i = 0; i < count; i++) {
        const LZ77Pair v = load<LZ77Pair>(pairs + i);
        if (v.distance ? v.lengthOrLiteral < kMinMatch || v.lengthOrLiteral > kMaxMatch || v.distance > kWindowSize
                       : v.lengthOrLiteral > 255)
            return false;
    }
    return true;
}

void buildDynamicBlock(const LZ77Pair *pairs, size_t count, DynamicBlock &block) {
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

    SymbolFreq litLens[kLitLenSymbols], distances[kDistanceSymbols];
    for (int i = 0; i < kLitLenSymbols; i++) litLens[i] = {i, i == kEndOfBlock ? 1 : litLenCounts[i]};
    for (int i = 0; i < kDistanceSymbols; i++) distances[i] = {i, distanceCounts[i]};
    BlockCodes &codes = block.codes = {};
    int nextLitLen[kMaxCodeBits + 1], nextDistance[kMaxCodeBits + 1];
    const int litLenEnd = buildLengths(litLens, kLitLenSymbols, kMaxCodeBits, codes.litLens, nextLitLen);
    const int distanceEnd = buildLengths(distances, kDistanceSymbols, kMaxCodeBits, codes.distances, nextDistance);

    block.fixedBits = block.dynamicBits = 0;
    for (int i = 0; i < kLitLenSymbols; i++) {
        const int extra = i < kFirstLength ? 0 : kLengthExtraBits[i - kFirstLength];
        block.fixedBits += uint64_t{litLenCounts[i]} * (fixedLitLenBits(i) + extra);
        block.dynamicBits += uint64_t{litLenCounts[i]} * (codes.litLens[i] + extra);
    }
    for (int i = 0; i < kDistanceSymbols; i++) {
        block.fixedBits += uint64_t{distanceCounts[i]} * (kFixedDistanceBits + kDistanceExtraBits[i]);
        block.dynamicBits += uint64_t{distanceCounts[i]} * (codes.distances[i] + kDistanceExtraBits[i]);
    }

    HeaderWriter header(block.header);
    header.put(2, 2);
    header.put(litLenEnd - 257, 5);
    header.put(distanceEnd - 1, 5);
    LengthRuns runs;
    runs.add(codes.litLens, litLenEnd);
    runs.add(codes.distances, distanceEnd);
    runs.write(header);
    block.headerBits = header.finish();

    assignCodes(codes.litLens, litLenEnd, nextLitLen);
    assignCodes(codes.distances, distanceEnd, nextDistance);
    spreadLengths(codes.litLens);
}

}  // namespace kro::deflate

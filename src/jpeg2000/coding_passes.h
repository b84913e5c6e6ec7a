// The three coding passes over a bit-plane of a code-block, for encoder and decoder alike.
#pragma once

#include "core/primitives.h"
#include "jpeg2000/mq_coder.h"

namespace kro::KRO_VARIANT::jpeg2000 {

// What is known of a code-block's samples: 16 bits each, four rows of a column in one word, the top row lowest.
enum : uint64_t {
    // Significant neighbours
    kBelowRight = 0x1,
    kBelowLeft = 0x2,
    kAboveRight = 0x4,
    kAboveLeft = 0x8,
    kBelow = 0x10,
    kAbove = 0x20,
    kRight = 0x40,
    kLeft = 0x80,
    kAnyNeighbour = 0x2000,
    // Bits 9 to 12: the straight neighbours that are negative, in the order of bits 4 to 7.

    kRefined = 0x100,
    kCoded = 0x4000,  // in this plane
    kSignificant = 0x8000,
};

constexpr uint64_t kFourRows = 0x0001000100010001;

// The room for a grid, as callers know it: more than these words take. A block fits where it doesn't need more itself.
inline uint64_t gridBytes(ImageSize size) {
    const uint64_t row = (4 * static_cast<uint64_t>(size.width) + 8 + 31) & ~31ull;
    return row * ((static_cast<uint64_t>(size.height) + 1) / 2 + 2);
}

// The contexts by the bits above.
struct ContextTables {
    uint8_t ZcTable[3][256] = {};  // significance: low and vertically high sub-band, horizontally high, diagonal
    uint8_t ScTable[512] = {};     // signs: from kBelow on; kFlippedSign: the coded bit is inverted

    constexpr ContextTables() {
        const auto clip = [](int v, int limit) { return v < limit ? v : limit; };
        const auto straight = [=](int along, int across, int diagonal) {
            return along == 2    ? 8
                   : along == 1  ? (across     ? 7
                                    : diagonal ? 6
                                               : 5)
                   : across != 0 ? 2 + across
                                 : clip(diagonal, 2);
        };
        for (int i = 0; i < 256; i++) {
            const int diagonal = (i & 1) + (i >> 1 & 1) + (i >> 2 & 1) + (i >> 3 & 1);
            const int vertical = (i >> 4 & 1) + (i >> 5 & 1), horizontal = (i >> 6 & 1) + (i >> 7 & 1);
            const int sides = vertical + horizontal;
            const int labels[3] = {straight(horizontal, vertical, diagonal), straight(vertical, horizontal, diagonal),
                                   diagonal >= 3   ? 8
                                   : diagonal == 2 ? 6 + clip(sides, 1)
                                   : diagonal == 1 ? 3 + clip(sides, 2)
                                                   : clip(sides, 2)};
            for (int band = 0; band < 3; band++)
                ZcTable[band][i] = static_cast<uint8_t>(kSignificanceContext + labels[band]);
        }
        for (int i = 0; i < 512; i++) {
            // A pair of neighbours leans to plus or minus, or neither way.
            const auto lean = [=](int first) {
                int sum = 0;
                for (int k = first; k < first + 2; k++)
                    if (i >> k & 1) sum += i >> (k + 5) & 1 ? -1 : 1;
                return sum > 0 ? 1 : sum < 0 ? -1 : 0;
            };
            const int vertical = lean(0), horizontal = lean(2);
            const bool flipped = horizontal < 0 || (horizontal == 0 && vertical < 0);
            const int label = horizontal == 0 ? (vertical != 0) : 3 + horizontal * vertical;
            ScTable[i] = static_cast<uint8_t>((kSignContext + label) | (flipped ? kFlippedSign : 0));
        }
    }

    static constexpr int kFlippedSign = 0x80;
};
inline constexpr ContextTables kContextTables;

inline const uint8_t *significanceContexts(int32_t subband) {
    return kContextTables.ZcTable[subband == 2 ? 1 : subband == 3 ? 2 : 0];
}

// A code-block on its way through the passes.
struct CodeBlock {
    char *samples;  // 32 bits each, sign and magnitude
    ptrdiff_t step;
    int32_t width, height;
    uint64_t *grid;
    const uint8_t *significance;
    bool causal;  // a stripe doesn't look at the next one

    // A column on both sides and a row below take what samples at the edges tell their neighbours.
    ptrdiff_t pitch() const { return static_cast<ptrdiff_t>(width) + 2; }

    // The rows that the last stripe lacks look as if they were done with.
    uint64_t missingRows() const { return (kSignificant | kCoded) * kFourRows << 16 * (height % 4); }

    void prepareGrid(bool clear) {
        const ptrdiff_t stripes = height / 4;
        if (clear) ZeroBytes(grid, sizeof *grid * pitch() * (stripes + 1));
        if (height % 4)
            for (ptrdiff_t x = 0; x < pitch(); x++) grid[stripes * pitch() + x] |= missingRows();
    }
};

enum { kPropagation, kRefinement, kCleanUp };

// A pass in the order of coding. From a code-block's fifth plane on, the bypass mode writes propagation and refinement
// as plain bits, in segments of their own.
struct PassPosition {
    int32_t kind, plane;
    int32_t bypassPlane;  // plain bits below it; the lowest plane without bypass

    bool isRaw() const { return kind != kCleanUp && plane < bypassPlane; }
    // Whether the next pass starts a segment even where passes share them.
    bool endsSegment() const {
        return kind == kCleanUp ? plane <= bypassPlane : kind == kRefinement && plane < bypassPlane;
    }
    void advance() {
        if (kind == kCleanUp) plane--;
        kind = kind == kCleanUp ? kPropagation : kind + 1;
    }
};

// Samples reads or writes the sample at an address, Bits codes its bits.
template <class Samples, class Bits>
class CodingPasses {
  public:
    CodeBlock block;
    Samples samples;
    Bits bits;

    explicit CodingPasses(const CodeBlock &block) : block(block) {}

    // Returns false if the pass should have ended with a segmentation symbol and didn't.
    bool run(int32_t kind, bool segmentationSymbol) {
        if (kind == kPropagation) scan<&CodingPasses::SigPropPass>();
        if (kind == kRefinement) scan<&CodingPasses::MagRefPass>();
        if constexpr (!Bits::kRaw)
            if (kind == kCleanUp) {
                scan<&CodingPasses::CleanupPass>();
                return !segmentationSymbol || codeSymbol();
            }
        return true;
    }

  private:
    bool codeSymbol() {
        constexpr uint32_t kSymbol = 10;
        uint32_t symbol = 0;
        for (int i = 3; i >= 0; i--) symbol = symbol << 1 | bits.code(kSymbol >> i & 1, kUniformContext);
        return symbol == kSymbol;
    }

    // Samples with a significant neighbour.
    [[gnu::always_inline]] inline void SigPropPass(uint64_t *column, char *top) {
        const uint64_t significant = *column / (kSignificant / kAnyNeighbour);  // where kAnyNeighbour stands
        if (!(*column & ~significant & kAnyNeighbour * kFourRows)) return;
        propagate<0>(column, top);
        propagate<1>(column, top);
        propagate<2>(column, top);
        propagate<3>(column, top);
    }

    // Samples that were significant before this plane.
    [[gnu::always_inline]] inline void MagRefPass(uint64_t *column, char *top) {
        const uint64_t coded = *column * (kSignificant / kCoded);  // where kSignificant stands
        if (!(*column & ~coded & kSignificant * kFourRows)) return;
        refine<0>(column, top);
        refine<1>(column, top);
        refine<2>(column, top);
        refine<3>(column, top);
    }

    // All others, where four zeros without a neighbour are one bit.
    [[gnu::always_inline]] inline void CleanupPass(uint64_t *column, char *top) {
        int first = -1;
        if (*column == 0) {
            first = samples.firstOne(top, block.step);
            if (!bits.code(first < 4, kRunContext)) return;
            const uint32_t high = bits.code(first >> 1, kUniformContext);
            first = 2 * high + bits.code(first & 1, kUniformContext);
        }
        clean<0>(column, top, first);
        clean<1>(column, top, first);
        clean<2>(column, top, first);
        clean<3>(column, top, first);
        *column &= keep;
    }

    template <void (CodingPasses::*codeColumn)(uint64_t *column, char *top)>
    void scan() {
        CodingPasses p = *this;  // a copy that nothing else can reach stays in registers
        for (int32_t y = 0; y < block.height; y += 4) {
            uint64_t *const columns = block.grid + y / 4 * block.pitch() + 1;
            char *const row = rowAt(block.samples, block.step, y);
            p.above = y > 0 && !block.causal;
            p.keep = ~(kCoded * kFourRows) | (block.height - y < 4 ? block.missingRows() : 0);
            for (ptrdiff_t x = 0; x < block.width; x++) (p.*codeColumn)(columns + x, row + 4 * x);
        }
        *this = p;
    }

    template <int row>
    [[gnu::always_inline]] inline void propagate(uint64_t *column, char *top) {
        const uint32_t known = *column >> 16 * row & 0xFFFF;
        if ((known & (kSignificant | kAnyNeighbour)) != kAnyNeighbour) return;
        if (codeSignificance(known, top + row * block.step))
            MarkSignificant<row>(column, top);
        else
            *column |= kCoded << 16 * row;
    }

    template <int row>
    [[gnu::always_inline]] inline void refine(uint64_t *column, char *top) {
        const uint32_t known = *column >> 16 * row & 0xFFFF;
        if ((known & (kSignificant | kCoded)) != kSignificant) return;
        char *const sample = top + row * block.step;
        const int context = kRefinementContext + (known & kRefined ? 2 : known & kAnyNeighbour ? 1 : 0);
        samples.refine(sample, bits.code(samples.bit(sample), context));
        if (!Bits::kRaw) *column |= kRefined << 16 * row;
    }

    // first: the row where a run of zeros ended, -1 if there was none.
    template <int row>
    [[gnu::always_inline]] inline void clean(uint64_t *column, char *top, int first) {
        if (row < first) return;
        if (row > first) {
            const uint32_t known = *column >> 16 * row & 0xFFFF;
            if (known & (kSignificant | kCoded) || !codeSignificance(known, top + row * block.step)) return;
        }
        MarkSignificant<row>(column, top);
    }

    [[gnu::always_inline]] inline uint32_t codeSignificance(uint32_t known, const char *sample) {
        return bits.code(samples.bit(sample), block.significance[known & 0xFF]);
    }

    // Codes the sign and tells the neighbours.
    template <int row>
    [[gnu::always_inline]] inline void MarkSignificant(uint64_t *column, char *top) {
        char *const sample = top + row * block.step;
        const uint32_t entry = kContextTables.ScTable[*column >> (16 * row + 4) & 0x1FF];
        const uint32_t flipped = Bits::kRaw ? 0 : entry >> 7;
        const uint64_t negative =
            bits.code(samples.negative(sample) ^ flipped, entry & ~ContextTables::kFlippedSign) ^ flipped;
        samples.becomeSignificant(sample, negative);

        // Bits for the sample in another row, where that belongs to this stripe.
        const auto at = [](int other, uint64_t bits) { return other >= 0 && other < 4 ? bits << 16 * (other & 3) : 0; };
        const uint64_t up = kAnyNeighbour | kBelow | negative << 9, down = kAnyNeighbour | kAbove | negative << 10;
        column[0] |= at(row, kSignificant | kCoded) | at(row - 1, up) | at(row + 1, down);
        column[-1] |= at(row, kAnyNeighbour | kRight | negative << 11) | at(row - 1, kAnyNeighbour | kBelowRight) |
                      at(row + 1, kAnyNeighbour | kAboveRight);
        column[1] |= at(row, kAnyNeighbour | kLeft | negative << 12) | at(row - 1, kAnyNeighbour | kBelowLeft) |
                     at(row + 1, kAnyNeighbour | kAboveLeft);
        const ptrdiff_t pitch = block.pitch();
        if (row == 0 && above) {
            column[-pitch - 1] |= at(3, kAnyNeighbour | kBelowRight);
            column[-pitch] |= at(3, up);
            column[-pitch + 1] |= at(3, kAnyNeighbour | kBelowLeft);
        }
        if (row == 3) {
            column[pitch - 1] |= kAnyNeighbour | kAboveRight;
            column[pitch] |= down;
            column[pitch + 1] |= kAnyNeighbour | kAboveLeft;
        }
    }

    bool above;     // whether the stripe above sees this one
    uint64_t keep;  // what a clean-up leaves of a column
};

}  // namespace kro::KRO_VARIANT::jpeg2000

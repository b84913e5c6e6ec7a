// ResizeRowKernelTable: kernels for the inside of a picture, one for each method, sample type and layout. All but the
// nearest ones work in two passes. They filter every source row that they need along itself, once, into a ring of rows,
// and make each destination row from those around its position. How a method computes is said in rules.h.
#include "image/resize/rules.h"

namespace kro::KRO_VARIANT {

using namespace resize;

namespace {

// Where taps are read: all lie inside the image,
struct Inside {
    static constexpr bool repeats = false;
    Inside(const ResizeBlock &, int) {}
    int row(int y) const { return y; }
    ptrdiff_t column(ptrdiff_t offset) const { return offset; }
};

// or those beyond its edge repeat the last row or column there. The block says how many rows may be read above its
// first one, and columns to the left of column 0: none, one, or at least two.
class Edges {
  public:
    static constexpr bool repeats = true;
    Edges(const ResizeBlock &block, int stride)
        : lastRow(block.srcHeight - 1),
          firstRow(least(block.rowIndex[0] - readable(block.topBorder), lastRow)),
          firstColumn(-stride * readable(block.leftBorder)),
          lastColumn(ptrdiff_t{stride} * (block.srcWidth - 1)) {}
    int row(int y) const { return clamp(y, firstRow, lastRow); }
    ptrdiff_t column(ptrdiff_t offset) const { return clamp(offset, firstColumn, lastColumn); }

  private:
    static int readable(int border) { return border == 0 || border == 1 ? border : 2; }

    const int lastRow, firstRow;
    const ptrdiff_t firstColumn, lastColumn;  // offsets
};

template <class T, class Rule, class L, class Reach>
void ResizeTable(const ResizeBlock &block) {
    using Value = typename Rule::template Value<T>;
    using Weight = typename Rule::template Weight<T>;
    constexpr int K = Rule::taps, C = L::channels, stride = L::pixelStride, tapsBefore = K / 2 - 1;
    if (block.width < 1 || block.height < 1) return;
    const ptrdiff_t width = block.width, length = width * C;
    const Image<const T> src{static_cast<const T *>(block.src), block.srcStep};
    const Image<T> dst{static_cast<T *>(block.dst), block.dstStep};
    const int32_t *const colOffsets = block.colOffsets;
    const auto *const colWeights = static_cast<const Weight *>(block.colWeights);
    const Reach reach(block, stride);

    const auto filterRow = [&](const T *row, Value *out) {
        for (ptrdiff_t i = 0; i < width; i++)
            for (int c = 0; c < C; c++) {
                const auto sample = [&](int k) {
                    const ptrdiff_t tap = reach.column(colOffsets[i] + ptrdiff_t{stride} * (k - tapsBefore));
                    return static_cast<Value>(load<T>(row + tap + c));
                };
                const auto weight = [&](int k) { return colWeights[i * Rule::columnWeights + k]; };
                out[i * C + c] = Rule::template HorzRowKernel<T, C>(sample, weight);
            }
    };

    int first = block.rowIndex[0] - tapsBefore;
    RowRing<Value> ring(static_cast<Value *>(block.rowBuffers), length, K, first);
    const Value *latest = nullptr;  // the row filtered last, and where it came from
    int latestSource = 0;
    const auto addRow = [&](int y) {
        const int source = reach.row(y);
        Value *const out = ring.row(y);
        if (Reach::repeats && latest && source == latestSource)
            CopyWords32(latest, out, static_cast<int32_t>(length));
        else
            filterRow(src.row(source), out);
        latest = out;
        latestSource = source;
    };

    for (ptrdiff_t j = 0; j < block.height; j++) {
        // A position that falls back keeps the rows of the last one.
        if (first < block.rowIndex[j] - tapsBefore) first = block.rowIndex[j] - tapsBefore;
        const Value *rows[K];
        ring.moveTo(first, addRow);
        ring.list(first, rows);
        const auto *const rowWeights = static_cast<const Weight *>(block.rowWeights) + j * Rule::rowWeights;
        T *const out = dst.row(j);
#pragma GCC ivdep
        for (ptrdiff_t i = 0; i < length; i++) {
            const auto value = [&](ptrdiff_t k) { return rows[k][i]; };
            const auto weight = [&](ptrdiff_t k) { return rowWeights[k]; };
            store(out + (C == stride ? i : i / C * stride + i % C), Rule::template VertRowKernel<T, L>(value, weight));
        }
    }
}

template <class T, class Rule, class Reach = Inside>
constexpr ResizeTableKernel ResizeTableC1 = ResizeTable<T, Rule, C1, Reach>;

// Pixels of three or four channels, or of three of four.
template <class T, class Rule, class Reach = Inside>
void ResizeTableCn(const ResizeBlock &block) {
    (block.channels == 4      ? ResizeTable<T, Rule, C4, Reach>
     : block.pixelStride == 4 ? ResizeTable<T, Rule, AC4, Reach>
                              : ResizeTable<T, Rule, C3, Reach>)(block);
}

template <class T>
constexpr ResizeTableKernel ResizeTableLanczosEdgeC1 = ResizeTableC1<T, Lanczos, Edges>;
template <class T>
constexpr ResizeTableKernel ResizeTableLanczosEdgeCn = ResizeTableCn<T, Lanczos, Edges>;

// Copies samples bit by bit, so a whole number of their size stands for any type. Three channels may lie four apart.
template <class T, int C>
void ResizeTableNearest(const ResizeBlock &block) {
    const ptrdiff_t stride = C == 3 ? block.pixelStride : C;
    for (ptrdiff_t j = 0; j < block.height; j++) {
        const T *const from = rowAt(static_cast<const T *>(block.src), block.srcStep, block.rowIndex[j]);
        T *const to = rowAt(static_cast<T *>(block.dst), block.dstStep, j);
        for (ptrdiff_t i = 0; i < block.width; i++)
            for (int c = 0; c < C; c++) store(to + i * stride + c, load<T>(from + block.colOffsets[i] + c));
    }
}

}  // namespace

// Samples in the order 8u, 16u, 32f, 16s where a line has no other.
const ResizeTableKernel ResizeRowKernelTable[kResizeSlots] = {
    // 0: nearest of three channels, one and four; 12: the same for 64f, one channel first
    ResizeTableNearest<uint8_t, 3>, ResizeTableNearest<uint16_t, 3>, ResizeTableNearest<uint32_t, 3>,
    ResizeTableNearest<uint16_t, 3>, ResizeTableNearest<uint8_t, 1>, ResizeTableNearest<uint16_t, 1>,
    ResizeTableNearest<uint32_t, 1>, ResizeTableNearest<uint16_t, 1>, ResizeTableNearest<uint8_t, 4>,
    ResizeTableNearest<uint16_t, 4>, ResizeTableNearest<uint32_t, 4>, ResizeTableNearest<uint16_t, 4>,
    ResizeTableNearest<uint64_t, 1>, ResizeTableNearest<uint64_t, 3>, ResizeTableNearest<uint64_t, 4>,
    // 15: linear with weights of 14 bits
    ResizeTableCn<uint8_t, LinearQ14>, ResizeTableCn<uint16_t, LinearQ14>, ResizeTableCn<float, LinearBlend>,
    ResizeTableCn<int16_t, LinearQ14>, ResizeTableC1<uint8_t, LinearQ14>, ResizeTableC1<uint16_t, LinearQ14>,
    ResizeTableC1<float, LinearBlend>, ResizeTableC1<int16_t, LinearQ14>,
    // 23: linear with fractions, but for bytes; 31: 64f
    ResizeTableCn<uint8_t, LinearQ14>, ResizeTableCn<uint16_t, LinearFloat>, ResizeTableCn<float, LinearFloat>,
    ResizeTableCn<int16_t, LinearFloat>, ResizeTableC1<uint8_t, LinearQ14>, ResizeTableC1<uint16_t, LinearFloat>,
    ResizeTableC1<float, LinearFloat>, ResizeTableC1<int16_t, LinearFloat>, ResizeTableC1<double, LinearFloat>,
    ResizeTableCn<double, LinearFloat>,
    // 33: cubic with fractions, not for 16s
    ResizeTableCn<uint8_t, CubicNewton>, ResizeTableCn<uint16_t, CubicNewton>, ResizeTableCn<float, CubicNewton>,
    ResizeTableC1<uint8_t, CubicNewton>, ResizeTableC1<uint16_t, CubicNewton>, ResizeTableC1<float, CubicNewton>,
    // 39: cubic with weights; 47: 64f
    ResizeTableCn<uint8_t, Cubic>, ResizeTableCn<uint16_t, Cubic>, ResizeTableCn<float, Cubic>,
    ResizeTableCn<int16_t, Cubic>, ResizeTableC1<uint8_t, Cubic>, ResizeTableC1<uint16_t, Cubic>,
    ResizeTableC1<float, Cubic>, ResizeTableC1<int16_t, Cubic>, ResizeTableC1<double, Cubic>,
    ResizeTableCn<double, Cubic>,
    // 49: Lanczos over the edges, not for 16s
    ResizeTableLanczosEdgeCn<uint8_t>, ResizeTableLanczosEdgeCn<uint16_t>, ResizeTableLanczosEdgeCn<float>,
    ResizeTableLanczosEdgeC1<uint8_t>, ResizeTableLanczosEdgeC1<uint16_t>, ResizeTableLanczosEdgeC1<float>,
    // 55: Lanczos; 63: 64f
    ResizeTableCn<uint8_t, Lanczos>, ResizeTableCn<uint16_t, Lanczos>, ResizeTableCn<float, Lanczos>,
    ResizeTableCn<int16_t, Lanczos>, ResizeTableC1<uint8_t, Lanczos>, ResizeTableC1<uint16_t, Lanczos>,
    ResizeTableC1<float, Lanczos>, ResizeTableC1<int16_t, Lanczos>, ResizeTableC1<double, Lanczos>,
    ResizeTableCn<double, Lanczos>};

}  // namespace kro::KRO_VARIANT

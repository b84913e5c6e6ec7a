// Lossless JPEG: samples to differences from their prediction and back, and the coded differences.
#include "jpeg/entropy/bit_reader.h"
#include "jpeg/entropy/bit_writer.h"

namespace kro::KRO_VARIANT {

using namespace jpeg;

namespace {

using Row = const Any<int16_t> *;

// What the neighbours say about a sample (ITU-T T.81, table H.1); `above` points to the one over it.
template <int predictor>
int predict(int left, Row above) {
    // With left 10, above 12 and 9 before it, predictors 4 to 7 give 13, 11, 12 and 11. The shifts
    // round down, also for negative numbers. The sums are ints and may leave the 16-bit range; the
    // callers cut them when they store. Predictors 3 to 6 read above[-1], so they can't serve the
    // first sample of a row.
    switch (predictor) {
        case 1:
            return left;
        case 2:
            return above[0].v;
        case 3:
            return above[-1].v;
        case 4:
            return left + (above[0].v - above[-1].v);
        case 5:
            return left + ((above[0].v - above[-1].v) >> 1);
        case 6:
            return above[0].v + ((left - above[-1].v) >> 1);
        default:
            return (left + above[0].v) >> 1;
    }
}

// Each prediction comes from source samples alone, so the differences don't depend on each other
// and the loop can be vectorized. For that dst must not overlap the rows that are read: in place,
// src[i - 1] would already be a difference.
template <int predictor>
void subtract(Row src, Row above, Any<int16_t> *dst, ptrdiff_t length, int16_t first) {
    dst[0].v = src[0].v - first;
#pragma GCC ivdep
    for (ptrdiff_t i = 1; i < length; i++) dst[i].v = src[i].v - predict<predictor>(src[i - 1].v, above + i);
}

// The inverse of subtract, but serial: each sample needs the restored one to its left.
template <int predictor>
void restore(Row src, Row above, Any<int16_t> *dst, ptrdiff_t length, int16_t first) {
    // `left` takes the value as stored, cut to 16 bits, and this wrap undoes that of subtract. A
    // sample 30000 after -30000 has the difference 60000, stored as -5536; -5536 - 30000 = -35536
    // wraps back to 30000.
    int16_t left = dst[0].v = src[0].v + first;
    for (ptrdiff_t i = 1; i < length; i++) left = dst[i].v = src[i].v + predict<predictor>(left, above + i);
}

using Predicted = decltype(subtract<1>);

// Indexed by predictor - 1. Both tables hold functions of the same type, so one row function can
// serve both directions.
constexpr Predicted *kSubtract[] = {subtract<1>, subtract<2>, subtract<3>, subtract<4>,
                                    subtract<5>, subtract<6>, subtract<7>};
constexpr Predicted *kRestore[] = {restore<1>, restore<2>, restore<3>, restore<4>, restore<5>, restore<6>, restore<7>};

KroStatus predictFirstRow(Predicted *row, const int16_t *pSrc, int16_t *pDst, int32_t rowLength, int32_t P,
                          int32_t Pt) {
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    if (rowLength < 1) return kroStatusBadSize;
    // The first sample is predicted as half the range, 2^(P - Pt - 1): 128 for P = 8 and Pt = 0.
    // For P = 16 that is 32768, which becomes -32768 as int16_t and works just as well modulo
    // 2^16. Pt has no upper limit here; the mask below keeps the shift count within 0 .. 31 when
    // Pt reaches P.
    if (P < 2 || P > 16 || Pt < 0) return kroStatusBadArgument;
    // The first predictor looks at no row above: the source stands in for it.
    row(anyAddress(pSrc), anyAddress(pSrc), anyAddress(pDst), rowLength, 1u << ((P - Pt - 1) & 31));
    return kroStatusOk;
}

KroStatus predictRow(Predicted *const *rows, const int16_t *pSrc, const int16_t *pAbove, int16_t *pDst,
                     int32_t rowLength, int32_t predictor) {
    if (anyNull(pSrc, pAbove, pDst)) return kroStatusNullPointer;
    if (rowLength < 1) return kroStatusBadSize;
    if (predictor < 1 || predictor > 7) return kroStatusBadArgument;
    // The first sample has no left neighbour and is predicted from the one above it, whatever the
    // predictor. When restoring, pAbove has to be the row already restored, not its differences.
    rows[predictor - 1](anyAddress(pSrc), anyAddress(pAbove), anyAddress(pDst), rowLength, anyAddress(pAbove)->v);
    return kroStatusOk;
}

// Differences are coded by their size. -32768, the only one of size 16, needs no value.
KroStatus putDifference(BitWriter &out, const EncodeHuffmanSpec *pSpec, int difference) {
    // The size is the Huffman symbol and the value follows it: 5 gives size 3 and bits 101, -3
    // gives size 2 and the low bits of -4, 00. A difference of 0 has size 0 and no bits.
    const ValueBits value = valueBits(difference);
    return out.putSymbol(pSpec, value.size, value.size < 16 ? value : ValueBits{});
}

template <class Reader>
KroStatus decodeDifference(Reader &in, const DecodeHuffmanSpec *pSpec, Any<int16_t> *pDst) {
    int size, difference;
    // The lambda tells the reader how many value bits follow a symbol. It must agree with
    // putDifference, which writes none for size 16.
    const KroStatus status = in.readCoded(pSpec, [](int symbol) { return symbol < 16 ? symbol : 0; }, size, difference);
    // After an error the sample isn't written.
    if (!status) pDst->v = size < 16 ? difference : -32768;
    return status;
}

// Chosen at compile time and used for rows only; the function for a single difference passes
// false.
constexpr bool kHasFastRows = kVariant > 1;

// Rows are decoded in parts, since the part before a marker is decoded twice.
constexpr ptrdiff_t kPart = 64;

// Tests the rows of up to 4 components, more count as 4, and their tables.
template <class Sample, class Spec>
KroStatus checkRows(Sample *const *ppRows, int32_t rowLength, int32_t &componentCount, const Spec *const *ppSpecs) {
    // The order of the tests decides which status a call with several bad arguments gets.
    if (!ppRows) return kroStatusNullPointer;
    if (rowLength < 1 || componentCount < 1) return kroStatusBadSize;
    if (!ppSpecs) return kroStatusNullPointer;
    // The count is a reference, so the caller's loops are limited too: with 6 components, the
    // entries 4 and 5 of the arrays are neither tested nor used.
    if (componentCount > 4) componentCount = 4;
    for (int c = 0; c < componentCount; c++)
        if (anyNull(ppRows[c], ppSpecs[c])) return kroStatusNullPointer;
    return kroStatusOk;
}

}  // namespace

KroStatus KRO_CALL kroiDiffPredFirstRow_JPEG_16s_C1(const int16_t *pSrc, int16_t *pDst, int32_t rowLength, int32_t P,
                                                    int32_t Pt) {
    // The first row has only left neighbours, so predictor 1 is fixed.
    return predictFirstRow(kSubtract[0], pSrc, pDst, rowLength, P, Pt);
}

KroStatus KRO_CALL kroiDiffPredRow_JPEG_16s_C1(const int16_t *pSrc, const int16_t *pAbove, int16_t *pDst,
                                               int32_t rowLength, int32_t predictor) {
    return predictRow(kSubtract, pSrc, pAbove, pDst, rowLength, predictor);
}

KroStatus KRO_CALL kroiReconstructPredFirstRow_JPEG_16s_C1(const int16_t *pSrc, int16_t *pDst, int32_t rowLength,
                                                           int32_t P, int32_t Pt) {
    return predictFirstRow(kRestore[0], pSrc, pDst, rowLength, P, Pt);
}

KroStatus KRO_CALL kroiReconstructPredRow_JPEG_16s_C1(const int16_t *pSrc, const int16_t *pAbove, int16_t *pDst,
                                                      int32_t rowLength, int32_t predictor) {
    return predictRow(kRestore, pSrc, pAbove, pDst, rowLength, predictor);
}

KroStatus KRO_CALL kroiGetHuffmanStatisticsOne_JPEG_16s_C1(const int16_t *pDiff, uint32_t *pCounts) {
    if (anyNull(pDiff, pCounts)) return kroStatusNullPointer;
    // The size is the symbol that putDifference would write, so -3 adds to pCounts[2]. Only the
    // entries 0 .. 16 can change. The counts add up over calls, so the caller clears them before
    // the first.
    pCounts[valueBits(anyAddress(pDiff)->v).size]++;
    return kroStatusOk;
}

KroStatus KRO_CALL kroiEncodeHuffmanOne_JPEG_16s1u_C1(const int16_t *pSrc, uint8_t *pDst, int32_t dstLength,
                                                      int32_t *pDstPos, const EncodeHuffmanSpec *pSpec,
                                                      EncodeHuffmanState *pState, int32_t flush) {
    return encodeInto(pDst, dstLength, pDstPos, pState, flush, [&](BitWriter out) -> KroStatus {
        // Tested inside the lambda, so these two come after whatever encodeInto does before it
        // calls.
        if (anyNull(pSrc, pSpec)) return kroStatusNullPointer;
        return out.close(putDifference(out, pSpec, anyAddress(pSrc)->v), pDst, pDstPos, *pState);
    });
}

KroStatus KRO_CALL kroiEncodeHuffmanRow_JPEG_16s1u_P4C1(const int16_t *const *ppSrc, int32_t rowLength,
                                                        int32_t componentCount, uint8_t *pDst, int32_t dstLength,
                                                        int32_t *pDstPos, const EncodeHuffmanSpec *const *ppSpecs,
                                                        EncodeHuffmanState *pState, int32_t flush) {
    // The lambda works on its own copy of the writer. Only close is given pDstPos and pState, so
    // the early returns below leave without passing them on.
    return encodeInto(pDst, dstLength, pDstPos, pState, flush, [&](BitWriter out) -> KroStatus {
        const KroStatus status = checkRows(ppSrc, rowLength, componentCount, ppSpecs);
        if (status) return status;
        for (ptrdiff_t i = 0; i < rowLength; i++) {
            // Components are interleaved: each column gives one difference per component, coded
            // with that component's table. The bytes are written out every 16 columns and after
            // the last, so at most 16 * 4 = 64 differences gather in between.
            for (int c = 0; c < componentCount; c++) {
                const KroStatus status = putDifference(out, ppSpecs[c], anyAddress(ppSrc[c])[i].v);
                if (status) return status;
            }
            // Without room for the whole row, position and state stay for another try.
            if ((i % 16 == 15 || i == rowLength - 1) && !out.writeBytes()) return kroStatusBitstreamEnd;
        }
        return out.close(kroStatusOk, pDst, pDstPos, *pState);
    });
}

KroStatus KRO_CALL kroiDecodeHuffmanOne_JPEG_1u16s_C1(const uint8_t *pSrc, int32_t srcLength, int32_t *pSrcPos,
                                                      int16_t *pDst, int32_t *pMarker, const DecodeHuffmanSpec *pSpec,
                                                      DecodeHuffmanState *pState) {
    if (!pSrc) return kroStatusNullPointer;
    if (srcLength < 1) return kroStatusBadSize;
    if (anyNull(pSrcPos, pDst, pMarker, pSpec, pState)) return kroStatusNullPointer;
    // The lambda is generic because the type of the reader is up to decodeFrom.
    return decodeFrom<false>(pSrc, srcLength, pSrcPos, pMarker, pState,
                             [&](auto &in) { return decodeDifference(in, pSpec, anyAddress(pDst)); });
}

KroStatus KRO_CALL kroiDecodeHuffmanRow_JPEG_1u16s_C1P4(const uint8_t *pSrc, int32_t srcLength, int32_t *pSrcPos,
                                                        int16_t *const *ppDst, int32_t rowLength,
                                                        int32_t componentCount, int32_t *pMarker,
                                                        const DecodeHuffmanSpec *const *ppSpecs,
                                                        DecodeHuffmanState *pState) {
    if (!pSrc) return kroStatusNullPointer;
    if (srcLength < 1) return kroStatusBadSize;
    if (!pSrcPos) return kroStatusNullPointer;
    KroStatus status = checkRows(ppDst, rowLength, componentCount, ppSpecs);
    if (status) return status;
    if (anyNull(pMarker, pState)) return kroStatusNullPointer;
    // A row of 150 columns is decoded as 0 .. 63, 64 .. 127 and 128 .. 149. Each part has a reader
    // of its own, so progress passes from one to the next through pSrcPos and pState. The first
    // error ends the row, and the samples decoded before it stay in ppDst.
    for (ptrdiff_t first = 0; first < rowLength && !status; first += kPart) {
        const ptrdiff_t end = first + kPart < rowLength ? first + kPart : rowLength;
        status = decodeFrom<kHasFastRows>(pSrc, srcLength, pSrcPos, pMarker, pState, [&](auto &in) {
            // A part can run twice, so the lambda starts over at `first` with its own status and
            // keeps nothing from an earlier run; the second run simply overwrites the samples of
            // the first.
            KroStatus status = kroStatusOk;
            for (ptrdiff_t i = first; i < end && !status; i++)
                for (int c = 0; c < componentCount && !status; c++)
                    status = decodeDifference(in, ppSpecs[c], anyAddress(ppDst[c]) + i);
            return status;
        });
    }
    return status;
}

}  // namespace kro::KRO_VARIANT

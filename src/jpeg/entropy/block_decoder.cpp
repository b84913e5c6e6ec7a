// Decodes the blocks of baseline and progressive scans.
#include <cstring>

#include "jpeg/entropy/bit_reader.h"
#include "jpeg/zigzag.h"

namespace kro::KRO_VARIANT {

using namespace jpeg;

namespace {

// Whether decodeFrom and the direct decoder may try a quick pass over a block first. The code that
// runs in such a pass has to cope with being started again from the beginning of the block.
constexpr bool kHasFastBlocks = kVariant > 0;

// The low half of a symbol is the size of a value, the high half the number of zeros before it.
constexpr auto sizeOf = [](int symbol) { return symbol & 15; };

void clearBlock(int16_t *pCoeffs) {
#if KRO_SIMD
#pragma GCC unroll 8
    // Eight coefficients of 16 bits fill one register of 16 bytes, so eight stores cover the 64.
    for (int i = 0; i < 64; i += 8) store16Bytes(pCoeffs + i, _mm_setzero_si128());
#else
    std::memset(pCoeffs, 0, 64 * sizeof *pCoeffs);
#endif
}

// The symbol of a DC coefficient is just the size of its difference. The predictor changes only
// after a successful read, so a caller may repeat a failed call without restoring it.
template <class Reader>
KroStatus decodeDc(Reader &in, int16_t *pLastDc, const DecodeHuffmanSpec *pDcSpec) {
    int symbol, difference;
    const KroStatus status = in.readCoded(pDcSpec, sizeOf, symbol, difference);
    if (status) return status;
    *pLastDc += difference;
    return kroStatusOk;
}

// The block is cleared first because the loop stores only nonzero values and skips the rest. After
// a failure pCoeffs may be half filled and *pLastDc may have moved on already, so whoever tries
// again must put the predictor back.
template <class Reader>
KroStatus decodeBlock(Reader &in, int16_t *pCoeffs, int16_t *pLastDc, const DecodeHuffmanSpec *pDcSpec,
                      const DecodeHuffmanSpec *pAcSpec) {
    clearBlock(pCoeffs);
    auto *coeffs = anyAddress(pCoeffs);
    KroStatus status = decodeDc(in, pLastDc, pDcSpec);
    if (status) return status;
    coeffs[0].v = *pLastDc;
    // Here k is a place in zigzag order. With k = 1 the symbol 0x23 skips two zeros, stores a
    // value of 3 bits at place 3, and the loop goes on at 4. A block filled up to place 63 has no
    // end symbol; the loop condition ends it.
    for (int k = 1; k < 64; k++) {
        int symbol, value;
        status = in.readCoded(pAcSpec, sizeOf, symbol, value);
        if (status) return status;
        k += symbol >> 4;
        if (sizeOf(symbol) == 0) {
            // Without a value, a symbol below kSixteenZeros ends the block. For sixteen zeros, 15
            // were added above and the loop adds the last one.
            if (symbol < kSixteenZeros) break;
            continue;
        }
        // From k = 63 a run of 15 leads to 78. Places 64 to 71 still go through the table below,
        // which therefore needs entries beyond 63.
        if (k > 71) return kroStatusError;
        coeffs[ZigzagToNaturalIndex[k]].v = value;
    }
    return kroStatusOk;
}

// The number of blocks whose band ends here, this one included, from the symbol of such a run.
template <class Reader>
KroStatus readEobRun(Reader &in, int symbol, int32_t &eobRun) {
    // The symbol 0x20 has size 2, which stands for runs of 4 to 7 blocks; the extra bits 11 make
    // it 4 + 3 = 7. Size 0 is a run of this block alone.
    const int size = symbol >> 4;
    int more = 0;
    eobRun = 1 << size;
    const KroStatus status = in.readBits(size, more);
    eobRun += more;
    return status;
}

// Reads the band of one block when no run covers it; decodeBand deals with the blocks inside a
// run. Places without a value are not written, so they keep what the block held before.
template <class Reader>
KroStatus decodeAcFirst(Reader &in, int16_t *pCoeffs, int ss, int se, int al, const DecodeHuffmanSpec *pAcSpec,
                        int32_t &eobRun) {
    for (int k = ss; k <= se; k++) {
        int symbol, value;
        KroStatus status = in.readCoded(pAcSpec, sizeOf, symbol, value);
        if (status) return status;
        k += symbol >> 4;
        if (sizeOf(symbol) != 0) {
            // A product, since shifting a negative value to the left is undefined before C++20.
            anyAddress(pCoeffs)[ZigzagToNaturalIndex[k]].v = value * (1 << al);
        } else if (symbol < kSixteenZeros) {
            status = readEobRun(in, symbol, eobRun);
            // This block is the first of its run and is finished, so only the ones after it stay
            // counted.
            if (!status) eobRun--;
            return status;
        }
    }
    return kroStatusOk;
}

// `known` are the coefficients of earlier scans. To refine one twice changes nothing.
template <class Reader>
KroStatus decodeAcRefine(Reader &in, int16_t *pCoeffs, uint64_t known, int ss, int se, int al,
                         const DecodeHuffmanSpec *pAcSpec, int32_t &eobRun) {
    auto *coeffs = anyAddress(pCoeffs);
    // The weight of the bit that this scan adds: 4 for al = 2.
    const int step = 1 << al;
    // Reads another bit of each known coefficient before a place.
    int k = ss;
    // Works on the places from the current k to place - 1. It takes k by reference, so the loop
    // below must move k only after the call, or known coefficients would miss their bits.
    const auto refineUpTo = [&](int place) -> KroStatus {
        for (Places places(known & bandMask(k, place - 1)); places; ++places) {
            int bit;
            const KroStatus status = in.readBits(1, bit);
            if (status) return status;
            auto &c = coeffs[ZigzagToNaturalIndex[*places]];
            // A set bit moves the value away from zero: with step 2, -4 becomes -6. Then the bit
            // of weight 2 is set in 6 and in -6 alike, which is how a repeated pass sees that the
            // step was already made.
            if (bit && !(c.v & step)) c.v += c.v > 0 ? step : -step;
        }
        return kroStatusOk;
    };
    // Skipped while an earlier run covers this block; then just the correction bits after the loop
    // are read.
    while (eobRun <= 0 && k <= se) {
        int symbol, sign;
        // One bit follows if the symbol has a size, whatever that size is, because a new
        // coefficient has magnitude 1 here. It gives the sign; 0 means that no coefficient comes.
        KroStatus status = in.readCoded(pAcSpec, [](int s) { return sizeOf(s) != 0; }, symbol, sign);
        if (status) return status;
        if (sign == 0 && symbol < kSixteenZeros) {
            status = readEobRun(in, symbol, eobRun);
            if (status) return status;
            break;
        }
        // A run counts only places that were zero so far. With k = 1, places 2 and 3 known and the
        // symbol 0x21, the zeros are 1, 4, 5 and so on, so the new coefficient goes to 5. The bits
        // for 2 and 3 are read before that.
        Places zeros(~known & bandMask(k, se));
        for (int run = symbol >> 4; run > 0; run--) ++zeros;
        const int place = zeros ? *zeros : se + 1;
        status = refineUpTo(place);
        if (status) return status;
        if (sign) coeffs[ZigzagToNaturalIndex[place]].v = sign * step;
        k = place + 1;
    }
    if (eobRun <= 0) return kroStatusOk;
    // The block lies in a run: the known coefficients from k to the end of the band still have
    // their bits in the stream. The run is shortened only once they are read.
    const KroStatus status = refineUpTo(se + 1);
    if (!status) eobRun--;
    return status;
}

// The common part of both AC scans. The order of the checks decides which status a call with
// several bad arguments gets.
template <bool refines>
KroStatus decodeBand(const uint8_t *pSrc, int32_t srcLength, int32_t *pSrcPos, int16_t *pCoeffs, int32_t *pMarker,
                     int32_t ss, int32_t se, int32_t al, const DecodeHuffmanSpec *pAcSpec, DecodeHuffmanState *pState) {
    if (!pSrc) return kroStatusNullPointer;
    if (srcLength < 1) return kroStatusBadSize;
    if (anyNull(pSrcPos, pCoeffs, pMarker)) return kroStatusNullPointer;
    if (!isBand(ss, se, al)) return kroStatusBadArgument;
    if (anyNull(pAcSpec, pState)) return kroStatusNullPointer;
    const int32_t eobRun = pState->eobRun;
    // In a first scan a block inside a run takes no bits, so the source is not touched. A refining
    // scan must go on, for the correction bits.
    if (!refines && eobRun > 0) {
        pState->eobRun--;
        return kroStatusOk;
    }
    // Taken before the reading starts. If the band is read again, coefficients that the first pass
    // has set must not count as known, or bits would be read for them.
    const uint64_t known = refines ? findSignificant(pCoeffs, 0) : 0;
    return decodeFrom<kHasFastBlocks>(pSrc, srcLength, pSrcPos, pMarker, pState, [&](auto &in) {
        // A pass may have changed the run before it failed, so each starts with the value from the
        // call.
        pState->eobRun = eobRun;
        if constexpr (refines)
            return decodeAcRefine(in, pCoeffs, known, ss, se, al, pAcSpec, pState->eobRun);
        else
            return decodeAcFirst(in, pCoeffs, ss, se, al, pAcSpec, pState->eobRun);
    });
}

}  // namespace

KroStatus KRO_CALL kroiDecodeHuffman8x8_JPEG_1u16s_C1(const uint8_t *pSrc, int32_t srcLength, int32_t *pSrcPos,
                                                      int16_t *pCoeffs, int16_t *pLastDc, int32_t *pMarker,
                                                      const DecodeHuffmanSpec *pDcSpec,
                                                      const DecodeHuffmanSpec *pAcSpec, DecodeHuffmanState *pState) {
    if (!pSrc) return kroStatusNullPointer;
    if (srcLength < 0) return kroStatusBadArgument;
    if (anyNull(pSrcPos, pCoeffs, pLastDc, pMarker, pDcSpec, pAcSpec, pState)) return kroStatusNullPointer;
    // decodeBlock moves the predictor before it reads the AC coefficients; the lambda restores it
    // at its start.
    const int16_t lastDc = *pLastDc;
    return decodeFrom<kHasFastBlocks>(pSrc, srcLength, pSrcPos, pMarker, pState, [&](auto &in) {
        *pLastDc = lastDc;
        return decodeBlock(in, pCoeffs, pLastDc, pDcSpec, pAcSpec);
    });
}

KroStatus KRO_CALL kroiDecodeHuffman8x8_Direct_JPEG_1u16s_C1(const uint8_t *pSrc, int32_t *pSrcBitPos, int16_t *pCoeffs,
                                                             int16_t *pLastDc, int32_t *pMarker, uint32_t *pHeldBits,
                                                             int32_t *pHeldBitCount, const DecodeHuffmanSpec *pDcSpec,
                                                             const DecodeHuffmanSpec *pAcSpec) {
    if (anyNull(pSrc, pSrcBitPos)) return kroStatusNullPointer;
    if (*pSrcBitPos < 0) return kroStatusBadArgument;
    if (anyNull(pCoeffs, pLastDc, pMarker, pHeldBits, pHeldBitCount)) return kroStatusNullPointer;
    if (*pHeldBitCount < 0) return kroStatusBadArgument;
    if (anyNull(pDcSpec, pAcSpec)) return kroStatusNullPointer;
    // Whole bytes only. The bits already taken from the source but not yet used come in
    // *pHeldBits, and `close` stores a multiple of 8 again.
    const uint8_t *const src = pSrc + *pSrcBitPos / 8;
    const int16_t lastDc = *pLastDc;
    const auto close = [&](auto &in) {
        *pSrcBitPos = 8 * (in.position() - pSrc);
        *pHeldBits = in.heldBits();
        *pHeldBitCount = in.heldCount();
        return kroStatusOk;
    };
    if constexpr (kHasFastBlocks) {
        FastReader<false> in(src, nullptr, *pHeldBits, *pHeldBitCount);
        // The quick reader is given no marker to fill in, so it serves only while none was found.
        // Its failure is not reported: the DirectReader starts over from the same bytes and held
        // bits, which are unchanged until `close`.
        if (*pMarker == 0 && decodeBlock(in, pCoeffs, pLastDc, pDcSpec, pAcSpec) == kroStatusOk) return close(in);
        *pLastDc = lastDc;
    }
    DirectReader in(src, pMarker, *pHeldBits, *pHeldBitCount);
    const KroStatus status = decodeBlock(in, pCoeffs, pLastDc, pDcSpec, pAcSpec);
    // A negative status leaves the position and the held bits as they came.
    return status < 0 ? status : close(in);
}

KroStatus KRO_CALL kroiDecodeHuffman8x8_DCFirst_JPEG_1u16s_C1(const uint8_t *pSrc, int32_t srcLength, int32_t *pSrcPos,
                                                              int16_t *pCoeffs, int16_t *pLastDc, int32_t *pMarker,
                                                              int32_t Al, const DecodeHuffmanSpec *pDcSpec,
                                                              DecodeHuffmanState *pState) {
    if (!pSrc) return kroStatusNullPointer;
    if (srcLength < 1) return kroStatusBadSize;
    if (anyNull(pSrcPos, pCoeffs, pLastDc, pMarker)) return kroStatusNullPointer;
    if (!isPointTransform(Al)) return kroStatusBadArgument;
    if (anyNull(pDcSpec, pState)) return kroStatusNullPointer;
    return decodeFrom<false>(pSrc, srcLength, pSrcPos, pMarker, pState, [&](auto &in) {
        const KroStatus status = decodeDc(in, pLastDc, pDcSpec);
        // The predictor keeps the value before scaling: 5 with Al = 1 is stored as 10. Only
        // coefficient 0 is written.
        if (!status) anyAddress(pCoeffs)->v = *pLastDc * (1 << Al);
        return status;
    });
}

KroStatus KRO_CALL kroiDecodeHuffman8x8_DCRefine_JPEG_1u16s_C1(const uint8_t *pSrc, int32_t srcLength, int32_t *pSrcPos,
                                                               int16_t *pCoeffs, int32_t *pMarker, int32_t Al,
                                                               DecodeHuffmanState *pState) {
    if (!pSrc) return kroStatusNullPointer;
    if (srcLength < 1) return kroStatusBadSize;
    if (anyNull(pSrcPos, pCoeffs, pMarker)) return kroStatusNullPointer;
    if (!isPointTransform(Al)) return kroStatusBadArgument;
    if (!pState) return kroStatusNullPointer;
    return decodeFrom<false>(pSrc, srcLength, pSrcPos, pMarker, pState, [&](auto &in) {
        int bit;
        const KroStatus status = in.readBits(1, bit);
        // Adding the bit this way also suits negative values in two's complement: -4 with bit 0
        // set is -3. The encoder takes the bit from the same form.
        if (!status) anyAddress(pCoeffs)->v |= bit << Al;
        return status;
    });
}

KroStatus KRO_CALL kroiDecodeHuffman8x8_ACFirst_JPEG_1u16s_C1(const uint8_t *pSrc, int32_t srcLength, int32_t *pSrcPos,
                                                              int16_t *pCoeffs, int32_t *pMarker, int32_t Ss,
                                                              int32_t Se, int32_t Al, const DecodeHuffmanSpec *pAcSpec,
                                                              DecodeHuffmanState *pState) {
    return decodeBand<false>(pSrc, srcLength, pSrcPos, pCoeffs, pMarker, Ss, Se, Al, pAcSpec, pState);
}

KroStatus KRO_CALL kroiDecodeHuffman8x8_ACRefine_JPEG_1u16s_C1(const uint8_t *pSrc, int32_t srcLength, int32_t *pSrcPos,
                                                               int16_t *pCoeffs, int32_t *pMarker, int32_t Ss,
                                                               int32_t Se, int32_t Al, const DecodeHuffmanSpec *pAcSpec,
                                                               DecodeHuffmanState *pState) {
    return decodeBand<true>(pSrc, srcLength, pSrcPos, pCoeffs, pMarker, Ss, Se, Al, pAcSpec, pState);
}

}  // namespace kro::KRO_VARIANT

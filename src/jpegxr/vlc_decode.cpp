// Decodes the coefficients of JPEG XR blocks (ITU-T T.832). A block is a list of coefficients in scan order, each with
// an index that tells whether its level is above 1 and what follows: nothing, the next coefficient, or a run of zeros
// first.
#include "jpegxr/bit_stream.h"
#include "jpegxr/vlc_state.h"

namespace kro::KRO_VARIANT {

using namespace jpegxr;

namespace {

// Codes have up to 8 bits, those of runs 7 and those of indexes but the first 5.
inline int VLCDecodeSymbol(VLCBitReader &in, int codeTable) {
    const int entry = kCodeTables.table[codeTable].decode[in.VLCPeekBits(8)];
    in.skip(entry & 15);
    return entry >> 4;
}

inline int VLCDecodeSymbol(VLCBitReader &in, AdaptiveVLCTable &table) {
    const int symbol = VLCDecodeSymbol(in, table.codeTable);
    AccumulateDiscriminants(table, symbol);
    return symbol;
}

inline int VLCDecodeRun(VLCBitReader &in, int place) { return 1 + VLCDecodeSymbol(in, kRunCodes + kRunCodeAt[place]); }

int32_t decodeEscapedLevel(VLCBitReader &in) {
    int n = 4 + in.VLCGetBits(4);
    if (n == 19) n += in.VLCGetBits(2);
    if (n == 22) n += in.VLCGetBits(3);
    uint32_t v = 1;
    if (n > 16) {
        v = v << 16 | in.VLCGetBits(16);
        n -= 16;
    }
    return (v << n | in.VLCGetBits(n)) + 2;
}

inline int32_t VLCDecodeLevel(VLCBitReader &in, AdaptiveVLCTable &table) {
    const int symbol = VLCDecodeSymbol(in, table);
    in.VLCRefill();
    return symbol == kLevelEscape ? decodeEscapedLevel(in) : symbol + 2;
}

// Decodes a block whose first coefficient stands at `place` of its scan order or behind it, and calls emit(place,
// value) for each. Damaged data may lead beyond place 15. Low-pass blocks count on; 4x4 blocks go on at place 0, but
// end there after a run, with false.
template <bool is4x4, class Emit>
inline bool VLCDecodeRunLevelBlock(VLCBitReader &in, AdaptiveVLCTable *tables, int set, int place, Emit emit) {
    AdaptiveVLCTable *indexes = tables + 3 * set, *levels = tables + kLevelTables;
    int context, next;
    const auto decodeCoefficient = [&](int index) {
        const bool negative = in.VLCGetBits(1);
        next = index >> 1;
        context &= next;
        return static_cast<int32_t>(negateIf(negative, index & 1 ? VLCDecodeLevel(in, levels[context]) : 1));
    };

    const int first = VLCDecodeSymbol(in, indexes[0]);
    const bool run = !(first & 1);
    context = !run;
    int32_t v = decodeCoefficient(first >> 1);
    if (run) place += VLCDecodeRun(in, place);
    in.VLCRefill();
    emit(place, v);
    while (next) {
        place++;
        if (is4x4) place &= 15;
        if (next == 2) {
            place += VLCDecodeRun(in, place);
            if (is4x4 && place > 15) return false;
        }
        v = decodeCoefficient(place < 14    ? VLCDecodeSymbol(in, indexes[1 + context])
                              : place == 14 ? VLCDecodeSymbol(in, kLastButOneIndexCode)
                                            : VLCDecodeSymbol(in, kLastIndexCode));
        emit(place, v);
    }
    return true;
}

template <class T>
KroStatus VLCDecode4x4Block(Source source, T scale, T *pDst, int32_t dstStep, int32_t set, int32_t *pNumCoeffs,
                            VLCState *pState) {
    if (anyNull(pDst, pNumCoeffs, pState) || source.isNull()) return kroStatusNullPointer;
    if (*source.count > 32 || set < 0 || set > 1) return kroStatusOutOfRange;
    Any<T> *rows[4];
    for (int y = 0; y < 4; y++) {
        rows[y] = anyAddress(rowAt(pDst, dstStep, y));
        for (int x = !y; x < 4; x++) rows[y][x].v = 0;
    }
    VLCBitReader in(source);
    ScanOrderEntry *scan = pState->scans[pState->currentScan];
    int count = 0;
    const bool whole = VLCDecodeRunLevelBlock<true>(in, pState->tables[kHighPass], set, 1, [&](int k, int32_t v) {
        rows[scan[k].row][scan[k].column].v = static_cast<T>(static_cast<uint32_t>(v) * scale);
        PromoteScanEntry(scan, k);
        count++;
    });
    *pNumCoeffs = whole ? count : 16;
    in.close(source);
    return kroStatusOk;
}

// A low-pass block that starts at a place: 1 for 4:4:4, in the adaptive order, 2 for 4:2:2 and 10 for 4:2:0, as coded.
template <int start>
KroStatus decodeDC(Source source, int32_t *pDst, int32_t set, int32_t *pNumCoeffs, VLCState *pState) {
    if (anyNull(pDst, pNumCoeffs, pState) || source.isNull()) return kroStatusNullPointer;
    if (*source.count > 32 || set < 0 || set > 1) return kroStatusOutOfRange;
    auto *dst = anyAddress(pDst);
    if (start > 1)
        for (int i = 0; i < 16 - start; i++) dst[i].v = 0;
    VLCBitReader in(source);
    ScanOrderEntry *scan = pState->scans[kLowPassScan];
    int count = 0;
    bool whole = true;
    VLCDecodeRunLevelBlock<false>(in, pState->tables[kLowPass], set, start, [&](int k, int32_t v) {
        whole &= k < 16;
        if (!whole) return;
        if (start > 1) {
            dst[k - start].v = v;
        } else {
            dst[scan[k].linearIndex].v = v;
            PromoteScanEntry(scan, k);
        }
        count++;
    });
    if (whole) *pNumCoeffs = count;
    in.close(source);
    return kroStatusOk;
}

}  // namespace

KroStatus KRO_CALL kroiVLCDecode4x4_JPEGXR_1u16s_C1R(const uint16_t **ppBitStream, uint32_t *pBitBuf,
                                                     uint32_t *pNumBits, int16_t scale, int16_t *pDst, int32_t dstStep,
                                                     int32_t set, int32_t *pNumCoeffs, VLCState *pState) {
    return VLCDecode4x4Block({ppBitStream, pBitBuf, pNumBits}, scale, pDst, dstStep, set, pNumCoeffs, pState);
}

KroStatus KRO_CALL kroiVLCDecode4x4_JPEGXR_1u32s_C1R(const uint16_t **ppBitStream, uint32_t *pBitBuf,
                                                     uint32_t *pNumBits, int32_t scale, int32_t *pDst, int32_t dstStep,
                                                     int32_t set, int32_t *pNumCoeffs, VLCState *pState) {
    return VLCDecode4x4Block({ppBitStream, pBitBuf, pNumBits}, scale, pDst, dstStep, set, pNumCoeffs, pState);
}

KroStatus KRO_CALL kroiVLCDecodeDC420_JPEGXR_1u32s(const uint16_t **ppBitStream, uint32_t *pBitBuf, uint32_t *pNumBits,
                                                   int32_t *pDst, int32_t *pNumCoeffs, VLCState *pState) {
    return decodeDC<10>({ppBitStream, pBitBuf, pNumBits}, pDst, 1, pNumCoeffs, pState);
}

KroStatus KRO_CALL kroiVLCDecodeDC422_JPEGXR_1u32s(const uint16_t **ppBitStream, uint32_t *pBitBuf, uint32_t *pNumBits,
                                                   int32_t *pDst, int32_t *pNumCoeffs, VLCState *pState) {
    return decodeDC<2>({ppBitStream, pBitBuf, pNumBits}, pDst, 1, pNumCoeffs, pState);
}

KroStatus KRO_CALL kroiVLCDecodeDC444_JPEGXR_1u32s(const uint16_t **ppBitStream, uint32_t *pBitBuf, uint32_t *pNumBits,
                                                   int32_t *pDst, int32_t set, int32_t *pNumCoeffs, VLCState *pState) {
    return decodeDC<1>({ppBitStream, pBitBuf, pNumBits}, pDst, set, pNumCoeffs, pState);
}

}  // namespace kro::KRO_VARIANT

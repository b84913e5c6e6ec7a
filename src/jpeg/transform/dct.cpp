// Blocks of 8x8 samples to quantised coefficients and back.
#include "jpeg/transform/blocks.h"
#include "jpeg/transform/dct_float.h"
#include "jpeg/transform/routines.h"

namespace kro::KRO_VARIANT {

using namespace jpeg;

namespace {

// Callers choose by address: from odd ones, q1 to q6 round and saturate as q0 always does.
template <class... P>
bool isExact(const P *...p) {
    // The addresses are ORed before the lowest bit is tested, so one odd pointer among them is
    // enough.
    return kVariant == 0 || (... | reinterpret_cast<uintptr_t>(p)) & 1;
}

// Coefficients times their steps. Products beyond 16 bits saturate in q0 and where `exact` asks for it; elsewhere they
// keep their low bits.
Block dequantised(const int16_t *pSrc, const uint16_t *pTable, [[maybe_unused]] bool exact = false) {
#if KRO_SIMD
    // A coefficient of 300 with a step of 200 makes 60000: this way leaves -5536, the saturating
    // one 32767.
    if (!exact) return DequantizeBlockWrap16s(pSrc, pTable);
#endif
    return DequantizeBlock16s(pSrc, pTable);
}

// Steps are in bytes and must be positive. The order of the tests decides the status when several
// arguments are bad: a null block, then a bad step, then a null table. Callers return on a nonzero
// status, so kroStatusOk has to stay zero.
KroStatus checkBlock(const void *pSrc, const void *pDst, int32_t step, const void *pTable) {
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    if (step < 1) return kroStatusBadStep;
    return pTable ? kroStatusOk : kroStatusNullPointer;
}

}  // namespace

KroStatus KRO_CALL kroiDCTQuantFwd8x8LS_JPEG_8u16s_C1R(const uint8_t *pSrc, int32_t srcStep, int16_t *pDst,
                                                       const uint16_t *pQuantFwdTable) {
    if (const KroStatus status = checkBlock(pSrc, pDst, srcStep, pQuantFwdTable)) return status;
    // The level moves samples from 0..255 to -128..127, centred on zero.
    Block b = loadSamples(pSrc, srcStep, 128);
    DCT8x8Fwd16s(b);
    QuantizeByReciprocal16s(b, pQuantFwdTable);
    storeBlock(b, pDst);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantFwd8x8_JPEG_16s_C1(const int16_t *pSrc, int16_t *pDst, const uint16_t *pQuantFwdTable) {
    if (anyNull(pSrc, pDst, pQuantFwdTable)) return kroStatusNullPointer;
    Block b = loadBlock(pSrc);
    DCT8x8Fwd16s(b);
    QuantizeByReciprocal16s(b, pQuantFwdTable);
    storeBlock(b, pDst);
    return kroStatusOk;
}

// Works in place because the other function loads all 64 values into a Block before it stores the
// first.
KroStatus KRO_CALL kroiDCTQuantFwd8x8_JPEG_16s_C1I(int16_t *pSrcDst, const uint16_t *pQuantFwdTable) {
    return kroiDCTQuantFwd8x8_JPEG_16s_C1(pSrcDst, pSrcDst, pQuantFwdTable);
}

KroStatus KRO_CALL kroiQuantFwd8x8_JPEG_16s_C1I(int16_t *pSrcDst, const uint16_t *pQuantFwdTable) {
    if (anyNull(pSrcDst, pQuantFwdTable)) return kroStatusNullPointer;
    if (isExact(pSrcDst, pQuantFwdTable)) return MulScaled16u16s(pQuantFwdTable, pSrcDst, pSrcDst, 64, 15);
    auto *v = anyAddress(pSrcDst);
    const auto *t = anyAddress(pQuantFwdTable);
    // The reciprocal is halved to units of 1 / 16384, so that the product fits in 32 bits.
    // Shifting by 13 leaves one fractional bit, and adding 1 before the last shift rounds halves
    // upwards. For a step of 16 the table holds 2048: 100 becomes 102400, then 12, then 6, while
    // 24 gives 2 and -24 gives -1.
    for (int i = 0; i < 64; i++) v[i].v = saturate<int16_t>(((v[i].v * (t[i].v >> 1) >> 13) + 1) >> 1);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiQuantInv8x8_JPEG_16s_C1I(int16_t *pSrcDst, const uint16_t *pQuantInvTable) {
    if (anyNull(pSrcDst, pQuantInvTable)) return kroStatusNullPointer;
    // The table is read as signed here, so steps have to stay below 32768;
    // kroiQuantInvTableInit_JPEG_8u16u gives at most 255.
    if (isExact(pSrcDst, pQuantInvTable))
        return MulSatInPlace16s(reinterpret_cast<const int16_t *>(pQuantInvTable), pSrcDst, 64);
    storeBlock(dequantised(pSrcDst, pQuantInvTable), pSrcDst);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantInv8x8_JPEG_16s_C1(const int16_t *pSrc, int16_t *pDst, const uint16_t *pQuantInvTable) {
    if (anyNull(pSrc, pDst, pQuantInvTable)) return kroStatusNullPointer;
    Block b = dequantised(pSrc, pQuantInvTable, isExact(pSrc, pDst, pQuantInvTable));
    DCT8x8Inv16s(b);
    storeBlock(b, pDst);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantInv8x8_JPEG_16s_C1I(int16_t *pSrcDst, const uint16_t *pQuantInvTable) {
    return kroiDCTQuantInv8x8_JPEG_16s_C1(pSrcDst, pSrcDst, pQuantInvTable);
}

KroStatus KRO_CALL kroiDCTQuantInv8x8LS_JPEG_16s8u_C1R(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep,
                                                       const uint16_t *pQuantInvTable) {
    if (const KroStatus status = checkBlock(pSrc, pDst, dstStep, pQuantInvTable)) return status;
#if KRO_SIMD
    if (isFlat(pSrc)) {
        // With only the first coefficient set, the samples follow from it directly. The product
        // has to saturate or wrap by the same condition as in the full path below, or the shortcut
        // would change results. A product of 256 gives 32 + 128 = 160 throughout; 4 gives 129, but
        // 128 in rows 3 and 4.
        const int product = load<int16_t>(pSrc) * load<int16_t>(pQuantInvTable);
        storeFlat(KRO_AVX2 ? saturate<int16_t>(product) : static_cast<int16_t>(product), pDst, dstStep, 128);
        return kroStatusOk;
    }
#endif
    Block b = dequantised(pSrc, pQuantInvTable, KRO_AVX2);
    DCT8x8Inv16s(b);
    storeSamples(b, pDst, dstStep, 128);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantInv8x8LS_1x1_JPEG_16s8u_C1R(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep,
                                                           const uint16_t *pQuantInvTable) {
    if (const KroStatus status = checkBlock(pSrc, pDst, dstStep, pQuantInvTable)) return status;
    // The mean of a block is its first coefficient / 8. The shift rounds down: a product of 7
    // gives 128, where storeFlat gives 129.
    const int32_t mean = (load<int16_t>(pSrc) * load<uint16_t>(pQuantInvTable) >> 3) + 128;
    // q0 limits the full value, the others cut it to 16 bits first: 1000 with a step of 300 makes
    // 37628, which is 255 in q0 and, wrapped to -27908, 0 elsewhere.
    const uint64_t sample = saturate<uint8_t>(kVariant == 0 ? mean : static_cast<int16_t>(mean));
    // The multiplication copies the sample into all eight bytes of a row.
    for (int y = 0; y < 8; y++) store(rowAt(pDst, dstStep, y), sample * 0x0101010101010101);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantInv8x8LS_2x2_JPEG_16s8u_C1R(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep,
                                                           const uint16_t *pQuantInvTable) {
    if (const KroStatus status = checkBlock(pSrc, pDst, dstStep, pQuantInvTable)) return status;
    Block b = dequantised(pSrc, pQuantInvTable);
    // All 64 products are formed, but only those in the 2x2 corner count. The output is still 8x8
    // samples.
    DCT2x2Inv16s(b);
    storeSamples(b, pDst, dstStep, 128);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantInv8x8LS_4x4_JPEG_16s8u_C1R(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep,
                                                           const uint16_t *pQuantInvTable) {
    if (const KroStatus status = checkBlock(pSrc, pDst, dstStep, pQuantInvTable)) return status;
    Block b = dequantised(pSrc, pQuantInvTable);
    DCT4x4Inv16s(b);
    storeSamples(b, pDst, dstStep, 128);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantInv8x8To2x2LS_JPEG_16s8u_C1R(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep,
                                                            const uint16_t *pQuantInvTable) {
    if (const KroStatus status = checkBlock(pSrc, pDst, dstStep, pQuantInvTable)) return status;
    // Writes two rows of two samples, dstStep bytes apart; the routine adds the level of 128
    // itself.
    DCT8x8To2x2InvLS16s8u(dequantised(pSrc, pQuantInvTable), pDst, dstStep);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantInv8x8To4x4LS_JPEG_16s8u_C1R(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep,
                                                            const uint16_t *pQuantInvTable) {
    if (const KroStatus status = checkBlock(pSrc, pDst, dstStep, pQuantInvTable)) return status;
    DCT8x8To4x4InvLS16s8u(dequantised(pSrc, pQuantInvTable), pDst, dstStep);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantFwd8x8LS_JPEG_16u16s_C1R(const uint16_t *pSrc, int32_t srcStep, int16_t *pDst,
                                                        const float *pQuantFwdTable) {
    if (const KroStatus status = checkBlock(pSrc, pDst, srcStep, pQuantFwdTable)) return status;
    float b[64];
    // The step counts bytes, not samples, so rowAt finds the row before the column index applies.
    // 2048 centres 12-bit samples: 0..4095 become -2048..2047.
    for (int i = 0; i < 64; i++) b[i] = anyAddress(rowAt(pSrc, srcStep, i / 8))[i % 8].v - 2048.f;
    DCT8x8Fwd32f(b);
    for (int i = 0; i < 64; i++) {
        const float c = b[i] * anyAddress(pQuantFwdTable)[i].v;
        // Limited before the conversion to 16 bits. A NaN fails the first comparison and becomes
        // -32768.
        anyAddress(pDst)[i].v = roundNearest(c > -32768 ? c < 32767 ? c : 32767 : -32768);
    }
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantInv8x8LS_JPEG_16s16u_C1R(const int16_t *pSrc, uint16_t *pDst, int32_t dstStep,
                                                        const float *pQuantInvTable) {
    if (const KroStatus status = checkBlock(pSrc, pDst, dstStep, pQuantInvTable)) return status;
    float b[64];
    for (int i = 0; i < 64; i++) b[i] = anyAddress(pSrc)[i].v * anyAddress(pQuantInvTable)[i].v;
    DCT8x8Inv32f(b);
    // Limited before the conversion, which would turn what is too large for an integer into the smallest. q0 rounds,
    // the others drop the fraction.
    for (int i = 0; i < 64; i++) {
        // A NaN fails v > 0 and becomes 0.
        const float v = b[i] + 2048.f, limited = v > 0 ? v < 4095 ? v : 4095 : 0;
        anyAddress(rowAt(pDst, dstStep, i / 8))[i % 8].v =
            kWide ? roundNearest(limited) : static_cast<int32_t>(limited);
    }
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

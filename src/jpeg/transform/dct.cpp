// Blocks of 8x8 samples to quantised coefficients and back.
#include "jpeg/transform/dct_float.h"
#include "simd/registers.h"
#if KRO_SIMD
#include "jpeg/transform/dct_lanes.h"
#else
#include "jpeg/transform/dct_generic.h"
#endif

namespace kro::KRO_VARIANT {

using namespace jpeg;

namespace {

// Callers choose by address: from odd ones, q1 to q6 round and saturate as q0 always does.
template <class... P>
bool isExact(const P *...p) {
    return kVariant == 0 || (... | reinterpret_cast<uintptr_t>(p)) & 1;
}

KroStatus checkBlock(const void *pSrc, const void *pDst, int32_t step, const void *pTable) {
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    if (step < 1) return kroStatusBadStep;
    return pTable ? kroStatusOk : kroStatusNullPointer;
}

}  // namespace

KroStatus KRO_CALL kroiDCTQuantFwd8x8LS_JPEG_8u16s_C1R(const uint8_t *pSrc, int32_t srcStep, int16_t *pDst,
                                                       const uint16_t *pQuantFwdTable) {
    if (const KroStatus status = checkBlock(pSrc, pDst, srcStep, pQuantFwdTable)) return status;
    Block b = loadSamples(pSrc, srcStep);
    forward(b);
    quantise(b, pQuantFwdTable);
    storeBlock(b, pDst);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantFwd8x8_JPEG_16s_C1(const int16_t *pSrc, int16_t *pDst, const uint16_t *pQuantFwdTable) {
    if (anyNull(pSrc, pDst, pQuantFwdTable)) return kroStatusNullPointer;
    Block b = loadBlock(pSrc);
    forward(b);
    quantise(b, pQuantFwdTable);
    storeBlock(b, pDst);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantFwd8x8_JPEG_16s_C1I(int16_t *pSrcDst, const uint16_t *pQuantFwdTable) {
    return kroiDCTQuantFwd8x8_JPEG_16s_C1(pSrcDst, pSrcDst, pQuantFwdTable);
}

KroStatus KRO_CALL kroiQuantFwd8x8_JPEG_16s_C1I(int16_t *pSrcDst, const uint16_t *pQuantFwdTable) {
    if (anyNull(pSrcDst, pQuantFwdTable)) return kroStatusNullPointer;
    auto *v = anyAddress(pSrcDst);
    const auto *t = anyAddress(pQuantFwdTable);
    if (isExact(pSrcDst, pQuantFwdTable))
        for (int i = 0; i < 64; i++) v[i].v = quantised(v[i].v, t[i].v);
    else
        for (int i = 0; i < 64; i++) v[i].v = saturate<int16_t>(((v[i].v * (t[i].v >> 1) >> 13) + 1) >> 1);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiQuantInv8x8_JPEG_16s_C1I(int16_t *pSrcDst, const uint16_t *pQuantInvTable) {
    if (anyNull(pSrcDst, pQuantInvTable)) return kroStatusNullPointer;
    storeBlock(dequantise(pSrcDst, pQuantInvTable, isExact(pSrcDst, pQuantInvTable)), pSrcDst);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantInv8x8_JPEG_16s_C1(const int16_t *pSrc, int16_t *pDst, const uint16_t *pQuantInvTable) {
    if (anyNull(pSrc, pDst, pQuantInvTable)) return kroStatusNullPointer;
    Block b = dequantise(pSrc, pQuantInvTable, isExact(pSrc, pDst, pQuantInvTable));
    inverse(b);
    storeBlock(b, pDst);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantInv8x8_JPEG_16s_C1I(int16_t *pSrcDst, const uint16_t *pQuantInvTable) {
    return kroiDCTQuantInv8x8_JPEG_16s_C1(pSrcDst, pSrcDst, pQuantInvTable);
}

KroStatus KRO_CALL kroiDCTQuantInv8x8LS_JPEG_16s8u_C1R(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep,
                                                       const uint16_t *pQuantInvTable) {
    if (const KroStatus status = checkBlock(pSrc, pDst, dstStep, pQuantInvTable)) return status;
    Block b = dequantise(pSrc, pQuantInvTable, kVariant == 6);
    inverse(b);
    storeSamples(b, pDst, dstStep);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantInv8x8LS_1x1_JPEG_16s8u_C1R(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep,
                                                           const uint16_t *pQuantInvTable) {
    if (const KroStatus status = checkBlock(pSrc, pDst, dstStep, pQuantInvTable)) return status;
    const int32_t mean = (load<int16_t>(pSrc) * load<uint16_t>(pQuantInvTable) >> 3) + 128;
    const uint8_t sample = saturate<uint8_t>(kVariant == 0 ? mean : static_cast<int16_t>(mean));
    for (int i = 0; i < 64; i++) rowAt(pDst, dstStep, i / 8)[i % 8] = sample;
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantInv8x8LS_2x2_JPEG_16s8u_C1R(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep,
                                                           const uint16_t *pQuantInvTable) {
    if (const KroStatus status = checkBlock(pSrc, pDst, dstStep, pQuantInvTable)) return status;
    Block b = dequantise(pSrc, pQuantInvTable, false);
    inverseCorner<2>(b);
    storeSamples(b, pDst, dstStep);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantInv8x8LS_4x4_JPEG_16s8u_C1R(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep,
                                                           const uint16_t *pQuantInvTable) {
    if (const KroStatus status = checkBlock(pSrc, pDst, dstStep, pQuantInvTable)) return status;
    Block b = dequantise(pSrc, pQuantInvTable, false);
    inverseCorner<4>(b);
    storeSamples(b, pDst, dstStep);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantInv8x8To2x2LS_JPEG_16s8u_C1R(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep,
                                                            const uint16_t *pQuantInvTable) {
    if (const KroStatus status = checkBlock(pSrc, pDst, dstStep, pQuantInvTable)) return status;
    storeMeans<2>(dequantise(pSrc, pQuantInvTable, false), pDst, dstStep);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantInv8x8To4x4LS_JPEG_16s8u_C1R(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep,
                                                            const uint16_t *pQuantInvTable) {
    if (const KroStatus status = checkBlock(pSrc, pDst, dstStep, pQuantInvTable)) return status;
    storeMeans<4>(dequantise(pSrc, pQuantInvTable, false), pDst, dstStep);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantFwd8x8LS_JPEG_16u16s_C1R(const uint16_t *pSrc, int32_t srcStep, int16_t *pDst,
                                                        const float *pQuantFwdTable) {
    if (const KroStatus status = checkBlock(pSrc, pDst, srcStep, pQuantFwdTable)) return status;
    forward12(pSrc, srcStep, pDst, pQuantFwdTable);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDCTQuantInv8x8LS_JPEG_16s16u_C1R(const int16_t *pSrc, uint16_t *pDst, int32_t dstStep,
                                                        const float *pQuantInvTable) {
    if (const KroStatus status = checkBlock(pSrc, pDst, dstStep, pQuantInvTable)) return status;
    inverse12(pSrc, pDst, dstStep, pQuantInvTable);
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

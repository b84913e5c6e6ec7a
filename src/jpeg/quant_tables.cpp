/*
 * Turns a JPEG quantisation table of 64 byte-sized steps, kept in zigzag order, into the tables
 * that the transforms multiply by. A quality first rescales the steps in place; separate calls
 * then derive reciprocals for the forward way and plain 16-bit steps for the way back, both in row
 * order. Rescaling must therefore come before either derivation.
 */
#include <cstring>

#include "core/variant.h"

namespace kro::KRO_VARIANT {

namespace {

// The place of each coefficient in the zigzag.
constexpr uint8_t kZigzagIndex[64] = {0,  1,  5,  6,  14, 15, 27, 28, 2,  4,  7,  13, 16, 26, 29, 42,
                                      3,  8,  12, 17, 25, 30, 41, 43, 9,  11, 18, 24, 31, 40, 44, 53,
                                      10, 19, 23, 32, 39, 45, 52, 54, 20, 22, 33, 38, 46, 51, 55, 60,
                                      21, 34, 37, 47, 50, 56, 59, 61, 35, 36, 48, 49, 57, 58, 62, 63};

}  // namespace

KroStatus KRO_CALL kroiQuantFwdRawTableInit_JPEG_8u(uint8_t *pQuantRawTable, int32_t quality) {
    if (!pQuantRawTable) return kroStatusNullPointer;
    if (quality < 1) return kroStatusBadArgument;
    // Quality 50 gives 100 percent, 75 gives 50, and 100 or more gives 0, which makes every step
    // 1.
    const int scale = quality < 50 ? 5000 / quality : quality < 100 ? 200 - 2 * quality : 0;
    for (int i = 0; i < 64; i++) {
        const int step = (pQuantRawTable[i] * scale + 50) / 100;
        pQuantRawTable[i] = step ? saturate<uint8_t>(step) : 1;
    }
    return kroStatusOk;
}

KroStatus KRO_CALL kroiQuantFwdTableInit_JPEG_8u16u(const uint8_t *pQuantRawTable, uint16_t *pQuantFwdTable) {
    if (anyNull(pQuantRawTable, pQuantFwdTable)) return kroStatusNullPointer;
    KroStatus status = kroStatusOk;
    uint16_t table[64];  // the two may overlap
    for (int i = 0; i < 64; i++) {
        const int step = pQuantRawTable[kZigzagIndex[i]];
        if (!step) status = kroStatusDivideByZero;
        // Rounded 32768 / step: 16 gives 2048. A zero step gets 65535, and the loop still fills
        // the whole table before the status reports it.
        table[i] = step ? (32768 + step / 2) / step : 65535;
    }
    std::memcpy(pQuantFwdTable, table, sizeof table);
    return status;
}

KroStatus KRO_CALL kroiQuantInvTableInit_JPEG_8u16u(const uint8_t *pQuantRawTable, uint16_t *pQuantInvTable) {
    if (anyNull(pQuantRawTable, pQuantInvTable)) return kroStatusNullPointer;
    uint16_t table[64];
    for (int i = 0; i < 64; i++) table[i] = pQuantRawTable[kZigzagIndex[i]];
    std::memcpy(pQuantInvTable, table, sizeof table);
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

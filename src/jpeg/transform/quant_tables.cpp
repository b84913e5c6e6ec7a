#include <cstring>

#include "jpeg/zigzag.h"

namespace kro::KRO_VARIANT {

using namespace jpeg;

KroStatus KRO_CALL kroiQuantFwdRawTableInit_JPEG_8u(uint8_t *pQuantRawTable, int32_t quality) {
    if (!pQuantRawTable) return kroStatusNullPointer;
    if (quality < 1) return kroStatusBadArgument;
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
        const int step = pQuantRawTable[i];
        if (!step) status = kroStatusDivideByZero;
        table[ZigzagToNaturalIndex[i]] = step ? (32768 + step / 2) / step : 65535;
    }
    std::memcpy(pQuantFwdTable, table, sizeof table);
    return status;
}

KroStatus KRO_CALL kroiQuantInvTableInit_JPEG_8u16u(const uint8_t *pQuantRawTable, uint16_t *pQuantInvTable) {
    if (anyNull(pQuantRawTable, pQuantInvTable)) return kroStatusNullPointer;
    uint16_t table[64];
    for (int i = 0; i < 64; i++) table[ZigzagToNaturalIndex[i]] = pQuantRawTable[i];
    std::memcpy(pQuantInvTable, table, sizeof table);
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

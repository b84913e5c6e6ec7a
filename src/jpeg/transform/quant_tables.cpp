/*
 * Scales a raw table of 64 steps by quality, then derives from it the table of multipliers for
 * dequantising or the table of reciprocals for quantising.
 */
#include "core/variant.h"
#include "jpeg/transform/routines.h"

namespace kro::KRO_VARIANT {

KroStatus KRO_CALL kroiQuantFwdRawTableInit_JPEG_8u(uint8_t *pQuantRawTable, int32_t quality) {
    if (!pQuantRawTable) return kroStatusNullPointer;
    if (quality < 1) return kroStatusBadArgument;
    // Quality 25 gives 200 percent, 75 gives 50, and 100 or more gives 0, which turns every step
    // into 1.
    const int scale = quality < 50 ? 5000 / quality : quality < 100 ? 200 - 2 * quality : 0;
    for (int i = 0; i < 64; i++) {
        const int step = (pQuantRawTable[i] * scale + 50) / 100;
        // A step of 0 would later be a zero divisor when the reciprocals are formed.
        pQuantRawTable[i] = step ? saturate<uint8_t>(step) : 1;
    }
    return kroStatusOk;
}

KroStatus KRO_CALL kroiQuantInvTableInit_JPEG_8u16u(const uint8_t *pQuantRawTable, uint16_t *pQuantInvTable) {
    if (anyNull(pQuantRawTable, pQuantInvTable)) return kroStatusNullPointer;
    uint16_t steps[64];  // the two tables may overlap
    WidenRoi8u16u(pQuantRawTable, 8, steps, 16, 8, 8);
    return ZigzagToNatural16u(steps, pQuantInvTable);
}

KroStatus KRO_CALL kroiQuantFwdTableInit_JPEG_8u16u(const uint8_t *pQuantRawTable, uint16_t *pQuantFwdTable) {
    const KroStatus status = kroiQuantInvTableInit_JPEG_8u16u(pQuantRawTable, pQuantFwdTable);
    // Works on the reordered steps in place; a step of 16 becomes 32768 / 16 = 2048.
    return status ? status : ScaledReciprocalInPlace16u(32768, pQuantFwdTable, 64);
}

}  // namespace kro::KRO_VARIANT

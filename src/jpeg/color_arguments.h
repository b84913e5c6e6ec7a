// Argument checks that the colour conversions share.
#pragma once

#include "core/variant.h"

namespace kro::KRO_VARIANT {

template <class T>
inline bool anyNullOf(T *const *planes, int count) {
    if (!planes) return true;
    for (int i = 0; i < count; i++)
        if (!planes[i]) return true;
    return false;
}

inline KroStatus checkImage(bool null, int32_t srcStep, int32_t dstStep, ImageSize size) {
    if (null) return kroStatusNullPointer;
    if (srcStep < 1 || dstStep < 1) return kroStatusBadStep;
    return size.width < 1 || size.height < 1 ? kroStatusBadSize : kroStatusOk;
}

// For the functions that take images upside down too, and no narrower ones than two pixels. planeSteps: of the three
// YCbCr planes.
inline KroStatus checkEitherWay(bool null, int32_t pixelStep, const int32_t *planeSteps, ImageSize size) {
    if (null) return kroStatusNullPointer;
    if (size.width < 2 || size.height < 1) return kroStatusBadSize;
    return pixelStep && planeSteps[0] && planeSteps[1] && planeSteps[2] ? kroStatusOk : kroStatusBadStep;
}

}  // namespace kro::KRO_VARIANT

#include "image/resize/antialias.h"

#include "image/resize/resamplers.h"

namespace kro::KRO_VARIANT {

using namespace resize;

namespace {

template <int C>
KroStatus antialiasBytes(const ResizeCall &call) {
    const auto filter = [&](const Axis &axis) {
        return Antialiasing(axis, curveOf(call.interpolation), curveRadius(call.interpolation));
    };
    const Image<uint8_t> dst = destination<uint8_t>(call);
    WorkBuffer work(call.pBuffer, call.bufferSize);
    return resizeAntialiased<Interleaved<C>>(source<uint8_t>(call), dst, filter(xAxis(call)), filter(yAxis(call)),
                                             work);
}

}  // namespace

KroStatus ResizeSqrPixelAntialias(const ResizeCall &call) {
    return (call.channels == 1 ? antialiasBytes<1> : call.channels == 3 ? antialiasBytes<3> : antialiasBytes<4>)(call);
}

}  // namespace kro::KRO_VARIANT

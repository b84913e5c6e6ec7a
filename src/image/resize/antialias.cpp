#include "image/resize/antialias.h"

#include "image/resize/plain_kernels.h"

namespace kro::KRO_VARIANT {

using namespace resize;

namespace {

template <int C>
KroStatus antialiasBytes(const ResizeCall &call) {
    const auto axis = [&](const Axis &a) {
        return AntialiasAxis(a, antialiasCurve<uint8_t>(call.interpolation), curveRadius(call.interpolation));
    };
    WorkBuffer work(call.pBuffer, call.bufferSize);
    return ResizeAntialiasKernel8u<C>(source<uint8_t>(call), destination<uint8_t>(call), axis(xAxis(call)),
                                      axis(yAxis(call)), work);
}

}  // namespace

KroStatus ResizeSqrPixelAntialias(const ResizeCall &call) {
    if (call.dstWidth < 1 || call.dstHeight < 1) return kroStatusBadSize;
    if (!antialiasCurve<uint8_t>(call.interpolation)) return kroStatusOk;
    if (call.planar) return resizePlanes(call, ResizeSqrPixelAntialias);
    switch (call.dataType) {
        case kResize8u:
            if (call.channels != call.pixelStride) return ResizeAntialiasKernel<uint8_t>(call);
            return (call.channels == 1   ? antialiasBytes<1>
                    : call.channels == 3 ? antialiasBytes<3>
                                         : antialiasBytes<4>)(call);
        case kResize16u:
            return ResizeAntialiasKernel<uint16_t>(call);
        case kResize32f:
            return ResizeAntialiasKernel<float>(call);
        case kResize16s:
            return ResizeAntialiasKernel<int16_t>(call);
        case kResize64f:
            return ResizeAntialiasKernel<double>(call);
    }
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT

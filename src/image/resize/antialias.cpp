/*
 * Chooses the kernel for an antialiased resize. Empty destinations are refused before anything
 * else, and a method without a curve ends the call with kroStatusOk. Planar images are handed on
 * plane by plane; of the rest, tightly packed bytes take the eight-row kernel and others the plain
 * one for their sample type.
 */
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
    // Bytes with a gap between pixels, such as 3 channels at a stride of 4, fall through to the
    // plain kernel, which steps by pixelStride.
    if (call.dataType == kResize8u && call.channels == call.pixelStride)
        return (call.channels == 1   ? antialiasBytes<1>
                : call.channels == 3 ? antialiasBytes<3>
                                     : antialiasBytes<4>)(call);
    if (call.dataType == kResize64f) return ResizeAntialiasKernel<double>(call);
    return withSample(call, [&](auto sample) { return ResizeAntialiasKernel<decltype(sample)>(call); });
}

}  // namespace kro::KRO_VARIANT

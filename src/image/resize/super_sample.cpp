/*
 * Averages the source under each destination pixel, sending bytes in gapless pixels to the kernels
 * that make eight rows at once and other calls to a plain routine for their sample type.
 */
#include "image/resize/super_sample.h"

namespace kro::KRO_VARIANT::resize {

namespace {

template <class T>
KroStatus averageSamples(const ResizeCall &call) {
    return ResizeSuperSample(source<T>(call), destination<T>(call), boxesOf(xAxis(call)), boxesOf(yAxis(call)),
                             call.pixelStride, call.channels, call.factorProduct);
}

template <int C>
KroStatus averageBytes(const ResizeCall &call) {
    // The fast square-block path needs factorProduct times the box's area to be exactly 1, as 0.25
    // is for 2 by 2.
    return ResizeSuperSample8u<Interleaved<C>>(source<uint8_t>(call), destination<uint8_t>(call), boxesOf(xAxis(call)),
                                               boxesOf(yAxis(call)), call.factorProduct);
}

}  // namespace

KroStatus superSample(const ResizeCall &call) {
    // Three channels spaced four apart fail this test, since the byte kernels step by the channel
    // count alone.
    if (call.dataType == kResize8u && call.channels == call.pixelStride)
        return (call.channels == 1 ? averageBytes<1> : call.channels == 3 ? averageBytes<3> : averageBytes<4>)(call);
    return withSample(call, [&](auto sample) { return averageSamples<decltype(sample)>(call); });
}

}  // namespace kro::KRO_VARIANT::resize

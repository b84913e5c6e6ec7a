// Every method without antialiasing. Bytes have engines of their own, written with vectors.
#include "image/resize/interpolate.h"
#include "image/resize/linear.h"
#include "image/resize/nearest.h"
#include "image/resize/whole_ratios.h"

namespace kro::KRO_VARIANT {

using namespace resize;

namespace {

// Cubics and Lanczos. In q0 sums are doubles, which no vectors speed up: there the plain kernels are as good.
template <class L, class Rule>
KroStatus interpolateBytes(const ResizeCall &call, [[maybe_unused]] WorkBuffer &work) {
    if constexpr (kWide)
        return resizeThroughTable(call);
    else
        return resizeInterpolated<L, Rule>(source<uint8_t>(call), destination<uint8_t>(call), xAxis(call), yAxis(call),
                                           weightBuilderOf(call.interpolation), work);
}

template <int C>
KroStatus resizeBytes(const ResizeCall &call) {
    using L = Interleaved<C>;
    const Axis x = xAxis(call), y = yAxis(call);
    const Image<const uint8_t> src = source<uint8_t>(call);
    const Image<uint8_t> dst = destination<uint8_t>(call);
    const Grid across(x), down(y);
    const auto copy = [&] {
        if (!takeGrid<C>(src, dst, across, down, false)) resizeNearest<L>(src, dst, x, y);
        return kroStatusOk;
    };
    // Between four pixels linear interpolation is their mean. Super-sampling rounds it alike: halves up.
    const auto average = [&] {
        ResizeCall boxes = call;
        boxes.factorProduct = 0.25;
        return superSample(boxes);
    };
    WorkBuffer work(call.pBuffer, call.bufferSize);
    switch (call.interpolation) {
        case kroInterNearest:
            return copy();
        case kroInterLinear:
            // Whole ratios are simpler. Where every position is the centre of a pixel, as at the factors 1, 1/3 and
            // 1/5, pixels are copied; where all lie between four, as at 1/2 and 1/4, these are averaged.
            if (across.fraction == 0 && down.fraction == 0) return copy();
            if (across.fraction == 0.5 && down.fraction == 0.5) {
                if (x.scale == 2 && y.scale == 2) return average();
                if (takeGrid<C>(src, dst, across, down, true)) return kroStatusOk;
            }
            return resizeLinear<L, LinearBytes>(src, dst, x, y, work);
        case kroInterCubic:
        case kroInterCubicBSpline:
        case kroInterCubicCatmullRom:
        case kroInterCubicB05C03:
            return interpolateBytes<L, Cubic>(call, work);
        case kroInterLanczos:
            return interpolateBytes<L, Lanczos>(call, work);
        default:
            return kroStatusOk;
    }
}

}  // namespace

KroStatus ResizeSqrPixelMain(const ResizeCall &call) {
    if (call.planar) return resizePlanes(call, ResizeSqrPixelMain);
    if (call.interpolation == kroInterSuper) return superSample(call);
    if (call.dataType != kResize8u || call.pixelStride != call.channels) return resizeThroughTable(call);
    return (call.channels == 1 ? resizeBytes<1> : call.channels == 3 ? resizeBytes<3> : resizeBytes<4>)(call);
}

extern const Resamplers resamplerTable = {ResizeSqrPixelMain, ResizeSqrPixelAntialias, ResizeRowKernelTable};

}  // namespace kro::KRO_VARIANT

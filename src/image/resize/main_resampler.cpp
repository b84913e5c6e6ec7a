// Every method without antialiasing.
#include "image/resize/interpolate.h"
#include "image/resize/linear.h"
#include "image/resize/nearest.h"
#include "image/resize/resamplers.h"
#include "image/resize/super_sample.h"

namespace kro::KRO_VARIANT {

using namespace resize;

namespace {

template <int C>
KroStatus resizeBytes(const ResizeCall &call) {
    using L = Interleaved<C>;
    const Axis x = xAxis(call), y = yAxis(call);
    const Image<const uint8_t> src = source<uint8_t>(call);
    const Image<uint8_t> dst = destination<uint8_t>(call);
    const int32_t method = call.interpolation;
    WorkBuffer work(call.pBuffer, call.bufferSize);
    // Linear interpolation copies pixels where every position is the centre of one, as at the factors 1, 1/3 and 1/5.
    // It takes the mean of four where all lie between them, as at 1/2 and 1/4.
    const Grid across(x), down(y);
    const double fraction = method == kroInterLinear && across.fraction == down.fraction ? across.fraction : -1;
    if (method == kroInterNearest || fraction == 0) {
        if (!takeGrid<C>(src, dst, across, down, false)) resizeNearest<L>(src, dst, x, y);
        return kroStatusOk;
    }
    const auto boxes = [](const Axis &a) { return BoxAxis{a.begin * a.scale + a.shift, a.scale, a.size, a.count}; };
    if (method == kroInterSuper) return superSample<L, BoxBytes>(src, dst, boxes(x), boxes(y), call.factorProduct);
    if (fraction == 0.5) {
        if (x.scale == 2 && y.scale == 2) return superSample<L, BoxBytes>(src, dst, boxes(x), boxes(y), 0.25);
        if (takeGrid<C>(src, dst, across, down, true)) return kroStatusOk;
    }
    if (method == kroInterLinear) return resizeLinear<L, LinearBytes>(src, dst, x, y, work);
    if (method == kroInterLanczos)
        return resizeInterpolated<L, Interpolation<6>>(src, dst, {x, nullptr}, {y, nullptr}, work);
    return resizeInterpolated<L, Interpolation<4>>(src, dst, {x, kernelOf(method)}, {y, kernelOf(method)}, work);
}

}  // namespace

KroStatus ResizeSqrPixelMain(const ResizeCall &call) {
    return (call.channels == 1 ? resizeBytes<1> : call.channels == 3 ? resizeBytes<3> : resizeBytes<4>)(call);
}

extern const Resamplers resamplerTable;
const Resamplers resamplerTable = {ResizeSqrPixelMain, ResizeSqrPixelAntialias, nullptr};

}  // namespace kro::KRO_VARIANT

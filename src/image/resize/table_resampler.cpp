// Resizing of any samples: tables of positions and weights for both axes, the frame of pixels with taps outside the
// image, then the inside through a kernel of ResizeRowKernelTable.
#include "image/resize/borders.h"
#include "image/resize/nearest.h"
#include "image/resize/weights.h"

namespace kro::KRO_VARIANT::resize {

namespace {

// Where the table's kernels of a method begin: one for each sample type, first those for interleaved channels, then
// those for one. Nearest has more for four channels.
constexpr int kNearestSlots = 0, kLinearSlots = 23, kCubicSlots = 39, kLanczosSlots = 55;

// For example, linear with data type 2 and one channel gives 23 + 2 + 4 = 29, the float kernel for
// single channels.
ResizeTableKernel kernelAt(int slots, const ResizeCall &call) {
    return ResizeRowKernelTable[slots + call.dataType + (call.channels == 1 ? 4 : 0)];
}

template <class T>
KroStatus copyNearest(const ResizeCall &call) {
    const Axis x = xAxis(call), y = yAxis(call);
    int32_t *columns, *rows;
    WorkBuffer work(call.pBuffer, call.bufferSize);
    if (!work.arrays(columns, x.count, rows, y.count)) return kroStatusNoMemory;
    // The kernel adds these to a pointer to samples, so they count samples, while the rows stay
    // row numbers that it multiplies by the step.
    for (int i = 0; i < x.count; i++) columns[i] = nearestPixel(x, i) * call.pixelStride;
    for (int i = 0; i < y.count; i++) rows[i] = nearestPixel(y, i);
    ResizeBlock block = {};
    block.src = call.pSrc;
    block.srcStep = call.srcStep;
    block.dst = destination<T>(call).origin;
    block.dstStep = call.dstStep;
    block.width = x.count;
    block.height = y.count;
    block.rowIndex = rows;
    block.colOffsets = columns;
    block.pixelStride = call.pixelStride;
    // The four-channel kernels start 8 slots on. kernelAt adds its 4 for one channel only, so the
    // two shifts never meet.
    kernelAt(kNearestSlots + (call.channels == 4 ? 8 : 0), call)(block);
    return kroStatusOk;
}

// Fills the tables of an axis. `buildWeights` is for the methods with more than two taps.
template <class Rule, class Weight>
void fill(Positions<Weight> &positions, const Axis &axis, WeightBuilder *buildWeights) {
    constexpr int taps = Rule::taps;
    for (int i = 0; i < axis.count; i++) {
        // The fraction is taken before the pixel is clamped, so it stays below 1 even for
        // positions far outside the image.
        const double position = axis.centre(i, 0.5), before = std::floor(position), fraction = position - before;
        const int pixel = static_cast<int>(clamp(before, -1.0, axis.size - 1.0));
        positions.pixels[i] = pixel;
        // Counts positions with a tap outside. With four taps on ten pixels these are pixels below
        // 1 and above 7. The caller takes both counts as runs at the ends of the axis, so pixels
        // must not fall as i grows.
        positions.before += pixel < taps / 2 - 1;
        positions.after += pixel > axis.size - 1 - taps / 2;
        Weight *const weights = positions.weights + ptrdiff_t{i} * positions.weightsEach;
        if constexpr (taps > 2) {
            const auto way = static_cast<float>(fraction);
            // Called without a null check: every rule with more than two taps must come with a
            // builder.
            buildWeights(&way, 1, weights);
        } else if constexpr (std::is_integral_v<Weight>) {
            // The small addend keeps a product just under a whole number from losing a unit when
            // it is cut off. The first weight is the remainder, so both add up to exactly `one`.
            const int second = static_cast<int>(fraction * LinearQ14::one + 1e-7);
            weights[0] = static_cast<Weight>(LinearQ14::one - second);
            // Where an entry holds a single weight, this overwrites the first and only the second
            // is kept.
            weights[positions.weightsEach - 1] = static_cast<Weight>(second);
        } else {
            weights[0] = static_cast<Weight>(fraction);
        }
    }
}

template <class T, class Rule>
KroStatus interpolate(const ResizeCall &call, int slots, WeightBuilder *buildWeights = nullptr) {
    using Weight = typename Rule::template Weight<T>;
    const int stride = call.pixelStride, channels = call.channels;
    Positions<Weight> x(xAxis(call), Rule::columnWeights), y(yAxis(call), Rule::rowWeights);
    typename Rule::template Value<T> *rows;
    WorkBuffer work(call.pBuffer, call.bufferSize);
    // The last array is the kernel's ring: as many filtered rows as there are taps, each of the
    // full destination width.
    if (!work.arrays(x.pixels, x.count, y.pixels, y.count, x.weights, uint64_t(x.count) * x.weightsEach, y.weights,
                     uint64_t(y.count) * y.weightsEach, rows, uint64_t(x.count) * channels * Rule::taps))
        return kroStatusNoMemory;
    fill<Rule>(x, xAxis(call), buildWeights);
    fill<Rule>(y, yAxis(call), buildWeights);

    const Image<const T> src = source<T>(call);
    const Image<T> dst = destination<T>(call);
    if constexpr (Rule::taps == 2)
        ResizeLinearBorder(src, dst, x, y, stride, channels);
    else
        (Rule::taps == 4 ? ResizeCubicBorder<T> : ResizeLanczosBorder<T>)(src, dst, x, y, stride, channels);

    // From here on the kernel's offsets in samples. This has to follow the border call, which gets
    // pixel numbers and the stride separately.
    for (int i = 0; i < x.count; i++) x.pixels[i] *= stride;
    ResizeBlock inside = {};
    inside.src = call.pSrc;
    inside.srcStep = call.srcStep;
    // Only the destination moves past the frame. The source stays at its origin, since the tables
    // hold positions counted from there.
    inside.dst = dst.row(y.before) + ptrdiff_t{stride} * x.before;
    inside.dstStep = call.dstStep;
    // May be zero or negative on small images: with six taps on four pixels, pixel 1 counts both
    // as before and as after. The kernel then returns at once.
    inside.width = x.count - x.before - x.after;
    inside.height = y.count - y.before - y.after;
    inside.rowIndex = y.pixels + y.before;
    inside.colOffsets = x.pixels + x.before;
    inside.rowWeights = y.weightsOf(y.before);
    inside.colWeights = x.weightsOf(x.before);
    inside.rowBuffers = rows;
    inside.pixelStride = stride;
    inside.channels = channels;
    kernelAt(slots, call)(inside);
    return kroStatusOk;
}

// The linear rule chosen here must match the one in the table's slots, because the kernel reads
// the weights as its own rule's type.
template <class T>
KroStatus resizeSamples(const ResizeCall &call) {
    using Linear = std::conditional_t<std::is_same_v<T, uint8_t>, LinearQ14, LinearFloat>;
    switch (call.interpolation) {
        case kroInterNearest:
            return copyNearest<T>(call);
        case kroInterLinear:
            return interpolate<T, Linear>(call, kLinearSlots);
        case kroInterCubic:
        case kroInterCubicBSpline:
        case kroInterCubicCatmullRom:
        case kroInterCubicB05C03:
            // The four cubics share their kernels and differ only in the weights built here.
            return interpolate<T, Cubic>(call, kCubicSlots, weightBuilderOf(call.interpolation));
        case kroInterLanczos:
            return interpolate<T, Lanczos>(call, kLanczosSlots, BuildLanczosWeights);
        default:
            return kroStatusOk;
    }
}

}  // namespace

// The sample passed in serves only for its type, which selects the instance.
KroStatus resizeThroughTable(const ResizeCall &call) {
    return withSample(call, [&](auto sample) { return resizeSamples<decltype(sample)>(call); });
}

}  // namespace kro::KRO_VARIANT::resize

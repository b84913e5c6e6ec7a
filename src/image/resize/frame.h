// What the resizers share: layouts, the mapping along an axis, work memory, rings of filtered rows.
#pragma once

#include "core/memory.h"
#include "image/common/images.h"
#include "image/resize/resamplers.h"
#include "kro/images.h"

namespace kro::KRO_VARIANT::resize {

using namespace image;

// Layouts. A row is a sequence of elements: samples that are resized together, as they have one position.
template <int C>
struct Interleaved {
    static constexpr int channels = C, samples = C;  // samples of an element and of a pixel
    // Samples from element i of a row to its neighbour of the same kind.
    static constexpr int distance(ptrdiff_t) { return C; }
};

// Pairs of pixels, Y0 U Y1 V. Luma is resized by pixels, chroma by pairs: each sample is an element.
struct Packed422 {
    static constexpr int channels = 1, samples = 2;
    static constexpr int distance(ptrdiff_t i) { return i & 1 ? 4 : 2; }
};

template <class T>
inline T least(T a, T b) {
    return a < b ? a : b;
}

template <class T>
constexpr T roundedUp(T v, int multiple) {
    return (v + multiple - 1) / multiple * multiple;
}

template <class T>
inline T clamp(T v, T low, T high) {
    return v < low ? low : v > high ? high : v;
}

// Calls make(i) for runs from 0 to `count`, which is one run at least. The last one may overlap the one before.
template <ptrdiff_t run, class Make>
[[gnu::always_inline]] inline void forEachRun(ptrdiff_t count, Make make) {
    for (ptrdiff_t i = 0; i < count - run; i += run) make(i);
    make(count - run);
}

// Of a source row or column. They are counted in 32 bits, and taps up to 2^24 pixels outside the image as well.
constexpr int32_t kMostSamples = INT32_MAX - (1 << 24);

// One direction of a resize.
struct Axis {
    int begin, count;     // the destination pixels that are written
    int size;             // source pixels of the whole image
    double scale, shift;  // position in the source = scale * position in the destination + shift

    // Where the centre of pixel begin + i lies in the source, less an offset.
    double centre(int i, double offset = 0) const { return (begin + i + 0.5) * scale + (shift - offset); }
};

inline Axis xAxis(const ResizeCall &call) {
    return {call.dstX, call.dstWidth, call.srcWidth, call.invXFactor, call.invXShift};
}
inline Axis yAxis(const ResizeCall &call) {
    return {call.dstY, call.dstHeight, call.srcHeight, call.invYFactor, call.invYShift};
}

// Calls f with a sample of the call's type. Doubles aren't among them: only antialiasing knows these.
template <class F>
KroStatus withSample(const ResizeCall &call, F f) {
    switch (call.dataType) {
        case kResize8u:
            return f(uint8_t());
        case kResize16u:
            return f(uint16_t());
        case kResize32f:
            return f(float());
        case kResize16s:
            return f(int16_t());
        default:
            return kroStatusOk;
    }
}

// ResizeSqrPixelMain for all samples and layouts but those that have faster ways, without super-sampling.
KroStatus resizeThroughTable(const ResizeCall &call);

// ResizeSqrPixelMain for super-sampling, without planes.
KroStatus superSample(const ResizeCall &call);

// Resizes each plane as an image of one channel.
inline KroStatus resizePlanes(const ResizeCall &call, KroStatus (*resize)(const ResizeCall &)) {
    ResizeCall plane = call;
    plane.pixelStride = plane.channels = 1;
    plane.planar = false;
    for (int i = 0; i < call.channels; i++) {
        plane.pSrc = static_cast<const void *const *>(call.pSrc)[i];
        plane.pDst = static_cast<void *const *>(call.pDst)[i];
        const KroStatus status = resize(plane);
        if (status != kroStatusOk) return status;
    }
    return kroStatusOk;
}

// The images of a call without planes; the destination begins at the rectangle.
template <class T>
inline Image<const T> source(const ResizeCall &call) {
    return {static_cast<const T *>(call.pSrc), call.srcStep};
}
template <class T>
inline Image<T> destination(const ResizeCall &call) {
    T *const origin = static_cast<T *>(call.pDst) + ptrdiff_t{call.pixelStride} * call.dstX;
    return {rowAt(origin, call.dstStep, call.dstY), call.dstStep};
}

// The memory of one call: the caller's buffer, or a block of its own where the buffer is too small.
class WorkBuffer {
  public:
    static constexpr int kAlignment = kVariant < 5 ? 16 : 32;

    WorkBuffer(void *buffer, size_t size) : next(static_cast<char *>(buffer)), room(size) {}
    ~WorkBuffer() { FreeBuffer(own); }
    WorkBuffer(const WorkBuffer &) = delete;
    WorkBuffer &operator=(const WorkBuffer &) = delete;

    // Makes arrays: pointers, each followed by its length. False when there is no memory. For one use only.
    template <class... Arrays>
    bool arrays(Arrays &&...list) {
        const uint64_t size = kAlignment + sizeOf(list...);
        if (size > room) {
            if (size > INT32_MAX) return false;
            next = static_cast<char *>(own = AllocBuffer(size));
            if (!own) return false;
        }
        next += -reinterpret_cast<uintptr_t>(next) % kAlignment;
        place(list...);
        return true;
    }

  private:
    static uint64_t sizeOf() { return 0; }
    template <class T, class... Rest>
    static uint64_t sizeOf(T *&, uint64_t count, Rest &...rest) {
        return roundedUp(count * sizeof(T), kAlignment) + sizeOf(rest...);
    }

    void place() {}
    template <class T, class... Rest>
    void place(T *&array, uint64_t count, Rest &...rest) {
        array = reinterpret_cast<T *>(next);
        next += roundedUp(count * sizeof(T), kAlignment);
        place(rest...);
    }

    char *next;
    size_t room;
    void *own = nullptr;
};

// Filtered source rows that several destination rows share. They are asked for in rising order and made `group` at a
// time; `slots` of them are kept.
template <class T, int group = 1>
class RowRing {
  public:
    static constexpr int slots(int taps) { return taps + group - 1; }

    // No row before `start` is asked for.
    RowRing(T *rows, size_t length, int taps, int start = 0)
        : rows(rows), length(length), taps(taps), start(start), ready(start) {}

    T *row(int y) const { return rows + (y - start) % slots(taps) * length; }

    // The rows from `first` on, one for each tap.
    void list(int first, const T **out) const {
        const T *next = row(first), *const last = rows + (slots(taps) - 1) * length;
        for (int k = 0; k < taps; k++, next = next == last ? rows : next + length) out[k] = next;
    }

    // Calls filter(y) for each group that is missing among the rows from `first` on.
    template <class Filter>
    void moveTo(int first, Filter filter) {
        if (ready < first) ready = first;
        for (; ready < first + taps; ready += group) filter(ready);
    }

  private:
    T *const rows;
    const size_t length;
    const int taps, start;
    int ready;  // rows before this one were made, or aren't needed any more
};

}  // namespace kro::KRO_VARIANT::resize

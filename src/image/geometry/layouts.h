// Layout codes taken apart. Templates are instantiated by sample type and by the size of pixels, not by layout: at run
// time a layout is up to four channels, each an image of its own.
#pragma once

#include "core/variant.h"
#include "image/geometry/warps.h"

namespace kro::KRO_VARIANT::warp {

constexpr int layoutOf(GeomLayoutCode code) { return code & 7; }
constexpr int groupOf(GeomLayoutCode code) { return code & ~7; }
constexpr int rowOf(GeomLayoutCode code) { return layoutOf(code) + 6 * (groupOf(code) / 8); }  // in the kernel tables

constexpr bool isKnown(GeomLayoutCode code, int lastGroup) {
    return code >= 0 && groupOf(code) <= lastGroup && layoutOf(code) <= kGeomP4;
}

constexpr bool isPlanar(GeomLayoutCode code) { return layoutOf(code) == kGeomP3 || layoutOf(code) == kGeomP4; }
constexpr int channelsOf(GeomLayoutCode code) {  // those that are written
    return layoutOf(code) == kGeomC1 ? 1 : layoutOf(code) == kGeomC4 || layoutOf(code) == kGeomP4 ? 4 : 3;
}
constexpr int pixelStrideOf(GeomLayoutCode code) {  // in samples
    return layoutOf(code) == kGeomC3 ? 3 : layoutOf(code) == kGeomAC4 || layoutOf(code) == kGeomC4 ? 4 : 1;
}
constexpr int samplesOf(GeomLayoutCode code) {  // of a pixel, with alpha
    return isPlanar(code) ? channelsOf(code) : pixelStrideOf(code);
}
constexpr int sampleSizeOf(GeomLayoutCode code) {
    return groupOf(code) == kGeom8u ? 1 : groupOf(code) == kGeom32f ? 4 : groupOf(code) == kGeom64f ? 8 : 2;
}
constexpr int pixelSizeOf(GeomLayoutCode code) { return pixelStrideOf(code) * sampleSizeOf(code); }
constexpr int writtenSizeOf(GeomLayoutCode code) {  // without alpha
    return (isPlanar(code) ? 1 : channelsOf(code)) * sampleSizeOf(code);
}

// Calls f with a sample of the group's type.
template <class F>
void withSample(int32_t group, F f) {
    switch (group) {
        case kGeom8u:
            return f(uint8_t{});
        case kGeom32f:
            return f(float{});
        case kGeom16u:
            return f(uint16_t{});
        case kGeom64f:
            return f(double{});
        case kGeom16s:
            return f(int16_t{});
    }
}

// Where a channel begins, for an image or one of its pixels: in its plane, or beside the other channels.
template <class Void>
inline auto channelAt(Void *image, bool planar, int channel, int sampleSize) {
    using Byte = std::conditional_t<std::is_const_v<Void>, const uint8_t, uint8_t>;
    return planar ? static_cast<Byte *const *>(image)[channel] : static_cast<Byte *>(image) + channel * sampleSize;
}

}  // namespace kro::KRO_VARIANT::warp

// For tables: entry(code) for every layout of a group, or of the groups that all kernels have
#define KRO_LAYOUTS(entry, group)                                                                    \
    entry(group + kGeomC1), entry(group + kGeomC3), entry(group + kGeomAC4), entry(group + kGeomP3), \
        entry(group + kGeomC4), entry(group + kGeomP4)
#define KRO_GROUPS(entry) KRO_LAYOUTS(entry, kGeom8u), KRO_LAYOUTS(entry, kGeom32f), KRO_LAYOUTS(entry, kGeom16u)

// What the colour conversions share: argument checks, and which rule holds in which columns.
#pragma once

#include "simd/words.h"

namespace kro::KRO_VARIANT::color {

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

// Where the chroma samples are that go with luma: in planes of their own, or between the luma samples as Y Cb Y Cr.
enum class Chroma { kPlanes, kPairs, kNone };

// Body holds for the leading columns that make whole groups, a power of two wide, and Rest for those after them.
template <class BodyRule, class RestRule = BodyRule, int group = 1>
struct Rules {
    using Body = BodyRule;
    using Rest = RestRule;
    static ptrdiff_t bodyWidth(ptrdiff_t width) { return width & -group; }
};

// Until<1, A, Until<6, B, C>> is A in q0, B in q1 to q5, and C in q6.
template <int end, class Before, class After>
using Until = std::conditional_t<(kVariant < end), Before, After>;

// An image has convert<Rule>(row, x, end) and, for as many pixels as a register has bytes, convertBlock<Rule>(row, x).
template <class R, class Image>
inline void convertRow(const Image &image, ptrdiff_t row, ptrdiff_t width) {
    const ptrdiff_t body = R::bodyWidth(width);
    ptrdiff_t x = 0;
#if KRO_WORDS
    constexpr ptrdiff_t n = sizeof(Vector);
    for (; x + n <= body; x += n) image.template convertBlock<typename R::Body>(row, x);
    // Less than a block is left. It is converted together with pixels before it, a second time for them, since a block
    // costs less than single pixels; but not where these may have replaced their source.
    if (Image::kMayRepeat && x < body && body >= n) {
        image.template convertBlock<typename R::Body>(row, body - n);
        x = body;
    }
#endif
    image.template convert<typename R::Body>(row, x, body);
    image.template convert<typename R::Rest>(row, body, width);
}

}  // namespace kro::KRO_VARIANT::color

// What the colour conversions share: argument checks, and which rule holds in which columns.
#pragma once

#include "color/pixel_vectors.h"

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

// An image has convert<Rule>(row, x, end) and, for as many pixels as a register has bytes, convertBlock<Rule>(row, x,
// runs). Both convert kRows rows at a time.
template <class R, class Image>
inline void convertRows(const Image &image, ptrdiff_t height, ptrdiff_t width) {
    using Body = typename R::Body;
    const ptrdiff_t body = R::bodyWidth(width);
    bool bodyIsDone = false;
#if KRO_WORDS
    constexpr ptrdiff_t n = sizeof(Vector);
    if (body >= 8 && body < n) {  // one block to a row; in the loop below it would slow the wide ones down
        const Overlapping runs(body);
        for (ptrdiff_t y = 0; y + Image::kRows <= height; y += Image::kRows)
            image.template convertBlock<Body>(y, 0, runs);
        if (body == width) return;
        bodyIsDone = true;
    }
#endif
    for (ptrdiff_t y = 0; y + Image::kRows <= height; y += Image::kRows) {
        ptrdiff_t x = 0;
#if KRO_WORDS
        for (; x + n <= body; x += n) image.template convertBlock<Body>(y, x, InTurn());
        // Less than a block is left. It is converted together with pixels before it, a second time for them, since a
        // block costs less than single pixels; but not where these may have replaced their source.
        if constexpr (Image::kMayRepeat) {
            if (x < body && body >= n) {
                image.template convertBlock<Body>(y, body - n, InTurn());
                x = body;
            }
        } else if (body - x >= 8 && body >= n) {
            image.template convertBlock<Body>(y, x, Overlapping(body - x));
            x = body;
        }
#endif
        if (!bodyIsDone) image.template convert<Body>(y, x, body);
        image.template convert<typename R::Rest>(y, body, width);
    }
}

}  // namespace kro::KRO_VARIANT::color

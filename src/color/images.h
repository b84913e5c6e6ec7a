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
    static constexpr ptrdiff_t kGroup = group;
    static ptrdiff_t bodyWidth(ptrdiff_t width) { return width & -kGroup; }
};

// Until<1, A, Until<6, B, C>> is A in q0, B in q1 to q5, and C in q6.
template <int end, class Before, class After>
using Until = std::conditional_t<(kVariant < end), Before, After>;

// An image has convert<Rule>(row, x, end) for single pixels and convertBlock<Rule>(row, x, runs) for as many as a
// register has bytes, or for fewer, eight at least, where its runs overlap (pixel_vectors.h). Both convert kRows rows
// at a time.
#if KRO_WORDS

template <class R, class Image>
inline void convertRows(const Image &image, ptrdiff_t height, ptrdiff_t width) {
    using Body = typename R::Body;
    using Rest = typename R::Rest;
    constexpr ptrdiff_t n = sizeof(Vector);
    const ptrdiff_t body = R::bodyWidth(width);
    const bool isNarrow = body >= 8 && body < n;
    if (isNarrow) {  // one block to a row; in the loop below it would slow down the wide images
        const Overlapping runs(body);
        for (ptrdiff_t y = 0; y + Image::kRows <= height; y += Image::kRows)
            image.template convertBlock<Body>(y, 0, runs);
        if (body == width) return;
    }
    for (ptrdiff_t y = 0; y + Image::kRows <= height; y += Image::kRows) {
        ptrdiff_t x = 0;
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
        if (!isNarrow) image.template convert<Body>(y, x, body);

        x = body;
        if constexpr (R::kGroup > 8) {  // enough columns for blocks may follow the body
            for (ptrdiff_t count; width - x >= 8; x += count) {
                count = width - x < n ? width - x : n;
                image.template convertBlock<Rest>(y, x, Overlapping(count));
            }
        }
        image.template convert<Rest>(y, x, width);
    }
}

#else

template <class R, class Image>
inline void convertRows(const Image &image, ptrdiff_t height, ptrdiff_t width) {
    const ptrdiff_t body = R::bodyWidth(width);
    for (ptrdiff_t y = 0; y + Image::kRows <= height; y += Image::kRows) {
        image.template convert<typename R::Body>(y, 0, body);
        image.template convert<typename R::Rest>(y, body, width);
    }
}

#endif

}  // namespace kro::KRO_VARIANT::color

// Single pixels: cubic interpolation, and blending along the edge of a picture.
#include "image/geometry/pixels.h"
#include "image/geometry/cubic_floats.h"
#include "image/geometry/lagrange_weights.h"
#include "image/geometry/outline.h"

namespace kro::KRO_VARIANT::warp {

namespace {

template <Cubic kind>
void drawPixel(const WarpPixel &p) {
    // The sample only carries its type, its value isn't used. A group that withSample doesn't list
    // draws nothing.
    withSample(p.group, [&](auto sample) { addCubicTapsWide<kind, decltype(sample)>(p); });
}

}  // namespace

void WarpPixelLagrange(const WarpPixel &p) { drawPixel<Cubic::kLagrange>(p); }
void WarpPixelCatmullRom(const WarpPixel &p) { drawPixel<Cubic::kCatmullRom>(p); }

#if KRO_SIMD

namespace {

// Calls draw(taps, dst) for every channel.
template <class T, class Draw>
void eachChannel(const WarpPixel &p, Draw draw) {
    for (int c = 0; c < p.channels; c++) {
        const uint8_t *src = channelAt(p.src, p.planar, c, sizeof(T));
        // Rows of taps run down the image and columns across. Steps count bytes but strides count
        // samples, hence the sizeof. The factors are widened before they are multiplied, so that
        // large offsets don't overflow an int.
        T taps[4][4];
        for (int j = 0; j < 4; j++)
            for (int i = 0; i < 4; i++)
                taps[j][i] = load<T>(src + static_cast<ptrdiff_t>(p.yTaps[j]) * p.srcStep +
                                     static_cast<ptrdiff_t>(p.xTaps[i]) * p.pixelStride * sizeof(T));
        draw(taps, channelAt(p.dst, p.planar, c, sizeof(T)));
    }
}

}  // namespace

void WarpPixelLagrangeTable(const WarpPixel &p) {
    const auto findWeights = [](double t, int *w) {
        // The limits keep both this index and its mirror, 1536 - distance, inside the table; a NaN
        // becomes 0. For t = 1.25 the distance is 640 and the mirror 896, which gives the weights
        // -896, 13440, 4480 and -640. They add up to 16384.
        const int distance = roundNearest(held(t * 512, 0.0, 1536.0));
        for (int i = 0; i < 2; i++) {
            w[i] = kro::warp::CubicLagrangeWeightTable.at[distance][i];
            w[3 - i] = kro::warp::CubicLagrangeWeightTable.at[1536 - distance][i];
        }
    };
    int x[4], y[4];
    findWeights(p.fx, x);
    findWeights(p.fy, y);
    eachChannel<uint8_t>(p, [&](const uint8_t(&taps)[4][4], uint8_t *dst) {
        // Starts with a half of the final unit. Weights are scaled by 2^14: a row's sum loses 8
        // bits, which leaves 2^6, and the second weight makes it 2^20. Without that shift the sum
        // would outgrow an int. Four by four taps of 200 at distance 512 give 12800 * 16384 +
        // 2^19, and shifted by 20 that is 200. Negative weights can push the sum out of the range
        // of a byte, so it is saturated.
        int sum = 1 << 19;
        for (int j = 0; j < 4; j++)
            sum += ((taps[j][0] * x[0] + taps[j][1] * x[1] + taps[j][2] * x[2] + taps[j][3] * x[3]) >> 8) * y[j];
        *dst = saturate<uint8_t>(sum >> 20);
    });
}

// The weights come from the position itself, not from the nearest 1 / 512 as in the table, and are
// worked out once for all channels.
void WarpPixelLagrangePoly(const WarpPixel &p) {
    float x[4], y[4];
    findPolynomialWeights(static_cast<float>(p.fx), x);
    findPolynomialWeights(static_cast<float>(p.fy), y);
    eachChannel<float>(
        p, [&](const float(&taps)[4][4], uint8_t *dst) { store(dst, addCubicTaps<false, false>(taps, x, y)); });
}

#endif

namespace {

// Changes only the outer pixel, in place. Each share is the distance of the edge from that pixel:
// with the edge a quarter of a pixel from the outer one, values of 40 and 200 become 40 * 0.25 +
// 200 * 0.75 = 160.
template <class T>
void BlendEdgePixelPair(uint8_t *outer, const uint8_t *inner, double outerShare, double innerShare) {
    store(outer, image::awayFromZero<T>(load<T>(outer) * outerShare + load<T>(inner) * innerShare, 0.5));
}

}  // namespace

// Reads the inner pixels from dst itself, so the picture must be drawn before. The orientation
// must match the order of the corners, since it decides which side of an edge is the outer one.
void WarpSmoothEdge(void *dst, int32_t dstStep, GeomLayoutCode code, const double *quad, WarpBox region,
                    bool orientation) {
    const Point corners[] = {{quad[0], quad[1]}, {quad[2], quad[3]}, {quad[4], quad[5]}, {quad[6], quad[7]}};
    withSample(groupOf(code), [&](auto sample) {
        using T = decltype(sample);
        // Points from eachStep have whole coordinates, so the casts lose nothing.
        const auto at = [&](int channel, Point p) {
            return rowAt(channelAt(dst, isPlanar(code), channel, sizeof(T)), dstStep, static_cast<ptrdiff_t>(p.y)) +
                   static_cast<ptrdiff_t>(p.x) * pixelSizeOf(code);
        };
        WarpSpanBuilder(corners, orientation, region)
            .eachStep([&](Point outer, Point inner, double outerShare, double innerShare) {
                for (int c = 0; c < samplesOf(code); c++)  // alpha, too
                    BlendEdgePixelPair<T>(at(c, outer), at(c, inner), outerShare, innerShare);
            });
    });
}

}  // namespace kro::KRO_VARIANT::warp

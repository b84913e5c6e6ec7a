/*
 * Checks rotations, affine and perspective warps against a slow model in double precision. An
 * image type covers the layouts and sample types, and two wrappers send each drawing to an
 * exported function or to the engine table of the current variant. A checker then maps destination
 * pixels back through the inverse matrix and asks the model whether their values are acceptable.
 * Other tests call kernels for rows and single pixels directly, with inputs worked out to land on
 * rounding limits and edges. The rest cover statuses and their order, smoothed edges, memory
 * bounds and the floating-point state.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <limits>

#include "core/fpu.h"
#include "image/geometry/maps.h"
#include "image/geometry/warps.h"
#include "testing.h"

namespace {

using kro::GeomLayoutCode;
using Matrix = std::array<double, 9>;

constexpr int kMethods[] = {kroInterNearest, kroInterLinear, kroInterCubic, kroInterCubicCatmullRom};
constexpr int kChannels[] = {1, 3, 4};
constexpr double kInfinity = std::numeric_limits<double>::infinity(), kNaN = std::numeric_limits<double>::quiet_NaN();

// An image of any layout and type. Planes lie one behind the other.
struct Image {
    // The members are initialized in this order, and later ones are computed from earlier ones:
    // planes asks isPlanar(), which reads code, step needs stride and sampleSize, and pixels needs
    // planes and step. Moving a declaration would make a computation read a member that has no
    // value yet.
    ImageSize size;
    GeomLayoutCode code;
    // channels counts the samples that a warp draws, stride those from one pixel to the next. They
    // differ where a fourth sample is carried along undrawn (3 and 4) and in planar images, whose
    // stride is 1. step and padding are in bytes.
    int channels, stride, sampleSize, planes, step;  // the stride between pixels in samples
    Guarded<uint8_t> pixels;
    uint8_t *plane[4];

    Image(int width, int height, int channels, int padding = 0)
        : Image(GeomLayoutCode(channels == 1   ? kro::kGeomC1
                               : channels == 3 ? kro::kGeomC3
                                               : kro::kGeomC4),
                {width, height}, padding) {}
    // The low three bits of code choose the arrangement and the higher ones the sample type. Code
    // 10 is 8 + 2: 10 & 7 = 2 gives three drawn channels in pixels of four, and 10 >> 3 = 1 gives
    // four bytes per sample. Low bits of 6 or 7, or a type above 3, would read past the end of
    // these arrays. The last row has no padding: width 10, height 3, three channels of bytes and
    // padding 3 give step 33 and 2 * 33 + 30 = 96 bytes.
    Image(GeomLayoutCode code, ImageSize size, int padding = 0)
        : size(size),
          code(code),
          channels(std::array{1, 3, 3, 3, 4, 4}[code & 7]),
          stride(std::array{1, 3, 4, 1, 4, 1}[code & 7]),
          sampleSize(std::array{1, 4, 2, 8}[code >> 3]),
          planes(isPlanar() ? channels : 1),
          step(size.width * stride * sampleSize + padding),
          pixels(planes * (step * (size.height - 1) + size.width * stride * sampleSize), padding) {
        // The plane pointers lead into the image's own buffer, so that buffer has to stay where it
        // is while they are in use.
        for (int k = 0; k < planes; k++) plane[k] = pixels.data() + k * (pixels.size() / planes);
    }

    bool isPlanar() const { return (code & 7) == kro::kGeomP3 || (code & 7) == kro::kGeomP4; }
    // Planar images hand over the array of plane pointers itself, others the address of their
    // first sample. Since the array isn't copied here, a later change to plane shows through a
    // pointer taken earlier.
    void *data() { return isPlanar() ? static_cast<void *>(plane) : plane[0]; }
    ImageRect all() const { return {0, 0, size.width, size.height}; }
    // Includes the padding between rows and the planes behind the first, so comparing two results
    // also finds writes outside the pixels.
    std::vector<uint8_t> bytes() const { return {plane[0], plane[0] + pixels.size()}; }

    // In planar images c selects the plane and adds no offset; in the others it is an offset
    // within the pixel. With c = 3 this reaches the undrawn fourth sample of a pixel whose stride
    // is 4.
    uint8_t *sample(int x, int y, int c) const {
        return plane[isPlanar() ? c : 0] + y * step + (x * stride + (isPlanar() ? 0 : c)) * sampleSize;
    }
    template <class F>
    void withSample(int x, int y, int c, F f) const {
        // Odd padding leaves wider samples at addresses that don't fit their type, so they are
        // copied out and back instead of being accessed through a cast pointer. The one branch
        // that matches sampleSize calls f, which may change the value through a reference; a mere
        // read stores the same value again.
        uint8_t *p = sample(x, y, c);
        const auto as = [&](auto v) {
            std::memcpy(&v, p, sizeof v);
            f(v);
            std::memcpy(p, &v, sizeof v);
        };
        if (sampleSize == 1) as(uint8_t{});
        if (sampleSize == 2) as(uint16_t{});
        if (sampleSize == 4) as(float{});
        if (sampleSize == 8) as(double{});
    }
    double at(int x, int y, int c = 0) const {
        double value;
        withSample(x, y, c, [&](auto v) { value = v; });
        return value;
    }
    // The cast cuts fractions off, and value must lie in the range of the sample type, as
    // converting a number that doesn't fit an integer type is undefined.
    void set(int x, int y, int c, double value) {
        withSample(x, y, c, [&](auto &v) { v = static_cast<std::remove_reference_t<decltype(v)>>(value); });
    }
    // Small whole numbers, also in alpha
    void fillRandom(int low, int high) {
        // The larger of the two counts reaches all samples: a planar image has stride 1 but
        // several channels, while a pixel with an undrawn fourth sample has stride 4 but three
        // channels.
        for (int y = 0; y < size.height; y++)
            for (int x = 0; x < size.width; x++)
                for (int c = 0; c < std::max(channels, stride); c++) set(x, y, c, randomBetween(low, high));
    }
};

bool isExported(GeomLayoutCode code) { return code == kro::kGeomC1 || code == kro::kGeomC3 || code == kro::kGeomC4; }
// The table is looked up anew at each call, so it must not be fetched before forEachVariant() has
// chosen a variant and then kept for the next one.
const kro::Warps &current() { return kro::warps(kro::imageDomain.index); }

// The request borrows both images, which must outlive it. It carries a single layout code, taken
// from src, so dst has to be built with the same one.
kro::WarpRequest request(Image &src, ImageRect from, Image &dst, ImageRect to, int method) {
    return {src.data(), src.size, src.step, from, dst.data(), dst.step, to, src.code, method};
}

KroStatus rotate(Image &src, ImageRect from, Image &dst, ImageRect to, double angle, double x, double y, int method,
                 bool center = false) {
    // The core takes no center flag. For layouts that aren't exported, the flag is dropped here,
    // and a caller who wants a rotation about a centre has to pass a matrix to an affine engine
    // instead.
    if (!isExported(src.code)) return current().RotateCore(request(src, from, dst, to, method), angle, x, y);
    const auto byOrigin = src.channels == 1   ? kroiRotate_8u_C1R
                          : src.channels == 3 ? kroiRotate_8u_C3R
                                              : kroiRotate_8u_C4R;
    const auto byCenter = src.channels == 1   ? kroiRotateCenter_8u_C1R
                          : src.channels == 3 ? kroiRotateCenter_8u_C3R
                                              : kroiRotateCenter_8u_C4R;
    return (center ? byCenter : byOrigin)(src.pixels.data(), src.size, src.step, from, dst.pixels.data(), dst.step, to,
                                          angle, x, y, method);
}

KroStatus warp(Image &src, ImageRect from, Image &dst, ImageRect to, const Matrix &matrix, int method) {
    // Layouts without an exported function go straight to the core, with the same matrix and
    // regions, so one call serves both ways in.
    if (!isExported(src.code)) return current().WarpPerspectiveCore(request(src, from, dst, to, method), matrix.data());
    const auto function = src.channels == 1   ? kroiWarpPerspective_8u_C1R
                          : src.channels == 3 ? kroiWarpPerspective_8u_C3R
                                              : kroiWarpPerspective_8u_C4R;
    return function(src.pixels.data(), src.size, src.step, from, dst.pixels.data(), dst.step, to, matrix.data(),
                    method);
}

// What source position (x, y) should give, in exact arithmetic.
double valueAt(const Image &src, double x, double y, int c, int method) {
    // The run of neighbouring pixels along one axis that a position draws on. The first index may
    // lie outside the image for Catmull-Rom, which is why the sum below clamps each index as it
    // reads.
    struct Taps {
        int first;
        std::vector<double> weights;
    };
    const auto taps = [method](double at, int size) -> Taps {
        const int whole = static_cast<int>(std::floor(at));
        // The pair of pixels is kept inside the image, so positions beyond it extrapolate. With
        // size 9, position 2.25 gives pixel 2 with weights 0.75 and 0.25, and position 8 gives
        // pixel 7 with weights 0 and 1. The size must be at least 2, or the limits of the clamp
        // cross.
        if (method == kroInterLinear) {
            const int first = std::clamp(whole, 0, size - 2);
            return {first, {first + 1 - at, at - first}};
        }
        std::vector<double> weights(4, 1);
        // Weights of the cubic curve through four pixels, kept inside the image by moving the
        // whole run; this needs a size of at least 4. Position 2.5 starts at pixel 1, 1.5 behind
        // it, and gives -1/16, 9/16, 9/16, -1/16. At the border the run no longer centres on the
        // position and the weights change, where Catmull-Rom keeps them and repeats border pixels.
        if (method == kroInterCubic) {
            const int first = std::clamp(whole - 1, 0, size - 4);
            for (int i = 0; i < 4; i++)
                for (int j = 0; j < 4; j++)
                    if (i != j) weights[i] *= (at - first - j) / (i - j);
            return {first, weights};
        }
        // Each weight follows from the distance d to its pixel, with one polynomial below 1 and
        // another from 1 to 2. Halfway between two pixels, d = 0.5 gives 0.5625 and d = 1.5 gives
        // -0.0625, the same weights as the curve above.
        for (int i = 0; i < 4; i++) {
            const double d = std::fabs(at - (whole - 1 + i));
            weights[i] = d < 1 ? (1.5 * d - 2.5) * d * d + 1 : ((-0.5 * d + 2.5) * d - 4) * d + 2;
        }
        return {whole - 1, weights};
    };
    // The weights of the two axes multiply, so a cubic method sums 16 pixels and linear sums 4.
    // Nearest has no branch in taps and must not get here; isRight() deals with it before it calls
    // this function.
    const Taps across = taps(x, src.size.width), down = taps(y, src.size.height);
    double sum = 0;
    for (size_t j = 0; j < down.weights.size(); j++)
        for (size_t i = 0; i < across.weights.size(); i++)
            sum += across.weights[i] * down.weights[j] *
                   src.at(std::clamp<int>(across.first + i, 0, src.size.width - 1),
                          std::clamp<int>(down.first + j, 0, src.size.height - 1), c);
    // Cubic weights can be negative and overshoot, which integer samples cannot hold, so their sum
    // is clamped to the type. Floats and doubles keep it as it is.
    return src.sampleSize > 2 ? sum : std::clamp(sum, 0.0, src.sampleSize == 1 ? 255.0 : 65535.0);
}

// Whether a pixel is what its source position should give: to the nearest, but perspective rounds linear down.
bool isRight(const Image &src, double x, double y, int c, int method, double result, bool roundsDown) {
    constexpr double near = 1e-4;  // positions may be floats
    // The position is nudged both ways on both axes, and a match with any of the four pixels will
    // do. At x = 2.5 the nudges reach columns 2 and 3, so either counts as nearest. Tests with
    // fixed numbers settle what halves become.
    if (method == kroInterNearest) {
        for (double dx : {-near, near})
            for (double dy : {-near, near})
                if (src.at(std::clamp<int>(std::floor(x + dx + 0.5), 0, src.size.width - 1),
                           std::clamp<int>(std::floor(y + dy + 0.5), 0, src.size.height - 1), c) == result)
                    return true;
        return false;
    }
    const double error = result - valueAt(src, x, y, c, method);
    // Floating-point results have no rounding to a whole number to allow for, only the limits of
    // their precision.
    if (src.sampleSize > 2) return std::fabs(error) < (src.sampleSize == 8 ? 1e-8 : 0.1);
    // Rounding down leaves the result up to 1 below the exact value; the extra 0.05 on both sides
    // covers inexact positions. Rounding to the nearest allows half a unit and the same slack.
    if (roundsDown && (method == kroInterLinear)) return error < 0.05 && error > -1.05;
    // Lagrange takes the weights of bytes from steps of 1/512 pixel.
    return std::fabs(error) < (method == kroInterCubic && src.sampleSize == 1 ? 1.5 : 0.55);
}

// Returns the adjugate, which is the inverse times the determinant. Callers divide by the third
// coordinate, and the factor cancels there: scaling by 2 gives {2, 0, 0, 0, 2, 0, 0, 0, 4}, and x
// = 6 maps back to 12 / 4 = 3. For affine matrices that coordinate isn't 1 either, so the division
// can't be left out.
Matrix inverse(const Matrix &m) {
    return {m[4] * m[8] - m[7] * m[5], m[7] * m[2] - m[1] * m[8], m[1] * m[5] - m[4] * m[2],
            m[5] * m[6] - m[3] * m[8], m[8] * m[0] - m[2] * m[6], m[2] * m[3] - m[5] * m[0],
            m[3] * m[7] - m[4] * m[6], m[6] * m[1] - m[7] * m[0], m[0] * m[4] - m[1] * m[3]};
}

// Draws a random picture with a random region and method, and looks at every pixel of the destination.
void checkPicture(int variant, const Matrix &matrix, bool perspective,
                  const std::function<KroStatus(Image &, ImageRect, Image &, ImageRect, int)> &draw) {
    // Half of them as exported
    const int exported[] = {kro::kGeomC1, kro::kGeomC3, kro::kGeomC4};
    // The other half are drawn from all six arrangements of a type. Perspective leaves out type 3,
    // doubles, which its core refuses.
    const GeomLayoutCode code = randomBetween(0, 1) ? exported[randomBetween(0, 2)]
                                                    : 8 * randomBetween(0, perspective ? 2 : 3) + randomBetween(0, 5);
    int method = kMethods[randomBetween(0, 3)];
    const bool wide = randomBetween(0, 7) == 0;  // more than one block of pixels
    Image src(code, {wide ? randomBetween(130, 300) : randomBetween(2, 40), randomBetween(2, wide ? 8 : 40)},
              randomBetween(0, 3));
    Image dst(code, {wide ? 300 : randomBetween(1, 50), randomBetween(1, wide ? 8 : 50)}, randomBetween(0, 3));
    src.fillRandom(0, 255);
    dst.fillRandom(0, 255);
    // The padding is worked out from dst so that both images have the same step and size;
    // otherwise the copy below would not fit.
    Image old(code, dst.size, dst.step - dst.size.width * dst.stride * dst.sampleSize);
    std::memcpy(old.plane[0], dst.plane[0], dst.pixels.size());
    ImageRect from = src.all(), to = dst.all();
    // The region may reach far past the image, but it starts at least two pixels before the end
    // and is at least two wide and high. So two columns and two rows of it lie inside the image,
    // and a region that is too small is never the reason for a refusal.
    if (randomBetween(0, 3) == 0)
        from = {randomBetween(0, src.size.width - 2), randomBetween(0, src.size.height - 2), randomBetween(2, 300),
                randomBetween(2, 300)};
    if (randomBetween(0, 3) == 0) {
        const int left = randomBetween(0, dst.size.width - 1), top = randomBetween(0, dst.size.height - 1);
        to = {left, top, randomBetween(1, dst.size.width - left), randomBetween(1, dst.size.height - top)};
    }
    const KroStatus status = draw(src, from, dst, to, method);
    // A picture that misses the region is no failure, but the pixels are checked all the same: one
    // that lies well inside the mapped region and wasn't drawn still fails below.
    ASSERT_TRUE(status == kroStatusOk || status == kroStatusNoQuadIntersection) << status;

    // Small images don't have all taps.
    if (std::min(src.size.width, src.size.height) < 4 && (method == kroInterCubic || perspective))
        method = std::min<int>(method, kroInterLinear);
    const Matrix back = inverse(matrix);
    // The region ends at its last pixel's centre, or at the image's where that comes first. A
    // region from 5 with width 300 in an image 40 wide ends at 39.
    const double right = std::min(src.size.width, from.x + from.width) - 1,
                 bottom = std::min(src.size.height, from.y + from.height) - 1;
    for (int y = 0; y < dst.size.height; y++)
        for (int x = 0; x < dst.size.width; x++) {
            // Maps the centre of a destination pixel back to the source. The inverse is unscaled,
            // so both coordinates need the division by w, also for rotations.
            const double w = back[6] * x + back[7] * y + back[8];
            const double u = (back[0] * x + back[1] * y + back[2]) / w, v = (back[3] * x + back[4] * y + back[5]) / w;
            // How far inside the region, in pixels.
            const double depth = x < to.x || y < to.y || x >= to.x + to.width || y >= to.y + to.height
                                     ? -1
                                     : std::min({u - from.x, v - from.y, right - u, bottom - v});
            // Decides only how 8-bit and 16-bit linear results are judged. Bytes are rounded down
            // in perspective by all variants but 0, 16-bit samples by variant 0 alone.
            const bool roundsDown = src.sampleSize == 1 ? perspective && variant > 0 : variant == 0;
            for (int c = 0; c < src.channels; c++) {
                // Three zones follow from depth. More than 1e-6 inside, the pixel has to be drawn;
                // more than 1e-6 outside, it has to keep its value; in the narrow band between,
                // either will do, since rounding may put the edge on either side of the centre.
                // There a source position can fall slightly below 0, hence the lower limits on u
                // and v.
                const bool kept = dst.at(x, y, c) == old.at(x, y, c);
                const bool drawn = depth > -1e-6 && isRight(src, std::max(u, 0.0), std::max(v, 0.0), c, method,
                                                            dst.at(x, y, c), roundsDown);
                ASSERT_TRUE(depth > 1e-6 ? drawn : kept || drawn)
                    << "method " << method << ", layout " << code << ", pixel " << x << ", " << y << " is "
                    << dst.at(x, y, c) << ", not from " << u << ", " << v;
            }
            // Stride exceeds channels where the layout carries a fourth sample that isn't drawn.
            // It must keep its old value even in drawn pixels.
            if (src.stride > src.channels) ASSERT_EQ(dst.at(x, y, 3), old.at(x, y, 3)) << "alpha";
        }
}

}  // namespace

TEST(Warp, RotatesAboutThePointsThatItIsTold) {
    forEachVariant([](int variant) {
        // An ASSERT inside checkPicture() leaves only that function, so the loop has to ask for
        // itself whether to stop.
        for (int i = 0; i < 300 && !testing::Test::HasFatalFailure(); i++) {
            // Three of four angles are arbitrary. The others are multiples of 15 degrees, exact
            // for i = 4, 12, 20 and off by a thousandth of a degree for i = 0, 8, 16, so that
            // right angles occur exactly and almost.
            const double angle =
                i % 4 ? randomBetween(-500.0, 500.0) : 15 * randomBetween(-30, 30) + (i % 8 ? 0 : 1e-3);
            const double radians = angle * std::acos(-1) / 180, c = std::cos(radians), s = std::sin(radians);
            double x = randomBetween(-5.0, 40.0), y = randomBetween(-5.0, 40.0);
            const bool center = i / 8 % 2;  // engines for other layouts have no such form
            // Without center, x and y are added after the turn. With it they name the point that
            // stays in place: x * c + y * s + (x - x * c - y * s) is x again. At 90 degrees, c = 0
            // and s = 1 take (1, 0) to (0, -1), upwards in an image whose rows run down.
            const Matrix matrix = {c, s, center ? x - x * c - y * s : x, -s, c, center ? y + x * s - y * c : y, 0,
                                   0, 1};
            SCOPED_TRACE("angle " + std::to_string(angle));
            checkPicture(variant, matrix, false, [&](Image &src, ImageRect from, Image &dst, ImageRect to, int method) {
                if (center && !isExported(src.code)) {
                    // Unexported layouts get the rotation about a centre as a ready matrix.
                    // Doubles have an engine of their own. The engines take the first two rows of
                    // the matrix, six coefficients.
                    const auto engine =
                        src.sampleSize == 8 ? current().AffineWarpEngine64f : current().AffineWarpEngine;
                    return engine(request(src, from, dst, to, method), matrix.data());
                }
                return rotate(src, from, dst, to, angle, x, y, method, center);
            });
        }
    });
}

TEST(Warp, DrawsInPerspective) {
    forEachVariant([](int variant) {
        for (int i = 0; i < 300 && !testing::Test::HasFatalFailure(); i++) {
            const auto r = [](double range) { return randomBetween(-range, range); };
            const double size = randomBetween(0.4, 2.0);
            const double across = i % 4 ? size : -size;  // some are mirrored
            // The last row stays within 1e-3, so over the largest source, 300 by 8, the divisor is
            // at least 1 - (299 + 7) * 1e-3 = 0.694 and no picture reaches the horizon. Mirrored
            // pictures extend to the left of their origin, and the shift of 30 brings them back
            // into view.
            const Matrix matrix = {across + r(.2), r(.2), i % 4 ? r(20) : 30, r(.2), size + r(.2), r(20), r(1e-3),
                                   r(1e-3),        1};
            checkPicture(variant, matrix, true, [&](Image &src, ImageRect from, Image &dst, ImageRect to, int method) {
                return warp(src, from, dst, to, matrix, method);
            });
        }
    });
}

// Every pixel of the region lands on one of the destination's.
TEST(Warp, TurnsByWholePixels) {
    forEachVariant([](int) {
        for (int i = 0; i < 600; i++) {
            // Six arrangements and four types take turns, so 24 successive values of i go through
            // all layouts.
            const GeomLayoutCode code = i % 6 + i / 6 % 4 * 8;
            const int angle = 90 * randomBetween(-7, 7);
            // Sine and cosine as whole numbers: 450 degrees leaves 90 and gives c = 0, s = 1,
            // while -90 becomes 270 and gives s = -1. Adding 360 before the second remainder is
            // needed because % keeps the sign of a negative angle.
            const int c = angle % 360 == 0 ? 1 : angle % 180 == 0 ? -1 : 0;
            const int s = c ? 0 : (angle % 360 + 360) % 360 == 90 ? 1 : -1;
            // Whole turns are left out here; other tests draw with an angle of 0.
            if (c == 1) continue;
            Image src(code, {randomBetween(1, 70), randomBetween(1, 70)}, i % 4);
            const ImageSize size = {randomBetween(1, 70), randomBetween(1, 70)};
            Image dst(code, size, i % 3), expected(code, size, i % 3);
            src.pixels.fillRandom(0, 255);  // any bytes: floats may be anything
            const ImageRect from = {randomBetween(0, src.size.width / 2), randomBetween(0, src.size.height / 2),
                                    randomBetween(1, 70), randomBetween(1, 70)};
            const int left = randomBetween(0, dst.size.width - 1), top = randomBetween(0, dst.size.height - 1);
            const ImageRect to = i % 2 ? dst.all() : ImageRect{left, top, dst.size.width - left, dst.size.height - top};
            if (from.x >= src.size.width || from.y >= src.size.height) continue;
            // A turn takes some coordinates below 0, and the size of the source brings them back:
            // its width and height for a half turn, its height across for s = -1, its width down
            // for s = 1. The random part still pushes some pictures partly or wholly out of the
            // region.
            const int xShift = randomBetween(-20, 20) + (c < 0 ? src.size.width : s < 0 ? src.size.height : 0);
            const int yShift = randomBetween(-20, 20) + (c < 0 ? src.size.height : s > 0 ? src.size.width : 0);
            bool any = false;
            for (int y = from.y; y < std::min(from.y + from.height, src.size.height); y++)
                for (int x = from.x; x < std::min(from.x + from.width, src.size.width); x++) {
                    // Runs forwards from source to destination, unlike checkPicture(). With whole
                    // numbers this hits single pixels exactly, so samples can be copied byte by
                    // byte without any interpolation.
                    const int u = x * c + y * s + xShift, v = y * c - x * s + yShift;
                    if (u < to.x || v < to.y || u >= to.x + to.width || v >= to.y + to.height) continue;
                    any = true;
                    for (int k = 0; k < src.channels; k++)
                        std::memcpy(expected.sample(u, v, k), src.sample(x, y, k), src.sampleSize);
                }
            ASSERT_EQ(rotate(src, from, dst, to, angle, xShift, yShift, 0),
                      any ? kroStatusOk : kroStatusNoRoiIntersection);
            // Neither destination was filled, so both start alike, and the comparison covers
            // padding, pixels outside the region and undrawn samples as well.
            ASSERT_EQ(dst.bytes(), expected.bytes()) << angle << ", layout " << code;
        }
    });
}

// What decides halves, and how the variants differ.
TEST(Warp, RoundsAsEachMethodDoes) {
    // Destination pixel i takes position i + 0.5 of the row 100, 101, 103, 106, 110, 115. Linear
    // gives 100.5, 102, 104.5, 108, 112.5, whose halves go up in variant 0 and down in the others.
    // For nearest, variant 0 takes the right-hand pixel, the others the even column: 0, 2, 2, 4,
    // 4. The cubic curve follows the row exactly, 112.375 at the end, while Catmull-Rom repeats
    // the last pixel and gets 112.75, hence 113.
    const struct {
        int method;
        std::vector<int> generic, others;
    } cases[] = {
        {kroInterNearest, {101, 103, 106, 110, 115}, {100, 103, 103, 110, 110}},
        {kroInterLinear, {101, 102, 105, 108, 113}, {100, 102, 104, 108, 112}},
        {kroInterCubic, {100, 102, 104, 108, 112}, {100, 102, 104, 108, 112}},
        {kroInterCubicCatmullRom, {100, 102, 104, 108, 113}, {100, 102, 104, 108, 113}},
    };
    forEachVariant([&](int variant) {
        for (int channels : kChannels)
            for (const auto &c : cases) {
                Image src(6, 4, channels), dst(5, 4, channels);
                const int row[] = {100, 101, 103, 106, 110, 115};
                // No padding was asked for, so the index runs through pixels without gaps and i /
                // channels % 6 is the column.
                for (size_t i = 0; i < src.pixels.size(); i++) src.pixels.set(i, row[i / channels % 6]);
                ASSERT_EQ(warp(src, src.all(), dst, dst.all(), {1, 0, -.5, 0, 1, 0, 0, 0, 1}, c.method), kroStatusOk);
                for (int i = 0; i < 20 * channels; i++)
                    EXPECT_EQ(dst.pixels[i], (variant ? c.others : c.generic)[i / channels % 5])
                        << "method " << c.method;
                // A picture that stays in its place keeps its pixels.
                Image noise(6, 4, channels), same(6, 4, channels);
                noise.pixels.fillRandom(0, 255);
                // An angle of 0 and the identity matrix have to reproduce random noise bit for bit
                // with each method, so weights at whole positions must not disturb a pixel.
                for (bool turns : {false, true}) {
                    if (turns)
                        rotate(noise, noise.all(), same, same.all(), 0, 0, 0, c.method);
                    else
                        warp(noise, noise.all(), same, same.all(), {1, 0, 0, 0, 1, 0, 0, 0, 1}, c.method);
                    EXPECT_EQ(same.bytes(), noise.bytes()) << "method " << c.method;
                }
                // Rotation rounds halves up.
                ASSERT_EQ(rotate(src, src.all(), dst, dst.all(), 0, -.5, 0, c.method), kroStatusOk);
                // Rotation agrees with the numbers of variant 0 for nearest and linear in all
                // variants, unlike the perspective warp above.
                if (c.method <= kroInterLinear) EXPECT_EQ(dst.at(4, 3), c.generic[4]);
            }
    });
}

// A sum close to 98.5
TEST(Warp, WeighsBorderPixelsInDouble) {
    forEachVariant([](int variant) {
        Image src(9, 9, 1), dst(9, 9, 1);
        const int row[] = {180, 100, 130, 170};
        // Pixel 0 takes position 1.1, with weights -0.0405, 0.9765, 0.0685 and -0.0045. The sum
        // -7.29 + 97.65 + 8.905 - 0.765 is 98.5, so the smallest error decides between 98 and 99.
        // The rows are equal, so the weights down the image make no difference to the exact value.
        for (int i = 0; i < 81; i++) src.pixels.set(i, i % 9 < 4 ? row[i % 9] : 0);
        rotate(src, src.all(), dst, dst.all(), 0, -1.1, 0, kroInterCubicCatmullRom);
        if (variant == 1) EXPECT_EQ(dst.at(0, 0), 99);
    });
}

// Selects a kernel table: affine, perspective, or the part of the perspective table whose kernels
// draw only inside a given box.
enum class Map { kAffine, kPerspective, kBox };

// Draws a row of n pixels from positions (x, y), (x + step, y + down), ... with one of the kernels.
void drawSlantedRow(Image &src, Image &dst, Map map, int method, double x, double y, double step, double down, int n,
                    kro::WarpBox box) {
    // Each sample type has six rows of the table, one per arrangement. Code 16 with linear is row
    // 12, slot 1: entry 4 * 12 + 1 = 49, or 72 + 3 * 12 + 1 = 109 for the box. The first 72
    // entries are 4 methods for the 18 rows of three types, so doubles may only go through the
    // affine table, and the box part has no slot for Catmull-Rom.
    const int row = (src.code & 7) + 6 * (src.code >> 3), lastX = src.size.width - 1, lastY = src.size.height - 1;
    const kro::WarpKernel kernel = map == Map::kAffine ? current().AffineKernelTable[4 * row + method / 2]
                                   : map == Map::kPerspective
                                       ? current().WarpPerspectiveKernelTable[4 * row + method / 2]
                                       : current().WarpPerspectiveKernelTable[72 + 3 * row + method / 2];
    // A kernel asks for the first and last column to draw in a row, both included. The lambda
    // captures nothing and finds the length through the pointer passed along with it, so n has to
    // live until the kernel returns; n = 1 gives the span 0 to 0.
    const auto spanOf = [](const void *n, int32_t) { return kro::WarpSpan{0, *static_cast<const int *>(n) - 1}; };
    // For destination row 0 this maps column i to (x + step * i, y + down * i). Kernels take the
    // matrix from destination to source, whereas warp() takes the one from source to destination.
    const Matrix coeffs = {step, 0, x, down, 1, y, 0, 0, 1};
    kernel({{src.data(), src.step, lastX, lastY}, dst.data(), dst.step, 0, 0, spanOf, &n, coeffs.data(), box});
}

// A level row whose box is the whole image, so that the box itself doesn't cut anything off.
void drawRow(Image &src, Image &dst, Map map, int method, double x, double y, double step, int n) {
    drawSlantedRow(src, dst, map, method, x, y, step, 0, n, {0, 0, src.size.width - 1, src.size.height - 1});
}

// The fourth row of equal ones is sampled.
TEST(Warp, RoundsAsEachTypeDoes) {
    using namespace kro;
    constexpr double kKept = 9;
    // Each case draws a short row, and one pixel of it is compared. Many land on a half: {0, 0, 0,
    // 1, 1} at 2.5 weighs 9/16 - 1/16 = 0.5, which becomes 1 or 0 depending on the variant.
    // Lagrange extrapolates {0, 100} at -1 with weight -6 to -600. A result equal to kKept means
    // that the pixel wasn't drawn at all.
    const struct {
        Map map;
        GeomLayoutCode code;
        int method;
        std::vector<double> row;
        double x;
        double expected[3];  // q0, q1, from q2 on
        // Row 4 lies in the middle of nine, so taps above and below exist. Cases that set y to 0
        // make the vertical taps of a cubic method reach past the upper edge.
        double y = 4, step = 1;
        int pixel = 0, n = 1;
    } cases[] = {
        {Map::kAffine, kGeom64f, kroInterNearest, {0, 1, 2, 3}, 2.5, {3, 3, 2}},
        {Map::kAffine, kGeom16u, kroInterNearest, {0, 1}, 0, {1, 0, 0}, 4, 0.1, 5, 6},
        {Map::kAffine, kGeom16u, kroInterLinear, {101, 102}, 0.5, {101, 102, 102}},
        {Map::kPerspective, kGeomP3, kroInterLinear, {0, 1}, 0.5, {1, 0, 0}},
        {Map::kPerspective, kGeom16u, kroInterCubic, {0, 0, 1, 1}, 1.5, {1, 0, 0}},
        {Map::kPerspective, kGeom32f, kroInterCubic, {0, 100}, -1, {-600, -600, -600}},
        {Map::kPerspective, kGeom32f, kroInterCubic, {0, 0, 0, 0, 0, 1}, 8, {0x1p-53, -0x1p-24, -0x1p-24}},
        {Map::kAffine, kGeom16u, kroInterCubic, {7, 7, 7, 7, 7, 7, 7, 7, 7}, -1.5, {7, kKept, kKept}},
        {Map::kAffine, kGeom16u, kroInterCubicCatmullRom, {0, 0, 0, 1, 1}, 2.5, {1, 1, 0}},
        {Map::kPerspective, kGeom16u, kroInterCubicCatmullRom, {0, 0, 0, 1, 1}, 2.5, {1, 1, 0}},
        {Map::kPerspective, kGeom16u, kroInterCubicCatmullRom, {0, 0, 0, 1, 1}, 2.5, {1, 1, 1}, 0},
        {Map::kPerspective, kGeom32f, kroInterCubicCatmullRom, {100, 200, 300}, -0.5, {106.25, 106.25, 106.25}},
        {Map::kAffine, kGeomC1, kroInterCubicCatmullRom, {0, 0, 0, 253, 253}, 2.5, {127, 127, 126}},
        {Map::kAffine, kGeomC1, kroInterCubicCatmullRom, {0, 0, 0, 253, 253}, 2.5, {127, 127, 127}, 0},
        {Map::kPerspective, kGeom16u, kroInterLinear, {0, 0, 0, 0, 0, 0, 0, 0, 65535}, 8.5, {65535, 65535, 65535}},
        {Map::kBox, kGeom8u, kroInterNearest, {7, 7}, -0.25, {kKept, kKept, kKept}},
        {Map::kBox, kGeom8u, kroInterNearest, {7, 8}, 0, {7, 7, 7}},
        {Map::kBox, kGeom8u, kroInterLinear, {0, 3}, 0.5, {2, 1, 1}},
    };
    forEachVariant([&](int variant) {
        for (const auto &c : cases) {
            Image src(c.code, {9, 9}), dst(c.code, {9, 1});
            // All rows are equal and the columns after the listed ones are 0, so in exact
            // arithmetic only the position across matters.
            for (int i = 0; i < 81; i++)
                for (int k = 0; k < src.channels; k++)
                    src.set(i % 9, i / 9, k, i % 9 < int(c.row.size()) ? c.row[i % 9] : 0);
            dst.fillRandom(kKept, kKept);
            drawRow(src, dst, c.map, c.method, c.x, c.y, c.step, c.n);
            // One expected value serves the variants from 2 on.
            for (int k = 0; k < dst.channels; k++)
                EXPECT_EQ(dst.at(c.pixel, 0, k), c.expected[std::min(variant, 2)]) << "case " << &c - cases;
        }

        // Pixels of floats go in pairs through the last variants: 7 takes 6 to the border, where tiny values are lost.
        Image tiny(kGeom32f, {9, 9}), two(kGeom32f, {2, 1});
        // 1e-39 is below the smallest normal float, about 1.2e-38, and survives only where such
        // numbers aren't flushed to zero. Position 7 needs columns 6 to 9, one more than the image
        // has, while position 6 alone would do with 5 to 8.
        for (int i = 0; i < 81; i++) tiny.set(i % 9, i / 9, 0, 1e-39);
        drawRow(tiny, two, Map::kAffine, kroInterCubicCatmullRom, 6, 4, 1, 2);
        EXPECT_EQ(two.at(0, 0) > 0, variant >= 2 && variant <= 4);

        // The last pixel of a row is weighed in another order, also where the row is longer than a block.
        if (variant == 0) return;
        Image src(kGeom16u, {9, 9}), dst(kGeom16u, {300, 1});
        // At (0.9, 0.36) the upper pair gives 149.1 and the lower 89.1, together 95.424 + 32.076 =
        // 127.5. The order of the operations decides the last bits and so whether this becomes 127
        // or 128.
        src.set(0, 0, 0, 123);
        src.set(1, 0, 0, 152);
        src.set(0, 1, 0, 36);
        src.set(1, 1, 0, 95);
        for (int n : {1, 2, 128, 129, 300})
            for (Map map : {Map::kPerspective, Map::kBox}) {
                // With step 0 the whole row comes from one position, so a pixel that differs from
                // its neighbours shows a different order of operations, not a different place.
                drawRow(src, dst, map, kroInterLinear, .9f, .36f, 0, n);
                for (int i = 0; i < n; i++) EXPECT_EQ(dst.at(i, 0), map == Map::kBox || i < n - 1 ? 128 : 127) << i;
            }
    });
}

// Pixels from outside the box, or from more than one pixel outside the image, keep their values.
TEST(Warp, DrawsWithinItsBounds) {
    forEachVariant([](int variant) {
        constexpr double kKept = -1;
        constexpr int n = 25;
        Image src(kro::kGeom32f, {9, 9}), dst(kro::kGeom32f, {n, 1});
        // Each value tells its own position: column 3 of row 2 holds 203. The values grow evenly
        // in both directions, so cubic interpolation gives u + 100 * v exactly, also where it
        // extrapolates.
        for (int i = 0; i < 81; i++) src.set(i % 9, i / 9, 0, i % 9 + 100 * (i / 9));
        for (const Map map : {Map::kAffine, Map::kPerspective, Map::kBox})
            for (const double x : {-2, 4})
                for (double y = -2; y <= 8; y += 0.5) {
                    dst.fillRandom(kKept, kKept);
                    drawSlantedRow(src, dst, map, kroInterCubic, x, y, 1 / 4., 1 / 16., n, {2, 1, 6, 5});
                    for (int i = 0; i < n; i++) {
                        const double u = x + i / 4., v = y + i / 16.;
                        // The image has indices 0 to 8, so one pixel outside means -1 to 9. Affine
                        // and perspective kernels are held to that limit and ignore the smaller
                        // box, except that variant 0 draws at any distance. Box kernels stop
                        // exactly at 2 to 6 across and 1 to 5 down.
                        const bool isNear = std::min(u, v) >= -1 && std::max(u, v) <= 9;
                        const bool isDrawn =
                            map == Map::kBox ? u >= 2 && u <= 6 && v >= 1 && v <= 5 : isNear || variant == 0;
                        ASSERT_NEAR(dst.at(i, 0), isDrawn ? u + 100 * v : kKept, 0.01) << u << ", " << v;
                    }
                }
    });
}

// Row kernels draw what the kernels of whole pictures do, which are tested above. They have none for doubles.
TEST(Warp, DrawsRowsByThemselves) {
    forEachVariant([](int variant) {
        // Variant 0 is left out, as the row kernels are compared from variant 1 on.
        if (variant == 0) return;
        const struct {
            kro::WarpRowKernel kernel;
            Map map;
            int method, margin;  // of the box around the image
        } kernels[] = {{current().WarpRowNearest, Map::kPerspective, kroInterNearest, 0},
                       {current().WarpRowNearestBox, Map::kBox, kroInterNearest, 0},
                       {current().WarpRowLinear, Map::kPerspective, kroInterLinear, 0},
                       {current().WarpRowLinearBox, Map::kBox, kroInterLinear, 0},
                       {current().WarpRowLagrange, Map::kPerspective, kroInterCubic, 1},
                       {current().WarpRowLagrange, Map::kBox, kroInterCubic, 0},
                       {current().WarpRowCatmullRom, Map::kPerspective, kroInterCubicCatmullRom, 1}};
        for (const auto &k : kernels) {
            // Only variant 1 may lack some of these kernels; the inner loop then passes over the
            // missing one.
            EXPECT_TRUE(k.kernel || variant == 1);
            for (int i = 0; i < 24 && k.kernel; i++) {
                const GeomLayoutCode code = i % 6 + i / 6 * 8;
                // A length of 0 is among the cases and must write nothing.
                const int n = randomBetween(0, 300);
                Image src(code, {randomBetween(4, 40), 7}), dst(code, {300, 1}), expected(code, {300, 1});
                src.fillRandom(0, 255);
                // The row starts up to three pixels before the image and, when long, ends behind
                // it: 299 * 0.15 is almost 45, and the image is at most 40 wide. So kernels must
                // skip pixels at both ends as well as draw between them.
                const double first = randomBetween(-3.0, 1.0), y = randomBetween(0.0, 6.0), step = 0.15;
                std::vector<float> x(n), ys(n, static_cast<float>(y));
                // Row kernels take a list of float positions in place of a matrix. They are
                // computed as first + step * j, in double and then rounded once, to agree with the
                // picture kernels bit for bit.
                for (int j = 0; j < n; j++) x[j] = static_cast<float>(step * j + first);
                // For doubles expected stays as it was created, so the row kernels have to leave
                // such a destination untouched.
                if (code < kro::kGeom64f) drawRow(src, expected, k.map, k.method, first, y, step, n);
                const int lastX = src.size.width - 1, m = k.margin;
                // The box limits the positions that are drawn. A margin of 1 lets the cubic
                // kernels reach one pixel past the image, as far as the perspective kernels go;
                // the others stop at the outermost pixel centres.
                k.kernel({code,
                          {src.data(), src.step, lastX, 6},
                          dst.data(),
                          x.data(),
                          ys.data(),
                          n,
                          {-m, -m, lastX + m, 6 + m}});
                ASSERT_EQ(dst.bytes(), expected.bytes()) << "layout " << code << ", kernel " << &k - kernels;
            }
        }
    });
}

TEST(Warp, DrawsSinglePixels) {
    forEachVariant([](int variant) {
        const kro::Warps &w = current();
        for (int i = 0; i < 24; i++) {
            const GeomLayoutCode code = i % 6 + i / 6 * 8;
            Image src(code, {9, 9}), dst(code, {1, 1});
            src.fillRandom(0, 255);
            const double x = randomBetween(0.0, 1.0), y = randomBetween(0.0, 1.0);
            // Calls one routine for the pixel at column 3 + x, row 4 + y. The four columns and
            // rows to read are listed, and the position is relative: most routines count from the
            // second tap, the table routine from the first. So first = 1 makes x + 1 from column 2
            // the same place as x from column 3.
            const auto check = [&](kro::WarpPixelRoutine routine, int method, double first) {
                routine({code & ~7,
                         src.isPlanar(),
                         src.data(),
                         src.step,
                         dst.data(),
                         src.stride,
                         src.channels,
                         {2, 3, 4, 5},
                         {3, 4, 5, 6},
                         x + first,
                         y + first});
                for (int c = 0; c < src.channels; c++)
                    EXPECT_TRUE(isRight(src, 3 + x, 4 + y, c, method, dst.at(0, 0, c), false)) << "layout " << code;
                // The destination was created with zeros and is drawn once, so a fourth sample
                // other than 0 would mean that the routine wrote to it.
                if (src.stride > src.channels) EXPECT_EQ(dst.at(0, 0, 3), 0);
            };
            check(w.WarpPixelLagrange, kroInterCubic, 0);
            check(w.WarpPixelCatmullRom, kroInterCubicCatmullRom, 0);
            // The table routine is tried on bytes only, and the polynomial one below on floats
            // only.
            if (variant && code < kro::kGeom32f) check(w.WarpPixelLagrangeTable, kroInterCubic, 1);
            if (variant && code >> 3 == 1) check(w.WarpPixelLagrangePoly, kroInterCubic, 0);
        }
        if (variant == 0) return;
        // The check above is too coarse to tell how bytes are rounded: this one is 45.6.
        const uint8_t row[] = {0, 0, 80, 0};
        uint8_t pixel;
        // The rows are all index 0 with step 0, so the vertical weights, which add up to 1, apply
        // to one and the same row. Only the position across, counted from the first tap, decides
        // the result.
        w.WarpPixelLagrangeTable({kro::kGeom8u, false, row, 0, &pixel, 1, 1, {0, 1, 2, 3}, {}, 1.51, 1.5});
        EXPECT_EQ(pixel, 46);
        // At a whole position one weight is 1 and the others are 0, so the pixel must come through
        // unchanged: index 2 gives exactly 80, and position 0 in the next row must not let the
        // neighbouring 255 leak in.
        w.WarpPixelLagrangeTable({kro::kGeom8u, false, row, 0, &pixel, 1, 1, {0, 1, 2, 3}, {}, 2, 1.5});
        EXPECT_EQ(pixel, 80);
        const uint8_t white[] = {0, 255, 0, 0};
        w.WarpPixelLagrangeTable({kro::kGeom8u, false, white, 0, &pixel, 1, 1, {0, 1, 2, 3}, {}, 0, 1.5});
        EXPECT_EQ(pixel, 0);
    });
}

TEST(Warp, RotatesImagesStoredBottomUp) {
    forEachVariant([](int) {
        for (const int channels : kChannels) {
            Image src(30, 20, channels), flipped(30, 20, channels), dst(40, 40, channels), expected(40, 40, channels);
            src.pixels.fillRandom(1, 255);
            // There is no padding, so a row is exactly step bytes long. The copy holds the same
            // picture with its rows in reverse order.
            for (int y = 0; y < 20; y++) std::memcpy(flipped.sample(0, 19 - y, 0), src.sample(0, y, 0), src.step);
            kro::WarpRequest upwards = request(src, src.all(), dst, dst.all(), 0);
            // The image starts at its last stored row, and the negative step walks back through
            // memory. Read this way the flipped source is the same picture as src.
            upwards.pSrc = flipped.sample(0, 19, 0), upwards.srcStep = -src.step;
            upwards.pDst = dst.sample(0, 39, 0), upwards.dstStep = -dst.step;
            for (const double angle : {30, 90, 180, 270})
                for (const int method : kMethods) {
                    upwards.interpolation = method;
                    rotate(src, src.all(), expected, expected.all(), angle, 20, 20, method);
                    ASSERT_EQ(current().RotateCore(upwards, angle, 20, 20), kroStatusOk);
                    // Neither destination is cleared between the rounds. Both receive the same
                    // series of drawings, so what earlier angles left behind has to agree as well.
                    for (int y = 0; y < 40; y++)
                        ASSERT_EQ(std::memcmp(dst.sample(0, 39 - y, 0), expected.sample(0, y, 0), dst.step), 0)
                            << channels << " channels, " << angle << " degrees, method " << method << ", row " << y;
                }
        }
    });
}

TEST(Warp, DrawsPixelsOnTheEdge) {
    forEachVariant([](int) {
        const struct {
            double shift;
            int first, last;
        } cases[] = {{2, 2, 5}, {2 + 1e-14, 2, 5}, {2 + 1e-12, 3, 5}, {2 - 1e-14, 2, 5}, {2 - 1e-12, 2, 4}};
        // Four columns shifted by 2 cover 2 to 5. A picture that is 1e-14 off still gets the pixel
        // on its edge, but at 1e-12 it loses it: the first column for a shift to the right, the
        // last for one to the left. Source pixels are at least 1, so 0 means not drawn.
        for (const auto &c : cases) {
            Image src(4, 4, 1), dst(8, 8, 1);
            src.pixels.fillRandom(1, 255);
            ASSERT_EQ(rotate(src, src.all(), dst, dst.all(), 0, c.shift, 0, kroInterLinear), kroStatusOk);
            for (int x = 0; x < 8; x++)
                EXPECT_EQ(dst.at(x, 1) > 0, x >= c.first && x <= c.last) << c.shift << ", " << x;
        }
    });
}

// Outlines whose course hangs on the last bits.
TEST(Warp, DrawsUpToTheEdge) {
    // A destination pixel and whether the picture should reach it; the source holds no zeros, so
    // any value above 0 counts as drawn.
    struct Drawn {
        int x, y;
        bool inside;
    };
    using Draw = std::function<KroStatus(Image &, Image &)>;
    // The matrix is captured by value because the returned function outlives the argument.
    const auto warped = [](const Matrix &matrix) -> Draw {
        return [=](Image &src, Image &dst) { return warp(src, src.all(), dst, dst.all(), matrix, kroInterNearest); };
    };
    const auto rotated = [](double angle, double x, double y, bool center) -> Draw {
        return [=](Image &src, Image &dst) {
            return rotate(src, src.all(), dst, dst.all(), angle, x, y, kroInterNearest, center);
        };
    };
    // The cases share one form whether they warp or rotate. Those that name a variant depend on
    // how it rounds intermediate results, so the same outline may take in a pixel in one variant
    // and leave it out in another.
    const struct {
        int size;
        Draw draw;
        std::vector<Drawn> pixels;
        int variant = -1;  // all
    } cases[] = {
        // Almost level edges
        {4, warped({1, 0, 2, 1e-310, 1, 0, 0, 0, 1}), {{1, 0, false}, {2, 0, true}, {3, 0, false}, {5, 1, true}}},
        {4, rotated(1e-310, 2, 1.5, true), {{1, 0, false}, {2, 0, true}, {3, 0, true}, {0, 1, true}}},
        // Only its top edge meets the destination.
        {11, rotated(0, 7 + 1e-14, 199, false), {{7, 199, false}, {8, 199, true}}},
        // The right edge lies at -1e-16 where products aren't rounded.
        {11, warped({.3, 0, -3, 0, 1, 0, 0, 0, 1}), {{0, 0, true}}, 5},
        {11, warped({.3, 0, -3, 0, 1, 0, 0, 0, 1}), {{0, 0, false}}, 6},
        // 147 / 49 * 49 is less than 147 by way of the reciprocal.
        {4, warped({49, 0, 0, 0, 49, 0, 0, 0, 49}), {{3, 3, true}}, 2},
        {4, warped({49, 0, 0, 0, 49, 0, 0, 0, 49}), {{3, 2, true}, {3, 3, false}}, 3},
    };
    forEachVariant([&](int variant) {
        for (const auto &c : cases) {
            if (c.variant >= 0 && c.variant != variant) continue;
            Image src(c.size, c.size, 1), dst(200, 200, 1);
            src.pixels.fillRandom(1, 255);
            c.draw(src, dst);
            for (const Drawn &p : c.pixels)
                EXPECT_EQ(dst.at(p.x, p.y) > 0, p.inside) << "case " << &c - cases << ", pixel " << p.x << ", " << p.y;
        }
    });
}

// Columns by their numbers: halfway between two the last bits of a position count, far to the right its first ones.
TEST(Warp, TakesTheNearestColumn) {
    forEachVariant([](int variant) {
        Image src(16, 2, 1), dst(10, 1, 1);
        // Pixels hold their column number, so the result lists the columns taken. Scaling by 0.8
        // puts pixel i at 1.25 * i: 0, 1.25, 2.5, 3.75 and so on. Only 2.5 and 7.5 lie halfway,
        // and there variant 0 differs from the rest.
        for (int i = 0; i < 32; i++) src.pixels.set(i, i % 16);
        warp(src, src.all(), dst, dst.all(), {.8, 0, 0, 0, .8, 0, 0, 0, 1}, kroInterNearest);
        EXPECT_EQ(dst.bytes(),
                  (std::vector<uint8_t>{0, 1, uint8_t(variant ? 2 : 3), 4, 5, 6, uint8_t(variant ? 8 : 7), 9, 10, 11}));

        // Floats near 4.5 million are half a pixel apart, so a position this far to the right has
        // hardly any bits left for its fraction.
        constexpr int first = 4500000;
        Image wide(first + 16, 2, 1), part(8, 1, 1);
        for (int i = 0; i < 8; i++) wide.pixels.set(first + i, i);
        warp(wide, wide.all(), part, part.all(), {1, 0, -first, 0, 1, 0, 0, 0, 1}, kroInterNearest);
        EXPECT_EQ(part.bytes(), (std::vector<uint8_t>{0, 1, 2, 3, 4, 5, 6, 7}));
    });
}

// Last bits decide which pixel is nearest to a point halfway between two.
TEST(Warp, AddsPositionsUpAsIfOneByOne) {
    for (int i = 0; i < 200000; i++) {
        // Sums that end halfway between two numbers, or pass a power of two, are the difficult ones.
        const double x =
            i % 2 ? randomBetween(0.0, 2000.0) : std::ldexp(1, randomBetween(0, 11)) + randomBetween(-32, 32) * 0x1p-42;
        // Two of three steps are a small whole number times a power of two, down to 2^-54, so that
        // they fall on or just below the last bits of x. The others are arbitrary.
        const double step =
            i % 3 ? std::ldexp(randomBetween(-32, 32), randomBetween(-54, -5)) : randomBetween(-1.0, 1.0);
        double sums[100], expected = x;
        const int count = randomBetween(1, 100);
        // addUp() stores count sums beginning with x itself and returns the one that would follow.
        // The loop rounds after each addition, so equality rules out computing x + k * step with a
        // product. After the loop expected has advanced count times and stands for that next
        // value.
        const double next = kro::common::warp::addUp(x, step, sums, count);
        for (int k = 0; k < count; k++, expected += step)
            ASSERT_EQ(sums[k], expected) << x << " + " << k << " * " << step;
        ASSERT_EQ(next, expected);
    }
}

TEST(Warp, SmoothsSlantedEdges) {
    forEachVariant([](int) {
        Image src(11, 11, 3), dst(14, 11, 3);
        for (size_t i = 0; i < src.pixels.size(); i++) src.pixels.set(i, 200);
        const Matrix slanted = {1, .2, 0, 0, 1, 0, 0, 0, 1};
        ASSERT_EQ(warp(src, src.all(), dst, dst.all(), slanted, kroInterLinear | kroInterSmoothEdge), kroStatusOk);
        // The slant moves the right edge from 10 to 11.4 in row 7. Pixel 12 lies 0.6 past it, so
        // 0.4 of 200 remains: 80.
        EXPECT_EQ(dst.at(12, 7), 80);
        Image outside(14, 11, 3);
        // The region is the same pixel alone. The picture itself doesn't reach it, so the call
        // reports that and leaves out the smoothed rim as well.
        EXPECT_EQ(warp(src, src.all(), outside, {12, 7, 1, 1}, slanted, kroInterLinear | kroInterSmoothEdge),
                  kroStatusNoQuadIntersection);
        EXPECT_EQ(outside.at(12, 7), 0);
        ASSERT_EQ(warp(src, src.all(), outside, outside.all(), {1, .25, 0, 0, 1, 0, 0, 0, 1},
                       kroInterLinear | kroInterSmoothEdge),
                  kroStatusOk);
        // In row 10 a slant of .25 puts the edge at 12.5, and pixel 13 gets half of 200.
        EXPECT_EQ(outside.at(13, 10), 100);

        // Every channel of every layout, also along the upper and the lower edge
        const Matrix steep = {1, 0, 0, .2, 1, 0, 0, 0, 1};
        // In row 1 the picture spans 0.2 to 10.2. Pixel 0 is 0.2 before it and keeps 0.8 * 200 =
        // 160, pixel 11 is 0.8 past it and gets 40. The steep matrix swaps the axes, so the same
        // numbers have to appear down a column.
        const int second[] = {160, 200, 200, 200, 200, 200, 200, 200, 200, 200, 200, 40, 0, 0};
        for (int i = 0; i < 18; i++) {
            const GeomLayoutCode code = i % 6 + i / 6 * 8;
            Image even(code, src.size), wide(code, {14, 11}), high(code, {11, 14});
            even.fillRandom(200, 200);
            warp(even, even.all(), wide, wide.all(), slanted, kroInterLinear | kroInterSmoothEdge);
            warp(even, even.all(), high, high.all(), steep, kroInterLinear | kroInterSmoothEdge);
            for (int k = 0; k < 14; k++)
                for (int c = 0; c < even.channels; c++) {
                    EXPECT_NEAR(wide.at(k, 1, c), second[k], 0.01) << "layout " << code;
                    EXPECT_NEAR(high.at(1, k, c), second[k], 0.01) << "layout " << code;
                }
        }

        // Mirrored, and in a region: there its pixels are the same, and others keep their values.
        Image mirrored(14, 11, 3), part(14, 11, 3);
        warp(src, src.all(), mirrored, mirrored.all(), {-1, -.2, 13, 0, 1, 0, 0, 0, 1},
             kroInterLinear | kroInterSmoothEdge);
        warp(src, src.all(), part, {2, 3, 10, 4}, slanted, kroInterLinear | kroInterSmoothEdge);
        for (int y = 0; y < 11; y++)
            for (int x = 0; x < 14; x++) {
                EXPECT_NEAR(mirrored.at(13 - x, y), dst.at(x, y), 1) << x << ", " << y;
                // Smoothing must respect the region too: within columns 2 to 11 and rows 3 to 6
                // the pixels equal those of the full drawing, and elsewhere they stay 0.
                EXPECT_EQ(part.at(x, y), x >= 2 && x < 12 && y >= 3 && y < 7 ? dst.at(x, y) : 0) << x << ", " << y;
            }

        // The right edge passes 3/8 pixel behind the third one of the second row. Alpha is blended, too.
        int16_t samples[8][8][4] = {};
        // Row 1 has the edge at 2 + 3 / 8 = 2.375, so pixel 3 keeps 0.625 of its old value: -100
        // becomes -62.5, and -63 is expected. The sample is the fourth one of its pixel.
        samples[1][3][3] = -100;
        const double quad[] = {0, 0, 2, 0, 5, 8, 0, 8};
        current().WarpSmoothEdge(samples, sizeof samples[0], kro::kGeom16s + kro::kGeomAC4, quad, {0, 0, 7, 7}, true);
        EXPECT_EQ(samples[1][3][3], -63);

        // Only pixels that the picture left alone change, also where its edge runs through their centres.
        for (int i = 0; i < 60; i++) {
            // Odd rounds use multiples of 45 degrees, where an edge can run exactly through pixel
            // centres; even rounds use arbitrary angles.
            const double angle = i % 2 ? 45 * (i % 16) : randomBetween(0.0, 360.0);
            Image picture(41, 41, 1), plain(90, 90, 1), smooth(90, 90, 1);
            picture.pixels.fillRandom(100, 255);
            const int x = randomBetween(10, 60), y = randomBetween(10, 60);
            rotate(picture, picture.all(), plain, plain.all(), angle, x, y, kroInterNearest);
            rotate(picture, picture.all(), smooth, smooth.all(), angle, x, y, kroInterNearest | kroInterSmoothEdge);
            int changed = 0;
            for (size_t k = 0; k < plain.pixels.size(); k++) {
                // The source holds no value below 100, so a nonzero pixel of the plain drawing
                // belongs to the picture, and smoothing may not touch it.
                if (plain.pixels[k]) ASSERT_EQ(smooth.pixels[k], plain.pixels[k]) << angle << ", " << k;
                changed += smooth.pixels[k] != plain.pixels[k];
            }
            // Asked only for arbitrary angles, as a picture at a right angle can have edges that
            // need no smoothing.
            if (i % 2 == 0) ASSERT_GT(changed, 0) << angle;
        }
    });
}

TEST(Warp, TakesRegionsWithoutLimitAndTinyAngles) {
    forEachVariant([](int) {
        // 2 + INT32_MAX doesn't fit 32 bits, so the end of the region must not be computed in that
        // type. The outcome has to equal that of regions cut to the images: 2 + 18 = 20 and 2 + 38
        // = 40.
        const ImageRect unlimited = {2, 2, INT32_MAX, INT32_MAX};
        Image src(20, 20, 1), dst(40, 40, 1), expected(40, 40, 1);
        src.pixels.fillRandom(1, 255);
        const Matrix shifted = {1, .1, 5, 0, 1, 5, 0, 0, 1};
        for (double angle : {10.0, 90.0, -1e-20}) {
            rotate(src, unlimited, dst, unlimited, angle, 5, 20, kroInterLinear);
            // An angle of -1e-20 has to draw the same as 0. Neither destination is cleared between
            // angles, but both go through the same drawings.
            rotate(src, {2, 2, 18, 18}, expected, {2, 2, 38, 38}, angle < 0 ? 0 : angle, 5, 20, kroInterLinear);
            EXPECT_EQ(dst.bytes(), expected.bytes()) << angle;
            // Guards against two empty results that would agree without having drawn anything;
            // 1600 is 40 * 40 zeros.
            EXPECT_NE(dst.bytes(), std::vector<uint8_t>(1600)) << angle;
        }
        warp(src, unlimited, dst, unlimited, shifted, kroInterLinear);
        warp(src, {2, 2, 18, 18}, expected, {2, 2, 38, 38}, shifted, kroInterLinear);
        EXPECT_EQ(dst.bytes(), expected.bytes());
    });
}

TEST(Warp, RefusesWhatItCannotDraw) {
    // The horizon is where the divisor becomes 0. With -.01 in the last row it is 1 - .01 * 100 =
    // 0 at column 100, the last of 101, so merely touching a corner is refused. For the image of 7
    // by 14 it is 1 - 6 / 19 - 13 / 19, which is 0 only in exact arithmetic.
    const struct {
        ImageSize size;
        Matrix matrix;
        KroStatus status;
    } cases[] = {
        {{101, 101}, {1, 0, 0, 0, 1, 0, -.01, 0, 1}, kroStatusBadTransform},          // the horizon touches two corners
        {{101, 101}, {-1, 0, 100, 0, 1, 0, -.005, -.005, 1}, kroStatusBadTransform},  // or one,
        {{7, 14}, {1, 0, 0, 0, 1, 0, -1 / 19., -1 / 19., 1}, kroStatusBadTransform},  // but for rounding errors
        {{101, 101}, {1, 0, 0, 0, 1, 0, -.02, 0, 1}, kroStatusBadTransform},          // or crosses the region
        {{6, 8}, {1, 0, 1, -1, -1, 0, 2, 1, 1}, kroStatusBadTransform},               // singular
        {{8, 8}, {.3, .8, 0, .8, -.6, -.2, 1.65, .3, -.3}, kroStatusBadTransform},    // but for rounding errors
        {{4, 4}, {1, 0, 1, 0, 1, 0, 1, 0, 0}, kroStatusBadTransform},
        {{4, 4}, {1, 0, kNaN, 0, 1, 0, 0, 0, 1}, kroStatusBadTransform},
        {{4, 4}, {1, 0, kInfinity, 0, 1, 0, 0, 0, 1}, kroStatusBadTransform},
        {{4, 4}, {1, 0, 200, 0, 1, 0, 0, 0, 1}, kroStatusNoQuadIntersection},
        {{4, 4}, {1, 0, 1e14, 0, 1, 0, 0, 0, 1}, kroStatusBadTransform},  // too far away
        {{4, 4}, {1, 0, 0, 0, 0, 1, 0, 5, 1}, kroStatusOk},
    };
    forEachVariant([&](int) {
        for (const auto &c : cases) {
            Image src(c.size.width, c.size.height, 1), dst(100, 100, 1);
            src.pixels.fillRandom(1, 255);
            EXPECT_EQ(warp(src, src.all(), dst, dst.all(), c.matrix, kroInterNearest), c.status);
            const std::vector<uint8_t> result = dst.bytes();
            // The source has no zeros, so nonzero pixels are the drawn ones. The accepted matrix
            // maps (x, y) to (x, 1) / (5 * y + 1): row 0 of the source lands on row 1, and the
            // rest falls between rows 0 and 1. That makes four pixels, with (3, 1) taken from (3,
            // 0). Refused calls must draw none.
            const int drawn = 10000 - std::count(result.begin(), result.end(), 0);
            EXPECT_EQ(drawn, c.status == kroStatusOk ? 4 : 0);
            if (drawn) EXPECT_EQ(dst.at(3, 1), src.at(3, 0));
        }
        Image src(20, 20, 1), dst(20, 20, 1);
        src.pixels.fillRandom(1, 255);
        for (double bad : {kNaN, kInfinity, -kInfinity, 1e300})
            for (double angle : {30, 90, 180})
                for (bool center : {false, true}) {
                    const KroStatus status =
                        rotate(src, src.all(), dst, dst.all(), angle, bad, 3, kroInterLinear, center);
                    // Either status will do, since quarter turns may find that the regions don't
                    // meet where other angles refuse the shift. 1e300 is finite but far outside
                    // what a position can be.
                    EXPECT_TRUE(status == kroStatusBadTransform || status == kroStatusNoRoiIntersection) << status;
                    if (!std::isfinite(bad))
                        EXPECT_EQ(rotate(src, src.all(), dst, dst.all(), bad, 0, 0, kroInterLinear, center),
                                  kroStatusBadAngle);
                }
        // After all these refusals the destination must still be zero.
        EXPECT_EQ(dst.bytes(), std::vector<uint8_t>(400));
    });
}

TEST(Warp, ChecksItsArgumentsInOrder) {
    // Regions that are bad across the image, then the same down
    const struct {
        // For an image of 8 by 8: an empty region, one that starts at -1, one that starts just
        // past the end, and one of which a single line lies inside.
        ImageRect none, before, outside, line;
    } regions[] = {{{0, 0, 0, 1}, {-1, 0, 9, 8}, {8, 0, 1, 1}, {7, 0, 5, 5}},
                   {{0, 0, 1, 0}, {0, -1, 8, 9}, {0, 8, 1, 1}, {0, 7, 5, 5}}};
    forEachVariant([&](int) {
        Image image(8, 8, 1), result(8, 8, 1);
        uint8_t *const p = image.pixels.data(), *const q = result.pixels.data();
        const ImageRect all = image.all();
        const double identity[] = {1, 0, 0, 0, 1, 0, 0, 0, 1}, zero[9] = {};
        for (const auto &[none, before, outside, line] : regions) {
            for (double angle : {30, 90}) {
                // Quarter turns copy whole pixels and need no neighbours. So they accept a region
                // of a single line and don't mind an interpolation flag that other angles refuse.
                const bool exact = angle == 90;
                // Nearly everything is wrong here, and the status tells what is checked first. The
                // next calls repair one argument after another, so the expectations fix the order:
                // angle, pointers, sizes, then interpolation before the meeting of the regions.
                EXPECT_EQ(kroiRotate_8u_C1R(nullptr, {0, 0}, 0, none, q, 0, none, kNaN, 0, 0, 0), kroStatusBadAngle);
                EXPECT_EQ(kroiRotate_8u_C1R(nullptr, {0, 0}, 0, none, q, 0, none, angle, 0, 0, 0),
                          kroStatusNullPointer);
                EXPECT_EQ(kroiRotate_8u_C1R(p, {8, 8}, 8, outside, q, 8, none, angle, 0, 0, 0), kroStatusBadSize);
                EXPECT_EQ(kroiRotate_8u_C1R(p, {8, 0}, 8, all, q, 8, all, angle, 0, 0, 2), kroStatusBadSize);
                EXPECT_EQ(kroiRotate_8u_C1R(p, {8, 8}, 8, before, q, 8, all, angle, 0, 7, 2), kroStatusBadSize);
                EXPECT_EQ(kroiRotate_8u_C1R(p, {8, 8}, 8, outside, q, 8, all, angle, 0, 0, 2 | kroInterAntialias),
                          exact ? kroStatusNoRoiIntersection : kroStatusBadInterpolation);
                EXPECT_EQ(kroiRotate_8u_C1R(p, {8, 8}, 8, outside, q, 8, all, angle, 0, 0, 2),
                          kroStatusNoRoiIntersection);
                EXPECT_EQ(kroiRotate_8u_C1R(p, {8, 8}, 8, line, q, 8, all, angle, 0, 7, 2),
                          exact ? kroStatusOk : kroStatusRoiTooSmall);
                EXPECT_EQ(kroiRotate_8u_C1R(p, {8, 8}, 8, all, q, 8, all, angle, 99, 0, 2),
                          exact ? kroStatusNoRoiIntersection : kroStatusNoQuadIntersection);
            }
            // The same for perspective: pointers, sizes, steps, interpolation, matrix, regions.
            // With zero as matrix and a region outside the image, method 5 is reported first, then
            // the matrix once the method is right, and the region last.
            EXPECT_EQ(kroiWarpPerspective_8u_C1R(p, {0, 0}, 0, none, q, 0, none, nullptr, 0), kroStatusNullPointer);
            EXPECT_EQ(kroiWarpPerspective_8u_C1R(p, {8, 8}, 0, none, q, 0, all, zero, 0), kroStatusBadSize);
            EXPECT_EQ(kroiWarpPerspective_8u_C1R(p, {8, 8}, 8, outside, q, 0, all, zero, 0), kroStatusBadStep);
            EXPECT_EQ(kroiWarpPerspective_8u_C1R(p, {8, 8}, 0, outside, q, 8, all, zero, 0), kroStatusBadStep);
            EXPECT_EQ(kroiWarpPerspective_8u_C1R(p, {8, 8}, 8, outside, q, 8, all, zero, 5), kroStatusBadInterpolation);
            EXPECT_EQ(kroiWarpPerspective_8u_C1R(p, {8, 8}, 8, outside, q, 8, all, zero, 2), kroStatusBadTransform);
            EXPECT_EQ(kroiWarpPerspective_8u_C1R(p, {8, 8}, 8, outside, q, 8, all, identity, 2),
                      kroStatusNoRoiIntersection);
            EXPECT_EQ(kroiWarpPerspective_8u_C1R(p, {8, 8}, 8, line, q, 8, all, identity, 2), kroStatusRoiTooSmall);
        }
    });
}

TEST(Warp, ChecksLayoutsAndPlanes) {
    forEachVariant([](int) {
        Image src(kro::kGeomP4, {8, 8}), dst(kro::kGeomP4, {8, 8});
        const double identity[] = {1, 0, 0, 0, 1, 0, 0, 0, 1}, zero[9] = {};
        kro::WarpRequest r = request(src, src.all(), dst, dst.all(), kroInterLinear);
        // Runs both engines on the same request and demands one status from them, so each
        // expectation below counts for affine and perspective alike.
        const auto run = [&](const double *coeffs) {
            const KroStatus affine = current().AffineWarpEngine(r, coeffs);
            EXPECT_EQ(current().WarpPerspectiveCore(r, coeffs), affine);
            return affine;
        };
        // Codes whose low bits are 6 or 7, or whose type is above 3. The coefficients are null, so
        // the layout has to be refused before they are looked at, while a bad angle is reported
        // even before the layout.
        for (GeomLayoutCode code : {-1, 6, 7, 14, 30, 32, 1 << 20}) {
            r.layoutCode = code;
            EXPECT_EQ(run(nullptr), kroStatusBadArgument) << code;
            EXPECT_EQ(current().RotateCore(r, 90, 0, 0), kroStatusBadArgument) << code;
            EXPECT_EQ(current().RotateCore(r, kNaN, 0, 0), kroStatusBadAngle) << code;
        }
        r.layoutCode = kro::kGeom64f;
        EXPECT_EQ(current().WarpPerspectiveCore(r, identity), kroStatusBadArgument);
        r.layoutCode = kro::kGeomP4;
        // The request points to the array of planes inside the image, so clearing an entry takes
        // effect without building a new request.
        dst.plane[3] = nullptr;
        EXPECT_EQ(run(zero), kroStatusNullPointer);
        EXPECT_EQ(current().RotateCore(r, 90, 0, 7), kroStatusNullPointer);
        // Moves the null pointer from the destination to the source, which must be refused in the
        // same way.
        std::swap(src.plane[3], dst.plane[3]);
        EXPECT_EQ(run(zero), kroStatusNullPointer);
        // The matrix is zero throughout, which shows that the method is checked before the
        // transform.
        for (const int32_t method : {0, 3, 5, 7}) {
            r.interpolation = method;
            EXPECT_EQ(run(zero), kroStatusBadInterpolation) << method;
        }

        // Far corners: whether the picture meets the region comes first.
        Image near(8, 8, 1);
        r = request(near, near.all(), near, near.all(), kroInterLinear);
        // The first scales so much that its corners lie too far out, although it covers the
        // region; the second only shifts the picture far away, so it misses the region and is
        // reported as such. The third has a determinant of about 1e-12, next to singular.
        const double huge[] = {1e20, 0, -1e15, 0, 1e20, -1e15}, far[] = {1, 0, 1e15, 0, 1, 0};
        const double flat[] = {1, 1, 0, 1, 1 + 1e-12, 0};
        EXPECT_EQ(current().AffineWarpEngine(r, huge), kroStatusBadTransform);
        EXPECT_EQ(current().AffineWarpEngine(r, flat), kroStatusBadTransform);
        EXPECT_EQ(current().AffineWarpEngine(r, far), kroStatusNoQuadIntersection);
    });
}

// Whatever the matrix, a source of one colour gives that colour only, and nothing outside is read or written. The
// engines refuse the worst matrices, kernels don't.
TEST(Warp, StaysInsideItsImages) {
    forEachVariant([](int) {
        for (int i = 0; i < 3000; i++) {
            // Four successive rounds share one k and with it one layout, so each layout gets two
            // engine calls, an affine kernel and a perspective one.
            const int task = i % 4, k = i / 4;  // an engine, again, an affine kernel, a perspective one
            // Odd k go through the 18 layouts of bytes, floats and 16-bit samples; even k stay
            // with the three that have exported functions.
            const GeomLayoutCode code = k % 2 ? k / 2 % 6 + k / 12 % 3 * 8 : std::array{0, 1, 4}[k / 2 % 3];
            Image src(code, {randomBetween(4, 12), randomBetween(4, 12)}), dst(code, {30, 30});
            // 50077 needs all 16 bits and is above the range of a signed sample, so a mistaken
            // sign would show. The old value 5 is far from both colours.
            const int colour = src.sampleSize == 2 ? 50077 : 77, old = 5;
            dst.fillRandom(old, old);
            // Only drawn channels get the colour. A fourth undrawn sample keeps what it had, so
            // reading it by mistake gives another value.
            for (int y = 0; y < src.size.height; y++)
                for (int x = 0; x < src.size.width; x++)
                    for (int c = 0; c < src.channels; c++) src.set(x, y, c, colour);
            Matrix matrix;
            // Small whole numbers give many singular or degenerate matrices. The others range over
            // many powers of two, with coefficients of very different sizes in one matrix.
            for (double &v : matrix)
                v = i % 3 ? randomBetween(-6, 6) : std::ldexp(randomBetween(-1.0, 1.0), randomBetween(-40, 20));
            if (task < 2) {
                // The status is ignored on purpose: a refusal and a drawing are both fine as long
                // as the pixels pass the check below.
                warp(src, src.all(), dst, dst.all(), matrix, kMethods[randomBetween(0, 3)]);
            } else {
                // Puts NaN, an infinity or a huge number into one coefficient. Engines would
                // refuse it, but a kernel gets it unchecked and has to turn it into positions that
                // stay inside the image.
                if (i % 5 == 0) matrix[i % 9] = std::array{kNaN, kInfinity, -kInfinity, 1e300}[i / 5 % 4];
                const bool affine = task == 2;
                // The perspective table offers seven slots, four usual methods and three for the
                // box; slots from 4 on are found behind the first 72 entries.
                const int slot = randomBetween(0, affine ? 3 : 6), row = (code & 7) + 6 * (code >> 3);
                const kro::WarpKernel kernel = affine ? current().AffineKernelTable[4 * row + slot]
                                               : slot < 4
                                                   ? current().WarpPerspectiveKernelTable[4 * row + slot]
                                                   : current().WarpPerspectiveKernelTable[72 + 3 * row + slot - 4];
                // Spans normally follow the outline of the picture. Here each row is claimed in
                // full, so nothing but the kernel's own limits keeps it from reading outside the
                // source.
                const auto spanOf = [](const void *, int32_t) { return kro::WarpSpan{0, 29}; };
                const int lastX = src.size.width - 1, lastY = src.size.height - 1;
                kernel({{src.data(), src.step, lastX, lastY},
                        dst.data(),
                        dst.step,
                        0,
                        29,
                        spanOf,
                        nullptr,
                        matrix.data(),
                        {0, 0, lastX, lastY}});
            }
            // Positions outside the image extrapolate, floats with rounding errors.
            for (int y = 0; y < 30; y++)
                for (int x = 0; x < 30; x++)
                    for (int c = 0; c < src.channels; c++)
                        ASSERT_TRUE(dst.at(x, y, c) == old || std::fabs(dst.at(x, y, c) - colour) < 0.1)
                            << "layout " << code << ", case " << i << ": " << dst.at(x, y, c);
        }
    });
}

// Hosts may let floating-point exceptions end the program.
TEST(Warp, RaisesNoFloatingPointExceptions) {
    forEachVariant([](int variant) {
        // Variant 0 isn't held to this.
        if (variant == 0) return;
        Image src(20, 20, 1), dst(20, 20, 1);
        const uint32_t usual = kro::GetMxcsr();
        const auto check = [&](double angle, double shift) {
            const Matrix matrix = {1, 0, shift, 0, 1, 0, 0, 0, 1};
            // A control word of 0 leaves all SSE exceptions unmasked, so an operation that raises
            // one, even by an inexact result, ends the program unless the code masks exceptions
            // itself.
            kro::LoadMxcsr(0);
            const KroStatus turned = rotate(src, src.all(), dst, dst.all(), angle, shift, shift, kroInterLinear);
            const KroStatus centred = rotate(src, src.all(), dst, dst.all(), angle, shift, shift, kroInterCubic, true);
            const KroStatus warped = warp(src, src.all(), dst, dst.all(), matrix, kroInterCubic);
            // Exceptions leave sticky flags in this register. Reading 0 shows that the calls put
            // back the control word and left no flag behind.
            const uint32_t after = kro::GetMxcsr();
            // The usual word returns before the checks, as code outside the warps may raise
            // exceptions freely.
            kro::LoadMxcsr(usual);
            EXPECT_EQ(after, 0u);
            return turned == kroStatusOk && centred == kroStatusOk && warped == kroStatusOk;
        };
        // The first shift is too small for a normal float, the second for a normal double. Both
        // must be drawn without an exception, while NaN has to be refused just as quietly: the
        // test of the register applies to that call as well.
        EXPECT_TRUE(check(30, 1e-40));
        EXPECT_TRUE(check(0, 1e-310));
        EXPECT_FALSE(check(1e-310, kNaN));
    });
}

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <limits>

#include "core/fpu.h"
#include "image/geometry/maps.h"
#include "testing.h"

namespace {

using Matrix = std::array<double, 9>;

constexpr int kMethods[] = {kroInterNearest, kroInterLinear, kroInterCubic, kroInterCubicCatmullRom};
constexpr int kChannels[] = {1, 3, 4};
constexpr double kInfinity = std::numeric_limits<double>::infinity(), kNaN = std::numeric_limits<double>::quiet_NaN();

struct Image {
    ImageSize size;
    int channels, step;
    Guarded<uint8_t> pixels;

    Image(int width, int height, int channels, int padding = 0)
        : size{width, height},
          channels(channels),
          step(width * channels + padding),
          pixels(step * (height - 1) + width * channels, padding) {}

    ImageRect all() const { return {0, 0, size.width, size.height}; }
    int at(int x, int y, int c = 0) const { return pixels[y * step + x * channels + c]; }
    std::vector<uint8_t> bytes() { return {pixels.data(), pixels.data() + pixels.size()}; }
};

KroStatus rotate(Image &src, ImageRect from, Image &dst, ImageRect to, double angle, double x, double y, int method,
                 bool center = false) {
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
    const auto function = src.channels == 1   ? kroiWarpPerspective_8u_C1R
                          : src.channels == 3 ? kroiWarpPerspective_8u_C3R
                                              : kroiWarpPerspective_8u_C4R;
    return function(src.pixels.data(), src.size, src.step, from, dst.pixels.data(), dst.step, to, matrix.data(),
                    method);
}

// What source position (x, y) should give, in exact arithmetic.
double valueAt(const Image &src, double x, double y, int c, int method) {
    struct Taps {
        int first;
        std::vector<double> weights;
    };
    const auto taps = [method](double at, int size) -> Taps {
        const int whole = static_cast<int>(std::floor(at));
        if (method == kroInterLinear) {
            const int first = std::clamp(whole, 0, size - 2);
            return {first, {first + 1 - at, at - first}};
        }
        std::vector<double> weights(4, 1);
        if (method == kroInterCubic) {
            const int first = std::clamp(whole - 1, 0, size - 4);
            for (int i = 0; i < 4; i++)
                for (int j = 0; j < 4; j++)
                    if (i != j) weights[i] *= (at - first - j) / (i - j);
            return {first, weights};
        }
        for (int i = 0; i < 4; i++) {
            const double d = std::fabs(at - (whole - 1 + i));
            weights[i] = d < 1 ? (1.5 * d - 2.5) * d * d + 1 : ((-0.5 * d + 2.5) * d - 4) * d + 2;
        }
        return {whole - 1, weights};
    };
    const Taps across = taps(x, src.size.width), down = taps(y, src.size.height);
    double sum = 0;
    for (size_t j = 0; j < down.weights.size(); j++)
        for (size_t i = 0; i < across.weights.size(); i++)
            sum += across.weights[i] * down.weights[j] *
                   src.at(std::clamp<int>(across.first + i, 0, src.size.width - 1),
                          std::clamp<int>(down.first + j, 0, src.size.height - 1), c);
    return std::clamp(sum, 0.0, 255.0);
}

// Whether a pixel is what its source position should give: to the nearest, but perspective rounds linear down.
bool isRight(const Image &src, double x, double y, int c, int method, int result, bool roundsDown) {
    constexpr double near = 1e-4;  // positions may be floats
    if (method == kroInterNearest) {
        for (double dx : {-near, near})
            for (double dy : {-near, near})
                if (src.at(std::clamp<int>(std::floor(x + dx + 0.5), 0, src.size.width - 1),
                           std::clamp<int>(std::floor(y + dy + 0.5), 0, src.size.height - 1), c) == result)
                    return true;
        return false;
    }
    const double error = result - valueAt(src, x, y, c, method);
    if (roundsDown && (method == kroInterLinear)) return error < 0.05 && error > -1.05;
    // Lagrange takes its weights from steps of 1/512 pixel.
    return std::fabs(error) < (method == kroInterCubic ? 1.5 : 0.55);
}

Matrix inverse(const Matrix &m) {
    return {m[4] * m[8] - m[7] * m[5], m[7] * m[2] - m[1] * m[8], m[1] * m[5] - m[4] * m[2],
            m[5] * m[6] - m[3] * m[8], m[8] * m[0] - m[2] * m[6], m[2] * m[3] - m[5] * m[0],
            m[3] * m[7] - m[4] * m[6], m[6] * m[1] - m[7] * m[0], m[0] * m[4] - m[1] * m[3]};
}

// Draws a random picture with a random region and method, and looks at every pixel of the destination.
void checkPicture(int variant, const Matrix &matrix, bool perspective,
                  const std::function<KroStatus(Image &, ImageRect, Image &, ImageRect, int)> &draw) {
    const int channels = kChannels[randomBetween(0, 2)];
    int method = kMethods[randomBetween(0, 3)];
    const bool wide = randomBetween(0, 7) == 0;  // more than one block of pixels
    Image src(wide ? randomBetween(130, 300) : randomBetween(2, 40), randomBetween(2, wide ? 8 : 40), channels,
              randomBetween(0, 3));
    Image dst(wide ? 300 : randomBetween(1, 50), randomBetween(1, wide ? 8 : 50), channels, randomBetween(0, 3));
    src.pixels.fillRandom(0, 255);
    dst.pixels.fillRandom(0, 255);
    const std::vector<uint8_t> old = dst.bytes();
    const ImageRect from = {randomBetween(0, src.size.width - 2), randomBetween(0, src.size.height - 2),
                            randomBetween(2, 300), randomBetween(2, 300)};
    const int left = randomBetween(0, dst.size.width - 1), top = randomBetween(0, dst.size.height - 1);
    const ImageRect to = {left, top, randomBetween(1, dst.size.width - left), randomBetween(1, dst.size.height - top)};
    const KroStatus status = draw(src, from, dst, to, method);
    ASSERT_TRUE(status == kroStatusOk || status == kroStatusNoQuadIntersection) << status;

    // Small images don't have all taps.
    if (std::min(src.size.width, src.size.height) < 4 && (method == kroInterCubic || perspective))
        method = std::min<int>(method, kroInterLinear);
    const Matrix back = inverse(matrix);
    const double right = std::min(src.size.width, from.x + from.width) - 1,
                 bottom = std::min(src.size.height, from.y + from.height) - 1;
    for (int y = 0; y < dst.size.height; y++)
        for (int x = 0; x < dst.size.width; x++) {
            const double w = back[6] * x + back[7] * y + back[8];
            const double u = (back[0] * x + back[1] * y + back[2]) / w, v = (back[3] * x + back[4] * y + back[5]) / w;
            // How far inside the region, in pixels.
            const double depth = x < to.x || y < to.y || x >= to.x + to.width || y >= to.y + to.height
                                     ? -1
                                     : std::min({u - from.x, v - from.y, right - u, bottom - v});
            for (int c = 0; c < channels; c++) {
                const bool kept = dst.at(x, y, c) == old[y * dst.step + x * channels + c];
                const bool drawn = depth > -1e-6 && isRight(src, std::max(u, 0.0), std::max(v, 0.0), c, method,
                                                            dst.at(x, y, c), perspective && variant > 0);
                ASSERT_TRUE(depth > 1e-6 ? drawn : kept || drawn)
                    << "method " << method << ", " << channels << " channels, pixel " << x << ", " << y << " is "
                    << dst.at(x, y, c) << ", not from " << u << ", " << v;
            }
        }
}

}  // namespace

TEST(Warp, RotatesAboutThePointsThatItIsTold) {
    forEachVariant([](int variant) {
        for (int i = 0; i < 300 && !testing::Test::HasFatalFailure(); i++) {
            const double angle =
                i % 4 ? randomBetween(-500.0, 500.0) : 15 * randomBetween(-30, 30) + (i % 8 ? 0 : 1e-3);
            const double radians = angle * std::acos(-1) / 180, c = std::cos(radians), s = std::sin(radians);
            double x = randomBetween(-5.0, 40.0), y = randomBetween(-5.0, 40.0);
            const bool center = i % 2;
            const Matrix matrix = {c, s, center ? x - x * c - y * s : x, -s, c, center ? y + x * s - y * c : y, 0,
                                   0, 1};
            SCOPED_TRACE("angle " + std::to_string(angle));
            checkPicture(variant, matrix, false, [&](Image &src, ImageRect from, Image &dst, ImageRect to, int method) {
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
            const Matrix matrix = {size + r(.2), r(.2), r(20), r(.2), size + r(.2), r(20), r(1e-3), r(1e-3), 1};
            checkPicture(variant, matrix, true, [&](Image &src, ImageRect from, Image &dst, ImageRect to, int method) {
                return warp(src, from, dst, to, matrix, method);
            });
        }
    });
}

// Every pixel of the region lands on one of the destination's.
TEST(Warp, TurnsByWholePixels) {
    forEachVariant([](int) {
        for (int i = 0; i < 400; i++) {
            const int channels = kChannels[i % 3], angle = 90 * randomBetween(-7, 7);
            const int c = angle % 360 == 0 ? 1 : angle % 180 == 0 ? -1 : 0;
            const int s = c ? 0 : (angle % 360 + 360) % 360 == 90 ? 1 : -1;
            if (c == 1) continue;
            Image src(randomBetween(1, 70), randomBetween(1, 70), channels, i % 4);
            Image dst(randomBetween(1, 70), randomBetween(1, 70), channels, i % 3);
            src.pixels.fillRandom(0, 255);
            std::vector<uint8_t> expected = dst.bytes();
            const ImageRect from = {randomBetween(0, src.size.width / 2), randomBetween(0, src.size.height / 2),
                                    randomBetween(1, 70), randomBetween(1, 70)};
            const int left = randomBetween(0, dst.size.width - 1), top = randomBetween(0, dst.size.height - 1);
            const ImageRect to = i % 2 ? dst.all() : ImageRect{left, top, dst.size.width - left, dst.size.height - top};
            if (from.x >= src.size.width || from.y >= src.size.height) continue;
            const int xShift = randomBetween(-20, 20) + (c < 0 ? src.size.width : s < 0 ? src.size.height : 0);
            const int yShift = randomBetween(-20, 20) + (c < 0 ? src.size.height : s > 0 ? src.size.width : 0);
            bool any = false;
            for (int y = from.y; y < std::min(from.y + from.height, src.size.height); y++)
                for (int x = from.x; x < std::min(from.x + from.width, src.size.width); x++) {
                    const int u = x * c + y * s + xShift, v = y * c - x * s + yShift;
                    if (u < to.x || v < to.y || u >= to.x + to.width || v >= to.y + to.height) continue;
                    any = true;
                    for (int k = 0; k < channels; k++) expected[v * dst.step + u * channels + k] = src.at(x, y, k);
                }
            ASSERT_EQ(rotate(src, from, dst, to, angle, xShift, yShift, 0),
                      any ? kroStatusOk : kroStatusNoRoiIntersection);
            ASSERT_EQ(dst.bytes(), expected) << angle << ", " << channels << " channels";
        }
    });
}

// What decides halves, and how the variants differ.
TEST(Warp, RoundsAsEachMethodDoes) {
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
                for (size_t i = 0; i < src.pixels.size(); i++) src.pixels.set(i, row[i / channels % 6]);
                ASSERT_EQ(warp(src, src.all(), dst, dst.all(), {1, 0, -.5, 0, 1, 0, 0, 0, 1}, c.method), kroStatusOk);
                for (int i = 0; i < 20 * channels; i++)
                    EXPECT_EQ(dst.pixels[i], (variant ? c.others : c.generic)[i / channels % 5])
                        << "method " << c.method;
                // Rotation rounds halves up.
                ASSERT_EQ(rotate(src, src.all(), dst, dst.all(), 0, -.5, 0, c.method), kroStatusOk);
                if (c.method <= kroInterLinear) EXPECT_EQ(dst.at(4, 3), c.generic[4]);
            }
    });
}

// A sum close to 98.5
TEST(Warp, WeighsBorderPixelsInDouble) {
    forEachVariant([](int variant) {
        Image src(9, 9, 1), dst(9, 9, 1);
        const int row[] = {180, 100, 130, 170};
        for (int i = 0; i < 81; i++) src.pixels.set(i, i % 9 < 4 ? row[i % 9] : 0);
        rotate(src, src.all(), dst, dst.all(), 0, -1.1, 0, kroInterCubicCatmullRom);
        if (variant == 1) EXPECT_EQ(dst.at(0, 0), 99);
    });
}

TEST(Warp, RotatesImagesStoredBottomUp) {
    forEachVariant([](int) {
        Image src(30, 20, 3), flipped(30, 20, 3), dst(40, 40, 3), expected(40, 40, 3);
        src.pixels.fillRandom(1, 255);
        for (int y = 0; y < 20; y++) std::memcpy(flipped.pixels.data() + (19 - y) * 90, src.pixels.data() + y * 90, 90);
        uint8_t *const lastRow = flipped.pixels.data() + 19 * 90;
        for (double angle : {30, 90, 180, 270})
            for (int method : kMethods) {
                rotate(src, src.all(), expected, expected.all(), angle, 20, 20, method);
                ASSERT_EQ(kroiRotate_8u_C3R(lastRow, {30, 20}, -90, src.all(), dst.pixels.data(), 120, dst.all(), angle,
                                            20, 20, method),
                          kroStatusOk);
                ASSERT_EQ(dst.bytes(), expected.bytes()) << angle << ", method " << method;
            }
    });
}

TEST(Warp, DrawsPixelsOnTheEdge) {
    forEachVariant([](int) {
        const struct {
            double shift;
            int first, last;
        } cases[] = {{2, 2, 5}, {2 + 1e-14, 2, 5}, {2 + 1e-12, 3, 5}, {2 - 1e-14, 2, 5}, {2 - 1e-12, 2, 4}};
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
    struct Drawn {
        int x, y;
        bool inside;
    };
    using Draw = std::function<KroStatus(Image &, Image &)>;
    const auto warped = [](const Matrix &matrix) -> Draw {
        return [=](Image &src, Image &dst) { return warp(src, src.all(), dst, dst.all(), matrix, kroInterNearest); };
    };
    const auto rotated = [](double angle, double x, double y, bool center) -> Draw {
        return [=](Image &src, Image &dst) {
            return rotate(src, src.all(), dst, dst.all(), angle, x, y, kroInterNearest, center);
        };
    };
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
        for (int i = 0; i < 32; i++) src.pixels.set(i, i % 16);
        warp(src, src.all(), dst, dst.all(), {.8, 0, 0, 0, .8, 0, 0, 0, 1}, kroInterNearest);
        EXPECT_EQ(dst.bytes(),
                  (std::vector<uint8_t>{0, 1, uint8_t(variant ? 2 : 3), 4, 5, 6, uint8_t(variant ? 8 : 7), 9, 10, 11}));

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
        const double step =
            i % 3 ? std::ldexp(randomBetween(-32, 32), randomBetween(-54, -5)) : randomBetween(-1.0, 1.0);
        double sums[100], expected = x;
        const int count = randomBetween(1, 100);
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
        const int second[] = {160, 200, 200, 200, 200, 200, 200, 200, 200, 200, 200, 40, 0, 0};
        for (int x = 0; x < 14; x++) EXPECT_EQ(dst.at(x, 1, x % 3), second[x]) << x;
        EXPECT_EQ(dst.at(12, 7), 80);

        // Only pixels that the picture left alone change, also where its edge runs through their centres.
        for (int i = 0; i < 60; i++) {
            const double angle = i % 2 ? 45 * (i % 16) : randomBetween(0.0, 360.0);
            Image picture(41, 41, 1), plain(90, 90, 1), smooth(90, 90, 1);
            picture.pixels.fillRandom(100, 255);
            const int x = randomBetween(10, 60), y = randomBetween(10, 60);
            rotate(picture, picture.all(), plain, plain.all(), angle, x, y, kroInterNearest);
            rotate(picture, picture.all(), smooth, smooth.all(), angle, x, y, kroInterNearest | kroInterSmoothEdge);
            int changed = 0;
            for (size_t k = 0; k < plain.pixels.size(); k++) {
                if (plain.pixels[k]) ASSERT_EQ(smooth.pixels[k], plain.pixels[k]) << angle << ", " << k;
                changed += smooth.pixels[k] != plain.pixels[k];
            }
            if (i % 2 == 0) ASSERT_GT(changed, 0) << angle;
        }
    });
}

TEST(Warp, TakesRegionsWithoutLimitAndTinyAngles) {
    forEachVariant([](int) {
        const ImageRect unlimited = {1, 1, INT32_MAX, INT32_MAX};
        Image src(20, 20, 1), dst(40, 40, 1), expected(40, 40, 1);
        src.pixels.fillRandom(1, 255);
        const Matrix shifted = {1, .1, 5, 0, 1, 5, 0, 0, 1};
        for (double angle : {10.0, 90.0, -1e-20}) {
            rotate(src, unlimited, dst, unlimited, angle, 5, 20, kroInterLinear);
            rotate(src, {1, 1, 19, 19}, expected, {1, 1, 39, 39}, angle < 0 ? 0 : angle, 5, 20, kroInterLinear);
            EXPECT_EQ(dst.bytes(), expected.bytes()) << angle;
            EXPECT_NE(dst.bytes(), std::vector<uint8_t>(1600)) << angle;
        }
        warp(src, unlimited, dst, unlimited, shifted, kroInterLinear);
        warp(src, {1, 1, 19, 19}, expected, {1, 1, 39, 39}, shifted, kroInterLinear);
        EXPECT_EQ(dst.bytes(), expected.bytes());
    });
}

TEST(Warp, RefusesWhatItCannotDraw) {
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
        {{4, 4}, {1, 0, 0, 0, 0, 1, 0, 5, 1}, kroStatusOk},
    };
    forEachVariant([&](int) {
        for (const auto &c : cases) {
            Image src(c.size.width, c.size.height, 1), dst(100, 100, 1);
            src.pixels.fillRandom(1, 255);
            EXPECT_EQ(warp(src, src.all(), dst, dst.all(), c.matrix, kroInterNearest), c.status);
            const std::vector<uint8_t> result = dst.bytes();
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
                    EXPECT_TRUE(status == kroStatusBadTransform || status == kroStatusNoRoiIntersection) << status;
                    if (!std::isfinite(bad))
                        EXPECT_EQ(rotate(src, src.all(), dst, dst.all(), bad, 0, 0, kroInterLinear, center),
                                  kroStatusBadAngle);
                }
        EXPECT_EQ(dst.bytes(), std::vector<uint8_t>(400));
    });
}

TEST(Warp, ChecksItsArgumentsInOrder) {
    forEachVariant([](int) {
        Image image(8, 8, 1), result(8, 8, 1);
        uint8_t *const p = image.pixels.data(), *const q = result.pixels.data();
        const ImageRect all = image.all(), none = {0, 0, 0, 1}, outside = {8, 0, 1, 1}, column = {7, 0, 5, 5};
        const double identity[] = {1, 0, 0, 0, 1, 0, 0, 0, 1}, zero[9] = {};
        for (double angle : {30, 90}) {
            const bool exact = angle == 90;
            EXPECT_EQ(kroiRotate_8u_C1R(nullptr, {0, 0}, 0, none, q, 0, none, kNaN, 0, 0, 0), kroStatusBadAngle);
            EXPECT_EQ(kroiRotate_8u_C1R(nullptr, {0, 0}, 0, none, q, 0, none, angle, 0, 0, 0), kroStatusNullPointer);
            EXPECT_EQ(kroiRotate_8u_C1R(p, {8, 8}, 8, outside, q, 8, none, angle, 0, 0, 0), kroStatusBadSize);
            EXPECT_EQ(kroiRotate_8u_C1R(p, {8, 8}, 8, {-1, 0, 9, 8}, q, 8, all, angle, 0, 7, 2), kroStatusBadSize);
            EXPECT_EQ(kroiRotate_8u_C1R(p, {8, 8}, 8, outside, q, 8, all, angle, 0, 0, 2 | kroInterAntialias),
                      exact ? kroStatusNoRoiIntersection : kroStatusBadInterpolation);
            EXPECT_EQ(kroiRotate_8u_C1R(p, {8, 8}, 8, outside, q, 8, all, angle, 0, 0, 2), kroStatusNoRoiIntersection);
            EXPECT_EQ(kroiRotate_8u_C1R(p, {8, 8}, 8, column, q, 8, all, angle, 0, 7, 2),
                      exact ? kroStatusOk : kroStatusRoiTooSmall);
            EXPECT_EQ(kroiRotate_8u_C1R(p, {8, 8}, 8, all, q, 8, all, angle, 99, 0, 2),
                      exact ? kroStatusNoRoiIntersection : kroStatusNoQuadIntersection);
        }
        EXPECT_EQ(kroiWarpPerspective_8u_C1R(p, {0, 0}, 0, none, q, 0, none, nullptr, 0), kroStatusNullPointer);
        EXPECT_EQ(kroiWarpPerspective_8u_C1R(p, {8, 8}, 0, none, q, 0, all, zero, 0), kroStatusBadSize);
        EXPECT_EQ(kroiWarpPerspective_8u_C1R(p, {8, 8}, 8, outside, q, 0, all, zero, 0), kroStatusBadStep);
        EXPECT_EQ(kroiWarpPerspective_8u_C1R(p, {8, 8}, 8, outside, q, 8, all, zero, 5), kroStatusBadInterpolation);
        EXPECT_EQ(kroiWarpPerspective_8u_C1R(p, {8, 8}, 8, outside, q, 8, all, zero, 2), kroStatusBadTransform);
        EXPECT_EQ(kroiWarpPerspective_8u_C1R(p, {8, 8}, 8, outside, q, 8, all, identity, 2),
                  kroStatusNoRoiIntersection);
        EXPECT_EQ(kroiWarpPerspective_8u_C1R(p, {8, 8}, 8, column, q, 8, all, identity, 2), kroStatusRoiTooSmall);
    });
}

// Whatever the matrix, a source of one colour gives that colour only, and nothing outside is read or written.
TEST(Warp, StaysInsideItsImages) {
    forEachVariant([](int) {
        for (int i = 0; i < 2000; i++) {
            const int channels = kChannels[i % 3];
            Image src(randomBetween(2, 12), randomBetween(2, 12), channels), dst(30, 30, channels);
            for (size_t k = 0; k < src.pixels.size(); k++) src.pixels.set(k, 77);
            Matrix matrix;
            for (double &v : matrix)
                v = i % 2 ? randomBetween(-6, 6) : std::ldexp(randomBetween(-1.0, 1.0), randomBetween(-40, 20));
            warp(src, src.all(), dst, dst.all(), matrix, kMethods[i % 4]);
            for (size_t k = 0; k < dst.pixels.size(); k++) ASSERT_TRUE(dst.pixels[k] == 0 || dst.pixels[k] == 77);
        }
    });
}

// Hosts may let floating-point exceptions end the program.
TEST(Warp, RaisesNoFloatingPointExceptions) {
    forEachVariant([](int variant) {
        if (variant == 0) return;
        Image src(20, 20, 1), dst(20, 20, 1);
        const uint32_t usual = kro::GetMxcsr();
        const auto check = [&](double angle, double shift) {
            const Matrix matrix = {1, 0, shift, 0, 1, 0, 0, 0, 1};
            kro::LoadMxcsr(0);
            const KroStatus turned = rotate(src, src.all(), dst, dst.all(), angle, shift, shift, kroInterLinear);
            const KroStatus centred = rotate(src, src.all(), dst, dst.all(), angle, shift, shift, kroInterCubic, true);
            const KroStatus warped = warp(src, src.all(), dst, dst.all(), matrix, kroInterCubic);
            const uint32_t after = kro::GetMxcsr();
            kro::LoadMxcsr(usual);
            EXPECT_EQ(after, 0u);
            return turned == kroStatusOk && centred == kroStatusOk && warped == kroStatusOk;
        };
        EXPECT_TRUE(check(30, 1e-40));
        EXPECT_TRUE(check(0, 1e-310));
        EXPECT_FALSE(check(1e-310, kNaN));
    });
}

/*
 * Compares the kro component transforms, reversible (RCT) and irreversible (ICT), with plain
 * reference arithmetic. onImages fills images with random pixels, calls the function under test
 * and hands each input and output pixel to a check, which recomputes the output with ict, rct or
 * 14-bit integer formulas. transform sends a single pixel through an in-place function, for cases
 * with known answers. The tests repeat their work for each variant that forEachVariant passes, and
 * variant 0 rounds a few of the known answers differently.
 */
#include <algorithm>
#include <array>
#include <cmath>

#include "testing.h"

namespace {

template <class T>
using Pixel = std::array<T, 3>;

// onImages tells the layouts apart by comparing a function's type with ToPlanes and ToPixels, so
// these aliases must match the declared signatures exactly. A type that matches neither is called
// as InPlace.
template <class T>
using InPlace = KroStatus(KRO_CALL *)(T *const *, int32_t, ImageSize);
template <class T>
using ToPlanes = KroStatus(KRO_CALL *)(const T *, int32_t, T *const *, int32_t, ImageSize);
template <class T>
using ToPixels = KroStatus(KRO_CALL *)(const T *const *, int32_t, T *, int32_t, ImageSize);

// The pixel is a copy whose three elements serve as planes of one sample each, so the function
// overwrites the copy and the result is read from it.
template <class T>
Pixel<T> transform(InPlace<T> function, Pixel<T> pixel) {
    T *const planes[3] = {&pixel[0], &pixel[1], &pixel[2]};
    EXPECT_EQ(function(planes, 4, {1, 1}), kroStatusOk);
    return pixel;
}

// The matrices of the standard, clamped to the sample type.
template <class T>
Pixel<double> ict(const Pixel<T> &p, bool forward) {
    const double a = p[0], b = p[1], c = p[2];
    Pixel<double> out = forward ? Pixel<double>{0.299 * a + 0.587 * b + 0.114 * c, -0.16875 * a - 0.33126 * b + 0.5 * c,
                                                0.5 * a - 0.41869 * b - 0.08131 * c}
                                : Pixel<double>{a + 1.402 * c, a - 0.34413 * b - 0.71414 * c, a + 1.772 * b};
    // Only integers saturate. For float, min() is the smallest positive normal value, so the clamp
    // would destroy negative results. Nothing is rounded here, so a comparison needs a tolerance.
    if constexpr (std::is_integral_v<T>)
        for (double &v : out) v = std::clamp<double>(v, std::numeric_limits<T>::min(), std::numeric_limits<T>::max());
    return out;
}

// Sums are formed in 64 bits, so they cannot overflow; narrowing to T then keeps the low bits.
// With 16-bit samples a difference of 32768 becomes -32768.
template <class T>
Pixel<T> rct(const Pixel<T> &p, bool forward) {
    const int64_t a = p[0], b = p[1], c = p[2];
    // Integer division would round towards zero, but the transform rounds down: -1 / 4 has to give
    // -1, not 0.
    const auto quarter = [](int64_t v) { return static_cast<int64_t>(std::floor(static_cast<double>(v) / 4)); };
    if (forward) return {static_cast<T>(quarter(a + 2 * b + c)), static_cast<T>(c - b), static_cast<T>(a - b)};
    const int64_t g = a - quarter(b + c);
    return {static_cast<T>(c + g), static_cast<T>(g), static_cast<T>(b + g)};
}

// Runs a function on images of all widths at odd addresses; check(in, out) looks at each pixel. The layout follows from
// the function's type.
template <class T, class F, class Check>
void onImages(F function, T limit, Check check) {
    constexpr bool kFromPixels = std::is_same_v<F, ToPlanes<T>>, kToPixels = std::is_same_v<F, ToPixels<T>>;
    for (int width = 1; width <= 40; width++) {
        // Widths divisible by 4 get one row, the others two, and the offset runs through 0 to 4,
        // so alignment varies along with the width.
        const int height = width % 4 ? 2 : 1, offset = width % 5;
        const ImageSize size = {width, height};
        std::vector<Pixel<T>> in(width * height), out(in.size());
        for (auto &pixel : in)
            for (T &v : pixel) v = randomBetween<T>(-limit, limit);

        // Steps are in bytes, and the padding of 0 to 2 bytes can leave the second row misaligned
        // for T.
        const int32_t step = width * sizeof(T) + width % 3, pixelStep = 3 * width * sizeof(T) + width % 2;
        // The buffers end with the last sample of the last row, without its padding. The planes
        // start at different offsets, so they need not share an alignment.
        Guarded<uint8_t> a((height - 1) * step + width * sizeof(T), offset), b(a.size(), offset + 1), c(a.size(), 0),
            pixels((height - 1) * pixelStep + 3 * width * sizeof(T), offset);
        T *const planes[3] = {reinterpret_cast<T *>(a.data()), reinterpret_cast<T *>(b.data()),
                              reinterpret_cast<T *>(c.data())};
        T *const interleaved = reinterpret_cast<T *>(pixels.data());
        const auto address = [&](bool inPixels, int i, int k) {
            const int x = i % width, y = i / width;
            return inPixels ? pixels.data() + y * pixelStep + (3 * x + k) * sizeof(T)
                            : reinterpret_cast<uint8_t *>(planes[k]) + y * step + x * sizeof(T);
        };
        // Samples may lie at misaligned addresses, hence memcpy rather than an access through T.
        // In-place functions have both flags false, so input and output use the same planes.
        for (int i = 0; i < width * height; i++)
            for (int k = 0; k < 3; k++) std::memcpy(address(kFromPixels, i, k), &in[i][k], sizeof(T));
        KroStatus status;
        if constexpr (kFromPixels)
            status = function(interleaved, pixelStep, planes, step, size);
        else if constexpr (kToPixels)
            status = function(planes, step, interleaved, pixelStep, size);
        else
            status = function(planes, step, size);
        ASSERT_EQ(status, kroStatusOk);
        for (int i = 0; i < width * height; i++) {
            for (int k = 0; k < 3; k++) std::memcpy(&out[i][k], address(kToPixels, i, k), sizeof(T));
            check(in[i], out[i]);
            // A failed ASSERT in check only leaves check itself, so the loops have to be stopped
            // here. The flag covers the whole test: after one failure, later calls stop at their
            // first pixel.
            if (testing::Test::HasFatalFailure()) return;
        }
    }
}

template <class T, class F>
void checkIct(F function, bool forward, T limit, double tolerance) {
    onImages<T>(function, limit, [=](const Pixel<T> &in, const Pixel<T> &out) {
        const Pixel<double> expected = ict(in, forward);
        for (int k = 0; k < 3; k++)
            ASSERT_NEAR(out[k], expected[k], tolerance) << in[0] << ", " << in[1] << ", " << in[2] << ": " << k;
    });
}

// With the coefficients in 1/16384, exactly.
template <class F>
void checkWideIct(F function, bool forward) {
    // Inputs up to 2^30 make some inverse results exceed 32 bits, since 1 + 1.402 times 2^30 is
    // more than 2^31. The cast below wraps them instead of saturating.
    onImages<int32_t>(function, 1 << 30, [=](const Pixel<int32_t> &in, const Pixel<int32_t> &out) {
        const int64_t a = in[0], b = in[1], c = in[2];
        const Pixel<int64_t> sums =
            forward ? Pixel<int64_t>{4899 * a + 9617 * b + 1868 * c, -2765 * a - 5427 * b + 8192 * c,
                                     8192 * a - 6860 * b - 1332 * c}
                    : Pixel<int64_t>{16384 * a + 22970 * c, 16384 * a - 5638 * b - 11700 * c, 16384 * a + 29032 * b};
        // Adding 8192, half of 16384, before the shift rounds to nearest, with halves going up.
        for (int k = 0; k < 3; k++) ASSERT_EQ(out[k], static_cast<int32_t>((sums[k] + 8192) >> 14)) << k;
    });
}

template <class T, class F>
void checkRct(F function, bool forward) {
    // 32-bit samples stay below 2^29, so that a + 2b + c fits in 32 bits. 16-bit samples use
    // nearly the full range, and their differences may wrap.
    onImages<T>(function, std::numeric_limits<T>::max() >> (sizeof(T) == 4 ? 2 : 0),
                [=](const Pixel<T> &in, const Pixel<T> &out) { ASSERT_EQ(out, rct(in, forward)); });
}

}  // namespace

TEST(ComponentTransforms, Irreversible) {
    forEachVariant([](int) {
        checkIct<int16_t>(kroiICTFwd_JPEG2K_16s_P3IR, true, 32767, 3);
        checkIct<int16_t>(kroiICTInv_JPEG2K_16s_P3IR, false, 32767, 3);
        checkWideIct(kroiICTFwd_JPEG2K_32s_P3IR, true);
        checkWideIct(kroiICTInv_JPEG2K_32s_P3IR, false);
        checkIct<float>(kroiICTFwd_JPEG2K_32f_P3IR, true, 1, 1e-6);
        checkIct<float>(kroiICTFwd_JPEG2K_32f_C3P3R, true, 1, 1e-6);
        checkIct<float>(kroiICTInv_JPEG2K_32f_P3IR, false, 1, 1e-6);
        checkIct<float>(kroiICTInv_JPEG2K_32f_P3C3R, false, 1, 1e-6);
    });
}

TEST(ComponentTransforms, Reversible) {
    forEachVariant([](int) {
        checkRct<int16_t>(kroiRCTFwd_JPEG2K_16s_P3IR, true);
        checkRct<int16_t>(kroiRCTFwd_JPEG2K_16s_C3P3R, true);
        checkRct<int16_t>(kroiRCTInv_JPEG2K_16s_P3IR, false);
        checkRct<int16_t>(kroiRCTInv_JPEG2K_16s_P3C3R, false);
        checkRct<int32_t>(kroiRCTFwd_JPEG2K_32s_P3IR, true);
        checkRct<int32_t>(kroiRCTFwd_JPEG2K_32s_C3P3R, true);
        checkRct<int32_t>(kroiRCTInv_JPEG2K_32s_P3IR, false);
        checkRct<int32_t>(kroiRCTInv_JPEG2K_32s_P3C3R, false);
    });
}

// Rounding, grey, and the ends of the range.
TEST(ComponentTransforms, KnownPixels) {
    using P16 = Pixel<int16_t>;
    using P32 = Pixel<int32_t>;
    using PF = Pixel<float>;
    forEachVariant([](int variant) {
        const bool q0 = variant == 0;
        const auto forward = [](P16 p) { return transform<int16_t>(kroiICTFwd_JPEG2K_16s_P3IR, p); };
        const auto inverse = [](P16 p) { return transform<int16_t>(kroiICTInv_JPEG2K_16s_P3IR, p); };
        EXPECT_EQ(forward({200, 100, 50}), (P16{124, -42, 54}));
        // The third component is exactly -0.5, a tie that variant 0 resolves to 0 and the others
        // to -1.
        EXPECT_EQ(forward({-1, 0, 0}), (P16{0, 0, static_cast<int16_t>(q0 ? 0 : -1)}));
        EXPECT_EQ(forward({1000, -1000, 500}), (P16{-231, static_cast<int16_t>(q0 ? 412 : 413), 878}));
        // The exact value is about 32767.8, which would round to 32768 and has to saturate.
        EXPECT_EQ(forward({-32768, -32768, 32767})[1], 32767);
        EXPECT_EQ(inverse({62, -20, 80}), (P16{174, 12, 27}));
        EXPECT_EQ(inverse({0, -8, 188}), (P16{264, static_cast<int16_t>(q0 ? -131 : -132), -14}));
        EXPECT_EQ(inverse({32000, 0, 1000})[0], 32767);
        // The first row of the matrix sums to 1 and the others to nearly 0, so grey must pass
        // through unchanged, with no colour.
        for (int v = -32768; v <= 32767; v += 97) {
            const auto grey = static_cast<int16_t>(v);
            ASSERT_EQ(forward({grey, grey, grey}), (P16{grey, 0, 0}));
        }

        // 8192 * 300000 is 2457600000, too large for a signed 32-bit product. The last value is
        // -24390.1 + 0.5 rounded down: -24390.
        EXPECT_EQ(transform<int32_t>(kroiICTFwd_JPEG2K_32s_P3IR, {0, 0, 300000}), (P32{34204, 150000, -24390}));
        // The coefficient 22970 / 16384 gives 140198, where 1.402 itself would give 140200.
        EXPECT_EQ(transform<int32_t>(kroiICTInv_JPEG2K_32s_P3IR, {0, 0, 100000})[0], 140198);

        const PF grey = transform<float>(kroiICTFwd_JPEG2K_32f_P3IR, {1, 1, 1});
        // The second row sums to -0.00001, not 0. The comparison is exact, so it also fixes the
        // order of the float operations.
        EXPECT_EQ(grey, (PF{1, q0 ? -9.998679161071777e-06f : -1.0013580322265625e-05f, 7.450580596923828e-09f}));
        EXPECT_EQ(transform<float>(kroiICTInv_JPEG2K_32f_P3IR, {1, 0, 0}), (PF{1, 1, 1}));

        // The sum is 32767 - 65536 + 0 = -32769, and a quarter of it rounded down is -8193. The
        // differences 32768 and 65535 wrap to -32768 and -1.
        EXPECT_EQ(transform<int16_t>(kroiRCTFwd_JPEG2K_16s_P3IR, {32767, -32768, 0}), (P16{-8193, -32768, -1}));
        // The wrapped differences do not lead back to the pixel above: g = -8193 + 8193 = 0, which
        // leaves -1 and -32768 beside it.
        EXPECT_EQ(transform<int16_t>(kroiRCTInv_JPEG2K_16s_P3IR, {-8193, -32768, -1}), (P16{-1, 0, -32768}));
        // Here 3 * 2^30 wraps to -2^30 before the division, giving -2^28.
        EXPECT_EQ(transform<int32_t>(kroiRCTFwd_JPEG2K_32s_P3IR, {1 << 30, 1 << 30, 0}),
                  (P32{-(1 << 28), -(1 << 30), 0}));
    });
}

TEST(ComponentTransforms, Checks) {
    forEachVariant([](int) {
        int32_t samples[3] = {1, 2, 3}, pixel[3] = {};
        int32_t *const planes[3] = {&samples[0], &samples[1], &samples[2]}, *const missing[3] = {samples, samples,
                                                                                                 nullptr};
        EXPECT_EQ(kroiRCTFwd_JPEG2K_32s_P3IR(nullptr, 4, {1, 1}), kroStatusNullPointer);
        // Several arguments are wrong at once here and below, which fixes the order of the checks:
        // null pointers first, then steps, then the size.
        EXPECT_EQ(kroiRCTFwd_JPEG2K_32s_P3IR(missing, 0, {0, 0}), kroStatusNullPointer);
        EXPECT_EQ(kroiRCTFwd_JPEG2K_32s_P3IR(planes, -4, {0, 0}), kroStatusBadStep);
        EXPECT_EQ(kroiRCTFwd_JPEG2K_32s_P3IR(planes, 4, {1, 0}), kroStatusBadSize);
        EXPECT_EQ(kroiRCTFwd_JPEG2K_32s_C3P3R(nullptr, 12, planes, 4, {1, 1}), kroStatusNullPointer);
        EXPECT_EQ(kroiRCTFwd_JPEG2K_32s_C3P3R(pixel, 12, missing, 0, {1, 1}), kroStatusNullPointer);
        EXPECT_EQ(kroiRCTFwd_JPEG2K_32s_C3P3R(pixel, 12, planes, 0, {0, 1}), kroStatusBadStep);
        EXPECT_EQ(kroiRCTInv_JPEG2K_32s_P3C3R(planes, 4, nullptr, 12, {1, 1}), kroStatusNullPointer);
        EXPECT_EQ(kroiRCTInv_JPEG2K_32s_P3C3R(planes, 0, pixel, 12, {0, 1}), kroStatusBadStep);
        EXPECT_EQ(kroiRCTInv_JPEG2K_32s_P3C3R(planes, 4, pixel, 12, {0, 1}), kroStatusBadSize);
        // The rejected calls must not have written to the planes.
        EXPECT_EQ(samples[0], 1);
    });
}

// The kernels that no export reaches, each against the weights it stands for.
#include "image/filters/filter_kernels.h"

#include <algorithm>
#include <cmath>

#include "testing.h"

using namespace kro;

namespace {

using Kernels = FilterKernels;

// Small whole numbers make sums of floats exact in any order.
template <class T>
void fill(Guarded<T> &samples) {
    // The largest sum of absolute weights with a divisor is that of kGauss5, 571, so its sums stay
    // within 57100, far below 2^24, up to which a float holds every whole number.
    if constexpr (std::is_floating_point_v<T>)
        for (size_t i = 0; i < samples.size(); i++) samples.set(i, randomBetween(-100, 100));
    else
        samples.fillRandom(std::numeric_limits<T>::min(), std::numeric_limits<T>::max());
}

template <class T>
std::vector<T> contents(Guarded<T> &samples) {
    // Taken before a call as well as after it: what a kernel must leave alone is expected to keep
    // its random value.
    std::vector<T> v(samples.size());
    for (size_t i = 0; i < v.size(); i++) v[i] = samples[i];
    return v;
}

// The nearest sample to sum / divisor, halves to even.
template <class T>
T sampleOf(double sum, int divisor) {
    // Floats are multiplied by the rounded reciprocal, not divided, and that can differ in the
    // last bit for divisors such as 9. Whole numbers are rounded and then held within T: 2.5
    // becomes 2, 3.5 becomes 4, and for uint8_t -3 becomes 0 and 300 becomes 255.
    if constexpr (std::is_floating_point_v<T>) {
        const volatile float reciprocal = 1.0f / divisor;  // else the x87 unit keeps more bits
        return static_cast<float>(sum) * reciprocal;
    } else {
        return std::clamp<double>(std::nearbyint(sum / divisor), std::numeric_limits<T>::min(),
                                  std::numeric_limits<T>::max());
    }
}

struct Layout {
    FilterChannelCode code;
    int pixel;
    // `i` counts samples from the start of a row, so with AC4 samples 3, 7, 11 and so on keep what
    // the destination held.
    bool isWritten(int i) const { return code != kFilterAC4 || i % 4 != 3; }
};
const Layout kC1 = {kFilterC1, 1}, kC3 = {kFilterC3, 3}, kC4 = {kFilterC4, 4}, kAC4 = {kFilterAC4, 4};

template <class F, class Test>
void forLayouts(const Kernels::Layouts<F> &kernels, Test test) {
    // Kernels are handed over as they are, null ones too; a test whose set may lack a layout has
    // to check.
    test(kernels.C1, kC1);
    test(kernels.C3, kC3);
    test(kernels.C4, kC4);
    test(kernels.AC4, kAC4);
}

// Images

struct Mask {
    int divisor, radius;
    std::vector<int> weights;  // the upper left quarter with the middle, row by row
    // Distances from the middle pick the weight, so a mask is the same mirrored either way. In
    // kGauss5, j = 1 and i = -1 give entry 1 * 3 + 1 = 4, which is 31.
    int weight(int j, int i) const { return weights[(radius - std::abs(j)) * (radius + 1) + radius - std::abs(i)]; }
};

const Mask kGauss3 = {16, 1, {1, 2, 2, 4}}, kGauss5 = {571, 2, {2, 7, 12, 7, 31, 52, 12, 52, 127}};
// The weights of both, and of kHipass5, add up to 0 over the whole mask, so even areas give 0 and
// there is nothing to divide by. For kLaplace5: 20 + 4 * 6 - 8 * 3 - 4 * 4 - 4 = 0.
const Mask kLaplace3 = {1, 1, {-1, -1, -1, 8}}, kLaplace5 = {1, 2, {-1, -3, -4, -3, 0, 6, -4, 6, 20}};
const Mask kHipass5 = {1, 2, {-1, -1, -1, -1, -1, -1, -1, -1, 24}};
const Mask kMean3 = {9, 1, {1, 1, 1, 1}}, kMean5 = {25, 2, {1, 1, 1, 1, 1, 1, 1, 1, 1}};

// Rows from the bottom up where `flipped`.
template <class S, class D, class Filter>
void expectImage(const Mask &mask, const Layout &layout, bool flipped, Filter filter) {
    for (int width = 1; width <= 11; width++) {
        // The source has a border as wide as the mask's radius on all sides, which the kernels
        // read. Heights go through 1 to 4 along with the widths.
        const int r = mask.radius, pixel = layout.pixel, height = 1 + width % 4, row = (width + 2 * r) * pixel;
        Guarded<S> src((height + 2 * r) * row, 1);
        Guarded<D> dst(height * width * pixel, 1);
        fill(src);
        fill(dst);
        // For a flipped image both pointers start at the last row and both steps are negative. The
        // expected samples stay the same because the masks are symmetric from top to bottom.
        const int direction = flipped ? -1 : 1, firstRow = flipped ? height - 1 : 0;
        std::vector<D> expected = contents(dst);
        for (int y = 0; y < height; y++)
            for (int x = 0; x < width * pixel; x++) {
                double sum = 0;
                for (int j = -r; j <= r; j++)
                    for (int i = -r; i <= r; i++)
                        sum += mask.weight(j, i) * static_cast<double>(src[(y + r + j) * row + x + (r + i) * pixel]);
                if (layout.isWritten(x)) expected[y * width * pixel + x] = sampleOf<D>(sum, mask.divisor);
            }
        // Steps are in bytes, while `row` counts samples. The source pointer is that of the first
        // pixel inside the border.
        filter(src.data() + (r + firstRow) * row + r * pixel, direction * row * static_cast<int>(sizeof(S)),
               dst.data() + firstRow * width * pixel, direction * width * pixel * static_cast<int>(sizeof(D)), width,
               height);
        ASSERT_EQ(contents(dst), expected) << "width " << width;
    }
}

template <class S, class D, class Driver>
void expectDriver(const Mask &mask, const Layout &layout, Driver driver, FilterDataType type) {
    SCOPED_TRACE("type " + std::to_string(type) + ", layout " + std::to_string(layout.code));
    expectImage<S, D>(mask, layout, false,
                      [&](auto... image) { ASSERT_EQ(driver(image..., type, layout.code), kroStatusOk); });
}

template <class Driver>
void expectDriver(const Mask &mask, Driver driver) {
    for (const Layout &layout : {kC1, kC3, kC4, kAC4}) {
        // These drivers have no C4, and DriversMatchTheirMasks expects an error from them. kGauss3
        // begins with 1 as well, so its divisor of 16 keeps it in.
        if (mask.weights[0] == 1 && mask.divisor != 16 && layout.code == kFilterC4) continue;  // the means
        expectDriver<uint8_t, uint8_t>(mask, layout, driver, kFilter8u);
        expectDriver<int16_t, int16_t>(mask, layout, driver, kFilter16s);
        expectDriver<float, float>(mask, layout, driver, kFilter32f);
    }
}

// The driver that takes a kind, like those that don't.
auto ofKind(Kernels::Driver<FilterKindCode> driver, FilterKindCode kind) {
    // Captures by value, since the adapter is used after ofKind() has returned. The kind goes
    // between the size and the type.
    return [=](const void *pSrc, int32_t srcStep, void *pDst, int32_t dstStep, int32_t width, int32_t height,
               FilterDataType type, FilterChannelCode channels) {
        return driver(pSrc, srcStep, pDst, dstStep, width, height, kind, type, channels);
    };
}

// Rows and columns

// The result of a whole sum that wraps around in the type W.
template <class D, class W>
D wrapped(int64_t sum) {
    // Wraps first and saturates afterwards: 40000 kept in int16_t becomes -25536, which as uint8_t
    // gives 0 and not 255. With a W of float nothing wraps.
    return sampleOf<D>(static_cast<W>(sum), 1);
}

template <class W, class S, class D>
void expectRow(void (*kernel)(const S *, D *, int32_t), const Layout &layout, const std::vector<int> &weights) {
    const int taps = weights.size();
    // Lengths count samples, not pixels, but come in whole pixels; 36 can be divided by 1, 3 and
    // 4. They reach over several steps of a vector loop with all kinds of remainders.
    for (int length = 0; length <= 36; length += layout.pixel) {
        Guarded<S> src(length ? length + (taps - 1) * layout.pixel : 0, 1);
        Guarded<D> dst(length, 1);
        fill(src);
        fill(dst);
        std::vector<D> expected = contents(dst);
        for (int i = 0; i < length; i++) {
            int64_t sum = 0;
            // The source pointer is that of the leftmost tap, not of the middle one, and taps are
            // a pixel apart. The row therefore needs taps - 1 pixels more than it writes.
            for (int k = 0; k < taps; k++) sum += weights[k] * static_cast<int64_t>(src[i + k * layout.pixel]);
            if (std::is_same_v<S, uint16_t> && sum < 0) sum = 0;  // unsigned differences stop there
            if (layout.isWritten(i)) expected[i] = wrapped<D, W>(sum);
        }
        kernel(src.data(), dst.data(), length);
        ASSERT_EQ(contents(dst), expected) << "length " << length;
    }
}

template <class W, class S, class D>
void expectRows(const Kernels::Layouts<void (*)(const S *, D *, int32_t)> &kernels, const std::vector<int> &weights) {
    forLayouts(kernels, [&](auto kernel, const Layout &layout) { expectRow<W>(kernel, layout, weights); });
}

template <class S, class D>
void expectColumn(Kernels::Column3<S, D> kernel, const std::vector<int> &weights, int offset = 0) {
    for (int length = 0; length <= 18; length++)
        for (const int direction : {1, -1}) {
            Guarded<S> src(3 * length, 1);
            // Rows of floats are completed with zeros.
            Guarded<D> dst(std::is_floating_point_v<D> ? (length + 3) / 4 * 4 : length, 1);
            fill(src);
            fill(dst);
            std::vector<D> expected(dst.size());
            // With a negative step the kernel starts at the third row in memory and goes up.
            // Weights such as -1, 0, 1 then show whether the step's sign is respected.
            const int top = direction > 0 ? 0 : 2 * length;
            for (int i = 0; i < length; i++) {
                double sum = offset;
                for (int k = 0; k < 3; k++)
                    sum += weights[k] * static_cast<double>(src[top + k * direction * length + i]);
                // No clamping here, unlike in wrapped(): sums of three rows are expected to fit D
                // as they are.
                expected[i] = sum;
            }
            kernel(src.data() + top, dst.data(), length, direction * length * static_cast<int>(sizeof(S)));
            ASSERT_EQ(contents(dst), expected) << "length " << length;
        }
}

// Rows without weight don't exist.
template <class T>
void expectColumn(Kernels::Column5<T> kernel, const std::vector<int> &weights) {
    for (int length = 0; length <= 18; length++) {
        Guarded<T> src(5 * length, 1), dst(length, 1);
        fill(src);
        const T *rows[5];
        // A null pointer stands for a row whose weight is 0, so a kernel that read it would crash
        // rather than give a slightly wrong sum.
        for (int k = 0; k < 5; k++) rows[k] = weights[k] ? src.data() + k * length : nullptr;
        std::vector<T> expected(length);
        for (int i = 0; i < length; i++) {
            int64_t sum = 0;
            for (int k = 0; k < 5; k++) sum += weights[k] * static_cast<int64_t>(src[k * length + i]);
            expected[i] = wrapped<T, T>(sum);
        }
        kernel(rows[0], rows[1], rows[2], rows[3], rows[4], dst.data(), length);
        ASSERT_EQ(contents(dst), expected) << "length " << length;
    }
}

template <class T, class S>
void expectSharpening(const Kernels::Layouts<Kernels::SecondPass<T, S>> &kernels, Kernels::Column3<T, S> columnSums) {
    forLayouts(kernels, [&](auto kernel, const Layout &layout) {
        for (int length = 0; length <= 36; length += layout.pixel) {
            const int row = length + 2 * layout.pixel;
            Guarded<T> image(3 * row, 1), dst(length, 1);
            // Rounded up to four because the float column kernels complete their rows with zeros:
            // a row of 5 takes 8 sums.
            Guarded<S> sums((row + 3) / 4 * 4, 1);
            fill(image);
            fill(dst);
            std::vector<T> expected = contents(dst);
            for (int i = 0; i < length; i++) {
                // The nine samples are taken from 17 times the middle, which leaves 16 for it and
                // -1 for each neighbour, over 8. An even area keeps its value, (17 - 9) / 8 = 1; a
                // 10 among eight 2s becomes (170 - 26) / 8 = 18.
                double sum = 17.0 * image[row + layout.pixel + i];
                for (int k = 0; k < 9; k++) sum -= image[k / 3 * row + i + k % 3 * layout.pixel];
                if (layout.isWritten(i)) expected[i] = sampleOf<T>(sum, 8);
            }
            // The second pass needs sums from the column kernel of its own type: those of 16 bits
            // carry an offset that it has to take out again. They start one pixel to the left of
            // the first sample written.
            columnSums(image.data(), sums.data(), row, row * sizeof(T));
            kernel(image.data() + row + layout.pixel, sums.data(), dst.data(), length);
            ASSERT_EQ(contents(dst), expected) << "layout " << layout.code << ", length " << length;
        }
    });
}

template <class Kernel, class... Mask>
void expectMorphology(Kernel kernel, int pixel, bool largest, const Mask *...mask) {
    // Lengths are not kept to whole pixels here, so rows also end in the middle of one.
    for (int length = 0; length <= 50; length++) {
        const int row = length + 2 * pixel;
        Guarded<uint8_t> src(3 * row, 1), dst(length, 1);
        fill(src);
        fill(dst);
        std::vector<uint8_t> expected = contents(dst);
        for (int i = 0; i < length; i++) {
            uint8_t seen[9];
            for (int k = 0; k < 9; k++) seen[k] = src[k / 3 * row + i + k % 3 * pixel];
            std::sort(seen, seen + 9);
            // Without a mask the condition holds for each sample. With one, samples whose mask
            // byte is 0 must keep their old value; its 16 bytes repeat along the row.
            if ((... && mask[i % 16])) expected[i] = seen[largest ? 8 : 0];
        }
        kernel(src.data(), row, dst.data(), length, mask...);
        ASSERT_EQ(contents(dst), expected) << "length " << length;
    }
}

// Filters a row that is 0 but for one sample, `centre`, and for five samples above it, a pixel apart.
template <class Driver>
float filtered(Driver driver, const Layout &layout, int width, int sample, float centre, const float (&above)[5]) {
    // Five rows with two pixels to spare at each side; `first` is the start of the middle one.
    // above[2] lies right over the sample, and a 3x3 mask sees only above[1] to above[3]. One row
    // is filtered, so the destination's step of 0 is never used to move on.
    const int row = (width + 4) * layout.pixel, first = 2 * row + 2 * layout.pixel;
    std::vector<float> image(5 * row), dst(width * layout.pixel);
    for (int k = 0; k < 5; k++) image[row + sample + k * layout.pixel] = above[k];
    image[first + sample] = centre;
    driver(image.data() + first, row * 4, dst.data(), 0, width, 1, kFilter32f, layout.code);
    return dst[sample];
}

}  // namespace

TEST(FilterKernels, DriversMatchTheirMasks) {
    forEachVariant([](int variant) {
        const Kernels &k = filterKernels(variant);
        const auto gauss5 = ofKind(k.GaussLaplace5x5Driver, kFilterGauss);
        const auto laplace5 = ofKind(k.GaussLaplace5x5Driver, kFilterLaplace);
        expectDriver(kGauss3, k.Gauss3x3Driver);
        expectDriver(kLaplace3, k.HipassLaplace3x3Driver);
        expectDriver(kHipass5, k.Hipass5x5Driver);
        expectDriver(kMean3, k.Lowpass3x3Driver);
        expectDriver(kMean5, k.Lowpass5x5Driver);
        expectDriver(kGauss5, gauss5);
        expectDriver(kLaplace5, laplace5);
        expectDriver<uint8_t, int16_t>(kLaplace3, kC1, k.HipassLaplace3x3Driver, kFilter8u16s);
        expectDriver<int8_t, int16_t>(kLaplace3, kC1, k.HipassLaplace3x3Driver, kFilter8s16s);
        expectDriver<uint8_t, int16_t>(kLaplace5, kC1, laplace5, kFilter8u16s);
        // No slip: from 8 to 16 bits the driver gives the Laplace result for either kind. With
        // signed 8 bit samples it refuses the Gauss kind, as expected below.
        expectDriver<uint8_t, int16_t>(kLaplace5, kC1, gauss5, kFilter8u16s);
        expectDriver<int8_t, int16_t>(kLaplace5, kC1, laplace5, kFilter8s16s);

        // A 5 x 5 image seen from its middle, entry 12, with rows of 10 bytes, so there is a full
        // border for the larger masks.
        const int16_t image[25] = {};
        int16_t dst = 5;
        const auto status = [&](auto driver, FilterDataType type, FilterChannelCode channels) {
            return driver(image + 12, 10, &dst, 2, 1, 1, type, channels);
        };
        EXPECT_EQ(status(k.Lowpass3x3Driver, kFilter16s, kFilterC4), kroStatusBadArgument);
        EXPECT_EQ(status(k.Lowpass5x5Driver, kFilter8u, kFilterC4), kroStatusBadArgument);
        EXPECT_EQ(status(k.Gauss3x3Driver, kFilter8u16s, kFilterC1), kroStatusBadArgument);
        EXPECT_EQ(status(k.Hipass5x5Driver, kFilter8s16s, kFilterC1), kroStatusBadArgument);
        EXPECT_EQ(status(k.HipassLaplace3x3Driver, kFilter8u16s, kFilterC3), kroStatusBadArgument);
        EXPECT_EQ(status(gauss5, kFilter8s16s, kFilterC1), kroStatusBadArgument);
        // A row of 1 << 30 floats takes 4 GiB. The error has to come before any sample is touched,
        // since the image has only 25 values, and `dst` must still be 5 after all these calls.
        EXPECT_EQ(k.Gauss3x3Driver(image + 12, 10, &dst, 2, 1 << 30, 1, kFilter32f, kFilterC1), kroStatusNoMemory);
        EXPECT_EQ(dst, 5);
    });
}

TEST(FilterKernels, Images16uMatchTheirMasks) {
    forEachVariant([](int variant) {
        const Kernels &k = filterKernels(variant);
        const auto expect = [](const Kernels::Layouts<Kernels::Image16u> &kernels, const Mask &mask) {
            // Only C4 may be missing, and the loop below passes over it. Without this check a set
            // of null kernels would count as correct.
            EXPECT_TRUE(kernels.C1 && kernels.C3 && kernels.AC4);
            forLayouts(kernels, [&](auto kernel, const Layout &layout) {
                if (!kernel) return;
                for (const bool flipped : {false, true}) expectImage<uint16_t, uint16_t>(mask, layout, flipped, kernel);
            });
        };
        expect(k.Gauss3x3Kernel16u, kGauss3);
        expect(k.Gauss5x5Kernel16u, kGauss5);
        expect(k.Lowpass3x3Kernel16u, kMean3);
        expect(k.Lowpass5x5Kernel16u, kMean5);
        EXPECT_EQ(k.Lowpass3x3Kernel16u.C4, nullptr);
        EXPECT_EQ(k.Lowpass5x5Kernel16u.C4, nullptr);
    });
}

TEST(FilterKernels, StagesMatchTheirWeights) {
    const std::vector<int> sum3 = {1, 1, 1}, sum121 = {1, 2, 1}, scharr = {3, 10, 3}, second3 = {1, -2, 1};
    // Columns subtract the first row from the last, most rows the last sample from the first, so a
    // mix-up of the two shows as a wrong sign.
    const std::vector<int> rise3 = {-1, 0, 1}, fall3 = {1, 0, -1};
    const std::vector<int> binomial5 = {1, 4, 6, 4, 1}, second5 = {1, 0, -2, 0, 1};
    const std::vector<int> rise5 = {-1, -2, 0, 2, 1}, fall5 = {1, 2, 0, -2, -1};
    forEachVariant([&](int variant) {
        const Kernels &k = filterKernels(variant);
        // From variant 2 on, the kernels named here add 128 to each signed sample before weighting
        // it. The result is then too large by 128 times the sum of the weights: 4 * 128 = 512 for
        // 1, 2, 1 and 16 * 128 = 2048 for 3, 10, 3.
        const int offset8s = variant < 2 ? 0 : 128;
        expectColumn(k.ColumnSum3Kernel8u, sum3);
        expectColumn(k.ColumnSum121Kernel8u, sum121);
        expectColumn(k.ColumnScharrSmooth3Kernel8u16s, scharr);
        expectColumn(k.ColumnDiff3Kernel8u16s, rise3);
        expectColumn(k.ColumnSecondDiff3Kernel8u16s, second3);
        expectColumn(k.ColumnSum3Kernel8s, sum3);
        expectColumn(k.ColumnSum121Kernel8s16s, sum121, 4 * offset8s);
        expectColumn(k.ColumnScharrSmooth3Kernel8s16s, scharr, 16 * offset8s);
        expectColumn(k.ColumnDiff3Kernel8s16s, rise3);
        expectColumn(k.ColumnSecondDiff3Kernel8s16s, second3);
        // All variants add 32768 to each sample of 16 bits: 3 * 32768 = 98304 here and 4 * 32768 =
        // 131072 below. The smallest sum, of samples of -32768, thus becomes 0.
        expectColumn(k.ColumnSum3Kernel16s, sum3, 98304);
        expectColumn(k.ColumnSum121Kernel16s, sum121, 131072);
        expectColumn(k.ColumnDiff3Kernel16s32s, rise3);
        expectColumn(k.ColumnSum3Kernel32f, sum3);
        expectColumn(k.ColumnSum121Kernel32f, sum121);
        expectColumn(k.ColumnScharrSmooth3Kernel32f, scharr);
        expectColumn(k.ColumnDiff3Kernel32f, rise3);
        expectColumn(k.ColumnSecondDiff3Kernel32f, second3);
        expectColumn(k.ColumnBinomial5Kernel16s, binomial5);
        expectColumn(k.ColumnFirstDiff5Kernel16s, rise5);
        expectColumn(k.ColumnSecondDiff5Kernel16s, second5);
        expectColumn(k.ColumnBinomial5Kernel32f, binomial5);
        expectColumn(k.ColumnFirstDiff5Kernel32f, rise5);
        expectColumn(k.ColumnSecondDiff5Kernel32f, second5);

        // The template argument is the type in which a sum may wrap before it is brought into the
        // destination's range. It is part of what is expected: with int32_t in place of int16_t,
        // sums past 32767 would give other samples.
        expectRows<int16_t>(k.RowDiff3Kernel16u8u, fall3);
        expectRows<int16_t>(k.RowSum3Kernel16s8u, sum3);
        expectRows<int16_t>(k.RowSum121Kernel16s8u, sum121);
        expectRows<int32_t>(k.RowDiff3Kernel32s16s, fall3);
        expectRows<int32_t>(k.RowSum3Kernel32s16s, sum3);
        expectRows<int32_t>(k.RowSum121Kernel32s16s, sum121);
        expectRows<float>(k.RowDiff3Kernel32f, fall3);
        expectRows<float>(k.RowSum3Kernel32f, sum3);
        expectRows<float>(k.RowSum121Kernel32f, sum121);
        expectRow<int32_t>(k.RowFirstDiff3Kernel16sC1, kC1, rise3);
        expectRow<int32_t>(k.RowDiff3Kernel16sC1, kC1, fall3);
        expectRow<int16_t>(k.RowScharrSmooth3Kernel16sC1, kC1, scharr);
        expectRow<int16_t>(k.RowSum121Kernel16sC1, kC1, sum121);
        expectRow<int16_t>(k.RowSecondDiff3Kernel16sC1, kC1, second3);
        expectRow<int32_t>(k.RowFirstDiff5Kernel8u16sC1, kC1, fall5);
        expectRow<int32_t>(k.RowBinomial5Kernel8u16sC1, kC1, binomial5);
        expectRow<int32_t>(k.RowSecondDiff5Kernel8u16sC1, kC1, second5);
        expectRow<int32_t>(k.RowFirstDiff5Kernel8s16sC1, kC1, fall5);
        expectRow<int32_t>(k.RowBinomial5Kernel8s16sC1, kC1, binomial5);
        expectRow<int32_t>(k.RowSecondDiff5Kernel8s16sC1, kC1, second5);
        expectRow<float>(k.RowFirstDiff3Kernel32fC1, kC1, rise3);
        expectRow<float>(k.RowScharrSmooth3Kernel32fC1, kC1, scharr);
        expectRow<float>(k.RowSecondDiff3Kernel32fC1, kC1, second3);
        expectRow<float>(k.RowFirstDiff5Kernel32fC1, kC1, fall5);
        expectRow<float>(k.RowBinomial5Kernel32fC1, kC1, binomial5);
        expectRow<float>(k.RowSecondDiff5Kernel32fC1, kC1, second5);

        expectSharpening(k.Sharpen3x3SecondPassKernel8u, k.ColumnSum3Kernel8u);
        expectSharpening(k.Sharpen3x3SecondPassKernel16s, k.ColumnSum3Kernel16s);
        expectSharpening(k.Sharpen3x3SecondPassKernel32f, k.ColumnSum3Kernel32f);
    });
}

// The last bits of floats depend on the order of additions: one for each layout and each place among the row's steps of
// eight and four samples.
TEST(FilterKernels, FloatsAddUpInTheirOrder) {
    constexpr float big = 0x1p24f;  // 1 is lost beside it
    forEachVariant([](int variant) {
        const Kernels &k = filterKernels(variant);
        const auto laplace3 = [&](const Layout &layout, int width, int sample) {
            // Exactly, this is 8 + big - (big - 1) - 0.5 = 8.5. Taking 0.5 from big + 8 rounds
            // back to big + 8, as floats there are 2 apart, and the end is 9. Each result below
            // thus stands for a certain order of additions.
            return filtered(k.HipassLaplace3x3Driver, layout, width, sample, 1, {0, -big, big - 1, 0.5f, 0});
        };
        EXPECT_EQ(laplace3(kC1, 8, 0), 7.5f);
        EXPECT_EQ(laplace3(kC3, 8, 0), 8.5f);
        EXPECT_EQ(laplace3(kC3, 8, 4), 7.5f);
        EXPECT_EQ(laplace3(kC4, 2, 0), 9);
        EXPECT_EQ(laplace3(kC4, 2, 4), 8.5f);
        EXPECT_EQ(laplace3(kAC4, 2, 0), 8);
        EXPECT_EQ(laplace3(kAC4, 2, 4), 8.5f);

        const auto hipass5 = [&](const Layout &layout, int width, int sample) {
            // Exactly -3. Adding the ones to big singly loses them all and gives 0; adding 2 and
            // then 1 rounds big + 3 up to big + 4 and gives -4.
            return filtered(k.Hipass5x5Driver, layout, width, sample, 0, {1, 1, big, 1, -big});
        };
        EXPECT_EQ(hipass5(kC1, 5, 0), -2);
        EXPECT_EQ(hipass5(kC1, 5, 4), -4);
        EXPECT_EQ(hipass5(kC3, 5, 0), 0);
        EXPECT_EQ(hipass5(kC3, 5, 4), -4);
        EXPECT_EQ(hipass5(kC3, 5, 8), -1);
        EXPECT_EQ(hipass5(kC3, 5, 12), -3);
        EXPECT_EQ(hipass5(kC3, 3, 8), -1);
        EXPECT_EQ(hipass5(kC4, 2, 4), -4);

        const auto laplace5 = [&](const Layout &layout) {
            // 20 * 8388609 is 167772180, where floats are 16 apart. 167772176 is the nearest;
            // 167772192, the next one up, shows that something was rounded on the way.
            return filtered(ofKind(k.GaussLaplace5x5Driver, kFilterLaplace), layout, 1, 0, 8388609, {});
        };
        EXPECT_EQ(laplace5(kC1), 167772192);
        EXPECT_EQ(laplace5(kC3), 167772192);
        EXPECT_EQ(laplace5(kC4), 167772176);

        const auto rowSum3 = [&](int pixel) {
            float src[5 * 4] = {}, dst[3 * 4];
            const float taps[] = {1, big, -big};
            // Only the first channel of three neighbouring pixels is set. (1 + big) - big gives 0
            // and 1 + (big - big) gives 1, so the middle pixel is added up differently from those
            // beside it.
            for (int i = 0; i < 3; i++) src[(pixel + i) * 4] = taps[i];
            k.RowSum3Kernel32f.C4(src, dst, 3 * 4);
            return dst[pixel * 4];
        };
        EXPECT_EQ(rowSum3(0), 1);
        EXPECT_EQ(rowSum3(1), 0);
        EXPECT_EQ(rowSum3(2), 1);

        float dst[5];
        // The same three samples at both ends of the row, so the two results differ by the order
        // alone: with the middle one doubled, the sum is 1 + big - big.
        const float ends[7] = {1, big / 2, -big, 0, 1, big / 2, -big};
        k.RowSum121Kernel32f.C1(ends, dst, 5);
        EXPECT_EQ(dst[0], 0);
        EXPECT_EQ(dst[4], 1);
    });
}

TEST(FilterKernels, MorphologyRows) {
    // Three channels of four pixels, but for one sample: no shorter mask would do.
    const uint8_t colours[16] = {255, 255, 255, 0, 255, 0, 255, 0, 255, 255, 255, 0, 255, 255, 255, 0};
    forEachVariant([&](int variant) {
        const Kernels &k = filterKernels(variant);
        expectMorphology(k.Dilate3x3RowKernel8uC1, 1, true);
        expectMorphology(k.Dilate3x3RowKernel8uC3, 3, true);
        // Length and step are the same as without a mask; only the samples whose byte in `colours`
        // isn't 0 may change, so sample 5 of each 16 stays although its neighbours in the pixel
        // are written.
        expectMorphology(k.Dilate3x3RowKernel8uC4Masked, 4, true, colours);
        expectMorphology(k.Erode3x3RowKernel8uC1, 1, false);
        expectMorphology(k.Erode3x3RowKernel8uC3, 3, false);
        expectMorphology(k.Erode3x3RowKernel8uC4Masked, 4, false, colours);
    });
}

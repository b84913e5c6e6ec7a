/*
 * Compares the exported image filters with a slow reference that applies the same masks pixel by
 * pixel. A table pairs each filter function with its channel count and two masks; one check fills
 * random sources, works out the expected bytes and runs the filter both into a separate buffer and
 * in place. Further tests make malloc() fail through a shared flag, pass several bad arguments at
 * once to see which check comes first, and compare dilation and erosion with the extremes of 3x3
 * neighbourhoods.
 */
#include <algorithm>
#include <cmath>

#include "testing.h"

namespace {

using Filter = decltype(kroiFilterGauss_8u_C1R);

// A mask of radius r stores (r + 1) * (r + 1) weights, since its quarters mirror each other: 4 for
// 3x3 and 9 for 5x5.
struct Mask {
    int divisor;
    std::vector<int> weights;  // the upper left quarter with the middle, row by row
};

// The divisor is the sum of the unfolded mask: for 3x3, 4 * 1 + 4 * 2 + 4 = 16.
const Mask kGauss3 = {16, {1, 2, 2, 4}}, kGauss5 = {571, {2, 7, 12, 7, 31, 52, 12, 52, 127}};
// These weights add up to 0 when unfolded, 8 * -1 + 8 for the first, so flat areas turn black.
const Mask kLaplace3 = {1, {-1, -1, -1, 8}}, kLaplace5 = {1, {-1, -3, -4, -3, 0, 6, -4, 6, 20}};
const Mask kHipass5 = {1, {-1, -1, -1, -1, -1, -1, -1, -1, 24}};
const Mask kMean3 = {9, {1, 1, 1, 1}}, kMean5 = {25, {1, 1, 1, 1, 1, 1, 1, 1, 1}};

struct Export {
    const char *name;
    Filter *filter;
    int channels;
    const Mask &mask3x3, &mask5x5;
};

const Export kExports[] = {
    {"Gauss C1", kroiFilterGauss_8u_C1R, 1, kGauss3, kGauss5},
    {"Gauss C3", kroiFilterGauss_8u_C3R, 3, kGauss3, kGauss5},
    {"Gauss C4", kroiFilterGauss_8u_C4R, 4, kGauss3, kGauss5},
    {"Hipass C1", kroiFilterHipass_8u_C1R, 1, kLaplace3, kHipass5},
    {"Hipass C3", kroiFilterHipass_8u_C3R, 3, kLaplace3, kHipass5},
    {"Hipass C4", kroiFilterHipass_8u_C4R, 4, kLaplace3, kHipass5},
    {"Laplace C1", kroiFilterLaplace_8u_C1R, 1, kLaplace3, kLaplace5},
    {"Laplace C3", kroiFilterLaplace_8u_C3R, 3, kLaplace3, kLaplace5},
    {"Laplace C4", kroiFilterLaplace_8u_C4R, 4, kLaplace3, kLaplace5},
    {"Lowpass C1", kroiFilterLowpass_8u_C1R, 1, kMean3, kMean5},
    {"Lowpass C3", kroiFilterLowpass_8u_C3R, 3, kMean3, kMean5},
};

// Offsets fold onto the stored quarter by their distance from the middle: with r = 2, j = -1 and i
// = 2 give index (2 - 1) * 3 + 0 = 3. The source needs r pixels of margin around p.
int reference(const Mask &mask, int r, int channels, const uint8_t *p, ptrdiff_t step) {
    int sum = 0;
    for (int j = -r; j <= r; j++)
        for (int i = -r; i <= r; i++)
            sum += mask.weights[(r - std::abs(j)) * (r + 1) + r - std::abs(i)] * p[j * step + i * channels];
    // nearbyint() takes halves to the even number in the default rounding mode, so 40 / 16 = 2.5
    // gives 2. Masks with negative weights can leave the range of a byte on both sides, hence the
    // clamp.
    return std::clamp<int>(std::nearbyint(sum / static_cast<double>(mask.divisor)), 0, 255);
}

std::vector<uint8_t> contents(Guarded<uint8_t> &image) { return {image.data(), image.data() + image.size()}; }

void expectMask(const Export &e, FilterMaskCode code, int width) {
    const Mask &mask = code == kroMask3x3 ? e.mask3x3 : e.mask5x5;
    // A margin of r pixels surrounds the picture. Width 7, three channels and 5x5 give height 3,
    // row (7 + 4) * 3 = 33, step 34 and first 2 * 34 + 6 = 74.
    const int r = code == kroMask3x3 ? 1 : 2, height = 1 + width % 5, row = (width + 2 * r) * e.channels;
    const int step = row + width % 3, first = r * step + r * e.channels;
    Guarded<uint8_t> src((height + 2 * r - 1) * step + row, width % 4), inPlace(src.size());
    // Extremes show what a sum's type can't hold.
    for (size_t i = 0; i < src.size(); i++) src.set(i, width % 2 ? randomBetween(0, 255) : 255 * randomBetween(0, 1));
    std::memcpy(inPlace.data(), src.data(), src.size());
    const int dstStep = width * e.channels + width % 2;
    Guarded<uint8_t> dst((height - 1) * dstStep + width * e.channels, width % 3);
    // Starting from a copy of the source makes margins and gaps between rows part of the
    // comparison, so a filter that writes there fails.
    std::vector<uint8_t> filtered(dst.size()), filteredInPlace = contents(src);
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width * e.channels; x++) {
            // The reference reads src, which stays as it was, so no expected pixel depends on one
            // filtered before it.
            const int at = first + y * step + x;
            filtered[y * dstStep + x] = filteredInPlace[at] = reference(mask, r, e.channels, src.data() + at, step);
        }
    const ImageSize size = {width, height};
    ASSERT_EQ(e.filter(src.data() + first, step, dst.data(), dstStep, size, code), kroStatusOk);
    ASSERT_EQ(e.filter(inPlace.data() + first, step, inPlace.data() + first, step, size, code), kroStatusOk);
    ASSERT_EQ(contents(dst), filtered);
    ASSERT_EQ(contents(inPlace), filteredInPlace);
}

bool memoryIsShort = false;

}  // namespace

// The linker sends all calls of malloc() here.
extern "C" void *__real_malloc(size_t size);
// The flag must be cleared again before code that needs memory runs.
extern "C" void *__wrap_malloc(size_t size) { return memoryIsShort ? nullptr : __real_malloc(size); }

TEST(Filters, MatchTheirMasks) {
    forEachVariant([](int) {
        for (const Export &e : kExports)
            for (const FilterMaskCode code : {kroMask3x3, kroMask5x5})
                for (int width = 1; width <= 40; width += 1 + width / 8) {
                    SCOPED_TRACE(std::string(e.name) + ", " + std::to_string(code) + ", " + std::to_string(width));
                    ASSERT_NO_FATAL_FAILURE(expectMask(e, code, width));
                }
    });
}

// From q4 on, Gauss of one channel needs no memory unless it works in place.
TEST(Filters, AreCompleteOrUntouchedWithoutMemory) {
    forEachVariant([](int variant) {
        for (const FilterMaskCode code : {kroMask3x3, kroMask5x5}) {
            uint8_t image[10 * 10], dst[6 * 6] = {}, expected[6 * 6], *const first = image + 2 * 10 + 2;
            for (uint8_t &v : image) v = randomBetween(0, 255);
            ASSERT_EQ(kroiFilterGauss_8u_C1R(first, 10, expected, 6, {6, 6}, code), kroStatusOk);
            // Both calls come before the flag falls and the checks after it, as a failing check
            // needs memory for its message.
            memoryIsShort = true;
            const KroStatus status = kroiFilterGauss_8u_C1R(first, 10, dst, 6, {6, 6}, code);
            const KroStatus inPlace = kroiFilterGauss_8u_C1R(first, 10, first, 10, {6, 6}, code);
            memoryIsShort = false;
            EXPECT_EQ(inPlace, kroStatusNoMemory);
            EXPECT_EQ(status, variant < 4 ? kroStatusNoMemory : kroStatusOk);
            // Without memory dst must still hold its zeros, not part of a result.
            if (variant < 4) std::fill(std::begin(expected), std::end(expected), 0);
            EXPECT_EQ(std::memcmp(dst, expected, sizeof dst), 0);
        }
    });
}

TEST(Filters, CheckTheirArguments) {
    forEachVariant([](int) {
        uint8_t image[25] = {};
        uint8_t *middle = image + 12;
        // The bad arguments drop out one after another, which fixes the order of checks: pointer,
        // size, step, mask.
        EXPECT_EQ(kroiFilterGauss_8u_C1R(nullptr, 0, middle, 0, {0, 0}, 0), kroStatusNullPointer);
        for (const ImageSize none : {ImageSize{0, 1}, {1, 0}}) {
            EXPECT_EQ(kroiFilterGauss_8u_C1R(middle, 0, middle, 5, none, 0), kroStatusBadSize);
            EXPECT_EQ(kroiDilate3x3_8u_C1IR(middle, 5, none), kroStatusBadSize);
        }
        EXPECT_EQ(kroiFilterGauss_8u_C1R(middle, 0, middle, 5, {1, 1}, 0), kroStatusBadStep);
        EXPECT_EQ(kroiFilterGauss_8u_C1R(middle, 5, middle, 0, {1, 1}, 0), kroStatusBadStep);
        EXPECT_EQ(kroiFilterGauss_8u_C1R(middle, 5, middle, 5, {1, 1}, 44), kroStatusBadMaskSize);
        // Four channels of 1 << 30 pixels make 1 << 32 bytes, more than 32 bits hold.
        EXPECT_EQ(kroiFilterGauss_8u_C4R(middle, 5, middle, 5, {1 << 30, 1}, kroMask3x3), kroStatusNoMemory);
        EXPECT_EQ(kroiDilate3x3_8u_C1IR(middle, 0, {0, 0}), kroStatusBadStep);
        // Width 4 with a neighbour on both sides needs a step of 6. INT32_MAX + 2 must not wrap to
        // a number that passes.
        EXPECT_EQ(kroiErode3x3_8u_C1IR(middle, 5, {4, 1}), kroStatusStepTooSmall);
        EXPECT_EQ(kroiErode3x3_8u_C1IR(middle, INT32_MAX, {INT32_MAX, 1}), kroStatusStepTooSmall);
    });
}

TEST(Morphology, PicksFromNinePixels) {
    forEachVariant([](int) {
        for (int width = 1; width <= 70; width++) {
            const int height = 1 + width % 4, step = width + 2 + width % 3;
            Guarded<uint8_t> dilated(step * (height + 1) + width + 2, width % 4), eroded(dilated.size());
            dilated.fillRandom(0, 255);
            std::memcpy(eroded.data(), dilated.data(), dilated.size());
            const std::vector<uint8_t> source(dilated.data(), dilated.data() + dilated.size());
            ASSERT_EQ(kroiDilate3x3_8u_C1IR(dilated.data() + step + 1, step, {width, height}), kroStatusOk);
            ASSERT_EQ(kroiErode3x3_8u_C1IR(eroded.data() + step + 1, step, {width, height}), kroStatusOk);
            // Width 5 gives step 9, so index 10 is x = 0, y = 0. Border pixels and gaps have
            // themselves as their only candidate and must stay unchanged.
            for (int i = 0; i < static_cast<int>(source.size()); i++) {
                const int x = i % step - 1, y = i / step - 1;
                std::vector<uint8_t> seen = {source[i]};
                if (x >= 0 && x < width && y >= 0 && y < height)
                    for (int j = -1; j <= 1; j++)
                        seen.insert(seen.end(), &source[i + j * step - 1], &source[i + j * step + 2]);
                ASSERT_EQ(dilated[i], *std::max_element(seen.begin(), seen.end())) << x << ", " << y;
                ASSERT_EQ(eroded[i], *std::min_element(seen.begin(), seen.end())) << x << ", " << y;
            }
        }
    });
}

#include <algorithm>
#include <cmath>

#include "testing.h"

namespace {

using Filter = decltype(kroiFilterGauss_8u_C1R);

struct Case {
    const char *name;
    Filter *filter;
    int channels, mask, divisor;
    std::vector<int> weights;  // the upper left quarter with the middle, row by row
};

const std::vector<int> kGauss3 = {1, 2, 2, 4}, kLaplace3 = {-1, -1, -1, 8}, kOnes3 = {1, 1, 1, 1};
const std::vector<int> kGauss5 = {2, 7, 12, 7, 31, 52, 12, 52, 127}, kHipass5 = {-1, -1, -1, -1, -1, -1, -1, -1, 24};
const std::vector<int> kLaplace5 = {-1, -3, -4, -3, 0, 6, -4, 6, 20}, kOnes5 = {1, 1, 1, 1, 1, 1, 1, 1, 1};

const Case kCases[] = {
    {"Gauss C1 3x3", kroiFilterGauss_8u_C1R, 1, 33, 16, kGauss3},
    {"Gauss C3 3x3", kroiFilterGauss_8u_C3R, 3, 33, 16, kGauss3},
    {"Gauss C4 3x3", kroiFilterGauss_8u_C4R, 4, 33, 16, kGauss3},
    {"Gauss C1 5x5", kroiFilterGauss_8u_C1R, 1, 55, 571, kGauss5},
    {"Gauss C3 5x5", kroiFilterGauss_8u_C3R, 3, 55, 571, kGauss5},
    {"Gauss C4 5x5", kroiFilterGauss_8u_C4R, 4, 55, 571, kGauss5},
    {"Hipass C1 3x3", kroiFilterHipass_8u_C1R, 1, 33, 1, kLaplace3},
    {"Hipass C1 5x5", kroiFilterHipass_8u_C1R, 1, 55, 1, kHipass5},
    {"Hipass C3 5x5", kroiFilterHipass_8u_C3R, 3, 55, 1, kHipass5},
    {"Hipass C4 5x5", kroiFilterHipass_8u_C4R, 4, 55, 1, kHipass5},
    {"Laplace C1 3x3", kroiFilterLaplace_8u_C1R, 1, 33, 1, kLaplace3},
    {"Laplace C3 5x5", kroiFilterLaplace_8u_C3R, 3, 55, 1, kLaplace5},
    {"Laplace C4 5x5", kroiFilterLaplace_8u_C4R, 4, 55, 1, kLaplace5},
    {"Lowpass C1 3x3", kroiFilterLowpass_8u_C1R, 1, 33, 9, kOnes3},
    {"Lowpass C3 3x3", kroiFilterLowpass_8u_C3R, 3, 33, 9, kOnes3},
    {"Lowpass C1 5x5", kroiFilterLowpass_8u_C1R, 1, 55, 25, kOnes5},
    {"Lowpass C3 5x5", kroiFilterLowpass_8u_C3R, 3, 55, 25, kOnes5},
};

int reference(const Case &c, const uint8_t *p, ptrdiff_t step) {
    const int r = c.mask == 33 ? 1 : 2;
    int sum = 0;
    for (int j = -r; j <= r; j++)
        for (int i = -r; i <= r; i++)
            sum += c.weights[(r - std::abs(j)) * (r + 1) + r - std::abs(i)] * p[j * step + i * c.channels];
    return std::clamp<int>(std::nearbyint(sum / static_cast<double>(c.divisor)), 0, 255);
}

}  // namespace

TEST(Filters, MatchTheirMasks) {
    forEachVariant([](int) {
        for (const Case &c : kCases) {
            SCOPED_TRACE(c.name);
            for (int width = 1; width <= 40; width += 1 + width / 8) {
                const int r = c.mask == 33 ? 1 : 2, height = 1 + width % 5, row = (width + 2 * r) * c.channels;
                const int step = row + width % 3, first = r * step + r * c.channels;
                Guarded<uint8_t> src((height + 2 * r - 1) * step + row, width % 4), inPlace(src.size());
                // Extremes show what a sum's type can't hold.
                for (size_t i = 0; i < src.size(); i++)
                    src.set(i, width % 2 ? randomBetween(0, 255) : 255 * randomBetween(0, 1));
                std::memcpy(inPlace.data(), src.data(), src.size());
                const int dstStep = width * c.channels + width % 2;
                Guarded<uint8_t> dst((height - 1) * dstStep + width * c.channels, width % 3);
                ASSERT_EQ(c.filter(src.data() + first, step, dst.data(), dstStep, {width, height}, c.mask),
                          kroStatusOk);
                ASSERT_EQ(c.filter(inPlace.data() + first, step, inPlace.data() + first, step, {width, height}, c.mask),
                          kroStatusOk);
                for (int y = 0; y < height; y++)
                    for (int x = 0; x < width * c.channels; x++) {
                        const int at = first + y * step + x;
                        ASSERT_EQ(dst[y * dstStep + x], reference(c, src.data() + at, step)) << x << ", " << y;
                        ASSERT_EQ(inPlace[at], dst[y * dstStep + x]) << "in place, " << x << ", " << y;
                    }
            }
        }
    });
}

TEST(Filters, CheckTheirArguments) {
    forEachVariant([](int) {
        uint8_t image[25] = {};
        uint8_t *middle = image + 12;
        EXPECT_EQ(kroiFilterGauss_8u_C1R(nullptr, 0, middle, 0, {0, 0}, 0), kroStatusNullPointer);
        EXPECT_EQ(kroiFilterGauss_8u_C1R(middle, 0, middle, 5, {0, 1}, 0), kroStatusBadSize);
        EXPECT_EQ(kroiFilterGauss_8u_C1R(middle, 0, middle, 5, {1, 1}, 0), kroStatusBadStep);
        EXPECT_EQ(kroiFilterGauss_8u_C1R(middle, 5, middle, 5, {1, 1}, 44), kroStatusBadMaskSize);
        EXPECT_EQ(kroiFilterGauss_8u_C4R(middle, 5, middle, 5, {1 << 30, 1}, 33), kroStatusNoMemory);
        EXPECT_EQ(kroiDilate3x3_8u_C1IR(middle, 0, {0, 0}), kroStatusBadStep);
        EXPECT_EQ(kroiDilate3x3_8u_C1IR(middle, 5, {0, 1}), kroStatusBadSize);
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

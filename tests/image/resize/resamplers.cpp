// The resamplers with all sample types and layouts, and the kernels of their table.
#include "image/resize/resamplers.h"

#include <limits>
#include <memory>

#include "definition.h"
#include "testing.h"

using kro::ResizeBlock;
using kro::ResizeCall;

namespace {

// Random samples at any address, with an odd step of either sign and nothing behind the last row.
template <class T>
class Picture {
  public:
    // Whole samples span the range of their type, the others lie between -100 and 100. The
    // tolerance is derived from the same span, so both change together.
    static constexpr bool isWhole = std::is_integral_v<T>;
    static constexpr double low = isWhole ? double(std::numeric_limits<T>::min()) : -100;
    static constexpr double high = isWhole ? double(std::numeric_limits<T>::max()) : 100;

    // Declared ahead of first and bytes, because their initialisers read it and members are
    // initialised in the order of declaration.
    const int step;

    // int{sizeof(T)} keeps the products signed; with size_t a negative step would turn into a huge
    // positive one. Flipped, row 0 lies at the end of the memory: bytes with width 5, stride 3,
    // padding 2 and 4 rows have step -17 and first = 51.
    Picture(int width, int height, int stride, int padding, bool isFlipped)
        : step((width * stride * int{sizeof(T)} + padding) * (isFlipped ? -1 : 1)),
          first(isFlipped ? -step * (height - 1) : 0),
          bytes(std::abs(step) * (height - 1) + width * stride * sizeof(T), randomBetween(0, 7)) {
        for (int y = 0; y < height; y++)
            for (int i = 0; i < width * stride; i++) set(y, i, static_cast<T>(randomBetween(low, high)));
    }

    // Here i counts samples, not pixels: channel c of pixel x is x * stride + c.
    uint8_t *at(int y, int i) { return bytes.data() + first + y * step + i * int{sizeof(T)}; }
    // Samples go through memcpy because their address need not be a multiple of sizeof(T).
    T get(int y, int i) {
        T v;
        std::memcpy(&v, at(y, i), sizeof v);
        return v;
    }
    void set(int y, int i, T v) { std::memcpy(at(y, i), &v, sizeof v); }

  private:
    const int first;
    Guarded<uint8_t> bytes;
};

// How far a result may lie from the true value: what single precision loses, and for whole numbers `rounding`.
template <class T>
double tolerance(double rounding) {
    // For bytes and a rounding of 0.5 this is 255 * 4e-6 + 0.5, about 0.501; for 16 bits the first
    // part alone is 0.26. Floats get 200 * 4e-6 = 0.0008.
    return (Picture<T>::high - Picture<T>::low) * (sizeof(T) == 8 ? 1e-13 : 4e-6) +
           (Picture<T>::isWhole ? rounding : 0);
}

// Draws a random block, works out the whole destination from the taps of its rows and columns,
// runs the resampler and compares sample by sample. Samples outside the block, and channels that
// are not resized, must keep their old contents.
template <class T>
void compareWithDefinition(int variant, kro::ResizeDataType type, int stride, int channels, bool planar,
                           int interpolation) {
    // Has to read channels before the next line sets it to 1: for planes, a picture holds one
    // channel and their number lives on in planes.
    const int planes = planar ? channels : 1, method = interpolation & kMethodMask;
    if (planar) stride = channels = 1;
    const int x = randomBetween(0, 3), y = randomBetween(0, 3);
    const int width = randomBetween(1, 30), height = randomBetween(1, 15);
    const bool reduces = method == kroInterSuper;
    // About half the draws are whole reductions such as 1/17, the others lie between 0.2 and 3.
    // kroInterSuper is tried up to factor 1, that is, without enlarging.
    const auto factor = [&](double whole) {
        return randomBetween(0, 1) ? whole : randomBetween(0.2, reduces ? 1.0 : 3.0);
    };
    const double xFactor = factor(1. / randomBetween(1, 17)), yFactor = factor(1. / randomBetween(1, 3));
    // All centres lie in the image or less than half a pixel outside.
    const double xShift = randomBetween(-2.0, x + 0.5), yShift = randomBetween(-4, 2 * y + 1) * 0.5;
    // Finds a source size that takes in the centre of the last pixel: 10 columns at factor 0.5
    // without a shift reach 9.5 / 0.5 = 19, so there are 19 to 22 source columns.
    const auto reach = [](int count, double factor, double shift) {
        return std::max(6, static_cast<int>(std::ceil((count - 0.5 - shift) / factor)) + randomBetween(0, 3));
    };
    const int srcWidth = reach(x + width, xFactor, xShift), srcHeight = reach(y + height, yFactor, yShift);
    // Drawn once for both images and their planes, because the call has one step per image, which
    // is taken from the first plane.
    const int padding = randomBetween(0, 5), isFlipped = randomBetween(0, 1);
    std::vector<std::unique_ptr<Picture<T>>> src, dst;
    std::vector<void *> from, to;
    for (int p = 0; p < planes; p++) {
        src.push_back(std::make_unique<Picture<T>>(srcWidth, srcHeight, stride, padding, isFlipped));
        // One row and one column more than the block reaches, so that a write past its end shows
        // as a changed sample.
        dst.push_back(std::make_unique<Picture<T>>(x + width + 1, y + height + 1, stride, padding, isFlipped));
        from.push_back(src[p]->at(0, 0));
        to.push_back(dst[p]->at(0, 0));
    }

    // Must come before the call, since what lies outside the block is expected to be what dst
    // holds now. Whole results are clamped, because cubic and Lanczos weights can overshoot, but
    // not rounded; the tolerance covers that.
    std::vector<double> expected;
    for (int p = 0; p < planes; p++)
        for (int j = 0; j <= y + height; j++) {
            const auto rows = taps(interpolation, srcHeight, j, yFactor, yShift);
            for (int i = 0; i <= x + width; i++) {
                const auto columns = taps(interpolation, srcWidth, i, xFactor, xShift);
                for (int c = 0; c < stride; c++) {
                    double sum = 0;
                    for (auto [row, rowWeight] : rows)
                        for (auto [column, weight] : columns)
                            sum += rowWeight * weight * src[p]->get(row, column * stride + c);
                    const bool isWritten = i >= x && i < x + width && j >= y && j < y + height && c < channels;
                    expected.push_back(
                        isWritten ? Picture<T>::isWhole ? std::clamp(sum, Picture<T>::low, Picture<T>::high) : sum
                                  : dst[p]->get(j, i * stride + c));
                }
            }
        }

    // The call has to succeed with 100 bytes of buffer as well as with 20000.
    Guarded<uint8_t> buffer(randomBetween(0, 1) ? 100 : 20000, 1);
    ResizeCall call = {};
    call.pSrc = planar ? from.data() : from[0];
    call.srcWidth = srcWidth;
    call.srcHeight = srcHeight;
    call.srcStep = src[0]->step;
    call.pDst = planar ? to.data() : to[0];
    call.dstStep = dst[0]->step;
    call.dstX = x;
    call.dstY = y;
    call.dstWidth = width;
    call.dstHeight = height;
    // The call maps from destination to source: source = destination * invXFactor + invXShift.
    // Factor 0.5 and shift 1 become 2 and -2, which puts destination 1 at source 0.
    call.invXFactor = 1 / xFactor;
    call.invYFactor = 1 / yFactor;
    call.invXShift = -xShift / xFactor;
    call.invYShift = -yShift / yFactor;
    // Passed without the antialias flag; the choice between the two functions below takes its
    // place.
    call.interpolation = method;
    call.pBuffer = buffer.data();
    call.bufferSize = buffer.size();
    call.pixelStride = stride;
    call.channels = planar ? planes : channels;
    call.dataType = type;
    call.planar = planar;
    call.factorProduct = method == kroInterSuper ? xFactor * yFactor : 0;
    // The last pixel may end with the last channel that is resized.
    if (channels < stride)
        ASAN_POISON_MEMORY_REGION(src[0]->at(isFlipped ? 0 : srcHeight - 1, srcWidth * stride - 1), sizeof(T));
    const kro::Resamplers &resamplers = kro::resamplers(variant);
    const bool isAntialiased = interpolation != method;
    ASSERT_EQ((isAntialiased ? resamplers.ResizeSqrPixelAntialias : resamplers.ResizeSqrPixelMain)(call), kroStatusOk);

    // Linear interpolation has weights of 14 bits for bytes; it cuts off the fractions of 16u from q4 on.
    const double rounding = interpolation != kroInterLinear ? 0.5 : type == kro::kResize16u && variant >= 4 ? 1 : 0.54;
    // Walks through expected in the order it was filled: plane, row, pixel, channel.
    const double *next = expected.data();
    for (int p = 0; p < planes; p++)
        for (int j = 0; j <= y + height; j++)
            for (int i = 0; i < (x + width + 1) * stride; i++)
                ASSERT_NEAR(dst[p]->get(j, i), *next++, tolerance<T>(rounding))
                    << "plane " << p << ", row " << j << ", sample " << i;
}

}  // namespace

TEST(Resamplers, FollowTheDefinitions) {
    const struct {
        int stride, channels;
        bool planar;
    } layouts[] = {{1, 1, false}, {3, 3, false}, {4, 4, false}, {4, 3, false}, {1, 3, true}, {4, 4, true}};
    forEachVariant([&](int variant) {
        constexpr int antialias = kroInterAntialias;
        for (int method : {1, 2, 4, 5, 6, 7, 8, 16, 2 | antialias, 4 | antialias, 5 | antialias, 6 | antialias,
                           7 | antialias, 16 | antialias})
            for (const auto &l : layouts)
                for (int i = 0; i < 8; i++) {
                    // Eight rounds give the plain methods types 0 to 3 twice. With antialiasing a
                    // fifth type takes part, and 0 to 2 come twice.
                    const auto type = static_cast<kro::ResizeDataType>(i % (method & antialias ? 5 : 4));
                    SCOPED_TRACE(testing::Message()
                                 << "method " << method << ", type " << type << ", layout " << &l - layouts);
                    const auto compare = type == kro::kResize8u    ? compareWithDefinition<uint8_t>
                                         : type == kro::kResize16u ? compareWithDefinition<uint16_t>
                                         : type == kro::kResize32f ? compareWithDefinition<float>
                                         : type == kro::kResize16s ? compareWithDefinition<int16_t>
                                                                   : compareWithDefinition<double>;
                    // An ASSERT inside compare leaves just that function, so the failure has to be
                    // passed on here to end the test.
                    ASSERT_NO_FATAL_FAILURE(compare(variant, type, l.stride, l.channels, l.planar, method));
                }
    });
}

namespace {

// How a kernel is told its weights: not at all, as a fraction scaled by 16384, as a plain fraction
// between two pixels, as the fraction from which a cubic derives four weights, or as one weight
// per tap.
enum class Weights { none, q14, fraction, newton, each };

// The weights of some positions, as the kernels take them and as they are meant.
struct WeightTable {
    std::vector<double> stored, meant;

    // Fractions and weights are multiples of 1/8, which float and 14 bits hold exactly, so a
    // deviation comes from the kernel's arithmetic and not from its input. For a fraction of 0.25
    // the cubic's distances are 1.25, 0.25, 0.75 and 1.75. Separate weights run from -1/8 to 3/8
    // and need not add up to 1. Without taps nothing is stored.
    WeightTable(Weights kind, int taps, int count) {
        for (int i = 0; i < count; i++) {
            const double fraction = randomBetween(0, 7) / 8.0;
            if (kind == Weights::q14 || kind == Weights::fraction) {
                meant.insert(meant.end(), {1 - fraction, fraction});
                stored.push_back(fraction);
            } else if (kind == Weights::newton) {
                for (int k = 0; k < taps; k++) meant.push_back(cubic(kroInterCubic, std::abs(k - 1 - fraction)));
                stored.push_back(fraction);
            } else {
                for (int k = 0; k < taps; k++) meant.push_back(randomBetween(-1, 3) / 8.0);
                stored.insert(stored.end(), meant.end() - taps, meant.end());
            }
        }
    }

    template <class Weight>
    std::vector<Weight> as() const {
        return {stored.begin(), stored.end()};
    }
};

// Gives one kernel of the table a random block and compares the result with sums over the meant
// weights. Positions, borders and row order are drawn within the limits that the kind of kernel
// accepts.
template <class T, class Value>
void checkKernel(int variant, int slot, Weights kind, int taps, int stride, int channels, bool hasEdges) {
    // Taps before and after a position: 6 taps have 2 and 3, 2 taps have 0 and 1. No taps means a
    // plain copy, which the sums treat as one tap of weight 1.
    const int before = taps ? taps / 2 - 1 : 0, after = taps / 2, tapCount = std::max(taps, 1);
    const int width = randomBetween(1, 20), height = randomBetween(1, 12);
    // With edges, some rows and columns lie before the block's first.
    const int above = hasEdges ? randomBetween(0, 3) : 0, left = hasEdges ? randomBetween(0, 3) : 0;
    // Without edges the taps must stay inside the source, and 7 pixels leave 6 taps just the
    // positions 2 and 3. With edges a single pixel is enough, since rows and columns are clamped.
    const int srcWidth = randomBetween(hasEdges ? 1 : 7, 12), srcHeight = randomBetween(hasEdges ? 1 : 7, 40);
    Picture<T> src(srcWidth + left, srcHeight + above, stride, randomBetween(0, 5), randomBetween(0, 1));
    Picture<T> dst(width, height, stride, randomBetween(0, 5), randomBetween(0, 1));

    std::vector<int32_t> rows(height), columns(width), offsets(width);
    // With edges a position may equal the size, one past the last pixel, which the clamp has to
    // bring back.
    const auto place = [&](int size) {
        return hasEdges ? randomBetween(0, size) : randomBetween(before, size - 1 - after);
    };
    for (int &row : rows) row = place(srcHeight);
    for (int &column : columns) column = place(srcWidth);
    // For kernels with taps the rows ascend, apart from the swap further down, which makes some go
    // back. That swap leaves out rows[0], from which the first usable row is computed, and a 0
    // there puts the rows above within reach.
    if (taps) std::sort(rows.begin(), rows.end());
    if (hasEdges && above) rows[0] = 0;
    if (height > 2) std::swap(rows[randomBetween(1, height - 1)], rows[randomBetween(1, height - 1)]);
    // Offsets count samples, so column 4 with stride 3 is 12.
    for (int i = 0; i < width; i++) offsets[i] = columns[i] * stride;

    const WeightTable across(kind, taps, width), down(kind, taps, height);
    auto colWeights = across.as<Value>(), rowWeights = down.as<Value>();
    std::vector<int16_t> colWeightsQ14, rowWeightsQ14;
    // Columns get two weights, rows one: a fraction of 0.25 becomes 12288 and 4096 across, but
    // just 4096 down. The largest value is 16384, which int16_t holds.
    for (double w : across.stored) {
        colWeightsQ14.push_back(static_cast<int16_t>((1 - w) * 16384));
        colWeightsQ14.push_back(static_cast<int16_t>(w * 16384));
    }
    for (double w : down.stored) rowWeightsQ14.push_back(static_cast<int16_t>(w * 16384));
    const bool isQ14 = kind == Weights::q14;
    // Room for one resized row per tap, with 2 bytes per sample for weights of 14 bits and a Value
    // otherwise.
    Guarded<uint8_t> buffers(taps * width * channels * (isQ14 ? 2 : sizeof(Value)), 8);

    // At most two rows and columns before the first are used, however many there are. With 3 rows
    // above, firstRow is -2; with none and rows[0] = 4, rows 2 and 3 are replaced by row 4
    // although they exist. The minimum with srcHeight - 1 is needed when rows[0] equals srcHeight,
    // because std::clamp demands a lower bound that is not above the upper one.
    const int firstRow = std::min(rows[0] - std::min(above, 2), srcHeight - 1), firstColumn = -std::min(left, 2);
    std::vector<double> expected;
    // For rows 2, 5, 3 a kernel with taps is expected to give rows 2, 5, 5, a plain copy 2, 5, 3.
    for (int j = 0, position = rows[0]; j < height; j++) {
        // Those with taps never go back.
        position = taps ? std::max(position, rows[j]) : rows[j];
        for (int i = 0; i < width; i++)
            for (int c = 0; c < stride; c++) {
                double sum = 0;
                for (int r = 0; r < tapCount; r++)
                    for (int k = 0; k < tapCount; k++) {
                        int row = position + r - before, column = columns[i] + k - before;
                        if (hasEdges) {
                            row = std::clamp(row, firstRow, srcHeight - 1);
                            column = std::clamp(column, firstColumn, srcWidth - 1);
                        }
                        sum += (taps ? down.meant[j * taps + r] * across.meant[i * taps + k] : 1) *
                               src.get(row + above, (column + left) * stride + c);
                    }
                expected.push_back(c >= channels           ? dst.get(j, i * stride + c)
                                   : std::is_integral_v<T> ? std::clamp(sum, Picture<T>::low, Picture<T>::high)
                                                           : sum);
            }
    }

    ResizeBlock block = {};
    // Points behind the borders, at pixel (0, 0) of the source proper, so rows down to -above and
    // columns down to -left are still in memory.
    block.src = src.at(above, left * stride);
    block.srcStep = src.step;
    block.dst = dst.at(0, 0);
    block.dstStep = dst.step;
    block.width = width;
    block.height = height;
    block.rowIndex = rows.data();
    block.colOffsets = offsets.data();
    block.rowWeights = isQ14 ? static_cast<void *>(rowWeightsQ14.data()) : rowWeights.data();
    block.colWeights = isQ14 ? static_cast<void *>(colWeightsQ14.data()) : colWeights.data();
    block.rowBuffers = buffers.data();
    block.pixelStride = stride;
    block.channels = channels;
    block.leftBorder = left;
    block.topBorder = above;
    block.srcWidth = srcWidth;
    block.srcHeight = srcHeight;
    kro::resamplers(variant).ResizeRowKernelTable[slot](block);

    // Rows of 16 bits are rounded, too; linear interpolation cuts off the fractions of 16u from q4 on.
    const bool isCoarse = (isQ14 && sizeof(T) == 2) || (std::is_same_v<T, uint16_t> && variant >= 4 && taps == 2);
    // Without taps samples are copied, so the tolerance is 0. The index splits into row and sample
    // by width * stride, as expected was filled row after row.
    for (size_t i = 0; i < expected.size(); i++)
        ASSERT_NEAR(dst.get(i / (width * stride), i % (width * stride)), expected[i],
                    taps ? tolerance<T>(isCoarse ? 1.01 : 0.51) : 0)
            << "pixel " << i / stride % width << ", " << i / stride / width << ", sample " << i % stride;
}

}  // namespace

TEST(Resamplers, KernelsOfTheTable) {
    enum Form { one, three, four, many };
    // The slot is the first of a run, and the letters of types take the slots from there on:
    // "bwfs" at 4 stands for 4 to 7. A group must list its types in the order of the table.
    const struct {
        int slot;
        const char *types;  // bytes, words (16u), shorts (16s), floats, doubles
        Form form;
        Weights weights;
        int taps;
        bool hasEdges;
    } groups[] = {
        {0, "bwfs", three, Weights::none, 0, false},  {4, "bwfs", one, Weights::none, 0, false},
        {8, "bwfs", four, Weights::none, 0, false},   {12, "d", one, Weights::none, 0, false},
        {13, "d", three, Weights::none, 0, false},    {14, "d", four, Weights::none, 0, false},
        {15, "bw", many, Weights::q14, 2, false},     {17, "f", many, Weights::fraction, 2, false},
        {18, "s", many, Weights::q14, 2, false},      {19, "bw", one, Weights::q14, 2, false},
        {21, "f", one, Weights::fraction, 2, false},  {22, "s", one, Weights::q14, 2, false},
        {23, "b", many, Weights::q14, 2, false},      {24, "wfs", many, Weights::fraction, 2, false},
        {27, "b", one, Weights::q14, 2, false},       {28, "wfsd", one, Weights::fraction, 2, false},
        {32, "d", many, Weights::fraction, 2, false}, {33, "bwf", many, Weights::newton, 4, false},
        {36, "bwf", one, Weights::newton, 4, false},  {39, "bwfs", many, Weights::each, 4, false},
        {43, "bwfsd", one, Weights::each, 4, false},  {48, "d", many, Weights::each, 4, false},
        {49, "bwf", many, Weights::each, 6, true},    {52, "bwf", one, Weights::each, 6, true},
        {55, "bwfs", many, Weights::each, 6, false},  {59, "bwfsd", one, Weights::each, 6, false},
        {64, "d", many, Weights::each, 6, false},
    };
    const struct {
        int stride, channels;
    } layouts[] = {{1, 1}, {3, 3}, {4, 3}, {4, 4}};
    forEachVariant([&](int variant) {
        int tried = 0;
        // The inner loop ends at the closing zero of the string. The slots are counted in tried,
        // so a table that grows without a new group here fails the comparison with kResizeSlots.
        for (const auto &group : groups)
            for (int slot = group.slot; const char type = group.types[slot - group.slot]; slot++, tried++)
                for (const auto &l : layouts) {
                    const Form form = l.channels == 1 ? one : l.channels == 3 ? three : four;
                    // The form many accepts the layouts with three or four channels. Stride 4 with
                    // 3 channels counts as three, so kernels for three channels also meet pixels
                    // with a fourth that must stay.
                    if (form != group.form && (group.form != many || form == one)) continue;
                    SCOPED_TRACE(testing::Message()
                                 << "slot " << slot << ", stride " << l.stride << ", channels " << l.channels);
                    const auto check = type == 'b'   ? checkKernel<uint8_t, float>
                                       : type == 'w' ? checkKernel<uint16_t, float>
                                       : type == 's' ? checkKernel<int16_t, float>
                                       : type == 'f' ? checkKernel<float, float>
                                                     : checkKernel<double, double>;
                    for (int i = 0; i < 6; i++)
                        ASSERT_NO_FATAL_FAILURE(
                            check(variant, slot, group.weights, group.taps, l.stride, l.channels, group.hasEdges));
                }
        EXPECT_EQ(tried, kro::kResizeSlots);
        const ResizeBlock empty = {};  // not even the tables are read
        for (int slot = 0; slot < kro::kResizeSlots; slot++) kro::resamplers(variant).ResizeRowKernelTable[slot](empty);
    });
}

namespace {

// The one result of a kernel for one channel, from as many pixels as it has taps.
template <class T, class Weight = float>
double resultOf(int variant, int slot, int taps, std::vector<T> samples, std::vector<Weight> colWeights,
                std::vector<Weight> rowWeights) {
    T result;
    // The position whose taps begin at sample 0: with 4 taps it is 1. It serves as row and as
    // column offset, since samples here are pixels.
    const int32_t position = taps / 2 - 1;
    std::vector<double> buffers(taps);
    // The steps and counts not set below stay 0: there is one row to write, and the slots tried
    // with this function are those for one channel.
    ResizeBlock block = {};
    block.src = samples.data();
    block.srcStep = taps * sizeof(T);
    block.dst = &result;
    block.width = block.height = 1;
    block.rowIndex = block.colOffsets = &position;
    block.colWeights = colWeights.data();
    block.rowWeights = rowWeights.data();
    block.rowBuffers = buffers.data();
    kro::resamplers(variant).ResizeRowKernelTable[slot](block);
    return result;
}

// A pixel of the image's border, linear between two pixels that lie side by side.
template <class T>
double borderBetween(int variant, kro::ResizeDataType type, T a, T b, double fraction) {
    const T samples[] = {a, b};
    T result;
    ResizeCall call = {};
    call.pSrc = samples;
    call.srcWidth = 2;
    call.srcHeight = 1;
    call.pDst = &result;
    call.dstWidth = call.dstHeight = 1;
    call.invXFactor = call.invYFactor = 1;
    // The source position is 0.5 * 1 + fraction - 0.5 = fraction, so the true result is a + (b -
    // a) * fraction.
    call.invXShift = fraction;
    call.interpolation = kroInterLinear;
    call.pixelStride = call.channels = 1;
    call.dataType = type;
    EXPECT_EQ(kro::resamplers(variant).ResizeSqrPixelMain(call), kroStatusOk);
    return result;
}

}  // namespace

TEST(Resamplers, RoundAsEachVariantPromises) {
    forEachVariant([](int variant) {
        const bool wide = variant == 0;
        const struct {
            float sum;
            int inDouble, inSingle, toEven;
        } sums[] = {{2.5f, 3, 3, 2}, {-2.5f, -3, -3, -2}, {2.4999998f, 2, 3, 2}, {70000, 32767, 32767, 32767}};
        // With samples of 1 and a single column weight of 1 the result is the sum of the row
        // weights, so the rounding alone is tried. 2.4999998f is the float just below 2.5: the
        // 4-tap slot gives 2 in all variants, the 6-tap slot gives 3 outside variant 0. 70000 has
        // to saturate.
        const std::vector<int16_t> ones(36, 1);
        for (const auto &s : sums) {
            EXPECT_EQ(resultOf<int16_t>(variant, 46, 4, ones, {0, 1, 0, 0}, {0, s.sum, 0, 0}),
                      wide ? s.inDouble : s.toEven);
            EXPECT_EQ(resultOf<int16_t>(variant, 62, 6, ones, {0, 0, 1, 0, 0, 0}, {0, 0, s.sum, 0, 0, 0}),
                      wide ? s.inDouble : s.inSingle);
        }
        // The last double above -0.4999999, out of three floats: below 0 the excess over a half goes off first.
        const double sum = std::nextafter(-0.4999999, 0);
        // Three floats of 24 bits have room for the 53 bits of the double, so a kernel that adds
        // in double gets the sum back exactly.
        const auto high = static_cast<float>(sum), middle = static_cast<float>(sum - high);
        EXPECT_EQ(resultOf<int16_t>(variant, 46, 4, ones, {0, 1, 0, 0},
                                    {high, middle, static_cast<float>(sum - high - middle), 0}),
                  wide ? -1 : 0);
        // Weights of 14 bits round twice, upwards.
        using Q14 = std::vector<int16_t>;
        // The row gives -1.5, which goes up to -1, and the second rounding leaves it there. In the
        // next call 0.5 goes up to 1 in the first row, half of that is 0.5 again and goes up to 1,
        // although the true value is 0.25.
        EXPECT_EQ(resultOf<int16_t>(variant, 22, 2, {-1, -2, -1, -2}, Q14{8192, 8192}, Q14{0}), -1);
        EXPECT_EQ(resultOf<uint16_t>(variant, 20, 2, {0, 1, 0, 0}, Q14{8192, 8192}, Q14{8192}), 1);
        // Later variants cut off the fractions of 16u.
        EXPECT_EQ(resultOf<uint16_t>(variant, 28, 2, {2, 2, 3, 3}, {0.0f}, {0.99f}), variant < 4 ? 3 : 2);
        // The third of the cubic in Newton's form is the float below 1/3.
        std::vector<float> lastColumn(16);
        // At fraction 0.5 the last of the four pixels has the weight -1/16, and -255 / 16 =
        // -15.9375. Variant 0 hits that exactly; the others show the error of the third.
        for (int i = 3; i < 16; i += 4) lastColumn[i] = 255;
        EXPECT_EQ(resultOf<float>(variant, 38, 4, lastColumn, {0.5f}, {0.0f}), wide ? -15.9375 : -15.937499046325684);

        // Across rows q0 rounds its factors to single precision: 19867.50011, not 19867.49951.
        std::vector<uint16_t> column;
        // Rows of equal samples leave the columns without influence. At fraction 0.3 the weights
        // are -0.0595, 0.7735, 0.3315 and -0.0455, and the exact sum would round to 19867.
        for (uint16_t v : {30008, 20007, 20008, 10002}) column.insert(column.end(), 4, v);
        if (wide) {
            EXPECT_EQ(resultOf<uint16_t>(variant, 37, 4, column, {0.0f}, {0.3f}), 19868);
        }

        // 0.85f lies just above 0.85, so the true value is a little below 1.5 and its nearest
        // number is 1. In the next call 0.45f lies just below 0.45 and the value a little above
        // -4.5, so -4 is the nearest. The variants that answer otherwise have rounded before the
        // end.
        EXPECT_EQ(borderBetween<uint16_t>(variant, kro::kResize16u, 10, 0, 0.85f), wide || variant == 6 ? 1 : 2);
        EXPECT_EQ(borderBetween<int16_t>(variant, kro::kResize16s, 0, -10, 0.45f), wide ? -4 : -5);
        const float third = 40 / 3.f;
        EXPECT_EQ(borderBetween<float>(variant, kro::kResize32f, 10, 20, 1 / 3.f),
                  wide || variant == 6 ? third : std::nextafter(third, 14.f));
    });
}

// An infinity reaches only those pixels that it has a part in.
TEST(Resamplers, InfinitiesStayWhereTheyAre) {
    forEachVariant([](int variant) {
        for (int method : {kroInterLinear, kroInterCubic, kroInterLanczos}) {
            std::vector<float> src(12 * 12, 1), dst(18 * 18);
            // A kernel that multiplied this pixel by a weight of 0 for distant results would turn
            // them into NaN, as 0 times infinity is no number; hence the test for finite results
            // everywhere else.
            src[0] = std::numeric_limits<float>::infinity();
            ResizeCall call = {};
            call.pSrc = src.data();
            call.srcWidth = call.srcHeight = 12;
            call.srcStep = 12 * sizeof(float);
            call.pDst = dst.data();
            call.dstStep = 18 * sizeof(float);
            call.dstWidth = call.dstHeight = 18;
            call.invXFactor = call.invYFactor = 1 / 1.5;
            call.interpolation = method;
            call.pixelStride = call.channels = 1;
            call.dataType = kro::kResize32f;
            ASSERT_EQ(kro::resamplers(variant).ResizeSqrPixelMain(call), kroStatusOk);
            // Taps come in ascending order, so it is enough to look at the first. With linear
            // weights columns 0 and 1 have source positions -0.17 and 0.5 and use pixel 0, column
            // 2 has 1.17 and does not; the same holds for rows.
            const auto hasPart = [&](int i) { return taps(method, 12, i, 1.5, 0)[0].first == 0; };
            for (int i = 0; i < 18 * 18; i++)
                EXPECT_EQ(std::isfinite(dst[i]), !hasPart(i % 18) || !hasPart(i / 18)) << "method " << method;
        }
    });
}

// Rows that no buffer holds: nothing is read or written.
TEST(Resamplers, ReportMissingMemory) {
    forEachVariant([](int variant) {
        const kro::Resamplers &resamplers = kro::resamplers(variant);
        // These null pointers stand for the pixels, or for three planes. An access to a plane
        // before memory is reported missing would crash the test.
        void *planes[3] = {};
        ResizeCall call = {};
        call.pSrc = call.pDst = planes;
        call.srcWidth = call.srcHeight = 8;
        call.dstWidth = 1 << 30;
        call.dstHeight = 1;
        // 2^30 columns times 2^-27 are the 8 source columns, so the geometry fits and nothing but
        // the length of the rows stands in the way.
        call.invXFactor = 0x1p-27;
        call.invYFactor = call.factorProduct = 1;
        call.pixelStride = 4;
        call.channels = 3;
        for (const int type : {0, 1, 2, 3, 4})
            for (const int method : {1, 2, 4, 8, 16}) {
                SCOPED_TRACE(testing::Message() << "type " << type << ", method " << method);
                call.dataType = static_cast<kro::ResizeDataType>(type);
                call.interpolation = method;
                // Doubles are tried with antialiasing alone, while nearest and kroInterSuper are
                // left out of it.
                if (type != kro::kResize64f) EXPECT_EQ(resamplers.ResizeSqrPixelMain(call), kroStatusNoMemory);
                if (method == kroInterNearest || method == kroInterSuper) continue;
                EXPECT_EQ(resamplers.ResizeSqrPixelAntialias(call), kroStatusNoMemory);
            }
        call.dataType = kro::kResize32f;
        call.planar = true;
        EXPECT_EQ(resamplers.ResizeSqrPixelMain(call), kroStatusNoMemory);

        // Source rows for one box, or for many
        call.planar = false;
        call.interpolation = kroInterSuper;
        call.srcWidth = 1 << 30;
        for (const int boxes : {1, 1024}) {
            call.dstWidth = boxes;
            // The division leaves no rest: one box is 2^30 source pixels wide, each of the 1024
            // boxes 2^20.
            call.invXFactor = call.srcWidth / boxes;
            EXPECT_EQ(resamplers.ResizeSqrPixelMain(call), kroStatusNoMemory);
        }
    });
}

TEST(Resamplers, CopyWords) {
    uint32_t words[] = {1, 2, 3, 4};
    // The ranges overlap with the destination before the source in the first call and behind it in
    // the second. 3 units of 32 bits give {2, 3, 4, 4}, then 4 units of 16 bits move two words and
    // give {2, 2, 3, 4}. Copying forward without care would give {2, 2, 2, 4}.
    EXPECT_EQ(kro::CopyWords32(words + 1, words, 3), kroStatusOk);
    EXPECT_EQ(kro::CopyWords16(words, words + 1, 4), kroStatusOk);
    EXPECT_EQ(std::vector<uint32_t>(words, words + 4), (std::vector<uint32_t>{2, 2, 3, 4}));
    // The null pointer is reported ahead of the size, which is 0 here too.
    EXPECT_EQ(kro::CopyWords16(nullptr, words, 0), kroStatusNullPointer);
    EXPECT_EQ(kro::CopyWords32(words, words, 0), kroStatusBadSize);
}

TEST(Resamplers, LeaveUnknownMethodsAndTypesAlone) {
    forEachVariant([](int variant) {
        const uint8_t src[64 * 8] = {};
        Guarded<uint8_t> dst(64 * 8);
        // The source is zero and these bytes are at least 1, so a copied or interpolated sample
        // would change dst.
        dst.fillRandom(1, 255);
        const std::vector<uint8_t> before(dst.data(), dst.data() + dst.size());
        kro::ResizeCall call = {};
        call.pSrc = src, call.pDst = dst.data();
        call.srcWidth = call.srcHeight = call.dstWidth = call.dstHeight = 8;
        // 64 bytes hold 8 samples of up to 8 bytes, so the call is in order for doubles as well
        // and just the method or the type is unknown.
        call.srcStep = call.dstStep = 64;
        call.invXFactor = call.invYFactor = call.factorProduct = 1;
        call.pixelStride = call.channels = 1;
        for (const int type : {0, 1, 2, 3, 4, 5})
            for (const int method : {0, 3, 9, 17}) {
                call.dataType = static_cast<kro::ResizeDataType>(type);
                call.interpolation = method;
                // Unknown values are not an error: the status is kroStatusOk and dst stays as it
                // was.
                EXPECT_EQ(kro::resamplers(variant).ResizeSqrPixelMain(call), kroStatusOk);
                EXPECT_EQ(kro::resamplers(variant).ResizeSqrPixelAntialias(call), kroStatusOk);
            }
        EXPECT_EQ(std::memcmp(dst.data(), before.data(), before.size()), 0);
    });
}

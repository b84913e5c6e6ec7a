/*
 * Checks pixel kernels variant by variant against results that are worked out here or written down
 * as numbers. The bitwise kernels get random images: the expected bytes are built first, since a
 * kernel may overwrite its own source, and are compared row by row after the call. Copying,
 * setting and dividing get small chosen inputs, and their status or zero-divisor flag is compared
 * as well. The tests fetch their kernels with pixelKernels(variant) inside forEachVariant; one of
 * them keeps the bits of the first variant with vectors and holds the later ones to them.
 */
#include "image/pixelops/pixel_kernels.h"

#include <cmath>

#include "testing.h"

using namespace kro;

namespace {

// Rows of `width` samples that begin `step` bytes apart, at an odd address; a negative step begins with the last row.
template <class T>
struct Rows {
    // The memory ends with the samples of its last row, not with a full step. Bytes with width 5,
    // height 3 and step -27 take 2 * 27 + 5 = 59.
    Rows(int width, int height, int step)
        : step(step), memory((height - 1) * std::abs(step) + width * sizeof(T), 3), height(height) {
        memory.fillRandom(0, 255);
    }
    // With 3 rows and step -27 the first row begins 54 bytes into the memory and the last at 0;
    // adding the negative step walks back from there.
    T *first() { return reinterpret_cast<T *>(memory.data() + (step < 0 ? (height - 1) * -step : 0)); }
    // Counts in bytes, because the step need not be a multiple of sizeof(T) and a row of wider
    // samples may begin where no T can be read directly.
    uint8_t *at(int y, size_t byte) { return reinterpret_cast<uint8_t *>(first()) + y * step + byte; }

    const int step;
    Guarded<uint8_t> memory;
    const int height;
};

constexpr int kHeight = 3;

// The operations by number: AND, OR, XOR.
uint8_t combine(int op, uint8_t a, uint8_t b) { return op == 0 ? a & b : op == 1 ? a | b : a ^ b; }

// Bitwise operations carry nothing from byte to byte, so one expectation built of bytes serves
// samples of 8, 16 and 32 bits. The stride is the number of channels in memory, and written is how
// many of them the kernel changes; those after them must keep what dst held.
template <class T, class Kernel>
void checkWithConstant(Kernel kernel, int op, int stride, int written) {
    T value[4];
    for (T &v : value) v = static_cast<T>(randomBetween<int64_t>(INT32_MIN, INT32_MAX));
    for (const int width : {1, 5, 40})
        for (const bool isInPlace : {false, true}) {
            // The steps have room for four channels whatever the stride, and an odd rest. For
            // bytes with width 5 and stride 3 a row has 15 bytes and the step is 21, while other
            // runs backwards with -27.
            Rows<T> src(width * stride, kHeight, 4 * sizeof(T) * width + 1);
            Rows<T> other(width * stride, kHeight, -static_cast<int>(4 * sizeof(T) * width + 7));
            Rows<T> &dst = isInPlace ? src : other;
            std::vector<uint8_t> expected[kHeight];
            // Must come before the kernel: in place it overwrites the source, and the channels it
            // spares are expected to equal the old contents of dst.
            for (int y = 0; y < kHeight; y++)
                for (size_t i = 0; i < width * stride * sizeof(T); i++) {
                    // Byte 7 in a row of 16-bit samples with stride 3 is in sample 3, thus channel
                    // 0 of the second pixel, and is byte 1 there, so it meets byte 1 of value[0].
                    const size_t channel = i / sizeof(T) % stride, byte = i % sizeof(T);
                    const auto *bytes = reinterpret_cast<const uint8_t *>(value + channel);
                    expected[y].push_back(static_cast<int>(channel) < written ? combine(op, *src.at(y, i), bytes[byte])
                                                                              : *dst.at(y, i));
                }
            // The form for one channel takes its constant by value, the others a pointer to a
            // constant per channel. A pointer parameter accepts no uint32_t, so the trait tells
            // the two apart at compile time.
            if constexpr (std::is_invocable_v<Kernel, uint32_t, T *, int, T *, int, int, int>)
                kernel(value[0], src.first(), src.step, dst.first(), dst.step, width, kHeight);
            else
                kernel(value, src.first(), src.step, dst.first(), dst.step, width, kHeight);
            for (int y = 0; y < kHeight; y++)
                EXPECT_EQ(std::memcmp(dst.at(y, 0), expected[y].data(), expected[y].size()), 0);
        }
}

// The two numbers at the end are the stride and the channels written: AC4 stores four channels and
// changes three.
template <class T>
void checkConstForms(const PixelKernels::ConstForms<T> &forms, int op) {
    checkWithConstant<T>(forms.C1, op, 1, 1);
    checkWithConstant<T>(forms.C3, op, 3, 3);
    checkWithConstant<T>(forms.C4, op, 4, 4);
    checkWithConstant<T>(forms.AC4, op, 4, 3);
}

// Layout C1 counts samples, AC4 pixels.
template <class T>
void checkImages(PixelKernels::Image<T> kernel, int op, int stride) {
    for (const int length : {0, 1, 37}) {
        const int width = length * stride;
        // The three images advance differently: one byte more than a row, exactly a row, and
        // backwards with two bytes more.
        Rows<T> a(width, kHeight, width * sizeof(T) + 1), b(width, kHeight, width * sizeof(T)),
            dst(width, kHeight, -static_cast<int>(width * sizeof(T) + 2));
        std::vector<uint8_t> expected[kHeight];
        for (int y = 0; y < kHeight; y++)
            for (size_t i = 0; i < width * sizeof(T); i++)
                expected[y].push_back(stride == 4 && i / sizeof(T) % 4 == 3 ? *dst.at(y, i)
                                                                            : combine(op, *a.at(y, i), *b.at(y, i)));
        kernel(a.first(), a.step, b.first(), b.step, dst.first(), dst.step, length, kHeight);
        // With length 0 the vectors are empty and their data may be null, which memcmp must not be
        // given even for no bytes; std::equal accepts the empty range.
        for (int y = 0; y < kHeight; y++) EXPECT_TRUE(std::equal(expected[y].begin(), expected[y].end(), dst.at(y, 0)));
    }
}

// Lets results be compared bit by bit. For a positive double, one less in the bits is the next
// double toward zero.
uint64_t bitsOf(double v) {
    uint64_t bits;
    std::memcpy(&bits, &v, sizeof bits);
    return bits;
}

constexpr double kInfinity = HUGE_VAL;

}  // namespace

// The operation number must fit the kernel beside it: 0 for And, 1 for Or, 2 for Xor. Stride 1
// goes with kernels that write all samples, 4 with those that spare the fourth of a pixel.
TEST(PixelKernels, Bitwise) {
    forEachVariant([](int variant) {
        const PixelKernels &k = pixelKernels(variant);
        checkConstForms(k.AndConstKernel8u, 0);
        checkConstForms(k.OrConstKernel8u, 1);
        checkConstForms(k.XorConstKernel8u, 2);
        checkConstForms(k.AndConstKernel16u, 0);
        checkConstForms(k.OrConstKernel16u, 1);
        checkConstForms(k.XorConstKernel16u, 2);
        checkConstForms(k.AndConstKernel32s, 0);
        checkConstForms(k.OrConstKernel32s, 1);
        checkConstForms(k.XorConstKernel32s, 2);
        checkImages(k.AndImageKernel8u, 0, 1);
        checkImages(k.OrImageKernel8u, 1, 1);
        checkImages(k.XorImageKernel8u, 2, 1);
        checkImages(k.AndImageKernel8uAC4, 0, 4);
        checkImages(k.OrImageKernel8uAC4, 1, 4);
        checkImages(k.XorImageKernel8uAC4, 2, 4);
        checkImages(k.AndImageKernel16u, 0, 1);
        checkImages(k.OrImageKernel16u, 1, 1);
        checkImages(k.XorImageKernel16u, 2, 1);
        checkImages(k.AndImageKernel16uAC4, 0, 4);
        checkImages(k.OrImageKernel16uAC4, 1, 4);
        checkImages(k.XorImageKernel16uAC4, 2, 4);
        checkImages(k.AndImageKernel32s, 0, 1);
        checkImages(k.OrImageKernel32s, 1, 1);
        checkImages(k.XorImageKernel32s, 2, 1);
        checkImages(k.AndImageKernel32sAC4, 0, 4);
        checkImages(k.OrImageKernel32sAC4, 1, 4);
        checkImages(k.XorImageKernel32sAC4, 2, 4);

        // The pointer is judged before the step and the step before the size: the first two calls
        // break several rules and must report the earliest. The refused calls in place carry the
        // constant 0, so had one of them written, v would be 0 and the last call could not leave
        // 0x1234 & 0xFF = 0x34.
        int32_t v = 0x1234;
        EXPECT_EQ(k.AndConst32sC1R(&v, 0, 0, nullptr, 0, 0, 0), kroStatusNullPointer);
        EXPECT_EQ(k.AndConst32sC1IR(0, &v, 0, 0, 0), kroStatusBadStep);
        EXPECT_EQ(k.AndConst32sC1IR(0, &v, 4, 1, 0), kroStatusBadSize);
        EXPECT_EQ(k.AndConst32sC1IR(0xFF, &v, 4, 1, 1), kroStatusOk);
        EXPECT_EQ(v, 0x34);
    });
}

TEST(PixelKernels, CopyAndSet) {
    forEachVariant([](int variant) {
        const PixelKernels &k = pixelKernels(variant);
        const struct {
            PixelKernels::Masked copy, set;
            int size;
        } masked[] = {{k.MaskedCopyKernel8uC1, k.MaskedSetKernel8uC1, 1},
                      {k.MaskedCopyKernel16uC1, k.MaskedSetKernel16uC1, 2},
                      {k.MaskedCopyKernel8uC3, k.MaskedSetKernel8uC3, 3},
                      {k.MaskedCopyKernel32sC1, k.MaskedSetKernel32sC1, 4},
                      {k.MaskedCopyKernel16uC3, k.MaskedSetKernel16uC3, 6},
                      {k.MaskedCopyKernel32sC3, k.MaskedSetKernel32sC3, 12}};
        constexpr int pixels = 42;  // The mask takes the last one.
        // A pixel is selected by a nonzero byte, not by a certain bit: 1 and 0x80 have no bit in
        // common, and both select.
        constexpr uint8_t mask[] = {0, 1, 0x80, 0xFF, 0, 0, 7};
        for (const auto &[copy, set, size] : masked)
            for (const bool copies : {true, false}) {
                SCOPED_TRACE(size);
                // A set reads a single pixel, so its source is no longer than that. Source bytes
                // are at least 1, which tells a written byte from the 0 expected where the mask is
                // 0; that in turn relies on dst starting out as zeros.
                Guarded<uint8_t> src(copies ? pixels * size : size, 1), dst(pixels * size, 5), selection(pixels);
                src.fillRandom(1, 255);
                for (int i = 0; i < pixels; i++) selection.set(i, mask[i % 7]);
                (copies ? copy : set)(src.data(), dst.data(), pixels, selection.data());
                // With 3 bytes per pixel, byte 5 belongs to pixel 1, which mask[1] selects: a copy
                // takes src[5], a set src[2].
                for (int i = 0; i < pixels * size; i++)
                    ASSERT_EQ(dst[i], mask[i / size % 7] ? src[copies ? i : i % size] : 0) << i;
            }

        const struct {
            PixelKernels::Set kernel;
            int size;
        } sets[] = {{k.SetKernel8uC1, 1},  {k.SetKernel16uC1, 2}, {k.SetKernel8uC3, 3},   {k.SetKernel8uC4, 4},
                    {k.SetKernel16uC3, 6}, {k.SetKernel16uC4, 8}, {k.SetKernel32sC3, 12}, {k.SetKernel32sC4, 16}};
        // The length is passed in bytes, not pixels. 50 pixels of 3 bytes make 150, so blocks of
        // 4, 8 or 16 bytes leave a rest and the pattern shifts from block to block. Both values of
        // streams must give the same bytes.
        for (const auto &[kernel, size] : sets)
            for (const int count : {0, 1, 50})
                for (const bool streams : {false, true}) {
                    SCOPED_TRACE(size);
                    Guarded<uint8_t> pixel(size), dst(count * size, 5);
                    pixel.fillRandom(1, 255);
                    kernel(pixel.data(), dst.data(), count * size, streams);
                    for (int i = 0; i < count * size; i++) ASSERT_EQ(dst[i], pixel[i % size]) << i;
                }

        // The counts have different units: the AC4 copies take samples, here 8 and 4, the channel
        // copies take pixels, here 2. A channel copy is pointed at the channel itself: from source
        // + 1 it reads bytes 1 and 5 of the array, which hold 2 and 6.
        const uint8_t source[8] = {1, 2, 3, 4, 5, 6, 7, 8};
        uint8_t bytes[8] = {}, plane[2];
        k.CopyKernel8uAC4(source, bytes, 8);
        EXPECT_EQ(std::memcmp(bytes, "\1\2\3\0\5\6\7\0", 8), 0);
        k.CopyChannelKernel8uC4C1(source + 1, plane, 2);
        EXPECT_EQ(std::memcmp(plane, "\2\6", 2), 0);
        // Puts 1 and 2 into bytes 3 and 7, the fourth channels that the AC4 copy left at 0; the
        // other six bytes must survive.
        k.CopyChannelKernel8uC1C4(source, bytes + 3, 2);
        EXPECT_EQ(std::memcmp(bytes, "\1\2\3\1\5\6\7\2", 8), 0);
        // The bytes 5 and 6 form the little-endian word 0x605. The 9 stands in the fourth channel
        // and must stay.
        uint16_t words[4] = {0, 0, 0, 9};
        k.CopyKernel16uAC4(reinterpret_cast<const uint16_t *>(source), words, 4);
        EXPECT_EQ(words[2], 0x605);
        EXPECT_EQ(words[3], 9);

        int16_t square[4] = {1, 2, 3, 4}, copy[4] = {};
        EXPECT_EQ(k.CopyRect16s(square, 4, nullptr, 4, 0, 0), kroStatusNullPointer);
        EXPECT_EQ(k.CopyRect16s(square, 4, copy, 4, 1, 0), kroStatusBadSize);
        EXPECT_EQ(k.CopyRect16s(square, 4, copy, 4, -1, 1), kroStatusBadSize);
        // Steps are in bytes, so 4 is a row of two samples. The destination begins with its last
        // row and goes back: {1, 2} lands in copy[2] and copy[3], {3, 4} in copy[0] and copy[1].
        EXPECT_EQ(k.CopyRect16s(square, 4, copy + 2, -4, 2, 2), kroStatusOk);
        EXPECT_EQ(copy[0], 3);
        EXPECT_EQ(copy[3], 2);
        const int32_t pair[] = {1, 2};
        int32_t both[2] = {};
        EXPECT_EQ(k.CopyRect32s(pair, 8, both, 8, 1, 1), kroStatusOk);
        EXPECT_EQ(both[0], 1);
        EXPECT_EQ(k.CopyRect32s(pair, 8, both, 8, 2, 1), kroStatusOk);
        EXPECT_EQ(both[1], 2);
    });
}

TEST(PixelKernels, IntegerQuotients) {
    // A quotient is dividend / divisor / 2^scaleFactor. In the first three tables an exact half
    // goes to the even neighbour and results saturate: 5 / 128 * 64 = 2.5 gives 2, 7 / 2 gives 4,
    // INT32_MIN / -1 gives INT32_MAX. A zero divisor raises the flag and gives the limit on the
    // dividend's side, except that 0 / 0 gives 0.
    const struct {
        int32_t dividend, divisor, scaleFactor, quotient, flag;
    } cases32[] = {{2147483645, 2, 0, 1073741822, 0}, {7, 2, 0, 4, 0},          {INT32_MIN, -1, 0, INT32_MAX, 0},
                   {INT32_MAX, 1, 31, 1, 0},          {-3, 0, 0, INT32_MIN, 1}, {0, 0, 0, 0, 1}},
      cases16[] = {{5, 128, -6, 2, 0}, {1, 3, -5, 11, 0}, {-32768, -1, 16, 0, 0}, {7, 2, 0, 4, 0}, {9, 0, 0, 32767, 1}},
      cases8[] = {{128, 1, 8, 0, 0}, {129, 1, 8, 1, 0}, {1, 0, 9, 255, 1}, {255, 1, -30, 255, 0}, {0, 0, 0, 0, 1}},
      constants16[] = {{75, 30, 0, 3, 0},   {91, 14, 0, 7, 0},     {287, 82, 0, 3, 0},
                       {0, 0, 0, 32767, 0}, {-1, 0, 3, -32768, 0}, {-1, 1, -40, -32768, 0}},
      constants8[] = {{183, 122, 0, 1, 0}, {0, 0, 0, 255, 0}, {3, 1, -40, 255, 0}};
    // Each case 18 times and then 0 / 1, at an odd address and in place.
    const auto check = [](const auto &cases, auto sample, auto divide) {
        using T = decltype(sample);
        for (const auto &c : cases) {
            // The nineteenth division lets the kernel end on a divisor that is not zero, and a
            // flag raised before it must outlast it. Eighteen zero divisors still return 1, so the
            // flag is no count.
            Guarded<T> dividends(19, 1), divisors(19, 3);
            divisors.set(18, 1);
            for (int i = 0; i < 18; i++)
                dividends.set(i, static_cast<T>(c.dividend)), divisors.set(i, static_cast<T>(c.divisor));
            divide(c, dividends.data(), divisors.data());
            for (int i = 0; i < 18; i++)
                EXPECT_EQ(dividends[i], static_cast<T>(c.quotient)) << c.dividend << " / " << c.divisor;
        }
    };
    forEachVariant([&](int variant) {
        const PixelKernels &k = pixelKernels(variant);
        // Divisors come first in these calls and dividends second. The third argument is the
        // destination, here the dividends themselves.
        check(cases32, int32_t{}, [&](auto &c, int32_t *x, int32_t *d) {
            EXPECT_EQ(k.DivScaledKernel32s(d, x, x, 19, c.scaleFactor), c.flag);
        });
        check(cases16, int16_t{}, [&](auto &c, int16_t *x, int16_t *d) {
            EXPECT_EQ(k.DivScaledKernel16s(d, x, x, 19, c.scaleFactor), c.flag);
        });
        check(cases8, uint8_t{}, [&](auto &c, uint8_t *x, uint8_t *d) {
            EXPECT_EQ(k.DivScaledKernel8u(d, x, x, 19, c.scaleFactor), c.flag);
        });
        // Division by a constant has rules of its own. Exact halves follow no simple rule: 75 / 30
        // = 2.5 gives 3, but so does 287 / 82 = 3.5. Also 0 / 0 gives the upper limit instead of
        // 0. The flag of these cases is not looked at.
        check(constants16, int16_t{}, [&](auto &c, int16_t *x, int16_t *) {
            k.DivConstScaledKernel16s(x, static_cast<int16_t>(c.divisor), x, 19, c.scaleFactor);
        });
        check(constants8, uint8_t{}, [&](auto &c, uint8_t *x, uint8_t *) {
            k.DivConstScaledKernel8u(x, static_cast<uint8_t>(c.divisor), x, 19, c.scaleFactor);
        });

        // The scale factor -1 doubles the quotients: 21 / (7 + 7i) = 1.5 - 1.5i gives {3, -3}, and
        // 21i / 7i gives 6. The squares of {-32768, -32768} add up to 2^31, one more than an
        // int32_t holds. For a zero divisor the two kernels differ: arrays give {0, 0} and return
        // 1, the constant gives the upper limits.
        constexpr Complex16s divisors[] = {{0, 0}, {7, 7}, {-32768, -32768}, {0, 7}},
                             dividends[] = {{5, 5}, {21, 0}, {-32768, -32768}, {0, 21}};
        constexpr int16_t quotients[][2] = {{0, 0}, {3, -3}, {2, 0}, {6, 0}},
                          byConstant[][2] = {{32767, 32767}, {3, -3}, {2, 0}, {6, 0}};
        Complex16s q[4];
        EXPECT_EQ(k.DivScaledKernel16sc(divisors, dividends, q, 4, -1), 1);
        EXPECT_EQ(std::memcmp(q, quotients, sizeof q), 0);
        for (int i = 0; i < 4; i++) k.DivConstScaledKernel16sc(dividends + i, divisors[i], q + i, 1, -1);
        EXPECT_EQ(std::memcmp(q, byConstant, sizeof q), 0);
    });
}

TEST(PixelKernels, FloatQuotients) {
    constexpr double third = 1.0 / 3, most = std::numeric_limits<double>::max();
    // Products of these divisors leave the range of double: two of 1e-160 make 1e-320, which has
    // few digits left, four of 1e-100 make 0 and four of 1e100 infinity. The quotients must be
    // right nevertheless. A divisor of -0.0 counts as a zero without sign: -5 / -0.0 is expected
    // as minus infinity, where plain division gives plus infinity.
    const struct {
        double dividend, divisor[2], quotient;  // divisors by turns
        int32_t flag;
    } cases[] = {
        {6, {3, 3}, 2, 0},
        {-5, {-0.0, 1}, -kInfinity, 1},
        {-5, {1, 0}, -5, 2},
        {most, {1, 1}, most, 0},
        {1, {1e-160, 1e150}, 1 / 1e-160, 0},
        {1, {1e-100, 1e-100}, 1 / 1e-100, 0},
        {1, {1e100, 1e100}, 1 / 1e100, 0},
        {2, {0, kInfinity}, kInfinity, 1},
    };
    forEachVariant([&](int variant) {
        const PixelKernels &k = pixelKernels(variant);
        // With q on a boundary of 16 bytes, q + 1 further down lies 8 bytes off one, and the
        // expected bits depend on that.
        alignas(16) double divisors[9], dividends[9], q[9];
        for (const auto &c : cases) {
            for (int i = 0; i < 9; i++) divisors[i] = c.divisor[i % 2], dividends[i] = c.dividend;
            // The first divisor of a case fills the even places, the second the odd ones. A zero
            // at even places returns 1, at odd places 2. The second call redoes q[0] alone, so the
            // second divisor has no say in it. The quotient belongs to the first divisor, hence
            // the loop in steps of 2.
            EXPECT_EQ(k.DivKernel64f(divisors, dividends, q, 9), c.flag);
            EXPECT_EQ(k.DivKernel64f(divisors, dividends, q, 1), c.divisor[0] == 0);
            for (int i = 0; i < 8; i += 2) EXPECT_DOUBLE_EQ(q[i], c.quotient) << c.dividend << " / " << c.divisor[0];
        }
        // Memory filled with FF holds no numbers.
        std::fill_n(divisors, 8, 3), std::memset(dividends, 0xFF, sizeof dividends);
        EXPECT_EQ(k.DivKernel64f(divisors, dividends, q, 8), 0);
        for (int i = 0; i < 8; i++) EXPECT_TRUE(std::isnan(q[i]));

        // Eight with a shared division, the ninth exact; from an odd place on the first one is.
        std::fill_n(divisors, 9, 3), std::fill_n(dividends, 9, 1);
        // For start 0 the expected q[0] is the double just below 1.0 / 3, for start 1 q[1] is the
        // correctly rounded one. The last element is exact both times: it is the ninth of nine, or
        // it is among the seven left after the first.
        for (const int start : {0, 1}) {
            EXPECT_EQ(k.DivKernel64f(divisors, dividends, q + start, 9 - start), 0);
            const bool isShared = start == 0;
            EXPECT_EQ(bitsOf(q[start]), bitsOf(third) - isShared);
            EXPECT_EQ(bitsOf(q[8]), bitsOf(third));
        }
        // 0 / 0 raises the flag and gives NaN. The call with count 0 gets the same zeros, so a
        // stray division would show as NaN in q[1].
        divisors[0] = dividends[0] = 0;
        EXPECT_EQ(k.DivKernel64f(divisors, dividends, q, 1), 1);
        EXPECT_TRUE(std::isnan(q[0]));
        EXPECT_EQ(k.DivKernel64f(divisors, dividends, q + 1, 0), 0);
        EXPECT_FALSE(std::isnan(q[1]));

        // Divisors come first here too: 1 / (3 + 4i) = (3 - 4i) / 25 = 0.12 - 0.16i.
        const Complex64f a[] = {{0, 0}, {3, 4}, {3, 4}}, b[] = {{1, 1}, {1e100, 0}, {1, 0}};
        Complex64f r[3];
        EXPECT_EQ(k.DivKernel64fc(a, b, r, 3), 1);
        EXPECT_DOUBLE_EQ(r[2].re, 0.12);
        EXPECT_DOUBLE_EQ(r[2].im, -0.16);
        EXPECT_TRUE(std::isnan(r[0].re));
        // The squares 1e200 and 1e-160 are still ordinary doubles, but a product of two of them is
        // 1e400 or 1e-320, beyond the range or almost without digits. A number divided by itself
        // must give 1 all the same.
        for (const double size : {1e100, 1e-80}) {
            const Complex64f same[] = {{size, 0}, {size, 0}};
            EXPECT_EQ(k.DivKernel64fc(same, same, r, 2), 0);
            EXPECT_DOUBLE_EQ(r[1].re, 1);
        }
    });
}

// Nothing is fused: every variant with vectors gives the same bits.
TEST(PixelKernels, FloatQuotientsDoNotDependOnTheVariant) {
    constexpr int count = 41;
    std::vector<double> divisors(2 * count), dividends(2 * count), first;
    // Drawn once, ahead of the variants, since their bits can be compared only for equal inputs.
    for (double &v : divisors) v = randomBetween(-9.0, 9.0);
    for (double &v : dividends) v = randomBetween(-9.0, 9.0);
    forEachVariant([&](int variant) {
        if (variant == 0) return;
        const PixelKernels &k = pixelKernels(variant);
        // Holds 82 real quotients and behind them 41 complex ones of two doubles each, both from
        // the same random numbers.
        std::vector<double> q(4 * count);
        k.DivKernel64f(divisors.data(), dividends.data(), q.data(), 2 * count);
        const auto complex = [](double *p) { return reinterpret_cast<Complex64f *>(p); };
        k.DivKernel64fc(complex(divisors.data()), complex(dividends.data()), complex(q.data() + 2 * count), count);
        // The first variant to get here sets the bits for the others. As these could agree on a
        // wrong result, the real quotients are also multiplied back; doubles near 9 lie 1.8e-15
        // apart, so 1e-14 leaves room for a few roundings.
        if (first.empty()) first = q;
        EXPECT_EQ(std::memcmp(q.data(), first.data(), q.size() * sizeof(double)), 0);
        for (int i = 0; i < 2 * count; i++) EXPECT_NEAR(q[i] * divisors[i], dividends[i], 1e-14);
    });
}

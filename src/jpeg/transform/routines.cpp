// Single steps of the transforms and quantisers, on blocks, rows and regions of samples. The exported functions call
// those that they need; the others are part of the library for other sample types.
#include "jpeg/transform/routines.h"

#include "core/arithmetic.h"
#include "core/cpu.h"
#include "core/primitives.h"
#include "jpeg/transform/blocks.h"
#include "jpeg/transform/quantise.h"
#include "jpeg/zigzag.h"

namespace kro::KRO_VARIANT {

using namespace jpeg;

namespace {

// Writes convert(sources[i] ...) for each element.
template <class Convert, class D, class... S>
KroStatus forEachElement(int32_t length, Convert convert, D *pDst, const S *...pSrc) {
    if (anyNull(pDst, pSrc...)) return kroStatusNullPointer;
    if (length < 1) return kroStatusBadSize;
#pragma GCC ivdep
    for (ptrdiff_t i = 0; i < length; i++) anyAddress(pDst)[i].v = convert(anyAddress(pSrc)[i].v...);
    return kroStatusOk;
}

template <class T>
T rounded(double v) {
    // Limits come before the cast because converting an out-of-range double to an integer is
    // undefined; 70000 becomes 32767 for int16_t. NaN would pass both comparisons, so it is turned
    // into 0 first.
    constexpr double low = std::numeric_limits<T>::min(), high = std::numeric_limits<T>::max();
    if (v != v) return 0;
    return static_cast<T>(roundNearest(v < low ? low : v > high ? high : v));
}

template <class T>
void scaleRound(const float *pSrc, T *pDst, int32_t length, float scale) {
    // The product of two floats is exact in double, so rounding happens once. The status is
    // dropped: on a null pointer or a length below 1 the destination is left untouched without
    // notice.
    forEachElement(length, [=](float v) { return rounded<T>(static_cast<double>(v) * scale); }, pDst, pSrc);
}

// The divisor must not be 0; ScaledReciprocal16u handles that case itself.
uint16_t reciprocal(uint16_t value, uint16_t divisor) {
    if constexpr (kVariant == 0) {
        // In units of 1 / 65536, so that halves are found without floating point. They go to the even neighbour.
        const uint32_t quotient = value * 65536u / divisor;
        // 5 / 2 has the quotient 163840, and adding 32767 stays just short of 3, giving 2. For 7 /
        // 2 the whole part 3 is odd, so the extra 2 carries 229376 over to 4.
        return (quotient + 32767 + 2 * (quotient >> 16 & 1)) >> 16;
    } else {
        return roundNearest(static_cast<float>(value) / static_cast<float>(divisor));
    }
}

void widenRow(const uint8_t *src, uint16_t *dst, ptrdiff_t count) {
    for (ptrdiff_t i = 0; i < count; i++) anyAddress(dst)[i].v = src[i];
}

#if KRO_SIMD

// The same past the caches.
void widenRowStreaming(const uint8_t *src, uint16_t *dst, ptrdiff_t count) {
    // Streaming stores need a 16-byte aligned address, so leading elements are widened singly: an
    // address ending in hexadecimal 6 takes five. An odd address never aligns; i then reaches
    // count and the whole row takes the plain path.
    ptrdiff_t i = 0;
    while (i < count && reinterpret_cast<uintptr_t>(dst + i) % 16 != 0) i++;
    widenRow(src, dst, i);
    // With 24 elements and i starting at 5, two groups of eight are streamed and the last three
    // are left to the call below.
    for (; i <= count - 8; i += 8)
        _mm_stream_si128(reinterpret_cast<__m128i *>(dst + i), widenLow8u(load8Bytes(src + i)));
    // Streaming stores are weakly ordered; the fence puts them ahead of whatever is stored
    // afterwards.
    _mm_sfence();
    widenRow(src + i, dst + i, count - i);
}

// Tells whether a region of so many bytes would only push others out of the caches.
bool exceedsCaches(int64_t bytes) {
    constexpr int64_t kAlwaysFits = kVariant == 1 || kVariant == 3 ? 1 << 19 : 1 << 20;
    int32_t cacheSize = 0;
    // The cache size is queried only above the fixed limit, and a failed query means ordinary
    // stores.
    return bytes > kAlwaysFits && QueryLargestCacheSize(&cacheSize) == kroStatusOk && bytes >= cacheSize;
}

#endif

}  // namespace

// This kernel and those below return no status and check no arguments, so callers must pass valid
// pointers and steps.
void DCTFwd8x8StridedKernel16s(const int16_t *pSrc, int32_t srcStep, int16_t *pDst) {
    Block b = loadBlock(pSrc, srcStep);
    DCT8x8Fwd16s(b);
    storeBlock(b, pDst);
}

void DCTInv8x8StridedKernel16s(const int16_t *pSrc, int16_t *pDst, int32_t dstStep) {
    Block b = loadBlock(pSrc);
    DCT8x8Inv16s(b);
    storeBlock(b, pDst, dstStep);
}

void DCTFwd8x8StridedKernel8u16s(const uint8_t *pSrc, int32_t srcStep, int16_t *pDst) {
    Block b = loadSamples(pSrc, srcStep, 0);
    DCT8x8Fwd16s(b);
    storeBlock(b, pDst);
}

void DCTInv8x8StridedKernel16s8u(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep) {
    Block b = loadBlock(pSrc);
    DCT8x8Inv16s(b);
    storeSamples(b, pDst, dstStep, 0);
}

void AddC8x8Kernel8u16s(const uint8_t *pSrc, int32_t srcStep, int16_t *pDst, int32_t value) {
    // Arithmetic is modulo 65536, which makes negative values work: -128 becomes 65408, and 200 +
    // 65408 = 65608 is cast back to 72.
    const auto level = static_cast<uint16_t>(value);
    for (int i = 0; i < 64; i++)
        anyAddress(pDst)[i].v = static_cast<int16_t>(rowAt(pSrc, srcStep, i / 8)[i % 8] + level);
}

void AddCClamp8x8Kernel16s8u(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep, int32_t value, int32_t lo,
                             int32_t hi) {
    // Wraps to 16 bits before saturating, so a sum past 32767 ends at 0 and not 255: 32700 + 128
    // becomes -32708, then 0. The limits lo and hi go through the same conversion.
    const auto bound = [](int32_t v) { return saturate<uint8_t>(static_cast<int16_t>(v)); };
    const auto level = static_cast<uint16_t>(value);
    const uint8_t low = bound(lo), high = bound(hi);
    for (int i = 0; i < 64; i++) {
        const uint8_t sample = bound(anyAddress(pSrc)[i].v + level), raised = sample < low ? low : sample;
        // The upper limit is applied last and therefore wins if low is greater than high.
        rowAt(pDst, dstStep, i / 8)[i % 8] = raised > high ? high : raised;
    }
}

KroStatus DCT8x8InvLS16s8u(const int16_t *pSrc, uint8_t *pDst, int32_t dstStep, int16_t shift, uint8_t low,
                           uint8_t high) {
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    if (dstStep < 1) return kroStatusBadStep;
    // Holds the packed inverse transform, 16 bytes a row, so that level and limits are applied to
    // 16-bit values before they narrow to bytes.
    int16_t samples[64];
    DCTInv8x8StridedKernel16s(pSrc, samples, 16);
    AddCClamp8x8Kernel16s8u(samples, pDst, dstStep, shift, low, high);
    return kroStatusOk;
}

KroStatus DequantMul16s(const int16_t *pSrc, const int16_t *pTable, int16_t *pDst, int32_t length) {
    if (anyNull(pSrc, pTable, pDst)) return kroStatusNullPointer;
    if (length < 1) return kroStatusBadSize;
    ptrdiff_t i = 0;
#if KRO_SIMD
    // Takes whole groups of eight; a length of 20 leaves four to the loop below, and one under 8
    // skips this loop. Each group is loaded before it is stored, which MulSatInPlace16s relies on.
    for (; i <= length - 8; i += 8)
        store16Bytes(pDst + i, saturatedProducts(load16Bytes(pSrc + i), load16Bytes(pTable + i)));
#endif
    for (; i < length; i++) anyAddress(pDst)[i].v = dequantised(anyAddress(pSrc)[i].v, anyAddress(pTable)[i].v);
    return kroStatusOk;
}

KroStatus MulSatInPlace16s(const int16_t *pTable, int16_t *pSrcDst, int32_t length) {
    return DequantMul16s(pSrcDst, pTable, pSrcDst, length);
}

// Gives the product divided by 2^scaleFactor, saturated. At scale 15, a coefficient of 100 with
// reciprocal 2048 is 204800 / 32768 = 6.25, hence 6.
KroStatus MulScaled16u16s(const uint16_t *pSrc1, const int16_t *pSrc2, int16_t *pDst, int32_t length,
                          int32_t scaleFactor) {
    // The scale of quantisation tables leaves room to round in 32 bits, which takes half the time.
    if (scaleFactor == 15)
        return forEachElement(length, [](uint16_t a, int16_t b) { return quantised(b, a); }, pDst, pSrc1, pSrc2);
    // Any other one becomes a shift to the right of 2^16 times the product. Beyond these bounds nothing changes.
    const int shift = 16 + (scaleFactor < -15 ? -15 : scaleFactor > 32 ? 32 : scaleFactor);
    return forEachElement(
        length, [=](uint16_t a, int16_t b) { return shiftRounded<int64_t>(int64_t{65536} * (a * b), shift); }, pDst,
        pSrc1, pSrc2);
}

KroStatus ZeroWords16(void *pDst, int32_t length) {
    if (!pDst) return kroStatusNullPointer;
    if (length < 1) return kroStatusBadSize;
    // The length counts 16-bit elements; it is widened before doubling so that the byte count
    // cannot overflow int32_t.
    ZeroBytes(pDst, 2 * static_cast<size_t>(length));
    return kroStatusOk;
}

KroStatus Convert16uTo32f(const uint16_t *pSrc, float *pDst, int32_t length) {
    return forEachElement(length, [](uint16_t v) { return static_cast<float>(v); }, pDst, pSrc);
}

KroStatus Convert16sTo32f(const int16_t *pSrc, float *pDst, int32_t length) {
    return forEachElement(length, [](int16_t v) { return static_cast<float>(v); }, pDst, pSrc);
}

KroStatus Convert32fTo16s(const float *pSrc, int16_t *pDst, int32_t length) {
    return forEachElement(length, rounded<int16_t>, pDst, pSrc);
}

KroStatus Convert32fTo16u(const float *pSrc, uint16_t *pDst, int32_t length) {
    return forEachElement(length, rounded<uint16_t>, pDst, pSrc);
}

void ScaleRound32f16s(const float *pSrc, int16_t *pDst, int32_t length, float scale) {
    scaleRound(pSrc, pDst, length, scale);
}

void ScaleRound32f16u(const float *pSrc, uint16_t *pDst, int32_t length, float scale) {
    scaleRound(pSrc, pDst, length, scale);
}

// Adding +0 to -0 would give +0, hence the separate case for a value of 0.
KroStatus AddConstInPlace32f(float value, float *pSrcDst, int32_t length) {
    return forEachElement(
        length, [=](float v) { return value == 0 ? v : v + value; }, pSrcDst, pSrcDst);  // -0 stays as it is
}

KroStatus SubConstInPlace32f(float value, float *pSrcDst, int32_t length) {
    return forEachElement(length, [=](float v) { return v - value; }, pSrcDst, pSrcDst);
}

KroStatus MulInPlace32f(const float *pSrc, float *pSrcDst, int32_t length) {
    return forEachElement(length, [](float a, float b) { return a * b; }, pSrcDst, pSrc, pSrcDst);
}

KroStatus ThresholdReplace16u(const uint16_t *pSrc, int32_t srcStep, uint16_t *pDst, int32_t dstStep, int32_t width,
                              int32_t height, uint16_t threshold, uint16_t value, int32_t mode) {
    constexpr int32_t kBelow = 0, kAbove = 4;
    if (mode != kBelow && mode != kAbove) return kroStatusInternalGuard;
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    if (width < 1 || height < 1) return kroStatusBadSize;
    if (srcStep < 1 || dstStep < 1) return kroStatusBadStep;
    // Both comparisons are strict, so a sample equal to the threshold is kept. The arguments are
    // already checked here, which is why the status of each row can be ignored.
    const auto replace = [=](uint16_t v) { return (mode == kBelow ? v < threshold : v > threshold) ? value : v; };
    for (ptrdiff_t y = 0; y < height; y++)
        forEachElement(width, replace, rowAt(pDst, dstStep, y), rowAt(pSrc, srcStep, y));
    return kroStatusOk;
}

KroStatus ThresholdClamp16u(const uint16_t *pSrc, int32_t srcStep, uint16_t *pDst, int32_t dstStep, int32_t width,
                            int32_t height, uint16_t bound, int32_t mode) {
    // The bound is both threshold and replacement: with 1000, mode 4 lowers 1500 to 1000 and
    // leaves 900, while mode 0 raises 900 and leaves 1500.
    return ThresholdReplace16u(pSrc, srcStep, pDst, dstStep, width, height, bound, bound, mode);
}

KroStatus WidenRoi8u16u(const uint8_t *pSrc, int32_t srcStep, uint16_t *pDst, int32_t dstStep, int32_t width,
                        int32_t height) {
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    if (width < 1 || height < 1) return kroStatusBadSize;
    if (srcStep < 1 || dstStep < 1) return kroStatusBadStep;
    // Steps are in bytes. Without gaps between rows the region is handled as one long row, so an 8
    // by 8 table with steps 8 and 16 becomes 64 elements.
    const bool isOneRow = srcStep == width && dstStep == int64_t{2} * width;
    const ptrdiff_t rows = isOneRow ? 1 : height, count = isOneRow ? ptrdiff_t{width} * height : width;
    auto *const widen = [&] {
#if KRO_SIMD
        // Three bytes per sample: one read and two written.
        if (exceedsCaches(int64_t{3} * width * height)) return widenRowStreaming;
#endif
        return widenRow;
    }();
    for (ptrdiff_t y = 0; y < rows; y++) widen(rowAt(pSrc, srcStep, y), rowAt(pDst, dstStep, y), count);
    return kroStatusOk;
}

// Not for use in place: the writes are scattered and would overwrite entries not yet read.
KroStatus ZigzagToNatural16u(const uint16_t *pSrc, uint16_t *pDst) {
    if (anyNull(pSrc, pDst)) return kroStatusNullPointer;
    for (int k = 0; k < 64; k++) anyAddress(pDst)[ZigzagToNaturalIndex[k]].v = anyAddress(pSrc)[k].v;
    return kroStatusOk;
}

KroStatus ScaledReciprocal16u(const uint16_t *pSrc, uint16_t value, uint16_t *pDst, int32_t length) {
    bool hasZero = false;
    const KroStatus status = forEachElement(
        length,
        [&](uint16_t divisor) -> uint16_t {
            // A zero divisor does not stop the loop. Its element becomes 65535, or 0 if value is
            // 0, and the remaining ones are still computed.
            if (divisor != 0) return reciprocal(value, divisor);
            hasZero = true;
            return value ? 65535 : 0;
        },
        pDst, pSrc);
    // Reported only after the whole table is written. With bad arguments the lambda never runs, so
    // their own status is returned.
    if (hasZero) return kroStatusDivideByZero;
    return status;
}

KroStatus ScaledReciprocalInPlace16u(uint16_t value, uint16_t *pSrcDst, int32_t length) {
    return ScaledReciprocal16u(pSrcDst, value, pSrcDst, length);
}

}  // namespace kro::KRO_VARIANT

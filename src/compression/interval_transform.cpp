// The generalised interval transform (GIT). All byte values stand in an order, which may adapt to how often they occur.
// An occurrence is coded as the number of bytes since the last one of the same value, counting only those whose values
// stand behind it. The last value needs nothing but its total.
//
// A stream has a section for each value, 255 first: a length in 4 bytes, most significant first, then Rice codes.
#include <algorithm>
#include <utility>

#include "core/memory.h"
#include "core/primitives.h"
#include "core/variant.h"

// The encoder's work memory follows it. Packed, since callers may put it anywhere.
struct __attribute__((packed)) GITState {
    int32_t maxSrcLen, maxDstLen;
};

namespace kro::KRO_VARIANT {

namespace {

// What a section's codes depend on: the mean of its recent values, as a number of bits.
class GITCodeParams {
  public:
    int width() const { return k; }

    void adapt(uint32_t value) {
        if (sinceHalving == 8) {
            sum /= 2;
            count /= 2;
            sinceHalving = 0;
        }
        sinceHalving++;
        sum += value;
        count++;
        // The least k from 1 on with count * 2^k >= sum.
        const int shift = std::max(__builtin_clz(count) - __builtin_clz(sum | 1), 0);
        k = std::clamp(shift + (uint64_t{count} << shift < sum), 1, 31);
    }

  private:
    uint32_t sum = 0, count = 0, sinceHalving = 0;
    int k = 10;
};

enum GITStrategy { kForward = 1, kBackward = 2, kUnprimed = 3 };  // others keep the order

// A strategy that isn't kUnprimed starts as if every value had occurred once, the last one first.
inline bool isPrimed(int strategy) { return strategy != kUnprimed; }

// Which byte value stands at which position, and how often it has occurred.
class GITRankTable {
  public:
    explicit GITRankTable(int strategy) : strategy(strategy ? strategy : kForward) {
        for (int p = 0; p < 256; p++) {
            values[p] = positions[p] = static_cast<uint8_t>(255 - p);
            counts[p] = isPrimed(strategy);
        }
    }

    int valueAt(int p) const { return values[p]; }
    int positionOf(int value) const { return positions[value]; }

    // Counts an occurrence. The value may change places with a neighbour, but never with the last one; returns that
    // neighbour's position, or p.
    int count(int p) {
        counts[p]++;
        const int q = strategy == kForward && p > 0 && p < 255 ? p - 1 : strategy == kBackward && p < 254 ? p + 1 : p;
        if (counts[q] >= counts[p]) return p;
        std::swap(counts[p], counts[q]);
        std::swap(values[p], values[q]);
        std::swap(positions[values[p]], positions[values[q]]);
        return q;
    }

  private:
    const int strategy;
    uint8_t values[256], positions[256];
    uint32_t counts[256];
};

constexpr int kGroup = 16;

// Sixteen numbers, in loops that vectorise: they must not be unrolled first, nor compare their counter.
struct Group {
    alignas(64) int32_t numbers[kGroup] = {};

    void addBefore(int place, int32_t v) {
        static constexpr int32_t kOnesThenZeros[2 * kGroup] = {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
        const int32_t *const factors = kOnesThenZeros + kGroup - place;
#pragma GCC unroll 1
        for (int i = 0; i < kGroup; i++) numbers[i] += v * factors[i];
    }
    int32_t least() const {
        int32_t least = INT32_MAX;
#pragma GCC unroll 1
        for (int i = 0; i < kGroup; i++) least = numbers[i] < least ? numbers[i] : least;
        return least;
    }
};

// A number for each position. Groups have offsets, so that changing all numbers before a position takes 32 steps
// instead of 256.
class PositionNumbers {
  public:
    int32_t get(int p) const { return groups[p / kGroup].numbers[p % kGroup] + offsets.numbers[p / kGroup]; }
    void set(int p, int32_t v) { groups[p / kGroup].numbers[p % kGroup] = v - offsets.numbers[p / kGroup]; }
    void addBefore(int p, int32_t v) {
        offsets.addBefore(p / kGroup, v);
        groups[p / kGroup].addBefore(p % kGroup, v);
    }
    int32_t leastOf(int group) const { return groups[group].least() + offsets.numbers[group]; }

  private:
    Group groups[256 / kGroup], offsets;
};

// Values of 8 << k and more have a code of their own: eight 1 bits, then a field whose width doubles until the value
// fits. Only the last five bits of the width count for shifts.
inline uint32_t escapeStep(uint32_t width) { return 8u << width % 32; }

// Writes a section, at most up to `end`; some bytes behind it must be writable.
class SectionWriter {
  public:
    SectionWriter(uint8_t *start, uint8_t *end) : dst(start), end(end) {}

    void GITWriteValue(uint32_t value) {
        const int width = parameter.width();
        const uint32_t quotient = value >> width;
        if (quotient >= 8) return putEscape(value);
        putUnary(quotient);
        put(value & ((1u << width) - 1), width);
        parameter.adapt(value);
    }
    // Fills the last byte with ones, at least one. Returns the section's end, which lies behind `end` if it didn't fit.
    uint8_t *finish() {
        const int padding = 8 - count % 8;
        put((1u << padding) - 1, padding);
        store(dst, __builtin_bswap32(static_cast<uint32_t>(bits << (32 - count))));
        return dst + count / 8;
    }

  private:
    void put(uint32_t v, int n) {
        bits = bits << n | v;
        count += n;
        if (count < 32) return;
        count -= 32;
        store(dst, __builtin_bswap32(static_cast<uint32_t>(bits >> count)));
        if (dst <= end) dst += 4;
    }
    void putUnary(uint32_t v) { put((2u << v) - 2, v + 1); }

    __attribute__((noinline)) void putEscape(uint32_t value) {
        put(255, 8);
        uint32_t width = parameter.width(), quotient;
        do {
            value -= escapeStep(width);
            width *= 2;
            quotient = value >> width % 32;
            put(quotient >= 8, 1);
        } while (quotient >= 8 && dst <= end);
        if (quotient >= 8) return;
        putUnary(quotient);
        for (uint32_t zeros = width / 32; zeros && dst <= end; zeros--) put(0, 32);
        put(value & ((1u << width % 32) - 1), width % 32);
    }

    uint8_t *dst, *const end;
    uint64_t bits = 0;
    int count = 0;
    GITCodeParams parameter;
};

// A value that a section doesn't have, and one that is too large for any block. Neither ever comes to its turn, but
// only the first may be left at the end.
constexpr int32_t kNone = 1 << 26, kTooLarge = 1 << 25;

constexpr int kMaxBlock = 1 << 23;  // more than any encoder's record has room for

// No block lowers kNone further than to this, so what is below at the end should have had its turn.
constexpr int32_t kLeastAtEnd = kNone - 2 * kMaxBlock;

// Reads a section. It ends with at least one bit that belongs to no value.
class SectionReader {
  public:
    SectionReader() = default;
    SectionReader(const uint8_t *start, int32_t length, const uint8_t *srcEnd)
        : start(start), srcEnd(srcEnd), end(8 * length - 1) {}

    int32_t takeValue() {
        if (position > end) return kNone;
        const uint64_t next = peek();
        const int width = parameter.width(), quotient = __builtin_clzll(~next | 1);
        uint32_t value;
        if (quotient < 8) {
            value = (static_cast<uint32_t>(quotient) << width) +
                    static_cast<uint32_t>(next << (quotient + 1) >> (64 - width));
            position += quotient + 1 + width;
            parameter.adapt(value);
        } else {
            value = takeEscape();
        }
        return position > end ? kNone : value > kMaxBlock ? kTooLarge : static_cast<int32_t>(value);
    }

  private:
    // At least 57 bits from the position on, or as many as the source has.
    uint64_t peek() const {
        const uint8_t *p = start + position / 8;
        uint64_t bits = 0;
        if (srcEnd - p >= 8)
            bits = __builtin_bswap64(load<uint64_t>(p));
        else
            for (int shift = 56; p < srcEnd; shift -= 8) bits |= uint64_t{*p++} << shift;
        return bits << position % 8;
    }
    uint32_t take(int n) {
        if (position > end) return 0;
        const uint64_t bits = peek();
        position += n;
        return static_cast<uint32_t>(bits >> 1 >> (63 - n));
    }
    __attribute__((noinline)) uint32_t takeEscape() {
        position += 8;
        uint32_t value = 0, width = parameter.width(), quotient = 0;
        do {
            value += escapeStep(width);
            width *= 2;
        } while (take(1));
        while (take(1)) quotient++;
        if (width / 32 * 32 > static_cast<uint32_t>(std::max(end - position, 0))) {
            position = end + 1;
            return 0;
        }
        position += width / 32 * 32;
        return value + (quotient << width % 32) + take(width % 32);
    }

    const uint8_t *start, *srcEnd;
    int32_t position = 0, end;  // in bits
    GITCodeParams parameter;
};

// How many bytes must still pass until each position has its turn. The next byte is that of the first position that
// waits for none.
class Waits {
  public:
    int32_t get(int p) const { return numbers.get(p) / kGroup; }
    void set(int p, int32_t wait) {
        numbers.set(p, wait * kGroup + p % kGroup);
        least.numbers[p / kGroup] = numbers.leastOf(p / kGroup);
    }
    // A byte at p passes those before it.
    void passBefore(int p) {
        numbers.addBefore(p, -kGroup);
        least.addBefore(p / kGroup, -kGroup);
    }
    // -1 if there's none.
    int firstDue() const {
        for (int group = 0; group < kGroup; group++)
            if (least.numbers[group] < kGroup) return group * kGroup + least.numbers[group];
        return -1;
    }
    int32_t shortest() const { return least.least() / kGroup; }

  private:
    // In a group a wait is followed by its place, so that the least number has both.
    PositionNumbers numbers;
    Group least;  // of each group
};

template <class Numbers>
inline void exchange(Numbers &numbers, int p, int q) {
    const int32_t v = numbers.get(p);
    numbers.set(p, numbers.get(q));
    numbers.set(q, v);
}

// Lengths below 4096 count as 4096, with room for 8192 bytes of stream.
KroStatus raiseLengths(int32_t &maxSrcLen, int32_t &maxDstLen) {
    if (maxSrcLen < 1 || maxDstLen < 1) return kroStatusBadSize;
    if (maxSrcLen >= 4096) return kroStatusOk;
    maxSrcLen = 4096;
    maxDstLen = 8192;
    return kroStatusDestinationFull;
}

KroStatus storeSize(int64_t size, int32_t *pSize) {
    if (size > INT32_MAX) return kroStatusBadSize;
    *pSize = static_cast<int32_t>(size);
    return kroStatusOk;
}

// The intervals of a block: those of value 255 first, then those of the others. Value 0 stands last in the order and so
// has none; in their place comes how often it occurs.
class Intervals {
  public:
    Intervals(const uint8_t *src, int32_t srcLen, int strategy, Any<int32_t> *intervals) : intervals(intervals) {
        uint32_t totals[256] = {};
        for (ptrdiff_t i = 0; i < srcLen; i++) totals[src[i]]++;
        uint32_t sum = 0;
        for (int value = 255; value >= 0; value--) {
            ends[value] = sum;  // nothing is there yet
            sum += totals[value] + isPrimed(strategy);
        }
        if (isPrimed(strategy))
            for (int value = 0; value < 256; value++) add(value, value);

        GITRankTable order(strategy);
        PositionNumbers passed;
        for (ptrdiff_t i = 0; i < srcLen; i++) {
            const int value = src[i], p = order.positionOf(value);
            add(value, passed.get(p));
            passed.addBefore(p, 1);
            passed.set(p, 0);
            if (const int q = order.count(p); q != p) exchange(passed, p, q);
        }
        ends[0] = ends[1];  // drops those of value 0
        add(0, static_cast<int32_t>(totals[0] + isPrimed(strategy)));
    }

    // Writes a section for each value, and returns the stream's length, or -1 if it doesn't fit.
    int32_t GITAssembleStream(uint8_t *stream, const GITState &s) const {
        uint8_t *dst = stream, *const dstEnd = stream + s.maxDstLen;
        for (int value = 255, i = 0; value >= 0; value--) {
            uint8_t *const start = dst + 4, *const end = start + std::min<ptrdiff_t>(s.maxSrcLen, dstEnd - start);
            SectionWriter section(start, end);
            for (; i < static_cast<int>(ends[value]); i++) section.GITWriteValue(intervals[i].v);
            uint8_t *const written = section.finish();
            if (written > end) return -1;
            store(dst, __builtin_bswap32(static_cast<uint32_t>(written - start)));
            dst = written;
        }
        return static_cast<int32_t>(dst - stream);
    }

  private:
    void add(int value, int32_t interval) { intervals[ends[value]++].v = interval; }

    Any<int32_t> *const intervals;
    uint32_t ends[256];  // of each value's intervals
};

// Finds the sections of a stream.
KroStatus readSections(const uint8_t *src, int32_t srcLen, SectionReader *sections) {
    const uint8_t *const srcEnd = src + srcLen;
    for (int value = 255; value >= 0; value--) {
        if (srcEnd - src < 4) return kroStatusError;
        const uint32_t length = __builtin_bswap32(load<uint32_t>(src));
        src += 4;
        if (length > kMaxBlock || static_cast<ptrdiff_t>(length) > srcEnd - src) return kroStatusError;
        sections[value] = {src, static_cast<int32_t>(length), srcEnd};
        src += length;
    }
    return kroStatusOk;
}

KroStatus decodeSections(SectionReader *sections, uint8_t *dst, int32_t *pDstLen, int strategy, int32_t room) {
    GITRankTable order(strategy);
    Waits waits;
    int32_t nextWaits[256];  // by value, read ahead of time
    for (int value = 255; value > 0; value--) {
        waits.set(255 - value, sections[value].takeValue());
        nextWaits[value] = sections[value].takeValue();
    }
    // Value 0 never waits: it takes its turn when no other does.
    int32_t zerosLeft = sections[0].takeValue();
    if (zerosLeft == kNone) zerosLeft = 0;
    waits.set(255, zerosLeft ? 0 : kNone);

    int32_t count = isPrimed(strategy) ? -256 : 0;  // the first occurrences aren't in the block
    for (int p; (p = waits.firstDue()) >= 0; count++) {
        const int value = order.valueAt(p);
        waits.passBefore(p);
        if (p < 255) {
            waits.set(p, nextWaits[value]);
            nextWaits[value] = sections[value].takeValue();
        } else {
            waits.set(p, --zerosLeft ? 0 : kNone);
        }
        if (count < 0) continue;
        if (count >= room) return kroStatusBadSize;
        dst[count] = static_cast<uint8_t>(value);
        if (const int q = order.count(p); q != p) exchange(waits, p, q);
    }
    if (count < 0 || waits.shortest() < kLeastAtEnd) return kroStatusError;
    *pDstLen = count;
    return kroStatusOk;
}

}  // namespace

KroStatus KRO_CALL krosEncodeGITGetSize_8u(int32_t maxSrcLen, int32_t maxDstLen, int32_t *pSize) {
    if (!pSize) return kroStatusNullPointer;
    const KroStatus status = raiseLengths(maxSrcLen, maxDstLen);
    if (status < 0) return status;
    const KroStatus sizeStatus = storeSize(int64_t{maxSrcLen & ~7} * 256 + (maxDstLen & ~7) + 33912, pSize);
    return sizeStatus ? sizeStatus : status;
}

KroStatus KRO_CALL krosEncodeGITInit_8u(int32_t maxSrcLen, int32_t maxDstLen, GITState *pState) {
    if (!pState) return kroStatusNullPointer;
    int32_t size;
    const KroStatus status = KRO_VARIANT::krosEncodeGITGetSize_8u(maxSrcLen, maxDstLen, &size);
    if (status < 0) return status;
    raiseLengths(maxSrcLen, maxDstLen);
    *pState = {maxSrcLen, maxDstLen};
    return status;
}

KroStatus KRO_CALL krosEncodeGITInitAlloc_8u(int32_t maxSrcLen, int32_t maxDstLen, GITState **ppState) {
    if (!ppState) return kroStatusNullPointer;
    int32_t size;
    const KroStatus status = KRO_VARIANT::krosEncodeGITGetSize_8u(maxSrcLen, maxDstLen, &size);
    if (status < 0) return status;
    void *const block = AllocBuffer(size);
    if (!block) return kroStatusNoMemory;
    *ppState = static_cast<GITState *>(block);
    return KRO_VARIANT::krosEncodeGITInit_8u(maxSrcLen, maxDstLen, *ppState);
}

KroStatus KRO_CALL krosDecodeGITGetSize_8u(int32_t maxLen, int32_t *pSize) {
    if (!pSize) return kroStatusNullPointer;
    if (maxLen < 1) return kroStatusBadSize;
    return storeSize(int64_t{maxLen & ~7} * 256 + 28824, pSize);
}

KroStatus KRO_CALL krosDecodeGITInit_8u(int32_t maxDstLen, GITState *pState) {
    if (!pState) return kroStatusNullPointer;
    if (maxDstLen < 1) return kroStatusBadSize;
    *pState = {0, maxDstLen};
    return kroStatusOk;
}

KroStatus KRO_CALL krosDecodeGITInitAlloc_8u(int32_t maxLen, int32_t maxDstLen, GITState **ppState) {
    if (!ppState) return kroStatusNullPointer;
    int32_t size;
    const KroStatus status = KRO_VARIANT::krosDecodeGITGetSize_8u(maxLen, &size);
    if (status || maxDstLen < 1) return kroStatusBadSize;
    *ppState = static_cast<GITState *>(AllocBuffer(size));
    return KRO_VARIANT::krosDecodeGITInit_8u(maxDstLen, *ppState);
}

KroStatus KRO_CALL krosEncodeGIT_8u(const uint8_t *pSrc, int32_t srcLen, uint8_t *pDst, int32_t *pDstLen,
                                    int32_t strategy, GITState *pState) {
    if (anyNull(pSrc, pDst, pDstLen, pState)) return kroStatusNullPointer;
    if (srcLen < 0 || srcLen > pState->maxSrcLen) return kroStatusBadSize;
    auto *const intervals = anyAddress(reinterpret_cast<int32_t *>(pState + 1));
    uint8_t *const stream = reinterpret_cast<uint8_t *>(intervals + pState->maxSrcLen + 257);
    const int32_t length = Intervals(pSrc, srcLen, strategy, intervals).GITAssembleStream(stream, *pState);
    if (length < 0) return kroStatusBadSize;
    CopyBytes(stream, pDst, length);
    *pDstLen = length;
    return kroStatusOk;
}

KroStatus KRO_CALL krosDecodeGIT_8u(const uint8_t *pSrc, int32_t srcLen, uint8_t *pDst, int32_t *pDstLen,
                                    int32_t strategy, GITState *pState) {
    if (anyNull(pSrc, pDst, pDstLen, pState)) return kroStatusNullPointer;
    if (srcLen < 0) return kroStatusBadSize;
    const int32_t room = std::min(pState->maxDstLen, kMaxBlock);
    // All sections are read until the end, so a destination in their place needs a copy of them.
    const bool overlaps = srcLen > 0 && pSrc < pDst + room && pDst < pSrc + srcLen;
    const Buffer<uint8_t> copy(overlaps ? srcLen : 0);
    if (overlaps) {
        if (!copy) return kroStatusNoMemory;
        pSrc = static_cast<uint8_t *>(CopyBytes(pSrc, copy, srcLen));
    }
    SectionReader sections[256];
    const KroStatus status = readSections(pSrc, srcLen, sections);
    return status ? status : decodeSections(sections, pDst, pDstLen, strategy, room);
}

}  // namespace kro::KRO_VARIANT

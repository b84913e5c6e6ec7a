// Pixels in registers: 16 to a 16-byte lane, a register for each channel. The pixels of a lane are two runs of eight,
// which lie together in a row of an image and apart in two rows of an 8x8 block. No byte outside them is read or
// written.
#pragma once

#include "color/pixels.h"
#include "simd/words.h"

#if KRO_WORDS

namespace kro::KRO_VARIANT::color {

struct alignas(16) Shuffle {
    int8_t from[16];

    Vector operator()(Vector v) const { return KRO_V(shuffle_epi8)(v, everyLane(load16Bytes(from))); }
};

// Words of all channels, as for one.
using KRO_VARIANT::highWords;
using KRO_VARIANT::lowWords;
using KRO_VARIANT::sumPairs;
inline Pixel<Words> lowWords(const Pixel<Bytes> &c) { return {lowWords(c.r), lowWords(c.g), lowWords(c.b), 0}; }
inline Pixel<Words> highWords(const Pixel<Bytes> &c) { return {highWords(c.r), highWords(c.g), highWords(c.b), 0}; }
inline Pixel<Words> sumPairs(const Pixel<Bytes> &c) { return {sumPairs(c.r), sumPairs(c.g), sumPairs(c.b), 0}; }

// Three-byte pixels: 48 bytes are 16 pixels, and byte 3i + c of them is byte (3i + c) % 16 of one of three registers.
constexpr Shuffle gatherChannel(int c) {
    Shuffle s{};
    for (int i = 0; i < 16; i++) s.from[i] = static_cast<int8_t>((3 * i + c) % 16);
    return s;
}
constexpr Shuffle scatterChannel(int c) {
    Shuffle s{};
    for (int i = 0; i < 16; i++) s.from[(3 * i + c) % 16] = static_cast<int8_t>(i);
    return s;
}

// Of every three bytes, the first from v[c], the next from v[c + 1] and v[c + 2], counted modulo 3.
inline Vector interleaveThirds(const Vector *v, int c) {
    alignas(16) static constexpr uint8_t kThird[18] = {255, 0, 0, 255, 0, 0, 255, 0, 0,
                                                       255, 0, 0, 255, 0, 0, 255, 0, 0};
    const auto select = [](Vector a, Vector b, int phase) {
        const Vector mask = everyLane(load16Bytes(kThird + phase));
#if KRO_SSE41
        return KRO_V(blendv_epi8)(a, b, mask);
#else
        return (b & mask) | (a & ~mask);
#endif
    };
    return select(select(v[c], v[(c + 1) % 3], 2), v[(c + 2) % 3], 1);
}

// laneStep: bytes from the pixels of the first lane to those of the second. runStep: from a lane's first run to the
// other, where they lie apart.
template <class F, bool together>
inline Pixel<Bytes> loadPixels(const uint8_t *p, ptrdiff_t laneStep, ptrdiff_t runStep = 0) {
    if (together) runStep = 8 * F::kBytes;
    const auto at = [&](ptrdiff_t offset) { return loadLanes(p + offset, laneStep); };
    Pixel<Bytes> c;
    if constexpr (F::kBytes == 4) {
        // Sixteen bytes to four of each channel, then the fours together.
        constexpr Shuffle channels{{0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15}};
        const Vector p0 = channels(at(0)), p1 = channels(at(16)), p2 = channels(at(runStep)),
                     p3 = channels(at(runStep + 16));
        const Vector low01 = KRO_V(unpacklo_epi32)(p0, p1), low23 = KRO_V(unpacklo_epi32)(p2, p3),
                     high01 = KRO_V(unpackhi_epi32)(p0, p1), high23 = KRO_V(unpackhi_epi32)(p2, p3);
        c = {KRO_V(unpacklo_epi64)(low01, low23), KRO_V(unpackhi_epi64)(low01, low23),
             KRO_V(unpacklo_epi64)(high01, high23), KRO_V(unpackhi_epi64)(high01, high23)};
    } else if constexpr (F::kBytes == 3) {
        static constexpr Shuffle kGather[3] = {gatherChannel(0), gatherChannel(1), gatherChannel(2)};
        const Vector middle = together ? at(16) : KRO_V(alignr_epi8)(at(runStep), at(8), 8);
        const Vector v[3] = {at(0), at(runStep + 8), middle};
        c = {kGather[0](interleaveThirds(v, 0)), kGather[1](interleaveThirds(v, 2)), kGather[2](interleaveThirds(v, 1)),
             zeroVector()};
    } else {
        const Pixel<Words> a = UnpackBGR<F, Words>(at(0)), b = UnpackBGR<F, Words>(at(runStep));
        return {toBytes(a.r, b.r), toBytes(a.g, b.g), toBytes(a.b, b.b), zeroVector()};
    }
    return reorder<F>(c);
}

// Runs are stored in their order, so that the later one stays where rows overlap.
template <class F, bool together>
inline void storePixels(uint8_t *p, Pixel<Bytes> c, ptrdiff_t laneStep, ptrdiff_t runStep = 0) {
    if (together) runStep = 8 * F::kBytes;
    if constexpr (F::kBytes != 2) c = reorder<F>(c);
    if constexpr (F::kBytes == 3) {
        static constexpr Shuffle kScatter[3] = {scatterChannel(0), scatterChannel(1), scatterChannel(2)};
        const Vector v[3] = {kScatter[0](c.r), kScatter[1](c.g), kScatter[2](c.b)};
        const Vector out[3] = {interleaveThirds(v, 0), interleaveThirds(v, 1), interleaveThirds(v, 2)};
        for (int i = 0; i < kLanes; i++, p += laneStep) {
            store16Bytes(p, lane(out[0], i));
            if (together) {
                store16Bytes(p + 16, lane(out[1], i));
            } else {
                store8Bytes(p + 16, lane(out[1], i));
                store8Bytes(p + runStep, _mm_srli_si128(lane(out[1], i), 8));
            }
            store16Bytes(p + runStep + 8, lane(out[2], i));
        }
    } else {
        Vector out[4];
        if constexpr (F::kBytes == 4) {
            const Vector rg0 = KRO_V(unpacklo_epi8)(c.r, c.g), rg1 = KRO_V(unpackhi_epi8)(c.r, c.g),
                         bk0 = KRO_V(unpacklo_epi8)(c.b, c.k), bk1 = KRO_V(unpackhi_epi8)(c.b, c.k);
            out[0] = KRO_V(unpacklo_epi16)(rg0, bk0), out[1] = KRO_V(unpackhi_epi16)(rg0, bk0);
            out[2] = KRO_V(unpacklo_epi16)(rg1, bk1), out[3] = KRO_V(unpackhi_epi16)(rg1, bk1);
        } else {
            out[0] = PackBGR<F>(lowWords(c)).v, out[1] = PackBGR<F>(highWords(c)).v;
        }
        constexpr int n = F::kBytes / 2;  // registers to a run
        for (int i = 0; i < kLanes; i++, p += laneStep)
            for (int k = 0; k < 2 * n; k++) store16Bytes(p + k / n * runStep + k % n * 16, lane(out[k], i));
    }
}

// Where the runs of a register lie in a row of an image, in pixels from the first. They follow one another or, among
// fewer pixels than that takes, overlap; eight are enough.
struct InTurn {
    static constexpr bool kTogether = true;
    static constexpr ptrdiff_t toSecondRun = 8, toSecondLane = 16;
};
struct Overlapping {
    static constexpr bool kTogether = false;
    ptrdiff_t toSecondRun, toSecondLane;

    explicit Overlapping(ptrdiff_t width)
        : toSecondRun(width < 16 ? width - 8 : 8), toSecondLane(width - 8 - toSecondRun) {}
};

// Samples of a plane; the halved ones of chroma are four to a run.
template <class Runs>
inline Vector loadSamples(const uint8_t *p, Runs runs) {
    if constexpr (Runs::kTogether) return loadVector(p);
    return ofLanes([&](int i) {
        const uint8_t *first = p + runs.toSecondLane * i;
        return _mm_unpacklo_epi64(load8Bytes(first), load8Bytes(first + runs.toSecondRun));
    });
}
template <class Runs>
inline void storeSamples(uint8_t *p, Vector v, Runs runs) {
    if constexpr (Runs::kTogether) return storeVector(p, v);
    for (int i = 0; i < kLanes; i++, p += runs.toSecondLane) {
        store8Bytes(p, lane(v, i));
        store8Bytes(p + runs.toSecondRun, _mm_srli_si128(lane(v, i), 8));
    }
}
template <class Runs>
inline Words loadHalved(const uint8_t *p, Runs runs) {
    if constexpr (Runs::kTogether) return loadWords(p);
    return lowWords(ofLanes([&](int i) {
        const uint8_t *first = p + runs.toSecondLane / 2 * i;
        return _mm_unpacklo_epi32(load4Bytes(first), load4Bytes(first + runs.toSecondRun / 2));
    }));
}
// Of two planes, from the lower and the upper halves of lanes.
template <class Runs>
inline void storeHalved(uint8_t *low, uint8_t *high, Vector v, Runs runs) {
    if constexpr (Runs::kTogether) return storeHalves(low, high, v);
    for (int i = 0; i < kLanes; i++, low += runs.toSecondLane / 2, high += runs.toSecondLane / 2) {
        const __m128i both = lane(v, i);
        store4Bytes(low, both), store4Bytes(low + runs.toSecondRun / 2, _mm_srli_si128(both, 4));
        store4Bytes(high, _mm_srli_si128(both, 8)), store4Bytes(high + runs.toSecondRun / 2, _mm_srli_si128(both, 12));
    }
}

// Pixels of a row, from pixel x on; arguments as for readPixel.
template <class F, class Runs>
inline Pixel<Bytes> loadRow(const uint8_t *const *planes, ptrdiff_t offset, ptrdiff_t x, Runs runs) {
    if constexpr (F::kPlanes) {
        const auto plane = [&](int i) { return loadSamples(planes[i] + offset + x, runs); };
        return reorder<F>(Pixel<Bytes>{plane(0), plane(1), plane(2), F::kInks ? plane(3) : zeroVector()});
    } else {
        return loadPixels<F, Runs::kTogether>(planes[0] + offset + x * F::kBytes, runs.toSecondLane * F::kBytes,
                                              runs.toSecondRun * F::kBytes);
    }
}

template <class F, class Runs>
inline void storeRow(uint8_t *const *planes, ptrdiff_t offset, ptrdiff_t x, const Pixel<Bytes> &c, Runs runs) {
    if constexpr (F::kPlanes) {
        const Pixel<Bytes> p = reorder<F>(c);
        const auto plane = [&](int i, Vector v) { storeSamples(planes[i] + offset + x, v, runs); };
        plane(0, p.r), plane(1, p.g), plane(2, p.b);
        if constexpr (F::kInks) plane(3, p.k);
    } else {
        storePixels<F, Runs::kTogether>(planes[0] + offset + x * F::kBytes, c, runs.toSecondLane * F::kBytes,
                                        runs.toSecondRun * F::kBytes);
    }
}

// What chroma adds to luma, each twice: for the first and for the last half of the pixels.
inline Pixel<Words> repeatLow(const Pixel<Words> &t) {
    const auto twice = [](Words w) { return KRO_V(unpacklo_epi16)(w.v, w.v); };
    return {twice(t.r), twice(t.g), twice(t.b), 0};
}
inline Pixel<Words> repeatHigh(const Pixel<Words> &t) {
    const auto twice = [](Words w) { return KRO_V(unpackhi_epi16)(w.v, w.v); };
    return {twice(t.r), twice(t.g), twice(t.b), 0};
}

template <class Rule>
inline Pixel<Bytes> addChroma(Words yLow, const Pixel<Words> &low, Words yHigh, const Pixel<Words> &high, Vector k) {
    const Pixel<Words> p = Rule::pixel(yLow, low), q = Rule::pixel(yHigh, high);
    return {toBytes<Rule::kLevel>(p.r, q.r), toBytes<Rule::kLevel>(p.g, q.g), toBytes<Rule::kLevel>(p.b, q.b), k};
}

}  // namespace kro::KRO_VARIANT::color

#endif

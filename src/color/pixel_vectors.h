// Pixels in registers: 16 to a 16-byte lane, a register for each channel. The pixels of a lane are two runs of eight,
// so that a lane holds 16 pixels of an image row or two rows of an 8x8 block. No byte outside the runs is read or
// written.
#pragma once

#include "color/pixels.h"
#include "color/words.h"

#if KRO_WORDS

namespace kro::KRO_VARIANT {

// Where the runs lie: bytes from a lane's first run to its second, and from the first lane's runs to the second's.
struct Runs {
    ptrdiff_t second, lane;
};

struct alignas(16) Shuffle {
    int8_t from[16];

    Vector operator()(Vector v) const { return KRO_V(shuffle_epi8)(v, everyLane(load16Bytes(from))); }
};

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
#ifdef __SSE4_1__
        return KRO_V(blendv_epi8)(a, b, mask);
#else
        return (b & mask) | (a & ~mask);
#endif
    };
    return select(select(v[c], v[(c + 1) % 3], 2), v[(c + 2) % 3], 1);
}

template <class F>
inline Pixel<Bytes> loadPixels(const uint8_t *p, Runs runs) {
    const auto at = [&](ptrdiff_t offset) { return loadLanes(p + offset, runs.lane); };
    Pixel<Bytes> c;
    if constexpr (F::kBytes == 4) {
        // Sixteen bytes to four of each channel, then the fours together.
        constexpr Shuffle channels{{0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15}};
        const Vector p0 = channels(at(0)), p1 = channels(at(16)), p2 = channels(at(runs.second)),
                     p3 = channels(at(runs.second + 16));
        const Vector low01 = KRO_V(unpacklo_epi32)(p0, p1), low23 = KRO_V(unpacklo_epi32)(p2, p3),
                     high01 = KRO_V(unpackhi_epi32)(p0, p1), high23 = KRO_V(unpackhi_epi32)(p2, p3);
        c = {KRO_V(unpacklo_epi64)(low01, low23), KRO_V(unpackhi_epi64)(low01, low23),
             KRO_V(unpacklo_epi64)(high01, high23), KRO_V(unpackhi_epi64)(high01, high23)};
    } else if constexpr (F::kBytes == 3) {
        static constexpr Shuffle kGather[3] = {gatherChannel(0), gatherChannel(1), gatherChannel(2)};
        const Vector middle = runs.second == 24 ? at(16) : KRO_V(alignr_epi8)(at(runs.second), at(8), 8);
        const Vector v[3] = {at(0), at(runs.second + 8), middle};
        c = {kGather[0](interleaveThirds(v, 0)), kGather[1](interleaveThirds(v, 2)), kGather[2](interleaveThirds(v, 1)),
             zeroVector()};
    } else {
        const Pixel<Words> a = unpackFields<F, Words>(at(0)), b = unpackFields<F, Words>(at(runs.second));
        return {toBytes(a.r, b.r), toBytes(a.g, b.g), toBytes(a.b, b.b), zeroVector()};
    }
    return reorder<F>(c);
}

// Runs are stored in their order, so that the later one stays where rows overlap.
template <class F>
inline void storePixels(uint8_t *p, Runs runs, Pixel<Bytes> c) {
    if constexpr (F::kBytes != 2) c = reorder<F>(c);
    if constexpr (F::kBytes == 3) {
        static constexpr Shuffle kScatter[3] = {scatterChannel(0), scatterChannel(1), scatterChannel(2)};
        const Vector v[3] = {kScatter[0](c.r), kScatter[1](c.g), kScatter[2](c.b)};
        const Vector out[3] = {interleaveThirds(v, 0), interleaveThirds(v, 1), interleaveThirds(v, 2)};
        for (int i = 0; i < kLanes; i++, p += runs.lane) {
            store16Bytes(p, lane(out[0], i));
            if (runs.second == 24) {
                store16Bytes(p + 16, lane(out[1], i));
            } else {
                store8Bytes(p + 16, lane(out[1], i));
                store8Bytes(p + runs.second, _mm_srli_si128(lane(out[1], i), 8));
            }
            store16Bytes(p + runs.second + 8, lane(out[2], i));
        }
    } else {
        Vector out[4];
        if constexpr (F::kBytes == 4) {
            const Vector rg0 = KRO_V(unpacklo_epi8)(c.r, c.g), rg1 = KRO_V(unpackhi_epi8)(c.r, c.g),
                         bk0 = KRO_V(unpacklo_epi8)(c.b, c.k), bk1 = KRO_V(unpackhi_epi8)(c.b, c.k);
            out[0] = KRO_V(unpacklo_epi16)(rg0, bk0), out[1] = KRO_V(unpackhi_epi16)(rg0, bk0);
            out[2] = KRO_V(unpacklo_epi16)(rg1, bk1), out[3] = KRO_V(unpackhi_epi16)(rg1, bk1);
        } else {
            const auto pack = [&](auto half) {
                return packFields<F>(Pixel<Words>{half(c.r), half(c.g), half(c.b), 0}).v;
            };
            out[0] = pack(lowWords), out[1] = pack(highWords);
        }
        constexpr int n = F::kBytes / 2;  // registers to a run
        for (int i = 0; i < kLanes; i++, p += runs.lane)
            for (int k = 0; k < 2 * n; k++) store16Bytes(p + k / n * runs.second + k % n * 16, lane(out[k], i));
    }
}

// The same for a row of an image, from pixel x on; arguments as for readPixel.
template <class F>
inline Pixel<Bytes> loadRow(const uint8_t *const *planes, ptrdiff_t offset, ptrdiff_t x) {
    if constexpr (F::kPlanes) {
        const auto plane = [&](int i) { return loadVector(planes[i] + offset + x); };
        return reorder<F>(Pixel<Bytes>{plane(0), plane(1), plane(2), F::kInks ? plane(3) : zeroVector()});
    } else {
        return loadPixels<F>(planes[0] + offset + x * F::kBytes, {8 * F::kBytes, 16 * F::kBytes});
    }
}

template <class F>
inline void storeRow(uint8_t *const *planes, ptrdiff_t offset, ptrdiff_t x, const Pixel<Bytes> &c) {
    if constexpr (F::kPlanes) {
        const Pixel<Bytes> p = reorder<F>(c);
        const Vector v[4] = {p.r, p.g, p.b, p.k};
        for (int i = 0; i < (F::kInks ? 4 : 3); i++) storeVector(planes[i] + offset + x, v[i]);
    } else {
        storePixels<F>(planes[0] + offset + x * F::kBytes, {8 * F::kBytes, 16 * F::kBytes}, c);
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

}  // namespace kro::KRO_VARIANT

#endif

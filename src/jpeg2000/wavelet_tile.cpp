// One level of a wavelet over a whole tile, which mirrors its own borders.
#include "jpeg2000/wavelet_tile.h"

#include "image/pixelops/copy.h"
#include "jpeg2000/line_ends.h"

namespace kro::KRO_VARIANT {

using namespace jpeg2000;
using pixelops::CopyRect;
using pixelops::CopyRowKernel;

namespace {

// One direction of a tile: `size` samples, the first of them a high one if `odd`.
struct Extent {
    ptrdiff_t size;
    bool odd;

    ptrdiff_t lows() const { return (size + !odd) / 2; }

    // Where sample p goes when all low samples move before the high ones, and which sample comes to place i.
    ptrdiff_t placeOf(ptrdiff_t p) const { return (p >> 1) + ((p + odd) & 1 ? lows() : 0); }
    ptrdiff_t sampleAt(ptrdiff_t i) const { return i < lows() ? 2 * i + odd : 2 * (i - lows()) + !odd; }

    // The sample inside that the one at p mirrors.
    ptrdiff_t mirror(ptrdiff_t p) const {
        const ptrdiff_t last = size - 1;
        while (p < 0 || p > last) p = p < 0 ? -p : 2 * last - p;
        return p;
    }
};

// The bands, by whether they are vertically and horizontally high.
template <class T>
struct Bands {
    Plane<T> at[2][2];

    // Row i of the horizontally low or high bands, the vertically low rows first.
    T *row(ptrdiff_t i, ptrdiff_t lows, bool high) const {
        return i < lows ? at[0][high].row(i) : at[1][high].row(i - lows);
    }
};

// A single sample at an odd position is a high one and counts twice.
template <class T>
T doubled(T v) {
    return 2 * uint32_t(v);
}
template <class T>
T halved(T v) {
    return v / 2;
}

template <class T>
class Tile {
  public:
    // The work buffer has room for a line and its margins. The smallest tiles come without one.
    Tile(const ImageRect &rect, void *buffer)
        : across{rect.width, (rect.x & 1) != 0},
          down{rect.height, (rect.y & 1) != 0},
          line(rect.width < 3 && rect.height < 3 ? own : static_cast<T *>(buffer)) {}

    Bands<T> quadrants(Plane<T> image) const {
        T *const below = image.row(down.lows());
        const ptrdiff_t right = across.lows(), step = image.step;
        return {{{image, {image.start + right, step}}, {{below, step}, {below + right, step}}}};
    }

    // From src to the bands by way of `between`, which may be src.
    template <class R>
    void forward(Plane<T> src, Plane<T> between, const Bands<T> &bands) {
        const bool inPlace = src.start == between.start;
        forEachStrip([&](ptrdiff_t x, ptrdiff_t n) {
            const auto in = [=](ptrdiff_t p) { return src.row(p) + x; };
            const auto out = [=](ptrdiff_t p) { return between.row(inPlace ? p : down.placeOf(p)) + x; };
            if (down.size == 1) {
                if (down.odd)
                    apply<doubled<T>>(out(0), n, in(0));
                else
                    CopyRect(in(0), 0, out(0), 0, static_cast<int32_t>(n), 1);
                return;
            }
            liftStrip<R>(in, out, down.odd, n);
            if (inPlace) moveRows(out, &Extent::sampleAt, n);
        });
        for (ptrdiff_t i = 0; i < down.size; i++)
            splitRow<R>(between.row(i), bands.row(i, down.lows(), false), bands.row(i, down.lows(), true));
    }

    // From the bands to dst by way of `between`, which may be dst.
    template <class R>
    void inverse(const Bands<T> &bands, Plane<T> between, Plane<T> dst) {
        const bool inPlace = between.start == dst.start;
        joinRows<R>(bands, between);
        forEachStrip([&](ptrdiff_t x, ptrdiff_t n) {
            const auto in = [=](ptrdiff_t p) { return between.row(inPlace ? p : down.placeOf(p)) + x; };
            const auto out = [=](ptrdiff_t p) { return dst.row(p) + x; };
            if (down.size == 1) {
                if (down.odd)
                    apply<halved<T>>(out(0), n, in(0));
                else
                    CopyRect(in(0), 0, out(0), 0, static_cast<int32_t>(n), 1);
                return;
            }
            if (inPlace) moveRows(in, &Extent::placeOf, n);
            liftStrip<R>(in, out, !down.odd, n);
        });
    }

  private:
    template <class F>
    void forEachStrip(F f) {
        for (ptrdiff_t x = 0; x < across.size; x += kStrip) f(x, std::min(kStrip, across.size - x));
    }

    // Lifts n columns from rows in(p) to rows out(p), which may be the same.
    template <class R, class In, class Out>
    void liftStrip(In in, Out out, bool aFirst, ptrdiff_t n) {
        T below[4][kStrip];  // saved before the rows that they mirror change
        for (ptrdiff_t i = 0; i < 4; i++) CopyRowKernel(in(down.mirror(down.size + i)), below[i], n);
        const auto mirrored = [&](ptrdiff_t p) -> const T * {
            return p < 0 ? in(down.mirror(p)) : p < down.size ? in(p) : below[p - down.size];
        };
        liftLines<R>(mirrored, out, down.odd, n, [&] { liftColumns<R, T>(mirrored, out, down.size, aFirst, n); });
    }

    // Runs lift() on n lines from in(p) to out(p), which may be the same. Where the start of a line follows a rule of
    // its own, it replaces those samples afterwards.
    template <class R, class In, class Out, class F>
    static void liftLines(In in, Out out, bool odd, ptrdiff_t n, F lift) {
        if constexpr (kPlain && std::is_same_v<R, InverseTileLong97>) {
            T firstLow[kStrip], firstHigh[kStrip];
            startInverseTile(in, odd, n, firstLow, firstHigh);
            lift();
            if (!odd) CopyRowKernel(firstLow, out(0), n);
            CopyRowKernel(firstHigh, out(!odd), n);
        } else {
            lift();
        }
    }

    // Reorders the rows of n columns in place: what was row from(p) becomes row p.
    template <class Row>
    void moveRows(Row row, ptrdiff_t (Extent::*from)(ptrdiff_t) const, ptrdiff_t n) {
        T first[kStrip];
        uint8_t *const moved = reinterpret_cast<uint8_t *>(line);  // a byte for each row
        std::memset(moved, 0, down.size);
        for (ptrdiff_t start = 0; start < down.size; start++) {
            if (moved[start]) continue;
            CopyRowKernel(row(start), first, n);
            ptrdiff_t p = start;
            for (ptrdiff_t next; (next = (down.*from)(p)) != start; p = next) {
                CopyRowKernel(row(next), row(p), n);
                moved[next] = 1;
            }
            CopyRowKernel(first, row(p), n);
        }
    }

    // Fills d[from .. to) around its `count` samples with those that `mirrored` names.
    template <class F>
    static void extend(T *d, ptrdiff_t count, ptrdiff_t from, ptrdiff_t to, F mirrored) {
        for (ptrdiff_t i = from; i < 0; i++) store(d + i, load<T>(d + mirrored(i)));
        for (ptrdiff_t i = count; i < to; i++) store(d + i, load<T>(d + mirrored(i)));
    }

    template <class R>
    void splitRow(const T *src, T *low, T *high) {
        if (across.size == 1) return across.odd ? apply<doubled<T>>(high, 1, src) : CopyRowKernel(src, low, 1);
        constexpr ptrdiff_t margin = 2 * kReach<R>;
        T *const x = line + margin;
        CopyRowKernel(src, x, across.size);
        extend(x, across.size, -margin, across.size + margin, [this](ptrdiff_t p) { return across.mirror(p); });
        WTFwdRow<R>(x, low, across.lows(), high, across.size - across.lows(), across.odd);
    }

    // Lays a row out for lifting: its high samples at h, the low ones at l, each with those beyond the ends.
    template <ptrdiff_t reach>
    [[gnu::always_inline]] void layOut(const T *low, const T *high, T *l, T *h) const {
        const bool odd = across.odd;
        const ptrdiff_t lows = across.lows(), highs = across.size - lows;
        CopyRowKernel(high, h, highs);
        CopyRowKernel(low, l, lows);
        extend(h, highs, -reach, highs + reach, [=](ptrdiff_t i) { return across.mirror(2 * i + !odd) >> 1; });
        extend(l, lows, !odd - reach, !odd + highs + reach - 1,
               [=](ptrdiff_t i) { return across.mirror(2 * i + odd) >> 1; });
    }

    template <class R>
    void joinRows(const Bands<T> &bands, Plane<T> image) {
        const auto low = [&](ptrdiff_t y) { return bands.row(y, down.lows(), false); };
        const auto high = [&](ptrdiff_t y) { return bands.row(y, down.lows(), true); };
        if (across.size == 1) {
            for (ptrdiff_t y = 0; y < down.size; y++)
                across.odd ? apply<halved<T>>(image.row(y), 1, high(y)) : CopyRowKernel(low(y), image.row(y), 1);
            return;
        }
        constexpr ptrdiff_t reach = kReach<R>;
        const bool odd = across.odd;
        const ptrdiff_t pitch = across.size - across.lows() + 2 * reach;
        // A long row takes the work line. Of short ones, as many as fit a strip are lifted together.
        T strips[2 * kStrip];
        const ptrdiff_t most = std::max<ptrdiff_t>(kStrip / pitch, 1);
        T *const h = (most > 1 ? strips : line) + reach, *const l = h + most * pitch - !odd;
        for (ptrdiff_t first = 0; first < down.size; first += most) {
            const ptrdiff_t rows = std::min(most, down.size - first);
            const Plane<T> dst = image.from(first);
            for (ptrdiff_t y = 0; y < rows; y++)
                layOut<reach>(low(first + y), high(first + y), l + y * pitch, h + y * pitch);
            InvRows<R>(l, h, pitch, dst, rows, across.size, odd);
            for (ptrdiff_t y = 0; y < rows; y++) {
                const auto in = [=](ptrdiff_t p) { return ((p + odd) & 1 ? h : l) + y * pitch + (p >> 1); };
                const auto out = [=](ptrdiff_t p) { return dst.row(y) + p; };
                liftLines<R>(in, out, odd, 1, [] {});  // lifted already, but for the start
            }
        }
    }

    const Extent across, down;
    T own[2 + 8];  // a line of two and its margins
    T *const line;
};

template <class R, bool kForward, class T>
KroStatus transformInPlace(Plane<T> image, const ImageRect *pTileRect, uint8_t *pBuffer) {
    if (!image.start) return kroStatusNullPointer;
    if (image.step < 1) return kroStatusBadStep;
    if (anyNull(pTileRect, pBuffer)) return kroStatusNullPointer;
    if (pTileRect->width < 1 || pTileRect->height < 1) return kroStatusOk;
    Tile<T> tile(*pTileRect, pBuffer);
    if constexpr (kForward)
        tile.template forward<R>(image, image, tile.quadrants(image));
    else
        tile.template inverse<R>(tile.quadrants(image), image, image);
    return kroStatusOk;
}

// Between an image and four planes (LL, LH, HL and HH, of which the first letter tells the horizontal direction), with
// a copy of the tile in the work buffer.
template <class R, bool kForward, class T>
KroStatus transform(Plane<T> image, const ImageRect *pTileRect, T *const bands[4], const int32_t steps[4],
                    uint8_t *pBuffer) {
    if (anyNull(image.start, bands, steps, pTileRect, pBuffer)) return kroStatusNullPointer;
    if (image.step < 1) return kroStatusBadStep;
    if (anyNull(bands[0], bands[1], bands[2], bands[3])) return kroStatusNullPointer;
    if (steps[0] < 1 || steps[1] < 1 || steps[2] < 1 || steps[3] < 1) return kroStatusBadStep;
    if (pTileRect->width < 1 || pTileRect->height < 1) return kroStatusBadSize;
    const auto copyStep = static_cast<ptrdiff_t>(tileCopyStep(pTileRect->width, sizeof(T)));
    const Plane<T> copy = {reinterpret_cast<T *>(pBuffer), copyStep};
    const Bands<T> planes = {
        {{{bands[0], steps[0]}, {bands[2], steps[2]}}, {{bands[1], steps[1]}, {bands[3], steps[3]}}}};
    Tile<T> tile(*pTileRect, copy.row(pTileRect->height));
    if constexpr (kForward)
        tile.template forward<R>(image, copy, planes);
    else
        tile.template inverse<R>(planes, copy, image);
    return kroStatusOk;
}

}  // namespace

#define KRO_TILE_IN_PLACE(name, T, Rule, isForward)                                                         \
    KroStatus KRO_CALL name(T *pSrcDst, int32_t srcDstStep, const ImageRect *pTileRect, uint8_t *pBuffer) { \
        return transformInPlace<Rule, isForward, T>({pSrcDst, srcDstStep}, pTileRect, pBuffer);             \
    }
#define KRO_TILE_TO_BANDS(name, T, Rule)                                                                       \
    KroStatus KRO_CALL name(const T *pSrc, int32_t srcStep, const ImageRect *pTileRect, T *const pDstBands[4], \
                            const int32_t dstBandSteps[4], uint8_t *pBuffer) {                                 \
        return transform<Rule, true, T>({const_cast<T *>(pSrc), srcStep}, pTileRect, pDstBands, dstBandSteps,  \
                                        pBuffer);                                                              \
    }
#define KRO_TILE_FROM_BANDS(name, T, Rule)                                                                            \
    KroStatus KRO_CALL name(const T *const pSrcBands[4], const int32_t srcBandSteps[4], T *pDst, int32_t dstStep,     \
                            const ImageRect *pTileRect, uint8_t *pBuffer) {                                           \
        return transform<Rule, false, T>({pDst, dstStep}, pTileRect, const_cast<T *const *>(pSrcBands), srcBandSteps, \
                                         pBuffer);                                                                    \
    }

KRO_TILE_IN_PLACE(kroiWTFwd_B53_JPEG2K_16s_C1IR, int16_t, Forward53<int16_t>, true)
KRO_TILE_IN_PLACE(kroiWTFwd_B53_JPEG2K_32s_C1IR, int32_t, Forward53<int32_t>, true)
KRO_TILE_IN_PLACE(kroiWTFwd_D97_JPEG2K_16s_C1IR, int16_t, ForwardTileShort97, true)
KRO_TILE_IN_PLACE(kroiWTFwd_D97_JPEG2K_32s_C1IR, int32_t, ForwardTileLong97, true)
KRO_TILE_IN_PLACE(kroiWTInv_B53_JPEG2K_16s_C1IR, int16_t, Inverse53<int16_t>, false)
KRO_TILE_IN_PLACE(kroiWTInv_B53_JPEG2K_32s_C1IR, int32_t, Inverse53<int32_t>, false)
KRO_TILE_IN_PLACE(kroiWTInv_D97_JPEG2K_16s_C1IR, int16_t, InverseTileShort97, false)
KRO_TILE_IN_PLACE(kroiWTInv_D97_JPEG2K_32s_C1IR, int32_t, InverseTileLong97, false)
KRO_TILE_TO_BANDS(kroiWTFwd_B53_JPEG2K_16s_C1R, int16_t, Forward53<int16_t>)
KRO_TILE_TO_BANDS(kroiWTFwd_B53_JPEG2K_32s_C1R, int32_t, Forward53<int32_t>)
KRO_TILE_TO_BANDS(kroiWTFwd_D97_JPEG2K_16s_C1R, int16_t, ForwardTileShort97)
KRO_TILE_TO_BANDS(kroiWTFwd_D97_JPEG2K_32s_C1R, int32_t, ForwardTileLong97)
KRO_TILE_FROM_BANDS(kroiWTInv_B53_JPEG2K_16s_C1R, int16_t, Inverse53<int16_t>)
KRO_TILE_FROM_BANDS(kroiWTInv_B53_JPEG2K_32s_C1R, int32_t, Inverse53<int32_t>)
KRO_TILE_FROM_BANDS(kroiWTInv_D97_JPEG2K_16s_C1R, int16_t, InverseTileShort97)
KRO_TILE_FROM_BANDS(kroiWTInv_D97_JPEG2K_32s_C1R, int32_t, InverseTileLong97)

}  // namespace kro::KRO_VARIANT

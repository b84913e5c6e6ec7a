// The kernels of every sample type and layout, in tables. Each binds a map to a sampler.
#include "image/geometry/catmull_rom.h"
#include "image/geometry/engine.h"
#include "image/geometry/fixed_point.h"
#include "image/geometry/linear.h"
#include "image/geometry/maps.h"
#include "image/geometry/nearest.h"

namespace kro::KRO_VARIANT {

namespace warp {

namespace {

// Provides a kernel for each layout and method and gathers them in the tables of warpTable.
// nearest, linear, lagrange and catmullRom pick a sampler at compile time by layout, rule and
// variant; a kernel pairs it with a map. drawRows gets a row's span from the outline, cuts it into
// blocks of at most kBlock positions, has the map fill x and y, and calls the sampler, or
// drawInside where bounds may exclude some. The map keeps its place between calls, so their order
// matters. drawRun does the same for positions that the caller brings.
template <class Map>
void drawRows(const WarpRows &rows, const Canvas &canvas, Map map, Sampler<typename Map::Position> sampler,
              const Bounds *bounds = nullptr) {
    typename Map::Position x[kBlock], y[kBlock];
    // Hardware doesn't foresee slanted reads: the column's pixel two rows further down is asked for early.
    double across, down;
    map.moveTwoRows(across, down);
    const ptrdiff_t step = canvas.srcStep, size = canvas.pixelSize;
    // Both distances are limited to the size of the image before the cast, as a strongly shrinking
    // map could ask for more than an integer holds.
    const ptrdiff_t ahead = static_cast<ptrdiff_t>(held<double>(down, -canvas.lastY, canvas.lastY)) * step +
                            static_cast<ptrdiff_t>(held<double>(across, -canvas.lastX, canvas.lastX)) * size;
    const int images = canvas.images();
    map.firstRow(rows.yFirst);
    // nextRow also runs after rows whose span is empty; skipping it would leave the map a row
    // behind.
    for (int row = rows.yFirst; row <= rows.yLast; row++, map.nextRow()) {
        const WarpSpan span = rows.spanOf(rows.spans, row);
        map.start(span.xFirst);
        for (int first = span.xFirst, n; first <= span.xLast; first += n) {
            // xLast belongs to the span, hence the 1: a span from 5 to 5 gives n = 1, and one with
            // xLast below xFirst never gets here.
            n = std::min(span.xLast - first, kBlock - 1) + 1;
            map.take(x, y, n);
            for (int i = 0; i < n; i += 8) {
                // May point outside the image near its borders. That does no harm, since a
                // prefetch is a hint and doesn't fault.
                const ptrdiff_t later =
                    ahead + static_cast<ptrdiff_t>(y[i]) * step + static_cast<ptrdiff_t>(x[i]) * size;
                for (int k = 0; k < images; k++) __builtin_prefetch(canvas.src[k] + later);
            }
            // Widened before it is multiplied, because the offset into a large image can exceed 32
            // bits. The last member of the block says whether the span ends with it.
            const ptrdiff_t offset = row * static_cast<ptrdiff_t>(rows.dstStep) + first * size;
            const Block<typename Map::Position> block = {{canvas, offset, n, first + n > span.xLast}, x, y};
            // On a steady map the first and the last position of a block speak for those between,
            // so the plain sampler will do if both are inside. Otherwise each block with bounds
            // takes the way through drawInside.
            if (!bounds || (Map::kSteady && bounds->hold(block, 0) && bounds->hold(block, n - 1)))
                sampler(block);
            else
                drawInside(block, *bounds, sampler);
        }
    }
}

// Which positions are drawn: some samplers count only up to a pixel outside the image.
enum class Drawn { kAll, kNearImage };

template <class Map>
void drawRows(const WarpRows &rows, GeomLayoutCode code, Map map, Sampler<typename Map::Position> sampler,
              Drawn drawn) {
    // One pixel beyond the image on each side: columns -1 to 100 for an image 100 wide.
    const Bounds nearImage({-1, -1, rows.src.lastX + 1, rows.src.lastY + 1}, rows.src);
    drawRows(rows, {code, rows.src, rows.dst}, map, sampler, drawn == Drawn::kNearImage ? &nearImage : nullptr);
}

// Which sampler serves a layout and a map

template <GeomLayoutCode code>
constexpr bool is64f = groupOf(code) == kGeom64f;

// What is neither bytes, floats nor doubles is taken for 16 bits unsigned, so a new group needs a
// case of its own here.
template <GeomLayoutCode code>
using SampleOf = std::conditional_t<
    groupOf(code) == kGeom8u, uint8_t,
    std::conditional_t<groupOf(code) == kGeom32f, float, std::conditional_t<is64f<code>, double, uint16_t>>>;

template <GeomLayoutCode code, Rule rule>
constexpr auto nearest() {
    // The cases differ at halves: 2.5 becomes 3 with kHalfUp and 2 with kHalfToEven. kCutOff
    // relies on AffineNearest to have added 0.5 to the position, so this choice and toCutOff there
    // must change together.
    constexpr ToPixel rounding = is64f<code>             ? kVariant < 2 ? ToPixel::kHalfUp : ToPixel::kHalfToEven
                                 : kWide                 ? ToPixel::kHalfUp
                                 : rule == Rule::kAffine ? ToPixel::kCutOff
                                                         : ToPixel::kHalfToEven;
    return sampleNearest<code, rounding, Position<rule>>;
}

template <GeomLayoutCode code, Rule rule>
constexpr auto linear() {
    // In 1 / 2^20 of a sample value: a sum of 10.6 becomes 11 in affine maps and 10 in the others.
    [[maybe_unused]] constexpr int rounding = rule == Rule::kAffine ? kHalf : kAlmostNothing;
    // Goes before the tests for groups, so that doubles never reach the samplers for floats and
    // bytes.
    if constexpr (kWide || is64f<code>) return sampleLinearWide<SampleOf<code>, rule, Position<rule>>;
#if KRO_SIMD
    else if constexpr (groupOf(code) != kGeom8u)
        return sampleLinearFloats<SampleOf<code>, rule, Position<rule>>;
    else if constexpr (code == kGeomC1 && rule == Rule::kAffine)
        return sampleLinearSingle;
    else
        return FixedPoint<2>::sample<pixelSizeOf(code), writtenSizeOf(code), rounding, Position<rule>>;
#endif
}

template <GeomLayoutCode code, Rule rule>
constexpr auto lagrange() {
    // Bytes add kHalf under every rule here, unlike in linear, where only affine maps do.
    if constexpr (kWide || is64f<code>) return sampleCubicWide<Cubic::kLagrange, SampleOf<code>, Position<rule>>;
#if KRO_SIMD
    else if constexpr (groupOf(code) == kGeom8u)
        return FixedPoint<4>::sample<pixelSizeOf(code), writtenSizeOf(code), kHalf, Position<rule>>;
    else
        return sampleLagrangeFloats<SampleOf<code>, Position<rule>>;
#endif
}

template <GeomLayoutCode code, Rule rule>
constexpr auto catmullRom() {
    // Asks for the variant and not for kWide: q1 has Lagrange in floats or fixed point but
    // Catmull-Rom still in the wide sampler.
    if constexpr (kVariant < 2 || is64f<code>)
        return sampleCubicWide<Cubic::kCatmullRom, SampleOf<code>, Position<rule>>;
#if KRO_WORDS
    else if constexpr (groupOf(code) == kGeom8u)
        return sampleCatmullRomFloats<uint8_t, rule, pixelSizeOf(code), writtenSizeOf(code), Position<rule>>;
    else
        return sampleCatmullRomFloats<SampleOf<code>, rule, 0, 0, Position<rule>>;
#endif
}

// Affine maps

// The positions where rows begin are fused, in the variants that can, for cubics and for doubles.
template <GeomLayoutCode code>
AffineMap plainMap(const WarpRows &rows, double shift = 0) {
    return {rows, shift, is64f<code>};
}
AffineMap cubicMap(const WarpRows &rows) { return {rows, 0, true}; }

template <GeomLayoutCode code>
void AffineNearest(const WarpRows &rows) {
    // Position 4.6 becomes 5.1 and is cut off to 5. Were 0.5 added for a sampler that rounds by
    // itself, 4.2 would become 4.7 and then 5 instead of 4.
    constexpr double toCutOff = kWide || is64f<code> ? 0 : 0.5;  // where the sampler doesn't round
    drawRows(rows, code, plainMap<code>(rows, toCutOff), nearest<code, Rule::kAffine>(), Drawn::kAll);
}
template <GeomLayoutCode code>
void AffineLinear(const WarpRows &rows) {
    drawRows(rows, code, plainMap<code>(rows), linear<code, Rule::kAffine>(), Drawn::kAll);
}
template <GeomLayoutCode code>
void AffineLagrange(const WarpRows &rows) {
    // The condition mirrors the one in lagrange: the wide sampler gets all positions, the others
    // only those up to a pixel outside the image.
    drawRows(rows, code, cubicMap(rows), lagrange<code, Rule::kAffine>(),
             kWide || is64f<code> ? Drawn::kAll : Drawn::kNearImage);
}
template <GeomLayoutCode code>
void AffineCatmullRom(const WarpRows &rows) {
    drawRows(rows, code, cubicMap(rows), catmullRom<code, Rule::kAffine>(), Drawn::kAll);
}

// Perspective

void drawPerspective(const WarpRows &rows, GeomLayoutCode code, Sampler<Sum> sampler, Drawn drawn = Drawn::kAll) {
    drawRows(rows, code, WarpPerspectiveRowCoords(rows), sampler, drawn);
}

template <GeomLayoutCode code>
void WarpPerspectiveNearest(const WarpRows &rows) {
    drawPerspective(rows, code, nearest<code, Rule::kPerspective>());
}
template <GeomLayoutCode code>
void WarpPerspectiveLinear(const WarpRows &rows) {
    drawPerspective(rows, code, linear<code, Rule::kPerspective>());
}
template <GeomLayoutCode code>
void WarpPerspectiveCubic(const WarpRows &rows) {
    // No test for doubles as in AffineLagrange, because the perspective table has no layouts of
    // that group.
    drawPerspective(rows, code, lagrange<code, Rule::kPerspective>(), kWide ? Drawn::kAll : Drawn::kNearImage);
}
template <GeomLayoutCode code>
void WarpPerspectiveCatmullRom(const WarpRows &rows) {
    // Unlike AffineCatmullRom, which draws all positions in every variant, this one leaves out
    // those further away where KRO_WORDS is set.
    drawPerspective(rows, code, catmullRom<code, Rule::kPerspective>(), KRO_WORDS ? Drawn::kNearImage : Drawn::kAll);
}

// Perspective for positions in a box

// From q1 on linear interpolation steps back from the box's last column and row, not from the image's.
Canvas linearCanvas(GeomLayoutCode code, const WarpSource &src, void *dst, const WarpBox &box) {
    Canvas canvas(code, src, dst);
    if (!kWide) {
        // With a box up to column 49 in an image 100 wide lastX is 49, so position 49 is made of
        // columns 48 and 49, not 49 and 50. At least 1, as two taps need two columns; the image
        // itself must have as many, or the clamp has no valid range.
        canvas.lastX = std::clamp(box.xMax, 1, src.lastX);
        canvas.lastY = std::clamp(box.yMax, 1, src.lastY);
    }
    return canvas;
}

void drawBox(const WarpRows &rows, const Canvas &canvas, Sampler<Sum> sampler) {
    // Made from rows.src, not from the canvas, whose last column and row linearCanvas may have
    // lowered.
    const Bounds bounds(rows.box, rows.src);
    drawRows(rows, canvas, WarpPerspectiveRowCoords(rows), sampler, &bounds);
}

template <GeomLayoutCode code>
void WarpPerspectiveBoxNearest(const WarpRows &rows) {
    drawBox(rows, {code, rows.src, rows.dst}, nearest<code, Rule::kBox>());
}
template <GeomLayoutCode code>
void WarpPerspectiveBoxLinear(const WarpRows &rows) {
    drawBox(rows, linearCanvas(code, rows.src, rows.dst, rows.box), linear<code, Rule::kBox>());
}
template <GeomLayoutCode code>
void WarpPerspectiveBoxCubic(const WarpRows &rows) {
    // The canvas keeps the limits of the whole image, so the box restricts the positions but not
    // the taps around them.
    drawBox(rows, {code, rows.src, rows.dst}, lagrange<code, Rule::kBox>());
}

// Rows by themselves

#if KRO_SIMD

// Draws nothing in layouts beyond KRO_GROUPS, which have no sampler.
void drawRun(const WarpRun &run, const Canvas &canvas, const Sampler<float> *samplers, const Bounds *bounds = nullptr) {
    // Must precede rowOf, whose result is used as an index without a further check.
    if (!isKnown(run.layoutCode, kGeom16u)) return;
    const Sampler<float> sampler = samplers[rowOf(run.layoutCode)];
    float x[kBlock], y[kBlock];
    const NearImage<float> nearX(run.src.lastX), nearY(run.src.lastY);
    for (int first = 0, n; first < run.n; first += n) {
        n = std::min(run.n - first, kBlock);
        for (int i = 0; i < n; i++) {
            // The positions are the caller's and may be anything, while samplers cast them to int,
            // which is undefined for values an int can't hold. The copies also leave the caller's
            // arrays untouched.
            x[i] = nearX.hold(run.x[first + i]);
            y[i] = nearY.hold(run.y[first + i]);
        }
        // Counts from the start of the run: dst is where its first pixel goes, with no row or
        // column to add.
        const Block<float> block = {
            {canvas, static_cast<ptrdiff_t>(first) * canvas.pixelSize, n, first + n == run.n}, x, y};
        // No shortcut by the ends of a block as in drawRows, since positions from a caller need
        // not follow any order.
        if (bounds)
            drawInside(block, *bounds, sampler);
        else
            sampler(block);
    }
}

#endif

}  // namespace

// The order is that of columnOf: nearest 0, linear 1, cubic 2, Catmull-Rom 3. Changing one without
// the other would call the wrong method.
#define KRO_AFFINE(code) AffineNearest<code>, AffineLinear<code>, AffineLagrange<code>, AffineCatmullRom<code>
#define KRO_PERSPECTIVE(code)                                                              \
    WarpPerspectiveNearest<code>, WarpPerspectiveLinear<code>, WarpPerspectiveCubic<code>, \
        WarpPerspectiveCatmullRom<code>
// Three to a layout, without Catmull-Rom, so an index into these kernels advances by 3 and not by
// 4.
#define KRO_BOX(code) WarpPerspectiveBoxNearest<code>, WarpPerspectiveBoxLinear<code>, WarpPerspectiveBoxCubic<code>

// Layouts of doubles follow all the others, so their rows come last.
const WarpKernel AffineKernelTable[96] = {KRO_GROUPS(KRO_AFFINE), KRO_LAYOUTS(KRO_AFFINE, kGeom64f)};
// The kernels for boxes begin only after the plain ones of all layouts.
const WarpKernel WarpPerspectiveKernelTable[128] = {KRO_GROUPS(KRO_PERSPECTIVE), KRO_GROUPS(KRO_BOX)};

#if KRO_SIMD

// Samplers under the rules of perspective and box take floats as positions here, which is what
// makes them fit Sampler<float>. The rule also settles rounding: 2.5 goes to pixel 2, not 3.
#define KRO_NEAREST(code) nearest<code, Rule::kPerspective>()
#define KRO_LINEAR(code) linear<code, Rule::kPerspective>()
#define KRO_LINEAR_BOX(code) linear<code, Rule::kBox>()
#define KRO_LAGRANGE(code) lagrange<code, Rule::kBox>()
#define KRO_CATMULL_ROM(code) catmullRom<code, Rule::kPerspective>()

namespace {

// One sampler for each layout, in the order that rowOf counts. Nearest needs one table for both of
// its functions, since a box changes nothing in its sampler; linear has a rule of its own for
// boxes and so a second table.
constexpr Sampler<float> kNearest[] = {KRO_GROUPS(KRO_NEAREST)}, kLinear[] = {KRO_GROUPS(KRO_LINEAR)},
                         kLinearBox[] = {KRO_GROUPS(KRO_LINEAR_BOX)}, kLagrange[] = {KRO_GROUPS(KRO_LAGRANGE)},
                         kCatmullRom[] = {KRO_GROUPS(KRO_CATMULL_ROM)};

void drawBounded(const WarpRun &run, const Canvas &canvas, const Sampler<float> *samplers) {
    // Lives on the stack, which is enough because drawRun is done with it when it returns.
    const Bounds bounds(run.box, run.src);
    drawRun(run, canvas, samplers, &bounds);
}

void WarpRowNearest(const WarpRun &run) { drawRun(run, {run.layoutCode, run.src, run.dst}, kNearest); }
void WarpRowNearestBox(const WarpRun &run) { drawBounded(run, {run.layoutCode, run.src, run.dst}, kNearest); }
void WarpRowLinear(const WarpRun &run) { drawRun(run, {run.layoutCode, run.src, run.dst}, kLinear); }
void WarpRowLinearBox(const WarpRun &run) {
    // The narrowed canvas and the sampler for boxes belong together, as in
    // WarpPerspectiveBoxLinear.
    drawBounded(run, linearCanvas(run.layoutCode, run.src, run.dst, run.box), kLinearBox);
}
// Lagrange and Catmull-Rom have no form without a box: run.box must be filled in for them.
void WarpRowLagrange(const WarpRun &run) { drawBounded(run, {run.layoutCode, run.src, run.dst}, kLagrange); }
void WarpRowCatmullRom(const WarpRun &run) { drawBounded(run, {run.layoutCode, run.src, run.dst}, kCatmullRom); }

}  // namespace

#endif

}  // namespace warp

static constexpr Warps table() {
    using namespace warp;
    // Entries that aren't assigned below stay empty, among them those of single rows where
    // KRO_SIMD is off.
    Warps w = {};
    w.RotateCore = RotateCore;
    // One engine serves both entries, as the layout code in the request tells doubles from the
    // rest.
    w.AffineWarpEngine = w.AffineWarpEngine64f = AffineWarpEngine;
    w.WarpPerspectiveCore = WarpPerspectiveCore;
    w.AffineKernelTable = AffineKernelTable;
    w.WarpPerspectiveKernelTable = WarpPerspectiveKernelTable;
    w.RotateExactKernelTable = RotateExactKernelTable;
#if KRO_SIMD
    w.WarpRowNearest = WarpRowNearest;
    w.WarpRowNearestBox = WarpRowNearestBox;
    w.WarpRowLinear = WarpRowLinear;
    w.WarpRowLinearBox = WarpRowLinearBox;
    w.WarpRowLagrange = WarpRowLagrange;
    // Without KRO_WORDS the entry stays empty, although WarpRowCatmullRom is compiled wherever
    // KRO_SIMD is on.
    if (KRO_WORDS) w.WarpRowCatmullRom = WarpRowCatmullRom;
    w.WarpPixelLagrangeTable = WarpPixelLagrangeTable;
    w.WarpPixelLagrangePoly = WarpPixelLagrangePoly;
#endif
    w.WarpPixelLagrange = WarpPixelLagrange;
    w.WarpPixelCatmullRom = WarpPixelCatmullRom;
    w.WarpSmoothEdge = WarpSmoothEdge;
    return w;
}

// A const at namespace scope is private to its source file unless it is declared extern. table()
// is constexpr and only collects addresses, so the table is ready before any constructor of a
// global runs.
extern const Warps warpTable = table();

}  // namespace kro::KRO_VARIANT

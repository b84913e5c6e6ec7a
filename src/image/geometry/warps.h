// Rotations and warps for every sample type and layout. The exported functions reach those of 8-bit images with 1, 3
// and 4 interleaved channels; tests reach all of them through warps().
//
// An engine checks a request, finds the pixels of each destination row that the picture covers, and calls one kernel,
// which finds where each of them comes from and samples the source there. Positions count in source pixels from the
// centre of the image's first one.
#pragma once

#include <cstddef>
#include <cstdint>

#include "kro/images.h"

namespace kro {

// A layout plus a group. The fourth sample of AC4 is alpha: warps and turns leave it as it is, smooth edges blend it.
using GeomLayoutCode = int32_t;
enum { kGeomC1, kGeomC3, kGeomAC4, kGeomP3, kGeomC4, kGeomP4 };
enum { kGeom8u = 0, kGeom32f = 8, kGeom16u = 16, kGeom64f = 24, kGeom16s = 32 };

// For P3 and P4 every image pointer is an array of plane pointers, which is only read. Steps are in bytes.
struct WarpRequest {
    const void *pSrc;
    ImageSize srcSize;
    int32_t srcStep;
    ImageRect srcRoi;
    void *pDst;
    int32_t dstStep;
    ImageRect dstRoi;
    GeomLayoutCode layoutCode;
    int32_t interpolation;
};

struct WarpSpan {
    int32_t xFirst, xLast;  // both included; nothing where xFirst > xLast
};
struct WarpBox {
    int32_t xMin, yMin, xMax, yMax;  // all included
};
struct WarpSource {
    const void *origin;
    int32_t step, lastX, lastY;
};

// The rows of a picture. Linear interpolation needs a source of 2 x 2 pixels, Lagrange one of 4 x 4.
struct WarpRows {
    WarpSource src;
    void *dst;  // pixel (0, 0)
    int32_t dstStep, yFirst, yLast;
    WarpSpan (*spanOf)(const void *spans, int32_t y);
    const void *spans;
    const double *coeffs;  // destination to source, 6 or 9
    WarpBox box;           // perspective slots from 72 on: pixels from outside it keep their values
};

// Pixels side by side, from positions that the caller has worked out.
struct WarpRun {
    GeomLayoutCode layoutCode;
    WarpSource src;
    void *dst;  // first pixel
    const float *x, *y;
    int32_t n;
    WarpBox box;  // ignored by WarpRowNearest and WarpRowLinear
};

// One pixel from four by four taps.
struct WarpPixel {
    int32_t group;
    bool planar;
    const void *src;  // pixel (0, 0)
    int32_t srcStep;
    void *dst;
    int32_t pixelStride, channels;  // in samples; planar: 1, planes
    int32_t xTaps[4], yTaps[4];     // columns and rows
    double fx, fy;                  // from the second tap; for WarpPixelLagrangeTable from the first
};

using WarpKernel = void (*)(const WarpRows &);
using WarpRowKernel = void (*)(const WarpRun &);
using WarpPixelRoutine = void (*)(const WarpPixel &);
using WarpEngine = KroStatus (*)(const WarpRequest &, const double *coeffs);

// dir is 0 for half turns, which read the source backwards from src. For quarter turns srcStep leads from a destination
// column to the next, and dir, -1 or 1, is the way from a row to the next in source pixels.
using RotateExactKernel = void (*)(const void *src, void *dst, int32_t rows, int32_t cols, ptrdiff_t srcStep,
                                   ptrdiff_t dstStep, int32_t dir);

// With row = layout + 6 * (group / 8) and method = interpolation / 2, kernels stand in slot 4 * row + method, those
// with a box in 72 + 3 * row + method, half turns in slot row and quarter turns in 24 + row.
struct Warps {
    KroStatus (*RotateCore)(const WarpRequest &, double angle, double xShift, double yShift);
    WarpEngine AffineWarpEngine, AffineWarpEngine64f, WarpPerspectiveCore;
    const WarpKernel *AffineKernelTable, *WarpPerspectiveKernelTable;  // 96, 128
    const RotateExactKernel *RotateExactKernelTable;                   // 48

    // For 8u, 16u and 32f. q0 has none of them, q1 no WarpRowCatmullRom.
    WarpRowKernel WarpRowNearest, WarpRowNearestBox, WarpRowLinear, WarpRowLinearBox, WarpRowLagrange,
        WarpRowCatmullRom;

    WarpPixelRoutine WarpPixelLagrange, WarpPixelCatmullRom;         // in double; taps may repeat
    WarpPixelRoutine WarpPixelLagrangeTable, WarpPixelLagrangePoly;  // for 8u and for 32f; not in q0

    // Blends the pixels just outside slanted edges of the quadrangle, four points, with those inside. The orientation
    // tells whether its corners run clockwise.
    void (*WarpSmoothEdge)(void *dst, int32_t dstStep, GeomLayoutCode layoutCode, const double *quad, WarpBox region,
                           bool orientation);
};

const Warps &warps(int variant);

}  // namespace kro

/* Images: filters, morphology, resizing, rotation, perspective, 16-bit pixels. */
#ifndef KRO_IMAGES_H
#define KRO_IMAGES_H

#include "kro/types.h"

/* How resizing, rotation and perspective compute a pixel between others; each function says which it offers. Channels
   are computed each by itself: multiply colours by alpha before, or transparent edges get fringes. */
enum {
    kroInterNearest = 1,
    kroInterLinear = 2,
    kroInterCubic = 4, /* through four pixels (Lagrange) */
    kroInterCubicBSpline = 5,
    kroInterCubicCatmullRom = 6,
    kroInterCubicB05C03 = 7, /* B = 1/2, C = 3/10 */
    kroInterSuper = 8,       /* the mean of all that a pixel covers, for reductions */
    kroInterLanczos = 16,    /* three lobes */

    /* At most one of these may be added. */
    kroInterAntialias = 0x20000000,
    kroInterCoverageEdge = 0x40000000,
    kroInterSmoothEdge = -0x7FFFFFFF - 1
};

/* Filters and morphology */

/* The size of a filter's mask. */
typedef int32_t FilterMaskCode;
enum { kroMask3x3 = 33, kroMask5x5 = 55 };

/* Smoothing (Gauss, Lowpass) and edges (Hipass, Laplace) with a mask of 3x3 or 5x5 pixels; any other mask is -33. The
   masks are symmetric. Their rows, from the top to the middle one:
              kroMask3x3            kroMask5x5
     Gauss    1 2 1, 2 4 2          2 7 12 7 2, 7 31 52 31 7, 12 52 127 52 12
     Lowpass  1 everywhere          1 everywhere
     Hipass   -1 around an 8        -1 around a 24
     Laplace  -1 around an 8        -1 -3 -4 -3 -1, -3 0 6 0 -3, -4 6 20 6 -4
   Gauss and Lowpass divide by the sum of the weights and round to the nearest, halves to the even number. Hipass and
   Laplace give 0 for what is negative and 255 for what is larger.
   Channels are filtered each by itself. Every pixel that a mask covers is read, so the rows and pixels around the
   region, one for 3x3 and two for 5x5, must exist. Source and destination may be the same image (pointer and step) but
   must not overlap otherwise. Steps are the bytes from one row to the next, at least 1. -9 when a few rows of memory
   can't be had. */
KRO_API KroStatus KRO_CALL kroiFilterGauss_8u_C1R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                                  ImageSize roiSize, FilterMaskCode mask);
KRO_API KroStatus KRO_CALL kroiFilterGauss_8u_C3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                                  ImageSize roiSize, FilterMaskCode mask);
KRO_API KroStatus KRO_CALL kroiFilterGauss_8u_C4R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                                  ImageSize roiSize, FilterMaskCode mask);
KRO_API KroStatus KRO_CALL kroiFilterHipass_8u_C1R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                                   ImageSize roiSize, FilterMaskCode mask);
KRO_API KroStatus KRO_CALL kroiFilterHipass_8u_C3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                                   ImageSize roiSize, FilterMaskCode mask);
KRO_API KroStatus KRO_CALL kroiFilterHipass_8u_C4R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst, int32_t dstStep,
                                                   ImageSize roiSize, FilterMaskCode mask);
KRO_API KroStatus KRO_CALL kroiFilterLaplace_8u_C1R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst,
                                                    int32_t dstStep, ImageSize roiSize, FilterMaskCode mask);
KRO_API KroStatus KRO_CALL kroiFilterLaplace_8u_C3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst,
                                                    int32_t dstStep, ImageSize roiSize, FilterMaskCode mask);
KRO_API KroStatus KRO_CALL kroiFilterLaplace_8u_C4R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst,
                                                    int32_t dstStep, ImageSize roiSize, FilterMaskCode mask);
KRO_API KroStatus KRO_CALL kroiFilterLowpass_8u_C1R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst,
                                                    int32_t dstStep, ImageSize roiSize, FilterMaskCode mask);
KRO_API KroStatus KRO_CALL kroiFilterLowpass_8u_C3R(const uint8_t *pSrc, int32_t srcStep, uint8_t *pDst,
                                                    int32_t dstStep, ImageSize roiSize, FilterMaskCode mask);

/* Every pixel becomes the largest (Dilate) or smallest (Erode) of the 3x3 around it. The pixels around the region are
   read and must exist; the step must hold the row and one pixel on either side, else -37. The step is tested before the
   size. -9 when a few rows of memory can't be had. */
KRO_API KroStatus KRO_CALL kroiDilate3x3_8u_C1IR(uint8_t *pSrcDst, int32_t srcDstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiErode3x3_8u_C1IR(uint8_t *pSrcDst, int32_t srcDstStep, ImageSize roiSize);

/* Resizing */

/* Bytes of work buffer for a call of kroiResizeSqrPixel with the same regions, interpolation and number of channels
   (1, 3 or 4). The size serves every factor and shift.
     kroStatusBadSize          also where the buffer would have 2^31 bytes or more; *pSize is 0 then
     kroStatusAntialiasIgnored as for the resize itself; *pSize is valid */
KRO_API KroStatus KRO_CALL kroiResizeGetBufSize(ImageRect srcRoi, ImageRect dstRoi, int32_t nChannel,
                                                int32_t interpolation, int32_t *pSize);

/* Resizes a region of an image with 1, 3 or 4 interleaved channels. The source point x lands at x * xFactor + xShift in
   the destination, y likewise; pixel i covers i .. i + 1.
     pSrc, srcSize, srcStep  the whole source image: pixels around the region take part where a filter reaches that far,
                             and beyond the image's edge copies of its outermost pixels.
                             Steps are in bytes and may be negative, for images that are stored bottom-up.
     srcRoi                  the region; what lies outside the image is left out
     pDst, dstStep, dstRoi   the whole destination image, and the part of it that may be written; must not overlap the
                             source
     xFactor, yFactor        above 0; at most 1 with kroInterSuper. At least 2^-31, with antialiasing 2^-22.
     xShift, yShift          in destination pixels
     interpolation           any method, with at most one of the flags below
     pBuffer                 as many bytes as kroiResizeGetBufSize says, at any address
   A destination pixel is written if its centre lies in the resized region. Neighbouring regions leave no gap: a pixel
   whose centre lies on their border may be written by both. Small images get a method with fewer taps: cubic in place
   of Lanczos below 6 pixels, linear in place of cubic below 4.
   kroInterAntialias widens the filter with the reduction, so that no source pixel is skipped. Its results lie half a
   source pixel further left and up than those without it: shifts of xFactor / 2 and yFactor / 2 make up for that.
   They move the region too: in an enlargement, the first rows and columns then stay unwritten.
   With kroInterSmoothEdge and kroInterCoverageEdge only pixels that are wholly covered get the full result. Those
   around them that are covered in part are blended with what was there before, or weighted by their cover alone: a
   pixel that the picture barely reaches turns almost black with the latter.
   Plain nearest and linear give the same bytes on every processor with SSE2. The other methods compute in floating
   point: where a value lies next to a half, processors may differ by one. Keep the default rounding mode: in others,
   cubics and antialiasing may not round to the nearest.
     kroStatusBadSize           also for a region with a negative x or y, and for rows of nearly 2 GiB
     kroStatusBadResizeFactor   also for factors and shifts that aren't finite
     kroStatusBadInterpolation  also for two flags at once
     kroStatusNoOperation       no centre of a pixel in dstRoi is covered, or with an edge flag no whole pixel; nothing
                                was written
     kroStatusNoRoiIntersection srcRoi begins outside the image; nothing was written
     kroStatusAntialiasIgnored  nearest and super-sampling have no antialiasing; done without it
     kroStatusNoMemory          no memory, which antialiasing and very large reductions may need besides pBuffer */
KRO_API KroStatus KRO_CALL kroiResizeSqrPixel_8u_C1R(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep,
                                                     ImageRect srcRoi, uint8_t *pDst, int32_t dstStep, ImageRect dstRoi,
                                                     double xFactor, double yFactor, double xShift, double yShift,
                                                     int32_t interpolation, uint8_t *pBuffer);
KRO_API KroStatus KRO_CALL kroiResizeSqrPixel_8u_C3R(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep,
                                                     ImageRect srcRoi, uint8_t *pDst, int32_t dstStep, ImageRect dstRoi,
                                                     double xFactor, double yFactor, double xShift, double yShift,
                                                     int32_t interpolation, uint8_t *pBuffer);
KRO_API KroStatus KRO_CALL kroiResizeSqrPixel_8u_C4R(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep,
                                                     ImageRect srcRoi, uint8_t *pDst, int32_t dstStep, ImageRect dstRoi,
                                                     double xFactor, double yFactor, double xShift, double yShift,
                                                     int32_t interpolation, uint8_t *pBuffer);

/* Resizes a region of a packed 4:2:2 image: pixel pairs of four bytes, Y0 U Y1 V.
     srcSize, srcRoi   in pixels; widths and srcRoi.x are even. The region is cut to the image. Linear and cubic read
                       pixels around it, too.
     srcStep, dstStep  in bytes; may be negative
     pDst              the first pixel of the result
     dstSize           limits the result and doesn't scale it. An odd last column isn't written.
     xFactor, yFactor  above 0; at most 1 with kroInterSuper
     interpolation     kroInterNearest, kroInterLinear, kroInterCubic or kroInterSuper, without flags
   The result has the region's size times the factors, without the fraction, but at least 2 pixels and one row. Nearest
   and super-sampling align the region's edges, linear and cubic the centres of its outermost pixels. Where the size was
   raised to 2 pixels or one row, nearest may take the pixel or row next to the region, linear and cubic the second
   pixel from up to the region's width beyond it.
   Images below 8x4 pixels get linear in place of cubic, those below 4x2 nearest.
     kroStatusNoRoiIntersection srcRoi lies outside the image; nothing was written
     kroStatusScaledRoiTooSmall the result would be less than 1.5 pixels wide or half a row high
     kroStatusNoMemory          no memory for rows that are being worked on */
KRO_API KroStatus KRO_CALL kroiResizeYUV422_8u_C2R(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep,
                                                   ImageRect srcRoi, uint8_t *pDst, int32_t dstStep, ImageSize dstSize,
                                                   double xFactor, double yFactor, int32_t interpolation);

/* Rotation and perspective

   These functions draw a region of one image into another, with 1, 3 or 4 interleaved channels. Positions count from
   the centre of an image's first pixel, also for regions.
     pSrc, srcSize, srcStep  the whole source image: pixels around the region take part near its edges
     srcRoi                  the region; what lies outside the image is left out
     pDst, dstStep           the destination image, which is not the source
     dstRoi                  the part of it that may be written. It must lie inside the destination, whose size nobody
                             tells these functions.
     interpolation           kroInterNearest, kroInterLinear, kroInterCubic or kroInterCubicCatmullRom, also with
                             kroInterSmoothEdge: then pixels just outside a slanted edge are blended with those inside.
                             They must hold the background already. There is no antialiasing: resize to reduce.
   A pixel is drawn if its centre lies between the centres of the region's outermost pixels; all others keep their
   values. Whether one exactly on that border is drawn can depend on the processor, and so can the status. Images less
   than 4 pixels wide or high get linear in place of kroInterCubic, and in perspective in place of
   kroInterCubicCatmullRom, too.
   Keep the default rounding mode: in others, kroInterNearest may take neighbouring pixels in perspective, and
   kroInterCubicCatmullRom may not round to the nearest.
   After an error or a warning nothing was written:
     kroStatusBadSize             also for a region with a negative x or y
     kroStatusBadInterpolation    also for the flags of resizing
     kroStatusBadTransform        also for shifts, centres and matrices that are infinite, not a number or too large to
                                  compute with
     kroStatusRoiTooSmall         the region is less than two pixels wide or high
     kroStatusNoRoiIntersection   the region lies outside the image
     kroStatusNoQuadIntersection  the result lies outside dstRoi */

/* Rotation by an angle in degrees, counterclockwise as displayed. Rotate turns the image about the centre of its first
   pixel and then shifts it to the right and down; RotateCenter turns it about a point, which stays where it is. Steps
   are in bytes and may be negative, for images that are stored bottom-up.
   Turns by 90, 180 and 270 degrees with whole shifts copy pixels, whatever the interpolation and its flag, and however
   small the region. An image of w x h pixels comes to lie at (0, 0) with the shifts (0, w - 1), (w - 1, h - 1) and
   (h - 1, 0). These turns return kroStatusNoRoiIntersection also where the result lies outside dstRoi, as it does after
   an infinite shift.
     kroStatusBadAngle  the angle is infinite or not a number */
KRO_API KroStatus KRO_CALL kroiRotate_8u_C1R(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep, ImageRect srcRoi,
                                             uint8_t *pDst, int32_t dstStep, ImageRect dstRoi, double angle,
                                             double xShift, double yShift, int32_t interpolation);
KRO_API KroStatus KRO_CALL kroiRotate_8u_C3R(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep, ImageRect srcRoi,
                                             uint8_t *pDst, int32_t dstStep, ImageRect dstRoi, double angle,
                                             double xShift, double yShift, int32_t interpolation);
KRO_API KroStatus KRO_CALL kroiRotate_8u_C4R(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep, ImageRect srcRoi,
                                             uint8_t *pDst, int32_t dstStep, ImageRect dstRoi, double angle,
                                             double xShift, double yShift, int32_t interpolation);
KRO_API KroStatus KRO_CALL kroiRotateCenter_8u_C1R(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep,
                                                   ImageRect srcRoi, uint8_t *pDst, int32_t dstStep, ImageRect dstRoi,
                                                   double angle, double xCenter, double yCenter, int32_t interpolation);
KRO_API KroStatus KRO_CALL kroiRotateCenter_8u_C3R(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep,
                                                   ImageRect srcRoi, uint8_t *pDst, int32_t dstStep, ImageRect dstRoi,
                                                   double angle, double xCenter, double yCenter, int32_t interpolation);
KRO_API KroStatus KRO_CALL kroiRotateCenter_8u_C4R(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep,
                                                   ImageRect srcRoi, uint8_t *pDst, int32_t dstStep, ImageRect dstRoi,
                                                   double angle, double xCenter, double yCenter, int32_t interpolation);

/* Perspective: the source point (x, y) goes to ((c0 x + c1 y + c2) / w, (c3 x + c4 y + c5) / w) with
   w = c6 x + c7 y + c8, where coeffs holds c0 .. c8. Steps are in bytes, at least 1.
   Linear interpolation rounds down, except by the variant for processors without SSE2: each warp darkens the picture
   by half a level on average.
     kroStatusBadStep       a step is less than 1
     kroStatusBadTransform  also where c8 is 0, where the horizon, w = 0, touches or crosses the region, and where a
                            corner of the result lies 10^13 pixels away */
KRO_API KroStatus KRO_CALL kroiWarpPerspective_8u_C1R(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep,
                                                      ImageRect srcRoi, uint8_t *pDst, int32_t dstStep,
                                                      ImageRect dstRoi, const double *coeffs, int32_t interpolation);
KRO_API KroStatus KRO_CALL kroiWarpPerspective_8u_C3R(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep,
                                                      ImageRect srcRoi, uint8_t *pDst, int32_t dstStep,
                                                      ImageRect dstRoi, const double *coeffs, int32_t interpolation);
KRO_API KroStatus KRO_CALL kroiWarpPerspective_8u_C4R(const uint8_t *pSrc, ImageSize srcSize, int32_t srcStep,
                                                      ImageRect srcRoi, uint8_t *pDst, int32_t dstStep,
                                                      ImageRect dstRoi, const double *coeffs, int32_t interpolation);

/* 16-bit pixels */

/* Pixels of 16 bits hold blue in the low bits, then green, then red, with 5 bits each (BGR555, bit 15 is ignored and
   written as 0) or 6 for green (BGR565). Their fields are the top bits of 8-bit samples: nothing is rounded, so a
   picture grows a little darker each time that it goes to YCbCr and back. The YCbCr here is that of television (ITU-R
   BT.601), with Y from 16 to 235. Steps are the bytes from one row to the next; negative ones take an image from its
   last row up. Images must not overlap. */

/* Planes of Y and of chroma for 2x2 pixels (420) or two neighbours (422), in the order of the name. Sizes start at 2x2,
   or 2x1 for 422. The chroma planes receive width / 2 samples a row, and 420 height / 2 rows, both rounded down: an odd
   last column or row has none. */
KRO_API KroStatus KRO_CALL kroiBGR555ToYCbCr420_16u8u_C3P3R(const uint16_t *pSrc, int32_t srcStep,
                                                            uint8_t *const pDst[3], const int32_t dstStep[3],
                                                            ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiBGR555ToYCrCb420_16u8u_C3P3R(const uint16_t *pSrc, int32_t srcStep,
                                                            uint8_t *const pDst[3], const int32_t dstStep[3],
                                                            ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiBGR555ToYCbCr422_16u8u_C3P3R(const uint16_t *pSrc, int32_t srcStep,
                                                            uint8_t *const pDst[3], const int32_t dstStep[3],
                                                            ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiBGR565ToYCbCr420_16u8u_C3P3R(const uint16_t *pSrc, int32_t srcStep,
                                                            uint8_t *const pDst[3], const int32_t dstStep[3],
                                                            ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiBGR565ToYCrCb420_16u8u_C3P3R(const uint16_t *pSrc, int32_t srcStep,
                                                            uint8_t *const pDst[3], const int32_t dstStep[3],
                                                            ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiBGR565ToYCbCr422_16u8u_C3P3R(const uint16_t *pSrc, int32_t srcStep,
                                                            uint8_t *const pDst[3], const int32_t dstStep[3],
                                                            ImageSize roiSize);

/* The same as one image of Y Cb Y Cr, two bytes a pixel, no narrower than 2 pixels. An odd last pixel has Y and Cb. */
KRO_API KroStatus KRO_CALL kroiBGR555ToYCbCr422_16u8u_C3C2R(const uint16_t *pSrc, int32_t srcStep, uint8_t *pDst,
                                                            int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiBGR565ToYCbCr422_16u8u_C3C2R(const uint16_t *pSrc, int32_t srcStep, uint8_t *pDst,
                                                            int32_t dstStep, ImageSize roiSize);

/* From planes of Y, Cb and Cr. The chroma planes must hold width / 2 samples a row and height / 2 rows, both rounded
   up: for an odd size that is more than the functions above write. */
KRO_API KroStatus KRO_CALL kroiYCbCr420ToBGR555_8u16u_P3C3R(const uint8_t *const pSrc[3], const int32_t srcStep[3],
                                                            uint16_t *pDst, int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiYCbCr420ToBGR565_8u16u_P3C3R(const uint8_t *const pSrc[3], const int32_t srcStep[3],
                                                            uint16_t *pDst, int32_t dstStep, ImageSize roiSize);

/* From Y Cb Y Cr. An odd last pixel takes Cr from the pair before it; in an image one pixel wide the chroma byte is
   both Cb and Cr. */
KRO_API KroStatus KRO_CALL kroiYCbCr422ToBGR555_8u16u_C2C3R(const uint8_t *pSrc, int32_t srcStep, uint16_t *pDst,
                                                            int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiYCbCr422ToBGR565_8u16u_C2C3R(const uint8_t *pSrc, int32_t srcStep, uint16_t *pDst,
                                                            int32_t dstStep, ImageSize roiSize);

/* Between 16-bit and 24-bit pixels (blue, green, red). An odd step of the 16-bit image counts as the next lower one. */
KRO_API KroStatus KRO_CALL kroiBGR565ToBGR_16u8u_C3R(const uint16_t *pSrc, int32_t srcStep, uint8_t *pDst,
                                                     int32_t dstStep, ImageSize roiSize);
KRO_API KroStatus KRO_CALL kroiBGRToBGR565_8u16u_C3R(const uint8_t *pSrc, int32_t srcStep, uint16_t *pDst,
                                                     int32_t dstStep, ImageSize roiSize);

#endif

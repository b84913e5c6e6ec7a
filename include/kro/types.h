/* Types, status codes and the calling convention that all of the library's functions share. */
#ifndef KRO_TYPES_H
#define KRO_TYPES_H

#include <stdint.h>

#if defined(_WIN32)
#define KRO_CALL __stdcall
#else
#define KRO_CALL
#endif

#ifdef __cplusplus
#define KRO_API extern "C" KRO_EXPORTED
#else
#define KRO_API KRO_EXPORTED
#endif

#if defined(_WIN32) && defined(KRO_BUILD)
#define KRO_EXPORTED __declspec(dllexport)
#elif defined(_WIN32)
#define KRO_EXPORTED
#else
#define KRO_EXPORTED __attribute__((visibility("default")))
#endif

/* 0: success. Negative: an error, without a usable result unless the header tells of one. Positive: a warning, the
   function did what the code says. Test for `status < 0`, since warnings are common: krojInit returns 20 on many
   processors, krosInterleave_16s 2 for most arrays that malloc returns on 32-bit Windows. */
typedef int32_t KroStatus;

enum {
    kroStatusOk = 0,

    kroStatusError = -2,               /* inconsistent input data or coder stage */
    kroStatusBadArgument = -5,         /* an argument outside its range */
    kroStatusBadSize = -6,             /* a size or count that is too small or beyond 2^31 - 1; damaged deflate data */
    kroStatusOutOfRange = -7,          /* a bit count, mode or selector out of range */
    kroStatusNullPointer = -8,         /* a required pointer is null */
    kroStatusNoMemory = -9,            /* a temporary buffer or a state could not be allocated */
    kroStatusBadAngle = -11,           /* a rotation angle that is infinite or not a number */
    kroStatusBadStep = -14,            /* a row step that the function does not take */
    kroStatusContextMismatch = -17,    /* a state that was not initialised for this operation */
    kroStatusBadInterpolation = -22,   /* an interpolation that the function does not offer */
    kroStatusBadResizeFactor = -23,    /* a resize factor not above 0, or above 1 with super-sampling */
    kroStatusBadMaskSize = -33,        /* a filter mask other than 33 (3x3) or 55 (5x5) */
    kroStatusStepTooSmall = -37,       /* a row step smaller than the row and its border */
    kroStatusBadChannelCount = -53,    /* a channel count that the function does not offer */
    kroStatusBadTransform = -56,       /* a singular or degenerate transform */
    kroStatusRoiTooSmall = -57,        /* less than 2x2 pixels of the source lie inside its region */
    kroStatusBitstreamEnd = -62,       /* the source ran out of bytes, or the destination of room */
    kroStatusBadHuffmanCode = -63,     /* no code matches the stream, or a value has no code */
    kroStatusBadHuffmanTable = -64,    /* an invalid table description, or a symbol without a code */
    kroStatusSegmentEnd = -112,        /* a segment of a code-block is damaged */
    kroStatusBadPassIndex = -113,      /* a code-block has no such pass or segment */
    kroStatusRunOverflow = -124,       /* a run would pass the end of the source or the destination */
    kroStatusNotAttached = -180,       /* a state that was never attached to a code-block */
    kroStatusBadStride = -182,         /* a matrix stride that is not a positive multiple of 8 */
    kroStatusSingularMatrix = -195,    /* the matrix has no usable pivot */
    kroStatusBadFrequencies = -197,    /* no symbol is used, or the frequencies add up to too much */
    kroStatusBadCodeLengths = -198,    /* code lengths that form no prefix code */
    kroStatusCodeTooLong = -199,       /* a code would need more than 32 bits */
    kroStatusScaledRoiTooSmall = -201, /* the resized region would be too small */

    kroStatusNoOperation = 1,         /* nothing was done */
    kroStatusMisaligned = 2,          /* done, but faster with pointers that are multiples of 16 */
    kroStatusDivideByZero = 6,        /* a divisor was 0: that entry is the largest value, the others are right */
    kroStatusCpuNotRecognised = 20,   /* an unknown processor: the variant was chosen from its features */
    kroStatusNoRoiIntersection = 29,  /* the region does not meet the image: nothing was written */
    kroStatusNoQuadIntersection = 30, /* the mapped source does not meet the region: nothing was written */
    kroStatusNeedMoreInput = 32,      /* the source ended: call again with more */
    kroStatusDestinationFull = 33,    /* the destination is full: call again with more room */
    kroStatusStreamEnd = 34,          /* the last block ended */
    kroStatusOddSize = 35,            /* the even part of an odd-sized image was converted */
    kroStatusNoCpuInfo = 36,          /* the processor does not identify itself */
    kroStatusCacheSizeUnknown = 37,   /* the processor does not tell its cache sizes */
    kroStatusAntialiasIgnored = 46,   /* this interpolation has no antialiasing */
    kroStatusOddLength = 48           /* the even part of an odd-length row was processed */
};

typedef struct {
    int32_t width, height;
} ImageSize;

typedef struct {
    int32_t x, y, width, height;
} ImageRect;

typedef struct {
    int32_t major, minor, subminor, build;
    char targetCode[4];  /* the processor variant in use: "q0" (any processor) to "q6" (AVX2) */
    const char *name;    /* the same in words */
    const char *version; /* fixed, as the date is: neither tells one copy of the library from another */
    const char *buildDate;
} LibVersionRecord;

#endif

/* Status values, codes and records that all of kelCV shares. */
#ifndef KELCV_TYPES_H
#define KELCV_TYPES_H

#include <stdint.h>

#if defined(__GNUC__)
#define KELCV_API __attribute__((visibility("default")))
#else
#define KELCV_API
#endif

#ifdef __cplusplus
extern "C" {
#endif

/* What a function returns: 0 for success; a positive value for a warning: the work is done, but look at the
   result; a negative one for an error: nothing is done, and unless the function's note says otherwise, no output
   is written. */
typedef int32_t KelResult;

enum {
  kelOk = 0,

  kelWarnNothingComputed = 1,   /* the mask selects no pixel, or no output was asked for */
  kelWarnDivByZero = 2,         /* a denominator was zero: the result is infinite or not a number */
  kelWarnSqrtNegative = 3,      /* used inside the library only */
  kelWarnSizeOverflow = 12,     /* the exact size exceeds 2^31-1; the value written has wrapped */
  kelWarnOutputFull = 33,       /* there were more results than the output array holds */
  kelWarnKernelAsymmetric = 38, /* the kernel was not symmetric: its first half was mirrored */
  kelWarnRoiOutside = 48,       /* part of the region lies outside the image and was not processed */

  kelErrBadArg = -5,             /* a code or number is not one the function accepts */
  kelErrSize = -6,               /* a size or count is below 1, not accepted, or not that of the record */
  kelErrEmptyRange = -7,         /* an upper bound lies below its lower bound */
  kelErrNullPtr = -8,            /* a required pointer is null */
  kelErrDivByZero = -10,         /* used inside the library only */
  kelErrOutOfRange = -11,        /* a point, count, tolerance or duration lies outside its range */
  kelErrContextMismatch = -13,   /* not the record that is needed; few functions notice, others may crash */
  kelErrMode = -14,              /* a mode or algorithm is not supported */
  kelErrStep = -16,              /* a step is shorter than a row, or is not positive */
  kelErrThreshold = -19,         /* a threshold is negative */
  kelErrMaskSize = -33,          /* a mask size is not accepted */
  kelErrAnchor = -34,            /* an anchor lies outside its kernel */
  kelErrNumChannels = -47,       /* a channel count is not supported (filters, masks of morphology, inpainting) */
  kelErrDivisorZero = -51,       /* the divisor of a separable filter is zero */
  kelErrChannelOfInterest = -52, /* the channel of interest is not 1, 2 or 3 */
  kelErrChannels = -53,          /* a channel count is not supported (corners, pyramids, reconstruction, speckles) */
  kelErrMetric = -56,            /* a weight of a distance transform is not positive */
  kelErrDataType = -59,          /* an element type is not accepted */
  kelErrStepMultiple = -108,     /* a step is not a multiple of the element size */
  kelErrBorder = -225,           /* a border word is not accepted */
  kelErrNorm = -229,             /* a norm is not accepted */
  kelErrFilterType = -230,       /* a derivative filter is not accepted */
  kelErrSizeTooLarge = -232,     /* a size, step or work buffer exceeds 2^31-1 */
  kelErrInPlace = -9998          /* the operation cannot write over its source */
};

/* The codes below are integers with named values, since callers combine or compute some of them. */

typedef int32_t KelDataKind; /* element type of an image */
enum {
  kelType1u = 0, /* one bit, packed */
  kelType8u = 1,
  kelType16u = 5,
  kelType16s = 7,
  kelType32s = 11,
  kelType32f = 13,
  kelType64f = 19
};

/* The pixels around a region, which filters need at its edges. One kind says how they are made; flags name the sides
   where they are read from memory instead, as far as the filter reaches: kelBorderReplicate | kelBorderInMemTop. With
   these, the tiles of a large image join without a seam, but for last bits; notes name the exceptions. No function
   takes kelBorderWrap or kelBorderMirrorEdge. */
typedef int32_t KelBorderKind;
enum {
  kelBorderReplicate = 1,  /* the nearest edge pixel: a a | a b c | c c */
  kelBorderWrap = 2,       /* the opposite edge:      b c | a b c | a b */
  kelBorderMirror = 3,     /* reflected, edge once:   c b | a b c | b a */
  kelBorderMirrorEdge = 4, /* reflected, edge twice:  b a | a b c | c b */
  kelBorderDefault = 5,    /* morphology: the value that never wins */
  kelBorderConst = 6,      /* a value given by the caller */

  kelBorderInMemTop = 16,
  kelBorderInMemBottom = 32,
  kelBorderInMemLeft = 64,
  kelBorderInMemRight = 128,
  kelBorderInMem = 240 /* all four sides; needs no kind */
};

typedef int32_t KelMaskCode; /* a fixed square mask */
enum { kelMask3x3 = 33, kelMask5x5 = 55 };

/* How values are summed up, distances measured and neighbours chosen. Canny edges take a KelGradientNorm, whose
   numbers mean something else. */
typedef int32_t KelNormKind;
enum {
  kelNormInf = 0, /* largest value; chessboard distance, 8 neighbours */
  kelNormL1 = 1,  /* sum of values; city-block distance, 4 neighbours */
  kelNormL2 = 2   /* root of the sum of squares; Euclidean distance */
};

typedef int32_t KelGradientNorm; /* how long a gradient is, for Canny edges */
enum {
  kelGradientNormL1 = 2, /* |dx| + |dy| */
  kelGradientNormL2 = 4  /* sqrt(dx*dx + dy*dy) */
};

typedef int32_t KelDiffFilterType; /* how derivatives are taken */
enum { kelDiffFilterSobel = 2, kelDiffFilterScharr = 5, kelDiffFilterCentral = 8 };

typedef struct KelSize {
  int32_t width, height;
} KelSize;

typedef struct KelSizeL {
  int64_t width, height;
} KelSizeL;

typedef struct KelPoint {
  int32_t x, y;
} KelPoint;

typedef struct KelPoint32f {
  float x, y;
} KelPoint32f;

typedef struct KelPointPolar {
  float rho, theta;
} KelPointPolar;

typedef struct KelRect {
  int32_t x, y, width, height;
} KelRect;

typedef struct KelLibVersion {
  int32_t major, minor, majorBuild;
  int32_t build;     /* revision; again in the version text, in hexadecimal */
  char targetCpu[4]; /* code of the instruction set the library was built for */
  const char* name;
  const char* version;
  const char* buildDate;
} KelLibVersion;

/* The library's version; the record is constant and never freed. */
KELCV_API const KelLibVersion* kelcvGetLibVersion(void);

#ifdef __cplusplus
}
#endif

#endif

/* Edges, straight lines, corners and peaks. */
#ifndef KELCV_FEATURES_H
#define KELCV_FEATURES_H

#include "kelcv/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- Edges, after Canny ---

   Images of 255 on edges and 0 elsewhere. An edge is a ridge of the gradient's length: thin, longer than highThreshold
   in one place at least, and longer than lowThreshold all along. Smooth noisy images before. Regions that need a buffer
   of 2 GiB or more take a function with an _L, but steps must stay below that even there. */

/* Finds the edges of an image, with derivatives of its own: Sobel 3x3 or 5x5, or Scharr 3x3. Borders are
   kelBorderReplicate or kelBorderConst, with any sides in memory, or kelBorderInMem. Edges are followed within the
   region, so they don't join across tiles. The result may overwrite the source. Steps shorter than a row are not
   refused. */
KELCV_API KelResult keliCannyBorderGetSize(KelSize roiSize, KelDiffFilterType filterType, KelMaskCode mask, int unused,
                                           int* pBufferSize);
KELCV_API KelResult keliCannyBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                           KelSize roiSize, KelDiffFilterType filterType, KelMaskCode mask,
                                           KelBorderKind borderType, uint8_t borderValue, float lowThreshold,
                                           float highThreshold, KelGradientNorm norm, uint8_t* pBuffer);

/* Finds the edges of an image of which you have the derivatives. The norm is kelGradientNormL1 where no other
   is given. The size queries serve both types. */
KELCV_API KelResult keliCannyGetSize(KelSize roiSize, int* pBufferSize);
KELCV_API KelResult keliCannyGetSize_L(KelSizeL roiSize, int64_t* pBufferSize);
KELCV_API KelResult keliCanny_16s8u_C1R(const int16_t* pSrcDx, int srcDxStep, const int16_t* pSrcDy, int srcDyStep,
                                        uint8_t* pDst, int dstStep, KelSize roiSize, float lowThreshold,
                                        float highThreshold, uint8_t* pBuffer);
KELCV_API KelResult keliCanny_32f8u_C1R(const float* pSrcDx, int srcDxStep, const float* pSrcDy, int srcDyStep,
                                        uint8_t* pDst, int dstStep, KelSize roiSize, float lowThreshold,
                                        float highThreshold, uint8_t* pBuffer);
KELCV_API KelResult keliCanny_16s8u_C1R_L(const int16_t* pSrcDx, int64_t srcDxStep, const int16_t* pSrcDy,
                                          int64_t srcDyStep, uint8_t* pDst, int64_t dstStep, KelSizeL roiSize,
                                          float lowThreshold, float highThreshold, KelGradientNorm norm,
                                          uint8_t* pBuffer);
KELCV_API KelResult keliCanny_32f8u_C1R_L(const float* pSrcDx, int64_t srcDxStep, const float* pSrcDy,
                                          int64_t srcDyStep, uint8_t* pDst, int64_t dstStep, KelSizeL roiSize,
                                          float lowThreshold, float highThreshold, KelGradientNorm norm,
                                          uint8_t* pBuffer);

/* --- Lines, after Hough ---

   A line is the distance rho from the first pixel and the angle theta of the way there: all (x, y) where
   x * cos(theta) + y * sin(theta) = rho. Every pixel that is not 0, of an edge image for instance, votes for the
   lines through it. delta is the distance between two lines that are told apart: one pixel and one degree
   (in radians) suit most images. Steps shorter than a row are not refused. */

/* The size of both functions' buffer. Returns kelWarnSizeOverflow if that is 2 GiB or more, which is too large. */
KELCV_API KelResult keliHoughLineGetSize_8u_C1R(KelSize roiSize, KelPointPolar delta, int maxLineCount, int* pBufSize);

/* Finds up to maxLineCount lines with more than `threshold` votes, and more than lines nearby. The one with most
   votes comes first. Returns kelWarnOutputFull if there were more of them. */
KELCV_API KelResult keliHoughLine_8u32f_C1R(const uint8_t* pSrc, int srcStep, KelSize roiSize, KelPointPolar delta,
                                            int threshold, KelPointPolar* pLine, int maxLineCount, int* pLineCount,
                                            uint8_t* pBuffer);

/* The same for lines from dstRoi[0] to dstRoi[1]. Angles in that array that lie outside of 0 to pi are changed. An
   empty window gives kelErrEmptyRange, and a count of 0 is written. */
KELCV_API KelResult keliHoughLine_Region_8u32f_C1R(const uint8_t* pSrc, int srcStep, KelSize roiSize,
                                                   KelPointPolar* pLine, KelPointPolar dstRoi[2], int maxLineCount,
                                                   int* pLineCount, KelPointPolar delta, int threshold,
                                                   uint8_t* pBuffer);

/* --- Line segments, after Hough ---

   Points vote in random order, though in the same one every time. A line with `threshold` votes is followed
   both ways over gaps of up to lineGap pixels, and is a segment if it extends lineLength pixels in x or y. Edges of
   photographs are ragged: a lineGap of about 10 suits them. Steps shorter than a row are not refused. */

typedef struct KelLineSegment {
  int32_t x1, y1, x2, y2;
} KelLineSegment;

/* The directions of the lines, for any number of images; it may be moved and copied. */
typedef struct KelHoughProbLineSpec KelHoughProbLineSpec;

/* The sizes of a spec and of a buffer. Returns kelWarnSizeOverflow if one is 2 GiB or more, which is too large. */
KELCV_API KelResult keliHoughProbLineGetSize_8u_C1R(KelSize roiSize, KelPointPolar delta, int* pSpecSize,
                                                    int* pBufSize);

/* Makes a spec for lines that are `delta` apart. The hint is of no consequence. */
KELCV_API KelResult keliHoughProbLineInit_8u32f_C1R(KelSize roiSize, KelPointPolar delta, int hint,
                                                    KelHoughProbLineSpec* pSpec);

/* Finds up to maxLineCount segments. Returns kelWarnOutputFull as soon as there is one more. */
KELCV_API KelResult keliHoughProbLine_8u32f_C1R(const uint8_t* pSrc, int srcStep, KelSize roiSize, int threshold,
                                                int lineLength, int lineGap, KelLineSegment* pLine, int maxLineCount,
                                                int* pLineCount, uint8_t* pBuffer, const KelHoughProbLineSpec* pSpec);

/* --- Corners, after Harris ---

   Every pixel gets scale * (det - k * trace * trace) of the matrix that the products of its derivatives form, summed
   over a window of avgWndSize x avgWndSize pixels: above zero at corners, below on edges; k is about 0.04.
   keliFindPeaks3x3_32f_C1R lists the peaks of both: for corners alone, set values below zero to 0 first. Derivatives
   are Sobel 3x3 or 5x5, Scharr 3x3 or central differences. Borders are kelBorderReplicate, kelBorderMirror or
   kelBorderConst, with any sides in memory, or kelBorderInMem. Steps shorter than a row are not refused. */

/* The size of the buffer; dataType is that of the source, kelType8u or kelType32f. */
KELCV_API KelResult keliHarrisCornerGetBufferSize(KelSize roiSize, KelMaskCode filterMask, int avgWndSize,
                                                  KelDataKind dataType, int numChannels, int* pBufferSize);

KELCV_API KelResult keliHarrisCorner_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep,
                                               KelSize roiSize, KelDiffFilterType filterType, KelMaskCode filterMask,
                                               int avgWndSize, float k, float scale, KelBorderKind borderType,
                                               uint8_t borderValue, uint8_t* pBuffer);
KELCV_API KelResult keliHarrisCorner_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                             KelDiffFilterType filterType, KelMaskCode filterMask, int avgWndSize,
                                             float k, float scale, KelBorderKind borderType, float borderValue,
                                             uint8_t* pBuffer);

/* Copies an image of features, but writes 0 where the source has a line and no corner: where the same matrix has
   trace * trace > threshold * det. No kelBorderMirror. */
KELCV_API KelResult keliLineSuppressionGetBufferSize(KelSize roiSize, KelMaskCode filterMask, int avgWndSize,
                                                     KelDataKind dataType, int numChannels, int* pBufferSize);
KELCV_API KelResult keliLineSuppression_8u_C1R(const uint8_t* pSrc, int srcStep, const uint8_t* pFeature,
                                               int featureStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                               KelDiffFilterType filterType, KelMaskCode filterMask, int avgWndSize,
                                               float threshold, KelBorderKind borderType, uint8_t borderValue,
                                               uint8_t* pBuffer);

/* --- Eigenvalues ---

   Those of the matrix that the products of a pixel's derivatives form, averaged over a window of 3x3 or 5x5 pixels:
   both are large at corners, one on edges. Derivatives are Sobel 3x3 or 5x5, or Scharr 3x3 (apertureSize is 3 or 5).
   Borders are kelBorderReplicate, kelBorderMirror or kelBorderConst, with any sides in memory, or kelBorderInMem;
   functions without a border argument replicate. Sides in memory serve the derivatives alone: let tiles overlap by half
   a window on each side, and drop what overlaps. The result may overwrite the source.

   The products are divided by 4080 (16 * 255), with Sobel 5x5 by 65280 (256 * 255), and with Scharr by 6661. */

typedef int32_t KelEigenKernelType;
enum {
  kelEigenKernelSobel = 0,
  kelEigenKernelScharr = 1,
  kelEigenKernelSobelNegX = 2 /* the vectors are mirrored: their x grows to the left */
};

/* Six floats for each pixel: the larger eigenvalue, the smaller one, x and y of the first one's vector and of the
   second one's. All are 0 where the smaller one is next to nothing: below about 0.001, or on an edge along x or y
   below a thousandth of the larger one. Vectors along x and y are always (0, 1) and (1, 0), in this order, even
   where the image changes more along x. */
KELCV_API KelResult keliEigenValsVecsGetBufferSize_8u32f_C1R(KelSize roiSize, int apertureSize, int avgWindow,
                                                             int* pBufferSize);
KELCV_API KelResult keliEigenValsVecsGetBufferSize_32f_C1R(KelSize roiSize, int apertureSize, int avgWindow,
                                                           int* pBufferSize);
KELCV_API KelResult keliEigenValsVecs_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pEigenVV, int eigStep,
                                                KelSize roiSize, KelEigenKernelType kernType, int apertureSize,
                                                int avgWindow, uint8_t* pBuffer);
KELCV_API KelResult keliEigenValsVecs_32f_C1R(const float* pSrc, int srcStep, float* pEigenVV, int eigStep,
                                              KelSize roiSize, KelEigenKernelType kernType, int apertureSize,
                                              int avgWindow, uint8_t* pBuffer);
KELCV_API KelResult keliEigenValsVecsBorder_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pEigenVV, int eigStep,
                                                      KelSize roiSize, KelEigenKernelType kernType, int apertureSize,
                                                      int avgWindow, KelBorderKind borderType, uint8_t borderValue,
                                                      uint8_t* pBuffer);
KELCV_API KelResult keliEigenValsVecsBorder_32f_C1R(const float* pSrc, int srcStep, float* pEigenVV, int eigStep,
                                                    KelSize roiSize, KelEigenKernelType kernType, int apertureSize,
                                                    int avgWindow, KelBorderKind borderType, float borderValue,
                                                    uint8_t* pBuffer);

/* The smaller eigenvalue alone. */
KELCV_API KelResult keliMinEigenValGetBufferSize_8u32f_C1R(KelSize roiSize, int apertureSize, int avgWindow,
                                                           int* pBufferSize);
KELCV_API KelResult keliMinEigenValGetBufferSize_32f_C1R(KelSize roiSize, int apertureSize, int avgWindow,
                                                         int* pBufferSize);
KELCV_API KelResult keliMinEigenVal_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pMinEigenVal, int minValStep,
                                              KelSize roiSize, KelEigenKernelType kernType, int apertureSize,
                                              int avgWindow, uint8_t* pBuffer);
KELCV_API KelResult keliMinEigenVal_32f_C1R(const float* pSrc, int srcStep, float* pMinEigenVal, int minValStep,
                                            KelSize roiSize, KelEigenKernelType kernType, int apertureSize,
                                            int avgWindow, uint8_t* pBuffer);
KELCV_API KelResult keliMinEigenValBorder_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pMinEigenVal,
                                                    int minValStep, KelSize roiSize, KelEigenKernelType kernType,
                                                    int apertureSize, int avgWindow, KelBorderKind borderType,
                                                    uint8_t borderValue, uint8_t* pBuffer);
KELCV_API KelResult keliMinEigenValBorder_32f_C1R(const float* pSrc, int srcStep, float* pMinEigenVal, int minValStep,
                                                  KelSize roiSize, KelEigenKernelType kernType, int apertureSize,
                                                  int avgWindow, KelBorderKind borderType, float borderValue,
                                                  uint8_t* pBuffer);

/* --- Corners by the segment test (FAST) ---

   A pixel is a corner if N neighbouring pixels of the circle around it are all brighter than itself by more than a
   threshold, or all darker. N is more than half of the circle, which has 8, 12, 16, 28, 40 or 52 pixels for a
   radius of 1, 2, 3, 5, 7 or 9. The usual choice is a radius of 3 with N = 9. Steps shorter than a row are not
   refused. */

typedef int32_t KelFastNOption;
enum {
  kelFastNOrientation = 1, /* tell the direction in which it is bright, as one of up to 64 bins */
  kelFastNNms = 2,         /* drop corners next to one with a higher score; needs kelFastNScore */
  kelFastNCorners = 4,     /* always needed */
  kelFastNScore = 0x20     /* tell the lowest threshold at which it is no corner */
};

/* What to look for, for any number of images of one size; it may be moved and copied. */
typedef struct KelFastNSpec KelFastNSpec;

KELCV_API KelResult keliFastNGetSize(KelSize srcSize, int circleRadius, int N, int orientationBins,
                                     KelFastNOption option, KelDataKind dataType, int nChannel, int* pSpecSize);
KELCV_API KelResult keliFastNInit(KelSize srcSize, int circleRadius, int N, int orientationBins, KelFastNOption option,
                                  float threshold, KelDataKind dataType, int nChannel, KelFastNSpec* pSpec);

/* What the map of corners holds; 0 where there is none. */
enum {
  kelFastNBin = 0x3f,          /* these bits are the bin of the direction, or 0 */
  kelFastNBrightGround = 0x40, /* the circle is brighter than the corner */
  kelFastNDarkGround = 0x80    /* it is darker */
};

/* Draws a map of the corners in a region of an image. pSrc is the first pixel of the whole image; the region begins at
   roiOffset. The maps begin with the first pixel of the region that lies in the image; for a part that does not, the
   call returns kelWarnRoiOutside and leaves them alone. */
KELCV_API KelResult keliFastNGetBufferSize(const KelFastNSpec* pSpec, KelSize roiSize, int* pBufferSize);
KELCV_API KelResult keliFastN_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDstCorner, int dstCornerStep,
                                     uint8_t* pDstScore, int dstScoreStep, int* pNumCorner, KelPoint roiOffset,
                                     KelSize roiSize, const KelFastNSpec* pSpec, uint8_t* pBuffer);

typedef struct KelFastNCorner {
  int32_t x, y;
  int32_t cornerType;  /* 0 on bright ground, 1 on dark ground */
  int32_t orientation; /* the bin, or -1 */
  float angle;         /* in degrees: 0 is to the left, 90 is below; or -1 */
  float score;         /* or -1 */
} KelFastNCorner;

/* Lists the first maxLen corners of such maps, row by row. The count is that of all, and may be larger. */
KELCV_API KelResult keliFastN2DToVec_8u(const uint8_t* pSrcCorner, int srcCornerStep, const uint8_t* pSrcScore,
                                        int srcScoreStep, KelFastNCorner* pDst, KelSize roiSize, int maxLen,
                                        int* pNumCorner, const KelFastNSpec* pSpec);

/* --- Peaks ---

   Lists the pixels whose magnitude exceeds a threshold and that are extreme among their neighbours: 8 of them with
   kelNormInf, 4 with kelNormL1. Pixels above zero must be maxima, others minima; equal neighbours are peaks
   together. The outermost `border` rows and columns, one at least, hold none. The search ends with maxPeakCount. */

KELCV_API KelResult keliFindPeaks3x3GetBufferSize_32f_C1R(int roiWidth, int* pBufferSize);
KELCV_API KelResult keliFindPeaks3x3GetBufferSize_32s_C1R(int roiWidth, int* pBufferSize);
KELCV_API KelResult keliFindPeaks3x3_32f_C1R(const float* pSrc, int srcStep, KelSize roiSize, float threshold,
                                             KelPoint* pPeak, int maxPeakCount, int* pPeakCount, KelNormKind norm,
                                             int border, uint8_t* pBuffer);
KELCV_API KelResult keliFindPeaks3x3_32s_C1R(const int32_t* pSrc, int srcStep, KelSize roiSize, int threshold,
                                             KelPoint* pPeak, int maxPeakCount, int* pPeakCount, KelNormKind norm,
                                             int border, uint8_t* pBuffer);

#ifdef __cplusplus
}
#endif

#endif

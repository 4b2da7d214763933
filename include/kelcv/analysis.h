/* Accumulating, differencing and modelling frames; integral images; Haar classifiers. */
#ifndef KELCV_ANALYSIS_H
#define KELCV_ANALYSIS_H

#include "kelcv/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- Integral images ---

   A straight integral image has one row and one column more than its source: element [r][c] is val plus
   the sum of the pixels above row r and left of column c, so four elements give the sum of any rectangle.
   A tilted one has two more of each and does the same for rectangles at 45 degrees. The Sqr forms write
   a second image that sums squares. 32-bit integer sums wrap. */

KELCV_API KelResult keliIntegral_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize);
KELCV_API KelResult keliIntegral_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                           float val);
KELCV_API KelResult keliIntegral_8u32s_C1R(const uint8_t* pSrc, int srcStep, int32_t* pDst, int dstStep,
                                           KelSize roiSize, int val);
KELCV_API KelResult keliSqrIntegral_8u32f64f_C1R(const uint8_t* pSrc, int srcStep, float* pSum, int sumStep,
                                                 double* pSqr, int sqrStep, KelSize roiSize, float val, double valSqr);
KELCV_API KelResult keliSqrIntegral_8u32s64f_C1R(const uint8_t* pSrc, int srcStep, int32_t* pSum, int sumStep,
                                                 double* pSqr, int sqrStep, KelSize roiSize, int val, double valSqr);
KELCV_API KelResult keliSqrIntegral_8u32s_C1R(const uint8_t* pSrc, int srcStep, int32_t* pSum, int sumStep,
                                              int32_t* pSqr, int sqrStep, KelSize roiSize, int val, int valSqr);
KELCV_API KelResult keliTiltedIntegral_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep,
                                                 KelSize roiSize, float val);
KELCV_API KelResult keliTiltedIntegral_8u32s_C1R(const uint8_t* pSrc, int srcStep, int32_t* pDst, int dstStep,
                                                 KelSize roiSize, int val);
KELCV_API KelResult keliTiltedSqrIntegral_8u32f64f_C1R(const uint8_t* pSrc, int srcStep, float* pTilt, int tiltStep,
                                                       double* pSqr, int sqrStep, KelSize roiSize, float val,
                                                       double valSqr);
KELCV_API KelResult keliTiltedSqrIntegral_8u32s64f_C1R(const uint8_t* pSrc, int srcStep, int32_t* pTilt, int tiltStep,
                                                       double* pSqr, int sqrStep, KelSize roiSize, int val,
                                                       double valSqr);
KELCV_API KelResult keliTiltedSqrIntegral_8u32s_C1R(const uint8_t* pSrc, int srcStep, int32_t* pTilt, int tiltStep,
                                                    int32_t* pSqr, int sqrStep, KelSize roiSize, int val, int valSqr);

/* --- Deviation in a window ---

   For every pixel the standard deviation of the source in the window `rect`, whose offset counts from that
   pixel; from integral images of the source and of its squares, both with offset 0 or any other. The tilted
   forms take a window at 45 degrees, x and width running down to the right, y and height down to the left.
   The Sfs forms multiply the result by 2^-scaleFactor and round it. */

KELCV_API KelResult keliRectStdDev_32f_C1R(const float* pSum, int sumStep, const double* pSqr, int sqrStep, float* pDst,
                                           int dstStep, KelSize roiSize, KelRect rect);
KELCV_API KelResult keliRectStdDev_32s32f_C1R(const int32_t* pSum, int sumStep, const double* pSqr, int sqrStep,
                                              float* pDst, int dstStep, KelSize roiSize, KelRect rect);
KELCV_API KelResult keliRectStdDev_32s_C1RSfs(const int32_t* pSum, int sumStep, const int32_t* pSqr, int sqrStep,
                                              int32_t* pDst, int dstStep, KelSize roiSize, KelRect rect,
                                              int scaleFactor);
KELCV_API KelResult keliTiltedRectStdDev_32f_C1R(const float* pSum, int sumStep, const double* pSqr, int sqrStep,
                                                 float* pDst, int dstStep, KelSize roiSize, KelRect rect);
KELCV_API KelResult keliTiltedRectStdDev_32s32f_C1R(const int32_t* pSum, int sumStep, const double* pSqr, int sqrStep,
                                                    float* pDst, int dstStep, KelSize roiSize, KelRect rect);
KELCV_API KelResult keliTiltedRectStdDev_32s_C1RSfs(const int32_t* pSum, int sumStep, const int32_t* pSqr, int sqrStep,
                                                    int32_t* pDst, int dstStep, KelSize roiSize, KelRect rect,
                                                    int scaleFactor);

/* --- Haar classifiers ---

   A record holds `length` weak classifiers. Classifier i owns pNum[i] rectangles inside the detection
   window, with a weight each; its weighted sum of pixels, compared with its threshold, adds pVal1 (below)
   or pVal2 to a pixel's score. 32f records hold floats, 32s records integers, for integral images of the
   same type. A record takes as many bytes as keliHaarClassifierGetSize reports and must not be moved. */

typedef struct KelHaarClassifier KelHaarClassifier;

KELCV_API KelResult keliHaarClassifierGetSize(KelDataKind dataType, KelSize roiSize, const int32_t* pNum, int length,
                                              int32_t* pSize);
KELCV_API KelResult keliHaarClassifierInit_32f(KelHaarClassifier* pState, const KelRect* pFeature, const float* pWeight,
                                               const float* pThreshold, const float* pVal1, const float* pVal2,
                                               const int32_t* pNum, int length);
KELCV_API KelResult keliHaarClassifierInit_32s(KelHaarClassifier* pState, const KelRect* pFeature,
                                               const int32_t* pWeight, const int32_t* pThreshold, const int32_t* pVal1,
                                               const int32_t* pVal2, const int32_t* pNum, int length);
KELCV_API KelResult keliTiltedHaarClassifierInit_32f(KelHaarClassifier* pState, const KelRect* pFeature,
                                                     const float* pWeight, const float* pThreshold, const float* pVal1,
                                                     const float* pVal2, const int32_t* pNum, int length);
KELCV_API KelResult keliTiltedHaarClassifierInit_32s(KelHaarClassifier* pState, const KelRect* pFeature,
                                                     const int32_t* pWeight, const int32_t* pThreshold,
                                                     const int32_t* pVal1, const int32_t* pVal2, const int32_t* pNum,
                                                     int length);

/* Turns the classifiers that pMask selects, a byte for each in the order given to Init, by 45 degrees: with
   flag their rectangles hang down from their first corner, without it they rise from the corner below.
   Once for each record. */
KELCV_API KelResult keliTiltHaarFeatures_32f(const uint8_t* pMask, int flag, KelHaarClassifier* pState);
KELCV_API KelResult keliTiltHaarFeatures_32s(const uint8_t* pMask, int flag, KelHaarClassifier* pState);

/* The size of the detection window that the record's rectangles span. */
KELCV_API KelResult keliGetHaarClassifierSize_32f(const KelHaarClassifier* pState, KelSize* pSize);
KELCV_API KelResult keliGetHaarClassifierSize_32s(const KelHaarClassifier* pState, KelSize* pSize);

/* Sets pMask to 0 wherever the window that begins at the pixel scores below the threshold, and writes how
   many pixels are left to pPositive; pixels whose mask is 0 are not looked at. pNorm holds a factor for the
   classifiers' thresholds, usually the deviation in the window. The Mixed forms read the turned classifiers
   from a tilted integral image; the others write into the record. */
KELCV_API KelResult keliApplyHaarClassifier_32f_C1R(const float* pSrc, int srcStep, const float* pNorm, int normStep,
                                                    uint8_t* pMask, int maskStep, KelSize roiSize, int32_t* pPositive,
                                                    float threshold, KelHaarClassifier* pState);
KELCV_API KelResult keliApplyHaarClassifier_32s32f_C1R(const int32_t* pSrc, int srcStep, const float* pNorm,
                                                       int normStep, uint8_t* pMask, int maskStep, KelSize roiSize,
                                                       int32_t* pPositive, float threshold, KelHaarClassifier* pState);
KELCV_API KelResult keliApplyHaarClassifier_32s_C1RSfs(const int32_t* pSrc, int srcStep, const int32_t* pNorm,
                                                       int normStep, uint8_t* pMask, int maskStep, KelSize roiSize,
                                                       int32_t* pPositive, int threshold, KelHaarClassifier* pState,
                                                       int scaleFactor);
KELCV_API KelResult keliApplyMixedHaarClassifier_32f_C1R(const float* pSrc, int srcStep, const float* pTilt,
                                                         int tiltStep, const float* pNorm, int normStep, uint8_t* pMask,
                                                         int maskStep, KelSize roiSize, int32_t* pPositive,
                                                         float threshold, const KelHaarClassifier* pState);
KELCV_API KelResult keliApplyMixedHaarClassifier_32s32f_C1R(const int32_t* pSrc, int srcStep, const int32_t* pTilt,
                                                            int tiltStep, const float* pNorm, int normStep,
                                                            uint8_t* pMask, int maskStep, KelSize roiSize,
                                                            int32_t* pPositive, float threshold,
                                                            const KelHaarClassifier* pState);
KELCV_API KelResult keliApplyMixedHaarClassifier_32s_C1RSfs(const int32_t* pSrc, int srcStep, const int32_t* pTilt,
                                                            int tiltStep, const int32_t* pNorm, int normStep,
                                                            uint8_t* pMask, int maskStep, KelSize roiSize,
                                                            int32_t* pPositive, int threshold,
                                                            const KelHaarClassifier* pState, int scaleFactor);

#ifdef __cplusplus
}
#endif

#endif

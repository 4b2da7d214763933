/* Accumulating, differencing and modelling frames; integral images; Haar classifiers. */
#ifndef KELCV_ANALYSIS_H
#define KELCV_ANALYSIS_H

#include "kelcv/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- Accumulators: frames gathered in an image of floats, everywhere or where a mask is not 0 (IMR) --- */

/* pSrcDst += pSrc */
KELCV_API KelResult keliAdd_8u32f_C1IR(const uint8_t* pSrc, int srcStep, float* pSrcDst, int srcDstStep,
                                       KelSize roiSize);
KELCV_API KelResult keliAdd_8u32f_C1IMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                        float* pSrcDst, int srcDstStep, KelSize roiSize);
KELCV_API KelResult keliAdd_16u32f_C1IR(const uint16_t* pSrc, int srcStep, float* pSrcDst, int srcDstStep,
                                        KelSize roiSize);
KELCV_API KelResult keliAdd_16u32f_C1IMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                         float* pSrcDst, int srcDstStep, KelSize roiSize);
KELCV_API KelResult keliAdd_32f_C1IMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                      float* pSrcDst, int srcDstStep, KelSize roiSize);

/* pSrcDst += pSrc * pSrc */
KELCV_API KelResult keliAddSquare_8u32f_C1IR(const uint8_t* pSrc, int srcStep, float* pSrcDst, int srcDstStep,
                                             KelSize roiSize);
KELCV_API KelResult keliAddSquare_8u32f_C1IMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                              float* pSrcDst, int srcDstStep, KelSize roiSize);
KELCV_API KelResult keliAddSquare_16u32f_C1IR(const uint16_t* pSrc, int srcStep, float* pSrcDst, int srcDstStep,
                                              KelSize roiSize);
KELCV_API KelResult keliAddSquare_16u32f_C1IMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                               float* pSrcDst, int srcDstStep, KelSize roiSize);
KELCV_API KelResult keliAddSquare_32f_C1IR(const float* pSrc, int srcStep, float* pSrcDst, int srcDstStep,
                                           KelSize roiSize);
KELCV_API KelResult keliAddSquare_32f_C1IMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                            float* pSrcDst, int srcDstStep, KelSize roiSize);

/* pSrcDst += pSrc1 * pSrc2 */
KELCV_API KelResult keliAddProduct_8u32f_C1IR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                              float* pSrcDst, int srcDstStep, KelSize roiSize);
KELCV_API KelResult keliAddProduct_8u32f_C1IMR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                               const uint8_t* pMask, int maskStep, float* pSrcDst, int srcDstStep,
                                               KelSize roiSize);
KELCV_API KelResult keliAddProduct_16u32f_C1IR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                               float* pSrcDst, int srcDstStep, KelSize roiSize);
KELCV_API KelResult keliAddProduct_16u32f_C1IMR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2,
                                                int src2Step, const uint8_t* pMask, int maskStep, float* pSrcDst,
                                                int srcDstStep, KelSize roiSize);
KELCV_API KelResult keliAddProduct_32f_C1IR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                            float* pSrcDst, int srcDstStep, KelSize roiSize);
KELCV_API KelResult keliAddProduct_32f_C1IMR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                             const uint8_t* pMask, int maskStep, float* pSrcDst, int srcDstStep,
                                             KelSize roiSize);

/* A running average: pSrcDst += (pSrc - pSrcDst) * alpha. The larger alpha, from 0 to 1, the sooner it
   forgets old frames. */
KELCV_API KelResult keliAddWeighted_8u32f_C1IR(const uint8_t* pSrc, int srcStep, float* pSrcDst, int srcDstStep,
                                               KelSize roiSize, float alpha);
KELCV_API KelResult keliAddWeighted_8u32f_C1IMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                                float* pSrcDst, int srcDstStep, KelSize roiSize, float alpha);
KELCV_API KelResult keliAddWeighted_16u32f_C1IR(const uint16_t* pSrc, int srcStep, float* pSrcDst, int srcDstStep,
                                                KelSize roiSize, float alpha);
KELCV_API KelResult keliAddWeighted_16u32f_C1IMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                                 float* pSrcDst, int srcDstStep, KelSize roiSize, float alpha);
KELCV_API KelResult keliAddWeighted_32f_C1IR(const float* pSrc, int srcStep, float* pSrcDst, int srcDstStep,
                                             KelSize roiSize, float alpha);
KELCV_API KelResult keliAddWeighted_32f_C1IMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                              float* pSrcDst, int srcDstStep, KelSize roiSize, float alpha);

/* pDst = pSrc1 * alpha + pSrc2 * (1 - alpha); pDst may be one of the sources. */
KELCV_API KelResult keliAddWeighted_32f_C1R(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                            float* pDst, int dstStep, KelSize roiSize, float alpha);

/* --- Absolute differences --- */

/* pDst = |pSrc1 - pSrc2|; pDst may be one of the sources. */
KELCV_API KelResult keliAbsDiff_8u_C1R(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                       uint8_t* pDst, int dstStep, KelSize roiSize);
KELCV_API KelResult keliAbsDiff_8u_C3R(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                       uint8_t* pDst, int dstStep, KelSize roiSize);
KELCV_API KelResult keliAbsDiff_16u_C1R(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                        uint16_t* pDst, int dstStep, KelSize roiSize);
KELCV_API KelResult keliAbsDiff_32f_C1R(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step, float* pDst,
                                        int dstStep, KelSize roiSize);

/* pDst = |pSrc - value|, in place or not. The value is first brought into the range of the pixels. */
KELCV_API KelResult keliAbsDiffC_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                        int value);
KELCV_API KelResult keliAbsDiffC_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                         KelSize roiSize, int value);
KELCV_API KelResult keliAbsDiffC_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                         float value);

/* --- Motion history --- */

/* Keeps in pMHI when each pixel last moved: where the silhouette pSil is not 0 it becomes `timestamp`, and
   0 where the last motion was before timestamp - duration. Any unit of time will do. Returns
   kelErrOutOfRange if the duration is negative. */
KELCV_API KelResult keliUpdateMotionHistory_8u32f_C1IR(const uint8_t* pSil, int silStep, float* pMHI, int mhiStep,
                                                       KelSize roiSize, float timestamp, float duration);
KELCV_API KelResult keliUpdateMotionHistory_16u32f_C1IR(const uint16_t* pSil, int silStep, float* pMHI, int mhiStep,
                                                        KelSize roiSize, float timestamp, float duration);
KELCV_API KelResult keliUpdateMotionHistory_32f_C1IR(const float* pSil, int silStep, float* pMHI, int mhiStep,
                                                     KelSize roiSize, float timestamp, float duration);

/* --- Background model: learns a colour video and marks what moves in it ---

   Steps shorter than a row are not refused. */

/* How a model learns and judges. It remembers several colours for each pixel, each with a weight, the share
   of time that it was seen, and a variance. Variances are in squared grey levels; distances are squared too
   and count in variances. The values in brackets suit a fixed camera and are a good start. */
typedef struct KelFGMMModel {
  uint32_t historyFrames;    /* how many frames back it remembers [500]; see backgroundWeight */
  int32_t gaussInUse;        /* colours for each pixel [5], at most those given to Init; 3 are faster and do
                                where nothing flickers */
  float varianceInit;        /* of a colour seen for the first time [30] */
  float varianceMin;         /* raise it if noise is marked [10] */
  float varianceMax;         /* lower it if things of nearly the background's colour are missed [100] */
  float backgroundDistance;  /* a pixel so near to a background colour is background [16, four deviations] */
  float backgroundWeight;    /* the share of time that the background is seen [0.9]. A thing that has stopped
                                becomes background after some historyFrames * (1 - backgroundWeight) frames */
  float matchDistance;       /* a pixel so near to a colour is taken for it, else it is a new one [12] */
  float decayPrior;          /* how fast colours that are no longer seen are forgotten [0.05]; 0: never */
  uint8_t shadowLabel;       /* what marks a shadow in the mask [127] */
  uint8_t shadowOn;          /* 0: shadows are marked like the things that cast them, which is faster */
  float shadowBrightnessMin; /* the darkest shadow, as a share of the background's brightness [0.5] */
} KelFGMMModel;

/* A model, in memory of the caller's: at any address, but not to be moved or copied. */
typedef struct KelFGMMState KelFGMMState;

/* Writes how many bytes a model needs for a region and for up to maxGauss colours in each pixel. Returns
   kelErrSizeTooLarge where that is 2 GiB or more. */
KELCV_API KelResult keliFGMMGetBufferSize_8u_C3R(KelSize roiSize, int maxGauss, int* pSize);

/* Starts a model that has seen nothing. */
KELCV_API KelResult keliFGMMInit_8u_C3R(KelSize roiSize, int maxGauss, const KelFGMMModel* pModel,
                                        KelFGMMState* pState);

/* Learns the next frame and writes its mask: 0 for background, 255 for what is new, or shadowLabel. learnRate
   is the frame's share in what is remembered, 0 to 1. If negative, it follows from historyFrames, but early frames
   count for more, and what stands still for a few of them becomes background: pass 1.0 / historyFrames where things
   move from the start. In the first frame everything is new, or a shadow if shadowOn is set. pModel replaces the
   parameters from this frame on, or is null. Returns kelErrSize if the region has more pixels than the model, and
   kelErrBadArg if gaussInUse exceeds the maximum. */
KELCV_API KelResult keliFGMMForeground_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                              KelSize roiSize, KelFGMMState* pState, const KelFGMMModel* pModel,
                                              double learnRate);

/* Writes the scene as the model knows it, without what moves; black where it has seen nothing. */
KELCV_API KelResult keliFGMMBackground_8u_C3R(uint8_t* pDst, int dstStep, KelSize roiSize, const KelFGMMState* pState);

/* --- Integral images ---

   A straight integral image has one row and one column more than its source: element [r][c] is val plus
   the sum of the pixels above row r and left of column c, so four elements give the sum of any rectangle.
   A tilted one has two more of each and does the same for rectangles at 45 degrees. The Sqr forms write
   a second image that sums squares. 32-bit integer sums wrap, and rectangles come out right all the same;
   float sums are rounded from 2^24 on, which a photograph exceeds: for deviations and Haar classifiers of 8-bit
   images take the 32s forms. */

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

   For every pixel the standard deviation of the source in the window `rect`, whose offset counts from that pixel, and
   which must lie inside the source; from integral images of the source and of its squares, both with offset 0 or any
   other. The tilted forms take a window at 45 degrees, x and width running down to the right, y and height down to the
   left. The Sfs forms multiply the result by 2^-scaleFactor and round it. */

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

   A record holds `length` weak classifiers. Classifier i owns pNum[i] rectangles inside the detection window, with a
   weight each; its weighted sum of pixels, compared with its threshold, adds pVal1 (below) or pVal2 to a pixel's score.
   32f records hold floats, for the functions named 32f and 32s32f; 32s records hold integers, for those named 32s. A
   record takes as many bytes as keliHaarClassifierGetSize reports and must not be moved. */

typedef struct KelHaarClassifier KelHaarClassifier;

KELCV_API KelResult keliHaarClassifierGetSize(KelDataKind dataType, KelSize roiSize, const int32_t* pNum, int length,
                                              int* pSize);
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

/* Sets pMask to 0 wherever the window that begins at the pixel scores below the threshold, and writes how many pixels
   are left to pPositive. Pixels whose mask is 0 are skipped; let it be 0 where the window would leave the image.
   pNorm holds a factor for the classifiers' thresholds, usually the deviation in the window. The Mixed forms read the
   turned classifiers from a tilted integral image; the others write into the record. With Sfs the weighted sums are
   multiplied by 2^-scaleFactor, for factors from -63 to 0. */
KELCV_API KelResult keliApplyHaarClassifier_32f_C1R(const float* pSrc, int srcStep, const float* pNorm, int normStep,
                                                    uint8_t* pMask, int maskStep, KelSize roiSize, int* pPositive,
                                                    float threshold, KelHaarClassifier* pState);
KELCV_API KelResult keliApplyHaarClassifier_32s32f_C1R(const int32_t* pSrc, int srcStep, const float* pNorm,
                                                       int normStep, uint8_t* pMask, int maskStep, KelSize roiSize,
                                                       int* pPositive, float threshold, KelHaarClassifier* pState);
KELCV_API KelResult keliApplyHaarClassifier_32s_C1RSfs(const int32_t* pSrc, int srcStep, const int32_t* pNorm,
                                                       int normStep, uint8_t* pMask, int maskStep, KelSize roiSize,
                                                       int* pPositive, int threshold, KelHaarClassifier* pState,
                                                       int scaleFactor);
KELCV_API KelResult keliApplyMixedHaarClassifier_32f_C1R(const float* pSrc, int srcStep, const float* pTilt,
                                                         int tiltStep, const float* pNorm, int normStep, uint8_t* pMask,
                                                         int maskStep, KelSize roiSize, int* pPositive, float threshold,
                                                         const KelHaarClassifier* pState);
KELCV_API KelResult keliApplyMixedHaarClassifier_32s32f_C1R(const int32_t* pSrc, int srcStep, const int32_t* pTilt,
                                                            int tiltStep, const float* pNorm, int normStep,
                                                            uint8_t* pMask, int maskStep, KelSize roiSize,
                                                            int* pPositive, float threshold,
                                                            const KelHaarClassifier* pState);
KELCV_API KelResult keliApplyMixedHaarClassifier_32s_C1RSfs(const int32_t* pSrc, int srcStep, const int32_t* pTilt,
                                                            int tiltStep, const int32_t* pNorm, int normStep,
                                                            uint8_t* pMask, int maskStep, KelSize roiSize,
                                                            int* pPositive, int threshold,
                                                            const KelHaarClassifier* pState, int scaleFactor);

#ifdef __cplusplus
}
#endif

#endif

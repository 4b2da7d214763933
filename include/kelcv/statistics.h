/* Mean, deviation, extrema and norms of images. */
#ifndef KELCV_STATISTICS_H
#define KELCV_STATISTICS_H

#include "kelcv/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* The mean of the pixels that the mask selects; 0 if it selects none. */
KELCV_API KelResult keliMean_8u_C1MR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                     KelSize roiSize, double* pMean);
KELCV_API KelResult keliMean_16u_C1MR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                      KelSize roiSize, double* pMean);
KELCV_API KelResult keliMean_32f_C1MR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                      KelSize roiSize, double* pMean);
KELCV_API KelResult keliMean_8u_C3CMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                      KelSize roiSize, int coi, double* pMean);
KELCV_API KelResult keliMean_16u_C3CMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                       KelSize roiSize, int coi, double* pMean);
KELCV_API KelResult keliMean_32f_C3CMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                       KelSize roiSize, int coi, double* pMean);

/* The mean and the standard deviation (of the whole population: divided by n, not n - 1) of all pixels
   or of those selected, then 0 and 0 if there are none. Either output may be null. */
KELCV_API KelResult keliMean_StdDev_8u_C1R(const uint8_t* pSrc, int srcStep, KelSize roiSize, double* pMean,
                                           double* pStdDev);
KELCV_API KelResult keliMean_StdDev_16u_C1R(const uint16_t* pSrc, int srcStep, KelSize roiSize, double* pMean,
                                            double* pStdDev);
KELCV_API KelResult keliMean_StdDev_32f_C1R(const float* pSrc, int srcStep, KelSize roiSize, double* pMean,
                                            double* pStdDev);
KELCV_API KelResult keliMean_StdDev_8u_C3CR(const uint8_t* pSrc, int srcStep, KelSize roiSize, int coi, double* pMean,
                                            double* pStdDev);
KELCV_API KelResult keliMean_StdDev_16u_C3CR(const uint16_t* pSrc, int srcStep, KelSize roiSize, int coi, double* pMean,
                                             double* pStdDev);
KELCV_API KelResult keliMean_StdDev_32f_C3CR(const float* pSrc, int srcStep, KelSize roiSize, int coi, double* pMean,
                                             double* pStdDev);
KELCV_API KelResult keliMean_StdDev_8u_C1MR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                            KelSize roiSize, double* pMean, double* pStdDev);
KELCV_API KelResult keliMean_StdDev_16u_C1MR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                             KelSize roiSize, double* pMean, double* pStdDev);
KELCV_API KelResult keliMean_StdDev_32f_C1MR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                             KelSize roiSize, double* pMean, double* pStdDev);
KELCV_API KelResult keliMean_StdDev_8u_C3CMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                             KelSize roiSize, int coi, double* pMean, double* pStdDev);
KELCV_API KelResult keliMean_StdDev_16u_C3CMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                              KelSize roiSize, int coi, double* pMean, double* pStdDev);
KELCV_API KelResult keliMean_StdDev_32f_C3CMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                              KelSize roiSize, int coi, double* pMean, double* pStdDev);

/* The smallest and the largest value, and where they stand first: in the topmost row that holds them,
   the leftmost place. Any output may be null. A mask that selects no pixel gives zeros and
   kelWarnNothingComputed, and so does one whose call asks for nothing. */
KELCV_API KelResult keliMinMaxIndx_8u_C1R(const uint8_t* pSrc, int srcStep, KelSize roiSize, float* pMinVal,
                                          float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex);
KELCV_API KelResult keliMinMaxIndx_16u_C1R(const uint16_t* pSrc, int srcStep, KelSize roiSize, float* pMinVal,
                                           float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex);
KELCV_API KelResult keliMinMaxIndx_32f_C1R(const float* pSrc, int srcStep, KelSize roiSize, float* pMinVal,
                                           float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex);
KELCV_API KelResult keliMinMaxIndx_8u_C3CR(const uint8_t* pSrc, int srcStep, KelSize roiSize, int coi, float* pMinVal,
                                           float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex);
KELCV_API KelResult keliMinMaxIndx_16u_C3CR(const uint16_t* pSrc, int srcStep, KelSize roiSize, int coi, float* pMinVal,
                                            float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex);
KELCV_API KelResult keliMinMaxIndx_32f_C3CR(const float* pSrc, int srcStep, KelSize roiSize, int coi, float* pMinVal,
                                            float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex);
KELCV_API KelResult keliMinMaxIndx_8u_C1MR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                           KelSize roiSize, float* pMinVal, float* pMaxVal, KelPoint* pMinIndex,
                                           KelPoint* pMaxIndex);
KELCV_API KelResult keliMinMaxIndx_16u_C1MR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                            KelSize roiSize, float* pMinVal, float* pMaxVal, KelPoint* pMinIndex,
                                            KelPoint* pMaxIndex);
KELCV_API KelResult keliMinMaxIndx_32f_C1MR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                            KelSize roiSize, float* pMinVal, float* pMaxVal, KelPoint* pMinIndex,
                                            KelPoint* pMaxIndex);
KELCV_API KelResult keliMinMaxIndx_8u_C3CMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                            KelSize roiSize, int coi, float* pMinVal, float* pMaxVal,
                                            KelPoint* pMinIndex, KelPoint* pMaxIndex);
KELCV_API KelResult keliMinMaxIndx_16u_C3CMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                             KelSize roiSize, int coi, float* pMinVal, float* pMaxVal,
                                             KelPoint* pMinIndex, KelPoint* pMaxIndex);
KELCV_API KelResult keliMinMaxIndx_32f_C3CMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                             KelSize roiSize, int coi, float* pMinVal, float* pMaxVal,
                                             KelPoint* pMinIndex, KelPoint* pMaxIndex);

#ifdef __cplusplus
}
#endif

#endif

/* How far is it to the nearest zero pixel? And images filled in from there. */
#ifndef KELCV_DISTANCE_H
#define KELCV_DISTANCE_H

#include "kelcv/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- Distances by steps ---

   The length of the shortest way from a pixel to a zero pixel inside the region, in steps of given weights:
   straight, diagonal and, for 5x5, that of a knight in chess. Longer ways than the type holds, and pixels
   without a way, get its largest value. Integers are exact for any weights above 0. */

/* Two weights for size 3, three for size 5, that come close to distances by the norm. */
KELCV_API KelResult keliGetDistanceTransformMask_32f(int kernelSize, KelNormKind norm, float* pWeights);
KELCV_API KelResult keliGetDistanceTransformMask_32s(int kernelSize, KelNormKind norm, int* pWeights);
/* The same for a code of two digits, the size and the norm: 52 is 5x5 and kelNormL2. */
KELCV_API KelResult keliGetDistanceTransformMask(int maskCode, float* pWeights);

KELCV_API KelResult keliDistanceTransform_3x3_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                     KelSize roiSize, const int* pWeights);
KELCV_API KelResult keliDistanceTransform_3x3_8u_C1IR(uint8_t* pSrcDst, int srcDstStep, KelSize roiSize,
                                                      const int* pWeights);
KELCV_API KelResult keliDistanceTransform_3x3_8u16u_C1R(const uint8_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                                        KelSize roiSize, const int* pWeights);
KELCV_API KelResult keliDistanceTransform_3x3_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep,
                                                        KelSize roiSize, const float* pWeights);

KELCV_API KelResult keliDistanceTransform_5x5_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                     KelSize roiSize, const int* pWeights);
KELCV_API KelResult keliDistanceTransform_5x5_8u_C1IR(uint8_t* pSrcDst, int srcDstStep, KelSize roiSize,
                                                      const int* pWeights);
KELCV_API KelResult keliDistanceTransform_5x5_8u16u_C1R(const uint8_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                                        KelSize roiSize, const int* pWeights);
KELCV_API KelResult keliDistanceTransform_5x5_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep,
                                                        KelSize roiSize, const float* pWeights);

/* --- Euclidean distances, exact but for the rounding of floats --- */

KELCV_API KelResult keliTrueDistanceTransformGetBufferSize_8u32f_C1R(KelSize roiSize, int* pBufferSize);
KELCV_API KelResult keliTrueDistanceTransform_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep,
                                                        KelSize roiSize, uint8_t* pBuffer);

/* --- When a front arrives that leaves the zero pixels at a speed of one pixel ---

   Close to the Euclidean distance, and smooth. With a radius above 0, zero pixels get distances too: -1e-10 at
   the edge to others, lower ones further inside, and 0 beyond the radius. */

KELCV_API KelResult keliFastMarchingGetBufferSize_8u32f_C1R(KelSize roiSize, int* pBufferSize);
KELCV_API KelResult keliFastMarching_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep,
                                               KelSize roiSize, float radius, uint8_t* pBuffer);

#ifdef __cplusplus
}
#endif

#endif

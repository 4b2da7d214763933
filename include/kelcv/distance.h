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
KELCV_API KelResult keliGetDistanceTransformMask_32s(int kernelSize, KelNormKind norm, int32_t* pWeights);
/* The same for a code of two digits, the size and the norm: 52 is 5x5 and kelNormL2. */
KELCV_API KelResult keliGetDistanceTransformMask(int maskCode, float* pWeights);

KELCV_API KelResult keliDistanceTransform_3x3_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                     KelSize roiSize, const int32_t* pWeights);
KELCV_API KelResult keliDistanceTransform_3x3_8u_C1IR(uint8_t* pSrcDst, int srcDstStep, KelSize roiSize,
                                                      const int32_t* pWeights);
KELCV_API KelResult keliDistanceTransform_3x3_8u16u_C1R(const uint8_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                                        KelSize roiSize, const int32_t* pWeights);
KELCV_API KelResult keliDistanceTransform_3x3_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep,
                                                        KelSize roiSize, const float* pWeights);

KELCV_API KelResult keliDistanceTransform_5x5_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                     KelSize roiSize, const int32_t* pWeights);
KELCV_API KelResult keliDistanceTransform_5x5_8u_C1IR(uint8_t* pSrcDst, int srcDstStep, KelSize roiSize,
                                                      const int32_t* pWeights);
KELCV_API KelResult keliDistanceTransform_5x5_8u16u_C1R(const uint8_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                                        KelSize roiSize, const int32_t* pWeights);
KELCV_API KelResult keliDistanceTransform_5x5_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep,
                                                        KelSize roiSize, const float* pWeights);

/* --- Euclidean distances, exact but for the rounding of floats ---

   An image without a zero pixel gets 1.8e19 everywhere. */

KELCV_API KelResult keliTrueDistanceTransformGetBufferSize_8u32f_C1R(KelSize roiSize, int* pBufferSize);
KELCV_API KelResult keliTrueDistanceTransform_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep,
                                                        KelSize roiSize, uint8_t* pBuffer);

/* --- When a front arrives that leaves the zero pixels at a speed of one pixel ---

   Close to the Euclidean distance, and smooth. With a radius above 0, zero pixels get distances too: -1e-10 at
   the edge to others, lower ones further inside, and 0 beyond the radius. An image without a zero pixel gets
   distances from 999999 up. */

KELCV_API KelResult keliFastMarchingGetBufferSize_8u32f_C1R(KelSize roiSize, int* pBufferSize);
KELCV_API KelResult keliFastMarching_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep,
                                               KelSize roiSize, float radius, uint8_t* pBuffer);

/* --- Inpainting: pixels that a mask marks are filled from those around them ---

   The mask, and how far each of its pixels is from the others, are prepared once and then serve any number of images.
   The distances are those of keliFastMarching_8u32f_C1R for the mask with radius 0: above 0 exactly where the mask is
   not 0. Pixels are filled in their order, from the known and the filled ones within the radius, which is at least 1; 3
   suits scratches. The result may overwrite the source. A state points into itself: don't move it, and use it for one
   image at a time. The query needs what the initialiser gets, and 1 or 3 channels. */

typedef struct KelInpaintState KelInpaintState;

typedef int32_t KelInpaintMethod;
enum {
  kelInpaintFront = 0,   /* what lies ahead of the front counts most, and its gradients are continued */
  kelInpaintIsophote = 1 /* what lies along an edge counts most */
};

KELCV_API KelResult keliInpaintGetSize(const uint8_t* pMask, int maskStep, KelSize roiSize, float radius,
                                       KelInpaintMethod method, int channels, int* pStateSize, int* pBufferSize);

KELCV_API KelResult keliInpaintInit_8u_C1R(KelInpaintState** ppState, const float* pDist, int distStep,
                                           const uint8_t* pMask, int maskStep, KelSize roiSize, float radius,
                                           KelInpaintMethod method, uint8_t* pStateMemory, uint8_t* pBuffer);
KELCV_API KelResult keliInpaintInit_8u_C3R(KelInpaintState** ppState, const float* pDist, int distStep,
                                           const uint8_t* pMask, int maskStep, KelSize roiSize, float radius,
                                           KelInpaintMethod method, uint8_t* pStateMemory, uint8_t* pBuffer);

KELCV_API KelResult keliInpaint_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                       KelInpaintState* pState, uint8_t* pBuffer);
KELCV_API KelResult keliInpaint_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                       KelInpaintState* pState, uint8_t* pBuffer);

#ifdef __cplusplus
}
#endif

#endif

/* Image pyramids: the same image at ever smaller sizes. */
#ifndef KELCV_PYRAMIDS_H
#define KELCV_PYRAMIDS_H

#include "kelcv/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* The levels of a pyramid, from the full image (0) to levelCount. */
typedef struct KelPyramid {
  uint8_t** images; /* the first pixel of each level, of whatever type: for you to fill in */
  KelSize* sizes;
  double* rates;  /* scale of each level: 1, 1 / rate, 1 / rate^2 ... */
  int32_t* steps; /* row step of each level in bytes: for you to fill in */
  void* state;    /* free for your use */
  int32_t levelCount;
} KelPyramid;

typedef struct KelPyramidL {
  uint8_t** images;
  KelSizeL* sizes;
  double* rates;
  int64_t* steps;
  void* state;
  int32_t levelCount;
} KelPyramidL;

/* --- Sizes of levels ---

   Every level is smaller than the one before it by the rate, which is above 1 and at most 10. */

/* The next coarser level of an image: half its size, rounded up, at rate 2. */
KELCV_API KelResult keliGetPyramidDownROI(KelSize srcRoi, KelSize* pDstRoi, float rate);
KELCV_API KelResult keliGetPyramidDownROI_L(KelSizeL srcRoi, KelSizeL* pDstRoi, float rate);
/* The smallest and the largest image whose next coarser level has this size. */
KELCV_API KelResult keliGetPyramidUpROI(KelSize srcRoi, KelSize* pDstRoiMin, KelSize* pDstRoiMax, float rate);
KELCV_API KelResult keliGetPyramidUpROI_L(KelSizeL srcRoi, KelSizeL* pDstRoiMin, KelSizeL* pDstRoiMax, float rate);

/* --- The record of all levels ---

   Down to maxLevel, or to a single pixel if that comes first. The record lives in pPyrBuffer, which must not
   be moved; the work buffer is free again after the call. Both may start anywhere. */

KELCV_API KelResult keliPyramidGetSize(int* pPyrSize, int* pWorkSize, int maxLevel, KelSize roiSize, float rate);
KELCV_API KelResult keliPyramidGetSize_L(int64_t* pPyrSize, int64_t* pWorkSize, int maxLevel, KelSizeL roiSize,
                                         float rate);
KELCV_API KelResult keliPyramidInit(KelPyramid** ppPyr, int maxLevel, KelSize roiSize, float rate, uint8_t* pPyrBuffer,
                                    uint8_t* pWorkBuffer);
KELCV_API KelResult keliPyramidInit_L(KelPyramidL** ppPyr, int maxLevel, KelSizeL roiSize, float rate,
                                      uint8_t* pPyrBuffer, uint8_t* pWorkBuffer);

/* --- One level down ---

   Smooths an image with a symmetric kernel of 3, 5, 7 ... taps and reduces it to the next coarser level,
   whose size keliGetPyramidDownROI gives. The kernel is scaled to the sum 1 unless its sum is 0; if it is not
   symmetric, its first half counts, with a warning. Beyond its edges the image is mirrored.

   A state is prepared once for images up to a size and serves one call at a time. It lives in pStateBuf, which
   must not be moved; pBuffer is free again after the call, and not needed if the kernel is as wide or as high
   as the image (then its size is not written). */

typedef int32_t KelPyramidMode;
enum { kelPyramidModeLinear = 2 }; /* the only one: linear between pixels, at rates other than 2 */

typedef struct KelPyramidDownState KelPyramidDownState;
typedef struct KelPyramidDownStateL KelPyramidDownStateL;

KELCV_API KelResult keliPyramidLayerDownGetSize_8u_C1R(KelSize srcRoi, float rate, int kernelSize, int* pStateSize,
                                                       int* pBufSize);
KELCV_API KelResult keliPyramidLayerDownGetSize_8u_C3R(KelSize srcRoi, float rate, int kernelSize, int* pStateSize,
                                                       int* pBufSize);
KELCV_API KelResult keliPyramidLayerDownGetSize_16u_C1R(KelSize srcRoi, float rate, int kernelSize, int* pStateSize,
                                                        int* pBufSize);
KELCV_API KelResult keliPyramidLayerDownGetSize_16u_C3R(KelSize srcRoi, float rate, int kernelSize, int* pStateSize,
                                                        int* pBufSize);
KELCV_API KelResult keliPyramidLayerDownGetSize_32f_C1R(KelSize srcRoi, float rate, int kernelSize, int* pStateSize,
                                                        int* pBufSize);
KELCV_API KelResult keliPyramidLayerDownGetSize_32f_C3R(KelSize srcRoi, float rate, int kernelSize, int* pStateSize,
                                                        int* pBufSize);
KELCV_API KelResult keliPyramidLayerDownGetSize_32f_C1R_L(KelSizeL srcRoi, float rate, int kernelSize,
                                                          int64_t* pStateSize, int64_t* pBufSize);

KELCV_API KelResult keliPyramidLayerDownInit_8u_C1R(KelPyramidDownState** ppState, KelSize srcRoi, float rate,
                                                    const int16_t* pKernel, int kernelSize, KelPyramidMode mode,
                                                    uint8_t* pStateBuf, uint8_t* pBuffer);
KELCV_API KelResult keliPyramidLayerDownInit_8u_C3R(KelPyramidDownState** ppState, KelSize srcRoi, float rate,
                                                    const int16_t* pKernel, int kernelSize, KelPyramidMode mode,
                                                    uint8_t* pStateBuf, uint8_t* pBuffer);
KELCV_API KelResult keliPyramidLayerDownInit_16u_C1R(KelPyramidDownState** ppState, KelSize srcRoi, float rate,
                                                     const int16_t* pKernel, int kernelSize, KelPyramidMode mode,
                                                     uint8_t* pStateBuf, uint8_t* pBuffer);
KELCV_API KelResult keliPyramidLayerDownInit_16u_C3R(KelPyramidDownState** ppState, KelSize srcRoi, float rate,
                                                     const int16_t* pKernel, int kernelSize, KelPyramidMode mode,
                                                     uint8_t* pStateBuf, uint8_t* pBuffer);
KELCV_API KelResult keliPyramidLayerDownInit_32f_C1R(KelPyramidDownState** ppState, KelSize srcRoi, float rate,
                                                     const float* pKernel, int kernelSize, KelPyramidMode mode,
                                                     uint8_t* pStateBuf, uint8_t* pBuffer);
KELCV_API KelResult keliPyramidLayerDownInit_32f_C3R(KelPyramidDownState** ppState, KelSize srcRoi, float rate,
                                                     const float* pKernel, int kernelSize, KelPyramidMode mode,
                                                     uint8_t* pStateBuf, uint8_t* pBuffer);
KELCV_API KelResult keliPyramidLayerDownInit_32f_C1R_L(KelPyramidDownStateL** ppState, KelSizeL srcRoi, float rate,
                                                       const float* pKernel, int kernelSize, KelPyramidMode mode,
                                                       uint8_t* pStateBuf, uint8_t* pBuffer);

KELCV_API KelResult keliPyramidLayerDown_8u_C1R(const uint8_t* pSrc, int srcStep, KelSize srcRoiSize, uint8_t* pDst,
                                                int dstStep, KelSize dstRoiSize, KelPyramidDownState* pState);
KELCV_API KelResult keliPyramidLayerDown_8u_C3R(const uint8_t* pSrc, int srcStep, KelSize srcRoiSize, uint8_t* pDst,
                                                int dstStep, KelSize dstRoiSize, KelPyramidDownState* pState);
KELCV_API KelResult keliPyramidLayerDown_16u_C1R(const uint16_t* pSrc, int srcStep, KelSize srcRoiSize, uint16_t* pDst,
                                                 int dstStep, KelSize dstRoiSize, KelPyramidDownState* pState);
KELCV_API KelResult keliPyramidLayerDown_16u_C3R(const uint16_t* pSrc, int srcStep, KelSize srcRoiSize, uint16_t* pDst,
                                                 int dstStep, KelSize dstRoiSize, KelPyramidDownState* pState);
KELCV_API KelResult keliPyramidLayerDown_32f_C1R(const float* pSrc, int srcStep, KelSize srcRoiSize, float* pDst,
                                                 int dstStep, KelSize dstRoiSize, KelPyramidDownState* pState);
KELCV_API KelResult keliPyramidLayerDown_32f_C3R(const float* pSrc, int srcStep, KelSize srcRoiSize, float* pDst,
                                                 int dstStep, KelSize dstRoiSize, KelPyramidDownState* pState);
KELCV_API KelResult keliPyramidLayerDown_32f_C1R_L(const float* pSrc, int64_t srcStep, KelSizeL srcRoiSize, float* pDst,
                                                   int64_t dstStep, KelSizeL dstRoiSize, KelPyramidDownStateL* pState);

/* --- One level up ---

   Enlarges an image with a symmetric kernel, given as above. The result has one of the sizes that keliGetPyramidUpROI
   allows; the state is prepared for results up to a size. A pixel that no tap reaches, as there are some at rates far
   above the kernel's length, becomes 0. 16u results are cut off, not rounded.

   Beyond its edges the image is mirrored, so the last column and row of the result are drawn towards those before
   them. With 1 4 6 4 1 at rate 2 the last pixel is repeated instead, in 8u images of one channel and in 32f images
   of one channel that are a single row or column. */

typedef struct KelPyramidUpState KelPyramidUpState;
typedef struct KelPyramidUpStateL KelPyramidUpStateL;

KELCV_API KelResult keliPyramidLayerUpGetSize_8u_C1R(KelSize dstRoi, float rate, int kernelSize, int* pStateSize);
KELCV_API KelResult keliPyramidLayerUpGetSize_8u_C3R(KelSize dstRoi, float rate, int kernelSize, int* pStateSize);
KELCV_API KelResult keliPyramidLayerUpGetSize_16u_C1R(KelSize dstRoi, float rate, int kernelSize, int* pStateSize);
KELCV_API KelResult keliPyramidLayerUpGetSize_16u_C3R(KelSize dstRoi, float rate, int kernelSize, int* pStateSize);
KELCV_API KelResult keliPyramidLayerUpGetSize_32f_C1R(KelSize dstRoi, float rate, int kernelSize, int* pStateSize);
KELCV_API KelResult keliPyramidLayerUpGetSize_32f_C3R(KelSize dstRoi, float rate, int kernelSize, int* pStateSize);
KELCV_API KelResult keliPyramidLayerUpGetSize_32f_C1R_L(KelSizeL dstRoi, float rate, int kernelSize,
                                                        int64_t* pStateSize);

KELCV_API KelResult keliPyramidLayerUpInit_8u_C1R(KelPyramidUpState** ppState, KelSize dstRoi, float rate,
                                                  const int16_t* pKernel, int kernelSize, KelPyramidMode mode,
                                                  uint8_t* pStateBuf);
KELCV_API KelResult keliPyramidLayerUpInit_8u_C3R(KelPyramidUpState** ppState, KelSize dstRoi, float rate,
                                                  const int16_t* pKernel, int kernelSize, KelPyramidMode mode,
                                                  uint8_t* pStateBuf);
KELCV_API KelResult keliPyramidLayerUpInit_16u_C1R(KelPyramidUpState** ppState, KelSize dstRoi, float rate,
                                                   const int16_t* pKernel, int kernelSize, KelPyramidMode mode,
                                                   uint8_t* pStateBuf);
KELCV_API KelResult keliPyramidLayerUpInit_16u_C3R(KelPyramidUpState** ppState, KelSize dstRoi, float rate,
                                                   const int16_t* pKernel, int kernelSize, KelPyramidMode mode,
                                                   uint8_t* pStateBuf);
KELCV_API KelResult keliPyramidLayerUpInit_32f_C1R(KelPyramidUpState** ppState, KelSize dstRoi, float rate,
                                                   const float* pKernel, int kernelSize, KelPyramidMode mode,
                                                   uint8_t* pStateBuf);
KELCV_API KelResult keliPyramidLayerUpInit_32f_C3R(KelPyramidUpState** ppState, KelSize dstRoi, float rate,
                                                   const float* pKernel, int kernelSize, KelPyramidMode mode,
                                                   uint8_t* pStateBuf);
KELCV_API KelResult keliPyramidLayerUpInit_32f_C1R_L(KelPyramidUpStateL** ppState, KelSizeL dstRoi, float rate,
                                                     const float* pKernel, int kernelSize, KelPyramidMode mode,
                                                     uint8_t* pStateBuf);

KELCV_API KelResult keliPyramidLayerUp_8u_C1R(const uint8_t* pSrc, int srcStep, KelSize srcRoiSize, uint8_t* pDst,
                                              int dstStep, KelSize dstRoiSize, KelPyramidUpState* pState);
KELCV_API KelResult keliPyramidLayerUp_8u_C3R(const uint8_t* pSrc, int srcStep, KelSize srcRoiSize, uint8_t* pDst,
                                              int dstStep, KelSize dstRoiSize, KelPyramidUpState* pState);
KELCV_API KelResult keliPyramidLayerUp_16u_C1R(const uint16_t* pSrc, int srcStep, KelSize srcRoiSize, uint16_t* pDst,
                                               int dstStep, KelSize dstRoiSize, KelPyramidUpState* pState);
KELCV_API KelResult keliPyramidLayerUp_16u_C3R(const uint16_t* pSrc, int srcStep, KelSize srcRoiSize, uint16_t* pDst,
                                               int dstStep, KelSize dstRoiSize, KelPyramidUpState* pState);
KELCV_API KelResult keliPyramidLayerUp_32f_C1R(const float* pSrc, int srcStep, KelSize srcRoiSize, float* pDst,
                                               int dstStep, KelSize dstRoiSize, KelPyramidUpState* pState);
KELCV_API KelResult keliPyramidLayerUp_32f_C3R(const float* pSrc, int srcStep, KelSize srcRoiSize, float* pDst,
                                               int dstStep, KelSize dstRoiSize, KelPyramidUpState* pState);
KELCV_API KelResult keliPyramidLayerUp_32f_C1R_L(const float* pSrc, int64_t srcStep, KelSizeL srcRoiSize, float* pDst,
                                                 int64_t dstStep, KelSizeL dstRoiSize, KelPyramidUpStateL* pState);

#ifdef __cplusplus
}
#endif

#endif

/* Smoothing, derivative and general separable filters. */
#ifndef KELCV_FILTERS_H
#define KELCV_FILTERS_H

#include "kelcv/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- Mean, Laplacian and mixed derivative ---

   Of the 3x3 or 5x5 pixels around each pixel. The query of the same type gives the size of the buffer. The result may
   overwrite the source if it has the same type. */

/* The mean; that of bytes is rounded to nearest. */
KELCV_API KelResult keliFilterLowpassGetBufferSize_8u_C1R(KelSize roiSize, KelMaskCode mask, int* pBufferSize);
KELCV_API KelResult keliFilterLowpassGetBufferSize_32f_C1R(KelSize roiSize, KelMaskCode mask, int* pBufferSize);
KELCV_API KelResult keliFilterLowpassBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                   KelSize roiSize, KelMaskCode mask, KelBorderKind borderType,
                                                   uint8_t borderValue, uint8_t* pBuffer);
KELCV_API KelResult keliFilterLowpassBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                    KelSize roiSize, KelMaskCode mask, KelBorderKind borderType,
                                                    float borderValue, uint8_t* pBuffer);

/* The sum of both second Sobel derivatives. */
KELCV_API KelResult keliFilterLaplacianGetBufferSize_8u16s_C1R(KelSize roiSize, KelMaskCode mask, int* pBufferSize);
KELCV_API KelResult keliFilterLaplacianGetBufferSize_32f_C1R(KelSize roiSize, KelMaskCode mask, int* pBufferSize);
KELCV_API KelResult keliFilterLaplacianBorder_8u16s_C1R(const uint8_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                                        KelSize roiSize, KelMaskCode mask, KelBorderKind borderType,
                                                        uint8_t borderValue, uint8_t* pBuffer);
KELCV_API KelResult keliFilterLaplacianBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                      KelSize roiSize, KelMaskCode mask, KelBorderKind borderType,
                                                      float borderValue, uint8_t* pBuffer);

/* The derivative along both axes. Where the image rises to the right and downwards at once, it is negative. */
KELCV_API KelResult keliFilterSobelCrossGetBufferSize_8u16s_C1R(KelSize roiSize, KelMaskCode mask, int* pBufferSize);
KELCV_API KelResult keliFilterSobelCrossGetBufferSize_32f_C1R(KelSize roiSize, KelMaskCode mask, int* pBufferSize);
KELCV_API KelResult keliFilterSobelCrossBorder_8u16s_C1R(const uint8_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                                         KelSize roiSize, KelMaskCode mask, KelBorderKind borderType,
                                                         uint8_t borderValue, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSobelCrossBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                       KelSize roiSize, KelMaskCode mask, KelBorderKind borderType,
                                                       float borderValue, uint8_t* pBuffer);

/* --- Gradients ---

   The three channels of a colour gradient become one: the largest (kelNormInf), the mean (kelNormL1) or the root of
   the mean square (kelNormL2). Of floats absolute values are taken, and kelNormL1 gives their sum. */

KELCV_API KelResult keliGradientColorToGray_8u_C3C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                     KelSize roiSize, KelNormKind norm);
KELCV_API KelResult keliGradientColorToGray_16u_C3C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                                      KelSize roiSize, KelNormKind norm);
KELCV_API KelResult keliGradientColorToGray_32f_C3C1R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                      KelSize roiSize, KelNormKind norm);

/* One dimension of a Sobel filter with an odd number of taps: the derivative of order dx, from 0 (smoothing) to
   kernelSize - 1. A negative sign negates it. 16-bit taps wrap from 19 taps on. */
KELCV_API KelResult keliGenSobelKernel_16s(int16_t* pDst, int kernelSize, int dx, int sign);
KELCV_API KelResult keliGenSobelKernel_32f(float* pDst, int kernelSize, int dx, int sign);

/* --- Separable filters in two halves ---

   Filter a few rows along, into a ring of your own, and combine them down the columns while they are still
   in the cache. Both halves find the rows through an array of pointers. */

/* The bytes that pBuffer of the row filter of the same name must have, at any address. */
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_16s_C1R(KelSize roiSize, int kernelSize, int* pBufferSize);
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_16s_C3R(KelSize roiSize, int kernelSize, int* pBufferSize);
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_16u_C1R(KelSize roiSize, int kernelSize, int* pBufferSize);
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_16u_C3R(KelSize roiSize, int kernelSize, int* pBufferSize);
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_32f_C1R(KelSize roiSize, int kernelSize, int* pBufferSize);
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_32f_C3R(KelSize roiSize, int kernelSize, int* pBufferSize);
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_8u16s_C1R(KelSize roiSize, int kernelSize,
                                                                       int* pBufferSize);
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_8u16s_C3R(KelSize roiSize, int kernelSize,
                                                                       int* pBufferSize);
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_Low_16s_C1R(KelSize roiSize, int kernelSize,
                                                                         int* pBufferSize);
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_Low_16s_C3R(KelSize roiSize, int kernelSize,
                                                                         int* pBufferSize);

/* The horizontal half of a separable filter: pixel x of the row at ppDst[y] is the sum of pKernel[k] times the pixel at
   x - xAnchor + k, for kernelSize taps, divided by the divisor, rounded and saturated. Rows of the destination may lie
   anywhere but in the source, in a ring for instance. At the ends of a row, most 8u16s filters round toward zero. */
KELCV_API KelResult keliFilterRowBorderPipeline_8u16s_C1R(const uint8_t* pSrc, int srcStep, int16_t* const* ppDst,
                                                          KelSize roiSize, const int16_t* pKernel, int kernelSize,
                                                          int xAnchor, KelBorderKind borderType, uint8_t borderValue,
                                                          int divisor, uint8_t* pBuffer);
KELCV_API KelResult keliFilterRowBorderPipeline_8u16s_C3R(const uint8_t* pSrc, int srcStep, int16_t* const* ppDst,
                                                          KelSize roiSize, const int16_t* pKernel, int kernelSize,
                                                          int xAnchor, KelBorderKind borderType,
                                                          const uint8_t* pBorderValue, int divisor, uint8_t* pBuffer);
KELCV_API KelResult keliFilterRowBorderPipeline_16s_C1R(const int16_t* pSrc, int srcStep, int16_t* const* ppDst,
                                                        KelSize roiSize, const int16_t* pKernel, int kernelSize,
                                                        int xAnchor, KelBorderKind borderType, int16_t borderValue,
                                                        int divisor, uint8_t* pBuffer);
KELCV_API KelResult keliFilterRowBorderPipeline_16s_C3R(const int16_t* pSrc, int srcStep, int16_t* const* ppDst,
                                                        KelSize roiSize, const int16_t* pKernel, int kernelSize,
                                                        int xAnchor, KelBorderKind borderType,
                                                        const int16_t* pBorderValue, int divisor, uint8_t* pBuffer);
KELCV_API KelResult keliFilterRowBorderPipeline_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* const* ppDst,
                                                        KelSize roiSize, const uint16_t* pKernel, int kernelSize,
                                                        int xAnchor, KelBorderKind borderType, uint16_t borderValue,
                                                        int divisor, uint8_t* pBuffer);
KELCV_API KelResult keliFilterRowBorderPipeline_16u_C3R(const uint16_t* pSrc, int srcStep, uint16_t* const* ppDst,
                                                        KelSize roiSize, const uint16_t* pKernel, int kernelSize,
                                                        int xAnchor, KelBorderKind borderType,
                                                        const uint16_t* pBorderValue, int divisor, uint8_t* pBuffer);
KELCV_API KelResult keliFilterRowBorderPipeline_32f_C1R(const float* pSrc, int srcStep, float* const* ppDst,
                                                        KelSize roiSize, const float* pKernel, int kernelSize,
                                                        int xAnchor, KelBorderKind borderType, float borderValue,
                                                        uint8_t* pBuffer);
KELCV_API KelResult keliFilterRowBorderPipeline_32f_C3R(const float* pSrc, int srcStep, float* const* ppDst,
                                                        KelSize roiSize, const float* pKernel, int kernelSize,
                                                        int xAnchor, KelBorderKind borderType,
                                                        const float* pBorderValue, uint8_t* pBuffer);

/* The same in 16-bit arithmetic, faster and coarser: sums wrap, and quotients are rounded down. */
KELCV_API KelResult keliFilterRowBorderPipeline_Low_16s_C1R(const int16_t* pSrc, int srcStep, int16_t* const* ppDst,
                                                            KelSize roiSize, const int16_t* pKernel, int kernelSize,
                                                            int xAnchor, KelBorderKind borderType, int16_t borderValue,
                                                            int divisor, uint8_t* pBuffer);
KELCV_API KelResult keliFilterRowBorderPipeline_Low_16s_C3R(const int16_t* pSrc, int srcStep, int16_t* const* ppDst,
                                                            KelSize roiSize, const int16_t* pKernel, int kernelSize,
                                                            int xAnchor, KelBorderKind borderType,
                                                            const int16_t* pBorderValue, int divisor, uint8_t* pBuffer);

/* The bytes that pBuffer of the column filter of the same name must have, at any address. */
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_16s8s_C1R(KelSize roiSize, int kernelSize, int* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_16s8s_C3R(KelSize roiSize, int kernelSize, int* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_16s8u_C1R(KelSize roiSize, int kernelSize, int* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_16s8u_C3R(KelSize roiSize, int kernelSize, int* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_16s_C1R(KelSize roiSize, int kernelSize, int* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_16s_C3R(KelSize roiSize, int kernelSize, int* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_16u_C1R(KelSize roiSize, int kernelSize, int* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_16u_C3R(KelSize roiSize, int kernelSize, int* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_32f_C1R(KelSize roiSize, int kernelSize, int* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_32f_C3R(KelSize roiSize, int kernelSize, int* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_Low_16s_C1R(KelSize roiSize, int kernelSize,
                                                                      int* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_Low_16s_C3R(KelSize roiSize, int kernelSize,
                                                                      int* pBufferSize);

/* The vertical half of a separable filter: row y of the destination is the sum of pKernel[k] times the row at
   ppSrc[y + k], for kernelSize taps, divided by the divisor, rounded and saturated. ppSrc holds height + kernelSize - 1
   pointers, so that rows may lie in a ring, but not in the destination. */
KELCV_API KelResult keliFilterColumnPipeline_16s8s_C1R(const int16_t* const* ppSrc, int8_t* pDst, int dstStep,
                                                       KelSize roiSize, const int16_t* pKernel, int kernelSize,
                                                       int divisor, uint8_t* pBuffer);
KELCV_API KelResult keliFilterColumnPipeline_16s8s_C3R(const int16_t* const* ppSrc, int8_t* pDst, int dstStep,
                                                       KelSize roiSize, const int16_t* pKernel, int kernelSize,
                                                       int divisor, uint8_t* pBuffer);
KELCV_API KelResult keliFilterColumnPipeline_16s8u_C1R(const int16_t* const* ppSrc, uint8_t* pDst, int dstStep,
                                                       KelSize roiSize, const int16_t* pKernel, int kernelSize,
                                                       int divisor, uint8_t* pBuffer);
KELCV_API KelResult keliFilterColumnPipeline_16s8u_C3R(const int16_t* const* ppSrc, uint8_t* pDst, int dstStep,
                                                       KelSize roiSize, const int16_t* pKernel, int kernelSize,
                                                       int divisor, uint8_t* pBuffer);
KELCV_API KelResult keliFilterColumnPipeline_16s_C1R(const int16_t* const* ppSrc, int16_t* pDst, int dstStep,
                                                     KelSize roiSize, const int16_t* pKernel, int kernelSize,
                                                     int divisor, uint8_t* pBuffer);
KELCV_API KelResult keliFilterColumnPipeline_16s_C3R(const int16_t* const* ppSrc, int16_t* pDst, int dstStep,
                                                     KelSize roiSize, const int16_t* pKernel, int kernelSize,
                                                     int divisor, uint8_t* pBuffer);
KELCV_API KelResult keliFilterColumnPipeline_16u_C1R(const uint16_t* const* ppSrc, uint16_t* pDst, int dstStep,
                                                     KelSize roiSize, const uint16_t* pKernel, int kernelSize,
                                                     int divisor, uint8_t* pBuffer);
KELCV_API KelResult keliFilterColumnPipeline_16u_C3R(const uint16_t* const* ppSrc, uint16_t* pDst, int dstStep,
                                                     KelSize roiSize, const uint16_t* pKernel, int kernelSize,
                                                     int divisor, uint8_t* pBuffer);
KELCV_API KelResult keliFilterColumnPipeline_32f_C1R(const float* const* ppSrc, float* pDst, int dstStep,
                                                     KelSize roiSize, const float* pKernel, int kernelSize,
                                                     uint8_t* pBuffer);
KELCV_API KelResult keliFilterColumnPipeline_32f_C3R(const float* const* ppSrc, float* pDst, int dstStep,
                                                     KelSize roiSize, const float* pKernel, int kernelSize,
                                                     uint8_t* pBuffer);

/* The same in 16-bit arithmetic, faster and coarser: sums wrap, and quotients are rounded down. */
KELCV_API KelResult keliFilterColumnPipeline_Low_16s_C1R(const int16_t* const* ppSrc, int16_t* pDst, int dstStep,
                                                         KelSize roiSize, const int16_t* pKernel, int kernelSize,
                                                         int divisor, uint8_t* pBuffer);
KELCV_API KelResult keliFilterColumnPipeline_Low_16s_C3R(const int16_t* const* ppSrc, int16_t* pDst, int dstStep,
                                                         KelSize roiSize, const int16_t* pKernel, int kernelSize,
                                                         int divisor, uint8_t* pBuffer);

/* --- Separable filters ---

   Each pixel becomes a weighted mean of those around it, whose weights are the products of a row kernel and a column
   kernel of your own. The kernels are not reversed: their first taps belong to the leftmost and to the uppermost pixel.
   Of an even number of taps, one more lies to the right or below. The result may overwrite the source. With
   kelBorderMirror, tiles join without a seam if they are higher than the kernel reaches.

   8u, 8u16s and 16s images take kernels of integers with a divisor, 16u and 32f images kernels of floats. The
   divisor applies to each kernel, so that sums of products are divided by its square: it is 16 for 1 4 6 4 1 both
   ways. Integers are then cut off, not rounded. */

typedef struct KelSeparableSpec KelSeparableSpec;

/* The bytes that the record of the kernels must have; kernelType is kelType16s or kelType32f. */
KELCV_API KelResult keliFilterSeparableGetSpecSize(KelSize kernelSize, KelDataKind kernelType, int numChannels,
                                                   int* pSpecSize);
KELCV_API KelResult keliFilterSeparableGetSpecSize_L(KelSize kernelSize, KelDataKind kernelType, int numChannels,
                                                     int* pSpecSize);

/* Fills the record with kernelSize.width taps for the rows and kernelSize.height taps for the columns. Filters
   only read it, several at a time if you like. It must stay where it is. dataType is that of the source image:
   kelType8u also for filters from 8u to 16s. scaleFactor has no effect. */
KELCV_API KelResult keliFilterSeparableInit_16s(const int16_t* pRowKernel, const int16_t* pColumnKernel,
                                                KelSize kernelSize, int divisor, int scaleFactor, KelDataKind dataType,
                                                int numChannels, KelSeparableSpec* pSpec);
KELCV_API KelResult keliFilterSeparableInit_16s_L(const int16_t* pRowKernel, const int16_t* pColumnKernel,
                                                  KelSize kernelSize, int divisor, int scaleFactor,
                                                  KelDataKind dataType, int numChannels, KelSeparableSpec* pSpec);
KELCV_API KelResult keliFilterSeparableInit_32f(const float* pRowKernel, const float* pColumnKernel, KelSize kernelSize,
                                                KelDataKind dataType, int numChannels, KelSeparableSpec* pSpec);
KELCV_API KelResult keliFilterSeparableInit_32f_L(const float* pRowKernel, const float* pColumnKernel,
                                                  KelSize kernelSize, KelDataKind dataType, int numChannels,
                                                  KelSeparableSpec* pSpec);

/* The bytes that pBuffer of the filters must have, at any address. */
KELCV_API KelResult keliFilterSeparableGetBufferSize(KelSize roiSize, KelSize kernelSize, KelDataKind dataType,
                                                     KelDataKind kernelType, int numChannels, int* pBufferSize);
KELCV_API KelResult keliFilterSeparableGetBufferSize_L(KelSizeL roiSize, KelSize kernelSize, KelDataKind dataType,
                                                       KelDataKind kernelType, int numChannels, int64_t* pBufferSize);

/* Filter images of one, three or four channels, all of which are filtered alike. pBorderValue has a value for each
   of them, and may not be null even if no pixel is made of it. */
KELCV_API KelResult keliFilterSeparable_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                               KelSize roiSize, KelBorderKind borderType, uint8_t borderValue,
                                               const KelSeparableSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_8u_C1R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                                 KelSizeL roiSize, KelBorderKind borderType, uint8_t borderValue,
                                                 const KelSeparableSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                               KelSize roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                               const KelSeparableSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_8u_C3R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                                 KelSizeL roiSize, KelBorderKind borderType,
                                                 const uint8_t* pBorderValue, const KelSeparableSpec* pSpec,
                                                 uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_8u_C4R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                               KelSize roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                               const KelSeparableSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_8u_C4R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                                 KelSizeL roiSize, KelBorderKind borderType,
                                                 const uint8_t* pBorderValue, const KelSeparableSpec* pSpec,
                                                 uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_8u16s_C1R(const uint8_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                                  KelSize roiSize, KelBorderKind borderType, uint8_t borderValue,
                                                  const KelSeparableSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_8u16s_C1R_L(const uint8_t* pSrc, int64_t srcStep, int16_t* pDst,
                                                    int64_t dstStep, KelSizeL roiSize, KelBorderKind borderType,
                                                    uint8_t borderValue, const KelSeparableSpec* pSpec,
                                                    uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_8u16s_C3R(const uint8_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                                  KelSize roiSize, KelBorderKind borderType,
                                                  const uint8_t* pBorderValue, const KelSeparableSpec* pSpec,
                                                  uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_8u16s_C3R_L(const uint8_t* pSrc, int64_t srcStep, int16_t* pDst,
                                                    int64_t dstStep, KelSizeL roiSize, KelBorderKind borderType,
                                                    const uint8_t* pBorderValue, const KelSeparableSpec* pSpec,
                                                    uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_8u16s_C4R(const uint8_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                                  KelSize roiSize, KelBorderKind borderType,
                                                  const uint8_t* pBorderValue, const KelSeparableSpec* pSpec,
                                                  uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_8u16s_C4R_L(const uint8_t* pSrc, int64_t srcStep, int16_t* pDst,
                                                    int64_t dstStep, KelSizeL roiSize, KelBorderKind borderType,
                                                    const uint8_t* pBorderValue, const KelSeparableSpec* pSpec,
                                                    uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_16s_C1R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                                KelSize roiSize, KelBorderKind borderType, int16_t borderValue,
                                                const KelSeparableSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_16s_C1R_L(const int16_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                                  KelSizeL roiSize, KelBorderKind borderType, int16_t borderValue,
                                                  const KelSeparableSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_16s_C3R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                                KelSize roiSize, KelBorderKind borderType, const int16_t* pBorderValue,
                                                const KelSeparableSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_16s_C3R_L(const int16_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                                  KelSizeL roiSize, KelBorderKind borderType,
                                                  const int16_t* pBorderValue, const KelSeparableSpec* pSpec,
                                                  uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_16s_C4R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                                KelSize roiSize, KelBorderKind borderType, const int16_t* pBorderValue,
                                                const KelSeparableSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_16s_C4R_L(const int16_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                                  KelSizeL roiSize, KelBorderKind borderType,
                                                  const int16_t* pBorderValue, const KelSeparableSpec* pSpec,
                                                  uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                                KelSize roiSize, KelBorderKind borderType, uint16_t borderValue,
                                                const KelSeparableSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_16u_C1R_L(const uint16_t* pSrc, int64_t srcStep, uint16_t* pDst,
                                                  int64_t dstStep, KelSizeL roiSize, KelBorderKind borderType,
                                                  uint16_t borderValue, const KelSeparableSpec* pSpec,
                                                  uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_16u_C3R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                                KelSize roiSize, KelBorderKind borderType, const uint16_t* pBorderValue,
                                                const KelSeparableSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_16u_C3R_L(const uint16_t* pSrc, int64_t srcStep, uint16_t* pDst,
                                                  int64_t dstStep, KelSizeL roiSize, KelBorderKind borderType,
                                                  const uint16_t* pBorderValue, const KelSeparableSpec* pSpec,
                                                  uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_16u_C4R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                                KelSize roiSize, KelBorderKind borderType, const uint16_t* pBorderValue,
                                                const KelSeparableSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_16u_C4R_L(const uint16_t* pSrc, int64_t srcStep, uint16_t* pDst,
                                                  int64_t dstStep, KelSizeL roiSize, KelBorderKind borderType,
                                                  const uint16_t* pBorderValue, const KelSeparableSpec* pSpec,
                                                  uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                KelSize roiSize, KelBorderKind borderType, float borderValue,
                                                const KelSeparableSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_32f_C1R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                                  KelSizeL roiSize, KelBorderKind borderType, float borderValue,
                                                  const KelSeparableSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_32f_C3R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                KelSize roiSize, KelBorderKind borderType, const float* pBorderValue,
                                                const KelSeparableSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_32f_C3R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                                  KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                                  const KelSeparableSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_32f_C4R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                KelSize roiSize, KelBorderKind borderType, const float* pBorderValue,
                                                const KelSeparableSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSeparable_32f_C4R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                                  KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                                  const KelSeparableSpec* pSpec, uint8_t* pBuffer);

/* --- Gaussian filters ---

   Each pixel becomes the mean of those around it, weighted by their distance: by exp(-d*d / (2*sigma*sigma)), along
   rows and columns alike. The kernel has an odd number of taps, at least 3. Images have one or three channels.

   Results are rounded, but those of 16s images with 5 taps are cut off. Source and destination may be the same. */

typedef struct KelGaussianSpec KelGaussianSpec;

/* The bytes that the record of the kernel and the buffer of its initialiser must have: for keliFilterGaussianInit_L
   alone, as keliFilterGaussianInit writes a larger record. */
KELCV_API KelResult keliFilterGaussianGetSpecSize(int kernelSize, KelDataKind dataType, int numChannels, int* pSpecSize,
                                                  int* pInitBufferSize);
KELCV_API KelResult keliFilterGaussianGetSpecSize_L(int kernelSize, KelDataKind dataType, int numChannels,
                                                    int64_t* pSpecSize, int64_t* pInitBufferSize);

/* Fills the record. Filters only read it, several at a time if you like. It must stay where it is. */
KELCV_API KelResult keliFilterGaussianInit_L(KelSizeL roiSize, int kernelSize, float sigma, KelBorderKind borderType,
                                             KelDataKind dataType, int numChannels, KelGaussianSpec* pSpec,
                                             uint8_t* pInitBuffer);

/* The bytes that pBuffer of the filters must have, at any address. */
KELCV_API KelResult keliFilterGaussianGetBufferSize_L(KelSizeL roiSize, int kernelSize, KelDataKind dataType,
                                                      KelBorderKind borderType, int numChannels, int64_t* pBufferSize);

/* Filter images of any size. pBorderValue has a value for each channel, and may be null if no pixel is made of it. */
KELCV_API KelResult keliFilterGaussian_8u_C1R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                                KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                                const KelGaussianSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussian_8u_C3R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                                KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                                const KelGaussianSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussian_16u_C1R_L(const uint16_t* pSrc, int64_t srcStep, uint16_t* pDst, int64_t dstStep,
                                                 KelSizeL roiSize, KelBorderKind borderType,
                                                 const uint16_t* pBorderValue, const KelGaussianSpec* pSpec,
                                                 uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussian_16u_C3R_L(const uint16_t* pSrc, int64_t srcStep, uint16_t* pDst, int64_t dstStep,
                                                 KelSizeL roiSize, KelBorderKind borderType,
                                                 const uint16_t* pBorderValue, const KelGaussianSpec* pSpec,
                                                 uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussian_16s_C1R_L(const int16_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                                 KelSizeL roiSize, KelBorderKind borderType,
                                                 const int16_t* pBorderValue, const KelGaussianSpec* pSpec,
                                                 uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussian_16s_C3R_L(const int16_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                                 KelSizeL roiSize, KelBorderKind borderType,
                                                 const int16_t* pBorderValue, const KelGaussianSpec* pSpec,
                                                 uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussian_32f_C1R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                                 KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                                 const KelGaussianSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussian_32f_C3R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                                 KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                                 const KelGaussianSpec* pSpec, uint8_t* pBuffer);

/* The same for images and steps of less than 2 GiB. Their record is a larger one, which keeps a border too: its size
   comes from this query, together with that of the buffer, and never from keliFilterGaussianGetSpecSize. The
   initialiser takes the buffer of the filters. */
KELCV_API KelResult keliFilterGaussianGetBufferSize(KelSize roiSize, int kernelSize, KelDataKind dataType,
                                                    int numChannels, int* pSpecSize, int* pBufferSize);
KELCV_API KelResult keliFilterGaussianInit(KelSize roiSize, int kernelSize, float sigma, KelBorderKind borderType,
                                           KelDataKind dataType, int numChannels, uint8_t* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussian_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                              KelSize roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                              const uint8_t* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussian_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                              KelSize roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                              const uint8_t* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussian_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                               KelSize roiSize, KelBorderKind borderType, const uint16_t* pBorderValue,
                                               const uint8_t* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussian_16u_C3R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                               KelSize roiSize, KelBorderKind borderType, const uint16_t* pBorderValue,
                                               const uint8_t* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussian_16s_C1R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                               KelSize roiSize, KelBorderKind borderType, const int16_t* pBorderValue,
                                               const uint8_t* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussian_16s_C3R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                               KelSize roiSize, KelBorderKind borderType, const int16_t* pBorderValue,
                                               const uint8_t* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussian_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                               KelSize roiSize, KelBorderKind borderType, const float* pBorderValue,
                                               const uint8_t* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussian_32f_C3R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                               KelSize roiSize, KelBorderKind borderType, const float* pBorderValue,
                                               const uint8_t* pSpec, uint8_t* pBuffer);

/* With the border that the record keeps. */
KELCV_API KelResult keliFilterGaussianBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                    KelSize roiSize, uint8_t borderValue, const uint8_t* pSpec,
                                                    uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussianBorder_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                    KelSize roiSize, const uint8_t* pBorderValue, const uint8_t* pSpec,
                                                    uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussianBorder_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                                     KelSize roiSize, uint16_t borderValue, const uint8_t* pSpec,
                                                     uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussianBorder_16u_C3R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                                     KelSize roiSize, const uint16_t* pBorderValue,
                                                     const uint8_t* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussianBorder_16s_C1R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                                     KelSize roiSize, int16_t borderValue, const uint8_t* pSpec,
                                                     uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussianBorder_16s_C3R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                                     KelSize roiSize, const int16_t* pBorderValue, const uint8_t* pSpec,
                                                     uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussianBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                     KelSize roiSize, float borderValue, const uint8_t* pSpec,
                                                     uint8_t* pBuffer);
KELCV_API KelResult keliFilterGaussianBorder_32f_C3R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                     KelSize roiSize, const float* pBorderValue, const uint8_t* pSpec,
                                                     uint8_t* pBuffer);

#ifdef __cplusplus
}
#endif

#endif

/* Smoothing, derivative and general separable filters. */
#ifndef KELCV_FILTERS_H
#define KELCV_FILTERS_H

#include "kelcv/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- Mean, Laplacian and mixed derivative ---

   Of the 3x3 or 5x5 pixels around each pixel. The query of the same type gives the size of the buffer. */

/* The mean, in place or not; that of bytes is rounded to nearest. */
KELCV_API KelResult keliFilterLowpassBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                   KelSize roiSize, KelMaskCode mask, KelBorderKind borderType,
                                                   uint8_t borderValue, uint8_t* pBuffer);
KELCV_API KelResult keliFilterLowpassBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                    KelSize roiSize, KelMaskCode mask, KelBorderKind borderType,
                                                    float borderValue, uint8_t* pBuffer);
KELCV_API KelResult keliFilterLowpassGetBufferSize_8u_C1R(KelSize roiSize, KelMaskCode mask, int32_t* pBufferSize);
KELCV_API KelResult keliFilterLowpassGetBufferSize_32f_C1R(KelSize roiSize, KelMaskCode mask, int32_t* pBufferSize);

/* The sum of both second Sobel derivatives. */
KELCV_API KelResult keliFilterLaplacianBorder_8u16s_C1R(const uint8_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                                        KelSize roiSize, KelMaskCode mask, KelBorderKind borderType,
                                                        uint8_t borderValue, uint8_t* pBuffer);
KELCV_API KelResult keliFilterLaplacianBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                      KelSize roiSize, KelMaskCode mask, KelBorderKind borderType,
                                                      float borderValue, uint8_t* pBuffer);
KELCV_API KelResult keliFilterLaplacianGetBufferSize_8u16s_C1R(KelSize roiSize, KelMaskCode mask, int32_t* pBufferSize);
KELCV_API KelResult keliFilterLaplacianGetBufferSize_32f_C1R(KelSize roiSize, KelMaskCode mask, int32_t* pBufferSize);

/* The derivative along both axes. Where the image rises to the right and downwards at once, it is negative. */
KELCV_API KelResult keliFilterSobelCrossBorder_8u16s_C1R(const uint8_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                                         KelSize roiSize, KelMaskCode mask, KelBorderKind borderType,
                                                         uint8_t borderValue, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSobelCrossBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                       KelSize roiSize, KelMaskCode mask, KelBorderKind borderType,
                                                       float borderValue, uint8_t* pBuffer);
KELCV_API KelResult keliFilterSobelCrossGetBufferSize_8u16s_C1R(KelSize roiSize, KelMaskCode mask,
                                                                int32_t* pBufferSize);
KELCV_API KelResult keliFilterSobelCrossGetBufferSize_32f_C1R(KelSize roiSize, KelMaskCode mask, int32_t* pBufferSize);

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

/* The horizontal half of a separable filter: pixel x of the row at ppDst[y] is the sum of pKernel[k] times the
   pixel at x - xAnchor + k, for kernelSize taps, divided by the divisor, rounded and saturated. Rows of the
   destination may lie anywhere, in a ring for instance. At the ends of a row, most 8u16s filters round toward
   zero. */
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

/* The bytes that pBuffer of the row filter of the same name must have, at any address. */
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_16s_C1R(KelSize roiSize, int kernelSize,
                                                                     int32_t* pBufferSize);
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_16s_C3R(KelSize roiSize, int kernelSize,
                                                                     int32_t* pBufferSize);
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_16u_C1R(KelSize roiSize, int kernelSize,
                                                                     int32_t* pBufferSize);
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_16u_C3R(KelSize roiSize, int kernelSize,
                                                                     int32_t* pBufferSize);
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_32f_C1R(KelSize roiSize, int kernelSize,
                                                                     int32_t* pBufferSize);
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_32f_C3R(KelSize roiSize, int kernelSize,
                                                                     int32_t* pBufferSize);
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_8u16s_C1R(KelSize roiSize, int kernelSize,
                                                                       int32_t* pBufferSize);
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_8u16s_C3R(KelSize roiSize, int kernelSize,
                                                                       int32_t* pBufferSize);
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_Low_16s_C1R(KelSize roiSize, int kernelSize,
                                                                         int32_t* pBufferSize);
KELCV_API KelResult keliFilterRowBorderPipelineGetBufferSize_Low_16s_C3R(KelSize roiSize, int kernelSize,
                                                                         int32_t* pBufferSize);

/* The vertical half of a separable filter: row y of the destination is the sum of pKernel[k] times the
   row at ppSrc[y + k], for kernelSize taps, divided by the divisor, rounded and saturated. ppSrc holds
   height + kernelSize - 1 pointers, so that rows may lie in a ring. */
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

/* The bytes that pBuffer of the column filter of the same name must have, at any address. */
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_16s8s_C1R(KelSize roiSize, int kernelSize,
                                                                    int32_t* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_16s8s_C3R(KelSize roiSize, int kernelSize,
                                                                    int32_t* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_16s8u_C1R(KelSize roiSize, int kernelSize,
                                                                    int32_t* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_16s8u_C3R(KelSize roiSize, int kernelSize,
                                                                    int32_t* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_16s_C1R(KelSize roiSize, int kernelSize,
                                                                  int32_t* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_16s_C3R(KelSize roiSize, int kernelSize,
                                                                  int32_t* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_16u_C1R(KelSize roiSize, int kernelSize,
                                                                  int32_t* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_16u_C3R(KelSize roiSize, int kernelSize,
                                                                  int32_t* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_32f_C1R(KelSize roiSize, int kernelSize,
                                                                  int32_t* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_32f_C3R(KelSize roiSize, int kernelSize,
                                                                  int32_t* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_Low_16s_C1R(KelSize roiSize, int kernelSize,
                                                                      int32_t* pBufferSize);
KELCV_API KelResult keliFilterColumnPipelineGetBufferSize_Low_16s_C3R(KelSize roiSize, int kernelSize,
                                                                      int32_t* pBufferSize);

#ifdef __cplusplus
}
#endif

#endif

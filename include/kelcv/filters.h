/* Smoothing, derivative and general separable filters. */
#ifndef KELCV_FILTERS_H
#define KELCV_FILTERS_H

#include "kelcv/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* The mean of the 3x3 or 5x5 pixels around each pixel (mask: a KelMaskCode), in place or not. The buffer
   needs the size that the query gives. */

KELCV_API KelResult keliFilterLowpassBorder_32f_C1R(const float* src, int srcStep, float* dst, int dstStep, KelSize roi,
                                                    int mask, int border, float borderValue, uint8_t* buffer);
KELCV_API KelResult keliFilterLowpassGetBufferSize_32f_C1R(KelSize roi, int mask, int* size);

#ifdef __cplusplus
}
#endif

#endif

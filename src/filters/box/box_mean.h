// The mean over a window of any size, for one-channel float images.
#pragma once

#include "kelcv/types.h"

namespace kel::filters {

// out(x, y) is the mean of the maskSize window around the region's pixel (x, y); of an even window the
// larger half lies to the right and below. Source and destination are the same or do not overlap. With
// kelBorderInMem nothing of the buffer is used, unless in place.
KelResult FilterBoxBorder_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep, KelSize roiSize,
                                  KelSize maskSize, KelBorderKind borderType, const float* pBorderValue,
                                  uint8_t* pBuffer);

// The size of that buffer, which may start at any address.
KelResult FilterBoxBorderGetBufferSize(KelSize roiSize, KelSize maskSize, KelDataKind dataType, int32_t numChannels,
                                       int* pBufferSize);

}  // namespace kel::filters

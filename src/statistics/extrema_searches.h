// Extrema in other shapes than callers of the library ask for; no exported function stands on them.
#pragma once

#include "kelcv/types.h"

namespace kel::statistics {

// The extremes of each of three channels in one pass, and where they stand first: every output points to three values.
KelResult MinMax_8u_C3CR(const uint8_t* pSrc, int srcStep, KelSize roiSize, uint8_t* pMin, uint8_t* pMax);
KelResult Min_8u_C3CR(const uint8_t* pSrc, int srcStep, KelSize roiSize, uint8_t* pMin);
KelResult Max_8u_C3CR(const uint8_t* pSrc, int srcStep, KelSize roiSize, uint8_t* pMax);
KelResult MinIndx_8u_C3CR(const uint8_t* pSrc, int srcStep, KelSize roiSize, uint8_t* pMin, uint32_t* pX, uint32_t* pY);
KelResult MaxIndx_8u_C3CR(const uint8_t* pSrc, int srcStep, KelSize roiSize, uint8_t* pMax, uint32_t* pX, uint32_t* pY);
KelResult MinMax_16u_C3CR(const uint16_t* pSrc, int srcStep, KelSize roiSize, uint16_t* pMin, uint16_t* pMax);
KelResult Min_16u_C3CR(const uint16_t* pSrc, int srcStep, KelSize roiSize, uint16_t* pMin);
KelResult Max_16u_C3CR(const uint16_t* pSrc, int srcStep, KelSize roiSize, uint16_t* pMax);
KelResult MinIndx_16u_C3CR(const uint16_t* pSrc, int srcStep, KelSize roiSize, uint16_t* pMin, uint32_t* pX,
                           uint32_t* pY);
KelResult MaxIndx_16u_C3CR(const uint16_t* pSrc, int srcStep, KelSize roiSize, uint16_t* pMax, uint32_t* pX,
                           uint32_t* pY);
KelResult MinMax_32f_C3CR(const float* pSrc, int srcStep, KelSize roiSize, float* pMin, float* pMax);
KelResult Min_32f_C3CR(const float* pSrc, int srcStep, KelSize roiSize, float* pMin);
KelResult Max_32f_C3CR(const float* pSrc, int srcStep, KelSize roiSize, float* pMax);
KelResult MinIndx_32f_C3CR(const float* pSrc, int srcStep, KelSize roiSize, float* pMin, uint32_t* pX, uint32_t* pY);
KelResult MaxIndx_32f_C3CR(const float* pSrc, int srcStep, KelSize roiSize, float* pMax, uint32_t* pX, uint32_t* pY);

// The largest element of a range and the first place that has it.
KelResult MaxVector_32f(const float* pSrc, int len, float* pMax);
KelResult MaxIndxVector_32f(const float* pSrc, int len, float* pMax, uint32_t* pIndex);

// The first place that has the very bits of *pValue, which must be there: it tells 0 from -0 and finds a NaN.
uint32_t BlockFindValueIndex_32f(const float* pBlock, const float* pValue);

}  // namespace kel::statistics

// Extrema in other shapes than callers of the library ask for.
#pragma once

#include "statistics/pixel_vectors.h"

namespace kel {

// The first of `width` pixels whose channel holds the value, and which the mask selects; `width` if there is none.
template <class T, int Channels, bool Masked = false>
int64_t FindValueIndex(const Gather<T, Channels>& gather, const Anywhere<const T>* row, int64_t width, T value,
                       const uint8_t* mask = nullptr) {
  int64_t x = 0;
  while (x < width && !((!Masked || mask[x]) && gather.one(row, x) == value)) ++x;
  return x;
}

// The smallest and the largest value of each of three channels in one pass.
KelResult MinMax_8u_C3CR(const uint8_t* pSrc, int srcStep, KelSize roiSize, uint8_t* pMin, uint8_t* pMax);
KelResult MinMax_16u_C3CR(const uint16_t* pSrc, int srcStep, KelSize roiSize, uint16_t* pMin, uint16_t* pMax);
KelResult MinMax_32f_C3CR(const float* pSrc, int srcStep, KelSize roiSize, float* pMin, float* pMax);

// The largest element of a range and the first place that has it.
KelResult MaxVector_32f(const float* pSrc, int len, float* pMax);
KelResult MaxIndxVector_32f(const float* pSrc, int len, float* pMax, uint32_t* pIndex);

}  // namespace kel

// Images and ranges times a constant, in place or not.
#pragma once

#include <algorithm>

#include "core/numbers.h"
#include "primitives/region.h"

namespace kel {

inline KelResult MulC_32f_C1R(const float* src, int32_t srcStep, float value, float* dst, int32_t dstStep,
                              KelSize size) {
  return writeRegion(
      Rows<float>(dst, dstStep), widen(size), [=](float x) { return x * value; }, Rows<const float>(src, srcStep));
}

// Times 2^-scaleFactor as well, rounded to nearest with ties to even, and saturated.
inline KelResult MulC_16s_C1RSfs(const int16_t* src, int32_t srcStep, int16_t value, int16_t* dst, int32_t dstStep,
                                 KelSize size, int32_t scaleFactor) {
  // Sixteen places below the point leave something to shift out for every factor. A larger one than 31 leaves nothing
  // of a product, and a smaller one than -15 nothing but its sign.
  const int shift = 16 + std::clamp(scaleFactor, -15, 31);
  const auto scaled = [=](int16_t x) { return saturate<int16_t>(roundedShift(int64_t(x) * value * 65536, shift)); };
  return writeRegion(Rows<int16_t>(dst, dstStep), widen(size), scaled, Rows<const int16_t>(src, srcStep));
}

// Times 0 is 0, also where there was no number.
inline KelResult MulC_32f_I(float value, float* data, int32_t n) {
  const auto product = [=](float x) { return value == 0 ? 0 : value == 1 ? x : x * value; };
  return writeRange(data, n, product, data);
}
// Times the rounded inverse.
inline KelResult DivC_32f_I(float value, float* data, int32_t n) {
  if (data && n > 0 && value == 0) return kelErrDivByZero;
  return MulC_32f_I(1 / value, data, n);
}

}  // namespace kel

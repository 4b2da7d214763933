// Images times a constant. Pointers, then the size are checked; any step works, negative ones too. Source and
// destination may be the same image.
#pragma once

#include <algorithm>

#include "core/numbers.h"
#include "core/rows.h"

namespace kel {

template <class T, class Multiply>
KelResult multiplyRegion(Rows<const T> src, Rows<T> dst, KelSize size, Multiply multiply) {
  if (!src || !dst) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  for (int y = 0; y < size.height; ++y) {
    const auto* in = src[y];
    auto* out = dst[y];
    for (int x = 0; x < size.width; ++x) out[x] = multiply(in[x]);
  }
  return kelOk;
}

inline KelResult MulC_32f_C1R(const float* src, int32_t srcStep, float value, float* dst, int32_t dstStep,
                              KelSize size) {
  return multiplyRegion<float>({src, srcStep}, {dst, dstStep}, size, [=](float x) { return x * value; });
}

// Times 2^-scaleFactor as well, rounded to nearest with ties to even, and saturated.
inline KelResult MulC_16s_C1RSfs(const int16_t* src, int32_t srcStep, int16_t value, int16_t* dst, int32_t dstStep,
                                 KelSize size, int32_t scaleFactor) {
  // Sixteen places below the point leave something to shift out for every factor. A larger one than 31 leaves nothing
  // of a product, and a smaller one than -15 nothing but its sign.
  const int shift = 16 + std::clamp(scaleFactor, -15, 31);
  return multiplyRegion<int16_t>({src, srcStep}, {dst, dstStep}, size, [=](int16_t x) {
    return saturate<int16_t>(roundedShift(int64_t(x) * value * 65536, shift));
  });
}

// --- Ranges in place; what is no number becomes 0 as well when multiplied by it ---

inline KelResult MulC_32f_I(float value, float* data, int32_t n) {
  if (!data) return kelErrNullPtr;
  if (n < 1) return kelErrSize;
  if (value == 1) return kelOk;
  for (int32_t i = 0; i < n; ++i) data[i] = value == 0 ? 0 : data[i] * value;
  return kelOk;
}

inline KelResult DivC_32f_I(float value, float* data, int32_t n) {
  if (!data) return kelErrNullPtr;
  if (n < 1) return kelErrSize;
  return value == 0 ? kelErrDivByZero : MulC_32f_I(1 / value, data, n);
}

}  // namespace kel

// Images of 16-bit pixels as floats, whose slopes the tracker finds.
#pragma once

#include <algorithm>

#include "core/rows.h"

namespace kel::tracking {

// Steps need only be positive.
inline KelResult Convert_16u32f_C1R(const uint16_t* src, int32_t srcStep, float* dst, int32_t dstStep, KelSize size) {
  if (!src || !dst) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (srcStep < 1 || dstStep < 1) return kelErrStep;
  const Rows<const uint16_t> from(src, srcStep);
  const Rows<float> to(dst, dstStep);
  for (int64_t y = 0; y < size.height; ++y) std::copy_n(from[y], size.width, to[y]);
  return kelOk;
}

}  // namespace kel::tracking

// What is asked of the corner detectors that look at gradients, and its checks.
#pragma once

#include "core/rows.h"
#include "kelcv/types.h"

namespace kel::features {

template <class T> struct GradientRequest {
  Rows<const T> source;
  KelSize size;
  KelDiffFilterType filter;
  KelMaskCode mask;
  int window;
  KelBorderKind border;
  T borderValue;
  uint8_t* buffer;
};

// All checks but that of the border word. `others` are the other images.
template <class T, class... Other>
KelResult checkGradientRequest(const GradientRequest<T>& r, bool acceptsBorder, Rows<Other>... others) {
  if (!r.source || !(others && ...) || !r.buffer) return kelErrNullPtr;
  if (isEmpty(r.size)) return kelErrSize;
  if (r.source.splitsElements() || (others.splitsElements() || ...)) return kelErrStepMultiple;
  const bool sobel = r.filter == kelDiffFilterSobel;
  if (!sobel && r.filter != kelDiffFilterScharr && r.filter != kelDiffFilterCentral) return kelErrFilterType;
  if (r.mask != kelMask3x3 && (r.mask != kelMask5x5 || !sobel)) return kelErrMaskSize;
  if (!acceptsBorder) return kelErrBorder;
  if (r.window < 1) return kelErrSize;
  return r.source.step() < 1 || ((others.step() < 0) || ...) ? kelErrStep : kelOk;
}

}  // namespace kel::features

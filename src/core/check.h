// The checks of images that most operations begin with, in the order in which callers see them fail.
#pragma once

#include "core/rows.h"

namespace kel {

template <class... T> KelResult checkSteps(int64_t width, Rows<T>... images) {
  if ((images.isShorterThan(width) || ...)) return kelErrStep;
  if ((images.splitsElements() || ...)) return kelErrStepMultiple;
  return kelOk;
}

// The width counts elements: three for each pixel of a colour image.
template <class... T> KelResult checkImages(int64_t width, int64_t height, Rows<T>... images) {
  if (!(images && ...)) return kelErrNullPtr;
  if (width < 1 || height < 1) return kelErrSize;
  return checkSteps(width, images...);
}

}  // namespace kel

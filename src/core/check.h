// The checks of images that most operations begin with, in the order in which callers see them fail: pointers, size,
// steps too short, steps that split elements. Callers rely on which fault is reported first. So an operation that
// checks in another order, or not all of this, does so on purpose and writes it out.
#pragma once

#include "core/rows.h"

namespace kel {

// An image and how many elements its rows must have: three for each pixel of a colour image.
template <class T> struct Sized {
  Rows<T> rows;
  int64_t width;
};
template <class T> Sized(Rows<T>, int64_t) -> Sized<T>;

template <class... T> KelResult checkSteps(Sized<T>... images) {
  if ((images.rows.isShorterThan(images.width) || ...)) return kelErrStep;
  if ((images.rows.splitsElements() || ...)) return kelErrStepMultiple;
  return kelOk;
}
template <class Size, class... T> KelResult checkImages(Size size, Sized<T>... images) {
  if (!(images.rows && ...)) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  return checkSteps(images...);
}

// The same for images that are equally wide.
template <class... T> KelResult checkSteps(int64_t width, Rows<T>... images) {
  return checkSteps(Sized{images, width}...);
}
template <class... T> KelResult checkImages(int64_t width, int64_t height, Rows<T>... images) {
  return checkImages(KelSizeL{width, height}, Sized{images, width}...);
}

}  // namespace kel

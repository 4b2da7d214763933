// What all of morphology shares.
#pragma once

#include <algorithm>

#include "core/border.h"
#include "core/buffer_size.h"
#include "kelcv/morphology.h"

// What callers keep for the 64-bit interface, at any address: the mask as images of bytes and more need it, and as
// images of bits do. Both lie behind it.
struct KelMorphSpecL {
  KelMorphSpec* mask;
  KelMorphBitSpec* bits;
};

namespace kel::morphology {

enum class Op { Dilate, Erode };

// Answers a query for two sizes; writes neither if one of them has no room.
inline KelResult reportSizes(ByteCount specSize, ByteCount bufferSize, int* pSpecSize, int* pBufferSize) {
  if (std::max(specSize, bufferSize) > INT32_MAX) return kelErrSizeTooLarge;
  *pSpecSize = int(specSize);
  *pBufferSize = int(bufferSize);
  return kelOk;
}

}  // namespace kel::morphology

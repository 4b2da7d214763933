#pragma once

#include "core/rows.h"

namespace kel::segmentation {

// Answers a size query with what `bytes` says about a region. Sizes of fills and labels are unsigned and go up to
// UINT32_MAX: from 2 GiB on the int that is written is negative.
inline KelResult answerSize(KelSize size, int64_t (*bytes)(KelSize), int* pSize, int64_t largest = INT32_MAX) {
  if (!pSize) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  // The pixels first, since the bytes of a region that is much too large do not even fit into 64 bits.
  if (int64_t(size.width) * size.height > largest || bytes(size) > largest) return kelErrSizeTooLarge;
  *pSize = int32_t(uint32_t(bytes(size)));
  return kelOk;
}

}  // namespace kel::segmentation

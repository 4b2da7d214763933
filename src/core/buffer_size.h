// Answers to the question how much memory a call needs.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

#include "kelcv/types.h"

namespace kel {

// What images and masks of any size take does not always fit into 64 bits.
using ByteCount = __int128;

// In 64 bits at least.
template <class Integer> constexpr auto roundUp(Integer n, int64_t multiple) {
  return (n + multiple - 1) / multiple * multiple;
}

// Answers a size query, but never with a size that has wrapped.
template <class Size> KelResult reportSize(ByteCount bytes, Size* pSize) {
  if (bytes > std::numeric_limits<Size>::max()) return kelErrSizeTooLarge;
  *pSize = Size(bytes);
  return kelOk;
}

// Answers a query for two sizes; writes neither if one of them does not fit.
template <class Size> KelResult reportSizes(ByteCount first, ByteCount second, Size* pFirst, Size* pSecond) {
  if (std::max(first, second) > std::numeric_limits<Size>::max()) return kelErrSizeTooLarge;
  *pFirst = Size(first);
  *pSecond = Size(second);
  return kelOk;
}

}  // namespace kel

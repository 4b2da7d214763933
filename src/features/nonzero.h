// The bytes of a row that are not 0.
#pragma once

#include <bit>

#include "core/simd.h"

namespace kel::features {

// Calls use(i) for every byte that is not 0, from first to last. Few are expected.
template <class Use> void forNonzero(const uint8_t* bytes, int64_t n, Use use) {
  int64_t i = 0;
  for (; i + 16 <= n; i += 16) {
    for (uint32_t found = uint32_t(signBits(load<Bytes>(bytes + i) != 0)); found; found &= found - 1) {
      use(i + std::countr_zero(found));
    }
  }
  for (; i < n; ++i) {
    if (bytes[i] != 0) use(i);
  }
}

}  // namespace kel::features

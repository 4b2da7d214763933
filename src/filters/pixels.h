// Filters work on numbers: one pixel at a time, or as many as a vector holds. Bytes become 16-bit or int.
#pragma once

#include "core/numbers.h"
#include "core/rows.h"
#include "core/simd.h"

namespace kel::filters {

// Pixels as numbers of type V.
template <class V, class P> V pixels(const P* p) {
  if constexpr (std::is_arithmetic_v<V>) {
    return V(*p);
  } else if constexpr (sizeof(P) == 1) {
    return lowShorts(load8Bytes<Bytes>(p));
  } else {
    return load<V>(p);
  }
}

// And back again. Numbers that become bytes are saturated.
template <class V, class P> void put(P* p, V v) {
  if constexpr (std::is_same_v<P, uint8_t> && !std::is_arithmetic_v<V>) {
    store8Bytes(p, saturateToBytes(v, v));
  } else if constexpr (std::is_same_v<P, uint8_t>) {
    *p = saturate<uint8_t>(v);
  } else if constexpr (std::is_arithmetic_v<V>) {
    *p = decltype(p->value)(v);
  } else {
    store(p, v);
  }
}

}  // namespace kel::filters

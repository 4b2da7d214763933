// Differences of two images, the last step of top-hats, black-hats and gradients.
#pragma once

#include "core/rows.h"
#include "core/simd.h"

namespace kel::morphology {

// Integers stop at the ends of their range. With `raises`, negative results become 0, and so do those that are not a
// number.
template <class V> V difference(V a, V b, bool raises) {
  V result;
  if constexpr (std::is_same_v<V, Floats>)
    result = a - b;
  else
    result = subtractSaturated(a, b);
  return raises ? maximum(result, V{}) : result;
}

// out = a - b, where `out` may be one of them.
template <class T>
void writeDifference(Rows<const T> a, Rows<const T> b, Rows<T> out, int64_t width, int64_t height, bool raises) {
  using V = Lanes<T>;
  for (int64_t y = 0; y < height; ++y) {
    const auto *const p = a[y], *const q = b[y];
    auto* const o = out[y];
    int64_t x = 0;
    for (; x + laneCount<T> <= width; x += laneCount<T>) {
      store(o + x, difference(load<V>(p + x), load<V>(q + x), raises));
    }
    for (; x < width; ++x) o[x] = difference(V{T(p[x])}, V{T(q[x])}, raises)[0];
  }
}

}  // namespace kel::morphology

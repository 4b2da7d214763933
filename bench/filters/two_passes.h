// The loop that anyone would write for a separable filter.
#pragma once

#include <algorithm>
#include <limits>
#include <type_traits>
#include <vector>

#include "support.h"

namespace kel::bench {

// Two passes, each tap by tap, so that the compiler can do several values at once.
template <class T, class Tap>
void plainLoop(const Frame<T>& from, const Frame<float>& rows, const Frame<T>& to, const std::vector<Tap>& taps,
               float scale) {
  const int n = int(taps.size()), width = from.width - n + 1, left = n / 2;
  const auto sum = [&](float* sums, auto at) {
    for (int x = 0; x < width; ++x) sums[x] = float(taps[0]) * float(at(0)[x]);
    for (int k = 1; k < n; ++k) {
      const float tap = float(taps[size_t(k)]);
      const auto* const p = at(k);
      for (int x = 0; x < width; ++x) sums[x] += tap * float(p[x]);
    }
  };
  for (int y = 0; y < from.height; ++y) sum(rows.row(y), [&](int k) { return from.row(y) + k; });
  std::vector<float> sums(size_t(width) + 1);
  for (int y = 0; y + n <= from.height; ++y) {
    sum(sums.data(), [&](int k) { return rows.row(y + k); });
    T* const out = to.row(y + left) + left;
    constexpr float lowest = float(std::numeric_limits<T>::min()), highest = float(std::numeric_limits<T>::max());
    for (int x = 0; x < width; ++x) {
      if constexpr (std::is_same_v<T, float>)
        out[x] = sums[size_t(x)];
      else
        out[x] = T(std::clamp(sums[size_t(x)] * scale, lowest, highest));
    }
  }
}

}  // namespace kel::bench

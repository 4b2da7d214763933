#pragma once

#include <algorithm>
#include <vector>

#include "kelcv/types.h"

namespace kel::test {

// The pixels that are reached from a seed, found one at a time. `joins(x, y, fromX, fromY)` says whether a pixel is
// reached from its neighbour, one of four or of eight.
template <class Joins>
std::vector<KelPoint> plainRegion(KelSize size, KelPoint seed, bool eight, std::vector<bool>& taken, Joins joins) {
  const auto index = [&](int x, int y) { return size_t(y) * size_t(size.width) + size_t(x); };
  std::vector<KelPoint> region{seed};
  taken[index(seed.x, seed.y)] = true;
  for (size_t i = 0; i < region.size(); ++i) {
    const KelPoint from = region[i];
    for (int y = std::max(from.y - 1, 0); y <= std::min(from.y + 1, size.height - 1); ++y) {
      for (int x = std::max(from.x - 1, 0); x <= std::min(from.x + 1, size.width - 1); ++x) {
        if ((x != from.x && y != from.y && !eight) || taken[index(x, y)] || !joins(x, y, from.x, from.y)) continue;
        taken[index(x, y)] = true;
        region.push_back({x, y});
      }
    }
  }
  return region;
}
template <class Joins> std::vector<KelPoint> plainRegion(KelSize size, KelPoint seed, bool eight, Joins joins) {
  std::vector<bool> taken(size_t(size.width) * size_t(size.height));
  return plainRegion(size, seed, eight, taken, joins);
}

}  // namespace kel::test

// Borders between segments that have grown by distance.
#pragma once

#include "core/rows.h"

namespace kel {

// Of two neighbours with different labels, the one that was harder to reach becomes border; of equals, the later one.
// `isHarder(ax, ay, bx, by)` compares pixels. Labels are read as they now are, and a border pixel parts no others
// below it.
template <class Label, class IsHarder>
void markBorders(Rows<Label> labels, KelSize size, Label border, bool diagonals, IsHarder isHarder) {
  for (int64_t y = 0; y < size.height; ++y) {
    auto* const row = labels[y];
    auto* const above = y > 0 ? labels[y - 1] : nullptr;
    const auto partsFromAbove = [&](int64_t aboveX, int64_t x) {
      return above[aboveX] != border && above[aboveX] != row[x];
    };
    // Marks one of two pixels; was it the later one, in this row?
    const auto markFromAbove = [&](int64_t aboveX, int64_t x) {
      const bool earlier = isHarder(aboveX, y - 1, x, y);
      (earlier ? above[aboveX] : row[x]) = border;
      return !earlier;
    };

    for (int64_t x = 0; x < size.width; ++x) {
      if (above && partsFromAbove(x, x) && markFromAbove(x, x)) continue;
      if (x + 1 == size.width || row[x] == row[x + 1]) continue;
      if (isHarder(x, y, x + 1, y)) {
        row[x] = border;
      } else {
        row[++x] = border;  // and that pixel is done
      }
    }
    if (!above || !diagonals) continue;
    for (int64_t x = 0; x < size.width; ++x) {
      if (row[x] == border) continue;
      if (x > 0 && partsFromAbove(x - 1, x) && markFromAbove(x - 1, x)) continue;
      if (x + 1 < size.width && partsFromAbove(x + 1, x)) markFromAbove(x + 1, x);
    }
  }
}

}  // namespace kel

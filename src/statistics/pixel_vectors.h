// How statistics read pixels: a vector of one channel's values at a time, and which of its lanes the
// mask selects. Nothing beyond the pixels asked for is read.
#pragma once

#include <algorithm>

#include "core/channels.h"

namespace kel::statistics {

// All bits of a lane where the mask byte of pixel x, x + 1, ... is zero, none where it is not.
template <class T> Bytes ignoredLanes(const uint8_t* mask, int64_t x) {
  if constexpr (sizeof(T) == 1) return (Bytes)(load<Bytes>(mask + x) == 0);
  if constexpr (sizeof(T) == 2) return (Bytes)(lowShorts(load8Bytes<Bytes>(mask + x)) == 0);
  if constexpr (sizeof(T) == 4) return (Bytes)(lowInts(load4Bytes<Bytes>(mask + x)) == 0);
}

template <class V> int64_t sumOfLanes(V v) {
  int64_t sum = 0;
  for (size_t i = 0; i < sizeof(V) / sizeof(v[0]); ++i) sum += int64_t(v[i]);
  return sum;
}

// Calls use(x, y, size) for the parts of a region that are summed up in single precision: all of it up to a 4K frame, a
// few rows of a larger one, pieces of very long rows. Large sums would lose some of every value that is added.
template <class Use> void forEachPart(KelSize size, Use use) {
  constexpr int64_t mostPixels = 1 << 23, longestSide = 1 << 17, few = 1 << 12;
  const bool isWhole =
      std::max(size.width, size.height) <= longestSide && int64_t(size.width) * size.height <= mostPixels;
  const int64_t width = size.width <= longestSide ? size.width : few;
  const int64_t height = isWhole ? size.height : std::max<int64_t>(few / width & -2, 2);  // even: rows may go in pairs
  for (int64_t y = 0; y < size.height; y += height) {
    for (int64_t x = 0; x < size.width; x += width) {
      use(x, y, KelSize{int(std::min(width, size.width - x)), int(std::min(height, size.height - y))});
    }
  }
}

// Calls use(ignored, values...) for one vector after another of pixels begin to end of one or more rows. Pixels that
// only fill up the last one are ignored there.
template <class T, int Channels, bool Masked, class Use, class... Row>
[[gnu::always_inline]] inline void forEachVector(const Gather<T, Channels>& gather, const uint8_t* mask, int64_t begin,
                                                 int64_t end, Use use, const Row*... rows) {
  constexpr int lanes = laneCount<T>;
  int64_t x = begin;
  const auto useAt = [&](int64_t at, Bytes ignored = Bytes{}) {
    if (Masked) ignored |= ignoredLanes<T>(mask, at);
    use(ignored, gather(rows, at)...);
  };
  // In pairs, so that `use` can take turns between two totals without moving them.
#pragma GCC unroll 2  // keeps its speed wherever it lies
  for (; x + 2 * lanes <= end; x += 2 * lanes) useAt(x), useAt(x + lanes);
  if (x + lanes <= end) useAt(x), x += lanes;
  if (x == end) return;

  // The last vector of a row begins among those already seen, and ignores them. Floats take what is left of it alone:
  // with zeros of both signs, they would notice the other order.
  if (std::is_integral_v<T> && end >= lanes) {
    const int64_t seen = x - (end - lanes);
    const SignedBytes places{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
    return useAt(end - lanes, (Bytes)(places < int8_t(seen * int64_t(sizeof(T)))));
  }

  uint8_t rest[lanes] = {};
  for (int64_t i = x; i < end; ++i) rest[i - x] = Masked ? mask[i] : 1;
  const auto gatherRest = [&](const auto* row) {
    T values[lanes];
    for (int i = 0; i < lanes; ++i) values[i] = gather.one(row, std::min(x + i, end - 1));
    return load<Lanes<T>>(values);
  };
  use(ignoredLanes<T>(rest, 0), gatherRest(rows)...);
}

}  // namespace kel::statistics

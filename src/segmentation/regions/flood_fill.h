// Fills the region of pixels around a seed whose values lie in an interval, and marks what it has seen
// by painting it: the new value must lie outside of the interval.
#pragma once

#include "core/scratch.h"
#include "segmentation/regions/interval.h"
#include "segmentation/regions/runs.h"

namespace kel {

// Runs wait in the buffer until the rows above and below them are searched. Never more than half of all
// pixels, rounded up, wait at once. For a row holds at most (width + 1) / 2 runs that do not touch. The
// rows that were searched from follow one another, and each holds at least one run that no longer waits;
// beyond them, only the next row above and the next one below can hold runs at all.
inline int64_t fillBytes(KelSize size) { return 6 * int64_t(size.width) * size.height + 32; }

// `reach` is 1 if pixels that touch at a corner are neighbours, else 0. When `capacity` runs wait, they are
// dropped: painted and counted, but not followed, and outside of the rectangle. 0 drops none.
template <class T, int Channels>
Extent fillInterval(Rows<T> image, KelSize size, KelPoint seed, const Interval<T, Channels>& interval,
                    const T* newValue, int reach, int64_t capacity, void* buffer) {
  const int64_t width = size.width, height = size.height;
  Run* const waiting = Scratch(buffer).take<Run>(0, alignof(Run));
  int64_t count = 0;
  const auto wait = [&](Run run) {
    waiting[count++] = run;
    if (count == capacity) count = 0;
  };
  const auto fillRun = [&](int64_t y, int64_t x, bool fromBelow, int64_t takenFrom, int64_t takenTo) {
    const auto* row = image[y];
    int64_t left = x;
    while (left > 0 && interval.contains(row + (left - 1) * Channels)) --left;
    const int64_t end = interval.template find<false>(row, x + 1, width);
    const bool isFinishedThere =
        takenFrom <= std::max<int64_t>(left - reach, 0) && takenTo >= std::min(end - 1 + reach, width - 1);
    const Run run{uint32_t(y), fromBelow, isFinishedThere, int32_t(left), int32_t(end - 1)};
    paint<T, Channels>(image, run, newValue);
    return run;
  };

  const Run first = fillRun(seed.y, seed.x, seed.y < height - 1, 0, -1);
  Extent filled(first);
  if (height > 1) wait(first);
  while (count > 0) {
    const Run run = waiting[--count];
    filled.widen(run);
    // First onwards, then back to where it came from. The order decides what is dropped.
    const int onwards = run.fromBelow ? -1 : 1;
    for (const int step : {onwards, -onwards}) {
      const int64_t y = run.row + step;
      if (y < 0 || y >= height || (step != onwards && run.isFinishedThere)) continue;
      const int64_t end = std::min<int64_t>(int64_t(run.right) + 1 + reach, width);
      int64_t x = std::max(run.left - reach, 0);
      while ((x = interval.template find<true>(image[y], x, end)) < end) {
        const Run next = fillRun(y, x, step < 0, run.left, run.right);
        wait(next);
        filled.area += next.length();
        x = int64_t(next.right) + 2;
      }
    }
  }
  return filled;
}

}  // namespace kel

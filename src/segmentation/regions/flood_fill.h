// Fills the region around a seed whose pixels lie in an interval. What is painted counts as seen, and so the new value
// must lie outside of the interval.
#pragma once

#include "core/scratch.h"
#include "segmentation/buffer_size.h"
#include "segmentation/regions/interval.h"
#include "segmentation/regions/runs.h"

namespace kel::segmentation {

// Runs wait in the buffer until the rows above and below them are searched: never more at once than half of all pixels,
// rounded up. For no row has more than (width + 1) / 2 runs. The rows from which others were searched follow one
// another, and each has a run that no longer waits; beyond them only the next row on either side has any runs at all.
inline KelResult answerFillSize(KelSize size, int* pSize) {
  const auto bytes = [](KelSize size) { return 6 * int64_t(size.width) * size.height + 32; };
  return answerSize(size, bytes, pSize, UINT32_MAX);
}

// `reach` is 1 if pixels that touch at a corner are neighbours, else 0.
//
// When `capacity` runs wait, they are set aside until no others are left; 0 sets none aside. The buffer then needs room
// for all runs there can be, 6 * (width + 1) * height bytes. Callers know the rectangle around the runs that were never
// set aside, and get it unless the others led to new pixels. They also know that a capacity of 1 fills nothing but the
// seed's run.
template <class T, int Channels>
Extent fillInterval(Rows<T> image, KelSize size, KelPoint seed, Interval<T, Channels> interval,
                    std::type_identity_t<const T*> newValue, int reach, int64_t capacity, void* buffer) {
  const int64_t width = size.width, height = size.height;
  Run only;  // callers know that a single row needs no buffer
  Run* const waiting = height == 1 ? &only : Scratch(buffer).take<Run>(0, alignof(Run));
  int64_t count = 0, aside = 0;  // the first ones are set aside
  Extent filled, withoutThose;

  // Fills the run around a pixel that was reached from [fromLeft, fromRight] in the row below or above, and lets it
  // wait. Returns its last column.
  const auto fillRun = [&](int64_t y, int64_t x, bool fromBelow, int64_t fromLeft, int64_t fromRight)
      __attribute__((always_inline)) {
    const auto* row = image[y];
    int64_t left = x;
    while (left > 0 && interval.contains(row + (left - 1) * Channels)) --left;
    const int64_t right = interval.template find<false>(row, x + 1, width) - 1;
    const bool isFinishedThere = fromLeft <= left && right <= fromRight;
    const Run& run = waiting[count++] = {uint32_t(y), fromBelow, isFinishedThere, int32_t(left), int32_t(right)};
    if (count - aside == capacity) aside = count;
    paint<T, Channels>(image, run, newValue);
    filled.area += run.length();
    return right;
  };

  fillRun(seed.y, seed.x, true, width, -1);  // from nowhere, and upwards first
  if (capacity == 1) {
    filled.surround(waiting[0]);
    return filled;
  }
  while (count > 0) {
    if (count == aside) withoutThose = filled, aside = capacity = 0;
    // Read in parts: copied whole, a run that was only just written keeps the processor waiting.
    const Run& run = waiting[--count];  // until the next one is found
    const int64_t y = run.row, left = run.left, right = run.right;
    const bool isFinishedThere = run.isFinishedThere;
    filled.surround(run);
    // First onwards, then back to where it came from: the order decides what is set aside.
    const int onwards = run.fromBelow ? -1 : 1;
    for (const int step : {onwards, -onwards}) {
      const int64_t next = y + step;
      if (next < 0 || next >= height || (step != onwards && isFinishedThere)) continue;
      const int64_t end = std::min(right + 1 + reach, width);
      int64_t x = std::max<int64_t>(left - reach, 0);
      while ((x = interval.template find<true>(image[next], x, end)) < end)
        x = fillRun(next, x, step < 0, left, right) + 2;
    }
  }
  return filled.area == withoutThose.area ? withoutThose : filled;
}

}  // namespace kel::segmentation

// Regions are found and painted in runs: pixels side by side in one row.
#pragma once

#include <algorithm>

#include "core/memory.h"

namespace kel::segmentation {

struct Run {
  uint32_t row : 30;             // no buffer is large enough for more
  uint32_t fromBelow : 1;        // was it reached from the row below?
  uint32_t isFinishedThere : 1;  // and is nothing left to search there?
  int32_t left, right;           // its first and its last column

  int64_t length() const { return int64_t(right) - left + 1; }
};

template <class T, int Channels> void paint(Rows<T> image, const Run& run, const T* value) {
  fillPixels<Channels* int(sizeof(T))>(value, image[run.row] + int64_t(run.left) * Channels, run.length());
}

// How many pixels a region has, and the rectangle around its runs.
struct Extent {
  int64_t area = 0;
  int32_t left = INT32_MAX, top = INT32_MAX, right = -1, bottom = -1;

  void surround(const Run& run) {
    left = std::min(left, run.left);
    top = std::min(top, int32_t(run.row));
    right = std::max(right, run.right);
    bottom = std::max(bottom, int32_t(run.row));
  }
  KelRect rect() const { return {left, top, right - left + 1, bottom - top + 1}; }
};

}  // namespace kel::segmentation

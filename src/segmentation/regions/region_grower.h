// Finds regions whose pixels are reached one from another. Nothing is painted meanwhile, so that every decision sees
// the image as it was.
#pragma once

#include "segmentation/regions/interval.h"
#include "segmentation/regions/runs.h"

namespace kel::segmentation {

// `joins(pixel, from)` decides whether a pixel is reached from its neighbour.
template <class T, int Channels, class Joins> class RegionGrower {
 public:
  // `taken` has a byte for each pixel, row after row: 0 for those that a region may still take.
  // `runs` has room for a run for each pixel. `reach` is 1 if pixels that touch at a corner are neighbours, else 0.
  RegionGrower(Rows<const T> image, KelSize size, int reach, const Joins& joins, uint8_t* taken, Run* runs)
      : image_(image),
        width_(size.width),
        height_(size.height),
        reach_(reach),
        joins_(joins),
        taken_(taken),
        runs_(runs) {}

  Extent grow(KelPoint seed) {
    count_ = 0;
    take(seed.y, seed.x);
    Extent extent;
    for (int64_t i = 0; i < count_; ++i) {
      const Run& run = runs_[i];  // a copy would wait for all of it to be written
      extent.surround(run);
      extent.area += run.length();
      if (run.row > 0) search(run, int64_t(run.row) - 1);
      if (run.row + 1 < height_) search(run, int64_t(run.row) + 1);
    }
    return extent;
  }

  void paintRegion(Rows<T> image, const T* value) const {
    for (int64_t i = 0; i < count_; ++i) paint<T, Channels>(image, runs_[i], value);
  }

 private:
  const Anywhere<T>* pixel(int64_t y, int64_t x) const { return image_[y] + x * Channels; }

  // Takes the pixel and what is reached from it to the left and to the right; returns the column behind that. Not
  // inlined, so that its loops have the registers to themselves.
  [[gnu::noinline]] int64_t take(int64_t y, int64_t x) {
    uint8_t* const taken = taken_ + y * width_;
    const auto* const row = image_[y];
    const auto joins = [taken, row, joins = joins_](int64_t to, int64_t from) {
      return !taken[to] && joins(row + to * Channels, row + from * Channels);
    };
    int64_t left = x, end = x + 1;
    while (left > 0 && joins(left - 1, left)) --left;
    if constexpr (requires { joins_.reach16(row); }) {
      while (end + 16 <= width_ && !signBits(load<Bytes>(taken + end) != 0) && joins_.reach16(row + end * Channels))
        end += 16;
    }
    while (end < width_ && joins(end, end - 1)) ++end;
    std::memset(taken + left, 1, size_t(end - left));
    runs_[count_++] = {uint32_t(y), 0, 0, int32_t(left), int32_t(end - 1)};
    return end;
  }

  // Takes what is reached from a run in a row next to it.
  void search(const Run& run, int64_t y) {
    const uint8_t* const taken = taken_ + y * width_;
    const int64_t end = std::min<int64_t>(int64_t(run.right) + 1 + reach_, width_);
    int64_t x = std::max(run.left - reach_, 0);
    while ((x = free_.find<true>(taken, x, end)) < end) x = isReached(run, y, x) ? take(y, x) : x + 1;
  }

  bool isReached(const Run& run, int64_t y, int64_t x) const {
    const int64_t last = std::min<int64_t>(x + reach_, run.right);
    for (int64_t from = std::max<int64_t>(x - reach_, run.left); from <= last; ++from) {
      if (joins_(pixel(y, x), pixel(run.row, from))) return true;
    }
    return false;
  }

  const Rows<const T> image_;
  const int64_t width_, height_;
  const int reach_;
  const Joins joins_;
  uint8_t* const taken_;
  Run* const runs_;
  const Interval<uint8_t, 1> free_ = equalTo<uint8_t>(0);
  int64_t count_ = 0;
};

}  // namespace kel::segmentation

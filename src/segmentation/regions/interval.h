// Pixels between two bounds, and where in a row they begin and end.
#pragma once

#include <bit>

#include "core/rows.h"
#include "core/simd.h"

namespace kel::segmentation {

// Both bounds belong to it. A NaN lies in no interval, and none holds a pixel if a bound is NaN.
template <class T, int Channels> class Interval {
 public:
  Interval(const Anywhere<T>* low, const Anywhere<T>* high) {
    for (int i = 0; i < Channels * kGroup; ++i) {
      low_[i / kGroup][i % kGroup] = low[i % Channels];
      high_[i / kGroup][i % kGroup] = high[i % Channels];
    }
  }

  bool contains(const Anywhere<T>* pixel) const {
    bool inside = true;
    for (int c = 0; c < Channels; ++c) inside &= low_[0][c] <= T(pixel[c]) && T(pixel[c]) <= high_[0][c];
    return inside;
  }

  // The first column in [x, end) whose pixel lies inside, or outside if that is asked for; or else `end`.
  template <bool Inside> int64_t find(const Anywhere<T>* row, int64_t x, int64_t end) const {
    const int64_t last = end - kGroup;
    if (x > last) {
      while (x < end && contains(row + x * Channels) != Inside) ++x;
      return x;
    }
    for (; x < last; x += kGroup) {
      if (const uint64_t found = search<Inside>(row + x * Channels)) return x + std::countr_zero(found) / kPixelBytes;
    }
    // Overlaps the group before, which has none.
    const uint64_t found = search<Inside>(row + last * Channels);
    return found ? last + std::countr_zero(found) / kPixelBytes : end;
  }

 private:
  static constexpr int kGroup = laneCount<T>;  // pixels that are searched together
  static constexpr int kPixelBytes = Channels * int(sizeof(T));

  // Which pixels of a group lie inside, or outside? Each has the bits of its first channel's bytes.
  template <bool Inside> uint64_t search(const Anywhere<T>* pixels) const {
    constexpr uint64_t all = [] {
      uint64_t bits = 0;
      for (int i = 0; i < 16 * Channels; ++i) bits |= uint64_t(i % kPixelBytes < int(sizeof(T))) << i;
      return bits;
    }();
    uint64_t elements = 0;
    for (int i = 0; i < Channels; ++i) {
      const auto v = load<Lanes<T>>(pixels + i * kGroup);
      elements |= uint64_t(signBits((v >= low_[i]) & (v <= high_[i]))) << 16 * i;
    }
    uint64_t inside = elements;
    for (int c = 1; c < Channels; ++c) inside &= all & elements >> c * int(sizeof(T));
    return Inside ? inside : inside ^ all;
  }

  Lanes<T> low_[Channels], high_[Channels];  // repeated as in a row
};

template <class T> Interval<T, 1> equalTo(T value) { return {anywhere(&value), anywhere(&value)}; }

}  // namespace kel::segmentation

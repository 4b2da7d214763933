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
    for (int i = 0; i < Channels * laneCount<T>; ++i) {
      low_[i / laneCount<T>][i % laneCount<T>] = low[i % Channels];
      high_[i / laneCount<T>][i % laneCount<T>] = high[i % Channels];
    }
  }

  bool contains(const Anywhere<T>* pixel) const {
    bool inside = true;
    for (int c = 0; c < Channels; ++c) inside &= low_[0][c] <= T(pixel[c]) && T(pixel[c]) <= high_[0][c];
    return inside;
  }

  // The first column in [x, end) whose pixel lies inside, or outside if that is asked for; or else `end`.
  template <bool Inside> int64_t find(const Anywhere<T>* row, int64_t x, int64_t end) const {
    // As many pixels at a time as a vector has lanes, a bit for each byte. `first` has those of the first channel.
    constexpr int size = Channels * int(sizeof(T));
    constexpr uint64_t first = [] {
      uint64_t bits = 0;
      for (int i = 0; i < 16 * Channels; ++i) bits |= uint64_t(i % size < int(sizeof(T))) << i;
      return bits;
    }();
    for (; x + laneCount<T> <= end; x += laneCount<T>) {
      uint64_t elements = 0;
      for (int i = 0; i < Channels; ++i) {
        const auto v = load<Lanes<T>>(row + x * Channels + i * laneCount<T>);
        elements |= uint64_t(signBits((v >= low_[i]) & (v <= high_[i]))) << 16 * i;
      }
      uint64_t found = elements;
      for (int c = 1; c < Channels; ++c) found &= first & elements >> c * int(sizeof(T));
      if (!Inside) found ^= first;
      if (found) return x + std::countr_zero(found) / size;
    }
    while (x < end && contains(row + x * Channels) != Inside) ++x;
    return x;
  }

 private:
  Lanes<T> low_[Channels], high_[Channels];  // repeated as in a row
};

template <class T> Interval<T, 1> equalTo(T value) { return {anywhere(&value), anywhere(&value)}; }

}  // namespace kel::segmentation

// Pixels between two bounds, and where in a row they begin and end.
#pragma once

#include <algorithm>
#include <bit>

#include "core/rows.h"
#include "core/simd.h"

namespace kel {

// Both bounds belong to it. A NaN lies in no interval, and none holds a pixel if a bound is NaN.
template <class T, int Channels> struct Interval {
  T low[Channels], high[Channels];

  bool contains(const Anywhere<T>* pixel) const {
    bool inside = true;
    for (int c = 0; c < Channels; ++c) inside &= low[c] <= T(pixel[c]) && T(pixel[c]) <= high[c];
    return inside;
  }
};

// The pixels that equal this one.
template <class T, int Channels> Interval<T, Channels> equalTo(const Anywhere<T>* pixel) {
  Interval<T, Channels> interval;
  for (int c = 0; c < Channels; ++c) interval.low[c] = interval.high[c] = pixel[c];
  return interval;
}

// The first column in [x, end) whose pixel lies inside of the interval, or outside if that is asked for; or else `end`.
template <bool Inside, class T, int Channels>
int64_t findPixel(const Anywhere<T>* row, int64_t x, int64_t end, const Interval<T, Channels>& interval) {
  if constexpr (Channels == 1) {
    const auto low = spread(interval.low[0]), high = spread(interval.high[0]);
    for (; x + laneCount<T> <= end; x += laneCount<T>) {
      const auto pixels = load<Lanes<T>>(row + x);
      const int inside = signBits((pixels >= low) & (pixels <= high));
      if (const int found = Inside ? inside : inside ^ 0xFFFF) {
        return x + std::countr_zero(unsigned(found)) / int(sizeof(T));
      }
    }
  }
  while (x < end && interval.contains(row + x * Channels) != Inside) ++x;
  return x;
}

}  // namespace kel

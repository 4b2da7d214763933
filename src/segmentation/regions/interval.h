// Pixels between two bounds, and where in a row they begin and end.
#pragma once

#include <bit>

#include "core/rows.h"
#include "core/simd.h"

namespace kel::segmentation {

// Both bounds belong to it. A NaN lies in no interval, and none holds a pixel if a bound is NaN.
//
// A single comparison does for unsigned values: is one as far above the lower bound as the upper one is, at most? Those
// below it wrap around, and are farther.
template <class T, int Channels> class Interval {
 public:
  // Unsigned bounds need low <= high.
  Interval(const Anywhere<T>* low, const Anywhere<T>* high) {
    for (int i = 0; i < Channels * kGroup; ++i) {
      const T from = low[i % Channels], to = high[i % Channels];
      low_[i / kGroup][i % kGroup] = from;
      high_[i / kGroup][i % kGroup] = kIsUnsigned ? T(to - from) : to;
    }
  }

  bool contains(const Anywhere<T>* pixel) const {
    bool inside = true;
    for (int c = 0; c < Channels; ++c) {
      const T value = pixel[c], low = low_[0][c], high = high_[0][c];
      inside &= kIsUnsigned ? T(value - low) <= high : low <= value && value <= high;
    }
    return inside;
  }

  // The first column in [x, end) whose pixel lies inside, or outside if that is asked for; or else `end`.
  template <bool Inside> int64_t find(const Anywhere<T>* row, int64_t x, int64_t end) const {
    const int64_t last = end - kGroup;
    if (x > last) {
      while (x < end && contains(row + x * Channels) != Inside) ++x;
      return x;
    }
    const auto columnOf = [](uint64_t found) { return std::countr_zero(found) / kPixelBytes; };
    if (x < last) {
      // Where the first group has none, there are often many more without.
      if (const uint64_t found = search<Inside>(row + x * Channels)) return x + columnOf(found);
      x += kGroup;
      while (x < last - kMany * kGroup && !isAmongMany<Inside>(row + x * Channels)) x += kMany * kGroup;
      for (; x < last; x += kGroup) {
        if (const uint64_t found = search<Inside>(row + x * Channels)) return x + columnOf(found);
      }
    }
    // Overlaps the group before, which has none.
    const uint64_t found = search<Inside>(row + last * Channels);
    return found ? last + columnOf(found) : end;
  }

 private:
  static constexpr bool kIsUnsigned = std::is_unsigned_v<T>;
  static constexpr int kGroup = laneCount<T>;  // pixels that are searched together
  static constexpr int kMany = 4;              // groups
  static constexpr int kPixelBytes = Channels * int(sizeof(T));

  // The i-th vector of a group, element by element.
  Longs isBetween(const Anywhere<T>* group, int i) const {
    const auto v = load<Lanes<T>>(group + i * kGroup);
    if constexpr (kIsUnsigned) {
      return (Longs)(v - low_[i] <= high_[i]);
    } else {
      return (Longs)((v >= low_[i]) & (v <= high_[i]));
    }
  }

  // Which pixels of a group lie inside, or outside? Each has the bits of its first channel's bytes.
  template <bool Inside> uint64_t search(const Anywhere<T>* group) const {
    constexpr uint64_t all = [] {
      uint64_t bits = 0;
      for (int i = 0; i < 16 * Channels; ++i) bits |= uint64_t(i % kPixelBytes < int(sizeof(T))) << i;
      return bits;
    }();
    uint64_t elements = 0;
    for (int i = 0; i < Channels; ++i) elements |= uint64_t(signBits(isBetween(group, i))) << 16 * i;
    uint64_t inside = elements;
    for (int c = 1; c < Channels; ++c) inside &= all & elements >> c * int(sizeof(T));
    return Inside ? inside : inside ^ all;
  }

  // Does any pixel of many groups lie inside, or outside? Says so also if only some of its channels lie inside.
  template <bool Inside> bool isAmongMany(const Anywhere<T>* group) const {
    Longs all = isBetween(group, 0);
    for (int i = 1; i < kMany * Channels; ++i) {
      const Longs more = isBetween(group + i / Channels * Channels * kGroup, i % Channels);
      all = Inside ? all | more : all & more;
    }
    return signBits(all) != (Inside ? 0 : 0xFFFF);
  }

  Lanes<T> low_[Channels], high_[Channels];  // repeated as in a row; high_ above low_ if unsigned
};

template <class T> Interval<T, 1> equalTo(T value) { return {anywhere(&value), anywhere(&value)}; }

}  // namespace kel::segmentation

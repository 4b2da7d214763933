// How the smallest and the largest value of an image are found: first the row that holds it, then the column.
#pragma once

#include <algorithm>
#include <limits>
#include <utility>

#include "statistics/pixel_vectors.h"

namespace kel::statistics {

// Follows the smallest or the largest value, and the first row that holds it.
template <class T, bool Largest> class Extreme {
  static constexpr T limit(bool high) {
    using Limits = std::numeric_limits<T>;
    if constexpr (Limits::has_infinity) return high ? Limits::infinity() : -Limits::infinity();
    return high ? Limits::max() : Limits::min();
  }
  static constexpr T kWorst = limit(!Largest), kBest = limit(Largest);

 public:
  T value = kWorst;
  int64_t row;

  explicit Extreme(int64_t firstRow = 0) : row(firstRow) {}

  void add(Lanes<T> v) {
    best_[0] = better(v, best_[0]);
    std::swap(best_[0], best_[1]);  // by turns, so that no vector waits for the one before
  }
  void endRow(int64_t y) {
    const Lanes<T> best = better(best_[0], best_[1]), before = spread(value);
    if (!signBits(better(best, before) != before)) return;
    value = improved(value, best);
    row = y;
  }
  bool isFinal() const { return value == kBest; }

 private:
  // Not inlined, so that the loops over pixels keep their registers.
  [[gnu::noinline]] static T improved(T value, Lanes<T> best) {
    for (int i = 0; i < laneCount<T>; ++i) value = Largest ? std::max<T>(value, best[i]) : std::min<T>(value, best[i]);
    return value;
  }
  static Lanes<T> better(Lanes<T> a, Lanes<T> b) { return Largest ? maximum(a, b) : minimum(a, b); }
  Lanes<T> best_[2] = {spread(kWorst), spread(kWorst)};
};

// The first of `width` pixels whose channel holds the value, and which the mask selects; `width` if there is none.
template <class T, int Channels, bool Masked = false>
int64_t FindValueIndex(const Gather<T, Channels>& gather, const Anywhere<const T>* row, int64_t width, T value,
                       const uint8_t* mask = nullptr) {
  int64_t x = 0;
  while (x < width && !((!Masked || mask[x]) && gather.one(row, x) == value)) ++x;
  return x;
}

}  // namespace kel::statistics

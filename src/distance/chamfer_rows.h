// Distances by steps of which none is a detour: one pass down and one up, whole vectors at a time.
//
// Whole numbers need nothing to run along the rows in these passes. Each row starts with the distances to
// its own zero pixels, on both sides. There neighbours differ by one straight step at most, which stays true
// of whatever the rows above and below offer: a neighbour in the same row never knows a shorter way.
//
// For floats that holds but for the last digit, and the last digit is part of the promised bits. It comes
// from the order of the additions: one step after the other to the right, then back to the left, but for
// groups of four on the way down that take up to four steps at once.
#pragma once

#include <algorithm>
#include <type_traits>

#include "core/rows.h"
#include "core/simd.h"
#include "distance/row_distances.h"

namespace kel::distance {

// One more step. That of floats may become infinite: they always meet a finite one in `nearer`.
inline Bytes further(Bytes distance, Bytes step) { return addSaturated(distance, step); }
inline Words further(Words distance, Words step) { return addSaturated(distance, step); }
inline Floats further(Floats distance, Floats step) { return distance + step; }
inline float further(float distance, float step) { return distance + step; }
template <class D> D further(D distance, D step) { return D(std::min<int>(distance + step, kFarthest<D>)); }

template <class V> V nearer(V a, V b) {
  if constexpr (std::is_arithmetic_v<V>) {
    return std::min(a, b);
  } else {
    return minimum(a, b);
  }
}

// Reach 0: straight steps only; 1: diagonal ones too; 2: and those of a knight.
template <class D, int Reach> class ChamferRows {
 public:
  ChamferRows(Rows<const uint8_t> src, Rows<D> dst, KelSize size, const D* steps)
      : src_(src), dst_(dst), width_(size.width), height_(size.height) {
    for (int i = 0; i <= Reach; ++i) steps_[i] = steps[i], wideSteps_[i] = spread(steps[i]);
  }

  void run() {
    const RowDistances<D> startRow(steps_[0]);
    for (int64_t y = 0; y < height_; ++y) {
      startRow(src_[y], dst_[y], width_);
      if (y > 0) comeFrom(y - 1, std::max<int64_t>(y - 2, 0), dst_[y]);
      if constexpr (std::is_same_v<D, float>) runRight(y);
    }
    for (int64_t y = height_ - 1; y >= 0; --y) {
      if (y < height_ - 1) comeFrom(y + 1, std::min(y + 2, height_ - 1), dst_[y]);
      if constexpr (std::is_same_v<D, float>) runLeft(y);
    }
  }

 private:
  using V = Lanes<D>;
  static constexpr int kLanes = laneCount<D>;

  // --- From row to row ---

  // The way to pixel x through the rows beside its own.
  template <class W, class Read>
  static W through(const Anywhere<D>* near, const Anywhere<D>* far, int64_t x, const W* steps, Read read) {
    W distance = further(read(near, x), steps[0]);
    if constexpr (Reach >= 1) {
      const W diagonal = nearer(read(near, x - 1), read(near, x + 1));
      distance = nearer(distance, further(diagonal, steps[1]));
    }
    if constexpr (Reach == 2) {
      const W acrossTwo = nearer(read(near, x - 2), read(near, x + 2));
      const W downTwo = nearer(read(far, x - 1), read(far, x + 1));
      distance = nearer(distance, further(nearer(acrossTwo, downTwo), steps[2]));
    }
    return distance;
  }

  // Shortens the distances in a row by ways through the two next to it on one side. Where there is only one,
  // it stands for both: there a knight's step never beats a diagonal one.
  void comeFrom(int64_t next, int64_t afterNext, Anywhere<D>* row) const {
    const auto *near = dst_[next], *far = dst_[afterNext];
    const auto single = [&](int64_t from, int64_t to) {
      const auto read = [&](const Anywhere<D>* r, int64_t x) { return x < 0 || x >= width_ ? kFarthest<D> : D(r[x]); };
      for (int64_t x = from; x < to; ++x) row[x] = nearer(D(row[x]), through<D>(near, far, x, steps_, read));
    };
    const int64_t end = width_ - Reach;
    if (end - Reach < kLanes) return single(0, width_);

    single(0, Reach);
    const auto group = [=, this](int64_t x) {
      const auto read = [](const Anywhere<D>* r, int64_t u) { return load<V>(r + u); };
      store(row + x, nearer(load<V>(row + x), through<V>(near, far, x, wideSteps_, read)));
    };
    for (int64_t x = Reach; x < end - kLanes; x += kLanes) group(x);
    group(end - kLanes);
    single(end, width_);
  }

  // --- Along a row of floats ---

  // In the last row no way leads through the next one, so a diagonal step there and back is a step of its own.
  // Going left it counts only where it is the cheaper one.
  bool bends(int64_t y) const { return Reach == 1 && y > 0 && y == height_ - 1; }

  void runRight(int64_t y) const {
    auto* const row = dst_[y];
    const float step = steps_[0];
    if (bends(y)) {
      const float two = 2 * std::min(step, steps_[Reach]);
      for (int64_t x = 1; x < width_; ++x) {
        float distance = nearer(float(row[x]), row[x - 1] + step);
        if (x >= 2) distance = nearer(distance, row[x - 2] + two);
        row[x] = distance;
      }
      return;
    }
    float left = row[0];
    int64_t x = 1;
    const auto stepTo = [&](int64_t end) {
      for (; x < end; ++x) row[x] = left = nearer(float(row[x]), left + step);
    };
    stepTo(std::min<int64_t>(4, width_));
    if (y >= std::max(Reach, 1)) {
      const Floats steps{step, step + step, 3 * step, 4 * step}, farthest = spread(kFarthest<float>);
      for (; x + 4 <= width_ - Reach; x += 4) {
        Floats distances = load<Floats>(row + x);
        const auto isZero = distances == 0.0f;
        distances = nearer(distances, spread(left) + steps);
        if (signBits(isZero)) {
          const Floats zeros = select(isZero, Floats{}, farthest);
          distances = nearer(distances, joined<3>(farthest, zeros) + steps[0]);
          distances = nearer(distances, joined<2>(farthest, zeros) + steps[1]);
          distances = nearer(distances, joined<1>(farthest, zeros) + steps[2]);
        }
        store(row + x, distances);
        left = distances[3];
      }
    }
    stepTo(width_);
  }

  void runLeft(int64_t y) const {
    auto* const row = dst_[y];
    const float step = steps_[0];
    if (bends(y) && steps_[Reach] < step) {
      for (int64_t x = width_ - 2; x >= 0; --x) {
        float distance = nearer(float(row[x]), row[x + 1] + step);
        if (x + 2 < width_) distance = nearer(distance, row[x + 2] + 2 * steps_[Reach]);
        row[x] = distance;
      }
      return;
    }
    float right = row[width_ - 1];
    int64_t x = width_ - 1;
    const auto stepTo = [&](int64_t end) {
      while (x > end) --x, row[x] = right = nearer(float(row[x]), right + step);
    };
    while (x >= 4) {
      // Where the nearest zero pixel lies in another direction, four pixels need not wait for those to their right.
      const Floats distances = load<Floats>(row + x - 4);
      if (signBits(joined<1>(distances, spread(right)) + wideSteps_[0] < distances)) {
        stepTo(x - 4);
      } else {
        x -= 4;
        right = distances[0];
      }
    }
    stepTo(0);
  }

  Rows<const uint8_t> src_;
  Rows<D> dst_;
  int64_t width_, height_;
  D steps_[Reach + 1];
  V wideSteps_[Reach + 1];
};

}  // namespace kel::distance

// What a row knows of its distances by itself.
#pragma once

#include <algorithm>
#include <limits>

#include "core/rows.h"
#include "core/simd.h"

namespace kel::distance {

// The largest distance, which also means that there is no way.
template <class D> inline constexpr D kFarthest = std::numeric_limits<D>::max();

// Whole numbers: the way to the nearest zero pixel in the row, on either side.
template <class D> class RowDistances {
 public:
  // The step from pixel to pixel.
  explicit RowDistances(D step) {
    for (int i = 0; i < kLanes; ++i) {
      const D distance = D(std::min<int>(step * (i + 1), kFarthest<D>));
      toRight_[i] = toLeft_[kLanes - 1 - i] = distance;
      jumps_[i] = spread(distance);
    }
  }

  // Source and destination may be the same row.
  void operator()(const uint8_t* src, Anywhere<D>* row, int64_t width) const {
    if (width < kLanes) return oneByOne(src, row, width);
    const int64_t last = width - kLanes;

    // All that a group waits for is the distance of the last pixel before it.
    V before = spread(kFarthest<D>);
    const auto rightwards = [&](int64_t x) {
      const V own = jump<true, 1>(zeroOrFarthest(src + x));
      store(row + x, minimum(own, addSaturated(before, toRight_)));
      before = minimum(spreadLast(own), addSaturated(before, jumps_[kLanes - 1]));
    };
    int64_t x = 0;
    for (; x <= last; x += kLanes) rightwards(x);
    if (x < width) before = spread(D(row[last - 1])), rightwards(last);

    V after = spread(kFarthest<D>);
    const auto leftwards = [&](int64_t x) {
      const V own = jump<false, 1>(load<V>(row + x));
      store(row + x, minimum(own, addSaturated(after, toLeft_)));
      after = minimum(spreadFirst(own), addSaturated(after, jumps_[kLanes - 1]));
    };
    for (x = last; x >= 0; x -= kLanes) leftwards(x);
    if (x > -kLanes) after = spread(D(row[kLanes])), leftwards(0);
  }

 private:
  using V = Lanes<D>;
  static constexpr int kLanes = laneCount<D>;

  static V zeroOrFarthest(const uint8_t* src) {
    if constexpr (sizeof(D) == 1) {
      return (V)(load<Bytes>(src) != 0);
    } else {
      return (V)(lowShorts(load8Bytes<Bytes>(src)) != 0);
    }
  }

  // Ways within a group: jumps of 1, 2, 4 and 8 pixels get everywhere.
  template <bool Right, int Pixels> V jump(V distances) const {
    if constexpr (Pixels == kLanes) {
      return distances;
    } else {
      const V outside = spread(kFarthest<D>);
      const V behind = Right ? joined<kLanes - Pixels>(outside, distances) : joined<Pixels>(distances, outside);
      return jump<Right, 2 * Pixels>(minimum(distances, addSaturated(behind, jumps_[Pixels - 1])));
    }
  }

  void oneByOne(const uint8_t* src, Anywhere<D>* row, int64_t width) const {
    const auto further = [&](D distance) { return D(std::min<int>(distance + toRight_[0], kFarthest<D>)); };
    D distance = kFarthest<D>;
    for (int64_t x = 0; x < width; ++x) row[x] = distance = src[x] ? further(distance) : D(0);
    for (int64_t x = width - 1; x >= 0; --x) row[x] = distance = std::min(D(row[x]), further(distance));
  }

  V toRight_, toLeft_;
  V jumps_[kLanes];  // the distance of 1, 2, 3 ... pixels in all lanes
};

// Floats: nothing but the zero pixels.
template <> class RowDistances<float> {
 public:
  explicit RowDistances(float) {}
  void operator()(const uint8_t* src, Anywhere<float>* row, int64_t width) const {
    for (int64_t x = 0; x < width; ++x) row[x] = src[x] ? kFarthest<float> : 0;
  }
};

}  // namespace kel::distance

// Watershed by distance over 8-bit sources.
//
// What it takes to reach a pixel is one number: its level, the highest source value on the way there, and below that
// how far the way goes on after it has risen for the last time. Rows are swept down and up until no number sinks any
// more. Which of several equally good ways a pixel keeps follows from the order of the sweeps, and that order is part
// of the promised results, odd as some of it is.
#include <algorithm>
#include <cstring>

#include "core/scratch.h"
#include "segmentation/directions.h"
#include "segmentation/distance_borders.h"
#include "segmentation/watershed.h"

namespace kel {
namespace {

constexpr int kLevelShift = 23;
constexpr uint32_t kUnreached = 0x7FC00000;  // beyond all levels; grows with the distance, too
constexpr uint32_t kFarthest = 0x7FFFFFFF;
constexpr uint32_t kUnset = UINT32_MAX;  // gives way to everything

// The best way so far to a pixel whose neighbours are looked at one after the other.
struct Way {
  uint32_t cost;
  Direction from;

  void orBetter(uint32_t otherCost, Direction other) {
    if (otherCost < cost) cost = otherCost, from = other;
  }
};

// Distances are counted in steps to the neighbours beside a pixel and, if there are eight, to those at its corners.
// The last unit of each step is added later, to the best way only.
template <bool Eight> struct Steps {
  static constexpr bool corners = Eight, fine = false;
  uint32_t beside, corner;

  Way both(uint32_t horizontal, Direction h, uint32_t vertical, Direction v) const {
    Way way{horizontal + beside, h};
    way.orBetter(vertical + beside, v);
    return way;
  }
};

// Steps of 64. A pixel that is reached from two sides at nearly the same time lies on a slanting front: with d the
// difference between the sides, it is (d + sqrt(2 * 64 * 64 - d * d)) / 2 beyond the nearer one, instead of 64.
struct FineSteps {
  static constexpr bool corners = false, fine = true;
  static constexpr uint32_t beside = 63, corner = 0;

  Way both(uint32_t horizontal, Direction h, uint32_t vertical, Direction v) const {
    static constexpr uint8_t shorter[64] = {19, 18, 18, 17, 17, 16, 16, 15, 15, 14, 14, 14, 13, 13, 12, 12,
                                            11, 11, 11, 10, 10, 9,  9,  9,  8,  8,  8,  7,  7,  7,  6,  6,
                                            6,  5,  5,  5,  4,  4,  4,  4,  3,  3,  3,  3,  2,  2,  2,  2,
                                            2,  1,  1,  1,  1,  1,  1,  1,  0,  0,  0,  0,  0,  0,  0,  0};
    const bool vertically = vertical < horizontal;
    const uint32_t nearer = vertically ? vertical : horizontal, d = (vertically ? horizontal : vertical) - nearer;
    return {nearer + beside - (d < 64 ? shorter[d] : 0), vertically ? v : h};
  }
};

enum class Pass { First, All, Pending };

template <class Label, class Steps> class DistanceFlood {
 public:
  DistanceFlood(Rows<const uint8_t> source, Rows<Label> labels, KelSize size, Steps steps, void* buffer)
      : source_(source),
        labels_(labels),
        width_(size.width),
        height_(size.height),
        stride_(roundUp(size.width, 32)),
        steps_(steps),
        offsets_(labels.step() / int64_t(sizeof(Label))) {
    Scratch scratch(buffer);
    costs_ = scratch.take<uint32_t>(stride_ * height_, 32);
    from_ = scratch.take<Direction>(stride_ * height_, 1);
    pending_ = scratch.take<uint8_t>(stride_ * (height_ + 2), 1) + stride_;
    pendingRows_ = scratch.take<uint8_t>(height_ + 2, 1) + 1;
    std::memset(pending_ - stride_, 0, size_t(stride_ * (height_ + 2)));
    std::memset(pendingRows_ - 1, 1, size_t(height_ + 2));
  }

  void run() {
    startRow(0);
    if (costs_[0] == kUnset) costs_[0] = kUnreached;
    sweep<Pass::First, 0>(0);
    for (int64_t y = 1; y < height_; ++y) {
      startRow(y);
      sweep<Pass::First, -1>(y);
    }
    for (int64_t y = height_ - 2; y >= 0; --y) sweep<Pass::All, 1>(y);
    for (bool changed = height_ > 1; changed;) {
      for (int64_t y = 1; y < height_; ++y) {
        if (pendingRows_[y]) sweep<Pass::Pending, -1>(y);
      }
      changed = false;
      for (int64_t y = height_ - 2; y >= 0; --y) {
        if (pendingRows_[y]) changed |= sweep<Pass::Pending, 1>(y);
      }
    }
  }

  uint32_t cost(int64_t x, int64_t y) const { return costs_[y * stride_ + x]; }

 private:
  void startRow(int64_t y) {
    const auto* source = source_[y];
    const auto* labels = labels_[y];
    for (int64_t x = 0; x < width_; ++x) {
      const bool marker = labels[x] != 0;
      costs_[y * stride_ + x] = marker ? uint32_t(source[x]) << kLevelShift : kUnset;
      from_[y * stride_ + x] = marker ? itself : nowhere;
    }
  }

  // Sweeps a row to the right and back, next to the row above (Side -1) or below it (1), or without one.
  template <Pass pass, int Side> bool sweep(int64_t y) {
    constexpr Direction beside = direction(0, Side);
    const auto* const source = source_[y];
    auto* const labels = labels_[y];
    uint32_t* const costs = costs_ + y * stride_;
    const uint32_t* const other = costs + Side * stride_;
    Direction* const from = from_ + y * stride_;
    uint8_t* const pending = pending_ + y * stride_;
    const int64_t last = width_ - 1;
    bool rowChanged = false;

    const auto visit = [&](int64_t x, Way way) {
      const uint32_t level = uint32_t(source[x]) << kLevelShift;
      const uint32_t cost = std::min(std::max(level, way.cost + 1), kFarthest);
      bool changed = cost < costs[x];
      if (changed) costs[x] = cost, from[x] = way.from;
      // Also of a pixel that keeps its way: the label at its other end may have changed.
      const Label label = labels[x + offsets_[from[x]]];
      changed |= label != labels[x];
      labels[x] = label;
      if constexpr (pass != Pass::First) {
        pending[x] = 0;
        if (changed) markNeighbours(pending, x), rowChanged = true;
      }
    };
    const auto isDue = [&](int64_t x) { return pass != Pass::Pending || pending[x]; };

    if (Side != 0 && isDue(0)) visit(0, {other[0] + steps_.beside, beside});  // and never from a corner
    for (int64_t x = 1; x <= last; ++x) {
      if (!isDue(x)) continue;
      if constexpr (Side == 0) {
        visit(x, {costs[x - 1] + steps_.beside, left});
      } else if constexpr (!Steps::corners) {
        visit(x, steps_.both(costs[x - 1], left, other[x], beside));
      } else {
        Way way{costs[x - 1] + steps_.beside, left};
        const auto orCorner = [&](int dx) { way.orBetter(other[x + dx] + steps_.corner, direction(dx, Side)); };
        constexpr int firstCorner = pass == Pass::Pending && Side == 1 ? 1 : -1;
        orCorner(x < last ? firstCorner : -1);
        way.orBetter(other[x] + steps_.beside, beside);
        if (x < last) orCorner(-firstCorner);
        visit(x, way);
      }
    }
    for (int64_t x = last - 1; x >= 0; --x) {
      if (!isDue(x)) continue;
      if constexpr (Side == 0 || !Steps::fine) {
        visit(x, {costs[x + 1] + steps_.beside, right});
      } else {
        visit(x, steps_.both(costs[x + 1], right, other[x], beside));
      }
    }

    if constexpr (pass != Pass::First) {
      pendingRows_[y] = 0;
      pendingRows_[y - 1] |= rowChanged;
      pendingRows_[y + 1] |= rowChanged;
    }
    return rowChanged;
  }

  void markNeighbours(uint8_t* pending, int64_t x) const {
    if (x > 0) pending[x - 1] = 1;
    if (x + 1 < width_) pending[x + 1] = 1;
    for (uint8_t* const row : {pending - stride_, pending + stride_}) {
      row[x] = 1;
      if (Steps::corners && x > 0) row[x - 1] = 1;
      if (Steps::corners && x + 1 < width_) row[x + 1] = 1;
    }
  }

  const Rows<const uint8_t> source_;
  const Rows<Label> labels_;
  const int64_t width_, height_, stride_;
  const Steps steps_;
  const DirectionOffsets offsets_;
  uint32_t* costs_;
  Direction* from_;
  uint8_t *pending_, *pendingRows_;
};

}  // namespace

template <class Label>
void floodByDistance(Rows<const uint8_t> source, Rows<Label> markers, KelSize size, int norm, KelSegmentFlags flags,
                     void* buffer) {
  const auto flood = [&](auto steps) {
    DistanceFlood<Label, decltype(steps)> flood(source, markers, size, steps, buffer);
    flood.run();
    if (!(flags & (kelSegmentBorder4 | kelSegmentBorder8))) return;
    markBorders(
        markers, size, kBorder<Label>, !(flags & kelSegmentBorder4),
        [&](int64_t ax, int64_t ay, int64_t bx, int64_t by) { return flood.cost(ax, ay) > flood.cost(bx, by); });
  };
  if (size.width == 1 || norm == kelNormL1) return flood(Steps<false>{0, 0});
  if (norm == kelNormInf) return flood(Steps<true>{0, 0});
  if (norm == kelNormL2) return flood(Steps<true>{10, 14});
  flood(FineSteps());
}

template void floodByDistance<uint8_t>(Rows<const uint8_t>, Rows<uint8_t>, KelSize, int, KelSegmentFlags, void*);
template void floodByDistance<uint16_t>(Rows<const uint8_t>, Rows<uint16_t>, KelSize, int, KelSegmentFlags, void*);

}  // namespace kel

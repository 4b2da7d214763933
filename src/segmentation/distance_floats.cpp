// Watershed by distance over float sources.
//
// A pixel is reached on a level, the highest source value on the way there, and after a number of steps on that
// level. Rows are swept down and up until nothing changes. Which of several equally good ways a pixel keeps follows
// from the order of the sweeps, and that order is part of the promised results, odd as some of it is.
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "core/scratch.h"
#include "segmentation/directions.h"
#include "segmentation/distance_borders.h"
#include "segmentation/watershed.h"

namespace kel {
namespace {

struct Cost {
  float level;
  int32_t steps;

  // To the bit: 0 and -0 are two levels, of which neither is higher, and so a pixel on one keeps its way.
  bool isOnLevelOf(Cost other) const { return std::bit_cast<int32_t>(level) == std::bit_cast<int32_t>(other.level); }
  bool isWorseThan(Cost other) const { return level > other.level || (isOnLevelOf(other) && steps > other.steps); }
};

// The best way so far to a pixel whose neighbours are looked at one after the other.
struct Way {
  Cost cost;
  Direction from = nowhere;

  void orBetter(Cost other, Direction otherFrom) {
    if (from == nowhere || cost.isWorseThan(other)) cost = other, from = otherFrom;
  }
};

// Distances are counted in steps to the neighbours beside a pixel and, if there are eight, to those at its corners.
// The last unit of each step is added later, to the best way only.
template <bool Eight> struct Steps {
  static constexpr bool corners = Eight;
  int32_t beside, corner;

  void join(Way& way, Cost vertical, Direction from) const { way.orBetter(vertical, from); }
};

// Steps of 256. A pixel that is reached from two sides at nearly the same time lies on a slanting front, which is
// nearer than a whole step from either side.
struct FineSteps {
  static constexpr bool corners = false;
  static constexpr int32_t beside = 255, corner = 0;

  void join(Way& way, Cost vertical, Direction from) const {
    const int32_t d = vertical.steps - way.cost.steps, sum = vertical.steps + way.cost.steps;
    const bool slanting = way.from != nowhere && vertical.isOnLevelOf(way.cost) && std::abs(d) <= beside;
    way.orBetter(vertical, from);
    if (slanting) way.cost.steps = int32_t(0.5 * (std::sqrt(double(2 * 256 * 256 - d * d)) + sum) + 0.5) - beside;
  }
};

template <class Steps> class DistanceFlood {
 public:
  DistanceFlood(Rows<const float> source, Rows<uint16_t> labels, KelSize size, Steps steps, void* buffer)
      : source_(source),
        labels_(labels),
        width_(size.width),
        height_(size.height),
        steps_(steps),
        costOffsets_(width_),
        labelOffsets_(labels.step() / 2) {
    Scratch scratch(buffer);
    costs_ = scratch.take<Cost>(width_ * height_, 64);
    from_ = scratch.take<Direction>(width_ * height_, 1);
    pendingRows_ = scratch.take<uint8_t>(height_ + 2, 1) + 1;
    std::memset(pendingRows_ - 1, 0, size_t(height_ + 2));
    for (int64_t y = 0; y < height_; ++y) {
      const auto* row = source[y];
      const auto* markers = labels[y];
      for (int64_t x = 0; x < width_; ++x) {
        costs_[y * width_ + x] = {row[x], 0};
        from_[y * width_ + x] = markers[x] ? itself : nowhere;
      }
    }
  }

  void run() {
    sweepFirstRow<true>();
    for (int64_t y = 1; y < height_; ++y) sweep<-1, true>(y);
    for (int64_t y = height_ - 2; y >= 0; --y) sweep<1, false>(y);
    for (bool changed = true; changed;) {
      changed = pendingRows_[0];
      if (changed) sweepFirstRow<false>();
      for (int64_t y = 1; y < height_; ++y) {
        if (pendingRows_[y]) changed |= sweep<-1, false>(y);
      }
      if (!changed) return;
      changed = false;
      for (int64_t y = height_ - 2; y >= 0; --y) {
        if (pendingRows_[y]) changed |= sweep<1, false>(y);
      }
    }
  }

  Cost cost(int64_t x, int64_t y) const { return costs_[y * width_ + x]; }

 private:
  // The first row without the one below it.
  template <bool First> void sweepFirstRow() {
    bool changed = pass<1, 0, First>(0);
    changed |= pass<-1, 0, false>(0);
    pendingRows_[0] = changed;
    pendingRows_[1] |= changed;
  }

  // A row there and back, next to the row above (Side -1) or below it (1). Did anything change?
  template <int Side, bool First> bool sweep(int64_t y) {
    bool changed = pass<-Side, Side, First>(y);
    changed |= pass<Side, Side, false>(y);
    pendingRows_[y - 1] |= changed;
    pendingRows_[y] = changed;
    pendingRows_[y + 1] |= changed;
    return changed;
  }

  // One way through a row, to the right (Step 1) or to the left (-1). The first time, every visit is a change.
  template <int Step, int Side, bool First> bool pass(int64_t y) {
    const int64_t first = Step == 1 ? 0 : width_ - 1, last = width_ - 1 - first;
    const Cost* const costs = costs_ + y * width_;
    const Cost* const other = costs + Side * width_;
    const Direction *const from = from_ + y * width_, *const otherFrom = from + Side * width_;
    bool changed = false;
    for (int64_t x = Side == 0 ? first + Step : first; x != last + Step; x += Step) {
      if (from[x] == itself) continue;
      Way way;
      const auto orCorner = [&](int dx) {
        if (otherFrom[x + dx] == nowhere) return;
        way.orBetter({other[x + dx].level, other[x + dx].steps + steps_.corner}, direction(dx, Side));
      };
      if (x != first && from[x - Step] != nowhere) {
        way.orBetter({costs[x - Step].level, costs[x - Step].steps + steps_.beside}, direction(-Step, 0));
      }
      if constexpr (Side != 0) {
        if (Steps::corners && x != first) orCorner(-Step);
        if (otherFrom[x] != nowhere)
          steps_.join(way, {other[x].level, other[x].steps + steps_.beside}, direction(0, Side));
        if (Steps::corners && x != first && x != last) orCorner(Step);
      }
      changed |= visit(x, y, way) || First;
    }
    return changed;
  }

  // Gives a pixel the way if that is better than its own; does anything change?
  bool visit(int64_t x, int64_t y, Way way) {
    Cost& cost = costs_[y * width_ + x];
    Direction& from = from_[y * width_ + x];
    auto* const label = labels_[y] + x;
    const float level = source_[y][x];

    if (way.from != nowhere && (from == nowhere || isWorse(cost, level, way.cost))) {
      from = way.from;
      cost = level > way.cost.level ? Cost{level, 0} : Cost{way.cost.level, way.cost.steps + 1};
      *label = label[labelOffsets_[from]];
      return true;
    }
    // It keeps its way, but there may be another label at the other end of it now.
    const uint16_t current = label[labelOffsets_[from]];
    if (current == *label) return false;
    const Cost origin = (&cost)[costOffsets_[from]];
    *label = current;
    cost = cost.isOnLevelOf(origin) ? Cost{origin.level, origin.steps + 1} : Cost{std::max(origin.level, level), 0};
    return true;
  }

  // A pixel that lies higher than its neighbours cannot be reached on a lower level than its own.
  static bool isWorse(Cost cost, float level, Cost way) {
    if (cost.isOnLevelOf(way)) return cost.steps > way.steps + 1;
    return cost.level > way.level && (!cost.isOnLevelOf({level, 0}) || cost.steps >= 2);
  }

  const Rows<const float> source_;
  const Rows<uint16_t> labels_;
  const int64_t width_, height_;
  const Steps steps_;
  const DirectionOffsets costOffsets_, labelOffsets_;
  Cost* costs_;
  Direction* from_;
  uint8_t* pendingRows_;
};

}  // namespace

void floodByDistance(Rows<const float> source, Rows<uint16_t> markers, KelSize size, int norm, KelSegmentFlags flags,
                     void* buffer) {
  const auto flood = [&](auto steps) {
    DistanceFlood<decltype(steps)> flood(source, markers, size, steps, buffer);
    flood.run();
    if (!(flags & (kelSegmentBorder4 | kelSegmentBorder8))) return;
    markBorders(markers, size, kBorder<uint16_t>, flags & kelSegmentBorder8,
                [&](int64_t ax, int64_t ay, int64_t bx, int64_t by) {
                  return flood.cost(ax, ay).isWorseThan(flood.cost(bx, by));
                });
  };
  if (size.width == 1 || norm == kelNormL1) return flood(Steps<false>{0, 0});
  if (norm == kelNormInf) return flood(Steps<true>{0, 0});
  if (norm == kelNormL2) return flood(Steps<true>{10, 14});
  flood(FineSteps());
}

}  // namespace kel

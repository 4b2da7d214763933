// Watershed by distance over float sources.
//
// Rows are swept down and up until nothing changes. Which of several equally good ways a pixel keeps follows from the
// order of the sweeps, and that order is part of the promised results, odd as some of it is.
#include <algorithm>
#include <bit>
#include <cstring>

#include "core/scratch.h"
#include "segmentation/watershed/distance_flood.h"
#include "segmentation/watershed/watershed.h"

namespace kel::segmentation {
namespace {

using Cost = int64_t;  // the level is its upper half
constexpr Cost kUnreached = Cost(INT32_MAX) << 32;

// Levels are integers in the order of the floats. Zero has no sign; NaN lies beyond the infinity of its own sign.
Cost levelOf(float height) {
  const int32_t bits = std::bit_cast<int32_t>(height + 0.0f);
  return Cost(std::min(bits < 0 ? bits ^ INT32_MAX : bits, INT32_MAX - 1)) << 32;
}

template <class Steps> class DistanceFlood {
 public:
  DistanceFlood(Rows<const float> source, Rows<uint16_t> labels, KelSize size, const Steps& steps, void* buffer)
      : source_(source),
        labels_(labels),
        width_(size.width),
        height_(size.height),
        steps_(steps),
        costOffsets_(width_),
        labelOffsets_(labels.step() / 2) {
    Scratch scratch(buffer);
    costs_ = scratch.take<Cost>(width_ * height_, 64);
    from_ = scratch.take<uint8_t>(width_ * height_, 1);
    dueRows_ = scratch.take<uint8_t>(height_ + 2, 1) + 1;
    std::memset(dueRows_ - 1, 0, size_t(height_ + 2));
    for (int64_t y = 0; y < height_; ++y) {
      const auto* row = source[y];
      const auto* markers = labels[y];
      for (int64_t x = 0; x < width_; ++x) {
        costs_[y * width_ + x] = markers[x] ? levelOf(row[x]) : kUnreached;
        from_[y * width_ + x] = kDue | (markers[x] ? itself : nowhere);
      }
    }
  }

  void run() {
    sweepFirstRow<Visit::First>();
    for (int64_t y = 1; y < height_; ++y) sweep<Visit::First, -1>(y);
    for (int64_t y = height_ - 2; y >= 0; --y) sweep<Visit::All, 1>(y);
    for (bool changed = true; changed;) {
      changed = dueRows_[0];
      if (changed) sweepFirstRow<Visit::Due>();
      for (int64_t y = 1; y < height_; ++y) {
        if (dueRows_[y]) changed |= sweep<Visit::Due, -1>(y);
      }
      if (!changed) return;
      changed = false;
      for (int64_t y = height_ - 2; y >= 0; --y) {
        if (dueRows_[y]) changed |= sweep<Visit::Due, 1>(y);
      }
    }
  }

  Cost cost(int64_t x, int64_t y) const { return costs_[y * width_ + x]; }

 private:
  // Beside its direction, a pixel has a bit for each of the four passes that go over it, down and up, there and back:
  // has anything changed around it since the last one?
  static constexpr uint8_t kDue = 0xF0;
  template <int Step, int Side> static constexpr uint8_t kDueIn = 16 << ((Step > 0) + 2 * (Side > 0));

  static constexpr Visit afterwards(Visit visits) { return visits == Visit::First ? Visit::All : visits; }

  // The first row, without the one below it.
  template <Visit visits> void sweepFirstRow() {
    bool changed = pass<visits, 1, 0>(0);
    changed |= pass<afterwards(visits), -1, 0>(0);
    dueRows_[0] = changed;
    dueRows_[1] |= changed;
  }

  // A row there and back, next to the row above (Side -1) or below it (1). Did anything change?
  template <Visit visits, int Side> bool sweep(int64_t y) {
    bool changed = pass<visits, -Side, Side>(y);
    changed |= pass<afterwards(visits), Side, Side>(y);
    dueRows_[y - 1] |= changed;
    dueRows_[y] = changed;
    dueRows_[y + 1] |= changed;
    return changed;
  }

  // One way through a row, to the right (Step 1) or to the left (-1).
  template <Visit visits, int Step, int Side> bool pass(int64_t y) {
    constexpr Direction behind = direction(-Step, 0), beside = direction(0, Side);
    const int64_t first = Step == 1 ? 0 : width_ - 1, last = width_ - 1 - first;
    const auto* const source = source_[y];
    auto* const labels = labels_[y];
    Cost* const costs = costs_ + y * width_;
    const Cost* const other = costs + Side * width_;
    uint8_t* const from = from_ + y * width_;
    bool changed = false;

    const auto isDue = [&](int64_t x) {
      const bool due = visits != Visit::Due || from[x] & kDueIn<Step, Side>;
      from[x] &= uint8_t(~kDueIn<Step, Side>);
      return due;
    };
    const auto visit = [&](int64_t x, Way<Cost> way) {
      const Cost level = levelOf(source[x]), cost = costs[x];
      if (visits == Visit::First && (from[x] & ~kDue) != itself) changed = true;  // whatever happens
      if (cost > std::max(level, way.cost) + 1) {  // not for a single unit, if the way only now rises to this level
        costs[x] = std::max(level, way.cost + 1);
        from[x] = uint8_t((from[x] & kDue) | way.from);
        labels[x] = labels[x + labelOffsets_[way.from]];
      } else {
        // A pixel that keeps its way looks for another label at the other end. If there is one, it counts the last step
        // anew, as a single unit: the cost never grows, and so the pixel need not look again.
        const int origin = from[x] & ~kDue;
        const uint16_t label = labels[x + labelOffsets_[origin]];
        if (label == labels[x]) return;
        const Cost there = costs[x + costOffsets_[origin]];
        labels[x] = label;
        costs[x] = cost >> 32 == there >> 32 ? there + 1 : std::max(level, there >> 32 << 32);
      }
      changed = true;
      if (visits != Visit::First) callNeighbours(x, y);
    };

    if constexpr (Side == 0) {
      for (int64_t x = first; x != last; x += Step) visit(x + Step, {costs[x] + steps_.beside, behind});
      return changed;
    }
    if (isDue(first)) visit(first, {other[first] + steps_.beside, beside});
    for (int64_t x = first; x != last;) {
      x += Step;
      if (!isDue(x)) {
        x = skipIdle<Step>(from, kDueIn<Step, Side>, x, last);
        continue;
      }
      if constexpr (Steps::corners) {
        Way<Cost> way{other[x - Step] + steps_.corner, direction(-Step, Side)};
        way.orBetter(other[x] + steps_.beside, beside);
        if (x != last) way.orBetter(other[x + Step] + steps_.corner, direction(Step, Side));
        way.orAsGood(costs[x - Step] + steps_.beside, behind);
        visit(x, way);
      } else {
        visit(x, steps_.join(costs[x - Step], behind, other[x], beside));
      }
    }
    return changed;
  }

  // Not inlined, so that the passes have the registers to themselves.
  [[gnu::noinline]] void callNeighbours(int64_t x, int64_t y) {
    const int64_t left = std::max<int64_t>(x - 1, 0), right = std::min(x + 1, width_ - 1);
    uint8_t* const from = from_ + y * width_;
    from[left] |= kDue;
    from[right] |= kDue;
    const auto call = [=](uint8_t* row) {
      row[x] |= kDue;
      if (Steps::corners) row[left] |= kDue, row[right] |= kDue;
    };
    if (y > 0) call(from - width_);
    if (y + 1 < height_) call(from + width_);
  }

  const Rows<const float> source_;
  const Rows<uint16_t> labels_;
  const int64_t width_, height_;
  const Steps steps_;
  const DirectionOffsets costOffsets_, labelOffsets_;
  Cost* costs_;
  uint8_t* from_;
  uint8_t* dueRows_;  // with a row more above and below
};

}  // namespace

void floodByDistance(Rows<const float> source, Rows<uint16_t> markers, KelSize size, KelNormKind norm,
                     KelSegmentFlags flags, void* buffer) {
  floodInSteps<Cost, 256>(size, norm, 1, [&](const auto& steps) {
    DistanceFlood flood(source, markers, size, steps, buffer);
    flood.run();
    if (flags & (kelSegmentBorder4 | kelSegmentBorder8))
      drawBorders(markers, size, kBorder<uint16_t>, flags & kelSegmentBorder8,
                  [&](int64_t x, int64_t y) { return flood.cost(x, y); });
  });
}

}  // namespace kel::segmentation

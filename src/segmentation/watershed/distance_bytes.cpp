// Watershed by distance over 8-bit sources.
//
// Rows are swept down and up until no cost sinks any more. Which of several equally good ways a pixel keeps follows
// from the order of the sweeps, and that order is part of the promised results, odd as some of it is.
#include <algorithm>
#include <cstring>

#include "core/scratch.h"
#include "segmentation/watershed/distance_flood.h"
#include "segmentation/watershed/watershed.h"

namespace kel::segmentation {
namespace {

using Cost = uint32_t;
constexpr int kLevelShift = 23;
constexpr Cost kUnreached = UINT32_MAX - 255;  // a step on there is still a larger number

template <class Label, class Steps> class DistanceFlood {
 public:
  DistanceFlood(Rows<const uint8_t> source, Rows<Label> labels, KelSize size, const Steps& steps, void* buffer)
      : source_(source),
        labels_(labels),
        width_(size.width),
        height_(size.height),
        steps_(steps),
        offsets_(labels.step() / int64_t(sizeof(Label))) {
    Scratch scratch(buffer);
    costs_ = scratch.take<Cost>(width_ * height_, 32);
    from_ = scratch.take<Direction>(width_ * height_, 1);
    due_ = scratch.take<uint8_t>(width_ * (height_ + 2), 1) + width_;
    dueRows_ = scratch.take<uint8_t>(height_ + 2, 1) + 1;
    std::memset(due_ - width_, 0, size_t(width_ * (height_ + 2)));
    std::memset(dueRows_ - 1, 1, size_t(height_ + 2));
  }

  void run() {
    start(0);
    sweep<Visit::First, 0>(0);
    for (int64_t y = 1; y < height_; ++y) {
      start(y);
      sweep<Visit::First, -1>(y);
    }
    for (int64_t y = height_ - 2; y >= 0; --y) sweep<Visit::All, 1>(y);
    for (bool changed = height_ > 1; changed;) {
      for (int64_t y = 1; y < height_; ++y) {
        if (dueRows_[y]) sweep<Visit::Due, -1>(y);
      }
      changed = false;
      for (int64_t y = height_ - 2; y >= 0; --y) {
        if (dueRows_[y]) changed |= sweep<Visit::Due, 1>(y);
      }
    }
  }

  Cost cost(int64_t x, int64_t y) const { return costs_[y * width_ + x]; }

 private:
  void start(int64_t y) {
    const auto* source = source_[y];
    const auto* labels = labels_[y];
    for (int64_t x = 0; x < width_; ++x) {
      costs_[y * width_ + x] = labels[x] ? Cost(source[x]) << kLevelShift : kUnreached;
      from_[y * width_ + x] = labels[x] ? itself : nowhere;
    }
  }

  // Sweeps a row to the right and back, next to the row above (Side -1) or below it (1), or without one (0). Did
  // anything change?
  template <Visit visits, int Side> bool sweep(int64_t y) {
    constexpr Direction beside = direction(0, Side);
    const auto* const source = source_[y];
    auto* const labels = labels_[y];
    Cost* const costs = costs_ + y * width_;
    const Cost* const other = costs + Side * width_;
    Direction* const from = from_ + y * width_;
    uint8_t* const due = due_ + y * width_;
    const int64_t last = width_ - 1;
    bool rowChanged = false;

    const auto isDue = [&](int64_t x) { return visits != Visit::Due || due[x]; };
    const auto visit = [&](int64_t x, Way<Cost> way) {
      const Cost cost = std::max(Cost(source[x]) << kLevelShift, way.cost + 1);
      bool changed = cost < costs[x];
      if (changed) costs[x] = cost, from[x] = way.from;
      // A pixel that keeps its way looks for another label at the other end, too.
      const Label label = labels[x + offsets_[from[x]]];
      changed |= label != labels[x];
      labels[x] = label;
      if constexpr (visits != Visit::First) {
        due[x] = 0;
        if (changed) callNeighbours(due, x), rowChanged = true;
      }
    };

    if (Side != 0 && isDue(0)) visit(0, {other[0] + steps_.beside, beside});  // and never from a corner
    for (int64_t x = 1; x <= last; ++x) {
      if (!isDue(x)) {
        x = skipIdle<1>(due, 1, x, last);
        continue;
      }
      if constexpr (Side == 0) {
        visit(x, {costs[x - 1] + steps_.beside, left});
      } else if constexpr (!Steps::corners) {
        visit(x, steps_.join(costs[x - 1], left, other[x], beside));
      } else {
        constexpr int firstCorner = visits == Visit::Due && Side == 1 ? 1 : -1;
        const int first = x < last ? firstCorner : -1;
        Way<Cost> way{other[x + first] + steps_.corner, direction(first, Side)};
        way.orBetter(other[x] + steps_.beside, beside);
        if (x < last) way.orBetter(other[x - firstCorner] + steps_.corner, direction(-firstCorner, Side));
        way.orAsGood(costs[x - 1] + steps_.beside, left);
        visit(x, way);
      }
    }
    for (int64_t x = last - 1; x >= 0; --x) {
      if (!isDue(x)) {
        x = skipIdle<-1>(due, 1, x, 0);
        continue;
      }
      if constexpr (Side != 0 && Steps::fine) {
        visit(x, steps_.join(costs[x + 1], right, other[x], beside));
      } else {
        visit(x, {costs[x + 1] + steps_.beside, right});
      }
    }

    if constexpr (visits != Visit::First) {
      dueRows_[y] = 0;
      dueRows_[y - 1] |= rowChanged;
      dueRows_[y + 1] |= rowChanged;
    }
    return rowChanged;
  }

  void callNeighbours(uint8_t* due, int64_t x) const {
    const int64_t left = std::max<int64_t>(x - 1, 0), right = std::min(x + 1, width_ - 1);
    if (left < x) due[left] = 1;
    if (right > x) due[right] = 1;
    for (uint8_t* const row : {due - width_, due + width_}) {
      row[x] = 1;
      if (Steps::corners) row[left] = row[right] = 1;
    }
  }

  const Rows<const uint8_t> source_;
  const Rows<Label> labels_;
  const int64_t width_, height_;
  const Steps steps_;
  const DirectionOffsets offsets_;
  Cost* costs_;
  Direction* from_;
  uint8_t *due_, *dueRows_;  // with a row more above and below
};

}  // namespace

template <class Label>
void floodByDistance(Rows<const uint8_t> source, Rows<Label> markers, KelSize size, KelNormKind norm,
                     KelSegmentFlags flags, void* buffer) {
  floodInSteps<Cost, 64>(size, norm, 0, [&](const auto& steps) {
    DistanceFlood flood(source, markers, size, steps, buffer);
    flood.run();
    // With both flags, corners don't count, though over floats they do: callers know these borders.
    if (flags & (kelSegmentBorder4 | kelSegmentBorder8))
      drawBorders(markers, size, kBorder<Label>, !(flags & kelSegmentBorder4),
                  [&](int64_t x, int64_t y) { return flood.cost(x, y); });
  });
}

template void floodByDistance<uint8_t>(Rows<const uint8_t>, Rows<uint8_t>, KelSize, KelNormKind, KelSegmentFlags,
                                       void*);
template void floodByDistance<uint16_t>(Rows<const uint8_t>, Rows<uint16_t>, KelSize, KelNormKind, KelSegmentFlags,
                                        void*);

}  // namespace kel::segmentation

// What floods by distance over bytes and over floats have in common.
//
// What it takes to reach a pixel is one number, its cost. The upper part is the level, the highest source value on the
// way there; the lower part says how far the way goes on after it has risen for the last time.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>

#include "core/rows.h"
#include "core/simd.h"

namespace kel::segmentation {

// Where a pixel was reached from. The numbers run anticlockwise from the right:
//
//   4 3 2
//   5 . 1
//   6 7 8
enum Direction : uint8_t { itself, right, upRight, up, upLeft, left, downLeft, down, downRight, nowhere };

// The neighbour `dx` columns to the right and `dy` rows down.
constexpr Direction direction(int dx, int dy) {
  constexpr Direction around[3][3] = {{upLeft, up, upRight}, {left, itself, right}, {downLeft, down, downRight}};
  return around[dy + 1][dx + 1];
}

// Which pixels of a row are looked at: in the first sweep all; in the next one again all, and from then on it is noted
// what changes; later only those that are due, since something has changed around them.
enum class Visit { First, All, Due };

// In late sweeps few pixels are due, and so the marks of eight are looked at together. Goes on from a pixel that is not
// due towards `last` (Step 1 or -1), and no farther than to the pixel before the next one whose mark has one of `bits`.
template <int Step> int64_t skipIdle(const uint8_t* marks, uint8_t bits, int64_t x, int64_t last) {
  for (; (last - x) * Step >= 8; x += 8 * Step) {
    const uint64_t due = load<uint64_t>(marks + (Step == 1 ? x + 1 : x - 8)) & bits * 0x0101010101010101u;
    if (due) return x + (Step == 1 ? std::countr_zero(due) : -std::countl_zero(due)) / 8;
  }
  return x;
}

// How many elements away that neighbour lies in an image with so many elements from row to row.
class DirectionOffsets {
 public:
  explicit DirectionOffsets(int64_t pitch) {
    for (int dy = -1; dy <= 1; ++dy)
      for (int dx = -1; dx <= 1; ++dx) offsets_[direction(dx, dy)] = dy * pitch + dx;
    offsets_[nowhere] = 0;
  }
  int64_t operator[](int from) const { return offsets_[from]; }

 private:
  int64_t offsets_[10];
};

// The best way so far to a pixel whose neighbours are looked at one after the other. The first of equal ones stays.
template <class Cost> struct Way {
  Cost cost;
  Direction from;

  void orBetter(Cost otherCost, Direction other) {
    choose(otherCost < cost, other);
    cost = std::min(cost, otherCost);
  }
  void orAsGood(Cost otherCost, Direction other) {
    choose(otherCost <= cost, other);
    cost = std::min(cost, otherCost);
  }

 private:
  // Which way is better is as good as random. In bits, since compilers like to make branches of conditions.
  void choose(bool better, Direction other) { from = Direction(from ^ ((from ^ other) & -int(better))); }
};

// How far it is to the neighbours beside a pixel and, if there are eight, to those at its corners. The last unit of
// each step is left out: it is added to the best way only.
template <class Cost, bool Eight> struct Steps {
  static constexpr bool corners = Eight, fine = false;
  Cost beside, corner;

  // From a neighbour in the same row or from one in the next.
  Way<Cost> join(Cost horizontal, Direction h, Cost vertical, Direction v) const {
    Way<Cost> way{horizontal + beside, h};
    way.orBetter(vertical + beside, v);
    return way;
  }
};

// Four neighbours, `Unit` apart, and nearly Euclidean distances. A pixel whose neighbours are reached with a difference
// of d < Unit lies on a front that slants: (d + sqrt(2 * Unit * Unit - d * d)) / 2 behind the nearer one.
template <class Cost, int Unit> class FineSteps {
 public:
  static constexpr bool corners = false, fine = true;
  static constexpr Cost beside = Unit - 1, corner = 0;

  // Slanting steps are `extra` units longer.
  explicit FineSteps(int extra) {
    for (int d = 0; d < Unit; ++d)
      slanting_[d] = uint16_t(std::lround((d + std::sqrt(double(2 * Unit * Unit - d * d))) / 2) - 1 + extra);
  }

  Way<Cost> join(Cost horizontal, Direction h, Cost vertical, Direction v) const {
    const auto [nearer, farther] = std::minmax(horizontal, vertical);
    const Cost step = farther < nearer + Unit ? slanting_[farther - nearer] : beside;
    return {nearer + step, vertical < horizontal ? v : h};
  }

 private:
  uint16_t slanting_[Unit];
};

// Calls flood(steps) with the steps of a norm. A single column has no corners to speak of.
template <class Cost, int Unit, class Flood> void floodInSteps(KelSize size, KelNormKind norm, int extra, Flood flood) {
  if (size.width == 1 || norm == kelNormL1) return flood(Steps<Cost, false>{0, 0});
  if (norm == kelNormInf) return flood(Steps<Cost, true>{0, 0});
  if (norm == kelNormL2) return flood(Steps<Cost, true>{10, 14});
  flood(FineSteps<Cost, Unit>(extra));
}

// Draws borders between segments that have grown. Of two neighbours with different labels, the one that was harder to
// reach becomes border; of equals, the later one. Labels are compared as they now are, and none with a border above it.
// `cost(x, y)` tells what it took to reach a pixel.
template <class Label, class Cost>
void drawBorders(Rows<Label> labels, KelSize size, Label border, bool corners, Cost cost) {
  for (int64_t y = 0; y < size.height; ++y) {
    auto* const row = labels[y];
    auto* const above = y > 0 ? labels[y - 1] : nullptr;
    // Compares a pixel with one above it. Is it the one that becomes border?
    const auto becomesBorder = [&](int64_t x, int64_t aboveX) {
      if (above[aboveX] == border || above[aboveX] == row[x]) return false;
      const bool becomes = cost(aboveX, y - 1) <= cost(x, y);
      (becomes ? row[x] : above[aboveX]) = border;
      return becomes;
    };

    for (int64_t x = 0; x < size.width; ++x) {
      if (above && becomesBorder(x, x)) continue;
      if (x + 1 == size.width || row[x] == row[x + 1]) continue;
      if (cost(x, y) <= cost(x + 1, y)) ++x;
      row[x] = border;
    }
    if (!above || !corners) continue;
    for (int64_t x = 0; x < size.width; ++x) {
      if (row[x] == border || (x > 0 && becomesBorder(x, x - 1))) continue;
      if (x + 1 < size.width) becomesBorder(x, x + 1);
    }
  }
}

}  // namespace kel::segmentation

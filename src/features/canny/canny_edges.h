// Edges from gradients, after Canny: ridges of the gradient's length, followed from where they are steep.
//
// A map of the ridges is drawn row by row. Only then are the edges followed and written out, so that they can
// overwrite the image that they come from.
#pragma once

#include <cmath>
#include <cstring>
#include <utility>

#include "core/rows.h"
#include "core/scratch.h"
#include "core/simd.h"

namespace kel::features {

// A cell for each pixel and a frame of one cell around them.
class EdgeMap {
 public:
  static constexpr uint8_t kCandidate = 1, kEdge = 2;  // and 0 for all others

  EdgeMap(KelSizeL size, Scratch& scratch);
  uint8_t* clearedRow(int64_t y) const;

  // Makes edges of all candidates that are connected with one, and writes the edges out.
  void finish(Rows<uint8_t> out) const;

 private:
  void follow(uint8_t* edge) const;

  const int64_t width_, height_, pitch_;
  uint8_t* const cells_;
};

// The derivatives of a row of pixels.
template <class D> struct RowGradients { Anywhere<const D>*dx, *dy; };

// How long the gradients of a row are, or 0 where that is not above the limit: |dx| + |dy|, or dx*dx + dy*dy, where
// -32768 counts as -32767, so that the sum fits. Sums end at 65535, but not in the last width % 8 columns.
void addLengths(RowGradients<int16_t> gradients, int64_t width, int32_t limit, int32_t* lengths);
void squareLengths(RowGradients<int16_t> gradients, int64_t width, int32_t limit, int32_t* lengths);

// The neighbours between which a pixel must stand out, seen along its gradient.
enum class Direction { across, down, downRight, downLeft };

// Divides the circle at odd multiples of 22.5 degrees. What lies on a boundary is diagonal.
template <class Real, class D> Direction directionOf(D dx, D dy) {
  const float x = std::abs(float(dx)), y = std::abs(float(dy));
  if (y > float(x * Real(2.414213562373095))) return Direction::down;
  if (y < float(x * Real(0.41421356237309503))) return Direction::across;
  return std::signbit(float(dx)) == std::signbit(float(dy)) ? Direction::downRight : Direction::downLeft;
}

// An edge may begin where the gradient is longer than `high`. M is the type of lengths: any will do that keeps
// their order.
//
// Part of the promised bits: pixels that are not computed in groups of four, for want of columns or because their
// row has no groups, can have rules of their own. They differ in the last digit.
template <class M, class D> struct EdgeRules {
  M high;
  float highOfOthers;
  Direction (*directionOfOthers)(D dx, D dy);
  int64_t groupedRows;  // the first ones
};

// Marks the ridges of a row on the map: pixels longer than their neighbours on both sides. Of two equal ones in
// a row or column the first is taken, of two on a diagonal none.
template <class M, class D>
void markRidges(const M* above, const M* here, const M* below, RowGradients<D> gradients, int64_t width, bool grouped,
                const EdgeRules<M, D>& rules, int32_t* groups, uint8_t* cells) {
  using Lengths = Lanes<M>;
  int64_t x = 0;
  // Most groups hold nothing. They are sorted out beforehand, since no processor can predict which.
  int32_t* end = groups;
  const int64_t groupsEnd = grouped ? width - 3 : 0;
#pragma GCC unroll 2  // keeps its speed wherever it lies
  for (; x < groupsEnd; x += 4) {
    *end = int32_t(x);
    end += signBits(load<Lengths>(here + x) > Lengths{}) != 0;
  }
  for (const int32_t* group = groups; group != end; ++group) {
    const int64_t x = *group;
    const auto length = load<Lengths>(here + x);

    Ints signs;
    Floats dx, dy;
    if constexpr (sizeof(D) == 2) {
      const Ints x4 = lowInts(load8Bytes<Shorts>(gradients.dx + x)), y4 = lowInts(load8Bytes<Shorts>(gradients.dy + x));
      signs = x4 ^ y4;
      dx = toFloats(x4), dy = toFloats(y4);
    } else {
      dx = load<Floats>(gradients.dx + x), dy = load<Floats>(gradients.dy + x);
      signs = (Ints)dx ^ (Ints)dy;
    }
    dx = absolute(dx), dy = absolute(dy);
    const Ints down = dy > dx * 2.414213562373095f, across = dy < dx * 0.41421356237309503f, left = signs < 0;
    const auto along = [&](const M* row, int64_t toLeft, const M* other, int64_t beside) {
      const auto diagonal = left ? load<Lengths>(row + x - toLeft) : load<Lengths>(row + x + toLeft);
      return down ? load<Lengths>(row + x) : across ? load<Lengths>(other + x + beside) : diagonal;
    };
    const Lengths before = along(above, -1, here, -1), after = along(below, 1, here, 1);
    const Ints ridge = (length > before) & ((length > after) | ((length == after) & (down | across)));
    const Ints edge = ridge & (length > rules.high);
    const Shorts marks = saturateToShorts(-(ridge + edge), Ints{});
    store4Bytes(cells + x, saturateToBytes(marks, marks));
  }
  for (; x < width; ++x) {
    const M length = here[x];
    if (length == 0) continue;
    const Direction direction = rules.directionOfOthers(gradients.dx[x], gradients.dy[x]);
    const bool across = direction == Direction::across, straight = across || direction == Direction::down;
    const int toRight = straight ? 0 : direction == Direction::downRight ? 1 : -1;
    const M before = across ? here[x - 1] : above[x - toRight], after = across ? here[x + 1] : below[x + toRight];
    if (length > before && (length > after || (length == after && straight))) {
      cells[x] = float(length) > rules.highOfOthers ? EdgeMap::kEdge : EdgeMap::kCandidate;
    }
  }
}

// gradientsOf(y) is called once for each row, from top to bottom, and must not spoil the gradients of the row
// before. measure(gradients, lengths) writes how long they are, or 0 for those that are no part of an edge.
template <class M, class D, class GradientsOf, class Measure>
void findEdges(KelSizeL size, Rows<uint8_t> out, Scratch scratch, const EdgeRules<M, D>& rules, GradientsOf gradientsOf,
               Measure measure) {
  const EdgeMap map(size, scratch);

  // The lengths in three rows, each between two zeros.
  const int64_t pitch = size.width + 2;
  M* const lengths = scratch.takeZeros<M>(3 * pitch);
  int32_t* const groups = scratch.take<int32_t>(size.width / 4 + 1);
  M *above = lengths + 1, *here = above + pitch, *below = here + pitch;

  RowGradients<D> gradients = gradientsOf(0), next = gradients;
  measure(gradients, here);
  for (int64_t y = 0; y < size.height; ++y) {
    if (y + 1 < size.height) {
      next = gradientsOf(y + 1);
      measure(next, below);
    } else {
      std::memset(below, 0, size_t(size.width) * sizeof(M));
    }
    markRidges(above, here, below, gradients, size.width, y < rules.groupedRows, rules, groups, map.clearedRow(y));
    std::swap(above, here);
    std::swap(here, below);
    gradients = next;
  }
  map.finish(out);
}

}  // namespace kel::features

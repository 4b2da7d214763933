// How to take the extrema that a mask covers if it is no rectangle: first down its columns, then along the row of them.
// Columns with the same members are of one kind and share their extrema, and a kind that has all members of an earlier
// one and some more builds on that one's:
//
//     . x x x .
//     x x x x x    kind 0: rows 1 to 3, for the first and the last column
//     x x x x x    kind 1: kind 0 and rows 0 and 4, for those between
//     x x x x x
//     . x x x .
#pragma once

#include <cstdint>

namespace kel::morphology {

struct ColumnKind {
  int32_t column;  // the first of this kind
  int32_t base;    // an earlier kind, or -1
  int32_t added;   // the number of members that its base does not have
};

struct ColumnPlan {
  const int32_t* kindAt;    // of each column; -1 if it is empty
  const ColumnKind* kinds;  // as many as there are rows, at most
  const int32_t* rows;      // the rows added by all kinds in their order, each in front of the one before
  int64_t count;            // of kinds; 0 if taking one member after the other is no slower
};

// For `width` columns of `height` bytes, of which those that are not 0 are members; rows lie `step` bytes apart.
// `memory` has room for height * (width + 1) numbers.
ColumnPlan planColumns(const uint8_t* grid, int64_t step, int64_t width, int64_t height, int32_t* memory);

}  // namespace kel::morphology

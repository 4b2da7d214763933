#pragma once

#include <cstdint>

namespace kel {

// Where a pixel was reached from. The numbers run anticlockwise from the right.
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

// How far away, in elements of images whose rows lie `step` elements apart, that neighbour lies.
class DirectionOffsets {
 public:
  explicit DirectionOffsets(int64_t step) {
    for (int dy = -1; dy <= 1; ++dy)
      for (int dx = -1; dx <= 1; ++dx) offsets_[direction(dx, dy)] = dy * step + dx;
    offsets_[nowhere] = 0;
  }
  int64_t operator[](int from) const { return offsets_[from]; }

 private:
  int64_t offsets_[10];
};

}  // namespace kel

// Pixels that wait, the lowest level first and on each level the one that came first.
#pragma once

#include <cstdint>

namespace kel::segmentation {

// Pixels are known by their place in a work image. Its first one is no pixel: its number, 0, ends a queue.
class LevelQueues {
 public:
  // `next` has room for a number for each place. A pixel may be queued only once.
  explicit LevelQueues(int32_t* next) : next_(next) { next_[0] = 0; }

  void append(int level, int32_t pixel) {
    next_[pixel] = 0;
    (first_[level] ? next_[last_[level]] : first_[level]) = pixel;
    last_[level] = pixel;
  }

  // Takes the next pixel of `level` or else of the lowest level above it, which `level` then is. 0 if there is none.
  int32_t take(int& level) {
    while (level < 255 && !first_[level]) ++level;
    const int32_t pixel = first_[level];
    first_[level] = next_[pixel];
    return pixel;
  }

 private:
  int32_t first_[256] = {}, last_[256];
  int32_t* const next_;
};

// The way to each neighbour in an image whose rows lie `pitch` elements apart: first the four beside a pixel, then
// those at its corners.
class Neighbours {
 public:
  explicit Neighbours(int32_t pitch) : ways_{-1, 1, -pitch, pitch, -pitch - 1, -pitch + 1, pitch - 1, pitch + 1} {}
  int32_t operator[](int i) const { return ways_[i]; }

 private:
  int32_t ways_[8];
};

}  // namespace kel::segmentation

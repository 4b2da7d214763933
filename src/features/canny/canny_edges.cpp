/*
 * Turns gradients into lengths, eight pixels at a time, and keeps the map on which ridges become
 * edges. The map takes its cells from the scratch memory and clears only its frame rows when made,
 * so clearedRow() has to be called for each row before finish() reads them. Then finish() looks
 * for edges that touch a candidate and lets follow() spread from there along the chain. The image
 * is written last, from the map alone.
 */
#include "features/canny/canny_edges.h"

#include <algorithm>
#include <bit>

namespace kel::features {

void addLengths(RowGradients<int16_t> gradients, int64_t width, int32_t limit, int32_t* lengths) {
  const auto [dx, dy] = gradients;
  int64_t x = 0;
  for (; x + 8 <= width; x += 8) {
    const auto a = load<Shorts>(dx + x), b = load<Shorts>(dy + x);
    const Words across = (Words)absolute(a), down = (Words)absolute(b);
    // Here ~down is 65535 - down, the most that can be added without wrapping: for two lengths of
    // 32768 it is 32767, and the sum stays at 65535.
    const Words sum = minimum(across, ~down) + down;  // saturated
    const Ints first = lowInts(sum), second = highInts(sum);
    store(lengths + x, first & (first > limit));
    store(lengths + x + 4, second & (second > limit));
  }
  for (; x < width; ++x) {
    const int length = std::abs(int(dx[x])) + std::abs(int(dy[x]));
    lengths[x] = length > limit ? length : 0;
  }
}

void squareLengths(RowGradients<int16_t> gradients, int64_t width, int32_t limit, int32_t* lengths) {
  const auto [dx, dy] = gradients;
  int64_t x = 0;
  for (; x + 8 <= width; x += 8) {
    const Shorts least = spread(int16_t(-INT16_MAX));
    const Shorts a = maximum(load<Shorts>(dx + x), least), b = maximum(load<Shorts>(dy + x), least);
    const Shorts low = zipLow(a, b), high = zipHigh(a, b);
    const Ints first = dotPairs(low, low), second = dotPairs(high, high);
    store(lengths + x, first & (first > limit));
    store(lengths + x + 4, second & (second > limit));
  }
  for (; x < width; ++x) {
    const int a = std::max<int>(dx[x], -INT16_MAX), b = std::max<int>(dy[x], -INT16_MAX), length = a * a + b * b;
    lengths[x] = length > limit ? length : 0;
  }
}

// Behind the map lie a few more empty cells: finish() looks at vectors of them.
EdgeMap::EdgeMap(KelSizeL size, Scratch& scratch)
    : width_(size.width),
      height_(size.height),
      pitch_(size.width + 2),
      cells_(scratch.take<uint8_t>(pitch_ * (height_ + 2) + 16)) {
  std::memset(cells_, 0, size_t(pitch_));
  std::memset(cells_ + pitch_ * (height_ + 1), 0, size_t(pitch_ + 16));
}

uint8_t* EdgeMap::clearedRow(int64_t y) const {
  uint8_t* const row = cells_ + pitch_ * (y + 1);
  std::memset(row, 0, size_t(pitch_));
  return row + 1;
}

// Goes from candidate to candidate and makes edges of them. The way back is written into the cells themselves:
// each of them remembers through which of its neighbours it was reached.
void EdgeMap::follow(uint8_t* edge) const {
  const int64_t neighbours[] = {-pitch_ - 1, -pitch_, -pitch_ + 1, -1, 1, pitch_ - 1, pitch_, pitch_ + 1};
  uint8_t* cell = edge;
  for (;;) {
    // Candidates become edges as they are entered, so none is entered twice and the walk ends. An
    // entry through neighbour 1 leaves 2 + 16 = 18, and 18 / 16 gives that neighbour again for the
    // step back. The frame holds zeros, which keeps the walk inside.
    int i = 0;
    while (i < 8 && cell[neighbours[i]] != kCandidate) ++i;
    if (i < 8) {
      cell += neighbours[i];
      *cell = uint8_t(kEdge + 16 * i);
    } else if (cell != edge) {
      cell -= neighbours[*cell / 16];
    } else {
      return;
    }
  }
}

void EdgeMap::finish(Rows<uint8_t> out) const {
  // Finds edges beside a candidate, sixteen cells at a time, whatever row they are in.
  uint8_t* const end = cells_ + pitch_ * (height_ + 1);
  for (uint8_t* cell = cells_ + pitch_ + 1; cell < end; cell += 16) {
    // The mask finds visited cells too: 18 & 2 is 2. They lack bit 0, so only a true candidate
    // sets it in `beside`.
    const Bytes edges = load<Bytes>(cell) & kEdge;
    Bytes beside{};
    for (const int64_t row : {-pitch_, int64_t(0), pitch_}) {
      for (int i = -1; i <= 1; ++i) beside |= load<Bytes>(cell + row + i);
    }
    for (uint32_t found = uint32_t(signBits((edges != 0) & ((beside & kCandidate) != 0))); found; found &= found - 1) {
      follow(cell + std::countr_zero(found));
    }
  }
  for (int64_t y = 0; y < height_; ++y) {
    const uint8_t* const cells = cells_ + pitch_ * (y + 1) + 1;
    uint8_t* const to = out[y];
    for (int64_t x = 0, width = width_; x < width; ++x) to[x] = cells[x] > kCandidate ? 255 : 0;
  }
}

}  // namespace kel::features

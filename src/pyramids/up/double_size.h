// Doubles an image with the kernel 1 4 6 4 1: new pixels are means of old ones by 1 6 1, and between these by 4 4.
#pragma once

#include "core/buffer_size.h"
#include "core/rows.h"
#include "core/scratch.h"

namespace kel {

// Sums stand for 8 pixels after the rows and for 64 after the columns. Those of bytes fit into 16 bits.
template <class T> void doubleSize(Rows<const T> source, KelSizeL from, Rows<T> target, KelSizeL to, Scratch memory) {
  using Sum = std::conditional_t<sizeof(T) == 1, int16_t, float>;
  const int64_t ringStep = roundUp(2 * from.width, 16);
  Sum* const ring = memory.take<Sum>(3 * ringStep, 64);

  // Across a single line there is nothing to sum. Floats stay at 8 pixels then, since 64 could be infinite.
  const bool isLine = from.width == 1 || from.height == 1;
  constexpr int across = sizeof(T) == 1 ? 8 : 1;
  const float scale = isLine ? 1 / 8.0f : 1 / 64.0f;

  // What follows the last pixel: itself, but in float images with two dimensions the one before it.
  const bool repeatsLast = sizeof(T) == 1 || isLine;
  const auto behind = [=](int64_t size) { return repeatsLast ? size - 1 : size - 2; };

  const auto doubleRow = [=](int64_t y) {
    Sum* const out = ring + y % 3 * ringStep;
    const auto* in = source[y];
    const int64_t last = from.width - 1;
    const auto set = [=](int64_t x, int64_t before, int64_t after) {
      out[2 * x] = Sum((in[before] + in[after]) + 6 * in[x]);
      out[2 * x + 1] = Sum(4 * (in[x] + in[after]));
    };
    if (last == 0) {
      out[0] = out[1] = Sum((from.height == 1 ? 8 : across) * in[0]);
      return;
    }
    set(0, 1, 1);
    for (int64_t x = 1; x < last; ++x) set(x, x - 1, x + 1);
    set(last, last - 1, behind(from.width));
  };
  const auto doubled = [=](int64_t y) -> const Sum* { return ring + y % 3 * ringStep; };

  const auto fillRow = [=](int64_t y, auto sum) {
    if (y >= to.height) return;
    auto* const out = target[y];
    for (int64_t x = 0; x < to.width; ++x) {
      if constexpr (sizeof(T) == 1)
        out[x] = T((sum(x) + 32) >> 6);
      else
        out[x] = sum(x) * scale;
    }
  };

  doubleRow(0);
  if (from.height == 1) {
    for (const int64_t y : {0, 1}) fillRow(y, [here = doubled(0)](int64_t x) { return across * here[x]; });
    return;
  }
  for (int64_t y = 0; y < from.height; ++y) {
    if (y + 1 < from.height) doubleRow(y + 1);
    const Sum* const here = doubled(y);
    const Sum* const above = doubled(y == 0 ? 1 : y - 1);
    const Sum* const below = doubled(y + 1 < from.height ? y + 1 : behind(from.height));
    fillRow(2 * y, [=](int64_t x) { return (above[x] + below[x]) + 6 * here[x]; });
    fillRow(2 * y + 1, [=](int64_t x) { return 4 * (here[x] + below[x]); });
  }
}

}  // namespace kel

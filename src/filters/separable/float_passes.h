// The two halves of a separable filter in single precision: along a row, and down the columns of filtered rows.
//
// Sums are promised to the bit, so each has an order of additions of its own, which depends on the number of
// taps, on the place in the row and on the place that the rows have in their ring.
#pragma once

#include <type_traits>

#include "filters/ordered_sums.h"
#include "filters/row_parts.h"
#include "filters/row_ring.h"

namespace kel::filters {

// Kernels of integers come with a divisor, by whose reciprocal the sums of both halves are multiplied. With those of
// floats it is 1.
struct RowSums {
  using Source = float;
  using Tap = float;
  using Target = float;
  Floats reciprocal;

  Floats weight(float tap) const { return spread(tap); }
  void write(Floats sum, float* out) const { store(out, sum * reciprocal); }
};

template <class Dst> struct ColumnSums {
  using Tap = float;
  using Target = Dst;
  Floats reciprocal;

  Floats weight(float tap) const { return spread(tap); }

  // Integers are cut off, not rounded.
  template <int N> void write(Group<Floats, N> sums, Dst* out) const {
    if constexpr (std::is_same_v<Dst, float>) {
      store(out, sums);
    } else {
      if constexpr (!std::is_same_v<Dst, uint16_t>) sums = sums * reciprocal;  // kernels of 16u images are floats
      storeWhole(sums, out, [](Floats sum) { return truncateToInts(sum); });
    }
  }
};

// --- Along a row ---

template <bool FloatPixels, int Channels, int Taps> void fillPart(Run<RowSums, Channels, Taps>& run, RowPart part) {
  if constexpr (Channels == 4) {
    run.fillRest(inOrderFromZero);
  } else if constexpr (Taps == 3) {
    run.fillRest(inOrder);
  } else if constexpr (Taps == 5 && Channels == 1 && FloatPixels) {
    if (part != RowPart::middle) return run.fillRest(evenAndOdd);
    run.fill(run.left & ~3, inPairs);
    run.fillRest(lastWithFirst);
  } else if constexpr (Taps == 5) {
    run.fillRest(inPairs);
  } else if constexpr (Channels == 3) {
    run.fillRest(blocksOfFour);
  } else {
    if (part != RowPart::right) run.fill(run.left & ~7, inOrderFromZero);
    run.fillRest(trees);
  }
}

// Calls filter(piece, i, count) for pieces of a row as floats: pixels i to i + count - 1, and the `beyond` pixels
// behind them. All pieces but the last one have a multiple of eight pixels, which is as much as an order of additions
// asks for. `large` has room for twice the pixels beyond.
template <int Channels, class Src, class Filter>
void inFloats(const Src* window, int64_t pixels, int64_t beyond, float* large, const Filter& filter) {
  if constexpr (std::is_same_v<Src, float>) {
    filter(window, 0, pixels);
  } else {
    alignas(64) float small[1024];  // vectors across cache lines cost time
    const int64_t more = beyond * Channels;
    const bool fits = more <= 512;
    float* const piece = fits ? small : large;
    const int64_t length = (fits ? 1024 - more : more) / Channels & ~7;
    for (int64_t i = 0; i < pixels; i += length) {
      const int64_t count = std::min(length, pixels - i);
      std::copy_n(anywhere(window + i * Channels), (count + beyond) * Channels, piece);
      filter(piece, i, count);
    }
  }
}

// Not inlined, so that all integers share it.
template <bool FloatPixels, int Channels>
[[gnu::noinline]] void filterFloats(const float* window, int64_t pixels, RowPart part, const float* kernel,
                                    int64_t taps, float reciprocal, float* out) {
  withTaps(taps, [&](auto fixed) {
    Run<RowSums, Channels, fixed> run({spread(reciprocal)}, kernel, taps, window, out, pixels);
    fillPart<FloatPixels>(run, part);
  });
}

template <class Src, int Channels>
void filterRow(const RowParts<Src, Channels>& parts, const float* kernel, float reciprocal, float* large,
               const Src* row, float* out) {
  parts.forEach(row, out, [&](RowPart part, const Src* window, float* to, int64_t pixels) {
    inFloats<Channels>(window, pixels, parts.taps - 1, large, [&](const float* piece, int64_t i, int64_t count) {
      filterFloats<std::is_same_v<Src, float>, Channels>(piece, count, part, kernel, parts.taps, reciprocal,
                                                         to + i * Channels);
    });
  });
}

// --- Down the columns ---

template <int Taps, class Dst>
void combineRows(const RowRing<float>& ring, const float* kernel, float reciprocal, Dst* out) {
  const int64_t taps = ring.taps(), top = ring.top(), length = ring.length();
  const ColumnSums<Dst> sums{spread(reciprocal)};
  const auto fill = [&](const float* weights, const auto& row, auto order) {
    constexpr int many = Taps == 0 && isOneByOne<decltype(order)> ? 32 : 16;
    fillAllSums<Taps, many>(sums, weights, taps, row, order, out, length);
  };

  // Where a window has its top in the middle of the ring, the rows from there to the ring's end are added before
  // those at its beginning, and both from the last one back.
  const int64_t toEnd = taps - top;
  if (Taps == 0 && (toEnd >= 8 || top >= 8)) {
    // But whole blocks of eight come first.
    const auto order = [=](const auto& p) { return addTrees(p, addTrees(p, zero(p), 0, toEnd), toEnd, taps); };
    return fill(
        kernel, [ring](int64_t k) { return ring[k]; }, order);
  }
  const float* rows[Taps ? Taps : 14];
  float weights[Taps ? Taps : 14];
  for (int64_t k = 0; k < taps; ++k) {
    const int64_t tap = Taps && top ? k : k < toEnd ? toEnd - 1 - k : taps - 1 - (k - toEnd);
    rows[k] = ring[tap];
    weights[k] = kernel[tap];
  }
  const auto row = [rows](int64_t k) { return rows[k]; };
  if (Taps == 5 && std::is_same_v<Dst, float> && top == 1)
    fill(weights, row, evenAndOdd);
  else
    fill(weights, row, inOrderFromZero);
}

}  // namespace kel::filters

// The two halves of a separable filter in single precision: along a row, and down the columns of filtered rows.
//
// Sums are promised to the bit, so each has an order of additions of its own, which depends on the number of
// taps, on the place in the row and on the place that the rows have in their ring.
#pragma once

#include <type_traits>

#include "filters/pipeline/exact_sums.h"
#include "filters/pipeline/ordered_sums.h"
#include "filters/pipeline/row_parts.h"
#include "filters/row_ring.h"

namespace kel {

// Calls fixed(std::integral_constant<int, N>) with 3 or 5 taps or, for any other number, 0.
template <class F> void withTaps(int64_t taps, F fixed) {
  if (taps == 3)
    fixed(std::integral_constant<int, 3>());
  else if (taps == 5)
    fixed(std::integral_constant<int, 5>());
  else
    fixed(std::integral_constant<int, 0>());
}

// Integer taps come with a divisor, by whose reciprocal the sums of both halves are multiplied.
template <class T> struct RowSums {
  using Tap = T;
  using Target = float;
  Floats reciprocal;

  Floats weight(Tap tap) const { return spread(float(tap)); }
  void write(Floats sum, float* out) const { store(out, std::is_same_v<Tap, int16_t> ? sum * reciprocal : sum); }
};

template <class Dst, class T> struct ColumnSums {
  using Tap = T;
  using Target = Dst;
  Floats reciprocal;

  Floats weight(Tap tap) const { return spread(float(tap)); }

  // Integers are cut off, not rounded.
  template <int N> void write(Group<Floats, N> sums, Dst* out) const {
    if constexpr (std::is_same_v<Tap, int16_t>) sums = sums * reciprocal;
    if constexpr (std::is_same_v<Dst, float>)
      store(out, sums);
    else
      storeWhole(sums, out, [](Floats sum) { return truncateToInts(sum); });
  }
};

// --- Along a row ---

template <class Src, class Tap, int Channels, int Taps>
void fillPart(Run<RowSums<Tap>, Channels, Taps, Src>& run, RowPart part) {
  if constexpr (Channels == 4) {
    run.fillRest(inOrderFromZero);
  } else if constexpr (Taps == 3) {
    run.fillRest(inOrder);
  } else if constexpr (Taps == 5 && Channels == 1 && std::is_same_v<Src, float>) {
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

template <class Src, class Tap, int Channels>
void filterRow(const RowParts<Src, Channels>& parts, const Tap* kernel, float reciprocal, const Src* row, float* out) {
  withTaps(parts.taps, [&](auto taps) {
    parts.forEach(row, out, [&](RowPart part, const Src* window, float* to, int64_t pixels) {
      Run<RowSums<Tap>, Channels, taps, Src> run({spread(reciprocal)}, kernel, parts.taps, window, to, pixels);
      fillPart(run, part);
    });
  });
}

// --- Down the columns ---

template <int Taps, class Dst, class Tap>
void combineRows(const RowRing<float>& ring, const Tap* kernel, float reciprocal, Dst* out) {
  const int64_t taps = ring.taps(), top = ring.top(), length = ring.length();
  const ColumnSums<Dst, Tap> sums{spread(reciprocal)};

  // Where a window has its top in the middle of the ring, the rows from there to the ring's end are added before
  // those at its beginning, and both from the last one back.
  const int64_t toEnd = taps - top;
  if (Taps == 0 && (toEnd >= 8 || top >= 8)) {
    // But whole blocks of eight come first.
    const auto order = [=](const auto& p) { return addTrees(p, addTrees(p, zero(p), 0, toEnd), toEnd, taps); };
    return fillAllSums<0, 16>(
        sums, kernel, taps, [ring](int64_t k) { return ring[k]; }, order, out, length);
  }
  struct {
    const float* row[Taps ? Taps : 14];
    const float* operator()(int64_t k) const { return row[k]; }
  } rows;
  Tap weights[Taps ? Taps : 14];
  for (int64_t k = 0; k < taps; ++k) {
    const int64_t tap = Taps && top ? k : k < toEnd ? toEnd - 1 - k : taps - 1 - (k - toEnd);
    rows.row[k] = ring[tap];
    weights[k] = *anywhere(kernel + tap);
  }
  const auto fill = [&](auto order) {
    fillAllSums<Taps, Taps ? 8 : 16>(sums, weights, taps, rows, order, out, length);
  };
  if (Taps == 5 && std::is_same_v<Dst, float> && top == 1)
    fill(evenAndOdd);
  else
    fill(inOrderFromZero);
}

}  // namespace kel

// The two halves of a separable filter whose sums are small: in exact integers, where every order of additions gives
// the same.
#pragma once

#include <cstring>
#include <type_traits>

#include "filters/exact_sums.h"
#include "filters/row_parts.h"
#include "filters/row_ring.h"

namespace kel::filters {

inline bool hasNegativeTap(const int16_t* kernel, int64_t taps) {
  return std::any_of(anywhere(kernel), anywhere(kernel) + taps, [](int16_t tap) { return tap < 0; });
}

// Calls make(i, out + i) for values i .. i + Width - 1 until all n are made. The last ones may overlap those before
// them; if there are fewer than Width at all, the others go elsewhere.
template <int Width, class Out, class Make>
[[gnu::always_inline]] inline void inVectors(Out* out, int64_t n, const Make& make) {
  if (n < Width) {
    Out all[Width];
    make(0, all);
    std::memcpy(out, all, size_t(n) * sizeof(Out));
    return;
  }
  int64_t i = 0;
  for (; i + Width <= n; i += Width) make(i, out + i);
  if (i < n) make(n - Width, out + n - Width);
}

// Filters a row into floats, which are multiplied by the reciprocal, or into the sums themselves if they have 16
// bits. The scratch of the parts has 32 bytes more than they need.
template <int Taps, class Src, int Channels, class Weights, class Out>
[[gnu::flatten]] void filterRowExactly(const RowParts<Src, Channels>& parts, const Weights* pairs, float reciprocal,
                                       const Src* row, Out* out) {
  constexpr int width = 16, half = 8 / sizeof(Weights{}[0]);
  const int64_t taps = Taps ? Taps : parts.taps;
  parts.forEach(row, out, [&](RowPart part, const Src* window, Out* to, int64_t pixels) {
    const int64_t n = pixels * Channels;
    if (n < width && part == RowPart::middle) {
      // A vector would read more of the image than there is.
      std::memcpy(parts.scratch, window, size_t(n + (taps - 1) * Channels) * sizeof(Src));
      window = parts.scratch;
    }
    inVectors<width>(to, n, [=](int64_t i, Out* next) {
      const SixteenSums<Weights> sums = exactSums<Channels>(window + i, pairs, taps);
      for (const auto& vector : sums.part) {
        const auto [a, b] = sorted<Channels>(vector);
        if constexpr (std::is_same_v<Out, float>) {
          store(next, toFloats(a) * reciprocal);
          store(next + half, toFloats(b) * reciprocal);
        } else {
          store(next, a);
          store(next + half, b);
        }
        next += 2 * half;
      }
    });
  });
}

// Combines rows of sums, and divides by 2^shift, toward zero. With Words as sums, none may be negative or have
// more than 16 bits, and no quotient more than 15.
//
// `kernel` holds the taps twice, one after the other: from one of them on, they stand as the rows lie in their ring.
template <class Sums, int Taps, class Dst>
[[gnu::flatten]] void combineRowsExactly(const RowRing<int16_t>& rows, const int16_t* kernel, int shift, Dst* out) {
  constexpr bool inPairs = std::is_same_v<Sums, Ints>;
  const RowRing<int16_t> ring = rows;  // a copy, which no write to `out` can change
  const int64_t taps = Taps ? Taps : ring.taps();
  const int16_t* const tap = kernel + taps - ring.top();
  const auto weigh = [=](int64_t k) { return inPairs ? spreadPair(tap[k], 0) : spread(tap[k]); };
  const auto weighPair = [=](int64_t k) { return (Shorts)spread(load<int32_t>(tap + k)); };

  // Weights of 3 or 5 taps are looked up once, others every time.
  Shorts found[Taps + 1];
  for (int k = 0; k < Taps; ++k) found[k] = inPairs && k + 1 < Taps ? weighPair(k) : weigh(k);

  inVectors<16>(out, ring.length(), [&](int64_t x, Dst* to) {
    Shorts quotients[2];
    if constexpr (inPairs) {
      Halves<Ints> sums[2]{};
      const auto add = [&](int64_t upper, int64_t lower, Shorts weights) __attribute__((always_inline)) {
        for (int i = 0; i < 2; ++i) {
          const auto a = load<Shorts>(ring.place(upper) + x + 8 * i), b = load<Shorts>(ring.place(lower) + x + 8 * i);
          sums[i] = sums[i] + Halves<Ints>{dotPairs(zipLow(a, b), weights), dotPairs(zipHigh(a, b), weights)};
        }
      };
      int64_t k = 0;
      for (; k + 2 <= taps; k += 2) add(k, k + 1, Taps ? found[k] : weighPair(k));
      if (k < taps) add(k, k, Taps ? found[k] : weigh(k));
      const auto quotient = [=](Ints v) { return (v + ((v >> 31) & ((1 << shift) - 1))) >> shift; };
      for (int i = 0; i < 2; ++i) quotients[i] = saturateToShorts(quotient(sums[i].a), quotient(sums[i].b));
    } else {
      Words sums[2]{};
      for (int64_t k = 0; k < taps; ++k) {
        const auto weight = (Words)(Taps ? found[k] : weigh(k));
        for (int i = 0; i < 2; ++i) sums[i] += load<Words>(ring.place(k) + x + 8 * i) * weight;
      }
      for (int i = 0; i < 2; ++i) quotients[i] = (Shorts)(sums[i] >> shift);
    }
    if constexpr (std::is_same_v<Dst, int16_t>) {
      store(to, quotients[0]);
      store(to + 8, quotients[1]);
    } else {
      store(to, saturateToBytes(quotients[0], quotients[1]));
    }
  });
}

}  // namespace kel::filters

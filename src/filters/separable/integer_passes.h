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
template <int Width, class Out, class Make> void inVectors(Out* out, int64_t n, Make make) {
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
template <class Sums, int Taps, class Dst>
[[gnu::flatten]] void combineRowsExactly(const RowRing<int16_t>& rows, const int16_t* kernel, int shift, Dst* out) {
  constexpr bool inPairs = std::is_same_v<Sums, Ints>;
  const RowRing<int16_t> ring = rows;  // a copy, which no write to `out` can change
  const int64_t taps = Taps ? Taps : ring.taps();
  const auto findWeight = [=](int64_t k) {  // for pairs, also that of the next tap
    if (inPairs && k + 1 < taps) return (Shorts)spread(load<int32_t>(kernel + k));
    const int16_t tap = *anywhere(kernel + k);
    return inPairs ? spreadPair(tap, 0) : spread(tap);
  };

  // Of 3 or 5 taps, rows and weights are looked up once, of others every time.
  const int16_t* foundRow[Taps + 1];
  Shorts foundWeight[Taps + 1];
  for (int k = 0; k < Taps; ++k) foundRow[k] = ring[k], foundWeight[k] = findWeight(k);
  const auto weight = [&](int64_t k) { return Taps ? foundWeight[k] : findWeight(k); };

  // Sixteen values at a time for bytes, which fill a vector then.
  const auto quotients = [&](int64_t x) {
    const auto row = [&](int64_t k) { return load<Shorts>((Taps ? foundRow[k] : ring[k]) + x); };
    if constexpr (inPairs) {
      Halves<Ints> sum{};
      for (int64_t k = 0; k < taps; k += 2) {
        const Shorts upper = row(k), lower = k + 1 < taps ? row(k + 1) : Shorts{};
        sum = sum + Halves<Ints>{dotPairs(zipLow(upper, lower), weight(k)), dotPairs(zipHigh(upper, lower), weight(k))};
      }
      const auto quotient = [=](Ints v) { return (v + ((v >> 31) & ((1 << shift) - 1))) >> shift; };
      return saturateToShorts(quotient(sum.a), quotient(sum.b));
    } else {
      Words sum{};
      for (int64_t k = 0; k < taps; ++k) sum += (Words)row(k) * (Words)weight(k);
      return (Shorts)(sum >> shift);
    }
  };
  if constexpr (std::is_same_v<Dst, int16_t>)
    inVectors<8>(out, ring.length(), [&](int64_t x, Dst* to) { store(to, quotients(x)); });
  else
    inVectors<16>(out, ring.length(),
                  [&](int64_t x, Dst* to) { store(to, saturateToBytes(quotients(x), quotients(x + 8))); });
}

}  // namespace kel::filters

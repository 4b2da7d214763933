// The two halves of a separable filter for bytes whose sums are small: in exact integers, where every order of
// additions gives the same.
#pragma once

#include <cstring>
#include <type_traits>

#include "filters/pipeline/exact_sums.h"
#include "filters/pipeline/row_parts.h"
#include "filters/row_ring.h"

namespace kel {

inline int64_t sumOfMagnitudes(const int16_t* kernel, int64_t taps) {
  int64_t sum = 0;
  for (int64_t k = 0; k < taps; ++k) sum += std::abs(*anywhere(kernel + k));
  return sum;
}

// Filters a row into floats, which are multiplied by the reciprocal, or into the sums themselves if they have 16
// bits. The scratch of the parts has 32 bytes more than they need.
template <int Taps, int Channels, class Weights, class Out>
[[gnu::flatten]] void filterRowExactly(const RowParts<uint8_t, Channels>& parts, const Weights* pairs, float reciprocal,
                                       const uint8_t* row, Out* out) {
  constexpr int width = sizeof(Weights) / sizeof(Weights{}[0]);
  const int64_t taps = Taps ? Taps : parts.taps;
  const auto make = [=](const uint8_t* p, Out* to) {
    const auto sums = sorted<Channels>(exactSum<Channels>(p, pairs, taps));
    if constexpr (std::is_same_v<Out, float>) {
      store(to, toFloats(sums.a) * reciprocal);
      store(to + width / 2, toFloats(sums.b) * reciprocal);
    } else {
      store(to, sums.a);
      store(to + width / 2, sums.b);
    }
  };
  parts.forEach(row, out, [&](RowPart part, const uint8_t* window, Out* to, int64_t pixels) {
    const int64_t n = pixels * Channels;
    for (int64_t i = 0; n >= width && i < n; i += width) {
      const int64_t x = std::min(i, n - width);  // the last ones may overlap those before them
      make(window + x, to + x);
    }
    if (n >= width) return;
    // Too few for a vector, which must not read more of the image than there is.
    if (part == RowPart::middle) std::memcpy(parts.scratch, window, size_t(n + (taps - 1) * Channels));
    Out whole[width];
    make(parts.scratch, whole);
    std::memcpy(to, whole, size_t(n) * sizeof(Out));
  });
}

// Combines rows of sums, and divides by 2^shift, toward zero.
template <int Taps, class Dst>
[[gnu::flatten]] void combineRowsExactly(const RowRing<int16_t>& rows, const int16_t* kernel, int shift, Dst* out) {
  const RowRing<int16_t> ring = rows;
  const int64_t taps = Taps ? Taps : ring.taps(), n = ring.length();
  const auto make = [=](int64_t x, Dst* to) {
    Halves<Ints> sum{};
    const auto add = [&](Shorts upper, Shorts lower, Shorts pair) {
      sum = sum + Halves<Ints>{dotPairs(zipLow(upper, lower), pair), dotPairs(zipHigh(upper, lower), pair)};
    };
    const auto row = [&](int64_t k) { return load<Shorts>(ring[k] + x); };
    int64_t k = 0;
    for (; k + 2 <= taps; k += 2) add(row(k), row(k + 1), (Shorts)spread(load<int32_t>(kernel + k)));
    if (k < taps) add(row(k), Shorts{}, spreadPair(*anywhere(kernel + k), 0));

    const auto quotient = [=](Ints x) { return (x + ((x >> 31) & ((1 << shift) - 1))) >> shift; };
    const Shorts shorts = saturateToShorts(quotient(sum.a), quotient(sum.b));
    if constexpr (std::is_same_v<Dst, int16_t>)
      store(to, shorts);
    else
      store8Bytes(to, saturateToBytes(shorts, shorts));
  };
  for (int64_t i = 0; n >= 8 && i < n; i += 8) {
    const int64_t x = std::min(i, n - 8);
    make(x, out + x);
  }
  if (n >= 8) return;
  Dst whole[8];
  make(0, whole);
  std::memcpy(out, whole, size_t(n) * sizeof(Dst));
}

}  // namespace kel

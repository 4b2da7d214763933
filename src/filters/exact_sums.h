// Exact sums of weighted integers along a row.
//
// Two taps at a time weigh pairs of values. Weights are Shorts, and sums have 32 bits, or SignedBytes, and sums
// have 16.
#pragma once

#include <bit>
#include <cstdlib>
#include <type_traits>

#include "core/rows.h"
#include "core/scratch.h"
#include "core/simd.h"
#include "filters/weighted_sums.h"

namespace kel::filters {

// How large the sum of weighted values can be, in units of the largest value.
inline int64_t sumOfMagnitudes(const int16_t* kernel, int64_t taps) {
  int64_t sum = 0;
  for (int64_t k = 0; k < taps; ++k) sum += std::abs(*anywhere(kernel + k));
  return sum;
}

// Quotients of integers are exact then.
inline bool isPowerOfTwo(int32_t divisor) { return std::has_single_bit(uint64_t(std::abs(int64_t(divisor)))); }

// With one channel, neighbours are pairs as they are: `a` holds the sums of values 0 2 4 ... and `b` those of
// 1 3 5 ... With three, `a` holds the first half of the values and `b` the second.
template <class V> struct Halves {
  V a, b;
  friend Halves operator+(Halves x, Halves y) { return {x.a + y.a, x.b + y.b}; }
};

// The values that Weights weigh, in lanes of the same size.
template <class Weights, class Src> auto read(const Src* p) {
  if constexpr (std::is_same_v<Weights, SignedBytes>)
    return load<Bytes>(p);
  else if constexpr (sizeof(Src) == 1)
    return lowShorts(load8Bytes<Bytes>(p));
  else
    return load<Shorts>(p);
}

// Each tap beside the next one. The last one comes twice: beside a 0, and behind a 0.
template <class Weights> const Weights* takePairs(Scratch& scratch, const int16_t* kernel, int64_t taps) {
  using T = std::conditional_t<std::is_same_v<Weights, SignedBytes>, int8_t, int16_t>;
  const auto* tap = anywhere(kernel);
  auto* const pairs = scratch.take<Weights>(taps + 1);
  for (int64_t k = 0; k < taps - 1; ++k) pairs[k] = spreadPair(T(tap[k]), T(tap[k + 1]));
  pairs[taps - 1] = spreadPair(T(tap[taps - 1]), T(0));
  pairs[taps] = spreadPair(T(0), T(tap[taps - 1]));
  return pairs;
}

template <class Weights>
using PairSums = Halves<std::conditional_t<std::is_same_v<Weights, SignedBytes>, Shorts, Ints>>;

template <int Channels, class Weights, class Src> PairSums<Weights> twoTaps(const Src* p, const Weights* pair) {
  const auto x = read<Weights>(p), y = read<Weights>(p + Channels);
  if constexpr (Channels == 1) return {dotPairs(x, *pair), dotPairs(y, *pair)};
  return {dotPairs(zipLow(x, y), *pair), dotPairs(zipHigh(x, y), *pair)};
}

template <int Channels, class Weights, class Src> PairSums<Weights> lastTap(const Src* p, const Weights* pair) {
  const auto x = read<Weights>(p);
  if constexpr (Channels == 1) return {dotPairs(x, pair[0]), dotPairs(x, pair[1])};
  return {dotPairs(zipLow(x, x), *pair), dotPairs(zipHigh(x, x), *pair)};
}

// The same values from left to right.
template <int Channels, class V> Halves<V> sorted(Halves<V> v) {
  if constexpr (Channels == 1) return {zipLow(v.a, v.b), zipHigh(v.a, v.b)};
  return v;
}

// The sums of sixteen values: one vector of SignedBytes, or two of Shorts side by side.
template <class Weights> using SixteenSums = Group<PairSums<Weights>, sizeof(Weights{}[0])>;

// Those of sixteen or more values from the one at p on.
template <int Channels, int Values = 16, class Weights, class Src>
auto exactSums(const Src* p, const Weights* pairs, int64_t taps) {
  constexpr int lanes = 16 / sizeof(Weights{}[0]), vectors = Values / lanes;
  Group<PairSums<Weights>, vectors> sums{};
  int64_t k = 0;
#pragma GCC unroll 2  // keeps its speed wherever it lies
  for (; k + 2 <= taps; k += 2) {
    for (int i = 0; i < vectors; ++i)
      sums.part[i] = sums.part[i] + twoTaps<Channels>(p + k * Channels + i * lanes, pairs + k);
  }
  if (k < taps) {
    for (int i = 0; i < vectors; ++i)
      sums.part[i] = sums.part[i] + lastTap<Channels>(p + k * Channels + i * lanes, pairs + k);
  }
  return sums;
}

}  // namespace kel::filters

// Rows of weighted sums whose additions have a promised order.
//
// Floats added in another order give another last bit, and callers count on every bit. Speed comes from several
// sums side by side.
#pragma once

#include <algorithm>

#include "core/rows.h"
#include "filters/weighted_sums.h"

namespace kel::filters {

// --- Orders of addition; p(k) is tap k times its value ---

template <class Value, class Weight> struct Products {
  int64_t taps;
  Value value;
  Weight weight;
  auto operator()(int64_t k) const { return value(k) * weight(k); }
};

inline constexpr auto inOrder = [](const auto& p) {
  auto s = p(0);
  for (int64_t k = 1; k < p.taps; ++k) s = s + p(k);
  return s;
};

// Those that start from 0 turn a sum of -0 into 0.
template <class Products> auto zero(const Products& p) { return decltype(p(0)){}; }

inline constexpr auto inOrderFromZero = [](const auto& p) {
  auto s = zero(p);
  for (int64_t k = 0; k < p.taps; ++k) s = s + p(k);
  return s;
};

// These leave registers for more sums side by side.
template <class Order>
inline constexpr bool isOneByOne =
    std::is_same_v<const Order, decltype(inOrder)> || std::is_same_v<const Order, decltype(inOrderFromZero)>;

// Five taps.
inline constexpr auto lastWithFirst = [](const auto& p) { return (p(4) + (p(0) + p(1))) + (p(2) + p(3)); };
inline constexpr auto inPairs = [](const auto& p) { return ((p(0) + p(1)) + (p(2) + p(3))) + p(4); };
inline constexpr auto evenAndOdd = [](const auto& p) { return ((p(0) + p(2)) + (p(1) + p(3))) + p(4); };

// Adds taps `from` to `to` - 1. Those that fill no block follow from the last one back.
template <int Block, class Products, class Sum, class AddBlock>
[[gnu::always_inline]] inline Sum addInBlocks(const Products& p, Sum s, int64_t from, int64_t to, AddBlock addBlock) {
  int64_t k = from;
  for (; k + Block <= to; k += Block) s = addBlock(s, k);
  for (int64_t i = to - 1; i >= k; --i) s = s + p(i);
  return s;
}
inline constexpr auto blocksOfFour = [](const auto& p) {
  return addInBlocks<4>(p, zero(p), 0, p.taps,
                        [&](auto s, int64_t k) { return p(k + 3) + ((p(k + 1) + p(k + 2)) + (s + p(k))); });
};
template <class Products, class Sum>
[[gnu::always_inline]] inline Sum addTrees(const Products& p, Sum s, int64_t from, int64_t to) {
  return addInBlocks<8>(p, s, from, to, [&](Sum sum, int64_t k) {
    const auto pair = [&](int i) { return p(k + i) + p(k + 4 + i); };
    return ((pair(0) + pair(2)) + (pair(1) + pair(3))) + sum;
  });
}
inline constexpr auto trees = [](const auto& p) { return addTrees(p, zero(p), 0, p.taps); };

// In a symmetric kernel, two taps at the same distance from the centre share a weight: their values are added first.
// An order sees these pairs as taps, from the outermost one inwards, and the centre by itself.
template <class Value, class Weight, class Centre> struct Pairs : Products<Value, Weight> { Centre centre; };
template <class Order> struct Symmetric {
  Order order;
  [[gnu::flatten]] auto operator()(const auto& p) const {
    const int64_t pairs = p.taps / 2;
    const auto pair = [&](int64_t k) { return p.value(k) + p.value(2 * pairs - k); };
    const auto centre = [&] { return p(pairs); };
    return order(Pairs<decltype(pair), decltype(p.weight), decltype(centre)>{{pairs, pair, p.weight}, centre});
  }
};
template <class Order> Symmetric(Order) -> Symmetric<Order>;  // clang 14 does not find it by itself
template <class Order> inline constexpr bool isSymmetric = false;
template <class Order> inline constexpr bool isSymmetric<Symmetric<Order>> = true;

inline constexpr Symmetric sevenInTwos{[](const auto& p) { return (p(0) + p(1)) + (p(2) + p.centre()); }};

// --- Sums side by side ---

// Four values, or one in every lane. Small integers remain integers until they are weighted.
template <bool One, class T> auto readValues(const T* p) {
  if constexpr (std::is_same_v<T, float>)
    return One ? spread(load<float>(p)) : load<Floats>(p);
  else if constexpr (One)
    return spread(int32_t(*anywhere(p)));
  else if constexpr (sizeof(T) == 1)
    return lowInts(load4Bytes<Bytes>(p));
  else
    return lowInts(load8Bytes<Lanes<T>>(p));
}

// Value i of tap k is at(k)[i]. Taps is their number if that is 3 or 5, or 0. `Width` sums are made at a time, of
// which the last ones may overlap those before them. Inlined whole ("flatten"): only then do the vectors of a group
// become registers. Clang inlines no more than a function's own calls then, so orders of several functions ask again.
template <int Taps, int Width, class Arithmetic, class At, class Order>
[[gnu::flatten, gnu::noinline]] void fillSums(const Arithmetic& howTo, const typename Arithmetic::Tap* kernel,
                                              int64_t taps, const At& values, Order order,
                                              typename Arithmetic::Target* out, int64_t n) {
  constexpr int vectors = (Width + 3) / 4;
  // Copies, which no write to `out` can change.
  const Arithmetic arithmetic = howTo;
  const At at = values;
  const auto tap = [&, kernel = anywhere(kernel)](int64_t k) { return arithmetic.weight(kernel[k]); };
  Floats few[Taps + 1];
  for (int k = 0; k < (isSymmetric<Order> ? Taps / 2 + 1 : Taps); ++k) few[k] = tap(k);
  const auto weight = [&](int64_t k) { return Taps ? few[k] : tap(k); };

  const auto write = [&](const auto& sums, typename Arithmetic::Target* to) {
    if constexpr (requires { arithmetic.write(sums, to); }) {
      arithmetic.write(sums, to);
    } else {
      for (int v = 0; v < vectors; ++v) arithmetic.write(sums.part[v], to + 4 * v);
    }
  };

  for (int64_t i = 0; i < n; i += Width) {
    const int64_t x = std::min(i, n - Width);
    const auto value = [&](int64_t k) {
      const auto* const p = at(k) + x;
      Group<decltype(readValues<Width == 1>(p)), vectors> group;
      for (int v = 0; v < vectors; ++v) group.part[v] = readValues<Width == 1>(p + 4 * v);
      return group;
    };
    const auto sums = order(Products<decltype(value), decltype(weight)>{Taps ? Taps : taps, value, weight});
    if constexpr (Width == 1) {
      typename Arithmetic::Target four[4];  // all the same
      write(sums, four);
      *anywhere(out + x) = four[0];
    } else {
      write(sums, out + x);
    }
  }
}

template <int Taps, int Many, class Arithmetic, class At, class Order>
void fillAllSums(const Arithmetic& arithmetic, const typename Arithmetic::Tap* kernel, int64_t taps, const At& at,
                 Order order, typename Arithmetic::Target* out, int64_t n) {
  if (n >= Many)
    fillSums<Taps, Many>(arithmetic, kernel, taps, at, order, out, n);
  else if (n >= 4)
    fillSums<Taps, 4>(arithmetic, kernel, taps, at, order, out, n);
  else
    fillSums<Taps, 1>(arithmetic, kernel, taps, at, order, out, n);
}

// --- Rows ---

// All channels have the same taps: a row is a flat run of values whose taps lie `Channels` apart.
template <int Channels, class T> struct TapsInRow {
  const T* window;
  const T* operator()(int64_t k) const { return window + k * Channels; }
};

// A part of a row, to be filled from left to right.
template <class Arithmetic, int Channels, int Taps, class Source = typename Arithmetic::Source> class Run {
 public:
  using Tap = typename Arithmetic::Tap;
  using Target = typename Arithmetic::Target;

  const int64_t taps;
  int64_t left;  // pixels

  Run(const Arithmetic& arithmetic, const Tap* kernel, int64_t taps, const Source* window, Target* out, int64_t pixels)
      : taps(taps), left(pixels), arithmetic_(arithmetic), kernel_(kernel), window_(window), out_(out) {}

  template <class Order> void fill(int64_t pixels, Order order) {
    fillValues(pixels * Channels, order);
    left -= pixels;
  }
  template <class Order> void fillRest(Order order) { fill(left, order); }

  // The rest in blocks of so many values; those that fill no block have an order of their own.
  template <int Block, class Order, class Last> void fillRestInBlocks(Order order, Last last) {
    const int64_t n = left * Channels, inBlocks = n / Block * Block;
    fillValues(inBlocks, order);
    fillValues(n - inBlocks, last);
    left = 0;
  }

  // How many pixels there are before the first one at a multiple of 16 bytes; none ever is if not even floats
  // are aligned.
  int64_t untilAligned() const {
    for (int64_t i = 0; i < left && i < 16; ++i) {
      if (reinterpret_cast<uintptr_t>(out_ + i * Channels) % 16 == 0) return i;
    }
    return left;
  }

 private:
  template <class Order> void fillValues(int64_t n, Order order) {
    const int64_t beyond = (taps - 1) * Channels;
    if (std::is_same_v<Source, float> || (Taps ? isSymmetric<Order> : beyond > 512))
      fillFrom(window_, out_, n, order);
    else
      fillConverted(n, beyond, order);
    window_ += n, out_ += n;
  }

  // Pieces of the row are converted to floats once, and not again for every tap. Only for a few pairs of taps does
  // that take longer.
  template <class Order> void fillConverted(int64_t n, int64_t beyond, Order order) const {
    alignas(64) float piece[1024];  // vectors across cache lines cost time
    const int64_t length = 1024 - beyond;
    for (int64_t i = 0; i < n; i += length) {
      const int64_t count = std::min(length, n - i);
      std::copy_n(anywhere(window_ + i), count + beyond, piece);
      fillFrom(piece, out_ + i, count, order);
    }
  }

  template <class T, class Order> void fillFrom(const T* window, Target* out, int64_t n, Order order) const {
    constexpr int many = isSymmetric<Order> ? 16 : Taps ? 8 : isOneByOne<Order> ? 32 : 16;
    fillAllSums<Taps, many>(arithmetic_, kernel_, taps, TapsInRow<Channels, T>{window}, order, out, n);
  }

  const Arithmetic arithmetic_;
  const Tap* const kernel_;
  const Source* window_;
  Target* out_;
};

}  // namespace kel::filters

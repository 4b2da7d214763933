// What filters along rows and columns have in common: sums of weighted pixels, in single precision.
#pragma once

#include <algorithm>
#include <limits>
#include <type_traits>

#include "core/simd.h"

namespace kel::filters {

// Calls fixed(std::integral_constant<int, N>) with 3 or 5 taps or, for any other number, 0.
template <class F> void withTaps(int64_t taps, const F& fixed) {
  if (taps == 3)
    fixed(std::integral_constant<int, 3>());
  else if (taps == 5)
    fixed(std::integral_constant<int, 5>());
  else
    fixed(std::integral_constant<int, 0>());
}

// --- Arithmetic: how values are read, weighted and written, a vector at a time ---

struct FloatSums {
  using Source = float;
  using Tap = float;
  using Target = float;
  using Vector = Floats;

  explicit FloatSums(int) {}
  Floats read(const float* p) const { return load<Floats>(p); }
  Floats weight(float tap) const { return spread(tap); }
  void write(Floats sum, float* out) const { store(out, sum); }
};

// 16-bit sums are formed in floats and multiplied by the reciprocal of the divisor. A sum above the
// range of 32-bit integers must be cut off before it is rounded; one below it saturates as it should.
struct WordSums {
  using Source = uint16_t;
  using Tap = uint16_t;
  using Target = uint16_t;
  using Vector = Floats;
  Floats reciprocal;

  explicit WordSums(int divisor) : reciprocal(spread(1 / float(divisor))) {}
  Floats read(const uint16_t* p) const { return toFloats(lowInts(load8Bytes<Words>(p))); }
  Floats weight(uint16_t tap) const { return spread(float(tap)); }
  void write(Floats sum, uint16_t* out) const {
    const Ints rounded = roundToInts(minimum(sum * reciprocal, spread(65535.0f)));
    store8Bytes(out, saturateToWords(rounded, rounded));
  }
};

// Vectors that are weighted and added side by side, as if they were one.
template <class Vector, int N> struct Group {
  Vector part[N];

  friend Group operator+(Group a, const Group& b) {
    for (int i = 0; i < N; ++i) a.part[i] = a.part[i] + b.part[i];
    return a;
  }
  friend Group operator*(Group a, Vector weight) {
    for (int i = 0; i < N; ++i) a.part[i] = a.part[i] * weight;
    return a;
  }
};

// Integers are weighted as floats.
template <int N> Group<Floats, N> operator*(const Group<Ints, N>& a, Floats weight) {
  Group<Floats, N> products;
  for (int i = 0; i < N; ++i) products.part[i] = toFloats(a.part[i]) * weight;
  return products;
}

using kel::store;  // for single vectors

// Vector by vector, since copied whole a group would leave its registers.
template <int N> void store(float* out, const Group<Floats, N>& group) {
  for (int i = 0; i < N; ++i) store(out + 4 * i, group.part[i]);
}

// Made whole by `toInts`, rounded or cut off, and saturated to integers of 8 or 16 bits. Sums beyond 32 bits would
// become the lowest integer, which is right only for those below; callers who know that there are none save time.
template <bool AnySums = true, int N, class T, class ToInts>
void storeWhole(const Group<Floats, N>& sums, T* out, ToInts toInts) {
  Ints whole[N];
  for (int i = 0; i < N; ++i) {
    const Floats sum = sums.part[i];
    whole[i] = toInts(AnySums ? minimum(spread(float(std::numeric_limits<T>::max())), sum) : sum);
  }
  // Either fewer values than a vector of T holds, or whole vectors.
  constexpr int lanes = std::min(laneCount<T>, 4 * N);
  static_assert(4 * N % lanes == 0);
  for (int i = 0; i < N; i += lanes / 4) {
    const auto part = [&](int k) { return whole[std::min(i + k, N - 1)]; };
    Lanes<T> values;
    if constexpr (std::is_same_v<T, uint16_t>)
      values = saturateToWords(part(0), part(1));
    else if constexpr (std::is_same_v<T, int16_t>)
      values = saturateToShorts(part(0), part(1));
    else
      values = saturateToBytes(saturateToShorts(part(0), part(1)), saturateToShorts(part(2), part(3)));
    std::memcpy(out + 4 * i, &values, sizeof(T) * lanes);
  }
}

}  // namespace kel::filters

// Small things done to ranges: look-up, sorting, the smallest and the largest element, the first one with a value.
#pragma once

#include <algorithm>

#include "core/rows.h"
#include "core/simd.h"

namespace kel {

inline void LookupTableVectorKernel_8u(const uint8_t* src, uint8_t* dst, int32_t n, const uint8_t* table) {
  for (int32_t i = 0; i < n; ++i) dst[i] = table[src[i]];
}

// In place, the smallest first; what is no number comes last.
inline KelResult SortKeys_64f(double* data, int32_t n) {
  if (!data) return kelErrNullPtr;
  if (n < 1) return kelErrSize;
  auto* const first = anywhere(data);
  std::sort(first, first + n, [](double a, double b) { return a < b || (a == a && b != b); });
  return kelOk;
}

// n must be 1 at least. Each place of a block of four vectors keeps its own extremum; a range shorter than a block is
// compared one by one. `better` chooses between elements and between vectors; of equals, the second.
template <class T, class Better> T extremum(const T* src, int64_t n, Better better) {
  constexpr int lanes = laneCount<T>, block = 4 * lanes;
  const auto* p = anywhere(src);
  T best = p[0];
  int64_t i = 0;
  if (n >= block) {
    const auto at = [=](int64_t i) { return load<Lanes<T>>(p + i); };
    Lanes<T> a = at(0), b = at(lanes), c = at(2 * lanes), d = at(3 * lanes);
    for (i = block; i + block <= n; i += block) {
      a = better(at(i), a), b = better(at(i + lanes), b);
      c = better(at(i + 2 * lanes), c), d = better(at(i + 3 * lanes), d);
    }
    T places[block];
    store(places, a), store(places + lanes, b), store(places + 2 * lanes, c), store(places + 3 * lanes, d);
    for (const T x : places) best = better(x, best);
  }
  for (; i < n; ++i) best = better(T(p[i]), best);
  return best;
}
template <class T> T smallest(const T* src, int64_t n) {
  return extremum(src, n, [](auto a, auto b) { return minimum(a, b); });
}
template <class T> T largest(const T* src, int64_t n) {
  return extremum(src, n, [](auto a, auto b) { return maximum(a, b); });
}

inline void MaxVectorKernel_16s(const int16_t* src, int64_t n, int16_t* pMax) { *pMax = largest(src, n); }
inline void MaxVectorKernel_64f(const double* src, int64_t n, double* pMax) { *anywhere(pMax) = largest(src, n); }
inline int32_t MinBlockKernel_16s(const int16_t* src, uint32_t n) { return smallest(src, n); }
inline int32_t MaxBlockKernel_16s(const int16_t* src, uint32_t n) { return largest(src, n); }
inline void MinBlockKernel_32f(const float* src, uint32_t n, float* pMin) { *anywhere(pMin) = smallest(src, n); }

// The range must hold the value, and start at a multiple of 16 bytes: up to there it can be read in vectors.
inline int32_t FindFirstKernel_16s(const int16_t* src, int16_t value) {
  for (int32_t i = 0;; i += 8) {
    if (const int found = signBits(load<Shorts>(src + i) == spread(value))) return i + __builtin_ctz(found) / 2;
  }
}

}  // namespace kel

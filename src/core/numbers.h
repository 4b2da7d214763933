// From one element type to another, with the rounding and the saturation in the name.
#pragma once

#include <nmmintrin.h>

#include <algorithm>
#include <cstdint>
#include <limits>

namespace kel {

// The nearest integer, ties to even (in the rounding mode in force, which is that one unless a
// caller changed it). Out of range and NaN give INT32_MIN: clamp first where that matters.
inline int32_t roundToInt(float x) { return _mm_cvtss_si32(_mm_set_ss(x)); }
inline int32_t roundToInt(double x) { return _mm_cvtsd_si32(_mm_set_sd(x)); }
inline int64_t roundToLong(float x) { return _mm_cvtss_si64(_mm_set_ss(x)); }

// Toward zero; out of range and NaN as above, where a plain cast would be undefined.
inline int32_t truncateToInt(float x) { return _mm_cvttss_si32(_mm_set_ss(x)); }
inline int32_t truncateToInt(double x) { return _mm_cvttsd_si32(_mm_set_sd(x)); }

// What an integer must exceed to exceed the threshold. Nothing exceeds NaN, or what is too large.
inline int32_t integerThreshold(float threshold) {
  return truncateToInt(std::min(double(INT32_MAX), double(threshold)));
}

// x / 2^places for 1 or more places, to the nearest integer, ties to even.
template <class Integer> constexpr Integer roundedShift(Integer x, int places) {
  const Integer odd = x >> places & 1;
  return (x + (Integer(1) << (places - 1)) - 1 + odd) >> places;
}

template <class T> T saturate(int64_t x) {
  return T(std::clamp<int64_t>(x, std::numeric_limits<T>::min(), std::numeric_limits<T>::max()));
}

}  // namespace kel

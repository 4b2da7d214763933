// The larger or the smaller elements of two rows, and the largest or the smallest one around each place of a row.
#pragma once

#include <algorithm>
#include <cstring>
#include <functional>

#include "core/simd.h"
#include "primitives/region.h"

namespace kel {

// Of elements that are equal, or of which one is NaN, the second.
template <class Wins, class T> T winner(T a, T b) { return Wins()(a, b) ? a : b; }

// --- Of two rows, element by element; in place or not ---

template <class Wins, class T> KelResult choosePoints(const T* src1, const T* src2, T* dst, uint32_t n) {
  return writeRange(dst, n, winner<Wins, T>, src1, src2);
}

inline constexpr auto& PointMax_8u = choosePoints<std::greater<>, uint8_t>;
inline constexpr auto& PointMax_16u = choosePoints<std::greater<>, uint16_t>;
inline constexpr auto& PointMax_32f = choosePoints<std::greater<>, float>;
inline constexpr auto& PointMax_64f = choosePoints<std::greater<>, double>;
inline constexpr auto& PointMin_8u = choosePoints<std::less<>, uint8_t>;
inline constexpr auto& PointMin_16u = choosePoints<std::less<>, uint16_t>;
inline constexpr auto& PointMin_32f = choosePoints<std::less<>, float>;
inline constexpr auto& PointMin_64f = choosePoints<std::less<>, double>;

// --- Of the window of `size` elements whose element `anchor` is this place; it ends where the row does ---

// Two windows that touch or overlap make one of up to twice the size, so a few turns over the row are enough. Each turn
// goes the way on which it reads no element that it has changed.
template <class Wins, class T> void filterRow(const T* src, T* dst, int32_t width, int32_t size, int32_t anchor) {
  constexpr int lanes = laneCount<T>;
  std::memcpy(dst, src, size_t(width) * sizeof(T));
  auto* const row = anywhere(dst);
  const auto join = [=]<class V>(V, int64_t x, int64_t other) {
    store(row + x, winner<Wins>(load<V>(row + other), load<V>(row + x)));
  };
  int64_t covered = 1, shift;
  for (int64_t toLeft = anchor; toLeft > 0; toLeft -= shift, covered += shift) {
    shift = std::min(toLeft, covered);
    int64_t x = width;
    for (; x - lanes >= shift; x -= lanes) join(Lanes<T>(), x - lanes, x - lanes - shift);
    for (; x > shift; --x) join(T(), x - 1, x - 1 - shift);
  }
  for (int64_t toRight = size - 1 - anchor; toRight > 0; toRight -= shift, covered += shift) {
    shift = std::min(toRight, covered);
    int64_t x = 0;
    for (; x + lanes + shift <= width; x += lanes) join(Lanes<T>(), x, x + shift);
    for (; x + shift < width; ++x) join(T(), x, x + shift);
    for (; x < width; ++x) row[x] = winner<Wins, T>(row[width - 1], row[x]);
  }
}

inline constexpr auto& RowMaxFilter_8u = filterRow<std::greater<>, uint8_t>;
inline constexpr auto& RowMaxFilter_16u = filterRow<std::greater<>, uint16_t>;
inline constexpr auto& RowMaxFilter_32f = filterRow<std::greater<>, float>;
inline constexpr auto& RowMaxFilter_64f = filterRow<std::greater<>, double>;
inline constexpr auto& RowMinFilter_8u = filterRow<std::less<>, uint8_t>;
inline constexpr auto& RowMinFilter_16u = filterRow<std::less<>, uint16_t>;
inline constexpr auto& RowMinFilter_32f = filterRow<std::less<>, float>;
inline constexpr auto& RowMinFilter_64f = filterRow<std::less<>, double>;

}  // namespace kel

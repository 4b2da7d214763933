// Sobel and Scharr derivatives: along one axis the slope of the image, along the other the mean of
// neighbouring slopes, neither of them normalised.
//
//   Sobel 3x3          Scharr 3x3          Prewitt 3x3        Sobel 5x5
//   slope -1 0 1       slope -1  0 1       slope -1 0 1       slope -1 -2 0 2 1
//   mean   1 2 1       mean   3 10 3       mean   1 1 1       mean   1  4 6 4 1
//
// Results of floats are promised to the bit: they are added in the order written here. Sums of bytes fit 16
// bits, in any order.
#pragma once

#include <algorithm>
#include <array>

#include "core/rows.h"
#include "core/simd.h"
#include "filters/derivatives/derivatives.h"
#include "filters/derivatives/row_pieces.h"
#include "filters/pixels.h"

namespace kel::filters {

// The filters work on single numbers and on whole vectors of them; `c` points at the middle one of
// 2 * radius + 1 neighbours. A slope with direction 1 rises to the right or downwards, one with -1 the other
// way. The operands change places then, not the sign: a flat image has a slope of 0, never of -0.
struct Sobel3 {
  static constexpr int radius = 1;
  template <class V> static V mean(const V* c) { return (c[-1] + c[1]) + (c[0] + c[0]); }
  template <class V> static V slope(const V* c, int direction) { return c[direction] - c[-direction]; }
};

struct Scharr3 {
  static constexpr int radius = 1;
  template <class V> static V mean(const V* c) { return (c[-1] + c[1]) * 3 + c[0] * 10; }
  template <class V> static V slope(const V* c, int direction) { return c[direction] - c[-direction]; }
};

struct Sobel5 {
  static constexpr int radius = 2;
  template <class V> static V mean(const V* c) { return (c[-1] + c[1]) * 4 + (c[0] * 6 + (c[-2] + c[2])); }
  template <class V> static V slope(const V* c, int direction) {
    const V near = c[direction] - c[-direction];
    return (near + near) + (c[2 * direction] - c[-2 * direction]);
  }
};

struct Prewitt3 {
  static constexpr int radius = 1;
  template <class V> static V mean(const V* c) { return (c[-1] + c[0]) + c[1]; }
  template <class V> static V slope(const V* c, int direction) { return Sobel3::slope(c, direction); }
};

// Second derivatives: their slope is that of slopes, and has no direction. X tells along which axis.
template <int X> struct SecondSobel3 : Sobel3 {
  template <class V> static V slope(const V* c, int) {
    return X != 0 ? (c[-1] - (c[0] + c[0])) + c[1] : (c[-1] + c[1]) - (c[0] + c[0]);
  }
};
template <int X> struct SecondSobel5 : Sobel5 {
  template <class V> static V slope(const V* c, int) {
    return X != 0 ? (c[-2] - (c[0] + c[0])) + c[2] : (c[-2] + c[2]) - (c[0] + c[0]);
  }
};

// The mean and the slope of a column of pixels, or of as many columns as a vector holds.
template <class V> struct Column { V mean, slope; };

template <class Filter, class V, class P> Column<V> column(P* const* row, int64_t x) {
  V pixel[2 * Filter::radius + 1];
  for (int k = 0; k <= 2 * Filter::radius; ++k) pixel[k] = pixels<V>(row[k] + x);
  return {Filter::mean(pixel + Filter::radius), Filter::slope(pixel + Filter::radius, 1)};
}

// Vectors that begin at the first five lanes of a and go on in b.
template <class V> std::array<V, 5> shifted(V a, V b) {
  return {a, joined<1>(a, b), joined<2>(a, b), joined<3>(a, b), joined<4>(a, b)};
}

// Writes the derivatives of a piece of a row. X is the direction in which dx rises, or 0 if it is not wanted;
// dy rises downwards. Columns come first: neighbouring results share their means and slopes.
template <class Filter, int X, bool Y, class T>
void derivatives(const RowPieces<T, Filter::radius>& piece, Rows<DerivativeOf<T>> dx, Rows<DerivativeOf<T>> dy) {
  constexpr int r = Filter::radius, lanes = laneCount<DerivativeOf<T>>;
  using Vector = Lanes<DerivativeOf<T>>;
  using Single = std::conditional_t<sizeof(T) == 1, int, T>;

  Anywhere<const T>* row[2 * r + 1];
  std::copy_n(piece.row, 2 * r + 1, row);
  auto* const toX = dx[piece.y] + piece.x;
  auto* const toY = dy[piece.y] + piece.x;
  const auto write = [&](int64_t x, const auto* mean, const auto* slope) {
    if constexpr (X != 0) put(toX + x, Filter::slope(mean + r, X));
    if constexpr (Y) put(toY + x, Filter::mean(slope + r));
  };

  const auto output = [&]<class V>(int64_t x, V) {
    V mean[2 * r + 1], slope[2 * r + 1];
    for (int i = 0; i <= 2 * r; ++i) {
      const Column<V> c = column<Filter, V>(row, x + i - r);
      mean[i] = c.mean;
      slope[i] = c.slope;
    }
    write(x, mean, slope);
  };

  const int64_t n = piece.width;
  if (n < lanes) {
    for (int64_t x = 0; x < n; ++x) output(x, Single{});
    return;
  }
  // The first vector may overlap the second, which goes to a multiple of 16 bytes.
  output(0, Vector{});
  int64_t x = lanes - int64_t(reinterpret_cast<uintptr_t>(X != 0 ? toX : toY) % 16 / sizeof(*toX));
  if (x + 2 * lanes <= n + 2 * r) {
    Column<Vector> a = column<Filter, Vector>(row, x - r);
#pragma GCC unroll 2  // spares copies between registers
    for (; x + 2 * lanes <= n + 2 * r; x += lanes) {
      const Column<Vector> b = column<Filter, Vector>(row, x + lanes - r);
      write(x, shifted(a.mean, b.mean).data(), shifted(a.slope, b.slope).data());
      a = b;
    }
  }
  // The last ones overlap too, since nothing may be read beyond the columns they need.
  for (; x < n; x += lanes) output(std::min(x, n - lanes), Vector{});
}

}  // namespace kel::filters

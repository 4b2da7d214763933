// The two stages of the fixed filters: what becomes of three or five neighbours in a row, and then of
// three or five rows that went through that.
//
// Results are the same to the last bit everywhere, so the brackets matter to float images. Images of bytes,
// whose filtered rows are 16-bit integers, take the same formulas: there every order is exact, and no value leaves
// 16 bits.
#pragma once

#include <algorithm>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "core/border.h"
#include "core/simd.h"

namespace kel::filters {

// --- Rows: pixels from left to right; `sum` is what the taps add up to ---

struct RowDiff3 {
  static constexpr int taps = 3, sum = 0;
  static auto at(auto a, auto, auto c) { return a - c; }
};
struct RowDiff5 {
  static constexpr int taps = 5, sum = 0;
  static auto at(auto a, auto b, auto, auto d, auto e) { return (a - e) + ((b - d) + (b - d)); }
};
struct RowSecondDiff5 {
  static constexpr int taps = 5, sum = 0;
  static auto at(auto a, auto, auto c, auto, auto e) { return (a + e) - (c + c); }
};
struct RowBinomial5 {
  static constexpr int taps = 5, sum = 16;
  static auto at(auto a, auto b, auto c, auto d, auto e) { return ((a + e) + c * 6) + (b + d) * 4; }
};
struct RowSum3 {
  static constexpr int taps = 3, sum = 3;
  static auto at(auto a, auto b, auto c) { return (a + c) + b; }
};
struct RowSum5 {
  static constexpr int taps = 5, sum = 5;
  static auto at(auto a, auto b, auto c, auto d, auto e) { return ((a + e) + c) + (b + d); }
};
// Two planes, which ColumnLaplace3 puts together.
struct RowLaplace3 {
  static constexpr int taps = 3, sum = 2;
  static auto at(auto a, auto, auto c) { return a + c; }
};
struct RowLaplace3Centre {
  static constexpr int taps = 3, sum = 8;
  static auto at(auto, auto b, auto) { return b * 8; }
};

// --- Columns: filtered rows from top to bottom ---

struct ColumnDiff3 {
  static constexpr int taps = 3;
  static auto at(auto a, auto, auto c) { return c - a; }
};
struct ColumnDiff5 {
  static constexpr int taps = 5;
  static auto at(auto a, auto b, auto, auto d, auto e) { return ((d - b) + (d - b)) + (e - a); }
};
struct ColumnLaplace3 {
  static constexpr int taps = 6;  // three rows of the first plane, then three of the second
  static auto at(auto a, auto, auto c, auto, auto centre, auto) { return ((a + c) + (a + c)) - centre; }
};
// Two planes as well: rows that went through RowBinomial5, then rows that went through RowSecondDiff5. Floats are
// added in one order in groups of four on a 16-byte boundary and in another to all other pixels.
struct ColumnLaplace5 {
  static constexpr int taps = 10;
};
struct ColumnLaplace5Group : ColumnLaplace5 {
  static auto at(auto a, auto, auto c, auto, auto e, auto p, auto q, auto r, auto s, auto t) {
    return ((a + e) - (c + c)) + ((p + t) + ((q + s) * 4 + r * 6));
  }
};
struct ColumnLaplace5Other : ColumnLaplace5 {
  static auto at(auto a, auto, auto c, auto, auto e, auto p, auto q, auto r, auto s, auto t) {
    return ((a + e) - (c + c)) + ((r * 6 + (p + t)) + (q + s) * 4);
  }
};

// The same for bytes, in fewer operations: the outer rows hold the sum of both planes, halved.
struct RowSmooth5 {
  static constexpr int taps = 5, sum = 8;
  static auto at(auto a, auto b, auto c, auto d, auto e) { return (a + e) + ((b + d) + c) * 2; }
};
struct ColumnLaplace5Bytes {
  static constexpr int taps = 10;
  static auto at(auto a, auto, auto c, auto, auto e, auto, auto q, auto r, auto s, auto) {
    return ((a + e) + (((q + s) + (r + r)) - c) * 2) * 2;
  }
};

// Sums of nine and of 25 pixels to their mean. That of bytes is rounded to nearest; the factors, 32768 / 9 and
// 131072 / 25, are exact enough for all sums that there are.
inline auto ninth(auto sum) { return sum * (1 / 9.0f); }
inline int ninth(int sum) { return (sum * 3641 + 16384) >> 15; }
inline Shorts ninth(Shorts sum) { return fractions(sum, spread(int16_t(3641))); }
inline auto twentyFifth(auto sum) { return sum * (1 / 25.0f); }
inline int twentyFifth(int sum) { return (sum + 12) * 5243 >> 17; }
inline Shorts twentyFifth(Shorts sum) { return highProducts(sum + 12, spread(int16_t(5243))) >> 1; }

struct ColumnMean3 {
  static constexpr int taps = 3;
  static auto at(auto a, auto b, auto c) { return ninth((a + b) + c); }
};

// Made for two output rows at once, which share a sum: 0 and 1, 2 and 3 and so on. The last two rows always
// are such a pair, which can leave the one before them alone.
struct ColumnMean5 {
  static constexpr int taps = 5;
};
struct ColumnMean5Upper : ColumnMean5 {
  static auto at(auto a, auto b, auto c, auto d, auto e) { return twentyFifth(a + ((b + c) + (d + e))); }
};
struct ColumnMean5Lower : ColumnMean5 {
  static auto at(auto a, auto b, auto c, auto d, auto e) { return twentyFifth(((a + b) + (c + d)) + e); }
};
struct ColumnMean5Alone : ColumnMean5 {
  static auto at(auto a, auto b, auto c, auto d, auto e) { return twentyFifth(((b + c) + a) + (d + e)); }
};

// --- Applying them ---

// Shape::at(in(0), in(1), ...)
template <class Shape, class In> auto apply(In in) {
  return [&]<int... tap>(std::integer_sequence<int, tap...>) { return Shape::at(in(tap)...); }
  (std::make_integer_sequence<int, Shape::taps>());
}

// out[i] = Shape::at(in[0][i], in[1][i], ...) for i from begin to end.
template <class Shape, class In, class Out>
void combine(In* const* in, Out* __restrict out, int64_t begin, int64_t end) {
  In* from[Shape::taps];  // copied, so that no write to `out` can change the pointers
  std::copy_n(in, Shape::taps, from);
  for (int64_t i = begin; i < end; ++i) out[i] = apply<Shape>([&](int tap) { return +from[tap][i]; });
}

// The pixels of a row that have neighbours beyond its ends.
template <class Do> void forRowEnds(int64_t width, int64_t reach, Do at) {
  for (int64_t x = 0; x < std::min(reach, width); ++x) at(x);
  for (int64_t x = std::max(reach, width - reach); x < width; ++x) at(x);
}

// What filterRow makes of such a pixel.
template <class Shape, class In, class Value>
auto filterRowEnd(In* row, int64_t width, Border border, Value value, int64_t x) {
  const auto pixel = [&](int tap) {
    const int64_t i = borderIndex(x + tap - Shape::taps / 2, width, border.kind, border.left, border.right);
    return i == kBorderValue ? value : Value(row[i]);
  };
  if constexpr (std::is_same_v<Shape, RowSum5>) {
    // Part of the promised bits: near the right end, one sum has two of its five pixels in each other's place.
    int other = 4;
    if (border.kind == kelBorderMirror) {
      if (border.right && x == width - 2) other = 2;
    } else if (border.kind == kelBorderMirrorEdge
                   ? !border.right
                   : border.right && (border.kind == kelBorderConst || border.kind == 0)) {
      if (x == width - 1) other = 3;
    }
    return apply<Shape>([&](int tap) { return pixel(tap == 4 ? other : tap == other ? 4 : tap); });
  }
  return apply<Shape>(pixel);
}

template <class Shape, class In, class Value, class Out>
void filterRow(In* row, int64_t width, Border border, Value value, Out* out) {
  constexpr int reach = Shape::taps / 2;
  In* neighbours[Shape::taps];
  for (int i = 0; i < Shape::taps; ++i) neighbours[i] = row + (i - reach);
  combine<Shape>(neighbours, out, reach, width - reach);
  forRowEnds(width, reach, [=](int64_t x) { out[x] = filterRowEnd<Shape>(row, width, border, value, x); });
}

// How many columns of a row stand in groups of four on a 16-byte boundary.
inline int64_t columnsInGroups(const void* row, int64_t width) {
  return reinterpret_cast<uintptr_t>(row) % 16 == 0 ? width / 4 * 4 : 0;
}

// Output row y of `height`, from the filtered rows around it.
template <class Shape, class In, class Out>
void filterColumns(In* const* rows, Out* out, int64_t width, int64_t y, int64_t height) {
  if constexpr (std::is_same_v<Shape, ColumnMean5>) {
    if (height == 1 || (y == height - 3 && y % 2 == 0))
      combine<ColumnMean5Alone>(rows, out, 0, width);
    else if (y < height - 2 ? y % 2 == 1 : y == height - 1)
      combine<ColumnMean5Lower>(rows, out, 0, width);
    else
      combine<ColumnMean5Upper>(rows, out, 0, width);
  } else if constexpr (std::is_same_v<Shape, ColumnLaplace5>) {
    const int64_t inGroups = columnsInGroups(out, width);
    combine<ColumnLaplace5Group>(rows, out, 0, inGroups);
    combine<ColumnLaplace5Other>(rows, out, inGroups, width);
  } else {
    combine<Shape>(rows, out, 0, width);
  }
}

}  // namespace kel::filters

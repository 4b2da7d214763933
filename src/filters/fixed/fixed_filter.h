// Filters an image with a row shape and a column shape that are fixed when it is compiled.
//
// Every row is filtered once, into a ring of as many rows as a column has taps. What lies above and below
// the image is found there too: mirrored and repeated rows are rows of the ring, rows in memory are filtered
// like the others, and one row stands for all rows of a constant border.
#pragma once

#include <algorithm>

#include "core/buffer_size.h"
#include "core/memory.h"
#include "core/rows.h"
#include "core/scratch.h"
#include "core/simd.h"
#include "filters/fixed/fixed_kernels.h"
#include "filters/pixels.h"

namespace kel::filters {

// Output rows y to y + 3 at once, which saves a third of the time: most filtered rows never leave the
// registers. `entering` are the source rows that enter the window of the first of them and of the next ones, `ring`
// gives the place of a filtered row's first plane. With ColumnMean5 y must be even, with ColumnLaplace5Group the
// destination's rows must begin on 16-byte boundaries.
template <class Column, class... Row, class Src, class Dst, class Ring>
void filterFourRows(Rows<const Src> entering, Rows<Dst> dst, int64_t y, int64_t width, Border border, Src value,
                    Ring ring, int64_t planeSize) {
  constexpr int planes = sizeof...(Row), taps = Column::taps / planes, reach = taps / 2, older = taps - 1;
  static_assert(((Row::taps <= taps) && ...));
  using Vector = std::conditional_t<std::is_same_v<Src, float>, Floats, Shorts>;
  using Single = std::conditional_t<std::is_same_v<Src, float>, float, int>;
  constexpr int lanes = std::is_same_v<Src, float> ? 4 : 8;

  const Anywhere<const Src>* in[4];
  Anywhere<Dst>* out[4];
  for (int j = 0; j < 4; ++j) {
    in[j] = entering[j];
    out[j] = dst[y + j];
  }
  decltype(ring(y)) old[older], kept[older];
  for (int j = 0; j < older; ++j) {
    old[j] = ring(y - reach + j);
    kept[j] = ring(y - reach + 4 + j);
  }

  // The lambdas hold copies of these pointers, which no write to a row can change.
  const auto filter = [=]<class V>(V, int64_t x, auto filtered) {
    V rows[planes][older + 4];
    for (int j = 0; j < older; ++j) {
      const auto* const first = anywhere(old[j] + x);
      for (int p = 0; p < planes; ++p) rows[p][j] = pixels<V>(first + p * planeSize);
    }
    for (int j = 0; j < 4; ++j) {
      int p = 0;
      ((rows[p++][older + j] = filtered(in[j], Row())), ...);
    }
    for (int j = 0; j < 4; ++j) {
      const auto row = [&](int tap) { return rows[tap / taps][j + tap % taps]; };
      const auto write = [&]<class Shape>(Shape) { put(out[j] + x, V(apply<Shape>(row))); };
      if constexpr (std::is_same_v<Column, ColumnMean5>)
        j % 2 == 0 ? write(ColumnMean5Upper()) : write(ColumnMean5Lower());
      else if constexpr (std::is_same_v<Column, ColumnLaplace5Group> && std::is_same_v<V, Single>)
        x < width / 4 * 4 ? write(Column()) : write(ColumnLaplace5Other());
      else
        write(Column());
    }
    for (int j = 0; j < older; ++j) {
      auto* const first = anywhere(kept[j] + x);
      for (int p = 0; p < planes; ++p) put(first + p * planeSize, rows[p][4 + j]);
    }
  };
  const auto filterInside = [=]<class V>(V, int64_t x) {
    filter(V(), x, [=]<class Shape>(auto* row, Shape) {
      return V(apply<Shape>([=](int tap) { return pixels<V>(row + x + tap - Shape::taps / 2); }));
    });
  };

  int64_t x = reach;
  for (; x < std::min<int64_t>(lanes, width - reach); ++x) filterInside(Single(), x);
  for (; x + lanes <= width - reach; x += lanes) filterInside(Vector(), x);  // on 16-byte boundaries if the rows are
  for (; x < width - reach; ++x) filterInside(Single(), x);
  forRowEnds(width, reach, [=](int64_t end) {
    filter(Single(), end,
           [=]<class Shape>(auto* row, Shape) { return Single(filterRowEnd<Shape>(row, width, border, value, end)); });
  });
}

// Mid is the type of filtered rows. A column shape that combines several planes takes a row shape for each.
template <class Mid, class Column, class... Row, class Src, class Dst>
void filterFixed(Rows<const Src> src, Rows<Dst> dst, KelSize size, Border border, Src value, void* buffer) {
  constexpr int planes = sizeof...(Row), taps = Column::taps / planes, reach = taps / 2;
  const int64_t width = size.width, height = size.height, planeSize = rowPitch<Mid>(roundUp(width, 16));
  Scratch scratch(buffer);
  Mid* const memory = scratch.take<Mid>((taps + 1) * planes * planeSize, 64);
  const auto ring = [=](int64_t row) {
    return memory + (row == kBorderValue ? taps : (row + reach) % taps) * planes * planeSize;
  };

  if (border.kind == kelBorderConst) {
    Mid* plane = ring(kBorderValue);
    ((std::fill_n(plane, width, Mid(Row::sum * value)), plane += planeSize), ...);
  }

  // Rows in fours overwrite pixels that are still to be read if the images share memory: then they read a copy.
  const int64_t left = border.left ? reach : 0, rowLength = left + width + (border.right ? reach : 0);
  const Rows<const Src> rowsRead = src.from(0, -left);
  const bool shared = overlap(rowsRead, {rowLength, height}, dst, {width, height});
  const Rows<Src> copy(scratch.take<Src>(4 * rowLength), rowLength * int64_t(sizeof(Src)));
  const bool canTakeFour = !std::is_same_v<Column, ColumnLaplace5> || dst.step() % 16 == 0;

  int64_t next = border.top ? -reach : 0;  // the next row to go into the ring
  const int64_t end = border.bottom ? height + reach : height;
  for (int64_t y = 0; y < height;) {
    if (canTakeFour && y >= reach && y + reach + 4 <= height) {
      Rows<const Src> entering = src.from(y + reach, 0);
      if (shared) {
        copyRows(rowsRead.from(y + reach, 0), copy, rowLength, 4);
        entering = copy.from(0, left);
      }
      const auto filterRows = [&]<class Shape>(Shape) {
        filterFourRows<Shape, Row...>(entering, dst, y, width, border, value, ring, planeSize);
      };
      if constexpr (std::is_same_v<Column, ColumnLaplace5>)
        columnsInGroups(dst[y], width) > 0 ? filterRows(ColumnLaplace5Group()) : filterRows(ColumnLaplace5Other());
      else
        filterRows(Column());
      y += 4;
      next += 4;
      continue;
    }
    for (; next < end && next <= y + reach; ++next) {
      Mid* plane = ring(next);
      ((filterRow<Row>(src[next], width, border, value, plane), plane += planeSize), ...);
    }
    const Mid* rows[Column::taps];
    for (int i = 0; i < taps; ++i) {
      const Mid* const row = ring(borderIndex(y - reach + i, height, border.kind, border.top, border.bottom));
      for (int plane = 0; plane < planes; ++plane) rows[plane * taps + i] = row + plane * planeSize;
    }
    filterColumns<Column>(rows, dst[y], width, y, height);
    ++y;
  }
}

}  // namespace kel::filters

// Filters an image with a fixed row shape and a fixed column shape, for all families that do.
//
// Every row is filtered once, into a ring of as many rows as a column has taps. What lies above and below
// the image is found there too: mirrored and repeated rows are rows of the ring, rows in memory are filtered
// like the others, and one row stands for all rows of a constant border.
#pragma once

#include <algorithm>

#include "core/rows.h"
#include "core/scratch.h"
#include "core/simd.h"
#include "filters/fixed/fixed_kernels.h"
#include "filters/pipeline/pipeline_sizes.h"

namespace kel {

// Output rows y to y + 3 at once, which saves a third of the time: most filtered rows never leave the
// registers. `ring` gives the place of a filtered row. With five taps y must be even.
template <class Row, class Column, class Ring>
void filterFourRows(Rows<const float> src, Rows<float> dst, int64_t y, int64_t width, Border border, float value,
                    Ring ring) {
  constexpr int taps = Row::taps, reach = taps / 2, older = taps - 1;
  const Anywhere<const float>* in[4];
  Anywhere<float>* out[4];
  for (int j = 0; j < 4; ++j) {
    in[j] = src[y + reach + j];
    out[j] = dst[y + j];
  }
  const float* old[older];
  float* kept[older];
  for (int j = 0; j < older; ++j) {
    old[j] = ring(y - reach + j);
    kept[j] = ring(y - reach + 4 + j);
  }

  // The lambdas hold copies of these pointers, which no write to a row can change.
  const auto filter = [=](int64_t x, auto filtered) {
    using V = decltype(filtered(in[0]));
    V rows[older + 4];
    for (int j = 0; j < older; ++j) rows[j] = load<V>(old[j] + x);
    for (int j = 0; j < 4; ++j) rows[older + j] = filtered(in[j]);
    for (int j = 0; j < 4; ++j) {
      const auto row = [&](int tap) { return rows[j + tap]; };
      if constexpr (!std::is_same_v<Column, ColumnMean5>)
        store(out[j] + x, apply<Column>(row));
      else if (j % 2 == 0)
        store(out[j] + x, apply<ColumnMean5Upper>(row));
      else
        store(out[j] + x, apply<ColumnMean5Lower>(row));
    }
    for (int j = 0; j < older; ++j) store(kept[j] + x, rows[4 + j]);
  };
  const auto filterInside = [=]<class V>(V, int64_t x) {
    filter(x, [=](auto* row) { return apply<Row>([=](int tap) { return load<V>(row + x + tap - reach); }); });
  };

  int64_t x = reach;
  for (; x < std::min<int64_t>(4, width - reach); ++x) filterInside(float(), x);
  for (; x + 4 <= width - reach; x += 4) filterInside(Floats(), x);  // on 16-byte boundaries if the rows are
  for (; x < width - reach; ++x) filterInside(float(), x);
  forRowEnds(width, reach, [=](int64_t end) {
    filter(end, [=](auto* row) { return filterRowEnd<Row>(row, width, border, value, end); });
  });
}

// Mid is the type of filtered rows. A column shape that combines several planes takes a row shape for each.
template <class Mid, class Column, class... Row, class Src, class Dst>
void filterFixed(Rows<const Src> src, Rows<Dst> dst, KelSize size, Border border, Src value, void* buffer) {
  constexpr int planes = sizeof...(Row), taps = Column::taps / planes, reach = taps / 2;
  const int64_t height = size.height, planeSize = roundUp(size.width, 16);
  Mid* const memory = Scratch(buffer).take<Mid>((taps + 1) * planes * planeSize, 64);
  const auto ring = [=](int64_t row) {
    return memory + (row == kBorderValue ? taps : (row + reach) % taps) * planes * planeSize;
  };

  if (border.kind == kelBorderConst) {
    Mid* plane = ring(kBorderValue);
    ((std::fill_n(plane, size.width, Mid(Row::sum * value)), plane += planeSize), ...);
  }

  // Rows in fours overwrite rows that are still to be read if the images share memory.
  const void *srcEnd = src[height], *dstEnd = dst[height];
  const bool apart = srcEnd <= dst.first() || dstEnd <= src.first();
  constexpr bool canTakeFour = std::is_same_v<Src, float> && planes == 1 && !std::is_same_v<Column, ColumnBinomial5>;

  int64_t next = border.top ? -reach : 0;  // the next row to go into the ring
  const int64_t end = border.bottom ? height + reach : height;
  for (int64_t y = 0; y < height;) {
    if constexpr (canTakeFour) {
      if (apart && y >= reach && y + reach + 4 <= height) {
        filterFourRows<Row..., Column>(src, dst, y, size.width, border, value, ring);
        y += 4;
        next += 4;
        continue;
      }
    }
    for (; next < end && next <= y + reach; ++next) {
      Mid* plane = ring(next);
      ((filterRow<Row>(src[next], size.width, border, value, plane), plane += planeSize), ...);
    }
    const Mid* rows[Column::taps];
    for (int i = 0; i < taps; ++i) {
      const Mid* const row = ring(borderIndex(y - reach + i, height, border.kind, border.top, border.bottom));
      for (int plane = 0; plane < planes; ++plane) rows[plane * taps + i] = row + plane * planeSize;
    }
    filterColumns<Column>(rows, dst[y], size.width, y, height);
    ++y;
  }
}

// What the filters with fixed masks check, in this order.
template <class Src, class Dst>
KelResult checkFixedFilter(Rows<const Src> src, Rows<Dst> dst, KelSize size, KelMaskCode mask, KelBorderKind border,
                           const void* buffer) {
  if (!src || !dst || !buffer) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (src.isShorterThan(size.width) || dst.isShorterThan(size.width)) return kelErrStep;
  if (src.splitsElements() || dst.splitsElements()) return kelErrStepMultiple;
  if (!isFilterBorder(border)) return kelErrBorder;
  if (mask != kelMask3x3 && mask != kelMask5x5) return kelErrMaskSize;
  return kelOk;
}

}  // namespace kel

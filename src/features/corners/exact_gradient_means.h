// The means of the derivatives' products, for Sobel 3x3 derivatives of bytes and a window of 3x3 pixels.
//
// All sums are integers that a float holds. They may be made in any order: without blocks it takes half the time.
#pragma once

#include <cstring>
#include <initializer_list>

#include "core/buffer_size.h"
#include "core/extend.h"
#include "core/scratch.h"
#include "features/corners/gradient_request.h"
#include "filters/derivatives/derivative_rows.h"
#include "filters/row_ring.h"

namespace kel::features {

inline bool isExact(const GradientRequest<uint8_t>& r) {
  return r.filter == kelDiffFilterSobel && r.mask == kelMask3x3 && r.window == 3;
}

// The sums of the products in three rows of derivatives, each a row of dx and, `pitch` further, one of dy.
inline void sumThreeRows(const int16_t* first, const int16_t* second, const int16_t* third, int64_t pitch, int32_t* a,
                         int32_t* b, int32_t* c) {
  for (int64_t x = 0; x < pitch; x += 8) {
    const auto at = [=](const int16_t* row) { return load<Shorts>(row + x); };
    const Shorts x0 = at(first), x1 = at(second), x2 = at(third);
    const Shorts y0 = at(first + pitch), y1 = at(second + pitch), y2 = at(third + pitch);
    const auto sum = [=](int64_t x, auto zip) {
      const Shorts u = zip(x0, x1), v = zip(y0, y1), lastU = zip(x2, Shorts{}), lastV = zip(y2, Shorts{});
      store(a + x, dotPairs(u, u) + dotPairs(lastU, lastU));
      store(b + x, dotPairs(u, v) + dotPairs(lastU, lastV));
      store(c + x, dotPairs(v, v) + dotPairs(lastV, lastV));
    };
    sum(x, [](Shorts a, Shorts b) { return zipLow(a, b); });
    sum(x + 4, [](Shorts a, Shorts b) { return zipHigh(a, b); });
  }
}

template <class Use> void forExactMeans(const GradientRequest<uint8_t>& r, Use use) {
  const Border border(r.border);
  const int64_t height = r.size.height, width = int64_t(r.size.width) + 2, pitch = roundUp(width, 8);
  Scratch scratch(r.buffer);
  filters::RowRing<int16_t> ring(scratch.takeZeros<int16_t>(6 * pitch), 2 * pitch, 3);  // a row of dx and one of dy
  int32_t* const a = scratch.take<int32_t>(3 * pitch);
  int32_t *const b = a + pitch, *const c = b + pitch;

  // From one pixel before the region to one behind it: read, or else made of the derivatives inside.
  const int64_t made = !border.left;
  const KelSize read{border.left + r.size.width + border.right, border.top + r.size.height + border.bottom};
  filters::RowPieces<uint8_t, 1> piece(r.source.from(-border.top, -border.left), read, r.border, r.borderValue,
                                       scratch.take<uint8_t>(0));
  piece.next();
  const auto derive = [&](int64_t row, int16_t* dx) {
    int16_t* const dy = dx + pitch;
    if (row == kBorderValue) {
      std::memset(dx, 0, size_t(4 * pitch));
      return;
    }
    const int64_t y = piece.y;
    do {
      filters::derivatives<filters::Sobel3, 1, true>(piece, Rows(dx + made, 0), Rows(dy + made, 0));
    } while (piece.next() && piece.y == y);
    const int16_t zero = 0;
    for (int16_t* const d : {dx, dy}) extendRow<2>(d + made, read.width, Border(border.kind), &zero, -made, width, d);
  };
  const auto source = [&](int64_t row) { return borderIndex(row, height, border.kind, border.top, border.bottom); };
  ring.walk(height, source, derive, [&](int64_t y) {
    sumThreeRows(ring[0], ring[1], ring[2], pitch, a, b, c);
    const auto mean = [](const int32_t* sums) {
      return [=](int64_t x) { return float(sums[x] + sums[x + 1] + sums[x + 2]) * (1 / 9.0f); };
    };
    use(0, y, r.size.width, mean(a), mean(b), mean(c));
  });
}

}  // namespace kel::features

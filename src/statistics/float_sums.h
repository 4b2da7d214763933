// How means and deviations walk float images.
//
// They add in four lanes of single precision. What goes into which lane, and when the lanes are
// emptied into double precision, decides the last digits of a result. The walk settles the first; the
// classes that add, `Sums` below, settle the second.
#pragma once

#include <algorithm>
#include <utility>

#include "statistics/check.h"
#include "statistics/pixel_vectors.h"

namespace kel::statistics {

// The values of a row minus `centre`, and 0 for each pixel that the mask does not select.
template <int Channels, bool Masked> class FloatRow {
 public:
  FloatRow(const Region<float, Channels, Masked>& region, const Gather<float, Channels>& gather, int64_t y,
           float centre)
      : gather_(gather), pixels_(region.image[y]), mask_(region.mask[y]), centre_(spread(centre)) {}

  Floats four(int64_t x) {
    const Floats v = gather_(pixels_, x) - centre_;
    if constexpr (!Masked) return v;
    Bytes ignored = ignoredLanes<float>(mask_, x);
    asm("" : "+x"(ignored));  // a compiler that knows what it counts may go back to single bytes for it, and be slower
    ignored_[0] -= (Ints)ignored;
    std::swap(ignored_[0], ignored_[1]);  // by turns, so that no vector waits for the one before
    return (Floats)((Bytes)v & ~ignored);
  }
  Floats one(int64_t x) {
    if (!Masked || mask_[x]) return Floats{gather_.one(pixels_, x) - centre_[0]};
    ignored_[0] += Ints{1};
    return Floats{};
  }

  // How many of the pixels taken so far were not selected.
  int64_t ignored() const { return sumOfLanes(ignored_[0] + ignored_[1]); }

 private:
  const Gather<float, Channels>& gather_;
  const Anywhere<const float>* pixels_;
  const uint8_t* mask_;
  Floats centre_;
  Ints ignored_[2] = {};
};

// Takes so many pixels of each row in a block and hands their vectors to sums.add. The first `head`
// pixels, and those that do not fill a block, come one by one, in the first lane.
template <int Pixels, int Count, class Row, class Sums>
[[gnu::always_inline]] inline void addRows(Row (&rows)[Count], int64_t width, int64_t head, Sums& sums) {
  int64_t x = 0;
  const auto addSingles = [&](int64_t end) {
    for (; x < end; ++x) {
      Floats v[Count];
      for (int i = 0; i < Count; ++i) v[i] = rows[i].one(x);
      sums.add(v);
    }
  };
  addSingles(std::min(head, width));
#pragma GCC unroll 2  // keeps its speed wherever it lies
  for (; x + Pixels <= width; x += Pixels) {
    constexpr int each = Pixels / 4;
    Floats v[Count * each];
    for (int i = 0; i < Count * each; ++i) v[i] = rows[i / each].four(x + i % each * 4);
    sums.add(v);
  }
  addSingles(width);
  sums.endRows();
}

// Walks a region one row at a time or two side by side, and says how many pixels are selected. A last
// row without a second is taken four pixels at a time.
template <int RowsAtOnce, int Pixels, int Channels, bool Masked, class Sums>
[[gnu::always_inline]] inline int64_t addRegion(const Region<float, Channels, Masked>& region, Sums& sums,
                                                float centre = 0, int64_t head = 0) {
  using Row = FloatRow<Channels, Masked>;
  const Gather<float, Channels> gather(region.channel);
  int64_t count = region.pixels(), y = 0;
  if constexpr (RowsAtOnce == 2) {
    for (; y + 2 <= region.size.height; y += 2) {
      Row rows[] = {{region, gather, y, centre}, {region, gather, y + 1, centre}};
      addRows<Pixels>(rows, region.size.width, head, sums);
      count -= rows[0].ignored() + rows[1].ignored();
    }
  }
  for (; y < region.size.height; ++y) {
    Row rows[] = {{region, gather, y, centre}};
    addRows<RowsAtOnce == 1 ? Pixels : 4>(rows, region.size.width, head, sums);
    count -= rows[0].ignored();
  }
  return count;
}

}  // namespace kel::statistics

// A row of pixels in parts, so that filters along rows need no thought of its ends.
#pragma once

#include <algorithm>

#include "core/extend.h"

namespace kel::filters {

// The windows of the middle lie inside the row, those of the others reach beyond its ends.
enum class RowPart { left, middle, right };

template <class Src, int Channels> struct RowParts {
  int64_t width;
  Border border;
  const Src* borderValue;  // a value for each channel
  int64_t taps, anchor;    // output x looks at pixels x - anchor .. x - anchor + taps - 1
  Src* scratch;            // room for 2 * (taps - 1) pixels

  // Calls filter(part, window, out, count) for the three parts of a row, or two if there is no middle: `window`
  // is the first pixel that the first of `count` outputs looks at, and all that they look at lies there in one
  // piece. Only the middle is read from the image itself; the ends come from `scratch`.
  template <class Dst, class Filter> void forEach(const Src* row, Dst* out, const Filter& filter) const {
    const int64_t first = std::min(anchor, width);
    forEach(row, out, first, std::max(first, width - (taps - 1) + anchor), filter);
  }

  // The same for a middle from output `first` to the one before `last`. It may reach as far as the row is in memory.
  template <class Dst, class Filter>
  void forEach(const Src* row, Dst* out, int64_t first, int64_t last, const Filter& filter) const {
    const auto end = [&](RowPart part, int64_t from, int64_t to) {
      if (from == to) return;
      extend(row, from - anchor, to - from + taps - 1);
      filter(part, scratch, out + from * Channels, to - from);
    };
    end(RowPart::left, 0, first);
    if (first < last) filter(RowPart::middle, row + (first - anchor) * Channels, out + first * Channels, last - first);
    end(RowPart::right, last, width);
  }

 private:
  // By itself, so that there is one for all the loops that filters of one type consist of.
  [[gnu::noinline]] void extend(const Src* row, int64_t first, int64_t count) const {
    extendRow<Channels * sizeof(Src)>(row, width, border, borderValue, first, count, scratch);
  }
};

}  // namespace kel::filters

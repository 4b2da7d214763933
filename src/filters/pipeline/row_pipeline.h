// What all filters along rows share: their arguments and checks, and the walk over the rows with their ends.
#pragma once

#include <algorithm>

#include "core/border/extend.h"

namespace kel {

// When a zero divisor is found: it decides between two error codes where the border word is wrong too.
enum class DivisorCheck { beforeBorder, afterBorder, none };

// The windows of the middle lie inside the row, those of the others reach beyond its ends.
enum class RowPart { left, middle, right };

// out(x) = sum over k of kernel[k] * pixel(x - anchor + k), for each channel, into rows of the caller's own.
template <class Src, class Dst, class Tap, int Channels> struct RowFilter {
  Rows<const Src> src;
  Dst* const* rows;
  KelSize size;
  const Tap* kernel;
  int32_t kernelSize, anchor;
  KelBorderKind border;
  const Src* borderValue;  // a value for each channel
  int32_t divisor;
  uint8_t* buffer;

  KelResult check(DivisorCheck when, int32_t leastDivisor = INT32_MIN) const {
    if (!src || !rows || !kernel || !buffer) return kelErrNullPtr;
    if (isEmpty(size)) return kelErrSize;
    for (int y = 0; y < size.height; ++y)
      if (!rows[y]) return kelErrNullPtr;
    if (!borderValue) return kelErrNullPtr;
    if (kernelSize < 1) return kelErrSize;
    if (uint32_t(anchor) >= uint32_t(kernelSize)) return kelErrAnchor;
    if (src.isShorterThan(int64_t(size.width) * Channels)) return kelErrStep;
    if (src.splitsElements()) return kelErrStepMultiple;
    const bool badDivisor = when != DivisorCheck::none && (divisor == 0 || divisor < leastDivisor);
    if (badDivisor && when == DivisorCheck::beforeBorder) return kelErrBadArg;
    if (!isFilterBorder(border)) return kelErrBorder;
    return badDivisor ? kelErrBadArg : kelOk;
  }

  // Calls filter(part, window, out, count) for the three parts of every row, or two if there is no middle:
  // `window` is the first pixel that the first of `count` outputs looks at, and all that they look at lies
  // there in one piece. Only the middle is read from the image itself; the ends come from `scratch`, which
  // has room for 2 * (kernelSize - 1) pixels.
  template <class Filter> void forEachPart(Src* scratch, Filter filter) const {
    const int64_t width = size.width, beyond = kernelSize - 1;
    const int64_t first = std::min<int64_t>(anchor, width);                  // output of the middle
    const int64_t last = std::max<int64_t>(first, width - beyond + anchor);  // output behind it
    for (int y = 0; y < size.height; ++y) {
      const Src* const row = src.from(y, 0).first();
      Dst* const out = rows[y];
      const auto end = [&](RowPart part, int64_t from, int64_t to) {
        if (from == to) return;
        extend(row, from - anchor, to - from + beyond, scratch);
        filter(part, scratch, out + from * Channels, to - from);
      };
      end(RowPart::left, 0, first);
      if (first < last)
        filter(RowPart::middle, row + (first - anchor) * Channels, out + first * Channels, last - first);
      end(RowPart::right, last, width);
    }
  }

 private:
  // By itself, so that there is one for all the loops that filters of one type consist of.
  [[gnu::noinline]] void extend(const Src* row, int64_t first, int64_t count, Src* out) const {
    extendRow<Channels * sizeof(Src)>(row, size.width, Border(border), borderValue, first, count, out);
  }
};

}  // namespace kel

// What all filters along rows share: their arguments and checks, and the walk over the rows.
#pragma once

#include "core/rows.h"
#include "filters/row_parts.h"

namespace kel::filters {

// When a zero divisor is found: it decides between two error codes where the border word is wrong too.
enum class DivisorCheck { beforeBorder, afterBorder, none };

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
    const bool divides = when == DivisorCheck::none || (divisor != 0 && divisor >= leastDivisor);
    if (!divides && when == DivisorCheck::beforeBorder) return kelErrBadArg;
    if (!isFilterBorder(border)) return kelErrBorder;
    return divides ? kelOk : kelErrBadArg;
  }

  // See RowParts. `scratch` has room for 2 * (kernelSize - 1) pixels.
  template <class Filter> void forEachPart(Src* scratch, Filter filter) const {
    const auto value = ownBorderValue<Channels>(border, borderValue);
    const RowParts<Src, Channels> parts{size.width, Border(border), value, kernelSize, anchor, scratch};
    for (int y = 0; y < size.height; ++y) parts.forEach(src.from(y, 0).first(), rows[y], filter);
  }
};

}  // namespace kel::filters

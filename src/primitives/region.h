// The walk of all that makes each element of a region from those at the same place in one source or several.
//
// Any step works, negative ones too. The result may stand in the place of a source.
#pragma once

#include "core/rows.h"

namespace kel {

template <class T, class Rule, class... Sources>
KelResult writeRegion(Rows<T> dst, KelSizeL size, Rule rule, Sources... sources) {
  if (!(sources && ...) || !dst) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  for (int64_t y = 0; y < size.height; ++y) {
    const auto writeRow = [=, out = dst[y]](const auto*... in) {
      for (int64_t x = 0; x < size.width; ++x) out[x] = rule(T(in[x])...);
    };
    writeRow(sources[y]...);
  }
  return kelOk;
}

// The same for ranges.
template <class T, class Rule, class... Sources>
KelResult writeRange(T* dst, int64_t n, Rule rule, const Sources*... sources) {
  return writeRegion(Rows<T>(dst, 0), {n, 1}, rule, Rows<const T>(sources, 0)...);
}

}  // namespace kel

// What lies beyond the edges of a region: the border word that callers pass, and the one rule by
// which every border in the library is made.
#pragma once

#include <cstdint>

#include "kelcv/types.h"

namespace kel {

// The kind in a border word, without the sides that lie in memory.
inline int kindOf(KelBorderKind word) { return word & 15; }

// A border word taken apart.
struct Border {
  int kind;                       // one of kelBorderReplicate .. kelBorderConst, or 0 with all sides in memory
  bool top, bottom, left, right;  // the pixels beyond this side are read from memory

  explicit Border(KelBorderKind word)
      : kind(kindOf(word)),
        top(word & kelBorderInMemTop),
        bottom(word & kelBorderInMemBottom),
        left(word & kelBorderInMemLeft),
        right(word & kelBorderInMemRight) {}
};

// The words that filters accept: all sides in memory and no kind, or replicate, mirror or constant
// with any sides in memory.
inline bool isFilterBorder(KelBorderKind word) {
  const int kind = kindOf(word);
  return uint32_t(word) <= 255 &&
         (word == kelBorderInMem || kind == kelBorderReplicate || kind == kelBorderMirror || kind == kelBorderConst);
}

// Morphology accepts kelBorderDefault too, and four more bits that repeat the side flags.
inline bool isMorphologyBorder(KelBorderKind word) {
  const int kind = kindOf(word);
  return uint32_t(word) <= 4095 && (word == kelBorderInMem || kind == kelBorderReplicate || kind == kelBorderMirror ||
                                    kind == kelBorderDefault || kind == kelBorderConst);
}
inline KelBorderKind foldSideFlags(KelBorderKind word) { return (word & 255) | (word >> 4 & 240); }

// borderIndex's answer where there is no pixel but the border value.
inline constexpr int64_t kBorderValue = INT64_MIN;

// Which row of a region n rows high is read for row i, for any i; columns follow the same rule.
// An index beyond a side that lies in memory is read there. A reflection at the other side can land
// on such an index too: then it is read there instead of being reflected again.
inline int64_t borderIndex(int64_t i, int64_t n, int kind, bool lowInMemory, bool highInMemory) {
  if (i >= 0 ? i < n || highInMemory : lowInMemory) return i;
  switch (kind) {
    case kelBorderReplicate:
      return i < 0 ? 0 : n - 1;
    case kelBorderMirror: {
      const int64_t reflected = i < 0 ? -i : 2 * (n - 1) - i;
      if (lowInMemory || highInMemory || (reflected >= 0 && reflected < n)) return reflected;
      if (n == 1) return 0;
      const int64_t period = 2 * (n - 1);
      const int64_t k = (i % period + period) % period;
      return k < n ? k : period - k;
    }
    case kelBorderMirrorEdge: {
      const int64_t reflected = i < 0 ? -1 - i : 2 * n - 1 - i;
      if (lowInMemory || highInMemory) return reflected;
      const int64_t period = 2 * n;
      const int64_t k = (i % period + period) % period;
      return k < n ? k : period - 1 - k;
    }
    case kelBorderWrap:
      return (i % n + n) % n;
    default:
      return kBorderValue;
  }
}

}  // namespace kel

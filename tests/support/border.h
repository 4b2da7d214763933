// What a filter sees beyond the edges of a region, step by step and without cleverness.
#pragma once

#include "support/image.h"

namespace kel::test {

inline constexpr int kNoPixel = -1000000;  // the border value stands here

inline int plainBorderIndex(int i, int n, int kind, bool lowInMemory, bool highInMemory) {
  for (;;) {
    const bool below = i < 0, above = i >= n;
    if (!below && !above) return i;
    if (below ? lowInMemory : highInMemory) return i;
    if (kind == kelBorderConst) return kNoPixel;
    if (kind == kelBorderReplicate) return below ? 0 : n - 1;
    if (kind == kelBorderWrap) return (i % n + n) % n;
    if (n == 1 && !lowInMemory && !highInMemory) return 0;
    const int twice = kind == kelBorderMirrorEdge;  // the edge pixel, when it is mirrored
    i = below ? -i - twice : 2 * (n - 1) - i + twice;
  }
}

// Element c of pixel (x, y), counted from the first pixel of `region`, which is a part of the image.
template <class T>
T borderedPixel(const Image<T>& image, KelRect region, KelBorderKind border, const T* value, int x, int y, int c = 0) {
  const int kind = border & 15;
  x = plainBorderIndex(x, region.width, kind, border & kelBorderInMemLeft, border & kelBorderInMemRight);
  y = plainBorderIndex(y, region.height, kind, border & kelBorderInMemTop, border & kelBorderInMemBottom);
  if (x == kNoPixel || y == kNoPixel) return value[c];
  return image.get(region.x + x, region.y + y, c);
}

}  // namespace kel::test

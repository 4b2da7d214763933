// Sobel and Scharr derivatives of one pixel, written out: from the 5 x 5 pixels around it, with every order
// in which the library adds floats.
#pragma once

#include <algorithm>

#include "support/border.h"

namespace kel::test {

// A region in an image that ends where a filter of this radius has to stop reading.
template <class T> struct Scene {
  KelRect region;
  Image<T> image;
  Scene(KelSize size, KelBorderKind border, int radius, Layout layout = {})
      : region{border & kelBorderInMemLeft ? radius : 0, border & kelBorderInMemTop ? radius : 0, size.width,
               size.height},
        image(region.x + size.width + (border & kelBorderInMemRight ? radius : 0),
              region.y + size.height + (border & kelBorderInMemBottom ? radius : 0), 1, layout) {}
};

enum Kernel { kSobel3, kScharr3, kSobel5, kPrewitt3, kSecond3, kSecond5, kDiagonal };

inline int radiusOf(Kernel kernel) { return kernel == kSobel5 || kernel == kSecond5 ? 2 : 1; }

enum Order {
  kColumnsFirst,
  kRowsFirst,
  kFrame,         // rows first, at the frame of an image
  kFrameGrouped,  // the same for columns in whole groups of four
};

template <class N> N smooth(Kernel kernel, const N* c, Order order = kColumnsFirst) {
  const N near = c[-1] + c[1], far = c[-2] + c[2];
  switch (kernel) {
    case kPrewitt3:
      return (c[-1] + c[0]) + c[1];
    case kSobel3:
    case kSecond3:
      return order >= kFrame ? ((c[0] + c[0]) + c[-1]) + c[1] : 2 * c[0] + near;
    case kScharr3:
      return near * 3 + c[0] * 10;
    default:
      if (order == kFrameGrouped) return (6 * c[0] + c[2]) + (4 * near + c[-2]);
      return order == kFrame ? (6 * c[0] + 4 * near) + far : 4 * near + (6 * c[0] + far);
  }
}

template <class N> N slope(Kernel kernel, const N* c, int direction) {
  if (kernel == kSecond3 || kernel == kSecond5) {
    const N before = c[-radiusOf(kernel)], after = c[radiusOf(kernel)];
    return direction != 0 ? (before - 2 * c[0]) + after : (before + after) - 2 * c[0];
  }
  return kernel == kSobel5 ? 2 * (c[1] - c[-1]) + (c[2] - c[-2]) : c[1] - c[-1];
}

// direction: 1 and -1 for x derivatives that rise to the right and to the left, 0 for y downwards.
template <class N> N derivative(Kernel kernel, int direction, Order order, N (&pixels)[5][5]) {
  if (kernel == kDiagonal) return pixels[2][2] - pixels[1][2 + direction];
  N inner[5];
  for (int i = 0; i < 5; ++i) {
    N line[5];
    for (int k = 0; k < 5; ++k) line[k] = order == kColumnsFirst ? pixels[k][i] : pixels[i][k];
    // A slope to the left is that of the mirrored line: a result of zero has the same sign as to the right.
    if (direction < 0 && order != kColumnsFirst) std::reverse(line, line + 5);
    inner[i] =
        (direction != 0) == (order == kColumnsFirst) ? smooth(kernel, line + 2) : slope(kernel, line + 2, direction);
  }
  if (direction < 0 && order == kColumnsFirst) std::reverse(inner, inner + 5);
  return (direction != 0) == (order == kColumnsFirst) ? slope(kernel, inner + 2, direction)
                                                      : smooth(kernel, inner + 2, order);
}

// The same at pixel (x, y) of a region of an image. N is the type of the arithmetic.
template <class N, class T>
N derivative(Kernel kernel, int direction, Order order, const Scene<T>& scene, KelBorderKind border, T borderValue,
             int x, int y) {
  N pixels[5][5] = {};
  const int radius = radiusOf(kernel);
  for (int k = -radius; k <= radius; ++k) {
    for (int i = -radius; i <= radius; ++i) {
      pixels[k + 2][i + 2] = borderedPixel(scene.image, scene.region, border, &borderValue, x + i, y + k);
    }
  }
  return derivative(kernel, direction, order, pixels);
}

}  // namespace kel::test

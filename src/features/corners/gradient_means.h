// In how many directions an image changes around each pixel.
//
// The products of a pixel's derivatives, averaged over a window, form the matrix
//
//   a b     a = mean of dx*dx
//   b c     b = mean of dx*dy, c = mean of dy*dy
//
// Its eigenvalues are the squared slopes along and across the strongest gradient: two large ones make a corner, one
// makes a line.
#pragma once

#include "features/corners/exact_gradient_means.h"
#include "features/corners/gradient_blocks.h"

namespace kel::features {

// Calls use(x, y, width, a, b, c) for pieces of rows that begin at (x, y): a(i) is the mean for pixel x + i. With
// `withoutTraces` all are 0 where there is no gradient in the window, else not quite.
template <class T, class Use> void forGradientMeans(const GradientRequest<T>& r, bool withoutTraces, Use use) {
  if constexpr (sizeof(T) == 1) {
    if (isExact(r)) return forExactMeans(r, use);
  }
  forGradientBlocks(r, [&](const KelRect& area, KelBorderKind border) {
    using Block = GradientBlock<T>;
    const Block block(r, area, border);
    withoutTraces ? block.measureWithoutTraces() : block.measure();
    for (int y = 0; y < area.height; ++y) {
      const auto mean = [&](typename Block::Plane plane) {
        return [row = static_cast<const float*>(block.means(plane, y))](int64_t i) { return row[i]; };
      };
      use(area.x, area.y + y, area.width, mean(Block::a), mean(Block::b), mean(Block::c));
    }
  });
}

}  // namespace kel::features

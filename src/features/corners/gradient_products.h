// The products of which the matrices of gradients are made.
#pragma once

#include <cstdint>

namespace kel::features {

// Writes dx*dx, dx*dy and dy*dy of n pixels. No two rows overlap, which compilers would have to find out.
template <class D>
void multiplyDerivatives(const D* dx, const D* dy, int64_t n, float* __restrict a, float* __restrict b,
                         float* __restrict c) {
  for (int64_t i = 0; i < n; ++i) {
    const float x = dx[i], y = dy[i];
    a[i] = x * x, b[i] = x * y, c[i] = y * y;
  }
}

}  // namespace kel::features

// The brightness of a natural-looking scene: smooth shapes of several sizes.
#pragma once

#include <cmath>

namespace kel::bench {

inline double brightness(int x, int y) {
  return 120 + 45 * std::sin(x * 0.011 + 1.3 * std::sin(y * 0.007)) + 30 * std::cos(y * 0.023 - x * 0.017) +
         12 * std::sin(x * 0.13) * std::cos(y * 0.11);
}

}  // namespace kel::bench

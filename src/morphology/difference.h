// Differences of two images, the last step of top-hats, black-hats and gradients.
#pragma once

#include <algorithm>

#include "core/rows.h"

namespace kel::morphology {

// Integers stop at the ends of their range.
inline uint8_t difference(uint8_t a, uint8_t b) { return uint8_t(a > b ? a - b : 0); }
inline uint16_t difference(uint16_t a, uint16_t b) { return uint16_t(a > b ? a - b : 0); }
inline int16_t difference(int16_t a, int16_t b) { return int16_t(std::clamp(a - b, INT16_MIN, INT16_MAX)); }
inline float difference(float a, float b) { return a - b; }

// out = a - b, where `out` may be one of them. With `raises`, negative results become 0, and so do those that are not a
// number.
template <class T>
void writeDifference(Rows<const T> a, Rows<const T> b, Rows<T> out, int64_t width, int64_t height, bool raises) {
  for (int64_t y = 0; y < height; ++y) {
    const auto *const p = a[y], *const q = b[y];
    auto* const o = out[y];
    for (int64_t x = 0; x < width; ++x) o[x] = difference(T(p[x]), T(q[x]));
    if (!raises) continue;
    for (int64_t x = 0; x < width; ++x) o[x] = T(o[x]) > 0 ? T(o[x]) : T(0);
  }
}

}  // namespace kel::morphology

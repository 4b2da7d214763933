// The fastest way down: bytes to half their size with five taps, in 16-bit arithmetic and straight to the
// result. It rounds up from a quarter.
#pragma once

#include "core/numbers.h"
#include "core/simd.h"
#include "pyramids/down/smoothed_rows.h"

namespace kel {

struct ByteHalving {
  using Value = uint8_t;
  using Sum = int16_t;
  static constexpr int channels = 1;
  static constexpr RowLayout layout = RowLayout::continued;

  const int32_t* t;  // 8192 is 1
  KeptValues kept;

  // Sums of twice this still fit into 16 bits.
  static bool canTake(const int32_t* t) {
    return std::abs(int64_t(t[0])) + 2 * (std::abs(int64_t(t[1])) + std::abs(int64_t(t[2]))) <= 16384;
  }

  void along(const uint8_t* const* pixels, const void*, bool, int16_t* out) const {
    const int64_t count = kept.count();
    const uint8_t* const p = pixels[0];
    const int32_t t0 = t[0], t1 = t[1], t2 = t[2];
    int64_t i = 0;
    if ((t0 | t1 | t2) % 256 == 0) {
      // With 1 4 6 4 1, for instance, nothing would be shifted out: then bytes can be weighed as they are.
      const auto weigh = [](const uint8_t* pairs, int32_t even, int32_t odd) {
        return dotPairs(load<Bytes>(pairs), spreadPair(int8_t(even / 256), int8_t(odd / 256)));
      };
      for (; i + 8 <= count; i += 8) {
        const uint8_t* const q = p + 2 * i;
        store(out + i, weigh(q, t0, t1) + weigh(q - 2, t2, t1) + weigh(q + 2, t2, 0));
      }
    }
    const auto weigh = [](const uint8_t* pairs, int32_t even, int32_t odd) {
      return dotPairs(lowShorts(load8Bytes<Bytes>(pairs)), spreadPair(int16_t(even), int16_t(odd)));
    };
    for (; i + 8 <= count; i += 8) {
      const auto four = [&](const uint8_t* q) {
        return (weigh(q, t0, t1) + weigh(q - 2, t2, t1) + weigh(q + 2, t2, 0)) >> 8;
      };
      store(out + i, saturateToShorts(four(p + 2 * i), four(p + 2 * i + 8)));
    }
    for (; i < count; ++i) {
      const uint8_t* const q = p + 2 * i;
      out[i] = int16_t((t0 * q[0] + t1 * (q[-1] + q[1]) + t2 * (q[-2] + q[2])) >> 8);
    }
  }

  // In groups of eight only the upper halves of the products count. The last pixel of an odd row stands
  // outside of them.
  void down(const int16_t* const* rows, uint8_t* out) const {
    const int64_t count = kept.count(), inGroups = kept.width / 2 / 8 * 8;
    const int16_t *a = rows[-2], *b = rows[-1], *c = rows[0], *d = rows[1], *e = rows[2];
    const int32_t t0 = t[0], t1 = t[1], t2 = t[2];
    const Shorts w0 = spread(int16_t(t0)), w1 = spread(int16_t(t1)), w2 = spread(int16_t(t2));
    const auto at = [](const int16_t* p) { return load<Shorts>(p); };
    int64_t i = 0;
    for (; i < inGroups; i += 8) {
      const Shorts sum = highProducts(w0, at(c + i)) + highProducts(w1, at(b + i) + at(d + i)) +
                         highProducts(w2, at(a + i) + at(e + i));
      const Shorts result = (sum + 3) >> 2;
      store8Bytes(out + i, saturateToBytes(result, result));
    }
    for (; i < count; ++i) {
      const int32_t sum = t0 * c[i] + t1 * (b[i] + d[i]) + t2 * (a[i] + e[i]);
      out[i] = saturate<uint8_t>((sum + (3 << 16)) >> 18);
    }
  }
};

}  // namespace kel

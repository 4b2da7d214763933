// The fastest way down: bytes to half their size with five taps, straight to the result and, unless the kernel
// sharpens a lot, in 16-bit arithmetic. It rounds up from a quarter.
#pragma once

#include "core/numbers.h"
#include "core/simd.h"
#include "pyramids/down/smoothed_rows.h"

namespace kel::pyramids {

template <class RowSum> struct ByteHalving {
  using Value = uint8_t;
  using Sum = RowSum;
  static constexpr int channels = 1;
  static constexpr RowLayout layout = RowLayout::continued;

  const int32_t* t;  // 8192 is 1
  KeptValues kept;

  void along(const uint8_t* const* pixels, const void*, bool, Sum* out) const {
    const int64_t count = kept.count(), t0 = t[0], t1 = t[1], t2 = t[2];
    const uint8_t* const p = pixels[0];
    int64_t i = 0;
    if constexpr (sizeof(Sum) == 2) i = alongInGroups(p, count, out);
    for (; i < count; ++i) {
      const uint8_t* const q = p + 2 * i;
      out[i] = Sum((t0 * q[0] + t1 * (q[-1] + q[1]) + t2 * (q[-2] + q[2])) >> 8);
    }
  }

  // In groups of eight only the upper halves of the products count. The last pixel of an odd row stands
  // outside of them.
  void down(const Sum* const* rows, uint8_t* out) const {
    const int64_t count = kept.count(), inGroups = kept.width / 2 / 8 * 8, t0 = t[0], t1 = t[1], t2 = t[2];
    const Sum *a = rows[-2], *b = rows[-1], *c = rows[0], *d = rows[1], *e = rows[2];
    int64_t i = 0;
    if constexpr (sizeof(Sum) == 2) {
      const Shorts w0 = spread(int16_t(t0)), w1 = spread(int16_t(t1)), w2 = spread(int16_t(t2));
      const auto at = [](const Sum* p) { return load<Shorts>(p); };
      for (; i < inGroups; i += 8) {
        const Shorts sum = highProducts(w0, at(c + i)) + highProducts(w1, at(b + i) + at(d + i)) +
                           highProducts(w2, at(a + i) + at(e + i));
        const Shorts result = (sum + 3) >> 2;
        store8Bytes(out + i, saturateToBytes(result, result));
      }
    }
    for (; i < count; ++i) {
      const int64_t counted = i < inGroups ? -65536 : -1;
      const int64_t sum =
          (t0 * c[i] & counted) + (t1 * (int64_t(b[i]) + d[i]) & counted) + (t2 * (int64_t(a[i]) + e[i]) & counted);
      out[i] = saturate<uint8_t>((sum + (3 << 16)) >> 18);
    }
  }

 private:
  // How many sums it has made.
  int64_t alongInGroups(const uint8_t* p, int64_t count, int16_t* out) const {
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
    return i;
  }
};

}  // namespace kel::pyramids

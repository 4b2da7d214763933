// How an image is doubled by any kernel: the arithmetic.
//
// Old pixels fall on every second new one, so a kernel falls into two. Its taps at even distances from the centre
// make the new pixels on old ones, those at odd distances the pixels between them: 1 4 6 4 1 becomes 1 6 1 and 4 4.
//
// Each struct here is one such half, and has ofPixels() for the rows of the image and ofRows() for its columns. at(k)
// are the values of the k-th of `count` neighbours; what is kept of a row are Sums.
#pragma once

#include "core/scratch.h"
#include "core/simd.h"
#include "pyramids/up/spread.h"

namespace kel {

// A few vectors of values that stand side by side. They take turns, so that none waits for its last sum.
template <class Sum> struct Several {
  static constexpr int vectors = sizeof(Sum) == 2 ? 2 : 3, lanes = laneCount<Sum>, values = vectors * lanes;
  Lanes<Sum> v[vectors];

  template <class F> static Several each(F f) {
    Several result;
    for (int j = 0; j < vectors; ++j) result.v[j] = f(j);
    return result;
  }
  friend Several operator+(Several a, Several b) {
    return each([&](int j) { return a.v[j] + b.v[j]; });
  }
  friend Several operator*(Several a, Sum b) {
    return each([&](int j) { return a.v[j] * b; });
  }
};

// --- Kernels of bytes whose halves are small integers with the same sum, a power of 2: all is exact in 16 bits ---

struct SmallKernel {
  int16_t centre, near, far;
  int sumBits;  // 0 if the kernel is none of these
};

inline SmallKernel findSmallKernel(const int32_t* taps, int half) {
  const int32_t centre = taps[0], near = taps[1], far = half == 2 ? taps[2] : 0;
  if (half <= 2 && centre >= 0 && far >= 0 && centre + 2 * far == 2 * near) {
    for (int bits = 1; bits <= 3; ++bits) {
      const int32_t unit = near >> (bits - 1);
      if (unit > 0 && near == unit << (bits - 1) && far % unit == 0)
        return {int16_t(centre / unit), int16_t(near / unit), int16_t(far / unit), bits};
    }
  }
  return {};
}

template <int Count> struct SmallTaps {
  using Sum = int16_t;
  static constexpr bool areFew = true;
  static constexpr int count = Count;
  SmallKernel kernel;

  template <class At> Several<Sum> ofPixels(At at) const {
    if constexpr (Count == 3) return (at(0) + at(2)) * kernel.far + at(1) * kernel.centre;
    return (at(0) + at(1)) * kernel.near;
  }
  template <class At> Several<Sum> ofRows(At at) const {
    const int bits = 2 * kernel.sumBits;
    const Shorts half = spread(int16_t(1 << (bits - 1)));
    const auto sums = ofPixels(at);
    return sums.each([&](int j) { return (sums.v[j] + half) >> bits; });
  }
};

// --- Any kernel ---

template <class Tap> struct HalfKernel {
  static constexpr bool areFew = false;
  int count = 0;
  Tap* taps;    // from one side to the other, and a 0
  float scale;  // by which sums become means

  template <class KernelTap>
  HalfKernel(bool isOdd, const KernelTap* kernel, int half, float one, Scratch& memory)
      : taps(memory.take<Tap>(half + 2)) {
    float sum = 0;
    for (int d = -half; d <= half; ++d) {
      if ((d % 2 != 0) != isOdd) continue;
      taps[count++] = Tap(kernel[std::abs(d)]);
      sum += float(kernel[std::abs(d)]);
    }
    taps[count] = 0;
    scale = meanScale(sum, one);
  }
};

// Sums are formed from the first neighbour to the last, which decides their last bit.
struct FloatTaps : HalfKernel<float> {
  using Sum = float;
  template <class KernelTap>
  FloatTaps(bool isOdd, const KernelTap* kernel, int half, Scratch& memory)
      : HalfKernel(isOdd, kernel, half, 1, memory) {}

  template <class At> Several<Sum> ofPixels(At at) const {
    Several<Sum> sum{};
    for (int k = 0; k < count; ++k) sum = sum + at(k) * taps[k];
    return sum * scale;
  }
  template <class At> Several<Sum> ofRows(At at) const { return ofPixels(at); }
};

// For taps that are not negative. Sums are exact; rows keep 7 fraction bits.
struct ByteTaps : HalfKernel<int16_t> {
  using Sum = int16_t;
  ByteTaps(bool isOdd, const int32_t* kernel, int half, Scratch& memory)
      : HalfKernel(isOdd, kernel, half, 32768, memory) {}

  template <class At> Several<Sum> ofPixels(At at) const {
    return means(at, [scale = scale](Ints sum) { return truncateToInts(toFloats(sum) * scale + 128) >> 8; });
  }
  template <class At> Several<Sum> ofRows(At at) const {
    return means(at, [scale = scale](Ints sum) { return truncateToInts(toFloats(sum) * scale + 0x1p21f) >> 22; });
  }

 private:
  // Neighbours are weighed in pairs; the last one may have the one behind it for company, with the weight 0.
  template <class At, class F> Several<Sum> means(At at, F mean) const {
    Ints low[Several<Sum>::vectors] = {}, high[Several<Sum>::vectors] = {};
    for (int k = 0; k < count; k += 2) {
      const auto a = at(k), b = at(k + 1);
      const Shorts pair = spreadPair(taps[k], taps[k + 1]);
      for (int j = 0; j < a.vectors; ++j) {
        low[j] += dotPairs(zipLow(a.v[j], b.v[j]), pair);
        high[j] += dotPairs(zipHigh(a.v[j], b.v[j]), pair);
      }
    }
    return Several<Sum>::each([&](int j) { return saturateToShorts(mean(low[j]), mean(high[j])); });
  }
};

// For all taps. Means can lie far outside of those of the pixels, and sums outside of 32 bits; doubles hold them.
struct OvershootingByteTaps : HalfKernel<float> {
  using Sum = int32_t;
  OvershootingByteTaps(bool isOdd, const int32_t* kernel, int half, Scratch& memory)
      : HalfKernel(isOdd, kernel, half, 32768, memory) {}

  template <class At> Several<Sum> ofPixels(At at) const { return means(at, 128, 8); }
  template <class At> Several<Sum> ofRows(At at) const { return means(at, 0x1p21f, 22); }

 private:
  template <class At> Several<Sum> means(At at, float added, int shift) const {
    Doubles low[Several<Sum>::vectors] = {}, high[Several<Sum>::vectors] = {};
    for (int k = 0; k < count; ++k) {
      const auto values = at(k);
      for (int j = 0; j < values.vectors; ++j) {
        low[j] += lowDoubles(values.v[j]) * double(taps[k]);
        high[j] += highDoubles(values.v[j]) * double(taps[k]);
      }
    }
    return Several<Sum>::each([&](int j) {
      return truncateToInts(minimum(toFloats(low[j], high[j]) * scale + added, spread(0x1p30f))) >> shift;
    });
  }
};

// --- 1 4 6 4 1 for floats of one channel, whose sums have an order of their own ---

// Across a single line there is nothing to sum: its pixels stay what they are then, since multiples of them could be
// infinite.
template <int Count> struct FloatBinomialTaps {
  using Sum = float;
  static constexpr bool areFew = true;
  static constexpr int count = Count;
  bool isColumn, isRow;

  template <class At> Several<Sum> ofPixels(At at) const { return isColumn ? at(Count - 2) : sum(at); }
  template <class At> Several<Sum> ofRows(At at) const {
    return (isRow ? at(Count - 2) : sum(at)) * (isColumn && isRow ? 1 : isColumn || isRow ? 1 / 8.0f : 1 / 64.0f);
  }

 private:
  template <class At> Several<Sum> sum(At at) const {
    if constexpr (Count == 3) return (at(0) + at(2)) + at(1) * 6;
    return (at(0) + at(1)) * 4;
  }
};

}  // namespace kel

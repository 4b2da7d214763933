// The horizontal half of a separable filter, for rows of integers.
//
// A row of interleaved pixels is a flat run of values, and the taps of a value lie Channels values apart:
//
//   r g b r g b r g b      blue of pixel 1 = t0 * blue of pixel 0 + t1 * blue of pixel 1 + ...
//
// So one engine makes values, a vector at a time, and knows nothing of pixels.
#include <cstring>

#include "core/numbers.h"
#include "core/scratch.h"
#include "filters/row_pipeline.h"
#include "kelcv/filters.h"

namespace kel {
namespace {

// --- Exact sums of products, for eight neighbouring values ---

// One number for each value. With one channel, `a` holds those of values 0 2 4 6 and `b` the others; with
// three, `a` holds the first four: that is how sums of pairs come out.
template <class V> struct Eight {
  V a, b;
  friend Eight operator+(Eight x, Eight y) { return {x.a + y.a, x.b + y.b}; }
};

inline Shorts read(const uint8_t* p) { return lowShorts(load8Bytes<Bytes>(p)); }
inline Shorts read(const int16_t* p) { return load<Shorts>(p); }

// What a tap and the next one add; `taps` is the pair of them, and the first weighs the values at p.
template <int Channels, class Src> Eight<Ints> twoTaps(const Src* p, Shorts taps) {
  const Shorts x = read(p), y = read(p + Channels);
  if constexpr (Channels == 1) return {dotPairs(x, taps), dotPairs(y, taps)};
  return {dotPairs(zipLow(x, y), taps), dotPairs(zipHigh(x, y), taps)};
}

// What only the first tap of the pair adds.
template <int Channels, class Src> Eight<Ints> oneTap(const Src* p, Shorts taps) {
  const Shorts x = read(p);
  if constexpr (Channels == 1)
    return {dotPairs((Shorts)((Ints)x & 0xFFFF), taps), dotPairs((Shorts)((UInts)x >> 16), taps)};
  return {dotPairs(zipLow(x, Shorts{}), taps), dotPairs(zipHigh(x, Shorts{}), taps)};
}

template <int Channels> void storeSaturated(Eight<Ints> v, int16_t* out) {
  const Shorts shorts = saturateToShorts(v.a, v.b);
  constexpr Bytes inTurns = {0, 1, 8, 9, 2, 3, 10, 11, 4, 5, 12, 13, 6, 7, 14, 15};
  store(out, Channels == 1 ? (Shorts)shuffle((Bytes)shorts, inTurns) : shorts);
}

// Calls make(i) for values i .. i + step - 1 until all from `from` to `to` are made. The last step ends with
// them, even if it begins before `from`.
template <class Make> void inSteps(int64_t from, int64_t to, int64_t step, const Make& make) {
  for (; from < to; from += step) make(std::min(from, to - step));
}

// --- Arithmetic ---
//
// Each kind makes kWidth values with one call of fill. There are two ways to do it, which differ in the last
// bit, and callers may count on every bit: usual() says how many pixels, from the first one on, are made in
// the usual way.

// The whole sum is exact, and only the quotient is rounded; in the unusual way, toward zero.
template <class Src, int Channels, int Taps> struct ExactSums {
  static constexpr int kWidth = 8;
  const Shorts* pairs;
  int64_t taps;
  Floats reciprocal;

  int64_t usual(bool inside, int64_t pixels) const {
    if (sizeof(Src) == 2 || (Channels == 1 && Taps == 3)) return pixels;
    if (!inside) return 0;
    return Channels == 3 && Taps == 0 ? pixels / 4 * 4 : pixels;
  }

  template <bool Usual> void run(const Src* window, int16_t* out, int64_t from, int64_t to) const {
    inSteps(from, to, kWidth, [&](int64_t i) { fill<Usual>(window + i, out + i); });
  }

  template <bool Usual> void fill(const Src* p, int16_t* out) const {
    const int64_t n = Taps > 0 ? Taps : taps;
    Eight<Ints> sum{};
    int64_t k = 0;
    for (; k + 2 <= n; k += 2) sum = sum + twoTaps<Channels>(p + k * Channels, pairs[k]);
    if (k < n) sum = sum + oneTap<Channels>(p + k * Channels, pairs[k]);
    const auto quotient = [&](Ints x) {
      const Floats q = toFloats(x) * reciprocal;
      return Usual ? roundToInts(q) : truncateToInts(q);
    };
    storeSaturated<Channels>({quotient(sum.a), quotient(sum.b)}, out);
  }
};

// Exact products, but a sum in floats: of four taps at a time or, in the unusual way, of single ones.
struct GroupedSums {
  static constexpr int kWidth = 8;
  const Shorts* pairs;
  int64_t taps;
  Floats reciprocal;

  int64_t usual(bool, int64_t pixels) const { return pixels < 16 ? 0 : (pixels - 8) / 8 * 8; }

  template <bool Usual> void run(const int16_t* window, int16_t* out, int64_t from, int64_t to) const {
    inSteps(from, to, kWidth, [&](int64_t i) { fill<Usual>(window + i, out + i); });
  }

  template <bool Usual> void fill(const int16_t* p, int16_t* out) const {
    Eight<Floats> sum{};
    const auto add = [&](Eight<Ints> x) { sum = sum + Eight<Floats>{toFloats(x.a), toFloats(x.b)}; };
    int64_t k = 0;
    if (Usual) {
      for (; k + 4 <= taps; k += 4) add(twoTaps<1>(p + k, pairs[k]) + twoTaps<1>(p + k + 2, pairs[k + 2]));
    }
    for (; k < taps; ++k) add(oneTap<1>(p + k, pairs[k]));
    storeSaturated<1>({roundToInts(sum.a * reciprocal), roundToInts(sum.b * reciprocal)}, out);
  }
};

// Vectors that are weighted and added side by side, as if they were one.
template <class V, int N> struct Group {
  V part[N] = {};

  friend Group operator+(Group a, const Group& b) {
    for (int i = 0; i < N; ++i) a.part[i] = a.part[i] + b.part[i];
    return a;
  }
  friend Group operator*(Group a, V weight) {
    for (int i = 0; i < N; ++i) a.part[i] = a.part[i] * weight;
    return a;
  }
};

// Sums of floats, whose taps were divided beforehand.
template <int Channels, int Taps, bool Symmetric> struct FloatSums {
  static constexpr int kWidth = 4;
  const Floats* weights;
  int64_t taps;
  float* block;
  int64_t blockSize;

  int64_t usual(bool, int64_t pixels) const {
    if (Taps == 0) return pixels;
    return pixels < 8 ? 0 : (pixels - 4) / 4 * 4;
  }

  // A piece of the row is converted to floats, then read once for every tap.
  template <bool Usual> void run(const int16_t* window, int16_t* out, int64_t from, int64_t to) const {
    const int64_t beyond = (taps - 1) * Channels, step = blockSize - beyond;
    for (; from < to; from += step) {
      const int64_t first = std::min(from, to - kWidth), count = std::min(step, to - first);
      inSteps(0, count + beyond, kWidth,
              [&](int64_t i) { store(block + i, toFloats(lowInts(load8Bytes<Shorts>(window + first + i)))); });
      int64_t i = 0;
      for (; i + 4 * kWidth <= count; i += 4 * kWidth) fill<Usual, 4>(block + i, out + first + i);
      inSteps(i, count, kWidth, [&](int64_t i) { fill<Usual, 1>(block + i, out + first + i); });
    }
  }

  template <bool Usual, int N> [[gnu::flatten]] void fill(const float* p, int16_t* out) const {
    const auto x = [&](int64_t k) {
      Group<Floats, N> values;
      for (int i = 0; i < N; ++i) values.part[i] = load<Floats>(p + k * Channels + 4 * i);
      return values;
    };
    const auto weighted = [&](int64_t k) { return x(k) * weights[k]; };
    const Group<Floats, N> sum = add<Usual>(x, weighted);
    // A sum above the range of 32-bit integers must be cut off before; one below it saturates as it should.
    for (int i = 0; i < N; ++i) {
      const Ints rounded = roundToInts(minimum(sum.part[i], spread(32767.0f)));
      store8Bytes(out + 4 * i, saturateToShorts(rounded, rounded));
    }
  }

  template <bool Usual, class X, class P> auto add(const X& x, const P& p) const {
    if constexpr (Taps == 3) {
      if constexpr (!Usual) return (p(0) + p(1)) + p(2);
      if constexpr (Symmetric) return (x(0) + x(2)) * weights[0] + p(1);
      return (p(0) + p(2)) + p(1);
    } else if constexpr (Taps == 5) {
      if constexpr (!Usual) return (p(3) + p(2)) + ((p(0) + p(1)) + p(4));
      if constexpr (Symmetric) return (x(0) + x(4)) * weights[0] + ((x(1) + x(3)) * weights[1] + p(2));
      return ((p(0) + p(3)) + p(4)) + (p(1) + p(2));
    } else {
      decltype(x(0)) sum;
      int64_t k = 0;
      for (; k + 3 <= taps; k += 3) sum = (sum + p(k)) + (p(k + 1) + p(k + 2));
      for (; k < taps; ++k) sum = sum + p(k);
      return sum;
    }
  }
};

// --- Engine ---

template <class Src, int Channels> using IntegerRowFilter = RowFilter<Src, int16_t, int16_t, Channels>;

template <class Sums, class Src, int Channels>
void filterRows(const IntegerRowFilter<Src, Channels>& f, const Sums& sums, Src* ends) {
  f.forEachPart(ends, [&](auto part, const Src* window, int16_t* out, int64_t pixels) {
    const int64_t count = pixels * Channels, usual = sums.usual(part == f.middle, pixels) * Channels;
    if (count < Sums::kWidth) {
      // Too few for a vector: it reads and writes where it does no harm.
      if (part == f.middle) {
        std::memcpy(ends, window, size_t(count + (f.kernelSize - 1) * int64_t(Channels)) * sizeof(Src));
        window = ends;
      }
      int16_t some[Sums::kWidth];
      usual ? sums.template run<true>(window, some, 0, Sums::kWidth)
            : sums.template run<false>(window, some, 0, Sums::kWidth);
      std::memcpy(out, some, size_t(count) * sizeof(int16_t));
      return;
    }
    // The unusual values first: what they overwrite is made afterwards.
    sums.template run<false>(window, out, usual, count);
    sums.template run<true>(window, out, 0, usual);
  });
}

// Each tap beside the one that follows it.
Shorts* takePairs(Scratch& scratch, const int16_t* kernel, int64_t taps) {
  const auto* tap = anywhere(kernel);
  auto* const pairs = scratch.take<Shorts>(taps);
  for (int64_t k = 0; k < taps; ++k) pairs[k] = spreadPair(tap[k], k + 1 < taps ? tap[k + 1] : 0);
  return pairs;
}

template <int Channels> KelResult filterBytes(const IntegerRowFilter<uint8_t, Channels>& f) {
  const int64_t taps = f.kernelSize;
  Scratch scratch(f.buffer);
  const Shorts* const pairs = takePairs(scratch, f.kernel, taps);
  auto* const ends = scratch.take<uint8_t>(2 * (taps - 1) * Channels + 8);
  const Floats reciprocal = spread(1 / float(f.divisor));
  if (taps == 3)
    filterRows(f, ExactSums<uint8_t, Channels, 3>{pairs, taps, reciprocal}, ends);
  else if (taps == 5)
    filterRows(f, ExactSums<uint8_t, Channels, 5>{pairs, taps, reciprocal}, ends);
  else
    filterRows(f, ExactSums<uint8_t, Channels, 0>{pairs, taps, reciprocal}, ends);
  return kelOk;
}

template <int Channels> KelResult filterShorts(const IntegerRowFilter<int16_t, Channels>& f) {
  const int64_t taps = f.kernelSize;
  const auto* tap = anywhere(f.kernel);
  const float reciprocal = 1 / float(f.divisor);
  Scratch scratch(f.buffer);
  const int64_t endValues = 2 * (taps - 1) * Channels + 8;

  if constexpr (Channels == 1) {
    int64_t sum = 0;
    bool lowest = false;
    for (int64_t k = 0; k < taps; ++k) {
      sum += std::abs(tap[k]);
      lowest |= tap[k] == INT16_MIN;
    }
    // Sums of products fit into 32 bits
    if (sum < 65535 && !(lowest && taps != 3 && taps != 5)) {
      const Shorts* const pairs = takePairs(scratch, f.kernel, taps);
      auto* const ends = scratch.take<int16_t>(endValues);
      if (taps == 3)
        filterRows(f, ExactSums<int16_t, 1, 3>{pairs, taps, spread(reciprocal)}, ends);
      else if (taps == 5)
        filterRows(f, ExactSums<int16_t, 1, 5>{pairs, taps, spread(reciprocal)}, ends);
      else
        filterRows(f, GroupedSums{pairs, taps, spread(reciprocal)}, ends);
      return kelOk;
    }
  }

  auto* const weights = scratch.take<Floats>(taps);
  auto* const ends = scratch.take<int16_t>(endValues);
  for (int64_t k = 0; k < taps; ++k) weights[k] = spread(float(tap[k]) * reciprocal);
  float block[1024];
  const auto run = [&](auto sums) { filterRows(f, sums, ends); };
  if (Channels == 1 && taps == 3) {
    if (tap[0] == tap[2])
      run(FloatSums<1, 3, true>{weights, taps, block, 1024});
    else
      run(FloatSums<1, 3, false>{weights, taps, block, 1024});
  } else if (Channels == 1 && taps == 5) {
    if (tap[0] == tap[4] && tap[1] == tap[3])
      run(FloatSums<1, 5, true>{weights, taps, block, 1024});
    else
      run(FloatSums<1, 5, false>{weights, taps, block, 1024});
  } else {
    run(FloatSums<Channels, 0, false>{weights, taps, block, 1024});
  }
  return kelOk;
}

}  // namespace
}  // namespace kel

using namespace kel;

KelResult keliFilterRowBorderPipeline_8u16s_C1R(const uint8_t* pSrc, int32_t srcStep, int16_t* const* ppDst,
                                                KelSize roiSize, const int16_t* pKernel, int32_t kernelSize,
                                                int32_t xAnchor, KelBorderKind borderType, uint8_t borderValue,
                                                int32_t divisor, uint8_t* pBuffer) {
  const IntegerRowFilter<uint8_t, 1> f{{pSrc, srcStep}, ppDst,      roiSize,      pKernel, kernelSize,
                                       xAnchor,         borderType, &borderValue, divisor, pBuffer};
  const KelResult status = f.check(DivisorCheck::afterBorder);
  return status ? status : filterBytes(f);
}
KelResult keliFilterRowBorderPipeline_8u16s_C3R(const uint8_t* pSrc, int32_t srcStep, int16_t* const* ppDst,
                                                KelSize roiSize, const int16_t* pKernel, int32_t kernelSize,
                                                int32_t xAnchor, KelBorderKind borderType, const uint8_t* pBorderValue,
                                                int32_t divisor, uint8_t* pBuffer) {
  const IntegerRowFilter<uint8_t, 3> f{{pSrc, srcStep}, ppDst,      roiSize,      pKernel, kernelSize,
                                       xAnchor,         borderType, pBorderValue, divisor, pBuffer};
  const KelResult status = f.check(DivisorCheck::beforeBorder);
  return status ? status : filterBytes(f);
}
KelResult keliFilterRowBorderPipeline_16s_C1R(const int16_t* pSrc, int32_t srcStep, int16_t* const* ppDst,
                                              KelSize roiSize, const int16_t* pKernel, int32_t kernelSize,
                                              int32_t xAnchor, KelBorderKind borderType, int16_t borderValue,
                                              int32_t divisor, uint8_t* pBuffer) {
  const IntegerRowFilter<int16_t, 1> f{{pSrc, srcStep}, ppDst,      roiSize,      pKernel, kernelSize,
                                       xAnchor,         borderType, &borderValue, divisor, pBuffer};
  const KelResult status = f.check(DivisorCheck::beforeBorder);
  return status ? status : filterShorts(f);
}
KelResult keliFilterRowBorderPipeline_16s_C3R(const int16_t* pSrc, int32_t srcStep, int16_t* const* ppDst,
                                              KelSize roiSize, const int16_t* pKernel, int32_t kernelSize,
                                              int32_t xAnchor, KelBorderKind borderType, const int16_t* pBorderValue,
                                              int32_t divisor, uint8_t* pBuffer) {
  const IntegerRowFilter<int16_t, 3> f{{pSrc, srcStep}, ppDst,      roiSize,      pKernel, kernelSize,
                                       xAnchor,         borderType, pBorderValue, divisor, pBuffer};
  const KelResult status = f.check(DivisorCheck::afterBorder);
  return status ? status : filterShorts(f);
}

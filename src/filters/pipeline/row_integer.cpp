// The horizontal half of a separable filter, for rows of integers.
//
// A row of interleaved pixels is a flat run of values, and the taps of a value lie Channels values apart:
//
//   r g b r g b r g b      blue of pixel 1 = t0 * blue of pixel 0 + t1 * blue of pixel 1 + ...
//
// So vectors of neighbouring values are made, whatever pixels they belong to.
#include <cstring>
#include <type_traits>

#include "core/floating_point_state.h"
#include "core/floats.h"
#include "core/numbers.h"
#include "core/scratch.h"
#include "filters/exact_sums.h"
#include "filters/pipeline/row_pipeline.h"
#include "filters/weighted_sums.h"
#include "kelcv/filters.h"

namespace kel::filters {
namespace {

template <class Src, int Channels> using IntegerRowFilter = RowFilter<Src, int16_t, int16_t, Channels>;

// Calls make(i) for values i .. i + width - 1 until all from `from` to `to` are made. The last step ends with
// them, even if it begins before `from`.
template <class Make> void inSteps(int64_t from, int64_t to, int64_t width, const Make& make) {
  for (; from < to; from += width) make(std::min(from, to - width));
}

template <int Channels> void storeSaturated(Halves<Ints> v, int16_t* out) {
  const Shorts shorts = saturateToShorts(v.a, v.b);
  constexpr Bytes byTurns = {0, 1, 8, 9, 2, 3, 10, 11, 4, 5, 12, 13, 6, 7, 14, 15};
  store(out, Channels == 1 ? (Shorts)shuffle((Bytes)shorts, byTurns) : shorts);
}

// --- Arithmetic ---
//
// Each kind makes kWidth values at a time. There are two ways to do it, the unusual one for the last few values
// or for the ends of a row. They differ in the last bit, and callers may count on every bit: usual() says how many
// pixels of a part of a row, from its first one on, are made in the usual way.

// Quotients of bytes are rounded to the nearest inside a row and toward zero at its ends. In one case the end
// begins with the pixels that fill no group of four.
template <class Src, int Channels, int Taps> int64_t roundedPixels(bool middle, int64_t pixels) {
  if (sizeof(Src) == 2 || (Channels == 1 && Taps == 3)) return pixels;
  if (!middle) return 0;
  return Channels == 3 && Taps == 0 ? pixels / 4 * 4 : pixels;
}

// The sum is exact, and only its quotient is rounded. Taps is 3 or 5 or, for any other number, 0.
template <class Src, int Channels, int Taps, class Weights> struct ExactSums {
  static constexpr bool areShorts = std::is_same_v<Weights, SignedBytes>;
  static constexpr int kWidth = areShorts ? 32 : 16;
  const Weights* pairs;
  int64_t taps;
  Floats reciprocal;

  int64_t usual(bool middle, int64_t pixels) const { return roundedPixels<Src, Channels, Taps>(middle, pixels); }

  template <bool Usual> void make(const Src* p, int16_t* out) const {
    const auto sums = exactSums<Channels, kWidth>(p, pairs, Taps > 0 ? Taps : taps);

    // Sums of 16 bits are converted in the upper half of 32: 65536 times as large, which changes no other bit.
    const Floats factor = areShorts ? reciprocal / 65536.0f : reciprocal;
    const auto quotient = [&](Ints x) {
      const Floats q = toFloats(x) * factor;
      return Usual ? roundToInts(q) : truncateToInts(q);
    };
    for (const auto& sum : sums.part) {
      if constexpr (areShorts) {
        const PairSums<Weights> inOrder = sorted<Channels>(sum);
        const auto quotients = [&](Shorts x) {
          return saturateToShorts(quotient((Ints)zipLow(Shorts{}, x)), quotient((Ints)zipHigh(Shorts{}, x)));
        };
        store(out, quotients(inOrder.a));
        store(out + 8, quotients(inOrder.b));
        out += 16;
      } else {
        storeSaturated<Channels>({quotient(sum.a), quotient(sum.b)}, out);
        out += 8;
      }
    }
  }
};

// The same for sums beyond 32 bits, which take hundreds of large taps.
template <int Channels> struct HugeSums {
  static constexpr int kWidth = 1;
  const int16_t* kernel;
  int64_t taps;
  float reciprocal;

  int64_t usual(bool middle, int64_t pixels) const { return roundedPixels<uint8_t, Channels, 0>(middle, pixels); }

  template <bool Usual> void make(const uint8_t* p, int16_t* out) const {
    int64_t sum = 0;
    for (int64_t k = 0; k < taps; ++k) sum += *anywhere(kernel + k) * p[k * Channels];
    const float quotient = std::clamp(float(sum) * reciprocal, -32768.0f, 32767.0f);
    *anywhere(out) = int16_t(Usual ? roundToInt(quotient) : truncateToInt(quotient));
  }
};

// Exact products, but a sum of floats: of four products at a time or, in the unusual way, of single ones.
struct GroupedSums {
  static constexpr int kWidth = 16;
  const Shorts* pairs;
  int64_t taps;
  Floats reciprocal;

  int64_t usual(bool, int64_t pixels) const { return pixels < 16 ? 0 : (pixels - 8) / 8 * 8; }

  template <bool Usual> void make(const int16_t* p, int16_t* out) const {
    Halves<Floats> sums[2]{};
    const auto add = [&](auto products) {
      for (int i = 0; i < 2; ++i) {
        const Halves<Ints> x = products(p + 8 * i);
        sums[i] = sums[i] + Halves<Floats>{toFloats(x.a), toFloats(x.b)};
      }
    };
    int64_t k = 0;
    if (Usual) {
      for (; k + 4 <= taps; k += 4) {
        add([=, this](const int16_t* q) {
          return twoTaps<1>(q + k, pairs + k) + twoTaps<1>(q + k + 2, pairs + k + 2);
        });
      }
    }
    for (; k < taps; ++k) {
      // Every value beside a 0, so that only the first tap of the pair counts.
      add([=, this](const int16_t* q) -> Halves<Ints> {
        const auto x = load<UInts>(q + k);
        return {dotPairs((Shorts)(x & 0xFFFF), pairs[k]), dotPairs((Shorts)(x >> 16), pairs[k])};
      });
    }
    for (const auto& sum : sums) {
      storeSaturated<1>({roundToInts(sum.a * reciprocal), roundToInts(sum.b * reciprocal)}, out);
      out += 8;
    }
  }
};

// Sums of floats, whose taps were divided beforehand. With one channel, kernels of 3 or 5 taps have an order of their
// own, and symmetric ones add pixels of the same weight first.
template <int Channels, int Taps, bool Symmetric> struct InexactSums {
  static constexpr int kWidth = 4;
  static constexpr bool kOwnOrder = Channels == 1 && Taps != 0;
  const Floats* weights;
  int64_t taps;

  int64_t usual(bool, int64_t pixels) const {
    if (!kOwnOrder) return pixels;
    return pixels < 8 ? 0 : (pixels - 4) / 4 * 4;
  }

  template <bool Usual, int N, class Value> void make(const Value* p, int16_t* out) const {
    const auto x = [&](int64_t k) {
      Group<Floats, N> values;
      for (int i = 0; i < N; ++i) values.part[i] = fourFloats(anywhere(p + k * Channels + i * kWidth));
      return values;
    };
    const Group<Floats, N> sum = add<Usual>(x, [&](int64_t k) { return x(k) * weights[k]; });
    storeWhole(sum, out, [](Floats quotient) { return roundToInts(quotient); });
  }

  template <bool Usual, class X, class P> auto add(const X& x, const P& p) const {
    if constexpr (kOwnOrder && Taps == 3) {
      if constexpr (!Usual) return (p(0) + p(1)) + p(2);
      if constexpr (Symmetric) return (x(0) + x(2)) * weights[0] + p(1);
      return (p(0) + p(2)) + p(1);
    } else if constexpr (kOwnOrder) {
      if constexpr (!Usual) return (p(3) + p(2)) + ((p(0) + p(1)) + p(4));
      if constexpr (Symmetric) return (x(0) + x(4)) * weights[0] + ((x(1) + x(3)) * weights[1] + p(2));
      return ((p(0) + p(3)) + p(4)) + (p(1) + p(2));
    } else {
      const int64_t n = Taps ? Taps : taps;
      decltype(x(0)) sum{};
      int64_t k = 0;
      for (; k + 3 <= n; k += 3) sum = (sum + p(k)) + (p(k + 1) + p(k + 2));
      for (; k < n; ++k) sum = sum + p(k);
      return sum;
    }
  }
};

// --- Engine ---

// Makes values from .. to - 1 of a part of a row, and perhaps some before them. `sums` is a copy, so that its
// members stay in registers, if only all is inlined (flatten).
template <bool Usual, class Sums, class Src>
[[gnu::flatten]] void run(Sums sums, const Src* window, int16_t* out, int64_t from, int64_t to) {
  inSteps(from, to, Sums::kWidth, [&](int64_t i) { sums.template make<Usual>(window + i, out + i); });
}

// A piece of the row is converted to floats once and then read for every tap, unless the taps alone would fill it.
template <bool Usual, int Channels, int Taps, bool Symmetric>
[[gnu::flatten]] void run(InexactSums<Channels, Taps, Symmetric> sums, const int16_t* window, int16_t* out,
                          int64_t from, int64_t to) {
  constexpr int width = sums.kWidth, group = 4;
  alignas(64) float piece[1024];  // vectors across cache lines cost time
  const int64_t beyond = (sums.taps - 1) * Channels, length = 1024 - beyond;
  if (length < 512) {
    return inSteps(from, to, width, [&](int64_t i) { sums.template make<Usual, 1>(window + i, out + i); });
  }
  for (; from < to; from += length) {
    const int64_t first = std::min(from, to - width), count = std::min(length, to - first);
    std::copy_n(anywhere(window + first), count + beyond, piece);
    int64_t done = 0;
    for (; done + group * width <= count; done += group * width) {
      sums.template make<Usual, group>(piece + done, out + first + done);
    }
    inSteps(done, count, width, [&](int64_t i) { sums.template make<Usual, 1>(piece + i, out + first + i); });
  }
}

template <bool Usual, class Sums, class Src>
[[gnu::noinline]] void makeRun(const Sums& sums, const Src* window, int16_t* out, int64_t from, int64_t to) {
  if (from == to) return;
  if (Sums::kWidth == 1 || to >= Sums::kWidth) return run<Usual>(sums, window, out, from, to);
  int16_t whole[Sums::kWidth];
  run<Usual>(sums, window, whole, 0, Sums::kWidth);
  std::memcpy(out + from, whole + from, size_t(to - from) * sizeof(int16_t));
}

// Room for the ends of a row, and for vectors that reach beyond them.
template <int Channels, class Src> Src* takeEnds(Scratch& scratch, int64_t taps) {
  return scratch.take<Src>(2 * (taps - 1) * Channels + 40);
}

template <class Sums, class Src, int Channels>
void filterRows(const IntegerRowFilter<Src, Channels>& f, const Sums& sums, Src* ends) {
  f.forEachPart(ends, [&](RowPart part, const Src* window, int16_t* out, int64_t pixels) {
    const int64_t count = pixels * Channels, usual = sums.usual(part == RowPart::middle, pixels) * Channels;
    if (part == RowPart::middle && (usual > 0 ? usual : count) < Sums::kWidth) {
      // Too few for a vector, which must not read more of the image than there is.
      std::memcpy(ends, window, size_t(count + (f.kernelSize - 1) * int64_t(Channels)) * sizeof(Src));
      window = ends;
    }
    // The unusual values first: if they begin too early, the others overwrite that.
    makeRun<false>(sums, window, out, usual, count);
    makeRun<true>(sums, window, out, 0, usual);
  });
}

template <class Weights, class Src, int Channels> void filterExactly(const IntegerRowFilter<Src, Channels>& f) {
  Scratch scratch(f.buffer);
  const auto* const pairs = takePairs<Weights>(scratch, f.kernel, f.kernelSize);
  auto* const ends = takeEnds<Channels, Src>(scratch, f.kernelSize);
  const Floats reciprocal = spread(1 / float(f.divisor));
  withTaps(f.kernelSize, [&](auto taps) {
    filterRows(f, ExactSums<Src, Channels, taps, Weights>{pairs, f.kernelSize, reciprocal}, ends);
  });
}

template <int Channels> void filter(const IntegerRowFilter<uint8_t, Channels>& f) {
  const int64_t magnitude = sumOfMagnitudes(f.kernel, f.kernelSize);
  if (magnitude <= INT8_MAX) {  // then sums fit into 16 bits as well
    filterExactly<SignedBytes>(f);
  } else if (magnitude <= INT32_MAX / 256) {  // not 255: as floats, sums must stay below 2^31 too
    filterExactly<Shorts>(f);
  } else {
    Scratch scratch(f.buffer);
    auto* const ends = takeEnds<Channels, uint8_t>(scratch, f.kernelSize);
    filterRows(f, HugeSums<Channels>{f.kernel, f.kernelSize, 1 / float(f.divisor)}, ends);
  }
}

template <int Channels> void filterInexactly(const IntegerRowFilter<int16_t, Channels>& f) {
  const int64_t taps = f.kernelSize;
  const auto* tap = anywhere(f.kernel);
  Scratch scratch(f.buffer);
  auto* const weights = scratch.take<Floats>(taps);
  auto* const ends = takeEnds<Channels, int16_t>(scratch, taps);
  const float reciprocal = 1 / float(f.divisor);
  for (int64_t k = 0; k < taps; ++k) weights[k] = spread(float(tap[k]) * reciprocal);
  const auto scope = withoutInvalidConversions();

  if constexpr (Channels == 3) {
    if (taps == 3) return filterRows(f, InexactSums<3, 3, false>{weights, taps}, ends);
    if (taps == 5) return filterRows(f, InexactSums<3, 5, false>{weights, taps}, ends);
  } else {
    if (taps == 3) {
      if (tap[0] == tap[2]) return filterRows(f, InexactSums<1, 3, true>{weights, taps}, ends);
      return filterRows(f, InexactSums<1, 3, false>{weights, taps}, ends);
    }
    if (taps == 5) {
      if (tap[0] == tap[4] && tap[1] == tap[3]) return filterRows(f, InexactSums<1, 5, true>{weights, taps}, ends);
      return filterRows(f, InexactSums<1, 5, false>{weights, taps}, ends);
    }
  }
  filterRows(f, InexactSums<Channels, 0, false>{weights, taps}, ends);
}

void filter(const IntegerRowFilter<int16_t, 3>& f) {
  // Taps that were divided by a power of two lose nothing, and floats hold all integers up to 2^24.
  if (isPowerOfTwo(f.divisor) && sumOfMagnitudes(f.kernel, f.kernelSize) <= 512) return filterExactly<Shorts>(f);
  filterInexactly(f);
}

void filter(const IntegerRowFilter<int16_t, 1>& f) {
  const int64_t taps = f.kernelSize, magnitude = sumOfMagnitudes(f.kernel, taps);
  const bool few = taps == 3 || taps == 5;
  const auto* tap = anywhere(f.kernel);
  const bool lowest = std::any_of(tap, tap + taps, [](int16_t t) { return t == INT16_MIN; });

  if (magnitude >= 65535 || (lowest && !few)) return filterInexactly(f);
  // Floats hold all integers up to 2^24, so that small sums of floats are exact as well.
  if (few || magnitude <= 512) return filterExactly<Shorts>(f);
  Scratch scratch(f.buffer);
  const Shorts* const pairs = takePairs<Shorts>(scratch, f.kernel, taps);
  filterRows(f, GroupedSums{pairs, taps, spread(1 / float(f.divisor))}, takeEnds<1, int16_t>(scratch, taps));
}

template <class Src, int Channels>
KelResult checkAndFilter(DivisorCheck divisorCheck, const IntegerRowFilter<Src, Channels>& f) {
  if (const KelResult failed = f.check(divisorCheck)) return failed;
  filter(f);
  return kelOk;
}

}  // namespace
}  // namespace kel::filters

using namespace kel::filters;

KelResult keliFilterRowBorderPipeline_8u16s_C1R(const uint8_t* pSrc, int srcStep, int16_t* const* ppDst,
                                                KelSize roiSize, const int16_t* pKernel, int kernelSize, int xAnchor,
                                                KelBorderKind borderType, uint8_t borderValue, int divisor,
                                                uint8_t* pBuffer) {
  return checkAndFilter<uint8_t, 1>(
      DivisorCheck::afterBorder,
      {{pSrc, srcStep}, ppDst, roiSize, pKernel, kernelSize, xAnchor, borderType, &borderValue, divisor, pBuffer});
}
KelResult keliFilterRowBorderPipeline_8u16s_C3R(const uint8_t* pSrc, int srcStep, int16_t* const* ppDst,
                                                KelSize roiSize, const int16_t* pKernel, int kernelSize, int xAnchor,
                                                KelBorderKind borderType, const uint8_t* pBorderValue, int divisor,
                                                uint8_t* pBuffer) {
  return checkAndFilter<uint8_t, 3>(
      DivisorCheck::beforeBorder,
      {{pSrc, srcStep}, ppDst, roiSize, pKernel, kernelSize, xAnchor, borderType, pBorderValue, divisor, pBuffer});
}
KelResult keliFilterRowBorderPipeline_16s_C1R(const int16_t* pSrc, int srcStep, int16_t* const* ppDst, KelSize roiSize,
                                              const int16_t* pKernel, int kernelSize, int xAnchor,
                                              KelBorderKind borderType, int16_t borderValue, int divisor,
                                              uint8_t* pBuffer) {
  return checkAndFilter<int16_t, 1>(
      DivisorCheck::beforeBorder,
      {{pSrc, srcStep}, ppDst, roiSize, pKernel, kernelSize, xAnchor, borderType, &borderValue, divisor, pBuffer});
}
KelResult keliFilterRowBorderPipeline_16s_C3R(const int16_t* pSrc, int srcStep, int16_t* const* ppDst, KelSize roiSize,
                                              const int16_t* pKernel, int kernelSize, int xAnchor,
                                              KelBorderKind borderType, const int16_t* pBorderValue, int divisor,
                                              uint8_t* pBuffer) {
  return checkAndFilter<int16_t, 3>(
      DivisorCheck::afterBorder,
      {{pSrc, srcStep}, ppDst, roiSize, pKernel, kernelSize, xAnchor, borderType, pBorderValue, divisor, pBuffer});
}

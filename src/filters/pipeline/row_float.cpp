// Filters along rows whose sums are single precision: 32f and 16u pixels.
//
// Floats added in another order give another last bit, and callers count on every bit. So each output has its
// own order, which depends on the filter, on its place in the row and at times on its address. Speed comes from
// several outputs side by side. All channels have the same taps: a row is a flat run of values whose taps lie
// `Channels` apart.
#include "core/scratch.h"
#include "filters/ordered_sums.h"
#include "filters/pipeline/row_pipeline.h"
#include "kelcv/filters.h"

namespace kel::filters {
namespace {

// --- More orders of addition ---

constexpr auto chains = [](const auto& p) {
  return addInBlocks<8>(p, zero(p), 0, p.taps, [&](auto s, int64_t k) {
    return (((s + p(k)) + (p(k + 1) + p(k + 2))) + ((p(k + 3) + p(k + 4)) + p(k + 5))) + (p(k + 6) + p(k + 7));
  });
};

// Six taps at a time, as long as more than six are left, and then one by one. The six are a loop: written out, GCC
// would keep what they read for the next six, in memory.
constexpr auto sixes = [](const auto& p) {
  auto s = zero(p);
  int64_t k = 0;
  while (k < p.taps - 6) {
    auto six = p(k);
    for (const int64_t end = k + 6; ++k < end;) six = six + p(k);
    s = s + six;
  }
  for (; k < p.taps; ++k) s = s + p(k);
  return s;
};

// Eight sums side by side, joined at the end; then the taps that are left, one by one.
constexpr auto eightSums = [](const auto& p) {
  const int64_t whole = p.taps & ~7;
  const auto everyEighth = [&](int64_t from) {
    auto s = zero(p);
    for (int64_t k = from; k < whole; k += 8) s = s + p(k);
    return s;
  };
  const auto pair = [&](int i) { return everyEighth(i) + everyEighth(i + 4); };
  auto s = (pair(1) + pair(3)) + (pair(0) + pair(2));
  for (int64_t k = whole; k < p.taps; ++k) s = s + p(k);
  return s;
};

// --- Which order where ---

// Three channels of any type.
template <class Arithmetic, int Taps> void fillPart(Run<Arithmetic, 3, Taps>& run, RowPart part, const auto& f) {
  const int64_t width = f.size.width;
  if constexpr (Taps == 3) {
    run.fillRest(inOrder);
  } else if constexpr (Taps == 5) {
    // Eight values at a time; pixels that the last eight do not hold whole count as left over.
    if (part == RowPart::middle && width >= 11) run.fill(8 * (1 + (3 * width - 32 + 7) / 8) / 3, inOrder);
    run.fillRest(inPairs);
  } else {
    if (part == RowPart::middle) {
      run.fill(run.untilAligned(), blocksOfFour);
      run.fill(std::max<int64_t>(run.left - 1, 0) & ~3, inOrder);
    }
    run.fillRest(blocksOfFour);
  }
}

template <int Taps> void fillPart(Run<FloatSums, 1, Taps>& run, RowPart part, const auto& f) {
  if constexpr (Taps == 3) {
    run.fillRest(inOrder);
  } else if constexpr (Taps == 5) {
    if (part == RowPart::middle || f.anchor == 2)
      run.fillRest(lastWithFirst);
    else
      run.fillRest(inPairs);
  } else if (part == RowPart::right) {
    run.fillRest(chains);
  } else if (part == RowPart::middle && f.size.width > 32 && run.left > 1) {
    const auto* tap = anywhere(f.kernel);
    if (f.kernelSize == 7 && tap[0] == tap[6] && tap[1] == tap[5] && tap[2] == tap[4]) {
      const int64_t peeled = run.untilAligned();
      if (peeled < 4) run.fill(peeled, inOrderFromZero);
      run.fill(run.left & ~3, sevenInTwos);
    }
    run.fillRest(inOrderFromZero);
  } else {
    run.fill(run.left & ~7, inOrderFromZero);
    run.fillRest(trees);
  }
}

template <int Taps> void fillPart(Run<WordSums, 1, Taps>& run, RowPart part, const auto& f) {
  if constexpr (Taps == 3) {
    run.fillRest(inOrder);
  } else if constexpr (Taps == 5) {
    if (part == RowPart::middle) run.fill((f.size.width - 4) & ~3, lastWithFirst);
    if (part == RowPart::right || (part == RowPart::left && f.anchor == 4 && f.size.width >= 4))
      run.fillRest(inPairs);
    else
      run.fillRest(evenAndOdd);
  } else if (part == RowPart::middle) {
    const int64_t inBlocksOfEight = std::max<int64_t>(run.left - 1, 0) & ~7;
    if (f.kernelSize < 7)
      run.fill(inBlocksOfEight, inOrderFromZero);
    else
      run.fill(inBlocksOfEight, sixes);
    run.fillRest(trees);
  } else if (f.kernelSize < 8) {
    run.fillRest(inOrderFromZero);
  } else {
    run.fillRest(eightSums);
  }
}

// --- Exports ---

template <class Arithmetic, int Channels>
using FloatRowFilter =
    RowFilter<typename Arithmetic::Source, typename Arithmetic::Target, typename Arithmetic::Source, Channels>;

template <class Arithmetic, int Channels, int Taps> void filterRows(const FloatRowFilter<Arithmetic, Channels>& f) {
  const Arithmetic arithmetic(f.divisor);
  const int64_t beyond = int64_t(f.kernelSize - 1) * Channels;
  Scratch scratch(f.buffer);
  auto* const ends = scratch.take<typename Arithmetic::Source>(2 * beyond);
  f.forEachPart(ends, [&](RowPart part, const auto* window, auto* out, int64_t pixels) {
    Run<Arithmetic, Channels, Taps> run(arithmetic, f.kernel, f.kernelSize, window, out, pixels);
    fillPart(run, part, f);
  });
}

template <class Arithmetic, int Channels> KelResult filterRows(const FloatRowFilter<Arithmetic, Channels>& f) {
  const bool integer = std::is_same_v<Arithmetic, WordSums>;
  if (const KelResult failed = f.check(integer ? DivisorCheck::beforeBorder : DivisorCheck::none, 1)) return failed;
  withTaps(f.kernelSize, [&](auto taps) { filterRows<Arithmetic, Channels, taps>(f); });
  return kelOk;
}

}  // namespace
}  // namespace kel::filters

using namespace kel::filters;

KelResult keliFilterRowBorderPipeline_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* const* ppDst,
                                              KelSize roiSize, const uint16_t* pKernel, int kernelSize, int xAnchor,
                                              KelBorderKind borderType, uint16_t borderValue, int divisor,
                                              uint8_t* pBuffer) {
  return filterRows<WordSums, 1>(
      {{pSrc, srcStep}, ppDst, roiSize, pKernel, kernelSize, xAnchor, borderType, &borderValue, divisor, pBuffer});
}
KelResult keliFilterRowBorderPipeline_16u_C3R(const uint16_t* pSrc, int srcStep, uint16_t* const* ppDst,
                                              KelSize roiSize, const uint16_t* pKernel, int kernelSize, int xAnchor,
                                              KelBorderKind borderType, const uint16_t* pBorderValue, int divisor,
                                              uint8_t* pBuffer) {
  return filterRows<WordSums, 3>(
      {{pSrc, srcStep}, ppDst, roiSize, pKernel, kernelSize, xAnchor, borderType, pBorderValue, divisor, pBuffer});
}
KelResult keliFilterRowBorderPipeline_32f_C1R(const float* pSrc, int srcStep, float* const* ppDst, KelSize roiSize,
                                              const float* pKernel, int kernelSize, int xAnchor,
                                              KelBorderKind borderType, float borderValue, uint8_t* pBuffer) {
  return filterRows<FloatSums, 1>(
      {{pSrc, srcStep}, ppDst, roiSize, pKernel, kernelSize, xAnchor, borderType, &borderValue, 1, pBuffer});
}
KelResult keliFilterRowBorderPipeline_32f_C3R(const float* pSrc, int srcStep, float* const* ppDst, KelSize roiSize,
                                              const float* pKernel, int kernelSize, int xAnchor,
                                              KelBorderKind borderType, const float* pBorderValue, uint8_t* pBuffer) {
  return filterRows<FloatSums, 3>(
      {{pSrc, srcStep}, ppDst, roiSize, pKernel, kernelSize, xAnchor, borderType, pBorderValue, 1, pBuffer});
}

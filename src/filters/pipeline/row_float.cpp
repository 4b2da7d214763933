// Filters along rows whose sums are single precision: 32f and 16u pixels.
//
// Floats added in another order give another last bit, and callers count on every bit. So each output has its
// own order, which depends on the filter, on its place in the row and at times on its address. Speed comes from
// several outputs side by side. All channels have the same taps: a row is a flat run of values whose taps lie
// `Channels` apart.
#include "core/scratch.h"
#include "filters/pipeline/row_pipeline.h"
#include "filters/pipeline/weighted_sums.h"
#include "kelcv/filters.h"

namespace kel {
namespace {

// --- Orders of addition; p(k) is tap k times its pixel ---

constexpr auto inOrder = [](const auto& p) {
  auto s = p(0);
  for (int64_t k = 1; k < p.taps; ++k) s = s + p(k);
  return s;
};

// Those that start from 0 turn a sum of -0 into 0.
template <class Products> auto zero(const Products& p) { return decltype(p(0)){}; }

constexpr auto inOrderFromZero = [](const auto& p) {
  auto s = zero(p);
  for (int64_t k = 0; k < p.taps; ++k) s = s + p(k);
  return s;
};

// Five taps.
constexpr auto lastWithFirst = [](const auto& p) { return (p(4) + (p(0) + p(1))) + (p(2) + p(3)); };
constexpr auto inPairs = [](const auto& p) { return ((p(0) + p(1)) + (p(2) + p(3))) + p(4); };
constexpr auto evenAndOdd = [](const auto& p) { return ((p(0) + p(2)) + (p(1) + p(3))) + p(4); };

// Seven taps that are the same from both ends.
constexpr auto mirrored = [](const auto& p) {
  const auto both = [&](int k) { return (p.pixel(k) + p.pixel(6 - k)) * p.weight(k); };
  return (both(0) + both(1)) + (both(2) + p(3));
};

// Any number. The taps that fill no block follow from the last one back.
template <int Block, class Products, class AddBlock> auto inBlocks(const Products& p, AddBlock addBlock) {
  auto s = zero(p);
  int64_t k = 0;
  for (; k + Block <= p.taps; k += Block) s = addBlock(s, k);
  for (int64_t i = p.taps - 1; i >= k; --i) s = s + p(i);
  return s;
}
constexpr auto blocksOfFour = [](const auto& p) {
  return inBlocks<4>(p, [&](auto s, int64_t k) { return p(k + 3) + ((p(k + 1) + p(k + 2)) + (s + p(k))); });
};
constexpr auto trees = [](const auto& p) {
  return inBlocks<8>(p, [&](auto s, int64_t k) {
    const auto pair = [&](int i) { return p(k + i) + p(k + 4 + i); };
    return ((pair(0) + pair(2)) + (pair(1) + pair(3))) + s;
  });
};
constexpr auto chains = [](const auto& p) {
  return inBlocks<8>(p, [&](auto s, int64_t k) {
    return (((s + p(k)) + (p(k + 1) + p(k + 2))) + ((p(k + 3) + p(k + 4)) + p(k + 5))) + (p(k + 6) + p(k + 7));
  });
};

// Six taps at a time, as long as more than six are left, and then one by one.
constexpr auto sixes = [](const auto& p) {
  auto s = zero(p);
  int64_t k = 0;
  for (; k < p.taps - 6; k += 6) s = s + (((((p(k) + p(k + 1)) + p(k + 2)) + p(k + 3)) + p(k + 4)) + p(k + 5));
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

// --- Engine ---

template <class Pixel, class Weight> struct Products {
  int64_t taps;
  Pixel pixel;
  Weight weight;
  auto operator()(int64_t k) const { return pixel(k) * weight(k); }
};

// A part of a row, to be filled from left to right. Taps is 3 or 5 or, for any other number, 0.
template <class Arithmetic, int Channels, int Taps> class Run {
 public:
  using Source = typename Arithmetic::Source;
  using Target = typename Arithmetic::Target;

  int64_t left;  // pixels

  // `large` has room for the pixels beyond a window's first one, twice, as floats.
  Run(const Arithmetic& arithmetic, const Source* kernel, int64_t taps, float* large, const Source* window, Target* out,
      int64_t pixels)
      : left(pixels),
        arithmetic_(arithmetic),
        kernel_(kernel),
        taps_(taps),
        large_(large),
        window_(window),
        out_(out) {}

  template <class Order> void fill(int64_t pixels, Order order) {
    const int64_t n = pixels * Channels;
    if constexpr (std::is_same_v<Source, float>)
      fillFrom(window_, out_, n, order);
    else
      fillConverted(n, order);
    window_ += n, out_ += n, left -= pixels;
  }
  template <class Order> void fillRest(Order order) { fill(left, order); }

  // How many pixels there are before the first one at a multiple of 16 bytes; none ever is if not even floats
  // are aligned.
  int64_t untilAligned() const {
    for (int64_t i = 0; i < left && i < 16; ++i) {
      if (reinterpret_cast<uintptr_t>(out_ + i * Channels) % 16 == 0) return i;
    }
    return left;
  }

 private:
  // A piece of the row is converted to floats once and then read for every tap.
  template <class Order> void fillConverted(int64_t n, Order order) const {
    float small[1024];
    const int64_t beyond = (taps_ - 1) * Channels;
    const bool fits = beyond <= 512;
    float* const piece = fits ? small : large_;
    const int64_t step = fits ? 1024 - beyond : beyond;
    for (int64_t i = 0; i < n; i += step) {
      const int64_t count = std::min(step, n - i);
      std::copy_n(anywhere(window_ + i), count + beyond, piece);
      fillFrom(piece, out_ + i, count, order);
    }
  }

  template <class Order> void fillFrom(const float* window, Target* out, int64_t n, Order order) const {
    constexpr int many = Taps ? 8 : 32;
    if (n >= many)
      fillValues<many>(window, out, n, order);
    else if (n >= 4)
      fillValues<4>(window, out, n, order);
    else
      fillValues<1>(window, out, n, order);
  }

  // `Width` values at a time, of which the last ones may overlap those before them. Inlined whole ("flatten"):
  // only then do the vectors of a group become registers.
  template <int Width, class Order>
  [[gnu::flatten, gnu::noinline]] void fillValues(const float* window, Target* out, int64_t n, Order order) const {
    constexpr int vectors = (Width + 3) / 4;
    // Copies, which no write to `out` can change.
    const Arithmetic arithmetic = arithmetic_;
    const auto tap = [&, kernel = anywhere(kernel_)](int64_t k) { return arithmetic.weight(kernel[k]); };
    Floats few[Taps + 1];
    for (int k = 0; k < Taps; ++k) few[k] = tap(k);
    const auto weight = [&](int64_t k) { return Taps ? few[k] : tap(k); };

    for (int64_t i = 0; i < n; i += Width) {
      const int64_t x = std::min(i, n - Width);
      const auto pixel = [&](int64_t k) {
        const float* const p = window + x + k * Channels;
        Group<Floats, vectors> group;
        for (int v = 0; v < vectors; ++v) group.part[v] = Width == 1 ? load4Bytes<Floats>(p) : load<Floats>(p + 4 * v);
        return group;
      };
      const auto sums = order(Products<decltype(pixel), decltype(weight)>{Taps ? Taps : taps_, pixel, weight});
      if constexpr (Width == 1) {
        Target values[4];  // only the first means something
        arithmetic.write(sums.part[0], values);
        *anywhere(out + x) = values[0];
      } else {
        for (int v = 0; v < vectors; ++v) arithmetic.write(sums.part[v], out + x + 4 * v);
      }
    }
  }

  const Arithmetic arithmetic_;
  const Source* const kernel_;
  const int64_t taps_;
  float* const large_;
  const Source* window_;
  Target* out_;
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
      run.fill(run.left & ~3, mirrored);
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
  auto* const large = scratch.take<float>(2 * beyond);
  f.forEachPart(ends, [&](RowPart part, const auto* window, auto* out, int64_t pixels) {
    Run<Arithmetic, Channels, Taps> run(arithmetic, f.kernel, f.kernelSize, large, window, out, pixels);
    fillPart(run, part, f);
  });
}

template <class Arithmetic, int Channels> KelResult filterRows(const FloatRowFilter<Arithmetic, Channels>& f) {
  const bool integer = std::is_same_v<Arithmetic, WordSums>;
  const KelResult status = f.check(integer ? DivisorCheck::beforeBorder : DivisorCheck::none, 1);
  if (status != kelOk) return status;
  if (f.kernelSize == 3)
    filterRows<Arithmetic, Channels, 3>(f);
  else if (f.kernelSize == 5)
    filterRows<Arithmetic, Channels, 5>(f);
  else
    filterRows<Arithmetic, Channels, 0>(f);
  return kelOk;
}

}  // namespace
}  // namespace kel

using namespace kel;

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

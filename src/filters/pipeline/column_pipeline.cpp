// The vertical half of a separable filter. The caller points to its rows one by one, so that they may
// lie in a ring, and each destination row is a weighted sum of as many of them as there are taps:
//
//   ppSrc[0]   a a a a a a   * pKernel[0]
//   ppSrc[1]   b b b b b b   * pKernel[1]
//   ppSrc[2]   c c c c c c   * pKernel[2]
//              -----------
//   row 0      s s s s s s                  row 1 begins with ppSrc[1], and so on
//
// All channels have the same taps, so that pixels don't matter here: a row is a row of values.
#include <algorithm>

#include "core/buffer_size.h"
#include "core/floating_point_state.h"
#include "core/rows.h"
#include "core/simd.h"
#include "filters/pipeline/low_precision.h"
#include "filters/pipeline/pipeline_sizes.h"
#include "filters/weighted_sums.h"
#include "kelcv/filters.h"

namespace kel::filters {
namespace {

// --- Arithmetic: how values are read, weighted and written, a vector at a time ---

// Signed 16-bit values. Their taps are multiplied by the reciprocal of the divisor, not the sum.
template <class Out> struct ShortSums {
  using Source = int16_t;
  using Target = Out;
  using Vector = Floats;
  float reciprocal;

  explicit ShortSums(int divisor) : reciprocal(1 / float(divisor)) {}
  Floats read(const int16_t* p) const { return toFloats(lowInts(load8Bytes<Shorts>(p))); }
  Floats weight(int16_t tap) const { return spread(float(tap) * reciprocal); }
  void write(Floats sum, Out* out) const {
    const Ints rounded = roundToInts(minimum(sum, spread(32767.0f)));
    const Shorts shorts = saturateToShorts(rounded, rounded);
    if constexpr (std::is_same_v<Out, int16_t>) {
      store8Bytes(out, shorts);
    } else if constexpr (std::is_same_v<Out, uint8_t>) {
      store4Bytes(out, saturateToBytes(shorts, shorts));
    } else {
      store4Bytes(out, _mm_packs_epi16((__m128i)shorts, (__m128i)shorts));
    }
  }
};

// Unsigned vectors, because sums may wrap.
struct LowPrecisionSums {
  using Source = int16_t;
  using Target = int16_t;
  using Vector = Words;
  Shorts reciprocal;

  explicit LowPrecisionSums(int divisor) : reciprocal(spreadPair(lowPrecisionReciprocal(divisor), 0)) {}
  Words read(const int16_t* p) const { return load<Words>(p); }
  Words weight(int16_t tap) const { return spread(uint16_t(tap)); }
  void write(Words sum, int16_t* out) const {
    const auto quotients = [=, this](Shorts half) { return dotPairs(half, reciprocal) >> 14; };
    store(out, saturateToShorts(quotients(zipLow((Shorts)sum, Shorts{})), quotients(zipHigh((Shorts)sum, Shorts{}))));
  }
};

// --- Order of additions ---

// The sum of weight(k) * row(k). Floats added in another order give another last bit, and callers may count
// on every bit. So the orders are fixed, one for most of a row and one for its last few values, which fill no
// vector. A symmetric kernel adds rows of the same weight first. Taps is 3 or 5 or, for any other number, 0.
template <int Taps, bool Symmetric, bool Last, class Row, class Weight>
auto sum(int taps, const Row& row, const Weight& weight) {
  const auto p = [&](int k) { return row(k) * weight(k); };
  if constexpr (Taps == 3) {
    return Symmetric ? (row(0) + row(2)) * weight(0) + p(1) : (p(0) + p(1)) + p(2);
  } else if constexpr (Taps == 5 && Symmetric) {
    const auto outer = (row(0) + row(4)) * weight(0), inner = (row(1) + row(3)) * weight(1);
    return Last ? (outer + inner) + p(2) : inner + (outer + p(2));
  } else if constexpr (Taps == 5) {
    return Last ? ((p(0) + p(1)) + (p(2) + p(3))) + p(4) : ((p(0) + p(1)) + p(4)) + (p(2) + p(3));
  } else if constexpr (!Last) {
    auto s = p(0);
    for (int k = 1; k < taps; ++k) s = s + p(k);
    return s;
  } else {
    decltype(p(0)) s{};
    int k = 0;
    for (; k <= taps - 8; k += 8) {
      s = (p(k + 6) + p(k + 7)) + ((p(k + 5) + (p(k + 3) + p(k + 4))) + ((p(k + 1) + p(k + 2)) + (s + p(k))));
    }
    for (int i = taps - 1; i >= k; --i) s = s + p(i);
    return s;
  }
}

// --- Engine ---

template <class Arithmetic> class Columns {
 public:
  using Source = typename Arithmetic::Source;
  using Target = typename Arithmetic::Target;

  Columns(const Source* const* sources, const Source* kernel, int taps, int divisor, Rows<Target> out)
      : sources_(sources), kernel_(kernel), taps_(taps), arithmetic_(divisor), out_(out) {}

  void filter(int64_t height, int64_t width) const {
    withTaps(taps_, [&](auto taps) { filter<taps>(height, width); });
  }

 private:
  using Vector = typename Arithmetic::Vector;
  using Lane = std::remove_reference_t<decltype(Vector{}[0])>;
  static constexpr int kLanes = sizeof(Vector) / sizeof(Lane);

  template <int Taps> void filter(int64_t height, int64_t width) const {
    if constexpr (Taps > 0 && std::is_same_v<Source, float>) {
      if (tap(0) == tap(Taps - 1) && tap(1) == tap(Taps - 2)) return fill<Taps, true>(0, height, 0, width);
    }
    if constexpr (Taps == 3 && std::is_same_v<Source, int16_t> && std::is_same_v<Vector, Floats>) {
      // Callers know these results: here the order for symmetric kernels holds from the second row of a call
      // on, and only for whole groups of eight values.
      if (tap(0) == tap(2)) {
        const int64_t whole = width / 8 * 8;
        fill<Taps, false>(0, 1, 0, width);
        fill<Taps, true>(1, height, 0, whole);
        return fill<Taps, false>(1, height, whole, width);
      }
    }
    fill<Taps, false>(0, height, 0, width);
  }

  // Values left .. right - 1 of destination rows top .. bottom - 1.
  template <int Taps, bool Symmetric> void fill(int64_t top, int64_t bottom, int64_t left, int64_t right) const {
    // With few taps, four rows at a time share what they read, unless the sources lie a multiple of 4096
    // bytes apart: then they also share their places in the first-level cache, and there are only eight.
    if constexpr (Taps > 0) {
      if ((uintptr_t(sources_[1]) - uintptr_t(sources_[0])) % 4096 != 0) {
        for (; top + 4 <= bottom; top += 4) fillRows<Taps, Symmetric, 4>(top, left, right);
      }
    }
    for (; top < bottom; ++top) fillRows<Taps, Symmetric, 1>(top, left, right);
  }

  template <int Taps, bool Symmetric, int Height> void fillRows(int64_t y, int64_t x, int64_t end) const {
    // What fills no group of 4 or 8 values is added in the order for last values.
    constexpr int unit = std::max(Taps > 0 ? 4 : 8, kLanes);
    const int64_t last = x + (end - x) / unit * unit;
    if constexpr (Taps == 0) x = fillVectors<Taps, Symmetric, Height, 8>(y, x, last);
    x = fillVectors<Taps, Symmetric, Height, unit / kLanes>(y, x, last);
    for (int i = 0; i < Height; ++i) fillSingly<Taps, Symmetric>(y + i, x, end);
  }

  // `Width` vectors in each of `Height` rows at a time, while they fit in. Returns where it stopped. All that
  // is called here must be inlined (flatten): only then do the arrays become registers.
  template <int Taps, bool Symmetric, int Height, int Width>
  [[gnu::flatten]] int64_t fillVectors(int64_t y, int64_t x, int64_t end) const {
    // A few rows and weights are looked up once, many again for every group.
    const Source* rows[Taps + Height];
    Vector weights[Taps + 1];
    Target* out[Height];
    if constexpr (Taps > 0) {
      for (int i = 0; i < Taps + Height - 1; ++i) rows[i] = sources_[y + i];
      for (int k = 0; k < Taps; ++k) weights[k] = arithmetic_.weight(tap(k));
    }
    for (int i = 0; i < Height; ++i) out[i] = out_.from(y + i, 0).first();

    const auto row = [&](int k) {
      Group<Vector, Height * Width> group;
      for (int i = 0; i < Height * Width; ++i) {
        const Source* from = Taps > 0 ? rows[k + i / Width] : sources_[y + k];
        group.part[i] = arithmetic_.read(from + x + i % Width * kLanes);
      }
      return group;
    };
    const auto weight = [&](int k) { return Taps > 0 ? weights[k] : arithmetic_.weight(tap(k)); };
    for (; x + Width * kLanes <= end; x += Width * kLanes) {
      // Only the last of these rows is new. The processor would fetch it ahead by itself if the same instruction did
      // not read all rows by turns.
      if (Taps == 0) __builtin_prefetch(sources_[y + taps_ - 1] + x + 1024);
      const auto sums = sum<Taps, Symmetric, false>(taps_, row, weight);
      for (int i = 0; i < Height * Width; ++i) {
        arithmetic_.write(sums.part[i], out[i / Width] + x + i % Width * kLanes);
      }
    }
    return x;
  }

  template <int Taps, bool Symmetric> void fillSingly(int64_t y, int64_t x, int64_t end) const {
    constexpr bool last = !std::is_same_v<Source, int16_t>;  // those have one order for all
    const auto value = [&](int k) { return Vector{Lane(*anywhere(sources_[y + k] + x))}; };
    const auto weight = [&](int k) { return arithmetic_.weight(tap(k)); };
    for (; x < end; ++x) {
      Target values[kLanes];  // only the first means something
      arithmetic_.write(sum<Taps, Symmetric, last>(taps_, value, weight), values);
      out_[y][x] = values[0];
    }
  }

  Source tap(int k) const { return *anywhere(kernel_ + k); }

  const Source* const* sources_;
  const Source* kernel_;
  int taps_;
  Arithmetic arithmetic_;
  Rows<Target> out_;
};

template <class Arithmetic, int Channels>
KelResult filterColumns(const typename Arithmetic::Source* const* ppSrc, Rows<typename Arithmetic::Target> dst,
                        KelSize size, const typename Arithmetic::Source* pKernel, int32_t kernelSize, int32_t divisor,
                        const uint8_t* pBuffer) {
  if (!ppSrc || !dst || !pKernel) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  for (int64_t i = 0; i < int64_t(size.height) + kernelSize - 1; ++i) {
    if (!ppSrc[i]) return kelErrNullPtr;
  }
  if (kernelSize < 1) return kelErrSize;
  const int64_t width = int64_t(size.width) * Channels;
  if (dst.isShorterThan(width)) return kelErrStep;
  if (dst.splitsElements()) return kelErrStepMultiple;
  if (!pBuffer) return kelErrNullPtr;  // unused, but part of the interface
  if (divisor == 0) return kelErrBadArg;

  const Columns<Arithmetic> columns(ppSrc, pKernel, kernelSize, divisor, dst);
  if constexpr (std::is_same_v<typename Arithmetic::Target, float>) {
    columns.filter(size.height, width);
  } else {
    const auto scope = withoutInvalidConversions();
    columns.filter(size.height, width);
  }
  return kelOk;
}

}  // namespace

void LowPrecisionSums_16s(const int16_t* const* rows, const int16_t* kernel, int32_t kernelSize, int32_t divisor,
                          int16_t* out, int64_t n) {
  Columns<LowPrecisionSums>(rows, kernel, kernelSize, divisor, {out, 0}).filter(1, n);
}

}  // namespace kel::filters

using namespace kel;
using namespace kel::filters;

KelResult keliFilterColumnPipeline_16s8s_C1R(const int16_t* const* ppSrc, int8_t* pDst, int dstStep, KelSize roiSize,
                                             const int16_t* pKernel, int kernelSize, int divisor, uint8_t* pBuffer) {
  return filterColumns<ShortSums<int8_t>, 1>(ppSrc, {pDst, dstStep}, roiSize, pKernel, kernelSize, divisor, pBuffer);
}
KelResult keliFilterColumnPipeline_16s8s_C3R(const int16_t* const* ppSrc, int8_t* pDst, int dstStep, KelSize roiSize,
                                             const int16_t* pKernel, int kernelSize, int divisor, uint8_t* pBuffer) {
  return filterColumns<ShortSums<int8_t>, 3>(ppSrc, {pDst, dstStep}, roiSize, pKernel, kernelSize, divisor, pBuffer);
}
KelResult keliFilterColumnPipeline_16s8u_C1R(const int16_t* const* ppSrc, uint8_t* pDst, int dstStep, KelSize roiSize,
                                             const int16_t* pKernel, int kernelSize, int divisor, uint8_t* pBuffer) {
  return filterColumns<ShortSums<uint8_t>, 1>(ppSrc, {pDst, dstStep}, roiSize, pKernel, kernelSize, divisor, pBuffer);
}
KelResult keliFilterColumnPipeline_16s8u_C3R(const int16_t* const* ppSrc, uint8_t* pDst, int dstStep, KelSize roiSize,
                                             const int16_t* pKernel, int kernelSize, int divisor, uint8_t* pBuffer) {
  return filterColumns<ShortSums<uint8_t>, 3>(ppSrc, {pDst, dstStep}, roiSize, pKernel, kernelSize, divisor, pBuffer);
}
KelResult keliFilterColumnPipeline_16s_C1R(const int16_t* const* ppSrc, int16_t* pDst, int dstStep, KelSize roiSize,
                                           const int16_t* pKernel, int kernelSize, int divisor, uint8_t* pBuffer) {
  return filterColumns<ShortSums<int16_t>, 1>(ppSrc, {pDst, dstStep}, roiSize, pKernel, kernelSize, divisor, pBuffer);
}
KelResult keliFilterColumnPipeline_16s_C3R(const int16_t* const* ppSrc, int16_t* pDst, int dstStep, KelSize roiSize,
                                           const int16_t* pKernel, int kernelSize, int divisor, uint8_t* pBuffer) {
  return filterColumns<ShortSums<int16_t>, 3>(ppSrc, {pDst, dstStep}, roiSize, pKernel, kernelSize, divisor, pBuffer);
}
KelResult keliFilterColumnPipeline_16u_C1R(const uint16_t* const* ppSrc, uint16_t* pDst, int dstStep, KelSize roiSize,
                                           const uint16_t* pKernel, int kernelSize, int divisor, uint8_t* pBuffer) {
  return filterColumns<WordSums, 1>(ppSrc, {pDst, dstStep}, roiSize, pKernel, kernelSize, divisor, pBuffer);
}
KelResult keliFilterColumnPipeline_16u_C3R(const uint16_t* const* ppSrc, uint16_t* pDst, int dstStep, KelSize roiSize,
                                           const uint16_t* pKernel, int kernelSize, int divisor, uint8_t* pBuffer) {
  return filterColumns<WordSums, 3>(ppSrc, {pDst, dstStep}, roiSize, pKernel, kernelSize, divisor, pBuffer);
}
KelResult keliFilterColumnPipeline_32f_C1R(const float* const* ppSrc, float* pDst, int dstStep, KelSize roiSize,
                                           const float* pKernel, int kernelSize, uint8_t* pBuffer) {
  return filterColumns<FloatSums, 1>(ppSrc, {pDst, dstStep}, roiSize, pKernel, kernelSize, 1, pBuffer);
}
KelResult keliFilterColumnPipeline_32f_C3R(const float* const* ppSrc, float* pDst, int dstStep, KelSize roiSize,
                                           const float* pKernel, int kernelSize, uint8_t* pBuffer) {
  return filterColumns<FloatSums, 3>(ppSrc, {pDst, dstStep}, roiSize, pKernel, kernelSize, 1, pBuffer);
}
KelResult keliFilterColumnPipeline_Low_16s_C1R(const int16_t* const* ppSrc, int16_t* pDst, int dstStep, KelSize roiSize,
                                               const int16_t* pKernel, int kernelSize, int divisor, uint8_t* pBuffer) {
  return filterColumns<LowPrecisionSums, 1>(ppSrc, {pDst, dstStep}, roiSize, pKernel, kernelSize, divisor, pBuffer);
}
KelResult keliFilterColumnPipeline_Low_16s_C3R(const int16_t* const* ppSrc, int16_t* pDst, int dstStep, KelSize roiSize,
                                               const int16_t* pKernel, int kernelSize, int divisor, uint8_t* pBuffer) {
  return filterColumns<LowPrecisionSums, 3>(ppSrc, {pDst, dstStep}, roiSize, pKernel, kernelSize, divisor, pBuffer);
}

// Sums stay in registers, so the filters leave pBuffer alone. Its sizes are fixed all the same: callers
// allocate by them. They have room for a vector of each tap or for a few rows.

KelResult keliFilterColumnPipelineGetBufferSize_16s8s_C1R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  return reportPipelineSize(roiSize, kernelSize, ColumnPipelineBufferSize_16s_C1R(roiSize.width), pBufferSize);
}
KelResult keliFilterColumnPipelineGetBufferSize_16s8s_C3R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  return reportPipelineSize(roiSize, kernelSize, ColumnPipelineBufferSize_16s_C3R(roiSize.width), pBufferSize);
}
KelResult keliFilterColumnPipelineGetBufferSize_16s8u_C1R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  return reportPipelineSize(roiSize, kernelSize, ColumnPipelineBufferSize_16s_C1R(roiSize.width), pBufferSize);
}
KelResult keliFilterColumnPipelineGetBufferSize_16s8u_C3R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  return reportPipelineSize(roiSize, kernelSize, ColumnPipelineBufferSize_16s_C3R(roiSize.width), pBufferSize);
}
KelResult keliFilterColumnPipelineGetBufferSize_16s_C1R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  return reportPipelineSize(roiSize, kernelSize, ColumnPipelineBufferSize_16s_C1R(roiSize.width), pBufferSize);
}
KelResult keliFilterColumnPipelineGetBufferSize_16s_C3R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  return reportPipelineSize(roiSize, kernelSize, ColumnPipelineBufferSize_16s_C3R(roiSize.width), pBufferSize);
}
KelResult keliFilterColumnPipelineGetBufferSize_16u_C1R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  return reportPipelineSize(roiSize, kernelSize, ColumnPipelineBufferSize_32f_C1R(kernelSize), pBufferSize);
}
KelResult keliFilterColumnPipelineGetBufferSize_16u_C3R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  // The width says nothing about the taps.
  const int64_t taps = 16 * int64_t(kernelSize) + 15;
  return reportPipelineSize(roiSize, kernelSize, std::max(ColumnPipelineBufferSize_16u_C3R(roiSize.width), taps),
                            pBufferSize);
}
KelResult keliFilterColumnPipelineGetBufferSize_32f_C1R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  return reportPipelineSize(roiSize, kernelSize, ColumnPipelineBufferSize_32f_C1R(kernelSize), pBufferSize);
}
KelResult keliFilterColumnPipelineGetBufferSize_32f_C3R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  return reportPipelineSize(roiSize, kernelSize, ColumnPipelineBufferSize_32f_C1R(kernelSize), pBufferSize);
}
KelResult keliFilterColumnPipelineGetBufferSize_Low_16s_C1R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  return reportPipelineSize(roiSize, kernelSize, roundUp(roiSize.width, 8) * 12 + 64, pBufferSize);
}
KelResult keliFilterColumnPipelineGetBufferSize_Low_16s_C3R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  return reportPipelineSize(roiSize, kernelSize, roundUp(roiSize.width, 8) * 36 + 64, pBufferSize);
}

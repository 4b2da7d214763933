// The horizontal half of a separable filter in 16-bit arithmetic.
//
// To filter a row is to filter the columns of an image whose rows are all this row, each shifted by a pixel
// more: so the arithmetic is that of the column filters.
#include "filters/pipeline/low_precision.h"

#include "core/scratch.h"
#include "filters/pipeline/row_pipeline.h"
#include "kelcv/filters.h"

namespace kel::filters {
namespace {

template <int Channels> using LowRowFilter = RowFilter<int16_t, int16_t, int16_t, Channels>;

// Is this a kernel like 1 4 6 4 1 over 16, on rows of a channel that are replicated at both ends?
template <int Channels> bool smooths(const LowRowFilter<Channels>& f) {
  const auto* tap = anywhere(f.kernel);
  return Channels == 1 && f.size.width >= 11 && f.border == kelBorderReplicate && f.kernelSize == 5 && f.anchor == 2 &&
         f.divisor == 16 && tap[0] == tap[4] && tap[1] == tap[3];
}

template <int Channels> KelResult filterRows(const LowRowFilter<Channels>& f) {
  if (const KelResult failed = f.check(DivisorCheck::beforeBorder)) return failed;

  Scratch scratch(f.buffer);
  auto** const shifted = scratch.take<const int16_t*>(f.kernelSize);
  auto* const ends = scratch.take<int16_t>(2 * int64_t(f.kernelSize - 1) * Channels);
  const uint32_t reciprocal = uint32_t(lowPrecisionReciprocal(f.divisor));
  const bool smoothing = smooths(f);

  f.forEachPart(ends, [&](RowPart part, const int16_t* window, int16_t* out, int64_t count) {
    // In the middle of a row sums wrap to 16 bits. Smoothing begins with that at the first pixel, and ends
    // with the last whole block of eight.
    int64_t wrapping = part == RowPart::middle ? count : 0;
    if (smoothing && part == RowPart::left) wrapping = count;
    if (smoothing && part == RowPart::middle) wrapping = (f.size.width - 2) / 8 * 8 - f.anchor;
    for (int64_t k = 0; k < f.kernelSize; ++k) shifted[k] = window + k * Channels;
    LowPrecisionSums_16s(shifted, f.kernel, f.kernelSize, f.divisor, out, wrapping * Channels);

    // Elsewhere the whole sum is divided, and it is the quotient that wraps.
    for (int64_t i = wrapping * Channels; i < count * Channels; ++i) {
      uint32_t sum = 0;
      for (int64_t k = 0; k < f.kernelSize; ++k) {
        sum += uint32_t(*anywhere(f.kernel + k) * *anywhere(window + i + k * Channels));
      }
      *anywhere(out + i) = int16_t(sum * reciprocal >> 14);
    }
  });
  return kelOk;
}

}  // namespace
}  // namespace kel::filters

using namespace kel::filters;

KelResult keliFilterRowBorderPipeline_Low_16s_C1R(const int16_t* pSrc, int srcStep, int16_t* const* ppDst,
                                                  KelSize roiSize, const int16_t* pKernel, int kernelSize, int xAnchor,
                                                  KelBorderKind borderType, int16_t borderValue, int divisor,
                                                  uint8_t* pBuffer) {
  return filterRows<1>(
      {{pSrc, srcStep}, ppDst, roiSize, pKernel, kernelSize, xAnchor, borderType, &borderValue, divisor, pBuffer});
}
KelResult keliFilterRowBorderPipeline_Low_16s_C3R(const int16_t* pSrc, int srcStep, int16_t* const* ppDst,
                                                  KelSize roiSize, const int16_t* pKernel, int kernelSize, int xAnchor,
                                                  KelBorderKind borderType, const int16_t* pBorderValue, int divisor,
                                                  uint8_t* pBuffer) {
  return filterRows<3>(
      {{pSrc, srcStep}, ppDst, roiSize, pKernel, kernelSize, xAnchor, borderType, pBorderValue, divisor, pBuffer});
}

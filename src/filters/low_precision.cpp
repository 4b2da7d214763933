// The horizontal half of a separable filter in 16-bit arithmetic.
//
// To filter a row is to filter the columns of an image whose rows are all this row, each shifted by a pixel
// more. That serves wherever the window lies inside the row; the few pixels at its ends are made here, out of
// a copy that continues the row.
#include "filters/low_precision.h"

#include "core/border/extend.h"
#include "core/numbers.h"
#include "core/scratch.h"
#include "kelcv/filters.h"

namespace kel {
namespace {

// Is this a kernel like 1 4 6 4 1 over 16, on rows that are replicated at both ends?
bool smooths(const int16_t* pKernel, int32_t kernelSize, int32_t xAnchor, KelBorderKind borderType, int32_t divisor) {
  const auto* t = anywhere(pKernel);
  return kernelSize == 5 && xAnchor == 2 && borderType == kelBorderReplicate && divisor == 16 && t[0] == t[4] &&
         t[1] == t[3];
}

template <int Channels>
void filterRows(Rows<const int16_t> src, int16_t* const* ppDst, KelSize size, const int16_t* pKernel,
                int32_t kernelSize, int32_t xAnchor, KelBorderKind borderType, const int16_t* borderValue,
                int32_t divisor, uint8_t* pBuffer) {
  const int64_t width = size.width, beyond = kernelSize - 1;  // pixels that a row needs besides its own
  const int32_t reciprocal = lowPrecisionReciprocal(divisor);

  // Pixels first .. last - 1 have their window inside the row: their sums wrap to 16 bits, and the quotients
  // saturate. At the ends it is the whole sum that is divided, and the quotient that wraps.
  int64_t first = std::min<int64_t>(xAnchor, width), last = std::max(first, width - beyond + xAnchor);

  // Smoothing knows other ends: sums wrap from the very first pixel on, but only in whole blocks of eight.
  const bool blocks = Channels == 1 && width >= 11 && smooths(pKernel, kernelSize, xAnchor, borderType, divisor);
  if (blocks) last = (width - 2) / 8 * 8;

  Scratch scratch(pBuffer);
  auto** const shifted = scratch.take<const int16_t*>(kernelSize);
  auto* const continued = scratch.take<int16_t>(Channels * (2 * beyond + 8));

  for (int y = 0; y < size.height; ++y) {
    const int16_t* const row = src.from(y, 0).first();
    int16_t* const out = ppDst[y];

    const auto fillEnd = [&](int64_t from, int64_t to, bool wraps) {
      if (from == to) return;
      extendRow<2 * Channels>(row, width, Border(borderType), borderValue, from - xAnchor, to - from + beyond,
                              continued);
      for (int64_t i = 0; i < (to - from) * Channels; ++i) {
        uint32_t sum = 0;
        for (int64_t k = 0; k < kernelSize; ++k) {
          sum += uint32_t(*anywhere(pKernel + k) * continued[i + k * Channels]);
        }
        *anywhere(out + from * Channels + i) =
            wraps ? saturate<int16_t>(int16_t(sum) * reciprocal >> 14) : int16_t(sum * uint32_t(reciprocal) >> 14);
      }
    };
    fillEnd(0, first, blocks);
    if (first < last) {
      for (int64_t k = 0; k < kernelSize; ++k) shifted[k] = row + (first - xAnchor + k) * Channels;
      LowPrecisionSums_16s(shifted, pKernel, kernelSize, divisor, out + first * Channels, (last - first) * Channels);
    }
    fillEnd(last, width, false);
  }
}

template <int Channels>
KelResult run(Rows<const int16_t> src, int16_t* const* ppDst, KelSize size, const int16_t* pKernel, int32_t kernelSize,
              int32_t xAnchor, KelBorderKind borderType, const int16_t* borderValue, int32_t divisor,
              uint8_t* pBuffer) {
  if (!src || !ppDst || !pKernel || !pBuffer) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  for (int y = 0; y < size.height; ++y)
    if (!ppDst[y]) return kelErrNullPtr;
  if (!borderValue) return kelErrNullPtr;
  if (kernelSize < 1) return kelErrSize;
  if (uint32_t(xAnchor) >= uint32_t(kernelSize)) return kelErrAnchor;
  if (src.isShorterThan(int64_t(size.width) * Channels)) return kelErrStep;
  if (src.splitsElements()) return kelErrStepMultiple;
  if (divisor == 0) return kelErrBadArg;
  if (!isFilterBorder(borderType)) return kelErrBorder;
  filterRows<Channels>(src, ppDst, size, pKernel, kernelSize, xAnchor, borderType, borderValue, divisor, pBuffer);
  return kelOk;
}

}  // namespace
}  // namespace kel

using namespace kel;

KelResult keliFilterRowBorderPipeline_Low_16s_C1R(const int16_t* pSrc, int32_t srcStep, int16_t* const* ppDst,
                                                  KelSize roiSize, const int16_t* pKernel, int32_t kernelSize,
                                                  int32_t xAnchor, KelBorderKind borderType, int16_t borderValue,
                                                  int32_t divisor, uint8_t* pBuffer) {
  return run<1>({pSrc, srcStep}, ppDst, roiSize, pKernel, kernelSize, xAnchor, borderType, &borderValue, divisor,
                pBuffer);
}
KelResult keliFilterRowBorderPipeline_Low_16s_C3R(const int16_t* pSrc, int32_t srcStep, int16_t* const* ppDst,
                                                  KelSize roiSize, const int16_t* pKernel, int32_t kernelSize,
                                                  int32_t xAnchor, KelBorderKind borderType,
                                                  const int16_t* pBorderValue, int32_t divisor, uint8_t* pBuffer) {
  return run<3>({pSrc, srcStep}, ppDst, roiSize, pKernel, kernelSize, xAnchor, borderType, pBorderValue, divisor,
                pBuffer);
}

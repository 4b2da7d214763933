/*
 * Filters one-channel float images by a 3x3 or 5x5 mask, as a column mean and a row sum. Callers
 * ask for the buffer size first, with the same roi and mask.
 */
#include "filters/fixed_filter.h"
#include "kelcv/filters.h"

KelResult keliFilterLowpassBorder_32f_C1R(const float* src, int srcStep, float* dst, int dstStep, KelSize roi, int mask,
                                          int border, float borderValue, uint8_t* buffer) {
  using namespace kel;
  const Rows<const float> from(src, srcStep);
  const Rows<float> to(dst, dstStep);
  if (const KelResult error = checkFixedFilter(from, to, roi, mask, border, buffer)) return error;
  // Whatever is not 3x3 runs as 5x5, so the check above has to stop other masks.
  if (mask == kelMask3x3)
    filterFixed<float, ColumnMean3, RowSum3>(from, to, roi, Border(border), borderValue, buffer);
  else
    filterFixed<float, ColumnMean5, RowSum5>(from, to, roi, Border(border), borderValue, buffer);
  return kelOk;
}

KelResult keliFilterLowpassGetBufferSize_32f_C1R(KelSize roi, int mask, int* size) {
  using namespace kel;
  if (!size) return kelErrNullPtr;
  if (isEmpty(roi)) return kelErrSize;
  if (mask != kelMask3x3 && mask != kelMask5x5) return kelErrMaskSize;

  // A width of 100 counts as 112 floats, 448 bytes; 3 taps take 21 such rows, 9408 bytes, before
  // the other terms.
  const int64_t taps = mask == kelMask3x3 ? 3 : 5, rowBytes = roundUp(roi.width, 16) * 4;
  return reportSize(rowBytes * (2 * taps + 15) + 24 * taps + 304 + RowPipelineBufferSize_32f_C1R(taps) +
                        ColumnPipelineBufferSize_32f_C1R(taps),
                    size);
}

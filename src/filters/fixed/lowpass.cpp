/*
 * Takes the mean of 3x3 or 5x5 floats and reports the work buffer that this needs. Rows are summed
 * first, and then three or five summed rows are added and scaled, once the arguments have passed
 * the checks. Callers ask for the size first, with the same width and mask.
 */
#include "filters/fixed/fixed_filter.h"
#include "kelcv/filters.h"

KelResult keliFilterLowpassBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                          KelMaskCode mask, KelBorderKind borderType, float borderValue,
                                          uint8_t* pBuffer) {
  using namespace kel;
  const Rows<const float> src(pSrc, srcStep);
  const Rows<float> dst(pDst, dstStep);
  if (const KelResult error = checkFixedFilter(src, dst, roiSize, mask, borderType, pBuffer)) return error;
  if (mask == kelMask3x3)
    filterFixed<float, ColumnMean3, RowSum3>(src, dst, roiSize, Border(borderType), borderValue, pBuffer);
  else
    filterFixed<float, ColumnMean5, RowSum5>(src, dst, roiSize, Border(borderType), borderValue, pBuffer);
  return kelOk;
}

KelResult keliFilterLowpassGetBufferSize_32f_C1R(KelSize roiSize, KelMaskCode mask, int32_t* pBufferSize) {
  using namespace kel;
  if (!pBufferSize) return kelErrNullPtr;
  if (isEmpty(roiSize)) return kelErrSize;
  if (mask != kelMask3x3 && mask != kelMask5x5) return kelErrMaskSize;

  const int64_t taps = mask == kelMask3x3 ? 3 : 5, rowBytes = roundUp(roiSize.width, 16) * 4;
  // For 3x3 and a width of 20, a row takes 32 * 4 = 128 bytes: 128 * 21 + 72 + 304 = 3064 before
  // the stages.
  return reportSize(rowBytes * (2 * taps + 15) + 24 * taps + 304 + RowPipelineBufferSize_32f_C1R(taps) +
                        ColumnPipelineBufferSize_32f_C1R(taps),
                    pBufferSize);
}

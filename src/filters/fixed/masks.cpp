// Mean, Laplacian and mixed second derivative of 3x3 or 5x5 pixels.
#include "filters/fixed/fixed_filter.h"
#include "kelcv/filters.h"

using namespace kel;

// --- Mean ---

using Mean3x3 = Shapes<ColumnMean3, RowSum3>;
using Mean5x5 = Shapes<ColumnMean5, RowSum5>;

KelResult keliFilterLowpassBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                         KelMaskCode mask, KelBorderKind borderType, uint8_t borderValue,
                                         uint8_t* pBuffer) {
  return filterWithMask<Mean3x3, Mean5x5, uint8_t, uint8_t>({pSrc, srcStep}, {pDst, dstStep}, roiSize, mask, borderType,
                                                            borderValue, pBuffer);
}
KelResult keliFilterLowpassBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                          KelMaskCode mask, KelBorderKind borderType, float borderValue,
                                          uint8_t* pBuffer) {
  return filterWithMask<Mean3x3, Mean5x5, float, float>({pSrc, srcStep}, {pDst, dstStep}, roiSize, mask, borderType,
                                                        borderValue, pBuffer);
}
KelResult keliFilterLowpassGetBufferSize_8u_C1R(KelSize roiSize, KelMaskCode mask, int32_t* pBufferSize) {
  return reportFixedFilterSize<uint8_t>(roiSize, mask, 2, 368, 24, pBufferSize);
}
KelResult keliFilterLowpassGetBufferSize_32f_C1R(KelSize roiSize, KelMaskCode mask, int32_t* pBufferSize) {
  return reportFixedFilterSize<float>(roiSize, mask, 4, 304, 24, pBufferSize);
}

// --- Laplacian ---

using Laplace3x3 = Shapes<ColumnLaplace3, RowLaplace3, RowLaplace3Centre>;
using Laplace5x5 = Shapes<ColumnLaplace5, RowBinomial5, RowSecondDiff5>;
using Laplace5x5Bytes = Shapes<ColumnLaplace5Bytes, RowSmooth5, RowSecondDiff5>;

KelResult keliFilterLaplacianBorder_8u16s_C1R(const uint8_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                              KelSize roiSize, KelMaskCode mask, KelBorderKind borderType,
                                              uint8_t borderValue, uint8_t* pBuffer) {
  return filterWithMask<Laplace3x3, Laplace5x5Bytes, uint8_t, int16_t>({pSrc, srcStep}, {pDst, dstStep}, roiSize, mask,
                                                                       borderType, borderValue, pBuffer);
}
KelResult keliFilterLaplacianBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                            KelMaskCode mask, KelBorderKind borderType, float borderValue,
                                            uint8_t* pBuffer) {
  return filterWithMask<Laplace3x3, Laplace5x5, float, float>({pSrc, srcStep}, {pDst, dstStep}, roiSize, mask,
                                                              borderType, borderValue, pBuffer);
}
KelResult keliFilterLaplacianGetBufferSize_8u16s_C1R(KelSize roiSize, KelMaskCode mask, int32_t* pBufferSize) {
  return reportFixedFilterSize<uint8_t>(roiSize, mask, 4, 576, 48, pBufferSize);
}
KelResult keliFilterLaplacianGetBufferSize_32f_C1R(KelSize roiSize, KelMaskCode mask, int32_t* pBufferSize) {
  return reportFixedFilterSize<float>(roiSize, mask, 8, 576, 48, pBufferSize);
}

// --- Mixed derivative: left minus right, then below minus above ---

using Cross3x3 = Shapes<ColumnDiff3, RowDiff3>;
using Cross5x5 = Shapes<ColumnDiff5, RowDiff5>;

KelResult keliFilterSobelCrossBorder_8u16s_C1R(const uint8_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                               KelSize roiSize, KelMaskCode mask, KelBorderKind borderType,
                                               uint8_t borderValue, uint8_t* pBuffer) {
  return filterWithMask<Cross3x3, Cross5x5, uint8_t, int16_t>({pSrc, srcStep}, {pDst, dstStep}, roiSize, mask,
                                                              borderType, borderValue, pBuffer);
}
KelResult keliFilterSobelCrossBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                             KelMaskCode mask, KelBorderKind borderType, float borderValue,
                                             uint8_t* pBuffer) {
  return filterWithMask<Cross3x3, Cross5x5, float, float>({pSrc, srcStep}, {pDst, dstStep}, roiSize, mask, borderType,
                                                          borderValue, pBuffer);
}
KelResult keliFilterSobelCrossGetBufferSize_8u16s_C1R(KelSize roiSize, KelMaskCode mask, int32_t* pBufferSize) {
  return reportFixedFilterSize<uint8_t>(roiSize, mask, 2, 368, 24, pBufferSize);
}
KelResult keliFilterSobelCrossGetBufferSize_32f_C1R(KelSize roiSize, KelMaskCode mask, int32_t* pBufferSize) {
  return reportFixedFilterSize<float>(roiSize, mask, 4, 368, 24, pBufferSize);
}

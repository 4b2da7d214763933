// Mean, Laplacian and mixed second derivative of 3x3 or 5x5 pixels.
#include "core/buffer_size.h"
#include "core/check.h"
#include "filters/fixed/fixed_filter.h"
#include "filters/fixed/mean.h"
#include "filters/pipeline/pipeline_sizes.h"
#include "kelcv/filters.h"

namespace kel::filters {
namespace {

// A column shape, and a row shape for each of its planes.
template <class Column, class... Row> struct Shapes {
  template <class Mid, class Src, class Dst>
  static void filter(Rows<const Src> src, Rows<Dst> dst, KelSize size, Border border, Src value, void* buffer) {
    // filterFixed divides the taps of the column shape by the number of row shapes, so the row
    // shapes must come in the order in which the column shape expects its planes.
    filterFixed<Mid, Column, Row...>(src, dst, size, border, value, buffer);
  }
};

// A filter with two masks, behind the checks that all of them share. Filtered rows of bytes fit 16 bits.
template <class Shapes3x3, class Shapes5x5> struct MaskFilter {
  // Where callers pass the rows in braces, Src is deduced from `value` alone and Dst falls back to
  // Src. A filter with another output type has to pass a typed Rows.
  template <class Src, class Dst = Src>
  static KelResult run(Rows<const Src> src, Rows<Dst> dst, KelSize size, KelMaskCode mask, KelBorderKind border,
                       Src value, void* buffer) {
    // The order of the checks decides which error a call with several bad arguments gets: a null
    // buffer goes before whatever is wrong with the images, and those before the border and the
    // mask.
    if (!buffer) return kelErrNullPtr;
    if (const KelResult failed = checkImages(size.width, size.height, src, dst)) return failed;
    if (!isFilterBorder(border)) return kelErrBorder;
    if (mask != kelMask3x3 && mask != kelMask5x5) return kelErrMaskSize;

    using Mid = std::conditional_t<std::is_same_v<Src, float>, float, int16_t>;
    // Only two masks get this far, so what is not 3x3 is 5x5.
    if (mask == kelMask3x3)
      Shapes3x3::template filter<Mid>(src, dst, size, Border(border), value, buffer);
    else
      Shapes5x5::template filter<Mid>(src, dst, size, Border(border), value, buffer);
    return kelOk;
  }
};

using Mean = MaskFilter<Shapes<ColumnMean3, RowSum3>, Shapes<ColumnMean5, RowSum5>>;
using Laplace3x3 = Shapes<ColumnLaplace3, RowLaplace3, RowLaplace3Centre>;
using Laplace = MaskFilter<Laplace3x3, Shapes<ColumnLaplace5, RowBinomial5, RowSecondDiff5>>;
using LaplaceOfBytes = MaskFilter<Laplace3x3, Shapes<ColumnLaplace5Bytes, RowSmooth5, RowSecondDiff5>>;
using Cross = MaskFilter<Shapes<ColumnDiff3, RowDiff3>, Shapes<ColumnDiff5, RowDiff5>>;

// Callers allocate work buffers by these numbers, so they are fixed, whatever a filter uses.
struct WorkBuffer {
  // Equals the size of a filtered value times the number of planes: 2 for one plane of 16-bit
  // values, 8 for two planes of floats.
  int64_t pixel;  // bytes for each pixel of a row, whose width is rounded up to 16
  int64_t tap;    // bytes for each tap, beside those of the stages along rows and columns
  int64_t more;
};

// Src only chooses the formulas of the stages. The height counts only in the test for an empty
// size, since the buffer holds a window of rows and never the whole image.
template <class Src> KelResult reportBufferSize(KelSize size, KelMaskCode mask, WorkBuffer bytes, int* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (mask != kelMask3x3 && mask != kelMask5x5) return kelErrMaskSize;

  const int64_t taps = mask == kelMask3x3 ? 3 : 5;
  // The column stage is asked by the number of taps for floats, but by the width for bytes.
  const int64_t stages = std::is_same_v<Src, float>
                             ? RowPipelineBufferSize_32f_C1R(taps) + ColumnPipelineBufferSize_32f_C1R(taps)
                             : RowPipelineBufferSize_8u16s_C1R(taps) + ColumnPipelineBufferSize_16s_C1R(size.width);
  // For the 5x5 Laplacian of bytes and a width of 100: 112 * 4 * 25 = 11200 bytes, then 5 * 48 +
  // 576 more, 12016 before the stages. The ring of filterFixed, with taps + 1 rows for each plane,
  // and its copy of four source rows have to fit in the total.
  const int64_t rows = roundUp(size.width, 16) * bytes.pixel * (2 * taps + 15);
  return reportSize(rows + taps * bytes.tap + bytes.more + stages, pBufferSize);
}

}  // namespace

// The public function for floats below goes through here as well, so both give the same bits.
KelResult filterMean(Rows<const float> src, Rows<float> dst, KelSize size, KelMaskCode mask, KelBorderKind border,
                     float value, void* buffer) {
  return Mean::run(src, dst, size, mask, border, value, buffer);
}
KelResult reportMeanBufferSize(KelSize size, KelMaskCode mask, int* pBufferSize) {
  return reportBufferSize<float>(size, mask, {.pixel = 4, .tap = 24, .more = 304}, pBufferSize);
}

}  // namespace kel::filters

using namespace kel;
using namespace kel::filters;

// --- Mean ---

KelResult keliFilterLowpassBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                         KelMaskCode mask, KelBorderKind borderType, uint8_t borderValue,
                                         uint8_t* pBuffer) {
  // The braces leave the output type at its default, so bytes come out. A sum of 25 bytes is at
  // most 6375, which fits the 16 bits of filtered rows.
  return Mean::run({pSrc, srcStep}, {pDst, dstStep}, roiSize, mask, borderType, borderValue, pBuffer);
}
KelResult keliFilterLowpassBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                          KelMaskCode mask, KelBorderKind borderType, float borderValue,
                                          uint8_t* pBuffer) {
  return filterMean({pSrc, srcStep}, {pDst, dstStep}, roiSize, mask, borderType, borderValue, pBuffer);
}
KelResult keliFilterLowpassGetBufferSize_8u_C1R(KelSize roiSize, KelMaskCode mask, int* pBufferSize) {
  return reportBufferSize<uint8_t>(roiSize, mask, {.pixel = 2, .tap = 24, .more = 368}, pBufferSize);
}
KelResult keliFilterLowpassGetBufferSize_32f_C1R(KelSize roiSize, KelMaskCode mask, int* pBufferSize) {
  return reportMeanBufferSize(roiSize, mask, pBufferSize);
}

// --- Laplacian ---

KelResult keliFilterLaplacianBorder_8u16s_C1R(const uint8_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                              KelSize roiSize, KelMaskCode mask, KelBorderKind borderType,
                                              uint8_t borderValue, uint8_t* pBuffer) {
  // A typed Rows makes the output 16 bits wide; braces would make it bytes. With 5x5, a lone pixel
  // of 1 under the centre becomes 2 in the first plane and -2 in the second, and the column shape
  // gives ((-2 + -2) - 2) * 2 * 2 = -24, as the shapes for floats do.
  return LaplaceOfBytes::run({pSrc, srcStep}, Rows(pDst, dstStep), roiSize, mask, borderType, borderValue, pBuffer);
}
KelResult keliFilterLaplacianBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                            KelMaskCode mask, KelBorderKind borderType, float borderValue,
                                            uint8_t* pBuffer) {
  // Floats need shapes of their own: the shorter formula for bytes adds in another order, which
  // would change the last bits.
  return Laplace::run({pSrc, srcStep}, {pDst, dstStep}, roiSize, mask, borderType, borderValue, pBuffer);
}
KelResult keliFilterLaplacianGetBufferSize_8u16s_C1R(KelSize roiSize, KelMaskCode mask, int* pBufferSize) {
  // Two planes of filtered rows: twice the bytes for pixels and taps that the mean of bytes has.
  return reportBufferSize<uint8_t>(roiSize, mask, {.pixel = 4, .tap = 48, .more = 576}, pBufferSize);
}
KelResult keliFilterLaplacianGetBufferSize_32f_C1R(KelSize roiSize, KelMaskCode mask, int* pBufferSize) {
  return reportBufferSize<float>(roiSize, mask, {.pixel = 8, .tap = 48, .more = 576}, pBufferSize);
}

// --- Mixed derivative: left minus right, then below minus above ---

KelResult keliFilterSobelCrossBorder_8u16s_C1R(const uint8_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                               KelSize roiSize, KelMaskCode mask, KelBorderKind borderType,
                                               uint8_t borderValue, uint8_t* pBuffer) {
  // With 3x3, a lone pixel of 10 at the top right gives a row value of 0 - 10 = -10 above, and
  // then 0 - (-10) = 10. At the bottom right it gives -10.
  return Cross::run({pSrc, srcStep}, Rows(pDst, dstStep), roiSize, mask, borderType, borderValue, pBuffer);
}
KelResult keliFilterSobelCrossBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                             KelMaskCode mask, KelBorderKind borderType, float borderValue,
                                             uint8_t* pBuffer) {
  return Cross::run({pSrc, srcStep}, {pDst, dstStep}, roiSize, mask, borderType, borderValue, pBuffer);
}
KelResult keliFilterSobelCrossGetBufferSize_8u16s_C1R(KelSize roiSize, KelMaskCode mask, int* pBufferSize) {
  return reportBufferSize<uint8_t>(roiSize, mask, {.pixel = 2, .tap = 24, .more = 368}, pBufferSize);
}
KelResult keliFilterSobelCrossGetBufferSize_32f_C1R(KelSize roiSize, KelMaskCode mask, int* pBufferSize) {
  // Not the numbers of the mean of floats, which ends with 304 instead of 368.
  return reportBufferSize<float>(roiSize, mask, {.pixel = 4, .tap = 24, .more = 368}, pBufferSize);
}

// How much work memory the filters along rows take.
#include "filters/pipeline/pipeline_sizes.h"
#include "kelcv/filters.h"

using namespace kel::filters;

// Answers how many bytes the caller must allocate as pBuffer for the row filter of the same
// suffix. The kernel length is widened to 64 bits before the formula runs, so the product cannot
// overflow an int, and reportPipelineSize checks the arguments only afterwards: a null pBufferSize
// first, then an empty region or a kernel below 1. The region is checked but never changes the
// number.
KelResult keliFilterRowBorderPipelineGetBufferSize_16s_C1R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  return reportPipelineSize(roiSize, kernelSize, RowPipelineBufferSize_16s_C1R(kernelSize), pBufferSize);
}
KelResult keliFilterRowBorderPipelineGetBufferSize_16s_C3R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  // Five taps give 40 * 5 + 96 = 296 bytes, less than the 352 for one channel, so neither size can
  // stand in for the other.
  return reportPipelineSize(roiSize, kernelSize, RowPipelineBufferSize_16s_C3R(kernelSize), pBufferSize);
}
KelResult keliFilterRowBorderPipelineGetBufferSize_16u_C1R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  return reportPipelineSize(roiSize, kernelSize, RowPipelineBufferSize_16u_C1R(kernelSize), pBufferSize);
}
KelResult keliFilterRowBorderPipelineGetBufferSize_16u_C3R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  return reportPipelineSize(roiSize, kernelSize, RowPipelineBufferSize_16u_C3R(kernelSize), pBufferSize);
}
KelResult keliFilterRowBorderPipelineGetBufferSize_32f_C1R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  return reportPipelineSize(roiSize, kernelSize, RowPipelineBufferSize_32f_C1R(kernelSize), pBufferSize);
}
KelResult keliFilterRowBorderPipelineGetBufferSize_32f_C3R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  // Five taps give 1056 bytes, of which the filter takes 2 * 4 * 3 floats, 96 bytes, for the row
  // ends.
  return reportPipelineSize(roiSize, kernelSize, RowPipelineBufferSize_32f_C3R(kernelSize), pBufferSize);
}
KelResult keliFilterRowBorderPipelineGetBufferSize_8u16s_C1R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  return reportPipelineSize(roiSize, kernelSize, RowPipelineBufferSize_8u16s_C1R(kernelSize), pBufferSize);
}
KelResult keliFilterRowBorderPipelineGetBufferSize_8u16s_C3R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  return reportPipelineSize(roiSize, kernelSize, RowPipelineBufferSize_8u16s_C3R(kernelSize), pBufferSize);
}
KelResult keliFilterRowBorderPipelineGetBufferSize_Low_16s_C1R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  return reportPipelineSize(roiSize, kernelSize, RowPipelineBufferSize_Low_16s_C1R(kernelSize), pBufferSize);
}
KelResult keliFilterRowBorderPipelineGetBufferSize_Low_16s_C3R(KelSize roiSize, int kernelSize, int* pBufferSize) {
  // Three taps give 208 * 3 + 96 = 720 bytes, against 168 for one channel.
  return reportPipelineSize(roiSize, kernelSize, RowPipelineBufferSize_Low_16s_C3R(kernelSize), pBufferSize);
}

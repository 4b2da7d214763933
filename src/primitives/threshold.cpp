/*
 * Checks the arguments of both entry points in one shared template before any pixel is touched.
 * Pointers come first, then the size, then the steps, and the first failure is what the caller
 * gets. Only then does replaceAboveInRegion do the work.
 */
#include "primitives/threshold.h"

#include "primitives/thresholds.h"

namespace kel {
namespace {

template <class T> KelResult thresholdAbove(Rows<const T> src, Rows<T> dst, KelSize size, T threshold, T value) {
  if (!src || !dst) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  // Zero and negative steps are refused even if the region has a single row.
  if (src.step() < 1 || dst.step() < 1) return kelErrStep;
  replaceAboveInRegion<T, C1>(src, dst, size, threshold, value);
  return kelOk;
}

}  // namespace

KelResult ThresholdAbove_8u_C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep, KelSize size,
                                uint8_t threshold, uint8_t value) {
  return thresholdAbove<uint8_t>({pSrc, srcStep}, {pDst, dstStep}, size, threshold, value);
}
KelResult ThresholdAbove_16u_C1R(const uint16_t* pSrc, int32_t srcStep, uint16_t* pDst, int32_t dstStep, KelSize size,
                                 uint16_t threshold, uint16_t value) {
  return thresholdAbove<uint16_t>({pSrc, srcStep}, {pDst, dstStep}, size, threshold, value);
}

}  // namespace kel

#include "primitives/checked_thresholds.h"

#include "primitives/image_thresholds.h"

namespace kel {
namespace {

template <class T> KelResult check(Rows<const T> src, Rows<T> dst, KelSize size) {
  if (!src || !dst) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  return src.step() < 1 || dst.step() < 1 ? kelErrStep : kelOk;
}

template <class T> KelResult thresholdAbove(Rows<const T> src, Rows<T> dst, KelSize size, T threshold, T value) {
  if (const KelResult failed = check(src, dst, size)) return failed;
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

KelResult Threshold_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep, KelSize size, float level,
                            KelCmpOp side) {
  const Rows<const float> src(pSrc, srcStep);
  const Rows<float> dst(pDst, dstStep);
  if (const KelResult failed = check(src, dst, size)) return failed;
  if (side != kelCmpLess && side != kelCmpGreater) return kelErrMode;
  ThresholdKernel_32f_C1R(src, dst, size, &level, side);
  return kelOk;
}
KelResult ThresholdLT_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep, KelSize size,
                              float level) {
  return Threshold_32f_C1R(pSrc, srcStep, pDst, dstStep, size, level, kelCmpLess);
}
KelResult ThresholdLT_16s_C1R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst, int32_t dstStep, KelSize size,
                              int16_t level) {
  const Rows<const int16_t> src(pSrc, srcStep);
  const Rows<int16_t> dst(pDst, dstStep);
  if (const KelResult failed = check(src, dst, size)) return failed;
  ThresholdKernel_16s_C1R(src, dst, size, level, kelCmpLess);
  return kelOk;
}
KelResult Threshold_32f(const float* pSrc, float* pDst, int32_t n, float level, KelCmpOp side) {
  const KelResult result = Threshold_32f_C1R(pSrc, 1, pDst, 1, {n, 1}, level, side);
  return result == kelErrMode ? kelErrBadArg : result;
}
KelResult ThresholdLT_32f(const float* pSrc, float* pDst, int32_t n, float level) {
  return Threshold_32f(pSrc, pDst, n, level, kelCmpLess);
}

}  // namespace kel

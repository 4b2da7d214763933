/*
 * Entry points that wrap each pointer and step in Rows, run the shared check and pass the region
 * on to replaceAboveInRegion or clampRegion. The destination is touched only once the arguments
 * have passed. Plain arrays take the same path as regions one row high.
 */
#include "primitives/checked_thresholds.h"

#include "primitives/image_thresholds.h"

namespace kel {
namespace {

// A null pointer wins over an empty size, and that over a bad step. Callers take any nonzero
// result as a failure, so kelOk has to stay zero.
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

template <class T>
KelResult clampOneSide(Rows<const T> src, Rows<T> dst, KelSize size, Constant<T> level, KelCmpOp side) {
  // The side is looked at after the shared check, so a null pointer with an unknown side gives
  // kelErrNullPtr.
  if (const KelResult failed = check(src, dst, size)) return failed;
  if (side != kelCmpLess && side != kelCmpGreater) return kelErrMode;
  clampRegion<T, C1>(src, dst, size, level, side == kelCmpGreater);
  return kelOk;
}

}  // namespace

KelResult ThresholdAbove_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep, KelSize size,
                                uint8_t threshold, uint8_t value) {
  return thresholdAbove<uint8_t>({src, srcStep}, {dst, dstStep}, size, threshold, value);
}
KelResult ThresholdAbove_16u_C1R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep, KelSize size,
                                 uint16_t threshold, uint16_t value) {
  return thresholdAbove<uint16_t>({src, srcStep}, {dst, dstStep}, size, threshold, value);
}

KelResult Threshold_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep, KelSize size, float level,
                            KelCmpOp side) {
  // Float levels go in by address, 16-bit ones by value, as Constant<T> takes them. The parameter
  // outlives the call.
  return clampOneSide<float>({src, srcStep}, {dst, dstStep}, size, &level, side);
}
KelResult ThresholdLT_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep, KelSize size,
                              float level) {
  return clampOneSide<float>({src, srcStep}, {dst, dstStep}, size, &level, kelCmpLess);
}
KelResult ThresholdLT_16s_C1R(const int16_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep, KelSize size,
                              int16_t level) {
  return clampOneSide<int16_t>({src, srcStep}, {dst, dstStep}, size, level, kelCmpLess);
}
KelResult Threshold_32f(const float* src, float* dst, int32_t n, float level, KelCmpOp side) {
  // The n elements form one row. With no second row to reach, the step of 1 only has to pass the
  // check.
  const KelResult result = clampOneSide<float>({src, 1}, {dst, 1}, {n, 1}, &level, side);
  // Arrays report a bad side under another code than regions do; other results pass unchanged.
  return result == kelErrMode ? kelErrBadArg : result;
}
KelResult ThresholdLT_32f(const float* src, float* dst, int32_t n, float level) {
  return Threshold_32f(src, dst, n, level, kelCmpLess);
}

}  // namespace kel

// Differences of 16-bit images and ranges: the second source minus the first one, scaled by 2^-scaleFactor, rounded to
// the nearest number with ties to even, and saturated. The result may stand in the place of a source.
#pragma once

#include <algorithm>

#include "core/numbers.h"
#include "core/rows.h"

namespace kel {

template <class T>
KelResult subtractScaled(Rows<const T> src1, Rows<const T> src2, Rows<T> dst, KelSizeL size, int32_t scaleFactor) {
  if (!src1 || !src2 || !dst) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  const auto subtract = [&](auto scaled) {
    for (int64_t y = 0; y < size.height; ++y) {
      const auto *const a = src1[y], *const b = src2[y];
      auto* const out = dst[y];
      for (int64_t x = 0; x < size.width; ++x) out[x] = saturate<T>(scaled(int32_t(b[x]) - int32_t(a[x])));
    }
  };
  // Beyond these factors no result changes any more.
  const int up = -std::clamp(scaleFactor, -16, 0), down = std::clamp(scaleFactor, 1, 17);
  if (scaleFactor > 0)
    subtract([=](int32_t d) { return roundedShift(d, down); });
  else
    subtract([=](int32_t d) { return int64_t(d) << up; });
  return kelOk;
}

template <class T>
KelResult subtractRegion(const T* src1, int32_t src1Step, const T* src2, int32_t src2Step, T* dst, int32_t dstStep,
                         KelSize size, int32_t scaleFactor) {
  return subtractScaled<T>({src1, src1Step}, {src2, src2Step}, {dst, dstStep}, {size.width, size.height}, scaleFactor);
}
template <class T> KelResult subtractRange(const T* src1, const T* src2, T* dst, int32_t n, int32_t scaleFactor) {
  return subtractScaled<T>({src1, 0}, {src2, 0}, {dst, 0}, {n, 1}, scaleFactor);
}

inline constexpr auto& Sub_16s_C1RSfs = subtractRegion<int16_t>;
inline constexpr auto& Sub_16u_C1RSfs = subtractRegion<uint16_t>;
inline constexpr auto& Sub_16s_C1RSfs_L = subtractScaled<int16_t>;
inline constexpr auto& Sub_16u_C1RSfs_L = subtractScaled<uint16_t>;
inline constexpr auto& Sub_16s_Sfs = subtractRange<int16_t>;
inline constexpr auto& Sub_16u_Sfs = subtractRange<uint16_t>;

}  // namespace kel

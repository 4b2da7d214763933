// Differences of images and ranges: the second source minus the first one. Integers are scaled by 2^-scaleFactor,
// rounded to the nearest number with ties to even, and saturated.
#pragma once

#include <algorithm>

#include "core/numbers.h"
#include "primitives/region.h"

namespace kel {

// --- Integers ---

template <class T>
KelResult subtractScaled(Rows<const T> src1, Rows<const T> src2, Rows<T> dst, KelSizeL size, int32_t scaleFactor) {
  // Factors beyond these give the same results.
  const int up = -std::clamp(scaleFactor, -16, 0), down = std::clamp(scaleFactor, 1, 17);
  // In 32 bits, as vectors can do it.
  const auto saturated = [](int32_t x) {
    // Clamps to the limits of T while still in 32 bits, because a plain cast would wrap: for
    // bytes, 300 becomes 255 here and not 44.
    return T(std::clamp<int32_t>(x, std::numeric_limits<T>::min(), std::numeric_limits<T>::max()));
  };
  // A difference of 8- or 16-bit numbers lies within 65535 of 0, so b - a can't overflow. Shifted
  // down by 17 it is less than one half and gives 0, as any larger factor would. By 16 it could
  // still round to 1, so 17 is the least limit that will do.
  if (scaleFactor > 0) {
    // With a factor of 1, a difference of 5 is 2.5 and gives 2, while 7 is 3.5 and gives 4.
    const auto rounded = [=](int32_t a, int32_t b) { return saturated(roundedShift(b - a, down)); };
    return writeRegion(dst, size, rounded, src1, src2);
  }
  // Differences are cut off before the shift, which would overflow otherwise: 65535 << 16 needs
  // more than 32 bits. With up = 3 the limit is 8192, so a difference of 10000 becomes 8192 << 3 =
  // 65536, which then saturates in each T used here.
  const int32_t most = 65536 >> up;  // is too large for a result already
  const auto exact = [=](int32_t a, int32_t b) { return saturated(std::clamp(b - a, -most, most) << up); };
  return writeRegion(dst, size, exact, src1, src2);
}

template <class T>
KelResult subtractRegion(const T* src1, int32_t src1Step, const T* src2, int32_t src2Step, T* dst, int32_t dstStep,
                         KelSize size, int32_t scaleFactor) {
  return subtractScaled<T>({src1, src1Step}, {src2, src2Step}, {dst, dstStep}, widen(size), scaleFactor);
}
template <class T> KelResult subtractRange(const T* src1, const T* src2, T* dst, int32_t n, int32_t scaleFactor) {
  // A range is a region of one row, so there is no next row for a step to lead to.
  return subtractScaled<T>({src1, 0}, {src2, 0}, {dst, 0}, {n, 1}, scaleFactor);
}

inline constexpr auto& SubScale_8u_C1R = subtractRegion<uint8_t>;
inline constexpr auto& Sub_16s_C1RSfs = subtractRegion<int16_t>;
inline constexpr auto& Sub_16u_C1RSfs = subtractRegion<uint16_t>;
// The forms for large images are the shared function itself, so their callers pass Rows and a
// KelSizeL.
inline constexpr auto& Sub_16s_C1RSfs_L = subtractScaled<int16_t>;
inline constexpr auto& Sub_16u_C1RSfs_L = subtractScaled<uint16_t>;
inline constexpr auto& Sub_16s_Sfs = subtractRange<int16_t>;
inline constexpr auto& Sub_16u_Sfs = subtractRange<uint16_t>;

// --- Floats ---

template <int Channels>
KelResult subtractFloats(Rows<const float> src1, Rows<const float> src2, Rows<float> dst, KelSizeL size) {
  // With 3 or 4 channels a bad width is reported ahead of whatever writeRegion checks. With one
  // channel all checks are left to writeRegion.
  if (Channels > 1 && size.width < 1) return kelErrSize;  // before the pointers
  const auto difference = [](float a, float b) { return b - a; };
  // Channels are independent, so a row of 10 pixels with 3 channels is handled as 30 floats. The
  // width is multiplied only after it was widened.
  return writeRegion(dst, {size.width * Channels, size.height}, difference, src1, src2);
}
template <int Channels>
KelResult subtractFloatRegion(const float* src1, int32_t src1Step, const float* src2, int32_t src2Step, float* dst,
                              int32_t dstStep, KelSize size) {
  return subtractFloats<Channels>({src1, src1Step}, {src2, src2Step}, {dst, dstStep}, widen(size));
}

inline constexpr auto& Sub_32f_C1R = subtractFloatRegion<1>;
inline constexpr auto& Sub_32f_C3R = subtractFloatRegion<3>;
inline constexpr auto& Sub_32f_C4R = subtractFloatRegion<4>;
inline constexpr auto& Sub_32f_C1R_L = subtractFloats<1>;
inline constexpr auto& Sub_32f_C3R_L = subtractFloats<3>;
inline constexpr auto& Sub_32f_C4R_L = subtractFloats<4>;
inline KelResult Sub_32f(const float* src1, const float* src2, float* dst, int32_t n) {
  return subtractFloats<1>({src1, 0}, {src2, 0}, {dst, 0}, {n, 1});
}

}  // namespace kel

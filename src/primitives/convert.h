// From one element type to another without a scale: integers saturate, floats are rounded in the rounding mode in
// force. The ranges must not overlap. AC4 forms count elements, convert three of every four and leave the fourth.
#pragma once

#include <algorithm>
#include <limits>

#include "core/blocks.h"
#include "core/numbers.h"
#include "core/rows.h"
#include "core/simd.h"

namespace kel {

// The pair of types picks the branch at compile time. Narrowing between integers clamps: to
// uint8_t, 300 becomes 255 and -5 becomes 0. Floats are bounded to 0 to 65535, which suits a
// 16-bit unsigned result. Anything else is a plain conversion.
template <class Dst, class Src> Dst converted(Src x) {
  if constexpr (std::is_integral_v<Src> && std::is_integral_v<Dst> && sizeof(Dst) < sizeof(Src)) {
    return Dst(std::clamp<Src>(x, std::numeric_limits<Dst>::min(), std::numeric_limits<Dst>::max()));
  } else if constexpr (std::is_same_v<Src, float>) {
    // The comparison is false for a NaN, which therefore becomes 65535. Bounding comes before
    // rounding, so that 1e10f never reaches the conversion to int.
    const float most = x < 65535 ? x : 65535;  // a NaN too
    return Dst(roundToInt(std::max(most, 0.0f)));
  } else {
    return Dst(x);
  }
}

// Src comes first here, but Dst comes first in converted.
template <class Src, class Dst> void convertRange(const Src* src, Dst* dst, int64_t n) {
  const auto* from = anywhere(src);
  auto* to = anywhere(dst);
  for (int64_t i = 0; i < n; ++i) to[i] = converted<Dst, Src>(from[i]);
}
// Here n should be a multiple of 4, since a group once begun is converted whole: with n = 5,
// elements 4, 5 and 6 are written.
template <class Src, class Dst> void convertThreeOfFour(const Src* src, Dst* dst, int64_t n) {
  const auto* from = anywhere(src);
  auto* to = anywhere(dst);
  for (int64_t i = 0; i < n; i += 4) {
    for (int c = 0; c < 3; ++c) to[i + c] = converted<Dst, Src>(from[i + c]);
  }
}

inline Shorts eightShorts(const int32_t* p) { return saturateToShorts(load<Ints>(p), load<Ints>(p + 4)); }
// Saturating twice gives the same as clamping once, because the 16-bit range contains the 8-bit
// one: 70000 becomes 32767, then 127.
inline void ConvertVectorKernel_32s8s(const int32_t* src, int8_t* dst, int64_t n) {
  forBlocks<16>(src, dst, n, [](const int32_t* in, int8_t* out) {
    store(out, _mm_packs_epi16((__m128i)eightShorts(in), (__m128i)eightShorts(in + 8)));
  });
}
// The first step keeps the sign, so -5 is still negative when the second one turns it into 0.
inline void ConvertVectorKernel_32s8u(const int32_t* src, uint8_t* dst, int64_t n) {
  forBlocks<16>(src, dst, n, [](const int32_t* in, uint8_t* out) {
    store(out, saturateToBytes(eightShorts(in), eightShorts(in + 8)));
  });
}
// These names are references to instances of the loop above, not functions of their own.
inline constexpr auto& ConvertVectorKernel_8s32s = convertRange<int8_t, int32_t>;
inline constexpr auto& ConvertVectorKernel_8u32s = convertRange<uint8_t, int32_t>;
inline constexpr auto& ConvertVectorKernel_8s32f = convertRange<int8_t, float>;
inline constexpr auto& ConvertVectorKernel_8u32f = convertRange<uint8_t, float>;
inline constexpr auto& ConvertVectorKernel_16s32f = convertRange<int16_t, float>;
inline constexpr auto& ConvertVectorKernel_16u32f = convertRange<uint16_t, float>;
inline constexpr auto& ConvertVectorKernel_32s64f = convertRange<int32_t, double>;
inline constexpr auto& ConvertVectorKernel_32s32f = convertRange<int32_t, float>;
// Applies the bounds of converted's float branch in the same order, upper one first, to four
// floats at a time.
inline void ConvertVectorKernel_32f16u(const float* src, uint16_t* dst, int64_t n) {
  const auto four = [](const float* x) {
    return roundToInts(maximum(minimum(load<Floats>(x), spread(65535.0f)), Floats{}));
  };
  forBlocks<8>(src, dst, n,
               [=](const float* in, uint16_t* out) { store(out, saturateToWords(four(in), four(in + 4))); });
}

// One pixel counts as n = 4 here.
inline constexpr auto& ConvertVectorKernel_32s8s_AC4 = convertThreeOfFour<int32_t, int8_t>;
inline constexpr auto& ConvertVectorKernel_32s8u_AC4 = convertThreeOfFour<int32_t, uint8_t>;
inline constexpr auto& ConvertVectorKernel_8s32s_AC4 = convertThreeOfFour<int8_t, int32_t>;
inline constexpr auto& ConvertVectorKernel_8u32s_AC4 = convertThreeOfFour<uint8_t, int32_t>;
inline constexpr auto& ConvertVectorKernel_32f16u_AC4 = convertThreeOfFour<float, uint16_t>;

}  // namespace kel

// Thresholds of images: elements beyond a level are clamped to it or replaced by a value.
//
// All are one walk with a rule for each element; a caller picks the instance by its name. Source and destination
// are the same or apart. Constants are passed by value for one integer, else by pointer, one for each channel.
#pragma once

#include <cstring>

#include "core/rows.h"

namespace kel {

// --- Rules ---
//
// An element that equals its level stays. A NaN counts as below: it is kept above, replaced below, and a clamp
// makes it the level.

template <class T> T clampedAbove(T x, T level) { return x < level ? x : level; }
template <class T> T clampedBelow(T x, T level) { return x > level ? x : level; }
template <class T> T replacedAbove(T x, T level, T value) { return level < x ? value : x; }
template <class T> T replacedBelow(T x, T level, T value) { return level <= x ? x : value; }
template <class T> T replacedOutside(T x, T high, T valueAbove, T low, T valueBelow) {
  return low <= x ? replacedAbove(x, high, valueAbove) : valueBelow;
}

// --- The walk ---

enum Pixels { C1 = 1, C3 = 3, C4 = 4, AC4 = 5 };  // AC4: four channels, of which the last is left alone

template <class T, Pixels P = C1> using Constant = std::conditional_t<P == C1 && std::is_integral_v<T>, T, const T*>;

// 48 bytes hold a whole number of pixels, whatever their type and channels. So constants are repeated over as
// many bytes, and then a row of pixels is a row of elements.
template <class T> inline constexpr int kThresholdBlock = 48 / int(sizeof(T));

template <class T, Pixels P> struct ChannelPattern {
  T at[kThresholdBlock<T>];
  explicit ChannelPattern(Constant<T, P> constants) {
    for (int i = 0; i < kThresholdBlock<T>; ++i) {
      if constexpr (std::is_pointer_v<Constant<T, P>>)
        at[i] = P == AC4 && i % 4 == 3 ? T() : T(anywhere(constants)[i % (P == AC4 ? 4 : P)]);
      else
        at[i] = constants;
    }
  }
};

// dst = rule(src, patterns ...) for every element of a region.
template <Pixels P, class T, class Rule, class... Pattern>
void thresholdRegion(Rows<const T> src, Rows<T> dst, KelSize size, Rule rule, const Pattern&... patterns) {
  constexpr int block = kThresholdBlock<T>, channels = P == AC4 ? 4 : P;
  const int64_t length = int64_t(size.width) * channels;
  for (int y = 0; y < size.height; ++y) {
    const auto* s = src[y];
    auto* d = dst[y];
    int64_t x = 0;
    if constexpr (P != AC4) {
      for (; x + block <= length; x += block) {
        T elements[block];
        std::memcpy(elements, s + x, sizeof elements);
        for (int i = 0; i < block; ++i) elements[i] = rule(elements[i], patterns.at[i]...);
        std::memcpy(d + x, elements, sizeof elements);
      }
    }
    for (int i = 0; x < length; ++x, i = (i + 1) % block) {
      if (P != AC4 || i % 4 != 3) d[x] = rule(T(s[x]), patterns.at[i]...);
    }
  }
}

// --- Images ---

template <class T, Pixels P>
void clampRegion(Rows<const T> src, Rows<T> dst, KelSize size, Constant<T, P> threshold, int32_t above) {
  const ChannelPattern<T, P> levels(threshold);
  if (above)
    thresholdRegion<P>(src, dst, size, clampedAbove<T>, levels);
  else
    thresholdRegion<P>(src, dst, size, clampedBelow<T>, levels);
}

inline constexpr auto& ThresholdKernel_8u_C1R = clampRegion<uint8_t, C1>;
inline constexpr auto& ThresholdKernel_8u_C3R = clampRegion<uint8_t, C3>;
inline constexpr auto& ThresholdKernel_8u_AC4R = clampRegion<uint8_t, AC4>;
inline constexpr auto& ThresholdKernel_16u_C1R = clampRegion<uint16_t, C1>;
inline constexpr auto& ThresholdKernel_16u_C3R = clampRegion<uint16_t, C3>;
inline constexpr auto& ThresholdKernel_16s_C1R = clampRegion<int16_t, C1>;
inline constexpr auto& ThresholdKernel_16s_C3R = clampRegion<int16_t, C3>;
inline constexpr auto& ThresholdKernel_16s_AC4R = clampRegion<int16_t, AC4>;
inline constexpr auto& ThresholdKernel_32f_C1R = clampRegion<float, C1>;
inline constexpr auto& ThresholdKernel_32f_C3R = clampRegion<float, C3>;
inline constexpr auto& ThresholdKernel_32f_AC4R = clampRegion<float, AC4>;
// Of `above` only the lowest bit counts here.
inline void ThresholdKernel_16u_AC4R(Rows<const uint16_t> src, Rows<uint16_t> dst, KelSize size,
                                     const uint16_t* threshold, int32_t above) {
  clampRegion<uint16_t, AC4>(src, dst, size, threshold, above & 1);
}

template <class T, Pixels P>
void replaceAboveInRegion(Rows<const T> src, Rows<T> dst, KelSize size, Constant<T, P> threshold,
                          Constant<T, P> value) {
  thresholdRegion<P>(src, dst, size, replacedAbove<T>, ChannelPattern<T, P>(threshold), ChannelPattern<T, P>(value));
}
template <class T, Pixels P>
void replaceBelowInRegion(Rows<const T> src, Rows<T> dst, KelSize size, Constant<T, P> threshold,
                          Constant<T, P> value) {
  thresholdRegion<P>(src, dst, size, replacedBelow<T>, ChannelPattern<T, P>(threshold), ChannelPattern<T, P>(value));
}
template <class T, Pixels P>
void replaceInRegion(Rows<const T> src, Rows<T> dst, KelSize size, Constant<T, P> threshold, Constant<T, P> value,
                     int32_t above) {
  (above ? replaceAboveInRegion<T, P> : replaceBelowInRegion<T, P>)(src, dst, size, threshold, value);
}

inline constexpr auto& ThresholdValueKernel_8u_C1R = replaceInRegion<uint8_t, C1>;
inline constexpr auto& ThresholdValueKernel_8u_C3R = replaceInRegion<uint8_t, C3>;
inline constexpr auto& ThresholdValueKernel_8u_AC4R = replaceInRegion<uint8_t, AC4>;
inline constexpr auto& ThresholdValueKernel_16u_C1R = replaceInRegion<uint16_t, C1>;
inline constexpr auto& ThresholdValueKernel_16u_C3R = replaceInRegion<uint16_t, C3>;
inline constexpr auto& ThresholdValueKernel_16u_AC4R = replaceInRegion<uint16_t, AC4>;
inline constexpr auto& ThresholdValueKernel_16s_C1R = replaceInRegion<int16_t, C1>;
inline constexpr auto& ThresholdValueKernel_16s_C3R = replaceInRegion<int16_t, C3>;
inline constexpr auto& ThresholdValueKernel_16s_AC4R = replaceInRegion<int16_t, AC4>;
inline constexpr auto& ThresholdValueKernel_32f_C1R = replaceInRegion<float, C1>;
inline constexpr auto& ThresholdValueKernel_32f_C3R = replaceInRegion<float, C3>;
inline constexpr auto& ThresholdValueKernel_32f_AC4R = replaceInRegion<float, AC4>;

inline constexpr auto& ThresholdAboveValueKernel_8u_C4R = replaceAboveInRegion<uint8_t, C4>;
inline constexpr auto& ThresholdAboveValueKernel_16u_C4R = replaceAboveInRegion<uint16_t, C4>;
inline constexpr auto& ThresholdAboveValueKernel_16s_C4R = replaceAboveInRegion<int16_t, C4>;
inline constexpr auto& ThresholdAboveValueKernel_32f_C4R = replaceAboveInRegion<float, C4>;
inline constexpr auto& ThresholdBelowValueKernel_8u_C4R = replaceBelowInRegion<uint8_t, C4>;
inline constexpr auto& ThresholdBelowValueKernel_16u_C4R = replaceBelowInRegion<uint16_t, C4>;
inline constexpr auto& ThresholdBelowValueKernel_16s_C4R = replaceBelowInRegion<int16_t, C4>;
inline constexpr auto& ThresholdBelowValueKernel_32f_C4R = replaceBelowInRegion<float, C4>;

template <class T, Pixels P>
void replaceOutsideInRegion(Rows<const T> src, Rows<T> dst, KelSize size, Constant<T, P> thresholdAbove,
                            Constant<T, P> valueAbove, Constant<T, P> thresholdBelow, Constant<T, P> valueBelow) {
  thresholdRegion<P>(src, dst, size, replacedOutside<T>, ChannelPattern<T, P>(thresholdAbove),
                     ChannelPattern<T, P>(valueAbove), ChannelPattern<T, P>(thresholdBelow),
                     ChannelPattern<T, P>(valueBelow));
}

inline constexpr auto& ThresholdAboveBelowKernel_8u_C1R = replaceOutsideInRegion<uint8_t, C1>;
inline constexpr auto& ThresholdAboveBelowKernel_8u_C3R = replaceOutsideInRegion<uint8_t, C3>;
inline constexpr auto& ThresholdAboveBelowKernel_8u_AC4R = replaceOutsideInRegion<uint8_t, AC4>;
inline constexpr auto& ThresholdAboveBelowKernel_16u_C1R = replaceOutsideInRegion<uint16_t, C1>;
inline constexpr auto& ThresholdAboveBelowKernel_16u_C3R = replaceOutsideInRegion<uint16_t, C3>;
inline constexpr auto& ThresholdAboveBelowKernel_16u_AC4R = replaceOutsideInRegion<uint16_t, AC4>;
inline constexpr auto& ThresholdAboveBelowKernel_16s_C1R = replaceOutsideInRegion<int16_t, C1>;
inline constexpr auto& ThresholdAboveBelowKernel_16s_C3R = replaceOutsideInRegion<int16_t, C3>;
inline constexpr auto& ThresholdAboveBelowKernel_16s_AC4R = replaceOutsideInRegion<int16_t, AC4>;
inline constexpr auto& ThresholdAboveBelowKernel_32f_C1R = replaceOutsideInRegion<float, C1>;
inline constexpr auto& ThresholdAboveBelowKernel_32f_C3R = replaceOutsideInRegion<float, C3>;
inline constexpr auto& ThresholdAboveBelowKernel_32f_AC4R = replaceOutsideInRegion<float, AC4>;

}  // namespace kel

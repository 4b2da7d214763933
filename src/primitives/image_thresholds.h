// Thresholds of images: elements beyond a level are clamped to it or replaced by a value.
//
// All are one walk with a rule for each element; a caller picks the instance by its name. Source and destination
// are the same or apart. Constants are passed by value for one integer, else by pointer, one for each channel.
#pragma once

#include <cstring>

#include "core/blocks.h"
#include "core/rows.h"
#include "core/simd.h"

namespace kel {

// --- Rules ---
//
// An element that equals its level stays. A NaN counts as below: it is kept above, replaced below, and a clamp
// makes it the level. They serve vectors and single elements.

inline constexpr auto clampedAbove = []<class V>(V x, V level) { return minimum(x, level); };
inline constexpr auto clampedBelow = []<class V>(V x, V level) { return maximum(x, level); };
inline constexpr auto replacedAbove = []<class V>(V x, V level, V value) { return level < x ? value : x; };
inline constexpr auto replacedBelow = []<class V>(V x, V level, V value) { return level <= x ? x : value; };
inline constexpr auto replacedOutside = []<class V>(V x, V high, V valueAbove, V low, V valueBelow) {
  return low <= x ? replacedAbove(x, high, valueAbove) : valueBelow;
};

// --- The walk ---

enum Pixels { C1 = 1, C3 = 3, C4 = 4, AC4 = 5 };  // AC4: four channels, of which the last is left alone

template <class T, Pixels P = C1> using Constant = std::conditional_t<P == C1 && std::is_integral_v<T>, T, const T*>;

// Three vectors hold a whole number of pixels, whatever their type and channels. So constants are repeated over as
// many, and then a row of pixels is a row of vectors.
template <class T, Pixels P> struct ChannelPattern {
  Lanes<T> at[3];
  explicit ChannelPattern(Constant<T, P> constants) {
    T elements[3 * laneCount<T>];
    for (int i = 0; i < 3 * laneCount<T>; ++i) {
      if constexpr (std::is_pointer_v<Constant<T, P>>)
        elements[i] = P == AC4 && i % 4 == 3 ? T() : T(anywhere(constants)[i % (P == AC4 ? 4 : P)]);
      else
        elements[i] = constants;
    }
    std::memcpy(at, elements, sizeof at);
  }
};

// dst = rule(src, i) for vectors of a row, where i counts from 0 to Turns - 1 and begins again.
template <int Turns, class T, class Rule> void forVectors(const T* src, T* dst, int64_t n, Rule rule) {
  constexpr int lanes = laneCount<T>;
  forBlocks<Turns * lanes>(src, dst, n, [=](const T* in, T* out) {
    for (int i = 0; i < Turns; ++i) store(out + i * lanes, rule(load<Lanes<T>>(in + i * lanes), i));
  });
}

// dst = rule(src, patterns ...) for every element of a region.
template <Pixels P, class T, class Rule, class... Pattern>
void thresholdRegion(Rows<const T> src, Rows<T> dst, KelSize size, Rule rule, Pattern... patterns) {
  for (int y = 0; y < size.height; ++y) {
    if constexpr (P == AC4) {
      const auto* s = src[y];
      auto* d = dst[y];
      for (int64_t x = 0; x < 4 * int64_t(size.width); x += 4) {
        for (int c = 0; c < 3; ++c) d[x + c] = rule(T(s[x + c]), patterns.at[0][c]...);
      }
    } else {
      forVectors<3>(src.from(y, 0).first(), dst.from(y, 0).first(), int64_t(size.width) * P,
                    [=](Lanes<T> x, int i) { return rule(x, patterns.at[i]...); });
    }
  }
}

// --- Images ---

template <class T, Pixels P>
void clampRegion(Rows<const T> src, Rows<T> dst, KelSize size, Constant<T, P> threshold, int32_t above) {
  const ChannelPattern<T, P> levels(threshold);
  if (above)
    thresholdRegion<P>(src, dst, size, clampedAbove, levels);
  else
    thresholdRegion<P>(src, dst, size, clampedBelow, levels);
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
  thresholdRegion<P>(src, dst, size, replacedAbove, ChannelPattern<T, P>(threshold), ChannelPattern<T, P>(value));
}
template <class T, Pixels P>
void replaceBelowInRegion(Rows<const T> src, Rows<T> dst, KelSize size, Constant<T, P> threshold,
                          Constant<T, P> value) {
  thresholdRegion<P>(src, dst, size, replacedBelow, ChannelPattern<T, P>(threshold), ChannelPattern<T, P>(value));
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
  thresholdRegion<P>(src, dst, size, replacedOutside, ChannelPattern<T, P>(thresholdAbove),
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

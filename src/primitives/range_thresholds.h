// Thresholds of ranges of numbers, by the rules of image_thresholds.h, and of complex numbers, by their lengths.
//
// Levels and values are passed by value for integers, else by pointer. Names with _I change a range in place.
#pragma once

#include <cmath>

#include "core/blocks.h"
#include "primitives/complex.h"
#include "primitives/image_thresholds.h"

namespace kel {

// With T given, just one of these two overloads fits, so the templates below read a level of
// either kind in the same words. They read it before their loop starts, so a level that lies
// inside the destination may be overwritten without changing the result.
template <class T> T constant(const T* p) { return *anywhere(p); }
template <class T> T constant(T value) requires std::is_integral_v<T> { return value; }

// Bits rather than ==, because 0.0 == -0.0 would hide a change of sign, and a NaN, unequal to
// itself, would be written back each time.
template <class T> bool haveSameBits(T a, T b) { return std::memcmp(&a, &b, sizeof(T)) == 0; }
// Part by part: to read two doubles as one vector, a processor waits until both are written.
inline bool haveSameBits(Complex<double> a, Complex<double> b) {
  return haveSameBits(a.re, b.re) && haveSameBits(a.im, b.im);
}

// In place and without touching what stays as it is: others may read that meanwhile.
template <class T, class Rule> void changeWhere(T* srcDst, int64_t n, Rule rule) {
  // Reads each element once and stores only a result that differs. The loops over vectors store
  // whole vectors instead, so they can't replace this where untouched elements are shared with
  // other threads.
  auto* p = anywhere(srcDst);
  for (int64_t i = 0; i < n; ++i) {
    const T before = p[i], after = rule(before);
    if (!haveSameBits(before, after)) p[i] = after;
  }
}

// --- Clamps ---

template <class T> void clampRange(Constant<T> level, const T* src, T* dst, int32_t n, int32_t above) {
  // The direction is settled once, outside the loops. With level 10, a nonzero `above` turns 12
  // into 10 and leaves 7, while 0 turns 7 into 10 and leaves 12.
  const Lanes<T> l = spread(constant<T>(level));
  if (above)
    forVectors<1>(src, dst, n, [=](Lanes<T> x, int) { return clampedAbove(x, l); });
  else
    forVectors<1>(src, dst, n, [=](Lanes<T> x, int) { return clampedBelow(x, l); });
}

// These names are references to the instantiated templates, not wrappers, so a change to a
// template's parameters changes the signature of every kernel bound to it.
inline constexpr auto& ThresholdVectorKernel_16s = clampRange<int16_t>;
inline constexpr auto& ThresholdVectorKernel_64f = clampRange<double>;
inline void ThresholdVectorKernel_64f_I(const double* pLevel, double* srcDst, int32_t n, int32_t above) {
  clampRange<double>(pLevel, srcDst, srcDst, n, above);
}
// Only 1 means above here.
inline void ThresholdVectorKernel_32f_I(const float* pLevel, float* srcDst, int32_t n, int32_t above) {
  // A value such as 2 therefore clamps from below here, though clampRange itself would take it as
  // above.
  clampRange<float>(pLevel, srcDst, srcDst, n, above == 1);
}

inline void ThresholdBelowVectorKernel_32s(const int32_t* src, int32_t* dst, int32_t n, int32_t level) {
  clampRange<int32_t>(level, src, dst, n, false);
}
inline void ThresholdAboveVectorKernel_32s(const int32_t* src, int32_t* dst, int32_t n, int32_t level) {
  clampRange<int32_t>(level, src, dst, n, true);
}
inline void ThresholdBelowVectorKernel_32s_I(int32_t* srcDst, int32_t n, int32_t level) {
  // Goes through changeWhere, unlike the in-place kernels for floating point above, so elements
  // already at or over the level are not stored again.
  changeWhere(srcDst, n, [=](int32_t x) { return clampedBelow(x, level); });
}
inline void ThresholdAboveVectorKernel_32s_I(int32_t* srcDst, int32_t n, int32_t level) {
  changeWhere(srcDst, n, [=](int32_t x) { return clampedAbove(x, level); });
}

// --- Values ---

template <class T> void replaceBelowInRange(const T* src, T* dst, int32_t n, Constant<T> level, Constant<T> value) {
  // Level and value are independent: with level 5 and value 0, a 3 becomes 0 and not 5.
  const Lanes<T> l = spread(constant<T>(level)), v = spread(constant<T>(value));
  forVectors<1>(src, dst, n, [=](Lanes<T> x, int) { return replacedBelow(x, l, v); });
}
template <class T> void replaceAboveInRange(const T* src, T* dst, int32_t n, Constant<T> level, Constant<T> value) {
  const Lanes<T> l = spread(constant<T>(level)), v = spread(constant<T>(value));
  forVectors<1>(src, dst, n, [=](Lanes<T> x, int) { return replacedAbove(x, l, v); });
}

inline constexpr auto& ThresholdBelowValueVectorKernel_16s = replaceBelowInRange<int16_t>;
inline constexpr auto& ThresholdBelowValueVectorKernel_32f = replaceBelowInRange<float>;
inline constexpr auto& ThresholdBelowValueVectorKernel_64f = replaceBelowInRange<double>;
inline constexpr auto& ThresholdAboveValueVectorKernel_16s = replaceAboveInRange<int16_t>;
inline constexpr auto& ThresholdAboveValueVectorKernel_32f = replaceAboveInRange<float>;
inline constexpr auto& ThresholdAboveValueVectorKernel_64f = replaceAboveInRange<double>;
inline void ThresholdBelowValueVectorKernel_64f_I(double* srcDst, int32_t n, const double* pLevel,
                                                  const double* pValue) {
  // Source and destination are the same range here, so each vector has to be read before its place
  // is written.
  replaceBelowInRange<double>(srcDst, srcDst, n, pLevel, pValue);
}
inline void ThresholdAboveValueVectorKernel_64f_I(double* srcDst, int32_t n, const double* pLevel,
                                                  const double* pValue) {
  replaceAboveInRange<double>(srcDst, srcDst, n, pLevel, pValue);
}

template <class T>
void replaceOutsideInRange(const T* src, T* dst, int32_t n, Constant<T> levelBelow, Constant<T> valueBelow,
                           Constant<T> levelAbove, Constant<T> valueAbove) {
  const Lanes<T> low = spread(constant<T>(levelBelow)), below = spread(constant<T>(valueBelow));
  const Lanes<T> high = spread(constant<T>(levelAbove)), above = spread(constant<T>(valueAbove));
  // The rule takes the upper pair first, while the parameters of this function bring the lower
  // pair first. Both pairs have the same type, so the compiler would not notice a swap.
  forVectors<1>(src, dst, n, [=](Lanes<T> x, int) { return replacedOutside(x, high, above, low, below); });
}
template <class T>
void replaceOutsideInPlace(T* srcDst, int32_t n, Constant<T> levelBelow, Constant<T> valueBelow, Constant<T> levelAbove,
                           Constant<T> valueAbove) {
  replaceOutsideInRange<T>(srcDst, srcDst, n, levelBelow, valueBelow, levelAbove, valueAbove);
}

inline constexpr auto& ThresholdAboveBelowVectorKernel_16s = replaceOutsideInRange<int16_t>;
inline constexpr auto& ThresholdAboveBelowVectorKernel_32s = replaceOutsideInRange<int32_t>;
inline constexpr auto& ThresholdAboveBelowVectorKernel_32f = replaceOutsideInRange<float>;
inline constexpr auto& ThresholdAboveBelowVectorKernel_64f = replaceOutsideInRange<double>;
inline constexpr auto& ThresholdAboveBelowVectorKernel_16s_I = replaceOutsideInPlace<int16_t>;
inline constexpr auto& ThresholdAboveBelowVectorKernel_32f_I = replaceOutsideInPlace<float>;
inline constexpr auto& ThresholdAboveBelowVectorKernel_64f_I = replaceOutsideInPlace<double>;
inline void ThresholdAboveBelowVectorKernel_32s_I(int32_t* srcDst, int32_t n, int32_t levelBelow, int32_t valueBelow,
                                                  int32_t levelAbove, int32_t valueAbove) {
  // The pairs change places here as well. Of the in-place kernels in this group, this one alone
  // leaves unchanged elements unwritten.
  changeWhere(srcDst, n, [=](int32_t x) { return replacedOutside(x, levelAbove, valueAbove, levelBelow, valueBelow); });
}

// --- Absolute values ---

// What is shorter than the level becomes as long, with the sign it has; 0 becomes the level. Levels of 0 and less
// change nothing.
template <class T> void lengthenRange(const T* src, T* dst, int32_t n, Constant<T> level) {
  const T l = constant<T>(level);
  // Written as a negation so that a NaN level also ends up here and just copies.
  if (!(l > 0)) {
    // In place, source and destination are the same, which memcpy does not allow. The max keeps a
    // negative n from turning into a huge size.
    std::memmove(dst, src, size_t(std::max(n, 0)) * sizeof(T));
    return;
  }
  // The level is positive from here on, so its negative fits every integer type.
  const Lanes<T> high = spread(l), low = -high;
  forVectors<1>(src, dst, n, [=](Lanes<T> x, int) {
    if constexpr (std::is_integral_v<T>) {
      // Chosen lane by lane. With level 10, -3 becomes -10, and 3 and 0 become 10. No absolute
      // value is formed, so the smallest integer, which has no positive counterpart, needs no
      // special care and stays.
      return x < 0 ? clampedAbove(x, low) : clampedBelow(x, high);
    } else {
      using Bits = std::conditional_t<sizeof(T) == 4, Ints, Longs>;
      // Only the sign bit is set in -0.0, which makes it the mask that parts sign from length.
      const Bits sign = (Bits)spread(T(-0.0));
      const auto length = (Lanes<T>)((Bits)x & ~sign);
      // The length is raised and the old sign put back: with level 5, -2 has length 2, which
      // becomes 5 and then -5. By its sign bit, -0.0 becomes -5 too.
      return (Lanes<T>)((Bits)clampedBelow(length, high) | ((Bits)x & sign));
    }
  });
}
// To the interval from -level to level.
template <class T> void shortenRange(const T* src, T* dst, int32_t n, Constant<T> level) {
  using Wrapping = std::conditional_t<std::is_same_v<T, int32_t>, uint32_t, T>;
  const T l = constant<T>(level);
  // The smallest int32_t can't be negated without signed overflow; in unsigned arithmetic it wraps
  // to itself. The narrower int16_t is computed as int and converted back, with the same outcome.
  const Lanes<T> high = spread(l), low = spread(T(Wrapping(0) - Wrapping(l)));
  // With level 5, -9 passes the upper clamp and is then raised to -5. The lower clamp comes last,
  // so it decides if a negative level puts low above high.
  forVectors<1>(src, dst, n, [=](Lanes<T> x, int) { return clampedBelow(clampedAbove(x, high), low); });
}

inline constexpr auto& ThresholdBelowAbsVectorKernel_16s = lengthenRange<int16_t>;
inline constexpr auto& ThresholdBelowAbsVectorKernel_32s = lengthenRange<int32_t>;
inline constexpr auto& ThresholdBelowAbsVectorKernel_32f = lengthenRange<float>;
inline constexpr auto& ThresholdBelowAbsVectorKernel_64f = lengthenRange<double>;
inline constexpr auto& ThresholdAboveAbsVectorKernel_16s = shortenRange<int16_t>;
inline constexpr auto& ThresholdAboveAbsVectorKernel_32s = shortenRange<int32_t>;
inline constexpr auto& ThresholdAboveAbsVectorKernel_32f = shortenRange<float>;
inline constexpr auto& ThresholdAboveAbsVectorKernel_64f = shortenRange<double>;

// --- Complex numbers: their squared lengths are compared ---

template <class T> auto squaredLevel(Constant<T> level) { return squaredLength(Complex<T>{constant<T>(level), 0}); }

// Of numbers, a length that is NaN is not below and not within the level: it stays and goes.
template <class T>
void replaceShorter(const Complex<T>* src, Complex<T>* dst, int32_t n, Constant<T> level, const Complex<T>* pValue) {
  // Comparing squares saves a root for each element. It also drops the sign of the level: -3 works
  // like 3.
  const auto square = squaredLevel<T>(level);
  const Complex<T> value = *anywhere(pValue);
  // Strict, so a number exactly as long as the level stays: 3 + 4i at level 5 compares 25 with 25.
  forElements(src, dst, n, [=](Complex<T> z) { return squaredLength(z) < square ? value : z; });
}
template <class T>
void replaceLonger(const Complex<T>* src, Complex<T>* dst, int32_t n, Constant<T> level, const Complex<T>* pValue) {
  const auto square = squaredLevel<T>(level);
  // Copied before the loop, so that pValue may point into the destination.
  const Complex<T> value = *anywhere(pValue);
  // The test asks what may stay, not what must go. Turned into > with the results exchanged, it
  // would let NaN lengths through.
  forElements(src, dst, n, [=](Complex<T> z) { return squaredLength(z) <= square ? z : value; });
}

inline constexpr auto& ThresholdBelowValueVectorKernel_16sc = replaceShorter<int16_t>;
inline constexpr auto& ThresholdBelowValueVectorKernel_32fc = replaceShorter<float>;
inline constexpr auto& ThresholdBelowValueVectorKernel_64fc = replaceShorter<double>;
inline constexpr auto& ThresholdAboveValueVectorKernel_16sc = replaceLonger<int16_t>;
inline constexpr auto& ThresholdAboveValueVectorKernel_32fc = replaceLonger<float>;
inline constexpr auto& ThresholdAboveValueVectorKernel_64fc = replaceLonger<double>;
inline void ThresholdBelowValueVectorKernel_64fc_I(Complex<double>* srcDst, int32_t n, const double* pLevel,
                                                   const Complex<double>* pValue) {
  const Complex<double> value = *anywhere(pValue);
  const double square = squaredLevel<double>(pLevel);
  // Numbers that stay are not stored, unlike in replaceShorter, which writes the whole
  // destination.
  changeWhere(srcDst, n, [=](Complex<double> z) { return squaredLength(z) < square ? value : z; });
}
inline void ThresholdAboveValueVectorKernel_64fc_I(Complex<double>* srcDst, int32_t n, const double* pLevel,
                                                   const Complex<double>* pValue) {
  const Complex<double> value = *anywhere(pValue);
  const double square = squaredLevel<double>(pLevel);
  changeWhere(srcDst, n, [=](Complex<double> z) { return squaredLength(z) <= square ? z : value; });
}

// --- Complex numbers brought to the length of the level, with the direction they have ---

// A zero has no direction: it becomes the level itself.
template <class T> Complex<T> withLength(Complex<T> z, T level) {
  const T square = squaredLength(z);
  // Also keeps the division below from meeting a zero, including one that comes from parts too
  // small for their squares.
  if (square == 0) return {std::is_same_v<T, float> ? z.re + level : level, z.im};
  // For 3 + 4i and level 10 both forms give 2, hence 6 + 8i. In general they round differently, so
  // one can't stand in for the other bit by bit.
  const T factor = std::is_same_v<T, float> ? level / std::sqrt(square) : std::sqrt(level * level / square);
  return {z.re * factor, z.im * factor};
}

// Integers go toward zero if they are shortened and away from it if they are lengthened. The constants keep parts
// that are whole numbers, but for the last bits of the product, where they are.
inline Complex<int16_t> withLength(Complex<int16_t> z, int16_t level, bool shorten) {
  if (squaredLength(z) == 0) return {level, 0};
  // The factor is computed in double, where the squares of 16-bit parts are exact.
  const double factor = std::sqrt(double(level) * level / squaredLength(z));
  const auto part = [=](int16_t x) {
    // Works on the magnitude, so that cutting off the fraction treats both signs alike. At level
    // 5, 5 + 5i is shortened to parts of 3.53, which become 3; 1 + 1i is lengthened to the same
    // 3.53, which becomes 4.53 and then 4. A part of 0 stays 0 either way, as both constants are
    // below 1.
    const double scaled = std::abs(double(x)) * factor + (shorten ? 1.25e-11 : 0.9999999999582077);
    // Capped before the conversion: level -32768 lengthens 1 + 0i to 32768, which an int16_t can't
    // hold.
    const int length = int(std::min(scaled, 32767.0));
    return int16_t(x < 0 ? -length : length);
  };
  return {part(z.re), part(z.im)};
}

// The rule for each element.
template <class T> auto scaledTo(Constant<T> level, int32_t above) {
  // Level and square are captured as values, so the rule reads no pointer while the elements
  // change.
  return [=, l = constant<T>(level), square = squaredLevel<T>(level)](Complex<T> z) {
    const auto length = squaredLength(z);
    // What compares false goes back untouched: numbers exactly as long as the level escape
    // rounding, and those of NaN length stay, whichever the direction.
    if (!(above ? length > square : length < square)) return z;
    if constexpr (std::is_integral_v<T>)
      return withLength(z, l, above != 0);
    else
      return withLength(z, l);
  };
}
template <class T>
void scaleRange(Constant<T> level, const Complex<T>* src, Complex<T>* dst, int32_t n, int32_t above) {
  // One rule serves both ways of writing: here every element is stored, in
  // ThresholdVectorKernel_32fc_I only the changed ones.
  forElements(src, dst, n, scaledTo<T>(level, above));
}

inline constexpr auto& ThresholdVectorKernel_16sc = scaleRange<int16_t>;
inline constexpr auto& ThresholdVectorKernel_64fc = scaleRange<double>;
// Only 1 means above here.
inline void ThresholdVectorKernel_32fc(const float* pLevel, const Complex<float>* src, Complex<float>* dst, int32_t n,
                                       int32_t above) {
  scaleRange<float>(pLevel, src, dst, n, above == 1);
}
inline void ThresholdVectorKernel_32fc_I(const float* pLevel, Complex<float>* srcDst, int32_t n, int32_t above) {
  // The comparison with 1 has to be repeated here, because this path does not pass through
  // ThresholdVectorKernel_32fc.
  changeWhere(srcDst, n, scaledTo<float>(pLevel, above == 1));
}

}  // namespace kel

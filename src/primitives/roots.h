// Square roots of everything else than a range of floats (core/square_root.h).
//
// Integer results are the exact root times 2^-scaleFactor, rounded to nearest, ties to even, and saturated. In
// double precision that is simply so: the root of a 32-bit number is a tie or much farther from one than it errs.
// The last few bits of refined roots depend on the processor's estimate. Ranges may be changed in place.
#pragma once

#include <algorithm>
#include <cmath>

#include "core/blocks.h"
#include "core/floating_point_state.h"
#include "core/numbers.h"
#include "core/rows.h"
#include "core/simd.h"
#include "primitives/complex.h"

namespace kel {

// --- Integers ---

// 2^-scaleFactor, or, where every root but 0 is out of range or rounds to 0, a factor that does the same.
inline double rootScale(int32_t scaleFactor) { return std::ldexp(1.0, -std::clamp(scaleFactor, -17, 18)); }

template <class T> T roundedRoot(double square, double factor) {
  const __m128d root = _mm_set_sd(std::min<double>(std::sqrt(square) * factor, std::numeric_limits<T>::max()));
  return T(_mm_cvttsd_si32(_mm_round_sd(root, root, _MM_FROUND_TO_NEAREST_INT | _MM_FROUND_NO_EXC)));
}

// Roots of negative numbers are 0. Says whether there was one.
template <class Src, class Dst> int32_t rootRange(const Src* src, Dst* dst, int32_t n, int32_t scaleFactor) {
  const double factor = rootScale(scaleFactor);
  Src signs = 0;
  const auto* in = anywhere(src);
  for (int32_t i = 0; i < n; ++i) signs |= in[i];
  forElements(src, dst, n, [=](Src x) { return roundedRoot<Dst>(std::max<Src>(x, 0), factor); });
  return signs < 0;
}

inline constexpr auto& SqrtKernel_16s_Sfs = rootRange<int16_t, int16_t>;
inline constexpr auto& SqrtKernel_16u_Sfs = rootRange<uint16_t, uint16_t>;
inline constexpr auto& SqrtKernel_32s16s_Sfs = rootRange<int32_t, int16_t>;

// --- Floats ---

// Says whether an element was negative. That leaves no trace in the caller's floating-point state, except that
// subnormals count as what they are afterwards.
inline int32_t SqrtKernel_64f(const double* src, double* dst, int32_t n) {
  const FloatingPointScope scope([](uint32_t caller) { return caller; },
                                 [](uint32_t caller, uint32_t now) {
                                   const bool isNew = now & ~caller & kInvalidOperation;
                                   return isNew ? now & ~(kInvalidOperation | kSubnormalsAreZero) : now;
                                 });
  const auto* in = anywhere(src);
  int32_t negative = 0;
  for (int32_t i = 0; i < n; ++i) negative |= in[i] < 0;
  forElements(src, dst, n, [](double x) { return std::sqrt(x); });
  return negative;
}

// --- Square roots of complex numbers: the one whose real part is not negative ---
//
// With h = |z| / 2 and g = |re| / 2 + h, the parts are sqrt(g) and |im| / (2 * sqrt(g)); a negative real part puts
// them in each other's place. The imaginary part has the sign that im has.

inline void SqrtKernel_32fc(const Complex<float>* src, Complex<float>* dst, int32_t n) {
  const auto reciprocal = [](Floats x) { return (Floats)_mm_rsqrt_ps((__m128)x); };
  forBlocks<4>(src, dst, n, [=](const Complex<float>* in, Complex<float>* out) {
    const __m128 first = (__m128)load<Floats>(in), last = (__m128)load<Floats>(in + 2);
    const Floats re = (Floats)_mm_shuffle_ps(first, last, 0b10001000) * 0.5f;
    const Floats wholeIm = (Floats)_mm_shuffle_ps(first, last, 0b11011101), im = wholeIm * 0.5f;
    const Floats square = re * re + im * im;
    const Ints zero = square == 0.0f;
    const Floats q = select(zero, spread(1.0f), square), e = reciprocal(q), t = q * e;
    const Floats g = absolute(re) + (t * 0.5f) * (3.0f - e * t), r = reciprocal(g);
    const Floats inverse = (r * 0.5f) * (3.0f - (g * r) * r);
    const Floats larger = select(zero, Floats{}, g * inverse), smaller = select(zero, Floats{}, absolute(im) * inverse);
    const Ints forward = re >= 0.0f, upward = wholeIm >= 0.0f;
    const Floats real = select(forward, larger, smaller), imaginary = select(forward, smaller, larger);
    const __m128 signedImaginary = (__m128)select(upward, imaginary, -imaginary);
    store(out, _mm_unpacklo_ps((__m128)real, signedImaginary));
    store(out + 2, _mm_unpackhi_ps((__m128)real, signedImaginary));
  });
}

inline void SqrtKernel_64fc(const Complex<double>* src, Complex<double>* dst, int32_t n) {
  forElements(src, dst, n, [](Complex<double> z) {
    const double re = z.re * 0.5, im = z.im * 0.5;
    const double g = std::abs(re) + std::sqrt(re * re + im * im), larger = std::sqrt(g);
    const double smaller = std::abs(im) * (1 / (g == 0 ? 1 : larger));
    const double real = re < 0 ? smaller : larger, imaginary = re < 0 ? larger : smaller;
    return Complex<double>{real, z.im < 0 ? -imaginary : imaginary};
  });
}

// --- The same for integers ---

// The length is rounded before the roots are taken, and halves are rounded up.
inline void SqrtKernel_16sc(const Complex<int16_t>* src, Complex<int16_t>* dst, int32_t n) {
  forElements(src, dst, n, [](Complex<int16_t> z) {
    const int32_t length = roundedRoot<int32_t>(squaredLength(z), 1);
    const auto part = [=](int32_t sum) { return int16_t(roundToInt(std::sqrt(float((sum + 1) / 2)))); };
    const int16_t imaginary = part(length - z.re);
    return Complex<int16_t>{part(length + z.re), z.im < 0 ? int16_t(-imaginary) : imaginary};
  });
}

// Both parts are rounded in the mode in force and saturated.
inline Complex<int16_t> toShorts(double re, double im) {
  const auto part = [](double x) { return int16_t(roundToInt(std::clamp(x, -32768.0, 32767.0))); };
  return {part(re), part(im)};
}

// A root for each part: sqrt((|z| + re) / 2) and sqrt((|z| - re) / 2).
inline void SqrtHalfSumKernel_16sc_Sfs(const Complex<int16_t>* src, Complex<int16_t>* dst, int32_t n,
                                       int32_t scaleFactor) {
  const double factor = std::ldexp(0.5, -2 * std::clamp(scaleFactor, -250, 250));
  forElements(src, dst, n, [=](Complex<int16_t> z) {
    const double length = std::sqrt(double(squaredLength(z)));
    const double re = std::sqrt((z.re + length) * factor), im = std::sqrt((length - z.re) * factor);
    return toShorts(re, z.im < 0 ? -im : im);
  });
}

// A root for the larger part and a quotient for the smaller one.
inline void SqrtQuotientKernel_16sc_Sfs(const Complex<int16_t>* src, Complex<int16_t>* dst, int32_t n,
                                        int32_t scaleFactor) {
  const double factor = std::ldexp(0.5, -2 * std::clamp(scaleFactor, -250, 250));
  forElements(src, dst, n, [=](Complex<int16_t> z) {
    const double length = std::sqrt(double(squaredLength(z)));
    const double larger = std::sqrt((length + std::abs(z.re)) * factor);
    const double smaller = std::abs(z.im) * factor / (larger == 0 ? 1 : larger);
    const double im = z.re < 0 ? larger : smaller;
    return toShorts(z.re < 0 ? smaller : larger, z.im < 0 ? -im : im);
  });
}

}  // namespace kel

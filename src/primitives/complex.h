#pragma once

#include <cstdint>

namespace kel {

// 16sc, 32fc and 64fc in names: pairs of 16-bit integers, floats and doubles.
template <class T> struct Complex { T re, im; };

// Exact for integers: the largest is 2^31.
inline uint32_t squaredLength(Complex<int16_t> z) { return uint32_t(z.re * z.re) + uint32_t(z.im * z.im); }
template <class T> T squaredLength(Complex<T> z) { return z.re * z.re + z.im * z.im; }

}  // namespace kel

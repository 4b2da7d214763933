// Half-precision floats, 16f in names: a sign, 5 bits of exponent with a bias of 15, 10 bits of fraction.
//
// A float keeps its exponent with a bias of 127. So the bits of a half, 13 places up, are those of a float 2^112
// times smaller, subnormals included, and one product goes from one format to the other. The rounding argument is
// kelRoundZero to truncate, or anything else for the nearest, ties to even.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>

#include "core/blocks.h"
#include "core/convert_scaled.h"
#include "core/numbers.h"
#include "core/simd.h"

namespace kel {

inline constexpr uint32_t kHalfInfinity = 0x7C00;

inline void ConvertVectorKernel_16s16f(const int16_t* src, uint16_t* dst, int32_t n, int32_t rounding) {
  const bool truncate = rounding == kelRoundZero;
  forElements(src, dst, n, [=](int16_t x) {
    const uint32_t bits = std::bit_cast<uint32_t>(std::abs(float(x)));
    const uint32_t magnitude = (truncate ? bits >> 13 : roundedShift(bits, 13)) - (112 << 10);
    return uint16_t((x == 0 ? 0 : magnitude) | (x < 0 ? 0x8000 : 0));
  });
}

inline void ConvertVectorKernel_16f32f(const uint16_t* src, float* dst, int32_t n) {
  const auto four = [](Ints h) {
    const Ints special = ((h & int32_t(kHalfInfinity)) == int32_t(kHalfInfinity)) & 0x7F800000;
    return (Floats)((h & 0x7FFF) << 13 | special | (h & 0x8000) << 16) * 0x1p112f;
  };
  forBlocks<8>(src, dst, n, [=](const uint16_t* in, float* out) {
    const auto halves = load<Words>(in);
    store(out, four(lowInts(halves)));
    store(out + 4, four(highInts(halves)));
  });
}

// Too large for a half: infinity, or, truncated, the largest half.
inline void ConvertVectorKernel_32f16f(const float* src, uint16_t* dst, int32_t n, int32_t rounding) {
  const bool truncate = rounding == kelRoundZero;
  const Floats largest = spread(truncate ? 0x1.fffffep15f : 0x1p16f), infinity = spread(INFINITY);
  const auto four = [=](Floats x) {
    const Floats magnitude = absolute(x), top = select(magnitude == infinity, spread(0x1p16f), largest);
    const auto bits = (UInts)(minimum(top, magnitude) * 0x1p-112f);  // a NaN stays one
    const auto half = (Ints)(truncate ? bits >> 13 & 0x7FFF : (bits + 4095 + (bits >> 13 & 1)) >> 13);
    return minimum(half, spread(0x7FFF)) | ((Ints)x >> 16 & 0x8000);
  };
  forBlocks<8>(src, dst, n, [=](const float* in, uint16_t* out) {
    store(out, saturateToWords(four(load<Floats>(in)), four(load<Floats>(in + 4))));
  });
}

// Times 2^-scaleFactor. A NaN gives 0; the nearest is that of the rounding mode in force, but from 17 on every
// number gives 0.
inline void ConvertScaledKernel_16f16s(const uint16_t* src, int16_t* dst, int32_t n, int32_t rounding,
                                       int32_t scaleFactor) {
  const bool truncate = rounding == kelRoundZero;
  const int32_t scale = std::max(scaleFactor, -40);  // all are out of range there
  forElements(src, dst, n, [=](uint16_t h) {
    // The fraction as an integer times a power of two, which is exact and needs no subnormal float.
    const int32_t exponent = h >> 10 & 31, fraction = h & 1023;
    const float power = scale > 16 ? 0 : std::bit_cast<float>((127 - 25 - scale + std::max(exponent, 1)) << 23);
    float x = float(exponent == 0 ? fraction : fraction + 1024) * power;
    if (exponent == 31) x = fraction == 0 ? 65536.0f : 0.0f;
    if (h & 0x8000) x = -x;
    x = std::min(std::max(x, -32768.0f), 32767.0f);
    return int16_t(truncate ? x : std::nearbyint(x));
  });
}

}  // namespace kel

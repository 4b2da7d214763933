// Floats to narrower integers: scaled by 2^-scaleFactor, rounded, saturated; a NaN becomes 0.
//
// Exported functions stand on ScaleFactorPow2_32f and Convert_32f16u_Sfs alone; the others share their arithmetic.
#pragma once

#include <cstdint>

#include "kelcv/types.h"

namespace kel {

enum Rounding : int32_t {
  kelRoundZero = 0,  // toward zero
  kelRoundNear = 1,  // to nearest, ties to even
  kelRoundHalfAway   // or any other value: to nearest, ties away from zero, where a routine knows that
};

// 2^-scaleFactor; 0 or infinity where that leaves the range of a float.
float ScaleFactorPow2_32f(int32_t scaleFactor);

// These know kelRoundZero and, for every other value, ties to even. They keep the caller's rounding
// mode, but a caller that runs with subnormals taken as zero finds that switched off after a call
// that had to change the mode or met a value out of range.
void ConvertScaledKernel_32f8u(const float* src, uint8_t* dst, int64_t n, int32_t rounding, int32_t scaleFactor);
void ConvertScaledKernel_32f8s(const float* src, int8_t* dst, int64_t n, int32_t rounding, int32_t scaleFactor);
void ConvertScaledKernel_32f16s(const float* src, int16_t* dst, int64_t n, int32_t rounding, int32_t scaleFactor);
void ConvertScaledKernel_32f16u(const float* src, uint16_t* dst, int64_t n, int32_t rounding, int32_t scaleFactor);
void ConvertScaledKernel_32f32s(const float* src, int32_t* dst, int64_t n, int32_t rounding, int32_t scaleFactor);
void ConvertScaledKernel_64f32s(const double* src, int32_t* dst, int64_t n, int32_t rounding, int32_t scaleFactor);

// These know all three roundings and check their pointers and the count. One difference is part of the promised
// results: bytes that are rounded away from zero are 255 for a NaN.
KelResult Convert_32f8u_Sfs(const float* src, uint8_t* dst, int32_t n, int32_t rounding, int32_t scaleFactor);
KelResult Convert_32f16u_Sfs(const float* src, uint16_t* dst, int32_t n, int32_t rounding, int32_t scaleFactor);

}  // namespace kel

// The record that holds the kernels of a separable filter.
#pragma once

#include <cstdint>

// It lies in the caller's memory, at any address, and its kernels follow it there: first the row's, then the
// column's, in the caller's order. Those of the other type are null.
struct KelSeparableSpec {
  uint32_t isFloat;
  int32_t kernelWidth, kernelHeight;
  int32_t divisor;      // of both kernels, if they are integers
  int32_t scaleFactor;  // kept for callers, but no filter reads it
  int16_t* rowKernel16s;
  float* rowKernel32f;
  int16_t* columnKernel16s;
  float* columnKernel32f;
  int32_t numChannels;  // also kept only
};

// Lengths of vectors, whose components stand in two ranges, x and y, or together as complex numbers. The result may
// replace what it is made of.
//
// Integer results are the exact length times 2^-scaleFactor, rounded to nearest, ties to even, and at most 32767.
#pragma once

#include "kelcv/types.h"
#include "primitives/complex.h"

namespace kel {

KelResult Magnitude_16s_Sfs(const int16_t* x, const int16_t* y, int16_t* dst, int32_t n, int32_t scaleFactor);
void MagnitudeKernel_16sc16s_Sfs(const Complex<int16_t>* src, int16_t* dst, int32_t n, int32_t scaleFactor);

// As exact as SqrtKernel_32f: the last bits depend on where an element stands.
KelResult Magnitude_32f(const float* x, const float* y, float* dst, int32_t n);

// Refined roots, whose last bits depend on the processor's estimate.
void MagnitudeKernel_16sc32f(const Complex<int16_t>* src, float* dst, int32_t n);

// Exact roots for elements that stand alone or in a group of eight with a tiny one or a NaN; refined ones for all
// others. Groups begin at the destination's first 16-byte boundary. Squares beyond the range give NaN.
void MagnitudeKernel_32fc32f(const Complex<float>* src, float* dst, int32_t n);

}  // namespace kel

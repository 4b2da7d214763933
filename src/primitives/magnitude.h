// Lengths of vectors whose components stand in two ranges, x and y. The result may replace either of them.
#pragma once

#include "kelcv/types.h"

namespace kel {

// sqrt(x*x + y*y) * 2^-scaleFactor, rounded to nearest, ties to even, and at most 32767.
KelResult Magnitude_16s_Sfs(const int16_t* x, const int16_t* y, int16_t* dst, int32_t len, int32_t scaleFactor);

// As exact as SqrtKernel_32f: the last bits depend on where an element stands.
KelResult Magnitude_32f(const float* x, const float* y, float* dst, int32_t len);

}  // namespace kel

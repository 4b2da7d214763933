// Directions of vectors whose components stand in two ranges.
#pragma once

#include "kelcv/types.h"

namespace kel {

// The angle of each vector (x, y) in radians, from -pi to pi, with the conventions of the C library's
// atan2 for zeros and infinities. The result may replace y or x. An element's result does not depend on
// where it stands, nor on the caller's rounding mode or treatment of subnormals. The size is checked first.
KelResult Atan2_32f(const float* y, const float* x, float* dst, int32_t n);

}  // namespace kel

// Filters that trade range for speed: products and sums keep their low 16 bits, and the quotient is a
// product with a reciprocal of 14 fraction bits, rounded down.
#pragma once

#include <cstdint>

namespace kel::filters {

inline int16_t lowPrecisionReciprocal(int32_t divisor) { return int16_t(16384 / divisor); }

// out[i] = (kernel[0] * rows[0][i] + kernel[1] * rows[1][i] + ...) / divisor, saturated.
void LowPrecisionSums_16s(const int16_t* const* rows, const int16_t* kernel, int32_t kernelSize, int32_t divisor,
                          int16_t* out, int64_t n);

}  // namespace kel::filters

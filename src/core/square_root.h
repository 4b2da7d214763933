// Square roots, exact or estimated by the processor and refined.
#pragma once

#include "core/simd.h"
#include "kelcv/types.h"

namespace kel {

// The processor's estimate r of 1/sqrt(x) makes t = x*r an estimate of sqrt(x); one step of Newton's method,
// t * (3 - t*r) / 2, doubles its correct bits. The order of the operations decides the last one.
inline Floats refinedRoot(Floats x) {
  const Floats r = (Floats)_mm_rsqrt_ps((__m128)x), t = x * r;
  return (t * r - 3.0f) * (t * -0.5f);
}

// The correctly rounded root; -0 for -0, NaN for anything below zero.
float ScalarSqrt_32f(float x);

// Roots of a range, in place or not. The bits of a result depend on where it stands:
//  - exact (correctly rounded): the elements before the first 16-byte boundary of dst, the last
//    fewer than 16, and every group of 16 that holds a zero, a subnormal, a negative, an infinity
//    or a NaN;
//  - the processor's estimate, refined once, a few units in the last place off: all other groups
//    of 16, counted from that boundary.
// Callers that promise bits must call it on the same pieces of a row every time.
// Says whether there was an element below zero.
bool SqrtKernel_32f(const float* src, float* dst, int64_t n);

// The same behind checks of the pointers and the count; kelWarnSqrtNegative if the kernel says so.
KelResult Sqrt_32f(const float* src, float* dst, int32_t n);
inline KelResult Sqrt_32f_I(float* data, int32_t n) { return Sqrt_32f(data, data, n); }

}  // namespace kel

#include "core/square_root.h"

#include "core/floating_point_state.h"
#include "core/rows.h"
#include "core/simd.h"

namespace kel {
float ScalarSqrt_32f(float x) { return _mm_cvtss_f32(_mm_sqrt_ss(_mm_set_ss(x))); }

bool SqrtKernel_32f(const float* src, float* dst, int64_t n) {
  // Exceptions are masked for the time of the call. The flags that a caller may want to see afterwards stay as the work
  // left them: all but those of invalid operations and of divisions by zero.
  const FloatingPointScope scope(
      [](uint32_t caller) {
        const bool isMasked = (caller & kExceptionMasks) == kExceptionMasks;
        return isMasked ? caller : (caller | kExceptionMasks) & ~(kFlags & ~kInexactResult);
      },
      [](uint32_t caller, uint32_t now) {
        constexpr uint32_t kept = kFlags & ~(kInvalidOperation | kDivisionByZero);
        return (caller & ~kept) | (now & kept);
      });
  const auto* in = anywhere(src);
  auto* out = anywhere(dst);
  bool negative = false;
  const auto exact = [&](int64_t count) {
    for (; count > 0; --count, --n) {
      const float x = *in++;
      negative |= x < 0;
      *out++ = ScalarSqrt_32f(x);
    }
  };

  const int64_t untilAligned = -(reinterpret_cast<uintptr_t>(dst) >> 2) & 3;
  exact(untilAligned < n ? untilAligned : n);

  for (; n >= 16; n -= 16, in += 16, out += 16) {
    Floats x[4], root[4];
    for (int i = 0; i < 4; ++i) {
      x[i] = load<Floats>(in + 4 * i);
      root[i] = refinedRoot(x[i]);
    }
    // The estimate fails for zero, subnormal, negative and infinite values: their roots come out infinite
    // or NaN, and with them the difference of the sum of all roots to itself.
    const Floats sum = (root[0] + root[1]) + (root[2] + root[3]);
    if (signBits(sum - sum != 0.0f)) {
      for (int i = 0; i < 4; ++i) {
        negative |= signBits(x[i] < 0.0f) != 0;
        root[i] = squareRoot(x[i]);
      }
    }
    for (int i = 0; i < 4; ++i) store(out + 4 * i, root[i]);
  }
  exact(n);
  return negative;
}

KelResult Sqrt_32f(const float* src, float* dst, int32_t n) {
  if (!src || !dst) return kelErrNullPtr;
  if (n < 1) return kelErrSize;
  return SqrtKernel_32f(src, dst, n) ? kelWarnSqrtNegative : kelOk;
}

}  // namespace kel

#include "core/square_root.h"

#include "core/floating_point_state.h"
#include "core/rows.h"
#include "core/simd.h"

namespace kel {
namespace {

// With exceptions masked for the time of the call; the flags that a caller may want to see afterwards,
// subnormal, overflow, underflow and precision, stay as the work left them.
class RootState {
 public:
  RootState() : saved_(floatingPointState()) {
    if ((saved_ & kExceptionMasks) != kExceptionMasks) {
      setFloatingPointState((saved_ | kExceptionMasks) & ~(kAllFlags & ~kPrecision));
    }
  }
  ~RootState() {
    const uint32_t now = floatingPointState();
    if (((now ^ saved_) & ~kPrecision) != 0) setFloatingPointState((saved_ & ~kKept) | (now & kKept));
  }
  RootState(const RootState&) = delete;
  RootState& operator=(const RootState&) = delete;

 private:
  static constexpr uint32_t kAllFlags = 0x3F;
  static constexpr uint32_t kPrecision = 0x20;
  static constexpr uint32_t kKept = 0x3A;  // all but invalid operation and division by zero
  uint32_t saved_;
};

}  // namespace

float ScalarSqrt_32f(float x) { return _mm_cvtss_f32(_mm_sqrt_ss(_mm_set_ss(x))); }

bool SqrtKernel_32f(const float* src, float* dst, int64_t n) {
  const RootState state;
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

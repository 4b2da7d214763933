#include "primitives/arctangent.h"

#include <cmath>

#include "core/floating_point_state.h"
#include "core/rows.h"
#include "core/simd.h"

namespace kel {
namespace {

// Any pair of values, with the C library's arctangent.
float angle(float y, float x) {
  if (y != y) return y + y;  // the same NaN, quiet
  if (x != x) return x + x;
  return float(std::atan2(double(y), double(x)));
}

// The angles of four vectors. The order of the operations decides the last bits.
Floats angles(Floats y, Floats x) {
  const Ints sign = spread(INT32_MIN);
  const Floats ay = absolute(y), ax = absolute(x);

  // The arctangent of the smaller over the larger; beyond 45 degrees, where that is the inverse of the
  // slope, it counts back from the vertical. A null vector counts as flat.
  const Floats wide = maximum(ax, spread(0x1p-126f));
  const Ints steep = ay >= wide;
  const Floats t = select(steep, -ax, ay) / maximum(ay, wide);
  const Floats s = t * t, q = s * s;
  const Floats even = (((q * 0.00271873176f + 0.0419345051f) * q + 0.10614863f) * q + 0.199919209f) * q + 1.0f;
  const Floats odd = ((q * -0.0155730704f + -0.0744441226f) * q + -0.141975284f) * q + -0.333330423f;
  Floats angle = (odd * s + even) * t + (Floats)((Ints)spread(1.57079637f) & steep);

  // From the right half-plane to the left one, from the upper to the lower.
  const Ints left = (Ints)x >> 31;
  angle = (Floats)((Ints)angle | (left & sign)) + (Floats)((Ints)spread(3.14159274f) & left);
  angle = (Floats)((Ints)angle | ((Ints)y & sign));

  // Quotients and squares must not leave the range of normal floats; zeros are no trouble.
  const auto isOrdinary = [](Floats a) { return (a == 0.0f) | ((a >= 0x1p-125f) & (a < 0x1p123f)); };
  const Ints ordinary = isOrdinary(ay) & isOrdinary(ax);
  if (signBits(~ordinary)) {
    for (int i = 0; i < 4; ++i) {
      if (!ordinary[i]) angle[i] = kel::angle(y[i], x[i]);
    }
  }
  return angle;
}

}  // namespace

KelResult Atan2_32f(const float* y, const float* x, float* dst, int32_t n) {
  if (n < 1) return kelErrSize;
  if (!y || !x || !dst) return kelErrNullPtr;

  // Rounding to nearest, subnormals kept and nothing trapped, whatever the caller runs with. Exceptions of the work are
  // not reported: their flags are as they were, or clear.
  const auto isDefault = [](uint32_t state) { return (state & ~kFlags) == kExceptionMasks; };
  const FloatingPointScope scope(
      [=](uint32_t caller) { return isDefault(caller) ? caller : (caller & kFlags) | kExceptionMasks; },
      [=](uint32_t caller, uint32_t now) { return isDefault(caller) ? now & ~(kFlags & ~kInexactResult) : caller; });
  int64_t left = n;
  for (; left >= 4; left -= 4, y += 4, x += 4, dst += 4) store(dst, angles(load<Floats>(y), load<Floats>(x)));
  if (left > 0) {
    Floats lastY{}, lastX{};
    std::memcpy(&lastY, y, size_t(left) * sizeof(float));
    std::memcpy(&lastX, x, size_t(left) * sizeof(float));
    const Floats last = angles(lastY, lastX);
    std::memcpy(dst, &last, size_t(left) * sizeof(float));
  }
  return kelOk;
}

}  // namespace kel

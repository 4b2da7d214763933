/*
 * Tests Atan2_32f, mostly bit for bit. A table pins axes, signed zeros, infinities and subnormals,
 * and a second test pins which NaN comes out. plainAngle() then redoes the ordinary arithmetic for
 * one pair at a time, and the function must match it at several start offsets, in three
 * floating-point states and in place. The last test covers the error codes.
 */
#include "primitives/arctangent.h"

#include <bit>

#include "core/floating_point_state.h"
#include "support/image.h"

namespace kel {
namespace {

using test::Image;

// Comparing bits tells -0.0f from 0.0f and one NaN from another, which == cannot.
uint32_t bits(float x) { return std::bit_cast<uint32_t>(x); }

constexpr float inf = INFINITY, tiny = 1e-42f;

TEST(Arctangent, KnownAngles) {
  const struct {
    float y, x, angle;
  } cases[] = {{1, 1, 0.785398126f},  // one step below the float nearest to pi / 4
               {1, -1, 2.3561945f},
               {-1, -1, -2.3561945f},
               {3, 4, 0.643501103f},
               {4, 3, 0.927295268f},
               {-4, 3, -0.927295268f},
               {0.001f, -1, 3.14059281f},
               {0x1p123f, 0x1p123f, 0.785398185f},
               {0.0f, 0.0f, 0.0f},
               {-0.0f, 0.0f, -0.0f},
               {0.0f, -0.0f, 3.14159274f},
               {-0.0f, -0.0f, -3.14159274f},
               {1, 0.0f, 1.57079637f},
               {1, -0.0f, 1.57079637f},
               {-1, -0.0f, -1.57079637f},
               {tiny, 0.0f, 1.57079637f},
               {0.0f, -5, 3.14159274f},
               {-0.0f, 5, -0.0f},
               {0.0f, inf, 0.0f},
               {-0.0f, -inf, -3.14159274f},
               {inf, inf, 0.785398185f},
               {inf, -inf, 2.3561945f},
               {-inf, -inf, -2.3561945f},
               {inf, 1, 1.57079637f},
               {1, inf, 0.0f},
               {-1, -inf, -3.14159274f},
               {tiny, 1, tiny},
               {1, 1e38f, 1.00000008e-38f},
               {1e38f, 1, 1.57079637f}};
  for (const auto& [y, x, angle] : cases) {
    float actual;
    ASSERT_EQ(Atan2_32f(&y, &x, &actual, 1), kelOk);
    EXPECT_EQ(bits(actual), bits(angle)) << y << ", " << x << ": " << actual;
  }
}

TEST(Arctangent, NansStayThemselves) {
  const float loud = std::bit_cast<float>(0x7F800123), quiet = std::bit_cast<float>(0xFFC00456);
  const float y[] = {loud, quiet, 1, 0, loud}, x[] = {1, loud, quiet, loud, 0};
  // A NaN in y wins over one in x. A signalling NaN only gains the quiet bit, so 0x7F800123
  // becomes 0x7FC00123, with sign and payload kept.
  const uint32_t expected[] = {0x7FC00123, 0xFFC00456, 0xFFC00456, 0x7FC00123, 0x7FC00123};
  float out[5];
  Atan2_32f(y, x, out, 5);
  for (int i = 0; i < 5; ++i) EXPECT_EQ(bits(out[i]), expected[i]) << i;
}

// The arithmetic for ordinary vectors, one at a time and with a branch for every case.
float plainAngle(float y, float x) {
  const float ay = std::abs(y), ax = std::abs(x);
  // Dividing the smaller size by the larger keeps t within -1 to 1. For y = 4, x = 3, t is -0.75,
  // its arctangent is about -0.6435, and adding pi / 2 gives 0.9273.
  const bool steep = ay >= ax;
  const float t = steep ? -ax / ay : ay / ax, s = t * t, q = s * s;
  // The even and odd powers of s are summed apart in steps of q. Results are compared by bits, so
  // the order of operations here matters.
  const float even = (((0.00271873176f * q + 0.0419345051f) * q + 0.10614863f) * q + 0.199919209f) * q + 1;
  const float odd = ((-0.0744441226f + -0.0155730704f * q) * q + -0.141975284f) * q + -0.333330423f;
  float angle = (odd * s + even) * t;
  if (steep) angle += 1.57079637f;
  if (x < 0) angle = 3.14159274f - angle;
  return y < 0 ? -angle : angle;
}

TEST(Arctangent, SameBitsAtEveryPlaceAndInEveryState) {
  constexpr int count = 4000;
  Image<float> y(count, 1), x(count, 1), expected(count, 1);
  y.randomize(1, -2, 2);
  x.randomize(2, -1, 1);
  for (int i = 0; i < count; i += 7) y.set(i, 0, std::ldexp(y.get(i, 0), i % 140 - 70));
  // These x are zero or subnormal, outside what plainAngle() covers, so their expected angles come
  // from the double atan2 instead.
  for (int i = 0; i < count; i += 41) x.set(i, 0, tiny * float(i));  // not ordinary, among others that are
  expected.fill([&](int i, int, int) {
    const float a = y.get(i, 0), b = x.get(i, 0);
    return i % 41 ? plainAngle(a, b) : float(std::atan2(double(a), double(b)));
  });
  // Checks the expected values themselves, so that a wrong coefficient in plainAngle() is noticed
  // here.
  for (int i = 0; i < count; ++i) {
    ASSERT_NEAR(expected.get(i, 0), std::atan2(double(y.get(i, 0)), double(x.get(i, 0))), 4e-7) << i;
  }

  constexpr uint32_t flushToZero = 0x8000, towardZero = 0x6000;
  // The expected bits were computed in the caller's usual state, so rounding and flushing set here
  // must not show in the results. State 0 masks no exceptions, so one raised under it would trap.
  for (const uint32_t state : {kExceptionMasks, kExceptionMasks | flushToZero | kSubnormalsAreZero | towardZero, 0u}) {
    for (int start = 0; start < 9; ++start) {
      Image<float> out(count - start, 1);
      const uint32_t before = floatingPointState();
      setFloatingPointState(state);
      const KelResult result = Atan2_32f(y.at(start), x.at(start), out.at(), count - start);
      const uint32_t after = floatingPointState();
      // Restored before any assertion, so that the test's own code does not run in the altered
      // state.
      setFloatingPointState(before);
      ASSERT_EQ(result, kelOk);
      EXPECT_EQ(after & ~0x20u, state);  // the precision flag is free
      for (int i = start; i < count; ++i) ASSERT_EQ(bits(out.get(i - start, 0)), bits(expected.get(i, 0))) << i;
    }
  }
  // Overwrites y, so it has to come after all other uses of y.
  Atan2_32f(y.at(), x.at(), y.at(), count);
  EXPECT_TRUE(test::same(expected, y)) << "in place";
}

TEST(Arctangent, Checks) {
  float f = 7;
  // The length is checked before the pointers: a null y with length 0 reports the size.
  EXPECT_EQ(Atan2_32f(nullptr, &f, &f, 0), kelErrSize);
  EXPECT_EQ(Atan2_32f(&f, nullptr, &f, 1), kelErrNullPtr);
  EXPECT_EQ(Atan2_32f(&f, &f, nullptr, 1), kelErrNullPtr);
  EXPECT_EQ(f, 7);
}

}  // namespace
}  // namespace kel

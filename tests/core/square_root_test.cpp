#include "core/square_root.h"

#include <xmmintrin.h>

#include <algorithm>
#include <bit>
#include <cmath>

#include "support/image.h"

namespace kel {
namespace {

// Which elements are exact and which refined is part of the result, so a scalar twin decides it anew:
// position by position, from the destination's address and the group's members.
float refined(float x) {
  const float r = _mm_cvtss_f32(_mm_rsqrt_ss(_mm_set_ss(x)));
  const float t = x * r;
  return ((t * r) - 3) * (t * -0.5f);
}

TEST(SquareRoot, ExactAndRefinedWhereTheyShouldBe) {
  for (int offset = 0; offset < 16; offset += 4) {
    for (int n = 1; n < 70; ++n) {
      test::Image<float> values(n, 1);
      values.randomize(uint32_t(n), 1e-3, 1e5);
      if (n % 3 == 0) values.set(n / 2, 0, n % 2 ? 0.0f : 1e-40f);  // makes its whole group exact
      test::Buffer out(4 * n, offset);
      float* const dst = out.as<float>();
      ASSERT_FALSE(SqrtKernel_32f(values.at(), dst, n));

      const int head = std::min(n, (16 - offset) / 4 % 4), groups = (n - head) / 16;
      for (int i = 0; i < n; ++i) {
        const int group = i < head ? groups : (i - head) / 16;
        bool exact = group >= groups;
        for (int j = 0; !exact && j < 16; ++j) exact = values.get(head + group * 16 + j, 0) < 1e-38f;
        const float x = values.get(i, 0);
        ASSERT_EQ(dst[i], exact ? std::sqrt(x) : refined(x)) << "element " << i << " of " << n << " at " << offset;
        ASSERT_NEAR(dst[i], std::sqrt(x), std::sqrt(x) * 5e-7f);
      }
    }
  }
}

TEST(SquareRoot, SpecialValues) {
  const float nan = std::nanf("7"), infinity = INFINITY;
  float values[] = {4, -1, nan, -0.0f, infinity};
  EXPECT_EQ(Sqrt_32f(values, values, 5), kelWarnSqrtNegative);
  EXPECT_EQ(values[0], 2);
  EXPECT_TRUE(std::isnan(values[1]));
  EXPECT_EQ(std::bit_cast<uint32_t>(values[2]), std::bit_cast<uint32_t>(nan));
  EXPECT_TRUE(values[3] == 0 && std::signbit(values[3]));
  EXPECT_EQ(values[4], infinity);
  EXPECT_EQ(Sqrt_32f(nullptr, values, 0), kelErrNullPtr);

  // A negative among many, also where the group is refined; NaN and -0 are none.
  alignas(16) float many[32];
  for (float& x : many) x = 9;
  many[20] = -0.0f;
  EXPECT_EQ(Sqrt_32f(many, many, 32), kelOk);
  many[20] = -2;
  EXPECT_EQ(Sqrt_32f(many, many, 32), kelWarnSqrtNegative);
}

TEST(SquareRoot, KeepsTheCallersFloatingPointState) {
  const unsigned before = _mm_getcsr();
  const unsigned state = (before & ~0x3Fu & ~_MM_MASK_INVALID) | _MM_ROUND_DOWN;  // would trap on an invalid root
  _mm_setcsr(state);
  float values[20] = {-1};
  SqrtKernel_32f(values, values, 20);
  const unsigned after = _mm_getcsr();
  _mm_setcsr(before);
  EXPECT_EQ(after & ~_MM_EXCEPT_INEXACT, state);
}

}  // namespace
}  // namespace kel

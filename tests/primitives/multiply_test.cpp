/*
 * Checks multiplication and division by a constant, for float images, float ranges and scaled
 * 16-bit images. The wanted values come from the same float arithmetic or from a table of worked
 * cases. Several calls are wrong in two ways at once, which fixes the order of the checks: null
 * pointer, then size, then division by zero.
 */
#include "primitives/multiply.h"

#include <bit>

#include "support/image.h"

namespace kel {
namespace {

using test::Image;

TEST(Multiply, Floats) {
  Image<float> image(5, 3, 1, {.gap = 1}), expected(5, 3);
  image.randomize(1);
  expected.fill([&](int x, int y, int) { return image.get(x, y) * 0.3f; });
  ASSERT_EQ(MulC_32f_C1R(image.at(), image.step, 0.3f, image.at(), image.step, image.size()), kelOk);
  EXPECT_TRUE(test::same(expected, image));
  EXPECT_EQ(MulC_32f_C1R(nullptr, 0, 1, nullptr, 0, {}), kelErrNullPtr);
  EXPECT_EQ(MulC_32f_C1R(image.at(), 0, 1, image.at(), 0, {1, 0}), kelErrSize);
}

TEST(Multiply, RangesInPlace) {
  float x[] = {3, -7, NAN, 11};
  EXPECT_EQ(DivC_32f_I(3, x, 2), kelOk);
  EXPECT_EQ(MulC_32f_I(1, x, 4), kelOk);
  // Division is done by multiplying with the reciprocal, and the results show it: -7 * (1 / 3.0f)
  // is about -2.3333335, while -7 / 3.0f would be about -2.3333333.
  EXPECT_EQ(x[0], 3 * (1 / 3.0f));
  EXPECT_EQ(x[1], -7 * (1 / 3.0f));
  EXPECT_EQ(DivC_32f_I(0, x, 3), kelErrDivByZero);
  EXPECT_EQ(DivC_32f_I(0, x, 0), kelErrSize);
  EXPECT_EQ(MulC_32f_I(0, nullptr, 0), kelErrNullPtr);
  // A factor of 0 must give +0 in every bit, although plain multiplication would give -0 for the
  // negative element and NaN for the NaN.
  EXPECT_EQ(MulC_32f_I(0, x + 1, 2), kelOk);
  EXPECT_EQ(std::bit_cast<uint32_t>(x[1]) | std::bit_cast<uint32_t>(x[2]), 0u);
  EXPECT_EQ(x[3], 11);
}

TEST(Multiply, ShortsAreRoundedAndSaturated) {
  const struct {
    int16_t x, value;
    int32_t scaleFactor;
    int16_t result;
  } cases[] = {
      {3, 1, 1, 2},
      {5, 1, 1, 2},
      {-1, 1, 1, 0},
      {-3, 1, 1, -2},
      {7, -3, 3, -3},
      {-20, 4, 0, -80},
      {9000, 4, 0, 32767},
      {-9000, 4, 0, -32768},
      {-32768, -32768, 15, 32767},
      {3, 5, -4, 240},
      {-1, 1, -15, -32768},
      {1, 1, -14, 16384},
      {1, 1, -15, 32767},
      {0, 1, INT32_MIN, 0},
      {1, -1, INT32_MIN, -32768},
      {-32768, -32768, 30, 1},
      {-32768, -32768, 31, 0},
      {-32768, 32767, INT32_MAX, 0},
  };
  // The result is x * value / 2^scaleFactor, with ties to even, then saturated. So 3 / 2 = 1.5
  // gives 2, 5 / 2 = 2.5 gives 2, and 2^30 / 2^15 = 32768 becomes 32767.
  for (const auto& c : cases) {
    Image<int16_t> src(2, 2), dst(2, 2, 1, {.gap = 3}), expected(2, 2);
    src.fill([&](int, int, int) { return c.x; });
    expected.fill([&](int, int, int) { return c.result; });
    ASSERT_EQ(MulC_16s_C1RSfs(src.at(), src.step, c.value, dst.at(), dst.step, src.size(), c.scaleFactor), kelOk);
    EXPECT_TRUE(test::same(expected, dst)) << c.x << " times " << c.value << " scaled by " << c.scaleFactor;
  }
}

}  // namespace
}  // namespace kel

/*
 * Checks the functions that reduce three-channel gradients to one gray channel by the largest
 * value, the sum or mean, or the root of the mean square. The formulas in expected give the
 * results for random images of many widths, out of place and in place. 16-bit roots are also
 * compared exactly, by way of the library's own root. The remaining tests cover the sign of zero
 * and the order of the argument checks.
 */
#include <algorithm>
#include <limits>

#include "core/square_root.h"
#include "kelcv.h"
#include "support/image.h"

namespace kel::filters {
namespace {

using test::Image;

template <class T> double expected(const T* pixel, KelNormKind norm) {
  const double a = double(pixel[0]), b = double(pixel[1]), c = double(pixel[2]);
  if (norm == kelNormL2) return std::sqrt((a * a + b * b + c * c) / 3);
  // Floats may be negative, so their magnitudes count, and kelNormL1 is their sum, not divided by
  // 3 as for integers.
  if (std::is_same_v<T, float>) {
    const double x = std::abs(a), y = std::abs(b), z = std::abs(c);
    return norm == kelNormInf ? std::max({x, y, z}) : x + y + z;
  }
  if (norm == kelNormInf) return std::max({a, b, c});
  // 5461 / 16384 is slightly less than a third: three values of 65535 give 65531, not 65535.
  // Adding 8192 before the cut rounds to the nearest.
  return sizeof(T) == 1 ? std::rint((a + b + c) / 3) : std::floor(((a + b + c) * 5461 + 8192) / 16384);
}

template <class T> void check(KelResult (*reduce)(const T*, int, T*, int, KelSize, KelNormKind)) {
  const double most = sizeof(T) == 4 ? 1000 : double(std::numeric_limits<T>::max());
  for (const KelNormKind norm : {kelNormInf, kelNormL1, kelNormL2}) {
    // Integers are off by one at most where a root is estimated, and floats in their last bits.
    const double tolerance = sizeof(T) == 4 ? 2e-3 : sizeof(T) == 2 && norm == kelNormL2 ? 1 : 0;
    for (const int width : {1, 2, 3, 7, 8, 15, 16, 17, 33, 255, 256, 257, 600}) {
      Image<T> image(width, 3, 3, {.gap = int(sizeof(T)), .shift = width % 5}), gray(width, 3), result(width, 3);
      // Odd widths draw from the full range, even ones only up to a quarter of it.
      image.randomize(uint32_t(width), sizeof(T) == 4 ? -most : 0, width % 2 ? most : most / 4);
      result.fill([&](int x, int y, int) {
        const T pixel[] = {image.get(x, y, 0), image.get(x, y, 1), image.get(x, y, 2)};
        const double value = expected(pixel, norm);
        return std::is_integral_v<T> ? std::rint(value) : value;
      });
      ASSERT_EQ(reduce(image.at(), image.step, gray.at(), gray.step, gray.size(), norm), kelOk);
      ASSERT_TRUE(test::same(result, gray, tolerance)) << "norm " << norm << ", width " << width;
      // The gray image may replace the first third of each row.
      ASSERT_EQ(reduce(image.at(), image.step, image.at(), image.step, gray.size(), norm), kelOk);
      // The gray pixels now lie side by side at the start of each row, with what is left of the
      // colours behind them.
      for (int y = 0; y < 3; ++y) std::memcpy(gray.at(0, y), image.at(0, y), size_t(width) * sizeof(T));
      ASSERT_TRUE(test::same(result, gray, tolerance)) << "norm " << norm << ", width " << width << ", in place";
    }
  }
}

TEST(ColourGradient, Norms) {
  check(keliGradientColorToGray_8u_C3C1R);
  check(keliGradientColorToGray_16u_C3C1R);
  check(keliGradientColorToGray_32f_C3C1R);
}

TEST(ColourGradient, BlackHasNoSign) {
  const float black[] = {0, -0.0f, 0};
  for (const KelNormKind norm : {kelNormInf, kelNormL1, kelNormL2}) {
    float gray = 1;
    keliGradientColorToGray_32f_C3C1R(black, 12, &gray, 4, {1, 1}, norm);
    // -0.0f == 0 is true as well, so the sign has to be tested separately.
    EXPECT_TRUE(gray == 0 && !std::signbit(gray)) << norm;
  }
}

// 16-bit pixels go through the library's root in blocks of 256, whose last bits decide ties.
TEST(ColourGradient, RootsOfWordsToTheBit) {
  Image<uint16_t> image(700, 1, 3), gray(700, 1), result(700, 1);
  // The last value is the smallest whose three squares exceed 31 bits.
  for (const auto& [least, most] : {std::pair{0, 65535}, {0, 20000}, {26755, 26755}}) {
    image.randomize(uint32_t(most), least, most);
    alignas(64) float block[256];
    for (int x = 0; x < 700; ++x) {
      const double a = image.get(x, 0, 0), b = image.get(x, 0, 1), c = image.get(x, 0, 2);
      block[x % 256] = float(a * a + b * b + c * c) * 0.33333334f;
      // 700 pixels make two full blocks and one of 188, and the kernel must get the same lengths
      // here.
      if (x % 256 == 255 || x == 699) {
        SqrtKernel_32f(block, block, x % 256 + 1);
        for (int i = 0; i <= x % 256; ++i) result.set(x / 256 * 256 + i, 0, uint16_t(std::rint(block[i])));
      }
    }
    ASSERT_EQ(keliGradientColorToGray_16u_C3C1R(image.at(), image.step, gray.at(), gray.step, gray.size(), kelNormL2),
              kelOk);
    EXPECT_TRUE(test::same(result, gray));
  }
}

TEST(ColourGradient, ChecksInOrder) {
  uint16_t in[12] = {}, out[4];
  const auto reduce = keliGradientColorToGray_16u_C3C1R;
  EXPECT_EQ(reduce(in, 0, nullptr, 0, {0, 1}, 3), kelErrNullPtr);
  EXPECT_EQ(reduce(nullptr, 0, out, 0, {0, 1}, 3), kelErrNullPtr);
  EXPECT_EQ(reduce(in, 0, out, 0, {0, 1}, 3), kelErrSize);
  EXPECT_EQ(reduce(in, 22, out, 8, {4, 1}, 3), kelErrStep);
  EXPECT_EQ(reduce(in, 24, out, 6, {4, 1}, 3), kelErrStep);
  // 6 * 2^30 is 6442450944; cut to 32 signed bits it would be negative, and a step of 24 would
  // seem long enough.
  EXPECT_EQ(reduce(in, 24, out, 8, {1 << 30, 1}, 3), kelErrStep);  // 6 * width has more than 32 bits
  // 25 bytes are enough for four pixels but not a multiple of the two bytes of a value. The norm 3
  // is wrong in all calls so far and is reported only once the steps are right.
  EXPECT_EQ(reduce(in, 25, out, 8, {4, 1}, 3), kelErrStepMultiple);
  EXPECT_EQ(reduce(in, 24, out, 9, {4, 1}, 3), kelErrStepMultiple);
  EXPECT_EQ(reduce(in, 24, out, 8, {4, 1}, 3), kelErrBadArg);
  EXPECT_EQ(reduce(in, 24, out, 8, {4, 1}, -1), kelErrBadArg);
}

}  // namespace
}  // namespace kel::filters

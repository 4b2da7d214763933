/*
 * Tests the Euclidean distance from each pixel to the nearest zero pixel, computed in a work
 * buffer whose size the caller asks for beforehand. Smaller images are compared with a search
 * through all zero pixels. Long lines and wide rows use patterns whose answer follows from one or
 * a few candidates, and they reach squares beyond 32 bit integers and beyond the digits of a
 * float. The last test fixes the buffer size for one image and the order of the argument checks.
 */
#include <algorithm>

#include "kelcv/distance.h"
#include "support/image.h"
#include "support/traps.h"

namespace kel::distance {
namespace {

using test::Image;

int bufferSize(KelSize size) {
  int bytes = -1;
  EXPECT_EQ(keliTrueDistanceTransformGetBufferSize_8u32f_C1R(size, &bytes), kelOk);
  return bytes;
}

TEST(Euclidean, NearestZeroPixel) {
  uint32_t seed = 0;
  for (const auto& [width, height] :
       {std::pair{1, 1}, {1, 9}, {9, 1}, {2, 3}, {5, 8}, {17, 6}, {40, 33}, {90, 7}, {130, 90}, {16, 400}}) {
    for (const uint32_t rarity : {2, 10, 100, 100000}) {
      Image<uint8_t> source(width, height, 1, {.gap = int(seed % 3)});
      Image<float> out(width, height, 1, {.gap = int(seed % 2) * 4, .shift = int(seed % 4)}), expected(width, height);
      std::mt19937 random(++seed);
      source.fill([&](int x, int, int) { return random() % rarity ? 1 + x : 0; });
      // At least one pixel is zero, so the search below always finds something and its starting
      // value of 1 << 30 never becomes a result.
      source.set(width / 2, height / 3, 0);
      expected.fill([&](int x, int y, int) {
        int nearest = 1 << 30;
        for (int v = 0; v < source.height; ++v) {
          for (int u = 0; u < source.width; ++u) {
            if (!source.get(u, v)) nearest = std::min(nearest, (u - x) * (u - x) + (v - y) * (v - y));
          }
        }
        return std::sqrt(double(nearest));
      });
      test::Buffer buffer(bufferSize(out.size()), width % 16);
      const test::Traps traps;
      ASSERT_EQ(
          keliTrueDistanceTransform_8u32f_C1R(source.at(), source.step, out.at(), out.step, out.size(), buffer.data()),
          kelOk);
      ASSERT_TRUE(test::same(expected, out, 1e-4)) << width << " x " << height << ", one zero pixel in " << rarity;
    }
  }
}

// Nothing is near, and the square of the largest distance in a long image does not fit 32 bits.
TEST(Euclidean, FarAway) {
  Image<uint8_t> source(3, 2);
  Image<float> out(3, 2);
  source.fill([](int, int, int) { return 1; });
  test::Buffer buffer(bufferSize({3, 2}));
  EXPECT_EQ(keliTrueDistanceTransform_8u32f_C1R(source.at(), 3, out.at(), 12, {3, 2}, buffer.data()), kelOk);
  // Without a zero pixel the result is the square root of FLT_MAX, about 1.8446743e19, and not
  // FLT_MAX itself.
  EXPECT_NEAR(out.get(2, 1), 1.8446743e19, 1e14);

  constexpr int length = 70000;
  for (const bool upright : {false, true}) {
    const KelSize size = upright ? KelSize{1, length} : KelSize{length, 1};
    Image<uint8_t> line(size.width, size.height);
    Image<float> distances(size.width, size.height);
    // Only the first pixel is zero, so the last one is 69999 away. The square of that is
    // 4899860001, more than the 4294967295 that 32 bits hold.
    line.fill([](int x, int y, int) { return x + y > 0; });
    test::Buffer work(bufferSize(size));
    EXPECT_EQ(
        keliTrueDistanceTransform_8u32f_C1R(line.at(), line.step, distances.at(), distances.step, size, work.data()),
        kelOk);
    EXPECT_NEAR(distances.get(size.width - 1, size.height - 1), length - 1, 0.1);
  }
}

// Squares of far columns have more digits than a float. Zero pixels lie in the first and in the second row by turns.
TEST(Euclidean, AlongWideRows) {
  for (const auto& [width, apart] : {std::pair{5000, 1}, {5000, 7}, {300001, 50}}) {
    Image<uint8_t> source(width, 2);
    Image<float> out(width, 2), expected(width, 2);
    // Every `apart` columns there is one zero pixel. With 7, columns 0 and 14 have it in row 0,
    // columns 7 and 21 in row 1.
    source.fill([apart = apart](int x, int y, int) { return x % apart != 0 || x / apart % 2 != y; });
    expected.fill([apart = apart, last = (width - 1) / apart](int x, int y, int) {
      double nearest = 1e9;
      // Zeros farther off can't be nearest, so four candidates around x are enough, less at the
      // ends. For x = 10 and 7 apart these are columns 0, 7, 14 and 21, and i % 2 is the row of
      // each.
      for (int i = std::max(x / apart - 1, 0); i <= std::min(x / apart + 2, last); ++i)
        nearest = std::min(nearest, std::hypot(x - i * apart, y - i % 2));
      return nearest;
    });
    test::Buffer buffer(bufferSize(out.size()));
    ASSERT_EQ(
        keliTrueDistanceTransform_8u32f_C1R(source.at(), source.step, out.at(), out.step, out.size(), buffer.data()),
        kelOk);
    EXPECT_TRUE(test::same(expected, out, 1e-4)) << width << " wide";
  }
}

TEST(Euclidean, SizesAndChecks) {
  EXPECT_EQ(bufferSize({10, 10}), 828);
  int bytes = -1;
  EXPECT_EQ(keliTrueDistanceTransformGetBufferSize_8u32f_C1R({0, 1}, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliTrueDistanceTransformGetBufferSize_8u32f_C1R({0, 1}, &bytes), kelErrSize);
  EXPECT_EQ(keliTrueDistanceTransformGetBufferSize_8u32f_C1R({1 << 26, 1}, &bytes), kelErrSizeTooLarge);
  // Failed queries leave the caller's number as it was.
  EXPECT_EQ(bytes, -1);

  const uint8_t source[64] = {};
  float out[64];
  uint8_t buffer[2000];
  const auto run = keliTrueDistanceTransform_8u32f_C1R;
  EXPECT_EQ(run(source, 5, out, 20, {0, 2}, nullptr), kelErrNullPtr);
  EXPECT_EQ(run(source, 4, out, 20, {5, 0}, buffer), kelErrSize);
  EXPECT_EQ(run(source, 4, out, 22, {5, 2}, buffer), kelErrStep);
  EXPECT_EQ(run(source, 5, out, 22, {5, 2}, buffer), kelErrStepMultiple);
  // Four times this width is 4 in 32 bits.
  EXPECT_EQ(run(source, INT32_MAX, out, 4, {0x40000001, 1}, buffer), kelErrStep);
}

}  // namespace
}  // namespace kel::distance

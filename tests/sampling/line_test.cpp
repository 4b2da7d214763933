/*
 * Compares the line samplers, for bytes, 16-bit integers and floats with one and three channels,
 * with a slow twin that works out each pixel in integers, and pins which error is returned when
 * several arguments are wrong at once.
 */
#include <algorithm>
#include <cstdlib>

#include "kelcv.h"
#include "support/image.h"

namespace kel::sampling {
namespace {

using test::Image;

template <class T, class Read> void checkAllLines(Read read, int channels) {
  Image<T> src(6, 5, channels, {.gap = 4});
  // The largest value is 100 + 28 + 5 = 133, which fits into a byte, and no two samples are equal,
  // so a wrong pixel or channel shows.
  src.fill([](int x, int y, int c) { return 50 * c + 7 * y + x; });
  // Every start in a 6 x 5 image meets every end, the start itself included.
  for (int i = 0; i < 30 * 30; ++i) {
    const KelPoint a{i % 6, i / 6 % 5}, b{i / 30 % 6, i / 180};
    const int dx = std::abs(b.x - a.x), dy = std::abs(b.y - a.y), right = b.x < a.x ? -1 : 1, down = b.y < a.y ? -1 : 1;
    Image<T> expected(std::max(dx, dy) + 1, 1, channels), out(expected.width, 1, channels);
    expected.fill([&](int k, int, int c) {
      // Halfway between two pixels, the one nearer to the first point is taken.
      const bool steep = dy >= dx;
      const int longer = std::max(dx, dy), shorter = std::min(dx, dy);
      // From (0, 0) to (4, 2), k = 1 gives (4 + 3) / 8 = 0 and k = 3 gives (12 + 3) / 8 = 1, so
      // 0.5 and 1.5 go down. A line of one point has no longer side to divide by.
      const int aside = longer == 0 ? 0 : (2 * k * shorter + longer - 1) / (2 * longer);
      return src.get(a.x + right * (steep ? aside : k), a.y + down * (steep ? k : aside), c);
    });
    ASSERT_EQ(read(src.at(), src.step, src.size(), out.at(), a, b), kelOk);
    ASSERT_TRUE(test::same(expected, out)) << a.x << ", " << a.y << " to " << b.x << ", " << b.y;
  }
}

TEST(Line, TakesTheNearestPixels) {
  checkAllLines<uint8_t>(keliSampleLine_8u_C1R, 1);
  checkAllLines<uint8_t>(keliSampleLine_8u_C3R, 3);
  checkAllLines<uint16_t>(keliSampleLine_16u_C1R, 1);
  checkAllLines<uint16_t>(keliSampleLine_16u_C3R, 3);
  checkAllLines<float>(keliSampleLine_32f_C1R, 1);
  checkAllLines<float>(keliSampleLine_32f_C3R, 3);
}

TEST(Line, ChecksItsArguments) {
  uint16_t image[12] = {}, out[4];
  const auto read = [&](int step, KelSize size, KelPoint a, KelPoint b) {
    return keliSampleLine_16u_C3R(image, step, size, out, a, b);
  };
  EXPECT_EQ(keliSampleLine_16u_C3R(image, 0, {0, 0}, nullptr, {}, {}), kelErrNullPtr);
  EXPECT_EQ(read(0, {2, 0}, {}, {}), kelErrSize);
  EXPECT_EQ(read(11, {2, 2}, {}, {}), kelErrStep);
  // 13 bytes hold two pixels of six, but are no multiple of a 16-bit value. The point outside must
  // not be reported first.
  EXPECT_EQ(read(13, {2, 2}, {2, 0}, {}), kelErrStepMultiple);
  for (const KelPoint outside : {KelPoint{2, 0}, {0, 2}, {-1, 0}, {0, -1}}) {
    EXPECT_EQ(read(12, {2, 2}, outside, {}), kelErrOutOfRange);
    EXPECT_EQ(read(12, {2, 2}, {}, outside), kelErrOutOfRange);
  }
}

}  // namespace
}  // namespace kel::sampling

/*
 * Checks that small regions of similar pixels are overwritten with the speckle value. For random
 * images the expected result comes from a plain flood fill over an untouched copy, since the
 * library function works in place. The values are few, so that regions form, and include the
 * extremes of each type. A second test pins the error codes and the buffer size.
 */
#include "kelcv/segmentation.h"
#include "segmentation/regions/region.h"
#include "support/image.h"

namespace kel::segmentation {
namespace {

using test::Buffer;
using test::Image;

int bufferSize(KelSize size) {
  int bytes = 0;
  EXPECT_EQ(keliMarkSpecklesGetBufferSize(size, kelType8u, 1, &bytes), kelOk);
  return bytes;
}

template <class T> void compare(auto mark, std::vector<T> values) {
  std::mt19937 random(1);
  for (int i = 0; i < (test::kSanitized ? 50 : 400); ++i) {
    // Steps are never checked: odd ones work.
    Image<T> image(1 + int(random() % 30), 1 + int(random() % 12), 1, {.gap = i % 4});
    Image<T> before(image.width, image.height), expected(image.width, image.height);
    // Between two and all of the values are used; fewer values make larger regions.
    const size_t count = 2 + random() % (values.size() - 1);
    image.fill([&](int, int, int) { return values[random() % count]; });
    before.copyFrom(image);
    expected.copyFrom(image);
    const T speckle = values[random() % values.size()], tolerance = values[random() % values.size()];
    const int largest = int(random() % 7);

    std::vector<bool> taken(size_t(image.width * image.height));
    for (int y = 0; y < image.height; ++y) {
      for (int x = 0; x < image.width; ++x) {
        if (taken[size_t(y * image.width + x)] || before.get(x, y) == speckle) continue;
        const auto joins = [&](int px, int py, int fromX, int fromY) {
          // Neighbours are compared with each other, not with the seed: at tolerance 3 the row 10,
          // 11, 14 is one region although its ends differ by 4. A NaN fails the comparison, so
          // such a pixel stays a region of its own.
          const T a = before.get(px, py), b = before.get(fromX, fromY);
          return a != speckle && std::abs(a - b) <= tolerance;
        };
        const auto region = test::plainRegion(image.size(), {x, y}, false, taken, joins);
        // A largest size of 0 changes nothing, as a region has at least its seed.
        for (const KelPoint p : region)
          if (int(region.size()) <= largest) expected.set(p.x, p.y, speckle);
      }
    }
    // The size asked for 8u serves the wider types too.
    Buffer buffer(bufferSize(image.size()), i % 9 - 1);
    ASSERT_EQ(mark(image.at(), image.step, image.size(), speckle, largest, tolerance, kelNormL1, buffer.data()), kelOk);
    ASSERT_TRUE(test::same(expected, image)) << "speckle " << +speckle << ", tolerance " << +tolerance;
  }
}

TEST(Speckles, BecomeOneValue) {
  compare<uint8_t>(keliMarkSpeckles_8u_C1IR, {10, 11, 14, 200, 3, 0, 255});
  compare<uint16_t>(keliMarkSpeckles_16u_C1IR, {10, 11, 14, 2000, 3, 0, 65535});
  compare<int16_t>(keliMarkSpeckles_16s_C1IR, {10, 11, 14, -2000, 3, -32768, 32767});
  compare<float>(keliMarkSpeckles_32f_C1IR, {10, 11.5f, 1.5f, std::nanf(""), 3e38f, -2e38f});
}

TEST(Speckles, RefuseWhatTheyCannotDo) {
  uint8_t image[4] = {}, buffer[200];
  int bytes;
  EXPECT_EQ(keliMarkSpeckles_8u_C1IR(image, 0, {0, 0}, 1, 1, 1, 0, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliMarkSpeckles_8u_C1IR(image, 0, {2, 0}, 1, 1, 1, 0, buffer), kelErrSize);
  EXPECT_EQ(keliMarkSpeckles_8u_C1IR(image, 0, {2, 2}, 1, 1, 1, kelNormInf, buffer), kelErrNorm);
  EXPECT_EQ(keliMarkSpecklesGetBufferSize({2, 2}, kelType32s, 3, &bytes), kelErrDataType);
  EXPECT_EQ(keliMarkSpecklesGetBufferSize({2, 2}, kelType32f, 3, &bytes), kelErrChannels);
  // At 13 bytes a pixel, as the next check has it, 400 million pixels need more than an int can
  // hold.
  EXPECT_EQ(keliMarkSpecklesGetBufferSize({20000, 20000}, kelType8u, 1, &bytes), kelErrSizeTooLarge);
  EXPECT_EQ(bufferSize({5, 3}), 13 * 15 + 64);
}

}  // namespace
}  // namespace kel::segmentation

/*
 * Checks how border words are validated, how an index outside the image is mapped back to a pixel,
 * and how a rectangle that reaches over the edges is filled. Indices and pixels are compared with
 * plain reference versions from the test support code.
 */
#include "core/border.h"

#include "core/extend.h"
#include "support/border.h"

namespace kel {
namespace {

using test::Image;

TEST(Border, AcceptedWords) {
  for (const int word : {240, 6, 1, 3, 17, 241, 246}) EXPECT_TRUE(isFilterBorder(word)) << word;
  for (const int word : {0, 2, 4, 5, 16, 192, 256, 255, -15, 257}) EXPECT_FALSE(isFilterBorder(word)) << word;
  for (const int word : {5, 259, 4086, 240}) EXPECT_TRUE(isMorphologyBorder(word)) << word;
  for (const int word : {2, 4096, 4097, 0, -1}) EXPECT_FALSE(isMorphologyBorder(word)) << word;
  // 259 is 256 + 3 and folds to 16 + 3. In 4086, or 0xff6, both groups of flags are set and merge
  // into 0xf6.
  EXPECT_EQ(foldSideFlags(259), 19);
  EXPECT_EQ(foldSideFlags(4086), 246);
}

TEST(Border, IndexFollowsTheRuleStepByStep) {
  for (int n = 1; n <= 6; ++n) {
    for (const int kind : {kelBorderReplicate, kelBorderMirror, kelBorderConst}) {
      for (int sides = 0; sides < 4; ++sides) {
        // Goes several image lengths past both ends, so repeated reflections are covered, also for
        // a single pixel.
        for (int i = -20; i < 26; ++i) {
          const int plain = test::plainBorderIndex(i, n, kind, sides & 1, sides & 2);
          ASSERT_EQ(borderIndex(i, n, kind, sides & 1, sides & 2), plain == test::kNoPixel ? kBorderValue : plain)
              << "index " << i << " of " << n << ", kind " << kind << ", sides in memory " << sides;
        }
      }
    }
  }
  // Expected results for indices -2 to 4 of three pixels. Wrapping takes -1 to 2, while the other
  // kind repeats the edge and takes it to 0.
  const int wrapped[] = {1, 2, 0, 1, 2, 0, 1}, edgeTwice[] = {1, 0, 0, 1, 2, 2, 1};
  for (int i = 0; i < 7; ++i) {
    EXPECT_EQ(borderIndex(i - 2, 3, kelBorderWrap, false, false), wrapped[i]);
    EXPECT_EQ(borderIndex(i - 2, 3, kelBorderMirrorEdge, false, false), edgeTwice[i]);
  }
}

// Any rectangle of the continued image, for filters that need a piece of it.
TEST(Border, ExtendImageMakesAnyRectangle) {
  Image<uint16_t> image(11, 10, 3, {.gap = 5});
  image.randomize(1);
  const uint16_t value[3] = {1, 2, 3};
  // Leaves three real pixels around the region on every side, which borders read from memory need.
  const KelRect region{3, 3, 5, 4};
  for (const int border : {1, 3, 6, 240, 1 | 16, 3 | 64, 6 | 128, 3 | 32, 6 | 16 | 64}) {
    for (int left = -3; left < 8; ++left) {
      for (int top = -3; top < 6; ++top) {
        // Cuts the rectangle off three pixels past the region's right and lower edges. Some
        // rectangles lie wholly outside it.
        const int width = std::min(4, 8 - left), height = std::min(3, 7 - top);
        Image<uint16_t> expected(width, height, 3), actual(width, height, 3, {.gap = 3});
        expected.fill([&](int x, int y, int c) {
          return test::borderedPixel(image, region, border, value, left + x, top + y, c);
        });
        extendImage<6>({{reinterpret_cast<const uint8_t*>(image.at(region.x, region.y)), image.step},
                        region.width,
                        region.height,
                        Border(border),
                        value},
                       left, top, {width, height}, {reinterpret_cast<uint8_t*>(actual.at()), actual.step});
        ASSERT_TRUE(test::same(expected, actual)) << "border " << border << " at " << left << ", " << top;
      }
    }
  }
}

}  // namespace
}  // namespace kel

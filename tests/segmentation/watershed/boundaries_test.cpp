/*
 * Checks the drawing of borders between labelled segments, in place and in raster order. Small
 * images written as strings show the expected results for four and eight neighbours, and larger
 * random ones are compared with a plain loop. In both, a pixel turns into border if a neighbour to
 * the left or above has another label and is not border itself, so borders drawn earlier affect
 * later pixels.
 */
#include <algorithm>
#include <string>

#include "kelcv/segmentation.h"
#include "support/image.h"

namespace kel::segmentation {
namespace {

using test::Image;

// Borders are x.
TEST(Boundaries, LieOnTheLaterSide) {
  // The strings hold the rows one after the other. In "abbb" at width 2 both pixels next to the a
  // become x; the last b then sees only borders beside and above it, and turns into x only when
  // its diagonal neighbour a counts.
  struct Case {
    int width;
    std::string labels, beside, around;  // with four neighbours, with eight
  } const cases[] = {
      {5, "aabbc", "aaxbx", "aaxbx"},
      {1, "aabb", "aaxb", "aaxb"},
      {2, "abbb", "axxb", "axxx"},
      {2, "aabb", "aaxx", "aaxx"},
      {3, "ababababa", "axaxaxaxa", "axaxaxaxa"},
      {3, "axbaxbccc", "axbaxbxcx", "axbaxbxxx"},
  };
  for (const Case& c : cases) {
    const int height = int(c.labels.size()) / c.width;
    for (const KelNormKind norm : {kelNormL1, kelNormInf}) {
      const std::string& after = norm == kelNormL1 ? c.beside : c.around;
      Image<uint8_t> bytes(c.width, height);
      Image<uint16_t> words(c.width, height, 1, {.gap = 2, .shift = 1});
      bytes.fill([&](int x, int y, int) { return c.labels[size_t(y * c.width + x)]; });
      // Words differ in their high byte alone, so a comparison of low bytes would find no border.
      words.fill([&](int x, int y, int) { return 256 * bytes.get(x, y); });
      EXPECT_EQ(keliBoundSegments_8u_C1IR(bytes.at(), bytes.step, bytes.size(), 'x', norm), kelOk);
      EXPECT_EQ(keliBoundSegments_16u_C1IR(words.at(), words.step, words.size(), 256 * 'x', norm), kelOk);
      std::string fromBytes, fromWords;
      for (int i = 0; i < c.width * height; ++i) {
        fromBytes += char(bytes.get(i % c.width, i / c.width));
        fromWords += char(words.get(i % c.width, i / c.width) / 256);
      }
      EXPECT_EQ(fromBytes, after) << c.labels << ", norm " << norm;
      EXPECT_EQ(fromWords, after) << c.labels << ", norm " << norm;
    }
  }
}

// Every pixel is compared with the ones before it as they now are.
template <class T> void plainBoundaries(Image<T>& labels, T border, int reach) {
  for (int y = 0; y < labels.height; ++y) {
    for (int x = 0; x < labels.width; ++x) {
      const T label = labels.get(x, y);
      const auto parts = [&](int px, int py) {
        return px >= 0 && px < labels.width && py >= 0 && labels.get(px, py) != border && labels.get(px, py) != label;
      };
      // With a reach of 0 both diagonal positions fall on the pixel above, which leaves the
      // four-neighbour rule.
      if (parts(x - 1, y) || parts(x - reach, y - 1) || parts(x, y - 1) || parts(x + reach, y - 1))
        labels.set(x, y, border);
    }
  }
}

template <class T> void compareWithPlainBoundaries(auto bound) {
  std::mt19937 random(1);
  for (int i = 0; i < 200; ++i) {
    Image<T> labels(30 + i % 40, 5, 1, {.gap = i % 3 * int(sizeof(T))}), expected(labels.width, labels.height);
    T label = 1;
    // With a run of 1 a new label is drawn at each pixel, otherwise at about one in 25.
    const unsigned run = i % 5 ? 25 : 1;  // pixels, more or less
    labels.fill([&](int, int, int) { return label = random() % run ? label : T(1 + random() % 3); });
    // Row y becomes row 0 shifted right by y. Row 0 is rewritten with itself, so it is still
    // intact when later rows read it.
    if (i % 2) labels.fill([&](int x, int y, int) { return labels.get(std::max(x - y, 0), 0); });  // slanting
    expected.copyFrom(labels);
    // Label 3 is also the border, so the images hold border pixels from the start. Slant and norm
    // depend on different bits of i, which gives all four combinations.
    plainBoundaries<T>(expected, 3, i % 4 < 2);
    ASSERT_EQ(bound(labels.at(), labels.step, labels.size(), 3, i % 4 < 2 ? kelNormInf : kelNormL1), kelOk);
    ASSERT_TRUE(test::same(expected, labels));
  }
}
TEST(Boundaries, AreThePlainOnesForWideAndNarrowSegments) {
  compareWithPlainBoundaries<uint8_t>(keliBoundSegments_8u_C1IR);
  compareWithPlainBoundaries<uint16_t>(keliBoundSegments_16u_C1IR);
}

TEST(Boundaries, RefuseWhatTheyCannotDo) {
  uint16_t labels[4] = {};
  // The norm is wrong here too, but null, size and step errors are reported before it.
  EXPECT_EQ(keliBoundSegments_16u_C1IR(nullptr, 0, {0, 0}, 9, 2), kelErrNullPtr);
  EXPECT_EQ(keliBoundSegments_16u_C1IR(labels, 0, {2, 0}, 9, 2), kelErrSize);
  EXPECT_EQ(keliBoundSegments_16u_C1IR(labels, 3, {2, 2}, 9, 2), kelErrStep);
  EXPECT_EQ(keliBoundSegments_16u_C1IR(labels, 5, {2, 2}, 9, 2), kelErrStepMultiple);
  EXPECT_EQ(keliBoundSegments_16u_C1IR(labels, 4, {2, 2}, 9, kelNormL2), kelErrBadArg);
  EXPECT_EQ(keliBoundSegments_16u_C1IR(labels, 4, {2, 2}, 9, -1), kelErrBadArg);
}

}  // namespace
}  // namespace kel::segmentation

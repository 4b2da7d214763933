/*
 * Tests chamfer transforms, which give each pixel the cost of the cheapest chain of weighted steps
 * to a zero pixel. Integer results must equal those of shortestWays, which repeats its passes
 * until nothing improves and so depends on no scan order. Float sums depend on the order of
 * additions, so inOrder rebuilds that order for a comparison without tolerance, while shortestWays
 * serves with a tolerance for other weights and small regions. scatter makes the random sources
 * for these tests. The last tests fix the predefined weights and the order of the argument checks.
 */
#include <algorithm>
#include <cfloat>
#include <limits>
#include <vector>

#include "kelcv/distance.h"
#include "support/image.h"
#include "support/traps.h"

namespace kel::distance {
namespace {

using test::Image;

template <class D, class Step> using Transform = KelResult(const uint8_t*, int, D*, int, KelSize, const Step*);

// The shortest way by its definition: try every step from everywhere until no distance gets shorter.
template <class D, class Step>
void shortestWays(const Image<uint8_t>& source, Image<D>& out, const std::vector<Step>& steps) {
  using T = std::conditional_t<std::is_same_v<D, float>, double, int64_t>;
  // The sums are kept in a wider type than D, so they can't wrap, and a way that isn't below the
  // largest D is dropped. For bytes, 250 + 7 = 257 is not less than 255, so the pixel stays at
  // 255.
  const T farthest = T(std::numeric_limits<D>::max());
  std::vector<T> distance(size_t(out.width * out.height));
  const auto at = [&](int x, int y) -> T& { return distance[size_t(y * out.width + x)]; };
  out.fill([&](int x, int y, int) { return D(at(x, y) = source.get(x, y) ? farthest : 0); });
  // Distances only ever fall and the weights are positive, so the passes come to an end.
  for (bool shorter = true; shorter;) {
    shorter = false;
    for (int y = 0; y < out.height; ++y) {
      for (int x = 0; x < out.width; ++x) {
        for (int v = std::max(y - 2, 0); v <= std::min(y + 2, out.height - 1); ++v) {
          for (int u = std::max(x - 2, 0); u <= std::min(x + 2, out.width - 1); ++u) {
            const int dx = std::abs(u - x), dy = std::abs(v - y);
            // Index of the weight: 0 for a straight step, 1 for a diagonal, 2 for a knight's step
            // such as (2, 1). Anything else, also (0, 0) and (2, 0), gets 9 and is skipped below,
            // as are knight's steps when just two weights are given.
            const size_t step = dx + dy == 1 ? 0 : dx * dy == 1 ? 1 : dx * dy == 2 ? 2 : 9;
            if (step >= steps.size()) continue;
            const T way = at(u, v) + T(steps[step]);
            if (way < at(x, y)) at(x, y) = way, shorter = true;
          }
        }
      }
    }
  }
  out.fill([&](int x, int y, int) { return D(at(x, y)); });
}

// Few zero pixels, and sometimes none.
void scatter(Image<uint8_t>& image, uint32_t seed) {
  image.randomize(seed);
  // The seed chooses how rare zeros are: seed 2 makes one pixel in 60 zero, seed 3 every second
  // one on average.
  const int rarity[] = {300, 9, 60, 2};
  std::mt19937 random(seed);
  image.fill([&](int x, int y, int) {
    // Zeros that randomize happened to leave are raised to 1, so this draw alone decides where the
    // zero pixels are.
    return random() % uint32_t(rarity[seed % 4]) == 0 ? 0 : std::max<int>(image.get(x, y), 1);
  });
}

constexpr int kSizes[][2] = {{1, 1},  {1, 6},  {6, 1},  {2, 2},  {2, 7},  {3, 3},  {7, 2},   {3, 9},   {9, 3},
                             {4, 4},  {4, 7},  {5, 4},  {7, 5},  {8, 6},  {9, 9},  {12, 5},  {15, 7},  {16, 6},
                             {17, 5}, {19, 4}, {20, 1}, {20, 8}, {21, 5}, {33, 9}, {37, 12}, {50, 21}, {70, 6}};

template <class D> void checkWhole(Transform<D, int>* run, const std::vector<int>& steps) {
  uint32_t seed = 0;
  for (const auto& [width, height] : kSizes) {
    for (int repeat = 0; repeat < 4; ++repeat) {
      Image<uint8_t> source(width, height, 1, {.gap = int(seed % 3)});
      // The gap is a whole number of elements, because a step that is no multiple of the element
      // size is refused. The shift is 1 for one seed in five and otherwise 0.
      Image<D> out(width, height, 1, {.gap = int(seed % 2 * sizeof(D)), .shift = int(seed % 5 / 4)}),
          expected(width, height);
      scatter(source, ++seed);
      shortestWays(source, expected, steps);
      ASSERT_EQ(run(source.at(), source.step, out.at(), out.step, out.size(), steps.data()), kelOk);
      ASSERT_TRUE(test::same(expected, out)) << width << " x " << height << ", seed " << seed << ", steps " << steps[0]
                                             << " " << steps[1] << " " << (steps.size() > 2 ? steps[2] : 0);
    }
  }
}

// Ordinary weights, equal ones, useless ones, ones too large for the type, and many that reward detours.
TEST(Chamfer, WholeNumbersAreTheShortestWay) {
  // With {3, 9} a diagonal costs more than the two straight steps it replaces, 9 against 6. With
  // {3, 1} two diagonals through a neighbouring row reach the pixel two columns away for 2 instead
  // of 6. In the last pair two diagonals add up to more than INT32_MAX.
  std::vector<std::vector<int>> weights = {{2, 3},
                                           {1, 1},
                                           {1, 2},
                                           {3, 9},
                                           {3, 1},
                                           {5, 2},
                                           {7, 6},
                                           {300, 300},
                                           {70000, 1},
                                           {200, 100},
                                           {1000000000, 2000000000}};
  for (const auto& steps : weights) {
    checkWhole<uint8_t>(keliDistanceTransform_3x3_8u_C1R, steps);
    checkWhole<uint16_t>(keliDistanceTransform_3x3_8u16u_C1R, steps);
  }
  // With {7, 13, 1} the knight's steps (2, 1), (-2, 1) and (1, -2) together lead one column to the
  // right for 3, less than the single straight step at 7. Such ways leave the row and come back,
  // so they need room around them.
  weights = {{5, 7, 11},
             {1, 1, 2},
             {5, 20, 14},
             {9, 17, 4},
             {5, 9, 3},
             {7, 13, 1},
             {2, 1, 1},
             {26, 24, 10},
             {5, 3, 4},
             {20, 31, 47},
             {150, 200, 140},
             {30000, 40000, 50000},
             {300, 400, 650},
             {700000000, 1400000000, 2000000000},
             {1 << 30, 1 << 30, INT32_MAX}};
  std::mt19937 random(7);
  for (int i = 0; i < (test::kSanitized ? 5 : 12); ++i) {
    // Weights run from 1 to 30. Zero is left out because the transforms refuse it.
    weights.push_back({1 + int(random() % 30), 1 + int(random() % 30), 1 + int(random() % 30)});
  }
  for (const auto& steps : weights) {
    checkWhole<uint8_t>(keliDistanceTransform_5x5_8u_C1R, steps);
    checkWhole<uint16_t>(keliDistanceTransform_5x5_8u16u_C1R, steps);
  }
}

TEST(Chamfer, InPlace) {
  for (const int width : {3, 16, 45}) {
    Image<uint8_t> image(width, 20, 1, {.gap = 1}), expected(width, 20);
    // One list serves both masks, as the 3x3 transforms take just the first two weights.
    for (const std::vector<int>& steps : {std::vector{2, 3, 9}, {3, 1, 9}, {5, 7, 11}, {5, 9, 3}}) {
      scatter(image, 2);
      keliDistanceTransform_3x3_8u_C1R(image.at(), image.step, expected.at(), expected.step, image.size(),
                                       steps.data());
      ASSERT_EQ(keliDistanceTransform_3x3_8u_C1IR(image.at(), image.step, image.size(), steps.data()), kelOk);
      ASSERT_TRUE(test::same(expected, image)) << "3x3, width " << width;
      // The call above has replaced the image by its distances. The same seed brings the same
      // source back.
      scatter(image, 2);
      keliDistanceTransform_5x5_8u_C1R(image.at(), image.step, expected.at(), expected.step, image.size(),
                                       steps.data());
      ASSERT_EQ(keliDistanceTransform_5x5_8u_C1IR(image.at(), image.step, image.size(), steps.data()), kelOk);
      ASSERT_TRUE(test::same(expected, image)) << "5x5, width " << width;
    }
  }
}

// The order in which floats are added, for weights without detours: down the image pixel by pixel, but four at
// once from pixel 4 on, which take one to four steps from the pixel before them in one addition; then up.
void inOrder(const Image<uint8_t>& source, Image<float>& out, const std::vector<float>& steps, int reach) {
  const int width = out.width, last = out.height - 1;
  const float a = steps[0], b = steps[1], c = reach == 2 ? steps[2] : 0;
  // Each multiple is formed before it is added to a distance. Adding a three times instead would
  // round after each addition and could differ in the last bit, which the comparison would notice.
  const float ahead[] = {a, a + a, 3 * a, 4 * a};
  const auto at = [&](int x, int y) { return x < 0 || x >= width || y < 0 || y > last ? FLT_MAX : out.get(x, y); };
  const auto fromRows = [&](int x, int y, int side) {
    // Places outside the image read as FLT_MAX, and with large weights a sum can become infinite.
    // The minimum brings both back to FLT_MAX, the value of a pixel that nothing reaches.
    float d = std::min(FLT_MAX, at(x, y + side) + a);
    if (reach >= 1) d = std::min({d, at(x - 1, y + side) + b, at(x + 1, y + side) + b});
    if (reach < 2) return d;
    return std::min({d, at(x - 2, y + side) + c, at(x + 2, y + side) + c, at(x - 1, y + 2 * side) + c,
                     at(x + 1, y + 2 * side) + c});
  };
  for (int y = 0; y <= last; ++y) {
    // In the last row of a 3x3 transform with diagonals, a pixel may also be reached from two
    // columns away by two steps of the cheaper kind: with {1.1, 0.7} for 1.4 instead of 2.2. That
    // row is taken pixel by pixel.
    const bool bends = reach == 1 && y == last && y > 0, grouped = y >= std::max(reach, 1) && !bends;
    for (int x = 0; x < width; ++x) {
      float d = fromRows(x, y, -1);
      const int lane = x % 4, group = x - lane;
      // A group needs `reach` more pixels to its right. With width 12 and reach 2, pixels 4 to 7
      // form a group, since 8 <= 10, but 8 to 11 go one by one.
      if (grouped && x >= 4 && group + 4 <= width - reach) {
        d = std::min(d, at(group - 1, y) + ahead[lane]);
        // Pixels of one group don't see each other's new distances. Only a zero pixel to the left
        // within the group counts, at its number of columns times a.
        for (int i = group; i < x; ++i) d = source.get(i, y) ? d : std::min(d, ahead[x - i - 1]);
      } else {
        d = std::min(d, at(x - 1, y) + a);
      }
      if (bends) d = std::min(d, at(x - 2, y) + 2 * std::min(a, b));
      out.set(x, y, source.get(x, y) ? d : 0);
    }
  }
  for (int y = last; y >= 0; --y) {
    for (int x = width - 1; x >= 0; --x) {
      float d = std::min({at(x, y), at(x + 1, y) + a, fromRows(x, y, 1)});
      if (reach == 1 && y == last && y > 0 && b < a) d = std::min(d, at(x + 2, y) + 2 * b);
      out.set(x, y, d);
    }
  }
}

TEST(Chamfer, FloatsAreAddedInOrder) {
  struct Case {
    std::vector<float> steps;
    int reach;
  };
  // Reach 0 leaves diagonals out of the model, as 2.2 is no shorter than two steps of 1.1. With
  // 1.2e38 three straight steps already exceed FLT_MAX.
  const Case cases[] = {
      {{0.955f, 1.3693f}, 1},  {{1.1f, 1.1f}, 1},         {{1.1f, 2.2f}, 0},       {{1.1f, 0.7f}, 1},
      {{1, 1.4f, 2.1969f}, 2}, {{0.3f, 0.41f, 0.67f}, 2}, {{1.1f, 1.9f, 2.9f}, 2}, {{1.2e38f, 1.7e38f, 2.6e38f}, 2},
      {{1.2e38f, 1.7e38f}, 1}};
  uint32_t seed = 0;
  for (const auto& [steps, reach] : cases) {
    for (const auto& [width, height] : kSizes) {
      if (reach == 2 && (width < 4 || height < 4)) continue;
      for (int repeat = 0; repeat < 4; ++repeat) {
        Image<uint8_t> source(width, height);
        Image<float> out(width, height, 1, {.gap = 4, .shift = int(seed % 4)}), expected(width, height);
        scatter(source, ++seed);
        inOrder(source, expected, steps, reach);
        const auto run = reach == 2 ? keliDistanceTransform_5x5_8u32f_C1R : keliDistanceTransform_3x3_8u32f_C1R;
        ASSERT_EQ(run(source.at(), source.step, out.at(), out.step, out.size(), steps.data()), kelOk);
        ASSERT_TRUE(test::same(expected, out)) << width << " x " << height << ", steps " << steps[0] << " " << steps[1];
      }
    }
  }
}

// Detours and regions smaller than the mask.
TEST(Chamfer, FloatsAreTheShortestWayToSixDigits) {
  const std::vector<float> weights[] = {{1, 1.4f, 2.1969f}, {0.9f, 1.7f, 0.4f}, {0.7f, 1.3f, 0.1f},
                                        {2.6f, 2.4f, 1},    {0.2f, 0.1f, 0.1f}, {1, 0.6f, 1.1f}};
  uint32_t seed = 0;
  for (const auto& steps : weights) {
    for (const auto& [width, height] : kSizes) {
      Image<uint8_t> source(width, height);
      Image<float> out(width, height), expected(width, height);
      scatter(source, ++seed);
      shortestWays(source, expected, steps);
      const test::Traps traps;
      ASSERT_EQ(
          keliDistanceTransform_5x5_8u32f_C1R(source.at(), source.step, out.at(), out.step, out.size(), steps.data()),
          kelOk);
      // The reference adds in double and rounds once at the end, so its last digits can differ
      // from sums made in float.
      ASSERT_TRUE(test::same(expected, out, 1e-4)) << width << " x " << height << ", steps " << steps[0];
    }
  }
}

// A knight's step counts only if it is shorter than a straight and a diagonal one by more than a hair.
TEST(Chamfer, FloatKnightsAHairShorter) {
  const uint8_t source[5][5] = {{1, 1, 1, 1, 1}, {1, 1, 1, 1, 1}, {1, 1, 0, 1, 1}, {1, 1, 1, 1, 1}, {1, 1, 1, 1, 1}};
  const float both = 1 + 1.4f, below = std::nextafter(both, 0.0f), farBelow = std::nextafter(below, 0.0f);
  // Pixel (1, 0) is a knight's step from the zero at (2, 2). A weight one float below 1 + 1.4
  // still yields the sum of the two steps; two floats below, the knight's step is taken.
  for (const auto& [knight, expected] : {std::pair{below, both}, {farBelow, farBelow}}) {
    const float steps[] = {1, 1.4f, knight};
    float out[5][5];
    ASSERT_EQ(keliDistanceTransform_5x5_8u32f_C1R(source[0], 5, out[0], 20, {5, 5}, steps), kelOk);
    EXPECT_EQ(out[0][1], expected);
  }
}

TEST(Chamfer, Weights) {
  float floats[3] = {9, 9, 9};
  int integers[3] = {9, 9, 9};
  EXPECT_EQ(keliGetDistanceTransformMask_32f(3, kelNormL2, floats), kelOk);
  // The third weight keeps its 9, since a 3x3 mask writes just two.
  EXPECT_EQ(std::vector(floats, floats + 3), (std::vector{0.955f, 1.3693f, 9.0f}));
  EXPECT_EQ(keliGetDistanceTransformMask(52, floats), kelOk);
  EXPECT_EQ(std::vector(floats, floats + 3), (std::vector{1.0f, 1.4f, 2.1969f}));
  EXPECT_EQ(keliGetDistanceTransformMask_32s(3, kelNormL1, integers), kelOk);
  EXPECT_EQ(std::vector(integers, integers + 3), (std::vector{1, 2, 9}));
  EXPECT_EQ(keliGetDistanceTransformMask_32s(5, kelNormL2, integers), kelOk);
  EXPECT_EQ(std::vector(integers, integers + 3), (std::vector{5, 7, 11}));

  EXPECT_EQ(keliGetDistanceTransformMask_32f(7, 9, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliGetDistanceTransformMask_32s(4, 9, integers), kelErrSize);
  EXPECT_EQ(keliGetDistanceTransformMask_32s(3, -1, integers), kelErrBadArg);
  // The tens of this code are the mask size and the units the norm. Here the norm is checked
  // first, then the pointer: 35 fails on its 5 despite the null pointer. -1 has the bad norm -1,
  // while -30 has norm 0 and fails on its size.
  EXPECT_EQ(keliGetDistanceTransformMask(35, nullptr), kelErrBadArg);
  EXPECT_EQ(keliGetDistanceTransformMask(32, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliGetDistanceTransformMask(-1, floats), kelErrBadArg);
  EXPECT_EQ(keliGetDistanceTransformMask(-30, floats), kelErrSize);
}

TEST(Chamfer, ChecksInOrder) {
  const uint8_t source[64] = {};
  uint16_t words[64];
  float floats[64];
  const int steps[] = {5, 0, 11};
  const float floatSteps[] = {1, -0.0f, 2};
  const auto run = keliDistanceTransform_5x5_8u16u_C1R;
  // Most calls also carry a fault that is checked later, so the result shows which check comes
  // first. This one has a null pointer and a zero width; the fourth has a step of 9, both too
  // short and odd.
  EXPECT_EQ(run(source, 5, words, 10, {0, 2}, nullptr), kelErrNullPtr);
  EXPECT_EQ(run(source, 4, words, 10, {5, 0}, steps), kelErrSize);
  EXPECT_EQ(run(source, 4, words, 11, {5, 2}, steps), kelErrStep);
  EXPECT_EQ(run(source, 5, words, 9, {5, 2}, steps), kelErrStep);
  EXPECT_EQ(run(source, 5, words, 11, {5, 2}, steps), kelErrStepMultiple);
  EXPECT_EQ(run(source, 5, words, 10, {5, 2}, steps), kelErrMetric);
  EXPECT_EQ(keliDistanceTransform_3x3_8u16u_C1R(source, 5, words, 10, {5, 2}, steps), kelErrMetric);
  EXPECT_EQ(keliDistanceTransform_3x3_8u32f_C1R(source, 5, floats, 20, {5, 2}, floatSteps), kelErrMetric);
}

}  // namespace
}  // namespace kel::distance

// Absolute differences, and the motion history that silhouettes leave.
#include <cmath>

#include "kelcv.h"
#include "support/image.h"

namespace kel {
namespace {

using test::Image;

// The expected values are worked out in double through the pixel accessors, so they don't depend
// on the steps. Only `a` is given a gap, so its step can differ from those of `b` and `out`.
template <class T, class Difference> void check(Difference difference, int channels) {
  for (const int width : {1, 5, 16, 33}) {
    Image<T> a(width, 3, channels, {.gap = int(sizeof(T))}), b(width, 3, channels), out(width, 3, channels),
        expected(width, 3, channels);
    a.randomize(1), b.randomize(2);
    expected.fill([&](int x, int y, int c) { return std::abs(double(a.get(x, y, c)) - double(b.get(x, y, c))); });
    ASSERT_EQ(difference(a.at(), a.step, b.at(), b.step, out.at(), out.step, a.size()), kelOk);
    EXPECT_TRUE(test::same(expected, out)) << "width " << width;
    // This call has to come last because it overwrites `a`. The output checked just before serves
    // as its reference.
    ASSERT_EQ(difference(a.at(), a.step, b.at(), b.step, a.at(), a.step, a.size()), kelOk);
    EXPECT_TRUE(test::same(out, a)) << "in place, width " << width;
  }
}

TEST(AbsoluteDifference, OfTwoImages) {
  check<uint8_t>(keliAbsDiff_8u_C1R, 1);
  check<uint8_t>(keliAbsDiff_8u_C3R, 3);
  check<uint16_t>(keliAbsDiff_16u_C1R, 1);
  check<float>(keliAbsDiff_32f_C1R, 1);
}

TEST(AbsoluteDifference, ToAConstantWithinRange) {
  const uint8_t bytes[] = {0, 7, 255};
  const uint16_t words[] = {0, 7, 65535};
  uint8_t byte[3];
  uint16_t word[3];
  // The constant is first brought into the range of the type. For bytes, 70000 acts as 255, so 7
  // gives 255 - 7 = 248, while -5 acts as 0 and leaves the source unchanged.
  const struct {
    int value, byte[3], word[3];
  } cases[] = {
      {9, {9, 2, 246}, {9, 2, 65526}}, {-5, {0, 7, 255}, {0, 7, 65535}}, {70000, {255, 248, 0}, {65535, 65528, 0}}};
  for (const auto& c : cases) {
    ASSERT_EQ(keliAbsDiffC_8u_C1R(bytes, 3, byte, 3, {3, 1}, c.value), kelOk);
    ASSERT_EQ(keliAbsDiffC_16u_C1R(words, 6, word, 6, {3, 1}, c.value), kelOk);
    for (int i = 0; i < 3; ++i) {
      EXPECT_EQ(byte[i], c.byte[i]) << c.value;
      EXPECT_EQ(word[i], c.word[i]) << c.value;
    }
  }
  float floats[] = {1, -2, NAN};
  ASSERT_EQ(keliAbsDiffC_32f_C1R(floats, 12, floats, 12, {3, 1}, 1.5f), kelOk);
  EXPECT_EQ(floats[0], 0.5f);
  EXPECT_EQ(floats[1], 3.5f);
  EXPECT_TRUE(std::isnan(floats[2]));
}

// The last two arguments of the update are the time stamp, 10, and the duration, 3. Pixels in the
// silhouette become 10; of the others, those below 10 - 3 = 7 become 0.
template <class T> void checkHistory(auto update) {
  for (const int width : {1, 6, 21}) {
    Image<T> silhouette(width, 4, 1, {.gap = int(sizeof(T))});
    Image<float> history(width, 4, 1, {.gap = 4}), expected(width, 4);
    silhouette.fill([](int x, int y, int) { return (x + y) % 3 ? 0 : 1 + x; });
    // Values run from 5 to 10, so 5 and 6 are old enough to go and 7 sits on the limit.
    history.fill([](int x, int y, int) { return 5 + (x * 3 + y) % 6; });
    // The update works in place, so the expected image must be filled before it runs.
    expected.fill([&](int x, int y, int) {
      if (silhouette.get(x, y) != 0) return 10.0f;
      return history.get(x, y) < 7 ? 0.0f : history.get(x, y);  // 7 itself is recent enough
    });
    ASSERT_EQ(update(silhouette.at(), silhouette.step, history.at(), history.step, history.size(), 10, 3), kelOk);
    EXPECT_TRUE(test::same(expected, history)) << "width " << width;
  }
}

TEST(MotionHistory, KeepsWhatMovedLately) {
  checkHistory<uint8_t>(keliUpdateMotionHistory_8u32f_C1IR);
  checkHistory<uint16_t>(keliUpdateMotionHistory_16u32f_C1IR);
  checkHistory<float>(keliUpdateMotionHistory_32f_C1IR);
  float history[] = {1, 2}, silhouette[] = {NAN, -0.0f};
  EXPECT_EQ(keliUpdateMotionHistory_32f_C1IR(silhouette, 8, history, 8, {2, 1}, 5, 1), kelOk);
  EXPECT_EQ(history[0], 5);  // a NaN is motion, -0 is none
  EXPECT_EQ(history[1], 0);
  // Both the history step of 6 and the negative duration are wrong here, and the step is reported
  // first. With the step put right, the next call reports the duration.
  EXPECT_EQ(keliUpdateMotionHistory_32f_C1IR(silhouette, 8, history, 6, {2, 1}, 5, -1), kelErrStep);
  EXPECT_EQ(keliUpdateMotionHistory_32f_C1IR(silhouette, 8, history, 8, {2, 1}, 5, -1), kelErrOutOfRange);
}

}  // namespace
}  // namespace kel

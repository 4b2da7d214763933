/*
 * Checks the in-place update of a motion history: moving pixels get the current time and times
 * older than the duration become 0. One template runs the same cases for all three silhouette
 * types, and a last test fixes the order of the argument checks.
 */
#include <limits>

#include "kelcv/analysis.h"
#include "support/image.h"

namespace kel::analysis {
namespace {

using test::Image;

template <class T> using Update = KelResult(const T*, int, float*, int, KelSize, float, float);

template <class T> void check(Update<T>* update) {
  struct Times {
    float now, duration;
  };
  // The first limit is 10 - 4 = 6. A NaN in either value makes every comparison false, so no time
  // is cleared.
  for (const Times& at : {Times{10, 4}, {10, 0}, {10, NAN}, {NAN, 4}, {10, -0.0f}}) {
    for (int width = 1; width < 40; ++width) {
      Image<T> silhouette(width, 3, 1, {.gap = 2 * int(sizeof(T)), .shift = width % 2});
      Image<float> history(width, 3, 1, {.gap = 4, .shift = width % 3}), expected(width, 3);
      // Any value but 0 is a motion; times around the limit, later ones and what is no time at all stay.
      const T motions[] = {0, 1, std::numeric_limits<T>::max(), 0, T(std::is_same_v<T, float> ? NAN : 2), T(-0.0)};
      const float times[] = {6, 0, std::nextafter(6.0f, 0.0f), 10, 12, 7, NAN};
      // The periods 6 and 7 share no factor, and at width 39 the three rows cover all 42 pairs of
      // motion and time.
      silhouette.fill([&](int x, int y, int) { return motions[(x + y) % 6]; });
      history.fill([&](int x, int y, int) { return times[(x + 2 * y) % 7]; });
      // This must be worked out before the call, which overwrites the history.
      expected.fill([&](int x, int y, int) {
        const float time = history.get(x, y);
        return silhouette.get(x, y) != 0 ? at.now : time < at.now - at.duration ? 0 : time;
      });
      ASSERT_EQ(
          update(silhouette.at(), silhouette.step, history.at(), history.step, history.size(), at.now, at.duration),
          kelOk);
      ASSERT_TRUE(test::same(expected, history)) << "width " << width << ", " << at.now << " - " << at.duration;
    }
  }
}

TEST(MotionHistory, EveryTypeAndWidth) {
  check<uint8_t>(keliUpdateMotionHistory_8u32f_C1IR);
  check<uint16_t>(keliUpdateMotionHistory_16u32f_C1IR);
  check<float>(keliUpdateMotionHistory_32f_C1IR);
}

TEST(MotionHistory, ChecksTheDurationLast) {
  const uint16_t silhouette[4] = {};
  float history[4] = {1, 1, 1, 1};
  EXPECT_EQ(keliUpdateMotionHistory_16u32f_C1IR(nullptr, 8, history, 16, {4, 1}, 5, -1), kelErrNullPtr);
  // 15 bytes are both too short and uneven, and too short wins.
  EXPECT_EQ(keliUpdateMotionHistory_16u32f_C1IR(silhouette, 8, history, 15, {4, 1}, 5, -1), kelErrStep);
  EXPECT_EQ(keliUpdateMotionHistory_16u32f_C1IR(silhouette, 9, history, 16, {4, 1}, 5, -1), kelErrStepMultiple);
  EXPECT_EQ(keliUpdateMotionHistory_16u32f_C1IR(silhouette, 8, history, 16, {4, 1}, 5, -1), kelErrOutOfRange);
  // A refused call leaves the history alone. Had it run, the limit of 5 + 1 = 6 would have cleared
  // this 1.
  EXPECT_EQ(history[0], 1);
}

}  // namespace
}  // namespace kel::analysis

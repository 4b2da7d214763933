/*
 * Tests thresholding of images and vectors. For the two unsigned types, check() compares
 * ThresholdAbove with a plain per-pixel rule, into a second image and in place. The float and
 * 16-bit signed functions get short arrays with hand-written results, and the last test fixes
 * which error is reported when several arguments are bad.
 */
#include "primitives/checked_thresholds.h"

#include <limits>

#include "support/image.h"

namespace kel {
namespace {

// Only the pointer that fits T is called; the other may be null. The choice needs if constexpr,
// because the call for the other pixel type would not compile.
template <class T> void check(decltype(ThresholdAbove_8u_C1R)* above8, decltype(ThresholdAbove_16u_C1R)* above16) {
  const T top = std::numeric_limits<T>::max();
  // At the type's maximum nothing lies above, so the result must be a plain copy.
  for (const T threshold : {T(0), T(top / 2), T(top - 1), top}) {
    for (int width = 1; width < 40; ++width) {
      test::Image<T> src(width, 3, 1, {.gap = 3}), dst(width, 3, 1, {.gap = width % 5}), expected(width, 3);
      src.randomize(uint32_t(width));
      // Plants a pixel equal to the threshold, which must stay, since only greater values are
      // replaced.
      src.set(width / 2, 1, threshold);
      expected.fill([&](int x, int y, int) { return src.get(x, y) > threshold ? T(77) : src.get(x, y); });
      const auto run = [&](const T* in, int step) {
        if constexpr (sizeof(T) == 1)
          return above8(in, step, dst.at(), dst.step, src.size(), threshold, 77);
        else
          return above16(in, step, dst.at(), dst.step, src.size(), threshold, 77);
      };
      ASSERT_EQ(run(src.at(), src.step), kelOk);
      ASSERT_TRUE(test::same(expected, dst)) << "threshold " << +threshold;
      dst.copyFrom(src);
      ASSERT_EQ(run(dst.at(), dst.step), kelOk);
      ASSERT_TRUE(test::same(expected, dst)) << "in place, threshold " << +threshold;
    }
  }
}

TEST(CheckedThresholds, ReplacesWhatIsAbove) {
  check<uint8_t>(ThresholdAbove_8u_C1R, nullptr);
  check<uint16_t>(nullptr, ThresholdAbove_16u_C1R);
}

TEST(CheckedThresholds, ClampsOneSide) {
  const float values[] = {-5.5f, -0.0f, NAN, 3.25f, INFINITY};
  // NaN becomes the threshold in both directions. memcmp also sees the sign of zero: raising to 0
  // turns -0.0f into +0.0f, while lowering to 1 leaves it alone.
  const float raised[] = {0, 0, 0, 3.25f, INFINITY}, lowered[] = {-5.5f, -0.0f, 1, 1, 1};
  float out[5];
  EXPECT_EQ(ThresholdLT_32f_C1R(values, 20, out, 20, {5, 1}, 0), kelOk);
  EXPECT_EQ(std::memcmp(out, raised, sizeof out), 0);
  EXPECT_EQ(Threshold_32f(values, out, 5, 1, kelCmpGreater), kelOk);
  EXPECT_EQ(std::memcmp(out, lowered, sizeof out), 0);
  EXPECT_EQ(ThresholdLT_32f(out, out, 5, 0), kelOk);
  EXPECT_EQ(out[0], 0);

  int16_t words[] = {-32768, -1, 0, 32767};
  EXPECT_EQ(ThresholdLT_16s_C1R(words, 4, words, 4, {2, 2}, 0), kelOk);
  EXPECT_EQ(words[0] + words[1] + words[2], 0);
  EXPECT_EQ(words[3], 32767);
}

TEST(CheckedThresholds, ChecksPointersThenSizeThenSteps) {
  uint8_t pixel = 0;
  // Each call repairs only the fault just reported, so the next one in the order shows.
  EXPECT_EQ(ThresholdAbove_8u_C1R(nullptr, 1, &pixel, 1, {0, 1}, 0, 0), kelErrNullPtr);
  EXPECT_EQ(ThresholdAbove_8u_C1R(&pixel, 0, &pixel, 1, {0, 1}, 0, 0), kelErrSize);
  EXPECT_EQ(ThresholdAbove_8u_C1R(&pixel, 0, &pixel, 1, {1, 1}, 0, 0), kelErrStep);

  float value = 5;
  EXPECT_EQ(ThresholdLT_32f_C1R(&value, 0, &value, 4, {1, 1}, 7), kelErrStep);
  EXPECT_EQ(Threshold_32f_C1R(&value, 4, &value, 4, {1, 1}, 7, KelCmpOp(1)), kelErrMode);
  // The vector form reports a zero length before the bad comparison.
  EXPECT_EQ(Threshold_32f(&value, &value, 0, 7, KelCmpOp(5)), kelErrSize);
  EXPECT_EQ(Threshold_32f(&value, &value, 1, 7, KelCmpOp(5)), kelErrBadArg);
  EXPECT_EQ(value, 5);
}

}  // namespace
}  // namespace kel

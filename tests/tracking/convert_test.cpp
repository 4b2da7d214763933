/*
 * Checks that 16-bit words become floats of equal value in rows with gaps, and which error is
 * reported for bad arguments.
 */
#include "tracking/convert.h"

#include "support/image.h"

namespace kel::tracking {
namespace {

TEST(Convert, WordsAsFloats) {
  for (const KelSize size : {KelSize{1, 3}, {7, 1}, {21, 4}}) {
    test::Image<uint16_t> words(size.width, size.height, 1, {.gap = 2, .shift = 1});
    test::Image<float> floats(size.width, size.height, 1, {.gap = 4, .shift = 1}), expected(size.width, size.height);
    words.randomize(1);
    expected.fill([&](int x, int y, int) { return words.get(x, y); });
    ASSERT_EQ(Convert_16u32f_C1R(words.at(), words.step, floats.at(), floats.step, size), kelOk);
    EXPECT_TRUE(test::same(expected, floats));
  }
  const uint16_t word = 0;
  float number;
  // More than one argument is wrong in the first two calls, which pins the order of the checks:
  // pointers before size, size before step.
  EXPECT_EQ(Convert_16u32f_C1R(nullptr, 0, &number, 0, {0, 0}), kelErrNullPtr);
  EXPECT_EQ(Convert_16u32f_C1R(&word, 0, &number, 0, {1, 0}), kelErrSize);
  EXPECT_EQ(Convert_16u32f_C1R(&word, 2, &number, 0, {1, 1}), kelErrStep);
}

}  // namespace
}  // namespace kel::tracking

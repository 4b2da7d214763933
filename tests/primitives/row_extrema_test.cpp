/*
 * Checks the larger or smaller of two rows, and of a sliding window along one row, against plain
 * loops. The same template serves both directions, with largest choosing the comparison.
 */
#include "primitives/row_extrema.h"

#include "support/image.h"

namespace kel {
namespace {

using test::Image;

template <class T, class Point, class Filter> void check(bool largest, Point& point, Filter& filter) {
  for (const int width : {1, 2, 3, 4, 17, 70, 300}) {
    Image<T> a(width, 1, 1, {.shift = 1}), b(width, 1), out(width, 1, 1, {.shift = 3}), expected(width, 1);
    a.randomize(1), b.randomize(2);
    const auto extreme = [&](T x, T y) { return largest ? std::max(x, y) : std::min(x, y); };
    expected.fill([&](int x, int, int) { return extreme(a.get(x, 0), b.get(x, 0)); });
    // b is both the second source and the target, so expected has to be filled from it before this
    // call.
    ASSERT_EQ(point(a.at(), b.at(), b.at(), uint32_t(width)), kelOk);
    ASSERT_TRUE(test::same(expected, b)) << "width " << width;

    struct Window {
      int size, anchor;
    };
    for (const Window w : {Window{1, 0}, {3, 1}, {2, 0}, {6, 5}, {63, 20}, {100, 70}, {200, 0}}) {
      expected.fill([&](int x, int, int) {
        T found = a.get(x, 0);
        // The window starts anchor pixels before x and is cut off at the ends of the row: with
        // size 3 and anchor 1, x = 0 sees only pixels 0 and 1. Starting from pixel x is harmless,
        // as each anchor is smaller than its size and x is always inside.
        for (int i = std::max(x - w.anchor, 0); i < std::min(x - w.anchor + w.size, width); ++i)
          found = extreme(found, a.get(i, 0));
        return found;
      });
      filter(a.at(), out.at(), width, w.size, w.anchor);
      ASSERT_TRUE(test::same(expected, out)) << w.size << " from " << w.anchor << ", width " << width;
    }
  }
}

TEST(RowExtrema, OfTwoRowsAndOfWindows) {
  check<uint8_t>(true, PointMax_8u, RowMaxFilter_8u);
  check<uint16_t>(true, PointMax_16u, RowMaxFilter_16u);
  check<float>(true, PointMax_32f, RowMaxFilter_32f);
  check<double>(true, PointMax_64f, RowMaxFilter_64f);
  check<uint8_t>(false, PointMin_8u, RowMinFilter_8u);
  check<uint16_t>(false, PointMin_16u, RowMinFilter_16u);
  check<float>(false, PointMin_32f, RowMinFilter_32f);
  check<double>(false, PointMin_64f, RowMinFilter_64f);
}

TEST(RowExtrema, TheSecondOfEqualOnesAndOfNaNs) {
  const float a[] = {NAN, 5, 0.0f, -0.0f}, b[] = {5, NAN, -0.0f, 0.0f};
  for (auto* const choose : {&PointMax_32f, &PointMin_32f}) {
    float out[4];
    ASSERT_EQ(choose(a, b, out, 4), kelOk);
    // With a NaN or two zeros neither value compares as greater or smaller, and the second must
    // win. Comparing bytes tells -0.0 from 0.0 and accepts the NaN.
    EXPECT_EQ(std::memcmp(out, b, sizeof b), 0);
    EXPECT_EQ(choose(a, nullptr, out, 0), kelErrNullPtr);
    EXPECT_EQ(choose(a, b, out, 0), kelErrSize);
  }
}

}  // namespace
}  // namespace kel

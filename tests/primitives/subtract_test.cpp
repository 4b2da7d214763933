#include "primitives/subtract.h"

#include "support/image.h"

namespace kel {
namespace {

// Every difference that there is, at once.
template <class T> void check() {
  constexpr int lowest = std::numeric_limits<T>::min(), highest = std::numeric_limits<T>::max();
  test::Image<T> src1(65536, 2), src2(65536, 2), expected(65536, 2);
  src1.fill([](int x, int y, int) { return y ? highest : lowest + x; });
  src2.fill([](int x, int y, int) { return y ? lowest + x : highest; });
  for (const int scaleFactor : {INT32_MIN, -17, -16, -15, -1, 0, 1, 2, 3, 15, 16, 17, 40}) {
    expected.fill([&](int x, int y, int) {
      const double difference = double(src2.get(x, y)) - src1.get(x, y);
      return std::clamp<double>(std::nearbyint(std::ldexp(difference, -std::max(scaleFactor, -40))), lowest, highest);
    });
    test::Image<T> out(65536, 2, 1, {.gap = 1});
    ASSERT_EQ(kelOk, subtractRegion<T>(src1.at(), src1.step, src2.at(), src2.step, out.at(), out.step, src1.size(),
                                       scaleFactor));
    ASSERT_TRUE(test::same(expected, out)) << "scale factor " << scaleFactor;

    // In the place of either source.
    out.copyFrom(src1);
    ASSERT_EQ(kelOk, subtractRange<T>(out.at(), src2.at(), out.at(), 65536, scaleFactor));
    ASSERT_EQ(kelOk, subtractRange<T>(src1.at(0, 1), src2.at(0, 1), out.at(0, 1), 65536, scaleFactor));
    ASSERT_TRUE(test::same(expected, out)) << "scale factor " << scaleFactor << ", in place";
  }
}

TEST(Subtract, RoundsAndSaturates) {
  check<int16_t>();
  check<uint16_t>();
}

TEST(Subtract, ChecksPointersThenSize) {
  int16_t pixel = 5;
  EXPECT_EQ(kelErrNullPtr, Sub_16s_C1RSfs(&pixel, 2, &pixel, 2, nullptr, 2, {0, 1}, 17));
  EXPECT_EQ(kelErrSize, Sub_16s_C1RSfs(&pixel, 2, &pixel, 2, &pixel, 2, {0, 1}, 17));
  EXPECT_EQ(kelErrSize, Sub_16s_Sfs(&pixel, &pixel, &pixel, 0, 0));
  EXPECT_EQ(5, pixel);
}

}  // namespace
}  // namespace kel

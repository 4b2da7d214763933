/*
 * Checks scaled subtraction of integers against arithmetic in double, and plain subtraction of
 * floats, by region and by row. In each case the first source is taken from the second.
 */
#include "primitives/subtract.h"

#include "support/image.h"

namespace kel {
namespace {

// Every difference that there is, at once.
template <class T> void check() {
  constexpr int lowest = std::numeric_limits<T>::min(), highest = std::numeric_limits<T>::max();
  test::Image<T> src1(65536, 2), src2(65536, 2), expected(65536, 2);
  // Row 0 takes a rising src1 from the highest value, row 1 takes the highest value from a rising
  // src2. For 16 bits that covers 0 to 65535 and -65535 to 0.
  src1.fill([](int x, int y, int) { return y ? highest : lowest + x; });
  src2.fill([](int x, int y, int) { return y ? lowest + x : highest; });
  for (const int scaleFactor : {INT32_MIN, -17, -16, -15, -1, 0, 1, 2, 3, 15, 16, 17, 40}) {
    expected.fill([&](int x, int y, int) {
      const double difference = double(src2.get(x, y)) - src1.get(x, y);
      // Limiting the factor to -40 avoids negating INT32_MIN, and by then any difference but 0
      // saturates anyway. Halves go to even: 5 at factor 1 is 2.5 and gives 2. At 17 even 65535
      // stays below a half and gives 0.
      return std::clamp<double>(std::nearbyint(std::ldexp(difference, -std::max(scaleFactor, -40))), lowest, highest);
    });
    test::Image<T> out(65536, 2, 1, {.gap = 1});
    ASSERT_EQ(
        subtractRegion<T>(src1.at(), src1.step, src2.at(), src2.step, out.at(), out.step, src1.size(), scaleFactor),
        kelOk);
    ASSERT_TRUE(test::same(expected, out)) << "scale factor " << scaleFactor;

    // In the place of either source.
    out.copyFrom(src1);
    ASSERT_EQ(subtractRange<T>(out.at(), src2.at(), out.at(), 65536, scaleFactor), kelOk);
    ASSERT_EQ(subtractRange<T>(src1.at(0, 1), src2.at(0, 1), out.at(0, 1), 65536, scaleFactor), kelOk);
    ASSERT_TRUE(test::same(expected, out)) << "scale factor " << scaleFactor << ", in place";
  }
}

TEST(Subtract, RoundsAndSaturates) {
  check<uint8_t>();
  check<int16_t>();
  check<uint16_t>();
}

template <int Channels> void checkFloats() {
  test::Image<float> src1(7, 3, Channels, {.gap = 2}), src2(7, 3, Channels), expected(7, 3, Channels);
  src1.randomize(1), src2.randomize(2);
  // Filled before the call, which writes its result over src1.
  expected.fill([&](int x, int y, int c) { return src2.get(x, y, c) - src1.get(x, y, c); });
  ASSERT_EQ(
      subtractFloatRegion<Channels>(src1.at(), src1.step, src2.at(), src2.step, src1.at(), src1.step, src1.size()),
      kelOk);
  EXPECT_TRUE(test::same(expected, src1)) << Channels << " channels";
  // Both the pointers and the width are bad here: one channel reports the pointer first, three and
  // four report the size.
  EXPECT_EQ(subtractFloatRegion<Channels>(nullptr, 0, nullptr, 0, nullptr, 0, {0, 1}),
            Channels == 1 ? kelErrNullPtr : kelErrSize);
}

TEST(Subtract, Floats) {
  checkFloats<1>();
  checkFloats<3>();
  checkFloats<4>();
  const float a[] = {1, INFINITY, 9}, b[] = {3, INFINITY, 9};
  // The length is 2, so the last 7 must survive.
  float out[] = {7, 7, 7};
  ASSERT_EQ(Sub_32f(a, b, out, 2), kelOk);
  EXPECT_TRUE(out[0] == 2 && std::isnan(out[1]) && out[2] == 7);
}

TEST(Subtract, ChecksPointersThenSize) {
  int16_t pixel = 5;
  // Factor 17 turns every 16-bit difference into 0, yet the arguments must still be checked, and a
  // refused call must leave the pixel alone.
  EXPECT_EQ(Sub_16s_C1RSfs(&pixel, 2, &pixel, 2, nullptr, 2, {0, 1}, 17), kelErrNullPtr);
  EXPECT_EQ(Sub_16s_C1RSfs(&pixel, 2, &pixel, 2, &pixel, 2, {0, 1}, 17), kelErrSize);
  EXPECT_EQ(Sub_16s_Sfs(&pixel, &pixel, &pixel, 0, 0), kelErrSize);
  EXPECT_EQ(pixel, 5);
}

}  // namespace
}  // namespace kel

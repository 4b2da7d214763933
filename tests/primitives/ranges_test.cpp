/*
 * Checks table lookup, sorting and the search for extremes on short arrays whose answers are known
 * beforehand.
 */
#include "primitives/ranges.h"

#include "support/image.h"

namespace kel {
namespace {

TEST(Ranges, LooksUpInPlace) {
  uint8_t table[256], values[7] = {0, 1, 2, 100, 253, 254, 255};
  for (int i = 0; i < 256; ++i) table[i] = uint8_t(255 - i);
  LookupTableVectorKernel_8u(values, values, 7, table);
  const uint8_t expected[7] = {255, 254, 253, 155, 2, 1, 0};
  EXPECT_EQ(std::memcmp(values, expected, 7), 0);
}

TEST(Ranges, Sorts) {
  double keys[1000];
  // One key in ten is NaN, 100 in all, so a finished sort shows 900 ordered numbers and then the
  // NaNs.
  for (int i = 0; i < 1000; ++i) keys[i] = i % 10 == 3 ? NAN : i * 7919 % 400 - 100;
  ASSERT_EQ(SortKeys_64f(keys, 1000), kelOk);
  EXPECT_TRUE(std::is_sorted(keys, keys + 900));
  EXPECT_TRUE(std::all_of(keys + 900, keys + 1000, [](double x) { return std::isnan(x); }));
  // Null with a length of 0 reports the pointer, so the pointer is judged before the size.
  EXPECT_EQ(SortKeys_64f(nullptr, 0), kelErrNullPtr);
  EXPECT_EQ(SortKeys_64f(keys, 0), kelErrSize);
}

template <class T> void checkExtrema() {
  for (int n = 1; n < 100; ++n) {
    for (const int place : {0, n / 2, n - 1}) {
      test::Image<T> values(n, 1, 1, {.shift = n % 5});
      // Random values stay within -100 and 100, so the planted 101, and then the -101 written over
      // it, is the extreme wherever it lands.
      values.randomize(uint32_t(n), -100, 100);
      values.set(place, 0, 101);
      ASSERT_EQ(largest(values.at(), n), 101) << place << " of " << n;
      values.set(place, 0, -101);
      ASSERT_EQ(smallest(values.at(), n), -101) << place << " of " << n;
    }
  }
}

TEST(Ranges, ExtremaAndWhereTheyAre) {
  checkExtrema<int16_t>();
  checkExtrema<float>();
  checkExtrema<double>();

  alignas(16) int16_t values[32] = {};
  // -7 stands at 12 and at 3, and the search must give 3. FindFirstKernel_16s gets no length, so
  // only values that are present are sought.
  values[20] = 9, values[12] = -7, values[3] = -7;
  int16_t most;
  MaxVectorKernel_16s(values, 32, &most);
  EXPECT_EQ(most, 9);
  EXPECT_EQ(MaxBlockKernel_16s(values, 32), 9);
  EXPECT_EQ(MinBlockKernel_16s(values, 32), -7);
  EXPECT_EQ(FindFirstKernel_16s(values, 9), 20);
  EXPECT_EQ(FindFirstKernel_16s(values, -7), 3);

  // All are negative, so a maximum that started from 0 would show.
  const double doubles[3] = {-2, -1, -3};
  const float floats[8] = {4, 3, 2, 1.5f, 2, 3, 4, 5};
  double largestDouble;
  float smallestFloat;
  MaxVectorKernel_64f(doubles, 3, &largestDouble);
  MinBlockKernel_32f(floats, 8, &smallestFloat);
  EXPECT_EQ(largestDouble, -1);
  EXPECT_EQ(smallestFloat, 1.5f);
}

}  // namespace
}  // namespace kel

/*
 * Checks how the sides of neighbouring pyramid levels belong together. The way up gives a range of
 * finer sides for each coarser one, the way down gives the one coarser side whose range holds a
 * finer one, and the tests demand that the two agree. Known numbers and very long sides are tried
 * first, then the ranges are walked without a gap, with 32-bit and 64-bit sizes.
 */
#include <algorithm>
#include <cmath>

#include "kelcv.h"
#include "support/image.h"

namespace kel::pyramids {
namespace {

KelSize down(KelSize size, float rate) {
  // No valid side is negative, so a call that succeeds without writing shows.
  KelSize coarser{-1, -1};
  EXPECT_EQ(keliGetPyramidDownROI(size, &coarser, rate), kelOk);
  return coarser;
}

TEST(LevelSizes, KnownSizes) {
  // A range ends at the larger of side * rate, cut off, and side + 1. At 1.01 the side 99 reaches
  // max(99, 100) = 100, so 100 becomes 99, although 100 / 1.01 rounded up would be 100.
  for (const auto& [rate, side, coarser] : std::initializer_list<std::tuple<float, int, int>>{
           {2, 1, 1},
           {2, 2, 1},
           {2, 5, 3},
           {2, 1080, 540},
           {1.5f, 3, 2},
           {1.5f, 5, 4},
           {1.5f, 6, 4},
           {1.5f, 10, 7},
           {1.01f, 100, 99},
           {10, 11, 2},
           {2, INT32_MAX, (1 << 30) - 32}}) {  // floats are 64 apart up there
    EXPECT_EQ(down({side, 1}, rate).width, coarser) << side << " at " << rate;
    EXPECT_EQ(down({1, side}, rate).height, coarser) << side << " at " << rate;
  }
  KelSize smallest, largest;
  // At 1.5 the side 3 ends at 4, so the range of 4 begins at 5 and ends at 4 * 1.5 = 6.
  ASSERT_EQ(keliGetPyramidUpROI({1, 4}, &smallest, &largest, 1.5f), kelOk);
  EXPECT_EQ(smallest.width, 1);
  EXPECT_EQ(largest.width, 2);
  EXPECT_EQ(smallest.height, 5);
  EXPECT_EQ(largest.height, 6);
  // Finer sides that don't fit into 32 bits are cut to the largest that does.
  ASSERT_EQ(keliGetPyramidUpROI({INT32_MAX, 1 << 30}, &smallest, &largest, 10), kelOk);
  EXPECT_EQ(smallest.width, INT32_MAX);
  EXPECT_EQ(largest.height, INT32_MAX);
}

// Floats don't tell neighbouring sides this long apart, but each has a finer level.
TEST(LevelSizes, LongSidesHaveFinerOnes) {
  KelSizeL smallest, largest;
  // Above 2^24 floats are 2 apart and 18199999 becomes 18200000. Both ranges then end at 27300000,
  // and the longer side must not begin behind its own end.
  ASSERT_EQ(keliGetPyramidUpROI_L({18200000, 18199999}, &smallest, &largest, 1.5f), kelOk);
  EXPECT_EQ(smallest.width, 27300000);
  EXPECT_EQ(largest.width, 27300000);
  EXPECT_LE(smallest.height, largest.height);
}

// Each size belongs to the range of exactly one coarser size, and to that it reduces.
TEST(LevelSizes, RangesFollowEachOther) {
  for (const float rate : {std::nextafter(1.0f, 2.0f), 1.01f, 1.5f, 1.9999999f, 2.0f, 3.3f, 10.0f}) {
    // The smallest finer side that no range has held yet; the inner loop leaves it just behind the
    // range it has walked.
    int64_t next = 1;
    for (int side = 1; side < 700; ++side) {
      KelSize smallest, largest;
      KelSizeL smallestL, largestL, coarserL;
      ASSERT_EQ(keliGetPyramidUpROI({side, 1}, &smallest, &largest, rate), kelOk);
      ASSERT_EQ(keliGetPyramidUpROI_L({1, side}, &smallestL, &largestL, rate), kelOk);
      ASSERT_EQ(smallest.width, next);
      ASSERT_EQ(smallestL.height, next);
      ASSERT_EQ(largest.width, std::max(int(float(side) * rate), side + 1));
      ASSERT_EQ(largestL.height, largest.width);
      for (; next <= largest.width; ++next) {
        ASSERT_EQ(down({int(next), 1}, rate).width, side) << next << " at " << rate;
        ASSERT_EQ(keliGetPyramidDownROI_L({1, next}, &coarserL, rate), kelOk);
        ASSERT_EQ(coarserL.height, side);
      }
    }
  }
}

TEST(LevelSizes, RefusesWhatIsNoSizeOrRate) {
  KelSize out;
  // Size and rate are wrong too: null pointers come first, then sizes, then rates.
  EXPECT_EQ(keliGetPyramidDownROI({0, 1}, nullptr, 1), kelErrNullPtr);
  EXPECT_EQ(keliGetPyramidUpROI({0, 1}, &out, nullptr, 1), kelErrNullPtr);
  EXPECT_EQ(keliGetPyramidDownROI({1, 0}, &out, 1), kelErrSize);
  EXPECT_EQ(keliGetPyramidUpROI({0, 1}, &out, &out, 1), kelErrSize);
  for (const float rate : {1.0f, 10.0001f, -2.0f, NAN}) {
    EXPECT_EQ(keliGetPyramidDownROI({5, 5}, &out, rate), kelErrBadArg);
    EXPECT_EQ(keliGetPyramidUpROI({5, 5}, &out, &out, rate), kelErrBadArg);
  }
}

}  // namespace
}  // namespace kel::pyramids

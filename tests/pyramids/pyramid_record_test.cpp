/*
 * Checks the record that describes a pyramid before it has images. The sizes of record and work
 * memory are queried first, then the record is made in buffers of just these sizes and read back
 * level by level. Each level's size and scale must follow from the one before, for the plain and
 * the wide functions alike.
 */
#include <algorithm>
#include <cmath>

#include "kelcv.h"
#include "support/image.h"

namespace kel::pyramids {
namespace {

template <class Pyramid, class Size, class Bytes, class GetSize, class Init>
void expectLevels(Size size, float rate, int maxLevel, int levelCount, GetSize getSize, Init init) {
  Bytes recordSize = 0, workSize = 0;
  ASSERT_EQ(getSize(&recordSize, &workSize, maxLevel, size, rate), kelOk);
  EXPECT_EQ(recordSize, 52 * levelCount + 152);
  EXPECT_EQ(workSize, Bytes(sizeof(Size)) * std::max(size.width, size.height));
  // The record must begin exactly where the caller's memory does, even at an odd address.
  for (const int misalignment : {0, 5, 8}) {
    const test::Buffer record(recordSize, misalignment), work(workSize, misalignment);
    Pyramid* result = nullptr;
    ASSERT_EQ(init(&result, maxLevel, size, rate, record.data(), work.data()), kelOk);
    ASSERT_EQ(static_cast<void*>(result), record.data());
    Pyramid pyramid;
    // Copied out, as the address may not be aligned for the record and reading members in place
    // would then be undefined.
    std::memcpy(&pyramid, result, sizeof pyramid);
    ASSERT_EQ(pyramid.levelCount, levelCount);
    EXPECT_EQ(pyramid.state, nullptr);
    KelSizeL level{size.width, size.height};
    double scale = 1;
    // Level 0 is the image itself, so there is one entry more than levelCount.
    for (int i = 0; i <= levelCount; ++i) {
      EXPECT_EQ(pyramid.sizes[i].width, level.width);
      EXPECT_EQ(pyramid.sizes[i].height, level.height);
      EXPECT_EQ(pyramid.images[i], nullptr);
      EXPECT_EQ(pyramid.steps[i], 0);
      EXPECT_EQ(pyramid.rates[i], scale);
      // The scales are compared exactly. They are multiplied up step by step in doubles, as a
      // power taken at once could differ in the last bit.
      scale *= 1 / double(rate);
      keliGetPyramidDownROI_L(level, &level, rate);
    }
  }
}

TEST(PyramidRecord, DescribesEveryLevel) {
  struct Case {
    int width, height;
    float rate;
    int maxLevel, levelCount;
  };
  // The width 640 halves to 5, then 3, 2 and 1, in 10 steps, fewer than the 20 allowed. A single
  // pixel has no coarser level, and at 1.01 a side of 100 loses one pixel a level, which makes 99.
  for (const Case& c : {Case{640, 480, 2, 20, 10}, {640, 480, 2, 3, 3}, {1, 1, 2, 5, 0}, {100, 1, 1.01f, 500, 99}}) {
    expectLevels<KelPyramid, KelSize, int32_t>({c.width, c.height}, c.rate, c.maxLevel, c.levelCount,
                                               keliPyramidGetSize, keliPyramidInit);
    expectLevels<KelPyramidL, KelSizeL, int64_t>({c.width, c.height}, c.rate, c.maxLevel, c.levelCount,
                                                 keliPyramidGetSize_L, keliPyramidInit_L);
  }
}

TEST(PyramidRecord, Refuses) {
  int32_t size = 0, work = 0;
  EXPECT_EQ(keliPyramidGetSize(&size, nullptr, 0, {0, 1}, 1), kelErrNullPtr);
  EXPECT_EQ(keliPyramidGetSize(&size, &work, 0, {0, 1}, 1), kelErrSize);
  EXPECT_EQ(keliPyramidGetSize(&size, &work, 0, {4, 4}, 2), kelErrBadArg);
  EXPECT_EQ(keliPyramidGetSize(&size, &work, 1, {4, 4}, NAN), kelErrBadArg);
  // The work memory takes 8 bytes for each pixel of the longer side: 8 * 2^28 = 2^31, one more
  // than an int32_t holds. Below, 16 * 2^60 = 2^64 is too much for 64 bits.
  EXPECT_EQ(keliPyramidGetSize(&size, &work, 1, {1 << 28, 1}, 2), kelErrSizeTooLarge);
  EXPECT_EQ(size, 0);
  int64_t sizeL = 0, workL = 0;
  EXPECT_EQ(keliPyramidGetSize_L(&sizeL, &workL, 1, {int64_t(1) << 60, 1}, 2), kelErrSizeTooLarge);

  KelPyramid* pyramid = nullptr;
  uint8_t buffer[300];
  EXPECT_EQ(keliPyramidInit(&pyramid, 1, {4, 4}, 2, buffer, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliPyramidInit(&pyramid, 1, {4, 0}, 1, buffer, buffer), kelErrSize);
  EXPECT_EQ(keliPyramidInit(&pyramid, 1, {4, 4}, NAN, buffer, buffer), kelErrBadArg);
  EXPECT_EQ(keliPyramidInit(&pyramid, 0, {4, 4}, 2, buffer, buffer), kelErrBadArg);
  // Refused calls leave the pointer alone.
  EXPECT_EQ(pyramid, nullptr);
}

}  // namespace
}  // namespace kel::pyramids

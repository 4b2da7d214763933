/*
 * Tests the float mean filter with 3x3 and 5x5 masks: its buffer sizes, the order of its argument
 * checks, its results and images with rows very far apart. Results are compared with a mean summed
 * in double, which needs a small tolerance; the run in place is compared with the first result
 * instead. Wherever means are computed, the work buffer gets the size that bufferSize() obtains
 * from the library.
 */
#include "support/border.h"

#include "kelcv.h"

namespace kel::filters {
namespace {

using test::Image;

// Uses EXPECT because ASSERT works only in functions that return void.
int bufferSize(KelSize size, KelMaskCode mask) {
  int32_t bytes = 0;
  EXPECT_EQ(keliFilterLowpassGetBufferSize_32f_C1R(size, mask, &bytes), kelOk);
  return bytes;
}

TEST(Lowpass, BufferSizes) {
  EXPECT_EQ(bufferSize({1, 1}, kelMask3x3), 2088);
  // The sizes agree with a width rounded up to 16 pixels: from 1 to 17 pixels they grow by 1344,
  // 84 bytes for each of 16. 25565264 is a multiple of 16, so one pixel more would add 1344 to
  // 2147482920 and pass 2147483647.
  EXPECT_EQ(bufferSize({17, 1000}, kelMask3x3), 3432);
  EXPECT_EQ(bufferSize({16, 5}, kelMask5x5), 2552);

  // The widest regions whose size the 32 bits of the answer hold.
  EXPECT_EQ(bufferSize({25565264, 1}, kelMask3x3), 2147482920);
  EXPECT_EQ(bufferSize({21474816, 1}, kelMask5x5), 2147482552);
  // A refused query must not write, so this has to be 7 still at the end.
  int32_t bytes = 7;
  EXPECT_EQ(keliFilterLowpassGetBufferSize_32f_C1R({25565265, 1}, kelMask3x3, &bytes), kelErrSizeTooLarge);
  EXPECT_EQ(keliFilterLowpassGetBufferSize_32f_C1R({INT32_MAX, 1}, kelMask5x5, &bytes), kelErrSizeTooLarge);
  EXPECT_EQ(keliFilterLowpassGetBufferSize_32f_C1R({0, 1}, 34, &bytes), kelErrSize);
  EXPECT_EQ(keliFilterLowpassGetBufferSize_32f_C1R({1, 1}, 34, &bytes), kelErrMaskSize);
  EXPECT_EQ(keliFilterLowpassGetBufferSize_32f_C1R({0, 1}, 34, nullptr), kelErrNullPtr);
  EXPECT_EQ(bytes, 7);
}

TEST(Lowpass, ChecksInOrder) {
  float pixels[16] = {};
  uint8_t buffer[4096];
  // Where a case has several faults, the result names the one checked first: pointer, region,
  // step, multiple, border, mask. A step of 18 is long enough for 16 bytes and fails only for not
  // being a multiple of 4.
  const struct {
    const float* src;
    int srcStep, dstStep;
    KelSize size;
    int mask, border;
    KelResult result;
  } cases[] = {{nullptr, 0, 0, {0, 0}, 0, 0, kelErrNullPtr},
               {pixels, 0, 0, {0, 4}, 0, 0, kelErrSize},
               {pixels, 15, 18, {4, 4}, 0, 0, kelErrStep},
               {pixels, 16, 15, {4, 4}, 0, 0, kelErrStep},
               {pixels, -16, 16, {4, 4}, 0, 0, kelErrStep},
               {pixels, 16, 16, {1 << 29, 1}, 0, 0, kelErrStep},  // 4 * width has more than 32 bits
               {pixels, 16, 18, {4, 4}, 0, 0, kelErrStepMultiple},
               {pixels, 16, 16, {4, 4}, 34, kelBorderWrap, kelErrBorder},
               {pixels, 16, 16, {4, 4}, 34, kelBorderMirror, kelErrMaskSize},
               {pixels, 16, 16, {4, 4}, kelMask3x3, kelBorderMirror, kelOk}};
  for (const auto& c : cases) {
    EXPECT_EQ(keliFilterLowpassBorder_32f_C1R(c.src, c.srcStep, pixels, c.dstStep, c.size, c.mask, c.border, 0, buffer),
              c.result)
        << &c - cases;
  }
}

// The mean, wherever images and buffer lie, and in place as well.
TEST(Lowpass, MeanOfTheWindow) {
  for (const KelMaskCode mask : {kelMask3x3, kelMask5x5}) {
    const int reach = mask == kelMask3x3 ? 1 : 2, taps = 2 * reach + 1;
    for (const int border : {+kelBorderReplicate, +kelBorderMirror, +kelBorderConst, +kelBorderInMem}) {
      // Source, result and buffer are shifted at different rates, while the width goes from 23 to
      // 26, so that all remainders of 4 occur.
      for (int place = 0; place < 16; ++place) {
        const KelRect region{2, 2, 23 + place % 4, 17};
        const KelSize size{region.width, region.height};
        Image<float> image(region.width + 4, region.height + 4, 1, {.shift = place});
        Image<float> expected(size.width, size.height), out(size.width, size.height, 1, {.gap = 4, .shift = place / 4});
        image.randomize(1, -100, 100);
        const float value = 30;
        expected.fill([&](int x, int y, int) {
          double sum = 0;
          // Goes through the window row by row: with three taps, i = 5 is the right neighbour, 1
          // across and 0 down.
          for (int i = 0; i < taps * taps; ++i)
            sum += test::borderedPixel(image, region, border, &value, x + i % taps - reach, y + i / taps - reach);
          return sum / (taps * taps);
        });
        const test::Buffer buffer(bufferSize(size, mask), place * 5);
        float* const first = image.at(region.x, region.y);
        ASSERT_EQ(keliFilterLowpassBorder_32f_C1R(first, image.step, out.at(), out.step, size, mask, border, value,
                                                  buffer.data()),
                  kelOk);
        ASSERT_TRUE(test::same(expected, out, 3e-5)) << mask << ", border " << border << ", place " << place;
        keliFilterLowpassBorder_32f_C1R(first, image.step, first, image.step, size, mask, border, value, buffer.data());
        const Image<float>& in = image;
        // expected is used again, now for the result in place, which has to agree with out.
        expected.fill([&](int x, int y, int) { return in.get(region.x + x, region.y + y); });
        ASSERT_TRUE(test::same(out, expected)) << mask << ", border " << border << ", in place";
      }
    }
  }
}

TEST(Lowpass, ImagesBeyondTwoGigabytes) {
  constexpr int rows = 8;
  const test::FarRows<float> image(rows);
  for (int y = 0; y < rows; ++y) *image.row(y) = float(9 * y * y);
  float* const out = image.row(0) + 64;
  const test::Buffer buffer(bufferSize({1, rows}, kelMask3x3));
  EXPECT_EQ(keliFilterLowpassBorder_32f_C1R(image.row(0), image.step, out, image.step, {1, rows}, kelMask3x3,
                                            kelBorderReplicate, 0, buffer.data()),
            kelOk);
  // Three rows of 9 * y * y have the mean 9 * y * y + 6: for y = 1 it is (0 + 9 + 36) / 3 = 15.
  // The first and last rows are left out, because a repeated row breaks this rule: row 0 has the
  // mean 3, not 6.
  for (int y = 1; y + 1 < rows; ++y) EXPECT_FLOAT_EQ(image.row(y)[64], float(9 * y * y + 6)) << y;
}

}  // namespace
}  // namespace kel::filters

/*
 * Checks the low precision row filters, which work in fixed point with 14 fraction bits and take
 * pixels beyond the row from a border rule. check() filters one region and works out every value
 * again from its definition, and its caller passes `inside` to tell in which columns the sum wraps
 * before it is scaled. In general those are the columns whose window lies within the row, but one
 * smoothing kernel has blocks of eight instead. Worked rows and the order of the argument checks
 * follow.
 */
#include <algorithm>
#include <array>
#include <vector>

#include "kelcv/filters.h"
#include "support/border.h"

namespace kel::filters {
namespace {

using test::Image;

// `anchor` is the index of the tap that lies on the output's own pixel: tap k reads pixel x -
// anchor + k.
struct Kernel {
  std::vector<int16_t> taps;
  int anchor, divisor;
  int size() const { return int(taps.size()); }
};

// Filters a region of the image and compares every value with its definition. Sums inside a row, as `inside`
// tells, wrap to 16 bits and their quotients saturate; others are divided as they are and then wrap.
template <int Channels, class Inside>
testing::AssertionResult check(const Image<int16_t>& image, KelRect region, const Kernel& kernel, int border,
                               int misalignment, Inside inside) {
  const int16_t value[3] = {-20000, 300, 77};
  const int n = kernel.size();
  // The filter gets a pointer to each output row and no output step, so the gap may be an odd
  // number of bytes.
  Image<int16_t> out(region.width, region.height, Channels, {.gap = misalignment % 3, .shift = misalignment % 5});
  std::vector<int16_t*> rows;
  for (int y = 0; y < region.height; ++y) rows.push_back(out.at(0, y));
  // The buffer grows with the taps and not with the width, so the filter has to manage with it for
  // a row of any length.
  const test::Buffer buffer((Channels == 1 ? 24 : 208) * n + 96, misalignment);
  const int16_t* const source = image.at(region.x, region.y);
  const KelSize size{region.width, region.height};
  if constexpr (Channels == 1) {
    EXPECT_EQ(keliFilterRowBorderPipeline_Low_16s_C1R(source, image.step, rows.data(), size, kernel.taps.data(), n,
                                                      kernel.anchor, border, value[0], kernel.divisor, buffer.data()),
              kelOk);
  } else {
    // The border value lies where the first row goes.
    std::memcpy(rows[0], value, sizeof value);
    // The filter has to read the three border values before it writes its first output over them.
    EXPECT_EQ(keliFilterRowBorderPipeline_Low_16s_C3R(source, image.step, rows.data(), size, kernel.taps.data(), n,
                                                      kernel.anchor, border, rows[0], kernel.divisor, buffer.data()),
              kelOk);
  }

  Image<int16_t> right(region.width, region.height, Channels);
  right.fill([&](int x, int y, int c) {
    int64_t sum = 0;
    for (int k = 0; k < n; ++k) {
      sum += kernel.taps[size_t(k)] * test::borderedPixel(image, region, border, value, x - kernel.anchor + k, y, c);
    }
    // The quotient is cut towards zero: 3 gives 5461 and -1 gives -16384, while 20000 gives 0 and
    // with it a result of 0 everywhere.
    const int scale = 16384 / kernel.divisor;
    // Take a sum of 60000 and divisor 2. Inside, it wraps to -5536 and gives -2768; elsewhere
    // 60000 * 8192 >> 14 is 30000. A quotient of 32768 is cut to 32767 inside and wraps to -32768
    // elsewhere.
    return inside(x) ? int16_t(std::min(int16_t(sum) * scale >> 14, 32767)) : int16_t(sum * scale >> 14);
  });
  return test::same(right, out) << " (" << n << " taps, anchor " << kernel.anchor << ", divisor " << kernel.divisor
                                << ", border " << border << ", width " << region.width << ")";
}

TEST(LowPrecisionRows, EveryWidthKernelAndBorder) {
  int round = 0;
  for (int n = 1; n <= 20; ++n) {
    for (const int width : {1, 2, 3, 4, 5, 7, 9, 12, 17, 23, 31, 40, 71, 84}) {
      for (const int border : {1, 3, 6, 240, 1 | 64, 3 | 128, 6 | 64, 3 | 64 | 32, 6 | 192}) {
        ++round;
        // The remainder keeps the anchor within 0 to n - 1, outside of which the filter returns
        // kelErrAnchor.
        Kernel kernel{{}, round % n, std::array{1, 3, -1, 16, 20000}[size_t(round % 5)]};
        // Multiples of 12345 cut to 16 bits give large taps of either sign, so that sums wrap
        // often.
        for (int k = 0; k < n; ++k) kernel.taps.push_back(int16_t((round + k) * 12345));
        // With 5 taps, anchor 2 and a width of 9 this holds for x from 2 to 6. Pixels that exist
        // in memory beyond the row do not widen it.
        const auto inside = [&](int x) { return x >= kernel.anchor && x - kernel.anchor + n <= width; };
        // Pixels beyond the row exist only where the border word says so.
        const int left = border & 64 ? n : 0, right = border & 128 ? n : 0;
        const KelRect region{left, 0, width, 2};
        if (round % 3 == 0) {
          // The source step has to be a multiple of two bytes, so the gap is even.
          Image<int16_t> image(left + width + right, 2, 3, {.gap = 2 * (round % 4), .shift = round % 2});
          ASSERT_TRUE(check<3>(image.randomize(uint32_t(round)), region, kernel, border, round % 64, inside));
        } else {
          Image<int16_t> image(left + width + right, 2, 1, {.gap = 2 * (round % 4), .shift = round % 2});
          ASSERT_TRUE(check<1>(image.randomize(uint32_t(round)), region, kernel, border, round % 64, inside));
        }
      }
    }
  }
}

// Smoothing by sixteenths has another idea of what is inside: whole blocks of eight, from the first pixel on.
TEST(LowPrecisionRows, SmoothingWorksInBlocks) {
  for (int width = 9; width <= 40; ++width) {
    Image<int16_t> image(width, 3);
    image.randomize(uint32_t(width));
    const KelRect region{0, 0, width, 3};
    // A window that hangs over the left end still counts as inside: the blocks cover x from 0 to 7
    // at a width of 17, and from 0 to 15 at 18.
    const auto blocks = [&](int x) { return x < (width - 2) / 8 * 8; };
    const auto windows = [&](int x) { return x >= 2 && x < width - 2; };
    const Kernel smooth{{1, 4, 6, 4, 1}, 2, 16};
    // By the formula a width of 10 would have a block too, as 8 / 8 * 8 is 8, but blocks begin
    // only at 11.
    if (width >= 11) {
      EXPECT_TRUE(check<1>(image, region, smooth, kelBorderReplicate, 0, blocks));
    } else {
      EXPECT_TRUE(check<1>(image, region, smooth, kelBorderReplicate, 0, windows));
    }
    // From here on one condition at a time is changed: the border word, the channels, the last
    // tap, the fourth tap, the divisor. Each change brings back the rule of whole windows.
    EXPECT_TRUE(check<1>(image, region, smooth, kelBorderReplicate | kelBorderInMemTop, 0, windows));
    Image<int16_t> pixels(width, 3, 3);
    EXPECT_TRUE(check<3>(pixels.randomize(7), region, smooth, kelBorderReplicate, 0, windows));
    EXPECT_TRUE(check<1>(image, region, {{1, 4, 6, 4, 2}, 2, 16}, kelBorderReplicate, 0, windows));
    EXPECT_TRUE(check<1>(image, region, {{1, 4, 6, 5, 1}, 2, 16}, kelBorderReplicate, 0, windows));
    EXPECT_TRUE(check<1>(image, region, {{1, 4, 6, 4, 1}, 2, 15}, kelBorderReplicate, 0, windows));
  }
}

TEST(LowPrecisionRows, KnownValues) {
  // In the first row 3 * 20000 = 60000 wraps everywhere but at the two ends. In the last two, 16 *
  // 4096 = 65536 wraps to 0: with blocks in the first eight values, with windows at x from 2 to 8.
  // They differ only in the bit 16 of the border word.
  const struct {
    std::vector<int16_t> taps;
    int divisor, border;
    int16_t pixel;
    std::array<int16_t, 11> row;
  } cases[] = {
      {{1, 1, 1}, 2, 1, 20000, {30000, -2768, -2768, -2768, -2768, -2768, -2768, -2768, -2768, -2768, 30000}},
      {{0, 1, 0}, -1, 1, -32768, {-32768, 32767, 32767, 32767, 32767, 32767, 32767, 32767, 32767, 32767, -32768}},
      {{1, 4, 6, 4, 1}, 16, 1, 4096, {0, 0, 0, 0, 0, 0, 0, 0, 4096, 4096, 4096}},
      {{1, 4, 6, 4, 1}, 16, 17, 4096, {4096, 4096, 0, 0, 0, 0, 0, 0, 0, 4096, 4096}},
  };
  for (const auto& c : cases) {
    std::array<int16_t, 11> source, out;
    source.fill(c.pixel);
    int16_t* const row = out.data();
    // 24 bytes for each of five taps and 96 more, as check() reckons for one channel.
    uint8_t buffer[216];
    const int taps = int(c.taps.size());
    EXPECT_EQ(keliFilterRowBorderPipeline_Low_16s_C1R(source.data(), 22, &row, {11, 1}, c.taps.data(), taps, taps / 2,
                                                      c.border, 0, c.divisor, buffer),
              kelOk);
    EXPECT_EQ(out, c.row) << "border " << c.border << ", divisor " << c.divisor;
  }
}

TEST(LowPrecisionRows, ChecksInOrder) {
  const int16_t source[6] = {}, taps[3] = {}, value[3] = {};
  int16_t out[6];
  // The second row is missing, so a height of 2 is refused and a height of 1 is not.
  int16_t* const rows[2] = {out, nullptr};
  uint8_t buffer[720];
  const auto run = [&](int step, KelSize size, int n, int anchor, int border, const int16_t* borderValue, int divisor) {
    return keliFilterRowBorderPipeline_Low_16s_C3R(source, step, rows, size, taps, n, anchor, border, borderValue,
                                                   divisor, buffer);
  };
  // From call to call more of the arguments are right, which shows the order of the checks: size,
  // pointers, taps, anchor, step, divisor and then the border.
  EXPECT_EQ(run(0, {0, 2}, 0, 3, 2, nullptr, 0), kelErrSize);
  EXPECT_EQ(run(0, {2, 2}, 0, 3, 2, value, 0), kelErrNullPtr);
  EXPECT_EQ(run(0, {2, 1}, 0, 3, 1, nullptr, 0), kelErrNullPtr);
  EXPECT_EQ(run(0, {2, 1}, 0, 3, 2, value, 0), kelErrSize);
  EXPECT_EQ(run(0, {2, 1}, 3, 3, 2, value, 0), kelErrAnchor);
  EXPECT_EQ(run(0, {2, 1}, 3, -1, 2, value, 0), kelErrAnchor);
  // Two pixels of three 16-bit values take 12 bytes, so 11 is too short and 13 is no multiple of
  // two.
  EXPECT_EQ(run(11, {2, 1}, 3, 1, 2, value, 0), kelErrStep);
  EXPECT_EQ(run(13, {2, 1}, 3, 1, 2, value, 0), kelErrStepMultiple);
  EXPECT_EQ(run(12, {2, 1}, 3, 1, 2, value, 0), kelErrBadArg);
  EXPECT_EQ(run(12, {2, 1}, 3, 1, 2, value, 1), kelErrBorder);
  EXPECT_EQ(run(12, {1 << 30, 1}, 3, 1, 1, value, 1), kelErrStep);  // 6 * 2^30 bytes to a row
  EXPECT_EQ(run(12, {2, 1}, 3, 1, 1, value, 1), kelOk);
}

}  // namespace
}  // namespace kel::filters

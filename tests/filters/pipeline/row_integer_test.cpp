/*
 * Checks the integer row filters bit for bit against slow definitions of single values. The two
 * overloads of value compute one result from the pixels under the taps, including the order of
 * float additions and the rounding that depend on the place in the row. check runs a filter over a
 * random image and compares it with value, and checkAll does this for bytes and shorts with one
 * and three channels. Kernels come from makeKernel or fixed lists, and round seeds the image and
 * picks its layout. The remaining tests compare with literal results, status codes and buffer
 * sizes.
 */
#include <algorithm>
#include <array>
#include <vector>

#include "kelcv/filters.h"
#include "support/border.h"
#include "support/traps.h"

namespace kel::filters {
namespace {

using test::Image;

struct Kernel {
  std::vector<int16_t> taps;
  // The anchor is the index of the tap that lies on the pixel being computed, from 0 to size() -
  // 1. The divisor may be negative but not 0.
  int anchor, divisor;
  int size() const { return int(taps.size()); }
};

// --- One value, as it is defined ---

int16_t rounded(float x) { return int16_t(std::nearbyint(std::clamp(x, -32768.0f, 32767.0f))); }
// The cast drops the fraction, so 7.5 gives 7 where rounded gives 8. Both clamp first, because
// converting a float outside the range of int16_t is undefined.
int16_t truncated(float x) { return int16_t(std::clamp(x, -32768.0f, 32767.0f)); }

// Below, x are the pixels under the taps, and the value is number i of the n that a row's middle or one of its
// ends has.
int16_t value(const Kernel& kernel, const uint8_t* x, int channels, bool middle, int i, int n) {
  int64_t sum = 0;
  for (int k = 0; k < kernel.size(); ++k) sum += int64_t(kernel.taps[size_t(k)]) * x[k];
  // Multiplying by the reciprocal is not the same as dividing: the reciprocal is itself rounded,
  // so the last bit can differ.
  const float quotient = float(sum) * (1 / float(kernel.divisor));
  const bool general = kernel.size() != 3 && kernel.size() != 5;
  if (channels == 1 && kernel.size() == 3) return rounded(quotient);
  // Of 7 middle pixels, the first 7 / 4 * 4 = 4 are rounded and the other three are truncated like
  // the ends.
  if (channels == 3 && general) return middle && i < n / 4 * 4 ? rounded(quotient) : truncated(quotient);
  return middle ? rounded(quotient) : truncated(quotient);
}

// Here the place in the row decides the order of additions, while every result is rounded. The
// flag for the middle is ignored, so a long enough end is treated like the middle.
int16_t value(const Kernel& kernel, const int16_t* x, int channels, bool, int i, int n) {
  const auto& t = kernel.taps;
  const int taps = kernel.size();
  const float reciprocal = 1 / float(kernel.divisor);
  int magnitude = 0;
  bool lowest = false;
  for (const int tap : t) magnitude += std::abs(tap), lowest |= tap == -32768;

  // With a magnitude of at most 65534, no sum exceeds 65534 * 32768 = 2147418112, which an int
  // holds.
  if (channels == 1 && magnitude < 65535 && (taps == 3 || taps == 5 || !lowest)) {
    const auto exact = [&](int from, int to) {
      int sum = 0;
      for (int k = from; k < to; ++k) sum += t[size_t(k)] * x[k];
      return float(sum);
    };
    if (taps == 3 || taps == 5) return rounded(exact(0, taps) * reciprocal);
    // In a part of 20 values, the first (20 - 8) / 8 * 8 = 8 add their taps in groups of four
    // before converting to float, and the others convert each product by itself. With 9 taps there
    // are two groups, and tap 8 is added alone.
    const int groups = n >= 16 && i < (n - 8) / 8 * 8 ? taps / 4 : 0;
    float sum = 0;
    for (int g = 0; g < groups; ++g) sum += exact(4 * g, 4 * g + 4);
    for (int k = 4 * groups; k < taps; ++k) sum += exact(k, k + 1);
    return rounded(sum * reciprocal);
  }

  // From here on each tap is scaled before it meets its pixel. The brackets below belong to the
  // expected result, because float addition is not associative.
  const auto w = [&](int k) { return float(t[size_t(k)]) * reciprocal; };
  const auto p = [&](int k) { return float(x[k]) * w(k); };
  // Symmetric taps share a weight, so their pixels are added first, exactly, as ints, and there is
  // one rounded product instead of two.
  const auto both = [&](int k) { return float(x[k] + x[taps - 1 - k]) * w(k); };
  const bool vector = n >= 8 && i < (n - 4) / 4 * 4;
  if (channels == 1 && taps == 3) {
    if (!vector) return rounded((p(0) + p(1)) + p(2));
    return rounded(t[0] == t[2] ? both(0) + p(1) : (p(0) + p(2)) + p(1));
  }
  if (channels == 1 && taps == 5) {
    if (!vector) return rounded((p(3) + p(2)) + ((p(0) + p(1)) + p(4)));
    if (t[0] == t[4] && t[1] == t[3]) return rounded(both(0) + (both(1) + p(2)));
    return rounded(((p(0) + p(3)) + p(4)) + (p(1) + p(2)));
  }
  // The first tap of three joins the running sum, and the other two are added to each other before
  // they join it. With 4 taps, tap 3 is left for the second loop.
  float sum = 0;
  int k = 0;
  for (; k + 3 <= taps; k += 3) sum = (sum + p(k)) + (p(k + 1) + p(k + 2));
  for (; k < taps; ++k) sum += p(k);
  return rounded(sum);
}

// --- Whole rows ---

constexpr auto sizeFunction(uint8_t, int channels) {
  return channels == 1 ? keliFilterRowBorderPipelineGetBufferSize_8u16s_C1R
                       : keliFilterRowBorderPipelineGetBufferSize_8u16s_C3R;
}
constexpr auto sizeFunction(int16_t, int channels) {
  return channels == 1 ? keliFilterRowBorderPipelineGetBufferSize_16s_C1R
                       : keliFilterRowBorderPipelineGetBufferSize_16s_C3R;
}

// Filters an image of the given size and compares every value with its definition. The last row of the destination
// gets the first row of the source.
template <int Channels, class T, class Run>
testing::AssertionResult check(Run run, KelSize size, const Kernel& kernel, int border, int round) {
  const int n = kernel.size(), width = size.width;
  // Pixels beyond a row exist only where the border word says so.
  const int left = border & 64 ? n : 0, right = border & 128 ? n : 0;
  const KelRect region{left, 0, width, size.height};
  Image<T> image(left + width + right, size.height, Channels,
                 {.gap = int(sizeof(T)) * (round % 4), .shift = round % 5, .atStart = round % 2 == 0});
  image.randomize(uint32_t(round));
  // For bytes, T(-20000) wraps to 224. The three values differ, so mixed-up channels show.
  const T borderValue[3] = {T(-20000), 30, 77};

  int32_t bytes = 0;
  EXPECT_EQ(sizeFunction(T(), Channels)(size, n, &bytes), kelOk);
  const test::Buffer buffer(bytes, round % 70 - 6);
  Image<int16_t> out(width, size.height, Channels, {.gap = round % 3, .shift = round % 7});
  std::vector<int16_t*> rows;
  // rows[0] is the bottom row, which is why the expected values below read source row size.height
  // - 1 - y.
  for (int y = size.height; y-- > 0;) rows.push_back(out.at(0, y));
  const auto filter = [&](auto value) {
    const test::Traps traps;
    return run(image.at(left), image.step, rows.data(), size, kernel.taps.data(), n, kernel.anchor, border, value,
               kernel.divisor, buffer.data());
  };
  if constexpr (Channels == 1) {
    EXPECT_EQ(filter(borderValue[0]), kelOk);
  } else {
    // The border value lies where the first row goes.
    std::memcpy(rows[0], borderValue, sizeof borderValue);
    // The expected values use the untouched borderValue, so a filter that still read its border
    // value after writing the first row could fail here.
    EXPECT_EQ(filter(reinterpret_cast<const T*>(rows[0])), kelOk);
  }

  // Windows before first reach past the left end, and those from last on past the right end. With
  // 11 pixels, 5 taps and anchor 2, the middle is 2 to 8; with 4 pixels, first and last are both 2
  // and there is no middle.
  const int first = std::min(kernel.anchor, width), last = std::max(first, width - n + 1 + kernel.anchor);
  Image<int16_t> expected(width, size.height, Channels);
  std::vector<T> x(size_t(n), T{});
  expected.fill([&](int i, int y, int c) {
    for (int k = 0; k < n; ++k) {
      x[size_t(k)] =
          test::borderedPixel(image, region, border, borderValue, i - kernel.anchor + k, size.height - 1 - y, c);
    }
    // The index is relative to its part and the count is that part's length, because value chooses
    // its order by them.
    if (i < first) return value(kernel, x.data(), Channels, false, i, first);
    if (i < last) return value(kernel, x.data(), Channels, true, i - first, last - first);
    return value(kernel, x.data(), Channels, false, i - last, width - last);
  });
  return test::same(expected, out) << " (" << n << " taps, anchor " << kernel.anchor << ", divisor " << kernel.divisor
                                   << ", border " << border << ", round " << round << ")";
}

// Taps of many magnitudes, because it depends on them how sums are made; with a divisor that keeps most results in
// range.
Kernel makeKernel(int n, int anchor, int round) {
  std::mt19937 random{uint32_t(round)};
  const auto oneOf = [&](auto... choices) { return std::array{choices...}[random() % sizeof...(choices)]; };
  Kernel kernel{{}, anchor, 1};
  // Magnitudes can add up to n * most. For n = 8 that is 24, 136, 520, 65536 or 262136, so sums
  // can fall on both sides of the limit of 65535 in value.
  const int most = oneOf(3, 128 / n + 1, 512 / n + 1, 65535 / n + 1, 32767);
  for (int k = 0; k < n; ++k)
    kernel.taps.push_back(int16_t(std::min(int(random() % uint32_t(2 * most + 1)) - most, 32767)));
  if (oneOf(0, 0, 1)) {
    for (int k = 0; k < n / 2; ++k) kernel.taps[size_t(n - 1 - k)] = kernel.taps[size_t(k)];
  }
  // This comes after the mirroring, so it can break the symmetry again, and before the sum, so
  // that the divisor takes it into account.
  if (oneOf(0, 0, 0, 0, 0, 1)) kernel.taps[random() % size_t(n)] = -32768;
  int sum = 0;
  for (const int tap : kernel.taps) sum += std::abs(tap);
  // No choice is 0: a sum of 9 gives 1, 2, -5, 4 or 10, and a sum of 0 gives 1, 2, -1, 1 or 1.
  kernel.divisor = oneOf(1, 2, -sum / 2 - 1, sum / 3 + 1, sum + 1);
  return kernel;
}

// Stops at the first variant that fails, so the returned message is about that one.
testing::AssertionResult checkAll(KelSize size, const Kernel& kernel, int border, int round) {
  auto result = check<1, uint8_t>(keliFilterRowBorderPipeline_8u16s_C1R, size, kernel, border, round);
  if (result) result = check<3, uint8_t>(keliFilterRowBorderPipeline_8u16s_C3R, size, kernel, border, round);
  if (result) result = check<1, int16_t>(keliFilterRowBorderPipeline_16s_C1R, size, kernel, border, round);
  if (result) result = check<3, int16_t>(keliFilterRowBorderPipeline_16s_C3R, size, kernel, border, round);
  return result;
}

TEST(IntegerRows, EveryKernelAnchorWidthAndBorder) {
  constexpr int borders[] = {1, 3, 6, 240, 1 | 64, 3 | 128, 6 | 64, 3 | 64 | 32, 6 | 192};
  int round = 0;
  for (int n = 1; n <= 17; ++n) {
    for (int anchor = 0; anchor < n; ++anchor) {
      // From width n on, the middle has width - n + 1 values. These widths give 1 to 4, 7 to 9, 15
      // to 17 and 38 of them, around the limits of 4, 8 and 16 in value.
      for (const int width :
           {1, 2, n - 1, n, n + 1, n + 2, n + 3, n + 6, n + 7, n + 8, n + 14, n + 15, n + 16, n + 37}) {
        // Counting before the skip gives a case the same round, and so the same kernel and border,
        // in sanitized builds.
        ++round;
        if (width < 1 || (test::kSanitized && round % 5 != 0)) continue;
        ASSERT_TRUE(checkAll({width, 2}, makeKernel(n, anchor, round), borders[round % 9], round));
      }
    }
  }
}

// Sums beyond 32 bits, and windows longer than a piece of the row that is worked on at a time.
TEST(IntegerRows, LongKernelsAndRows) {
  const auto alike = [](int n, int tap, int divisor) {
    return Kernel{std::vector<int16_t>(size_t(n), int16_t(tap)), n / 3, divisor};
  };
  // 258 is the smallest count for which 255 * 32767 * n exceeds 2147483647.
  for (const int n : {258, 300, 700}) {
    EXPECT_TRUE(checkAll({n + 40, 2}, alike(n, 32767, n * 32767), kelBorderMirror, n));
    EXPECT_TRUE(checkAll({n + 40, 2}, alike(n, -32768, 1), kelBorderMirror, n));
    // These rows are shorter than the kernel and have no middle. For n = 300, the window of pixel
    // 149 ends at 149 - 100 + 299 = 348, more than a whole row past the end.
    EXPECT_TRUE(checkAll({n / 2, 2}, alike(n, 1, n), kelBorderMirror, n));
  }
}

// Sums of floats are added in a fixed order. Another one changes one result in a thousand, so here are many, and
// large ones.
TEST(IntegerRows, EveryBit) {
  std::mt19937 random{1};
  // The magnitudes of the first kernel add up to 65534, the last total summed as integers, and
  // those of the next two to 65535. The symmetric ones lie beyond that, so their outer pixels are
  // added first.
  std::vector<std::vector<int16_t>> kernels{{30000, -30000, 5534},
                                            {30000, -30000, 5535},
                                            {9000, 30000, -20000, 6535},
                                            {30001, 12345, 30001},
                                            {-29007, 20001, -29007}};
  for (int n = 3; n <= 9; ++n) {
    // Up to 65000 / n the total stays below 65535, while 32767 can exceed it. The range ends at
    // -most, so -32768 does not occur.
    for (const int most : {2000 / n, 65000 / n, 32767, 32767, 32767}) {
      std::vector<int16_t> taps;
      for (int k = 0; k < n; ++k) taps.push_back(int16_t(int(random() % uint32_t(2 * most)) - most));
      kernels.push_back(taps);
      for (int k = 0; k < n / 2; ++k) taps[size_t(n - 1 - k)] = taps[size_t(k)];
      kernels.push_back(taps);
    }
  }
  int round = 0;
  for (const auto& taps : kernels) {
    int sum = 0;
    for (const int tap : taps) sum += std::abs(tap);
    if (test::kSanitized && ++round % 5 != 0) continue;
    EXPECT_TRUE(checkAll({1500, 1}, {taps, 1, sum / 2 + 1}, kelBorderReplicate, ++round));
    // The last few values of a row have an order of their own.
    EXPECT_TRUE(checkAll({int(taps.size()) + 7, 300}, {taps, 0, sum / 2 + 1}, kelBorderReplicate, ++round));
  }
}

TEST(IntegerRows, ImagesBeyondTwoGigabytes) {
  const test::FarRows<uint8_t> source(4);
  int16_t out[4] = {};
  int16_t* const rows[] = {&out[0], &out[1], &out[2], &out[3]};
  const int16_t tap = 2;
  uint8_t buffer[36 + 144];
  // Each row has its own pixel, so rows taken for one another show in the results.
  for (int y = 0; y < 4; ++y) *source.row(y) = uint8_t(y + 1);
  EXPECT_EQ(
      keliFilterRowBorderPipeline_8u16s_C1R(source.row(0), source.step, rows, {1, 4}, &tap, 1, 0, 1, 0, 1, buffer),
      kelOk);
  for (int y = 0; y < 4; ++y) EXPECT_EQ(out[y], 2 * y + 2);
}

TEST(IntegerRows, KnownValues) {
  using Row = std::vector<int16_t>;
  // The source repeats one pixel, and border 1 continues it beyond the ends, so all sums of a case
  // are equal. In the first, 15 / 2 = 7.5 becomes 8 or 7 by its place alone.
  const struct {
    Row taps;
    int anchor, divisor;
    uint8_t pixel;
    Row row;
  } cases[] = {
      // Halves are rounded to even inside the row, and toward zero at its ends.
      {{1, 1, 1, 1, 1}, 2, 2, 3, {7, 7, 8, 8, 8, 8, 8, 8, 8, 7, 7}},
      {{-1, -1, -1, -1, -1}, 2, 2, 3, {-7, -7, -8, -8, -8, -8, -8, -8, -8, -7, -7}},
      {{1, 1, 1, 1, 1}, 2, 2, 3, {7, 7, 7, 7}},
      {{1, 1, 1}, 1, 2, 5, {8, 8, 8, 8}},
      {{128}, 0, 1, 2, {256, 256}},  // one more than fits into a signed byte
      {{-128}, 0, 1, 255, {-32640}},
  };
  for (const auto& c : cases) {
    const int width = int(c.row.size()), n = int(c.taps.size());
    const std::vector<uint8_t> source(size_t(width), c.pixel);
    Row out(size_t(width), 0);
    int16_t* const row = out.data();
    uint8_t buffer[36 * 5 + 144];
    EXPECT_EQ(keliFilterRowBorderPipeline_8u16s_C1R(source.data(), width, &row, {width, 1}, c.taps.data(), n, c.anchor,
                                                    1, 0, c.divisor, buffer),
              kelOk);
    EXPECT_EQ(out, c.row);
  }

  // With three channels and no kernel of 3 or 5 taps, the middle is rounded in groups of four pixels.
  const std::vector<uint8_t> source(30, 3);
  const int16_t taps[] = {1, 1, 1, 1};
  const uint8_t value[3] = {};
  Row out(30);
  int16_t* const row = out.data();
  uint8_t buffer[60 * 4 + 144];
  EXPECT_EQ(keliFilterRowBorderPipeline_8u16s_C3R(source.data(), 30, &row, {10, 1}, taps, 4, 1, 1, value, 8, buffer),
            kelOk);
  // Each sum is 12, and 12 / 8 = 1.5. The middle is pixels 1 to 7, of which the first four are
  // rounded to 2: pixels 1 to 4, or values 3 to 14.
  for (int i = 0; i < 30; ++i) EXPECT_EQ(out[size_t(i)], i >= 3 && i < 15 ? 2 : 1) << i;
}

// --- Arguments ---

// All row filters share their checks. But where both the border and the divisor are wrong, it depends on the filter
// which one is complained of.
TEST(IntegerRows, BorderAndDivisor) {
  const int16_t source[6] = {}, taps[3] = {};
  const uint8_t bytes[7] = {};
  int16_t out[6];
  int16_t* const row = out;
  // This is the size for three taps of the byte filter with three channels, the largest among the
  // four filters called here.
  uint8_t buffer[324];
  const struct {
    int border, divisor;
    KelResult bytes, bytePixels, shorts, shortPixels;
  } cases[] = {
      {2, 0, kelErrBorder, kelErrBadArg, kelErrBadArg, kelErrBorder},
      {2, 1, kelErrBorder, kelErrBorder, kelErrBorder, kelErrBorder},
      {1, 0, kelErrBadArg, kelErrBadArg, kelErrBadArg, kelErrBadArg},
      {1, -1, kelOk, kelOk, kelOk, kelOk},
  };
  for (const auto& c : cases) {
    const auto run = [&](auto filter, auto* from, int step, auto value) {
      return filter(from, step, &row, {2, 1}, taps, 3, 1, c.border, value, c.divisor, buffer);
    };
    EXPECT_EQ(run(keliFilterRowBorderPipeline_8u16s_C1R, bytes, 3, 0), c.bytes);
    EXPECT_EQ(run(keliFilterRowBorderPipeline_8u16s_C3R, bytes, 7, bytes), c.bytePixels);
    EXPECT_EQ(run(keliFilterRowBorderPipeline_16s_C1R, source, 4, 0), c.shorts);
    EXPECT_EQ(run(keliFilterRowBorderPipeline_16s_C3R, source, 12, source), c.shortPixels);
  }
}

TEST(RowBufferSizes, AllFilters) {
  const struct {
    KelResult (*query)(KelSize, int32_t, int32_t*);
    int three, largest;  // size for three taps; the longest kernel whose size can be told
  } cases[] = {
      {keliFilterRowBorderPipelineGetBufferSize_16s_C1R, 256, 44739240},
      {keliFilterRowBorderPipelineGetBufferSize_16s_C3R, 216, 53687088},
      {keliFilterRowBorderPipelineGetBufferSize_16u_C1R, 224, 44739240},
      {keliFilterRowBorderPipelineGetBufferSize_16u_C3R, 416, 19173960},
      {keliFilterRowBorderPipelineGetBufferSize_32f_C1R, 288, 33554430},
      {keliFilterRowBorderPipelineGetBufferSize_32f_C3R, 672, 11184810},
      {keliFilterRowBorderPipelineGetBufferSize_8u16s_C1R, 252, 59652319},
      {keliFilterRowBorderPipelineGetBufferSize_8u16s_C3R, 324, 35791391},
      {keliFilterRowBorderPipelineGetBufferSize_Low_16s_C1R, 168, 89478481},
      {keliFilterRowBorderPipelineGetBufferSize_Low_16s_C3R, 720, 10324440},
  };
  for (const auto& c : cases) {
    int32_t size = -1;
    // The null pointer is reported even though the width is 0 as well, so it is checked first.
    EXPECT_EQ(c.query({0, 1}, 3, nullptr), kelErrNullPtr);
    EXPECT_EQ(c.query({0, 1}, 3, &size), kelErrSize);
    EXPECT_EQ(c.query({1, 0}, 3, &size), kelErrSize);
    EXPECT_EQ(c.query({1, 1}, 0, &size), kelErrSize);
    // For bytes with one channel, 36 * 59652319 + 144 = 2147483628 still fits into int32_t, and
    // one more tap would not.
    EXPECT_EQ(c.query({1, 1}, c.largest + 1, &size), kelErrSizeTooLarge);
    // None of the failed queries may have written a size.
    EXPECT_EQ(size, -1);
    EXPECT_EQ(c.query({1, 1}, c.largest, &size), kelOk);
    EXPECT_EQ(c.query({1, 1}, 3, &size), kelOk);
    EXPECT_EQ(size, c.three);
  }
}

}  // namespace
}  // namespace kel::filters

/*
 * Compares the integer row filters with a definition of each single value, for bytes and shorts
 * with one and three channels. The test walks through kernel lengths, anchors and widths, and a
 * running round selects the kernel's taps, the border and the image layout. check filters two
 * random rows into swapped destination rows, rebuilds the window of every value through
 * borderedPixel and hands it to the overload of value for the pixel type. The comparison is exact,
 * so value has to repeat the order in which floats are added.
 */
#include <array>
#include <vector>

#include "kelcv/filters.h"
#include "support/border.h"

namespace kel {
namespace {

using test::Image;

struct Kernel {
  std::vector<int16_t> taps;
  // The window of pixel i begins at pixel i - anchor, so an anchor of 0 puts the whole window at i
  // and to its right.
  int anchor, divisor;
  int size() const { return int(taps.size()); }
};

// --- One value, as it is defined ---

int16_t rounded(float x) { return int16_t(std::nearbyint(std::clamp(x, -32768.0f, 32767.0f))); }
// Fractions are cut toward zero here, so -7.5 becomes -7, while rounded takes halves to the even
// neighbour, -8.
int16_t truncated(float x) { return int16_t(std::clamp(x, -32768.0f, 32767.0f)); }

// Below, x are the pixels under the taps, and the value is number i of the n that a row's middle or one of its
// ends has.
int16_t value(const Kernel& kernel, const uint8_t* x, int channels, bool middle, int i, int n) {
  // The 64-bit sum is exact, so the only roundings are those of the conversion, the reciprocal and
  // their product.
  int64_t sum = 0;
  for (int k = 0; k < kernel.size(); ++k) sum += int64_t(kernel.taps[size_t(k)]) * x[k];
  const float quotient = float(sum) * (1 / float(kernel.divisor));
  const bool general = kernel.size() != 3 && kernel.size() != 5;
  if (channels == 1 && kernel.size() == 3) return rounded(quotient);
  // The remainder of the middle is truncated too: of 10 pixels, numbers 8 and 9 are.
  if (channels == 3 && general) return middle && i < n / 4 * 4 ? rounded(quotient) : truncated(quotient);
  return middle ? rounded(quotient) : truncated(quotient);
}

int16_t value(const Kernel& kernel, const int16_t* x, int channels, bool, int i, int n) {
  const auto& t = kernel.taps;
  const int taps = kernel.size();
  const float reciprocal = 1 / float(kernel.divisor);
  int magnitude = 0;
  bool lowest = false;
  for (const int tap : t) magnitude += std::abs(tap), lowest |= tap == -32768;

  // Below this limit an int holds every sum of products with 16-bit pixels. A tap of -32768 sends
  // kernels other than those of 3 and 5 taps to the float sums further down.
  if (channels == 1 && magnitude < 65535 && (taps == 3 || taps == 5 || !lowest)) {
    const auto exact = [&](int from, int to) {
      int sum = 0;
      for (int k = from; k < to; ++k) sum += t[size_t(k)] * x[k];
      return float(sum);
    };
    if (taps == 3 || taps == 5) return rounded(exact(0, taps) * reciprocal);
    // Values near the end of a part, and parts of fewer than 16, have no groups. With 16 values,
    // the first (16 - 8) / 8 * 8 = 8 have them.
    const int groups = n >= 16 && i < (n - 8) / 8 * 8 ? taps / 4 : 0;
    float sum = 0;
    for (int g = 0; g < groups; ++g) sum += exact(4 * g, 4 * g + 4);
    for (int k = 4 * groups; k < taps; ++k) sum += exact(k, k + 1);
    return rounded(sum * reciprocal);
  }

  const auto w = [&](int k) { return float(t[size_t(k)]) * reciprocal; };
  const auto p = [&](int k) { return float(x[k]) * w(k); };
  const auto both = [&](int k) { return float(x[k] + x[taps - 1 - k]) * w(k); };
  // With 12 values, the first (12 - 4) / 4 * 4 = 8 take the vector order and the last four the
  // other one. The two orders can differ in the last bit.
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
  float sum = 0;
  int k = 0;
  // For 5 taps with three channels this gives (p(0) + (p(1) + p(2))), then taps 3 and 4 one after
  // the other.
  for (; k + 3 <= taps; k += 3) sum = (sum + p(k)) + (p(k + 1) + p(k + 2));
  for (; k < taps; ++k) sum += p(k);
  return rounded(sum);
}

// --- Whole rows ---

constexpr auto sizeFunction(uint8_t, int channels) {
  return channels == 1 ? keliFilterRowBorderPipelineGetBufferSize_8u16s_C1R
                       : keliFilterRowBorderPipelineGetBufferSize_8u16s_C3R;
}
// The unnamed argument only selects the overload by pixel type, so callers pass T().
constexpr auto sizeFunction(int16_t, int channels) {
  return channels == 1 ? keliFilterRowBorderPipelineGetBufferSize_16s_C1R
                       : keliFilterRowBorderPipelineGetBufferSize_16s_C3R;
}

// Filters two rows of the given width and compares every value with its definition.
template <int Channels, class T, class Run>
testing::AssertionResult check(Run run, int width, const Kernel& kernel, int border, int round) {
  const int n = kernel.size();
  // Pixels beyond a row exist only where the border word says so.
  const int left = border & 64 ? n : 0, right = border & 128 ? n : 0;
  const KelRect region{left, 0, width, 2};
  Image<T> image(left + width + right, 2, Channels,
                 {.gap = int(sizeof(T)) * (round % 4), .shift = round % 5, .atStart = round % 2 == 0});
  image.randomize(uint32_t(round));
  const T borderValue[3] = {T(-20000), 30, 77};

  int32_t size = 0;
  EXPECT_EQ(sizeFunction(T(), Channels)({width, 2}, n, &size), kelOk);
  const test::Buffer buffer(size, round % 70 - 6);
  Image<int16_t> out(width, 2, Channels, {.gap = round % 3, .shift = round % 7});
  // The rows are swapped, so a filter that ignored the row pointers and wrote in memory order
  // would fail. The expected values read source row 1 - y to match.
  int16_t* const rows[] = {out.at(0, 1), out.at(0, 0)};
  KelResult status;
  if constexpr (Channels == 1) {
    status = run(image.at(left), image.step, rows, {width, 2}, kernel.taps.data(), n, kernel.anchor, border,
                 borderValue[0], kernel.divisor, buffer.data());
  } else {
    status = run(image.at(left), image.step, rows, {width, 2}, kernel.taps.data(), n, kernel.anchor, border,
                 borderValue, kernel.divisor, buffer.data());
  }
  EXPECT_EQ(status, kelOk);

  // Since the anchor is below n, last is at most width. The maximum keeps it from falling below
  // first when the row is shorter than the window.
  const int first = std::min(kernel.anchor, width), last = std::max(first, width - n + 1 + kernel.anchor);
  Image<int16_t> expected(width, 2, Channels);
  std::vector<T> x(size_t(n), T{});
  expected.fill([&](int i, int y, int c) {
    for (int k = 0; k < n; ++k) {
      x[size_t(k)] = test::borderedPixel(image, region, border, borderValue, i - kernel.anchor + k, 1 - y, c);
    }
    if (i < first) return value(kernel, x.data(), Channels, false, i, first);
    if (i < last) return value(kernel, x.data(), Channels, true, i - first, last - first);
    return value(kernel, x.data(), Channels, false, i - last, width - last);
  });
  return test::same(expected, out) << " (" << n << " taps, anchor " << kernel.anchor << ", divisor " << kernel.divisor
                                   << ", border " << border << ", width " << width << ", round " << round << ")";
}

// Taps of every size, so that sums of 16-bit products fit into 32 bits or not, and floats or not; with a divisor
// that keeps most results in range.
Kernel makeKernel(int n, int anchor, int round) {
  std::mt19937 random{uint32_t(round)};
  Kernel kernel{{}, anchor, 1};
  // With 65534 / n the taps add up to 65534 at most, which keeps single-channel sums in integers
  // unless a -32768 is put in below. For n = 5, most is 13106.
  const int most = std::array{3, 300, 65534 / n, 32767}[size_t(round % 4)];
  int sum = 0;
  for (int k = 0; k < n; ++k) kernel.taps.push_back(int16_t(int(random() % uint32_t(2 * most + 1)) - most));
  // The periods 3, 4, 5 and 11 of the choices in this function share no factor, so they meet in
  // every combination within 660 consecutive rounds.
  if (round % 3 == 0) {
    for (int k = 0; k < n / 2; ++k) kernel.taps[size_t(n - 1 - k)] = kernel.taps[size_t(k)];
  }
  if (round % 11 == 0) kernel.taps[size_t(round % n)] = -32768;
  for (const int tap : kernel.taps) sum += std::abs(tap);
  // The sum is taken from the finished taps, and adding or subtracting 1 keeps the divisor from
  // being 0 even if all taps are 0.
  kernel.divisor = std::array{1, 2, -sum / 2 - 1, sum / 3 + 1, sum + 1}[size_t(round % 5)];
  return kernel;
}

TEST(IntegerRows, EveryKernelAnchorWidthAndBorder) {
  constexpr int borders[] = {1, 3, 6, 240, 1 | 64, 3 | 128, 6 | 64, 3 | 64 | 32, 6 | 192};
  int round = 0;
  for (int n = 1; n <= 17; ++n) {
    for (int anchor = 0; anchor < n; ++anchor) {
      for (const int width :
           {1, 2, n - 1, n, n + 1, n + 2, n + 3, n + 6, n + 7, n + 8, n + 14, n + 15, n + 16, n + 37}) {
        // For n = 1 the width n - 1 is 0, which is no valid row.
        if (width < 1 || (test::kSanitized && ++round % 4 != 0)) continue;
        ++round;
        const Kernel kernel = makeKernel(n, anchor, round);
        const int border = borders[round % 9];
        ASSERT_TRUE((check<1, uint8_t>(keliFilterRowBorderPipeline_8u16s_C1R, width, kernel, border, round)));
        ASSERT_TRUE((check<3, uint8_t>(keliFilterRowBorderPipeline_8u16s_C3R, width, kernel, border, round)));
        ASSERT_TRUE((check<1, int16_t>(keliFilterRowBorderPipeline_16s_C1R, width, kernel, border, round)));
        ASSERT_TRUE((check<3, int16_t>(keliFilterRowBorderPipeline_16s_C3R, width, kernel, border, round)));
      }
    }
  }
}

}  // namespace
}  // namespace kel

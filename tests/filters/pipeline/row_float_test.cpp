/*
 * Checks the row filters for floats and 16-bit words down to the last bit, which takes a model of
 * the order in which each output adds its products. check() filters two random rows, then for
 * every output collects the pixels under the kernel, multiplies them by the taps and hands the
 * products to sum() or sumOfThree(). These choose an order by the kernel's length, the column's
 * place in the row and, in some cases, the address of the output, and finish() turns the sum into
 * the output type. Later tests use hand-made rows in which a wrong order shows at once.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "kelcv/filters.h"
#include "support/border.h"
#include "support/traps.h"

namespace kel::filters {
namespace {

using test::Image;

// --- The sum of one output, as it is defined ---
//
// w is the row's width, a the anchor, x the output's column, `address` where the row's output begins, and
// p holds the products.

using Products = std::vector<float>;

// With k equal to the size nothing is added and s comes back, so blocks that leave no rest need no
// case of their own.
float fromLastBack(const Products& p, size_t k, float s) {
  for (size_t i = p.size(); i-- > k;) s += p[i];
  return s;
}
// The start matters for zeros: from 0, products that are all -0 add up to +0, while from -0 they
// stay -0.
float inOrder(const Products& p, float s) {
  for (const float v : p) s += v;
  return s;
}
// Each block of eight folds into four sums of products four apart, then into two, then into one,
// and only then meets the blocks before it. Fewer than eight products are simply added from the
// last to the first.
float tree(const Products& p) {
  float s = 0;
  size_t b = 0;
  for (; b + 8 <= p.size(); b += 8) {
    const float q[] = {p[b] + p[b + 4], p[b + 1] + p[b + 5], p[b + 2] + p[b + 6], p[b + 3] + p[b + 7]};
    s = ((q[0] + q[2]) + (q[1] + q[3])) + s;
  }
  return fromLastBack(p, b, s);
}

// A column is left of the middle, in it, or right of it if neither left() nor middle() holds; in
// the middle the whole window fits into the row. With w = 12, K = 5 and a = 2 that is x from 2 to
// 9, so n() is 8.
struct Place {
  int w, K, a, x;
  uintptr_t address;
  bool left() const { return x < std::min(w, a); }
  bool middle() const { return w >= K && x >= a && x <= w - K + a; }
  // This is zero or less when the row is shorter than the kernel, so it is used only where
  // middle() holds.
  int n() const { return w - K + 1; }  // pixels of the middle
  int m() const { return x - a; }      // place there
};

// One channel of floats. t holds the taps, e the pixels.
float sum(const Place& at, const Products& p, const std::vector<float>& t, const std::vector<float>& e, float) {
  if (at.K == 3) return (p[0] + p[1]) + p[2];
  if (at.K == 5) {
    // With an anchor of 2 the edges are added like the middle; with other anchors they take the
    // fifth product last.
    const bool inside = at.middle() || at.a == 2;
    return inside ? (p[4] + (p[0] + p[1])) + (p[2] + p[3]) : ((p[0] + p[1]) + (p[2] + p[3])) + p[4];
  }
  // The left edge goes in groups of eight: with an anchor of 12 in a long row, columns 0 to 7 are
  // added in order and 8 to 11 as a tree.
  if (at.left()) return at.x < std::min(at.w, at.a) / 8 * 8 ? inOrder(p, 0) : tree(p);
  if (!at.middle()) {
    float s = 0;
    size_t b = 0;
    for (; b + 8 <= p.size(); b += 8) {
      s = (((s + p[b]) + (p[b + 1] + p[b + 2])) + ((p[b + 3] + p[b + 4]) + p[b + 5])) + (p[b + 6] + p[b + 7]);
    }
    return fromLastBack(p, b, s);
  }
  // Short rows add the middle in groups of eight and leave the rest to tree(). From 33 pixels on,
  // a middle of two or more is added in order throughout, apart from the seven symmetric taps
  // below.
  if (at.w < 33 || at.n() < 2) return at.m() < at.n() / 8 * 8 ? inOrder(p, 0) : tree(p);
  if (at.K == 7 && t[0] == t[6] && t[1] == t[5] && t[2] == t[4]) {
    // Pairing starts at the first 16-byte boundary of the output. If the middle begins 4 bytes
    // past one, -first % 16 is 12 and three pixels are left out before it. An address that is no
    // multiple of 4 never reaches a boundary, so none are left out.
    const uintptr_t first = at.address + 4 * uintptr_t(at.a);
    const int peel = first % 4 ? 0 : int(-first % 16 / 4);
    // Only whole groups of four are paired: with 34 pixels in the middle and a peel of 1, those
    // are m() from 1 to 32.
    if (at.m() >= peel && at.m() < peel + (at.n() - peel) / 4 * 4) {
      return (t[0] * (e[0] + e[6]) + t[1] * (e[1] + e[5])) + (t[2] * (e[2] + e[4]) + p[3]);
    }
  }
  return inOrder(p, 0);
}

// Three channels of either type.
float sumOfThree(const Place& at, const Products& p, uintptr_t pixelSize) {
  if (at.K == 3) return (p[0] + p[1]) + p[2];
  bool vector = false;
  if (at.K == 5) {
    // Dividing by 8.0 lets ceil() round up. At w = 11 there are 1 + 1 steps of eight values, and
    // 16 / 3 makes the first five of the seven middle pixels.
    const int steps = 1 + int(std::ceil((3 * at.w - 32) / 8.0));
    vector = at.middle() && at.w >= 11 && at.m() < 8 * steps / 3;
  } else if (at.middle()) {
    int j = 0;
    while (j < at.n() && (at.address + pixelSize * uintptr_t(at.a + j)) % 16) ++j;
    // If no pixel of the middle is aligned to 16 bytes, j has run up to n() and the range from
    // `first` stays empty.
    const int first = j;
    while (j < at.w - at.K - 3) j += 4;
    // Groups of four go on while more than four pixels are left, as w - K - 3 is n() - 4. With 14
    // pixels and an aligned start, the first twelve are in groups.
    vector = at.m() >= first && at.m() < j;
  }
  if (vector) return inOrder(p, -0.0f);  // as from the first product
  if (at.K == 5) return ((p[0] + p[1]) + (p[2] + p[3])) + p[4];
  float s = 0;
  size_t k = 0;
  for (; k + 4 <= p.size(); k += 4) s = p[k + 3] + ((p[k + 1] + p[k + 2]) + (s + p[k]));
  return fromLastBack(p, k, s);
}

// One channel of 16-bit words.
float sum(const Place& at, const Products& p, const std::vector<float>&, const std::vector<float>&, uint16_t) {
  if (at.K == 3) return (p[0] + p[1]) + p[2];
  if (at.K == 5) {
    // For five taps w - 4 is n(), so these are the whole groups of four: at w = 11 the first four
    // of seven pixels.
    if (at.middle() && at.m() < (at.w - 4) / 4 * 4) return (p[4] + (p[0] + p[1])) + (p[2] + p[3]);
    // The right edge adds neighbours in pairs, and so does the left edge when the anchor is 4 and
    // the row has at least four pixels. Other left edges and the rest of the middle add products
    // two apart.
    const bool pairs = !at.middle() && (!at.left() || (at.a == 4 && at.w >= 4));
    return pairs ? p[4] + ((p[0] + p[1]) + (p[2] + p[3])) : ((p[0] + p[2]) + (p[1] + p[3])) + p[4];
  }
  const size_t K = p.size();
  if (!at.middle()) {
    if (K < 8) return inOrder(p, 0);
    // Unlike in tree(), both halves of the blocks are summed over the whole kernel before they
    // meet, and the products after the last full block are added in order.
    float c[4], s;
    for (size_t j = 0; j < 4; ++j) {
      float a = 0, b = 0;
      for (size_t k = 0; k + 8 <= K; k += 8) a += p[k + j], b += p[k + 4 + j];
      c[j] = a + b;
    }
    s = (c[1] + c[3]) + (c[0] + c[2]);
    for (size_t k = K / 8 * 8; k < K; ++k) s += p[k];
    return s;
  }
  // At least one pixel is left to tree(): the limit is 8 for n() from 9 to 16 and becomes 16 at
  // 17.
  if (at.n() < 9 || at.m() >= 8 * ((at.n() - 9) / 8 + 1)) return tree(p);
  if (K < 7) return inOrder(p, 0);
  float s = 0;
  size_t k = 0;
  // The strict comparison leaves one to six products for the loop below: twelve taps make one
  // group of six and six single additions.
  for (; k + 6 < K; k += 6) s += ((((p[k] + p[k + 1]) + p[k + 2]) + p[k + 3]) + p[k + 4]) + p[k + 5];
  for (; k < K; ++k) s += p[k];
  return s;
}

// The unnamed last parameter only picks the overload by its type, as it does in sum() and
// bufferSize().
float finish(float s, int, float) { return s; }
// The reciprocal is rounded to a float before the multiplication, and the clamp keeps values
// beyond uint16_t away from the conversion.
uint16_t finish(float s, int divisor, uint16_t) {
  return uint16_t(std::nearbyint(std::clamp(s * (1 / float(divisor)), 0.0f, 65535.0f)));
}

// --- Whole rows ---

KelResult run(const Image<float>& in, const float* src, float* const* out, KelSize size, const float* kernel, int taps,
              int anchor, int border, const float* value, int, uint8_t* buffer) {
  // Three channels take the border value by address, one channel takes it as a number. The unnamed
  // argument is the divisor, which floats do not have.
  if (in.channels == 3) {
    return keliFilterRowBorderPipeline_32f_C3R(src, in.step, out, size, kernel, taps, anchor, border, value, buffer);
  }
  return keliFilterRowBorderPipeline_32f_C1R(src, in.step, out, size, kernel, taps, anchor, border, *value, buffer);
}
KelResult run(const Image<uint16_t>& in, const uint16_t* src, uint16_t* const* out, KelSize size,
              const uint16_t* kernel, int taps, int anchor, int border, const uint16_t* value, int divisor,
              uint8_t* buffer) {
  const test::Traps traps;
  if (in.channels == 3) {
    return keliFilterRowBorderPipeline_16u_C3R(src, in.step, out, size, kernel, taps, anchor, border, value, divisor,
                                               buffer);
  }
  return keliFilterRowBorderPipeline_16u_C1R(src, in.step, out, size, kernel, taps, anchor, border, *value, divisor,
                                             buffer);
}
int bufferSize(int channels, int taps, float) {
  // The size is asked for a single pixel and then serves rows of every width, so a longer row may
  // not need more.
  int size = 0;
  (channels == 1 ? keliFilterRowBorderPipelineGetBufferSize_32f_C1R : keliFilterRowBorderPipelineGetBufferSize_32f_C3R)(
      {1, 1}, taps, &size);
  return size;
}
int bufferSize(int channels, int taps, uint16_t) {
  int size = 0;
  (channels == 1 ? keliFilterRowBorderPipelineGetBufferSize_16u_C1R : keliFilterRowBorderPipelineGetBufferSize_16u_C3R)(
      {1, 1}, taps, &size);
  return size;
}

// Filters two rows and compares every value with its definition. Random data tell the orders apart. The outermost
// `pairs` of taps are symmetric.
template <class T>
testing::AssertionResult check(int channels, int width, int taps, int anchor, int border, int offset, int pairs) {
  // The seed comes from the arguments, so a combination that fails gives the same data when it is
  // run again.
  std::mt19937 random(uint32_t(width * 31 + taps * 7 + anchor));
  const auto any = [&](double low, double high) { return T(std::uniform_real_distribution<>(low, high)(random)); };
  const bool words = sizeof(T) == 2;
  // A divisor that grows with the taps keeps typical quotients within 16 bits: 32767 * 32767 /
  // 35000 is about 30700. Small divisors still make some results saturate.
  const int divisor = words ? 1 + int(random() % 70000) * taps : 1;

  // The image reaches as far beyond the region as sides in memory are read.
  const int margin = taps;
  Image<T> in(width + 2 * margin, 2, channels, {.gap = int(sizeof(T))});
  in.fill([&](int, int, int) { return words ? any(0, 65535) : any(-1, 1); });
  std::vector<T> kernel;
  kernel.resize(size_t(taps));
  for (T& t : kernel) t = words ? any(0, 65535) : any(-1, 1);
  for (int k = 0; k < std::min(pairs, taps / 2); ++k) kernel[size_t(taps - 1 - k)] = kernel[size_t(k)];
  const T value[3] = {any(0, 9), any(0, 9), any(0, 9)};

  const size_t bytes = size_t(width * channels) * sizeof(T);
  // The offsets differ by 20 bytes, which is 4 modulo 16, so the two rows reach a 16-byte boundary
  // at different pixels.
  const test::Buffer first(int64_t(bytes), offset), second(int64_t(bytes), (offset + 20) % 64);
  T* const rows[] = {second.as<T>(), first.as<T>()};
  const test::Buffer buffer(bufferSize(channels, taps, T()), (width + offset) % 64);
  // The border value of three channels lies where the first row goes.
  if (channels == 3) std::memcpy(rows[0], value, sizeof value);
  const KelResult status = run(in, in.at(margin), rows, {width, 2}, kernel.data(), taps, anchor, border,
                               channels == 3 ? rows[0] : value, divisor, buffer.data());
  if (status != kelOk) return testing::AssertionFailure() << "status " << status;

  const std::vector<float> t(kernel.begin(), kernel.end());
  std::vector<float> e;
  e.resize(size_t(taps));
  Products p = e;
  for (int y = 0; y < 2; ++y) {
    for (int x = 0; x < width; ++x) {
      // The row's real address goes in, because some of the orders depend on its alignment.
      const Place at{width, taps, anchor, x, reinterpret_cast<uintptr_t>(rows[y])};
      for (int c = 0; c < channels; ++c) {
        for (int k = 0; k < taps; ++k) {
          e[size_t(k)] = test::borderedPixel(in, {margin, 0, width, 2}, border, value, x - anchor + k, y, c);
          p[size_t(k)] = e[size_t(k)] * t[size_t(k)];
        }
        const float s = channels == 3 ? sumOfThree(at, p, 3 * sizeof(T)) : sum(at, p, t, e, T());
        const T expected = finish(s, divisor, T());
        T actual;
        // An offset of 1 leaves the row unaligned for T, so the value is copied out and not read
        // through a pointer to T.
        std::memcpy(&actual, reinterpret_cast<const char*>(rows[y]) + size_t(x * channels + c) * sizeof(T), sizeof(T));
        // Comparing bytes tells -0 from 0, which == does not.
        if (std::memcmp(&expected, &actual, sizeof(T)) != 0) {
          return testing::AssertionFailure()
                 << "pixel " << x << " of " << width << " channel " << c << " is " << actual << ", should be "
                 << expected << ": " << taps << " taps, anchor " << anchor << ", border " << border << ", offset "
                 << offset << ", " << pairs << " pairs";
        }
      }
    }
  }
  return testing::AssertionSuccess();
}

template <class T> void checkAll(int channels) {
  const int borders[] = {1, 3, 6, 240, 1 | 64, 3 | 128, 3 | 64, 6 | 64, 17, 3 | 240};
  int round = 0;
  for (const int taps : {1, 2, 3, 4, 5, 6, 7, 8, 9, 12, 13, 16, 17, 25, 40}) {
    // Sanitized builds take only every fifth width beyond 12.
    for (int width = 1; width < 70; width += test::kSanitized && width > 12 ? 5 : 1) {
      for (const int anchor : {0, taps / 2, taps - 1, taps / 3}) {
        ++round;
        const int offset = std::array{0, 4, 8, 12, 2, 6, 1, 16}[size_t(round) % 8];
        // Every fifth round asks for as many pairs as there are taps, which makes the kernel
        // symmetric throughout, as the pairing of seven taps requires.
        ASSERT_TRUE(check<T>(channels, width, taps, anchor, borders[round % 10], offset, round % 5 ? round % 3 : taps));
      }
    }
  }
}

TEST(RowFilterFloats, OneChannel) { checkAll<float>(1); }
TEST(RowFilterFloats, ThreeChannels) { checkAll<float>(3); }
TEST(RowFilterWords, OneChannel) { checkAll<uint16_t>(1); }
TEST(RowFilterWords, ThreeChannels) { checkAll<uint16_t>(3); }

// Words are converted to floats piece by piece, and kernels of more than 512 values have larger pieces.
TEST(RowFilterWords, LongRowsAndKernels) {
  // In values, 171 taps of three channels are 513 and 172 are 516. The last row is shorter than
  // its kernel, so it is all edge.
  for (const auto& [channels, width, taps] : {std::array{1, 2100, 5},
                                              {1, 2049, 8},
                                              {3, 700, 9},
                                              {1, 1100, 513},
                                              {1, 1700, 514},
                                              {3, 520, 171},
                                              {3, 700, 172},
                                              {3, 90, 400}}) {
    for (const int anchor : {0, taps / 3, taps - 1}) {
      ASSERT_TRUE(check<uint16_t>(channels, width, taps, anchor, kelBorderMirror, anchor % 16, 0));
    }
  }
}

// Rows of ones, worked out by hand: a one is lost when it is added to 2^24, so that the order shows.
TEST(RowFilterFloats, OrderShowsInRowsOfOnes) {
  constexpr float big = 1 << 24;
  // In the first case the middle gives 1 + (2^24 + 1) = 2^24, which -2^24 takes to 0. At the right
  // edge 2^24 and -2^24 cancel first and the last product remains as 1.
  const struct {
    std::vector<float> taps;
    int anchor, width;
    std::vector<std::pair<int, float>> runs;  // so many outputs of this value
  } cases[] = {
      {{big, 1, -big, 0, 1}, 0, 12, {{8, 0}, {4, 1}}},
      {{big, 1, -big, 0, 1}, 4, 12, {{4, 1}, {8, 0}}},
      {{big, 1, -big, 0, 1}, 2, 12, {{12, 0}}},
      {{big, 1, 1, -big}, 0, 20, {{16, 0}, {4, 2}}},
      {{big, 1, 1, -big}, 0, 40, {{37, 0}, {3, 2}}},
      {{big, 1, 1, -big}, 3, 20, {{3, 2}, {16, 0}, {1, 2}}},
      {{0, big, 0, 1, 0, 0, 1, -big, 0}, 4, 30, {{4, 2}, {16, 0}, {6, 2}, {4, 1}}},
      {{1, big, 1, -big, 1, big, 1}, 3, 40, {{4, big}, {32, big + 2}, {4, big}}},
      {{-0.0f, -0.0f, -0.0f, -0.0f}, 1, 9, {{9, 0}}},
  };
  for (const auto& c : cases) {
    const std::vector<float> ones(size_t(c.width), 1.0f);
    // The case of seven symmetric taps counts on this alignment: with an anchor of 3 the middle
    // begins 12 bytes past a boundary, so one pixel is left out and the next 32 are paired.
    alignas(16) float out[40];
    float* const rows[] = {out};
    const test::Buffer buffer(bufferSize(1, int(c.taps.size()), 0.0f));
    ASSERT_EQ(keliFilterRowBorderPipeline_32f_C1R(ones.data(), c.width * 4, rows, {c.width, 1}, c.taps.data(),
                                                  int(c.taps.size()), c.anchor, kelBorderReplicate, 0, buffer.data()),
              kelOk);
    int x = 0;
    for (const auto& run : c.runs) {
      for (int i = 0; i < run.first; ++i, ++x) EXPECT_EQ(out[x], run.second) << "pixel " << x << " of " << c.width;
    }
    // The runs have to add up to the width, or part of the row would go unchecked.
    EXPECT_EQ(x, c.width);
  }
}

// Rounding to integers hides nearly every order. Here the quotients lie between two of them, and the order
// decides which one it is: one of the five taps' three orders gives another result than the other two.
TEST(RowFilterWords, OrderShowsBetweenTwoIntegers) {
  // The first quotient is 63249 * 182734 / 194852, about 59315.49, so near the half that the
  // roundings within the sum decide between 59315 and 59316.
  const struct {
    uint16_t pixel, taps[5];
    int divisor, anchor;
    std::vector<uint16_t> expected;
  } cases[] = {
      {63249, {28875, 45438, 42557, 42612, 23252}, 194852, 2, {15, 15, 15, 15, 15, 15, 15, 15, 15, 16, 16}},
      {63249, {28875, 45438, 42557, 42612, 23252}, 194852, 4, {16, 16, 16, 16, 15, 15, 15, 15, 15, 15, 15}},
      {63249, {28875, 45438, 42557, 42612, 23252}, 194852, 4, {15, 15, 15}},
      {60738, {26830, 37662, 33707, 31409, 42562}, 211988, 2, {29, 29, 30, 30, 30, 30, 29, 29, 29, 30, 30}},
  };
  for (const auto& c : cases) {
    const int width = int(c.expected.size());
    const std::vector<uint16_t> row(c.expected.size(), c.pixel);
    std::vector<uint16_t> out(row);
    uint16_t* const rows[] = {out.data()};
    const test::Buffer buffer(bufferSize(1, 5, uint16_t()));
    ASSERT_EQ(keliFilterRowBorderPipeline_16u_C1R(row.data(), width * 2, rows, {width, 1}, c.taps, 5, c.anchor,
                                                  kelBorderReplicate, 0, c.divisor, buffer.data()),
              kelOk);
    // The table lists the last two digits only, so 15 stands for 59315.
    for (uint16_t& v : out) v %= 100;
    EXPECT_EQ(out, c.expected) << "anchor " << c.anchor;
  }
}

TEST(RowFilterWords, ChecksTheDivisorFirstAndSaturates) {
  const uint16_t pixel = 65535, tap = 65535;
  uint16_t out = 0;
  uint16_t* const rows[] = {&out};
  uint8_t buffer[200];
  const auto run = [&](int border, int divisor) {
    return keliFilterRowBorderPipeline_16u_C1R(&pixel, 2, rows, {1, 1}, &tap, 1, 0, border, 0, divisor, buffer);
  };
  // Both arguments are refused on their own, and the divisor is reported first. The 16-bit signed
  // column filters, by contrast, accept a negative divisor.
  EXPECT_EQ(run(2, -1), kelErrBadArg);
  EXPECT_EQ(run(2, 1), kelErrBorder);
  EXPECT_EQ(run(1, 1), kelOk);
  EXPECT_EQ(out, 65535) << "the sum has more than 31 bits";
}

}  // namespace
}  // namespace kel::filters

/*
 * Checks the column filters, which weight one row per tap and add the rows up, against a plain
 * model that works out one value at a time. Float addition depends on its order, so the model
 * writes an order down as a short string and picks it by the number of taps, their symmetry and
 * the place in the row. sweep() runs a filter on random rows and compares the whole image with
 * what one of the expected functions gives for each value. The tests after it hold worked columns,
 * the order of the argument checks and the buffer sizes.
 */
#include <algorithm>
#include <array>
#include <limits>
#include <string_view>
#include <vector>

#include "kelcv/filters.h"
#include "support/image.h"
#include "support/traps.h"

namespace kel::filters {
namespace {

using test::Image;

// --- The same filters, value by value ---

// Adds terms in a given order: "((01)2)" is (t0 + t1) + t2, and s stands for the sum so far.
float add(std::string_view& order, const float* terms, float sum) {
  // The view is shared by the whole recursion and each call takes its token from the front, so
  // after one operand it stands at the next. A term is a single digit, which limits an order to
  // terms 0 to 9.
  const char c = order.front();
  order.remove_prefix(1);
  if (c == 's') return sum;
  if (c != '(') return terms[c - '0'];
  // Two declarators are evaluated one after the other, so the left operand is read first. As the
  // two sides of one addition they could be read in either order.
  const float a = add(order, terms, sum), b = add(order, terms, sum);
  // The closing bracket is still in front and has to go before the caller reads on.
  order.remove_prefix(1);
  return a + b;
}
// `first` moves term 0 to the start of a block, so that one order string serves each block of
// eight, and `sum` brings in the blocks before it.
float addUp(std::string_view order, const std::vector<float>& terms, size_t first = 0, float sum = 0) {
  return add(order, terms.data() + first, sum);
}

// r[k] is the value of the k-th row, t[k] its tap. The last few values of a row have an order of their own.
float weightedSum(const std::vector<float>& r, const std::vector<float>& t, bool last) {
  std::vector<float> p(r.size());
  for (size_t k = 0; k < r.size(); ++k) p[k] = r[k] * t[k];
  if (r.size() == 3) return addUp("((01)2)", p);
  if (r.size() == 5) return addUp(last ? "(((01)(23))4)" : "(((01)4)(23))", p);
  // Starting from the first product and not from 0 keeps a sum of -0 as -0.
  if (!last) {
    float sum = p[0];
    for (size_t k = 1; k < p.size(); ++k) sum += p[k];
    return sum;
  }
  float sum = 0;
  size_t k = 0;
  // Spelled out, a block gives (p6 + p7) + ((p5 + (p3 + p4)) + ((p1 + p2) + (s + p0))). The rest
  // is added from the last tap back: with 11 taps, 0 to 7 make the block and 10, 9, 8 follow.
  for (; k + 8 <= p.size(); k += 8) sum = addUp("((67)((5(34))((12)(s0))))", p, k, sum);
  for (size_t i = p.size(); i-- > k;) sum += p[i];
  return sum;
}
// Rows that share a tap are added before they are weighted, which rounds differently from
// weightedSum(). The taps after the middle one are never read, so isSymmetric() has to hold.
float symmetricSum(const std::vector<float>& r, const std::vector<float>& t, bool last) {
  if (r.size() == 3) return addUp("(01)", {(r[0] + r[2]) * t[0], r[1] * t[1]});
  return addUp(last ? "((01)2)" : "(1(02))", {(r[0] + r[4]) * t[0], (r[1] + r[3]) * t[1], r[2] * t[2]});
}
// Other lengths count as not symmetric even if they are, because symmetricSum() knows three and
// five taps only.
bool isSymmetric(const std::vector<float>& t) {
  return (t.size() == 3 && t[0] == t[2]) || (t.size() == 5 && t[0] == t[4] && t[1] == t[3]);
}

struct Place {
  int x, y, width;  // width in values
  // Whole groups come first and what is left of the row is last. With 13 values that is x >= 12
  // for three or five taps and x >= 8 for other kernels; a row shorter than a group is last
  // throughout.
  bool last(size_t taps) const {
    const int group = taps == 3 || taps == 5 ? 4 : 8;
    return x >= width / group * group;
  }
};

// The expected functions share one signature so that sweep() can take any of them; the divisor has
// no name here because the float filters have none.
float expected32f(const std::vector<float>& r, const std::vector<float>& t, int, Place at) {
  return (isSymmetric(t) ? symmetricSum : weightedSum)(r, t, at.last(t.size()));
}
uint16_t expected16u(const std::vector<float>& r, const std::vector<float>& t, int divisor, Place at) {
  // The sum is multiplied by a rounded reciprocal and not divided, as the two can differ in the
  // last bit and so in the integer. Clamping comes first because a float beyond uint16_t has no
  // defined conversion.
  const float scaled = weightedSum(r, t, at.last(t.size())) * (1 / float(divisor));
  return uint16_t(std::nearbyint(std::clamp(scaled, 0.0f, 65535.0f)));
}
template <class D> D expected16s(const std::vector<float>& r, std::vector<float> t, int divisor, Place at) {
  // Only three symmetric taps are added in pairs, and only from the second output row on and in
  // whole groups of eight values: with 13 values to a row, x from 0 to 7.
  const bool symmetric = t.size() == 3 && isSymmetric(t) && at.y > 0 && at.x < at.width / 8 * 8;
  // Here the taps are scaled before the sum and not the sum afterwards, so the rounding of the
  // reciprocal enters each product.
  for (float& tap : t) tap *= 1 / float(divisor);
  const double sum = (symmetric ? symmetricSum : weightedSum)(r, t, false);
  // The output types differ in their limits alone: a quotient of 30000 stays for int16_t and
  // becomes 127 for int8_t or 255 for uint8_t.
  return D(std::clamp<double>(std::nearbyint(sum), std::numeric_limits<D>::min(), std::numeric_limits<D>::max()));
}
// Fixed point with 14 fraction bits. The sum wraps to 16 bits, and the shift rounds down: with
// divisor 2, a sum of 60000 wraps to -5536 and gives -5536 * 8192 >> 14 = -2768. Only -32768 with
// divisor -1 passes the upper limit, as 32768, and is cut to 32767.
int16_t expectedLow(const std::vector<float>& r, const std::vector<float>& t, int divisor, Place) {
  int64_t sum = 0;
  for (size_t k = 0; k < r.size(); ++k) sum += int64_t(r[k]) * int64_t(t[k]);
  return int16_t(std::min(int16_t(sum) * (16384 / divisor) >> 14, 32767));
}

// --- Calls ---

template <class S, class D>
using Filter = KelResult (*)(const S* const*, D*, int32_t, KelSize, const S*, int32_t, int32_t, uint8_t*);
using Query = KelResult (*)(KelSize, int32_t, int32_t*);

// Gives the float filters the signature of the others, so that sweep() can call them, and drops
// the divisor.
template <auto filter>
KelResult withoutDivisor(const float* const* src, float* dst, int32_t step, KelSize size, const float* taps, int32_t n,
                         int32_t, uint8_t* buffer) {
  return filter(src, dst, step, size, taps, n, buffer);
}

// A work buffer of the size that is asked for.
test::Buffer work(Query query, KelSize size, int taps, int misalignment = -1) {
  int32_t bytes = -1;
  // An ASSERT can only stand in a function that returns void, so this one goes on after a failure.
  EXPECT_EQ(query(size, taps, &bytes), kelOk);
  return test::Buffer(bytes, misalignment);
}

struct Values {
  double lowest, highest, tapLowest, tapHighest;
  int divisor;
};

// Every width around the places where the arithmetic changes, with rows in any order and at any address.
template <class S, class D, class Expected>
void sweep(const char* name, Filter<S, D> one, Filter<S, D> three, Query queryOne, Query queryThree, Expected expected,
           const Values& values) {
  // Remainders of `round` pick the layout, symmetry and misalignment of each case, which mixes
  // them without running every combination and makes the same choices in each run.
  int round = 0;
  for (int taps = 1; taps <= 20; ++taps) {
    for (const int width : {1, 2, 3, 4, 5, 7, 8, 9, 12, 15, 16, 17, 23, 24, 31, 33, 39, 47, 64, 71, 73, 143}) {
      ++round;
      const bool threeChannels = round % 4 == 0;
      // Each output row needs `taps` input rows, and neighbouring outputs share all but one of
      // them, hence taps - 1 more rows than the output has.
      const int channels = threeChannels ? 3 : 1, height = 1 + round % 9, rows = height + taps - 1;
      // Rows whole pages apart go another way than others.
      const int gap = round % 5 == 0 ? 4096 - width * channels * int(sizeof(S)) : round % 5;
      Image<S> source(width, rows, channels, {.gap = gap, .shift = round % 3});
      source.randomize(uint32_t(round), values.lowest, values.highest);
      Image<S> kernel(taps, 1, 1, {.shift = round % 2});
      kernel.randomize(uint32_t(round), values.tapLowest, values.tapHighest);
      // Symmetric, or in the outermost taps only.
      const int pairs = round % 2 == 0 ? taps / 2 : std::min(round % 3, taps / 2);
      for (int k = 0; k < pairs; ++k) kernel.set(taps - 1 - k, 0, kernel.get(k, 0));
      std::vector<const S*> pointers;
      // The list begins at row round % rows and wraps around, so the filter has to follow the
      // pointers. The model below reads row (y + k + round) % rows to match.
      for (int i = 0; i < rows; ++i) pointers.push_back(source.at(0, (i + round) % rows));

      // The output step has to be a multiple of the value size, so the gap is made of whole
      // values.
      Image<D> out(width, height, channels, {.gap = int(sizeof(D)) * (round % 4), .shift = round % 5});
      const test::Buffer buffer = work(threeChannels ? queryThree : queryOne, {width, height}, taps, round % 64);
      // A failed ASSERT leaves only this sweep; the sweeps after it in the same test still run.
      ASSERT_EQ((threeChannels ? three : one)(pointers.data(), out.at(), out.step, out.size(), kernel.at(), taps,
                                              values.divisor, buffer.data()),
                kelOk);

      const size_t n = size_t(taps);
      std::vector<float> t, r(n);
      for (int k = 0; k < taps; ++k) t.push_back(float(kernel.get(k, 0)));
      Image<D> right(width, height, channels);
      right.fill([&](int x, int y, int c) {
        for (int k = 0; k < taps; ++k) r[size_t(k)] = float(source.get(x, (y + k + round) % rows, c));
        // Place counts values and not pixels, as the groups run across channels: channel 2 of
        // pixel 5 is value 17 of a three-channel row.
        return expected(r, t, values.divisor, Place{x * channels + c, y, width * channels});
      });
      ASSERT_TRUE(test::same(right, out)) << name << ", " << taps << " taps, " << channels << " channels";
    }
  }
}

TEST(ColumnPipeline, EveryValueInItsOrderOfAdditions) {
  sweep<float, float>("32f", withoutDivisor<keliFilterColumnPipeline_32f_C1R>,
                      withoutDivisor<keliFilterColumnPipeline_32f_C3R>, keliFilterColumnPipelineGetBufferSize_32f_C1R,
                      keliFilterColumnPipelineGetBufferSize_32f_C3R, expected32f, {-1000, 1000, -1, 1, 0});
  // One tap gives at most 65535 * 300 / 997, about 19730, so short kernels stay in range while
  // long ones can pass 65535 and saturate.
  sweep<uint16_t, uint16_t>("16u", keliFilterColumnPipeline_16u_C1R, keliFilterColumnPipeline_16u_C3R,
                            keliFilterColumnPipelineGetBufferSize_16u_C1R,
                            keliFilterColumnPipelineGetBufferSize_16u_C3R, expected16u, {0, 65535, 0, 300, 997});
  sweep<int16_t, int16_t>("16s", keliFilterColumnPipeline_16s_C1R, keliFilterColumnPipeline_16s_C3R,
                          keliFilterColumnPipelineGetBufferSize_16s_C1R, keliFilterColumnPipelineGetBufferSize_16s_C3R,
                          expected16s<int16_t>, {-32768, 32767, -100, 100, 77});
  sweep<int16_t, int8_t>("16s8s", keliFilterColumnPipeline_16s8s_C1R, keliFilterColumnPipeline_16s8s_C3R,
                         keliFilterColumnPipelineGetBufferSize_16s8s_C1R,
                         keliFilterColumnPipelineGetBufferSize_16s8s_C3R, expected16s<int8_t>,
                         {-32768, 32767, -100, 100, -9973});
  sweep<int16_t, uint8_t>("16s8u", keliFilterColumnPipeline_16s8u_C1R, keliFilterColumnPipeline_16s8u_C3R,
                          keliFilterColumnPipelineGetBufferSize_16s8u_C1R,
                          keliFilterColumnPipelineGetBufferSize_16s8u_C3R, expected16s<uint8_t>,
                          {-32768, 32767, -100, 100, 9973});
  sweep<int16_t, int16_t>("Low_16s", keliFilterColumnPipeline_Low_16s_C1R, keliFilterColumnPipeline_Low_16s_C3R,
                          keliFilterColumnPipelineGetBufferSize_Low_16s_C1R,
                          keliFilterColumnPipelineGetBufferSize_Low_16s_C3R, expectedLow,
                          {-32768, 32767, -32768, 32767, 3});
}

// Columns whose results hang on one rounding.
TEST(ColumnPipeline, KnownValues) {
  // The first column adds up to 1530, and 1530 / 68 is exactly 22.5: rounding to even gives 22,
  // but a float sum slightly higher would give 23. In low precision it is 1530 * 240 >> 14 = 22.
  const struct {
    std::vector<int16_t> taps;
    int divisor;
    std::vector<int16_t> column;
    int as8s, as8u, as16s, low;
  } cases[] = {
      {{90, 78, 90}, 68, {-12, 165, -114}, 22, 22, 22, 22},
      {{-37, 58, 78, 88, 52}, 22, {-83, 31, 33, -65, -38}, -12, 0, -12, -12},
      {{58, 15, 56, 25}, 36, {59, 32, -91, -12}, -42, 0, -42, -42},
      {{32767, 32767, 32767}, 1, {32767, 32767, 32767}, 127, 255, 32767, 3},
      {{32767, 32767, 32767}, 1, {-32768, -32768, -32768}, -128, 0, -32768, -32768},
      {{1, 1, 1}, -3, {1, 1, 1}, -1, 0, -1, -1},
      {{1, 1, 1}, 2, {20000, 20000, 20000}, 127, 255, 30000, -2768},
      {{1}, -1, {-32768}, 127, 255, 32767, 32767},
      {{1}, 20000, {30000}, 2, 2, 2, 0},
  };
  for (const auto& c : cases) {
    std::vector<const int16_t*> rows;
    // Each row holds one value. `value` has to be a reference, because the pointers are used after
    // this loop.
    for (const int16_t& value : c.column) rows.push_back(&value);
    const int taps = int(c.taps.size());
    const KelSize size{1, 1};
    uint8_t buffer[512];
    int8_t as8s;
    uint8_t as8u;
    int16_t as16s, low;
    const test::Traps traps;
    keliFilterColumnPipeline_16s8s_C1R(rows.data(), &as8s, 1, size, c.taps.data(), taps, c.divisor, buffer);
    keliFilterColumnPipeline_16s8u_C1R(rows.data(), &as8u, 1, size, c.taps.data(), taps, c.divisor, buffer);
    keliFilterColumnPipeline_16s_C1R(rows.data(), &as16s, 2, size, c.taps.data(), taps, c.divisor, buffer);
    keliFilterColumnPipeline_Low_16s_C1R(rows.data(), &low, 2, size, c.taps.data(), taps, c.divisor, buffer);
    EXPECT_EQ((std::array<int, 4>{as8s, as8u, as16s, low}), (std::array<int, 4>{c.as8s, c.as8u, c.as16s, c.low}))
        << "tap " << c.taps[0] << ", divisor " << c.divisor;
  }

  // The product needs more than 31 bits and the divisor makes it negative, so the result has to be
  // clamped to 0.
  const uint16_t most = 65535, *row = &most;
  uint16_t as16u;
  uint8_t buffer[256];
  const test::Traps traps;
  keliFilterColumnPipeline_16u_C1R(&row, &as16u, 2, {1, 1}, &most, 1, -1, buffer);
  EXPECT_EQ(as16u, 0);
}

// Equal columns in one call, and yet results differ.
TEST(ColumnPipeline, OrderShowsInEqualValues) {
  uint8_t buffer[256];
  // Rows are added before they are weighted from the second one of a call on, and in whole vectors.
  const int16_t taps[] = {90, 78, 90};
  Image<int16_t> source(13, 4), out(13, 2), right(13, 2);
  source.fill([](int, int y, int) { return std::array{0, -12, 165, -114}[size_t(y)]; });
  const int16_t* rows[] = {source.at(0, 0), source.at(0, 1), source.at(0, 2), source.at(0, 3)};
  // The first output row is (-12 * 78 + 165 * 90) / 68 = 204.6, so 205. The second is the 22.5
  // from KnownValues: its first eight values are added in pairs and come out as 23, the other five
  // as 22.
  right.fill([](int x, int y, int) { return y == 0 ? 205 : x < 8 ? 23 : 22; });
  EXPECT_EQ(keliFilterColumnPipeline_16s_C1R(rows, out.at(), out.step, out.size(), taps, 3, 68, buffer), kelOk);
  EXPECT_TRUE(test::same(right, out));
  // The same three rows now make the first output row of a call, where nothing is paired, so all
  // 13 values are 22.
  EXPECT_EQ(keliFilterColumnPipeline_16s_C1R(rows + 1, out.at(), out.step, {13, 1}, taps, 3, 68, buffer), kelOk);
  for (int x = 0; x < 13; ++x) EXPECT_EQ(out.get(x, 0), 22) << x;

  // The last sum begins with 0, so that it is never -0.
  const float one = 1;
  // Nine values are a group of eight and one more. The group keeps -0, the ninth value is 0 + -0 =
  // +0, and only the sign bit tells them apart, since the two compare equal.
  Image<float> zeros(9, 1), same(9, 1);
  const float* row = zeros.fill([](int, int, int) { return -0.0f; }).at();
  EXPECT_EQ(keliFilterColumnPipeline_32f_C1R(&row, same.at(), same.step, same.size(), &one, 1, buffer), kelOk);
  for (int x = 0; x < 9; ++x) EXPECT_EQ(std::signbit(same.get(x, 0)), x < 8) << x;
}

TEST(ColumnPipeline, ChecksInOrder) {
  // Calls that are wrong in several ways at once show by their status which check comes first:
  // source and output pointers, size, row pointers, taps, step, buffer and, for integers, the
  // divisor.
  const float values[8] = {}, taps[3] = {};
  const float *rows[4] = {values, values, values, values}, *gap[4] = {values, values, values, nullptr};
  float out[8];
  uint8_t buffer[256];
  const auto run = [&](const float* const* src, float* dst, int step, KelSize size, int n, uint8_t* work) {
    return keliFilterColumnPipeline_32f_C1R(src, dst, step, size, taps, n, work);
  };
  EXPECT_EQ(run(nullptr, out, 8, {2, 2}, 3, buffer), kelErrNullPtr);
  EXPECT_EQ(run(rows, nullptr, 8, {0, 2}, 3, buffer), kelErrNullPtr);
  EXPECT_EQ(run(gap, out, 8, {0, 2}, 3, buffer), kelErrSize);
  EXPECT_EQ(run(gap, out, 1, {2, 2}, 3, buffer), kelErrNullPtr);
  // Height + taps - 1 row pointers are looked at, even for 0 taps. A height of 4 makes three, so
  // the null in gap[3] is not met and the taps are refused; a height of 5 makes four.
  EXPECT_EQ(run(gap, out, 1, {2, 4}, 0, buffer), kelErrSize);
  EXPECT_EQ(run(gap, out, 1, {2, 5}, 0, buffer), kelErrNullPtr);
  // Two floats take 8 bytes, so a step of 7 is too short, and 9 is long enough but no multiple of
  // a float.
  EXPECT_EQ(run(rows, out, 7, {2, 2}, 3, nullptr), kelErrStep);
  EXPECT_EQ(run(rows, out, -8, {2, 2}, 3, buffer), kelErrStep);
  EXPECT_EQ(run(rows, out, 9, {2, 2}, 3, nullptr), kelErrStepMultiple);
  EXPECT_EQ(run(rows, out, 8, {2, 2}, 3, nullptr), kelErrNullPtr);
  EXPECT_EQ(run(gap, out, 8, {2, 1}, 3, buffer), kelOk);  // the fourth row is not looked at
  // 3 * 4 * 2^30 bytes to a row, which is 0 in 32 bits.
  EXPECT_EQ(keliFilterColumnPipeline_32f_C3R(rows, out, 8, {1 << 30, 1}, taps, 3, buffer), kelErrStep);

  const int16_t value = 1, tap = 1;
  const int16_t* row = &value;
  int16_t result;
  EXPECT_EQ(keliFilterColumnPipeline_16s_C1R(&row, &result, 2, {1, 1}, &tap, 1, 0, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliFilterColumnPipeline_16s_C1R(&row, &result, 2, {1, 1}, &tap, 1, 0, buffer), kelErrBadArg);
}

TEST(ColumnPipeline, BufferSizes) {
  const struct {
    Query query;
    int width, taps;
    KelResult status;
    int bytes;
  } cases[] = {
      {keliFilterColumnPipelineGetBufferSize_16s8s_C1R, 5, 3, kelOk, 160},
      {keliFilterColumnPipelineGetBufferSize_16s8u_C3R, 1, 3, kelOk, 208},
      {keliFilterColumnPipelineGetBufferSize_16u_C1R, 9, 5, kelOk, 112},
      {keliFilterColumnPipelineGetBufferSize_16u_C3R, 2, 19, kelOk, 320},
      {keliFilterColumnPipelineGetBufferSize_16u_C3R, 2, 20, kelOk, 335},  // the taps need more than the rows
      {keliFilterColumnPipelineGetBufferSize_32f_C3R, 9, 3, kelOk, 80},
      {keliFilterColumnPipelineGetBufferSize_Low_16s_C1R, 9, 3, kelOk, 256},
      {keliFilterColumnPipelineGetBufferSize_Low_16s_C3R, 1, 3, kelOk, 352},
      {keliFilterColumnPipelineGetBufferSize_32f_C1R, 0, 3, kelErrSize, -1},
      {keliFilterColumnPipelineGetBufferSize_16s_C1R, 1, 0, kelErrSize, -1},
      {keliFilterColumnPipelineGetBufferSize_16s_C3R, INT32_MAX, 3, kelErrSizeTooLarge, -1},
      {keliFilterColumnPipelineGetBufferSize_32f_C1R, 1, INT32_MAX, kelErrSizeTooLarge, -1},
      {keliFilterColumnPipelineGetBufferSize_Low_16s_C1R, INT32_MAX, 3, kelErrSizeTooLarge, -1},
  };
  for (const auto& c : cases) {
    // A query that fails has to leave the number alone, so the table expects this -1 to be still
    // there.
    int32_t bytes = -1;
    EXPECT_EQ(c.query({c.width, 1}, c.taps, &bytes), c.status) << "width " << c.width << ", taps " << c.taps;
    EXPECT_EQ(bytes, c.bytes) << "width " << c.width << ", taps " << c.taps;
  }
  // The missing pointer is reported before the width of 0.
  EXPECT_EQ(keliFilterColumnPipelineGetBufferSize_16s_C1R({0, 1}, 3, nullptr), kelErrNullPtr);
}

}  // namespace
}  // namespace kel::filters

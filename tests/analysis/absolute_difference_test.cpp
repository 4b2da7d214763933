/*
 * Holds the library's absolute differences of two images, and of an image and a constant, against
 * plain scalar loops. Two templates build random images of many widths, compute what should come
 * out before the call and compare it with what did. The tests at the end leave these templates
 * aside: they go through special floats, destinations that overlap a source, and the order in
 * which faults are reported.
 */
#include <vector>

#include "kelcv/analysis.h"
#include "support/image.h"

namespace kel::analysis {
namespace {

using test::Image;

// Bytes and 16-bit values are widened to int before the subtraction, so 3 - 5 gives 2 and does not
// wrap.
template <class T> T difference(T a, T b) { return T(std::abs(a - b)); }

template <class T> using Difference = KelResult(const T*, int, const T*, int, T*, int, KelSize);
template <class T, class Value> using ToConstant = KelResult(const T*, int, T*, int, KelSize, Value);

template <class T> void checkPairs(Difference<T>* run, int channels) {
  for (int width = 1; width < 40; ++width) {
    Image<T> a(width, 3, channels, {.gap = width % 3 * int(sizeof(T)), .shift = width % 2});
    Image<T> b(width, 3, channels), out(width, 3, channels, {.gap = int(sizeof(T))}), expected(width, 3, channels);
    a.randomize(1), b.randomize(2);
    b.set(0, 0, a.get(0, 0));  // equal pixels give 0, not -0
    expected.fill([&](int x, int y, int c) { return difference<T>(a.get(x, y, c), b.get(x, y, c)); });
    ASSERT_EQ(run(a.at(), a.step, b.at(), b.step, out.at(), out.step, a.size()), kelOk);
    ASSERT_TRUE(test::same(expected, out)) << "width " << width;
    // The difference is the same with the sources swapped, so the first result serves as the
    // expectation. This call overwrites `a` and has to come last.
    ASSERT_EQ(run(b.at(), b.step, a.at(), a.step, a.at(), a.step, a.size()), kelOk);
    ASSERT_TRUE(test::same(out, a)) << "in place, width " << width;
  }
}

template <class T, class Value> void checkConstant(ToConstant<T, Value>* run, Value value, T clamped) {
  for (int width = 1; width < 200; width += 6) {  // rows go in blocks of up to 64 pixels
    Image<T> a(width, 3), out(width, 3, 1, {.gap = int(sizeof(T))}), expected(width, 3);
    a.randomize(1);
    expected.fill([&](int x, int y, int) { return difference<T>(a.get(x, y), clamped); });
    ASSERT_EQ(run(a.at(), a.step, out.at(), out.step, a.size(), value), kelOk);
    ASSERT_TRUE(test::same(expected, out)) << "value " << value << ", width " << width;
  }
}

TEST(AbsoluteDifference, EveryTypeAndWidth) {
  checkPairs<uint8_t>(keliAbsDiff_8u_C1R, 1);
  checkPairs<uint8_t>(keliAbsDiff_8u_C3R, 3);
  checkPairs<uint16_t>(keliAbsDiff_16u_C1R, 1);
  checkPairs<float>(keliAbsDiff_32f_C1R, 1);
  // A constant beyond the range of the pixels acts as the nearest end of it: 70000 as 255 for
  // bytes, -5 as 0.
  for (const auto& [value, of8u, of16u] :
       {std::tuple<int, uint8_t, uint16_t>{-5, 0, 0}, {100, 100, 100}, {70000, 255, 65535}, {INT32_MIN, 0, 0}}) {
    checkConstant<uint8_t>(keliAbsDiffC_8u_C1R, value, of8u);
    checkConstant<uint16_t>(keliAbsDiffC_16u_C1R, value, of16u);
  }
  checkConstant<float>(keliAbsDiffC_32f_C1R, -5.5f, -5.5f);
}

TEST(AbsoluteDifference, ValuesThatAreNotFinite) {
  const float a[] = {NAN, 1, INFINITY, INFINITY, -INFINITY, 3, 2, 2, -0.0f};
  const float b[] = {1, NAN, INFINITY, 1, INFINITY, 5, 2, 1, 0};
  // The last pair is -0 - 0 = -0, and its sign has to stay, where std::abs would drop it. Infinity
  // less itself is NaN.
  const float expected[] = {NAN, NAN, NAN, INFINITY, INFINITY, 2, 0, 1, -0.0f};
  float out[9];
  EXPECT_EQ(keliAbsDiff_32f_C1R(a, 36, b, 36, out, 36, {9, 1}), kelOk);
  for (int i = 0; i < 9; ++i) {
    EXPECT_TRUE(std::isnan(expected[i]) ? std::isnan(out[i]) : out[i] == expected[i]) << i << ": " << out[i];
    // == takes 0 and -0 for equal, so the signs are compared on their own.
    EXPECT_TRUE(std::isnan(expected[i]) || std::signbit(out[i]) == std::signbit(expected[i])) << i;
  }
}

// A destination a little ahead of its source or behind it: each pixel is made from what is there at its turn.
TEST(AbsoluteDifference, OverlappingFloats) {
  constexpr int width = 30, height = 3, step = 33;
  for (const int ahead : {-5, -1, 1, 3, 5, step - 2, step}) {
    std::vector<float> other(step * height), actual(200), expected;
    for (size_t i = 0; i < actual.size(); ++i) actual[i] = float(i * i % 97);
    for (size_t i = 0; i < other.size(); ++i) other[i] = float(i * 7 % 31);
    float* const source = actual.data() + 40;
    using Sources = std::pair<const float*, const float*>;
    for (const auto& [a, b] : {Sources{source, other.data()}, {other.data(), source}, {source, nullptr}}) {
      expected = actual;
      for (int i = 0; i < step * height; ++i) {
        const float value = b ? other[size_t(i)] : 9;
        // Reads from `expected` itself, which already holds the results of earlier pixels: at 1
        // ahead, pixel 1 works on what pixel 0 has just written. The three values between rows are
        // skipped.
        if (i % step < width) expected[size_t(40 + i + ahead)] = std::abs(expected[size_t(40 + i)] - value);
      }
      const KelResult result =
          b ? keliAbsDiff_32f_C1R(a, step * 4, b, step * 4, source + ahead, step * 4, {width, height})
            : keliAbsDiffC_32f_C1R(a, step * 4, source + ahead, step * 4, {width, height}, 9);
      EXPECT_EQ(result, kelOk);
      // The whole vector is compared, so a write between the rows or beside the image shows too.
      EXPECT_EQ(actual, expected) << ahead << " ahead of the " << (b == source ? "second" : "first") << " source"
                                  << (b ? "" : ", constant");
    }
  }
}

TEST(AbsoluteDifference, ChecksInOrder) {
  uint16_t words[64] = {};
  float floats[64] = {};
  uint8_t bytes[64] = {};
  EXPECT_EQ(keliAbsDiff_8u_C1R(bytes, 5, nullptr, 5, bytes, 5, {0, 2}), kelErrNullPtr);
  // Height 0 and a step of 4 for 5 pixels: the size is reported first.
  EXPECT_EQ(keliAbsDiff_8u_C1R(bytes, 4, bytes, 5, bytes, 5, {5, 0}), kelErrSize);
  EXPECT_EQ(keliAbsDiff_8u_C3R(bytes, 15, bytes, 15, bytes, 14, {5, 2}), kelErrStep);
  EXPECT_EQ(keliAbsDiff_8u_C3R(bytes, 15, bytes, 15, bytes, 15, {5, 2}), kelOk);
  // 11 is odd, and 9 is too short for 10 bytes: the short step wins, though it belongs to a later
  // image.
  EXPECT_EQ(keliAbsDiff_16u_C1R(words, 11, words, 10, words, 9, {5, 2}), kelErrStep);
  EXPECT_EQ(keliAbsDiff_16u_C1R(words, 10, words, 11, words, 10, {5, 2}), kelErrStepMultiple);
  EXPECT_EQ(keliAbsDiffC_32f_C1R(floats, 20, floats, 22, {5, 2}, 1), kelErrStepMultiple);
  // Three times this width does not fit 32 bits.
  EXPECT_EQ(keliAbsDiff_8u_C3R(bytes, 60, bytes, 60, bytes, 60, {0x60000000, 1}), kelErrStep);
}

}  // namespace
}  // namespace kel::analysis

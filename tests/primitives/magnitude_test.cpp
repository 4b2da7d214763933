/*
 * Checks vector lengths computed from separate components and from interleaved complex numbers,
 * for 16-bit integers and floats. Integer results are compared with a calculation in double
 * precision that is scaled, rounded and saturated. Float results depend on how a range is divided,
 * so those tests rebuild the division and the kind of root for each piece before they compare
 * exactly. The others cover results written over an input and the order in which bad arguments are
 * reported.
 */
#include "primitives/magnitude.h"

#include <algorithm>
#include <vector>

#include "core/square_root.h"
#include "support/image.h"

namespace kel {
namespace {

using test::Image;

TEST(Magnitude, IntegersAreRoundedExactly) {
  // The first 144 elements pair each edge with every edge. (3, 4) gives 5, a tie when halved;
  // (23170, 23170) gives 32767.3 and just fits; (-32768, -32768) gives 46341 and does not.
  const int16_t edges[] = {-32768, -32767, -5, -1, 0, 1, 3, 4, 5, 7, 23170, 32767};
  const int count = 12 * 12 + 1000 + 5;  // not a whole number of vectors
  Image<int16_t> x(count, 1), y(count, 1), out(count, 1, 1, {.shift = 1}), together(count, 1);
  std::vector<Complex<int16_t>> pairs(count);
  x.randomize(1);
  y.randomize(2);
  for (int i = 0; i < count; ++i) {  // long and short ones
    x.set(i, 0, i < 144 ? edges[i / 12] : int16_t(x.get(i, 0) >> i % 13));
    y.set(i, 0, i < 144 ? edges[i % 12] : int16_t(y.get(i, 0) >> i % 13));
    pairs[size_t(i)] = {x.get(i, 0), y.get(i, 0)};
  }
  // Results change around these scales: the longest pair scaled by 16 is 0.707 and rounds to 1,
  // while by 17 it is 0.35 and rounds to 0. A length of 1 gives 16384 at -14 and saturates at -15.
  for (const int scale : {INT32_MIN, -16, -15, -14, -3, -1, 0, 1, 2, 3, 4, 9, 15, 16, 17, 18, INT32_MAX}) {
    ASSERT_EQ(Magnitude_16s_Sfs(x.at(), y.at(), out.at(), count, scale), kelOk);
    for (int i = 0; i < count; ++i) {
      const int a = x.get(i, 0), b = y.get(i, 0);
      const double length = std::sqrt(double(a) * a + double(b) * b);
      // Ties go to even, so 5 scaled by 1 is 2.5 and becomes 2. The clamp avoids negating
      // INT32_MIN, which would overflow; 40 is far enough, as it brings these lengths to 0 one way
      // and those above 0 past 32767 the other.
      const double expected = std::min(32767.0, std::nearbyint(std::ldexp(length, -std::clamp(scale, -40, 40))));
      ASSERT_EQ(out.get(i, 0), expected) << "(" << a << ", " << b << ") scaled by " << scale;
    }
    MagnitudeKernel_16sc16s_Sfs(pairs.data(), together.at(), count, scale);
    ASSERT_TRUE(test::same(out, together)) << "scaled by " << scale;
  }
  std::vector<float> lengths(count);
  MagnitudeKernel_16sc32f(pairs.data(), lengths.data(), count);
  for (size_t i = 0; i < lengths.size(); ++i) {
    const float exact = std::sqrt(float(squaredLength(pairs[i])));
    ASSERT_NEAR(lengths[i], exact, exact * 3e-7f);
  }
}

TEST(Magnitude, ReplacesEitherComponent) {
  Image<int16_t> x(37, 1), y(37, 1), apart(37, 1);
  Image<float> u(2100, 1), v(2100, 1), lengths(2100, 1);
  x.randomize(1);
  y.randomize(2);
  u.randomize(3, -9, 9);
  v.randomize(4, -9, 9);
  // The separate result has to come first, because the next call overwrites y.
  Magnitude_16s_Sfs(x.at(), y.at(), apart.at(), 37, 1);
  Magnitude_16s_Sfs(x.at(), y.at(), y.at(), 37, 1);
  EXPECT_TRUE(test::same(apart, y));
  Magnitude_32f(u.at(), v.at(), lengths.at(), 2100);
  Magnitude_32f(u.at(), v.at(), u.at(), 2100);
  EXPECT_TRUE(test::same(lengths, u));
}

// Which elements get an estimated root depends on the address of the result and on nothing else.
TEST(Magnitude, FloatsAreRootedInPieces) {
  for (int shift = 0; shift < 16; ++shift) {
    for (const int count : {1, 3, 15, 16, 20, 63, 1050, 2100}) {
      Image<float> x(count, 1), y(count, 1), out(count, 1, 1, {.shift = shift}),
          expected(count, 1, 1, {.shift = shift});
      x.randomize(1, -100, 100);
      y.randomize(2, -100, 100);
      if (count > 40) x.set(40, 0, 0), y.set(40, 0, 0);
      expected.fill([&](int i, int, int) { return x.get(i, 0) * x.get(i, 0) + y.get(i, 0) * y.get(i, 0); });
      const auto misaligned = reinterpret_cast<uintptr_t>(expected.at()) % 16;
      // The head is what lies before the next 16-byte boundary: an address 4 bytes past one leaves
      // 3 elements, 12 bytes past leaves 1. A short range may end sooner, hence the minimum.
      const int head = misaligned == 0 ? 0 : std::min(count, 4 - int(misaligned / 4));
      SqrtKernel_32f(expected.at(), expected.at(), head);
      SqrtKernel_32f(expected.at(head), expected.at(head), count - head);
      ASSERT_EQ(Magnitude_32f(x.at(), y.at(), out.at(), count), kelOk);
      ASSERT_TRUE(test::same(expected, out)) << count << " at " << misaligned;
    }
  }
}

// A group of eight with a zero or a NaN gets exact roots; others are refined estimates, which differ in some places.
TEST(Magnitude, ComplexFloatsAreRootedInGroups) {
  alignas(16) float lengths[43];
  std::vector<Complex<float>> z(43);
  for (int i = 0; i < 43; ++i) z[size_t(i)] = {float(i * 7 + 1), float(i * 3 + 2)};
  // Element 16 lies in the group from 11 to 18 and element 21 in the one from 19 to 26, so 11 to
  // 26 must have exact roots.
  z[3 + 8 + 5] = {0, 0};
  z[3 + 16 + 2] = {NAN, 0};
  MagnitudeKernel_32fc32f(z.data(), lengths + 1, 42);  // three alone, four groups, a last one of seven
  int differing = 0;
  for (int i = 0; i < 42; ++i) {
    if (std::isnan(z[size_t(i)].re)) {
      ASSERT_TRUE(std::isnan(lengths[i + 1]));
      continue;
    }
    const float square = squaredLength(z[size_t(i)]), exact = std::sqrt(square);
    const bool inExactGroup = i >= 3 + 8 && i < 3 + 24;
    const float refined = refinedRoot(spread(square))[0];
    ASSERT_EQ(lengths[i + 1], inExactGroup ? exact : refined) << i;
    differing += refined != exact;
  }
  // If the two kinds of root never differed, the comparison above could not tell which one was
  // used.
  EXPECT_GT(differing, 5);
}

TEST(Magnitude, Checks) {
  int16_t i = 7;
  float f = 7;
  // The first and fourth calls also have a size of 0, so a null pointer must be reported ahead of
  // a bad size.
  EXPECT_EQ(Magnitude_16s_Sfs(nullptr, &i, &i, 0, 0), kelErrNullPtr);
  EXPECT_EQ(Magnitude_16s_Sfs(&i, nullptr, &i, 1, 0), kelErrNullPtr);
  EXPECT_EQ(Magnitude_16s_Sfs(&i, &i, &i, 0, 0), kelErrSize);
  EXPECT_EQ(Magnitude_32f(&f, &f, nullptr, 0), kelErrNullPtr);
  EXPECT_EQ(Magnitude_32f(&f, &f, &f, -1), kelErrSize);
  EXPECT_EQ(i, 7);
  EXPECT_EQ(f, 7);
}

}  // namespace
}  // namespace kel

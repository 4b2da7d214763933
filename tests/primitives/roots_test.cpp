/*
 * Compares the root kernels with independent answers: a whole-number search for scaled integers,
 * std::sqrt for complex floating point, and fixed pairs for complex shorts. checkRoots runs an
 * integer kernel over one list of values at many scales and asks exactRoot for each answer.
 * Several tests let a kernel write over its own source, so that use is covered too.
 */
#include "primitives/roots.h"

#include <complex>
#include <vector>

#include "support/image.h"

namespace kel {
namespace {

// Whole numbers only, so that nothing is rounded but the result: the largest r whose rounding border, the square
// (r - 1/2)^2 scaled, lies below x, or on it if r is even.
int exactRoot(uint64_t x, int scale, int top) {
  for (int low = 0, high = top;;) {
    if (low == high) return low;
    // Rounding up keeps r above low, so each pass narrows the range. For x = 9 at scale 1 the root
    // is 1.5: r = 2 gives 9 * 4 against 4 * 9, a tie, and is kept because 2 is even.
    const int r = (low + high + 1) / 2;
    // (2r - 1)^2 * 4^scale against 4x
    const unsigned __int128 border = (unsigned __int128)(2 * int64_t(r) - 1) * (2 * uint64_t(r) - 1);
    // A negative scale shifts the other side instead, which avoids fractions. At scale 19 the
    // border can pass 2^64, hence the 128 bits.
    const int up = std::max(scale, 0), down = std::max(-scale, 0);
    const unsigned __int128 a = border << 2 * up, b = (unsigned __int128)(4 * x) << 2 * down;
    (a < b || (a == b && r % 2 == 0)) ? low = r : high = r - 1;
  }
}

template <class Src, class Dst> void checkRoots(int32_t (*root)(const Src*, Dst*, int32_t, int32_t)) {
  std::vector<Src> values{0, 1, 2, 4, 9, 25, 49, 8190, 8191, 16384, 16385, std::numeric_limits<Src>::max()};
  if constexpr (sizeof(Src) == 4) values.insert(values.end(), {536870912, 1073741824, 1073741825, 46341 * 46340});
  // The mask keeps the values from being negative, which would change the returned status.
  for (int i = 0; i < 500; ++i) values.push_back(Src((i * 131 + i * i * 7) & std::numeric_limits<Src>::max()));
  std::vector<Dst> out(values.size());
  // At -18 even the root of 1 becomes 262144 and must stop at the largest Dst; at 19 every root
  // here falls to 0.
  for (int scale = -18; scale <= 19; ++scale) {
    ASSERT_EQ(root(values.data(), out.data(), int(values.size()), scale), 0);
    for (size_t i = 0; i < out.size(); ++i) {
      ASSERT_EQ(out[i], exactRoot(uint64_t(values[i]), scale, std::numeric_limits<Dst>::max()))
          << +values[i] << " scaled by " << scale;
    }
  }
}

TEST(Roots, Integers) {
  checkRoots(SqrtKernel_16s_Sfs);
  checkRoots(SqrtKernel_16u_Sfs);
  checkRoots(SqrtKernel_32s16s_Sfs);

  int16_t values[3] = {4, -1, 9};
  EXPECT_NE(SqrtKernel_16s_Sfs(values, values, 3, 0), 0);
  EXPECT_EQ(values[0], 2);
  EXPECT_EQ(values[1], 0);
}

TEST(Roots, Doubles) {
  const unsigned before = _mm_getcsr();
  // Clears the six sticky exception flags. Bit 0, invalid operation, must still be clear after the
  // roots of -4 and NaN.
  _mm_setcsr(before & ~0x3Fu);
  double values[] = {4, 2, 0, INFINITY, -4, NAN, -0.0};
  EXPECT_EQ(SqrtKernel_64f(values, values, 4), 0);
  EXPECT_EQ(values[1], std::sqrt(2.0));
  EXPECT_NE(SqrtKernel_64f(values + 4, values + 4, 3), 0);
  EXPECT_EQ(_mm_getcsr() & 1, 0u);
  _mm_setcsr(before);
  EXPECT_TRUE(std::isnan(values[4]) && std::isnan(values[5]) && values[6] == 0 && std::signbit(values[6]));
}

template <class T> void checkComplexRoots(void (*root)(const Complex<T>*, Complex<T>*, int32_t), double tolerance) {
  const std::vector<Complex<T>> z{{-4, 0}, {0, 2},  {3, 4},    {-3, -4}, {-4, T(-0.0)}, {9, 0},  {0, 1},
                                  {5, -7}, {1, -1}, {-20, 21}, {1e4, 3}, {-1e4, 3},     {0, -50}};
  for (int n = 1; n <= int(z.size()); ++n) {
    std::vector<Complex<T>> out(z.begin(), z.begin() + n);
    root(out.data(), out.data(), n);
    for (size_t i = 0; i < out.size(); ++i) {
      // Adding 0.0 turns an imaginary part of -0.0 into +0.0. Otherwise std::sqrt would give -2i
      // for (-4, -0.0), where the kernels must give +2i.
      const std::complex<double> exact = std::sqrt(std::complex<double>(z[i].re, z[i].im + 0.0));
      const double error = std::abs(exact - std::complex<double>(out[i].re, out[i].im));
      ASSERT_LE(error, std::abs(exact) * tolerance) << i << ": (" << out[i].re << ", " << out[i].im << ")";
      ASSERT_TRUE(!std::signbit(out[i].re) && std::signbit(out[i].im) == (z[i].im < 0)) << i;
    }
  }
  Complex<T> zero[2] = {{0, 0}, {T(-0.0), T(-0.0)}};
  root(zero, zero, 2);
  EXPECT_TRUE(zero[0].re == 0 && zero[0].im == 0 && zero[1].re == 0 && zero[1].im == 0);
}

TEST(Roots, ComplexNumbers) {
  checkComplexRoots(SqrtKernel_32fc, 5e-7);
  checkComplexRoots(SqrtKernel_64fc, 4e-16);
}

TEST(Roots, ComplexShorts) {
  struct Case {
    int scale;
    Complex<int16_t> from, to;
  };
  const Case cases[] = {
      {0, {0, 0}, {0, 0}}, {0, {-4, 0}, {0, 2}}, {0, {3, 4}, {2, 1}},       {0, {-3, -4}, {1, -2}},
      {0, {0, 1}, {1, 1}}, {0, {0, 3}, {1, 1}},  {0, {9, 0}, {3, 0}},       {0, {-32768, -32768}, {82, -199}},
      {1, {9, 0}, {2, 0}}, {1, {16, 0}, {2, 0}}, {-15, {1, 0}, {32767, 0}}, {-24, {32767, 0}, {32767, 0}}};
  for (const Case& c : cases) {
    const auto expect = [&](const char* name, const Complex<int16_t>* z) {
      EXPECT_TRUE(z[4].re == c.to.re && z[4].im == c.to.im)
          << name << " of (" << c.from.re << ", " << c.from.im << ") is (" << z[4].re << ", " << z[4].im << ")";
    };
    Complex<int16_t> z[5], out[5];
    // Five equal numbers go in and the fifth is compared, the one left over after a group of four.
    std::fill_n(z, 5, c.from);
    SqrtHalfSumKernel_16sc_Sfs(z, out, 5, c.scale);
    expect("two roots", out);
    SqrtQuotientKernel_16sc_Sfs(z, out, 5, c.scale);
    expect("root and quotient", out);
    // This kernel takes no scale. It overwrites z, so it has to run last.
    if (c.scale == 0) {
      SqrtKernel_16sc(z, z, 5);
      expect("root", z);
    }
  }
}

}  // namespace
}  // namespace kel

/*
 * Checks the threshold kernels for plain ranges by comparing their results with small lambdas that
 * state each rule. The template check cuts ranges of many lengths from a list of telling values
 * and runs the kernel into a buffer and then in place. Kernels with a separate in-place form are
 * chosen in the callback by comparing the two pointers. The tests of clamped complex lengths and
 * of memory that cannot be written call the kernels directly, because they need single worked
 * cases or a page of their own.
 */
#include "primitives/range_thresholds.h"

#include <vector>

#include "support/image.h"

namespace kel {
namespace {

constexpr float kNaN = NAN;

// Runs a kernel on a range of every length up to that of two blocks, at odd addresses, and in place, and expects
// rule(x) for every element. The cases stand at the end, where a short range begins.
template <class T, class Run, class Rule> void check(std::vector<T> cases, Run run, Rule rule) {
  // The list is repeated to at least 70 elements and ranges are taken from its end, so a range of
  // one element holds just the last case, such as INFINITY for floats.
  std::vector<T> all;
  while (all.size() < 70) all.insert(all.end(), cases.begin(), cases.end());
  for (int n = 1; n <= 70; n += 1 + n / 10) {
    const T* const from = all.data() + all.size() - size_t(n);
    test::Buffer buffer(n * int64_t(sizeof(T)), n % 5);
    T* const to = buffer.as<T>();
    const auto verify = [&](const char* where) {
      for (int i = 0; i < n; ++i) {
        const T expected = rule(from[i]);
        T actual;
        // The shifted buffer may not be aligned for T, so the element is copied out instead of
        // being read through the pointer.
        std::memcpy(&actual, to + i, sizeof(T));
        if constexpr (std::is_arithmetic_v<T>) {
          // Comparing bytes tells -0 from +0, which == would not. Two NaNs count as equal whatever
          // their bits, but only here: complex numbers must match in every bit.
          ASSERT_TRUE(std::memcmp(&expected, &actual, sizeof(T)) == 0 || (expected != expected && actual != actual))
              << +from[i] << " became " << +actual << ", not " << +expected << where;
        } else {
          ASSERT_EQ(std::memcmp(&expected, &actual, sizeof(T)), 0)
              << "(" << from[i].re << ", " << from[i].im << ") became (" << actual.re << ", " << actual.im << ")"
              << where;
        }
      }
    };
    run(from, to, n);
    verify("");
    // The first run has overwritten the buffer, so the input is put back before the run in place.
    std::memcpy(to, from, size_t(n) * sizeof(T));
    run(to, to, n);
    verify(", in place");
  }
}

const std::vector<float> kFloats{-9, -5, -3, -0.0f, 0, 3, 5, 7, 9, kNaN, -INFINITY, INFINITY};
const std::vector<double> kDoubles(kFloats.begin(), kFloats.end());
const std::vector<int16_t> kShorts{-32768, -9, -5, -3, 0, 3, 5, 7, 9, 32767};
const std::vector<int32_t> kInts{INT32_MIN, -9, -5, -3, 0, 3, 5, 7, 9, INT32_MAX};

TEST(RangeThresholds, Clamps) {
  const float l = 5;
  const double ld = 5;
  // Written with the comparison this way round, both lambdas send a NaN to 5, because it fails x >
  // 5 as well as x < 5.
  const auto below = [](auto x) { return x > 5 ? x : decltype(x)(5); };
  const auto above = [](auto x) { return x < 5 ? x : decltype(x)(5); };
  // In these two kernels every flag other than 0 means above, so 2 has to act like 1.
  for (const int flag : {0, 1, 2}) {
    const auto either = [=](auto x) { return flag ? above(x) : below(x); };
    check(
        kShorts, [=](auto s, auto d, int n) { ThresholdVectorKernel_16s(5, s, d, n, flag); }, either);
    check(
        kDoubles, [&](auto s, auto d, int n) { ThresholdVectorKernel_64f(&ld, s, d, n, flag); }, either);
  }
  check(
      kFloats,
      [&](auto s, auto d, int n) {
        // This kernel works only in place, so the input is first moved to the destination. It has
        // to be memmove, because on the second run of check both pointers are the same.
        std::memmove(d, s, size_t(n) * 4);
        ThresholdVectorKernel_32f_I(&l, d, n, 1);
      },
      above);
  check(
      kFloats,
      [&](auto s, auto d, int n) {
        std::memmove(d, s, size_t(n) * 4);
        ThresholdVectorKernel_32f_I(&l, d, n, 2);  // only 1 means above
      },
      below);
  check(
      kDoubles,
      [&](auto s, auto d, int n) {
        // For doubles a flag of 2 does mean above, unlike for the floats just before.
        std::memmove(d, s, size_t(n) * 8);
        ThresholdVectorKernel_64f_I(&ld, d, n, 2);
      },
      above);
  check(
      kInts,
      [](auto s, auto d, int n) {
        // The pointers are equal only on the second run of check, so one call of check covers both
        // forms of the kernel.
        s == d ? ThresholdBelowVectorKernel_32s_I(d, n, 5) : ThresholdBelowVectorKernel_32s(s, d, n, 5);
      },
      below);
  check(
      kInts,
      [](auto s, auto d, int n) {
        s == d ? ThresholdAboveVectorKernel_32s_I(d, n, 5) : ThresholdAboveVectorKernel_32s(s, d, n, 5);
      },
      above);
}

TEST(RangeThresholds, Values) {
  const float l = 5, v = -1, high = 7, other = 2;
  const double ld = 5, vd = -1, highD = 7, otherD = 2;
  // Elements equal to a level stay in all three rules. A NaN is replaced by -1 in below and both,
  // as it fails x >= 5, but stays in above, as it fails x > 5. For both, 9 becomes 2, 7 and 5
  // stay, and 3 becomes -1.
  const auto below = [](auto x) { return x >= 5 ? x : decltype(x)(-1); };
  const auto above = [](auto x) { return x > 5 ? decltype(x)(-1) : x; };
  const auto both = [](auto x) { return x > 7 ? decltype(x)(2) : x >= 5 ? x : decltype(x)(-1); };
  check(
      kShorts, [](auto s, auto d, int n) { ThresholdBelowValueVectorKernel_16s(s, d, n, 5, -1); }, below);
  check(
      kShorts, [](auto s, auto d, int n) { ThresholdAboveValueVectorKernel_16s(s, d, n, 5, -1); }, above);
  check(
      kFloats, [&](auto s, auto d, int n) { ThresholdBelowValueVectorKernel_32f(s, d, n, &l, &v); }, below);
  check(
      kFloats, [&](auto s, auto d, int n) { ThresholdAboveValueVectorKernel_32f(s, d, n, &l, &v); }, above);
  check(
      kDoubles,
      [&](auto s, auto d, int n) {
        s == d ? ThresholdBelowValueVectorKernel_64f_I(d, n, &ld, &vd)
               : ThresholdBelowValueVectorKernel_64f(s, d, n, &ld, &vd);
      },
      below);
  check(
      kDoubles,
      [&](auto s, auto d, int n) {
        s == d ? ThresholdAboveValueVectorKernel_64f_I(d, n, &ld, &vd)
               : ThresholdAboveValueVectorKernel_64f(s, d, n, &ld, &vd);
      },
      above);
  // The lower level and its value come before the upper pair here, whereas the image kernels take
  // the upper pair first.
  check(
      kShorts,
      [](auto s, auto d, int n) {
        s == d ? ThresholdAboveBelowVectorKernel_16s_I(d, n, 5, -1, 7, 2)
               : ThresholdAboveBelowVectorKernel_16s(s, d, n, 5, -1, 7, 2);
      },
      both);
  check(
      kInts,
      [](auto s, auto d, int n) {
        s == d ? ThresholdAboveBelowVectorKernel_32s_I(d, n, 5, -1, 7, 2)
               : ThresholdAboveBelowVectorKernel_32s(s, d, n, 5, -1, 7, 2);
      },
      both);
  check(
      kFloats,
      [&](auto s, auto d, int n) {
        s == d ? ThresholdAboveBelowVectorKernel_32f_I(d, n, &l, &v, &high, &other)
               : ThresholdAboveBelowVectorKernel_32f(s, d, n, &l, &v, &high, &other);
      },
      both);
  check(
      kDoubles,
      [&](auto s, auto d, int n) {
        s == d ? ThresholdAboveBelowVectorKernel_64f_I(d, n, &ld, &vd, &highD, &otherD)
               : ThresholdAboveBelowVectorKernel_64f(s, d, n, &ld, &vd, &highD, &otherD);
      },
      both);
}

TEST(RangeThresholds, AbsoluteValues) {
  for (const int level : {5, 0, -3}) {
    const float l = float(level);
    const double ld = level;
    const auto lengthen = [=](auto x) {
      using T = decltype(x);
      // A level of 0 or less leaves no element too short, so everything stays, a NaN included.
      if (level <= 0) return x;
      // With level 5 a float of -3 becomes -5, -0 becomes -5 and +0 becomes 5, as the sign is
      // copied even from a zero. A NaN fails the comparison and gets the level.
      if constexpr (std::is_floating_point_v<T>)
        return T(std::copysign(std::abs(x) > T(level) ? std::abs(x) : T(level), x));
      else
        return x >= level || x <= -level ? x : x < 0 ? T(-level) : T(level);
    };
    check(
        kShorts, [=](auto s, auto d, int n) { ThresholdBelowAbsVectorKernel_16s(s, d, n, int16_t(level)); }, lengthen);
    check(
        kInts, [=](auto s, auto d, int n) { ThresholdBelowAbsVectorKernel_32s(s, d, n, level); }, lengthen);
    check(
        kFloats, [&](auto s, auto d, int n) { ThresholdBelowAbsVectorKernel_32f(s, d, n, &l); }, lengthen);
    check(
        kDoubles, [&](auto s, auto d, int n) { ThresholdBelowAbsVectorKernel_64f(s, d, n, &ld); }, lengthen);
    // A negative level makes no range to shorten to: with -3 the lower bound would be 3 and the
    // upper one -3.
    if (level < 0) continue;
    const auto shorten = [=](auto x) {
      using T = decltype(x);
      return x < T(-level) ? T(-level) : x < T(level) ? x : T(level);  // +0 for level 0, the level for a NaN
    };
    check(
        kShorts, [=](auto s, auto d, int n) { ThresholdAboveAbsVectorKernel_16s(s, d, n, int16_t(level)); }, shorten);
    check(
        kInts, [=](auto s, auto d, int n) { ThresholdAboveAbsVectorKernel_32s(s, d, n, level); }, shorten);
    if (level == 0) {
      // At level 0 each float must become +0, whether it was negative, infinite, -0 or NaN; check
      // compares bytes, so a -0 would fail.
      const auto zero = [](auto x) { return decltype(x)(0); };
      check(
          kFloats, [&](auto s, auto d, int n) { ThresholdAboveAbsVectorKernel_32f(s, d, n, &l); }, zero);
      check(
          kDoubles, [&](auto s, auto d, int n) { ThresholdAboveAbsVectorKernel_64f(s, d, n, &ld); }, zero);
    } else {
      check(
          kFloats, [&](auto s, auto d, int n) { ThresholdAboveAbsVectorKernel_32f(s, d, n, &l); }, shorten);
      check(
          kDoubles, [&](auto s, auto d, int n) { ThresholdAboveAbsVectorKernel_64f(s, d, n, &ld); }, shorten);
    }
  }
}

// (3, 4) has exactly the length 5 used as the level below. The squares of (-32768, -32768) add up
// to 2^31, one more than a signed 32-bit integer holds.
const std::vector<Complex<int16_t>> kShortPairs{{3, 4}, {3, 0}, {0, 0}, {-3, 4}, {6, 8}, {-32768, -32768}, {1, 1}};
const std::vector<Complex<float>> kFloatPairs{{3, 4}, {3, 0}, {0, -0.0f}, {-3, 4}, {6, 8}, {1, 1}, {kNaN, 0}};
const std::vector<Complex<double>> kDoublePairs{{3, 4}, {3, 0}, {0, -0.0}, {-3, 4}, {6, 8}, {1, 1}, {kNaN, 0}};

TEST(RangeThresholds, ComplexValues) {
  const float l = 5;
  const double ld = 5;
  const Complex<int16_t> v{70, 71};
  const Complex<float> vf{70, 71};
  const Complex<double> vd{70, 71};
  const auto squared = [](auto z) { return double(z.re) * z.re + double(z.im) * z.im; };
  // Squares are compared, so no root is rounded: (3, 4) gives 25 and stays under both rules. The
  // comparisons are written so that a pair with a NaN stays in below and is replaced in above, the
  // reverse of single floats.
  const auto below = [=](auto z) { return squared(z) < 25 ? decltype(z){70, 71} : z; };
  const auto above = [=](auto z) { return squared(z) <= 25 ? z : decltype(z){70, 71}; };
  // The level is -5 here and the rule still compares with 25, so the sign of the level must not
  // matter.
  check(
      kShortPairs, [&](auto s, auto d, int n) { ThresholdBelowValueVectorKernel_16sc(s, d, n, -5, &v); }, below);
  check(
      kShortPairs, [&](auto s, auto d, int n) { ThresholdAboveValueVectorKernel_16sc(s, d, n, 5, &v); }, above);
  check(
      kFloatPairs, [&](auto s, auto d, int n) { ThresholdBelowValueVectorKernel_32fc(s, d, n, &l, &vf); }, below);
  check(
      kFloatPairs, [&](auto s, auto d, int n) { ThresholdAboveValueVectorKernel_32fc(s, d, n, &l, &vf); }, above);
  check(
      kDoublePairs,
      [&](auto s, auto d, int n) {
        s == d ? ThresholdBelowValueVectorKernel_64fc_I(d, n, &ld, &vd)
               : ThresholdBelowValueVectorKernel_64fc(s, d, n, &ld, &vd);
      },
      below);
  check(
      kDoublePairs,
      [&](auto s, auto d, int n) {
        s == d ? ThresholdAboveValueVectorKernel_64fc_I(d, n, &ld, &vd)
               : ThresholdAboveValueVectorKernel_64fc(s, d, n, &ld, &vd);
      },
      above);
}

// Clamps the length of complex numbers and keeps their direction. Integers shrink toward zero and
// grow away from it, so the new length does not miss the level: (3, 4) cut to 3 is (1.8, 2.4) and
// gives (1, 2), while (1, 1) raised to 10 is (7.07, 7.07) and gives (8, 8).
TEST(RangeThresholds, ComplexLengths) {
  struct Case {
    int16_t level, above;
    Complex<int16_t> from, to;
  };
  // Zero has no direction, so raising it to 10 puts the entire length in the real part. With level
  // 0, below changes nothing and above makes everything zero.
  for (const Case& c : {Case{3, 1, {3, 4}, {1, 2}}, Case{3, 2, {3, 0}, {3, 0}}, Case{10, 0, {3, 4}, {6, 8}},
                        Case{10, 0, {1, 1}, {8, 8}}, Case{10, 0, {0, 0}, {10, 0}}, Case{10, 0, {-1, 0}, {-10, 0}},
                        Case{0, 0, {-32768, -32768}, {-32768, -32768}}, Case{0, 1, {-7, 3}, {0, 0}}}) {
    Complex<int16_t> z[5] = {c.from, c.from, c.from, c.from, c.from};
    // Only the last of five equal elements is looked at, which is one more than fills 16 bytes.
    ThresholdVectorKernel_16sc(c.level, z, z, 5, c.above);
    EXPECT_EQ(z[4].re, c.to.re);
    EXPECT_EQ(z[4].im, c.to.im);
  }

  const float level = 10;
  const double levelD = 10;
  for (const int above : {0, 1, 2}) {
    // The lengths are 5, 0, 50 and 10. Raised to 10, (3, 4) becomes (6, 8) and the zero becomes 10
    // with its -0 kept; lowered to 10, (30, -40) becomes (6, -8). The last lies on the level and
    // stays either way.
    const Complex<float> z[4] = {{3, 4}, {0, -0.0f}, {30, -40}, {-6, 8}};
    const Complex<double> zd[4] = {{3, 4}, {0, -0.0}, {30, -40}, {-6, 8}};
    Complex<float> out[4], inPlace[4];
    Complex<double> outD[4];
    ThresholdVectorKernel_32fc(&level, z, out, 4, above);
    std::copy_n(z, 4, inPlace);
    ThresholdVectorKernel_32fc_I(&level, inPlace, 4, above);
    ThresholdVectorKernel_64fc(&levelD, zd, outD, 4, above);
    EXPECT_EQ(std::memcmp(out, inPlace, sizeof out), 0);
    const bool upper = above == 1, upperD = above != 0;  // 2 means above for doubles only
    EXPECT_FLOAT_EQ(out[0].im, upper ? 4 : 8);
    EXPECT_EQ(out[1].re, upper ? 0 : 10);
    EXPECT_FLOAT_EQ(out[2].im, upper ? -8 : -40);
    EXPECT_EQ(out[3].im, 8);
    EXPECT_DOUBLE_EQ(outD[0].re, upperD ? 3 : 6);
    EXPECT_TRUE(outD[1].re == (upperD ? 0 : 10) && std::signbit(outD[1].im));
    EXPECT_DOUBLE_EQ(outD[2].re, upperD ? 6 : 30);
  }
}

// A page that cannot be written, full of zeros.
TEST(RangeThresholds, LeaveWhatStays) {
  // There are no expectations on the results: a kernel passes if it returns, as any store, even of
  // an equal value, would crash.
  void* const zeros = mmap(nullptr, 4096, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(zeros, MAP_FAILED);
  const float level = 0;
  const double levelD = 0;
  const Complex<double> value{1, 1};
  auto* const ints = static_cast<int32_t*>(zeros);
  // Every element is 0 and so are the levels, so nothing is to change and the in-place kernels
  // must skip the store. The largest range, 100 complex doubles, takes 1600 bytes and stays within
  // the page.
  ThresholdBelowVectorKernel_32s_I(ints, 100, 0);
  ThresholdAboveVectorKernel_32s_I(ints, 100, 0);
  ThresholdAboveBelowVectorKernel_32s_I(ints, 100, 0, 1, 0, 1);
  ThresholdBelowValueVectorKernel_64fc_I(static_cast<Complex<double>*>(zeros), 100, &levelD, &value);
  ThresholdAboveValueVectorKernel_64fc_I(static_cast<Complex<double>*>(zeros), 100, &levelD, &value);
  // With level 0 even a zero is long enough, so it is not given a real part as it would be with
  // level 10.
  ThresholdVectorKernel_32fc_I(&level, static_cast<Complex<float>*>(zeros), 100, 0);
  munmap(zeros, 4096);
}

}  // namespace
}  // namespace kel

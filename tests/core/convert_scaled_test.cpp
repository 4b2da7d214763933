/*
 * Checks scaled conversion of floating point values to integers against a slow scalar definition:
 * multiply by 2^-scale, round, clamp to the destination type, and turn NaN into 0. A template
 * makes that comparison for six kernels, at many lengths, offsets and scales. The other tests hold
 * fixed tables for what the definition leaves out: a caller with another rounding mode, halves
 * rounded away from zero, argument errors, and the scale factors themselves.
 */
#include "core/convert_scaled.h"

#include <xmmintrin.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "support/image.h"

namespace kel {
namespace {

constexpr float kNaN = NAN, kInfinity = INFINITY;

template <class Src, class Dst>
void checkAgainstDefinition(void (*convert)(const Src*, Dst*, int64_t, int32_t, int32_t)) {
  const std::vector<Src> values{0,        -0.0f,    0.5f,     1.5f,      2.5f,      -0.7f,     -2.5f,
                                126.5f,   127.5f,   -128.6f,  2.9f,      32767.5f,  -32768.5f, 65534.5f,
                                65535.4f, 65535.5f, 65535.9f, 3e9f,      -3e9f,     1e10f,     0x7FFFFF80p0f,
                                0x1p31f,  100.25f,  kNaN,     kInfinity, -kInfinity};
  for (const int rounding : {kelRoundZero, kelRoundNear}) {
    for (const int scale : {0, 1, -2, 5, 200, -128}) {
      // Only the last element of each run is compared. As n takes every length, each value is
      // checked once in that place.
      for (int n = 1; n <= int(values.size()); ++n) {
        test::Buffer out(n * int64_t(sizeof(Dst)), n % 7);
        convert(values.data(), out.as<Dst>(), n, rounding, scale);
        const double x = double(values[size_t(n - 1)]) * std::exp2(-scale);
        const double rounded = rounding == kelRoundZero ? std::trunc(x) : std::nearbyint(x);
        const double low = std::numeric_limits<Dst>::min(), high = std::numeric_limits<Dst>::max();
        // NaN has to be sorted out first, because clamp would pass it on and casting it to an
        // integer is undefined.
        const Dst expected = std::isnan(x) ? Dst(0) : Dst(std::clamp(rounded, low, high));
        Dst actual;
        std::memcpy(&actual, out.data() + (n - 1) * int(sizeof(Dst)), sizeof(Dst));
        ASSERT_EQ(actual, expected) << x << " rounding " << rounding;
      }
    }
  }
}

TEST(ConvertScaled, RoundsAndSaturates) {
  checkAgainstDefinition(ConvertScaledKernel_32f8u);
  checkAgainstDefinition(ConvertScaledKernel_32f8s);
  checkAgainstDefinition(ConvertScaledKernel_32f16s);
  checkAgainstDefinition(ConvertScaledKernel_32f16u);
  checkAgainstDefinition(ConvertScaledKernel_32f32s);
  checkAgainstDefinition(ConvertScaledKernel_64f32s);
}

TEST(ConvertScaled, NearestWhateverTheCallersMode) {
  const unsigned before = _mm_getcsr();
  const unsigned state = (before & ~0x3Fu & ~_MM_ROUND_MASK) | _MM_ROUND_UP;
  _mm_setcsr(state);
  const float values[5] = {2.5f, 0.25f, 3.5f, kNaN, 3e9f};
  uint16_t out[5];
  ConvertScaledKernel_32f16u(values, out, 5, kelRoundNear, 0);
  const unsigned after = _mm_getcsr();
  _mm_setcsr(before);
  // Only the inexact flag may be new. Converting NaN or 3e9 straight to a 32 bit integer would
  // also raise the invalid flag.
  EXPECT_EQ(after & ~_MM_EXCEPT_INEXACT, state);
  const uint16_t expected[5] = {2, 0, 4, 0, 65535};
  EXPECT_EQ(std::memcmp(out, expected, sizeof out), 0);
}

TEST(ConvertScaled, HalvesAwayFromZero) {
  const float values[] = {0.5f, 0.49999997f, 2.5f, -0.6f, 254.5f, 300, kNaN, kInfinity, 65534.5f};
  // NaN gives 255 as a byte but 0 as a word. 0.49999997 must give 0, though adding 0.5 to it in
  // float rounds to 1.
  const uint8_t bytes[] = {1, 0, 3, 0, 255, 255, 255, 255, 255};
  const uint16_t words[] = {1, 0, 3, 0, 255, 300, 0, 65535, 65535};
  for (const int rounding : {+kelRoundHalfAway, 7, -1}) {
    uint8_t toBytes[9];
    uint16_t toWords[9];
    ASSERT_EQ(Convert_32f8u_Sfs(values, toBytes, 9, rounding, 0), kelOk);
    ASSERT_EQ(Convert_32f16u_Sfs(values, toWords, 9, rounding, 0), kelOk);
    EXPECT_EQ(std::memcmp(toBytes, bytes, sizeof bytes), 0);
    EXPECT_EQ(std::memcmp(toWords, words, sizeof words), 0);
  }
  uint8_t byte = 7;
  EXPECT_EQ(Convert_32f8u_Sfs(values, nullptr, 0, 0, 0), kelErrNullPtr);
  EXPECT_EQ(Convert_32f8u_Sfs(values, &byte, 0, 0, 0), kelErrSize);
  EXPECT_EQ(Convert_32f8u_Sfs(values, &byte, 1, kelRoundNear, 0), kelOk);
  EXPECT_EQ(byte, 0);
  const float zero = 0;
  // The factor 2^128 is infinite as a float, and 0 times infinity is NaN, which would come out as
  // 255 here.
  EXPECT_EQ(Convert_32f8u_Sfs(&zero, &byte, 1, kelRoundHalfAway, -128), kelOk);
  EXPECT_EQ(byte, 0);
}

TEST(ConvertScaled, PowersOfTwoOverTheWholeRange) {
  for (int s = -140; s <= 160; ++s) EXPECT_EQ(ScaleFactorPow2_32f(s), float(std::exp2(double(-s)))) << s;
  EXPECT_EQ(ScaleFactorPow2_32f(INT32_MIN), kInfinity);
  EXPECT_EQ(ScaleFactorPow2_32f(INT32_MAX), 0);
}

}  // namespace
}  // namespace kel

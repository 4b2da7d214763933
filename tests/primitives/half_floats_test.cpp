/*
 * Tests conversions between 16-bit floats, called halves, and floats or shorts. valueOf() decodes
 * a half by arithmetic and serves as the reference, and kAll holds all 65536 bit patterns, so most
 * tests are exhaustive. Conversions run with both truncation and rounding to nearest, with
 * separate checks for ties, overflow, NaN and extreme scales.
 */
#include "primitives/half_floats.h"

#include <vector>

#include "support/image.h"

namespace kel {
namespace {

double valueOf(uint16_t h) {
  const int exponent = h >> 10 & 31, fraction = h & 1023;
  // Exponent 31 means infinity or NaN, and 0 means a subnormal without the hidden bit. Otherwise
  // 1024 is that bit: 0x3C00 has exponent 15 and fraction 0, so it is 1024 * 2^-10 = 1.
  const double magnitude = exponent == 31  ? (fraction ? NAN : INFINITY)
                           : exponent == 0 ? std::ldexp(fraction, -24)
                                           : std::ldexp(1024 + fraction, exponent - 25);
  return h & 0x8000 ? -magnitude : magnitude;
}

const std::vector<uint16_t> kAll = [] {
  std::vector<uint16_t> all(65536);
  for (size_t i = 0; i < all.size(); ++i) all[i] = uint16_t(i);
  return all;
}();

TEST(HalfFloats, ToFloatsAndBack) {
  std::vector<float> floats(65536);
  ConvertVectorKernel_16f32f(kAll.data(), floats.data(), 65536);
  for (const int rounding : {kelRoundZero, kelRoundNear}) {
    std::vector<uint16_t> back(65536);
    ConvertVectorKernel_32f16f(floats.data(), back.data(), 65536, rounding);
    for (int h = 0; h < 65536; ++h) {
      const double value = valueOf(uint16_t(h));
      // False only for NaN. All other halves are exact as floats, so both roundings must return
      // the same bits.
      if (value == value) {
        ASSERT_EQ(floats[size_t(h)], value) << h;
        ASSERT_EQ(back[size_t(h)], h);
      } else {
        ASSERT_TRUE(std::isnan(floats[size_t(h)])) << h;
        // Rounding to nearest sets every bit but the sign, while truncation only adds the quiet
        // bit: 0xFC01 becomes 0xFFFF or 0xFE01.
        ASSERT_EQ(back[size_t(h)], rounding == kelRoundNear ? h | 0x7FFF : h | 0x200);  // a quiet NaN
      }
    }
  }
}

// Between two halves lies a float that is nearer to one, or a tie that goes to the even one.
TEST(HalfFloats, RoundsFloats) {
  // Stops early enough that h + 1 is at most 0x7BFF, the largest finite half.
  for (int h = 0; h < 0x7BFF; ++h) {
    const float low = float(valueOf(uint16_t(h))), high = float(valueOf(uint16_t(h + 1))), middle = (low + high) / 2;
    const float in[4] = {std::nextafter(middle, 0.0f), middle, -std::nextafter(middle, INFINITY), -middle};
    uint16_t near[4], truncated[4];
    ConvertVectorKernel_32f16f(in, near, 4, kelRoundNear);
    ConvertVectorKernel_32f16f(in, truncated, 4, kelRoundZero);
    // An odd h is rounded up to its neighbour at a tie: 0x3C01 gives 0x3C02, while 0x3C02 stays.
    const int even = h + h % 2;
    if (h >= 0x400) {  // products below the smallest normal half are rounded twice
      ASSERT_EQ(near[0], h);
      ASSERT_EQ(near[2], 0x8000 + h + 1);
    }
    ASSERT_EQ(near[1], even);
    ASSERT_EQ(near[3], 0x8000 + even);
    ASSERT_EQ(truncated[1], h);
    ASSERT_EQ(truncated[3], 0x8000 + h);
  }
  // The largest half is 65504, and 65520 is the midpoint to 65536. So 65519 rounds down and 65520
  // goes to infinity, while truncation keeps finite values at 0x7BFF.
  const float large[] = {65519, 65520, 1e10f, -INFINITY};
  uint16_t near[4], truncated[4];
  ConvertVectorKernel_32f16f(large, near, 4, kelRoundNear);
  ConvertVectorKernel_32f16f(large, truncated, 4, kelRoundZero);
  EXPECT_EQ((std::vector<int>(near, near + 4)), (std::vector<int>{0x7BFF, 0x7C00, 0x7C00, 0xFC00}));
  EXPECT_EQ((std::vector<int>(truncated, truncated + 4)), (std::vector<int>{0x7BFF, 0x7BFF, 0x7BFF, 0xFC00}));
}

TEST(HalfFloats, ShortsToHalves) {
  std::vector<int16_t> shorts(65536);
  std::vector<float> floats(65536);
  // A float holds every short exactly, so going through floats rounds only once and can serve as
  // the reference.
  for (int i = 0; i < 65536; ++i) shorts[size_t(i)] = int16_t(i), floats[size_t(i)] = int16_t(i);
  for (const int rounding : {kelRoundZero, kelRoundNear}) {
    std::vector<uint16_t> halves(65536), expected(65536);
    ConvertVectorKernel_16s16f(shorts.data(), halves.data(), 65536, rounding);
    ConvertVectorKernel_32f16f(floats.data(), expected.data(), 65536, rounding);
    EXPECT_EQ(halves, expected);
  }
}

TEST(HalfFloats, ScaledToShorts) {
  std::vector<int16_t> out(65536);
  for (const int rounding : {kelRoundZero, kelRoundNear}) {
    for (const int scale : {INT32_MIN, -45, -20, -16, -1, 0, 1, 5, 15, 16, 17, INT32_MAX}) {
      ConvertScaledKernel_16f16s(kAll.data(), out.data(), 65536, rounding, scale);
      for (int h = 0; h < 65536; ++h) {
        // The scale divides by a power of two. Beyond 100 either way the result no longer changes,
        // and clamping first avoids negating INT32_MIN, which would overflow.
        const double x = std::ldexp(valueOf(uint16_t(h)), -std::clamp(scale, -100, 100));
        const double rounded = rounding == kelRoundZero ? std::trunc(x) : std::nearbyint(x);
        // NaN becomes 0, and infinities end at the limits of a short.
        ASSERT_EQ(out[size_t(h)], x != x ? 0 : std::clamp(rounded, -32768.0, 32767.0)) << h << " scaled by " << scale;
      }
    }
  }
  const unsigned before = _mm_getcsr();
  _mm_setcsr(before | _MM_ROUND_UP);
  const uint16_t half = 1;
  // The half is 2^-24, so rounding up in the caller's mode makes it 1 at scale 16. At scale 17 the
  // result is 0 even in that mode.
  ConvertScaledKernel_16f16s(&half, &out[0], 1, kelRoundNear, 16);
  ConvertScaledKernel_16f16s(&half, &out[1], 1, kelRoundNear, 17);
  _mm_setcsr(before);
  EXPECT_EQ(out[0], 1);
  EXPECT_EQ(out[1], 0);
}

}  // namespace
}  // namespace kel

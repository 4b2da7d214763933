/*
 * Compares edge detection from given derivatives with the one-pixel-at-a-time reference, for
 * 16-bit and float input. Canny holds one case: point() predicts length, strength and step of a
 * pixel, including the rounding and saturation that depend on its place in the image, and run()
 * calls the matching library function. check() fills the derivatives, picks thresholds and demands
 * equal output. The other tests cover thresholds out of reach, rows far apart, error precedence
 * and the exact buffer sizes.
 */
#include <algorithm>
#include <optional>

#include "features/canny/canny_reference.h"
#include "kelcv/features.h"
#include "support/traps.h"

namespace kel::features {
namespace {

using test::Buffer;
using test::EdgePoint;
using test::Image;

constexpr double kFlat = 0.41421356237309503, kSteep = 2.414213562373095;  // tangents of 22.5 and 67.5 degrees

struct Thresholds {
  float low, high;
};

// What both interfaces and all norms have in common. Norm 0 stands for the interface that has none.
template <class T> struct Canny {
  // Both must have the same size; run() takes it from dx alone.
  Image<T> dx, dy;
  Thresholds thresholds;
  KelGradientNorm norm;

  EdgePoint point(int x, int y) const {
    const double a = dx.get(x, y), b = dy.get(x, y);
    // For L2 both sides are squared and no root is taken: (3, 4) counts as 25. The length is then
    // a square too, which does no harm, as it is compared only with those of neighbours.
    const bool squares = norm == kelGradientNormL2;
    const float low = squares ? thresholds.low * thresholds.low : thresholds.low;
    const float high = squares ? thresholds.high * thresholds.high : thresholds.high;
    EdgePoint p{};
    if constexpr (sizeof(T) == 4) {
      const float length =
          squares ? float(a) * float(a) + float(b) * float(b) : float(std::abs(a)) + float(std::abs(b));
      // Only the interface without a norm keeps a length equal to low: with low 4, (1, 3) stays 4
      // there and becomes 0 otherwise.
      p.length = length > low || (norm == 0 && length == low) ? length : 0;
      p.steep = length > high;
      test::setStep(p, a, b, float(kFlat), float(kSteep));
    } else {
      // The last two rows, and the columns beyond groups of four, are computed with more digits.
      const bool grouped = y < dx.height - 2 && x < dx.width / 4 * 4;
      double length = std::abs(a) + std::abs(b);
      // Sums saturate in whole groups of eight columns: (-32768, -32768) gives 65535 there but
      // 65536 after them. With high 65535, only the latter can begin an edge.
      if (x < dx.width / 8 * 8) length = std::min(length, 65535.0);
      // With -32768 taken as -32767, the sum is at most 2 * 32767 * 32767 = 2147352578, just below
      // 2^31.
      if (squares) length = std::pow(std::max(a, -32767.0), 2) + std::pow(std::max(b, -32767.0), 2);
      p.length = length > std::floor(low) ? length : 0;
      // Lengths are whole numbers, so floor changes no outcome, but rounding to float can. With
      // high 4097, squared as a float to 16785408, the gradient (4097, 0) has length 16785409:
      // above it in the groups, but rounded to the same value elsewhere.
      p.steep = grouped ? length > std::floor(high) : float(length) > high;
      if (grouped) {
        test::setStep(p, a, b, float(kFlat), float(kSteep));
      } else {
        test::setStep(p, a, b, kFlat, kSteep);
      }
    }
    return p;
  }

  KelResult run(Image<uint8_t>& out) const {
    int size = 0;
    int64_t sizeL = 0;
    EXPECT_EQ(keliCannyGetSize(dx.size(), &size), kelOk);
    EXPECT_EQ(keliCannyGetSize_L({dx.width, dx.height}, &sizeL), kelOk);
    // Both interfaces must ask for the same memory, as the one buffer serves either.
    EXPECT_EQ(size, sizeL);
    const Buffer buffer(size, (dx.width + dx.height) % 64);
    const auto [low, high] = thresholds;
    if constexpr (sizeof(T) == 2) {
      if (norm == 0) {
        return keliCanny_16s8u_C1R(dx.at(), dx.step, dy.at(), dy.step, out.at(), out.step, dx.size(), low, high,
                                   buffer.data());
      }
      return keliCanny_16s8u_C1R_L(dx.at(), dx.step, dy.at(), dy.step, out.at(), out.step, {dx.width, dx.height}, low,
                                   high, norm, buffer.data());
    } else {
      if (norm == 0) {
        return keliCanny_32f8u_C1R(dx.at(), dx.step, dy.at(), dy.step, out.at(), out.step, dx.size(), low, high,
                                   buffer.data());
      }
      return keliCanny_32f8u_C1R_L(dx.at(), dx.step, dy.at(), dy.step, out.at(), out.step, {dx.width, dx.height}, low,
                                   high, norm, buffer.data());
    }
  }
};

// Small values, which make many equal lengths; and large ones, among them those for which a last digit decides.
template <class T> T derivative(int kind, uint32_t random) {
  if (kind == 0) return T(int(random % 13) - 6);
  // With dx 3771 and dy 9104 the product 3771 * kSteep rounds to 9104 for float tangents, so the
  // step is diagonal, but to just below 9104 for double ones, so it goes straight down.
  constexpr int decisive[] = {3771, 9104, -3771, 9104, 6149, -14845, -32768, -32768, 32767, 0, 0, 4097};
  return T(decisive[random % 12]);
}

template <class T> void check() {
  // small goes with kind 0 and large with kind 1. The fractions 3.5 and 8.25 fall between whole
  // lengths, and 65535 is where sums saturate.
  constexpr Thresholds small[] = {{0, 0}, {2, 5}, {3.5f, 8.25f}, {4, 4}},
                       large[] = {{0, 30000}, {4000, 4097}, {3e4f, 65535}};
  int run = 0;
  for (int width = 1; width < 22; ++width) {
    for (int height : {1, 2, 3, 4, 5, 9, 17}) {
      // The plus promotes the constants to int like the 0, as the braced list needs elements of
      // one type.
      for (const KelGradientNorm norm : {0, +kelGradientNormL1, +kelGradientNormL2}) {
        for (const int kind : {0, 1}) {
          if (test::kSanitized && ++run % 5) continue;
          const test::Layout layout{.gap = 4 * (width % 3), .shift = int(sizeof(T)) / 2 * (height % 2)};
          Canny<T> canny{Image<T>(width, height, 1, layout), Image<T>(width, height), {}, norm};
          std::mt19937 random(uint32_t(width * height + kind));
          canny.dx.fill([&](int, int, int) { return derivative<T>(kind, random()); });
          canny.dy.fill([&](int, int, int) { return derivative<T>(kind, random()); });
          canny.thresholds = kind == 0 ? small[random() % 4] : large[random() % 3];
          Image<uint8_t> expected(width, height), out(width, height, 1, {.gap = width % 2});
          test::plainEdges(expected, [&](int x, int y) { return canny.point(x, y); });
          ASSERT_EQ(canny.run(out), kelOk);
          ASSERT_TRUE(test::same(expected, out)) << width << " x " << height << ", norm " << norm << ", from "
                                                 << canny.thresholds.low << " and " << canny.thresholds.high;
        }
      }
    }
  }
}

TEST(Canny, FollowsTheRuleToTheLastBit) {
  check<int16_t>();
  check<float>();
}

// No gradient is that long, so there are no edges.
template <class T> void checkHighThresholds() {
  for (const KelGradientNorm norm : {0, +kelGradientNormL1, +kelGradientNormL2}) {
    // The longest gradient, (-32768, -32768), measures about 46340.95 or exactly 65536. As the
    // comparison is strict, a threshold of 65536 is not exceeded.
    const float longest = norm == kelGradientNormL2 ? 46341 : 65536;
    for (const float high : {longest, 3e9f, 3e38f, INFINITY, NAN}) {
      for (const float low : {0.0f, high}) {
        Canny<T> canny{Image<T>(16, 16), Image<T>(16, 16), {low, high}, norm};
        canny.dx.randomize(1, -32768, 32767);
        canny.dy.randomize(2, -32768, 32767);
        Image<uint8_t> none(16, 16), out(16, 16);
        none.fill([](int, int, int) { return 0; });
        std::optional<test::Traps> traps;
        // An ordered comparison with NaN raises the invalid exception, so that case runs without
        // traps. The optional keeps them in force until the call is over.
        if (!std::isnan(high)) traps.emplace();
        ASSERT_EQ(canny.run(out), kelOk);
        EXPECT_TRUE(test::same(none, out)) << "thresholds " << low << ", " << high << ", norm " << norm;
      }
    }
  }
}

TEST(Canny, ThresholdsBeyondAllGradients) {
  checkHighThresholds<int16_t>();
  checkHighThresholds<float>();
}

TEST(Canny, RowsFarApart) {
  const int rows = 4;
  const test::FarRows<int16_t> dx(rows), dy(rows);
  const test::FarRows<uint8_t> out(rows);
  // Only column 1 is set, and 10 exceeds both thresholds, so an edge must appear there in each
  // row; a row sought at a wrong address would lack it.
  for (int y = 0; y < rows; ++y) dx.row(y)[1] = 10;
  std::vector<uint8_t> buffer(1000);
  const int step = dx.step;
  ASSERT_EQ(keliCanny_16s8u_C1R(dx.row(0), step, dy.row(0), step, out.row(0), step, {3, rows}, 1, 2, buffer.data()),
            kelOk);
  for (int y = 0; y < rows; ++y) EXPECT_EQ(out.row(y)[1], 255) << "row " << y;
}

TEST(Canny, RefusesWhatItCannotDo) {
  float pixels[64] = {};
  uint8_t out[64] = {}, buffer[1000];
  constexpr int64_t tooLarge = int64_t(1) << 31;
  struct Call {
    KelResult expected, expectedL;
    const float* source;
    KelSizeL size;
    int64_t step, outStep;
    float low, high;
    KelGradientNorm norm;
  };
  // In the order of the checks, each with a fault that is found later. 0 stands for calls that one of the
  // interfaces cannot express.
  const Call calls[] = {
      {kelErrNullPtr, kelErrNullPtr, nullptr, {0, 8}, 32, 8, 0, 0, 2},
      {0, kelErrSizeTooLarge, pixels, {tooLarge, 0}, 32, 8, 0, 0, 2},
      {0, kelErrSizeTooLarge, pixels, {8, 0}, 32, tooLarge, 0, 0, 2},
      {kelErrSize, kelErrSize, pixels, {8, 0}, 31, 8, 0, 0, 2},
      {kelErrStep, kelErrStep, pixels, {8, 8}, 31, 8, 2, 1, 2},
      {kelErrStep, kelErrStep, pixels, {8, 8}, 33, 7, 2, 1, 2},
      {kelErrStepMultiple, kelErrStepMultiple, pixels, {8, 8}, 33, 8, 2, 1, 2},
      {kelErrBadArg, kelErrBadArg, pixels, {8, 8}, 32, 8, 2, 1, 3},
      {kelErrBadArg, kelErrBadArg, pixels, {8, 8}, 32, 8, -1, 1, 3},
      {0, kelErrNorm, pixels, {8, 8}, 32, 8, 1, 1, 3},
      {kelErrSizeTooLarge, 0, pixels, {30000, 30000}, 120000, 30000, 0, 0, 2},
  };
  for (const auto& c : calls) {
    // The calls with 2^31 have 0 here, so the casts to int below lose nothing.
    if (c.expected) {
      EXPECT_EQ(keliCanny_32f8u_C1R(c.source, int(c.step), pixels, int(c.step), out, int(c.outStep),
                                    {int(c.size.width), int(c.size.height)}, c.low, c.high, buffer),
                c.expected)
          << "call " << &c - calls;
    }
    // The call with 30000 x 30000 is left out here, as the arrays hold only 8 x 8 pixels.
    if (c.expectedL) {
      EXPECT_EQ(keliCanny_32f8u_C1R_L(c.source, c.step, pixels, c.step, out, c.outStep, c.size, c.low, c.high, c.norm,
                                      buffer),
                c.expectedL)
          << "call " << &c - calls;
    }
  }
}

TEST(Canny, BufferSizes) {
  int size = 0;
  int64_t sizeL = 0;
  EXPECT_EQ(keliCannyGetSize({1, 1}, &size), kelOk);
  // 16 * width + 5 * (width + 2) * (height + 2) + 160, here 16 + 45 + 160.
  EXPECT_EQ(size, 221);
  // Beyond 65532 pixels a place takes more memory.
  EXPECT_EQ(keliCannyGetSize({65532, 1}, &size), kelOk);
  EXPECT_EQ(size, 16 * 65532 + 5 * 65534 * 3 + 160);
  EXPECT_EQ(keliCannyGetSize_L({1, 65533}, &sizeL), kelOk);
  // One pixel more than above, and a place takes 9 bytes and not 5.
  EXPECT_EQ(sizeL, 16 + 9 * 65535 * 3 + 160);
  EXPECT_EQ(keliCannyGetSize_L({100000, 100000}, &sizeL), kelOk);
  EXPECT_EQ(sizeL, 1600000 + 9 * int64_t(100002) * 100002 + 160);

  EXPECT_EQ(keliCannyGetSize({0, 1}, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliCannyGetSize({1, 0}, &size), kelErrSize);
  EXPECT_EQ(keliCannyGetSize_L({int64_t(1) << 31, 0}, &sizeL), kelErrSizeTooLarge);
  EXPECT_EQ(keliCannyGetSize_L({INT32_MAX, INT32_MAX}, &sizeL), kelErrSizeTooLarge);  // exceeds 64 bits
  EXPECT_EQ(keliCannyGetSize_L({INT32_MAX, 476000000}, &sizeL), kelOk);               // just fits
  // About 9.2e18, close to the limit of 2^63 - 1. The casts make the products 64-bit before they
  // can overflow an int.
  EXPECT_EQ(sizeL, 16 * int64_t(INT32_MAX) + 9 * (int64_t(INT32_MAX) + 2) * 476000002 + 160);
  EXPECT_EQ(keliCannyGetSize_L({1, 0}, &sizeL), kelErrSize);
}

}  // namespace
}  // namespace kel::features

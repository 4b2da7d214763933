/*
 * Tests the functions that compute x and y derivatives, magnitude and angle in one pass. check()
 * draws its layout, norm and missing outputs from a seed, calls the function, and rebuilds each
 * output from the reference derivative, Magnitude_32f and Atan2_32f. Results must be equal, not
 * just close. The main test runs it over many sizes, kernels and borders, and the last one fixes
 * the order of argument checks.
 */
#include "primitives/gradient_vectors.h"

#include "filters/derivatives/derivative_reference.h"
#include "primitives/arctangent.h"
#include "primitives/magnitude.h"

namespace kel {
namespace {

using namespace filters;
using namespace test;

// The bits 16, 32, 64 and 128 stand for the top, bottom, left and right sides, as the cuts in
// check() use them; 240 sets all four.
constexpr int kBorders[] = {1, 3, 6, 240, 1 | 16, 3 | 32, 6 | 64, 1 | 128, 3 | 48, 6 | 192, 1 | 224, 3 | 112, 6 | 80};

// N is the type the reference works in: int for 8-bit pixels, so sums and squares have room before
// the result is narrowed to D.
template <class T> void check(Kernel kernel, KelSize size, int border, int seed) {
  using D = DerivativeOf<T>;
  using N = std::conditional_t<sizeof(T) == 1, int, T>;
  const int r = kernel == kSobel5 ? 2 : 1, mask = r == 2 ? kelMask5x5 : kelMask3x3;
  // Bit 0 of the seed picks the norm and bits 1 to 4 drop outputs, so the two vary independently.
  const int norm = seed % 2 ? kelGradientNormL1 : kelGradientNormL2;
  const T value = T(77);
  const auto trace = testing::Message() << size.width << " x " << size.height << ", border " << border << ", kernel "
                                        << kernel << ", seed " << seed;
  SCOPED_TRACE(trace);

  Scene<T> scene(size, border, r, {.gap = seed % 3 * 4, .shift = seed % 4, .atStart = seed % 5 == 0});
  scene.image.randomize(uint32_t(seed));
  int32_t bytes = 0;
  ASSERT_EQ(GradientVectorGetBufferSize(size, mask, sizeof(T) == 1 ? kelType8u : kelType32f, 1, &bytes), kelOk);
  const Buffer buffer(bytes);

  // Each output may be missing.
  const Layout layout{.gap = seed % 3 * 4, .shift = seed % 17};
  Image<D> dx(size.width, size.height, 1, layout), dy(size.width, size.height, 1, layout);
  Image<D> magnitude(size.width, size.height, 1, layout);
  Image<float> angle(size.width, size.height, 1, layout);
  // A set bit in the seed means that output is not asked for. Seed 6 has bits 1 and 2 set, so dx
  // and dy are null while magnitude and angle are computed.
  const auto wanted = [&](int output, auto& image) { return seed >> output & 1 ? nullptr : image.at(); };
  const auto entry =
      kernel == kScharr3 ? gradientBorder<kelDiffFilterScharr, T> : gradientBorder<kelDiffFilterSobel, T>;
  ASSERT_EQ(entry(scene.image.at(scene.region.x, scene.region.y), scene.image.step, wanted(1, dx), dx.step,
                  wanted(2, dy), dy.step, wanted(3, magnitude), magnitude.step, wanted(4, angle), angle.step, size,
                  mask, norm, border, value, buffer.data()),
            kelOk);

  Image<D> expectedX(size.width, size.height, 1, layout), expectedY(size.width, size.height, 1, layout);
  Image<D> expectedMagnitude(size.width, size.height, 1, layout);
  Image<float> expectedAngle(size.width, size.height, 1, layout);
  const auto derive = [&](int direction) {
    // The direction must be captured by value, because derive() has returned by the time fill()
    // calls this.
    return [=, &scene](int x, int y, int) {
      return derivative<N>(kernel, direction, kColumnsFirst, scene, border, value, x, y);
    };
  };
  // The x derivative has direction 1 for Scharr but -1 for Sobel; the y derivative has 0 for both.
  expectedX.fill(derive(kernel == kScharr3 ? 1 : -1));
  expectedY.fill(derive(0));
  for (int y = 0; y < size.height; ++y) {
    // Estimated roots depend on where a row of them begins: at the sides of large regions, but for the first
    // and last rows, a few pixels are done by themselves.
    const int top = border & 16 ? 0 : r, bottom = size.height - (border & 32 ? 0 : r);
    const bool whole = std::min(size.width, size.height) < 4 * r || y < top || y >= bottom;
    // For a middle row of a 300-wide region with radius 1 and no side bits, the cuts are 0, 1,
    // 299, 300, giving runs of 1, 298 and 1. For a whole row the outer runs are empty.
    const int cuts[] = {0, whole || border & 64 ? 0 : r, size.width - (whole || border & 128 ? 0 : r), size.width};
    for (int i = 0; i < 3; ++i) {
      const int x = cuts[i], n = cuts[i + 1] - x;
      if constexpr (sizeof(T) == 4)
        Magnitude_32f(expectedX.at(x, y), expectedY.at(x, y), expectedMagnitude.at(x, y), n);
    }
    for (int x = 0; x < size.width; ++x) {
      const N a = expectedX.get(x, y), b = expectedY.get(x, y);
      if (norm == kelGradientNormL1) {
        expectedMagnitude.set(x, y, D(std::abs(a) + std::abs(b)));
      } else if (sizeof(T) == 1) {
        expectedMagnitude.set(x, y, D(std::nearbyint(std::hypot(double(a), double(b)))));
      }
      const float floatX = float(a), floatY = float(b);
      float result;
      // One pixel at a time is enough here, since Atan2_32f gives the same bits wherever a pair
      // stands in a vector.
      Atan2_32f(&floatY, &floatX, &result, 1);
      expectedAngle.set(x, y, result);
    }
  }
  // Asks the same question as the call above: only outputs that were passed in are compared.
  if (wanted(1, dx)) {
    ASSERT_TRUE(same(expectedX, dx)) << "dx";
  }
  if (wanted(2, dy)) {
    ASSERT_TRUE(same(expectedY, dy)) << "dy";
  }
  if (wanted(3, magnitude)) {
    ASSERT_TRUE(same(expectedMagnitude, magnitude)) << "magnitude";
  }
  if (wanted(4, angle)) {
    ASSERT_TRUE(same(expectedAngle, angle)) << "angle";
  }
}

TEST(GradientVectors, EverySizeBorderAndOutput) {
  int seed = 0;
  for (const int width : {1, 2, 3, 4, 5, 7, 8, 9, 16, 27, 300}) {
    for (const int height : {1, 2, 3, 4, 5, 8, 9}) {
      for (const Kernel kernel : {kSobel3, kScharr3, kSobel5}) {
        for (int n = 0; n < (kSanitized ? 1 : 5); ++n) {
          // The seed moves on with every round, so borders, layouts and missing outputs keep
          // changing across sizes and kernels.
          const int border = kBorders[++seed % std::size(kBorders)];
          check<float>(kernel, {width, height}, border, seed);
          check<uint8_t>(kernel, {width, height}, border, seed);
          // A failed ASSERT leaves only check(), so the loops have to be stopped here.
          if (HasFatalFailure()) return;
        }
      }
    }
  }
}

TEST(GradientVectors, ChecksInOrder) {
  uint8_t in[16] = {}, buffer[256];
  int16_t out[64] = {};
  float angle[16] = {};
  // A step of 0 also makes that output null. The y derivative is always null with step -1, which
  // must not be reported, as a missing output's step does not matter.
  const auto run = [&](const uint8_t* src, int srcStep, int dxStep, int magnitudeStep, int angleStep, int width,
                       int mask, int norm, int border, bool scratch = true) {
    return GradientVectorScharrBorder_8u16s_C1R(
        src, srcStep, dxStep ? out : nullptr, dxStep, nullptr, -1, magnitudeStep ? out + 32 : nullptr, magnitudeStep,
        angleStep ? angle : nullptr, angleStep, {width, 4}, mask, norm, border, 0, scratch ? buffer : nullptr);
  };
  // Each call repairs the fault just reported. The order is border, source, source step, buffer,
  // output steps with the norm among them, size, and mask.
  EXPECT_EQ(run(nullptr, 0, 3, 3, 6, 0, 55, 1, 16, false), kelErrBorder);
  EXPECT_EQ(run(nullptr, 0, 3, 3, 6, 0, 55, 1, 1, false), kelErrNullPtr);
  EXPECT_EQ(run(in, 0, 3, 3, 6, 0, 55, 1, 1, false), kelErrStep);
  EXPECT_EQ(run(in, 3, 3, 3, 6, 0, 55, 1, 1, false), kelErrNullPtr);
  EXPECT_EQ(run(in, 3, 3, 3, 6, 0, 55, 1, 1), kelErrStepMultiple);
  EXPECT_EQ(run(in, 3, 8, -8, 6, 0, 55, 1, 1), kelErrStep);
  EXPECT_EQ(run(in, 3, 8, 8, 6, 0, 55, 1, 1), kelErrBadArg);
  // A valid norm uncovers the angle step: 6 is not a multiple of the 4 bytes in a float.
  EXPECT_EQ(run(in, 3, 8, 8, 6, 0, 55, 2, 1), kelErrStepMultiple);
  EXPECT_EQ(run(in, 3, 8, 8, 16, 0, 55, 2, 1), kelErrSize);
  EXPECT_EQ(run(in, 3, 8, 8, 16, 4, 55, 2, 1), kelErrMaskSize);
  // No output at all is still fine, and norm 1, refused above, is then accepted.
  EXPECT_EQ(run(in, 3, 0, 0, 0, 4, 33, 1, 1), kelOk);
}

}  // namespace
}  // namespace kel

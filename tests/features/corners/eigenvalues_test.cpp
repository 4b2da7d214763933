/*
 * Checks the smaller eigenvalue and the full set of eigenvalues and vectors that the library finds
 * for each pixel, from 8-bit and float sources, against a slow model in double. check makes a
 * random image, runs both functions through find and compares them with what follows from
 * matrices, which sums gradient products over the window. A Request carries kernel, aperture,
 * window and border through all of these. Later tests cover chosen patterns, the forms without a
 * border argument, refused arguments and buffer sizes.
 */
#include <algorithm>
#include <vector>

#include "kelcv/features.h"
#include "support/border.h"
#include "support/traps.h"

namespace kel::features {
namespace {

using test::Buffer;
using test::Image;

struct Request {
  KelEigenKernelType kernel;
  int aperture, window;
  KelBorderKind border;
};

// Gives the buffer just the size the library asks for. The EigenValsVecs query also serves the
// MinEigenVal calls that find makes, so its answer must be enough for both.
template <class T> Buffer bufferFor(KelSize size, const Request& r) {
  int32_t bytes = 0;
  const auto query = sizeof(T) == 1 ? keliEigenValsVecsGetBufferSize_8u32f_C1R : keliEigenValsVecsGetBufferSize_32f_C1R;
  EXPECT_EQ(query(size, r.aperture, r.window, &bytes), kelOk);
  return Buffer(bytes, size.width % 64);
}

// The channels of out decide what is tested: six call the function with vectors, any other count
// the one for the smaller eigenvalue.
template <class T> KelResult find(const T* source, int step, T value, const Image<float>& out, const Request& r) {
  const Buffer buffer = bufferFor<T>(out.size(), r);
  const test::Traps traps;
  const auto call = [&](auto function) {
    return function(source, step, out.at(), out.step, out.size(), r.kernel, r.aperture, r.window, r.border, value,
                    buffer.data());
  };
  if constexpr (sizeof(T) == 1)
    return call(out.channels == 6 ? keliEigenValsVecsBorder_8u32f_C1R : keliMinEigenValBorder_8u32f_C1R);
  else
    return call(out.channels == 6 ? keliEigenValsVecsBorder_32f_C1R : keliMinEigenValBorder_32f_C1R);
}

struct Matrix {
  double a = 0, b = 0, c = 0;
};

// Gives one matrix for each pixel of region, row by row, in two passes: first the gradient
// products of single pixels, then their weighted sums over the window. In the result a belongs to
// dx * dx, b to dx * dy and c to dy * dy.
template <class T> std::vector<Matrix> matrices(const Image<T>& image, KelRect region, T value, const Request& r) {
  constexpr int slopes[2][5] = {{0, -1, 0, 1, 0}, {-1, -2, 0, 2, 1}};
  constexpr int means[3][5] = {{0, 1, 2, 1, 0}, {1, 4, 6, 4, 1}, {0, 3, 10, 3, 0}};
  const auto& slope = slopes[r.aperture == 5];
  const auto& mean = means[r.kernel == kelEigenKernelScharr ? 2 : r.aperture == 5];
  std::vector<Matrix> products;
  for (int y = 0; y < region.height; ++y) {
    for (int x = 0; x < region.width; ++x) {
      double dx = 0, dy = 0;
      for (int j = 0; j < 5; ++j) {
        for (int i = 0; i < 5; ++i) {
          // Pixels without weight must not be read: for aperture 3 the margins are one pixel wide,
          // and the outer ring of this 5 x 5 loop may not exist.
          if (mean[i] * mean[j] == 0) continue;
          const double pixel = test::borderedPixel(image, region, r.border, &value, x + i - 2, y + j - 2);
          dx += slope[i] * mean[j] * pixel, dy += slope[j] * mean[i] * pixel;
        }
      }
      // The sign cancels in dx * dx and only turns that of b, which alone leaves the eigenvalues
      // as they are. It shows once a window adds the border value, whose b is positive.
      if (r.kernel == kelEigenKernelSobel) dx = -dx;  // matters beside products that are made of the border value
      products.push_back({dx * dx, dx * dy, dy * dy});
    }
  }
  // Without Scharr, aperture 3 gives 1 / (255 << 4) = 1 / 4080 and aperture 5 gives 1 / (255 << 8)
  // = 1 / 65280. A window of 3 divides this by 9 more.
  const double scale = (r.kernel == kelEigenKernelScharr ? 0.6125 : 1) / (255 << (2 * r.aperture - 2));
  const double weight = scale / (r.window * r.window);
  // Flags for pixels in memory matter to the gradients alone. Products exist only for the region,
  // so the window goes by the kind in the low four bits, or mirrors where the whole border is in
  // memory.
  const int kind = r.border == kelBorderInMem ? kelBorderMirror : r.border & 15, reach = r.window / 2;
  std::vector<Matrix> result;
  for (int y = 0; y < region.height; ++y) {
    for (int x = 0; x < region.width; ++x) {
      Matrix& m = result.emplace_back();
      for (int v = y - reach; v <= y + reach; ++v) {
        for (int u = x - reach; u <= x + reach; ++u) {
          const int i = test::plainBorderIndex(u, region.width, kind, false, false);
          const int j = test::plainBorderIndex(v, region.height, kind, false, false);
          const double beyond = double(value);
          const bool inside = i != test::kNoPixel && j != test::kNoPixel;
          // The border value stands for the products themselves here, not for a pixel: with 77,
          // each position without a pixel adds 77 * weight to a, b and c alike.
          const Matrix p = inside ? products[size_t(j * region.width + i)] : Matrix{beyond, beyond, beyond};
          m.a += p.a * weight, m.b += p.b * weight, m.c += p.c * weight;
        }
      }
    }
  }
  return result;
}

template <class T> void check(KelSize size, const Request& r, uint32_t seed) {
  const int reach = r.aperture / 2;
  // Only sides whose pixels are promised in memory get a margin, 1 wide for aperture 3 and 2 for
  // aperture 5.
  const int left = r.border & kelBorderInMemLeft ? reach : 0, top = r.border & kelBorderInMemTop ? reach : 0;
  Image<T> image(left + size.width + (r.border & kelBorderInMemRight ? reach : 0),
                 top + size.height + (r.border & kelBorderInMemBottom ? reach : 0), 1, {.atStart = seed % 2 == 0});
  image.randomize(seed, 0, 255);
  const T value = 77;
  Image<float> smaller(size.width, size.height), vectors(size.width, size.height, 6, {.gap = 4});
  ASSERT_EQ(find(image.at(left, top), image.step, value, smaller, r), kelOk);
  ASSERT_EQ(find(image.at(left, top), image.step, value, vectors, r), kelOk);

  const std::vector<Matrix> expected = matrices(image, {left, top, size.width, size.height}, value, r);
  for (int y = 0; y < size.height; ++y) {
    for (int x = 0; x < size.width; ++x) {
      const auto [a, b, c] = expected[size_t(y * size.width + x)];
      const double root = std::hypot(a - c, 2 * b), l1 = (a + c + root) / 2, l2 = (a + c - root) / 2;
      const double tolerance = 1e-5 * (a + c) + 1e-6;
      ASSERT_NEAR(smaller.get(x, y), l2, tolerance) << x << ", " << y;

      float v[6];
      for (int i = 0; i < 6; ++i) v[i] = vectors.get(x, y, i);
      // All six numbers are zero where the smaller diagonal entry or the determinant is below a
      // thousandth of the larger entry. With a = 0.5, b = 0 and c = 0.0008 the limit is 0.0005: c
      // passes, but the determinant 0.0004 does not, so even the eigenvalue 0.5 is given as 0.
      const double small = 0.001 * std::max(a, c);
      const double excess = std::min(std::min(a, c), a * c - b * b) - small;
      if (std::abs(excess) < tolerance * (1 + a + c)) continue;  // rounding decides
      if (excess < 0) {
        for (const float value : v) ASSERT_EQ(value, 0) << x << ", " << y;
        continue;
      }
      ASSERT_NEAR(v[0], l1, tolerance);
      ASSERT_NEAR(v[1], l2, tolerance);
      if (std::abs(b) < 2 * small) continue;
      for (int i = 0; i < 2; ++i) {
        // The pairs after the two eigenvalues are their unit vectors, in the same order. For
        // kernels other than Scharr the x part is compared with its sign turned: (x, y) fits a
        // matrix with b exactly when (-x, y) fits the one with -b.
        const double u = r.kernel == kelEigenKernelScharr ? v[2 + 2 * i] : -v[2 + 2 * i], w = v[3 + 2 * i];
        ASSERT_NEAR(u * u + w * w, 1, 1e-5);
        ASSERT_NEAR(a * u + b * w, v[i] * u, 100 * tolerance) << x << ", " << y;
        ASSERT_NEAR(b * u + c * w, v[i] * w, 100 * tolerance) << x << ", " << y;
      }
    }
  }
}

TEST(Eigenvalues, EverySizeBorderAndKernel) {
  uint32_t run = 0;
  for (int height : {1, 2, 3, 4, 5, 6, 9}) {
    for (int width : {1, 2, 3, 4, 5, 7, 8, 16, 17, 21}) {
      for (int border = 0; border < 256; ++border) {
        const int kind = border & 15;
        if (kind != 1 && kind != 3 && kind != 6 && border != kelBorderInMem) continue;
        for (int choice = 0; choice < 10; ++choice) {
          // Only one combination in 23 is checked. 23 and 97 share no factor with the ten choices,
          // so each choice gets its turn, and as both are odd, the seeds alternate between odd and
          // even, which check uses to place the image.
          if (++run % (test::kSanitized ? 97 : 23)) continue;
          // Choice 7, for example, means kernel 7 / 2 % 3 = 0, aperture 5 and window 3.
          const Request r{choice / 2 % 3, choice < 6 ? 3 : 5, choice % 2 ? 3 : 5, border};
          if (r.kernel == kelEigenKernelScharr && r.aperture == 5) continue;
          SCOPED_TRACE(testing::Message() << width << " x " << height << ", kernel " << r.kernel << ", aperture "
                                          << r.aperture << ", window " << r.window << ", border " << border);
          check<uint8_t>({width, height}, r, run);
          check<float>({width, height}, r, run);
          if (HasFatalFailure()) return;
        }
      }
    }
  }
}

// Large images are processed in bands.
TEST(Eigenvalues, TallImages) {
  for (const int border : {+kelBorderReplicate, kelBorderMirror | kelBorderInMemTop, +kelBorderInMem}) {
    check<uint8_t>({9, 300}, {kelEigenKernelSobel, 5, 5, border}, 1);
    check<float>({9, 300}, {kelEigenKernelSobel, 5, 5, border}, 1);
  }
}

TEST(Eigenvalues, PixelsWithoutTwoDirections) {
  struct Case {
    const char* name;
    int (*pixel)(int x, int y);
    std::vector<float> vectors;  // of the pixel in the middle
    bool isEven = true;          // the same in all directions
  };
  // Counted in Sobel weights, the window sums squares of 12 along both axes for the dot, but 68
  // for dx and 12 for dy for the bar; dx * dy cancels out in both. The slope has no dy at all, so
  // its smaller entry is 0 and all its numbers are zero.
  const Case cases[] = {
      {"flat", [](int, int) { return 9; }, {0, 0, 0, 0}},
      {"one slope", [](int x, int) { return 30 * x; }, {0, 0, 0, 0}},
      {"dot", [](int x, int y) { return x == 3 && y == 3 ? 255 : 0; }, {0, 1, 1, 0}},
      // Callers may rely on the order of vectors along the axes, though here the steeper one is the second.
      {"upright bar", [](int x, int y) { return x == 3 && y > 1 && y < 5 ? 255 : 0; }, {0, 1, 1, 0}, false},
  };
  for (const auto& c : cases) {
    Image<uint8_t> image(7, 7);
    image.fill([&](int x, int y, int) { return c.pixel(x, y); });
    Image<float> out(7, 7, 6);
    const Request r{kelEigenKernelSobel, 3, 3, kelBorderReplicate};
    ASSERT_EQ(find(image.at(), image.step, uint8_t(0), out, r), kelOk);
    const bool isCorner = out.get(3, 3, 0) > 0;
    EXPECT_EQ(isCorner, c.vectors[1] == 1) << c.name;
    EXPECT_EQ(out.get(3, 3, 0) == out.get(3, 3, 1), c.isEven) << c.name;
    for (int i = 0; i < 4; ++i) EXPECT_EQ(out.get(3, 3, 2 + i), c.vectors[size_t(i)]) << c.name;
  }
}

TEST(Eigenvalues, PlainFormsReplicateAndMayOverwriteTheirSource) {
  const Request r{kelEigenKernelScharr, 3, 5, kelBorderReplicate};
  const KelSize size{37, 300};
  Image<float> image(size.width, size.height), expected(size.width, size.height);
  image.randomize(1, 0, 255);
  // Has to come first, as the call below replaces the image with its result.
  ASSERT_EQ(find(image.at(), image.step, 0.0f, expected, r), kelOk);
  const Buffer buffer = bufferFor<float>(size, r);
  ASSERT_EQ(keliMinEigenVal_32f_C1R(image.at(), image.step, image.at(), image.step, size, r.kernel, r.aperture,
                                    r.window, buffer.data()),
            kelOk);
  EXPECT_TRUE(test::same(expected, image));
}

// run must be the plain form of what find calls for this channel count: 1 for the smaller
// eigenvalue, 6 with the vectors.
template <class T, class Run> void checkPlain(Run run, int channels) {
  const Request r{kelEigenKernelScharr, 3, 5, kelBorderReplicate};
  const KelSize size{37, 11};
  Image<T> image(size.width, size.height);
  Image<float> out(size.width, size.height, channels, {.gap = 4}), expected(size.width, size.height, channels);
  image.randomize(1, 0, 255);
  ASSERT_EQ(find(image.at(), image.step, T(0), expected, r), kelOk);
  const Buffer buffer = bufferFor<T>(size, r);
  ASSERT_EQ(run(image.at(), image.step, out.at(), out.step, size, r.kernel, r.aperture, r.window, buffer.data()),
            kelOk);
  EXPECT_TRUE(test::same(expected, out));
}

TEST(Eigenvalues, PlainForms) {
  checkPlain<uint8_t>(keliMinEigenVal_8u32f_C1R, 1);
  checkPlain<float>(keliMinEigenVal_32f_C1R, 1);
  checkPlain<uint8_t>(keliEigenValsVecs_8u32f_C1R, 6);
  checkPlain<float>(keliEigenValsVecs_32f_C1R, 6);
}

TEST(Eigenvalues, RefusesWhatItCannotDo) {
  float pixels[64] = {}, out[6 * 64] = {5};
  uint8_t buffer[8192];
  struct Call {
    KelResult expected;
    const float* source = nullptr;
    KelSize size{8, 8};
    // The steps just fit: 8 floats are 32 bytes and 8 times 6 floats are 192. So 31 is too short
    // for the source and 32 for the output, while 194 is long enough but no multiple of 4.
    int step = 32, outStep = 192, kernel = 0, aperture = 3, window = 3, border = kelBorderReplicate;
  };
  // In the order of the checks, each with a fault that is found later.
  const Call calls[] = {
      {.expected = kelErrNullPtr, .size = {0, 8}},
      {.expected = kelErrSize, .source = pixels, .size = {8, 0}, .step = 0},
      {.expected = kelErrStep, .source = pixels, .step = 31, .kernel = 3},
      {.expected = kelErrStep, .source = pixels, .outStep = 32},
      {.expected = kelErrStepMultiple, .source = pixels, .outStep = 194, .kernel = 3},
      {.expected = kelErrBadArg, .source = pixels, .kernel = 3, .aperture = 4},
      {.expected = kelErrBadArg, .source = pixels, .kernel = -1},
      {.expected = kelErrSize, .source = pixels, .aperture = 4, .border = 5},
      {.expected = kelErrSize, .source = pixels, .kernel = kelEigenKernelScharr, .aperture = 5},
      {.expected = kelErrSize, .source = pixels, .window = 7, .border = 5},
      {.expected = kelErrBorder, .source = pixels, .border = kelBorderDefault},
      {.expected = kelErrBorder, .source = pixels, .border = 0x101},
  };
  for (const Call& c : calls) {
    EXPECT_EQ(keliEigenValsVecsBorder_32f_C1R(c.source, c.step, out, c.outStep, c.size, c.kernel, c.aperture, c.window,
                                              c.border, 0, buffer),
              c.expected)
        << "call " << &c - calls;
  }
  EXPECT_EQ(out[0], 5);
}

TEST(Eigenvalues, BufferSizes) {
  int32_t bytes = 7;
  EXPECT_EQ(keliMinEigenValGetBufferSize_32f_C1R({1, 1}, 3, 3, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliMinEigenValGetBufferSize_32f_C1R({0, 1}, 3, 3, &bytes), kelErrSize);
  EXPECT_EQ(keliMinEigenValGetBufferSize_32f_C1R({1, 1}, 4, 3, &bytes), kelErrSize);
  EXPECT_EQ(keliMinEigenValGetBufferSize_8u32f_C1R({1, 1}, 3, 4, &bytes), kelErrSize);
  // A 32-bit count of bytes would wrap.
  EXPECT_EQ(keliMinEigenValGetBufferSize_32f_C1R({20000, 10000}, 3, 3, &bytes), kelErrSizeTooLarge);
  // With 200 million pixels, eleven bytes for each already exceed 2147483647.
  EXPECT_EQ(keliMinEigenValGetBufferSize_8u32f_C1R({20000, 10000}, 3, 3, &bytes), kelErrSizeTooLarge);
  EXPECT_EQ(bytes, 7);
}

}  // namespace
}  // namespace kel::features

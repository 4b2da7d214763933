/*
 * Measures the library's Harris, eigenvalue and line suppression functions on one painted scene,
 * with plain loops for some of them and bare copies as yardsticks. Each case is a callable without
 * arguments that reads the file's static frames, so settings such as mask and window are bound
 * when the groups are built. The initialiser of the first group also paints the scene that the
 * later groups reuse; it has to stay ahead of them. The cases share their output frames and one
 * scratch buffer, so they have to run one after another.
 */
#include <cmath>
#include <memory>

#include "features/scene.h"

using namespace kel::bench;

static Frame<uint8_t> source, features, kept;
// The third argument gives a pixel six floats: room for two eigenvalues and two vectors of two
// components, 2 + 2 * 2.
static Frame<float> floats, result, other, vectors(1920, 1080, 6), otherVectors(1920, 1080, 6);
// Scratch of 64 MiB that is allocated once, so that no case spends time on it.
static uint8_t* const buffer = static_cast<uint8_t*>(std::malloc(64 << 20));

// One pass for the products of Sobel's derivatives, and one that adds up nine of them at every pixel.
template <class Measure> static void plainLoops(Measure measure) {
  struct Products {
    float a, b, c;
  };
  // Each measure is a lambda of its own type, so each gets its own instantiation and its own
  // array, made on the first call and kept for later ones. The trailing parentheses set it to
  // zero, which matters because the first pass skips the outermost pixels while the sums at x = 1
  // or y = 1 read them.
  static const std::unique_ptr<Products[]> products(new Products[size_t(source.width * source.height)]());
  const int w = source.width, h = source.height;
  for (int y = 1; y < h - 1; ++y) {
    const uint8_t *const a = source.row(y - 1), *const b = source.row(y), *const c = source.row(y + 1);
    for (int x = 1; x < w - 1; ++x) {
      // Beside a vertical step from 0 to 10 the three rows give 10 + 2 * 10 + 10 = 40 for dx and 0
      // for dy, so the products stored are 1600, 0 and 0.
      const float dx = float(a[x + 1] - a[x - 1] + 2 * (b[x + 1] - b[x - 1]) + c[x + 1] - c[x - 1]);
      const float dy = float(c[x - 1] - a[x - 1] + 2 * (c[x] - a[x]) + c[x + 1] - a[x + 1]);
      products[size_t(y * w + x)] = {dx * dx, dx * dy, dy * dy};
    }
  }
  // This has to be a second pass, since a window also needs the products of the row below and of
  // the pixel to the right.
  for (int y = 1; y < h - 1; ++y) {
    for (int x = 1; x < w - 1; ++x) {
      Products sum{};
      for (int v = -1; v <= 1; ++v) {
        for (int u = -1; u <= 1; ++u) {
          const Products& p = products[size_t((y + v) * w + x + u)];
          sum.a += p.a, sum.b += p.b, sum.c += p.c;
        }
      }
      result.row(y)[x] = measure(sum.a, sum.b, sum.c);
    }
  }
}

static auto harris(KelDiffFilterType filter, KelMaskCode mask, int window) {
  // Captures by value, as the closure is called long after the parameters are gone. The frames and
  // the buffer are static and need no capture.
  return [=] {
    keliHarrisCorner_8u32f_C1R(source.data(), source.step, result.data(), result.step, source.size(), filter, mask,
                               window, 0.04f, 1, kelBorderReplicate, 0, buffer);
  };
}
static void harrisOfFloats() {
  keliHarrisCorner_32f_C1R(floats.data(), floats.step, result.data(), result.step, source.size(), kelDiffFilterSobel,
                           kelMask3x3, 3, 0.04f, 1, kelBorderReplicate, 0, buffer);
}

// The comma operator paints the scene before the group is built. The plain measure is the
// determinant less 0.04 times the squared trace, the same 0.04 that the library gets: sums of 100,
// 0, 100 give 10000 - 0.04 * 40000 = 8400, a corner, while 100, 0, 0 give -400, an edge.
static Group corners =
    (paintScene(source), Group("Harris"))
        .add("8u, Sobel 3x3, window 3", harris(kelDiffFilterSobel, kelMask3x3, 3))
        .add("8u, Sobel 5x5, window 5", harris(kelDiffFilterSobel, kelMask5x5, 5))
        .add("8u, Scharr 3x3, window 15", harris(kelDiffFilterScharr, kelMask3x3, 15))
        .add("32f, Sobel 3x3, window 3", harrisOfFloats)
        .add("plain loops, 8u, Sobel 3x3, window 3",
             [] { plainLoops([](float a, float b, float c) { return a * c - b * b - 0.04f * (a + c) * (a + c); }); })
        .add("copy", [] { copy(result, other); });

static void smallerOfBytes() {
  keliMinEigenVal_8u32f_C1R(source.data(), source.step, result.data(), result.step, source.size(), kelEigenKernelSobel,
                            3, 3, buffer);
}
static void smallerOfFloats() {
  keliMinEigenVal_32f_C1R(floats.data(), floats.step, result.data(), result.step, source.size(), kelEigenKernelSobel, 3,
                          3, buffer);
}
static void vectorsOfBytes() {
  keliEigenValsVecs_8u32f_C1R(source.data(), source.step, vectors.data(), vectors.step, source.size(),
                              kelEigenKernelSobel, 3, 3, buffer);
}

static Group eigenvalues =
    Group("eigenvalues, Sobel 3x3, window 3")
        .add("smaller one, 8u", smallerOfBytes)
        .add("smaller one, 32f", smallerOfFloats)
        .add("smaller one, 8u, plain loops",
             [] {
               // This is twice the smaller eigenvalue of the matrix with rows (a, b) and (b, c).
               // For a = 5, b = 2, c = 2 it is 7 - sqrt(9 + 16) = 2, and the eigenvalues are 1 and
               // 6.
               plainLoops([](float a, float b, float c) { return a + c - std::sqrt((a - c) * (a - c) + 4 * b * b); });
             })
        .add("copy", [] { copy(result, other); })
        .add("all, with vectors, 8u", vectorsOfBytes)
        .add("copy of all", [] { copy(vectors, otherVectors); });

static auto suppress(KelDiffFilterType filter) {
  return [=] {
    // One call fills two images, the features and what is kept of them; the copy in the group
    // below moves one such image.
    keliLineSuppression_8u_C1R(source.data(), source.step, features.data(), features.step, kept.data(), kept.step,
                               source.size(), filter, kelMask3x3, 3, 10, kelBorderReplicate, 0, buffer);
  };
}

static Group lines = Group("line suppression 8u, window 3")
                         .add("Sobel 3x3", suppress(kelDiffFilterSobel))
                         .add("Scharr 3x3", suppress(kelDiffFilterScharr))
                         .add("copy", [] { copy(features, kept); });

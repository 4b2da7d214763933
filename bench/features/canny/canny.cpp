/*
 * Times edge detection on a painted scene with several derivative filters and norms, beside a
 * plain version for the 3x3 Sobel filter. The plain version takes derivatives and lengths, thins
 * them to ridges and then follows weak ridge points from strong ones. Its arrays live from one run
 * to the next, and their untouched zero borders keep neighbour accesses inside the frame. The
 * scene is painted during static initialisation, when the group is built, while the arrays need
 * only the size of the source.
 */
#include <cmath>
#include <memory>

#include "features/scene.h"

using namespace kel;
using namespace kel::bench;

static constexpr float low = 40, high = 100;

static Frame<uint8_t> source, edges;
static uint8_t* const buffer = static_cast<uint8_t*>(std::malloc(32 << 20));

// What a careful programmer would write: one pass for derivatives and lengths, one that thins, and a stack of
// points to follow.
class Plain {
 public:
  void run() {
    const int w = source.width, h = source.height;
    // Thinning compares a row with the one below, so the lengths of the whole frame must be ready
    // before it starts.
    for (int y = 1; y < h - 1; ++y) {
      measure(source.row(y - 1), source.row(y), source.row(y + 1), &dx_[y * w], &dy_[y * w], &length_[y * w], w);
    }
    int* end = points_.get();
    for (int y = 1; y < h - 1; ++y) {
      end = thin(&dx_[y * w], &dy_[y * w], &length_[y * w], &map_[y * w], w, y * w, end);
    }
    // A weak point next to a strong one becomes strong and is stacked in turn. It is marked before
    // it is pushed, so no pixel enters twice and the stack never needs more than one place per
    // pixel.
    while (end != points_.get()) {
      const int i = *--end;
      for (const int n : {i - w - 1, i - w, i - w + 1, i - 1, i + 1, i + w - 1, i + w, i + w + 1}) {
        if (map_[n] == 1) map_[n] = 2, *end++ = n;
      }
    }
    for (int y = 0; y < h; ++y) {
      const uint8_t* const from = &map_[y * w];
      uint8_t* const to = edges.row(y);
      for (int x = 0; x < w; ++x) to[x] = from[x] == 2 ? 255 : 0;
    }
  }

 private:
  static void measure(const uint8_t* a, const uint8_t* b, const uint8_t* c, int16_t* __restrict toX,
                      int16_t* __restrict toY, float* __restrict length, int w) {
    for (int x = 1; x < w - 1; ++x) {
      // At most 4 * 255 = 1020 in size, so int16_t is enough.
      const int dx = a[x + 1] - a[x - 1] + 2 * (b[x + 1] - b[x - 1]) + c[x + 1] - c[x - 1];
      const int dy = c[x - 1] - a[x - 1] + 2 * (c[x] - a[x]) + c[x + 1] - a[x + 1];
      toX[x] = int16_t(dx);
      toY[x] = int16_t(dy);
      length[x] = std::sqrt(float(dx * dx + dy * dy));
    }
  }
  static int* thin(const int16_t* dx, const int16_t* dy, const float* length, uint8_t* __restrict map, int w, int first,
                   int* end) {
    for (int x = 0; x < w; ++x) {
      const float here = length[x];
      map[x] = 0;
      if (here <= low) continue;
      const float ax = float(std::abs(dx[x])), ay = float(std::abs(dy[x]));
      // The limits are the tangents of 67.5 and 22.5 degrees and sort the gradient into four
      // directions. Opposite signs, such as dx 100 and dy -100, mean up to the right, where the
      // neighbours are w - 1 away.
      const int step = ay > 2.4142136f * ax ? w : ay < 0.41421357f * ax ? 1 : (dx[x] ^ dy[x]) < 0 ? w - 1 : w + 1;
      // Strict on one side only, so that of two equal neighbours just the first is kept: with 50
      // and 50 the second fails the <= test.
      if (here <= length[x - step] || here < length[x + step]) continue;
      map[x] = here > high ? 2 : 1;
      if (here > high) *end++ = first + x;
    }
    return end;
  }

  template <class T> using Array = std::unique_ptr<T[]>;
  // Must be declared before the arrays, as members are initialised in this order and the arrays
  // take their length from it.
  const size_t pixels_ = size_t(source.width * source.height);
  Array<int16_t> dx_{new int16_t[pixels_]()}, dy_{new int16_t[pixels_]()};
  Array<float> length_{new float[pixels_]()};
  Array<uint8_t> map_{new uint8_t[pixels_]()};
  Array<int> points_{new int[pixels_]()};
};
static Plain plain;

// The scale adjusts the thresholds to the filter's gain. A step of height 1 gives 4 with Sobel
// 3x3, 16 with Scharr and 48 with Sobel 5x5, hence 4 and 12 below.
static auto canny(KelDiffFilterType filter, KelMaskCode mask, KelGradientNorm norm, float scale = 1) {
  return [=] {
    keliCannyBorder_8u_C1R(source.data(), source.step, edges.data(), edges.step, source.size(), filter, mask,
                           kelBorderReplicate, 0, low * scale, high * scale, norm, buffer);
  };
}

static Group sobel = (paintScene(source), Group("edges 8u"))
                         .add("Sobel 3x3, L2", canny(kelDiffFilterSobel, kelMask3x3, kelGradientNormL2))
                         .add("Sobel 3x3, L1", canny(kelDiffFilterSobel, kelMask3x3, kelGradientNormL1))
                         .add("Scharr 3x3, L2", canny(kelDiffFilterScharr, kelMask3x3, kelGradientNormL2, 4))
                         .add("Sobel 5x5, L2", canny(kelDiffFilterSobel, kelMask5x5, kelGradientNormL2, 12))
                         .add("plain loops, Sobel 3x3, L2", [] { plain.run(); })
                         .add("copy", [] { copy(source, edges); });

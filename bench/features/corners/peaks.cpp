/*
 * Measures the search for local extremes in an image of corner responses, by the library and by a
 * plain loop, at a low and a high threshold. The responses are computed once from the painted
 * scene while the group is initialised, so the cases start from a finished float image. Both
 * searches write their points to the same vector.
 */
#include <algorithm>
#include <cmath>
#include <vector>

#include "features/scene.h"

using namespace kel::bench;

static Frame<uint8_t> source;
static Frame<float> corners, other;
static uint8_t* const buffer = static_cast<uint8_t*>(std::malloc(16 << 20));
static std::vector<KelPoint> peaks(200000);

static void plainLoop(float threshold) {
  size_t count = 0;
  for (int y = 1; y < corners.height - 1; ++y) {
    const float *const a = corners.row(y - 1), *const b = corners.row(y), *const c = corners.row(y + 1);
    for (int x = 1; x < corners.width - 1; ++x) {
      const float p = b[x];
      // The threshold applies to the magnitude, so strong negative responses, as edges have them,
      // also go on to the comparison.
      if (std::abs(p) <= threshold) continue;
      const auto around = {a[x - 1], a[x], a[x + 1], b[x - 1], b[x + 1], c[x - 1], c[x], c[x + 1]};
      // A positive value has to be a maximum of its neighbourhood, a negative one a minimum. Equal
      // neighbours don't rule it out: -5 beside another -5 and otherwise larger values is listed,
      // and so is its twin.
      if (p > 0 ? std::max(around) <= p : std::min(around) >= p) peaks[count++] = {x, y};
    }
  }
}

static auto find(float threshold) {
  return [=] {
    // The count is local to the call; the vector's size is passed as the most points to store.
    int32_t count = 0;
    keliFindPeaks3x3_32f_C1R(corners.data(), corners.step, corners.size(), threshold, peaks.data(), int(peaks.size()),
                             &count, kelNormInf, 1, buffer);
  };
}

static void measureCorners() {
  paintScene(source);
  // The factor of 1e-8 stands where the Harris benchmarks pass 1. The thresholds of 1 and 100
  // below refer to responses made with it, so they have to change together.
  keliHarrisCorner_8u32f_C1R(source.data(), source.step, corners.data(), corners.step, source.size(),
                             kelDiffFilterSobel, kelMask3x3, 3, 0.04f, 1e-8f, kelBorderReplicate, 0, buffer);
}

static Group group = (measureCorners(), Group("peaks of corners 32f"))
                         .add("above 1", find(1))
                         .add("above 100", find(100))
                         .add("plain loop, above 1", [] { plainLoop(1); })
                         .add("plain loop, above 100", [] { plainLoop(100); })
                         .add("copy", [] { copy(corners, other); });

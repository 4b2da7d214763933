// When did each pixel last move?
#include "core/check.h"
#include "core/floats.h"
#include "kelcv/analysis.h"

namespace kel::analysis {
namespace {

// Works in place: a pixel that moves gets the time now, any other keeps its time unless that is
// too old, which makes it 0. With now = 10 and duration = 3, a time of 7 stays and 6.5 becomes 0.
template <class T>
KelResult updateMotionHistory(Rows<const T> silhouette, Rows<float> history, KelSize size, float now, float duration) {
  if (const KelResult failed = checkImages(size.width, size.height, silhouette, history)) return failed;
  // A duration of 0 is allowed and clears whatever is older than now.
  if (duration < 0) return kelErrOutOfRange;

  const float oldest = now - duration;
  for (int64_t y = 0; y < size.height; ++y) {
    const auto* moves = silhouette[y];
    auto* times = history[y];
    int64_t x = 0;
#pragma GCC unroll 4  // keeps its speed wherever it lies
    for (; x + 4 <= size.width; x += 4) {
      const Floats time = load<Floats>(times + x);
      // The comparison sets all bits of a lane that is too old; clearing them leaves 0.0f. A NaN
      // compares false and is kept, as in the loop below.
      const Ints kept = (Ints)time & ~(time < oldest);
      store(times + x, select(fourFloats(moves + x) != 0, spread(now), (Floats)kept));
    }
    // The last pixels, at most three, by the same rule.
    for (; x < size.width; ++x) {
      const float time = times[x];
      const float kept = time < oldest ? 0 : time;
      times[x] = moves[x] != 0 ? now : kept;
    }
  }
  return kelOk;
}

}  // namespace
}  // namespace kel::analysis

using namespace kel::analysis;

KelResult keliUpdateMotionHistory_8u32f_C1IR(const uint8_t* pSil, int silStep, float* pMHI, int mhiStep,
                                             KelSize roiSize, float timestamp, float duration) {
  return updateMotionHistory<uint8_t>({pSil, silStep}, {pMHI, mhiStep}, roiSize, timestamp, duration);
}
KelResult keliUpdateMotionHistory_16u32f_C1IR(const uint16_t* pSil, int silStep, float* pMHI, int mhiStep,
                                              KelSize roiSize, float timestamp, float duration) {
  return updateMotionHistory<uint16_t>({pSil, silStep}, {pMHI, mhiStep}, roiSize, timestamp, duration);
}
// Any value other than 0 counts as movement, negative ones and NaN included; -0.0 does not.
KelResult keliUpdateMotionHistory_32f_C1IR(const float* pSil, int silStep, float* pMHI, int mhiStep, KelSize roiSize,
                                           float timestamp, float duration) {
  return updateMotionHistory<float>({pSil, silStep}, {pMHI, mhiStep}, roiSize, timestamp, duration);
}

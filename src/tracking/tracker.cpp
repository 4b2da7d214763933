// Follows points through two pyramids, as Lucas and Kanade do.
//
// Coarse levels come first, since a window finds nothing that is further away than it is wide.
#include "core/buffer_size.h"
#include "core/check.h"
#include "core/element_types.h"
#include "core/scratch.h"
#include "filters/derivatives/derivatives.h"
#include "kelcv/tracking.h"
#include "tracking/convert.h"
#include "tracking/point_window.h"

// Lies at the start of the buffer that the caller hands to initialise, with the working memory
// behind it. Being packed, it can be read at whatever address that buffer begins.
struct __attribute__((packed)) KelOptFlowPyrLKState {
  KelSize region;
  KelDataKind dataType;
  int32_t hint;
  int32_t winSize;
  int32_t padding;
  uint8_t* work;
};

namespace kel::tracking {
namespace {

// The caller's arrays, one entry per point. On entry `to` holds the first guesses. It may be the
// same array as `from`, a case that run treats differently.
struct Points {
  const KelPoint32f* from;
  KelPoint32f* to;
  int8_t* status;
  float* error;
  int count;
};

KelPoint32f scaled(KelPoint32f p, double factor) { return {float(p.x * factor), float(p.y * factor)}; }

template <class T> class Tracker {
 public:
  Tracker(const KelPyramid& first, const KelPyramid& second, const Points& points, const Limits& limits,
          const KelOptFlowPyrLKState& state)
      : first_(first),
        second_(second),
        points_(points),
        limits_(limits),
        region_(state.region),
        memory_(state.work),
        window_(memory_, state.winSize) {}

  // While a point is followed, its status is one more than the next level.
  void run(int maxLevel) {
    // With maxLevel 3 a status goes 4, 3, 2, 1, 0. A point that is lost at level 2 stays at 3,
    // which is k + 1 for no finer level, so it is not taken up again.
    std::fill_n(points_.status, points_.count, int8_t(maxLevel + 1));

    // All points at one small level after the other, whose slopes are found once for all of them. But a point that its
    // result overwrites is still needed at the finer levels.
    const bool keepsPoints = points_.from != points_.to;
    // Both sides must be below the region the state was made for, because the slopes of the whole
    // level have to fit into the planes that stateSize reckons with.
    const auto isSmall = [&](KelSize size) { return size.width < region_.width && size.height < region_.height; };
    int k = maxLevel;
    // Stops at the first level that is too large and leaves k there for the second loop. When
    // `from` and `to` are one array, k stays maxLevel and the second loop does the whole work.
    for (; keepsPoints && k >= 0 && isSmall(first_.sizes[k]); --k) {
      const Level<T> level = withSlopes(levelAt(k));
      for (int i = 0; i < points_.count; ++i) {
        if (points_.status[i] != k + 1) continue;
        // Between these levels a point rests in `to` in coordinates of the full size. At a rate of
        // 0.25, x = 100 is searched from 25, and a result of 26 goes back as 104.
        KelPoint32f estimate = scaled(points_.to[i], first_.rates[k]);
        if (follow(i, level, k, estimate)) points_.to[i] = scaled(estimate, 1 / first_.rates[k]);
      }
    }
    if (k < 0) return;

    // Then each point through all large levels.
    const double finer = maxLevel > 0 ? 1 / first_.rates[1] : 1;
    for (int i = 0; i < points_.count; ++i) {
      if (points_.status[i] != k + 1) continue;
      // Here the estimate stays local, in pixels of the current level. `to` is written once the
      // point is finished with, so that follow can still read `from` at finer levels where both
      // are one array.
      KelPoint32f estimate = scaled(points_.to[i], first_.rates[k]);
      int level = k;
      // follow stands before the test for level 0, as level 0 must be searched too. Success there
      // ends the loop with the estimate in pixels of level 0.
      while (follow(i, levelAt(level), level, estimate) && level > 0) {
        // The ratio between neighbouring levels is taken to be the same throughout, so the rate of
        // level 1 serves for them all: 0.5 gives a factor of 2. With maxLevel 0 that rate is not
        // read.
        estimate = scaled(estimate, finer);
        --level;
      }
      if (points_.status[i] == 0) points_.to[i] = estimate;
    }
  }

 private:
  // The slopes are left unset here. Both images go by the size of the first, which checkLevels has
  // made sure the second covers.
  Level<T> levelAt(int k) const {
    return {{reinterpret_cast<const T*>(first_.images[k]), first_.steps[k]},
            {reinterpret_cast<const T*>(second_.images[k]), second_.steps[k]},
            first_.sizes[k]};
  }

  // Finds a point at level k. Returns whether it is still there.
  bool follow(int i, const Level<T>& level, int k, KelPoint32f& estimate) {
    float error = 0;
    const KelPoint32f from = scaled(points_.from[i], first_.rates[k]);
    const Outcome outcome = window_.refine(level, from, estimate, limits_, k == 0 ? &error : nullptr);
    const bool found = outcome == Outcome::found;
    // The one failure that still stores its estimate. Where `from` is the same array this
    // overwrites the starting point, which is no longer needed because returning false ends the
    // search for it.
    if (outcome == Outcome::outside) points_.to[i] = scaled(estimate, 1 / first_.rates[k]);
    points_.status[i] = int8_t(found ? k : k + 1);
    points_.error[i] = error;
    return found;
  }

  Level<T> withSlopes(Level<T> level) const;

  const KelPyramid &first_, &second_;
  Points points_;
  Limits limits_;
  KelSize region_;
  // Must be declared before window_, whose initialiser uses it: members are built in the order of
  // their declaration.
  Scratch memory_;
  PointWindow<T> window_;
};

// The slopes of the whole first image, in the units of windows.
template <class T> Level<T> Tracker<T>::withSlopes(Level<T> level) const {
  using Slope = typename WindowArithmetic<T>::Value;
  const KelSize size = level.size;
  const int64_t area = int64_t(size.width) * size.height;
  const int step = size.width * int(sizeof(Slope));
  // A copy, so what is taken here is free again on return and the next level uses the same memory.
  // The slopes of a level therefore hold until the next call.
  Scratch memory = memory_;
  const Rows<Slope> x(memory.take<Slope>(area), step), y(memory.take<Slope>(area), step);

  const auto derive = [&](auto source) {
    // Takes nothing and just gives the address behind the planes. It must be asked for after the
    // floats have been taken, or the filter would work on top of them.
    uint8_t* const buffer = memory.take<uint8_t>(0);
    filters::derivativeBorder<filters::Derivative::Scharr, 1>(source.first(), int(source.step()), x.first(), step, size,
                                                              kelMask3x3, kelBorderReplicate, {}, buffer);
    filters::derivativeBorder<filters::Derivative::Scharr, 0>(source.first(), int(source.step()), y.first(), step, size,
                                                              kelMask3x3, kelBorderReplicate, {}, buffer);
  };
  if constexpr (std::is_same_v<T, uint16_t>) {
    const Rows<float> floats(memory.take<float>(area), step);
    Convert_16u32f_C1R(level.first.first(), int(level.first.step()), floats.first(), step, size);
    derive(Rows<const float>(floats));
  } else {
    derive(level.first);
  }
  for (const Rows<Slope> slopes : {x, y}) {
    // Scharr's weights add up to 3 + 10 + 3 = 16 over a distance of two pixels, hence 32. A ramp
    // of one grey level per pixel gives 32, which becomes 128 for bytes and 1 for floats. The
    // steepest edge of bytes, 16 * 255 * 4 = 16320, still fits 16 bits.
    for (int64_t i = 0; i < area; ++i) slopes[0][i] = Slope(slopes[0][i] * WindowArithmetic<T>::unit / 32);
  }
  level.slopeX = x;
  level.slopeY = y;
  return level;
}

// --- Checks ---

// Levels 0 to maxLevel must be there, and as large as those of the first pyramid. The second needs no sizes.
template <class T> KelResult checkLevels(const KelPyramid& pyramid, const KelPyramid& first, int maxLevel) {
  if (maxLevel > pyramid.levelCount) return kelErrBadArg;
  for (int k = 0; k <= maxLevel; ++k) {
    const KelSize size = first.sizes[k];
    const Rows<const T> image(reinterpret_cast<const T*>(pyramid.images[k]), pyramid.steps[k]);
    if (const KelResult failed = checkImages(size.width, size.height, image)) return failed;
    const KelSize own = pyramid.sizes ? pyramid.sizes[k] : size;
    if (own.width < size.width || own.height < size.height) return kelErrSize;
  }
  return kelOk;
}

template <class T>
KelResult track(const KelPyramid* pPyr1, const KelPyramid* pPyr2, const Points& points, int winSize, int maxLevel,
                int maxSteps, float threshold, const KelOptFlowPyrLKState* state) {
  if (!pPyr1 || !pPyr2 || !state || !points.from || !points.to || !points.status || !points.error) return kelErrNullPtr;
  if (points.count < 1 || winSize < 1 || winSize != state->winSize) return kelErrSize;
  if (maxLevel < 0 || maxSteps < 1 || threshold < 0) return kelErrBadArg;
  if (maxLevel >= INT8_MAX) return kelErrBadArg;  // a status counts to maxLevel + 1
  // The planes differ between types, so memory reckoned for one may be too small for another.
  if (state->dataType != kTypeOf<T>) return kelErrDataType;

  const KelPyramid first = *anywhere(pPyr1), second = *anywhere(pPyr2);
  if (!first.images || !first.sizes || !first.rates || !first.steps || !second.images || !second.steps) {
    return kelErrNullPtr;
  }
  if (const KelResult failed = checkLevels<T>(first, first, maxLevel)) return failed;
  if (const KelResult failed = checkLevels<T>(second, first, maxLevel)) return failed;
  // The tracker refers to the two copies above, which outlive it. The threshold goes in squared,
  // 0.01 as 0.0001, so a negative one has to be refused before its sign is lost.
  Tracker<T>(first, second, points, {maxSteps, threshold * threshold}, *state).run(maxLevel);
  return kelOk;
}

// Callers allocate by these numbers, so they are fixed, whatever the tracker uses.
KelResult stateSize(int winSize, KelSize roiSize, KelDataKind dataType, int* pStateSize) {
  if (winSize < 1 || isEmpty(roiSize)) return kelErrSize;
  if (dataType != kelType8u && dataType != kelType16u && dataType != kelType32f) return kelErrDataType;
  if (!pStateSize) return kelErrNullPtr;
  if (winSize > 1 << 15 || roiSize.width > 1 << 27 || roiSize.height > 1 << 27) return kelErrSizeTooLarge;

  const bool bytes = dataType == kelType8u;
  const KelSize region{roiSize.width + 5, roiSize.height + 5};
  int32_t filter;
  if (const KelResult failed = filters::FilterScharrBorderGetBufferSize(
          region, kelMask3x3, bytes ? kelType8u : kelType32f, bytes ? kelType16s : kelType32f, 1, &filter)) {
    return failed;
  }
  const int64_t area = int64_t(region.width) * region.height, window = int64_t(winSize + 3) * (winSize + 3);
  if (bytes) return reportSize(4 * area + 40 * window + 2 * int64_t(filter) + 122, pStateSize);
  // The third plane is the image converted to floats, which withSlopes needs for 16-bit sources.
  const int64_t planes = dataType == kelType16u ? 3 : 2;
  return reportSize(4 * planes * area + 48 * window + 4 * int64_t(filter) + 116, pStateSize);
}

// The state keeps a pointer into its own buffer. So the buffer must outlive it and stay where it
// is; a copy elsewhere would go on using the old memory.
template <class T>
KelResult initialise(KelOptFlowPyrLKState** state, KelSize region, int winSize, int hint, uint8_t* buffer) {
  if (winSize < 1 || isEmpty(region)) return kelErrSize;
  if (!state || !buffer) return kelErrNullPtr;
  *state = reinterpret_cast<KelOptFlowPyrLKState*>(buffer);
  **state = {region, kTypeOf<T>, hint, winSize, 0, Scratch(buffer + sizeof(KelOptFlowPyrLKState)).take<uint8_t>(0)};
  return kelOk;
}

}  // namespace
}  // namespace kel::tracking

using namespace kel::tracking;

KelResult keliOpticalFlowPyrLKGetSize(int winSize, KelSize roiSize, KelDataKind dataType, int, int* pStateSize) {
  return stateSize(winSize, roiSize, dataType, pStateSize);
}
KelResult keliOpticalFlowPyrLKInit_8u_C1R(KelOptFlowPyrLKState** ppState, KelSize roiSize, int winSize, int hint,
                                          uint8_t* pStateBuf) {
  return initialise<uint8_t>(ppState, roiSize, winSize, hint, pStateBuf);
}
KelResult keliOpticalFlowPyrLKInit_16u_C1R(KelOptFlowPyrLKState** ppState, KelSize roiSize, int winSize, int hint,
                                           uint8_t* pStateBuf) {
  return initialise<uint16_t>(ppState, roiSize, winSize, hint, pStateBuf);
}
KelResult keliOpticalFlowPyrLKInit_32f_C1R(KelOptFlowPyrLKState** ppState, KelSize roiSize, int winSize, int hint,
                                           uint8_t* pStateBuf) {
  return initialise<float>(ppState, roiSize, winSize, hint, pStateBuf);
}

KelResult keliOpticalFlowPyrLK_8u_C1R(const KelPyramid* pPyr1, const KelPyramid* pPyr2, const KelPoint32f* pPrev,
                                      KelPoint32f* pNext, int8_t* pStatus, float* pError, int pointCount, int winSize,
                                      int maxLevel, int maxSteps, float threshold, KelOptFlowPyrLKState* pState) {
  return track<uint8_t>(pPyr1, pPyr2, {pPrev, pNext, pStatus, pError, pointCount}, winSize, maxLevel, maxSteps,
                        threshold, pState);
}
KelResult keliOpticalFlowPyrLK_16u_C1R(const KelPyramid* pPyr1, const KelPyramid* pPyr2, const KelPoint32f* pPrev,
                                       KelPoint32f* pNext, int8_t* pStatus, float* pError, int pointCount, int winSize,
                                       int maxLevel, int maxSteps, float threshold, KelOptFlowPyrLKState* pState) {
  return track<uint16_t>(pPyr1, pPyr2, {pPrev, pNext, pStatus, pError, pointCount}, winSize, maxLevel, maxSteps,
                         threshold, pState);
}
KelResult keliOpticalFlowPyrLK_32f_C1R(const KelPyramid* pPyr1, const KelPyramid* pPyr2, const KelPoint32f* pPrev,
                                       KelPoint32f* pNext, int8_t* pStatus, float* pError, int pointCount, int winSize,
                                       int maxLevel, int maxSteps, float threshold, KelOptFlowPyrLKState* pState) {
  return track<float>(pPyr1, pPyr2, {pPrev, pNext, pStatus, pError, pointCount}, winSize, maxLevel, maxSteps, threshold,
                      pState);
}

/*
 * Prepares what the filling of missing pixels needs, from a mask and a plane of distances, in
 * memory the caller owns. The size query and the initialisation both count the marked pixels and
 * go through measure, so they agree for the same arguments. The arrays then lie behind the state
 * and are filled in an order that matters: the order of filling is sorted from distances copied
 * just before. Each run of the filling reads the result, but overwrites the pending and gradient
 * planes.
 */
#include "distance/inpaint_state.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "core/buffer_size.h"
#include "core/check.h"
#include "core/memory.h"
#include "core/scratch.h"
#include "morphology/mask.h"

namespace kel::distance {
namespace {

// The pixels that the mask marks, and the rectangle around them.
struct Missing {
  // Start values that the first marked pixel replaces through min and max. With a count of 0 the
  // sides are no rectangle, so the count is tested before they are used.
  int64_t count = 0;
  int left = INT32_MAX, top = INT32_MAX, right = -1, bottom = -1;
};

Missing findMissing(Rows<const uint8_t> mask, KelSize size) {
  Missing missing;
  for (int y = 0; y < size.height; ++y) {
    const uint8_t *const row = mask[y], *const end = row + size.width;
    const auto isMissing = [](uint8_t m) { return m != 0; };
    const int64_t count = std::count_if(row, end, isMissing);
    if (count == 0) continue;
    missing.count += count;
    missing.top = std::min(missing.top, y);
    missing.bottom = y;
    missing.left = std::min(missing.left, int(std::find_if(row, end, isMissing) - row));
    // The search from the right has no bound of its own; it ends because the count has shown a
    // marked pixel in this row.
    int last = size.width - 1;
    while (!row[last]) --last;
    missing.right = std::max(missing.right, last);
  }
  return missing;
}

bool isKnownMethod(KelInpaintMethod method) { return method == kelInpaintFront || method == kelInpaintIsophote; }

// The missing pixels and as many around them as the radius spans, and one more.
KelRect workingBox(const Missing& missing, KelSize size, int reach) {
  const int left = std::max(missing.left - reach - 1, 0), top = std::max(missing.top - reach - 1, 0);
  // Exclusive ends, clipped before the sum so that it can't overflow. With a width of 100 and a
  // reach of 3, a last missing column of 50 gives min(50, 95) + 5 = 55, and 98 gives 95 + 5 = 100.
  const int right = std::min(missing.right, size.width - reach - 2) + reach + 2;
  const int bottom = std::min(missing.bottom, size.height - reach - 2) + reach + 2;
  return {left, top, right - left, bottom - top};
}

// These sizes are what callers count on. They have room for two dilations, by a square and by a cross, which this
// way of filling does without: what it does need always fits.
KelResult measure(const Missing& missing, KelSize size, float radius, KelInpaintMethod method, int channels,
                  int* pStateSize, int* pBufferSize) {
  if (missing.count == 0) {
    *pStateSize = 192;
    *pBufferSize = 0;
    return kelOk;
  }
  // Stands before the cast, which is undefined for a float that no int can hold. It limits the
  // reach to 16383.
  if (radius >= 1 << 14) return kelErrSizeTooLarge;
  const int reach = int(radius), side = 2 * reach + 1;
  const KelRect box = workingBox(missing, size, reach);
  const KelSizeL boxSize{box.width, box.height};
  const auto sizesFor = [=](int64_t maskSide) {
    return morphology::MorphologyBorderGetSizeByType(boxSize, {maskSide, maskSide}, kelType8u, 1);
  };
  const morphology::MorphSizes square = sizesFor(side), cross = sizesFor(3);
  const int64_t bytes = roundUp(box.width, 64), floats = roundUp(4 * int64_t(box.width), 64);
  const int64_t gradients = roundUp(4 * int64_t(box.width) * channels, 64);
  // Bytes for one row of the box in all planes. A width of 100 with 3 channels takes 2 * 128 + 448
  // + 1216 = 1920; the front method counts 448 more, for a plane that layOut doesn't take.
  const int64_t row = 2 * bytes + floats + gradients + (method == kelInpaintFront ? floats : 0);
  const ByteCount header = roundUp(roundUp(square.spec, 16) + roundUp(cross.spec, 16) + 144, 64);
  const int64_t area = int64_t(side) * side;
  const ByteCount state = box.height * row + roundUp(8 * missing.count, 64) + roundUp(28 * area, 64) + header + 64;
  return reportSizes(state, square.buffer + cross.buffer + area, pStateSize, pBufferSize);
}

// Reach, box and channels must be set by now. An array added here needs room in measure too.
void layOut(KelInpaintState& state, int64_t missingCount) {
  Scratch scratch(&state + 1);
  const int side = 2 * state.reach + 1;
  const int64_t pixels = int64_t(state.box.width) * state.box.height;
  state.neighbours = scratch.take<Neighbour>(int64_t(side) * side);
  state.order = scratch.take<uint64_t>(missingCount);
  state.kinds = scratch.take<uint8_t>(pixels);
  state.distances = scratch.take<float>(pixels);
  state.pending = scratch.take<uint8_t>(pixels);
  state.gradients = scratch.take<Gradient>(pixels * state.channels);
}

void copyDistances(const KelInpaintState& state, Rows<const float> distances) {
  const KelRect box = state.box;
  copyRows(distances.from(box.y, box.x), Rows<float>(state.distances, 4 * int64_t(box.width)), box.width, box.height);
}

// Near are those in a square around each missing pixel: first along the rows, then across them.
void findKinds(const KelInpaintState& state, Rows<const uint8_t> mask) {
  const KelRect box = state.box;
  const int64_t width = box.width, height = box.height, reach = state.reach;
  // The pending plane is workspace here; each run of the filling writes it anew from the kinds
  // before reading it.
  uint8_t* const nearInRow = state.pending;
  std::fill_n(nearInRow, width * height, kFar);
  for (int64_t y = 0; y < height; ++y) {
    const uint8_t* const row = mask[box.y + y] + box.x;
    uint8_t* const near = nearInRow + y * width;
    for (int64_t x = 0; x < width; ++x) {
      // Clipped, as the rows lie without gaps and a longer run would spill into the next one. With
      // a reach of 2, a missing pixel at 5 marks 3 to 7.
      if (row[x]) std::fill(near + std::max<int64_t>(x - reach, 0), near + std::min(x + reach + 1, width), kNear);
    }
  }
  for (int64_t y = 0; y < height; ++y) {
    const uint8_t* const row = mask[box.y + y] + box.x;
    uint8_t* const kinds = state.kinds + y * width;
    for (int64_t x = 0; x < width; ++x) kinds[x] = row[x] ? kMissing : kFar;
    for (int64_t v = std::max<int64_t>(y - reach, 0); v < std::min(y + reach + 1, height); ++v) {
      const uint8_t* const near = nearInRow + v * width;
      // The larger kind wins: near replaces far, but missing stays missing.
      for (int64_t x = 0; x < width; ++x) kinds[x] = std::max(kinds[x], near[x]);
    }
  }
}

// Those within the radius, row by row: sums over them are formed in this order.
void listNeighbours(KelInpaintState& state, float radius) {
  Neighbour* next = state.neighbours;
  for (int dy = -state.reach; dy <= state.reach; ++dy) {
    for (int dx = -state.reach; dx <= state.reach; ++dx) {
      const float square = float(dx * dx + dy * dy), distance = std::sqrt(square);
      // The centre is left out, as its weight would divide by 0. The radius is compared unrounded:
      // 1.5 has a reach of 1 and takes all eight pixels around, as 2 <= 2.25, while 1 takes four.
      if (square == 0 || square > radius * radius) continue;
      // At (3, 4) the front method gives 1 / 125 and the other 1 / (626 * 5). The latter includes
      // the division by the distance that fillAlongIsophotes leaves out where the whole radius
      // lies inside the box.
      const float weight =
          state.method == kelInpaintFront ? 1 / (distance * square) : 1 / ((square * square + 1) * distance);
      *next++ = {dx, dy, dy * state.box.width + dx, weight};
    }
  }
  state.neighbourCount = int32_t(next - state.neighbours);
}

// The nearest first, and row by row where they are equally far. Distances that don't fit the mask may name fewer
// pixels than it does: then the others are not filled.
void sortMissing(KelInpaintState& state, int64_t missingCount) {
  const float* const distances = state.distances;
  uint64_t *const first = state.order, *const end = first + missingCount, *next = first;
  const int64_t pixels = int64_t(state.box.width) * state.box.height;
  // The bits of the distance lie above the place, so one comparison sorts by both: distance 1 at
  // place 7 is 0x3F80000000000007. The bound on next keeps surplus positive distances from running
  // past the array.
  for (int64_t i = 0; i < pixels && next < end; ++i) {
    // Floats above 0 are in the same order as their bits.
    if (distances[i] > 0) *next++ = uint64_t(std::bit_cast<uint32_t>(distances[i])) << 32 | uint64_t(i);
  }
  // With an order of its own: for the usual one, Clang's standard library calls a runtime that isn't linked.
  std::sort(first, next, [](uint64_t a, uint64_t b) { return a < b; });
  // Now the number of entries written. At 0 the filling copies the image and returns.
  state.missingCount = int32_t(next - first);
}

KelResult initialise(KelInpaintState** ppState, Rows<const float> distances, Rows<const uint8_t> mask, KelSize size,
                     float radius, KelInpaintMethod method, int channels, uint8_t* memory, const uint8_t* buffer) {
  if (const KelResult failed = checkImages(size.width, size.height, mask)) return failed;
  const Missing missing = findMissing(mask, size);
  if (!distances || !ppState) return kelErrNullPtr;
  if (const KelResult failed = checkSteps(size.width, distances)) return failed;
  if (!memory || (missing.count > 0 && !buffer)) return kelErrNullPtr;
  if (!(radius >= 1) || !isKnownMethod(method)) return kelErrBadArg;
  int stateSize, bufferSize;
  // Called for its limits; the sizes are dropped. It has to refuse a radius that is too large
  // before the cast below.
  if (const KelResult failed = measure(missing, size, radius, method, channels, &stateSize, &bufferSize)) return failed;

  auto& state = *reinterpret_cast<KelInpaintState*>(memory);
  // Cleared first, so that with an empty mask the count is 0 and the pointers are null; inpaint
  // then returns before using them.
  state = {};
  state.image = size;
  state.channels = channels;
  state.method = method;
  if (missing.count > 0) {
    state.reach = int(radius);
    state.box = workingBox(missing, size, state.reach);
    layOut(state, missing.count);
    findKinds(state, mask);
    copyDistances(state, distances);
    listNeighbours(state, radius);
    sortMissing(state, missing.count);
  }
  *ppState = &state;
  return kelOk;
}

}  // namespace
}  // namespace kel::distance

using namespace kel;
using namespace kel::distance;

KelResult keliInpaintGetSize(const uint8_t* pMask, int maskStep, KelSize roiSize, float radius, KelInpaintMethod method,
                             int channels, int* pStateSize, int* pBufferSize) {
  const Rows<const uint8_t> mask(pMask, maskStep);
  if (!mask) return kelErrNullPtr;
  if (mask.isShorterThan(roiSize.width)) return kelErrStep;  // here, unlike elsewhere, before the size
  if (isEmpty(roiSize)) return kelErrSize;
  if (!pStateSize || !pBufferSize) return kelErrNullPtr;
  if (!(radius >= 1) || !isKnownMethod(method)) return kelErrBadArg;
  if (channels != 1 && channels != 3) return kelErrNumChannels;
  // The sizes depend on the number of missing pixels and their rectangle, so another mask may need
  // more.
  return measure(findMissing(mask, roiSize), roiSize, radius, method, channels, pStateSize, pBufferSize);
}

KelResult keliInpaintInit_8u_C1R(KelInpaintState** ppState, const float* pDist, int distStep, const uint8_t* pMask,
                                 int maskStep, KelSize roiSize, float radius, KelInpaintMethod method,
                                 uint8_t* pStateMemory, uint8_t* pBuffer) {
  return initialise(ppState, {pDist, distStep}, {pMask, maskStep}, roiSize, radius, method, 1, pStateMemory, pBuffer);
}
KelResult keliInpaintInit_8u_C3R(KelInpaintState** ppState, const float* pDist, int distStep, const uint8_t* pMask,
                                 int maskStep, KelSize roiSize, float radius, KelInpaintMethod method,
                                 uint8_t* pStateMemory, uint8_t* pBuffer) {
  return initialise(ppState, {pDist, distStep}, {pMask, maskStep}, roiSize, radius, method, 3, pStateMemory, pBuffer);
}

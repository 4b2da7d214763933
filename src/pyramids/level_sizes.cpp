#include "pyramids/level_sizes.h"

#include <algorithm>

#include "core/numbers.h"
#include "kelcv/pyramids.h"

namespace kel::pyramids {
namespace {

// The largest side that reduces to this one. Products are single floats: every caller must come to the same
// sizes, also where that is not the exact quotient.
int64_t largestFiner(int64_t side, float rate) {
  const float scaled = float(side) * rate;
  return scaled < 0x1p63f ? std::max(int64_t(scaled), side + 1) : INT64_MAX;
}

// The ends of two ranges can be the same, where floats don't tell sides apart: then it belongs to both.
int64_t smallestFiner(int64_t side, float rate) {
  return side == 1 ? 1 : std::min(largestFiner(side - 1, rate), largestFiner(side, rate) - 1) + 1;
}

int64_t coarser(int64_t side, float rate) {
  // The smallest side whose range reaches this one: near the quotient, as near as floats are exact.
  const int64_t quotient = int64_t(double(side) / rate), error = side / (1 << 21) + 3;
  int64_t low = std::max<int64_t>(quotient - error, 1);
  int64_t high = std::max(quotient + std::min(error, side - 1 - quotient), low);
  while (low < high) {
    const int64_t middle = low + (high - low) / 2;
    if (largestFiner(middle, rate) < side)
      low = middle + 1;
    else
      high = middle;
  }
  return low;
}

template <class Size> void storeSize(KelSizeL size, Size* out) {
  using Side = decltype(out->width);
  *out = {saturate<Side>(size.width), saturate<Side>(size.height)};
}

template <class Size> KelResult down(Size size, Size* coarser, float rate) {
  if (!coarser) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (!isPyramidRate(rate)) return kelErrBadArg;
  storeSize(coarserSize(widen(size), rate), coarser);
  return kelOk;
}

template <class Size> KelResult up(Size size, Size* smallest, Size* largest, float rate) {
  if (!smallest || !largest) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (!isPyramidRate(rate)) return kelErrBadArg;
  storeSize(smallestFinerSize(widen(size), rate), smallest);
  storeSize(largestFinerSize(widen(size), rate), largest);
  return kelOk;
}

}  // namespace

KelSizeL coarserSize(KelSizeL size, float rate) { return {coarser(size.width, rate), coarser(size.height, rate)}; }
KelSizeL smallestFinerSize(KelSizeL size, float rate) {
  return {smallestFiner(size.width, rate), smallestFiner(size.height, rate)};
}
KelSizeL largestFinerSize(KelSizeL size, float rate) {
  return {largestFiner(size.width, rate), largestFiner(size.height, rate)};
}

int countLevels(KelSizeL size, float rate, int maxLevel) {
  int count = 0;
  for (; count < maxLevel && (size.width > 1 || size.height > 1); ++count) size = coarserSize(size, rate);
  return count;
}

}  // namespace kel::pyramids

using namespace kel::pyramids;

KelResult keliGetPyramidDownROI(KelSize srcRoi, KelSize* pDstRoi, float rate) { return down(srcRoi, pDstRoi, rate); }
KelResult keliGetPyramidDownROI_L(KelSizeL srcRoi, KelSizeL* pDstRoi, float rate) {
  return down(srcRoi, pDstRoi, rate);
}
KelResult keliGetPyramidUpROI(KelSize srcRoi, KelSize* pDstRoiMin, KelSize* pDstRoiMax, float rate) {
  return up(srcRoi, pDstRoiMin, pDstRoiMax, rate);
}
KelResult keliGetPyramidUpROI_L(KelSizeL srcRoi, KelSizeL* pDstRoiMin, KelSizeL* pDstRoiMax, float rate) {
  return up(srcRoi, pDstRoiMin, pDstRoiMax, rate);
}

// Small regions of similar pixels become one value.
#include <cmath>

#include "core/element_types.h"
#include "core/scratch.h"
#include "kelcv/segmentation.h"
#include "segmentation/buffer_size.h"
#include "segmentation/regions/region_grower.h"

namespace kel::segmentation {
namespace {

// Each pixel needs 12 bytes for a run and 1 for its mark: 100 x 50 pixels give 13 * 5000 + 64 =
// 65064. A region keeps all its runs until it is painted, and each may be a single pixel long.
int64_t speckleBytes(KelSize size) { return 13 * int64_t(size.width) * size.height + 64; }

// Regions grow one after another, and those of at most `largest` pixels are painted. Larger ones
// stay marked as taken too, so that no pixel is visited twice.
template <class T>
KelResult markSpeckles(Rows<T> image, KelSize size, T speckle, int largest, T tolerance, KelNormKind norm,
                       void* buffer) {
  if (!image || !buffer) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  // With this norm only pixels that share an edge are neighbours, hence the reach of 0 below.
  if (norm != kelNormL1) return kelErrNorm;

  const int64_t width = size.width, pixels = width * size.height;
  Scratch scratch(buffer);
  Run* const runs = scratch.take<Run>(pixels, alignof(Run));
  uint8_t* const taken = scratch.take<uint8_t>(pixels, 1);
  for (int64_t y = 0; y < size.height; ++y) {
    const auto* row = image[y];
    // Pixels that already have the speckle value count as taken: they join no region and separate
    // those on either side.
    for (int64_t x = 0; x < width; ++x) taken[y * width + x] = row[x] == speckle;
  }

  const auto joins = [tolerance](const Anywhere<T>* a, const Anywhere<T>* b) {
    // The tolerance holds between neighbours, not across a region: with 2, the pixels 10, 12, 14
    // are one region. A NaN joins nothing and is a region of one pixel.
    return std::abs(T(*a) - T(*b)) <= tolerance;  // narrow integers are subtracted as int, exactly
  };
  RegionGrower<T, 1, decltype(joins)> grower(image, size, 0, joins, taken, runs);
  const Interval<uint8_t, 1> free = equalTo<uint8_t>(0);
  for (int y = 0; y < size.height; ++y) {
    int64_t x = 0;
    while ((x = free.find<true>(taken + y * width, x, width)) < width) {
      // Painting has to come before the next call of `grow`, which discards the runs. It can't
      // sway later regions, because taken pixels are no longer compared. A `largest` below 1
      // paints nothing, as a region has at least its seed.
      if (grower.grow({int(x), y}).area <= largest) grower.paintRegion(image, &speckle);
    }
  }
  return kelOk;
}

}  // namespace
}  // namespace kel::segmentation

using namespace kel;
using namespace kel::segmentation;

// The data type is checked but doesn't change the size, since the buffer holds no pixel values.
KelResult keliMarkSpecklesGetBufferSize(KelSize roiSize, KelDataKind dataType, int numChannels, int* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  if (isEmpty(roiSize)) return kelErrSize;
  if (!isPixelType(dataType)) return kelErrDataType;
  if (numChannels != 1) return kelErrChannels;
  return answerSize(roiSize, speckleBytes, pBufferSize);
}
KelResult keliMarkSpeckles_8u_C1IR(uint8_t* pSrcDst, int srcDstStep, KelSize roiSize, uint8_t speckleVal,
                                   int maxSpeckleSize, uint8_t maxPixDiff, KelNormKind norm, uint8_t* pBuffer) {
  return markSpeckles(Rows(pSrcDst, srcDstStep), roiSize, speckleVal, maxSpeckleSize, maxPixDiff, norm, pBuffer);
}
KelResult keliMarkSpeckles_16u_C1IR(uint16_t* pSrcDst, int srcDstStep, KelSize roiSize, uint16_t speckleVal,
                                    int maxSpeckleSize, uint16_t maxPixDiff, KelNormKind norm, uint8_t* pBuffer) {
  return markSpeckles(Rows(pSrcDst, srcDstStep), roiSize, speckleVal, maxSpeckleSize, maxPixDiff, norm, pBuffer);
}
KelResult keliMarkSpeckles_16s_C1IR(int16_t* pSrcDst, int srcDstStep, KelSize roiSize, int16_t speckleVal,
                                    int maxSpeckleSize, int16_t maxPixDiff, KelNormKind norm, uint8_t* pBuffer) {
  return markSpeckles(Rows(pSrcDst, srcDstStep), roiSize, speckleVal, maxSpeckleSize, maxPixDiff, norm, pBuffer);
}
// Equal infinities don't join either: their difference is NaN, which is within no tolerance.
KelResult keliMarkSpeckles_32f_C1IR(float* pSrcDst, int srcDstStep, KelSize roiSize, float speckleVal,
                                    int maxSpeckleSize, float maxPixDiff, KelNormKind norm, uint8_t* pBuffer) {
  return markSpeckles(Rows(pSrcDst, srcDstStep), roiSize, speckleVal, maxSpeckleSize, maxPixDiff, norm, pBuffer);
}

// The smallest and the largest value of a region, and where they stand first.
#include <cstring>

#include "kelcv/statistics.h"
#include "statistics/check.h"
#include "statistics/extreme.h"

namespace kel::statistics {
namespace {

// The first pixel that the mask selects; below the region if there is none.
KelPoint firstSelected(Rows<const uint8_t> mask, KelSize size) {
  // A row of zeros equals itself moved by one byte.
  const auto isZero = [&](const uint8_t* row) { return !row[0] && !std::memcmp(row, row + 1, size_t(size.width - 1)); };
  // Whole rows are skipped first, then single bytes. The second loop needs no bound on x, since
  // its row is known to hold a nonzero byte. If every row is zero, y ends at the height and x
  // stays 0.
  KelPoint first{0, 0};
  while (first.y < size.height && isZero(mask[first.y])) ++first.y;
  while (first.y < size.height && !mask[first.y][first.x]) ++first.x;
  return first;
}

// One pass finds the values and the first row of each; columns are searched for afterwards, and
// only for the indexes asked for. Each output pointer may be null on its own.
template <class T, int Channels, bool Masked>
KelResult extrema(const Region<T, Channels, Masked>& region, float* pMinVal, float* pMaxVal, KelPoint* pMinIndex,
                  KelPoint* pMaxIndex) {
  if (const KelResult failed = region.check()) return failed;
  // An index alone needs its value too, as the column search compares pixels with it.
  const bool wantsMin = pMinVal || pMinIndex, wantsMax = pMaxVal || pMaxIndex;
  // The check comes before this, so bad arguments are reported even if no output is wanted.
  if (!wantsMin && !wantsMax) return Masked ? kelWarnNothingComputed : kelOk;

  const int64_t width = region.size.width, height = region.size.height;
  const KelPoint first = Masked ? firstSelected(region.mask, region.size) : KelPoint{0, 0};
  // The mask selects nothing. The outputs become zeros rather than the limits from which a search
  // starts.
  if (first.y == height) {
    if (pMinVal) *pMinVal = 0;
    if (pMaxVal) *pMaxVal = 0;
    if (pMinIndex) *pMinIndex = {0, 0};
    if (pMaxIndex) *pMaxIndex = {0, 0};
    return kelWarnNothingComputed;
  }

  const Gather<T, Channels> gather(region.channel);
  // Extreme moves its row only when a value improves on its start. If all selected 8-bit pixels
  // are 255, the smallest value never improves on its start of 255 and keeps the row given here.
  // So this must be a row with a selected pixel, or the column search would find nothing.
  Extreme<T, false> smallest(first.y);
  Extreme<T, true> largest(first.y);
  // Stands in for pixels that the mask ignores, since it changes nothing. Without a mask, what is ignored is the last
  // pixel once more, which may as well count.
  const Lanes<T> firstValue = spread(gather.one(region.image[first.y], first.x));
  const auto add = [&](Bytes ignored, Lanes<T> v) {
    const Lanes<T> counted = Masked ? select(ignored, firstValue, v) : v;
    smallest.add(counted);
    largest.add(counted);
  };
  for (int64_t y = first.y; y < height; ++y) {
    forEachVector<T, Channels, Masked>(gather, region.mask[y], 0, width, add, region.image[y]);
    // This has to follow each row before the next is read, as it ties a new value to its row. An
    // equal value further down is no improvement, so the first row stays.
    smallest.endRow(y);
    largest.endRow(y);
    // Nothing lies beyond the limits of the type, such as 0 and 255 for 8-bit pixels. An extreme
    // that is not wanted does not delay the exit; it may stay incomplete, as report writes nothing
    // for it.
    if ((smallest.isFinal() || !wantsMin) && (largest.isFinal() || !wantsMax)) break;
  }

  // The column is looked for only now, in the one row that matters.
  const auto report = [&](const auto& extreme, float* pValue, KelPoint* pIndex) {
    if (pValue) *pValue = float(extreme.value);
    if (!pIndex) return;
    // The mask counts here again: in a row 5 3 3 with the mask 1 0 1 the smallest value is 3, and
    // its x is 2, not 1.
    const int64_t x = FindValueIndex<T, Channels, Masked>(gather, region.image[extreme.row], width, extreme.value,
                                                          region.mask[extreme.row]);
    *pIndex = {x < width ? int32_t(x) : 0, int32_t(extreme.row)};  // not found only among NaNs
  };
  report(smallest, pMinVal, pMinIndex);
  report(largest, pMaxVal, pMaxIndex);
  // A NaN never replaces a start value, so the smallest is still infinity and the largest
  // -infinity. A single number would have put them in order, and integers always do. This must
  // come after the reports, whose indexes it overwrites; the infinities stay in the value outputs.
  if (Channels == 1 && !Masked && pMinVal && pMaxVal && smallest.value > largest.value) {
    // Every pixel is a NaN. This form alone says so.
    if (pMinIndex) *pMinIndex = {-1, 0};
    if (pMaxIndex) *pMaxIndex = {-1, 0};
  }
  return kelOk;
}

}  // namespace
}  // namespace kel::statistics

using namespace kel::statistics;

KelResult keliMinMaxIndx_8u_C1R(const uint8_t* pSrc, int srcStep, KelSize roiSize, float* pMinVal, float* pMaxVal,
                                KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return extrema<uint8_t, 1, false>({{pSrc, srcStep}, {nullptr, 0}, roiSize, 1}, pMinVal, pMaxVal, pMinIndex,
                                    pMaxIndex);
}
KelResult keliMinMaxIndx_16u_C1R(const uint16_t* pSrc, int srcStep, KelSize roiSize, float* pMinVal, float* pMaxVal,
                                 KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return extrema<uint16_t, 1, false>({{pSrc, srcStep}, {nullptr, 0}, roiSize, 1}, pMinVal, pMaxVal, pMinIndex,
                                     pMaxIndex);
}
KelResult keliMinMaxIndx_32f_C1R(const float* pSrc, int srcStep, KelSize roiSize, float* pMinVal, float* pMaxVal,
                                 KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return extrema<float, 1, false>({{pSrc, srcStep}, {nullptr, 0}, roiSize, 1}, pMinVal, pMaxVal, pMinIndex, pMaxIndex);
}
// coi counts from 1 to 3; any other gives kelErrChannelOfInterest, but only after pointers, size
// and steps have passed. The x of an index counts pixels, not elements.
KelResult keliMinMaxIndx_8u_C3CR(const uint8_t* pSrc, int srcStep, KelSize roiSize, int coi, float* pMinVal,
                                 float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return extrema<uint8_t, 3, false>({{pSrc, srcStep}, {nullptr, 0}, roiSize, coi}, pMinVal, pMaxVal, pMinIndex,
                                    pMaxIndex);
}
KelResult keliMinMaxIndx_16u_C3CR(const uint16_t* pSrc, int srcStep, KelSize roiSize, int coi, float* pMinVal,
                                  float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return extrema<uint16_t, 3, false>({{pSrc, srcStep}, {nullptr, 0}, roiSize, coi}, pMinVal, pMaxVal, pMinIndex,
                                     pMaxIndex);
}
// If the channel holds nothing but NaNs, both indexes are {0, 0} here, not {-1, 0}.
KelResult keliMinMaxIndx_32f_C3CR(const float* pSrc, int srcStep, KelSize roiSize, int coi, float* pMinVal,
                                  float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return extrema<float, 3, false>({{pSrc, srcStep}, {nullptr, 0}, roiSize, coi}, pMinVal, pMaxVal, pMinIndex,
                                  pMaxIndex);
}
KelResult keliMinMaxIndx_8u_C1MR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                 float* pMinVal, float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return extrema<uint8_t, 1, true>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, 1}, pMinVal, pMaxVal, pMinIndex,
                                   pMaxIndex);
}
KelResult keliMinMaxIndx_16u_C1MR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                  KelSize roiSize, float* pMinVal, float* pMaxVal, KelPoint* pMinIndex,
                                  KelPoint* pMaxIndex) {
  return extrema<uint16_t, 1, true>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, 1}, pMinVal, pMaxVal, pMinIndex,
                                    pMaxIndex);
}
// If all selected pixels are NaNs, the result is still kelOk, and the indexes have x 0 and the row
// of the first selected pixel.
KelResult keliMinMaxIndx_32f_C1MR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                  float* pMinVal, float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return extrema<float, 1, true>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, 1}, pMinVal, pMaxVal, pMinIndex,
                                 pMaxIndex);
}
KelResult keliMinMaxIndx_8u_C3CMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                  int coi, float* pMinVal, float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return extrema<uint8_t, 3, true>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, coi}, pMinVal, pMaxVal, pMinIndex,
                                   pMaxIndex);
}
KelResult keliMinMaxIndx_16u_C3CMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                   KelSize roiSize, int coi, float* pMinVal, float* pMaxVal, KelPoint* pMinIndex,
                                   KelPoint* pMaxIndex) {
  return extrema<uint16_t, 3, true>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, coi}, pMinVal, pMaxVal, pMinIndex,
                                    pMaxIndex);
}
KelResult keliMinMaxIndx_32f_C3CMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                   int coi, float* pMinVal, float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return extrema<float, 3, true>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, coi}, pMinVal, pMaxVal, pMinIndex,
                                 pMaxIndex);
}

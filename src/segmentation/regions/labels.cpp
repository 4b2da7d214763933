// Labels for connected markers. Until its region is found, every marker holds the largest value of its type, which
// no label can be; a flood fill then turns a whole region into its label.
#include <limits>

#include "core/check.h"
#include "kelcv/segmentation.h"
#include "segmentation/regions/flood_fill.h"

namespace kel::segmentation {
namespace {

// This is 255 for 8 bits, 65535 for 16 bits and INT32_MAX for int.
template <class T> constexpr T kUnlabelled = std::numeric_limits<T>::max();

// Labels start at 1 because 0 stays background, and end below the marker value: for 8 bits 254 is
// the largest. A label equal to the marker value would be found again after its fill, and the
// search would never end.
template <class T> KelResult checkLabels(int minLabel, int maxLabel, KelNormKind norm) {
  const bool valid = 1 <= minLabel && minLabel <= maxLabel && maxLabel < int64_t(kUnlabelled<T>) &&
                     (norm == kelNormInf || norm == kelNormL1);
  return valid ? kelOk : kelErrBadArg;
}

// Regions are numbered in the order in which a scan by rows meets their first pixel. The image
// itself records progress: filled pixels no longer match, so each region is counted once.
template <class T>
void labelRegions(Rows<T> markers, KelSize size, int minLabel, int maxLabel, KelNormKind norm, int* number,
                  void* buffer) {
  const Interval<T, 1> unlabelled = equalTo(kUnlabelled<T>);
  // The infinity norm joins pixels across corners, the L1 norm only along edges.
  const int reach = norm == kelNormInf ? 1 : 0;
  int label = minLabel, regions = 0;
  for (int y = 0; y < size.height; ++y) {
    int64_t x = 0;
    // `x` need not be moved after a fill: its pixel now holds a label, and the search passes over
    // it.
    while ((x = unlabelled.template find<true>(markers[y], x, size.width)) < size.width) {
      const T value = T(label);
      // A capacity of 0 sets no runs aside. The extent that comes back isn't needed here.
      fillInterval(markers, size, {int(x), y}, unlabelled, &value, reach, 0, buffer);
      // Labels start over after the last: from 5 to 7, four regions get 5, 6, 7 and 5, while
      // `number` becomes 4.
      label = label == maxLabel ? minLabel : label + 1;
      ++regions;
    }
  }
  *number = regions;
}

// All checks come before the first write, so a refused call leaves the markers as they were. The
// buffer must not be null even for a single row, which is filled without it.
template <class T>
KelResult labelInPlace(Rows<T> markers, KelSize size, int minLabel, int maxLabel, KelNormKind norm, int* number,
                       void* buffer) {
  if (!number || !buffer) return kelErrNullPtr;
  if (const KelResult failed = checkImages(size.width, size.height, markers)) return failed;
  if (const KelResult failed = checkLabels<T>(minLabel, maxLabel, norm)) return failed;
  // Whatever their values were, markers that touch become one region. All rows are converted
  // before the first fill, since a fill also reads the rows below its seed.
  for (int y = 0; y < size.height; ++y) {
    auto* const row = markers[y];
    for (int64_t x = 0; x < size.width; ++x) row[x] = row[x] != 0 ? kUnlabelled<T> : T(0);
  }
  labelRegions(markers, size, minLabel, maxLabel, norm, number, buffer);
  return kelOk;
}

}  // namespace
}  // namespace kel::segmentation

using namespace kel;
using namespace kel::segmentation;

// The size is the same for all label types, since the buffer holds runs and no pixels: 6 bytes a
// pixel are a run of 12 for every second one.
KelResult keliLabelMarkersGetBufferSize_8u_C1R(KelSize roiSize, int* pBufferSize) {
  return answerFillSize(roiSize, pBufferSize);
}
KelResult keliLabelMarkersGetBufferSize_16u_C1R(KelSize roiSize, int* pBufferSize) {
  return answerFillSize(roiSize, pBufferSize);
}
KelResult keliLabelMarkersGetBufferSize_8u32s_C1R(KelSize roiSize, int* pBufferSize) {
  return answerFillSize(roiSize, pBufferSize);
}

KelResult keliLabelMarkers_8u_C1IR(uint8_t* pMarker, int markerStep, KelSize roiSize, int minLabel, int maxLabel,
                                   KelNormKind norm, int* pNumber, uint8_t* pBuffer) {
  return labelInPlace(Rows(pMarker, markerStep), roiSize, minLabel, maxLabel, norm, pNumber, pBuffer);
}
KelResult keliLabelMarkers_16u_C1IR(uint16_t* pMarker, int markerStep, KelSize roiSize, int minLabel, int maxLabel,
                                    KelNormKind norm, int* pNumber, uint8_t* pBuffer) {
  return labelInPlace(Rows(pMarker, markerStep), roiSize, minLabel, maxLabel, norm, pNumber, pBuffer);
}
KelResult keliLabelMarkers_8u32s_C1R(const uint8_t* pSrc, int srcStep, int32_t* pDst, int dstStep, KelSize roiSize,
                                     int minLabel, int maxLabel, KelNormKind norm, int* pNumber, uint8_t* pBuffer) {
  const Rows<const uint8_t> source(pSrc, srcStep);
  const Rows<int> labels(pDst, dstStep);
  if (!pNumber || !pBuffer) return kelErrNullPtr;
  if (const KelResult failed = checkImages(roiSize.width, roiSize.height, source, labels)) return failed;
  if (const KelResult failed = checkLabels<int>(minLabel, maxLabel, norm)) return failed;
  // The source is only read. The destination takes the markers and is then labelled in place, so
  // labels may go up to INT32_MAX - 1.
  for (int y = 0; y < roiSize.height; ++y) {
    const auto* markers = source[y];
    auto* row = labels[y];
    for (int x = 0; x < roiSize.width; ++x) row[x] = markers[x] ? kUnlabelled<int> : 0;
  }
  labelRegions(labels, roiSize, minLabel, maxLabel, norm, pNumber, pBuffer);
  return kelOk;
}

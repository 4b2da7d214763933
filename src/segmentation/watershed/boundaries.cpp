// Borders between the segments of a label image.
//
// Every pixel is compared with those before it as they now are: one that has just become border marks no other,
// and so borders stay one pixel wide.
#include <algorithm>

#include "core/check.h"
#include "core/simd.h"
#include "kelcv/segmentation.h"

namespace kel::segmentation {
namespace {

template <class T> KelResult boundSegments(Rows<T> labels, KelSize size, T border, KelNormKind norm) {
  if (const KelResult failed = checkImages(size.width, size.height, labels)) return failed;
  if (norm != kelNormInf && norm != kelNormL1) return kelErrBadArg;

  const int64_t width = size.width, reach = norm == kelNormInf ? 1 : 0;
  for (int64_t y = 0; y < size.height; ++y) {
    const auto* const above = y > 0 ? labels[y - 1] : nullptr;
    auto* const row = labels[y];
    for (int64_t x = 0; x < width; ++x) {
      if (above && x > 0 && x + laneCount<T> <= width) {
        // Inside of a segment, for as many pixels as a vector holds, the ones to the left and above are equal. Then so
        // are those at the corners, or they are border: or else the ones above would have become border themselves.
        const auto pixels = load<Lanes<T>>(row + x);
        if (signBits((pixels == load<Lanes<T>>(row + x - 1)) & (pixels == load<Lanes<T>>(above + x))) == 0xFFFF) {
          x += laneCount<T> - 1;
          continue;
        }
      }
      const T label = row[x];
      const auto parts = [&](T other) { return other != label && other != border; };
      bool isBorder = x > 0 && parts(row[x - 1]);
      for (int64_t i = std::max<int64_t>(x - reach, 0); above && i <= std::min(x + reach, width - 1); ++i)
        isBorder |= parts(above[i]);
      if (isBorder) row[x] = border;
    }
  }
  return kelOk;
}

}  // namespace
}  // namespace kel::segmentation

using namespace kel;
using namespace kel::segmentation;

KelResult keliBoundSegments_8u_C1IR(uint8_t* pMarker, int markerStep, KelSize roiSize, uint8_t val, KelNormKind norm) {
  return boundSegments(Rows(pMarker, markerStep), roiSize, val, norm);
}
KelResult keliBoundSegments_16u_C1IR(uint16_t* pMarker, int markerStep, KelSize roiSize, uint16_t val,
                                     KelNormKind norm) {
  return boundSegments(Rows(pMarker, markerStep), roiSize, val, norm);
}

// Corners as a list instead of a map.
#include <algorithm>

#include "core/rows.h"
#include "features/corners/fast_spec.h"
#include "features/nonzero.h"

using namespace kel;
using namespace kel::features;

// Goes through the map from the top row down and writes one entry for each nonzero byte. At most
// maxLen entries are written, but pNumCorner receives the number of corners found, so it can
// exceed the length of the list. The score map is needed only if the spec asks for scores.
KelResult keliFastN2DToVec_8u(const uint8_t* pSrcCorner, int srcCornerStep, const uint8_t* pSrcScore, int srcScoreStep,
                              KelFastNCorner* pDst, KelSize roiSize, int maxLen, int* pNumCorner,
                              const KelFastNSpec* pSpec) {
  const Rows<const uint8_t> corners(pSrcCorner, srcCornerStep), scores(pSrcScore, srcScoreStep);
  if (!corners || !pDst || !pNumCorner || !pSpec) return kelErrNullPtr;
  if (isEmpty(roiSize) || maxLen < 0) return kelErrSize;
  FastSpec spec;
  if (const KelResult failed = readFastSpec(pSpec, spec)) return failed;
  if (const KelResult failed = checkFastOptions(spec.options, spec.bins)) return failed;
  const bool oriented = spec.options & kelFastNOrientation, scored = spec.options & kelFastNScore;
  if (scored && !scores) return kelErrNullPtr;

  // With 64 bins each is 5.625 degrees wide, so bin 16 becomes 90.
  const float degrees = 360 / float(std::max(spec.bins, 1));  // without directions there may be no bins
  int32_t count = 0;
  for (int32_t y = 0; y < roiSize.height; ++y) {
    forNonzero(corners[y], roiSize.width, [&](int64_t x) {
      // Counting goes on when the list is full: with maxLen 2 and five corners, two are written
      // and 5 is reported.
      if (count++ >= maxLen) return;
      // One byte holds both the ground type and the bin.
      const int corner = corners[y][x], bin = corner & kelFastNBin;
      *pDst++ = {int32_t(x),
                 y,
                 corner & kelFastNDarkGround ? 1 : 0,
                 oriented ? bin : -1,
                 oriented ? float(bin) * degrees : -1,
                 scored ? float(scores[y][x]) : -1};
    });
  }
  *pNumCorner = count;
  return kelOk;
}

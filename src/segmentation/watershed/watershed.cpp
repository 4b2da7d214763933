// Watershed: what callers may ask for, and who does it.
#include "segmentation/watershed/watershed.h"

#include <algorithm>

#include "core/buffer_size.h"
#include "core/check.h"
#include "segmentation/buffer_size.h"

namespace kel::segmentation {
namespace {

// A pixel takes 8 bytes for its cost and 1 for its direction. Each row has a mark, with two more
// around them, and 64 bytes are left for aligning the costs. For 5 x 3 pixels that makes 9 * 8 * 3
// + 3 + 66 = 285.
int64_t floatFloodBytes(KelSize size) { return 9 * roundUp(size.width, 4) * size.height + size.height + 66; }

// Either method must find room. By distance, markers of two bytes need no more than others; callers allocate for twice
// the width all the same, so that is fixed.
template <class Label> int64_t byteFloodBytes(KelSize size) {
  const int64_t height = size.height, row = roundUp(size.width * int64_t(sizeof(Label)), 32);
  // The flags are not known yet, so the larger need counts. With labels of one byte, 100 x 10
  // pixels need 17272 bytes by level against 8012, but 1 x 100 pixels need 19430 by distance
  // against 1954.
  return std::max(height + (6 * height + 2) * row + 66, floodByLevelBytes(size, sizeof(Label)));
}

template <class T, class Label>
KelResult segmentWatershed(Rows<const T> source, Rows<Label> markers, KelSize size, KelNormKind norm,
                           KelSegmentFlags flags, void* buffer) {
  if (!buffer) return kelErrNullPtr;
  if (const KelResult failed = checkImages(size.width, size.height, source, markers)) return failed;
  // Looked at first, so flooding by level wins if both methods are asked for.
  if (flags & kelSegmentQueue) {
    if constexpr (std::is_same_v<T, float>) {
      // The queues are numbered by whole levels from 0 to 255, which float heights do not fit.
      return kelErrMode;
    } else {
      // By level, the norm merely chooses between eight neighbours and four, so the Euclidean ones
      // have no meaning here.
      if (norm != kelNormInf && norm != kelNormL1) return kelErrBadArg;
      floodByLevel(source, markers, size, norm, flags, buffer);
      return kelOk;
    }
  }
  // The range matters: floodInSteps takes whatever norm it does not name for the fine one.
  if (!(flags & kelSegmentDistance) || norm < kelNormInf || norm > kelNormFineL2) return kelErrBadArg;
  floodByDistance(source, markers, size, norm, flags, buffer);
  return kelOk;
}

}  // namespace
}  // namespace kel::segmentation

using namespace kel;
using namespace kel::segmentation;

KelResult keliSegmentWatershedGetBufferSize_32f16u_C1R(KelSize roiSize, int* pBufferSize) {
  return answerSize(roiSize, floatFloodBytes, pBufferSize);
}
KelResult keliSegmentWatershedGetBufferSize_8u16u_C1R(KelSize roiSize, int* pBufferSize) {
  return answerSize(roiSize, byteFloodBytes<uint16_t>, pBufferSize);
}
KelResult keliSegmentWatershedGetBufferSize_8u_C1R(KelSize roiSize, int* pBufferSize) {
  return answerSize(roiSize, byteFloodBytes<uint8_t>, pBufferSize);
}

KelResult keliSegmentWatershed_32f16u_C1IR(const float* pSrc, int srcStep, uint16_t* pMarker, int markerStep,
                                           KelSize roiSize, KelNormKind norm, KelSegmentFlags flags, uint8_t* pBuffer) {
  return segmentWatershed(Rows(pSrc, srcStep), Rows(pMarker, markerStep), roiSize, norm, flags, pBuffer);
}
// The buffer size has to come from the function for the same label type: by level, 100 x 10 pixels
// need 18496 bytes here, but 17272 with labels of one byte.
KelResult keliSegmentWatershed_8u16u_C1IR(const uint8_t* pSrc, int srcStep, uint16_t* pMarker, int markerStep,
                                          KelSize roiSize, KelNormKind norm, KelSegmentFlags flags, uint8_t* pBuffer) {
  return segmentWatershed(Rows(pSrc, srcStep), Rows(pMarker, markerStep), roiSize, norm, flags, pBuffer);
}
KelResult keliSegmentWatershed_8u_C1IR(const uint8_t* pSrc, int srcStep, uint8_t* pMarker, int markerStep,
                                       KelSize roiSize, KelNormKind norm, KelSegmentFlags flags, uint8_t* pBuffer) {
  return segmentWatershed(Rows(pSrc, srcStep), Rows(pMarker, markerStep), roiSize, norm, flags, pBuffer);
}

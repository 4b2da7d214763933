// Edges of an image whose derivatives the caller has.
#include "core/buffer_size.h"
#include "core/check.h"
#include "core/numbers.h"
#include "features/canny/canny_edges.h"
#include "kelcv/features.h"

namespace kel::features {
namespace {

// Makes the function that gives the derivatives of row y. It holds copies of the two Rows, not of
// the pixels.
template <class D> auto gradientsOf(Rows<const D> dx, Rows<const D> dy) {
  return [=](int64_t y) { return RowGradients<D>{dx[y], dy[y]}; };
}

// The last two rows have no groups. Outside of groups the direction is found with more digits, and the length
// compared with the threshold as a float.
void findEdges(Rows<const int16_t> dx, Rows<const int16_t> dy, Rows<uint8_t> out, KelSizeL size, float low, float high,
               KelGradientNorm norm, bool, uint8_t* buffer) {
  // The threshold becomes an integer once, when the lambda is made, and serves both norms; for the
  // L2 norm it arrives squared already. The unnamed bool isn't used, so integers treat the lower
  // threshold alike for both callers.
  const auto measure = [=, limit = integerThreshold(low)](RowGradients<int16_t> gradients, int32_t* lengths) {
    (norm == kelGradientNormL2 ? squareLengths : addLengths)(gradients, size.width, limit, lengths);
  };
  const EdgeRules<int32_t, int16_t> rules{integerThreshold(high), high, directionOf<double, int16_t>, size.height - 2};
  findEdges(size, out, Scratch(buffer), rules, gradientsOf(dx, dy), measure);
}

void findEdges(Rows<const float> dx, Rows<const float> dy, Rows<uint8_t> out, KelSizeL size, float low, float high,
               KelGradientNorm norm, bool keepLow, uint8_t* buffer) {
  const auto measure = [=](RowGradients<float> gradients, float* lengths) {
    const auto [x, y] = gradients;
    for (int64_t i = 0; i < size.width; ++i) {
      const float a = x[i], b = y[i];
      const float length = norm == kelGradientNormL2 ? a * a + b * b : std::abs(a) + std::abs(b);
      // Lengths below the threshold become 0. One equal to it depends on keepLow: low 2 and length
      // 2 give 2 with it and 0 without. A NaN fails both comparisons, so it is kept in the first
      // case and becomes 0 in the second.
      lengths[i] = keepLow ? (length < low ? 0 : length) : (length > low ? length : 0);
    }
  };
  const EdgeRules<float, float> rules{high, high, directionOf<float, float>, size.height};
  findEdges(size, out, Scratch(buffer), rules, gradientsOf(dx, dy), measure);
}

// What no float can hold is infinite. Multiplied, it would be an overflow, which stops callers with traps on.
float square(float length) {
  // From 2^64 on, the square would be at least 2^128, just beyond the largest float. Infinity
  // times itself raises no overflow.
  const float factor = length < 0x1p64f ? length : INFINITY;
  return factor * factor;
}

// Callers allocate by this number, so it is fixed, whatever the search for edges uses.
ByteCount bufferSize(KelSizeL size) {
  // Five or nine bytes for each pixel of the image with a border of one around it, and 16 for each
  // column. 640 x 480 gives 10240 + 5 * 642 * 482 + 160 = 1557620. One side of 65533 is enough for
  // nine.
  const ByteCount forCell = size.width < 65533 && size.height < 65533 ? 5 : 9;
  return 16 * size.width + forCell * (size.width + 2) * (size.height + 2) + 160;
}

template <class D>
KelResult canny(Rows<const D> dx, Rows<const D> dy, Rows<uint8_t> out, KelSize roiSize, float low, float high,
                uint8_t* buffer) {
  const KelSizeL size = widen(roiSize);
  if (!buffer) return kelErrNullPtr;
  if (const KelResult failed = checkImages(size.width, size.height, dx, dy, out)) return failed;
  if (low < 0 || low > high) return kelErrBadArg;
  // keliCannyGetSize reports this number as an int, so beyond that the caller can't have been told
  // the right one.
  if (bufferSize(size) > INT32_MAX) return kelErrSizeTooLarge;
  // A float as long as the lower threshold is kept here, but not where the caller chooses the norm.
  findEdges(dx, dy, out, size, low, high, kelGradientNormL1, true, buffer);
  return kelOk;
}

template <class D>
KelResult canny(Rows<const D> dx, Rows<const D> dy, Rows<uint8_t> out, KelSizeL size, float low, float high,
                KelGradientNorm norm, uint8_t* buffer) {
  if (!dx || !dy || !out || !buffer) return kelErrNullPtr;
  // Comes before checkImages, so a region with one side too large and the other empty is reported
  // as too large. The steps have the same limit.
  if (std::max({size.width, size.height, dx.step(), dy.step(), out.step()}) > INT32_MAX) return kelErrSizeTooLarge;
  if (const KelResult failed = checkImages(size.width, size.height, dx, dy, out)) return failed;
  if (low < 0 || low > high) return kelErrBadArg;
  if (norm != kelGradientNormL1 && norm != kelGradientNormL2) return kelErrNorm;
  // Must follow the test of low against 0, as a square loses the sign: -3 would become 9.
  // Thresholds of 3 and 5 become 9 and 25, to be compared with 9 + 16 = 25 for a gradient of (3,
  // 4).
  if (norm == kelGradientNormL2) low = square(low), high = square(high);  // and no root is taken
  findEdges(dx, dy, out, size, low, high, norm, false, buffer);
  return kelOk;
}

}  // namespace
}  // namespace kel::features

using namespace kel;
using namespace kel::features;

// A size beyond 2^31-1 wraps; the detectors refuse such regions.
KelResult keliCannyGetSize(KelSize roiSize, int* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  if (isEmpty(roiSize)) return kelErrSize;
  *pBufferSize = int32_t(bufferSize(widen(roiSize)));
  return kelOk;
}
KelResult keliCannyGetSize_L(KelSizeL roiSize, int64_t* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  if (std::max(roiSize.width, roiSize.height) > INT32_MAX) return kelErrSizeTooLarge;
  if (isEmpty(roiSize)) return kelErrSize;
  return reportSize(bufferSize(roiSize), pBufferSize);
}

KelResult keliCanny_16s8u_C1R(const int16_t* pSrcDx, int srcDxStep, const int16_t* pSrcDy, int srcDyStep, uint8_t* pDst,
                              int dstStep, KelSize roiSize, float lowThreshold, float highThreshold, uint8_t* pBuffer) {
  return canny(Rows(pSrcDx, srcDxStep), Rows(pSrcDy, srcDyStep), {pDst, dstStep}, roiSize, lowThreshold, highThreshold,
               pBuffer);
}
// The caller has no choice of norm here: lengths are |dx| + |dy|, and the thresholds are in that
// unit, so (3, 4) counts as 7, not 5.
KelResult keliCanny_32f8u_C1R(const float* pSrcDx, int srcDxStep, const float* pSrcDy, int srcDyStep, uint8_t* pDst,
                              int dstStep, KelSize roiSize, float lowThreshold, float highThreshold, uint8_t* pBuffer) {
  return canny(Rows(pSrcDx, srcDxStep), Rows(pSrcDy, srcDyStep), {pDst, dstStep}, roiSize, lowThreshold, highThreshold,
               pBuffer);
}
KelResult keliCanny_16s8u_C1R_L(const int16_t* pSrcDx, int64_t srcDxStep, const int16_t* pSrcDy, int64_t srcDyStep,
                                uint8_t* pDst, int64_t dstStep, KelSizeL roiSize, float lowThreshold,
                                float highThreshold, KelGradientNorm norm, uint8_t* pBuffer) {
  return canny(Rows(pSrcDx, srcDxStep), Rows(pSrcDy, srcDyStep), {pDst, dstStep}, roiSize, lowThreshold, highThreshold,
               norm, pBuffer);
}
// Even with the L1 norm this can differ from keliCanny_32f8u_C1R: a length equal to the lower
// threshold becomes 0 here and is kept there.
KelResult keliCanny_32f8u_C1R_L(const float* pSrcDx, int64_t srcDxStep, const float* pSrcDy, int64_t srcDyStep,
                                uint8_t* pDst, int64_t dstStep, KelSizeL roiSize, float lowThreshold,
                                float highThreshold, KelGradientNorm norm, uint8_t* pBuffer) {
  return canny(Rows(pSrcDx, srcDxStep), Rows(pSrcDy, srcDyStep), {pDst, dstStep}, roiSize, lowThreshold, highThreshold,
               norm, pBuffer);
}

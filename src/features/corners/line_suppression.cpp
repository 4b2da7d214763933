// Features that are no corners because they lie on a line.
#include "core/floating_point_state.h"
#include "features/corners/gradient_means.h"
#include "kelcv/features.h"

using namespace kel;
using namespace kel::features;

KelResult keliLineSuppression_8u_C1R(const uint8_t* pSrc, int srcStep, const uint8_t* pFeature, int featureStep,
                                     uint8_t* pDst, int dstStep, KelSize roiSize, KelDiffFilterType filterType,
                                     KelMaskCode filterMask, int avgWndSize, float threshold, KelBorderKind borderType,
                                     uint8_t borderValue, uint8_t* pBuffer) {
  const GradientRequest<uint8_t> request{{pSrc, srcStep}, roiSize,    filterType,  filterMask,
                                         avgWndSize,      borderType, borderValue, pBuffer};
  const Rows<const uint8_t> features(pFeature, featureStep);
  const Rows<uint8_t> out(pDst, dstStep);
  const bool acceptsBorder = isFilterBorder(borderType) && kindOf(borderType) != kelBorderMirror;
  if (const KelResult failed = checkGradientRequest(request, acceptsBorder, features, out)) return failed;
  if (pFeature == pDst) return kelErrInPlace;

  // A threshold may take a product beyond all numbers, and an infinite one takes 0 to NaN. Both are compared as they
  // should be, so callers with traps on are not to be stopped.
  const FloatingPointScope scope([](uint32_t caller) { return caller | kExceptionMasks; },
                                 [](uint32_t caller, uint32_t now) { return caller | (now & kFlags); });
  forGradientMeans(request, true, [=](int64_t x, int64_t y, int64_t width, auto a, auto b, auto c) {
    const float limit = threshold;  // copied, so that no write to a row can change it
    const uint8_t* const from = features[y] + x;
    uint8_t* const to = out[y] + x;
    for (int64_t i = 0; i < width; ++i) {
      const float trace = a(i) + c(i);
      const int isLine = trace * trace > (a(i) * c(i) - b(i) * b(i)) * limit;
      to[i] = uint8_t(from[i] & (isLine - 1));
    }
  });
  return kelOk;
}

KelResult keliLineSuppressionGetBufferSize(KelSize roiSize, KelMaskCode filterMask, int avgWndSize,
                                           KelDataKind dataType, int numChannels, int* pBufferSize) {
  return reportGradientBufferSize(roiSize, filterMask, avgWndSize, dataType, numChannels, pBufferSize);
}

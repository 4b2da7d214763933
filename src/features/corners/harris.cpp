// Corners after Harris.
#include "features/corners/gradient_means.h"
#include "kelcv/features.h"

namespace kel::features {
namespace {

// The response is determinant minus k times squared trace of the averaged matrix, written as one
// float per pixel. The checks come first, so a refused call leaves the output untouched.
template <class T> KelResult harrisCorner(const GradientRequest<T>& r, Rows<float> out, float k, float scale) {
  if (const KelResult failed = checkGradientRequest(r, isFilterBorder(r.border), out)) return failed;
  // Both are compared as untyped addresses because T may be bytes; only a float source can meet
  // this condition.
  if (static_cast<const void*>(r.source.first()) == out.first() && sizeof(T) == 4) return kelErrInPlace;

  // The response is that of the sums, not of the means.
  const double pixels = double(r.window) * r.window;
  // Determinant and squared trace are both quadratic in the means, so going from means to sums
  // takes the pixel count squared: a window of 3 has 9 pixels and gives 81 * scale. The product is
  // formed in double and rounded to float once.
  const float factor = float(pixels * pixels * double(scale));
  forGradientMeans(r, false, [=](int64_t x, int64_t y, int64_t width, auto a, auto b, auto c) {
    const float weight = k, scale = factor;  // copied, so that no write to a row can change them
    auto* const to = out[y] + x;
    for (int64_t i = 0; i < width; ++i) {
      const float trace = c(i) + a(i);
      // With k = 0.04, a corner with a = c = 4 and b = 0 gives 16 - 64 * 0.04 = 13.44, while a
      // line with a = 4 and b = c = 0 gives -0.64, both before scaling.
      to[i] = (c(i) * a(i) - (trace * trace * weight + b(i) * b(i))) * scale;
    }
  });
  return kelOk;
}

}  // namespace
}  // namespace kel::features

using namespace kel;
using namespace kel::features;

KelResult keliHarrisCorner_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                   KelDiffFilterType filterType, KelMaskCode filterMask, int avgWndSize, float k,
                                   float scale, KelBorderKind borderType, float borderValue, uint8_t* pBuffer) {
  return harrisCorner<float>(
      {{pSrc, srcStep}, roiSize, filterType, filterMask, avgWndSize, borderType, borderValue, pBuffer}, {pDst, dstStep},
      k, scale);
}
KelResult keliHarrisCorner_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                     KelDiffFilterType filterType, KelMaskCode filterMask, int avgWndSize, float k,
                                     float scale, KelBorderKind borderType, uint8_t borderValue, uint8_t* pBuffer) {
  return harrisCorner<uint8_t>(
      {{pSrc, srcStep}, roiSize, filterType, filterMask, avgWndSize, borderType, borderValue, pBuffer}, {pDst, dstStep},
      k, scale);
}
KelResult keliHarrisCornerGetBufferSize(KelSize roiSize, KelMaskCode filterMask, int avgWndSize, KelDataKind dataType,
                                        int numChannels, int* pBufferSize) {
  return reportGradientBufferSize(roiSize, filterMask, avgWndSize, dataType, numChannels, pBufferSize);
}

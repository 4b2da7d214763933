// Corners after Harris.
#include "core/buffer_size.h"
#include "features/corners/gradient_means.h"
#include "filters/derivatives/derivatives.h"
#include "kelcv/features.h"

namespace kel::features {
namespace {

template <class T> KelResult harrisCorner(const GradientRequest<T>& r, Rows<float> out, float k, float scale) {
  if (const KelResult failed = checkGradientRequest(r, isFilterBorder(r.border), out)) return failed;
  if (static_cast<const void*>(r.source.first()) == out.first() && sizeof(T) == 4) return kelErrInPlace;

  // The response is that of the sums, not of the means.
  const double pixels = double(r.window) * r.window;
  const float factor = float(pixels * pixels * double(scale));
  forGradientMeans(r, false, [=](int64_t x, int64_t y, int64_t width, auto a, auto b, auto c) {
    const float weight = k, scale = factor;  // copied, so that no write to a row can change them
    auto* const to = out[y] + x;
    for (int64_t i = 0; i < width; ++i) {
      const float trace = c(i) + a(i);
      to[i] = (c(i) * a(i) - (trace * trace * weight + b(i) * b(i))) * scale;
    }
  });
  return kelOk;
}

// Callers allocate by this number, so it is fixed, whatever is used.
KelResult reportBufferSize(KelSize size, KelMaskCode mask, int window, KelDataKind type, int channels,
                           int* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (mask != kelMask3x3 && mask != kelMask5x5) return kelErrMaskSize;
  if (type != kelType8u && type != kelType32f) return kelErrDataType;
  if (channels != 1) return kelErrChannels;
  if (window < 1) return kelErrSize;

  // The largest of all blocks that any border can make.
  int64_t most = 0;
  KelResult failed = kelOk;
  const auto count = [&](int64_t width, int64_t height, bool strip) {
    if (failed || width == 0 || height == 0) return;
    const int64_t w = width + window - 1, h = height + window - 1, pixel = type == kelType8u ? 1 : 4;
    if (w > INT32_MAX / 16 / h) {  // every pixel takes 16 bytes at least
      failed = kelErrSizeTooLarge;
      return;
    }
    int32_t derivatives = 0, means = 0;
    failed = filters::GradientVectorGetBufferSize({int(w), int(h)}, mask, type, 1, &derivatives);
    if (failed) return;
    failed = filters::FilterBoxBorderGetBufferSize({int(width), int(height)}, {window, window}, kelType32f, 1, &means);
    const int64_t plane = roundUp(4 * w, 32) * h, derivativePlane = roundUp(pixel == 1 ? 2 * w : 4 * w, 32) * h;
    const int64_t framed = strip && (width == 1 || height == 1) ? (width + 2) * (height + 2) * pixel : 0;
    const int64_t rest = std::max({int64_t(derivatives), framed, means + (strip ? plane : 0)});
    most = std::max(most, rest + 3 * plane + 2 * derivativePlane + 64);
  };

  const GradientReach reach(window, mask);
  if (reach.covers(size)) {
    count(size.width, size.height, true);
  } else {
    const KelSize tile = gradientTile(size, window, type);
    for (const int height : {tile.height, size.height % tile.height}) {
      for (const int width : {tile.width, size.width % tile.width}) count(width, height, false);
    }
    for (const int side : {reach.before, reach.after}) {
      count(size.width, side, true);
      count(side, size.height, true);
    }
  }
  return failed ? failed : reportSize(most, pBufferSize);
}

}  // namespace
}  // namespace kel::features

KelResult keliHarrisCorner_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                   KelDiffFilterType filterType, KelMaskCode filterMask, int avgWndSize, float k,
                                   float scale, KelBorderKind borderType, float borderValue, uint8_t* pBuffer) {
  return kel::features::harrisCorner<float>(
      {{pSrc, srcStep}, roiSize, filterType, filterMask, avgWndSize, borderType, borderValue, pBuffer}, {pDst, dstStep},
      k, scale);
}
KelResult keliHarrisCorner_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                     KelDiffFilterType filterType, KelMaskCode filterMask, int avgWndSize, float k,
                                     float scale, KelBorderKind borderType, uint8_t borderValue, uint8_t* pBuffer) {
  return kel::features::harrisCorner<uint8_t>(
      {{pSrc, srcStep}, roiSize, filterType, filterMask, avgWndSize, borderType, borderValue, pBuffer}, {pDst, dstStep},
      k, scale);
}
KelResult keliHarrisCornerGetBufferSize(KelSize roiSize, KelMaskCode filterMask, int avgWndSize, KelDataKind dataType,
                                        int numChannels, int* pBufferSize) {
  return kel::features::reportBufferSize(roiSize, filterMask, avgWndSize, dataType, numChannels, pBufferSize);
}

/*
 * Copies a region of unsigned pixels and puts a given value in place of those strictly beyond a
 * threshold. One template does the work for 8 and 16 bits. The kernels pass it their arguments
 * unchecked, with the direction as a flag; the ThresholdAbove functions check theirs first and
 * replace what lies above.
 */
#include "core/threshold.h"

#include "core/simd.h"

namespace kel {
namespace {

template <class T>
void thresholdRegion(Rows<const T> src, Rows<T> dst, KelSize size, T threshold, T value, bool above) {
  // Where x is not beyond t, the larger (or smaller) of both is t. One rule serves both directions:
  // the highest bits of x - t cannot be used, since the pixels are unsigned.
  const auto replace = [=](auto x, auto t, auto v) {
    // With t = 100 and above set, x = 100 gives the maximum 100, equal to t, and stays; x = 101
    // gives 101 and becomes v.
    const auto kept = above ? maximum(x, t) == t : minimum(x, t) == t;
    return select(kept, x, v);
  };
  constexpr int step = laneCount<T>;
  for (int y = 0; y < size.height; ++y) {
    const auto* s = src[y];
    auto* d = dst[y];
    int x = 0;
    for (; x <= size.width - step; x += step) {
      store(d + x, replace(load<Lanes<T>>(s + x), spread(threshold), spread(value)));
    }
    // Fewer pixels than a vector holds: of 20 bytes in a row, 16 are done by now and 4 remain.
    // Equal to the threshold stays here too.
    for (; x < size.width; ++x) {
      const T pixel = s[x];
      d[x] = (above ? pixel > threshold : pixel < threshold) ? value : pixel;
    }
  }
}

template <class T> KelResult thresholdAbove(Rows<const T> src, Rows<T> dst, KelSize size, T threshold, T value) {
  // The order decides which error several bad arguments give: pointers, then size, then steps.
  if (!src || !dst) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (src.step() < 1 || dst.step() < 1) return kelErrStep;
  thresholdRegion<T>(src, dst, size, threshold, value, true);
  return kelOk;
}

}  // namespace

void ThresholdValueKernel_8u_C1R(Rows<const uint8_t> src, Rows<uint8_t> dst, KelSize size, uint8_t threshold,
                                 uint8_t value, bool above) {
  thresholdRegion<uint8_t>(src, dst, size, threshold, value, above);
}
void ThresholdValueKernel_16u_C1R(Rows<const uint16_t> src, Rows<uint16_t> dst, KelSize size, uint16_t threshold,
                                  uint16_t value, bool above) {
  thresholdRegion<uint16_t>(src, dst, size, threshold, value, above);
}

KelResult ThresholdAbove_8u_C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep, KelSize size,
                                uint8_t threshold, uint8_t value) {
  return thresholdAbove<uint8_t>({pSrc, srcStep}, {pDst, dstStep}, size, threshold, value);
}
KelResult ThresholdAbove_16u_C1R(const uint16_t* pSrc, int32_t srcStep, uint16_t* pDst, int32_t dstStep, KelSize size,
                                 uint16_t threshold, uint16_t value) {
  return thresholdAbove<uint16_t>({pSrc, srcStep}, {pDst, dstStep}, size, threshold, value);
}

}  // namespace kel

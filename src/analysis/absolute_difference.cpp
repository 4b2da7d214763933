// |a - b|, element by element.
//
// Plain loops keep their meaning when a destination of floats overlaps a source: every difference is formed from
// what is there at its turn. Without overlap the compiler works on whole vectors, and takes three quarters of the time
// with four of them in each turn.
#include "core/check.h"
#include "core/numbers.h"
#include "core/simd.h"
#include "kelcv/analysis.h"

namespace kel::analysis {
namespace {

template <class T> T difference(T a, T b) { return T(a > b ? a - b : b - a); }

// -e first, so that a NaN difference stays the NaN it was.
float difference(float a, float b) {
  const float e = a - b;
  return -e > e ? -e : e;
}

template <class T, int Channels>
KelResult absoluteDifference(Rows<const T> a, Rows<const T> b, Rows<T> out, KelSize size) {
  const int64_t width = int64_t(size.width) * Channels;
  if (const KelResult failed = checkImages(width, size.height, a, b, out)) return failed;
  for (int64_t y = 0; y < size.height; ++y) {
    const auto *p = a[y], *q = b[y];
    auto* o = out[y];
#pragma GCC unroll 4
    for (int64_t x = 0; x < width; ++x) o[x] = difference(T(p[x]), T(q[x]));
  }
  return kelOk;
}

template <class T> KelResult differenceToConstant(Rows<const T> a, T value, Rows<T> out, KelSize size) {
  if (const KelResult failed = checkImages(size.width, size.height, a, out)) return failed;
  for (int64_t y = 0; y < size.height; ++y) {
    const auto* p = a[y];
    auto* o = out[y];
    int64_t x = 0;
    if constexpr (std::is_integral_v<T>) {
      // Four loads before four stores take three quarters of the time of one after the other.
      constexpr int lanes = laneCount<T>;
      const Lanes<T> v = spread(value);
      for (; x + 4 * lanes <= size.width; x += 4 * lanes) {
        Lanes<T> pixels[4];
        for (int i = 0; i < 4; ++i) pixels[i] = load<Lanes<T>>(p + x + i * lanes);
        for (int i = 0; i < 4; ++i) store(o + x + i * lanes, maximum(pixels[i], v) - minimum(pixels[i], v));
      }
    }
#pragma GCC unroll 4
    for (; x < size.width; ++x) o[x] = difference(T(p[x]), value);
  }
  return kelOk;
}

}  // namespace
}  // namespace kel::analysis

using namespace kel;
using namespace kel::analysis;

KelResult keliAbsDiff_8u_C1R(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step, uint8_t* pDst,
                             int dstStep, KelSize roiSize) {
  return absoluteDifference<uint8_t, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pDst, dstStep}, roiSize);
}
KelResult keliAbsDiff_8u_C3R(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step, uint8_t* pDst,
                             int dstStep, KelSize roiSize) {
  return absoluteDifference<uint8_t, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pDst, dstStep}, roiSize);
}
KelResult keliAbsDiff_16u_C1R(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step, uint16_t* pDst,
                              int dstStep, KelSize roiSize) {
  return absoluteDifference<uint16_t, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pDst, dstStep}, roiSize);
}
KelResult keliAbsDiff_32f_C1R(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step, float* pDst,
                              int dstStep, KelSize roiSize) {
  return absoluteDifference<float, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pDst, dstStep}, roiSize);
}
KelResult keliAbsDiffC_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                              int value) {
  return differenceToConstant<uint8_t>({pSrc, srcStep}, saturate<uint8_t>(value), {pDst, dstStep}, roiSize);
}
KelResult keliAbsDiffC_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep, KelSize roiSize,
                               int value) {
  return differenceToConstant<uint16_t>({pSrc, srcStep}, saturate<uint16_t>(value), {pDst, dstStep}, roiSize);
}
KelResult keliAbsDiffC_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize, float value) {
  return differenceToConstant<float>({pSrc, srcStep}, value, {pDst, dstStep}, roiSize);
}

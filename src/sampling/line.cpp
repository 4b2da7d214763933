// The pixels on a straight line between two points.
#include <cstdlib>
#include <initializer_list>

#include "core/check.h"
#include "core/memory.h"
#include "kelcv/sampling.h"

namespace kel::sampling {
namespace {

// Copies the pixels on a straight line between two points, both included, one after the other into
// `dst`, which must have room for max(|dx|, |dy|) + 1 of them. Each entry point only settles pixel
// type and channels; `sampleLine` checks the arguments and then walks the line with integers
// alone. Since both ends must lie in the image, every pixel between them does too, and the walk
// needs no further checks.
template <int Channels, class T>
KelResult sampleLine(Rows<const T> src, KelSize size, T* dst, KelPoint from, KelPoint to) {
  if (!src || !dst) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (const KelResult failed = checkSteps(int64_t(size.width) * Channels, src)) return failed;
  for (const KelPoint p : {from, to}) {
    if (p.x < 0 || p.y < 0 || p.x >= size.width || p.y >= size.height) return kelErrOutOfRange;
  }

  using Place = Pixel<Channels * sizeof(T)>;
  // A pixel is moved as one block of bytes, whatever its channels: three floats are 12 bytes.
  auto* out = reinterpret_cast<Place*>(dst);
  const int64_t dx = std::abs(to.x - from.x), dy = std::abs(to.y - from.y);
  const int right = to.x < from.x ? -1 : 1, down = to.y < from.y ? -1 : 1;
  const bool steep = dx <= dy;  // a diagonal line goes down
  const int64_t length = steep ? dy : dx, drift = steep ? dx : dy;

  int64_t x = from.x, y = from.y;
  // From (0, 0) to (5, 2), `error` starts at 5 and goes to 1, 7, 3, 9, 5, which gives y = 0, 0, 1,
  // 1, 2, 2. If both points are the same, the length is 0 and one pixel is written.
  for (int64_t i = 0, error = length; i <= length; ++i) {
    *out++ = reinterpret_cast<const Place*>(src[y])[x];
    error -= 2 * drift;
    // Because of this the direction matters: (0, 0) to (2, 1) passes through (1, 0), but the way
    // back through (1, 1).
    const bool aside = error < 0;  // halfway, the line stays where it is
    if (aside) error += 2 * length;
    if (steep || aside) y += down;
    if (!steep || aside) x += right;
  }
  return kelOk;
}

}  // namespace
}  // namespace kel::sampling

using namespace kel;
using namespace kel::sampling;

KelResult keliSampleLine_8u_C1R(const uint8_t* pSrc, int srcStep, KelSize roiSize, uint8_t* pDst, KelPoint pt1,
                                KelPoint pt2) {
  return sampleLine<1>(Rows(pSrc, srcStep), roiSize, pDst, pt1, pt2);
}
KelResult keliSampleLine_8u_C3R(const uint8_t* pSrc, int srcStep, KelSize roiSize, uint8_t* pDst, KelPoint pt1,
                                KelPoint pt2) {
  return sampleLine<3>(Rows(pSrc, srcStep), roiSize, pDst, pt1, pt2);
}
KelResult keliSampleLine_16u_C1R(const uint16_t* pSrc, int srcStep, KelSize roiSize, uint16_t* pDst, KelPoint pt1,
                                 KelPoint pt2) {
  return sampleLine<1>(Rows(pSrc, srcStep), roiSize, pDst, pt1, pt2);
}
KelResult keliSampleLine_16u_C3R(const uint16_t* pSrc, int srcStep, KelSize roiSize, uint16_t* pDst, KelPoint pt1,
                                 KelPoint pt2) {
  return sampleLine<3>(Rows(pSrc, srcStep), roiSize, pDst, pt1, pt2);
}
KelResult keliSampleLine_32f_C1R(const float* pSrc, int srcStep, KelSize roiSize, float* pDst, KelPoint pt1,
                                 KelPoint pt2) {
  return sampleLine<1>(Rows(pSrc, srcStep), roiSize, pDst, pt1, pt2);
}
KelResult keliSampleLine_32f_C3R(const float* pSrc, int srcStep, KelSize roiSize, float* pDst, KelPoint pt1,
                                 KelPoint pt2) {
  return sampleLine<3>(Rows(pSrc, srcStep), roiSize, pDst, pt1, pt2);
}

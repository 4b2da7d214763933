// Local extrema: pixels that no neighbour exceeds, above zero, or falls below, at zero and below.
#include <bit>
#include <limits>

#include "core/buffer_size.h"
#include "core/check.h"
#include "core/simd.h"
#include "kelcv/features.h"

namespace kel::features {
namespace {

// Floats may differ by the smallest normal number and count as equal.
auto isEqual(Floats a, Floats b) { return absolute(a - b) <= std::numeric_limits<float>::min(); }
// For floats this overload is preferred to the template below, so single pixels at the end of a
// row get the same tolerance as vectors.
auto isEqual(float a, float b) { return absolute(a - b) <= std::numeric_limits<float>::min(); }
template <class V> auto isEqual(V a, V b) { return a == b; }

// Is this pixel a peak? Of vectors: which of these four are? The rows are those above, here and below.
template <class V, class T> auto isPeak(Anywhere<const T>* const (&rows)[3], int64_t x, T threshold, bool diagonals) {
  // Reads one value or four, depending on V, from index i onwards. Since x - 1 and x + 1 are read
  // too, x must not touch the edge of the image.
  const auto at = [&](int row, int64_t i) { return load<V>(rows[row] + i); };
  const auto largest = [](V a, V b) { return a > b ? a : b; };
  const auto smallest = [](V a, V b) { return a < b ? a : b; };
  const V pixel = at(1, x), left = at(1, x - 1), right = at(1, x + 1), above = at(0, x), below = at(2, x);
  V most = largest(largest(pixel, largest(left, right)), largest(above, below));
  V least = smallest(smallest(pixel, smallest(left, right)), smallest(above, below));
  if (diagonals) {
    const V a = at(0, x - 1), b = at(0, x + 1), c = at(2, x - 1), d = at(2, x + 1);
    most = largest(most, largest(largest(a, b), largest(c, d)));
    least = smallest(least, smallest(smallest(a, b), smallest(c, d)));
  }
  // Pixels above zero are held against the maximum, others against the minimum. With a threshold
  // of 6, a pixel of -7 among neighbours of -7 and more is a peak. The pixel takes part in both
  // extremes, so equal neighbours do not rule it out and each pixel of a plateau can be found. The
  // single & works for vectors as well as for bool.
  const auto isHigh = absolute(pixel) > threshold, isExtreme = isEqual(pixel, pixel > 0 ? most : least);
  return isHigh & isExtreme;
}

template <class T>
KelResult findPeaks(Rows<const T> source, KelSize size, T threshold, KelPoint* peaks, int most, int* pCount,
                    KelNormKind norm, int margin, uint8_t* buffer) {
  if (!source || !peaks || !pCount || !buffer) return kelErrNullPtr;
  if (isEmpty(size) || most < 1 || margin < 1) return kelErrSize;
  // A margin of at least 1 keeps all neighbours inside the image. Exactly half is accepted and
  // leaves nothing to search: width 4 with margin 2 runs from 2 to 2.
  if (float(margin) > float(size.width) * 0.5f || float(margin) > float(size.height) * 0.5f) return kelErrSize;
  if (const KelResult failed = checkSteps(size.width, source)) return failed;
  if (norm != kelNormInf && norm != kelNormL1) return kelErrBadArg;

  using V = Lanes<T>;
  int32_t count = 0;
  // Rows go from top to bottom and pixels from left to right, so a full list holds the first peaks
  // in that order, not the strongest.
  for (int32_t y = margin; y < size.height - margin && count < most; ++y) {
    Anywhere<const T>* const rows[] = {source[y - 1], source[y], source[y + 1]};
    const auto add = [&](int64_t x) {
      // The loop over rows tests the count only between rows, so this test is what keeps a row
      // with many peaks from writing past the end of the list.
      if (count < most) peaks[count++] = {int32_t(x), y};
    };
    const int64_t end = int64_t(size.width) - margin;
    int64_t x = margin;
    // The farthest read is the right neighbour of the fourth pixel, x + 4. That is at most end,
    // which still lies in the row because the margin is at least 1.
    for (; x + 4 <= end; x += 4) {
      // Where none of the four exceeds the threshold, the neighbours need not be loaded.
      if (signBits(absolute(load<V>(rows[1] + x)) > threshold) == 0) continue;
      const auto found = isPeak<V>(rows, x, threshold, norm == kelNormInf);
      // Each of the four pixels has four bits in the mask, of which one is kept. 0x1010 has bits 4
      // and 12 set, which gives pixels 1 and 3; bits & (bits - 1) clears the lowest after each
      // turn.
      for (int bits = signBits(found) & 0x1111; bits; bits &= bits - 1) add(x + std::countr_zero(uint32_t(bits)) / 4);
    }
    // Up to three pixels remain, tested singly by the same rule.
    for (; x < end; ++x) {
      if (isPeak<T>(rows, x, threshold, norm == kelNormInf)) add(x);
    }
  }
  *pCount = count;
  return kelOk;
}

// Callers allocate by this number, so it is fixed, whatever is used.
KelResult reportPeaksBufferSize(int width, int* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  if (width < 1) return kelErrSize;
  // Computed in 64 bits, so that a large width cannot overflow before the size is reported. Width
  // 100 gives 3264, rounded up to 3328, plus 32 makes 3360.
  return reportSize(roundUp(32 * int64_t(width) + 64, 128) + 32, pBufferSize);
}

}  // namespace
}  // namespace kel::features

using namespace kel;
using namespace kel::features;

KelResult keliFindPeaks3x3_32f_C1R(const float* pSrc, int srcStep, KelSize roiSize, float threshold, KelPoint* pPeak,
                                   int maxPeakCount, int* pPeakCount, KelNormKind norm, int border, uint8_t* pBuffer) {
  return findPeaks(Rows(pSrc, srcStep), roiSize, threshold, pPeak, maxPeakCount, pPeakCount, norm, border, pBuffer);
}
KelResult keliFindPeaks3x3_32s_C1R(const int32_t* pSrc, int srcStep, KelSize roiSize, int threshold, KelPoint* pPeak,
                                   int maxPeakCount, int* pPeakCount, KelNormKind norm, int border, uint8_t* pBuffer) {
  return findPeaks(Rows(pSrc, srcStep), roiSize, threshold, pPeak, maxPeakCount, pPeakCount, norm, border, pBuffer);
}
KelResult keliFindPeaks3x3GetBufferSize_32f_C1R(int roiWidth, int* pBufferSize) {
  return reportPeaksBufferSize(roiWidth, pBufferSize);
}
KelResult keliFindPeaks3x3GetBufferSize_32s_C1R(int roiWidth, int* pBufferSize) {
  return reportPeaksBufferSize(roiWidth, pBufferSize);
}

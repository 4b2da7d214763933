// Edges of an image, by way of its Sobel or Scharr derivatives, which exist for two rows at a time.
#include "core/buffer_size.h"
#include "core/numbers.h"
#include "features/canny/canny_edges.h"
#include "filters/derivatives/derivative_rows.h"
#include "kelcv/features.h"

namespace kel::features {
namespace {

struct Request {
  Rows<const uint8_t> source;
  Rows<uint8_t> out;
  KelSize size;
  KelBorderKind border;
  uint8_t borderValue;
  float low, high;
  uint8_t* buffer;
};

// Part of the promised bits: in images of up to three rows the boundaries between the directions lie where the
// arctangent puts them. A few long gradients are that close to one.
Direction directionByAngle(int16_t dx, int16_t dy) {
  float angle = float(std::atan2(double(dy), double(dx)));
  if (angle < 0) angle += 3.14159274f;
  if (angle < 0.392699093f) return Direction::across;
  if (angle <= 1.17809725f) return Direction::downRight;
  if (angle < 1.96349549f) return Direction::down;
  if (angle <= 2.74889374f) return Direction::downLeft;
  return Direction::across;
}

template <class Filter, class M, class Measure> void deriveAndFindEdges(const Request& r, M high, Measure measure) {
  const KelSizeL size{r.size.width, r.size.height};
  Scratch scratch(r.buffer);
  const int64_t pitch = roundUp(size.width, 8);
  int16_t* const kept = scratch.take<int16_t>(4 * pitch);
  uint8_t* const borderRow = scratch.take<uint8_t>(size.width + 2 * Filter::radius, 1);

  filters::RowPieces<uint8_t, Filter::radius> piece(r.source, r.size, r.border, r.borderValue, borderRow);
  piece.next();
  const auto gradientsOf = [&](int64_t y) {
    int16_t *const dx = kept + y % 2 * 2 * pitch, *const dy = dx + pitch;
    do {
      filters::derivatives<Filter, 1, true>(piece, Rows(dx, 0), Rows(dy, 0));
    } while (piece.next() && piece.y == y);
    return RowGradients<int16_t>{anywhere<const int16_t>(dx), anywhere<const int16_t>(dy)};
  };
  const bool byAngle = size.height <= 3;
  const EdgeRules<M, int16_t> rules{high, float(high), byAngle ? directionByAngle : directionOf<float, int16_t>,
                                    byAngle ? 0 : size.height};
  findEdges(size, r.out, scratch, rules, gradientsOf, measure);
}

// The largest integer whose root, as a float, is not above the threshold. No Sobel gradient is 2048 long.
int32_t squaredThreshold(float threshold) {
  threshold = std::min(2048.0f, threshold);
  const int32_t square = truncateToInt(double(threshold) * threshold);
  return std::sqrt(float(square + 1)) > threshold ? square : square + 1;
}

// Integers do for lengths wherever they keep the order: for sums, and for squares whose roots are all different.
template <class Filter> void findEdges(const Request& r, KelGradientNorm norm) {
  using Gradients = RowGradients<int16_t>;
  const int64_t width = r.size.width;
  const auto withIntegers = [&](auto* measure, int32_t low, int32_t high) {
    deriveAndFindEdges<Filter>(r, high, [=](Gradients row, int32_t* lengths) { measure(row, width, low, lengths); });
  };
  if (norm == kelGradientNormL1) {
    withIntegers(addLengths, integerThreshold(r.low), integerThreshold(r.high));
  } else if constexpr (std::is_same_v<Filter, filters::Sobel3>) {
    withIntegers(squareLengths, squaredThreshold(r.low), squaredThreshold(r.high));
  } else {
    deriveAndFindEdges<Filter>(r, r.high, [width, low = r.low](Gradients row, float* lengths) {
      const auto [dx, dy] = row;
      for (int64_t x = 0; x < width; ++x) {
        const float a = dx[x], b = dy[x], length = std::sqrt(a * a + b * b);
        lengths[x] = length > low ? length : 0;
      }
    });
  }
}

// Callers allocate by this number, so it is fixed, whatever the search for edges uses.
int64_t bufferSize(KelSize size, KelMaskCode mask) {
  const int64_t taps = mask == kelMask3x3 ? 3 : 5;
  const int64_t width = size.width + taps - 1, cells = (size.height + taps - 1) * width;
  const int64_t copy = std::min(size.width, size.height) < taps ? roundUp(cells, 32) : 0;
  return roundUp(16 * width, 32) + roundUp(cells, 32) + roundUp(4 * cells, 32) + copy + 64;
}

KelResult cannyBorder(const Request& r, KelDiffFilterType filter, KelMaskCode mask, KelGradientNorm norm) {
  if (mask != kelMask3x3 && (mask != kelMask5x5 || filter == kelDiffFilterScharr)) return kelErrMaskSize;
  if (!r.source || !r.out || !r.buffer) return kelErrNullPtr;
  if (isEmpty(r.size)) return kelErrSize;
  if (filter != kelDiffFilterSobel && filter != kelDiffFilterScharr) return kelErrBadArg;
  if (norm != kelGradientNormL1 && norm != kelGradientNormL2) return kelErrBadArg;
  if (r.low < 0 || r.low > r.high) return kelErrBadArg;
  if (!isFilterBorder(r.border) || kindOf(r.border) == kelBorderMirror) return kelErrBorder;
  if (bufferSize(r.size, mask) > INT32_MAX) return kelErrSizeTooLarge;

  // Only small images are particular about the step.
  const int taps = mask == kelMask3x3 ? 3 : 5;
  const bool made = (r.border & kelBorderInMem) != kelBorderInMem;
  const bool small = r.size.height <= 3 || (made && std::min(r.size.width, r.size.height) < taps);
  if (small && r.source.step() < 1) return kelErrStep;

  if (mask == kelMask5x5)
    findEdges<filters::Sobel5>(r, norm);
  else if (filter == kelDiffFilterScharr)
    findEdges<filters::Scharr3>(r, norm);
  else
    findEdges<filters::Sobel3>(r, norm);
  return kelOk;
}

}  // namespace
}  // namespace kel::features

using namespace kel;
using namespace kel::features;

// A size beyond 2^31-1 wraps; the detector refuses such regions.
KelResult keliCannyBorderGetSize(KelSize roiSize, KelDiffFilterType, KelMaskCode mask, int, int* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  if (isEmpty(roiSize)) return kelErrSize;
  if (mask != kelMask3x3 && mask != kelMask5x5) return kelErrMaskSize;
  *pBufferSize = int32_t(bufferSize(roiSize, mask));
  return kelOk;
}

KelResult keliCannyBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                 KelDiffFilterType filterType, KelMaskCode mask, KelBorderKind borderType,
                                 uint8_t borderValue, float lowThreshold, float highThreshold, KelGradientNorm norm,
                                 uint8_t* pBuffer) {
  return cannyBorder(
      {{pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, borderValue, lowThreshold, highThreshold, pBuffer},
      filterType, mask, norm);
}

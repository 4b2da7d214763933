#include "filters/derivatives/derivatives.h"

#include "core/buffer_size.h"
#include "filters/derivatives/derivative_rows.h"
#include "filters/pipeline/pipeline_sizes.h"

namespace kel::filters {
namespace {

// --- Bytes: exact, in whatever order ---

template <class Filter, int X>
void filterRegion(Rows<const uint8_t> source, Rows<int16_t> out, KelSize region, KelBorderKind border, uint8_t value,
                  uint8_t* buffer) {
  for (RowPieces<uint8_t, Filter::radius> piece(source, region, border, value, buffer); piece.next();) {
    derivatives<Filter, X, X == 0>(piece, out, out);
  }
}

// --- Floats: every result is promised to the bit, and the order of its sums depends on its place ---
//
// Inside the region columns come first, as in derivatives(). Rows come first at its frame, where the border
// rule makes some of the pixels, in all of a small region, and where the source's step is short or negative;
// also when the results overwrite the source.

// The mean of slopes along rows has an order of its own at the frame. For 5x5 there are even two: one for the
// columns that fill groups of four, and one for the last few.
template <class V> V frameMean(Sobel3, const V* c, bool) { return ((c[0] + c[0]) + c[-1]) + c[1]; }
template <class V> V frameMean(Scharr3, const V* c, bool) { return Scharr3::mean(c); }
template <class V> V frameMean(Prewitt3, const V* c, bool) { return Prewitt3::mean(c); }
template <class V> V frameMean(Sobel5, const V* c, bool inGroup) {
  return inGroup ? (c[0] * 6 + c[2]) + ((c[-1] + c[1]) * 4 + c[-2]) : (c[0] * 6 + (c[-1] + c[1]) * 4) + (c[-2] + c[2]);
}

template <class Filter, int X>
void derivativesRowsFirst(const RowPieces<float, Filter::radius>& piece, Rows<float> out, bool atFrame,
                          int64_t grouped) {
  constexpr int r = Filter::radius;
  const auto output = [&]<class V>(int64_t x, V) {
    V row[2 * r + 1];
    for (int k = 0; k <= 2 * r; ++k) {
      V pixel[2 * r + 1];
      for (int i = 0; i <= 2 * r; ++i) pixel[i] = pixels<V>(piece.row[k] + x + i - r);
      row[k] = X == 0 ? Filter::mean(pixel + r) : Filter::slope(pixel + r, X);
    }
    V result;
    if constexpr (X == 0) {
      result = Filter::slope(row + r, 1);
    } else {
      result = atFrame ? frameMean(Filter(), row + r, x < grouped) : Filter::mean(row + r);
    }
    put(out[piece.y] + piece.x + x, result);
  };
  int64_t x = 0;
  for (; x + 4 <= grouped && x + 4 <= piece.width; x += 4) output(x, Floats{});
  for (; x < piece.width; ++x) output(x, float{});
}

template <class Filter, int X>
void filterRegion(Rows<const float> source, Rows<float> out, KelSize region, KelBorderKind border, float value,
                  uint8_t* buffer) {
  constexpr int r = Filter::radius;
  const bool inPlace = source.first() == out.first();
  const bool small = (border & kelBorderInMem) != kelBorderInMem && std::min(region.width, region.height) < 2 * r;

  for (RowPieces<float, r> piece(source, region, border, value, buffer, inPlace); piece.next();) {
    const bool wholeRow = small || piece.rowsMade;
    const bool atFrame = wholeRow || piece.columnsMade || source.step() < 16;
    if (atFrame || inPlace) {
      const int64_t grouped = wholeRow ? (region.width & ~3) - piece.x : piece.width & ~3;
      derivativesRowsFirst<Filter, X>(piece, out, atFrame, grouped);
    } else {
      derivatives<Filter, X, X == 0>(piece, out, out);
    }
  }
}

// --- Diagonals: two pixels, of any type ---

template <int X, class T>
void subtractDiagonal(Rows<const T> source, Rows<DerivativeOf<T>> out, KelSize region, KelBorderKind border, T value,
                      uint8_t* buffer) {
  const bool inPlace = static_cast<const void*>(source.first()) == out.first();
  for (RowPieces<T, 1> piece(source, region, border, value, buffer, inPlace); piece.next();) {
    auto* const to = out[piece.y] + piece.x;
    const auto *above = piece.row[0] + X, *here = piece.row[1];
    for (int64_t x = 0; x < piece.width; ++x) to[x] = DerivativeOf<T>(here[x] - above[x]);
  }
}

}  // namespace

template <Derivative Kind, int X, class T>
KelResult derivativeBorder(const T* src, int32_t srcStep, DerivativeOf<T>* dst, int32_t dstStep, KelSize region,
                           KelMaskCode mask, KelBorderKind border, T borderValue, uint8_t* buffer) {
  const Rows<const T> source(src, srcStep);
  const Rows<DerivativeOf<T>> out(dst, dstStep);
  const bool large = mask == kelMask5x5 && (Kind == Derivative::Sobel || Kind == Derivative::SecondSobel);
  if (!source || !out || !buffer) return kelErrNullPtr;
  if (isEmpty(region)) return kelErrSize;
  if (source.splitsElements() || out.splitsElements()) return kelErrStepMultiple;
  if (mask != kelMask3x3 && !large) return kelErrMaskSize;
  if (!isFilterBorder(border)) return kelErrBorder;

  const auto run = [&]<class Filter>(Filter) {
    filterRegion<Filter, X>(source, out, region, border, borderValue, buffer);
  };
  if constexpr (Kind == Derivative::Diagonal)
    subtractDiagonal<X>(source, out, region, border, borderValue, buffer);
  else if constexpr (Kind == Derivative::Scharr)
    run(Scharr3());
  else if constexpr (Kind == Derivative::Prewitt)
    run(Prewitt3());
  else if constexpr (Kind == Derivative::Sobel)
    large ? run(Sobel5()) : run(Sobel3());
  else
    large ? run(SecondSobel5<X>()) : run(SecondSobel3<X>());
  return kelOk;
}

#define INSTANTIATE(kind, x)                                                                                    \
  template decltype(derivativeBorder<Derivative::kind, x, float>) derivativeBorder<Derivative::kind, x, float>; \
  template decltype(derivativeBorder<Derivative::kind, x, uint8_t>) derivativeBorder<Derivative::kind, x, uint8_t>;
INSTANTIATE(Sobel, 1)
INSTANTIATE(Sobel, -1)
INSTANTIATE(Sobel, 0)
INSTANTIATE(Scharr, 1)
INSTANTIATE(Scharr, 0)
INSTANTIATE(Prewitt, -1)
INSTANTIATE(Prewitt, 0)
INSTANTIATE(SecondSobel, 1)
INSTANTIATE(SecondSobel, 0)
INSTANTIATE(Diagonal, -1)
INSTANTIATE(Diagonal, 1)
#undef INSTANTIATE

// --- Size queries: callers allocate by these numbers, so they are fixed, whatever the filters use ---

KelResult FilterDerivBorderGetBufferSize(KelSize region, KelMaskCode mask, KelDataKind srcType, KelDataKind dstType,
                                         int32_t channels, int* size) {
  if (!size) return kelErrNullPtr;
  if (isEmpty(region)) return kelErrSize;
  if (mask != kelMask3x3 && mask != kelMask5x5) return kelErrMaskSize;
  const bool floats = srcType == kelType32f && dstType == kelType32f;
  const bool shorts = srcType == kelType16s && dstType == kelType16s;
  const bool bytes = srcType == kelType8u && dstType == kelType16s;
  if (!floats && !shorts && !bytes) return kelErrDataType;
  if (channels != 1) return kelErrChannels;

  const int64_t radius = mask == kelMask3x3 ? 1 : 2, rows = mask == kelMask3x3 ? 3 : 7;
  const int64_t pixel = floats ? 4 : shorts ? 2 : 1;
  const int64_t width = region.width, height = region.height;
  int64_t bytesNeeded = roundUp(pixel * rows * (std::max(width, height) + 2 * radius), 32);
  if (!bytes) bytesNeeded += 2 * radius * roundUp(4 * width, 32) + roundUp(2 * radius * pixel * (width + height), 32);
  return reportSize(bytesNeeded + 32, size);
}

KelResult FilterDerivBorderGetBufferSizeNo16s(KelSize region, KelMaskCode mask, KelDataKind srcType,
                                              KelDataKind dstType, int32_t channels, int* size) {
  if (srcType == kelType16s) return kelErrDataType;
  return FilterDerivBorderGetBufferSize(region, mask, srcType, dstType, channels, size);
}

KelResult FilterScharrBorderGetBufferSize(KelSize region, KelMaskCode mask, KelDataKind srcType, KelDataKind dstType,
                                          int32_t channels, int* size) {
  if (mask != kelMask3x3) return kelErrMaskSize;
  return FilterDerivBorderGetBufferSize(region, mask, srcType, dstType, channels, size);
}

KelResult GradientVectorGetBufferSize(KelSize region, KelMaskCode mask, KelDataKind type, int32_t channels, int* size) {
  if (!size) return kelErrNullPtr;
  if (isEmpty(region)) return kelErrSize;
  if (mask != kelMask3x3 && mask != kelMask5x5) return kelErrMaskSize;
  const bool shorts = type == kelType16u || type == kelType16s;
  if (type != kelType8u && !shorts && type != kelType32f) return kelErrDataType;
  if (channels != 1 && channels != 3) return kelErrChannels;

  // Callers allocate by this number, so it is fixed, whatever is used: two rows of results, and a strip
  // along the longer side of the region, or all of a small one.
  const int64_t radius = mask == kelMask3x3 ? 1 : 2, pixel = type == kelType8u ? 1 : shorts ? 2 : 4;
  const int64_t longSide = std::max(region.width, region.height), shortSide = std::min(region.width, region.height);
  const int64_t strip = shortSide < 4 * radius ? shortSide : radius;
  const int64_t results = int64_t(region.width) * (type == kelType8u ? 4 : 8);
  return reportSize(results + (longSide + 2 * radius) * channels * (strip + 2 * radius) * pixel, size);
}

}  // namespace kel::filters

// Eigenvalues and eigenvectors of the matrix that the products of a pixel's derivatives form, averaged over a window:
//
//   a b     a = mean of dx*dx
//   b c     b = mean of dx*dy, c = mean of dy*dy
#include <cmath>
#include <initializer_list>

#include "core/border.h"
#include "core/buffer_size.h"
#include "core/check.h"
#include "core/rows.h"
#include "core/scratch.h"
#include "core/simd.h"
#include "features/corners/gradient_products.h"
#include "filters/derivatives/derivatives.h"
#include "filters/fixed/mean.h"
#include "kelcv/features.h"

namespace kel::features {
namespace {

// The source begins at the region's first pixel, and its step counts bytes. The buffer is working
// memory that forMeans() cuts into planes.
template <class T> struct Request {
  Rows<const T> source;
  KelSize size;
  KelEigenKernelType kernel;
  int aperture, window;
  KelBorderKind border;
  T borderValue;
  uint8_t* buffer;
};

// Takes every side but 3 for 5, so the sides must have been checked before.
constexpr KelMaskCode maskOf(int side) { return side == 3 ? kelMask3x3 : kelMask5x5; }

// Brings the derivatives' sizes close to those of the image, whose white is 255.
float scaleOf(int aperture, KelEigenKernelType kernel) {
  // The shift gives 255 * 16 = 4080 for an aperture of 3 and 255 * 256 = 65280 for 5. The factor
  // is applied to the means of the products, not to the derivatives themselves.
  const float scale = 1.0f / float(255 << (2 * aperture - 2));
  return kernel == kelEigenKernelScharr ? scale * 0.6125f : scale;
}

// Runs before anything is written, and the first failure decides the result: the buffer comes
// before the images, and those before the options. valuesOfPixel widens the rows of the output
// that are checked.
template <class T> KelResult check(const Request<T>& r, Rows<float> out, int64_t valuesOfPixel) {
  if (!r.buffer) return kelErrNullPtr;
  const int64_t width = r.size.width;
  if (const KelResult failed = checkImages(r.size, Sized{r.source, width}, Sized{out, valuesOfPixel * width}))
    return failed;
  if (r.kernel < kelEigenKernelSobel || r.kernel > kelEigenKernelSobelNegX) return kelErrBadArg;
  if (r.aperture != 3 && (r.aperture != 5 || r.kernel == kelEigenKernelScharr)) return kelErrSize;
  if (r.window != 3 && r.window != 5) return kelErrSize;
  return isFilterBorder(r.border) ? kelOk : kelErrBorder;
}

// Calls use(y, a, b, c) for every row of the region, with the means of its pixels.
template <class T, class Use> void forMeans(const Request<T>& r, Use use) {
  using D = filters::DerivativeOf<T>;
  using filters::Derivative, filters::derivativeBorder;
  // Rows of the planes start at multiples of 16 elements, so a width of 100 has a pitch of 112.
  // The 12 elements behind each row hold no results.
  const int64_t pitch = roundUp(r.size.width, 16), pixels = pitch * r.size.height;
  Scratch scratch(r.buffer);
  D* const dx = scratch.take<D>(2 * pixels, 32);
  D* const dy = dx + pixels;
  float* const a = scratch.take<float>(3 * pixels, 32);
  float *const b = a + pixels, *const c = b + pixels;
  // Behind the planes begins what the filters use for themselves. They run one after another, so
  // they can share it, and reportBufferSize() adds only the larger of their needs.
  uint8_t* const rest = scratch.take<uint8_t>(0);

  const auto derive = [&](auto* filter, D* to) {
    filter(r.source.first(), int32_t(r.source.step()), to, int32_t(pitch * int64_t(sizeof(D))), r.size,
           maskOf(r.aperture), r.border, r.borderValue, rest);
  };
  const bool scharr = r.kernel == kelEigenKernelScharr;
  // Sobel and SobelNegX differ only here, in the variant of the filter for dx; dy is the same for
  // both.
  derive(scharr                            ? derivativeBorder<Derivative::Scharr, 1, T>
         : r.kernel == kelEigenKernelSobel ? derivativeBorder<Derivative::Sobel, -1, T>
                                           : derivativeBorder<Derivative::Sobel, 1, T>,
         dx);
  derive(scharr ? derivativeBorder<Derivative::Scharr, 0, T> : derivativeBorder<Derivative::Sobel, 0, T>, dy);

  for (int64_t i = 0; i < pixels; i += pitch) multiplyDerivatives(dx + i, dy + i, r.size.width, a + i, b + i, c + i);
  // The derivatives may read pixels around the region, but the planes hold no products for those.
  // With all sides in memory the means therefore mirror the planes at their edges.
  const KelBorderKind border = r.border == kelBorderInMem ? kelBorderMirror : kindOf(r.border);
  for (float* const plane : {a, b, c}) {
    filters::filterMean({plane, 4 * pitch}, {plane, 4 * pitch}, r.size, maskOf(r.window), border, r.borderValue, rest);
  }
  // The planes are finished as a whole before the first use, so results may overwrite the source
  // as long as a single band covers it.
  for (int64_t y = 0; y < r.size.height; ++y) use(y, a + y * pitch, b + y * pitch, c + y * pitch);
}

// The same, band by band: the planes of a band fit the caches, those of a large image don't. Results that overwrite the
// source must wait for all of it.
//
// Bands overlap by as many rows as a result depends on, so that none tells where a band ends. They begin at even rows,
// since the order in which five rows are added changes from row to row.
template <class T, class Use>
void forMeansInBands(const Request<T>& r, Rows<float> out, int64_t valuesOfPixel, Use use) {
  // A 5x5 mask reaches 2 rows, and derivatives and means can each have one: at a cut edge the
  // first 2 rows of derivatives are off, and so the first 4 of means. The margin is the same for
  // 3x3 masks, which need less.
  constexpr int32_t reach = 2, margin = 2 * reach;  // of derivatives, and of the means of their products
  const Border border(r.border);
  const auto [width, height] = r.size;
  const KelSizeL read{width + reach * (border.left + border.right), height + reach * (border.top + border.bottom)};
  const bool overwrites =
      overlap(r.source.from(-reach * border.top, -reach * border.left), read, out, {valuesOfPixel * width, height});
  const int32_t rows = overwrites ? height : 128;
  // With a height of 300 the second band computes rows 124 to 259 and hands on 128 to 255; the
  // third computes 252 to 299 and hands on 256 to 299. An overlap makes it a single band of 300
  // rows.
  for (int32_t first = 0; first < height; first += rows) {
    const int32_t top = std::max(first - margin, 0), end = std::min(first + rows, height);
    Request<T> band = r;
    band.source = r.source.from(top, 0);
    band.size.height = std::min(end + margin, height) - top;
    // Every band starts anew at the same buffer, so `use` has to be done with a row when it
    // returns.
    forMeans(band, [=](int64_t y, const float* a, const float* b, const float* c) {
      if (first <= top + y && top + y < end) use(top + y, a, b, c);
    });
  }
}

// Writes l1, l2, x1, y1, x2, y2 for each of four pixels: the eigenvalues, the larger one first, and their vectors.
// The order of the operations decides the last bits.
void solve(Floats a, Floats b, Floats c, float sign, float* out) {
  // Pixels are flat when the smaller of a and c, or the determinant, is below a thousandth of the
  // larger of a and c. All six values of such a pixel become 0: with a = b = c = 1 the determinant
  // is 0, below 0.001.
  const Floats small = maximum(a, c) * 0.001f;
  const Ints flat = (small > minimum(a, c)) | (small > c * a - b * b);
  const Ints upright = small > absolute(b);

  // With a = c = 2 and b = 1 the root is 2, which gives 3 and 1. The vectors come from (b, l - a):
  // (1, 1) and (1, -1), divided by their length. A negative sign turns only their x.
  const Floats root = squareRoot((a - c) * (a - c) + (b * b) * 4.0f);
  const Floats l1 = (root + (c + a)) * 0.5f, l2 = ((c + a) - root) * 0.5f;
  const Floats x = b * sign, y1 = l1 - a, y2 = l2 - a;
  // The lower bound keeps the division finite where a vector has no length, as when a, b and c are
  // all 0, which does not count as flat.
  const auto inverseLength = [=](Floats y) { return 1.0f / maximum(spread(1.1920929e-7f), squareRoot(y * y + x * x)); };
  const Floats k1 = inverseLength(y1), k2 = inverseLength(y2), zero{}, one = spread(1.0f);
  const auto orZero = [=](Floats v) { return (Floats)((Ints)v & ~flat); };
  const Floats values[] = {
      l1, l2, upright ? zero : x * k1, upright ? one : y1 * k1, upright ? one : x * k2, upright ? zero : y2 * k2};

  // Pairs of values, of pixels 0 and 1 and of 2 and 3.
  Doubles low[3], high[3];
  // As doubles, two floats move as one: low[0] holds l1, l2 of pixels 0 and 1, low[1] their first
  // vectors and low[2] their second.
  for (int i = 0; i < 3; ++i) {
    const Floats first = orZero(values[2 * i]), second = orZero(values[2 * i + 1]);
    low[i] = (Doubles)zipLow(first, second), high[i] = (Doubles)zipHigh(first, second);
  }
  for (const auto& pair : {low, high}) {
    store(out, arrange<0, 2>(pair[0], pair[1]));
    store(out + 4, arrange<0, 3>(pair[2], pair[0]));
    store(out + 8, arrange<1, 3>(pair[1], pair[2]));
    out += 12;
  }
}

template <class T> KelResult findEigenvectors(const Request<T>& r, Rows<float> out) {
  if (const KelResult failed = check(r, out, 6)) return failed;
  const float scale = scaleOf(r.aperture, r.kernel), sign = r.kernel == kelEigenKernelScharr ? 1 : -1;
  const int64_t width = r.size.width;
  const auto four = [=](const float* a, const float* b, const float* c, float* to) {
    solve(load<Floats>(a) * scale, load<Floats>(b) * scale, load<Floats>(c) * scale, sign, to);
  };
  forMeansInBands(r, out, 6, [=](int64_t y, const float* a, const float* b, const float* c) {
    float* const row = out.from(y, 0).first();
    int64_t x = 0;
    for (; x + 4 <= width; x += 4) four(a + x, b + x, c + x, row + 6 * x);
    // Up to three columns are left. With a width of 10, two floats of each plane are copied, the
    // other lanes are 0, and 2 * 24 = 48 bytes go out, so that nothing is written behind the row.
    if (x < width) {
      const size_t left = size_t(width - x);
      float last[3][4] = {}, vectors[24];  // what pads the planes is nobody's mean
      int i = 0;
      for (const float* plane : {a, b, c}) std::memcpy(last[i++], plane + x, left * sizeof(float));
      four(last[0], last[1], last[2], vectors);
      std::memcpy(row + 6 * x, vectors, left * 24);
    }
  });
  return kelOk;
}

// Does without solve(), so no pixel is set to 0 for being flat.
template <class T> KelResult findSmallerEigenvalue(const Request<T>& r, Rows<float> out) {
  if (const KelResult failed = check(r, out, 1)) return failed;
  // Eigenvalues grow in proportion to the matrix, so scaling can wait until the end, along with
  // the half of the formula. For a = c = 2 and b = 1 the bracket is 4 - 2, and half of it the
  // eigenvalue 1.
  const float factor = scaleOf(r.aperture, r.kernel) * 0.5f;
  const int64_t width = r.size.width;
  forMeansInBands(r, out, 1, [=](int64_t y, const float* a, const float* b, const float* c) {
    auto* const row = out[y];
    for (int64_t x = 0; x < width; ++x) {
      const float difference = a[x] - c[x];
      row[x] = ((a[x] + c[x]) - std::sqrt(difference * difference + (b[x] * b[x]) * 4)) * factor;
    }
  });
  return kelOk;
}

// Callers allocate by this number, so it is fixed, whatever is used.
template <class T> KelResult reportBufferSize(KelSize size, int aperture, int window, int* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  if (isEmpty(size) || (aperture != 3 && aperture != 5) || (window != 3 && window != 5)) return kelErrSize;
  constexpr bool bytes = sizeof(T) == 1;
  int32_t derivatives = 0, means = 0;
  KelResult failed = filters::FilterDerivBorderGetBufferSize(size, maskOf(aperture), bytes ? kelType8u : kelType32f,
                                                             bytes ? kelType16s : kelType32f, 1, &derivatives);
  if (!failed) failed = filters::reportMeanBufferSize(size, maskOf(window), &means);
  if (failed) return failed;
  // Two planes of 16-bit derivatives and three of floats take 2 * 2 + 3 * 4 = 16 bytes a pixel,
  // float derivatives 2 * 4 + 12 = 20. For bytes and a region of 100 x 50 that is 16 * 112 * 50 =
  // 89600. The full height is counted, as overwriting the source needs a single band.
  const int64_t planes = (bytes ? 16 : 20) * roundUp(size.width, 16) * size.height;
  return reportSize(std::max(derivatives, means) + planes + 224, pBufferSize);
}

}  // namespace
}  // namespace kel::features

using namespace kel;
using namespace kel::features;

// A row of results takes 24 bytes a pixel, for six floats.
KelResult keliEigenValsVecsBorder_32f_C1R(const float* pSrc, int srcStep, float* pEigenVV, int eigStep, KelSize roiSize,
                                          KelEigenKernelType kernType, int apertureSize, int avgWindow,
                                          KelBorderKind borderType, float borderValue, uint8_t* pBuffer) {
  return findEigenvectors<float>(
      {{pSrc, srcStep}, roiSize, kernType, apertureSize, avgWindow, borderType, borderValue, pBuffer},
      {pEigenVV, eigStep});
}
KelResult keliEigenValsVecsBorder_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pEigenVV, int eigStep,
                                            KelSize roiSize, KelEigenKernelType kernType, int apertureSize,
                                            int avgWindow, KelBorderKind borderType, uint8_t borderValue,
                                            uint8_t* pBuffer) {
  return findEigenvectors<uint8_t>(
      {{pSrc, srcStep}, roiSize, kernType, apertureSize, avgWindow, borderType, borderValue, pBuffer},
      {pEigenVV, eigStep});
}
// Has no border of its own to choose: the outermost pixels are repeated, and the border value 0
// plays no part.
KelResult keliEigenValsVecs_32f_C1R(const float* pSrc, int srcStep, float* pEigenVV, int eigStep, KelSize roiSize,
                                    KelEigenKernelType kernType, int apertureSize, int avgWindow, uint8_t* pBuffer) {
  return findEigenvectors<float>(
      {{pSrc, srcStep}, roiSize, kernType, apertureSize, avgWindow, kelBorderReplicate, 0, pBuffer},
      {pEigenVV, eigStep});
}
KelResult keliEigenValsVecs_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pEigenVV, int eigStep, KelSize roiSize,
                                      KelEigenKernelType kernType, int apertureSize, int avgWindow, uint8_t* pBuffer) {
  return findEigenvectors<uint8_t>(
      {{pSrc, srcStep}, roiSize, kernType, apertureSize, avgWindow, kelBorderReplicate, 0, pBuffer},
      {pEigenVV, eigStep});
}

KelResult keliMinEigenValBorder_32f_C1R(const float* pSrc, int srcStep, float* pMinEigenVal, int minValStep,
                                        KelSize roiSize, KelEigenKernelType kernType, int apertureSize, int avgWindow,
                                        KelBorderKind borderType, float borderValue, uint8_t* pBuffer) {
  return findSmallerEigenvalue<float>(
      {{pSrc, srcStep}, roiSize, kernType, apertureSize, avgWindow, borderType, borderValue, pBuffer},
      {pMinEigenVal, minValStep});
}
KelResult keliMinEigenValBorder_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pMinEigenVal, int minValStep,
                                          KelSize roiSize, KelEigenKernelType kernType, int apertureSize, int avgWindow,
                                          KelBorderKind borderType, uint8_t borderValue, uint8_t* pBuffer) {
  return findSmallerEigenvalue<uint8_t>(
      {{pSrc, srcStep}, roiSize, kernType, apertureSize, avgWindow, borderType, borderValue, pBuffer},
      {pMinEigenVal, minValStep});
}
KelResult keliMinEigenVal_32f_C1R(const float* pSrc, int srcStep, float* pMinEigenVal, int minValStep, KelSize roiSize,
                                  KelEigenKernelType kernType, int apertureSize, int avgWindow, uint8_t* pBuffer) {
  return findSmallerEigenvalue<float>(
      {{pSrc, srcStep}, roiSize, kernType, apertureSize, avgWindow, kelBorderReplicate, 0, pBuffer},
      {pMinEigenVal, minValStep});
}
KelResult keliMinEigenVal_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pMinEigenVal, int minValStep,
                                    KelSize roiSize, KelEigenKernelType kernType, int apertureSize, int avgWindow,
                                    uint8_t* pBuffer) {
  return findSmallerEigenvalue<uint8_t>(
      {{pSrc, srcStep}, roiSize, kernType, apertureSize, avgWindow, kelBorderReplicate, 0, pBuffer},
      {pMinEigenVal, minValStep});
}

// Kernel and border are not asked for, so one size serves all of them.
KelResult keliEigenValsVecsGetBufferSize_32f_C1R(KelSize roiSize, int apertureSize, int avgWindow, int* pBufferSize) {
  return reportBufferSize<float>(roiSize, apertureSize, avgWindow, pBufferSize);
}
KelResult keliEigenValsVecsGetBufferSize_8u32f_C1R(KelSize roiSize, int apertureSize, int avgWindow, int* pBufferSize) {
  return reportBufferSize<uint8_t>(roiSize, apertureSize, avgWindow, pBufferSize);
}
// The same number as for the eigenvectors, since the output takes no part in it.
KelResult keliMinEigenValGetBufferSize_32f_C1R(KelSize roiSize, int apertureSize, int avgWindow, int* pBufferSize) {
  return reportBufferSize<float>(roiSize, apertureSize, avgWindow, pBufferSize);
}
KelResult keliMinEigenValGetBufferSize_8u32f_C1R(KelSize roiSize, int apertureSize, int avgWindow, int* pBufferSize) {
  return reportBufferSize<uint8_t>(roiSize, apertureSize, avgWindow, pBufferSize);
}

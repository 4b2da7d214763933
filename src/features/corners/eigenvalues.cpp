// Eigenvalues and eigenvectors of the matrix that the products of a pixel's derivatives form, averaged over a window:
//
//   a b     a = mean of dx*dx
//   b c     b = mean of dx*dy, c = mean of dy*dy
//
// Planes of the whole image are made one after the other, so that the result can overwrite the source.
#include <cmath>
#include <initializer_list>

#include "core/border.h"
#include "core/buffer_size.h"
#include "core/check.h"
#include "core/rows.h"
#include "core/scratch.h"
#include "core/simd.h"
#include "filters/derivatives/derivatives.h"
#include "filters/fixed/mean.h"
#include "kelcv/features.h"

namespace kel::features {
namespace {

template <class T> struct Request {
  Rows<const T> source;
  KelSize size;
  KelEigenKernelType kernel;
  int aperture, window;
  KelBorderKind border;
  T borderValue;
  uint8_t* buffer;
};

constexpr KelMaskCode maskOf(int side) { return side == 3 ? kelMask3x3 : kelMask5x5; }

// Brings the derivatives' sizes close to those of the image, whose white is 255.
float scaleOf(int aperture, KelEigenKernelType kernel) {
  const float scale = 1.0f / float(255 << (2 * aperture - 2));
  return kernel == kelEigenKernelScharr ? scale * 0.6125f : scale;
}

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

// The means, in rows that are padded to whole vectors.
struct Matrices {
  const float *a, *b, *c;
  int64_t pitch;
};

template <class T> Matrices averageProducts(const Request<T>& r) {
  using D = filters::DerivativeOf<T>;
  const int64_t pitch = roundUp(r.size.width, 16), pixels = pitch * r.size.height;
  Scratch scratch(r.buffer);
  D* const dx = scratch.take<D>(2 * pixels, 32);
  D* const dy = dx + pixels;
  float* const products = scratch.take<float>(3 * pixels, 32);
  uint8_t* const rest = scratch.take<uint8_t>(0);

  const auto derive = [&](auto* filter, D* to) {
    filter(r.source.first(), int32_t(r.source.step()), to, int32_t(pitch * int64_t(sizeof(D))), r.size,
           maskOf(r.aperture), r.border, r.borderValue, rest);
  };
  if (r.kernel == kelEigenKernelScharr) {
    derive(filters::derivativeBorder<filters::Derivative::Scharr, 1, T>, dx);
    derive(filters::derivativeBorder<filters::Derivative::Scharr, 0, T>, dy);
  } else {
    derive(r.kernel == kelEigenKernelSobel ? filters::derivativeBorder<filters::Derivative::Sobel, -1, T>
                                           : filters::derivativeBorder<filters::Derivative::Sobel, 1, T>,
           dx);
    derive(filters::derivativeBorder<filters::Derivative::Sobel, 0, T>, dy);
  }

  float *const a = products, *const b = a + pixels, *const c = b + pixels;
  for (int64_t first = 0; first < pixels; first += pitch) {
    for (int64_t i = first; i < first + r.size.width; ++i) {
      const float x = dx[i], y = dy[i];
      a[i] = x * x, b[i] = x * y, c[i] = y * y;
    }
  }

  // Each plane of means takes the place of what is no longer needed: first the derivatives, then the products before.
  const KelBorderKind border = r.border == kelBorderInMem ? kelBorderMirror : kindOf(r.border);
  const auto average = [&](const float* from, float* to) {
    filters::filterMean({from, 4 * pitch}, {to, 4 * pitch}, r.size, maskOf(r.window), border, r.borderValue, rest);
    return to;
  };
  float* const free = reinterpret_cast<float*>(dx);
  return {average(a, free), average(b, a), average(c, b), pitch};
}

// Writes l1, l2, x1, y1, x2, y2 for each of four pixels: the eigenvalues, the larger one first, and their vectors.
// The order of the operations decides the last bits.
void solve(Floats a, Floats b, Floats c, float sign, float* out) {
  const Floats small = maximum(a, c) * 0.001f;
  const Ints flat = (small > minimum(a, c)) | (small > c * a - b * b);
  const Ints upright = small > absolute(b);

  const Floats root = squareRoot((a - c) * (a - c) + (b * b) * 4.0f);
  const Floats l1 = (root + (c + a)) * 0.5f, l2 = ((c + a) - root) * 0.5f;
  const Floats x = b * sign, y1 = l1 - a, y2 = l2 - a;
  const auto inverseLength = [=](Floats y) { return 1.0f / maximum(spread(1.1920929e-7f), squareRoot(y * y + x * x)); };
  const Floats k1 = inverseLength(y1), k2 = inverseLength(y2), zero{}, one = spread(1.0f);
  const auto orZero = [=](Floats v) { return (Floats)((Ints)v & ~flat); };
  const Floats values[] = {
      l1, l2, upright ? zero : x * k1, upright ? one : y1 * k1, upright ? one : x * k2, upright ? zero : y2 * k2};

  // Pairs of values, of pixels 0 and 1 and of 2 and 3.
  Doubles low[3], high[3];
  for (int i = 0; i < 3; ++i) {
    const Floats first = orZero(values[2 * i]), second = orZero(values[2 * i + 1]);
    low[i] = (Doubles)zipLow(first, second), high[i] = (Doubles)zipHigh(first, second);
  }
  for (const auto& pair : {low, high}) {
    store(out, __builtin_shufflevector(pair[0], pair[1], 0, 2));
    store(out + 4, __builtin_shufflevector(pair[2], pair[0], 0, 3));
    store(out + 8, __builtin_shufflevector(pair[1], pair[2], 1, 3));
    out += 12;
  }
}

template <class T> KelResult findEigenvectors(const Request<T>& r, Rows<float> out) {
  if (const KelResult failed = check(r, out, 6)) return failed;
  const Matrices m = averageProducts(r);
  const float scale = scaleOf(r.aperture, r.kernel), sign = r.kernel == kelEigenKernelScharr ? 1 : -1;
  const int64_t width = r.size.width;
  for (int64_t y = 0; y < r.size.height; ++y) {
    const auto four = [&](const float* a, const float* b, const float* c, float* out) {
      solve(load<Floats>(a) * scale, load<Floats>(b) * scale, load<Floats>(c) * scale, sign, out);
    };
    const float *const a = m.a + y * m.pitch, *const b = m.b + y * m.pitch, *const c = m.c + y * m.pitch;
    float* const row = out.from(y, 0).first();
    int64_t x = 0;
    for (; x + 4 <= width; x += 4) four(a + x, b + x, c + x, row + 6 * x);
    if (x < width) {
      const size_t left = size_t(width - x);
      float last[3][4] = {}, vectors[24];  // what pads the planes is nobody's mean
      int i = 0;
      for (const float* plane : {a, b, c}) std::memcpy(last[i++], plane + x, left * sizeof(float));
      four(last[0], last[1], last[2], vectors);
      std::memcpy(row + 6 * x, vectors, left * 24);
    }
  }
  return kelOk;
}

template <class T> KelResult findSmallerEigenvalue(const Request<T>& r, Rows<float> out) {
  if (const KelResult failed = check(r, out, 1)) return failed;
  const Matrices m = averageProducts(r);
  const float factor = scaleOf(r.aperture, r.kernel) * 0.5f;
  const int64_t width = r.size.width;  // copied, so that no write to a row can change it
  for (int64_t y = 0; y < r.size.height; ++y) {
    const float *const a = m.a + y * m.pitch, *const b = m.b + y * m.pitch, *const c = m.c + y * m.pitch;
    auto* const row = out[y];
    for (int64_t x = 0; x < width; ++x) {
      const float difference = a[x] - c[x];
      row[x] = ((a[x] + c[x]) - std::sqrt(difference * difference + (b[x] * b[x]) * 4)) * factor;
    }
  }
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
  const int64_t planes = (bytes ? 16 : 20) * roundUp(size.width, 16) * size.height;
  return reportSize(std::max(derivatives, means) + planes + 224, pBufferSize);
}

}  // namespace
}  // namespace kel::features

using namespace kel;
using namespace kel::features;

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

KelResult keliEigenValsVecsGetBufferSize_32f_C1R(KelSize roiSize, int apertureSize, int avgWindow, int* pBufferSize) {
  return reportBufferSize<float>(roiSize, apertureSize, avgWindow, pBufferSize);
}
KelResult keliEigenValsVecsGetBufferSize_8u32f_C1R(KelSize roiSize, int apertureSize, int avgWindow, int* pBufferSize) {
  return reportBufferSize<uint8_t>(roiSize, apertureSize, avgWindow, pBufferSize);
}
KelResult keliMinEigenValGetBufferSize_32f_C1R(KelSize roiSize, int apertureSize, int avgWindow, int* pBufferSize) {
  return reportBufferSize<float>(roiSize, apertureSize, avgWindow, pBufferSize);
}
KelResult keliMinEigenValGetBufferSize_8u32f_C1R(KelSize roiSize, int apertureSize, int avgWindow, int* pBufferSize) {
  return reportBufferSize<uint8_t>(roiSize, apertureSize, avgWindow, pBufferSize);
}

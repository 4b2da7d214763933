/*
 * Derives dx and dy from an image piece by piece, and magnitude and angle from those.
 * gradientBorder checks the arguments, picks the filter and calls gradient, whose loop fills the
 * derivative rows and hands them to magnitudes and angles. These two read nothing but dx and dy,
 * so both derivatives are made even if the caller wants neither; they then go to spare rows in the
 * work buffer.
 */
#include "primitives/gradient_vectors.h"

#include <cmath>

#include "filters/derivatives/derivative_rows.h"
#include "primitives/arctangent.h"
#include "primitives/magnitude.h"

namespace kel {
namespace {

using namespace filters;

template <class T> struct Outputs {
  Rows<DerivativeOf<T>> dx, dy, magnitude;
  Rows<float> angle;
  KelGradientNorm norm;
};

// Every norm but L1 is taken as L2 here, so gradientBorder has to reject other values beforehand.
template <class D> void magnitudes(const D* x, const D* y, D* out, int32_t n, KelGradientNorm norm) {
  if (norm == kelGradientNormL1) {
    for (int64_t i = 0; i < n; ++i) anywhere(out)[i] = D(std::abs(anywhere(x)[i]) + std::abs(anywhere(y)[i]));
  } else if constexpr (std::is_integral_v<D>) {
    // With scale factor 0 the length is only rounded: (3, 4) gives 5, and (1, 1) gives 1 for
    // 1.414.
    Magnitude_16s_Sfs(x, y, out, n, 0);
  } else {
    Magnitude_32f(x, y, out, n);
  }
}

// Integers pass through float arrays on the stack, as Atan2_32f takes floats: 600 elements go as
// 256, 256 and 88.
template <class D> void angles(const D* x, const D* y, float* out, int32_t n) {
  if constexpr (std::is_integral_v<D>) {
    constexpr int most = 256;
    float floatX[most], floatY[most];
    for (int64_t i = 0; i < n; i += most) {
      const int32_t count = int32_t(std::min<int64_t>(n - i, most));
      std::copy_n(anywhere(x) + i, count, floatX);
      std::copy_n(anywhere(y) + i, count, floatY);
      Atan2_32f(floatY, floatX, out + i, count);
    }
  } else {
    Atan2_32f(y, x, out, n);
  }
}

template <class Filter, int X, class T>
void gradient(Rows<const T> source, Outputs<T> out, KelSize region, KelBorderKind border, T borderValue,
              uint8_t* buffer) {
  // Rows that nobody wants all go to the same place.
  const int64_t width = region.width;
  // The buffer holds, counted in derivative elements, a spare dx row from 0, a spare dy row from
  // width and the work memory of the pieces from 2 * width, whichever outputs are wanted.
  auto* const unwanted = reinterpret_cast<DerivativeOf<T>*>(buffer);
  // Step 0 lays all rows over each other, so a row's magnitude and angle must be made before the
  // next row overwrites it.
  if (!out.dx) out.dx = {unwanted, 0};
  if (!out.dy) out.dy = {unwanted + width, 0};

  constexpr int r = Filter::radius;
  const bool small = std::min(region.width, region.height) < 4 * r;
  RowPieces<T, r> piece(source, region, border, borderValue, unwanted + 2 * width);
  while (piece.next()) {
    derivatives<Filter, X, true>(piece, out.dx, out.dy);
    if (!out.magnitude && !out.angle) continue;

    // The last bits of a float's magnitude depend on how far from the beginning of a call it stands: rows of
    // small regions and those at the top and bottom are done as a whole, the others piece by piece.
    const int64_t end = piece.x + piece.width;
    const bool wholeRow = small || piece.rowsMade;
    // A whole row waits for the piece that reaches the right edge. With a width of 100 and a last
    // piece from 64, it then takes 100 elements from 0; otherwise that piece takes 36 from 64.
    if (wholeRow && end < width) continue;
    const int64_t x = wholeRow ? 0 : piece.x;
    const auto* const dx = out.dx.from(piece.y, x).first();
    const auto* const dy = out.dy.from(piece.y, x).first();
    const int32_t n = int32_t(end - x);
    if (out.magnitude) magnitudes(dx, dy, out.magnitude.from(piece.y, x).first(), n, out.norm);
    if (out.angle) angles(dx, dy, out.angle.from(piece.y, x).first(), n);
  }
}

// An output that is not wanted may have any step.
template <class T> KelResult checkStep(Rows<T> rows) {
  if (!rows) return kelOk;
  if (rows.step() < 1) return kelErrStep;
  return rows.splitsElements() ? kelErrStepMultiple : kelOk;
}

}  // namespace

template <KelDiffFilterType Type, class T>
KelResult gradientBorder(const T* src, int32_t srcStep, DerivativeOf<T>* dx, int32_t dxStep, DerivativeOf<T>* dy,
                         int32_t dyStep, DerivativeOf<T>* magnitude, int32_t magnitudeStep, float* angle,
                         int32_t angleStep, KelSize region, KelMaskCode mask, KelGradientNorm norm,
                         KelBorderKind border, T borderValue, uint8_t* buffer) {
  const Rows<const T> source(src, srcStep);
  const Outputs<T> out{{dx, dxStep}, {dy, dyStep}, {magnitude, magnitudeStep}, {angle, angleStep}, norm};
  if (!isFilterBorder(border)) return kelErrBorder;
  if (!source) return kelErrNullPtr;
  if (const KelResult failed = checkStep(source)) return failed;
  if (!buffer) return kelErrNullPtr;
  if (const KelResult failed = checkStep(out.dx)) return failed;
  if (const KelResult failed = checkStep(out.dy)) return failed;
  if (const KelResult failed = checkStep(out.magnitude)) return failed;
  if (out.magnitude && norm != kelGradientNormL1 && norm != kelGradientNormL2) return kelErrBadArg;
  if (const KelResult failed = checkStep(out.angle)) return failed;
  if (isEmpty(region)) return kelErrSize;
  // Only Sobel has a 5x5 filter; Scharr with that mask ends in kelErrMaskSize.
  const bool large = mask == kelMask5x5 && Type == kelDiffFilterSobel;
  if (mask != kelMask3x3 && !large) return kelErrMaskSize;

  if constexpr (Type == kelDiffFilterScharr) {
    gradient<Scharr3, 1>(source, out, region, border, borderValue, buffer);
  } else if (large) {
    gradient<Sobel5, -1>(source, out, region, border, borderValue, buffer);
  } else {
    gradient<Sobel3, -1>(source, out, region, border, borderValue, buffer);
  }
  return kelOk;
}

// The template's body is not in the header, so callers can link only to the instances listed here;
// another type needs its own line.
template decltype(gradientBorder<kelDiffFilterSobel, uint8_t>) gradientBorder<kelDiffFilterSobel, uint8_t>;
template decltype(gradientBorder<kelDiffFilterScharr, uint8_t>) gradientBorder<kelDiffFilterScharr, uint8_t>;
template decltype(gradientBorder<kelDiffFilterSobel, float>) gradientBorder<kelDiffFilterSobel, float>;
template decltype(gradientBorder<kelDiffFilterScharr, float>) gradientBorder<kelDiffFilterScharr, float>;

}  // namespace kel

// Copies of an image with a shift of less than a pixel.
#include <cmath>

#include "core/check.h"
#include "kelcv/sampling.h"
#include "sampling/bilinear.h"

namespace kel::sampling {
namespace {

// How far a shift goes beyond the next lower whole number, 0 to 1. The shift may be larger than any integer.
float fraction(float shift) {
  // Trunc stays in floats, so a shift beyond the range of int overflows no cast. It cuts toward
  // zero: -1.25 leaves f = -0.25, which the next line turns into 0.75.
  const float f = shift - std::trunc(shift);
  // The sum can round up to 1 itself, as -1e-9 + 1 does in a float, so 1 belongs to the range.
  return f < 0 ? f + 1 : f;
}

template <class Dst>
KelResult copyBytes(Rows<const uint8_t> src, Rows<Dst> dst, KelSize size, float dx, float dy, int scaleFactor = 0) {
  if (const KelResult failed = checkImages(size.width, size.height, src, dst)) return failed;
  // Only the fractions reach the sampler: shifts of 1.25 and 0.25 give the same copy, and whole
  // pixels have to be in the source pointer already.
  sampleRows(ByteSampler<Dst>(fraction(dx), fraction(dy), scaleFactor), src, dst, size.width, size.height, false);
  return kelOk;
}

// Part of the promised bits: fractions have a lower limit, and some images are sampled two rows at a time.
struct FloatRules {
  float leastX, leastY;
  bool twoRows;
};

template <class Src, class Dst>
KelResult copyFloats(Rows<const Src> src, Rows<Dst> dst, KelSize size, float dx, float dy, FloatRules rules) {
  if (const KelResult failed = checkImages(size.width, size.height, src, dst)) return failed;
  // Limited after the fraction is taken, so a whole shift such as 3 is raised too: its 0 becomes
  // leastX.
  const float right = std::max(fraction(dx), rules.leastX), down = std::max(fraction(dy), rules.leastY);
  sampleRows(FloatSampler<Src, Dst>(right, down), src, dst, size.width, size.height, rules.twoRows);
  return kelOk;
}

}  // namespace
}  // namespace kel::sampling

using namespace kel;
using namespace kel::sampling;

KelResult keliCopySubpix_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize, float dx,
                                float dy) {
  return copyBytes(Rows(pSrc, srcStep), Rows(pDst, dstStep), roiSize, dx, dy);
}
KelResult keliCopySubpix_8u16u_C1R_Sfs(const uint8_t* pSrc, int srcStep, uint16_t* pDst, int dstStep, KelSize roiSize,
                                       float dx, float dy, int scaleFactor) {
  return copyBytes(Rows(pSrc, srcStep), Rows(pDst, dstStep), roiSize, dx, dy, scaleFactor);
}
KelResult keliCopySubpix_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                   float dx, float dy) {
  // Either is enough: 129 by 1 goes by twos and so does 10 by 4, but 128 by 3 does not.
  const bool twoRows = roiSize.width > 128 || roiSize.height >= 4;
  return copyFloats(Rows(pSrc, srcStep), Rows(pDst, dstStep), roiSize, dx, dy, {1e-6f, 1e-9f, twoRows});
}
KelResult keliCopySubpix_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep, KelSize roiSize,
                                 float dx, float dy) {
  // Limits of 0 raise nothing: a whole shift keeps a fraction of exactly 0.
  return copyFloats(Rows(pSrc, srcStep), Rows(pDst, dstStep), roiSize, dx, dy, {0, 0, false});
}
KelResult keliCopySubpix_16u32f_C1R(const uint16_t* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                    float dx, float dy) {
  // Unlike for bytes, both must hold: 128 by 4 goes by twos, 129 by 4 does not.
  const bool twoRows = roiSize.width <= 128 && roiSize.height >= 4;
  return copyFloats(Rows(pSrc, srcStep), Rows(pDst, dstStep), roiSize, dx, dy, {1e-6f, 1e-9f, twoRows});
}
KelResult keliCopySubpix_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize, float dx,
                                 float dy) {
  // There is no least height here: 64 by 1 goes by twos, 65 by 1 does not.
  const bool twoRows = roiSize.width <= 64 && roiSize.height <= 64;
  return copyFloats(Rows(pSrc, srcStep), Rows(pDst, dstStep), roiSize, dx, dy, {1e-6f, 1e-6f, twoRows});
}

// Copies of an image with a shift of less than a pixel.
#include <cmath>

#include "core/check.h"
#include "kelcv/sampling.h"
#include "sampling/bilinear.h"

namespace kel::sampling {
namespace {

// How far a shift goes beyond the next lower whole number, 0 to 1. The shift may be larger than any integer.
float fraction(float shift) {
  const float f = shift - std::trunc(shift);
  return f < 0 ? f + 1 : f;
}

template <class Dst>
KelResult copyBytes(Rows<const uint8_t> src, Rows<Dst> dst, KelSize size, float dx, float dy, int scaleFactor = 0) {
  if (const KelResult failed = checkImages(size.width, size.height, src, dst)) return failed;
  const ByteSampler<Dst> sampler(fraction(dx), fraction(dy), scaleFactor);
  for (int64_t y = 0; y < size.height; ++y) sampleRow(sampler, src[y], src[y + 1], dst[y], size.width);
  return kelOk;
}

// Two rows of samples between three rows of pixels. The second takes its upper pixels' share from what the first made
// of them.
template <class Sampler, class Src>
void sampleTwoRows(const Sampler sampler, float ratio, Src* top, Src* middle, Src* bottom, Anywhere<float>* first,
                   Anywhere<float>* second, int64_t n) {
  const auto sample = [=](int64_t i, auto read) {
    const auto shared = sampler.lower(read(middle + i)), last = sampler.lower(read(bottom + i));
    sampler.write(first + i, sampler.upper(read(top + i)) + shared);
    sampler.write(second + i, ratio * shared + last);
  };
  int64_t i = 0;
  for (; i + 4 <= n; i += 4) sample(i, [](Src* p) { return Sampler::read(p); });
  for (; i < n; ++i) sample(i, [](Src* p) { return Sampler::readOne(p); });
}

// Part of the promised bits: fractions have a lower limit, and some images are sampled two rows at a time.
struct FloatRules {
  float leastX, leastY;
  bool twoRows;
};

template <class Src, class Dst>
KelResult copyFloats(Rows<const Src> src, Rows<Dst> dst, KelSize size, float dx, float dy, FloatRules rules) {
  if (const KelResult failed = checkImages(size.width, size.height, src, dst)) return failed;
  const float right = std::max(fraction(dx), rules.leastX), down = std::max(fraction(dy), rules.leastY);
  const FloatSampler<Src, Dst> sampler(right, down);
  int64_t y = 0;
  if constexpr (std::is_same_v<Dst, float>) {
    for (; rules.twoRows && y + 2 <= size.height; y += 2) {
      sampleTwoRows(sampler, (1 - down) / down, src[y], src[y + 1], src[y + 2], dst[y], dst[y + 1], size.width);
    }
  }
  for (; y < size.height; ++y) sampleRow(sampler, src[y], src[y + 1], dst[y], size.width);
  return kelOk;
}

}  // namespace
}  // namespace kel::sampling

KelResult keliCopySubpix_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize, float dx,
                                float dy) {
  return kel::sampling::copyBytes<uint8_t>({pSrc, srcStep}, {pDst, dstStep}, roiSize, dx, dy);
}
KelResult keliCopySubpix_8u16u_C1R_Sfs(const uint8_t* pSrc, int srcStep, uint16_t* pDst, int dstStep, KelSize roiSize,
                                       float dx, float dy, int scaleFactor) {
  return kel::sampling::copyBytes<uint16_t>({pSrc, srcStep}, {pDst, dstStep}, roiSize, dx, dy, scaleFactor);
}
KelResult keliCopySubpix_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                   float dx, float dy) {
  const bool twoRows = roiSize.width > 128 || roiSize.height >= 4;
  return kel::sampling::copyFloats<uint8_t, float>({pSrc, srcStep}, {pDst, dstStep}, roiSize, dx, dy,
                                                   {1e-6f, 1e-9f, twoRows});
}
KelResult keliCopySubpix_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep, KelSize roiSize,
                                 float dx, float dy) {
  return kel::sampling::copyFloats<uint16_t, uint16_t>({pSrc, srcStep}, {pDst, dstStep}, roiSize, dx, dy,
                                                       {0, 0, false});
}
KelResult keliCopySubpix_16u32f_C1R(const uint16_t* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                    float dx, float dy) {
  const bool twoRows = roiSize.width <= 128 && roiSize.height >= 4;
  return kel::sampling::copyFloats<uint16_t, float>({pSrc, srcStep}, {pDst, dstStep}, roiSize, dx, dy,
                                                    {1e-6f, 1e-9f, twoRows});
}
KelResult keliCopySubpix_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize, float dx,
                                 float dy) {
  const bool twoRows = roiSize.width <= 64 && roiSize.height <= 64;
  return kel::sampling::copyFloats<float, float>({pSrc, srcStep}, {pDst, dstStep}, roiSize, dx, dy,
                                                 {1e-6f, 1e-6f, twoRows});
}

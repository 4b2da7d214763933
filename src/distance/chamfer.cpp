// Which way leads to the distances: it depends on which steps can replace others.
#include <cstdlib>

#include "core/check.h"
#include "distance/chamfer_sweeps.h"
#include "kelcv/distance.h"

namespace kel::distance {
namespace {

// Adds up integer steps in 64 bits, since twice an int32_t step can overflow. Floats stay single,
// as wider sums would round differently.
template <class Step> struct Sum { using Type = int64_t; };
template <> struct Sum<float> { using Type = float; };

// A null mask is reported before image errors, and those before a bad weight.
template <class D, class Step>
KelResult check(Rows<const uint8_t> src, Rows<D> dst, KelSize size, const Step* steps, int count) {
  if (!steps) return kelErrNullPtr;
  if (const KelResult failed = checkImages(size.width, size.height, src, dst)) return failed;
  // Steps must be above 0, so that going on never makes a distance shorter.
  for (int i = 0; i < count; ++i) {
    if (steps[i] <= 0) return kelErrMetric;
  }
  return kelOk;
}

// Takes the first Reach + 1 steps and hands them over in the type of the distances.
template <class D, int Reach, class T>
void runRows(Rows<const uint8_t> src, Rows<D> dst, KelSize size, ChamferSteps<T> steps) {
  const T all[] = {steps.straight, steps.diagonal, steps.knight};
  D limited[Reach + 1];
  // Capped before the cast: a step of 300 would otherwise wrap to 44 in uint8_t.
  for (int i = 0; i <= Reach; ++i) limited[i] = D(std::min<T>(all[i], T(kFarthest<D>)));
  ChamferRows<D, Reach>(src, dst, size, limited).run();
}

template <class D, class Step>
KelResult transform3x3(Rows<const uint8_t> src, Rows<D> dst, KelSize size, const Step* steps) {
  if (const KelResult failed = check(src, dst, size, steps, 2)) return failed;
  using T = typename Sum<Step>::Type;
  const T straight = steps[0], diagonal = steps[1];
  // Such a diagonal is never shorter than two straight steps, as with 1 and 2.
  if (diagonal >= straight + straight) {
    runRows<D, 0, T>(src, dst, size, {straight, diagonal, 0});
  } else if (diagonal >= straight || std::is_same_v<D, float>) {
    // Weights 2 and 3 come here. Floats do even if the diagonal is the cheaper step, which
    // runRight and runLeft handle in the last row.
    runRows<D, 1, T>(src, dst, size, {straight, diagonal, 0});
  } else {
    // The sweeps use a 5x5 mask. A knight's step at the price of its two parts adds no way that
    // 3x3 lacks.
    ChamferSweeps<D>(src, dst, size, ChamferSteps<T>{straight, diagonal, straight + diagonal}, true).run();
  }
  return kelOk;
}

// Does a knight's step never beat a straight and a diagonal one together? Floats a hair below count as equal.
bool isKnightUseless(const ChamferSteps<int64_t>& s) { return s.straight + s.diagonal <= s.knight; }
bool isKnightUseless(const ChamferSteps<float>& s) {
  const float both = s.straight + s.diagonal, difference = s.knight - both;
  return difference > -1e-7 * both;
}

// Can steps that go back and forth beat a step ahead?
bool hasDetours(const ChamferSteps<int64_t>& s) {
  // Compares ways to the same pixel: two diagonals against two straight steps, two knight's steps
  // against four straight ones or three diagonals. Ties count as detours. 5, 7, 11 has none: 7 >
  // 5, 11 > 10, 22 > 21.
  return !(s.diagonal > s.straight && s.knight > 2 * s.straight && 2 * s.knight > 3 * s.diagonal);
}
bool hasDetours(const ChamferSteps<float>& s) {
  // The same three comparisons, but a step dearer by no more than rounding counts as a tie, and so
  // as a detour.
  const float overDiagonal = s.straight - s.diagonal, overKnight = s.straight + s.straight - s.knight;
  return overDiagonal > -1e-7 * std::abs(s.diagonal) || overKnight > -1e-7 * std::abs(s.knight) ||
         !(1.5 * s.diagonal - s.knight <= -1e-7 * std::abs(s.knight));
}

template <class D, class Step>
KelResult transform5x5(Rows<const uint8_t> src, Rows<D> dst, KelSize size, const Step* weights) {
  if (const KelResult failed = check(src, dst, size, weights, 3)) return failed;
  using T = typename Sum<Step>::Type;
  ChamferSteps<T> steps{weights[0], weights[1], weights[2]};
  // Two straight steps replace a dearer diagonal, so the tests below compare real prices.
  steps.diagonal = std::min(steps.diagonal, steps.straight + steps.straight);
  // The original weights will do: transform3x3 reads just two and drops a dear diagonal itself. 1,
  // 2, 3 ends there, since 1 + 2 <= 3.
  if (isKnightUseless(steps)) return transform3x3(src, dst, size, weights);
  const bool detours = hasDetours(steps);
  const bool isSmall = size.width < 4 || size.height < 4;
  // Small float regions without detours get one sweep each way; with detours, sweeps repeat until
  // nothing changes.
  if (detours || (isSmall && std::is_same_v<D, float>)) {
    ChamferSweeps<D>(src, dst, size, steps, detours).run();
  } else {
    // Here the knight's step is worth having: 5, 7, 11 arrives because 11 < 12.
    runRows<D, 2>(src, dst, size, steps);
  }
  return kelOk;
}

}  // namespace
}  // namespace kel::distance

using namespace kel;
using namespace kel::distance;

KelResult keliDistanceTransform_3x3_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                           KelSize roiSize, const int32_t* pWeights) {
  return transform3x3({pSrc, srcStep}, Rows(pDst, dstStep), roiSize, pWeights);
}
// Works in place, so a source row must not be read again once its distances are written. Both ways
// read it just once, at the start.
KelResult keliDistanceTransform_3x3_8u_C1IR(uint8_t* pSrcDst, int srcDstStep, KelSize roiSize,
                                            const int32_t* pWeights) {
  return transform3x3({pSrcDst, srcDstStep}, Rows(pSrcDst, srcDstStep), roiSize, pWeights);
}
KelResult keliDistanceTransform_3x3_8u16u_C1R(const uint8_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                              KelSize roiSize, const int32_t* pWeights) {
  return transform3x3({pSrc, srcStep}, Rows(pDst, dstStep), roiSize, pWeights);
}
// Float weights keep T and D float, so this never reaches the sweeps.
KelResult keliDistanceTransform_3x3_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep,
                                              KelSize roiSize, const float* pWeights) {
  return transform3x3({pSrc, srcStep}, Rows(pDst, dstStep), roiSize, pWeights);
}

KelResult keliDistanceTransform_5x5_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                           KelSize roiSize, const int32_t* pWeights) {
  return transform5x5({pSrc, srcStep}, Rows(pDst, dstStep), roiSize, pWeights);
}
KelResult keliDistanceTransform_5x5_8u_C1IR(uint8_t* pSrcDst, int srcDstStep, KelSize roiSize,
                                            const int32_t* pWeights) {
  return transform5x5({pSrcDst, srcDstStep}, Rows(pSrcDst, srcDstStep), roiSize, pWeights);
}
KelResult keliDistanceTransform_5x5_8u16u_C1R(const uint8_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                              KelSize roiSize, const int32_t* pWeights) {
  return transform5x5({pSrc, srcStep}, Rows(pDst, dstStep), roiSize, pWeights);
}
// Unlike 3x3, this can reach the sweeps with floats, for detours or a side below 4.
KelResult keliDistanceTransform_5x5_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep,
                                              KelSize roiSize, const float* pWeights) {
  return transform5x5({pSrc, srcStep}, Rows(pDst, dstStep), roiSize, pWeights);
}

#include <algorithm>

#include "kelcv/distance.h"

namespace kel::distance {
namespace {

// A straight step, a diagonal one and, for 5x5, one of a knight, by norm. The Euclidean ones keep the largest
// error over all directions small; the integers come in units of their straight step.
template <class T> struct Weights { T byNorm[3][3]; };
constexpr Weights<float> floats3x3{{{1, 1}, {1, 2}, {0.955f, 1.3693f}}};
constexpr Weights<float> floats5x5{{{1, 1, 2}, {1, 2, 3}, {1, 1.4f, 2.1969f}}};
constexpr Weights<int> integers3x3{{{1, 1}, {1, 2}, {2, 3}}};
constexpr Weights<int> integers5x5{{{1, 1, 2}, {1, 2, 3}, {5, 7, 11}}};

template <class T>
KelResult getWeights(int kernelSize, KelNormKind norm, T* pWeights, const Weights<T>& of3x3, const Weights<T>& of5x5) {
  if (!pWeights) return kelErrNullPtr;
  if (kernelSize != 3 && kernelSize != 5) return kelErrSize;
  if (norm < kelNormInf || norm > kelNormL2) return kelErrBadArg;
  std::copy_n((kernelSize == 3 ? of3x3 : of5x5).byNorm[norm], kernelSize / 2 + 1, pWeights);
  return kelOk;
}

}  // namespace
}  // namespace kel::distance

KelResult keliGetDistanceTransformMask_32f(int kernelSize, KelNormKind norm, float* pWeights) {
  return kel::distance::getWeights(kernelSize, norm, pWeights, kel::distance::floats3x3, kel::distance::floats5x5);
}
KelResult keliGetDistanceTransformMask_32s(int kernelSize, KelNormKind norm, int32_t* pWeights) {
  return kel::distance::getWeights(kernelSize, norm, pWeights, kel::distance::integers3x3, kel::distance::integers5x5);
}
KelResult keliGetDistanceTransformMask(int maskCode, float* pWeights) {
  const int norm = maskCode % 10;
  if (norm < kelNormInf || norm > kelNormL2) return kelErrBadArg;  // even without a place for weights
  return keliGetDistanceTransformMask_32f(maskCode / 10, norm, pWeights);
}

#include <algorithm>

#include "kelcv/distance.h"

namespace kel::distance {
namespace {

// A straight step, a diagonal one and, for 5x5, one of a knight, by norm. The Euclidean ones keep the largest
// error over all directions small; the integers come in units of their straight step.
template <class T> struct Weights { T of3x3[3][3], of5x5[3][3]; };
template <class T> constexpr Weights<T> kWeights;
template <>
constexpr Weights<float> kWeights<float>{{{1, 1}, {1, 2}, {0.955f, 1.3693f}},
                                         {{1, 1, 2}, {1, 2, 3}, {1, 1.4f, 2.1969f}}};
template <> constexpr Weights<int> kWeights<int>{{{1, 1}, {1, 2}, {2, 3}}, {{1, 1, 2}, {1, 2, 3}, {5, 7, 11}}};

template <class T> KelResult getWeights(int kernelSize, KelNormKind norm, T* pWeights) {
  if (!pWeights) return kelErrNullPtr;
  if (kernelSize != 3 && kernelSize != 5) return kelErrSize;
  if (norm < kelNormInf || norm > kelNormL2) return kelErrBadArg;
  std::copy_n((kernelSize == 3 ? kWeights<T>.of3x3 : kWeights<T>.of5x5)[norm], kernelSize / 2 + 1, pWeights);
  return kelOk;
}

}  // namespace
}  // namespace kel::distance

using namespace kel::distance;

KelResult keliGetDistanceTransformMask_32f(int kernelSize, KelNormKind norm, float* pWeights) {
  return getWeights(kernelSize, norm, pWeights);
}
KelResult keliGetDistanceTransformMask_32s(int kernelSize, KelNormKind norm, int32_t* pWeights) {
  return getWeights(kernelSize, norm, pWeights);
}
KelResult keliGetDistanceTransformMask(int maskCode, float* pWeights) {
  const int norm = maskCode % 10;
  if (norm < kelNormInf || norm > kelNormL2) return kelErrBadArg;  // even without a place for weights
  return getWeights(maskCode / 10, norm, pWeights);
}

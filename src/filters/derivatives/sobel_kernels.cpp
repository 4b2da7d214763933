// One-dimensional Sobel kernels: the coefficients of (z + 1)^smoothing * (z - 1)^order.
#include "core/rows.h"
#include "kelcv/filters.h"

namespace kel::filters {
namespace {

template <class T> KelResult sobelKernel(T* pDst, int size, int order, int sign) {
  if (!pDst) return kelErrNullPtr;
  if (size < 1 || size % 2 == 0 || order < 0 || order >= size) return kelErrSize;

  auto* taps = anywhere(pDst);
  for (int j = 0; j < size - 1; ++j) taps[j] = T(0);
  taps[size - 1] = T(1);
  // A product with z + 1 or z - 1 adds or subtracts the neighbour. Long integer kernels wrap.
  for (int degree = 1; degree < size; ++degree) {
    for (int j = size - 1 - degree; j < size - 1; ++j) {
      const T tap = taps[j], next = taps[j + 1];
      taps[j] = degree < size - order ? T(tap + next) : T(tap - next);
    }
  }
  if (sign < 0) {
    for (int j = 0; j < size; ++j) taps[j] = T(-taps[j]);
  }
  return kelOk;
}

}  // namespace
}  // namespace kel::filters

using namespace kel::filters;

KelResult keliGenSobelKernel_16s(int16_t* pDst, int kernelSize, int dx, int sign) {
  return sobelKernel(pDst, kernelSize, dx, sign);
}
KelResult keliGenSobelKernel_32f(float* pDst, int kernelSize, int dx, int sign) {
  return sobelKernel(pDst, kernelSize, dx, sign);
}

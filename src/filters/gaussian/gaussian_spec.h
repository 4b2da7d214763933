// The records that hold the kernel of a Gaussian filter. They lie in the caller's memory, at any address.
#pragma once

#include <cstdint>

#include "core/buffer_size.h"
#include "kelcv/types.h"

// Its kernel follows at the next multiple of 64 bytes: the weights of both halves, from the outermost to the centre.
struct KelGaussianSpec {
  int32_t kernelSize;
  int32_t alignment;  // of the kernel
  KelDataKind dataType;
  int32_t unused;
  int32_t zero;
};

// What the 32-bit interface has in front of a KelGaussianSpec. Behind it, at the next multiple of 16 bytes, come all
// taps in the form that filters of the 16-bit pipelines take; only callers read them.
struct KelGaussianLegacySpec {
  int32_t kernelSize;
  int32_t headerSize;
  KelDataKind dataType;
  KelBorderKind borderType;
  int32_t fractionBits;  // of integer taps
};

namespace kel::filters {

inline float* gaussianKernel(const KelGaussianSpec* spec) {
  return reinterpret_cast<float*>(roundUp(reinterpret_cast<int64_t>(spec + 1), 64));
}

// How far behind the record of the 32-bit interface the other one lies.
inline int64_t gaussianSpecOffset(int64_t kernelSize, KelDataKind dataType) {
  return dataType == kelType32f ? 16 * kernelSize + 32 : 8 * kernelSize + 36;
}

// With all sides in memory, any kind will do.
inline KelBorderKind withoutUnusedKind(KelBorderKind border) {
  return border >= kelBorderInMem && border <= 255 ? +kelBorderInMem : border;
}

}  // namespace kel::filters

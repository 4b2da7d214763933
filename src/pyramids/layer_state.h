// What callers prepare once for many levels: this record, then the kernel from its centre tap outwards, then
// memory to work in. All of it lies in the caller's buffer, which may start anywhere.
#pragma once

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <cstring>

#include "core/check.h"
#include "core/element_types.h"
#include "core/scratch.h"
#include "pyramids/level_sizes.h"

namespace kel {

enum class LayerDirection : uint8_t { down, up };

struct LayerState {
  KelSizeL size;  // of the largest image that it serves: the finer one of the two levels
  float rate;
  int32_t kernelSize;
  KelDataKind dataType;
  int32_t channels;
  LayerDirection direction;
  bool isBinomial;  // the kernel was given as 1 4 6 4 1, not as a multiple of that
};

inline bool isKernelSize(int size) { return size >= 3 && size % 2 != 0; }

// Integer images have integer taps. They are as wide as sums, since a kernel that sharpens can have taps
// far beyond 1.
template <class T> using Tap = std::conditional_t<std::is_same_v<T, float>, float, int32_t>;

inline LayerState readState(const void* state) {
  LayerState record;
  std::memcpy(&record, state, sizeof record);
  return record;
}

template <class T> Tap<T>* takeKernel(Scratch& memory, int64_t kernelSize) {
  return memory.take<Tap<T>>(kernelSize / 2 + 1);
}
inline Scratch memoryBehindRecord(void* state) { return Scratch(static_cast<char*>(state) + sizeof(LayerState)); }

// Only the first half of a kernel and its centre are used.
template <class T> KelResult checkSymmetry(const T* kernel, int kernelSize) {
  for (int i = 0; i < kernelSize / 2; ++i) {
    const T before = kernel[i], after = kernel[kernelSize - 1 - i];
    if (std::is_same_v<T, float> ? std::abs(before - after) > FLT_MIN : before != after) return kelWarnKernelAsymmetric;
  }
  return kelOk;
}

// Scales a float kernel to the sum 1, unless its sum is 0.
inline void normalize(const float* kernel, int kernelSize, float* taps) {
  const int half = kernelSize / 2;
  float sum = kernel[half];
  int i = 0;
  for (; i + 4 <= half; i += 4) {  // in the order that decides the last bit
    sum += (2 * kernel[i + 1] + 2 * kernel[i + 3]) + (2 * kernel[i] + 2 * kernel[i + 2]);
  }
  for (int j = half - 1; j >= i; --j) sum += 2 * kernel[j];
  const float scale = std::abs(sum) > FLT_MIN ? 1 / sum : 1;
  for (int d = 0; d <= half; ++d) taps[d] = kernel[half - d] * scale;
}

// Writes a state for images up to a size, and says whether its kernel was symmetric.
template <class T, int Channels, class KernelTap>
KelResult storeState(uint8_t* buffer, LayerDirection direction, KelSizeL size, float rate, const KernelTap* kernel,
                     int kernelSize, void (*prepareTaps)(const KernelTap*, int, Tap<T>*)) {
  const KernelTap binomial[] = {1, 4, 6, 4, 1};
  const bool isBinomial = std::equal(kernel, kernel + kernelSize, binomial, binomial + 5);
  const LayerState record{size, rate, kernelSize, kTypeOf<T>, Channels, direction, isBinomial};
  std::memcpy(buffer, &record, sizeof record);
  Scratch memory = memoryBehindRecord(buffer);
  prepareTaps(kernel, kernelSize, takeKernel<T>(memory, kernelSize));
  return checkSymmetry(kernel, kernelSize);
}

// What both directions check first, in this order. A state of another kind, for the other direction or for smaller
// images has too little memory.
template <class T, int Channels>
KelResult checkLayer(LayerDirection direction, Rows<const T> source, KelSizeL sourceSize, Rows<T> target,
                     KelSizeL targetSize, const void* state) {
  if (!source || !target || !state) return kelErrNullPtr;
  if (isEmpty(sourceSize)) return kelErrSize;
  if (const KelResult failed =
          checkSteps(Sized{source, sourceSize.width * Channels}, Sized{target, targetSize.width * Channels}))
    return failed;
  const LayerState record = readState(state);
  if (!isPyramidRate(record.rate)) return kelErrBadArg;
  if (record.direction != direction) return kelErrContextMismatch;
  if (record.dataType != kTypeOf<T>) return kelErrDataType;
  if (record.channels != Channels) return kelErrChannels;
  const KelSizeL finer{std::max(sourceSize.width, targetSize.width), std::max(sourceSize.height, targetSize.height)};
  if (finer.width > record.size.width || finer.height > record.size.height) return kelErrSize;
  return kelOk;
}

}  // namespace kel

// States for levels up: how large they are, and what they hold.
#include "core/buffer_size.h"
#include "core/numbers.h"
#include "kelcv/pyramids.h"
#include "pyramids/layer_state.h"

namespace kel::pyramids {
namespace {

// Tells how many bytes a state for a level up needs, and sets one up in a buffer that the caller
// provides. A caller first asks for the size, allocates, and then initialises with the same image
// size, rate and kernel size; the image size is that of the larger, resulting image. Both steps
// begin with the same check, in which an empty size is reported before a bad rate or kernel size.
// Initialising passes the kernel on together with `prepareTaps`, which turns integer kernels into
// fixed point and normalizes float ones.
template <class Size> KelResult checkRequest(Size size, float rate, int kernelSize) {
  if (isEmpty(size)) return kelErrSize;
  if (!isPyramidRate(rate) || !isKernelSize(kernelSize)) return kelErrBadArg;
  return kelOk;
}

// Callers allocate by these numbers, so they are fixed. With large images they outgrow 64 bits.
template <class T, int Channels, class Size, class Bytes>
KelResult getSize(Size size, float rate, int kernelSize, Bytes* stateSize) {
  // The request is judged before the pointer: an empty size together with a null pointer gives
  // kelErrSize.
  if (const KelResult failed = checkRequest(size, rate, kernelSize)) return failed;
  if (!stateSize) return kelErrNullPtr;
  // The type of the result tells the interfaces apart: int64_t for the 64-bit one, int for the
  // others.
  constexpr bool isFloat = std::is_same_v<T, float>, isWide = sizeof(Bytes) == 8;
  // `beyond` is a ByteCount so that the sums and products after it are too. In int they would
  // overflow early: 30000 by 30000 bytes at 10 each are already 9 billion.
  const ByteCount beyond = kernelSize - 1, width = size.width + beyond, height = size.height + beyond;
  constexpr int perValue = isFloat ? 12 : sizeof(T) == 1 ? 10 : 9;
  // For 100 by 50 bytes, one channel and 5 taps, width and height become 104 and 54: 10 * 104 * 54
  // + 16 * 104 + 4 * 5 + 304 = 58148.
  const ByteCount bytes = perValue * Channels * width * height +
                          (isFloat ? 8 : 16) * Channels * std::max(width, height) + (isFloat ? 8 : 4) * kernelSize +
                          (isWide ? 320 : 304);
  return reportSize(bytes, stateSize);
}

// T appears in no parameter of either overload. It is there so that `initialise` can write
// `prepareTaps<T>` for both, and the type of the kernel decides between them.
template <class T> void prepareTaps(const float* kernel, int kernelSize, float* taps) {
  normalize(kernel, kernelSize, taps);
}

// Scales an integer kernel so that 1 is 8192, unless its sum is 0.
template <class T> void prepareTaps(const int16_t* kernel, int kernelSize, int32_t* taps) {
  // Only the centre and the taps before it are read: the kernel is taken to be symmetric, and what
  // follows the centre has no effect. The result is turned round, with the centre in taps[0] and
  // the outermost tap in taps[half].
  const int half = kernelSize / 2;
  float sum = 4 * float(kernel[half]);  // four times that of the kernel
  for (int i = 0; i < half; ++i) sum += 8 * float(kernel[i]);
  for (int d = 0; d <= half; ++d) {
    const float tap = 4 * float(kernel[half - d]);
    // A kernel such as -1 2 -1 has the sum 0 and keeps its taps, 2 and -1, as there is nothing to
    // divide by.
    if (sum == 0)
      taps[d] = kernel[half - d];
    else
      taps[d] = truncateToInt((d == 0 ? tap * 8192 / (sum * 0.5f) : tap * 16384 * (1 / sum)) + 0.5f) >> 1;
  }
}

// The state is not a separate object but the buffer itself, seen as a State. So the buffer stays
// the caller's, must have the size reported for the same arguments, and must live as long as the
// state is used. If a check in here fails, neither `*result` nor the buffer is touched.
template <class T, int Channels, class State, class Size, class KernelTap>
KelResult initialise(State** result, Size size, float rate, const KernelTap* kernel, int kernelSize,
                     KelPyramidMode mode, uint8_t* buffer) {
  if (const KelResult failed = checkRequest(size, rate, kernelSize)) return failed;
  if (!result || !kernel || !buffer) return kelErrNullPtr;
  if (mode != kelPyramidModeLinear) return kelErrBadArg;
  *result = reinterpret_cast<State*>(buffer);
  // The direction is stored along with the rest, and `layerUp` names the same one when it has a
  // state checked.
  return storeState<T, Channels>(buffer, LayerDirection::up, widen(size), rate, kernel, kernelSize, prepareTaps<T>);
}

}  // namespace
}  // namespace kel::pyramids

using namespace kel::pyramids;

KelResult keliPyramidLayerUpGetSize_8u_C1R(KelSize dstRoi, float rate, int kernelSize, int* pStateSize) {
  return getSize<uint8_t, 1>(dstRoi, rate, kernelSize, pStateSize);
}
KelResult keliPyramidLayerUpGetSize_8u_C3R(KelSize dstRoi, float rate, int kernelSize, int* pStateSize) {
  return getSize<uint8_t, 3>(dstRoi, rate, kernelSize, pStateSize);
}
KelResult keliPyramidLayerUpGetSize_16u_C1R(KelSize dstRoi, float rate, int kernelSize, int* pStateSize) {
  return getSize<uint16_t, 1>(dstRoi, rate, kernelSize, pStateSize);
}
KelResult keliPyramidLayerUpGetSize_16u_C3R(KelSize dstRoi, float rate, int kernelSize, int* pStateSize) {
  return getSize<uint16_t, 3>(dstRoi, rate, kernelSize, pStateSize);
}
KelResult keliPyramidLayerUpGetSize_32f_C1R(KelSize dstRoi, float rate, int kernelSize, int* pStateSize) {
  return getSize<float, 1>(dstRoi, rate, kernelSize, pStateSize);
}
KelResult keliPyramidLayerUpGetSize_32f_C3R(KelSize dstRoi, float rate, int kernelSize, int* pStateSize) {
  return getSize<float, 3>(dstRoi, rate, kernelSize, pStateSize);
}
// The int64_t result selects the 64-bit formula, whose constant part is 320 instead of 304.
KelResult keliPyramidLayerUpGetSize_32f_C1R_L(KelSizeL dstRoi, float rate, int kernelSize, int64_t* pStateSize) {
  return getSize<float, 1>(dstRoi, rate, kernelSize, pStateSize);
}

// Kernels for 8-bit and 16-bit pixels are int16_t and so become fixed-point taps.
KelResult keliPyramidLayerUpInit_8u_C1R(KelPyramidUpState** ppState, KelSize dstRoi, float rate, const int16_t* pKernel,
                                        int kernelSize, KelPyramidMode mode, uint8_t* pStateBuf) {
  return initialise<uint8_t, 1>(ppState, dstRoi, rate, pKernel, kernelSize, mode, pStateBuf);
}
KelResult keliPyramidLayerUpInit_8u_C3R(KelPyramidUpState** ppState, KelSize dstRoi, float rate, const int16_t* pKernel,
                                        int kernelSize, KelPyramidMode mode, uint8_t* pStateBuf) {
  return initialise<uint8_t, 3>(ppState, dstRoi, rate, pKernel, kernelSize, mode, pStateBuf);
}
KelResult keliPyramidLayerUpInit_16u_C1R(KelPyramidUpState** ppState, KelSize dstRoi, float rate,
                                         const int16_t* pKernel, int kernelSize, KelPyramidMode mode,
                                         uint8_t* pStateBuf) {
  return initialise<uint16_t, 1>(ppState, dstRoi, rate, pKernel, kernelSize, mode, pStateBuf);
}
KelResult keliPyramidLayerUpInit_16u_C3R(KelPyramidUpState** ppState, KelSize dstRoi, float rate,
                                         const int16_t* pKernel, int kernelSize, KelPyramidMode mode,
                                         uint8_t* pStateBuf) {
  return initialise<uint16_t, 3>(ppState, dstRoi, rate, pKernel, kernelSize, mode, pStateBuf);
}
// Float pixels come with a float kernel, which is normalized instead.
KelResult keliPyramidLayerUpInit_32f_C1R(KelPyramidUpState** ppState, KelSize dstRoi, float rate, const float* pKernel,
                                         int kernelSize, KelPyramidMode mode, uint8_t* pStateBuf) {
  return initialise<float, 1>(ppState, dstRoi, rate, pKernel, kernelSize, mode, pStateBuf);
}
KelResult keliPyramidLayerUpInit_32f_C3R(KelPyramidUpState** ppState, KelSize dstRoi, float rate, const float* pKernel,
                                         int kernelSize, KelPyramidMode mode, uint8_t* pStateBuf) {
  return initialise<float, 3>(ppState, dstRoi, rate, pKernel, kernelSize, mode, pStateBuf);
}
KelResult keliPyramidLayerUpInit_32f_C1R_L(KelPyramidUpStateL** ppState, KelSizeL dstRoi, float rate,
                                           const float* pKernel, int kernelSize, KelPyramidMode mode,
                                           uint8_t* pStateBuf) {
  return initialise<float, 1>(ppState, dstRoi, rate, pKernel, kernelSize, mode, pStateBuf);
}

// States for levels down: how large they are, and what they hold.
#include "core/buffer_size.h"
#include "kelcv/pyramids.h"
#include "pyramids/layer_state.h"

namespace kel::pyramids {
namespace {

// Both sides must be strictly larger: a kernel of 5 is not smaller than an image of 5 x 9. The
// size formula, the work buffer's size and the check for that buffer all depend on this answer, so
// they must go on sharing it.
template <class Size> bool isSmaller(int kernelSize, Size size) {
  return kernelSize < size.width && kernelSize < size.height;
}

// Callers allocate by these numbers, so they are fixed. With large images they outgrow 64 bits.
template <class T, int Channels, class Size> ByteCount stateBytes(Size size, float rate, int kernelSize) {
  // The width of the size's fields tells the 64-bit interface from the 32-bit one, whose states
  // are counted a little smaller.
  constexpr bool isFloat = std::is_same_v<T, float>, isWide = sizeof(size.width) == 8;
  // These are ByteCounts so that the products below are computed in that type and don't overflow
  // 64 bits on the way.
  const ByteCount taps = kernelSize, half = taps / 2;
  const int64_t width = size.width, height = size.height;
  const ByteCount pixelSize = sizeof(T) * Channels;

  if (isSmaller(kernelSize, size)) {
    // Each side counts as at least twice the kernel: with 5 taps, an image of 6 x 6 is counted as
    // 10 x 10.
    const ByteCount values = Channels * std::max<ByteCount>(2 * taps, width),
                    rows = std::max<ByteCount>(2 * taps, height);
    const ByteCount rowLength = roundUp(values, 4);
    // The smoothed image takes 2 bytes a value for byte pixels and 4 for the others. For 640 x 480
    // with one channel that is 614400 or 1228800 bytes.
    const ByteCount smoothed = sizeof(T) == 1 ? 2 * roundUp(values, 8) * rows : 4 * rowLength * rows;
    // For bytes, one channel, 640 x 480 and 5 taps the terms are 13510 + 614400 + 2560 + 600 =
    // 631070 bytes. To these comes one Size for each level that countLevels finds, so the rate
    // matters too.
    return taps * (2 * pixelSize * (taps + half - 1) + 4 * rowLength + (isFloat ? 128 : 130)) + smoothed +
           4 * std::max(rowLength, rows) + (isFloat ? 112 * half + 4 * taps + 424 : 96 * half + 408) +
           int64_t(sizeof(Size)) * countLevels(widen(size), rate, INT32_MAX) + (isWide ? 16 : 0);
  }
  // Here the kernel reaches at least one full side of the image, and the rate has no influence.
  // For bytes, one channel, 5 x 5 and 5 taps, rowLength is 8 and the sum is 590 + 10 + 552 + 272 =
  // 1424 bytes.
  const ByteCount rowLength = roundUp(ByteCount(Channels) * width, isFloat ? 4 : 8);
  return taps * (2 * pixelSize * (taps + half) + 4 * rowLength + 72) + (isFloat ? 4 : 2) * taps +
         4 * (Channels * std::max<ByteCount>(rowLength, height) + (rowLength + taps) * (height + taps)) + 272 +
         (isWide ? 8 : 0);
}

// Bytes is the type in which the caller wants the numbers: int for a KelSize, int64_t for a
// KelSizeL. The work size is written only if the kernel is smaller than the image, the same case
// in which initialise asks for a work buffer.
template <class T, int Channels, class Size, class Bytes>
KelResult getSize(Size size, float rate, int kernelSize, Bytes* stateSize, Bytes* workSize) {
  if (!stateSize || !workSize) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (!isPyramidRate(rate) || !isKernelSize(kernelSize)) return kelErrBadArg;
  // A failure ends the call here, before the work size is written.
  if (const KelResult failed = reportSize(stateBytes<T, Channels>(size, rate, kernelSize), stateSize)) return failed;
  // Nothing uses the work buffer, but callers allocate it.
  if (isSmaller(kernelSize, size)) *workSize = Bytes(sizeof(Size)) * std::max(size.width, size.height);
  return kelOk;
}

// Both overloads take T, though only the integer one uses it, so that initialise can pass
// prepareTaps<T> for either kind. The parameter types that storeState expects select the overload.
template <class T> void prepareTaps(const float* kernel, int kernelSize, float* taps) {
  normalize(kernel, kernelSize, taps);
}

// Scales an integer kernel so that 1 is 8192 for bytes and 4096 for 16-bit pixels, unless its sum is 0. All taps
// are rounded toward zero first.
template <class T> void prepareTaps(const int16_t* kernel, int kernelSize, int32_t* taps) {
  // The kernel is taken to be symmetric: only its first half and its centre are read, and each tap
  // before the centre counts twice. For 1 4 6 4 1 the sum is 6 + 2 * (1 + 4) = 16.
  const int half = kernelSize / 2;
  int64_t sum = kernel[half];
  for (int i = 0; i < half; ++i) sum += 2 * kernel[i];
  // taps[0] is the centre and taps[d] the tap at distance d, so half + 1 taps are written.
  for (int d = 0; d <= half; ++d) {
    const int64_t tap = kernel[half - d];
    // The shift is 1 for bytes and 2 for 16-bit pixels. With 1 4 6 4 1, bytes get 3072, 2048 and
    // 512, which add up to 8192 with the outer ones doubled. The division drops fractions and the
    // shift then rounds down, so the total can fall short: -1 5 -1 gives 13653 and -2731, together
    // 8191. With a sum of 0 the taps stay as they are.
    taps[d] = int32_t(sum == 0 ? tap : (tap * 16384 / sum) >> sizeof(T));
  }
}

// Builds the state inside the caller's buffer, which must therefore live as long as the state. The
// buffer's length is not passed and can't be checked: it has to come from getSize with the same
// pixel type, channels, size, rate and kernel size.
template <class T, int Channels, class State, class Size, class KernelTap>
KelResult initialise(State** result, Size size, float rate, const KernelTap* kernel, int kernelSize,
                     KelPyramidMode mode, uint8_t* buffer, const uint8_t* workBuffer) {
  // The mode is checked first, so a wrong one is reported even if pointers are null.
  if (mode != kelPyramidModeLinear) return kelErrBadArg;
  if (!result || !kernel || !buffer) return kelErrNullPtr;
  // The work buffer only has to be there; it is not handed on to storeState.
  if (isSmaller(kernelSize, size) && !workBuffer) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (!isPyramidRate(rate) || !isKernelSize(kernelSize)) return kelErrBadArg;

  *result = reinterpret_cast<State*>(buffer);
  // The result already points to the buffer at this time, so a non-null pointer doesn't prove
  // success. Callers must look at the returned code.
  return storeState<T, Channels>(buffer, LayerDirection::down, widen(size), rate, kernel, kernelSize, prepareTaps<T>);
}

}  // namespace
}  // namespace kel::pyramids

using namespace kel::pyramids;

// The entry points differ only in pixel type, channels and the width of sizes. Each GetSize
// belongs to the Init with the same suffix.
KelResult keliPyramidLayerDownGetSize_8u_C1R(KelSize srcRoi, float rate, int kernelSize, int* pStateSize,
                                             int* pBufSize) {
  return getSize<uint8_t, 1>(srcRoi, rate, kernelSize, pStateSize, pBufSize);
}
KelResult keliPyramidLayerDownGetSize_8u_C3R(KelSize srcRoi, float rate, int kernelSize, int* pStateSize,
                                             int* pBufSize) {
  return getSize<uint8_t, 3>(srcRoi, rate, kernelSize, pStateSize, pBufSize);
}
KelResult keliPyramidLayerDownGetSize_16u_C1R(KelSize srcRoi, float rate, int kernelSize, int* pStateSize,
                                              int* pBufSize) {
  return getSize<uint16_t, 1>(srcRoi, rate, kernelSize, pStateSize, pBufSize);
}
KelResult keliPyramidLayerDownGetSize_16u_C3R(KelSize srcRoi, float rate, int kernelSize, int* pStateSize,
                                              int* pBufSize) {
  return getSize<uint16_t, 3>(srcRoi, rate, kernelSize, pStateSize, pBufSize);
}
KelResult keliPyramidLayerDownGetSize_32f_C1R(KelSize srcRoi, float rate, int kernelSize, int* pStateSize,
                                              int* pBufSize) {
  return getSize<float, 1>(srcRoi, rate, kernelSize, pStateSize, pBufSize);
}
KelResult keliPyramidLayerDownGetSize_32f_C3R(KelSize srcRoi, float rate, int kernelSize, int* pStateSize,
                                              int* pBufSize) {
  return getSize<float, 3>(srcRoi, rate, kernelSize, pStateSize, pBufSize);
}
// With 64-bit sizes the byte counts are 64-bit as well, so larger states can be reported.
KelResult keliPyramidLayerDownGetSize_32f_C1R_L(KelSizeL srcRoi, float rate, int kernelSize, int64_t* pStateSize,
                                                int64_t* pBufSize) {
  return getSize<float, 1>(srcRoi, rate, kernelSize, pStateSize, pBufSize);
}

// One state type serves all pixel types and channel counts of the 32-bit interface, so the
// compiler can't notice when a state is used with the wrong kind of image.
KelResult keliPyramidLayerDownInit_8u_C1R(KelPyramidDownState** ppState, KelSize srcRoi, float rate,
                                          const int16_t* pKernel, int kernelSize, KelPyramidMode mode,
                                          uint8_t* pStateBuf, uint8_t* pBuffer) {
  return initialise<uint8_t, 1>(ppState, srcRoi, rate, pKernel, kernelSize, mode, pStateBuf, pBuffer);
}
KelResult keliPyramidLayerDownInit_8u_C3R(KelPyramidDownState** ppState, KelSize srcRoi, float rate,
                                          const int16_t* pKernel, int kernelSize, KelPyramidMode mode,
                                          uint8_t* pStateBuf, uint8_t* pBuffer) {
  return initialise<uint8_t, 3>(ppState, srcRoi, rate, pKernel, kernelSize, mode, pStateBuf, pBuffer);
}
KelResult keliPyramidLayerDownInit_16u_C1R(KelPyramidDownState** ppState, KelSize srcRoi, float rate,
                                           const int16_t* pKernel, int kernelSize, KelPyramidMode mode,
                                           uint8_t* pStateBuf, uint8_t* pBuffer) {
  return initialise<uint16_t, 1>(ppState, srcRoi, rate, pKernel, kernelSize, mode, pStateBuf, pBuffer);
}
KelResult keliPyramidLayerDownInit_16u_C3R(KelPyramidDownState** ppState, KelSize srcRoi, float rate,
                                           const int16_t* pKernel, int kernelSize, KelPyramidMode mode,
                                           uint8_t* pStateBuf, uint8_t* pBuffer) {
  return initialise<uint16_t, 3>(ppState, srcRoi, rate, pKernel, kernelSize, mode, pStateBuf, pBuffer);
}
// Float images take float kernels, which selects the overload of prepareTaps that normalizes.
KelResult keliPyramidLayerDownInit_32f_C1R(KelPyramidDownState** ppState, KelSize srcRoi, float rate,
                                           const float* pKernel, int kernelSize, KelPyramidMode mode,
                                           uint8_t* pStateBuf, uint8_t* pBuffer) {
  return initialise<float, 1>(ppState, srcRoi, rate, pKernel, kernelSize, mode, pStateBuf, pBuffer);
}
KelResult keliPyramidLayerDownInit_32f_C3R(KelPyramidDownState** ppState, KelSize srcRoi, float rate,
                                           const float* pKernel, int kernelSize, KelPyramidMode mode,
                                           uint8_t* pStateBuf, uint8_t* pBuffer) {
  return initialise<float, 3>(ppState, srcRoi, rate, pKernel, kernelSize, mode, pStateBuf, pBuffer);
}
// The 64-bit interface has a state type of its own, which keeps the two kinds from being mixed up.
KelResult keliPyramidLayerDownInit_32f_C1R_L(KelPyramidDownStateL** ppState, KelSizeL srcRoi, float rate,
                                             const float* pKernel, int kernelSize, KelPyramidMode mode,
                                             uint8_t* pStateBuf, uint8_t* pBuffer) {
  return initialise<float, 1>(ppState, srcRoi, rate, pKernel, kernelSize, mode, pStateBuf, pBuffer);
}

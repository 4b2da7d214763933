// One level up: an image is enlarged and smoothed.
#include "kelcv/pyramids.h"
#include "pyramids/layer_state.h"
#include "pyramids/up/double_size.h"
#include "pyramids/up/enlarge.h"

namespace kel {
namespace {

// Is the kernel 1 4 6 4 1? Only that of floats is known by its scaled taps.
template <class T> bool isBinomial(const LayerState& state, const Tap<T>* taps) {
  if constexpr (sizeof(T) == 1) return state.isBinomial;
  return state.kernelSize == 5 && taps[0] == 0.375f && taps[1] == 0.25f && taps[2] == 0.0625f;
}

template <int Channels, bool Wide = false, class T, class Size>
KelResult layerUp(const T* src, int64_t srcStep, Size srcSize, T* dst, int64_t dstStep, Size dstSize, void* state) {
  Rows<const T> source(src, srcStep);
  const Rows<T> target(dst, dstStep);
  const KelSizeL from = widen(srcSize), to = widen(dstSize);
  if (const KelResult failed = checkLayer<T, Channels>(LayerDirection::up, source, from, target, to, state))
    return failed;
  const LayerState record = readState(state);
  const KelSizeL least = smallestFinerSize(from, record.rate), most = largestFinerSize(from, record.rate);
  if (to.width < least.width || to.height < least.height || to.width > most.width || to.height > most.height)
    return kelErrSize;

  Scratch memory = memoryBehindRecord(state);
  const Tap<T>* const taps = takeKernel<T>(memory, record.kernelSize);

  // The result may overwrite the source: then that is needed as it was.
  if (source[from.height] > target[0] && target[to.height] > source[0]) {
    const int64_t rowSize = from.width * Channels * int64_t(sizeof(T));
    const Rows<T> copy(memory.take<T>(from.width * from.height * Channels), rowSize);
    for (int64_t y = 0; y < from.height; ++y) CopyRowKernel_8u(source[y], copy[y], rowSize);
    source = copy;
  }

  if constexpr (Channels == 1 && sizeof(T) != 2) {
    if (record.rate == 2 && isBinomial<T>(record, taps)) {
      doubleSize(source, from, target, to, memory);
      return kelOk;
    }
  }
  const auto enlarge = [&]<class Shares>(Shares) {
    Enlargement<T, Channels, Wide, Shares>(source, from, target, to, record.rate, record.kernelSize, taps, memory)
        .run();
    return kelOk;
  };
  if constexpr (sizeof(T) == 1) {
    const bool overshoots = std::any_of(taps, taps + record.kernelSize / 2 + 1, [](int32_t tap) { return tap < 0; });
    return overshoots ? enlarge(OvershootingByteShares()) : enlarge(ByteShares());
  } else {
    return enlarge(FloatShares<T>());
  }
}

}  // namespace
}  // namespace kel

KelResult keliPyramidLayerUp_8u_C1R(const uint8_t* pSrc, int srcStep, KelSize srcRoiSize, uint8_t* pDst, int dstStep,
                                    KelSize dstRoiSize, KelPyramidUpState* pState) {
  return kel::layerUp<1>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}
KelResult keliPyramidLayerUp_8u_C3R(const uint8_t* pSrc, int srcStep, KelSize srcRoiSize, uint8_t* pDst, int dstStep,
                                    KelSize dstRoiSize, KelPyramidUpState* pState) {
  return kel::layerUp<3>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}
KelResult keliPyramidLayerUp_16u_C1R(const uint16_t* pSrc, int srcStep, KelSize srcRoiSize, uint16_t* pDst, int dstStep,
                                     KelSize dstRoiSize, KelPyramidUpState* pState) {
  return kel::layerUp<1>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}
KelResult keliPyramidLayerUp_16u_C3R(const uint16_t* pSrc, int srcStep, KelSize srcRoiSize, uint16_t* pDst, int dstStep,
                                     KelSize dstRoiSize, KelPyramidUpState* pState) {
  return kel::layerUp<3>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}
KelResult keliPyramidLayerUp_32f_C1R(const float* pSrc, int srcStep, KelSize srcRoiSize, float* pDst, int dstStep,
                                     KelSize dstRoiSize, KelPyramidUpState* pState) {
  return kel::layerUp<1>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}
KelResult keliPyramidLayerUp_32f_C3R(const float* pSrc, int srcStep, KelSize srcRoiSize, float* pDst, int dstStep,
                                     KelSize dstRoiSize, KelPyramidUpState* pState) {
  return kel::layerUp<3>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}
KelResult keliPyramidLayerUp_32f_C1R_L(const float* pSrc, int64_t srcStep, KelSizeL srcRoiSize, float* pDst,
                                       int64_t dstStep, KelSizeL dstRoiSize, KelPyramidUpStateL* pState) {
  return kel::layerUp<1, true>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}

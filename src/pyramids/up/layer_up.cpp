// One level up: an image is enlarged and smoothed.
#include "kelcv/pyramids.h"
#include "pyramids/layer_state.h"
#include "pyramids/up/double_size.h"
#include "pyramids/up/enlarge.h"

namespace kel::pyramids {
namespace {

// Enlarges an image by one pyramid level, for bytes, 16-bit integers and floats with one or three
// channels. The entry points hand over to `layerUp`, which checks its arguments, takes the kernel
// out of a state prepared beforehand, and copies the source if the result would overwrite it. Rate
// 2 then goes to `doubleSize`, any other rate to `Enlargement`, and in both the arithmetic is
// chosen by the pixel type and the taps. The working memory lies in the state itself, behind its
// record, so two calls must not use one state at the same time.
bool hasNegative(const int32_t* taps, int half) {
  return std::any_of(taps, taps + half + 1, [](int32_t tap) { return tap < 0; });
}

// At rate 2. 1 4 6 4 1 has borders of its own: see `repeatsLast`.
template <int Channels, class T>
void doubleSize(Rows<const T> source, KelSizeL from, Rows<T> target, KelSizeL to, const LayerState& state,
                const Tap<T>* taps, Scratch memory) {
  // Only the centre and one side of the kernel are kept: a size of 5 gives a half of 2 and the
  // taps taps[0] to taps[2].
  const int half = state.kernelSize / 2;
  const auto run = [&](const auto& onOld, const auto& between, int half, bool repeatsLast) {
    doubleSize<Channels>(source, from, target, to, half, onOld, between, repeatsLast, memory);
  };
  // The class of taps comes as an empty `std::type_identity` value, because a lambda's template
  // argument is awkward to name in a call. Two sets are made from the same taps, one for new
  // pixels that fall on an old one and one for those between two.
  const auto runAny = [&]<class Taps>(std::type_identity<Taps>) {
    const Taps onOld(false, taps, half, memory), between(true, taps, half, memory);
    run(onOld, between, half, false);
  };
  if constexpr (sizeof(T) == 1) {
    const SmallKernel kernel = findSmallKernel(taps, half);
    // No bits means that no small kernel was found, and the general classes take over. A small one
    // has five taps: on an old pixel three of them meet old pixels (distances 2, 0, 2), between
    // two only two do (1 and 1). For 1 4 6 4 1 that is 1 6 1 and 4 4, both with the sum 8.
    if (kernel.sumBits > 0)
      run(SmallTaps<3>{kernel}, SmallTaps<2>{kernel}, 2, Channels == 1 && state.isBinomial);
    else if (hasNegative(taps, half))
      runAny(std::type_identity<OvershootingByteTaps>());
    else
      runAny(std::type_identity<ByteTaps>());
  } else {
    if constexpr (std::is_same_v<T, float> && Channels == 1) {
      // These are 6/16, 4/16 and 1/16, which floats hold exactly, so a plain comparison will do. A
      // kernel that is off by one bit takes the general way below.
      if (half == 2 && taps[0] == 0.375f && taps[1] == 0.25f && taps[2] == 0.0625f) {
        // Unlike with bytes, `repeatsLast` is set here only if the source is a single column or
        // row.
        const bool isColumn = from.width == 1, isRow = from.height == 1;
        return run(FloatBinomialTaps<3>{isColumn, isRow}, FloatBinomialTaps<2>{isColumn, isRow}, 2, isColumn || isRow);
      }
    }
    runAny(std::type_identity<FloatTaps>());
  }
}

template <int Channels, bool Wide = false, class T, class Size>
KelResult layerUp(const T* src, int64_t srcStep, Size srcSize, T* dst, int64_t dstStep, Size dstSize, void* state) {
  Rows<const T> source(src, srcStep);
  const Rows<T> target(dst, dstStep);
  const KelSizeL from = widen(srcSize), to = widen(dstSize);
  if (const KelResult failed = checkLayer<T, Channels>(LayerDirection::up, source, from, target, to, state))
    return failed;
  const LayerState record = readState(state);
  // Any size from the least to the most is accepted, both included, and width and height are
  // judged separately.
  const KelSizeL least = smallestFinerSize(from, record.rate), most = largestFinerSize(from, record.rate);
  if (to.width < least.width || to.height < least.height || to.width > most.width || to.height > most.height)
    return kelErrSize;

  Scratch memory = memoryBehindRecord(state);
  // The kernel has to be taken before anything else: it lies first behind the record, and the copy
  // and the working rows below get what follows it.
  const Tap<T>* const taps = takeKernel<T>(memory, record.kernelSize);

  // The result may overwrite the source: then that is needed as it was.
  const int64_t width = from.width * Channels;
  // Widths are counted in values here, not pixels: 100 pixels of three channels are 300.
  if (overlap(source, {width, from.height}, target, {to.width * Channels, to.height})) {
    // The copy has no gaps between its rows: 10 pixels of three 16-bit channels make a step of 60
    // bytes.
    const Rows<T> copy(memory.take<T>(width * from.height), width * int64_t(sizeof(T)));
    copyRows(source, copy, width, from.height);
    source = copy;
  }

  if (record.rate == 2) {
    doubleSize<Channels>(source, from, target, to, record, taps, memory);
    return kelOk;
  }
  const auto enlarge = [&]<class Shares>(std::type_identity<Shares>) {
    Enlargement<T, Channels, Wide, Shares>(source, from, target, to, record.rate, record.kernelSize, taps, memory)
        .run();
  };
  // 16-bit integers go with the floats here. Only for bytes are the signs of the taps looked at,
  // since without a negative tap no sum of bytes can fall below 0.
  if constexpr (sizeof(T) > 1)
    enlarge(std::type_identity<FloatShares<T>>());
  else if (hasNegative(taps, record.kernelSize / 2))
    enlarge(std::type_identity<OvershootingByteShares>());
  else
    enlarge(std::type_identity<ByteShares>());
  return kelOk;
}

}  // namespace
}  // namespace kel::pyramids

using namespace kel::pyramids;

KelResult keliPyramidLayerUp_8u_C1R(const uint8_t* pSrc, int srcStep, KelSize srcRoiSize, uint8_t* pDst, int dstStep,
                                    KelSize dstRoiSize, KelPyramidUpState* pState) {
  return layerUp<1>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}
KelResult keliPyramidLayerUp_8u_C3R(const uint8_t* pSrc, int srcStep, KelSize srcRoiSize, uint8_t* pDst, int dstStep,
                                    KelSize dstRoiSize, KelPyramidUpState* pState) {
  return layerUp<3>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}
KelResult keliPyramidLayerUp_16u_C1R(const uint16_t* pSrc, int srcStep, KelSize srcRoiSize, uint16_t* pDst, int dstStep,
                                     KelSize dstRoiSize, KelPyramidUpState* pState) {
  return layerUp<1>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}
KelResult keliPyramidLayerUp_16u_C3R(const uint16_t* pSrc, int srcStep, KelSize srcRoiSize, uint16_t* pDst, int dstStep,
                                     KelSize dstRoiSize, KelPyramidUpState* pState) {
  return layerUp<3>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}
KelResult keliPyramidLayerUp_32f_C1R(const float* pSrc, int srcStep, KelSize srcRoiSize, float* pDst, int dstStep,
                                     KelSize dstRoiSize, KelPyramidUpState* pState) {
  return layerUp<1>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}
KelResult keliPyramidLayerUp_32f_C3R(const float* pSrc, int srcStep, KelSize srcRoiSize, float* pDst, int dstStep,
                                     KelSize dstRoiSize, KelPyramidUpState* pState) {
  return layerUp<3>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}
// `Wide` reaches only `Enlargement`, so at rate 2 this takes the same way as the 32-bit interface.
KelResult keliPyramidLayerUp_32f_C1R_L(const float* pSrc, int64_t srcStep, KelSizeL srcRoiSize, float* pDst,
                                       int64_t dstStep, KelSizeL dstRoiSize, KelPyramidUpStateL* pState) {
  return layerUp<1, true>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}

// One level down: an image is smoothed and then reduced, row by row, so that smoothed rows never leave the cache.
#include "kelcv/pyramids.h"
#include "pyramids/down/byte_halving.h"
#include "pyramids/down/float_smoothing.h"
#include "pyramids/down/integer_smoothing.h"
#include "pyramids/down/small_image_smoothing.h"
#include "pyramids/layer_state.h"
#include "pyramids/place.h"

namespace kel::pyramids {
namespace {

template <class T> struct Images {
  Rows<const T> source;
  KelSizeL sourceSize;
  Rows<T> target;
  KelSizeL targetSize;
};

// --- From smoothed values to pixels ---

void storePixels(Floats smoothed, float* out) { store(out, smoothed); }

// Integers have three fraction bits: halves are rounded up.
Ints withoutFraction(Ints smoothed) { return (smoothed >> 3) + (smoothed >> 2 & 1); }
void storePixels(Ints smoothed, uint8_t* out) {
  store4Bytes(out, saturateToBytes(saturateToShorts(withoutFraction(smoothed), Ints()), Shorts()));
}
void storePixels(Ints smoothed, uint16_t* out) { store8Bytes(out, saturateToWords(withoutFraction(smoothed), Ints())); }

// smoothed(i) gives four values from i on. It may be asked for up to three behind the last one.
template <class T, class F> void fillRow(T* out, int64_t count, F smoothed) {
  int64_t i = 0;
  for (const int64_t whole = count & ~3; i < whole; i += 4) storePixels(smoothed(i), out + i);
  if (i < count) {
    T last[4];
    storePixels(smoothed(i), last);
    std::memcpy(out + i, last, size_t(count - i) * sizeof(T));
  }
}

// --- Half the size ---

// Every second pixel of every second row. At rates that are nearly 2, the result can be a little larger or
// smaller than that: then the last row and column are repeated or left out.
template <class Value, class T, class Sums>
void halve(const Images<T>& images, const Sums& sums, int kernelSize, Scratch memory) {
  SmoothedRows<Sums> rows(sums, images.source, images.sourceSize, kernelSize, memory);
  void* const spare = memory.take<T>(rows.spareValues(images.sourceSize.width, kernelSize));
  Value* const smoothed = memory.take<Value>(sums.kept.count() + 3);
  const int64_t width = images.targetSize.width * Sums::channels, made = std::min(width, sums.kept.count());
  const int64_t height = images.targetSize.height, madeRows = std::min(height, (images.sourceSize.height + 1) / 2);
  for (int64_t y = 0; y < madeRows; ++y) {
    T* const out = images.target.from(y, 0).first();
    if constexpr (!std::is_same_v<Value, T>) {
      rows.make(2 * y, spare, smoothed);
      fillRow(out, made, [=](int64_t i) { return load<Ints>(smoothed + i); });
    } else if (sums.kept.count() <= width) {
      rows.make(2 * y, spare, out);
    } else {
      rows.make(2 * y, spare, smoothed);
      std::memcpy(out, smoothed, size_t(made) * sizeof(T));
    }
    for (int64_t i = made; i < width; ++i) anywhere(out)[i] = anywhere(out)[i - Sums::channels];
  }
  for (int64_t y = madeRows; y < height; ++y)
    CopyRowKernel_8u(images.target[y - 1], images.target[y], width * int64_t(sizeof(T)));
}

// --- Any other size: bilinear ---

// The larger image's last pixel has no neighbour behind it.
struct Position : FinerPlace {
  bool isLast;
  Position(int64_t i, float rate, int64_t size) : FinerPlace(i, rate), isLast(before >= size - 1) {
    before = std::min(before, size - 1);
  }
};

// The 64-bit interface has a formula of its own, which can differ in the last bit.
template <bool Wide, class F> Floats between(Floats a, Floats b, F fraction) {
  return Wide ? a + (b - a) * fraction : (1 - fraction) * a + fraction * b;
}
template <bool Wide, class F> Ints between(Ints a, Ints b, F fraction) {
  const Floats value = toFloats(a) * (1 - fraction) + toFloats(b) * fraction + 0.5f;
  return truncateToInts(minimum(value, spread(0x1.fffffep30f)));  // the largest that fits
}

// Makes a row as short as the result, in place: no pixel moves to the right.
template <int Channels, bool Wide, class Value> void shortenRow(Value* row, int64_t from, int64_t to, float rate) {
  using V = Lanes<Value>;
  const auto move = [=](int64_t x, int64_t before, bool isLast, float fraction) {
    const Value* const pixel = row + before * Channels;
    const V left = load<V>(pixel), value = isLast ? left : between<Wide>(left, load<V>(pixel + Channels), fraction);
    std::memcpy(row + x * Channels, &value, Channels * sizeof(Value));
  };
  int64_t x = 0;
  // Only the last pixel can lie on the last one of the source, which has no neighbour: it is left to the loop below.
  for (const int64_t end = std::min(to, firstFarPixel(rate)); x + 4 < end; x += 4) {
    const Floats place = toFloats(spread(int32_t(x)) + Ints{0, 1, 2, 3}) * rate;
    const Ints before = truncateToInts(place);
    const Floats fraction = place - toFloats(before);
    if constexpr (Channels == 1) {
      const auto pair = [=](int i) { return load8Bytes<V>(row + before[i]); };
      const V lower = zipLow(pair(0), pair(1)), upper = zipLow(pair(2), pair(3));
      const V left = arrange<0, 1, 4, 5>(lower, upper);
      const V right = arrange<2, 3, 6, 7>(lower, upper);
      store(row + x, between<Wide>(left, right, fraction));
    } else {
      for (int i = 0; i < 4; ++i) move(x + i, before[i], false, fraction[i]);
    }
  }
  for (; x < to; ++x) {
    const Position at(x, rate, from);
    move(x, at.before, at.isLast, at.fraction);
  }
}

template <bool Wide, class Value, class T, class Sums>
void resample(const Images<T>& images, float rate, const Sums& sums, int kernelSize, Scratch memory) {
  const KelSizeL from = images.sourceSize, to = images.targetSize;
  SmoothedRows<Sums> rows(sums, images.source, from, kernelSize, memory);

  // The last two rows that were smoothed and shortened: an even one and an odd one.
  const int64_t length = rows.spareValues(from.width, kernelSize);
  Value* const kept[] = {memory.takeZeros<Value>(length), memory.takeZeros<Value>(length)};
  int64_t number[] = {-1, -1};
  const auto row = [&](int64_t y) {
    Value* const line = kept[y % 2];
    if (number[y % 2] != y) {
      rows.make(y, line, line);
      shortenRow<Sums::channels, Wide>(line, from.width, to.width, rate);
      number[y % 2] = y;
    }
    return line;
  };
  for (int64_t y = 0; y < to.height; ++y) {
    const Position at(y, rate, from.height);
    T* const out = images.target.from(y, 0).first();
    const int64_t count = to.width * Sums::channels;
    const Value* const upper = row(at.before);
    const auto above = [=](int64_t i) { return load<Lanes<Value>>(upper + i); };
    if (at.isLast) {
      fillRow(out, count, above);
      continue;
    }
    // Exactly on a row the next one has no share, which only floats could tell, if they are infinite.
    const bool isOnRow = at.fraction == 0 && !std::is_same_v<T, float>;
    const Value* const lower = isOnRow ? upper : row(at.before + 1);
    fillRow(out, count, [=, fraction = at.fraction](int64_t i) {
      return between<Wide>(above(i), load<Lanes<Value>>(lower + i), fraction);
    });
  }
}

// --- Which arithmetic ---

// Spacing is 2 if the result is half as large.
template <int Spacing, bool Wide, int Channels, class T>
void reduce(const Images<T>& images, const LayerState& state, const Tap<T>* taps, Scratch memory) {
  using Value = std::conditional_t<std::is_same_v<T, float>, float, int32_t>;
  const int kernelSize = state.kernelSize, half = kernelSize / 2;
  const KeptValues kept{images.sourceSize.width, Channels, Spacing};

  const auto run = [&](const auto& sums) {
    if constexpr (Spacing == 2)
      halve<Value>(images, sums, kernelSize, memory);
    else
      resample<Wide, Value>(images, state.rate, sums, kernelSize, memory);
  };
  if (kernelSize >= images.sourceSize.width || kernelSize >= images.sourceSize.height)
    return run(SmallImageSmoothing<T, Channels>{taps, half, kept});
  if constexpr (std::is_same_v<T, float>) {
    if (half == 1) return run(FloatSmoothing<Channels, 1, Spacing>{taps, half, kept});
    if (half == 2) return run(FloatSmoothing<Channels, 2, Spacing>{taps, half, kept});
    run(FloatSmoothing<Channels, 0, Spacing>{taps, half, kept});
  } else {
    if (half == 1) return run(IntegerSmoothing<T, Channels, 1>{taps, half, kept});
    if (half == 2) {
      if constexpr (sizeof(T) == 1 && Channels == 1 && Spacing == 2) {
        // Up to here twice the sum of a row fits into 16 bits.
        const bool isMild = std::abs(taps[0]) + 2 * (std::abs(taps[1]) + std::abs(taps[2])) <= 16384;
        if (isMild) return halve<uint8_t>(images, ByteHalving<int16_t>{taps, kept}, kernelSize, memory);
        return halve<uint8_t>(images, ByteHalving<int32_t>{taps, kept}, kernelSize, memory);
      } else {
        return run(IntegerSmoothing<T, Channels, 2>{taps, half, kept});
      }
    }
    run(IntegerSmoothing<T, Channels, 0>{taps, half, kept});
  }
}

template <int Channels, bool Wide = false, class T, class Size>
KelResult layerDown(const T* src, int64_t srcStep, Size srcSize, T* dst, int64_t dstStep, Size dstSize, void* state) {
  Images<T> images{{src, srcStep}, widen(srcSize), {dst, dstStep}, widen(dstSize)};
  const Rows<T> target = images.target;
  const KelSizeL size = images.targetSize;
  if (const KelResult failed =
          checkLayer<T, Channels>(LayerDirection::down, images.source, images.sourceSize, target, size, state))
    return failed;
  const LayerState record = readState(state);
  if (!isSame(size, coarserSize(images.sourceSize, record.rate))) return kelErrSize;

  Scratch memory = memoryBehindRecord(state);
  const Tap<T>* const taps = takeKernel<T>(memory, record.kernelSize);

  // The result may overwrite the source, but not before all of it is read.
  const int64_t width = size.width * Channels;
  const bool shared = overlap(images.source, {images.sourceSize.width * Channels, images.sourceSize.height}, target,
                              {width, size.height});
  if (shared) images.target = {memory.take<T>(size.height * width), width * int64_t(sizeof(T))};
  if (double(record.rate) >= 1.99998 && double(record.rate) <= 2.00002)
    reduce<2, Wide, Channels>(images, record, taps, memory);
  else
    reduce<1, Wide, Channels>(images, record, taps, memory);
  if (shared) copyRows(images.target, target, width, size.height);
  return kelOk;
}

}  // namespace
}  // namespace kel::pyramids

using namespace kel::pyramids;

KelResult keliPyramidLayerDown_8u_C1R(const uint8_t* pSrc, int srcStep, KelSize srcRoiSize, uint8_t* pDst, int dstStep,
                                      KelSize dstRoiSize, KelPyramidDownState* pState) {
  return layerDown<1>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}
KelResult keliPyramidLayerDown_8u_C3R(const uint8_t* pSrc, int srcStep, KelSize srcRoiSize, uint8_t* pDst, int dstStep,
                                      KelSize dstRoiSize, KelPyramidDownState* pState) {
  return layerDown<3>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}
KelResult keliPyramidLayerDown_16u_C1R(const uint16_t* pSrc, int srcStep, KelSize srcRoiSize, uint16_t* pDst,
                                       int dstStep, KelSize dstRoiSize, KelPyramidDownState* pState) {
  return layerDown<1>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}
KelResult keliPyramidLayerDown_16u_C3R(const uint16_t* pSrc, int srcStep, KelSize srcRoiSize, uint16_t* pDst,
                                       int dstStep, KelSize dstRoiSize, KelPyramidDownState* pState) {
  return layerDown<3>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}
KelResult keliPyramidLayerDown_32f_C1R(const float* pSrc, int srcStep, KelSize srcRoiSize, float* pDst, int dstStep,
                                       KelSize dstRoiSize, KelPyramidDownState* pState) {
  return layerDown<1>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}
KelResult keliPyramidLayerDown_32f_C3R(const float* pSrc, int srcStep, KelSize srcRoiSize, float* pDst, int dstStep,
                                       KelSize dstRoiSize, KelPyramidDownState* pState) {
  return layerDown<3>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}
KelResult keliPyramidLayerDown_32f_C1R_L(const float* pSrc, int64_t srcStep, KelSizeL srcRoiSize, float* pDst,
                                         int64_t dstStep, KelSizeL dstRoiSize, KelPyramidDownStateL* pState) {
  return layerDown<1, true>(pSrc, srcStep, srcRoiSize, pDst, dstStep, dstRoiSize, pState);
}

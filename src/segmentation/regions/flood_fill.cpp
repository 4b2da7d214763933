// Flood fills. Pixels that equal the seed or lie in a range around it are filled as they are found; fills that
// compare neighbours keep a map of what they have taken.
#include "segmentation/regions/flood_fill.h"

#include "core/check.h"
#include "core/numbers.h"
#include "kelcv/segmentation.h"
#include "segmentation/buffer_size.h"
#include "segmentation/regions/region_grower.h"

namespace kel::segmentation {
namespace {

enum Reach { fourNeighbours = 0, eightNeighbours = 1 };

// What all fills are given.
template <class T, int Channels> struct Fill {
  Rows<T> image;
  KelSize size;
  KelPoint seed;
  OwnPixel<T, Channels> newValue;
  KelFillRegion* region;
  void* buffer;

  KelResult check() const {
    if (!newValue || !region || !buffer) return kelErrNullPtr;
    if (const KelResult failed = checkImages(int64_t(size.width) * Channels, size.height, image)) return failed;
    if (seed.x < 0 || seed.x >= size.width || seed.y < 0 || seed.y >= size.height) return kelErrOutOfRange;
    return kelOk;
  }

  const Anywhere<T>* seedPixel() const { return image[seed.y] + int64_t(seed.x) * Channels; }

  KelResult report(const Extent& filled) const {
    *region = {double(filled.area), {}, filled.rect()};
    for (int c = 0; c < Channels; ++c) region->value[c] = double(newValue[c]);
    return kelOk;
  }
};

int64_t growthBytes(KelSize size) {
  return (int64_t(size.width) + 2) * (int64_t(size.height) + 2) + 16 * int64_t(size.width) * size.height + 64;
}

template <class T, int Channels, class Joins>
KelResult fillGrown(const Fill<T, Channels>& fill, Reach reach, const Joins& joins) {
  const int64_t pixels = int64_t(fill.size.width) * fill.size.height;
  Scratch scratch(fill.buffer);
  Run* const runs = scratch.take<Run>(pixels, alignof(Run));
  uint8_t* const taken = scratch.take<uint8_t>(pixels, 1);
  std::memset(taken, 0, size_t(pixels));

  RegionGrower<T, Channels, Joins> grower(fill.image, fill.size, reach, joins, taken, runs);
  const Extent grown = grower.grow(fill.seed);
  grower.paintRegion(fill.image, fill.newValue);
  return fill.report(grown);
}

template <class T, int Channels> KelResult fillEqual(const Fill<T, Channels>& fill, Reach reach) {
  if (const KelResult failed = fill.check()) return failed;
  const Interval<T, Channels> equal(fill.seedPixel(), fill.seedPixel());
  if (equal.contains(anywhere<const T>(fill.newValue))) return kelOk;
  return fill.report(
      fillInterval<T, Channels>(fill.image, fill.size, fill.seed, equal, fill.newValue, reach, 0, fill.buffer));
}

template <class T, int Channels>
KelResult fillGradient(const Fill<T, Channels>& fill, const T* minDelta, const T* maxDelta, Reach reach) {
  if (!minDelta || !maxDelta) return kelErrNullPtr;
  if (const KelResult failed = fill.check()) return failed;
  if constexpr (std::is_floating_point_v<T>) {
    for (int c = 0; c < Channels; ++c) {
      if (minDelta[c] < 0 || maxDelta[c] < 0) return kelErrOutOfRange;
    }
  }
  return fillGrown(fill, reach, Tolerance<T, Channels>(minDelta, maxDelta));
}

template <class T, int Channels>
KelResult fillRange(const Fill<T, Channels>& fill, const T* minDelta, const T* maxDelta, Reach reach,
                    bool returnsIfPainted = false) {
  if (!minDelta || !maxDelta) return kelErrNullPtr;
  if (const KelResult failed = fill.check()) return failed;
  const auto* const seed = fill.seedPixel();
  if (returnsIfPainted && Interval<T, Channels>(seed, seed).contains(anywhere<const T>(fill.newValue))) return kelOk;

  T low[Channels], high[Channels];
  for (int c = 0; c < Channels; ++c) {
    if constexpr (std::is_floating_point_v<T>) {
      low[c] = seed[c] - minDelta[c];
      high[c] = seed[c] + maxDelta[c];
    } else {
      low[c] = saturate<T>(int64_t(seed[c]) - minDelta[c]);
      high[c] = saturate<T>(int64_t(seed[c]) + maxDelta[c]);
    }
  }
  const Interval<T, Channels> range(anywhere(low), anywhere(high));
  if (range.contains(anywhere<const T>(fill.newValue))) {
    // Painted pixels would look as if they were still to be filled.
    return fillGrown(fill, reach,
                     [range](const Anywhere<T>* pixel, const Anywhere<T>*) { return range.contains(pixel); });
  }
  const int64_t capacity = int64_t(fill.size.width) * fill.size.height / 4;
  return fill.report(
      fillInterval<T, Channels>(fill.image, fill.size, fill.seed, range, fill.newValue, reach, capacity, fill.buffer));
}

}  // namespace
}  // namespace kel::segmentation

KelResult keliFloodFillGetSize(KelSize roiSize, int* pBufferSize) {
  return kel::segmentation::answerSize(roiSize, kel::segmentation::fillBytes, pBufferSize, UINT32_MAX);
}
KelResult keliFloodFillGetSize_Grad(KelSize roiSize, int* pBufferSize) {
  return kel::segmentation::answerSize(roiSize, kel::segmentation::growthBytes, pBufferSize, UINT32_MAX);
}

KelResult keliFloodFill_4Con_8u_C1IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed, uint8_t newVal,
                                     KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillEqual<uint8_t, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                                  kel::segmentation::fourNeighbours);
}
KelResult keliFloodFill_8Con_8u_C1IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed, uint8_t newVal,
                                     KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillEqual<uint8_t, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                                  kel::segmentation::eightNeighbours);
}
KelResult keliFloodFill_4Con_8u_C3IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                     const uint8_t* pNewVal, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillEqual<uint8_t, 3>({{pImage, imageStep}, roiSize, seed, pNewVal, pRegion, pBuffer},
                                                  kel::segmentation::fourNeighbours);
}
KelResult keliFloodFill_8Con_8u_C3IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                     const uint8_t* pNewVal, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillEqual<uint8_t, 3>({{pImage, imageStep}, roiSize, seed, pNewVal, pRegion, pBuffer},
                                                  kel::segmentation::eightNeighbours);
}
KelResult keliFloodFill_4Con_16u_C1IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed, uint16_t newVal,
                                      KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillEqual<uint16_t, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                                   kel::segmentation::fourNeighbours);
}
KelResult keliFloodFill_8Con_16u_C1IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed, uint16_t newVal,
                                      KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillEqual<uint16_t, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                                   kel::segmentation::eightNeighbours);
}
KelResult keliFloodFill_4Con_16u_C3IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                      const uint16_t* pNewVal, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillEqual<uint16_t, 3>({{pImage, imageStep}, roiSize, seed, pNewVal, pRegion, pBuffer},
                                                   kel::segmentation::fourNeighbours);
}
KelResult keliFloodFill_8Con_16u_C3IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                      const uint16_t* pNewVal, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillEqual<uint16_t, 3>({{pImage, imageStep}, roiSize, seed, pNewVal, pRegion, pBuffer},
                                                   kel::segmentation::eightNeighbours);
}
KelResult keliFloodFill_4Con_32s_C1IR(int32_t* pImage, int imageStep, KelSize roiSize, KelPoint seed, int newVal,
                                      KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillEqual<int, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                              kel::segmentation::fourNeighbours);
}
KelResult keliFloodFill_8Con_32s_C1IR(int32_t* pImage, int imageStep, KelSize roiSize, KelPoint seed, int newVal,
                                      KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillEqual<int, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                              kel::segmentation::eightNeighbours);
}
KelResult keliFloodFill_4Con_32f_C1IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed, float newVal,
                                      KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillEqual<float, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                                kel::segmentation::fourNeighbours);
}
KelResult keliFloodFill_8Con_32f_C1IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed, float newVal,
                                      KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillEqual<float, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                                kel::segmentation::eightNeighbours);
}
KelResult keliFloodFill_4Con_32f_C3IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                      const float* pNewVal, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillEqual<float, 3>({{pImage, imageStep}, roiSize, seed, pNewVal, pRegion, pBuffer},
                                                kel::segmentation::fourNeighbours);
}
KelResult keliFloodFill_8Con_32f_C3IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                      const float* pNewVal, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillEqual<float, 3>({{pImage, imageStep}, roiSize, seed, pNewVal, pRegion, pBuffer},
                                                kel::segmentation::eightNeighbours);
}
KelResult keliFloodFill_Grad4Con_8u_C1IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed, uint8_t newVal,
                                         uint8_t minDelta, uint8_t maxDelta, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillGradient<uint8_t, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                                     &minDelta, &maxDelta, kel::segmentation::fourNeighbours);
}
KelResult keliFloodFill_Grad8Con_8u_C1IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed, uint8_t newVal,
                                         uint8_t minDelta, uint8_t maxDelta, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillGradient<uint8_t, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                                     &minDelta, &maxDelta, kel::segmentation::eightNeighbours);
}
KelResult keliFloodFill_Grad4Con_8u_C3IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                         const uint8_t* pNewVal, const uint8_t* pMinDelta, const uint8_t* pMaxDelta,
                                         KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillGradient<uint8_t, 3>({{pImage, imageStep}, roiSize, seed, pNewVal, pRegion, pBuffer},
                                                     pMinDelta, pMaxDelta, kel::segmentation::fourNeighbours);
}
KelResult keliFloodFill_Grad8Con_8u_C3IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                         const uint8_t* pNewVal, const uint8_t* pMinDelta, const uint8_t* pMaxDelta,
                                         KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillGradient<uint8_t, 3>({{pImage, imageStep}, roiSize, seed, pNewVal, pRegion, pBuffer},
                                                     pMinDelta, pMaxDelta, kel::segmentation::eightNeighbours);
}
KelResult keliFloodFill_Grad4Con_16u_C1IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          uint16_t newVal, uint16_t minDelta, uint16_t maxDelta, KelFillRegion* pRegion,
                                          uint8_t* pBuffer) {
  return kel::segmentation::fillGradient<uint16_t, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                                      &minDelta, &maxDelta, kel::segmentation::fourNeighbours);
}
KelResult keliFloodFill_Grad8Con_16u_C1IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          uint16_t newVal, uint16_t minDelta, uint16_t maxDelta, KelFillRegion* pRegion,
                                          uint8_t* pBuffer) {
  return kel::segmentation::fillGradient<uint16_t, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                                      &minDelta, &maxDelta, kel::segmentation::eightNeighbours);
}
KelResult keliFloodFill_Grad4Con_16u_C3IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          const uint16_t* pNewVal, const uint16_t* pMinDelta, const uint16_t* pMaxDelta,
                                          KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillGradient<uint16_t, 3>({{pImage, imageStep}, roiSize, seed, pNewVal, pRegion, pBuffer},
                                                      pMinDelta, pMaxDelta, kel::segmentation::fourNeighbours);
}
KelResult keliFloodFill_Grad8Con_16u_C3IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          const uint16_t* pNewVal, const uint16_t* pMinDelta, const uint16_t* pMaxDelta,
                                          KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillGradient<uint16_t, 3>({{pImage, imageStep}, roiSize, seed, pNewVal, pRegion, pBuffer},
                                                      pMinDelta, pMaxDelta, kel::segmentation::eightNeighbours);
}
KelResult keliFloodFill_Grad4Con_32f_C1IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed, float newVal,
                                          float minDelta, float maxDelta, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillGradient<float, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                                   &minDelta, &maxDelta, kel::segmentation::fourNeighbours);
}
KelResult keliFloodFill_Grad8Con_32f_C1IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed, float newVal,
                                          float minDelta, float maxDelta, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillGradient<float, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                                   &minDelta, &maxDelta, kel::segmentation::eightNeighbours);
}
KelResult keliFloodFill_Grad4Con_32f_C3IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          const float* pNewVal, const float* pMinDelta, const float* pMaxDelta,
                                          KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillGradient<float, 3>({{pImage, imageStep}, roiSize, seed, pNewVal, pRegion, pBuffer},
                                                   pMinDelta, pMaxDelta, kel::segmentation::fourNeighbours);
}
KelResult keliFloodFill_Grad8Con_32f_C3IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          const float* pNewVal, const float* pMinDelta, const float* pMaxDelta,
                                          KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillGradient<float, 3>({{pImage, imageStep}, roiSize, seed, pNewVal, pRegion, pBuffer},
                                                   pMinDelta, pMaxDelta, kel::segmentation::eightNeighbours);
}
KelResult keliFloodFill_Range4Con_8u_C1IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          uint8_t newVal, uint8_t minDelta, uint8_t maxDelta, KelFillRegion* pRegion,
                                          uint8_t* pBuffer) {
  return kel::segmentation::fillRange<uint8_t, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                                  &minDelta, &maxDelta, kel::segmentation::fourNeighbours);
}
KelResult keliFloodFill_Range8Con_8u_C1IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          uint8_t newVal, uint8_t minDelta, uint8_t maxDelta, KelFillRegion* pRegion,
                                          uint8_t* pBuffer) {
  return kel::segmentation::fillRange<uint8_t, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                                  &minDelta, &maxDelta, kel::segmentation::eightNeighbours, true);
}
KelResult keliFloodFill_Range4Con_8u_C3IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          const uint8_t* pNewVal, const uint8_t* pMinDelta, const uint8_t* pMaxDelta,
                                          KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillRange<uint8_t, 3>({{pImage, imageStep}, roiSize, seed, pNewVal, pRegion, pBuffer},
                                                  pMinDelta, pMaxDelta, kel::segmentation::fourNeighbours);
}
KelResult keliFloodFill_Range8Con_8u_C3IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          const uint8_t* pNewVal, const uint8_t* pMinDelta, const uint8_t* pMaxDelta,
                                          KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillRange<uint8_t, 3>({{pImage, imageStep}, roiSize, seed, pNewVal, pRegion, pBuffer},
                                                  pMinDelta, pMaxDelta, kel::segmentation::eightNeighbours);
}
KelResult keliFloodFill_Range4Con_16u_C1IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                           uint16_t newVal, uint16_t minDelta, uint16_t maxDelta,
                                           KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillRange<uint16_t, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                                   &minDelta, &maxDelta, kel::segmentation::fourNeighbours);
}
KelResult keliFloodFill_Range8Con_16u_C1IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                           uint16_t newVal, uint16_t minDelta, uint16_t maxDelta,
                                           KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillRange<uint16_t, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                                   &minDelta, &maxDelta, kel::segmentation::eightNeighbours);
}
KelResult keliFloodFill_Range4Con_16u_C3IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                           const uint16_t* pNewVal, const uint16_t* pMinDelta,
                                           const uint16_t* pMaxDelta, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillRange<uint16_t, 3>({{pImage, imageStep}, roiSize, seed, pNewVal, pRegion, pBuffer},
                                                   pMinDelta, pMaxDelta, kel::segmentation::fourNeighbours);
}
KelResult keliFloodFill_Range8Con_16u_C3IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                           const uint16_t* pNewVal, const uint16_t* pMinDelta,
                                           const uint16_t* pMaxDelta, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillRange<uint16_t, 3>({{pImage, imageStep}, roiSize, seed, pNewVal, pRegion, pBuffer},
                                                   pMinDelta, pMaxDelta, kel::segmentation::eightNeighbours);
}
KelResult keliFloodFill_Range4Con_32f_C1IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed, float newVal,
                                           float minDelta, float maxDelta, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillRange<float, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                                &minDelta, &maxDelta, kel::segmentation::fourNeighbours);
}
KelResult keliFloodFill_Range8Con_32f_C1IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed, float newVal,
                                           float minDelta, float maxDelta, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillRange<float, 1>({{pImage, imageStep}, roiSize, seed, &newVal, pRegion, pBuffer},
                                                &minDelta, &maxDelta, kel::segmentation::eightNeighbours);
}
KelResult keliFloodFill_Range4Con_32f_C3IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                           const float* pNewVal, const float* pMinDelta, const float* pMaxDelta,
                                           KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillRange<float, 3>({{pImage, imageStep}, roiSize, seed, pNewVal, pRegion, pBuffer},
                                                pMinDelta, pMaxDelta, kel::segmentation::fourNeighbours);
}
KelResult keliFloodFill_Range8Con_32f_C3IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                           const float* pNewVal, const float* pMinDelta, const float* pMaxDelta,
                                           KelFillRegion* pRegion, uint8_t* pBuffer) {
  return kel::segmentation::fillRange<float, 3>({{pImage, imageStep}, roiSize, seed, pNewVal, pRegion, pBuffer},
                                                pMinDelta, pMaxDelta, kel::segmentation::eightNeighbours);
}

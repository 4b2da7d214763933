// The smallest and the largest value of a region, and where they stand first.
#include <algorithm>
#include <cstring>
#include <limits>

#include "kelcv/statistics.h"
#include "statistics/check.h"
#include "statistics/extrema.h"

namespace kel {
namespace {

// Follows the smallest or the largest value, and the first row that holds it.
template <class T, bool Largest> class Extreme {
  static constexpr T limit(bool high) {
    using Limits = std::numeric_limits<T>;
    if constexpr (Limits::has_infinity) return high ? Limits::infinity() : -Limits::infinity();
    return high ? Limits::max() : Limits::min();
  }
  static constexpr T kWorst = limit(!Largest), kBest = limit(Largest);

 public:
  T value = kWorst;
  int64_t row;

  explicit Extreme(int64_t firstRow) : row(firstRow) {}

  void add(Bytes ignored, Lanes<T> v) {
    // All bits set are the largest integer, and a NaN, which minimum and maximum pass over.
    const bool zeroInstead = Largest && std::is_integral_v<T>;
    v = (Lanes<T>)(zeroInstead ? (Bytes)v & ~ignored : (Bytes)v | ignored);
    best_[0] = better(v, best_[0]);
    std::swap(best_[0], best_[1]);  // by turns, so that no vector waits for the one before
  }
  void endRow(int64_t y) {
    const Lanes<T> best = better(best_[0], best_[1]), before = spread(value);
    if (!signBits(better(best, before) != before)) return;
    for (int i = 0; i < laneCount<T>; ++i) value = Largest ? std::max<T>(value, best[i]) : std::min<T>(value, best[i]);
    row = y;
  }
  bool isFinal() const { return value == kBest; }

 private:
  static Lanes<T> better(Lanes<T> a, Lanes<T> b) { return Largest ? maximum(a, b) : minimum(a, b); }
  Lanes<T> best_[2] = {spread(kWorst), spread(kWorst)};
};

// The first row in which the mask selects a pixel, or the height if there is none.
int64_t firstSelectedRow(Rows<const uint8_t> mask, KelSize size) {
  // A row of zeros equals itself moved by one byte.
  const auto isZero = [&](const uint8_t* row) { return !row[0] && !std::memcmp(row, row + 1, size_t(size.width - 1)); };
  int64_t y = 0;
  while (y < size.height && isZero(mask[y])) ++y;
  return y;
}

template <class T, int Channels, bool Masked>
KelResult extrema(const Region<T, Channels, Masked>& region, float* pMinVal, float* pMaxVal, KelPoint* pMinIndex,
                  KelPoint* pMaxIndex) {
  if (const KelResult wrong = region.check()) return wrong;
  const bool wantsMin = pMinVal || pMinIndex, wantsMax = pMaxVal || pMaxIndex;
  if (!wantsMin && !wantsMax) return Masked ? kelWarnNothingComputed : kelOk;

  const int64_t width = region.size.width, height = region.size.height;
  const int64_t firstRow = Masked ? firstSelectedRow(region.mask, region.size) : 0;
  if (firstRow == height) {
    if (pMinVal) *pMinVal = 0;
    if (pMaxVal) *pMaxVal = 0;
    if (pMinIndex) *pMinIndex = {0, 0};
    if (pMaxIndex) *pMaxIndex = {0, 0};
    return kelWarnNothingComputed;
  }

  const Gather<T, Channels> gather(region.channel);
  Extreme<T, false> smallest(firstRow);
  Extreme<T, true> largest(firstRow);
  const auto add = [&](Bytes ignored, Lanes<T> v) {
    smallest.add(ignored, v);
    largest.add(ignored, v);
  };
  for (int64_t y = firstRow; y < height; ++y) {
    forEachVector<T, Channels, Masked>(gather, region.mask[y], 0, width, add, region.image[y]);
    smallest.endRow(y);
    largest.endRow(y);
    if ((smallest.isFinal() || !wantsMin) && (largest.isFinal() || !wantsMax)) break;
  }

  // The column is looked for only now, in the one row that matters.
  const auto report = [&](const auto& extreme, float* pValue, KelPoint* pIndex) {
    if (pValue) *pValue = float(extreme.value);
    if (!pIndex) return;
    const int64_t x = FindValueIndex<T, Channels, Masked>(gather, region.image[extreme.row], width, extreme.value,
                                                          region.mask[extreme.row]);
    *pIndex = {x < width ? int32_t(x) : 0, int32_t(extreme.row)};  // not found only among NaNs
  };
  report(smallest, pMinVal, pMinIndex);
  report(largest, pMaxVal, pMaxIndex);
  if (Channels == 1 && !Masked && pMinVal && pMaxVal && smallest.value > largest.value) {
    // Every pixel is a NaN. This form alone says so.
    if (pMinIndex) *pMinIndex = {-1, 0};
    if (pMaxIndex) *pMaxIndex = {-1, 0};
  }
  return kelOk;
}

// Each row three times, while it is in the cache, and once from memory.
template <class T> KelResult extremaOfChannels(Rows<const T> image, KelSize size, T* pMin, T* pMax) {
  if (!image || !pMin || !pMax) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  Extreme<T, false> smallest[3] = {Extreme<T, false>(0), Extreme<T, false>(0), Extreme<T, false>(0)};
  Extreme<T, true> largest[3] = {Extreme<T, true>(0), Extreme<T, true>(0), Extreme<T, true>(0)};
  for (int64_t y = 0; y < size.height; ++y) {
    for (int c = 0; c < 3; ++c) {
      const auto add = [&, c](Bytes ignored, Lanes<T> v) {
        smallest[c].add(ignored, v);
        largest[c].add(ignored, v);
      };
      forEachVector<T, 3, false>(Gather<T, 3>(c + 1), nullptr, 0, size.width, add, image[y]);
      smallest[c].endRow(y);
      largest[c].endRow(y);
    }
  }
  for (int c = 0; c < 3; ++c) {
    anywhere(pMin)[c] = smallest[c].value;
    anywhere(pMax)[c] = largest[c].value;
  }
  return kelOk;
}

}  // namespace

KelResult MinMax_8u_C3CR(const uint8_t* pSrc, int srcStep, KelSize roiSize, uint8_t* pMin, uint8_t* pMax) {
  return extremaOfChannels<uint8_t>({pSrc, srcStep}, roiSize, pMin, pMax);
}
KelResult MinMax_16u_C3CR(const uint16_t* pSrc, int srcStep, KelSize roiSize, uint16_t* pMin, uint16_t* pMax) {
  return extremaOfChannels<uint16_t>({pSrc, srcStep}, roiSize, pMin, pMax);
}
KelResult MinMax_32f_C3CR(const float* pSrc, int srcStep, KelSize roiSize, float* pMin, float* pMax) {
  return extremaOfChannels<float>({pSrc, srcStep}, roiSize, pMin, pMax);
}

KelResult MaxIndxVector_32f(const float* pSrc, int len, float* pMax, uint32_t* pIndex) {
  if (!pSrc || !pMax) return kelErrNullPtr;
  if (len < 1) return kelErrSize;
  KelPoint place;
  extrema<float, 1, false>({{pSrc, int64_t(len) * 4}, {nullptr, 0}, {len, 1}, 1}, nullptr, pMax, nullptr, &place);
  if (pIndex) *pIndex = uint32_t(place.x);
  return kelOk;
}
KelResult MaxVector_32f(const float* pSrc, int len, float* pMax) { return MaxIndxVector_32f(pSrc, len, pMax, nullptr); }

}  // namespace kel

KelResult keliMinMaxIndx_8u_C1R(const uint8_t* pSrc, int srcStep, KelSize roiSize, float* pMinVal, float* pMaxVal,
                                KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return kel::extrema<uint8_t, 1, false>({{pSrc, srcStep}, {nullptr, 0}, roiSize, 1}, pMinVal, pMaxVal, pMinIndex,
                                         pMaxIndex);
}
KelResult keliMinMaxIndx_16u_C1R(const uint16_t* pSrc, int srcStep, KelSize roiSize, float* pMinVal, float* pMaxVal,
                                 KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return kel::extrema<uint16_t, 1, false>({{pSrc, srcStep}, {nullptr, 0}, roiSize, 1}, pMinVal, pMaxVal, pMinIndex,
                                          pMaxIndex);
}
KelResult keliMinMaxIndx_32f_C1R(const float* pSrc, int srcStep, KelSize roiSize, float* pMinVal, float* pMaxVal,
                                 KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return kel::extrema<float, 1, false>({{pSrc, srcStep}, {nullptr, 0}, roiSize, 1}, pMinVal, pMaxVal, pMinIndex,
                                       pMaxIndex);
}
KelResult keliMinMaxIndx_8u_C3CR(const uint8_t* pSrc, int srcStep, KelSize roiSize, int coi, float* pMinVal,
                                 float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return kel::extrema<uint8_t, 3, false>({{pSrc, srcStep}, {nullptr, 0}, roiSize, coi}, pMinVal, pMaxVal, pMinIndex,
                                         pMaxIndex);
}
KelResult keliMinMaxIndx_16u_C3CR(const uint16_t* pSrc, int srcStep, KelSize roiSize, int coi, float* pMinVal,
                                  float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return kel::extrema<uint16_t, 3, false>({{pSrc, srcStep}, {nullptr, 0}, roiSize, coi}, pMinVal, pMaxVal, pMinIndex,
                                          pMaxIndex);
}
KelResult keliMinMaxIndx_32f_C3CR(const float* pSrc, int srcStep, KelSize roiSize, int coi, float* pMinVal,
                                  float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return kel::extrema<float, 3, false>({{pSrc, srcStep}, {nullptr, 0}, roiSize, coi}, pMinVal, pMaxVal, pMinIndex,
                                       pMaxIndex);
}
KelResult keliMinMaxIndx_8u_C1MR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                 float* pMinVal, float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return kel::extrema<uint8_t, 1, true>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, 1}, pMinVal, pMaxVal, pMinIndex,
                                        pMaxIndex);
}
KelResult keliMinMaxIndx_16u_C1MR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                  KelSize roiSize, float* pMinVal, float* pMaxVal, KelPoint* pMinIndex,
                                  KelPoint* pMaxIndex) {
  return kel::extrema<uint16_t, 1, true>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, 1}, pMinVal, pMaxVal, pMinIndex,
                                         pMaxIndex);
}
KelResult keliMinMaxIndx_32f_C1MR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                  float* pMinVal, float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return kel::extrema<float, 1, true>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, 1}, pMinVal, pMaxVal, pMinIndex,
                                      pMaxIndex);
}
KelResult keliMinMaxIndx_8u_C3CMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                  int coi, float* pMinVal, float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return kel::extrema<uint8_t, 3, true>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, coi}, pMinVal, pMaxVal, pMinIndex,
                                        pMaxIndex);
}
KelResult keliMinMaxIndx_16u_C3CMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                   KelSize roiSize, int coi, float* pMinVal, float* pMaxVal, KelPoint* pMinIndex,
                                   KelPoint* pMaxIndex) {
  return kel::extrema<uint16_t, 3, true>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, coi}, pMinVal, pMaxVal,
                                         pMinIndex, pMaxIndex);
}
KelResult keliMinMaxIndx_32f_C3CMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                   int coi, float* pMinVal, float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex) {
  return kel::extrema<float, 3, true>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, coi}, pMinVal, pMaxVal, pMinIndex,
                                      pMaxIndex);
}

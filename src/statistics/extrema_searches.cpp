/*
 * Finds the smallest and largest values of each channel of three-channel images, or the largest of
 * a float vector, without masks. A search feeds every row to one or more Extreme trackers per
 * channel and stops early once none can improve. The templates around it check pointers and size,
 * run it on fresh trackers and write the results; where places are wanted, the column is looked up
 * afterwards in the row that the tracker kept. The lookup of a value in a block stands apart and
 * compares bits.
 */
#include "statistics/extrema_searches.h"

#include "statistics/extreme.h"

namespace kel::statistics {
namespace {

// Each row is read three times while it is in the cache, and once from memory.
template <class T, int Channels, class... Extremes>
void search(Rows<const T> image, KelSize size, Extremes (&... extremes)[Channels]) {
  for (int64_t y = 0; y < size.height; ++y) {
    // Stays true only if every tracker of every channel has reached its limit: for 8-bit minima
    // and maxima together, all three channels must have met both 0 and 255.
    bool isFinal = true;
    for (int c = 0; c < Channels; ++c) {
      const auto add = [&](Bytes, Lanes<T> v) { (extremes[c].add(v), ...); };
      forEachVector<T, Channels, false>(Gather<T, Channels>(c + 1), nullptr, 0, size.width, add, image[y]);
      (extremes[c].endRow(y), ...);
      isFinal &= (extremes[c].isFinal() && ...);
    }
    if (isFinal) return;
  }
}

// The step is not checked, so it must suit the image. On an error the outputs are left as they
// were.
template <class T> KelResult findBoth(Rows<const T> image, KelSize size, T* pMin, T* pMax) {
  if (!image || !pMin || !pMax) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  // The length of these arrays also tells search how many channels a pixel has.
  Extreme<T, false> smallest[3];
  Extreme<T, true> largest[3];
  search(image, size, smallest, largest);
  for (int c = 0; c < 3; ++c) {
    anywhere(pMin)[c] = smallest[c].value;
    anywhere(pMax)[c] = largest[c].value;
  }
  return kelOk;
}

template <int Channels, bool Largest, bool WithPlace, class T>
KelResult find(Rows<const T> image, KelSize size, T* pValue, uint32_t* pX = nullptr, uint32_t* pY = nullptr) {
  if (!image || !pValue || (WithPlace && (!pX || !pY))) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  // The trackers start at row 0, which is right even if nothing improves on the start: the largest
  // value of an all-zero 8-bit image is 0, first found in row 0.
  Extreme<T, Largest> found[Channels];
  search(image, size, found);
  for (int c = 0; c < Channels; ++c) {
    anywhere(pValue)[c] = found[c].value;
    if (!WithPlace) continue;
    // For the rows 4 9 and 9 1 the largest value is 9. The second 9 does not improve on the first,
    // so the row stays 0 and x becomes 1.
    const int64_t x = FindValueIndex(Gather<T, Channels>(c + 1), image[found[c].row], size.width, found[c].value);
    anywhere(pX)[c] = x < size.width ? uint32_t(x) : 0;  // not found only among NaNs
    anywhere(pY)[c] = uint32_t(found[c].row);
  }
  return kelOk;
}

}  // namespace

KelResult MinMax_8u_C3CR(const uint8_t* pSrc, int srcStep, KelSize roiSize, uint8_t* pMin, uint8_t* pMax) {
  return findBoth({pSrc, srcStep}, roiSize, pMin, pMax);
}
KelResult Min_8u_C3CR(const uint8_t* pSrc, int srcStep, KelSize roiSize, uint8_t* pMin) {
  return find<3, false, false>({pSrc, srcStep}, roiSize, pMin);
}
KelResult Max_8u_C3CR(const uint8_t* pSrc, int srcStep, KelSize roiSize, uint8_t* pMax) {
  return find<3, true, false>({pSrc, srcStep}, roiSize, pMax);
}
KelResult MinIndx_8u_C3CR(const uint8_t* pSrc, int srcStep, KelSize roiSize, uint8_t* pMin, uint32_t* pX,
                          uint32_t* pY) {
  return find<3, false, true>({pSrc, srcStep}, roiSize, pMin, pX, pY);
}
KelResult MaxIndx_8u_C3CR(const uint8_t* pSrc, int srcStep, KelSize roiSize, uint8_t* pMax, uint32_t* pX,
                          uint32_t* pY) {
  return find<3, true, true>({pSrc, srcStep}, roiSize, pMax, pX, pY);
}
KelResult MinMax_16u_C3CR(const uint16_t* pSrc, int srcStep, KelSize roiSize, uint16_t* pMin, uint16_t* pMax) {
  return findBoth({pSrc, srcStep}, roiSize, pMin, pMax);
}
KelResult Min_16u_C3CR(const uint16_t* pSrc, int srcStep, KelSize roiSize, uint16_t* pMin) {
  return find<3, false, false>({pSrc, srcStep}, roiSize, pMin);
}
KelResult Max_16u_C3CR(const uint16_t* pSrc, int srcStep, KelSize roiSize, uint16_t* pMax) {
  return find<3, true, false>({pSrc, srcStep}, roiSize, pMax);
}
KelResult MinIndx_16u_C3CR(const uint16_t* pSrc, int srcStep, KelSize roiSize, uint16_t* pMin, uint32_t* pX,
                           uint32_t* pY) {
  return find<3, false, true>({pSrc, srcStep}, roiSize, pMin, pX, pY);
}
KelResult MaxIndx_16u_C3CR(const uint16_t* pSrc, int srcStep, KelSize roiSize, uint16_t* pMax, uint32_t* pX,
                           uint32_t* pY) {
  return find<3, true, true>({pSrc, srcStep}, roiSize, pMax, pX, pY);
}
// A channel of nothing but NaNs gives infinity as its minimum and -infinity as its maximum.
KelResult MinMax_32f_C3CR(const float* pSrc, int srcStep, KelSize roiSize, float* pMin, float* pMax) {
  return findBoth({pSrc, srcStep}, roiSize, pMin, pMax);
}
KelResult Min_32f_C3CR(const float* pSrc, int srcStep, KelSize roiSize, float* pMin) {
  return find<3, false, false>({pSrc, srcStep}, roiSize, pMin);
}
KelResult Max_32f_C3CR(const float* pSrc, int srcStep, KelSize roiSize, float* pMax) {
  return find<3, true, false>({pSrc, srcStep}, roiSize, pMax);
}
KelResult MinIndx_32f_C3CR(const float* pSrc, int srcStep, KelSize roiSize, float* pMin, uint32_t* pX, uint32_t* pY) {
  return find<3, false, true>({pSrc, srcStep}, roiSize, pMin, pX, pY);
}
KelResult MaxIndx_32f_C3CR(const float* pSrc, int srcStep, KelSize roiSize, float* pMax, uint32_t* pX, uint32_t* pY) {
  return find<3, true, true>({pSrc, srcStep}, roiSize, pMax, pX, pY);
}

// The vector is an image of one row, so its step of 0 is never used to reach another.
KelResult MaxVector_32f(const float* pSrc, int len, float* pMax) {
  return find<1, true, false>({pSrc, 0}, {len, 1}, pMax);
}
// pIndex may be null, and then only the value is found. The row is always 0 and is dropped, but
// find insists on a place for it.
KelResult MaxIndxVector_32f(const float* pSrc, int len, float* pMax, uint32_t* pIndex) {
  uint32_t row;
  return pIndex ? find<1, true, true>({pSrc, 0}, {len, 1}, pMax, pIndex, &row) : MaxVector_32f(pSrc, len, pMax);
}

uint32_t BlockFindValueIndex_32f(const float* pBlock, const float* pValue) {
  // Read as integers, 0.0f is 0 and -0.0f is INT32_MIN, and equal NaN patterns match.
  const auto bits = [](const float* p) { return anywhere(reinterpret_cast<const int32_t*>(p)); };
  // With this width only a match ends the loop.
  return uint32_t(FindValueIndex<int32_t, 1>(Gather<int32_t, 1>(1), bits(pBlock), INT64_MAX, *bits(pValue)));
}

}  // namespace kel::statistics

// Borders between the segments of a label image.
//
// Every pixel is compared with those before it as they now are: one that has just become border marks no other,
// and so borders stay one pixel wide.
#include <algorithm>

#include "core/check.h"
#include "core/simd.h"
#include "kelcv/segmentation.h"

namespace kel::segmentation {
namespace {

// The pixels beside `x` in the row and, if there is one, in the row above; `reach` is 1 if corners count, else 0.
template <class T>
void boundPixel(Anywhere<T>* row, const Anywhere<T>* above, int64_t x, int64_t width, T border, int reach) {
  const T label = row[x];
  const auto parts = [=](T other) { return other != label && other != border; };
  bool isBorder = x > 0 && parts(row[x - 1]);
  for (int64_t i = std::max<int64_t>(x - reach, 0); above && i <= std::min(x + reach, width - 1); ++i)
    isBorder |= parts(above[i]);
  if (isBorder) row[x] = border;
}

// The same for as many pixels as a vector holds, between others.
template <class T>
[[gnu::always_inline]] inline void boundGroup(Anywhere<T>* row, const Anywhere<T>* above, T border, int reach) {
  using V = Lanes<T>;
  const V labels = load<V>(row), left = load<V>(row - 1), up = load<V>(above);
  // Inside of a segment, the ones to the left and above are equal. Then so are those at the corners, or they are
  // border: or else the ones above would have become border themselves.
  if (signBits((labels == left) & (labels == up)) == 0xFFFF) return;

  const auto parts = [=](V others) { return ~((others == labels) | (others == border)); };
  auto fromAbove = parts(up);
  if (reach) fromAbove |= parts(load<V>(above - 1)) | parts(load<V>(above + 1));
  const uint32_t always = uint32_t(signBits(fromAbove));

  // Where only the left one parts, a pixel becomes border unless that one does, and so does every other one in a row of
  // such pixels. The bits of a row like that, each turned over where a pattern of every other one has a 1, are all the
  // same as the one before it. A sum carries that one along the row.
  const uint32_t ifLeftStays = uint32_t(signBits(parts(left))) & ~always;
  constexpr uint32_t everyOther = sizeof(T) == 1 ? 0x5555 : 0x3333;  // a bit for each byte
  const uint32_t carries = (always ^ everyOther) & ~ifLeftStays;
  const uint32_t isBorder = always | (ifLeftStays & (~(carries + (carries | ifLeftStays)) ^ everyOther));

  constexpr Bytes bits = {1, 2, 4, 8, 16, 32, 64, 128, 1, 2, 4, 8, 16, 32, 64, 128};
  constexpr Bytes order = {0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1};
  const auto mask = (shuffle((Bytes)spread(uint16_t(isBorder)), order) & bits) == bits;
  store(row, select(mask, spread(border), labels));
}

template <class T> KelResult boundSegments(Rows<T> labels, KelSize size, T border, KelNormKind norm) {
  if (const KelResult failed = checkImages(size.width, size.height, labels)) return failed;
  if (norm != kelNormInf && norm != kelNormL1) return kelErrBadArg;

  const int reach = norm == kelNormInf ? 1 : 0;
  const int64_t width = size.width, lastGroup = width - 1 - laneCount<T>;
  for (int64_t y = 0; y < size.height; ++y) {
    const auto* const above = y > 0 ? labels[y - 1] : nullptr;
    auto* const row = labels[y];
    boundPixel(row, above, 0, width, border, reach);
    int64_t x = 1;
    if (above && x <= lastGroup) {
      for (; x < lastGroup; x += laneCount<T>) boundGroup(row + x, above + x, border, reach);
      // Overlaps the group before: pixels that have been decided stay as they are.
      boundGroup(row + lastGroup, above + lastGroup, border, reach);
      x = width - 1;
    }
    for (; x < width; ++x) boundPixel(row, above, x, width, border, reach);
  }
  return kelOk;
}

}  // namespace
}  // namespace kel::segmentation

using namespace kel;
using namespace kel::segmentation;

KelResult keliBoundSegments_8u_C1IR(uint8_t* pMarker, int markerStep, KelSize roiSize, uint8_t val, KelNormKind norm) {
  return boundSegments(Rows(pMarker, markerStep), roiSize, val, norm);
}
KelResult keliBoundSegments_16u_C1IR(uint16_t* pMarker, int markerStep, KelSize roiSize, uint16_t val,
                                     KelNormKind norm) {
  return boundSegments(Rows(pMarker, markerStep), roiSize, val, norm);
}

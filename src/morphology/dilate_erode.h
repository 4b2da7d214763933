// Dilation and erosion of bytes, 16-bit pixels and floats, with all checks of their exports: the operations that the
// others are made of. `value` is a pixel, needed only for constant borders.
#pragma once

#include <algorithm>

#include "core/check.h"
#include "core/simd.h"
#include "morphology/flat.h"

namespace kel::morphology {

// What operations on pixels check first, in this order.
template <int Channels, class T, class Size>
KelResult checkPixels(Rows<const T> source, Rows<T> destination, Size size, const void* spec, const void* buffer,
                      bool lacksValue) {
  if (!source || !destination || !spec || !buffer || lacksValue) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (std::max<int64_t>(size.width, size.height) > INT32_MAX) return kelErrSizeTooLarge;
  return checkSteps(int64_t(size.width) * Channels, source, destination);
}
inline bool lacksValue(KelBorderKind border, const void* value) { return kindOf(border) == kelBorderConst && !value; }

// Three operations refuse to write over their source even where the mask would leave it as it is.
template <class T, Op op> bool refusesInPlace(Rows<const T> source, Rows<T> destination, const MorphMask& mask) {
  constexpr bool always = std::is_same_v<T, int16_t> || (std::is_same_v<T, uint16_t> && op == Op::Erode);
  return source.first() == destination.first() && (always || !mask.copies());
}

template <class T, int Channels, Op op>
KelResult dilateOrErode(Rows<const T> source, Rows<T> destination, KelSize size, KelBorderKind border, const T* value,
                        const KelMorphSpec* spec, uint8_t* buffer) {
  const bool noValue = lacksValue(border, value);
  if (const KelResult failed = checkPixels<Channels>(source, destination, size, spec, buffer, noValue)) return failed;
  if (!isMorphologyBorder(border)) return kelErrBorder;
  const auto mask = load<MorphMask>(spec);
  if (refusesInPlace<T, op>(source, destination, mask)) return kelErrInPlace;

  // The other operations pass over the second set of side flags.
  if (std::is_same_v<T, uint8_t> && Channels == 1 && op == Op::Dilate) border = foldSideFlags(border);
  MorphologyBorderEngine<T, Channels, op>(source, destination, widen(size), border, value, mask, buffer);
  return kelOk;
}

template <class T, int Channels, Op op>
KelResult dilateOrErode(Rows<const T> source, Rows<T> destination, KelSizeL size, KelBorderKind border, const T* value,
                        const KelMorphSpecL* spec, uint8_t* buffer) {
  const bool noValue = lacksValue(border, value);  // which is found late for one channel
  if (const KelResult failed =
          checkPixels<Channels>(source, destination, size, spec, buffer, noValue && Channels > 1)) {
    return failed;
  }
  border = foldSideFlags(border);
  if (!isMorphologyBorder(border)) return kelErrBorder;
  const auto mask = load<MorphMask>(load<KelMorphSpecL>(spec).mask);
  if (refusesInPlace<T, op>(source, destination, mask)) return kelErrInPlace;

  // The largest sizes and steps are refused, by some operations in their own words.
  constexpr bool isPlain = op == Op::Dilate ? Channels == 1 : std::is_same_v<T, uint8_t> && Channels < 4;
  if (std::max(size.width, size.height) == INT32_MAX) return isPlain ? kelErrSize : kelErrSizeTooLarge;
  if (std::max(source.step(), destination.step()) >= INT32_MAX) return isPlain ? kelErrStep : kelErrSizeTooLarge;
  if (noValue) return kelErrNullPtr;

  MorphologyBorderEngine<T, Channels, op>(source, destination, size, border, value, mask, buffer);
  return kelOk;
}

}  // namespace kel::morphology

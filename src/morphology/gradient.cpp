// The dilation of an image minus its erosion.
#include "core/buffer_size.h"
#include "core/check.h"
#include "core/extend.h"
#include "morphology/bits.h"
#include "morphology/difference.h"
#include "morphology/dilate_erode.h"
#include "morphology/exports.h"
#include "morphology/mask.h"
#include "morphology/mask_pair.h"
#include "morphology/open_close.h"

namespace kel::morphology {
namespace {

// Both steps and their difference, after the checks of the exports.
template <class T, int Channels, class Size, class Spec>
KelResult dilateMinusErode(Rows<const T> source, Rows<T> destination, Size size, KelBorderKind border,
                           const T* borderValue, const Spec* dilated, const Spec* eroded, uint8_t* buffer,
                           bool raises) {
  // Width counts values, not pixels: 100 pixels of 3 channels make 300.
  const int64_t width = int64_t(size.width) * Channels;
  const auto value = ownBorderValue<Channels>(border, borderValue);
  Scratch scratch(buffer);
  // The eroded image takes the front of the buffer. The work area begins where it ends, and the
  // two steps use it one after the other, so neither may leave anything there for the other.
  const Rows<T> erosion = takeImage<T>(scratch, width, size.height);
  uint8_t* const work = scratch.take<uint8_t>(0);
  // The dilation goes straight to the destination and the erosion to the buffer. Both read the
  // source, which therefore has to be intact after the first step.
  if (const KelResult failed =
          dilateOrErode<T, Channels, Op::Dilate>(source, destination, size, border, value, dilated, work)) {
    return failed;
  }
  if (const KelResult failed =
          dilateOrErode<T, Channels, Op::Erode>(source, erosion, size, border, value, eroded, work)) {
    return failed;
  }
  // The destination is the minuend and also takes the result, so the dilation is overwritten as it
  // is used up.
  writeDifference<T>(destination, erosion, destination, width, size.height, raises);
  return kelOk;
}

template <class T, int Channels>
KelResult gradient(Rows<const T> source, Rows<T> destination, KelSize size, KelBorderKind border, const T* value,
                   const KelMorphAdvSpec* spec, uint8_t* buffer) {
  const bool noValue = lacksValue(border, value);
  if (const KelResult failed = checkPixels<Channels>(source, destination, size, spec, buffer, noValue)) return failed;
  if (!isFilterBorder(border)) return kelErrBorder;
  // One mask serves both steps here; the overload for 64-bit sizes takes the second one of the
  // pair for its erosion.
  const auto* const mask = load<MaskPair<KelMorphSpec>>(spec).mask;
  return dilateMinusErode<T, Channels>(source, destination, size, border, value, mask, mask, buffer,
                                       std::is_same_v<T, float>);
}

template <class T, int Channels>
KelResult gradient(Rows<const T> source, Rows<T> destination, KelSizeL size, KelBorderKind border, const T* value,
                   const KelMorphAdvSpecL* spec, uint8_t* buffer) {
  // This limit is tested even before the pointers. It also keeps the row size computed below far
  // inside 64 bits.
  if (size.height >= INT32_MAX || size.width >= INT32_MAX) return kelErrSizeTooLarge;
  if (!source || !destination || !spec || !buffer) return kelErrNullPtr;
  // Some leave the value to their dilation, which looks at it later, and some look at the border first.
  constexpr bool isFloat = std::is_same_v<T, float>, isGray = std::is_same_v<T, uint8_t> && Channels == 1;
  // Floats of several channels report a wrong border before wrong sizes or steps; for the others
  // the same test follows after those checks.
  if (isFloat && Channels > 1 && !isLargeBorder(border)) return kelErrBorder;
  const bool noValue = !isFloat && !isGray && lacksValue(border, value);
  if (const KelResult failed = checkPixels<Channels>(source, destination, size, spec, buffer, noValue)) return failed;
  if (!isLargeBorder(border)) return kelErrBorder;
  // The eroded image has rows of its own, which can be too long where those of the images just aren't.
  const int64_t rowSize = size.width * Channels * int64_t(sizeof(T));
  // Rows of the eroded image are rounded up to 32 bytes: 2147483616 bytes still pass, while one
  // more becomes 2147483648 and is refused. Which error is returned depends on the pixel type and
  // the channels.
  if (roundUp(rowSize, 32) >= INT32_MAX) return sizeof(T) == 1 && Channels < 4 ? kelErrStep : kelErrSizeTooLarge;
  const auto masks = load<MaskPair<KelMorphSpecL>>(spec);
  // Only the low eight bits of the border word are handed on to the two steps.
  return dilateMinusErode<T, Channels>(source, destination, size, border & 255, value, masks.mask, masks.second, buffer,
                                       false);
}

template <class Size, class Spec>
KelResult gradientOfBits(BitRows<const uint8_t> source, BitRows<uint8_t> destination, Size size, KelBorderKind border,
                         const uint8_t* value, const Spec* spec, uint8_t* buffer) {
  constexpr bool isLarge = std::is_same_v<Size, KelSizeL>;
  if (isLarge && (size.height >= INT32_MAX || size.width >= INT32_MAX)) return kelErrSizeTooLarge;
  if (!source.rows || !destination.rows || !spec || !buffer) return kelErrNullPtr;
  if (source.offset < 0 || destination.offset < 0) return kelErrSize;
  const bool needsValue = kindOf(border) == kelBorderConst;
  if (needsValue && !value) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  // Bits are rounded up to whole bytes: a width of 9 needs 2.
  const int64_t bytes = (int64_t(size.width) + 7) / 8;
  if (const KelResult failed = checkSteps(bytes, source.rows, destination.rows)) return failed;
  if (!(isLarge ? isMorphologyBorder(border) : isFilterBorder(border))) return kelErrBorder;
  // Mirrored borders are refused for bits, even where the test above lets them pass.
  if (kindOf(border) == kelBorderMirror) return kelErrBorder;
  // The erosion reads the source after the dilation has been written, so both can't share their
  // rows.
  if (source.rows.first() == destination.rows.first()) return kelErrInPlace;

  const auto masks = load<MaskPair<std::conditional_t<isLarge, KelMorphSpecL, KelMorphBitSpec>>>(spec);
  const BitMask dilated = loadBitMask(masks.mask), eroded = isLarge ? loadBitMask(masks.second) : dilated;
  const KelSizeL region = widen(size);
  // The value is read only for constant borders, as it may be null for others. Any value but 0
  // stands for a set bit.
  const bool isSet = needsValue && *value;
  Scratch scratch(buffer);
  // The eroded bits begin at offset 0, whatever the offsets of the images are, so that the rounded
  // bytes are enough for a row.
  const BitRows<uint8_t> erosion{takeImage<uint8_t>(scratch, bytes, size.height), 0};
  uint8_t* const work = scratch.take<uint8_t>(0);
  morphBits<Op::Dilate>(source, destination, region, border, isSet, dilated, work);
  morphBits<Op::Erode>(source, erosion, region, border, isSet, eroded, work);
  for (int64_t y = 0; y < size.height; ++y) {
    // The function gets the bits of the destination first. A bit stays set where the dilation has
    // it and the erosion doesn't: 1 and 0 give 1, 1 and 1 give 0.
    mergeBits(erosion[y], destination[y], size.width, [](auto a, auto b) { return a & ~b; });
  }
  return kelOk;
}

}  // namespace
}  // namespace kel::morphology

using namespace kel::morphology;

EXPORT_FOR_PIXELS(MorphGradient, KelMorphAdvSpec, gradient)
EXPORT_FOR_BITS(MorphGradient, KelMorphAdvSpec, KelMorphAdvSpecL, gradientOfBits)

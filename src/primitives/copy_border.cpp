/*
 * Validates the two regions, then describes the source as a BorderedImage and lets extendImage
 * fill the destination from it. The public members differ only in the border kind and in how they
 * get there: replicate and mirror share repeat, which also handles the in-place case, while
 * constant checks its value as well. Sizes are widened first, so both interfaces run the same
 * 64-bit code.
 */
#include "primitives/copy_border.h"

#include "core/extend.h"

namespace kel {
namespace {

template <class T>
KelResult check(Rows<const T> src, KelSizeL srcSize, Rows<T> dst, KelSizeL dstSize, int64_t top, int64_t left) {
  // The tests for empty sizes come before the subtractions, which then work on positive numbers.
  // With a source 4 wide in a destination 10 wide, left may be 6 at most.
  if (!src || !dst) return kelErrNullPtr;
  if (src.step() < 1 || dst.step() < 1) return kelErrStep;
  // The source must lie inside the destination; no sum here overflows.
  const bool fits = !isEmpty(srcSize) && !isEmpty(dstSize) && top >= 0 && left >= 0 &&
                    left <= dstSize.width - srcSize.width && top <= dstSize.height - srcSize.height;
  return fits ? kelOk : kelErrSize;
}

// Pixels travel as bytes, so only their size matters below this point: three 16-bit channels make
// a pixel of 6 bytes. The destination begins at (-left, -top) in the coordinates of the source.
// `value` stays null unless the border is constant.
template <int Channels, class T>
void extend(KelBorderKind kind, Rows<const T> src, KelSizeL srcSize, Rows<T> dst, KelSizeL dstSize, int64_t top,
            int64_t left, const T* value = nullptr) {
  const BorderedImage image{
      {reinterpret_cast<const uint8_t*>(src.first()), src.step()}, srcSize.width, srcSize.height, Border(kind), value};
  extendImage<Channels * sizeof(T)>(image, -left, -top, dstSize, {reinterpret_cast<uint8_t*>(dst.first()), dst.step()});
}

template <int Channels, class T>
KelResult repeat(KelBorderKind kind, Rows<const T> src, KelSizeL srcSize, Rows<T> dst, KelSizeL dstSize, int64_t top,
                 int64_t left) {
  const bool inPlace = src.first() == dst.first();
  // In place the destination's step serves both, and the source's own is ignored. Two null
  // pointers are equal too and are caught by the check that follows, before any pointer is moved.
  if (inPlace) src = dst;
  if (const KelResult failed = check(src, srcSize, dst, dstSize, top, left)) return failed;
  // In place no pixel of the region is written, so every row may be made from it in any order.
  if (inPlace) dst = dst.from(-top, -left * Channels);
  // In both cases dst now stands at the first pixel of the whole destination. For top 1, left 2
  // and three channels, the in-place pointer went back one row and 6 elements.
  extend<Channels>(kind, src, srcSize, dst, dstSize, top, left);
  return kelOk;
}

}  // namespace

template <class T, int Channels, class Size>
KelResult BorderCopy<T, Channels, Size>::replicate(const T* src, Length srcStep, Size srcSize, T* dst, Length dstStep,
                                                   Size dstSize, Length top, Length left) {
  return repeat<Channels, T>(kelBorderReplicate, {src, srcStep}, widen(srcSize), {dst, dstStep}, widen(dstSize), top,
                             left);
}

template <class T, int Channels, class Size>
KelResult BorderCopy<T, Channels, Size>::mirror(const T* src, Length srcStep, Size srcSize, T* dst, Length dstStep,
                                                Size dstSize, Length top, Length left) {
  return repeat<Channels, T>(kelBorderMirror, {src, srcStep}, widen(srcSize), {dst, dstStep}, widen(dstSize), top,
                             left);
}

template <class T, int Channels, class Size>
KelResult BorderCopy<T, Channels, Size>::replicateInPlace(T* srcDst, Length step, Size srcSize, Size dstSize,
                                                          Length top, Length left) {
  // Passing the same pointer twice is what makes repeat work in place.
  return replicate(srcDst, step, srcSize, srcDst, step, dstSize, top, left);
}

template <class T, int Channels, class Size>
KelResult BorderCopy<T, Channels, Size>::mirrorInPlace(T* srcDst, Length step, Size srcSize, Size dstSize, Length top,
                                                       Length left) {
  return mirror(srcDst, step, srcSize, srcDst, step, dstSize, top, left);
}

// The value is tested after the shared check, so a bad size with a null value gives kelErrSize.
template <class T, int Channels, class Size>
KelResult BorderCopy<T, Channels, Size>::constant(const T* src, Length srcStep, Size srcSize, T* dst, Length dstStep,
                                                  Size dstSize, Length top, Length left, Value value) {
  if (const KelResult failed = check<T>({src, srcStep}, widen(srcSize), {dst, dstStep}, widen(dstSize), top, left))
    return failed;
  const T* passed;
  // A single value has its address taken and can't be null; otherwise the caller's pointer must
  // lead to one value for each channel.
  if constexpr (Channels == 1)
    passed = &value;
  else
    passed = value;
  if (!passed) return kelErrNullPtr;
  const OwnPixel<T, Channels> pixel(passed);
  // Channels and T are spelled out because nothing can be deduced from braced arguments.
  extend<Channels, T>(kelBorderConst, {src, srcStep}, widen(srcSize), {dst, dstStep}, widen(dstSize), top, left, pixel);
  return kelOk;
}

// The members are defined in this file alone, so a combination links elsewhere only if it is
// listed here. A new alias in the header may need a new line.
template struct BorderCopy<uint8_t, 1, KelSize>;
template struct BorderCopy<uint8_t, 3, KelSize>;
template struct BorderCopy<uint8_t, 4, KelSize>;
template struct BorderCopy<uint16_t, 1, KelSize>;
template struct BorderCopy<uint16_t, 3, KelSize>;
template struct BorderCopy<uint16_t, 4, KelSize>;
template struct BorderCopy<float, 1, KelSize>;
template struct BorderCopy<float, 3, KelSize>;
template struct BorderCopy<float, 4, KelSize>;

template struct BorderCopy<uint8_t, 1, KelSizeL>;
template struct BorderCopy<uint8_t, 3, KelSizeL>;
template struct BorderCopy<uint8_t, 4, KelSizeL>;
template struct BorderCopy<uint16_t, 1, KelSizeL>;
template struct BorderCopy<uint16_t, 3, KelSizeL>;
template struct BorderCopy<uint16_t, 4, KelSizeL>;
template struct BorderCopy<float, 1, KelSizeL>;
template struct BorderCopy<float, 3, KelSizeL>;
template struct BorderCopy<float, 4, KelSizeL>;

}  // namespace kel
